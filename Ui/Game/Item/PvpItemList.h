#pragma once
#include "Engine/Frame/Frame.h"

// The PvP items of one kind, or the upgrades of one class for an item, with one of them selected. Create parameter: the
// class, which is ITEM_PREFIX, ITEM_SUFFIX or ITEM_INSCRIPTION, or PVP_LIST_OF_ITEMS. The entry with id 0 stands for
// what is worn now, or for no upgrade.
intptr_t PvpItemListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 PVP_LIST_OF_ITEMS = ~0u, PVP_LIST_NOTHING = ~0u;

// Of equipment: the pages of the window.
constexpr u32 PVP_KINDS = 8, PVP_KIND_FIRST_ARMOR = 3;
bool PvpItemKindAccepts(u32 kind, u32 itemType);

struct PvpListFilter {
    u32 agent, kind;
    u32 itemType;                                   // that upgrades have to fit
    u32 profession, slot;
    bool operator==(const PvpListFilter&) const = default;
};
enum : u32 {
    PVP_LIST_GET_SELECTED = 64,                     // answers the id, or PVP_LIST_NOTHING
    PVP_LIST_HAS_ENTRIES = 65,                      // answers
    PVP_LIST_SELECT = 66,                           // a: id; it only tells when it has to take another
    PVP_LIST_SET_FILTER = 67,                       // a: PvpListFilter
};
enum : u32 { PVP_LIST_NOTIFY_SELECTED = 6 };        // a: id, b: whether the player has clicked on it

// What was made for PvP, but can't be made again.
bool PvpItemIsIrreplaceable(u32 item);
