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
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Seed.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/Guilds.h"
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

class SocialWindows : public testing::Test, protected Player {
protected:
    void OpenChat() {
        net.Do([] {
            for (u32 message : {GM_CHAT_COLLAPSE, GM_CHAT_OPEN_FULL})
                FrameSendMessage(FrameGetChild(GmViewGetFrame(), GM_CHILD_CHAT), message);
        });
        net.Window().Run();
    }
    void Say(std::u16string_view line) {
        PressKey(EvtKeyEnter);
        Type(line);
        PressKey(EvtKeyEnter);
    }
    // Adds another player, alone in a party with the same number.
    void AddPlayer(u32 number, const char16_t* name) {
        RunOnServer([&](ServerLink& link) {
            const u32 agent = 100 + number;
            u32 appearance;
            std::memcpy(&appearance, link.world.player.data + 8, sizeof appearance);
            link.Send(MSG_PLAYER_NAME, number, name);
            link.Send(MSG_PLAYER, number, agent, appearance, 0, 0, 0, name);
            ServerAddAgent(link, agent, AG_CHARACTER, CHAR_DEFINITION_PLAYER + number, {-200, f32(agent)},
                           SERVER_PLAYER_GROUP);
            link.Send(MSG_PARTY, number);
            link.Send(MSG_PLAYER_JOINED, number, number, 1);
        });
    }
    void AddFollowers() { RunOnServer(SendFollowers); }
    bool WaitUntilNotDrawn(const std::string& text) {
        return net.WaitUntil([&] { return !IsDrawn(text); });
    }
};

}  // namespace

TEST_F(SocialWindows, ChatGoesToItsChannelAndShowsMarkupAsText) {
    EnterWorld();
    Say(u"<c=#FF0000>Hello</c> [there]");
    EXPECT_TRUE(WaitForLog("!<c=#FF0000>Hello"));
    EXPECT_TRUE(WaitForText("<c=#FF0000>Hello</c>")) << GetDrawing();
    Say(u"@Evening, all");
    EXPECT_TRUE(WaitForText("Evening, all"));

    PressKey(EvtKeyEnter);
    Click("\"Party\"");
    Type(u"Follow me");
    SaveScreenshot("Chat");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("#Follow me"));
}

TEST_F(SocialWindows, NarrowChatDoesNotBreakWords) {
    EnterWorld();
    OpenChat();
    net.Do([] {
        const HFrame chat = GmViewChildFrame(GM_CHILD_CHAT);
        FrameSetRect(chat, FrameGetGeometry(chat).position, {215, 250});
    });
    EXPECT_TRUE(WaitForText("\"Emotes\"")) << GetDrawing();
    for (const char* name : {"\"Nearby\"", "\"Trade\""}) {
        const auto hasName = [&](const std::string& line) { return line.find(name) != line.npos; };
        EXPECT_EQ(std::ranges::count_if(GetDrawnLines(), hasName), 2) << "the filter and the channel\n" << GetDrawing();
    }
}

TEST_F(SocialWindows, ChatNeverShowsHalfALine) {
    EnterWorld();
    OpenChat();
    for (u32 i = 0; i < 30; ++i) {
        Receive(MSG_TEXT, ServerLiteral(u"A line").c_str());
        Receive(MSG_TEXT_IS_CHAT_LINE, 0, u32(CHAT_NOTICE));
    }
    constexpr u32 logChild = 4, viewChild = 0;
    for (s32 textSize : {0, 1, 2}) {
        net.Do([=] { FrameSetTextSize(textSize); });
        net.AdvanceTime(100);
        const f32 lowerEdge = Query([] {
            const HFrame lines = FrameGetChild(FrameGetChild(GmViewChildFrame(GM_CHILD_CHAT), logChild), viewChild);
            return FrameMapPoint(lines, {0, FrameGetGeometry(lines).size.height}, 0).y;
        });
        for (const std::string& line : GetDrawnLines()) {
            f32 bottom = 0, top = 0;
            if (line.find("\"A line\"") != line.npos && std::sscanf(line.c_str(), "%*f %f %*f %f", &bottom, &top) == 2)
                EXPECT_TRUE(top <= lowerEdge + 1 || bottom >= lowerEdge)
                    << line << " at " << lowerEdge << ", size " << textSize;
        }
    }
}

TEST_F(SocialWindows, HirelingsJoinAndCanBeDismissed) {
    EnterWorld(SERVER_TOWN);
    Click("\"Search\"");
    Click("\"Hirelings\"");
    Click("\"Hire\"");
    EXPECT_TRUE(WaitForText("Party (2/"));
    SaveScreenshot("Hirelings");
    Click("\"Dismiss\"");
    EXPECT_TRUE(WaitForText("Party (1/"));
}

TEST_F(SocialWindows, DismissingCanBeRepeatedIfThePlayerStays) {
    EnterWorld(SERVER_TOWN);
    AddPlayer(2, u"Tam Birchley");
    Receive(MSG_PLAYER_JOINED, SERVER_PARTY, 2, 1);
    for (u32 i = 0; i < 2; ++i) {
        Click("Tam Birchley\"");
        Click("\"Dismiss\"");
        EXPECT_TRUE(WaitUntilSent(REQUEST_REMOVE_PLAYER)) << GetDrawing();
        net.ClearLog();
    }
}

TEST_F(SocialWindows, EnteringABattleTwiceShowsNoError) {
    EnterWorld(SERVER_TOWN);
    net.Do([] {
        PyCliPartyBattleEnter();
        PyCliPartyBattleEnter();
    });
    Receive(MSG_PARTY_LEADERSHIP, 0);
    net.Window().Run();
    EXPECT_FALSE(IsDrawn("went wrong")) << GetDrawing();
    Receive(MSG_PARTY_CANNOT_ENTER, 99);
    EXPECT_TRUE(WaitForText("went wrong"));
    net.Do(PyCliPartyBattleEnter);
    EXPECT_TRUE(WaitForText("Only the party's leader"));
}

TEST_F(SocialWindows, ChatDuringTravelIsShownAfterwards) {
    const UiLocation meadow = {SERVER_MEADOW};
    EnterWorld(SERVER_TOWN);
    net.Do([&] { NotifyWindows(UI_MSG_TRAVEL_MAP, meadow); });
    ASSERT_TRUE(WaitUntil([] { return !GmViewGetFrame(); }));
    net.Do([] { CommCliPostText(CHAT_NOTICE, TextEncodePlain(u"Wait for me!")); });
    EXPECT_TRUE(WaitForText("Wait for me!"));
}

TEST_F(SocialWindows, MarkupInAdviceIsPlainText) {
    EnterWorld(SERVER_TOWN);
    net.Do([] { CommCliPostText(CHAT_ADVICE, TextEncodePlain(u"Rest <b>now</b>")); });
    EXPECT_TRUE(WaitForText("\"Rest <b>now</b>\"")) << GetDrawing();
}

