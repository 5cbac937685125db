/*
 * Builds the heading of a group that expands and collapses, and the line drawn between groups. The
 * heading is a frame with two children, an arrow button and a title. The arrow's checked state is
 * the only record here of whether the group is open: a click on the title is turned into a click
 * on the arrow, and the arrow's notification is what tells the parent. The separator keeps no
 * object; its procedure works out image, size and margins from the style bits at each message.
 */
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/FntColor.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiMesh.h"

namespace {

class CGroupHeader : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CGroupHeader::IsOpen>(UI_GROUP_HEADER_IS_OPEN), On<&CGroupHeader::GetText>(UI_GROUP_HEADER_GET_TEXT),
            On<&CGroupHeader::SetOpen>(UI_GROUP_HEADER_SET_OPEN), On<&CGroupHeader::SetText>(UI_GROUP_HEADER_SET_TEXT),
        };
    }

    void OnCreate(FrameArg title) override {
        HFrame arrow = FrameCreate(frame, 0, CHILD_ARROW, UiCtlBtnExpandProc, {}, u"CheckOpen");
        FrameSetDoubleClicks(arrow, FRAME_DOUBLE_CLICKS_IGNORE);
        HFrame name = FrameCreate(frame, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | UI_STYLE_RESIZE_PARENT, CHILD_NAME,
                                  CtlTextBtnProc, title, u"TxtName");
        FrameSendMessage(name, CTL_TEXT_BTN_SET_COLOR, &UI_COLOR_LABEL);
        FrameSendMessage(name, CTL_TEXT_BTN_SET_HOVER_COLOR, &UI_COLOR_LABEL_HIGHLIGHTED);
        FrameSendMessage(name, CTL_TEXT_BTN_SET_EFFECTS, FONT_SHADOW);
        FrameSetFont(name, UI_FONT_HEADING);
        // A title that gets no mouse input can't send a click, which leaves the arrow as the only
        // part that toggles the group.
        if (FrameTestStyle(frame, UI_GROUP_HEADER_ARROW_ONLY))
            UiIgnoreMouse(name);
        // The arrow is hidden but still exists, so IsOpen and SetOpen keep working. The title is
        // disabled because a click on it would otherwise be passed to the hidden arrow.
        if (FrameTestStyle(frame, UI_GROUP_HEADER_FIXED)) {
            FrameShow(Arrow(), false);
            FrameEnable(name, false);
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The child is tested before the code, since each kind of control numbers its
        // notifications by itself. The branches below are reached only for the title.
        if (notify.childId == CHILD_ARROW) {
            if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED) {
                CtlViewFollow(frame);               // otherwise, the view follows the row that was selected
                FrameNotifyParent(frame, UI_GROUP_HEADER_NOTIFY_OPEN, notify.code == CTL_BTN_NOTIFY_CHECKED);
            }
        } else if (notify.code == CTL_TEXT_BTN_NOTIFY_CLICK) {
            // The parent isn't told here. The click changes the arrow's check, and the arrow's own
            // notification then comes back through the first branch, so both ways of toggling end
            // in the same place.
            FrameSendMessage(Arrow(), CTL_BTN_CLICK);
        } else if (notify.code == CTL_TEXT_BTN_NOTIFY_DECODED) {
            FrameNotifyParent(frame, UI_GROUP_HEADER_NOTIFY_DECODED, notify.a);
        }
    }
    // The children can't have fixed positions, because the height depends on the text size that the player has chosen.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        // The arrow is centred vertically: in a height of 26 it starts at (26 - 16) / 2 = 5.
        FrameSetRect(Arrow(), {0, (client.height - ARROW) / 2}, {ARROW, ARROW});
        // The indent also stays when the arrow is hidden, so fixed titles line up with the others.
        // A width of 200 leaves 180 for the title; a width of 15 gives 0 instead of -5.
        FrameSetRect(Name(), {INDENT, 0}, {std::max(client.width - INDENT, 0.f), client.height});
    }
    // Takes the offered width. The taller of text and arrow sets the height: a font height of 14
    // gives 16 + 6 = 22, one of 24 gives 30.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::max(FrameGetFontHeight(Name()), ARROW) + 6};
    }

    intptr_t IsOpen(FrameArg, FrameArg b) { return FrameSendMessage(Arrow(), CTL_BTN_IS_CHECKED, {}, b); }
    void GetText(TArray<char16_t>& text) { FrameSendMessage(Name(), CTL_TEXT_BTN_GET_TEXT, &text); }
    // Sends no notification, so a caller has to show or hide the rows itself.
    void SetOpen(bool isOpen) { FrameSendMessage(Arrow(), CTL_BTN_SET_CHECKED, isOpen); }
    void SetText(const char16_t* text) { CtlTextBtnSetText(Name(), text); }

