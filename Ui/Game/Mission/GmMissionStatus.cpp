#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PendingChange.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/Game/Observe/Atn.h"
#include "Ui/Game/Party/PtFrame.h"
#include "Ui/Game/Quest/Score.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

#include <cmath>

namespace {

struct PanelParams {
    const char16_t* text = nullptr;
    u32  countdown = 0;                         // seconds
    bool showsClock = false, hasGround = true;
    bool canJoin = false, canCancel = false, hasStandings = false;
    u32  event = 0;                             // what there is to join or to look at
};

class CPanel : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_params = param.Ref<const PanelParams>();
        m_seconds = m_params.countdown;
        if (m_params.hasGround)
            FrameAddProc(frame, UiCtlTipProc);
        if (constexpr GrColor red = 0x40FF0000; m_params.canJoin)
            FrameSendMessage(frame, UI_MSG_SET_BACKGROUND, red);
        if (m_params.text && *m_params.text)
            AddLine(MESSAGE, m_params.text, CTL_TEXT_CENTRE);
        if (m_params.hasStandings) {
            u32 isOpen = 0;
            FrameBroadcastMessage(UI_MSG_TOURNAMENTS_IS_OPEN, {}, &isOpen);
            FrameEnable(AddButton(STANDINGS, 63139), !isOpen);
        }
        if (m_params.canJoin)
            AddButton(JOIN, 1210);
        if (m_params.canCancel)
            AddButton(CANCEL, 24);
        if (m_params.countdown || m_params.showsClock) {
            AddLine(TIME, nullptr, CTL_TEXT_SINGLE_LINE);
            OnTimer({});
        }
    }
    void OnGetInsets(FrameRect& insets) override {
        if (!m_params.hasGround)
            insets = {7, 9, 7, 9};
    }

    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == NO_ANSWER)
            return OnRefused();
        constexpr u32 urgentSeconds = 30;
        constexpr f32 flashSeconds = 0.5f;
        u32 clockMs = 0;
        MsCliGetClockMs(&clockMs);              // also one that stands
        m_seconds = m_params.showsClock ? clockMs / 1000.0 : std::max(m_seconds - timer.seconds, 0.0);
        FrameSetTimer(frame, COUNTDOWN, 0.25f);

        const u32 whole = u32(std::llround(m_seconds));
        const std::optional<u32> before = std::exchange(m_shown, whole);
        if (before == whole)
            return;
        CtlTextSetText(Child(TIME), ConstTimeFormatDuration(whole));
        if (Child(JOIN) && whole <= urgentSeconds && (!before || before > urgentSeconds))
            Send(JOIN, CTL_BTN_FLASH, &flashSeconds);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const u32 event = m_params.event;
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        if (notify.childId == JOIN) {
            FrameBroadcastMessage(UI_MSG_PARTY_JOIN_BATTLE, event);
        } else if (notify.childId == STANDINGS) {
            FrameBroadcastMessage(UI_MSG_OPEN_TOURNAMENT, &event);
        } else if (notify.childId == CANCEL) {
            FrameEnable(notify.frame, false);
            FrameSetTimer(frame, NO_ANSWER, ANSWER_TIMEOUT_SECONDS);
            PyCliCancelEntry();
        }
    }
    void OnRefused() { Enable(CANCEL, true); }
    void OnTournamentsShown(FrameArg a) { Enable(STANDINGS, !a); }
    static constexpr UiMessage<CPanel> MESSAGES[] = {{UI_MSG_TOURNAMENTS_SHOWN, &CPanel::OnTournamentsShown},
                                                     {UI_MSG_PARTY_REFUSED, &CPanel::OnRefused}};

private:
    enum : u32 { JOIN, CANCEL, STANDINGS, TIME, MESSAGE };
    enum : u32 { COUNTDOWN, NO_ANSWER };        // timers

    void AddLine(u32 id, const char16_t* text, u32 style) {
        UiStyleText(AddText(id, text, SIZES | style), UI_FONT_HEADING, {}, FONT_OUTLINE);
    }
    void Arrange(UiPlacer& placer) override {
        for (u32 line : {MESSAGE, TIME})
            if (Child(line)) {
                placer.Place(Child(line), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MAX, 300});
                placer.AddGap(MARGINS_TOP, 4);
            }
        for (u32 button : {STANDINGS, JOIN, CANCEL})
            placer.Place(Child(button), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MIN, 100});
    }

    PanelParams m_params;                       // its text only while it is made
    f64 m_seconds = 0;
    std::optional<u32> m_shown;
};

