/*
 * Lets the player browse one category and see the details of an entry. When a category is shown,
 * CCatalog has the list rebuilt, looks for a preferred entry and announces it with
 * STORE_MSG_ENTRY_SELECTED. A click on a tile sends the same message, and the tiles, the list and
 * the panels each react to it on their own. The cart decides through IsListed which entries
 * appear, so the list is rebuilt when prices or the account change. All movement happens in the
 * tick of CCatalog, which places the list and both panels anew.
 */
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/MsCliEvent.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtlHelpers.h"

// The list of a category's entries, and next to it two panels for details. When another entry is selected, the panels
// swap.

namespace {

// The sort key of each entry. The list shows the entries with lower keys first.
constexpr u8 LIST_ORDER[STORE_ITEMS] = {
    2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 0,  10, 99, 99, 99, 99, 99,
    99, 99, 38, 39, 40, 41, 2,  3,  4,  5,  6,  7,  50, 50, 50, 50, 50, 50, 48, 49, 50, 51, 52, 53, 54,
    55, 56, 57, 58, 59, 60, 29, 50, 20, 21, 22, 11, 61, 1,  2,  3,  4,  1,  30, 31, 0,  36, 37, 0,  45,
    46, 0,  32, 33, 0,  40, 41, 42, 0,  43, 44, 0,  23, 24, 25, 38, 39, 0,  47, 48, 0,  34, 35, 0,  0,
};
// When a category opens, the first of these entries that is listed is selected.
constexpr u8 PREFERRED_GAMES[] = {17, 66, 14, 65, 7, 8, 9, 10, 11, 12, 64, 31, 32, 33, 34, 35, 36,
                                  0, 1, 2, 3, 4, 5, 67, 63};
// FindPreferredEntry doesn't compare categories. An entry of the other category would be selected
// here without being in the list.
constexpr u8 PREFERRED_EXTRAS[] = {90, 91, 92, 87, 88, 89, 83, 86, 84, 80, 85, 81, 82, 76, 74, 75, 79, 77, 78, 73, 71,
                                   72, 70, 68, 69, 61, 58, 59, 60, 62, 56, 49, 54, 55, 37, 38, 39, 40, 41, 42, 19};
// Real categories are 0 and 1, so this value differs from both.
constexpr u32 NO_CATEGORY = STORE_CATEGORY_COUNT;

// The cover and the name of an entry. Create parameter: the entry. The style decides between a row
// of the list and an upright tile, and with it the size of the cover.
class CTile : public CStorePage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CTile::OnSelected>(STORE_MSG_ENTRY_SELECTED)}; }

    void OnCreate(FrameArg param) override {
        m_entry = param.U32();
        HFrame cover = AddImage(CHILD_COVER, StoreGetCover(m_entry, GetCoverHeight()));
        FrameAddProc(cover, StoreHoverFrameProc);
        FrameSetMouseFlags(cover, FRAME_MOUSE_HOVER, 0);
        const u32 nameStyle = IsUpright() ? UI_STYLE_CENTRED_LINE : 0;
        AddLabel(CHILD_NAME, ConstStoreGetItem(m_entry).name, UI_FONT_EMPHASIS, nameStyle);
        if (!IsUpright())
            AddSeparator(CHILD_SEPARATOR);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (m_isSelected && UiIsBuilding(content, 0))
            StoreDrawHighlight(frame, content.client, 0);
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        // Opening a category can rebuild the list and this tile with it, so the entry for the
        // second message is kept in a local variable.
        const u32 entry = m_entry;
        StoreClickSound();
        // The order matters. Showing another category selects its preferred entry, so the clicked
        // entry has to be announced afterwards to be the one that stays selected.
        NotifyWindows(STORE_MSG_OPEN_CATEGORY, ConstStoreGetItem(entry).category);
        NotifyWindows(STORE_MSG_ENTRY_SELECTED, entry);
    }
    // Upright tiles aren't in the list, so they don't show the selection.
    void OnSelected(u32 selectedEntry) {
        if (IsUpright())
            return;
        m_isSelected = selectedEntry == m_entry;
        UiStyleText(Child(CHILD_NAME), UI_FONT_EMPHASIS, m_isSelected ? UI_COLOR_SELECTED : UI_COLOR_TEXT);
        // The highlight is drawn in OnContentBuilt, so the content must be built again.
        FrameInvalidate(frame);
    }

