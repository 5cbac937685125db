#pragma once
#include "Base/rtl/Math.h"
#include "Game/Client/AcctTemplate.h"
#include "Item/ItCli.h"

#include <map>

class ServerLink;

// What a character owns or finds, a merchant who buys and sells, and the keeper of the storage.

constexpr u32 SERVER_INVENTORY = 1;
constexpr u32 SERVER_MERCHANT = 60, SERVER_KEEPER = 61;         // agents

struct ServerItem {
    u32 name = 0;                                   // a text
    ItemInfo info = {};
    u32 quantity = 1;
    u32 modifier = 0;                               // a word of its own, beside what its name stands for; or 0
    u32 recipe = ITEM_NO_RECIPE;
    u32 bag = 0, slot = 0;                          // a bag's id is its index plus 1; 0: it lies nowhere
    u32 pages = 0;                                  // of a book, a bit for each that is there
    u32 key = 0;                                    // by which books know it; 0: its model
    EquipmentTemplate::Item pvpTemplate = {};       // as it was ordered for the arenas; item 0: it wasn't
};
// What is being salvaged or improved, and with what.
struct ServerItemWork {
    u32 tool = 0, target = 0;
    u32 previewItem = 0;                            // an item that lies nowhere: the part to win, or what it becomes
    bool salvagesComponent = false;
};
struct ServerInventory {
    std::map<u32, ServerItem> items;
    u32 lastItem = 0;
    u32 gold = 0, storedGold = 0;                   // storage is the account's, and with the character that plays
    u32 visibilityBits = 0xFF;
    u32 weaponSet = 0;
    WeaponSet weapons[WEAPON_SETS];
    u32 lootCount = 0;                              // how often the foe has left something
    ServerItemWork salvage, upgrade;                // one can begin before the other has ended
};

bool ServerIsDyeable(const ServerItem& item);
void ServerSendItem(ServerLink& link, u32 id, const ServerItem& item);          // without its place
void ServerItemsOnMapEntered(ServerLink& link);
void ServerMoveStorage(ServerInventory& from, ServerInventory& to);             // but for what finds its place taken
void ServerGainGold(ServerLink& link, u32 amount);
bool ServerPayGold(ServerLink& link, u32 amount);                               // false: there isn't so much
void ServerDropAtPlayer(ServerLink& link, const ServerItem& item);              // at the player's feet
void ServerDropLoot(ServerLink& link, Vec2 place);
bool ServerItemsHandleMessage(ServerLink& link, const u32* record);             // false: the message is somebody else's
