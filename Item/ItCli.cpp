#include "Item/ItCli.h"

#include "Game/Client/ClientContext.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"

#include <algorithm>

using namespace ItemClient;

ItCliContext& ItCliContext::Get() { return ClientContext<ItCliContext, PropItemClient>::Get(); }

void ItCliReset() { ItCliContext::Get() = {}; }

namespace {

const CItem& GetItemOrEmpty(u32 item) {
    static const CItem empty = {.info = {.type = ITEM_TYPE_NONE}, .quantity = 0};
    const CItem* found = FindItem(item);
    return found ? *found : empty;
}

Inventory* FindOwnInventory() { return FindInventory(ItCliGetInventoryAgent()); }

const Bag* FindOwnBag(u32 index) {
    Inventory* inventory = FindOwnInventory();
    return inventory ? inventory->FindBagByIndex(index) : nullptr;
}

u32 CountItems(const Bag& bag) { return u32(bag.slots.size() - size_t(std::ranges::count(bag.slots, 0u))); }

const u32* FindModifier(std::span<const u32> modifiers, u32 id) {
    const auto found = std::ranges::find(modifiers, id, [](u32 modifier) { return ModifierWord(modifier).id; });
    return found == modifiers.end() ? nullptr : &*found;
}

bool GetCollectKey(u32 item, bool isFlagged, u32* key) {
    const CItem& record = GetItemOrEmpty(item);
    const bool hasKey = record.hasDetails && bool(record.info.flags & ITEM_FLAGGED_KEY) == isFlagged;
    *key = hasKey ? record.collectKey : 0;
    return hasKey;
}

}  // namespace

CItem* ItemClient::FindItem(u32 item) { return ClientFind(ItCliContext::Get().items, item); }
Inventory* ItemClient::FindInventory(u32 inventory) { return ClientFind(ItCliContext::Get().inventories, inventory); }
Bag* ItemClient::FindBagWithItem(const CItem& item) {
    Inventory* inventory = FindInventory(item.slot.inventory);
    return inventory ? inventory->FindBag(item.slot.bagId) : nullptr;
}

Bag* Inventory::FindBag(u32 id) { return ClientFind(bags, id); }
Bag* Inventory::FindBagByIndex(u32 index) {
    for (auto& [id, bag] : bags) {
        if (bag.index == index && index < BAG_INDEX_NONE)
            return &bag;
    }
    return nullptr;
}
Bag* Inventory::FindEquipmentBag() {
    for (auto& [id, bag] : bags) {
        if (bag.type == BAG_TYPE_EQUIPMENT)
            return &bag;
    }
    return nullptr;
}

bool ItCliItemExists(u32 item) { return FindItem(item); }
const ItemInfo* ItCliFindItemInfo(u32 item) {
    const CItem* record = FindItem(item);
    return record ? &record->info : nullptr;
}
const ItemInfo& ItCliGetItemInfo(u32 item) { return GetItemOrEmpty(item).info; }
u32  ItCliGetItemQuantity(u32 item) { return GetItemOrEmpty(item).quantity; }
u32  ItCliGetItemDye(u32 item) { return GetItemOrEmpty(item).info.color; }
bool ItCliIsItemCustomized(u32 item) { return !GetItemOrEmpty(item).customizedFor.empty(); }
bool ItCliCanCustomizeItem(u32 item) {
    return ItCliItemExists(item) && ItCliGetItemQuantity(item) <= 1 && !ItCliIsItemCustomized(item);
}
u32  ItCliGetItemProfession(u32 item) { return GetItemOrEmpty(item).profession; }
u32  ItCliGetItemExtraFlags(u32 item) { return GetItemOrEmpty(item).extraFlags; }
u32  ItCliGetItemWeaponSets(u32 item) { return GetItemOrEmpty(item).weaponSets; }
bool ItCliItemHasBagMark(u32 item) { return ItCliIsItemPlaced(item); }

u32 ItCliGetModifierValue(u32 item, u32 modifier, u32 fallback) {
    const u32* found = FindModifier(GetItemOrEmpty(item).modifiers, modifier);
    if (!found)
        return fallback;
    const bool hasSingleValue = modifier == MODIFIER_UNLOCK_COST || modifier == MODIFIER_BOOK_PAGES;
    return hasSingleValue ? *found & 0x3FFFF : ModifierWord(*found).firstValue;
}
bool ItCliGetModifierFlag(u32 item, u32 modifier) { return FindModifier(GetItemOrEmpty(item).modifiers, modifier); }

