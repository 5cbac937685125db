#pragma once
#include "Game/Client/CharSummary.h"
#include "Practice/ServerItems.h"

#include <optional>

// The items of the practice world.

// Item modifiers that only the practice servers use. Item descriptions show them, and most of them affect fights.
enum ServerModifier : u32 {
    SERVER_DAMAGE = 1000,                               // minimum and maximum
    SERVER_ARMOR, SERVER_BONUS_ENERGY, SERVER_BONUS_DAMAGE, SERVER_HEALING,
    SERVER_PURPOSE,                                     // only described; 1: dyes, 2: teaches a skill, 3: fits an album
};
std::vector<u32> ServerGetModifiers(const ServerItem& item);

ServerInventory ServerGetStartingItems(const CharSummary& owner);
std::vector<ServerItem> ServerGetMerchantItems();       // returns what the merchant sells
ServerItem ServerGetGold(u32 amount);
ServerItem ServerGetLoot(u32 index);                    // the index may exceed the number of different items

// Items with special uses, identified by the text ids of their names
enum ServerItemName : u32 {
    SERVER_TARNISHED_BLADE = 100'972, SERVER_MOONLIT_BLADE, SERVER_LOUPE, SERVER_HAMMER, SERVER_PRIMER, SERVER_ALBUM,
};
ServerItem ServerGetEdge();                             // an upgrade for swords
ServerItem ServerGetIron(u32 quantity);
ServerItem ServerGetSword();                            // the companions' weapon
std::optional<ServerItem> ServerFindPageItem(u32 page); // the item that fills this page of the album
