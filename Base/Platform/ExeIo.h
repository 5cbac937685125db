#pragma once
#include "Base/rtl/Types.h"

// The worker pool's life, asynchronous files and the settings that crash reports use.

void ExeRun();              // the main thread: wakes the workers and sleeps until the quit
void ExeQuit();             // any thread, also before ExeRun
void ExeSleep(u32 ms);
void ExeIoStart();          // starts the workers when they don't run yet; what needs them calls it by itself

// Ends every thread of the platform layer, for good. Whoever starts a thread first has it registered for the exit; the
// program calls it itself when its work is done, while everything that the threads use is still there.
void ExeIoShutdown();
void ExeIoShutdownAtExit();

u32  ExeIoGetCounter(u32 index);    // 0 to 16

enum : u32 { ExeIoThreadsRunning = 1, ExeIoThreadsStarted = 2, ExeIoLookupsPending = 14, ExeIoLookupsStarted = 15 };
void ExeIoCount(u32 index, s32 change);

class W9xFileObject;

enum class ExeIoRequest : u32 { Flush = 0, Read = 1, Notice = 2, Write = 3 };

// Told when a queued request has been performed.
struct ExeIoNotification {
    void* parameter;        // the owner's word
    u32 key;
    u32 result;             // 0, or the request's first error
    u64 offset;             // flush: where the file was cut, or ExeIoKeepSize
    void* data;
    u32 size;
};

// Runs on a worker thread, for one file in the order of its requests. user is the file's own word.
using ExeIoNotifyProc = void (*)(W9xFileObject* file, ExeIoRequest request, const ExeIoNotification& note, void*& user);

enum : u32 { ExeIoOk = 0, ExeIoNotFound = 2, ExeIoBadPath = 3, ExeIoDenied = 4, ExeIoSharing = 5 };
u32 ExeIoLastError();       // the calling thread's last system error as one of these

enum : u32 {
    ExeIoOpenWrite = 1,         // fail without write access (and create a missing file)
    ExeIoOpenExisting = 4,
    ExeIoOpenReadOnly = 8,      // not together with ExeIoOpenWrite
};
// The path must be a full one. Without ExeIoOpenWrite a file that others are reading opens too: result then tells
// why it could not be written. size and writeTime may be null.
W9xFileObject* ExeIoFileOpen(const char16_t* path, ExeIoNotifyProc notify, u32& result, u32 flags, void* user,
                             u64* size, u64* writeTime);

constexpr u64 ExeIoKeepSize = ~u64(0);
// Requests that are still queued are performed first.
void ExeIoFileClose(W9xFileObject* file, u64 truncateAt = ExeIoKeepSize);

enum : u32 { ExeIoNotify = 1, ExeIoSynchronous = 2 };
// Queued: the request's key, never 0. Synchronous: performed at once, the result 0 or an error. A synchronous transfer
// takes its position with it, so it disturbs no queued one, but it does not wait for them either. What a read finds
// beyond the end of the file is zeros.
u32 ExeIoFileRead(W9xFileObject* file, void* data, u64 offset, u32 size, u32 flags, void* parameter);
// At once, when that takes no disk; false otherwise, also for what lies beyond the end of the file.
bool ExeIoFileReadCached(W9xFileObject* file, void* data, u64 offset, u32 size);
u32 ExeIoFileWrite(W9xFileObject* file, const void* data, u64 offset, u32 size, u32 flags, void* parameter);
u32 ExeIoFileFlush(W9xFileObject* file, bool notify, u64 truncateAt, void* parameter);
// Transfers nothing; its notification tells that every earlier request of the file has been performed.
u32 ExeIoFileNotify(W9xFileObject* file, bool notify, void* parameter);
// False when the request is still pending after the time-out.
bool ExeIoFileWait(W9xFileObject* file, u32 key, u32 timeoutMs);
bool ExeIoFileDelete(const char16_t* path);
u32  ExeIoFileError(W9xFileObject* file);       // the first error of any read, write or flush since the file was opened

void ExeSetDataFolder(const char16_t* path);    // the first one holds; it is created on disk
void ExeGetDataFolder(char16_t* out, u32 n);    // the program's folder when none was set
void ExeSetAppInfo(const char* name, u32 flags);
u32  ExeGetAppFlags();
