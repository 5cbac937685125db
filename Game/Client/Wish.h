#pragma once
#include "Engine/Frame/Evt.h"
#include "Game/Client/ClientTell.h"

#include <functional>
#include <optional>

// What has no answer by then may be asked for again: the slowest servers take a second.
constexpr f32 LONGEST_ANSWER_SECONDS = 5;

// What the player has asked the server to change, until the answer comes. Players don't wait for answers: windows show
// the wish, and the next one is worked out from it. Whoever keeps the value on the server's behalf keeps the wish
// beside it.
template <typename T>
class TWish {
public:
    // tell, or an event without a record: tells the windows that the old value holds again, since no answer has come.
    explicit TWish(std::function<void()> tell) : m_tell(std::move(tell)) {}
    explicit TWish(u32 event) : TWish([=] { ClientTell(event); }) {}
    ~TWish() { Forget(); }

    // Whoever keeps it may be copied, or made anew for another map: only this one waits for the answer.
    TWish(const TWish& other) : m_tell(other.m_tell) {}
    TWish& operator=(const TWish&) {
        Forget();
        return *this;
    }

    void Ask(const T& value) {
        m_value = value;
        ++m_open;
        EvtKillTimer(OnTimeout, uintptr_t(this));
        EvtSetTimer(OnTimeout, uintptr_t(this), LONGEST_ANSWER_SECONDS);
    }
    // One answer, granted or refused. The last wish stands until it has its own.
    void Answered() {
        if (m_open <= 1)
            Forget();
        else
            --m_open;
    }
    void Forget() {
        if (m_open)
            EvtKillTimer(OnTimeout, uintptr_t(this));
        m_open = 0;
        m_value.reset();
    }

    bool IsOpen() const { return m_open; }
    // What a window shows, and the next wish begins with
    T Or(const T& told) const { return m_value.value_or(told); }

private:
    static void OnTimeout(const EvtDispatchInfo&, const void* data) {
        auto& wish = *reinterpret_cast<TWish*>(static_cast<const EvtTimerMsg*>(data)->parameter);
        const std::function<void()> tell = wish.m_tell;             // a window that hears of it may end the wish
        wish.Forget();
        tell();
    }

    std::function<void()> m_tell;
    std::optional<T> m_value;
    u32 m_open = 0;                                 // answers that are still to come
};
