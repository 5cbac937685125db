#pragma once
#include "Base/rtl/List.h"
#include "Base/rtl/MapPoint.h"

#include <map>

// Most of what the server reports about a character isn't shown immediately. What the character does is queued as an
// action, what happens to it as an effect.
//
// An effect that is caused by an action, such as the damage of an attack, waits until the action's animation reaches
// the right moment, which a trigger signals. All later effects on the same character wait, too.

namespace IAgentView {

class CAgent;
struct ActionChar;

enum class EffectType {
    Aura, Shake, Damage, Status, Experience, Points, Level, HitKind, Allegiance, Ghost, PoolChange, PoolCap, Number,
    PoolMax, PoolRate, EnergySpent, State, StateQueued, KnockDown,
};
// An effect on a character. The meaning of some fields depends on `type`:
//   id      the aura, effect or skill; the new status, level, allegiance or maximum; the result of an attack; or the
//           type of points, which selects their colour
//   flags   DAMAGE_..., POOL_CHANGE_... or the new state; for an aura, whether it is switched on
//   number  the experience or points gained, or the number that is shown
//   value   a fraction of the pool (a change, cap or rate); for a fall, its duration in seconds
struct EffectChar {
    EffectType type;
    u32 source = 0;                     // the agent that caused it
    u32 id = 0;
    u32 pool = 0;
    u32 flags = 0;
    s32 number = 0;
    f32 value = 0;
    f32 applied = 0;                    // the actual change of the pool; for a cap, its rate

    u32 agent = 0;
    ActionChar* action = nullptr;       // the effect waits for this action
    TLink ownerLink, actionLink;

    bool CausesFall() const;            // true if it knocks down or kills the character
};

// GradedFirst and GradedSecond are gestures with an effect, which the server selects by a number called the grade. Each
// of the two types has its own series of effects. The functions below depend on the order of the types.
enum class ActionType {
    Hit, Release, SkillHit, SkillRelease, SkillEffect, Projectile, ProjectileHit,       // effects wait for these
    CancelAttack, SkillInterrupted, SkillFinished, PickUp, Equip, CompositeChanged,     // played even if it is down
    Attack, Sequence, Gesture, GradedFirst, GradedSecond, SkillActivate, SkillUse, ActivationOverride, Callback,
};
constexpr bool IsPartOfAttack(ActionType type) { return type <= ActionType::Projectile; }
constexpr bool StartsActivity(ActionType type) { return type >= ActionType::Attack; }   // not possible while it is down
// An action of a character.
struct ActionChar {
    ActionType type;
    u32  target = 0;
    u32  id = 0;                        // of the skill, the sequence, the item or the effect; or a damage type
    u32  key = 0;                       // identifies the projectile; or the equipment slot
    u32  flags = 0;
    u32  variant = 0;
    bool isSecond = false;              // with the off hand
    f32  seconds = 0;
    MapPoint point;
    void (*callback)() = nullptr;

    u32 agent = 0;
    f64 time = 0;                       // when it was queued
    TLink ownerLink, globalLink;        // `ownerLink`: in the character's queue, later maybe in a trigger
    struct Effects : TList<EffectChar, &EffectChar::actionLink> {
        Effects() = default;
        Effects(const Effects&) : Effects() {}      // a copied action has no effects, like its links
    } effects;
};

// A queue that owns its actions.
struct ActionQueue : TList<ActionChar, &ActionChar::ownerLink> {
    ~ActionQueue() { Clear(); }
    ActionChar& Add(u32 agent, const ActionChar& description);
    void Clear();
};
void ActionDestroy(ActionChar& action);                 // its effects no longer wait
void ActionUnblockCallbacks(ActionChar& action);        // `AgentViewRunAfterActions` no longer waits for it
// Effects that are queued from now on wait for this action.
void ActionSetEffectCause(ActionChar* action);
ActionChar* ActionGetEffectCause();
bool ActionsAreStuck();                                 // true if the first action has been waiting for too long
void ActionsRunCallbacks();                             // calls callbacks with no actions before them

// Returns the seconds since the world was created.
f64 ClockNow();

enum class TriggerKind {
    Opened, CombatOver, Nock, AnimationEnd, StartAttack, StartCast, Hit, Release, BeforeHit, IdleVariation, Footstep,
    FlashOver, Arrival, Launch, PickedUp, Swing, GetUp, Landed, LinkFaded,
};
// Calls `OnTrigger` of its owner at a certain time, and holds the actions that wait for that moment.
struct CTrigger {
    TriggerKind kind;
    CAgent& owner;
    u32 value = 0, key = 0;             // their meaning depends on `kind`
    u32 secondHitTarget = 0;            // for Release: the agent that the attack has already hit
    f32 getUpSeconds = 0;               // for GetUp: how long the animation takes
    ActionQueue actions;
    TLink ownerLink;
    std::multimap<f64, CTrigger*>::iterator queueEntry;

    f64 Time() const { return queueEntry->first; }      // when it is due, as returned by `ClockNow`
    f32 Remaining() const { return f32(Time() - ClockNow()); }
};

// The triggers of an agent's view. When a trigger is due, it is removed, and the view's `OnTrigger` is called.
class CTriggers {
public:
    explicit CTriggers(CAgent& owner) : m_owner(owner) {}
    ~CTriggers();

    CTrigger& Schedule(TriggerKind kind, f32 delay, u32 value = 0, u32 key = 0);
    CTrigger* Find(TriggerKind kind);                   // null if there is none; the first if there are several
    CTrigger* Find(TriggerKind kind, u32 key);
    CTrigger& FindOrSchedule(TriggerKind kind, u32 key = 0);    // finds the trigger, or schedules one for the next tick
    void Cancel(TriggerKind kind);                      // these two only cancel triggers that hold no actions
    void CancelFirst(TriggerKind kind);
    // Both end the current triggers in the order of their times. `FireAll` fires all of them, `Flush` drops those that
    // nothing depends on.
    void FireAll();
    void Flush();

private:
    CTrigger& FindEarliest();
    void Finish(bool firesAll);

    CAgent& m_owner;
    TList<CTrigger, &CTrigger::ownerLink> m_list;
};
void TriggerTick(f32 seconds);
void TriggerClockReset();

}  // namespace IAgentView
