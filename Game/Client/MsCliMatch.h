#pragma once
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCliEvent.h"

#include <string>
#include <vector>

// Lists from the game servers: best results, matches to observe, and tournaments. Records stay at the same address
// until the next message from the server.

// Feats
constexpr u32 FEAT_LIST_SETS = 13, FEAT_LIST_CATEGORIES = 3;
struct FeatRecord {
    u32 set;
    bool hasDetails;
    u32 category, index, score;
    std::u16string name;
    std::vector<std::u16string> extras;                     // at most 8
};
// UI_MSG_FEATS_ARRIVED is broadcast when the list has been received, or immediately if it was received recently.
void MsCliFeatRequest(u32 set, u32 category);
const FeatRecord* MsCliFeatGet(u32 set, u32 category, u32 index);       // null after the last

// Matches
struct ObservableTeam {
    u32 color;
    u32 flags;
    CapeDesign tabard;
    bool hasTabard;
    std::u16string name;
};
struct ObservableMatch {
    u32 game, map, minutes;
    u32 type;                                               // 0 to 9
    u32 event, value;
    std::vector<ObservableTeam> teams;                      // at most 2
};
// UI_MSG_OBSERVABLES_ARRIVED is broadcast when the list has been received, or immediately if it was requested recently.
void MsCliRequestObservableList();
u32  MsCliGetObservableCount();
const ObservableMatch* MsCliGetObservable(u32 index);       // or null
const ObservableMatch* MsCliFindObservable(u32 game);       // or null
void MsCliObserveGame(u32 game);                            // ignored unless the match is listed

// Tournaments
struct MsCliTournamentRecord {
    u32 id;
    u32 kind;                                               // 0 or 1
    u32 nameText, scheduleText;                             // text ids; the second may be TextIdNone
    u32 start, end, thirdTime;                              // seconds since 2001
    u32 roundsPlanned, roundTextKind, currentRound, roundCount;
    u32 kindNumbers[2];
    u32 extraNumber;                                        // displayed unless it is 0
    u32 namedNumber, nameIndex;                             // displayed together
    u32 state;                                              // 0 to 5
};
constexpr u32 TOURNAMENT_NO_OPPONENT = ~0u;
struct TournamentResults {
    u32 wins, losses, draws, byes;
    u32 thousandths;                                        // of a point, in addition to `points`
    u32 points;
};
struct MsCliTournamentParty {
    std::u16string name, tag;
    u32 opponent;                                           // index in the round's list
    TournamentResults figures[2];                           // for the list of active parties, and for all other lists
    u32 seed;
    bool isActive;
    u32 rank;                                               // starts at 1
    u32 status;                                             // 0 to 13
};
using MsCliTournamentParties = std::vector<MsCliTournamentParty>;

u32  MsCliGetTournamentCount();
const MsCliTournamentRecord* MsCliNextTournament(u32& cursor);          // begin with 0; null at the end
const MsCliTournamentRecord* MsCliGetTournament(u32 id);                // or null
u32  MsCliGetTournamentEntryRound(u32 id);                              // of the player's entry, 0: none
// Returns the list if it was requested recently. Otherwise requests it: UI_MSG_TOURNAMENT_ROUND is broadcast when the
// list has been received.
const MsCliTournamentParties* MsCliRequestTournamentParties(u32 id, u32 round);
const MsCliTournamentParties* MsCliGetTournamentRoundParties(u32 id, u32 round);        // null before it is received
const MsCliTournamentParty* MsCliGetTournamentParty(u32 id, u32 round, u32 index);      // or null
