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
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmCoreAction.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/UiPage.h"

#include <cmath>

namespace {

// The signs of what lies on an agent, from the right. GM_STATUS_SET_AGENT names it.
class CStatusDot : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        AddIcon(MARKER, {{GM_FILE_MARKERS, {64, 16}, {16, 16}}}, FRAME_STYLE_HIDDEN);
        for (u32 i = 0; i < std::size(STATES); ++i)
            AddIcon(FIRST_STATE + i, {{GM_FILE_CONDITIONS, {32, 32}, {16, 16}}, i}, FRAME_STYLE_HIDDEN);
    }

    void OnMessage(u32 message, FrameArg a, FrameArg) {
        if (message == GM_STATUS_SET_AGENT) {
            m_agent = a.U32();
            ShowStates(AgentViewGetStateFlags(m_agent));
            ShowMarker(AgentViewGetMarker(m_agent));
        } else if (message == UI_MSG_AGENT_STATUS) {            // only one agent has a marker at a time
            const auto& marker = a.Ref<const AgentValueMsg>();
            ShowMarker(marker.agent == m_agent ? marker.value : 0);
        } else if (const auto& state = a.Ref<const AgentStateMsg>(); state.agent == m_agent)
            ShowStates(state.flags);
    }
    static constexpr UiMessage<CStatusDot> MESSAGES[] = {
        GM_STATUS_SET_AGENT, UI_MSG_AGENT_STATE, {UI_MSG_AGENT_STATUS, &CStatusDot::OnMessage},
    };

private:
    enum : u32 { MARKER, FIRST_STATE };
    static constexpr u32 STATES[] = {0x80, 0x2, 0x800, 0x8000};

    void ShowStates(u32 flags) const {
        for (u32 i = 0; i < std::size(STATES); ++i)
            Show(FIRST_STATE + i, flags & STATES[i]);
    }
    void ShowMarker(u32 marker) const {
        constexpr u32 markers = 3;
        Show(MARKER, marker - 1 < markers);
        Send(MARKER, UI_CELL_SET, (marker - 1) % markers);
    }

    void Arrange(UiPlacer& placer) override {
        const f32 side = std::min(placer.remaining.Height(), 16.f);
        CtlForEachChild(frame, [&](HFrame sign) {
            placer.Place(sign, ROW_RIGHT, ExactSize(side, side));
        });
    }

    u32 m_agent = 0;
};
intptr_t StatusDotProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStatusDot>(msg, a, b); }

enum BarStyle : u32 {
    BAR_HEALTH_A, BAR_HEALTH_B, BAR_UNAVAILABLE, BAR_ENERGY, BAR_HEALTH = 5, BAR_HEALTH_C = 7,
    BAR_EMPTY,
};
constexpr u32 BAR_RANGE = 2048, BAR_NO_TEAM = 8;

// What a bar shows.
struct BarLook {
    u32 style = UI_BAR_NO_STYLE;
    u32 team = BAR_NO_TEAM;
    u32 value = 0, reachable = BAR_RANGE;
    std::optional<u32> number;
    s32 arrows = 0;
    bool operator==(const BarLook&) const = default;
};

