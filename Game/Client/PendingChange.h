#pragma once
#include "Engine/Frame/Evt.h"
#include "Game/Client/NotifyWindows.h"

#include <functional>
#include <optional>

// What has no answer by then may be asked for again: the slowest servers take a second.
constexpr f32 ANSWER_TIMEOUT_SECONDS = 5;

// What the player has asked the server to change, until the answer comes. Players don't wait for answers: windows show
// the wish, and the next one is worked out from it. Whoever keeps the value on the server's behalf keeps the wish
// beside it.
template <typename T>
class TPendingChange {
public:
    // tell, or an event without a record: tells the windows that the old value holds again, since no answer has come.
    explicit TPendingChange(std::function<void()> tell) : m_tell(std::move(tell)) {}
    explicit TPendingChange(u32 event) : TPendingChange([=] { NotifyWindows(event); }) {}
    ~TPendingChange() { Reset(); }

    // Whoever keeps it may be copied, or made anew for another map: only this one waits for the answer.
    TPendingChange(const TPendingChange& other) : m_tell(other.m_tell) {}
    TPendingChange& operator=(const TPendingChange&) {
        Reset();
        return *this;
    }

    void Request(const T& value) {
        m_value = value;
        ++m_open;
        EvtKillTimer(OnTimeout, uintptr_t(this));
        EvtSetTimer(OnTimeout, uintptr_t(this), ANSWER_TIMEOUT_SECONDS);
    }
    // One answer, granted or refused. The last wish stands until it has its own.
    void OnAnswer() {
        if (m_open <= 1)
            Reset();
        else
            --m_open;
    }
    void Reset() {
        if (m_open)
            EvtKillTimer(OnTimeout, uintptr_t(this));
        m_open = 0;
        m_value.reset();
    }

    bool IsPending() const { return m_open; }
    // What a window shows, and the next wish begins with
    T ValueOr(const T& told) const { return m_value.value_or(told); }

private:
    static void OnTimeout(const EvtDispatchInfo&, const void* data) {
        auto& pending = *reinterpret_cast<TPendingChange*>(static_cast<const EvtTimerMsg*>(data)->parameter);
        const std::function<void()> tell = pending.m_tell;             // a window that hears of it may end the wish
        pending.Reset();
        tell();
    }

    std::function<void()> m_tell;
    std::optional<T> m_value;
    u32 m_open = 0;                                 // answers that are still to come
};