private:
    enum : u32 { CHILD_COVER, CHILD_NAME, CHILD_SEPARATOR };
    u32  m_entry = 0;
    bool m_isSelected = false;

    bool IsUpright() const { return FrameTestStyle(frame, STORE_TILE_UPRIGHT); }
    // The heights of upright tiles are the largest at which both rows of the start page fit into 768 pixels.
    f32 GetCoverHeight() const {
        constexpr f32 largeUpright = 168, upright = 120, inList = 128;
        if (FrameTestStyle(frame, STORE_TILE_LARGE))
            return largeUpright;
        return IsUpright() ? upright : inList;
    }

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_TOP | MARGINS_BOTTOM, STORE_GAP);
        if (IsUpright())
            ArrangeUpright(placer);
        else
            ArrangeRow(placer);
    }
    // The name is below the cover. All tiles have the same width.
    void ArrangeUpright(UiPlacer& placer) {
        constexpr f32 tileWidth = 144;
        placer.Place(Child(CHILD_COVER), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_TOP, STORE_GAP / 2);
        placer.Place(Child(CHILD_NAME), UiPlacer::STACK_WIDE);
        // Replaces the width that the placer has added up, so that a long name doesn't make the
        // tile wider.
        placer.totalSize.width = tileWidth;
    }
    // The name is on the right of the cover. The cover determines the height, even if the name has more lines.
    void ArrangeRow(UiPlacer& placer) {
        constexpr f32 coverColumnWidth = 140;
        placer.Place(Child(CHILD_SEPARATOR), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
        // Up to here the height consists of the gaps and the separator. The cover's height is
        // added to it at the end, which discards whatever the name has contributed.
        const f32 heightWithoutCover = placer.totalSize.height;
        const FrameSize cover = placer.Place(Child(CHILD_COVER), UiPlacer::ROW);
        // Names begin at the same position in all rows: a cover that is 100 wide is followed by a
        // gap of 40.
        placer.AddGap(MARGINS_LEFT, coverColumnWidth - cover.width);
        placer.Place(Child(CHILD_NAME), UiPlacer::ROW);
        placer.totalSize.height = heightWithoutCover + cover.height;
    }
};

// The scrolling list with the category's title. It remembers the selection, because its tiles are
// created anew with each rebuild.
class CList : public CStorePage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CList::OnSelected>(STORE_MSG_ENTRY_SELECTED),
            On<&CList::RebuildList>(STORE_MSG_ENTRIES_REFRESHED, UI_MSG_ACCOUNT_CAMPAIGNS, STORE_MSG_TERMS_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        AddLabel(CHILD_TITLE, TextIdNone, UI_FONT_HEADING);
        AddSeparator(CHILD_SEPARATOR);
        m_list = AddList(CHILD_VIEW);
    }
    void ShowCategory(u32 category) {
        constexpr u32 textFirstTitle = 32943;
        m_category = category;
        // The titles must have consecutive ids in the order of the categories: 32943 for category
        // 0 and 32944 for category 1.
        CtlTextSetText(Child(CHILD_TITLE), TextEncodeId(textFirstTitle + m_category));
        RebuildList();
        // Must follow RebuildList, which restores the scroll position of the previous category.
        CtlViewSetVertScrollPos(Child(CHILD_VIEW), 0);
    }
    // Lists the entries that are available now, and keeps the scroll position and the selection.
    void RebuildList() {
        // Messages can ask for a rebuild before any category has been shown.
        if (m_category == NO_CATEGORY)
            return;
        // Read before the list is cleared, since an empty list has nothing to scroll.
        const s32 position = CtlViewGetVertScroll(Child(CHILD_VIEW)).position;
        FrameSendMessage(m_list, CTL_FRAME_LIST_CLEAR);
        const auto categoryEntries = ConstStoreGetCategoryRun(m_category);
        std::vector<u32> entries(categoryEntries.begin(), categoryEntries.end());
        // The sort is stable, so entries with equal keys, such as the many with 50, keep the order
        // of the catalogue.
        std::ranges::stable_sort(entries, {}, [](u32 entry) { return LIST_ORDER[entry]; });
        // The entry is also the item's key, by which OnSelected finds it. A new tile has missed
        // the last selection message, so it is sent to each tile directly.
        for (u32 entry : entries)
            if (StoreGetCart().IsListed(entry))
                FrameSendMessage(CtlFrameListAddItem(m_list, SIZES, entry, StoreEntryTileProc, entry),
                                 STORE_MSG_ENTRY_SELECTED, m_selected);
        CtlViewSetVertScrollPos(Child(CHILD_VIEW), position);
    }
    void OnSelected(u32 entry) {
        // Kept for the next RebuildList. The tiles that exist now get the message themselves.
        m_selected = entry;
        CtlViewFollow(CtlFrameListGetItem(m_list, m_selected));
    }

