#include "Base/rtl/SmoothedValue.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/MsCliEvent.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtlHelpers.h"

// The list of a category's entries, and beside it two panels of details that take turns.

namespace {

constexpr u8 PLACE_IN_LIST[STORE_ITEMS] = {
    2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 0,  10, 99, 99, 99, 99, 99,
    99, 99, 38, 39, 40, 41, 2,  3,  4,  5,  6,  7,  50, 50, 50, 50, 50, 50, 48, 49, 50, 51, 52, 53, 54,
    55, 56, 57, 58, 59, 60, 29, 50, 20, 21, 22, 11, 61, 1,  2,  3,  4,  1,  30, 31, 0,  36, 37, 0,  45,
    46, 0,  32, 33, 0,  40, 41, 42, 0,  43, 44, 0,  23, 24, 25, 38, 39, 0,  47, 48, 0,  34, 35, 0,  0,
};
// Of these the first that is listed is shown when its category opens.
constexpr u8 FIRST_GAMES[] = {17, 66, 14, 65, 7, 8, 9, 10, 11, 12, 64, 31, 32, 33, 34, 35, 36,
                              0, 1, 2, 3, 4, 5, 67, 63};
constexpr u8 FIRST_EXTRAS[] = {90, 91, 92, 87, 88, 89, 83, 86, 84, 80, 85, 81, 82, 76, 74, 75, 79, 77, 78, 73, 71,
                               72, 70, 68, 69, 61, 58, 59, 60, 62, 56, 49, 54, 55, 37, 38, 39, 40, 41, 42, 19};
constexpr u32 NO_CATEGORY = STORE_CATEGORIES;

class CTile : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        m_entry = param.U32();
        // Upright ones are as large as lets both rows of the first page into 768 lines.
        const f32 height = FrameTestStyle(frame, STORE_TILE_LARGE) ? 168 : IsUpright() ? 120 : 128;
        HFrame cover = AddImage(CHILD_COVER, StoreCover(m_entry, height));
        FrameAddProc(cover, StoreHoverFrameProc);
        FrameSetMouseFlags(cover, FRAME_MOUSE_HOVER, 0);
        AddLabel(CHILD_NAME, ConstStoreGetItem(m_entry).name, UI_FONT_EMPHASIS,
                 IsUpright() ? UI_STYLE_CENTRED_LINE : 0);
        if (!IsUpright())
            AddSeparator(CHILD_SEPARATOR);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (m_isSelected && UiIsBuilding(content, 0))
            StoreDrawHighlight(frame, content.client, 0);
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        const u32 entry = m_entry;
        StoreClickSound();
        FrameBroadcastMessage(STORE_MSG_OPEN_CATEGORY, ConstStoreGetItem(entry).category);
        FrameBroadcastMessage(STORE_MSG_ENTRY_SELECTED, entry);
    }
    void OnSelected(FrameArg a) {
        if (IsUpright())
            return;
        m_isSelected = a.U32() == m_entry;
        UiStyleText(Child(CHILD_NAME), UI_FONT_EMPHASIS, m_isSelected ? UI_COLOR_CHOSEN : UI_COLOR_TEXT);
        FrameInvalidate(frame);
    }
    static constexpr UiMessage<CTile> MESSAGES[] = {{STORE_MSG_ENTRY_SELECTED, &CTile::OnSelected}};

private:
    enum : u32 { CHILD_COVER, CHILD_NAME, CHILD_SEPARATOR };
    u32  m_entry = 0;
    bool m_isSelected = false;

    bool IsUpright() const { return FrameTestStyle(frame, STORE_TILE_UPRIGHT); }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 coverColumn = 140, uprightWidth = 144;
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_TOP | MARGINS_BOTTOM, STORE_GAP);
        if (IsUpright()) {
            placer.Place(Child(CHILD_COVER), UiPlacer::STACK_CENTRED);
            placer.AddGap(MARGINS_TOP, STORE_GAP / 2);
            placer.Place(Child(CHILD_NAME), UiPlacer::STACK_WIDE);
            placer.totalSize.width = uprightWidth;
            return;
        }
        placer.Place(Child(CHILD_SEPARATOR), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
        const f32 around = placer.totalSize.height;
        const FrameSize cover = placer.Place(Child(CHILD_COVER), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, coverColumn - cover.width);
        placer.Place(Child(CHILD_NAME), UiPlacer::ROW);
        placer.totalSize.height = around + cover.height;
    }
};

class CList : public CStorePage {
public:
    static constexpr u32 SHOW = 64;               // a: category

