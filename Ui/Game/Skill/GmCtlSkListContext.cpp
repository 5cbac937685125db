/*
 * Stores expansion choices in a slot per character and falls back to a default where no choice is
 * stored. A toggle and a change of ranks both end in SetExpanded, which writes to the slot and
 * sends UI_MSG_SKILL_GROUP_TOGGLED. The refresh functions compare the current ranks with those
 * seen last, so calling them again without a change has no effect.
 */
#include "Ui/Game/Skill/GmCtlSkListContext.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstHero.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/SkListGrouping.h"

#include <algorithm>
#include <bitset>
#include <map>

namespace {

struct SkListSlot {
    std::map<SkListGroupKey, bool> expanded;
    // Whether each attribute had a rank at the last refresh. Going from rank 3 to 4 changes
    // nothing here, so a group that was collapsed by hand stays collapsed.
    std::bitset<ATTRIBUTE_COUNT> attributesWithRank;
};
// The first slot is for the player's character, and the others are for the heroes. They aren't indexed by agent,
// because agents change with the map.
SkListSlot s_slots[1 + HERO_COUNT];

SkListSlot* FindSlot(u32 agent) {
    if (agent && agent == CharCliGetOwnAgentId())
        return &s_slots[0];
    const ActiveHero* hero = agent ? CharCliFindHeroByAgent(agent) : nullptr;
    return hero && hero->hero < HERO_COUNT ? &s_slots[1 + hero->hero] : nullptr;
}

void SetExpanded(u32 agent, const SkListGroupKey& key, bool isExpanded) {
    SkListSlot* slot = FindSlot(agent);
    // This compares with the effective state, defaults included, so setting a group to the state
    // it already has neither stores nor sends anything.
    if (!slot || GmCtlSkListContextIsExpanded(agent, key) == isExpanded)
        return;
    slot->expanded[key] = isExpanded;
    const SkListGroupMsg change = {agent, key, isExpanded};
    NotifyWindows(UI_MSG_SKILL_GROUP_TOGGLED, change);
}

}  // namespace

bool GmCtlSkListContextIsExpanded(u32 agent, const SkListGroupKey& key) {
    const SkListSlot* slot = FindSlot(agent);
    if (!slot || key.kind == SK_LIST_NO_KIND)
        return true;
    if (const auto found = slot->expanded.find(key); found != slot->expanded.end())
        return found->second;
    // Attributes in the skills window are collapsed until they have a rank.
    return key.kind != SK_LIST_DECK || key.grouping != SKLIST_GROUP_ATTRIBUTE || key.group >= ATTRIBUTE_COUNT;
}

void GmCtlSkListContextToggle(u32 agent, const SkListGroupKey& key) {
    if (key.kind != SK_LIST_NO_KIND)
        SetExpanded(agent, key, !GmCtlSkListContextIsExpanded(agent, key));
}

void GmCtlSkListContextRefreshAttribute(u32 agent, u32 attribute) {
    SkListSlot* slot = FindSlot(agent);
    if (!slot || attribute >= ATTRIBUTE_COUNT)
        return;
    // An agent without attributes counts as having no ranks, so groups that were expanded for
    // their ranks collapse again.
    const bool hasRank = CharCliAttribHasAgent(agent) && CharCliAttribGetEntry(agent, attribute).rank;
    if (slot->attributesWithRank[attribute] == hasRank)
        return;
    slot->attributesWithRank[attribute] = hasRank;
    SetExpanded(agent, {SK_LIST_DECK, SKLIST_GROUP_ATTRIBUTE, attribute}, hasRank);
}

void GmCtlSkListContextRefreshAgent(u32 agent) {
    for (u32 attribute = 0; attribute < ATTRIBUTE_COUNT; ++attribute)
        GmCtlSkListContextRefreshAttribute(agent, attribute);
}

void GmCtlSkListContextRefreshParty() {
    GmCtlSkListContextRefreshAgent(CharCliGetOwnAgentId());
    for (u32 cursor = 0; const ActiveHero* hero = CharCliNextHero(cursor);)
        GmCtlSkListContextRefreshAgent(hero->agent);
}

void GmCtlSkListContextOnPartyHero(u32 agent, u32 player) {
    if (player == MsCliGetPlayerNumber())
        GmCtlSkListContextRefreshAgent(agent);
}

// Sends no message. The remembered ranks are reset too, so the next refresh expands the groups of
// attributes with ranks again.
void GmCtlSkListContextClear() { std::ranges::fill(s_slots, SkListSlot()); }
