#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Sound/Snd.h"

#include <span>

// The agent view shows the agents of the world. Other modules report here what has happened to an agent, and its view
// shows it at the right moment. A view consists of the model that represents the agent, its name, its sounds and its
// effects.
//
// If an agent has no view, commands are ignored and getters return 0. Invalid values are ignored, too. AvEvent.h has
// the messages that the agent view sends to the windows.

// The world. Views exist from AgentViewInit, which is called when a map has been loaded, to AgentViewShutdown, which is
// called before the map is unloaded. In each frame, call:
//
//     AgentViewTick(seconds);                          // also moves the agents
//     AgentViewSetCamera(position, target);
//     MapUpdateView(...);
//     AgentViewCollectDrawModels(models, seconds);     // while the camera's matrices are on the GrTrans stacks
void AgentViewInit();
void AgentViewShutdown();                                           // removes all agents
void AgentViewTick(f32 seconds);
void AgentViewSetCamera(const Vec3& position, const Vec3& target);
// Appends the models to draw, which are valid until the next call. Returns the range of the agents' models in the list,
// without effects and footprints.
struct AvModelSpan { u32 first, count; };
AvModelSpan AgentViewCollectDrawModels(std::vector<HGrModel>& models, f32 seconds);
void AgentViewSetTextPoint(bool on);                                // numbers show their skill's name, not its icon
void AgentViewSetMusicPreset(u32 preset);
void AgentViewSaveLog();
void AgentViewSetShadowPref(u32 quality);                           // 0 to 4; can be called at any time
u32  AgentViewGetShadowPref();
void AgentViewHideAll();                                            // labels, rings and numbers; calls are counted
void AgentViewShowAll();
void AgentViewBeginCinematic();
void AgentViewEndCinematic();
bool AgentViewIsCinematic();

// Selects agents by their type. For characters, further flags extend or restrict the selection.
enum AvCategory : u32 {
    AV_ALLIES = 0x1, AV_ANIMALS = 0x2, AV_ENEMIES = 0x8, AV_FRIENDS = 0x10, AV_MINIONS = 0x40, AV_RESIDENTS = 0x80,
    AV_KIND_CHARACTER = 0xDB,           // all of the above
    AV_KIND_GADGET = 0x200,
    AV_KIND_ITEM = 0x400,
    AV_MARKED = 0x4,                    // this and the next two apply to any allegiance
    AV_HIREABLE = 0x20,
    AV_PLAYERS = 0x100,
    AV_NO_DEAD_ALLIES = 0x800,          // this and the next five bits are for one allegiance each
    AV_NO_DEAD = 0x1F800,
    AV_NO_USED_CORPSES = 0x20000,
    AV_NO_LIVING_ALLIES = 0x40000,      // this and the next five bits are for one allegiance each
    AV_NO_LIVING = 0xFC0000,
    AV_NO_RESERVED_ITEMS = 0x1000000,   // reserved for another character
    AV_NO_FOCUS = 0x2000000,
    AV_DEAD_LAST = 0x4000000,           // other agents have precedence when picking and cycling
    AV_RESIDENTS_LAST = 0x8000000,
};
void AgentViewCollectAgents(u32 mask, std::vector<u32>& agents);    // appends to `agents`
void AgentViewCollectInRect(const Rect& rect, u32 mask, std::vector<u32>& agents);      // may include some near it
u32  AgentViewPick(u32 mask, Vec2 screen);                          // `screen` is from -1 to 1; 0 if there is no agent

// All views
u32  AgentViewGetKind(u32 agent);                                   // AV_KIND_..., or 0 if it has no view
bool AgentViewIsLive(u32 agent);                                    // it has a view and isn't being removed
bool SelectIsSelectable(u32 agent);
Vec3 AgentViewGetPosition(u32 agent);                               // of its feet
Vec2 AgentViewGetDirection(u32 agent);
Vec3 AgentViewGetVelocity(u32 agent);
f32  AgentViewGetHeight(u32 agent);
void AgentViewSetAlpha(u32 agent, u32 alpha);

// The target of the camera, the player's selection, and the names that are shown. 0 means no agent.
void AgentViewSetFocusAgent(u32 agent);
void AgentViewSetFocusPoint(u32 marker);
u32  AgentViewGetFocusAgent();
u32  AgentViewGetFocusPointId();
void AgentViewSelect(u32 agent);
u32  AgentViewGetSelection();
u32  AgentViewGetSecondaryTarget();                                 // selected automatically by the two modes below
u32  AgentViewGetEffectiveTarget();                                 // the selection, or else the secondary target
void AgentViewSetAutoTarget(bool on);                               // selects the enemy that the character faces
void AgentViewSetAutoTargetNear(bool on);                           // selects something usable near the character
void AgentViewSetHighlightTarget(u32 agent);                        // the agent under the pointer
u32  AgentViewGetHighlightTarget();
u32  AgentViewTargetNearest(u32 mask);                              // these three select the agent that they find
u32  AgentViewTargetNext(u32 mask);
u32  AgentViewTargetPrev(u32 mask);
void AgentViewSetLabelMask(u32 mask);
void AgentViewSetNearLabelMask(u32 mask);

