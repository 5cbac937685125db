#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvItem.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvProj.h"
#include "Engine/AgentView/AvSound.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/NotifyWindows.h"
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
constexpr u32 DEFAULT_TRAIL = 1, DEFAULT_PROJECTILE_TRAIL = 2;
constexpr f32 SECOND_ATTACK_FACTOR = 1.25f;

template <size_t N>
u32 GetByGrade(const u32 (&files)[N], u32 grade) { return files[std::min<size_t>(grade, N - 1)]; }

// Returns the last damage that the actions do, or null. If it also makes the character fall, the character doesn't
// flinch.
EffectChar* FindLastDamage(ActionQueue& actions) {
    EffectChar* damage = nullptr;
    bool causesFall = false;
    for (ActionChar& action : actions)
        for (EffectChar& effect : action.effects) {
            damage = effect.type == EffectType::Damage ? &effect : damage;
            causesFall |= effect.CausesFall();
        }
    if (damage && causesFall)
        damage->flags |= DAMAGE_NO_FLINCH;
    return damage;
}

}  // namespace

void CChar::SetAttackTiming(f32 interval, f32 speed) {
    m_attackInterval = interval;
    m_attackSpeed = speed;
}

// ---- The queue ----

void CChar::PlayDueActions() {
    constexpr f64 maxHoldSeconds = 6, catchUpAfterSeconds = 2, caughtUpSeconds = 0.05;
    if (m_isDying)
        return FinishDeath();
    const auto getWaitingSeconds = [this] { return m_actions.IsEmpty() ? -1 : ClockNow() - m_actions.Head()->time; };
    while (m_holdsQueue && CanContinueWhileDown())
        Dispatch();
    if (m_holdsQueue) {
        if (getWaitingSeconds() <= maxHoldSeconds)
            return;
        LogPrintf(LOG_ERROR, "ActionChar queue congestion");
        m_holdsQueue = false;
    }
    // If the character is far behind, don't wait for its animations until it has caught up.
    if (getWaitingSeconds() < catchUpAfterSeconds)
        return Dispatch();
    while (getWaitingSeconds() >= caughtUpSeconds) {
        m_triggers.FireAll();
        Dispatch();
    }
}

// A character that has fallen starts nothing new until it stands again. Its attacks and projectiles still hit at the
// right time, actions in progress end, and its appearance can change.
bool CChar::CanContinueWhileDown() {
    const auto waitsFor = [this](TriggerKind kind) {
        const CTrigger* trigger = m_triggers.Find(kind);
        return trigger && !trigger->actions.IsEmpty();
    };
    return SlotHas(SLOT_HOLDS_QUEUE) && !m_actions.IsEmpty() && m_actions.Head()->type < ActionType::Attack &&
           !waitsFor(TriggerKind::BeforeHit) && !waitsFor(TriggerKind::Hit);
}

// Plays the next action, and those after it until one has to wait for the animation.
void CChar::Dispatch() {
    constexpr u32 maxActions = 500;                     // the remaining ones are played in the next frame
    for (u32 count = 0; count < maxActions && !m_actions.IsEmpty(); ++count) {
        ActionChar& action = *m_actions.Head();
        const bool joinsHit = action.type <= ActionType::Projectile;
        if (count && m_holdsQueue && !joinsHit)
            return;
        if (ActionGetEffectCause() == &action)
            ActionSetEffectCause(nullptr);
        if (AddToTrigger(action))
            continue;
        const ActionChar actionCopy = action;
        ActionDestroy(action);
        PlayAction(actionCopy);
    }
}

// If the action has to wait for a certain moment of the animation, adds it to that trigger and returns true.
bool CChar::AddToTrigger(ActionChar& action) {
    TriggerKind kind;
    switch (action.type) {
    case ActionType::Hit:
    case ActionType::SkillHit: kind = TriggerKind::BeforeHit; break;
    case ActionType::SkillEffect:
    case ActionType::Projectile: kind = TriggerKind::Hit; break;
    case ActionType::Release:
    case ActionType::SkillRelease: kind = TriggerKind::Release; break;
    case ActionType::ProjectileHit:
        m_triggers.FindOrSchedule(TriggerKind::Arrival, action.key).actions.AddTail(&action);
        ActionUnblockCallbacks(action);
        return true;
    default: return false;
    }
    m_triggers.FindOrSchedule(kind).actions.AddTail(&action);
    EnterCombatStance();
    m_holdsQueue = true;
    return true;
}

