#include "Item/ItCliServer.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgNotify.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstItem.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"
#include "Item/ItCliEvent.h"
#include "Net/Conn/GameMsg.h"


using namespace ItemClient;

namespace {

// Far more than a map has; a server that names more is wrong.
constexpr size_t MAX_ITEMS = 100'000, MAX_INVENTORIES = 256, MAX_BAGS = 64;

void Refuse(u32 id, const char* reason, const char* caller = __builtin_FUNCTION()) {
    GameMsgRefuse(caller, id, reason);
}

// These log what isn't there.
CItem* NeedItem(u32 id, const char* caller = __builtin_FUNCTION()) {
    CItem* item = FindItem(id);
    if (!item)
        Refuse(id, "No such item", caller);
    return item;
}
Inventory* NeedInventory(u32 id, const char* caller = __builtin_FUNCTION()) {
    Inventory* inventory = FindInventory(id);
    if (!inventory)
        Refuse(id, "No such inventory", caller);
    return inventory;
}
Bag* NeedBag(u32 inventoryId, u32 id, const char* caller = __builtin_FUNCTION()) {
    Inventory* inventory = FindInventory(inventoryId);
    Bag* bag = inventory ? inventory->FindBag(id) : nullptr;
    if (!bag)
        Refuse(id, "No such bag", caller);
    return bag;
}

// Those of heroes begin with their first bag.
Inventory* MakeInventory(u32 id) {
    auto& inventories = ItCliContext::Get().inventories;
    if (id && (inventories.contains(id) || inventories.size() < MAX_INVENTORIES))
        return &inventories[id];
    Refuse(id, "No room for it");
    return nullptr;
}

void RefreshOnGround(u32 item) {
    for (const auto& [agent, lying] : ItCliContext::Get().groundItems) {
        if (lying == item)
            AgentViewItemRefresh(agent);
    }
}
void TellChanged(u32 item) {
    NotifyWindows(UI_MSG_ITEM_CHANGED, ItemMsg{item});
    RefreshOnGround(item);
}

template <typename Change>
void ChangeItem(u32 id, const Change& change, const char* caller = __builtin_FUNCTION()) {
    if (CItem* item = NeedItem(id, caller)) {
        change(*item);
        TellChanged(id);
    }
}

// The server has moved one of them, as the player asked or for its own reasons.
void AnswerMove(u32 first, u32 second) {
    auto& moves = ItCliContext::Get().moves;
    const auto isMeant = [=](const Move& move) { return move.item == first || move.item == second; };
    if (const auto oldest = std::ranges::find_if(moves, isMeant); oldest != moves.end())
        moves.erase(oldest);
}

// Gives where it lay.
ItemSlot Lift(u32 id) {
    CItem* item = FindItem(id);
    Bag* bag = item ? FindBagOf(*item) : nullptr;
    if (!bag)
        return {};
    bag->slots[item->place.slot] = 0;
    return std::exchange(item->place, {});
}
// Into an empty slot that exists.
void Lay(u32 id, const ItemSlot& place) {
    CItem& item = *FindItem(id);
    item.place = place;
    item.isShown = true;
    FindBagOf(item)->slots[place.slot] = id;
}

// The player carries or wears what lies there.
bool IsAtHand(const ItemSlot& place) {
    Inventory* own = FindInventory(ItCliGetInventoryAgent());
    const Bag* bag = own && place.inventory == ItCliGetInventoryAgent() ? own->FindBag(place.bagId) : nullptr;
    return bag && (bag->type == BAG_TYPE_EQUIPMENT || bag->index < BAG_CARRIED);
}

void TellLeft(u32 id, const ItemSlot& place) {
    if (!place.inventory)
        return;
    const Bag& bag = *FindInventory(place.inventory)->FindBag(place.bagId);
    if (bag.type == BAG_TYPE_EQUIPMENT)
        NotifyWindows(UI_MSG_ITEM_UNEQUIPPED, ItemEquipMsg{place.inventory, id, place.slot, false});
    else
        NotifyWindows(UI_MSG_ITEM_REMOVED, ItemSlotMsg{place.inventory, id, bag.index, place.slot});
    if (const ItemSlot& now = FindItem(id)->place; !now.inventory || (IsAtHand(place) && !IsAtHand(now)))
        NotifyWindows(UI_MSG_ITEM_LOST, ItemMsg{id});
}
void TellCame(u32 id) {
    const ItemSlot& place = FindItem(id)->place;
    const Bag& bag = *FindBagOf(*FindItem(id));
    if (bag.type == BAG_TYPE_EQUIPMENT)
        NotifyWindows(UI_MSG_ITEM_EQUIPPED, ItemEquipMsg{place.inventory, id, place.slot, true});
    else
        NotifyWindows(UI_MSG_ITEM_ADDED, ItemSlotMsg{place.inventory, id, bag.index, place.slot});
}

void TakeOut(u32 id) { TellLeft(id, Lift(id)); }

// What lay behind its new end lies nowhere then.
void Resize(Bag& bag, u32 size) {
    if (bag.type == BAG_TYPE_EQUIPMENT)
        size = std::min<u32>(size, EQUIP_NONE);
    for (size_t slot = size; slot < bag.slots.size(); ++slot)
        TakeOut(bag.slots[slot]);
    bag.slots.resize(size);
}
void ForgetItemsOf(Bag& bag) {
    for (u32& slot : bag.slots) {
        if (CItem* item = FindItem(std::exchange(slot, 0)))
            item->place = {};
    }
}

void SetShown(u32 inventory, u32 id, bool isShown) {
    const u32 slot = ItCliGetItemEquipSlot(id);
    if (slot == EQUIP_NONE || ItCliGetItemOwner(id) != inventory)
        return Refuse(id, "It isn't worn there");
    FindItem(id)->isShown = isShown;
    NotifyWindows(UI_MSG_ITEM_EQUIPPED, ItemEquipMsg{inventory, id, slot, isShown});
}

void ChangeGold(u32 id, u32 Inventory::*purse, s64 change, u32 event) {
    if (Inventory* inventory = NeedInventory(id)) {
        inventory->*purse = u32(std::clamp<s64>(inventory->*purse + change, 0, UINT32_MAX));
        NotifyWindows(event, InventoryMsg{id, inventory->*purse});
    }
}

CItem* StoreItem(u32 id, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession, u32 flags,
                 u32 value) {
    auto& items = ItCliContext::Get().items;
    if (!id || type >= ITEM_TYPE_NONE || (items.size() >= MAX_ITEMS && !items.contains(id))) {
        Refuse(id, "No such number or type, or too many");
        return nullptr;
    }
    CItem& item = items[id];
    item.info = {model, u8(type), u8(dyeMaterial), u16(color), value, flags};
    item.recipe = std::min(recipe, ITEM_NO_RECIPE);
    item.profession = std::min(profession, PROFESSION_COUNT);
    return &item;
}

void StoreDetails(CItem& item, u32 collectKey, u32 quantity, const char16_t* name, MsgRowList<u32> modifiers) {
    item.hasDetails = true;
    item.collectKey = collectKey;
    item.quantity = std::min<u32>(quantity, UINT16_MAX);
    item.name = TextIsValidCoded(name) ? name : u"";
    const std::span words = modifiers.Words().subspan(1);
    item.modifiers.assign(words.begin(), words.end());
}

void OnGroundItem(const AgNotification& notification) {
    auto& groundItems = ItCliContext::Get().groundItems;
    const auto found = groundItems.find(notification.agent);
    if (found == groundItems.end())
        return;
    if (notification.type == AG_NOTICE_CREATED) {
        AgentViewCreateItem(notification.agent, found->second);
    } else if (notification.type == AG_NOTICE_REMOVED) {
        groundItems.erase(found);
        AgentViewDestroyItem(notification.agent);
    }
}
AgRecord CreateGroundItem(u32 agent, u32 kindWord) {
    const u32 item = kindWord & 0xFFFFFFF;              // it may be told later
    return {OnGroundItem, &(ItCliContext::Get().groundItems[agent] = item)};
}
const bool s_isRegistered = (AgRegisterKind(AG_ITEM, CreateGroundItem), true);

}  // namespace

