/*
 * Turns frame messages into the behaviour of two controls: a button that can carry a check mark,
 * and clickable text. A message passes through the caption, then the press tracker, then the
 * control's own switch, and goes on to FrameDefaultProc unless a case there returns. Changes of
 * state invalidate layers, layout or size, and the drawing follows when FRAME_MSG_CONTENT_BUILT
 * arrives, for the layers that it names. Clicks and changes of the check mark by the player reach
 * the parent as notifications.
 */
#include "Engine/Controls/CtlBtn.h"

#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlPress.h"
#include "Engine/Controls/CtlText.h"

#include <algorithm>

namespace {

// Holds the check mark and the focus art, apart from the text, so a new label doesn't rebuild
// them.
constexpr u32 MARK_LAYER = 4;

class CtlBtn {
public:
    explicit CtlBtn(const FrameMsg& msg)
        : m_frame(msg.frame), m_style(msg.style), m_isChecked(msg.style & CTL_BTN_CHECKED) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (m_caption.OnMessage(msg, a))
            UpdateLabel();
        switch (m_press.OnMessage(msg, a)) {
        case CtlPress::NONE: break;
        case CtlPress::CHANGED: Redraw(); break;
        case CtlPress::CLICKED:
            // Requested before Click, because the frame may no longer be valid after the parent
            // has been notified.
            Redraw();
            Click();
            break;
        }
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            if (!(m_style & (CTL_BTN_CHECK | CTL_BTN_RADIO)))
                FrameSetDoubleClicks(m_frame, FRAME_DOUBLE_CLICKS_IGNORE);
            // At creation, `a` refers to a FrameArg that holds the string, one step further away
            // than in CTL_BTN_SET_TEXT.
            m_caption.Set(m_frame, a.Ref<FrameArg>().Ptr<char16_t>());
            break;
        case FRAME_MSG_ENABLE:
        case FRAME_MSG_MOUSE_OVER:
        case FRAME_MSG_FOCUS: FrameInvalidate(m_frame); break;
        case FRAME_MSG_FONT: UpdateLabel(); break;
        case FRAME_MSG_MEASURE: Measure(a.Ref<FrameMeasureMsg>()); return 0;
        case FRAME_MSG_CONTENT_BUILT: Draw(msg, a.Ref<FrameContentMsg>()); break;
        case FRAME_MSG_TIMER:
            if (a.Ref<FrameTimerMsg>().id == FLASH_TIMER)
                StartFlashPhase(!m_isBright);
            break;
        case CTL_BTN_CLICK:
            // A click sent as a message bypasses m_press, so the enabled state is tested here.
            if (FrameIsEnabledInTree(m_frame))
                Click();
            return 0;
        case CTL_BTN_SET_CHECKED: SetChecked(bool(a)); return 0;
        case CTL_BTN_IS_CHECKED: return CtlAnswer(b, m_isChecked);
        case CTL_BTN_IS_HIGHLIGHTED: return CtlAnswer(b, m_press.IsPressed() || m_isBright);
        case CTL_BTN_SET_TEXT:
            m_caption.Set(m_frame, a.Ptr<char16_t>());
            UpdateLabel();
            return 0;
        case CTL_BTN_FLASH:
            m_flashSeconds = a ? a.Ref<f32>() : 0;
            // With 0.5, the button turns bright at once and then changes every half second. With
            // null or 0 it goes dark and stays so.
            StartFlashPhase(m_flashSeconds > 0);
            return 0;
        case CTL_BTN_LABEL: CtlDrawLabel(msg, a.Ref<FrameDrawMsg>()); return 0;
        // Leaves the sizes that GetMark sent as they are, unless another procedure of the frame
        // changes them.
        case CTL_BTN_QUERY_MARK: return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    static constexpr u32 FLASH_TIMER = 0x43746C01;

    bool HasMark() const { return m_style & (CTL_BTN_CHECK | CTL_BTN_RADIO) && !(m_style & CTL_BTN_BACKGROUND); }

    // Also updates the layout, since a skin may move the label of a pressed button by changing the insets.
    void Redraw() {
        FrameInvalidate(m_frame);
        FrameInvalidateLayout(m_frame);
    }
    // The size is updated too, since Measure depends on the text and its font.
    void UpdateLabel() {
        FrameInvalidateLayers(m_frame, 1u << FrameTextLayer);
        FrameUpdateSize(m_frame);
    }

