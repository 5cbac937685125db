#pragma once
#include "Engine/Controls/CtlMsg.h"

// A button that opens a menu. Create parameter: UiDropMenuButton. The parent adds the entries each time the menu opens.
intptr_t UiCtlDropMenuProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Style: the menu opens when the button is pressed, so that releasing it over an entry chooses the entry.
constexpr u32 UI_MENU_PRESS = 0x400;

struct UiDropMenuButton {
    FrameProc procedure;                          // must have UiCtlDropMenuButtonProc as its base, and draws the parts
    FrameArg  param;                              // the state in which the parts are drawn
};
struct UiDropMenuItem {
    u32             value;
    const char16_t* text = nullptr;               // encoded string
    FrameProc       icon = nullptr;               // is sent UI_MENU_ICON_HIGHLIGHT
    FrameArg        iconParam = {};
    FrameProc       procedure = nullptr;          // for entries that look different; gets this record on creation
};
enum : u32 {
    UI_MENU_ADD = 64, UI_MENU_ADD_DISABLED = 65,    // a: UiDropMenuItem
    UI_MENU_ADD_SEPARATOR = 66,                     // b: FrameProc, or null for the default line
    UI_MENU_GET_BUTTON = 67,                        // returns the button
    UI_MENU_REFILL = 68,                            // if the menu is open, clears it and asks for the entries again
    UI_MENU_SET_STATE = 69,                         // a: state of the button's parts
};
enum : u32 {
    UI_MENU_NOTIFY_FILL = 6,                      // the menu is opening: add the entries
    UI_MENU_NOTIFY_CHOSEN = 7,                    // a: value
};

intptr_t UiCtlDropMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { UI_MENU_BUTTON_PLAIN = 0x400 };      // style: no background; ignores the mouse
enum : u32 { UI_MENU_BUTTON_HIGHLIGHT = 64, UI_MENU_BUTTON_SET_STATE = 65, UI_MENU_BUTTON_SET_OPEN = 66 };
enum : u32 {
    UI_MENU_BUTTON_NOTIFY_CLOSE = 6, UI_MENU_BUTTON_NOTIFY_OPEN = 7,
    UI_MENU_BUTTON_NOTIFY_DRAG = 8, UI_MENU_BUTTON_NOTIFY_RELEASE = 9,        // a: FramePoint; with UI_MENU_PRESS
};
enum UiMenuButtonPart : s32 {
    UI_MENU_PART_OPEN = 1, UI_MENU_PART_CLOSED = 2, UI_MENU_PART_HIGHLIGHT = 3, UI_MENU_PART_ICON_OPEN = 4,
    UI_MENU_PART_ICON_CLOSED = 5,
};

intptr_t UiCtlDropMenuEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { UI_MENU_ICON_HIGHLIGHT = 64 };       // a: whether the entry is highlighted
enum : u32 { UI_MENU_ENTRY_HIGHLIGHT = 65 };      // a: as above
enum : u32 { UI_MENU_ENTRY_NOTIFY_CLICK = 6 };

// An edit box with completions. Its list opens on the side with more space.
intptr_t UiCtlDropEditProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_FILE_DROP_EDIT = 142998;         // 32 x 32; the lower half is used
