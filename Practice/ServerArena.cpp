#include "Practice/ServerArena.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstItemPvp.h"
#include "Net/Conn/ItMsg.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerHero.h"

#include <algorithm>

namespace {

u32 GetWornBag(u32 inventory) { return inventory == SERVER_HERO_INVENTORY ? SERVER_HERO_WORN : SERVER_WORN; }

void SendEquipment(ServerLink& link, u32 inventory) {
    ServerClerk clerk(link);
    std::vector<MsgArg> args = {MSG_ARENA_EQUIPMENT, inventory, 0};
    constexpr size_t countIndex = 2;                    // of the number of items
    for (u32 slot = 0; slot < EquipmentTemplate::MAX_ITEMS; ++slot) {
        const ServerItem* item = clerk.Find(clerk.FindItemAt(GetWornBag(inventory), slot));
        if (!item || !item->pvpTemplate.item)
            continue;
        const auto& [orderedSlot, pvpItem, upgradeCount, upgrades, color] = item->pvpTemplate;
        ++args[countIndex];
        args.insert(args.end(), {slot, pvpItem, upgradeCount, upgrades[0], upgrades[1], upgrades[2], color});
    }
    link.SendArgs(args);
}

// Creates the item that the player has ordered, and equips it if it has a slot.
void OrderItem(ServerLink& link, const u32* record) {
    constexpr u32 bagsAreFull = 1085;
    const auto [inventory, requestedItem, upgrades, color, slot, flags] = ItMsgSendArenaItem.Take(record);
    ServerClerk clerk(link);
    const u32 wornItem = clerk.FindItemAt(GetWornBag(inventory), slot);
    const bool replacesItem = clerk.Find(wornItem) && clerk.Find(wornItem)->pvpTemplate.item;
    u32 pvpItem = requestedItem;
    if (!pvpItem && replacesItem)                       // the same item again, with other upgrades
        pvpItem = clerk.Find(wornItem)->pvpTemplate.item;
    if (!pvpItem || pvpItem >= PVP_ITEMS || upgrades.size() > EquipmentTemplate::MAX_UPGRADES)
        return;
    const PvpItem& definition = ConstItemPvpGetItem(pvpItem);
    ServerItem item = {.name = definition.name,
                       .info = {definition.modelFile, u8(definition.itemType), u8(definition.material), u16(color), 0,
                                definition.flags | ITEM_PVP | ITEM_IS_DYED},
                       .pvpTemplate = {slot, pvpItem, u32(upgrades.size()), {}, color}};
    std::ranges::copy(upgrades, item.pvpTemplate.upgrades);
    if (!definition.modelFile)
        return;
    if (!clerk.Carry(item))
        return ServerSendChatLine(link, CHAT_ERROR, ServerCoded(bagsAreFull));
    const u32 id = clerk.Own().lastItem;
    if (slot != EQUIP_NONE && inventory == SERVER_HERO_INVENTORY)
        clerk.EquipHero(id);
    else if (slot != EQUIP_NONE)
        clerk.Equip(id);
    if (replacesItem)
        clerk.Consume(wornItem, 1);
}

}  // namespace

void ServerArenaOnMapEntered(ServerLink& link) {
    for (u32 upgrade = 1; upgrade < PVP_UPGRADES; ++upgrade) {
        const PvpUpgrade& definition = ConstItemPvpGetMod(upgrade);
        std::vector<MsgArg> args = {MSG_ARENA_UPGRADE, upgrade, definition.modifiers.size()};
        args.insert(args.end(), definition.modifiers.begin(), definition.modifiers.end());
        if (definition.modelFile)
            link.SendArgs(args);
    }
    link.Send(MSG_ARENA_UPGRADES_END);
}

bool ServerArenaHandleMessage(ServerLink& link, const u32* record) {
    if (record[0] == REQUEST_SET_PVP_EQUIPMENT)
        OrderItem(link, record);
    else if (record[0] != REQUEST_GET_PVP_EQUIPMENT)
        return false;
    SendEquipment(link, record[1]);
    return true;
}
