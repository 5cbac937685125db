#include "Ui/Controls/UiCtlLabels.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

namespace {

class ShyText {
public:
    explicit ShyText(const FrameMsg&) {}
    static void OnClassMessage(const FrameMsg& msg, FrameArg a) { UiCtlAnswerBase(msg, a, CtlTextProc); }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE: FrameRegisterMessage(msg.frame, FRAME_MSG_MOUSE_OVER_CHANGED); break;
        case FRAME_MSG_MOUSE_OVER_CHANGED: UpdateOpacity(msg.frame, a.Ref<FrameMouseOverMsg>().frame); break;
        case UI_TEXT_SHY_WATCH:
            m_watched = a.U32();
            UpdateOpacity(msg.frame, FrameGetMouseOver());
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    // Fades out while the pointer is over the watched frame or its children, and back in afterwards.
    void UpdateOpacity(HFrame frame, HFrame frameUnderMouse) {
        constexpr f32 fadedAlpha = 0.2f, fadeOutSeconds = 0.2f, fadeInSeconds = 0.6f;
        HFrame watched = m_watched == ~0u ? 0 : FrameGetChild(FrameGetParent(frame), m_watched);
        const bool isFaded = watched && FrameIsValid(frameUnderMouse) &&
                             (frameUnderMouse == watched || FrameContains(watched, frameUnderMouse));
        if (isFaded == m_isFaded)
            return;
        m_isFaded = isFaded;
        if (isFaded)
            FrameAnimateAlpha(frame, 0, 1, fadedAlpha, fadeOutSeconds);
        else
            FrameAnimateAlpha(frame, 0, fadedAlpha, 1, fadeInSeconds);
    }

    u32  m_watched = ~0u;
    bool m_isFaded = false;
};

// A text can't contain a negative number, so one with a minus sign shows the number without its sign.
void ShowNumber(HFrame text, s32 number) {
    constexpr u32 textNegativeNumber = 5;
    const u32 magnitude = u32(std::abs(s64(number)));
    const u32 id = number < 0 ? textNegativeNumber : u32(TextIdNumber);
    CtlTextSetText(text, TextEncodeIdArgs(id, {{TextNum1, magnitude}}));
}

}  // namespace

intptr_t UiCtlSmallTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 font = 3;
    if (UiCtlAnswerBase(msg, a, CtlTextProc))
        return 0;
    if (msg.message == FRAME_MSG_CREATE)
        FrameSetFont(msg.frame, font);
    return FrameDefaultProc(msg, a, b);
}

// A heading that is centred vertically has a margin of half a line above and below, which separates it from other
// texts.
intptr_t UiCtlHeadingProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlTextProc))
        return 0;
    if (msg.message == FRAME_MSG_CREATE)
        FrameSetFont(msg.frame, UI_FONT_HEADING);
    if (msg.message == FRAME_MSG_GET_INSETS && msg.style & CTL_TEXT_MIDDLE) {
        const f32 halfLine = FrameGetFontHeight(msg.frame) / 2;
        b.Ref<FrameRect>() = {0, halfLine, 0, halfLine};
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlTextShyProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<ShyText>::Proc(msg, a, b);
}

// The value on the right side of a UiCtlStatProc. Short numbers get the same width, so that they form a column.
intptr_t UiCtlStatValueProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr f32 minWidth = 23;
    if (UiCtlAnswerBase(msg, a, CtlTextProc, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | CTL_TEXT_CENTRE))
        return 0;
    const intptr_t result = FrameDefaultProc(msg, a, b);
    switch (msg.message) {
    case FRAME_MSG_CREATED:
        FrameSendMessage(msg.frame, CTL_TEXT_SET_COLOR, &UI_COLOR_TEXT);
        FrameSendMessage(msg.frame, CTL_TEXT_SET_EFFECTS, FONT_SHADOW_SOFT);
        break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>().top -= 2; break;        // moves the text up
    case FRAME_MSG_MEASURE: {
        FrameSize& size = *a.Ref<FrameMeasureMsg>().size;
        size.width = std::max(size.width, minWidth);
        break;
    }
    }
    return result;
}

