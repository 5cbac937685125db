#pragma once
#include "Engine/Frame/Frame.h"

// A GmDoll that shows an agent as it is now, with its equipment and cape. Items can be dropped on it.
intptr_t GmAgentDollProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    GM_AGENT_DOLL_BACKDROP = 0x400,                 // in front of a colour
    GM_AGENT_DOLL_FRAMED = 0x800,
    GM_AGENT_DOLL_NAME_TIP = 0x1000,
};
enum : u32 {
    GM_AGENT_DOLL_SET_AGENT = 78,                   // a: agent, 0: none
    GM_AGENT_DOLL_SET_BACKDROP = 79,                // a: the doll's record of that message, as for 82 and 84
    GM_AGENT_DOLL_SET_HOVER = 80,                   // a: bool, shows a border
    GM_AGENT_DOLL_SET_SELECTED = 81,                // a: bool, shows another
    GM_AGENT_DOLL_SET_MOUSE = 82,
    GM_AGENT_DOLL_SET_CAPE = 83,                    // a: GuildTabard in place of the agent's own, or null
    GM_AGENT_DOLL_SET_POSE = 84,
};
enum : u32 {
    GM_AGENT_DOLL_NOTIFY_CLICK = 8,                 // a: FrameMouseMsg
    GM_AGENT_DOLL_NOTIFY_HOVER = 9,                 // a: bool
};

// Dresses a GmDoll as an agent that has pieces of its own in place of equipment. False: it has none.
bool GmDollShowOverride(HFrame doll, u32 agent);
// Lends it a copy of the agent's figure. False: there is none yet.
bool GmDollShowFigure(HFrame doll, u32 agent);

enum : u32 { GM_FILE_DOLL_SELECTED = 257'163, GM_FILE_DOLL_HOVER = 265'544 };       // 32 x 32, drawn in nine parts