TEST_F(SocialWindows, EmotesAcceptOnlyDigits) {
    constexpr u32 emoteProperty = 26, usualValue = 3;
    const std::pair<const char16_t*, u32> cases[] = {
        {u"/salute", 1}, {u"/salute 5", 5}, {u"/salute   9 ", 9}, {u"/salute hello", 1}, {u"/salute 0", 1},
    };
    EnterWorld(SERVER_TOWN);
    for (const auto& [command, number] : cases) {
        net.ClearLog();
        net.Do([&] { CommCliSendChat(command, 0); });
        EXPECT_TRUE(WaitForLog(StrFormat("%u, %u, %u\n", emoteProperty, SERVER_PLAYER_AGENT, number * usualValue)))
            << StrToUtf8(command);
    }
}

TEST_F(SocialWindows, HirelingInTownTalksAfterOneClick) {
    EnterWorld(SERVER_TOWN);
    ASSERT_TRUE(WaitUntil([] { return AgExists(SERVER_HIRELING); }));
    const SelectRequestMsg click = {SELECT_REQUEST_CLICK, SERVER_HIRELING};
    net.Do([&] { NotifyWindows(UI_MSG_SELECT_REQUEST, click); });
    EXPECT_TRUE(WaitForText("I carry a sword"));
    SaveScreenshot("Hireling");
}

TEST_F(SocialWindows, PartyAndGuildChangesSurviveTravel) {
    EnterWorld(SERVER_TOWN);
    Click("\"Search\"");
    Click("\"Hirelings\"");
    Click("\"Hire\"");
    EXPECT_TRUE(WaitForText("Party (2/"));
    Click("\"Parties\"");
    Click("\"Advertise\"");
    EXPECT_TRUE(WaitForText("Sorrel Finch asks to join"));
    Click("\"Sorrel Finch, 12 Healer\"");
    Click("\"Accept\"");
    EXPECT_TRUE(WaitForText("Party (3/"));
    net.Do([] {
        PyCliSetPartyMode(true);
        GuCliRequestInviteMember(u"Ida Corrin", 1);
    });
    EXPECT_TRUE(WaitUntil([] { return ItCliGetGoldCharacter() == 1150; }))
        << "inviting a member costs 100 gold";
    TravelTo(SERVER_MEADOW);
    EXPECT_TRUE(WaitUntil([] {
        u32 cursor = 0;
        while (const GuildMember* member = GuCliNextMember(cursor))
            if (!StrCompareNW(member->name, u"Ida Corrin"))
                return member->rank == GUILD_RANK_INVITED;
        return false;
    }));
    EXPECT_TRUE(WaitForText("\"Sorrel Finch\""));
    net.Do([] { NotifyWindows(UI_MSG_TRADE_REQUESTED, 120u); });
    EXPECT_TRUE(WaitForText("Sorrel Finch has nothing to trade"));
    EXPECT_TRUE(WaitForText("\"Odo Brackle\""));
    EXPECT_TRUE(WaitUntil([] { return AgExists(SERVER_HIRELING) && PyCliGetPartyMode(); }));
    SaveScreenshot("PartyAfterTravel");
}

TEST_F(SocialWindows, ListingsAreShownAndInvitationsAccepted) {
    EnterWorld(SERVER_TOWN);
    constexpr u32 hardMode = 1;
    AddPlayer(2, u"Tam Birchley");
    Receive(MSG_INVITED_BY_PARTY, 2);
    Receive(MSG_LISTING, 7, 1, 2, hardMode, 0, 3, 1, u"A <b>wolf", u"Ida Corrin", 3, 0, 12, 1);
    Receive(MSG_LISTING, 8, 2, 0, 0, 0, 1, 0, u"", u"Hob Tanner", 2, 5, 20, 2);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    EXPECT_TRUE(WaitForText("\"A <b>wolf\"")) << GetDrawing();
    EXPECT_TRUE(WaitForText("\"(hard)\"")) << GetDrawing();
    SaveScreenshot("PartySearch");
    const Vec2 row = FindText("A <b>wolf");
    net.Window().Move(row.x, row.y);
    EXPECT_TRUE(WaitForText("3 of 4, with 1 hero\""));
    EXPECT_FALSE(IsDrawn("<quote")) << GetDrawing();
    Click("\"Accept\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_ACCEPT_PARTY_INVITATION));
}

TEST_F(SocialWindows, AdvertisingFindsPartyMembers) {
    EnterWorld(SERVER_TOWN);
    Click("\"Search\"");
    Click("\"Advertise\"");
    const Vec2 box = FindText("\"What are you looking for?\"");
    const auto describe = [&](std::u16string_view text) {
        net.Window().Click(box.x, box.y);
        PressKey(EvtKeyEnd);
        Type(text);
        PressKey(EvtKeyEnter);
    };
    describe(u"Wisps");
    EXPECT_TRUE(WaitForText("Sorrel Finch asks to join"));
    describe(u" today");
    EXPECT_TRUE(WaitForLog("\"Wisps today\"")) << net.Log();
    net.AdvanceTime(3500);
    const auto isRequest = [](const std::string& line) { return line.find("asks to join") != line.npos; };
    EXPECT_EQ(std::ranges::count_if(GetDrawnLines(), isRequest), 1) << "changing the text isn't a new advertisement";
    Click("\"Sorrel Finch, 12 Healer\"");
    Click("\"Accept\"");
    EXPECT_TRUE(WaitForText("Party (2/"));
    Click("\"Advertise\"");                           // removes the advertisement
    Click("\"Advertise\"");
    EXPECT_TRUE(WaitForText("Corbin Vale asks to join"));
}

TEST_F(SocialWindows, InvitesByNameAndListsInvitingPlayers) {
    EnterWorld(SERVER_TOWN);
    const Vec2 nameBox = FindText("\"Dismiss\"") + Vec2{20, 30};
    net.Window().Click(nameBox.x, nameBox.y);
    Type(u"Ida Corrin");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("Ida Corrin")) << GetDrawing();
    EXPECT_TRUE(WaitUntilNotDrawn("\"Ida Corrin\""));
    EXPECT_TRUE(WaitForText("Ida Corrin is not here."));

    // A party of two players on another map.
    RunOnServer([](ServerLink& link) {
        link.Send(MSG_PARTY, 9);
        for (const auto& [number, name] : {std::pair{8u, u"Ida Corrin"}, {9u, u"Hob Tanner"}}) {
            link.Send(MSG_PLAYER_NAME, number, name);
            link.Send(MSG_PLAYER_JOINED, 9, number, 1);
        }
        link.Send(MSG_INVITED_BY_PARTY, 9);
    });
    const Vec2 row = FindText("Ida Corrin");
    net.Window().Move(row.x, row.y);
    EXPECT_TRUE(WaitForText("Hob Tanner\"")) << "with a comma after the name: " << GetDrawing();
    SaveScreenshot("Invited");
}

