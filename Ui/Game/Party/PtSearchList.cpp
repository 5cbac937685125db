#include "Ui/Game/Party/PtSearchList.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/CtFilter.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiCtlHelpers.h"

namespace {

// The columns of the parties, behind the sign of a request.
constexpr f32 SIGN_COLUMN = 36, NAME_COLUMN = 200, SIZE_COLUMN = 50, DISTRICT_COLUMN = 60, ROW_HEIGHT = 24;

void PlaceColumns(UiPlacer& placer, HFrame name, HFrame size, HFrame district, HFrame description) {
    for (const auto& [frame, width] : {std::pair{name, NAME_COLUMN}, {size, SIZE_COLUMN}, {district, DISTRICT_COLUMN}})
        placer.Place(frame, UiPlacer::ROW, {MARGINS_WIDTH_EXACT, width});
    placer.Place(description, MARGINS_FULL_WIDTH | MARGINS_CENTRE);
}

// A row of any of the three lists. What is the player's already is dimmed.
class CRow : public CUiPage {
public:
    void OnCreate(FrameArg id) override {
        m_id = id.U32();
        CreateTexts();
        Refresh();
    }
    virtual void Update() = 0;
    virtual void Refresh() { Update(); }            // what the row stands for has changed
    template <bool IsSelected>
    void Select() {
        m_isSelected = IsSelected;
        Update();
    }
    static constexpr u32 REFRESH = 68;
    static constexpr UiMessage<CRow> MESSAGES[] = {
        {CTL_ITEM_SELECTED, &CRow::Select<true>},
        {CTL_ITEM_DESELECTED, &CRow::Select<false>},
        {REFRESH, &CRow::Refresh},
    };

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, ROW_HEIGHT}; }

protected:
    enum : u32 { NAME = UI_ROW_TEXT + 1 };          // which has colours of its own

    ~CRow() = default;
    virtual void CreateTexts() = 0;
    GrColor Color(bool isDimmed) const {
        constexpr GrColor dimmedSelected = 0xFFB4B4B4;
        return m_isSelected ? (isDimmed ? dimmedSelected : UI_COLOR_CHOSEN)
                            : (isDimmed ? UI_COLOR_GREY : UI_COLOR_TEXT);
    }

    u32  m_id = 0;
    bool m_isSelected = false;
};

// What is said of a listing, briefly in its row and in full in its tooltip.
struct ListingTexts {
    const PartySearchRecord& listing;
    bool isFull;

    bool IsOwn() const { return listing.id == PyCliSearchGetOwnId(); }
    const char16_t* Labelled(u32 label, const char16_t* text) const {
        return isFull ? TextEncodeIdArgs(label, {{TextCoded1, text}}) : text;
    }

    const char16_t* Name() const {
        return TextEncodeIdArgs(
            PT_TEXT_MEMBER, {{TextCoded1, GmFormatProfessionLevel(listing.primary, listing.secondary, listing.level)},
                             {TextStr2, listing.leaderName}});
    }

    const char16_t* Size() const {
        // Together with the own party it fits, is just full, or is too many; without heroes, and with them.
        constexpr u32 texts[3][3] = {{52271, 57787, 57788}, {52272, 57789, 57790}, {52273, 57791, 57792}};
        const u32 most = PtUtilGetMapPartyLimit(), together = PtUtilGetPartySizeNoHenchmen(PARTY_OWN) + listing.size;
        const u32 fit = IsOwn() || together < most ? 0 : together == most ? 1 : 2;
        const u32 text = texts[fit][!listing.heroCount ? 0 : isFull ? 1 : 2];
        return Labelled(
            57778, TextEncodeIdArgs(text, {{TextNum1, listing.size}, {TextNum2, most}, {TextNum3, listing.heroCount}}));
    }

    const char16_t* District() const {
        const bool isHere = !IsOwn() && listing.district == MsCliGetDistrictNumber() &&
                            listing.language == MsCliGetDistrictLanguage();
        const u32 text = PtUtilIsRegion2() ? (isHere ? 57762 : 57761) : (isHere ? 52270 : 52269);
        const char16_t* language = (isFull ? LangGetName : LangGetAbbrev)(listing.language);
        return Labelled(57776, TextEncodeIdArgs(text, {{TextCoded1, language}, {TextNum1, listing.district}}));
    }

    const char16_t* Description() const {
        enum : u32 { BRIEF = 57736, FULL = 57775, OWN_HARD = 64898, ALSO_HARD = 64057, HARD = 64056 };
        std::u16string typed = listing.description;
        CtFilterText(typed.data(), PrGetChatFilterLevel());
        const std::u16string quoted = CtlTextMlQuote(typed);
        const char16_t* text =
            typed.empty() ? TextEncodeId(UI_TEXT_EMPTY)
                          : TextEncodeIdArgs(isFull ? FULL : BRIEF, {{TextStr1, quoted.c_str()}});
        if (!(listing.flags & PARTY_SEARCH_HARD_MODE))
            return text;
        return TextEncodeIdArgs(IsOwn() ? OWN_HARD : PyCliGetPartyMode() ? ALSO_HARD : HARD, {{TextCoded1, text}});
    }
};

