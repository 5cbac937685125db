/*
 * Shows what the party is waiting for, the mission's clock and mission events as panels above the
 * scores of a match. The status frame turns each game message into panel parameters and replaces
 * the panel in one of three slots, each of which has a fixed child id. A panel is not updated with
 * new parameters but closed and created again; by itself it only advances its time and enables or
 * disables its buttons. After each replacement, the status frame decides whether the scores are
 * visible and arranges everything anew. Vertical positions count upwards, so the panels hang from
 * the top edge and the scores lie below them.
 */
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/PyCli.h"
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

// Describes the content of a panel. The defaults give a panel with a background but no buttons and
// no time, so callers only name what differs.
struct PanelParams {
    const char16_t* text = nullptr;
    u32  countdown = 0;                         // seconds
    bool showsClock = false, hasBackground = true;
    bool canJoin = false, canCancel = false, hasStandings = false;
    // `battle` and `tournament` are only used when their buttons are clicked, that is, with
    // canJoin and hasStandings.
    u32  battle = 0;                            // can be joined with the button
    u32  tournament = 0;                        // whose standings are shown
};

// Text, a clock and buttons.
class CPanel : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPanel::OnTournamentsShown>(UI_MSG_TOURNAMENTS_SHOWN), On<&CPanel::OnRequest>(UI_MSG_PARTY_REQUEST),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr GrColor red = 0x40FF0000;
        // The panel keeps a copy, because the sender's parameters are temporary.
        m_params = param.Ref<const PanelParams>();
        m_seconds = m_params.countdown;
        if (m_params.hasBackground)
            FrameAddProc(frame, UiCtlTipProc);
        if (m_params.canJoin)                   // the player only has until the end of the countdown
            FrameSendMessage(frame, UI_MSG_SET_BACKGROUND, red);
        if (m_params.text && *m_params.text)
            AddLine(MESSAGE, m_params.text, CTL_TEXT_CENTRE);
        AddButtons();
        // A panel without a countdown or a clock never starts the timer, as UpdateTime is what
        // sets it.
        if (m_params.countdown || m_params.showsClock) {
            AddLine(TIME, nullptr, CTL_TEXT_SINGLE_LINE);
            UpdateTime(0);
        }
    }
    // A panel without a background doesn't have UiCtlTipProc, and sets its own margins.
    void OnGetInsets(FrameRect& insets) override {
        if (!m_params.hasBackground)
            insets = {7, 9, 7, 9};
    }

    void OnTimer(const FrameTimerMsg& timer) override { UpdateTime(timer.seconds); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        if (notify.childId == JOIN)
            NotifyWindows(UI_MSG_PARTY_JOIN_BATTLE, m_params.battle);
        else if (notify.childId == STANDINGS)
            NotifyWindows(UI_MSG_OPEN_TOURNAMENT, m_params.tournament);
        else if (notify.childId == CANCEL)
            PyCliCancelEntry();
    }
    // Keeps the button in the state that AddButtons gave it at first: no cancelling while a
    // request is pending. OnTournamentsShown does the same for the standings.
    void OnRequest(bool isPending) { Enable(CANCEL, !isPending); }
    void OnTournamentsShown(bool isOpen) { Enable(STANDINGS, !isOpen); }

