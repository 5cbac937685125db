/*
 * Queues what characters do and decides when it takes effect. An action is linked both in its
 * owner's queue and in one list across all agents, so `ActionsRunCallbacks` can tell when nothing
 * is left before a callback. A trigger is likewise in its agent's list and in a map sorted by due
 * time. `TriggerTick` advances the clock, removes due triggers from both and hands them to their
 * owners.
 */
#include "Engine/AgentView/AvAction.h"

#include "Engine/AgentView/AvAgent.h"
#include "Engine/AgentView/AvApi.h"

#include <memory>

namespace IAgentView {

namespace {

TList<ActionChar, &ActionChar::globalLink> s_actions;
ActionQueue s_callbacks;
ActionChar* s_effectCause;

f64 s_clock;
std::multimap<f64, CTrigger*> s_triggers;

// The caller owns the removed trigger, which is deleted if the result isn't used.
std::unique_ptr<CTrigger> RemoveTrigger(CTrigger& trigger) {
    s_triggers.erase(trigger.queueEntry);
    trigger.ownerLink.Unlink();
    return std::unique_ptr<CTrigger>(&trigger);
}
// The temporary pointer lives until `OnTrigger` returns, then deletes the trigger with the actions
// still in it. A handler has to move out those it wants to keep.
void Fire(CTrigger& trigger) { trigger.owner.OnTrigger(*RemoveTrigger(trigger)); }

bool FiresOnFlush(TriggerKind kind) {
    using enum TriggerKind;
    return kind != IdleVariation && kind != Footstep && kind != Landed;
}

}  // namespace

bool EffectChar::CausesFall() const {
    return type == EffectType::KnockDown || (type == EffectType::StateQueued && flags & AV_STATE_DEAD);
}

ActionChar& ActionQueue::Add(u32 agent, const ActionChar& description) {
    AddTail(new ActionChar(description));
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
    // The effects aren't deleted here, so their pointers to the action must be cleared first.
    for (EffectChar& effect : action.effects)
        effect.action = nullptr;
    action.effects.UnlinkAll();
    if (s_effectCause == &action)
        s_effectCause = nullptr;
    delete &action;
}

void ActionUnblockCallbacks(ActionChar& action) { action.globalLink.Unlink(); }
void ActionSetEffectCause(ActionChar* action) { s_effectCause = action; }
ActionChar* ActionGetEffectCause() { return s_effectCause; }

bool ActionsAreStuck() {
    constexpr f64 maxWaitSeconds = 5, startUpSeconds = 30;  // a new world may be slow at first
    // New actions go to the tail, so the head was queued first. If that was at 10, it has waited
    // 10 seconds at 20, yet counts as stuck only after 30.
    return !s_actions.IsEmpty() && s_clock > startUpSeconds && s_clock - s_actions.Head()->time > maxWaitSeconds;
}

void ActionsRunCallbacks() {
    while (!s_actions.IsEmpty() && s_actions.Head()->type == ActionType::Callback) {
        // Copied because the action is destroyed before the call, so that a callback that runs
        // others doesn't meet itself at the head.
        const auto callback = s_actions.Head()->callback;
        ActionDestroy(*s_actions.Head());
        callback();
    }
}

f64  ClockNow() { return s_clock; }
void TriggerClockReset() { s_clock = 0; }

void TriggerTick(f32 seconds) {
    s_clock += seconds;
    // The first entry is read again each time, since a handler may add or remove triggers. One
    // that it schedules without delay fires in this same call.
    while (!s_triggers.empty() && s_triggers.begin()->first <= s_clock)
        Fire(*s_triggers.begin()->second);
}

CTriggers::~CTriggers() {
    // Dropped without firing, because `s_triggers` would otherwise still call an owner that is
    // gone.
    while (CTrigger* trigger = m_list.Head())
        RemoveTrigger(*trigger);
}

CTrigger& CTriggers::Schedule(TriggerKind kind, f32 delay, u32 value, u32 key) {
    m_list.AddTail(new CTrigger{kind, m_owner, value, key});
    CTrigger& trigger = *m_list.Tail();
    // A negative, infinite or NaN delay counts as 0. Triggers with equal times stay in the order
    // in which they were scheduled.
    trigger.queueEntry = s_triggers.emplace(s_clock + (std::isfinite(delay) && delay > 0 ? delay : 0), &trigger);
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
CTrigger& CTriggers::FindOrSchedule(TriggerKind kind, u32 key) {
    CTrigger* found = Find(kind, key);
    return found ? *found : Schedule(kind, 0, 0, key);
}

void CTriggers::Cancel(TriggerKind kind) {
    for (CTrigger& trigger : m_list)
        if (trigger.kind == kind && trigger.actions.IsEmpty())
            RemoveTrigger(trigger);
}
void CTriggers::CancelFirst(TriggerKind kind) {
    for (CTrigger& trigger : m_list)
        if (trigger.kind == kind && trigger.actions.IsEmpty())
            return void(RemoveTrigger(trigger));
}

void CTriggers::FireAll() { Finish(true); }
void CTriggers::Flush() { Finish(false); }

// Returns the trigger that is due first. There must be at least one.
CTrigger& CTriggers::FindEarliest() {
    CTrigger* earliest = m_list.Head();
    // On a tie the trigger scheduled earlier wins, as in `TriggerTick`.
    for (CTrigger& trigger : m_list)
        if (trigger.Time() < earliest->Time())
            earliest = &trigger;
    return *earliest;
}

// A trigger that fires can cancel others and schedule new ones, so the next one has to be searched for each time.
void CTriggers::Finish(bool firesAll) {
    // Handles as many triggers as there are now. New ones remain.
    for (u32 remaining = m_list.CountElements(); remaining && !m_list.IsEmpty(); --remaining) {
        CTrigger& next = FindEarliest();
        if (firesAll || FiresOnFlush(next.kind))
            Fire(next);
        else
            RemoveTrigger(next);
    }
}

}  // namespace IAgentView

void AgentViewRunAfterActions(void (*callback)()) {
    using namespace IAgentView;
    // With nothing queued, the callback runs before this returns.
    if (s_actions.IsEmpty())
        return callback();
    s_callbacks.Add(0, {.type = ActionType::Callback, .callback = callback});
}
