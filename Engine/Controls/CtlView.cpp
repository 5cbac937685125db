#include "Engine/Controls/CtlView.h"

#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <cmath>

namespace {

enum : u32 { CHILD_CLIP, CHILD_VERT_BAR, CHILD_HORZ_BAR, CHILD_EXTRA };
enum : u32 {                                    // from the frame that holds the content
    VIEW_WHEEL = 0x7FFFFFF0,                    // a: the wheel's delta
    VIEW_CONTENT_CHANGED = 0x7FFFFFF1,
};

// Between the view and its content: cuts the content at the edge, hears the wheel over it, and passes on what it says.
intptr_t ClipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameSetContentOffset(msg.frame, {0, 0});
        FrameSetMouseFlags(msg.frame, FRAME_MOUSE_WHEEL, ~0u);
        break;
    case FRAME_MSG_MOUSE_WHEEL:
        return FrameSendMessage(FrameGetParent(msg.frame), VIEW_WHEEL, a.Ref<FrameMouseMsg>().button);
    case FRAME_MSG_CHILD_NOTIFY: {
        const auto& notify = a.Ref<FrameNotify>();
        const HFrame view = FrameGetParent(msg.frame);
        if (notify.code >= FRAME_NOTIFY_USER)
            return FrameNotifyParent(view, notify.code, notify.a, notify.b);
        if (notify.code == FRAME_NOTIFY_SIZE)
            FrameSendMessage(view, VIEW_CONTENT_CHANGED);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

class CtlView {
public:
    explicit CtlView(const FrameMsg& msg)
        : m_frame(msg.frame), m_isChat((msg.style & CTL_VIEW_CHAT) && (msg.style & CTL_VIEW_BAR_AT_LEFT)) {
        m_axes[VERT].isScrolling = m_isChat || msg.style & CTL_VIEW_VERTICAL;
        m_axes[HORZ].isScrolling = msg.style & CTL_VIEW_HORIZONTAL;
    }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            m_clip = FrameCreate(m_frame, 0, CHILD_CLIP, ClipProc);
            if (const auto* content = a.Ref<FrameArg>().Ptr<CtlContent>())
                CreateContent(*content);
            break;
        case FRAME_MSG_FOCUS:
            if (a && m_content)
                FrameSetFocus(m_content);
            break;
        case FRAME_MSG_CLIENT_SIZE: Layout(a.Ref<FrameClientSizeMsg>().Size()); break;
        case FRAME_MSG_MEASURE:
            *a.Ref<FrameMeasureMsg>().size = Measure(a.Ref<FrameMeasureMsg>().Available());
            return 0;
        case FRAME_MSG_CHILD_NOTIFY: OnBar(a.Ref<FrameNotify>()); return 0;
        case VIEW_WHEEL: return OnWheel(a.S32());
        case VIEW_CONTENT_CHANGED: Changed(); return 0;
        case CTL_VIEW_GET_EXTRA: return CtlAnswer(b, m_extra);
        case CTL_VIEW_CREATE_EXTRA: return CtlAnswer(b, CreateExtra(a.Ref<CtlContent>()));
        case CTL_VIEW_CREATE_CONTENT: return CtlAnswer(b, CreateContent(a.Ref<CtlContent>()));
        case CTL_VIEW_SET_STEP: m_step = a.S32(); return 0;
        case CTL_VIEW_GET_CONTENT: return CtlAnswer(b, m_content);
        case CTL_VIEW_GET_SCROLL: b.Ref<CtlViewScroll>() = GetScroll(m_axes[a.U32()]); return 0;
        case FRAME_MSG_DRAW: ShowFollowed(); break;
        case CTL_VIEW_FOLLOW:
            m_followed = a.U32();
            FrameRegisterMessage(m_frame, FRAME_MSG_DRAW);
            return 0;
        case CTL_VIEW_SET_VERT_POS:
        case CTL_VIEW_SET_HORZ_POS:
            m_followed = 0;
            ScrollTo(msg.message == CTL_VIEW_SET_VERT_POS ? VERT : HORZ, a.S32());
            return 0;
        case CTL_VIEW_SET_ACTIVE:
            m_isActive = bool(a);
            FrameSetMouseFlags(m_clip, m_isActive ? u32(FRAME_MOUSE_WHEEL) : 0, FRAME_MOUSE_WHEEL);
            Changed();
            return 0;
        case CTL_VIEW_IS_ACTIVE: return CtlAnswer(b, m_isActive);
        case CTL_VIEW_QUERY_BAR: return 0;
        }
        if (msg.message >= FRAME_MSG_USER && msg.message < VIEW_WHEEL && m_content) {
            if (msg.message == CTL_TEXT_ML_SET && IsAnotherText(a.Ptr<char16_t>()))
                m_axes[VERT].position = m_axes[HORZ].position = 0;
            return FrameSendMessage(m_content, msg.message, a, b);
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    enum { VERT, HORZ };
    struct Axis {
        bool   isScrolling = false;
        bool   hasBar = false;
        HFrame bar = 0;
        f32    content = 0, page = 0;
        s32    position = 0;
        s32 Last() const { return std::max(s32(std::ceil(content - page - 0.1f)), 0); }
    };

    static CtlViewScroll GetScroll(const Axis& axis) {
        const s32 page = s32(axis.page);
        return {axis.position, 0, axis.Last() + page - 1, page};
    }

    void Changed() { CtlContentChanged(m_frame); }

    // It is read from its beginning.
    bool IsAnotherText(const char16_t* coded) const {
        if (!FrameHasProc(m_content, CtlTextMlProc))
            return false;
        const auto* shown = reinterpret_cast<const char16_t*>(FrameSendMessage(m_content, CTL_TEXT_ML_GET_CODED));
        return std::u16string_view(shown ? shown : u"") != (coded ? coded : u"");
    }

    HFrame CreateContent(const CtlContent& content) {
        if (m_content)
            FrameDestroy(std::exchange(m_content, 0));
        m_axes[VERT].position = m_axes[HORZ].position = 0;
        m_content = FrameCreate(m_clip, content.style, 0, content.procedure, content.param);
        Changed();
        return m_content;
    }

    HFrame CreateExtra(const CtlContent& extra) {
        if (m_extra)
            FrameDestroy(std::exchange(m_extra, 0));
        m_extra = FrameCreate(m_frame, extra.style, CHILD_EXTRA, extra.procedure, extra.param);
        Changed();
        return m_extra;
    }

    // The skin's bars can only be asked for once it is there.
    HFrame GetBar(u32 axis) {
        if (!m_axes[axis].bar) {
            FrameProc procedure = CtlScrollProc;
            FrameSendMessage(m_frame, CTL_VIEW_QUERY_BAR, &procedure);
            const u32 style = FRAME_STYLE_HIDDEN | (axis == HORZ ? u32(CTL_SCROLL_HORIZONTAL) : 0);
            m_axes[axis].bar = FrameCreate(m_frame, style, CHILD_VERT_BAR + axis, procedure);
        }
        return m_axes[axis].bar;
    }

    void Layout(FrameSize size) {
        if (!m_content)
            return;
        constexpr f32 chatMargin = 12;
        FrameRect room{m_isChat ? chatMargin : 0, 0, size.width, size.height};
        if (m_extra && FrameIsShown(m_extra)) {
            const f32 height = std::min(FrameGetDesiredSize(m_extra, {size.width, 0}).height, room.top);
            room.top -= height;
            FrameSetRect(m_extra, {0, room.top}, {size.width, height});
        }
        m_axes[VERT].hasBar = m_axes[HORZ].hasBar = false;
        do
            MeasureContent(room.Size());
        while (TakeBar(VERT, room) || TakeBar(HORZ, room));
        FrameSetRect(m_clip, room.Corner(), room.Size());
        PlaceBar(VERT, m_isChat ? FrameRect{0, room.bottom, chatMargin, room.top}
                                : FrameRect{room.right, room.bottom, size.width, room.top});
        PlaceBar(HORZ, {room.left, 0, room.right, room.bottom});
        PlaceContent();
        if (m_followed)
            FrameRegisterMessage(m_frame, FRAME_MSG_DRAW);
        FrameNotifyParent(m_frame, CTL_VIEW_NOTIFY_CONTENT);
    }

    void MeasureContent(FrameSize view) {
        const bool isWide = m_axes[HORZ].isScrolling, isHigh = m_axes[VERT].isScrolling;
        FrameSize wanted;
        if (isWide || isHigh)
            wanted = FrameGetDesiredSize(m_content, {isWide ? 0 : view.width, isHigh ? 0 : view.height});
        m_axes[HORZ].page = view.width;
        m_axes[HORZ].content = isWide ? std::max(wanted.width, view.width) : view.width;
        m_axes[VERT].page = view.height;
        m_axes[VERT].content = isHigh ? std::max(wanted.height, view.height) : view.height;
    }

    // A bar takes room from the other axis, which may need one because of it. False when nothing changes.
    bool TakeBar(u32 axis, FrameRect& room) {
        if (!m_isActive || m_axes[axis].hasBar || m_axes[axis].Last() == 0)
            return false;
        m_axes[axis].hasBar = true;
        const FrameSize bar = FrameGetDesiredSize(GetBar(axis), room.Size());
        if (axis == HORZ)
            room.bottom = std::min(room.bottom + bar.height, room.top);
        else if (!m_isChat)
            room.right = std::max(room.right - bar.width, room.left);
        return true;
    }

    void PlaceBar(u32 axis, const FrameRect& rect) {
        if (!m_axes[axis].bar)
            return;
        FrameShow(m_axes[axis].bar, m_axes[axis].hasBar);
        FrameSetRect(m_axes[axis].bar, rect.Corner(), rect.Size());
    }

    void PlaceContent() {
        for (Axis& axis : m_axes) {
            axis.position = std::clamp(axis.position, 0, axis.Last());
            if (!axis.bar)
                continue;
            const CtlRange range{0, axis.Last()};
            FrameSendMessage(axis.bar, CTL_SCROLL_SET_RANGE, &range);
            FrameSendMessage(axis.bar, CTL_SCROLL_SET_POS, axis.position);
        }
        const Axis &vert = m_axes[VERT], &horz = m_axes[HORZ];
        FrameSetRect(m_content, {-f32(horz.position), vert.page - vert.content + f32(vert.position)},
                     {horz.content, vert.content});
    }

    FrameSize Measure(FrameSize available) const {
        FrameSize size = m_content ? FrameGetDesiredSize(m_content, available) : FrameSize{};
        if (m_extra && FrameIsShown(m_extra)) {
            const FrameSize extra = FrameGetDesiredSize(m_extra, available);
            size = {std::max(size.width, extra.width), size.height + extra.height};
        }
        return size;
    }

    void ScrollTo(u32 axis, s64 position) {
        m_axes[axis].position = s32(std::clamp<s64>(position, 0, m_axes[axis].Last()));
        if (m_content)
            PlaceContent();
    }

    // By then it has its place. The view scrolls as little as it takes.
    void ShowFollowed() {
        FrameUnregisterMessage(m_frame, FRAME_MSG_DRAW);
        if (!FrameIsValid(m_followed) || !FrameContains(m_clip, m_followed))
            return;
        for (HFrame at = m_followed; at != m_clip; at = FrameGetParent(at))
            if (!FrameIsShown(at))
                return;
        const FrameGeometry item = FrameGetGeometry(m_followed);
        const Vec2 corner = FrameMapPoint(FrameGetParent(m_followed), item.position, m_clip);
        const f32 starts[] = {m_axes[VERT].page - corner.y - item.size.height, corner.x};
        const f32 sizes[] = {item.size.height, item.size.width};
        for (u32 axis : {VERT, HORZ}) {
            const f32 start = starts[axis], end = start + sizes[axis] - m_axes[axis].page;
            const f32 way = std::clamp(0.0f, std::min(start, end), std::max(start, end));
            ScrollTo(axis, m_axes[axis].position + s32(std::round(way)));
        }
    }

    f32 LineHeight() const { return FrameGetFontHeight(m_frame) + 2; }
    s32 GetStep() const {
        constexpr s32 firstInUnits = 8;
        return m_step < firstInUnits ? s32(f32(m_step) * LineHeight()) : m_step;
    }

    void OnBar(const FrameNotify& notify) {
        const u32 axis = notify.childId - CHILD_VERT_BAR;
        if (axis > HORZ || notify.code < FRAME_NOTIFY_USER || !m_isActive)
            return;
        const s32 page = std::max(s32(m_axes[axis].page - LineHeight()), 1);
        const s64 position = m_axes[axis].position;
        m_followed = 0;
        switch (notify.code) {
        case CTL_SCROLL_NOTIFY_FORWARD: ScrollTo(axis, position + GetStep()); break;
        case CTL_SCROLL_NOTIFY_BACK: ScrollTo(axis, position - GetStep()); break;
        case CTL_SCROLL_NOTIFY_PAGE_FORWARD: ScrollTo(axis, position + page); break;
        case CTL_SCROLL_NOTIFY_PAGE_BACK: ScrollTo(axis, position - page); break;
        case CTL_SCROLL_NOTIFY_DRAG: ScrollTo(axis, notify.a.S32()); break;
        }
    }

    intptr_t OnWheel(s32 delta) {
        constexpr s32 notch = 120;
        const u32 axis = m_axes[VERT].isScrolling ? VERT : HORZ;
        if (!m_isActive)
            return 0;
        const s64 way = s64(delta) * GetStep() + m_wheel;       // a smooth wheel sends small parts of a notch
        m_wheel = s32(way % notch);
        m_followed = 0;
        ScrollTo(axis, m_axes[axis].position - way / notch);
        return 0;
    }

    HFrame m_frame;
    HFrame m_clip = 0, m_content = 0, m_extra = 0, m_followed = 0;
    Axis   m_axes[2];
    bool   m_isChat;
    bool   m_isActive = true;
    s32    m_step = 3;
    s32    m_wheel = 0;                         // less than a unit, in 120ths
};

CtlViewScroll GetScroll(HFrame view, u32 axis) {
    CtlViewScroll scroll;
    FrameSendMessage(view, CTL_VIEW_GET_SCROLL, axis, &scroll);
    return scroll;
}

} // namespace

intptr_t CtlViewProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlView>::Proc(msg, a, b); }

