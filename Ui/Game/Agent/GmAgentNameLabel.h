#pragma once
#include "Engine/Frame/Frame.h"

// A line with an agent's professions, level and name, which updates automatically.
intptr_t GmAgentNameLabelProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    GM_NAME_LABEL_NO_LEVEL = 0x400,
    GM_NAME_LABEL_NO_NAME = 0x800,
    GM_NAME_LABEL_FAINT = 0x1000,                   // half transparent
    GM_NAME_LABEL_CHARACTER = 0x2000,               // the agent is always a character, even while it is out of sight
};
constexpr u32 GM_NO_LEVEL = ~0u;
struct GmProfessions { u32 primary, secondary, level; };
enum : u32 {
    GM_NAME_LABEL_SET_AGENT = 64,                   // a: agent
    GM_NAME_LABEL_SET_COLOR = 65,                   // a: address of a GrColor
    GM_NAME_LABEL_SET_LIVE = 66,                    // a: bool; false stops updating the text
    GM_NAME_LABEL_SET_EFFECTS = 67,                 // a: font effects
    GM_NAME_LABEL_SET_PLAYER = 68,                  // a: player
    GM_NAME_LABEL_SET_NAME = 69,                    // a: encoded string
    GM_NAME_LABEL_SET_PROFESSIONS = 70,             // a: GmProfessions
};

// These return encoded strings (see Engine/Text/Text.h). Without a level (GM_NO_LEVEL), they only name the professions.
const char16_t* GmFormatProfessionLevel(u32 primary, u32 secondary, u32 level);
const char16_t* GmFormatAgentProfessionLevel(u32 agent, bool showLevel);
