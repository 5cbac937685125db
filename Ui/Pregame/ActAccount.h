#pragma once
#include "Engine/Frame/Frame.h"

// The windows about the account itself. Each destroys itself when it is done.

intptr_t ActCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // a new one; create parameter: the territory
intptr_t ActEditProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // the one that is logged in
constexpr u32 ACT_EDIT_PASSWORD_RESET = 0x800;    // style
enum : u32 { ACT_NOTIFY_DONE = 6, ACT_NOTIFY_STORE = 7 };

// Offers the short descriptions of skills, once.
intptr_t ActDlgConciseSkillTextOfferProc(const FrameMsg& msg, FrameArg a, FrameArg b);
