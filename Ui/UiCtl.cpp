/*
 * Gives the engine's controls the look of the game's interface. A skin procedure names the
 * procedure below it in reply to FRAME_MSG_QUERY_BASE, answers messages about parts, insets, sizes
 * and labels itself, and leaves the rest to FrameDefaultProc; UiCtlEditBoxProc and UiTabAreaProc
 * name no base. Images are either stretched as nine slices by DrawBox or taken from shared Cells
 * objects, which are loaded and released by messages to the procedure that owns them. The state of
 * a control is queried whenever it is drawn and not stored here, so a change only shows after the
 * frame is redrawn.
 */
#include "Ui/UiCtl.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/FrImgList.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Graphics/GrMat.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiPage.h"
#include "Ui/UiSheet.h"
#include "Ui/UiSkin.h"

namespace {

constexpr GrColor DARK_TEXT = 0xFF241A14;    // on the light background of selected text
constexpr s32 PART_BACKGROUND = 0;
constexpr FrameSize SMALL_IMAGE = {32, 32};

// Answers FRAME_MSG_QUERY_BASE. Messages that the asking procedure doesn't handle are then meant
// for `base`, which may itself be a skin: UiExpandButtonProc lies on UiCtlBtnProc, and that on
// CtlBtnProc.
void SetBaseProc(FrameArg query, FrameProc base) { query.Ref<FrameProcQuery>().baseProc = base; }

bool QueryFlag(HFrame frame, u32 question) { return CtlQuery(frame, question) != 0; }
bool IsPressed(HFrame button) { return QueryFlag(button, CTL_BTN_IS_HIGHLIGHTED); }
bool IsChecked(HFrame button) { return QueryFlag(button, CTL_BTN_IS_CHECKED); }

// Draws an image in nine slices. Each corner is a third of the image's width and height.
void DrawBox(HFrame frame, const FrameRect& rect, u32 file, u32 layer, FrameSize size = SMALL_IMAGE) {
    // `size` must be the size of the texture in the file, because the corners are derived from it.
    // Files that aren't 32 x 32, such as UI_FILE_EDIT with 32 x 16, need it passed explicitly.
    FrameAddNineSlice(frame, rect, FileIdToName(file), {u32(size.width), u32(size.height)}, UI_ART_BLEND,
                      UI_ART_TEXTURE, layer);
}

// Draws the glow of a control that is under the pointer.
void DrawGlow(HFrame frame, const FrameRect& rect, u32 layer, f32 inset = 0) {
    constexpr UiSheet glow = {UI_FILE_GLOW, {32, 32}, {32, 32}, UiSheet::GLOW};
    // Vertical positions grow upwards, so the inset is added at the bottom and subtracted at the
    // top. A positive inset makes the glow smaller on all four sides.
    glow.Draw(frame, {rect.left + inset, rect.bottom + inset, rect.right - inset, rect.top - inset}, 0, layer);
}

// The cells of a texture. The texture stays loaded as long as any frame uses the procedure that draws the cells.
class Cells {
public:
    // Only stores the numbers. The constructor is constexpr so that the global objects below can
    // be constinit; the texture is loaded later, by a message.
    constexpr Cells(u32 file, const ImgSize& texture, const ImgSize& cell, u32 count)
        : m_file(file), m_texture(texture), m_cell(cell), m_count(count) {}

    // Handles the two messages that a procedure gets when its first frame is created and its last one destroyed.
    void HandleProcMessage(u32 message) {
        if (message == FRAME_MSG_PROC_FIRST_USE) {
            // A second first use without a release in between would lose the handle of the list
            // that is already loaded.
            ASSERT(!m_list);
            m_list = FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, m_cell, m_texture,
                                                     FileIdToName(m_file), m_count);
        } else if (message == FRAME_MSG_PROC_RELEASE) {
            // The member is cleared along with the list, so that the next first use passes the
            // assertion and loads the texture again.
            HandleCloseSafe(std::exchange(m_list, nullptr));
        }
    }
    // Only works between the two messages above, while the list exists. Cells count from 0, and
    // the caller must keep `cell` below the count given to the constructor.
    void Draw(HFrame frame, const FrameRect& rect, u32 cell, u32 layer) const {
        FrameAddImageListQuad(frame, rect, m_list, cell, layer);
    }

private:
    const u32 m_file;
    const ImgSize m_texture, m_cell;
    const u32 m_count;
    HFrameImageList m_list = nullptr;
};
// Each of these objects belongs to exactly one procedure, which passes both messages on to it. If
// two procedures shared one, the second first use would hit the assertion, and the first release
// would take the texture away from the other procedure.
constinit Cells s_checkMarks(UI_FILE_CHECK_MARKS, {128, 32}, {21, 21}, 6);
constinit Cells s_radioMarks(UI_FILE_RADIO_MARKS, {128, 32}, {21, 21}, 6);
constinit Cells s_expandArrows(UI_FILE_EXPAND_ARROWS, {32, 32}, {16, 16}, 4);
constinit Cells s_skinButtons(UI_FILE_SMALL_BUTTON, {64, 32}, {32, 16}, 3);
constinit Cells s_captionButtons(UI_FILE_CAPTION_BUTTONS, {128, 32}, {21, 21}, 6);
constinit Cells s_inputModes(UI_FILE_INPUT_MODES, {128, 128}, {17, 17}, 24);
constinit Cells s_verticalArrows(UI_FILE_SCROLL_ARROWS, {64, 16}, {16, 16}, 4);
constinit Cells s_horizontalArrows(UI_FILE_SCROLL_ARROWS_SPINNER, {64, 16}, {16, 16}, 4);

