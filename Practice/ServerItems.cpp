#include "Practice/ServerItems.h"
#include "Engine/Agent/AgApi.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/ItMsg.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerArena.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerKits.h"

using namespace ItemClient;

namespace {

enum Text : u32 { MERCHANT = 100'940, KEEPER };
enum Refusal : u32 { NO_GOLD = 3, NO_ROOM = 5, NOT_OFFERED = 10 };
constexpr u32 FIRST_OFFERED = 1'000'000;
constexpr u32 FIRST_ON_GROUND = 1000;                   // as an agent, with the item's number added
constexpr size_t MOST_ON_GROUND = 12;
constexpr f32 SCATTER = 40;

// These give 0, or why not. Without a quantity all of it is meant.
u32 Buy(ServerLink& link, u32 offer, u32 quantity) {
    const std::vector<ServerItem> offered = ServerGetOffered();
    if (offer - FIRST_OFFERED >= offered.size())
        return NOT_OFFERED;
    const ServerItem& item = offered[offer - FIRST_OFFERED];
    const u32 each = item.info.flags & ITEM_STACKS ? std::max(quantity, 1u) : 1, price = 2 * item.info.value * each;
    for (u32 bought = 0; bought < std::max(quantity, 1u); bought += each) {
        ServerItem one = item;
        one.quantity = each;
        if (price > ServerClerk(link).Own().gold)
            return NO_GOLD;
        if (!ServerClerk(link).Carry(one))
            return NO_ROOM;
        ServerPayGold(link, price);
    }
    return 0;
}
u32 Sell(ServerLink& link, u32 id, u32 quantity) {
    ServerClerk clerk(link);
    const ServerItem* item = clerk.Find(id);
    if (!item || quantity > item->quantity)
        return NOT_OFFERED;
    quantity = quantity ? quantity : item->quantity;
    ServerGainGold(link, item->info.value * quantity);
    return clerk.Consume(id, quantity), 0;
}
void Deal(ServerLink& link, u32 kind, std::span<const u32> items, std::span<const u8> quantities) {
    const u32 quantity = quantities.empty() ? 0 : quantities[0];
    const u32 result = items.empty()        ? NOT_OFFERED
                       : kind == VENDOR_BUY ? Buy(link, items[0], quantity)
                                            : Sell(link, items[0], quantity);
    if (result)
        link.Send(MSG_DEAL_FAILED, kind, result);
    else
        link.Send(MSG_DEAL_DONE, kind);
}

// On the ground

void LayDown(ServerLink& link, const ServerItem& item, Vec2 place) {
    auto& ground = link.visit.ground;
    if (ground.size() == MOST_ON_GROUND) {          // what has lain longest makes room
        link.Send(MSG_AGENT_REMOVED, ground.begin()->first);
        ground.erase(ground.begin());
    }
    const u32 id = ServerClerk(link).SendNewItem(item);
    ServerAddAgent(link, FIRST_ON_GROUND + id, AG_ITEM, id, place, 0);
    ground[FIRST_ON_GROUND + id] = item;
}
void Drop(ServerLink& link, u32 id, u32 quantity) {
    ServerClerk clerk(link);
    const ServerItem* item = clerk.Find(id);
    if (!item || !quantity || quantity > item->quantity)
        return;
    ServerItem dropped = *item;
    std::tie(dropped.quantity, dropped.bag) = std::pair(quantity, 0);
    clerk.Consume(id, quantity);
    ServerDropAtPlayer(link, dropped);
}
void PickUp(ServerLink& link, u32 agent) {
    const auto found = link.visit.ground.find(agent);
    if (found == link.visit.ground.end())
        return;
    const ServerItem item = found->second;
    const bool isGold = item.info.type == ITEM_TYPE_GOLD;
    ServerClerk clerk(link);
    const bool joinsStack = !isGold && clerk.AddToStack(item);
    if (!isGold && !joinsStack && !clerk.AddSentItem(agent - FIRST_ON_GROUND, item))
        return;
    if (isGold)
        ServerGainGold(link, item.quantity);
    link.visit.ground.erase(found);
    link.Send(MSG_PROPERTY, PROPERTY_REACTION, SERVER_PLAYER_AGENT, agent);
    link.Send(MSG_AGENT_REMOVED, agent);
    if (joinsStack)
        link.Send(MSG_ITEM_REMOVED, agent - FIRST_ON_GROUND);
}

void OpenShop(ServerLink& link) {
    std::vector<u32> list = {0};                    // begins with a collector's sample
    for (const ServerItem& item : ServerGetOffered())
        ServerSendItem(link, list.emplace_back(FIRST_OFFERED + list.size() - 1), item);
    link.Send(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    link.Send(MSG_FIRST_LIST, list.size(), list.data());
    link.Send(MSG_OFFER_ITEMS, VENDOR_BUY, u"");
    link.Send(MSG_OFFER_PRICE, VENDOR_SELL, 0);
}

}  // namespace

bool ServerIsDyeable(const ServerItem& item) { return item.info.flags & ITEM_IS_DYED; }

void ServerSendItem(ServerLink& link, u32 id, const ServerItem& item) {
    constexpr u32 anyProfession = 11;
    ItemInfo info = item.info;
    info.flags |= ServerIsDyeable(item) ? 0u : u32(ITEM_NO_DYE);
    const std::u16string name = ServerCoded(item.name);
    const std::vector<u32> modifiers = ServerGetModifiers(item);
    std::vector<MsgArg> words = {MSG_ITEM, id, info.model, info.type, info.dyeMaterial, info.color, item.recipe,
                                 anyProfession, info.flags, info.value, item.key ? item.key : info.model,
                                 item.quantity, MsgToArg(name.c_str()), modifiers.size()};
    words.insert(words.end(), modifiers.begin(), modifiers.end());
    link.SendArgs(words);
}

void ServerMoveStorage(ServerInventory& from, ServerInventory& to) {
    to.storedGold += std::exchange(from.storedGold, 0);
    std::erase_if(from.items, [&](const auto& entry) {
        const ServerItem& item = entry.second;
        const bool moves = item.bag >= SERVER_MATERIALS && item.bag < SERVER_WORN &&
                           std::ranges::none_of(to.items, [&](const auto& other) {
                               return std::pair(other.second.bag, other.second.slot) == std::pair(item.bag, item.slot);
                           });
        if (moves)
            to.items[++to.lastItem] = item;
        return moves;
    });
}

void ServerItemsOnMapEntered(ServerLink& link) {
    ServerInventory& own = ServerClerk(link).Own();
    if (!own.lastItem)
        own = ServerGetStartingItems(link.world.GetPlayerSummary());
    ServerMoveStorage(link.world.inventories[link.world.account], own);
    for (const GcCharacterRecord& character : link.world.accounts[link.world.account].characters)
        if (ServerInventory& other = link.world.inventories[character.name]; &other != &own)
            ServerMoveStorage(other, own);
    link.Send(MSG_OWN_INVENTORY, SERVER_INVENTORY);
    for (const auto& [id, item] : own.items)
        ServerSendItem(link, id, item);
    for (const ServerBag& bag : ServerGetBags())
        link.Send(MSG_BAG, SERVER_INVENTORY, bag.type, bag.id - 1, bag.id, bag.size, bag.container);
    link.Send(MSG_BAG, SERVER_HERO_INVENTORY, BAG_TYPE_EQUIPMENT, BAG_INDEX_NONE, SERVER_HERO_WORN, EQUIP_NONE, 0);
    for (const auto& [id, item] : own.items) {
        if (item.bag)
            link.Send(MSG_ITEM_SLOT, item.bag == SERVER_HERO_WORN ? SERVER_HERO_INVENTORY : SERVER_INVENTORY, id,
                      item.bag, item.slot);
    }
    link.Send(MSG_GOLD_GAINED, SERVER_INVENTORY, own.gold);
    link.Send(MSG_STORED_GOLD_GAINED, SERVER_INVENTORY, own.storedGold);
    link.Send(MSG_SHOWN_EQUIPMENT, own.visibilityBits, 0xFF);
    for (u32 set = 0; set < WEAPON_SETS; ++set)
        link.Send(MSG_WEAPON_SET, SERVER_INVENTORY, set, own.weapons[set].mainHand, own.weapons[set].offHand);
    link.Send(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, own.weaponSet);
    ServerClerk(link).SendWornItems();
    ServerArenaOnMapEntered(link);
    ServerAddCharacter(link, {SERVER_MERCHANT, MERCHANT, CHARACTER_VILLAGER_FILE, {-320, 200}, CHAR_RESIDENT});
    ServerAddCharacter(link, {SERVER_KEEPER, KEEPER, CHARACTER_VILLAGER_FILE, {-340, 110}, CHAR_RESIDENT});
}

void ServerGainGold(ServerLink& link, u32 amount) {
    ServerClerk clerk(link);
    clerk.SetGold(clerk.Own().gold + amount, clerk.Own().storedGold);
}

bool ServerPayGold(ServerLink& link, u32 amount) {
    ServerClerk clerk(link);
    if (amount > clerk.Own().gold)
        return false;
    return clerk.SetGold(clerk.Own().gold - amount, clerk.Own().storedGold), true;
}

void ServerDropAtPlayer(ServerLink& link, const ServerItem& item) {
    LayDown(link, item, ServerGetPlayerPosition(link.visit) + Vec2{0, SCATTER});
}

void ServerDropLoot(ServerLink& link, Vec2 place) {
    const u32 find = ServerClerk(link).Own().lootCount++;
    LayDown(link, ServerGetLoot(find), place + Vec2{SCATTER, 0});
    LayDown(link, ServerGetGold(20 + find % 3 * 7), place - Vec2{SCATTER, 0});
}

bool ServerItemsHandleMessage(ServerLink& link, const u32* record) {
    static constexpr u32 storage = 0, withMaterials = 0x1;
    const u32* field = record + 1;
    switch (record[0]) {
    case REQUEST_DESTROY_ITEM: ServerClerk(link).Consume(field[0], ~0u); break;
    case REQUEST_DYE_ITEM: ServerClerk(link).ApplyDyes(field[0], std::get<1>(ItMsgSendDye.Take(record))); break;
    case REQUEST_MOVE_ITEM: ServerClerk(link).Move(field[0], field[1], field[2]); break;
    case REQUEST_SPLIT_STACK: ServerClerk(link).Split(field[0], field[1], field[2], field[3]); break;
    case REQUEST_STORE_GOLD: ServerClerk(link).MoveGold(field[0], field[1]); break;
    case REQUEST_DROP_ITEM: Drop(link, field[0], field[1]); break;
    case REQUEST_DROP_GOLD:
        if (field[0] && ServerPayGold(link, field[0]))
            ServerDropAtPlayer(link, ServerGetGold(field[0]));
        break;
    case REQUEST_PICK_UP:
        ServerApproach(link, field[0], [&link, agent = field[0]] { PickUp(link, agent); });
        break;
    case REQUEST_EQUIP: ServerClerk(link).Equip(field[0]); break;
    case REQUEST_WEAPON_SET: ServerClerk(link).ChooseWeapons(field[0]); break;
    case REQUEST_UNEQUIP:
        ServerClerk(link).Move(ServerClerk(link).FindItemAt(SERVER_WORN, field[0]), field[1], field[2]);
        break;
    case REQUEST_SET_EQUIPMENT_VISIBILITY: ServerClerk(link).SetVisibility(field[0], field[1]); break;
    case REQUEST_TALK:
        if (field[0] == SERVER_MERCHANT)
            ServerApproach(link, SERVER_MERCHANT, [&link] { OpenShop(link); });
        else if (field[0] == SERVER_KEEPER)
            ServerApproach(link, SERVER_KEEPER,
                           [&link] { link.Send(MSG_SERVICE_OPENED, SERVER_KEEPER, storage, withMaterials); });
        return field[0] == SERVER_MERCHANT || field[0] == SERVER_KEEPER;
    case REQUEST_VENDOR_DEAL:
    case REQUEST_VENDOR_DEAL_QUANTITIES: {
        if (field[0] != VENDOR_BUY && field[0] != VENDOR_SELL)
            return false;
        const bool buys = field[0] == VENDOR_BUY;
        if (record[0] == REQUEST_VENDOR_DEAL) {
            const auto [kind, paid, given, wanted, asked] = CharMsgTrade.Take(record);
            Deal(link, kind, buys ? asked : given, {});
        } else {
            const auto [kind, paid, given, givenCounts, wanted, asked, askedCounts] = CharMsgTradeStacks.Take(record);
            Deal(link, kind, buys ? asked : given, buys ? askedCounts : givenCounts);
        }
        break;
    }
    default: return ServerArenaHandleMessage(link, record) || ServerKitsHandleMessage(link, record);
    }
    return true;
}
