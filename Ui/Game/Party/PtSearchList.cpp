/*
 * Builds the three lists that the party search window shows as pages: other parties' and the own
 * listing under category titles, the player's heroes, and the henchmen. Lists rebuild their rows
 * from client data in Fill whenever an event may have changed them, and each row keeps only an id,
 * with which it looks up its data again in Update. ListingTexts makes the strings for both a
 * listing's row and its tooltip. Selection and double clicks go up to the parent as notifications,
 * and the parent asks for the selected id by message, so the lists send no requests themselves.
 */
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
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

namespace {

// The widths of the columns in the list of parties. The first column has an icon if the listed party has asked to join
// the player's party, or the other way round.
constexpr f32 ICON_WIDTH = 36, NAME_WIDTH = 200, COUNT_WIDTH = 50, DISTRICT_WIDTH = 60, ROW_HEIGHT = 24;

// Used for the rows and for the titles above them, so that both line up. With the name starting at
// 36, after the icon, the size starts at 236, the district at 286 and the description at 346, from
// where it takes the rest of the width.
void PlaceColumns(UiPlacer& placer, HFrame name, HFrame size, HFrame district, HFrame description) {
    for (const auto& [frame, width] : {std::pair{name, NAME_WIDTH}, {size, COUNT_WIDTH}, {district, DISTRICT_WIDTH}})
        placer.Place(frame, UiPlacer::ROW, {MARGINS_WIDTH_EXACT, width});
    placer.Place(description, MARGINS_FULL_WIDTH | MARGINS_CENTRE);
}

// A row of any of the three lists. Dimmed rows belong to the player's party: its listing, heroes and henchmen.
class CRow : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRow::Select<true>>(CTL_ITEM_SELECTED), On<&CRow::Select<false>>(CTL_ITEM_DESELECTED),
        };
    }

    void OnCreate(FrameArg id) override {
        // Must be set first, because Refresh leads to Update, which looks up the data by this id.
        m_id = id.U32();
        CreateTexts();
        Refresh();
    }
    // Runs on every change of data or selection, since the colours depend on both. Derived rows
    // must cope with data that no longer exists.
    virtual void Update() = 0;
    // Selecting a row calls Update alone, so work that depends only on the data, such as renewing
    // a tooltip, belongs in an override of this.
    virtual void Refresh() { Update(); }            // called when the data of the row has changed
    template <bool IsSelected>
    void Select() {
        m_isSelected = IsSelected;
        Update();
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, ROW_HEIGHT}; }

protected:
    enum : u32 { NAME = UI_ROW_TEXT + 1 };          // the row colours this text itself, unlike UI_ROW_TEXT

    // Protected, so that code outside the hierarchy can't destroy a row through this base.
    ~CRow() = default;
    virtual void CreateTexts() = 0;
    // Selection and dimming combine to four colours, so a selected row of the player's own party
    // still looks different from other selected rows.
    GrColor GetColor(bool isDimmed) const {
        constexpr GrColor dimmedSelected = 0xFFB4B4B4;
        if (m_isSelected)
            return isDimmed ? dimmedSelected : UI_COLOR_SELECTED;
        return isDimmed ? UI_COLOR_GREY : UI_COLOR_TEXT;
    }

    u32  m_id = 0;
    bool m_isSelected = false;
};

// The strings that describe a listing: short ones for its row, full ones with labels for its tooltip.
struct ListingTexts {
    // A reference into the client's records, so an object of this type should live only as long as
    // the function that looked the record up.
    const PartySearchRecord& listing;
    bool isDetailed;

    bool IsOwn() const { return listing.id == PyCliSearchGetOwnId(); }
    const char16_t* AddLabel(u32 label, const char16_t* text) const {
        return isDetailed ? TextEncodeIdArgs(label, {{TextEncoded1, text}}) : text;
    }