void CChar::Flush() {
    constexpr u32 maxRounds = 100;
    while (!m_effects.IsEmpty())
        PlayFirstEffect();
    for (u32 round = 0; round < maxRounds && !m_actions.IsEmpty(); ++round) {
        m_triggers.Flush();
        Dispatch();
    }
    m_actions.Clear();
    for (u32 stage = 0; stage < 3; ++stage)             // before the hit, the hit, the projectile's arrival
        m_triggers.Flush();
    ScheduleIdleVariation();
}

void CChar::PlayAction(const ActionChar& action) {
    constexpr u32 graded7[] = {143808, 143811, 151825, 157995, 345363};
    constexpr u32 graded8[] = {0,      344776, 344787, 344798, 344801, 344804, 344807,
                                344810, 344813, 344816, 344819, 344822, 344825};
    switch (action.type) {
    case ActionType::Attack: return Attack(action);
    case ActionType::CancelAttack: return CancelAttack(false);
    case ActionType::Sequence: return PlayNamedSequence(action);
    case ActionType::Gesture: return PlayGesture(action.variant);
    case ActionType::Graded7:
    case ActionType::Graded8:
        PlayGestureSequence(action.id);
        return QueueGhostOn(action.type == ActionType::Graded8
                                ? GetByGrade(graded8, action.variant)
                                : GetByGrade(graded7, std::max(action.variant / 3, 1u) - 1));
    case ActionType::Equip: return Equip(action.key, action.id);
    case ActionType::PickUp:
        if (SlotGet(m_slot).priority < SlotGet(SLOT_PICK_UP).priority)
            PlaySlot(SLOT_PICK_UP);
        m_triggers.Schedule(TriggerKind::PickedUp,
                            SeqTriggerTime(Model(), GetSequenceIndex(m_sequence), SEQ_HIT).value_or(0) / m_speed);
        return;
    case ActionType::CompositeChanged:
        // Several of them can follow each other. Refresh the composite only once.
        if (m_actions.IsEmpty() || m_actions.Head()->type != ActionType::CompositeChanged)
            RefreshComposite();
        return;
    case ActionType::SkillActivate: return ActivateSkill(action);
    case ActionType::SkillUse: return UseSkill(action);
    case ActionType::SkillInterrupted:
        NotifyWindows(UI_MSG_SKILL_CANCELLED, AgentValueMsg{agent, m_skill});
        CancelAttack(true);
        return QueueGhostOn(AV_FILE_FIZZLE);
    case ActionType::SkillFinished:
        m_activationOverride.reset();
        m_triggers.CancelFirst(TriggerKind::StartCast);
        m_triggers.CancelFirst(TriggerKind::Hit);
        if (SlotHas(SLOT_IS_CASTING))
            PlayMoveOrIdle();
        QueueGhostOn(AV_FILE_FIZZLE);
        AvSoundPlayFizzle(Position(), IsFocus());
        m_projectileTrail = 0;
        return NotifyWindows(UI_MSG_SKILL_CANCELLED, AgentValueMsg{agent, std::exchange(m_skill, 0)});
    case ActionType::ActivationOverride: m_activationOverride = action.seconds; return;
    default: FATAL("Unexpected type of action");
    }
}

// ---- Attacks ----

