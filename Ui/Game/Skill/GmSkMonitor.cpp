#include "Ui/Game/Skill/GmSkMonitor.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Skill/GmCtlSkProgress.h"
#include "Ui/Game/Skill/GmSkBar.h"
#include "Ui/UiPage.h"

namespace {

constexpr f32 SWITCH_SECONDS = 0.1f;

bool IsSkill(u32 skill) { return skill && skill < SKILL_COUNT; }
void FadeIn(HFrame frame, f32 seconds) { FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, seconds); }
void FadeAway(HFrame frame, f32 seconds) {
    FrameAnimateAlpha(frame, FRAME_FADE_FROM_START | FRAME_FADE_DESTROY, 1, 0, seconds);
}

// Progress bars that are stacked, with the newest in front. Their child ids are consecutive numbers.
class BarStack : public CUiPage {
protected:
    // Adds a bar and returns it. Bars with `isAside` are shifted, so they only cover each other.
    HFrame AddBar(u32 style, u32 skill, bool isAside = false) {
        CtlForEachChild(frame, [=](HFrame covered) {
            if (bool(FrameGetUserData(covered)) == isAside)
                FrameSendMessage(covered, SK_PROGRESS_HIDE_NAME);           // would be visible through the new bar
        });
        const HFrame bar = FrameCreate(frame, style, ++m_newestBar, GmCtlSkProgressProc);
        FrameSetUserData(bar, isAside);
        FrameSetPriority(bar, s32(m_newestBar));
        FrameSendMessage(bar, SK_PROGRESS_SET_SKILL, skill);
        return bar;
    }
    void StartBar(u32 style, u32 skill, f32 seconds) {
        FrameSendMessage(AddBar(style, skill), SK_PROGRESS_START, &seconds);
        m_runningBar = m_newestBar;
    }
    // Ends the running bar. Returns it, or 0 if it no longer exists.
    HFrame EndBar(u32 event) {
        const HFrame bar = Child(m_runningBar);
        m_runningBar = 0;
        if (bar)
            FrameSendMessage(bar, event == UI_MSG_SKILL_HIT ? SK_PROGRESS_SUCCEED : SK_PROGRESS_INTERRUPT);
        return bar;
    }

    u32 m_newestBar = 0, m_runningBar = 0;
};

class Warmup : public BarStack {
public:
    void OnCreate(FrameArg) override { UiIgnoreMouse(frame); }
    void OnStarted(FrameArg a) {
        constexpr f32 minSeconds = 1.5f;
        const auto& use = a.Ref<SkillStartedMsg>();
        if (use.agent != CharCliGetOwnAgentId() || !IsSkill(use.skill) || !(use.secondsToHit >= minSeconds))
            return;
        StartBar(u32(FRAME_STYLE_FILL) | SK_PROGRESS_NO_ICON, use.skill, use.secondsToHit);
        FadeIn(Child(m_runningBar), 1);
    }
    void OnEnded(u32 event, FrameArg a, FrameArg) {
        if (a.Ref<AgentValueMsg>().agent == CharCliGetOwnAgentId())
            if (const HFrame bar = EndBar(event))
                FadeAway(bar, event == UI_MSG_SKILL_HIT ? 1 : 2);
    }
    static constexpr UiMessage<Warmup> MESSAGES[] = {
        {UI_MSG_SKILL_STARTED, &Warmup::OnStarted}, UI_MSG_SKILL_HIT, {UI_MSG_SKILL_CANCELLED, &Warmup::OnEnded}};

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == SK_PROGRESS_NOTIFY_FULL)
            FadeAway(notify.frame, 1);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::max(std::min(0.08f * measure.width, measure.height), 20.f)};
    }
};

// The bars for one agent, whose id is also the frame's child id. The monitor forwards the agent's events.
class Display : public BarStack {
public:
    enum : u32 { FORWARD_EVENT = 64 };              // a: the event's record, b: the event

    // Adds a bar when the agent uses a skill, and ends the running bar when the skill hits or is cancelled.
    void OnForwardedEvent(FrameArg a, FrameArg event) {
        switch (event.U32()) {
        case UI_MSG_SKILL_STARTED: OnSkillStarted(a.Ref<const SkillStartedMsg>()); return;
        case UI_MSG_AGENT_SKILL_USED: OnInstantSkill(a.Ref<AgentValueMsg>().value); return;
        case UI_MSG_SKILL_HIT:
        case UI_MSG_SKILL_CANCELLED: EndBar(event.U32()); return;
        }
    }
    static constexpr UiMessage<Display> MESSAGES[] = {{FORWARD_EVENT, &Display::OnForwardedEvent}};

    void OnTimer(const FrameTimerMsg& timer) override { FadeAway(Child(timer.id), 1); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == SK_PROGRESS_NOTIFY_CLICKED && notify.a.Ref<FrameMouseMsg>().button == EvtButtonLeft &&
            IsActionKeyHeld())
            CharCliSendRequest42(FrameGetChildId(frame), u32(CtlQuery(notify.frame, SK_PROGRESS_GET_SKILL)));
    }
    // A skill without an activation time can be used during another skill, so its bar is shifted a little.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const f32 offset = std::min(size.width, size.height) / 2;
        CtlForEachChild(frame, [&](HFrame bar) {
            FrameSetRect(bar, FrameGetUserData(bar) ? FramePoint{offset, -offset} : FramePoint{}, size.Size());
        });
    }

