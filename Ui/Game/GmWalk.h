#pragma once
#include "Base/rtl/MapPoint.h"

#include <optional>

// Turns keys and mouse into the walking of the player's character. Points on the screen are from -1 to 1, and need the
// camera on the transform stacks.

void GmWalkSetSubject(u32 player);              // 0: nobody walks
void GmWalkReset();                             // begins anew, with what is still held
void GmWalkSetDoubleTap(bool on);               // forward twice runs on, backward twice turns around
void GmWalkStep(f32 seconds);

bool GmWalkKeyDown(u32 command);                // true: it is one of walking
bool GmWalkKeyUp(u32 command);
void GmWalkTakeHeldKeys();                      // that went down while the view took none
void GmWalkStopAutorun();
void GmWalkSuspend();                           // the character has other orders; until the next key or button

void GmWalkTo(const MapPoint& point);
void GmWalkClickTo(Vec2 screen);                // and on towards the pointer, if the button stays down
void GmWalkBothButtons();                       // straight ahead
void GmWalkLeftUp();
void GmWalkButtons(u32 held, bool isPress);
void GmWalkMouseMove(Vec2 screen);

std::optional<MapPoint> GmWalkPickGround(Vec2 screen);
