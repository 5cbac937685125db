#include "Tests/Base/Archive/TestDisk.h"

#include <gtest/gtest.h>

#include <map>

// The same sequence of changes is repeated with a different fault of the disk each time. Afterwards, the archive must
// contain one of its committed states completely, and that must not be older than the last commit that was known to be
// complete.
namespace {

using Bytes = std::vector<u8>;
using Streams = std::map<u8, Bytes>;
using Files = std::map<u32, Streams>;

constexpr u32 MaxId = 12;

Files ReadAll(TestDisk& disk) {
    Files files;
    for (u32 id = 1; id <= MaxId; ++id)
        for (u32 stream = 0; stream < 3; ++stream) {
            ArchiveStreamLocation location;
            if (!ArchiveGetStreamInfo(disk.archive, id, u8(stream), &location))
                continue;
            Bytes data(location.size);
            if (location.size) {
                u32 crc;
                ArchiveReadStream(disk.archive, location.index, data.data(), &crc);
                disk.Run();
            }
            files[id][u8(stream)] = std::move(data);
        }
    return files;
}

struct Scenario {
    std::vector<Files> states;              // the files after each change
    u32 committedState = 0;                 // index of the newest state that is known to be on the disk
    u32 pendingState = 0;                   // index of the state that is being committed

    void Run(TestDisk& disk, u32 stopAfterWrites) {
        states.assign(1, {});
        u32 change = 0, flushesQueued = 0, flushesDone = 0;
        // A commit flushes the disk twice. It contains the changes made before the first flush is queued, and is
        // complete after the second one.
        disk.onFlushQueued = [&] {
            const bool isFirstOfCommit = flushesQueued % 2 == 0;
            ++flushesQueued;
            if (isFirstOfCommit)
                pendingState = change;
        };
        disk.onFlushDone = [&] {
            const bool isSecondOfCommit = flushesDone % 2 == 1;
            ++flushesDone;
            if (isSecondOfCommit && disk.writes <= disk.failFrom)
                committedState = pendingState;
        };
        auto performRequests = [&](u32 count) {
            while (count-- && !disk.IsIdle() && disk.writes < stopAfterWrites)
                disk.Run(1);
        };

        std::mt19937 random(11);
        std::map<u32, std::shared_ptr<Streams>> files;
        disk.archive = ArchiveCreate(disk);
        while (disk.archive && change < 70 && disk.writes < stopAfterWrites) {
            ++change;
            u32 id = 1 + random() % MaxId, otherId = 1 + random() % MaxId;
            u32 action = random() % 6;
            if (action == 0) {
                EXPECT_EQ(ArchiveDeleteId(disk.archive, id), files.erase(id) > 0);
            } else if (action == 1) {
                EXPECT_EQ(ArchiveLinkId(disk.archive, id, otherId), files.contains(otherId));
                if (files.contains(otherId))
                    files[id] = files[otherId];
            } else {
                u8 stream = u8(random() % 3);
                Bytes data(random() % 4 ? random() % 3000 : 0);
                for (u8& byte : data)
                    byte = u8(random());
                ArchiveWriteStream(disk.archive, id, stream, data.data(), u32(data.size()), 0);
                if (!files.contains(id))
                    files[id] = std::make_shared<Streams>();
                (*files[id])[stream] = std::move(data);
            }
            states.emplace_back();
            for (const auto& [name, streams] : files)
                states.back()[name] = *streams;
            performRequests(random() % 8);
        }
        performRequests(~0u);
        disk.onFlushQueued = disk.onFlushDone = nullptr;
    }

    // Opens an image, compares its files with the expected states, and checks that the archive still works.
    void Check(const Bytes& image) const {
        TestDisk disk(image);
        disk.archive = ArchiveOpen(true, disk, image.size(), nullptr);
        if (!disk.archive) {
            EXPECT_EQ(committedState, 0u);
            return;
        }
        Files found = ReadAll(disk);
        EXPECT_TRUE(found == states[committedState] || found == states[pendingState])
            << committedState << " " << pendingState;

        const Bytes data(5000, 7);
        for (u32 id = 100; id < 105; ++id) {
            ArchiveWriteStream(disk.archive, id, 0, data.data(), u32(data.size()), 0);
            disk.Run();
        }
        ArchiveClose(disk.archive);
        TestDisk reopened(disk.Image());
        reopened.archive = ArchiveOpen(false, reopened, reopened.Image().size(), nullptr);
        ASSERT_TRUE(reopened.archive);
        EXPECT_EQ(ReadAll(reopened), found);
        EXPECT_TRUE(ArchiveFindStream(reopened.archive, 104, 0));
        ArchiveClose(reopened.archive);
    }
};

u32 CountWrites() {
    TestDisk disk;
    Scenario scenario;
    scenario.Run(disk, ~0u);
    EXPECT_EQ(scenario.committedState, 70u);
    EXPECT_EQ(ReadAll(disk), scenario.states.back());
    ArchiveClose(disk.archive);
    return disk.writes;
}

} // namespace

TEST(ArchivePower, CommittedFilesSurvivePowerFailure) {
    const u32 writes = CountWrites();
    std::mt19937 random(3);
    for (u32 stopAfter = 1; stopAfter <= writes; ++stopAfter) {
        TestDisk disk;
        Scenario scenario;
        scenario.Run(disk, stopAfter);
        for (u32 i = 0; i < 12; ++i)
            scenario.Check(disk.CutPower(random));
        ArchiveClose(disk.archive);
        ASSERT_FALSE(testing::Test::HasFailure()) << "power cut after write " << stopAfter;
    }
}

// In each run, one write fails, or that write and all later ones.
TEST(ArchivePower, CommittedFilesSurviveFailedWrites) {
    const u32 writes = CountWrites();
    for (u32 firstFailure = 0; firstFailure <= writes; ++firstFailure)
        for (u32 failUntil : {firstFailure + 1, ~0u}) {
            TestDisk disk;
            disk.failFrom = firstFailure;
            disk.failUntil = failUntil;
            Scenario scenario;
            scenario.Run(disk, ~0u);
            scenario.Check(disk.Image());
            if (disk.archive)
                ArchiveClose(disk.archive);
            ASSERT_FALSE(testing::Test::HasFailure()) << "write " << firstFailure << " fails until " << failUntil;
        }
}
