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

// Written once; a crash report reads it without a lock.
static char16_t s_dataFolder[OsPathMax];
static constinit std::atomic<bool> s_dataFolderTaken{false}, s_dataFolderSet{false};
static char s_appName[256] = "The application";
static u32 s_appFlags;

void ExeIoShutdown() {
    static constinit std::atomic<bool> s_done{false};
    if (s_done.exchange(true))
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
            // A library that gives up calls exit() wherever it is, as Xlib does when the X server has gone. A thread of
            // the platform layer can't wait for its own end.
            if (!HostThreadIsMain())
                HostProcessExit(1);
            ExeIoShutdown();
        });
    });
}

void ExeIoStart() {
    ExeIoShutdownAtExit();
    W9xThreadStart();
}

void ExeIoCount(u32 index, s32 change) {
    ASSERT(index < std::size(s_counters));
    s_counters[index] += u32(change);
}

u32 ExeIoGetCounter(u32 index) {
    ASSERT(index < std::size(s_counters));
    return s_counters[index];
}

// False when a folder was set before.
static bool TakeDataFolder(const char16_t* path) {
    if (s_dataFolderTaken.exchange(true))
        return false;
    StrCopyW(s_dataFolder, path, std::size(s_dataFolder));
    s_dataFolderSet.store(true, std::memory_order_release);
    return true;
}

void ExeSetDataFolder(const char16_t* path) {
    ASSERT(path);
    if (TakeDataFolder(path))
        OsCreateDirectoryPath(path, OsPathWithParents);
}

void ExeGetDataFolder(char16_t* out, u32 n) {
    ASSERT(out && n);
    if (s_dataFolderSet.load(std::memory_order_acquire)) {
        StrCopyW(out, s_dataFolder, n);
        return;
    }
    PathGetProgramDir(out, n);
    TakeDataFolder(out);
}

void ExeSetAppInfo(const char* name, u32 flags) {
    ASSERT(name);
    StrCopy(s_appName, name, std::size(s_appName));
    s_appFlags = flags;
}

u32 ExeGetAppFlags() {
    return s_appFlags;
}
