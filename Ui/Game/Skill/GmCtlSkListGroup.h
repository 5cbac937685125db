#pragma once
#include "Ui/Game/Skill/GmCtlSkList.h"

#include <string>

// The frames inside a skill list. Each has its record, which the list owns, as create parameter and as user data. The
// list changes a record and then tells the frame with SK_ITEM_UPDATE.

enum SkListViewMode : u32 { SK_VIEW_LARGE_ICONS, SK_VIEW_SMALL_ICONS, SK_VIEW_ROWS, SK_VIEW_MODES };

struct SkListShared {                               // by all its groups and entries
    HFrame list = 0;
    u32 agent = 0;
    u32 viewMode = SK_VIEW_ROWS;
};
struct SkListEntryState {
    const SkListShared& shared;
    SkListEntryRecord record;
    bool isHighlighted = false;
    HFrame frame = 0;
    std::u16string name = {};                       // the frame writes it when it is decoded
};
struct SkListGroupState {
    const SkListShared& shared;
    u32 order;
    std::u16string label;                           // coded
    bool isExpanded = true;
    u32 count = 0;
    HFrame frame = 0;
    std::u16string title = {};                      // as the name above
};

intptr_t GmCtlSkListGroupProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmCtlSkListEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
HFrame SkListGroupGetEntries(HFrame group);         // a frame list
bool SkListGroupIsAfter(HFrame a, HFrame b);

constexpr u32 SK_ITEM_UPDATE = 64;
enum : u32 {                                        // to the list
    SK_LIST_ENTRY_PRESSED = 80,                     // a: SkListEntryState
    SK_LIST_GROUP_TOGGLED,                          // a: its key
};