private:
    enum : u32 { JOIN, CANCEL, STANDINGS, TIME, MESSAGE };

    static bool IsTournamentWindowOpen() {
        bool isOpen = false;
        // The windows answer by changing `isOpen`, which stays false if none of them does.
        NotifyWindows(UI_MSG_TOURNAMENTS_IS_OPEN, isOpen);
        return isOpen;
    }
    void AddButtons() {
        enum : u32 { TEXT_STANDINGS = 63139, TEXT_JOIN = 1210 };
        if (m_params.hasStandings) {
            const bool isOpen = IsTournamentWindowOpen();
            FrameEnable(AddButton(STANDINGS, TEXT_STANDINGS), !isOpen);
        }
        if (m_params.canJoin)
            AddButton(JOIN, TEXT_JOIN);
        if (m_params.canCancel)
            FrameEnable(AddButton(CANCEL, UI_TEXT_CANCEL), !PyCliIsRequestPending());
    }

    static f64 GetClockSeconds() {
        u32 clockMs = 0;
        MsCliGetClockMs(&clockMs);              // also if the clock is stopped
        return clockMs / 1000.0;
    }
    // Updates the clock or the countdown, and starts the timer for the next update. The button flashes when there is
    // little time left to join.
    void UpdateTime(f32 secondsPassed) {
        constexpr u32 urgentSeconds = 30;
        constexpr f32 updateInterval = 0.25f, flashSeconds = 0.5f;
        // The clock is read anew each time, so it can't drift. A countdown has no such source: it
        // subtracts the time since the last update and stops at 0, where the panel stays until
        // CStatus closes it.
        if (m_params.showsClock)
            m_seconds = GetClockSeconds();
        else
            m_seconds = std::max(m_seconds - secondsPassed, 0.0);
        // Set before the early return below, which would otherwise end the chain of updates.
        FrameSetTimer(frame, 0, updateInterval);

        // The timer runs four times per second, but the text only changes with the rounded second.
        // The first call always gets past the comparison, since an empty optional equals no
        // number.
        const u32 seconds = u32(std::llround(m_seconds));
        if (m_shownSeconds == seconds)
            return;
        // The button flashes once, on the step into the last 30 seconds: going from 31 to 30
        // flashes, 30 to 29 doesn't. A panel that starts with 30 seconds or less flashes at once,
        // because nothing was shown before.
        const bool wasUrgent = m_shownSeconds && *m_shownSeconds <= urgentSeconds;
        const bool isUrgent = seconds <= urgentSeconds;
        m_shownSeconds = seconds;
        CtlTextSetText(Child(TIME), ConstTimeFormatDuration(seconds));
        if (isUrgent && !wasUrgent)
            Send(JOIN, CTL_BTN_FLASH, &flashSeconds);
    }

    void AddLine(u32 id, const char16_t* text, u32 style) {
        UiStyleText(AddText(id, text, style), UI_FONT_HEADING, {}, FONT_OUTLINE);
    }
    void Arrange(UiPlacer& placer) override {
        for (u32 line : {MESSAGE, TIME})
            if (Child(line)) {
                // Absent lines are skipped together with their gap.
                placer.Place(Child(line), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MAX, 300});
                placer.AddGap(MARGINS_TOP, 4);
            }
        for (u32 button : {STANDINGS, JOIN, CANCEL})
            placer.Place(Child(button), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MIN, 100});
    }

    PanelParams m_params;                       // `text` is only valid in OnCreate
    f64 m_seconds = 0;
    std::optional<u32> m_shownSeconds;
};

