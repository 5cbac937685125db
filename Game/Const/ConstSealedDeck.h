#pragma once
#include "Base/rtl/Array.h"

// On some maps, players may only use skills from a random deck. The seed determines the deck, both for the server and
// for all clients.

bool ConstSealedDeckIsSealedMap(u32 map);
bool ConstSealedDeckIsFreeMap(u32 map);             // all skills can be used there

constexpr u32 SEALED_DECK_SIZE = 20;
constexpr u32 SEALED_ALL_PROFESSIONS = 11;
// Appends the deck's skills for a profession. Profession 0 stands for the skills without a profession, and
// SEALED_ALL_PROFESSIONS for all skills. A seed of 0 means that there is no deck, so nothing is appended.
void ConstSealedDeckGenerate(TArray<u32>& skills, u32 seed, u32 size, u32 profession, bool skipElites);
// Returns true if the deck contains the skill, or if there is no deck.
bool ConstSealedDeckContains(u32 skill, u32 seed, u32 profession, bool isElite);

// Return how many elite skills and how many others a deck of this size has for a profession.
u32 ConstSealedDeckEliteCount(u32 size, u32 profession);
u32 ConstSealedDeckCoreCount(u32 size, u32 profession);
