#pragma once
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/Compass/CompassView.h"

// The flags of companions, and the buttons for them on the compass's lower rim.

bool CompassIsFlagAvailable(u32 flag);            // false if no companion would follow it
bool CompassIsFlagPlaced(u32 flag);
void CompassSendFlag(u32 flag, const MapPoint& point);        // ignored if the hero has left the party
void CompassRemoveFlag(u32 flagOrAll);            // COMPASS_NO_FLAG: all flags

// Buttons 0 to 3 place the flags with these numbers.
constexpr u32 COMPASS_BUTTON_CLEAR = 4, COMPASS_NO_BUTTON = COMPASS_NO_FLAG;
// The buttons are on a ring. The square around it is at the lower edge of the frame. `size` is the length of its sides,
// which is the same as for the square around the compass.
bool CompassIsOnRing(FramePoint point, f32 size);
u32  CompassButtonAt(FramePoint point, f32 size);
void CompassDrawButtons(HFrame frame, UiMaterialSet& materials, f32 size, u32 hoveredButton, u32 flagToPlace);
const char16_t* CompassGetButtonTip(u32 button);  // encoded string; null for no button
