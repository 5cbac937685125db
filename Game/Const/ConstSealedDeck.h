#pragma once
#include "Base/rtl/Array.h"

// On some maps players may only use skills from a deck that was drawn for them. The seed decides the deck, for the
// server as for every client.

bool ConstSealedDeckIsSealedMap(u32 map);
bool ConstSealedDeckIsFreeMap(u32 map);             // every skill can be used there

constexpr u32 SEALED_DECK_SIZE = 20;
constexpr u32 SEALED_ALL_PROFESSIONS = 11;
// Appends the skills of a profession, of all of them, or for profession 0 those that everybody has. Without a seed
// none.
void ConstSealedDeckGenerate(TArray<u32>& skills, u32 seed, u32 size, u32 profession, bool skipElites);
// Whether the deck holds it; without a seed everything is allowed. Profession 0 asks for those that everybody has.
bool ConstSealedDeckContains(u32 skill, u32 seed, u32 profession, bool isElite);

u32 ConstSealedDeckEliteCount(u32 size, u32 profession);
u32 ConstSealedDeckCoreCount(u32 size, u32 profession);
