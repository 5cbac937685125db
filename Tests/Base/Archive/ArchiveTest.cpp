/*
 * Tests the archive against a disk held in memory, whose requests are carried out when a test
 * calls Run. Some helpers write and read whole streams through the archive, and others parse and
 * edit the raw bytes of the image. The repair tests chain them: they build an image with two
 * commits, change some of its bytes, open the result and count the files that survive.
 */
#include "Base/Archive/ArchiveFormat.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"
#include "Tests/Base/Archive/TestDisk.h"

#include <gtest/gtest.h>

using Bytes = std::vector<u8>;

namespace {

// Finishes each write before it returns, so that the next step starts with no request waiting.
void Write(TestDisk& disk, u32 id, u8 stream, const Bytes& data) {
    ArchiveWriteStream(disk.archive, id, stream, data.data(), u32(data.size()), 0);
    disk.Run();
}

// Gives the bytes of "none" for an absent stream, so that a test can tell it from an empty one,
// which gives no bytes.
Bytes Read(TestDisk& disk, u32 id, u8 stream = 0) {
    ArchiveStreamLocation location;
    if (!ArchiveGetStreamInfo(disk.archive, id, stream, &location))
        return {'n', 'o', 'n', 'e'};
    Bytes data(location.size);
    u32 crc;
    if (location.size)
        ArchiveReadStream(disk.archive, location.index, data.data(), &crc);
    // The buffer is filled while the disk runs, so it must stay in place between the request and
    // this call.
    disk.Run();
    return data;
}

ArchiveHeader ReadHeader(const Bytes& image) {
    ArchiveHeader header;
    std::memcpy(&header, image.data(), sizeof header);
    return header;
}
std::vector<MftEntry> ReadTable(const Bytes& image) {
    const ArchiveHeader header = ReadHeader(image);
    std::vector<MftEntry> table(header.tableSize / sizeof(MftEntry));
    std::memcpy(table.data(), &image[header.tableOffset], header.tableSize);
    return table;
}

// Changes the stored table and updates its checksum.
template <typename Change>
Bytes ChangeTable(Bytes image, Change change) {
    std::vector<MftEntry> table = ReadTable(image);
    // The change may edit entries but must keep their number, as the table goes back to the place
    // it came from.
    change(table);
    // The table's own entry is left out of the checksum, because it holds that checksum. With 16
    // entries, the first call covers entries 0 to 2, and the second one continues with 4 to 15.
    u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
    table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], (table.size() - MFT_TABLE - 1) * sizeof(MftEntry));
    std::memcpy(&image[ReadHeader(image).tableOffset], table.data(), table.size() * sizeof(MftEntry));
    return image;
}

// Takes the image by value, so that one good image can be the source of many damaged ones. The new
// bytes must lie within it.
Bytes ReplaceBytes(Bytes image, u64 offset, std::initializer_list<u8> bytes) {
    std::copy(bytes.begin(), bytes.end(), image.begin() + std::ptrdiff_t(offset));
    return image;
}

