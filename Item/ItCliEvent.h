#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

// The events that the item client broadcasts to windows; see ChCliEvent.h. When an item moves to another slot, it is
// already there when the event about its old slot is sent.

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

constexpr FrameEvent<BagMsg> UI_MSG_BAG_ADDED = 0x100000E0;                     // `value`: the container item
constexpr FrameEvent<BagMsg> UI_MSG_BAG_REPLACED = 0x100000E1;                  // all its slots may have changed
constexpr FrameEvent<BagMsg> UI_MSG_BAGS_EXCHANGED = 0x100000E2;                // `value`: the other bag
constexpr FrameEvent<BagMsg> UI_MSG_BAG_REMOVED = 0x100000E3;
constexpr FrameEvent<BagMsg> UI_MSG_BAG_RESIZED = 0x100000E4;                   // `value`: the new size
constexpr FrameEvent<InventoryMsg> UI_MSG_INVENTORY_READY = 0x100000E5;
constexpr FrameEvent<InventoryMsg> UI_MSG_WEAPON_SET_CHOSEN = 0x100000E6;       // `value`: the set
constexpr FrameEvent<WeaponSetRefusedMsg> UI_MSG_WEAPON_SET_REFUSED = 0x100000E7;
constexpr FrameEvent<InventoryMsg> UI_MSG_WEAPON_SET_CHANGED = 0x100000E8;      // `value`: the set
constexpr FrameEvent<InventoryMsg> UI_MSG_GOLD_CHANGED = 0x100000E9;            // `value`: carried gold
constexpr FrameEvent<InventoryMsg> UI_MSG_STORED_GOLD_CHANGED = 0x100000EA;     // `value`: stored gold
constexpr FrameEvent<ItemSlotMsg> UI_MSG_ITEM_ADDED = 0x100000EB;
constexpr FrameEvent<ItemEquipMsg> UI_MSG_ITEM_EQUIPPED = 0x100000EC;           // also sent when it is shown or hidden
constexpr FrameEvent<ItemSlotMsg> UI_MSG_ITEM_REMOVED = 0x100000EE;
constexpr FrameEvent<ItemEquipMsg> UI_MSG_ITEM_UNEQUIPPED = 0x100000EF;
constexpr FrameEvent<BookMsg> UI_MSG_BOOK_CLOSE = 0x100000F0;                   // without a book
constexpr FrameEvent<BookMsg> UI_MSG_BOOK_OPEN = 0x100000F1;
constexpr FrameEvent<u32> UI_MSG_ITEM_COLOR = 0x100000F4;                       // the item
constexpr FrameEvent<u32> UI_MSG_ITEM_APPEARED = 0x100000F5;                    // the item
constexpr FrameEvent<u32> UI_MSG_ITEM_DISAPPEARED = 0x100000F6;                 // the item
constexpr FrameEvent<u32> UI_MSG_ITEM_REPLACED = 0x100000F8;                    // the new item
constexpr FrameEvent<u32> UI_MSG_EQUIPMENT_TEMPLATE_READY = 0x100000F7;         // the inventory
constexpr FrameEvent<ItemSessionMsg> UI_MSG_SALVAGE_OFFER = 0x100000FA;
constexpr FrameEvent<> UI_MSG_SALVAGE_CANCELLED = 0x100000FB;
constexpr FrameEvent<> UI_MSG_SALVAGE_ENDED = 0x100000FC;
constexpr FrameEvent<> UI_MSG_SALVAGED_MATERIALS = 0x100000FD;
constexpr FrameEvent<u32> UI_MSG_SALVAGED_COMPONENT = 0x100000FE;               // the result
constexpr FrameEvent<TomeMsg> UI_MSG_TOME_OFFER = 0x10000100;
constexpr FrameEvent<ItemMsg> UI_MSG_ITEM_OFFERED = 0x10000101;                 // in a trade
constexpr FrameEvent<ItemMsg> UI_MSG_ITEM_WITHDRAWN = 0x10000102;
constexpr FrameEvent<ItemMsg> UI_MSG_ITEM_CHANGED = 0x10000103;
constexpr FrameEvent<ItemSessionMsg> UI_MSG_UPGRADE_OPENED = 0x10000105;
constexpr FrameEvent<UpgradeAppliedMsg> UI_MSG_UPGRADE_APPLIED = 0x10000106;
constexpr FrameEvent<> UI_MSG_UPGRADE_CLOSED = 0x10000107;
constexpr FrameEvent<> UI_MSG_UPGRADE_ACCEPTED = 0x10000108;
constexpr FrameEvent<u32> UI_MSG_UPGRADE_REFUSED = 0x10000109;                  // the reason
// A move is pending or has failed; see ItCliGetBagItems.
constexpr FrameEvent<> UI_MSG_ITEMS_ARRANGED = 0x100001C1;
constexpr FrameEvent<ItemMsg> UI_MSG_ITEM_LOST = 0x100001C0;                    // removed, or no longer carried or worn
