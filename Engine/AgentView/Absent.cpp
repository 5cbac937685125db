#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Graphics/GrDev.h"

// Stands in for the figures of the agents, which are still being built. Weak: each operation is replaced by being there.

#define ABSENT [[gnu::weak]]
#pragma GCC diagnostic ignored "-Wunused-parameter"

ABSENT void AgentViewInit() {}
ABSENT void AgentViewShutdown() {}
ABSENT void AgentViewTick(f32 seconds) { AgTick(s32(seconds * 1000 + 0.5f)); }
ABSENT void AgentViewSetCamera(const Vec3& eye, const Vec3& target) {}
ABSENT AvModelSpan AgentViewCollectDrawModels(std::vector<HGrModel>& models, f32 seconds) { return {}; }
ABSENT void AgentViewSetTextPoint(bool on) {}
ABSENT void AgentViewSetMusicPreset(u32 preset) {}
ABSENT void AgentViewSaveLog() {}
ABSENT void AgentViewSetShadowPref(u32 quality) {}
ABSENT u32 AgentViewGetShadowPref() { return {}; }
ABSENT void AgentViewHideAll() {}
ABSENT void AgentViewShowAll() {}
ABSENT void AgentViewBeginCinematic() {}
ABSENT void AgentViewEndCinematic() {}
ABSENT bool AgentViewIsCinematic() { return {}; }
ABSENT void AgentViewCollectAgents(u32 mask, std::vector<u32>& agents) {}
ABSENT void AgentViewCollectInRect(const Rect& rect, u32 mask, std::vector<u32>& agents) {}
ABSENT u32 AgentViewPick(u32 mask, Vec2 screen) { return {}; }
ABSENT u32 AgentViewGetKind(u32 agent) { return {}; }
ABSENT bool AgentViewIsLive(u32 agent) { return {}; }
ABSENT bool SelectIsSelectable(u32 agent) { return {}; }
ABSENT Vec3 AgentViewGetPosition(u32 agent) { return {}; }
ABSENT Vec2 AgentViewGetDirection(u32 agent) { return {}; }
ABSENT Vec3 AgentViewGetVelocity(u32 agent) { return {}; }
ABSENT f32 AgentViewGetHeight(u32 agent) { return {}; }
ABSENT void AgentViewSetAlpha(u32 agent, u32 alpha) {}
ABSENT void AgentViewSetFocusAgent(u32 agent) {}
ABSENT void AgentViewSetFocusPoint(u32 marker) {}
ABSENT u32 AgentViewGetFocusAgent() { return {}; }
ABSENT u32 AgentViewGetFocusPointId() { return {}; }
ABSENT void AgentViewSelect(u32 agent) {}
ABSENT u32 AgentViewGetSelection() { return {}; }
ABSENT u32 AgentViewGetSecondaryTarget() { return {}; }
ABSENT u32 AgentViewGetEffectiveTarget() { return {}; }
ABSENT void AgentViewSetAutoTarget(bool on) {}
ABSENT void AgentViewSetAutoTargetNear(bool on) {}
ABSENT void AgentViewSetHighlightTarget(u32 agent) {}
ABSENT u32 AgentViewGetHighlightTarget() { return {}; }
ABSENT u32 AgentViewTargetNearest(u32 mask) { return {}; }
ABSENT u32 AgentViewTargetNext(u32 mask) { return {}; }
ABSENT u32 AgentViewTargetPrev(u32 mask) { return {}; }
ABSENT void AgentViewSetLabelMask(u32 mask) {}
ABSENT void AgentViewSetNearLabelMask(u32 mask) {}
ABSENT void AgentViewPlaceFlag(u32 flag, const MapPoint& point) {}
ABSENT void AgentViewRemoveFlag(u32 flag) {}
ABSENT void AgentViewPlaceMoveMarker(const MapPoint& point) {}
ABSENT AvTrailGrid AgentViewGetFootprintGrid() { return {}; }
ABSENT bool AgentViewIsChar(u32 agent) { return {}; }
ABSENT bool AgentViewIsOwned(u32 agent) { return {}; }
ABSENT bool AgentViewIsNpcFlag(u32 agent) { return {}; }
ABSENT AvBar AgentViewGetEnergyBar(u32 agent) { return {}; }
ABSENT AvBar AgentViewGetHealthBar(u32 agent) { return {}; }
ABSENT u32 AgentViewGetLevel(u32 agent) { return {}; }
ABSENT AvProfessions AgentViewGetProfessions(u32 agent) { return {}; }
ABSENT u32 AgentViewGetStateFlags(u32 agent) { return {}; }
ABSENT u32 AgentViewGetAllegiance(u32 agent) { return {}; }
ABSENT GrColor AgentViewGetAllegianceColor(u32 agent, bool isLight) { return {}; }
ABSENT u32 AgentViewGetTeamColor(u32 agent) { return {}; }
ABSENT u32 AgentViewGetMarker(u32 agent) { return {}; }
ABSENT u32 AgentViewGetPlayerNumber(u32 agent) { return {}; }
ABSENT const CharDefinition* AgentViewGetPlayerRecord(u32 agent) { return {}; }
ABSENT bool AgentViewCharGetModels(u32 agent, HModel* model, HComposite* composite) { return {}; }
ABSENT void AgentViewCharRefreshPartyFlag(u32 agent) {}
ABSENT void AgentViewRefreshAllPartyFlags() {}
ABSENT void AgentViewCharSetVisible(u32 agent, bool emblemShown) {}
ABSENT void AgentViewCharSetFade(u32 agent, f32 alpha, u32 ms) {}
ABSENT bool AgentViewCharPlaySequence(u32 agent, u32 name, bool loops, u32 variant) { return {}; }
ABSENT void AgentViewCharRestartState(u32 agent) {}
ABSENT void AgentViewCharSetSequenceSpeed(u32 agent, u32 name, bool playsOnce) {}
ABSENT void AgentViewCharSetSequenceParam(u32 agent, u32 name, f32 position) {}
ABSENT void AgentViewCharStopSequence(u32 agent, u32 name) {}
ABSENT void AgentViewCharAttachSound(u32 agent, HSound sound) {}
ABSENT void AgentViewCharDetachSound(u32 agent) {}
ABSENT void AgentViewCharRefreshWeapons(u32 agent, bool emptyHands) {}
ABSENT void AgentViewCreateChar(u32 agent, u32 definition) {}
ABSENT void AgentViewCreatePlayerChar(u32 agent, u32 definition, u32 player) {}
ABSENT void AgentViewDestroyChar(u32 agent) {}
ABSENT void AgentViewResetCharData(u32 agent) {}
ABSENT void AgentViewCharSetAllegiance(u32 agent, u32 relation) {}
ABSENT void AgentViewCharSetProfessions(u32 agent, u32 primary, u32 secondary) {}
ABSENT void AgentViewCharSetLevel(u32 agent, u32 level) {}
ABSENT void AgentViewCharLevelUp(u32 agent, u32 level) {}
ABSENT void AgentViewCharSetAttackTiming(u32 agent, f32 seconds, f32 speedFactor) {}
ABSENT void AgentViewCharSetComposite(u32 agent, u32 definition) {}
ABSENT void AgentViewCharClearComposite(u32 agent) {}
ABSENT void AgentViewCharEquip(u32 agent, u32 slot, u32 item) {}
ABSENT void AgentViewCharUnequip(u32 agent, u32 slot) {}
ABSENT void AgentViewCharRedress(u32 agent) {}
ABSENT void AgentViewCharCompositeChanged(u32 agent) {}
ABSENT void AgentViewCharSetTeamColor(u32 agent, u32 team) {}
ABSENT void AgentViewCharSetPose(u32 agent, u32 pose) {}
ABSENT void AgentViewCharSetGlow(u32 agent, u32 glow) {}
ABSENT void AgentViewCharSetGuildIndex(u32 agent, u32 guild) {}
ABSENT void AgentViewCharSetGuildIndexShort(u32 agent, u32 guild) {}
ABSENT void AgentViewCharPlaySound(u32 agent, const char16_t* file, u32 flags) {}
ABSENT void AgentViewCharPoolValue(u32 agent, u32 pool, f32 fraction) {}
ABSENT void AgentViewCharPoolMax(u32 agent, u32 pool, u32 maximum) {}
ABSENT void AgentViewCharPoolRate(u32 agent, u32 pool, f32 rate) {}
ABSENT void AgentViewCharPoolCap(u32 agent, u32 pool, f32 cap, f32 rate) {}
ABSENT void AgentViewCharPool0Change(u32 agent, u32 pool, f32 change) {}
ABSENT void AgentViewCharPoolChange(u32 agent, u32 source, u32 pool, f32 change, u32 extra, u32 flags) {}
ABSENT void AgentViewCharDamage(u32 agent, u32 source, f32 fraction, u32 extra, u32 flags) {}
ABSENT void AgentViewCharStateFlags(u32 agent, u32 flags) {}
ABSENT void AgentViewCharStateFlagsQueued(u32 agent, u32 flags) {}
ABSENT void AgentViewCharHitTimed(u32 agent) {}
ABSENT void AgentViewCharReleaseTimed(u32 agent) {}
ABSENT void AgentViewCharCancelAttack(u32 agent) {}
ABSENT void AgentViewCharAttack(u32 agent, u32 target, u32 variant) {}
ABSENT void AgentViewMarkSecondAttack(u32 agent) {}
ABSENT void AgentViewCharSkillActivate(u32 agent, u32 target, u32 skill) {}
ABSENT void AgentViewCharSkillUse(u32 agent, u32 target, u32 skill) {}
ABSENT void AgentViewCharSkillHit17(u32 agent) {}
ABSENT void AgentViewCharSkillHit18(u32 agent) {}
ABSENT void AgentViewCharSkillHit22(u32 agent) {}
ABSENT void AgentViewCharSkillInterrupted(u32 agent) {}
ABSENT void AgentViewCharSkillFinished(u32 agent) {}
ABSENT void AgentViewCharActivationOverride(u32 agent, f32 seconds) {}
ABSENT void AgentViewCharKnockDown(u32 agent, f32 seconds) {}
ABSENT void AgentViewCharReaction(u32 agent, u32 kind) {}
ABSENT void AgentViewCharNamedSequence(u32 agent, u32 name, u32 flags, u32 variant) {}
ABSENT void AgentViewCharGesture(u32 agent, u32 name, u32 variant) {}
ABSENT void AgentViewCharGradedSequence7(u32 agent, u32 name, u32 grade) {}
ABSENT void AgentViewCharGradedSequence8(u32 agent, u32 name, u32 grade) {}
ABSENT void AgentViewCharAura(u32 agent, u32 aura, bool on) {}
ABSENT void AgentViewCharShake(u32 agent) {}
ABSENT void AgentViewCharShowMarker(u32 agent, u32 marker) {}
ABSENT void AgentViewCharHideMarker(u32 agent) {}
ABSENT void AgentViewCharStatusByte(u32 agent, u32 status) {}
ABSENT void AgentViewCharHitKind(u32 agent, u32 source, u32 kind) {}
ABSENT void AgentViewCharAttachGhost(u32 agent, u32 source, u32 effect) {}
ABSENT void AgentViewCharFloatingNumber(u32 agent, u32 kind, u32 number) {}
ABSENT void AgentViewCharNumberText4(u32 agent, s32 amount) {}
ABSENT void AgentViewCharNumberText5(u32 agent, u32 kind, s32 amount) {}
ABSENT void AgentViewPlayFloatingEffect(const MapPoint& point, u32 effect, f32 scale, u32 tint, u32 agent) {}
ABSENT void AgentViewCharProjectile(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key) {}
ABSENT void AgentViewCharProjectileHit(u32 agent, u32 key, u32 result) {}
ABSENT void AgentViewGadgetFire(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key) {}
ABSENT void AgentViewGadgetProjectileHit(u32 agent, u32 key, u32 result) {}
ABSENT void MannequinSetLook(u32 slot, u32 appearance, std::span<const u32> items, std::span<const u32> colors, std::span<const u32> flags) {}
ABSENT void MannequinPlace(u32 slot, const Vec3& position, Vec2 facing) {}
ABSENT void MannequinRelease(u32 slot) {}
ABSENT void AgentViewCreateGadget(u32 agent, const AvGadgetLook& look) {}
ABSENT void AgentViewDestroyGadget(u32 agent) {}
ABSENT void AgentViewGadgetActivate(u32 agent, u32 flags) {}
ABSENT void AgentViewGadgetDeactivate(u32 agent, u32 flags) {}
ABSENT void AgentViewGadgetLaunch(u32 agent) {}
ABSENT void AgentViewGadgetSetTint(u32 agent, u32 teamColor) {}
ABSENT void AgentViewGadgetSetEmblem(u32 agent, u32 team) {}
ABSENT void AgentViewGadgetSetDisabled(u32 agent, bool isDisabled) {}
ABSENT u32 AgentViewGadgetGetType(u32 agent) { return {}; }
ABSENT void AgentViewLinkItem(u32 itemAgent, u32 dropper) {}
ABSENT void AgentViewCreateItem(u32 agent, u32 item) {}
ABSENT void AgentViewDestroyItem(u32 agent) {}
ABSENT void AgentViewItemAttach(u32 agent, u32 holder) {}
ABSENT void AgentViewItemSetOwner(u32 agent, u32 owner) {}
ABSENT void AgentViewItemRefresh(u32 agent) {}
ABSENT u32 AgentViewItemGetList(u32 agent) { return {}; }
ABSENT void AgentViewRunAfterActions(void (*callback)()) { callback(); }
ABSENT void AtStartup() {}
ABSENT void AtShutdown() {}
ABSENT void AtAvoidUpdate() {}
ABSENT intptr_t AtNameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtPartyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtMonologProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtFloatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtModelNumberProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtModelTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT void PostProcManagerInit() {}
ABSENT void PostProcManagerShutdown() {}
ABSENT bool PostProcManagerIsReady() { return {}; }
ABSENT void PostProcManagerUpdate(f32 seconds) {}
ABSENT void PostProcManagerReset() {}
ABSENT void PostProcManagerSetEnvMode(u32 mode, f32 bloom) {}
ABSENT void PostProcManagerSetTint(GrColor color, f32 amount, f32 saturation) {}
ABSENT void PostProcManagerFadeIn(f32 seconds) {}
ABSENT void PostProcManagerFadeOut(f32 seconds) {}
ABSENT void PostProcManagerSetBloomTarget(f32 bloom) {}
ABSENT void PostProcManagerSetDistortTarget(f32 amplitude, f32 frequency, f32 speed) {}
ABSENT void PostProcManagerSetMotionBlurTarget(f32 amount, f32 zoom) {}
ABSENT void PostProcManagerSetTintTarget(GrColor color, f32 amount, f32 saturation) {}
ABSENT void PostProcManagerApply(std::vector<HGrModel>& models, const std::vector<HGrModel>* overlays, bool clearsColor, GrColor clearColor) {
    GrDevClear(nullptr, DDI_CLEAR_DEPTH | (clearsColor ? DDI_CLEAR_COLOR : 0u), clearColor);
    GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
}
ABSENT HGrTexture PostProcGetTarget(u32 target) { return {}; }
