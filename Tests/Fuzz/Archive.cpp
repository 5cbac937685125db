#include "Base/Archive/ArchiveFormat.h"
#include "Base/rtl/Crc.h"
#include "Tests/Base/Archive/TestDisk.h"
#include "Tests/Fuzz/Fuzz.h"

// Makes the checksums right, so that what they cover is read at all.
static void Seal(std::vector<u8>& image) {
    ArchiveHeader header;
    if (image.size() < sizeof header)
        return;
    std::memcpy(&header, image.data(), sizeof header);
    header.signature = ArchiveSignature;
    header.headerCrc = Crc32(0, &header, offsetof(ArchiveHeader, headerCrc));
    std::memcpy(image.data(), &header, sizeof header);

    const u64 size = header.tableSize;
    if (header.tableOffset > image.size() || size > image.size() - header.tableOffset || size % sizeof(MftEntry) ||
        size < MFT_FIRST_FILE * sizeof(MftEntry))
        return;
    std::vector<MftEntry> table(size / sizeof(MftEntry));
    u8* stored = image.data() + header.tableOffset;
    std::memcpy(table.data(), stored, size);
    MftEntry& directory = table[MFT_DIRECTORY];
    if (directory.offset <= image.size() && directory.size <= image.size() - directory.offset)
        directory.crc = Crc32(0, image.data() + directory.offset, directory.size);
    u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
    table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], size - (MFT_TABLE + 1) * sizeof(MftEntry));
    std::memcpy(stored, table.data(), size);
}

static void ReadAll(TestDisk& disk) {
    TArray<ArchiveStreamInfo> streams;
    ArchiveListStreams(disk.archive, streams);
    for (const ArchiveStreamInfo& stream : streams) {
        ArchiveStreamLocation place;
        ASSERT(ArchiveGetStreamInfo(disk.archive, stream.largestId, stream.stream, &place));
        if (!place.size)
            continue;
        std::vector<u8> data(place.size);
        u32 crc;
        ArchiveReadStream(disk.archive, place.index, data.data(), &crc);
        disk.Run();
    }
}

// Files of one and of several streams and ids, free space, and an older table.
static std::vector<u8> MakeArchive() {
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    disk.Run();
    const std::vector<u8> content(1500, 5);
    for (u32 i = 0; i < 12; ++i) {
        ArchiveWriteStream(disk.archive, 1 + i / 2, u8(i % 3), content.data(), i * 130, i % 2 * 8);
        disk.Run();
    }
    ArchiveLinkId(disk.archive, 40, 2);
    ArchiveDeleteId(disk.archive, 3);
    disk.Run();
    ArchiveClose(disk.archive);
    return disk.Image();
}

// The last byte says whether the rest is an archive file or changes of single bytes in a good one, and whether the
// checksums come out right. Whatever can be opened is read, changed and opened again.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const std::vector<u8> good = MakeArchive();
    if (size == 0)
        return 0;
    const u8 kind = data[--size];
    std::vector<u8> image(data, data + size);
    if (kind & 2)
        image = FuzzDamage(good, {data, size});
    if (kind & 1)
        Seal(image);
    TestDisk disk(std::move(image));
    disk.archive = ArchiveOpen(true, disk, disk.Image().size(), nullptr);
    if (!disk.archive)
        return 0;
    disk.Run();
    ReadAll(disk);
    TArray<ArchiveStreamInfo> streams;
    ArchiveListStreams(disk.archive, streams);
    if (!streams.IsEmpty()) {
        ArchiveLinkId(disk.archive, 77, streams[0].smallestId);
        ArchiveDeleteId(disk.archive, streams[0].smallestId);
    }
    const std::vector<u8> content(700, 7);
    ArchiveWriteStream(disk.archive, 99, 3, content.data(), u32(content.size()), 0);
    disk.Run();
    ArchiveClose(disk.archive);

    TestDisk again(disk.Image());
    again.archive = ArchiveOpen(false, again, again.Image().size(), nullptr);
    ASSERT(again.archive && ArchiveFindStream(again.archive, 99, 3));
    ReadAll(again);
    ArchiveClose(again.archive);
    return 0;
}
