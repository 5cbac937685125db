#pragma once
#include "Base/rtl/List.h"
#include "Base/rtl/MapPoint.h"

#include <map>

// What the server reports isn't shown when it comes. What a figure does is queued as an action, what happens to it as
// an effect. An effect that comes right after a blow belongs to that action and waits, with all effects behind it,
// until a trigger says that the animation has got to the moment of the blow.

namespace IAgentView {

class CAgent;
struct ActionChar;

enum class EffectType {
    Aura, Shake, Damage, Status, Experience, Points, Level, HitKind, Allegiance, Ghost, PoolChange, PoolCap, Number,
    PoolMax, PoolRate, EnergySpent, State, StateQueued, KnockDown,
};
struct EffectChar {
    EffectType type;
    u32 other = 0;                      // agent: who caused it
    u32 id = 0;                         // of the aura, effect or skill; a kind
    u32 pool = 0;
    u32 flags = 0;
    s32 number = 0;
    f32 value = 0;                      // a fraction of the pool, or seconds
    f32 applied = 0;                    // what the pool has really changed by; the rate of a cap

    u32 agent = 0;
    ActionChar* action = nullptr;       // that it waits for
    TLink ownerLink, actionLink;

    bool Fells() const;                 // it knocks down or kills
};

enum class ActionType {
    Hit, Release, SkillHit, SkillRelease, SkillEffect, Projectile, ProjectileHit,       // effects wait for these
    CancelAttack, SkillInterrupted, SkillFinished, PickUp, Equip, CompositeChanged,     // who lies does these, too
    Attack, Sequence, Gesture, Graded7, Graded8, SkillActivate, SkillUse, ActivationOverride, Callback,
};
struct ActionChar {
    ActionType type;
    u32  target = 0;
    u32  id = 0;                        // of the skill, sequence, item or effect; a kind of damage
    u32  key = 0;                       // of the projectile; the slot
    u32  flags = 0;
    u32  variant = 0;
    bool isSecond = false;              // with the other hand
    f32  seconds = 0;
    MapPoint point;
    void (*callback)() = nullptr;

    u32 agent = 0;
    f64 time = 0;                       // when it was queued
    TLink ownerLink, globalLink;        // its owner is a figure's queue, then maybe a trigger
    struct Effects : TList<EffectChar, &EffectChar::actionLink> {
        Effects() = default;
        Effects(const Effects&) : Effects() {}      // like its links, a copy of an action begins anew
    } effects;
};

// Owns its actions.
struct ActionQueue : TList<ActionChar, &ActionChar::ownerLink> {
    ~ActionQueue() { Clear(); }
    ActionChar& Add(u32 agent, const ActionChar& what);
    void Clear();
};
void ActionDestroy(ActionChar& action);                 // its effects wait no longer
void ActionUnlist(ActionChar& action);                  // it holds up nothing that waits for all actions
// The effects that are queued from now on wait for this action.
void ActionSetLast(ActionChar* action);
ActionChar* ActionGetLast();
bool ActionsAreStuck();
void ActionsRunCallbacks();                             // those that no action stands before

// Seconds since the world began
f64 ClockNow();

enum class TriggerKind {
    Opened, CombatOver, Nock, AnimationEnd, Strike, Cast, Hit, Release, BeforeHit, IdleVariation, Footstep, FlashOver,
    Arrival, Launch, PickedUp, Swing, GetUp, Landed, LinkFaded,
};
struct CTrigger {
    TriggerKind kind;
    CAgent& owner;
    u32 value = 0, key = 0;             // by its kind
    f32 seconds = 0;
    ActionQueue actions;
    TLink ownerLink;
    std::multimap<f64, CTrigger*>::iterator place;

    f32 Remaining() const { return f32(place->first - ClockNow()); }
};

// The triggers of one figure, which gets each through OnTrigger when it is due. They are no longer pending then.
class CTriggers {
public:
    explicit CTriggers(CAgent& owner) : m_owner(owner) {}
    ~CTriggers();

    CTrigger& Schedule(TriggerKind kind, f32 delay, u32 value = 0, u32 key = 0);
    CTrigger* Find(TriggerKind kind);                   // the first
    CTrigger* Find(TriggerKind kind, u32 key);
    CTrigger& Need(TriggerKind kind, u32 key = 0);      // if there is none, one for the next tick
    void Cancel(TriggerKind kind);                      // these two leave those that hold actions
    void CancelFirst(TriggerKind kind);
    // Of those that are there now, in the order of their times: fires all, or only those that others depend on.
    void FireAll();
    void Flush();

private:
    void Finish(bool firesAll);

    CAgent& m_owner;
    TList<CTrigger, &CTrigger::ownerLink> m_list;
};
void TriggerTick(f32 seconds);
void TriggerClockReset();

}  // namespace IAgentView
