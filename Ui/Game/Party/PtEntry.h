#pragma once
#include "Engine/Frame/Frame.h"

// The rows of a PtRosterProc, which is the only place where they are used. They have the roster's style, and find the
// party in the user data of their list. The create parameters are given below.

intptr_t PtPlayerProc(const FrameMsg& msg, FrameArg a, FrameArg b);        // the player
intptr_t PtHeroProc(const FrameMsg& msg, FrameArg a, FrameArg b);          // the agent; the same for the next two
intptr_t PtHenchmanProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t PtTeamAgentProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // a pet, a minion or another companion
intptr_t PtPartyEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // a party that has invited or is invited
intptr_t PtHeroAddProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // a list for adding a hero

enum : u32 { PT_ENTRY_SET_SELECTION = 64 };         // a: PtSelection, what is selected in the roster
enum : u32 { PT_ENTRY_NOTIFY_SELECT = 7 };          // a: PtSelection, this row
