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

void PyCliNotifyReady();                            // the player's readiness may have changed
void PyCliNotifyAdvert();                           // the player's advertisement or requests to join have changed
void PyCliSearchOnRefusal(u32 code);

struct PyCliContext {
    static PyCliContext& Get() { return ClientContext<PyCliContext, PropPartyClient>::Get(); }

    std::map<u32, Party> parties;
    u32 ownParty = 0;
    std::vector<PartyTargetCall> targetCalls;
    std::vector<u32> invitingParties, invitedParties;
    std::map<u32, MapParty> mapParties;
    bool isListingMapParties = false;               // the server is sending all of `mapParties` again
    u32 lockCount = 0;

    bool isLeader = false;
    bool isHardMode = false;
    TPendingChange<bool> pendingHardMode{[] { NotifyWindows(UI_MSG_PARTY_MODE, PyCliGetPartyMode()); }};
    bool isEntryPending = false;
    bool isBattleEntered = false;
    bool canRedirect = false;
    bool hasObservedParties = false;
    // The request to enter a mission or battle, to cancel that, or to travel to another district.
    TPendingChange<bool> pendingRequest{[] { NotifyWindows(UI_MSG_PARTY_REQUEST, false); }};
    TPendingChange<bool> pendingReady{PyCliNotifyReady};
    struct EntryChoices { std::vector<u32> maps; std::vector<PartyEntryOption> options; };
    std::optional<EntryChoices> entryChoices;

    struct {
        std::map<u32, PartySearchRecord> listings;
        u32 ownListing = 0;
        std::set<u32> sentRequests, receivedRequests;
        TPendingChange<std::optional<PartyAdvert>> pendingAdvert{PyCliNotifyAdvert};
        std::map<u32, TPendingChange<bool>> pendingRequests;    // by listing: true to join, false to cancel the request
    } search;
};
