#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Host/Direct3D/HostD3d.h"

// Creates the graphics device and its window, with the player's settings or the closest mode that works. `safeMode`
// ignores a stored full-screen mode. Returns null if no mode works.
HGrDevice UiCreateDevice(bool safeMode);

// Returns the full-screen size for the options list and the preferences. The default size of the primary monitor stands
// for the default size of any monitor, so it is returned if the current monitor uses its own default size.
AdapterSize UiGetScreenMode();

// Returns true if the screen lacks the size that the player has chosen, and `size` replaces it. In that case, don't
// store `size`, so that the player's choice is kept.
bool UiIsReplacedSize(const AdapterSize& size);

// Warns about video cards with known problems. Returns false if the player doesn't want to continue.
bool UiCheckVideoCard(HGrDevice device);

// Makes the window fill the screen, or restores its border, position and size.
void UiSetBorderless(bool isBorderless);
