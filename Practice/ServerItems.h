#pragma once
#include "Base/rtl/Math.h"
#include "Game/Client/AcctTemplate.h"
#include "Item/ItCli.h"

#include <map>

class ServerLink;

// The character's inventory, items on the ground, the merchant, and the keeper of the storage.

constexpr u32 SERVER_MERCHANT = 60, SERVER_KEEPER = 61;         // agents

struct ServerItem {
    u32 name = 0;                                   // number of a string
    ItemInfo info = {};
    u32 quantity = 1;
    u32 modifier = 0;                               // in addition to the modifiers of all items with this name; or 0
    u32 recipe = ITEM_NO_RECIPE;
    u32 bag = 0, slot = 0;                          // a bag's id is its index plus 1; 0: in no bag
    u32 pages = 0;                                  // the filled pages of a book, one bit for each
    u32 key = 0;                                    // identifies the item in albums; 0: its model does
    EquipmentTemplate::Item pvpTemplate = {};       // the order for a PvP item; empty for all other items
};
// A salvage or an upgrade in progress.
struct ServerItemWork {
    u32 tool = 0, target = 0;
    u32 previewItem = 0;                            // in no bag: the component to salvage, or the upgraded item
    bool salvagesComponent = false;
};
struct ServerInventory {
    std::map<u32, ServerItem> items;
    u32 lastItem = 0;
    u32 gold = 0, storedGold = 0;                   // the account's storage moves to the character that plays
    u32 visibilityBits = 0xFF;
    u32 weaponSet = 0;
    WeaponSet weapons[WEAPON_SETS];
    u32 lootCount = 0;                              // number of foes that have dropped loot
    ServerItemWork salvage, upgrade;                // both can be in progress at the same time
};

bool ServerIsDyeable(const ServerItem& item);
void ServerSendItem(ServerLink& link, u32 id, const ServerItem& item);          // without its slot
void ServerItemsOnMapEntered(ServerLink& link);
// Moves stored gold and items, except for items whose slot is taken.
void ServerMoveStorage(ServerInventory& source, ServerInventory& target);
void ServerGainGold(ServerLink& link, u32 amount);
bool ServerPayGold(ServerLink& link, u32 amount);                               // returns false if there isn't enough
void ServerDropAtPlayer(ServerLink& link, const ServerItem& item);
void ServerDropLoot(ServerLink& link, Vec2 position);
// Returns false if the message is for another module.
bool ServerItemsHandleMessage(ServerLink& link, const u32* record);
