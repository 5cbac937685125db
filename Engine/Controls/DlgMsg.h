#pragma once
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrImgList.h"

// A message box with up to four buttons, a check box and an icon. Takes the text as an encoded string, or null. The
// owner sets the labels of all visible buttons. A click on a button closes the box, unless it has DLG_MSG_STAYS. Enter
// and Escape only work after the player has had time to read the text. While the game is visible and the box isn't
// modal, the game keeps the keyboard, except for Escape.
intptr_t DlgMsgProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                    // children; each has a style bit
    DLG_MSG_ICON = 0, DLG_MSG_TEXT = 1, DLG_MSG_CANCEL = 2, DLG_MSG_CHECK = 3, DLG_MSG_NO = 4, DLG_MSG_OK = 5,
    DLG_MSG_YES = 6,
};
enum : u32 {
    DLG_MSG_HAS_CANCEL = 0x400, DLG_MSG_HAS_CHECK = 0x800, DLG_MSG_HAS_NO = 0x1000, DLG_MSG_HAS_OK = 0x2000,
    DLG_MSG_HAS_YES = 0x4000,
    DLG_MSG_ICON_0 = 0x8000, DLG_MSG_ICON_1 = 0x10000, DLG_MSG_ICON_2 = 0x20000,
    DLG_MSG_STAYS = 0x40000,
    DLG_MSG_ALIGN_LEFT = 0x100000,
};
struct DlgMsgProcs { FrameProc button, view; bool isGameVisible; };
enum : u32 {
    DLG_MSG_QUERY_PROCS = 64,                   // a: DlgMsgProcs
    DLG_MSG_IS_CHECKED = 65,                    // returns whether the check box is checked
    DLG_MSG_SET_TEXT = 66,                      // a: encoded string
    DLG_MSG_LABEL_CANCEL = 67,                  // a: encoded string; creates the button if the style didn't
    DLG_MSG_SHOW_CHECK = 68,                    // a: whether the check box is checked
    DLG_MSG_LABEL_CHECK = 69, DLG_MSG_LABEL_NO = 70, DLG_MSG_LABEL_OK = 71, DLG_MSG_LABEL_YES = 72,
};
enum : u32 {
    DLG_MSG_NOTIFY_LINK = 6,                    // a: link id
    DLG_MSG_NOTIFY_CANCEL = 7, DLG_MSG_NOTIFY_NO = 9, DLG_MSG_NOTIFY_OK = 10, DLG_MSG_NOTIFY_YES = 11,
};
// Sets the list of 64 x 64 icons for all message boxes. The list stays in use until it is replaced; null removes it.
void DlgMsgSetIconList(HFrameImageList list);
