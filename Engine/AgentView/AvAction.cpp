#include "Engine/AgentView/AvAction.h"

#include "Engine/AgentView/AvAgent.h"
#include "Engine/AgentView/AvApi.h"

#include <memory>

namespace IAgentView {

namespace {

TList<ActionChar, &ActionChar::globalLink> s_actions;
ActionQueue s_callbacks;
ActionChar* s_last;

f64 s_clock;
std::multimap<f64, CTrigger*> s_triggers;

std::unique_ptr<CTrigger> Take(CTrigger& trigger) {
    s_triggers.erase(trigger.place);
    trigger.ownerLink.Unlink();
    return std::unique_ptr<CTrigger>(&trigger);
}
void Fire(CTrigger& trigger) { trigger.owner.OnTrigger(*Take(trigger)); }

bool FiresOnFlush(TriggerKind kind) {
    using enum TriggerKind;
    return kind != IdleVariation && kind != Footstep && kind != Landed;
}

}  // namespace

bool EffectChar::Fells() const {
    return type == EffectType::KnockDown || (type == EffectType::StateQueued && flags & AV_STATE_DEAD);
}

ActionChar& ActionQueue::Add(u32 agent, const ActionChar& what) {
    AddTail(new ActionChar(what));
    ActionChar& action = *Tail();
    action.agent = agent;
    action.time = s_clock;
    s_actions.AddTail(&action);
    return action;
}

void ActionQueue::Clear() {
    while (ActionChar* action = Head())
        ActionDestroy(*action);
}

void ActionDestroy(ActionChar& action) {
    for (EffectChar& effect : action.effects)
        effect.action = nullptr;
    action.effects.UnlinkAll();
    if (s_last == &action)
        s_last = nullptr;
    delete &action;
}

void ActionUnlist(ActionChar& action) { action.globalLink.Unlink(); }
void ActionSetLast(ActionChar* action) { s_last = action; }
ActionChar* ActionGetLast() { return s_last; }

bool ActionsAreStuck() {
    constexpr f64 longestWait = 5, settled = 30;        // a world that has just begun may be slow
    return !s_actions.IsEmpty() && s_clock > settled && s_clock - s_actions.Head()->time > longestWait;
}

void ActionsRunCallbacks() {
    while (!s_actions.IsEmpty() && s_actions.Head()->type == ActionType::Callback) {
        const auto callback = s_actions.Head()->callback;
        ActionDestroy(*s_actions.Head());
        callback();
    }
}

f64  ClockNow() { return s_clock; }
void TriggerClockReset() { s_clock = 0; }

void TriggerTick(f32 seconds) {
    s_clock += seconds;
    while (!s_triggers.empty() && s_triggers.begin()->first <= s_clock)
        Fire(*s_triggers.begin()->second);
}

CTriggers::~CTriggers() {
    while (CTrigger* trigger = m_list.Head())
        Take(*trigger);
}

CTrigger& CTriggers::Schedule(TriggerKind kind, f32 delay, u32 value, u32 key) {
    m_list.AddTail(new CTrigger{kind, m_owner, value, key});
    CTrigger& trigger = *m_list.Tail();
    trigger.place = s_triggers.emplace(s_clock + (std::isfinite(delay) && delay > 0 ? delay : 0), &trigger);
    return trigger;
}

CTrigger* CTriggers::Find(TriggerKind kind) {
    for (CTrigger& trigger : m_list)
        if (trigger.kind == kind)
            return &trigger;
    return nullptr;
}
CTrigger* CTriggers::Find(TriggerKind kind, u32 key) {
    for (CTrigger& trigger : m_list)
        if (trigger.kind == kind && trigger.key == key)
            return &trigger;
    return nullptr;
}
CTrigger& CTriggers::Need(TriggerKind kind, u32 key) {
    CTrigger* found = Find(kind, key);
    return found ? *found : Schedule(kind, 0, 0, key);
}

void CTriggers::Cancel(TriggerKind kind) {
    for (CTrigger& trigger : m_list)
        if (trigger.kind == kind && trigger.actions.IsEmpty())
            Take(trigger);
}
void CTriggers::CancelFirst(TriggerKind kind) {
    for (CTrigger& trigger : m_list)
        if (trigger.kind == kind && trigger.actions.IsEmpty())
            return void(Take(trigger));
}

void CTriggers::FireAll() { Finish(true); }
void CTriggers::Flush() { Finish(false); }

// A trigger that fires may cancel others and schedule new ones, so each is looked for anew.
void CTriggers::Finish(bool firesAll) {
    for (u32 left = m_list.CountElements(); left && !m_list.IsEmpty(); --left) {
        CTrigger* first = m_list.Head();
        for (CTrigger& trigger : m_list)
            if (trigger.place->first < first->place->first)
                first = &trigger;
        if (firesAll || FiresOnFlush(first->kind))
            Fire(*first);
        else
            Take(*first);
    }
}

}  // namespace IAgentView

void AgentViewRunAfterActions(void (*callback)()) {
    using namespace IAgentView;
    if (s_actions.IsEmpty())
        return callback();
    s_callbacks.Add(0, {.type = ActionType::Callback, .callback = callback});
}