void ItCliOnItem(u32 item, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession, u32 flags,
                 u32 value) {
    const bool wasKnown = FindItem(item);
    if (StoreItem(item, model, type, dyeMaterial, color, recipe, profession, flags, value))
        wasKnown ? TellChanged(item) : RefreshOnGround(item);
}
void ItCliOnItemDetails(u32 item, u32 collectKey, u32 quantity, const char16_t* name, MsgRowList<u32> modifiers) {
    ChangeItem(item, [&](CItem& record) { StoreDetails(record, collectKey, quantity, name, modifiers); });
}
void ItCliOnItemAndDetails(u32 item, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession,
                           u32 flags, u32 value, u32 collectKey, u32 quantity, const char16_t* name,
                           MsgRowList<u32> modifiers) {
    if (StoreItem(item, model, type, dyeMaterial, color, recipe, profession, flags, value))
        ItCliOnItemDetails(item, collectKey, quantity, name, modifiers);
}
void ItCliOnItemRemoved(u32 item) {
    if (!NeedItem(item))
        return;
    TakeOut(item);
    ItCliContext::Get().items.erase(item);
}

void ItCliOnItemExtraFlags(u32 item, u32 flags) { ChangeItem(item, [=](CItem& record) { record.extraFlags = flags; }); }
void ItCliOnItemCustomized(u32 item, const char16_t* name) {
    ChangeItem(item, [=](CItem& record) { record.customizedFor = name; });
}
void ItCliOnItemCollectKey(u32 item, u32 key) { ChangeItem(item, [=](CItem& record) { record.collectKey = key; }); }
void ItCliOnItemAppearance(u32 item, u32 colorAndMaterial) {
    ChangeItem(item, [=](CItem& record) {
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
    if (CItem* record = NeedItem(item)) {
        record->info.color = u16(color);
        NotifyWindows(UI_MSG_ITEM_COLOR, item);
    }
}
void ItCliOnItemReplaced(u32 oldItem, u32 newItem) {
    if (newItem)
        NotifyWindows(oldItem ? UI_MSG_ITEM_REPLACED : UI_MSG_ITEM_APPEARED, newItem);
    else if (oldItem)
        NotifyWindows(UI_MSG_ITEM_DISAPPEARED, oldItem);
}
void ItCliOnGroundItemOwner(u32 agent, u32, u32 owner) {
    if (!ItCliContext::Get().groundItems.contains(agent))
        return Refuse(agent, "It is no item on the ground");
    AgentViewItemSetOwner(agent, owner);
}

void ItCliOnItemPlaced(u32 inventory, u32 item, u32 bagId, u32 slot) {
    const Bag* bag = NeedBag(inventory, bagId);
    if (!bag || !NeedItem(item))
        return;
    if (slot >= bag->slots.size() || (bag->slots[slot] && bag->slots[slot] != item))
        return Refuse(slot, "The slot isn't free");
    AnswerMove(item, item);
    const ItemSlot old = Lift(item);
    Lay(item, {inventory, bagId, slot});
    TellLeft(item, old);
    TellCame(item);
}
void ItCliOnItemTaken(u32, u32 item) {
    if (NeedItem(item))
        TakeOut(item);
}
void ItCliOnItemsExchanged(u32, u32 first, u32 second) {
    const CItem *a = NeedItem(first), *b = NeedItem(second);
    if (!a || !b)
        return;
    if (a == b || !a->place.inventory || !b->place.inventory)
        return Refuse(first, "They haven't two places");
    AnswerMove(first, second);
    const ItemSlot placeA = Lift(first), placeB = Lift(second);
    Lay(first, placeB);
    Lay(second, placeA);
    TellLeft(first, placeA);
    TellLeft(second, placeB);
    TellCame(first);
    TellCame(second);
}
void ItCliOnEquipmentHidden(u32 inventory, u32 slot) {
    SetShown(inventory, ItCliGetEquippedItem(inventory, slot), false);
}
void ItCliOnEquipmentShown(u32 inventory, u32 item) { SetShown(inventory, item, true); }

void ItCliOnOwnInventory(u32 inventory) {
    if (!MakeInventory(inventory))
        return;
    ItCliContext::Get().ownInventory = inventory;
    NotifyWindows(UI_MSG_INVENTORY_READY, InventoryMsg{inventory, 0});
}
void ItCliOnInventoryRemoved(u32 id) {
    Inventory* inventory = NeedInventory(id);
    if (!inventory)
        return;
    for (auto& [bagId, bag] : inventory->bags)
        ForgetItemsOf(bag);
    ItCliContext& context = ItCliContext::Get();
    context.inventories.erase(id);
    if (context.ownInventory == id)
        context.ownInventory = 0;
}

void ItCliOnBag(u32 id, u32 type, u32 index, u32 bagId, u32 size, u32 container) {
    Inventory* inventory = MakeInventory(id);
    if (!inventory)
        return;
    const bool isEquipment = type == BAG_TYPE_EQUIPMENT;
    const bool isTaken = isEquipment ? inventory->Equipment() : inventory->BagAt(index);
    if (!bagId || inventory->FindBag(bagId) || isTaken || index > BAG_INDEX_NONE || inventory->bags.size() >= MAX_BAGS)
        return Refuse(bagId, "Its number or place isn't free");
    Bag& bag = inventory->bags[bagId] = {bagId, type, isEquipment ? BAG_INDEX_NONE : index, container, {}};
    Resize(bag, size);
    NotifyWindows(UI_MSG_BAG_ADDED, BagMsg{id, bag.index, container});
}
void ItCliOnBagRemoved(u32 inventory, u32 bagId) {
    Bag* bag = NeedBag(inventory, bagId);
    if (!bag)
        return;
    const u32 index = bag->index;
    Resize(*bag, 0);
    FindInventory(inventory)->bags.erase(bagId);
    NotifyWindows(UI_MSG_BAG_REMOVED, BagMsg{inventory, index, 0});
}
void ItCliOnBagMoved(u32 inventory, u32 index, u32 bagId, u32 size, u32 container) {
    Bag* bag = NeedBag(inventory, bagId);
    if (!bag)
        return;
    const Bag* other = FindInventory(inventory)->BagAt(index);
    if (index >= BAG_INDEX_NONE || bag->type == BAG_TYPE_EQUIPMENT || (other && other != bag))
        return Refuse(index, "The place isn't free");
    Resize(*bag, size);
    NotifyWindows(UI_MSG_BAG_REMOVED, BagMsg{inventory, std::exchange(bag->index, BAG_INDEX_NONE), 0});
    bag->index = index;
    bag->container = container;
    NotifyWindows(UI_MSG_BAG_ADDED, BagMsg{inventory, index, container});
}
void ItCliOnBagSize(u32 inventory, u32 bagId, u32 size) {
    if (Bag* bag = NeedBag(inventory, bagId)) {
        Resize(*bag, size);
        NotifyWindows(UI_MSG_BAG_RESIZED, BagMsg{inventory, bag->index, u32(bag->slots.size())});
    }
}
void ItCliOnBagEmptied(u32 inventory, u32 bagId) {
    if (Bag* bag = NeedBag(inventory, bagId)) {
        const u32 size = u32(bag->slots.size());
        Resize(*bag, 0);
        Resize(*bag, size);
        NotifyWindows(UI_MSG_BAG_REPLACED, BagMsg{inventory, bag->index, 0});
    }
}
void ItCliOnBagsExchanged(u32 id, u32 first, u32 second) {
    Inventory* inventory = NeedInventory(id);
    if (!inventory)
        return;
    if (first >= BAG_INDEX_NONE || second >= BAG_INDEX_NONE)
        return Refuse(std::max(first, second), "No such bag");
    Bag *a = inventory->BagAt(first), *b = inventory->BagAt(second);
    if (a)
        a->index = second;
    if (b)
        b->index = first;
    NotifyWindows(UI_MSG_BAGS_EXCHANGED, BagMsg{id, first, second});
}

void ItCliOnGoldGained(u32 inventory, u32 amount) {
    ChangeGold(inventory, &Inventory::carriedGold, amount, UI_MSG_GOLD_CHANGED);
}
void ItCliOnGoldLost(u32 inventory, u32 amount) {
    ChangeGold(inventory, &Inventory::carriedGold, -s64(amount), UI_MSG_GOLD_CHANGED);
}
void ItCliOnStoredGoldGained(u32 inventory, u32 amount) {
    ItCliContext::Get().storedGold.OnAnswer();
    ChangeGold(inventory, &Inventory::storedGold, amount, UI_MSG_STORED_GOLD_CHANGED);
}
void ItCliOnStoredGoldLost(u32 inventory, u32 amount) {
    ItCliContext::Get().storedGold.OnAnswer();
    ChangeGold(inventory, &Inventory::storedGold, -s64(amount), UI_MSG_STORED_GOLD_CHANGED);
}

void ItCliOnWeaponSet(u32 id, u32 set, u32 mainHand, u32 offHand) {
    Inventory* inventory = NeedInventory(id);
    if (!inventory)
        return;
    if (set >= WEAPON_SETS)
        return Refuse(set, "No such set");
    const WeaponSet old = std::exchange(inventory->weaponSets[set], {mainHand, offHand});
    for (u32 member : {old.mainHand, old.offHand, mainHand, offHand}) {
        CItem* item = FindItem(member);
        const bool belongs = member == mainHand || member == offHand;
        if (item && belongs != bool(item->weaponSets >> set & 1))
            ItCliOnItemWeaponSets(member, item->weaponSets ^ 1u << set);
    }
    NotifyWindows(UI_MSG_WEAPON_SET_CHANGED, InventoryMsg{id, set});
}
void ItCliOnWeaponSetChosen(u32 id, u32 set) {
    if (set >= WEAPON_SETS)
        return Refuse(set, "No such set");
    if (Inventory* inventory = NeedInventory(id)) {
        inventory->currentSet = set;
        NotifyWindows(UI_MSG_WEAPON_SET_CHOSEN, InventoryMsg{id, set});
    }
}
void ItCliOnWeaponSetRefused(u32 reason, u32 value) {
    NotifyWindows(UI_MSG_WEAPON_SET_REFUSED, WeaponSetRefusedMsg{reason, value});
}

void ItCliOnEquipmentTemplate(u32 id, MsgRowList<u8, u16, u8, u16, u16, u16, u16> rows) {
    Inventory* inventory = NeedInventory(id);
    if (!inventory)
        return;
    EquipmentTemplate equipment;
    for (auto [slot, item, count, first, second, third, color] : rows) {
        EquipmentTemplate::Item& entry = equipment.items[equipment.itemCount++];
        entry = {slot, item, count, {first, second, third}, color};
        if (slot >= EQUIP_NONE || item >= PVP_ITEMS || count > EquipmentTemplate::MAX_UPGRADES)
            return Refuse(item, "No such slot or item");
        std::fill(entry.upgrades + count, std::end(entry.upgrades), 0);
        if (std::ranges::max(entry.upgrades) >= PVP_UPGRADES || color >= DYE_COLORS)
            return Refuse(item, "No such upgrade or colour");
    }
    inventory->equipment = equipment;
    NotifyWindows(UI_MSG_EQUIPMENT_TEMPLATE_READY, id);
}

void ItCliOnBookClose(u32 soundFile) { NotifyWindows(UI_MSG_BOOK_CLOSE, BookMsg{0, soundFile}); }
void ItCliOnBookOpen(u32 book, u32 soundFile) {
    if (NeedItem(book))
        NotifyWindows(UI_MSG_BOOK_OPEN, BookMsg{book, soundFile});
}
void ItCliOnBookPage(u32 kind, u32 page, const char16_t* title, const char16_t* emptyTitle, const char16_t* body,
                     const char16_t* extra) {
    if (kind >= BOOK_KINDS)
        return Refuse(kind, "No such book");
    ItCliContext::Get().bookPages[{kind, page}] = {title, emptyTitle, body, extra};
}
void ItCliOnTome(u32 tome, u32 profession, u32 isElite) {
    if (profession >= PROFESSION_COUNT)
        return Refuse(profession, "No such profession");
    if (NeedItem(tome))
        NotifyWindows(UI_MSG_TOME_OFFER, TomeMsg{tome, profession, isElite != 0});
}

void ItCliOnUpgradeOpened(u32, u32 item, std::span<const u32> components) {
    if (!NeedItem(item))
        return;
    ItemSessionMsg upgrade = {item, {}};
    std::ranges::copy(components, upgrade.components);
    NotifyWindows(UI_MSG_UPGRADE_OPENED, upgrade);
}
void ItCliOnUpgradeApplied(u32 grade, u32 component) {
    NotifyWindows(UI_MSG_UPGRADE_APPLIED, UpgradeAppliedMsg{grade, component});
}
void ItCliOnUpgradeClosed() { NotifyWindows(UI_MSG_UPGRADE_CLOSED); }
void ItCliOnUpgradeAccepted() { NotifyWindows(UI_MSG_UPGRADE_ACCEPTED); }
void ItCliOnUpgradeRefused(u32 result) { NotifyWindows(UI_MSG_UPGRADE_REFUSED, result); }