    const char16_t* GetName() const {
        return TextEncodeIdArgs(
            PT_TEXT_MEMBER, {{TextEncoded1, GmFormatProfessionLevel(listing.primary, listing.secondary, listing.level)},
                             {TextStr2, listing.leaderName}});
    }

    // Returns the size of the party. Its colour shows whether the party and the player's party fit together.
    const char16_t* GetSize() const {
        constexpr u32 label = 57778;
        enum : u32 { FITS, FITS_EXACTLY, TOO_LARGE };       // both parties together, compared with the map's limit
        enum : u32 { NO_HEROES, HEROES_DETAILED, HEROES_BRIEF };
        // Rows are chosen by `fit`, columns by `heroes`. The enumerators above must keep the order
        // of the table.
        constexpr u32 texts[3][3] = {{52271, 57787, 57788}, {52272, 57789, 57790}, {52273, 57791, 57792}};
        const u32 limit = PtUtilGetMapPartyLimit();
        const u32 combinedSize = PtUtilGetPartySizeNoHenchmen(PARTY_OWN) + listing.size;
        u32 fit = FITS;
        // The player's own listing keeps FITS, as adding the party to itself would count it twice.
        // With a limit of 8 and 3 in the player's party, a listing of 4 gives 7 and fits, one of 5
        // gives 8 and fits exactly, and one of 6 gives 9 and is too large.
        if (!IsOwn() && combinedSize >= limit)
            fit = combinedSize == limit ? FITS_EXACTLY : TOO_LARGE;
        u32 heroes = NO_HEROES;
        if (listing.heroCount)
            heroes = isDetailed ? HEROES_DETAILED : HEROES_BRIEF;
        const char16_t* size = TextEncodeIdArgs(
            texts[fit][heroes], {{TextNum1, listing.size}, {TextNum2, limit}, {TextNum3, listing.heroCount}});
        return AddLabel(label, size);
    }

    // Returns the text with the number of the party's district. There is a special text for other parties in the
    // player's district. In some regions, the text also names the district's language.
    const char16_t* GetDistrict() const {
        constexpr u32 label = 57776;
        enum : u32 { OTHER = 52269, HERE = 52270, OTHER_WITH_LANGUAGE = 57761, HERE_WITH_LANGUAGE = 57762 };
        // The number alone isn't enough, as districts of different languages can share it. The
        // player's own listing gets the ordinary text even though it is here.
        const bool isHere = !IsOwn() && listing.district == MsCliGetDistrictNumber() &&
                            listing.language == MsCliGetDistrictLanguage();
        u32 text = isHere ? HERE : OTHER;
        const bool districtsHaveLanguages = PtUtilIsRegion2();
        if (districtsHaveLanguages)
            text = isHere ? HERE_WITH_LANGUAGE : OTHER_WITH_LANGUAGE;
        // Rows have a column of fixed width, so they get the abbreviation and the tooltip gets the
        // whole name.
        const auto getLanguageName = isDetailed ? LangGetName : LangGetAbbrev;
        const char16_t* language = getLanguageName(listing.language);
        return AddLabel(label, TextEncodeIdArgs(text, {{TextEncoded1, language}, {TextNum1, listing.district}}));
    }

    const char16_t* GetDescription() const {
        enum : u32 { BRIEF = 57736, FULL = 57775, OWN_HARD = 64898, ALSO_HARD = 64057, HARD = 64056 };
        // A copy, because the filter changes the characters in place and the client's record must
        // keep the original text. It also lets a new filter level start from the unfiltered
        // description.
        std::u16string description = listing.description;
        CtFilterText(description.data(), PrGetChatFilterLevel());
        const char16_t* text = TextEncodeId(UI_TEXT_EMPTY);
        if (!description.empty())
            text = TextEncodeIdArgs(isDetailed ? FULL : BRIEF, {{TextStr1, description.c_str()}});
        if (!(listing.flags & PARTY_SEARCH_HARD_MODE))
            return text;

        // The text made so far becomes an argument of the hard mode text, so a listing without a
        // description still shows its mode. The player's own listing has a wording of its own,
        // whatever mode the party is in.
        const bool isPlayerInHardMode = PyCliGetPartyMode();
        u32 hardModeText = isPlayerInHardMode ? ALSO_HARD : HARD;
        if (IsOwn())
            hardModeText = OWN_HARD;
        return TextEncodeIdArgs(hardModeText, {{TextEncoded1, text}});
    }
};

