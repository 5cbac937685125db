#pragma once
#include "Base/Archive/FcProtocol.h"

#include <span>

// Works out how much a file server may send before it gets an acknowledgement, from the time that its answers take.
class FcFlow {
public:
    void SetInteractive(bool on) { m_isInteractive = on; }
    u32  Window() const { return m_windows[m_isInteractive]; }

    u8   Sequence() const { return m_sequence; }       // number for the client's next message
    void Advance(u32 nowMs);                           // unless the server hasn't seen the current number yet
    bool Accept(u8 sequence, u32 nowMs);               // false: the number breaks the protocol

private:
    void Measure(u32 elapsedMs);

    bool m_isInteractive = false;
    u32  m_windows[2] = {16'384, 512};
    u8   m_sequence = FcFirstSequence;
    u8   m_echo = FcFirstSequence;                      // the newest number that the server has seen
    u32  m_advancedMs = 0;
    u32  m_fast = 0, m_slow = 0;                        // fast or slow answers in a row
};

// Chooses among the servers that have answered. They are in three groups at different locations.

constexpr u32 FcServerGroups = 3;
struct FcCandidate {
    u32  group;
    bool hasAnswered;
    u32  latencyMs;                                     // valid once it has answered
    u32  sinceChangeMs;                                 // since its last connection attempt began or was given up
};
// Returns the index of the server to use from now on, which may be the current one, or -1 if no server has answered
// yet.
s32 FcChooseServer(std::span<const FcCandidate> servers, s32 current);