TEST_F(SocialWindows, ShowsTheTargetsLevelAndAnswersDialogs) {
    EnterWorld();
    net.Do([] { AgentViewSelect(SERVER_FOE); });
    Receive(MSG_SPEECH, ServerEncoded(100'902).c_str());
    Receive(MSG_SPEAKER, SERVER_WARDEN);
    Receive(MSG_DIALOG_ANSWER, 3, u"\x119", 0x81, ~0u);
    Receive(MSG_DIALOG_ANSWER, 11, u"\x11A", 0x82, ~0u);
    Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, ServerEncoded(100'900).c_str(), 0, ServerEncoded(100'911).c_str());
    EXPECT_TRUE(WaitForText("Level 12"));
    SaveScreenshot("Talk");
    Click("\"No\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_ANSWER));
}

TEST_F(SocialWindows, DialogsIgnoreEarlyAndRepeatedAnswers) {
    EnterWorld();
    const auto openDialog = [&] {
        Receive(MSG_SPEECH, ServerEncoded(100'902).c_str());
        Receive(MSG_SPEAKER, SERVER_WARDEN);
        Receive(MSG_DIALOG_ANSWER, 3, u"\x119", 0x81, ~0u);
    };
    openDialog();
    const Vec2 yes = FindText("\"Yes\"");
    net.Window().Click(yes.x, yes.y);
    EXPECT_TRUE(WaitUntilSent(REQUEST_ANSWER));
    net.ClearLog();
    net.AdvanceTime(350);                           // or the next click would be a double click
    openDialog();
    net.Window().Run();
    EXPECT_TRUE(IsDrawn("\"Yes\""));
    net.Window().Press();
    net.Window().Release();
    EXPECT_EQ(CountSent(REQUEST_ANSWER), 0u) << "the player can't have read the new dialog yet";
    EXPECT_TRUE(net.WaitUntil([&] {                 // the new window may still be moving
        Click("\"Yes\"");
        return CountSent(REQUEST_ANSWER) != 0;
    }));

    net.ClearLog();
    net.AdvanceTime(10'000);
    Click("\"Yes\"");
    EXPECT_EQ(CountSent(REQUEST_ANSWER), 0u) << "the first answer may have cost the player something";
}

TEST_F(SocialWindows, FriendsCanBeAddedRemovedAndWhisperedTo) {
    EnterWorld();
    OpenWindow(GM_WINDOW_FRIENDS);
    const auto sendStatus = [&](u32 id, u32 type, u32 status, const char16_t* name) {
        constexpr u32 firstId = 100;                // the practice server uses lower ids
        RunOnAuthServer([&](ServerLink& link) {
            link.Send(AUTH_MSG_FRIEND, firstId + id, status ? SERVER_TOWN : 0, type, status, name);
        });
    };
    sendStatus(1, FRIEND_FRIEND, FRIEND_OFFLINE, u"Ida Corrin");
    sendStatus(2, FRIEND_FRIEND, FRIEND_OFFLINE, u"Hob Tanner");
    sendStatus(3, FRIEND_IGNORED, FRIEND_OFFLINE, u"Tam Birchley");
    sendStatus(1, FRIEND_FRIEND, FRIEND_AWAY, u"Ida Corrin");
    Click("Type a name to add");
    Type(u"Pell Harrow");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("\"Pell Harrow\", \"Pell Harrow\"")) << "also a member of the player's guild";
    EXPECT_TRUE(net.WaitUntil([&] {                 // notices are shown one after the other
        net.AdvanceTime(100);
        return IsDrawn("Ida Corrin has come online.");
    }));

    // Press the mouse button on a row's menu button, move to an entry and release the button there.
    Stage& window = net.Window();
    const Vec2 name = FindText("Hob Tanner"), button = {name.x - 51, name.y};
    window.Move(button.x, button.y);
    window.Run();
    window.Press();
    window.Run();
    const Vec2 entry = FindText("Remove Hob Tanner");
    window.Move(entry.x, entry.y);
    window.Run();
    window.Release();
    EXPECT_TRUE(WaitUntilNotDrawn("Hob Tanner"));

    OpenChat();
    PressKey(EvtKeyEnter);
    Type(u"Are you ");
    net.Do([] { NotifyWindows(UI_MSG_WHISPER_TO, u"Ida Corrin"); });
    Type(u"there?");
    SaveScreenshot("Friends");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("Ida Corrin,Are you there?"));
    EXPECT_TRUE(WaitForText("(to Ida Corrin) Are you there?"));
}

TEST_F(SocialWindows, IgnoringStrangersHidesTheirWhispers) {
    EnterWorld(SERVER_TOWN);
    AddPlayer(2, u"Tam Birchley");
    net.Do([] {
        PrSetFlag(PrFlagIgnoreStrangers, 1);
        FriendAdd(u"Pell Harrow", u"Pell Harrow", FRIEND_IGNORED);
        FriendAdd(u"Ida Corrin", u"Ida Corrin", FRIEND_FRIEND);
    });
    ASSERT_TRUE(WaitUntil([] { return FriendFindByName(u"Ida Corrin"); }));
    const auto receiveLine = [&](const char16_t* line, u32 message, const auto&... values) {
        Receive(MSG_TEXT, ServerLiteral(line).c_str());
        Receive(message, values...);
    };
    receiveLine(u"elsewhere", MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), u"Hob Tanner", u"");
    receiveLine(u"nearby", MSG_TEXT_FROM_PLAYER, 2, u32(CHAT_WHISPER));
    receiveLine(u"to everybody", MSG_TEXT_FROM_PLAYER, 2, u32(CHAT_ALL));
    receiveLine(u"from a friend", MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), u"IDA corrin", u"");
    receiveLine(u"by the player", MSG_TEXT_FROM_PLAYER, SERVER_PLAYER, u32(CHAT_WHISPER));
    receiveLine(u"by the same name", MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), u"Ada Practice", u"");
    for (const char* line : {"to everybody", "from a friend", "by the player", "by the same name"})
        EXPECT_TRUE(WaitForText(line)) << line;
    net.Do([] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(u"IDA corrin")) << "gets the reply"; });
    EXPECT_FALSE(IsDrawn("elsewhere") || IsDrawn("nearby")) << GetDrawing();

    RunOnAuthServer([](ServerLink& link) { link.Reset(); });
    ASSERT_TRUE(WaitUntil([] { return !FriendCount(FRIEND_FRIEND); }));
    receiveLine(u"still ignored", MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), u"Pell Harrow", u"");
    receiveLine(u"still a friend", MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), u"Ida Corrin", u"");
    EXPECT_TRUE(WaitForText("still a friend")) << "the friends are unknown without the auth server";
    EXPECT_FALSE(IsDrawn("still ignored"));
    net.Do([] { PrSetFlag(PrFlagIgnoreStrangers, 0); });
}