    // The check mark changes before CTL_BTN_NOTIFY_CLICK is sent, so the owner finds the new state
    // when it handles the click. A radio button that is already checked stays checked and sends
    // only the click.
    void Click() {
        if (m_style & CTL_BTN_RADIO) {
            if (!m_isChecked) {
                SetChecked(true);
                FrameNotifyParent(m_frame, CTL_BTN_NOTIFY_CHECKED);
            }
        } else if (m_style & CTL_BTN_CHECK) {
            SetChecked(!m_isChecked);
            FrameNotifyParent(m_frame, m_isChecked ? CTL_BTN_NOTIFY_CHECKED : CTL_BTN_NOTIFY_UNCHECKED);
        }
        // The owner may have destroyed the button in response to the change of its check mark.
        if (FrameIsValid(m_frame))
            FrameNotifyParent(m_frame, CTL_BTN_NOTIFY_CLICK);
    }

    void SetChecked(bool isChecked) {
        // Also spares siblings that are already unchecked a redraw when UncheckSiblings reaches
        // them.
        if (isChecked == m_isChecked)
            return;
        m_isChecked = isChecked;
        Redraw();
        // Only checking affects the siblings. They are sent 0, so they don't start another round.
        if (isChecked && m_style & CTL_BTN_RADIO)
            UncheckSiblings();
    }

    void UncheckSiblings() {
        CtlForEachChild(FrameGetParent(m_frame), [this](HFrame sibling) {
            // The procedure must be tested before sending, since message numbers are shared
            // between controls: 65 sets the light of a 3D model. The style test leaves check boxes
            // with the same parent alone.
            if (sibling != m_frame && FrameHasProc(sibling, CtlBtnProc) && FrameTestStyle(sibling, CTL_BTN_RADIO))
                FrameSendMessage(sibling, CTL_BTN_SET_CHECKED, 0);
        });
    }

    // Also sets the timer for the next phase.
    void StartFlashPhase(bool isBright) {
        // Killed even if it is set again below, so a new duration begins with a full phase, and a
        // duration of 0 leaves no timer running.
        FrameKillTimer(m_frame, FLASH_TIMER);
        if (m_flashSeconds > 0)
            FrameSetTimer(m_frame, FLASH_TIMER, m_flashSeconds);
        if (isBright != m_isBright)
            Redraw();
        m_isBright = isBright;
    }

    CtlBtnMark GetMark() const {
        CtlBtnMark mark{16, 16, 2};
        // All sizes are 0 without a mark, so Measure needs no separate case.
        if (!HasMark())
            return {};
        FrameSendMessage(m_frame, CTL_BTN_QUERY_MARK, &mark);
        // Follows the query, so that a gap set in the answer is dropped as well.
        if (m_style & CTL_BTN_NO_LABEL)
            mark.gap = 0;
        return mark;
    }

    void Measure(const FrameMeasureMsg& measure) const {
        const CtlBtnMark mark = GetMark();
        FrameSize labelSize;
        if (!(m_style & CTL_BTN_NO_LABEL)) {
            // With 100 available and a mark of 16 with a gap of 2, the label gets 82. If the mark
            // alone is too wide, the label gets 0 rather than a negative width.
            const f32 width = std::max(measure.width - mark.width - mark.gap, 0.0f);
            labelSize = FrameMeasureText(m_frame, m_caption.Text().c_str(), ~0u, {0, 0, width, measure.height}, 0,
                                         FrameOwnStyle, 0);
        }
        *measure.size = {mark.width + mark.gap + labelSize.width, std::max(mark.height, labelSize.height)};
    }

    // Draws the check mark at the left and the label beside it. Without a mark, the label is centred.
    void Draw(const FrameMsg& msg, const FrameContentMsg& content) const {
        const bool isMarkLayerBuilt = content.layers & 1u << MARK_LAYER;
        const bool isTextLayerBuilt = content.layers & 1u << FrameTextLayer;
        FrameRect labelRect = content.client;
        u32 alignment = FRAME_TEXT_MIDDLE;
        if (HasMark()) {
            const CtlBtnMark mark = GetMark();
            // Centres the mark vertically: with a height of 20 and a mark of 16, it reaches from 2
            // to 18.
            const f32 bottom = (content.height - mark.height) / 2;
            if (isMarkLayerBuilt)
                FrameDrawPart(m_frame, CTL_BTN_PART_MARK, 0, {0, bottom, mark.width, bottom + mark.height}, MARK_LAYER,
                              0);
            // In a control narrower than the mark and gap, the label's rectangle becomes empty
            // instead of inverted.
            labelRect.left = std::min(mark.width + mark.gap, labelRect.right);
        } else {
            alignment |= FRAME_TEXT_CENTRE;
        }
        const bool hasLabel = !(m_style & CTL_BTN_NO_LABEL);
        if (hasLabel && isTextLayerBuilt)
            CtlSendLabel(msg, CTL_BTN_LABEL, m_caption.Text(), labelRect, alignment, 0,
                         FrameIsEnabledInTree(m_frame) ? 0 : CTL_LABEL_GREY);
        if (isMarkLayerBuilt && FrameHasFocus(m_frame))
            CtlDrawFocusArt(m_frame, content.client, MARK_LAYER);
    }

