#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Sound/Snd.h"

#include <span>

// How the world shows its agents. The clients that keep what the servers say report here what happened to an agent; its
// figure then plays it at the right moment. An agent without a figure is let pass: a command does nothing, a question
// is answered with zeros. So are values that can't be meant. What the windows are told stands in AvEvent.h.

// The world. Figures exist between the first two, which are called while a map is loaded. Each frame:
//
//     AgentViewTick(seconds);                          // moves the agents too
//     AgentViewSetCamera(eye, target);
//     MapUpdateView(...);
//     AgentViewCollectDrawModels(models, seconds);     // with the camera's view and projection on their stacks
void AgentViewInit();
void AgentViewShutdown();                                           // removes all agents
void AgentViewTick(f32 seconds);
void AgentViewSetCamera(const Vec3& eye, const Vec3& target);
// Appends what is to be drawn, valid until the next call. The result is where the figures themselves stand in the list,
// without their effects and footprints.
struct AvModelSpan { u32 first, count; };
AvModelSpan AgentViewCollectDrawModels(std::vector<HGrModel>& models, f32 seconds);
void AgentViewSetTextPoint(bool on);                                // numbers name their skill in place of its icon
void AgentViewSetMusicPreset(u32 preset);
void AgentViewSaveLog();
void AgentViewSetShadowPref(u32 quality);                           // 0 to 4; at any time
u32  AgentViewGetShadowPref();
void AgentViewHideAll();                                            // labels, rings and numbers; counted, at any time
void AgentViewShowAll();
void AgentViewBeginCinematic();
void AgentViewEndCinematic();
bool AgentViewIsCinematic();

// Which agents are meant: the kinds, and for characters what narrows or widens them.
enum AvCategory : u32 {
    AV_ALLIES = 0x1, AV_ANIMALS = 0x2, AV_ENEMIES = 0x8, AV_FRIENDS = 0x10, AV_MINIONS = 0x40, AV_RESIDENTS = 0x80,
    AV_KIND_CHARACTER = 0xDB,           // all of those
    AV_KIND_GADGET = 0x200,
    AV_KIND_ITEM = 0x400,
    AV_MARKED = 0x4,                    // these three whatever they are to the player
    AV_HIREABLE = 0x20,
    AV_PLAYERS = 0x100,
    AV_NO_DEAD_ALLIES = 0x800,          // this and the next five bits: one for each allegiance
    AV_NO_DEAD = 0x1F800,
    AV_NO_USED_CORPSES = 0x20000,
    AV_NO_LIVING_ALLIES = 0x40000,      // this and the next five bits: one for each allegiance
    AV_NO_LIVING = 0xFC0000,
    AV_NO_RESERVED_ITEMS = 0x1000000,   // for others
    AV_NO_FOCUS = 0x2000000,
    AV_DEAD_LAST = 0x4000000,           // in picking and cycling
    AV_RESIDENTS_LAST = 0x8000000,
};
void AgentViewCollectAgents(u32 mask, std::vector<u32>& agents);    // appends
void AgentViewCollectInRect(const Rect& rect, u32 mask, std::vector<u32>& agents);      // and some near it
u32  AgentViewPick(u32 mask, Vec2 screen);                          // -1 to 1, in the current view; 0: nobody

// Any figure
u32  AgentViewGetKind(u32 agent);                                   // AV_KIND_...; 0: it has no figure
bool AgentViewIsLive(u32 agent);                                    // it has one, and isn't being removed
bool SelectIsSelectable(u32 agent);
Vec3 AgentViewGetPosition(u32 agent);                               // of its feet
Vec2 AgentViewGetDirection(u32 agent);
Vec3 AgentViewGetVelocity(u32 agent);
f32  AgentViewGetHeight(u32 agent);
void AgentViewSetAlpha(u32 agent, u32 alpha);

// The player's view: whom the camera follows, whom he has selected, whose names stand in the world. 0 is nobody.
void AgentViewSetFocusAgent(u32 agent);
void AgentViewSetFocusPoint(u32 marker);
u32  AgentViewGetFocusAgent();
u32  AgentViewGetFocusPointId();
void AgentViewSelect(u32 agent);
u32  AgentViewGetSelection();
u32  AgentViewGetSecondaryTarget();                                 // chosen for him, by the two modes below
u32  AgentViewGetEffectiveTarget();                                 // the first of those two that there is
void AgentViewSetAutoTarget(bool on);                               // the enemy that he looks at
void AgentViewSetAutoTargetNear(bool on);                           // what he can use next to him
void AgentViewSetHighlightTarget(u32 agent);                        // under the pointer
u32  AgentViewGetHighlightTarget();
u32  AgentViewTargetNearest(u32 mask);                              // these three select whom they find
u32  AgentViewTargetNext(u32 mask);
u32  AgentViewTargetPrev(u32 mask);
void AgentViewSetLabelMask(u32 mask);
void AgentViewSetNearLabelMask(u32 mask);

