#pragma once
#include "Base/Archive/Archive.h"

// Files on disk and streams of an archive. They are loaded completely and stay in memory while they are in use. One
// lock protects the whole layer, which may be called from any thread. Errors are the codes of ExeIoLastError, or
// ExeFileErrorNoArchive.

struct LocalFile;
struct ArchiveFile;
struct ArchiveStream;

enum : u32 {
    ExeFileLoad = 1,
    ExeFileWrite = 2,
    ExeFileShared = 8,          // read-only, shared with other processes, without trying to write
    ExeFileVerify = 16,         // archives: check every stream first
};
constexpr u32 ExeFileErrorNoArchive = 6;

using ExeFileProgressProc = ArchiveProgressProc;

// Opening a path that is already open returns the same file. Opening an archive for writing creates it if it doesn't
// exist. If the existing file isn't an archive, or if nothing in it can be recovered, ".old" is appended to its name,
// and a new archive takes its place.
LocalFile*   ExeFileOpenLocal(const char16_t* path, u32 flags, u32* error);
ArchiveFile* ExeFileOpenArchive(const char16_t* path, u32 flags, u32* error, ExeFileProgressProc progress = nullptr);
void ExeFileRelease(LocalFile* file);
void ExeFileRelease(ArchiveFile* file);
u64  ExeFileGetTime(const LocalFile* file);     // time of the last write, as of when the file was opened
u64  ExeFileGetTime(const ArchiveFile* file);

bool ExeFileLocalIsReady(LocalFile* file);
void* ExeFileLocalGetData(LocalFile* file, u32* length);
// Replaces the file. The old content stays until the new one is on the disk.
void ExeFileLocalWrite(LocalFile* file, const void* data, u32 length);
bool ExeFileDeleteLocal(const char16_t* path, u32* error);

// Opening a stream with ExeFileLoad, or writing to it, sets `openStream`, which has to be released. The stream stays
// readable even if the file is deleted or its id is given to another file.
bool ExeFileStreamExists(ArchiveFile* file, u32 id, u8 stream);
bool ExeFileStreamOpen(ArchiveFile* file, u32 id, u8 stream, u32 flags, ArchiveStream** openStream);
void ExeFileStreamRelease(ArchiveStream** openStream);
bool ExeFileStreamIsReady(ArchiveStream* openStream);                  // ExeFileStreamGetData would return quickly
void* ExeFileStreamGetData(ArchiveStream* openStream, u32* length);    // the length of a corrupt stream is 0
constexpr u32 ExeFileStoreRaw = 1;              // flag of ExeFileStreamWrite: don't try to compress
void ExeFileStreamWrite(ArchiveFile* file, u32 id, u8 stream, const void* data, u32 length, u32 flags,
                        ArchiveStream** openStream);

// Like ExeFileStreamWrite, but for data that CmpCompress has already compressed without reference data. `length` is the
// uncompressed size.
void ExeFileStreamWriteCompressed(ArchiveFile* file, u32 id, u8 stream, const void* compressed, u32 compressedLength,
                                  u32 length, ArchiveStream** openStream);

// Releases data that one of the GetData functions or ExeFileTextToWide has returned. The data is valid until then, and
// is followed by two zero bytes.
void ExeFileDataRelease(void* data);

// Converts a text file to UTF-16 with a byte-order mark. The file may be UTF-16, UTF-8 or in the 8-bit code page.
// Releases `data` unless it returns the same block.
void* ExeFileTextToWide(void* data, u32 length, u32* wideLength);

bool ExeFileDeleteId(ArchiveFile* file, u32 id);
bool ExeFileLinkId(ArchiveFile* file, u32 newId, u32 existingId);
bool ExeFileGetIdRange(ArchiveFile* file, u32 id, u32* smallest, u32* largest);
void ExeFileSetAutoCommit(ArchiveFile* file, bool on);
u32  ExeFileGetTableSize(ArchiveFile* file);                        // bytes that a commit writes
void ExeFileListStreams(ArchiveFile* file, TArray<ArchiveStreamInfo>& streams);

// Copies each file that is missing or incomplete in the destination, unless the destination has a newer version of it.
// `streams` is the list of the source's streams. The progress callback returns false to cancel.
using ExeFileCopyProc = bool (*)(void* user, u64 done, u64 total);
void ExeFileCopyStreams(ArchiveFile* source, ArchiveFile* destination, TArray<ArchiveStreamInfo>& streams,
                        ExeFileCopyProc progress, void* user, bool* cancelled);

// New reads and writes wait while this many bytes are in transit. 0: no limit.
void ExeFileSetIoLimit(u32 bytes);
u64  ExeFileGetBytesInTransit();                         // reads and writes
