#pragma once
#include "Engine/Frame/Frame.h"

// The rows of a PtRosterProc, for it alone. They have its style, and their list's user data is the party.

intptr_t PtPlayerProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // create parameter: the player
intptr_t PtHeroProc(const FrameMsg& msg, FrameArg a, FrameArg b);          // the agent, as for the next two
intptr_t PtHenchmanProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t PtTeamAgentProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // a pet, a minion or another companion
intptr_t PtPartyEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // a party that has invited or is invited
intptr_t PtHeroAddProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // a list of the heroes who could come along

enum : u32 { PT_ENTRY_SET_SELECTION = 64 };         // a: PtSelection, the roster's
enum : u32 { PT_ENTRY_NOTIFY_SELECT = 7 };          // a: PtSelection, its own
