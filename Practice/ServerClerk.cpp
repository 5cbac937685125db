/*
 * Carries out changes to the player's inventory and sends the client a message about them. Items
 * live in one map by id, and each records its own bag and slot, so a move only rewrites these two
 * fields. Move and Equip work out a target slot and hand over to PutInSlot, which stacks, swaps or
 * moves; new items come in through AddToSlot or AddSentItem, and Consume takes them out. Changes
 * to what the player wears end in SendWornItems, which also rewrites the current weapon set, so
 * code that reads this set has to copy it first.
 */
#include "Practice/ServerClerk.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"

namespace {

// FindSlot searches only these bags and takes their size as the limit for slots. SERVER_HERO_WORN
// isn't among them, so Move can't put anything there.
constexpr ServerBag BAGS[] = {
    {SERVER_FIRST_BAG, 1, 20, 1},
    {SERVER_FIRST_BAG + 1, 1, 5, 2},
    {SERVER_MATERIALS, 5, 41, 0},
    {BAG_STORAGE + 1, ItemClient::BAG_TYPE_STORAGE, 20, 0},
    {BAG_STORAGE + 2, ItemClient::BAG_TYPE_STORAGE, 20, 0},
    {SERVER_WORN, ItemClient::BAG_TYPE_EQUIPMENT, EQUIP_NONE, 0},
};

// The colour has to match too, because a stack has a single colour and merging would change that
// of the added items.
bool CanStack(const ServerItem& a, const ServerItem& b) {
    return a.info.flags & ITEM_STACKS && a.name == b.name && a.info.color == b.info.color;
}

void SetQuantity(ServerLink& link, u32 id, ServerItem& item, u32 quantity) {
    item.quantity = quantity;
    link.Send(MSG_ITEM_QUANTITY, id, quantity);
}

// Clears the item from the sets that name it, and sends only the sets that changed.
void RemoveFromWeaponSets(ServerLink& link, ServerInventory& inventory, u32 id) {
    for (u32 set = 0; set < WEAPON_SETS; ++set) {
        auto& [mainHand, offHand] = inventory.weapons[set];
        if (mainHand == id)
            mainHand = 0;
        else if (offHand == id)
            offHand = 0;
        else
            continue;
        link.Send(MSG_WEAPON_SET, SERVER_INVENTORY, set, mainHand, offHand);
    }
}

}  // namespace

std::span<const ServerBag> ServerGetBags() { return BAGS; }

// An item whose bag is 0 counts as absent even while it is still in the map. Callers pass on the 0
// that FindItemAt returns for an empty slot and expect null for it.
ServerItem* ServerClerk::Find(u32 id) {
    const auto found = m_inventory.items.find(id);
    return found != m_inventory.items.end() && found->second.bag ? &found->second : nullptr;
}

u32 ServerClerk::FindItemAt(u32 bag, u32 slot) const {
    for (const auto& [id, item] : m_inventory.items) {
        if (item.bag == bag && item.slot == slot)
            return id;
    }
    return 0;
}

// Returns the wanted slot if the bag has it, or the first free slot for BAG_ANY_SLOT. Returns nothing for the
// equipment.
std::optional<u32> ServerClerk::FindSlot(u32 bagId, u32 wantedSlot) const {
    // An unknown bag id gives the end of the table, which the loop condition tests before it reads
    // the size.
    const auto bag = std::ranges::find(BAGS, bagId, &ServerBag::id);
    for (u32 slot = 0; bag != std::end(BAGS) && bagId != SERVER_WORN && slot < bag->size; ++slot) {
        // With slots 0 and 1 taken, BAG_ANY_SLOT gives 2. A specific slot is returned even if it
        // is occupied, so the caller has to deal with the occupant.
        if (wantedSlot == BAG_ANY_SLOT ? !FindItemAt(bagId, slot) : slot == wantedSlot)
            return slot;
    }
    return {};
}

