#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvItem.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvProj.h"
#include "Engine/AgentView/AvSound.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Const/ConstEffect.h"
#include "Game/Const/ConstSkill.h"
#include "Item/ItCli.h"

#include <algorithm>

namespace IAgentView {

namespace {

enum SequenceFlag : u32 {
    SEQUENCE_WITH_PROPS = 0x1,
    SEQUENCE_WITH_GHOST = 0x2,
    SEQUENCE_WITH_AURA = 0x4,
    SEQUENCE_CONTINUES = 0x8,
    SEQUENCE_LOOPS = 0x10,
};
constexpr u32 PROFESSION_EMOTE = 0x43394F1D, PLAIN_EMOTE = 0x31939CBB;

constexpr u32 SKILL_IS_PERFORMED = 0x100;               // a flag of `SkillRecord`
constexpr u32 DEFAULT_TRAIL = 1, DEFAULT_PROJECTILE_TRAIL = 2;      // for ConstStreakGet
constexpr f32 SECOND_ATTACK_FACTOR = 1.25f;
constexpr f32 MIN_CAST_SECONDS = 0.1f;                  // shorter casts have no animation

template <size_t N>
u32 GetByGrade(const u32 (&files)[N], u32 grade) { return files[std::min<size_t>(grade, N - 1)]; }

// Returns the moment of the animation that an action waits for, or nothing if it is played at once.
std::optional<TriggerKind> GetTriggerKind(ActionType type) {
    switch (type) {
    case ActionType::Hit:
    case ActionType::SkillHit: return TriggerKind::BeforeHit;
    case ActionType::SkillEffect:
    case ActionType::Projectile: return TriggerKind::Hit;
    case ActionType::Release:
    case ActionType::SkillRelease: return TriggerKind::Release;
    default: return {};
    }
}

// Returns the last damage effect of the actions, or null. If the actions also make the target fall, marks the damage so
// that the target doesn't flinch as well.
EffectChar* FindLastDamage(ActionQueue& actions) {
    LastDamage damage;
    for (ActionChar& action : actions)
        for (EffectChar& effect : action.effects)
            damage.Add(effect);
    damage.SuppressFlinchOnFall();
    return damage.effect;
}

// Returns the trail of a weapon that is enchanted because the attacker is transformed.
u32 GetEnchantedTrail(u32 weaponType) {
    switch (weaponType) {
    case WEAPON_SCYTHE: return 9;
    case WEAPON_SPEAR:
    case WEAPON_SWORD: return 10;
    case WEAPON_HAMMER: return 11;
    default: return DEFAULT_TRAIL;
    }
}

bool HasProjectileTrail(u32 weaponType) { return weaponType == WEAPON_BOW || weaponType == WEAPON_THROWN; }

// The trails that the weapon and its projectile leave in the air during an attack.
struct AttackTrails { u32 weapon, projectile; };

AttackTrails GetAttackTrails(u32 weaponType, bool isEnchanted) {
    AttackTrails trails = {.weapon = DEFAULT_TRAIL, .projectile = 0};
    if (HasProjectileTrail(weaponType))
        trails.projectile = DEFAULT_PROJECTILE_TRAIL;
    if (isEnchanted)
        trails.weapon = GetEnchantedTrail(weaponType);
    if (isEnchanted && weaponType == WEAPON_SPEAR)      // it is thrown
        trails.projectile = trails.weapon;
    return trails;
}

// The addition to a character during its profession emote: a ghost that joins in, or an aura.
struct ProfessionEmote {
    u32 profession;
    u32 kind;                                           // SEQUENCE_WITH_GHOST or SEQUENCE_WITH_AURA
    u32 maleFile, femaleFile;
};
constexpr ProfessionEmote PROFESSION_EMOTES[] = {
    {7, SEQUENCE_WITH_GHOST, 193187, 193192},
    {8, SEQUENCE_WITH_GHOST, 193193, 193194},
    {9, SEQUENCE_WITH_AURA, 272500, 272500},
    {10, SEQUENCE_WITH_AURA, 272495, 272495},
};

// Returns null if the profession has no such emote.
const ProfessionEmote* FindProfessionEmote(u32 profession) {
    const auto emote = std::ranges::find(PROFESSION_EMOTES, profession, &ProfessionEmote::profession);
    return emote == std::end(PROFESSION_EMOTES) ? nullptr : emote;
}

}  // namespace

void CChar::SetAttackTiming(f32 interval, f32 durationFactor) {
    m_attackInterval = interval;
    m_attackDurationFactor = durationFactor;
}

// ---- The queue ----

// Returns how long the next action has been waiting, or -1 if there is none.
f64 CChar::GetWaitingSeconds() const { return m_actions.IsEmpty() ? -1 : ClockNow() - m_actions.Head()->time; }

// Plays the next actions, unless the current animation holds the queue.
void CChar::PlayDueActions() {
    constexpr f64 maxHoldSeconds = 6, catchUpAfterSeconds = 2;
    if (m_isDying)
        return FinishDeath();
    // A fallen character holds the queue, but some actions are played nevertheless.
    while (m_holdsQueue && CanContinueWhileDown())
        Dispatch();
    if (m_holdsQueue) {
        if (GetWaitingSeconds() <= maxHoldSeconds)
            return;
        LogPrintf(LOG_ERROR, "ActionChar queue congestion");
        m_holdsQueue = false;
    }
    if (GetWaitingSeconds() < catchUpAfterSeconds)
        Dispatch();
    else
        CatchUp();
}

// Called when the character is far behind. Plays its actions without waiting for its animations until it has caught up.
// Actions that would wait for a point in an animation are played at once.
void CChar::CatchUp() {
    constexpr f64 caughtUpSeconds = 0.05;
    while (GetWaitingSeconds() >= caughtUpSeconds) {
        m_triggers.FireAll();
        Dispatch();
    }
}

// A character that has fallen starts nothing new until it stands up again. But what it has already begun is completed,
// its attacks and projectiles still hit at the right time, and its appearance can change.
bool CChar::CanContinueWhileDown() {
    const auto waitsFor = [this](TriggerKind kind) {
        const CTrigger* trigger = m_triggers.Find(kind);
        return trigger && !trigger->actions.IsEmpty();
    };
    return SlotHas(SLOT_HOLDS_QUEUE) && !m_actions.IsEmpty() && !StartsActivity(m_actions.Head()->type) &&
           !waitsFor(TriggerKind::BeforeHit) && !waitsFor(TriggerKind::Hit);
}

// Plays the next action, and those after it until one has to wait for the animation. Actions that are part of the same
// attack don't have to wait.
void CChar::Dispatch() {
    constexpr u32 maxActions = 500;                     // the remaining ones are played in the next frame
    for (u32 count = 0; count < maxActions && !m_actions.IsEmpty(); ++count) {
        ActionChar& action = *m_actions.Head();
        const bool hasToWait = m_holdsQueue && !IsPartOfAttack(action.type);
        const bool isFirst = count == 0;                // the caller has already decided to play it
        if (hasToWait && !isFirst)
            return;
        // Effects that are reported from now on needn't wait for this action, because it leaves the queue.
        if (ActionGetEffectCause() == &action)
            ActionSetEffectCause(nullptr);
        if (MoveToTrigger(action))
            continue;
        const ActionChar actionCopy = action;           // the queue doesn't contain an action while it is played
        ActionDestroy(action);
        PlayAction(actionCopy);
    }
}

// If the action has to wait for a certain moment of the animation, moves it from the queue to the trigger for that
// moment and returns true.
bool CChar::MoveToTrigger(ActionChar& action) {
    // A projectile may arrive long after the attack that launched it, so the queue doesn't wait for it.
    if (action.type == ActionType::ProjectileHit) {
        m_triggers.FindOrSchedule(TriggerKind::Arrival, action.key).actions.AddTail(&action);
        ActionUnblockCallbacks(action);
        return true;
    }
    const std::optional<TriggerKind> kind = GetTriggerKind(action.type);
    if (!kind)
        return false;
    m_triggers.FindOrSchedule(*kind).actions.AddTail(&action);
    EnterCombatStance();
    m_holdsQueue = true;
    return true;
}

// Immediately plays everything that is queued.
void CChar::Flush() {
    constexpr u32 maxRounds = 100;
    while (!m_effects.IsEmpty())
        PlayFirstEffect();
    for (u32 round = 0; round < maxRounds && !m_actions.IsEmpty(); ++round) {
        m_triggers.Flush();
        Dispatch();
    }
    m_actions.Clear();
    // Each flush passes the remaining actions on to the next stage: before the hit, the hit, the projectile's arrival.
    constexpr u32 stageCount = 3;
    for (u32 stage = 0; stage < stageCount; ++stage)
        m_triggers.Flush();
    ScheduleIdleVariation();
}

void CChar::PlayAction(const ActionChar& action) {
    switch (action.type) {
    case ActionType::Attack: return Attack(action);
    case ActionType::CancelAttack: return CancelAttack(false);
    case ActionType::Sequence: return PlayNamedSequence(action);
    case ActionType::Gesture: return PlayGesture(action.variant);
    case ActionType::GradedFirst:
    case ActionType::GradedSecond: return PlayGradedGesture(action);
    case ActionType::Equip: return Equip(action.key, action.id);
    case ActionType::PickUp: return PickUp();
    case ActionType::CompositeChanged:
        // Several of these actions can follow each other. Only refresh the composite for the last one.
        if (m_actions.IsEmpty() || m_actions.Head()->type != ActionType::CompositeChanged)
            RefreshComposite();
        return;
    case ActionType::SkillActivate: return ActivateSkill(action);
    case ActionType::SkillUse: return UseSkill(action);
    case ActionType::SkillInterrupted:
        NotifyWindows(UI_MSG_SKILL_CANCELLED, AgentValueMsg{agent, m_skill});
        CancelAttack(true);
        return QueueGhostOn(AV_FILE_FIZZLE);
    case ActionType::SkillFinished: return FizzleSkill();
    case ActionType::ActivationOverride: m_activationOverride = action.seconds; return;
    default: FATAL("Unexpected type of action");
    }
}

// Makes the character bend down. The item disappears when the character's hand reaches the ground.
void CChar::PickUp() {
    if (SlotGet(m_slot).priority < SlotGet(SLOT_PICK_UP).priority)
        PlaySlot(SLOT_PICK_UP);
    const f32 hitTime = SeqTriggerTime(Model(), GetSequenceIndex(m_sequence), SEQ_HIT).value_or(0);
    m_triggers.Schedule(TriggerKind::PickedUp, hitTime / m_speed);
}

// ---- Attacks ----

void CChar::Attack(const ActionChar& action) {
    constexpr u32 enchantedForm = 2;
    if (m_attackInterval == 0 || m_isDead)
        return LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Agent %u can't attack", agent);
    const AttackTrails trails = GetAttackTrails(m_held[MAIN_HAND].type, SecondForm() == enchantedForm);
    m_projectileTrail = trails.projectile;

    AnimSlot slot = m_isInAttackPose ? SLOT_ATTACK_AGAIN : SLOT_ATTACK;
    if (action.isSecond)
        slot = SLOT_ATTACK_SECOND;
    else if (action.variant)
        slot = SLOT_ATTACK_VARIED;
    const f32 seconds = m_attackDurationFactor * m_attackInterval * (action.isSecond ? SECOND_ATTACK_FACTOR : 1);
    PlayAttack(slot, ChooseSequence(slot), action.isSecond, seconds, trails.weapon);
    if (CChar* target = Find<CChar>(action.target))
        target->EnterCombatStance();
}

// Ends the attack or, if `isSkill` is true, the skill in progress.
void CChar::CancelAttack(bool isSkill) {
    using enum TriggerKind;
    FadeOutLinkObjects(LINK_ARROW);
    m_activationOverride.reset();
    for (TriggerKind kind : {StartAttack, Nock, Swing, BeforeHit, Hit, Release})
        m_triggers.CancelFirst(kind);
    if (isSkill)
        m_triggers.CancelFirst(StartCast);
    const bool isPlayingSkill = m_slot == SLOT_SKILL_ATTACK || SlotHas(SLOT_IS_CASTING);
    const bool isPlaying = isSkill ? isPlayingSkill : SlotHas(SLOT_IS_ATTACK);
    if (isPlaying || m_slot == SLOT_ATTACK_WAIT)
        PlayMoveOrIdle();
    m_skill = m_projectileTrail = 0;
}

// ---- Gestures ----

// Plays an emote or another sequence that the server has chosen. An emote can have props or a companion. With
// SEQUENCE_CONTINUES, the props and the companion of the current emote are kept.
void CChar::PlayNamedSequence(const ActionChar& action) {
    if (!CanPlay(SLOT_NAMED))
        return;
    const bool loops = action.flags & SEQUENCE_LOOPS, continues = action.flags & SEQUENCE_CONTINUES;
    const bool isPlayingAlready = loops && continues && action.id == m_sequence.name;
    if (isPlayingAlready)
        return;
    if (!continues) {
        if (action.id != m_emote.id)
            EndProfessionEmote();
        GhostRetire(std::exchange(m_emoteGhost, 0));
        if (loops)
            m_restartsSequence = true;                  // a new emote plays its loop from the beginning
    }
    const u32 name = StartEmote(action.id, action.flags);
    if (!PlayNamed(loops ? SLOT_NAMED_LOOP : SLOT_NAMED, name, action.variant))
        PlayMoveOrIdle();
}

// Adds the props or the companion of an emote. Returns the name of the sequence to play.
u32 CChar::StartEmote(u32 id, u32 flags) {
    constexpr u32 props[] = {144780, 144781, 144782, 144780, 144779, 144776, 175338, 175337, 175343, 275022, 275021};
    m_emote = {id, flags};
    if (id == PROFESSION_EMOTE)
        return StartProfessionEmote(flags) ? id : PLAIN_EMOTE;
    if (flags & SEQUENCE_WITH_PROPS && !m_costume && !m_hasEmoteProps) {
        const u32 profession = Definition().profession;
        AddLinkObject(LINK_EMOTE_PROPS, 0, props[profession < std::size(props) ? profession : 0]);
        m_hasEmoteProps = true;
    }
    return id;
}

// Returns the character's primary profession. For a companion that hasn't chosen one, this is the profession of its
// model.
u32 CChar::GetPrimaryProfession() const {
    constexpr u32 companionFlag = 0x2000;
    const bool isCompanion = Definition().flags & (CHAR_HIREABLE | CHAR_ALLIED | companionFlag);
    if (!shown.professions.primary && isCompanion)
        return Definition().profession;
    return shown.professions.primary;
}

// Adds the ghost or the aura of the profession emote. Returns false if the character has neither, or if `flags` don't
// allow it.
bool CChar::StartProfessionEmote(u32 flags) {
    if (m_costume)
        return false;
    // The emote depends on the model's profession. The primary one can differ, but must have the same kind of emote.
    const ProfessionEmote* emote = FindProfessionEmote(Definition().profession);
    const ProfessionEmote* primaryEmote = FindProfessionEmote(GetPrimaryProfession());
    if (!emote || !primaryEmote || emote->kind != primaryEmote->kind || !(flags & emote->kind))
        return false;
    const u32 file = IsFemale() ? emote->femaleFile : emote->maleFile;
    if (emote->kind == SEQUENCE_WITH_AURA) {
        AddLinkObject(LINK_AURA, AURA_NONE, file);
        m_hasEmoteProps = true;
    } else if (!m_emoteGhost) {
        m_emoteGhost = GhostCreate(file, PROFESSION_EMOTE, NEVER, Position(), Direction());
    }
    return true;
}

void CChar::EndProfessionEmote() {
    if (std::exchange(m_hasEmoteProps, false)) {
        FadeOutLinkObjects(LINK_EMOTE_PROPS);
        FadeOutLinkObjects(LINK_AURA, AURA_NONE);
    }
    if (m_emoteGhost)
        GhostRetire(std::exchange(m_emoteGhost, 0));
}

// Plays a gesture once, and removes the props and the companion of the previous emote.
void CChar::PlayGestureSequence(u32 name) {
    if (!m_isDead && PlayNamed(SLOT_NAMED, name, 0))
        EndProfessionEmote();
}

void CChar::PlayGesture(u32 strength) {
    constexpr u32 NAMES[][2] = {                        // by profession and sex
        {0x3730E023, 0x3730E023}, {0x3730E023, 0x3730E013}, {0x3730E013, 0x3730E013}, {0x51A96BA6, 0x4EF90442},
        {0x3730E013, 0x352AB742}, {0x352AB742, 0x4FA342D5}, {0x3730E013, 0x51A96BB6}, {0x352AB742, 0x3730E015},
        {0x3730E015, 0x3730E015}, {0xD18C4B3A, 0xD18C4B39}, {0xD559E6F2, 0xD559E6F2},
    };
    const u32 profession = Definition().profession < std::size(NAMES) ? Definition().profession : 0;
    PlayGestureSequence(NAMES[profession][IsFemale()]);
    QueueGhostOn(GetByGrade({0, 352171, 352174}, strength));
}

// Plays a gesture with an effect. The type of the action selects a series of effects, and the grade selects an effect
// from that series.
void CChar::PlayGradedGesture(const ActionChar& action) {
    constexpr u32 firstSeries[] = {143808, 143811, 151825, 157995, 345363};
    constexpr u32 secondSeries[] = {0,      344776, 344787, 344798, 344801, 344804, 344807,
                                    344810, 344813, 344816, 344819, 344822, 344825};
    const u32 grade = action.variant;
    PlayGestureSequence(action.id);
    if (action.type == ActionType::GradedSecond)
        return QueueGhostOn(GetByGrade(secondSeries, grade));
    // Grades 0 to 5 have the first effect. From then on, there is a new effect every three grades.
    const u32 index = std::max(grade / 3, 1u) - 1;
    QueueGhostOn(GetByGrade(firstSeries, index));
}

// ---- Skills ----

// Shows the skill's first effect on the character. The server requests the others later, so their files are loaded now.
const SkillRecord& CChar::BeginSkill(u32 skill) {
    constexpr u32 effectChant = 1587, effectLongChant = 1588;
    const SkillRecord& record = ConstSkillGet(skill);
    m_skill = skill;
    // `ModelFileIsReady` requests a file that is missing.
    for (u32 effect : std::span(record.effects).subspan(1))
        ModelFileIsReady(EffectFile(effect));
    if (record.type == SKILL_TYPE_CHANT && (player || Definition().flags & (CHAR_HIREABLE | CHAR_ALLIED)))
        QueueGhostOn(EffectFile(record.activationSeconds >= 1.5f ? effectLongChant : effectChant));
    if (record.effects[0])
        QueueGhostOn(EffectFile(record.effects[0]));
    return record;
}

std::optional<Sequence> CChar::FindSkillSequence(const SkillRecord& skill) const {
    const auto sequence = m_anim->FindNamed(m_stance, skill.sequences[0]);
    return sequence ? sequence : m_anim->FindNamed(m_stance, skill.sequences[1]);
}

// Shows that a skill begins. For attack skills, also plays the attack. Other skills are played by `UseSkill`.
void CChar::ActivateSkill(const ActionChar& action) {
    const SkillRecord& skill = BeginSkill(action.id);
    const f32 interval = skill.activationSeconds ? skill.activationSeconds : m_attackInterval;
    AttackTimes times = {skill.activationSeconds, skill.activationSeconds};
    if (skill.type == SKILL_TYPE_ATTACK && interval > 0 && !m_isDead)
        times = PlaySkillAttack(action, skill, interval);
    NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, action.id, times.hit, times.total});
}