// Owns the scores and up to three panels. The panel slots are independent, except that the party's
// status and the choice of a battle share PARTY, where the later one replaces the earlier.
class CStatus : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CStatus::OnClock>(UI_MSG_CLOCK_SHOWN), On<&CStatus::OnClockRemoved>(UI_MSG_CLOCK_REMOVED),
            On<&CStatus::OnBattle>(MISSION_STATUS_SHOW_BATTLE, UI_MSG_PARTY_BATTLE),
            On<&CStatus::OnPartyStatus>(UI_MSG_PARTY_STATUS), On<&CStatus::OnMissionEvent>(UI_MSG_MISSION_EVENT),
            On<&CStatus::OnEntryPending>(UI_MSG_PARTY_ENTRY_PENDING),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        FrameCreate(frame, SIZES, SCORES, ScoreBoxHostProc);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        // Both this method and OnLayoutChildren measure the panels again, so no sizes are stored
        // that could become outdated.
        const PanelLayout layout = MeasurePanels();
        const FrameSize container = GetContainerSize();
        const f32 scoresHeight = FrameIsShown(Child(SCORES)) ? layout.scores.height + GAP : 0;
        *measure.size = {std::max(layout.size.width, container.width),
                         std::max(layout.size.height + scoresHeight, container.height)};
    }
    // The panels are above the scores, side by side or in a column.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const PanelLayout layout = MeasurePanels();
        if (layout.isRow)
            PlaceInRow(layout, client);
        else
            PlaceInColumn(layout, client);
        const f32 panelsHeight = layout.panels.empty() ? 0 : layout.size.height + GAP;
        // The scores are centred below the panels. With a client height of 400 and panels that are
        // 60 high, the top is 400 - 70 = 330, and scores with a height of 100 go to y = 230.
        const f32 left = client.width / 2 - layout.scores.width / 2;
        const f32 top = client.height - panelsHeight;
        FrameSetRect(Child(SCORES), {left, top - layout.scores.height}, layout.scores);
    }

    void OnClock(const ClockMsg& clock) {
        // Only the party's leader can cancel, and only in an outpost while an entry is pending.
        // This is decided when the message arrives; the button doesn't follow later changes.
        const bool canCancel = MsCliGetInstanceType() == MS_OUTPOST && PyCliIsEntryPending() && PyCliIsLeader() &&
                               ConstMissionGet(MsCliGetMapId()).kind != MAP_KIND_GUILD_HALL;
        // If flag2 is set, the panel has neither a clock nor a countdown, only its text.
        SetPanel(CLOCK, PanelParams{.text = clock.text,
                                    .showsClock = !clock.flag2,
                                    .hasBackground = clock.flag1,
                                    .canCancel = canCancel});
    }
    // The empty braces make an empty optional, which closes the panel, and not a panel with
    // default parameters.
    void OnClockRemoved() { SetPanel(CLOCK, {}); }
    // While the party's leader is choosing a battle, the other members see a panel that says so.
    void OnBattle(bool isEntered) {
        constexpr u32 textSomebody = 3, textIsChoosing = 59834;
        if (PyCliIsLeader())
            return;
        if (!isEntered)
            return SetPanel(PARTY, {});
        const std::span<const PartyPlayer> players = PyCliGetPlayers(PARTY_OWN);
        // The first player in the list is taken as the leader. Without a player or a name, the
        // text says "somebody" instead.
        const char16_t* leader = players.empty() ? nullptr : CharCliGetPlayerName(players[0].player);
        if (!leader)
            leader = TextEncodeId(textSomebody);
        const char16_t* text = TextEncodeIdArgs(textIsChoosing, {{TextEncoded1, leader}});
        // The inner braces are the PanelParams and the outer ones the optional, so this shows a
        // panel with just a text.
        SetPanel(PARTY, {{text}});
    }
    void OnPartyStatus(const PartyStatusMsg& status) {
        SetPanelIfText(PARTY, {.text = status.text, .countdown = status.seconds, .canCancel = status.flag});
    }
    void OnEntryPending(bool isPending) {
        if (isPending)
            return;
        // Removes the status of the entry that has ended. If the party is still at a battle, the
        // panel about the leader's choice takes its place again; for the leader, OnBattle does
        // nothing and the slot stays empty.
        SetPanel(PARTY, {});
        if (PyCliIsBattleEntered())
            OnBattle(true);
    }
    void OnMissionEvent(const MissionEventMsg& message) {
        const auto& [text, flags, event, seconds] = message;
        // The flags are separate bits: 5, for example, gives the buttons to join and for the
        // standings, but none to cancel. The same event number serves both buttons.
        SetPanelIfText(EVENT, {.text = text,
                               .countdown = seconds,
                               .canJoin = bool(flags & 1),
                               .canCancel = bool(flags & 2),
                               .hasStandings = bool(flags & 4),
                               .battle = event,
                               .tournament = event});
    }

