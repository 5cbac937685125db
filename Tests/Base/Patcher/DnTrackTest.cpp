/*
 * Feeds DnProgress with made-up download counters and a made-up clock, and checks the phase,
 * progress, rate and remaining files that Update returns. The batch test keeps one tracker for a
 * whole download, because its results build on the counters and times of earlier updates. The
 * table test gives each row a new tracker, so that the rows can't influence each other.
 */
#include "Base/Patcher/DnTrack.h"

#include <gtest/gtest.h>

// 100 files of 50 KB are downloaded one after the other, ten per second. They are stored in batches of this size.
class DnProgressBatchTest : public testing::TestWithParam<u32> {};
INSTANTIATE_TEST_SUITE_P(Batches, DnProgressBatchTest, testing::Values(1, 20));

TEST_P(DnProgressBatchTest, AdvancesEvenlyAndNeverDecreases) {
    constexpr u32 fileCount = 100, fileSize = 50'000, stepSize = 5'000, stepMs = 10;
    const u32 batchSize = GetParam();
    // The counters don't start at zero, so the tracker must subtract the values from its
    // constructor. At the end received is 5,123,456, but the test expects 5,000,000 bytes.
    constexpr u32 earlierFiles = 7;
    FcProgress counters = {};
    counters.finished = counters.finishedWithoutDownload = counters.ready = counters.requested = earlierFiles;
    counters.received = 123'456;
    DnProgress progress(counters, 1'000);
    u32 ms = 1'000;
    EXPECT_EQ(progress.Update(FcState::Connected, counters, true, ms).fraction, 0u);
    counters.requested += fileCount;
    DnLoad load, previousLoad;
    for (u32 file = 0; file < fileCount; ++file) {
        counters.fileSize = fileSize;
        counters.isReceiving = true;
        for (counters.fileReceived = 0; counters.fileReceived < fileSize;) {
            counters.fileReceived += stepSize;
            counters.received += stepSize;
            load = progress.Update(FcState::Connected, counters, false, ms += stepMs);
            EXPECT_GE(load.fraction, previousLoad.fraction);
            EXPECT_EQ(load.phase, DnPhase::Downloading);
            previousLoad = load;
        }
        // No update runs between these changes, so the tracker never sees a file that has left
        // fileReceived but isn't in finished yet.
        counters.fileReceived = counters.fileSize = counters.isReceiving = 0;
        ++counters.finished;
        // With batches of 20, ready grows when finished is 27, 47, 67, 87 and 107, because 7 % 20
        // is 7. The last file completes the last batch.
        if (counters.finished % batchSize == earlierFiles % batchSize)
            counters.ready += batchSize;
        if (file > fileCount / 4) {
            EXPECT_NEAR(load.percent, file, 10 + batchSize) << file;
        }
    }
    EXPECT_EQ(load.bytes, u64(fileCount) * fileSize);
    EXPECT_EQ(load.rate, stepSize * 1'000 / stepMs);
    // The last update ran before the final file was counted. With batches of 20, ready was then 87
    // of 107, which leaves 20. With batches of 1 it was 106, which leaves 1.
    EXPECT_EQ(load.filesLeft, s32(batchSize));
    load = progress.Update(FcState::Done, counters, false, ms);
    EXPECT_EQ(load, (DnLoad{DnPhase::Loading, 100, DnProgress::FULL, u64(fileCount) * fileSize, load.rate, 0}));
    // The rate falls when no more data arrives.
    EXPECT_LT(progress.Update(FcState::Done, counters, false, ms + 10'000).rate, load.rate / 10);
}

TEST(DnProgress, ReportsPhaseAndRemainingFiles) {
    const auto makeCounters = [](u32 ready, u32 finished, u32 requested, bool isOpen = false) {
        FcProgress counters = {};
        counters.ready = ready;
        counters.finished = finished;
        counters.requested = requested;
        counters.isOpen = isOpen;
        return counters;
    };
    // The number of files left is requested minus ready, such as 3 - 1 = 2. It is -1 while
    // connecting, after a failure and while isOpen is set, even if 3 files are requested.
    struct { FcState state; FcProgress counters; DnPhase phase; s32 filesLeft; } cases[] = {
        {FcState::Searching, makeCounters(0, 0, 0, true), DnPhase::Connecting, -1},
        {FcState::Connecting, makeCounters(0, 0, 0), DnPhase::Connecting, -1},
        {FcState::Connected, makeCounters(0, 0, 0, true), DnPhase::Connecting, -1},
        {FcState::Connected, makeCounters(0, 0, 3, true), DnPhase::Downloading, -1},
        {FcState::Connected, makeCounters(1, 2, 3), DnPhase::Downloading, 2},
        {FcState::Connected, makeCounters(1, 3, 3), DnPhase::Decompressing, 2},
        {FcState::Done, makeCounters(3, 3, 3), DnPhase::Loading, 0},
        {FcState::Failed, makeCounters(1, 2, 3), DnPhase::Failed, -1},
    };
    for (const auto& c : cases) {
        const DnLoad load = DnProgress().Update(c.state, c.counters, false, 0);
        EXPECT_EQ(load.phase, c.phase) << (&c - cases);
        EXPECT_EQ(load.filesLeft, c.filesLeft) << (&c - cases);
    }
}