// Plays the attack of an attack skill, and returns its times. `interval` is in seconds, and is used instead of the
// character's attack interval.
CChar::AttackTimes CChar::PlaySkillAttack(const ActionChar& action, const SkillRecord& skill, f32 interval) {
    constexpr u32 effectAttack = 620;
    QueueGhostOn(EffectFile(effectAttack));

    const Sequence defaultSequence = ChooseSequence(action.isSecond ? SLOT_ATTACK_SECOND : SLOT_ATTACK);
    const Sequence sequence = FindSkillSequence(skill).value_or(defaultSequence);
    const f32 seconds = interval * m_attackDurationFactor * (action.isSecond ? SECOND_ATTACK_FACTOR : 1);
    const u32 trail = skill.castKind;                   // for attack skills, the trail of the weapon or the projectile
    const AttackTimes times = PlayAttack(SLOT_SKILL_ATTACK, sequence, action.isSecond, seconds, trail);

    m_projectileTrail = 0;
    if (HasProjectileTrail(m_held[MAIN_HAND].type))
        m_projectileTrail = trail ? trail : DEFAULT_PROJECTILE_TRAIL;
    if (CChar* target = Find<CChar>(action.target))
        target->EnterCombatStance();
    return times;
}

void CChar::UseSkill(const ActionChar& action) {
    const SkillRecord& skill = BeginSkill(action.id);
    const f32 seconds = std::exchange(m_activationOverride, {}).value_or(skill.activationSeconds);
    if (seconds >= MIN_CAST_SECONDS && !m_isDead)
        PlayCast(skill, action.target && action.target != agent, seconds);
    m_triggers.Schedule(TriggerKind::Hit, seconds);
    NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, action.id, seconds, seconds});
}

