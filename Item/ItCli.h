#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <vector>

// All items that the server has sent, and the inventories that the player can see: the player's own and those of
// heroes. The server can remove an item while a window still uses its number, so queries for unknown items return the
// values of an empty one. Bags belong to the player unless an inventory is given.

enum ItemType : u32 {
    ITEM_TYPE_AXE = 2, ITEM_TYPE_CONTAINER = 3, ITEM_TYPE_BOOTS = 4, ITEM_TYPE_BOW = 5, ITEM_TYPE_BUNDLE = 6,
    ITEM_TYPE_CHEST = 7, ITEM_TYPE_UPGRADE = 8, ITEM_TYPE_USABLE = 9, ITEM_TYPE_DYE = 10, ITEM_TYPE_MATERIAL = 11,
    ITEM_TYPE_FOCUS = 12, ITEM_TYPE_GLOVES = 13, ITEM_TYPE_HAMMER = 15, ITEM_TYPE_HEAD = 16, ITEM_TYPE_KEY = 18,
    ITEM_TYPE_LEGS = 19, ITEM_TYPE_APPLIED = 21, ITEM_TYPE_ROD = 22, ITEM_TYPE_SHIELD = 24, ITEM_TYPE_STAFF = 26,
    ITEM_TYPE_SWORD = 27, ITEM_TYPE_THROWN = 28, ITEM_TYPE_KIT = 29, ITEM_TYPE_SCROLL = 31, ITEM_TYPE_DAGGERS = 32,
    ITEM_TYPE_PRESENT = 33, ITEM_TYPE_COMPANION = 34, ITEM_TYPE_SCYTHE = 35, ITEM_TYPE_SPEAR = 36,
    ITEM_TYPE_OFF_HAND = 39, ITEM_TYPE_BOOK = 43, ITEM_TYPE_COSTUME = 44, ITEM_TYPE_COSTUME_HEAD = 45,
    ITEM_TYPE_NONE = 46,
    ITEM_TYPE_GOLD = 20,                            // exists only on the ground; its quantity is the amount
};
enum ItemFlag : u32 {
    ITEM_ALWAYS_ORDERED = 0x2,                      // can be ordered from a crafter even if something is missing
    ITEM_COMPOSITE = 0x4,                           // its model is the id of a composite component
    ITEM_UNIQUE = 0x10,
    ITEM_COMMON_MATERIAL = 0x20,
    ITEM_FLAGGED_KEY = 0x40,                        // identified by ItCliGetCollectKeyFlagged
    ITEM_BOUND = 0x100,                             // can't be traded, dropped or salvaged
    ITEM_NO_DYE = 0x200,
    ITEM_NO_MATERIALS = 0x1000,
    ITEM_NO_MARKER = 0x2000,                        // not marked when it is on the ground
    ITEM_PREFIX = 0x10000,                          // this, ITEM_SUFFIX and ITEM_INSCRIPTION are types of upgrades
    ITEM_RARE = 0x20000,
    ITEM_STACKS = 0x80000,
    ITEM_SUFFIX = 0x100000,
    ITEM_TWO_HANDED = 0x200000,
    ITEM_UNCOMMON = 0x400000,
    ITEM_UNIDENTIFIED = 0x800000,                   // not identified yet; ask before salvaging it
    ITEM_USABLE = 0x1000000,
    ITEM_CUSTOMIZABLE = 0x2000000,                  // also: a weapon that can attack
    ITEM_INSCRIPTION = 0x4000000,
    ITEM_TAKES_INSCRIPTION = 0x8000000,
    ITEM_PVP = 0x10000000,
    ITEM_MARKED = 0x40000000,                       // 0x20000000 is ITEM_IS_DYED, of ConstColor.h
};
struct ItemInfo {
    u32 model;
    u8  type;
    u8  dyeMaterial;                                // determines how dyes look; bits 16 to 23 of component ids
    u16 color;
    u32 value;                                      // in gold; merchants sell it for twice as much
    u32 flags;
};

enum ItCliBagIndex : u32 {
    BAG_CARRIED = 5,                                // number of carried bags; the last one is only for equipment
    BAG_EQUIPMENT_PACK = 4, BAG_MATERIALS = 5, BAG_AUXILIARY = 6, BAG_STORAGE = 7, BAG_INDEX_NONE = 21,
};
constexpr u32 BAG_ANY_SLOT = 255;
enum ItemEquipSlot : u32 {
    EQUIP_MAIN_HAND, EQUIP_OFF_HAND, EQUIP_CHEST, EQUIP_LEGS, EQUIP_HEAD, EQUIP_BOOTS, EQUIP_GLOVES, EQUIP_COSTUME,
    EQUIP_COSTUME_HEAD, EQUIP_NONE,
};
constexpr u32 ITEM_MAX_STACK = 250;
constexpr u32 ITEM_NO_RECIPE = 1514, ITEM_NO_MATERIAL = 41, ITEM_NO_KIT = 10, ITEM_NO_BOOK = 33, ITEM_NO_DYE_COLOR = 14;

