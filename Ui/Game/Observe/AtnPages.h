#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/MsCliMatch.h"

// The two pages of the tournament window, and functions that they share.

// These return encoded strings.
const char16_t* AtnGetTitle(const MsCliTournamentRecord& tournament);     // its name and day
const char16_t* AtnGetRoundText(const MsCliTournamentRecord& tournament);
const char16_t* AtnGetFeeName(const MsCliTournamentRecord& tournament);   // what the entry fee is paid with

// All three update themselves when the client's state changes. The first two are empty if the tournament doesn't exist.
intptr_t AtnTournamentDetailProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t AtnViewPartiesProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t AtnListPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    ATN_SHOW_BACK_BUTTON = 64,                    // for the parties; a: whether the page has the button
    ATN_SET_TOURNAMENT = 65,                      // for the parties and the details; a: id, 0: none; b: round, from 1
};
enum : u32 {
    ATN_NOTIFY_CLOSE = 6,
    ATN_NOTIFY_OPEN = 7,                          // a: tournament, 0: the list; b: round, 0: any
};

// An entry in the list of a round's parties.
struct AtnListEntry {
    enum Kind { ALONE, FIRST_OF_PAIR, SECOND_OF_PAIR };
    u32  party;                                   // its index
    Kind kind = ALONE;
    bool isOddPair = false;                       // every other pair has a more transparent background
    bool operator==(const AtnListEntry&) const = default;
};
// Returns the entries in the order of the list, pairs first. With `onlyActive`, an inactive party is only listed if
// it is the opponent of an active one.
std::vector<AtnListEntry> AtnPlaceParties(const MsCliTournamentParties& parties, bool onlyActive, bool inPairs);