enum Request : u32 { NO_REQUEST, RECEIVED, SENT, BOTH };
Request RequestOf(u32 id) { return Request(PyCliSearchHasReceived(id) * RECEIVED + PyCliSearchHasSent(id) * SENT); }

// The tooltip's data: the listing's id.
class CListingTip : public CUiPage {
public:
    void OnCreate(FrameArg data) override {
        constexpr u32 firstRequestText = 57770;
        const PartySearchRecord* listing = PyCliSearchGetRecord(data.Ref<const u32>());
        if (!listing)
            return;
        const ListingTexts texts = {*listing, true};
        UiStyleText(AddLine(0, texts.Name()), UI_FONT_HEADING);
        if (const Request request = RequestOf(listing->id))
            AddText(0, TextEncodeIdArgs(firstRequestText + request - RECEIVED, {{TextStr1, listing->leaderName}}),
                    SIZES);
        for (const char16_t* line : {texts.Size(), texts.District(), texts.Description()})
            AddMarkup(0, line);
    }

private:
    void Arrange(UiPlacer& placer) override {
        constexpr f32 widest = 400;
        CtlForEachChild(frame, [&](HFrame line) {
            if (placer.Place(line, UiPlacer::STACK, {MARGINS_WIDTH_MAX, widest}).height > 0)
                placer.AddGap(MARGINS_TOP, 4);
        });
    }
};
intptr_t ListingTipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        UiTipInstallProc(a);
    return UiCtlInstance<CListingTip>(msg, a, b);
}

class CListingRow : public CRow {
public:
    void OnLayout(const FramePlacedMsg& placed) override { VnItemPlaceTooltip(frame, placed); }

private:
    enum : u32 { SIZE = NAME + 1, DISTRICT, DESCRIPTION, SIGN };

    void CreateTexts() override {
        AddIcon(SIGN, {{PT_FILE_REQUESTS, {128, 16}, {32, 16}}});
        AddLine(NAME, nullptr);
        AddMarkup(SIZE, nullptr, CTL_TEXT_ML_SINGLE_LINE | CTL_TEXT_ML_CENTRE);
        AddMarkup(DISTRICT, nullptr, CTL_TEXT_ML_SINGLE_LINE | CTL_TEXT_ML_CENTRE);
        AddMarkup(DESCRIPTION, nullptr, CTL_TEXT_ML_SINGLE_LINE);
    }

    void Update() override {
        const PartySearchRecord* listing = PyCliSearchGetRecord(m_id);
        if (!listing)
            return;
        const ListingTexts texts = {*listing, false};
        const GrColor color = Color(texts.IsOwn());
        CtlTextSetText(Child(NAME), texts.Name());
        Send(NAME, CTL_TEXT_SET_COLOR, &color);
        for (const auto& [id, text] :
             {std::pair{SIZE, texts.Size()}, {DISTRICT, texts.District()}, {DESCRIPTION, texts.Description()}}) {
            CtlTextMlSetText(Child(id), text);
            Send(id, CTL_TEXT_ML_SET_COLOR, &color);
        }
        Show(SIGN, RequestOf(m_id));
        if (const Request request = RequestOf(m_id))
            Send(SIGN, UI_CELL_SET, request - RECEIVED);
    }
    void Refresh() override {
        Update();
        FrameSetTooltip(frame, 0, ListingTipProc, &m_id, sizeof m_id);      // anew: it may be open
    }

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 2);
        UiPlacer(placer).Place(Child(SIGN), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, SIGN_COLUMN - 2);
        PlaceColumns(placer, Child(NAME), Child(SIZE), Child(DISTRICT), Child(DESCRIPTION));
    }
};
intptr_t ListingRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CListingRow>(UiCtlRowProc, msg, a, b);
}

// A hero by his id, or a henchman by his agent.
template <bool IsHero>
class CCompanionRow : public CRow {
    enum : u32 { TAG = NAME + 1 };

