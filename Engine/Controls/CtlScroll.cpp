/*
 * Provides a scroll bar, which can also be a spinner, and a slider. Both turn a position in a
 * CtlRange into an offset along one axis and back, and remember where the thumb was gripped so
 * that it follows the pointer without a jump. They differ in who moves the position. CtlScroll
 * only reports arrows, track and wheel to its parent, and its position stays until
 * CTL_SCROLL_SET_POS arrives; just dragging moves it directly. CtlSlider moves itself on a press
 * or drag and then tells the parent.
 */
#include "Engine/Controls/CtlScroll.h"

#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 PART_LAYER = 4;
constexpr u32 REPEAT_TIMER = 0x43746C01;
constexpr f32 FIRST_REPEAT = 0.4f, NEXT_REPEAT = 0.05f;         // seconds

s32 ClampToRange(s32 position, const CtlRange& range) {
    // std::clamp requires that the upper limit isn't below the lower one. A reversed range such as
    // 5 to 2 therefore counts as the single position 5.
    return std::clamp(position, range.minimum, std::max(range.minimum, range.maximum));
}

// Convert between a position in the range and an offset in UI units, which goes from 0 to `length`.
f32 PositionToOffset(s32 position, const CtlRange& range, f32 length) {
    // Converts before subtracting, because the difference of two s32 can overflow. In a range from
    // -10 to 30, position 0 on a length of 80 is at 10 / 40 * 80 = 20.
    const f32 span = f32(range.maximum) - f32(range.minimum);
    return span > 0 ? (f32(position) - f32(range.minimum)) / span * length : 0;
}
s32 OffsetToPosition(f32 offset, const CtlRange& range, f32 length) {
    // Without room to move there is nothing to divide by, and the thumb stands at its start.
    if (length <= 0)
        return range.minimum;
    const f32 span = f32(range.maximum) - f32(range.minimum);
    const f32 fraction = std::clamp(offset / length, 0.0f, 1.0f);
    // Rounds to the nearest position: offset 20 of 80 in the range -10 to 30 gives -10 + 10 = 0.
    // The final clamp is needed for a reversed range, whose negative span would lead below the
    // minimum.
    return ClampToRange(range.minimum + s32(std::lround(fraction * span)), range);
}

class CtlScroll {
public:
    explicit CtlScroll(const FrameMsg& msg)
        : m_frame(msg.frame), m_isHorizontal(msg.style & CTL_SCROLL_HORIZONTAL),
          m_isSpinner(msg.style & CTL_SCROLL_SPINNER) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE: FrameSetMouseFlags(m_frame, FRAME_MOUSE_WHEEL, 0); break;
        case FRAME_MSG_ENABLE:
        case FRAME_MSG_MOUSE_OVER: FrameInvalidate(m_frame); break;
        case FRAME_MSG_CLIENT_SIZE: m_size = a.Ref<FrameClientSizeMsg>().Size(); break;
        case FRAME_MSG_MEASURE: Measure(a.Ref<FrameMeasureMsg>()); return 0;
        case FRAME_MSG_CONTENT_BUILT: Draw(a.Ref<FrameContentMsg>()); break;
        case FRAME_MSG_MOUSE_DOWN:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                OnPress(a.Ref<FrameMouseMsg>().Point());
            break;
        case FRAME_MSG_MOUSE_MOVE:
            // Stored even when nothing is dragged, because Repeat runs on a timer and has no
            // pointer position of its own.
            m_pointer = a.Ref<FrameMouseMsg>().Point();
            m_isInside = a.Ref<FrameMouseMsg>().inside;
            // Doesn't depend on m_isInside, so the thumb keeps following a pointer that has left
            // the bar.
            if (m_pressed == CTL_SCROLL_PART_THUMB)
                Drag();
            break;
        case FRAME_MSG_MOUSE_UP:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                OnRelease();
            break;
        // For the wheel message, `button` carries the signed distance the wheel has turned.
        case FRAME_MSG_MOUSE_WHEEL: OnWheel(s32(a.Ref<FrameMouseMsg>().button)); return 0;
        case FRAME_MSG_TIMER:
            if (a.Ref<FrameTimerMsg>().id == REPEAT_TIMER)
                Repeat();
            break;
        // Leaves the record as it is, so the size from GetArrow holds unless another procedure of
        // the frame has changed it.
        case CTL_SCROLL_QUERY_ARROW: return 0;
        case CTL_SCROLL_GET_PRESSED: return CtlAnswer(b, m_pressed);
        case CTL_SCROLL_GET_POS: return CtlAnswer(b, m_position);
        // Here argument b is required: it receives the whole range, not just a result.
        case CTL_SCROLL_GET_RANGE: b.Ref<CtlRange>() = m_range; return 0;
        case CTL_SCROLL_SET_POS: SetPosition(a.S32()); return 0;
        case CTL_SCROLL_SET_RANGE:
            m_range = a.Ref<CtlRange>();
            SetPosition(m_position);
            // SetPosition only redraws if the position changes, but a new range moves the thumb
            // even when the position stays the same.
            FrameInvalidate(m_frame);
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    static constexpr f32 THUMB_LENGTH = 16;     // along the track

