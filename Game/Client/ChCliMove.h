#pragma once
#include "Base/rtl/MapPoint.h"

// Movement of the player's character. It starts immediately; the server corrects it later if it is impossible. Does
// nothing if the character is dead or doesn't exist.

void CharCliWalkTo(const MapPoint& point);
// Moves with the keyboard: `forward` and `side` are -1, 0 or 1 (right). `report` tells the server, which isn't
// necessary for each change. Returns false if an obstacle blocks the character.
bool CharCliMoveDirection(Vec2 direction, s32 forward, f32 scale, s32 side, bool report);
void CharCliTurn(f32 rate);                                 // -1 to 1; 0 stops turning
void CharCliReportPosition();                               // stops and sends the position to the server

// The direction that the standing character should face. It turns there by itself.
void CharCliSetWantedDirection(Vec2 direction);
Vec2 CharCliGetOwnObjectPair();                             // that direction, or zero
void CharCliSetAutoFacing(bool on);
bool CharCliOwnObjectFlag1();                  // the server prevents it from moving
bool CharCliCanWalk();                         // it is alive and can move
bool CharCliOwnObjectIsRecent();               // it attacked, or used a skill on another agent, in the last 2.5 s