// Marks on the ground
constexpr u32 AV_FLAGS = 8;
void AgentViewPlaceFlag(u32 flag, const MapPoint& point);
void AgentViewRemoveFlag(u32 flag);
void AgentViewPlaceMoveMarker(const MapPoint& point);

// Where the own character has walked: at most one point in each cell, row by row from the map's smaller x and y.
struct AvTrailGrid {
    static constexpr f32 CELL = 1152;
    static constexpr u16 FILLED = 0x8000;                           // | y << 6 | x, in 63rds of the cell
    u32 columns = 0, rows = 0;
    std::span<const u16> cells;
};
AvTrailGrid AgentViewGetFootprintGrid();

// What a character shows. Level, professions, bars and state are also known before there is a figure.
enum AvState : u32 {
    AV_STATE_USED = 0x4,                // a corpse that something was made of
    AV_STATE_LIMPING = 0x8,
    AV_STATE_DEAD = 0x10,
    AV_STATE_PROP = 0x200,
    AV_STATE_POSED = 0x1000,
    AV_STATE_RESTING = 0x2000,
    AV_STATE_RESTING_2 = 0x4000,
    AV_STATE_WEAPONS_AWAY = 0x8000,
    AV_STATE_TRANSFORMED = 0x7FFF0000,
    AV_STATE_MARKED = 0x80000000,       // an icon beside its name
    AV_STATE_REPORTED = 0x80008892,     // with UI_MSG_AGENT_STATE
};
struct AvBar {
    f32 fraction = 1;
    u32 maximum = 0;
    f32 rate = 0;                       // of the fraction, a second
    f32 cap = 0;                        // the fraction that can be reached
    u32 stateFlags = 0;
};
struct AvProfessions { u32 primary, secondary; };
constexpr u32 AV_LEVEL_UNKNOWN = 255, AV_ALLEGIANCE_NONE = 7;
struct CharDefinition;
bool AgentViewIsChar(u32 agent);                                    // a character, or something that will have a figure
bool AgentViewIsOwned(u32 agent);                                   // by a player
bool AgentViewIsNpcFlag(u32 agent);                                 // can be hired
AvBar AgentViewGetEnergyBar(u32 agent);
AvBar AgentViewGetHealthBar(u32 agent);
u32  AgentViewGetLevel(u32 agent);                                  // or AV_LEVEL_UNKNOWN
AvProfessions AgentViewGetProfessions(u32 agent);
u32  AgentViewGetStateFlags(u32 agent);                             // AvState
u32  AgentViewGetAllegiance(u32 agent);                             // CharRelation, or AV_ALLEGIANCE_NONE
GrColor AgentViewGetAllegianceColor(u32 agent, bool isLight);       // of its name; teams have two colours
u32  AgentViewGetTeamColor(u32 agent);
u32  AgentViewGetMarker(u32 agent);                                 // what AgentViewCharStatusByte gave it
u32  AgentViewGetPlayerNumber(u32 agent);
const CharDefinition* AgentViewGetPlayerRecord(u32 agent);          // null for who is no player
// A copy of its looks for a window, standing still; the caller closes both. False and null without a figure.
bool AgentViewCharGetModels(u32 agent, HModel* model, HComposite* composite);
void AgentViewCharRefreshPartyFlag(u32 agent);                      // it has joined or left the player's party
void AgentViewRefreshAllPartyFlags();

// For cinematics
void AgentViewCharSetVisible(u32 agent, bool emblemShown);
void AgentViewCharSetFade(u32 agent, f32 alpha, u32 ms);            // 0 to 1
bool AgentViewCharPlaySequence(u32 agent, u32 name, bool loops, u32 variant);   // over all but dying
void AgentViewCharRestartState(u32 agent);                          // ends one that loops
void AgentViewCharSetSequenceSpeed(u32 agent, u32 name, bool playsOnce);        // lays one over what plays
void AgentViewCharSetSequenceParam(u32 agent, u32 name, f32 position);          // of that one, 0 to 1
void AgentViewCharAttachSound(u32 agent, HSound sound);             // moves its mouth
void AgentViewCharDetachSound(u32 agent);
void AgentViewCharRefreshWeapons(u32 agent, bool emptyHands);

