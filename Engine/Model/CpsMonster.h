#pragma once
#include "Engine/Model/CpsBase.h"

// Creates the model of a creature: a character whose model file, skin and colours are given by its definition.
CIComposite* CompositeMakeMonster(u32 agent, u32 definition, const Vec3& position, f32& scale);
void CompositeMonsterTexturesRelease();
