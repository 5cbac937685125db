#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/UiCtlHelpers.h"

// Handles a message for a menu button that consists of a background and an icon, each with an open and a closed
// version.
intptr_t UiMenuFaceHandle(const UiMenuFace& face, u32 style, const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc, style))
        return 0;
    if (msg.message == FRAME_MSG_MEASURE) {
        *a.Ref<FrameMeasureMsg>().size = {23, 23};
        return 0;
    }
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    const auto& part = a.Ref<FrameDrawPartMsg>();
    const u32 closedIcon = 2 * u32(part.state), openIcon = closedIcon + 1;    // each icon has two cells
    const auto draw = [&](const UiSheet& sheet, u32 cell) { sheet.Draw(msg.frame, part.rect, cell, u32(part.layer)); };
    switch (part.part) {
    case UI_MENU_PART_OPEN: draw(face.backgrounds, face.open); break;
    case UI_MENU_PART_CLOSED: draw(face.backgrounds, face.closed); break;
    case UI_MENU_PART_HIGHLIGHT: draw(UI_SHEET_BUTTON_GLOW, 0); break;
    case UI_MENU_PART_ICON_OPEN: draw(face.icons, openIcon); break;
    case UI_MENU_PART_ICON_CLOSED: draw(face.icons, closedIcon); break;
    }
    return 0;
}

// The small menu button in the rows of a list. It looks open while the pointer is over it.
intptr_t UiRowMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet states = {UI_FILE_ROW_MENU, {64, 32}, {32, 16}};
    enum : u32 { CLOSED, OPEN, DISABLED };
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_MEASURE:
        *a.Ref<FrameMeasureMsg>().size = {f32(states.cell.width), f32(states.cell.height)};
        return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        const bool isEnabled = FrameIsEnabledInTree(msg.frame);
        if (part.part == UI_MENU_PART_CLOSED)
            states.Draw(msg.frame, part.rect, isEnabled ? CLOSED : DISABLED, part.layer);
        else if (part.part == UI_MENU_PART_OPEN || (part.part == UI_MENU_PART_HIGHLIGHT && isEnabled))
            states.Draw(msg.frame, part.rect, OPEN, part.layer);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

void UiDrawButtonHover(HFrame frame, const FrameRect& rect, u32 layer) {
    if (FrameIsMouseOver(frame) && FrameIsEnabledInTree(frame))
        UI_SHEET_BUTTON_GLOW.Draw(frame, rect, 0, layer);
}
