#include "Bench/Compare.h"
#include "Host/HostThread.h"

#include <condition_variable>
#include <mutex>
#include <thread>

// An event handed to another thread and one handed back: the wake-up that every posted job and notification pays for.

namespace {

constexpr u32 ROUNDS = 1000;

class EventPartner {
public:
    EventPartner() {
        m_thread =
            HostThreadCreate([](void* self) { return static_cast<EventPartner*>(self)->Answer(); }, this, u"Bench");
        HostThreadStart(m_thread);
    }
    ~EventPartner() {
        m_ends = true;
        HostEventSet(m_go);
        HostWait(&m_thread, 1, HostForever);
        for (HostWaitable* object : {m_thread, m_go, m_back})
            HostWaitableClose(object);
    }
    void Play() {
        for (u32 i = 0; i < ROUNDS; ++i) {
            HostEventSet(m_go);
            HostWait(&m_back, 1, HostForever);
        }
    }

private:
    u32 Answer() {
        for (;;) {
            HostWait(&m_go, 1, HostForever);
            if (m_ends)
                return 0;
            HostEventSet(m_back);
        }
    }

    HostWaitable* m_go = HostEventCreate(false, false);
    HostWaitable* m_back = HostEventCreate(false, false);
    HostWaitable* m_thread;
    std::atomic<bool> m_ends{false};
};

class ConditionPartner {
public:
    ~ConditionPartner() {
        Turn(Ends);
        m_thread.join();
    }
    void Play() {
        for (u32 i = 0; i < ROUNDS; ++i) {
            Turn(Go);
            std::unique_lock guard(m_lock);
            m_changed.wait(guard, [&] { return m_turn == Back; });
        }
    }

private:
    enum State { Back, Go, Ends };

    void Turn(State state) {
        {
            const std::lock_guard guard(m_lock);
            m_turn = state;
        }
        m_changed.notify_one();
    }
    void Answer() {
        for (;;) {
            {
                std::unique_lock guard(m_lock);
                m_changed.wait(guard, [&] { return m_turn != Back; });
                if (m_turn == Ends)
                    return;
            }
            Turn(Back);
        }
    }

    std::mutex m_lock;
    std::condition_variable m_changed;
    State m_turn = Back;
    std::thread m_thread{[this] { Answer(); }};
};

void EventHandOver(benchmark::State& state) {
    EventPartner events;
    ConditionPartner conditions;
    BenchCompare(state, [&] { events.Play(); }, [&] { conditions.Play(); });
}
BENCHMARK(EventHandOver)->UseManualTime();

} // namespace
