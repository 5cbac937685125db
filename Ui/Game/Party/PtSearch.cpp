/*
 * Runs the window for finding companions or another party, with one page each for parties, heroes
 * and henchmen, and lets a leader advertise the party. It keeps no copy of the game data: client
 * events lead to UpdateAll, which reads the current state again and sets the pages, the buttons
 * and the status from it. GetButtonStates decides from the current page and its selected id which
 * buttons appear, and OnButtonClicked turns a click into a client request or a message to other
 * windows. A double click in a list runs the first enabled button, so it depends on the state that
 * Update has left.
 */
#include "Ui/Game/Party/PtSearch.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiCtlSmall.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Party/PtSearchList.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

// False in guild halls and on maps limited to one, where no second party could join. The result
// decides both whether the parties page gets a list and whether a leader sees the advert controls.
bool MapAllowsListings() {
    const MapRecord& map = PtUtilGetMap();
    return map.kind != MAP_KIND_GUILD_HALL && map.maxParty != 1 && map.maxPlayers != 1;
}

// The party search window. The leader can advertise the party in it, which adds a listing that other parties see.
class CSearch : public CUiPage {
public:
    // These events cover what the pages, buttons and status text are computed from. If one of
    // those starts to depend on something else, its event belongs here too, or the window will
    // show old state until another event arrives.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSearch::OnQueryIsOpen>(UI_MSG_PARTY_SEARCH_IS_OPEN), On<&CSearch::OnListingAdded>(UI_MSG_SEARCH_ADDED),
            On<&CSearch::OnListingChanged>(UI_MSG_SEARCH_CHANGED),
            On<&CSearch::OnOwnListingChanged>(UI_MSG_SEARCH_OWN, UI_MSG_PARTY_LEADER),
            On<&CSearch::OnOtherEvent>(PT_MEMBERSHIP_EVENTS, UI_MSG_AGENT_WATCHED, UI_MSG_AGENT_UNWATCHED,
                                       UI_MSG_HERO_ADDED, UI_MSG_HERO_APPEARANCE, UI_MSG_HERO_ACTIVATED,
                                       UI_MSG_HERO_DEACTIVATED, UI_MSG_PARTY_SET, UI_MSG_SEARCH_REQUEST_RECEIVED,
                                       UI_MSG_SEARCH_REQUEST_ENDED, UI_MSG_SEARCH_REQUEST_SENT, UI_MSG_DISTRICT_NUMBER,
                                       PrMessageFlag),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_PARTIES = 52140, TEXT_HEROES = 52139, TEXT_HENCHMEN = 52138 };
        CreateChildren();
        const u32 previousTab = GmContextGet().partySearchTab;      // adding the pages changes it
        CtlPageAdd(Child(PAGES), TextEncodeId(TEXT_PARTIES), 0, PARTIES,
                   MapAllowsListings() ? PtSearchPartyListProc : nullptr);
        CtlPageAdd(Child(PAGES), TextEncodeId(TEXT_HEROES), 0, HEROES, PtSearchHeroListProc);
        CtlPageAdd(Child(PAGES), TextEncodeId(TEXT_HENCHMEN), 0, HENCHMEN, PtSearchHenchmanListProc);
        // Restores the remembered tab. UpdatePages has to follow, because that tab may have
        // nothing to list on this map and then another one must be selected.
        Send(PAGES, CTL_PAGE_SELECT, previousTab);
        UpdatePages();
        ShowAdvert();
        Update();
        NotifyWindows(UI_MSG_PARTY_SEARCH_OPENED);
    }
    void OnDestroy() override { NotifyWindows(UI_MSG_PARTY_SEARCH_CLOSED); }
    void OnMeasure(const FrameMeasureMsg&) override {}

    // Answers a broadcast question. When no such window exists nobody writes to `isOpen`, so the
    // sender has to set it to false beforehand.
    void OnQueryIsOpen(bool& isOpen) { isOpen = true; }
    // Every event may change the pages and the buttons. Some also concern the listing of the player's party.
    void UpdateAll(bool hasOwnListingChanged) {
        if (hasOwnListingChanged)
            ShowAdvert();
        // UpdatePages can select a different page, and Update reads the current page and its
        // selection, so this order matters.
        UpdatePages();
        Update();
    }
    void OnListingAdded(u32 listing) { UpdateAll(listing == PyCliSearchGetOwnId()); }
    void OnListingChanged(const PartySearchChangedMsg& change) { UpdateAll(change.id == PyCliSearchGetOwnId()); }
    // A change of leader comes here as well, since ShowAdvert shows its controls only to the
    // leader.
    void OnOwnListingChanged() { UpdateAll(true); }
    void OnOtherEvent() { UpdateAll(false); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == PAGES) {
            OnPagesNotify(notify);
        } else if (notify.Is(DESCRIPTION, CTL_EDIT_NOTIFY_ENTER)) {
            Advertise();
        } else if (notify.childId == CATEGORY) {
            // Choosing a category changes an existing advert at once. Without an advert the choice
            // just waits in the control until Advertise reads it.
            if (notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN && PyCliSearchGetAdvert())
                Advertise();
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            OnButtonClicked(notify.childId);
        }
    }

