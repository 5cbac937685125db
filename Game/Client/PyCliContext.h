#pragma once
#include "Game/Client/ClientContext.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Game/Client/PendingChange.h"

#include <optional>
#include <set>
#include <vector>

// What the party client keeps. For its own modules only.

struct Party {
    std::vector<PartyPlayer> players;
    std::vector<PartyHenchman> henchmen;
    std::vector<PartyHero> heroes;
    std::vector<u32> agents;
    u32 extraMembers = 0;
};

void PyCliTellReady();                              // the player may be ready, or no longer
void PyCliTellAdvert();                             // the own advert, and who has asked whom
void PyCliSearchOnRefusal(u32 code);

struct PyCliContext {
    static PyCliContext& Get() { return ClientContext<PyCliContext, PropPartyClient>::Get(); }

    std::map<u32, Party> parties;
    u32 ownParty = 0;
    std::vector<PartyTargetCall> calls;
    std::vector<u32> inviting, invited;
    std::map<u32, MapParty> mapParties;
    bool isListingMapParties = false;               // the server sends them anew, and hasn't come to the end
    u32 locks = 0;

    bool isLeader = false;
    bool mode = false;
    TPendingChange<bool> pendingMode{[] { NotifyWindows(UI_MSG_PARTY_MODE, PyCliGetPartyMode()); }};
    bool isEntryPending = false;
    bool isBattleEntered = false;
    bool canRedirect = false;
    bool hasObservedParties = false;
    TPendingChange<bool> asked{[] {}};              // for an entry or a battle, or to take it back
    TPendingChange<bool> ready{PyCliTellReady};
    struct Choices { std::vector<u32> maps; std::vector<PartyEntryOption> options; };
    std::optional<Choices> choices;

    struct {
        std::map<u32, PartySearchRecord> listings;
        u32 own = 0;
        std::set<u32> sent, received;
        TPendingChange<std::optional<PartyAdvert>> advert{PyCliTellAdvert};
        std::map<u32, TPendingChange<bool>> asked;              // by listing: to ask it, or that nobody asks
    } search;
};
