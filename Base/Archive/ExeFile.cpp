#include "Base/Archive/ExeFile.h"
#include "Base/Archive/ArchiveFormat.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsStr.h"
#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Hash.h"
#include "Base/rtl/Log.h"
#include "Host/HostFile.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

using Locked = std::unique_lock<std::mutex>;

static constinit std::mutex Lock;           // of everything in this file but the data of busy buffers
static std::condition_variable Changed;     // a buffer is no longer busy, or bytes are no longer under way
static u64 BytesUnderWay = 0;
static u32 IoLimit = 0;
static constexpr u32 CachedReadMax = 256 << 10;
static constexpr u32 UnpackAtOnceMax = 128 << 10;       // takes about a millisecond

namespace {

// The data stands right behind this header, and two zero bytes behind the data.
struct alignas(16) FileBuffer {
    std::atomic<u32> references;
    u32  length;
    u32  trailerSize;
    u32  expectedCrc;                       // 0: not checked
    bool busy;                              // being read or unpacked
    bool unpackQueued;                      // busy, but nobody has begun to unpack it
    bool damaged;
    FileBuffer* unpacked;                   // what it unpacks to, if somebody asked for that ahead

    u8* Data() { return reinterpret_cast<u8*>(this + 1); }
    static FileBuffer* Of(void* data) { return static_cast<FileBuffer*>(data) - 1; }

    static constexpr u32 MaxLength = MEM_SIZE_MAX - 64;
    static FileBuffer* Create(u32 length) {
        ASSERT(length <= MaxLength);
        auto buffer =
            new (MemAlloc(sizeof(FileBuffer) + length + 2)) FileBuffer{1, length, 0, 0, false, false, false, nullptr};
        std::memset(buffer->Data() + length, 0, 2);
        return buffer;
    }
    static FileBuffer* CreateCopy(const void* data, u32 length) {
        FileBuffer* buffer = Create(length);
        MemCopy(buffer->Data(), data, length);
        return buffer;
    }
    void Release() {
        if (--references)
            return;
        if (unpacked)
            unpacked->Release();
        MemFree(this);
    }
    void CheckCrc() {
        if (expectedCrc && Crc32(0, Data(), length) != expectedCrc)
            SetDamaged();
    }
    void SetDamaged() {
        damaged = true;
        length = trailerSize = 0;
        std::memset(Data(), 0, 2);
    }
};

// An open file on disk. Each queued request holds it.
struct FileObject {
    FileObject(const char16_t* path, bool archive) : name(path), isArchive(archive) {}
    virtual ~FileObject() = default;
    virtual void WriteDone(bool) {}
    virtual void FlushDone(bool) {}
    virtual void NoticeDone() {}

    void Release();
    void AddRequest() {
        ++references;
        ++requests;
    }
    void QueueTransfer(W9xFileObject* file, FileBuffer* buffer, u64 offset, ExeIoRequest request);

    const std::u16string name;
    const bool isArchive;
    W9xFileObject* handle = nullptr;
    u64 size = 0;
    u64 time = 0;
    u32 openError = 0;                      // why a file that was opened for reading could not be written
    u32 references = 1;
    u32 requests = 0;                       // references that only last until the disk is done
};

} // namespace

static std::vector<FileObject*> OpenFiles;

struct LocalFile final : FileObject {
    explicit LocalFile(const char16_t* path) : FileObject(path, false) {}
    ~LocalFile() override;
    void FlushDone(bool success) override;
    void Replace();
    std::u16string NewName() const { return name.substr(0, OsPathMax - 5) + u".new"; }

    FileBuffer* data = nullptr;             // null until it is loaded or written
    W9xFileObject* successor = nullptr;     // the new content, until it takes the file's place
    bool again = false;                     // written once more since
};

// A stream that somebody holds.
struct ArchiveStream {
    ArchiveFile* file;
    u32 id;
    u32 index;
    u8  stream;
    FileBuffer* buffer;                     // as stored, and once it was asked for unpacked
    u32 references;
    THashLink link;
};

