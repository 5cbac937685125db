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
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/UiLanguage.h"

// The party's window, and the search for company.

namespace {

class PartyWindow : public testing::Test {
protected:
    explicit PartyWindow(u32 lagMs = 0) : player(0, {.lagMs = lagMs}) {}

    void Waits(u32 ms) {
        for (u32 passed = 0; passed < ms; passed += 50)
            player.net.AdvanceTime(50);
    }
    u32 Sent(u32 code) {                            // how often
        const std::string head = StrFormat("game < %3u ", code);
        const std::string log = player.net.Log();
        u32 count = 0;
        for (size_t at = 0; (at = log.find(head, at)) != log.npos; ++at)
            ++count;
        return count;
    }
    template <typename Message>
    bool HasSent(const Message& message, u32 times) {       // waits for the last of them
        return player.net.WaitUntil([&] { return Sent(message.MsgCode) == times; });
    }
    void ClicksAt(Vec2 place) { player.net.Window().Click(place.x, place.y); }
    f32 Height() {                                  // of the window
        Waits(200);
        f32 height = 0;
        player.net.Do([&] { height = FrameGetGeometry(GmViewChildFrame(GM_CHILD_PARTY)).size.height; });
        return height;
    }

    Player player;
};
struct PartyWindowOnASlowLine : PartyWindow {
    PartyWindowOnASlowLine() : PartyWindow(500) {}
};

}  // namespace

TEST_F(PartyWindow, ADoubleClickBeginsTheMissionOnce) {
    player.EnterWorld(SERVER_CAMP);
    const Vec2 button = player.FindText("\"Begin the mission\"");
    const auto isPending = [&](bool is) { return player.WaitUntil([=] { return PyCliIsEntryPending() == is; }); };
    const auto pressesAgain = [&] {
        player.net.Window().Press(EvtButtonLeft, true);
        player.net.Window().Release();
        player.net.Window().Run();
    };
    ClicksAt(button);
    EXPECT_TRUE(isPending(true));
    pressesAgain();
    Waits(1100);
    EXPECT_EQ(Sent(PyMsgSendCancelEnter.MsgCode), 0u);
    EXPECT_FALSE(IsDrawn("\"Begin the mission\"")) << "it takes it back now";
    ClicksAt(button);
    EXPECT_TRUE(isPending(false));
    pressesAgain();
    EXPECT_TRUE(player.WaitForText("\"Begin the mission\""));
    EXPECT_EQ(Sent(PyMsgSendEnterMap.MsgCode), 1u);
}

