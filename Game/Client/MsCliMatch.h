#pragma once
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCliEvent.h"

#include <string>
#include <vector>

// The lists that game servers hand out: best results, matches that can be observed, and tournaments. A record stays
// where it is until the next message of the server.

// Feats
constexpr u32 FEAT_LIST_SETS = 13, FEAT_LIST_CATEGORIES = 3;
struct FeatRecord {
    u32 set;
    bool hasDetails;
    u32 category, index, score;
    std::u16string name;
    std::vector<std::u16string> extras;                     // at most 8
};
void MsCliFeatRequest(u32 set, u32 category);               // UI_MSG_FEATS_ARRIVED, at once when the list is recent
const FeatRecord* MsCliFeatGet(u32 set, u32 category, u32 index);       // null behind the last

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
void MsCliRequestObservableList();                          // UI_MSG_OBSERVABLES_ARRIVED, at once when it is recent
u32  MsCliGetObservableCount();
const ObservableMatch* MsCliGetObservable(u32 index);       // or null
const ObservableMatch* MsCliFindObservable(u32 game);       // or null
void MsCliObserveGame(u32 game);                            // nothing for one that isn't listed

// Tournaments
struct MsCliTournamentRecord {
    u32 id;
    u32 kind;                                               // 0 or 1
    u32 nameText, scheduleText;                             // ids; the second may be TextIdNone
    u32 start, end, thirdTime;                              // seconds since 2001
    u32 roundsPlanned, roundTextKind, currentRound, roundCount;
    u32 kindNumbers[2];
    u32 extraNumber;                                        // shown unless it is 0
    u32 namedNumber, nameIndex;                             // shown together
    u32 state;                                              // 0 to 5
};
constexpr u32 TOURNAMENT_NO_OPPONENT = ~0u;
struct MsCliTournamentParty {
    std::u16string name, tag;
    u32 opponent;                                           // its index in the round's list
    u32 figures[2][6];                                      // for category 1, and for the others
    u32 seed;
    bool isActive;
    u32 rank;                                               // from 1 on
    u32 status;                                             // 0 to 13
};
using MsCliTournamentParties = std::vector<MsCliTournamentParty>;

u32  MsCliGetTournamentCount();
const MsCliTournamentRecord* MsCliNextTournament(u32& cursor);          // begins with 0; null at the end
const MsCliTournamentRecord* MsCliGetTournament(u32 id);                // or null
u32  MsCliGetTournamentEntryRound(u32 id);                              // of the player's own entry, 0: none
// Asks the server, and UI_MSG_TOURNAMENT_ROUND follows; when that was done just now it returns the list instead.
const MsCliTournamentParties* MsCliRequestTournamentParties(u32 id, u32 round);
const MsCliTournamentParties* MsCliGetTournamentRoundParties(u32 id, u32 round);        // null until it has arrived
const MsCliTournamentParty* MsCliGetTournamentParty(u32 id, u32 round, u32 index);      // or null
