#pragma once
#include "Engine/Frame/Frame.h"

// Lists the members of a party, one of which can be selected. Create parameter: the party.
intptr_t PtRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    PT_ROSTER_BRIEF = 0x400,                        // no conditions, no levels, no unimportant agents
    PT_ROSTER_TEAM_COLOR = 0x800,
    PT_ROSTER_FAINT = 0x1000,
    PT_ROSTER_INVITATIONS = 0x2000,                 // only the parties that have invited the player's party
    PT_ROSTER_TEAM_NAME = 0x4000,                   // above the members
    PT_ROSTER_MINIONS = 0x8000,                     // only minions and spirits, which other rosters leave out
};
struct PtSelection {
    enum Kind { NONE, HENCHMAN, HERO, INVITED_BY, INVITED, PLAYER } kind = NONE;
    u32 id = 0;                                     // agent, party or player
    bool operator==(const PtSelection&) const = default;
};
enum : u32 { PT_ROSTER_GET_SELECTION = 64 };        // a: PtSelection
enum : u32 { PT_ROSTER_NOTIFY_SELECTION = 7 };      // a: PtSelection