    FrameSize GetArrow() const {
        FrameSize arrow{16, 16};
        FrameSendMessage(m_frame, CTL_SCROLL_QUERY_ARROW, &arrow);
        return arrow;
    }

    // Offsets start at the left or top end of the bar.
    f32 GetOffset(FramePoint point) const { return m_isHorizontal ? point.x : m_size.height - point.y; }
    // Takes offsets along the bar and spans its full thickness. On a vertical bar 100 high, the
    // slice from 0 to 16 lies at the top, with y from 84 to 100.
    FrameRect GetSlice(f32 start, f32 end) const {
        return m_isHorizontal ? FrameRect{start, 0, end, m_size.height}
                              : FrameRect{0, m_size.height - end, m_size.width, m_size.height - start};
    }
    struct Track { f32 start, end; };           // without the arrows
    Track GetTrack() const {
        const f32 length = m_isHorizontal ? m_size.width : m_size.height;
        // On a short bar the arrows share the length instead of overlapping: a length of 20 gives
        // two arrows of 10 and an empty track.
        const f32 arrow = std::min(m_isHorizontal ? GetArrow().width : GetArrow().height, length / 2);
        return {arrow, length - arrow};
    }
    // Returns how far the thumb can move.
    f32 GetThumbTravel(Track track) const { return std::max(track.end - track.start - THUMB_LENGTH, 0.0f); }
    // For a bar of 200 with arrows of 16, the track goes from 16 to 184 and the thumb can travel
    // 152. Position 50 in a range from 0 to 100 then starts at 16 + 76 = 92.
    f32 GetThumbStart(Track track) const {
        return track.start + PositionToOffset(m_position, m_range, GetThumbTravel(track));
    }

    // Returns the part of the bar at a point. The two halves of a spinner are its arrows.
    s32 FindPart(FramePoint point) const {
        const Track track = GetTrack();
        const f32 offset = GetOffset(point);
        // A spinner has no thumb or track to hit, so any space between its arrows counts as part
        // of the nearer one.
        if (m_isSpinner)
            return offset < (track.start + track.end) / 2 ? CTL_SCROLL_PART_BACK : CTL_SCROLL_PART_FORWARD;
        if (offset < track.start)
            return CTL_SCROLL_PART_BACK;
        if (offset >= track.end)
            return CTL_SCROLL_PART_FORWARD;
        const f32 thumbStart = GetThumbStart(track);
        const bool isOnThumb = offset >= thumbStart && offset < thumbStart + THUMB_LENGTH;
        return isOnThumb ? CTL_SCROLL_PART_THUMB : CTL_SCROLL_PART_TRACK;
    }

    void Measure(const FrameMeasureMsg& measure) const {
        const FrameSize arrow = GetArrow();
        // A spinner only has the two arrows. A scroll bar takes the available length.
        if (m_isHorizontal)
            *measure.size = {m_isSpinner ? 2 * arrow.width : measure.width, arrow.height};
        else
            *measure.size = {arrow.width, m_isSpinner ? 2 * arrow.height : measure.height};
    }

