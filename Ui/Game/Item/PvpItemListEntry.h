#pragma once
#include "Engine/Frame/Frame.h"

// A row of a PvpItemListProc. Its child id is the item's or upgrade's; create parameter: a PvpEntryRecord.
intptr_t PvpItemEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct PvpEntryRecord {
    bool isUpgrade;
    u32  agent, slot;
};
enum : u32 {
    PVP_ENTRY_GET_ORDER = 64,                       // answers; the lowest stands first
    PVP_ENTRY_SET_SELECTED = 65,                    // a: 0 or 1
    PVP_ENTRY_REFRESH = 66,
};
enum : u32 { PVP_ENTRY_NOTIFY_CLICK = 6 };

bool PvpCampaignIsAllowed(u32 campaign);
