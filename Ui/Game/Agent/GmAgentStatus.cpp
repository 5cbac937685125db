#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmCoreAction.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <cmath>

namespace {

// Icons for the conditions and the marker of the agent set with GM_STATUS_SET_AGENT, from right to left.
class CStatusIcons : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CStatusIcons::SetAgent>(GM_STATUS_SET_AGENT), On<&CStatusIcons::OnMarkerChanged>(UI_MSG_AGENT_MARKER),
            On<&CStatusIcons::OnStateChanged>(UI_MSG_AGENT_STATE),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        AddIcon(MARKER, {{GM_FILE_MARKERS, {64, 16}, {16, 16}}}, FRAME_STYLE_HIDDEN);
        for (u32 i = 0; i < std::size(STATE_FLAGS); ++i)
            AddIcon(FIRST_STATE + i, {{GM_FILE_CONDITIONS, {32, 32}, {16, 16}}, i}, FRAME_STYLE_HIDDEN);
    }

    void SetAgent(u32 agent) {
        m_agent = agent;
        ShowStates(AgentViewGetStateFlags(m_agent));
        ShowMarker(AgentViewGetMarker(m_agent));
    }
    // Only one agent has a marker at a time.
    void OnMarkerChanged(const AgentValueMsg& marker) { ShowMarker(marker.agent == m_agent ? marker.value : 0); }
    void OnStateChanged(const AgentStateMsg& state) {
        if (state.agent == m_agent)
            ShowStates(state.flags);
    }

private:
    enum : u32 { MARKER, FIRST_STATE };
    // In the order of the images in GM_FILE_CONDITIONS.
    static constexpr u32 STATE_FLAGS[] = {0x80, 0x2, 0x800, 0x8000};

    void ShowStates(u32 flags) const {
        for (u32 i = 0; i < std::size(STATE_FLAGS); ++i)
            Show(FIRST_STATE + i, flags & STATE_FLAGS[i]);
    }
    void ShowMarker(u32 marker) const {
        constexpr u32 markerCount = 3;
        Show(MARKER, marker - 1 < markerCount);                 // marker 0 wraps around and hides it
        Send(MARKER, UI_CELL_SET, (marker - 1) % markerCount);
    }

    void Arrange(UiPlacer& placer) override {
        const f32 side = std::min(placer.remaining.Height(), 16.f);
        CtlForEachChild(frame, [&](HFrame icon) {
            placer.Place(icon, ROW_RIGHT, ExactSize(side, side));
        });
    }

    u32 m_agent = 0;
};

// Values for UI_BAR_SET_STYLE. The server can set three states of a character that change the colour of the health bar,
// here called A, B and C.
enum BarStyle : u32 {
    BAR_STATE_A, BAR_STATE_B, BAR_UNAVAILABLE, BAR_ENERGY, BAR_HEALTH = 5, BAR_STATE_C = 7,
    BAR_EMPTY,
};
constexpr u32 BAR_RANGE = 2048, BAR_NO_TEAM = 8;

// The values that a bar shows.
struct BarContent {
    u32 style = UI_BAR_NO_STYLE;
    u32 team = BAR_NO_TEAM;
    // From 0 to BAR_RANGE. `reachable` is the current upper limit of the value.
    u32 value = 0, reachable = BAR_RANGE;
    std::optional<u32> number;                                  // of points
    s32 arrows = 0;                                             // from GetArrows
    bool operator==(const BarContent&) const = default;
};

