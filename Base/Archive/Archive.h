#pragma once
#include "Base/rtl/Array.h"

// An archive file holds numbered files, each of one or more streams. The archive stores the streams' bytes with a
// checksum; compression and locking are up to the file layer (ExeFile). Only opening and creating an archive wait for
// the disk.

// How an archive accesses the disk. Queued requests are performed in order. The implementation calls ArchiveRequestDone
// after each of them, except for reads.
class ArchiveIo {
public:
    virtual bool Read(void* data, u64 offset, u32 size) = 0;                // immediately; zeros beyond the file's end
    virtual bool Write(const void* data, u64 offset, u32 size) = 0;         // immediately
    virtual void QueueRead(void* data, u64 offset, u32 size) = 0;
    virtual void QueueWrite(const void* data, u64 offset, u32 size) = 0;    // the caller may change the data afterwards
    virtual void QueueFlush() = 0;
    virtual void QueueBarrier() = 0;                                        // transfers nothing; its end is reported

protected:
    ~ArchiveIo() = default;
};
enum class ArchiveRequest { Flush, Write, Barrier };

struct Archive;
using ArchiveProgressProc = void (*)(u32 step, u32 total);

// Opens an archive and repairs it if necessary. Returns null, without changing the file, if it isn't an archive, if
// nothing in it can be recovered, or if the disk fails to read its tables. Without write access, the file is never
// changed. `verify` checks every stream.
Archive* ArchiveOpen(bool write, ArchiveIo& io, u64 fileSize, ArchiveProgressProc progress, bool verify = false);
Archive* ArchiveCreate(ArchiveIo& io);          // initialises an empty file; returns null if that fails
u64 ArchiveClose(Archive* archive);             // doesn't commit; returns the size that the file can be truncated to

// Changes are committed immediately, one commit after the other, unless automatic commits are off. Switching them on or
// off commits all changes so far. If a request fails, the disk keeps its last committed state, and nothing more is
// committed until the archive is opened again.
void ArchiveSetAutoCommit(Archive* archive, bool on);
u32  ArchiveGetTableSize(const Archive* archive);               // bytes that each commit writes
void ArchiveRequestDone(Archive* archive, ArchiveRequest request, bool success);

// Streams are identified by an index, which is valid until the stream or its file is deleted. 0 means no stream.
u32  ArchiveFindStream(const Archive* archive, u32 id, u8 stream);
struct ArchiveStreamLocation { u32 index, size, trailerSize; };
bool ArchiveGetStreamInfo(const Archive* archive, u32 id, u8 stream, ArchiveStreamLocation* location);
// Queues a read of the stored bytes, and sets `crc` to their expected checksum.
void ArchiveReadStream(const Archive* archive, u32 index, void* data, u32* crc);
u32  ArchiveWriteStream(Archive* archive, u32 id, u8 stream, const void* data, u32 size, u32 trailerSize);

// Several ids may refer to the same file, which is deleted with its last id.
bool ArchiveDeleteId(Archive* archive, u32 id);
bool ArchiveLinkId(Archive* archive, u32 newId, u32 existingId);
bool ArchiveGetIdRange(const Archive* archive, u32 id, u32* smallest, u32* largest);

struct ArchiveStreamInfo {
    u64 offset;
    u32 size;                                   // stored bytes, with the trailer counted twice
    u8  stream;
    u8  mark;                                   // for the caller; 0 at first
    u16 reserved;
    u32 smallestId;
    u32 largestId;
};
void ArchiveListStreams(const Archive* archive, TArray<ArchiveStreamInfo>& streams);

// Makes the next ArchiveOpen check every stream.
void ArchiveMarkVerify(Archive* archive);
