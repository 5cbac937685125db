#pragma once
#include "Base/rtl/MapPoint.h"

#include <optional>

// Turns keys and mouse input into movement of the player's character. Screen positions are from -1 to 1. Functions that
// use them need the camera's view and projection on the transform stacks.

void GmWalkSetSubject(u32 player);              // 0: no character can be moved
void GmWalkReset();                             // starts again with the keys and buttons that are held
void GmWalkSetDoubleTap(bool on);               // forward starts to autorun, backward turns around
void GmWalkStep(f32 seconds);

bool GmWalkKeyDown(u32 command);                // true if it is a command for walking
bool GmWalkKeyUp(u32 command);
void GmWalkReadHeldKeys();                      // reads keys that were pressed while the view got no input
void GmWalkStopAutorun();
void GmWalkSuspend();                           // the character has other orders; the next key or button takes over

void GmWalkTo(const MapPoint& point);
void GmWalkClickTo(Vec2 screen);                // while the button is held, continues towards the pointer
void GmWalkBothButtons();                       // walks straight ahead
void GmWalkLeftUp();
void GmWalkButtons(u32 held, bool isPress);
void GmWalkMouseMove(Vec2 screen);

std::optional<MapPoint> GmWalkPickGround(Vec2 screen);
