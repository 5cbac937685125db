#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Host/Direct3D/HostD3d.h"

// The graphics device and its window, as the player's settings want them, or in the next best mode that works.
// `safeMode` ignores a stored full-screen mode. Null when nothing works.
HGrDevice UiCreateDevice(bool safeMode);

// The size of full screen as it is listed and stored: the primary monitor's first one stands for each monitor's.
AdapterSize UiGetScreenMode();

// Whether full screen has this size only because the stored one is another screen's. That one stays stored for it.
bool UiIsReplacedSize(const AdapterSize& size);

// False when the player does not want to go on with a video card that is known for trouble.
bool UiCheckVideoCard(HGrDevice device);

// Of the window: it fills the screen, or has its frame, its place and its size again.
void UiSetBorderless(bool isBorderless);