TEST_F(PartyWindow, AQuestionLeavesTheLeaderHisLine) {
    constexpr u32 question = 444;
    player.EnterWorld(SERVER_CAMP);
    player.PressKey(EvtKeyEnter);
    player.Type(u"Wait for ");
    player.Receive(question, 1, 1, ServerCoded(100'920).c_str());
    player.Type(u"me");
    player.net.Window().Key(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForLog("Wait for me"));
    player.SaveScreenshot("PartyQuestion");
    EXPECT_EQ(Sent(PyMsgSendEnterMap.MsgCode), 0u);
    player.Click("\"Yes\"");
    EXPECT_TRUE(HasSent(PyMsgSendEnterMap, 1));
}

TEST_F(PartyWindow, TheServersQuestionGoesWhenTheMissionIsUnderWay) {
    constexpr u32 question = 444, msToWait = 10'000;
    player.EnterWorld(SERVER_CAMP);
    player.Receive(question, 1, 1, ServerCoded(100'920).c_str());
    ASSERT_TRUE(player.WaitForText("\"Yes\""));
    player.Receive(MSG_ENTRY_PENDING, msToWait);
    Waits(100);
    EXPECT_FALSE(IsDrawn("\"Yes\"")) << "it would take the mission back";
}

TEST_F(PartyWindow, OneAnswerEndsWhatTheServerSaysTwiceAboutTheBattle) {
    constexpr u32 question = 444, aboutBattle = 8;
    player.EnterWorld(SERVER_CAMP);
    for (int i = 0; i < 2; ++i)
        player.Receive(question, 1, aboutBattle, ServerCoded(100'920).c_str());
    player.Click("\"OK\"");
    Waits(500);
    EXPECT_FALSE(IsDrawn("\"OK\""));
}

TEST_F(PartyWindow, WhoeverLeavesPutsNoButtonUnderThePress) {
    player.EnterWorld(SERVER_TOWN);
    for (u32 agent = 50; agent < 53; ++agent)
        player.Receive(MSG_HIRELING_JOINED, SERVER_PARTY, agent, ServerCoded(100'910).c_str(), 1, 20);
    Waits(500);
    const Vec2 search = player.FindText("\"Search\"");
    player.net.Window().Move(search.x, search.y);
    Waits(1000);
    player.Receive(MSG_HIRELING_LEFT, SERVER_PARTY, 50);
    Waits(100);
    EXPECT_NEAR(player.FindText("\"Leave\"").y, search.y, 10);
    ClicksAt(search);
    Waits(500);
    EXPECT_EQ(Sent(PyMsgSendLeave.MsgCode), 0u);
}

TEST_F(PartyWindow, ADoubleClickInTheSearchIsOneClick) {
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("\"Advertise\"", 2);
    EXPECT_TRUE(player.WaitForText("Missions (1)"));
    player.Click("\"Hunting (", 2);
    Waits(200);
    EXPECT_FALSE(IsDrawn("Anybody for the south road?"));
    EXPECT_EQ(Sent(PyMsgSendSearch.MsgCode), 1u);
    EXPECT_EQ(Sent(PyMsgSendSearchEnd.MsgCode), 0u);
}

TEST_F(PartyWindow, TheSearchBeginsWithTheUppermostParty) {
    constexpr u32 listing = 478, lower = 0, upper = 2, first = 57;
    player.EnterWorld(SERVER_TOWN);
    for (const auto& [id, category] : {std::pair{first, upper}, {50u, lower}})
        player.Receive(listing, id, 1, category, 0, 0, 1, 0, u"", u"Ida Corrin", 3, 0, 12, 1);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("\"Join\"");
    EXPECT_TRUE(player.WaitForLog("\"\", 57"));
}

TEST_F(PartyWindow, WhereJoinWasNothingTakesItBack) {
    constexpr u32 listing = 478, own = 480, request = 476, ended = 477, ownId = 6, id = 7;
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Receive(listing, id, 1, 2, 0, 0, 1, 0, u"A wolf", u"Ida Corrin", 3, 0, 12, 1);
    player.Click("A wolf");
    const Vec2 join = player.FindText("\"Join\"");
    player.Receive(listing, ownId, 1, 2, 0, 0, 1, 0, u"", u"Ada Practice", 1, 0, 20, 2);
    player.Receive(own, ownId);
    player.Receive(request, ownId, id);
    EXPECT_TRUE(player.WaitForText("\"Withdraw\""));
    EXPECT_EQ(player.FindText("\"Join\""), join);
    player.Receive(ended, ownId, id);
    player.Receive(request, id, ownId);
    EXPECT_TRUE(player.WaitForText("\"Decline\""));
    EXPECT_NEAR(player.FindText("\"Accept\"").x, join.x, 5);
}

TEST_F(PartyWindow, OnlyWhoAdvertisesChangesHisCategory) {
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("What are you looking for?");
    player.Type(u"A healer");
    player.Click("\"Missions\"");
    player.Click("\"Hunting\"");
    Waits(200);
    EXPECT_EQ(Sent(PyMsgSendSearch.MsgCode), 0u);
}

TEST_F(PartyWindowOnASlowLine, TheLastWishCounts) {
    player.EnterWorld(SERVER_TOWN);
    const Vec2 sign = player.FindText("Ada Practice") - Vec2{112, 0};
    for (const Vec2 choice : {Vec2{40, -32}, {40, -58}}) {         // "Ready" and "Not ready"
        ClicksAt(sign);
        Waits(100);
        ClicksAt(sign + choice);
    }
    EXPECT_TRUE(HasSent(PyMsgSendReady, 2));

    player.net.Do([] {
        PyCliSetPartyMode(true);
        PyCliSetPartyMode(false);
    });
    player.Receive(MSG_PARTY_MODE, 1);              // the first one's answer
    player.net.Do([] { EXPECT_FALSE(PyCliGetPartyMode()); });

    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("Anybody for the south road?");
    const Vec2 join = player.FindText("\"Join\"");
    for (u32 i = 0; i < 2; ++i)
        ClicksAt(join);
    player.Click("\"Missions\"");
    player.Click("\"Hunting\"");
    EXPECT_TRUE(HasSent(PyMsgSendSearchChange, 1));
    EXPECT_TRUE(HasSent(PyMsgSendSearch, 1));
    EXPECT_TRUE(HasSent(PyMsgSendSearchAccept, 0));
    player.SaveScreenshot("Asked");
}

TEST_F(PartyWindow, EverybodyWhoIsNamedIsInvitedOnce) {
    player.EnterWorld(SERVER_TOWN);
    EXPECT_TRUE(player.WaitForText("\"Type a name to invite\""));
    player.net.Do([] { AgentViewSelect(SERVER_HIRELING); });
    const Vec2 plus = player.FindText("\"Dismiss\"") + Vec2{-80, 30}, box = plus + Vec2{60, 0};
    const auto invite = [&](std::u16string_view name) {
        ClicksAt(box);
        player.Type(name);
        ClicksAt(plus);
    };
    invite(u"Ida Corrin");
    player.net.Window().Press(EvtButtonLeft, true); // the box is empty now: this would hire
    player.net.Window().Run();
    player.net.Window().Release();
    invite(u"Hob Tanner");
    EXPECT_TRUE(HasSent(PyMsgSendInviteByName, 1)) << "they go out one by one";
    Waits(1500);
    EXPECT_TRUE(player.WaitForLog("\"Ida Corrin\""));
    EXPECT_TRUE(player.WaitForLog("\"Hob Tanner\""));
    EXPECT_EQ(Sent(PyMsgSendInviteByName.MsgCode), 2u);
    EXPECT_EQ(Sent(PyMsgSendAddHenchman.MsgCode), 0u);
    ClicksAt(plus);
    Waits(1500);
    EXPECT_EQ(Sent(PyMsgSendAddHenchman.MsgCode), 1u);
}

// Two heroes to choose from, of whom the second comes while the list is open.
TEST_F(PartyWindow, TheListOfHeroesStaysOpenWhenOneArrives) {
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_HERO_AVAILABLE, 1, 12, 3, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    player.Click("\"Add a hero\"");
    const Vec2 other = player.FindText("12 Healer");
    player.net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(player.WaitUntil([] { return !PyCliGetHeroes(PARTY_OWN).empty(); }));
    Waits(200);
    EXPECT_EQ(player.FindText("12 Healer"), other) << "he is still under the pointer";
    player.SaveScreenshot("HeroList");
}

TEST_F(PartyWindow, AMercenaryIsOfferedWhileHeIsOne) {
    const u32 mercenary = ConstCharGetMercenaryHero(0);
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_HERO_AVAILABLE, mercenary, 0, 0, 0, 0, 0, 0, 0);     // a slot that was never filled
    player.net.Do([&] { CharCliMercenarySet(mercenary, 0); });
    player.Click("\"Add a hero\"");
    EXPECT_TRUE(player.WaitForText("Ada Practice, 20 "));
    player.PressKey(EvtKeyEscape);
    player.net.Do([&] { CharCliMercenaryClear(mercenary); });
    player.Click("\"Add a hero\"");
    EXPECT_TRUE(player.WaitForText("12 Archer"));
    EXPECT_FALSE(IsDrawn(", 20 "));
}

TEST_F(PartyWindow, TheSearchShowsHirelingsAsTheyAreNow) {
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] { GmViewOpenWindow(GM_WINDOW_PARTY_SEARCH); });
    player.Click("\"Hirelings\"");
    EXPECT_TRUE(player.WaitForText("Level 8"));
    player.Receive(MSG_PROPERTY, PROPERTY_LEVEL, SERVER_HIRELING, 11);
    EXPECT_TRUE(player.WaitForText("Level 11"));
}

TEST_F(PartyWindow, ShowsItsRowsAlsoInAnotherLanguage) {
    constexpr u32 own = 435;
    player.EnterWorld();
    const f32 before = Height();
    for (u32 language : {TextGerman, TextEnglish}) {
        player.net.Do([=] { UiLanguageSet(language, UI_LANGUAGE_TEXT); });
        EXPECT_EQ(Height(), before);
        player.Receive(own, SERVER_PARTY, 1);
        EXPECT_EQ(Height(), before) << "nor does the next map's window take it for the player's wish";
    }
}

TEST_F(PartyWindow, ItsTitleNamesTheKeyOfNow) {
    player.EnterWorld();
    std::vector<u32> keys(ConstKeyGetDefaultBindings(), ConstKeyGetDefaultBindings() + ConstKeyCount);
    std::ranges::replace(keys, u32(GM_KEY_PARTY), 0u);
    keys[EvtKeyF12] = GM_KEY_PARTY;
    player.net.Do([&] { FrameSetKeyMap(ConstKeyCount, keys.data()); });
    EXPECT_TRUE(player.WaitUntil(
        [] { return FrameGetHotkeyText(GmViewChildFrame(GM_CHILD_PARTY)) == std::u16string_view(u"F12"); }));
}

TEST_F(PartyWindow, StaysAsLowAsThePlayerHasMadeIt) {
    constexpr u32 henchmen = 6, own = 435;
    player.EnterWorld();
    const auto join = [&](u32 first) {
        for (u32 agent = first; agent < first + henchmen; ++agent)
            player.Receive(MSG_HIRELING_JOINED, SERVER_PARTY, agent, ServerCoded(100'910).c_str(), 1, 20);
    };
    const auto pull = [&](f32 height) {             // at its lower right corner
        FrameGeometry at;
        player.net.Do([&] { at = FrameGetGeometry(GmViewChildFrame(GM_CHILD_PARTY)); });
        const Vec2 corner = at.position + Vec2{at.size.width - 5, 5};
        player.Drag(corner, corner + Vec2{0, at.size.height - height});
    };
    const f32 alone = Height();
    join(50);
    const f32 all = Height();
    EXPECT_GT(all, alone + 100);
    pull(alone + 50);
    EXPECT_EQ(Height(), alone + 50);
    join(60);
    EXPECT_EQ(Height(), alone + 50);
    player.Receive(own, SERVER_PARTY, 1);           // which brings another window, as a journey does
    EXPECT_EQ(Height(), alone + 50);
    pull(all + 300);
    Height();
    player.Receive(MSG_HIRELINGS_CLEARED, SERVER_PARTY);
    join(50);
    EXPECT_EQ(Height(), all) << "as high as its rows again";

    // An invitation takes no room from what is there: it would come under the pointer.
    player.TravelTo(SERVER_TOWN);
    join(50);
    pull(Height() - 50);
    Height();
    const Vec2 search = player.FindText("\"Search\"");
    player.RunOnServer([](ServerLink& link) {
        link.Send(MSG_PARTY, 9);
        link.Send(MSG_PLAYER_JOINED, 9, 9, 1);
        link.Send(MSG_INVITED_BY_PARTY, 9);
    });
    EXPECT_TRUE(player.WaitForText("\"Decline\""));
    Height();
    EXPECT_EQ(player.FindText("\"Search\""), search);
}

TEST_F(PartyWindow, OnlyAnInvitationThatWasReadIsDeclined) {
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
    ClicksAt(decline);
    EXPECT_TRUE(player.WaitForLog("< 164 "));
    Waits(600);
    player.Receive(MSG_INVITATION_ENDED, 8);
    player.net.Window().Press();                    // of whom he hasn't read yet
    player.net.Window().Release();
    Waits(100);
    EXPECT_EQ(Sent(PyMsgSendDecline.MsgCode), 1u);
    player.Click("\"Decline\"");
    EXPECT_TRUE(HasSent(PyMsgSendDecline, 2));
}

TEST_F(PartyWindow, KeysSelectItsMembersFromTheTop) {
    player.EnterWorld();
    player.RunOnServer([](ServerLink& link) {
        SendFollowers(link);
        link.Send(MSG_PLAYER_NAME, 2, u"Tam Birchley");          // who stands below the hero
        link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, 2, 1);
    });
    Waits(200);
    for (const auto& [index, agent] : {std::pair{1u, HERO}, {0u, u32(SERVER_PLAYER_AGENT)}}) {
        player.net.Do([=] { GmViewOnKeyDown({GM_KEY_MEMBER + index}); });
        player.net.Do([=] { EXPECT_EQ(AgentViewGetSelection(), agent); });
    }
}

TEST_F(PartyWindow, WhatIsNeverAnsweredCanBeAskedAgain) {
    constexpr u32 canCancel = 2;
    player.EnterWorld();
    player.Receive(MSG_MISSION_EVENT, ServerCoded(100'920).c_str(), canCancel, 0, 0);
    player.Click("\"Cancel\"");
    EXPECT_TRUE(HasSent(PyMsgSendCancelEnter, 1));
    Waits(6000);
    player.Click("\"Cancel\"");
    EXPECT_TRUE(HasSent(PyMsgSendCancelEnter, 2));

    player.TravelTo(SERVER_HALL);                   // whose battles the practice server doesn't know
    const Vec2 button = player.FindText("\"Challenge a guild\"");
    ClicksAt(button);
    Waits(4000);
    ClicksAt(button);
    EXPECT_EQ(Sent(PyMsgSendEnterBattle.MsgCode), 1u);
    Waits(2000);
    ClicksAt(button);
    EXPECT_TRUE(HasSent(PyMsgSendEnterBattle, 2));
}

TEST_F(PartyWindow, ShowsTheKeyOfTheLastCalledTarget) {
    constexpr u32 companion = 2, isPresent = 1, calls = 53;
    player.EnterWorld();
    player.Receive(MSG_PLAYER_JOINED, SERVER_PARTY, companion, isPresent);
    player.Receive(calls, SERVER_PLAYER, SERVER_FOE);
    const Vec2 own = player.FindText("\"T\"");
    player.Receive(calls, companion, SERVER_WARDEN);
    Waits(200);
    EXPECT_LT(player.FindText("\"T\"").y, own.y);
    player.Receive(MSG_PLAYER_LEFT, SERVER_PARTY, companion);
    Waits(200);
    EXPECT_TRUE(IsDrawn("\"T\"")) << GetDrawing();
}

TEST_F(PartyWindow, NamesWhoIsStillOnHisWay) {
    constexpr u32 number = 7, agent = 70, isPresent = 0;
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_PLAYER_JOINED, SERVER_PARTY, number, isPresent);
    Waits(300);
    player.Receive(MSG_PLAYER_NAME, number, u"Hob Tanner");
    player.Receive(MSG_PLAYER, number, agent, 0, 0, 0, 0, u"Hob Tanner");
    player.Receive(MSG_SHOWN_PROFESSIONS, agent, 1, 0);
    player.Receive(MSG_PROPERTY, PROPERTY_LEVEL, agent, 12);
    EXPECT_TRUE(player.WaitForText("\"Hob Tanner\""));
    EXPECT_TRUE(player.WaitForText("\"12 Fighter\"")) << GetDrawing();
}