// The values work like bits: RECEIVED is 1, SENT is 2 and BOTH is their sum, 3, so GetRequest can
// add them up. The icon's cells and the sort order of the listings also depend on these numbers.
enum Request : u32 { NO_REQUEST, RECEIVED, SENT, BOTH };
// Returns whether the listing's party has asked to join the player's party, was asked by it, or both.
Request GetRequest(u32 id) { return Request(PyCliSearchHasReceived(id) * RECEIVED + PyCliSearchHasSent(id) * SENT); }

// Returns the text that says whether the listed party has asked to join the player's party, was asked by it, or both.
u32 GetRequestText(Request request) {
    enum : u32 { TEXT_RECEIVED = 57770, TEXT_SENT = 57771, TEXT_BOTH = 57772 };
    // NO_REQUEST would get the text for both, so callers check for it first.
    switch (request) {
    case RECEIVED: return TEXT_RECEIVED;
    case SENT: return TEXT_SENT;
    default: return TEXT_BOTH;
    }
}

// The tooltip of a listing. Its data is the listing's id.
class CListingTip : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc};
    void OnCreate(FrameArg listingId) override {
        // The tooltip's data is the id that CListingRow::Refresh passes. The listing may have been
        // removed in the meantime, in which case the tooltip gets no lines.
        const PartySearchRecord* listing = PyCliSearchGetRecord(listingId.Ref<const u32>());
        if (!listing)
            return;
        const ListingTexts texts = {*listing, true};
        // The lines are never looked up, so they share the id 0.
        UiStyleText(AddLine(0, texts.GetName()), UI_FONT_HEADING);
        const Request request = GetRequest(listing->id);
        if (request != NO_REQUEST)
            AddText(0, TextEncodeIdArgs(GetRequestText(request), {{TextStr1, listing->leaderName}}));
        AddMarkup(0, texts.GetSize());
        AddMarkup(0, texts.GetDistrict());
        AddMarkup(0, texts.GetDescription());
    }

private:
    void Arrange(UiPlacer& placer) override {
        constexpr f32 maxWidth = 400;
        // Goes through the children in place of looking them up, since they all have the same id.
        // Lines without height add no gap, so empty ones leave no hole.
        CtlForEachChild(frame, [&](HFrame line) {
            if (placer.Place(line, UiPlacer::STACK, {MARGINS_WIDTH_MAX, maxWidth}).height > 0)
                placer.AddGap(MARGINS_TOP, 4);
        });
    }
};

class CListingRow : public CRow {
public:
    void OnLayout(const FramePlacedMsg& placed) override { VnItemPlaceTooltip(frame, placed); }

private:
    enum : u32 { SIZE = NAME + 1, DISTRICT, DESCRIPTION, REQUEST_ICON };

    void CreateTexts() override {
        AddIcon(REQUEST_ICON, {{PT_FILE_REQUESTS, {128, 16}, {32, 16}}});
        AddLine(NAME, nullptr);
        AddMarkup(SIZE, nullptr, CTL_TEXT_ML_SINGLE_LINE | CTL_TEXT_ML_CENTRE);
        AddMarkup(DISTRICT, nullptr, CTL_TEXT_ML_SINGLE_LINE | CTL_TEXT_ML_CENTRE);
        AddMarkup(DESCRIPTION, nullptr, CTL_TEXT_ML_SINGLE_LINE);
    }

