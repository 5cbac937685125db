#pragma once
#include "Ui/Game/GmStartMenu.h"

// The icon of a start menu command, in the menu's list or at the position on the screen that the player has chosen.
// Create parameter: the command.
intptr_t GmStartMenuIconProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { GM_ICON_IN_LIST = 0x200000 };      // style: only displays the image
constexpr u32 GM_ICON_SET_HIGHLIGHTED = 76;     // a: bool
enum : u32 {                                    // in addition to the notifications of a button
    GM_ICON_NOTIFY_REMOVED = 9,                 // the icon was dropped on the menu's button
    GM_ICON_NOTIFY_MOVED = 11,                  // a: FramePoint, its new corner in the parent
};
constexpr f32 GM_ICON_SIZE = 24;

bool GmStartMenuIconIsPlaced(u32 command);
void GmStartMenuIconShow(u32 command, HFrame parent, u32 childId);
void GmStartMenuIconPlace(u32 command, HFrame parent, u32 childId, FramePoint corner);
void GmStartMenuIconRemove(u32 command, HFrame parent, u32 childId);

// Drags a command's icon once the pointer has moved far enough from where the button was pressed. The owner forwards
// its mouse and drag messages.
struct FrameMouseMsg;
struct FrameDragMsg;
class GmMenuDrag {
public:
    void OnPress(const FrameMouseMsg& mouse);
    void OnMove(HFrame source, const FrameMouseMsg& mouse, f32 minDistance, u32 kind, u32 command);
    static void ShowCursor(HFrame source, const FrameDragMsg& drag);
    // Returns the icon's corner in the target's coordinates.
    static FramePoint EndDrag(HFrame source, const FrameDragMsg& drag, HFrame target);
    bool HasBegun() const { return m_hasBegun; }

private:
    FramePoint m_pressPoint;
    bool m_hasBegun = false;
};
