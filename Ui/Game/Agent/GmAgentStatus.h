#pragma once
#include "Engine/Frame/Frame.h"

// An agent's health and energy, with its name and conditions. Create parameter: the agent, 0 for none.
intptr_t GmAgentStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    GM_STATUS_BRIEF = 0x400,                        // no conditions, no level
    GM_STATUS_LARGE = 0x800,                        // as thick as its length asks for
    GM_STATUS_ACTION = 0x1000,                      // with the button for what can be done with the agent
    GM_STATUS_HIGHLIGHT = 0x2000,                   // when it is selected or under the pointer
    GM_STATUS_ENERGY = 0x4000,
    GM_STATUS_HEALTH = 0x8000,
    GM_STATUS_DIM_ABSENT = 0x10000,                 // while the agent is out of sight
    GM_STATUS_NUMBERS = 0x20000,                    // points and arrows in place of the name
    GM_STATUS_TEAM_COLOR = 0x40000,
    GM_STATUS_FAINT = 0x80000,
    GM_STATUS_MEMBER = 0x100000,                    // always a character, and healthy as long as nothing is known
};
enum : u32 {
    GM_STATUS_SET_AGENT = 64,                       // a: agent
    GM_STATUS_SET_AVAILABLE = 65,                   // a: bool
    GM_STATUS_SET_PLAYER = 66,                      // a: player
    GM_STATUS_SET_SELECTED = 67,                    // a: bool
    GM_STATUS_SET_NAME = 68,                        // a: coded text
    GM_STATUS_SET_PROFESSIONS = 69,                 // a: GmProfessions
};
enum : u32 { GM_STATUS_NOTIFY_SELECTED = 6 };       // in an outpost

// The tooltip of an effect that is maintained on somebody. Create parameter: GmUpkeepInfo.
intptr_t GmUpkeepInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct GmUpkeepInfo { u32 skill, agent; };

enum : u32 {
    GM_FILE_CONDITIONS = 143'004,                   // 32 x 32: four of 16 x 16
    GM_FILE_MARKERS = 164'481,                      // 64 x 16: three of 16 x 16
    GM_FILE_READY_MARK = 301'080,                   // 128 x 32: three of 32 x 32, of which the second is shown
};
