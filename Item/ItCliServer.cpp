/*
 * Applies the server's messages about items, bags, gold and weapon sets to the state in
 * ItCliContext, then tells the windows and the views of items on the ground. Messages that name
 * unknown objects or numbers out of range are mostly refused and logged before anything changes.
 * An item's place is stored twice, as the item's own slot and as the id in the bag's slot, and
 * RemoveFromSlot and PutIntoSlot keep the two in step. Events follow the change that they report,
 * because windows may read the new state while they handle them. Items on the ground are tracked
 * separately, by agent.
 */
#include "Item/ItCliServer.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgNotify.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ClientContext.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstItem.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"
#include "Item/ItCliEvent.h"
#include "Net/Conn/GameMsg.h"

using namespace ItemClient;

namespace {

// Far more than any map has. A server that sends more is faulty.
constexpr size_t MAX_ITEMS = 100'000, MAX_INVENTORIES = 256, MAX_BAGS = 64;

// The default argument is evaluated at the call, so the log names the function that refused the
// message. Helpers such as RequireItem take a `caller` of their own and pass it on, otherwise the
// log would name the helper.
void Refuse(u32 id, const char* reason, const char* caller = __builtin_FUNCTION()) {
    GameMsgRefuse(caller, id, reason);
}

// Return null and log an error if there is no such object.
CItem* RequireItem(u32 id, const char* caller = __builtin_FUNCTION()) {
    CItem* item = FindItem(id);
    if (!item)
        Refuse(id, "No such item", caller);
    return item;
}
Inventory* RequireInventory(u32 id, const char* caller = __builtin_FUNCTION()) {
    Inventory* inventory = FindInventory(id);
    if (!inventory)
        Refuse(id, "No such inventory", caller);
    return inventory;
}
Bag* RequireBag(u32 inventoryId, u32 id, const char* caller = __builtin_FUNCTION()) {
    Inventory* inventory = FindInventory(inventoryId);
    Bag* bag = inventory ? inventory->FindBag(id) : nullptr;
    if (!bag)
        Refuse(id, "No such bag", caller);
    return bag;
}

// The inventories of heroes are created when their first bag is received.
Inventory* GetOrCreateInventory(u32 id) {
    auto& inventories = ItCliContext::Get().inventories;
    // An inventory that already exists is returned even when the limit is reached. The id 0 is
    // refused because an ItemSlot with inventory 0 means that the item is in no slot.
    if (id && (inventories.contains(id) || inventories.size() < MAX_INVENTORIES))
        return &inventories[id];
    Refuse(id, "Invalid id, or too many inventories");
    return nullptr;
}

// The map is keyed by agent, so finding an item means going through all entries. The loop doesn't
// stop at the first match, as several agents may refer to the same item.
void RefreshGroundItem(u32 item) {
    for (const auto& [agent, groundItem] : ItCliContext::Get().groundItems) {
        if (groundItem == item)
            AgentViewItemRefresh(agent);
    }
}
void NotifyItemChanged(u32 item) {
    NotifyWindows(UI_MSG_ITEM_CHANGED, ItemMsg{item});
    RefreshGroundItem(item);
}

// Applies `change` to the item and then sends the events, so that windows see the new values. If
// the item is unknown, `change` isn't called and nothing is sent.
template <typename Change>
void ChangeItem(u32 id, const Change& change, const char* caller = __builtin_FUNCTION()) {
    if (CItem* item = RequireItem(id, caller)) {
        change(*item);
        NotifyItemChanged(id);
    }
}

// Call this when the server has moved one of these items, even if the player didn't request it.
void RemovePendingMove(u32 first, u32 second) {
    auto& moves = ItCliContext::Get().moves;
    const auto movesItem = [=](const Move& move) { return move.item == first || move.item == second; };
    // Requests are appended to the list, so the first match is the oldest. Only that one is
    // removed: if the player moved an item to slot 3 and then to slot 5, the answer to the first
    // move leaves the second one pending.
    const auto oldest = std::ranges::find_if(moves, movesItem);
    if (oldest != moves.end())
        moves.erase(oldest);
}

void RemovePendingMove(u32 item) { RemovePendingMove(item, item); }

// Returns the slot that the item was in.
ItemSlot RemoveFromSlot(u32 id) {
    CItem* item = FindItem(id);
    Bag* bag = item ? FindBagWithItem(*item) : nullptr;
    // An item that doesn't exist or is in no bag gives an empty slot, which NotifyItemLeftSlot
    // ignores. Callers can therefore pass the id 0 of an empty slot.
    if (!bag)
        return {};
    bag->slots[item->slot.index] = 0;
    return std::exchange(item->slot, {});
}
// The slot must exist and be empty.
void PutIntoSlot(u32 id, const ItemSlot& slot) {
    CItem& item = *FindItem(id);
    // This must come first, because FindBagWithItem below finds the bag through the item's slot.
    item.slot = slot;
    // Placing an item cancels an earlier ItCliOnEquipmentHidden, in line with NotifyItemPlaced,
    // which reports equipment as shown.
    item.isShown = true;
    FindBagWithItem(item)->slots[slot.index] = id;
}

// Returns true if the player carries or wears the items in this slot.
bool IsCarriedOrWorn(const ItemSlot& slot) {
    Inventory* inventory = FindInventory(ItCliGetInventoryAgent());
    const bool isOwn = inventory && slot.inventory == ItCliGetInventoryAgent();
    const Bag* bag = isOwn ? inventory->FindBag(slot.bagId) : nullptr;
    // The equipment bag is recognised by its type, since ItCliOnBag stores it with the index
    // BAG_INDEX_NONE.
    return bag && (bag->type == BAG_TYPE_EQUIPMENT || bag->index < BAG_CARRIED);
}

// Call this when the item is already in its new slot.
void NotifyItemLeftSlot(u32 id, const ItemSlot& oldSlot) {
    if (!oldSlot.inventory)
        return;
    // The old bag must still exist here, so a bag has to be emptied before it is erased.
    const Bag& bag = *FindInventory(oldSlot.inventory)->FindBag(oldSlot.bagId);
    if (bag.type == BAG_TYPE_EQUIPMENT)
        NotifyWindows(UI_MSG_ITEM_UNEQUIPPED, ItemEquipMsg{oldSlot.inventory, id, oldSlot.index, false});
    else
        NotifyWindows(UI_MSG_ITEM_REMOVED, ItemSlotMsg{oldSlot.inventory, id, bag.index, oldSlot.index});
    const ItemSlot& newSlot = FindItem(id)->slot;
    // This event is sent in addition to the one above. Moving an item from a carried bag to
    // storage counts as losing it; moving it between two carried bags doesn't.
    if (!newSlot.inventory || (IsCarriedOrWorn(oldSlot) && !IsCarriedOrWorn(newSlot)))
        NotifyWindows(UI_MSG_ITEM_LOST, ItemMsg{id});
}
void NotifyItemPlaced(u32 id) {
    const ItemSlot& slot = FindItem(id)->slot;
    const Bag& bag = *FindBagWithItem(*FindItem(id));
    if (bag.type == BAG_TYPE_EQUIPMENT)
        NotifyWindows(UI_MSG_ITEM_EQUIPPED, ItemEquipMsg{slot.inventory, id, slot.index, true});
    else
        NotifyWindows(UI_MSG_ITEM_ADDED, ItemSlotMsg{slot.inventory, id, bag.index, slot.index});
}

// The argument is evaluated before the call, so the item is already out of its slot when the
// events are sent. Its record must still exist at that time.
void RemoveFromInventory(u32 id) { NotifyItemLeftSlot(id, RemoveFromSlot(id)); }

// If the bag becomes smaller, the items in the removed slots leave the inventory.
void ResizeBag(Bag& bag, u32 size) {
    // EQUIP_NONE stands for "not equipped", so it must not become the index of a real slot.
    if (bag.type == BAG_TYPE_EQUIPMENT)
        size = std::min<u32>(size, EQUIP_NONE);
    // The items leave while their slots still exist, because RemoveFromSlot writes to them. Going
    // from 10 slots to 8 empties slots 8 and 9 and then cuts them off. If the bag grows, the loop
    // does nothing and the new slots are 0.
    for (size_t slot = size; slot < bag.slots.size(); ++slot)
        RemoveFromInventory(bag.slots[slot]);
    bag.slots.resize(size);
}
// Empties a bag without notifying the windows.
void ClearBag(Bag& bag) {
    // The items keep their records and only lose their place. Both sides are reset, so that no
    // item refers to a bag that is about to disappear.
    for (u32& slot : bag.slots) {
        if (CItem* item = FindItem(std::exchange(slot, 0)))
            item->slot = {};
    }
}

void SetEquipmentShown(u32 inventory, u32 id, bool isShown) {
    const u32 slot = ItCliGetItemEquipSlot(id);
    // Being equipped isn't enough: the item could be worn in another inventory, such as a hero's,
    // and the event would then name the wrong one.
    if (slot == EQUIP_NONE || ItCliGetItemOwner(id) != inventory)
        return Refuse(id, "The item isn't equipped in this inventory");
    FindItem(id)->isShown = isShown;
    NotifyWindows(UI_MSG_ITEM_EQUIPPED, ItemEquipMsg{inventory, id, slot, isShown});
}

// `amount` is Inventory::carriedGold or Inventory::storedGold.
void ChangeGold(u32 id, u32 Inventory::*amount, s64 change, FrameEvent<InventoryMsg> event) {
    if (Inventory* inventory = RequireInventory(id)) {
        // The sum is calculated with 64 bits, so it can't wrap around before it is limited. With
        // 100 gold, a loss of 150 gives -50, which becomes 0.
        inventory->*amount = u32(std::clamp<s64>(inventory->*amount + change, 0, UINT32_MAX));
        NotifyWindows(event, InventoryMsg{id, inventory->*amount});
    }
}

CItem* StoreItem(u32 id, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession, u32 flags,
                 u32 value) {
    auto& items = ItCliContext::Get().items;
    // An existing item can still be updated when the table is full. The id 0 is refused because it
    // marks an empty slot.
    if (!id || type >= ITEM_TYPE_NONE || (items.size() >= MAX_ITEMS && !items.contains(id))) {
        Refuse(id, "Invalid id or type, or too many items");
        return nullptr;
    }
    CItem& item = items[id];
    // Only the basic data is overwritten. If the item already exists, it keeps its slot, its
    // details and its weapon sets.
    item.info = {model, u8(type), u8(dyeMaterial), u16(color), value, flags};
    // A recipe or profession above the valid range is stored as the limit, which lies just past
    // the usable values or stands for none.
    item.recipe = std::min(recipe, ITEM_NO_RECIPE);
    item.profession = std::min(profession, PROFESSION_COUNT);
    return &item;
}

void StoreDetails(CItem& item, u32 collectKey, u32 quantity, const char16_t* name, MsgRowList<u32> modifiers) {
    item.hasDetails = true;
    item.collectKey = collectKey;
    // Larger quantities are cut to 65535, so 70000 is stored as 65535.
    item.quantity = std::min<u32>(quantity, UINT16_MAX);
    // An invalid name is stored as an empty one, for which ItCliBuildItemName shows its
    // placeholder.
    item.name = TextIsValidCoded(name) ? name : u"";
    const std::span values = modifiers.Words().subspan(1);          // without the number of rows
    item.modifiers.assign(values.begin(), values.end());
}

// An inventory can only have one equipment bag. Its other bags must all have different indices.
bool CanAddBag(Inventory& inventory, u32 type, u32 index, u32 bagId) {
    if (!bagId || inventory.FindBag(bagId) || index > BAG_INDEX_NONE || inventory.bags.size() >= MAX_BAGS)
        return false;
    // The index of an equipment bag isn't compared with the others, since ItCliOnBag replaces it
    // with BAG_INDEX_NONE.
    if (type == BAG_TYPE_EQUIPMENT)
        return !inventory.FindEquipmentBag();
    return !inventory.FindBagByIndex(index);
}

// CreateGroundItem has already made the map entry when these notices arrive. The entry and the
// view then live until the agent is removed.
void OnGroundItem(const AgNotification& notification) {
    auto& groundItems = ItCliContext::Get().groundItems;
    const auto found = groundItems.find(notification.agent);
    if (found == groundItems.end())
        return;
    if (notification.type == AG_NOTICE_CREATED) {
        AgentViewCreateItem(notification.agent, found->second);
    } else if (notification.type == AG_NOTICE_REMOVED) {
        // The iterator is invalid after this, so the view is destroyed by the agent's id.
        // RefreshGroundItem no longer finds the agent from here on.
        groundItems.erase(found);
        AgentViewDestroyItem(notification.agent);
    }
}
AgRecord CreateGroundItem(u32 agent, u32 kindValue) {
    // Only the lower 28 bits are the item's id, so 0x30000012 gives 0x12.
    const u32 item = kindValue & 0xFFFFFFF;             // the item itself may be received later
    // The record holds the address of the value in the map, so the map must keep its values in
    // place when other entries are added.
    return {OnGroundItem, &(ItCliContext::Get().groundItems[agent] = item)};
}
// Registers the agent kind during static initialisation. The comma expression only serves to give
// the constant a value.
const bool s_isRegistered = (AgRegisterKind(AG_ITEM, CreateGroundItem), true);

}  // namespace