TEST_F(SocialWindows, IgnoredPlayersAreHeardNowhere) {
    EnterWorld(SERVER_TOWN);
    RunOnAuthServer([](ServerLink& link) {
        constexpr u32 id = 101;
        link.Send(AUTH_MSG_FRIEND, id, SERVER_TOWN, FRIEND_IGNORED, FRIEND_ONLINE, u"Pell Harrow");
        link.Send(AUTH_MSG_FRIEND_RENAMED, id, u"Pell Harrow", u"Wren Ashby");
    });
    ASSERT_TRUE(WaitUntil([] { return FriendFindByName(u"Wren Ashby"); }));
    const auto speakIn = [&](u32 channel) {
        return [=, this](const char16_t* sender) {
            Receive(MSG_TEXT, ServerLiteral(u"Hello").c_str());
            Receive(MSG_TEXT_FROM_NAME, channel, sender, u"");
        };
    };
    const auto whisperFromAfar = [&](const char16_t* sender) {
        RunOnAuthServer([=](ServerLink& link) { link.Send(AUTH_MSG_WHISPER, 0, sender, u"Hello"); });
    };
    const struct { const char16_t* stranger; std::function<void(const char16_t* sender)> speak; } cases[] = {
        {u"Hob Tanner", speakIn(CHAT_ALL)}, {u"Ida Corrin", speakIn(CHAT_WHISPER)}, {u"Tam Birchley", whisperFromAfar}};
    for (const auto& [stranger, speak] : cases) {
        for (const char16_t* sender : {u"Pell Harrow", u"Wren Ashby", stranger})
            speak(sender);
        EXPECT_TRUE(WaitForText(StrToUtf8(stranger)));
        EXPECT_FALSE(IsDrawn("Pell Harrow") || IsDrawn("Wren Ashby")) << GetDrawing();
    }
}

TEST_F(SocialWindows, ObserversReceiveWhispers) {
    EnterWorld();
    RunOnServer([](ServerLink& link) {
        link.CancelScheduled();
        link.Send(MSG_INSTANCE, 0, SERVER_MEADOW, MS_COMBAT, 1, 0, true);       // 0: the player has no character there
        link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    });
    ASSERT_TRUE(WaitForText("Guided camera"));
    Receive(MSG_TEXT, ServerLiteral(u"Who wins?").c_str());
    Receive(MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), u"Hob Tanner", u"");
    net.Do([] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(u"Hob Tanner")) << "gets the reply"; });
}

// The auth server doesn't answer requests to add a friend, unless the test does.
TEST(Friends, NamesCanBeAddedWhileRequestIsPending) {
    std::vector<u32> requestIds;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      if (link.Kind() != ServerKind::Auth || record[0] != AuthFriendWithName.MsgCode)
                          return false;
                      requestIds.push_back(record[1]);
                      return true;
                  }});
    player.EnterWorld();
    player.OpenWindow(GM_WINDOW_FRIENDS);
    for (const char16_t* name : {u"Pell Harrow", u"Ida Corrin"}) {
        player.Click("Type a name to add");
        player.Type(name);
        player.PressKey(EvtKeyEnter);
        EXPECT_TRUE(player.WaitForLog(StrToUtf8(name))) << GetDrawing();
    }
    player.RunOnAuthServer([&](ServerLink& link) {
        link.Send(AUTH_MSG_RESULT, requestIds.at(1), GcResultPortalNoAccount);
    });
    EXPECT_TRUE(player.WaitForText("\"Ida Corrin\"")) << "a refused name can be corrected";

    // Tab leads to the box for ignored players.
    player.Click("\"Ida Corrin\"");
    player.PressKey(EvtKeyTab);
    player.Type(u"Tam Birchley");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForLog("Tam Birchley")) << GetDrawing();
    EXPECT_FALSE(IsDrawn("Tam Birchley"));
    player.net.AdvanceTime(5000);
    EXPECT_TRUE(player.WaitForText("\"Tam Birchley\"")) << "the name returns if no response arrives";
}

TEST_F(SocialWindows, ReportStartsWithThePreviousReason) {
    constexpr const char* title = "Why do you want to report Hob Tanner?";
    const auto openReport = [&](u32 isInParty) {
        const ReportPlayerMsg report = {isInParty, u"Hob Tanner"};
        net.Do([&] { NotifyWindows(UI_MSG_REPORT_PLAYER, report); });
        EXPECT_TRUE(WaitForText(title));
    };
    EnterWorld();
    openReport(true);
    Click("Letting the team down");
    PressKey(EvtKeyEscape);
    EXPECT_TRUE(WaitUntilNotDrawn(title));
    openReport(true);
    Click("\"Report\"");
    EXPECT_TRUE(WaitForLog("\"Hob Tanner\", 3"));
    openReport(false);
    Click("\"Report\"");
    EXPECT_TRUE(WaitForLog("\"Hob Tanner\", 2")) << "reason 3 is only for members of the player's party";
}

TEST_F(SocialWindows, RepliesGoToTheLastWhisperer) {
    EnterWorld();
    OpenChat();
    Click("\"Whisper\"");                           // no recipient yet
    PressKey(EvtKeyTab);
    Type(u"Who is there?");
    PressKey(EvtKeyEnter);
    Type(u"Ida Corrin");
    PressKey(EvtKeyEnter);
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("Ida Corrin,Who is there?"));
    net.Do([] { NotifyWindows(UI_MSG_WHISPER_TO, u"Ida Corrin"); });
    Type(u"Are you there?");
    PressKey(EvtKeyEnter);
    net.Do([] {
        ChatEditNoteWhisper(u"Hob Tanner");
        GmViewOnKeyDown({GM_KEY_REPLY});
    });
    Type(u"Coming");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("Hob Tanner,Coming")) << net.Log();
}

TEST_F(SocialWindows, AutocompleteSuggestsOnlyPreviousRecipients) {
    EnterWorld();
    const auto receiveWhisper = [&](const char16_t* name) {
        Receive(MSG_TEXT, ServerLiteral(name).c_str());
        Receive(MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), name, u"");
        net.Do([=] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(name)); });
    };
    const auto reply = [&](const char16_t* typedName, const std::string& recipient) {
        net.Do([] { GmViewOnKeyDown({GM_KEY_REPLY}); });
        if (*typedName) {
            PressKey(EvtKeyTab);
            Type(typedName);
            PressKey(EvtKeyEnter);
        }
        Type(u"Hello");
        PressKey(EvtKeyEnter);
        EXPECT_TRUE(WaitForLog('"' + recipient + ",Hello")) << StrToUtf8(typedName);
        net.ClearLog();
    };
    receiveWhisper(u"Ida Corrina");
    reply(u"Ida Corrin", "Ida Corrin");
    reply(u"", "Ida Corrina");
    reply(u"Pell Harrow", "Pell Harrow");
    receiveWhisper(u"Pell Harrow");
    receiveWhisper(u"Ida");
    reply(u"Ida", "Ida Corrina");
    reply(u"Pe", "Pell Harrow");
}

