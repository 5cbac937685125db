#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Client/PendingChange.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Observe/ObMatch.h"
#include "Ui/Game/Observe/ObPicker.h"
#include "Ui/Game/Observe/Observe.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

#include <cmath>

namespace {

// A check box; while it is ticked it counts down to the moment at which the next match is to be chosen.
enum : u32 { AUTO_RESTART = 64 };
enum : u32 { AUTO_NOTIFY_DUE = 6 };

class CAutoObserve : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 label = 50512;
        FrameCreate(frame, CTL_BTN_CHECK | SIZES, CHILD_SWITCH, UiCtlBtnProc, TextEncodeId(label));
        FrameSetFont(AddText(CHILD_COUNTDOWN, nullptr, CTL_TEXT_SINGLE_LINE | SIZES), UI_FONT_LABEL);
        Send(CHILD_SWITCH, CTL_BTN_SET_CHECKED, PrGetFlag(PrFlagObserverNextMatch));
        Restart();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_SWITCH || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        PrSetFlag(PrFlagObserverNextMatch, Send(CHILD_SWITCH, CTL_BTN_IS_CHECKED) != 0);
        Restart();
    }
    void OnTimer(const FrameTimerMsg&) override {
        Count(m_seconds - 1);
        if (!m_seconds)
            FrameNotifyParent(frame, AUTO_NOTIFY_DUE);
    }

    void Restart() {
        constexpr u32 seconds = 15;
        const bool isOn = PrGetFlag(PrFlagObserverNextMatch);
        FrameShow(Child(CHILD_COUNTDOWN), isOn);
        FrameInvalidateLayout(frame);
        Count(isOn ? seconds : 0);
    }
    static constexpr UiMessage<CAutoObserve> MESSAGES[] = {{AUTO_RESTART, &CAutoObserve::Restart}};

private:
    enum : u32 { CHILD_SWITCH, CHILD_COUNTDOWN };

    void Count(u32 seconds) {
        enum : u32 { CLOCK = 1130, NEXT_MATCH = 50511 };
        m_seconds = seconds;
        const char16_t* clock = TextEncodeIdArgs(CLOCK, {{TextStr1, StrFormatW(u"%02u", seconds / 60).c_str()},
                                                         {TextStr2, StrFormatW(u"%02u", seconds % 60).c_str()}});
        const char16_t* label = TextConcat(TextEncodeId(NEXT_MATCH), TextEncodePlain(u" "));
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
intptr_t AutoObserveProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAutoObserve>(msg, a, b); }

ObPicker s_picker;                                // the window closes with each match that is watched

class CGameSelect : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { CLOSE = 40, WATCH = 827, INTRODUCTION = 831, NO_MATCHES = 832 };
        AddText(CHILD_INTRODUCTION, TextEncodeId(INTRODUCTION));
        CtlTextSetText(AddList(CHILD_NO_MATCHES, CtlTextProc, CTL_TEXT_CENTRE), TextEncodeId(NO_MATCHES));
        FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, CHILD_AUTO, AutoObserveProc);
        AddList(CHILD_LIST, CtlFrameListProc);
        FrameShow(Child(CHILD_LIST), false);
        FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_CARD, ObGameCardProc);
        AddButton(CHILD_CLOSE, CLOSE);
        AddButton(CHILD_WATCH, WATCH);
        Select(UI_NO_ROW);
        RegisterMessages({UI_MSG_OBSERVABLES_ARRIVED});    // a recent list comes before the request is back
        OnTimer({});
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == NO_ANSWER)
            return OnWatchEnded();
        FrameSetTimer(frame, LIST_AGAIN, 15);
        MsCliRequestObservableList();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        const auto is = [&](u32 child, u32 code) { return notify.childId == child && notify.code == code; };
        if (notify.childId == CHILD_LIST)
            OnList(notify);
        else if (is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameClose(frame);
        else if (is(CHILD_WATCH, CTL_BTN_NOTIFY_CLICK))
            Watch(m_selected);
        else if (is(CHILD_AUTO, AUTO_NOTIFY_DUE) && (m_isWaiting || !Watch(s_picker.Pick(GamesOfGroups(false)))))
            Send(CHILD_AUTO, AUTO_RESTART);
    }

    void OnArrived() {
        Fill();
        s_picker.SetOffered(GamesOfGroups(true));
        const auto first = std::ranges::find_if(m_games, &Game::isInOpenGroup);
        Select(m_selected == UI_NO_ROW && first != m_games.end() ? first->id : m_selected);
        FrameShow(Child(CHILD_LIST), !m_games.empty());
        FrameShow(Child(CHILD_NO_MATCHES), m_games.empty());
        FrameInvalidateLayout(frame);
    }
    void OnWatchEnded() {
        if (std::exchange(m_isWaiting, false))
            Send(CHILD_AUTO, AUTO_RESTART);       // the server has refused
        Select(m_selected);
    }
    static constexpr UiMessage<CGameSelect> MESSAGES[] = {{UI_MSG_OBSERVABLES_ARRIVED, &CGameSelect::OnArrived},
                                                          {UI_MSG_WATCH_ENDED, &CGameSelect::OnWatchEnded}};

