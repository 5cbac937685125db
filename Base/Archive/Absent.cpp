/*
 * Implements the ExeFile functions with plain disk files. A LocalFile owns one HostFile handle
 * from open until release, and data is read and written as a whole from offset 0. No archive ever
 * opens here, so the archive functions return null, false or zero length. Buffers returned to the
 * caller are freed through ExeFileDataRelease.
 */
#include "Base/Archive/ExeFile.h"

#include "Base/rtl/Str.h"
#include "Host/HostFile.h"

#include <vector>

// Stands in for the file layer while it is being built: files on disk, no archives. Weak, as in Base/Platform.

#define ABSENT [[gnu::weak]]

struct LocalFile { HostFile* file; };

ABSENT LocalFile* ExeFileOpenLocal(const char16_t* path, u32 flags, u32* error) {
    u32 mode = flags & ExeFileWrite ? HostFileRead | HostFileWrite | HostFileCreate : HostFileRead | HostFileShareRead;
    HostFile* file = HostFileOpen(path, mode);
    *error = file ? 0 : 2;
    return file ? new LocalFile{file} : nullptr;
}
ABSENT ArchiveFile* ExeFileOpenArchive(const char16_t*, u32, u32*, ExeFileProgressProc) { return nullptr; }
ABSENT void ExeFileRelease(LocalFile* file) {
    HostFileClose(file->file);
    delete file;
}
ABSENT void ExeFileRelease(ArchiveFile*) {}
ABSENT u64 ExeFileGetTime(const LocalFile*) { return 0; }
ABSENT u64 ExeFileGetTime(const ArchiveFile*) { return 0; }
ABSENT bool ExeFileLocalIsReady(LocalFile*) { return true; }
ABSENT void* ExeFileLocalGetData(LocalFile* file, u32* length) {
    HostFileInfo info = {};
    HostFileGetInfo(file->file, info);
    // The four extra zero bytes terminate the data as text. ExeFileTextToWide needs this, because
    // it passes StrFromUtf8 a pointer without a length.
    void* data = MemAlloc(info.size + 4, MEM_FLAG_ZERO);
    *length = HostFileReadAt(file->file, 0, data, u32(info.size));
    return data;
}
ABSENT void ExeFileLocalWrite(LocalFile* file, const void* data, u32 length, bool) {
    HostFileWriteAt(file->file, 0, data, length);
    // Cuts off what is left of a longer old file: writing 40 bytes over 100 would otherwise keep
    // the last 60.
    HostFileSetSize(file->file, length);
}
ABSENT bool ExeFileDeleteLocal(const char16_t* path, u32* error) {
    bool deleted = HostPathDelete(path);
    *error = deleted ? 0 : 4;
    return deleted;
}
ABSENT bool ExeFileStreamExists(ArchiveFile*, u32, u8) { return false; }
ABSENT bool ExeFileStreamOpen(ArchiveFile*, u32, u8, u32, u32*) { return false; }
ABSENT void ExeFileStreamRelease(ArchiveFile*, u32, u8, u32*) {}
ABSENT bool ExeFileStreamIsReady(ArchiveFile*, u32, u8) { return true; }
ABSENT void* ExeFileStreamGetData(ArchiveFile*, u32, u8, u32* length) { return *length = 0, nullptr; }
ABSENT void ExeFileStreamWrite(ArchiveFile*, u32, u8, const void*, u32, u32, u32*) {}
ABSENT void ExeFileDataRelease(void* data) { MemFree(data); }
// Takes over `data`: the caller gets back either the same buffer or a new one, with the old one
// freed. Lengths are in bytes and include the byte order mark but not the terminator, so "ab"
// gives 6 bytes in an allocation of 8.
ABSENT void* ExeFileTextToWide(void* data, u32 length, u32* outLength) {
    const u8* bytes = static_cast<const u8*>(data);
    *outLength = length;
    if (length >= 2 && bytes[0] == 0xFF && bytes[1] == 0xFE)
        return data;
    std::u16string text = u"\uFEFF" + StrFromUtf8(static_cast<const char*>(data));
    MemFree(data);
    *outLength = u32(text.size() * 2);
    return MemDup(text.c_str(), text.size() * 2 + 2);
}
ABSENT bool ExeFileDeleteId(ArchiveFile*, u32) { return false; }
ABSENT bool ExeFileGetIdRange(ArchiveFile*, u32, u32*, u32*) { return false; }
ABSENT void ExeFileSetAutoCommit(ArchiveFile*, bool) {}
