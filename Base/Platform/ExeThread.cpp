/*
 * Runs named threads and keeps a list of their records, so that those still running can be
 * reported when the program hangs or can't exit. ExeThreadCreate lists a record and then starts
 * its thread, and RunNamedThread takes the record out again when the procedure ends. A separate
 * watchdog thread can report the same list on request. On shutdown the watchdog ends first, then
 * the running counter is polled, and whatever is left in the list is reported.
 */
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/Log.h"
#include "Host/HostError.h"
#include "Host/HostInput.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

namespace {

// Exists until the process ends, because threads that did not end in time may still use it.
struct Threads {
    // Recursive, because ExeThreadShutdown holds it while it calls Report, which locks it again.
    std::recursive_mutex lock;          // also held while the threads are reported
    std::vector<ExeThreadRecord*> list;

    // Guards the two handles below. It is separate from `lock` because ExeThreadShutdown holds it
    // while waiting for the watchdog, which may need `lock` to finish a report.
    std::mutex watchdogLock;
    HostWaitable* watchdog = nullptr;
    HostWaitable* watchdogWake = nullptr;
    std::atomic<u32> watchdogMode{0};
    std::atomic<bool> isWatchdogStopping{false};

    void Report() {
        const std::lock_guard guard(lock);
        EdDeadlockReport(list);
    }
};

Threads& GetThreads() {
    static Threads* const threads = new Threads;
    return *threads;
}

u32 RunNamedThread(void* argument) {
    // The destructor also runs if the procedure calls HostThreadExit.
    struct Running {
        std::unique_ptr<ExeThreadRecord> record;
        ~Running() {
            {
                // The record is freed only after this destructor's body, so a report never meets a
                // deleted one in the list.
                const std::lock_guard guard(GetThreads().lock);
                std::erase(GetThreads().list, record.get());
            }
            ExeIoChangeCounter(ExeIoThreadsRunning, -1);
        }
    } running{std::unique_ptr<ExeThreadRecord>(static_cast<ExeThreadRecord*>(argument))};
    return running.record->proc(*running.record);
}

// Returns true while Ctrl, Alt, Shift, D and L are pressed together.
bool IsKeyChordDown() {
    constexpr u32 shift = 0x10, control = 0x11, alt = 0x12;
    for (const u32 key : {u32('D'), u32('L'), alt, shift, control}) {
        if (!HostKeyIsDown(key))
            return false;
    }
    return true;
}

// Reports all threads when the player holds the keys of IsKeyChordDown, for example because the program hangs.
u32 RunWatchdog(void*) {
    Threads& threads = GetThreads();
    for (;;) {
        // The keys are only sampled after each wait, so they may have to be held for up to 5 s.
        HostWait(&threads.watchdogWake, 1, 5000);
        if (threads.isWatchdogStopping)
            return 0;
        if ((threads.watchdogMode & ExeWatchdogKeyChord) && IsKeyChordDown())
            threads.Report();
    }
}

} // namespace

HostWaitable* ExeThreadCreate(ExeThreadProc proc, void* parameter, const char16_t* name) {
    ASSERT(proc && name);
    ExeIoShutdownAtExit();
    auto record = std::make_unique<ExeThreadRecord>(ExeThreadRecord{proc, nullptr, parameter, {}});
    StrCopyW(record->name, name, std::size(record->name));
    HostWaitable* const handle = HostThreadCreate(RunNamedThread, record.get(), name);
    // The thread isn't started yet, so its procedure always finds the handle in the record.
    record->handle = handle;
    if (!handle) {
        LogPrintf(LOG_ERROR, "%s (%u)", __FILE_NAME__, HostErrorGet());
        FATAL("A thread could not be started");
    }
    ExeIoChangeCounter(ExeIoThreadsStarted, 1);
    ExeIoChangeCounter(ExeIoThreadsRunning, 1);
    {
        // Must come before HostThreadStart. A short thread could otherwise look for its record
        // before it is listed, and the entry added afterwards would point to freed memory.
        const std::lock_guard guard(GetThreads().lock);
        GetThreads().list.push_back(record.release());      // RunNamedThread deletes it
    }
    HostThreadStart(handle);
    return handle;
}

void ExeThreadEnum(void (*visit)(std::span<ExeThreadRecord* const> threads)) {
    const std::lock_guard guard(GetThreads().lock);
    // The callback must not create a thread: the recursive lock would let it, and push_back could
    // move the array that the span points to.
    visit(GetThreads().list);
}

void ExeWatchdogStart(u32 modesToAdd, u32 modesToRemove) {
    Threads& threads = GetThreads();
    // A running watchdog sees the new mode after its current wait. Removing the last bit stops the
    // reports but not the thread.
    threads.watchdogMode |= modesToAdd;
    threads.watchdogMode &= ~modesToRemove;
    const std::lock_guard guard(threads.watchdogLock);
    const bool mustStart = modesToAdd && !threads.watchdog;
    if (!mustStart)
        return;
    ExeIoShutdownAtExit();
    threads.isWatchdogStopping = false;
    threads.watchdogWake = HostEventCreate(false, false);
    ASSERT(threads.watchdogWake);
    // The watchdog isn't a named thread, so it doesn't appear in its own reports.
    threads.watchdog = HostThreadCreate(RunWatchdog, nullptr, u"Watchdog");
    ASSERT(threads.watchdog);
    HostThreadStart(threads.watchdog);
}

void ExeThreadShutdown(u32 watchdogTimeoutMs) {
    Threads& threads = GetThreads();
    {
        const std::lock_guard guard(threads.watchdogLock);
        if (threads.watchdog) {
            // Set before the event, or the woken thread could miss it and wait another 5 s.
            threads.isWatchdogStopping = true;
            HostEventSet(threads.watchdogWake);
            HostWait(&threads.watchdog, 1, watchdogTimeoutMs);
            HostWaitableClose(threads.watchdog);
            HostWaitableClose(threads.watchdogWake);
            threads.watchdog = threads.watchdogWake = nullptr;
        }
    }
    constexpr u32 timeoutForThreadsMs = 10'000, stepMs = 10;
    // Up to 1000 sleeps of 10 ms, without holding `lock`, which ending threads need to leave the
    // list.
    for (u32 waitedMs = 0; waitedMs < timeoutForThreadsMs && ExeIoGetCounter(ExeIoThreadsRunning); waitedMs += stepMs)
        ExeSleep(stepMs);
    const std::lock_guard guard(threads.lock);
    if (!threads.list.empty()) {
        LogPrintf(LOG_ERROR, "Deadlock on shutdown");
        threads.Report();
    }
}