FrameRect ShiftInsets(FrameRect insets, const FrameRect& shift) {
    // A shift moves the content without resizing it if its opposite sides cancel out. For a slim
    // button, {6, 5, 8, 6} and {0, -1, 0, 1} give {6, 4, 8, 7}: the content is one unit lower, and
    // top and bottom still add up to 11.
    return {insets.left + shift.left, insets.bottom + shift.bottom, insets.right + shift.right, insets.top + shift.top};
}

// Buttons

u32 GetButtonImage(const FrameMsg& msg, bool isDown) {
    const bool isEnabled = FrameIsEnabledInTree(msg.frame);
    const bool isSlim = msg.procFlags & UI_BUTTON_SLIM;
    // The order of these tests decides which image wins. A disabled button never looks pressed,
    // and slim buttons are handled before the default style because they have no image of their
    // own for it.
    if (!isEnabled)
        return isSlim ? UI_FILE_BUTTON_SLIM_DISABLED : UI_FILE_BUTTON_DISABLED;
    if (isSlim)
        return isDown ? UI_FILE_BUTTON_SLIM_DOWN : UI_FILE_BUTTON_SLIM;
    if (msg.style & (CTL_BTN_DEFAULT | CTL_BTN_ALSO_DEFAULT))
        return isDown ? UI_FILE_BUTTON_DEFAULT_DOWN : UI_FILE_BUTTON_DEFAULT;
    return isDown ? UI_FILE_BUTTON_DOWN : UI_FILE_BUTTON;
}

// Returns the cell with the image for the mark of a check box or radio button.
u32 GetMarkCell(bool isEnabled, bool isChecked, bool isPressed) {
    // The values are the positions of the images in the texture, so they must stay in this order.
    // Check boxes and radio buttons use the same order in their two textures. A mark that is
    // enabled, checked and pressed is cell 3.
    enum : u32 { EMPTY, PRESSED, CHECKED, CHECKED_PRESSED, CHECKED_DISABLED, DISABLED };
    // There is no pressed image for a disabled mark, so this comes before the test for pressing.
    if (!isEnabled)
        return isChecked ? CHECKED_DISABLED : DISABLED;
    if (isPressed)
        return isChecked ? CHECKED_PRESSED : PRESSED;
    return isChecked ? CHECKED : EMPTY;
}

// Draws the background of a button, or the mark of a check box or radio button.
void DrawButtonPart(const FrameMsg& msg, const FrameDrawPartMsg& part) {
    const bool isPressed = IsPressed(msg.frame), isChecked = IsChecked(msg.frame);
    // A button without CTL_BTN_BACKGROUND draws nothing for this part, and doesn't glow either.
    if (part.part == PART_BACKGROUND && msg.style & CTL_BTN_BACKGROUND) {
        // A checked button stays down, with the same image as a pressed one. GetButtonInsets uses
        // the same condition, so the label moves together with the image.
        DrawBox(msg.frame, part.rect, GetButtonImage(msg, isPressed || isChecked), part.layer);
        if (FrameIsMouseOver(msg.frame))
            DrawGlow(msg.frame, part.rect, part.layer);
    } else if (part.part == CTL_BTN_PART_MARK) {
        const u32 cell = GetMarkCell(FrameIsEnabledInTree(msg.frame), isChecked, isPressed);
        // UI_BUTTON_ROUND_MARK gives the round images to a button that doesn't have the radio
        // style. Only the look changes, since the flag isn't used for anything but choosing the
        // texture.
        const bool isRound = msg.style & CTL_BTN_RADIO || msg.procFlags & UI_BUTTON_ROUND_MARK;
        (isRound ? s_radioMarks : s_checkMarks).Draw(msg.frame, part.rect, cell, part.layer);
    }
}

