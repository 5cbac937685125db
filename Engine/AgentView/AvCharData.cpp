#include "Engine/AgentView/AvCharData.h"

#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvUtil.h"
#include "Game/Client/NotifyWindows.h"

#include <algorithm>
#include <unordered_map>

namespace IAgentView {

namespace {

std::unordered_map<u32, CCharData> s_records;

// The server may put a value below 0; time and blows don't.
f32 Moved(f32 value, f32 change) { return std::clamp(value + change, std::min(value, 0.0f), 1.0f); }

}  // namespace

void PoolDisplay::Advance(f32 seconds) {
    value = Moved(value, rate * seconds);
    cap = Moved(cap, capRate * seconds);
}

f32 PoolDisplay::Change(f32 fraction) {
    const f32 before = Fraction();
    value = Moved(before, fraction);
    return value - before;
}

void PoolDisplay::SetMaximum(u32 points, bool isDead) {
    const f32 old = f32(std::exchange(maximum, points)), now = f32(points);
    if (isDead)
        return;
    if (points == 0) {
        *this = {};
    } else if (old != 0) {
        for (f32* fraction : {&value, &cap})
            *fraction = std::clamp((*fraction * old + now - old) / now, std::min(*fraction, 0.0f), 1.0f);
        rate *= old / now;
        capRate *= old / now;
    }
    if (MapIsOutpost())
        value = 1;
}

void CCharData::EmptyPools() {
    for (PoolDisplay& pool : pools)
        pool.value = pool.rate = 0;
}

CCharData& CCharDataGet(u32 agent) { return s_records[agent]; }

const CCharData* CCharDataFind(u32 agent) {
    const auto found = s_records.find(agent);
    return found == s_records.end() ? nullptr : &found->second;
}

void CCharDataReset(u32 agent) {
    if (const auto found = s_records.find(agent); found != s_records.end())
        found->second = {.pose = found->second.pose};
}

void CCharDataAdvance(f32 seconds) {
    for (auto& [agent, record] : s_records)
        for (PoolDisplay& pool : record.pools)
            pool.Advance(seconds);
}

void CCharDataTellState(u32 agent, u32 old, u32 state) {
    if (const u32 changed = (old ^ state) & AV_STATE_REPORTED)
        NotifyWindows(UI_MSG_AGENT_STATE, AgentStateMsg{agent, state & AV_STATE_REPORTED, changed});
}

void CCharDataClear() { s_records.clear(); }

}  // namespace IAgentView
