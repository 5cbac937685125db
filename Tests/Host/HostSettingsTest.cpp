/*
 * Checks the settings store both through its key functions and against the text file behind it. A
 * test makes a TestFolder first, so the user's settings start out empty, then opens a key, changes
 * values and compares the file's whole text, because layout and spelling matter as much as the
 * values read back. The machine's settings are a single file whose path a test hook sets, so that
 * test must reset the path at the end.
 */
#include "Host/HostError.h"
#include "Host/HostSettings.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

namespace {

constexpr char FILE_NAME[] = "Tolvane/settings";
constexpr char16_t KEY[] = u"Software\\Quillmark\\Tolvane";

} // namespace

TEST(HostSettings, StoresValuesAsText) {
    TestFolder folder;
    EXPECT_EQ(HostKeyOpen(HostHive::User, KEY, false, false), nullptr);
    EXPECT_EQ(HostErrorGet(), HostErrorNotFound);
    HostKey* key = HostKeyOpen(HostHive::User, KEY, true, true);
    ASSERT_NE(key, nullptr);
    // Backslash, quote and line feed are escaped, which keeps a value on one line; ä is written as
    // it is.
    EXPECT_TRUE(HostKeySetText(key, u"Path", u"\\home\\ann\\\"Tv\"\nä"));
    // Above 2147483647, so a signed conversion in either direction would show.
    EXPECT_TRUE(HostKeySetNumber(key, u"Territory", 4000000000));
    EXPECT_EQ(folder.Read(FILE_NAME),
              "[Software\\Quillmark\\Tolvane]\nPath=\"\\\\home\\\\ann\\\\\\\"Tv\\\"\\nä\"\nTerritory=4000000000\n");

    char16_t text[64];
    u32 number = 0;
    EXPECT_TRUE(HostKeyGetText(key, u"PATH", text, 64));
    EXPECT_EQ(std::u16string(text), u"\\home\\ann\\\"Tv\"\nä");
    // Six units hold five characters and the terminator: the text is cut to \home, yet the call
    // succeeds.
    EXPECT_TRUE(HostKeyGetText(key, u"Path", text, 6));
    EXPECT_EQ(std::u16string(text), u"\\home");
    EXPECT_FALSE(HostKeyGetNumber(key, u"Path", number));
    EXPECT_FALSE(HostKeyGetText(key, u"Territory", text, 64));
    EXPECT_TRUE(HostKeyGetNumber(key, u"Territory", number));
    EXPECT_EQ(number, 4000000000u);
    HostKeyClose(key);
}

TEST(HostSettings, ChangesKeepCommentsAndOtherLines) {
    TestFolder folder;
    folder.Write(FILE_NAME, "# mine\n[software\\quillmark\\tolvane]\nColour = blue\nSrc=\"a\"\n\n[Other]\nSrc=\"b\"\n");
    HostKey* key = HostKeyOpen(HostHive::User, KEY, false, true);
    ASSERT_NE(key, nullptr);
    // Replaces the line in place and takes over the new spelling of the name. Src under [Other]
    // must keep its value.
    EXPECT_TRUE(HostKeySetText(key, u"src", u"c"));
    EXPECT_EQ(HostKeyDeleteValue(key, u"None"), HostErrorNotFound);
    EXPECT_EQ(folder.Read(FILE_NAME),
              "# mine\n[software\\quillmark\\tolvane]\nColour = blue\nsrc=\"c\"\n\n[Other]\nSrc=\"b\"\n");
    EXPECT_EQ(HostKeyDeleteValue(key, u"SRC"), 0u);
    HostKeyClose(key);
    // A parent can't be deleted while a key exists below it.
    EXPECT_EQ(HostKeyDelete(HostHive::User, u"Software\\Quillmark"), HostErrorAccessDenied);
    EXPECT_EQ(HostKeyDelete(HostHive::User, KEY), 0u);
    EXPECT_EQ(folder.Read(FILE_NAME), "# mine\n[Other]\nSrc=\"b\"\n");
}

TEST(HostSettings, KeepsAllConcurrentChanges) {
    TestFolder folder;
    std::vector<std::thread> writers;
    for (u32 i = 0; i < 8; ++i)
        writers.emplace_back([i] {
            HostKey* key = HostKeyOpen(HostHive::User, KEY, true, true);
            for (u32 n = 0; n < 10; ++n) {
                const std::u16string name = u"Value" + std::u16string{char16_t(u'A' + i), char16_t(u'0' + n)};
                EXPECT_TRUE(HostKeySetNumber(key, name.c_str(), n));
            }
            HostKeyClose(key);
        });
    for (std::thread& writer : writers)
        writer.join();
    const std::string text = folder.Read(FILE_NAME);
    // 8 threads with 10 values each give 80 lines, plus one for the key's header. A lost update
    // would lower the count.
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 81);
    EXPECT_FALSE(folder.Has("Tolvane/settings.new"));
}

TEST(HostSettings, MachineSettingsAreReadOnly) {
    TestFolder folder;
    HostTestMachineHive("/proc/settings");            // can't be created
    EXPECT_EQ(HostKeyOpen(HostHive::Machine, KEY, true, true), nullptr);
    const std::string path = folder.native + "/machine";
    folder.Write("machine", "[Software\\Quillmark\\Tolvane]\nWebHost=\"localhost\"\n");
    HostTestMachineHive(path.c_str());
    HostKey* key = HostKeyOpen(HostHive::Machine, KEY, false, false);
    char16_t text[20];
    EXPECT_TRUE(HostKeyGetText(key, u"WebHost", text, 20));
    HostKeyClose(key);
    HostTestMachineHive(nullptr);
}