FrameRect GetButtonInsets(const FrameMsg& msg) {
    const bool isSlim = msg.procFlags & UI_BUTTON_SLIM;
    const FrameRect insets = isSlim ? FrameRect{6, 5, 8, 6} : FrameRect{10, 11, 10, 9};
    // Both shifts cancel out from side to side, so a button keeps its size when it is pressed. A
    // normal button goes from {10, 11, 10, 9} to {11, 10, 9, 10}, which moves the label one unit
    // to the right and one down.
    const FrameRect pressedShift = isSlim ? FrameRect{0, -1, 0, 1} : FrameRect{1, -1, -1, 1};
    return IsPressed(msg.frame) || IsChecked(msg.frame) ? ShiftInsets(insets, pressedShift) : insets;
}

// FrameDrawMsg::words contains the alignment, the effects and the state of a label.
void DrawLabel(const FrameMsg& msg, FrameArg a, GrColor color, u32 effects = 0) {
    FrameDrawMsg label = a.Ref<FrameDrawMsg>();
    // The additional effects join those that the label already asks for, and don't replace them.
    label.words[1] = label.words[1].U32() | effects;
    CtlDrawLabel(msg, label, color);
}
bool IsGreyLabel(const FrameMsg& msg, FrameArg a) {
    // A label can be grey for two reasons: its control can't be used, or the control marks this
    // one label as grey while the rest stays usable.
    return !FrameIsEnabledInTree(msg.frame) || a.Ref<FrameDrawMsg>().words[2].U32() & CTL_LABEL_GREY;
}
bool IsSelectedLabel(FrameArg a) { return a.Ref<FrameDrawMsg>().words[2].U32() & CTL_LABEL_SELECTED; }
GrColor GetTextColor(const FrameMsg& msg, FrameArg a, GrColor selectedColor) {
    // Grey is tested first, so a selected label in a disabled control is still grey.
    if (IsGreyLabel(msg, a))
        return UI_COLOR_GREY;
    return IsSelectedLabel(a) ? selectedColor : UI_COLOR_TEXT;
}

f32 GetMinButtonWidth(u32 procFlags) {
    // If both flags are set, the width of 100 wins. A result of 0 means that there is no minimum,
    // because the caller takes the larger of this and the measured width.
    if (procFlags & UI_BUTTON_WIDE_100)
        return 100;
    return procFlags & UI_BUTTON_WIDE_120 ? 120 : 0;
}

// Draws the background under the pointer, or the glow of a checked button.
void DrawExpandButtonPart(HFrame button, const FrameDrawPartMsg& part) {
    if (part.part == PART_BACKGROUND) {
        // Pressing is tested before the pointer, which is usually over a button that is being
        // pressed. In the remaining case, the button has no background at all.
        if (IsPressed(button))
            DrawBox(button, part.rect, UI_FILE_BUTTON_SLIM_DOWN, part.layer);
        else if (FrameIsMouseOver(button))
            DrawBox(button, part.rect, UI_FILE_BUTTON_SLIM, part.layer);
    } else if (part.part == CTL_BTN_PART_MARK && IsChecked(button)) {
        // The glow goes to a fixed layer instead of the layer of the part. UiExpandButtonProc asks
        // for a mark of 32 x 32, which is also the size of the glow's image.
        constexpr u32 glowLayer = 4;
        DrawGlow(button, part.rect, glowLayer);
    }
}

}  // namespace

intptr_t UiCtlBtnProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlBtnProc); return 0;
    case FRAME_MSG_PROC_FIRST_USE:
    case FRAME_MSG_PROC_RELEASE:
        s_checkMarks.HandleProcMessage(msg.message);
        s_radioMarks.HandleProcMessage(msg.message);
        return 0;
    case FRAME_MSG_DRAW_PART: DrawButtonPart(msg, a.Ref<FrameDrawPartMsg>()); return 0;
    case FRAME_MSG_GET_INSETS:
        // Without a background there is no border to keep clear of, so the procedure below decides
        // about the insets.
        if (!(msg.style & CTL_BTN_BACKGROUND))
            break;
        b.Ref<FrameRect>() = GetButtonInsets(msg);
        return 0;
    case FRAME_MSG_MEASURE: {
        // The procedure below must measure first, because the minimum applies to the width that it
        // writes. With UI_BUTTON_WIDE_100, a button of 64 becomes 100 wide, and one of 130 stays
        // as it is.
        const intptr_t result = FrameDefaultProc(msg, a, b);
        f32& width = a.Ref<FrameMeasureMsg>().size->width;
        width = std::max(width, GetMinButtonWidth(msg.procFlags));
        return result;
    }
    case CTL_BTN_LABEL: DrawLabel(msg, a, IsGreyLabel(msg, a) ? UI_COLOR_GREY : UI_WHITE, FONT_SHADOW_SOFT); return 0;
    case CTL_BTN_QUERY_MARK: a.Ref<CtlBtnMark>() = {.width = 18, .height = 18, .gap = 4}; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// A button whose background only appears under the pointer. It glows while it is checked.
