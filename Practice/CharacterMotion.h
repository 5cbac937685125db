#pragma once
#include "Practice/ModelFile.h"

// How the practice characters move. Sequences that they don't have are replaced as listed in
// Game/Const/Data/SequenceVariants.txt.

struct CharacterBones {
    enum Bone : u32 { HIPS, CHEST, HEAD, ARM_1, FOREARM_1, ARM_2, FOREARM_2, THIGH_1, SHIN_1, THIGH_2, SHIN_2, BONES };
};
std::vector<ModelSequence> CharacterMakeSequences();
// Returns true for the basic movements, which are in each character's own file: standing, walking and running.
bool CharacterIsBasic(u32 sequence);
