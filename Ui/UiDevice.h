#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Host/Direct3D/HostD3d.h"

// Creates the graphics device and its window, with the player's settings or the closest mode that works. `safeMode`
// ignores a stored full-screen mode. Returns null if no mode works.
HGrDevice UiCreateDevice(bool safeMode);

// Returns the full-screen size as it is listed and stored. The first size of the primary monitor stands for the size of
// any monitor.
AdapterSize UiGetScreenMode();

// Returns true if full screen has this size only because the stored one belongs to another screen. The stored size is
// kept for that.
bool UiIsReplacedSize(const AdapterSize& size);

// Warns about video cards with known problems. Returns false if the player doesn't want to continue.
bool UiCheckVideoCard(HGrDevice device);

// Makes the window fill the screen, or restores its frame, position and size.
void UiSetBorderless(bool isBorderless);
