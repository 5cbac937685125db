#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/PriQ.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <vector>

class ExeTimer {
public:
    ExeTimerProc proc;
    void* parameter;
    PropTable* table;
    u32 dueMs;
    bool hasWarned = false;
    CPriQNode queueNode;
    TLink releasedLink;
};

// True on worker threads, except during poll callbacks. Such a thread must not wait for a timer procedure, because the
// procedure may itself be waiting for a worker.
static constinit thread_local bool s_mustNotWait = false;

static bool IsDueBefore(const ExeTimer& a, const ExeTimer& b) {
    return TimeBefore(a.dueMs, b.dueMs);
}

namespace {

struct Timers {
    std::mutex lock;
    std::condition_variable procReturned;
    TPriQ<ExeTimer, &ExeTimer::queueNode, IsDueBefore> queue;
    TList<ExeTimer, &ExeTimer::releasedLink> released;      // deleted by the timer thread, which may be calling them
    ExeTimerProc runningProc = nullptr;
    bool isStopping = false;
    HostWaitable* thread = nullptr;
    HostWaitable* wake = nullptr;
    std::atomic<u32> threadId{0};

    void Schedule(ExeTimer* timer, s32 delayMs, bool onlyEarlier);
    void Call(std::unique_lock<std::mutex>& guard, ExeTimer* timer);
    u32 CallDueTimers();
    void Run();
};

struct Polls {
    std::mutex lock;
    std::vector<ExePollProc> procs;
};

// Timers and Polls exist until the process ends, because threads that did not end in time may still use them.
Timers& GetTimers() {
    static Timers* const timers = new Timers;
    return *timers;
}

Polls& GetPolls() {
    static Polls* const polls = new Polls;
    return *polls;
}

// Sets the time of a timer. With `onlyEarlier`, a queued timer is never postponed.
void Timers::Schedule(ExeTimer* timer, s32 delayMs, bool onlyEarlier) {
    constexpr s32 defaultDelayMs = 120'000;
    if (delayMs < 0) {
        if (!timer->hasWarned)
            LogPrintf(LOG_ERROR, "ExeTimer: negative sleep from %p", reinterpret_cast<const void*>(timer->proc));
        timer->hasWarned = true;
        delayMs = defaultDelayMs;
    }
    const u32 dueMs = ExeTimeGetMs() + u32(delayMs);
    if (!timer->queueNode.IsQueued()) {
        timer->dueMs = dueMs;
        queue.Push(timer);
    } else if (!onlyEarlier || TimeBefore(dueMs, timer->dueMs)) {
        timer->dueMs = dueMs;
        queue.Update(timer);
    }
}

// Calls a timer's procedure without the lock, and schedules the next call.
void Timers::Call(std::unique_lock<std::mutex>& guard, ExeTimer* timer) {
    runningProc = timer->proc;
    guard.unlock();
    PropSetThreadTable(timer->table);
    const s32 delayMs = timer->proc(timer->parameter);
    PropSetThreadTable(nullptr);
    guard.lock();
    runningProc = nullptr;
    procReturned.notify_all();
    // The procedure may have set an earlier time itself. It may also have destroyed the timer, but the object stays
    // valid until CallDueTimers deletes it.
    if (delayMs != ExeTimerNever)
        Schedule(timer, delayMs, true);
}

// Calls the timers that are due. Returns the milliseconds until the next one.
u32 Timers::CallDueTimers() {
    std::unique_lock guard(lock);
    for (;;) {
        released.DeleteAll();
        ExeTimer* first = queue.Top();
        if (!first || isStopping)
            return HostForever;
        const s32 remainingMs = s32(first->dueMs - ExeTimeGetMs());
        if (remainingMs > 0)
            return u32(remainingMs);
        queue.Pop();
        Call(guard, first);
    }
}

void Timers::Run() {
    threadId = HostThreadId();
    for (;;) {
        const u32 remainingMs = CallDueTimers();
        {
            const std::lock_guard guard(lock);
            if (isStopping)
                return;
        }
        HostWait(&wake, 1, remainingMs);
    }
}

} // namespace