u32 ServerClerk::SendNewItem(const ServerItem& item) {
    // This only uses up a new id and sends the item. Storing it in the map under that id is left
    // to the caller.
    ServerSendItem(m_link, ++m_inventory.lastItem, item);
    return m_inventory.lastItem;
}
// The id must belong to an item in a bag, since the result of Find is used without a check.
void ServerClerk::SendItem(u32 id) { ServerSendItem(m_link, id, *Find(id)); }

u32 ServerClerk::SumWornModifier(u32 modifier) {
    u32 sum = 0;
    for (u32 slot = 0; slot < EQUIP_NONE; ++slot) {
        const ServerItem* item = Find(FindItemAt(SERVER_WORN, slot));
        if (!item)
            continue;
        for (u32 packedModifier : ServerGetModifiers(*item)) {
            const auto [id, value, _] = ItemClient::ModifierWord(packedModifier);
            if (id == modifier)
                sum += value;
        }
    }
    return sum;
}

// Also stores the worn weapons in the chosen weapon set.
void ServerClerk::SendWornItems() {
    SendAppearance();
    WeaponSet& weapons = m_inventory.weapons[m_inventory.weaponSet];
    // An empty hand is stored as 0, because that is what FindItemAt returns for it.
    weapons = {FindItemAt(SERVER_WORN, EQUIP_MAIN_HAND), FindItemAt(SERVER_WORN, EQUIP_OFF_HAND)};
    m_link.Send(MSG_WEAPON_SET, SERVER_INVENTORY, m_inventory.weaponSet, weapons.mainHand, weapons.offHand);
    ServerUpdateMaxEnergy(m_link);
}

// The player can hide the helm, with separate settings for missions and outposts.
void ServerClerk::SendAppearance() {
    constexpr u32 showHelmInMissions = 0x4, showHelmInOutposts = 0x8;
    // With only 0x4 set, for example, the helm shows in missions and is hidden in outposts.
    const u32 showHelm = m_link.visit.IsOutpost() ? showHelmInOutposts : showHelmInMissions;
    const bool isHelmShown = m_inventory.visibilityBits & showHelm;
    for (u32 slot = 0; slot < EQUIP_NONE; ++slot) {
        const bool isHidden = slot == EQUIP_HEAD && !isHelmShown;
        // A hidden helm is sent as an empty slot, but it stays in the worn bag and still counts in
        // SumWornModifier.
        m_link.Send(MSG_EQUIPMENT_PIECE, SERVER_PLAYER_AGENT, slot, isHidden ? 0 : FindItemAt(SERVER_WORN, slot));
    }
    const u32 helm = FindItemAt(SERVER_WORN, EQUIP_HEAD);
    if (!helm)
        return;
    if (isHelmShown)
        m_link.Send(MSG_WORN_ITEM_SHOWN, SERVER_INVENTORY, helm);
    else
        m_link.Send(MSG_WORN_ITEM_HIDDEN, SERVER_INVENTORY, EQUIP_HEAD);
}

// Moves the item to this slot. If there already is an item, the two are stacked if possible, and otherwise change
// places. Worn items can only be moved to free slots, or to the player's equipment.
void ServerClerk::PutInSlot(u32 id, u32 bag, u32 slot) {
    // The caller must have checked that the item exists and that the bag has this slot, as Move
    // and Equip do.
    const u32 occupantId = FindItemAt(bag, slot);
    ServerItem* occupant = Find(occupantId);
    ServerItem& item = *Find(id);
    if (occupant == &item)
        return;
    const bool isWornByHero = item.bag == SERVER_HERO_WORN;
    const bool isWorn = item.bag == SERVER_WORN || isWornByHero;
    // A swap would put the occupant into the worn slot without checking that it fits there, so a
    // worn item may only swap within the player's equipment.
    const bool canSwap = !isWorn || bag == SERVER_WORN;
    if (occupant && !canSwap)
        return;
    if (occupant && CanStack(item, *occupant))
        return MoveToStack(id, occupantId);

    // This has to be worked out before the item's bag is overwritten below.
    const bool changesAppearance = bag == SERVER_WORN || item.bag == SERVER_WORN;
    if (occupant) {
        m_link.Send(MSG_ITEMS_SWAPPED, SERVER_INVENTORY, id, occupantId);
        // The occupant takes over the item's old place, so this must happen before the item gets
        // its new one.
        occupant->bag = item.bag;
        occupant->slot = item.slot;
    } else {
        m_link.Send(MSG_ITEM_MOVED, SERVER_INVENTORY, id, bag, slot);
    }
    if (isWornByHero)                               // Equip() ensures that nothing takes the place of the hero's item
        m_link.Send(MSG_EQUIPMENT_PIECE, SERVER_HERO, item.slot, 0);
    item.bag = bag;
    item.slot = slot;
    if (changesAppearance)
        SendWornItems();
}

