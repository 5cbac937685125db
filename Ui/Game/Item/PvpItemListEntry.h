#pragma once
#include "Engine/Frame/Frame.h"

// A row of a PvpItemListProc, based on UiCtlRowProc. Its child id is the id of the item or upgrade. Create parameter: a
// PvpEntryRecord.
intptr_t PvpItemEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct PvpEntryRecord {
    bool isUpgrade;
    u32  agent, slot;
};
enum : u32 {
    PVP_ENTRY_GET_ORDER = 66,                       // returns a sort key; the lowest comes first
    PVP_ENTRY_REFRESH = 67,
};

bool PvpCampaignIsAllowed(u32 campaign);