TEST_F(SocialWindows, WhisperRecipientsIgnoreCase) {
    EnterWorld(SERVER_TOWN);
    Say(u"\"sorrel finch,Will you come along?");
    EXPECT_TRUE(WaitForText("Gladly!"));
}

TEST_F(SocialWindows, HeroKeysAndFlagsFollowThePartyOrder) {
    constexpr u32 other = 2, otherAgent = 80, level = 12, window = GM_WINDOW_HERO_COMMANDER + 1;
    constexpr u32 windowPlacement = 51;                 // of the second commander
    const auto isOpen = [] { return GmViewGetWindow(window) != 0; };
    EnterWorld();
    AddFollowers();
    net.Do([] { PrSetWindowVisible(windowPlacement, true); });
    RunOnServer([&](ServerLink& link) {
        ServerAddCharacter(link, {otherAgent, 100'910, CHARACTER_GUARD_FILE, {-90, 60}, 0, SERVER_PLAYER_GROUP, level});
        link.Send(MSG_HERO_AVAILABLE, other, level, 3, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
        link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, otherAgent, other, level);
        link.Send(MSG_HERO_ACTIVATED, other, otherAgent, 0, 0);
    });
    EXPECT_TRUE(WaitUntil(isOpen)) << "the window was open on the last map";
    EXPECT_TRUE(WaitForText("\"Corvin Ashby\"")) << "the character joined the party's list before it was a hero";
    net.Do([] {
        constexpr Vec2 point = {100, 100};
        FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_COMMAND_KEY, 2);
        FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_PLACE_AT_WORLD_POINT, &point);
    });
    EXPECT_TRUE(WaitForLog(" 80, 100, 100")) << net.Log();
    Receive(MSG_HERO_LEFT, SERVER_PARTY, SERVER_PLAYER, HERO);
    net.Do([&] {
        EXPECT_TRUE(isOpen()) << "the window of the second hero must stay open";
        GmViewOnKeyDown({GM_KEY_COMMAND_HERO});
        EXPECT_FALSE(isOpen());
    });
    const Vec2 hero = FindText("\"Corvin Ashby\""), button = hero - Vec2{107, 0};       // in the party window
    net.Window().Click(button.x, button.y);
    EXPECT_TRUE(WaitUntil(isOpen));
}

TEST_F(SocialWindows, CommandWindowsControlHeroesAndPets) {
    EnterWorld();
    AddFollowers();
    net.Do([] {
        NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, 1);
        NotifyWindows(UI_MSG_PET_COMMANDER_OPEN, PET);
    });
    EXPECT_TRUE(WaitForText("Pip"));
    const Vec2 guardButton = GetCentre(FindFrame(GM_WINDOW_HERO_COMMANDER, {HERO_GUARD}));
    net.Window().Move(guardButton.x, guardButton.y);
    net.Window().Run(350);
    net.Window().Press();
    EXPECT_TRUE(WaitUntilSent(REQUEST_HERO_MODE)) << "sent while the button is still down";
    net.Window().Release();
    net.ClearLog();
    net.Window().Click(guardButton.x, guardButton.y, 2);
    EXPECT_EQ(CountSent(REQUEST_HERO_MODE), 1u) << "a double click sends one request";
    Receive(MSG_PET_RENAMED, PET, u"\x108\x107Rex\x1");
    const Vec2 fightButton = GetCentre(FindFrame(GM_WINDOW_PET_COMMANDER, {HERO_FIGHT}));
    net.Window().Move(fightButton.x, fightButton.y);
    EXPECT_TRUE(WaitForText("Make Rex concentrate on"));
    Receive(MSG_PARTY_CAN_REDIRECT);
    Receive(MSG_NOTICE_TEXT, ServerEncoded(100'911).c_str());
    Receive(MSG_NOTICE);
    SaveScreenshot("Commanders");

    // A condition that ends while its bearer is out of sight isn't shown when the bearer returns.
    constexpr u32 condition = 0x2;
    const std::string conditionIcon = "@143004";
    net.Do([] { AgentViewCharStateFlags(HERO, condition); });
    EXPECT_TRUE(WaitForText(conditionIcon));
    RunOnServer([](ServerLink& link) {
        link.Send(MSG_AGENT_REMOVED, HERO);
        ServerAddAgent(link, HERO, AG_CHARACTER, CHAR_DEFINITION_NPC + HERO, {-90, 20}, SERVER_PLAYER_GROUP);
    });
    EXPECT_TRUE(WaitUntilNotDrawn(conditionIcon));
    EXPECT_TRUE(WaitForText("2: Rex"));
    Receive(MSG_HERO_LEFT, SERVER_PARTY, SERVER_PLAYER, HERO);
    Receive(MSG_HERO_DEACTIVATED, HERO);
    EXPECT_TRUE(WaitForText("1: Rex")) << "pets are numbered after the heroes";
    SaveScreenshot("PetAlone");
    Receive(MSG_PET_REMOVED, PET);
    EXPECT_TRUE(WaitUntil([] { return !GmViewGetWindow(GM_WINDOW_PET_COMMANDER); }));
}

TEST_F(SocialWindows, ReleasingAPetsTargetDoesNotTargetAnAlly) {
    EnterWorld();
    AddFollowers();
    Receive(MSG_HERO_MODE, PET, HERO_AVOID);
    Receive(MSG_HERO_TARGET, PET, SERVER_FOE);
    Receive(MSG_HERO_MODE, PET, HERO_FIGHT);
    net.Do([&] {
        AgentViewSelect(SERVER_WARDEN);
        NotifyWindows(UI_MSG_PET_COMMANDER_OPEN, PET);
    });
    EXPECT_TRUE(WaitForText("Pip"));
    const Vec2 fightButton = GetCentre(FindFrame(GM_WINDOW_PET_COMMANDER, {HERO_FIGHT}));
    net.Window().Click(fightButton.x, fightButton.y);
    net.Window().Press(EvtButtonLeft, true);
    net.Window().Release();
    const auto format = [](u32 value) { return StrFormat("%u, %u", PET, value); };
    EXPECT_TRUE(WaitUntilSent(REQUEST_HERO_TARGET, format(0)));
    EXPECT_TRUE(WaitUntilSent(REQUEST_HERO_MODE, format(HERO_AVOID))) << "the mode before it had a target";
    EXPECT_EQ(CountSent(REQUEST_HERO_TARGET, format(SERVER_WARDEN)), 0u);
}

TEST_F(SocialWindows, SpeechIsLoggedInTheChatImmediately) {
    EnterWorld();
    const std::u16string name = ServerEncoded(100'900), text = ServerEncoded(100'911);
    for (u32 i = 0; i < 2; ++i)                     // the second one is only drawn after the first one
        Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, name.c_str(), 0, text.c_str());
    net.Do([&] {
        size_t count = 0;
        for (u32 cursor = 0; const ChatLogLine* line = ChatLogNext(cursor);)
            count += line->text.find(text) != text.npos;
        EXPECT_EQ(count, 2u);
    });
}

