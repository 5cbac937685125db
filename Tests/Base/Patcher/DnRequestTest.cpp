#include "Base/Patcher/DnRequest.h"

#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/MissingFiles.h"
#include "Host/HostThread.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Practice/TestFileServer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>

namespace {

// The patcher is done and the game runs. The files 20001 to 20006 aren't downloaded yet.
class DnRequestTest : public testing::Test {
protected:
    DnRequestTest()
        : server({.files = MakeFiles(), .listVersion = TestFileServer::NEW_LIST, .answerFile = StaySilent}) {
        EXPECT_TRUE(DnArchiveOpen(folder.Path(u"Tv.dat").c_str()));
        FcStoreClientPort(server.Port());
        context = PropTableCreate(PropInteractive);
        PropSetThreadTable(context);
        DnEnable(true);
        EXPECT_TRUE(DnRun({}));
        server.Requests();
    }
    ~DnRequestTest() { ShutDown(); }
    void ShutDown() {
        if (!context)
            return;
        PropTableDestroy(std::exchange(context, nullptr));
        DnShutdown();
    }

    static std::vector<ServerFile> MakeFiles() {
        std::vector<ServerFile> files;
        for (u32 i = 1; i <= 5; ++i)
            files.push_back({20'000 + i, 30'000 + i, {u8(i)}});
        files[1].dependencies = {20'005};
        files.push_back({20'006, 30'006, WorldWriteMap()});
        return files;
    }

    // While the server is busy, it doesn't answer requests, or only begins to send one file. It is busy until the
    // client cancels its requests.
    static bool StaySilent(ServerLink& link, const FcHeader* message) {
        s_isBusy = s_isBusy && message->type != FC_FLUSH;
        if (!s_isBusy || message->type != FC_REQUEST)
            return false;
        const u32 version = s_versionToBegin.exchange(0);
        if (version) {
            std::vector<u8> bytes(20'000);
            std::ranges::generate(bytes, std::minstd_rand());
            ServerFileSend(link, message->sequence, version, bytes, 0, 15'000);
        }
        return true;
    }
    static inline std::atomic<bool> s_isBusy;
    static inline std::atomic<u32> s_versionToBegin;

    void Request(std::vector<u32> fileIds, u32 flags) { DnRequestFiles(u32(fileIds.size()), fileIds.data(), flags); }

    // Runs frames until the condition is true. Returns false after 5 seconds.
    template <typename Test>
    bool WaitUntil(Test condition) {
        for (u32 ms = 0; ms < 5'000; ++ms, HostSleep(1)) {
            DnPoll();
            if (condition())
                return true;
        }
        return false;
    }
    static bool HasFile(u32 fileId) { return FileArchiveHasStream(nullptr, fileId, 0); }

    TestFolder folder;
    TestFileServer server;
    PropTable* context;
};

}  // namespace

TEST_F(DnRequestTest, RequestsMadeInOneFrameAreSentTogether) {
    DnSetMode(DnMode::Loading);
    Request({20'001}, 0);
    Request({20'003}, 0);
    EXPECT_EQ(server.Requests(), "");
    Request({20'004}, DN_ONLY_NAMED);                       // other flags: the earlier requests are sent separately
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'001) && HasFile(20'003) && HasFile(20'004); }));
    EXPECT_EQ(server.Requests(), "30001, 0, 30003, 0\n30004, 0\n");

    DnSetMode(DnMode::Start);
    Request({20'002}, DN_ONLY_NAMED);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'002); }));
    EXPECT_EQ(server.Requests(), "30002, 0\n");
}

static u32 s_calls, s_otherCalls;

TEST_F(DnRequestTest, InvokesCallbacksWhenAllFilesHaveArrived) {
    const auto count = +[] { ++s_calls; };
    const auto countOther = +[] { ++s_otherCalls; };
    s_calls = s_otherCalls = 0;
    DnWhenLoaded(count, false);                             // no file is requested
    EXPECT_EQ(s_calls, 1u);

    Request({20'001}, 0);
    EXPECT_TRUE(DnIsActive());
    for (u32 i = 0; i < 3; ++i)
        DnWhenLoaded(count, i == 0);
    DnWhenLoaded(countOther, false);
    DnForgetWhenLoaded(countOther);
    EXPECT_EQ(s_calls, 1u);
    EXPECT_TRUE(WaitUntil([] { return s_calls == 3; }));    // once as a loaded callback, once as an idle callback
    EXPECT_TRUE(HasFile(20'001));
    EXPECT_FALSE(DnIsActive());
    EXPECT_EQ(s_otherCalls, 0u);
}

static void FirstCallback();
static void SecondCallback() {
    ++s_calls;
    DnForgetWhenLoaded(FirstCallback);
}
static void FirstCallback() {
    ++s_calls;
    DnForgetWhenLoaded(SecondCallback);
}

TEST_F(DnRequestTest, CallbacksCanRemoveOthers) {
    s_calls = 0;
    Request({20'001}, 0);
    DnWhenLoaded(FirstCallback, false);
    DnWhenLoaded(SecondCallback, false);
    EXPECT_TRUE(WaitUntil([] { return s_calls != 0; }));
    EXPECT_EQ(s_calls, 1u);
}

TEST_F(DnRequestTest, InterruptibleRequestsWaitWhileDownloadsAreSuspended) {
    DnSetMode(DnMode::Loading);
    DnSetSuspended(true);
    Request({20'001}, DN_KEEP);
    Request({20'003}, DN_KEEP_FOR_MAP | DN_LOW);
    Request({20'004}, 0);
    Request({20'005}, DN_KEEP);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'004); }));
    HostSleep(50);
    EXPECT_FALSE(HasFile(20'001) || HasFile(20'003) || HasFile(20'005));
    DnSetSuspended(false);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'001) && HasFile(20'005); }));
    DnCancelPending();
    DnSetMode(DnMode::Start);
    EXPECT_FALSE(HasFile(20'003));                          // not urgent, so it is stored as received
}

// A file's dependencies have to be in the archive when it is converted. That also applies to files that the game only
// finds to be missing while it runs.
TEST_F(DnRequestTest, MissingFilesArriveAfterTheirDependencies) {
    DnSetMode(DnMode::Loading);
    MissingFiles missing([](u32) {});
    missing.Add(20'002);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'002); }));
    EXPECT_EQ(server.Requests(), "30005, 0, 30002, 0\n");
}

// The files of a window that the player opens arrive before those of the world, and sounds arrive last. That also
// applies if the world was already waiting for the window's files.
TEST_F(DnRequestTest, WindowFilesArriveBeforeWorldFiles) {
    DnSetMode(DnMode::Loading);
    MissingFiles missing([](u32) {}), others([](u32) {});
    s_isBusy = true;
    missing.Add(20'004, FILE_USE_SOUND);
    missing.Add(20'001);
    missing.Add(20'005);
    missing.Add(20'003, FILE_USE_REQUESTED);
    std::string requests;
    EXPECT_TRUE(WaitUntil([&] { return std::ranges::count(requests += server.Requests(), '\n') == 4; }));
    EXPECT_EQ(requests, "30003, 0\n30001, 0\n30005, 0\n30004, 0\n");
    others.Add(20'005, FILE_USE_REQUESTED);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'001) && HasFile(20'003) && HasFile(20'004) && HasFile(20'005); }));
    requests = server.Requests();                           // the requests may be in one message or in several
    std::ranges::replace(requests, '\n', ' ');
    std::erase(requests, ',');
    EXPECT_EQ(requests, "30005 0 30003 0 30001 0 30004 0 ");
}

TEST_F(DnRequestTest, FilesThatAreNoLongerNeededAreNotDownloaded) {
    DnSetMode(DnMode::Loading);
    MissingFiles missing([](u32) {}), others([](u32) {});
    for (const u32 file : {20'001, 20'003, 20'004})
        missing.Add(file);
    others.Add(20'004);
    missing.Remove(20'003);
    missing.Remove(20'004);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'001) && HasFile(20'004); }));
    EXPECT_EQ(server.Requests(), "30001, 0\n30004, 0\n");
    missing.Add(20'003);                                    // as if the window was opened again
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'003); }));
}

// The manifests are empty, so all other files are downloaded while the game runs.
TEST_F(DnRequestTest, DownloadsRemainingFilesDuringTheGame) {
    DnSetMode(DnMode::Loading);
    DnTrackStart(false, true);                              // as the load screen does
    HostSleep(50);
    DnPoll();
    EXPECT_EQ(server.Requests(), "");
    DnTrackStop();
    DnSetMode(DnMode::World);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'001) && HasFile(20'005) && !DnIsActive(); }));
    EXPECT_FALSE(HasFile(20'006));                          // converting a map would delay frames
    DnCancelPending();                                      // the next map is loaded
    DnSetMode(DnMode::Loading);
    DnSetMode(DnMode::World);
    HostSleep(50);
    DnPoll();
    EXPECT_EQ(server.Requests(), "30001, 0, 30005, 0, 30002, 0, 30003, 0, 30004, 0, 30006, 0\n");
}

TEST_F(DnRequestTest, RemainingFilesDoNotFillTheDisk) {
    DnSetSuspended(true);                                   // as for a film: no remaining files are requested
    DnSetMode(DnMode::World);
    DnPoll();
    HostTestFreeSpace(100 << 20);
    DnSetSuspended(false);
    for (u32 i = 0; i < 20; ++i, HostSleep(5))
        DnPoll();
    EXPECT_EQ(server.Requests(), "");
    Request({20'001}, DN_ONLY_NAMED);                       // the game needs it now
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'001); }));
    HostTestFreeSpace(~0ull);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'005); }));
}

// While the progress of downloads is tracked, changes of the archive are only committed now and then.
TEST_F(DnRequestTest, ShutdownWritesAllChanges) {
    DnTrackStart(true, true);
    {
        const HandlePtr<HFile> file(FileOpenInArchive(nullptr, 77, 0, ExeFileWrite));
        FileWrite(file.get(), "kept", 4);
    }
    ShutDown();
    const auto isWritten = [&] {                            // in a copy, since the file itself may still be open
        std::filesystem::copy_file(folder.native + "/Tv.dat", folder.native + "/Copy.dat",
                                   std::filesystem::copy_options::overwrite_existing);
        const HandlePtr<HArchive> copy(FileOpenArchive(folder.Path(u"Copy.dat").c_str(), ExeFileLoad));
        return copy && FileArchiveHasStream(copy.get(), 77, 0);
    };
    for (u32 ms = 0; ms < 2'000 && !isWritten(); ms += 20)
        HostSleep(20);
    EXPECT_TRUE(isWritten());
}

// The map is converted again when it is loaded. Its models will have arrived by then.
TEST_F(DnRequestTest, MapsCanArriveBeforeTheirModels) {
    constexpr u8 convertedStream = 1;
    DnSetMode(DnMode::Loading);
    Request({20'006}, 0);
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'006); }));
    EXPECT_FALSE(FileArchiveHasStream(nullptr, 20'006, convertedStream));
}

TEST_F(DnRequestTest, ReportsProgress) {
    DnTrackStart(true, true);
    EXPECT_EQ(DnPollEx().filesLeft, -1);
    Request({20'001, 20'002}, DN_LAST);
    DnLoad load;
    EXPECT_TRUE(WaitUntil([&] { return (load = DnPollEx()).phase == DnPhase::Loading; }));
    EXPECT_EQ(load.percent, 100u);
    EXPECT_EQ(load.filesLeft, 0);
    EXPECT_EQ(load.bytes, 3u);                              // including a file that one of them depends on
    EXPECT_EQ(DnPoll(), 3u);
    DnTrackStop();

    DnEnable(false);                                        // as in tests of single windows
    DnTrackStart(true, true);
    EXPECT_EQ(DnPollEx().percent, 0u);
    Request({20'003}, DN_LAST);
    EXPECT_EQ(DnPollEx().percent, 100u);
}

// Files of the previous map may still arrive, and the world may lack files. Neither delays the new map.
TEST_F(DnRequestTest, ProgressOnlyIncludesFilesOfTheNewMap) {
    DnSetMode(DnMode::Loading);
    s_isBusy = true;
    Request({20'001, 20'003}, DN_KEEP);
    EXPECT_TRUE(WaitUntil([&] { return !server.Requests().empty(); }));
    DnCancelPending();
    MissingFiles world([](u32) {});
    world.Add(20'004);
    DnTrackStart(false, true);
    EXPECT_EQ(DnPollEx().filesLeft, 0);
    DnTrackStop();
    EXPECT_TRUE(WaitUntil([] { return HasFile(20'004); }));
}

// If the progress included the file being received, the bar would be full when that file has arrived, and stay there
// while the new map's files arrive.
TEST_F(DnRequestTest, ProgressIgnoresTheFileBeingReceived) {
    DnSetMode(DnMode::Loading);
    s_isBusy = true;
    s_versionToBegin = 30'001;
    DnTrackStart(false, true);
    MissingFiles world([](u32) {}), newMap([](u32) {});
    world.Add(20'001);
    EXPECT_TRUE(WaitUntil([] { return DnPoll() == 15'000; }));
    newMap.Add(20'003, FILE_USE_REQUIRED);
    EXPECT_LT(DnPollEx().percent, 20u);
}
