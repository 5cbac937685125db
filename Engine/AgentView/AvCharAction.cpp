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
    SEQUENCE_GOES_ON = 0x8,
    SEQUENCE_LOOPS = 0x10,
};
constexpr u32 PROFESSION_EMOTE = 0x43394F1D, PLAIN_EMOTE = 0x31939CBB;

constexpr u32 SKILL_IS_PERFORMED = 0x100;               // of its flags
constexpr u32 USUAL_TRAIL = 1, USUAL_PROJECTILE_TRAIL = 2;
constexpr f32 SECOND_ATTACK_FACTOR = 1.25f;

template <size_t N>
u32 ByGrade(const u32 (&files)[N], u32 grade) { return files[std::min<size_t>(grade, N - 1)]; }

// The last blow before a fall makes nobody flinch.
EffectChar* FindBlow(ActionQueue& actions) {
    EffectChar* blow = nullptr;
    bool fells = false;
    for (ActionChar& action : actions)
        for (EffectChar& effect : action.effects) {
            blow = effect.type == EffectType::Damage ? &effect : blow;
            fells |= effect.Fells();
        }
    if (blow && fells)
        blow->flags |= DAMAGE_NO_FLINCH;
    return blow;
}

}  // namespace

void CChar::SetAttackTiming(f32 interval, f32 speed) {
    m_attackInterval = interval;
    m_attackSpeed = speed;
}

// ---- The queue ----

void CChar::PlayDueActions() {
    constexpr f64 congested = 6, behind = 2, caughtUp = 0.05;
    if (m_isDying)
        return FinishDeath();
    const auto age = [this] { return m_actions.IsEmpty() ? -1 : ClockNow() - m_actions.Head()->time; };
    while (m_holdsQueue && GoesOnWhileDown())
        Dispatch();
    if (m_holdsQueue) {
        if (age() <= congested)
            return;
        LogPrintf(LOG_ERROR, "ActionChar queue congestion");
        m_holdsQueue = false;
    }
    if (age() < behind)
        return Dispatch();
    while (age() >= caughtUp) {
        m_triggers.FireAll();
        Dispatch();
    }
}

// Who falls or lies begins nothing until he stands. What he has struck or sent still lands at its time, what he had
// begun ends, and his looks change.
bool CChar::GoesOnWhileDown() {
    const auto waitsFor = [this](TriggerKind kind) {
        const CTrigger* blow = m_triggers.Find(kind);
        return blow && !blow->actions.IsEmpty();
    };
    return SlotIs(SLOT_HOLDS_QUEUE) && !m_actions.IsEmpty() && m_actions.Head()->type < ActionType::Attack &&
           !waitsFor(TriggerKind::BeforeHit) && !waitsFor(TriggerKind::Hit);
}

// Plays at least one action, and goes on until one has to wait for the animation.
void CChar::Dispatch() {
    constexpr u32 most = 500;                           // the others wait for the next frame
    for (u32 count = 0; count < most && !m_actions.IsEmpty(); ++count) {
        ActionChar& action = *m_actions.Head();
        const bool joinsBlow = action.type <= ActionType::Projectile;
        if (count && m_holdsQueue && !joinsBlow)
            return;
        if (ActionGetLast() == &action)
            ActionSetLast(nullptr);
        if (JoinTrigger(action))
            continue;
        const ActionChar taken = action;
        ActionDestroy(action);
        PlayAction(taken);
    }
}

bool CChar::JoinTrigger(ActionChar& action) {
    TriggerKind kind;
    switch (action.type) {
    case ActionType::Hit:
    case ActionType::SkillHit: kind = TriggerKind::BeforeHit; break;
    case ActionType::SkillEffect:
    case ActionType::Projectile: kind = TriggerKind::Hit; break;
    case ActionType::Release:
    case ActionType::SkillRelease: kind = TriggerKind::Release; break;
    case ActionType::ProjectileHit:
        m_triggers.Need(TriggerKind::Arrival, action.key).actions.AddTail(&action);
        ActionUnlist(action);
        return true;
    default: return false;
    }
    m_triggers.Need(kind).actions.AddTail(&action);
    EnterCombatStance();
    m_holdsQueue = true;
    return true;
}

