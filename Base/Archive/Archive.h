#pragma once
#include "Base/rtl/Array.h"

// An open archive file: numbered files, each of one or more streams. To the archive, a stream is bytes with a checksum;
// the file layer compresses them. The archive has no lock of its own, and only opening it waits for the disk.

// The disk as the archive sees it. Queued requests are performed in order. ArchiveRequestDone is called for each of
// them except reads.
class ArchiveIo {
public:
    virtual bool Read(void* data, u64 offset, u32 size) = 0;                // at once; zeros beyond the file's end
    virtual bool Write(const void* data, u64 offset, u32 size) = 0;         // at once
    virtual void QueueRead(void* data, u64 offset, u32 size) = 0;
    virtual void QueueWrite(const void* data, u64 offset, u32 size) = 0;    // the caller may change the data afterwards
    virtual void QueueFlush() = 0;
    virtual void QueueBarrier() = 0;                                        // does nothing, but is reported in its turn

protected:
    ~ArchiveIo() = default;
};
enum class ArchiveRequest { Flush, Write, Barrier };

struct Archive;
using ArchiveProgressProc = void (*)(u32 step, u32 total);

// Opens a file and repairs it if necessary. Returns null, without changing the file, if it isn't an archive, if nothing
// in it can be saved or if its tables can't be read. Without write access nothing is ever changed. `verifies` checks
// every stream.
Archive* ArchiveOpen(bool write, ArchiveIo& io, u64 fileSize, ArchiveProgressProc progress, bool verifies = false);
Archive* ArchiveCreate(ArchiveIo& io);          // in an empty file
u64 ArchiveClose(Archive* archive);             // commits nothing; returns the size that the file can be cut to

// Changes are committed at once, one commit after the other, unless that is switched off. If a request fails, the disk
// keeps its last good state, and nothing more is committed until the archive is opened again.
void ArchiveSetAutoCommit(Archive* archive, bool on);
u32  ArchiveGetTableSize(const Archive* archive);               // bytes that a commit writes
void ArchiveRequestDone(Archive* archive, ArchiveRequest request, bool success);

// Streams are identified by an index, which is valid until the stream or its file is deleted. 0 stands for no stream.
u32  ArchiveFindStream(const Archive* archive, u32 id, u8 stream);
struct ArchiveStreamLocation { u32 index, size, trailerSize; };
bool ArchiveGetStreamInfo(const Archive* archive, u32 id, u8 stream, ArchiveStreamLocation* out);
void ArchiveReadStream(const Archive* archive, u32 index, void* data, u32* crc);     // `crc` receives the checksum
u32  ArchiveWriteStream(Archive* archive, u32 id, u8 stream, const void* data, u32 size, u32 trailerSize);

// Several ids may refer to one file. It is deleted with the last of them.
bool ArchiveDeleteId(Archive* archive, u32 id);
bool ArchiveLinkId(Archive* archive, u32 newId, u32 existingId);
bool ArchiveGetIdRange(const Archive* archive, u32 id, u32* smallest, u32* largest);

struct ArchiveStreamInfo {
    u64 offset;
    u32 size;                                   // stored bytes, with the trailer
    u8  stream;
    u8  mark;                                   // for the caller, 0 at first
    u16 reserved;
    u32 smallestId;
    u32 largestId;
};
void ArchiveListStreams(const Archive* archive, TArray<ArchiveStreamInfo>& out);

// Makes the next open check every stream.
void ArchiveMarkVerify(Archive* archive);