HFrame CtlViewCreateContent(HFrame view, u32 style, FrameProc procedure, FrameArg param) {
    const CtlContent content{style, procedure, param};
    return HFrame(FrameSendMessage(view, CTL_VIEW_CREATE_CONTENT, &content));
}
HFrame CtlViewCreateExtra(HFrame view, u32 style, FrameProc procedure, FrameArg param) {
    const CtlContent content{style, procedure, param};
    return HFrame(FrameSendMessage(view, CTL_VIEW_CREATE_EXTRA, &content));
}
CtlViewScroll CtlViewGetVertScroll(HFrame view) { return GetScroll(view, 0); }
CtlViewScroll CtlViewGetHorzScroll(HFrame view) { return GetScroll(view, 1); }
void CtlViewSetVertScrollPos(HFrame view, s32 position) { FrameSendMessage(view, CTL_VIEW_SET_VERT_POS, position); }
void CtlViewSetHorzScrollPos(HFrame view, s32 position) { FrameSendMessage(view, CTL_VIEW_SET_HORZ_POS, position); }
void CtlViewFollow(HFrame item) {
    HFrame view = item;
    while (view && !FrameHasProc(view, CtlViewProc))
        view = FrameGetParent(view);
    if (view)
        FrameSendMessage(view, CTL_VIEW_FOLLOW, item);
}
