#pragma once
#include "Engine/Frame/Frame.h"

// An agent's attributes with their ranks, and buttons that spend attribute points or take them back.
intptr_t AttribListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 ATTRIB_LIST_NO_BORDER = 0x400;        // style
constexpr u32 ATTRIB_LIST_SET_AGENT = 64;           // a: agent
