#pragma once
#include "Base/rtl/MapPoint.h"

// Agents: everything that the game server places in the world. Characters, creatures, gadgets and items on the ground
// all have a place, a direction and a way of moving there.
//
// Each agent is kept twice: as the server reports it, and as the player sees it. What the player orders acts on the
// second at once and is confirmed or corrected later; the queries below read that one. Angles are in radians, 0 along x
// and a quarter turn along y; times are milliseconds that may wrap.
//
// An agent that isn't there ends the program, unless the operation says otherwise.

enum AgKind : u32 { AG_CHARACTER = 1, AG_GADGET, AG_GADGET_PLAIN, AG_ITEM, AG_CINEMATIC, AG_KINDS = 9 };

bool AgExists(u32 agent);                           // any number may be asked
bool AgGetInfo(u32 agent, u32* kind, void** record = nullptr);      // 0 and null when there is no such agent
MapPoint AgGetPosition(u32 agent);
Vec2 AgGetPosition2d(u32 agent);
Vec2 AgGetDirection(u32 agent);                     // of unit length
Vec2 AgGetVelocity(u32 agent);                      // per second
u32  AgGetGroup(u32 agent);                         // friends share one
u32  AgGetTime();                                   // on the server's clock
u32  AgGetSilence();                                // ms since the server last let time pass, which it does often

// How an agent faces while it walks: along its way or at an angle to it.
enum AgFacing : u32 {
    AG_FACING_UNCHANGED, AG_FACING_FORWARD, AG_FACING_FORWARD_RIGHT, AG_FACING_FORWARD_LEFT, AG_FACING_BACKWARD,
    AG_FACING_BACKWARD_RIGHT, AG_FACING_BACKWARD_LEFT, AG_FACING_RIGHT, AG_FACING_LEFT, AG_FACINGS = 16,
};

// Orders of the player. The number given with one comes back with the notification that tells of its end.
void AgMoveTo(u32 agent, const MapPoint& destination, f32 speedFactor, u32 facing, u32 notificationValue);  // 0.01 to 1
void AgStop(u32 agent, u32 notificationValue);
void AgSetFacing(u32 agent, Vec2 direction, u32 facing);
constexpr f32 AG_TURN_SPEED = 2.0943952f;           // of characters, in radians a second
// An infinite angle turns without end. Any other one also turns the server's copy of an agent that stands, because the
// server doesn't report turns towards a target.
void AgRotateTo(u32 agent, u32 notificationValue, f32 angle, f32 radiansPerSecond);
void AgStopRotation(u32 agent, u32 notificationValue);
void AgMarkPending(u32 agent);                      // the player's orders count from now on
void AgClearPending(u32 agent);                     // the server's word counts again
void AgResyncAll();                                 // the player sees what the server reports

// The world
void AgSetMapBounds(const Rect& map);               // before the first agent of a map
void AgTick(s32 elapsedMs);                         // with each frame of the world
void AgRemoveAll(bool deliver);                     // deliver: their records hear of it now, not with the next tick
void AgSuppressSyncCheck();                         // from now on positions that differ from the server's aren't logged