// Returns a modifier's value, an index into a table. If it is missing or invalid, returns `none`, the table's size.
static u32 GetModifierIndex(u32 item, u32 modifier, u32 none) {
    return std::min(ItCliGetModifierValue(item, modifier, none), none);
}
u32 ItCliGetMaterialKind(u32 item) { return GetModifierIndex(item, MODIFIER_MATERIAL, ITEM_NO_MATERIAL); }
u32 ItCliGetKitKind(u32 item) { return GetModifierIndex(item, MODIFIER_KIT_KIND, ITEM_NO_KIT); }
u32 ItCliGetBookKind(u32 item) { return GetModifierIndex(item, MODIFIER_BOOK_KIND, ITEM_NO_BOOK); }
u32 ItCliGetUpgradeKind(u32 item) {
    const bool isUpgrade = ItCliGetItemInfo(item).type == ITEM_TYPE_UPGRADE;
    return isUpgrade ? GetModifierIndex(item, MODIFIER_UPGRADE_KIND, ITEM_TYPE_NONE) : ITEM_TYPE_NONE;
}
u32 ItCliGetItemUnlockCost(u32 item) { return ItCliGetModifierValue(item, MODIFIER_UNLOCK_COST, 0); }
u32 ItCliGetBookPageMask(u32 item) { return ItCliGetModifierValue(item, MODIFIER_BOOK_PAGES, 0); }
u32 ItCliGetItemBaseId(u32 item) { return GetItemOrEmpty(item).recipe; }
u32 ItCliGetItemFormulaCount(u32 item) {
    return ItCliGetItemBaseId(item) == ITEM_NO_RECIPE ? 0 : std::max(ItCliGetItemQuantity(item), 1u);
}

u32 ItCliGetPvpItemId(u32 item) {
    const ItemInfo& info = ItCliGetItemInfo(item);
    for (u32 id = 1; id < PVP_ITEMS && info.flags & ITEM_PVP; ++id) {
        const PvpItem& record = ConstItemPvpGetItem(id);
        if (record.modelFile && record.modelFile == info.model && record.itemType == info.type)
            return id;
    }
    return 0;
}

bool ItCliUpgradeFits(u32 kind, u32 itemType) {
    // Kinds of upgrades that fit several item types. Any other kind is an item type, and only fits that type.
    enum : u32 { ARMOR = 0, WEAPONS = 37, MARTIAL_WEAPONS = 38, OFF_HAND = 39, BOTH_HANDS = 40, SPELL_WEAPONS = 41 };
    if (kind == itemType || itemType == ITEM_TYPE_NONE)
        return true;
    switch (itemType) {
    case ITEM_TYPE_AXE: case ITEM_TYPE_BOW: case ITEM_TYPE_HAMMER: case ITEM_TYPE_SWORD: case ITEM_TYPE_DAGGERS:
    case ITEM_TYPE_SCYTHE: case ITEM_TYPE_SPEAR:
        return kind == WEAPONS || kind == MARTIAL_WEAPONS || kind == BOTH_HANDS;
    case ITEM_TYPE_ROD: case ITEM_TYPE_STAFF:
        return kind == WEAPONS || kind == SPELL_WEAPONS || kind == BOTH_HANDS;
    }
    const u32 slot = ItCliGetEquipSlotOfType(itemType);
    if (slot == EQUIP_OFF_HAND)
        return kind == OFF_HAND || kind == BOTH_HANDS;
    return slot >= EQUIP_CHEST && slot <= EQUIP_GLOVES && kind == ARMOR;
}
bool ItCliCanApplyUpgrade(u32 component, u32 target) {
    const u32 kind = ItCliGetUpgradeKind(component), type = ItCliGetItemInfo(target).type;
    return kind != ITEM_TYPE_NONE && ItCliGetEquipSlotOfType(type) != EQUIP_NONE && ItCliUpgradeFits(kind, type);
}

bool ItCliGetCollectKey(u32 item, u32* key) { return GetCollectKey(item, false, key); }
bool ItCliGetCollectKeyFlagged(u32 item, u32* key) { return GetCollectKey(item, true, key); }

u32 ItCliFindItemByModel(u32 key, u32 previousItem) {
    bool isAfterPrevious = !previousItem;
    for (u32 item : ItCliGetAgentItems(ItCliGetInventoryAgent(), ~0u)) {
        u32 itemKey;
        if (isAfterPrevious && ItCliGetCollectKey(item, &itemKey) && itemKey == key)
            return item;
        isAfterPrevious |= item == previousItem;
    }
    return 0;
}

bool ItCliGetBookPageTexts(u32 item, u32 page, BookPageTexts* texts) {
    *texts = {};
    const auto* pageTexts = ClientFind(ItCliContext::Get().bookPages, {ItCliGetBookKind(item), page});
    if (!pageTexts)
        return false;
    const auto getText = [&](u32 i) { return (*pageTexts)[i].empty() ? nullptr : (*pageTexts)[i].c_str(); };
    *texts = {getText(0), getText(1), getText(2), getText(3)};
    return true;
}