void ServerClerk::MoveToStack(u32 id, u32 stackId) {
    ServerItem& stack = *Find(stackId);
    // If the stack has room for 30 and the item counts 50, 30 move and 20 stay. The subtraction
    // relies on no stack being larger than ITEM_MAX_STACK, as it would wrap around otherwise.
    const u32 movedQuantity = std::min(Find(id)->quantity, ITEM_MAX_STACK - stack.quantity);
    SetQuantity(m_link, stackId, stack, stack.quantity + movedQuantity);
    Consume(id, movedQuantity);
}

void ServerClerk::Move(u32 id, u32 bag, u32 wantedSlot) {
    // FindSlot returns nothing for the player's equipment, so items can only get there through
    // Equip.
    const auto slot = FindSlot(bag, wantedSlot);
    if (slot && Find(id))
        PutInSlot(id, bag, *slot);
}

// An item that the hero wears is first moved to a bag. Otherwise the hero would get the player's item in exchange.
void ServerClerk::Equip(u32 id) {
    // Looks the item up again on each call, because the Move in between may have changed its bag.
    const auto isWornByHero = [&] { return Find(id) && Find(id)->bag == SERVER_HERO_WORN; };
    if (isWornByHero())
        Move(id, SERVER_FIRST_BAG, BAG_ANY_SLOT);
    if (isWornByHero())
        return;                                     // the bag is full
    const u32 slot = Find(id) ? ItCliGetEquipSlotOfType(Find(id)->info.type) : EQUIP_NONE;
    if (slot != EQUIP_NONE)
        PutInSlot(id, SERVER_WORN, slot);
}

// The item that the hero wore before moves to the slot of the new one.
void ServerClerk::EquipHero(u32 id) {
    ServerItem* item = Find(id);
    const u32 wornSlot = item ? ItCliGetEquipSlotOfType(item->info.type) : EQUIP_NONE;
    // The slot is EQUIP_NONE if the item is missing, so testing it first keeps the null pointer
    // from being used.
    if (wornSlot == EQUIP_NONE || item->bag == SERVER_WORN || item->bag == SERVER_HERO_WORN)
        return;
    const u32 previousId = FindItemAt(SERVER_HERO_WORN, wornSlot);
    // The old place is kept for the hero's previous item, since the next lines overwrite it.
    const u32 oldBag = item->bag, oldSlot = item->slot;
    item->bag = SERVER_HERO_WORN;
    item->slot = wornSlot;
    m_link.Send(MSG_ITEM_LEFT_INVENTORY, SERVER_INVENTORY, id);
    // If a set still named the item, choosing that set would make Equip take it back from the
    // hero.
    RemoveFromWeaponSets(m_link, m_inventory, id);
    if (previousId) {
        m_link.Send(MSG_ITEM_MOVED, SERVER_INVENTORY, previousId, oldBag, oldSlot);
        ServerItem& previousItem = *Find(previousId);
        previousItem.bag = oldBag;
        previousItem.slot = oldSlot;
    }
    m_link.Send(MSG_ITEM_MOVED, SERVER_HERO_INVENTORY, id, SERVER_HERO_WORN, wornSlot);
    m_link.Send(MSG_EQUIPMENT_PIECE, SERVER_HERO, wornSlot, id);
}