    void Update() override {
        const PartySearchRecord* listing = PyCliSearchGetRecord(m_id);
        // UpdateListing refreshes a row before Fill drops it, so the record can already be gone
        // here. The row then keeps its last contents until it is removed.
        if (!listing)
            return;
        const ListingTexts texts = {*listing, false};
        const GrColor color = GetColor(texts.IsOwn());
        CtlTextSetText(Child(NAME), texts.GetName());
        CtlTextSetColor(Child(NAME), color);
        SetMarkup(SIZE, texts.GetSize(), color);
        SetMarkup(DISTRICT, texts.GetDistrict(), color);
        SetMarkup(DESCRIPTION, texts.GetDescription(), color);

        const Request request = GetRequest(m_id);
        // Requests come and go while the row exists, so the icon is created once and only shown or
        // hidden.
        Show(REQUEST_ICON, request != NO_REQUEST);
        // RECEIVED gives cell 0, SENT 1 and BOTH 2. NO_REQUEST must not get here: the values are
        // unsigned, so 0 - 1 would wrap to a huge number.
        if (request != NO_REQUEST)
            Send(REQUEST_ICON, UI_CELL_SET, request - RECEIVED);        // the cells begin with RECEIVED
    }
    void SetMarkup(u32 id, const char16_t* text, GrColor color) const {
        CtlTextMlSetText(Child(id), text);
        CtlTextMlSetColor(Child(id), color);
    }
    void Refresh() override {
        Update();
        // This also updates an open tooltip.
        FrameSetTooltip(frame, 0, UiCtlInstance<CListingTip>, &m_id, sizeof m_id);
    }

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 2);
        // Placed with a copy, so `placer` stays where it is. The next line then skips the whole
        // icon column, 2 + 34 = 36, whether or not an icon is visible, and the names stay aligned.
        UiPlacer(placer).Place(Child(REQUEST_ICON), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, ICON_WIDTH - 2);
        PlaceColumns(placer, Child(NAME), Child(SIZE), Child(DISTRICT), Child(DESCRIPTION));
    }
};

// The row of a hero or a henchman. Its id is the hero's number or the henchman's agent.
template <bool IsHero>
class CCompanionRow : public CRow {
    enum : u32 { IN_PARTY_LABEL = NAME + 1 };

    void CreateTexts() override {
        constexpr u32 inPartyText = 57760;
        AddLine(NAME, nullptr);
        AddLine(IN_PARTY_LABEL, TextEncodeId(inPartyText));
    }
    void Update() override {
        // A henchman counts as a member if the player's party has one with this agent, a hero if
        // its data names an agent. Both cases end in ShowCompanion, so the rows look alike.
        if (!IsHero)
            return ShowCompanion(PtUtilGetAgentText(m_id), PyCliFindHenchman(PARTY_OWN, m_id) != nullptr);
        const HeroData* hero = CharCliFindHeroData(m_id);
        if (hero)
            ShowCompanion(PtUtilGetHeroText(*hero), hero->agent != 0);
    }
    void ShowCompanion(const char16_t* name, bool isMember) {
        CtlTextSetText(Child(NAME), name);
        UiStyleText(Child(NAME), UI_FONT_BODY, GetColor(isMember));
        // The label is always dimmed, but its shade depends on the selection, so it has to be set
        // again on each update.
        UiStyleText(Child(IN_PARTY_LABEL), UI_FONT_BODY, GetColor(true));
        Show(IN_PARTY_LABEL, isMember);
    }
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 6);
        // The label takes its space at the right first, so that a long name ends before it.
        placer.Place(Child(IN_PARTY_LABEL), ROW_RIGHT);
        placer.Place(Child(NAME), ROW_REST);
    }
};

