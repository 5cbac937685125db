/*
 * Draws the artwork of a book's pages and provides controls that use it: image buttons, pictures,
 * scrolling views and text. The two button procedures handle creation through CreateImageButton
 * and leave all other messages to ImageButtonProc, which relies on the user data and the material
 * stored at creation. The scroll bar, view and text procedures each name a standard control as
 * their base, change a few messages and pass on the rest. Most images are cells of a larger
 * texture, and a button's state helps to choose the cell.
 */
#include "Ui/Game/Book/BkArt.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/CpsApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiSheet.h"

namespace {

// The position and size of the cell within the texture are passed on separately. The cell's size
// is cut to whole texels first.
void DrawCell(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& texture, FrameSize cell, u32 index,
              u32 layer) {
    const Rect uv = UiSheet{file, texture, {u32(cell.width), u32(cell.height)}}.Uv(index);
    FrameAddImageQuad(frame, rect, UiMaterialFromFile(file).get(), {uv.GetSize().x, uv.GetSize().y}, {uv.left, uv.top},
                      layer);
}

// Returns the image for a button's current state.
u32 GetButtonCell(HFrame button) {
    // These values are added to cell numbers, so the images in a texture must be in this order.
    // The disabled state is tested first, so the mouse doesn't make a disabled button look
    // hovered.
    enum : u32 { NORMAL, HOVERED, PRESSED_OR_DISABLED };
    if (!FrameIsEnabledInTree(button) || CtlQuery(button, CTL_BTN_IS_HIGHLIGHTED))
        return PRESSED_OR_DISABLED;
    return FrameIsMouseOver(button) ? HOVERED : NORMAL;
}

// Called when an image button is created. Stores the create parameter as user data. The frame's instance is a material,
// which only keeps the file loaded.
void CreateImageButton(const FrameMsg& msg, FrameArg a, FrameArg b, u32 file) {
    // release() gives the material to the frame, which holds it until ImageButtonProc closes it on
    // FRAME_MSG_DESTROY. A button that handles creation in another way would have nothing valid to
    // close there.
    FrameSetUserData(msg.frame, a.Ref<FrameArg>());
    *msg.instance = UiMaterialFromFile(file).release();
    FrameDefaultProc(msg, a, b);
}

// Handles all messages of a button that only consists of an image, except for FRAME_MSG_CREATE (see CreateImageButton).
// `draw` gets the button's rectangle and its create parameter.
template <typename Draw>
intptr_t ImageButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b, FrameSize size, Draw draw) {
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_NO_LABEL)) {
        a.Ref<FrameProcQuery>().baseParam = {};    // the create parameter isn't a label
        return 0;
    }
    switch (msg.message) {
    case FRAME_MSG_DESTROY:
        HandleClose(static_cast<HGrMaterial>(*msg.instance));       // which CreateImageButton has kept loaded
        return FrameDefaultProc(msg, a, b);
    case FRAME_MSG_DRAW_PART:                     // the image replaces the button's usual parts and insets
    case FRAME_MSG_GET_INSETS: return 0;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = size; return 0;
    case FRAME_MSG_CONTENT_BUILT:
        // The image belongs to layer 0, so it is only added when that layer is being built.
        if (UiIsBuilding(a.Ref<FrameContentMsg>(), 0))
            draw(a.Ref<FrameContentMsg>().client, FrameGetUserData(msg.frame).U32());
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// A picture described by a BookImage. If its file or texture can't be loaded, m_material stays
// empty: the frame keeps its size in the layout but draws nothing.
class CImage : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& image = param.Ref<const BookImage>();
        m_isLarge = image.isLarge;
        // This comes before the early returns, so that a picture without a texture ignores the
        // mouse as well.
        FrameSetMouseFlags(frame, 0, ~0u);
        if (!FileIsId(image.file))
            return;
        // The local handle is closed on return, so later drawing depends on m_material alone.
        const HandlePtr<HGrTexture> texture(LoadTexture(image));
        if (!texture)
            return;
        if (image.isGrey) {
            // Two effects are combined: the texture itself loses most of its colour, and the whole
            // frame becomes half transparent.
            constexpr f32 brightness = 0, contrast = 1, hue = 0, saturation = 0.3f, value = 0.8f, opacity = 0.5f;
            GrTextureAdjust(texture.get(), brightness, contrast, hue, saturation, value);
            FrameSetAlpha(frame, opacity);
        }
        m_material = UiMaterialFromTexture(texture.get());
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = m_isLarge ? LARGE : SMALL; }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // A large image only uses a part of its texture, which has 256 x 512 texels.
        const FrameSize usedPart = m_isLarge ? FrameSize{LARGE.width / 256, LARGE.height / 512} : FrameSize{1, 1};
        // For a large image, the used part is 240 / 256 = 0.9375 of the width and 330 / 512, or
        // about 0.645, of the height. At the measured size, one texel then covers one unit of the
        // frame.
        if (m_material && UiIsBuilding(content, 0))
            FrameAddImageQuad(frame, content.client, m_material.get(), usedPart, {}, 0);
    }

