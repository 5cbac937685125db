#include "Base/Archive/FcFlow.h"

#include <algorithm>

namespace {

constexpr u32 THRESHOLD_MS[2] = {10'000, 500};         // an answer within this time is fast, one after twice of it slow
constexpr u32 ANSWERS_TO_CHANGE = 4;
constexpr u32 SMALLEST_WINDOW = 512, LARGEST_WINDOW = 32'768;

constexpr u32 GOOD_LATENCY_MS = 200;                    // not worth waiting for others
constexpr u32 WORTH_CHANGING_MS = 50;

// Whether nothing better is to be expected of the group: one has answered, or it had its time.
bool IsSettled(std::span<const FcCandidate> servers, u32 group) {
    u32 count = 0, answered = 0, late = 0;
    for (const FcCandidate& server : servers) {
        if (server.group != group)
            continue;
        ++count;
        answered += server.hasAnswered;
        late += !server.hasAnswered && server.sinceChangeMs > 3'000 && server.sinceChangeMs < 10'000;
    }
    return answered >= std::min(count, 1u) || answered + late >= std::min(count, 2u);
}

}  // namespace

void FcFlow::Advance(u32 nowMs) {
    if (m_echo != m_sequence)
        return;
    ++m_sequence;
    m_advancedMs = nowMs;
}

bool FcFlow::Accept(u8 sequence, u32 nowMs) {
    if (sequence == m_echo)
        return true;
    if (sequence != u8(m_echo + 1))
        return false;
    ++m_echo;
    Measure(nowMs - m_advancedMs);
    return true;
}

void FcFlow::Measure(u32 elapsedMs) {
    const u32 threshold = THRESHOLD_MS[m_isInteractive];
    const bool isFast = elapsedMs <= threshold, isSlow = elapsedMs >= 2 * threshold;
    const u32 fast = m_fast, slow = m_slow;
    m_fast = isFast && !slow ? fast + 1 : 0;
    m_slow = isSlow && !fast ? slow + 1 : 0;
    if (m_fast < ANSWERS_TO_CHANGE && m_slow < ANSWERS_TO_CHANGE)
        return;
    u32& window = m_windows[m_isInteractive];
    window = m_fast ? std::min(window * 2, LARGEST_WINDOW) : std::max(window / 2, SMALLEST_WINDOW);
    m_fast = m_slow = 0;
}

s32 FcChooseServer(std::span<const FcCandidate> servers, s32 current) {
    s32 best = -1;
    for (u32 group = 0; group < FcServerGroups; ++group)
        for (size_t i = 0; i < servers.size(); ++i)
            if (servers[i].group == group && servers[i].hasAnswered &&
                (best < 0 || servers[i].latencyMs < servers[size_t(best)].latencyMs))
                best = s32(i);
    if (best < 0 || best == current)
        return current;
    const u32 latency = servers[size_t(best)].latencyMs;
    if (latency >= GOOD_LATENCY_MS)
        for (u32 group = 0; group < FcServerGroups; ++group)
            if (!IsSettled(servers, group))
                return current;
    const bool isWorthIt = current < 0 || servers[size_t(current)].latencyMs >= latency + WORTH_CHANGING_MS;
    return isWorthIt ? best : current;
}
