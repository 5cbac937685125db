#include "Engine/Controls/CtlPage.h"

#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlInstance.h"

#include <algorithm>

namespace {

constexpr u32 AREA = ~1u;                       // child id; those of the tabs are their keys
constexpr u32 PAGE_GONE = 80;                   // from the area; a: key

// Holds the pages, of which one is shown.
intptr_t AreaProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        CtlForEachChild(msg.frame, [&measure](HFrame page) {
            const FrameSize size = FrameGetDesiredSize(page, measure.Available());
            *measure.size = {std::max(measure.size->width, size.width), std::max(measure.size->height, size.height)};
        });
        return 0;
    }
    case FRAME_MSG_CHILD_NOTIFY: {
        const auto& notify = a.Ref<FrameNotify>();
        const HFrame pages = FrameGetParent(msg.frame);
        if (notify.code >= FRAME_NOTIFY_USER) {
            const CtlPageNotify forward{notify.childId, notify.code, notify.a};
            return FrameNotifyParent(pages, CTL_PAGE_NOTIFY_PAGE, &forward);
        }
        if (notify.code == FRAME_NOTIFY_SIZE)
            FrameUpdateSize(pages);
        if (notify.code == FRAME_NOTIFY_DESTROYING && !FrameIsDestroying(msg.frame))
            FrameSendMessage(pages, PAGE_GONE, notify.childId);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

class CtlPage {
public:
    explicit CtlPage(const FrameMsg& msg)
        : m_frame(msg.frame), m_hidesSingleTab(msg.style & CTL_PAGE_HIDE_SINGLE_TAB) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CLIENT_SIZE: Layout(a.Ref<FrameClientSizeMsg>().Size()); break;
        case FRAME_MSG_MEASURE:
            *a.Ref<FrameMeasureMsg>().size = Measure(a.Ref<FrameMeasureMsg>().Available());
            return 0;
        case FRAME_MSG_CHILD_NOTIFY: {
            const auto& notify = a.Ref<FrameNotify>();
            if (notify.code == FRAME_NOTIFY_SIZE)
                Changed();
            else if (notify.code == CTL_BTN_NOTIFY_CHECKED && Find(notify.childId))
                Select(notify.childId);
            break;
        }
        case CTL_PAGE_ADD: return CtlAnswer(b, Add(a.Ref<CtlPageEntry>()));
        case CTL_PAGE_DISABLE:
        case CTL_PAGE_ENABLE: FrameEnable(Get(a.U32()).tab, msg.message == CTL_PAGE_ENABLE); return 0;
        case CTL_PAGE_GET_CURRENT: return CtlAnswer(b, m_current);
        case CTL_PAGE_GET: return CtlAnswer(b, Find(a.U32()) ? Find(a.U32())->page : 0);
        case CTL_PAGE_GET_KEY: return CtlAnswer(b, FrameGetChildId(a.U32()));
        case CTL_PAGE_IS_ENABLED: return CtlAnswer(b, FrameIsEnabled(Get(a.U32()).tab));
        case CTL_PAGE_SELECT: Select(a.U32()); return 0;
        case CTL_PAGE_QUERY_PROCS: return 0;
        case PAGE_GONE: Forget(a.U32()); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    struct Page {
        u32    key;
        HFrame tab;
        HFrame page;                            // 0: only a tab
    };

    const Page* Find(u32 key) const {
        const auto page = std::ranges::find(m_pages, key, &Page::key);
        return page == m_pages.end() ? nullptr : &*page;
    }
    const Page& Get(u32 key) const {
        const Page* page = Find(key);
        ASSERT(page);
        return *page;
    }

    void Changed() { CtlContentChanged(m_frame); }

    HFrame Add(const CtlPageEntry& entry) {
        ASSERT(!Find(entry.key));
        CtlPageProcs procs{nullptr, nullptr};
        FrameSendMessage(m_frame, CTL_PAGE_QUERY_PROCS, &procs);
        if (!m_area) {
            m_area = FrameCreate(m_frame, 0, AREA, AreaProc);
            if (procs.area)
                FrameAddProc(m_area, procs.area);
        }
        const bool isFirst = m_pages.empty();
        const u32 tabStyle = CTL_BTN_RADIO | CTL_BTN_BACKGROUND | (isFirst ? u32(CTL_BTN_CHECKED) : 0) |
                             (entry.procedure ? 0 : u32(FRAME_STYLE_DISABLED));
        const HFrame tab = FrameCreate(m_frame, tabStyle, entry.key, CtlBtnProc, entry.label);
        if (procs.tab)
            FrameAddProc(tab, procs.tab);
        m_pages.push_back({entry.key, tab, 0});
        if (isFirst)
            m_current = entry.key;
        HFrame page = 0;
        if (entry.procedure)
            page = FrameCreate(m_area, entry.style | FRAME_STYLE_FILL | (isFirst ? 0 : u32(FRAME_STYLE_HIDDEN)),
                               entry.key, entry.procedure, entry.param);
        std::ranges::find(m_pages, entry.key, &Page::key)->page = page;
        Changed();
        return page;
    }

    // A page that destroys itself leaves a tab that can't be chosen.
    void Forget(u32 key) {
        const auto page = std::ranges::find(m_pages, key, &Page::key);
        if (page == m_pages.end())
            return;
        page->page = 0;
        FrameEnable(page->tab, false);
    }

    void Select(u32 key) {
        const Page page = Get(key);
        if (key == m_current)
            return;
        const HFrame old = Get(std::exchange(m_current, key)).page;
        FrameSendMessage(page.tab, CTL_BTN_SET_CHECKED, 1);
        if (old)
            FrameShow(old, false);
        if (page.page)
            FrameShow(page.page, true);
        FrameNotifyParent(m_frame, CTL_PAGE_NOTIFY_CHANGED, key);
    }

    bool HasStrip() const { return !m_hidesSingleTab || m_pages.size() > 1; }

    // The tabs side by side from the top left, in as many rows as they need. Gives the room that they take.
    FrameSize ArrangeStrip(FrameSize room, bool onlyMeasures) const {
        FrameSize strip;
        for (const Page& page : m_pages)
            strip.height = std::max(strip.height, FrameGetDesiredSize(page.tab, {0, 0}).height);
        const f32 rowHeight = strip.height;
        f32 left = 0;
        for (const Page& page : m_pages) {
            const f32 width = FrameGetDesiredSize(page.tab, {0, 0}).width;
            if (left > 0 && left + width > room.width + 0.5f) {
                left = 0;
                strip.height += rowHeight;
            }
            if (!onlyMeasures) {
                FrameShow(page.tab, HasStrip());
                FrameSetRect(page.tab, {left, room.height - strip.height}, {width, rowHeight});
            }
            left += width;
            strip.width = std::max(strip.width, left);
        }
        return HasStrip() ? strip : FrameSize{};
    }

    void Layout(FrameSize size) {
        if (m_area)
            FrameSetRect(m_area, {0, 0}, {size.width, std::max(size.height - ArrangeStrip(size, false).height, 0.f)});
    }

    FrameSize Measure(FrameSize available) const {
        const FrameSize strip = ArrangeStrip(available, true);
        const FrameSize area = m_area ? FrameGetDesiredSize(m_area, available) : FrameSize{};
        return {std::max(strip.width, area.width), strip.height + area.height};
    }

    HFrame            m_frame;
    HFrame            m_area = 0;
    bool              m_hidesSingleTab;
    u32               m_current = 0;
    std::vector<Page> m_pages;
};

} // namespace

intptr_t CtlPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlPage>::Proc(msg, a, b); }

HFrame CtlPageAdd(HFrame pages, const char16_t* label, u32 style, u32 key, FrameProc procedure, FrameArg param) {
    const CtlPageEntry entry{label, style, key, procedure, param};
    return HFrame(FrameSendMessage(pages, CTL_PAGE_ADD, &entry));
}
