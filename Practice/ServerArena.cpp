/*
 * Handles orders for PvP equipment and reports what is worn. Entering a map sends the client the
 * list of upgrades, and later requests read or change the equipment. An order becomes an item that
 * carries its own template, and the answer is rebuilt from the templates in the worn bag, so no
 * separate record of orders is kept here.
 */
#include "Practice/ServerArena.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstItemPvp.h"
#include "Net/Conn/ItMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerHero.h"

#include <algorithm>

namespace {

u32 GetWornBag(u32 inventory) { return inventory == SERVER_HERO_INVENTORY ? SERVER_HERO_WORN : SERVER_WORN; }

// Sends the PvP items that the player or the hero is wearing: the type, upgrades and colour that the player ordered.
void SendEquipment(ServerLink& link, u32 inventory) {
    ServerClerk clerk(link);
    std::vector<MsgArg> args = {MSG_PVP_EQUIPMENT, inventory, 0};
    constexpr size_t countIndex = 2;                    // of the number of items
    for (u32 slot = 0; slot < EquipmentTemplate::MAX_ITEMS; ++slot) {
        const ServerItem* item = clerk.Find(clerk.FindItemAt(GetWornBag(inventory), slot));
        // Empty slots and ordinary items, whose template names no PvP item, are left out.
        if (!item || !item->pvpTemplate.item)
            continue;
        const auto& [orderedSlot, pvpItem, upgradeCount, upgrades, color] = item->pvpTemplate;
        // Each item raises the count and appends seven values, so two items give a count of 2 and
        // 3 + 2 * 7 = 17 arguments.
        ++args[countIndex];
        args.insert(args.end(), {slot, pvpItem, upgradeCount, upgrades[0], upgrades[1], upgrades[2], color});
    }
    link.SendArgs(args);
}

ServerItem MakePvpItem(u32 pvpItem, u32 slot, std::span<const u16> upgrades, u32 color) {
    const PvpItem& definition = ConstItemPvpGetItem(pvpItem);
    ServerItem item = {.name = definition.name,
                       .info = {.model = definition.modelFile,
                                .type = u8(definition.itemType),
                                .dyeMaterial = u8(definition.material),
                                .color = u16(color),
                                .value = 0,
                                .flags = definition.flags | ITEM_PVP | ITEM_IS_DYED},
                       .pvpTemplate = {.slot = slot,
                                       .item = pvpItem,
                                       .upgradeCount = u32(upgrades.size()),
                                       .upgrades = {},
                                       .color = color}};
    // The template's array has a fixed size, so the caller must have limited the number of
    // upgrades.
    std::ranges::copy(upgrades, item.pvpTemplate.upgrades);
    return item;
}

// Creates the PvP item that the player has ordered. If it can be worn, equips it, and removes the PvP item that was
// worn in its slot before.
void OrderItem(ServerLink& link, const u32* record) {
    const auto [inventory, requestedItem, upgrades, color, slot, flags] = ItMsgSendArenaItem.Take(record);
    ServerClerk clerk(link);
    // Looked up before the new item is equipped, because afterwards this slot no longer leads to
    // the old one.
    const u32 wornId = clerk.FindItemAt(GetWornBag(inventory), slot);
    const ServerItem* wornItem = clerk.Find(wornId);
    const u32 wornPvpItem = wornItem ? wornItem->pvpTemplate.item : 0;
    // If the request names no item, the player orders the worn one again, with different upgrades.
    const u32 pvpItem = requestedItem ? requestedItem : wornPvpItem;
    // The range check must come before the table lookup below. A rejected order changes nothing,
    // but the handler still answers with the current equipment.
    if (!pvpItem || pvpItem >= PVP_ITEMS || upgrades.size() > EquipmentTemplate::MAX_UPGRADES)
        return;
    if (!ConstItemPvpGetItem(pvpItem).modelFile)
        return;

    // If the bags are full, this returns before the worn item is touched, so the player keeps it.
    if (!clerk.Carry(MakePvpItem(pvpItem, slot, upgrades, color)))
        return ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(SERVER_BAGS_ARE_FULL));
    const u32 newId = clerk.Own().lastItem;
    if (slot != EQUIP_NONE && inventory == SERVER_HERO_INVENTORY)
        clerk.EquipHero(newId);
    else if (slot != EQUIP_NONE)
        clerk.Equip(newId);
    // Zero if the slot was empty or held an ordinary item, so only a replaced PvP item is
    // destroyed.
    if (wornPvpItem)
        clerk.Consume(wornId, 1);
}

}  // namespace

void ServerArenaOnMapEntered(ServerLink& link) {
    for (u32 upgrade = 1; upgrade < PVP_UPGRADES; ++upgrade) {
        const PvpUpgrade& definition = ConstItemPvpGetMod(upgrade);
        std::vector<MsgArg> args = {MSG_PVP_UPGRADE, upgrade, definition.modifiers.size()};
        args.insert(args.end(), definition.modifiers.begin(), definition.modifiers.end());
        // Upgrades without a model file are skipped.
        if (definition.modelFile)
            link.SendArgs(args);
    }
    link.Send(MSG_PVP_UPGRADES_END);
}

bool ServerArenaHandleMessage(ServerLink& link, const u32* record) {
    if (record[0] == REQUEST_SET_PVP_EQUIPMENT)
        OrderItem(link, record);
    else if (record[0] != REQUEST_GET_PVP_EQUIPMENT)
        return false;
    // Both requests have the inventory in their first field, and an order is carried out first, so
    // the answer shows its outcome.
    SendEquipment(link, record[1]);
    return true;
}
