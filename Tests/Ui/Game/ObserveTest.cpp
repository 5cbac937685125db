#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PendingChange.h"
#include "Net/Conn/MsMsg.h"
#include "Practice/World.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/Observe/AtnPages.h"
#include "Ui/Game/Observe/ObPicker.h"
#include "Ui/Game/Party/PtFrame.h"
#include "Ui/UiGame.h"

// Observing matches, the battle guide, and tournaments.

namespace {

enum : u32 { SPRING_CUP = 2697, AUTUMN_CUP = 2698 };

void ReceiveMatch(Player& player, u32 game, u32 type, u32 minutes, const char16_t* first, const char16_t* second) {
    std::u16string encodedFirst, encodedSecond;
    player.net.Do([&] {
        encodedFirst = TextEncodePlain(first);
        encodedSecond = TextEncodePlain(second);
    });
    player.Receive(MSG_MATCH, game, SERVER_MEADOW, minutes, type, type == 3 ? 4 : 0, 0, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0,
                   encodedFirst.c_str(), 2, 0, 0, 0, 0, 0, 0, 0, 0, encodedSecond.c_str());
}

// Receives a tournament on three maps, in the second of its four rounds.
void ReceiveTournament(Player& player, u32 id, u32 name) {
    constexpr u32 start = 800'000'000, playing = 2, threeNames = 88057;
    player.Receive(MSG_TOURNAMENT_CHANGED, id, 0, name, threeNames, start, start + 3600, start, 0, 4, 0, 2, 2, 0, 900,
                   1400, 0, 0, 0, 5, 0, 0, 0, playing);
}

}  // namespace

TEST(ObPicker, PrefersNewMatchesAndNeverRepeatsImmediately) {
    ObPicker picker;
    EXPECT_EQ(picker.Pick({}), 0u);
    picker.SetOffered({1, 2, 3, 4});
    EXPECT_EQ(picker.Pick({1, 2, 3, 4}), 0u);
    std::set<u32> picked;
    u32 previous = 0;
    for (u32 i = 0; i < 3; ++i) {
        previous = picker.Pick({4});
        picked.insert(previous);
        picker.SetOffered({1, 2, 3, 4});
    }
    EXPECT_EQ(picked, (std::set<u32>{1, 2, 3}));
    for (u32 i = 0; i < 50; ++i) {
        const u32 next = picker.Pick({4});
        EXPECT_TRUE(picked.contains(next));
        EXPECT_NE(next, previous);
        previous = next;
    }
    picker.SetOffered({previous});
    EXPECT_EQ(picker.Pick({}), 0u);
}

TEST(Observe, RequestsMatchesEvery15Seconds) {
    constexpr u32 frameMs = 16;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_OBSERVE);
    player.AdvanceTime(50'000, frameMs);
    EXPECT_EQ(player.CountSent(MsMsgSendListObservable.MsgCode), 4u);
}

TEST(Observe, ListsMatchesAndRequestsSelectedOne) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_OBSERVE);
    EXPECT_TRUE(player.WaitForText("Nobody is playing"));
    ReceiveMatch(player, 11, 2, 12, u"Otters", u"Herons");
    ReceiveMatch(player, 12, 2, 5, u"Larks", u"Moles");
    ReceiveMatch(player, 13, 3, 7, u"Foxes", u"Hares");
    player.Receive(MSG_MATCHES_END);
    EXPECT_TRUE(player.WaitForText("\"Larks\"")) << "the card shows the newest match of the first group";
    player.SaveScreenshot("Observe");
    player.net.Do([] { GmViewCloseWindow(GM_WINDOW_OBSERVE); });
    player.OpenWindow(GM_WINDOW_OBSERVE);
    player.net.Window().Run();
    EXPECT_FALSE(IsDrawn("Nobody is playing")) << "a recent list isn't requested again";

    ReceiveMatch(player, 13, 3, 8, u"Foxes", u"Hares");
    ReceiveMatch(player, 14, 2, 1, u"Wrens", u"Voles");
    player.Receive(MSG_MATCHES_END);
    EXPECT_TRUE(player.WaitForText("\"Wrens\""));
    EXPECT_FALSE(IsDrawn("Otters"));

    player.Click("Foxes against Hares");
    const auto observe = [&] {
        for (u32 i = 0; i < 2; ++i)
            player.Click("\"Observe\"");
        return player.TakeSent(REQUEST_OBSERVE_MATCH);
    };
    EXPECT_EQ(observe(), "13");
    player.Receive(MSG_REDIRECT_FAILED, 0);
    EXPECT_EQ(observe(), "13");
    player.AdvanceTime(10'000);                     // until the request times out
    player.Click("Wrens against Voles");
    EXPECT_EQ(observe(), "14");
}