private:
    static constexpr FrameSize LARGE = {240, 330}, SMALL = {64, 64};

    // The caller owns the returned texture. `isGrey` only affects how an ordinary image file is
    // loaded, not a model file.
    static HGrTexture LoadTexture(const BookImage& image) {
        constexpr u32 sharedTexture = 0x30, separateTexture = 0x70;    // only the separate one can be made grey
        if (image.isModelFile)
            return CompositeLoadUiTexture(image.file);
        return GrTextureCreateFromFile(FileIdToName(image.file), image.isGrey ? separateTexture : sharedTexture);
    }

private:
    UiMaterial m_material;
    bool m_isLarge = false;
};

void DrawScrollArrow(HFrame bar, const FrameDrawPartMsg& part) {
    enum : u32 { DOWN, UP, PRESSED_DOWN, PRESSED_UP };
    constexpr f32 side = 16;
    // Any part other than CTL_SCROLL_PART_BACK counts as the down arrow, so callers must only pass
    // the two arrows.
    const bool isUp = part.part == CTL_SCROLL_PART_BACK;
    const bool isPressed = CtlQuery(bar, CTL_SCROLL_GET_PRESSED) == part.part;
    u32 column = isUp ? UP : DOWN;
    if (isPressed)
        column = isUp ? PRESSED_UP : PRESSED_DOWN;
    // The column selects the image: a pressed up arrow is column 3, which starts at 16 * 3 = 48 of
    // the 64 texels.
    FrameAddTextureQuad(bar, part.rect, FileIdToName(BOOK_FILE_SCROLL_ARROWS), {64, 16}, {side * f32(column), 0},
                        {side, side}, UI_ART_BLEND, UI_ART_TEXTURE, part.layer);
}

void DrawScrollPart(HFrame bar, const FrameDrawPartMsg& part) {
    switch (part.part) {
    case CTL_SCROLL_PART_BACK:
    case CTL_SCROLL_PART_FORWARD: return DrawScrollArrow(bar, part);
    case CTL_SCROLL_PART_THUMB:
        return FrameAddTextureQuad(bar, part.rect, FileIdToName(BOOK_FILE_SCROLL_THUMB), {16, 16}, {0, 0}, {16, 16},
                                   UI_ART_BLEND, UI_ART_TEXTURE, part.layer);
    case CTL_SCROLL_PART_TRACK:
        return FrameAddNineSlice(bar, part.rect, FileIdToName(BOOK_FILE_SCROLL_TRACK), {16, 16}, UI_ART_BLEND,
                                 UI_ART_TEXTURE, part.layer);
    }
}

intptr_t ScrollBarProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlScrollProc))
        return 0;
    switch (msg.message) {
    // This is the size of one image in the arrow texture, so the arrows aren't stretched.
    case CTL_SCROLL_QUERY_ARROW: a.Ref<FrameSize>() = {16, 16}; return 0;
    case FRAME_MSG_DRAW_PART: DrawScrollPart(msg.frame, a.Ref<FrameDrawPartMsg>()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t ViewProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlViewProc))
        return 0;
    if (msg.message != CTL_VIEW_QUERY_BAR)
        return FrameDefaultProc(msg, a, b);
    // The view asks for the procedure of its scroll bar, and this answer replaces the standard bar
    // with the book's own.
    a.Ref<FrameProc>() = ScrollBarProc;
    return 0;
}

}  // namespace

void BookDraw(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& texture, FrameSize used, u32 layer) {
    // The used part is treated as cell 0 of a sheet whose cells have that size.
    DrawCell(frame, rect, file, texture, used, 0, layer);
}