// The animations before and during the casting of a skill
struct CastSlots { AnimSlot wait, cast; };

static CastSlots ChooseCastSlots(const SkillRecord& skill, bool isOnOther, f32 seconds) {
    constexpr f32 maxQuickSeconds = 0.667f, maxNormalSeconds = 1.5f;
    if (skill.flags & SKILL_IS_PERFORMED) {
        if (skill.type == SKILL_TYPE_RITUAL)
            return {SLOT_RITUAL_WAIT, SLOT_RITUAL};
        return {SLOT_CHANT_WAIT, SLOT_CHANT};
    }
    const AnimSlot wait = isOnOther ? SLOT_CAST_WAIT_OTHER : SLOT_CAST_WAIT_SELF;
    if (seconds <= maxQuickSeconds)
        return {wait, SLOT_CAST_QUICK};
    if (seconds > maxNormalSeconds)
        return {wait, isOnOther ? SLOT_CAST_LONG_OTHER : SLOT_CAST_LONG_SELF};
    return {wait, isOnOther ? SLOT_CAST_OTHER : SLOT_CAST_SELF};
}

// Plays the animation of a skill that takes effect after `seconds`. If the sequence takes effect earlier, the character
// waits before it starts. If it takes effect later, it is played faster.
void CChar::PlayCast(const SkillRecord& skill, bool isOnOther, f32 seconds) {
    const auto [wait, cast] = ChooseCastSlots(skill, isOnOther, seconds);
    const Sequence sequence = FindSkillSequence(skill).value_or(ChooseSequence(cast));
    const f32 sequenceHitTime = SeqTriggerTime(Model(), GetSequenceIndex(sequence), SEQ_HIT).value_or(0);
    m_triggers.Cancel(TriggerKind::StartAttack);
    m_triggers.Cancel(TriggerKind::StartCast);
    const f32 waitSeconds = seconds - sequenceHitTime;
    if (waitSeconds > MIN_CAST_SECONDS) {
        PlaySlot(wait);
        m_prepared = {cast, sequence};
        m_triggers.Schedule(TriggerKind::StartCast, waitSeconds);
    } else {
        // Choose the duration so that the sequence takes effect after `seconds`.
        f32 playedSeconds = SeqDuration(Model(), GetSequenceIndex(sequence));
        if (sequenceHitTime > 0)
            playedSeconds = playedSeconds * seconds / sequenceHitTime;
        PlaySlot(cast, sequence, playedSeconds);
    }
}

