#pragma once
#include "Game/Client/CharSummary.h"
#include "Practice/ServerItems.h"

#include <optional>

// The things of the practice world.

constexpr u32 ITEM_TYPE_GOLD = 20;                      // lies on the ground only; its quantity is the amount

// What the words tell and the fight reckons with, beside those that any server sends.
enum ServerModifier : u32 {
    SERVER_DAMAGE = 1000,                               // from and to
    SERVER_ARMOR, SERVER_BONUS_ENERGY, SERVER_BONUS_DAMAGE, SERVER_HEALING,
    SERVER_PURPOSE,                                     // only told: 1 to dye, 2 to learn from, 3 for albums
};
std::vector<u32> ServerGetModifiers(const ServerItem& item);

ServerInventory ServerGetStartingItems(const CharSummary& owner);
std::vector<ServerItem> ServerGetOffered();             // by the merchant
ServerItem ServerGetGold(u32 amount);
ServerItem ServerGetLoot(u32 find);                     // counts from 0

// For the kits
enum ServerItemName : u32 {
    SERVER_TARNISHED_BLADE = 100'972, SERVER_MOONLIT_BLADE, SERVER_LOUPE, SERVER_HAMMER, SERVER_PRIMER, SERVER_ALBUM,
};
ServerItem ServerGetEdge();                             // improves swords
ServerItem ServerGetIron(u32 quantity);
ServerItem ServerGetSword();                               // which companions carry
std::optional<ServerItem> ServerFindPageItem(u32 page);    // what fills it in the album