// Holds what the lists have in common: one list control with the id LIST, reports to the parent,
// and the answer to the question for the selection. Derived classes create the control, and must
// include these Messages in their own, or PT_SEARCH_GET_SELECTED goes unanswered.
class CList : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CList::GetSelected>(PT_SEARCH_GET_SELECTED)}; }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != LIST)
            return;
        // Passes on only the fact that something happened, without an id. The parent then asks
        // with PT_SEARCH_GET_SELECTED, so it gets the selection that is valid at that moment.
        if (UiListIsDoubleClick(notify))
            FrameNotifyParent(frame, PT_SEARCH_NOTIFY_DOUBLE_CLICK);
        else if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED || notify.code == CTL_FRAME_LIST_NOTIFY_DESELECTED)
            FrameNotifyParent(frame, PT_SEARCH_NOTIFY_SELECTED);
    }
    intptr_t GetSelected() {
        // Stays 0 if nothing is selected, and also if the question arrives before OnCreate has
        // added the list.
        u32 id = 0;
        if (Child(LIST) && GetList(LIST))
            CtlFrameListGetSelection(GetList(LIST), &id);
        return id;
    }

protected:
    enum : u32 { LIST };

    ~CList() = default;
    void RefreshRows() const {
        CtlForEachChild(GetList(LIST), [](HFrame row) { UiCall(row, &CRow::Refresh); });
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(LIST), FILL); }
};

template <bool IsHero>
class CCompanionList : public CList {
public:
    static constexpr auto Messages() {
        return UiMessages{
            CList::Messages(),
            On<&CCompanionList::Fill>(PT_MEMBERSHIP_EVENTS, UI_MSG_PARTY_SET, UI_MSG_HERO_ACTIVATED, UI_MSG_HERO_ADDED,
                                      UI_MSG_HERO_DEACTIVATED, UI_MSG_HERO_APPEARANCE, UI_MSG_AGENT_LEVEL,
                                      UI_MSG_AGENT_PROFESSIONS, UI_MSG_AGENT_RENAMED, UI_MSG_AGENT_WATCHED,
                                      UI_MSG_AGENT_UNWATCHED),
        };
    }

    void OnCreate(FrameArg) override {
        // These flags leave the choice of a selected row to the control. CPartyList doesn't use
        // them and selects its first listing itself.
        AddList(LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT);
        Fill();
    }
    void Fill() {
        std::vector<UiRow> rows;
        if constexpr (IsHero)
            for (const HeroData* hero : PtUtilGetHeroesByProfession())
                rows.push_back({UiCtlInstance<CCompanionRow<true>>, hero->hero});
        else
            for (u32 cursor = 0; const u32 agent = CharCliNextWatchedAgent(cursor);)
                rows.push_back({UiCtlInstance<CCompanionRow<false>>, agent});
        // The order of the rows is the order in which the heroes or agents were returned above.
        UiListSetRows(GetList(LIST), rows);
        // An entry that was listed before may have joined, left or changed its name, so setting
        // the rows isn't enough and their contents are renewed too.
        RefreshRows();
    }
};

