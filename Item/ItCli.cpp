#include "Item/ItCli.h"

#include "Game/Client/ClientContext.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"

#include <algorithm>

using namespace ItemClient;

ItCliContext& ItCliContext::Get() { return ClientContext<ItCliContext, PropItemClient>::Get(); }

void ItCliReset() { ItCliContext::Get() = {}; }

namespace {

const CItem& ItemOrEmpty(u32 item) {
    static const CItem none = {.info = {.type = ITEM_TYPE_NONE}, .quantity = 0};
    const CItem* found = FindItem(item);
    return found ? *found : none;
}

Inventory* OwnInventory() { return FindInventory(ItCliGetInventoryAgent()); }

const Bag* OwnBag(u32 index) {
    Inventory* own = OwnInventory();
    return own ? own->BagAt(index) : nullptr;
}

u32 CountItems(const Bag& bag) { return u32(bag.slots.size() - size_t(std::ranges::count(bag.slots, 0u))); }

const u32* FindModifier(std::span<const u32> words, u32 modifier) {
    const auto found = std::ranges::find(words, modifier, [](u32 word) { return ModifierWord(word).id; });
    return found == words.end() ? nullptr : &*found;
}

bool GetKey(u32 item, bool isFlagged, u32* key) {
    const CItem& record = ItemOrEmpty(item);
    const bool has = record.hasDetails && bool(record.info.flags & ITEM_FLAGGED_KEY) == isFlagged;
    *key = has ? record.collectKey : 0;
    return has;
}

}  // namespace

CItem* ItemClient::FindItem(u32 item) { return ClientFind(ItCliContext::Get().items, item); }
Inventory* ItemClient::FindInventory(u32 inventory) { return ClientFind(ItCliContext::Get().inventories, inventory); }
Bag* ItemClient::FindBagOf(const CItem& item) {
    Inventory* inventory = FindInventory(item.place.inventory);
    return inventory ? inventory->FindBag(item.place.bagId) : nullptr;
}

Bag* Inventory::FindBag(u32 id) { return ClientFind(bags, id); }
Bag* Inventory::BagAt(u32 index) {
    for (auto& [id, bag] : bags) {
        if (bag.index == index && index < BAG_INDEX_NONE)
            return &bag;
    }
    return nullptr;
}
Bag* Inventory::Equipment() {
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
const ItemInfo& ItCliGetItemInfo(u32 item) { return ItemOrEmpty(item).info; }
u32  ItCliGetItemQuantity(u32 item) { return ItemOrEmpty(item).quantity; }
u32  ItCliGetItemDye(u32 item) { return ItemOrEmpty(item).info.color; }
bool ItCliIsItemCustomized(u32 item) { return !ItemOrEmpty(item).customizedFor.empty(); }
bool ItCliCanCustomizeItem(u32 item) {
    return ItCliItemExists(item) && ItCliGetItemQuantity(item) <= 1 && !ItCliIsItemCustomized(item);
}
u32  ItCliGetItemProfession(u32 item) { return ItemOrEmpty(item).profession; }
u32  ItCliGetItemExtraFlags(u32 item) { return ItemOrEmpty(item).extraFlags; }
u32  ItCliGetItemWeaponSets(u32 item) { return ItemOrEmpty(item).weaponSets; }
bool ItCliItemHasBagMark(u32 item) { return ItCliIsItemPlaced(item); }

u32 ItCliGetModifierValue(u32 item, u32 modifier, u32 otherwise) {
    const u32* word = FindModifier(ItemOrEmpty(item).modifiers, modifier);
    if (!word)
        return otherwise;
    const bool hasOneArgument = modifier == MODIFIER_UNLOCK_COST || modifier == MODIFIER_BOOK_PAGES;
    return hasOneArgument ? *word & 0x3FFFF : ModifierWord(*word).first;
}
bool ItCliGetModifierFlag(u32 item, u32 modifier) { return FindModifier(ItemOrEmpty(item).modifiers, modifier); }

// These values index tables; one beyond its table counts as none.
static u32 GetKind(u32 item, u32 modifier, u32 none) {
    return std::min(ItCliGetModifierValue(item, modifier, none), none);
}
u32 ItCliGetMaterialKind(u32 item) { return GetKind(item, MODIFIER_MATERIAL, ITEM_NO_MATERIAL); }
u32 ItCliGetKitKind(u32 item) { return GetKind(item, MODIFIER_KIT_KIND, ITEM_NO_KIT); }
u32 ItCliGetBookKind(u32 item) { return GetKind(item, MODIFIER_BOOK_KIND, ITEM_NO_BOOK); }
u32 ItCliGetUpgradeKind(u32 item) {
    const bool isUpgrade = ItCliGetItemInfo(item).type == ITEM_TYPE_UPGRADE;
    return isUpgrade ? GetKind(item, MODIFIER_UPGRADE_KIND, ITEM_TYPE_NONE) : ITEM_TYPE_NONE;
}
u32 ItCliGetItemUnlockCost(u32 item) { return ItCliGetModifierValue(item, MODIFIER_UNLOCK_COST, 0); }
u32 ItCliGetBookPageMask(u32 item) { return ItCliGetModifierValue(item, MODIFIER_BOOK_PAGES, 0); }
u32 ItCliGetItemBaseId(u32 item) { return ItemOrEmpty(item).recipe; }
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
    enum : u32 { ARMOR = 0, WEAPONS = 37, MARTIAL_WEAPONS = 38, OFF_HAND = 39, ALL_HELD = 40, SPELL_WEAPONS = 41 };
    if (kind == itemType || itemType == ITEM_TYPE_NONE)
        return true;
    switch (itemType) {
    case 2: case 5: case 15: case 27: case 32: case 35: case 36:
        return kind == WEAPONS || kind == MARTIAL_WEAPONS || kind == ALL_HELD;
    case 22: case 26: return kind == WEAPONS || kind == SPELL_WEAPONS || kind == ALL_HELD;
    }
    const u32 slot = ItCliGetEquipSlotOfType(itemType);
    if (slot == EQUIP_OFF_HAND)
        return kind == OFF_HAND || kind == ALL_HELD;
    return slot >= EQUIP_CHEST && slot <= EQUIP_GLOVES && kind == ARMOR;
}
bool ItCliCanApplyUpgrade(u32 component, u32 target) {
    const u32 kind = ItCliGetUpgradeKind(component), type = ItCliGetItemInfo(target).type;
    return kind != ITEM_TYPE_NONE && ItCliGetEquipSlotOfType(type) != EQUIP_NONE && ItCliUpgradeFits(kind, type);
}