class CStatus : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        FrameCreate(frame, SIZES, SCORES, ScoreBoxHostProc);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        const Band band = MeasureBand();
        const FrameSize room = ContainerSize();
        const f32 scores = FrameIsShown(Child(SCORES)) ? band.scores.height + GAP : 0;
        *measure.size = {std::max(band.size.width, room.width), std::max(band.size.height + scores, room.height)};
    }
    void OnLayoutChildren(const FrameClientSizeMsg& room) override {
        const Band band = MeasureBand();
        const f32 middle = room.width / 2;
        f32 top = room.height;
        for (const auto& [id, size] : band.panels) {
            const bool isLeft = id == PARTY || (id == EVENT && Child(CLOCK));
            const f32 left = !band.isRow ? middle - size.width / 2
                             : isLeft    ? middle - GAP / 2 - size.width
                                         : middle + GAP / 2;
            FrameSetRect(Child(id), {left, top - size.height}, size);
            if (!band.isRow)
                top -= size.height + GAP;
        }
        top = room.height - (band.panels.empty() ? 0 : band.size.height + GAP);
        FrameSetRect(Child(SCORES), {middle - band.scores.width / 2, top - band.scores.height}, band.scores);
    }

    intptr_t OnClock(FrameArg a, FrameArg) {
        const auto& clock = a.Ref<const ClockMsg>();
        const bool canCancel = MsCliGetInstanceType() == MS_OUTPOST && PyCliIsEntryPending() && PyCliIsLeader() &&
                               ConstMissionGet(MsCliGetMapId()).kind != MAP_KIND_GUILD_HALL;
        return Show(CLOCK, {{clock.text, 0, !clock.flag2, clock.flag1, false, canCancel}});
    }
    intptr_t OnClockRemoved(FrameArg, FrameArg) { return Show(CLOCK, {}); }
    intptr_t OnBattle(FrameArg isEntered, FrameArg) {
        constexpr u32 someone = 3, isChoosing = 59834;
        if (PyCliIsLeader())
            return 0;
        if (!isEntered)
            return Show(PARTY, {});
        const std::span<const PartyPlayer> players = PyCliGetPlayers(PARTY_OWN);
        const char16_t* name = players.empty() ? nullptr : CharCliGetPlayerName(players[0].player);
        return Show(PARTY, {{TextEncodeIdArgs(isChoosing, {{TextCoded1, name ? name : TextEncodeId(someone)}})}});
    }
    intptr_t OnPartyStatus(FrameArg a, FrameArg) {
        const auto& status = a.Ref<const PartyStatusMsg>();
        return ShowIfText(PARTY, {.text = status.text, .countdown = status.seconds, .canCancel = status.flag});
    }
    intptr_t OnEntryPending(FrameArg isPending, FrameArg) {
        if (isPending)
            return 0;
        Show(PARTY, {});
        return PyCliIsBattleEntered() ? OnBattle(true, {}) : 0;
    }
    intptr_t OnMissionEvent(FrameArg a, FrameArg) {
        const auto& [text, flags, event, seconds] = a.Ref<const MissionEventMsg>();
        return ShowIfText(EVENT,
                          {text, seconds, false, true, bool(flags & 1), bool(flags & 2), bool(flags & 4), event});
    }
    static constexpr UiMessage<CStatus> MESSAGES[] = {
        {UI_MSG_CLOCK_SHOWN, &CStatus::OnClock},         {UI_MSG_CLOCK_REMOVED, &CStatus::OnClockRemoved},
        MISSION_STATUS_SHOW_BATTLE,
        {UI_MSG_PARTY_BATTLE, &CStatus::OnBattle},       {UI_MSG_PARTY_STATUS, &CStatus::OnPartyStatus},
        {UI_MSG_MISSION_EVENT, &CStatus::OnMissionEvent}, {UI_MSG_PARTY_ENTRY_PENDING, &CStatus::OnEntryPending},
    };

private:
    enum : u32 { SCORES, PARTY, EVENT, CLOCK };
    static constexpr f32 GAP = 10;
    struct Band {                               // the panels, above the scores
        std::vector<std::pair<u32, FrameSize>> panels;
        FrameSize size, scores;
        bool isRow;
    };

    // As the player has made it: in a tall one the scores stand below each other.
    FrameSize ContainerSize() const { return FrameGetGeometry(FrameGetParent(frame)).size; }
    Band MeasureBand() const {
        Band band = {};
        band.scores = FrameGetDesiredSize(Child(SCORES), ContainerSize());
        for (u32 id : {PARTY, CLOCK, EVENT})
            if (Child(id))
                band.panels.emplace_back(id, FrameGetDesiredSize(Child(id), {}));
        band.isRow = band.panels.size() == 2 && band.scores.width > band.scores.height;
        f32 FrameSize::*along = &FrameSize::height, FrameSize::*across = &FrameSize::width;
        if (band.isRow)
            std::swap(along, across);
        for (const auto& [id, size] : band.panels) {
            band.size.*along += size.*along + (id == band.panels[0].first ? 0 : GAP);
            band.size.*across = std::max(band.size.*across, size.*across);
        }
        return band;
    }

    intptr_t ShowIfText(u32 id, const PanelParams& params) {
        return Show(id, params.text && *params.text ? std::optional(params) : std::nullopt);
    }
    intptr_t Show(u32 id, const std::optional<PanelParams>& params) {
        Close(id);
        if (params)
            FrameCreate(frame, SIZES, id, UiCtlInstance<CPanel>, &*params);
        FrameShow(Child(SCORES), !Child(PARTY) && !Child(EVENT));
        Rearrange();
        return 0;
    }
};

}  // namespace

intptr_t GmMissionStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStatus>(msg, a, b); }
