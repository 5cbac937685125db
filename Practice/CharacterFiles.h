#pragma once
#include "Practice/Content.h"
#include "Practice/Character.h"

// The figures of the practice world, and the list of pieces that characters are put together from.

constexpr u32 CHARACTER_VILLAGER_FILE = 940'001;    // a person in one file, for the game's own characters
constexpr u32 CHARACTER_GUARD_FILE = 940'002;
constexpr u32 CHARACTER_SPIRIT_FILE = 940'003;
constexpr u32 CHARACTER_MOVES_FILE = 940'004;     // animations for all of them

void ContentAddCharacters(std::vector<ContentFile>& files);

// What a profession (1 to 10) can wear on that part of the body, as an item's model: anything but Face and Hair.
u32 CharacterGetArmor(u32 profession, CharacterPart part);
