#include "Engine/Agent/AgApi.h"
#include "Base/Platform/Pr.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCli.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Practice/FigureFiles.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Game/GameWire.h"
#include "Tests/Seed.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiApi.h"
#include "Ui/UiGame.h"

namespace {

constexpr u8 OTHER_KEY[16] = {2};

class SocialWindows : public testing::Test {
protected:
    void Open(u32 window) {
        player.net.Do([=] { GmViewOpenWindow(window); });
    }
    void OpenChat() {
        player.net.Do([] {
            for (u32 message : {GM_CHAT_COLLAPSE, GM_CHAT_OPEN_FULL})
                FrameSendMessage(FrameGetChild(GmViewGetFrame(), GM_CHILD_CHAT), message);
        });
        player.net.Window().Run();
    }
    void Says(std::u16string_view line) {
        player.Presses(EvtKeyEnter);
        player.Types(line);
        player.Presses(EvtKeyEnter);
    }
    // Another player comes, as a party of his own that has his number.
    void Arrives(u32 number, const char16_t* name) {
        player.AtGameServer([&](ServerLink& link) {
            const u32 agent = 100 + number;
            u32 appearance;
            std::memcpy(&appearance, link.world.player.data + 8, sizeof appearance);
            link.Send(MSG_PLAYER_NAME, number, name);
            link.Send(MSG_PLAYER, number, agent, appearance, 0, 0, 0, name);
            ServerAddAgent(link, agent, AG_CHARACTER, CHAR_DEFINITION_PLAYER + number, {-200, f32(agent)},
                           SERVER_OWN_GROUP);
            link.Send(MSG_PARTY, number);
            link.Send(MSG_PLAYER_JOINS, number, number, 1);
        });
    }
    void Follow() { player.AtGameServer(SendFollowers); }
    bool Loses(const std::string& text) {
        return player.net.Until([&] { return !Draws(text); });
    }

    Player player;
};

}  // namespace

TEST_F(SocialWindows, ChatGoesToItsChannelAndIsNeverMarkup) {
    player.EntersWorld();
    Says(u"<c=#FF0000>Hello</c> [there]");
    EXPECT_TRUE(player.HasSent("!<c=#FF0000>Hello"));
    EXPECT_TRUE(player.Sees("<c=#FF0000>Hello</c>")) << Drawn();
    Says(u"@Evening, all");
    EXPECT_TRUE(player.Sees("Evening, all"));

    player.Presses(EvtKeyEnter);
    player.Clicks("\"Party\"");
    player.Types(u"Follow me");
    player.Picture("Chat");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("#Follow me"));
}

TEST_F(SocialWindows, ANarrowChatBreaksNoWord) {
    player.EntersWorld();
    OpenChat();
    player.net.Do([] {
        const HFrame chat = GmViewChildFrame(GM_CHILD_CHAT);
        FrameSetRect(chat, FrameGetGeometry(chat).position, {215, 250});
    });
    for (const char* name : {"\"Nearby\"", "\"Trade\"", "\"Emotes\""})
        EXPECT_TRUE(player.Sees(name)) << Drawn();
}

TEST_F(SocialWindows, ChatCutsNoLineInHalf) {
    player.EntersWorld();
    OpenChat();
    for (u32 i = 0; i < 30; ++i) {
        player.Hears(MSG_TEXT, ServerLiteral(u"A line").c_str());
        player.Hears(MSG_TEXT_TO_CHAT, 0, u32(CHAT_NOTICE));
    }
    constexpr u32 log = 4, view = 0;
    for (s32 textSize : {0, 1, 2}) {
        player.net.Do([=] { FrameSetTextSize(textSize); });
        player.net.Pass(100);
        f32 edge = 0;
        player.net.Do([&] {
            const HFrame lines = FrameGetChild(FrameGetChild(GmViewChildFrame(GM_CHILD_CHAT), log), view);
            edge = FrameMapPoint(lines, {0, FrameGetGeometry(lines).size.height}, 0).y;
        });
        for (const std::string& line : DrawnLines()) {
            f32 bottom = 0, top = 0;
            if (line.find("\"A line\"") != line.npos && std::sscanf(line.c_str(), "%*f %f %*f %f", &bottom, &top) == 2)
                EXPECT_TRUE(top <= edge + 1 || bottom >= edge) << line << " at " << edge << ", size " << textSize;
        }
    }
}

TEST_F(SocialWindows, AHirelingJoinsAndIsDismissed) {
    player.EntersWorld(SERVER_TOWN);
    player.Clicks("\"Search\"");
    player.Clicks("\"Hirelings\"");
    player.Clicks("\"Hire\"");
    EXPECT_TRUE(player.Sees("Party (2/"));
    player.Picture("Hirelings");
    player.Clicks("\"Dismiss\"");
    EXPECT_TRUE(player.Sees("Party (1/"));
}

TEST_F(SocialWindows, WhoStaysAllTheSameCanBeDismissedAgain) {
    player.EntersWorld(SERVER_TOWN);
    Arrives(2, u"Tam Birchley");
    player.Hears(MSG_PLAYER_JOINS, SERVER_PARTY, 2, 1);
    for (u32 i = 0; i < 2; ++i) {
        player.Clicks("Tam Birchley\"");
        player.Clicks("\"Dismiss\"");
        EXPECT_TRUE(player.HasSent("< 175 ")) << Drawn();
        player.net.Forget();
    }
}

TEST_F(SocialWindows, AnEarlySecondClickIsNoFault) {
    player.EntersWorld(SERVER_TOWN);
    player.net.Do([] {
        PyCliPartyBattleEnter();
        PyCliPartyBattleEnter();
    });
    player.Hears(MSG_LEADER_PARTY, 0);
    player.net.Window().Run();
    EXPECT_FALSE(Draws("went wrong")) << Drawn();
    player.Hears(MSG_PARTY_CANNOT_ENTER, 99);
    EXPECT_TRUE(player.Sees("went wrong"));
    player.net.Do(PyCliPartyBattleEnter);
    EXPECT_TRUE(player.Sees("Only the party's leader"));
}

TEST_F(SocialWindows, WhatIsSaidDuringAJourneyCanBeReadAfterwards) {
    const UiLocation meadow = {SERVER_MEADOW};
    player.EntersWorld(SERVER_TOWN);
    player.net.Do([&] { FrameBroadcastMessage(UI_MSG_TRAVEL_MAP, &meadow); });
    ASSERT_TRUE(player.Until([] { return !GmViewGetFrame(); }));
    player.net.Do([] { CommCliPostText(CHAT_NOTICE, TextEncodePlain(u"Wait for me!")); });
    EXPECT_TRUE(player.Sees("Wait for me!"));
}