    void CreateTexts() override {
        constexpr u32 inParty = 57760;
        AddLine(NAME, nullptr);
        AddLine(TAG, TextEncodeId(inParty));
    }
    void Update() override {
        const HeroData* hero = IsHero ? CharCliFindHeroData(m_id) : nullptr;
        if (IsHero && !hero)
            return;
        const bool isAlong = IsHero ? hero->agent != 0 : PyCliFindHenchman(PARTY_OWN, m_id) != nullptr;
        CtlTextSetText(Child(NAME), IsHero ? PtUtilGetHeroText(*hero) : PtUtilGetAgentText(m_id));
        UiStyleText(Child(NAME), UI_FONT_BODY, Color(isAlong));
        UiStyleText(Child(TAG), UI_FONT_BODY, Color(true));
        Show(TAG, isAlong);
    }
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 6);
        placer.Place(Child(TAG), ROW_RIGHT);
        placer.Place(Child(NAME), ROW_REST);
    }
};
intptr_t HeroRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CCompanionRow<true>>(UiCtlRowProc, msg, a, b);
}
intptr_t HenchmanRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CCompanionRow<false>>(UiCtlRowProc, msg, a, b);
}

class CList : public CUiPage {
public:
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != LIST)
            return;
        if (UiListIsDoubleClick(notify))
            FrameNotifyParent(frame, PT_SEARCH_NOTIFY_DOUBLE_CLICK);
        else if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED || notify.code == CTL_FRAME_LIST_NOTIFY_DESELECTED)
            FrameNotifyParent(frame, PT_SEARCH_NOTIFY_SELECTED);
    }
    intptr_t GetSelected(FrameArg, FrameArg) {
        u32 id = 0;
        if (Child(LIST) && GetList(LIST))
            CtlFrameListGetSelection(GetList(LIST), &id);
        return id;
    }

protected:
    enum : u32 { LIST };

    ~CList() = default;
    void RefreshRows() const {
        CtlForEachChild(GetList(LIST), [](HFrame row) {
            if (!UiListIsGroupTitle(row))
                FrameSendMessage(row, CRow::REFRESH);
        });
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(LIST), FILL); }
};

template <bool IsHero>
class CCompanionList : public CList {
public:
    void OnCreate(FrameArg) override {
        AddList(LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT);
        Fill();
    }
    void Fill() {
        std::vector<UiRow> rows;
        if constexpr (IsHero)
            for (const HeroData* hero : PtUtilGetHeroesByProfession())
                rows.push_back({HeroRowProc, hero->hero});
        else
            for (u32 cursor = 0; const u32 agent = CharCliNextWatchedAgent(cursor);)
                rows.push_back({HenchmanRowProc, agent});
        UiListSetRows(GetList(LIST), rows);
        RefreshRows();
    }
    static constexpr UiMessage<CCompanionList> MESSAGES[] = {
        {PT_SEARCH_GET_SELECTED, &CCompanionList::GetSelected},
        UI_MSG_PARTY_HENCHMAN_ADDED, UI_MSG_PARTY_HENCHMAN_REMOVED, UI_MSG_PARTY_HENCHMEN_CLEARED,
        UI_MSG_PARTY_HERO_ADDED, UI_MSG_PARTY_HERO_REMOVED, UI_MSG_PARTY_PLAYER_ADDED, UI_MSG_PARTY_PLAYER_REMOVED,
        UI_MSG_PARTY_EXTRA_MEMBERS, UI_MSG_PARTY_SET, UI_MSG_HERO_ACTIVATED, UI_MSG_HERO_ADDED,
        UI_MSG_HERO_DEACTIVATED, UI_MSG_HERO_APPEARANCE, UI_MSG_AGENT_LEVEL, UI_MSG_AGENT_PROFESSIONS,
        UI_MSG_AGENT_RENAMED, UI_MSG_AGENT_WATCHED, {UI_MSG_AGENT_UNWATCHED, &CCompanionList::Fill},
    };
};

