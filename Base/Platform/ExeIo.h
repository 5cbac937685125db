#pragma once
#include "Base/rtl/Types.h"

// Starts and stops the worker pool, performs asynchronous file requests, and stores the settings for crash reports.

void ExeRun();              // main thread: wakes the workers and sleeps until the program quits
void ExeQuit();             // any thread, even before ExeRun
void ExeSleep(u32 ms);
void ExeIoStart();          // starts the workers if they aren't running; called automatically when they are needed

// Ends all threads of the platform layer for good. Called when the program exits, while everything that the threads use
// still exists.
void ExeIoShutdown();
void ExeIoShutdownAtExit();     // makes exit() call ExeIoShutdown; called by every function that starts a thread

u32  ExeIoGetCounter(u32 index);    // `index` is one of the values below

enum : u32 { ExeIoThreadsRunning = 1, ExeIoThreadsStarted = 2, ExeIoLookupsPending = 14, ExeIoLookupsStarted = 15 };
void ExeIoChangeCounter(u32 index, s32 change);

class W9xFileObject;

enum class ExeIoRequest : u32 { Flush = 0, Read = 1, Notice = 2, Write = 3 };

// Describes a queued request that has been performed.
struct ExeIoNotification {
    void* parameter;        // as passed with the request
    u32 key;
    u32 result;             // 0, or the first error of the request
    u64 offset;             // flush: the size that the file was truncated to, or ExeIoKeepSize
    void* data;
    u32 size;
};

// Called on a worker thread, for each file in the order of its requests. `user` is the value that the file was opened
// with.
using ExeIoNotifyProc = void (*)(W9xFileObject* file, ExeIoRequest request, const ExeIoNotification& note, void*& user);

enum : u32 { ExeIoOk = 0, ExeIoNotFound = 2, ExeIoBadPath = 3, ExeIoDenied = 4, ExeIoSharing = 5 };
u32 ExeIoLastError();       // the calling thread's last system error, converted to one of these

enum : u32 {
    ExeIoOpenWrite = 1,         // fail without write access, and create a missing file
    ExeIoOpenExisting = 4,
    ExeIoOpenReadOnly = 8,      // can't be combined with ExeIoOpenWrite
};
// The path must be absolute. Without ExeIoOpenWrite, a file that can't be written, for example because other processes
// are reading it, is opened for reading only, and `result` says why. `size` and `writeTime` may be null.
W9xFileObject* ExeIoFileOpen(const char16_t* path, ExeIoNotifyProc notify, u32& result, u32 flags, void* user,
                             u64* size, u64* writeTime);

constexpr u64 ExeIoKeepSize = ~u64(0);
// Performs all queued requests first.
void ExeIoFileClose(W9xFileObject* file, u64 truncateAt = ExeIoKeepSize);

enum : u32 { ExeIoNotify = 1, ExeIoSynchronous = 2 };
// Queued requests return their key, which is never 0. Synchronous requests are performed immediately and return 0 or an
// error; they neither wait for queued requests nor disturb them. Bytes beyond the end of the file read as zeros.
u32 ExeIoFileRead(W9xFileObject* file, void* data, u64 offset, u32 size, u32 flags, void* parameter);
// Reads immediately if that doesn't need the disk. Returns false otherwise, and beyond the end of the file.
bool ExeIoFileReadCached(W9xFileObject* file, void* data, u64 offset, u32 size);
u32 ExeIoFileWrite(W9xFileObject* file, const void* data, u64 offset, u32 size, u32 flags, void* parameter);
u32 ExeIoFileFlush(W9xFileObject* file, bool notify, u64 truncateAt, void* parameter);
// Transfers nothing. Its notification means that all earlier requests of the file have been performed.
u32 ExeIoFileNotify(W9xFileObject* file, bool notify, void* parameter);
// Returns false if the request is still pending after the timeout.
bool ExeIoFileWait(W9xFileObject* file, u32 key, u32 timeoutMs);
bool ExeIoFileDelete(const char16_t* path);
u32  ExeIoFileError(W9xFileObject* file);       // the first error since the file was opened

void ExeSetDataFolder(const char16_t* path);    // only the first call has an effect; creates the folder
void ExeGetDataFolder(char16_t* out, u32 n);    // the program's folder if none was set
void ExeSetAppInfo(const char* name, u32 flags);
u32  ExeGetAppFlags();
