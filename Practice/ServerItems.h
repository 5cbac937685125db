#pragma once
#include "Item/ItCli.h"

#include <map>

class ServerLink;

// What a character owns, a merchant who buys and sells, and the keeper of the storage.

constexpr u32 SERVER_INVENTORY = 1;
constexpr u32 SERVER_MERCHANT = 60, SERVER_KEEPER = 61;         // agents

struct ServerItem {
    u32 name = 0;                                   // a text below 32,000
    ItemInfo info = {};
    u32 quantity = 1;
    u32 modifier = 0;                               // its only word; 0 says nothing
    u32 recipe = ITEM_NO_RECIPE;
    u32 bag = 0, slot = 0;                          // a bag's id is its index plus 1; 0: it lies nowhere
    u32 pages = 0;                                  // of a book, a bit for each that is there
};
struct ServerInventory {
    std::map<u32, ServerItem> items;
    u32 lastItem = 0;
    u32 gold = 0, storedGold = 0;
    u32 visibility = 0xFF;
};

void ServerSendItem(ServerLink& link, u32 id, const ServerItem& item);          // without its place
void ServerItemsEnter(ServerLink& link, u32 profession);
bool ServerItemsAnswer(ServerLink& link, const u32* record);                    // false: the message is somebody else's
