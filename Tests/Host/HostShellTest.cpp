/*
 * Checks what the desktop integration does outside the process: programs it starts, files it
 * writes and sockets it answers on. A script named xdg-open, found first through PATH, records
 * what would have been opened. Menu entries and links are read back from the TestFolder as text.
 * For the tests with two instances, a registered task plays the second one in a process of its
 * own, since a process skips its own windows.
 */
#include "Host/HostShell.h"
#include "Host/HostIcon.h"
#include "Host/HostInternal.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>
#include <png.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <span>
#include <vector>

namespace {

u32 ActivateOther(const void* data, u32) {
    return HostWindowActivateOther("Quillmark", static_cast<const char16_t*>(data));
}
const HostTask TASKS[] = {{"ActivateOther", ActivateOther}, {}};
// Registers the task while globals are initialized, before a test can run it by name.
[[maybe_unused]] const bool g_hasRegisteredTasks = (HostTestTasks(TASKS), true);

} // namespace

TEST(HostShell, OpensOnlyWebPagesAndLogs) {
    TestFolder folder;
    // The script only records its arguments if it has its own session. Otherwise, Ctrl+C in the game's terminal would
    // also end the browser.
    folder.Write("xdg-open", "#!/bin/sh\nread pid _ _ _ _ session _ </proc/$$/stat\n"
                             "[ $session = $pid ] && printf '%s|' \"$@\" >>\"$HOME/opened\"\n");
    std::filesystem::permissions(folder.native + "/xdg-open", std::filesystem::perms::owner_all);
    const std::string path = std::getenv("PATH");
    setenv("PATH", (folder.native + ":" + path).c_str(), 1);
    folder.Write("Tolvane/NetworkDiag.log", "");
    folder.Write("Tolvane/evil.desktop", "");

    // In turn: other schemes and plain paths, empty hosts, text before an @ that only looks like
    // the host, a backslash, control characters, a space, and letters outside ASCII that resemble
    // ASCII ones.
    for (const char* address :
         {"file:///etc/passwd", "/bin/true", "https://", "https:///example.test", "https://example.test@evil.test/",
          "https://example.test<x@evil.test/>", "https://evil.test\\@example.test/",
          "https://example.test\n.evil.test/", "https://example.test/\t", "https://example.test \u3002evil.test/",
          "https://\u0435xample.test/"})
        EXPECT_FALSE(HostShellOpen(address)) << address;
    EXPECT_FALSE(HostShellOpenFile(folder.Path(u"Tolvane\\evil.desktop").c_str()));
    // The $(id), & and space must arrive unchanged in one argument, which shows that no shell
    // interprets the address.
    const std::string address = "https://example.test/?a=$(id)&b=1 2", log = folder.native + "/Tolvane/NetworkDiag.log";
    EXPECT_TRUE(HostShellOpen(address.c_str()));
    // The script runs in parallel, so its output is polled. It ends each argument with a bar.
    for (int i = 0; i < 500 && folder.Read("opened") != address + "|"; ++i)
        HostSleep(10);
    EXPECT_TRUE(HostShellOpenFile(folder.Path(u"Tolvane\\NetworkDiag.log").c_str()));
    for (int i = 0; i < 500 && folder.Read("opened") != address + "|" + log + "|"; ++i)
        HostSleep(10);
    // The exact comparison also proves that none of the refused addresses reached the script.
    EXPECT_EQ(folder.Read("opened"), address + "|" + log + "|");
    setenv("PATH", path.c_str(), 1);
}

TEST(HostShell, CreatesAndRemovesMenuEntries) {
    TestFolder folder;
    ASSERT_TRUE(HostGameListAdd(folder.Path(u"100% \"Tv\"\n").c_str(), u"Tolvane"));
    const std::string entry = folder.Read("applications/tolvane.desktop");
    // Two levels of escaping meet here: a quote first gets a backslash, which is then doubled. The
    // percent sign is doubled too, and the line feed becomes \n, so that the entry stays on one
    // line.
    EXPECT_NE(entry.find("Exec=\"" + folder.native + "/100%% \\\\\"Tv\\\\\"\\n\" -uninstall\n"), entry.npos) << entry;
    const std::string icon = folder.Read("icons/hicolor/64x64/apps/tolvane.png");
    png_image image = {.version = PNG_IMAGE_VERSION};
    ASSERT_TRUE(png_image_begin_read_from_memory(&image, icon.data(), icon.size()));
    // Has to be set between the two read calls. BGRA takes four bytes, so a pixel fills one u32
    // and compares directly with the icon's source pixels.
    image.format = PNG_FORMAT_BGRA;
    std::vector<u32> pixels(size_t(image.width) * image.height);
    EXPECT_TRUE(png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr));
    EXPECT_TRUE(std::ranges::equal(pixels, std::span(HostIconPixels(), HostIconSize * HostIconSize)));
    EXPECT_EQ(HostPngMake(nullptr, 0, 0), "");
    HostGameListRemove();
    EXPECT_FALSE(folder.Has("icons/hicolor/64x64/apps/tolvane.png"));
    EXPECT_FALSE(folder.Has("applications/tolvane.desktop"));

    ASSERT_TRUE(HostLinkWrite(folder.Path(u"Help.url").c_str(), u"https://example.test/hc", nullptr));
    EXPECT_EQ(folder.Read("Help.url"), "[Desktop Entry]\nName=Help\nType=Link\nURL=https://example.test/hc\n");
}

TEST(HostShell, SecondInstanceFindsTheFirst) {
    TestFolder folder;
    const auto findOther = [](const std::u16string& title) {
        // The size is in bytes and includes the terminator: 7 characters give (7 + 1) * 2 = 16.
        return HostTaskRun("ActivateOther", title.c_str(), u32(title.size() + 1) * 2);
    };
    EXPECT_EQ(findOther(u"Tolvane"), 0u);
    HostShellListen([](const char* classPrefix, const char16_t* title) {
        return std::string(classPrefix) == "Quillmark" && std::u16string(title) == u"Tolvane";
    });
    EXPECT_EQ(findOther(u"Tolvane"), 1u);
    EXPECT_EQ(findOther(u"Other"), 0u);
    EXPECT_FALSE(HostWindowActivateOther("Quillmark", u"Tolvane"));       // the process ignores its own windows
    HostShellListen(nullptr);
    EXPECT_EQ(findOther(u"Tolvane"), 0u);
}

TEST(HostShell, SecondInstanceDoesNotWaitForStoppedProcess) {
    TestFolder folder;
    // The path starts out zeroed and at most its size minus one is copied, so it stays terminated.
    sockaddr_un address = {AF_UNIX, {}};
    (HostRunFolder() + "/window-1").copy(address.sun_path, sizeof address.sun_path - 1);
    const HostFd stopped = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    ASSERT_EQ(bind(stopped, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // Nothing ever accepts here, as with a stopped process. With a backlog of 0, Linux queues a
    // single connection, so a further blocking connect would hang.
    ASSERT_EQ(listen(stopped, 0), 0);
    const HostFd request = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);       // fills the queue
    ASSERT_EQ(connect(request, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_FALSE(HostWindowActivateOther("Quillmark", u"Tolvane"));
}

TEST(HostShell, FolderChooserStartsWithHomeAndRoot) {
    TestFolder folder;
    HostPlace places[32];
    // Asserted, because the checks below read the first two entries.
    ASSERT_GE(HostShellPlaces(places, 32), 2u);
    EXPECT_EQ(std::u16string(places[0].path), folder.Path());
    EXPECT_EQ(std::u16string(places[1].path), u"\\");
}
