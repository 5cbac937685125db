#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Base/Platform/Pr.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmViewEvent.h"

#include <algorithm>

static std::vector<PartyHero> OwnHeroes() {
    std::vector<PartyHero> own;
    std::ranges::copy_if(PyCliGetHeroes(PARTY_OWN), std::back_inserter(own),
                         [](const PartyHero& hero) { return hero.owner == MsCliGetPlayerNumber(); });
    return own;
}

static GmHeroSlot* SlotOf(u32 hero) {
    auto& slots = GmContextGet().heroSlots;
    const auto found = std::ranges::find(slots, hero, &GmHeroSlot::hero);
    return found == std::end(slots) ? nullptr : found;
}

s32 HeroSlotIndex(u32 hero) {
    const std::vector<PartyHero> own = OwnHeroes();
    const auto found = std::ranges::find(own, hero, &PartyHero::hero);
    return found == own.end() ? -1 : s32(found - own.begin());
}

const PartyHero* HeroAtIndex(u32 index) {
    for (const PartyHero& hero : PyCliGetHeroes(PARTY_OWN))
        if (hero.owner == MsCliGetPlayerNumber() && index-- == 0)
            return &hero;
    return nullptr;
}

const GmHeroSlot* GmHeroSlotFind(u32 hero) { return hero ? SlotOf(hero) : nullptr; }

const GmHeroSlot* GmHeroSlotAt(u32 slot) {
    return slot < GM_HERO_SLOTS && GmContextGet().heroSlots[slot].hero ? &GmContextGet().heroSlots[slot] : nullptr;
}

const GmHeroSlot* GmHeroSlotNext(u32& cursor) {
    while (cursor < GM_HERO_SLOTS)
        if (const GmHeroSlot* used = GmHeroSlotAt(cursor++))
            return used;
    return nullptr;
}

void GmHeroSlotAdd(u32 hero) {
    if (GmHeroSlot* free = SlotOf(0); free && !SlotOf(hero))
        *free = {u32(free - GmContextGet().heroSlots), hero};
}

void GmHeroSlotRemove(u32 hero) {
    if (GmHeroSlot* used = SlotOf(hero))
        *used = {};
    for (const PartyHero& other : OwnHeroes())
        FrameBroadcastMessage(UI_MSG_COMMANDER_RENUMBERED, other.agent);
}

void GmHeroSlotSync() {
    constexpr u32 placements[GM_HERO_SLOTS] = {50, 51, 52, 93, 94, 95, 96};
    for (GmHeroSlot& slot : GmContextGet().heroSlots)
        if (HeroSlotIndex(slot.hero) < 0)
            slot = {};
    for (const PartyHero& own : OwnHeroes()) {
        GmHeroSlotAdd(own.hero);
        if (const GmHeroSlot* slot = GmHeroSlotFind(own.hero); slot && PrIsWindowVisible(placements[slot->slot]))
            FrameBroadcastMessage(UI_MSG_HERO_COMMANDER_OPEN, own.hero);
    }
}