TEST_F(SocialWindows, HisCompanyAndItsModeComeAlongOnJourneys) {
    player.EntersWorld(SERVER_TOWN);
    player.Clicks("\"Search\"");
    player.Clicks("\"Hirelings\"");
    player.Clicks("\"Hire\"");
    EXPECT_TRUE(player.Sees("Party (2/"));
    player.Clicks("\"Parties\"");
    player.Clicks("\"Advertise\"");
    EXPECT_TRUE(player.Sees("Sorrel Finch asks to join"));
    player.Clicks("\"Sorrel Finch, 12 Healer\"");
    player.Clicks("\"Accept\"");
    EXPECT_TRUE(player.Sees("Party (3/"));
    player.net.Do([] {
        PyCliSetPartyMode(true);
        GuCliRequestInviteMember(u"Ida Corrin", 1);
    });
    EXPECT_TRUE(player.Until([] { return ItCliGetGoldCharacter() == 1150; })) << "the window says that it costs 100";
    player.Travels(SERVER_MEADOW);
    EXPECT_TRUE(player.Until([] {
        u32 cursor = 0;
        while (const GuildMember* member = GuCliNextMember(cursor))
            if (!StrCompareNW(member->name, u"Ida Corrin"))
                return member->rank == GUILD_RANK_INVITED;
        return false;
    }));
    EXPECT_TRUE(player.Sees("\"Sorrel Finch\""));
    player.net.Do([] { FrameBroadcastMessage(UI_MSG_TRADE_WANTED, 120u); });
    EXPECT_TRUE(player.Sees("Sorrel Finch has nothing to trade"));
    EXPECT_TRUE(player.Sees("\"Odo Brackle\""));
    EXPECT_TRUE(player.Until([] { return AgExists(SERVER_HIRELING) && PyCliGetPartyMode(); }));
    player.Picture("Company");
}

TEST_F(SocialWindows, InvitationsAndListingsAreAnswered) {
    player.EntersWorld(SERVER_TOWN);
    constexpr u32 hardMode = 1;
    Arrives(2, u"Tam Birchley");
    player.Hears(MSG_INVITED_BY_PARTY, 2);
    player.Hears(MSG_LISTING, 7, 1, 2, hardMode, 0, 3, 1, u"A <b>wolf", u"Ida Corrin", 3, 0, 12, 1);
    player.Hears(MSG_LISTING, 8, 2, 0, 0, 0, 1, 0, u"", u"Hob Tanner", 2, 5, 20, 2);
    Open(GM_WINDOW_PARTY_SEARCH);
    EXPECT_TRUE(player.Sees("A <b>wolf"));
    EXPECT_TRUE(player.Sees("(hard)")) << Drawn();
    EXPECT_FALSE(Draws("<c=#")) << Drawn();
    player.Picture("PartySearch");
    const Vec2 row = player.Finds("A <b>wolf");
    player.net.Window().Move(row.x, row.y);
    EXPECT_TRUE(player.Sees("3 of 4, with 1 hero\""));
    player.Clicks("\"Accept\"");
    EXPECT_TRUE(player.HasSent("< 162 "));
}

TEST_F(SocialWindows, AnAdvertisementFindsCompany) {
    player.EntersWorld(SERVER_TOWN);
    player.Clicks("\"Search\"");
    player.Clicks("\"Advertise\"");
    EXPECT_TRUE(player.Sees("Sorrel Finch asks to join"));
    player.Clicks("\"Sorrel Finch, 12 Healer\"");
    player.Clicks("\"Accept\"");
    EXPECT_TRUE(player.Sees("Party (2/"));
}

TEST_F(SocialWindows, WhoIsNamedIsInvitedAndWhoInvitesIsNamed) {
    player.EntersWorld(SERVER_TOWN);
    const Vec2 nameBox = player.Finds("\"Dismiss\"") + Vec2{20, 30};
    player.net.Window().Click(nameBox.x, nameBox.y);
    player.Types(u"Ida Corrin");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("Ida Corrin")) << Drawn();
    EXPECT_TRUE(Loses("\"Ida Corrin\""));

    // A party of two who are elsewhere.
    player.AtGameServer([](ServerLink& link) {
        link.Send(MSG_PARTY, 9);
        for (const auto& [number, name] : {std::pair{8u, u"Ida Corrin"}, {9u, u"Hob Tanner"}}) {
            link.Send(MSG_PLAYER_NAME, number, name);
            link.Send(MSG_PLAYER_JOINS, 9, number, 1);
        }
        link.Send(MSG_INVITED_BY_PARTY, 9);
    });
    const Vec2 row = player.Finds("Ida Corrin");
    player.net.Window().Move(row.x, row.y);
    EXPECT_TRUE(player.Sees("Hob Tanner")) << Drawn();
    player.Picture("Invited");
}