// Markers on the ground
constexpr u32 AV_FLAG_COUNT = 8;
void AgentViewPlaceFlag(u32 flag, const MapPoint& point);
void AgentViewRemoveFlag(u32 flag);
void AgentViewPlaceMoveMarker(const MapPoint& point);

// Where the player's character has walked. Each cell has at most one point. The cells are in rows, from the map's
// minimum x and y.
struct AvTrailGrid {
    static constexpr f32 CELL = 1152;
    static constexpr u16 FILLED = 0x8000;                           // | y << 6 | x, both in 63rds of a cell
    u32 columns = 0, rows = 0;
    std::span<const u16> cells;
};
AvTrailGrid AgentViewGetFootprintGrid();

// The state of a character. Level, professions, bars and flags are also available before it has a view.
enum AvState : u32 {
    AV_STATE_USED = 0x4,                // a corpse that something was created from
    AV_STATE_LIMPING = 0x8,
    AV_STATE_DEAD = 0x10,
    AV_STATE_PROP = 0x200,
    AV_STATE_POSED = 0x1000,
    AV_STATE_RESTING = 0x2000,
    AV_STATE_RESTING_2 = 0x4000,
    AV_STATE_WEAPONS_AWAY = 0x8000,
    AV_STATE_TRANSFORMED = 0x7FFF0000,
    AV_STATE_MARKED = 0x80000000,       // has an icon next to its name
    AV_STATE_REPORTED = 0x80008892,     // the flags that UI_MSG_AGENT_STATE reports
};
struct AvBar {
    f32 fraction = 1;
    u32 maximum = 0;
    f32 rate = 0;                       // change of the fraction per second
    f32 cap = 0;                        // the maximum that the fraction can reach
    u32 stateFlags = 0;
};
struct AvProfessions { u32 primary, secondary; };
constexpr u32 AV_LEVEL_UNKNOWN = 255, AV_ALLEGIANCE_NONE = 7;
struct CharDefinition;
bool AgentViewIsChar(u32 agent);                                    // also true before the character has a view
bool AgentViewIsOwned(u32 agent);                                   // by a player
bool AgentViewIsNpcFlag(u32 agent);                                 // can be hired
AvBar AgentViewGetEnergyBar(u32 agent);
AvBar AgentViewGetHealthBar(u32 agent);
u32  AgentViewGetLevel(u32 agent);                                  // or AV_LEVEL_UNKNOWN
AvProfessions AgentViewGetProfessions(u32 agent);
u32  AgentViewGetStateFlags(u32 agent);                             // AvState
u32  AgentViewGetAllegiance(u32 agent);                             // CharRelation, or AV_ALLEGIANCE_NONE
GrColor AgentViewGetAllegianceColor(u32 agent, bool isLight);       // of its name; teams also have a light colour
u32  AgentViewGetTeamColor(u32 agent);
u32  AgentViewGetMarker(u32 agent);                                 // as set by AgentViewCharStatusByte
u32  AgentViewGetPlayerNumber(u32 agent);
const CharDefinition* AgentViewGetPlayerRecord(u32 agent);          // null if it isn't a player's character
// Creates a motionless copy of the character's model for use in a window. The caller closes both handles. Returns false
// and null handles if the character has no view.
bool AgentViewCharGetModels(u32 agent, HModel* model, HComposite* composite);
void AgentViewCharRefreshPartyFlag(u32 agent);                      // call this when it joins or leaves the party
void AgentViewRefreshAllPartyFlags();

// For cinematics
void AgentViewCharSetVisible(u32 agent, bool emblemShown);
void AgentViewCharSetFade(u32 agent, f32 alpha, u32 ms);            // `alpha` is from 0 to 1
bool AgentViewCharPlaySequence(u32 agent, u32 name, bool loops, u32 variant);   // replaces all but dying
void AgentViewCharRestartState(u32 agent);                          // ends a looping sequence
void AgentViewCharSetSequenceSpeed(u32 agent, u32 name, bool playsOnce);        // adds a sequence to the current one
void AgentViewCharSetSequenceParam(u32 agent, u32 name, f32 position);          // of the added sequence, from 0 to 1
void AgentViewCharAttachSound(u32 agent, HSound sound);             // and moves its mouth to it
void AgentViewCharDetachSound(u32 agent);
void AgentViewCharRefreshWeapons(u32 agent, bool emptyHands);

