#pragma once
#include "Base/Archive/FcProtocol.h"

#include <span>

// Controls how many bytes a file server may send before they are acknowledged, based on how long its answers take.
class FcFlow {
public:
    void SetInteractive(bool on) { m_isInteractive = on; }
    u32  Window() const { return m_windows[m_isInteractive]; }

    u8   Sequence() const { return m_sequence; }       // number for the client's next message
    void Advance(u32 nowMs);                           // only if the server has received the current number
    bool Accept(u8 sequence, u32 nowMs);               // returns false if the number breaks the protocol

private:
    void AdjustWindow(u32 elapsedMs);

    bool m_isInteractive = false;
    u32  m_windows[2] = {16'384, 512};
    u8   m_sequence = FcFirstSequence;
    u8   m_serverSequence = FcFirstSequence;            // the newest number that the server has received
    u32  m_advancedMs = 0;
    s32  m_series = 0;                                  // number of fast answers in a row; negative for slow ones
};

constexpr u32 FcServerGroups = 3;                       // at different locations

// A server that the client could use.
struct FcCandidate {
    u32  group;
    bool hasAnswered;
    u32  latencyMs;                                     // valid once it has answered
    u32  sinceChangeMs;                                 // since it was given up or its last connection attempt began
};
// Returns the index of the server to use from now on, which may be the current one, or -1 if no server has answered
// yet.
s32 FcChooseServer(std::span<const FcCandidate> servers, s32 current);
