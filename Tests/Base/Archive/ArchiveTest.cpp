#include "Base/Archive/ArchiveFormat.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"
#include "Tests/Base/Archive/TestDisk.h"

#include <gtest/gtest.h>

using Bytes = std::vector<u8>;

namespace {

void Write(TestDisk& disk, u32 id, u8 stream, const Bytes& data) {
    ArchiveWriteStream(disk.archive, id, stream, data.data(), u32(data.size()), 0);
    disk.Run();
}

Bytes Read(TestDisk& disk, u32 id, u8 stream = 0) {
    ArchiveStreamLocation place;
    if (!ArchiveGetStreamInfo(disk.archive, id, stream, &place))
        return {'n', 'o', 'n', 'e'};
    Bytes data(place.size);
    u32 crc;
    if (place.size)
        ArchiveReadStream(disk.archive, place.index, data.data(), &crc);
    disk.Run();
    return data;
}

ArchiveHeader HeaderOf(const Bytes& image) {
    ArchiveHeader header;
    std::memcpy(&header, image.data(), sizeof header);
    return header;
}
std::vector<MftEntry> TableOf(const Bytes& image) {
    const ArchiveHeader header = HeaderOf(image);
    std::vector<MftEntry> table(header.tableSize / sizeof(MftEntry));
    std::memcpy(table.data(), &image[header.tableOffset], header.tableSize);
    return table;
}

// Changes the stored table and makes its checksum right again.
template <typename Change>
Bytes WithTable(Bytes image, Change change) {
    std::vector<MftEntry> table = TableOf(image);
    change(table);
    u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
    table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], (table.size() - MFT_TABLE - 1) * sizeof(MftEntry));
    std::memcpy(&image[HeaderOf(image).tableOffset], table.data(), table.size() * sizeof(MftEntry));
    return image;
}

Bytes Put(Bytes image, u64 offset, std::initializer_list<u8> bytes) {
    std::copy(bytes.begin(), bytes.end(), image.begin() + std::ptrdiff_t(offset));
    return image;
}

// Two commits: the newer one holds files 1, 2 (two streams) and 3, the older one only 1.
Bytes MakeImage() {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    Write(disk, 1, 0, Bytes(700, 1));
    ArchiveSetAutoCommit(disk.archive, false);
    Write(disk, 2, 0, Bytes(900, 2));
    Write(disk, 2, 5, Bytes(10, 5));
    Write(disk, 3, 0, {});
    ArchiveSetAutoCommit(disk.archive, true);
    disk.Run();
    ArchiveClose(disk.archive);
    return disk.Image();
}

}  // namespace