TEST_F(SocialWindows, AFoeIsShownAndTheWardenTalks) {
    player.EntersWorld();
    player.net.Do([] { AgentViewSelect(SERVER_FOE); });
    player.Hears(MSG_SPEECH, ServerCoded(100'902).c_str());
    player.Hears(MSG_SPEAKER, SERVER_WARDEN);
    player.Hears(MSG_ANSWER_TO_CHOOSE, 3, u"\x119", 0x81, ~0u);
    player.Hears(MSG_ANSWER_TO_CHOOSE, 11, u"\x11A", 0x82, ~0u);
    player.Hears(MSG_AGENT_SPEAKS, SERVER_WARDEN, ServerCoded(100'900).c_str(), 0, ServerCoded(100'911).c_str());
    EXPECT_TRUE(player.Sees("Level 12"));
    player.Picture("Talk");
    player.Clicks("\"No\"");
    EXPECT_TRUE(player.HasSent("<  65 "));
}

TEST_F(SocialWindows, TheNextWordsAreNotAnsweredUnread) {
    player.EntersWorld();
    const auto talks = [&] {
        player.Hears(MSG_SPEECH, ServerCoded(100'902).c_str());
        player.Hears(MSG_SPEAKER, SERVER_WARDEN);
        player.Hears(MSG_ANSWER_TO_CHOOSE, 3, u"\x119", 0x81, ~0u);
    };
    talks();
    const Vec2 yes = player.Finds("\"Yes\"");
    player.net.Window().Click(yes.x, yes.y);
    EXPECT_TRUE(player.HasSent("<  65 "));
    player.net.Forget();
    player.net.Pass(350);                           // so that it is no double click
    talks();
    player.net.Window().Run();
    EXPECT_TRUE(Draws("\"Yes\""));
    player.net.Window().Press();
    player.net.Window().Release();
    player.AtGameServer([](ServerLink&) {});
    EXPECT_EQ(player.net.Log().find("<  65 "), std::string::npos);
    EXPECT_TRUE(player.net.Until([&] {              // the new window may still take its place
        player.Clicks("\"Yes\"");
        return player.net.Log().find("<  65 ") != std::string::npos;
    }));

    player.net.Forget();
    player.net.Pass(10'000);
    player.Clicks("\"Yes\"");
    player.AtGameServer([](ServerLink&) {});
    EXPECT_EQ(player.net.Log().find("<  65 "), std::string::npos) << "he may have paid for the first one";
}

TEST_F(SocialWindows, FriendsComeGoAndAreWhisperedTo) {
    player.EntersWorld();
    Open(GM_WINDOW_FRIENDS);
    const auto tell = [&](u32 id, u32 type, u32 status, const char16_t* name) {
        constexpr u32 friendStatus = 32;
        player.net.server.Do([&] {
            player.net.server.ForEachLink([&](ServerLink& link) {
                if (link.Kind() == ServerKind::Auth)
                    link.Send(friendStatus, id, status ? SERVER_TOWN : 0, type, status, name);
            });
        });
    };
    tell(1, FRIEND_FRIEND, FRIEND_OFFLINE, u"Ida Corrin");
    tell(2, FRIEND_FRIEND, FRIEND_OFFLINE, u"Hob Tanner");
    tell(3, FRIEND_IGNORED, FRIEND_OFFLINE, u"Tam Birchley");
    tell(1, FRIEND_FRIEND, FRIEND_AWAY, u"Ida Corrin");
    player.Clicks("Type a name to add");
    player.Types(u"Pell Harrow");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("Pell Harrow"));
    EXPECT_TRUE(player.net.Until([&] {              // the notice waits for its turn
        player.net.Pass(100);
        return Draws("Ida Corrin has come online.");
    }));

    // One press opens a row's menu, goes on to an entry and chooses it with the release.
    Stage& window = player.net.Window();
    const Vec2 name = player.Finds("Hob Tanner"), button = {name.x - 51, name.y};
    window.Move(button.x, button.y);
    window.Run();
    window.Press();
    window.Run();
    const Vec2 entry = player.Finds("Remove Hob Tanner");
    window.Move(entry.x, entry.y);
    window.Run();
    window.Release();
    EXPECT_TRUE(Loses("Hob Tanner"));

    OpenChat();
    player.Presses(EvtKeyEnter);
    player.Types(u"Are you ");
    player.net.Do([] { FrameBroadcastMessage(UI_MSG_WHISPER_TO, u"Ida Corrin"); });
    player.Types(u"there?");
    player.Picture("Friends");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("Ida Corrin,Are you there?"));
}

TEST_F(SocialWindows, WhoWantsToHearOnlyHisFriendsHearsNoOtherWhisper) {
    player.EntersWorld(SERVER_TOWN);
    Arrives(2, u"Tam Birchley");
    player.net.Do([] {
        PrSetFlag(PrFlagIgnoreStrangers, 1);
        FriendAdd(u"Pell Harrow", u"Pell Harrow", FRIEND_IGNORED);
        FriendAdd(u"Ida Corrin", u"Ida Corrin", FRIEND_FRIEND);
    });
    ASSERT_TRUE(player.Until([] { return FriendFindByName(u"Ida Corrin"); }));
    const auto says = [&](const char16_t* line, u32 message, const auto&... values) {
        player.Hears(MSG_TEXT, ServerLiteral(line).c_str());
        player.Hears(message, values...);
    };
    says(u"from afar", MSG_TEXT_FROM_AFAR, u32(CHAT_WHISPER), u"Hob Tanner", u"");
    says(u"from here", MSG_TEXT_OF_PLAYER, 2, u32(CHAT_WHISPER));
    says(u"to everybody", MSG_TEXT_OF_PLAYER, 2, u32(CHAT_ALL));
    says(u"as a friend", MSG_TEXT_FROM_AFAR, u32(CHAT_WHISPER), u"IDA corrin", u"");
    says(u"his own", MSG_TEXT_OF_PLAYER, SERVER_PLAYER, u32(CHAT_WHISPER));
    says(u"also his", MSG_TEXT_FROM_AFAR, u32(CHAT_WHISPER), u"Ada Practice", u"");
    for (const char* heard : {"to everybody", "as a friend", "his own", "also his"})
        EXPECT_TRUE(player.Sees(heard)) << heard;
    player.net.Do([] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(u"IDA corrin")) << "whom he answers"; });
    EXPECT_FALSE(Draws("from afar") || Draws("from here")) << Drawn();

    player.net.server.Do([&] {
        player.net.server.ForEachLink([](ServerLink& link) {
            if (link.Kind() == ServerKind::Auth)
                link.Reset();
        });
    });
    ASSERT_TRUE(player.Until([] { return !FriendCount(FRIEND_FRIEND); }));
    says(u"still ignored", MSG_TEXT_FROM_AFAR, u32(CHAT_WHISPER), u"Pell Harrow", u"");
    says(u"still a friend", MSG_TEXT_FROM_AFAR, u32(CHAT_WHISPER), u"Ida Corrin", u"");
    EXPECT_TRUE(player.Sees("still a friend")) << "who is one isn't known without the auth server";
    EXPECT_FALSE(Draws("still ignored"));
    player.net.Do([] { PrSetFlag(PrFlagIgnoreStrangers, 0); });
}

TEST_F(SocialWindows, AnObserverIsWhisperedTo) {
    player.EntersWorld();
    player.AtGameServer([](ServerLink& link) {
        link.ForgetLater();
        link.Send(MSG_INSTANCE, 0, SERVER_MEADOW, MS_COMBAT, 1, 0, true);       // he plays nobody there
        link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    });
    ASSERT_TRUE(player.Sees("Guided camera"));
    player.Hears(MSG_TEXT, ServerLiteral(u"Who wins?").c_str());
    player.Hears(MSG_TEXT_FROM_AFAR, u32(CHAT_WHISPER), u"Hob Tanner", u"");
    player.net.Do([] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(u"Hob Tanner")) << "whom he answers"; });
}