private:
    enum : u32 { CHILD_ARROW, CHILD_NAME };
    static constexpr f32 ARROW = 16, INDENT = 20;
    HFrame Arrow() const { return FrameGetChild(frame, CHILD_ARROW); }
    HFrame Name() const { return FrameGetChild(frame, CHILD_NAME); }
};

// A bar takes precedence: with both UI_SEPARATOR_BAR and UI_SEPARATOR_FAINT set, the bar's image
// is used.
u32 GetSeparatorFile(u32 style) {
    if (style & UI_SEPARATOR_BAR)
        return UI_FILE_SEPARATOR_BAR;
    return style & UI_SEPARATOR_FAINT ? UI_FILE_SEPARATOR_FAINT : UI_FILE_SEPARATOR;
}

// Rotates the separator's image by 90 degrees.
void DrawVerticalSeparator(const FrameMsg& msg, const FrameRect& rect) {
    constexpr f32 usedPartOfLine = 0.125f;            // only the first rows of a thin line are used
    const bool isBar = msg.style & UI_SEPARATOR_BAR;
    const Vec2 centre = {rect.Width() / 2, rect.Height() / 2};
    const Vec2 halfSizeBeforeRotation = {rect.Height() / 2, rect.Width() / 2};
    UiMesh mesh;
    mesh.AddSprite(centre, halfSizeBeforeRotation, PI / 2, {0, 0, 1, isBar ? 1 : usedPartOfLine});
    mesh.Draw(msg.frame, UiMaterialFromFile(GetSeparatorFile(msg.style)).get(), 0);
}

void DrawHorizontalSeparator(const FrameMsg& msg, const FrameRect& rect) {
    const FileStreamName image = FileIdToName(GetSeparatorFile(msg.style));
    if (msg.style & UI_SEPARATOR_BAR) {
        // The ends of a bar are outside the frame.
        constexpr f32 leftOverhang = 7, rightOverhang = 8;
        // The order is left, bottom, right, top: 5 at the left and right end keep their size while
        // the middle stretches. With the overhangs, a frame from 0 to 100 is drawn from -7 to 108.
        constexpr FrameRect fixedEnds = {5, 0, 5, 0};
        FrameAddNineSliceEx(msg.frame, {rect.left - leftOverhang, rect.bottom, rect.right + rightOverhang, rect.top},
                            fixedEnds, image, {32, 16}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    } else {
        // Only the texels from {0, 0} to {32, 1} are stretched over the rectangle, which is the
        // first of the image's four rows.
        FrameAddTextureQuad(msg.frame, rect, image, {32, 4}, {0, 0}, {32, 1}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
}

void DrawSeparator(const FrameMsg& msg, const FrameContentMsg& content) {
    if (!UiIsBuilding(content, 0))
        return;
    if (msg.style & UI_SEPARATOR_VERTICAL)
        DrawVerticalSeparator(msg, content.client);
    else
        DrawHorizontalSeparator(msg, content.client);
}

// Thin lines have a margin on both sides. Bars are thicker, and have none.
FrameRect GetSeparatorInsets(u32 style) {
    // Margins and thickness are counted in pixels and scaled by the same factor, so they keep
    // their proportions when the pixel size changes.
    const f32 pixel = FrameGetPixelSize();
    if (style & UI_SEPARATOR_BAR)
        return {};
    if (style & UI_SEPARATOR_VERTICAL)
        return {.left = 3 * pixel, .right = 3 * pixel};
    return {.bottom = 3 * pixel, .top = 4 * pixel};
}
FrameSize GetSeparatorSize(u32 style, const FrameMeasureMsg& measure) {
    const f32 pixels = style & UI_SEPARATOR_BAR ? 12 : 1;
    const f32 thickness = pixels * FrameGetPixelSize();
    if (style & UI_SEPARATOR_VERTICAL)
        return {thickness, measure.height};
    return {measure.width, thickness};
}
}  // namespace

intptr_t UiCtlGroupHeaderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CGroupHeader>(msg, a, b);
}

intptr_t UiCtlGroupSeparatorProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // Cases that break still go on to FrameDefaultProc. Those that return have given the full
    // answer, which the default must not replace.
    switch (msg.message) {
    case FRAME_MSG_CREATE: UiIgnoreMouse(msg.frame); break;
    case FRAME_MSG_CONTENT_BUILT: DrawSeparator(msg, a.Ref<FrameContentMsg>()); break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = GetSeparatorInsets(msg.style); return 0;
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        *measure.size = GetSeparatorSize(msg.style, measure);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}
