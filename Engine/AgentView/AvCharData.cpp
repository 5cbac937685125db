#include "Engine/AgentView/AvCharData.h"

#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Frame/FrEvent.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace IAgentView {

namespace {

std::unordered_map<u32, CCharData> s_records;

// Adds a change to a value, and limits the result to the range from 0 to 1. If the server has set a negative value, the
// change can't reduce it any further.
f32 AddChange(f32 value, f32 change) { return std::clamp(value + change, std::min(value, 0.0f), 1.0f); }

}  // namespace

void PoolDisplay::Advance(f32 seconds) {
    value = AddChange(value, rate * seconds);
    cap = AddChange(cap, capRate * seconds);
}

f32 PoolDisplay::Change(f32 fraction) {
    const f32 before = Fraction();
    value = AddChange(before, fraction);
    return value - before;
}

void PoolDisplay::SetMaximum(u32 points, bool isDead) {
    const f32 oldMaximum = f32(std::exchange(maximum, points)), newMaximum = f32(points);
    if (isDead)
        return;
    if (points == 0) {
        *this = {};
    } else if (oldMaximum != 0) {
        // Add the difference in points to the current value and to the cap. A value below 0 can stay there.
        for (f32* fraction : {&value, &cap}) {
            const f32 oldPoints = *fraction * oldMaximum;
            const f32 newPoints = oldPoints + newMaximum - oldMaximum;
            *fraction = std::clamp(newPoints / newMaximum, std::min(*fraction, 0.0f), 1.0f);
        }
        rate *= oldMaximum / newMaximum;                // the same number of points per second
        capRate *= oldMaximum / newMaximum;
    }
    if (MapIsOutpost())                                 // there is no fighting, so nobody has lost anything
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

// Only the pose remains.
void CCharDataReset(u32 agent) {
    if (const auto found = s_records.find(agent); found != s_records.end())
        found->second = {.pose = found->second.pose};
}

void CCharDataAdvance(f32 seconds) {
    for (auto& [agent, record] : s_records)
        for (PoolDisplay& pool : record.pools)
            pool.Advance(seconds);
}

void CCharDataNotifyState(u32 agent, u32 oldState, u32 newState) {
    if (const u32 changed = (oldState ^ newState) & AV_STATE_REPORTED)
        NotifyWindows(UI_MSG_AGENT_STATE, AgentStateMsg{agent, newState & AV_STATE_REPORTED, changed});
}

void CCharDataClear() { s_records.clear(); }

}  // namespace IAgentView
