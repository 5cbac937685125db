#pragma once
#include "Base/rtl/MapPoint.h"

// How the player moves the own character. It starts at once on this side; where it can't go the server says so later.
// A dead character, or none, doesn't move.

void CharCliWalkTo(const MapPoint& point);
// Keys: forward and side are -1, 0 or 1 (1 is right). report: tells the server, which is not needed for each change.
// False: something stands in the way, and he before it.
bool CharCliMoveDirection(Vec2 direction, s32 forward, f32 scale, s32 side, bool report);
void CharCliTurn(f32 rate);                                 // -1 to 1, until it is 0 again
void CharCliReportPosition();                               // stops, and tells the server where

// Where the character should look when it stands; it turns there by itself.
void CharCliSetWantedDirection(Vec2 direction);
Vec2 CharCliGetOwnObjectPair();                             // that direction, or zero
void CharCliSetAutoFacing(bool on);
bool CharCliOwnObjectFlag1();                  // the server holds it in its place
bool CharCliCanWalk();                         // it is alive, and nothing holds it
bool CharCliOwnObjectIsRecent();               // it attacked somebody, with a skill or without, in the last 2.5 seconds
