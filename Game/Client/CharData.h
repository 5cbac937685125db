#pragma once
#include "Base/rtl/Types.h"

// Game rules that the client evaluates itself.

// The fields of a character's appearance, which is packed into a u32.
enum CharAppearance : u32 {
    CHAR_FACE, CHAR_HAIR_COLOR, CHAR_HAIR_STYLE, CHAR_PROFESSION, CHAR_CAMPAIGN, CHAR_SIZE, CHAR_SEX, CHAR_SKIN_COLOR,
    CHAR_APPEARANCE_FIELDS,
};
u32 CharCliPackAppearance(u32 field, u32 value);
u32 CharCliUnpackAppearance(u32 field, u32 appearance);

u32 CharDataGetLevel(u32 experience);
u32 CharDataGetLevelStart(u32 level);                   // the experience required for the level

constexpr u32 CHAR_MAX_RANK = 12;                       // of an attribute
constexpr u32 CHAR_NO_COST = ~0u;
u32 CharDataGetRankCost(u32 rank);                      // attribute points for the step from the previous rank
u32 CharDataGetNextRankCost(u32 rank);                  // for the step to the next rank; CHAR_NO_COST after the last
u32 CharCliGetSkillPrice(u32 boughtCount);              // in gold, for a character that has bought this many

// Health or energy, which changes at a constant rate between updates from the server. Times are those of AgGetTime.
class CharPool {
public:
    f32  ValueAt(u32 time) const;
    f32  Maximum() const { return m_maximum; }
    void SetValue(u32 time, f32 value);
    void SetFraction(u32 time, f32 fraction);
    void SetMaximum(u32 time, u32 maximum, bool adjustValue);
    void SetRate(u32 time, f32 perSecond);
    void Add(u32 time, f32 base, f32 change);           // sets the value to base + change, within the limits

private:
    f32 m_value = 1, m_maximum = 1, m_rate = 0;
    u32 m_time = 0;
};
