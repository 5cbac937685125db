#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Client/PendingChange.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Observe/ObMatch.h"
#include "Ui/Game/Observe/ObPicker.h"
#include "Ui/Game/Observe/Observe.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

#include <cmath>

namespace {

constexpr u32 AUTO_NOTIFY_DUE = 6;                // from CAutoObserve: the next match should be picked

// A check box for picking the next match automatically. While it is checked, it counts down to the next pick.
class CAutoObserve : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textLabel = 50512;
        FrameCreate(frame, CTL_BTN_CHECK | SIZES, CHILD_SWITCH, UiCtlBtnProc, TextEncodeId(textLabel));
        FrameSetFont(AddText(CHILD_COUNTDOWN, nullptr, CTL_TEXT_SINGLE_LINE), UI_FONT_LABEL);
        Send(CHILD_SWITCH, CTL_BTN_SET_CHECKED, PrGetFlag(PrFlagObserverNextMatch));
        Restart();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_SWITCH, CTL_BTN_NOTIFY_CLICK))
            return;
        PrSetFlag(PrFlagObserverNextMatch, Send(CHILD_SWITCH, CTL_BTN_IS_CHECKED) != 0);
        Restart();
    }
    void OnTimer(const FrameTimerMsg&) override {
        SetCountdown(m_seconds - 1);
        if (!m_seconds)
            FrameNotifyParent(frame, AUTO_NOTIFY_DUE);
    }

    void Restart() {
        constexpr u32 seconds = 15;
        const bool isOn = PrGetFlag(PrFlagObserverNextMatch);
        FrameShow(Child(CHILD_COUNTDOWN), isOn);
        FrameInvalidateLayout(frame);
        SetCountdown(isOn ? seconds : 0);
    }

private:
    enum : u32 { CHILD_SWITCH, CHILD_COUNTDOWN };

    void SetCountdown(u32 seconds) {
        enum : u32 { TEXT_CLOCK = 1130, TEXT_NEXT_MATCH = 50511 };
        m_seconds = seconds;
        const std::u16string minutesText = StrFormatW(u"%02u", seconds / 60);
        const std::u16string secondsText = StrFormatW(u"%02u", seconds % 60);
        const char16_t* clock =
            TextEncodeIdArgs(TEXT_CLOCK, {{TextStr1, minutesText.c_str()}, {TextStr2, secondsText.c_str()}});
        const char16_t* label = TextConcat(TextEncodeId(TEXT_NEXT_MATCH), TextEncodePlain(u" "));
        CtlTextSetText(Child(CHILD_COUNTDOWN), TextConcat(label, clock));
        FrameKillTimer(frame, 0);
        if (seconds)
            FrameSetTimer(frame, 0, 1);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_COUNTDOWN), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        placer.Place(Child(CHILD_SWITCH), UiPlacer::ROW);
    }

    u32 m_seconds = 0;
};

ObPicker s_picker;                                // outlives the window, which is closed for each match that is watched

class CGameSelect : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CGameSelect::OnMatchesReceived>(UI_MSG_OBSERVABLES_ARRIVED),
            On<&CGameSelect::OnWatchEnded>(UI_MSG_WATCH_ENDED),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_CLOSE = 40, TEXT_WATCH = 827, TEXT_INTRODUCTION = 831, TEXT_NO_MATCHES = 832 };
        AddText(CHILD_INTRODUCTION, TextEncodeId(TEXT_INTRODUCTION));
        // This text takes the place of the list if there are no matches. Like the list, it is in a view with a border.
        CtlTextSetText(AddList(CHILD_NO_MATCHES, CtlTextProc, CTL_TEXT_CENTRE), TextEncodeId(TEXT_NO_MATCHES));
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_AUTO, UiCtlInstance<CAutoObserve>);
        AddList(CHILD_LIST, CtlFrameListProc);
        FrameShow(Child(CHILD_LIST), false);
        FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_CARD, ObGameCardProc);
        AddButton(CHILD_CLOSE, TEXT_CLOSE);
        AddButton(CHILD_WATCH, TEXT_WATCH);
        SelectGame(UI_NO_ROW);
        RegisterMessages({UI_MSG_OBSERVABLES_ARRIVED});    // OnTimer may receive the list immediately
        OnTimer({});                              // requests the list now, and then regularly
    }
    void OnTimer(const FrameTimerMsg&) override {
        constexpr f32 seconds = 15.5f;            // a list that is up to 15 seconds old isn't requested again
        FrameSetTimer(frame, 0, seconds);
        MsCliRequestObservableList();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LIST)
            OnListNotify(notify);
        else if (notify.Is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameClose(frame);
        else if (notify.Is(CHILD_WATCH, CTL_BTN_NOTIFY_CLICK))
            Watch(m_selected);
        else if (notify.Is(CHILD_AUTO, AUTO_NOTIFY_DUE))
            WatchNext();
    }

    // Called when the server has sent the list. If no match is selected yet, selects the first visible one.
    void OnMatchesReceived() {
        UpdateList();
        s_picker.SetOffered(GetGames(true));
        const auto first = std::ranges::find_if(m_games, &Game::isInExpandedGroup);
        SelectGame(m_selected == UI_NO_ROW && first != m_games.end() ? first->id : m_selected);
        FrameShow(Child(CHILD_LIST), !m_games.empty());
        FrameShow(Child(CHILD_NO_MATCHES), m_games.empty());
        FrameInvalidateLayout(frame);
    }
    void OnWatchEnded() {
        if (m_pendingGame.IsPending())
            OnWatchFailed();
    }

