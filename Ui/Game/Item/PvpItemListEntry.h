#pragma once
#include "Engine/Frame/Frame.h"

// A row of a PvpItemListProc, on UiCtlRowProc. Its child id is the item's or upgrade's; create parameter: a
// PvpEntryRecord.
intptr_t PvpItemEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct PvpEntryRecord {
    bool isUpgrade;
    u32  agent, slot;
};
enum : u32 {
    PVP_ENTRY_GET_ORDER = 66,                       // answers; the lowest stands first
    PVP_ENTRY_REFRESH = 67,
};

bool PvpCampaignIsAllowed(u32 campaign);
