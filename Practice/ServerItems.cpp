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

enum Text : u32 { MERCHANT_NAME = 100'940, KEEPER_NAME };
enum Refusal : u32 { NO_GOLD = 3, NO_ROOM = 5, NOT_OFFERED = 10 };
constexpr u32 FIRST_OFFERED = 1'000'000;                // id of the first item that the merchant sells
constexpr u32 FIRST_DROPPED_AGENT = 1000;               // the agent of a dropped item is this plus the item's id
constexpr size_t MAX_ON_GROUND = 12;
constexpr f32 DROP_DISTANCE = 40;

// Buy and Sell return 0 or a Refusal. A quantity of 0 means one item when buying, and the whole stack when selling.
u32 Buy(ServerLink& link, u32 offeredItem, u32 quantity) {
    const std::vector<ServerItem> offered = ServerGetMerchantItems();
    if (offeredItem - FIRST_OFFERED >= offered.size())
        return NOT_OFFERED;
    const ServerItem& item = offered[offeredItem - FIRST_OFFERED];
    // Items that stack are bought as one stack, and others one by one.
    const u32 stackSize = item.info.flags & ITEM_STACKS ? std::max(quantity, 1u) : 1;
    const u32 price = 2 * item.info.value * stackSize;
    for (u32 boughtCount = 0; boughtCount < std::max(quantity, 1u); boughtCount += stackSize) {
        ServerItem stack = item;
        stack.quantity = stackSize;
        if (price > ServerClerk(link).Own().gold)
            return NO_GOLD;
        if (!ServerClerk(link).Carry(stack))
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
    clerk.Consume(id, quantity);
    return 0;
}
void Deal(ServerLink& link, u32 dealType, std::span<const u32> items, std::span<const u8> quantities) {
    const u32 quantity = quantities.empty() ? 0 : quantities[0];
    const u32 result = items.empty()            ? NOT_OFFERED
                       : dealType == VENDOR_BUY ? Buy(link, items[0], quantity)
                                                : Sell(link, items[0], quantity);
    if (result)
        link.Send(MSG_DEAL_FAILED, dealType, result);
    else
        link.Send(MSG_DEAL_DONE, dealType);
}

// On the ground

void PlaceOnGround(ServerLink& link, const ServerItem& item, Vec2 position) {
    auto& ground = link.visit.ground;
    if (ground.size() == MAX_ON_GROUND) {           // the oldest item is removed
        link.Send(MSG_AGENT_REMOVED, ground.begin()->first);
        ground.erase(ground.begin());
    }
    const u32 id = ServerClerk(link).SendNewItem(item);
    ServerAddAgent(link, FIRST_DROPPED_AGENT + id, AG_ITEM, id, position, 0);
    ground[FIRST_DROPPED_AGENT + id] = item;
}
void DropFromInventory(ServerLink& link, u32 id, u32 quantity) {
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
    if (!isGold && !joinsStack && !clerk.AddSentItem(agent - FIRST_DROPPED_AGENT, item))
        return;
    if (isGold)
        ServerGainGold(link, item.quantity);
    link.visit.ground.erase(found);
    link.Send(MSG_PROPERTY, PROPERTY_REACTION, SERVER_PLAYER_AGENT, agent);
    link.Send(MSG_AGENT_REMOVED, agent);
    if (joinsStack)
        link.Send(MSG_ITEM_REMOVED, agent - FIRST_DROPPED_AGENT);
}

void OpenShop(ServerLink& link) {
    std::vector<u32> offeredItems = {0};            // the first entry is only used by collectors
    for (const ServerItem& item : ServerGetMerchantItems())
        ServerSendItem(link, offeredItems.emplace_back(FIRST_OFFERED + offeredItems.size() - 1), item);
    link.Send(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    link.Send(MSG_FIRST_LIST, offeredItems.size(), offeredItems.data());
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
    std::vector<MsgArg> args = {MSG_ITEM, id, info.model, info.type, info.dyeMaterial, info.color, item.recipe,
                                anyProfession, info.flags, info.value, item.key ? item.key : info.model,
                                item.quantity, MsgToArg(name.c_str()), modifiers.size()};
    args.insert(args.end(), modifiers.begin(), modifiers.end());
    link.SendArgs(args);
}

void ServerMoveStorage(ServerInventory& source, ServerInventory& target) {
    target.storedGold += std::exchange(source.storedGold, 0);
    std::erase_if(source.items, [&](const auto& entry) {
        const ServerItem& item = entry.second;
        const bool isStored = item.bag >= SERVER_MATERIALS && item.bag < SERVER_WORN;
        const bool canMove = isStored && std::ranges::none_of(target.items, [&](const auto& other) {
                                 return other.second.bag == item.bag && other.second.slot == item.slot;
                             });
        if (canMove)
            target.items[++target.lastItem] = item;
        return canMove;
    });
}

void ServerItemsOnMapEntered(ServerLink& link) {
    ServerInventory& inventory = ServerClerk(link).Own();
    if (!inventory.lastItem)
        inventory = ServerGetStartingItems(link.world.GetPlayerSummary());
    ServerMoveStorage(link.world.inventories[link.world.account], inventory);
    for (const GcCharacterRecord& character : link.world.accounts[link.world.account].characters)
        if (ServerInventory& other = link.world.inventories[character.name]; &other != &inventory)
            ServerMoveStorage(other, inventory);
    link.Send(MSG_OWN_INVENTORY, SERVER_INVENTORY);
    for (const auto& [id, item] : inventory.items)
        ServerSendItem(link, id, item);
    for (const ServerBag& bag : ServerGetBags())
        link.Send(MSG_BAG, SERVER_INVENTORY, bag.type, bag.id - 1, bag.id, bag.size, bag.container);
    link.Send(MSG_BAG, SERVER_HERO_INVENTORY, BAG_TYPE_EQUIPMENT, BAG_INDEX_NONE, SERVER_HERO_WORN, EQUIP_NONE, 0);
    for (const auto& [id, item] : inventory.items) {
        if (item.bag)
            link.Send(MSG_ITEM_SLOT, item.bag == SERVER_HERO_WORN ? SERVER_HERO_INVENTORY : SERVER_INVENTORY, id,
                      item.bag, item.slot);
    }
    link.Send(MSG_GOLD_GAINED, SERVER_INVENTORY, inventory.gold);
    link.Send(MSG_STORED_GOLD_GAINED, SERVER_INVENTORY, inventory.storedGold);
    link.Send(MSG_SHOWN_EQUIPMENT, inventory.visibilityBits, 0xFF);
    for (u32 set = 0; set < WEAPON_SETS; ++set)
        link.Send(MSG_WEAPON_SET, SERVER_INVENTORY, set, inventory.weapons[set].mainHand,
                  inventory.weapons[set].offHand);
    link.Send(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, inventory.weaponSet);
    ServerClerk(link).SendWornItems();
    ServerArenaOnMapEntered(link);
    ServerAddCharacter(link, {SERVER_MERCHANT, MERCHANT_NAME, CHARACTER_VILLAGER_FILE, {-320, 200}, CHAR_RESIDENT});
    ServerAddCharacter(link, {SERVER_KEEPER, KEEPER_NAME, CHARACTER_VILLAGER_FILE, {-340, 110}, CHAR_RESIDENT});
}

void ServerGainGold(ServerLink& link, u32 amount) {
    ServerClerk clerk(link);
    clerk.SetGold(clerk.Own().gold + amount, clerk.Own().storedGold);
}

bool ServerPayGold(ServerLink& link, u32 amount) {
    ServerClerk clerk(link);
    if (amount > clerk.Own().gold)
        return false;
    clerk.SetGold(clerk.Own().gold - amount, clerk.Own().storedGold);
    return true;
}

void ServerDropAtPlayer(ServerLink& link, const ServerItem& item) {
    PlaceOnGround(link, item, ServerGetPlayerPosition(link.visit) + Vec2{0, DROP_DISTANCE});
}

void ServerDropLoot(ServerLink& link, Vec2 position) {
    const u32 lootIndex = ServerClerk(link).Own().lootCount++;
    PlaceOnGround(link, ServerGetLoot(lootIndex), position + Vec2{DROP_DISTANCE, 0});
    PlaceOnGround(link, ServerGetGold(20 + lootIndex % 3 * 7), position - Vec2{DROP_DISTANCE, 0});
}

bool ServerItemsHandleMessage(ServerLink& link, const u32* record) {
    static constexpr u32 storageService = 0, withMaterials = 0x1;
    // Most functions below have the fields of the request as their parameters, in the same order.
    const u32* fields = record + 1;
    switch (record[0]) {
    case REQUEST_DESTROY_ITEM: ServerClerk(link).Consume(fields[0], ~0u); break;
    case REQUEST_DYE_ITEM: ServerClerk(link).ApplyDyes(fields[0], std::get<1>(ItMsgSendDye.Take(record))); break;
    case REQUEST_MOVE_ITEM: ServerClerk(link).Move(fields[0], fields[1], fields[2]); break;
    case REQUEST_SPLIT_STACK: ServerClerk(link).Split(fields[0], fields[1], fields[2], fields[3]); break;
    case REQUEST_STORE_GOLD: ServerClerk(link).MoveGold(fields[0], fields[1]); break;
    case REQUEST_DROP_ITEM: DropFromInventory(link, fields[0], fields[1]); break;
    case REQUEST_DROP_GOLD:
        if (fields[0] && ServerPayGold(link, fields[0]))
            ServerDropAtPlayer(link, ServerGetGold(fields[0]));
        break;
    case REQUEST_PICK_UP:
        ServerApproach(link, fields[0], [&link, agent = fields[0]] { PickUp(link, agent); });
        break;
    case REQUEST_EQUIP: ServerClerk(link).Equip(fields[0]); break;
    case REQUEST_WEAPON_SET: ServerClerk(link).ChooseWeapons(fields[0]); break;
    case REQUEST_UNEQUIP:
        ServerClerk(link).Move(ServerClerk(link).FindItemAt(SERVER_WORN, fields[0]), fields[1], fields[2]);
        break;
    case REQUEST_SET_EQUIPMENT_VISIBILITY: ServerClerk(link).SetVisibility(fields[0], fields[1]); break;
    case REQUEST_TALK:
        if (fields[0] == SERVER_MERCHANT)
            ServerApproach(link, SERVER_MERCHANT, [&link] { OpenShop(link); });
        else if (fields[0] == SERVER_KEEPER)
            ServerApproach(link, SERVER_KEEPER,
                           [&link] { link.Send(MSG_SERVICE_OPENED, SERVER_KEEPER, storageService, withMaterials); });
        return fields[0] == SERVER_MERCHANT || fields[0] == SERVER_KEEPER;
    case REQUEST_VENDOR_DEAL:
    case REQUEST_VENDOR_DEAL_QUANTITIES: {
        if (fields[0] != VENDOR_BUY && fields[0] != VENDOR_SELL)
            return false;
        const bool isBuying = fields[0] == VENDOR_BUY;
        if (record[0] == REQUEST_VENDOR_DEAL) {
            const auto [dealType, payment, soldItems, price, boughtItems] = CharMsgTrade.Take(record);
            Deal(link, dealType, isBuying ? boughtItems : soldItems, {});
        } else {
            const auto [dealType, payment, soldItems, soldQuantities, price, boughtItems, boughtQuantities] =
                CharMsgTradeStacks.Take(record);
            Deal(link, dealType, isBuying ? boughtItems : soldItems, isBuying ? boughtQuantities : soldQuantities);
        }
        break;
    }
    default: return ServerArenaHandleMessage(link, record) || ServerKitsHandleMessage(link, record);
    }
    return true;
}
