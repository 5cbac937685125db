#pragma once
#include "Engine/Frame/Frame.h"

// Full-screen windows for creating and editing accounts. When the player leaves one, it fades out and destroys itself.

// Creates an account. Create parameter: the territory.
intptr_t ActCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b);
// Shows what the player can change about the account, and links to the web pages where that is done.
intptr_t ActEditProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 ACT_EDIT_PASSWORD_RESET = 0x800;    // style: only offers to reset the password
enum : u32 {
    ACT_NOTIFY_DONE = 6,                          // the player has left the window
    ACT_NOTIFY_STORE = 7,                         // the player wants to open the store
};

// Asks the player to choose between short and full descriptions of skills. The player is only asked once.
intptr_t ActDlgConciseSkillTextOfferProc(const FrameMsg& msg, FrameArg a, FrameArg b);