TEST(Observe, AutomaticChoiceSkipsCollapsedGroups) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.OpenWindow(GM_WINDOW_OBSERVE);
    ReceiveMatch(player, 21, 2, 1, u"Otters", u"Herons");
    ReceiveMatch(player, 22, 1, 1, u"Larks", u"Moles");
    player.Receive(MSG_MATCHES_END);
    player.Click("The Champions' Ring");
    player.net.Do([] { EXPECT_TRUE(PrGetFlag(PrFlagMatchGroup4Closed)); });
    player.AdvanceTime(17'000);
    EXPECT_EQ(player.CountSent(REQUEST_OBSERVE_MATCH), 0u) << "the player still chooses";
    player.Click("Choose matches for me");
    EXPECT_TRUE(player.WaitForText("Next match in 00:1"));
    player.AdvanceTime(17'000);
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_OBSERVE_MATCH, "22")) << player.net.Log();
}

TEST(BattleGuide, ListsBattlesAndAsksBeforeTournamentMatch) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    ReceiveTournament(player, 7, SPRING_CUP);
    player.Receive(MSG_BATTLE, 1, 4, u"<a=1>Otters", 1200, 0, 0);
    player.Receive(MSG_BATTLE, 2, 3, u"", 0, 0, 0);
    player.Receive(MSG_BATTLE, 3, 7, u"", 0, 0, 7);
    player.Receive(MSG_BATTLE, 4, 6, u"", 0, 0, 99);    // its tournament hasn't been received yet
    player.Receive(MSG_BATTLE, 5, 200, u"", 0, 0, 0);
    player.Receive(MSG_BATTLE, 6, 0, u"", 0, 0, 0);
    player.Receive(MSG_PARTY_LEADERSHIP, 1);
    player.Receive(MSG_BATTLE_ENTERED, 0);
    player.OpenWindow(GM_WINDOW_PARTY_BATTLE);
    EXPECT_TRUE(player.WaitForText("<a=1>Otters"));
    ReceiveTournament(player, 99, AUTUMN_CUP);
    EXPECT_TRUE(player.WaitForText("The Autumn Cup"));

    player.Click("The Spring Cup");
    player.Click("\"Play\"");
    EXPECT_TRUE(player.WaitForText("Is your team ready"));
    player.Receive(MSG_BATTLES_BEGIN);              // the same battles are sent again
    player.Receive(MSG_BATTLE, 1, 4, u"<a=1>Otters", 1200, 0, 0);
    player.Receive(MSG_BATTLE, 2, 3, u"", 0, 0, 0);
    player.Receive(MSG_BATTLE, 3, 7, u"", 0, 0, 7);
    player.Receive(MSG_BATTLES_END);
    player.net.Window().Run();
    EXPECT_TRUE(IsDrawn("Is your team ready"));
    player.Receive(MSG_BATTLE_REMOVED, 3);
    player.net.Window().Run();
    EXPECT_FALSE(IsDrawn("Is your team ready"));

    player.Click("Challenge a team");
    player.Click("\"Challenge\"");
    ASSERT_TRUE(player.FindFrame(GM_WINDOW_PARTY_BATTLE)) << "no opponent is named yet";
    player.net.Do([] {
        constexpr u32 opponentName = 4;
        FrameSetFocus(FrameGetChild(GmViewGetWindow(GM_WINDOW_PARTY_BATTLE), opponentName));
    });
    player.Type(u"Bo");
    player.SaveScreenshot("BattleGuide");
    player.PressKey(EvtKeyEnter);
    EXPECT_FALSE(player.FindFrame(GM_WINDOW_PARTY_BATTLE));
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_JOIN_BATTLE, "2, \"Bo\"")) << player.net.Log();

    player.OpenWindow(GM_WINDOW_PARTY_BATTLE);
    EXPECT_TRUE(player.WaitForText("\"Bo\"")) << "the window remembers the type of battle and the name";
}

