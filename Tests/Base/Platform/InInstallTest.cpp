/*
 * Installs a small shell script as the program, uninstalls it, and compares the files and settings
 * that remain. Most of the work runs as tasks in processes of their own, which receive a path as
 * raw bytes and report success with exit code 1. Each task prepares the module before it uses the
 * settings. The tests follow the tasks and the started script through files in a TestFolder, such
 * as "ended" and the ".started" file beside the program.
 */
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsInstance.h"
#include "Base/Platform/OsPatch.h"
#include "Host/HostClock.h"
#include "Host/HostProcess.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/TestFolder.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

namespace {

// A program that writes its command line to a file.
constexpr char PROGRAM[] = "#!/bin/sh\necho \"$0 $*\" >\"$0.started\"\n";

// Prepares the module for a user who can't write the machine's settings.
void Prepare() {
    // Not even root can create files under /proc, so the result doesn't depend on who runs the
    // tests.
    HostTestMachineHive("/proc/none/settings");
    static const char* texts[InStringCount] = {
        "Tolvane",         "1",  "2",       "3", "4", "5", "6", "7", "8", "Help", "Page", "https://a.test/",
        "https://b.test/", "13", "Removed",
    };
    InInstallInit(texts);
}

u32 Install(const void* data, u32) {
    Prepare();
    // The size leaves out the terminating zero, which doesn't belong in the script.
    const bool done = InInstallAndLaunch(PROGRAM, sizeof PROGRAM - 1, static_cast<const char16_t*>(data), true);
    // Keeps this process alive after it has started the program. A test can then tell whether
    // OsPatchOnStart really waits, because "ended" appears only after this pause.
    HostSleep(300);
    std::ofstream(std::getenv("HOME") + std::string("/ended")) << done;
    return done;
}

u32 Uninstall(const void* movedTo, u32) {
    Prepare();
    // The program may have been moved since its installation, so the record must first name its
    // present place.
    InSetInstallPath(static_cast<const char16_t*>(movedTo));
    char16_t path[260];
    const bool wasInstalled = InGetInstallPath(path, 260);
    // Stored only to show that uninstalling removes it; afterwards -1 means that no territory is
    // recorded.
    InSetTerritory(3);
    const s32 territory = InGetTerritory();
    InUninstall();
    return wasInstalled && territory == 3 && !InGetInstallPath(path, 260) && InGetTerritory() == -1;
}

// The machine's record can be read but not written, because the name of the file that would replace it is too long.
u32 UseMachineWide(const void* settings, u32) {
    HostTestMachineHive(static_cast<const char*>(settings));
    // The test's machine file holds territory 2 and release 7, but nothing for the login library,
    // whose release then reads as 1.
    const bool isRead =
        InGetTerritory() == 2 && InGetRelease(InSigned::Program) == 7 && InGetRelease(InSigned::LoginLibrary) == 1;
    InSetTerritory(3);
    InSetRelease(InSigned::Program, 9);
    // A lower release must not replace a higher one, so 9 has to remain.
    InSetRelease(InSigned::Program, 8);
    return isRead && InGetTerritory() == 3 && InGetRelease(InSigned::Program) == 9;
}

const HostTask TASKS[] = {{"Install", Install}, {"Uninstall", Uninstall}, {"UseMachineWide", UseMachineWide}, {}};
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

u32 RunTask(const char* task, const std::u16string& path) {
    // The size is in bytes and includes the terminating zero, which the task needs to find the end
    // of the text: "Tv" takes (2 + 1) * 2 = 6 bytes.
    return HostTaskRun(task, path.c_str(), u32(path.size() + 1) * 2);
}

std::vector<std::string> ListFiles(const TestFolder& folder) {
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.native)) {
        if (!entry.is_directory())
            files.push_back(entry.path().string().substr(folder.native.size() + 1));
    }
    // Directory iteration has no fixed order. Sorting by bytes puts upper case before lower case,
    // so "Tolvane/settings" comes before "ended".
    std::sort(files.begin(), files.end());
    return files;
}

// Waits until the installed program has started, and returns its command line.
std::string WaitForStart(const TestFolder& folder, const std::string& program) {
    // The shell creates the file before echo writes to it, so an empty file doesn't count as
    // started yet. Gives up after about 10 seconds and then returns an empty string.
    for (int i = 0; i < 1000 && folder.Read(program + ".started").empty(); ++i)
        HostSleep(10);
    return folder.Read(program + ".started");
}

} // namespace