    void Draw(const FrameContentMsg& content) {
        // Takes over the size being drawn, so that the slices below and later pointer offsets
        // refer to the same bar.
        m_size = {content.width, content.height};
        if (!(content.layers & 1u << PART_LAYER))
            return;
        const Track track = GetTrack();
        const f32 thumbStart = GetThumbStart(track);
        const auto drawPart = [this](s32 part, f32 start, f32 end) {
            FrameDrawPart(m_frame, part, m_pressed == part, GetSlice(start, end), PART_LAYER, 0);
        };
        if (!m_isSpinner)
            drawPart(CTL_SCROLL_PART_TRACK, track.start, track.end);
        drawPart(CTL_SCROLL_PART_BACK, 0, track.start);
        drawPart(CTL_SCROLL_PART_FORWARD, track.end, m_isHorizontal ? m_size.width : m_size.height);
        // With only one possible position there is nothing to scroll, so the thumb is left out.
        if (!m_isSpinner && m_range.maximum > m_range.minimum)
            drawPart(CTL_SCROLL_PART_THUMB, thumbStart, thumbStart + THUMB_LENGTH);
    }

    void SetPosition(s32 position) {
        position = ClampToRange(position, m_range);
        if (position == m_position)
            return;
        m_position = position;
        FrameInvalidateLayers(m_frame, 1u << PART_LAYER);
    }

    void OnPress(FramePoint point) {
        m_pointer = point;
        m_isInside = true;
        m_pressed = FindPart(point);
        // Only Drag uses this. A press at offset 100 on a thumb that starts at 92 gives a grip of
        // 8, which then stays constant for the whole drag.
        m_grip = GetOffset(point) - GetThumbStart(GetTrack());
        FrameInvalidate(m_frame);
        // The thumb reports movement through Drag, so it needs neither the timer nor a first
        // notification.
        if (m_pressed == CTL_SCROLL_PART_THUMB)
            return;
        FrameSetTimer(m_frame, REPEAT_TIMER, FIRST_REPEAT);
        // Remembered before the parent is told, because the parent may move the thumb in response,
        // and on the track that can change what GetNotification returns.
        m_notification = GetNotification();
        FrameNotifyParent(m_frame, m_notification);
    }

    void OnRelease() {
        m_pressed = 0;
        FrameKillTimer(m_frame, REPEAT_TIMER);
        FrameInvalidate(m_frame);
    }

    // Repeats the notification while the pointer stays on the pressed part. On the track, this ends when the thumb
    // reaches or passes the pointer.
    void Repeat() {
        if (!m_pressed)
            return;
        // Sets the timer again even if nothing is sent this time, so that repeating resumes when
        // the pointer comes back to the part. After the first 0.4 seconds, this gives about 20
        // notifications per second.
        FrameSetTimer(m_frame, REPEAT_TIMER, NEXT_REPEAT);
        // On the track, a thumb that has jumped past the pointer turns the direction around.
        // Comparing with the first notification stops the repeating there; otherwise the thumb
        // would swing back and forth around the pointer.
        if (m_isInside && FindPart(m_pointer) == m_pressed && GetNotification() == m_notification)
            FrameNotifyParent(m_frame, m_notification);
    }

    // Meant for a pressed arrow or track: any part other than the track and the back arrow yields
    // the forward notification. On the track, the side of the thumb on which the pointer lies
    // decides.
    u32 GetNotification() const {
        if (m_pressed != CTL_SCROLL_PART_TRACK)
            return m_pressed == CTL_SCROLL_PART_BACK ? CTL_SCROLL_NOTIFY_BACK : CTL_SCROLL_NOTIFY_FORWARD;
        return GetOffset(m_pointer) < GetThumbStart(GetTrack()) ? CTL_SCROLL_NOTIFY_PAGE_BACK
                                                                : CTL_SCROLL_NOTIFY_PAGE_FORWARD;
    }

    // Sends a notification for each notch. Smooth wheels report fractions of a notch, which are added up.
    void OnWheel(s32 delta) {
        constexpr s32 notch = 120;
        const s32 total = m_wheelRemainder + delta;
        // Division and remainder both round towards zero, so the two directions behave alike. A
        // remainder of 80 and a delta of 100 make 180: one notch is sent and 60 is kept. For -180
        // it is one notch the other way, and -60 is kept.
        m_wheelRemainder = total % notch;
        for (s32 notches = std::abs(total / notch); notches > 0 && FrameIsValid(m_frame); --notches)
            FrameNotifyParent(m_frame, total > 0 ? CTL_SCROLL_NOTIFY_BACK : CTL_SCROLL_NOTIFY_FORWARD);
    }