private:
    void OnSkillStarted(const SkillStartedMsg& use) {
        if (use.secondsToHit > 0)
            StartBar(FRAME_STYLE_RELAYOUT_PARENT, use.skill, use.secondsToHit);
        else
            FrameSendMessage(AddBar(FRAME_STYLE_RELAYOUT_PARENT, use.skill), SK_PROGRESS_INSTANT);
        m_runningBar = m_newestBar;
        ShowNewestBar(use.secondsToHit);
    }
    // A skill without an activation time can be used during another one, whose bar stays visible.
    void OnInstantSkill(u32 skill) {
        constexpr bool isAside = true;
        FrameSendMessage(AddBar(FRAME_STYLE_RELAYOUT_PARENT, skill, isAside), SK_PROGRESS_INSTANT);
        ShowNewestBar(0);
    }

    static bool IsAside(HFrame bar) { return bool(FrameGetUserData(bar)); }
    // Fades the newest bar in, and removes the bars that it covers. `seconds` is how long the skill takes.
    void ShowNewestBar(f32 seconds) {
        constexpr f32 secondsAfterEnd = 5, maxSeconds = 3600;
        const HFrame newest = Child(m_newestBar);
        CtlForEachChild(frame, [newest, this](HFrame bar) {
            const bool isCovered = bar != newest && IsAside(bar) == IsAside(newest);
            if (isCovered)
                RemoveBar(bar);
        });
        FadeIn(newest, SWITCH_SECONDS);
        const f32 skillSeconds = seconds > 0 ? std::min(seconds, maxSeconds) : 0;
        FrameSetTimer(frame, m_newestBar, skillSeconds + secondsAfterEnd);
    }
    void RemoveBar(HFrame bar) const {
        FrameKillTimer(frame, FrameGetChildId(bar));        // it could fire after the bar has been destroyed
        FrameAnimateAlpha(bar, FRAME_FADE_DESTROY, 1, 0, SWITCH_SECONDS);
    }
};

class Monitor : public CUiPage {
public:
    void OnMessage(u32 message, FrameArg a, FrameArg) {
        switch (message) {
        case UI_MSG_AGENT_REMOVED: Close(a.U32()); return;
        case UI_MSG_SELECTION_CHANGED: Select(a.Ref<SelectionMsg>().target); return;
        case UI_MSG_SKILL_STARTED:
            ForwardEvent(message, a, a.Ref<SkillStartedMsg>().agent, a.Ref<SkillStartedMsg>().skill);
            return;
        case UI_MSG_AGENT_SKILL_USED:
        case UI_MSG_SKILL_HIT:
        case UI_MSG_SKILL_CANCELLED:
            ForwardEvent(message, a, a.Ref<AgentValueMsg>().agent, a.Ref<AgentValueMsg>().value);
            return;
        }
    }
    static constexpr UiMessage<Monitor> MESSAGES[] = {
        UI_MSG_AGENT_REMOVED, UI_MSG_SELECTION_CHANGED, UI_MSG_SKILL_STARTED, UI_MSG_AGENT_SKILL_USED, UI_MSG_SKILL_HIT,
        {UI_MSG_SKILL_CANCELLED, &Monitor::OnMessage},
    };
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        m_selected = AgentViewGetSelection();
    }

private:
    void Select(u32 agent) {
        if (agent == m_selected)
            return;
        UiFadeTo(Child(m_selected), 0, SWITCH_SECONDS);
        m_selected = agent;
        if (const HFrame display = Child(agent)) {
            FadeIn(display, SWITCH_SECONDS);
            FrameSetPriority(display, ++m_priority);
        }
    }
    // Passes an event on to the agent's display, which is created if necessary. Only the selected agent's is visible.
    void ForwardEvent(u32 event, FrameArg record, u32 agent, u32 skill) {
        if (!agent || !IsSkill(skill))
            return;
        if (!Child(agent))
            AddDisplay(agent);
        Send(agent, Display::FORWARD_EVENT, record, event);
        if (agent == AgentViewGetEffectiveTarget())
            GmHelpGuideNoteSkill(skill);
    }

    // The display of the agent that was selected last is in front.
    void AddDisplay(u32 agent) {
        const HFrame display = FrameCreate(frame, FRAME_STYLE_FILL, agent, UiCtlInstance<Display>);
        UiIgnoreMouse(display);
        if (agent == m_selected)
            FrameSetPriority(display, ++m_priority);
        else
            FrameSetAlpha(display, 0);
    }

    u32 m_selected = 0;
    s32 m_priority = 0;
};

}  // namespace

intptr_t GmSkMonitorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Monitor>(msg, a, b); }
intptr_t GmSkWarmupProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Warmup>(msg, a, b); }
