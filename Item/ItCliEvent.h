#pragma once
#include "Base/rtl/Types.h"

// The events that the item client broadcasts to windows; see ChCliEvent.h. When an item moves to another slot, it is
// already there when the event about its old slot is sent.

enum ItemClientEvent : u32 {
    UI_MSG_BAG_ADDED = 0x100000E0,                  // BagMsg: the container item
    UI_MSG_BAG_REPLACED = 0x100000E1,               // BagMsg; all its slots may have changed
    UI_MSG_BAGS_EXCHANGED = 0x100000E2,             // BagMsg: the other bag
    UI_MSG_BAG_REMOVED = 0x100000E3,                // BagMsg
    UI_MSG_BAG_RESIZED = 0x100000E4,                // BagMsg: its size
    UI_MSG_INVENTORY_READY = 0x100000E5,            // InventoryMsg
    UI_MSG_WEAPON_SET_CHOSEN = 0x100000E6,          // InventoryMsg: the set
    UI_MSG_WEAPON_SET_REFUSED = 0x100000E7,         // WeaponSetRefusedMsg
    UI_MSG_WEAPON_SET_CHANGED = 0x100000E8,         // InventoryMsg: the set
    UI_MSG_GOLD_CHANGED = 0x100000E9,               // InventoryMsg: carried gold
    UI_MSG_STORED_GOLD_CHANGED = 0x100000EA,        // InventoryMsg: stored gold
    UI_MSG_ITEM_ADDED = 0x100000EB,                 // ItemSlotMsg
    UI_MSG_ITEM_EQUIPPED = 0x100000EC,              // ItemEquipMsg; also sent when it is shown or hidden
    UI_MSG_ITEM_REMOVED = 0x100000EE,               // ItemSlotMsg
    UI_MSG_ITEM_UNEQUIPPED = 0x100000EF,            // ItemEquipMsg
    UI_MSG_BOOK_CLOSE = 0x100000F0,                 // BookMsg, without a book
    UI_MSG_BOOK_OPEN = 0x100000F1,                  // BookMsg
    UI_MSG_ITEM_COLOR = 0x100000F4,                 // u32 item, like the next three
    UI_MSG_ITEM_APPEARED = 0x100000F5,
    UI_MSG_ITEM_DISAPPEARED = 0x100000F6,
    UI_MSG_ITEM_REPLACED = 0x100000F8,              // the new item
    UI_MSG_EQUIPMENT_TEMPLATE_READY = 0x100000F7,   // u32 inventory
    UI_MSG_SALVAGE_OFFER = 0x100000FA,              // ItemSessionMsg
    UI_MSG_SALVAGE_CANCELLED = 0x100000FB,
    UI_MSG_SALVAGE_ENDED = 0x100000FC,
    UI_MSG_SALVAGED_MATERIALS = 0x100000FD,
    UI_MSG_SALVAGED_COMPONENT = 0x100000FE,         // u32: the result
    UI_MSG_TOME_OFFER = 0x10000100,                 // TomeMsg
    UI_MSG_ITEM_OFFERED = 0x10000101,               // ItemMsg; in a trade
    UI_MSG_ITEM_WITHDRAWN = 0x10000102,             // ItemMsg
    UI_MSG_ITEM_CHANGED = 0x10000103,               // ItemMsg
    UI_MSG_UPGRADE_OPENED = 0x10000105,             // ItemSessionMsg
    UI_MSG_UPGRADE_APPLIED = 0x10000106,            // UpgradeAppliedMsg
    UI_MSG_UPGRADE_CLOSED = 0x10000107,
    UI_MSG_UPGRADE_ACCEPTED = 0x10000108,
    UI_MSG_UPGRADE_REFUSED = 0x10000109,            // u32: the reason
    UI_MSG_ITEMS_ARRANGED = 0x100001C1,             // a move is pending or has failed; see ItCliGetBagItems
    UI_MSG_ITEM_LOST = 0x100001C0,                  // ItemMsg; removed, or no longer carried or worn
};

struct ItemMsg { u32 item; };
struct InventoryMsg { u32 inventory, value; };
struct BagMsg { u32 inventory, bag, value; };
struct ItemSlotMsg { u32 inventory, item, bag, slot; };
struct ItemEquipMsg { u32 inventory, item, slot; bool isShown; };
struct WeaponSetRefusedMsg { u32 reason, value; };
struct BookMsg { u32 book, soundFile; };
struct TomeMsg { u32 tome, profession; bool isElite; };
struct ItemSessionMsg {
    u32 item;                                       // the server's working copy of the item
    u32 components[3];                              // 0: none
};
struct UpgradeAppliedMsg { u32 grade, component; };
