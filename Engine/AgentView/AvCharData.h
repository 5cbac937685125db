#pragma once
#include "Engine/AgentView/AvApi.h"

// What the server last said of a character, also of one without a figure. A figure has a copy that lags behind by the
// effects that it hasn't played yet.

namespace IAgentView {

// Health or energy, in fractions of its maximum.
struct PoolDisplay {
    f32 value = 1, rate = 0;                            // rates are per second
    f32 cap = 1, capRate = 0;
    u32 maximum = 0;

    f32  Fraction() const { return std::min(value, cap); }
    void Advance(f32 seconds);
    f32  Change(f32 fraction);                          // the result is how much of it there was room for
    // Points that are gained or lost are gained or lost by the value too; one who is dead keeps his nothing.
    void SetMaximum(u32 points, bool isDead);
};

struct CCharData {
    u32 guild = 0;
    AvProfessions professions = {};
    u32 level = AV_LEVEL_UNKNOWN;
    u32 teamColor = 0;
    u32 pose = 0;
    PoolDisplay pools[2];                               // by AgPool
    u32 state = 0;                                      // AvState

    bool IsDead() const { return state & AV_STATE_DEAD; }
    void EmptyPools();
};

CCharData& CCharDataGet(u32 agent);
const CCharData* CCharDataFind(u32 agent);
void CCharDataReset(u32 agent);
void CCharDataAdvance(f32 seconds);
void CCharDataTellState(u32 agent, u32 old, u32 state);     // to the windows
void CCharDataClear();

}  // namespace IAgentView
