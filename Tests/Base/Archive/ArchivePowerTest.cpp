#include "Tests/Base/Archive/TestDisk.h"

#include <gtest/gtest.h>

#include <map>

// One fixed sequence of changes runs again and again, and each time something else happens to the disk. What the
// archive holds afterwards must be one of its committed states, whole and not older than the last one it knew to be
// committed.
namespace {

using Bytes = std::vector<u8>;
using Streams = std::map<u8, Bytes>;
using Files = std::map<u32, Streams>;

constexpr u32 Ids = 12;

Files ReadAll(TestDisk& disk) {
    Files files;
    for (u32 id = 1; id <= Ids; ++id)
        for (u32 stream = 0; stream < 3; ++stream) {
            ArchiveStreamLocation place;
            if (!ArchiveGetStreamInfo(disk.archive, id, u8(stream), &place))
                continue;
            Bytes data(place.size);
            if (place.size) {
                u32 crc;
                ArchiveReadStream(disk.archive, place.index, data.data(), &crc);
                disk.Run();
            }
            files[id][u8(stream)] = std::move(data);
        }
    return files;
}

struct Story {
    std::vector<Files> states;              // after each change
    u32 committed = 0;                      // the last one known to be safe
    u32 committing = 0;

    void Play(TestDisk& disk, u32 stopAfterWrites) {
        states.assign(1, {});
        u32 change = 0, flushesQueued = 0, flushesDone = 0;
        // Of a commit's two flushes the first is queued when it takes up the changes; after the second it is safe.
        disk.onFlushQueued = [&] { committing = flushesQueued++ % 2 ? committing : change; };
        disk.onFlushDone = [&] {
            if (flushesDone++ % 2 && disk.writes <= disk.failFrom)
                committed = committing;
        };
        auto run = [&](u32 requests) {
            while (requests-- && !disk.IsIdle() && disk.writes < stopAfterWrites)
                disk.Run(1);
        };

        std::mt19937 random(11);
        std::map<u32, std::shared_ptr<Streams>> files;
        disk.archive = ArchiveCreate(disk);
        while (disk.archive && change < 70 && disk.writes < stopAfterWrites) {
            ++change;
            u32 id = 1 + random() % Ids, other = 1 + random() % Ids;
            u32 kind = random() % 6;
            if (kind == 0) {
                EXPECT_EQ(ArchiveDeleteId(disk.archive, id), files.erase(id) > 0);
            } else if (kind == 1) {
                EXPECT_EQ(ArchiveLinkId(disk.archive, id, other), files.contains(other));
                if (files.contains(other))
                    files[id] = files[other];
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
            run(random() % 8);
        }
        run(~0u);
        disk.onFlushQueued = disk.onFlushDone = nullptr;
    }

    // Opens what is left, and goes on working with it.
    void Check(const Bytes& image) const {
        TestDisk disk(image);
        disk.archive = ArchiveOpen(true, disk, image.size(), nullptr);
        if (!disk.archive) {
            EXPECT_EQ(committed, 0u);
            return;
        }
        Files found = ReadAll(disk);
        EXPECT_TRUE(found == states[committed] || found == states[committing]) << committed << " " << committing;

        const Bytes data(5000, 7);
        for (u32 id = 100; id < 105; ++id) {
            ArchiveWriteStream(disk.archive, id, 0, data.data(), u32(data.size()), 0);
            disk.Run();
        }
        ArchiveClose(disk.archive);
        TestDisk again(disk.Image());
        again.archive = ArchiveOpen(false, again, again.Image().size(), nullptr);
        ASSERT_TRUE(again.archive);
        EXPECT_EQ(ReadAll(again), found);
        EXPECT_TRUE(ArchiveFindStream(again.archive, 104, 0));
        ArchiveClose(again.archive);
    }
};

u32 CountWrites() {
    TestDisk disk;
    Story story;
    story.Play(disk, ~0u);
    EXPECT_EQ(story.committed, 70u);
    EXPECT_EQ(ReadAll(disk), story.states.back());
    ArchiveClose(disk.archive);
    return disk.writes;
}

} // namespace

TEST(ArchivePower, NoCommittedFileIsLostWhenThePowerFails) {
    const u32 writes = CountWrites();
    std::mt19937 random(3);
    for (u32 n = 1; n <= writes; ++n) {
        TestDisk disk;
        Story story;
        story.Play(disk, n);
        for (u32 i = 0; i < 12; ++i)
            story.Check(disk.CutPower(random));
        ArchiveClose(disk.archive);
        ASSERT_FALSE(testing::Test::HasFailure()) << "power cut after write " << n;
    }
}

TEST(ArchivePower, AWriteThatFailsOnceOrFromNowOnLosesNothingCommitted) {
    const u32 writes = CountWrites();
    for (u32 n = 0; n <= writes; ++n)
        for (u32 until : {n + 1, ~0u}) {
            TestDisk disk;
            disk.failFrom = n;
            disk.failUntil = until;
            Story story;
            story.Play(disk, ~0u);
            story.Check(disk.Image());
            if (disk.archive)
                ArchiveClose(disk.archive);
            ASSERT_FALSE(testing::Test::HasFailure()) << "write " << n << " fails until " << until;
        }
}
