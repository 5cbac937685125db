#pragma once
#include "Base/rtl/MapPoint.h"

// Movement of the player's character. It starts immediately, and the server corrects it later if it is impossible.
// These functions do nothing if the character is dead or doesn't exist.

void CharCliWalkTo(const MapPoint& point);
// Moves the character with the keyboard. `forward` is 1, -1 (backwards) or 0; `side` is 1 (right), -1 (left) or 0.
// `report` notifies the server, which isn't necessary for every change. Returns false if an obstacle blocks the
// character.
bool CharCliMoveDirection(Vec2 direction, s32 forward, f32 distance, s32 side, bool report);
void CharCliTurn(f32 rate);                                 // -1 to 1; 0 stops turning
void CharCliReportPosition();                               // stops and sends the position to the server

// Sets the direction that the character should face. It turns that way as soon as it stands still.
void CharCliSetWantedDirection(Vec2 direction);
Vec2 CharCliGetOwnObjectPair();                             // the direction set above, or zero
void CharCliSetAutoFacing(bool isEnabled);
bool CharCliOwnObjectFlag1();                  // the server prevents the character from moving
bool CharCliCanWalk();                         // the character is alive and can move
bool CharCliOwnObjectIsRecent();               // it attacked or used a skill on another agent in the last 2.5 s
