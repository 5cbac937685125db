#pragma once
#include "Engine/Frame/Frame.h"

// Lists the PvP items of one kind, or the upgrades of one class that fit an item. One entry is selected. Create
// parameter: the class, which is ITEM_PREFIX, ITEM_SUFFIX, ITEM_INSCRIPTION or PVP_LIST_ITEMS. The entry with id 0
// means the item that is worn now, or no upgrade.
intptr_t PvpItemListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 PVP_LIST_ITEMS = ~0u, PVP_LIST_NOTHING = ~0u;
constexpr u32 PVP_LIST_WORN = 0;                    // id of the entry for the item that is worn now

// The kinds of equipment. Each has a page in the window.
enum PvpKind : u32 {
    PVP_KIND_TWO_HANDED,
    PVP_KIND_ONE_HANDED,
    PVP_KIND_OFF_HAND,
    PVP_KIND_FIRST_ARMOR,                           // followed by the other four pieces
    PVP_KIND_COUNT = 8,
};
bool PvpItemKindAccepts(u32 kind, u32 itemType);

struct PvpListFilter {
    u32 agent, kind;
    u32 itemType;                                   // the item type that upgrades have to fit
    u32 profession, slot;
    bool operator==(const PvpListFilter&) const = default;
};
enum : u32 {
    PVP_LIST_GET_SELECTED = 64,                     // returns the id, or PVP_LIST_NOTHING
    PVP_LIST_HAS_ENTRIES = 65,                      // returns whether the list has entries
    PVP_LIST_SELECT = 66,                           // a: id; notifies only if it selects another one
    PVP_LIST_SET_FILTER = 67,                       // a: PvpListFilter
};
enum : u32 { PVP_LIST_NOTIFY_SELECTED = 6 };        // a: id, b: whether the player has clicked the entry

// Returns true for items that were created for PvP, but can't be created again.
bool PvpItemIsIrreplaceable(u32 item);
