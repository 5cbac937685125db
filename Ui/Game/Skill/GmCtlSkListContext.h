#pragma once
#include "Base/rtl/Types.h"

// Which groups of the skill lists are open, for the player's character and each hero. All are at first, but for those
// attributes in the skills window that have no rank. For other agents nothing is kept.

struct SkListGroupKey {
    u32 kind;                                       // SkListKind
    u32 grouping;                                   // SkListGrouping
    u32 group;
    auto operator<=>(const SkListGroupKey&) const = default;
};
constexpr u32 UI_MSG_SKILL_GROUP_TOGGLED = 0x100001B1;      // a: SkListGroupMsg
struct SkListGroupMsg {
    u32 agent;
    SkListGroupKey key;
    bool isExpanded;
};

bool GmCtlSkListContextIsExpanded(u32 agent, const SkListGroupKey& key);
void GmCtlSkListContextToggle(u32 agent, const SkListGroupKey& key);

// An attribute's group opens with its first rank and closes with the last.
void GmCtlSkListContextRefreshAttribute(u32 agent, u32 attribute);
void GmCtlSkListContextRefreshAgent(u32 agent);
void GmCtlSkListContextRefreshParty();
void GmCtlSkListContextOnPartyHero(u32 agent, u32 player);
void GmCtlSkListContextClear();                     // for another character
