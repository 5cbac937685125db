/*
 * Draws the borders, titles, backgrounds and close buttons of dialogs, tooltips, hints and panels,
 * and tells the frame system which part of them the mouse is over. Each skin is a procedure that
 * answers some messages itself and passes the others on to FrameDefaultProc. Content is built
 * layer by layer, so a change of the close button needn't rebuild the border. Dialogs, tooltips
 * and hints keep a colour in the frame's instance pointer, while the images of the close buttons
 * are shared by all windows of a procedure, from its first use to its release. Coordinates grow
 * upwards: a rectangle's top is greater than its bottom.
 */
#include "Ui/UiSkin.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrImgList.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiRoot.h"

#include <string>

namespace {

// These are bit numbers in the mask of layers that a content message asks for. Bit turns them into
// masks.
enum : u32 { LAYER_BACKGROUND, LAYER_BORDER, LAYER_CLOSE, LAYER_TITLE };
constexpr u32 Bit(u32 layer) { return 1u << layer; }
constexpr f32 CLOSE_SIZE = 16;

// The images of a close button. All windows that use the same procedure share them.
class CloseButton {
public:
    // Called when a procedure is first used. TearDown must come before the next call, which is why
    // dialogs, tooltips and hints have a button object each: their procedures can start and end
    // independently.
    void SetUp() {
        ASSERT(!m_cells);
        m_cells.reset(FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, {16, 16}, {64, 16},
                                                      FileIdToName(UI_FILE_CLOSE_BUTTON), 3));
    }
    void TearDown() { m_cells.reset(); }
    void Draw(HFrame frame, const FrameContentMsg& content, FramePoint topRight) const {
        // The values are the indices of the cells in the image, which is 64 by 16 with cells of 16
        // by 16.
        enum : u32 { NORMAL, HOVERED, PRESSED };
        u32 cell = NORMAL;
        // The button looks pressed only while the mouse is still over it. Dragging away from it
        // brings back the normal image, although the mouse button is held.
        if (content.hover == FRAME_HIT_CLOSE)
            cell = content.mode == FRAME_HIT_CLOSE ? PRESSED : HOVERED;
        FrameAddImageListQuad(frame, {topRight.x - CLOSE_SIZE, topRight.y - CLOSE_SIZE, topRight.x, topRight.y},
                              m_cells.get(), cell, LAYER_CLOSE);
    }

private:
    HandlePtr<HFrameImageList> m_cells;
};
CloseButton s_dialogClose, s_tipClose, s_hintClose;

// The left and bottom edges belong to the square, the right and top edges don't. For the corner
// {200, 100} it covers x from 184 up to but not including 200, and y from 84 up to but not
// including 100.
bool IsInSquare(const FrameHitTestMsg& hit, FramePoint topRight) {
    return hit.x >= topRight.x - CLOSE_SIZE && hit.x < topRight.x && hit.y >= topRight.y - CLOSE_SIZE &&
           hit.y < topRight.y;
}

// Dialogs

constexpr u32 SIZE_XY = UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y;
constexpr f32 OVERHANG = 12;                      // height of the border above the window

// A dialog that can be resized always has a title.
u32 GetDialogFlags(const FrameMsg& msg) {
    // The other functions should ask for the flags here and not read msg.procFlags for the title,
    // or a dialog with only a size flag would be drawn with a title but measured without one.
    return msg.procFlags & SIZE_XY ? msg.procFlags | UI_DIALOG_TITLE : msg.procFlags;
}

// Returns the highlight of a dialog, or the background colour of a tooltip or hint.
GrColor GetBackground(const FrameMsg& msg) { return GrColor(uintptr_t(*msg.instance)); }
// The top byte is the alpha value. 0x40FF0000 is a highlight, but 0x00FF0000 and the initial null
// are not.
bool IsHighlighted(const FrameMsg& msg) { return GetBackground(msg) >> 24; }

// Drawing and hit testing both take the corner from here, so the visible button and the area that
// reacts stay together. One passes the dialog's rectangle, the other its width and height.
FramePoint GetCloseButtonCorner(u32 flags, f32 right, f32 top) {
    return flags & UI_DIALOG_TITLE ? FramePoint{right - 8, top - 2} : FramePoint{right - 10, top + 2};
}

