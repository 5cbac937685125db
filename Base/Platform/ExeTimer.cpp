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
    CPriQNode queue;
    TLink released;
};

// Set on a worker while it is not in a poll pass: a timer procedure that it would wait for may in turn wait for the
// pool's jobs.
static constinit thread_local bool s_mayNotWait = false;

static bool IsDueBefore(const ExeTimer& a, const ExeTimer& b) {
    return TimeBefore(a.dueMs, b.dueMs);
}

namespace {

struct Timers {
    std::mutex lock;
    std::condition_variable called;             // a procedure has returned
    TPriQ<ExeTimer, &ExeTimer::queue, IsDueBefore> queue;
    TList<ExeTimer, &ExeTimer::released> released;      // freed by the timer thread, which may be calling one of them
    ExeTimerProc calling = nullptr;
    bool ends = false;
    HostWaitable* thread = nullptr;
    HostWaitable* wake = nullptr;
    std::atomic<u32> threadId{0};

    void Schedule(ExeTimer* timer, s32 delayMs, bool onlyEarlier);
    void Call(std::unique_lock<std::mutex>& locked, ExeTimer* timer);
    u32 RunDue();
    void Run();
};

struct Polls {
    std::mutex lock;
    std::vector<ExePollProc> procs;
};

// Both live as long as the process: threads that did not end in time may still use them.
Timers& GetTimers() {
    static Timers* const timers = new Timers;
    return *timers;
}

Polls& GetPolls() {
    static Polls* const polls = new Polls;
    return *polls;
}

void Timers::Schedule(ExeTimer* timer, s32 delayMs, bool onlyEarlier) {
    constexpr s32 insteadOfNegative = 120'000;
    if (delayMs < 0) {
        if (!timer->hasWarned)
            LogPrintf(LOG_ERROR, "ExeTimer: negative sleep from %p", reinterpret_cast<const void*>(timer->proc));
        timer->hasWarned = true;
        delayMs = insteadOfNegative;
    }
    const u32 dueMs = ExeTimeGetMs() + u32(delayMs);
    if (!timer->queue.IsQueued()) {
        timer->dueMs = dueMs;
        queue.Push(timer);
    } else if (!onlyEarlier || TimeBefore(dueMs, timer->dueMs)) {
        timer->dueMs = dueMs;
        queue.Update(timer);
    }
}

void Timers::Call(std::unique_lock<std::mutex>& locked, ExeTimer* timer) {
    calling = timer->proc;
    locked.unlock();
    PropSetThreadTable(timer->table);
    const s32 delayMs = timer->proc(timer->parameter);
    PropSetThreadTable(nullptr);
    locked.lock();
    calling = nullptr;
    called.notify_all();
    // The procedure may have set an earlier time itself.
    if (delayMs != ExeTimerNever)
        Schedule(timer, delayMs, true);
}

// The milliseconds until the next timer is due.
u32 Timers::RunDue() {
    std::unique_lock locked(lock);
    for (;;) {
        released.DeleteAll();
        ExeTimer* first = queue.Top();
        if (!first || ends)
            return HostForever;
        const s32 leftMs = s32(first->dueMs - ExeTimeGetMs());
        if (leftMs > 0)
            return u32(leftMs);
        queue.Pop();
        Call(locked, first);
    }
}

void Timers::Run() {
    threadId = HostThreadId();
    for (;;) {
        const u32 leftMs = RunDue();
        {
            const std::lock_guard locked(lock);
            if (ends)
                return;
        }
        HostWait(&wake, 1, leftMs);
    }
}

} // namespace

void ExeTimerCreate(ExeTimer*& out, ExeTimerProc proc, s32 delayMs, void* parameter, PropTable* table) {
    ASSERT(proc);
    auto* timer = out = new ExeTimer{proc, parameter, table, ExeTimeGetMs() + u32(delayMs)};
    Timers& timers = GetTimers();
    ExeIoShutdownAtExit();
    const std::lock_guard locked(timers.lock);
    if (!timers.thread && !timers.ends) {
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
        HostEventSet(timers.wake);
}

void ExeTimerSetTime(ExeTimer* timer, s32 delayMs, u32 flags) {
    ASSERT(timer);
    Timers& timers = GetTimers();
    const std::lock_guard locked(timers.lock);
    const bool onlyEarlier = flags & ExeTimerOnlyEarlier;
    if (delayMs == ExeTimerNever) {
        if (!onlyEarlier)
            timer->queue.Leave();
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
    std::unique_lock locked(timers.lock);
    ASSERT(!timer->released.IsLinked());
    timers.released.AddTail(timer);
    if (!(flags & ExeTimerWait))
        return;
    if (s_mayNotWait)
        FATAL("AssertCanWait");
    if (HostThreadId() != timers.threadId)      // a procedure can't wait for its own end
        timers.called.wait(locked, [&] { return timers.calling != proc; });
}

void ExeTimerShutdown(u32 timeoutMs) {
    Timers& timers = GetTimers();
    {
        const std::lock_guard locked(timers.lock);
        timers.ends = true;
        if (timers.wake)
            HostEventSet(timers.wake);
    }
    if (timers.thread)
        HostWait(&timers.thread, 1, timeoutMs);
    HostWaitableClose(timers.thread);
    const std::lock_guard locked(timers.lock);
    timers.thread = nullptr;
    timers.released.DeleteAll();
    ASSERT(timers.queue.IsEmpty());
    const std::lock_guard pollsLocked(GetPolls().lock);
    ASSERT(GetPolls().procs.empty());
}

void ExePollAdd(ExePollProc proc) {
    ASSERT(proc);
    ExeIoStart();
    {
        const std::lock_guard locked(GetPolls().lock);
        GetPolls().procs.push_back(proc);
    }
    ExePollWake();
}

void ExePollRemove(ExePollProc proc) {
    const std::lock_guard locked(GetPolls().lock);
    std::vector<ExePollProc>& procs = GetPolls().procs;
    const auto found = std::find(procs.begin(), procs.end(), proc);
    if (found == procs.end())
        return;
    *found = procs.back();
    procs.pop_back();
}

u32 ExePollRun(u32 nowMs, u32 worker) {
    PropSetThreadTable(nullptr);
    // A copy, so that a procedure may add and remove others.
    static thread_local std::vector<ExePollProc> procs;
    {
        const std::lock_guard locked(GetPolls().lock);
        procs = GetPolls().procs;
    }
    s_mayNotWait = false;
    u32 smallest = ExePollIdle;
    for (const ExePollProc proc : procs)
        smallest = std::min(smallest, proc(nowMs, worker));
    s_mayNotWait = true;
    PropSetThreadTable(nullptr);
    return smallest;
}