    HFrame     m_frame;
    // As it was at creation. CTL_BTN_CHECKED in it gives only the initial state; m_isChecked has
    // the current one.
    u32        m_style;
    CtlCaption m_caption;
    CtlPress   m_press;
    bool       m_isChecked;
    bool       m_isBright = false;              // in the bright phase of flashing
    // Length of each phase; 0 when the button doesn't flash.
    f32        m_flashSeconds = 0;
};

class CtlTextBtn {
public:
    explicit CtlTextBtn(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (m_caption.OnMessage(msg, a)) {
            UpdateText();
            FrameNotifyParent(m_frame, CTL_TEXT_BTN_NOTIFY_DECODED, 0);
        }
        // CtlPress::CHANGED is ignored, since Draw doesn't depend on whether the text is pressed.
        if (m_press.OnMessage(msg, a) == CtlPress::CLICKED)
            FrameNotifyParent(m_frame, CTL_TEXT_BTN_NOTIFY_CLICK);
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            FrameSetDoubleClicks(m_frame, FRAME_DOUBLE_CLICKS_IGNORE);
            m_caption.Set(m_frame, a.Ref<FrameArg>().Ptr<char16_t>());
            break;
        case FRAME_MSG_ENABLE:
        // These change only the colour or the greying, so the size stays as it is.
        case FRAME_MSG_MOUSE_OVER: FrameInvalidateLayers(m_frame, 1u << FrameTextLayer); break;
        case FRAME_MSG_FONT: UpdateText(); break;
        // Uses the same alignment and effects as Draw, so that the measured size fits the drawn
        // text. This is why new effects also update the size.
        case FRAME_MSG_MEASURE: {
            const auto& measure = a.Ref<FrameMeasureMsg>();
            *measure.size =
                FrameMeasureText(m_frame, m_caption.Text().c_str(), ~0u, {0, 0, measure.width, measure.height},
                                 CtlTextAlignment(msg.style), FrameOwnStyle, m_effects);
            return 0;
        }
        case FRAME_MSG_CONTENT_BUILT: Draw(msg, a.Ref<FrameContentMsg>()); break;
        case CTL_TEXT_BTN_GET_TEXT: CtlAnswerText(a, m_caption.Text()); return 0;
        case CTL_TEXT_BTN_SET_COLOR: m_color = a.Ref<GrColor>(); UpdateText(); return 0;
        case CTL_TEXT_BTN_SET_HOVER_COLOR: m_hoverColor = a.Ref<GrColor>(); UpdateText(); return 0;
        case CTL_TEXT_BTN_SET_EFFECTS: m_effects = a.U32(); UpdateText(); return 0;
        case CTL_TEXT_BTN_SET_TEXT: m_caption.Set(m_frame, a.Ptr<char16_t>()); UpdateText(); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void UpdateText() {
        FrameInvalidateLayers(m_frame, 1u << FrameTextLayer);
        FrameUpdateSize(m_frame);
    }

    void Draw(const FrameMsg& msg, const FrameContentMsg& content) const {
        if (!(content.layers & 1u << FrameTextLayer))
            return;
        const u32 state = FrameIsEnabledInTree(m_frame) ? 0 : CTL_LABEL_GREY;
        const FrameDrawMsg label{m_caption.Text().c_str(), -1, content.client,
                                 {CtlTextAlignment(msg.style), m_effects, state}, nullptr, {}};
        // The colour is chosen while drawing, so entering or leaving with the mouse must rebuild
        // the text layer.
        CtlDrawLabel(msg, label, FrameIsMouseOver(m_frame) ? m_hoverColor : m_color);
    }

    HFrame     m_frame;
    CtlCaption m_caption;
    CtlPress   m_press;
    GrColor    m_color = 0xFFFFEAB8;
    GrColor    m_hoverColor = 0xFFFFF5DF;
    u32        m_effects = 0;
};

} // namespace

intptr_t CtlBtnProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlBtn>::Proc(msg, a, b); }
intptr_t CtlTextBtnProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CtlTextBtn>::Proc(msg, a, b);
}
