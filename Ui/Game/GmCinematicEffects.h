#pragma once
#include "Engine/Frame/Frame.h"

// Covers the world during a cinematic: black bars, fades, captions, and a button to vote for skipping it.
intptr_t GmCinematicEffectsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { CINEMATIC_BEGINS_BLACK = 0x400 };  // style

f32 GmCinematicBarHeight(FrameSize screen);     // height of one bar
