#pragma once
#include "Engine/Frame/Frame.h"

// Bars for an agent's health and energy, with its name and conditions. Create parameter: the agent, or 0 for none.
intptr_t GmAgentStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    GM_STATUS_BRIEF = 0x400,                        // no conditions, no level
    GM_STATUS_LARGE = 0x800,                        // as thick as suits its length
    GM_STATUS_ACTION = 0x1000,                      // with a button for the actions on the agent
    GM_STATUS_HIGHLIGHT = 0x2000,                   // shows whether it is selected or under the pointer
    GM_STATUS_ENERGY = 0x4000,
    GM_STATUS_HEALTH = 0x8000,
    GM_STATUS_DIM_ABSENT = 0x10000,                 // greys the name while the agent is out of sight
    GM_STATUS_NUMBERS = 0x20000,                    // shows points and arrows instead of the name
    GM_STATUS_TEAM_COLOR = 0x40000,
    GM_STATUS_FAINT = 0x80000,                      // half transparent
    GM_STATUS_MEMBER = 0x100000,                    // always a character, shown with full health while that is unknown
};
enum : u32 {
    GM_STATUS_SET_AGENT = 64,                       // a: agent
    GM_STATUS_SET_AVAILABLE = 65,                   // a: bool
    GM_STATUS_SET_PLAYER = 66,                      // a: player
    GM_STATUS_SET_SELECTED = 67,                    // a: bool
    GM_STATUS_SET_NAME = 68,                        // a: encoded string
    GM_STATUS_SET_PROFESSIONS = 69,                 // a: GmProfessions
};
enum : u32 { GM_STATUS_NOTIFY_SELECTED = 6 };       // a: true; only sent in outposts

// The tooltip of an effect that a character maintains on another agent. Create parameter: GmUpkeepInfo.
intptr_t GmUpkeepInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct GmUpkeepInfo { u32 skill, agent; };          // the agent with the effect

enum : u32 {
    GM_FILE_CONDITIONS = 143'004,                   // 32 x 32: four of 16 x 16
    GM_FILE_MARKERS = 164'481,                      // 64 x 16: three of 16 x 16
    GM_FILE_READY_MARK = 301'080,                   // 128 x 32: three of 32 x 32, of which the second is shown
};