struct ArchiveFile final : FileObject, ArchiveIo {
    explicit ArchiveFile(const char16_t* path) : FileObject(path, true) {}
    ~ArchiveFile() override;
    void WriteDone(bool success) override {
        --writes;
        ArchiveRequestDone(archive, ArchiveRequest::Write, success);
    }
    void FlushDone(bool success) override { ArchiveRequestDone(archive, ArchiveRequest::Flush, success); }
    void NoticeDone() override { ArchiveRequestDone(archive, ArchiveRequest::Barrier, true); }

    bool Read(void* to, u64 offset, u32 length) override {
        bool success = ExeIoFileRead(handle, to, offset, length, ExeIoSynchronous, nullptr) == ExeIoOk;
        readFailed |= !success;
        return success;
    }
    bool Write(const void* from, u64 offset, u32 length) override {
        return ExeIoFileWrite(handle, from, offset, length, ExeIoSynchronous, nullptr) == ExeIoOk;
    }
    void QueueRead(void* to, u64 offset, u32 length) override {
        FileBuffer* buffer = FileBuffer::Of(to);
        // What the system has in memory is copied in less time than it takes to wake another thread.
        if (!writes && length <= CachedReadMax && ExeIoFileReadCached(handle, to, offset, length))
            buffer->CheckCrc();
        else
            QueueTransfer(handle, buffer, offset, ExeIoRequest::Read);
    }
    void QueueWrite(const void* from, u64 offset, u32 length) override {
        // A stream's own buffer is written as it is: nobody changes it.
        FileBuffer* buffer = storing && from == storing->Data() ? storing : FileBuffer::CreateCopy(from, length);
        ++writes;
        QueueTransfer(handle, buffer, offset, ExeIoRequest::Write);
        if (buffer != storing)
            buffer->Release();
    }
    void QueueFlush() override {
        AddRequest();
        ExeIoFileFlush(handle, true, ExeIoKeepSize, nullptr);
    }
    void QueueBarrier() override {
        AddRequest();
        ExeIoFileNotify(handle, true, nullptr);
    }

    void Abandon(u32 id);

    Archive* archive = nullptr;
    bool writable = false;
    bool modified = false;
    bool readFailed = false;
    FileBuffer* storing = nullptr;          // what ArchiveWriteStream is given
    u32 writes = 0;                         // that are under way
    THash<ArchiveStream, &ArchiveStream::index, &ArchiveStream::link> streams;
};

void FileObject::QueueTransfer(W9xFileObject* file, FileBuffer* buffer, u64 offset, ExeIoRequest request) {
    AddRequest();
    ++buffer->references;
    BytesUnderWay += buffer->length;
    if (request == ExeIoRequest::Read) {
        buffer->busy = true;
        ExeIoFileRead(file, buffer->Data(), offset, buffer->length, ExeIoNotify, buffer);
    } else {
        ExeIoFileWrite(file, buffer->Data(), offset, buffer->length, ExeIoNotify, buffer);
    }
}

static FileBuffer* Unpack(FileBuffer* packed);

static void OnRequestDone(W9xFileObject*, ExeIoRequest request, const ExeIoNotification& note, void*& user) {
    auto file = static_cast<FileObject*>(user);
    auto buffer = static_cast<FileBuffer*>(note.parameter);
    bool success = note.result == ExeIoOk;
    if (success && request == ExeIoRequest::Read && buffer->expectedCrc)
        success = Crc32(0, note.data, note.size) == buffer->expectedCrc;
    Locked lock(Lock);
    const bool mustUnpack =
        buffer && request == ExeIoRequest::Notice && std::exchange(buffer->unpackQueued, false);
    FileBuffer* unpacked = nullptr;
    if (mustUnpack) {
        lock.unlock();
        unpacked = Unpack(buffer);
        lock.lock();
    }
    switch (request) {
    case ExeIoRequest::Read:
        buffer->busy = false;
        if (!success)
            buffer->SetDamaged();
        break;
    case ExeIoRequest::Write:  file->WriteDone(success); break;
    case ExeIoRequest::Flush:  file->FlushDone(success); break;
    case ExeIoRequest::Notice:
        if (!buffer) {
            file->NoticeDone();
            break;
        }
        if (!mustUnpack)
            break;
        buffer->busy = false;
        buffer->unpacked = unpacked;
        if (!unpacked)
            buffer->SetDamaged();
        break;
    }
    if (buffer) {
        BytesUnderWay -= note.size;
        buffer->Release();
    }
    --file->requests;
    file->Release();
    Changed.notify_all();
}

