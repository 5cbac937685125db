/*
 * Times a round trip between two threads: the caller requests, a partner thread replies, and the
 * next round starts only after the reply. Each partner owns its thread from construction to
 * destruction, so RunRounds can be called repeatedly in between.
 */
#include "Bench/Compare.h"
#include "Host/HostThread.h"

#include <condition_variable>
#include <mutex>
#include <thread>

// Wakes another thread and waits for its reply, as posted jobs and notifications do. Events are compared with a
// condition variable.

namespace {

constexpr u32 ROUNDS = 1000;

class EventPartner {
public:
    EventPartner() {
        m_thread =
            HostThreadCreate([](void* self) { return static_cast<EventPartner*>(self)->Reply(); }, this, u"Bench");
        HostThreadStart(m_thread);
    }
    ~EventPartner() {
        // The thread reads the flag only after a request wakes it, so the flag has to be set
        // first. The objects are closed last because the thread uses both events until it ends.
        m_shouldStop = true;
        HostEventSet(m_request);
        HostWait(&m_thread, 1, HostForever);
        for (HostWaitable* object : {m_thread, m_request, m_reply})
            HostWaitableClose(object);
    }
    void RunRounds() {
        for (u32 i = 0; i < ROUNDS; ++i) {
            HostEventSet(m_request);
            HostWait(&m_reply, 1, HostForever);
        }
    }

private:
    u32 Reply() {
        for (;;) {
            HostWait(&m_request, 1, HostForever);
            if (m_shouldStop)
                return 0;
            HostEventSet(m_reply);
        }
    }

    HostWaitable* m_request = HostEventCreate(false, false);
    HostWaitable* m_reply = HostEventCreate(false, false);
    HostWaitable* m_thread;
    std::atomic<bool> m_shouldStop{false};
};

class ConditionPartner {
public:
    ~ConditionPartner() {
        SetState(Stopped);
        m_thread.join();
    }
    void RunRounds() {
        for (u32 i = 0; i < ROUNDS; ++i) {
            SetState(Requested);
            std::unique_lock guard(m_lock);
            // The condition is tested under the lock before sleeping, so a reply that comes before
            // this wait isn't missed.
            m_changed.wait(guard, [&] { return m_state == Replied; });
        }
    }

private:
    enum State { Replied, Requested, Stopped };

    void SetState(State state) {
        {
            const std::lock_guard guard(m_lock);
            m_state = state;
        }
        // The caller isn't waiting itself, so only the other thread can be. Notifying after the
        // unlock lets it take the lock at once.
        m_changed.notify_one();
    }
    void Reply() {
        for (;;) {
            {
                std::unique_lock guard(m_lock);
                m_changed.wait(guard, [&] { return m_state != Replied; });
                if (m_state == Stopped)
                    return;
            }
            SetState(Replied);
        }
    }

    std::mutex m_lock;
    std::condition_variable m_changed;
    State m_state = Replied;
    // Declared last, since the thread uses the three members above as soon as it starts.
    std::thread m_thread{[this] { Reply(); }};
};

void ThreadWakeUp(benchmark::State& state) {
    EventPartner events;
    ConditionPartner conditions;
    BenchCompare(state, [&] { events.RunRounds(); }, [&] { conditions.RunRounds(); });
}
BENCHMARK(ThreadWakeUp)->UseManualTime();

} // namespace
