/*
 * Checks that a change the player asks for shows at once and is undone when the server refuses it
 * or stays silent. The setup puts the player in an outpost as leader of a party with its own
 * listing. Each row of the table then supplies a request, a getter and the messages that grant or
 * refuse it, and one loop takes every row through silence, refusal and consent.
 */
#include "Game/Client/PyCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Tests/Game/Client/ClientTest.h"

using PartyClient = ClientTest;

// Windows show each change before the server answers.
TEST_F(PartyClient, RefusedOrUnansweredChangesAreUndone) {
    constexpr u32 map = 796, party = 5, player = 1, isLeader = 1, ownListing = 8, otherListing = 9, thirdListing = 10;
    constexpr u32 hunting = 0, missions = 2, searchRefused = 72;
    const auto sendListing = [&](u32 id) {
        GetServer().Send(MSG_LISTING, id, 1, hunting, 0, 0, 1, 0, u"", u"Ida Corrin", 3, 0, 12, 1);
    };
    GetServer().Send(MSG_INSTANCE, player, map, MS_OUTPOST, 0, 0, 0);
    GetServer().Send(MSG_PARTY, party);
    GetServer().Send(MSG_PLAYER_JOINED, party, player, 1);
    GetServer().Send(MSG_OWN_PARTY, party, isLeader);
    for (u32 id : {ownListing, otherListing, thirdListing})
        sendListing(id);
    GetServer().Send(MSG_OWN_LISTING, ownListing);
    // The third listing asks to join the player's own, which gives the "declines" case a request
    // to decline.
    GetServer().Send(MSG_SEARCH_REQUEST, thirdListing, ownListing);

    const auto refuseSearch = [&] { GetServer().Send(MSG_PARTY_CANNOT_ENTER, searchRefused); };
    // The order of the rows matters, because a granted change stays in effect. Removing the
    // advertisement comes last, since the search cases before it need the player's own listing.
    const struct {
        const char* name;
        std::function<void()> request;
        std::function<u32()> getValue;
        u32 requestedValue;
        std::function<void()> grant, refuse;
    } changes[] = {
        {"ready", [] { PyCliRequestPlayerFlag2(true); }, [] { return PyCliGetPlayerFlag2(PARTY_OWN, player); }, true,
         [&] { GetServer().Send(MSG_PLAYER_READY, party, player, 1); },
         [&] { GetServer().Send(MSG_PLAYER_READY, party, player, 0); }},
        {"category", [] { PyCliSearchSetType(missions); }, [] { return PyCliSearchGetAdvert()->category; }, missions,
         [&] { GetServer().Send(MSG_LISTING_CATEGORY, ownListing, missions, 0); }, refuseSearch},
        {"asks to join", [] { PyCliSearchAccept(otherListing); }, [] { return PyCliSearchHasSent(otherListing); }, true,
         [&] { GetServer().Send(MSG_SEARCH_REQUEST, ownListing, otherListing); }, refuseSearch},
        {"declines", [] { PyCliSearchDecline(thirdListing); }, [] { return PyCliSearchHasReceived(thirdListing); },
         false, [&] { GetServer().Send(MSG_SEARCH_REQUEST_ENDED, thirdListing, ownListing); }, refuseSearch},
        {"removes the advertisement", PyCliSearchRemove, [] { return PyCliSearchGetAdvert().has_value(); }, false,
         [&] { GetServer().Send(MSG_LISTING_REMOVED, ownListing); }, refuseSearch},
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(change.name);
        const u32 previousValue = change.getValue();
        // If the value were already the requested one, the checks below could pass without any
        // change.
        EXPECT_NE(previousValue, change.requestedValue);
        change.request();
        EXPECT_EQ(change.getValue(), change.requestedValue);
        // Long enough for an unanswered request to expire.
        AdvanceTime(5100);
        EXPECT_EQ(change.getValue(), previousValue) << "there was no answer";
        change.request();
        change.refuse();
        EXPECT_EQ(change.getValue(), previousValue) << "the request was refused";
        change.request();
        change.grant();
        // Waits past the timeout again: the value must now come from the server's state and not
        // from a pending request that would expire.
        AdvanceTime(5100);
        EXPECT_EQ(change.getValue(), change.requestedValue);
    }

    PyCliSetPartyMode(true);
    EXPECT_TRUE(PyCliGetPartyMode());
    // The server refuses by sending the mode that applies, here 0, which must override the
    // requested one.
    GetServer().Send(MSG_PARTY_MODE, 0);
    EXPECT_FALSE(PyCliGetPartyMode()) << "hard mode was refused";
}