intptr_t UiExpandButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    // This is a skin on top of a skin. Messages that aren't handled here, such as CTL_BTN_LABEL,
    // are left to UiCtlBtnProc, so the labels look like those of other buttons.
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, UiCtlBtnProc); return 0;
    case FRAME_MSG_DRAW_PART: DrawExpandButtonPart(msg.frame, a.Ref<FrameDrawPartMsg>()); return 0;
    case FRAME_MSG_GET_INSETS: {
        // The content moves to the lower right while the button is pressed.
        constexpr FrameRect insets = {10, 10, 10, 10}, pressedShift = {2, -2, -2, 2};
        // While the button is pressed, the insets are {12, 8, 8, 12}. They still add up to 20 in
        // each direction, so the size stays the same. Unlike in GetButtonInsets, being checked
        // doesn't move the content, since the glow shows that state.
        b.Ref<FrameRect>() = IsPressed(msg.frame) ? ShiftInsets(insets, pressedShift) : insets;
        return 0;
    }
    case CTL_BTN_QUERY_MARK: a.Ref<CtlBtnMark>() = {.width = 32, .height = 32, .gap = 8}; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

static u32 GetExpandArrowCell(bool isExpanded, bool isHovered) {
    // The values are positions in the texture. Each image for the pointer follows the normal one.
    enum : u32 { COLLAPSED, COLLAPSED_HOVERED, EXPANDED, EXPANDED_HOVERED };
    if (isExpanded)
        return isHovered ? EXPANDED_HOVERED : EXPANDED;
    return isHovered ? COLLAPSED_HOVERED : COLLAPSED;
}

// An arrow that expands or collapses a section.
intptr_t UiCtlBtnExpandProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE:
        // The style is added here, so that whoever creates the button need not ask for it. It has
        // to be a check button, because the checked state is what tells an expanded section from a
        // collapsed one.
        SetBaseProc(a, UiCtlBtnProc);
        *a.Ref<FrameProcQuery>().style |= CTL_BTN_CHECK | CTL_BTN_NO_LABEL;
        return 0;
    case FRAME_MSG_PROC_FIRST_USE:
    case FRAME_MSG_PROC_RELEASE: s_expandArrows.HandleProcMessage(msg.message); return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        // The other parts are swallowed and not passed on. Otherwise, UiCtlBtnProc would draw a
        // check mark in addition to the arrow, because of the style added above.
        if (part.part != PART_BACKGROUND)
            return 0;
        const u32 cell = GetExpandArrowCell(IsChecked(msg.frame), FrameIsMouseOver(msg.frame));
        s_expandArrows.Draw(msg.frame, part.rect, cell, part.layer);
        return 0;
    }
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {}; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// A small button with images for its normal, active and disabled state.
intptr_t UiSkinButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlBtnProc); return 0;
    case FRAME_MSG_PROC_FIRST_USE:
    case FRAME_MSG_PROC_RELEASE: s_skinButtons.HandleProcMessage(msg.message); return 0;
    // The reply leaves the insets in `b` as they were passed in, and keeps CtlBtnProc from setting
    // its own.
    case FRAME_MSG_GET_INSETS: return 0;
    // The size is fixed and equal to that of one cell, so the label has no influence on it.
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {32, 16}; return 0;
    case FRAME_MSG_DRAW_PART: {
        enum : u32 { NORMAL, ACTIVE, DISABLED };
        const auto& part = a.Ref<FrameDrawPartMsg>();
        if (part.part != PART_BACKGROUND)
            break;
        // There is one image for all three conditions, so a checked button looks the same with and
        // without the pointer over it.
        const bool isActive = FrameIsMouseOver(msg.frame) || IsChecked(msg.frame) || IsPressed(msg.frame);
        u32 cell = isActive ? ACTIVE : NORMAL;
        // This comes last because it overrides the active image, for example when the pointer is
        // over a disabled button.
        if (!FrameIsEnabledInTree(msg.frame))
            cell = DISABLED;
        s_skinButtons.Draw(msg.frame, part.rect, cell, part.layer);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// Returns the cell for a button in the title bar of a window. The image of each pressed button follows the normal one.
static u32 GetCaptionButtonCell(u32 style, bool isPressed) {
    enum : u32 { CLOSE, CLOSE_PRESSED, RESTORE, RESTORE_PRESSED, MINIMISE, MINIMISE_PRESSED };
    // The close button is the one with neither style. If both were set, the button would show the
    // minimise image.
    if (style & UI_CAPTION_MINIMISE)
        return isPressed ? MINIMISE_PRESSED : MINIMISE;
    if (style & UI_CAPTION_RESTORE)
        return isPressed ? RESTORE_PRESSED : RESTORE;
    return isPressed ? CLOSE_PRESSED : CLOSE;
}

// A button in the title bar of a window. Its style says which one.
intptr_t UiCaptionButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlBtnProc); return 0;
    case FRAME_MSG_PROC_FIRST_USE:
    case FRAME_MSG_PROC_RELEASE: s_captionButtons.HandleProcMessage(msg.message); return 0;
    case FRAME_MSG_GET_INSETS: return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        if (part.part != PART_BACKGROUND)
            break;
        const u32 cell = GetCaptionButtonCell(msg.style, IsPressed(msg.frame));
        s_captionButtons.Draw(msg.frame, part.rect, cell, part.layer);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// Like UiListEntryProc, but the background of the list looks like a small button.