void FileObject::Release() {
    if (--references)
        return;
    std::erase(OpenFiles, this);
    delete this;
}

static void WaitForRoom(Locked& lock) {
    Changed.wait(lock, [] { return !IoLimit || BytesUnderWay < IoLimit; });
}

static void WaitUntilIdle(Locked& lock, FileBuffer* buffer) {
    Changed.wait(lock, [=] { return !buffer->busy; });
}

static void SetError(u32* out, u32 error) {
    if (out)
        *out = error;
}

// The file when it is open already. Null with an error when it is open in a way that doesn't go together with this one.
static FileObject* FindOpenFile(const char16_t* path, bool archive, u32 flags, u32* error) {
    *error = 0;
    for (FileObject* file : OpenFiles) {
        if (StrCompareNIW(file->name.c_str(), path) != 0)
            continue;
        if (file->isArchive != archive)
            *error = ExeIoSharing;
        else if (flags & ExeFileWrite)
            *error = file->openError;
        if (*error)
            return nullptr;
        ++file->references;
        return file;
    }
    return nullptr;
}

static bool OpenOnDisk(FileObject* file, u32 flags, u32* error) {
    u32 ioFlags =
        (flags & ExeFileWrite ? u32(ExeIoOpenWrite) : 0) | (flags & ExeFileShared ? u32(ExeIoOpenReadOnly) : 0);
    file->handle = ExeIoFileOpen(file->name.c_str(), OnRequestDone, *error, ioFlags, file, &file->size, &file->time);
    file->openError = *error;
    ASSERT(file->handle || *error);
    return file->handle != nullptr;
}

u64 ExeFileGetTime(const LocalFile* file) { return file->time; }
u64 ExeFileGetTime(const ArchiveFile* file) { return file->time; }

void ExeFileRelease(LocalFile* file) {
    const Locked lock(Lock);
    file->Release();
}

void ExeFileRelease(ArchiveFile* file) {
    const Locked lock(Lock);
    file->Release();
}

void ExeFileSetIoLimit(u32 bytes) {
    const Locked lock(Lock);
    IoLimit = bytes;
    Changed.notify_all();
}

u64 ExeFileGetBytesUnderWay() {
    const Locked lock(Lock);
    return BytesUnderWay;
}

void ExeFileDataRelease(void* data) {
    FileBuffer::Of(data)->Release();
}

// Files on disk

LocalFile* ExeFileOpenLocal(const char16_t* path, u32 flags, u32* error) {
    Locked lock(Lock);
    WaitForRoom(lock);
    u32 code;
    auto file = static_cast<LocalFile*>(FindOpenFile(path, false, flags, &code));
    if (!file && !code) {
        auto opened = std::make_unique<LocalFile>(path);
        if (OpenOnDisk(opened.get(), flags, &code)) {
            code = 0;
            file = opened.release();
            OpenFiles.push_back(file);
        }
    }
    if (file && (flags & ExeFileLoad) && !file->data) {
        if (file->size > FileBuffer::MaxLength) {
            LogPrintf(LOG_ERROR, "File '%S' is too large to be loaded", path);
            file->Release();
            file = nullptr;
            code = ExeIoBadPath;
        } else {
            file->data = FileBuffer::Create(u32(file->size));
            if (file->size)
                file->QueueTransfer(file->handle, file->data, 0, ExeIoRequest::Read);
        }
    }
    SetError(error, code);
    return file;
}

LocalFile::~LocalFile() {
    if (data)
        data->Release();
    if (handle)
        ExeIoFileClose(handle);
}

bool ExeFileLocalIsReady(LocalFile* file) {
    const Locked lock(Lock);
    return !file->data || !file->data->busy;
}

void* ExeFileLocalGetData(LocalFile* file, u32* length) {
    Locked lock(Lock);
    FileBuffer* buffer = file->data;
    ASSERT(buffer && length);
    ++buffer->references;
    WaitUntilIdle(lock, buffer);
    *length = buffer->length;
    return buffer->Data();
}

