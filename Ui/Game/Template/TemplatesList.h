#pragma once
#include "Engine/Frame/Frame.h"

// The stored templates of one kind, one folder at a time. Templates that the agent can't use are grey and come last.
// The list reads the disk when it is created. Create parameter: AcctTemplateKind.
intptr_t TemplatesListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct TemplateListItem {
    u32  id = 0;                                    // 0: the parent folder, or no template
    bool isTemplate = true;
};
enum : u32 {
    TEMPLATE_LIST_GET_PATH = 64,                    // b: std::u16string that begins and ends with a backslash
    TEMPLATE_LIST_GET_SELECTED = 65,                // b: TemplateListItem
    TEMPLATE_LIST_OPEN_FOLDER = 66,                 // opens the selected folder
    TEMPLATE_LIST_RELOAD = 67,
    TEMPLATE_LIST_SELECT = 68,                      // a: TemplateListItem
    TEMPLATE_LIST_SET_AGENT = 69,                   // a: agent, or 0
};
enum : u32 {
    TEMPLATE_LIST_NOTIFY_DESELECTED = 6,            // or the selected entry has a new id
    TEMPLATE_LIST_NOTIFY_DOUBLE_CLICK = 7,          // on a template
    TEMPLATE_LIST_NOTIFY_SELECTED = 8,
    TEMPLATE_LIST_NOTIFY_FOLDER_OPENED = 9,         // another folder
};
