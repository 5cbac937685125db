#pragma once
#include "Engine/Frame/Frame.h"

// A GmDoll that shows an agent's current appearance, with equipment and cape. Items can be dropped on it.
intptr_t GmAgentDollProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    GM_AGENT_DOLL_BACKDROP = 0x400,                 // with a coloured disc behind the character
    GM_AGENT_DOLL_FRAMED = 0x800,
    GM_AGENT_DOLL_NAME_TIP = 0x1000,
};
enum : u32 {
    GM_AGENT_DOLL_SET_AGENT = 78,                   // a: agent, 0: none
    GM_AGENT_DOLL_SET_BACKDROP = 79,                // a: DollGlow
    GM_AGENT_DOLL_SET_HOVER = 80,                   // a: bool, shows a border
    GM_AGENT_DOLL_SET_SELECTED = 81,                // a: bool, shows the border of the selected doll
    GM_AGENT_DOLL_SET_MOUSE = 82,                   // a: DollMouse
    GM_AGENT_DOLL_SET_CAPE = 83,                    // a: GuildTabard that replaces the agent's cape, or null
    GM_AGENT_DOLL_SET_POSE = 84,                    // a: DollFocus
};
enum : u32 {
    GM_AGENT_DOLL_NOTIFY_CLICK = 8,                 // a: FrameMouseMsg
    GM_AGENT_DOLL_NOTIFY_HOVER = 9,                 // a: bool
};

// Shows an agent's override model in a GmDoll. Returns false if the agent has none.
bool GmDollShowOverride(HFrame doll, u32 agent);
// Shows a copy of the agent's in-world model in a GmDoll. Returns false if the agent has no model yet.
bool GmDollShowModel(HFrame doll, u32 agent);

enum : u32 { GM_FILE_DOLL_SELECTED = 257'163, GM_FILE_DOLL_HOVER = 265'544 };       // 32 x 32, drawn in nine parts
