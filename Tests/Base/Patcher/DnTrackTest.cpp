#include "Base/Patcher/DnTrack.h"

#include <gtest/gtest.h>

// 100 files of 50 KB, one after the other, ten a second. They are stored when so many have come.
class DnProgressOf : public testing::TestWithParam<u32> {};
INSTANTIATE_TEST_SUITE_P(Batches, DnProgressOf, testing::Values(1, 20));

TEST_P(DnProgressOf, ADownloadGoesOnEvenlyAndNeverBack) {
    constexpr u32 files = 100, size = 50'000, piece = 5'000, pieceMs = 10;
    const u32 batch = GetParam();
    FcProgress now = {};
    now.finished = now.finishedWithoutDownload = now.destroyed = now.created = 7;       // an earlier download
    now.received = 123'456;
    DnProgress progress(now, 1'000);
    u32 ms = 1'000;
    EXPECT_EQ(progress.Update(FcState::Connected, now, true, ms).fraction, 0u);
    now.created += files;
    DnLoad load, before;
    for (u32 file = 0; file < files; ++file) {
        now.fileSize = size;
        now.isReceiving = true;
        for (now.fileReceived = 0; now.fileReceived < size;) {
            now.fileReceived += piece;
            now.received += piece;
            load = progress.Update(FcState::Connected, now, false, ms += pieceMs);
            EXPECT_GE(load.fraction, before.fraction);
            EXPECT_EQ(load.phase, DnPhase::Downloading);
            before = load;
        }
        now.fileReceived = now.fileSize = now.isReceiving = 0;
        ++now.finished;
        if (now.finished % batch == 7 % batch)
            now.destroyed += batch;
        if (file > files / 4) {
            EXPECT_NEAR(load.percent, file, 10 + batch) << file;
        }
    }
    EXPECT_EQ(load.bytes, u64(files) * size);
    EXPECT_EQ(load.rate, piece * 1'000 / pieceMs);
    EXPECT_EQ(load.filesLeft, s32(batch));
    load = progress.Update(FcState::Done, now, false, ms);
    EXPECT_EQ(load, (DnLoad{DnPhase::Loading, 100, DnProgress::FULL, u64(files) * size, load.rate, 0}));
    // It stands still from now on.
    EXPECT_LT(progress.Update(FcState::Done, now, false, ms + 10'000).rate, load.rate / 10);
}

TEST(DnProgress, NamesWhatIsGoingOn) {
    const auto progress = [](u32 destroyed, u32 finished, u32 created, bool isOpen = false) {
        FcProgress now = {};
        now.destroyed = destroyed;
        now.finished = finished;
        now.created = created;
        now.isOpen = isOpen;
        return now;
    };
    struct { FcState state; FcProgress now; DnPhase phase; s32 filesLeft; } cases[] = {
        {FcState::Searching, progress(0, 0, 0, true), DnPhase::Connecting, -1},
        {FcState::Connecting, progress(0, 0, 0), DnPhase::Connecting, -1},
        {FcState::Connected, progress(0, 0, 0, true), DnPhase::Connecting, -1},
        {FcState::Connected, progress(0, 0, 3, true), DnPhase::Downloading, -1},
        {FcState::Connected, progress(1, 2, 3), DnPhase::Downloading, 2},
        {FcState::Connected, progress(1, 3, 3), DnPhase::Decompressing, 2},
        {FcState::Done, progress(3, 3, 3), DnPhase::Loading, 0},
        {FcState::Failed, progress(1, 2, 3), DnPhase::Failed, -1},
    };
    for (const auto& c : cases) {
        const DnLoad load = DnProgress().Update(c.state, c.now, false, 0);
        EXPECT_EQ(load.phase, c.phase) << (&c - cases);
        EXPECT_EQ(load.filesLeft, c.filesLeft) << (&c - cases);
    }
}
