#include "Engine/Frame/Evt.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/PyCli.h"
#include "Net/Conn/GcEvent.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Game/Client/ClientTest.h"
#include "Tests/Seed.h"

namespace {

using SocialClient = ClientTest;
constexpr u8 OWN_KEY[16] = {1}, OTHER_KEY[16] = {2};

void AddGuild(TestGameServer& server, u32 guild, const u8* key, u32 level, u32 faction, u32 points) {
    server.Send(MSG_GUILD, guild, key, u"Name", u"Tag", level, 0, 1, 2, 3, 4, 5, 6, 0, faction, points, 0, 0, 0, 0);
}

template <typename Data>
void PostEvent(GcEvent<Data> event, const Data& record) {
    EvtPost(EvtGetContext(), 0, event, &record, sizeof record);
}

}  // namespace

TEST_F(SocialClient, EventsUseZeroForThePlayersParty) {
    RecordEvent(UI_MSG_PARTY_PLAYER_ADDED, "player", "uu");
    RecordEvent(UI_MSG_PARTY_HENCHMAN_ADDED, "henchman", "uu");
    RecordEvent(UI_MSG_PARTY_INVITED_BY, "invited by", "u");
    GetServer().Send(MSG_PARTY, 5);
    GetServer().Send(MSG_PARTY, 6);
    GetServer().Send(MSG_OWN_PARTY, 5, 1);
    EXPECT_EQ(Send(MSG_PLAYER_JOINED, 5, 11, 1), "player 0 11");
    EXPECT_EQ(Send(MSG_PLAYER_JOINED, 6, 12, 1), "player 6 12");
    EXPECT_EQ(Send(MSG_HENCHMAN_JOINED, 5, 30, u"\x101", 1, 8), "henchman 0 30");
    EXPECT_EQ(Send(MSG_PLAYER_JOINED, 9, 13, 1), "") << "there is no party 9";
    EXPECT_TRUE(PyCliHasMember(30, 0));
    EXPECT_FALSE(PyCliHasMember(0, 12));

    PyCliReset();
    EXPECT_EQ(PyCliGetOwnPartyId(), 0u);
    EXPECT_TRUE(PyCliGetPlayers(6).empty());
}

TEST_F(SocialClient, NewFriendsKeepTheirCharacterName) {
    FriendListStart();
    FriendAdd(u"Hob", u"", FRIEND_PARTY_MET);
    FriendSetType(FriendFindByName(u"Hob")->id, FRIEND_FRIEND);
    EXPECT_TRUE(FriendFindByName(u"Hob")) << "the server hasn't confirmed the change yet";
    PostEvent(GcEventFriend, GcFriendResult{0, FRIEND_FRIEND, u"Maud", u"Maud Ferrow"});
    PostEvent(GcEventFriendStatus, GcFriendNotice{u"Maud", 7, FRIEND_FRIEND, FRIEND_ONLINE, 0});
    AdvanceTime(100);
    const FriendRecord* maud = FriendFindById(7);
    ASSERT_TRUE(maud);
    EXPECT_EQ(std::u16string(maud->characterName), u"Maud Ferrow");
    EXPECT_EQ(FriendCount(FRIEND_FRIEND), 1u);
    FriendListStop();
}

TEST_F(SocialClient, ListsFriendsOnUnknownMaps) {
    FriendListStart();
    constexpr u32 newMap = 1'000;
    PostEvent(GcEventFriendStatus, GcFriendNotice{u"Maud", 7, FRIEND_FRIEND, FRIEND_ONLINE, newMap});
    AdvanceTime(100);
    const FriendRecord* maud = FriendFindById(7);
    ASSERT_TRUE(maud);
    EXPECT_EQ(maud->map, 0u);
    FriendListStop();
}

// After the next login, the server may use the same id for somebody else.
TEST_F(SocialClient, IgnoredPlayersStayIgnoredAfterNextLogin) {
    FriendListStart();
    PostEvent(GcEventFriendStatus, GcFriendNotice{u"Ida", 7, FRIEND_IGNORED, FRIEND_OFFLINE, 0});
    PostEvent(GcEventLoginChanged, 0u);
    PostEvent(GcEventFriendStatus, GcFriendNotice{u"Maud", 7, FRIEND_FRIEND, FRIEND_ONLINE, 0});
    AdvanceTime(100);
    EXPECT_TRUE(FriendIsIgnored(u"Ida"));
    EXPECT_FALSE(FriendIsIgnored(u"Maud"));
    FriendListStop();
}

