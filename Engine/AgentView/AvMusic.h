#pragma once
#include "Base/rtl/Types.h"

// Battle music plays while the party fights enemies that are strong enough.

namespace IAgentView {

void BattleMusicInit();
void BattleMusicShutdown();
void BattleMusicTick(f32 seconds);
void BattleMusicMark();                 // call this when the party has hit an enemy or was hit

}  // namespace IAgentView
