#include "Base/Platform/W9xThread.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/ExeTimer.h"
#include "Engine/Frame/Evt.h"
#include "Host/HostMain.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <unordered_map>

// Two workers call the poll callbacks and run the queued jobs. Only one of them polls at a time. While the callbacks
// ask to be called again immediately, the polling worker does nothing else, and the other one runs the jobs.
struct W9xPool {
    static constexpr u32 WORKER_COUNT = 2;
    enum class State { Idle, Running, Stopped };

    std::mutex lock;                            // guards everything below except the events and the atomic variables
    std::condition_variable jobDone;
    // The jobs of each owner. If the owner is in `ready`, the first one waits for a worker. Otherwise it is running.
    std::unordered_map<const void*, TList<ExeJob, &ExeJob::link>> jobs;
    std::deque<const void*> ready;
    u32 lastKey = 0;
    State state = State::Idle;
    HostWaitable* workers[WORKER_COUNT] = {};

    HostWaitable* stop = HostEventCreate(true, false);
    HostWaitable* work = HostEventCreate(false, false);
    HostWaitable* quit = HostEventCreate(true, false);
    std::atomic<bool> hasPoller{false};
    std::atomic<u32> wakeCount{0};              // calls of ExePollWake

    W9xPool() { ASSERT(stop && work && quit); }

    u32 AddJob(ExeJob* job) {
        const std::lock_guard guard(lock);
        ASSERT(state != State::Stopped);
        if (++lastKey == 0)
            lastKey = 1;
        job->m_key = lastKey;
        auto& queue = jobs[job->m_owner];
        if (queue.IsEmpty())                    // otherwise FinishJob adds the owner: its jobs run one after the other
            ready.push_back(job->m_owner);
        queue.AddTail(job);
        return lastKey;
    }

    // Returns null if there is no job. Sets `hasMore` if another job is ready for the other worker.
    ExeJob* TakeJob(bool& hasMore) {
        const std::lock_guard guard(lock);
        ExeJob* job = nullptr;
        if (!ready.empty()) {
            job = jobs[ready.front()].Head();
            ready.pop_front();
        }
        hasMore = !ready.empty();
        return job;
    }

    // Deletes a job that has run, and lets the next one of its owner run.
    void FinishJob(ExeJob* job) {
        const std::lock_guard guard(lock);
        const void* owner = job->m_owner;
        delete job;
        if (jobs[owner].IsEmpty())
            jobs.erase(owner);
        else
            ready.push_back(owner);
        jobDone.notify_all();
    }

    bool HasJob(u32 key) const {
        for (const auto& [owner, queue] : jobs) {
            for (const ExeJob& job : queue) {
                if (job.m_key == key)
                    return true;
            }
        }
        return false;
    }

    bool HasReadyJob() {
        const std::lock_guard guard(lock);
        return !ready.empty();
    }

    bool TryBecomePoller() { return !hasPoller.exchange(true); }        // false: the other worker is the poller
    u32  Poll(ExeClock& clock, u32 worker, bool isPoller);
    bool RunNextJob(u32 pollDelayMs);
    void RunWorker(u32 worker);
};

// Lives as long as the process: threads that did not end in time may still use it.
static W9xPool& Pool() {
    static W9xPool* const pool = new W9xPool;
    return *pool;
}

// Runs the next job. Returns false if there is none. `pollDelayMs` is the time until this worker has to call the poll
// callbacks again, or ExePollIdle.
bool W9xPool::RunNextJob(u32 pollDelayMs) {
    bool hasMore;
    ExeJob* job = TakeJob(hasMore);
    if (!job)
        return false;
    // While this worker runs the job, the other one takes care of the next jobs and the callbacks.
    if (hasMore || pollDelayMs != ExePollIdle)
        HostEventSet(work);
    job->Run();
    FinishJob(job);
    return true;
}

// Calls the poll callbacks, unless the other worker is the poller. Returns the milliseconds until this worker has to
// call them again, or ExePollIdle. If the result is 0, this worker stays the poller, and must set `isPoller` in the
// next call.
//
// If ExePollWake is called while the callbacks run, they may not notice it, and the other worker can't poll at that
// time. So this worker then calls them again.
u32 W9xPool::Poll(ExeClock& clock, u32 worker, bool isPoller) {
    while (isPoller || TryBecomePoller()) {
        const u32 previousWakeCount = wakeCount;
        const u32 delayMs = ExePollRun(ExeClockRead(clock), worker);
        const bool staysPoller = delayMs == 0;
        if (staysPoller) {
            // This worker may have been woken for a job, but has to poll from now on. Wake the other one instead.
            if (!isPoller && HasReadyJob())
                HostEventSet(work);
            return 0;
        }
        isPoller = false;
        hasPoller = false;                      // the other worker can take the role now
        const bool mayHaveMissedWake = wakeCount != previousWakeCount;
        if (!mayHaveMissedWake)
            return delayMs;
    }
    return ExePollIdle;
}