bool MayCloseOnEscape(const FrameMsg& msg) {
    // Compares both bits at once: CLOSABLE has to be set and NO_ESCAPE has to be clear. Flags of
    // 0x1 pass, while 0x3 and 0x0 don't.
    return (msg.procFlags & (UI_DIALOG_CLOSABLE | UI_DIALOG_NO_ESCAPE)) == UI_DIALOG_CLOSABLE;
}
bool ClosesOnEscape(const FrameMsg& msg) { return MayCloseOnEscape(msg) && !PrGetFlag(PrFlagKeepOnEscape); }

// Brings the hotkey in line with the player's option. It runs when the dialog is created and again
// when the option changes, so an open dialog follows the new setting.
void UpdateEscape(const FrameMsg& msg) {
    if (!MayCloseOnEscape(msg))
        return;                                   // leave the key to the dialog's page, which may have a button for it
    if (ClosesOnEscape(msg))
        FrameRegisterHotkey(msg.frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
    else
        FrameUnregisterHotkey(msg.frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
}

u32 GetDialogImage(u32 flags, bool isHighlighted) {
    // A dialog of fixed size has the same border with and without a highlight.
    if (!(flags & SIZE_XY))
        return UI_FILE_DIALOG;
    // The highlighted border is the same for all directions of resizing, so this test comes before
    // the choice by direction.
    if (isHighlighted)
        return UI_FILE_DIALOG_HIGHLIGHT;
    return (flags & SIZE_XY) == SIZE_XY ? UI_FILE_DIALOG_SIZE_XY
         : flags & UI_DIALOG_SIZE_X     ? UI_FILE_DIALOG_SIZE_X : UI_FILE_DIALOG_SIZE_Y;
}

// Draws the title and the hotkey that opens the window.
void DrawTitle(HFrame frame, const FrameRect& dialogRect, bool isClosable) {
    std::u16string text = FrameGetTitle(frame);
    // Windows without a hotkey have an empty text here, and then no brackets are added.
    if (const char16_t* hotkey = FrameGetHotkeyText(frame); *hotkey) {
        constexpr size_t maxLength = 63;
        // The limit applies to the title and the hotkey together, so a long title shortens the
        // hotkey. With 60 characters and the hotkey F1, the two spaces and the opening bracket
        // still fit, and the rest is cut off.
        text = (text + u"  [" + hotkey + u"]").substr(0, maxLength);
    }
    // A hotkey alone is enough to draw something; only a window with neither has no text.
    if (text.empty())
        return;
    constexpr f32 margin = 16, marginWithButton = 28, height = 20;
    // The wider margin keeps the text clear of the close button. In a dialog 300 wide, the text
    // reaches from 16 to 272 with the button and to 284 without it.
    const f32 rightMargin = isClosable ? marginWithButton : margin;
    FrameTextParams title;
    title.text = text.c_str();
    // The text lies in the top 20 units of the dialog itself, not in the part of the border that
    // rises above it.
    title.rect = {dialogRect.left + margin, dialogRect.top - height, dialogRect.right - rightMargin, dialogRect.top};
    title.flags = FRAME_TEXT_SINGLE_LINE;
    title.color = 0xFFDCDCDC;
    FrameAddText(frame, title, LAYER_TITLE);
}

constexpr f32 TITLE_BAR_HEIGHT = 32;

// Fills the inside of the border with the highlight's colour.
void DrawHighlight(const FrameMsg& msg, const FrameRect& outerRect) {
    constexpr f32 sideBorder = 10, bottomBorder = 14;
    // Leaves out the title bar at the top and the thickness of the border on the other sides, so
    // the colour doesn't show outside the artwork.
    const FrameRect innerRect = {outerRect.left + sideBorder, outerRect.bottom + bottomBorder,
                                 outerRect.right - sideBorder, outerRect.top - TITLE_BAR_HEIGHT};
    HandlePtr<HGrMaterial> highlight(GrMaterialCreateSolid(GetBackground(msg), GR_MATERIAL_FLAT, 0));
    FrameAddImageQuad(msg.frame, innerRect, highlight.get(), {1, 1}, {0, 0}, LAYER_BACKGROUND);
}

// Draws the border with its title bar, and behind them the highlight if there is one.
void DrawTitledDialog(const FrameMsg& msg, const FrameContentMsg& content, const FrameRect& outerRect) {
    const u32 flags = GetDialogFlags(msg);
    const bool isHighlighted = IsHighlighted(msg);
    // Without a highlight nothing is added to this layer, and the border's own image is all there
    // is.
    if (content.layers & Bit(LAYER_BACKGROUND) && isHighlighted)
        DrawHighlight(msg, outerRect);
    // The border and the title bar share a layer, so they are rebuilt together. The title bar is
    // added second and covers the upper 32 units of the same outer rectangle.
    if (content.layers & Bit(LAYER_BORDER)) {
        const u32 image = GetDialogImage(flags, isHighlighted);
        const FrameRect titleBar = {outerRect.left, outerRect.top - TITLE_BAR_HEIGHT, outerRect.right, outerRect.top};
        FrameAddNineSlice(msg.frame, outerRect, FileIdToName(image), {128, 128}, UI_ART_BLEND, UI_ART_TEXTURE,
                          LAYER_BORDER);
        FrameAddNineSlice(msg.frame, titleBar, FileIdToName(UI_FILE_DIALOG_TITLE), {128, 32}, UI_ART_BLEND,
                          UI_ART_TEXTURE, LAYER_BORDER);
    }
    // Gets the dialog's own rectangle, because DrawTitle measures its margins from there and not
    // from the larger outer one.
    if (content.layers & Bit(LAYER_TITLE))
        DrawTitle(msg.frame, content.frame, flags & UI_DIALOG_CLOSABLE);
}

// Used for dialogs without a title, which can't be resized either. A highlight has no effect on
// them, since no background is drawn.
void DrawPlainDialog(const FrameMsg& msg, const FrameContentMsg& content, const FrameRect& outerRect) {
    if (!(content.layers & Bit(LAYER_BORDER)))
        return;
    HGrModel model = nullptr;
    FrameAddNineSlice(msg.frame, outerRect, FileIdToName(UI_FILE_DIALOG_PLAIN), {128, 128}, UI_ART_BLEND,
                      UI_ART_TEXTURE, LAYER_BORDER, &model);
    HandlePtr<HGrModel> border(model);
    // The alpha value 0x50 is 80 of 255, so the border is drawn with about 31% of its opacity.
    // White leaves its colours as they are.
    if (GetDialogFlags(msg) & UI_DIALOG_TRANSLUCENT)
        GrModelSetColor(model, 0x50FFFFFF);
}

void DrawDialog(const FrameMsg& msg, const FrameContentMsg& content) {
    const u32 flags = GetDialogFlags(msg);
    // For a dialog of 200 by 100, the outer rectangle is 206 wide and 117 high: 3 more on each
    // side, 5 below and 12 above.
    const FrameRect& dialogRect = content.frame;
    // The border extends beyond the dialog.
    const FrameRect outerRect = {dialogRect.left - 3, dialogRect.bottom - 5, dialogRect.right + 3,
                                 dialogRect.top + OVERHANG};
    if (flags & UI_DIALOG_TITLE)
        DrawTitledDialog(msg, content, outerRect);
    else
        DrawPlainDialog(msg, content, outerRect);
    if (content.layers & Bit(LAYER_CLOSE) && flags & UI_DIALOG_CLOSABLE)
        s_dialogClose.Draw(msg.frame, content, GetCloseButtonCorner(flags, dialogRect.right, dialogRect.top));
}

FrameRect GetDialogInsets(u32 flags) {
    // The order is left, bottom, right, top. A title adds 20 to the top inset, giving 30, or 23
    // for a slim dialog. A close button without a title replaces the top inset with 16 in both
    // cases.
    FrameRect insets = flags & UI_DIALOG_SLIM ? FrameRect{9, 10, 9, 3} : FrameRect{14, 16, 14, 10};
    if (flags & UI_DIALOG_TITLE)
        insets.top += 20;
    else if (flags & UI_DIALOG_CLOSABLE)
        insets.top = 16;
    return insets;
}

// Returns the edge or corner that moves when the player drags the dialog's lower right corner.
s32 GetResizePart(u32 flags) {
    // Call this only if at least one of the two size flags is set; with neither, it would return
    // the bottom edge.
    if ((flags & SIZE_XY) == SIZE_XY)
        return FRAME_HIT_BOTTOM_RIGHT;
    return flags & UI_DIALOG_SIZE_X ? FRAME_HIT_RIGHT : FRAME_HIT_BOTTOM;
}

// The lower right corner resizes the dialog, and its title bar moves it.
void HitTestDialog(u32 flags, const FrameHitTestMsg& hit) {
    constexpr f32 cornerWidth = 28, cornerHeight = 24, titleHeight = 20;
    // The position is relative to the dialog's lower left corner, so the lower right corner starts
    // at y = 0 and the title bar ends at the full height.
    const FrameRect corner = {hit.width - cornerWidth, 0, hit.width, cornerHeight};
    const FrameRect titleBar = {0, hit.height - titleHeight, hit.width, hit.height};
    // The order matters, because the close button lies inside the title bar. In a titled dialog
    // 200 high, the bar covers y from 180 to 200 and the button from 182 to 198. If the bar were
    // tested first, a click on the button would move the window. When nothing matches, the result
    // keeps the value it came with.
    if (flags & SIZE_XY && corner.Contains({hit.x, hit.y}))
        *hit.result = GetResizePart(flags);
    else if (flags & UI_DIALOG_CLOSABLE && IsInSquare(hit, GetCloseButtonCorner(flags, hit.width, hit.height)))
        *hit.result = FRAME_HIT_CLOSE;
    else if (flags & UI_DIALOG_TITLE && titleBar.Contains({hit.x, hit.y}))
        *hit.result = FRAME_HIT_CAPTION;
}

// Stores the background colour or the highlight. Returns true if it has changed.
bool SetBackground(const FrameMsg& msg, FrameArg value) {
    // The instance pointer holds the colour itself, not an address. It must never be dereferenced
    // or freed.
    void* newValue = value.Ptr();
    return std::exchange(*msg.instance, newValue) != newValue;
}

void SetUpDialog(const FrameMsg& msg) {
    // The same constant raises the top of the border in DrawDialog. Change the two together, so
    // that the announced overhang fits what is drawn.
    FrameSetOverhang(msg.frame, OVERHANG);
    FrameRegisterMessage(msg.frame, PrMessageFlag);           // the option whether Escape closes windows can change
    UpdateEscape(msg);
    if (msg.style & FRAME_STYLE_MODAL)
        UiRootShowUi();                           // the player has to answer, even if the interface was hidden
}

bool CloseButtonChanged(FrameArg state) {
    // Here the bit number is a part of the window, not a layer.
    return state.Ref<FrameNonclientStateMsg>().changed & Bit(FRAME_HIT_CLOSE);
}

}  // namespace

// The skin of a dialog: its border, its title and its close button.
intptr_t UiCtlDlgProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // Cases that end with break also reach FrameDefaultProc, while those that return 0 keep the
    // message from it.
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE: s_dialogClose.SetUp(); break;
    case FRAME_MSG_PROC_RELEASE: s_dialogClose.TearDown(); break;
    case FRAME_MSG_CREATE: SetUpDialog(msg); break;
    case PrMessageFlag:
        // The message reports changes of other options too, which don't concern the dialog.
        if (PrMessageFlag.Read(a).index == PrFlagKeepOnEscape)
            UpdateEscape(msg);
        break;
    case FRAME_MSG_KEY_DOWN:
        // The option is checked again here, so the key closes the dialog only if that is allowed
        // at this moment. Otherwise the key goes on to the default procedure.
        if (a.Ref<FrameKeyMsg>().code == EvtKeyEscape && ClosesOnEscape(msg)) {
            FrameClose(msg.frame);
            // The key has done its work, so the default procedure doesn't get it for a dialog that
            // was just told to close.
            return 0;
        }
        break;
    case FRAME_MSG_CONTENT_BUILT: DrawDialog(msg, a.Ref<FrameContentMsg>()); break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = GetDialogInsets(GetDialogFlags(msg)); return 0;
    case FRAME_MSG_HIT_FRAME: HitTestDialog(GetDialogFlags(msg), a.Ref<FrameHitTestMsg>()); return 0;
    case FRAME_MSG_NONCLIENT_STATE:
        if (CloseButtonChanged(a))
            FrameInvalidateLayers(msg.frame, Bit(LAYER_CLOSE));
        break;
    case FRAME_MSG_MOVE_END:
    case FRAME_MSG_SIZE_END:
        // Sent once at the end of a move or a change of size, not during the drag.
        if (!(msg.procFlags & UI_DIALOG_SILENT))
            NotifyWindows(UI_MSG_WINDOW_MOVED, msg.frame);
        break;
    case UI_MSG_SET_BACKGROUND:
        if (SetBackground(msg, a))
            FrameInvalidate(msg.frame);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Tooltips and hints differ in their border, their insets and the position of the close button.
struct TipSkin {
    // A reference to one of the static buttons. The skin itself is a temporary that is made for
    // each message, so it must not own the images.
    CloseButton& closeButton;
    u32 image;
    // Left, bottom, right, top, for a window without a close button.
    FrameRect insets;
    f32 closableTopInset;    // with a close button
    Vec2 closeOffset;                             // from the upper right corner
};

static void DrawTipBackground(const FrameMsg& msg, const FrameRect& outerRect) {
    constexpr f32 inset = 2;
    const GrColor color = GetBackground(msg);
    // An alpha value of 0 means that no colour was set, which is also the state of a new frame
    // whose instance is null. Then only the border is drawn.
    const bool isTransparent = color >> 24 == 0;
    if (isTransparent)
        return;
    // Stays 2 units inside the border, so that the colour doesn't stick out around its edge.
    const FrameRect innerRect = {outerRect.left + inset, outerRect.bottom + inset, outerRect.right - inset,
                                 outerRect.top - inset};
    HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(color, GR_MATERIAL_FLAT, 0));
    FrameAddImageQuad(msg.frame, innerRect, material.get(), {1, 1}, {0, 0}, LAYER_BACKGROUND);
}