void ExeFileLocalWrite(LocalFile* file, const void* data, u32 length) {
    FileBuffer* buffer = FileBuffer::CreateCopy(data, length);
    Locked lock(Lock);
    WaitForRoom(lock);
    if (file->data)
        file->data->Release();
    file->data = buffer;
    if (file->successor)
        file->again = true;
    else
        file->Replace();
}

// The new content is written beside the file and takes its name once it is on the disk.
void LocalFile::Replace() {
    again = false;
    u32 error;
    successor = ExeIoFileOpen(NewName().c_str(), OnRequestDone, error, ExeIoOpenWrite, static_cast<FileObject*>(this),
                              nullptr, nullptr);
    if (!successor) {
        LogPrintf(LOG_ERROR, "File '%S' cannot be written (%u)", name.c_str(), error);
        return;
    }
    if (data->length)
        QueueTransfer(successor, data, 0, ExeIoRequest::Write);
    AddRequest();
    ExeIoFileFlush(successor, true, data->length, nullptr);
}

void LocalFile::FlushDone(bool success) {
    const std::u16string newName = NewName();
    if (success && !ExeIoFileError(successor) && HostPathMove(newName.c_str(), name.c_str(), true)) {
        std::swap(handle, successor);
    } else {
        LogPrintf(LOG_ERROR, "File '%S' could not be written", name.c_str());
        HostPathDelete(newName.c_str());
    }
    ExeIoFileClose(successor);
    successor = nullptr;
    if (again)
        Replace();
}

bool ExeFileDeleteLocal(const char16_t* path, u32* error) {
    Locked lock(Lock);
    auto findOpen = [=] {
        return std::ranges::find_if(OpenFiles,
                                    [=](auto* file) { return StrCompareNIW(file->name.c_str(), path) == 0; });
    };
    // A file that was closed already may still be on its way to the disk.
    Changed.wait(lock, [=] {
        auto file = findOpen();
        return file == OpenFiles.end() || (*file)->references > (*file)->requests;
    });
    u32 code = findOpen() == OpenFiles.end() ? 0 : u32(ExeIoSharing);
    if (!code && !ExeIoFileDelete(path))
        code = ExeIoDenied;
    SetError(error, code);
    return !code;
}

// Archives

// Keeps what is no usable archive under another name and starts a new file.
static bool StartAnew(ArchiveFile* file, u32 flags, u32* error) {
    if (file->size) {
        const std::u16string oldName = file->name.substr(0, OsPathMax - 5) + u".old";
        LogPrintf(LOG_ERROR, "'%S' is not a readable archive; keeping it as '%S'", file->name.c_str(), oldName.c_str());
        if (!HostPathMove(file->name.c_str(), oldName.c_str(), true)) {
            *error = ExeIoDenied;
            return false;
        }
        ExeIoFileClose(file->handle);
        if (!OpenOnDisk(file, flags, error))
            return false;
    }
    file->archive = ArchiveCreate(*file);
    *error = ExeIoBadPath;
    return file->archive != nullptr;
}

ArchiveFile* ExeFileOpenArchive(const char16_t* path, u32 flags, u32* error, ExeFileProgressProc progress) {
    const Locked lock(Lock);
    const bool write = flags & ExeFileWrite;
    u32 code;
    auto file = static_cast<ArchiveFile*>(FindOpenFile(path, true, flags, &code));
    if (!file && !code) {
        auto opened = std::make_unique<ArchiveFile>(path);
        if (OpenOnDisk(opened.get(), flags, &code)) {
            opened->archive = ArchiveOpen(write, *opened, opened->size, progress, flags & ExeFileVerify);
            if (opened->archive)
                code = 0;
            else if (opened->readFailed)
                code = ExeIoBadPath;
            else if (!write)
                code = ExeFileErrorNoArchive;
            else if (StartAnew(opened.get(), flags, &code))
                code = 0;
            if (!code) {
                file = opened.release();
                OpenFiles.push_back(file);
            }
        }
    }
    if (file)
        file->writable |= write;
    SetError(error, code);
    return file;
}

