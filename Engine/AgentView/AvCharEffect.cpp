#include "Base/rtl/Log.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvFootprint.h"
#include "Engine/AgentView/AvItem.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvMusic.h"
#include "Engine/AgentView/AvSelect.h"
#include "Engine/AgentView/AvSound.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstEffect.h"

namespace IAgentView {

namespace {

constexpr u32 FONT_GAIN = 8, FONT_WORD = 9;

// Returns a random armour slot. Large pieces are more likely.
u32 RandomBodyPart() {
    constexpr u32 parts[] = {2, 2, 2, 3, 3, 4, 5, 6};
    return parts[RandomU32() % std::size(parts)];
}

// The types of ground that a character walks on, as returned by MapGetSurfaceKind.
enum Ground : u32 {
    GROUND_UNKNOWN = 0, GROUND_SOIL = 4, GROUND_STONE = 12, GROUND_MUD = 24, GROUND_WATER = 32, GROUND_DEEP_WATER = 36,
    GROUND_SAND = 44, GROUND_SNOW = 48,
};

// Returns the effect of a step, or 0 if there is none.
u32 GetDustFile(u32 ground) {
    switch (ground) {
    case GROUND_SOIL: return 9167;
    case GROUND_SAND: return 51367;
    case GROUND_MUD: return 74041;
    case GROUND_SNOW: return 153614;
    default: return 0;
    }
}

u32 GetPainSound(f32 loss) {
    if (loss < 0.25f)
        return SOUND_PAIN;
    return loss < 0.5f ? SOUND_GREAT_PAIN : SOUND_AGONY;
}

}  // namespace

// ---- The queue ----

void CChar::QueueEffect(const EffectChar& description) {
    m_effects.AddTail(new EffectChar(description));
    EffectChar& effect = *m_effects.Tail();
    effect.agent = agent;
    effect.action = ActionGetEffectCause();
    if (effect.action)
        effect.action->effects.AddTail(&effect);
}

void CChar::ClearStatus() {
    for (EffectChar& effect : m_effects)
        if (effect.type == EffectType::Status)
            delete &effect;
    PlayEffect({.type = EffectType::Status});
}

void CChar::PlayFirstEffect() {
    const std::unique_ptr<EffectChar> effect(m_effects.Head());
    effect->ownerLink.Unlink();
    effect->actionLink.Unlink();
    PlayEffect(*effect);
}

// Plays the effects up to the first one that waits for an action. If none are left, also shows the health and energy
// that the server has reported.
void CChar::PlayDueEffects() {
    while (!m_effects.IsEmpty() && !m_effects.Head()->action)
        PlayFirstEffect();
    if (!m_effects.IsEmpty())
        return;
    const CCharData& record = CCharDataGet(agent);
    for (u32 pool : {AG_POOL_ENERGY, AG_POOL_HEALTH})
        shown.pools[pool].value = record.pools[pool].Fraction();
}

// If one of the queued effects up to `last` makes the character fall, the last damage among them must not also make it
// flinch.
void CChar::SuppressFlinchThrough(const EffectChar& last) {
    LastDamage damage;
    for (EffectChar& effect : m_effects) {
        damage.Add(effect);
        if (&effect == &last)
            break;
    }
    damage.SuppressFlinchOnFall();
}

// Plays the queued effects up to `last`.
void CChar::PlayEffectsThrough(const EffectChar& last) {
    SuppressFlinchThrough(last);
    bool isLast = false;
    while (!isLast && !m_effects.IsEmpty()) {
        isLast = m_effects.Head() == &last;
        PlayFirstEffect();
    }
    PlayDueEffects();
}

void CChar::SetAura(u32 aura, bool isOn) {
    if (isOn) {
        m_auras.insert(aura);
        AddLastingLinks();
    } else {
        m_auras.erase(aura);
        FadeOutLinkObjects(LINK_AURA, aura);
    }
}

void CChar::SetLevel(u32 level) {
    shown.level = level;
    GhostQueue({.file = AV_FILE_LEVEL_UP, .owner = agent, .flags = GHOST_AT_CENTRE | (IsFocus() ? GHOST_OWN : 0u)});
    NotifyWindows(UI_MSG_AGENT_LEVEL, AgentValueMsg{agent, shown.level});
}

// Shows a gain, for example of experience, as text above the character. `text` has a placeholder for the number.
void CChar::FloatGain(u32 text, s32 number, GrColor color) const {
    FloatText(AT_FLOAT_OTHER, TextEncodeIdArgs(text, {{TextNum1, u32(number)}}), color, FONT_GAIN);
}

static GrColor GetPointsColor(u32 type) {
    constexpr GrColor colors[] = {0xFF0000FF, 0xFFFF0000, 0xFFFADC46, 0xFF7D6E96}, white = 0xFFFFFFFF;
    return type < std::size(colors) ? colors[type] : white;
}

// Shows the effect and updates the character. See `EffectChar` for the meaning of the fields.
void CChar::PlayEffect(const EffectChar& effect) {
    constexpr u32 textExperience = 1149, textPoints = 1150;
    constexpr GrColor green = 0xFF00FF00;
    PoolDisplay& pool = shown.pools[effect.pool];
    switch (effect.type) {
    case EffectType::Aura: return SetAura(effect.id, effect.flags != 0);
    case EffectType::Shake: return NotifyWindows(UI_MSG_CAMERA_SHAKE_AGENT, ShakeMsg{16, 0.25f, agent});
    case EffectType::Damage: return TakeDamage(effect);
    case EffectType::Status:
        m_status = effect.id;
        return NotifyWindows(UI_MSG_AGENT_MARKER, AgentValueMsg{agent, m_status});
    case EffectType::Experience: return FloatGain(textExperience, effect.number, green);
    case EffectType::Points: return FloatGain(textPoints, effect.number, GetPointsColor(effect.id));
    case EffectType::Level: return SetLevel(effect.id);
    case EffectType::HitKind: return ShowFailedAttack(effect);
    case EffectType::Allegiance:
        m_allegiance = effect.id;
        RefreshLabelMasks();
        return SelectAgentChanged(agent);
    case EffectType::Ghost: return QueueGhostOn(EffectFile(effect.id), effect.source);
    case EffectType::PoolChange: return ChangePool(effect);
    case EffectType::PoolCap:
        pool.cap = effect.value;
        pool.capRate = effect.applied;                  // for a cap, this field is its rate
        return;
    case EffectType::Number: return FloatNumber(AT_FLOAT_ENERGY, effect.number, agent, 0);
    case EffectType::PoolMax: return pool.SetMaximum(effect.id, shown.IsDead());
    case EffectType::PoolRate: pool.rate = effect.value; return;
    case EffectType::EnergySpent: pool.Change(effect.value); return;
    case EffectType::State:
    case EffectType::StateQueued: return ChangeState(effect.flags);
    case EffectType::KnockDown: return KnockDown(effect.value);
    }
}

// ---- Health and energy ----

// Reduces the health, and plays the reactions of this character and of the attacker.
void CChar::TakeDamage(const EffectChar& effect) {
    if (!(effect.flags & DAMAGE_WITHOUT_LOSS))
        ApplyHealthChange(effect);
    SetHitFlash(true);
    EnterCombatStance();
    // The more health the character loses, the more likely it is to cry out.
    const f32 loss = -effect.value;
    const bool criesOut = RandomFloat() < 2 * loss;
    if (criesOut)
        AvSoundPlayModelSlot(Model(), GetPainSound(loss), Position(), IsFocus());

    CChar* attacker = effect.action ? Find<CChar>(effect.action->agent) : nullptr;
    if (!attacker)
        return;
    attacker->EnterCombatStance();
    if (attacker->m_isInParty != m_isInParty)
        BattleMusicMark();
    if (effect.flags & DAMAGE_HAS_REACTION)             // it was played slightly before the hit
        return;
    const ActionChar& action = *effect.action;
    u32 flags = effect.flags;
    if (action.type == ActionType::SkillEffect)
        flags |= DAMAGE_SILENT;
    u32 soundClass = attacker->m_soundClass;
    if (action.type == ActionType::ProjectileHit)
        soundClass = HitKindForDamage(action.id);
    attacker->HitReaction(*this, flags, soundClass);
}

void CChar::ApplyHealthChange(const EffectChar& effect) {
    if (!shown.IsDead())
        shown.pools[AG_POOL_HEALTH].Change(effect.applied);
    ShowHealthChange(effect);
}

// Returns true if this is the character of the player or the one that the player observes, or if `source` is the
// player's character.
bool CChar::ConcernsPlayer(u32 source) const {
    const CChar* sourceView = Find<CChar>(source);
    const bool isDoneByPlayer = sourceView && sourceView->m_isOwn;
    const bool isObserved = MsCliIsObserving() && IsFocus();
    return m_isOwn || isObserved || isDoneByPlayer;
}

// Shows a number if the change concerns the player.
void CChar::ShowHealthChange(const EffectChar& effect) const {
    static constexpr GrColor flashColor = 0xFFFF8080;
    if (!ConcernsPlayer(effect.source))
        return;
    const u32 maximum = shown.pools[AG_POOL_HEALTH].maximum;
    const s32 points = s32(std::lrint(std::clamp(f64(maximum) * effect.value, -1e9, 1e9)));
    const bool isObserving = MsCliIsObserving();
    const bool isEnemy = m_allegiance == CHAR_RELATION_ENEMY && !isObserving;       // an observer has no enemies
    const bool isReportedLoss = effect.value <= 0 && !isEnemy;
    if (isReportedLoss)
        NotifyWindows(UI_MSG_DAMAGE_TAKEN, DamageTakenMsg{u32(-points), effect.id});
    // Numbers aren't shown above an invisible character. Unless it is an enemy, the game view flashes instead.
    if (Alpha())
        FloatNumber(AT_FLOAT_HEALTH, points, effect.source, effect.id);
    else if (isReportedLoss && !isObserving)
        NotifyWindows(UI_MSG_DAMAGED_WHILE_INVISIBLE, flashColor);
}

// Shows a change of health or energy that isn't damage, for example by healing.
void CChar::ChangePool(const EffectChar& effect) {
    const bool isHealth = effect.pool == AG_POOL_HEALTH;
    const bool isDrained = isHealth && effect.value < 0;
    if (isDrained) {
        EnterCombatStance();
        SetHitFlash(true);
    }
    const bool changesPool = !(effect.flags & POOL_CHANGE_ONLY_EFFECT);
    if (changesPool && isHealth)
        ApplyHealthChange(effect);
    else if (changesPool)
        shown.pools[effect.pool].Change(effect.applied);
    const bool hasGhost = !isHealth || effect.value != 0;
    if (hasGhost)
        ShowPoolGhost(effect, isDrained);
}

void CChar::ShowPoolGhost(const EffectChar& effect, bool isDrained) const {
    // The effect counts as the player's own if the camera follows the affected character or the one that caused it.
    const bool isDoneByFocus =
        effect.pool == AG_POOL_HEALTH && effect.source && effect.source == AgentViewGetFocusAgent();
    const bool isOwn = IsFocus() || isDoneByFocus;
    GhostQueue({.file = isDrained ? AV_FILE_DRAINED : AV_FILE_HEALED,
                .owner = agent,
                .flags = GHOST_FOLLOWS | (isOwn ? GHOST_OWN : 0u),
                .scale = Radius() / EFFECT_RADIUS});
}

// Shows why an attack did no damage, for example because it was blocked.
void CChar::ShowFailedAttack(const EffectChar& effect) {
    constexpr u32 texts[] = {471, 473, 475, 476, 478, 480}, blocked = 0;
    constexpr GrColor yellow = 0xFFFFFF00;
    EnterCombatStance();
    if (CChar* attacker = effect.action ? Find<CChar>(effect.action->agent) : nullptr) {
        attacker->EnterCombatStance();
        AvSoundPlayScripted(attacker->m_soundClass, GetMaterialWord(RandomBodyPart()), effect.id, Position(),
                            IsFocus() || attacker->IsFocus());
    }
    if (effect.id == blocked)
        SpawnHitSpark(effect.source, AV_FILE_SPARK_BLOCKED);
    if (effect.source && effect.source == AgentViewGetFocusAgent()) {
        const u32 text = texts[std::min<size_t>(effect.id, std::size(texts) - 1)];
        FloatWord(AT_FLOAT_OTHER, TextEncodeId(text), yellow, FONT_WORD);
    }
}

// Plays the sound and the spark of this character's hit on `target`, which flinches.
void CChar::HitReaction(CChar& target, u32 flags, u32 soundClass) {
    constexpr f32 shotRange = 2000;                     // the player hears distant hits of their own shots
    const bool isCritical = flags & DAMAGE_CRITICAL;
    const bool shoots = m_stance == STANCE_BOW || m_stance == STANCE_ROD || m_stance == STANCE_STAFF;
    if (!(flags & DAMAGE_SILENT))
        AvSoundPlayHit({.attacker = Model(), .kind = soundClass, .materials = target.GetMaterialWord(RandomBodyPart()),
                        .position = target.Position(), .range = IsFocus() && shoots ? shotRange : 0,
                        .isCritical = isCritical, .isDeadly = target.shown.pools[AG_POOL_HEALTH].Fraction() <= 0,
                        .isOwn = IsFocus() || target.IsFocus()});
    target.SpawnHitSpark(agent, isCritical ? AV_FILE_SPARK_CRITICAL : AV_FILE_SPARK);
    if (!(flags & DAMAGE_NO_FLINCH))
        target.PlayFlinch(isCritical);
}

// Shows a spark on the side of the character that faces the attacker.
void CChar::SpawnHitSpark(u32 attacker, u32 file) {
    const CAgent* attackerView = FindAgent(attacker);
    if (!attackerView)
        return;
    Vec2 offset = Flat(attackerView->Position() - Position());
    offset = (offset.Normalize() ? offset : Vec2{1, 0}) * (Radius() / 2);
    GhostQueue({.file = file, .owner = agent, .flags = IsFocus() || attackerView->IsFocus() ? GHOST_OWN : 0u,
                .position = Position() + Vec3{offset.x, offset.y, -0.45f * Height()}});
}

void CChar::QueueGhostOn(u32 file, u32 other) {
    GhostQueue(
        {.file = file, .owner = agent, .flags = GHOST_IS_ATTACHED | (IsFocus() ? GHOST_OWN : 0u), .target = other});
}

// ---- States ----

// Updates the character after a change of its `AvState` flags.
void CChar::ChangeState(u32 state) {
    const u32 oldState = shown.state;
    shown.state = state;
    const auto hasBegun = [&](u32 flag) { return (state & ~oldState & flag) != 0; };
    const auto hasEnded = [&](u32 flag) { return (oldState & ~state & flag) != 0; };
    const auto play = [this](AnimSlot slot) {
        m_pendingSequence.reset();
        if (!m_isDead && !m_isDying)
            PlaySlot(slot);
    };

    if (hasBegun(AV_STATE_USED))
        ModelAddEffect(Model(), EFFECT_USED);
    else if (hasEnded(AV_STATE_USED))
        ModelRemoveEffect(Model(), EFFECT_USED);

    if (hasBegun(AV_STATE_DEAD))
        Die();
    else if (hasEnded(AV_STATE_DEAD))
        Resurrect();

    if (hasBegun(AV_STATE_POSED))
        play(SLOT_POSE_BEGIN);
    else if (hasEnded(AV_STATE_POSED) && !m_wasPosedAtStart)
        play(SLOT_POSE_END);

    if (hasBegun(AV_STATE_RESTING))
        play(SLOT_REST_BEGIN);
    else if (hasEnded(AV_STATE_RESTING))
        play(SLOT_REST_END);

    if (hasBegun(AV_STATE_RESTING_2))
        play(SLOT_REST_2_BEGIN);
    else if (hasEnded(AV_STATE_RESTING_2))
        play(SLOT_REST_2_END);

    // The items in the character's hands depend on these flags.
    if ((oldState ^ state) & (AV_STATE_TRANSFORMED | AV_STATE_WEAPONS_AWAY | AV_STATE_DEAD))
        RefreshHands();

    if (hasBegun(AV_STATE_PROP))
        AddLinkObject(LINK_STATE_PROP, 0, AV_FILE_STATE_PROP);
    else if (hasEnded(AV_STATE_PROP))
        FadeOutLinkObjects(LINK_STATE_PROP);

    CCharDataNotifyState(agent, oldState, state);
}

// Shows what changes immediately when the character dies. In the next update, `FinishDeath` makes the character fall.
void CChar::Die() {
    shown.EmptyPools();
    if (m_allegiance != CHAR_RELATION_ALLY)
        SelectAgentLeaving(agent, false);
    for (u32 kind = 0; kind < LINK_KIND_COUNT; ++kind)
        if (kind != LINK_AURA)
            FadeOutLinkObjects(LinkKind(kind));
    SetHitFlash(false);
    if (!player)
        m_held[MAIN_HAND] = m_held[OFF_HAND] = {};
    ItemsAppearFrom(agent);
    GhostReleaseWater(agent);
    m_holdsQueue = false;
    m_isDying = true;
}

// Completes whatever the character was still doing, and then makes it fall.
void CChar::FinishDeath() {
    m_holdsQueue = false;
    SetDead(true);
    Flush();
    if (!std::exchange(m_isDying, false))               // it has been resurrected in the meantime
        return;
    LeaveCombatStance();
    PlaySlot(SLOT_DIE);
    RefreshLabelMasks();
    SelectAgentChanged(agent);
}

// Logs that a dead character still had health. The log needs its name, which has to be decoded first.
static void LogHealthAtResurrection(u32 agent) {
    const auto log = [](void*, const char16_t* name) {
        LogPrintf(LOG_ERROR, "%S: Health non-zero on resurrect", name);
    };
    TextDecodeAsync(CharCliGetAgentName(agent), log, nullptr);
}

void CChar::Resurrect() {
    if (shown.pools[AG_POOL_HEALTH].value != 0)
        LogHealthAtResurrection(agent);
    m_isDying = false;
    SetDead(false);
    if (!player && CharacterObject::Find(agent))
        for (u32 hand : {MAIN_HAND, OFF_HAND})
            Equip(hand, CharCliGetAgentEquipment(agent, hand));
    if (player && MapMarksPlayers())
        AddLinkObject(LINK_PLAYER_MARK, 0, AV_FILE_PLAYER_MARK);
    AddLastingLinks();
    m_isInWater = false;                                // its wake was removed when it died
    if (m_shadow)
        m_shadow->SetFade(0);
    PlaySlot(SLOT_RISE);
    if (IsFocus())
        NotifyWindows(UI_MSG_FOCUS_REVIVED);
    RefreshLabelMasks();
    SelectAgentChanged(agent);
}

// ---- Steps ----

// Returns the type of ground under the character, as in `Ground`.
u32 CChar::GetGround() const {
    constexpr u32 dryWaterMap = 677;                    // steps in its water sound like on land
    constexpr f32 deep = 24;
    if (m_isInWater && MsCliGetMapId() != dryWaterMap)
        return Position().z > MapGetWaterHeight() + deep ? GROUND_DEEP_WATER : GROUND_WATER;
    return MapGetSurfaceKind(Point());
}

// Plays the sounds of a step, and leaves dust and a footprint. `foot` is 0 for the left and 1 for the right foot.
void CChar::Footstep(u32 foot) {
    constexpr u32 feet[] = {MODEL_AT_LEFT_FOOT, MODEL_AT_RIGHT_FOOT};
    constexpr u32 torso = 2, legs = 3;                  // slots of the armour, whose materials are heard
    constexpr f32 aheadSeconds = 0.06f;                 // until the dust is visible
    u32 ground = GetGround();
    const u32 dust = GetDustFile(ground);
    if (dust && IsFocus()) {
        const Vec3 ahead = Position() + Vec3{Velocity().x, Velocity().y, 0} * aheadSeconds;
        GhostQueue({.file = dust, .owner = agent, .position = ahead});
    }
    if (ground == GROUND_UNKNOWN)
        ground = Point().plane ? GROUND_STONE : GROUND_SOIL;
    AvSoundPlayMaterial(Model(), foot, Definition().profession, GetGroundGroup(ground), Position(), IsFocus());
    AvSoundPlayStep(GetMaterialWord(legs) | GetMaterialWord(torso), Position(), IsFocus());
    const Vec3 footPosition = m_wasDrawn ? LinkPointFind(Model(), feet[foot]).value_or(Position()) : Position();
    AvFootprintAdd({footPosition.x, footPosition.y, Point().plane}, Direction(), ModelGetScale(Model()), foot == 1,
                   IsFemale());
}

}  // namespace IAgentView
