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
#include <span>
#include <string>
#include <vector>

using Locked = std::unique_lock<std::mutex>;

static constinit std::mutex Lock;           // protects everything in this file except the data of busy buffers
static std::condition_variable Changed;     // a buffer is no longer busy, or bytes are no longer in transit
static u64 BytesInTransit = 0;
static u32 IoLimit = 0;
static constexpr u32 MaxCachedRead = 256 << 10;
static constexpr u32 MaxQuickDecompression = 128 << 10;    // takes about a millisecond
static constexpr u32 MaxLengthBeforeSuffix = OsPathMax - 5;     // leaves room for ".new" or ".old" and the terminator

namespace {

// The header of a memory block with the data of a file or stream. The data follows it, and then two zero bytes.
struct alignas(16) FileBuffer {
    std::atomic<u32> references;
    u32  length;
    u32  trailerSize;
    u32  expectedCrc;                       // 0: not checked
    bool isBusy;                            // being read or decompressed
    bool isDecompressionQueued;             // busy, but its decompression hasn't begun
    bool isCorrupt;
    FileBuffer* decompressed;               // the result, if it was decompressed before the data was requested

    u8* Data() { return reinterpret_cast<u8*>(this + 1); }
    static FileBuffer* FromData(void* data) { return static_cast<FileBuffer*>(data) - 1; }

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
        if (decompressed)
            decompressed->Release();
        MemFree(this);
    }
    void CheckCrc() {
        if (expectedCrc && Crc32(0, Data(), length) != expectedCrc)
            SetCorrupt();
    }
    void SetCorrupt() {
        isCorrupt = true;
        length = trailerSize = 0;
        std::memset(Data(), 0, 2);
    }
};

// An open file on disk. Each queued request holds a reference to it.
struct FileObject {
    FileObject(const char16_t* path, bool archive) : name(path), isArchive(archive) {}
    virtual ~FileObject() = default;
    virtual void WriteDone(bool) {}
    virtual void FlushDone(bool) {}
    virtual void BarrierDone() {}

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
    u32 writeError = 0;                     // 0, or why the file can't be written although it could be opened
    u32 references = 1;
    u32 requests = 0;                       // the references of queued requests
};

} // namespace

static std::vector<FileObject*> OpenFiles;

struct LocalFile final : FileObject {
    explicit LocalFile(const char16_t* path) : FileObject(path, false) {}
    ~LocalFile() override;
    void FlushDone(bool success) override;
    bool Load();
    void Replace();
    std::u16string TemporaryName() const { return name.substr(0, MaxLengthBeforeSuffix) + u".new"; }

    FileBuffer* data = nullptr;             // null until it is loaded or written
    W9xFileObject* newFile = nullptr;       // the new content, until it replaces the file
    bool hasNewerData = false;              // written again since the replacement began
};

// An open stream of an archive.
struct ArchiveStream {
    ArchiveFile* file;
    u32 id;
    u32 index;
    u8  stream;
    FileBuffer* buffer;                     // as stored, until the data is requested; then decompressed
    u32 references;
    THashLink link;
};

struct ArchiveFile final : FileObject, ArchiveIo {
    explicit ArchiveFile(const char16_t* path) : FileObject(path, true) {}
    ~ArchiveFile() override;
    void WriteDone(bool success) override {
        --pendingWrites;
        ArchiveRequestDone(archive, ArchiveRequest::Write, success);
    }
    void FlushDone(bool success) override { ArchiveRequestDone(archive, ArchiveRequest::Flush, success); }
    void BarrierDone() override { ArchiveRequestDone(archive, ArchiveRequest::Barrier, true); }