// Chooses a weapon set and equips its weapons. If the set is empty, the player keeps the current weapons.
void ServerClerk::ChooseWeapons(u32 set) {
    if (set >= WEAPON_SETS)
        return;
    m_inventory.weaponSet = set;
    // These must be copies. Equipping the main hand calls SendWornItems, which overwrites this set
    // with the weapons worn at that moment, including the old off hand.
    const auto [mainHand, offHand] = m_inventory.weapons[set];
    m_link.Send(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, set);
    if (Find(mainHand) && !Find(offHand))           // this set leaves the off hand empty
        Move(FindItemAt(SERVER_WORN, EQUIP_OFF_HAND), SERVER_FIRST_BAG, BAG_ANY_SLOT);
    for (u32 id : {mainHand, offHand}) {
        if (Find(id) && Find(id)->bag != SERVER_WORN)
            Equip(id);
    }
    SendWornItems();                                // also stores the worn weapons in this set
}

void ServerClerk::Split(u32 id, u32 quantity, u32 bag, u32 wantedSlot) {
    // A stack of 10 can give away 1 to 9, so something always remains. The new part is added
    // first, and if that fails, the original keeps its full quantity.
    if (Find(id) && quantity && quantity < Find(id)->quantity && AddToSlot(*Find(id), quantity, bag, wantedSlot))
        Consume(id, quantity);
}

// Adds this many of the item. Returns false if the slot holds an item of another type, or if the stack would be too
// large.
bool ServerClerk::AddToSlot(ServerItem item, u32 quantity, u32 bag, u32 wantedSlot) {
    const auto slot = FindSlot(bag, wantedSlot);
    if (!slot)
        return false;
    const u32 occupantId = FindItemAt(bag, *slot);
    if (ServerItem* occupant = Find(occupantId)) {
        if (!CanStack(item, *occupant) || occupant->quantity + quantity > ITEM_MAX_STACK)
            return false;
        SetQuantity(m_link, occupantId, *occupant, occupant->quantity + quantity);
        return true;
    }
    item.quantity = quantity;
    item.bag = bag;
    item.slot = *slot;
    // The client gets the item itself before the message that puts this id into a bag.
    const u32 id = SendNewItem(item);
    m_link.Send(MSG_ITEM_ADDED, SERVER_INVENTORY, id, bag, *slot);
    m_inventory.items[id] = item;
    return true;
}

// It is all or nothing: 3 items don't go on a stack with room for 2, and the search continues with
// the next one.
bool ServerClerk::AddToStack(const ServerItem& item) {
    for (auto& [id, carriedItem] : m_inventory.items) {
        const bool isCarried = carriedItem.bag == SERVER_FIRST_BAG || carriedItem.bag == SERVER_FIRST_BAG + 1;
        if (isCarried && CanStack(item, carriedItem) && carriedItem.quantity + item.quantity <= ITEM_MAX_STACK) {
            SetQuantity(m_link, id, carriedItem, carriedItem.quantity + item.quantity);
            return true;
        }
    }
    return false;
}

bool ServerClerk::Carry(const ServerItem& item) {
    // Each step runs only if the one before it failed, so a free slot is used only when no stack
    // can take the whole quantity.
    return AddToStack(item) || AddToSlot(item, item.quantity, SERVER_FIRST_BAG, BAG_ANY_SLOT) ||
           AddToSlot(item, item.quantity, SERVER_FIRST_BAG + 1, BAG_ANY_SLOT);
}

