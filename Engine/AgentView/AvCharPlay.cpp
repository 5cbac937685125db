#include "Base/rtl/Log.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvStreak.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Model/MdlSeq.h"

namespace IAgentView {

using enum TriggerKind;

// ---- Playing ----

Sequence CChar::ChooseSequence(AnimSlot slot) { return m_anim->FindSlot(m_stance, slot).value_or(m_anim->First()); }
s32 CChar::GetSequenceIndex(Sequence sequence) const { return SeqFind(Model(), sequence.name, sequence.variant + 1); }

// Called in each frame. When the model has loaded more animations, the current slot may have a more suitable sequence,
// which is then played. A sequence that wasn't chosen by the slot continues.
void CChar::RefreshAnimations() {
    if (m_anim->Matches(Model()))
        return;
    const bool wasChosenBySlot = ChooseSequence(m_slot).name == m_sequence.name;
    m_anim = CCharAnim::Acquire(Model());
    if (PlayPendingSequence())
        return;
    const auto newSequence = m_anim->FindSlot(m_stance, m_slot);
    if (wasChosenBySlot && newSequence && newSequence->name != m_sequence.name)
        PlaySlot(m_slot, *newSequence);
}

// Updates what depends on the flags of the current slot, which is about to be replaced by `slot`.
void CChar::PrepareSlotChange(AnimSlot slot) {
    const u32 flags = SlotGet(slot).flags;
    // If neither the new nor the previous slot holds the queue, leave `m_holdsQueue` alone: an attack may be holding
    // it.
    if (flags & SLOT_HOLDS_QUEUE)
        m_holdsQueue = true;
    else if (SlotHas(SLOT_HOLDS_QUEUE))
        m_holdsQueue = false;
    if (flags & SLOT_IS_ATTACK)
        m_isInAttackPose = true;
    else if (!(flags & SLOT_KEEPS_ATTACK_POSE))
        m_isInAttackPose = false;
    const bool isMoving = flags & SLOT_IS_MOVING;
    if (isMoving != SlotHas(SLOT_IS_MOVING))
        GhostPlayOnWater(agent, isMoving ? SEQUENCE_WAKE : SEQUENCE_RIPPLES);
}

// Returns the speed at which the sequence takes `seconds`, or 1 if `seconds` isn't given or isn't possible.
f32 CChar::GetSpeed(Sequence sequence, std::optional<f32> seconds) const {
    constexpr f32 maxSpeed = 50;
    if (!seconds)
        return 1;
    const f32 speed = SeqDuration(Model(), GetSequenceIndex(sequence)) / *seconds;
    if (speed > maxSpeed)
        LogPrintf(LOG_ERROR, "Agent %u: Animation scale limit exceeded", agent);
    const bool isPossible = speed > 0 && speed <= maxSpeed;
    return isPossible ? speed : 1;
}

// Plays `sequence` as the animation for `slot`. If `seconds` is given, adapts the speed so that it takes that long.
void CChar::PlaySlot(AnimSlot slot, Sequence sequence, std::optional<f32> seconds) {
    ASSERT(slot < SLOT_NONE);
    PrepareSlotChange(slot);
    if (m_pendingSequence && SlotGet(slot).priority >= SlotGet(m_pendingSequence->slot).priority)
        m_pendingSequence.reset();

    m_slot = slot;
    m_hasNewSlot = true;
    // A loop that is already playing continues without a restart. Only its triggers are scheduled again.
    const bool continuesLoop = m_isLooping && sequence == m_sequence;
    if (!continuesLoop)
        m_restartsSequence = true;
    m_sequence = sequence;
    m_speed = GetSpeed(sequence, seconds);
    m_triggers.Cancel(AnimationEnd);
    m_triggers.Cancel(TriggerKind::Footstep);
}

// Plays a sequence. `variant` counts from 1, and 0 selects a random one. If the model doesn't have the sequence yet, it
// is played when its file has been loaded, but only if it loops.
bool CChar::PlayNamed(AnimSlot slot, u32 name, u32 variant) {
    u32 count, first;
    ModelFindSequence(Model(), name, count, first);
    if (count)
        PlaySlot(slot, {name, (variant ? variant - 1 : RandomU32()) % count});
    else if (slot == SLOT_NAMED_LOOP || slot == SLOT_EMOTE_LOOP)
        m_pendingSequence = {slot, name, variant};
    else
        m_pendingSequence.reset();
    return count;
}

// Returns true if the sequence that was waiting for its file has started.
bool CChar::PlayPendingSequence() {
    const auto pending = std::exchange(m_pendingSequence, {});
    if (!pending || !PlayNamed(pending->slot, pending->name, pending->variant))
        return false;
    if (pending->slot == SLOT_NAMED_LOOP)
        StartEmote(m_emote.id, m_emote.flags);
    return true;
}

// Schedules the steps of a sequence. Only those of the player's character and, in combat, of the party have effects.
void CChar::ScheduleFootsteps(s32 sequence) {
    const bool hasSteps = m_isOwn || (MapIsCombat() && m_isInParty);
    if (!hasSteps)
        return;
    for (SeqEvent footEvent : {SEQ_LEFT_FOOT, SEQ_RIGHT_FOOT}) {
        if (const auto time = SeqTriggerTime(Model(), sequence, footEvent))
            m_triggers.Schedule(TriggerKind::Footstep, *time / m_speed, footEvent == SEQ_RIGHT_FOOT);
    }
}

// Starts the sequence that was chosen last. Called when the model is drawn, so that it blends only once per frame.
// After each round of a loop, the loop continues, and only its triggers are scheduled again.
void CChar::StartSequence() {
    if (!m_hasNewSlot)
        return;
    m_hasNewSlot = false;
    const u32 flags = SlotGet(m_slot).playFlags;
    const s32 index = GetSequenceIndex(m_sequence);
    if (m_restartsSequence && index != NO_SEQUENCE)
        ModelPlaySequence(Model(), u32(index), flags | (m_wasDrawn ? 0u : MODEL_SEQ_NO_BLEND));
    m_restartsSequence = false;
    m_isLooping = !(flags & MODEL_SEQ_HOLD);
    ScheduleFootsteps(index);
    m_triggers.Schedule(AnimationEnd, SeqDuration(Model(), index) / m_speed);
}

bool CChar::PlayEmote(u32 name, bool loops, u32 variant) {
    return CanPlay(SLOT_EMOTE) && PlayNamed(loops ? SLOT_EMOTE_LOOP : SLOT_EMOTE, name, variant);
}

void CChar::StopEmote() {
    if (m_pendingSequence && m_pendingSequence->slot == SLOT_EMOTE_LOOP)
        m_pendingSequence.reset();
    if (m_slot == SLOT_EMOTE_LOOP)
        PlayMoveOrIdle();
}

// ---- Moving and standing ----

// The slots for moving, indexed by the angle from the character's facing to its movement, clockwise in eighths of a
// turn
using SlotsByAngle = AnimSlot[8];
static constexpr SlotsByAngle LIMP_SLOTS = {SLOT_LIMP, SLOT_LIMP, SLOT_LIMP, SLOT_BACK_RIGHT,
                                            SLOT_BACK, SLOT_BACK_LEFT, SLOT_LIMP, SLOT_LIMP};
static constexpr SlotsByAngle WALK_SLOTS = {SLOT_WALK, SLOT_WALK, SLOT_WALK, SLOT_BACK_RIGHT,
                                            SLOT_BACK, SLOT_BACK_LEFT, SLOT_WALK, SLOT_WALK};
static constexpr SlotsByAngle RUN_SLOTS = {SLOT_RUN, SLOT_RUN_RIGHT, SLOT_SIDE_RIGHT, SLOT_BACK_RIGHT,
                                           SLOT_BACK, SLOT_BACK_LEFT, SLOT_SIDE_LEFT, SLOT_RUN_LEFT};
static constexpr SlotsByAngle CHARGE_SLOTS = {SLOT_CHARGE, SLOT_CHARGE_RIGHT, SLOT_SIDE_RIGHT, SLOT_BACK_RIGHT,
                                              SLOT_BACK, SLOT_BACK_LEFT, SLOT_SIDE_LEFT, SLOT_CHARGE_LEFT};
static constexpr SlotsByAngle SPRINT_SLOTS = {SLOT_SPRINT, SLOT_SPRINT, SLOT_SIDE_RIGHT, SLOT_BACK_RIGHT,
                                              SLOT_BACK, SLOT_BACK_LEFT, SLOT_SIDE_LEFT, SLOT_SPRINT};

// Returns the slot for the way in which the character moves or turns, or SLOT_NONE if it does neither.
AnimSlot CChar::ChooseMoveSlot() const {
    constexpr f32 runningSpeed = 150, sprintingSpeed = 315;
    const Vec2 velocity = Velocity(), facing = Direction();
    if (velocity == Vec2{}) {
        if (m_turning == 0)
            return SLOT_NONE;
        return m_turning > 0 ? SLOT_TURN_LEFT : SLOT_TURN_RIGHT;
    }
    const f32 angle = std::atan2(facing.y * velocity.x - facing.x * velocity.y, Vec2Dot(facing, velocity));
    const f32 speed = Vec2Length(velocity);
    const SlotsByAngle* slots = &RUN_SLOTS;
    if (shown.state & AV_STATE_LIMPING)
        slots = &LIMP_SLOTS;
    else if (player && speed >= sprintingSpeed)
        slots = &SPRINT_SLOTS;
    else if (speed < runningSpeed)
        slots = &WALK_SLOTS;
    else if (m_isInCombat)
        slots = &CHARGE_SLOTS;
    return (*slots)[MathRoundI(angle / (PI / 4)) & 7];
}

AnimSlot CChar::ChooseIdleSlot() const {
    if (m_isDead)
        return SLOT_DEAD;
    if (shown.state & (AV_STATE_RESTING | AV_STATE_RESTING_2))
        return shown.state & AV_STATE_RESTING_2 ? SLOT_REST_2 : SLOT_REST;
    if (m_isInCombat || (Definition().flags & CHAR_ON_GUARD && RandomU32() % 4 == 0))
        return RandomU32() % 8 < 5 ? SLOT_GUARD_VARIED : SLOT_GUARD;
    return SLOT_IDLE;
}

void CChar::PlayMoveOrIdle() {
    const AnimSlot moving = m_isDead ? SLOT_NONE : ChooseMoveSlot();
    PlaySlot(moving != SLOT_NONE ? moving : ChooseIdleSlot());
}

// Chooses the animation that follows the one that has ended. Slots that aren't listed have no following animation.
void CChar::OnAnimationEnd() {
    if (SlotHas(SLOT_IS_MOVING))
        return PlaySlot(m_slot, m_sequence);
    switch (m_slot) {
    case SLOT_NAMED_LOOP:
    case SLOT_EMOTE_LOOP: return PlaySlot(m_slot, m_sequence);

    // Repeat the slot, maybe with another sequence.
    case SLOT_REST_2: case SLOT_REST: case SLOT_IDLE: case SLOT_LIE: case SLOT_REACT:
    case SLOT_ATTACK_WAIT: case SLOT_CAST_WAIT_SELF: case SLOT_CAST_WAIT_OTHER:
    case SLOT_RITUAL_WAIT: case SLOT_CHANT_WAIT:
        return PlaySlot(m_slot);

    // Return from a variation to the normal slot.
    case SLOT_REST_2_VARIED: return PlaySlot(SLOT_REST_2);
    case SLOT_REST_VARIED: return PlaySlot(SLOT_REST);
    case SLOT_IDLE_VARIED: return PlaySlot(SLOT_IDLE);
    case SLOT_GUARD_VARIED: return PlaySlot(SLOT_GUARD);

    case SLOT_GUARD: case SLOT_NAMED: case SLOT_EMOTE: case SLOT_GET_UP:
        return PlaySlot(ChooseIdleSlot());

    case SLOT_ATTACK: case SLOT_ATTACK_SECOND: case SLOT_ATTACK_VARIED: case SLOT_ATTACK_AGAIN: case SLOT_SKILL_ATTACK:
    case SLOT_RITUAL: case SLOT_CHANT: case SLOT_CAST_LONG_SELF: case SLOT_CAST_LONG_OTHER:
    case SLOT_CAST_SELF: case SLOT_CAST_OTHER: case SLOT_CAST_QUICK:
        EnterCombatStance();
        return PlayMoveOrIdle();

    case SLOT_REST_2_BEGIN: case SLOT_REST_2_END: case SLOT_REST_BEGIN: case SLOT_REST_END:
    case SLOT_POSE_BEGIN: case SLOT_TRANSFORM: case SLOT_POSE_END:
    case SLOT_PICK_UP: case SLOT_RISE: case SLOT_STAGGER:
        return PlayMoveOrIdle();

    case SLOT_DIE: return OnDeathAnimationEnd();
    default: return;
    }
}

// Dead characters start nothing new, but their appearance can still change.
void CChar::OnDeathAnimationEnd() {
    constexpr f32 shadowFade = 5;
    for (ActionChar& action : m_actions)
        if (StartsActivity(action.type))
            ActionDestroy(action);                      // a loop over a TList may remove the current element
    m_holdsQueue = false;
    if (m_shadow)
        m_shadow->SetFade(shadowFade);
    m_slot = SLOT_DEAD;
    if (IsFocus())
        NotifyWindows(UI_MSG_FOCUS_DIED);
}

void CChar::ScheduleIdleVariation() {
    f32 minSeconds = 5, maxExtraSeconds = 10;
    if (player) {
        maxExtraSeconds = 15;
    } else if (Definition().flags & CHAR_RESIDENT) {
        minSeconds = 60;
        maxExtraSeconds = 340;
    }
    m_triggers.Cancel(IdleVariation);
    m_triggers.Schedule(IdleVariation, minSeconds + maxExtraSeconds * RandomFloat());
}

void CChar::PlayIdleVariation() {
    ScheduleIdleVariation();
    if (AgentViewIsCinematic() || m_slot > SLOT_IDLE)
        return;
    const bool isIdleResident = m_slot == SLOT_IDLE && Definition().flags & CHAR_RESIDENT;
    const u32 gesture = isIdleResident ? m_anim->PickVariant() : 0;
    if (!gesture || !PlayNamed(SLOT_NAMED, gesture, 0))
        PlaySlot(AnimSlot(m_slot + SLOT_REST_2_VARIED));        // the variation of this slot
}

void CChar::EnterCombatStance() {
    constexpr f32 alertSeconds = 4;
    if (!std::exchange(m_isInCombat, true) && (m_slot == SLOT_IDLE || m_slot == SLOT_IDLE_VARIED))
        PlaySlot(SLOT_GUARD);
    m_triggers.Cancel(CombatOver);
    m_triggers.Schedule(CombatOver, alertSeconds);
}

void CChar::LeaveCombatStance() {
    m_triggers.Cancel(CombatOver);
    if (std::exchange(m_isInCombat, false) && (m_slot == SLOT_GUARD || m_slot == SLOT_GUARD_VARIED))
        PlaySlot(SLOT_IDLE);
}

void CChar::PlayStartPose() {
    constexpr u32 poses[] = {0, 0xB0C99972, 0xD5AA4667, 0x592F606E, 0x3597DD74, 0x34EEBC0B};
    m_wasPosedAtStart = true;
    if (shown.pose == 0 || shown.pose >= std::size(poses) || !PlayNamed(SLOT_POSE_END, poses[shown.pose], 0))
        PlaySlot(SLOT_POSE_END);
}

// ---- Fighting ----

// Converts a time in a sequence to a time in the attack that plays it. Each is measured from its own start.
struct AttackClock {
    f32  hitInSequence, hitInAttack;
    bool isDelayed;                                     // the sequence starts later; otherwise, it is played faster

