#pragma once
#include "Game/Client/AcctTemplate.h"
#include "Game/Client/PendingChange.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliSalvage.h"

#include <array>
#include <deque>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>

// The state of the item client, for its own modules.

namespace ItemClient {

struct ModifierWord {
    explicit constexpr ModifierWord(u32 word) : id(word >> 20 & 0x3FF), first(word >> 8 & 0x3FF), second(word & 0xFF) {}
    u32 id, first, second;
};
enum Modifier : u32 {
    MODIFIER_MATERIAL = 592, MODIFIER_UPGRADE_KIND = 603, MODIFIER_KIT_KIND = 606, MODIFIER_UNLOCK_COST = 614,
    MODIFIER_REQUIREMENT = 633, MODIFIER_BOOK_KIND = 647, MODIFIER_BOOK_PAGES = 648,
};
enum BagType : u32 { BAG_TYPE_EQUIPMENT = 2, BAG_TYPE_STORAGE = 4 };

struct ItemSlot {
    u32 inventory = 0;                              // 0: in no inventory, for example a merchant's offer
    u32 bagId = 0;
    u32 slot = 0;
    bool operator==(const ItemSlot&) const = default;
};
struct CItem {
    ItemInfo info = {};
    u32 extraFlags = 0;
    u32 recipe = ITEM_NO_RECIPE;
    u32 quantity = 1;
    u32 profession = 11;
    u32 weaponSets = 0;
    bool hasDetails = false;                        // whether the next four are set
    u32 collectKey = 0;
    std::u16string name;                            // coded
    std::vector<u32> modifiers;
    std::u16string customizedFor;                   // plain
    ItemSlot place;
    bool isShown = true;                            // whether it is displayed when worn
};

struct Bag {
    u32 id;
    u32 type;
    u32 index;
    u32 container;
    std::vector<u32> slots;
};
struct Inventory {
    std::map<u32, Bag> bags;                        // by id
    u32 carriedGold = 0, storedGold = 0;
    WeaponSet weaponSets[WEAPON_SETS];
    u32 currentSet = 0;
    std::optional<EquipmentTemplate> equipment;

    Bag* FindBag(u32 id);
    Bag* BagAt(u32 index);
    Bag* Equipment();
};

// A move that the player has made and the server hasn't confirmed yet.
struct Move {
    u32 item;
    TPendingChange<ItemSlot> to{UI_MSG_ITEMS_ARRANGED};
};

struct Salvage {
    enum Step { Over, Begun, Offered, Chosen };
    static void GiveUp();

    Step step = Over;
    SalvageOrder current;                           // the last one sent
    std::deque<SalvageOrder> waiting;
    TPendingChange<Step> answer{GiveUp};
};

}  // namespace ItemClient

struct ItCliContext {
    static ItCliContext& Get();

    std::unordered_map<u32, ItemClient::CItem> items;
    std::map<u32, ItemClient::Inventory> inventories;
    u32 ownInventory = 0;
    std::map<std::pair<u32, u32>, std::array<std::u16string, 4>> bookPages;     // by type and page
    std::map<u32, u32> groundItems;                 // by agent
    ItemClient::Salvage salvage;
    TPendingChange<u32> storedGold{[] {}};          // the amount that the player wants to store
    std::list<ItemClient::Move> moves;              // oldest first
};

namespace ItemClient {

// Return null if it doesn't exist.
CItem* FindItem(u32 item);
Inventory* FindInventory(u32 inventory);
Bag* FindBagOf(const CItem& item);

}  // namespace ItemClient
