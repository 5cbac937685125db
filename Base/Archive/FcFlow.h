#pragma once
#include "Base/Archive/FcProtocol.h"

#include <span>

// How much a file server may send ahead, found out from the time that its answers take.
class FcFlow {
public:
    void SetInteractive(bool on) { m_isInteractive = on; }
    u32  Window() const { return m_windows[m_isInteractive]; }

    u8   Sequence() const { return m_sequence; }       // for the client's next message
    void Advance(u32 nowMs);                           // counts on, unless the server has yet to see the present number
    bool Accept(u8 sequence, u32 nowMs);               // of a message of the server; false: it breaks the protocol

private:
    void Measure(u32 elapsedMs);

    bool m_isInteractive = false;
    u32  m_windows[2] = {16'384, 512};
    u8   m_sequence = FcFirstSequence;
    u8   m_echo = FcFirstSequence;                      // the newest number that the server has seen
    u32  m_advancedMs = 0;
    u32  m_fast = 0, m_slow = 0;                        // answers in a row
};

// Choosing among the servers that have answered. They are of three groups, which stand in different places.

constexpr u32 FcServerGroups = 3;
struct FcCandidate {
    u32  group;
    bool hasAnswered;
    u32  latencyMs;                                     // once it has answered
    u32  sinceChangeMs;                                 // since its last attempt began or it was given up
};
// The index of the one to use from now on, which may be the current one. -1: none yet.
s32 FcChooseServer(std::span<const FcCandidate> servers, s32 current);