private:
    enum : u32 { CHILD_INTRODUCTION, CHILD_LIST, CHILD_NO_MATCHES, CHILD_CLOSE, CHILD_WATCH, CHILD_AUTO, CHILD_CARD };

    enum : u32 { LIST_AGAIN, NO_ANSWER };         // timers
    struct Game { u32 id; bool isInOpenGroup; };

    std::set<u32> GamesOfGroups(bool open) const {
        std::set<u32> games;
        for (const Game& game : m_games)
            if (game.isInOpenGroup == open)
                games.insert(game.id);
        return games;
    }

    // In each group the youngest match comes first.
    void Fill() {
        std::vector<std::pair<ObGroup, const ObservableMatch*>> matches;
        for (u32 index = 0; const ObservableMatch* match = MsCliGetObservable(index); ++index)
            if (match->game && match->game != UI_NO_ROW)
                matches.push_back({ObMatchGetGroup(*match), match});
        std::ranges::stable_sort(matches, {},
                                 [](const auto& one) { return std::pair(one.first.id, one.second->minutes); });
        const HFrame list = GetList(CHILD_LIST);
        std::vector<UiRow> rows;
        m_games.clear();
        for (u32 last = UI_NO_ROW; const auto& [group, match] : matches) {
            const bool isOpen = UiListIsGroupOpen(list, group.id, group.isOpen);
            if (std::exchange(last, group.id) != group.id)
                rows.push_back(UiGroupTitle(group.id, group.title, isOpen));
            rows.push_back({ObGameEntryProc, match->game, isOpen, 0, match});
            m_games.push_back({match->game, isOpen});
        }
        UiListSetRows(list, rows);
        UiListSelect(list, m_selected, m_selected);
    }
    void OnList(const FrameNotify& notify) {
        u32 group;
        bool isOpen;
        if (UiListIsChosen(notify, m_selected))
            Select(m_selected);
        if (UiListIsDoubleClick(notify)) {
            Send(CHILD_WATCH, CTL_BTN_CLICK);
        } else if (UiListIsGroupToggled(notify, group, isOpen)) {
            ObMatchRememberGroup(group, isOpen);
            Fill();
        }
    }

    void Select(u32 game) {
        UiListSelect(GetList(CHILD_LIST), m_selected, game);
        Send(CHILD_CARD, OB_CARD_SET, game == UI_NO_ROW ? 0 : game);
        Enable(CHILD_WATCH, game != UI_NO_ROW && !m_isWaiting);
    }
    bool Watch(u32 game) {
        if (!game || !MsCliFindObservable(game))
            return false;
        m_isWaiting = true;
        FrameSetTimer(frame, NO_ANSWER, ANSWER_TIMEOUT_SECONDS);
        Select(game);
        MsCliObserveGame(game);
        return true;
    }

    void Arrange(UiPlacer& placer) override {
        const f32 gap = std::ceil(FontHeight() / 2);
        for (u32 id : {CHILD_INTRODUCTION, CHILD_AUTO}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, gap);
        }
        placer.PlaceButtons({Child(CHILD_CLOSE), Child(CHILD_WATCH)}, 120);
        placer.AddGap(MARGINS_BOTTOM, gap);
        HFrame card = Child(CHILD_CARD);
        const FrameSize room = {placer.remaining.Width(), placer.remaining.Height()};
        if (!placer.isMeasuring)
            FrameShow(card, IsShown(CHILD_LIST) && FrameGetDesiredSize(card, room).height <= room.height / 2);
        if (placer.Place(card, MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT).height)
            placer.AddGap(MARGINS_BOTTOM, gap);
        placer.Place(Child(CHILD_LIST), UI_LAYOUT_FILL);
        placer.Place(Child(CHILD_NO_MATCHES), UI_LAYOUT_FILL);
    }

    std::vector<Game> m_games;                    // from the top
    u32  m_selected = UI_NO_ROW;
    bool m_isWaiting = false;                     // for the server to take the player to a match
};

}  // namespace

intptr_t ObGameSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGameSelect>(msg, a, b); }
