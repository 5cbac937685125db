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

u32 WornIn(u32 inventory) { return inventory == SERVER_HERO_INVENTORY ? SERVER_HERO_WORN : SERVER_WORN; }

void TellEquipment(ServerLink& link, u32 inventory) {
    ServerClerk clerk(link);
    std::vector<MsgArg> words = {352, inventory, 0};
    for (u32 slot = 0; slot < EquipmentTemplate::MAX_ITEMS; ++slot) {
        const ServerItem* item = clerk.Find(clerk.FindItemAt(WornIn(inventory), slot));
        if (!item || !item->pvpTemplate.item)
            continue;
        const auto& [ordered, number, count, upgrades, color] = item->pvpTemplate;
        words.insert(words.end(), {slot, number, count, upgrades[0], upgrades[1], upgrades[2], color});
        ++words[2];
    }
    link.SendArgs(words);
}

void Make(ServerLink& link, const u32* record) {
    constexpr u32 noRoom = 1085;
    const auto [inventory, wanted, upgrades, color, slot, flags] = ItMsgSendArenaItem.Take(record);
    ServerClerk clerk(link);
    const u32 worn = clerk.FindItemAt(WornIn(inventory), slot);
    const bool replaces = clerk.Find(worn) && clerk.Find(worn)->pvpTemplate.item;
    const u32 number = wanted || !replaces ? wanted : clerk.Find(worn)->pvpTemplate.item;    // 0: the same, improved anew
    if (!number || number >= PVP_ITEMS || upgrades.size() > EquipmentTemplate::MAX_UPGRADES)
        return;
    const PvpItem& kind = ConstItemPvpGetItem(number);
    ServerItem item = {.name = kind.name,
                       .info = {kind.modelFile, u8(kind.itemType), u8(kind.material), u16(color), 0,
                                kind.flags | ITEM_PVP | ITEM_IS_DYED},
                       .pvpTemplate = {slot, number, u32(upgrades.size()), {}, color}};
    std::ranges::copy(upgrades, item.pvpTemplate.upgrades);
    if (!kind.modelFile)
        return;
    if (!clerk.Carry(item))
        return ServerSendChatLine(link, CHAT_ERROR, ServerCoded(noRoom));
    const u32 id = clerk.Own().lastItem;
    if (slot != EQUIP_NONE)
        inventory == SERVER_HERO_INVENTORY ? clerk.EquipHero(id) : clerk.Equip(id);
    if (replaces)
        clerk.Consume(worn, 1);
}

}  // namespace

void ServerArenaOnMapEntered(ServerLink& link) {
    for (u32 upgrade = 1; upgrade < PVP_UPGRADES; ++upgrade) {
        const PvpUpgrade& kind = ConstItemPvpGetMod(upgrade);
        std::vector<MsgArg> words = {MSG_ARENA_UPGRADE, upgrade, kind.modifiers.size()};
        words.insert(words.end(), kind.modifiers.begin(), kind.modifiers.end());
        if (kind.modelFile)
            link.SendArgs(words);
    }
    link.Send(MSG_ARENA_UPGRADES_END);
}

bool ServerArenaHandleMessage(ServerLink& link, const u32* record) {
    if (record[0] == REQUEST_SET_PVP_EQUIPMENT)
        Make(link, record);
    else if (record[0] != REQUEST_GET_PVP_EQUIPMENT)
        return false;
    TellEquipment(link, record[1]);
    return true;
}