private:
    enum : u32 { SCORES, PARTY, EVENT, CLOCK };
    static constexpr f32 GAP = 10;
    struct Panel {
        u32 id;
        FrameSize size;
    };
    struct PanelLayout {                            // the panels are above the scores
        std::vector<Panel> panels;
        FrameSize size, scores;
        bool isRow;
    };

    // Returns the size of the container, which the player can change. In a tall one, the scores are stacked.
    FrameSize GetContainerSize() const { return FrameGetGeometry(FrameGetParent(frame)).size; }
    // Returns the sizes of the panels and how they are arranged: two panels are side by side if the scores are, too.
    PanelLayout MeasurePanels() const {
        PanelLayout layout = {};
        // The scores are measured even while they are hidden, so their shape still decides how the
        // panels are arranged.
        layout.scores = FrameGetDesiredSize(Child(SCORES), GetContainerSize());
        // This order is also the order from top to bottom in a column.
        for (u32 id : {PARTY, CLOCK, EVENT})
            if (Child(id))
                layout.panels.push_back({id, FrameGetDesiredSize(Child(id), {})});
        const bool areScoresSideBySide = layout.scores.width > layout.scores.height;
        // One or three panels always form a column.
        layout.isRow = layout.panels.size() == 2 && areScoresSideBySide;
        FrameSize& total = layout.size;
        // The gap is only counted between panels. Panels of 120 x 40 and 80 x 60 need 210 x 60 in
        // a row, and 120 x 110 in a column.
        for (const auto& [id, size] : layout.panels) {
            const bool isFirst = id == layout.panels[0].id;
            const f32 gap = isFirst ? 0 : GAP;
            if (layout.isRow) {
                total.width = total.width + size.width + gap;
                total.height = std::max(total.height, size.height);
            } else {
                total.width = std::max(total.width, size.width);
                total.height = total.height + size.height + gap;
            }
        }
        return layout;
    }
    // Places two of the panels: the party's goes on the left, the clock on the right, and the event's on the free side.
    void PlaceInRow(const PanelLayout& layout, const FrameClientSizeMsg& client) const {
        const f32 centre = client.width / 2;
        for (const auto& [id, size] : layout.panels) {
            // The event's panel goes on the left beside the clock, and on the right beside the
            // party's. With a centre of 300, a left panel with a width of 120 covers 175 to 295,
            // and the right one starts at 305.
            const bool isLeft = id == PARTY || (id == EVENT && Child(CLOCK));
            const f32 left = isLeft ? centre - GAP / 2 - size.width : centre + GAP / 2;
            FrameSetRect(Child(id), {left, client.height - size.height}, size);
        }
    }
    void PlaceInColumn(const PanelLayout& layout, const FrameClientSizeMsg& client) const {
        // `top` is the upper edge of the next panel and moves down by its height and the gap.
        f32 top = client.height;
        for (const auto& [id, size] : layout.panels) {
            FrameSetRect(Child(id), {client.width / 2 - size.width / 2, top - size.height}, size);
            top -= size.height + GAP;
        }
    }

    // A message with a null or empty text removes the panel, whatever its other fields say.
    void SetPanelIfText(u32 id, const PanelParams& params) {
        SetPanel(id, params.text && *params.text ? std::optional(params) : std::nullopt);
    }
    // Replaces the panel in a slot, or only closes it if there are no parameters. The old one has
    // to go first, because the new one gets the same id.
    void SetPanel(u32 id, const std::optional<PanelParams>& params) {
        Close(id);
        if (params)
            FrameCreate(frame, SIZES, id, UiCtlInstance<CPanel>, &*params);
        // The party's and the event's panels hide the scores, while the clock can be shown
        // together with them. This has to follow the change above, as it looks at which panels
        // exist now.
        FrameShow(Child(SCORES), !Child(PARTY) && !Child(EVENT));
        Rearrange();
    }
};

}  // namespace

intptr_t GmMissionStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStatus>(msg, a, b); }