    void Drag() {
        const Track track = GetTrack();
        // Undoes the steps of GetThumbStart. With a track start of 16, a travel of 152 and a grip
        // of 8, a pointer at 110 gives offset 86, which is position 57 in a range from 0 to 100.
        const f32 offset = GetOffset(m_pointer) - m_grip - track.start;
        const s32 position = OffsetToPosition(offset, m_range, GetThumbTravel(track));
        // Many pointer positions map to the same position, and the parent only hears of real
        // changes.
        if (position == m_position)
            return;
        // Set before the notification, so that a parent that asks with CTL_SCROLL_GET_POS gets the
        // new position.
        SetPosition(position);
        FrameNotifyParent(m_frame, CTL_SCROLL_NOTIFY_DRAG, position);
    }

    HFrame     m_frame;
    bool       m_isHorizontal;
    bool       m_isSpinner;
    CtlRange   m_range;
    s32        m_position = 0;
    s32        m_pressed = 0;    // a part, 0: none
    u32        m_notification = 0;              // sent when the mouse button was pressed
    s32        m_wheelRemainder = 0;            // less than a notch, from previous events
    bool       m_isInside = false;              // the pointer is on the bar, while a button is held
    f32        m_grip = 0;                      // where the thumb is held, from its start
    FramePoint m_pointer;
    FrameSize  m_size;
};