TEST(InInstall, InstallsStartsAndUninstalls) {
    const TestFolder folder;
    folder.Write("games/other/keep", "");
    // Runs beside the test because the installing process lives on for a while after starting the
    // program, and OsPatchOnStart has to be called during that time.
    std::thread installation([&] { EXPECT_EQ(RunTask("Install", folder.Path(u"games\\Tv\\Tv")), 1u); });
    const std::string commandLine = WaitForStart(folder, "games/Tv/Tv");
    EXPECT_TRUE(commandLine.starts_with(folder.native + "/games/Tv/Tv ")) << commandLine;
    EXPECT_TRUE(commandLine.ends_with(" -image\n")) << commandLine;
    OsPatchOnStart();                   // waits for the end of the process that started the new program
    EXPECT_TRUE(folder.Has("ended"));
    installation.join();

    const std::string settings = folder.Read("Tolvane/settings");
    EXPECT_NE(settings.find("[Software\\Quillmark\\Tolvane]\nPath=\""), settings.npos) << settings;
    EXPECT_NE(folder.Read("applications/tolvane.desktop").find("games/Tv/Tv"), std::string::npos);
    struct stat info;
    ASSERT_EQ(stat((folder.native + "/games/Tv/Tv").c_str(), &info), 0);
    // These are the write bits of group and others, which the installed program must not have.
    EXPECT_EQ(info.st_mode & 0022, 0u);

    // The installation didn't create these files, yet the list below shows that uninstalling
    // removes them too.
    for (const char* file : {"Tv.dat", "Tv.dat.old", "DeDuvevUvazuz.dll", "NetworkDiag.log"})
        folder.Write(std::string("games/Tv/") + file, "");
    const size_t recordStart = settings.find("Path=");      // next to settings of the deployment, which must stay
    // Of the two added lines, "Chapter 2" must go with the record and "ServerDomain" must stay, as
    // the last check of this test shows.
    folder.Write("Tolvane/settings",
                 std::string(settings).insert(recordStart, "ServerDomain=\"ours\"\nChapter 2=\"1\"\n"));
    // Only the test's script writes this file, so uninstalling can't be expected to remove it.
    std::filesystem::remove(folder.native + "/games/Tv/Tv.started");
    std::filesystem::rename(folder.native + "/games/Tv", folder.native + "/games/Moved");
    EXPECT_EQ(RunTask("Uninstall", folder.Path(u"games\\Moved\\Tv")), 1u);
    // The name of the lock isn't known here. Its lower-case "tolvane/" sorts after the other
    // entries, so it is the last one.
    const std::string lock = ListFiles(folder).back();        // the lock between processes
    EXPECT_TRUE(lock.starts_with("tolvane/"));
    EXPECT_EQ(ListFiles(folder), (std::vector<std::string>{"Tolvane/settings", "ended", "games/other/keep", lock}));
    EXPECT_TRUE(folder.Has("games/Moved")) << "the player may have created it";
    EXPECT_EQ(folder.Read("Tolvane/settings"), "[Software\\Quillmark\\Tolvane]\nServerDomain=\"ours\"\n");
}

TEST(InInstall, WorksWithoutMenuOfDesktop) {
    const TestFolder folder;
    folder.Write("applications", "");                   // not a folder, so the entry can't be written
    EXPECT_EQ(RunTask("Install", folder.Path(u"games\\Tv\\Tv")), 1u);
    EXPECT_NE(WaitForStart(folder, "games/Tv/Tv"), "");
}

TEST(InInstall, UninstallingRemovesFolderOnlyIfInstallationCreatedIt) {
    // In the last case the folder exists at the second installation only because the first one
    // created it, and this must not be forgotten.
    struct { bool existed; int installations; } cases[] = {{true, 1}, {false, 1}, {false, 2}};
    for (const auto& c : cases) {
        const TestFolder folder;
        if (c.existed)
            std::filesystem::create_directory(folder.native + "/Desktop");
        for (int i = 0; i < c.installations; ++i) {
            EXPECT_EQ(RunTask("Install", folder.Path(u"Desktop\\Tv")), 1u);
            EXPECT_NE(WaitForStart(folder, "Desktop/Tv"), "");
            // Otherwise the next wait would read the old file and return at once, and the folder
            // would not be empty when the program is uninstalled.
            std::filesystem::remove(folder.native + "/Desktop/Tv.started");
        }
        EXPECT_EQ(RunTask("Uninstall", folder.Path(u"Desktop\\Tv")), 1u);
        EXPECT_EQ(folder.Has("Desktop"), c.existed) << c.installations;
    }
}