intptr_t UiSmallImageButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, UiListEntryProc); return 0;
    case FRAME_MSG_DRAW_PART:
        // The other parts, such as the highlight of an entry, go on to UiListEntryProc.
        if (a.Ref<FrameDrawPartMsg>().part != PART_BACKGROUND)
            break;
        DrawBox(msg.frame, a.Ref<FrameDrawPartMsg>().rect, UI_FILE_BUTTON_SLIM, a.Ref<FrameDrawPartMsg>().layer);
        return 0;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {4, 4, 4, 2}; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Edit boxes

// An edit box with its skin. UiCtlEditBoxProc is the skin alone.
intptr_t UiEditBoxClass(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        SetBaseProc(a, CtlEditProc);
        return 0;
    }
    // UiCtlEditBoxProc names no base procedure, so it is added to a frame that already has
    // CtlEditProc as its base. It can be added to other edit boxes in the same way.
    if (msg.message == FRAME_MSG_CREATE)
        FrameAddProc(msg.frame, UiCtlEditBoxProc);
    return FrameDefaultProc(msg, a, b);
}

// Returns the cell with the icon of an input method's mode, or a number beyond the last cell if it has none.
static u32 GetInputModeCell(u32 state, u32 mode) {
    // If the input language has conversion modes of its own, they are in the upper half of `mode`, and count from 1.
    const u32 languageMode = mode >> 16;
    if (!languageMode)
        return mode;
    constexpr u32 secondState = 2, firstCellOfSecondState = 5, firstCellOfOthers = 16;
    const u32 firstCell = state == secondState ? firstCellOfSecondState : firstCellOfOthers;
    return firstCell + languageMode - 1;
}

// Draws the icon of the input method's mode while the frame has the focus.
static void DrawInputMode(const FrameMsg& msg, const FrameDrawPartMsg& part) {
    constexpr u32 noInputMethod = 0, inputMethodOff = 5, cellCount = 24;
    const u32 state = EvtGetImeState();
    // The state of the input method isn't tied to a frame, so without the test for the focus every
    // edit box with this part would show the icon.
    if (!FrameHasFocus(msg.frame) || state == noInputMethod || state == inputMethodOff)
        return;
    const u32 cell = GetInputModeCell(state, EvtGetImeMode());
    // The mode comes from outside the program and can have values without an icon. Those must not
    // reach the texture, which has only 24 cells.
    if (cell < cellCount)
        s_inputModes.Draw(msg.frame, part.rect, cell, part.layer);
}

// Draws the background, the selected text, marked characters, or the icon of the input mode.
static void DrawEditPart(const FrameMsg& msg, const FrameDrawPartMsg& part) {
    auto fillPart = [&](GrColor color) {
        // The material is made anew for each drawing, and the local handle is released as soon as
        // the quad has been added.
        HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(color, GR_MATERIAL_FLAT, 0));
        FrameAddImageQuad(msg.frame, part.rect, material.get(), {1, 1}, {0, 0}, part.layer);
    };
    switch (part.part) {
    case PART_BACKGROUND: {
        // A read-only box can have the focus too, but it keeps the normal image because nothing
        // can be typed into it.
        const bool isTyping =
            FrameHasFocus(msg.frame) && FrameIsEnabledInTree(msg.frame) && !CtlQuery(msg.frame, CTL_EDIT_IS_READ_ONLY);
        DrawBox(msg.frame, part.rect, isTyping ? UI_FILE_EDIT_FOCUS : UI_FILE_EDIT, part.layer, {32, 16});
        break;
    }
    // The selection is filled with the usual colour of text. That is why the label handler below
    // passes DARK_TEXT for selected text, which would be unreadable otherwise. The two colours
    // have to change together.
    case CTL_EDIT_PART_SELECTION: fillPart(UI_COLOR_TEXT); break;
    case CTL_EDIT_PART_MARK: fillPart(0x60A096DC); break;
    case CTL_EDIT_PART_MODE: DrawInputMode(msg, part); break;
    }
}