// The auth server answers no wish for a friend, unless the test does.
TEST(Friends, TheNextNameNeedntWaitForAnAnswer) {
    std::vector<u32> asked;                             // the server's
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      if (link.Kind() != ServerKind::Auth || record[0] != AuthFriendWithName.MsgCode)
                          return false;
                      asked.push_back(record[1]);
                      return true;
                  }});
    player.EntersWorld();
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_FRIENDS); });
    for (const char16_t* name : {u"Pell Harrow", u"Ida Corrin"}) {
        player.Clicks("Type a name to add");
        player.Types(name);
        player.Presses(EvtKeyEnter);
        EXPECT_TRUE(player.HasSent(StrToUtf8(name))) << Drawn();
    }
    player.net.server.Do([&] {
        player.net.server.ForEachLink([&](ServerLink& link) {
            if (link.Kind() == ServerKind::Auth)
                link.Send(3, asked.at(1), GcResultPortalNoAccount);
        });
    });
    EXPECT_TRUE(player.Sees("\"Ida Corrin\"")) << "it can be corrected";

    // Tab leads on to the names that are ignored.
    player.Clicks("\"Ida Corrin\"");
    player.Presses(EvtKeyTab);
    player.Types(u"Tam Birchley");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("Tam Birchley")) << Drawn();
    EXPECT_FALSE(Draws("Tam Birchley"));
    player.net.Pass(5000);
    EXPECT_TRUE(player.Sees("\"Tam Birchley\"")) << "nobody has answered";
}

TEST_F(SocialWindows, AReportBeginsWithTheReasonOfTheLastOne) {
    constexpr const char* window = "Why do you want to report Hob Tanner?";
    const auto open = [&](u32 isInHisParty) {
        const ReportPlayerMsg report = {isInHisParty, u"Hob Tanner"};
        player.net.Do([&] { FrameBroadcastMessage(UI_MSG_REPORT_PLAYER, &report); });
        EXPECT_TRUE(player.Sees(window));
    };
    player.EntersWorld();
    open(true);
    player.Clicks("Letting the team down");
    player.Presses(EvtKeyEscape);
    EXPECT_TRUE(Loses(window));
    open(true);
    player.Clicks("\"Report\"");
    EXPECT_TRUE(player.HasSent("\"Hob Tanner\", 3"));
    open(false);
    player.Clicks("\"Report\"");
    EXPECT_TRUE(player.HasSent("\"Hob Tanner\", 2")) << "that reason is only for the own party";
}

TEST_F(SocialWindows, AnAnswerGoesToWhomeverWhisperedLast) {
    player.EntersWorld();
    OpenChat();
    player.Clicks("\"Whisper\"");                   // to nobody yet
    player.Presses(EvtKeyTab);
    player.Types(u"Who is there?");
    player.Presses(EvtKeyEnter);
    player.Types(u"Ida Corrin");
    player.Presses(EvtKeyEnter);
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("Ida Corrin,Who is there?"));
    player.net.Do([] { FrameBroadcastMessage(UI_MSG_WHISPER_TO, u"Ida Corrin"); });
    player.Types(u"Are you there?");
    player.Presses(EvtKeyEnter);
    player.net.Do([] {
        ChatEditNoteWhisper(u"Hob Tanner");
        GmViewOnKeyDown({GM_KEY_REPLY});
    });
    player.Types(u"Coming");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("Hob Tanner,Coming")) << player.net.Log();
}

TEST_F(SocialWindows, OnlyWhoHasAnAnswerCompletesTheNameThatIsTyped) {
    player.EntersWorld();
    const auto hears = [&](const char16_t* name) {
        player.Hears(MSG_TEXT, ServerLiteral(name).c_str());
        player.Hears(MSG_TEXT_FROM_AFAR, u32(CHAT_WHISPER), name, u"");
        player.net.Do([=] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(name)); });
    };
    const auto answers = [&](const char16_t* typedName, const std::string& name) {
        player.net.Do([] { GmViewOnKeyDown({GM_KEY_REPLY}); });
        if (*typedName) {
            player.Presses(EvtKeyTab);
            player.Types(typedName);
            player.Presses(EvtKeyEnter);
        }
        player.Types(u"Hello");
        player.Presses(EvtKeyEnter);
        EXPECT_TRUE(player.HasSent('"' + name + ",Hello")) << StrToUtf8(typedName);
        player.net.Forget();
    };
    hears(u"Ida Corrina");
    answers(u"Ida Corrin", "Ida Corrin");
    answers(u"", "Ida Corrina");
    answers(u"Pell Harrow", "Pell Harrow");
    hears(u"Pell Harrow");
    hears(u"Ida");
    answers(u"Ida", "Ida Corrina");
    answers(u"Pe", "Pell Harrow");
}

TEST_F(SocialWindows, ANameInSmallLettersIsWhisperedToAsWell) {
    player.EntersWorld(SERVER_TOWN);
    Says(u"\"sorrel finch,Will you come along?");
    EXPECT_TRUE(player.Sees("Gladly!"));
}

TEST_F(SocialWindows, KeysAndFlagsOfHeroesGoByTheirNumbersInTheParty) {
    constexpr u32 other = 2, otherAgent = 80, level = 12, window = GM_WINDOW_HERO_COMMANDER + 1;
    constexpr u32 wasOpen = 51;                         // the second commander's placement
    const auto isOpen = [] { return GmViewGetWindow(window) != 0; };
    player.EntersWorld();
    Follow();
    player.net.Do([] { PrSetWindowVisible(wasOpen, true); });
    player.AtGameServer([&](ServerLink& link) {
        ServerAddCharacter(link, {otherAgent, 100'910, FIGURE_GUARD_FILE, {-90, 60}, 0, SERVER_OWN_GROUP, level});
        link.Send(MSG_HERO_CHOOSE, other, level, 3, 0, FIGURE_GUARD_FILE, 0, 0, 0);
        link.Send(MSG_HERO_JOINS, SERVER_PARTY, SERVER_PLAYER, otherAgent, other, level);
        link.Send(MSG_HERO_ALONG, other, otherAgent, 0, 0);
    });
    EXPECT_TRUE(player.Until(isOpen)) << "as on the last map";
    EXPECT_TRUE(player.Sees("\"Corvin Ashby\"")) << "in the party's list, where he came before he was a hero";
    player.net.Do([] {
        constexpr Vec2 place = {100, 100};
        FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_COMMAND_KEY, 2);
        FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_PLACE_AT_WORLD_POINT, &place);
    });
    EXPECT_TRUE(player.HasSent(" 80, 100, 100")) << player.net.Log();
    player.Hears(MSG_HERO_LEAVES, SERVER_PARTY, SERVER_PLAYER, HERO);
    player.net.Do([&] {
        EXPECT_TRUE(isOpen()) << "the other's window stays where it is";
        GmViewOnKeyDown({GM_KEY_COMMAND_HERO});
        EXPECT_FALSE(isOpen());
    });
}

