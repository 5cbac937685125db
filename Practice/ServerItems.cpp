#include "Practice/ServerItems.h"
#include "Engine/Agent/AgApi.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/ItMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerArena.h"
#include "Practice/ServerClerk.h"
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
    if (offeredItem < FIRST_OFFERED || offeredItem >= FIRST_OFFERED + offered.size())
        return NOT_OFFERED;
    const ServerItem& item = offered[offeredItem - FIRST_OFFERED];
    // Items that stack are bought as one stack, and others one by one.
    const bool canStack = item.info.flags & ITEM_STACKS;
    const u32 wantedCount = std::max(quantity, 1u);
    const u32 stackSize = canStack ? wantedCount : 1;
    const u32 stackCount = canStack ? 1 : wantedCount;
    const u32 price = 2 * item.info.value * stackSize;
    // If the gold or the space runs out, the player keeps what has been bought so far.
    for (u32 i = 0; i < stackCount; ++i) {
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
    const u32 soldQuantity = quantity ? quantity : item->quantity;
    ServerGainGold(link, item->info.value * soldQuantity);
    clerk.Consume(id, soldQuantity);
    return 0;
}
// Buys or sells an item, and sends the result. The merchant's window never requests more than one item at a time.
void Deal(ServerLink& link, u32 dealType, std::span<const u32> items, std::span<const u8> quantities) {
    const u32 quantity = quantities.empty() ? 0 : quantities[0];
    u32 result = NOT_OFFERED;
    if (!items.empty() && dealType == VENDOR_BUY)
        result = Buy(link, items[0], quantity);
    else if (!items.empty())
        result = Sell(link, items[0], quantity);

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
    dropped.quantity = quantity;
    dropped.bag = 0;
    clerk.Consume(id, quantity);
    ServerDropAtPlayer(link, dropped);
}
// Adds the item to the inventory, unless the bags have no space, and removes it from the ground.
void PickUp(ServerLink& link, u32 agent) {
    const auto found = link.visit.ground.find(agent);
    if (found == link.visit.ground.end())
        return;
    const ServerItem item = found->second;
    const u32 itemId = agent - FIRST_DROPPED_AGENT;
    bool joinsStack = false;
    if (item.info.type == ITEM_TYPE_GOLD) {
        ServerGainGold(link, item.quantity);
    } else {
        ServerClerk clerk(link);
        joinsStack = clerk.AddToStack(item);
        if (!joinsStack && !clerk.AddSentItem(itemId, item))
            return ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(SERVER_BAGS_ARE_FULL));
    }
    link.visit.ground.erase(found);
    link.Send(MSG_PROPERTY, PROPERTY_REACTION, SERVER_PLAYER_AGENT, agent);
    link.Send(MSG_AGENT_REMOVED, agent);
    if (joinsStack)
        link.Send(MSG_ITEM_REMOVED, itemId);
}

