#pragma once
#include "Base/rtl/Types.h"

#include <bit>

// The format of archive files. Everything is stored in extents of whole sectors; all numbers are little-endian.
//
// Sector 0 begins with the header. It points to the table of streams (`Mft`), an array of entries. A file is a chain of
// entries, one for each of its streams; the first one is its head. The directory, itself a stream, is an array of
// records that map file ids to heads. Several ids may refer to one file.
//
// Nothing that the last committed tables use is ever overwritten. A commit writes both tables to new positions, waits
// until they are on the disk, and only then changes the second half of the header. If that half is corrupt, the newest
// intact table can be found by its signature.
//
// A stream's bytes may end with a trailer of records {u16 size, u16 type, data}. The file layer reads and writes them.

static_assert(std::endian::native == std::endian::little, "the tables are stored as they are in memory");

constexpr u32 ArchiveSignature = 0x1A4D5133;        // "3QM" and 0x1A; the 3 is 0x32 plus the version of the format
constexpr u32 ArchiveSectorSize = 512;
constexpr u32 ArchiveMaxSectorSize = 65536;

enum : u32 {
    ARCHIVE_FLAG_OPEN = 1,          // some changes are not committed
    ARCHIVE_FLAG_VERIFY = 2,        // a corrupt stream was found: the next open checks all of them
};

struct ArchiveHeader {
    u32 signature;
    u32 headerSize;                 // 32
    u32 sectorSize;
    u32 headerCrc;                  // of the fields above
    // The fields from here on are rewritten in place.
    u64 tableOffset;
    u32 tableSize;                  // 0: nothing has been committed yet
    u32 flags;
};
static_assert(sizeof(ArchiveHeader) == 32);
constexpr u32 ArchiveHeaderTail = 16;

constexpr u32 MftSignature = 0x1A74664D;            // "Mft" and 0x1A

enum : u8 { MFT_ENTRY_IN_USE = 1, MFT_ENTRY_HEAD = 2 };

struct MftEntry {
    u64 offset;                     // 0 when the size is 0
    u32 size;                       // including the trailer
    u16 trailerSize;
    u8  flags;                      // all fields of a free entry are 0
    u8  stream;                     // number of the stream within its file
    u32 next;                       // next entry of the same file, 0 at the end
    u32 crc;                        // of all stored bytes
};
static_assert(sizeof(MftEntry) == 24);

// Entry 0 of the table.
struct MftHeader {
    u32 signature;
    u32 generation;                 // number of the commit; the largest value is followed by 1
    u32 reserved;
    u32 entryCount;
    u64 reserved2;
};
static_assert(sizeof(MftHeader) == sizeof(MftEntry));

// Entries 0 to 15 don't belong to files. The checksum in MFT_TABLE covers all entries except MFT_TABLE itself.
enum : u32 { MFT_HEADER = 1, MFT_DIRECTORY = 2, MFT_TABLE = 3, MFT_FIRST_FILE = 16 };

struct DirRecord {
    u32 fileId;                     // 0: a free slot
    u32 entry;
};
static_assert(sizeof(DirRecord) == 8);

enum : u16 { TRAILER_UNPACKED_SIZE = 0x8001 };      // u32: uncompressed size, or 0 if the payload isn't compressed