void CChar::Flush() {
    constexpr u32 mostRounds = 100;
    while (!m_effects.IsEmpty())
        PlayFirstEffect();
    for (u32 round = 0; round < mostRounds && !m_actions.IsEmpty(); ++round) {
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
                                ? ByGrade(graded8, action.variant)
                                : ByGrade(graded7, std::max(action.variant / 3, 1u) - 1));
    case ActionType::Equip: return Equip(action.key, action.id);
    case ActionType::PickUp:
        if (SlotGet(m_slot).priority < SlotGet(SLOT_PICK_UP).priority)
            PlaySlot(SLOT_PICK_UP);
        m_triggers.Schedule(TriggerKind::PickedUp,
                            SeqTriggerTime(Model(), NumberOf(m_sequence), SEQ_HIT).value_or(0) / m_speed);
        return;
    case ActionType::CompositeChanged:
        if (m_actions.IsEmpty() || m_actions.Head()->type != ActionType::CompositeChanged)      // they come in rows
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
        m_triggers.CancelFirst(TriggerKind::Cast);
        m_triggers.CancelFirst(TriggerKind::Hit);
        if (SlotIs(SLOT_IS_CASTING))
            PlayMoveOrIdle();
        QueueGhostOn(AV_FILE_FIZZLE);
        AvSoundPlayFizzle(Position(), IsFocus());
        m_projectileTrail = 0;
        return NotifyWindows(UI_MSG_SKILL_CANCELLED, AgentValueMsg{agent, std::exchange(m_skill, 0)});
    case ActionType::ActivationOverride: m_activationOverride = action.seconds; return;
    default: FATAL("No action of a character");
    }
}

// ---- Attacks ----

void CChar::Attack(const ActionChar& action) {
    constexpr u32 enchantedForm = 2;
    if (m_attackInterval == 0 || m_isDead)
        return LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Agent %u can't attack", agent);
    const u32 type = m_held[MAIN_HAND].type;
    u32 trail = USUAL_TRAIL;
    m_projectileTrail = type == WEAPON_BOW || type == WEAPON_THROWN ? USUAL_PROJECTILE_TRAIL : 0;
    if ((shown.state >> 24 & 0x7F) == enchantedForm) {
        trail = type == WEAPON_SPEAR || type == WEAPON_SWORD ? 10
                : type == WEAPON_SCYTHE                      ? 9
                : type == WEAPON_HAMMER                      ? 11
                                                             : trail;
        m_projectileTrail = type == WEAPON_SPEAR ? trail : m_projectileTrail;
    }
    const AnimSlot slot = action.isSecond  ? SLOT_ATTACK_SECOND
                          : action.variant ? SLOT_ATTACK_VARIED
                          : m_isArmed      ? SLOT_ATTACK_AGAIN
                                           : SLOT_ATTACK;
    const f32 seconds = m_attackSpeed * m_attackInterval * (action.isSecond ? SECOND_ATTACK_FACTOR : 1);
    PlayAttack(slot, SequenceOf(slot), action.isSecond, seconds, trail);
    if (CChar* target = Find<CChar>(action.target))
        target->EnterCombatStance();
}

void CChar::CancelAttack(bool isSkill) {
    using enum TriggerKind;
    RemoveLinkObjects(LINK_ARROW);
    m_activationOverride.reset();
    for (TriggerKind kind : {Strike, Nock, Swing, TriggerKind::BeforeHit, Hit, Release})
        m_triggers.CancelFirst(kind);
    if (isSkill)
        m_triggers.CancelFirst(Cast);
    const bool isInIt = isSkill ? m_slot == SLOT_SKILL_ATTACK || SlotIs(SLOT_IS_CASTING) : SlotIs(SLOT_ARMS);
    if (isInIt || m_slot == SLOT_ATTACK_WAIT)
        PlayMoveOrIdle();
    m_skill = m_projectileTrail = 0;
}

// ---- Gestures ----

void CChar::PlayNamedSequence(const ActionChar& action) {
    const bool loops = action.flags & SEQUENCE_LOOPS, goesOn = action.flags & SEQUENCE_GOES_ON;
    if (!MayPlay(SLOT_NAMED) || (loops && goesOn && action.id == m_sequence.name))
        return;
    if (!goesOn) {
        if (action.id != m_emote.id)
            EndProfessionEmote();
        GhostRetire(std::exchange(m_emoteGhost, 0));
        m_restarts |= loops;
    }
    const u32 name = StartEmote(action.id, action.flags);
    if (!PlayNamed(loops ? SLOT_NAMED_LOOP : SLOT_NAMED, name, action.variant))
        PlayMoveOrIdle();
}

