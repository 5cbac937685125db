#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlProgress.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstKey.h"
#include "Net/Conn/MsgNames.h"
#include "Net/Conn/PyMsg.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Game/Followers.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/UiLanguage.h"

// The party window and the party search.

namespace {

class PartyWindowTest : public testing::Test, protected Player {
protected:
    explicit PartyWindowTest(u32 lagMs = 0) : Player(0, {.lagMs = lagMs}) {}

    void ClickAt(Vec2 position) { net.Window().Click(position.x, position.y); }
    f32 GetHeight() {
        AdvanceTime(200);
        return GetGeometry(GetChild(GM_CHILD_PARTY)).size.height;
    }
    void ReceiveInvitation(u32 party, const char16_t* leader) {
        RunOnServer([=](ServerLink& link) {
            link.Send(MSG_PARTY, party);
            link.Send(MSG_PLAYER_NAME, party, leader);
            link.Send(MSG_PLAYER_JOINED, party, party, 1);
            link.Send(MSG_INVITED_BY_PARTY, party);
        });
    }
};
struct SlowPartyWindowTest : PartyWindowTest {
    SlowPartyWindowTest() : PartyWindowTest(500) {}
};

}  // namespace

TEST_F(SlowPartyWindowTest, DoubleClickStartsMissionOnce) {
    EnterWorld(SERVER_CAMP);
    const Vec2 button = FindText("\"Begin the mission\"");
    const auto waitForPending = [&](bool isPending) {
        return WaitUntil([=] { return PyCliIsEntryPending() == isPending; });
    };
    const auto clickAgain = [&] {
        net.Window().Press(EvtButtonLeft, true);
        net.Window().Release();
        net.Window().Run();
    };
    ClickAt(button);
    EXPECT_TRUE(waitForPending(true));
    clickAgain();
    AdvanceTime(1100);
    EXPECT_EQ(CountSent(PyMsgSendCancelEnter.MsgCode), 0u);
    EXPECT_FALSE(IsDrawn("\"Begin the mission\"")) << "the button cancels the mission now";
    ClickAt(button);
    EXPECT_TRUE(waitForPending(false));
    clickAgain();
    EXPECT_TRUE(WaitForText("\"Begin the mission\""));
    EXPECT_EQ(CountSent(PyMsgSendEnterMap.MsgCode), 1u);
}

TEST_F(PartyWindowTest, CancelledCountdownDoesNotShortenNextOne) {
    EnterWorld(SERVER_CAMP);
    Click("\"Begin the mission\"");
    AdvanceTime(2000);
    Click("\"Cancel\"");
    Click("\"Begin the mission\"");
    AdvanceTime(4000);
    net.Do([] { EXPECT_EQ(MsCliGetInstanceType(), MS_OUTPOST); });
    AdvanceTime(2000);
    net.Do([] { EXPECT_EQ(MsCliGetInstanceType(), MS_COMBAT); });
}

// A mission can be cancelled in the party window and next to the countdown. The server answers one request at a time.
TEST_F(SlowPartyWindowTest, BothCancelButtonsWaitForAnswer) {
    EnterWorld(SERVER_CAMP);
    const Vec2 button = FindText("\"Begin the mission\"");
    const auto countEnabledButtons = [&] {
        u32 count = 0;
        net.Do([&] {
            const HFrame formation = FrameGetChild(GmViewChildFrame(GM_CHILD_PARTY), 0);
            const HFrame countdown = FrameGetChild(FrameGetChild(GmViewChildFrame(GM_CHILD_MISSION_STATUS), 0), 1);
            for (HFrame cancelButton : {FrameGetChild(formation, 0), FrameGetChild(countdown, 1)})
                count += cancelButton && FrameIsEnabled(cancelButton);
        });
        return count;
    };
    ClickAt(button);
    EXPECT_TRUE(WaitForText("\"Cancel\""));
    EXPECT_TRUE(WaitUntil([] { return PyCliIsEntryPending(); }));
    AdvanceTime(600);
    EXPECT_EQ(countEnabledButtons(), 2u);
    ClickAt(button);
    EXPECT_EQ(countEnabledButtons(), 0u);
    net.Do([] { PyCliCancelEntry(); });
    EXPECT_EQ(countEnabledButtons(), 0u) << "a refused click doesn't end the wait";
    EXPECT_TRUE(WaitUntil([] { return !PyCliIsEntryPending(); }));
    EXPECT_EQ(countEnabledButtons(), 1u);
}

