#include "Base/rtl/File.h"

#include "Base/Platform/OsPath.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Str.h"

#include <atomic>

namespace {

constexpr u32 ACCESS_KEY = HandleKey("file");
constexpr u32 NAME_BASE = 0x100;       // the first character of the names of numbered files; no path begins with it
constexpr u32 NAME_DIGITS = 0xFF00;    // number of characters from NAME_BASE on, which are the digits of the names
constexpr u32 ERROR_NOT_FOUND = 2;
constexpr u32 ERROR_BAD_PATH = 3;

void SetError(u32* target, u32 code) {
    if (target)
        *target = code;
}

// Returns true on the main thread, the only one that may change the default archive. It never runs an event context, so
// it has no property table.
bool IsMainThread() { return PropGetThreadTable() == nullptr; }

}

class CArchive final : public CRefObject {
public:
    CArchive(ArchiveFile* file, u32 flags) : file(file), flags(flags) {}
    ~CArchive() override {
        if (s_default == this) {
            ASSERT(IsMainThread());
            s_default = nullptr;
        }
        ExeFileRelease(file);
    }

    // Returns the default archive for a null handle.
    static CArchive& Get(HArchive handle) {
        CArchive* archive = handle ? HandleGet(handle, ACCESS_KEY) : s_default.load();
        ASSERT(archive != nullptr);
        return *archive;
    }

    static inline constinit std::atomic<CArchive*> s_default = nullptr;

    ArchiveFile* const file;
    const u32          flags;
};

// A file on disk or a stream of an archive.
class CFile final : public CRefObject {
public:
    CFile(LocalFile* local, u32 flags) : m_local(local), m_flags(flags) {}
    CFile(ArchiveFile* archive, u32 id, u8 streamIndex, u32 flags, ArchiveStream* openStream)
        : m_archive(archive), m_id(id), m_streamIndex(streamIndex), m_flags(flags), m_openStream(openStream) {}
    ~CFile() override {
        ASSERT(m_loadCount == 0);
        if (m_local)
            ExeFileRelease(m_local);
        else
            ExeFileStreamRelease(&m_openStream);
    }

    static CFile& Get(HFile handle, u32 neededFlags) {
        CFile* file = HandleGet(handle, ACCESS_KEY);
        ASSERT(file != nullptr && (file->m_flags & neededFlags) == neededFlags);
        return *file;
    }

    bool IsReady() {
        return m_local ? ExeFileLocalIsReady(m_local) : ExeFileStreamIsReady(m_openStream);
    }
    void* Load(u32* size) {
        ++m_loadCount;
        return m_local ? ExeFileLocalGetData(m_local, size) : ExeFileStreamGetData(m_openStream, size);
    }
    void FreeLoaded(void* data) {
        ASSERT(m_loadCount > 0);
        --m_loadCount;
        ExeFileDataRelease(data);
    }
    void Write(const void* data, u32 size) {
        if (m_local)
            return ExeFileLocalWrite(m_local, data, size);
        ExeFileStreamWrite(m_archive, m_id, m_streamIndex, data, size, 0, &m_openStream);
        FileMarkArrived(m_id);
    }
    u64 Time() const { return m_local ? ExeFileGetTime(m_local) : ExeFileGetTime(m_archive); }

private:
    LocalFile*     m_local = nullptr;
    ArchiveFile*   m_archive = nullptr;
    u32            m_id = 0;
    u8             m_streamIndex = 0;
    u32            m_flags;
    ArchiveStream* m_openStream = nullptr;
    u32            m_loadCount = 0;    // loaded data that the caller has not freed yet
};

bool FileIsId(u32 id) { return id != 0 && (id - 1) / NAME_DIGITS < NAME_DIGITS; }

FileStreamName FileIdToName(u32 id) { return FileIdToNameEx(id, 0); }

FileStreamName FileIdToNameEx(u32 id, u8 stream) {
    ASSERT(FileIsId(id));
    return {{char16_t((id - 1) % NAME_DIGITS + NAME_BASE), char16_t((id - 1) / NAME_DIGITS + NAME_BASE),
             char16_t(stream ? stream + NAME_BASE : 0), 0}};
}

u32 FileNameToId(const char16_t* name) { return FileNameToIdEx(name, nullptr); }

// The name of a numbered file consists of two characters, each of them at least NAME_BASE. The names of its other
// streams have a third one.
static bool IsNumberedName(const char16_t* name) {
    if (name[0] < NAME_BASE || name[1] < NAME_BASE)
        return false;
    const bool hasStream = name[2] != 0;
    if (!hasStream)
        return true;
    return name[2] >= NAME_BASE && name[3] == 0;
}

u32 FileNameToIdEx(const char16_t* name, u8* streamOrNull) {
    ASSERT(name != nullptr);
    if (streamOrNull)
        *streamOrNull = 0;
    if (!IsNumberedName(name))
        return 0;
    if (streamOrNull && name[2])
        *streamOrNull = u8(name[2] - NAME_BASE);
    return (name[1] - NAME_BASE) * NAME_DIGITS + (name[0] - NAME_BASE) + 1;
}