// Builds the layers that have changed: the background, the border and the close button.
static void DrawTip(const TipSkin& skin, const FrameMsg& msg, const FrameContentMsg& content) {
    const FrameRect& outerRect = content.frame;
    if (content.layers & Bit(LAYER_BACKGROUND))
        DrawTipBackground(msg, outerRect);
    if (content.layers & Bit(LAYER_BORDER))
        FrameAddNineSlice(msg.frame, outerRect, FileIdToName(skin.image), {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE,
                          LAYER_BORDER);
    if (content.layers & Bit(LAYER_CLOSE) && msg.procFlags & UI_TIP_CLOSABLE) {
        // The offset is subtracted in both directions, since the button lies to the left of and
        // below the window's upper right corner.
        const Vec2 upperRight = outerRect.Corner() + Vec2{outerRect.Width(), outerRect.Height()};
        skin.closeButton.Draw(msg.frame, content, upperRight - skin.closeOffset);
    }
}

// The skin of a tooltip or hint: its background, its border and its close button.
static intptr_t TipProc(const TipSkin& skin, const FrameMsg& msg, FrameArg a, FrameArg b) {
    const bool isClosable = msg.procFlags & UI_TIP_CLOSABLE;
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE: skin.closeButton.SetUp(); break;
    case FRAME_MSG_PROC_RELEASE: skin.closeButton.TearDown(); break;
    case FRAME_MSG_CONTENT_BUILT: DrawTip(skin, msg, a.Ref<FrameContentMsg>()); break;
    case FRAME_MSG_GET_INSETS:
        b.Ref<FrameRect>() = skin.insets;
        // Only the top inset changes, to make room for the button: from 9 to 20 for tooltips and
        // from 12 to 26 for hints.
        if (isClosable)
            b.Ref<FrameRect>().top = skin.closableTopInset;
        return 0;
    case FRAME_MSG_HIT_FRAME: {
        const auto& hit = a.Ref<FrameHitTestMsg>();
        // This must use the same offset as DrawTip, or the button would react beside its image.
        // For a tooltip of 100 by 50 the square's upper right corner is {96, 46}.
        if (isClosable && IsInSquare(hit, Vec2{hit.width, hit.height} - skin.closeOffset))
            *hit.result = FRAME_HIT_CLOSE;
        return 0;
    }
    case FRAME_MSG_NONCLIENT_STATE:
        // A change of another part of the window needs no new image of the button.
        if (CloseButtonChanged(a))
            FrameInvalidateLayers(msg.frame, Bit(LAYER_CLOSE));
        break;
    case UI_MSG_SET_BACKGROUND:
        if (SetBackground(msg, a))
            FrameInvalidate(msg.frame);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlTipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TipProc({s_tipClose, UI_FILE_TIP, {7, 9, 7, 9}, 20, {4, 4}}, msg, a, b);
}

intptr_t UiCtlHintProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // The lowest bit is UI_TIP_CLOSABLE, so the type starts at the second. If both type bits are
    // set the first one wins, and with neither the third image is used.
    constexpr u32 firstType = 0x2, secondType = 0x4;
    const u32 image = msg.procFlags & firstType    ? UI_FILE_HINT_1
                      : msg.procFlags & secondType ? UI_FILE_HINT_2
                                                   : UI_FILE_HINT_3;
    return TipProc({s_hintClose, image, {10, 12, 10, 12}, 26, {2, 10}}, msg, a, b);
}