ArchiveFile::~ArchiveFile() {
    ASSERT(streams.IsEmpty());
    u64 end = archive ? ArchiveClose(archive) : 0;
    if (handle)
        ExeIoFileClose(handle, modified ? end : ExeIoKeepSize);
}

// Whoever holds a stream that the id no longer leads to keeps it; others will open the new one.
void ArchiveFile::Abandon(u32 id) {
    for (auto it = streams.begin(); it != streams.end();) {
        ArchiveStream& stream = *it++;
        if (stream.id == id && ArchiveFindStream(archive, id, stream.stream) != stream.index)
            stream.link.Unlink();
    }
}

static void ReleaseStream(ArchiveStream* stream) {
    if (--stream->references)
        return;
    stream->link.Unlink();
    stream->buffer->Release();
    stream->file->Release();
    delete stream;
}

static ArchiveStream* NewStream(ArchiveFile* file, u32 id, u32 index, u8 name, FileBuffer* buffer) {
    auto stream = new ArchiveStream{file, id, index, name, buffer, 1, {}};
    ++file->references;
    file->streams.Add(stream);
    return stream;
}

bool ExeFileStreamExists(ArchiveFile* file, u32 id, u8 stream) {
    const Locked lock(Lock);
    return ArchiveFindStream(file->archive, id, stream) != 0;
}

bool ExeFileStreamOpen(ArchiveFile* file, u32 id, u8 stream, u32 flags, ArchiveStream** held) {
    ASSERT(id && held && !*held);
    const bool load = flags & ExeFileLoad, write = flags & ExeFileWrite;
    if (!load)
        return write || ExeFileStreamExists(file, id, stream);

    Locked lock(Lock);
    WaitForRoom(lock);
    ArchiveStreamLocation place;
    if (!ArchiveGetStreamInfo(file->archive, id, stream, &place))
        return write;
    if (ArchiveStream* open = file->streams.Find(place.index)) {
        ++open->references;
        *held = open;
        return true;
    }
    const bool fits = place.size <= FileBuffer::MaxLength && place.trailerSize <= place.size;
    FileBuffer* buffer = FileBuffer::Create(fits ? place.size : 0);
    buffer->trailerSize = place.trailerSize;
    *held = NewStream(file, id, place.index, stream, buffer);
    if (!fits)
        buffer->SetDamaged();
    else if (place.size)
        ArchiveReadStream(file->archive, place.index, buffer->Data(), &buffer->expectedCrc);
    return true;
}

void ExeFileStreamRelease(ArchiveStream** held) {
    if (!*held)
        return;
    const Locked lock(Lock);
    ReleaseStream(*held);
    *held = nullptr;
}

bool ExeFileStreamIsReady(ArchiveStream* held) {
    ASSERT(held);
    const Locked lock(Lock);
    FileBuffer* buffer = held->buffer;
    if (!buffer->busy && buffer->trailerSize && !buffer->unpacked && buffer->length > UnpackAtOnceMax) {
        // Who asks doesn't want to wait: the thread that reads unpacks it.
        buffer->busy = buffer->unpackQueued = true;
        ++buffer->references;
        held->file->AddRequest();
        ExeIoFileNotify(held->file->handle, true, buffer);
    }
    return !buffer->busy;
}

// What the data unpacks to, 0 when it isn't packed. False for records that don't add up.
static bool ParseTrailer(const u8* trailer, u32 size, u32* unpackedSize) {
    *unpackedSize = 0;
    while (size) {
        u16 record[2];
        if (size < sizeof record)
            return false;
        std::memcpy(record, trailer, sizeof record);
        const auto [recordSize, type] = record;
        if (recordSize < sizeof record || recordSize > size)
            return false;
        if (type == TRAILER_UNPACKED_SIZE && recordSize == 8)
            std::memcpy(unpackedSize, trailer + sizeof record, 4);
        else if (type & 0x8000)
            return false;
        trailer += recordSize;
        size -= recordSize;
    }
    return true;
}

