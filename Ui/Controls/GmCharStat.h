#pragma once
#include "Engine/Frame/Frame.h"

// One of the player's counters with its name, kept up to date. Create parameter: the CharCounter.
intptr_t GmCharStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The tooltip of an attribute. Its data: an AttribKey. Without a style it says what the attribute is good for.
intptr_t GmTipCharAttribProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct AttribKey { u32 agent, attribute; };
enum : u32 { ATTRIB_TIP_RANK = 0x400, ATTRIB_TIP_LOWER = 0x800, ATTRIB_TIP_RAISE = 0x1000 };

bool AttribCanLowerHere();                          // points can't be taken back once a mission has begun