void ItCliOnItem(u32 item, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession, u32 flags,
                 u32 value) {
    // This must be read before StoreItem, which creates the record. A new item isn't reported to
    // the windows, but an agent on the ground may already have been waiting for its data.
    const bool existed = FindItem(item);
    if (StoreItem(item, model, type, dyeMaterial, color, recipe, profession, flags, value))
        existed ? NotifyItemChanged(item) : RefreshGroundItem(item);
}
void ItCliOnItemDetails(u32 item, u32 collectKey, u32 quantity, const char16_t* name, MsgRowList<u32> modifiers) {
    ChangeItem(item, [&](CItem& record) { StoreDetails(record, collectKey, quantity, name, modifiers); });
}
void ItCliOnItemAndDetails(u32 item, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession,
                           u32 flags, u32 value, u32 collectKey, u32 quantity, const char16_t* name,
                           MsgRowList<u32> modifiers) {
    // StoreItem sends no event itself, so the windows are notified once, when the details are
    // complete as well.
    if (StoreItem(item, model, type, dyeMaterial, color, recipe, profession, flags, value))
        ItCliOnItemDetails(item, collectKey, quantity, name, modifiers);
}
void ItCliOnItemRemoved(u32 item) {
    if (!RequireItem(item))
        return;
    // The item must leave its slot before its record is erased, because NotifyItemLeftSlot still
    // reads the record.
    RemoveFromInventory(item);
    ItCliContext::Get().items.erase(item);
}

