#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Engine/AgentView/AvAgent.h"
#include "Engine/AgentView/AvCharAnim.h"
#include "Engine/AgentView/AvCharBar.h"
#include "Engine/AgentView/AvCharData.h"
#include "Engine/AgentView/AvGhost.h"
#include "Engine/AgentView/AvShadow.h"
#include "Game/Client/ChCliPlayer.h"

#include <list>
#include <set>

// The view of a character. AvChar.cpp updates it in each frame, AvCharPlay.cpp chooses its animations, AvCharLook.cpp
// determines its appearance, AvCharAction.cpp plays its actions, and AvCharEffect.cpp plays effects on it.

struct SkillRecord;

namespace IAgentView {

struct AttackClock;
struct HandLook;

enum : u32 {                                            // in addition to CharDefinitionFlag
    CHAR_LEAVES_CORPSE = 0x8,
    CHAR_SECOND_MARKERS = 0x40,
    CHAR_THIRD_MARKERS = 0x80,
    CHAR_ON_GUARD = 0x8000,
    CHAR_UNSELECTABLE = 0x10000,
};

// The types of items in a character's hands
enum WeaponType : u32 {
    WEAPON_AXE = 2, WEAPON_BOW = 5, WEAPON_BUNDLE = 6, WEAPON_HAMMER = 15, WEAPON_ROD = 22, WEAPON_SHIELD = 24,
    WEAPON_STAFF = 26, WEAPON_SWORD = 27, WEAPON_THROWN = 28, WEAPON_DAGGERS = 32, WEAPON_SCYTHE = 35,
    WEAPON_SPEAR = 36, WEAPON_THROWN_2 = 42, WEAPON_NONE = 46,
};
enum Hand : u32 { MAIN_HAND, OFF_HAND, HAND_COUNT };

// The purposes of models that are attached to a character. LINK_BOTH_HANDS and the types after it replace the items in
// the character's hands.
enum LinkKind {
    LINK_ARROW, LINK_AURA, LINK_PLAYER_MARK, LINK_MARKER, LINK_EMOTE_PROPS, LINK_STATE_PROP,
    LINK_BOTH_HANDS, LINK_LEFT, LINK_RIGHT, LINK_FOREARM,
    LINK_KIND_COUNT,
};

enum DamageFlag : u32 {
    DAMAGE_CRITICAL = 0x1,
    DAMAGE_WITHOUT_LOSS = 0x2,
    DAMAGE_NO_FLINCH = 0x10000,
    DAMAGE_HAS_REACTION = 0x20000,
    DAMAGE_SILENT = 0x40000,
};
constexpr u32 POOL_CHANGE_ONLY_EFFECT = 0x1;
// Finds the last damage among effects that are shown together.
struct LastDamage {
    EffectChar* effect = nullptr;
    bool causesFall = false;

    void Add(EffectChar& added) {
        if (added.type == EffectType::Damage)
            effect = &added;
        causesFall |= added.CausesFall();
    }
    // A character that falls doesn't also flinch.
    void SuppressFlinchOnFall() const {
        if (effect && causesFall)
            effect->flags |= DAMAGE_NO_FLINCH;
    }
};
constexpr f32 EFFECT_RADIUS = 14;                       // of the characters that effects are designed for

class CChar final : public CAgent {
public:
    static constexpr u32 KIND = AV_KIND_CHARACTER;
    CChar(u32 agent, u32 definition, u32 player);
    ~CChar() override;

    const u32 player;                                   // 0 if it isn't a player's character
    CCharData shown;                                    // what has been shown so far, while effects are queued

    void Update(f32 seconds) override;
    void Flush() override;
    bool Render(bool isCulled, f32 seconds, std::vector<HGrModel>& models) override;
    bool HitTest(const Vec3& origin, const Vec3& direction, f32& distance) const override;
    std::optional<f32> CategoryTest(u32 mask) const override;
    void OnTrigger(CTrigger& trigger) override;