bool ItCliGetCollectKey(u32 item, u32* key) { return GetKey(item, false, key); }
bool ItCliGetCollectKeyFlagged(u32 item, u32* key) { return GetKey(item, true, key); }

u32 ItCliFindItemByModel(u32 key, u32 after) {
    bool isPast = !after;
    for (u32 item : ItCliGetAgentItems(ItCliGetInventoryAgent(), ~0u)) {
        if (u32 own; isPast && ItCliGetCollectKey(item, &own) && own == key)
            return item;
        isPast |= item == after;
    }
    return 0;
}

bool ItCliGetBookPageTexts(u32 item, u32 page, BookPageTexts* out) {
    *out = {};
    const auto* texts = ClientFind(ItCliContext::Get().bookPages, {ItCliGetBookKind(item), page});
    if (!texts)
        return false;
    const auto text = [&](u32 i) { return (*texts)[i].empty() ? nullptr : (*texts)[i].c_str(); };
    *out = {text(0), text(1), text(2), text(3)};
    return true;
}

u32 ItCliGetEquipSlotOfType(u32 type) {
    switch (type) {
    case 2: case 5: case 15: case 22: case 26: case 27: case 28: case 32: case 35: case 36: return EQUIP_MAIN_HAND;
    case 12: case 24: case 39: return EQUIP_OFF_HAND;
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
    const CItem& record = ItemOrEmpty(item);
    const Bag* bag = FindBagOf(record);
    return bag && bag->type == BAG_TYPE_EQUIPMENT ? record.place.slot : EQUIP_NONE;
}

u32 ItCliGetEquippedItem(u32 inventory, u32 slot, bool* isShown) {
    Inventory* owner = FindInventory(inventory);
    const Bag* bag = owner ? owner->Equipment() : nullptr;
    const u32 item = bag && slot < bag->slots.size() ? bag->slots[slot] : 0;
    if (isShown)
        *isShown = item && ItemOrEmpty(item).isShown;
    return item;
}

u32 ItCliGetCurrentWeaponSet() { return OwnInventory() ? OwnInventory()->currentSet : 0; }
WeaponSet ItCliGetWeaponSet(u32 set) {
    ASSERT(set < WEAPON_SETS);
    return OwnInventory() ? OwnInventory()->weaponSets[set] : WeaponSet{};
}

bool ItCliHasEquipmentTemplate(u32 inventory) {
    const Inventory* owner = FindInventory(inventory);
    return owner && owner->equipment;
}
bool ItCliGetEquipmentTemplate(u32 inventory, EquipmentTemplate* out) {
    const bool has = ItCliHasEquipmentTemplate(inventory);
    *out = has ? *FindInventory(inventory)->equipment : EquipmentTemplate{};
    return has;
}
bool ItCliGetPvpItemRequirement(u32 pvpItem, u32* attribute, u32* rank) {
    const u32* word = FindModifier(ConstItemPvpGetItem(pvpItem).modifiers, MODIFIER_REQUIREMENT);
    *attribute = word ? ModifierWord(*word).first : 0;
    *rank = word ? ModifierWord(*word).second : 0;
    return word;
}

bool ItCliHasInventory() { return OwnInventory(); }
u32  ItCliGetInventoryAgent() { return ItCliContext::Get().ownInventory; }

u32 ItCliGetItemOwner(u32 item) {
    if (const u32 holder = ItemOrEmpty(item).place.inventory; holder || !item)
        return holder;
    for (const auto& [id, inventory] : ItCliContext::Get().inventories) {
        for (const auto& [bagId, bag] : inventory.bags) {
            if (bag.container == item)
                return id;
        }
    }
    return 0;
}
u32 ItCliGetItemBagIndex(u32 item) {
    const Bag* bag = FindBagOf(ItemOrEmpty(item));
    return bag ? bag->index : BAG_INDEX_NONE;
}
bool ItCliIsItemPlaced(u32 item) {
    const u32 holder = ItemOrEmpty(item).place.inventory;
    return holder && holder == ItCliGetInventoryAgent();
}
ItemAsBag ItCliGetItemAsBag(u32 container) {
    if (const Inventory* own = OwnInventory(); own && container) {
        for (const auto& [id, bag] : own->bags) {
            if (bag.container == container)
                return {bag.index, CountItems(bag)};
        }
    }
    return {};
}

u32 ItCliGetBagId(u32 bag) { return OwnBag(bag) ? OwnBag(bag)->id : 0; }
u32 ItCliGetBagItemId(u32 bag) { return OwnBag(bag) ? OwnBag(bag)->container : 0; }
u32 ItCliGetBagSize(u32 bag) { return OwnBag(bag) ? u32(OwnBag(bag)->slots.size()) : 0; }
u32 ItCliGetBagItemCount(u32 bag) { return OwnBag(bag) ? CountItems(*OwnBag(bag)) : 0; }
// What is moved changes places with what lies there, so that everything is seen once, whatever the server says meanwhile.
std::vector<u32> ItCliGetBagItems(u32 index) {
    const Bag* wanted = OwnBag(index);
    if (!wanted)
        return {};
    std::map<u32, Bag> bags = OwnInventory()->bags;
    std::erase_if(bags, [](const auto& entry) { return entry.second.type == BAG_TYPE_EQUIPMENT; });
    for (const auto& [item, to] : ItCliContext::Get().moves) {
        const ItemSlot place = to.ValueOr({});
        Bag* target = ClientFind(bags, place.bagId);
        for (auto& [id, bag] : bags) {
            const auto from = std::ranges::find(bag.slots, item);
            if (from == bag.slots.end() || !target || place.slot >= target->slots.size())
                continue;
            std::swap(*from, target->slots[place.slot]);
            break;
        }
    }
    return bags.at(wanted->id).slots;
}

u32 ItCliGetStoragePaneCount() {
    const Inventory* own = OwnInventory();
    const auto isPane = [](const auto& entry) { return entry.second.type == BAG_TYPE_STORAGE; };
    return own ? u32(std::ranges::count_if(own->bags, isPane)) : 0;
}

std::vector<u32> ItCliGetAgentItems(u32 inventory, u32 maximum) {
    std::vector<u32> items;
    Inventory* owner = FindInventory(inventory);
    for (u32 index = 0; owner && index < BAG_CARRIED; ++index) {
        if (const Bag* bag = owner->BagAt(index))
            std::ranges::copy_if(bag->slots, std::back_inserter(items), [](u32 item) { return item != 0; });
    }
    items.resize(std::min<size_t>(items.size(), maximum));
    return items;
}

u32 ItCliGetGoldCharacter() { return OwnInventory() ? OwnInventory()->carriedGold : 0; }
u32 ItCliGetGoldStorage() { return OwnInventory() ? OwnInventory()->storedGold : 0; }
