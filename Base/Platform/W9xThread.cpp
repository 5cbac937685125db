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

// Two workers share the poll callbacks and the queued jobs. One of them at a time polls; while the callbacks keep
// asking to be called again at once it does nothing else, and the jobs are the other one's.
struct W9xPool {
    static constexpr u32 WORKER_COUNT = 2;
    enum class State { Idle, Running, Stopped };

    std::mutex lock;                            // of everything below but the events and the poller's role
    std::condition_variable jobDone;
    // Every owner's jobs. The first one runs, unless the owner is ready: then any worker may take it.
    std::unordered_map<const void*, TList<ExeJob, &ExeJob::link>> jobs;
    std::deque<const void*> ready;
    u32 lastKey = 0;
    State state = State::Idle;
    HostWaitable* workers[WORKER_COUNT] = {};

    HostWaitable* stop = HostEventCreate(true, false);
    HostWaitable* work = HostEventCreate(false, false);
    HostWaitable* quit = HostEventCreate(true, false);
    std::atomic<bool> hasPoller{false};
    std::atomic<u32> wakes{0};                  // of the callbacks

    W9xPool() { ASSERT(stop && work && quit); }

    u32 Add(ExeJob* job) {
        const std::lock_guard locked(lock);
        ASSERT(state != State::Stopped);
        if (++lastKey == 0)
            lastKey = 1;
        job->m_key = lastKey;
        auto& queue = jobs[job->m_owner];
        if (queue.IsEmpty())
            ready.push_back(job->m_owner);
        queue.AddTail(job);
        return lastKey;
    }

    // hasMore tells whether the other worker can take one, too.
    ExeJob* Take(bool& hasMore) {
        const std::lock_guard locked(lock);
        ExeJob* job = nullptr;
        if (!ready.empty()) {
            job = jobs[ready.front()].Head();
            ready.pop_front();
        }
        hasMore = !ready.empty();
        return job;
    }

    void Finish(ExeJob* job) {
        const std::lock_guard locked(lock);
        const void* owner = job->m_owner;
        delete job;
        if (jobs[owner].IsEmpty())
            jobs.erase(owner);
        else
            ready.push_back(owner);
        jobDone.notify_all();
    }

    bool Has(u32 key) const {
        for (const auto& [owner, queue] : jobs) {
            for (const ExeJob& job : queue) {
                if (job.m_key == key)
                    return true;
            }
        }
        return false;
    }

    bool HasReady() {
        const std::lock_guard locked(lock);
        return !ready.empty();
    }

    void Work(u32 worker);
};

// Lives as long as the process: threads that did not end in time may still use it.
static W9xPool& Pool() {
    static W9xPool* const pool = new W9xPool;
    return *pool;
}

void W9xPool::Work(u32 worker) {
    ExeClock clock;
    ExeClockInit(clock);
    bool isPoller = false;
    for (;;) {
        u32 timeoutMs = HostForever;
        const bool wasPoller = isPoller;
        if (!isPoller)
            isPoller = !hasPoller.exchange(true);
        if (isPoller) {
            const u32 wakesBefore = wakes;
            timeoutMs = ExePollRun(ExeClockRead(clock), worker);
            if (timeoutMs) {
                isPoller = false;
                hasPoller = false;
                // A wake during the pass may have come too late for it, and the other worker could not poll then.
                if (wakes != wakesBefore)
                    continue;
            } else if (!wasPoller && HasReady()) {
                HostEventSet(work);             // this worker may have been woken for the job that it now leaves
            }
        }
        if (!isPoller) {
            bool hasMore;
            if (ExeJob* job = Take(hasMore)) {
                if (hasMore || timeoutMs != ExePollIdle)
                    HostEventSet(work);         // the other one goes on with the jobs and the callbacks meanwhile
                job->Run();
                Finish(job);
                timeoutMs = 0;
            }
        }
        HostWaitable* const signals[] = {stop, work};
        if (HostWait(signals, timeoutMs ? 2 : 1, timeoutMs) == 0)
            break;
    }
    if (isPoller)
        hasPoller = false;
}

void W9xThreadStart() {
    W9xPool& pool = Pool();
    {
        const std::lock_guard locked(pool.lock);
        if (pool.state != W9xPool::State::Idle)
            return;
        pool.state = W9xPool::State::Running;
    }
    for (uintptr_t i = 0; i < W9xPool::WORKER_COUNT; ++i) {
        pool.workers[i] = ExeThreadCreate([](ExeThreadRecord& thread) -> u32 {
            Pool().Work(u32(reinterpret_cast<uintptr_t>(thread.parameter)));
            return 0;
        }, reinterpret_cast<void*>(i + 1), u"W9xWorker");
    }
}

void W9xThreadStop(u32 timeoutMs) {
    W9xPool& pool = Pool();
    {
        std::unique_lock locked(pool.lock);
        pool.jobDone.wait(locked, [&] { return pool.jobs.empty(); });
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
    const u32 key = Pool().Add(job);
    HostEventSet(Pool().work);
    return key;
}

bool ExeWaitJob(u32 key, u32 timeoutMs) {
    W9xPool& pool = Pool();
    std::unique_lock locked(pool.lock);
    const auto isDone = [&] { return !pool.Has(key); };
    if (timeoutMs != HostForever)
        return pool.jobDone.wait_for(locked, std::chrono::milliseconds(timeoutMs), isDone);
    pool.jobDone.wait(locked, isDone);
    return true;
}

void ExePollWake() {
    ++Pool().wakes;
    HostEventSet(Pool().work);
}

void ExeQuit() {
    HostEventSet(Pool().quit);
}

void ExeRun() {
    W9xPool& pool = Pool();
    {
        const std::lock_guard locked(pool.lock);
        if (pool.state == W9xPool::State::Idle)
            return;                             // nothing runs that could ever ask for the quit
    }
    HostEventSet(pool.work);
    HostWaitable* const signals[] = {pool.quit, HostInterrupt()};
    while (HostWait(signals, 2, HostForever) == 1)
        EvtRequestQuit();
}

void ExeSleep(u32 ms) {
    HostSleep(ms);
}