    const CharDefinition& Definition() const { return CharCliGetDefinition(m_definition); }
    u32  Allegiance() const { return m_allegiance; }
    u32  Status() const { return m_status; }
    bool IsInParty() const { return m_isInParty; }
    bool IsInCombat() const { return m_isInCombat; }
    bool IsBoss() const { return m_glow.has_value(); }
    AnimSlot Slot() const { return m_slot; }
    GrColor NameColor(bool isLight) const;
    void RefreshPartyFlag();
    void SetFade(f32 alpha, u32 ms);
    void SetDead(bool on);
    void AttachLoopSound(HSound sound);                 // null to detach it
    void PlayVoice(const char16_t* file, u32 flags);

    // AvCharPlay.cpp
    bool PlayEmote(u32 name, bool loops, u32 variant);
    void StopEmote();

    // AvCharLook.cpp
    void SetCostume(u32 definition);                    // 0 to restore its own appearance
    void Redress();
    void ShowMarker(u32 marker);
    void HideMarker();
    void RefreshEmblem();
    void SetEmblemShown(bool on);
    void SetGlow(GrColor color);
    HandlePtr<HComposite> CopyLookForUi() const;

    // AvCharAction.cpp
    ActionChar& QueueAction(const ActionChar& action) { return m_actions.Add(agent, action); }
    void SetAttackTiming(f32 interval, f32 durationFactor);
    static void ReleaseEffects(ActionChar& action);

    // AvCharEffect.cpp
    void QueueEffect(const EffectChar& effect);
    void ClearStatus();

private:
    // Models that are attached for the same reason. `key` tells several links of the same type apart.
    struct LinkObject {
        LinkKind kind;
        u32  key;
        bool isFading = false;
        struct Part {
            HandlePtr<HModel> model;
            u32 link;
        };
        std::vector<Part> parts;
    };
    struct PendingLink {                                // its file is missing
        LinkKind kind;
        u32 key;
        std::unique_ptr<MissingFiles> file;
    };
    struct Held {
        u32 item = 0, type = WEAPON_NONE;
    };
    // The animation of an attack or a skill that starts later, so that it hits at the right time
    struct Prepared {
        AnimSlot slot = SLOT_NONE;
        Sequence sequence;
        u32 trail = 0;
    };

    static constexpr u32 SEQUENCE_WAKE = 0x58EF8DB8, SEQUENCE_RIPPLES = 0xC45A93E0;     // played on the water around it

    // AvChar.cpp
    Label GetLabel(bool withDescription) override;
    Ring  GetRing(bool isStrong) const override;
    const char16_t* Name() const;
    bool IsFemale() const;
    u32  GetCategories() const;
    bool IsExcluded(u32 mask) const;
    void UpdateWater();
    void UpdateMovement();
    void UpdateSounds();
    void UpdateFade(f32 seconds);
    void UpdateShadow(bool isCulled, f32 distance);
    void DrawBar(std::vector<HGrModel>& models);

    bool IsGliding();
    bool CanPlay(AnimSlot slot) const { return SlotGet(m_slot).priority <= SlotGet(slot).priority; }
    bool SlotHas(u32 flags) const { return SlotGet(m_slot).flags & flags; }
    Sequence ChooseSequence(AnimSlot slot);
    s32 GetSequenceIndex(Sequence sequence) const;
    void RefreshAnimations();
    void PrepareSlotChange(AnimSlot slot);
    void PlaySlot(AnimSlot slot) { PlaySlot(slot, ChooseSequence(slot)); }
    // If `seconds` is given, adapts the speed so that the sequence takes that long.
    void PlaySlot(AnimSlot slot, Sequence sequence, std::optional<f32> seconds = {});
    f32  GetSpeed(Sequence sequence, std::optional<f32> seconds) const;
    bool PlayNamed(AnimSlot slot, u32 name, u32 variant);       // returns false if the model doesn't have the sequence
    bool PlayPendingSequence();
    void StartSequence();
    void ScheduleFootsteps(s32 sequence);
    AnimSlot ChooseMoveSlot() const;
    AnimSlot ChooseIdleSlot() const;
    void PlayMoveOrIdle();
    void OnAnimationEnd();
    void OnDeathAnimationEnd();
    void ScheduleIdleVariation();
    void PlayIdleVariation();
    void EnterCombatStance();
    void LeaveCombatStance();
    void PlayStartPose();
    struct AttackTimes { f32 hit, total; };
    AttackTimes PlayAttack(AnimSlot slot, Sequence sequence, bool isSecond, f32 attackSeconds, u32 trail);
    void ScheduleAttackTriggers(s32 sequence, const AttackClock& clock, bool isSecond, f32 attackSeconds);
    void PlayPrepared();
    void PlayFlinch(bool isStrong);
    void KnockDown(f32 seconds);
    void GetUp(f32 seconds);