    bool Read(void* data, u64 offset, u32 length) override {
        bool success = ExeIoFileRead(handle, data, offset, length, ExeIoSynchronous, nullptr) == ExeIoOk;
        hasReadFailed |= !success;
        return success;
    }
    bool Write(const void* data, u64 offset, u32 length) override {
        return ExeIoFileWrite(handle, data, offset, length, ExeIoSynchronous, nullptr) == ExeIoOk;
    }
    void QueueRead(void* data, u64 offset, u32 length) override {
        FileBuffer* buffer = FileBuffer::FromData(data);
        // Copying data that the system has in memory takes less time than waking another thread.
        if (!pendingWrites && length <= MaxCachedRead && ExeIoFileReadCached(handle, data, offset, length))
            buffer->CheckCrc();
        else
            QueueTransfer(handle, buffer, offset, ExeIoRequest::Read);
    }
    void QueueWrite(const void* data, u64 offset, u32 length) override {
        // A stream's own buffer is written without a copy, since it never changes.
        const bool isStreamData = bufferToStore && data == bufferToStore->Data();
        FileBuffer* buffer = isStreamData ? bufferToStore : FileBuffer::CreateCopy(data, length);
        ++pendingWrites;
        QueueTransfer(handle, buffer, offset, ExeIoRequest::Write);
        if (buffer != bufferToStore)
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

    void DetachStreams(u32 id);

    Archive* archive = nullptr;
    bool writable = false;
    bool modified = false;
    bool hasReadFailed = false;
    FileBuffer* bufferToStore = nullptr;    // the buffer that is being passed to ArchiveWriteStream
    u32 pendingWrites = 0;
    THash<ArchiveStream, &ArchiveStream::index, &ArchiveStream::link> streams;
};

// Queues a read or write of the whole buffer. The request holds references to the file and the buffer.
void FileObject::QueueTransfer(W9xFileObject* file, FileBuffer* buffer, u64 offset, ExeIoRequest request) {
    AddRequest();
    ++buffer->references;
    BytesInTransit += buffer->length;
    if (request == ExeIoRequest::Read) {
        buffer->isBusy = true;
        ExeIoFileRead(file, buffer->Data(), offset, buffer->length, ExeIoNotify, buffer);
    } else {
        ExeIoFileWrite(file, buffer->Data(), offset, buffer->length, ExeIoNotify, buffer);
    }
}

static FileBuffer* Decompress(FileBuffer* compressed);

// Decompresses a buffer that ExeFileStreamIsReady has queued, unless ExeFileStreamGetData has already taken it over.
static void DecompressQueued(Locked& lock, FileBuffer* buffer) {
    if (!buffer->isDecompressionQueued)
        return;
    buffer->isDecompressionQueued = false;
    lock.unlock();
    FileBuffer* decompressed = Decompress(buffer);
    lock.lock();
    buffer->isBusy = false;
    buffer->decompressed = decompressed;
    if (!decompressed)
        buffer->SetCorrupt();
}

// Returns true if a read has succeeded and the data has the expected checksum.
static bool IsReadIntact(const ExeIoNotification& note, const FileBuffer* buffer) {
    if (note.result != ExeIoOk)
        return false;
    return !buffer->expectedCrc || Crc32(0, note.data, note.size) == buffer->expectedCrc;
}

// Called when all earlier requests of the file are done. ExeFileStreamIsReady queues a notice with a buffer that has to
// be decompressed, and ArchiveFile::QueueBarrier one without a buffer.
static void OnNotice(Locked& lock, FileObject* file, FileBuffer* buffer) {
    if (buffer)
        DecompressQueued(lock, buffer);
    else
        file->BarrierDone();
}

// Called when a queued request is done.
static void OnRequestDone(W9xFileObject*, ExeIoRequest request, const ExeIoNotification& note, void*& user) {
    auto file = static_cast<FileObject*>(user);
    auto buffer = static_cast<FileBuffer*>(note.parameter);
    // Calculate the checksum of a read before taking the lock, so that no other thread has to wait for it.
    const bool success = request == ExeIoRequest::Read ? IsReadIntact(note, buffer) : note.result == ExeIoOk;
    Locked lock(Lock);
    switch (request) {
    case ExeIoRequest::Read:
        buffer->isBusy = false;
        if (!success)
            buffer->SetCorrupt();
        break;
    case ExeIoRequest::Write:  file->WriteDone(success); break;
    case ExeIoRequest::Flush:  file->FlushDone(success); break;
    case ExeIoRequest::Notice: OnNotice(lock, file, buffer); break;
    }
    if (buffer) {
        BytesInTransit -= note.size;            // 0 for a notice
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

static void WaitForIoLimit(Locked& lock) {
    Changed.wait(lock, [] { return !IoLimit || BytesInTransit < IoLimit; });
}

static void WaitUntilIdle(Locked& lock, FileBuffer* buffer) {
    Changed.wait(lock, [=] { return !buffer->isBusy; });
}

static void ReturnError(u32* error, u32 errorCode) {
    if (error)
        *error = errorCode;
}

// Returns null if no file is open at this path.
static FileObject* FindOpenFile(const char16_t* path) {
    for (FileObject* file : OpenFiles)
        if (StrCompareNIW(file->name.c_str(), path) == 0)
            return file;
    return nullptr;
}

// Returns the file with a new reference if it is already open. If it is open in an incompatible way, returns null and
// an error.
static FileObject* ShareOpenFile(const char16_t* path, bool isArchive, u32 flags, u32* error) {
    *error = 0;
    FileObject* file = FindOpenFile(path);
    if (!file)
        return nullptr;
    if (file->isArchive != isArchive)
        *error = ExeIoSharing;
    else if (flags & ExeFileWrite)
        *error = file->writeError;
    if (*error)
        return nullptr;
    ++file->references;
    return file;
}

// Opens a file's handle. Returns false and an error code if that fails. Without ExeFileWrite, an error code can also
// mean that the file was opened, but can only be read.
static bool OpenOnDisk(FileObject* file, u32 flags, u32* error) {
    u32 ioFlags =
        (flags & ExeFileWrite ? u32(ExeIoOpenWrite) : 0) | (flags & ExeFileShared ? u32(ExeIoOpenReadOnly) : 0);
    file->handle = ExeIoFileOpen(file->name.c_str(), OnRequestDone, *error, ioFlags, file, &file->size, &file->time);
    file->writeError = *error;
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

u64 ExeFileGetBytesInTransit() {
    const Locked lock(Lock);
    return BytesInTransit;
}

void ExeFileDataRelease(void* data) {
    FileBuffer::FromData(data)->Release();
}

// Files on disk

// Starts loading the file's content, unless that has already been done. Returns false if the file is too large.
bool LocalFile::Load() {
    if (data)
        return true;
    if (size > FileBuffer::MaxLength)
        return false;
    data = FileBuffer::Create(u32(size));
    if (size)
        QueueTransfer(handle, data, 0, ExeIoRequest::Read);
    return true;
}

LocalFile* ExeFileOpenLocal(const char16_t* path, u32 flags, u32* error) {
    Locked lock(Lock);
    WaitForIoLimit(lock);
    u32 errorCode;
    auto file = static_cast<LocalFile*>(ShareOpenFile(path, false, flags, &errorCode));
    if (!file && !errorCode) {
        auto opened = std::make_unique<LocalFile>(path);
        if (OpenOnDisk(opened.get(), flags, &errorCode)) {
            // A file that can't be written is good enough for this caller. ShareOpenFile returns the error if the file
            // is opened again for writing.
            errorCode = 0;
            file = opened.release();
            OpenFiles.push_back(file);
        }
    }
    if (file && (flags & ExeFileLoad) && !file->Load()) {
        LogPrintf(LOG_ERROR, "File '%S' is too large to be loaded", path);
        file->Release();
        file = nullptr;
        errorCode = ExeIoBadPath;
    }
    ReturnError(error, errorCode);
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
    return !file->data || !file->data->isBusy;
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
    WaitForIoLimit(lock);
    if (file->data)
        file->data->Release();
    file->data = buffer;
    const bool isBeingReplaced = file->newFile != nullptr;      // by an earlier write, whose end calls FlushDone
    if (isBeingReplaced)
        file->hasNewerData = true;
    else
        file->Replace();
}

// Writes the new content to a temporary file, which replaces the old one when it is on the disk.
void LocalFile::Replace() {
    hasNewerData = false;
    u32 error;
    newFile = ExeIoFileOpen(TemporaryName().c_str(), OnRequestDone, error, ExeIoOpenWrite,
                            static_cast<FileObject*>(this), nullptr, nullptr);
    if (!newFile) {
        LogPrintf(LOG_ERROR, "File '%S' cannot be written (%u)", name.c_str(), error);
        return;
    }
    if (data->length)
        QueueTransfer(newFile, data, 0, ExeIoRequest::Write);
    AddRequest();
    const u64 truncateAt = data->length;        // an earlier temporary file may have been longer
    ExeIoFileFlush(newFile, true, truncateAt, nullptr);         // calls FlushDone at the end
}

// Called when the new content is on the disk. Moves the temporary file to the file's path.
void LocalFile::FlushDone(bool success) {
    const std::u16string temporaryName = TemporaryName();
    if (success && !ExeIoFileError(newFile) && HostPathMove(temporaryName.c_str(), name.c_str(), true)) {
        std::swap(handle, newFile);             // `newFile` is the old content now, which is closed below
    } else {
        LogPrintf(LOG_ERROR, "File '%S' could not be written", name.c_str());
        HostPathDelete(temporaryName.c_str());
    }
    ExeIoFileClose(newFile);
    newFile = nullptr;
    if (hasNewerData)
        Replace();
}

bool ExeFileDeleteLocal(const char16_t* path, u32* error) {
    Locked lock(Lock);
    // A released file stays open until its last requests are done, so wait for them. But don't wait for a file that is
    // still in use, since it can't be deleted.
    Changed.wait(lock, [=] {
        const FileObject* file = FindOpenFile(path);
        if (!file)
            return true;
        const bool isInUse = file->references > file->requests;     // each request holds one reference
        return isInUse;
    });
    u32 errorCode = FindOpenFile(path) ? u32(ExeIoSharing) : 0;
    if (!errorCode && !ExeIoFileDelete(path))
        errorCode = ExeIoDenied;
    ReturnError(error, errorCode);
    return !errorCode;
}

// Archives

// Renames a file that isn't a usable archive, and creates a new archive in its place. Returns false and an error code
// if that fails.
static bool ReplaceWithNewArchive(ArchiveFile* file, u32 flags, u32* error) {
    if (file->size) {
        const std::u16string oldName = file->name.substr(0, MaxLengthBeforeSuffix) + u".old";
        LogPrintf(LOG_ERROR, "'%S' is not a readable archive; it is renamed to '%S'", file->name.c_str(),
                  oldName.c_str());
        if (!HostPathMove(file->name.c_str(), oldName.c_str(), true)) {
            *error = ExeIoDenied;
            return false;
        }
        ExeIoFileClose(file->handle);
        if (!OpenOnDisk(file, flags, error))
            return false;
    }
    file->archive = ArchiveCreate(*file);
    if (!file->archive)
        *error = ExeIoBadPath;
    return file->archive != nullptr;
}

// Opens the archive in `file`, whose handle is already open, or creates a new archive if necessary. Returns 0 or an
// error code.
static u32 LoadArchive(ArchiveFile* file, u32 flags, ExeFileProgressProc progress) {
    const bool write = flags & ExeFileWrite;
    file->archive = ArchiveOpen(write, *file, file->size, progress, flags & ExeFileVerify);
    if (file->archive)
        return 0;
    if (file->hasReadFailed)
        return ExeIoBadPath;                    // don't replace the archive: the disk may work again next time
    if (!write)
        return ExeFileErrorNoArchive;
    u32 error = 0;
    return ReplaceWithNewArchive(file, flags, &error) ? 0 : error;
}

ArchiveFile* ExeFileOpenArchive(const char16_t* path, u32 flags, u32* error, ExeFileProgressProc progress) {
    const Locked lock(Lock);
    u32 errorCode;
    auto file = static_cast<ArchiveFile*>(ShareOpenFile(path, true, flags, &errorCode));
    if (!file && !errorCode) {
        auto opened = std::make_unique<ArchiveFile>(path);
        if (OpenOnDisk(opened.get(), flags, &errorCode))
            errorCode = LoadArchive(opened.get(), flags, progress);
        if (!errorCode) {
            file = opened.release();
            OpenFiles.push_back(file);
        }
    }
    if (file && (flags & ExeFileWrite))
        file->writable = true;
    ReturnError(error, errorCode);
    return file;
}

ArchiveFile::~ArchiveFile() {
    ASSERT(streams.IsEmpty());
    u64 end = archive ? ArchiveClose(archive) : 0;
    if (handle)
        ExeIoFileClose(handle, modified ? end : ExeIoKeepSize);
}

// Detaches open streams that the id no longer refers to. They stay readable, but opening the id again finds the new
// ones.
void ArchiveFile::DetachStreams(u32 id) {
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

static ArchiveStream* NewStream(ArchiveFile* file, u32 id, u32 index, u8 number, FileBuffer* buffer) {
    auto stream = new ArchiveStream{file, id, index, number, buffer, 1, {}};
    ++file->references;
    file->streams.Add(stream);
    return stream;
}

// Opens a stream that isn't open yet, and starts reading its stored bytes.
static ArchiveStream* LoadStream(ArchiveFile* file, u32 id, u8 number, const ArchiveStreamLocation& location) {
    const bool isValid = location.size <= FileBuffer::MaxLength && location.trailerSize <= location.size;
    FileBuffer* buffer = FileBuffer::Create(isValid ? location.size : 0);
    buffer->trailerSize = location.trailerSize;
    ArchiveStream* stream = NewStream(file, id, location.index, number, buffer);
    if (!isValid)
        buffer->SetCorrupt();
    else if (location.size)                     // this calls ArchiveFile::QueueRead, which marks the buffer as busy
        ArchiveReadStream(file->archive, location.index, buffer->Data(), &buffer->expectedCrc);
    return stream;
}

bool ExeFileStreamExists(ArchiveFile* file, u32 id, u8 stream) {
    const Locked lock(Lock);
    return ArchiveFindStream(file->archive, id, stream) != 0;
}

bool ExeFileStreamOpen(ArchiveFile* file, u32 id, u8 stream, u32 flags, ArchiveStream** openStream) {
    ASSERT(id && openStream && !*openStream);
    const bool load = flags & ExeFileLoad, write = flags & ExeFileWrite;
    // Without ExeFileLoad, only return whether the stream could be opened. A stream that will be written needn't exist
    // yet.
    if (!load)
        return write || ExeFileStreamExists(file, id, stream);

    Locked lock(Lock);
    WaitForIoLimit(lock);
    ArchiveStreamLocation location;
    if (!ArchiveGetStreamInfo(file->archive, id, stream, &location))
        return write;                           // `openStream` stays null until the first write creates the stream
    if (ArchiveStream* existing = file->streams.Find(location.index)) {
        ++existing->references;
        *openStream = existing;
    } else {
        *openStream = LoadStream(file, id, stream, location);
    }
    return true;
}

void ExeFileStreamRelease(ArchiveStream** openStream) {
    if (!*openStream)
        return;
    const Locked lock(Lock);
    ReleaseStream(*openStream);
    *openStream = nullptr;
}

bool ExeFileStreamIsReady(ArchiveStream* openStream) {
    ASSERT(openStream);
    const Locked lock(Lock);
    FileBuffer* buffer = openStream->buffer;
    const bool isCompressed = buffer->trailerSize && !buffer->decompressed;
    // ExeFileStreamGetData decompresses small streams itself.
    const bool isSlowToDecompress = isCompressed && buffer->length > MaxQuickDecompression;
    if (!buffer->isBusy && isSlowToDecompress) {
        // The caller doesn't want to wait, so the thread that reads files decompresses the data.
        buffer->isBusy = buffer->isDecompressionQueued = true;
        ++buffer->references;
        openStream->file->AddRequest();
        constexpr bool callsOnRequestDone = true;
        ExeIoFileNotify(openStream->file->handle, callsOnRequestDone, buffer);
    }
    return !buffer->isBusy;
}

static constexpr u32 SizeRecordLength = 8;              // of TRAILER_UNPACKED_SIZE, the only record that is written

// Each record of a trailer begins with this.
struct TrailerRecord {
    u16 size;                                           // of the whole record, in bytes
    u16 type;
};

// Reads the uncompressed size, which is 0 if the data isn't compressed. Returns false if the trailer is invalid.
static bool ParseTrailer(const u8* trailer, u32 size, u32* decompressedSize) {
    constexpr u32 mustBeKnown = 0x8000;                 // other unknown records are ignored
    *decompressedSize = 0;
    while (size) {
        TrailerRecord record;
        if (size < sizeof record)
            return false;
        std::memcpy(&record, trailer, sizeof record);
        if (record.size < sizeof record || record.size > size)
            return false;
        if (record.type == TRAILER_UNPACKED_SIZE && record.size == SizeRecordLength)
            std::memcpy(decompressedSize, trailer + sizeof record, 4);
        else if (record.type & mustBeKnown)
            return false;
        trailer += record.size;
        size -= record.size;
    }
    return true;
}

// Returns null if the data is corrupt.
static FileBuffer* Decompress(FileBuffer* compressed) {
    const u32 payloadLength = compressed->length - compressed->trailerSize;
    u32 decompressedSize;
    if (!ParseTrailer(compressed->Data() + payloadLength, compressed->trailerSize, &decompressedSize) ||
        decompressedSize > FileBuffer::MaxLength)
        return nullptr;
    if (!decompressedSize)
        return FileBuffer::CreateCopy(compressed->Data(), payloadLength);
    FileBuffer* decompressed = FileBuffer::Create(decompressedSize);
    if (CmpDecompress(decompressed->Data(), decompressedSize, compressed->Data(), payloadLength))
        return decompressed;
    decompressed->Release();
    return nullptr;
}

// Waits until the stream's buffer isn't busy, and returns it with a reference.
static FileBuffer* AcquireBuffer(Locked& lock, const ArchiveStream* openStream) {
    for (;;) {
        FileBuffer* buffer = openStream->buffer;
        ++buffer->references;
        if (buffer->isDecompressionQueued) {
            // The caller decompresses it instead: the thread that reads files may be waiting for the disk.
            buffer->isDecompressionQueued = false;
            buffer->isBusy = false;
        }
        WaitUntilIdle(lock, buffer);
        if (buffer == openStream->buffer)
            return buffer;
        buffer->Release();              // the stream was written or decompressed while this thread was waiting
    }
}

// Decompresses a stream's stored bytes, unless DecompressQueued has already done that. Returns null if they are
// corrupt. The caller has to release the result.
static FileBuffer* TakeDecompressed(Locked& lock, FileBuffer* stored) {
    if (FileBuffer* const decompressed = stored->decompressed) {
        stored->decompressed = nullptr;
        return decompressed;
    }
    stored->isBusy = true;
    lock.unlock();
    FileBuffer* const decompressed = Decompress(stored);
    lock.lock();
    stored->isBusy = false;
    Changed.notify_all();
    return decompressed;
}

// Makes a stream refer to another buffer instead of its current one.
static void ReplaceBuffer(ArchiveStream* openStream, FileBuffer* buffer) {
    ++buffer->references;
    openStream->buffer->Release();
    openStream->buffer = buffer;
}

// Replaces the stored bytes of a stream with the decompressed data. Releases `stored` and returns the new buffer, which
// the caller has to release. If the data is corrupt, returns `stored` instead.
static FileBuffer* DecompressStream(Locked& lock, ArchiveStream* openStream, FileBuffer* stored) {
    FileBuffer* const decompressed = TakeDecompressed(lock, stored);
    if (!decompressed) {
        stored->SetCorrupt();
        return stored;
    }
    const bool wasWritten = openStream->buffer != stored;   // by another thread, while the lock was released
    if (!wasWritten)
        ReplaceBuffer(openStream, decompressed);
    stored->Release();
    return decompressed;
}

// The caller gets a reference to the buffer, and returns it with ExeFileDataRelease.
void* ExeFileStreamGetData(ArchiveStream* openStream, u32* length) {
    ASSERT(openStream && length);
    Locked lock(Lock);
    FileBuffer* buffer = AcquireBuffer(lock, openStream);
    if (buffer->trailerSize)
        buffer = DecompressStream(lock, openStream, buffer);
    if (buffer->isCorrupt) {
        LogPrintf(LOG_ERROR, "File 0x%x stream 0x%x is corrupt", openStream->id, openStream->stream);
        if (openStream->file->writable)
            ArchiveMarkVerify(openStream->file->archive);       // the next ExeFileOpenArchive deletes corrupt files
    }
    *length = buffer->length;
    return buffer->Data();
}

// Adds a trailer to a buffer that contains compressed data of the given size. `length` is the uncompressed size.
static void AddTrailer(FileBuffer* buffer, u32 compressedSize, u32 length) {
    const u16 record[] = {SizeRecordLength, TRAILER_UNPACKED_SIZE, u16(length), u16(length >> 16)};
    static_assert(sizeof record == SizeRecordLength);
    std::memcpy(buffer->Data() + compressedSize, record, sizeof record);
    buffer->length = compressedSize + SizeRecordLength;
    buffer->trailerSize = SizeRecordLength;
}

// Returns the bytes to store: compressed data and a trailer if that is shorter, otherwise the data itself.
static FileBuffer* Compress(const void* data, u32 length, u32 flags) {
    if (!(flags & ExeFileStoreRaw) && length > SizeRecordLength) {
        FileBuffer* buffer = FileBuffer::Create(length);        // CmpCompress never writes more than `length` bytes
        u32 compressedSize;
        CmpCompress(buffer->Data(), &compressedSize, data, length, nullptr, 0, 0);
        if (compressedSize + SizeRecordLength <= length) {
            AddTrailer(buffer, compressedSize, length);
            return buffer;
        }
        buffer->Release();
    }
    return FileBuffer::CreateCopy(data, length);
}

// Writes a buffer to the archive without copying it. Returns the index of the stream.
static u32 StoreStream(ArchiveFile* file, u32 id, u8 stream, FileBuffer* buffer) {
    file->modified = true;
    file->bufferToStore = buffer;
    u32 index = ArchiveWriteStream(file->archive, id, stream, buffer->Data(), buffer->length, buffer->trailerSize);
    file->bufferToStore = nullptr;
    return index;
}

// Writes a stream, and makes `openStream` refer to the new data.
static void WriteStream(ArchiveFile* file, u32 id, u8 stream, FileBuffer* buffer, ArchiveStream** openStream) {
    ASSERT(id && openStream && file->writable);
    Locked lock(Lock);
    WaitForIoLimit(lock);
    u32 index = StoreStream(file, id, stream, buffer);
    ArchiveStream* written = file->streams.Find(index);
    if (written) {
        written->buffer->Release();
        written->buffer = buffer;
        ++written->references;
    } else {
        written = NewStream(file, id, index, stream, buffer);
    }
    if (*openStream)
        ReleaseStream(*openStream);
    *openStream = written;
}

void ExeFileStreamWrite(ArchiveFile* file, u32 id, u8 stream, const void* data, u32 length, u32 flags,
                        ArchiveStream** openStream) {
    WriteStream(file, id, stream, Compress(data, length, flags), openStream);
}

void ExeFileStreamWriteCompressed(ArchiveFile* file, u32 id, u8 stream, const void* compressed, u32 compressedLength,
                                  u32 length, ArchiveStream** openStream) {
    FileBuffer* buffer = FileBuffer::Create(compressedLength + SizeRecordLength);
    MemCopy(buffer->Data(), compressed, compressedLength);
    AddTrailer(buffer, compressedLength, length);
    WriteStream(file, id, stream, buffer, openStream);
}

bool ExeFileDeleteId(ArchiveFile* file, u32 id) {
    const Locked lock(Lock);
    file->modified = true;
    bool deleted = ArchiveDeleteId(file->archive, id);
    file->DetachStreams(id);
    return deleted;
}

bool ExeFileLinkId(ArchiveFile* file, u32 newId, u32 existingId) {
    const Locked lock(Lock);
    file->modified = true;
    bool linked = ArchiveLinkId(file->archive, newId, existingId);
    file->DetachStreams(newId);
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

void ExeFileListStreams(ArchiveFile* file, TArray<ArchiveStreamInfo>& streams) {
    const Locked lock(Lock);
    ArchiveListStreams(file->archive, streams);
}

static constexpr u32 CopyIoLimit = 64 << 20;
static constexpr u32 CopyIdBit = 0x80000000;        // set in the temporary id of a file that is being copied
enum : u8 { CopyStream = 1, CopyLastOfFile = 2 };

// Orders streams by file id, then by stream number.
static bool IsBefore(const ArchiveStreamInfo& a, const ArchiveStreamInfo& b) {
    return a.smallestId != b.smallestId ? a.smallestId < b.smallestId : a.stream < b.stream;
}

// Returns true if a list of streams, sorted by file, contains a newer version of the stream's file.
static bool HasNewerVersion(const TArray<ArchiveStreamInfo>& existing, const ArchiveStreamInfo& stream) {
    const auto counterparts = std::ranges::equal_range(existing, stream.smallestId, {}, &ArchiveStreamInfo::smallestId);
    return std::ranges::any_of(counterparts, [&](const ArchiveStreamInfo& counterpart) {
        return counterpart.largestId > stream.largestId;
    });
}

// Returns true if the destination lacks one of the file's streams and has no newer version of the file. `existing` is
// the sorted list of the destination's streams.
static bool MustCopyFile(std::span<const ArchiveStreamInfo> fileStreams, const TArray<ArchiveStreamInfo>& existing) {
    const ArchiveStreamInfo& first = fileStreams.front();
    const bool isUnfinishedCopy = first.largestId & CopyIdBit;
    if (isUnfinishedCopy || HasNewerVersion(existing, first))
        return false;
    return !std::ranges::all_of(fileStreams, [&](const ArchiveStreamInfo& stream) {
        return std::binary_search(existing.begin(), existing.end(), stream, IsBefore);
    });
}

// Marks all streams of a file to be copied, and returns the sum of their sizes.
static u64 MarkFile(std::span<ArchiveStreamInfo> fileStreams) {
    u64 totalSize = 0;
    for (ArchiveStreamInfo& stream : fileStreams) {
        stream.mark = CopyStream;
        totalSize += stream.size;
    }
    // The streams are copied in the order of their offsets, so the one with the largest offset completes the file.
    std::ranges::max_element(fileStreams, {}, &ArchiveStreamInfo::offset)->mark |= CopyLastOfFile;
    return totalSize;
}

// Returns the end of the streams that belong to the same file as the first one. The streams are sorted by file.
static ArchiveStreamInfo* FindEndOfFile(ArchiveStreamInfo* first, ArchiveStreamInfo* end) {
    return std::find_if(first, end, [=](const ArchiveStreamInfo& stream) {
        return stream.smallestId != first->smallestId;
    });
}

// Marks the streams to copy and returns the sum of their sizes. A file is copied completely or not at all, since its
// streams belong to the same version. `existing` is the sorted list of the destination's streams.
static u64 MarkStreamsToCopy(TArray<ArchiveStreamInfo>& streams, const TArray<ArchiveStreamInfo>& existing) {
    std::sort(streams.begin(), streams.end(), IsBefore);
    u64 totalSize = 0;
    for (ArchiveStreamInfo* first = streams.begin(); first != streams.end();) {
        ArchiveStreamInfo* const endOfFile = FindEndOfFile(first, streams.end());
        const std::span fileStreams(first, endOfFile);
        if (MustCopyFile(fileStreams, existing))
            totalSize += MarkFile(fileStreams);
        first = endOfFile;
    }
    return totalSize;
}

// Copies a stream's stored bytes unchanged. Returns false if they are corrupt. The copy gets a temporary id, which
// PublishCopy replaces when all streams of the file have been copied.
static bool CopyOneStream(ArchiveFile* source, ArchiveFile* destination, const ArchiveStreamInfo& info) {
    ArchiveStream* stream = nullptr;
    if (!ExeFileStreamOpen(source, info.smallestId, info.stream, ExeFileLoad, &stream))
        return false;
    Locked lock(Lock);
    WaitForIoLimit(lock);
    FileBuffer* buffer = stream->buffer;        // another thread may replace it with the decompressed data
    ++buffer->references;
    WaitUntilIdle(lock, buffer);
    bool isIntact = !buffer->isCorrupt;
    if (isIntact)
        StoreStream(destination, info.largestId | CopyIdBit, info.stream, buffer);
    buffer->Release();
    ReleaseStream(stream);
    return isIntact;
}

// Gives a copied file its final ids. Files that had these ids are deleted.
static void PublishCopy(ArchiveFile* destination, const ArchiveStreamInfo& info) {
    u32 smallest, largest;
    while (ExeFileGetIdRange(destination, info.smallestId, &smallest, &largest))
        ExeFileDeleteId(destination, largest);
    ExeFileLinkId(destination, info.largestId, info.largestId | CopyIdBit);
    ExeFileLinkId(destination, info.smallestId, info.largestId | CopyIdBit);
}

void ExeFileCopyStreams(ArchiveFile* source, ArchiveFile* destination, TArray<ArchiveStreamInfo>& streams,
                        ExeFileCopyProc progress, void* user, bool* cancelled) {
    TArray<ArchiveStreamInfo> existing;
    ExeFileListStreams(destination, existing);
    std::sort(existing.begin(), existing.end(), IsBefore);
    const u64 totalSize = MarkStreamsToCopy(streams, existing);

    // Read the source from front to back: it may be on an optical disc, where seeking is slow.
    std::sort(streams.begin(), streams.end(), [](const ArchiveStreamInfo& a, const ArchiveStreamInfo& b) {
        return a.offset < b.offset;
    });
    ExeFileSetAutoCommit(destination, false);
    ExeFileSetIoLimit(CopyIoLimit);
    std::vector<u32> corruptFiles;
    u64 copiedSize = 0;
    *cancelled = false;
    for (const ArchiveStreamInfo& info : streams) {
        if (!(info.mark & CopyStream))
            continue;
        if (!CopyOneStream(source, destination, info))
            corruptFiles.push_back(info.largestId);
        copiedSize += info.size;
        *cancelled = !progress(user, copiedSize, totalSize);
        if (*cancelled)
            break;
        if ((info.mark & CopyLastOfFile) && std::ranges::find(corruptFiles, info.largestId) == corruptFiles.end())
            PublishCopy(destination, info);
    }
    // Remove the temporary ids. This deletes copies that are corrupt or weren't completed.
    for (const ArchiveStreamInfo& info : streams)
        if (info.mark & CopyLastOfFile)
            ExeFileDeleteId(destination, info.largestId | CopyIdBit);
    ExeFileSetIoLimit(0);
    ExeFileSetAutoCommit(destination, true);
}

// Text

// Returns true if the whole text is valid UTF-8, which text in an 8-bit code page hardly ever is.
static bool IsUtf8(const u8* text, const u8* end) {
    while (text != end) {
        // A character of one byte begins with a 0 bit. A longer one begins with as many 1 bits as it has bytes, and all
        // of its other bytes begin with a single 1 bit.
        const int leadingOnes = std::countl_one(*text++);
        if (leadingOnes == 1 || leadingOnes > 4)
            return false;
        for (int i = 1; i < leadingOnes; ++i) {
            if (text == end || std::countl_one(*text) != 1)
                return false;
            ++text;
        }
    }
    return true;
}

// Converts UTF-8, or text in the 8-bit code page, to UTF-16 with a byte-order mark. The text has to be followed by a 0,
// as the data of every FileBuffer is, and ends at its first 0.
static FileBuffer* NarrowToWide(const char* narrow, u32 length) {
    ASSERT(length < FileBuffer::MaxLength / 2);
    FileBuffer* wide = FileBuffer::Create(2 * length + 4);
    auto text = reinterpret_cast<char16_t*>(wide->Data());
    *text++ = 0xFEFF;
    const auto bytes = reinterpret_cast<const u8*>(narrow);
    const u32 capacity = length + 1;            // with the terminator; no byte becomes more than one UTF-16 unit
    u32 charCount;
    if (IsUtf8(bytes, bytes + length)) {
        const bool hasMark = length >= 3 && std::memcmp(narrow, "\xEF\xBB\xBF", 3) == 0;
        if (hasMark)
            narrow += 3;
        charCount = u32(StrFromUtf8(text, narrow, capacity));
    } else {
        charCount = OsStrToWide(text, narrow, capacity);
    }
    wide->length = 2 + 2 * charCount;
    return wide;
}

void* ExeFileTextToWide(void* data, u32 length, u32* wideLength) {
    auto bytes = static_cast<u8*>(data);
    const bool isLittleEndian = length >= 2 && bytes[0] == 0xFF && bytes[1] == 0xFE;
    const bool isBigEndian = length >= 2 && bytes[0] == 0xFE && bytes[1] == 0xFF;
    if (isLittleEndian) {
        *wideLength = length;
        return data;
    }
    FileBuffer* wide;
    if (isBigEndian) {
        wide = FileBuffer::CreateCopy(data, length);
        for (u32 i = 0; i + 1 < length; i += 2)
            std::swap(wide->Data()[i], wide->Data()[i + 1]);
    } else {
        wide = NarrowToWide(static_cast<const char*>(data), length);
    }
    ExeFileDataRelease(data);
    *wideLength = wide->length;
    return wide->Data();
}