void ItCliOnItemExtraFlags(u32 item, u32 flags) { ChangeItem(item, [=](CItem& record) { record.extraFlags = flags; }); }
void ItCliOnItemCustomized(u32 item, const char16_t* name) {
    ChangeItem(item, [=](CItem& record) { record.customizedFor = name; });
}
void ItCliOnItemCollectKey(u32 item, u32 key) { ChangeItem(item, [=](CItem& record) { record.collectKey = key; }); }
void ItCliOnItemAppearance(u32 item, u32 colorAndMaterial) {
    ChangeItem(item, [=](CItem& record) {
        // The lower 16 bits are the colour and the next 8 are the dye material: 0x50012 gives
        // colour 0x12 and material 5.
        record.info.color = u16(colorAndMaterial);
        record.info.dyeMaterial = u8(colorAndMaterial >> 16);
    });
}
void ItCliOnItemModel(u32 item, u32 model, u32 flags, u32 value) {
    ChangeItem(item, [=](CItem& record) {
        record.info.model = model;
        record.info.flags = flags;
        record.info.value = value;
    });
}
void ItCliOnItemQuantity(u32 item, u32 quantity) {
    ChangeItem(item, [=](CItem& record) { record.quantity = quantity; });
}
void ItCliOnItemWeaponSets(u32 item, u32 sets) { ChangeItem(item, [=](CItem& record) { record.weaponSets = sets; }); }
void ItCliOnItemColor(u32 item, u32 color) {
    // Unlike ItCliOnItemAppearance, this keeps the dye material, and it sends UI_MSG_ITEM_COLOR in
    // place of the general change event.
    if (CItem* record = RequireItem(item)) {
        record->info.color = u16(color);
        NotifyWindows(UI_MSG_ITEM_COLOR, item);
    }
}
// Changes no records and only chooses an event. Two ids mean a replacement, a new id alone an
// appearance, and an old id alone a disappearance; if both are 0, nothing is sent.
void ItCliOnItemReplaced(u32 oldItem, u32 newItem) {
    if (newItem)
        NotifyWindows(oldItem ? UI_MSG_ITEM_REPLACED : UI_MSG_ITEM_APPEARED, newItem);
    else if (oldItem)
        NotifyWindows(UI_MSG_ITEM_DISAPPEARED, oldItem);
}
void ItCliOnGroundItemOwner(u32 agent, u32, u32 owner) {
    if (!ItCliContext::Get().groundItems.contains(agent))
        return Refuse(agent, "The agent isn't an item on the ground");
    AgentViewItemSetOwner(agent, owner);
}