// Characters
void AgentViewCreateChar(u32 agent, u32 definition);
void AgentViewCreatePlayerChar(u32 agent, u32 definition, u32 player);
void AgentViewDestroyChar(u32 agent);
void AgentViewResetCharData(u32 agent);                             // discards what was reported before it has a view
void AgentViewCharSetAllegiance(u32 agent, u32 relation);
void AgentViewCharSetProfessions(u32 agent, u32 primary, u32 secondary);
void AgentViewCharSetLevel(u32 agent, u32 level);
void AgentViewCharLevelUp(u32 agent, u32 level);
void AgentViewCharSetAttackTiming(u32 agent, f32 seconds, f32 speedFactor);
void AgentViewCharSetComposite(u32 agent, u32 definition);          // makes it look like another character
void AgentViewCharClearComposite(u32 agent);
void AgentViewCharEquip(u32 agent, u32 slot, u32 item);
void AgentViewCharUnequip(u32 agent, u32 slot);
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
void AgentViewCharStateFlagsQueued(u32 agent, u32 flags);           // applies after the actions in progress

// Actions
void AgentViewCharHitTimed(u32 agent);                              // its attack hits
void AgentViewCharReleaseTimed(u32 agent);                          // its attack's arrow leaves
void AgentViewCharCancelAttack(u32 agent);
void AgentViewCharAttack(u32 agent, u32 target, u32 variant);
void AgentViewMarkSecondAttack(u32 agent);
void AgentViewCharSkillActivate(u32 agent, u32 target, u32 skill);
void AgentViewCharSkillUse(u32 agent, u32 target, u32 skill);
void AgentViewCharSkillHit17(u32 agent);                            // its attack skill hits
void AgentViewCharSkillHit18(u32 agent);                            // its attack skill's arrow leaves
void AgentViewCharSkillHit22(u32 agent);                            // its skill takes effect
void AgentViewCharSkillInterrupted(u32 agent);
void AgentViewCharSkillFinished(u32 agent);
void AgentViewCharActivationOverride(u32 agent, f32 seconds);
void AgentViewCharKnockDown(u32 agent, f32 seconds);
void AgentViewCharReaction(u32 agent, u32 itemAgent);               // picks up an item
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
void AgentViewCharHitKind(u32 agent, u32 source, u32 kind);         // why an attack did no damage
void AgentViewCharAttachGhost(u32 agent, u32 source, u32 effect);
void AgentViewCharFloatingNumber(u32 agent, u32 kind, u32 number);
void AgentViewCharNumberText4(u32 agent, s32 amount);               // experience gained
void AgentViewCharNumberText5(u32 agent, u32 kind, s32 amount);     // other points gained
void AgentViewPlayFloatingEffect(const MapPoint& point, u32 effect, f32 percent, u32 tint, u32 agent);

// Projectiles fired by characters and gadgets
void AgentViewCharProjectile(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key);
void AgentViewCharProjectileHit(u32 agent, u32 key, u32 result);
void AgentViewGadgetFire(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key);
void AgentViewGadgetProjectileHit(u32 agent, u32 key, u32 result);

// Character models in the world that aren't agents
constexpr u32 MANNEQUIN_COUNT = 64;
void MannequinSetLook(u32 slot, u32 appearance, std::span<const u32> items, std::span<const u32> colors,
                      std::span<const u32> flags);
void MannequinPlace(u32 slot, const Vec3& position, Vec2 facing);
void MannequinRelease(u32 slot);

// Gadgets
struct AvGadgetLook {
    u32 modelFile;
    u32 typeFlags;                      // can be selected with 0x2 or 0x4
    u32 scalePercent;
};
enum AvGadgetFlag : u32 {               // without a SHOW flag, the gadget is immediately in its final state
    AV_GADGET_SHOW_OPENING = 0x2,
    AV_GADGET_SHOW_CLOSING = 0x4,
    AV_GADGET_LOOPS = 0x8,
};
void AgentViewCreateGadget(u32 agent, const AvGadgetLook& look);
void AgentViewDestroyGadget(u32 agent);
void AgentViewGadgetActivate(u32 agent, u32 flags);
void AgentViewGadgetDeactivate(u32 agent, u32 flags);
void AgentViewGadgetLaunch(u32 agent);
void AgentViewGadgetSetTint(u32 agent, u32 teamColor);              // 0 restores its original colours
void AgentViewGadgetSetEmblem(u32 agent, u32 teamKey);
void AgentViewGadgetSetDisabled(u32 agent, bool isDisabled);
u32  AgentViewGadgetGetType(u32 agent);                             // its type flags

// Items on the ground. AgentViewLinkItem hides an item until the character that drops it has died, or the gadget that
// drops it has opened. Call it before the item is created.
void AgentViewLinkItem(u32 itemAgent, u32 dropper);
void AgentViewCreateItem(u32 agent, u32 item);
void AgentViewDestroyItem(u32 agent);                               // if it is picked up, once the hand is there
void AgentViewItemAttach(u32 agent, u32 holder);                    // the character that picks it up
void AgentViewItemSetOwner(u32 agent, u32 owner);                   // the agent that it is reserved for
void AgentViewItemRefresh(u32 agent);                               // call this when its appearance changes
u32  AgentViewItemGetList(u32 agent);                               // the item

// Calls `callback` when the actions that are queued now have been played, or immediately if there are none.
void AgentViewRunAfterActions(void (*callback)());
