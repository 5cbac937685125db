#pragma once
#include "Engine/Frame/Frame.h"

// What lies over the world during a cinematic: black bars, fades, captions, and the button that votes to skip it.
intptr_t GmCinematicEffectsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { CINEMATIC_BEGINS_BLACK = 0x400 };  // style

f32 GmCinematicBarHeight(FrameSize screen);     // of each of the two