class CAgentStatus : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CAgentStatus::ShowAgent>(GM_STATUS_SET_AGENT), On<&CAgentStatus::SetPlayer>(GM_STATUS_SET_PLAYER),
            On<&CAgentStatus::SetName>(GM_STATUS_SET_NAME),
            On<&CAgentStatus::SetProfessions>(GM_STATUS_SET_PROFESSIONS),
            On<&CAgentStatus::SetSelected>(GM_STATUS_SET_SELECTED),
            On<&CAgentStatus::SetAvailable>(GM_STATUS_SET_AVAILABLE),
            On<&CAgentStatus::OnSelectionChanged>(UI_MSG_SELECTION_CHANGED),
            On<&CAgentStatus::UpdateReadyMark>(UI_MSG_PARTY_PLAYER_READY),
            On<&CAgentStatus::OnAgentAppeared>(UI_MSG_AGENT_APPEARED),
            On<&CAgentStatus::OnAgentRemoved>(UI_MSG_AGENT_REMOVED),
            On<&CAgentStatus::OnStateChanged>(UI_MSG_AGENT_STATE),
        };
    }

    void OnCreate(FrameArg param) override {
        if (HasStyle(GM_STATUS_ACTION))
            Add(ACTION, GmCoreActionProc);
        if (HasStyle(GM_STATUS_ENERGY))
            AddBar(ENERGY);
        if (HasStyle(GM_STATUS_HEALTH))
            AddBar(HEALTH);
        if (!HasStyle(GM_STATUS_NUMBERS)) {
            if (!HasStyle(GM_STATUS_BRIEF))
                Add(STATUS_ICONS, UiCtlInstance<CStatusIcons>);
            Add(NAME, GmAgentNameLabelProc,
                StyleIf(GM_STATUS_BRIEF, GM_NAME_LABEL_NO_LEVEL) | StyleIf(GM_STATUS_FAINT, GM_NAME_LABEL_FAINT) |
                    StyleIf(GM_STATUS_MEMBER, GM_NAME_LABEL_CHARACTER));
        }
        SetAgent(param.U32(), 0);
        RegisterMessages({FRAME_MSG_TICK});
    }

    void OnTimeTick(const FrameTickMsg&) override { UpdateBars(); }
    void OnMouseOver(bool) override { UpdateAppearance(); }
    void OnEnable(bool) override { UpdateAppearance(); }

    void ShowAgent(u32 agent) { SetAgent(agent, 0); }
    void SetPlayer(u32 player) { SetAgent(CharCliGetPlayerAgentId(player), player); }
    void SetName(const char16_t* name) { Send(NAME, GM_NAME_LABEL_SET_NAME, name); }
    void SetProfessions(const GmProfessions& professions) { Send(NAME, GM_NAME_LABEL_SET_PROFESSIONS, &professions); }
    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        UpdateAppearance();
    }
    void SetAvailable(bool isAvailable) {
        m_isAvailable = isAvailable;
        Send(NAME, GM_NAME_LABEL_SET_LIVE, isAvailable);
        UpdateBars();
        UpdateAppearance();
    }
    void OnSelectionChanged(const SelectionMsg& selection) { FollowSelection(selection.target); }
    void OnAgentAppeared(u32 agent) {
        if (IsNewAgentOfPlayer(agent))
            SetAgent(agent, m_player);
        else
            SetInSight(agent, true);
    }
    void OnAgentRemoved(u32 agent) { SetInSight(agent, false); }
    void OnStateChanged(const AgentStateMsg& state) {
        if (state.agent != m_agent)
            return;
        m_isDead = state.flags & AV_STATE_DEAD;
        UpdateAppearance();
    }

    // Selects the agent. On a bar with numbers, a click with the action key held also posts the agent's health or
    // energy in the chat.
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button != EvtButtonLeft)
            return;
        const bool hasNumbers = HasStyle(GM_STATUS_NUMBERS);
        if (hasNumbers && IsActionKeyHeld() && AgentViewIsChar(m_agent))
            ReportToChat();
        // A double click also acts on the agent, except on bars with numbers.
        const bool onlySelects = !press.doubleClick || hasNumbers;
        RequestSelection((press.doubleClick ? SELECT_REQUEST_DOUBLE_CLICK : SELECT_REQUEST_CLICK) |
                         (onlySelects ? SELECT_REQUEST_ONLY : 0));
        const bool isFrameAlive = IsAlive();                    // the request may have destroyed it
        if (isFrameAlive && IsOutpost())
            FrameNotifyParent(frame, GM_STATUS_NOTIFY_SELECTED, true);
    }

    // The length of a bar depends on the available space, and its thickness on the length.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 smallHeight = 22, thicknessPerLength = 0.08f, minThickness = 4;
        const auto getThickness = [&](f32 length, f32 available) {
            return std::max(std::min(thicknessPerLength * length, available), minThickness);
        };
        FrameSize& size = *measure.size;
        if (!HasStyle(GM_STATUS_LARGE))
            size = {measure.width, smallHeight};
        else if (measure.height <= measure.width)
            size = {measure.width, getThickness(measure.width, measure.height)};
        else
            size = {getThickness(measure.height, measure.width), measure.height};
        if (Child(HEALTH) && Child(ENERGY))
            size.height += SECOND_BAR_HEIGHT;
    }

