#pragma once
#include "Practice/ModelFile.h"

// How the practice figures move. Game/Const/Data/SequenceVariants.txt tells which of these stand in for the others.

struct CharacterBones {
    enum Bone : u32 { HIPS, CHEST, HEAD, ARM_1, FOREARM_1, ARM_2, FOREARM_2, THIGH_1, SHIN_1, THIGH_2, SHIN_2, BONES };
};
std::vector<ModelSequence> CharacterMakeSequences();
bool CharacterIsBasic(u32 sequence);              // standing and walking
