#include "Engine/Controls/CtlPage.h"

#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlInstance.h"

#include <algorithm>

namespace {

constexpr u32 AREA = ~1u;                       // child id; the tabs have their keys as ids
constexpr u32 PAGE_DESTROYED = 80;              // sent by the area; a: key

// The parent of all pages. Only one of them is shown at a time.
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

    // Creates the button that selects a page. If the page has no procedure, it is only a disabled tab.
    HFrame CreateTab(const CtlPageEntry& entry, FrameProc skin, bool isSelected) {
        u32 style = CTL_BTN_RADIO | CTL_BTN_BACKGROUND;
        if (isSelected)
            style |= CTL_BTN_CHECKED;
        if (!entry.procedure)
            style |= FRAME_STYLE_DISABLED;
        const HFrame tab = FrameCreate(m_frame, style, entry.key, CtlBtnProc, entry.label);
        if (skin)
            FrameAddProc(tab, skin);
        return tab;
    }

    // Adds a page and its tab. The first page is selected; the others are hidden.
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
        const HFrame tab = CreateTab(entry, procs.tab, isFirst);
        m_pages.push_back({entry.key, tab, 0});
        if (isFirst)
            m_current = entry.key;
        HFrame page = 0;
        if (entry.procedure) {
            const u32 visibility = isFirst ? 0 : u32(FRAME_STYLE_HIDDEN);
            page = FrameCreate(m_area, entry.style | FRAME_STYLE_FILL | visibility, entry.key, entry.procedure,
                               entry.param);
        }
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

    struct TabPlace {
        FramePoint corner;                      // the lower left one, from the control's top left, so y is negative
        f32        width;
    };
    struct TabArea {
        std::vector<TabPlace> tabs;             // in the order of m_pages
        f32       rowHeight = 0;
        FrameSize size;
    };

    // Arranges the tabs next to each other from the top left, in as many rows as they need. Their positions are
    // relative to the top left corner of the control. y points up, so the y of a tab is negative.
    TabArea ArrangeTabs(f32 availableWidth) const {
        TabArea area;
        for (const Page& page : m_pages)
            area.rowHeight = std::max(area.rowHeight, FrameGetDesiredSize(page.tab, {0, 0}).height);
        area.size.height = area.rowHeight;
        constexpr f32 tolerance = 0.5f;
        f32 left = 0;
        for (const Page& page : m_pages) {
            const f32 width = FrameGetDesiredSize(page.tab, {0, 0}).width;
            const bool isRowFull = left > 0 && left + width > availableWidth + tolerance;
            if (isRowFull) {
                left = 0;
                area.size.height += area.rowHeight;
            }
            area.tabs.push_back({{left, -area.size.height}, width});
            left += width;
            area.size.width = std::max(area.size.width, left);
        }
        return area;
    }

    // Places the tabs at the top and the pages below them.
    void Layout(FrameSize size) {
        if (!m_area)
            return;
        const TabArea tabArea = ArrangeTabs(size.width);
        for (size_t i = 0; i < tabArea.tabs.size(); ++i) {
            const auto& [corner, width] = tabArea.tabs[i];
            FrameShow(m_pages[i].tab, HasTabs());
            FrameSetRect(m_pages[i].tab, {corner.x, size.height + corner.y}, {width, tabArea.rowHeight});
        }
        const f32 tabHeight = HasTabs() ? tabArea.size.height : 0;
        FrameSetRect(m_area, {0, 0}, {size.width, std::max(size.height - tabHeight, 0.f)});
    }

    FrameSize Measure(FrameSize available) const {
        const FrameSize tabs = HasTabs() ? ArrangeTabs(available.width).size : FrameSize{};
        const FrameSize pageArea = m_area ? FrameGetDesiredSize(m_area, available) : FrameSize{};
        return {std::max(tabs.width, pageArea.width), tabs.height + pageArea.height};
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
