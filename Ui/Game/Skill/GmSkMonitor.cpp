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
    static bool IsAside(HFrame bar) { return bool(FrameGetUserData(bar)); }
    // Adds a bar and returns it. Bars with `isAside` are shifted, so they only cover each other.
    HFrame AddBar(u32 style, u32 skill, bool isAside = false) {
        CtlForEachChild(frame, [=](HFrame covered) {
            if (IsAside(covered) == isAside)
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
    // Ends the running bar with a message such as SK_PROGRESS_SUCCEED. Returns it, or 0 if it no longer exists.
    HFrame EndBar(u32 message) {
        const HFrame bar = Child(m_runningBar);
        m_runningBar = 0;
        if (bar)
            FrameSendMessage(bar, message);
        return bar;
    }

    u32 m_newestBar = 0, m_runningBar = 0;
};

class Warmup : public BarStack {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Warmup::OnStarted>(UI_MSG_SKILL_STARTED), On<&Warmup::OnHit>(UI_MSG_SKILL_HIT),
            On<&Warmup::OnCancelled>(UI_MSG_SKILL_CANCELLED),
        };
    }

    void OnCreate(FrameArg) override { UiIgnoreMouse(frame); }
    void OnStarted(const SkillStartedMsg& use) {
        constexpr f32 minSeconds = 1.5f;
        if (use.agent != CharCliGetOwnAgentId() || !IsSkill(use.skill) || !(use.secondsToHit >= minSeconds))
            return;
        StartBar(u32(FRAME_STYLE_FILL) | SK_PROGRESS_NO_ICON, use.skill, use.secondsToHit);
        FadeIn(Child(m_runningBar), 1);
    }
    void OnHit(const AgentValueMsg& skill) { End(skill.agent, SK_PROGRESS_SUCCEED, 1); }
    void OnCancelled(const AgentValueMsg& skill) { End(skill.agent, SK_PROGRESS_INTERRUPT, 2); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == SK_PROGRESS_NOTIFY_FULL)
            FadeAway(notify.frame, 1);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::max(std::min(0.08f * measure.width, measure.height), 20.f)};
    }

private:
    void End(u32 agent, u32 message, f32 fadeSeconds) {
        if (agent != CharCliGetOwnAgentId())
            return;
        if (const HFrame bar = EndBar(message))
            FadeAway(bar, fadeSeconds);
    }
};

// The bars for one agent, whose id is also the frame's child id. The monitor forwards the agent's events.
class Display : public BarStack {
public:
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
    void OnSkillHit() { EndBar(SK_PROGRESS_SUCCEED); }
    void OnSkillCancelled() { EndBar(SK_PROGRESS_INTERRUPT); }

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
            FrameSetRect(bar, IsAside(bar) ? FramePoint{offset, -offset} : FramePoint{}, size.Size());
        });
    }

private:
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
    static constexpr auto Messages() {
        return UiMessages{
            On<&Monitor::OnAgentRemoved>(UI_MSG_AGENT_REMOVED),
            On<&Monitor::OnSelectionChanged>(UI_MSG_SELECTION_CHANGED),
            On<&Monitor::OnSkillStarted>(UI_MSG_SKILL_STARTED), On<&Monitor::OnInstantSkill>(UI_MSG_AGENT_SKILL_USED),
            On<&Monitor::OnSkillHit>(UI_MSG_SKILL_HIT), On<&Monitor::OnSkillCancelled>(UI_MSG_SKILL_CANCELLED),
        };
    }

    void OnAgentRemoved(u32 agent) { Close(agent); }
    void OnSelectionChanged(const SelectionMsg& selection) { Select(selection.target); }
    void OnSkillStarted(const SkillStartedMsg& use) {
        UiCall(GetDisplay(use.agent, use.skill), &Display::OnSkillStarted, use);
    }
    void OnInstantSkill(const AgentValueMsg& skill) {
        UiCall(GetDisplay(skill.agent, skill.value), &Display::OnInstantSkill, skill.value);
    }
    void OnSkillHit(const AgentValueMsg& skill) {
        UiCall(GetDisplay(skill.agent, skill.value), &Display::OnSkillHit);
    }
    void OnSkillCancelled(const AgentValueMsg& skill) {
        UiCall(GetDisplay(skill.agent, skill.value), &Display::OnSkillCancelled);
    }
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
    // Returns the display of an agent that uses a skill, and creates it if necessary. Only the selected agent's is
    // visible. Returns 0 for skills that aren't displayed. Skills of the player's target are also listed in the help.
    HFrame GetDisplay(u32 agent, u32 skill) {
        if (!agent || !IsSkill(skill))
            return 0;
        if (!Child(agent))
            AddDisplay(agent);
        if (agent == AgentViewGetEffectiveTarget())
            GmHelpGuideNoteSkill(skill);
        return Child(agent);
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