TEST(BattleGuide, FailedAttemptToJoinBattleIsNotResumedLater) {
    constexpr u32 party = 1, key = 77;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { NotifyWindows(UI_MSG_TRAVEL_GUILD_HALL, GuCliGetOwnHallLocation()); });
    ASSERT_TRUE(player.WaitUntil([] { return MsCliGetMapId() == SERVER_HALL && GmViewGetFrame(); }));
    player.Receive(MSG_BATTLE, party, 4, u"Otters", 1200, key, 0);
    const auto sendsJoinRequest = [&] {
        player.Receive(MSG_BATTLE_ENTERED, 0);
        return player.CountSent(REQUEST_JOIN_BATTLE) != 0;
    };
    player.Receive(MSG_PARTY_LEADERSHIP, 0);
    player.net.Do([=] { NotifyWindows(UI_MSG_PARTY_JOIN_BATTLE, key); });
    player.Receive(MSG_PARTY_LEADERSHIP, 1);
    EXPECT_FALSE(sendsJoinRequest()) << "the player wasn't the leader when choosing the battle";
    player.Receive(MSG_BATTLE_LEFT);
    player.net.Do([=] { NotifyWindows(UI_MSG_PARTY_JOIN_BATTLE, key); });
    player.AdvanceTime(u32(ANSWER_TIMEOUT_SECONDS) * 1000 + 1000, 1000);
    player.Click("\"Challenge a guild\"");
    EXPECT_FALSE(sendsJoinRequest());
}

TEST(Tournaments, OnlyMutualOpponentsArePaired) {
    const auto party = [](u32 opponent, bool isActive = true, u32 status = 0) {
        return MsCliTournamentParty{.opponent = opponent, .isActive = isActive, .status = status};
    };
    const MsCliTournamentParties parties = {
        party(0), party(3), party(99), party(1, false), party(1), party(6), party(5), party(8, true, 5),
        party(7, true, 5), party(TOURNAMENT_NO_OPPONENT, false),
    };
    using enum AtnListEntry::Kind;
    EXPECT_EQ(AtnPlaceParties(parties, true, true),
              (std::vector<AtnListEntry>{{1, FIRST_OF_PAIR}, {3, SECOND_OF_PAIR}, {5, FIRST_OF_PAIR, true},
                                         {6, SECOND_OF_PAIR, true}, {0}, {2}, {4}, {7}, {8}}));
    EXPECT_EQ(AtnPlaceParties(parties, true, false),
              (std::vector<AtnListEntry>{{0}, {1}, {2}, {4}, {5}, {6}, {7}, {8}}));
    EXPECT_EQ(AtnPlaceParties(parties, false, false).size(), parties.size());
}

TEST(Tournaments, OpensAtPlayersRoundAndClosesWhenTournamentIsRemoved) {
    constexpr u32 id = 4'000'000'000;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { PrSetInt(PrIntAutoTournPartySort, 0); });
    ReceiveTournament(player, 7, SPRING_CUP);
    ReceiveTournament(player, id, AUTUMN_CUP);
    player.Receive(MSG_TOURNAMENT_ENTRY, id, 2, 0, u"Otters");
    player.OpenWindow(GM_WINDOW_TOURNAMENTS);
    player.Click("You are taking part");
    EXPECT_TRUE(player.WaitForText("The Threshing Floor, The Sheepfold and The Goose Green"));
    EXPECT_TRUE(IsDrawn("Entry: 5 tokens"));
    player.SaveScreenshot("Tournaments");
    player.Click("\"Standings\"");
    EXPECT_TRUE(player.WaitForText("Round 2 (yours)"));
    EXPECT_TRUE(player.WaitForText("Loading the results"));

    const char16_t* names[] = {u"Otters", u"Herons", u"Larks", u"Moles", u"Wrens"};
    for (u32 i = 0; i < std::size(names); ++i)
        player.Receive(MSG_TOURNAMENT_PARTY, i, names[i], i ? u"" : u"OTT", i ^ 1, 2, i, 0, 1, i ? 7 : 1234, 6, 1, 1, 0,
                       0, 500, 3, 10 * i, 1, 0, 3 + i % 2);
    player.Receive(MSG_TOURNAMENT_ROUND, id, 2, 1);
    for (const char* text : {"Otters [OTT]", "Herons (10)", "6.007", "6.123", "3 - 1 - 0", "After the first rounds"})
        EXPECT_TRUE(player.WaitForText(text)) << text;
    player.SaveScreenshot("TournamentParties");
    player.Receive(MSG_TOURNAMENT_ROUNDS_OUTDATED, id);
    player.Click("After the first rounds");
    EXPECT_TRUE(player.WaitForText("Loading the results"));

    player.Receive(MSG_TOURNAMENT_REMOVED, id);
    EXPECT_TRUE(player.WaitForText("Choose a tournament"));
    EXPECT_FALSE(IsDrawn("The Autumn Cup"));
    player.Click("\"Standings\"");                  // of the remaining tournament, which is selected now
    EXPECT_TRUE(player.net.WaitUntil([] { return !IsDrawn("Choose a tournament"); }));
}

