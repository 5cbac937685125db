#pragma once
#include "Ui/UiSheet.h"

// The appearance of a drop menu's button and of the icons in its entries. The create parameter and the state select an
// icon.
struct UiMenuFace {
    UiSheet backgrounds;
    u32     closed, open;                           // cells of the backgrounds
    UiSheet icons;                                  // two cells for each icon: closed and open
};
intptr_t UiMenuFaceHandle(const UiMenuFace& face, u32 style, const FrameMsg& msg, FrameArg a, FrameArg b);

// The procedure of a menu button with this face. With UI_MENU_BUTTON_PLAIN, only the icon is drawn.
template <const UiMenuFace& Face, u32 Style = 0>
intptr_t UiMenuFaceProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiMenuFaceHandle(Face, Style, msg, a, b);
}

constexpr UiSheet UI_SHEET_BUTTON_GLOW = {152636, {32, 32}, {32, 32}, UiSheet::GLOW};
// Draws the highlight of an image button that the pointer is over.
void UiDrawButtonHover(HFrame frame, const FrameRect& rect, u32 layer);

// The button of a UiCtlDropMenuProc at the start of a row.
intptr_t UiRowMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_FILE_ROW_MENU = 151'338;           // 64 x 32: three of 32 x 16, closed, open and disabled