void CChar::Attack(const ActionChar& action) {
    constexpr u32 enchantedForm = 2;
    if (m_attackInterval == 0 || m_isDead)
        return LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Agent %u can't attack", agent);
    const u32 type = m_held[MAIN_HAND].type;
    u32 trail = DEFAULT_TRAIL;
    m_projectileTrail = type == WEAPON_BOW || type == WEAPON_THROWN ? DEFAULT_PROJECTILE_TRAIL : 0;
    if ((shown.state >> 24 & 0x7F) == enchantedForm) {
        if (type == WEAPON_SPEAR || type == WEAPON_SWORD)
            trail = 10;
        else if (type == WEAPON_SCYTHE)
            trail = 9;
        else if (type == WEAPON_HAMMER)
            trail = 11;
        if (type == WEAPON_SPEAR)
            m_projectileTrail = trail;
    }
    const AnimSlot slot = action.isSecond    ? SLOT_ATTACK_SECOND
                          : action.variant   ? SLOT_ATTACK_VARIED
                          : m_isInAttackPose ? SLOT_ATTACK_AGAIN
                                             : SLOT_ATTACK;
    const f32 seconds = m_attackSpeed * m_attackInterval * (action.isSecond ? SECOND_ATTACK_FACTOR : 1);
    PlayAttack(slot, ChooseSequence(slot), action.isSecond, seconds, trail);
    if (CChar* target = Find<CChar>(action.target))
        target->EnterCombatStance();
}

void CChar::CancelAttack(bool isSkill) {
    using enum TriggerKind;
    RemoveLinkObjects(LINK_ARROW);
    m_activationOverride.reset();
    for (TriggerKind kind : {StartAttack, Nock, Swing, TriggerKind::BeforeHit, Hit, Release})
        m_triggers.CancelFirst(kind);
    if (isSkill)
        m_triggers.CancelFirst(StartCast);
    const bool isPlayingIt = isSkill ? m_slot == SLOT_SKILL_ATTACK || SlotHas(SLOT_IS_CASTING) : SlotHas(SLOT_ARMS);
    if (isPlayingIt || m_slot == SLOT_ATTACK_WAIT)
        PlayMoveOrIdle();
    m_skill = m_projectileTrail = 0;
}

// ---- Gestures ----