// Null for damaged data.
static FileBuffer* Unpack(FileBuffer* packed) {
    u32 length = packed->length - packed->trailerSize, unpackedSize;
    if (!ParseTrailer(packed->Data() + length, packed->trailerSize, &unpackedSize) ||
        unpackedSize > FileBuffer::MaxLength)
        return nullptr;
    if (!unpackedSize)
        return FileBuffer::CreateCopy(packed->Data(), length);
    FileBuffer* unpacked = FileBuffer::Create(unpackedSize);
    if (CmpDecompress(unpacked->Data(), unpackedSize, packed->Data(), length))
        return unpacked;
    unpacked->Release();
    return nullptr;
}

void* ExeFileStreamGetData(ArchiveStream* held, u32* length) {
    ASSERT(held && length);
    Locked lock(Lock);
    FileBuffer* buffer;
    for (;;) {
        buffer = held->buffer;
        ++buffer->references;
        if (std::exchange(buffer->unpackQueued, false))
            buffer->busy = false;       // done here: the thread that reads may be waiting for the disk
        WaitUntilIdle(lock, buffer);
        if (buffer == held->buffer)
            break;
        buffer->Release();              // written or unpacked meanwhile
    }
    if (buffer->trailerSize) {
        FileBuffer* unpacked = std::exchange(buffer->unpacked, nullptr);
        if (!unpacked) {
            buffer->busy = true;
            lock.unlock();
            unpacked = Unpack(buffer);
            lock.lock();
            buffer->busy = false;
            Changed.notify_all();
        }
        if (!unpacked) {
            buffer->SetDamaged();
        } else {
            if (held->buffer == buffer) {
                held->buffer = unpacked;
                ++unpacked->references;
                buffer->Release();
            }
            buffer->Release();
            buffer = unpacked;
        }
    }
    if (buffer->damaged) {
        LogPrintf(LOG_ERROR, "File 0x%x stream 0x%x is corrupt", held->id, held->stream);
        if (held->file->writable)
            ArchiveMarkVerify(held->file->archive);
    }
    *length = buffer->length;
    return buffer->Data();
}

// Behind packed data, of which the buffer holds so many bytes.
static void AddTrailer(FileBuffer* buffer, u32 packed, u32 length) {
    const u16 record[4] = {8, TRAILER_UNPACKED_SIZE, u16(length), u16(length >> 16)};
    std::memcpy(buffer->Data() + packed, record, sizeof record);
    buffer->length = packed + 8;
    buffer->trailerSize = 8;
}

// The bytes to store: packed behind a trailer when that is shorter.
static FileBuffer* Pack(const void* data, u32 length, u32 flags) {
    if (!(flags & ExeFileStoreRaw) && length > 8) {
        FileBuffer* buffer = FileBuffer::Create(length);
        u32 packed;
        CmpCompress(buffer->Data(), &packed, data, length, nullptr, 0, 0);
        if (packed + 8 <= length) {
            AddTrailer(buffer, packed, length);
            return buffer;
        }
        buffer->Release();
    }
    return FileBuffer::CreateCopy(data, length);
}

static u32 StoreStream(ArchiveFile* file, u32 id, u8 stream, FileBuffer* buffer) {
    file->modified = true;
    file->storing = buffer;
    u32 index = ArchiveWriteStream(file->archive, id, stream, buffer->Data(), buffer->length, buffer->trailerSize);
    file->storing = nullptr;
    return index;
}

static void WriteStream(ArchiveFile* file, u32 id, u8 stream, FileBuffer* buffer, ArchiveStream** held) {
    ASSERT(id && held && file->writable);
    Locked lock(Lock);
    WaitForRoom(lock);
    u32 index = StoreStream(file, id, stream, buffer);
    ArchiveStream* open = file->streams.Find(index);
    if (open) {
        open->buffer->Release();
        open->buffer = buffer;
        ++open->references;
    } else {
        open = NewStream(file, id, index, stream, buffer);
    }
    if (*held)
        ReleaseStream(*held);
    *held = open;
}

void ExeFileStreamWrite(ArchiveFile* file, u32 id, u8 stream, const void* data, u32 length, u32 flags,
                        ArchiveStream** held) {
    WriteStream(file, id, stream, Pack(data, length, flags), held);
}

