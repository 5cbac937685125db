#pragma once
#include "Base/Archive/Archive.h"

// Files on disk and streams of an archive, loaded whole and kept while somebody holds them. One lock serves the whole
// layer; any thread may call. Errors are the numbers of ExeIoLastError and 6: not an archive.

struct LocalFile;
struct ArchiveFile;
struct ArchiveStream;

enum : u32 {
    ExeFileLoad = 1,
    ExeFileWrite = 2,
    ExeFileShared = 8,          // read only, together with others, without trying to write
    ExeFileVerify = 16,         // an archive: checks everything in it first
};
constexpr u32 ExeFileErrorNoArchive = 6;

using ExeFileProgressProc = ArchiveProgressProc;

// A path that is open already gives the same file again. Opening an archive for writing creates it when it is missing;
// a file of another kind, or one of which nothing could be saved, is kept beside it with the ending ".old".
LocalFile*   ExeFileOpenLocal(const char16_t* path, u32 flags, u32* error);
ArchiveFile* ExeFileOpenArchive(const char16_t* path, u32 flags, u32* error, ExeFileProgressProc progress = nullptr);
void ExeFileRelease(LocalFile* file);
void ExeFileRelease(ArchiveFile* file);
u64  ExeFileGetTime(const LocalFile* file);     // the last write, as found when the file was opened
u64  ExeFileGetTime(const ArchiveFile* file);

bool ExeFileLocalIsReady(LocalFile* file);
void* ExeFileLocalGetData(LocalFile* file, u32* length);
// Replaces the file: what was there stays until the new content is on the disk.
void ExeFileLocalWrite(LocalFile* file, const void* data, u32 length);
bool ExeFileDeleteLocal(const char16_t* path, u32* error);

// Who opens a stream for loading or writes to it holds it until the release. What is held stays readable when the file
// is deleted or its id gets another meaning.
bool ExeFileStreamExists(ArchiveFile* file, u32 id, u8 stream);
bool ExeFileStreamOpen(ArchiveFile* file, u32 id, u8 stream, u32 flags, ArchiveStream** held);
void ExeFileStreamRelease(ArchiveStream** held);
bool ExeFileStreamIsReady(ArchiveStream* held);                     // GetData would not wait, nor unpack for long
void* ExeFileStreamGetData(ArchiveStream* held, u32* length);       // a damaged stream has the length 0
constexpr u32 ExeFileStoreRaw = 1;              // flag of ExeFileStreamWrite: do not try to compress
void ExeFileStreamWrite(ArchiveFile* file, u32 id, u8 stream, const void* data, u32 length, u32 flags,
                        ArchiveStream** held);

// The same for data that CmpCompress has packed without a reference.
void ExeFileStreamWritePacked(ArchiveFile* file, u32 id, u8 stream, const void* packed, u32 packedLength, u32 length,
                              ArchiveStream** held);

// Data from the two GetData calls and ExeFileTextToWide stays valid until it is released. Two zero bytes follow it.
void ExeFileDataRelease(void* data);

// Text as UTF-16 behind a byte-order mark: it may also be UTF-8 or in the 8-bit code page. Releases data when it
// returns another block.
void* ExeFileTextToWide(void* data, u32 length, u32* outLength);

bool ExeFileDeleteId(ArchiveFile* file, u32 id);
bool ExeFileLinkId(ArchiveFile* file, u32 newId, u32 existingId);
bool ExeFileGetIdRange(ArchiveFile* file, u32 id, u32* smallest, u32* largest);
void ExeFileSetAutoCommit(ArchiveFile* file, bool on);
u32  ExeFileGetTableSize(ArchiveFile* file);                        // what a commit writes
void ExeFileListStreams(ArchiveFile* file, TArray<ArchiveStreamInfo>& out);

// Copies the files of which the destination lacks a stream, unless it has a newer version; streams is the source's
// list. The progress procedure returns false to stop.
using ExeFileCopyProc = bool (*)(void* user, u64 done, u64 total);
void ExeFileCopyStreams(ArchiveFile* source, ArchiveFile* destination, TArray<ArchiveStreamInfo>& streams,
                        ExeFileCopyProc progress, void* user, bool* cancelled);

// Reads and writes wait while this many bytes are under way. 0: no limit.
void ExeFileSetIoLimit(u32 bytes);
u64  ExeFileGetBytesUnderWay();                          // to and from the disk