TEST_F(SocialWindows, EmptyMinionsWindowHasItsMinimumHeight) {
    constexpr f32 minHeight = 50;
    EnterWorld();
    OpenWindow(GM_WINDOW_MINIONS);
    EXPECT_TRUE(
        WaitUntil([] { return FrameGetGeometry(GmViewGetWindow(GM_WINDOW_MINIONS)).size.height == minHeight; }));
}

TEST_F(SocialWindows, SurviveRandomMessages) {
    EnterWorld(SERVER_TOWN);
    AddFollowers();
    AddPlayer(2, u"Tam Birchley");
    CRandom random(TestSeed());
    for (u32 round = 0; round < 60; ++round) {
        net.Do([&] {
            GuildContextGet().selectedPage = round % 4;
            for (u32 window : {GM_WINDOW_GUILD, GM_WINDOW_PARTY_SEARCH, GM_WINDOW_MINIONS})
                GmViewOpenWindow(window);
            TestGameServer server(TestGameServer::Beside{});
            for (u32 i = 0; i < 100; ++i)
                server.SendRandomMessage(i % 2 ? PyMsgTables : GuMsgTables, random);
        });
        net.AdvanceTime(50);
    }
}

TEST_F(SocialWindows, GuildPagesShowChangesFromTheServer) {
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_GUILD);
    EXPECT_TRUE(WaitForText("Members (0 of 1 online)"));
    EXPECT_TRUE(WaitForText("3 hours"));
    SaveScreenshot("GuildMembers");
    Receive(MSG_GUILD_MEMBER_LEFT, u"Pell Harrow");
    EXPECT_TRUE(WaitUntilNotDrawn("Pell Harrow"));

    Click("\"News\"");
    Click("\"Edit\"");
    Type(u"Hush! ");
    Receive(MSG_GUILD_MESSAGE, u"Another word", u"Maud Ferrow");
    SaveScreenshot("GuildNews");
    Click("\"OK\"");
    EXPECT_TRUE(WaitForLog("Hush! ")) << "a new message from the server must not replace the typed text";
    Click("\"Edit\"");
    Type(u"Quiet! ");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("Quiet! "));

    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    Receive(MSG_GUILD, 2, OTHER_KEY, u"Mill Wardens", u"Mill", 40, 0, 0x58, 0x18, 0xFF, 4, 3, 2, 2, 4, 900, 0, 0,
            0, 0);
    Receive(MSG_ALLIED_GUILD, 2, OTHER_KEY, GUILD_ALLY_MEMBER, 45'100);
    Click("\"Alliance\"");
    Click("Mill Wardens");
    SaveScreenshot("GuildAlliance");
    Click("\"Expel\"");
    Click("\"Yes\"");
    EXPECT_TRUE(WaitForText("cannot be done for Mill Wardens"));
}

TEST_F(SocialWindows, TravelsToTheGuildHallAndBack) {
    EnterWorld(SERVER_TOWN);
    for (const auto& [button, map] : {std::pair{"\"Guild hall\"", SERVER_HALL}, {"\"Leave the hall\"", SERVER_TOWN}}) {
        OpenWindow(GM_WINDOW_GUILD);
        Click(button);
        ASSERT_TRUE(WaitUntil([&] { return MsCliGetMapId() == map && GmViewGetFrame(); })) << button;
        SaveScreenshot(map == SERVER_HALL ? "GuildHall" : "GuildHallLeft");
    }
}

// The server may send the guild that owns the hall after the world.
TEST_F(SocialWindows, HallIsTitledWithItsOwner) {
    constexpr u32 ally = SERVER_GUILD + 1;
    EnterWorld(SERVER_HALL);
    SendGuild(*this, {ally, u"Mill Wardens"});
    Receive(MSG_HALL_OWNER, ally);
    EXPECT_TRUE(WaitForText("Mill Wardens (Tag)")) << GetDrawing();
    SaveScreenshot("HallTitle");
}

TEST_F(SocialWindows, ShowsGuildInvitationsWithoutAGuild) {
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_GUILD);
    Receive(MSG_NO_GUILD);
    Receive(MSG_GUILD_INVITATION, OTHER_KEY, u"Mill Wardens", u"Mill", u"Ida Corrin", 0, 45'100,
            GUILD_INVITE_MEMBER);
    Receive(MSG_GUILD_INVITATION, OTHER_KEY, u"Mill Wardens", u"Mill", u"Ida Corrin", 7 * 60 + 1, 45'100,
            GUILD_INVITE_GUEST);
    EXPECT_TRUE(WaitForText("59 minutes left"));
    SaveScreenshot("GuildInvitations");
    Click("\"Decline\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_DECLINE_GUILD_INVITATION));
    Receive(MSG_GUILD_INVITATION_COUNT, 2, GUILD_INVITE_MEMBER);
    TravelTo(SERVER_CAMP);
    EXPECT_TRUE(WaitForText("Guild invitations waiting for you: 2."));
}

TEST_F(SocialWindows, VendorsOfferGuildServices) {
    EnterWorld(SERVER_TOWN);
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_PRICE, VENDOR_GUILD_CAPE, 0);
    for (u32 i = 0; i < 10; ++i)
        net.Window().Run(150);                      // as on a slow machine
    net.Do([] {
        enum : u32 { EMBLEMS = 3 };
        const HFrame pages = FrameGetChild(GmViewGetWindow(GM_WINDOW_VENDOR), 0),
                     designer = HFrame(FrameSendMessage(pages, CTL_PAGE_GET, 0)),
                     view = FrameGetChild(FrameGetChild(designer, EMBLEMS), 0);
        const u32 emblem = GuCliGetGuildTabard(0)->symbol;
        EXPECT_EQ(CtlViewGetHorzScroll(view).position, CtlFrameListGetItemRect(CtlViewGetContent(view), emblem).left);
    });
    SaveScreenshot("Cape");
    Click("\"Random\"");
    Click("\"Accept\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_CHANGE_CAPE));

    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_TWO_VALUES, VENDOR_GUILD_SERVICE, ~0u, 0x4);
    EXPECT_TRUE(WaitForText("In the hall"));
    SaveScreenshot("HallServices");

    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_ONE_VALUE, VENDOR_GUILD_FACTION, 0);
    EXPECT_TRUE(WaitForText("not sworn"));
    u8 key[16];
    net.Do([&] {
        u32 cursor = 0;
        std::ranges::copy(GuCliNextAllianceEntry(cursor)->key, key);
    });
    Receive(MSG_ALLIED_GUILD_LEFT, key);                                // the guild leaves its alliance
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 70);
    Receive(MSG_COUNTER_CHANGED, u32(COUNTER_FACTION_1), 5000);
    EXPECT_TRUE(WaitForText("alliance of Lantern Keepers"));

    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_PRICE, VENDOR_GUILD_REGISTER, 0);
    EXPECT_TRUE(WaitForText("You belong to Lantern Keepers"));
    Receive(MSG_NO_GUILD);
    Type(u"Mill Wardens");
    PressKey(EvtKeyTab);
    Type(u"Mill");
    SaveScreenshot("Registrar");
    Click("\"Accept\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_FOUND_GUILD));
    Receive(MSG_DEAL_FAILED, VENDOR_GUILD_REGISTER, 14);
    EXPECT_TRUE(WaitForText("No guild may be called Mill Wardens"));
}

