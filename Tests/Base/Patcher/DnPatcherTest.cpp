/*
 * Checks what happens before the game starts: downloading changed files, reporting missing ones,
 * installing, and replacing the program with a newer one. Some tests call DnRun in this process
 * against a TestFileServer; others run a whole client or the installer task against a practice
 * server and then inspect the test folder. To call DnRun directly, a test first opens the archive,
 * stores the server's port, sets a property table for the thread and enables downloads, and it
 * ends with DnShutdown. Programs offered for update are signed shell scripts, so a test can see
 * both whether one was installed and whether it was started.
 */
#include "Base/Archive/DnBloat.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Archive/FcRequest.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsWindow.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Path.h"
#include "Practice/ContentArchive.h"
#include "Practice/ServerWorld.h"
#include "Tests/ClientProcess.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Practice/TestFileServer.h"

#include <gtest/gtest.h>

static const std::string NOT_CONNECTED = "Unable To Connect";

TEST(DnPatcher, ReportsThatNoServerCanBeReached) {
    ClientProcess client({"-noui", "-nosound"}, {ClientProcess::Alone});
    // Failing to connect is reported as text in the output, while the exit code stays 0.
    EXPECT_EQ(client.Wait(), 0);
    EXPECT_TRUE(client.folder.Read("output").starts_with(NOT_CONNECTED)) << client.folder.Read("output");
}

// The programs in these tests are scripts that write their options to the file "started" next to them.
static const std::string PROGRAM = "#!/bin/sh\necho \"$*\" >\"${0%/*}/started\"\n";

// The signature covers a build number and a release number, which the tests vary separately. An
// installed program is compared with PROGRAM itself, so what signing adds to the image must not
// end up in the installed file.
static std::vector<u8> MakeProgram(u32 signedFor, u32 release = 1) {
    std::vector<u8> image(PROGRAM.begin(), PROGRAM.end());
    PracticeSign(image, &signedFor, release);
    return image;
}

