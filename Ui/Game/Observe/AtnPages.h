#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/MsCliMatch.h"

// The two pages of the tournament window, and what they share.

const char16_t* AtnGetTitle(const MsCliTournamentRecord& tournament);     // its name and day; all three are coded
const char16_t* AtnGetRoundText(const MsCliTournamentRecord& tournament);
const char16_t* AtnGetFeeName(const MsCliTournamentRecord& tournament);   // what its entry is paid with

// All three follow the client's state by themselves. The first two show nothing of a tournament that is not known.
intptr_t AtnTournamentDetailProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t AtnViewPartiesProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t AtnListPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    ATN_SHOW_BACK_BUTTON = 64,                    // to the parties; a: whether there is one
    ATN_SET_TOURNAMENT = 65,                      // to those, and the details; a: id, 0: none; b: round, from 1
};
enum : u32 {
    ATN_NOTIFY_CLOSE = 6,
    ATN_NOTIFY_OPEN = 7,                          // a: tournament, 0: the list; b: round, 0: any
};

// The order in which the parties of a round are listed.
struct AtnPlace {
    enum Kind { ALONE, FIRST_OF_PAIR, SECOND_OF_PAIR };
    u32  party;                                   // its index
    Kind kind = ALONE;
    bool isOddPair = false;                       // every other pair has a fainter band
    bool operator==(const AtnPlace&) const = default;
};
// Pairs come before those without an opponent. An opponent is listed even when it is not active.
std::vector<AtnPlace> AtnPlaceParties(const MsCliTournamentParties& parties, bool onlyActive, bool inPairs);
