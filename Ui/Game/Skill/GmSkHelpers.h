#pragma once
#include "Base/rtl/Types.h"

// Functions for windows that show skills. They return encoded strings (Engine/Text/Text.h).

u32  GmSkGetSkillRank(u32 skill, u32 agent);        // the agent's rank in the skill's attribute or title
bool GmSkIsSkillAvailable(u32 skill);               // on this map, for this account
bool GmSkIsInSealedDeck(u32 skill, u32 seed);
void GmSkUseSkillbarSlot(u32 agent, u32 slot);      // for the player's character; also selects a suitable target
f32  GmSkGetActivationTime(u32 skill);

const char16_t* GmSkGetAttributeText(u32 skill);
const char16_t* GmSkGetTypeText(u32 skill);         // without additions such as "elite"
u32  GmSkGetTypeTextId(u32 skill, bool isGeneric);  // with additions, unless `isGeneric` is set
const char16_t* GmSkGetDescriptionRange(u32 skill, bool isConcise); // for all usual ranks
const char16_t* GmSkGetDescription(u32 skill);                      // concise if the player prefers that, as below
const char16_t* GmSkGetDescriptionAt(u32 skill, u32 rank);
const char16_t* GmSkGetDescriptionFor(u32 skill, u32 agent);        // at the agent's rank; for agent 0, the range
const char16_t* GmSkFormatTime(f32 seconds);                        // rounded to quarters of a second

bool GmSkMapHasFixedBar();                          // the story sets the player's skills on this map

// Some skills have a variant for matches between players. Servers and templates use the base skill.
bool GmSkMapShowsVariants();
u32  GmSkGetVariant(u32 skill);                     // like GmSkGetBase, returns the skill itself if it has no variant
u32  GmSkGetBase(u32 skill);
u32  GmSkGetShown(u32 skill);                       // the version that is used on this map
// A skill whose record doesn't refer to its variant, which is only used on a few maps.
constexpr u32 SKILL_WITH_MAP_VARIANT = 411, SKILL_MAP_VARIANT = 3068;
u32  GmSkGetStoredSkill(u32 skill);                 // the base skill for both types of variants

// Parts of the strings about skills and builds.
const char16_t* GmSkProfessionText(u32 profession);                 // also for an invalid profession
const char16_t* GmSkColorText(const char16_t* color, const char16_t* encoded);    // as in markup, such as "@Warning"