u32 ItCliGetEquipSlotOfType(u32 type) {
    switch (type) {
    case ITEM_TYPE_AXE: case ITEM_TYPE_BOW: case ITEM_TYPE_HAMMER: case ITEM_TYPE_ROD: case ITEM_TYPE_STAFF:
    case ITEM_TYPE_SWORD: case ITEM_TYPE_THROWN: case ITEM_TYPE_DAGGERS: case ITEM_TYPE_SCYTHE: case ITEM_TYPE_SPEAR:
        return EQUIP_MAIN_HAND;
    case ITEM_TYPE_FOCUS: case ITEM_TYPE_SHIELD: case ITEM_TYPE_OFF_HAND: return EQUIP_OFF_HAND;
    case ITEM_TYPE_CHEST: return EQUIP_CHEST;
    case ITEM_TYPE_LEGS: return EQUIP_LEGS;
    case ITEM_TYPE_HEAD: return EQUIP_HEAD;
    case ITEM_TYPE_BOOTS: return EQUIP_BOOTS;
    case ITEM_TYPE_GLOVES: return EQUIP_GLOVES;
    case ITEM_TYPE_COSTUME: return EQUIP_COSTUME;
    case ITEM_TYPE_COSTUME_HEAD: return EQUIP_COSTUME_HEAD;
    default: return EQUIP_NONE;
    }
}

u32 ItCliGetItemEquipSlotMask(u32 item) {
    const u32 slot = ItCliGetEquipSlotOfType(ItCliGetItemInfo(item).type);
    return slot == EQUIP_NONE ? 0 : 1u << slot;
}
bool ItCliIsItemEquippable(u32 item) {
    return ItCliGetItemEquipSlotMask(item) && ItCliGetItemBagIndex(item) != BAG_AUXILIARY;
}
u32 ItCliGetItemEquipSlot(u32 item) {
    const CItem& record = GetItemOrEmpty(item);
    const Bag* bag = FindBagWithItem(record);
    return bag && bag->type == BAG_TYPE_EQUIPMENT ? record.slot.index : EQUIP_NONE;
}

u32 ItCliGetEquippedItem(u32 inventory, u32 slot, bool* isShown) {
    Inventory* owner = FindInventory(inventory);
    const Bag* bag = owner ? owner->FindEquipmentBag() : nullptr;
    const u32 item = bag && slot < bag->slots.size() ? bag->slots[slot] : 0;
    if (isShown)
        *isShown = item && GetItemOrEmpty(item).isShown;
    return item;
}

u32 ItCliGetCurrentWeaponSet() { return FindOwnInventory() ? FindOwnInventory()->currentWeaponSet : 0; }
WeaponSet ItCliGetWeaponSet(u32 set) {
    ASSERT(set < WEAPON_SETS);
    return FindOwnInventory() ? FindOwnInventory()->weaponSets[set] : WeaponSet{};
}

bool ItCliHasEquipmentTemplate(u32 inventory) {
    const Inventory* owner = FindInventory(inventory);
    return owner && owner->equipmentTemplate;
}
bool ItCliGetEquipmentTemplate(u32 inventory, EquipmentTemplate* out) {
    const bool isReceived = ItCliHasEquipmentTemplate(inventory);
    *out = isReceived ? *FindInventory(inventory)->equipmentTemplate : EquipmentTemplate{};
    return isReceived;
}
bool ItCliGetPvpItemRequirement(u32 pvpItem, u32* attribute, u32* rank) {
    const u32* requirement = FindModifier(ConstItemPvpGetItem(pvpItem).modifiers, MODIFIER_REQUIREMENT);
    *attribute = requirement ? ModifierWord(*requirement).firstValue : 0;
    *rank = requirement ? ModifierWord(*requirement).secondValue : 0;
    return requirement;
}

bool ItCliHasInventory() { return FindOwnInventory(); }
u32  ItCliGetInventoryAgent() { return ItCliContext::Get().ownInventory; }

u32 ItCliGetItemOwner(u32 item) {
    const u32 owner = GetItemOrEmpty(item).slot.inventory;
    if (owner || !item)
        return owner;
    // An item that is used as a bag isn't in a slot.
    for (const auto& [id, inventory] : ItCliContext::Get().inventories) {
        for (const auto& [bagId, bag] : inventory.bags) {
            if (bag.container == item)
                return id;
        }
    }
    return 0;
}
u32 ItCliGetItemBagIndex(u32 item) {
    const Bag* bag = FindBagWithItem(GetItemOrEmpty(item));
    return bag ? bag->index : BAG_INDEX_NONE;
}
bool ItCliIsItemPlaced(u32 item) {
    const u32 owner = GetItemOrEmpty(item).slot.inventory;
    return owner && owner == ItCliGetInventoryAgent();
}
ItemAsBag ItCliGetItemAsBag(u32 container) {
    const Inventory* inventory = FindOwnInventory();
    if (!inventory || !container)
        return {};
    for (const auto& [id, bag] : inventory->bags) {
        if (bag.container == container)
            return {bag.index, CountItems(bag)};
    }
    return {};
}

