#pragma once
#include "Base/rtl/MapPoint.h"

// Agents: everything that the game server places in the world. Characters, creatures, gadgets and items on the ground
// all have a position, a direction and a velocity.
//
// Each agent exists twice: the server copy does what the server reports, the client copy is what the player sees. The
// player's orders change the client copy immediately, and the server confirms or corrects it later. The queries below
// read the client copy.
//
// Angles are in radians: 0 is along x and a quarter turn is along y. Times are in milliseconds and may wrap.
//
// The agent must exist unless the function's comment says otherwise. If it doesn't, the program ends.

enum AgKind : u32 { AG_CHARACTER = 1, AG_GADGET, AG_GADGET_PLAIN, AG_ITEM, AG_CINEMATIC, AG_KIND_COUNT = 9 };

bool AgExists(u32 agent);                           // accepts any number
bool AgGetInfo(u32 agent, u32* kind, void** record = nullptr);      // 0 and null if there is no such agent
MapPoint AgGetPosition(u32 agent);
Vec2 AgGetPosition2d(u32 agent);
Vec2 AgGetDirection(u32 agent);                     // a unit vector
Vec2 AgGetVelocity(u32 agent);                      // in units per second
u32  AgGetGroup(u32 agent);                         // the same for allies
u32  AgGetTime();                                   // on the server's clock
u32  AgGetServerSilenceMs();                        // ms since the server's last tick, which it sends often

// How an agent faces while it walks: along its path or at an angle to it.
enum AgFacing : u32 {
    AG_FACING_UNCHANGED, AG_FACING_FORWARD, AG_FACING_FORWARD_RIGHT, AG_FACING_FORWARD_LEFT, AG_FACING_BACKWARD,
    AG_FACING_BACKWARD_RIGHT, AG_FACING_BACKWARD_LEFT, AG_FACING_RIGHT, AG_FACING_LEFT, AG_FACING_COUNT = 16,
};

// The player's orders. `notificationValue` is passed back in the notification that the order has ended.
void AgMoveTo(u32 agent, const MapPoint& destination, f32 speedFactor, u32 facing, u32 notificationValue);  // 0.01 to 1
void AgStop(u32 agent, u32 notificationValue);
void AgSetFacing(u32 agent, Vec2 direction, u32 facing);
constexpr f32 AG_TURN_SPEED = 2.0943952f;           // of characters, in radians a second
// Turns an agent to an angle, or endlessly if the angle is infinite. The server doesn't report turns to a finite angle,
// so these also turn the server copy if it is standing.
void AgRotateTo(u32 agent, u32 notificationValue, f32 angle, f32 radiansPerSecond);
void AgStopRotation(u32 agent, u32 notificationValue);
void AgMarkPending(u32 agent);                      // from now on, the player's orders apply
void AgClearPending(u32 agent);                     // the server's reports apply again
void AgResyncAll();                                 // moves all client copies to where the server copies are

// The world
void AgSetMapBounds(const Rect& mapRect);           // call this before a map's first agent is created
void AgTick(s32 elapsedMs);                         // call this in each frame of the world
void AgRemoveAll(bool notifyNow);                   // otherwise the agents' modules are notified with the next tick
void AgSuppressSyncCheck();                         // don't log positions that differ from the server's