class CAgentStatus : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        if (HasStyle(GM_STATUS_ACTION))
            Add(ACTION, GmCoreActionProc);
        if (HasStyle(GM_STATUS_ENERGY))
            AddBar(ENERGY);
        if (HasStyle(GM_STATUS_HEALTH))
            AddBar(HEALTH);
        if (!HasStyle(GM_STATUS_NUMBERS)) {
            if (!HasStyle(GM_STATUS_BRIEF))
                Add(DOT, StatusDotProc);
            Add(NAME, GmAgentNameLabelProc, If(GM_STATUS_BRIEF, GM_NAME_LABEL_NO_LEVEL) |
                                                If(GM_STATUS_FAINT, GM_NAME_LABEL_FAINT) |
                                                If(GM_STATUS_MEMBER, GM_NAME_LABEL_CHARACTER));
        }
        Bind(param.U32(), 0);
        RegisterMessages({FRAME_MSG_TICK});
    }

    void OnTimeTick(const FrameTickMsg&) override { UpdateBars(); }
    void OnMouseOver(bool) override { UpdateLook(); }
    void OnEnable(bool) override { UpdateLook(); }

    void OnMessage(u32 message, FrameArg a, FrameArg) {
        switch (message) {
        case GM_STATUS_SET_AGENT: return Bind(a.U32(), 0);
        case GM_STATUS_SET_PLAYER: return Bind(CharCliGetPlayerAgentId(a.U32()), a.U32());
        case GM_STATUS_SET_NAME: return void(Send(NAME, GM_NAME_LABEL_SET_NAME, a));
        case GM_STATUS_SET_PROFESSIONS: return void(Send(NAME, GM_NAME_LABEL_SET_PROFESSIONS, a));
        case GM_STATUS_SET_SELECTED: m_isSelected = bool(a); return UpdateLook();
        case GM_STATUS_SET_AVAILABLE:
            m_isAvailable = bool(a);
            Send(NAME, GM_NAME_LABEL_SET_LIVE, a);
            UpdateBars();
            return UpdateLook();
        case UI_MSG_SELECTION_CHANGED: return FollowSelection(a.Ref<const SelectionMsg>().target);
        case UI_MSG_PARTY_PLAYER_READY: return Show(READY, PyCliGetPlayerFlag2(PARTY_OWN, m_player));
        case UI_MSG_AGENT_APPEARED:
            if (m_player && m_isAvailable && a.U32() != m_agent && a.U32() == CharCliGetPlayerAgentId(m_player))
                return Bind(a.U32(), m_player);
            [[fallthrough]];
        case UI_MSG_AGENT_REMOVED:
            if (a.U32() != m_agent)
                return;
            m_isInSight = message == UI_MSG_AGENT_APPEARED;
            m_isDead = AgentViewGetStateFlags(m_agent) & AV_STATE_DEAD;       // most agents' flags go with their figure
            Send(DOT, GM_STATUS_SET_AGENT, m_agent);
            FrameInvalidateLayout(frame);
            return UpdateLook();
        case UI_MSG_AGENT_STATE:
            if (const auto& state = a.Ref<const AgentStateMsg>(); state.agent == m_agent) {
                m_isDead = state.flags & AV_STATE_DEAD;
                UpdateLook();
            }
            return;
        }
    }
    static constexpr UiMessage<CAgentStatus> MESSAGES[] = {
        GM_STATUS_SET_AGENT, GM_STATUS_SET_PLAYER, GM_STATUS_SET_NAME, GM_STATUS_SET_PROFESSIONS,
        GM_STATUS_SET_SELECTED, GM_STATUS_SET_AVAILABLE, UI_MSG_AGENT_APPEARED, UI_MSG_AGENT_REMOVED,
        UI_MSG_AGENT_STATE, UI_MSG_SELECTION_CHANGED, {UI_MSG_PARTY_PLAYER_READY, &CAgentStatus::OnMessage},
    };

    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button != EvtButtonLeft)
            return;
        const bool hasNumbers = HasStyle(GM_STATUS_NUMBERS);
        if (hasNumbers && IsActionKeyHeld() && AgentViewIsChar(m_agent))
            Announce();
        const u32 click = press.doubleClick ? SELECT_REQUEST_DOUBLE_CLICK : SELECT_REQUEST_CLICK;
        const SelectRequestMsg request = {click | (hasNumbers || !press.doubleClick ? SELECT_REQUEST_ONLY : 0),
                                          m_player ? m_player : m_agent};
        FrameBroadcastMessage(m_player ? u32(UI_MSG_SELECT_PLAYER_REQUEST) : UI_MSG_SELECT_REQUEST, &request);
        if (IsAlive() && IsOutpost())
            FrameNotifyParent(frame, GM_STATUS_NOTIFY_SELECTED, true);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 smallHeight = 22, thickness = 0.08f, thinnest = 4;
        const auto across = [&](f32 length, f32 room) {
            return std::max(std::min(thickness * length, room), thinnest);
        };
        FrameSize& size = *measure.size;
        if (!HasStyle(GM_STATUS_LARGE))
            size = {measure.width, smallHeight};
        else if (measure.height <= measure.width)
            size = {measure.width, across(measure.width, measure.height)};
        else
            size = {across(measure.height, measure.width), measure.height};
        if (Child(HEALTH) && Child(ENERGY))
            size.height += SECOND_BAR;
    }

