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
    void OnCreate(FrameArg title) override {
        FrameSetDoubleClicks(FrameCreate(frame, 0, CHILD_ARROW, UiCtlBtnExpandProc, {}, u"CheckOpen"),
                             FRAME_DOUBLE_CLICKS_IGNORE);
        HFrame name = FrameCreate(frame, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | UI_STYLE_RESIZE_PARENT, CHILD_NAME,
                                  CtlTextBtnProc, title, u"TxtName");
        FrameSendMessage(name, CTL_TEXT_BTN_SET_COLOR, &UI_COLOR_LABEL);
        FrameSendMessage(name, CTL_TEXT_BTN_SET_HOVER_COLOR, &UI_COLOR_LABEL_HIGHLIGHTED);
        FrameSendMessage(name, CTL_TEXT_BTN_SET_EFFECTS, FONT_SHADOW);
        FrameSetFont(name, UI_FONT_HEADING);
        if (FrameTestStyle(frame, UI_GROUP_HEADER_ARROW_ONLY))
            FrameSetMouseFlags(name, 0, ~0u);
        if (FrameTestStyle(frame, UI_GROUP_HEADER_FIXED)) {
            FrameShow(Arrow(), false);
            FrameEnable(name, false);
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_ARROW) {
            if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED) {
                CtlViewFollow(frame);               // otherwise, the view follows the row that was selected
                FrameNotifyParent(frame, UI_GROUP_HEADER_NOTIFY_OPEN, notify.code == CTL_BTN_NOTIFY_CHECKED);
            }
        } else if (notify.code == CTL_TEXT_BTN_NOTIFY_CLICK) {
            FrameSendMessage(Arrow(), CTL_BTN_CLICK);
        } else if (notify.code == CTL_TEXT_BTN_NOTIFY_DECODED) {
            FrameNotifyParent(frame, UI_GROUP_HEADER_NOTIFY_DECODED, notify.a);
        }
    }
    // The height depends on the text size that the player has chosen, so a form can't lay this out.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        FrameSetRect(Arrow(), {0, (client.height - ARROW) / 2}, {ARROW, ARROW});
        FrameSetRect(Name(), {INDENT, 0}, {std::max(client.width - INDENT, 0.f), client.height});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::max(FrameGetFontHeight(Name()), ARROW) + 6};
    }

    intptr_t IsOpen(FrameArg, FrameArg b) { return FrameSendMessage(Arrow(), CTL_BTN_IS_CHECKED, {}, b); }
    intptr_t GetText(FrameArg a, FrameArg) { return FrameSendMessage(Name(), CTL_TEXT_BTN_GET_TEXT, a); }
    intptr_t SetOpen(FrameArg a, FrameArg) { return FrameSendMessage(Arrow(), CTL_BTN_SET_CHECKED, a); }
    intptr_t SetText(FrameArg a, FrameArg) { return FrameSendMessage(Name(), CTL_TEXT_BTN_SET_TEXT, a); }
    static constexpr UiMessage<CGroupHeader> MESSAGES[] = {
        {UI_GROUP_HEADER_IS_OPEN, &CGroupHeader::IsOpen}, {UI_GROUP_HEADER_GET_TEXT, &CGroupHeader::GetText},
        {UI_GROUP_HEADER_SET_OPEN, &CGroupHeader::SetOpen}, {UI_GROUP_HEADER_SET_TEXT, &CGroupHeader::SetText},
    };

private:
    enum : u32 { CHILD_ARROW, CHILD_NAME };
    static constexpr f32 ARROW = 16, INDENT = 20;
    HFrame Arrow() const { return FrameGetChild(frame, CHILD_ARROW); }
    HFrame Name() const { return FrameGetChild(frame, CHILD_NAME); }
};

void DrawSeparator(const FrameMsg& msg, const FrameRect& rect) {
    const bool isBar = msg.style & UI_SEPARATOR_BAR;
    u32 file = UI_FILE_SEPARATOR;
    if (isBar)
        file = UI_FILE_SEPARATOR_BAR;
    else if (msg.style & UI_SEPARATOR_FAINT)
        file = UI_FILE_SEPARATOR_FAINT;
    if (msg.style & UI_SEPARATOR_VERTICAL) {
        // Rotate the image by 90 degrees. Of the images of thin lines, only the first rows are used.
        UiMesh mesh;
        mesh.AddSprite({rect.Width() / 2, rect.Height() / 2}, {rect.Height() / 2, rect.Width() / 2}, PI / 2,
                       {0, 0, 1, isBar ? 1 : 0.125f});
        mesh.Draw(msg.frame, UiMaterialFromFile(file).get(), 0);
    } else if (isBar) {
        FrameAddNineSliceEx(msg.frame, {rect.left - 7, rect.bottom, rect.right + 8, rect.top}, {5, 0, 5, 0},
                            FileIdToName(file), {32, 16}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    } else {
        FrameAddTextureQuad(msg.frame, rect, FileIdToName(file), {32, 4}, {0, 0}, {32, 1}, UI_ART_BLEND, UI_ART_TEXTURE,
                            0);
    }
}

}  // namespace

intptr_t UiCtlGroupHeaderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CGroupHeader>(msg, a, b);
}

// Thin lines have a margin on both sides. Bars are thicker, and have none.
intptr_t UiCtlGroupSeparatorProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const bool isBar = msg.style & UI_SEPARATOR_BAR, isVertical = msg.style & UI_SEPARATOR_VERTICAL;
    switch (msg.message) {
    case FRAME_MSG_CREATE: FrameSetMouseFlags(msg.frame, 0, ~0u); break;
    case FRAME_MSG_CONTENT_BUILT:
        if (a.Ref<FrameContentMsg>().layers & 1)
            DrawSeparator(msg, a.Ref<FrameContentMsg>().client);
        break;
    case FRAME_MSG_GET_INSETS: {
        const f32 pixel = isBar ? 0 : FrameGetPixelSize();
        b.Ref<FrameRect>() = isVertical ? FrameRect{3 * pixel, 0, 3 * pixel, 0} : FrameRect{0, 3 * pixel, 0, 4 * pixel};
        return 0;
    }
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        const f32 thickness = (isBar ? 12 : 1) * FrameGetPixelSize();
        *measure.size = isVertical ? FrameSize{thickness, measure.height} : FrameSize{measure.width, thickness};
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}