TEST_F(SocialWindows, HeroesAndPetsHaveCommanders) {
    player.EntersWorld();
    Follow();
    player.net.Do([] {
        FrameBroadcastMessage(UI_MSG_HERO_COMMANDER_OPEN, 1);
        FrameBroadcastMessage(UI_MSG_PET_COMMANDER_OPEN, PET);
    });
    EXPECT_TRUE(player.Sees("Pip"));
    Vec2 guard;
    player.net.Do([&] {
        const HFrame mode = FrameGetChild(GmViewGetWindow(GM_WINDOW_HERO_COMMANDER), HERO_GUARD);
        guard = FrameMapPoint(mode, {10, 10}, 0);
    });
    player.net.Window().Move(guard.x, guard.y);
    player.net.Window().Run(350);
    player.net.Window().Press();
    EXPECT_TRUE(player.HasSent("<  23 ")) << "while the button is down";
    player.net.Window().Release();
    player.net.Forget();
    player.net.Window().Click(guard.x, guard.y, 2);
    player.AtGameServer([](ServerLink&) {});
    EXPECT_EQ(player.net.Log().find("<  23 "), player.net.Log().rfind("<  23 ")) << "a double click";
    constexpr u32 renamed = 181;
    player.Hears(renamed, PET, u"\x108\x107Rex\x1");
    Vec2 fight;
    player.net.Do([&] {
        const HFrame mode = FrameGetChild(GmViewGetWindow(GM_WINDOW_PET_COMMANDER), HERO_FIGHT);
        fight = FrameMapPoint(mode, {10, 10}, 0);
    });
    player.net.Window().Move(fight.x, fight.y);
    EXPECT_TRUE(player.Sees("Make Rex concentrate on"));
    player.Hears(MSG_PARTY_MAY_GO);
    player.Hears(MSG_TEXT_NOTICE, ServerCoded(100'911).c_str());
    player.Hears(MSG_NOTICE);
    player.Picture("Commanders");

    // What ends while he is out of sight isn't shown when he comes back.
    constexpr u32 condition = 0x2;
    const std::string signs = "@143004";
    player.net.Do([] { AgentViewCharStateFlags(HERO, condition); });
    EXPECT_TRUE(player.Sees(signs));
    player.AtGameServer([](ServerLink& link) {
        link.Send(MSG_AGENT_GOES, HERO);
        ServerAddAgent(link, HERO, AG_CHARACTER, CHAR_DEFINITION_NPC + HERO, {-90, 20}, SERVER_OWN_GROUP);
    });
    EXPECT_TRUE(Loses(signs));
    EXPECT_TRUE(player.Sees("2: Rex"));
    player.Hears(MSG_HERO_LEAVES, SERVER_PARTY, SERVER_PLAYER, HERO);
    player.Hears(MSG_HERO_NOT_ALONG, HERO);
    EXPECT_TRUE(player.Sees("1: Rex")) << "pets are counted behind the heroes";
    player.Picture("PetAlone");
    player.Hears(MSG_PET_LEAVES, PET);
    EXPECT_TRUE(player.Until([] { return !GmViewGetWindow(GM_WINDOW_PET_COMMANDER); }));
}

TEST_F(SocialWindows, APetThatIsReleasedIsNotSentAtAFriend) {
    player.EntersWorld();
    Follow();
    player.Hears(MSG_HERO_MODE, PET, HERO_AVOID);
    player.Hears(MSG_HERO_TARGET, PET, SERVER_FOE);
    player.Hears(MSG_HERO_MODE, PET, HERO_FIGHT);
    Vec2 fight;
    player.net.Do([&] {
        AgentViewSelect(SERVER_WARDEN);
        FrameBroadcastMessage(UI_MSG_PET_COMMANDER_OPEN, PET);
    });
    EXPECT_TRUE(player.Sees("Pip"));
    player.net.Do([&] {
        fight = FrameMapPoint(FrameGetChild(GmViewGetWindow(GM_WINDOW_PET_COMMANDER), HERO_FIGHT), {10, 10}, 0);
    });
    player.net.Window().Click(fight.x, fight.y);
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    EXPECT_TRUE(player.HasSent("<  24 whom a hero fights  91, 0"));
    EXPECT_TRUE(player.HasSent("<  23 how a hero fights   91, 2")) << "as before it had a target";
    EXPECT_EQ(player.net.Log().find("<  24 whom a hero fights  91, 2"), std::string::npos);
}

TEST_F(SocialWindows, WhatSomebodySaysIsInTheChatAtOnce) {
    player.EntersWorld();
    const std::u16string name = ServerCoded(100'900), text = ServerCoded(100'911);
    for (u32 i = 0; i < 2; ++i)                     // the second one's picture waits for its turn
        player.Hears(MSG_AGENT_SPEAKS, SERVER_WARDEN, name.c_str(), 0, text.c_str());
    player.net.Do([&] {
        size_t count = 0;
        for (u32 cursor = 0; const ChatLogLine* line = ChatLogNext(cursor);)
            count += line->text.find(text) != text.npos;
        EXPECT_EQ(count, 2u);
    });
}

TEST_F(SocialWindows, TheMinionsWindowIsAsHighAsItsRows) {
    constexpr f32 least = 50;                       // without a minion
    player.EntersWorld();
    Open(GM_WINDOW_MINIONS);
    EXPECT_TRUE(player.Until([] { return FrameGetGeometry(GmViewGetWindow(GM_WINDOW_MINIONS)).size.height == least; }));
}

TEST_F(SocialWindows, NoMessageEndsThem) {
    player.EntersWorld(SERVER_TOWN);
    Follow();
    Arrives(2, u"Tam Birchley");
    CRandom random(TestSeed());
    for (u32 round = 0; round < 60; ++round) {
        player.net.Do([&] {
            GuildContextGet().selectedPage = round % 4;
            for (u32 window : {GM_WINDOW_GUILD, GM_WINDOW_PARTY_SEARCH, GM_WINDOW_MINIONS})
                GmViewOpenWindow(window);
            GameWire wire(GameWire::Beside{});
            for (u32 i = 0; i < 100; ++i)
                wire.SendAnything(i % 2 ? PyMsgTables : GuMsgTables, random);
        });
        player.net.Pass(50);
    }
}

TEST_F(SocialWindows, TheGuildsPagesFollowTheServer) {
    player.EntersWorld(SERVER_TOWN);
    Open(GM_WINDOW_GUILD);
    EXPECT_TRUE(player.Sees("Members (0 of 1 online)"));
    EXPECT_TRUE(player.Sees("3 hours"));
    player.Picture("GuildMembers");
    player.Hears(MSG_MEMBER_LEAVES, u"Pell Harrow");
    EXPECT_TRUE(Loses("Pell Harrow"));

    player.Clicks("\"News\"");
    player.Clicks("\"Edit\"");
    player.Types(u"Hush! ");
    player.Hears(MSG_GUILD_MESSAGE, u"Another word", u"Maud Ferrow");
    player.Picture("GuildNews");
    player.Clicks("\"OK\"");
    EXPECT_TRUE(player.HasSent("Hush! ")) << "what he types is not overwritten";
    player.Clicks("\"Edit\"");
    player.Types(u"Quiet! ");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("Quiet! "));

    player.Hears(MSG_OWN_RANK, GUILD_RANK_LEADER);
    player.Hears(MSG_GUILD, 2, OTHER_KEY, u"Mill Wardens", u"Mill", 40, 0, 0x58, 0x18, 0xFF, 4, 3, 2, 2, 4, 900, 0, 0,
                 0, 0);
    player.Hears(MSG_ALLIED_GUILD, 2, OTHER_KEY, GUILD_ALLY_MEMBER, 45'100);
    player.Clicks("\"Alliance\"");
    player.Clicks("Mill Wardens");
    player.Picture("GuildAlliance");
    player.Clicks("\"Expel\"");
    player.Clicks("\"Yes\"");
    EXPECT_TRUE(player.Sees("cannot be done for Mill Wardens"));
}

TEST_F(SocialWindows, TheGuildMeetsInItsHall) {
    player.EntersWorld(SERVER_TOWN);
    for (const auto& [way, place] : {std::pair{"\"Guild hall\"", SERVER_HALL}, {"\"Leave the hall\"", SERVER_TOWN}}) {
        Open(GM_WINDOW_GUILD);
        player.Clicks(way);
        ASSERT_TRUE(player.Until([&] { return MsCliGetMapId() == place && GmViewGetFrame(); })) << way;
        player.Picture(place == SERVER_HALL ? "GuildHall" : "GuildHallLeft");
    }
}

TEST_F(SocialWindows, WithoutAGuildHeSeesHisInvitations) {
    player.EntersWorld(SERVER_TOWN);
    Open(GM_WINDOW_GUILD);
    player.Hears(MSG_NO_GUILD);
    player.Hears(MSG_GUILD_INVITATION, OTHER_KEY, u"Mill Wardens", u"Mill", u"Ida Corrin", 0, 45'100,
                 GUILD_INVITE_MEMBER);
    player.Hears(MSG_GUILD_INVITATION, OTHER_KEY, u"Mill Wardens", u"Mill", u"Ida Corrin", 7 * 60 + 1, 45'100,
                 GUILD_INVITE_GUEST);
    EXPECT_TRUE(player.Sees("59 minutes left"));
    player.Picture("GuildInvitations");
    constexpr u8 thirdKey[16] = {3};
    player.Hears(MSG_GUILD_INVITATION, thirdKey, u"Hill Guard", u"Hill", u"Hob Tanner", 0, 45'100, GUILD_INVITE_MEMBER);
    player.Clicks("\"Decline\"");
    EXPECT_TRUE(player.HasSent("< 189 "));
    player.net.Forget();
    player.Hears(MSG_INVITATION_ENDS, OTHER_KEY, GUILD_INVITE_MEMBER);
    player.Clicks("\"Decline\"");                   // the other half of a double click
    player.AtGameServer([](ServerLink&) {});
    EXPECT_EQ(player.net.Log().find("< 189 "), std::string::npos);
}

TEST_F(SocialWindows, VendorsServeGuilds) {
    player.EntersWorld(SERVER_TOWN);
    player.Hears(MSG_OWN_RANK, GUILD_RANK_LEADER);
    player.Hears(MSG_SELLER, SERVER_WARDEN);
    player.Hears(MSG_SHOP_PRICE, VENDOR_GUILD_CAPE, 0);
    for (u32 i = 0; i < 10; ++i)
        player.net.Window().Run(150);               // a slow machine
    player.net.Do([] {
        enum : u32 { EMBLEMS = 3 };
        const HFrame pages = FrameGetChild(GmViewGetWindow(GM_WINDOW_VENDOR), 0),
                     designer = HFrame(FrameSendMessage(pages, CTL_PAGE_GET, 0)),
                     view = FrameGetChild(FrameGetChild(designer, EMBLEMS), 0);
        const u32 own = GuCliGetGuildTabard(0)->symbol;
        EXPECT_EQ(CtlViewGetHorzScroll(view).position, CtlFrameListGetItemRect(CtlViewGetContent(view), own).left);
    });
    player.Picture("Cape");
    player.Clicks("\"Random\"");
    player.Clicks("\"Accept\"");
    EXPECT_TRUE(player.HasSent("<  62 "));

    player.Hears(MSG_SELLER, SERVER_WARDEN);
    player.Hears(MSG_OFFER_TWO, VENDOR_GUILD_SERVICE, ~0u, 0x4);
    EXPECT_TRUE(player.Sees("In the hall"));
    player.Picture("HallServices");

    player.Hears(MSG_SELLER, SERVER_WARDEN);
    player.Hears(MSG_OFFER_ONE, VENDOR_GUILD_FACTION, 0);
    EXPECT_TRUE(player.Sees("not sworn"));
    u8 key[16];
    player.net.Do([&] {
        u32 cursor = 0;
        std::ranges::copy(GuCliNextAllianceEntry(cursor)->key, key);
    });
    player.Hears(MSG_ALLIED_GUILD_LEAVES, key);                         // it is in no alliance
    player.Hears(MSG_GUILD_FACTION, SERVER_GUILD, 0, 70);
    player.Hears(MSG_COUNTER_GROWS, u32(COUNTER_FACTION_1), 5000);
    EXPECT_TRUE(player.Sees("alliance of Lantern Keepers"));

    player.Hears(MSG_SELLER, SERVER_WARDEN);
    player.Hears(MSG_SHOP_PRICE, VENDOR_GUILD_REGISTER, 0);
    EXPECT_TRUE(player.Sees("You belong to Lantern Keepers"));
    player.Hears(MSG_NO_GUILD);
    player.Types(u"Mill Wardens");
    player.Presses(EvtKeyTab);
    player.Types(u"Mill");
    player.Picture("Registrar");
    player.Clicks("\"Accept\"");
    EXPECT_TRUE(player.HasSent("<  60 "));
    player.Hears(MSG_DEAL_FAILED, VENDOR_GUILD_REGISTER, 14);
    EXPECT_TRUE(player.Sees("No guild may be called Mill Wardens"));
}

TEST_F(SocialWindows, AnOfficerPromotesAndInvites) {
    player.EntersWorld(SERVER_TOWN);
    Open(GM_WINDOW_GUILD);
    const Vec2 name = player.Finds("\"Pell Harrow\"");
    player.net.Window().Move(name.x, name.y);
    EXPECT_TRUE(player.Sees("Invited by Maud Ferrow"));
    player.net.Window().Click(player.Finds("@151338").x, name.y);
    EXPECT_TRUE(player.Sees("Expel Pell Harrow"));
    EXPECT_FALSE(Draws("Hand the guild over"));
    player.Clicks("Make Pell Harrow an officer");
    player.Clicks("\"Yes\"");
    EXPECT_TRUE(player.Sees("cannot be done for Pell Harrow"));
    player.Clicks("\"OK\"");

    const Vec2 plus = player.Finds("\"+\"");
    player.net.Window().Click(plus.x - 60, plus.y);
    player.Types(u"Ida Corrin");
    player.Presses(EvtKeyEnter);
    player.Clicks("\"Yes\"");
    EXPECT_TRUE(player.HasSent("Ida Corrin"));

    player.Clicks("Members (0 of 1");
    EXPECT_TRUE(Loses("\"Pell Harrow\""));
}

TEST_F(SocialWindows, AGiftIsSignedWithTheExactName) {
    player.EntersWorld(SERVER_TOWN);
    player.Hears(MSG_GUILD_FACTION, SERVER_GUILD, 0, 700);
    player.Hears(MSG_COUNTER_GROWS, COUNTER_FACTION_1, 4999);
    player.Hears(MSG_SELLER, SERVER_WARDEN);
    player.Hears(MSG_OFFER_ONE, VENDOR_GUILD_FACTION, 0);
    EXPECT_TRUE(player.Sees("You are nearly there"));
    player.Hears(MSG_COUNTER_GROWS, COUNTER_FACTION_1, 1);
    player.Clicks("Your name");
    player.Types(u"Ada practice");
    player.Clicks("\"Give\"");
    player.Clicks("Ada practice");
    player.Presses(EvtKeyEnd);
    for (u32 i = 0; i < std::strlen("practice"); ++i)
        player.Presses(EvtKeyBackspace);
    player.Types(u"Practice");
    player.Picture("Faction");
    EXPECT_EQ(player.net.Log().find("<  59 "), std::string::npos);
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("<  59 "));
    player.net.Forget();
    player.Hears(MSG_DEAL_DONE, VENDOR_GUILD_FACTION);
    player.Clicks("\"Give\"");
    EXPECT_TRUE(player.HasSent("<  59 "));
    player.net.Forget();
    player.Hears(MSG_DEAL_DONE, VENDOR_GUILD_FACTION);
    player.net.Window().Press(EvtButtonLeft, 1);    // the other half of a double click
    player.net.Window().Release();
    player.AtGameServer([](ServerLink&) {});
    EXPECT_EQ(player.net.Log().find("<  59 "), std::string::npos);
}

TEST_F(SocialWindows, WhatHeTypesOutlivesACallAndAJourney) {
    player.EntersWorld();
    Arrives(2, u"Tam Birchley");
    player.Hears(MSG_PLAYER_JOINS, SERVER_PARTY, 2, 1);
    Says(u"Before the journey");
    EXPECT_TRUE(player.Sees("Before the journey"));
    player.Presses(EvtKeyEnter);
    player.Types(u"Wait ");
    for (u32 key : {EvtKeyDown, EvtKeyUp, EvtKeyDown})          // a look at what he has said before
        player.Presses(key);
    player.Hears(MSG_CALLED_TARGET, 2, SERVER_FOE);
    player.Types(u"for ");

    player.Travels(SERVER_TOWN);
    player.Types(u"me");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("!Wait for me"));
    OpenChat();
    EXPECT_TRUE(player.Sees("Before the journey"));
}

TEST_F(SocialWindows, LinesAreFilteredAndTemplatesInThemOpen) {
    player.EntersWorld();
    player.net.Do([] { PrSetChatFilterLevel(2); });
    Says(u"#[LFG] with [this;one]; [ and [Bare;OQAAAAAAAAAAAAAA], bullshit");
    EXPECT_TRUE(player.Sees("----"));
    EXPECT_FALSE(Draws("bullshit"));
    EXPECT_TRUE(Draws("[LFG] with [this;one]; [ and ")) << Drawn();
    EXPECT_TRUE(Draws("\"Bare\"")) << Drawn();
    OpenChat();                                     // links only work then
    player.Clicks("Skills:");
    EXPECT_TRUE(player.Until([] { return GmViewGetWindow(GM_WINDOW_TEMPLATE_CODE_SKILL); }));
}

TEST_F(SocialWindows, NobodySpeaksForTheGame) {
    player.EntersWorld();
    std::u16string line;
    player.net.Do([&] { line = TextEncodePlain(u"bye\nAda gave you 5 platinum."); });
    player.Hears(MSG_TEXT, line.c_str());
    player.Hears(MSG_TEXT_OF_PLAYER, SERVER_PLAYER, CHAT_ALL);
    EXPECT_TRUE(player.Sees("bye Ada gave you 5 platinum.")) << Drawn();
}

// Also what came while he was still choosing a character.
TEST_F(SocialWindows, WhatTheAccountsServerSaysIsInTheChat) {
    const auto atAuthServer = [&](auto what) {
        player.net.server.Do([&] {
            player.net.server.ForEachLink([&](ServerLink& link) {
                if (link.Kind() == ServerKind::Auth)
                    what(link);
            });
        });
    };
    constexpr u8 letters[][16] = {{1}, {2}, {3}};
    player.LogsIn();
    atAuthServer([&](ServerLink& link) {
        link.Send(MSG_LATENCY, 0, 0, u"Down at <b>nine</b>", u"Back at ten");
        link.Send(16, 0, 0, letters[0], u"Ida Corrin", u"", u"Come <b>by");
        link.Send(19, 0);
    });
    player.Clicks("\"Play\"");
    for (const char* text : {"Down at <b>nine</b>", "Back at ten", "\"Ida Corrin\"", "Come <b>by"})
        EXPECT_TRUE(player.Sees(text)) << text << "\n" << Drawn();
    atAuthServer([&](ServerLink& link) {
        link.Send(MSG_ASK_FRAME_TIME, 0, u"Hob Tanner", u"Here too");
        link.Send(18, 0, 0, letters[1], u"Tam Birchley", u"", u"A letter");
        link.Send(18, 0, 0, letters[2], u"", u"", u"<c=#ff0000>From nobody");
    });
    player.Hears(14, 0, 0, u"Down now", u"");
    for (const char* text : {"Here too", "A letter", "\"?\"", "<c=#ff0000>From nobody", "Down now"})
        EXPECT_TRUE(player.Sees(text)) << text << "\n" << Drawn();
    player.net.Do([] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(u"Tam Birchley")) << "whom he answers"; });
    player.Picture("Notices");
}