void ItCliOnItemPlaced(u32 inventory, u32 item, u32 bagId, u32 slot) {
    const Bag* bag = RequireBag(inventory, bagId);
    if (!bag || !RequireItem(item))
        return;
    // A slot that already holds this same item is accepted, so a repeated message does no harm.
    if (slot >= bag->slots.size() || (bag->slots[slot] && bag->slots[slot] != item))
        return Refuse(slot, "The slot doesn't exist or is in use");
    // This comes after the checks, so a refused message leaves the player's pending move as it is.
    RemovePendingMove(item);
    // The old slot must be emptied first. PutIntoSlot overwrites the item's slot, and the old bag
    // would otherwise keep the id.
    const ItemSlot oldSlot = RemoveFromSlot(item);
    PutIntoSlot(item, {inventory, bagId, slot});
    NotifyItemLeftSlot(item, oldSlot);
    NotifyItemPlaced(item);
}
// The item only leaves its inventory and keeps its record; ItCliOnItemRemoved deletes it.
void ItCliOnItemTaken(u32, u32 item) {
    if (RequireItem(item))
        RemoveFromInventory(item);
}
void ItCliOnItemsExchanged(u32, u32 first, u32 second) {
    const CItem *firstItem = RequireItem(first), *secondItem = RequireItem(second);
    if (!firstItem || !secondItem)
        return;
    // With the same id twice, the second RemoveFromSlot would return an empty slot, and
    // PutIntoSlot would find no bag for it.
    if (first == second || !firstItem->slot.inventory || !secondItem->slot.inventory)
        return Refuse(first, "The items aren't in two different slots");
    // An exchange answers a single request, which may name either of the two items, so one pending
    // move is removed and not one for each item.
    RemovePendingMove(first, second);
    // Both slots are emptied before either is filled, because PutIntoSlot needs an empty one. The
    // events wait until both items are in place, so no window sees half of the exchange.
    const ItemSlot firstSlot = RemoveFromSlot(first), secondSlot = RemoveFromSlot(second);
    PutIntoSlot(first, secondSlot);
    PutIntoSlot(second, firstSlot);
    NotifyItemLeftSlot(first, firstSlot);
    NotifyItemLeftSlot(second, secondSlot);
    NotifyItemPlaced(first);
    NotifyItemPlaced(second);
}
// This message names the slot, while the one for showing names the item, so the item is looked up
// first.
void ItCliOnEquipmentHidden(u32 inventory, u32 slot) {
    SetEquipmentShown(inventory, ItCliGetEquippedItem(inventory, slot), false);
}
void ItCliOnEquipmentShown(u32 inventory, u32 item) { SetEquipmentShown(inventory, item, true); }