class CPartyList : public CList {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 firstTitle = 47766, titleFont = 3;
        Add(GROUND, UiCtlGroupSeparatorProc, UI_SEPARATOR_BAR);
        for (u32 id = NAME; id <= DESCRIPTION; ++id)
            FrameSetFont(AddLine(id, TextEncodeId(firstTitle + id - NAME),
                                 id == SIZE || id == DISTRICT ? u32(CTL_TEXT_CENTRE) : 0),
                         titleFont);
        AddList(LIST, CtlFrameListSelectProc);
        if (const u32 first = Fill())
            CtlFrameListSelectItem(GetList(LIST), first);
    }

    void OnListing(u32 event, FrameArg a, FrameArg) {
        const u32 id = event == UI_MSG_SEARCH_CHANGED ? a.Ref<const PartySearchChangedMsg>().id : a.U32();
        if (const HFrame row = UiListFindRow(GetList(LIST), ListingRowProc, id))
            FrameSendMessage(row, CRow::REFRESH);
        Fill();
    }
    void RefreshAll() {
        RefreshRows();
        Fill();
    }
    void OnFlag() { Fill(); }

    void OnChildNotify(const FrameNotify& notify) override {
        u32 category;
        bool isOpen;
        if (notify.childId == LIST && UiListIsGroupToggled(notify, category, isOpen))
            PrSetFlag(COLLAPSED_FLAGS[category], !isOpen);
        else
            CList::OnChildNotify(notify);
    }
    static constexpr UiMessage<CPartyList> MESSAGES[] = {
        {PT_SEARCH_GET_SELECTED, &CPartyList::GetSelected},
        UI_MSG_SEARCH_ADDED, UI_MSG_SEARCH_REMOVED, UI_MSG_SEARCH_CHANGED, UI_MSG_SEARCH_REQUEST_RECEIVED,
        UI_MSG_SEARCH_REQUEST_ENDED, {UI_MSG_SEARCH_REQUEST_SENT, &CPartyList::OnListing},
        UI_MSG_PARTY_HENCHMAN_ADDED, UI_MSG_PARTY_HENCHMAN_REMOVED, UI_MSG_PARTY_HENCHMEN_CLEARED,
        UI_MSG_PARTY_HERO_ADDED, UI_MSG_PARTY_HERO_REMOVED, UI_MSG_PARTY_PLAYER_ADDED, UI_MSG_PARTY_PLAYER_REMOVED,
        UI_MSG_PARTY_EXTRA_MEMBERS, UI_MSG_PARTY_MODE, UI_MSG_CHAT_FILTER_CHANGED,
        UI_MSG_DISTRICT_NUMBER, {UI_MSG_SEARCH_OWN, &CPartyList::RefreshAll}, {PrMessageFlag, &CPartyList::OnFlag},
    };

private:
    enum : u32 { NAME = LIST + 1, SIZE, DISTRICT, DESCRIPTION, GROUND };
    static constexpr PrFlag COLLAPSED_FLAGS[PARTY_SEARCH_CATEGORIES] = {
        PrFlagPartySearch1Closed, PrFlagPartySearch2Closed, PrFlagPartySearch3Closed, PrFlagPartySearch4Closed,
        PrFlagPartySearch5Closed,
    };

    static bool IsFiltered(const PartySearchRecord& listing) {
        return PtUtilIsRegion2() && !RequestOf(listing.id) && !PrGetFlag(PrFlagPartySearchAllLanguages) &&
               listing.language != MsCliGetDistrictLanguage();
    }

    // Returns the first listing that is shown.
    u32 Fill() {
        enum : u32 { ALL_SHOWN = 57884, SOME_SHOWN = 57885 };
        std::vector<const PartySearchRecord*> shown[PARTY_SEARCH_CATEGORIES];
        u32 totals[PARTY_SEARCH_CATEGORIES] = {};
        for (u32 cursor = 0; const PartySearchRecord* listing = PyCliSearchNextRecord(cursor);) {
            ++totals[listing->category];
            if (!IsFiltered(*listing))
                shown[listing->category].push_back(listing);
        }
        std::vector<UiRow> rows;
        u32 first = 0;
        for (u32 category : PT_SEARCH_CATEGORY_ORDER) {
            const bool isOpen = !PrGetFlag(COLLAPSED_FLAGS[category]);
            std::ranges::stable_sort(shown[category], {}, [](const PartySearchRecord* listing) {
                return std::pair(BOTH - RequestOf(listing->id), listing->orderKey);
            });
            const u32 count = u32(shown[category].size());
            const TextArg name = {TextCoded1, TextEncodeId(PtUtilSearchCategoryText(category))};
            if (count)
                rows.push_back(UiGroupTitle(category,
                                            TextEncodeIdArgs(count < totals[category] ? SOME_SHOWN : ALL_SHOWN,
                                                             {name, {TextNum1, count}, {TextNum2, totals[category]}}),
                                            isOpen));
            for (const PartySearchRecord* listing : shown[category])
                rows.push_back({ListingRowProc, listing->id, isOpen});
            if (count && isOpen && !first)
                first = shown[category].front()->id;
        }
        UiListSetRows(GetList(LIST), rows);
        return first;
    }

    void Arrange(UiPlacer& placer) override {
        UiPlacer titles = placer;
        placer.AddGap(MARGINS_TOP, FontHeight() + 8);
        titles.remaining.bottom = placer.remaining.top;
        UiPlacer(titles).Place(Child(GROUND), FILL);
        titles.AddGap(MARGINS_LEFT, FrameGetInsets(Child(LIST)).left + SIGN_COLUMN);
        PlaceColumns(titles, Child(NAME), Child(SIZE), Child(DISTRICT), Child(DESCRIPTION));
        CList::Arrange(placer);
    }
};

}  // namespace

intptr_t PtSearchPartyListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPartyList>(msg, a, b);
}
intptr_t PtSearchHeroListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCompanionList<true>>(msg, a, b);
}
intptr_t PtSearchHenchmanListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCompanionList<false>>(msg, a, b);
}
