#pragma once
#include "Engine/Frame/Frame.h"

// Shows one of the player's counters with its name, and updates it. Create parameter: the CharCounter.
intptr_t GmCharStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The tooltip of an attribute. Create parameter: AttribKey. If none of the ATTRIB_TIP_ styles is set, it describes what
// the attribute is for.
intptr_t GmTipCharAttribProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct AttribKey { u32 agent, attribute; };
enum : u32 { ATTRIB_TIP_RANK = 0x400, ATTRIB_TIP_LOWER = 0x800, ATTRIB_TIP_RAISE = 0x1000 };

bool AttribCanLowerHere();                          // points can't be refunded once a mission has begun