private:
    enum : u32 { CHILD_INTRODUCTION, CHILD_LIST, CHILD_NO_MATCHES, CHILD_CLOSE, CHILD_WATCH, CHILD_AUTO, CHILD_CARD };

    struct Game { u32 id; bool isInExpandedGroup; };

    std::set<u32> GetGames(bool areGroupsExpanded) const {
        std::set<u32> games;
        for (const Game& game : m_games)
            if (game.isInExpandedGroup == areGroupsExpanded)
                games.insert(game.id);
        return games;
    }

    struct ListedMatch {
        ObGroup group;
        const ObservableMatch* match;
    };
    // Returns the matches sorted by their group, then by their duration, the shortest first.
    static std::vector<ListedMatch> GetSortedMatches() {
        std::vector<ListedMatch> matches;
        for (u32 index = 0; const ObservableMatch* match = MsCliGetObservable(index); ++index)
            if (match->game && match->game != UI_NO_ROW)
                matches.push_back({ObMatchGetGroup(*match), match});
        std::ranges::stable_sort(matches, {}, [](const ListedMatch& listed) {
            return std::pair(listed.group.id, listed.match->minutes);
        });
        return matches;
    }
    // Lists the matches, with a title above each group.
    void UpdateList() {
        const HFrame list = GetList(CHILD_LIST);
        std::vector<UiRow> rows;
        m_games.clear();
        u32 previousGroup = UI_NO_ROW;
        for (const auto& [group, match] : GetSortedMatches()) {
            const bool isOpen = UiListIsGroupOpen(list, group.id, group.isOpen);
            if (group.id != previousGroup)
                rows.push_back(UiGroupTitle(group.id, group.title, isOpen));
            previousGroup = group.id;
            rows.push_back({.procedure = ObGameEntryProc, .id = match->game, .isShown = isOpen, .param = match});
            m_games.push_back({match->game, isOpen});
        }
        UiListSetRows(list, rows);
        UiListSelect(list, m_selected, m_selected);
    }
    void OnListNotify(const FrameNotify& notify) {
        const bool isOtherSelected = UiListUpdateChosen(notify, m_selected);    // updates m_selected
        if (isOtherSelected)
            SelectGame(m_selected);
        if (UiListIsDoubleClick(notify)) {
            Send(CHILD_WATCH, CTL_BTN_CLICK);
            return;
        }
        u32 group;
        bool isOpen;
        if (UiListIsGroupToggled(notify, group, isOpen)) {
            ObMatchSaveGroup(group, isOpen);
            UpdateList();
        }
    }

    void SelectGame(u32 game) {
        UiListSelect(GetList(CHILD_LIST), m_selected, game);
        Send(CHILD_CARD, OB_CARD_SET, game == UI_NO_ROW ? 0 : game);
        Enable(CHILD_WATCH, game != UI_NO_ROW && !m_pendingGame.IsPending());
    }
    // Starts to watch the match. Returns false if it can't be watched any more.
    bool Watch(u32 game) {
        if (!game || !MsCliFindObservable(game))
            return false;
        m_pendingGame.Request(game);
        SelectGame(game);
        MsCliObserveGame(game);
        return true;
    }
    // Called when the server has refused to show the chosen match, or hasn't answered.
    void OnWatchFailed() {
        m_pendingGame.Reset();
        UiCall(Child(CHILD_AUTO), &CAutoObserve::Restart);
        SelectGame(m_selected);
    }
    // Watches another match. Those in collapsed groups are excluded.
    void WatchNext() {
        const bool isWatching = !m_pendingGame.IsPending() && Watch(s_picker.Pick(GetGames(false)));
        if (!isWatching)
            UiCall(Child(CHILD_AUTO), &CAutoObserve::Restart);
    }

    // The list is above the card of the selected match.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 120;
        const f32 gap = std::ceil(FontHeight() / 2);
        for (u32 id : {CHILD_INTRODUCTION, CHILD_AUTO}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, gap);
        }
        placer.PlaceButtons({Child(CHILD_CLOSE), Child(CHILD_WATCH)}, buttonWidth);
        placer.AddGap(MARGINS_BOTTOM, gap);
        PlaceCard(placer, gap);
        placer.Place(Child(CHILD_LIST), FILL);
        placer.Place(Child(CHILD_NO_MATCHES), FILL);
    }
    // Places the card at the bottom. It is hidden if there is no list, or if it would take up more than half of the
    // space.
    void PlaceCard(UiPlacer& placer, f32 gap) const {
        const HFrame card = Child(CHILD_CARD);
        const FrameSize available = {placer.remaining.Width(), placer.remaining.Height()};
        if (!placer.isMeasuring) {
            const f32 height = FrameGetDesiredSize(card, available).height;
            FrameShow(card, IsShown(CHILD_LIST) && height <= available.height / 2);
        }
        const FrameSize placedSize = placer.Place(card, MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT);
        if (placedSize.height)
            placer.AddGap(MARGINS_BOTTOM, gap);
    }

    std::vector<Game> m_games;                    // those in the list, in its order
    u32  m_selected = UI_NO_ROW;
    TPendingChange<u32> m_pendingGame{[this] { OnWatchFailed(); }};    // the match that the player has chosen to watch
};

}  // namespace

intptr_t ObGameSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGameSelect>(msg, a, b); }