TEST(Tournaments, KeepsSelectedRoundAndScrollPosition) {
    constexpr u32 partyCount = 60, list = 6;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    ReceiveTournament(player, 7, SPRING_CUP);
    player.OpenWindow(GM_WINDOW_TOURNAMENTS);
    player.Click("\"Standings\"");
    player.Click("\"Round 1\"");
    player.Click("\"Round 2\"");
    player.Click("\"Back\"");
    player.Click("\"Standings\"");
    EXPECT_TRUE(player.WaitForText("\"Round 2\""));
    player.Receive(MSG_TOURNAMENT_ENTRY, 7, 2, 0, u"Otters");
    EXPECT_TRUE(player.WaitForText("Round 2 (yours)"));

    const auto receiveParties = [&](u32 points) {
        for (u32 i = 0; i < partyCount; ++i)
            player.Receive(MSG_TOURNAMENT_PARTY, i, u"Otters", u"", ~0u, 2, i, 0, 1, 7, 6, 1, 1, 0, 0, 500, 3, points,
                           1, 0, 3);
        player.Receive(MSG_TOURNAMENT_ROUND, 7, 2, points);
        player.net.AdvanceTime(100);
        player.net.AdvanceTime(100);
    };
    const auto getScrollPosition = [&] {
        const HFrame view = player.FindFrame(GM_WINDOW_TOURNAMENTS, {0, list});
        return player.Query([=] { return CtlViewGetVertScroll(view).position; });
    };
    receiveParties(1);
    const Vec2 row = player.FindText("Otters") + Vec2{0, 32};     // above the last row, which may be cut off
    player.net.Window().Move(row.x, row.y);
    player.net.Window().Wheel(-1200);
    player.net.Window().Run();
    const s32 before = getScrollPosition();
    EXPECT_GT(before, 50);
    receiveParties(2);
    EXPECT_EQ(getScrollPosition(), before);
}

TEST(Observe, ShowsVisibleTeamsSideBySide) {
    Player player;
    player.EnterWorld();
    player.RunOnServer([](ServerLink& link) {
        link.CancelScheduled();
        link.Send(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 1, 0, true);
        link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    });
    ASSERT_TRUE(player.WaitForText("Guided camera"));
    player.Receive(MSG_TEAMS, 2, 5, 50, 6, 60);
    for (u32 team : {5, 6}) {
        player.Receive(MSG_TEAM_PARTY, team, 0, team - 4, 0, 0, team == 5 ? u"Otters" : u"Herons");
        player.Receive(MSG_PARTY, team);
        player.Receive(MSG_HENCHMAN_JOINED, team, team == 5 ? SERVER_WARDEN : SERVER_FOE, ServerEncoded(834).c_str(), 1,
                       20);
        for (u32 missingAgent = 500; missingAgent < 507; ++missingAgent)
            player.Receive(MSG_HENCHMAN_JOINED, team, missingAgent, ServerEncoded(834).c_str(), 1, 20);
    }
    player.Receive(MSG_PARTIES_END);
    const auto receiveVisibleTeams = [&](std::vector<u32> keys) {
        const IdListMsg inView = {keys};
        player.net.Do([&] { NotifyWindows(UI_MSG_OBSERVED_TEAMS, inView); });
        player.net.Window().Run();
    };
    player.net.Window().Move(500, 500);
    receiveVisibleTeams({60, 99, 50});
    EXPECT_TRUE(player.WaitForText("Otters"));
    EXPECT_TRUE(player.WaitForText("Herons"));
    player.SaveScreenshot("Observing");
    player.net.Do([] {
        const HFrame panel = FrameGetChild(FrameGetChild(GmViewGetFrame(), GM_CHILD_OBSERVED_PARTIES), 0);
        const FrameSize size = FrameGetGeometry(panel).size;
        EXPECT_EQ(size.height, FrameGetDesiredSize(panel, {size.width, 0}).height) << "all eight members fit";
    });
    receiveVisibleTeams({50});
    EXPECT_FALSE(IsDrawn("Herons"));

    player.OpenWindow(GM_WINDOW_MISSION_MAP);
    player.AdvanceTime(2000);
    const Vec2 playerMarker = player.FindText("@50465"), foeMarker = playerMarker + Vec2{4, 4};
    player.net.Window().Click(foeMarker.x, foeMarker.y);
    player.net.Window().Run();
    player.net.Do([] { EXPECT_EQ(AgentViewGetSelection(), SERVER_FOE); });

    player.Click("Guided camera");
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_GUIDED_CAMERA));

    player.PressKey(EvtKeyEnter);
    player.Type(u"Well played");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForLog("%Well played")) << "nobody is near the player";
    player.net.Do([] { EXPECT_EQ(PrGetInt(PrIntChatTab), 0) << "the selected chat tab stays the same"; });
}