// Ends a skill that has failed, and shows that it fizzles.
void CChar::FizzleSkill() {
    m_activationOverride.reset();
    m_triggers.CancelFirst(TriggerKind::StartCast);
    m_triggers.CancelFirst(TriggerKind::Hit);
    if (SlotHas(SLOT_IS_CASTING))
        PlayMoveOrIdle();
    QueueGhostOn(AV_FILE_FIZZLE);
    AvSoundPlayFizzle(Position(), IsFocus());
    m_projectileTrail = 0;
    NotifyWindows(UI_MSG_SKILL_CANCELLED, AgentValueMsg{agent, std::exchange(m_skill, 0)});
}

// ---- Triggers ----

void CChar::OnTrigger(CTrigger& trigger) {
    switch (trigger.kind) {
    case TriggerKind::CombatOver: return LeaveCombatStance();
    case TriggerKind::Nock: return AddLinkObject(LINK_ARROW, 0, AV_FILE_NOCKED_ARROW);
    case TriggerKind::AnimationEnd: return OnAnimationEnd();
    case TriggerKind::StartAttack:
    case TriggerKind::StartCast: return PlayPrepared();
    case TriggerKind::BeforeHit: return StartHitReaction(trigger.actions);
    case TriggerKind::Hit: return ReleaseHit(trigger.actions);
    case TriggerKind::Release:
        ReactToSecondHit(trigger.secondHitTarget);
        return ReleaseHit(trigger.actions);
    case TriggerKind::Arrival: return PlayHeldActions(trigger.actions);
    case TriggerKind::IdleVariation: return PlayIdleVariation();
    case TriggerKind::Footstep: return Footstep(trigger.value);
    case TriggerKind::FlashOver: return SetHitFlash(false);
    case TriggerKind::PickedUp: return ItemsDestroyPickedUp(agent);
    case TriggerKind::Swing: return AvSoundPlayModelSlot(GetWeaponModel().get(), SOUND_SWING, Position(), IsFocus());
    case TriggerKind::GetUp: return GetUp(trigger.getUpSeconds);
    case TriggerKind::LinkFaded: return EraseFadedLinkObjects(LinkKind(trigger.value), trigger.key);
    default: return;
    }
}

