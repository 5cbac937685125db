#pragma once
#include "Game/Client/ClientContext.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Game/Client/PendingChange.h"

#include <optional>
#include <set>
#include <vector>

// The state of the party client, for its own modules.

struct Party {
    std::vector<PartyPlayer> players;
    std::vector<PartyHenchman> henchmen;
    std::vector<PartyHero> heroes;
    std::vector<u32> agents;
    u32 extraMembers = 0;
};

void PyCliTellReady();                              // the player's readiness may have changed
void PyCliTellAdvert();                             // the player's advertisement or requests to join have changed
void PyCliSearchOnRefusal(u32 code);

struct PyCliContext {
    static PyCliContext& Get() { return ClientContext<PyCliContext, PropPartyClient>::Get(); }

    std::map<u32, Party> parties;
    u32 ownParty = 0;
    std::vector<PartyTargetCall> calls;
    std::vector<u32> inviting, invited;
    std::map<u32, MapParty> mapParties;
    bool isListingMapParties = false;               // the server is sending them again
    u32 locks = 0;

    bool isLeader = false;
    bool mode = false;
    TPendingChange<bool> pendingMode{[] { NotifyWindows(UI_MSG_PARTY_MODE, PyCliGetPartyMode()); }};
    bool isEntryPending = false;
    bool isBattleEntered = false;
    bool canRedirect = false;
    bool hasObservedParties = false;
    TPendingChange<bool> asked{[] {}};              // to enter a mission or battle, or to cancel that
    TPendingChange<bool> ready{PyCliTellReady};
    struct Choices { std::vector<u32> maps; std::vector<PartyEntryOption> options; };
    std::optional<Choices> choices;

    struct {
        std::map<u32, PartySearchRecord> listings;
        u32 own = 0;
        std::set<u32> sent, received;
        TPendingChange<std::optional<PartyAdvert>> advert{PyCliTellAdvert};
        std::map<u32, TPendingChange<bool>> asked;              // by listing: to join, or to cancel that
    } search;
};
