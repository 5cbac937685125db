#include "Base/Archive/FcFlow.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

// An answer is fast if it takes no longer than this, and slow if it takes at least twice as long. The index is
// FcFlow::m_isInteractive.
constexpr u32 FAST_MS[2] = {10'000, 500};
constexpr s32 ANSWERS_TO_CHANGE = 4;
constexpr u32 MIN_WINDOW = 512, MAX_WINDOW = 32'768;

constexpr u32 GOOD_LATENCY_MS = 200;                    // a server this fast is used without waiting for others
constexpr u32 MIN_GAIN_MS = 50;                         // how much faster a server has to be to replace the current one
constexpr u32 LATE_MS = 3'000, RETRY_MS = 10'000;       // when a server without an answer is late, and is tried again
constexpr u32 LATE_SERVERS_TO_GIVE_UP = 2;              // a group with this many late servers isn't waited for

// Returns true if a server should have answered by now. After RETRY_MS, the program connects to it again, which gives
// it another chance.
bool IsLate(const FcCandidate& server) {
    return !server.hasAnswered && server.sinceChangeMs > LATE_MS && server.sinceChangeMs < RETRY_MS;
}

// Returns true if it isn't worth waiting for more servers of the group to answer.
bool IsSettled(std::span<const FcCandidate> servers, u32 group) {
    u32 count = 0, lateCount = 0;
    bool hasAnswer = false;
    for (const FcCandidate& server : servers) {
        if (server.group != group)
            continue;
        ++count;
        hasAnswer |= server.hasAnswered;
        if (IsLate(server))
            ++lateCount;
    }
    const bool areAllLate = lateCount == count;         // true for a group without servers
    return hasAnswer || areAllLate || lateCount >= LATE_SERVERS_TO_GIVE_UP;
}

bool AreAllSettled(std::span<const FcCandidate> servers) {
    for (u32 group = 0; group < FcServerGroups; ++group)
        if (!IsSettled(servers, group))
            return false;
    return true;
}

// Returns true if a server has a lower latency, or the same latency and a lower group.
bool IsFaster(const FcCandidate& server, const FcCandidate& other) {
    return std::pair(server.latencyMs, server.group) < std::pair(other.latencyMs, other.group);
}

// Returns the index of the fastest server, or -1 if none has answered yet.
s32 FindFastest(std::span<const FcCandidate> servers) {
    s32 fastest = -1;
    for (size_t i = 0; i < servers.size(); ++i)
        if (servers[i].hasAnswered && (fastest < 0 || IsFaster(servers[i], servers[size_t(fastest)])))
            fastest = s32(i);
    return fastest;
}

}  // namespace

void FcFlow::Advance(u32 nowMs) {
    if (m_serverSequence != m_sequence)
        return;
    ++m_sequence;
    m_advancedMs = nowMs;
}

bool FcFlow::Accept(u8 sequence, u32 nowMs) {
    if (sequence == m_serverSequence)
        return true;
    if (sequence != u8(m_serverSequence + 1))
        return false;
    ++m_serverSequence;
    AdjustWindow(nowMs - m_advancedMs);
    return true;
}

// Doubles or halves the window when several answers in a row were fast or slow. `m_series` counts fast answers upwards
// and slow ones downwards.
void FcFlow::AdjustWindow(u32 elapsedMs) {
    const u32 fastMs = FAST_MS[m_isInteractive];
    const bool isFast = elapsedMs <= fastMs, isSlow = elapsedMs >= 2 * fastMs;
    if (isFast && m_series >= 0)
        ++m_series;
    else if (isSlow && m_series <= 0)
        --m_series;
    else
        m_series = 0;                       // this answer only ends the series, and doesn't begin a new one
    if (std::abs(m_series) < ANSWERS_TO_CHANGE)
        return;
    u32& window = m_windows[m_isInteractive];
    window = m_series > 0 ? std::min(window * 2, MAX_WINDOW) : std::max(window / 2, MIN_WINDOW);
    m_series = 0;
}

s32 FcChooseServer(std::span<const FcCandidate> servers, s32 current) {
    const s32 fastest = FindFastest(servers);
    if (fastest < 0 || fastest == current)
        return current;
    const u32 latencyMs = servers[size_t(fastest)].latencyMs;
    const bool isGoodEnough = latencyMs < GOOD_LATENCY_MS;
    if (!isGoodEnough && !AreAllSettled(servers))
        return current;                     // another server may be faster
    const bool isWorthIt = current < 0 || servers[size_t(current)].latencyMs >= latencyMs + MIN_GAIN_MS;
    return isWorthIt ? fastest : current;
}
