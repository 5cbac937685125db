#pragma once
#include "Engine/Controls/CtlFrameList.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSheet.h"

#include <span>

struct GmIcon;

// A part of a game window that follows the client's state: it hears game events, and its children come and go.
class CGmPage : public CUiPage {
public:
    // Game events and the page's own messages that need no answer.
    virtual void OnMessage(u32 message, FrameArg a, FrameArg b) {}

    void Hear(const FrameMsg& msg, FrameArg a, FrameArg b) {
        msg.message >= FRAME_MSG_USER ? OnMessage(msg.message, a, b) : CUiPage::Hear(msg, a, b);
    }

protected:
    static constexpr u32 FILL = MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT;
    static constexpr u32 ROW_REST = MARGINS_FULL_WIDTH | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
    static constexpr u32 ROW_RIGHT = MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;

    ~CGmPage() = default;

    bool HasStyle(u32 style) const { return FrameTestStyle(frame, style); }
    f32  FontHeight() const { return FrameGetFontHeight(frame); }
    void TakeMouse(bool takes) const { FrameSetMouseFlags(frame, takes ? u32(FRAME_MOUSE_DEFAULT) : 0, ~0u); }
    void LetMouseThrough() const { TakeMouse(false); }
    static MarginsSize Exactly(f32 width, f32 height) {
        return {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, std::max(width, 0.f), std::max(height, 0.f)};
    }
    void Rearrange() const;                         // what it needs has changed

    HFrame Add(u32 id, FrameProc procedure, u32 style = 0, FrameArg param = {}, const char16_t* name = nullptr);
    HFrame AddMarkup(u32 id, const char16_t* codedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddLine(u32 id, const char16_t* codedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddList(u32 id, FrameProc list, u32 listStyle = 0, const char16_t* name = nullptr);     // in a framed view
    HFrame AddIcon(u32 id, const GmIcon& icon, u32 style = 0);
    HFrame ListIn(u32 viewId) const;
    // A box with "Yes" and "No", in the place of the last one. It answers DLG_MSG_NOTIFY_YES.
    HFrame Ask(u32 id, const char16_t* question);

    // A child that isn't there is let pass by these.
    void Drop(u32 id);
    void Show(u32 id, bool shown) const;
    void Enable(u32 id, bool enabled) const;
    void Tell(u32 id, u32 message, FrameArg a = {}) const;
    bool IsShown(u32 id) const { return Child(id) && FrameIsShown(Child(id)); }
};

// Makes a frame list hold these rows in this order. Those that it has already stay, with their state and the selection.
// The list uses their user data.
struct GmRow {
    FrameProc procedure;
    u32  id;                                        // also its create parameter
    bool isShown = true;
    u32  style = 0;
};
void GmListSetRows(HFrame list, std::span<const GmRow> rows);
HFrame GmListFindRow(HFrame list, FrameProc procedure, u32 id);         // 0: none
u32  GmListGetSelected(HFrame list);                // the id; 0 for none, and for the title of a group

// The title of a group among such rows. Its id is GM_GROUP_ROW + the group.
intptr_t GmGroupRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 GM_GROUP_ROW = 0x10000;
void GmListSetGroup(HFrame list, u32 group, const char16_t* title, bool isOpen);
// Whether this notification of a list says that the player has opened or closed a group.
bool GmListIsGroupToggled(const FrameNotify& notify, u32& group, bool& isOpen);
bool GmListIsDoubleClick(const FrameNotify& notify);

// One cell of a sheet, as large as it is drawn there. Create parameter: GmIcon.
intptr_t GmIconProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct GmIcon {
    UiSheet sheet;
    u32 cell = 0;
};
constexpr u32 GM_ICON_BUTTON = 0x400;               // style: it tells CTL_BTN_NOTIFY_CLICK
constexpr u32 GM_ICON_SET_CELL = 65;

// The button of a UiCtlDropMenuProc at the head of a row.
intptr_t GmRowMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
// Over a picture button that the pointer is on.
void GmDrawButtonHover(HFrame frame, const FrameRect& rect, u32 layer);
constexpr u32 GM_FILE_ROW_MENU = 151'338;           // 64 x 32: three of 32 x 16, closed, open and disabled

inline const char16_t* GmPlainText(const char16_t* text) { return TextEncodeIdArgs(TextIdPlain, {{TextStr1, text}}); }
inline const char16_t* GmNumberText(u32 number) { return TextEncodeIdArgs(TextIdNumber, {{TextNum1, number}}); }
constexpr u32 GM_TEXT_EMPTY = 1, GM_TEXT_SOMEBODY = 704;

// Whether the frame's middle lies in the left half of the screen.
bool GmIsOnTheLeft(HFrame frame);