TEST_F(SocialWindows, OfficersCanPromoteAndInvite) {
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_GUILD);
    const Vec2 name = FindText("\"Pell Harrow\"");
    net.Window().Move(name.x, name.y);
    EXPECT_TRUE(WaitForText("Invited by Maud Ferrow"));
    net.Window().Click(FindText("@151338").x, name.y);
    EXPECT_TRUE(WaitForText("Expel Pell Harrow"));
    EXPECT_FALSE(IsDrawn("Hand the guild over"));
    Click("Make Pell Harrow an officer");
    Click("\"Yes\"");
    EXPECT_TRUE(WaitForText("cannot be done for Pell Harrow"));
    Click("\"OK\"");

    const Vec2 addButton = FindText("\"+\"");
    net.Window().Click(addButton.x - 60, addButton.y);
    Type(u"Ida Corrin");
    PressKey(EvtKeyEnter);
    Click("\"Yes\"");
    EXPECT_TRUE(WaitForLog("Ida Corrin"));

    Click("Members (0 of 1");
    EXPECT_TRUE(WaitUntilNotDrawn("\"Pell Harrow\""));
}

TEST_F(SocialWindows, DonationsRequireTheExactCharacterName) {
    EnterWorld(SERVER_TOWN);
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 700);
    Receive(MSG_COUNTER_CHANGED, COUNTER_FACTION_1, 4999);
    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_ONE_VALUE, VENDOR_GUILD_FACTION, 0);
    EXPECT_TRUE(WaitForText("You are nearly there"));
    Receive(MSG_COUNTER_CHANGED, COUNTER_FACTION_1, 1);
    Click("Your name");
    Type(u"Ada practice");
    PressKey(EvtKeyEnter);
    Click("\"Give\"");
    Click("Ada practice");
    PressKey(EvtKeyEnd);
    for (u32 i = 0; i < std::strlen("practice"); ++i)
        PressKey(EvtKeyBackspace);
    Type(u"Practice");
    SaveScreenshot("Faction");
    EXPECT_EQ(CountSent(REQUEST_DONATE_TO_FACTION), 0u);
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitUntilSent(REQUEST_DONATE_TO_FACTION));
    net.ClearLog();
    Receive(MSG_DEAL_DONE, VENDOR_GUILD_FACTION);
    Click("\"Give\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_DONATE_TO_FACTION));
    net.ClearLog();
    Receive(MSG_DEAL_DONE, VENDOR_GUILD_FACTION);
    net.Window().Press(EvtButtonLeft, 1);           // the second half of a double click
    net.Window().Release();
    EXPECT_EQ(CountSent(REQUEST_DONATE_TO_FACTION), 0u);
}

TEST_F(SocialWindows, UnsentChatSurvivesCalledTargetsAndTravel) {
    EnterWorld();
    AddPlayer(2, u"Tam Birchley");
    Receive(MSG_PLAYER_JOINED, SERVER_PARTY, 2, 1);
    Say(u"Before the journey");
    EXPECT_TRUE(WaitForText("Before the journey"));
    net.Do([] { GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_COLLAPSE); });    // hides the filters, one of which is "Party"
    PressKey(EvtKeyEnter);
    Click("\"Party\"");
    Type(u"Wait ");
    for (u32 key : {EvtKeyDown, EvtKeyUp, EvtKeyDown})          // looks at a previous line
        PressKey(key);
    Receive(MSG_CALLED_TARGET, 2, SERVER_FOE);
    Type(u"for ");

    TravelTo(SERVER_TOWN);
    Type(u"me");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("#Wait for me")) << "still to the party";
    net.Do([] { NotifyWindows(UI_MSG_WHISPER_TO, u"Ida Corrin"); });
    Type(u"Where are ");
    TravelTo(SERVER_MEADOW);
    Type(u"you?");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("Ida Corrin,Where are you?")) << "still to Ida";
    OpenChat();
    EXPECT_TRUE(WaitForText("Before the journey"));
}

TEST_F(SocialWindows, ChatFiltersSwearWordsAndOpensTemplates) {
    EnterWorld();
    net.Do([] { PrSetChatFilterLevel(2); });
    Say(u"#[LFG] with [this;one]; [ and [Bare;OQAAAAAAAAAAAAAA], [Mine;OQQAQBAkBByCyDyEyFyAAA], bullshit");
    EXPECT_TRUE(WaitForText("----"));
    EXPECT_FALSE(IsDrawn("bullshit"));
    EXPECT_TRUE(IsDrawn("[LFG] with [this;one]; [ and ")) << GetDrawing();
    EXPECT_TRUE(IsDrawn("\"Bare\"")) << GetDrawing();
    OpenChat();                                     // links only work in the open chat
    Click("Skills:");                               // of the second template
    EXPECT_TRUE(WaitForText("OQQAQBAkBByCyDyEyFyAAA"));
}

// The sender isn't here. Otherwise, the line would also be drawn above the character's head.
TEST_F(SocialWindows, PlayersCannotFakeSystemMessages) {
    EnterWorld();
    const std::pair<const char16_t*, const char*> lines[] = {
        {u"bye\nAda gave you 5 platinum.", "bye Ada gave you 5 platinum."},
        {u"bye<p>Ada gave you 6 platinum.", "bye<p>Ada gave you 6 platinum."},
    };
    for (const auto& [line, shown] : lines) {
        Receive(MSG_TEXT, Query([&] { return std::u16string(TextEncodePlain(line)); }).c_str());
        Receive(MSG_TEXT_FROM_NAME, CHAT_ALL, u"Hob Tanner", u"");
        EXPECT_TRUE(WaitForText(shown)) << GetDrawing();
    }
}