// What belongs to it; the sequence that it is.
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

// Two professions are joined by a ghost that does as they do, two others have an aura.
bool CChar::StartProfessionEmote(u32 flags) {
    const CharDefinition& definition = Definition();
    const bool isCompanion = definition.flags & (CHAR_HIREABLE | CHAR_ALLIED | 0x2000);
    const u32 known = shown.professions.primary || !isCompanion ? shown.professions.primary : definition.profession;
    const u32 own = definition.profession;
    if (m_costume)
        return false;
    if (flags & SEQUENCE_WITH_GHOST && (known == 7 || known == 8) && (own == 7 || own == 8)) {
        const u32 file = own == 7 ? (IsFemale() ? 193192 : 193187) : (IsFemale() ? 193194 : 193193);
        if (!m_emoteGhost)
            m_emoteGhost = GhostCreate(file, PROFESSION_EMOTE, NEVER, Position(), Direction());
        return true;
    }
    if (flags & SEQUENCE_WITH_AURA && (known == 9 || known == 10) && (own == 9 || own == 10)) {
        AddLinkObject(LINK_AURA, AURA_NONE, own == 9 ? 272500 : 272495);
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

// Plays a gesture once, and removes the props and the companion of the emote before it.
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
    QueueGhostOn(ByGrade({0, 352171, 352174}, strength));
}

// ---- Skills ----

// A skill's first effect shows on who uses it; the server calls for the others, which should be there by then.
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

std::optional<Sequence> CChar::SequenceOfSkill(const SkillRecord& skill) const {
    const auto first = m_anim->FindNamed(m_stance, skill.sequences[0]);
    return first ? first : m_anim->FindNamed(m_stance, skill.sequences[1]);
}

void CChar::ActivateSkill(const ActionChar& action) {
    constexpr u32 effectAttack = 620;
    const SkillRecord& skill = BeginSkill(action.id);
    AttackTimes times = {skill.activationSeconds, skill.activationSeconds};
    const f32 interval = skill.activationSeconds ? skill.activationSeconds : m_attackInterval;
    if (skill.type == SKILL_TYPE_ATTACK && interval > 0 && !m_isDead) {
        QueueGhostOn(EffectFile(effectAttack));
        const Sequence usual = SequenceOf(action.isSecond ? SLOT_ATTACK_SECOND : SLOT_ATTACK);
        times = PlayAttack(SLOT_SKILL_ATTACK, SequenceOfSkill(skill).value_or(usual), action.isSecond,
                           interval * m_attackSpeed * (action.isSecond ? SECOND_ATTACK_FACTOR : 1), skill.castKind);
        const u32 type = m_held[MAIN_HAND].type;
        m_projectileTrail = type != WEAPON_BOW && type != WEAPON_THROWN ? 0
                            : skill.castKind                            ? skill.castKind
                                                                        : USUAL_PROJECTILE_TRAIL;
        if (CChar* target = Find<CChar>(action.target))
            target->EnterCombatStance();
    }
    NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, action.id, times.hit, times.whole});
}

void CChar::UseSkill(const ActionChar& action) {
    constexpr f32 moment = 0.1f, quick = 0.667f, LONG = 1.5f;
    const SkillRecord& skill = BeginSkill(action.id);
    const f32 seconds = std::exchange(m_activationOverride, {}).value_or(skill.activationSeconds);
    if (seconds >= moment && !m_isDead) {
        const bool isOnOther = action.target && action.target != agent;
        AnimSlot wait = isOnOther ? SLOT_CAST_WAIT_OTHER : SLOT_CAST_WAIT_SELF;
        AnimSlot cast = seconds <= quick ? SLOT_CAST_QUICK
                        : seconds > LONG ? (isOnOther ? SLOT_CAST_LONG_OTHER : SLOT_CAST_LONG_SELF)
                                         : (isOnOther ? SLOT_CAST_OTHER : SLOT_CAST_SELF);
        if (skill.flags & SKILL_IS_PERFORMED) {
            wait = skill.type == SKILL_TYPE_RITUAL ? SLOT_RITUAL_WAIT : SLOT_CHANT_WAIT;
            cast = skill.type == SKILL_TYPE_RITUAL ? SLOT_RITUAL : SLOT_CHANT;
        }
        const Sequence sequence = SequenceOfSkill(skill).value_or(SequenceOf(cast));
        const f32 ownHit = SeqTriggerTime(Model(), NumberOf(sequence), SEQ_HIT).value_or(0);
        m_triggers.Cancel(TriggerKind::Strike);
        m_triggers.Cancel(TriggerKind::Cast);
        if (seconds - ownHit > moment) {
            PlaySlot(wait);
            m_prepared = {cast, sequence};
            m_triggers.Schedule(TriggerKind::Cast, seconds - ownHit);
        } else {
            const f32 length = SeqDuration(Model(), NumberOf(sequence));
            PlaySlot(cast, sequence, ownHit > 0 ? length * seconds / ownHit : length);
        }
    }
    m_triggers.Schedule(TriggerKind::Hit, seconds);
    NotifyWindows(UI_MSG_SKILL_STARTED, SkillStartedMsg{agent, action.id, seconds, seconds});
}

