#include "Engine/Controls/CtlPage.h"

#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlInstance.h"

#include <algorithm>

namespace {

constexpr u32 AREA = ~1u;                       // child id; the tabs have their keys as ids
constexpr u32 PAGE_DESTROYED = 80;              // sent by the area; a: key

// The parent of all pages, of which it shows one.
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
            const CtlPageNotify pageNotify{notify.childId, notify.code, notify.a};
            return FrameNotifyParent(pages, CTL_PAGE_NOTIFY_PAGE, &pageNotify);
        }
        if (notify.code == FRAME_NOTIFY_SIZE)
            FrameUpdateSize(pages);
        if (notify.code == FRAME_NOTIFY_DESTROYING && !FrameIsDestroying(msg.frame))
            FrameSendMessage(pages, PAGE_DESTROYED, notify.childId);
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
                UpdateLayout();
            else if (notify.code == CTL_BTN_NOTIFY_CHECKED && FindPage(notify.childId))
                Select(notify.childId);
            break;
        }
        case CTL_PAGE_ADD: return CtlAnswer(b, Add(a.Ref<CtlPageEntry>()));
        case CTL_PAGE_DISABLE:
        case CTL_PAGE_ENABLE: FrameEnable(GetPage(a.U32()).tab, msg.message == CTL_PAGE_ENABLE); return 0;
        case CTL_PAGE_GET_CURRENT: return CtlAnswer(b, m_current);
        case CTL_PAGE_GET: {
            const Page* page = FindPage(a.U32());
            return CtlAnswer(b, page ? page->frame : 0);
        }
        case CTL_PAGE_GET_KEY: return CtlAnswer(b, FrameGetChildId(a.U32()));
        case CTL_PAGE_IS_ENABLED: return CtlAnswer(b, FrameIsEnabled(GetPage(a.U32()).tab));
        case CTL_PAGE_SELECT: Select(a.U32()); return 0;
        case CTL_PAGE_QUERY_PROCS: return 0;
        case PAGE_DESTROYED: OnPageDestroyed(a.U32()); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    struct Page {
        u32    key;
        HFrame tab;
        HFrame frame;                           // of the page; 0: only a tab
    };

    const Page* FindPage(u32 key) const {
        const auto page = std::ranges::find(m_pages, key, &Page::key);
        return page == m_pages.end() ? nullptr : &*page;
    }
    const Page& GetPage(u32 key) const {
        const Page* page = FindPage(key);
        ASSERT(page);
        return *page;
    }

    void UpdateLayout() { CtlUpdateLayout(m_frame); }

    HFrame Add(const CtlPageEntry& entry) {
        ASSERT(!FindPage(entry.key));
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
        // Find the entry again, because the page's procedure may have added other pages.
        std::ranges::find(m_pages, entry.key, &Page::key)->frame = page;
        UpdateLayout();
        return page;
    }

    // Disables the tab of a page that has destroyed itself.
    void OnPageDestroyed(u32 key) {
        const auto page = std::ranges::find(m_pages, key, &Page::key);
        if (page == m_pages.end())
            return;
        page->frame = 0;
        FrameEnable(page->tab, false);
    }

    void Select(u32 key) {
        const Page selected = GetPage(key);
        if (key == m_current)
            return;
        const Page previous = GetPage(m_current);
        m_current = key;
        FrameSendMessage(selected.tab, CTL_BTN_SET_CHECKED, 1);
        if (previous.frame)
            FrameShow(previous.frame, false);
        if (selected.frame)
            FrameShow(selected.frame, true);
        FrameNotifyParent(m_frame, CTL_PAGE_NOTIFY_CHANGED, key);
    }

    bool HasTabs() const { return !m_hidesSingleTab || m_pages.size() > 1; }

    // Places the tabs next to each other from the top left, in as many rows as they need. Returns the size of the tab
    // area.
    FrameSize ArrangeTabs(FrameSize available, bool isMeasuring) const {
        FrameSize tabArea;
        for (const Page& page : m_pages)
            tabArea.height = std::max(tabArea.height, FrameGetDesiredSize(page.tab, {0, 0}).height);
        const f32 rowHeight = tabArea.height;
        constexpr f32 tolerance = 0.5f;
        f32 left = 0;
        for (const Page& page : m_pages) {
            const f32 width = FrameGetDesiredSize(page.tab, {0, 0}).width;
            if (left > 0 && left + width > available.width + tolerance) {
                left = 0;
                tabArea.height += rowHeight;
            }
            if (!isMeasuring) {
                FrameShow(page.tab, HasTabs());
                FrameSetRect(page.tab, {left, available.height - tabArea.height}, {width, rowHeight});
            }
            left += width;
            tabArea.width = std::max(tabArea.width, left);
        }
        return HasTabs() ? tabArea : FrameSize{};
    }

    void Layout(FrameSize size) {
        if (m_area)
            FrameSetRect(m_area, {0, 0}, {size.width, std::max(size.height - ArrangeTabs(size, false).height, 0.f)});
    }

    FrameSize Measure(FrameSize available) const {
        const FrameSize tabArea = ArrangeTabs(available, true);
        const FrameSize pageArea = m_area ? FrameGetDesiredSize(m_area, available) : FrameSize{};
        return {std::max(tabArea.width, pageArea.width), tabArea.height + pageArea.height};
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