private:
    enum : u32 { CHILD_VIEW, CHILD_TITLE, CHILD_SEPARATOR };
    HFrame m_list = 0;
    u32 m_category = NO_CATEGORY, m_selected = STORE_NO_ENTRY;

    void Arrange(UiPlacer& placer) override {
        // The copy becomes the row of the title. The title is measured first, so that the original
        // placer can begin below it.
        UiPlacer titleRow = placer;
        placer.AddGap(MARGINS_TOP, FrameGetDesiredSize(Child(CHILD_TITLE), placer.remaining.Size()).height);
        titleRow.remaining.bottom = placer.remaining.top;
        titleRow.Place(Child(CHILD_TITLE), UiPlacer::ROW);
        titleRow.AddGap(MARGINS_LEFT, STORE_GAP);
        titleRow.Place(Child(CHILD_SEPARATOR), ROW_REST);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(CHILD_VIEW), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
};

// Owns the list and the two panels, and holds which category, entry and panel are current.
class CCatalog : public CStorePage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCatalog::OnCategoryShown>(STORE_MSG_CATEGORY_SHOWN),
            On<&CCatalog::OnEntrySelected>(STORE_MSG_ENTRY_SELECTED),
            On<&CCatalog::OnSelectionCleared>(STORE_MSG_SELECTION_CLEARED),
        };
    }

    void OnCreate(FrameArg) override {
        FrameAddProc(FrameCreate(frame, 0, CHILD_LIST, UiCtlInstance<CList>), StoreBorderProc);
        // The numbers of the panels serve both as child ids and as indices of m_panelSlides. The
        // panels stay hidden until ShowPanel finds that one is needed.
        for (u32 panel : {0, 1})
            FrameAddProc(FrameCreate(frame, FRAME_STYLE_HIDDEN, panel, StoreDetailsProc), StoreBorderProc);
        RegisterMessages({FRAME_MSG_TICK});
    }
    // The list slides in from the left, and the panels from the right.
    void OnTimeTick(const FrameTickMsg& tick) override {
        // Nothing moves while the page is hidden, so the player sees the whole movement once it
        // appears.
        if (!FrameIsVisible(frame))
            return;
        m_listSlide.Step(tick.smoothed);
        for (SmoothedValue<f32>& slide : m_panelSlides)
            slide.Step(tick.smoothed);
        PlaceColumns();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_LIST && notify.code == STORE_NOTIFY_ENTRY_ADDED)
            FrameNotifyParent(frame, STORE_NOTIFY_ENTRY_ADDED, notify.a, notify.b);
    }

    // Shows a category, and selects an entry in it.
    void OnCategoryShown(u32 category) {
        // Showing the same category again keeps the selection and doesn't repeat the slide.
        if (m_category == category)
            return;
        m_category = category;
        // The list must have its new items before the selection is announced, because
        // CList::OnSelected looks the item up.
        UiCall(Child(CHILD_LIST), &CList::ShowCategory, m_category);
        const u32 entry = FindPreferredEntry();
        const bool hasEntry = entry != STORE_NO_ENTRY;
        m_listSlide.current = 0;
        // The bool becomes 1 or 0. Without a preferred entry the list stays outside on the left.
        m_listSlide.target = hasEntry;
        if (hasEntry)
            NotifyWindows(STORE_MSG_ENTRY_SELECTED, entry);
    }
    // Shows the entry in the panel that is hidden at the moment, and hides the other one.
    void OnEntrySelected(u32 entry) {
        if (m_selected == entry)
            return;
        m_selected = entry;
        // The panels take turns. m_shownPanel begins at 0, so the first selection sends panel 0
        // away and brings in panel 1, and the second one uses panel 0 again. The old panel keeps
        // its contents while it slides out.
        m_panelSlides[m_shownPanel].target = 0;
        m_shownPanel = 1 - m_shownPanel;
        m_panelSlides[m_shownPanel].target = 1;
        Send(m_shownPanel, STORE_DETAILS_SHOW, m_selected);
    }
    // With the category forgotten, OnCategoryShown runs in full even for the same category.
    // m_selected stays, so selecting the same entry again doesn't swap the panels.
    void OnSelectionCleared() { m_category = NO_CATEGORY; }

