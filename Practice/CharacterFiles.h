#pragma once
#include "Practice/Content.h"
#include "Practice/Character.h"

// The characters of the practice world, and the list of pieces that they are assembled from.

// The model files of characters that the server controls. Each contains a whole character.
constexpr u32 CHARACTER_VILLAGER_FILE = 940'001;
constexpr u32 CHARACTER_GUARD_FILE = 940'002;
constexpr u32 CHARACTER_SPIRIT_FILE = 940'003;
constexpr u32 CHARACTER_MOVES_FILE = 940'004;     // animations that they all share

void ContentAddCharacters(std::vector<ContentFile>& files);

// Returns the armour of a profession (1 to 10) for a part of the body, as the model of an item. There is none for the
// face and the hair.
u32 CharacterGetArmor(u32 profession, CharacterPart part);