private:
    enum : u32 { ACTION, READY, NAME, HEALTH, ENERGY, STATUS_ICONS };
    static constexpr f32 SECOND_BAR_HEIGHT = 12;
    struct NumberFormat {
        f32 pointsPerArrow;                                     // points per second that one arrow stands for
        f32 minPoints;                                          // the lowest number for a living agent
    };
    static constexpr NumberFormat HEALTH_NUMBERS = {.pointsPerArrow = 2, .minPoints = 1};
    static constexpr NumberFormat ENERGY_NUMBERS = {.pointsPerArrow = 0.33f, .minPoints = 0};

    static bool IsOutpost() { return MsCliGetInstanceType() == MS_OUTPOST; }
    u32 StyleIf(u32 style, u32 childStyle) const { return HasStyle(style) ? childStyle : 0; }

    void AddBar(u32 id) {
        const HFrame bar = FrameCreate(frame, UI_BAR_CAPTION_ALWAYS | StyleIf(GM_STATUS_LARGE, UI_BAR_OPEN) |
                                                  StyleIf(GM_STATUS_FAINT, UI_BAR_FAINT), id, UiCtlProgressStyleProc);
        FrameSendMessage(bar, CTL_PROGRESS_SET_MAXIMUM, BAR_RANGE);
        FrameSetPriority(bar, -1);
        UiIgnoreMouse(bar);
    }

    // `kind` is a SelectRequestKind, which can be combined with SELECT_REQUEST_ONLY.
    void RequestSelection(u32 kind) const {
        const SelectRequestMsg request = {kind, m_player ? m_player : m_agent};
        NotifyWindows(m_player ? UI_MSG_SELECT_PLAYER_REQUEST : UI_MSG_SELECT_REQUEST, request);
    }

    // `player` is 0 if the agent isn't a player.
    void SetAgent(u32 agent, u32 player) {
        // Reset the bars. Otherwise, they would blend from the last agent's colours.
        if (agent != m_agent) {
            for (u32 bar : {HEALTH, ENERGY})
                ShowBar(bar, {});
        }
        m_agent = agent;
        m_player = player;
        m_isAvailable = true;
        m_isDead = AgentViewGetStateFlags(agent) & AV_STATE_DEAD;
        m_isInSight = AgentViewIsLive(agent);
        m_isSelected = false;
        Send(ACTION, GM_CORE_ACTION_SET_AGENT, agent);
        if (player)
            Send(NAME, GM_NAME_LABEL_SET_PLAYER, player);
        else
            Send(NAME, GM_NAME_LABEL_SET_AGENT, agent);
        Send(STATUS_ICONS, GM_STATUS_SET_AGENT, agent);

        Close(READY);
        if (CanShowReadyMark()) {
            AddIcon(READY, {{GM_FILE_READY_MARK, {128, 32}, {32, 32}}, 1});
            UpdateReadyMark();
        }
        UpdateBars();
        FollowSelection(AgentViewGetSelection());
        FrameInvalidateLayout(frame);
    }

    // In outposts, the entries of the other players in the party show whether they are ready.
    bool CanShowReadyMark() const {
        if (!IsOutpost() || MsCliIsObserving())
            return false;
        return PyCliFindPlayer(PARTY_OWN, m_player) && m_agent != CharCliGetOwnAgentId();
    }

    // Returns true if `agent` is the new agent of the player whom this frame shows.
    bool IsNewAgentOfPlayer(u32 agent) const {
        return m_player && m_isAvailable && agent != m_agent && agent == CharCliGetPlayerAgentId(m_player);
    }

    // Called when any agent appears or is removed.
    void SetInSight(u32 agent, bool isInSight) {
        if (agent != m_agent)
            return;
        m_isInSight = isInSight;
        // Read the flags again: most agents lose theirs when they go out of sight.
        m_isDead = AgentViewGetStateFlags(m_agent) & AV_STATE_DEAD;
        Send(STATUS_ICONS, GM_STATUS_SET_AGENT, m_agent);
        FrameInvalidateLayout(frame);
        UpdateAppearance();
    }

    void UpdateReadyMark() const { Show(READY, PyCliGetPlayerFlag2(PARTY_OWN, m_player)); }

    // In an outpost, the list that contains this entry decides when it is no longer selected.
    void FollowSelection(u32 target) {
        const bool isTarget = m_agent && target == m_agent;
        if (isTarget || !IsOutpost())
            m_isSelected = isTarget;
        UpdateAppearance();
        if (isTarget && IsOutpost())
            FrameNotifyParent(frame, GM_STATUS_NOTIFY_SELECTED, true);
    }

    // Posts the agent's state in the chat.
    void ReportToChat() const {
        enum : u32 { REPORT_DEAD = 0, REPORT_ENERGY = 1, REPORT_HEALTH = 5 };
        if (m_isDead)
            return CharCliSendRequest40(REPORT_DEAD, m_agent);
        if (Child(HEALTH))
            CharCliSendRequest40(REPORT_HEALTH, m_agent);
        if (Child(ENERGY))
            CharCliSendRequest40(REPORT_ENERGY, m_agent);
    }

    GrColor GetNameColor() const {
        constexpr GrColor unavailable = 0xFF808080, absent = 0xFFC0C0C0, selected = 0xFFFFEB46;
        if (!m_isAvailable)
            return unavailable;
        if (m_isDead)
            return UI_COLOR_GREY;
        if (!m_isInSight && HasStyle(GM_STATUS_DIM_ABSENT))
            return absent;
        return m_isSelected && HasStyle(GM_STATUS_HIGHLIGHT) ? selected : UI_WHITE;
    }

    void UpdateAppearance() const {
        const bool hasHighlight = HasStyle(GM_STATUS_HIGHLIGHT);
        const GrColor nameColor = GetNameColor();
        Send(NAME, GM_NAME_LABEL_SET_COLOR, &nameColor);
        for (u32 bar : {HEALTH, ENERGY}) {
            Send(bar, UI_BAR_SET_HOVERED, hasHighlight && FrameIsMouseOver(frame));
            Send(bar, UI_BAR_SET_SELECTED, hasHighlight && m_isSelected);
        }
        Show(STATUS_ICONS, m_isAvailable);
        EnableMouse(FrameIsEnabled(frame) && (m_isAvailable || IsOutpost()));
    }

    void UpdateBars() {
        if (Child(HEALTH))
            ShowBar(HEALTH, m_isAvailable ? GetHealthContent() : BarContent{BAR_UNAVAILABLE});
        if (Child(ENERGY))
            ShowBar(ENERGY, m_isAvailable ? GetEnergyContent() : BarContent{BAR_UNAVAILABLE});
    }

    BarContent GetEnergyContent() const {
        if (!AgentViewIsChar(m_agent))
            return {BAR_EMPTY};
        return AddBarValues({BAR_ENERGY}, AgentViewGetEnergyBar(m_agent), ENERGY_NUMBERS);
    }

    // Returns the style for the health bar, whose colour depends on the character's state. If several states apply, C
    // takes priority over A, and A over B (see BarStyle).
    static u32 GetHealthStyle(u32 stateFlags) {
        enum : u32 { STATE_A = 0x1, STATE_C = 0x40, STATE_B = 0x400 };
        if (stateFlags & STATE_C)
            return BAR_STATE_C;
        if (stateFlags & STATE_A)
            return BAR_STATE_A;
        return stateFlags & STATE_B ? BAR_STATE_B : BAR_HEALTH;
    }

    // The colour shows the agent's team or, without GM_STATUS_TEAM_COLOR, its state.
    BarContent GetHealthContent() const {
        constexpr u32 stateWounded = 0x20, unknownTeam = 7;
        if (!AgentViewIsChar(m_agent)) {
            // Show full health for a member of the party until the server has reported the member's health.
            return HasStyle(GM_STATUS_MEMBER) ? BarContent{.style = BAR_HEALTH, .value = BAR_RANGE}
                                              : BarContent{.style = BAR_EMPTY};
        }
        const AvBar bar = AgentViewGetHealthBar(m_agent);
        if (HasStyle(GM_STATUS_TEAM_COLOR)) {
            const u32 team = m_isInSight ? std::min(AgentViewGetTeamColor(m_agent), unknownTeam) : unknownTeam;
            return AddBarValues({BAR_HEALTH, team}, bar, HEALTH_NUMBERS);
        }
        BarContent content = AddBarValues({GetHealthStyle(bar.stateFlags)}, bar, HEALTH_NUMBERS);
        if (bar.stateFlags & stateWounded)
            ShortenForWound(content);
        return content;
    }

    // A wound takes away a part of the bar. The health is a fraction of what is left, so it shrinks, too.
    static void ShortenForWound(BarContent& content) {
        constexpr f32 woundedFraction = 0.8f;
        content.value = u32(std::lround(f32(content.value) * woundedFraction));
        content.reachable = u32(std::lround(BAR_RANGE * woundedFraction));
    }

    static f32 ClampOrZero(f32 value, f32 min, f32 max) { return std::isnan(value) ? 0 : std::clamp(value, min, max); }

    // Returns the content with the values of an agent's bar added.
    BarContent AddBarValues(BarContent content, const AvBar& bar, const NumberFormat& format) const {
        const f32 reachable = ClampOrZero(bar.cap, 0, 1);
        const f32 fraction = ClampOrZero(bar.fraction, 0, reachable);
        content.value = u32(std::lround(fraction * BAR_RANGE));
        content.reachable = u32(std::lround(reachable * BAR_RANGE));
        if (HasStyle(GM_STATUS_NUMBERS)) {
            content.number = GetPoints(bar, fraction, format.minPoints);
            content.arrows = GetArrows(bar, format.pointsPerArrow);
        }
        return content;
    }

    static u32 GetPoints(const AvBar& bar, f32 fraction, f32 minPoints) {
        constexpr f32 maxPoints = 1e9f, roundingError = 0.001f;
        if (bar.stateFlags & AV_STATE_DEAD)
            return 0;
        const f32 points = ClampOrZero(f32(bar.maximum) * fraction, minPoints, maxPoints);
        return u32(points + roundingError);
    }

    // Returns the number of arrows that show how fast the agent gains points. It is negative if the agent is losing
    // them.
    static s32 GetArrows(const AvBar& bar, f32 pointsPerArrow) {
        constexpr f32 maxArrows = 10;
        const f32 pointsPerSecond = f32(bar.maximum) * bar.rate;
        return s32(std::lround(ClampOrZero(pointsPerSecond / pointsPerArrow, -maxArrows, maxArrows)));
    }

    // Sends a bar its content, if that has changed. The caption is a string that has to be decoded, so it is only sent
    // if it is new.
    void ShowBar(u32 id, const BarContent& content) {
        const BarContent previous = std::exchange(m_bars[id - HEALTH], content);
        if (content == previous)
            return;
        if (content.number != previous.number)
            Send(id, CTL_PROGRESS_SET_CAPTION, content.number ? TextEncodeNumber(*content.number) : nullptr);
        Send(id, CTL_PROGRESS_SET_VALUE, content.value);
        Send(id, UI_BAR_SET_SECOND, content.reachable);
        Send(id, UI_BAR_SET_ARROWS, content.arrows);
        Send(id, UI_BAR_SET_TEAM, content.team);
        Send(id, UI_BAR_SET_STYLE, content.style);
    }

    // From the left: the action button, the mark of players who are ready, and the name. The other icons are on the
    // right, and the bars are behind all of them.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 actionGap = 3, leftMargin = 3, rightMargin = 4, iconGap = 4, nameGap = 2, maxReadySide = 24;
        if (placer.Place(Child(ACTION), UiPlacer::ROW).width > 0)
            placer.AddGap(MARGINS_LEFT, actionGap);
        PlaceBars(placer);
        placer.AddGap(MARGINS_LEFT, leftMargin);
        placer.AddGap(MARGINS_RIGHT, rightMargin);
        const f32 readySide = std::min(maxReadySide, placer.remaining.Height());
        placer.Place(Child(READY), UiPlacer::ROW, ExactSize(readySide, readySide));
        if (placer.Place(Child(STATUS_ICONS), ROW_RIGHT).width > 0)
            placer.AddGap(MARGINS_RIGHT, iconGap);
        // The names of characters are on the left, and those of other agents in the middle.
        const bool isCharacter = HasStyle(GM_STATUS_MEMBER) || AgentViewGetKind(m_agent) == AV_KIND_CHARACTER;
        placer.AddGap(MARGINS_LEFT, isCharacter ? nameGap : 0);
        placer.Place(Child(NAME), isCharacter ? UiPlacer::ROW : MARGINS_CENTRE);
    }

    // The energy is a strip below the health, or the only bar. The other children are placed on top of the main bar.
    void PlaceBars(UiPlacer& placer) const {
        if (!Child(HEALTH)) {
            placer.Place(Child(ENERGY), FILL);
            return;
        }
        placer.Place(Child(ENERGY), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                     {MARGINS_HEIGHT_EXACT, 0, SECOND_BAR_HEIGHT});
        placer.Place(Child(HEALTH), FILL);
    }

    u32  m_agent = 0, m_player = 0;
    bool m_isAvailable = true, m_isDead = false, m_isInSight = false, m_isSelected = false;
    BarContent m_bars[2];                             // health and energy, as last sent to the bars
};

class CUpkeepInfo : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc};
    void OnCreate(FrameArg param) override {
        constexpr u32 endingHint = 1114;
        const auto& [skill, agent] = param.Ref<const GmUpkeepInfo>();
        const char16_t* name = TextEncodeId(skill < SKILL_COUNT ? ConstSkillGet(skill).name : UI_TEXT_SOMEBODY);
        UiStyleText(AddText(0, name), UI_FONT_BODY, 0xFFFFFF80);
        AddText(1, AgentViewIsChar(agent) ? CharCliGetAgentName(agent) : TextEncodeId(UI_TEXT_SOMEBODY));
        AddText(2, TextEncodeId(endingHint));
        UiIgnoreMouse(frame);
    }

private:
    void Arrange(UiPlacer& placer) override {
        CtlForEachChild(frame, [&](HFrame line) { placer.Place(line, UiPlacer::STACK); });
    }
};

}  // namespace

intptr_t GmAgentStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CAgentStatus>(msg, a, b);
}

intptr_t GmUpkeepInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CUpkeepInfo>(msg, a, b); }
