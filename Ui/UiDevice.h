#pragma once
#include "Engine/Graphics/GrTypes.h"

// The graphics device and its window, as the player's settings want them, or in the next best mode that works.
// `safeMode` ignores a stored full-screen mode. Null when nothing works.
HGrDevice UiCreateDevice(bool safeMode);

// False when the player does not want to go on with a video card that is known for trouble.
bool UiCheckVideoCard(HGrDevice device);
