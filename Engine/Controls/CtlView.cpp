#include "Engine/Controls/CtlView.h"

#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <cmath>

namespace {

enum : u32 { VERT, HORZ };
enum : u32 { CHILD_CLIP, CHILD_VERT_BAR, CHILD_HORZ_BAR, CHILD_EXTRA };
enum : u32 {                                    // sent by the clip frame
    VIEW_WHEEL = 0x7FFFFFF0,                    // a: the wheel's delta
    VIEW_CONTENT_CHANGED = 0x7FFFFFF1,
};

// The frame between the view and its content. It clips the content at the edges, handles the mouse wheel while the
// pointer is over the content, and passes on the content's notifications.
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
        m_axes[VERT].canScroll = m_isChat || msg.style & CTL_VIEW_VERTICAL;
        m_axes[HORZ].canScroll = msg.style & CTL_VIEW_HORIZONTAL;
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
        case FRAME_MSG_CHILD_NOTIFY: OnBarNotify(a.Ref<FrameNotify>()); return 0;
        case VIEW_WHEEL: return OnWheel(a.S32());
        case VIEW_CONTENT_CHANGED: UpdateLayout(); return 0;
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
            UpdateLayout();
            return 0;
        case CTL_VIEW_IS_ACTIVE: return CtlAnswer(b, m_isActive);
        case CTL_VIEW_QUERY_BAR: return 0;
        }
        const bool isForContent = msg.message >= FRAME_MSG_USER && msg.message < VIEW_WHEEL;
        if (isForContent && m_content) {
            // When the text changes, scroll back to the start.
            if (msg.message == CTL_TEXT_ML_SET && IsNewText(a.Ptr<char16_t>()))
                m_axes[VERT].position = m_axes[HORZ].position = 0;
            return FrameSendMessage(m_content, msg.message, a, b);
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    struct Axis {
        bool   canScroll = false;
        bool   hasBar = false;
        HFrame bar = 0;
        f32    contentSize = 0, pageSize = 0;
        s32    position = 0;
        s32 GetMaxPosition() const { return std::max(s32(std::ceil(contentSize - pageSize - 0.1f)), 0); }
    };

    static CtlViewScroll GetScroll(const Axis& axis) {
        const s32 pageSize = s32(axis.pageSize);
        return {axis.position, 0, axis.GetMaxPosition() + pageSize - 1, pageSize};
    }

    void UpdateLayout() { CtlUpdateLayout(m_frame); }

    // Returns true if the content is a text control and `encoded` differs from its current text.
    bool IsNewText(const char16_t* encoded) const {
        if (!FrameHasProc(m_content, CtlTextMlProc))
            return false;
        const auto* shown = reinterpret_cast<const char16_t*>(FrameSendMessage(m_content, CTL_TEXT_ML_GET_ENCODED));
        return std::u16string_view(shown ? shown : u"") != (encoded ? encoded : u"");
    }

    HFrame CreateContent(const CtlContent& content) {
        if (m_content)
            FrameDestroy(std::exchange(m_content, 0));
        m_axes[VERT].position = m_axes[HORZ].position = 0;
        m_content = FrameCreate(m_clip, content.style, 0, content.procedure, content.param);
        UpdateLayout();
        return m_content;
    }

    HFrame CreateExtra(const CtlContent& extra) {
        if (m_extra)
            FrameDestroy(std::exchange(m_extra, 0));
        m_extra = FrameCreate(m_frame, extra.style, CHILD_EXTRA, extra.procedure, extra.param);
        UpdateLayout();
        return m_extra;
    }

    // Creates the scroll bar when it is first needed, since the skin can't provide its procedure before the view
    // exists.
    HFrame GetBar(u32 axis) {
        if (!m_axes[axis].bar) {
            FrameProc procedure = CtlScrollProc;
            FrameSendMessage(m_frame, CTL_VIEW_QUERY_BAR, &procedure);
            const u32 style = FRAME_STYLE_HIDDEN | (axis == HORZ ? u32(CTL_SCROLL_HORIZONTAL) : 0);
            m_axes[axis].bar = FrameCreate(m_frame, style, CHILD_VERT_BAR + axis, procedure);
        }
        return m_axes[axis].bar;
    }

    // Places the extra frame at the top of the view. Returns its height, or 0 if it isn't shown.
    f32 PlaceExtra(FrameSize size) {
        if (!m_extra || !FrameIsShown(m_extra))
            return 0;
        const f32 height = std::min(FrameGetDesiredSize(m_extra, {size.width, 0}).height, size.height);
        FrameSetRect(m_extra, {0, size.height - height}, {size.width, height});
        return height;
    }

    // Divides the view between the content, the extra frame above it, and the scroll bars. A chat has its vertical bar
    // at the left, in a margin that is there even without the bar, so that the text doesn't move when the bar appears.
    void Layout(FrameSize size) {
        if (!m_content)
            return;
        constexpr f32 chatMargin = 12;
        FrameRect available{m_isChat ? chatMargin : 0, 0, size.width, size.height};
        available.top -= PlaceExtra(size);
        m_axes[VERT].hasBar = m_axes[HORZ].hasBar = false;
        // A bar takes space from the content, which may then need the other bar, too.
        bool hasAddedBar;
        do {
            MeasureContent(available.Size());
            hasAddedBar = AddBarIfNeeded(VERT, available) || AddBarIfNeeded(HORZ, available);
        } while (hasAddedBar);
        FrameSetRect(m_clip, available.Corner(), available.Size());
        PlaceBar(VERT, m_isChat ? FrameRect{0, available.bottom, chatMargin, available.top}
                                : FrameRect{available.right, available.bottom, size.width, available.top});
        PlaceBar(HORZ, {available.left, 0, available.right, available.bottom});
        PlaceContent();
        if (m_followed)
            FrameRegisterMessage(m_frame, FRAME_MSG_DRAW);
        FrameNotifyParent(m_frame, CTL_VIEW_NOTIFY_CONTENT);
    }

    void MeasureContent(FrameSize view) {
        const bool canScrollHorz = m_axes[HORZ].canScroll, canScrollVert = m_axes[VERT].canScroll;
        FrameSize desired;
        if (canScrollHorz || canScrollVert)
            desired = FrameGetDesiredSize(m_content, {canScrollHorz ? 0 : view.width, canScrollVert ? 0 : view.height});
        m_axes[HORZ].pageSize = view.width;
        m_axes[HORZ].contentSize = canScrollHorz ? std::max(desired.width, view.width) : view.width;
        m_axes[VERT].pageSize = view.height;
        m_axes[VERT].contentSize = canScrollVert ? std::max(desired.height, view.height) : view.height;
    }

    // Adds the scroll bar of this axis if the content needs one and has none yet. Returns true if it was added. This
    // reduces `available`, except for the vertical bar of a chat, whose margin is already reserved.
    bool AddBarIfNeeded(u32 axis, FrameRect& available) {
        if (!m_isActive || m_axes[axis].hasBar || m_axes[axis].GetMaxPosition() == 0)
            return false;
        m_axes[axis].hasBar = true;
        const FrameSize bar = FrameGetDesiredSize(GetBar(axis), available.Size());
        if (axis == HORZ)
            available.bottom = std::min(available.bottom + bar.height, available.top);
        else if (!m_isChat)
            available.right = std::max(available.right - bar.width, available.left);
        return true;
    }

    void PlaceBar(u32 axis, const FrameRect& rect) {
        if (!m_axes[axis].bar)
            return;
        FrameShow(m_axes[axis].bar, m_axes[axis].hasBar);
        FrameSetRect(m_axes[axis].bar, rect.Corner(), rect.Size());
    }

    // Moves the content to the scroll position of each axis, and updates the bars.
    void PlaceContent() {
        for (Axis& axis : m_axes) {
            axis.position = std::clamp(axis.position, 0, axis.GetMaxPosition());
            if (!axis.bar)
                continue;
            const CtlRange range{0, axis.GetMaxPosition()};
            FrameSendMessage(axis.bar, CTL_SCROLL_SET_RANGE, &range);
            FrameSendMessage(axis.bar, CTL_SCROLL_SET_POS, axis.position);
        }
        // y points up. At the scroll position 0, the top of the content is at the top of the page.
        const Axis &vert = m_axes[VERT], &horz = m_axes[HORZ];
        FrameSetRect(m_content, {-f32(horz.position), vert.pageSize - vert.contentSize + f32(vert.position)},
                     {horz.contentSize, vert.contentSize});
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
        m_axes[axis].position = s32(std::clamp<s64>(position, 0, m_axes[axis].GetMaxPosition()));
        if (m_content)
            PlaceContent();
    }

    void ScrollBy(u32 axis, f32 distance) { ScrollTo(axis, m_axes[axis].position + s32(std::round(distance))); }

    // Returns how far to scroll so that an item is visible, or fills the page if it is larger than the page. `start` is
    // the item's distance from the start of the page, which is the left or upper edge of the view.
    static f32 GetDistanceToShow(f32 start, f32 size, f32 pageSize) {
        const f32 toStart = start;                      // then the item begins where the page begins
        const f32 toEnd = start + size - pageSize;      // then the item ends where the page ends
        const f32 minDistance = std::min(toStart, toEnd), maxDistance = std::max(toStart, toEnd);
        if (minDistance > 0)
            return minDistance;                         // the item is further on
        if (maxDistance < 0)
            return maxDistance;                         // the item is further back
        return 0;
    }

    // Scrolls as little as needed to show `m_followed`, the frame that has to stay visible. Called when the view is
    // drawn, because the frame has its final position by then.
    void ShowFollowed() {
        FrameUnregisterMessage(m_frame, FRAME_MSG_DRAW);
        if (!FrameIsValid(m_followed) || !FrameContains(m_clip, m_followed))
            return;
        for (HFrame frame = m_followed; frame != m_clip; frame = FrameGetParent(frame)) {
            if (!FrameIsShown(frame))
                return;
        }
        const FrameGeometry item = FrameGetGeometry(m_followed);
        const Vec2 corner = FrameMapPoint(FrameGetParent(m_followed), item.position, m_clip);
        const f32 distanceFromTop = m_axes[VERT].pageSize - corner.y - item.size.height;
        ScrollBy(VERT, GetDistanceToShow(distanceFromTop, item.size.height, m_axes[VERT].pageSize));
        ScrollBy(HORZ, GetDistanceToShow(corner.x, item.size.width, m_axes[HORZ].pageSize));
    }

    f32 GetLineHeight() const { return FrameGetFontHeight(m_frame) + 2; }
    s32 GetStep() const {
        constexpr s32 minUnits = 8;
        return m_step < minUnits ? s32(f32(m_step) * GetLineHeight()) : m_step;
    }

    void OnBarNotify(const FrameNotify& notify) {
        const bool isBar = notify.childId == CHILD_VERT_BAR || notify.childId == CHILD_HORZ_BAR;
        if (!isBar || notify.code < FRAME_NOTIFY_USER || !m_isActive)
            return;
        const u32 axis = notify.childId == CHILD_VERT_BAR ? VERT : HORZ;
        const s32 pageStep = std::max(s32(m_axes[axis].pageSize - GetLineHeight()), 1);
        const s64 position = m_axes[axis].position;
        m_followed = 0;
        switch (notify.code) {
        case CTL_SCROLL_NOTIFY_FORWARD: ScrollTo(axis, position + GetStep()); break;
        case CTL_SCROLL_NOTIFY_BACK: ScrollTo(axis, position - GetStep()); break;
        case CTL_SCROLL_NOTIFY_PAGE_FORWARD: ScrollTo(axis, position + pageStep); break;
        case CTL_SCROLL_NOTIFY_PAGE_BACK: ScrollTo(axis, position - pageStep); break;
        case CTL_SCROLL_NOTIFY_DRAG: ScrollTo(axis, notify.a.S32()); break;
        }
    }

    // `delta` is 120 for each notch of the wheel.
    intptr_t OnWheel(s32 delta) {
        constexpr s32 notch = 120;
        const u32 axis = m_axes[VERT].canScroll ? VERT : HORZ;
        if (!m_isActive)
            return 0;
        // Smooth wheels report fractions of a notch, so the remainder is kept for the next event.
        const s64 distance120ths = s64(delta) * GetStep() + m_wheelRemainder;
        m_wheelRemainder = s32(distance120ths % notch);
        m_followed = 0;
        ScrollTo(axis, m_axes[axis].position - distance120ths / notch);
        return 0;
    }

    HFrame m_frame;
    HFrame m_clip = 0, m_content = 0, m_extra = 0, m_followed = 0;
    Axis   m_axes[2];
    bool   m_isChat;
    bool   m_isActive = true;
    s32    m_step = 3;                          // below 8: lines of text, otherwise units
    s32    m_wheelRemainder = 0;                // less than a unit, in 120ths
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
CtlViewScroll CtlViewGetVertScroll(HFrame view) { return GetScroll(view, VERT); }
CtlViewScroll CtlViewGetHorzScroll(HFrame view) { return GetScroll(view, HORZ); }
void CtlViewSetVertScrollPos(HFrame view, s32 position) { FrameSendMessage(view, CTL_VIEW_SET_VERT_POS, position); }
void CtlViewSetHorzScrollPos(HFrame view, s32 position) { FrameSendMessage(view, CTL_VIEW_SET_HORZ_POS, position); }
void CtlViewFollow(HFrame item) {
    HFrame view = item;
    while (view && !FrameHasProc(view, CtlViewProc))
        view = FrameGetParent(view);
    if (view)
        FrameSendMessage(view, CTL_VIEW_FOLLOW, item);
}