// ---- The moments of an animation ----

void CChar::OnTrigger(CTrigger& trigger) {
    switch (trigger.kind) {
    case TriggerKind::CombatOver: return LeaveCombatStance();
    case TriggerKind::Nock: return void(AddLinkObject(LINK_ARROW, 0, AV_FILE_NOCKED_ARROW));
    case TriggerKind::AnimationEnd: return OnAnimationEnd();
    case TriggerKind::Strike:
    case TriggerKind::Cast: return PlayPrepared();
    case TriggerKind::BeforeHit: return BeforeHit(trigger.actions);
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

// Sound and flinch begin a moment early, to be at their height when the number comes.
void CChar::BeforeHit(ActionQueue& held) {
    EffectChar* blow = m_wasDrawn ? FindBlow(held) : nullptr;
    if (CChar* target = blow ? Find<CChar>(blow->agent) : nullptr) {
        HitReaction(*target, blow->flags, m_soundClass);
        if (CTrigger* release = m_triggers.Find(TriggerKind::Release))
            release->value = target->agent;
        blow->flags |= DAMAGE_REACTED;
    }
    while (ActionChar* action = held.Head())
        m_triggers.Need(TriggerKind::Hit).actions.AddTail(action);
}

void CChar::ReleaseHeld(CTrigger& trigger) {
    if (CChar* target = trigger.kind == TriggerKind::Release ? Find<CChar>(trigger.value) : nullptr)
        HitReaction(*target, DAMAGE_NO_FLINCH, m_soundClass);
    const bool isBlow = trigger.kind != TriggerKind::Arrival, wasHolding = !trigger.actions.IsEmpty();
    if (isBlow)
        m_holdsQueue = SlotIs(SLOT_HOLDS_QUEUE);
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
    if (isBlow && wasHolding && !m_triggers.Find(TriggerKind::Release))
        m_skill = m_projectileTrail = 0;
}

void CChar::ReleaseEffects(ActionChar& action) {
    while (const EffectChar* effect = action.effects.Tail())
        Find<CChar>(effect->agent)->PlayEffectsThrough(*effect);
}

void CChar::LaunchProjectile(const ActionChar& action) {
    constexpr u32 linkMuzzle = 0xAFF10225, effectOwnSpear = 143;
    constexpr f32 probe = 5, chest = 24, audibleFlight = 0.25f;
    Vec3 start = GetAttachPoint(m_anim->HasLinkPoint(linkMuzzle) ? linkMuzzle : MODEL_AT_RIGHT_HAND);
    if (f32 ground; MapQueryAltitude({start.x, start.y, Point().plane}, probe, ground))
        start.z = std::min(start.z, ground - 1);
    const Vec3 end = {action.point.x, action.point.y, MapQueryAltitudeValue(action.point, probe) - chest};
    const bool throwsOwn = m_held[MAIN_HAND].type == WEAPON_SPEAR && action.id == effectOwnSpear;
    const ItemInfo* spear = throwsOwn ? ItCliFindItemInfo(m_held[MAIN_HAND].item) : nullptr;
    RemoveLinkObjects(LINK_ARROW);
    ProjLaunch(spear ? spear->model : EffectFile(action.id), start, end, action.seconds, m_projectileTrail);
    if (m_stance == STANCE_BOW && action.seconds > audibleFlight)
        AvSoundPlayFlight(start, end, action.seconds, IsFocus());
    m_triggers.Schedule(TriggerKind::Arrival, action.seconds, 0, action.key);
}

}  // namespace IAgentView
