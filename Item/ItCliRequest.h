#pragma once
#include "Item/ItCli.h"

// The player's requests to the server about items. Moved items and gold are displayed immediately; everything else
// changes when the server answers. Requests about items that no longer exist aren't sent. Bags are identified by their
// index.

constexpr u32 BAG_FIRST_FREE = ~0u;

// Return false if there is no such bag or item, or if nothing would change.
bool ItCliMoveItem(u32 item, u32 bag, u32 slot);
bool ItCliSplitItem(u32 item, u32 quantity, u32 bag, u32 slot);
void ItCliPlaceBag(u32 container, u32 bag, u32 slot = BAG_ANY_SLOT);    // puts an empty bag into another one
void ItCliEquipBag(u32 container, u32 bag);
void ItCliMoveBag(u32 from, u32 to);
void ItCliAcceptAuxBag(u32 bag);
void ItCliSetGold(u32 carried, u32 stored);

void ItCliDestroyItem(u32 item);
void ItCliUseItem(u32 item);
void ItCliConfirmUse(u32 item);
void ItCliUseKitOnItem(u32 kit, u32 target);
void ItCliUseSkillTome(u32 tome, u32 skill);
void ItCliDyeItem(u32 item, std::span<const u32> dyes);                 // one to four dyes
void ItCliDyeCreationItem(u32 slot, u32 color);                         // for the character that is being created

void ItCliStartUpgrade(u32 inventory, u32 target);
void ItCliApplyUpgrade(u32 grade, u32 component);
void ItCliCancelUpgrade();
void ItCliAcceptUpgrade();

void ItCliBookAction(u32 book);
void ItCliBookPutItem(u32 book, u32 item, u32 page);
void ItCliPlaceBookEntry(u32 book, u32 page, u32 bag, u32 slot);

void ItCliRequestEquipmentTemplate(u32 inventory);
// Creates the item and equips it in `slot`, unless that is EQUIP_NONE. `flag` is 0 for a single item that is equipped
// from the equipment window, and PVP_ITEM_NOT_EQUIPPED in all other cases. These include the items of a template, which
// are equipped despite the name of the flag.
constexpr u32 PVP_ITEM_NOT_EQUIPPED = 255;
void ItCliSetPvpEquipment(u32 inventory, u32 pvpItem, std::span<const u32> upgrades, u32 color, u32 slot, u32 flag);