// Includes messages that arrive during the character selection.
TEST_F(SocialWindows, ChatShowsMessagesFromAuthServer) {
    constexpr u8 letters[][16] = {{1}, {2}, {3}};
    LogIn();
    RunOnAuthServer([&](ServerLink& link) {
        link.Send(AUTH_MSG_SERVER_NOTICE, 0, 0, u"Down at <b>nine</b>", u"Back at ten");
        link.Send(AUTH_MSG_LETTER, 0, 0, letters[0], u"Ida Corrin", u"", u"Come <b>by");
        link.Send(AUTH_MSG_LETTERS_END, 0);
    });
    Click("\"Play\"");
    for (const char* text : {"Down at <b>nine</b>", "Back at ten", "\"Ida Corrin\"", "Come <b>by"})
        EXPECT_TRUE(WaitForText(text)) << text << "\n" << GetDrawing();
    RunOnAuthServer([&](ServerLink& link) {
        link.Send(AUTH_MSG_WHISPER, 0, u"Hob Tanner", u"Here too");
        link.Send(AUTH_MSG_NEW_LETTER, 0, 0, letters[1], u"Tam Birchley", u"", u"A letter");
        link.Send(AUTH_MSG_NEW_LETTER, 0, 0, letters[2], u"", u"", u"<c=#ff0000>From nobody");
    });
    Receive(MSG_SERVER_NOTICE, 0, 0, u"Down now", u"");
    for (const char* text : {"Here too", "A letter", "\"?\"", "<c=#ff0000>From nobody", "Down now"})
        EXPECT_TRUE(WaitForText(text)) << text << "\n" << GetDrawing();
    net.Do([] { EXPECT_EQ(ChatEditGetLastWhisper(), std::u16string(u"Tam Birchley")) << "gets the reply"; });
    SaveScreenshot("Notices");
}

// All characters of an account share its friends and letters. Unread letters also remain after a log-out.
TEST_F(SocialWindows, FriendsAndLettersBelongToTheAccount) {
    constexpr u8 letter[16] = {1};
    const auto logIn = [&] {
        LogIn(u"crowd@practice");
        RunOnAuthServer([&](ServerLink& link) {
            link.Send(AUTH_MSG_LETTER, 0, 0, letter, u"Ida Corrin", u"", u"Come by");
            link.Send(AUTH_MSG_LETTERS_END, 0);
        });
    };
    logIn();
    net.Do([] {
        FriendAdd(u"Hob Tanner", u"", FRIEND_FRIEND);
        FriendAdd(u"Sorrel Finch", u"", FRIEND_FRIEND);
    });
    const auto areFriendsListed = [] {              // only Sorrel Finch is in the practice world
        const FriendRecord *hob = FriendFindByName(u"Hob Tanner"), *sorrel = FriendFindByName(u"Sorrel Finch");
        return hob && sorrel && hob->status == FRIEND_OFFLINE && sorrel->status == FRIEND_ONLINE;
    };
    ASSERT_TRUE(WaitUntil(areFriendsListed));
    Click("\"Log out\"");
    ASSERT_TRUE(WaitUntil([] { return !FriendCount(FRIEND_FRIEND); }));
    logIn();
    PlayCharacter("Bram Willow");
    EXPECT_TRUE(WaitForText("Come by")) << GetDrawing();
    net.Do([&] { EXPECT_TRUE(areFriendsListed()); });
}

TEST_F(SocialWindows, WhispersAfterLogoutAreDiscarded) {
    LogIn(u"bea@practice");
    net.Do([] { PrSetString(PrStringEmail, u""); });
    Click("\"Log out\"");
    RunOnAuthServer([](ServerLink& link) { link.Send(AUTH_MSG_WHISPER, 0, u"Hob Tanner", u"Only for Bea"); });
    EnterWorld();
    Receive(MSG_SERVER_NOTICE, 0, 0, u"Down now", u"");
    EXPECT_TRUE(WaitForText("Down now"));
    EXPECT_FALSE(IsDrawn("Only for Bea"));
}

TEST_F(SocialWindows, ChatStateIsNotSharedBetweenCharacters) {
    const auto chatAndLeave = [&](const char* name, const char* leaveButton) {
        PlayCharacter(name);
        net.Do([] {
            EXPECT_EQ(ChatEditGetText().text, u"");
            EXPECT_EQ(std::u16string(ChatEditGetLastWhisper()), u"");
            EXPECT_EQ(std::u16string(ChatEditStepHistory(ChatHistoryStep::Older, u"")), u"");
            ChatEditResetHistory();
            ChatEditNoteWhisper(u"Ida Corrin");
            PrSetString(PrStringEmail, u"");        // the next login types the account name
        });
        Say(u"It is me");
        PressKey(EvtKeyEnter);
        Type(u"Half a li");
        PressKey(LOG_OUT_KEY);
        Click(leaveButton);
        ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() != UI_SCREEN_GAME; }));
    };
    LogIn(u"crowd@practice");
    chatAndLeave("Bram Willow", "\"Change character\"");
    chatAndLeave("Ada Practice", "\"Yes\"");
    LogIn(u"ann@practice");
    chatAndLeave("Ada Practice B", "\"Yes\"");
    LogIn(u"ann@practice");                         // as after a long disconnection
    PlayCharacter("Ada Practice B");
    net.Do([] { EXPECT_EQ(ChatEditGetText().text, u"Half a li"); });
}

TEST_F(SocialWindows, ObserversCanChooseATeam) {
    EnterWorld();
    net.Do([] { PrSetFlag(PrFlagObserverParty, true); });
    RunOnServer([](ServerLink& link) {
        link.CancelScheduled();
        link.Send(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 1, 0, true);
        link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    });
    ASSERT_TRUE(WaitForText("Guided camera"));
    Receive(MSG_TEAMS, 2, 5, 50, 6, 60);
    for (u32 team : {5, 6}) {
        Receive(MSG_TEAM_PARTY, team, 0, team - 4, 0, 0, team == 5 ? u"Otters" : u"Herons");
        Receive(MSG_PARTY, team);
        Receive(MSG_HENCHMAN_JOINED, team, team == 5 ? SERVER_WARDEN : SERVER_FOE, u"\x101", 1, 20);
    }
    constexpr u32 banner = 9;
    Receive(MSG_TEAM_GUILD, 5, 0, 0, 0, 0, 0, banner, 0, 1, 1000, u"Otters", u"OTT");
    Receive(MSG_PARTIES_END);
    net.Do(FrameEndAnimations);
    EXPECT_TRUE(WaitForText("Otters"));
    SaveScreenshot("ObservedParty");
    // The selected team's button is drawn last.
    constexpr f32 nextButton = 25, newWindowButton = 32;
    const Vec2 firstButton = FindText("@917004");
    net.Window().Click(firstButton.x + nextButton, firstButton.y);
    EXPECT_TRUE(WaitUntilNotDrawn("Otters"));
    EXPECT_TRUE(WaitForText("Herons"));

    // Open another window for the other team.
    net.Window().Click(firstButton.x + nextButton + newWindowButton, firstButton.y);
    SaveScreenshot("ObservedParties");
    const Vec2 secondButton = FindText("@917004");
    EXPECT_GT(std::abs(secondButton.x - firstButton.x), 2 * nextButton);
    net.Window().Click(secondButton.x - nextButton, secondButton.y);
    EXPECT_TRUE(WaitForText("Otters"));
    EXPECT_TRUE(IsDrawn("Herons"));
}
