#pragma once
#include "Engine/Graphics/GrTypes.h"

// The main context keeps the graphics device until it ends.
void EvtGrSetDevice(HGrDevice device);
void EvtGrReleaseDevice();
