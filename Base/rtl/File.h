#pragma once
#include "Base/Archive/ExeFile.h"
#include "Base/rtl/Handle.h"

#include <string>

// Files on disk and in the content archive, by name. A normal path is a file on disk. Two or three characters from
// U+0100 up are the name of a numbered file in the default archive; the third one selects a stream. Flags and error
// codes are those of ExeFile.h.

constexpr u32 FileExactSize = 4;    // accepted, but has no effect: a written file always has exactly its new size

struct FileStreamName {
    char16_t text[4];
    operator const char16_t*() const { return text; }
};
bool FileIsId(u32 id);                                           // false for 0 and the highest numbers
FileStreamName FileIdToName(u32 id);                             // the id must be valid
FileStreamName FileIdToNameEx(u32 id, u8 stream);
u32 FileNameToId(const char16_t* name);                         // 0 for a path
u32 FileNameToIdEx(const char16_t* name, u8* streamOrNull);
std::u16string FileNameForLog(const char16_t* name);            // the path, or the number of a numbered file

using HFile = THandle<class CFile>*;
using HArchive = THandle<class CArchive>*;

// Return null on failure. Close files and archives with HandleClose.
HFile FileOpen(const char16_t* name, u32 flags, u32* error = nullptr);
HFile FileOpenId(u32 id, u32 flags, u32* error = nullptr);
HFile FileOpenInArchive(HArchive archiveOrNull, u32 id, u8 stream, u32 flags, u32* error = nullptr);
HArchive FileOpenArchive(const char16_t* path, u32 flags, u32* error = nullptr, ExeFileProgressProc progress = nullptr);
// Sets the default archive, which is used for the names of numbered files and for calls without an archive. It remains
// the default until its last handle is closed. Call this on the main thread only.
void FileSetDefaultArchive(HArchive archive);
bool FileHasDefaultArchive();

bool FileIsReady(HFile file);                                   // true if FileLoad doesn't have to wait
void* FileLoad(HFile file, u32* size);                          // the whole file; free it with FileFreeLoaded
void* FileLoadText(HFile file, u32* size);                      // as UTF-16 with a byte-order mark; size in bytes
void FileFreeLoaded(HFile file, void* data);
void FileWrite(HFile file, const void* data, u32 size);         // replaces the content
u64 FileGetTime(HFile file);                                    // time of the last write
u64 FileGetTime(HArchive archive);

bool FileDelete(const char16_t* name, u32* reason = nullptr);   // in an archive, all streams of the file
bool FileArchiveDelete(HArchive archiveOrNull, u32 id);
bool FileArchiveHasStream(HArchive archiveOrNull, u32 id, u8 stream);
bool FileArchiveHasName(HArchive archiveOrNull, const char16_t* name);
bool FileArchiveGetInfo(HArchive archiveOrNull, u32 id, u32* smallest, u32* largest);    // range of the file's ids
void FileArchiveSetAutoFlush(HArchive archiveOrNull, bool isEnabled);
ArchiveFile* FileGetBacking(HArchive archiveOrNull);
