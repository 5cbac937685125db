#include "Engine/Controls/CtlScroll.h"

#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 PART_LAYER = 4;
constexpr u32 REPEAT_TIMER = 0x43746C01;
constexpr f32 FIRST_REPEAT = 0.4f, NEXT_REPEAT = 0.05f;

s32 Clamp(s32 position, const CtlRange& range) {
    return std::clamp(position, range.minimum, std::max(range.minimum, range.maximum));
}

// Where a position lies on a way of that length, and back.
f32 ToWay(s32 position, const CtlRange& range, f32 length) {
    const f32 span = f32(range.maximum) - f32(range.minimum);
    return span > 0 ? (f32(position) - f32(range.minimum)) / span * length : 0;
}
s32 FromWay(f32 way, const CtlRange& range, f32 length) {
    const f32 span = f32(range.maximum) - f32(range.minimum);
    return length > 0 ? Clamp(range.minimum + s32(std::lround(std::clamp(way / length, 0.0f, 1.0f) * span)), range)
                      : range.minimum;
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
                Press(a.Ref<FrameMouseMsg>().Point());
            break;
        case FRAME_MSG_MOUSE_MOVE:
            m_pointer = a.Ref<FrameMouseMsg>().Point();
            m_isInside = a.Ref<FrameMouseMsg>().inside;
            if (m_pressed == CTL_SCROLL_PART_THUMB)
                Drag();
            break;
        case FRAME_MSG_MOUSE_UP:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                Release();
            break;
        case FRAME_MSG_MOUSE_WHEEL: OnWheel(s32(a.Ref<FrameMouseMsg>().button)); return 0;
        case FRAME_MSG_TIMER:
            if (a.Ref<FrameTimerMsg>().id == REPEAT_TIMER)
                Repeat();
            break;
        case CTL_SCROLL_QUERY_ARROW: return 0;
        case CTL_SCROLL_GET_PRESSED: return CtlAnswer(b, m_pressed);
        case CTL_SCROLL_GET_POS: return CtlAnswer(b, m_position);
        case CTL_SCROLL_GET_RANGE: b.Ref<CtlRange>() = m_range; return 0;
        case CTL_SCROLL_SET_POS: SetPosition(a.S32()); return 0;
        case CTL_SCROLL_SET_RANGE:
            m_range = a.Ref<CtlRange>();
            SetPosition(m_position);
            FrameInvalidate(m_frame);
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    static constexpr f32 THUMB = 16;            // along the track

    FrameSize GetArrow() const {
        FrameSize arrow{16, 16};
        FrameSendMessage(m_frame, CTL_SCROLL_QUERY_ARROW, &arrow);
        return arrow;
    }

    // From the start, which is the left or the top end.
    f32 Along(FramePoint point) const { return m_isHorizontal ? point.x : m_size.height - point.y; }
    FrameRect Slice(f32 from, f32 to) const {
        return m_isHorizontal ? FrameRect{from, 0, to, m_size.height}
                              : FrameRect{0, m_size.height - to, m_size.width, m_size.height - from};
    }
    struct Way { f32 from, to; };               // of the thumb's near edge
    Way GetTrack() const {
        const f32 length = m_isHorizontal ? m_size.width : m_size.height;
        const f32 arrow = std::min(m_isHorizontal ? GetArrow().width : GetArrow().height, length / 2);
        return {arrow, length - arrow};
    }
    f32 ThumbWay(Way track) const { return std::max(track.to - track.from - THUMB, 0.0f); }
    f32 ThumbStart(Way track) const { return track.from + ToWay(m_position, m_range, ThumbWay(track)); }

    s32 FindPart(FramePoint point) const {
        const Way track = GetTrack();
        const f32 at = Along(point);
        const f32 thumb = ThumbStart(track);
        if (at < track.from || (m_isSpinner && at < (track.from + track.to) / 2))
            return CTL_SCROLL_PART_BACK;
        if (at >= track.to || m_isSpinner)
            return CTL_SCROLL_PART_FORWARD;
        return at >= thumb && at < thumb + THUMB ? CTL_SCROLL_PART_THUMB : CTL_SCROLL_PART_TRACK;
    }

    void Measure(const FrameMeasureMsg& measure) const {
        const FrameSize arrow = GetArrow();
        const f32 length = m_isSpinner ? 2 * (m_isHorizontal ? arrow.width : arrow.height) : 0;
        *measure.size = m_isHorizontal ? FrameSize{length ? length : measure.width, arrow.height}
                                       : FrameSize{arrow.width, length ? length : measure.height};
    }

    void Draw(const FrameContentMsg& content) {
        m_size = {content.width, content.height};
        if (!(content.layers & 1u << PART_LAYER))
            return;
        const Way track = GetTrack();
        const f32 thumb = ThumbStart(track);
        const auto DrawPart = [this](s32 part, f32 from, f32 to) {
            FrameDrawPart(m_frame, part, m_pressed == part, Slice(from, to), PART_LAYER, 0);
        };
        if (!m_isSpinner)
            DrawPart(CTL_SCROLL_PART_TRACK, track.from, track.to);
        DrawPart(CTL_SCROLL_PART_BACK, 0, track.from);
        DrawPart(CTL_SCROLL_PART_FORWARD, track.to, m_isHorizontal ? m_size.width : m_size.height);
        if (!m_isSpinner && m_range.maximum > m_range.minimum)
            DrawPart(CTL_SCROLL_PART_THUMB, thumb, thumb + THUMB);
    }

    void SetPosition(s32 position) {
        position = Clamp(position, m_range);
        if (position == m_position)
            return;
        m_position = position;
        FrameInvalidateLayers(m_frame, 1u << PART_LAYER);
    }

    void Press(FramePoint point) {
        m_pointer = point;
        m_isInside = true;
        m_pressed = FindPart(point);
        m_grip = Along(point) - ThumbStart(GetTrack());
        FrameInvalidate(m_frame);
        if (m_pressed == CTL_SCROLL_PART_THUMB)
            return;
        FrameSetTimer(m_frame, REPEAT_TIMER, FIRST_REPEAT);
        m_step = FindStep();
        FrameNotifyParent(m_frame, m_step);
    }

    void Release() {
        m_pressed = 0;
        FrameKillTimer(m_frame, REPEAT_TIMER);
        FrameInvalidate(m_frame);
    }

    // Pages until the thumb has come to the pointer. It may have been carried past it.
    void Repeat() {
        if (!m_pressed)
            return;
        FrameSetTimer(m_frame, REPEAT_TIMER, NEXT_REPEAT);
        if (m_isInside && FindPart(m_pointer) == m_pressed && FindStep() == m_step)
            FrameNotifyParent(m_frame, m_step);
    }

    u32 FindStep() const {
        if (m_pressed != CTL_SCROLL_PART_TRACK)
            return m_pressed == CTL_SCROLL_PART_BACK ? CTL_SCROLL_NOTIFY_BACK : CTL_SCROLL_NOTIFY_FORWARD;
        return Along(m_pointer) < ThumbStart(GetTrack()) ? CTL_SCROLL_NOTIFY_PAGE_BACK
                                                         : CTL_SCROLL_NOTIFY_PAGE_FORWARD;
    }

    // A step for each notch, which a smooth wheel sends in small parts.
    void OnWheel(s32 delta) {
        constexpr s32 notch = 120;
        const s32 turned = m_wheel + delta;
        m_wheel = turned % notch;
        for (s32 steps = std::abs(turned / notch); steps > 0 && FrameIsValid(m_frame); --steps)
            FrameNotifyParent(m_frame, turned > 0 ? CTL_SCROLL_NOTIFY_BACK : CTL_SCROLL_NOTIFY_FORWARD);
    }

    void Drag() {
        const Way track = GetTrack();
        const s32 position = FromWay(Along(m_pointer) - m_grip - track.from, m_range, ThumbWay(track));
        if (position == m_position)
            return;
        SetPosition(position);
        FrameNotifyParent(m_frame, CTL_SCROLL_NOTIFY_DRAG, position);
    }

    HFrame     m_frame;
    bool       m_isHorizontal;
    bool       m_isSpinner;
    CtlRange   m_range;
    s32        m_position = 0;
    s32        m_pressed = 0;
    u32        m_step = 0;                      // what the press notified
    s32        m_wheel = 0;                     // the part of a notch that has come
    bool       m_isInside = false;              // the pointer, while a button is held
    f32        m_grip = 0;                      // of a dragged thumb, from its near edge
    FramePoint m_pointer;
    FrameSize  m_size;
};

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
                Press(a.Ref<FrameMouseMsg>());
            break;
        case FRAME_MSG_MOUSE_MOVE:
            if (m_isHeld)
                Drag(a.Ref<FrameMouseMsg>());
            break;
        case FRAME_MSG_MOUSE_UP:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft && std::exchange(m_isHeld, false))
                FrameNotifyParent(m_frame, CTL_SLIDER_NOTIFY_DONE, m_position);
            break;
        case CTL_SLIDER_SET_RANGE: m_range = a.Ref<CtlRange>(); SetPosition(m_position); return 0;
        case CTL_SLIDER_SET_POS: SetPosition(a.S32()); return 0;
        case CTL_SLIDER_GET_POS: return CtlAnswer(b, m_position);
        case CTL_SLIDER_QUERY_METRICS: return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    CtlSliderMetrics GetMetrics() const {
        CtlSliderMetrics metrics{16, 32, 32};
        FrameSendMessage(m_frame, CTL_SLIDER_QUERY_METRICS, &metrics);
        return metrics;
    }
    f32 GetWay() const {
        const CtlSliderMetrics metrics = GetMetrics();
        return std::max(m_isVertical ? m_size.height - metrics.thumbHeight : m_size.width - metrics.thumbWidth, 0.0f);
    }
    f32 Along(const FrameMouseMsg& mouse) const { return m_isVertical ? m_size.height - mouse.y : mouse.x; }

    void Draw(const FrameContentMsg& content) {
        m_size = {content.width, content.height};
        if (!(content.layers & 1u << PART_LAYER))
            return;
        const CtlSliderMetrics metrics = GetMetrics();
        const f32 start = ToWay(m_position, m_range, GetWay());
        const f32 middle = (m_isVertical ? m_size.width : m_size.height) / 2;
        const f32 half = metrics.track / 2;
        const FrameRect track = m_isVertical ? FrameRect{middle - half, 0, middle + half, m_size.height}
                                             : FrameRect{0, middle - half, m_size.width, middle + half};
        const FramePoint corner =
            m_isVertical ? FramePoint{middle - metrics.thumbWidth / 2, m_size.height - start - metrics.thumbHeight}
                         : FramePoint{start, middle - metrics.thumbHeight / 2};
        FrameDrawPart(m_frame, CTL_SLIDER_PART_TRACK, 0, track, PART_LAYER, 0);
        FrameDrawPart(m_frame, CTL_SLIDER_PART_THUMB, m_isHeld,
                      {corner.x, corner.y, corner.x + metrics.thumbWidth, corner.y + metrics.thumbHeight}, PART_LAYER,
                      0);
    }

    void SetPosition(s32 position) {
        m_position = Clamp(position, m_range);
        FrameInvalidateLayers(m_frame, 1u << PART_LAYER);
    }

    // A press beside the thumb brings it there.
    void Press(const FrameMouseMsg& mouse) {
        const CtlSliderMetrics metrics = GetMetrics();
        const f32 length = m_isVertical ? metrics.thumbHeight : metrics.thumbWidth;
        m_isHeld = true;
        m_grip = Along(mouse) - ToWay(m_position, m_range, GetWay());
        if (m_grip < 0 || m_grip >= length)
            m_grip = length / 2;
        Drag(mouse);
    }

    void Drag(const FrameMouseMsg& mouse) {
        const s32 position = FromWay(Along(mouse) - m_grip, m_range, GetWay());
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
    f32       m_grip = 0;
    FrameSize m_size;
};

} // namespace

intptr_t CtlScrollProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlScroll>::Proc(msg, a, b); }
intptr_t CtlSliderProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlSlider>::Proc(msg, a, b); }
