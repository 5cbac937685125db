#pragma once
#include "Base/Archive/ExeFile.h"
#include "Base/rtl/Handle.h"

#include <string>

// Files on disk and in the content archive, by name. An ordinary path is a file on disk. A name of two or three
// characters from U+0100 up is a numbered file of the default archive, the third character a stream of it; no path
// begins like that. Opening flags and error numbers are those of ExeFile.h.

constexpr u32 FileExactSize = 4;    // accepted: a file that is written always gets exactly its new size

struct FileStreamName {
    char16_t text[4];
    operator const char16_t*() const { return text; }
};
bool FileIsId(u32 id);                                           // 0 and the highest numbers name no file
FileStreamName FileIdToName(u32 id);                             // it must be one
FileStreamName FileIdToNameEx(u32 id, u8 stream);
u32 FileNameToId(const char16_t* name);                         // 0 for a path
u32 FileNameToIdEx(const char16_t* name, u8* streamOrNull);
std::u16string FileNameForLog(const char16_t* name);            // the number of a numbered one

using HFile = THandle<class CFile>*;
using HArchive = THandle<class CArchive>*;

// Null on failure. Files and archives are closed with HandleClose.
HFile FileOpen(const char16_t* name, u32 flags, u32* error = nullptr);
HFile FileOpenId(u32 id, u32 flags, u32* error = nullptr);
HFile FileOpenInArchive(HArchive archiveOrNull, u32 id, u8 stream, u32 flags, u32* error = nullptr);
HArchive FileOpenArchive(const char16_t* path, u32 flags, u32* error = nullptr, ExeFileProgressProc progress = nullptr);
// For names and for calls without an archive, until its last handle is closed. On the main thread only.
void FileSetDefaultArchive(HArchive archive);
bool FileHasDefaultArchive();

bool FileIsReady(HFile file);                                   // FileLoad would not wait
void* FileLoad(HFile file, u32* size);                          // the whole content, until FileFreeLoaded
void* FileLoadText(HFile file, u32* size);                      // as UTF-16 behind a byte-order mark; size in bytes
void FileFreeLoaded(HFile file, void* data);
void FileWrite(HFile file, const void* data, u32 size);         // replaces the content
u64 FileGetTime(HFile file);                                    // the last write
u64 FileGetTime(HArchive archive);

bool FileDelete(const char16_t* name, u32* reason = nullptr);   // of an archive file all streams
bool FileArchiveDelete(HArchive archiveOrNull, u32 id);
bool FileArchiveHasStream(HArchive archiveOrNull, u32 id, u8 stream);
bool FileArchiveHasName(HArchive archiveOrNull, const char16_t* name);
bool FileArchiveGetInfo(HArchive archiveOrNull, u32 id, u32* smallest, u32* largest);    // ids that name the same file
void FileArchiveSetAutoFlush(HArchive archiveOrNull, bool on);
ArchiveFile* FileGetBacking(HArchive archiveOrNull);