std::u16string FileNameForLog(const char16_t* name) {
    const u32 id = FileNameToId(name);
    return id ? StrFormatW(u"%#08x", id) : name;
}

HFile FileOpen(const char16_t* name, u32 flags, u32* error) {
    u8 stream;
    if (u32 id = FileNameToIdEx(name, &stream))
        return FileOpenInArchive(nullptr, id, stream, flags, error);

    char16_t path[OsPathMax];
    if (!OsPathGetFull(path, name, OsPathMax)) {
        SetError(error, ERROR_BAD_PATH);
        return nullptr;
    }
    u32 code = 0;
    LocalFile* local = ExeFileOpenLocal(path, flags, &code);
    SetError(error, code);
    return local ? HandleCreate(new CFile(local, flags), "HFile", ACCESS_KEY) : nullptr;
}

HFile FileOpenId(u32 id, u32 flags, u32* error) { return FileOpenInArchive(nullptr, id, 0, flags, error); }

HFile FileOpenInArchive(HArchive archiveOrNull, u32 id, u8 stream, u32 flags, u32* error) {
    CArchive& archive = CArchive::Get(archiveOrNull);
    constexpr u32 accessFlags = ExeFileLoad | ExeFileWrite;
    ASSERT(id != 0 && (flags & accessFlags & ~archive.flags) == 0);
    ArchiveStream* openStream = nullptr;
    bool isOpen = ExeFileStreamOpen(archive.file, id, stream, flags, &openStream);
    SetError(error, isOpen ? 0 : ERROR_NOT_FOUND);
    return isOpen ? HandleCreate(new CFile(archive.file, id, stream, flags, openStream), "HFile", ACCESS_KEY) : nullptr;
}

HArchive FileOpenArchive(const char16_t* path, u32 flags, u32* error, ExeFileProgressProc progress) {
    ASSERT(FileNameToId(path) == 0);
    ArchiveFile* file = ExeFileOpenArchive(path, flags, error, progress);
    return file ? HandleCreate(new CArchive(file, flags), "HArchive", ACCESS_KEY) : nullptr;
}

void FileSetDefaultArchive(HArchive archive) {
    ASSERT(archive != nullptr && IsMainThread());
    CArchive::s_default = &CArchive::Get(archive);
}

bool FileHasDefaultArchive() { return CArchive::s_default != nullptr; }

bool FileIsReady(HFile file) { return CFile::Get(file, ExeFileLoad).IsReady(); }
void* FileLoad(HFile file, u32* size) { return CFile::Get(file, ExeFileLoad).Load(size); }
void* FileLoadText(HFile file, u32* size) {
    u32 storedSize;
    void* data = FileLoad(file, &storedSize);
    return ExeFileTextToWide(data, storedSize, size);
}
void FileFreeLoaded(HFile file, void* data) { CFile::Get(file, ExeFileLoad).FreeLoaded(data); }
void FileWrite(HFile file, const void* data, u32 size) { CFile::Get(file, ExeFileWrite).Write(data, size); }
u64 FileGetTime(HFile file) { return CFile::Get(file, 0).Time(); }
u64 FileGetTime(HArchive archive) { return ExeFileGetTime(FileGetBacking(archive)); }

bool FileDelete(const char16_t* name, u32* reason) {
    if (u32 id = FileNameToId(name)) {
        bool isDeleted = FileArchiveDelete(nullptr, id);
        SetError(reason, isDeleted ? 0 : ERROR_NOT_FOUND);
        return isDeleted;
    }
    char16_t path[OsPathMax];
    if (!OsPathGetFull(path, name, OsPathMax)) {
        SetError(reason, ERROR_BAD_PATH);
        return false;
    }
    u32 code = 0;
    bool isDeleted = ExeFileDeleteLocal(path, &code);
    SetError(reason, code);
    return isDeleted;
}

bool FileArchiveDelete(HArchive archiveOrNull, u32 id) {
    ASSERT(id != 0);
    return ExeFileDeleteId(FileGetBacking(archiveOrNull), id);
}

bool FileArchiveHasStream(HArchive archiveOrNull, u32 id, u8 stream) {
    ASSERT(id != 0);
    return ExeFileStreamExists(FileGetBacking(archiveOrNull), id, stream);
}

bool FileArchiveHasName(HArchive archiveOrNull, const char16_t* name) {
    u8 stream;
    u32 id = FileNameToIdEx(name, &stream);
    return FileArchiveHasStream(archiveOrNull, id, stream);
}

bool FileArchiveGetInfo(HArchive archiveOrNull, u32 id, u32* smallest, u32* largest) {
    ASSERT(id != 0 && smallest != nullptr && largest != nullptr);
    *smallest = *largest = 0;
    return ExeFileGetIdRange(FileGetBacking(archiveOrNull), id, smallest, largest);
}

void FileArchiveSetAutoFlush(HArchive archiveOrNull, bool isEnabled) {
    ExeFileSetAutoCommit(FileGetBacking(archiveOrNull), isEnabled);
}

ArchiveFile* FileGetBacking(HArchive archiveOrNull) { return CArchive::Get(archiveOrNull).file; }
