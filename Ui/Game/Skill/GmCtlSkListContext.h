#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

// Remembers which groups of the skill lists are expanded, for the player's character and each hero. At first, all
// groups are expanded, except those for attributes without ranks in the skills window. Nothing is stored for other
// agents.

struct SkListGroupKey {
    u32 kind;                                       // SkListKind
    u32 grouping;                                   // SkListGrouping
    u32 group;
    auto operator<=>(const SkListGroupKey&) const = default;
};
struct SkListGroupMsg {
    u32 agent;
    SkListGroupKey key;
    bool isExpanded;
};
constexpr FrameEvent<SkListGroupMsg> UI_MSG_SKILL_GROUP_TOGGLED = 0x100001B1;

bool GmCtlSkListContextIsExpanded(u32 agent, const SkListGroupKey& key);
void GmCtlSkListContextToggle(u32 agent, const SkListGroupKey& key);

// In the skills window, an attribute's group expands with the first rank and collapses when no rank is left. Call these
// functions when ranks may have changed.
void GmCtlSkListContextRefreshAttribute(u32 agent, u32 attribute);
void GmCtlSkListContextRefreshAgent(u32 agent);
void GmCtlSkListContextRefreshParty();
void GmCtlSkListContextOnPartyHero(u32 agent, u32 player);
void GmCtlSkListContextClear();                     // called when the player changes the character
