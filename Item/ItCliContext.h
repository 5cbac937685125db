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

// The state of the item client, for its own modules. The practice servers use some of the types.

namespace ItemClient {

// A modifier of an item, as packed by the server.
struct ModifierWord {
    explicit constexpr ModifierWord(u32 word)
        : id(word >> 20 & 0x3FF), firstValue(word >> 8 & 0x3FF), secondValue(word & 0xFF) {}
    u32 id, firstValue, secondValue;
};
enum Modifier : u32 {
    MODIFIER_MATERIAL = 592, MODIFIER_UPGRADE_KIND = 603, MODIFIER_KIT_KIND = 606, MODIFIER_UNLOCK_COST = 614,
    MODIFIER_REQUIREMENT = 633, MODIFIER_BOOK_KIND = 647, MODIFIER_BOOK_PAGES = 648,
};
enum BagType : u32 { BAG_TYPE_EQUIPMENT = 2, BAG_TYPE_STORAGE = 4 };

struct ItemSlot {
    u32 inventory = 0;                              // 0: in no inventory, for example a merchant's offer
    u32 bagId = 0;
    u32 index = 0;                                  // in the bag
    bool operator==(const ItemSlot&) const = default;
};
struct CItem {
    ItemInfo info = {};
    u32 extraFlags = 0;
    u32 recipe = ITEM_NO_RECIPE;
    u32 quantity = 1;
    u32 profession = 11;
    u32 weaponSets = 0;
    bool hasDetails = false;                        // whether the quantity and the next three fields are received
    u32 collectKey = 0;
    std::u16string name;                            // encoded string
    std::vector<u32> modifiers;
    std::u16string customizedFor;                   // the owner's name, plain
    ItemSlot slot;
    bool isShown = true;                            // when it is worn
};

struct Bag {
    u32 id;
    u32 type;
    u32 index;
    u32 container;                                  // the item that it was made from, or 0
    std::vector<u32> slots;                         // the item in each slot, or 0
};
struct Inventory {
    std::map<u32, Bag> bags;                        // by id
    u32 carriedGold = 0, storedGold = 0;
    WeaponSet weaponSets[WEAPON_SETS];
    u32 currentWeaponSet = 0;
    std::optional<EquipmentTemplate> equipmentTemplate;

    // Return null if there is no such bag.
    Bag* FindBag(u32 id);
    Bag* FindBagByIndex(u32 index);
    Bag* FindEquipmentBag();
};

// An item that the player has moved. The server hasn't confirmed the move yet.
struct Move {
    u32 item;
    TPendingChange<ItemSlot> targetSlot{UI_MSG_ITEMS_ARRANGED};
};

struct Salvage {
    enum Step {
        Idle,
        Started,                                    // waiting for the server's offer
        Offered,                                    // waiting for the player's choice
        Answered,                                   // waiting for the server to complete it
    };
    static void OnTimeout();

    Step step = Idle;
    SalvageOrder current;                           // the last one that was sent
    std::deque<SalvageOrder> queue;
    TPendingChange<Step> pendingStep{OnTimeout};    // limits how long the client waits for the server
};

}  // namespace ItemClient

struct ItCliContext {
    static ItCliContext& Get();

    std::unordered_map<u32, ItemClient::CItem> items;
    std::map<u32, ItemClient::Inventory> inventories;
    u32 ownInventory = 0;                           // id; 0: none yet
    std::map<std::pair<u32, u32>, std::array<std::u16string, 4>> bookPages;     // by kind of book and page
    std::map<u32, u32> groundItems;                 // items on the ground, by agent
    ItemClient::Salvage salvage;
    TPendingChange<u32> storedGold{[] {}};          // the amount that the player wants to store
    std::list<ItemClient::Move> moves;              // oldest first
};

namespace ItemClient {

// Return null if there is no such object.
CItem* FindItem(u32 item);
Inventory* FindInventory(u32 inventory);
Bag* FindBagWithItem(const CItem& item);

}  // namespace ItemClient