TEST_F(SocialClient, GuildMemberChangesCauseOneEvent) {
    RecordEvent(UI_MSG_GUILD_MEMBER_CHANGED, "changed");
    AddGuild(GetServer(), 3, OWN_KEY, 0, 0, 0);
    GetServer().Send(MSG_OWN_GUILD, 3, OWN_KEY, GUILD_RANK_MEMBER);
    GetServer().Send(MSG_GUILD_MEMBER, u"Maud Ferrow", u"", u"", u"", 10, 0, 0, 0, GUILD_RANK_GUEST);
    EXPECT_EQ(GuCliCountFullMembers(), 0u);
    EXPECT_EQ(Send(MSG_GUILD_MEMBER_CHANGE_BEGIN, u"Maud Ferrow"), "");
    EXPECT_EQ(Send(MSG_GUILD_MEMBER_RANK, GUILD_RANK_OFFICER), "");
    EXPECT_EQ(Send(MSG_GUILD_MEMBER_CHANGE_END, u"Maud Ferrow"), "changed");
    EXPECT_EQ(GuCliCountFullMembers(), 1u);

    for (u32 status : {FRIEND_ONLINE, FRIEND_OFFLINE}) {
        GetServer().Send(MSG_GUILD_MEMBER_CHANGE_BEGIN, u"Maud Ferrow");
        GetServer().Send(MSG_GUILD_MEMBER_ONLINE, 0, status);
        GetServer().Send(MSG_GUILD_MEMBER_CHANGE_END, u"Maud Ferrow");
    }
    u32 cursor = 0;
    EXPECT_NE(GuCliNextMember(cursor)->minutesOffline, 0u) << "0 means that the time is unknown";
}

TEST_F(SocialClient, InvalidGuildRequestsAreRejectedLocally) {
    RecordEvent(UI_MSG_GUILD_RESULT, "result", "uu");
    GetServer().Send(MSG_OWN_GUILD, 3, OWN_KEY, GUILD_RANK_OFFICER);
    GuCliRequestDemote(u"Maud Ferrow", 7);
    GuCliRequestAcceptInvite(0, 8);
    EXPECT_EQ(TakeEvents(), "result 7 25; result 8 17");    // GUILD_RANK_TOO_LOW, GUILD_NO_INVITATION
}

TEST_F(SocialClient, AddsUpFactionPointsOfGuildsOnAllianceLeadersSide) {
    constexpr u8 thirdKey[16] = {3};
    AddGuild(GetServer(), 1, OWN_KEY, GUILD_LEVEL_TABARD - 1, 1, 100);
    AddGuild(GetServer(), 2, OTHER_KEY, GUILD_LEVEL_TABARD, 1, 20);
    AddGuild(GetServer(), 3, thirdKey, 0, 0, 3);
    GetServer().Send(MSG_OWN_GUILD, 1, OWN_KEY, GUILD_RANK_LEADER);
    GetServer().Send(MSG_ALLIED_GUILD, 1, OWN_KEY, GUILD_ALLY_MEMBER, 0);
    GetServer().Send(MSG_ALLIED_GUILD, 2, OTHER_KEY, GUILD_ALLY_LEADING, 0);
    GetServer().Send(MSG_ALLIED_GUILD, 3, thirdKey, GUILD_ALLY_MEMBER, 0);
    EXPECT_EQ(GuCliGetAllianceFaction().amount, 120u);
    EXPECT_FALSE(GuCliIsAllianceLeader());
    EXPECT_EQ(GuCliGetGuildTabard(0), nullptr);
    EXPECT_EQ(GuCliGetGuildTabard(2)->symbol, 6u);
}

TEST_F(SocialClient, ChatFiltersHideOnlyTheirChannel) {
    constexpr u32 channels[] = {CHAT_ALL, CHAT_GUILD, CHAT_TEAM, CHAT_TRADE, CHAT_ALLIANCE, CHAT_EMOTE};
    for (const u32 hidden : channels) {
        ChatLogSetHidden(hidden, true);
        for (const u32 channel : channels)
            EXPECT_EQ(ChatLogIsHidden(channel), channel == hidden) << channel << " and " << hidden;
        ChatLogSetHidden(hidden, false);
    }
}

TEST_F(SocialClient, ChatLogKeepsTheLastLines) {
    ChatLogStart();
    ChatLogAddLine(CHAT_TRADE, u"\x101");
    for (u32 i = 0; i < CHAT_LOG_LINES; ++i)
        ChatLogAddLine(CHAT_ALL, u"\x101");
    u32 cursor = 0, count = 0;
    for (; const ChatLogLine* line = ChatLogNext(cursor); ++count)
        EXPECT_EQ(line->channel, CHAT_ALL) << "line " << count;
    EXPECT_EQ(count, CHAT_LOG_LINES);
    ChatLogClose();
}

TEST_F(SocialClient, SurvivesEveryMessage) {
    CRandom random(TestSeed());
    const MsgTables* tables[] = {&PyMsgTables, &GuMsgTables, &CommMsgTables};
    for (u32 i = 0; i < 30'000; ++i)
        GetServer().SendRandomMessage(*tables[i % std::size(tables)], random);
}