// Offers the items of the merchant. The client needs to know an item before it can be offered.
void OpenShop(ServerLink& link) {
    std::vector<u32> offeredItems = {0};            // the first entry is only used by collectors
    for (const ServerItem& item : ServerGetMerchantItems())
        ServerSendItem(link, offeredItems.emplace_back(FIRST_OFFERED + offeredItems.size() - 1), item);
    link.Send(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    link.Send(MSG_FIRST_LIST, offeredItems.size(), offeredItems.data());
    link.Send(MSG_OFFER_ITEMS, VENDOR_BUY, u"");
    link.Send(MSG_OFFER_PRICE, VENDOR_SELL, 0);
}

// Handles a deal with the merchant. Returns false for other types of deals.
bool OnVendorDeal(ServerLink& link, const u32* record) {
    const u32 dealType = record[1];
    if (dealType != VENDOR_BUY && dealType != VENDOR_SELL)
        return false;
    const bool isBuying = dealType == VENDOR_BUY;
    if (record[0] == REQUEST_VENDOR_DEAL) {
        const auto [_, payment, soldItems, price, boughtItems] = CharMsgTrade.Take(record);
        Deal(link, dealType, isBuying ? boughtItems : soldItems, {});
    } else {
        const auto [_, payment, soldItems, soldQuantities, price, boughtItems, boughtQuantities] =
            CharMsgTradeStacks.Take(record);
        Deal(link, dealType, isBuying ? boughtItems : soldItems, isBuying ? boughtQuantities : soldQuantities);
    }
    return true;
}

// Makes the player's character walk to the merchant or the keeper of the storage. Returns false for any other agent.
bool OnTalk(ServerLink& link, u32 agent) {
    static constexpr u32 storageService = 0, withMaterials = 0x1;
    const auto openStorage = [&link] {
        link.Send(MSG_SERVICE_OPENED, SERVER_KEEPER, storageService, withMaterials);
    };
    if (agent == SERVER_MERCHANT)
        ServerApproach(link, agent, [&link] { OpenShop(link); });
    else if (agent == SERVER_KEEPER)
        ServerApproach(link, agent, openStorage);
    else
        return false;
    return true;
}

// Moves the account's storage to `inventory`, which belongs to the current character. Until now, the storage was in the
// inventory of the character that was played last, or under the account's name if there is no such character.
void GatherStorage(ServerLink& link, ServerInventory& inventory) {
    ServerWorld& world = link.world;
    ServerMoveStorage(world.inventories[world.account], inventory);
    for (const GcCharacterRecord& character : world.accounts[world.account].characters) {
        ServerInventory& other = world.inventories[character.name];
        if (&other != &inventory)
            ServerMoveStorage(other, inventory);
    }
}

// Sends the items, the bags, and which item is in which slot.
void SendItems(ServerLink& link, const ServerInventory& inventory) {
    link.Send(MSG_OWN_INVENTORY, SERVER_INVENTORY);
    for (const auto& [id, item] : inventory.items)
        ServerSendItem(link, id, item);
    for (const ServerBag& bag : ServerGetBags())
        link.Send(MSG_BAG, SERVER_INVENTORY, bag.type, bag.id - 1, bag.id, bag.size, bag.container);
    link.Send(MSG_BAG, SERVER_HERO_INVENTORY, BAG_TYPE_EQUIPMENT, BAG_INDEX_NONE, SERVER_HERO_WORN, EQUIP_NONE, 0);
    for (const auto& [id, item] : inventory.items) {
        const u32 owner = item.bag == SERVER_HERO_WORN ? SERVER_HERO_INVENTORY : SERVER_INVENTORY;
        if (item.bag)
            link.Send(MSG_ITEM_ADDED, owner, id, item.bag, item.slot);
    }
}

bool IsSlotTaken(const ServerInventory& inventory, u32 bag, u32 slot) {
    return std::ranges::any_of(inventory.items, [=](const auto& entry) {
        const ServerItem& item = entry.second;
        return item.bag == bag && item.slot == slot;
    });
}

}  // namespace

bool ServerIsDyeable(const ServerItem& item) { return item.info.flags & ITEM_IS_DYED; }

// Sends an item with its modifiers. The client learns later in which slot it is.
void ServerSendItem(ServerLink& link, u32 id, const ServerItem& item) {
    constexpr u32 anyProfession = 11;
    const ItemInfo& info = item.info;
    const u32 flags = ServerIsDyeable(item) ? info.flags : info.flags | ITEM_NO_DYE;
    const u32 albumKey = item.key ? item.key : info.model;      // identifies the item in albums
    const std::u16string name = ServerEncoded(item.name);
    const std::vector<u32> modifiers = ServerGetModifiers(item);
    std::vector<MsgArg> args = {MSG_ITEM, id, info.model, info.type, info.dyeMaterial, info.color, item.recipe,
                                anyProfession, flags, info.value, albumKey, item.quantity, MsgToArg(name.c_str()),
                                modifiers.size()};
    args.insert(args.end(), modifiers.begin(), modifiers.end());
    link.SendArgs(args);
}