void ItCliOnOwnInventory(u32 inventory) {
    // This message may arrive before the first bag, so the inventory is created here if necessary.
    if (!GetOrCreateInventory(inventory))
        return;
    ItCliContext::Get().ownInventory = inventory;
    NotifyWindows(UI_MSG_INVENTORY_READY, InventoryMsg{inventory, 0});
}
void ItCliOnInventoryRemoved(u32 id) {
    Inventory* inventory = RequireInventory(id);
    if (!inventory)
        return;
    // The items outlive the inventory. If they kept their slots, a later move would look for their
    // old bag in an inventory that is gone.
    for (auto& [bagId, bag] : inventory->bags)
        ClearBag(bag);
    ItCliContext& context = ItCliContext::Get();
    context.inventories.erase(id);
    if (context.ownInventory == id)
        context.ownInventory = 0;
}

void ItCliOnBag(u32 id, u32 type, u32 index, u32 bagId, u32 size, u32 container) {
    Inventory* inventory = GetOrCreateInventory(id);
    if (!inventory)
        return;
    if (!CanAddBag(*inventory, type, index, bagId))
        return Refuse(bagId, "The bag's id or index is invalid or in use");
    const u32 storedIndex = type == BAG_TYPE_EQUIPMENT ? u32(BAG_INDEX_NONE) : index;
    Bag& bag = inventory->bags[bagId];
    bag = {.id = bagId, .type = type, .index = storedIndex, .container = container, .slots = {}};
    // The bag starts without slots and gets them here, so that the limit for equipment bags
    // applies. ResizeBag needs the type that was set above.
    ResizeBag(bag, size);
    NotifyWindows(UI_MSG_BAG_ADDED, BagMsg{id, bag.index, container});
}
void ItCliOnBagRemoved(u32 inventory, u32 bagId) {
    Bag* bag = RequireBag(inventory, bagId);
    if (!bag)
        return;
    // The index is copied because the event is sent after the bag has been erased.
    const u32 index = bag->index;
    // This reports every item in the bag as removed while the bag can still be found.
    ResizeBag(*bag, 0);
    FindInventory(inventory)->bags.erase(bagId);
    NotifyWindows(UI_MSG_BAG_REMOVED, BagMsg{inventory, index, 0});
}
void ItCliOnBagMoved(u32 inventory, u32 index, u32 bagId, u32 size, u32 container) {
    Bag* bag = RequireBag(inventory, bagId);
    if (!bag)
        return;
    const Bag* other = FindInventory(inventory)->FindBagByIndex(index);
    // The bag may keep its own index, for example when only its size or container changes.
    // BAG_INDEX_NONE is refused because it is used below for a bag that is between two places.
    if (index >= BAG_INDEX_NONE || bag->type == BAG_TYPE_EQUIPMENT || (other && other != bag))
        return Refuse(index, "The bag can't have this index");
    // Items that no longer fit are reported here with the old index, under which the windows still
    // know the bag.
    ResizeBag(*bag, size);
    // The windows look for the bags by their index during the first event, and must not find this one.
    const u32 oldIndex = bag->index;
    bag->index = BAG_INDEX_NONE;
    NotifyWindows(UI_MSG_BAG_REMOVED, BagMsg{inventory, oldIndex, 0});
    bag->index = index;
    bag->container = container;
    NotifyWindows(UI_MSG_BAG_ADDED, BagMsg{inventory, index, container});
}
void ItCliOnBagSize(u32 inventory, u32 bagId, u32 size) {
    if (Bag* bag = RequireBag(inventory, bagId)) {
        ResizeBag(*bag, size);
        // The event carries the size after ResizeBag, which can be smaller than `size` for an
        // equipment bag.
        NotifyWindows(UI_MSG_BAG_RESIZED, BagMsg{inventory, bag->index, u32(bag->slots.size())});
    }
}
void ItCliOnBagEmptied(u32 inventory, u32 bagId) {
    if (Bag* bag = RequireBag(inventory, bagId)) {
        const u32 size = u32(bag->slots.size());
        // Shrinking the bag to 0 reports each item as removed, and restoring the size adds empty
        // slots.
        ResizeBag(*bag, 0);
        ResizeBag(*bag, size);
        NotifyWindows(UI_MSG_BAG_REPLACED, BagMsg{inventory, bag->index, 0});
    }
}
void ItCliOnBagsExchanged(u32 id, u32 first, u32 second) {
    Inventory* inventory = RequireInventory(id);
    if (!inventory)
        return;
    if (first >= BAG_INDEX_NONE || second >= BAG_INDEX_NONE)
        return Refuse(std::max(first, second), "No such bag");
    // Both bags are looked up before an index changes, otherwise the second search could find the
    // first bag. One of them may be missing: exchanging a bag at 1 with nothing at 3 just moves it
    // to 3.
    Bag *firstBag = inventory->FindBagByIndex(first), *secondBag = inventory->FindBagByIndex(second);
    if (firstBag)
        firstBag->index = second;
    if (secondBag)
        secondBag->index = first;
    NotifyWindows(UI_MSG_BAGS_EXCHANGED, BagMsg{id, first, second});
}