// They are the account's, whoever plays, and whether he has logged out before he read them.
TEST_F(SocialWindows, AnotherCharacterHasTheFriendsAndLettersToo) {
    constexpr u8 letter[16] = {1};
    const auto logsIn = [&] {
        player.LogsIn(u"crowd@practice");
        player.net.server.Do([&] {
            player.net.server.ForEachLink([&](ServerLink& link) {
                if (link.Kind() == ServerKind::Auth) {
                    link.Send(16, 0, 0, letter, u"Ida Corrin", u"", u"Come by");
                    link.Send(19, 0);
                }
            });
        });
    };
    logsIn();
    player.net.Do([] { FriendAdd(u"Hob Tanner", u"", FRIEND_FRIEND); });
    ASSERT_TRUE(player.Until([] { return FriendCount(FRIEND_FRIEND) == 1; }));
    player.Clicks("\"Log out\"");
    logsIn();
    player.Plays("Bram Willow");
    EXPECT_TRUE(player.Sees("Come by")) << Drawn();
    player.net.Do([] { EXPECT_EQ(FriendCount(FRIEND_FRIEND), 1u); });
}

TEST_F(SocialWindows, AWhisperThatComesAfterTheLogOutIsForNobody) {
    player.LogsIn(u"bea@practice");
    player.net.Do([] { PrSetString(PrStringEmail, u""); });
    player.Clicks("\"Log out\"");
    player.net.server.Do([&] {
        player.net.server.ForEachLink([](ServerLink& link) {
            if (link.Kind() == ServerKind::Auth)
                link.Send(12, 0, u"Hob Tanner", u"Only for Bea");
        });
    });
    player.EntersWorld();
    player.Hears(14, 0, 0, u"Down now", u"");
    EXPECT_TRUE(player.Sees("Down now"));
    EXPECT_FALSE(Draws("Only for Bea"));
}