private:
    enum : u32 { ACTION, READY, NAME, HEALTH, ENERGY, DOT };
    static constexpr f32 SECOND_BAR = 12;

    static bool IsOutpost() { return MsCliGetInstanceType() == MS_OUTPOST; }
    u32 If(u32 ownStyle, u32 childStyle) const { return HasStyle(ownStyle) ? childStyle : 0; }

    void AddBar(u32 id) {
        const HFrame bar = FrameCreate(frame, UI_BAR_CAPTION_ALWAYS | If(GM_STATUS_LARGE, UI_BAR_OPEN) |
                                                  If(GM_STATUS_FAINT, UI_BAR_FAINT), id, UiCtlProgressStyleProc);
        FrameSendMessage(bar, CTL_PROGRESS_SET_MAXIMUM, BAR_RANGE);
        FrameSetPriority(bar, -1);
        FrameSetMouseFlags(bar, 0, ~0u);
    }

    void Bind(u32 agent, u32 player) {
        if (std::exchange(m_agent, agent) != agent)             // or its colour would melt into the next one's
            for (u32 bar : {HEALTH, ENERGY})
                ShowBar(bar, {});
        m_player = player;
        m_isAvailable = true;
        m_isDead = AgentViewGetStateFlags(agent) & AV_STATE_DEAD;
        m_isInSight = AgentViewIsLive(agent);
        m_isSelected = false;
        Send(ACTION, GM_CORE_ACTION_SET_AGENT, agent);
        Send(NAME, player ? GM_NAME_LABEL_SET_PLAYER : GM_NAME_LABEL_SET_AGENT, player ? player : agent);
        Send(DOT, GM_STATUS_SET_AGENT, agent);

        Close(READY);
        if (PyCliFindPlayer(PARTY_OWN, player) && agent != CharCliGetOwnAgentId() && IsOutpost() &&
            !MsCliIsObserving()) {
            AddIcon(READY, {{GM_FILE_READY_MARK, {128, 32}, {32, 32}}, 1});
            Show(READY, PyCliGetPlayerFlag2(PARTY_OWN, player));
        }
        UpdateBars();
        FollowSelection(AgentViewGetSelection());
        FrameInvalidateLayout(frame);
    }

    // In an outpost the list that it stands in says who is no longer selected.
    void FollowSelection(u32 target) {
        const bool isTarget = m_agent && target == m_agent;
        if (isTarget || !IsOutpost())
            m_isSelected = isTarget;
        UpdateLook();
        if (isTarget && IsOutpost())
            FrameNotifyParent(frame, GM_STATUS_NOTIFY_SELECTED, true);
    }

    void Announce() const {
        enum : u32 { IS_DEAD = 0, ENERGY_LEFT = 1, HEALTH_LEFT = 5 };
        if (m_isDead)
            return CharCliSendRequest40(IS_DEAD, m_agent);
        if (Child(HEALTH))
            CharCliSendRequest40(HEALTH_LEFT, m_agent);
        if (Child(ENERGY))
            CharCliSendRequest40(ENERGY_LEFT, m_agent);
    }

    void UpdateLook() const {
        const bool highlights = HasStyle(GM_STATUS_HIGHLIGHT);
        const GrColor color = !m_isAvailable                                     ? 0xFF808080
                              : m_isDead                                         ? UI_COLOR_GREY
                              : !m_isInSight && HasStyle(GM_STATUS_DIM_ABSENT)   ? 0xFFC0C0C0
                              : m_isSelected && highlights                       ? 0xFFFFEB46 : UI_WHITE;
        Send(NAME, GM_NAME_LABEL_SET_COLOR, &color);
        for (u32 bar : {HEALTH, ENERGY}) {
            Send(bar, UI_BAR_SET_LIT_0, highlights && FrameIsMouseOver(frame));
            Send(bar, UI_BAR_SET_LIT_1, highlights && m_isSelected);
        }
        Show(DOT, m_isAvailable);
        EnableMouse(FrameIsEnabled(frame) && (m_isAvailable || IsOutpost()));
    }

    void UpdateBars() {
        if (Child(HEALTH))
            ShowBar(HEALTH, m_isAvailable ? HealthLook() : BarLook{BAR_UNAVAILABLE});
        if (Child(ENERGY))
            ShowBar(ENERGY, m_isAvailable ? EnergyLook() : BarLook{BAR_UNAVAILABLE});
    }

    BarLook EnergyLook() const {
        constexpr f32 pointsPerArrow = 0.33f;
        return AgentViewIsChar(m_agent) ? Look({BAR_ENERGY}, AgentViewGetEnergyBar(m_agent), pointsPerArrow, 0)
                                        : BarLook{BAR_EMPTY};
    }

    BarLook HealthLook() const {
        enum : u32 { STATE_A = 0x1, STATE_WOUNDED = 0x20, STATE_C = 0x40, STATE_B = 0x400 };
        constexpr f32 pointsPerArrow = 2, woundedShare = 0.8f;
        constexpr u32 unknownTeam = 7;
        if (!AgentViewIsChar(m_agent))
            return HasStyle(GM_STATUS_MEMBER) ? BarLook{.style = BAR_HEALTH, .value = BAR_RANGE} : BarLook{BAR_EMPTY};
        const AvBar bar = AgentViewGetHealthBar(m_agent);
        if (HasStyle(GM_STATUS_TEAM_COLOR))
            return Look({BAR_HEALTH, m_isInSight ? std::min(AgentViewGetTeamColor(m_agent), unknownTeam) : unknownTeam},
                        bar, pointsPerArrow, 1);
        const u32 states = bar.stateFlags;
        BarLook look = Look({states & STATE_C ? BAR_HEALTH_C : states & STATE_A ? BAR_HEALTH_A
                             : states & STATE_B ? BAR_HEALTH_B : BAR_HEALTH}, bar, pointsPerArrow, 1);
        if (states & STATE_WOUNDED) {
            look.value = u32(std::lround(f32(look.value) * woundedShare));
            look.reachable = u32(std::lround(BAR_RANGE * woundedShare));
        }
        return look;
    }

    BarLook Look(BarLook look, const AvBar& bar, f32 pointsPerArrow, f32 leastPoints) const {
        constexpr f32 mostArrows = 10, mostPoints = 1e9f;
        const auto within = [](f32 value, f32 low, f32 high) {
            return std::isnan(value) ? 0 : std::clamp(value, low, high);
        };
        const f32 reachable = within(bar.cap, 0, 1), share = within(bar.fraction, 0, reachable);
        look.value = u32(std::lround(share * BAR_RANGE));
        look.reachable = u32(std::lround(reachable * BAR_RANGE));
        if (HasStyle(GM_STATUS_NUMBERS)) {
            const f32 points = within(f32(bar.maximum) * share, leastPoints, mostPoints);
            look.number = bar.stateFlags & AV_STATE_DEAD ? 0 : u32(points + 0.001f);
            look.arrows =
                s32(std::lround(within(f32(bar.maximum) * bar.rate / pointsPerArrow, -mostArrows, mostArrows)));
        }
        return look;
    }

    void ShowBar(u32 id, const BarLook& look) {
        const BarLook before = std::exchange(m_bars[id - HEALTH], look);
        if (look == before)
            return;
        if (look.number != before.number)
            Send(id, CTL_PROGRESS_SET_CAPTION, look.number ? TextEncodeNumber(*look.number) : nullptr);
        Send(id, CTL_PROGRESS_SET_VALUE, look.value);
        Send(id, UI_BAR_SET_SECOND, look.reachable);
        Send(id, UI_BAR_SET_MARKS, look.arrows);
        Send(id, UI_BAR_SET_TEAM, look.team);
        Send(id, UI_BAR_SET_STYLE, look.style);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 markSide = 24;
        if (placer.Place(Child(ACTION), UiPlacer::ROW).width > 0)
            placer.AddGap(MARGINS_LEFT, 3);
        if (Child(HEALTH))
            placer.Place(Child(ENERGY), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                         {MARGINS_HEIGHT_EXACT, 0, SECOND_BAR});
        placer.Place(Child(Child(HEALTH) ? HEALTH : ENERGY), FILL);
        placer.AddGap(MARGINS_LEFT, 3);
        placer.AddGap(MARGINS_RIGHT, 4);
        const f32 side = std::min(markSide, placer.remaining.Height());
        placer.Place(Child(READY), UiPlacer::ROW, ExactSize(side, side));
        if (placer.Place(Child(DOT), ROW_RIGHT).width > 0)
            placer.AddGap(MARGINS_RIGHT, 4);
        const bool isAtLeft = HasStyle(GM_STATUS_MEMBER) || AgentViewGetKind(m_agent) == AV_KIND_CHARACTER;
        placer.AddGap(MARGINS_LEFT, isAtLeft ? 2 : 0);
        placer.Place(Child(NAME), isAtLeft ? UiPlacer::ROW : MARGINS_CENTRE);
    }

    u32  m_agent = 0, m_player = 0;
    bool m_isAvailable = true, m_isDead = false, m_isInSight = false, m_isSelected = false;
    BarLook m_bars[2];                              // health and energy, as they were last told
};

class CUpkeepInfo : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 howToEnd = 1114;
        const auto& [skill, agent] = param.Ref<const GmUpkeepInfo>();
        const char16_t* name = TextEncodeId(skill < SKILL_COUNT ? ConstSkillGet(skill).name : UI_TEXT_SOMEBODY);
        UiStyleText(AddText(0, name, SIZES), UI_FONT_BODY, 0xFFFFFF80);
        AddText(1, AgentViewIsChar(agent) ? CharCliGetAgentName(agent) : TextEncodeId(UI_TEXT_SOMEBODY), SIZES);
        AddText(2, TextEncodeId(howToEnd), SIZES);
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

intptr_t GmUpkeepInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        UiTipInstallProc(a);
    return UiCtlInstance<CUpkeepInfo>(msg, a, b);
}