void ItCliOnGoldGained(u32 inventory, u32 amount) {
    ChangeGold(inventory, &Inventory::carriedGold, amount, UI_MSG_GOLD_CHANGED);
}
void ItCliOnGoldLost(u32 inventory, u32 amount) {
    // The amount is widened before it is negated. As a u32, -5 would be 4294967291 and would add
    // gold.
    ChangeGold(inventory, &Inventory::carriedGold, -s64(amount), UI_MSG_GOLD_CHANGED);
}
void ItCliOnStoredGoldGained(u32 inventory, u32 amount) {
    // The answer to ItCliSetGold is registered before the event, so that windows reading the
    // stored gold during it don't find the pending request in its earlier state.
    ItCliContext::Get().storedGold.OnAnswer();
    ChangeGold(inventory, &Inventory::storedGold, amount, UI_MSG_STORED_GOLD_CHANGED);
}
void ItCliOnStoredGoldLost(u32 inventory, u32 amount) {
    ItCliContext::Get().storedGold.OnAnswer();
    ChangeGold(inventory, &Inventory::storedGold, -s64(amount), UI_MSG_STORED_GOLD_CHANGED);
}

void ItCliOnWeaponSet(u32 inventoryId, u32 set, u32 mainHand, u32 offHand) {
    Inventory* inventory = RequireInventory(inventoryId);
    if (!inventory)
        return;
    if (set >= WEAPON_SETS)
        return Refuse(set, "No such weapon set");
    // The new set is stored before the items are updated, since each update sends an event during
    // which windows may read the set.
    const WeaponSet oldSet = std::exchange(inventory->weaponSets[set], {mainHand, offHand});
    // Update the items that were added to the set or removed from it. If an id occurs twice, the item is up to date the
    // second time.
    for (u32 id : {oldSet.mainHand, oldSet.offHand, mainHand, offHand}) {
        const CItem* item = FindItem(id);
        if (!item)
            continue;
        const bool wasInSet = item->weaponSets >> set & 1;
        const bool isInSet = id == mainHand || id == offHand;
        // For set 2 the bit is 4, so a mask of 1 becomes 5 when the item joins the set, and 5
        // becomes 1 when it leaves.
        if (isInSet != wasInSet)
            ItCliOnItemWeaponSets(id, item->weaponSets ^ 1u << set);        // inverts the set's bit
    }
    NotifyWindows(UI_MSG_WEAPON_SET_CHANGED, InventoryMsg{inventoryId, set});
}
void ItCliOnWeaponSetChosen(u32 id, u32 set) {
    if (set >= WEAPON_SETS)
        return Refuse(set, "No such weapon set");
    if (Inventory* inventory = RequireInventory(id)) {
        inventory->currentWeaponSet = set;
        NotifyWindows(UI_MSG_WEAPON_SET_CHOSEN, InventoryMsg{id, set});
    }
}
void ItCliOnWeaponSetRefused(u32 reason, u32 value) {
    NotifyWindows(UI_MSG_WEAPON_SET_REFUSED, WeaponSetRefusedMsg{reason, value});
}