// Shows a name on the left and its value on the right.
intptr_t UiCtlStatProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    enum : u32 { NAME, VALUE };
    constexpr u32 rightInRow = MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
    constexpr u32 leftInRow = MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
    constexpr f32 minGap = 5;
    auto child = [&](u32 id) { return FrameGetChild(msg.frame, id); };
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameCreate(msg.frame, CTL_TEXT_SINGLE_LINE | UI_STYLE_RESIZE_PARENT, NAME, CtlTextProc);
        FrameSendMessage(child(NAME), CTL_TEXT_SET_COLOR, &UI_COLOR_LABEL);
        FrameCreate(msg.frame, UI_STYLE_RESIZE_PARENT, VALUE, UiCtlStatValueProc);
        break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {0, 2, 0, 2}; return 0;
    case FRAME_MSG_CLIENT_SIZE: {
        FrameRect remaining = UiCtlClientRect(a.Ref<FrameClientSizeMsg>());
        MarginsPlaceFrame(child(VALUE), rightInRow, remaining);
        MarginsPlaceFrame(child(NAME), leftInRow, remaining);
        return 0;
    }
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        FrameRect remaining = {0, 0, measure.width, measure.height};
        MarginsMeasureFrame(child(VALUE), rightInRow, remaining, nullptr, *measure.size);
        MarginsShrinkMeasure(MARGINS_RIGHT, remaining, minGap, *measure.size);
        MarginsMeasureFrame(child(NAME), leftInRow, remaining, nullptr, *measure.size);
        return 0;
    }
    case UI_STAT_SET_NAME: return FrameSendMessage(child(NAME), CTL_TEXT_SET, a);
    case UI_STAT_SET_VALUE: return FrameSendMessage(child(VALUE), CTL_TEXT_SET, a);
    case UI_STAT_SET_NUMBER: ShowNumber(child(VALUE), a.S32()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// An edit box with a label on its left. Messages for edit boxes are passed on to the box, and its notifications to the
// parent.
intptr_t UiCtlLabeledProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    enum : u32 { EDIT, LABEL };
    auto child = [&](u32 id) { return FrameGetChild(msg.frame, id); };
    if (msg.message >= CTL_EDIT_SET_SELECTION && msg.message <= CTL_EDIT_QUERY_IME)
        return FrameSendMessage(child(EDIT), msg.message, a, b);
    switch (msg.message) {
    case FRAME_MSG_CREATE: {
        const auto& labeled = a.Ref<FrameArg>().Ref<const UiLabeled>();
        FrameCreate(msg.frame, labeled.editStyle | UI_STYLE_RESIZE_PARENT, EDIT, UiEditBoxClass);
        HFrame label = FrameCreate(msg.frame, UI_STYLE_RESIZE_PARENT, LABEL, CtlTextMlProc, labeled.label);
        FrameSendMessage(label, CTL_TEXT_ML_SET_EFFECTS, FONT_SHADOW);
        UiIgnoreMouse(label);
        break;
    }
    case FRAME_MSG_FOCUS:
        if (a)
            FrameSetFocus(child(EDIT));
        break;
    case FRAME_MSG_CHILD_NOTIFY: {
        const auto& notify = a.Ref<FrameNotify>();
        const bool isFromEdit = notify.childId == EDIT && notify.code >= CTL_EDIT_NOTIFY_CHANGED;
        if (!isFromEdit)
            return 0;
        return FrameNotifyParent(msg.frame, notify.code, notify.a, notify.b);
    }
    case FRAME_MSG_CLIENT_SIZE: {
        FrameRect remaining = UiCtlClientRect(a.Ref<FrameClientSizeMsg>());
        MarginsPlaceFrame(child(LABEL), MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH, remaining);
        MarginsShrink(MARGINS_LEFT, remaining, FrameGetFontHeight(msg.frame) / 2);
        MarginsPlaceFrame(child(EDIT), MARGINS_CENTRE | MARGINS_FULL_WIDTH, remaining);
        return 0;
    }
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        const f32 editHeight = FrameGetDesiredSize(child(EDIT), measure.Available()).height;
        const f32 labelHeight = FrameGetDesiredSize(child(LABEL), measure.Available()).height;
        *measure.size = {measure.width, std::max(editHeight, labelHeight)};
        return 0;
    }
    case UI_LABELED_GET_LABEL_SIZE:
        a.Ref<FrameSize>() = FrameGetDesiredSize(child(LABEL), FrameGetScreenSize());
        return 0;
    case UI_LABELED_SET_LABEL_COLOR: return FrameSendMessage(child(LABEL), CTL_TEXT_ML_SET_COLOR, a);
    }
    return FrameDefaultProc(msg, a, b);
}

FrameSize UiCtlLabeledGetLabelSize(HFrame labeled) {
    FrameSize size;
    FrameSendMessage(labeled, UI_LABELED_GET_LABEL_SIZE, &size);
    return size;
}