    // AvCharLook.cpp
    void BuildComposite();
    void ApplyOverrideItems();
    void AttachHat(u32 file);
    struct SequenceTime { f32 seconds = 0, remainingSeconds = 0; };
    SequenceTime GetSequenceTime();
    void CleanModel();
    void ContinueSlot(f32 seconds, f32 remainingSeconds);
    void ShowComposite();
    void RefreshComposite();
    void RebuildComposite();
    void OnModelComplete() override;
    void Equip(u32 slot, u32 item);
    void SetSlotItem(u32 slot, u32 item);
    u32  ChooseSoundClass() const;
    Stance ChooseItemStance() const;
    bool HasPutWeaponsAway() const;
    HandLook ChooseHands() const;
    void RefreshHands();
    void SetStance(Stance stance);
    void PlayTransformation();
    void AddLastingLinks();
    f32  GetLinkScale(LinkKind kind, u32 key) const;
    void AddLinkObject(LinkKind kind, u32 key, u32 file);
    void AddLinkWhenLoaded(LinkKind kind, u32 key, u32 file);
    void RemovePendingLinks(LinkKind kind, std::optional<u32> key);
    void FadeOutLinkObjects(LinkKind kind, std::optional<u32> key = {});    // once their particles are gone
    bool StartFading(LinkObject& link);
    void EraseFadedLinkObjects(LinkKind kind, u32 key);
    void EraseAllLinkObjects();
    void DetachParts(const LinkObject& link);
    void RefreshCape(u32 team);
    void ShowGlow(std::optional<GrColor> glow);
    void SetHitFlash(bool on);
    HandlePtr<HModel> GetWeaponModel() const;
    u32  GetMaterialWord(u32 slot) const;
    u32  Form() const { return shown.state >> 16 & 0xFF; }          // the parts of AV_STATE_TRANSFORMED
    u32  SecondForm() const { return shown.state >> 24 & 0x7F; }

    // AvCharAction.cpp
    void PlayDueActions();
    f64  GetWaitingSeconds() const;
    void CatchUp();
    bool CanContinueWhileDown();
    void Dispatch();
    bool MoveToTrigger(ActionChar& action);
    void PlayAction(const ActionChar& action);
    void PickUp();
    void Attack(const ActionChar& action);
    void CancelAttack(bool isSkill);
    void PlayNamedSequence(const ActionChar& action);
    u32 StartEmote(u32 id, u32 flags);
    u32 GetPrimaryProfession() const;
    bool StartProfessionEmote(u32 flags);
    void EndProfessionEmote();
    void PlayGestureSequence(u32 name);
    void PlayGesture(u32 strength);
    void PlayGradedGesture(const ActionChar& action);
    const SkillRecord& BeginSkill(u32 skill);
    std::optional<Sequence> FindSkillSequence(const SkillRecord& skill) const;
    void ActivateSkill(const ActionChar& action);
    AttackTimes PlaySkillAttack(const ActionChar& action, const SkillRecord& skill, f32 interval);
    void UseSkill(const ActionChar& action);
    void PlayCast(const SkillRecord& skill, bool isOnOther, f32 seconds);
    void FizzleSkill();
    void StartHitReaction(ActionQueue& heldActions);
    void ReactToSecondHit(u32 target);
    void ReleaseHit(ActionQueue& heldActions);
    void PlayHeldActions(ActionQueue& heldActions);
    void PlayHeldAction(const ActionChar& action);
    Vec3 GetProjectileStart() const;
    void LaunchProjectile(const ActionChar& action);