// Keeps the id that the client already knows and always takes a free slot, without looking for a
// stack.
bool ServerClerk::AddSentItem(u32 id, ServerItem item) {
    for (u32 bag : {SERVER_FIRST_BAG, SERVER_FIRST_BAG + 1}) {
        if (const auto slot = FindSlot(bag, BAG_ANY_SLOT)) {
            item.bag = bag;
            item.slot = *slot;
            m_link.Send(MSG_ITEM_ADDED, SERVER_INVENTORY, id, bag, *slot);
            m_inventory.items[id] = item;
            return true;
        }
    }
    return false;
}

void ServerClerk::Consume(u32 id, u32 quantity) {
    ServerItem* item = Find(id);
    if (!item)
        return;
    if (quantity < item->quantity)
        return SetQuantity(m_link, id, *item, item->quantity - quantity);
    const bool wasWorn = item->bag == SERVER_WORN;
    item->bag = 0;                                  // so that it isn't sent as worn any more
    if (wasWorn)
        SendWornItems();
    // The item pointer is invalid from here on, so everything that needs the item comes before
    // this.
    m_inventory.items.erase(id);
    m_link.Send(MSG_ITEM_REMOVED, id);
}

// Dyes an item with a mix of up to four colours. If one of the dyes is missing, none is used up.
void ServerClerk::ApplyDyes(u32 id, std::span<const u32> dyes) {
    constexpr u32 bitsPerColor = 4;
    ServerItem* item = Find(id);
    if (!item || !ServerIsDyeable(*item))
        return;
    const auto hasEnough = [&](u32 dyeId) {
        const ServerItem* dye = Find(dyeId);
        // A dye may be listed more than once. If it appears twice, its stack must hold at least 2.
        const u32 neededCount = u32(std::ranges::count(dyes, dyeId));
        // An item can't dye itself, as consuming it could erase the item that is about to be
        // coloured.
        return dye && dyeId != id && dye->quantity >= neededCount;
    };
    if (!std::ranges::all_of(dyes, hasEnough))
        return;
    u32 mix = 0;
    for (u32 dyeId : dyes) {
        // The first dye ends up in the highest bits: colours 2 and 5 give 0x25. The colour is read
        // before Consume, which may erase the dye.
        mix = mix << bitsPerColor | Find(dyeId)->info.color;
        Consume(dyeId, 1);
    }
    ItemInfo& info = item->info;
    info.color = u16(mix);
    m_link.Send(MSG_ITEM_APPEARANCE, id, u32(info.dyeMaterial) << 16 | info.color);
    if (item->bag == SERVER_WORN)
        SendWornItems();
}

void ServerClerk::SetGold(u32 carried, u32 stored) {
    // The messages carry the difference from the old amount, so the fields are updated last. Going
    // from 100 to 70 sends a loss of 30; the signed 64-bit type keeps it from wrapping around.
    m_link.Send(carried > m_inventory.gold ? MSG_GOLD_GAINED : MSG_GOLD_LOST, SERVER_INVENTORY,
                u32(std::abs(s64(carried) - m_inventory.gold)));
    m_link.Send(stored > m_inventory.storedGold ? MSG_STORED_GOLD_GAINED : MSG_STORED_GOLD_LOST, SERVER_INVENTORY,
                u32(std::abs(s64(stored) - m_inventory.storedGold)));
    m_inventory.gold = carried;
    m_inventory.storedGold = stored;
}

void ServerClerk::MoveGold(u32 carried, u32 stored) {
    // Adds in 64 bits, since two large 32-bit amounts could wrap around to a matching total.
    if (u64(carried) + stored == u64(m_inventory.gold) + m_inventory.storedGold)
        SetGold(carried, stored);
}

void ServerClerk::SetVisibility(u32 bits, u32 mask) {
    // Only the bits in the mask change: with 0x8 stored, bits 0x4 and mask 0xC give 0x4.
    m_inventory.visibilityBits = (m_inventory.visibilityBits & ~mask) | (bits & mask);
    m_link.Send(MSG_SHOWN_EQUIPMENT, bits, mask);
    SendWornItems();
}
