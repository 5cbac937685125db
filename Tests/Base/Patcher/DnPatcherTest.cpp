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

TEST(DnPatcher, SaysThatNoServerCanBeReached) {
    ClientProcess client({"-noui", "-nosound"}, {ClientProcess::Alone});
    EXPECT_EQ(client.Wait(), 0);
    EXPECT_TRUE(client.folder.Read("output").starts_with(NOT_CONNECTED)) << client.folder.Read("output");
}

// Programs of the tests are scripts that leave their options behind.
static const std::string SCRIPT = "#!/bin/sh\necho \"$*\" >\"${0%/*}/started\"\n";

static std::vector<u8> MakeProgram(u32 signedFor, u32 release = 1) {
    std::vector<u8> image(SCRIPT.begin(), SCRIPT.end());
    PracticeSign(image, &signedFor, release);
    return image;
}

static std::string AwaitStart(const TestFolder& folder, const std::string& place) {
    for (u32 ms = 0; ms < 5'000 && folder.Read(place + "started").empty(); ++ms)
        HostSleep(1);
    return folder.Read(place + "started");
}

// Whoever sits there presses "Change...", chooses the folder "other", and takes it. A window of their own has the timer
// that lets them look up.
static void ChooseOther() {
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
    HostWindow* const person = HostWindowCreate(
        {"Person", u"", {0, 0, 64, 64}, 0, [](const HostMessage& message, void*) {
            constexpr u32 tab = 9, enter = 13;
            if (message.kind == HostMsgTimer && OsWindowGetCurrent()) {
                if (hasChosen)
                    HostMessagePost({.window = OsWindowGetCurrent(), .kind = HostMsgKeyDown, .value = tab});
                for (const u32 kind : {u32(HostMsgKeyDown), u32(HostMsgKeyUp)})
                    HostMessagePost({.window = OsWindowGetCurrent(), .kind = kind, .value = enter});
            }
            return false;
        }, nullptr});
    HostWindowSetTimer(person, 50);
}

constexpr u32 NEEDED_FILE = 20'001;

// The program itself, as one that replaces an installed one. Where it keeps the machine's settings is the test's
// choice.
static u32 RunInstaller(const void* port, u32) {
    HostTestMachineHive("/proc/none/settings");
    if (std::getenv("INSTALLER_ASKS"))
        ChooseOther();
    static const char* texts[InStringCount];
    std::ranges::fill(texts, "Tolvane");
    InInstallInit(texts);
    char16_t archive[OsPathMax];
    GetPersonalDir(archive, OsPathMax);
    PathJoin(archive, archive, u"games\\Tv.dat", OsPathMax);
    for (u32 ms = 0; !DnArchiveOpen(archive); ++ms) {       // whoever has written it may still be closing it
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
    const bool goesOn = DnRun(options);
    PropTableDestroy(PropGetThreadTable());
    DnShutdown();
    return goesOn;
}

// A complete archive, and 21 files that have changed on the servers. Most of them are not among those that the start
// needs.
TEST(DnPatcher, TheStartFetchesWhatHasChanged) {
    const TestFolder folder;
    std::filesystem::copy_file(std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat"),
                               folder.native + "/Tv.dat");
    const std::vector<ServerFile> before = ContentReadFiles(folder.Path(u"Tv.dat").c_str());
    ServerOptions options = {.files = before, .listVersion = 0x0200'0000, .oldFiles = before};
    std::vector<ServerFile*> changed;
    for (size_t i = 0; i < options.files.size() && changed.size() < 21; ++i)
        if (ServerFile& file = options.files[i]; file.bytes.size() > 20'000 &&
            DnBloatGetType(u32(file.bytes.size()), file.bytes.data()) == DnBloatPlain) {
            file.bytes[file.bytes.size() / 2] ^= 1;
            ++file.versionId;
            changed.push_back(&file);
        }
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
    EXPECT_EQ(progress.finished, 22u);
    EXPECT_LT(progress.received, 100'000u) << "of more than 420,000 bytes";
    for (const ServerFile& file : files) {
        const HandlePtr<HFile> held(FileOpenId(file.fileId, ExeFileLoad));
        ASSERT_TRUE(held) << file.fileId;
        u32 size;
        void* data = FileLoad(held.get(), &size);
        EXPECT_TRUE(size == file.bytes.size() && std::memcmp(data, file.bytes.data(), size) == 0) << file.fileId;
        FileFreeLoaded(held.get(), data);
    }
    PropTableDestroy(context);
    DnShutdown();
}

TEST(DnPatcher, SaysWhetherAllContentIsThere) {
    struct { bool isDamaged; const char* text; } cases[] = {{false, "All content is there.\n"},
                                                            {true, "Files that could not be fetched: 1\n"}};
    for (const auto& c : cases) {
        const TestFolder folder;
        ServerOptions options = {.files = {{20'001, 30'001, {1, 2}}, {20'002, 30'002, {3}}},
                                 .listVersion = TestFileServer::NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            if (!c.isDamaged || message->type != FC_REQUEST)
                return false;
            u32 version;
            std::memcpy(&version, message + 1, sizeof version);
            if (version != 30'001)
                return false;
            constexpr u8 bytes[] = {1, 2};
            constexpr u32 wrongChecksum = 1;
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
        DnRunOptions all;
        all.onlyDownloads = true;
        testing::internal::CaptureStderr();
        EXPECT_FALSE(DnRun(all));
        EXPECT_EQ(testing::internal::GetCapturedStderr(), c.text);
        PropTableDestroy(context);
        DnShutdown();
    }
}

static const HostTask TASKS[] = {{"Installer", RunInstaller}, {}};
[[maybe_unused]] static const bool s_added = (HostTestTasks(TASKS), true);

// One that was released before the installer is an old program with a good signature. An archive beside a program makes
// it an installed one: only that of a game stays, and none that an earlier installation has left when it crashed.
TEST(DnPatcher, InstallsTheNewestProgram) {
    constexpr u32 build = 379'662;
    enum Archive { NONE, EMPTY, PLAYED };
    struct { std::string installed, place; Archive had; u32 release; bool keepsArchive; } cases[] = {
        {"other/Tv", "other/", NONE, 1, false},
        {"other/Tv", "other/", NONE, 0, false},
        {"other/Tv", "other/", EMPTY, 1, false},
        {"other/Tv", "other/", PLAYED, 0, true},
        {"other/Tv", "other/", PLAYED, 1, true},            // a copy of the game
        {"linked/Tv", "games/", NONE, 1, true},
        {"/proc/self/exe", "other/", PLAYED, 1, true},      // the game itself, where nothing can be written
    };
    for (const auto& c : cases) {
        const Server server({.files = {{0x1006, build, MakeProgram(build, c.release)}}, .build = build});
        const TestFolder folder;
        folder.Write("games/readme", "");
        std::filesystem::create_symlink("games", folder.native + "/linked");
        if (c.had)
            ASSERT_TRUE(ContentWriteArchive(folder.Path(u"games\\Tv.dat").c_str(),
                                            {{{c.had == PLAYED ? NEEDED_FILE : NEEDED_FILE + 1}, {1}}}, nullptr));
        const bool asks = c.installed[0] == '/';
        folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nPath=\"" +
                                             (asks ? "" : folder.native + "/") + c.installed + "\"\nUpdateKey=\"" +
                                             PracticePublicKey() + "\"\n");
        if (asks)
            setenv("INSTALLER_ASKS", "1", 1);
        const u32 port = server.Port();
        EXPECT_EQ(HostTaskRun("Installer", &port, sizeof port), 0u);
        unsetenv("INSTALLER_ASKS");
        EXPECT_EQ(folder.Has("games/Tv.dat"), c.keepsArchive) << c.installed << c.release;
        EXPECT_EQ(folder.Read(c.place + "Tv"), c.release ? SCRIPT : "") << c.installed;
        if (!c.release)
            continue;
        EXPECT_NE(AwaitStart(folder, c.place), "");
        EXPECT_NE(folder.Read("Tolvane/settings").find("UninstallString"), std::string::npos);
    }
}

// Whoever sits on the line could announce an old program that has a good signature. The file servers themselves may go
// back to an older build; it is released anew.
TEST(DnPatcher, NoProgramOfAnEarlierReleaseIsTaken) {
    constexpr u32 build = 379'600;
    for (const u32 release : {6, 7, 8}) {
        const Server server({.files = {{0x1006, build, MakeProgram(build, release)}}, .build = build});
        ClientProcess client({"-noui", "-nosound"}, {ClientProcess::WithServers, &server, "Release=7\n"});
        if (release < 7) {
            for (u32 ms = 0; ms < 10'000 && !client.folder.Has("output"); ++ms)
                HostSleep(1);
            for (u32 ms = 0; ms < 10'000 && client.folder.Read("output").find("not taken") == std::string::npos; ++ms)
                HostSleep(1);
            client.Signal(SIGTERM);
        }
        EXPECT_EQ(client.Wait(), 0);
        EXPECT_EQ(client.folder.Read("Tv") == SCRIPT, release >= 7) << client.folder.Read("output");
        EXPECT_NE(client.folder.Read("Tolvane/settings").find("Release=" + std::to_string(std::max(release, 7u))),
                  std::string::npos);
    }
}

TEST(DnPatcher, ANewProgramRunsWhenItIsSignedForItsBuild) {
    constexpr u32 build = 379'663, otherBuild = 379'664;
    struct { u32 signedFor; std::string settings; bool isGood; } cases[] = {
        {build, "", true},
        {otherBuild, "", false},
        {build, "Tried build=379663\n", false},             // it was installed, and still this one runs
    };
    for (const auto& c : cases) {
        const Server server({.files = {{0x1006, build, MakeProgram(c.signedFor)}}, .build = build});
        ClientProcess client({"-noui", "-nosound", "-fps", "30"}, {ClientProcess::WithServers, &server, c.settings});
        EXPECT_EQ(client.Wait(), 0);
        const std::string output = client.folder.Read("output");
        EXPECT_EQ(output.find(NOT_CONNECTED) == std::string::npos, c.isGood) << output;
        EXPECT_EQ(client.folder.Read("Tv") == SCRIPT, c.isGood) << output;
        EXPECT_EQ(c.isGood ? AwaitStart(client.folder, "") : "", c.isGood ? "-noui -nosound -fps 30\n" : "");
    }
}
