#pragma once
#include "Ui/Game/Skill/GmCtlSkList.h"

#include <string>

// The frames inside a skill list. The list owns a state for each of them, which is the frame's create parameter and
// user data. After it has changed a state, it sends SK_ITEM_UPDATE to the frame.

enum SkListViewMode : u32 { SK_VIEW_LARGE_ICONS, SK_VIEW_SMALL_ICONS, SK_VIEW_ROWS, SK_VIEW_MODE_COUNT };

struct SkListShared {                               // by all groups and entries of a list
    HFrame list = 0;
    u32 agent = 0;
    u32 viewMode = SK_VIEW_ROWS;
};
struct SkListEntryState {
    const SkListShared& shared;
    SkListEntryRecord record;
    bool isHighlighted = false;
    HFrame frame = 0;
    std::u16string name = {};                       // set by the frame when the text is decoded
};
struct SkListGroupState {
    const SkListShared& shared;
    u32 order;                                      // groups are sorted by this, then by title
    std::u16string label;                           // encoded string
    bool isExpanded = true;
    u32 count = 0;
    HFrame frame = 0;
    std::u16string title = {};                      // set by the frame when the label is decoded
};

intptr_t GmCtlSkListGroupProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmCtlSkListEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
HFrame SkListGroupGetEntries(HFrame group);         // returns a frame list
bool SkListGroupIsAfter(HFrame a, HFrame b);

constexpr u32 SK_ITEM_UPDATE = 64;
enum : u32 {                                        // sent to the list
    SK_LIST_ENTRY_CLICKED = 80,                     // a: SkListEntryState
    SK_LIST_GROUP_TOGGLED,                          // a: the group's key
};