    void OnCreate(FrameArg) override {
        AddLabel(CHILD_TITLE, TextIdNone, UI_FONT_HEADING);
        AddSeparator(CHILD_SEPARATOR);
        m_list = AddList(CHILD_VIEW);
    }
    void Show(FrameArg a) {
        constexpr u32 firstTitle = 32943;
        m_category = a.U32();
        CtlTextSetText(Child(CHILD_TITLE), TextEncodeId(firstTitle + m_category));
        Rebuild({}, {});
        CtlViewSetVertScrollPos(Child(CHILD_VIEW), 0);
    }
    intptr_t Rebuild(FrameArg, FrameArg) {
        if (m_category == NO_CATEGORY)
            return 0;
        const s32 position = CtlViewGetVertScroll(Child(CHILD_VIEW)).position;
        FrameSendMessage(m_list, CTL_FRAME_LIST_CLEAR);
        const auto run = ConstStoreGetCategoryRun(m_category);
        std::vector<u32> entries(run.begin(), run.end());
        std::ranges::stable_sort(entries, {}, [](u32 entry) { return PLACE_IN_LIST[entry]; });
        for (u32 entry : entries)
            if (StoreGetCart().IsListed(entry))
                FrameSendMessage(CtlFrameListAddItem(m_list, SIZES, entry, StoreEntryTileProc, entry),
                                 STORE_MSG_ENTRY_SELECTED, m_selected);
        return CtlViewSetVertScrollPos(Child(CHILD_VIEW), position), 0;
    }
    void OnSelected(FrameArg a) {
        m_selected = a.U32();
        CtlViewFollow(CtlFrameListGetItem(m_list, m_selected));
    }
    static constexpr UiMessage<CList> MESSAGES[] = {
        {SHOW, &CList::Show},                           {STORE_MSG_ENTRY_SELECTED, &CList::OnSelected},
        {STORE_MSG_ENTRIES_REFRESHED, &CList::Rebuild}, {UI_MSG_ACCOUNT_CAMPAIGNS, &CList::Rebuild},
        {STORE_MSG_TERMS_CHANGED, &CList::Rebuild},
    };

private:
    enum : u32 { CHILD_VIEW, CHILD_TITLE, CHILD_SEPARATOR };
    HFrame m_list = 0;
    u32 m_category = NO_CATEGORY, m_selected = STORE_NO_ENTRY;

    void Arrange(UiPlacer& placer) override {
        UiPlacer head = placer;
        placer.AddGap(MARGINS_TOP, FrameGetDesiredSize(Child(CHILD_TITLE), placer.remaining.Size()).height);
        head.remaining.bottom = placer.remaining.top;
        head.Place(Child(CHILD_TITLE), UiPlacer::ROW);
        head.AddGap(MARGINS_LEFT, STORE_GAP);
        head.Place(Child(CHILD_SEPARATOR), ROW_REST);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(CHILD_VIEW), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
};

class CCatalog : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        FrameAddProc(FrameCreate(frame, 0, CHILD_LIST, UiCtlInstance<CList>), StoreBorderProc);
        for (u32 panel : {0, 1})
            FrameAddProc(FrameCreate(frame, FRAME_STYLE_HIDDEN, panel, StoreDetailsProc), StoreBorderProc);
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 listWidth = 300, margin = 16, widestPanel = 676, gone = 0.01f;
        if (!FrameIsVisible(frame))
            return;
        const auto [width, height] = FrameGetGeometry(frame).size;
        m_listSlide.Step(tick.smoothed);
        // The list and the panel beside it are in the middle of a wide screen.
        const f32 room = width - listWidth - 3 * margin, panelWidth = std::clamp(room, 1.f, widestPanel);
        const f32 side = margin + std::max(room - panelWidth, 0.f) / 2, left = side + listWidth + margin;
        FrameSetRect(Child(CHILD_LIST), {std::round(std::lerp(-listWidth, side, m_listSlide.current)), 0},
                     {listWidth, height});
        for (u32 panel : {0, 1}) {
            SmoothedValue<f32>& slide = m_panelSlides[panel];
            slide.Step(tick.smoothed);
            FrameShow(Child(panel), slide.target || slide.current > gone);
            FrameSetAlpha(Child(panel), std::clamp(slide.current, 0.f, 1.f));
            FrameSetRect(Child(panel), {std::round(left + (1 - slide.current) * width), 0}, {panelWidth, height});
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_LIST && notify.code == STORE_NOTIFY_TAKEN)
            FrameNotifyParent(frame, STORE_NOTIFY_TAKEN, notify.a, notify.b);
    }

    intptr_t OnCategory(FrameArg a, FrameArg) {
        if (std::exchange(m_category, a.U32()) == a.U32())
            return 0;
        Send(CHILD_LIST, CList::SHOW, m_category);
        const auto choices = m_category ? std::span<const u8>(FIRST_EXTRAS) : FIRST_GAMES;
        const auto first = std::ranges::find_if(choices, [](u32 entry) { return StoreGetCart().IsListed(entry); });
        m_listSlide.current = 0;
        m_listSlide.target = first != choices.end();
        if (first != choices.end())
            FrameBroadcastMessage(STORE_MSG_ENTRY_SELECTED, *first);
        return 0;
    }
    intptr_t OnSelected(FrameArg a, FrameArg) {
        if (std::exchange(m_selected, a.U32()) == a.U32())
            return 0;
        m_panelSlides[m_shown].target = 0;
        m_shown = 1 - m_shown;
        m_panelSlides[m_shown].target = 1;
        return Send(m_shown, STORE_DETAILS_SHOW, m_selected);
    }
    void OnCleared() { m_category = NO_CATEGORY; }
    static constexpr UiMessage<CCatalog> MESSAGES[] = {{STORE_MSG_CATEGORY_SHOWN, &CCatalog::OnCategory},
                                                       {STORE_MSG_ENTRY_SELECTED, &CCatalog::OnSelected},
                                                       {STORE_MSG_SELECTION_CLEARED, &CCatalog::OnCleared}};

private:
    static constexpr u32 CHILD_LIST = 2;          // the panels are 0 and 1
    u32 m_category = NO_CATEGORY, m_selected = STORE_NO_ENTRY, m_shown = 0;
    SmoothedValue<f32> m_listSlide = {0.125f}, m_panelSlides[2] = {{0.25f}, {0.25f}};
};

}  // namespace

intptr_t StoreCatalogProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCatalog>(msg, a, b); }
intptr_t StoreEntryTileProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTile>(msg, a, b); }