// Returns an archive with two commits: the newer one has files 1, 2 (two streams) and 3, the older one only file 1.
Bytes CreateImage() {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    Write(disk, 1, 0, Bytes(700, 1));
    // While this is off, the writes are gathered, and turning it on again commits them together.
    // Otherwise each write would make a commit of its own.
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

TEST(Archive, NewArchiveMatchesTheFormat) {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    // The image has 512 + 384 = 896 bytes, and 1024 is that size rounded up to a multiple of 512.
    EXPECT_EQ(ArchiveClose(disk.archive), 1024u);
    const Bytes& image = disk.Image();
    ASSERT_EQ(image.size(), 512u + 384u);
    const u8 header[] = {0x33, 'Q', 'M', 0x1A, 32, 0, 0, 0, 0, 2, 0, 0};
    EXPECT_EQ(Bytes(image.begin(), image.begin() + 12), Bytes(std::begin(header), std::end(header)));
    const ArchiveHeader storedHeader = ReadHeader(image);
    // The checksum covers just the 12 bytes before it. So the tests below can change the table's
    // position, its size and the flags without updating it.
    EXPECT_EQ(storedHeader.headerCrc, Crc32(0, header, sizeof header));
    EXPECT_EQ(storedHeader.tableOffset, 512u);
    EXPECT_EQ(storedHeader.tableSize, 384u);
    EXPECT_EQ(storedHeader.flags, 0u);

    const u8 start[] = {'M', 'f', 't', 0x1A, 1, 0, 0, 0, 0, 0, 0, 0, 16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                        0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                        0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(Bytes(image.begin() + 512, image.begin() + 512 + sizeof start),
              Bytes(std::begin(start), std::end(start)));
    const MftEntry tableEntry = ReadTable(image)[MFT_TABLE];
    EXPECT_EQ(tableEntry.offset, 512u);
    EXPECT_EQ(tableEntry.size, 384u);
    Bytes checkedBytes(image.begin() + 512, image.end());
    // Bytes 72 to 95 are entry 3, the table's own one, which holds the checksum and isn't covered
    // by it.
    checkedBytes.erase(checkedBytes.begin() + 72, checkedBytes.begin() + 96);
    EXPECT_EQ(tableEntry.crc, Crc32(0, checkedBytes.data(), checkedBytes.size()));
}

TEST(Archive, SeveralIdsCanShareOneFile) {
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
    // The file was written as 7, but it stays as long as another id refers to it. Once 9 is gone
    // too, 5 still reads it.
    EXPECT_TRUE(ArchiveDeleteId(disk.archive, 7));
    EXPECT_FALSE(ArchiveDeleteId(disk.archive, 7));
    EXPECT_TRUE(ArchiveDeleteId(disk.archive, 9));
    disk.Run();
    EXPECT_EQ(Read(disk, 5), Bytes(700, 7));
    Write(disk, 6, 0, {6});
    EXPECT_TRUE(ArchiveLinkId(disk.archive, 5, 6));             // removes the last id of the first file
    disk.Run();
    EXPECT_EQ(Read(disk, 5), Bytes{6});
    TArray<ArchiveStreamInfo> streams;
    ArchiveListStreams(disk.archive, streams);
    EXPECT_EQ(streams.Count(), 1u);
    ArchiveClose(disk.archive);
}

TEST(Archive, ReusesFreedSpaceAndShrinks) {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    for (u32 round = 0; round < 50; ++round) {
        // Round r writes 16,500 + 10 r bytes, which makes 837,250 bytes in 50 rounds. The limit
        // below can be kept only if the space of replaced and deleted files is used again.
        for (u32 id = 1; id <= 10; ++id)
            Write(disk, id, 0, Bytes(id * 300 + round, u8(id)));
        // Applies to rounds 4, 9 and so on up to 49. As the last round is one of them, the archive
        // is empty when it is closed.
        if (round % 5 == 4)
            for (u32 id = 1; id <= 10; ++id) {
                ArchiveDeleteId(disk.archive, id);
                disk.Run();
            }
    }
    EXPECT_LT(disk.Image().size(), 60'000u);        // the files need 20,000 bytes
    EXPECT_LT(ArchiveClose(disk.archive), 8'000u);
}

TEST(Archive, RecoversIntactFilesFromCorruptArchives) {
    const Bytes good = CreateImage();
    const ArchiveHeader header = ReadHeader(good);
    const std::vector<MftEntry> table = ReadTable(good);
    const u64 directory = table[MFT_DIRECTORY].offset, firstData = table[16].offset, secondData = table[17].offset;
    // With this flag, opening also checks the content of files. The same damage to file 1 goes
    // unnoticed without it, and costs the file with it.
    const Bytes verified = ReplaceBytes(good, 28, {ARCHIVE_FLAG_VERIFY});
    const auto invertByte = [&](u64 offset) { return u8(good[offset] ^ 0xFF); };
    // Updates both checksums that depend on the directory: its own, which is in its table entry,
    // and then the table's, which covers that entry. So the repair meets wrong content and not a
    // wrong checksum.
    const auto changeDirectory = [&](std::initializer_list<u8> start) {
        const Bytes image = ReplaceBytes(good, directory, start);
        return ChangeTable(image,
                           [&](auto& t) { t[MFT_DIRECTORY].crc = Crc32(0, &image[directory], t[MFT_DIRECTORY].size); });
    };
    // The archives, and how many files each of them has after the repair.
    const struct { const char* corruption; Bytes image; u32 files; } cases[] = {
        {"nothing", good, 3},
        {"header tail cleared", ReplaceBytes(good, 16, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}), 3},
        {"table offset", ReplaceBytes(good, 17, {invertByte(17)}), 3},
        {"table truncated", Bytes(good.begin(), good.begin() + std::ptrdiff_t(header.tableOffset + 100)), 1},
        {"newest table", ReplaceBytes(good, header.tableOffset + 400, {invertByte(header.tableOffset + 400)}), 1},
        {"newest directory", ReplaceBytes(good, directory + 3, {invertByte(directory + 3)}), 1},
        {"table offset and newest directory",
         ReplaceBytes(ReplaceBytes(good, 16, {1}), directory + 3, {invertByte(directory + 3)}), 1},
        {"file, not verified", ReplaceBytes(good, firstData + 5, {9}), 3},
        {"file, verified", ReplaceBytes(verified, firstData + 5, {9}), 2},
        {"one of a file's streams, verified", ReplaceBytes(verified, secondData + 5, {9}), 2},
        {"circular chain", ChangeTable(good, [](auto& t) { t[17].next = t[18].next = 17; }), 1},
        {"chain beyond the table", ChangeTable(good, [](auto& t) { t[17].next = 5000; }), 1},
        {"overlapping files", ChangeTable(good, [](auto& t) { t[17].offset = t[16].offset; }), 1},
        {"file beyond the end", ChangeTable(good, [](auto& t) { t[17].offset = u64(1) << 40; }), 1},
        {"unaligned file", ChangeTable(good, [](auto& t) { t[17].offset += 8; }), 1},
        {"file without an id", changeDirectory({0, 0, 0, 0}), 2},
        {"id without a file", changeDirectory({1, 0, 0, 0, 0, 0, 0, 100}), 2},
        {"duplicate id", changeDirectory({2, 0, 0, 0}), 1},
    };
    // Where one file is expected, the newest table or directory is unusable as a whole, and the
    // repair goes back to the older commit. Where two are expected, one file is dropped and the
    // others stay.
    for (const auto& c : cases) {
        for (bool write : {false, true}) {
            TestDisk disk(c.image);
            disk.archive = ArchiveOpen(write, disk, c.image.size(), nullptr);
            ASSERT_TRUE(disk.archive) << c.corruption;
            disk.Run();
            u32 files = 0;
            for (u32 id = 1; id <= 3; ++id)
                files += ArchiveFindStream(disk.archive, id, 0) != 0;
            EXPECT_EQ(files, c.files) << c.corruption;
            ArchiveClose(disk.archive);
            // A repair of an archive that is opened for reading must not change the disk.
            EXPECT_TRUE(write || disk.Image() == c.image) << c.corruption;
            if (write) {
                TestDisk reopened(disk.Image());
                // A call of the progress function would mean that the first repair wasn't saved
                // completely.
                const auto failIfRepaired = [](u32, u32) { ADD_FAILURE(); };
                reopened.archive = ArchiveOpen(false, reopened, reopened.Image().size(), failIfRepaired);
                EXPECT_TRUE(reopened.archive) << c.corruption;
                ArchiveClose(reopened.archive);
            }
        }
    }
}

TEST(Archive, RepairUsesTheNewestTable) {
    const Bytes good = CreateImage();
    // The generation numbers that the last two tables get instead of 2 and 3. The header points to neither table, so
    // the repair has to search for them.
    const struct { u32 older, newer, files; } cases[] = {{5, 6, 3}, {0xFFFFFFFF, 1, 3}, {1, 0xFFFFFFFF, 1}, {6, 5, 1}};
    // The second case shows that the numbers wrap around: 1 counts as newer than 0xFFFFFFFF. The
    // third one swaps them, so the older commit wins and file 3 is missing.
    for (const auto& c : cases) {
        Bytes image = good;
        u32 tableCount = 0;
        for (size_t offset = 512; offset + 384 <= image.size(); offset += 512) {
            MftHeader header;
            std::memcpy(&header, &image[offset], sizeof header);
            if (header.signature != MftSignature)
                continue;
            const u32 generation = header.generation;
            // A table of another generation, such as the first one, loses its signature. Otherwise
            // it could win against the new numbers.
            if (generation != 2 && generation != 3) {
                image[offset] = 0;
                continue;
            }
            ++tableCount;
            header.generation = generation == 2 ? c.older : c.newer;
            std::vector<MftEntry> table(header.entryCount);
            std::memcpy(table.data(), &image[offset], table.size() * sizeof(MftEntry));
            // The header takes the place of the first entry. It must be there before the checksum
            // is calculated, which covers it.
            std::memcpy(table.data(), &header, sizeof header);
            u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
            table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], (table.size() - MFT_TABLE - 1) * sizeof(MftEntry));
            std::memcpy(&image[offset], table.data(), table.size() * sizeof(MftEntry));
        }
        ASSERT_EQ(tableCount, 2u);
        // Clears the table's position and size and the flags in the header, so that opening can't
        // go straight to a table.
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
        // File 3 exists only in the newer commit, so it shows which table was chosen.
        EXPECT_EQ(ArchiveFindStream(disk.archive, 3, 0) != 0, c.files == 3);
        ArchiveClose(disk.archive);
    }
}
