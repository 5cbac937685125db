#include "Base/Archive/FcFlow.h"

#include <algorithm>

namespace {

// Indexed by FcFlow::m_isInteractive. Answers within this time are fast, those that take twice as long are slow.
constexpr u32 FAST_MS[2] = {10'000, 500};
constexpr u32 ANSWERS_TO_CHANGE = 4;
constexpr u32 MIN_WINDOW = 512, MAX_WINDOW = 32'768;

constexpr u32 GOOD_LATENCY_MS = 200;                    // a server this fast is used without waiting for others
constexpr u32 MIN_GAIN_MS = 50;                         // how much faster a server has to be to replace the current one
constexpr u32 LATE_MS = 3'000, RETRY_MS = 10'000;       // when a server without an answer is late, and is tried again

// Returns true if it isn't worth waiting for other servers of the group: one has answered, two are late (or the only
// one is), or there are none.
bool IsSettled(std::span<const FcCandidate> servers, u32 group) {
    u32 count = 0, lateCount = 0;
    bool hasAnswer = false;
    for (const FcCandidate& server : servers) {
        if (server.group != group)
            continue;
        ++count;
        hasAnswer |= server.hasAnswered;
        lateCount += !server.hasAnswered && server.sinceChangeMs > LATE_MS && server.sinceChangeMs < RETRY_MS;
    }
    return hasAnswer || lateCount >= std::min(count, 2u);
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

// Doubles or halves the window when several answers in a row were fast or slow.
void FcFlow::AdjustWindow(u32 elapsedMs) {
    const u32 fastMs = FAST_MS[m_isInteractive];
    const bool isFast = elapsedMs <= fastMs, isSlow = elapsedMs >= 2 * fastMs;
    // A fast answer after slow ones only ends their series, and doesn't begin a new one. The same is true for a slow
    // answer after fast ones.
    const u32 previousFastCount = m_fastCount, previousSlowCount = m_slowCount;
    m_fastCount = isFast && !previousSlowCount ? previousFastCount + 1 : 0;
    m_slowCount = isSlow && !previousFastCount ? previousSlowCount + 1 : 0;
    if (m_fastCount < ANSWERS_TO_CHANGE && m_slowCount < ANSWERS_TO_CHANGE)
        return;
    u32& window = m_windows[m_isInteractive];
    window = m_fastCount ? std::min(window * 2, MAX_WINDOW) : std::max(window / 2, MIN_WINDOW);
    m_fastCount = m_slowCount = 0;
}

s32 FcChooseServer(std::span<const FcCandidate> servers, s32 current) {
    // If several are equally fast, use one of the first group.
    s32 best = -1;
    for (u32 group = 0; group < FcServerGroups; ++group)
        for (size_t i = 0; i < servers.size(); ++i)
            if (servers[i].group == group && servers[i].hasAnswered &&
                (best < 0 || servers[i].latencyMs < servers[size_t(best)].latencyMs))
                best = s32(i);
    if (best < 0 || best == current)
        return current;
    const u32 bestLatency = servers[size_t(best)].latencyMs;

    // Unless this server is good enough, wait for the others.
    if (bestLatency >= GOOD_LATENCY_MS)
        for (u32 group = 0; group < FcServerGroups; ++group)
            if (!IsSettled(servers, group))
                return current;
    const bool isWorthIt = current < 0 || servers[size_t(current)].latencyMs >= bestLatency + MIN_GAIN_MS;
    return isWorthIt ? best : current;
}
