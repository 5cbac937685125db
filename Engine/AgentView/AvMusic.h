#pragma once
#include "Base/rtl/Types.h"

// Battle music plays while the party fights enemies that are a match for it.

namespace IAgentView {

void BattleMusicInit();
void BattleMusicShutdown();
void BattleMusicTick(f32 seconds);
void BattleMusicMark();                 // a blow has landed between the party and others

}  // namespace IAgentView
