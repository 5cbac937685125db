#include "Game/Client/CharData.h"

#include "Base/rtl/Math.h"

#include <algorithm>
#include <iterator>

namespace {

// In the order of CharAppearance.
constexpr struct { u32 shift, width; } APPEARANCE_FIELDS[CHAR_APPEARANCE_FIELDS] = {
    {15, 5}, {10, 5}, {24, 6}, {20, 4}, {30, 2}, {1, 4}, {0, 1}, {5, 5}};

u32 GetAppearanceMask(u32 field) {
    ASSERT(field < CHAR_APPEARANCE_FIELDS);
    return (1u << APPEARANCE_FIELDS[field].width) - 1;
}

// The attribute points for the step to each rank.
constexpr u32 RANK_COSTS[CHAR_MAX_RANK + 1] = {0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16, 20};

}  // namespace

u32 CharCliPackAppearance(u32 field, u32 value) {
    return (value & GetAppearanceMask(field)) << APPEARANCE_FIELDS[field].shift;
}
u32 CharCliUnpackAppearance(u32 field, u32 appearance) {
    return appearance >> APPEARANCE_FIELDS[field].shift & GetAppearanceMask(field);
}

// Reaching level 1 takes 2,000 points, and each level up to 22 takes 600 more than the previous one. Each higher level
// takes 15,000.
u32 CharDataGetLevelStart(u32 level) {
    constexpr u32 lastGrowingLevel = 22;
    return level > lastGrowingLevel ? 15'000 * level - 147'400 : (300 * level + 1'700) * level;
}

u32 CharDataGetLevel(u32 experience) {
    constexpr u32 level22Start = 182'600;
    if (experience >= level22Start)
        return u32((u64(experience) + 147'400) / 15'000);
    u32 level = 0;
    while (CharDataGetLevelStart(level + 1) <= experience)
        ++level;
    return level;
}

u32 CharDataGetRankCost(u32 rank) {
    ASSERT(rank <= CHAR_MAX_RANK);
    return RANK_COSTS[rank];
}

u32 CharDataGetNextRankCost(u32 rank) {
    ASSERT(rank <= CHAR_MAX_RANK);
    return rank < CHAR_MAX_RANK ? RANK_COSTS[rank + 1] : CHAR_NO_COST;
}

u32 CharCliGetSkillPrice(u32 boughtCount) {
    static constexpr u32 prices[] = {50,  60,  70,  80,  90,  100, 125, 150, 175, 200, 250,
                                     300, 350, 400, 475, 550, 625, 700, 800, 900, 1000};
    return prices[std::min<size_t>(boughtCount, std::size(prices) - 1)];
}

// The rate can't raise the value above the maximum, or lower it below 0. A value that is already below 0 doesn't sink
// further.
f32 CharPool::ValueAt(u32 time) const {
    const f32 seconds = f32(std::max(0, s32(time - m_time))) * 0.001f;      // 0 if the clock was set back
    return std::min(std::max(m_value + seconds * m_rate, std::min(m_value, 0.0f)), m_maximum);
}

void CharPool::SetValue(u32 time, f32 value) {
    m_value = std::min(value, m_maximum);
    m_time = time;
}

void CharPool::SetFraction(u32 time, f32 fraction) { SetValue(time, fraction * m_maximum); }

void CharPool::SetMaximum(u32 time, u32 maximum, bool adjustValue) {
    m_value = ValueAt(time);
    m_time = time;
    const f32 change = f32(maximum) - m_maximum;
    m_maximum = f32(maximum);
    if (adjustValue)
        m_value = std::min(m_value + change, m_maximum);
}

void CharPool::SetRate(u32 time, f32 perSecond) {
    m_value = ValueAt(time);
    m_time = time;
    m_rate = perSecond;
}

void CharPool::Add(u32 time, f32 base, f32 change) {
    SetValue(time, std::max(base + change, std::min(base, 0.0f)));
}