intptr_t UiCtlEditBoxProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE:
    case FRAME_MSG_PROC_RELEASE: s_inputModes.HandleProcMessage(msg.message); return 0;
    case FRAME_MSG_DRAW_PART: DrawEditPart(msg, a.Ref<FrameDrawPartMsg>()); return 0;
    case FRAME_MSG_ENABLE:
    // The background, the label's colour and the mode icon depend on the focus or on whether the
    // box is enabled, so they must be drawn again. The message still goes on to the other
    // procedures.
    case FRAME_MSG_FOCUS: FrameInvalidate(msg.frame); break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {6, 3, 6, 3}; return 0;
    case FRAME_MSG_MEASURE: {
        constexpr f32 minHeight = 16;
        // Measuring comes first, as the minimum is applied to its result. A height of 12 becomes
        // 16, and 20 remains.
        const intptr_t result = FrameDefaultProc(msg, a, b);
        f32& height = a.Ref<FrameMeasureMsg>().size->height;
        height = std::max(height, minHeight);
        return result;
    }
    case CTL_EDIT_LABEL:
        DrawLabel(msg, a, GetTextColor(msg, a, DARK_TEXT));
        return 0;
    case CTL_EDIT_QUERY_CAPS_TIP: {
        constexpr u32 capsLockText = 42;
        // The reply names the text to show and the procedure that draws the frame around it.
        a.Ref<CtlEditCapsTip>() = {capsLockText, UiCtlTipProc};
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// Scroll bars, sliders and views

static void DrawScrollPart(const FrameMsg& msg, const FrameDrawPartMsg& part) {
    // Both arrow textures have their cells in this order, so the same values work for either
    // direction.
    enum : u32 { FORWARD, BACK, FORWARD_PRESSED, BACK_PRESSED };
    // The query returns the number of the pressed part, not a yes or no, so at most one part of
    // the bar matches. Only the arrows have pressed images; the track and the thumb ignore this.
    const bool isPressed = CtlQuery(msg.frame, CTL_SCROLL_GET_PRESSED) == part.part;
    const Cells& arrows = msg.style & CTL_SCROLL_HORIZONTAL ? s_horizontalArrows : s_verticalArrows;
    switch (part.part) {
    case CTL_SCROLL_PART_BACK:
        arrows.Draw(msg.frame, part.rect, isPressed ? BACK_PRESSED : BACK, part.layer);
        break;
    case CTL_SCROLL_PART_FORWARD:
        arrows.Draw(msg.frame, part.rect, isPressed ? FORWARD_PRESSED : FORWARD, part.layer);
        break;
    case CTL_SCROLL_PART_TRACK: DrawBox(msg.frame, part.rect, UI_FILE_SCROLL_TRACK, part.layer, {16, 16}); break;
    case CTL_SCROLL_PART_THUMB: DrawBox(msg.frame, part.rect, UI_FILE_SCROLL_THUMB, part.layer, {16, 16}); break;
    }
}

intptr_t UiScrollProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlScrollProc); return 0;
    case FRAME_MSG_PROC_FIRST_USE:
    case FRAME_MSG_PROC_RELEASE:
        // Both textures are loaded even if the first bar needs only one of them. The message comes
        // once for the procedure and not for each frame, and a later bar may run in the other
        // direction.
        s_verticalArrows.HandleProcMessage(msg.message);
        s_horizontalArrows.HandleProcMessage(msg.message);
        return 0;
    case FRAME_MSG_DRAW_PART: DrawScrollPart(msg, a.Ref<FrameDrawPartMsg>()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiSliderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlSliderProc); return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        // Both images depend on this. The track is stretched in nine slices to the length of the
        // slider, while the thumb is drawn as one whole image.
        const bool isEnabled = FrameIsEnabledInTree(msg.frame);
        if (part.part == CTL_SLIDER_PART_TRACK)
            DrawBox(msg.frame, part.rect, isEnabled ? UI_FILE_SLIDER_TRACK : UI_FILE_SLIDER_TRACK_DISABLED, part.layer,
                    {32, 16});
        else if (part.part == CTL_SLIDER_PART_THUMB)
            UiDrawImage(msg.frame, part.rect, isEnabled ? UI_FILE_SLIDER_THUMB : UI_FILE_SLIDER_THUMB_DISABLED,
                        {32, 32}, u32(part.layer));
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiViewProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlViewProc); return 0;
    // The view asks which procedure its scroll bars should use. Without this reply, they wouldn't
    // get the skin from UiScrollProc.
    case CTL_VIEW_QUERY_BAR: a.Ref<FrameProc>() = UiScrollProc; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Lists