    f32 ToAttackTime(f32 time) const {
        return isDelayed ? time + hitInAttack - hitInSequence : time * hitInAttack / hitInSequence;
    }
};

// An attack hits at a fixed fraction of its duration. If the sequence would hit too late, it is played faster. If it
// would hit too early, the character waits before it starts. Returns when the attack hits and ends.
CChar::AttackTimes CChar::PlayAttack(AnimSlot slot, Sequence sequence, bool isSecond, f32 attackSeconds, u32 trail) {
    constexpr f32 tolerance = 0.05f, hitFraction = 0.5f, secondHitFraction = 0.4f;
    const s32 index = GetSequenceIndex(sequence);
    const f32 hitInSequence = std::max(SeqTriggerTime(Model(), index, SEQ_HIT).value_or(0), 0.001f);
    const f32 hitInAttack = (isSecond ? secondHitFraction : hitFraction) * attackSeconds;
    const bool isDelayed = hitInAttack > hitInSequence + tolerance;     // otherwise, the sequence is played faster
    const AttackClock clock = {.hitInSequence = hitInSequence, .hitInAttack = hitInAttack, .isDelayed = isDelayed};
    const f32 endInAttack = clock.ToAttackTime(SeqDuration(Model(), index));

    m_triggers.Cancel(StartAttack);
    m_triggers.Cancel(StartCast);
    if (isDelayed) {
        PlaySlot(SLOT_ATTACK_WAIT);
        m_prepared = {slot, sequence, trail};
        m_triggers.Schedule(StartAttack, hitInAttack - hitInSequence);
    } else {
        PlaySlot(slot, sequence, endInAttack);
        AvStreakCreate(trail, GetWeaponModel().get(), hitInAttack);
    }
    ScheduleAttackTriggers(index, clock, isSecond, attackSeconds);
    return {hitInAttack, endInAttack};
}

// Schedules what happens during an attack.
void CChar::ScheduleAttackTriggers(s32 sequence, const AttackClock& clock, bool isSecond, f32 attackSeconds) {
    constexpr f32 swingLead = 0.1f, secondSwingLead = 0.05f;        // from the swing to the hit
    constexpr f32 reactionDelay = 0.05f;                // from the swing to the reaction of the target
    constexpr f32 secondHitDelay = 0.3f;                // of the attack, if the sequence has no second hit
    const f32 hit = clock.hitInAttack;
    m_triggers.Schedule(Swing, hit - swingLead);
    m_triggers.Schedule(BeforeHit, hit - swingLead + reactionDelay);
    m_triggers.Schedule(Hit, hit);
    if (m_held[MAIN_HAND].type == WEAPON_BOW) {
        if (const auto nock = SeqTriggerTime(Model(), sequence, SEQ_NOCK))
            m_triggers.Schedule(Nock, clock.ToAttackTime(*nock));
    }
    // Attacks with a second weapon always have a second hit. Others only if the sequence has one.
    const auto secondHitInSequence = SeqTriggerTime(Model(), sequence, SEQ_RELEASE);
    if (!secondHitInSequence && !isSecond)
        return;
    f32 secondHit = hit + secondHitDelay * attackSeconds;
    if (secondHitInSequence)
        secondHit = clock.ToAttackTime(*secondHitInSequence);
    m_triggers.Schedule(Swing, secondHit - secondSwingLead);
    m_triggers.Schedule(Release, secondHit);
}

void CChar::PlayPrepared() {
    if (SlotHas(SLOT_IS_DOWN) || m_isDead)
        return;
    // If the character has been transformed since, it may no longer have the sequence.
    const bool exists = GetSequenceIndex(m_prepared.sequence) != NO_SEQUENCE;
    PlaySlot(m_prepared.slot, exists ? m_prepared.sequence : ChooseSequence(m_prepared.slot));
    if (const CTrigger* hit = m_triggers.Find(Hit))
        AvStreakCreate(m_prepared.trail, GetWeaponModel().get(), hit->Remaining());
}

// Blends the beginning of the flinch over the current animation.
void CChar::PlayFlinch(bool isStrong) {
    const auto found = m_anim->FindSlot(m_stance, shown.state & AV_STATE_RESTING_2 ? SLOT_FLINCH_RESTING : SLOT_FLINCH);
    const s32 index = found ? GetSequenceIndex(*found) : NO_SEQUENCE;       // missing if the model has just changed
    if (index == NO_SEQUENCE || SlotHas(SLOT_IS_DOWN) || m_isDead)
        return;
    const f32 fadeIn = isStrong ? 0.1f : 0.05f, fadeOut = isStrong ? 0.3f : 0.2f;
    ModelPlaySequenceSegment(Model(), u32(index), 0, fadeIn + fadeOut, fadeIn, fadeOut, isStrong ? 0.8f : 0.5f);
}

// Falling, lying and getting up take `seconds` together. If there isn't enough time to lie, the other two are played
// faster.
void CChar::KnockDown(f32 seconds) {
    if (!CanPlay(SLOT_FALL))
        return;
    const auto fall = m_anim->FindSlot(m_stance, SLOT_FALL), getUp = m_anim->FindSlot(m_stance, SLOT_GET_UP);
    if (!fall || !getUp)
        return PlaySlot(SLOT_GET_UP, ChooseSequence(SLOT_GET_UP), seconds);
    const f32 fallSeconds = SeqDuration(Model(), GetSequenceIndex(*fall));
    const f32 getUpSeconds = SeqDuration(Model(), GetSequenceIndex(*getUp));
    const f32 movingSeconds = fallSeconds + getUpSeconds;
    const f32 factor = movingSeconds > seconds ? seconds / movingSeconds : 1;
    if (m_slot != SLOT_FALL && m_slot != SLOT_LIE)
        PlaySlot(SLOT_FALL, *fall, fallSeconds * factor);
    const f32 scaledGetUpSeconds = getUpSeconds * factor;
    m_triggers.CancelFirst(TriggerKind::GetUp);
    CTrigger& getUpTrigger = m_triggers.Schedule(TriggerKind::GetUp, seconds - scaledGetUpSeconds);
    getUpTrigger.getUpSeconds = scaledGetUpSeconds;
}

void CChar::GetUp(f32 seconds) {
    if (!SlotHas(SLOT_IS_DOWN) || !CanPlay(SLOT_GET_UP))
        return;
    if (const auto getUp = m_anim->FindSlot(m_stance, SLOT_GET_UP))
        PlaySlot(SLOT_GET_UP, *getUp, seconds);
    else
        PlaySlot(ChooseIdleSlot());
}

}  // namespace IAgentView
