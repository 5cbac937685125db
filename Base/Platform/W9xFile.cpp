/*
 * Carries out reads, writes, flushes and notices on open files, either on the calling thread or as
 * jobs for the ExeJob queue. Each queued request holds two counts on its file object: one keeps
 * the file open on disk until the transfer is done, the other keeps the object in memory until the
 * job is destroyed. Opening hands the owner one of each, and ExeIoFileClose gives both back.
 * Failures of reads, writes, flushes and truncations also leave their mark in the object, where
 * ExeIoFileError finds the first one.
 */
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/W9xThread.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Mem.h"
#include "Base/rtl/Str.h"
#include "Host/HostDialog.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"
#include "Host/HostProcess.h"

#include <atomic>
#include <cstring>
#include <memory>

// An open file. The object exists until its owner has closed it and the last queued request is done. The file on disk
// is closed as soon as nothing is left to transfer. An owner that closes the file when it is notified of the last
// request can therefore open it again immediately.
class W9xFileObject {
public:
    W9xFileObject(HostFile* file, ExeIoNotifyProc notify, void* user) : m_file(file), m_notify(notify), m_user(user) {}

    // Call this only while another user is still counted, because the file is closed for good once
    // the count reaches 0. Open, two queued reads and a close give 1 + 2 - 1 = 2, so the second
    // read to finish closes the file.
    void AddUser() { ++m_userCount; }
    void RemoveUser() {
        if (--m_userCount == 0)
            HostFileClose(m_file);
    }

    void AddRef() { ++m_referenceCount; }
    void Release() {
        if (--m_referenceCount == 0)
            delete this;
    }

    // A short count is an error only if the system reports one, so reading past the end succeeds.
    // The rest of the buffer is zeroed either way: if 60 of 100 bytes arrive, bytes 60 to 99
    // become 0.
    u32 Read(void* data, u64 offset, u32 size) {
        const u32 count = HostFileReadAt(m_file, offset, data, size);
        const u32 error = count < size && HostErrorGet() ? ExeIoLastError() : ExeIoOk;
        std::memset(static_cast<u8*>(data) + count, 0, size - count);
        return RecordError(error);
    }

    bool ReadCached(void* data, u64 offset, u32 size) { return HostFileReadCached(m_file, offset, data, size); }

    u32 Write(const void* data, u64 offset, u32 size) {
        if (HostFileWriteAt(m_file, offset, data, size) == size)
            return ExeIoOk;
        if (HostErrorGet() == HostErrorDiskFull) {
            MemDisableLeakReport();
            HostMessageBoxFatal(u"Disk full!", u"Error");
        }
        return RecordError(ExeIoLastError());
    }

    // Sets the size first so that the flush covers it too. If that fails, the flush is skipped.
    u32 Flush(u64 truncateAt) {
        const bool hasSize = truncateAt == ExeIoKeepSize || HostFileSetSize(m_file, truncateAt);
        return hasSize && HostFileFlush(m_file) ? ExeIoOk : RecordError(ExeIoLastError());
    }

    // Returns nothing, so a failure shows up only in FirstError.
    void Truncate(u64 size) {
        if (!HostFileSetSize(m_file, size))
            RecordError(ExeIoLastError());
    }

    void Notify(ExeIoRequest request, const ExeIoNotification& note) { m_notify(this, request, note, m_user); }
    u32  FirstError() const { return m_firstError; }

private:
    // Private, so that the object can only be deleted through Release.
    ~W9xFileObject() = default;

    // Keeps the first error: the exchange succeeds only while ExeIoOk is stored, so ExeIoSharing
    // after ExeIoDenied changes nothing. The caller still gets its own error back.
    u32 RecordError(u32 error) {
        u32 none = ExeIoOk;
        if (error)
            m_firstError.compare_exchange_strong(none, error);
        return error;
    }

    HostFile* m_file;
    ExeIoNotifyProc m_notify;
    void* m_user;
    std::atomic<u32> m_referenceCount{1};
    std::atomic<u32> m_userCount{1};    // the owner and the requests that still have to be performed
    std::atomic<u32> m_firstError{ExeIoOk};
};

namespace {

class Request final : public ExeJob {
public:
    // Both counts are taken before the job is queued, while the owner still holds its own. An
    // ExeIoFileClose right afterwards therefore can't close the file under the request.
    Request(W9xFileObject& file, ExeIoRequest type, bool notify, const ExeIoNotification& note)
        : ExeJob(&file), m_file(file), m_type(type), m_notify(notify), m_note(note) {
        m_file.AddRef();
        m_file.AddUser();
    }
    ~Request() override { m_file.Release(); }

    void Run() override {
        // The offset of a flush is the size to truncate the file to (see ExeIoNotification).
        switch (m_type) {
        case ExeIoRequest::Read:   m_note.result = m_file.Read(m_note.data, m_note.offset, m_note.size); break;
        case ExeIoRequest::Write:  m_note.result = m_file.Write(m_note.data, m_note.offset, m_note.size); break;
        case ExeIoRequest::Flush:  m_note.result = m_file.Flush(m_note.offset); break;
        // Transfers nothing, so the result stays ExeIoOk as set by QueueRequest.
        case ExeIoRequest::Notice: break;
        }
        // If nothing else uses the file, this closes it on disk before the owner is notified, so that the owner can
        // open it again immediately. The object itself exists until this request is destroyed.
        m_file.RemoveUser();
        // QueueRequest leaves the key at 0, so it is filled in here for the callback.
        m_note.key = Key();
        if (m_notify)
            m_file.Notify(m_type, m_note);
    }

private:
    W9xFileObject& m_file;
    ExeIoRequest m_type;
    bool m_notify;
    ExeIoNotification m_note;
};

// Returns the key that ExeIoFileWait takes. Only the pointer to the data is stored, so the buffer
// must stay valid until the request has run.
u32 QueueRequest(W9xFileObject* file, ExeIoRequest type, bool notify, void* parameter, u64 offset = 0,
                 void* data = nullptr, u32 size = 0) {
    return ExeQueueJob(new Request(*file, type, notify, {parameter, 0, ExeIoOk, offset, data, size}));
}

// A relative path such as "a.txt" expands to something different and so fails the comparison.
bool IsFullPath(const char16_t* path) {
    char16_t full[OsPathMax];
    return OsPathGetFull(full, path, OsPathMax) && StrCompareNIW(full, path) == 0;
}

} // namespace