static u32 GetDropListImage(HFrame dropList) {
    if (!FrameIsEnabledInTree(dropList))
        return UI_FILE_DROP_LIST_DISABLED;
    // The open list is a child of the control, so its existence shows whether the control is open.
    // No separate state has to be kept up to date.
    const bool isOpen = FrameGetChild(dropList, 0) != 0;
    return isOpen ? UI_FILE_DROP_LIST_OPEN : UI_FILE_DROP_LIST;
}

static void DrawDropListPart(HFrame dropList, const FrameDrawPartMsg& part) {
    // The glow is drawn 3 units inside the edges, unlike that of a button, which covers the whole
    // part.
    constexpr f32 glowInset = 3;
    if (part.part != PART_BACKGROUND)
        return;
    DrawBox(dropList, part.rect, GetDropListImage(dropList), part.layer, {128, 32});
    if (FrameIsMouseOver(dropList))
        DrawGlow(dropList, part.rect, part.layer, glowInset);
}

intptr_t UiDropListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlDropListProc); return 0;
    case FRAME_MSG_DRAW_PART: DrawDropListPart(msg.frame, a.Ref<FrameDrawPartMsg>()); return 0;
    case FRAME_MSG_ENABLE:
    // The image changes when the control is enabled or disabled, and the glow when the pointer
    // enters or leaves, so both need a new drawing.
    case FRAME_MSG_MOUSE_OVER: FrameInvalidate(msg.frame); break;
    // The right inset is 22 larger than the left one. This keeps the label clear of the arrow,
    // which is 20 wide according to the metrics below.
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {14, 9, 36, 11}; return 0;
    case CTL_DROP_LIST_QUERY_METRICS:
        // The open list is put together from other skins in this file: entries from
        // UiListEntryProc in a view from UiViewProc. Twelve rows of 20 make 240. The entry height
        // has to agree with the one that UiListEntryProc reports.
        a.Ref<CtlDropListMetrics>() = {
            .arrowWidth = 20,
            .entryHeight = 20,
            .list = UiListEntryProc,
            .view = UiViewProc,
            .maxRows = 12,
            .border = UiCtlTipProc,
        };
        return 0;
    case CTL_DROP_LIST_LABEL: DrawLabel(msg, a, IsGreyLabel(msg, a) ? UI_COLOR_GREY : UI_WHITE); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Draws the highlight of the entry under the pointer. It is a little larger than the entry, but must not extend beyond
// the list, where it would be cut off.
static void DrawEntryHighlight(HFrame list, const FrameRect& entry, u32 layer) {
    const FrameSize listSize = FrameGetGeometry(list).size;
    // Each side is moved outwards and then limited to the list. In a list that is 200 wide, an
    // entry from 1 to 198 gives 0 to 200 instead of -2 to 203.
    const FrameRect highlight = {std::max(entry.left - 3, 0.f), std::max(entry.bottom - 1, 0.f),
                                 std::min(entry.right + 5, listSize.width), std::min(entry.top + 1, listSize.height)};
    UiArtDrawHighlight(list, highlight, layer, true, false);
}

