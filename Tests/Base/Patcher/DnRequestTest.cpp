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

// The patcher has done its work, and the game runs. The files 20001 to 20005 are still to be fetched.
class DnRequest : public testing::Test {
protected:
    DnRequest() : server({.files = MakeFiles(), .listVersion = TestFileServer::NEW_LIST, .answerFile = KeepSilent}) {
        EXPECT_TRUE(DnArchiveOpen(folder.Path(u"Tv.dat").c_str()));
        FcStoreClientPort(server.Port());
        context = PropTableCreate(PropInteractive);
        PropSetThreadTable(context);
        DnEnable(true);
        EXPECT_TRUE(DnRun({}));
        server.Requests();
    }
    ~DnRequest() { End(); }
    void End() {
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
        files.push_back({20'006, 30'006, WorldWriteShipped()});
        return files;
    }

    // While it is busy the server has begun with nothing of what it was asked for, or only with one file. Then it is
    // asked again.
    static bool KeepSilent(ServerLink& link, const FcHeader* message) {
        s_isBusy = s_isBusy && message->type != FC_FLUSH;
        if (s_isBusy && message->type == FC_REQUEST)
            if (const u32 version = s_begun.exchange(0)) {
                std::vector<u8> bytes(20'000);
                std::ranges::generate(bytes, std::minstd_rand());
                ServerFileSend(link, message->sequence, version, bytes, 0, 15'000);
            }
        return s_isBusy && message->type == FC_REQUEST;
    }
    static inline std::atomic<bool> s_isBusy;
    static inline std::atomic<u32> s_begun;

    void Request(std::vector<u32> fileIds, u32 flags) { DnRequestFiles(u32(fileIds.size()), fileIds.data(), flags); }

    // Frames pass until then, 5 seconds at most.
    template <typename Test>
    bool Until(Test test) {
        for (u32 ms = 0; ms < 5'000; ++ms, HostSleep(1)) {
            DnPoll();
            if (test())
                return true;
        }
        return false;
    }
    static bool Has(u32 fileId) { return FileArchiveHasStream(nullptr, fileId, 0); }

    TestFolder folder;
    TestFileServer server;
    PropTable* context;
};

}  // namespace

TEST_F(DnRequest, RequestsOfAFrameGoOutTogether) {
    DnSetMode(DnMode::Loading);
    Request({20'001}, 0);
    Request({20'003}, 0);
    EXPECT_EQ(server.Requests(), "");
    Request({20'004}, DN_ONLY_NAMED);                       // the others go first, but this is not their kind
    EXPECT_TRUE(Until([] { return Has(20'001) && Has(20'003) && Has(20'004); }));
    EXPECT_EQ(server.Requests(), "30001, 0, 30003, 0\n30004, 0\n");

    DnSetMode(DnMode::Start);
    Request({20'002}, DN_ONLY_NAMED);
    EXPECT_TRUE(Until([] { return Has(20'002); }));
    EXPECT_EQ(server.Requests(), "30002, 0\n");
}

static u32 s_calls, s_otherCalls;

TEST_F(DnRequest, CallsWhenEverythingIsThere) {
    const auto count = +[] { ++s_calls; };
    const auto countOther = +[] { ++s_otherCalls; };
    s_calls = s_otherCalls = 0;
    DnWhenLoaded(count, false);                             // nothing is wanted
    EXPECT_EQ(s_calls, 1u);

    Request({20'001}, 0);
    EXPECT_TRUE(DnIsActive());
    for (u32 i = 0; i < 3; ++i)
        DnWhenLoaded(count, i == 0);
    DnWhenLoaded(countOther, false);
    DnForgetWhenLoaded(countOther);
    EXPECT_EQ(s_calls, 1u);
    EXPECT_TRUE(Until([] { return s_calls == 3; }));        // once as loaded, once as idle
    EXPECT_TRUE(Has(20'001));
    EXPECT_FALSE(DnIsActive());
    EXPECT_EQ(s_otherCalls, 0u);
}

static void CallOnlyThis();
static void OrThis() {
    ++s_calls;
    DnForgetWhenLoaded(CallOnlyThis);
}
static void CallOnlyThis() {
    ++s_calls;
    DnForgetWhenLoaded(OrThis);
}

TEST_F(DnRequest, WhoIsCalledMayHaveOthersForgotten) {
    s_calls = 0;
    Request({20'001}, 0);
    DnWhenLoaded(CallOnlyThis, false);
    DnWhenLoaded(OrThis, false);
    EXPECT_TRUE(Until([] { return s_calls != 0; }));
    EXPECT_EQ(s_calls, 1u);
}

TEST_F(DnRequest, WhatIsKeptWaitsForTheEndOfAFilm) {
    DnSetMode(DnMode::Loading);
    DnSetSuspended(true);
    Request({20'001}, DN_KEEP);
    Request({20'003}, DN_KEEP_FOR_MAP | DN_LOW);
    Request({20'004}, 0);
    Request({20'005}, DN_KEEP);
    EXPECT_TRUE(Until([] { return Has(20'004); }));
    HostSleep(50);
    EXPECT_FALSE(Has(20'001) || Has(20'003) || Has(20'005));
    DnSetSuspended(false);
    EXPECT_TRUE(Until([] { return Has(20'001) && Has(20'005); }));
    DnCancelPending();
    DnSetMode(DnMode::Start);
    EXPECT_FALSE(Has(20'003));                              // not urgent: as it came
}

// What a file depends on is there when it is expanded, also when the file is only missed during the game.
TEST_F(DnRequest, WhatIsMissedComesAfterWhatItNeeds) {
    DnSetMode(DnMode::Loading);
    MissingFiles missing([](u32) {});
    missing.Add(20'002);
    EXPECT_TRUE(Until([] { return Has(20'002); }));
    EXPECT_EQ(server.Requests(), "30005, 0, 30002, 0\n");
}

// A window that is opened has its pictures before the world behind it, and sounds are the last. So has one that needs
// what the world waits for already.
TEST_F(DnRequest, WhatIsAskedForOvertakesTheWorld) {
    DnSetMode(DnMode::Loading);
    MissingFiles missing([](u32) {}), window([](u32) {});
    s_isBusy = true;
    missing.Add(20'004, FILE_USE_SOUND);
    missing.Add(20'001);
    missing.Add(20'005);
    missing.Add(20'003, FILE_USE_REQUESTED);
    std::string requests;
    EXPECT_TRUE(Until([&] { return std::ranges::count(requests += server.Requests(), '\n') == 4; }));
    EXPECT_EQ(requests, "30003, 0\n30001, 0\n30005, 0\n30004, 0\n");
    window.Add(20'005, FILE_USE_REQUESTED);
    EXPECT_TRUE(Until([] { return Has(20'001) && Has(20'003) && Has(20'004) && Has(20'005); }));
    requests = server.Requests();                           // in one message or in several
    std::ranges::replace(requests, '\n', ' ');
    std::erase(requests, ',');
    EXPECT_EQ(requests, "30005 0 30003 0 30001 0 30004 0 ");
}

TEST_F(DnRequest, WhatNobodyShowsAnyMoreHoldsUpNothing) {
    DnSetMode(DnMode::Loading);
    MissingFiles missing([](u32) {}), others([](u32) {});
    for (const u32 file : {20'001, 20'003, 20'004})
        missing.Add(file);
    others.Add(20'004);
    missing.Remove(20'003);
    missing.Remove(20'004);
    EXPECT_TRUE(Until([] { return Has(20'001) && Has(20'004); }));
    EXPECT_EQ(server.Requests(), "30001, 0\n30004, 0\n");
    missing.Add(20'003);                                    // the window is opened again
    EXPECT_TRUE(Until([] { return Has(20'003); }));
}

// The lists don't tell what else belongs to the game.
TEST_F(DnRequest, TheRestComesDuringTheGame) {
    DnSetMode(DnMode::Loading);
    HostSleep(50);
    DnPoll();
    EXPECT_EQ(server.Requests(), "");
    DnSetMode(DnMode::World);
    EXPECT_TRUE(Until([] { return Has(20'001) && Has(20'005) && !DnIsActive(); }));
    EXPECT_FALSE(Has(20'006));                              // expanding a map would hold up the frames
    DnCancelPending();                                      // the next map is loaded
    DnSetMode(DnMode::Loading);
    DnSetMode(DnMode::World);
    HostSleep(50);
    DnPoll();
    EXPECT_EQ(server.Requests(), "30001, 0, 30005, 0, 30002, 0, 30003, 0, 30004, 0, 30006, 0\n");
}

TEST_F(DnRequest, TheRestDoesNotFillTheDisk) {
    DnSetSuspended(true);                                   // a film, during which nothing is gathered either
    DnSetMode(DnMode::World);
    DnPoll();
    HostTestFreeSpace(100 << 20);
    DnSetSuspended(false);
    for (u32 i = 0; i < 20; ++i, HostSleep(5))
        DnPoll();
    EXPECT_EQ(server.Requests(), "");
    Request({20'001}, DN_ONLY_NAMED);                       // needed now
    EXPECT_TRUE(Until([] { return Has(20'001); }));
    HostTestFreeSpace(~0ull);
    EXPECT_TRUE(Until([] { return Has(20'005); }));
}

// While downloads are followed what is written stays in memory for a while.
TEST_F(DnRequest, TheEndOfTheProgramWritesEverythingDown) {
    DnTrackStart(true, true);
    {
        const HandlePtr<HFile> file(FileOpenInArchive(nullptr, 77, 0, ExeFileWrite));
        FileWrite(file.get(), "kept", 4);
    }
    End();
    const auto isWritten = [&] {                            // in a copy: the file itself may still be open
        std::filesystem::copy_file(folder.native + "/Tv.dat", folder.native + "/Copy.dat",
                                   std::filesystem::copy_options::overwrite_existing);
        const HandlePtr<HArchive> copy(FileOpenArchive(folder.Path(u"Copy.dat").c_str(), ExeFileLoad));
        return copy && FileArchiveHasStream(copy.get(), 77, 0);
    };
    bool isThere = false;
    for (u32 ms = 0; ms < 2'000 && !(isThere = isWritten()); ms += 20)
        HostSleep(20);
    EXPECT_TRUE(isThere);
}

// It is prepared again when it is loaded, for by then its models will have come.
TEST_F(DnRequest, AMapMayArriveBeforeItsModels) {
    constexpr u8 prepared = 1;
    DnSetMode(DnMode::Loading);
    Request({20'006}, 0);
    EXPECT_TRUE(Until([] { return Has(20'006); }));
    EXPECT_FALSE(FileArchiveHasStream(nullptr, 20'006, prepared));
}

TEST_F(DnRequest, TellsHowFarItIs) {
    DnTrackStart(true, true);
    EXPECT_EQ(DnPollEx().filesLeft, -1);
    Request({20'001, 20'002}, DN_LAST);
    DnLoad load;
    EXPECT_TRUE(Until([&] { return (load = DnPollEx()).phase == DnPhase::Loading; }));
    EXPECT_EQ(load.percent, 100u);
    EXPECT_EQ(load.filesLeft, 0);
    EXPECT_EQ(load.bytes, 3u);                              // and a file that one of them depends on
    EXPECT_EQ(DnPoll(), 3u);
    DnTrackStop();

    DnEnable(false);                                        // as in a window that is tested alone
    Request({20'003}, 0);
    EXPECT_EQ(DnPollEx().percent, 100u);
}

// The last map's files may still be on their way, and the world be incomplete: neither holds up the new map.
TEST_F(DnRequest, OnlyWhatIsWaitedForIsStillToGo) {
    DnSetMode(DnMode::Loading);
    s_isBusy = true;
    Request({20'001, 20'003}, DN_KEEP);
    EXPECT_TRUE(Until([&] { return !server.Requests().empty(); }));
    DnCancelPending();
    MissingFiles world([](u32) {});
    world.Add(20'004);
    DnTrackStart(false, true);
    EXPECT_EQ(DnPollEx().filesLeft, 0);
    DnTrackStop();
    EXPECT_TRUE(Until([] { return Has(20'004); }));
}

// Else the bar is full when it has come, and stands there while the others come.
TEST_F(DnRequest, WhatStillArrivesIsNoneOfTheNewMapsFiles) {
    DnSetMode(DnMode::Loading);
    s_isBusy = true;
    s_begun = 30'001;
    DnTrackStart(false, true);
    MissingFiles world([](u32) {}), map([](u32) {});
    world.Add(20'001);
    EXPECT_TRUE(Until([] { return DnPoll() == 15'000; }));
    map.Add(20'003, FILE_USE_REQUIRED);
    EXPECT_LT(DnPollEx().percent, 20u);
}