u32 ItCliGetBagId(u32 bag) { return FindOwnBag(bag) ? FindOwnBag(bag)->id : 0; }
u32 ItCliGetBagItemId(u32 bag) { return FindOwnBag(bag) ? FindOwnBag(bag)->container : 0; }
u32 ItCliGetBagSize(u32 bag) { return FindOwnBag(bag) ? u32(FindOwnBag(bag)->slots.size()) : 0; }
u32 ItCliGetBagItemCount(u32 bag) { return FindOwnBag(bag) ? CountItems(*FindOwnBag(bag)) : 0; }

// Exchanges the item with the contents of the target slot. Does nothing if the item isn't in one of the bags, or if the
// slot doesn't exist.
static void MoveToSlot(std::map<u32, Bag>& bags, u32 item, const ItemSlot& target) {
    Bag* targetBag = ClientFind(bags, target.bagId);
    if (!targetBag || target.index >= targetBag->slots.size())
        return;
    for (auto& [id, bag] : bags) {
        const auto source = std::ranges::find(bag.slots, item);
        if (source != bag.slots.end()) {
            std::swap(*source, targetBag->slots[target.index]);
            return;
        }
    }
}

// Returns the contents of a bag, including the player's moves that the server hasn't confirmed yet. An item that is
// moved to a slot with another item is exchanged with it, so that each item is displayed exactly once, even if the
// server moves items itself.
std::vector<u32> ItCliGetBagItems(u32 index) {
    const Bag* requestedBag = FindOwnBag(index);
    if (!requestedBag)
        return {};
    std::map<u32, Bag> bags = FindOwnInventory()->bags;
    std::erase_if(bags, [](const auto& entry) { return entry.second.type == BAG_TYPE_EQUIPMENT; });
    for (const auto& [item, pendingSlot] : ItCliContext::Get().moves)
        MoveToSlot(bags, item, pendingSlot.ValueOr({}));
    return bags.at(requestedBag->id).slots;
}

bool ItCliCanStack(u32 item, u32 otherItem) {
    const ItemInfo &a = ItCliGetItemInfo(item), &b = ItCliGetItemInfo(otherItem);
    return a.flags & b.flags & ITEM_STACKS && a.model == b.model && a.type == b.type && a.color == b.color;
}

bool ItCliHasSpaceFor(u32 item) {
    const u32 type = ItCliGetItemInfo(item).type;
    const bool needsSlot = type != ITEM_TYPE_GOLD && type != ITEM_TYPE_BUNDLE;
    if (!needsSlot)
        return true;
    const auto hasSpace = [=](u32 carriedItem) {    // 0 for an empty slot
        const u32 total = ItCliGetItemQuantity(carriedItem) + ItCliGetItemQuantity(item);
        return !carriedItem || (ItCliCanStack(carriedItem, item) && total <= ITEM_MAX_STACK);
    };
    for (u32 index = 0; index < BAG_EQUIPMENT_PACK; ++index) {
        const Bag* bag = FindOwnBag(index);
        if (bag && std::ranges::any_of(bag->slots, hasSpace))
            return true;
    }
    return false;
}

u32 ItCliGetStoragePaneCount() {
    const Inventory* inventory = FindOwnInventory();
    const auto isPane = [](const auto& entry) { return entry.second.type == BAG_TYPE_STORAGE; };
    return inventory ? u32(std::ranges::count_if(inventory->bags, isPane)) : 0;
}

std::vector<u32> ItCliGetAgentItems(u32 inventory, u32 maximum) {
    std::vector<u32> items;
    Inventory* owner = FindInventory(inventory);
    for (u32 index = 0; owner && index < BAG_CARRIED; ++index) {
        if (const Bag* bag = owner->FindBagByIndex(index))
            std::ranges::copy_if(bag->slots, std::back_inserter(items), [](u32 item) { return item != 0; });
    }
    items.resize(std::min<size_t>(items.size(), maximum));
    return items;
}

u32 ItCliGetGoldCharacter() { return FindOwnInventory() ? FindOwnInventory()->carriedGold : 0; }
u32 ItCliGetGoldStorage() { return FindOwnInventory() ? FindOwnInventory()->storedGold : 0; }
