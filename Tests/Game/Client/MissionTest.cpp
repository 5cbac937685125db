/*
 * Feeds server messages to the client's mission state and compares what the getters return and
 * which events are broadcast. The tests cover campaign access, the clock and timers, progress
 * bars, tournament entries, lists and cinematics, and what is cleared when the character or the
 * map changes. Several send messages out of order, twice or with an index out of range, which must
 * leave the state unchanged. The last test sends random messages and reads the state back after
 * each one.
 */
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/CiCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Client/MsCliMission.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Game/Client/ClientTest.h"
#include "Tests/Seed.h"

namespace {

using MissionClient = ClientTest;

TEST_F(MissionClient, AccountDeterminesAvailableCampaigns) {
    // The shifts need 1ull because bits 32 and 33 do not fit in a 32-bit integer.
    constexpr u64 expansion = 1ull << 17, expansionForPvp = 1ull << 32, missions = 1ull << 33;
    // Having a campaign and being able to create a character are separate: in the last case the
    // expansion alone gives 0x11 in both masks, yet neither kind of character can be created.
    const struct {
        u64 content, features;
        u32 campaigns, pvpCampaigns;
        bool canCreatePvm, canCreatePvp;
    } cases[] = {
        {0, 0, 0, 0, false, false},
        {0x09, 0, 0x03, 0x03, true, true},          // campaign 1
        {0x24, expansion, 0x19, 0x19, true, true},  // campaign 3 and the expansion
        {0x10, 0, 0, 0x05, false, true},            // campaign 2, only for PvP characters
        {0x3F, expansion | expansionForPvp | missions, 0x3F, 0x3F, true, true},
        {0, expansion, 0x11, 0x11, false, false},
    };
    for (const auto& c : cases) {
        g_account.SetAccess({c.content, c.features}, {});
        // Needed after each change of the access, so that no result kept from the previous case is
        // compared.
        MsCliInvalidateCache();
        EXPECT_EQ(MsCliGetChapterMask(), c.campaigns) << c.content;
        EXPECT_EQ(MsCliGetPvpCampaignMask(), c.pvpCampaigns) << c.content;
        EXPECT_EQ(MsCliCanCreatePvm(), c.canCreatePvm) << c.content;
        EXPECT_EQ(MsCliCanCreatePvp(), c.canCreatePvp) << c.content;
    }
    // g_account is global and outlives the fixture, so the access of the last case must not remain
    // for later tests.
    g_account = {};
}

TEST_F(MissionClient, ClockShowsElapsedTimeOrTimeUntilLimit) {
    const auto getClock = [] {
        u32 ms = 0;
        const bool isRunning = MsCliGetClockMs(&ms);
        return std::to_string(ms) + (isRunning ? "" : " stopped");
    };
    EXPECT_EQ(getClock(), "0 stopped");
    Send(MSG_CLOCK_STARTED, 5000);
    AdvanceTime(1000);
    EXPECT_EQ(getClock(), "6000");
    // With a limit the clock shows the time left: 6500 - 6000 = 500. A second later 7000 ms have
    // elapsed, and the result stays at 0 instead of wrapping around, while the clock still counts
    // as running.
    Send(MSG_CLOCK_LIMIT, 6500);
    EXPECT_EQ(getClock(), "500");
    AdvanceTime(1000);
    EXPECT_EQ(getClock(), "0");
    // The message sets the elapsed time to 2000, and the limit still applies: 6500 - 2000 = 4500.
    // The second that follows changes nothing because the clock is stopped.
    Send(MSG_CLOCK_STOPPED, 2000);
    AdvanceTime(1000);
    EXPECT_EQ(getClock(), "4500 stopped");
    Send(MSG_CLOCK_REMOVED);
    EXPECT_EQ(getClock(), "0 stopped");
}

TEST_F(MissionClient, TimersCountUpAndDown) {
    Send(MSG_TIMER_UP, 0, 100);
    Send(MSG_TIMER_DOWN, 5, 1500);
    // The index is one past the last timer. The message must be ignored, and reading that timer
    // below gives 0.
    Send(MSG_TIMER_UP, MISSION_TIMERS, 100);
    AdvanceTime(1000);
    EXPECT_EQ(MsCliGetTimer(0), 1100u);
    EXPECT_EQ(MsCliGetTimer(5), 500u);
    Send(MSG_TIMER_STOPPED, 0);
    // Timer 5 had 500 ms left, so it runs out here and must stay at 0. Timer 0 reads 0 because it
    // was stopped.
    AdvanceTime(1000);
    for (u32 timer : {0u, 5u, MISSION_TIMERS})
        EXPECT_EQ(MsCliGetTimer(timer), 0u) << timer;
}

TEST_F(MissionClient, IgnoresMessagesForUnknownProgressBars) {
    RecordEvent(UI_MSG_PROGRESS_ADDED, "added", "u");
    RecordEvent(UI_MSG_PROGRESS_CHANGED, "changed", "u");
    RecordEvent(UI_MSG_PROGRESS_REMOVED, "removed", "u");
    const auto addBar = [this](u32 index) {
        return Send(MSG_PROGRESS_BAR, index, u"\x108", u"", 0, 0.0f, 0.25f, 1, 2);
    };
    EXPECT_EQ(addBar(3), "added 3");
    // Bar 3 exists already, MISSION_PROGRESS_COUNT is out of range and bar 4 was never added. Each
    // of the four messages must cause no event, so the joined text is empty.
    EXPECT_EQ(addBar(3) + addBar(MISSION_PROGRESS_COUNT) + Send(MSG_PROGRESS_BAR_REMOVED, 4) +
                  Send(MSG_PROGRESS_BAR_VALUE, 4, 0, 0.0f, 0.5f, 1, 2),
              "");
    EXPECT_EQ(Send(MSG_PROGRESS_BAR_VALUE, 3, 0, 0.0f, 0.5f, 1, 2), "changed 3");
    MissionProgress progress;
    ASSERT_TRUE(MsCliGetProgress(3, &progress));
    EXPECT_EQ(progress.fraction, 0.5f);
    EXPECT_EQ(progress.tooltip, nullptr);
    EXPECT_EQ(Send(MSG_PROGRESS_BAR_REMOVED, 3), "removed 3");
    EXPECT_FALSE(MsCliGetProgress(3, &progress));
}

TEST_F(MissionClient, RemovingATournamentEntryKeepsTheNextRoundsEntry) {
    Send(MSG_TOURNAMENT_ENTRY, 5, 1, 0, u"");
    Send(MSG_TOURNAMENT_ENTRY, 5, 2, 0, u"");
    // The entry for round 2 has replaced that for round 1, so a removal that names round 1 comes
    // too late and must not touch it.
    Send(MSG_TOURNAMENT_ENTRY_REMOVED, 5, 1);
    EXPECT_EQ(MsCliGetTournamentEntryRound(5), 2u);
    Send(MSG_TOURNAMENT_ENTRY_REMOVED, 5, 2);
    EXPECT_EQ(MsCliGetTournamentEntryRound(5), 0u);
}

// The server only sends data that a character has. The client has to clear the previous character's data itself.
TEST_F(MissionClient, ChangingTheCharacterClearsItsData) {
    constexpr u8 guildKey[16] = {1};
    constexpr u32 skill = 100, map = 799;
    const MsCliKey first = {}, second = {1};
    // The key and not the name tells characters apart: the same key with a new name keeps
    // everything. Another key clears the character's data but keeps the unlocked skills, which
    // belong to the account.
    const struct { MsCliKey character; bool keepsCharacterData, keepsAccountData; } cases[] = {
        {first, true, true},                        // the character has been renamed
        {second, false, true},
        {first, false, false},
    };
    for (const auto& [character, keepsCharacterData, keepsAccountData] : cases) {
        // Goes back to the first character and sends its data again, since the previous case may
        // have cleared it.
        MsCliSetCharacter(first, u"First");
        Send(MSG_TOURNAMENT_ENTRY, 5, 2, 0, u"");
        Send(MSG_OWN_GUILD, 1, guildKey, GUILD_RANK_MEMBER);
        Send(MSG_MAP_COMPLETION, map, 1);
        Send(MSG_SKILL_UNLOCKED, skill, 1);
        // Once the account is cleared, the character's data must be gone even though the key that
        // follows is the same.
        if (!keepsAccountData)
            MsCliClearAccount();
        MsCliSetCharacter(character, u"Second");
        EXPECT_EQ(MsCliGetTournamentEntryRound(5) != 0, keepsCharacterData);
        EXPECT_EQ(GuCliGetOwnGuildIndex() != 0, keepsCharacterData);
        EXPECT_EQ(CharCliGetIdStateA(map) != 0, keepsCharacterData);
        EXPECT_EQ(AcctCliGetUnlockedSkills().Get(skill), keepsAccountData);
    }
}

TEST_F(MissionClient, EnteringAMapClearsThePreviousMapsState) {
    RecordEvent(UI_MSG_NOTICE, "notice", "t");
    // The text of a notice arrives in pieces, which are joined until MSG_NOTICE shows the result.
    Send(MSG_NOTICE_TEXT, u"Half ");
    Send(MSG_NOTICE_TEXT, u"a notice");
    EXPECT_EQ(Send(MSG_NOTICE), "notice Half a notice");

    Send(MSG_NOTICE_TEXT, u"Another");
    Send(MSG_CLOCK_STARTED, 5000);
    Send(MSG_PROGRESS_BAR, 0, u"\x108", u"", 0, 0.0f, 0.25f, 1, 2);
    // Arrives while a notice is half sent, the clock runs and a progress bar is shown. The
    // MSG_NOTICE after it must find no text and cause no event.
    Send(MSG_INSTANCE, 0, 799, MS_OUTPOST, 3, 0, 0);
    u32 ms;
    MissionProgress progress;
    EXPECT_EQ(Send(MSG_NOTICE), "");
    EXPECT_FALSE(MsCliGetClockMs(&ms));
    EXPECT_FALSE(MsCliGetProgress(0, &progress));
    EXPECT_EQ(MsCliGetMapId(), 799u);
    EXPECT_EQ(MsCliGetDistrictNumber(), 3u);
}

TEST_F(MissionClient, NewFeatAndMatchListsReplacePreviousOnes) {
    const auto listFeat = [this](u32 index) { Send(MSG_FEAT, 1, 0, 2, index, 100, u"Somebody", 0); };
    const auto listMatch = [this](u32 game) { Send(MSG_MATCH, game, 799, 5, 0, 0, 0, 0); };
    listFeat(0);
    listFeat(1);
    // Completes the list for the pair 1 and 2. The next one starts empty, so a second end without
    // entries leaves no feats.
    Send(MSG_FEATS_END, 1, 2);
    EXPECT_TRUE(MsCliFeatGet(1, 2, 1));
    Send(MSG_FEATS_END, 1, 2);                      // an empty list
    EXPECT_FALSE(MsCliFeatGet(1, 2, 0));

    listMatch(7);
    Send(MSG_INSTANCE, 0, 799, MS_OUTPOST, 3, 0, 0);    // the player leaves before the list is complete
    listMatch(8);
    Send(MSG_MATCHES_END);
    // Only game 8 counts. If the unfinished list had survived the change of map, game 7 would make
    // it 2.
    EXPECT_EQ(MsCliGetObservableCount(), 1u);
}

TEST_F(MissionClient, EachCinematicBeginsAndEndsOnce) {
    RecordEvent(UI_MSG_CINEMATIC_BEGAN, "began", "=");
    RecordEvent(UI_MSG_CINEMATIC_ENDED, "ended");
    RecordEvent(UI_MSG_CINEMATIC_NO_SKIP, "no skip");
    RecordEvent(UI_MSG_CINEMATIC_VOTES, "votes", "uu");
    // No cinematic has started, so there is nothing to end or to vote on.
    EXPECT_EQ(Send(MSG_CINEMATIC_ENDED) + Send(MSG_VOTES_TO_SKIP, 1, 2), "");
    EXPECT_EQ(Send(MSG_CINEMATIC_STARTED, 1), "began 0; no skip");
    Send(MSG_VOTES_SHOWN, 1);
    EXPECT_EQ(Send(MSG_VOTES_TO_SKIP, 1, 2), "votes 1 2");
    // One message ends the first part and begins the second, which the next CiCliTick then ends
    // without another message.
    EXPECT_EQ(Send(MSG_CINEMATIC_SCRIPT_END), "ended; began 1");
    CiCliTick();
    EXPECT_EQ(TakeEvents(), "ended");
}

// There is nothing to compare: the test passes if no message or getter crashes or hangs.
TEST_F(MissionClient, SurvivesEveryMessage) {
    CRandom random(TestSeed());
    constexpr u32 transfer = 422;                   // requires a network
    std::vector<MsgRecvEntry> missionMessages(MsMsgTables.receive.begin(), MsMsgTables.receive.end());
    std::erase_if(missionMessages, [](const MsgRecvEntry& entry) { return entry.format.words[0] == transfer; });
    const MsgTables missionTables{.receive = missionMessages};
    const MsgTables* const otherTables[] = {&CiMsgTables, &GdMsgTables};
    for (u32 i = 0; i < 20'000; ++i) {
        // Three of four messages are for missions. The fourth alternates between the other tables:
        // i = 0 takes CiMsgTables, i = 4 GdMsgTables, i = 8 CiMsgTables again.
        GetServer().SendRandomMessage(i % 4 ? missionTables : *otherTables[i / 4 % 2], random);
        // Reads the state after each message, because bad values may do harm only when they are
        // used.
        for (u32 key : MsCliGetTeams())
            MsCliGetTeamName(MsCliFindTeam(key, 0));
        u32 cursor = 0;
        while (const MsCliTournamentRecord* tournament = MsCliNextTournament(cursor))
            MsCliGetTournamentParty(tournament->id, tournament->currentRound, 0);
    }
}

}  // namespace