private:
    // The values serve as page ids, as the remembered tab and as numbers from 0 to PAGE_COUNT - 1
    // for the search in UpdatePages, so they must stay contiguous.
    enum : u32 { PARTIES, HEROES, HENCHMEN, PAGE_COUNT };
    // Update loops from ACCEPT to REPORT, so the ten action buttons must stay together at the
    // front. A button added outside that range is neither shown nor enabled by GetButtonStates.
    enum : u32 {
        ACCEPT, ADD_HERO, ADD_HENCHMAN, DECLINE, CLOSE, JOIN, KICK, WITHDRAW, WHISPER, REPORT,
        ALL_LANGUAGES, ADVERTISE, DESCRIPTION, PAGES, STATUS, CATEGORY,
    };

    u32 GetCurrentPage() const { return u32(Send(PAGES, CTL_PAGE_GET_CURRENT)); }
    // The meaning of the id depends on the page: a listing, a hero's number or a henchman's agent.
    // It is 0 if the page has no window or nothing is selected.
    u32 GetSelectedId() const {
        const HFrame page = HFrame(Send(PAGES, CTL_PAGE_GET, GetCurrentPage()));
        return page ? u32(FrameSendMessage(page, PT_SEARCH_GET_SELECTED)) : 0;
    }

    void OnPagesNotify(const FrameNotify& notify) {
        // Remembers the tab for the next time the window opens. The code then continues to Update
        // below, as a new page brings its own selection and buttons.
        if (notify.code == CTL_PAGE_NOTIFY_CHANGED)
            GmContextGet().partySearchTab = notify.a.U32();
        // The page control wraps what a list reports in a CtlPageNotify. The code is compared
        // first because `a` refers to that struct only for this kind of notification.
        const bool isDoubleClick =
            notify.code == CTL_PAGE_NOTIFY_PAGE && notify.a.Ref<CtlPageNotify>().code == PT_SEARCH_NOTIFY_DOUBLE_CLICK;
        if (isDoubleClick)
            ClickFirstEnabledButton();
        else if (notify.code >= FRAME_NOTIFY_USER)
            Update();
    }

    void CreateChildren() {
        constexpr u32 textAllLanguages = 57829;
        constexpr struct { u32 id, text; } buttons[] = {
            {ACCEPT, 1219}, {ADD_HERO, 57768}, {ADD_HENCHMAN, 57765}, {DECLINE, 1220}, {CLOSE, 40},
            {JOIN, 1210}, {KICK, 1209}, {WITHDRAW, 1211}, {WHISPER, 39926}, {REPORT, 77606},
        };
        AddText(STATUS, nullptr);
        for (const auto& [id, text] : buttons)
            AddButton(id, text);
        Add(ALL_LANGUAGES, UiCtlBtnProc, CTL_BTN_CHECK, TextEncodeId(textAllLanguages));
        CreateAdvertControls();
        Add(PAGES, UiPageTabProc);
    }
    // Creates the button, the description and the category for advertising the player's party.
    void CreateAdvertControls() {
        enum : u32 { TEXT_ADVERTISE = 53637, TEXT_HINT = 57316 };
        const HFrame button = Add(ADVERTISE, UiCtlBtnProc, CTL_BTN_CHECK, TextEncodeId(TEXT_ADVERTISE));
        // Each click on this button either posts or removes the advert, so the second half of a
        // double click would undo the first.
        FrameSetDoubleClicks(button, FRAME_DOUBLE_CLICKS_IGNORE);
        Add(DESCRIPTION, UiCtlEditReleaseFocusProc, CTL_EDIT_INPUT_METHODS);
        Send(DESCRIPTION, CTL_EDIT_SET_MAX_LENGTH, std::size(PartySearchRecord().description));
        Send(DESCRIPTION, CTL_EDIT_SET_HINT, TextEncodeId(TEXT_HINT));
        Add(CATEGORY, UiDropListProc);
        for (u32 category : PT_SEARCH_CATEGORY_ORDER)
            CtlDropListAddItem(Child(CATEGORY), TextEncodeId(PtUtilSearchCategoryText(category)), category);
        // Advertise reads the category even if the player has never opened the list, so something
        // has to be selected from the start.
        Send(CATEGORY, CTL_DROP_LIST_SELECT, 0);
    }

    // Disables the pages that have nothing to list. If the current page is one of them, selects the next enabled one.
    void UpdatePages() const {
        u32 cursor = 0;
        const u32 firstHenchman = CharCliNextWatchedAgent(cursor);      // of those that can be hired here
        const bool hasHenchmen = firstHenchman != 0;
        const bool hasHeroes = !(MsCliGetMapFlags() & MAP_NO_HEROES) && !PtUtilGetHeroesByProfession().empty();
        Send(PAGES, hasHeroes ? CTL_PAGE_ENABLE : CTL_PAGE_DISABLE, HEROES);
        Send(PAGES, hasHenchmen ? CTL_PAGE_ENABLE : CTL_PAGE_DISABLE, HENCHMEN);
        // Starts at the current page, so that one stays selected if it is enabled. With HENCHMEN
        // (2) current but disabled, step 1 gives (2 + 1) % 3 = 0, which is PARTIES, and step 2
        // gives HEROES. If no page is enabled, the selection stays as it is.
        for (u32 step = 0; step < PAGE_COUNT; ++step) {
            const u32 page = (GetCurrentPage() + step) % PAGE_COUNT;
            if (Send(PAGES, CTL_PAGE_IS_ENABLED, page)) {
                Send(PAGES, CTL_PAGE_SELECT, page);
                return;
            }
        }
    }

    // Shows how the party is advertised, but doesn't replace a description that the player is typing.
    void ShowAdvert() const {
        const bool mayAdvertise = MapAllowsListings() && PyCliIsLeader();
        for (u32 id : {ADVERTISE, DESCRIPTION, CATEGORY})
            Show(id, mayAdvertise);
        const std::optional<PartyAdvert> advert = PyCliSearchGetAdvert();
        // The check mark follows the client's advert and not the last click, so it also goes out
        // when the listing disappears for another reason.
        Send(ADVERTISE, CTL_BTN_SET_CHECKED, bool(advert));
        // Without an advert the description and category keep their contents, so the player can
        // post the same text again.
        if (advert) {
            CtlDropListSelectValue(Child(CATEGORY), advert->category);
            if (!FrameHasFocus(Child(DESCRIPTION)))
                CtlEditSetText(Child(DESCRIPTION), advert->description.c_str());
        }
    }

    // Returns a sentence about the current page, or about how the player's party is advertised.
    const char16_t* GetStatusText() const {
        enum : u32 {
            HEROES_TEXT = 57769, HENCHMEN_LEADER_TEXT = 57766, HENCHMEN_MEMBER_TEXT = 57767,
            PARTIES_LEADER_TEXT = 52135, NOT_ADVERTISED_TEXT = 57318, ADVERTISED_TEXT = 57317,
            ADVERTISED_WITHOUT_DESCRIPTION_TEXT = 57764,
        };
        const TextArg leader = {TextEncoded1, PtUtilGetLeaderName(PARTY_OWN)};
        if (GetCurrentPage() == HEROES)
            return TextEncodeId(HEROES_TEXT);
        if (GetCurrentPage() == HENCHMEN)
            return PyCliIsLeader() ? TextEncodeId(HENCHMEN_LEADER_TEXT)
                                   : TextEncodeIdArgs(HENCHMEN_MEMBER_TEXT, {leader});
        if (PyCliIsLeader())
            return TextEncodeId(PARTIES_LEADER_TEXT);
        // From here on the player is a member looking at the parties page, and the sentence tells
        // what the leader has done.
        const PartySearchRecord* ownListing = PyCliSearchGetRecord(PyCliSearchGetOwnId());
        if (!ownListing)
            return TextEncodeIdArgs(NOT_ADVERTISED_TEXT, {leader});
        return TextEncodeIdArgs(*ownListing->description ? ADVERTISED_TEXT : ADVERTISED_WITHOUT_DESCRIPTION_TEXT,
                                {{TextStr1, ownListing->leaderName}, {TextStr2, ownListing->description}});
    }

    // An id that is missing from the returned list means a hidden button, while `isEnabled` =
    // false means one that is visible but can't be clicked.
    struct ButtonState {
        u32  id;
        bool isEnabled;
    };
    // Returns the buttons for what the player can do with the selected entry. All others are hidden.
    std::vector<ButtonState> GetButtonStates() const {
        const u32 selected = GetSelectedId();
        switch (GetCurrentPage()) {
        case HEROES:
            // Exactly one of the two buttons is enabled: a hero with an agent is already in the
            // party and can only be removed. There is no check for the leader here, unlike for
            // henchmen.
            if (const HeroData* hero = CharCliFindHeroData(selected)) {
                const bool isMember = hero->agent != 0;
                return {{ADD_HERO, !isMember}, {KICK, isMember}};
            }
            break;
        case HENCHMEN:
            if (selected && PyCliIsLeader()) {
                const bool isMember = PyCliFindHenchman(PARTY_OWN, selected);
                return {{ADD_HENCHMAN, !isMember}, {KICK, isMember}};
            }
            break;
        case PARTIES:
            if (const PartySearchRecord* listing = PyCliSearchGetRecord(selected))
                return GetListingButtons(*listing);
            break;
        }
        return {};
    }
    // Returns the buttons for a party's listing. Only leaders can send, withdraw and answer requests.
    static std::vector<ButtonState> GetListingButtons(const PartySearchRecord& listing) {
        // The listing's leader is the one to whisper to, so for the leader of this party the
        // button stays visible but disabled.
        if (listing.id == PyCliSearchGetOwnId())
            return {{WHISPER, !PyCliIsLeader()}};
        std::vector<ButtonState> buttons = {{WHISPER, true}, {REPORT, listing.district == MsCliGetDistrictNumber()}};
        if (!PyCliIsLeader())
            return buttons;
        // Both parties must fit into the map's limit together. With a limit of 8, parties of 3 and
        // 5 fit, as 8 <= 8, but 4 and 5 make 9, and then "Join" or "Accept" is visible but
        // disabled.
        const bool wouldFit = PtUtilGetPartySize(PARTY_OWN) + listing.size <= PtUtilGetMapPartyLimit();
        const bool hasSent = PyCliSearchHasSent(listing.id);
        const bool hasReceived = PyCliSearchHasReceived(listing.id);
        if (hasSent && hasReceived)
            return buttons;                         // both parties have agreed, so there is nothing left to do
        // "Join" stays visible though disabled, so it keeps its place in the row and "Withdraw"
        // appears next to it.
        if (hasSent) {
            buttons.push_back({JOIN, false});
            buttons.push_back({WITHDRAW, true});
        } else if (hasReceived) {
            // Only accepting depends on the size. A request from a party that is too large can
            // still be declined.
            buttons.push_back({ACCEPT, wouldFit});
            buttons.push_back({DECLINE, true});
        } else {
            buttons.push_back({JOIN, wouldFit});
        }
        return buttons;
    }

    void Update() const {
        const std::vector<ButtonState> buttons = GetButtonStates();
        // CLOSE is never in the list from GetButtonStates, so it is handled separately and is
        // always available. Hidden buttons are disabled too, which ClickFirstEnabledButton relies
        // on, as it doesn't check whether a button is visible.
        for (u32 id = ACCEPT; id <= REPORT; ++id) {
            const auto button = std::ranges::find(buttons, id, &ButtonState::id);
            Show(id, id == CLOSE || button != buttons.end());
            Enable(id, id == CLOSE || (button != buttons.end() && button->isEnabled));
        }
        const bool districtsHaveLanguages = PtUtilIsRegion2();
        Show(ALL_LANGUAGES, districtsHaveLanguages);
        Send(ALL_LANGUAGES, CTL_BTN_SET_CHECKED, PrGetFlag(PrFlagPartySearchAllLanguages));
        CtlTextSetText(Child(STATUS), GetStatusText());
    }

    void ClickFirstEnabledButton() {
        // Stops after the first hit, so one double click causes one action: a hero who isn't in
        // the party is added, one who is gets removed. "Withdraw" and "Decline" are left out, so a
        // double click can't cancel a request.
        for (u32 id : {JOIN, ACCEPT, ADD_HERO, ADD_HENCHMAN, KICK})
            if (FrameIsEnabled(Child(id)))
                return OnButtonClicked(id);
    }

    // Advertises the party with the typed description and the chosen category. `answeredListing` is a listing that the
    // player wants to join, or 0.
    void Advertise(u32 answeredListing = 0) const {
        const std::u16string description = CtlEditGetText(Child(DESCRIPTION));
        const u32 category = u32(CtlDropListGetValue(Child(CATEGORY)));
        const std::optional<PartyAdvert> advert = PyCliSearchGetAdvert();
        // A new description needs a new post, a new category alone is sent by itself, and if
        // neither differs nothing is sent. With "abc" advertised, typing "abd" posts again, while
        // keeping "abc" and choosing another category just sets the type. `answeredListing` goes
        // out only with a post, which is why JOIN passes it only when there is no advert yet.
        if (!advert || description != advert->description)
            PyCliSearchPost(category, description.c_str(), answeredListing);
        else if (category != advert->category)
            PyCliSearchSetType(category);
    }

    void OnButtonClicked(u32 id) {
        const u32 selected = GetSelectedId();
        // On the other pages `selected` isn't a listing's id, so the result means something only
        // for WHISPER and REPORT, which GetButtonStates offers only for listings.
        const PartySearchRecord* listing = PyCliSearchGetRecord(selected);
        const char16_t* leaderName = listing ? listing->leaderName : u"";
        switch (id) {
        case ALL_LANGUAGES:
            // The check mark isn't set here: Update takes it from the preference.
            PrSetFlag(PrFlagPartySearchAllLanguages, !PrGetFlag(PrFlagPartySearchAllLanguages));
            break;
        case ADVERTISE:
            if (Send(ADVERTISE, CTL_BTN_IS_CHECKED))
                Advertise();
            else
                PyCliSearchRemove();
            break;
        case CLOSE:
            FrameClose(frame);
            break;
        case JOIN:
            // A party joins another one by accepting its listing, for which it needs a listing of its own.
            if (PyCliSearchGetAdvert())
                PyCliSearchAccept(selected);
            else
                Advertise(selected);
            break;
        case ACCEPT:
            PyCliSearchAccept(selected);
            break;
        // Refusing a received request and taking back a sent one are the same call, told apart by
        // the client from the listing.
        case DECLINE:
        case WITHDRAW:
            PyCliSearchDecline(selected);
            break;
        case WHISPER:
            NotifyWindows(UI_MSG_WHISPER_TO, leaderName);
            break;
        case REPORT: {
            const ReportPlayerMsg report = {0, leaderName};
            NotifyWindows(UI_MSG_REPORT_PLAYER, report);
            break;
        }
        case ADD_HERO:
            CharCliRequestHeroAdd(selected);
            break;
        case ADD_HENCHMAN:
            PyCliAddHenchman(selected);
            break;
        case KICK:
            // Heroes are removed by their number, henchmen by their agent. The parties page never
            // offers this button.
            if (GetCurrentPage() == HEROES)
                CharCliRequestHeroRemove(selected);
            else
                PyCliKickHenchman(selected);
            break;
        }
    }

    static constexpr f32 GAP = 8;                   // between children

    // From the top: the status, how the party is advertised, the pages, and the buttons.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 lineHeight = 32;
        placer.Place(Child(STATUS), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, GAP);
        if (IsShown(ADVERTISE)) {
            UiPlacer line = placer;
            placer.AddGap(MARGINS_TOP, lineHeight);
            line.remaining.bottom = placer.remaining.top;       // the line is what `placer` has given up
            PlaceAdvert(line);
            placer.AddGap(MARGINS_TOP, GAP);
        }
        // The gap is added only if the button has taken up space, so regions without language
        // districts have no hole here.
        if (placer.Place(Child(ALL_LANGUAGES), UiPlacer::STACK).height > 0)
            placer.AddGap(MARGINS_TOP, GAP);
        // The row is placed with a copy of `placer`, which therefore doesn't shrink by itself. Its
        // height has to be taken off below before the pages fill the rest: a row 24 high takes 24
        // + 8 = 32 from the bottom.
        const f32 bottomRowHeight = PlaceBottomRow(placer);
        placer.AddGap(MARGINS_BOTTOM, bottomRowHeight + GAP);
        placer.Place(Child(PAGES), FILL);
    }
    void PlaceAdvert(UiPlacer& line) const {
        constexpr f32 categoryWidth = 130;
        line.Place(Child(ADVERTISE), UiPlacer::ROW);
        line.AddGap(MARGINS_LEFT, GAP);
        line.Place(Child(CATEGORY), UiPlacer::ROW, {MARGINS_WIDTH_EXACT, categoryWidth});
        line.AddGap(MARGINS_LEFT, GAP);
        // Must be placed last, as it takes whatever width the button and the category have left.
        line.Place(Child(DESCRIPTION), ROW_REST);
    }
    // Places the buttons that are shown, and returns the height of the row.
    f32 PlaceBottomRow(UiPlacer row) const {
        constexpr f32 buttonWidth = 100;
        f32 height = 0;
        // "Withdraw" and "Decline" are last, so that they don't appear where "Join" was: a second click would hit them.
        for (u32 id : {WHISPER, REPORT, CLOSE, KICK, ADD_HENCHMAN, ADD_HERO, JOIN, ACCEPT, WITHDRAW, DECLINE}) {
            // Buttons are placed from the outside inwards, so "Close" ends up at the right edge
            // and later ones to its left. "Whisper" and "Report" grow from the left edge instead.
            const u32 side = id == WHISPER || id == REPORT ? MARGINS_LEFT : MARGINS_RIGHT;
            const FrameSize size =
                row.Place(Child(id), side | MARGINS_BOTTOM | MARGINS_TAKE_WIDTH, {MARGINS_WIDTH_MIN, buttonWidth});
            // A button without width gets no gap either, so the visible ones close up. Each
            // visible one moves the next by its width, at least 100, plus 8.
            row.AddGap(side, size.width > 0 ? GAP : 0);
            height = std::max(height, size.height);
        }
        return height;
    }
};

}  // namespace

intptr_t PtSearchProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSearch>(msg, a, b); }
