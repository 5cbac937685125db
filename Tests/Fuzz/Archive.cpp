/*
 * Tests the archive code with damaged or arbitrary images on a simulated disk. Each input becomes
 * an image, whose checksums may be corrected, and is opened, read, changed and closed. The
 * resulting image is then opened a second time, where the stream that was written has to exist.
 * Operations on the archive are followed by a run of the disk, which has to happen before their
 * buffers go away.
 */
#include "Base/Archive/ArchiveFormat.h"
#include "Base/rtl/Crc.h"
#include "Tests/Base/Archive/TestDisk.h"
#include "Tests/Fuzz/Fuzz.h"

// Corrects the checksums. Otherwise, the archive code would reject almost every input.
static void FixChecksums(std::vector<u8>& image) {
    ArchiveHeader header;
    if (image.size() < sizeof header)
        return;
    std::memcpy(&header, image.data(), sizeof header);
    header.signature = ArchiveSignature;
    // The checksum covers only the fields before it, so the signature has to be set first.
    header.headerCrc = Crc32(0, &header, offsetof(ArchiveHeader, headerCrc));
    std::memcpy(image.data(), &header, sizeof header);

    const u64 tableSize = header.tableSize;
    // Subtracting after the first comparison avoids an overflow with huge offsets. The minimum
    // size ensures that the reserved entries used below exist.
    if (header.tableOffset > image.size() || tableSize > image.size() - header.tableOffset ||
        tableSize % sizeof(MftEntry) || tableSize < MFT_FIRST_FILE * sizeof(MftEntry))
        return;
    std::vector<MftEntry> table(tableSize / sizeof(MftEntry));
    u8* storedTable = image.data() + header.tableOffset;
    std::memcpy(table.data(), storedTable, tableSize);
    // The directory's checksum is part of the table, so it has to be corrected before the checksum
    // of the table is computed.
    MftEntry& directory = table[MFT_DIRECTORY];
    if (directory.offset <= image.size() && directory.size <= image.size() - directory.offset)
        directory.crc = Crc32(0, image.data() + directory.offset, directory.size);
    // The table's own entry is left out, because it stores the result. The second call continues
    // with the checksum of the entries before it.
    u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
    table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], tableSize - (MFT_TABLE + 1) * sizeof(MftEntry));
    std::memcpy(storedTable, table.data(), tableSize);
}

static void ReadAllStreams(TestDisk& disk) {
    TArray<ArchiveStreamInfo> streams;
    ArchiveListStreams(disk.archive, streams);
    for (const ArchiveStreamInfo& stream : streams) {
        ArchiveStreamLocation location;
        // Every stream in the list must also be found by its id.
        ASSERT(ArchiveGetStreamInfo(disk.archive, stream.largestId, stream.stream, &location));
        if (!location.size)
            continue;
        // The buffer has exactly the reported size, so that writing past its end can be detected.
        // It has to exist until the disk has run.
        std::vector<u8> data(location.size);
        u32 crc;
        ArchiveReadStream(disk.archive, location.index, data.data(), &crc);
        disk.Run();
    }
}

// Creates an archive with files that have one or several streams and ids, with free space and an older table.
static std::vector<u8> CreateArchive() {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    const std::vector<u8> content(1500, 5);
    for (u32 i = 0; i < 12; ++i) {
        // Gives the ids 1 to 6 two streams each, with sizes from 0 to 1,430 bytes. For i = 5, this
        // is stream 2 of id 3 with 650 bytes.
        ArchiveWriteStream(disk.archive, 1 + i / 2, u8(i % 3), content.data(), i * 130, i % 2 * 8);
        disk.Run();
    }
    ArchiveLinkId(disk.archive, 40, 2);
    ArchiveDeleteId(disk.archive, 3);
    disk.Run();
    ArchiveClose(disk.archive);
    return disk.Image();
}

// Opens an archive, reads and changes it, and opens it again. The last byte of the input contains flags. With 1, the
// checksums are corrected. With 2, the input changes single bytes of a valid archive; otherwise it is the archive.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    // Created only once, since each input changes a copy.
    static const std::vector<u8> validImage = CreateArchive();
    if (size == 0)
        return 0;
    // Taking the flags from the end leaves the positions of the other bytes unchanged.
    const u8 flags = data[--size];
    std::vector<u8> image(data, data + size);
    if (flags & 2)
        image = FuzzCorrupt(validImage, {data, size});
    // Has to follow the changes, or the checksums wouldn't match them.
    if (flags & 1)
        FixChecksums(image);
    TestDisk disk(std::move(image));
    disk.archive = ArchiveOpen(true, disk, disk.Image().size(), nullptr);
    if (!disk.archive)
        return 0;
    disk.Run();
    ReadAllStreams(disk);
    TArray<ArchiveStreamInfo> streams;
    ArchiveListStreams(disk.archive, streams);
    if (!streams.IsEmpty()) {
        // The link comes first, because it refers to the id that is deleted next.
        ArchiveLinkId(disk.archive, 77, streams[0].smallestId);
        ArchiveDeleteId(disk.archive, streams[0].smallestId);
    }
    const std::vector<u8> content(700, 7);
    ArchiveWriteStream(disk.archive, 99, 3, content.data(), u32(content.size()), 0);
    disk.Run();
    ArchiveClose(disk.archive);

    TestDisk reopened(disk.Image());
    reopened.archive = ArchiveOpen(false, reopened, reopened.Image().size(), nullptr);
    // Whatever damage the first opening accepted, the archive must still be usable after it was
    // changed and closed.
    ASSERT(reopened.archive && ArchiveFindStream(reopened.archive, 99, 3));
    ReadAllStreams(reopened);
    ArchiveClose(reopened.archive);
    return 0;
}