TEST(Archive, ANewOneIsWrittenAsTheFormatSays) {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    EXPECT_EQ(ArchiveClose(disk.archive), 1024u);
    const Bytes& image = disk.Image();
    ASSERT_EQ(image.size(), 512u + 384u);
    const u8 header[] = {0x33, 'Q', 'M', 0x1A, 32, 0, 0, 0, 0, 2, 0, 0};
    EXPECT_EQ(Bytes(image.begin(), image.begin() + 12), Bytes(std::begin(header), std::end(header)));
    const ArchiveHeader read = HeaderOf(image);
    EXPECT_EQ(read.headerCrc, Crc32(0, header, sizeof header));
    EXPECT_EQ(read.tableOffset, 512u);
    EXPECT_EQ(read.tableSize, 384u);
    EXPECT_EQ(read.flags, 0u);

    const u8 start[] = {'M', 'f', 't', 0x1A, 1, 0, 0, 0, 0, 0, 0, 0, 16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                        0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                        0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(Bytes(image.begin() + 512, image.begin() + 512 + sizeof start),
              Bytes(std::begin(start), std::end(start)));
    const MftEntry self = TableOf(image)[MFT_TABLE];
    EXPECT_EQ(self.offset, 512u);
    EXPECT_EQ(self.size, 384u);
    Bytes covered(image.begin() + 512, image.end());
    covered.erase(covered.begin() + 72, covered.begin() + 96);
    EXPECT_EQ(self.crc, Crc32(0, covered.data(), covered.size()));
}

TEST(Archive, SeveralIdsNameOneFile) {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    Write(disk, 7, 0, Bytes(700, 7));
    EXPECT_FALSE(ArchiveLinkId(disk.archive, 8, 99));
    EXPECT_TRUE(ArchiveLinkId(disk.archive, 7, 7));
    EXPECT_TRUE(ArchiveLinkId(disk.archive, 5, 7));
    EXPECT_TRUE(ArchiveLinkId(disk.archive, 9, 5));
    u32 smallest, largest;
    EXPECT_TRUE(ArchiveGetIdRange(disk.archive, 7, &smallest, &largest));
    EXPECT_EQ(smallest, 5u);
    EXPECT_EQ(largest, 9u);
    EXPECT_TRUE(ArchiveDeleteId(disk.archive, 7));
    EXPECT_FALSE(ArchiveDeleteId(disk.archive, 7));
    EXPECT_TRUE(ArchiveDeleteId(disk.archive, 9));
    disk.Run();
    EXPECT_EQ(Read(disk, 5), Bytes(700, 7));
    Write(disk, 6, 0, {6});
    EXPECT_TRUE(ArchiveLinkId(disk.archive, 5, 6));             // the last id of the first file
    disk.Run();
    EXPECT_EQ(Read(disk, 5), Bytes{6});
    TArray<ArchiveStreamInfo> streams;
    ArchiveListStreams(disk.archive, streams);
    EXPECT_EQ(streams.Count(), 1u);
    ArchiveClose(disk.archive);
}

TEST(Archive, FreedSpaceIsUsedAgainAndGivenBack) {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    for (u32 round = 0; round < 50; ++round) {
        for (u32 id = 1; id <= 10; ++id)
            Write(disk, id, 0, Bytes(id * 300 + round, u8(id)));
        if (round % 5 == 4)
            for (u32 id = 1; id <= 10; ++id) {
                ArchiveDeleteId(disk.archive, id);
                disk.Run();
            }
    }
    EXPECT_LT(disk.Image().size(), 60'000u);        // the files need 20,000
    EXPECT_LT(ArchiveClose(disk.archive), 8'000u);
}

TEST(Archive, WhatIsDamagedIsRepairedAsFarAsItGoes) {
    const Bytes good = MakeImage();
    const ArchiveHeader header = HeaderOf(good);
    const std::vector<MftEntry> table = TableOf(good);
    const u64 directory = table[MFT_DIRECTORY].offset, firstData = table[16].offset, secondData = table[17].offset;
    const auto byte = [&](u64 offset) { return u8(good[offset] ^ 0xFF); };
    const auto withDirectory = [&](std::initializer_list<u8> start) {
        const Bytes image = Put(good, directory, start);
        return WithTable(image,
                         [&](auto& t) { t[MFT_DIRECTORY].crc = Crc32(0, &image[directory], t[MFT_DIRECTORY].size); });
    };
    const struct { const char* what; Bytes image; u32 files; } cases[] = {
        {"nothing", good, 3},
        {"header tail zero", Put(good, 16, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}), 3},
        {"header tail elsewhere", Put(good, 17, {byte(17)}), 3},
        {"table cut off", Bytes(good.begin(), good.begin() + std::ptrdiff_t(header.tableOffset + 100)), 1},
        {"newest table", Put(good, header.tableOffset + 400, {byte(header.tableOffset + 400)}), 1},
        {"newest directory", Put(good, directory + 3, {byte(directory + 3)}), 1},
        {"both ends", Put(Put(good, 16, {1}), directory + 3, {byte(directory + 3)}), 1},
        {"one file, not noticed", Put(good, firstData + 5, {9}), 3},
        {"one file, to be checked", Put(Put(good, 28, {ARCHIVE_FLAG_VERIFY}), firstData + 5, {9}), 2},
        {"one of a file's streams", Put(Put(good, 28, {ARCHIVE_FLAG_VERIFY}), secondData + 5, {9}), 2},
        {"a chain in a circle", WithTable(good, [](auto& t) { t[17].next = t[18].next = 17; }), 1},
        {"a chain to nowhere", WithTable(good, [](auto& t) { t[17].next = 5000; }), 1},
        {"files on each other", WithTable(good, [](auto& t) { t[17].offset = t[16].offset; }), 1},
        {"a file behind the end", WithTable(good, [](auto& t) { t[17].offset = u64(1) << 40; }), 1},
        {"a file that is not on a sector", WithTable(good, [](auto& t) { t[17].offset += 8; }), 1},
        {"a file without an id", withDirectory({0, 0, 0, 0}), 2},
        {"an id without a file", withDirectory({1, 0, 0, 0, 0, 0, 0, 100}), 2},
        {"an id that comes twice", withDirectory({2, 0, 0, 0}), 1},
    };
    for (const auto& c : cases) {
        for (bool write : {false, true}) {
            TestDisk disk(c.image);
            disk.archive = ArchiveOpen(write, disk, c.image.size(), nullptr);
            ASSERT_TRUE(disk.archive) << c.what;
            disk.Run();
            u32 files = 0;
            for (u32 id = 1; id <= 3; ++id)
                files += ArchiveFindStream(disk.archive, id, 0) != 0;
            EXPECT_EQ(files, c.files) << c.what;
            ArchiveClose(disk.archive);
            EXPECT_TRUE(write || disk.Image() == c.image) << c.what;
            if (write) {
                TestDisk again(disk.Image());
                again.archive = ArchiveOpen(false, again, again.Image().size(), [](u32, u32) { ADD_FAILURE(); });
                EXPECT_TRUE(again.archive) << c.what;
                ArchiveClose(again.archive);
            }
        }
    }
}

TEST(Archive, OfSeveralTablesTheNewestIsTaken) {
    const Bytes good = MakeImage();
    // Generations 3 and 4 become these. The scan finds both, the header neither.
    const struct { u32 older, newer, files; } cases[] = {{5, 6, 3}, {0xFFFFFFFF, 1, 3}, {1, 0xFFFFFFFF, 1}, {6, 5, 1}};
    for (const auto& c : cases) {
        Bytes image = good;
        u32 found = 0;
        for (size_t at = 512; at + 384 <= image.size(); at += 512) {
            MftHeader header;
            std::memcpy(&header, &image[at], sizeof header);
            if (header.signature != MftSignature)
                continue;
            const u32 generation = header.generation;
            if (generation != 2 && generation != 3) {
                image[at] = 0;
                continue;
            }
            ++found;
            header.generation = generation == 2 ? c.older : c.newer;
            std::vector<MftEntry> table(header.entryCount);
            std::memcpy(table.data(), &image[at], table.size() * sizeof(MftEntry));
            std::memcpy(table.data(), &header, sizeof header);
            u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
            table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], (table.size() - MFT_TABLE - 1) * sizeof(MftEntry));
            std::memcpy(&image[at], table.data(), table.size() * sizeof(MftEntry));
        }
        ASSERT_EQ(found, 2u);
        std::fill_n(image.begin() + 16, 16, u8(0));
        static u32 lastStep, total;
        lastStep = total = 0;
        TestDisk disk(image);
        disk.archive = ArchiveOpen(false, disk, image.size(), [](u32 step, u32 steps) {
            EXPECT_TRUE(step == 0 || step >= lastStep);
            lastStep = step;
            total = steps;
        });
        ASSERT_TRUE(disk.archive);
        EXPECT_EQ(lastStep, total);
        EXPECT_EQ(total, 11u);                  // one block to scan, and at least ten steps to check the files
        EXPECT_EQ(ArchiveFindStream(disk.archive, 3, 0) != 0, c.files == 3);
        ArchiveClose(disk.archive);
    }
}