// The main function of a worker. The worker that stays the poller does nothing but call the poll callbacks, without a
// pause. Otherwise, a worker runs jobs, and calls the callbacks when they are due.
void W9xPool::RunWorker(u32 worker) {
    static_assert(ExePollIdle == HostForever, "the result of Poll is used as a timeout");
    ExeClock clock;
    ExeClockInit(clock);
    bool isPoller = false;
    for (;;) {
        const u32 pollDelayMs = Poll(clock, worker, isPoller);
        isPoller = pollDelayMs == 0;
        bool hasRunJob = false;
        if (!isPoller)
            hasRunJob = RunNextJob(pollDelayMs);

        const bool hasMoreToDo = isPoller || hasRunJob;
        HostWaitable* const signals[] = {stop, work};
        constexpr u32 stopIndex = 0;
        u32 signalled;
        if (hasMoreToDo)
            signalled = HostWait(signals, 1, 0);            // only check whether to stop
        else
            signalled = HostWait(signals, 2, pollDelayMs);
        if (signalled == stopIndex)
            break;
    }
    if (isPoller)
        hasPoller = false;
}

void W9xThreadStartPool() {
    W9xPool& pool = Pool();
    {
        const std::lock_guard guard(pool.lock);
        if (pool.state != W9xPool::State::Idle)
            return;
        pool.state = W9xPool::State::Running;
    }
    // The workers are numbered from 1, because the event scheduler uses 0 for "no worker".
    for (uintptr_t i = 0; i < W9xPool::WORKER_COUNT; ++i) {
        pool.workers[i] = ExeThreadCreate([](ExeThreadRecord& thread) -> u32 {
            Pool().RunWorker(u32(reinterpret_cast<uintptr_t>(thread.parameter)));
            return 0;
        }, reinterpret_cast<void*>(i + 1), u"W9xWorker");
    }
}

void W9xThreadStop(u32 timeoutMs) {
    W9xPool& pool = Pool();
    {
        std::unique_lock guard(pool.lock);
        pool.jobDone.wait(guard, [&] { return pool.jobs.empty(); });
        pool.state = W9xPool::State::Stopped;
    }
    HostEventSet(pool.stop);
    for (u32 i = W9xPool::WORKER_COUNT; i-- > 0;) {
        if (pool.workers[i])
            HostWait(&pool.workers[i], 1, timeoutMs);
        HostWaitableClose(pool.workers[i]);
        pool.workers[i] = nullptr;
    }
}

u32 ExeQueueJob(ExeJob* job) {
    const u32 key = Pool().AddJob(job);
    HostEventSet(Pool().work);
    return key;
}

bool ExeWaitJob(u32 key, u32 timeoutMs) {
    W9xPool& pool = Pool();
    std::unique_lock guard(pool.lock);
    const auto isDone = [&] { return !pool.HasJob(key); };
    if (timeoutMs != HostForever)
        return pool.jobDone.wait_for(guard, std::chrono::milliseconds(timeoutMs), isDone);
    pool.jobDone.wait(guard, isDone);
    return true;
}

void ExePollWake() {
    ++Pool().wakeCount;
    HostEventSet(Pool().work);
}

void ExeQuit() {
    HostEventSet(Pool().quit);
}

void ExeRun() {
    W9xPool& pool = Pool();
    {
        const std::lock_guard guard(pool.lock);
        if (pool.state == W9xPool::State::Idle)
            return;                             // no thread is running that could call ExeQuit
    }
    HostEventSet(pool.work);                    // makes a worker call the poll callbacks
    HostWaitable* const signals[] = {pool.quit, HostInterrupt()};
    constexpr u32 interruptIndex = 1;
    while (HostWait(signals, 2, HostForever) == interruptIndex)
        EvtRequestQuit();
}

void ExeSleep(u32 ms) {
    HostSleep(ms);
}