u32 ExeIoLastError() {
    switch (const u32 error = HostErrorGet()) {
    case HostErrorNone:           return ExeIoOk;
    case HostErrorNotFound:       return ExeIoNotFound;
    case HostErrorPathNotFound:
    case HostErrorBadNetworkPath:
    case HostErrorBadName:        return ExeIoBadPath;
    case HostErrorAccessDenied:
    case HostErrorFileExists:
    case HostErrorAlreadyExists:  return ExeIoDenied;
    case HostErrorSharing:        return ExeIoSharing;
    // Other codes are logged and reported as ExeIoBadPath, so callers see only ExeIo values.
    default:
        LogPrintf(LOG_PERF, "Unexpected Win32 error [%#x]", error);
        return ExeIoBadPath;
    }
}

// Success is told by the returned pointer, not by `result`, which can hold an error although the
// file is open for reading. The size and write time are set only on success.
W9xFileObject* ExeIoFileOpen(const char16_t* path, ExeIoNotifyProc notify, u32& result, u32 flags, void* user,
                             u64* size, u64* writeTime) {
    ASSERT(path && notify && IsFullPath(path));
    const bool mustWrite = flags & ExeIoOpenWrite;
    ASSERT(!mustWrite || !(flags & ExeIoOpenReadOnly));
    ExeIoStart();

    // Try to open the file for writing. If that fails, it can still be read, and `result` says why it can't be written.
    HostFile* file = nullptr;
    // Stays in place for ExeIoOpenReadOnly, even if the file opens.
    result = ExeIoSharing;
    if (!(flags & ExeIoOpenReadOnly)) {
        // Without ExeIoOpenWrite a missing file is never created.
        const bool create = mustWrite && !(flags & ExeIoOpenExisting);
        file = HostFileOpen(path, HostFileRead | HostFileWrite | (create ? HostFileCreate | HostFilePrivate : 0));
        result = file ? u32(ExeIoOk) : ExeIoLastError();
    }
    if (!file && mustWrite)
        return nullptr;
    if (!file)
        file = HostFileOpen(path, HostFileRead | HostFileShareRead);
    if (!file) {
        result = ExeIoLastError();
        return nullptr;
    }

    HostFileInfo info;
    if (!HostFileGetInfo(file, info)) {
        // Fetch the error before closing, which could replace it.
        result = ExeIoLastError();
        HostFileClose(file);
        return nullptr;
    }
    constexpr u32 neitherFileNorFolder = 0x10;
    if (info.attributes & neitherFileNorFolder) {
        result = ExeIoNotFound;
        HostFileClose(file);
        return nullptr;
    }
    if (size)
        *size = info.size;
    if (writeTime)
        *writeTime = info.writeTime;
    return new W9xFileObject(file, notify, user);
}

void ExeIoFileClose(W9xFileObject* file, u64 truncateAt) {
    ASSERT(file);
    if (truncateAt != ExeIoKeepSize)
        file->Truncate(truncateAt);
    // Release must come last, since it may delete the object. Queued requests keep their own
    // counts and still run.
    file->RemoveUser();
    file->Release();
}

// The return value is an error code with ExeIoSynchronous, otherwise the key of the queued
// request.
u32 ExeIoFileRead(W9xFileObject* file, void* data, u64 offset, u32 size, u32 flags, void* parameter) {
    ASSERT(file && data && size);
    if (flags & ExeIoSynchronous)
        return file->Read(data, offset, size);
    return QueueRequest(file, ExeIoRequest::Read, flags & ExeIoNotify, parameter, offset, data, size);
}

bool ExeIoFileReadCached(W9xFileObject* file, void* data, u64 offset, u32 size) {
    ASSERT(file && data && size);
    return file->ReadCached(data, offset, size);
}

u32 ExeIoFileWrite(W9xFileObject* file, const void* data, u64 offset, u32 size, u32 flags, void* parameter) {
    ASSERT(file && data && size);
    if (flags & ExeIoSynchronous)
        return file->Write(data, offset, size);
    // The cast is harmless because a write request only reads from the buffer.
    return QueueRequest(file, ExeIoRequest::Write, flags & ExeIoNotify, parameter, offset, const_cast<void*>(data),
                        size);
}

u32 ExeIoFileFlush(W9xFileObject* file, bool notify, u64 truncateAt, void* parameter) {
    ASSERT(file);
    return QueueRequest(file, ExeIoRequest::Flush, notify, parameter, truncateAt);
}

// Even without a notification the key can be waited for.
u32 ExeIoFileNotify(W9xFileObject* file, bool notify, void* parameter) {
    ASSERT(file);
    return QueueRequest(file, ExeIoRequest::Notice, notify, parameter);
}

bool ExeIoFileWait(W9xFileObject* file, u32 key, u32 timeoutMs) {
    ASSERT(file);
    return ExeWaitJob(key, timeoutMs);
}

bool ExeIoFileDelete(const char16_t* path) {
    return OsDeleteFile(path);
}

// Reading the error doesn't reset it.
u32 ExeIoFileError(W9xFileObject* file) {
    ASSERT(file);
    return file->FirstError();
}