// The sound and the reaction start slightly before the hit, so that they are strongest when the damage is shown. If the
// attacker was never drawn, `TakeDamage` plays them with the hit instead.
void CChar::StartHitReaction(ActionQueue& heldActions) {
    EffectChar* damage = m_wasDrawn ? FindLastDamage(heldActions) : nullptr;
    CChar* target = damage ? Find<CChar>(damage->agent) : nullptr;
    if (target) {
        HitReaction(*target, damage->flags, m_soundClass);
        damage->flags |= DAMAGE_HAS_REACTION;           // so that `TakeDamage` doesn't play it again
        // If the attack has a second hit, it hits the same target.
        if (CTrigger* secondHit = m_triggers.Find(TriggerKind::Release))
            secondHit->secondHitTarget = target->agent;
    }
    // The actions themselves now wait for the hit.
    while (ActionChar* action = heldActions.Head())
        m_triggers.FindOrSchedule(TriggerKind::Hit).actions.AddTail(action);
}

void CChar::ReactToSecondHit(u32 target) {
    if (CChar* view = Find<CChar>(target))
        HitReaction(*view, DAMAGE_NO_FLINCH, m_soundClass);
}

// Called when the current attack or skill hits. Plays the actions that have waited for this, and lets the queue
// continue.
void CChar::ReleaseHit(ActionQueue& heldActions) {
    m_holdsQueue = SlotHas(SLOT_HOLDS_QUEUE);
    const bool hadActions = !heldActions.IsEmpty();
    PlayHeldActions(heldActions);
    // The attack is over, unless it has a second hit.
    if (hadActions && !m_triggers.Find(TriggerKind::Release))
        m_skill = m_projectileTrail = 0;
}

