/*
 * Implements text controls as frame procedures that add a font, colour, margin or fade to
 * CtlTextProc, and two composite controls that pair a label with a value or an edit box. Messages
 * that a procedure doesn't answer itself go on to FrameDefaultProc. The composite controls create
 * their children on FRAME_MSG_CREATE and look them up by child id whenever they measure, place or
 * forward something, so they keep no handles. Only the fading text has state of its own, in a
 * ShyText object.
 */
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

// Text that turns faint while the pointer is over one chosen sibling. A new watch id and a pointer
// change both end in UpdateOpacity, which compares the wanted state with m_isFaded. Until
// UI_TEXT_SHY_WATCH arrives, nothing is watched and the text stays opaque.
class ShyText {
public:
    explicit ShyText(const FrameMsg&) {}
    static void OnClassMessage(const FrameMsg& msg, FrameArg a) { UiCtlAnswerBase(msg, a, CtlTextProc); }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        // The pointer changes that matter here happen over another frame, so the text has to
        // register for them.
        case FRAME_MSG_CREATE: FrameRegisterMessage(msg.frame, FRAME_MSG_MOUSE_OVER_CHANGED); break;
        case FRAME_MSG_MOUSE_OVER_CHANGED: UpdateOpacity(msg.frame, a.Ref<FrameMouseOverMsg>().frame); break;
        case UI_TEXT_SHY_WATCH:
            m_watched = a.U32();
            // The pointer may already be over the sibling when the watch begins, so this doesn't
            // wait for the next pointer change.
            UpdateOpacity(msg.frame, FrameGetMouseOver());
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    // Fades out while the pointer is over the watched frame or its children, and back in afterwards.
    void UpdateOpacity(HFrame frame, HFrame frameUnderMouse) {
        constexpr f32 fadedAlpha = 0.2f, fadeOutSeconds = 0.2f, fadeInSeconds = 0.6f;
        // Only the child id is stored and the sibling is looked up each time, so it may be created
        // after the watch is set.
        HFrame watched = m_watched == ~0u ? 0 : FrameGetChild(FrameGetParent(frame), m_watched);
        // The pointer can be over no valid frame. That is tested before FrameContains and counts
        // as not faded.
        const bool isFaded = watched && FrameIsValid(frameUnderMouse) &&
                             (frameUnderMouse == watched || FrameContains(watched, frameUnderMouse));
        // Without this test, moving the pointer between children of the watched frame would
        // restart the fade each time.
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

// Encoded strings can't contain negative numbers. For those, inserts the absolute value into a string with a minus
// sign.
void ShowNumber(HFrame text, s32 number) {
    constexpr u32 textNegativeNumber = 5;
    // Widened to 64 bits first, because -2147483648 has no positive counterpart in s32. Its
    // magnitude, 2147483648, still fits into u32.
    const u32 magnitude = u32(std::abs(s64(number)));
    const u32 id = number < 0 ? textNegativeNumber : u32(TextIdNumber);
    CtlTextSetText(text, TextEncodeIdArgs(id, {{TextNum1, magnitude}}));
}

// A UiCtlStatProc: a name on the left and its value on the right.
enum : u32 { STAT_NAME, STAT_VALUE };
// PlaceStat and MeasureStat share these layouts, so that the measured size agrees with the
// placement.
constexpr u32 STAT_NAME_LAYOUT = MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
constexpr u32 STAT_VALUE_LAYOUT = MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;

void CreateStat(HFrame stat) {
    HFrame name = FrameCreate(stat, CTL_TEXT_SINGLE_LINE | UI_STYLE_RESIZE_PARENT, STAT_NAME, CtlTextProc);
    CtlTextSetColor(name, UI_COLOR_LABEL);
    FrameCreate(stat, UI_STYLE_RESIZE_PARENT, STAT_VALUE, UiCtlStatValueProc);
}
// The value comes first and takes its width from `remaining`, so the name gets what is left.
// MeasureStat has to keep the same order.
void PlaceStat(HFrame stat, const FrameClientSizeMsg& size) {
    FrameRect remaining = UiCtlClientRect(size);
    MarginsPlaceFrame(FrameGetChild(stat, STAT_VALUE), STAT_VALUE_LAYOUT, remaining);
    MarginsPlaceFrame(FrameGetChild(stat, STAT_NAME), STAT_NAME_LAYOUT, remaining);
}
void MeasureStat(HFrame stat, const FrameMeasureMsg& measure) {
    constexpr f32 minGap = 5;
    FrameRect remaining = {0, 0, measure.width, measure.height};
    MarginsMeasureFrame(FrameGetChild(stat, STAT_VALUE), STAT_VALUE_LAYOUT, remaining, nullptr, *measure.size);
    // The gap is only part of the measured size. PlaceStat needs none, because the two texts are
    // aligned to opposite sides.
    MarginsShrinkMeasure(MARGINS_RIGHT, remaining, minGap, *measure.size);
    MarginsMeasureFrame(FrameGetChild(stat, STAT_NAME), STAT_NAME_LAYOUT, remaining, nullptr, *measure.size);
}

// A UiCtlLabeledProc: an edit box with a label on its left.
enum : u32 { LABELED_EDIT, LABELED_LABEL };

void CreateLabeled(HFrame frame, const UiLabeled& labeled) {
    FrameCreate(frame, labeled.editStyle | UI_STYLE_RESIZE_PARENT, LABELED_EDIT, UiEditBoxClass);
    HFrame label = FrameCreate(frame, UI_STYLE_RESIZE_PARENT, LABELED_LABEL, CtlTextMlProc, labeled.label);
    FrameSendMessage(label, CTL_TEXT_ML_SET_EFFECTS, FONT_SHADOW);
    UiIgnoreMouse(label);
}
// The label comes first and takes its own width. After a gap of half the font height, 8 for a font
// height of 16, the edit box fills the rest.
void PlaceLabeled(HFrame frame, const FrameClientSizeMsg& size) {
    FrameRect remaining = UiCtlClientRect(size);
    MarginsPlaceFrame(FrameGetChild(frame, LABELED_LABEL), MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH,
                      remaining);
    MarginsShrink(MARGINS_LEFT, remaining, FrameGetFontHeight(frame) / 2);
    MarginsPlaceFrame(FrameGetChild(frame, LABELED_EDIT), MARGINS_CENTRE | MARGINS_FULL_WIDTH, remaining);
}
// Asks for the whole width offered, since the edit box stretches, and for the height of the taller
// child: 22 for an edit box of 22 and a label of 16.
void MeasureLabeled(HFrame frame, const FrameMeasureMsg& measure) {
    const f32 editHeight = FrameGetDesiredSize(FrameGetChild(frame, LABELED_EDIT), measure.Available()).height;
    const f32 labelHeight = FrameGetDesiredSize(FrameGetChild(frame, LABELED_LABEL), measure.Available()).height;
    *measure.size = {measure.width, std::max(editHeight, labelHeight)};
}
// Passes the notifications of the edit box on to the parent.
intptr_t OnLabeledNotify(HFrame frame, const FrameNotify& notify) {
    // Notifications of the label, and codes below CTL_EDIT_NOTIFY_CHANGED, end here with the
    // result 0.
    const bool isFromEdit = notify.childId == LABELED_EDIT && notify.code >= CTL_EDIT_NOTIFY_CHANGED;
    return isFromEdit ? FrameNotifyParent(frame, notify.code, notify.a, notify.b) : 0;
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

// A heading that is centred vertically has a margin of half a line above and below, which separates it from other text.
intptr_t UiCtlHeadingProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlTextProc))
        return 0;
    if (msg.message == FRAME_MSG_CREATE)
        FrameSetFont(msg.frame, UI_FONT_HEADING);
    if (msg.message == FRAME_MSG_GET_INSETS && msg.style & CTL_TEXT_MIDDLE) {
        // Uses the font set on creation: a font height of 20 gives margins of 10. Without
        // CTL_TEXT_MIDDLE, the default insets apply.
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
    // The styles for a centred single line are supplied here, so CreateStat doesn't pass them.
    if (UiCtlAnswerBase(msg, a, CtlTextProc, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE | CTL_TEXT_CENTRE))
        return 0;
    // The default handling runs first, because the cases below adjust the insets and the size that
    // it has written.
    const intptr_t result = FrameDefaultProc(msg, a, b);
    switch (msg.message) {
    case FRAME_MSG_CREATED:
        CtlTextSetColor(msg.frame, UI_COLOR_TEXT);
        FrameSendMessage(msg.frame, CTL_TEXT_SET_EFFECTS, FONT_SHADOW_SOFT);
        break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>().top -= 2; break;        // moves the text up
    case FRAME_MSG_MEASURE: {
        FrameSize& size = *a.Ref<FrameMeasureMsg>().size;
        // A width of 9 becomes 23, while 31 stays as it is.
        size.width = std::max(size.width, minWidth);
        break;
    }
    }
    return result;
}

// Shows a name on the left and its value on the right.
intptr_t UiCtlStatProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const auto child = [&](u32 id) { return FrameGetChild(msg.frame, id); };
    switch (msg.message) {
    case FRAME_MSG_CREATE: CreateStat(msg.frame); break;
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {0, 2, 0, 2}; return 0;
    case FRAME_MSG_CLIENT_SIZE: PlaceStat(msg.frame, a.Ref<FrameClientSizeMsg>()); return 0;
    case FRAME_MSG_MEASURE: MeasureStat(msg.frame, a.Ref<FrameMeasureMsg>()); return 0;
    case UI_STAT_SET_NAME: return FrameSendMessage(child(STAT_NAME), CTL_TEXT_SET, a);
    case UI_STAT_SET_VALUE: return FrameSendMessage(child(STAT_VALUE), CTL_TEXT_SET, a);
    case UI_STAT_SET_NUMBER: ShowNumber(child(STAT_VALUE), a.S32()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// An edit box with a label on its left. Messages for edit boxes are passed on to the box, and its notifications to the
// parent.
intptr_t UiCtlLabeledProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const auto child = [&](u32 id) { return FrameGetChild(msg.frame, id); };
    // These messages never reach the switch below. The control's own messages therefore start at
    // 76, after the edit box's range of 64 to 75.
    const bool isForEdit = msg.message >= CTL_EDIT_SET_SELECTION && msg.message <= CTL_EDIT_QUERY_IME;
    if (isForEdit)
        return FrameSendMessage(child(LABELED_EDIT), msg.message, a, b);
    switch (msg.message) {
    // The message refers to a FrameArg, which in turn refers to the UiLabeled. It is read without
    // a test for null, so the create parameter is required.
    case FRAME_MSG_CREATE: CreateLabeled(msg.frame, a.Ref<FrameArg>().Ref<const UiLabeled>()); break;
    case FRAME_MSG_FOCUS:
        // Focus that this frame gains moves on to the edit box, so that typing works at once.
        // Nothing is done when it is lost.
        if (a)
            FrameSetFocus(child(LABELED_EDIT));
        break;
    case FRAME_MSG_CHILD_NOTIFY: return OnLabeledNotify(msg.frame, a.Ref<FrameNotify>());
    case FRAME_MSG_CLIENT_SIZE: PlaceLabeled(msg.frame, a.Ref<FrameClientSizeMsg>()); return 0;
    case FRAME_MSG_MEASURE: MeasureLabeled(msg.frame, a.Ref<FrameMeasureMsg>()); return 0;
    case UI_LABELED_GET_LABEL_SIZE:
        // Measured against the screen size, so the result doesn't depend on how wide the control
        // is at the moment.
        a.Ref<FrameSize>() = FrameGetDesiredSize(child(LABELED_LABEL), FrameGetScreenSize());
        return 0;
    case UI_LABELED_SET_LABEL_COLOR: return FrameSendMessage(child(LABELED_LABEL), CTL_TEXT_ML_SET_COLOR, a);
    }
    return FrameDefaultProc(msg, a, b);
}

// The handler writes through the address of the local variable, so `labeled` must be a
// UiCtlLabeledProc frame for the size to be filled in.
FrameSize UiCtlLabeledGetLabelSize(HFrame labeled) {
    FrameSize size;
    FrameSendMessage(labeled, UI_LABELED_GET_LABEL_SIZE, &size);
    return size;
}