private:
    static constexpr u32 CHILD_LIST = 2;          // the panels are 0 and 1
    u32 m_category = NO_CATEGORY, m_selected = STORE_NO_ENTRY, m_shownPanel = 0;
    SmoothedValue<f32> m_listSlide = {0.125f}, m_panelSlides[2] = {{0.25f}, {0.25f}};

    u32 FindPreferredEntry() const {
        // Category 0 uses PREFERRED_GAMES. The order of the array is the order of preference, so
        // entry 17 is chosen over 66 if both are listed.
        const auto preferred = m_category ? std::span<const u8>(PREFERRED_EXTRAS) : PREFERRED_GAMES;
        for (u32 entry : preferred)
            if (StoreGetCart().IsListed(entry))
                return entry;
        return STORE_NO_ENTRY;
    }

    // Places the list and the panels while they slide to their final positions, which are centred on a wide screen.
    void PlaceColumns() {
        constexpr f32 listWidth = 300, margin = 16, maxPanelWidth = 676;
        const auto [width, height] = FrameGetGeometry(frame).size;
        // With a width of 1024, 676 remain for the panel, the list begins at 16 and the panel at
        // 332. With a width of 1280, 932 are available, of which the panel takes 676. Half of the
        // other 256 goes to the left, so the list begins at 144 and the panel at 460.
        const f32 available = width - listWidth - 3 * margin;
        // The lower limit keeps the width positive when the frame is narrower than the list and
        // its margins.
        const f32 panelWidth = std::clamp(available, 1.f, maxPanelWidth);
        const f32 finalListLeft = margin + std::max(available - panelWidth, 0.f) / 2;
        const f32 finalPanelLeft = finalListLeft + listWidth + margin;

        // At 0 the list is just outside the left edge, at -300.
        const f32 listLeft = std::lerp(-listWidth, finalListLeft, m_listSlide.current);
        FrameSetRect(Child(CHILD_LIST), {std::round(listLeft), 0}, {listWidth, height});
        for (u32 panel : {0, 1}) {
            // At 0 the panel is a whole frame width to the right of its final position, and so out
            // of sight.
            const f32 panelLeft = finalPanelLeft + (1 - m_panelSlides[panel].current) * width;
            ShowPanel(panel);
            FrameSetRect(Child(panel), {std::round(panelLeft), 0}, {panelWidth, height});
        }
    }
    // Shows a panel unless it has slid out completely.
    void ShowPanel(u32 panel) {
        constexpr f32 minVisible = 0.01f;
        const SmoothedValue<f32>& slide = m_panelSlides[panel];
        // The target is tested too, because a panel that begins to slide in still has a current
        // value near 0.
        FrameShow(Child(panel), slide.target || slide.current > minVisible);
        FrameSetAlpha(Child(panel), std::clamp(slide.current, 0.f, 1.f));
    }
};

}  // namespace

intptr_t StoreCatalogProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCatalog>(msg, a, b); }
intptr_t StoreEntryTileProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTile>(msg, a, b); }