// Characters
void AgentViewCreateChar(u32 agent, u32 definition);
void AgentViewCreatePlayerChar(u32 agent, u32 definition, u32 player);
void AgentViewDestroyChar(u32 agent);
void AgentViewResetCharData(u32 agent);                             // what was reported before there was a figure
void AgentViewCharSetAllegiance(u32 agent, u32 relation);
void AgentViewCharSetProfessions(u32 agent, u32 primary, u32 secondary);
void AgentViewCharSetLevel(u32 agent, u32 level);
void AgentViewCharLevelUp(u32 agent, u32 level);
void AgentViewCharSetAttackTiming(u32 agent, f32 seconds, f32 speedFactor);
void AgentViewCharSetComposite(u32 agent, u32 definition);          // it looks like that one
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
void AgentViewCharStateFlagsQueued(u32 agent, u32 flags);           // after the actions that are under way

// Actions
void AgentViewCharHitTimed(u32 agent);                              // its blow lands
void AgentViewCharReleaseTimed(u32 agent);                          // its arrow leaves
void AgentViewCharCancelAttack(u32 agent);
void AgentViewCharAttack(u32 agent, u32 target, u32 variant);
void AgentViewMarkSecondAttack(u32 agent);
void AgentViewCharSkillActivate(u32 agent, u32 target, u32 skill);
void AgentViewCharSkillUse(u32 agent, u32 target, u32 skill);
void AgentViewCharSkillHit17(u32 agent);                            // the blow of its skill lands
void AgentViewCharSkillHit18(u32 agent);                            // the arrow of its skill leaves
void AgentViewCharSkillHit22(u32 agent);                            // its skill takes effect
void AgentViewCharSkillInterrupted(u32 agent);
void AgentViewCharSkillFinished(u32 agent);
void AgentViewCharActivationOverride(u32 agent, f32 seconds);
void AgentViewCharKnockDown(u32 agent, f32 seconds);
void AgentViewCharReaction(u32 agent, u32 itemAgent);               // picks up what lies there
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
void AgentViewCharHitKind(u32 agent, u32 source, u32 kind);         // why a blow did no harm
void AgentViewCharAttachGhost(u32 agent, u32 source, u32 effect);
void AgentViewCharFloatingNumber(u32 agent, u32 kind, u32 number);
void AgentViewCharNumberText4(u32 agent, s32 amount);               // experience gained
void AgentViewCharNumberText5(u32 agent, u32 kind, s32 amount);     // other points gained
void AgentViewPlayFloatingEffect(const MapPoint& point, u32 effect, f32 percent, u32 tint, u32 agent);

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

// Gadgets
struct AvGadgetLook {
    u32 modelFile;
    u32 typeFlags;                      // with 0x2 or 0x4 it can be selected
    u32 scalePercent;
};
enum AvGadgetFlag : u32 {               // without them it is at once where the motion ends, and stays so
    AV_GADGET_SHOW_OPENING = 0x2,
    AV_GADGET_SHOW_CLOSING = 0x4,
    AV_GADGET_LOOPS = 0x8,
};
void AgentViewCreateGadget(u32 agent, const AvGadgetLook& look);
void AgentViewDestroyGadget(u32 agent);
void AgentViewGadgetActivate(u32 agent, u32 flags);
void AgentViewGadgetDeactivate(u32 agent, u32 flags);
void AgentViewGadgetLaunch(u32 agent);
void AgentViewGadgetSetTint(u32 agent, u32 teamColor);              // 0: its own colours
void AgentViewGadgetSetEmblem(u32 agent, u32 teamKey);
void AgentViewGadgetSetDisabled(u32 agent, bool isDisabled);
u32  AgentViewGadgetGetType(u32 agent);                             // its type flags

// Items on the ground
void AgentViewLinkItem(u32 itemAgent, u32 dropper);                 // before it is created: hidden until that one falls
void AgentViewCreateItem(u32 agent, u32 item);                      // or opens
void AgentViewDestroyItem(u32 agent);  // one that is picked up stays until the hand is there
void AgentViewItemAttach(u32 agent, u32 holder);                    // who picks it up
void AgentViewItemSetOwner(u32 agent, u32 owner);                   // the agent that it is reserved for
void AgentViewItemRefresh(u32 agent);                               // it looks different now
u32  AgentViewItemGetList(u32 agent);                               // the item

// Calls it when the actions that are queued now have been played; at once when there are none.
void AgentViewRunAfterActions(void (*callback)());