// A thumb on a track without arrows, wheel or timer. While the button is held, each change is sent
// as CTL_SLIDER_NOTIFY_MOVE, and the release sends CTL_SLIDER_NOTIFY_DONE with the final position,
// even if it hasn't changed.
class CtlSlider {
public:
    explicit CtlSlider(const FrameMsg& msg) : m_frame(msg.frame), m_isVertical(msg.style & CTL_SLIDER_VERTICAL) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_ENABLE:
        case FRAME_MSG_MOUSE_OVER: FrameInvalidate(m_frame); break;
        case FRAME_MSG_CLIENT_SIZE: m_size = a.Ref<FrameClientSizeMsg>().Size(); break;
        case FRAME_MSG_MEASURE: {
            const CtlSliderMetrics metrics = GetMetrics();
            const auto& measure = a.Ref<FrameMeasureMsg>();
            *measure.size = m_isVertical ? FrameSize{metrics.thumbWidth, measure.height}
                                         : FrameSize{measure.width, metrics.thumbHeight};
            return 0;
        }
        case FRAME_MSG_CONTENT_BUILT: Draw(a.Ref<FrameContentMsg>()); break;
        case FRAME_MSG_MOUSE_DOWN:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                OnPress(a.Ref<FrameMouseMsg>());
            break;
        case FRAME_MSG_MOUSE_MOVE:
            if (m_isHeld)
                Drag(a.Ref<FrameMouseMsg>());
            break;
        case FRAME_MSG_MOUSE_UP:
            // Ignores a release whose press didn't start on the slider.
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft && m_isHeld) {
                m_isHeld = false;
                FrameNotifyParent(m_frame, CTL_SLIDER_NOTIFY_DONE, m_position);
            }
            break;
        case CTL_SLIDER_SET_RANGE: m_range = a.Ref<CtlRange>(); SetPosition(m_position); return 0;
        case CTL_SLIDER_SET_POS: SetPosition(a.S32()); return 0;
        case CTL_SLIDER_GET_POS: return CtlAnswer(b, m_position);
        case CTL_SLIDER_QUERY_METRICS: return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    // Asks the frame's procedures each time, so a skin can replace the defaults. Measuring, hit
    // testing and drawing all use this and therefore agree.
    CtlSliderMetrics GetMetrics() const {
        CtlSliderMetrics metrics{16, 32, 32};
        FrameSendMessage(m_frame, CTL_SLIDER_QUERY_METRICS, &metrics);
        return metrics;
    }
    // The travel is shorter than the slider by the length of the thumb, so the thumb stays within
    // the slider at both ends.
    f32 GetThumbTravel() const {
        const CtlSliderMetrics metrics = GetMetrics();
        return std::max(m_isVertical ? m_size.height - metrics.thumbHeight : m_size.width - metrics.thumbWidth, 0.0f);
    }
    // Offsets on a vertical slider run down from the top, against the y axis, so its minimum is at
    // the top.
    f32 GetOffset(const FrameMouseMsg& mouse) const { return m_isVertical ? m_size.height - mouse.y : mouse.x; }

    // The track runs along the middle of the slider.
    FrameRect GetTrackRect(f32 thickness) const {
        const f32 middle = (m_isVertical ? m_size.width : m_size.height) / 2;
        const f32 low = middle - thickness / 2, high = middle + thickness / 2;
        return m_isVertical ? FrameRect{low, 0, high, m_size.height} : FrameRect{0, low, m_size.width, high};
    }

    // The thumb's offset starts at the left or top end of the track.
    FrameRect GetThumbRect(FrameSize thumb) const {
        const f32 offset = PositionToOffset(m_position, m_range, GetThumbTravel());
        FramePoint corner{offset, m_size.height / 2 - thumb.height / 2};
        // The offset leads to the thumb's upper edge, while a rectangle starts at the lower one.
        // On a slider 200 high, a thumb 32 high at offset 0 has its corner at y = 168.
        if (m_isVertical)
            corner = {m_size.width / 2 - thumb.width / 2, m_size.height - offset - thumb.height};
        return {corner.x, corner.y, corner.x + thumb.width, corner.y + thumb.height};
    }

    void Draw(const FrameContentMsg& content) {
        m_size = {content.width, content.height};
        if (!(content.layers & 1u << PART_LAYER))
            return;
        const CtlSliderMetrics metrics = GetMetrics();
        const FrameRect thumb = GetThumbRect({metrics.thumbWidth, metrics.thumbHeight});
        FrameDrawPart(m_frame, CTL_SLIDER_PART_TRACK, 0, GetTrackRect(metrics.track), PART_LAYER, 0);
        FrameDrawPart(m_frame, CTL_SLIDER_PART_THUMB, m_isHeld, thumb, PART_LAYER, 0);
    }

    // Redraws even if the position is the same, as CTL_SLIDER_SET_RANGE relies on it: position 5
    // is in the middle of 0 to 10, but at a quarter of 0 to 20.
    void SetPosition(s32 position) {
        m_position = ClampToRange(position, m_range);
        FrameInvalidateLayers(m_frame, 1u << PART_LAYER);
    }

    // A click next to the thumb moves the thumb there.
    void OnPress(const FrameMouseMsg& mouse) {
        const CtlSliderMetrics metrics = GetMetrics();
        const f32 length = m_isVertical ? metrics.thumbHeight : metrics.thumbWidth;
        m_isHeld = true;
        m_grip = GetOffset(mouse) - PositionToOffset(m_position, m_range, GetThumbTravel());
        // A press outside the thumb acts as if its middle were held. With a thumb of 16 at offset
        // 40, a press at 100 gives a grip of 60, which becomes 8, and Drag moves the thumb towards
        // 92. A press at 45 keeps its grip of 5.
        if (m_grip < 0 || m_grip >= length)
            m_grip = length / 2;
        Drag(mouse);
    }

    void Drag(const FrameMouseMsg& mouse) {
        // Unlike in the scroll bar, the travel starts at offset 0, so there is no track start to
        // subtract.
        const s32 position = OffsetToPosition(GetOffset(mouse) - m_grip, m_range, GetThumbTravel());
        if (position == m_position)
            return;
        SetPosition(position);
        FrameNotifyParent(m_frame, CTL_SLIDER_NOTIFY_MOVE, position);
    }

    HFrame    m_frame;
    bool      m_isVertical;
    bool      m_isHeld = false;
    CtlRange  m_range;
    s32       m_position = 0;
    f32       m_grip = 0;                       // where the thumb is held, from its start
    FrameSize m_size;
};

} // namespace

intptr_t CtlScrollProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlScroll>::Proc(msg, a, b); }
intptr_t CtlSliderProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlSlider>::Proc(msg, a, b); }
