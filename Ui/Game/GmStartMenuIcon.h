#pragma once
#include "Ui/Game/GmStartMenu.h"

// The icon of a command of the start menu: in its list, or on the screen where the player has put it.
// Create parameter: the command.
intptr_t GmStartMenuIconProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { GM_ICON_IN_LIST = 0x200000 };      // style: only a picture
constexpr u32 GM_ICON_SET_LIT = 76;             // a: bool
enum : u32 {                                    // besides the click of a button
    GM_ICON_NOTIFY_REMOVED = 9,                 // it was dropped on the menu's button
    GM_ICON_NOTIFY_MOVED = 11,                  // a: FramePoint, its new corner in the parent
};
constexpr f32 GM_ICON_SIZE = 24;

bool GmStartMenuIconIsPlaced(u32 command);
void GmStartMenuIconShow(u32 command, HFrame parent, u32 childId);
void GmStartMenuIconPlace(u32 command, HFrame parent, u32 childId, FramePoint corner);
void GmStartMenuIconRemove(u32 command, HFrame parent, u32 childId);

// Drags a command's icon, once the pointer has moved far enough from the press. Its owner hands it the mouse.
struct FrameMouseMsg;
struct FrameDragMsg;
class GmMenuDrag {
public:
    void OnPress(const FrameMouseMsg& mouse);
    void OnMove(HFrame source, const FrameMouseMsg& mouse, f32 distance, u32 kind, u32 command);
    static void OnAnswer(HFrame source, const FrameDragMsg& drag);
    static FramePoint OnEnd(HFrame source, const FrameDragMsg& drag, HFrame target);    // the icon's corner there
    bool HasBegun() const { return m_hasBegun; }

private:
    FramePoint m_press;
    bool m_hasBegun = false;
};
