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
        constexpr f32 fadedAlpha = 0.2f;
        HFrame watched = m_watched == ~0u ? 0 : FrameGetChild(FrameGetParent(frame), m_watched);
        const bool isFaded = watched && FrameIsValid(frameUnderMouse) &&
                             (frameUnderMouse == watched || FrameContains(watched, frameUnderMouse));
        if (std::exchange(m_isFaded, isFaded) != isFaded)
            FrameAnimateAlpha(frame, 0, isFaded ? 1 : fadedAlpha, isFaded ? fadedAlpha : 1, isFaded ? 0.2f : 0.6f);
    }

    u32  m_watched = ~0u;
    bool m_isFaded = false;
};

}  // namespace

intptr_t UiCtlSmallTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 font = 3;
    if (UiCtlAnswerBase(msg, a, CtlTextProc))
        return 0;
    if (msg.message == FRAME_MSG_CREATE)
        FrameSetFont(msg.frame, font);
    return FrameDefaultProc(msg, a, b);
}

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

intptr_t UiCtlStatValueProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlTextProc, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | CTL_TEXT_CENTRE))
        return 0;
    const intptr_t result = FrameDefaultProc(msg, a, b);
    switch (msg.message) {
    case FRAME_MSG_CREATED:
        FrameSendMessage(msg.frame, CTL_TEXT_SET_COLOR, &UI_COLOR_TEXT);
        FrameSendMessage(msg.frame, CTL_TEXT_SET_EFFECTS, FONT_SHADOW_SOFT);
        break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>().top -= 2; break;
    case FRAME_MSG_MEASURE: {
        f32& width = a.Ref<FrameMeasureMsg>().size->width;
        width = std::max(width, 23.f);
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
        MarginsShrinkMeasure(MARGINS_RIGHT, remaining, 5, *measure.size);
        MarginsMeasureFrame(child(NAME), leftInRow, remaining, nullptr, *measure.size);
        return 0;
    }
    case UI_STAT_SET_NAME: return FrameSendMessage(child(NAME), CTL_TEXT_SET, a);
    case UI_STAT_SET_VALUE: return FrameSendMessage(child(VALUE), CTL_TEXT_SET, a);
    case UI_STAT_SET_NUMBER: {
        constexpr u32 textNegativeNumber = 5;
        const bool isNegative = a.S32() < 0;
        CtlTextSetText(child(VALUE), TextEncodeIdArgs(isNegative ? textNegativeNumber : u32(TextIdNumber),
                                                      {{TextNum1, isNegative ? 0 - a.U32() : a.U32()}}));
        return 0;
    }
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
        FrameSetMouseFlags(label, 0, ~0u);
        break;
    }
    case FRAME_MSG_FOCUS:
        if (a)
            FrameSetFocus(child(EDIT));
        break;
    case FRAME_MSG_CHILD_NOTIFY: {
        const auto& notify = a.Ref<FrameNotify>();
        const bool isFromEdit = notify.childId == EDIT && notify.code >= CTL_EDIT_NOTIFY_CHANGED;
        return isFromEdit ? FrameNotifyParent(msg.frame, notify.code, notify.a, notify.b) : 0;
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
        *measure.size = {measure.width, std::max(FrameGetDesiredSize(child(EDIT), measure.Available()).height,
                                                 FrameGetDesiredSize(child(LABEL), measure.Available()).height)};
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
