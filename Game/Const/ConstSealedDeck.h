#pragma once
#include "Base/rtl/Array.h"

// On some maps, players may only use skills from a random deck. The seed determines the deck, both for the server and
// for all clients.

bool ConstSealedDeckIsSealedMap(u32 map);
bool ConstSealedDeckIsFreeMap(u32 map);             // all skills can be used there

constexpr u32 SEALED_DECK_SIZE = 20;
constexpr u32 SEALED_ALL_PROFESSIONS = 11;
// Appends the skills of a profession, of all professions, or for profession 0, those without a profession. Without a
// seed, there are none.
void ConstSealedDeckGenerate(TArray<u32>& skills, u32 seed, u32 size, u32 profession, bool skipElites);
// Returns true if the deck contains the skill, or if there is no seed. Profession 0 stands for skills without a
// profession.
bool ConstSealedDeckContains(u32 skill, u32 seed, u32 profession, bool isElite);

u32 ConstSealedDeckEliteCount(u32 size, u32 profession);
u32 ConstSealedDeckCoreCount(u32 size, u32 profession);