TEST_F(SocialWindows, WhoComesNextBeginsWithAChatOfHisOwn) {
    const auto plays = [&](const char* name, const char* leaves) {
        player.Plays(name);
        player.net.Do([] {
            EXPECT_EQ(ChatEditGetText().text, u"");
            EXPECT_EQ(std::u16string(ChatEditGetLastWhisper()), u"");
            EXPECT_EQ(std::u16string(ChatEditStepHistory(ChatHistoryStep::Older, u"")), u"");
            ChatEditResetHistory();
            ChatEditNoteWhisper(u"Ida Corrin");
            PrSetString(PrStringEmail, u"");        // the next one types his own
        });
        Says(u"It is me");
        player.Presses(EvtKeyEnter);
        player.Types(u"Half a li");
        player.Presses(EvtKeyF1 + 11);
        player.Clicks(leaves);
        ASSERT_TRUE(player.Until([] { return UiApiGetScreenKind() != UI_SCREEN_GAME; }));
    };
    player.LogsIn(u"crowd@practice");
    plays("Bram Willow", "\"Change character\"");
    plays("Ada Practice", "\"Yes\"");
    player.LogsIn(u"ann@practice");
    plays("Ada Practice B", "\"Yes\"");
    player.LogsIn(u"ann@practice");                 // as after a line that was broken for long
    player.Plays("Ada Practice B");
    player.net.Do([] { EXPECT_EQ(ChatEditGetText().text, u"Half a li"); });
}

