#pragma once
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/Compass/CompassView.h"

// The flags of companions, and the buttons for them on the compass's lower rim.

bool CompassIsFlagAvailable(u32 flag);            // there is somebody to follow it
bool CompassIsFlagPlaced(u32 flag);
void CompassSendFlag(u32 flag, const MapPoint& point);        // nothing when its hero has left
void CompassRemoveFlag(u32 flag);                 // COMPASS_NO_FLAG: all

// Buttons 0 to 3 are those of the flags.
constexpr u32 COMPASS_BUTTON_CLEAR = 4, COMPASS_NO_BUTTON = COMPASS_NO_FLAG;
// `size` is the side of the compass's square; the ring's own one stands on the frame's lower edge.
bool CompassIsOnRing(FramePoint point, f32 size);
u32  CompassButtonAt(FramePoint point, f32 size);
void CompassDrawButtons(HFrame frame, UiMaterialSet& materials, f32 size, u32 hovered, u32 placing);
const char16_t* CompassGetButtonTip(u32 button);  // coded; null for no button