void ItCliOnEquipmentTemplate(u32 id, MsgRowList<u8, u16, u8, u16, u16, u16, u16> rows) {
    Inventory* inventory = RequireInventory(id);
    if (!inventory)
        return;
    // The message has at most EquipmentTemplate::MAX_ITEMS rows, so all of them fit.
    EquipmentTemplate equipment;
    // The rows go into a local copy, so if one of them is refused, the inventory's template stays
    // as it was.
    for (auto [slot, item, upgradeCount, upgrade1, upgrade2, upgrade3, color] : rows) {
        EquipmentTemplate::Item& entry = equipment.items[equipment.itemCount++];
        entry = {slot, item, upgradeCount, {upgrade1, upgrade2, upgrade3}, color};
        if (slot >= EQUIP_NONE || item >= PVP_ITEMS || upgradeCount > EquipmentTemplate::MAX_UPGRADES)
            return Refuse(item, "Invalid slot, item or number of upgrades");
        // The count was checked above, so it can be used as an offset here. With a count of 1, the
        // second and third upgrades become 0, and leftover values in them can't fail the next
        // check.
        std::fill(entry.upgrades + upgradeCount, std::end(entry.upgrades), 0);          // ignore unused ones
        if (std::ranges::max(entry.upgrades) >= PVP_UPGRADES || color >= DYE_COLORS)
            return Refuse(item, "No such upgrade or colour");
    }
    // ItCliRequestEquipmentTemplate resets this before it asks the server, so a template that is
    // present after a request is the answer to it.
    inventory->equipmentTemplate = equipment;
    NotifyWindows(UI_MSG_EQUIPMENT_TEMPLATE_READY, id);
}