void ExeFileStreamWritePacked(ArchiveFile* file, u32 id, u8 stream, const void* packed, u32 packedLength, u32 length,
                              ArchiveStream** held) {
    FileBuffer* buffer = FileBuffer::Create(packedLength + 8);
    MemCopy(buffer->Data(), packed, packedLength);
    AddTrailer(buffer, packedLength, length);
    WriteStream(file, id, stream, buffer, held);
}

bool ExeFileDeleteId(ArchiveFile* file, u32 id) {
    const Locked lock(Lock);
    file->modified = true;
    bool deleted = ArchiveDeleteId(file->archive, id);
    file->Abandon(id);
    return deleted;
}

bool ExeFileLinkId(ArchiveFile* file, u32 newId, u32 existingId) {
    const Locked lock(Lock);
    file->modified = true;
    bool linked = ArchiveLinkId(file->archive, newId, existingId);
    file->Abandon(newId);
    return linked;
}

bool ExeFileGetIdRange(ArchiveFile* file, u32 id, u32* smallest, u32* largest) {
    const Locked lock(Lock);
    return ArchiveGetIdRange(file->archive, id, smallest, largest);
}

void ExeFileSetAutoCommit(ArchiveFile* file, bool on) {
    const Locked lock(Lock);
    ArchiveSetAutoCommit(file->archive, on);
}

u32 ExeFileGetTableSize(ArchiveFile* file) {
    const Locked lock(Lock);
    return ArchiveGetTableSize(file->archive);
}

void ExeFileListStreams(ArchiveFile* file, TArray<ArchiveStreamInfo>& out) {
    const Locked lock(Lock);
    ArchiveListStreams(file->archive, out);
}

static constexpr u32 CopyIoLimit = 64 << 20;
static constexpr u32 CopyIdBit = 0x80000000;        // marks the id under which a file is copied
enum : u8 { CopyStream = 1, CopyLastOfFile = 2 };

// Marks what is to be copied and returns the sum of its sizes. A file is copied whole or not at all, since its streams
// belong to one version.
static u64 MarkCopies(TArray<ArchiveStreamInfo>& streams, const TArray<ArchiveStreamInfo>& present) {
    auto byFile = [](const ArchiveStreamInfo& a, const ArchiveStreamInfo& b) {
        return a.smallestId != b.smallestId ? a.smallestId < b.smallestId : a.stream < b.stream;
    };
    std::sort(streams.begin(), streams.end(), byFile);
    u64 total = 0;
    for (auto first = streams.begin(), end = first; first != streams.end(); first = end) {
        bool missing = false, newerThere = false;
        ArchiveStreamInfo* last = first;
        for (end = first; end != streams.end() && end->smallestId == first->smallestId; ++end) {
            auto twin = std::lower_bound(present.begin(), present.end(), *end, byFile);
            missing |= twin == present.end() || byFile(*end, *twin);
            last = end->offset > last->offset ? end : last;
        }
        for (auto twin = std::lower_bound(present.begin(), present.end(), *first, byFile);
             twin != present.end() && twin->smallestId == first->smallestId; ++twin)
            newerThere |= twin->largestId > first->largestId;
        if (!missing || newerThere || (first->largestId & CopyIdBit))
            continue;
        for (auto stream = first; stream != end; ++stream) {
            stream->mark = CopyStream;
            total += stream->size;
        }
        last->mark |= CopyLastOfFile;
    }
    return total;
}

// Stores a stream's bytes just as they are. False when they are damaged.
static bool CopyOneStream(ArchiveFile* source, ArchiveFile* destination, const ArchiveStreamInfo& info) {
    ArchiveStream* stream = nullptr;
    if (!ExeFileStreamOpen(source, info.smallestId, info.stream, ExeFileLoad, &stream))
        return false;
    Locked lock(Lock);
    WaitForRoom(lock);
    FileBuffer* buffer = stream->buffer;        // somebody else may have it replaced by what it unpacks to
    ++buffer->references;
    WaitUntilIdle(lock, buffer);
    bool good = !buffer->damaged;
    if (good)
        StoreStream(destination, info.largestId | CopyIdBit, info.stream, buffer);
    buffer->Release();
    ReleaseStream(stream);
    return good;
}

