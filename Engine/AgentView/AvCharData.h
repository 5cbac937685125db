#pragma once
#include "Engine/AgentView/AvApi.h"

// The state of a character as last reported by the server, even if the character has no view. Each view has a copy of
// it, which is updated later, when the effects are played.

namespace IAgentView {

// Health or energy, in fractions of its maximum.
struct PoolDisplay {
    f32 value = 1, rate = 0;                            // in fractions of the maximum per second
    f32 cap = 1, capRate = 0;
    u32 maximum = 0;

    f32  Fraction() const { return std::min(value, cap); }
    void Advance(f32 seconds);
    f32  Change(f32 fraction);                          // returns the actual change, which the limits may reduce
    // Changes the maximum. The points that are gained or lost are added to the current value, unless the character is
    // dead.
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
void CCharDataNotifyState(u32 agent, u32 oldState, u32 newState);   // to the windows
void CCharDataClear();

}  // namespace IAgentView
