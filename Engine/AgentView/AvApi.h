#pragma once
#include "Base/rtl/MapPoint.h"

#include <span>

// How the world shows its agents. The clients that keep what the servers say report here what happened to an agent; its
// figure then plays it at the right moment. An agent without a figure is let pass, unless the operation says otherwise.

// Characters
void AgentViewCreateChar(u32 agent, u32 definition);
void AgentViewCreatePlayerChar(u32 agent, u32 definition, u32 player);
void AgentViewDestroyChar(u32 agent);
void AgentViewResetCharData(u32 agent);                             // what was reported before there was a figure
void AgentViewCharSetAllegiance(u32 agent, u32 relation);
void AgentViewCharSetProfessions(u32 agent, u32 primary, u32 secondary);
void AgentViewCharSetLevel(u32 agent, u32 level);
void AgentViewCharLevelUp(u32 agent, u32 level);
void AgentViewCharSetAttackTiming(u32 agent, f32 seconds, f32 speedFactor);         // needs a figure
void AgentViewCharSetComposite(u32 agent, u32 definition);          // needs a figure: it looks like that one
void AgentViewCharClearComposite(u32 agent);                        // needs a figure
void AgentViewCharEquip(u32 agent, u32 slot, u32 item);             // needs a figure
void AgentViewCharUnequip(u32 agent, u32 slot);                     // needs a figure
void AgentViewCharRedress(u32 agent);
void AgentViewCharCompositeChanged(u32 agent);
void AgentViewCharSetTeamColor(u32 agent, u32 team);
void AgentViewCharSetPose(u32 agent, u32 pose);
void AgentViewCharSetGlow(u32 agent, u32 glow);
void AgentViewCharSetGuildIndex(u32 agent, u32 guild);
void AgentViewCharSetGuildIndexShort(u32 agent, u32 guild);
void AgentViewCharPlaySound(u32 agent, const char16_t* file, u32 flags);

// Health and energy
enum AgPool : u32 { AG_POOL_ENERGY, AG_POOL_HEALTH };
void AgentViewCharPoolValue(u32 agent, u32 pool, f32 fraction);
void AgentViewCharPoolMax(u32 agent, u32 pool, u32 maximum);
void AgentViewCharPoolRate(u32 agent, u32 pool, f32 rate);
void AgentViewCharPoolCap(u32 agent, u32 pool, f32 cap, f32 rate);
void AgentViewCharPool0Change(u32 agent, u32 pool, f32 change);
void AgentViewCharPoolChange(u32 agent, u32 source, u32 pool, f32 change, u32 extra, u32 flags);
void AgentViewCharDamage(u32 agent, u32 source, f32 fraction, u32 extra, u32 flags);
void AgentViewCharStateFlags(u32 agent, u32 flags);
void AgentViewCharStateFlagsQueued(u32 agent, u32 flags);           // after the actions that are under way

// Actions
void AgentViewCharHitTimed(u32 agent);
void AgentViewCharReleaseTimed(u32 agent);
void AgentViewCharCancelAttack(u32 agent);
void AgentViewCharAttack(u32 agent, u32 target, u32 variant);
void AgentViewMarkSecondAttack(u32 agent);
void AgentViewCharSkillActivate(u32 agent, u32 target, u32 skill);
void AgentViewCharSkillUse(u32 agent, u32 target, u32 skill);
void AgentViewCharSkillHit17(u32 agent);
void AgentViewCharSkillHit18(u32 agent);
void AgentViewCharSkillHit22(u32 agent);
void AgentViewCharSkillInterrupted(u32 agent);
void AgentViewCharSkillFinished(u32 agent);
void AgentViewCharActivationOverride(u32 agent, f32 seconds);
void AgentViewCharKnockDown(u32 agent, f32 seconds);
void AgentViewCharReaction(u32 agent, u32 kind);
void AgentViewCharNamedSequence(u32 agent, u32 name, u32 flags, u32 variant);
void AgentViewCharGesture(u32 agent, u32 name, u32 variant);
void AgentViewCharGradedSequence7(u32 agent, u32 name, u32 grade);
void AgentViewCharGradedSequence8(u32 agent, u32 name, u32 grade);

// Effects
void AgentViewCharAura(u32 agent, u32 aura, bool on);
void AgentViewCharShake(u32 agent);
void AgentViewCharShowMarker(u32 agent, u32 marker);
void AgentViewCharHideMarker(u32 agent);
void AgentViewCharStatusByte(u32 agent, u32 status);
void AgentViewCharHitKind(u32 agent, u32 source, u32 kind);
void AgentViewCharAttachGhost(u32 agent, u32 source, u32 effect);
void AgentViewCharFloatingNumber(u32 agent, u32 kind, u32 number);
void AgentViewCharNumberText4(u32 agent, s32 amount);               // experience gained
void AgentViewCharNumberText5(u32 agent, u32 kind, s32 amount);     // other points gained
void AgentViewPlayFloatingEffect(const MapPoint& point, u32 effect, f32 scale, u32 tint, u32 agent);

// Projectiles, of characters and of gadgets
void AgentViewCharProjectile(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key);
void AgentViewCharProjectileHit(u32 agent, u32 key, u32 result);
void AgentViewGadgetFire(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key);
void AgentViewGadgetProjectileHit(u32 agent, u32 key, u32 result);

// Figures that stand in the world without being agents
constexpr u32 MANNEQUINS = 64;
void MannequinSetLook(u32 slot, u32 appearance, std::span<const u32> items, std::span<const u32> colors,
                      std::span<const u32> flags);
void MannequinPlace(u32 slot, const Vec3& position, Vec2 facing);
void MannequinRelease(u32 slot);

// The player's view
void AgentViewSetFocusAgent(u32 agent);
void AgentViewSetFocusPoint(u32 marker);
void AgentViewSelect(u32 agent);                                    // 0: nobody
u32  AgentViewGetSelection();
bool AgentViewIsCinematic();

// Calls it when the actions that are queued now have been played; at once when there are none.
void AgentViewRunAfterActions(void (*callback)());