    // AvCharEffect.cpp
    void PlayDueEffects();
    void SuppressFlinchThrough(const EffectChar& last);
    void PlayEffectsThrough(const EffectChar& last);
    void PlayFirstEffect();
    void PlayEffect(const EffectChar& effect);
    void SetAura(u32 aura, bool isOn);
    void SetLevel(u32 level);
    void FloatGain(u32 text, s32 number, GrColor color) const;
    void TakeDamage(const EffectChar& effect);
    void ApplyHealthChange(const EffectChar& effect);
    bool ConcernsPlayer(u32 source) const;
    void ShowHealthChange(const EffectChar& effect) const;
    void ChangePool(const EffectChar& effect);
    void ShowPoolGhost(const EffectChar& effect, bool isDrained) const;
    void ShowFailedAttack(const EffectChar& effect);
    void ChangeState(u32 state);
    void Die();
    void FinishDeath();
    void Resurrect();
    void HitReaction(CChar& target, u32 flags, u32 soundClass);
    void SpawnHitSpark(u32 attacker, u32 file);
    void Footstep(u32 foot);
    u32  GetGround() const;
    void QueueGhostOn(u32 file, u32 other = 0);

    const u32 m_definition;
    const bool m_isOwn;
    u32  m_allegiance;
    u32  m_status = 0;
    bool m_isDead = false, m_isDying = false;           // `m_isDying` is set until the next update
    bool m_isInParty = false, m_isInCombat = false, m_isInWater = false;
    f32  m_modelLoadingSeconds = 0;
    f32  m_fade = 1, m_fadeTarget = 1, m_fadeRate = 0;
    CCharBar m_bar;
    std::unique_ptr<CShadow> m_shadow;
    HandlePtr<HSound> m_voice, m_loopSound;

    // Appearance
    HandlePtr<HComposite> m_composite, m_costume;
    f32  m_compositeScale = 1, m_costumeScale = 1;
    u32  m_costumeDefinition = 0;
    bool m_isPlayerComposite = false, m_hasOverride = false;
    Held m_held[HAND_COUNT];
    u32  m_soundClass = 0;
    std::list<LinkObject> m_links;
    std::vector<PendingLink> m_pendingLinks;
    std::optional<GrColor> m_glow;
    std::optional<u32> m_marker;
    std::set<u32> m_auras;
    bool m_showsEmblem = true;
    bool m_hasEmoteProps = false;
    struct { u32 id, flags; } m_emote = {};             // the current or last one
    GhostId m_emoteGhost = 0;

    // Animation
    std::shared_ptr<CCharAnim> m_anim;
    Stance   m_stance = STANCE_UNARMED;
    AnimSlot m_slot = SLOT_NONE;
    Sequence m_sequence;
    f32  m_speed = 1;
    bool m_hasNewSlot = false, m_restartsSequence = false;      // applied when it is drawn next
    bool m_isLooping = false, m_isInAttackPose = false, m_wasPosedAtStart = false;
    struct PendingSequence { AnimSlot slot; u32 name, variant; };
    std::optional<PendingSequence> m_pendingSequence;   // played when its file has been loaded
    Prepared m_prepared;

    // Actions and effects
    ActionQueue m_actions;
    TList<EffectChar, &EffectChar::ownerLink> m_effects;        // owned by this view
    bool m_holdsQueue = false;                          // actions wait until the animation allows them
    f32  m_attackInterval = 0, m_attackDurationFactor = 1;
    std::optional<f32> m_activationOverride;
    u32  m_skill = 0, m_projectileTrail = 0;
};

}  // namespace IAgentView