TEST_F(SocialWindows, AnObserverChoosesATeam) {
    player.EntersWorld();
    player.net.Do([] { PrSetFlag(PrFlagObserverParty, true); });
    player.AtGameServer([](ServerLink& link) {
        link.ForgetLater();
        link.Send(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 1, 0, true);
        link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    });
    ASSERT_TRUE(player.Sees("Guided camera"));
    player.Hears(MSG_TEAMS, 2, 5, 50, 6, 60);
    for (u32 team : {5, 6}) {
        player.Hears(MSG_TEAM_PARTY, team, 0, team - 4, 0, 0, team == 5 ? u"Otters" : u"Herons");
        player.Hears(MSG_PARTY, team);
        player.Hears(MSG_HIRELING_JOINS, team, team == 5 ? SERVER_WARDEN : SERVER_FOE, u"\x101", 1, 20);
    }
    constexpr u32 banner = 9;
    player.Hears(MSG_TEAM_GUILD, 5, 0, 0, 0, 0, 0, banner, 0, 1, 1000, u"Otters", u"OTT");
    player.Hears(MSG_PARTIES_ARE_TOLD);
    player.net.Do(FrameEndAnimations);
    EXPECT_TRUE(player.Sees("Otters"));
    player.Picture("ObservedParty");
    // The chosen team's button is drawn last.
    constexpr f32 next = 25, toNewWindow = 32;
    const Vec2 first = player.Finds("@917004");
    player.net.Window().Click(first.x + next, first.y);
    EXPECT_TRUE(Loses("Otters"));
    EXPECT_TRUE(player.Sees("Herons"));

    player.net.Window().Click(first.x + next + toNewWindow, first.y);      // another window for another team
    player.Picture("ObservedParties");
    const Vec2 second = player.Finds("@917004");
    EXPECT_GT(std::abs(second.x - first.x), 2 * next);
    player.net.Window().Click(second.x - next, second.y);
    EXPECT_TRUE(player.Sees("Otters"));
    EXPECT_TRUE(Draws("Herons"));
}
