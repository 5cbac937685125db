#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/W9xThread.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"
#include "Host/HostProcess.h"

#include <atomic>
#include <cstdlib>
#include <mutex>

static constinit std::atomic<u32> s_counters[17];

// Written once, and then read without a lock by crash reports.
static char16_t s_dataFolder[OsPathMax];
static constinit std::atomic<bool> s_isDataFolderClaimed{false}, s_isDataFolderSet{false};
static char s_appName[256] = "The application";
static u32 s_appFlags;

void ExeIoShutdown() {
    static constinit std::atomic<bool> s_isDone{false};
    if (s_isDone.exchange(true))
        return;
    W9xThreadStop(HostForever);
    ExeSocketStop();
    ExeTimerShutdown(HostForever);
    ExeAddrLookupStop(HostForever);
    ExeThreadShutdown(HostForever);
}

void ExeIoShutdownAtExit() {
    static std::once_flag s_registered;
    std::call_once(s_registered, [] {
        std::atexit([] {
            // Some libraries call exit() on any thread when they fail, as Xlib does when it loses the X server.
            // ExeIoShutdown can't be called there: a thread of the platform layer would wait for its own end.
            if (!HostThreadIsMain())
                HostProcessExit(1);
            ExeIoShutdown();
        });
    });
}

void ExeIoStart() {
    ExeIoShutdownAtExit();
    W9xThreadStartPool();
}

void ExeIoChangeCounter(u32 index, s32 change) {
    ASSERT(index < std::size(s_counters));
    s_counters[index] += u32(change);
}

u32 ExeIoGetCounter(u32 index) {
    ASSERT(index < std::size(s_counters));
    return s_counters[index];
}

// Returns false if a folder was set before.
static bool SetDataFolderOnce(const char16_t* path) {
    if (s_isDataFolderClaimed.exchange(true))
        return false;
    StrCopyW(s_dataFolder, path, std::size(s_dataFolder));
    s_isDataFolderSet.store(true, std::memory_order_release);
    return true;
}

void ExeSetDataFolder(const char16_t* path) {
    ASSERT(path);
    if (SetDataFolderOnce(path))
        OsCreateDirectoryPath(path, OsPathWithParents);
}

void ExeGetDataFolder(char16_t* out, u32 n) {
    ASSERT(out && n);
    if (s_isDataFolderSet.load(std::memory_order_acquire)) {
        StrCopyW(out, s_dataFolder, n);
        return;
    }
    PathGetProgramDir(out, n);
    SetDataFolderOnce(out);
}

void ExeSetAppInfo(const char* name, u32 flags) {
    ASSERT(name);
    StrCopy(s_appName, name, std::size(s_appName));
    s_appFlags = flags;
}

u32 ExeGetAppFlags() {
    return s_appFlags;
}