intptr_t UiListEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlListProc); return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        if (part.part != CTL_LIST_PART_HIGHLIGHT)
            break;
        DrawEntryHighlight(msg.frame, part.rect, part.layer);
        return 0;
    }
    case CTL_LIST_QUERY_METRICS:
        // The same height as in the metrics of UiDropListProc, whose open list uses this
        // procedure.
        a.Ref<CtlListMetrics>() = {.entryHeight = 20, .leftMargin = 6, .rightMargin = 6};
        return 0;
    // A list sends a different message for each state of a label, so the colour follows from the
    // message, and the state in the label isn't looked at.
    case CTL_LIST_LABEL: DrawLabel(msg, a, UI_COLOR_TEXT); return 0;
    case CTL_LIST_LABEL_GREY: DrawLabel(msg, a, UI_COLOR_GREY); return 0;
    case CTL_LIST_LABEL_SELECTED: DrawLabel(msg, a, UI_COLOR_SELECTED); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiSelectableTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlTextSelectableProc); return 0;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {1, 0, 1, 2}; return 0;
    case CTL_SELECTABLE_LABEL:
    case CTL_SELECTABLE_LABEL_CENTRED: DrawLabel(msg, a, GetTextColor(msg, a, UI_COLOR_SELECTED)); return 0;
    case CTL_SELECTABLE_BACKGROUND: {
        constexpr u32 layer = 5;
        const auto& content = a.Ref<FrameContentMsg>();
        // `b` says whether the entry is selected. A disabled entry doesn't react to the pointer,
        // but its selection remains visible.
        const bool isSelected = bool(b), isHovered = FrameIsEnabledInTree(msg.frame) && FrameIsMouseOver(msg.frame);
        // `layers` has one bit for each layer that is being built, here bit 5. Drawing without
        // this test would add the highlight when only other layers are rebuilt.
        if (content.layers & 1u << layer)
            UiArtDrawHighlight(msg.frame, content.client, layer, isHovered, isSelected);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// Pages

static intptr_t UiTabAreaProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CONTENT_BUILT:
        // Bit 0 stands for layer 0, where the box is drawn. It fills the whole frame and not just
        // the area inside the insets, so that the border lies around the content.
        if (a.Ref<FrameContentMsg>().layers & 1)
            DrawBox(msg.frame, a.Ref<FrameContentMsg>().frame, UI_FILE_TAB_AREA, 0);
        break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {8, 8, 8, 12}; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// A tab of a page. Its background is drawn with the content, so there are no parts to draw.
static intptr_t UiTabProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlBtnProc); return 0;
    // Returning here keeps CtlBtnProc from drawing its own parts over the tab.
    case FRAME_MSG_DRAW_PART: return 0;
    case FRAME_MSG_CONTENT_BUILT: {
        constexpr u32 layer = 0;
        const auto& content = a.Ref<FrameContentMsg>();
        // The page marks its current tab as checked, so the checked state selects both the image
        // here and the insets below.
        const u32 image = IsChecked(msg.frame) ? UI_FILE_TAB_CURRENT : UI_FILE_TAB;
        if (content.layers & 1u << layer)
            DrawBox(msg.frame, content.frame, image, layer);
        break;
    }
    case FRAME_MSG_GET_INSETS: {
        // Top and bottom add up to 16 in both cases, so all tabs have the same height. Only the
        // label moves, by 2 units.
        constexpr FrameRect currentInsets = {16, 4, 16, 12}, otherInsets = {16, 2, 16, 14};
        // The label of the current tab is a little higher.
        b.Ref<FrameRect>() = IsChecked(msg.frame) ? currentInsets : otherInsets;
        return 0;
    }
    case CTL_BTN_LABEL: DrawLabel(msg, a, IsGreyLabel(msg, a) ? UI_COLOR_GREY : UI_WHITE, FONT_SHADOW_SOFT); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiPageTabProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlPageProc); return 0;
    // The page itself adds no distance. UiTabAreaProc keeps the content away from the border, and
    // each tab has insets for its label.
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {}; return 0;
    case CTL_PAGE_QUERY_PROCS: a.Ref<CtlPageProcs>() = {UiTabAreaProc, UiTabProc}; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Text and message boxes

intptr_t UiTitleTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, CtlTextProc); return 0;
    case FRAME_MSG_CREATE: {
        // CtlTextProc has to handle the creation before the font and the colour can be set on the
        // text. Its result is kept, because it is the reply to the message.
        const intptr_t result = FrameDefaultProc(msg, a, b);
        constexpr u32 headingFont = 8;
        FrameSetFont(msg.frame, headingFont);
        CtlTextSetColor(msg.frame, UI_WHITE);
        return result;
    }
    case FRAME_MSG_CONTENT_BUILT: {
        constexpr u32 layer = 2;
        // The banner is as large as the frame, including the insets, so the text lies inside it
        // with some distance to the edges.
        if (a.Ref<FrameContentMsg>().layers & 1u << layer)
            DrawBox(msg.frame, a.Ref<FrameContentMsg>().frame, UI_FILE_TITLE_BANNER, layer, {512, 32});
        break;
    }
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {12, 8, 12, 8}; return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiDlgFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: SetBaseProc(a, DlgMsgProc); return 0;
    case DLG_MSG_QUERY_PROCS:
        // The last value is looked up at the moment when the box asks. It is also false if no
        // window answers the question about the screen, since the kind is then UI_SCREEN_NONE.
        a.Ref<DlgMsgProcs>() = {UiCtlBtnProc, UiViewProc, UiApiGetScreenKind() == UI_SCREEN_GAME};
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}
