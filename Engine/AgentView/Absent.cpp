#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/PostProc.h"

// Stands in for the figures of the agents, which are still being built. Weak: each operation is replaced by being there.

#define ABSENT [[gnu::weak]]

ABSENT void AgentViewCreateChar(u32, u32) {}
ABSENT void AgentViewCreatePlayerChar(u32, u32, u32) {}
ABSENT void AgentViewDestroyChar(u32) {}
ABSENT void AgentViewResetCharData(u32) {}
ABSENT void AgentViewCharSetAllegiance(u32, u32) {}
ABSENT void AgentViewCharSetProfessions(u32, u32, u32) {}
ABSENT void AgentViewCharSetLevel(u32, u32) {}
ABSENT void AgentViewCharLevelUp(u32, u32) {}
ABSENT void AgentViewCharSetAttackTiming(u32, f32, f32) {}
ABSENT void AgentViewCharSetComposite(u32, u32) {}
ABSENT void AgentViewCharClearComposite(u32) {}
ABSENT void AgentViewCharEquip(u32, u32, u32) {}
ABSENT void AgentViewCharUnequip(u32, u32) {}
ABSENT void AgentViewCharRedress(u32) {}
ABSENT void AgentViewCharCompositeChanged(u32) {}
ABSENT void AgentViewCharSetTeamColor(u32, u32) {}
ABSENT void AgentViewCharSetPose(u32, u32) {}
ABSENT void AgentViewCharSetGlow(u32, u32) {}
ABSENT void AgentViewCharSetGuildIndex(u32, u32) {}
ABSENT void AgentViewCharSetGuildIndexShort(u32, u32) {}
ABSENT void AgentViewCharPlaySound(u32, const char16_t*, u32) {}
ABSENT void AgentViewCharPoolValue(u32, u32, f32) {}
ABSENT void AgentViewCharPoolMax(u32, u32, u32) {}
ABSENT void AgentViewCharPoolRate(u32, u32, f32) {}
ABSENT void AgentViewCharPoolCap(u32, u32, f32, f32) {}
ABSENT void AgentViewCharPool0Change(u32, u32, f32) {}
ABSENT void AgentViewCharPoolChange(u32, u32, u32, f32, u32, u32) {}
ABSENT void AgentViewCharDamage(u32, u32, f32, u32, u32) {}
ABSENT void AgentViewCharStateFlags(u32, u32) {}
ABSENT void AgentViewCharStateFlagsQueued(u32, u32) {}
ABSENT void AgentViewCharHitTimed(u32) {}
ABSENT void AgentViewCharReleaseTimed(u32) {}
ABSENT void AgentViewCharCancelAttack(u32) {}
ABSENT void AgentViewCharAttack(u32, u32, u32) {}
ABSENT void AgentViewMarkSecondAttack(u32) {}
ABSENT void AgentViewCharSkillActivate(u32, u32, u32) {}
ABSENT void AgentViewCharSkillUse(u32, u32, u32) {}
ABSENT void AgentViewCharSkillHit17(u32) {}
ABSENT void AgentViewCharSkillHit18(u32) {}
ABSENT void AgentViewCharSkillHit22(u32) {}
ABSENT void AgentViewCharSkillInterrupted(u32) {}
ABSENT void AgentViewCharSkillFinished(u32) {}
ABSENT void AgentViewCharActivationOverride(u32, f32) {}
ABSENT void AgentViewCharKnockDown(u32, f32) {}
ABSENT void AgentViewCharReaction(u32, u32) {}
ABSENT void AgentViewCharNamedSequence(u32, u32, u32, u32) {}
ABSENT void AgentViewCharGesture(u32, u32, u32) {}
ABSENT void AgentViewCharGradedSequence7(u32, u32, u32) {}
ABSENT void AgentViewCharGradedSequence8(u32, u32, u32) {}
ABSENT void AgentViewCharAura(u32, u32, bool) {}
ABSENT void AgentViewCharShake(u32) {}
ABSENT void AgentViewCharShowMarker(u32, u32) {}
ABSENT void AgentViewCharHideMarker(u32) {}
ABSENT void AgentViewCharStatusByte(u32, u32) {}
ABSENT void AgentViewCharHitKind(u32, u32, u32) {}
ABSENT void AgentViewCharAttachGhost(u32, u32, u32) {}
ABSENT void AgentViewCharFloatingNumber(u32, u32, u32) {}
ABSENT void AgentViewCharNumberText4(u32, s32) {}
ABSENT void AgentViewCharNumberText5(u32, u32, s32) {}
ABSENT void AgentViewPlayFloatingEffect(const MapPoint&, u32, f32, u32, u32) {}
ABSENT void AgentViewCharProjectile(u32, const MapPoint&, f32, u32, u32) {}
ABSENT void AgentViewCharProjectileHit(u32, u32, u32) {}
ABSENT void AgentViewGadgetFire(u32, const MapPoint&, f32, u32, u32) {}
ABSENT void AgentViewGadgetProjectileHit(u32, u32, u32) {}
ABSENT void MannequinSetLook(u32, u32, std::span<const u32>, std::span<const u32>, std::span<const u32>) {}
ABSENT void MannequinPlace(u32, const Vec3&, Vec2) {}
ABSENT void MannequinRelease(u32) {}
ABSENT void AgentViewSetFocusAgent(u32) {}
ABSENT void AgentViewSetFocusPoint(u32) {}
ABSENT void AgentViewSelect(u32) {}
ABSENT u32  AgentViewGetSelection() { return 0; }
ABSENT bool AgentViewIsCinematic() { return false; }
ABSENT void AgentViewRunAfterActions(void (*callback)()) { callback(); }

ABSENT void PostProcManagerReset() {}
ABSENT void PostProcManagerSetEnvMode(u32, f32) {}
ABSENT void PostProcManagerSetTint(GrColor, f32, f32) {}
ABSENT void PostProcManagerUpdate(f32) {}
