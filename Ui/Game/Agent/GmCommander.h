#pragma once
#include "Engine/Frame/FrEvent.h"

// The windows in which the player gives orders to a hero or a pet.

intptr_t GmAgentCommanderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { GM_COMMANDER_SET_AGENT = 64 };         // a: the hero's agent
enum : u32 { GM_COMMANDER_NOTIFY_CLOSING = 6, GM_COMMANDER_NOTIFY_CREATED = 7 };

// Create parameter: the pet's agent.
intptr_t GmPetCommanderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { GM_PET_COMMANDER_GET_AGENT = 64 };     // returns the agent

struct CommanderQuery { u32 agent; bool isOpen = false; };
struct PetNumberQuery { u32 agent; u32 number = 0; };
constexpr FrameEvent<u32> UI_MSG_COMMANDER_CLOSED = 0x1000017F;                     // the agent
constexpr FrameEvent<CommanderQuery&> UI_MSG_COMMANDER_IS_OPEN = 0x10000180;        // answered by the agent's window
constexpr FrameEvent<u32> UI_MSG_COMMANDER_OPENED = 0x10000181;                     // the agent
// The numbers of the player's heroes have changed.
constexpr FrameEvent<> UI_MSG_COMMANDER_RENUMBERED = 0x10000182;
constexpr FrameEvent<PetNumberQuery&> UI_MSG_PET_GET_NUMBER = 0x100001A2;           // answered by the party window
constexpr FrameEvent<u32> UI_MSG_PET_COMMANDER_CLOSED = 0x100001A9;                 // the agent
constexpr FrameEvent<CommanderQuery&> UI_MSG_PET_COMMANDER_IS_OPEN = 0x100001AA;    // answered by the agent's window
constexpr FrameEvent<u32> UI_MSG_PET_COMMANDER_OPENED = 0x100001AC;                 // the agent

enum : u32 {
    GM_FILE_HERO_MODES = 265'563,                   // 128 x 64: two of 32 x 32 for each HeroMode, off and on
    GM_FILE_PET_MODES = 283'999,                    // 128 x 64: two of 32 x 32 for each mode, off and on
    GM_FILE_HERO_TARGET = 265'564,                  // 128 x 32: lock target, locked, disabled, drop the carried item
};