// The script runs on its own, so its file may appear late or still be empty when the shell has
// only created it. Both count as not started. After about 5 seconds the result is an empty string.
// The subfolder has to end with a slash unless it is empty.
static std::string WaitForStart(const TestFolder& folder, const std::string& subfolder) {
    for (u32 ms = 0; ms < 5'000 && folder.Read(subfolder + "started").empty(); ++ms)
        HostSleep(1);
    return folder.Read(subfolder + "started");
}

// Plays a player who clicks "Change...", chooses the folder "other" and confirms it. The timer of an extra window does
// that while the dialog waits.
static void ChooseOtherFolder() {
    // The callbacks capture nothing, so they share this through a static variable. It tells the
    // timer whether the folder has already been chosen.
    static bool hasChosen = false;
    HostTestOnBox([](const char16_t*, const char16_t*) -> u32 { return 1; });
    HostTestOnDialog([](HostDialog* dialog) {
        constexpr u32 pathEdit = 103, ok = 1;
        char16_t folder[OsPathMax];
        GetPersonalDir(folder, OsPathMax);
        PathJoin(folder, folder, u"other", OsPathMax);
        HostDialogSetText(dialog, pathEdit, folder);
        HostTestCommand(dialog, ok);
        hasChosen = true;
    });
    HostWindow* const window = HostWindowCreate(
        {"Player", u"", {0, 0, 64, 64}, 0, [](const HostMessage& message, void*) {
            constexpr u32 tab = 9, enter = 13;
            if (message.kind == HostMsgTimer && OsWindowGetCurrent()) {
                // Tab moves the focus from "OK" to "Change...", so Enter opens the folder dialog.
                // Once the folder is chosen, Tab is left out and Enter confirms the installation.
                if (!hasChosen)                 // "OK" has the focus first
                    HostMessagePost({.window = OsWindowGetCurrent(), .kind = HostMsgKeyDown, .value = tab});
                for (const u32 kind : {u32(HostMsgKeyDown), u32(HostMsgKeyUp)})
                    HostMessagePost({.window = OsWindowGetCurrent(), .kind = kind, .value = enter});
            }
            return false;
        }, nullptr});
    HostWindowSetTimer(window, 50);
}

// The installer asks for this file, so an archive that contains it looks like that of a played
// game. One that only has the next ID looks like the rest of a crashed installation.
constexpr u32 NEEDED_FILE = 20'001;

// Runs this test program as an installer. The machine's settings can't be written, so those in the test's folder are
// used.
static u32 RunInstaller(const void* port, u32) {
    HostTestMachineHive("/proc/none/settings");
    if (std::getenv("INSTALLER_ASKS"))
        ChooseOtherFolder();
    static const char* texts[InStringCount];
    std::ranges::fill(texts, "Tolvane");
    InInstallInit(texts);
    char16_t archive[OsPathMax];
    GetPersonalDir(archive, OsPathMax);
    PathJoin(archive, archive, u"games\\Tv.dat", OsPathMax);
    for (u32 ms = 0; !DnArchiveOpen(archive); ++ms) {       // the process that has written it may still be closing it
        // After about ten seconds the task gives up. The test expects 0 and so notices this
        // result.
        if (ms == 10'000)
            return 1;
        HostSleep(1);
    }
    FcStoreClientPort(*static_cast<const u32*>(port));
    PropSetThreadTable(PropTableCreate(PropInteractive));
    DnEnable(true);
    DnRunOptions options;
    options.installs = true;
    options.neededFile = NEEDED_FILE;
    const bool continues = DnRun(options);
    PropTableDestroy(PropGetThreadTable());
    DnShutdown();
    // The result is 0 if DnRun returns false, which is what the test expects: the installer must
    // end rather than go on into the game, whether or not it accepted the program.
    return continues;
}

// The archive is complete, but 21 files have changed on the servers. Most of them aren't needed to start.
TEST(DnPatcher, DownloadsPatchesForChangedFilesAtStart) {
    const TestFolder folder;
    // The test works on a copy, since the downloads change the archive.
    std::filesystem::copy_file(std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat"),
                               folder.native + "/Tv.dat");
    const std::vector<ServerFile> oldFiles = ContentReadFiles(folder.Path(u"Tv.dat").c_str());
    // The server also gets the unchanged files, so that it can send differences to the versions
    // that the client has.
    ServerOptions options = {.files = oldFiles, .listVersion = 0x0200'0000, .oldFiles = oldFiles};
    u32 changedCount = 0;
    for (size_t i = 0; i < options.files.size() && changedCount < 21; ++i) {
        ServerFile& file = options.files[i];
        // Each chosen file has more than 20,000 bytes, so sending all 21 in full would take more
        // than 420,000. The limit checked below can only be met with patches.
        if (file.bytes.size() > 20'000 &&
            DnBloatGetType(u32(file.bytes.size()), file.bytes.data()) == DnBloatPlain) {
            // One flipped bit keeps the size, and the higher version makes the client see the file
            // as changed.
            file.bytes[file.bytes.size() / 2] ^= 1;
            ++file.versionId;
            ++changedCount;
        }
    }
    // Copied before the options are moved into the server, because the contents are compared at
    // the end.
    const std::vector<ServerFile> files = options.files;
    TestFileServer server(std::move(options));
    ASSERT_TRUE(DnArchiveOpen(folder.Path(u"Tv.dat").c_str()));
    FcStoreClientPort(server.Port());
    PropTable* const context = PropTableCreate(PropInteractive);
    PropSetThreadTable(context);
    DnEnable(true);
    EXPECT_TRUE(DnRun({}));
    FcProgress progress;
    FcGetProgress(progress);
    EXPECT_EQ(progress.finished, 22u);                      // including the dependency list
    EXPECT_LT(progress.received, 100'000u) << "of more than 420,000 bytes";
    // Unchanged files are compared too, which shows that patching has not damaged their neighbours
    // in the archive.
    for (const ServerFile& file : files) {
        const HandlePtr<HFile> openFile(FileOpenId(file.fileId, ExeFileLoad));
        ASSERT_TRUE(openFile) << file.fileId;
        u32 size;
        void* data = FileLoad(openFile.get(), &size);
        EXPECT_TRUE(size == file.bytes.size() && std::memcmp(data, file.bytes.data(), size) == 0) << file.fileId;
        FileFreeLoaded(openFile.get(), data);
    }
    PropTableDestroy(context);
    DnShutdown();
}

TEST(DnPatcher, ReportsMissingContent) {
    struct { bool isCorrupt; const char* text; } cases[] = {{false, "All content is available.\n"},
                                                            {true, "Files that could not be downloaded: 1\n"}};
    for (const auto& c : cases) {
        const TestFolder folder;
        ServerOptions options = {.files = {{20'001, 30'001, {1, 2}}, {20'002, 30'002, {3}}},
                                 .listVersion = TestFileServer::NEW_LIST};
        // Returning false leaves the answer to the server, and returning true means that the
        // message has been dealt with here.
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            if (!c.isCorrupt || message->type != FC_REQUEST)
                return false;
            u32 version;
            // The version IDs follow the header directly. Copying the bytes avoids relying on
            // their alignment.
            std::memcpy(&version, message + 1, sizeof version);
            if (version != 30'001)
                return false;
            constexpr u8 bytes[] = {1, 2};
            constexpr u32 wrongChecksum = 1;
            // The first file gets a checksum that doesn't match and the second a correct one, so
            // exactly one file is reported as missing.
            ServerFileSend(link, message->sequence, version, bytes, wrongChecksum);
            ServerFileSend(link, message->sequence, 30'002, {bytes, 1}, ServerFileChecksum(30'002, {bytes, 1}));
            return true;
        };
        TestFileServer server(std::move(options));
        ASSERT_TRUE(DnArchiveOpen(folder.Path(u"Tv.dat").c_str()));
        FcStoreClientPort(server.Port());
        PropTable* const context = PropTableCreate(PropInteractive);
        PropSetThreadTable(context);
        DnEnable(true);
        DnRunOptions runOptions;
        runOptions.onlyDownloads = true;
        testing::internal::CaptureStderr();
        // With onlyDownloads the game must not start, so the result is false even if all content
        // has arrived. The outcome can only be told from the text.
        EXPECT_FALSE(DnRun(runOptions));
        EXPECT_EQ(testing::internal::GetCapturedStderr(), c.text);
        PropTableDestroy(context);
        DnShutdown();
    }
}

// The empty entry ends the table.
static const HostTask TASKS[] = {{"Installer", RunInstaller}, {}};
// The initializer registers the task before the tests run, so that HostTaskRun can find it by
// name. The variable only exists to make that call happen.
[[maybe_unused]] static const bool s_added = (HostTestTasks(TASKS), true);

// The installer rejects a program that is older than itself, even if its signature is valid. An archive next to a
// program marks it as installed. So the installer keeps the archive of a game that was played, but deletes one that a
// crashed installation left.
TEST(DnPatcher, InstallerRejectsOldReleasesAndKeepsExistingGames) {
    constexpr u32 build = 379'662;
    // NONE has to stay 0, since the test uses the value as a condition for writing an archive.
    // Even EMPTY writes a file, just not the one that is needed.
    enum Archive { NONE, EMPTY, PLAYED };
    // The path in "installed" is what the settings name as the existing game, and "subfolder" is
    // where the new program should appear. In the "linked" case both are the same folder, because
    // the link leads to "games". The archive there then lies next to the installed program and has
    // to stay, although the installer has only just created it.
    struct { std::string installed, subfolder; Archive archive; u32 release; bool keepsArchive; } cases[] = {
        {"other/Tv", "other/", NONE, 1, false},
        {"other/Tv", "other/", NONE, 0, false},
        {"other/Tv", "other/", EMPTY, 1, false},
        {"other/Tv", "other/", PLAYED, 0, true},
        {"other/Tv", "other/", PLAYED, 1, true},            // a copy of the installed game
        {"linked/Tv", "games/", NONE, 1, true},
        {"/proc/self/exe", "other/", PLAYED, 1, true},      // the installed game, in a folder that can't be written
    };
    for (const auto& c : cases) {
        // The program is offered as file 0x1006, with the build number as its version. The
        // signature is made for that same build, so only the release can be a reason to reject it.
        const Server server({.files = {{0x1006, build, MakeProgram(build, c.release)}}, .build = build});
        const TestFolder folder;
        folder.Write("games/readme", "");
        std::filesystem::create_symlink("games", folder.native + "/linked");
        if (c.archive)
            ASSERT_TRUE(ContentWriteArchive(folder.Path(u"games\\Tv.dat").c_str(),
                                            {{{c.archive == PLAYED ? NEEDED_FILE : NEEDED_FILE + 1}, {1}}}, nullptr));
        // Only the case with an absolute path makes the installer ask for another folder. The
        // other paths are completed with the test folder.
        const bool mustAsk = c.installed[0] == '/';
        folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nPath=\"" +
                                             (mustAsk ? "" : folder.native + "/") + c.installed + "\"\nUpdateKey=\"" +
                                             PracticePublicKey() + "\"\n");
        // The installer task reads this variable to decide whether to set up the player. It is
        // removed after the run so that the next case isn't affected.
        if (mustAsk)
            setenv("INSTALLER_ASKS", "1", 1);
        const u32 port = server.Port();
        EXPECT_EQ(HostTaskRun("Installer", &port, sizeof port), 0u);
        unsetenv("INSTALLER_ASKS");
        EXPECT_EQ(folder.Has("games/Tv.dat"), c.keepsArchive) << c.installed << c.release;
        // A rejected program must leave nothing behind, and a file that doesn't exist reads as an
        // empty string.
        EXPECT_EQ(folder.Read(c.subfolder + "Tv"), c.release ? PROGRAM : "") << c.installed;
        if (!c.release)
            continue;
        EXPECT_NE(WaitForStart(folder, c.subfolder), "");
        EXPECT_NE(folder.Read("Tolvane/settings").find("UninstallString"), std::string::npos);
    }
}

// An attacker between the client and the servers could send an old program with a valid signature. The file servers
// themselves may return to an older build, but that gets a new release number.
TEST(DnPatcher, ClientNeverUpdatesToOlderRelease) {
    constexpr u32 build = 379'600;
    for (const u32 release : {6, 7, 8}) {
        const Server server({.files = {{0x1006, build, MakeProgram(build, release)}}, .build = build});
        ClientProcess client({"-noui", "-nosound"}, {ClientProcess::WithServers, &server, "Release=7\n"});
        // A client that ignores the offered program keeps running, so the test waits for the
        // message about it and then ends the client. With release 7 or 8, the client ends by
        // itself after the update.
        if (release < 7) {
            for (u32 ms = 0; ms < 10'000 && !client.folder.Has("output"); ++ms)
                HostSleep(1);
            for (u32 ms = 0; ms < 10'000 && client.folder.Read("output").find("is ignored") == std::string::npos; ++ms)
                HostSleep(1);
            client.Signal(SIGTERM);
        }
        EXPECT_EQ(client.Wait(), 0);
        EXPECT_EQ(client.folder.Read("Tv") == PROGRAM, release >= 7) << client.folder.Read("output");
        // The stored release never goes down: 6 leaves it at 7, 7 keeps it, and 8 raises it to 8.
        EXPECT_NE(client.folder.Read("Tolvane/settings").find("Release=" + std::to_string(std::max(release, 7u))),
                  std::string::npos);
    }
}

TEST(DnPatcher, RunsNewProgramOnlyIfSignedForItsBuild) {
    constexpr u32 build = 379'663, otherBuild = 379'664;
    struct { u32 signedFor; std::string settings; bool isGood; } cases[] = {
        {build, "", true},
        {otherBuild, "", false},
        {build, "Tried build=379663\n", false},             // it was already installed, but this program still runs
    };
    for (const auto& c : cases) {
        const Server server({.files = {{0x1006, build, MakeProgram(c.signedFor)}}, .build = build});
        ClientProcess client({"-noui", "-nosound", "-fps", "30"}, {ClientProcess::WithServers, &server, c.settings});
        EXPECT_EQ(client.Wait(), 0);
        const std::string output = client.folder.Read("output");
        // If the new program takes over, the old one ends before it tries to connect. If not, it
        // goes on and reports that it can't.
        EXPECT_EQ(output.find(NOT_CONNECTED) == std::string::npos, c.isGood) << output;
        EXPECT_EQ(client.folder.Read("Tv") == PROGRAM, c.isGood) << output;
        // In the last case the line is there at the start and has to be gone afterwards, as the
        // old program is still the one that runs.
        EXPECT_EQ(client.folder.Read("Tolvane/settings").find("Tried build=379663") != std::string::npos, c.isGood)
            << "the next start can't tell whether the new program runs";
        // The new program has to receive the client's own options unchanged; the line break comes
        // from echo. For a rejected program the test doesn't wait, and both sides are empty.
        EXPECT_EQ(c.isGood ? WaitForStart(client.folder, "") : "", c.isGood ? "-noui -nosound -fps 30\n" : "");
    }
}
