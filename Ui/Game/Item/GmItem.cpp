/*
 * Helpers that turn what the player does with an item into drags, cursors, notifications and
 * client requests. Inventories and agents are converted into each other here, and an agent that
 * yields no inventory makes the equip and unequip functions return without a sound or a request.
 * The player's character and heroes need different requests, so these functions branch on the
 * agent.
 */
#include "Ui/Game/Item/GmItem.h"

#include "Base/rtl/File.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Item/ItCliRequest.h"
#include "Ui/Game/Item/ItemUi.h"

constexpr u32 WEAPON_SLOTS = 1u << EQUIP_MAIN_HAND | 1u << EQUIP_OFF_HAND;

void GmItemBeginDrag(HFrame source, u32 flags, u32 kind, u32 item) {
    FrameDragBegin(source, EvtButtonLeft, flags, kind, &item, sizeof item);
}
// Reads the payload as an item without looking at the kind of drag, so the caller must already
// know that the drag carries one.
u32 GmItemGetDragged(const FrameDragMsg& drag) { return *static_cast<const u32*>(drag.payload); }
bool GmItemIsSplitDrag(const FrameDragMsg& drag) { return drag.modifiers & EvtModShift; }

void GmItemShowDropCursor(HFrame source, bool isAccepted) {
    FrameClearCursor(source);
    FrameSetCursorByName(source, FileIdToName(isAccepted ? ITEM_FILE_CURSOR_ACCEPTED : ITEM_FILE_CURSOR_REFUSED), {});
    if (!isAccepted)
        FrameSetCursorName(source, FileIdToName(ITEM_FILE_CURSOR_NO));
}

void GmItemShowGrabCursor(HFrame frame, bool canGrab) {
    FrameClearCursor(frame);
    // Otherwise the cursor just stays cleared.
    if (canGrab)
        FrameSetCursorByName(frame, FileIdToName(ITEM_FILE_CURSOR_GRAB), {7, 14});
}

void GmItemRequestMove(u32 item, u32 bag, u32 slot, bool isSplit) {
    // Holding Shift over a single item gives a normal move, as there is nothing to split.
    const ItemMoveRequest request = {item, bag, slot, isSplit && ItCliGetItemQuantity(item) > 1};
    NotifyWindows(UI_MSG_MOVE_REQUESTED, request);
}

bool GmItemHasArmorSlot(u32 mask) {
    // A stray higher bit would count as armor below, since everything outside WEAPON_SLOTS does.
    ASSERT(mask < 1u << EQUIP_NONE);
    return mask & ~WEAPON_SLOTS;
}
bool GmItemHasWeaponSlot(u32 mask) {
    ASSERT(mask < 1u << EQUIP_NONE);
    return mask & WEAPON_SLOTS;
}

u32 GmItemGetItemsAgent(u32 inventory) {
    // 0 means no inventory, so it is never compared with a real one.
    if (!inventory)
        return 0;
    if (inventory == ItCliGetInventoryAgent())
        return CharCliGetOwnAgentId();
    u32 cursor = 0;
    while (const ActiveHero* hero = CharCliNextHero(cursor)) {
        if (hero->inventory == inventory)
            return hero->agent;
    }
    return 0;
}

u32 GmItemGetAgentItems(u32 agent) {
    if (agent && agent == CharCliGetOwnAgentId())
        return ItCliGetInventoryAgent();
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    return hero ? hero->inventory : 0;
}

void GmItemEquip(u32 item, u32 agent) {
    if (!ItCliItemExists(item) || !GmItemGetAgentItems(agent))
        return;
    ItemPlaySound(ITEM_SOUND_EQUIP);
    if (agent == CharCliGetOwnAgentId())
        CharCliEquipItem(item);
    else
        CharCliEquipHero(agent, item);
}

void GmItemUnequipToBag(u32 agent, u32 equipSlot, u32 bag, u32 slot) {
    if (!GmItemGetAgentItems(agent))
        return;
    ItemPlaySound(ITEM_SOUND_UNEQUIP);
    if (agent == CharCliGetOwnAgentId())
        CharCliSendRequest85(equipSlot, ItCliGetBagId(bag), slot);
    else
        CharCliSendRequest86(agent, equipSlot, ItCliGetBagId(bag), slot);
}

// Worn items, bags, whole stacks and parts of a stack are each moved with a different request. Returns 0, or the number
// of items that prevent a bag from being moved.
u32 GmItemMoveToBag(u32 item, u32 quantity, u32 bag, u32 slot) {
    // An item that is a filled bag returns here, before anything is requested.
    ASSERT(bag < BAG_INDEX_NONE);
    const ItemAsBag asBag = ItCliGetItemAsBag(item);
    if (asBag.itemCount)
        return asBag.itemCount;

    const u32 wornSlot = ItCliGetItemEquipSlot(item);
    const bool isWorn = wornSlot != EQUIP_NONE;
    const bool isBag = asBag.bag != BAG_INDEX_NONE;
    const bool isWholeStack = quantity == ItCliGetItemQuantity(item);
    // The order matters: `quantity` is ignored for worn items and bags. For a stack of 20, a
    // quantity of 20 moves it and 5 splits it. If the owner of a worn item is neither the player
    // nor a hero, nothing is requested, yet the result is still 0.
    if (isWorn)
        GmItemUnequipToBag(GmItemGetItemsAgent(ItCliGetItemOwner(item)), wornSlot, bag, slot);
    else if (isBag)
        ItCliPlaceBag(item, bag, slot);
    else if (isWholeStack)
        ItCliMoveItem(item, bag, slot);
    else
        ItCliSplitItem(item, quantity, bag, slot);
    return 0;
}

bool GmDyeCanDye(u32 item) {
    const ItemInfo& info = ItCliGetItemInfo(item);
    const bool takesDye = !(info.flags & ITEM_NO_DYE) && info.type != ITEM_TYPE_DYE;
    // Items in a hero's inventory have another owner and are refused.
    const bool isPlayers = ItCliHasInventory() && ItCliGetItemOwner(item) == ItCliGetInventoryAgent();
    return takesDye && isPlayers;
}