// Items
bool ItCliItemExists(u32 item);
const ItemInfo* ItCliFindItemInfo(u32 item);        // or null
const ItemInfo& ItCliGetItemInfo(u32 item);
u32  ItCliGetItemQuantity(u32 item);
u32  ItCliGetItemDye(u32 item);                     // up to four colours with 4 bits each, the first one lowest
bool ItCliIsItemCustomized(u32 item);
bool ItCliCanCustomizeItem(u32 item);
u32  ItCliGetItemProfession(u32 item);              // 11: unknown
u32  ItCliGetItemExtraFlags(u32 item);              // not 0: ask before equipping, storing or dropping it
u32  ItCliGetItemWeaponSets(u32 item);              // one bit for each weapon set that contains it
bool ItCliItemHasBagMark(u32 item);                 // it is in a bag of the player's inventory
u32  ItCliGetModifierValue(u32 item, u32 modifier, u32 fallback);
bool ItCliGetModifierFlag(u32 item, u32 modifier);
u32  ItCliGetMaterialKind(u32 item);                // or ITEM_NO_MATERIAL
u32  ItCliGetUpgradeKind(u32 item);                 // an item type or a group of types; ITEM_TYPE_NONE: not an upgrade
u32  ItCliGetKitKind(u32 item);                     // or ITEM_NO_KIT
u32  ItCliGetItemUnlockCost(u32 item);              // 0: unlocked
u32  ItCliGetItemBaseId(u32 item);                  // the number of its recipe, or ITEM_NO_RECIPE
u32  ItCliGetItemFormulaCount(u32 item);            // multiplier for the recipe's materials
u32  ItCliGetPvpItemId(u32 item);                   // 0: not a PvP item
bool ItCliUpgradeFits(u32 kind, u32 itemType);      // ITEM_TYPE_NONE matches all items
bool ItCliCanApplyUpgrade(u32 component, u32 target);

// Collectors and books identify an item by its key. There are two types of keys, for items with and without
// ITEM_FLAGGED_KEY. Both functions return false, and set `key` to 0, for items of the other type and before the item's
// details are received.
bool ItCliGetCollectKey(u32 item, u32* key);
bool ItCliGetCollectKeyFlagged(u32 item, u32* key);
// Returns the next carried item with this key, or 0 after the last one. Start with a `previousItem` of 0.
u32  ItCliFindItemByModel(u32 key, u32 previousItem);

u32  ItCliGetBookKind(u32 item);                    // or ITEM_NO_BOOK
u32  ItCliGetBookPageMask(u32 item);
struct BookPageTexts {                              // encoded strings; null if there is none
    const char16_t *title = nullptr, *emptyTitle = nullptr, *body = nullptr, *extra = nullptr;
};
bool ItCliGetBookPageTexts(u32 item, u32 page, BookPageTexts* texts);

// Equipment
u32  ItCliGetEquipSlotOfType(u32 type);
u32  ItCliGetItemEquipSlotMask(u32 item);
bool ItCliIsItemEquippable(u32 item);
u32  ItCliGetItemEquipSlot(u32 item);               // the slot in which it is worn, or EQUIP_NONE
u32  ItCliGetEquippedItem(u32 inventory, u32 slot, bool* isShown = nullptr);
constexpr u32 WEAPON_SETS = 4;
struct WeaponSet { u32 mainHand = 0, offHand = 0; };
u32  ItCliGetCurrentWeaponSet();
WeaponSet ItCliGetWeaponSet(u32 set);
struct EquipmentTemplate;
bool ItCliHasEquipmentTemplate(u32 inventory);
bool ItCliGetEquipmentTemplate(u32 inventory, EquipmentTemplate* out);
bool ItCliGetPvpItemRequirement(u32 pvpItem, u32* attribute, u32* rank);

// Inventories and bags
bool ItCliHasInventory();
u32  ItCliGetInventoryAgent();                      // id of the player's inventory, not of an agent; 0: none yet
u32  ItCliGetItemOwner(u32 item);                   // the inventory that contains it, or uses it as a bag
u32  ItCliGetItemBagIndex(u32 item);
bool ItCliIsItemPlaced(u32 item);                   // in the player's inventory
struct ItemAsBag { u32 bag = BAG_INDEX_NONE, itemCount = 0; };
ItemAsBag ItCliGetItemAsBag(u32 container);
u32  ItCliGetBagId(u32 bag);                        // the server's id of the bag; 0: none
u32  ItCliGetBagItemId(u32 bag);                    // the container item that it was made from
u32  ItCliGetBagSize(u32 bag);
u32  ItCliGetBagItemCount(u32 bag);
std::vector<u32> ItCliGetBagItems(u32 bag);         // one for each slot, 0 if empty; includes pending moves
u32  ItCliGetStoragePaneCount();
std::vector<u32> ItCliGetAgentItems(u32 inventory, u32 maximum);    // the contents of the carried bags
bool ItCliCanStack(u32 item, u32 otherItem);
bool ItCliHasSpaceFor(u32 item);                    // the player can pick it up; false if the bags are full
u32  ItCliGetGoldCharacter();
u32  ItCliGetGoldStorage();

void ItCliReset();                                  // called before a map is loaded; doesn't notify the windows
