/*
 * Checks how an installation folder is proposed, tested and chosen by the player. Hooks of the
 * host layer answer message boxes and dialogs and set the free disk space. They stay in force
 * after a test, so each test that sets one puts it back at its end.
 */
#include "Base/Platform/InFolder.h"
#include "Base/Platform/InInstall.h"
#include "Base/rtl/Str.h"
#include "Host/HostError.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/WindowRecorder.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

namespace {

void SetTexts() {
    static const char* texts[InStringCount] = {
        "Tolvane", "&Location", "&Folders", "Select installation folder", "Invalid folder name", "Unable to create",
        "OK", "Cancel", "8", "9", "10", "11", "12", "%u MB, %u MB", "14",
    };
    // A static initializer runs once per process, so several tests can call this while the module
    // is set up only once.
    static const bool isSet = (InInstallInit(texts), true);
    static_cast<void>(isSet);
}

std::string s_boxText;

// Writes the default folder to a file. Runs in a new process, because it changes the settings of the machine.
u32 ProposeFolder(const void*, u32) {
    SetTexts();
    HostTestMachineHive("/proc/none/settings");         // the game may be installed on this machine
    char16_t path[OsPathMax];
    InGetDefaultInstallFolder(OsPathMax, path);
    // The test reads this file through its TestFolder, so HOME must point to that folder in the
    // new process.
    std::ofstream(std::getenv("HOME") + std::string("/proposal")) << std::filesystem::path(path).string();
    return 0;
}
const HostTask TASKS[] = {{"ProposeFolder", ProposeFolder}, {}};
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

} // namespace

TEST(InFolder, AcceptsOnlyWritableFoldersWithEnoughSpace) {
    const TestFolder folder;
    SetTexts();
    folder.Write("file", "");
    HostTestOnBox([](const char16_t* text, const char16_t*) -> u32 {
        s_boxText = std::filesystem::path(text).string();
        return 1;
    });
    // Sizes are in units of 1,000,000 bytes. With 3599 free, the box must name 3600 as needed and
    // 3599 as available, while the default of 4000 passes. None of the texts above contains a
    // parenthesis, so the last case expects something added to the text.
    const struct { std::u16string path; const char* message; u64 freeMb = 4'000; } cases[] = {
        {folder.Path(u"a\\b"), ""},
        {folder.Path(u"a\\b"), "3600 MB, 3599 MB", 3'599},
        {folder.Path(u"file\\b"), "Invalid folder name"},
        {u"", "Invalid folder name"},
        {u"\\proc\\none", "("},
    };
    for (const auto& c : cases) {
        char16_t path[OsPathMax];
        StrCopyW(path, c.path.c_str(), OsPathMax);
        // A message left from the previous case could satisfy the search below.
        s_boxText.clear();
        HostTestFreeSpace(c.freeMb * 1'000'000);
        EXPECT_EQ(InCheckInstallFolder(OsPathMax, path), !*c.message) << s_boxText;
        EXPECT_NE(s_boxText.find(c.message), std::string::npos) << s_boxText;
    }
    EXPECT_FALSE(folder.Has("a"));      // the check leaves no folder
    HostTestOnBox(nullptr);
    HostTestFreeSpace(~0ull);
}

TEST(InFolder, ProposesFolderOfRunningProgram) {
    const TestFolder folder;
    EXPECT_EQ(HostTaskRun("ProposeFolder", nullptr, 0), 0u);
    // The new process runs the same executable, so both see the same folder. The proposal has
    // backslashes and ends with one: a program in /opt/t gives \opt\t\.
    const std::string programFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path().string();
    std::string expected = programFolder + "/";
    std::replace(expected.begin(), expected.end(), '/', '\\');
    EXPECT_EQ(folder.Read("proposal"), expected);
}

TEST(InFolder, PlayerCanChangeProposedFolder) {
    const TestFolder folder;
    SetTexts();
    WindowRecorder recorder("dummy");
    HostTestOnDialog([](HostDialog* dialog) {
        constexpr u32 pathEdit = 103, ok = 1;
        char16_t proposal[OsPathMax];
        HostDialogGetText(dialog, pathEdit, proposal, OsPathMax);
        // Adds a forward slash on purpose; the chosen path must still equal the form that
        // folder.Path returns.
        HostDialogSetText(dialog, pathEdit, (std::u16string(proposal) + u"/Tv").c_str());
        HostTestCommand(dialog, ok);
    });
    // The buffer passes the proposal in and brings the player's choice back.
    char16_t path[OsPathMax];
    StrCopyW(path, folder.Path().c_str(), OsPathMax);
    EXPECT_TRUE(InChooseInstallFolder(OsPathMax, path));
    EXPECT_EQ(std::u16string(path), folder.Path(u"Tv"));
    HostTestOnDialog(nullptr);
}