// Plays actions that have waited for a trigger, and the effects that have waited for these actions.
void CChar::PlayHeldActions(ActionQueue& heldActions) {
    while (ActionChar* action = heldActions.Head()) {
        PlayHeldAction(*action);
        ReleaseEffects(*action);
        ActionDestroy(*action);
    }
}

// Shows an action that has waited for its moment in the animation. Some types only have effects, which are played by
// `ReleaseEffects`.
void CChar::PlayHeldAction(const ActionChar& action) {
    switch (action.type) {
    case ActionType::Hit: return FadeOutLinkObjects(LINK_ARROW);
    case ActionType::Projectile: return LaunchProjectile(action);
    case ActionType::SkillHit:
    case ActionType::SkillEffect: return NotifyWindows(UI_MSG_SKILL_HIT, AgentValueMsg{agent, m_skill});
    default: return;
    }
}

void CChar::ReleaseEffects(ActionChar& action) {
    while (const EffectChar* effect = action.effects.Tail())
        Find<CChar>(effect->agent)->PlayEffectsThrough(*effect);
}

constexpr f32 GROUND_PROBE_RADIUS = 5;

// Returns the position of the hand or the muzzle, but always above the ground.
Vec3 CChar::GetProjectileStart() const {
    constexpr u32 linkMuzzle = 0xAFF10225;
    Vec3 start = GetAttachPoint(m_anim->HasLinkPoint(linkMuzzle) ? linkMuzzle : MODEL_AT_RIGHT_HAND);
    f32 ground;
    if (MapQueryAltitude({start.x, start.y, Point().plane}, GROUND_PROBE_RADIUS, ground))
        start.z = std::min(start.z, ground - 1);        // z points down
    return start;
}

void CChar::LaunchProjectile(const ActionChar& action) {
    constexpr u32 effectSpear = 143;
    constexpr f32 chestHeight = 24, minAudibleSeconds = 0.25f;
    const Vec3 start = GetProjectileStart();
    const f32 targetGround = MapQueryAltitudeValue(action.point, GROUND_PROBE_RADIUS);
    const Vec3 end = {action.point.x, action.point.y, targetGround - chestHeight};
    const bool throwsSpear = m_held[MAIN_HAND].type == WEAPON_SPEAR && action.id == effectSpear;
    const ItemInfo* spear = throwsSpear ? ItCliFindItemInfo(m_held[MAIN_HAND].item) : nullptr;
    FadeOutLinkObjects(LINK_ARROW);
    ProjLaunch(spear ? spear->model : EffectFile(action.id), start, end, action.seconds, m_projectileTrail);
    if (m_stance == STANCE_BOW && action.seconds > minAudibleSeconds)
        AvSoundPlayFlight(start, end, action.seconds, IsFocus());
    m_triggers.Schedule(TriggerKind::Arrival, action.seconds, 0, action.key);
}

}  // namespace IAgentView
