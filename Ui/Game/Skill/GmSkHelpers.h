#pragma once
#include "Base/rtl/Types.h"

// What the windows ask about skills. Texts are coded.

u32  GmSkGetSkillRank(u32 skill, u32 agent);        // of its attribute or title
bool GmSkIsSkillAvailable(u32 skill);               // on this map, for this account
bool GmSkIsInSealedDeck(u32 skill, u32 seed);
void GmSkUseSkillbarSlot(u32 agent, u32 slot);      // of the own character, on the target that suits the skill
f32  GmSkGetActivationTime(u32 skill);

const char16_t* GmSkGetAttributeText(u32 skill);
const char16_t* GmSkGetTypeText(u32 skill);         // without "elite" and the like
u32  GmSkGetTypeTextId(u32 skill, bool generic);
const char16_t* GmSkGetDescriptionRange(u32 skill, bool concise);   // from the lowest to the highest usual rank
const char16_t* GmSkGetDescription(u32 skill);                      // these two as concise as the player likes
const char16_t* GmSkGetDescriptionAt(u32 skill, u32 rank);
const char16_t* GmSkGetDescriptionFor(u32 skill, u32 agent);        // at its rank; without an agent the range
const char16_t* GmSkFormatTime(f32 seconds);                        // in quarters

bool GmSkMapHasFixedBar();                          // the story gives the player his skills there

// Some skills have a variant for matches between players. Servers and templates name the base skill.
bool GmSkMapShowsVariants();
u32  GmSkGetVariant(u32 skill);                     // both: the skill itself when there is no other
u32  GmSkGetBase(u32 skill);
u32  GmSkGetShown(u32 skill);                       // the one of the two that counts on this map
// One more skill has a variant, on a few maps only, which its record doesn't name.
constexpr u32 SKILL_WITH_MAP_VARIANT = 411, SKILL_MAP_VARIANT = 3068;
u32  GmSkGetStored(u32 skill);                      // the base of either kind of variant

// Pieces of the texts about skills and builds.
const char16_t* GmSkProfessionText(u32 profession);                 // also of one that isn't known
const char16_t* GmSkColorText(const char16_t* color, const char16_t* coded);        // as markup names it: "@Warning"
