#pragma once
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrEvent.h"

#include <functional>
#include <optional>

// After this time, a request without an answer can be repeated. The slowest servers take a second.
constexpr f32 ANSWER_TIMEOUT_SECONDS = 5;

// A change that the player has requested and the server hasn't answered yet. Players don't wait for answers: windows
// display the requested value immediately, and the next request is based on it. Store this object next to the last
// value from the server.
template <typename T>
class TPendingChange {
public:
    // `onTimeout` is called if no answer arrives in time, to notify the windows that the old value is valid again.
    // Alternatively, pass an event to broadcast.
    explicit TPendingChange(std::function<void()> onTimeout) : m_onTimeout(std::move(onTimeout)) {}
    explicit TPendingChange(FrameEvent<> event) : TPendingChange([=] { NotifyWindows(event); }) {}
    ~TPendingChange() { Reset(); }

    // Copying the owner doesn't copy the pending request: only the original waits for the answer.
    TPendingChange(const TPendingChange& other) : m_onTimeout(other.m_onTimeout) {}
    TPendingChange& operator=(const TPendingChange&) {
        Reset();
        return *this;
    }

    void Request(const T& value) {
        m_value = value;
        ++m_pendingCount;
        EvtKillTimer(OnTimeout, uintptr_t(this));
        EvtSetTimer(OnTimeout, uintptr_t(this), ANSWER_TIMEOUT_SECONDS);
    }
    // Call this for each answer, whether the request was granted or refused. The last requested value stays until all
    // requests are answered.
    void OnAnswer() {
        if (m_pendingCount <= 1)
            Reset();
        else
            --m_pendingCount;
    }
    void Reset() {
        if (m_pendingCount)
            EvtKillTimer(OnTimeout, uintptr_t(this));
        m_pendingCount = 0;
        m_value.reset();
    }

    bool IsPending() const { return m_pendingCount; }
    // Returns the requested value. Without a pending request, returns `confirmed`, which is the value from the server.
    T ValueOr(const T& confirmed) const { return m_value.value_or(confirmed); }

private:
    static void OnTimeout(const EvtDispatchInfo&, const void* data) {
        auto& pending = *reinterpret_cast<TPendingChange*>(static_cast<const EvtTimerMsg*>(data)->parameter);
        const std::function<void()> onTimeout = pending.m_onTimeout;    // may destroy `pending`
        pending.Reset();
        onTimeout();
    }

    std::function<void()> m_onTimeout;
    std::optional<T> m_value;
    u32 m_pendingCount = 0;                         // requests without an answer
};
