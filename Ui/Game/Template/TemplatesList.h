#pragma once
#include "Engine/Frame/Frame.h"

// The stored templates of one kind, folder by folder; those that the agent can't use are grey and come last. It reads
// the disk when it is made. Create parameter: the AcctTemplateKind.
intptr_t TemplatesListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct TemplateListItem {
    u32  id = 0;                                    // of a folder 0 is the way up, of a template none
    bool isTemplate = true;
};
enum : u32 {
    TEMPLATE_LIST_GET_PATH = 64,                    // b: std::u16string, with a backslash at each end
    TEMPLATE_LIST_GET_SELECTED = 65,                // b: TemplateListItem
    TEMPLATE_LIST_OPEN = 66,                        // the selected folder
    TEMPLATE_LIST_RELOAD = 67,
    TEMPLATE_LIST_SELECT = 68,                      // a: TemplateListItem
    TEMPLATE_LIST_SET_AGENT = 69,                   // a: agent, or 0
};
enum : u32 {
    TEMPLATE_LIST_NOTIFY_DESELECTED = 6,            // or the selected one has another id
    TEMPLATE_LIST_NOTIFY_DOUBLE_CLICK = 7,          // on a template
    TEMPLATE_LIST_NOTIFY_SELECTED = 8,
    TEMPLATE_LIST_NOTIFY_OPENED = 9,                // another folder
};