// The flags are tested in order of precedence, so a frame with several of them gets the image of
// the first match: 0x6 gives the image for details, not the one for panels. Without any flag the
// general frame is used.
static u32 GetWindowFrameImage(u32 flags) {
    if (flags & UI_FRAME_OVERLAY)
        return UI_FILE_WINDOW_FRAME_OVER;
    if (flags & UI_FRAME_PLAIN)
        return UI_FILE_WINDOW_FRAME_PLAIN;
    if (flags & UI_FRAME_DETAILS)
        return UI_FILE_WINDOW_FRAME_1;
    if (flags & UI_FRAME_PANEL)
        return UI_FILE_WINDOW_FRAME_2;
    return flags & UI_FRAME_4 ? UI_FILE_WINDOW_FRAME_4 : UI_FILE_WINDOW_FRAME;
}

static void DrawWindowFrame(const FrameMsg& msg, const FrameContentMsg& content, u32 layer) {
    constexpr u32 plainBlend = 4;
    constexpr GrColor halfTransparent = 0x80FFFFFF;
    const u32 blend = msg.procFlags & UI_FRAME_PLAIN ? plainBlend : UI_ART_BLEND;
    HGrModel model = nullptr;
    // Also returns the model of the border, which is needed below to change its opacity.
    FrameAddNineSlice(msg.frame, content.frame, FileIdToName(GetWindowFrameImage(msg.procFlags)), {32, 32}, blend,
                      UI_ART_TEXTURE, layer, &model);
    HandlePtr<HGrModel> border(model);            // releases this function's handle; the frame has its own
    if (msg.style & FRAME_STYLE_WINDOW)
        GrModelSetColor(model, halfTransparent);
}

// Draws a border around the frame. Overlays are drawn over its content.
intptr_t UiWindowFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const bool isOverlay = msg.procFlags & UI_FRAME_OVERLAY;
    // An overlay doesn't answer here, so it reserves no space for its border and leaves the insets
    // to the default procedure.
    if (msg.message == FRAME_MSG_GET_INSETS && !isOverlay) {
        constexpr FrameRect plainInsets = {4, 9, 4, 10}, usualInsets = {6, 4, 6, 4};
        b.Ref<FrameRect>() = msg.procFlags & UI_FRAME_PLAIN ? plainInsets : usualInsets;
        return 0;
    }
    if (msg.message == FRAME_MSG_CONTENT_BUILT) {
        constexpr u32 topLayer = 9;
        // The layer decides whether the border lies behind or in front of the content. The test
        // below has to use the same layer, or the border would be built at the wrong time.
        const u32 layer = isOverlay ? topLayer : LAYER_BACKGROUND;
        const auto& content = a.Ref<FrameContentMsg>();
        if (content.layers & Bit(layer))
            DrawWindowFrame(msg, content, layer);
    }
    return FrameDefaultProc(msg, a, b);
}
