#pragma once
#include "Engine/Model/CpsBase.h"

// The game's own characters: a model file, with a skin and a shift of its colours by what they are.
CIComposite* CompositeMakeMonster(u32 agent, u32 definition, const Vec3& position, f32& scale);
void CompositeMonsterTexturesRelease();