TEST(InInstall, UninstallingRemovesOnlyEmptyDataFolders) {
    // Each file protects only the folders above it. The first lies outside "Tolvane", which goes
    // completely; the second keeps "Tolvane" but not its "shell"; the third keeps "PlayTasks" but
    // not the folder beside it.
    const struct { const char *playersFile, *removedFolder; } cases[] = {
        {"applications/other.desktop", "Tolvane"},
        {"Tolvane/Screens/tv001.jpg", "Tolvane/shell"},
        {"Tolvane/shell/PlayTasks/notes", "Tolvane/shell/SupportTasks"},
    };
    for (const auto& c : cases) {
        const TestFolder folder;
        // Keep the settings in another folder, so that "Tolvane" can become empty.
        setenv("XDG_CONFIG_HOME", (folder.native + "/config").c_str(), 1);
        folder.Write(c.playersFile, "");
        EXPECT_EQ(RunTask("Install", folder.Path(u"games\\Tv")), 1u);
        EXPECT_NE(WaitForStart(folder, "games/Tv"), "");
        // Shows that the folders existed, or the check for their removal could succeed for
        // nothing.
        EXPECT_TRUE(folder.Has("Tolvane/shell/SupportTasks/1/Page.desktop"));
        EXPECT_EQ(RunTask("Uninstall", folder.Path(u"games\\Tv")), 1u);
        EXPECT_FALSE(folder.Has(c.removedFolder)) << c.removedFolder;
        EXPECT_TRUE(folder.Has(c.playersFile)) << c.playersFile;
    }
}

TEST(InInstall, SetupCanStartWhileUninstallMessageIsOpen) {
    const TestFolder folder;
    folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nPath=\"\\\\old\"\n");
    Prepare();
    InSetInstallPath(folder.Path(u"games\\Tv").c_str());
    ASSERT_EQ(OsSingleInstanceCheck(u"Tolvane"), OsInstance::Only);
    std::optional<OsInstance> second;
    HostTestOnBox([&](const char16_t*, const char16_t*) -> u32 {
        // Runs while the message is open. The result is Only if InUninstall has given up the hold
        // taken above before it shows the box.
        second = OsSingleInstanceCheck(u"Tolvane");
        return 1;
    });
    InUninstall();
    // An empty optional doesn't equal Only, so this also fails if no box was shown.
    EXPECT_EQ(second, OsInstance::Only);
}

TEST(InInstall, FallsBackToUserSettingsIfMachineSettingsAreReadOnly) {
    const TestFolder folder;
    // Common Linux file systems allow 255 bytes in a file name. This one still fits, but four more
    // characters would make 256.
    const std::string machine(252, 'm');
    folder.Write(machine, "[Software\\Quillmark\\Tolvane]\nPath=\"\\games\\Tv\"\nTerritory=2\nRelease=7\n");
    // The user's file has neither a territory nor a release, so the first values read must come
    // from the machine's file.
    folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nServerDomain=\"ours\"\n");
    const std::string path = folder.native + "/" + machine;
    EXPECT_EQ(HostTaskRun("UseMachineWide", path.c_str(), u32(path.size() + 1)), 1u) << folder.Read("Tolvane/settings");
}

TEST(InInstall, FailedInstallationKeepsOldProgram) {
    const TestFolder folder;
    folder.Write("games/Tv/Tv", "old");
    // A folder that isn't empty can be neither opened for writing nor replaced by a file.
    folder.Write("games/Tv/Tv.tmp/blocks", "");         // the new program can't be written
    const std::string record = "[Software\\Quillmark\\Tolvane]\nPath=\"\\\\old\"\nTerritory=2\n";
    folder.Write("Tolvane/settings", record);
    folder.Write("applications/tolvane.desktop", "old");
    EXPECT_EQ(RunTask("Install", folder.Path(u"games\\Tv\\Tv")), 0u);
    EXPECT_EQ(folder.Read("games/Tv/Tv"), "old");
    EXPECT_EQ(folder.Read("Tolvane/settings"), record);
    EXPECT_EQ(folder.Read("applications/tolvane.desktop"), "old");
    // The four files written above and "ended", which the task writes even after a failure.
    EXPECT_EQ(ListFiles(folder).size(), 5u) << testing::PrintToString(ListFiles(folder));
}

TEST(OsPatch, ReplacesProgramFile) {
    const TestFolder folder;
    folder.Write("Tv", "old");
    // On Linux, replacing a file depends on the rights to its folder, so a read-only program is no
    // obstacle.
    std::filesystem::permissions(folder.native + "/Tv", std::filesystem::perms::owner_read);
    // The literal is split because a hex escape takes every hex digit that follows, and the E of
    // "ELF" would become part of it.
    const std::string image = "\x7F" "ELF new";
    EXPECT_TRUE(OsPatchWriteFile(folder.Path(u"Tv").c_str(), image.data(), u32(image.size())));
    EXPECT_EQ(folder.Read("Tv"), image);
    struct stat info;
    ASSERT_EQ(stat((folder.native + "/Tv").c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0755u);
    EXPECT_FALSE(OsPatchWriteFile(folder.Path(u"none\\Tv").c_str(), "x", 1));
    // A failed write must keep the previous image and, as the list at the end shows, leave no
    // partial file beside it.
    HostTestDiskFull(true);
    EXPECT_FALSE(OsPatchWriteFile(folder.Path(u"Tv").c_str(), "x", 1));
    HostTestDiskFull(false);
    EXPECT_EQ(folder.Read("Tv"), image);
    EXPECT_EQ(ListFiles(folder), std::vector<std::string>{"Tv"});
}
