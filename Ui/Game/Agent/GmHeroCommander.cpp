/*
 * Gives heroes entries in the context's array of slots, and separately numbers the player's own
 * heroes by their place in the party list. The two numbers are independent: an entry stays with
 * its hero when others leave, while the index of a later hero moves down. An entry whose hero is 0
 * is free.
 */
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Base/Platform/Pr.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmViewEvent.h"

#include <algorithm>

static std::vector<PartyHero> GetOwnHeroes() {
    std::vector<PartyHero> ownHeroes;
    std::ranges::copy_if(PyCliGetHeroes(PARTY_OWN), std::back_inserter(ownHeroes),
                         [](const PartyHero& hero) { return hero.owner == MsCliGetPlayerNumber(); });
    return ownHeroes;
}

// `hero` 0 finds a free slot.
static GmHeroSlot* FindSlot(u32 hero) {
    auto& slots = GmContextGet().heroSlots;
    const auto found = std::ranges::find(slots, hero, &GmHeroSlot::hero);
    return found == std::end(slots) ? nullptr : found;
}

s32 HeroSlotIndex(u32 hero) {
    const std::vector<PartyHero> ownHeroes = GetOwnHeroes();
    const auto found = std::ranges::find(ownHeroes, hero, &PartyHero::hero);
    return found == ownHeroes.end() ? -1 : s32(found - ownHeroes.begin());
}

// `index` only counts down at the player's own heroes, because `&&` skips the decrement for the
// others. If the owners are player, other, player, index 1 returns the third entry.
const PartyHero* HeroAtIndex(u32 index) {
    for (const PartyHero& hero : PyCliGetHeroes(PARTY_OWN))
        if (hero.owner == MsCliGetPlayerNumber() && index-- == 0)
            return &hero;
    return nullptr;
}

// 0 is ruled out first, because FindSlot would return a free slot for it.
const GmHeroSlot* GmHeroSlotFind(u32 hero) { return hero ? FindSlot(hero) : nullptr; }

const GmHeroSlot* GmHeroSlotAt(u32 slot) {
    return slot < GM_HERO_SLOTS && GmContextGet().heroSlots[slot].hero ? &GmContextGet().heroSlots[slot] : nullptr;
}

// The cursor is left one past the returned slot. With slots 0 and 2 in use, the calls return slot
// 0, slot 2 and null.
const GmHeroSlot* GmHeroSlotNext(u32& cursor) {
    while (cursor < GM_HERO_SLOTS)
        if (const GmHeroSlot* slot = GmHeroSlotAt(cursor++))
            return slot;
    return nullptr;
}

void GmHeroSlotAdd(u32 hero) {
    // Nothing changes if the slots are full or the hero already has one.
    if (GmHeroSlot* freeSlot = FindSlot(0); freeSlot && !FindSlot(hero))
        *freeSlot = {u32(freeSlot - GmContextGet().heroSlots), hero};
}

void GmHeroSlotRemove(u32 hero) {
    if (GmHeroSlot* slot = FindSlot(hero))
        *slot = {};
    NotifyWindows(UI_MSG_COMMANDER_RENUMBERED);
}

// Frees the slots of heroes who have left the party, and gives a slot to each new hero. Then opens the commander
// windows that were open before.
void GmHeroSlotSync() {
    constexpr u32 windowPrefs[GM_HERO_SLOTS] = {50, 51, 52, 93, 94, 95, 96};        // the preferences of the windows
    // Freeing comes before adding, so that new heroes can take over these slots.
    for (GmHeroSlot& slot : GmContextGet().heroSlots) {
        const bool isInParty = HeroSlotIndex(slot.hero) >= 0;
        if (!isInParty)
            slot = {};
    }
    for (const PartyHero& partyHero : GetOwnHeroes()) {
        GmHeroSlotAdd(partyHero.hero);
        const GmHeroSlot* slot = GmHeroSlotFind(partyHero.hero);
        // `slot` is null if no slot was left for this hero.
        if (slot && PrIsWindowVisible(windowPrefs[slot->slot]))
            NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, partyHero.hero);
    }
}