// Moves the stored gold and items to the other inventory, except for items whose slot is taken there.
void ServerMoveStorage(ServerInventory& source, ServerInventory& target) {
    const u32 movedGold = std::exchange(source.storedGold, 0);
    target.storedGold += movedGold;
    for (auto entry = source.items.begin(); entry != source.items.end();) {
        const ServerItem& item = entry->second;
        const bool isStored = item.bag >= SERVER_MATERIALS && item.bag < SERVER_WORN;
        if (!isStored || IsSlotTaken(target, item.bag, item.slot)) {
            ++entry;
            continue;
        }
        target.items[++target.lastItem] = item;
        entry = source.items.erase(entry);
    }
}

// Sends the inventory, and adds the merchant and the keeper of the storage. A new character first receives its starting
// items.
void ServerItemsOnMapEntered(ServerLink& link) {
    constexpr u32 allVisibilityBits = 0xFF;
    ServerInventory& inventory = ServerClerk(link).Own();
    if (!inventory.lastItem)
        inventory = ServerGetStartingItems(link.world.GetPlayerSummary());
    GatherStorage(link, inventory);
    SendItems(link, inventory);
    link.Send(MSG_GOLD_GAINED, SERVER_INVENTORY, inventory.gold);
    link.Send(MSG_STORED_GOLD_GAINED, SERVER_INVENTORY, inventory.storedGold);
    link.Send(MSG_SHOWN_EQUIPMENT, inventory.visibilityBits, allVisibilityBits);
    for (u32 set = 0; set < WEAPON_SETS; ++set) {
        const WeaponSet& weapons = inventory.weapons[set];
        link.Send(MSG_WEAPON_SET, SERVER_INVENTORY, set, weapons.mainHand, weapons.offHand);
    }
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

// Handles requests about items, gold and the merchant. Returns false if the message is for another module.
bool ServerItemsHandleMessage(ServerLink& link, const u32* record) {
    ServerClerk clerk(link);
    // Most functions below have the fields of the request as their parameters, in the same order.
    const u32* fields = record + 1;
    switch (record[0]) {
    case REQUEST_DESTROY_ITEM: {
        constexpr u32 wholeStack = ~0u;
        clerk.Consume(fields[0], wholeStack);
        return true;
    }
    case REQUEST_DYE_ITEM: {
        const auto [item, dyes] = ItMsgSendDye.Take(record);
        clerk.ApplyDyes(item, dyes);
        return true;
    }
    case REQUEST_MOVE_ITEM: clerk.Move(fields[0], fields[1], fields[2]); return true;
    case REQUEST_SPLIT_STACK: clerk.Split(fields[0], fields[1], fields[2], fields[3]); return true;
    case REQUEST_STORE_GOLD: clerk.MoveGold(fields[0], fields[1]); return true;
    case REQUEST_DROP_ITEM: DropFromInventory(link, fields[0], fields[1]); return true;
    case REQUEST_DROP_GOLD: {
        const u32 amount = fields[0];
        if (amount && ServerPayGold(link, amount))
            ServerDropAtPlayer(link, ServerGetGold(amount));
        return true;
    }
    case REQUEST_PICK_UP: {
        const u32 agent = fields[0];
        ServerApproach(link, agent, [&link, agent] { PickUp(link, agent); });
        return true;
    }
    case REQUEST_EQUIP: clerk.Equip(fields[0]); return true;
    case REQUEST_WEAPON_SET: clerk.ChooseWeapons(fields[0]); return true;
    case REQUEST_UNEQUIP: {
        const u32 wornSlot = fields[0], bag = fields[1], bagSlot = fields[2];
        clerk.Move(clerk.FindItemAt(SERVER_WORN, wornSlot), bag, bagSlot);
        return true;
    }
    case REQUEST_SET_EQUIPMENT_VISIBILITY: clerk.SetVisibility(fields[0], fields[1]); return true;
    case REQUEST_TALK: return OnTalk(link, fields[0]);
    case REQUEST_VENDOR_DEAL:
    case REQUEST_VENDOR_DEAL_QUANTITIES: return OnVendorDeal(link, record);
    default: return ServerArenaHandleMessage(link, record) || ServerKitsHandleMessage(link, record);
    }
}
