#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrInput.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstKey.h"
#include "Net/Conn/PyMsg.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerText.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/RequestLine.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/UiLanguage.h"

// The party window and the party search.

namespace {

class PartyWindowTest : public testing::Test {
protected:
    explicit PartyWindowTest(u32 lagMs = 0) : player(0, {.lagMs = lagMs}) {}

    void Wait(u32 ms) {
        for (u32 passed = 0; passed < ms; passed += 50)
            player.net.AdvanceTime(50);
    }
    u32 CountSent(u32 code) {
        const std::string head = StrFormat("game < %3u ", code);
        const std::string log = player.net.Log();
        u32 count = 0;
        for (size_t position = 0; (position = log.find(head, position)) != log.npos; ++position)
            ++count;
        return count;
    }
    // Returns false if the message isn't sent that many times.
    template <typename Message>
    bool WaitUntilSent(const Message& message, u32 times) {
        return player.net.WaitUntil([&] { return CountSent(message.MsgCode) == times; });
    }
    void ClickAt(Vec2 position) { player.net.Window().Click(position.x, position.y); }
    f32 GetHeight() {
        Wait(200);
        f32 height = 0;
        player.net.Do([&] { height = FrameGetGeometry(GmViewChildFrame(GM_CHILD_PARTY)).size.height; });
        return height;
    }

    Player player;
};
struct SlowPartyWindowTest : PartyWindowTest {
    SlowPartyWindowTest() : PartyWindowTest(500) {}
};

}  // namespace

TEST_F(PartyWindowTest, DoubleClickStartsMissionOnce) {
    player.EnterWorld(SERVER_CAMP);
    const Vec2 button = player.FindText("\"Begin the mission\"");
    const auto waitForPending = [&](bool isPending) {
        return player.WaitUntil([=] { return PyCliIsEntryPending() == isPending; });
    };
    const auto clickAgain = [&] {
        player.net.Window().Press(EvtButtonLeft, true);
        player.net.Window().Release();
        player.net.Window().Run();
    };
    ClickAt(button);
    EXPECT_TRUE(waitForPending(true));
    clickAgain();
    Wait(1100);
    EXPECT_EQ(CountSent(PyMsgSendCancelEnter.MsgCode), 0u);
    EXPECT_FALSE(IsDrawn("\"Begin the mission\"")) << "the button cancels the mission now";
    ClickAt(button);
    EXPECT_TRUE(waitForPending(false));
    clickAgain();
    EXPECT_TRUE(player.WaitForText("\"Begin the mission\""));
    EXPECT_EQ(CountSent(PyMsgSendEnterMap.MsgCode), 1u);
}