void ExeTimerCreate(ExeTimer*& out, ExeTimerProc proc, s32 delayMs, void* parameter, PropTable* table) {
    ASSERT(proc);
    auto* timer = new ExeTimer{proc, parameter, table, ExeTimeGetMs() + u32(delayMs)};
    out = timer;
    Timers& timers = GetTimers();
    ExeIoShutdownAtExit();
    const std::lock_guard guard(timers.lock);
    // The first timer starts the thread.
    if (!timers.thread && !timers.isStopping) {
        timers.wake = HostEventCreate(false, false);
        ASSERT(timers.wake);
        timers.thread = ExeThreadCreate([](ExeThreadRecord&) -> u32 {
            GetTimers().Run();
            return 0;
        }, nullptr, u"ExeTimer");
    }
    if (delayMs == ExeTimerNever)
        return;
    timers.queue.Push(timer);
    if (timers.queue.Top() == timer && timers.wake)
        HostEventSet(timers.wake);                    // the thread is waiting for a later one
}

void ExeTimerSetTime(ExeTimer* timer, s32 delayMs, u32 flags) {
    ASSERT(timer);
    Timers& timers = GetTimers();
    const std::lock_guard guard(timers.lock);
    const bool onlyEarlier = flags & ExeTimerOnlyEarlier;
    if (delayMs == ExeTimerNever) {
        if (!onlyEarlier)
            timer->queueNode.Leave();
        return;
    }
    timers.Schedule(timer, delayMs, onlyEarlier);
    if (timers.queue.Top() == timer && timers.wake)
        HostEventSet(timers.wake);
}

void ExeTimerDestroy(ExeTimer* timer, u32 flags) {
    ASSERT(timer);
    Timers& timers = GetTimers();
    const ExeTimerProc proc = timer->proc;
    std::unique_lock guard(timers.lock);
    ASSERT(!timer->releasedLink.IsLinked());
    timers.released.AddTail(timer);                   // the timer thread deletes it before it looks for due timers
    if (!(flags & ExeTimerWait))
        return;
    if (s_mustNotWait)
        FATAL("AssertCanWait");                       // a worker must not wait for a timer
    // This also waits for other timers with the same procedure, as ExeTimerWait promises.
    if (HostThreadId() != timers.threadId)            // a timer procedure can't wait for itself
        timers.procReturned.wait(guard, [&] { return timers.runningProc != proc; });
}

void ExeTimerShutdown(u32 timeoutMs) {
    Timers& timers = GetTimers();
    {
        const std::lock_guard guard(timers.lock);
        timers.isStopping = true;
        if (timers.wake)
            HostEventSet(timers.wake);
    }
    if (timers.thread)
        HostWait(&timers.thread, 1, timeoutMs);
    HostWaitableClose(timers.thread);
    const std::lock_guard guard(timers.lock);
    timers.thread = nullptr;
    timers.released.DeleteAll();
    ASSERT(timers.queue.IsEmpty());
    const std::lock_guard pollsGuard(GetPolls().lock);
    ASSERT(GetPolls().procs.empty());
}

void ExePollAdd(ExePollProc proc) {
    ASSERT(proc);
    ExeIoStart();
    {
        const std::lock_guard guard(GetPolls().lock);
        GetPolls().procs.push_back(proc);
    }
    ExePollWake();
}

void ExePollRemove(ExePollProc proc) {
    const std::lock_guard guard(GetPolls().lock);
    std::vector<ExePollProc>& procs = GetPolls().procs;
    const auto found = std::find(procs.begin(), procs.end(), proc);
    if (found == procs.end())
        return;
    *found = procs.back();
    procs.pop_back();
}

u32 ExePollRun(u32 nowMs, u32 worker) {
    PropSetThreadTable(nullptr);
    // Copy the list, because a callback may add and remove others.
    static thread_local std::vector<ExePollProc> procs;
    {
        const std::lock_guard guard(GetPolls().lock);
        procs = GetPolls().procs;
    }
    s_mustNotWait = false;                  // poll callbacks are the only code on a worker that may wait for a timer
    u32 minDelayMs = ExePollIdle;
    for (const ExePollProc proc : procs)
        minDelayMs = std::min(minDelayMs, proc(nowMs, worker));
    s_mustNotWait = true;
    PropSetThreadTable(nullptr);
    return minDelayMs;
}
