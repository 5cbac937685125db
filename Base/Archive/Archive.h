#pragma once
#include "Base/rtl/Array.h"

// An open archive file: numbered files, each of one or more streams. To the archive a stream is bytes and their
// checksum; the file layer packs them. It has no lock of its own and never waits for the disk but to open.

// The disk as the archive sees it. Queued requests are performed in order, and ArchiveRequestDone is told of each of
// them but reads.
class ArchiveIo {
public:
    virtual bool Read(void* data, u64 offset, u32 size) = 0;                // now; zeros behind the end of the file
    virtual bool Write(const void* data, u64 offset, u32 size) = 0;         // now
    virtual void QueueRead(void* data, u64 offset, u32 size) = 0;
    virtual void QueueWrite(const void* data, u64 offset, u32 size) = 0;    // the data may change afterwards
    virtual void QueueFlush() = 0;
    virtual void QueueBarrier() = 0;                                        // does nothing, but in its turn

protected:
    ~ArchiveIo() = default;
};
enum class ArchiveRequest { Flush, Write, Barrier };

struct Archive;
using ArchiveProgressProc = void (*)(u32 step, u32 total);

// Opens a file and repairs what has to be. Null when it is no archive, when nothing of it is left or when its tables
// cannot be read; it is unchanged then. Without write access nothing is ever changed.
// verifies: checks every stream.
Archive* ArchiveOpen(bool write, ArchiveIo& io, u64 fileSize, ArchiveProgressProc progress, bool verifies = false);
Archive* ArchiveCreate(ArchiveIo& io);          // in an empty file
u64 ArchiveClose(Archive* archive);             // commits nothing; returns where the file can be cut

// Changes are committed at once, one commit after the other, unless that is switched off. When a request fails, the
// disk keeps its last good state and nothing more is committed until the archive is opened anew.
void ArchiveSetAutoCommit(Archive* archive, bool on);
u32  ArchiveGetTableSize(const Archive* archive);               // what a commit writes
void ArchiveRequestDone(Archive* archive, ArchiveRequest request, bool success);

// Streams are named by an index that is good until the stream or its file is deleted; 0: there is none.
u32  ArchiveFindStream(const Archive* archive, u32 id, u8 stream);
struct ArchiveStreamLocation { u32 index, size, trailerSize; };
bool ArchiveGetStreamInfo(const Archive* archive, u32 id, u8 stream, ArchiveStreamLocation* out);
void ArchiveReadStream(const Archive* archive, u32 index, void* data, u32* crc);     // crc: what they must have
u32  ArchiveWriteStream(Archive* archive, u32 id, u8 stream, const void* data, u32 size, u32 trailerSize);

// Several ids may name one file, which lives as long as one of them.
bool ArchiveDeleteId(Archive* archive, u32 id);
bool ArchiveLinkId(Archive* archive, u32 newId, u32 existingId);
bool ArchiveGetIdRange(const Archive* archive, u32 id, u32* smallest, u32* largest);

struct ArchiveStreamInfo {
    u64 offset;
    u32 size;                                   // stored bytes and, once more, those of the trailer
    u8  stream;
    u8  mark;                                   // for the caller, 0 at first
    u16 reserved;
    u32 smallestId;
    u32 largestId;
};
void ArchiveListStreams(const Archive* archive, TArray<ArchiveStreamInfo>& out);

// Makes the next open check every stream.
void ArchiveMarkVerify(Archive* archive);
