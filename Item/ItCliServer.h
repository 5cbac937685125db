/*
 * Declares the entry points through which server messages change the client's items, the bags that
 * hold them and the inventories those bags belong to. Items, bags and inventories are passed as
 * plain u32 ids, and the slot and bag handlers take the inventory first. Once an item has been
 * described, later calls refer to it by id to alter one property, place it or remove it. Every
 * handler returns void, so the caller is not told whether an id was known.
 */
#pragma once
#include "Net/Msg/MsgTable.h"

// The item client's handlers for server messages. Net/Conn/ItMsg.cpp calls them.

// Items
void ItCliOnItem(u32 item, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession, u32 flags,
                 u32 value);
void ItCliOnItemDetails(u32 item, u32 collectKey, u32 quantity, const char16_t* name, MsgRowList<u32> modifiers);
// Joins the nine parameters of ItCliOnItem with the five of ItCliOnItemDetails. The item id is
// passed once, which leaves 13.
void ItCliOnItemAndDetails(u32 item, u32 model, u32 type, u32 dyeMaterial, u32 color, u32 recipe, u32 profession,
                           u32 flags, u32 value, u32 collectKey, u32 quantity, const char16_t* name,
                           MsgRowList<u32> modifiers);
void ItCliOnItemRemoved(u32 item);
void ItCliOnItemExtraFlags(u32 item, u32 flags);
void ItCliOnItemCustomized(u32 item, const char16_t* name);
void ItCliOnItemCollectKey(u32 item, u32 key);
// Takes color and material in one word, where ItCliOnItem has a parameter for each.
void ItCliOnItemAppearance(u32 item, u32 colorAndMaterial);
void ItCliOnItemModel(u32 item, u32 model, u32 flags, u32 value);
void ItCliOnItemQuantity(u32 item, u32 quantity);
void ItCliOnItemWeaponSets(u32 item, u32 sets);
void ItCliOnItemColor(u32 item, u32 color);
void ItCliOnItemReplaced(u32 oldItem, u32 newItem);
void ItCliOnGroundItemOwner(u32 agent, u32 holder, u32 owner);

// Slots
void ItCliOnItemPlaced(u32 inventory, u32 item, u32 bagId, u32 slot);       // from its previous slot, if any
// No bag or slot is passed, so the place has to be found from the item.
void ItCliOnItemTaken(u32 inventory, u32 item);
void ItCliOnItemsExchanged(u32 inventory, u32 first, u32 second);
// Hiding names a slot but showing names an item, so the second arguments are not interchangeable.
void ItCliOnEquipmentHidden(u32 inventory, u32 slot);
void ItCliOnEquipmentShown(u32 inventory, u32 item);

// Inventories and their bags
void ItCliOnOwnInventory(u32 inventory);
void ItCliOnInventoryRemoved(u32 inventory);
void ItCliOnBag(u32 inventory, u32 type, u32 index, u32 bagId, u32 size, u32 container);
void ItCliOnBagRemoved(u32 inventory, u32 bagId);
void ItCliOnBagMoved(u32 inventory, u32 index, u32 bagId, u32 size, u32 container);
void ItCliOnBagSize(u32 inventory, u32 bagId, u32 size);
void ItCliOnBagEmptied(u32 inventory, u32 bagId);
void ItCliOnBagsExchanged(u32 inventory, u32 first, u32 second);
// Amounts are unsigned, so the choice of handler gives the direction of a change, not a sign.
void ItCliOnGoldGained(u32 inventory, u32 amount);
void ItCliOnGoldLost(u32 inventory, u32 amount);
void ItCliOnStoredGoldGained(u32 inventory, u32 amount);
void ItCliOnStoredGoldLost(u32 inventory, u32 amount);
void ItCliOnWeaponSet(u32 inventory, u32 set, u32 mainHand, u32 offHand);
void ItCliOnWeaponSetChosen(u32 inventory, u32 set);
void ItCliOnWeaponSetRefused(u32 reason, u32 value);
void ItCliOnEquipmentTemplate(u32 inventory, MsgRowList<u8, u16, u8, u16, u16, u16, u16> rows);

// Books, salvage and upgrades
void ItCliOnBookClose(u32 soundFile);
void ItCliOnBookOpen(u32 book, u32 soundFile);
void ItCliOnBookPage(u32 kind, u32 page, const char16_t* title, const char16_t* emptyTitle, const char16_t* body,
                     const char16_t* extra);
void ItCliOnTome(u32 tome, u32 profession, u32 isElite);
// The span does not own the component ids, so a handler that needs them after it returns must copy
// them.
void ItCliOnSalvageOffer(u32 inventory, u32 item, std::span<const u32> components);
void ItCliOnSalvageCancelled();
void ItCliOnSalvageEnded();
void ItCliOnSalvagedMaterials();
void ItCliOnSalvagedComponent(u32 result);
void ItCliOnUpgradeOpened(u32 inventory, u32 item, std::span<const u32> components);
void ItCliOnUpgradeApplied(u32 grade, u32 component);
void ItCliOnUpgradeClosed();
void ItCliOnUpgradeAccepted();
void ItCliOnUpgradeRefused(u32 result);
