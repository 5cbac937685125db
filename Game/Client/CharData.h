#pragma once
#include "Base/rtl/Types.h"

// Rules of the game that the client computes itself.

// The looks of a character, packed into one word.
enum CharAppearance : u32 {
    CHAR_FACE, CHAR_HAIR_COLOR, CHAR_HAIR_STYLE, CHAR_PROFESSION, CHAR_CAMPAIGN, CHAR_SIZE, CHAR_SEX, CHAR_SKIN_COLOR,
    CHAR_APPEARANCE_FIELDS,
};
u32 CharCliPackAppearance(u32 field, u32 value);
u32 CharCliUnpackAppearance(u32 field, u32 appearance);

u32 CharDataGetLevel(u32 experience);
u32 CharDataGetLevelStart(u32 level);                   // the experience it needs

constexpr u32 CHAR_MAX_RANK = 12;                       // of an attribute
constexpr u32 CHAR_NO_COST = ~0u;
u32 CharDataGetRankCost(u32 rank);                      // attribute points, from the rank below
u32 CharDataGetNextRankCost(u32 rank);                  // CHAR_NO_COST behind the last
u32 CharCliGetSkillPrice(u32 learned);                  // gold, for one who has bought so many

// Health or energy: a quantity that changes evenly between two words of the server. Times are AgGetTime's.
class CharPool {
public:
    f32  ValueAt(u32 time) const;
    f32  Maximum() const { return m_maximum; }
    void SetValue(u32 time, f32 value);
    void SetFraction(u32 time, f32 fraction);
    void SetMaximum(u32 time, u32 maximum, bool adjustValue);
    void SetRate(u32 time, f32 perSecond);
    void Add(u32 time, f32 base, f32 change);           // to that base, within the same bounds

private:
    f32 m_value = 1, m_maximum = 1, m_rate = 0;
    u32 m_time = 0;
};