class CPartyList : public CList {
public:
    // The handlers differ in how much they redo. News about one listing refreshes its row, while
    // changes to the player's party, mode, district or chat filter can alter the texts of every
    // row. A preference affects only which rows exist and which groups are open, so Fill is
    // enough.
    static constexpr auto Messages() {
        return UiMessages{
            CList::Messages(), On<&CPartyList::OnListingChanged>(UI_MSG_SEARCH_CHANGED),
            On<&CPartyList::UpdateListing>(UI_MSG_SEARCH_ADDED, UI_MSG_SEARCH_REMOVED, UI_MSG_SEARCH_REQUEST_RECEIVED,
                                           UI_MSG_SEARCH_REQUEST_ENDED, UI_MSG_SEARCH_REQUEST_SENT),
            On<&CPartyList::RefreshAll>(PT_MEMBERSHIP_EVENTS, UI_MSG_PARTY_MODE, UI_MSG_CHAT_FILTER_CHANGED,
                                        UI_MSG_DISTRICT_NUMBER, UI_MSG_SEARCH_OWN),
            On<&CPartyList::OnPreferenceChanged>(PrMessageFlag),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 titleFont = 3;
        constexpr struct { u32 id, text, style; } titles[] = {
            {NAME, 47766, 0},
            {SIZE, 47767, CTL_TEXT_CENTRE},
            {DISTRICT, 47768, CTL_TEXT_CENTRE},
            {DESCRIPTION, 47769, 0},
        };
        Add(TITLE_BACKGROUND, UiCtlGroupSeparatorProc, UI_SEPARATOR_BAR);
        for (const auto& [id, text, style] : titles)
            FrameSetFont(AddLine(id, TextEncodeId(text), style), titleFont);
        AddList(LIST, CtlFrameListSelectProc);
        // Selects an entry only when the list is created. Later calls of Fill ignore the returned
        // id, so an update doesn't move the selection to the top.
        const u32 firstListing = Fill();
        if (firstListing)
            CtlFrameListSelectItem(GetList(LIST), firstListing);
    }

    void OnListingChanged(const PartySearchChangedMsg& change) { UpdateListing(change.id); }
    void UpdateListing(u32 listing) {
        // Renews the row that exists already. Fill follows because the change may also move the
        // listing to another category, alter its place or hide it. A new listing gets its row from
        // Fill, and that row draws itself in OnCreate.
        UiCall(UiListFindRow(GetList(LIST), UiCtlInstance<CListingRow>, listing), &CRow::Refresh);
        Fill();
    }
    void RefreshAll() {
        RefreshRows();
        Fill();
    }
    // Also the way in which a toggled group takes effect: OnChildNotify just stores the flag, and
    // Fill reads it here.
    void OnPreferenceChanged() { Fill(); }

    void OnChildNotify(const FrameNotify& notify) override {
        // Both are filled in by UiListIsGroupToggled and are read only if it returns true.
        // `category` is the id that Fill has given the group's title, so it fits the array of
        // flags.
        u32 category;
        bool isOpen;
        if (notify.childId == LIST && UiListIsGroupToggled(notify, category, isOpen))
            PrSetFlag(COLLAPSED_FLAGS[category], !isOpen);
        else
            CList::OnChildNotify(notify);
    }

private:
    enum : u32 { NAME = LIST + 1, SIZE, DISTRICT, DESCRIPTION, TITLE_BACKGROUND };
    // Indexed by the category itself, not by its position in PT_SEARCH_CATEGORY_ORDER. A new
    // category needs a flag of its own here.
    static constexpr PrFlag COLLAPSED_FLAGS[PARTY_SEARCH_CATEGORIES] = {
        PrFlagPartySearch1Closed, PrFlagPartySearch2Closed, PrFlagPartySearch3Closed, PrFlagPartySearch4Closed,
        PrFlagPartySearch5Closed,
    };

    // Returns true if the player doesn't want to see the listing because of its language.
    static bool IsFiltered(const PartySearchRecord& listing) {
        // A request in either direction overrides the language, so the player can always see and
        // answer it. Without one, a listing in another language is hidden, but only in regions
        // with language districts and while "all languages" is off.
        return PtUtilIsRegion2() && !GetRequest(listing.id) && !PrGetFlag(PrFlagPartySearchAllLanguages) &&
               listing.language != MsCliGetDistrictLanguage();
    }

    struct Category {
        // The pointers belong to the client, so Fill uses them at once and keeps only the ids in
        // the rows.
        std::vector<const PartySearchRecord*> listings;     // without those that are filtered
        // Includes the filtered ones, so that the title can tell how many are hidden.
        u32 totalCount = 0;
    };
    using Categories = std::array<Category, PARTY_SEARCH_CATEGORIES>;

    // Returns the listings of each category. Those with requests come first.
    static Categories GetCategories() {
        Categories categories;
        for (u32 cursor = 0; const PartySearchRecord* listing = PyCliSearchNextRecord(cursor);) {
            // The category is used as an index without a check, so it must be below
            // PARTY_SEARCH_CATEGORIES.
            Category& category = categories[listing->category];
            ++category.totalCount;
            if (!IsFiltered(*listing))
                category.listings.push_back(listing);
        }
        const auto getSortKey = [](const PartySearchRecord* listing) {
            // BOTH gives 3 - 3 = 0, SENT 1, RECEIVED 2 and NO_REQUEST 3. Within the same request
            // state the smaller `orderKey` comes first, and equal keys keep the client's order
            // because the sort is stable.
            const u32 requestOrder = BOTH - GetRequest(listing->id);    // BOTH is first, NO_REQUEST is last
            return std::pair(requestOrder, listing->orderKey);
        };
        for (Category& category : categories)
            std::ranges::stable_sort(category.listings, {}, getSortKey);
        return categories;
    }

    // Returns the name of the category with the number of its listings.
    static const char16_t* GetCategoryTitle(u32 id, const Category& category) {
        enum : u32 { ALL_SHOWN = 57884, SOME_SHOWN = 57885 };
        // With 5 listings of which 2 are filtered, 3 < 5 selects the text for a partly shown
        // category. If none is filtered the numbers are equal and the other text is used.
        const u32 shownCount = u32(category.listings.size());
        return TextEncodeIdArgs(shownCount < category.totalCount ? SOME_SHOWN : ALL_SHOWN,
                                {{TextEncoded1, TextEncodeId(PtUtilSearchCategoryText(id))},
                                 {TextNum1, shownCount},
                                 {TextNum2, category.totalCount}});
    }

    // Fills the list, and returns the id of the first visible listing, or 0.
    u32 Fill() {
        const Categories categories = GetCategories();
        std::vector<UiRow> rows;
        u32 firstVisible = 0;
        for (u32 id : PT_SEARCH_CATEGORY_ORDER) {
            const Category& category = categories[id];
            // A category whose listings are all filtered has no title either, even though its
            // `totalCount` isn't 0.
            if (category.listings.empty())
                continue;
            const bool isOpen = !PrGetFlag(COLLAPSED_FLAGS[id]);
            rows.push_back(UiGroupTitle(id, GetCategoryTitle(id, category), isOpen));
            // Listings of a closed category are added as well, marked as not open, so they remain
            // part of the list while they are hidden.
            for (const PartySearchRecord* listing : category.listings)
                rows.push_back({UiCtlInstance<CListingRow>, listing->id, isOpen});
            // Set once, by the first open category that has listings. If the first category is
            // closed and the second is open, the result is the second one's front listing, and if
            // all are closed it is 0.
            if (isOpen && !firstVisible)
                firstVisible = category.listings.front()->id;
        }
        UiListSetRows(GetList(LIST), rows);
        return firstVisible;
    }

    void Arrange(UiPlacer& placer) override {
        UiPlacer titles = placer;
        placer.AddGap(MARGINS_TOP, FontHeight() + 8);
        // The titles get the strip that `placer` has just given up. With a font height of 16 it is
        // 16 + 8 = 24 high.
        titles.remaining.bottom = placer.remaining.top;
        // Uses a copy, because the background covers the whole strip and would otherwise leave no
        // room for the titles.
        UiPlacer(titles).Place(Child(TITLE_BACKGROUND), FILL);
        // Rows start inside the list's border and skip the icon column, so the titles must add
        // both to stand above their columns.
        titles.AddGap(MARGINS_LEFT, FrameGetInsets(Child(LIST)).left + ICON_WIDTH);
        PlaceColumns(titles, Child(NAME), Child(SIZE), Child(DISTRICT), Child(DESCRIPTION));
        CList::Arrange(placer);
    }
};

}  // namespace

intptr_t PtSearchPartyListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPartyList>(msg, a, b);
}
// The template argument decides what the ids of the rows mean, and with it what
// PT_SEARCH_GET_SELECTED returns: a hero's number for true, a henchman's agent for false.
intptr_t PtSearchHeroListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCompanionList<true>>(msg, a, b);
}
intptr_t PtSearchHenchmanListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCompanionList<false>>(msg, a, b);
}
