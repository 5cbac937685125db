#pragma once
#include "Engine/Frame/Frame.h"

// Text that opens a page of the game's wiki, or one of the built-in addresses. Its tooltip shows the address.
intptr_t UiCtlWebLinkProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { UI_WEB_LINK_TALL = 0x400 };          // style: 8 units taller than its text
struct UiWebLinkMap {
    u32  map;
    bool isInside;                                // the mission or explorable area, not its outpost
};
enum : u32 {
    UI_WEB_LINK_SET_ADDRESS = 64,                 // a: 1 to 51
    UI_WEB_LINK_SET_QUEST = 65,                   // a: quest
    UI_WEB_LINK_SET_GUILD = 66,                   // a: its name, as plain text
    UI_WEB_LINK_SET_MAP = 67,                     // a: UiWebLinkMap
    UI_WEB_LINK_SET_SKILL = 68,                   // a: skill
    UI_WEB_LINK_SET_PROFESSION = 69,              // a: profession
    UI_WEB_LINK_GET_TEXT = 70,                    // a: TArray<char16_t>
    UI_WEB_LINK_IS_VALID = 71,                    // returns whether it is; a: u32, receives it, too
    UI_WEB_LINK_SET_TEXT = 72,                    // a: encoded string
};
enum : u32 { UI_WEB_LINK_NOTIFY_DECODED = 7 };    // its text is displayed now