// The copied file takes the place of what the destination had under its ids.
static void PublishCopy(ArchiveFile* destination, const ArchiveStreamInfo& info) {
    u32 smallest, largest;
    while (ExeFileGetIdRange(destination, info.smallestId, &smallest, &largest))
        ExeFileDeleteId(destination, largest);
    ExeFileLinkId(destination, info.largestId, info.largestId | CopyIdBit);
    ExeFileLinkId(destination, info.smallestId, info.largestId | CopyIdBit);
}

void ExeFileCopyStreams(ArchiveFile* source, ArchiveFile* destination, TArray<ArchiveStreamInfo>& streams,
                        ExeFileCopyProc progress, void* user, bool* cancelled) {
    TArray<ArchiveStreamInfo> present;
    ExeFileListStreams(destination, present);
    std::sort(present.begin(), present.end(), [](const ArchiveStreamInfo& a, const ArchiveStreamInfo& b) {
        return a.smallestId != b.smallestId ? a.smallestId < b.smallestId : a.stream < b.stream;
    });
    const u64 total = MarkCopies(streams, present);

    // Read front to back: the source may be a disc.
    std::sort(streams.begin(), streams.end(), [](const ArchiveStreamInfo& a, const ArchiveStreamInfo& b) {
        return a.offset < b.offset;
    });
    ExeFileSetAutoCommit(destination, false);
    ExeFileSetIoLimit(CopyIoLimit);
    std::vector<u32> damaged;
    u64 done = 0;
    *cancelled = false;
    for (const ArchiveStreamInfo& info : streams) {
        if (!(info.mark & CopyStream))
            continue;
        if (!CopyOneStream(source, destination, info))
            damaged.push_back(info.largestId);
        done += info.size;
        *cancelled = !progress(user, done, total);
        if (*cancelled)
            break;
        if ((info.mark & CopyLastOfFile) && std::ranges::find(damaged, info.largestId) == damaged.end())
            PublishCopy(destination, info);
    }
    for (const ArchiveStreamInfo& info : streams)
        if (info.mark & CopyLastOfFile)
            ExeFileDeleteId(destination, info.largestId | CopyIdBit);
    ExeFileSetIoLimit(0);
    ExeFileSetAutoCommit(destination, true);
}

// Text

// What today's editors write. Text of an 8-bit code page hardly ever looks like it from end to end.
static bool IsUtf8(const u8* text, const u8* end) {
    while (text != end) {
        const int size = std::countl_one(*text++);      // of the character; 0: one byte
        if (size == 1 || size > 4)
            return false;
        for (int i = 1; i < size; ++i)
            if (text == end || std::countl_one(*text++) != 1)
                return false;
    }
    return true;
}

void* ExeFileTextToWide(void* data, u32 length, u32* outLength) {
    auto bytes = static_cast<u8*>(data);
    if (length >= 2 && bytes[0] == 0xFF && bytes[1] == 0xFE) {
        *outLength = length;
        return data;
    }
    FileBuffer* wide;
    if (length >= 2 && bytes[0] == 0xFE && bytes[1] == 0xFF) {
        wide = FileBuffer::CreateCopy(data, length);
        for (u32 i = 0; i + 1 < length; i += 2)
            std::swap(wide->Data()[i], wide->Data()[i + 1]);
    } else {
        ASSERT(length < FileBuffer::MaxLength / 2);
        wide = FileBuffer::Create(2 * length + 4);
        auto text = reinterpret_cast<char16_t*>(wide->Data());
        text[0] = 0xFEFF;
        const auto narrow = static_cast<const char*>(data);
        if (IsUtf8(bytes, bytes + length)) {
            const bool hasMark = length >= 3 && std::memcmp(narrow, "\xEF\xBB\xBF", 3) == 0;
            wide->length = 2 + 2 * u32(StrFromUtf8(text + 1, narrow + (hasMark ? 3 : 0), length + 1));
        } else {
            wide->length = 2 + 2 * OsStrToWide(text + 1, narrow, length + 1);
        }
    }
    ExeFileDataRelease(data);
    *outLength = wide->length;
    return wide->Data();
}
