#pragma once
#include "Engine/Frame/FrEvent.h"

// The skill bar of the player's character or a hero. The skills can be used, and rearranged by dragging.
intptr_t GmSkBarProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    SK_BAR_ALWAYS_TIPS = 0x400,                     // tooltips even if the player has turned them off
    SK_BAR_OPENS_DECK = 0x800,                      // a click opens the skills window
    SK_BAR_USABLE = 0x1000,
    SK_BAR_BACKGROUND = 0x2000,
    SK_BAR_ONE_ROW = 0x4000,
};
enum : u32 {
    SK_BAR_GET_SLOT_SIZE = 64,                      // b: FrameSize
    SK_BAR_SET_AGENT = 65,                          // a: agent
};
// The agent that the skills window shows. 0: the window was closed.
constexpr FrameEvent<u32> UI_MSG_DECK_AGENT_CHANGED = 0x10000189;
constexpr FrameEvent<u32&> UI_MSG_DECK_AGENT_QUERY = 0x1000018A;    // answered by the skills window with that agent
// The control that a hint is about; 6 to 13: the player's skills.
constexpr FrameEvent<u32> UI_MSG_FLASH_CONTROL = 0x10000198;

// A bar that fills while the player's character uses a slow skill.
intptr_t GmSkWarmupProc(const FrameMsg& msg, FrameArg a, FrameArg b);
