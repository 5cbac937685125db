#include "Base/rtl/Log.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvStreak.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/NotifyWindows.h"

namespace IAgentView {

using enum TriggerKind;

// ---- Playing ----

Sequence CChar::SequenceOf(AnimSlot slot) { return m_anim->FindSlot(m_stance, slot).value_or(m_anim->First()); }
s32 CChar::NumberOf(Sequence sequence) const { return SeqFind(Model(), sequence.name, sequence.variant + 1); }

// Further animations have come: what it plays goes on, unless it stands in for one of them.
void CChar::TakeAnimations() {
    if (m_anim->IsOf(Model()))
        return;
    const bool isOfSlot = SequenceOf(m_slot).name == m_sequence.name;
    m_anim = CCharAnim::Acquire(Model());
    if (PlayLate())
        return;
    if (const auto meant = m_anim->FindSlot(m_stance, m_slot); isOfSlot && meant && meant->name != m_sequence.name)
        PlaySlot(m_slot, *meant);
}

void CChar::PlaySlot(AnimSlot slot, Sequence sequence, std::optional<f32> seconds) {
    constexpr f32 fastest = 50;
    ASSERT(slot < SLOT_NONE);
    const u32 flags = SlotGet(slot).flags;
    m_holdsQueue = flags & SLOT_HOLDS_QUEUE || (m_holdsQueue && !SlotIs(SLOT_HOLDS_QUEUE));
    m_isArmed = flags & SLOT_ARMS || (m_isArmed && flags & SLOT_STAYS_ARMED);
    if (const bool moves = flags & SLOT_IS_MOVING; moves != SlotIs(SLOT_IS_MOVING))
        GhostPlayOnWater(agent, moves ? SEQUENCE_WAKE : SEQUENCE_RIPPLES);
    if (m_late && SlotGet(slot).priority >= SlotGet(m_late->slot).priority)
        m_late.reset();
    m_slot = slot;
    m_isNew = true;
    m_restarts |= sequence != m_sequence || !m_loops;
    m_sequence = sequence;
    m_speed = seconds ? SeqDuration(Model(), NumberOf(sequence)) / *seconds : 1;
    if (m_speed > fastest)
        LogPrintf(LOG_ERROR, "Agent %u: Animation scale limit exceeded", agent);
    if (!(m_speed > 0 && m_speed <= fastest))
        m_speed = 1;
    m_triggers.Cancel(AnimationEnd);
    m_triggers.Cancel(TriggerKind::Footstep);
}

bool CChar::PlayNamed(AnimSlot slot, u32 name, u32 variant) {
    u32 count, first;
    ModelFindSequence(Model(), name, count, first);
    if (count)
        PlaySlot(slot, {name, (variant ? variant - 1 : RandomU32()) % count});
    else if (slot == SLOT_NAMED_LOOP || slot == SLOT_EMOTE_LOOP)
        m_late = {slot, name, variant};
    else
        m_late.reset();
    return count;
}

bool CChar::PlayLate() {
    const auto late = std::exchange(m_late, {});
    if (!late || !PlayNamed(late->slot, late->name, late->variant))
        return false;
    if (late->slot == SLOT_NAMED_LOOP)
        StartEmote(m_emote.id, m_emote.flags);
    return true;
}

// Only what is chosen last before a draw begins, so that the model blends once.
void CChar::StartSequence() {
    if (!std::exchange(m_isNew, false))
        return;
    const u32 flags = SlotGet(m_slot).playFlags;
    const s32 number = NumberOf(m_sequence);
    if (std::exchange(m_restarts, false) && number != NO_SEQUENCE)
        ModelPlaySequence(Model(), u32(number), flags | (m_wasDrawn ? 0u : MODEL_SEQ_NO_BLEND));
    m_loops = !(flags & MODEL_SEQ_HOLD);
    if (m_isOwn || (MapIsCombat() && m_isInParty))
        for (SeqEvent foot : {SEQ_LEFT_FOOT, SEQ_RIGHT_FOOT})
            if (const auto time = SeqTriggerTime(Model(), number, foot))
                m_triggers.Schedule(TriggerKind::Footstep, *time / m_speed, foot == SEQ_RIGHT_FOOT);
    m_triggers.Schedule(AnimationEnd, SeqDuration(Model(), number) / m_speed);
}

bool CChar::PlayEmote(u32 name, bool loops, u32 variant) {
    return MayPlay(SLOT_EMOTE) && PlayNamed(loops ? SLOT_EMOTE_LOOP : SLOT_EMOTE, name, variant);
}

void CChar::StopEmote() {
    if (m_late && m_late->slot == SLOT_EMOTE_LOOP)
        m_late.reset();
    if (m_slot == SLOT_EMOTE_LOOP)
        PlayMoveOrIdle();
}

// ---- Moving and standing ----

AnimSlot CChar::ChooseMoveSlot() const {
    constexpr f32 running = 150, sprinting = 315;
    // By the eighth of a turn between where it looks and where it goes, to the right first
    using Ways = AnimSlot[8];
    static constexpr Ways limp = {SLOT_LIMP, SLOT_LIMP, SLOT_LIMP, SLOT_BACK_RIGHT,
                                  SLOT_BACK, SLOT_BACK_LEFT, SLOT_LIMP, SLOT_LIMP};
    static constexpr Ways walk = {SLOT_WALK, SLOT_WALK, SLOT_WALK, SLOT_BACK_RIGHT,
                                  SLOT_BACK, SLOT_BACK_LEFT, SLOT_WALK, SLOT_WALK};
    static constexpr Ways run = {SLOT_RUN, SLOT_RUN_RIGHT, SLOT_SIDE_RIGHT, SLOT_BACK_RIGHT,
                                 SLOT_BACK, SLOT_BACK_LEFT, SLOT_SIDE_LEFT, SLOT_RUN_LEFT};
    static constexpr Ways charge = {SLOT_CHARGE, SLOT_CHARGE_RIGHT, SLOT_SIDE_RIGHT, SLOT_BACK_RIGHT,
                                    SLOT_BACK, SLOT_BACK_LEFT, SLOT_SIDE_LEFT, SLOT_CHARGE_LEFT};
    static constexpr Ways sprint = {SLOT_SPRINT, SLOT_SPRINT, SLOT_SIDE_RIGHT, SLOT_BACK_RIGHT,
                                    SLOT_BACK, SLOT_BACK_LEFT, SLOT_SIDE_LEFT, SLOT_SPRINT};
    const Vec2 way = Velocity(), ahead = Direction();
    if (way == Vec2{})
        return m_turning > 0 ? SLOT_TURN_LEFT : m_turning < 0 ? SLOT_TURN_RIGHT : SLOT_NONE;
    const f32 toRight = std::atan2(ahead.y * way.x - ahead.x * way.y, Vec2Dot(ahead, way)), speed = Vec2Length(way);
    const Ways& ways = shown.state & AV_STATE_LIMPING   ? limp
                       : player && speed >= sprinting ? sprint
                       : speed < running              ? walk
                       : m_isInCombat                 ? charge
                                                      : run;
    return ways[MathRoundI(toRight / (PI / 4)) & 7];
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

void CChar::OnAnimationEnd() {
    constexpr f32 shadowFade = 5;
    const auto isIn = [this](AnimSlot first, AnimSlot last) { return m_slot >= first && m_slot <= last; };
    if (isIn(SLOT_REST_2, SLOT_IDLE) || isIn(SLOT_ATTACK_WAIT, SLOT_REACT) || m_slot == SLOT_LIE) {
        PlaySlot(m_slot);
    } else if (isIn(SLOT_REST_2_VARIED, SLOT_GUARD_VARIED)) {
        PlaySlot(AnimSlot(m_slot - SLOT_REST_2_VARIED));
    } else if (m_slot == SLOT_GUARD || m_slot == SLOT_NAMED || m_slot == SLOT_EMOTE || m_slot == SLOT_GET_UP) {
        PlaySlot(ChooseIdleSlot());
    } else if (m_slot == SLOT_NAMED_LOOP || m_slot == SLOT_EMOTE_LOOP || SlotIs(SLOT_IS_MOVING)) {
        PlaySlot(m_slot, m_sequence);
    } else if (isIn(SLOT_ATTACK, SLOT_CAST_QUICK)) {
        EnterCombatStance();
        PlayMoveOrIdle();
    } else if (isIn(SLOT_REST_2_BEGIN, SLOT_RISE) || m_slot == SLOT_STAGGER) {
        PlayMoveOrIdle();
    } else if (m_slot == SLOT_DIE) {
        for (ActionChar& action : m_actions)            // the dead begin nothing, but their looks still change
            if (action.type >= ActionType::Attack)
                ActionDestroy(action);
        m_holdsQueue = false;
        if (m_shadow)
            m_shadow->SetFade(shadowFade);
        m_slot = SLOT_DEAD;
        if (IsFocus())
            NotifyWindows(UI_MSG_FOCUS_DIED);
    }
}

void CChar::ScheduleIdleVariation() {
    m_triggers.Cancel(IdleVariation);
    const f32 chance = RandomFloat();
    m_triggers.Schedule(IdleVariation, player                               ? 5 + 15 * chance
                                       : Definition().flags & CHAR_RESIDENT ? 60 + 340 * chance
                                                                            : 5 + 10 * chance);
}

void CChar::PlayIdleVariation() {
    ScheduleIdleVariation();
    if (AgentViewIsCinematic() || m_slot > SLOT_IDLE)
        return;
    const u32 gesture = m_slot == SLOT_IDLE && Definition().flags & CHAR_RESIDENT ? m_anim->PickVariant() : 0;
    if (!gesture || !PlayNamed(SLOT_NAMED, gesture, 0))
        PlaySlot(AnimSlot(m_slot + SLOT_REST_2_VARIED));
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

// The blow lands at a fixed part of the attack's time. A sequence that would get there too late is played faster;
// before one that would be early the character waits.
CChar::AttackTimes CChar::PlayAttack(AnimSlot slot, Sequence sequence, bool isSecond, f32 seconds, u32 trail) {
    constexpr f32 swing = 0.1f, moment = 0.05f;
    const s32 number = NumberOf(sequence);
    const auto timeOf = [&](SeqEvent event) { return SeqTriggerTime(Model(), number, event); };
    const f32 ownHit = std::max(timeOf(SEQ_HIT).value_or(0), 0.001f), hit = (isSecond ? 0.4f : 0.5f) * seconds;
    const bool waits = hit > ownHit + moment;
    const auto played = [&](f32 time) { return waits ? time + hit - ownHit : time * hit / ownHit; };
    const f32 whole = played(SeqDuration(Model(), number));

    m_triggers.Cancel(Strike);
    m_triggers.Cancel(Cast);
    if (waits) {
        PlaySlot(SLOT_ATTACK_WAIT);
        m_prepared = {slot, sequence, trail};
        m_triggers.Schedule(Strike, hit - ownHit);
    } else {
        PlaySlot(slot, sequence, whole);
        AvStreakCreate(trail, GetWeaponModel().get(), hit);
    }
    m_triggers.Schedule(Swing, hit - swing);
    m_triggers.Schedule(TriggerKind::BeforeHit, hit - swing + moment);
    m_triggers.Schedule(Hit, hit);
    if (const auto nock = m_held[MAIN_HAND].type == WEAPON_BOW ? timeOf(SEQ_NOCK) : std::nullopt)
        m_triggers.Schedule(Nock, played(*nock));
    if (const auto own = timeOf(SEQ_RELEASE); own || isSecond) {
        const f32 release = own ? played(*own) : hit + 0.3f * seconds;
        m_triggers.Schedule(Swing, release - moment);
        m_triggers.Schedule(Release, release);
    }
    return {hit, whole};
}

void CChar::PlayPrepared() {
    if (SlotIs(SLOT_IS_DOWN) || m_isDead)
        return;
    const bool isKnown = NumberOf(m_prepared.sequence) != NO_SEQUENCE;      // it may have changed its form meanwhile
    PlaySlot(m_prepared.slot, isKnown ? m_prepared.sequence : SequenceOf(m_prepared.slot));
    if (const CTrigger* hit = m_triggers.Find(Hit))
        AvStreakCreate(m_prepared.trail, GetWeaponModel().get(), hit->Remaining());
}

void CChar::PlayFlinch(bool isStrong) {
    const auto found = m_anim->FindSlot(m_stance, shown.state & AV_STATE_RESTING_2 ? SLOT_FLINCH_RESTING : SLOT_FLINCH);
    const s32 number = found ? NumberOf(*found) : NO_SEQUENCE;      // other animations may have come in this very frame
    if (number == NO_SEQUENCE || SlotIs(SLOT_IS_DOWN) || m_isDead)
        return;
    const f32 fadeIn = isStrong ? 0.1f : 0.05f, fadeOut = isStrong ? 0.3f : 0.2f;
    ModelPlaySequenceSegment(Model(), u32(number), 0, fadeIn + fadeOut, fadeIn, fadeOut, isStrong ? 0.8f : 0.5f);
}

void CChar::KnockDown(f32 seconds) {
    if (!MayPlay(SLOT_FALL))
        return;
    const auto fall = m_anim->FindSlot(m_stance, SLOT_FALL), rise = m_anim->FindSlot(m_stance, SLOT_GET_UP);
    if (!fall || !rise)
        return PlaySlot(SLOT_GET_UP, SequenceOf(SLOT_GET_UP), seconds);
    const f32 falling = SeqDuration(Model(), NumberOf(*fall)), rising = SeqDuration(Model(), NumberOf(*rise));
    const f32 factor = falling + rising > seconds ? seconds / (falling + rising) : 1;
    if (m_slot != SLOT_FALL && m_slot != SLOT_LIE)
        PlaySlot(SLOT_FALL, *fall, falling * factor);
    m_triggers.CancelFirst(TriggerKind::GetUp);
    m_triggers.Schedule(TriggerKind::GetUp, seconds - rising * factor).seconds = rising * factor;
}

void CChar::GetUp(f32 seconds) {
    if (!SlotIs(SLOT_IS_DOWN) || !MayPlay(SLOT_GET_UP))
        return;
    if (const auto rise = m_anim->FindSlot(m_stance, SLOT_GET_UP))
        PlaySlot(SLOT_GET_UP, *rise, seconds);
    else
        PlaySlot(ChooseIdleSlot());
}

}  // namespace IAgentView
