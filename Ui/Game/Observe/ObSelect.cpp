#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Game/Client/MsCliMatch.h"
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
        Send(CHILD_SWITCH, CTL_BTN_SET_CHECKED, PrGetFlag(PREF_IS_ON));
        Restart();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_SWITCH || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        PrSetFlag(PREF_IS_ON, Send(CHILD_SWITCH, CTL_BTN_IS_CHECKED) != 0);
        Restart();
    }
    void OnTimer(const FrameTimerMsg&) override {
        Count(m_seconds - 1);
        if (!m_seconds)
            FrameNotifyParent(frame, AUTO_NOTIFY_DUE);
    }

    void Restart() {
        constexpr u32 seconds = 15;
        const bool isOn = PrGetFlag(PREF_IS_ON);
        FrameShow(Child(CHILD_COUNTDOWN), isOn);
        FrameInvalidateLayout(frame);
        Count(isOn ? seconds : 0);
    }
    static constexpr UiMessage<CAutoObserve> MESSAGES[] = {{AUTO_RESTART, &CAutoObserve::Restart}};

private:
    enum : u32 { CHILD_SWITCH, CHILD_COUNTDOWN };
    static constexpr u32 PREF_IS_ON = 26;

    void Count(u32 seconds) {
        enum : u32 { CLOCK = 1130, NEXT_MATCH = 50511 };
        m_seconds = seconds;
        const char16_t* clock = TextEncodeIdArgs(CLOCK, {{TextStr1, StrFormatW(u"%02u", seconds / 60).c_str()},
                                                         {TextStr2, StrFormatW(u"%02u", seconds % 60).c_str()}});
        const char16_t* label = TextConcat(TextEncodeId(NEXT_MATCH), TextEncodePlain(u" "));
        CtlTextSetText(Child(CHILD_COUNTDOWN), TextConcat(label, clock));
        if (seconds)
            FrameSetTimer(frame, 0, 1);
        else
            FrameKillTimer(frame, 0);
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
        UiCtlCreateListView(frame, CHILD_NO_MATCHES, CTL_TEXT_CENTRE, CtlTextProc, TextEncodeId(NO_MATCHES));
        FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, CHILD_AUTO, AutoObserveProc);
        const FrameArg order = CtlFromFunction(ObGameEntryIsBehind);
        FrameShow(UiCtlCreateListView(frame, CHILD_LIST, 0, UiCtlGroupedListProc, order), false);
        FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_CARD, ObGameCardProc);
        AddButton(CHILD_CLOSE, CLOSE);
        AddButton(CHILD_WATCH, WATCH);
        Select(UI_NO_ROW);
        OnTimer({});
    }
    void OnTimer(const FrameTimerMsg&) override {
        FrameSetTimer(frame, 0, 15);
        MsCliRequestObservableList();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        const auto is = [&](u32 child, u32 code) { return notify.childId == child && notify.code == code; };
        if (is(CHILD_LIST, UI_GROUPED_LIST_NOTIFY_SELECTED))
            Select(notify.a.U32());
        else if (is(CHILD_LIST, UI_GROUPED_LIST_NOTIFY_DOUBLE_CLICK))
            Send(CHILD_WATCH, CTL_BTN_CLICK);
        else if (is(CHILD_LIST, UI_GROUPED_LIST_NOTIFY_TOGGLED))
            ObMatchRememberGroup(notify.a.Ref<const UiListGroup>());
        else if (is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameClose(frame);
        else if (is(CHILD_WATCH, CTL_BTN_NOTIFY_CLICK))
            Watch(UiGroupedListGetSelection(List()));
        else if (is(CHILD_AUTO, AUTO_NOTIFY_DUE) && !Watch(s_picker.Pick(GamesOfGroups(false))))
            Send(CHILD_AUTO, AUTO_RESTART);
    }

    void OnArrived() {
        for (const UiListRow& row : UiGroupedListGetRows(List()))
            if (!MsCliFindObservable(row.id))
                UiGroupedListRemove(List(), row.id);
        for (u32 index = 0; const ObservableMatch* match = MsCliGetObservable(index); ++index)
            if (match->game && match->game != UI_NO_ROW)
                UiGroupedListAdd(List(), ObMatchGetGroup(*match), match->game, ObGameEntryProc, match);
        s_picker.SetOffered(GamesOfGroups(true));

        const std::vector<UiListRow> rows = UiGroupedListGetRows(List());
        const auto first = std::ranges::find_if(rows, &UiListRow::isInOpenGroup);
        const u32 selected = UiGroupedListGetSelection(List());
        Select(selected == UI_NO_ROW && first != rows.end() ? first->id : selected);
        FrameShow(List(), !rows.empty());
        FrameShow(Child(CHILD_NO_MATCHES), rows.empty());
        FrameInvalidateLayout(frame);
    }
    void OnWatchEnded() {
        if (std::exchange(m_isWaiting, false))
            Send(CHILD_AUTO, AUTO_RESTART);       // the server has refused
        Select(UiGroupedListGetSelection(List()));
    }
    static constexpr UiMessage<CGameSelect> MESSAGES[] = {{UI_MSG_OBSERVABLES_ARRIVED, &CGameSelect::OnArrived},
                                                          {UI_MSG_WATCH_ENDED, &CGameSelect::OnWatchEnded}};

private:
    enum : u32 { CHILD_INTRODUCTION, CHILD_LIST, CHILD_NO_MATCHES, CHILD_CLOSE, CHILD_WATCH, CHILD_AUTO, CHILD_CARD };

    HFrame List() const { return Child(CHILD_LIST); }
    std::set<u32> GamesOfGroups(bool open) const {
        std::set<u32> games;
        for (const UiListRow& row : UiGroupedListGetRows(List()))
            if (row.isInOpenGroup == open)
                games.insert(row.id);
        return games;
    }

    void Select(u32 game) {
        UiGroupedListSelect(List(), game);
        Send(CHILD_CARD, OB_CARD_SET, game == UI_NO_ROW ? 0 : game);
        Enable(CHILD_WATCH, game != UI_NO_ROW && !m_isWaiting);
    }
    bool Watch(u32 game) {
        if (!game || !MsCliFindObservable(game))
            return false;
        m_isWaiting = true;
        Select(game);
        MsCliObserveGame(game);
        return true;
    }

    void Arrange(UiPlacer& placer) override {
        const f32 gap = std::ceil(FontHeight() / 2);
        for (u32 id : {CHILD_INTRODUCTION, CHILD_AUTO}) {
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
            placer.Gap(MARGINS_TOP, gap);
        }
        placer.Buttons({Child(CHILD_CLOSE), Child(CHILD_WATCH)}, 120);
        placer.Gap(MARGINS_BOTTOM, gap);
        HFrame card = Child(CHILD_CARD);
        const FrameSize room = {placer.left.Width(), placer.left.Height()};
        if (!placer.measures)
            FrameShow(card, FrameIsShown(List()) && FrameGetDesiredSize(card, room).height <= room.height / 2);
        if (placer.Place(card, MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT).height)
            placer.Gap(MARGINS_BOTTOM, gap);
        placer.Place(List(), UI_PLACE_FILL);
        placer.Place(Child(CHILD_NO_MATCHES), UI_PLACE_FILL);
    }

    bool m_isWaiting = false;                     // for the server to take the player to a match
};

}  // namespace

intptr_t ObGameSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGameSelect>(msg, a, b); }