void CChar::PlayNamedSequence(const ActionChar& action) {
    const bool loops = action.flags & SEQUENCE_LOOPS, continues = action.flags & SEQUENCE_CONTINUES;
    if (!CanPlay(SLOT_NAMED) || (loops && continues && action.id == m_sequence.name))
        return;
    if (!continues) {
        if (action.id != m_emote.id)
            EndProfessionEmote();
        GhostRetire(std::exchange(m_emoteGhost, 0));
        m_restartsSequence |= loops;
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

// Characters of two professions perform the emote together with a ghost. Those of two others get an aura.
bool CChar::StartProfessionEmote(u32 flags) {
    const CharDefinition& definition = Definition();
    const bool isCompanion = definition.flags & (CHAR_HIREABLE | CHAR_ALLIED | 0x2000);
    const u32 profession = definition.profession;
    const u32 shownProfession = shown.professions.primary || !isCompanion ? shown.professions.primary : profession;
    if (m_costume)
        return false;
    if (flags & SEQUENCE_WITH_GHOST && (shownProfession == 7 || shownProfession == 8) &&
        (profession == 7 || profession == 8)) {
        const u32 file = profession == 7 ? (IsFemale() ? 193192 : 193187) : (IsFemale() ? 193194 : 193193);
        if (!m_emoteGhost)
            m_emoteGhost = GhostCreate(file, PROFESSION_EMOTE, NEVER, Position(), Direction());
        return true;
    }
    if (flags & SEQUENCE_WITH_AURA && (shownProfession == 9 || shownProfession == 10) &&
        (profession == 9 || profession == 10)) {
        AddLinkObject(LINK_AURA, AURA_NONE, profession == 9 ? 272500 : 272495);
        m_hasEmoteProps = true;
        return true;
    }
    return false;
}

void CChar::EndProfessionEmote() {
    if (std::exchange(m_hasEmoteProps, false)) {
        RemoveLinkObjects(LINK_EMOTE_PROPS);
        RemoveLinkObjects(LINK_AURA, AURA_NONE);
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

// ---- Skills ----

// Shows the skill's first effect on the character. The server requests the others later, so their files are loaded now.
const SkillRecord& CChar::BeginSkill(u32 skill) {
    constexpr u32 effectChant = 1587, effectLongChant = 1588;
    const SkillRecord& record = ConstSkillGet(skill);
    m_skill = skill;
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

void CChar::ActivateSkill(const ActionChar& action) {
    constexpr u32 effectAttack = 620;
    const SkillRecord& skill = BeginSkill(action.id);
    AttackTimes times = {skill.activationSeconds, skill.activationSeconds};
    const f32 interval = skill.activationSeconds ? skill.activationSeconds : m_attackInterval;
    if (skill.type == SKILL_TYPE_ATTACK && interval > 0 && !m_isDead) {
        QueueGhostOn(EffectFile(effectAttack));
        const Sequence defaultSequence = ChooseSequence(action.isSecond ? SLOT_ATTACK_SECOND : SLOT_ATTACK);
        times = PlayAttack(SLOT_SKILL_ATTACK, FindSkillSequence(skill).value_or(defaultSequence), action.isSecond,
                           interval * m_attackSpeed * (action.isSecond ? SECOND_ATTACK_FACTOR : 1), skill.castKind);
        const u32 type = m_held[MAIN_HAND].type;
        m_projectileTrail = type != WEAPON_BOW && type != WEAPON_THROWN ? 0
                            : skill.castKind                            ? skill.castKind
                                                                        : DEFAULT_PROJECTILE_TRAIL;
        if (CChar* target = Find<CChar>(action.target))
            target->EnterCombatStance();
    }
    NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, action.id, times.hit, times.total});
}

void CChar::UseSkill(const ActionChar& action) {
    constexpr f32 minSeconds = 0.1f, maxQuickSeconds = 0.667f, maxNormalSeconds = 1.5f;
    const SkillRecord& skill = BeginSkill(action.id);
    const f32 seconds = std::exchange(m_activationOverride, {}).value_or(skill.activationSeconds);
    if (seconds >= minSeconds && !m_isDead) {
        const bool isOnOther = action.target && action.target != agent;
        AnimSlot wait = isOnOther ? SLOT_CAST_WAIT_OTHER : SLOT_CAST_WAIT_SELF;
        AnimSlot cast = isOnOther ? SLOT_CAST_OTHER : SLOT_CAST_SELF;
        if (seconds <= maxQuickSeconds)
            cast = SLOT_CAST_QUICK;
        else if (seconds > maxNormalSeconds)
            cast = isOnOther ? SLOT_CAST_LONG_OTHER : SLOT_CAST_LONG_SELF;
        if (skill.flags & SKILL_IS_PERFORMED) {
            wait = skill.type == SKILL_TYPE_RITUAL ? SLOT_RITUAL_WAIT : SLOT_CHANT_WAIT;
            cast = skill.type == SKILL_TYPE_RITUAL ? SLOT_RITUAL : SLOT_CHANT;
        }
        const Sequence sequence = FindSkillSequence(skill).value_or(ChooseSequence(cast));
        const f32 sequenceHitTime = SeqTriggerTime(Model(), GetSequenceIndex(sequence), SEQ_HIT).value_or(0);
        m_triggers.Cancel(TriggerKind::StartAttack);
        m_triggers.Cancel(TriggerKind::StartCast);
        if (seconds - sequenceHitTime > minSeconds) {
            PlaySlot(wait);
            m_prepared = {cast, sequence};
            m_triggers.Schedule(TriggerKind::StartCast, seconds - sequenceHitTime);
        } else {
            const f32 length = SeqDuration(Model(), GetSequenceIndex(sequence));
            PlaySlot(cast, sequence, sequenceHitTime > 0 ? length * seconds / sequenceHitTime : length);
        }
    }
    m_triggers.Schedule(TriggerKind::Hit, seconds);
    NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, action.id, seconds, seconds});
}

// ---- Triggers ----

void CChar::OnTrigger(CTrigger& trigger) {
    switch (trigger.kind) {
    case TriggerKind::CombatOver: return LeaveCombatStance();
    case TriggerKind::Nock: return void(AddLinkObject(LINK_ARROW, 0, AV_FILE_NOCKED_ARROW));
    case TriggerKind::AnimationEnd: return OnAnimationEnd();
    case TriggerKind::StartAttack:
    case TriggerKind::StartCast: return PlayPrepared();
    case TriggerKind::BeforeHit: return StartHitReaction(trigger.actions);
    case TriggerKind::Hit:
    case TriggerKind::Release:
    case TriggerKind::Arrival: return ReleaseHeld(trigger);
    case TriggerKind::IdleVariation: return PlayIdleVariation();
    case TriggerKind::Footstep: return Footstep(trigger.value);
    case TriggerKind::FlashOver: return SetHitFlash(false);
    case TriggerKind::PickedUp: return ItemsReleaseHeld(agent);
    case TriggerKind::Swing: return AvSoundPlayModelSlot(GetWeaponModel().get(), SOUND_SWING, Position(), IsFocus());
    case TriggerKind::GetUp: return GetUp(trigger.seconds);
    case TriggerKind::LinkFaded: return EraseLinkObjects(LinkKind(trigger.value), trigger.key, true);
    default: return;
    }
}

// The sound and the reaction start slightly before the hit, so that they are strongest when the damage is shown.
void CChar::StartHitReaction(ActionQueue& heldActions) {
    EffectChar* damage = m_wasDrawn ? FindLastDamage(heldActions) : nullptr;
    CChar* target = damage ? Find<CChar>(damage->agent) : nullptr;
    if (target) {
        HitReaction(*target, damage->flags, m_soundClass);
        if (CTrigger* release = m_triggers.Find(TriggerKind::Release))
            release->value = target->agent;
        damage->flags |= DAMAGE_HAS_REACTION;
    }
    while (ActionChar* action = heldActions.Head())
        m_triggers.FindOrSchedule(TriggerKind::Hit).actions.AddTail(action);
}

// Plays the actions that have waited for the trigger, and the effects that have waited for these actions.
void CChar::ReleaseHeld(CTrigger& trigger) {
    if (trigger.kind == TriggerKind::Release)
        if (CChar* target = Find<CChar>(trigger.value))
            HitReaction(*target, DAMAGE_NO_FLINCH, m_soundClass);
    const bool isAttack = trigger.kind != TriggerKind::Arrival, hadActions = !trigger.actions.IsEmpty();
    if (isAttack)
        m_holdsQueue = SlotHas(SLOT_HOLDS_QUEUE);
    while (ActionChar* action = trigger.actions.Head()) {
        if (action->type == ActionType::Hit)
            RemoveLinkObjects(LINK_ARROW);
        else if (action->type == ActionType::Projectile)
            LaunchProjectile(*action);
        else if (action->type == ActionType::SkillHit || action->type == ActionType::SkillEffect)
            NotifyWindows(UI_MSG_SKILL_HIT, AgentValueMsg{agent, m_skill});
        ReleaseEffects(*action);
        ActionDestroy(*action);
    }
    if (isAttack && hadActions && !m_triggers.Find(TriggerKind::Release))
        m_skill = m_projectileTrail = 0;
}

void CChar::ReleaseEffects(ActionChar& action) {
    while (const EffectChar* effect = action.effects.Tail())
        Find<CChar>(effect->agent)->PlayEffectsThrough(*effect);
}

void CChar::LaunchProjectile(const ActionChar& action) {
    constexpr u32 linkMuzzle = 0xAFF10225, effectSpear = 143;
    constexpr f32 probeRadius = 5, chestHeight = 24, minAudibleSeconds = 0.25f;
    Vec3 start = GetAttachPoint(m_anim->HasLinkPoint(linkMuzzle) ? linkMuzzle : MODEL_AT_RIGHT_HAND);
    if (f32 ground; MapQueryAltitude({start.x, start.y, Point().plane}, probeRadius, ground))
        start.z = std::min(start.z, ground - 1);
    const Vec3 end = {action.point.x, action.point.y, MapQueryAltitudeValue(action.point, probeRadius) - chestHeight};
    const bool throwsSpear = m_held[MAIN_HAND].type == WEAPON_SPEAR && action.id == effectSpear;
    const ItemInfo* spear = throwsSpear ? ItCliFindItemInfo(m_held[MAIN_HAND].item) : nullptr;
    RemoveLinkObjects(LINK_ARROW);
    ProjLaunch(spear ? spear->model : EffectFile(action.id), start, end, action.seconds, m_projectileTrail);
    if (m_stance == STANCE_BOW && action.seconds > minAudibleSeconds)
        AvSoundPlayFlight(start, end, action.seconds, IsFocus());
    m_triggers.Schedule(TriggerKind::Arrival, action.seconds, 0, action.key);
}

}  // namespace IAgentView