TEST_F(PartyWindowTest, PromptDoesNotInterruptTyping) {
    constexpr u32 prompt = 444;
    player.EnterWorld(SERVER_CAMP);
    player.PressKey(EvtKeyEnter);
    player.Type(u"Wait for ");
    player.Receive(prompt, 1, 1, ServerCoded(100'920).c_str());
    player.Type(u"me");
    player.net.Window().Key(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForLog("Wait for me"));
    player.SaveScreenshot("PartyQuestion");
    EXPECT_EQ(CountSent(PyMsgSendEnterMap.MsgCode), 0u);
    player.Click("\"Yes\"");
    EXPECT_TRUE(WaitUntilSent(PyMsgSendEnterMap, 1));
}

TEST_F(PartyWindowTest, PromptFromServerClosesWhenMissionStarts) {
    constexpr u32 prompt = 444, msToWait = 10'000;
    player.EnterWorld(SERVER_CAMP);
    player.Receive(prompt, 1, 1, ServerCoded(100'920).c_str());
    ASSERT_TRUE(player.WaitForText("\"Yes\""));
    player.Receive(MSG_ENTRY_PENDING, msToWait);
    Wait(100);
    EXPECT_FALSE(IsDrawn("\"Yes\"")) << "another answer would cancel the mission";
}

TEST_F(PartyWindowTest, OneClickClosesRepeatedBattleMessage) {
    constexpr u32 question = 444, aboutBattle = 8;
    player.EnterWorld(SERVER_CAMP);
    for (int i = 0; i < 2; ++i)
        player.Receive(question, 1, aboutBattle, ServerCoded(100'920).c_str());
    player.Click("\"OK\"");
    Wait(500);
    EXPECT_FALSE(IsDrawn("\"OK\""));
}

TEST_F(PartyWindowTest, LeavingMemberDoesNotMoveButtonsUnderPointer) {
    player.EnterWorld(SERVER_TOWN);
    for (u32 agent = 50; agent < 53; ++agent)
        player.Receive(MSG_HIRELING_JOINED, SERVER_PARTY, agent, ServerCoded(100'910).c_str(), 1, 20);
    Wait(500);
    const Vec2 search = player.FindText("\"Search\"");
    player.net.Window().Move(search.x, search.y);
    Wait(1000);
    player.Receive(MSG_HIRELING_LEFT, SERVER_PARTY, 50);
    Wait(100);
    EXPECT_NEAR(player.FindText("\"Leave\"").y, search.y, 10);
    ClickAt(search);
    Wait(500);
    EXPECT_EQ(CountSent(PyMsgSendLeave.MsgCode), 0u);
}

TEST_F(PartyWindowTest, DoubleClickInPartySearchCountsOnce) {
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("\"Advertise\"", 2);
    EXPECT_TRUE(player.WaitForText("Missions (1)"));
    player.Click("\"Hunting (", 2);
    Wait(200);
    EXPECT_FALSE(IsDrawn("Anybody for the south road?"));
    EXPECT_EQ(CountSent(PyMsgSendSearch.MsgCode), 1u);
    EXPECT_EQ(CountSent(PyMsgSendSearchEnd.MsgCode), 0u);
}

TEST_F(PartyWindowTest, PartySearchSelectsTopmostParty) {
    constexpr u32 lower = 0, upper = 2, first = 57;
    player.EnterWorld(SERVER_TOWN);
    for (const auto& [id, category] : {std::pair{first, upper}, {50u, lower}})
        player.Receive(MSG_LISTING, id, 1, category, 0, 0, 1, 0, u"", u"Ida Corrin", 3, 0, 12, 1);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("\"Join\"");
    EXPECT_TRUE(player.WaitForLog("\"\", 57"));
}

TEST_F(PartyWindowTest, WithdrawAndDeclineButtonsDoNotReplaceJoinButton) {
    constexpr u32 ownId = 6, id = 7;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Receive(MSG_LISTING, id, 1, 2, 0, 0, 1, 0, u"A wolf", u"Ida Corrin", 3, 0, 12, 1);
    player.Click("A wolf");
    const Vec2 join = player.FindText("\"Join\"");
    player.Receive(MSG_LISTING, ownId, 1, 2, 0, 0, 1, 0, u"", u"Ada Practice", 1, 0, 20, 2);
    player.Receive(MSG_OWN_LISTING, ownId);
    player.Receive(MSG_SEARCH_REQUEST, ownId, id);
    EXPECT_TRUE(player.WaitForText("\"Withdraw\""));
    EXPECT_EQ(player.FindText("\"Join\""), join);
    player.Receive(MSG_SEARCH_REQUEST_ENDED, ownId, id);
    player.Receive(MSG_SEARCH_REQUEST, id, ownId);
    EXPECT_TRUE(player.WaitForText("\"Decline\""));
    EXPECT_NEAR(player.FindText("\"Accept\"").x, join.x, 5);
}

TEST_F(PartyWindowTest, ChoosingCategoryWithoutAdvertisementSendsNothing) {
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("What are you looking for?");
    player.Type(u"A healer");
    player.Click("\"Missions\"");
    player.Click("\"Hunting\"");
    Wait(200);
    EXPECT_EQ(CountSent(PyMsgSendSearch.MsgCode), 0u);
}

TEST_F(SlowPartyWindowTest, LastOfSeveralQuickPartyChangesWins) {
    player.EnterWorld(SERVER_TOWN);
    const Vec2 icon = player.FindText("Ada Practice") - Vec2{112, 0};
    for (const Vec2 choice : {Vec2{40, -32}, {40, -58}}) {         // "Ready" and "Not ready"
        ClickAt(icon);
        Wait(100);
        ClickAt(icon + choice);
    }
    EXPECT_TRUE(WaitUntilSent(PyMsgSendReady, 2));

    player.net.Do([] {
        PyCliSetPartyMode(true);
        PyCliSetPartyMode(false);
    });
    player.Receive(MSG_PARTY_MODE, 1);              // the answer to the first request
    player.net.Do([] { EXPECT_FALSE(PyCliGetPartyMode()); });

    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("Anybody for the south road?");
    const Vec2 join = player.FindText("\"Join\"");
    for (u32 i = 0; i < 2; ++i)
        ClickAt(join);
    player.Click("\"Missions\"");
    player.Click("\"Hunting\"");
    EXPECT_TRUE(WaitUntilSent(PyMsgSendSearchChange, 1));
    EXPECT_TRUE(WaitUntilSent(PyMsgSendSearch, 1));
    EXPECT_TRUE(WaitUntilSent(PyMsgSendSearchAccept, 0));
    player.SaveScreenshot("Asked");
}

TEST_F(PartyWindowTest, EachNamedPlayerIsInvitedOnce) {
    player.EnterWorld(SERVER_TOWN);
    EXPECT_TRUE(player.WaitForText("\"Type a name to invite\""));
    player.net.Do([] { AgentViewSelect(SERVER_HIRELING); });
    const Vec2 plus = player.FindText("\"Dismiss\"") + Vec2{-80, 30}, box = plus + Vec2{60, 0};
    const auto invite = [&](std::u16string_view name) {
        ClickAt(box);
        player.Type(name);
        ClickAt(plus);
    };
    invite(u"Ida Corrin");
    player.net.Window().Press(EvtButtonLeft, true); // the box is empty now: this would add a hireling
    player.net.Window().Run();
    player.net.Window().Release();
    invite(u"Hob Tanner");
    EXPECT_TRUE(WaitUntilSent(PyMsgSendInviteByName, 1)) << "invitations are sent one at a time";
    Wait(1500);
    EXPECT_TRUE(player.WaitForLog("\"Ida Corrin\""));
    EXPECT_TRUE(player.WaitForLog("\"Hob Tanner\""));
    EXPECT_EQ(CountSent(PyMsgSendInviteByName.MsgCode), 2u);
    EXPECT_EQ(CountSent(PyMsgSendAddHenchman.MsgCode), 0u);
    ClickAt(plus);
    Wait(1500);
    EXPECT_EQ(CountSent(PyMsgSendAddHenchman.MsgCode), 1u);
}

// The player can add two heroes. The second one arrives while the list is open.
TEST_F(PartyWindowTest, HeroListStaysOpenWhenAnotherHeroArrives) {
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_HERO_AVAILABLE, 1, 12, 3, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    player.Click("\"Add a hero\"");
    const Vec2 healerRow = player.FindText("12 Healer");
    player.net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(player.WaitUntil([] { return !PyCliGetHeroes(PARTY_OWN).empty(); }));
    Wait(200);
    EXPECT_EQ(player.FindText("12 Healer"), healerRow) << "the row is still under the pointer";
    player.SaveScreenshot("HeroList");
}

TEST_F(PartyWindowTest, MercenaryIsOfferedOnlyWhileItExists) {
    const u32 mercenary = ConstCharGetMercenaryHero(0);
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_HERO_AVAILABLE, mercenary, 0, 0, 0, 0, 0, 0, 0);     // an empty slot for a mercenary
    player.net.Do([&] { CharCliMercenarySet(mercenary, 0); });
    player.Click("\"Add a hero\"");
    EXPECT_TRUE(player.WaitForText("Ada Practice, 20 "));
    player.PressKey(EvtKeyEscape);
    player.net.Do([&] { CharCliMercenaryClear(mercenary); });
    player.Click("\"Add a hero\"");
    EXPECT_TRUE(player.WaitForText("12 Archer"));
    EXPECT_FALSE(IsDrawn(", 20 "));
}

TEST_F(PartyWindowTest, PartySearchUpdatesLevelsOfHirelings) {
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("\"Hirelings\"");
    EXPECT_TRUE(player.WaitForText("Level 8"));
    player.Receive(MSG_PROPERTY, PROPERTY_LEVEL, SERVER_HIRELING, 11);
    EXPECT_TRUE(player.WaitForText("Level 11"));
}

TEST_F(PartyWindowTest, KeepsHeightWhenLanguageChanges) {
    player.EnterWorld();
    const f32 before = GetHeight();
    for (u32 language : {TextGerman, TextEnglish}) {
        player.net.Do([=] { UiLanguageSet(language, UI_LANGUAGE_TEXT); });
        EXPECT_EQ(GetHeight(), before);
        player.Receive(MSG_OWN_PARTY, SERVER_PARTY, 1);
        EXPECT_EQ(GetHeight(), before) << "the next map's window doesn't treat it as chosen by the player";
    }
}

TEST_F(PartyWindowTest, TitleShowsAssignedHotkey) {
    player.EnterWorld();
    std::vector<u32> keys(ConstKeyGetDefaultBindings(), ConstKeyGetDefaultBindings() + ConstKeyCount);
    std::ranges::replace(keys, u32(GM_KEY_PARTY), 0u);
    keys[EvtKeyF12] = GM_KEY_PARTY;
    player.net.Do([&] { FrameSetKeyMap(ConstKeyCount, keys.data()); });
    EXPECT_TRUE(player.WaitUntil(
        [] { return FrameGetHotkeyText(GmViewChildFrame(GM_CHILD_PARTY)) == std::u16string_view(u"F12"); }));
}

TEST_F(PartyWindowTest, KeepsHeightChosenByPlayer) {
    constexpr u32 henchmen = 6;
    player.EnterWorld();
    const auto addHenchmen = [&](u32 first) {
        for (u32 agent = first; agent < first + henchmen; ++agent)
            player.Receive(MSG_HIRELING_JOINED, SERVER_PARTY, agent, ServerCoded(100'910).c_str(), 1, 20);
    };
    const auto resize = [&](f32 height) {           // by the lower right corner
        FrameGeometry geometry;
        player.net.Do([&] { geometry = FrameGetGeometry(GmViewChildFrame(GM_CHILD_PARTY)); });
        const Vec2 corner = geometry.position + Vec2{geometry.size.width - 5, 5};
        player.Drag(corner, corner + Vec2{0, geometry.size.height - height});
    };
    const f32 heightAlone = GetHeight();
    addHenchmen(50);
    const f32 fullHeight = GetHeight();
    EXPECT_GT(fullHeight, heightAlone + 100);
    resize(heightAlone + 50);
    EXPECT_EQ(GetHeight(), heightAlone + 50);
    addHenchmen(60);
    EXPECT_EQ(GetHeight(), heightAlone + 50);
    player.Receive(MSG_OWN_PARTY, SERVER_PARTY, 1);    // creates a new window, as travelling does
    EXPECT_EQ(GetHeight(), heightAlone + 50);
    resize(fullHeight + 300);
    Wait(200);
    player.Receive(MSG_HIRELINGS_CLEARED, SERVER_PARTY);
    addHenchmen(50);
    EXPECT_EQ(GetHeight(), fullHeight) << "the window is as high as its rows again";

    // An invitation must not move the existing buttons: its own would appear under the pointer.
    player.TravelTo(SERVER_TOWN);
    addHenchmen(50);
    resize(GetHeight() - 50);
    Wait(200);
    const Vec2 search = player.FindText("\"Search\"");
    player.RunOnServer([](ServerLink& link) {
        link.Send(MSG_PARTY, 9);
        link.Send(MSG_PLAYER_JOINED, 9, 9, 1);
        link.Send(MSG_INVITED_BY_PARTY, 9);
    });
    EXPECT_TRUE(player.WaitForText("\"Decline\""));
    Wait(200);
    EXPECT_EQ(player.FindText("\"Search\""), search);
}

TEST_F(PartyWindowTest, InvitationCannotBeDeclinedBeforeItIsRead) {
    player.EnterWorld(SERVER_TOWN);
    player.RunOnServer([](ServerLink& link) {
        for (u32 party : {8, 9}) {
            link.Send(MSG_PARTY, party);
            link.Send(MSG_PLAYER_NAME, party, party == 8 ? u"Ida Corrin" : u"Hob Tanner");
            link.Send(MSG_PLAYER_JOINED, party, party, 1);
            link.Send(MSG_INVITED_BY_PARTY, party);
        }
    });
    const Vec2 decline = player.FindText("\"Decline\"");
    ClickAt(decline);
    EXPECT_TRUE(player.WaitForLog(RequestLine(PyMsgSendDecline.MsgCode)));
    Wait(600);
    player.Receive(MSG_INVITATION_ENDED, 8);
    player.net.Window().Press();                    // on an invitation that has only just appeared
    player.net.Window().Release();
    Wait(100);
    EXPECT_EQ(CountSent(PyMsgSendDecline.MsgCode), 1u);
    player.Click("\"Decline\"");
    EXPECT_TRUE(WaitUntilSent(PyMsgSendDecline, 2));
}

TEST_F(PartyWindowTest, KeysSelectMembersFromTopToBottom) {
    player.EnterWorld();
    player.RunOnServer([](ServerLink& link) {
        SendFollowers(link);
        link.Send(MSG_PLAYER_NAME, 2, u"Tam Birchley");          // listed below the hero
        link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, 2, 1);
    });
    Wait(200);
    for (const auto& [index, agent] : {std::pair{1u, HERO}, {0u, u32(SERVER_PLAYER_AGENT)}}) {
        player.net.Do([=] { GmViewOnKeyDown({GM_KEY_MEMBER + index}); });
        player.net.Do([=] { EXPECT_EQ(AgentViewGetSelection(), agent); });
    }
}

TEST_F(PartyWindowTest, UnansweredRequestsCanBeRepeated) {
    constexpr u32 canCancel = 2;
    player.EnterWorld();
    player.Receive(MSG_MISSION_EVENT, ServerCoded(100'920).c_str(), canCancel, 0, 0);
    player.Click("\"Cancel\"");
    EXPECT_TRUE(WaitUntilSent(PyMsgSendCancelEnter, 1));
    Wait(6000);
    player.Click("\"Cancel\"");
    EXPECT_TRUE(WaitUntilSent(PyMsgSendCancelEnter, 2));

    player.TravelTo(SERVER_HALL);                   // the practice server doesn't answer its battle requests
    const Vec2 button = player.FindText("\"Challenge a guild\"");
    ClickAt(button);
    Wait(4000);
    ClickAt(button);
    EXPECT_EQ(CountSent(PyMsgSendEnterBattle.MsgCode), 1u);
    Wait(2000);
    ClickAt(button);
    EXPECT_TRUE(WaitUntilSent(PyMsgSendEnterBattle, 2));
}

TEST_F(PartyWindowTest, TargetKeyIsShownAtLastCalledTarget) {
    constexpr u32 companion = 2, isPresent = 1;
    player.EnterWorld();
    player.Receive(MSG_PLAYER_JOINED, SERVER_PARTY, companion, isPresent);
    player.Receive(MSG_CALLED_TARGET, SERVER_PLAYER, SERVER_FOE);
    const Vec2 playersKey = player.FindText("\"T\"");
    player.Receive(MSG_CALLED_TARGET, companion, SERVER_WARDEN);
    Wait(200);
    EXPECT_LT(player.FindText("\"T\"").y, playersKey.y);
    player.Receive(MSG_PLAYER_LEFT, SERVER_PARTY, companion);
    Wait(200);
    EXPECT_TRUE(IsDrawn("\"T\"")) << GetDrawing();
}

TEST_F(PartyWindowTest, NamesMembersWhoAreStillTravelling) {
    constexpr u32 number = 7, agent = 70, isPresent = 0;
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_PLAYER_JOINED, SERVER_PARTY, number, isPresent);
    Wait(300);
    player.Receive(MSG_PLAYER_NAME, number, u"Hob Tanner");
    player.Receive(MSG_PLAYER, number, agent, 0, 0, 0, 0, u"Hob Tanner");
    player.Receive(MSG_SHOWN_PROFESSIONS, agent, 1, 0);
    player.Receive(MSG_PROPERTY, PROPERTY_LEVEL, agent, 12);
    EXPECT_TRUE(player.WaitForText("\"Hob Tanner\""));
    EXPECT_TRUE(player.WaitForText("\"12 Fighter\"")) << GetDrawing();
}