TEST_F(PartyWindowTest, PromptDoesNotInterruptTyping) {
    EnterWorld(SERVER_CAMP);
    PressKey(EvtKeyEnter);
    Type(u"Wait for ");
    Receive(MSG_ENTRY_QUESTION, 1, 1, ServerEncoded(100'920).c_str());
    Type(u"me");
    net.Window().Key(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("Wait for me"));
    SaveScreenshot("PartyQuestion");
    EXPECT_EQ(CountSent(PyMsgSendEnterMap.MsgCode), 0u);
    Click("\"Yes\"");
    EXPECT_EQ(CountSent(PyMsgSendEnterMap.MsgCode), 1u);
}

TEST_F(PartyWindowTest, PromptFromServerClosesWhenMissionStarts) {
    constexpr u32 msToWait = 10'000;
    EnterWorld(SERVER_CAMP);
    Receive(MSG_ENTRY_QUESTION, 1, 1, ServerEncoded(100'920).c_str());
    ASSERT_TRUE(WaitForText("\"Yes\""));
    Receive(MSG_ENTRY_PENDING, msToWait);
    AdvanceTime(100);
    EXPECT_FALSE(IsDrawn("\"Yes\"")) << "another answer would cancel the mission";
}

TEST_F(PartyWindowTest, OneClickClosesRepeatedBattleMessage) {
    constexpr u32 aboutBattle = 8;
    EnterWorld(SERVER_CAMP);
    for (int i = 0; i < 2; ++i)
        Receive(MSG_ENTRY_QUESTION, 1, aboutBattle, ServerEncoded(100'920).c_str());
    Click("\"OK\"");
    AdvanceTime(500);
    EXPECT_FALSE(IsDrawn("\"OK\""));
}

TEST_F(PartyWindowTest, LeavingMemberDoesNotMoveButtonsUnderPointer) {
    EnterWorld(SERVER_TOWN);
    for (u32 agent = 50; agent < 53; ++agent)
        Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, agent, ServerEncoded(100'910).c_str(), 1, 20);
    AdvanceTime(500);
    const Vec2 search = FindText("\"Search\"");
    net.Window().Move(search.x, search.y);
    AdvanceTime(1000);
    Receive(MSG_HENCHMAN_LEFT, SERVER_PARTY, 50);
    AdvanceTime(100);
    EXPECT_NEAR(FindText("\"Leave\"").y, search.y, 10);
    ClickAt(search);
    AdvanceTime(500);
    EXPECT_EQ(CountSent(PyMsgSendLeave.MsgCode), 0u);
}

TEST_F(PartyWindowTest, DoubleClickInPartySearchCountsOnce) {
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Click("\"Advertise\"", 2);
    EXPECT_TRUE(WaitForText("Missions (1)"));
    Click("\"Hunting (", 2);
    AdvanceTime(200);
    EXPECT_FALSE(IsDrawn("Anybody for the south road?"));
    EXPECT_EQ(CountSent(PyMsgSendSearch.MsgCode), 1u);
    EXPECT_EQ(CountSent(PyMsgSendSearchEnd.MsgCode), 0u);
}

TEST_F(PartyWindowTest, PartySearchSelectsTopmostParty) {
    constexpr u32 lower = 0, upper = 2, first = 57;
    EnterWorld(SERVER_TOWN);
    for (const auto& [id, category] : {std::pair{first, upper}, {50u, lower}})
        Receive(MSG_LISTING, id, 1, category, 0, 0, 1, 0, u"", u"Ida Corrin", 3, 0, 12, 1);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Click("\"Join\"");
    EXPECT_TRUE(WaitForLog("\"\", 57"));
}

TEST_F(PartyWindowTest, PartySearchIsUpdatedWhenPlayerLeavesParty) {
    const char* listing = "Anybody for the south road?";
    const auto getAdvertisedSize = [] { return PyCliSearchGetRecord(PyCliSearchGetOwnId())->size; };
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Click(listing);
    Click("\"Join\"");
    ASSERT_TRUE(WaitForText("Party (2/"));
    EXPECT_FALSE(IsDrawn(listing));
    EXPECT_EQ(Query(getAdvertisedSize), 2u);
    Click("\"Leave\"");
    EXPECT_TRUE(WaitForText(listing));
    EXPECT_EQ(Query(getAdvertisedSize), 1u);
}

TEST_F(PartyWindowTest, WithdrawAndDeclineButtonsDoNotReplaceJoinButton) {
    constexpr u32 ownId = 6, id = 7;
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Receive(MSG_LISTING, id, 1, 2, 0, 0, 1, 0, u"A wolf", u"Ida Corrin", 3, 0, 12, 1);
    Click("A wolf");
    const Vec2 join = FindText("\"Join\"");
    Receive(MSG_LISTING, ownId, 1, 2, 0, 0, 1, 0, u"", u"Ada Practice", 1, 0, 20, 2);
    Receive(MSG_OWN_LISTING, ownId);
    Receive(MSG_SEARCH_REQUEST, ownId, id);
    EXPECT_TRUE(WaitForText("\"Withdraw\""));
    EXPECT_EQ(FindText("\"Join\""), join);
    Receive(MSG_SEARCH_REQUEST_ENDED, ownId, id);
    Receive(MSG_SEARCH_REQUEST, id, ownId);
    EXPECT_TRUE(WaitForText("\"Decline\""));
    EXPECT_NEAR(FindText("\"Accept\"").x, join.x, 5);
}

TEST_F(PartyWindowTest, ChoosingCategoryWithoutAdvertisementSendsNothing) {
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Click("What are you looking for?");
    Type(u"A healer");
    Click("\"Missions\"");
    Click("\"Hunting\"");
    AdvanceTime(200);
    EXPECT_EQ(CountSent(PyMsgSendSearch.MsgCode), 0u);
}

TEST_F(SlowPartyWindowTest, LastOfSeveralQuickPartyChangesWins) {
    EnterWorld(SERVER_TOWN);
    const Vec2 icon = FindText("Ada Practice") - Vec2{112, 0};
    for (const Vec2 choice : {Vec2{40, -32}, {40, -58}}) {         // "Ready" and "Not ready"
        ClickAt(icon);
        AdvanceTime(100);
        ClickAt(icon + choice);
    }
    EXPECT_EQ(CountSent(PyMsgSendReady.MsgCode), 2u);

    net.Do([] {
        PyCliSetPartyMode(true);
        PyCliSetPartyMode(false);
    });
    Receive(MSG_PARTY_MODE, 1);                     // the answer to the first request
    net.Do([] { EXPECT_FALSE(PyCliGetPartyMode()); });

    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Click("Anybody for the south road?");
    const Vec2 join = FindText("\"Join\"");
    for (u32 i = 0; i < 2; ++i)
        ClickAt(join);
    Click("\"Missions\"");
    Click("\"Hunting\"");
    EXPECT_EQ(CountSent(PyMsgSendSearchChange.MsgCode), 1u);
    EXPECT_EQ(CountSent(PyMsgSendSearch.MsgCode), 1u);
    EXPECT_EQ(CountSent(PyMsgSendSearchAccept.MsgCode), 0u);
    SaveScreenshot("Asked");
}

TEST_F(PartyWindowTest, EachNamedPlayerIsInvitedOnce) {
    EnterWorld(SERVER_TOWN);
    EXPECT_TRUE(WaitForText("\"Type a name to invite\""));
    net.Do([] { AgentViewSelect(SERVER_HIRELING); });
    const Vec2 plus = FindText("\"Dismiss\"") + Vec2{-80, 30}, box = plus + Vec2{60, 0};
    const auto invite = [&](std::u16string_view name) {
        ClickAt(box);
        Type(name);
        ClickAt(plus);
    };
    invite(u"Ida Corrin");
    net.Window().Press(EvtButtonLeft, true); // the box is empty now: this would add a hireling
    net.Window().Run();
    net.Window().Release();
    invite(u"Hob Tanner");
    EXPECT_EQ(CountSent(PyMsgSendInviteByName.MsgCode), 1u) << "invitations are sent one at a time";
    AdvanceTime(1500);
    EXPECT_TRUE(WaitForLog("\"Ida Corrin\""));
    EXPECT_TRUE(WaitForLog("\"Hob Tanner\""));
    EXPECT_EQ(CountSent(PyMsgSendInviteByName.MsgCode), 2u);
    EXPECT_EQ(CountSent(PyMsgSendAddHenchman.MsgCode), 0u);
    ClickAt(plus);
    AdvanceTime(1500);
    EXPECT_EQ(CountSent(PyMsgSendAddHenchman.MsgCode), 1u);
}

// The player can add two heroes. The second one arrives while the list is open.
TEST_F(PartyWindowTest, HeroListStaysOpenWhenAnotherHeroArrives) {
    EnterWorld(SERVER_TOWN);
    Receive(MSG_HERO_AVAILABLE, 1, 12, 3, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    Click("\"Add a hero\"");
    const Vec2 healerRow = FindText("12 Healer");
    net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(WaitUntil([] { return !PyCliGetHeroes(PARTY_OWN).empty(); }));
    AdvanceTime(200);
    EXPECT_EQ(FindText("12 Healer"), healerRow) << "the row is still under the pointer";
    SaveScreenshot("HeroList");
}

TEST_F(PartyWindowTest, MercenaryIsOfferedOnlyWhileItExists) {
    const u32 mercenary = ConstCharGetMercenaryHero(0);
    EnterWorld(SERVER_TOWN);
    Receive(MSG_HERO_AVAILABLE, mercenary, 0, 0, 0, 0, 0, 0, 0);            // an empty slot for a mercenary
    net.Do([&] { CharCliMercenarySet(mercenary, 0); });
    Click("\"Add a hero\"");
    EXPECT_TRUE(WaitForText("Ada Practice, 20 "));
    PressKey(EvtKeyEscape);
    net.Do([&] { CharCliMercenaryClear(mercenary); });
    Click("\"Add a hero\"");
    EXPECT_TRUE(WaitForText("12 Archer"));
    EXPECT_FALSE(IsDrawn(", 20 "));
}

TEST_F(PartyWindowTest, PartySearchUpdatesLevelsOfHirelings) {
    EnterWorld(SERVER_TOWN);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Click("\"Hirelings\"");
    EXPECT_TRUE(WaitForText("Level 8"));
    Receive(MSG_PROPERTY, PROPERTY_LEVEL, SERVER_HIRELING, 11);
    EXPECT_TRUE(WaitForText("Level 11"));
}

TEST_F(PartyWindowTest, KeepsHeightWhenLanguageChanges) {
    EnterWorld();
    const f32 before = GetHeight();
    for (u32 language : {TextGerman, TextEnglish}) {
        net.Do([=] { UiLanguageSet(language, UI_LANGUAGE_TEXT); });
        EXPECT_EQ(GetHeight(), before);
        Receive(MSG_OWN_PARTY, SERVER_PARTY, 1);
        EXPECT_EQ(GetHeight(), before) << "the next map's window doesn't treat it as chosen by the player";
    }
}

TEST_F(PartyWindowTest, TitleShowsAssignedHotkey) {
    EnterWorld();
    std::vector<u32> keys(ConstKeyGetDefaultBindings(), ConstKeyGetDefaultBindings() + ConstKeyCount);
    std::ranges::replace(keys, u32(GM_KEY_PARTY), 0u);
    keys[EvtKeyF12] = GM_KEY_PARTY;
    net.Do([&] { FrameSetKeyMap(ConstKeyCount, keys.data()); });
    EXPECT_TRUE(WaitUntil(
        [] { return FrameGetHotkeyText(GmViewChildFrame(GM_CHILD_PARTY)) == std::u16string_view(u"F12"); }));
}

TEST_F(PartyWindowTest, KeepsHeightChosenByPlayer) {
    constexpr u32 henchmen = 6;
    EnterWorld();
    const auto addHenchmen = [&](u32 first) {
        for (u32 agent = first; agent < first + henchmen; ++agent)
            Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, agent, ServerEncoded(100'910).c_str(), 1, 20);
    };
    const auto resize = [&](f32 height) {           // by the lower right corner
        const FrameGeometry geometry = GetGeometry(GetChild(GM_CHILD_PARTY));
        const Vec2 corner = geometry.position + Vec2{geometry.size.width - 5, 5};
        Drag(corner, corner + Vec2{0, geometry.size.height - height});
    };
    const f32 heightAlone = GetHeight();
    addHenchmen(50);
    const f32 fullHeight = GetHeight();
    EXPECT_GT(fullHeight, heightAlone + 100);
    resize(heightAlone + 50);
    EXPECT_EQ(GetHeight(), heightAlone + 50);
    addHenchmen(60);
    EXPECT_EQ(GetHeight(), heightAlone + 50);
    Receive(MSG_OWN_PARTY, SERVER_PARTY, 1);           // creates a new window, as travelling does
    EXPECT_EQ(GetHeight(), heightAlone + 50);
    resize(fullHeight + 300);
    AdvanceTime(200);
    Receive(MSG_HENCHMEN_CLEARED, SERVER_PARTY);
    addHenchmen(50);
    EXPECT_EQ(GetHeight(), fullHeight) << "the window is as high as its rows again";

    // An invitation must not move the existing buttons: its own would appear under the pointer.
    TravelTo(SERVER_TOWN);
    addHenchmen(50);
    resize(GetHeight() - 50);
    AdvanceTime(200);
    const Vec2 search = FindText("\"Search\"");
    RunOnServer([](ServerLink& link) {
        link.Send(MSG_PARTY, 9);
        link.Send(MSG_PLAYER_JOINED, 9, 9, 1);
        link.Send(MSG_INVITED_BY_PARTY, 9);
    });
    EXPECT_TRUE(WaitForText("\"Decline\""));
    AdvanceTime(200);
    EXPECT_EQ(FindText("\"Search\""), search);
}

TEST_F(PartyWindowTest, InvitationCannotBeDeclinedBeforeItIsRead) {
    EnterWorld(SERVER_TOWN);
    ReceiveInvitation(8, u"Ida Corrin");
    const Vec2 decline = FindText("\"Decline\"");
    ReceiveInvitation(9, u"Hob Tanner");
    SaveScreenshot("Invitations");
    ClickAt(decline);
    EXPECT_EQ(TakeSent(PyMsgSendDecline.MsgCode), "8");
    AdvanceTime(600);
    Receive(MSG_RECEIVED_INVITATION_ENDED, 8);
    AdvanceTime(100);
    net.Window().Press();                           // on an invitation that has only just appeared
    net.Window().Release();
    AdvanceTime(100);
    EXPECT_EQ(TakeSent(PyMsgSendDecline.MsgCode), "");
    ClickAt(decline);                               // the button hasn't moved
    EXPECT_EQ(TakeSent(PyMsgSendDecline.MsgCode), "9");
}

// At the lower edge of the screen, the window can only grow upwards.
TEST_F(PartyWindowTest, InvitationsDoNotMoveButtonsAtScreenEdge) {
    EnterWorld(SERVER_TOWN);
    const Vec2 title = FindText("\"Party (1/4)\"");
    Drag(title, title - Vec2{0, 300});
    ReceiveInvitation(8, u"Ida Corrin");
    AdvanceTime(200);
    const Vec2 decline = FindText("\"Decline\"");
    ReceiveInvitation(9, u"Hob Tanner");
    AdvanceTime(200);
    EXPECT_EQ(FindText("\"Decline\""), decline);
}

TEST_F(PartyWindowTest, KeysSelectMembersFromTopToBottom) {
    EnterWorld();
    RunOnServer([](ServerLink& link) {
        SendFollowers(link);
        link.Send(MSG_PLAYER_NAME, 2, u"Tam Birchley");          // listed below the hero
        link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, 2, 1);
    });
    AdvanceTime(200);
    for (const auto& [index, agent] : {std::pair{1u, HERO}, {0u, u32(SERVER_PLAYER_AGENT)}}) {
        net.Do([=] { GmViewOnKeyDown({GM_KEY_MEMBER + index}); });
        net.Do([=] { EXPECT_EQ(AgentViewGetSelection(), agent); });
    }
}

TEST_F(PartyWindowTest, NewMembersAreRecentContacts) {
    constexpr u32 number = 2, isPresent = 1;
    EnterWorld();
    Receive(MSG_PLAYER_NAME, number, u"Tam Birchley");
    Receive(MSG_PLAYER_JOINED, SERVER_PARTY, number, isPresent);
    EXPECT_EQ(Query([] { return FriendCount(FRIEND_PARTY_MET); }), 1u);
}

TEST_F(PartyWindowTest, UnansweredRequestsCanBeRepeated) {
    constexpr u32 canCancel = 2;
    EnterWorld();
    Receive(MSG_MISSION_EVENT, ServerEncoded(100'920).c_str(), canCancel, 0, 0);
    Click("\"Cancel\"");
    EXPECT_EQ(CountSent(PyMsgSendCancelEnter.MsgCode), 1u);
    AdvanceTime(6000);
    Click("\"Cancel\"");
    EXPECT_EQ(CountSent(PyMsgSendCancelEnter.MsgCode), 2u);

    TravelTo(SERVER_HALL);                          // the practice server doesn't answer its battle requests
    const Vec2 button = FindText("\"Challenge a guild\"");
    ClickAt(button);
    AdvanceTime(4000);
    ClickAt(button);
    EXPECT_EQ(CountSent(PyMsgSendEnterBattle.MsgCode), 1u);
    AdvanceTime(2000);
    ClickAt(button);
    EXPECT_EQ(CountSent(PyMsgSendEnterBattle.MsgCode), 2u);
}

TEST_F(PartyWindowTest, TargetKeyIsShownAtLastCalledTarget) {
    constexpr u32 companion = 2, isPresent = 1;
    EnterWorld();
    Receive(MSG_PLAYER_JOINED, SERVER_PARTY, companion, isPresent);
    Receive(MSG_CALLED_TARGET, SERVER_PLAYER, SERVER_FOE);
    const Vec2 playersKey = FindText("\"T\"");
    Receive(MSG_CALLED_TARGET, companion, SERVER_WARDEN);
    AdvanceTime(200);
    EXPECT_LT(FindText("\"T\"").y, playersKey.y);
    PressKey('T');
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_WARDEN);
    for (const auto& [arrow, target] : {std::pair{playersKey, SERVER_FOE}, {FindText("\"T\""), SERVER_WARDEN}}) {
        ClickAt(arrow);
        EXPECT_EQ(Query(AgentViewGetSelection), target);
    }
    Receive(MSG_PLAYER_LEFT, SERVER_PARTY, companion);
    AdvanceTime(200);
    EXPECT_TRUE(IsDrawn("\"T\"")) << GetDrawing();
}

TEST_F(PartyWindowTest, NamesMembersWhoAreStillTravelling) {
    constexpr u32 number = 7, agent = 70, isPresent = 0;
    EnterWorld(SERVER_TOWN);
    Receive(MSG_PLAYER_JOINED, SERVER_PARTY, number, isPresent);
    AdvanceTime(300);
    Receive(MSG_PLAYER_NAME, number, u"Hob Tanner");
    Receive(MSG_PLAYER, number, agent, 0, 0, 0, 0, u"Hob Tanner");
    Receive(MSG_SHOWN_PROFESSIONS, agent, 1, 0);
    Receive(MSG_PROPERTY, PROPERTY_LEVEL, agent, 12);
    EXPECT_TRUE(WaitForText("\"Hob Tanner\""));
    EXPECT_TRUE(WaitForText("\"12 Fighter\"")) << GetDrawing();
}

// The server has reported the member's health, but not the level.
TEST_F(PartyWindowTest, ShowsHealthOfMemberOutOfSight) {
    constexpr u32 number = 7, agent = 70, isPresent = 1;
    EnterWorld();
    Receive(MSG_PLAYER, number, agent, 0, 0, 0, 0, u"Hob Tanner");
    Receive(MSG_PLAYER_JOINED, SERVER_PARTY, number, isPresent);
    Receive(MSG_PROPERTY, PROPERTY_HEALTH_MAXIMUM, agent, 480);
    Receive(MSG_FLOAT_PROPERTY, PROPERTY_HEALTH, agent, 0.25f);
    AdvanceTime(200);
    net.Do([=] {
        enum : u32 { BODY = 0, LIST = 1, STATUS = 0, HEALTH = 3 };
        const HFrame roster = CtlViewGetContent(FrameGetChild(GmViewChildFrame(GM_CHILD_PARTY), BODY));
        const HFrame row = CtlFrameListGetItem(FrameGetChild(roster, LIST), number);
        const HFrame bar = FrameGetChild(FrameGetChild(row, STATUS), HEALTH);
        ASSERT_TRUE(bar);
        EXPECT_EQ(CtlQuery(bar, CTL_PROGRESS_GET_VALUE) * 4, CtlQuery(bar, CTL_PROGRESS_GET_MAXIMUM));
    });
}