void ItCliOnBookClose(u32 soundFile) { NotifyWindows(UI_MSG_BOOK_CLOSE, BookMsg{0, soundFile}); }
void ItCliOnBookOpen(u32 book, u32 soundFile) {
    if (RequireItem(book))
        NotifyWindows(UI_MSG_BOOK_OPEN, BookMsg{book, soundFile});
}
// Stores the texts without notifying the windows. A later message for the same kind and page
// replaces them.
void ItCliOnBookPage(u32 kind, u32 page, const char16_t* title, const char16_t* emptyTitle, const char16_t* body,
                     const char16_t* extra) {
    if (kind >= BOOK_KINDS)
        return Refuse(kind, "No such book");
    ItCliContext::Get().bookPages[{kind, page}] = {title, emptyTitle, body, extra};
}
// Nothing is stored for the offer; the player's choice is sent back with ItCliUseSkillTome.
void ItCliOnTome(u32 tome, u32 profession, u32 isElite) {
    if (profession >= PROFESSION_COUNT)
        return Refuse(profession, "No such profession");
    if (RequireItem(tome))
        NotifyWindows(UI_MSG_TOME_OFFER, TomeMsg{tome, profession, isElite != 0});
}

void ItCliOnUpgradeOpened(u32, u32 item, std::span<const u32> components) {
    if (!RequireItem(item))
        return;
    // All components start as 0, which means none, so a shorter list leaves the rest empty. The
    // list must not have more than the three entries of the array.
    ItemSessionMsg upgrade = {item, {}};
    std::ranges::copy(components, upgrade.components);
    NotifyWindows(UI_MSG_UPGRADE_OPENED, upgrade);
}
// This and the handlers below keep no state about the upgrade, so windows that show it must follow
// its progress through the events.
void ItCliOnUpgradeApplied(u32 grade, u32 component) {
    NotifyWindows(UI_MSG_UPGRADE_APPLIED, UpgradeAppliedMsg{grade, component});
}
void ItCliOnUpgradeClosed() { NotifyWindows(UI_MSG_UPGRADE_CLOSED); }
void ItCliOnUpgradeAccepted() { NotifyWindows(UI_MSG_UPGRADE_ACCEPTED); }
void ItCliOnUpgradeRefused(u32 result) { NotifyWindows(UI_MSG_UPGRADE_REFUSED, result); }