void BookDrawCorner(HFrame frame, const FrameContentMsg& content, bool isLeftPage) {
    constexpr u32 layer = 1;
    constexpr f32 size = 64, overhang = 4;
    // y grows upwards here. For a frame from x 0 to 500 with its bottom at 0, the left corner
    // spans x -4 to 60 and the right one 436 to 500, both from y 2 to 66.
    const f32 left = isLeftPage ? content.frame.left - overhang : content.frame.right - size,
              bottom = content.frame.bottom + 2;
    UiMesh mesh;
    // The left page uses the same image mirrored, by swapping the left and right texture
    // coordinates.
    mesh.AddRect({left, bottom, left + size, bottom + size}, isLeftPage ? Rect{1, 0, 0, 1} : UI_WHOLE_TEXTURE);
    if (UiIsBuilding(content, layer))
        mesh.Draw(frame, UiMaterialFromFile(BOOK_FILE_CORNER).get(), layer);
}

intptr_t BookTabButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATE) {
        // For a tab, the create parameter is the image file itself. It is therefore also the user
        // data that the drawing function below receives as `file`.
        const u32 tabFile = a.Ref<FrameArg>().U32();        // the create parameter
        CreateImageButton(msg, a, b, tabFile);
        FrameSetDoubleClicks(msg.frame, FRAME_DOUBLE_CLICKS_ACCEPT);        // fast clicks on a tab are separate clicks
        return 0;
    }
    return ImageButtonProc(msg, a, b, BOOK_TAB_SIZE, [&](const FrameRect& rect, u32 file) {
        DrawCell(msg.frame, rect, file, {64, 128}, BOOK_TAB_SIZE, GetButtonCell(msg.frame), 0);
    });
}

intptr_t BookIconButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATE) {
        // All icons share one file, so here the create parameter is the number of the icon
        // instead.
        CreateImageButton(msg, a, b, BOOK_FILE_ICONS);
        return 0;
    }
    return ImageButtonProc(msg, a, b, {22, 22}, [&](const FrameRect& rect, u32 icon) {
        constexpr f32 margin = 5;                   // the image is larger than the button
        constexpr u32 statesPerIcon = 3;
        // An empty icon draws nothing, but the button keeps its size of 22 x 22.
        if (icon == BOOK_ICON_NONE)
            return;
        const u32 state = icon == BOOK_ICON_FILLED ? 0 : GetButtonCell(msg.frame);      // a filled slot isn't a button
        // With the margins, the image is 22 + 2 * 5 = 32 wide, the size of its cell. Each icon has
        // three cells in a row, so icon 2 while hovered is cell 3 * 2 + 1 = 7.
        DrawCell(msg.frame, {rect.left - margin, rect.bottom - margin, rect.right + margin, rect.top + margin},
                 BOOK_FILE_ICONS, {256, 64}, {32, 32}, statesPerIcon * icon + state, 0);
    });
}

intptr_t BookImageProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CImage>(msg, a, b); }

// `procedure` is for the content inside the view. The returned frame is the view itself, so
// callers get the content through CtlViewGetContent.
HFrame BookCreateView(HFrame parent, u32 childId, FrameProc procedure) {
    const CtlContent content = {0, procedure, {}};
    HFrame view = FrameCreate(parent, CTL_VIEW_VERTICAL, childId, ViewProc, &content);
    for (HFrame frame : {view, CtlViewGetContent(view)})          // so that clicks on them reach the page
        FrameSetMouseFlags(frame, 0, FRAME_MOUSE_DEFAULT);
    return view;
}

intptr_t BookMarkupProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlTextMlProc))
        return 0;
    if (msg.message == FRAME_MSG_CREATE) {
        // The font and mouse flags are set before the creation message is passed on.
        FrameSetFont(msg.frame, BOOK_FONT_BODY);
        FrameSetMouseFlags(msg.frame, 0, ~0u);
    }
    return FrameDefaultProc(msg, a, b);
}

void BookShowDragAnswer(HFrame source, const FrameDragMsg& drag) {
    // Files of cursors
    constexpr u32 acceptedCursor = 9075, refusedCursor = 8957, refusedImage = 89820;
    FrameSetCursorByName(source, FileIdToName(drag.answer ? acceptedCursor : refusedCursor), {});
    // Only a refused drag sets this second image.
    if (!drag.answer)
        FrameSetCursorName(source, FileIdToName(refusedImage));
}

// `source` must be the frame that was given to BookShowDragAnswer, since the cursor was set on
// that frame.
void BookEndDrag(HFrame source) {
    FrameDetachFromCursor();
    FrameClearCursor(source);
}
