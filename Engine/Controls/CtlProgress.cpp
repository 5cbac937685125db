/*
 * Keeps a value from 0 up to a maximum, changes it on request or steadily over time, and draws it
 * as a bar with a caption. Requests go through SetValue and ticks through Advance; both end in
 * UpdateValue, which announces a change only when the whole number differs. Draw doesn't paint by
 * itself: it sends CTL_PROGRESS_DRAW to its own frame, so that a skin can paint instead of
 * DrawPlain.
 */
#include "Engine/Controls/CtlProgress.h"

#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlInstance.h"

#include <algorithm>

namespace {

class CtlProgress {
public:
    explicit CtlProgress(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (m_caption.OnMessage(msg, a))
            NotifyChange(CTL_PROGRESS_CAPTION);
        switch (msg.message) {
        case FRAME_MSG_ENABLE: FrameInvalidate(m_frame); break;
        case FRAME_MSG_TICK: Advance(a.Ref<FrameTickMsg>().smoothed); break;
        case FRAME_MSG_CONTENT_BUILT: Draw(a.Ref<FrameContentMsg>()); break;
        case CTL_PROGRESS_GET_VALUE: return CtlAnswer(b, m_value);
        case CTL_PROGRESS_GET_MAXIMUM: return CtlAnswer(b, m_maximum);
        case CTL_PROGRESS_SET_VALUE: SetValue(a.U32()); return 0;
        // The product needs 64 bits: with a maximum above 42,949,672, 100 percent would overflow a
        // u32. Percentages above 100 count as 100, and the result is rounded down, so 50 percent
        // of 3 is 1.
        case CTL_PROGRESS_SET_PERCENT: SetValue(u32(u64(m_maximum) * std::min(a.U32(), 100u) / 100)); return 0;
        case CTL_PROGRESS_SET_MAXIMUM:
            m_maximum = a.U32();
            NotifyChange(CTL_PROGRESS_MAXIMUM);
            // The handlers of CTL_PROGRESS_CHANGED may destroy the frame. Otherwise the value is
            // set again to bring it within the new maximum.
            if (FrameIsValid(msg.frame))
                SetValue(m_value);
            return 0;
        case CTL_PROGRESS_SET_SPEED: SetSpeed(a.Ref<f32>()); return 0;
        case CTL_PROGRESS_SET_CAPTION:
            m_caption.Set(m_frame, a.Ptr<char16_t>());
            NotifyChange(CTL_PROGRESS_CAPTION);
            return 0;
        case CTL_PROGRESS_SET_FONT: FrameSetFont(m_frame, a.U32()); FrameInvalidate(m_frame); return 0;
        case CTL_PROGRESS_DRAW: DrawPlain(a.Ref<CtlProgressDraw>()); return 0;
        case CTL_PROGRESS_CHANGED: return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void NotifyChange(u32 changes) {
        FrameInvalidate(m_frame);
        FrameSendMessage(m_frame, CTL_PROGRESS_CHANGED, changes);
    }

    void SetValue(u32 value) {
        // Also discards the fraction that ticks have added up. The speed stays, so a moving bar
        // goes on from the new value.
        m_exactValue = std::min(value, m_maximum);
        UpdateValue();
    }

    // Rounds the exact value down.
    void UpdateValue() {
        const u32 value = u32(m_exactValue);
        if (value == m_value)
            return;
        m_value = value;
        NotifyChange(CTL_PROGRESS_VALUE);
    }

    // Ticks are only requested while the bar moves by itself.
    void SetSpeed(f32 speed) {
        m_speed = speed;
        if (speed != 0)
            FrameRegisterMessage(m_frame, FRAME_MSG_TICK);
        else
            FrameUnregisterMessage(m_frame, FRAME_MSG_TICK);
    }

    void Advance(f32 seconds) {
        // Without a speed, `end` below would be 0, and a bar resting at 0 would report its end on
        // each tick.
        if (m_speed == 0)
            return;
        m_exactValue = std::clamp(m_exactValue + f64(m_speed) * f64(seconds), 0.0, f64(m_maximum));
        const f64 end = m_speed > 0 ? f64(m_maximum) : 0.0;
        // The comparison can be exact because the clamp returns the limit itself: 9.9 plus 0.2
        // with a maximum of 10 gives exactly 10.
        const bool isAtEnd = m_exactValue == end;
        if (isAtEnd)
            SetSpeed(0);
        UpdateValue();
        if (isAtEnd && FrameIsValid(m_frame))
            FrameNotifyParent(m_frame, CTL_PROGRESS_NOTIFY_END);
    }

    // An upright bar is drawn like a horizontal one and then rotated by 90 degrees: its left end goes to the bottom,
    // and its lower edge to the right. So the point (x, y) of the frame is at (y, frameWidth - x) before the rotation.
    static FrameRect GetRectBeforeRotation(const FrameRect& rect, f32 frameWidth) {
        // In a frame 20 wide and 100 high, the full rectangle becomes 100 wide and 20 high, and
        // the point (5, 30) becomes (30, 15).
        return {
            .left = rect.bottom, .bottom = frameWidth - rect.right, .right = rect.top, .top = frameWidth - rect.left};
    }

    void Draw(const FrameContentMsg& content) const {
        const std::u16string& caption = m_caption.Text();
        // A square frame counts as horizontal.
        const bool isUpright = content.height > content.width;
        FrameRotateContent(m_frame, isUpright);
        const CtlProgressDraw draw{
            .layers = content.layers,
            .rect = isUpright ? GetRectBeforeRotation(content.client, content.width) : content.client,
            .frame = isUpright ? GetRectBeforeRotation(content.frame, content.width) : content.frame,
            .isUpright = isUpright,
            .value = m_value,
            .maximum = m_maximum,
            .caption = caption.empty() ? nullptr : caption.c_str(),
        };
        FrameSendMessage(m_frame, CTL_PROGRESS_DRAW, &draw);
    }

    void DrawPlain(const CtlProgressDraw& draw) const {
        constexpr u32 barLayer = 4;
        // A maximum of 0 gives an empty bar instead of a division by zero.
        const f32 fraction = draw.maximum ? f32(draw.value) / f32(draw.maximum) : 0;
        FrameRect filled = draw.rect;
        // With a value of 1, a maximum of 4 and a bar 200 wide, 50 units are filled.
        filled.right = filled.left + filled.Width() * fraction;
        if (draw.layers & 1u << barLayer && fraction > 0)
            CtlFillRect(m_frame, filled, 0xFF808080, barLayer);
        if (draw.layers & 1u << FrameTextLayer && draw.caption)
            FrameAddTextRecord(m_frame, draw.caption, ~0u, draw.rect, FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE, 0);
    }

    HFrame     m_frame;
    CtlCaption m_caption;
    u32        m_value = 0, m_maximum = 1;
    // An f64 holds each u32 exactly with room for a fraction. An f32 would lose small steps at
    // large values.
    f64        m_exactValue = 0;                // the value with its fraction, for automatic changes
    f32        m_speed = 0;
};

} // namespace

intptr_t CtlProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CtlProgress>::Proc(msg, a, b);
}
