#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/GdCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstKey.h"
#include "Host/HostThread.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerMission.h"
#include "Practice/Things.h"
#include "Practice/World.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Seed.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/UiGame.h"

namespace {

constexpr u32 F(u32 number) { return EvtKeyF1 + number - 1; }

class GameView : public WorldTest {
protected:
    Vec2 Place() { return Query([] { return AgGetPosition2d(SERVER_PLAYER_AGENT); }); }
    Vec3 Sight() { return Query([] { return GmCamGetViewVector(true); }); }
    Vec2 Looking() { return Vec2Normalize({Sight().x, Sight().y}); }
    bool IsOpen(u32 window) { return GetChild(GetWindowId(window)); }
    bool IsShown(u32 child) { return Query([=] { return FrameIsShown(FrameGetChild(GmViewGetFrame(), child)); }); }

    void Holds(u32 key, u32 ms) {
        net.Window().KeyDown(key);
        AdvanceTime(ms);
        net.Window().KeyUp(key);
        AdvanceTime(100);
    }
    void Scrolls(s32 clicks) {
        net.Window().Wheel(120 * clicks);
        AdvanceTime(1500);
    }
};

class Walking : public GameView, public testing::WithParamInterface<std::pair<char, Vec2>> {};
INSTANTIATE_TEST_SUITE_P(, Walking,
                         testing::Values(std::pair{'W', Vec2{0, 1}}, std::pair{'S', Vec2{0, -1}},
                                         std::pair{'Q', Vec2{-1, 0}}));

TEST_P(Walking, KeysMoveTheCharacterWithoutTurningIt) {
    const auto [key, direction] = GetParam();
    EnterWorld();
    net.Window().KeyDown(key);
    EXPECT_TRUE(WaitUntil([] { return Vec2Length(AgGetPosition2d(SERVER_PLAYER_AGENT)) > 30; }));
    EXPECT_GT(Vec2Dot(Vec2Normalize(Place()), direction), 0.95f);
    EXPECT_GT(Query([] { return AgGetDirection(SERVER_PLAYER_AGENT); }).y, 0.9f);
    net.Window().KeyUp(key);
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) == Vec2(); }));
}

TEST_F(GameView, AClickOnTheGroundWalksThere) {
    EnterWorld();
    SaveScreenshot("World");
    net.Window().Click(700, 200);                   // to the right, and behind the character
    EXPECT_TRUE(WaitUntil([] { return AgGetPosition2d(SERVER_PLAYER_AGENT).x > 50; }));
    EXPECT_LT(Place().y, 0);
}

TEST_F(GameView, TheCameraTurnsAndZooms) {
    EnterWorld();
    Drag({500, 500}, {560, 500}, EvtButtonRight);
    AdvanceTime(500);
    EXPECT_GT(Looking().x, 0.1f) << "to the right";
    Holds('A', 1200);
    EXPECT_LT(Looking().x, -0.1f) << "to the left";

    net.Window().Move(500, 500);
    const struct { s32 clicks; f32 distance; } steps[] = {
        {-20, 900}, {2, 712.5f}, {20, 2},           // into first person,
        {-1, 2}, {-3, 118.75f},                     // which one stray click doesn't end
    };
    for (const auto [clicks, distance] : steps) {
        Scrolls(clicks);
        EXPECT_NEAR(Vec3Length(Sight()), distance, 25) << clicks;
    }
}

TEST_F(GameView, TheCameraStaysOutOfHouses) {
    EnterWorld();
    const f32 inTheOpen = Vec3Length(Sight());
    const Vec2 hut = WORLD_HUTS[1];
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, hut.x, hut.y + 180, 0);
    AdvanceTime(2000);
    EXPECT_LT(Vec3Length(Sight()), inTheOpen / 2) << "its wall is behind the character";
    SaveScreenshot("CameraAtHouse");
}

TEST_F(GameView, AJitterDoesNotEndASmoothShake) {
    EnterWorld();
    const auto isSteady = [] { return GmCamGetView().eye == GmCamGetView().eye; };       // within a frame
    net.Do([] { GmCamShake(10, 60); });
    EXPECT_FALSE(Query(isSteady));
    net.Do([] {
        GmCamShakeSmooth(10, 1, 60);
        GmCamShake(10, 60);
    });
    EXPECT_TRUE(Query(isSteady));
}

TEST_F(GameView, InADuelTheCameraShowsBoth) {
    EnterWorld();
    net.Do([] { GmCamSetRequest(GM_CAM_CANNON, true); });
    AdvanceTime(3000);
    EXPECT_GT(Vec3Length(Sight()), 590);
    EXPECT_TRUE(IsDrawn("\"Meadow Wisp\""));
    SaveScreenshot("Duel");
}

TEST_F(GameView, TheNearestFoeIsSelectedAndAttacked) {
    EnterWorld();
    PressKey('C');
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_FOE);
    EXPECT_TRUE(WaitForText("Meadow Wisp"));
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitForLog("<  44")) << net.Log();

    const FrameGeometry target = GetGeometry(GM_CHILD_TARGET);
    net.Window().Click(target.position.x + target.size.width - 15, target.position.y + target.size.height / 2);
    EXPECT_EQ(Query(AgentViewGetSelection), 0u) << "by the cross";
}

TEST_F(GameView, AClickOnABarOnlySelects) {
    EnterWorld();
    PressKey('C');
    const Vec2 bar = GetCentre(GM_CHILD_TARGET);
    net.ClearLog();
    net.Window().Click(bar.x, bar.y);
    AdvanceTime(500);
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_FOE);
    EXPECT_EQ(net.Log().find("<  44"), std::string::npos) << net.Log();
    net.Window().Click(bar.x, bar.y, 2);
    EXPECT_TRUE(WaitForLog("<  44")) << "two of them attack";
}

TEST_F(GameView, ANameThatGoesAwayUnderThePointerLetsTheNextOneBeLit) {
    constexpr u32 agentGone = 34;
    EnterWorld();
    net.Do([] {
        PrSetFlag(PrFlagNamesOfOthers, true);
        PrSetFlag(PrFlagNamesOfTargets, true);
    });
    AdvanceTime(1000);
    const auto pointAt = [this](Vec2 point) {
        net.Window().Move(point.x, point.y);
        AdvanceTime(500);
        return Query(AgentViewGetHighlightTarget);
    };
    const Vec2 foe = GetCentre("\"Meadow Wisp\"") + Vec2{0, 40};
    EXPECT_EQ(pointAt(GetCentre("\"Warden Ilse\"")), SERVER_WARDEN);
    Receive(agentGone, SERVER_WARDEN);
    AdvanceTime(100);
    EXPECT_EQ(pointAt(foe), SERVER_FOE);
    EXPECT_EQ(pointAt(GetCentre(GM_CHILD_PARTY)), 0u) << "straight into a window";

    net.Do([] { AgentViewSetHighlightTarget(0); });
    AdvanceTime(300);
    EXPECT_EQ(Query(AgentViewGetHighlightTarget), 0u) << "the pointer rests";
}

TEST_F(GameView, TheWardenTalksUntilThePlayerWalksOn) {
    EnterWorld();
    AdvanceTime(1000);
    const Vec2 name = GetCentre("\"Warden Ilse\"");
    net.Window().Click(name.x, name.y + 40);
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_WARDEN);
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitForText("Welcome, traveller"));
    PressKey('S');
    EXPECT_FALSE(IsOpen(GM_WINDOW_NPC));
}

TEST_F(GameView, WhoHasNothingToSayIsWalkedUpTo) {
    constexpr u32 watchman = 70;
    EnterWorld(SERVER_LANDING);
    net.Do([] { AgentViewSelect(watchman); });
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); }));
}

TEST_F(GameView, AGadgetHasTheNameOfItsDefinitionUntilItIsRenamed) {
    constexpr u32 chest = 7, chestFile = 912'100, market = 100'903, wisp = 100'901;
    EnterWorld(SERVER_TOWN);
    Receive(MSG_GADGET_DEFINITION, 1, chestFile, 0, 100, ServerCoded(wisp).c_str());
    RunOnServer([](ServerLink& link) { ServerAddAgent(link, chest, AG_GADGET, 1, {120, 60}, 0); });
    net.Do([] { AgentViewSelect(chest); });
    EXPECT_TRUE(WaitForText("Meadow Wisp"));
    Receive(MSG_GADGET_NAME, chest, ServerCoded(market).c_str());
    EXPECT_EQ(Query([&] { return DecodeText(GdCliGetGadgetName(chest)); }), "Larkfield Market");
}

TEST_F(GameView, ADoubleClickUsesAGadgetOnce) {
    constexpr u32 lever = 7, name = 100'901;
    EnterWorld(SERVER_TOWN);
    Receive(MSG_GADGET_DEFINITION, 1, THING_CHEST, 2, 100, ServerCoded(name).c_str());
    RunOnServer([](ServerLink& link) { ServerAddAgent(link, lever, AG_GADGET, 1, {0, 120}, 0); });
    net.Do([] { AgentViewSetLabelMask(AV_KIND_GADGET); });
    AdvanceTime(3000);                                  // the camera comes to rest
    const Vec2 at = GetCentre("\"Meadow Wisp\"");
    net.ClearLog();
    net.Window().Click(at.x, at.y, 2);
    AdvanceTime(500);
    const std::string log = net.Log();
    const size_t use = log.find("<  87");
    EXPECT_NE(use, log.npos) << log;
    EXPECT_EQ(log.find("<  87", use + 1), log.npos) << log;
}

TEST_F(GameView, AFlagIsPlacedWhereANameStandsButNotOnAWindow) {
    EnterWorld();
    RunOnServer(SendFollowers);
    const auto placesAt = [&](Vec2 at) {
        net.ClearLog();
        net.Do([] { GmViewTell(GM_CHILD_COMPASS, COMPASS_MSG_COMMAND_KEY, 0u); });
        net.Window().Click(at.x, at.y);
        RunOnServer([](ServerLink&) {});
        AdvanceTime(500);
        return net.Log().find("<  31") != std::string::npos;
    };
    EXPECT_TRUE(placesAt(GetCentre("\"Warden Ilse\"")));
    EXPECT_FALSE(placesAt(GetCentre(GM_CHILD_PARTY)));
}

TEST_F(GameView, ASkillThatIsOfferedIsDeclinedWhenAllWindowsClose) {
    constexpr u32 offersSkill = 130, skill = 3202;
    EnterWorld();
    Receive(offersSkill, SERVER_WARDEN, skill);
    ASSERT_TRUE(IsOpen(GM_WINDOW_SKILL_PLACE));
    net.Do([] { GmViewCloseWindows(); });
    EXPECT_FALSE(IsOpen(GM_WINDOW_SKILL_PLACE));
    EXPECT_TRUE(WaitForLog("<  66"));
}

TEST_F(GameView, WhoDropsWhatHeCarriesCanAttackAtOnce) {
    constexpr u32 bundle = 9005;
    EnterWorld();
    net.Do([] { ItCliOnItem(bundle, THING_BAG, ITEM_TYPE_BUNDLE, 0, 0, ITEM_NO_RECIPE, 0, 0, 1); });
    Receive(MSG_EQUIPMENT_PIECE, SERVER_PLAYER_AGENT, 0, bundle);
    PressKey('C');
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitForLog("<  57")) << "he only follows";
    EXPECT_EQ(net.Log().find("<  44"), std::string::npos);
    PressKey(F(1));
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitForLog("<  52"));
    EXPECT_TRUE(WaitForLog("<  44"));
}

TEST_F(GameView, WhatHeHasSetGoesAlongWhenOthersBeginTheJourney) {
    const auto isSet = [] { return PrGetFlag(PrFlagWeaponSet1Shown + 2); };
    EnterWorld();
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown + 2, false); });
    EXPECT_TRUE(WaitForLog("<  75"));
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown + 2, true); });
    net.ClearLog();
    RunOnServer([](ServerLink& link) { ServerEnterMap(link, SERVER_TOWN); });
    ASSERT_TRUE(
        WaitUntil([] { return GmViewGetFrame() && MsCliGetMapId() == SERVER_TOWN && AgExists(SERVER_PLAYER_AGENT); }));
    EXPECT_TRUE(Query(isSet));
    EXPECT_TRUE(WaitForLog("<  75"));
    TravelTo(SERVER_MEADOW);
    EXPECT_TRUE(Query(isSet));
}

TEST_F(GameView, AnObserverHasNoCharacterToMove) {
    constexpr u32 mapFile = 266036, observes = 1;
    EnterWorld();
    Receive(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 0, 0, observes);
    SaveScreenshot("Loading");
    Receive(MSG_LOAD_MAP, mapFile, 0.0f, 0.0f, 0, 0, 0);
    ASSERT_TRUE(WaitForWorld());
    Holds('S', 1000);
    PressKey('H');
    EXPECT_EQ(Place(), Vec2());
    EXPECT_FALSE(IsOpen(GM_WINDOW_ATTRIBUTES));
    EXPECT_FALSE(GetChild(GM_CHILD_SKILL_BAR));
    Click("\"Menu\"");
    Click("Stop observing");
    EXPECT_TRUE(GetChild(GM_CHILD_ASK_LEAVE));
    net.ClearLog();
    Click("\"Yes\"");
    EXPECT_TRUE(WaitForLog("< 183 travel")) << net.Log();
}

TEST_F(GameView, KeysOpenAndCloseTheirWindows) {
    const struct { u32 key, window; } rows[] = {
        {'H', GM_WINDOW_ATTRIBUTES}, {'K', GM_WINDOW_DECK_BUILDER}, {'N', GM_WINDOW_FRIENDS},
        {'G', GM_WINDOW_GUILD},      {F(10), GM_WINDOW_HELP},       {'I', GM_WINDOW_INVENTORY},
        {F(9), GM_WINDOW_BAGS},      {'U', GM_WINDOW_MISSION_MAP},  {'P', GM_WINDOW_PARTY_SEARCH},
        {'L', GM_WINDOW_QUESTS},
    };
    EnterWorld(SERVER_TOWN);
    for (const auto [key, window] : rows) {
        PressKey(key);
        ASSERT_TRUE(IsOpen(window)) << window;
        AdvanceTime(200);
        const auto [corner, size, screen, anchors] = GetGeometry(GetWindowId(window));
        EXPECT_TRUE(size.width > 100 && size.height > 100 && corner.x >= 0 && corner.y >= 0 &&
                    corner.x + size.width <= screen.width && corner.y + size.height <= screen.height) << window;
        net.Do([] { FrameSetFocus(0); });
        PressKey(key);
        EXPECT_FALSE(IsOpen(window)) << window;
    }
}

TEST_F(GameView, KeysOpenWindowsWhileTheCameraIsHeldAgain) {
    EnterWorld();
    net.Window().Move(500, 500);
    net.Window().Press(EvtButtonRight);
    net.Window().Run();
    net.Window().Release(EvtButtonRight);
    net.Window().Press(EvtButtonRight, 1);          // let go and taken again, as quickly as a double click
    net.Window().Run();
    for (u32 i = 0; i < 2; ++i) {
        PressKey('H');
        EXPECT_EQ(IsOpen(GM_WINDOW_ATTRIBUTES), !i);
    }
    PressKey('M');
    EXPECT_TRUE(GetChild(GM_CHILD_WORLD_MAP));
    net.Window().Release(EvtButtonRight);
}

TEST_F(GameView, AWindowComesBackInTheNextMapWhereItWas) {
    EnterWorld();
    PressKey('H');
    const FrameGeometry before = GetGeometry(GetWindowId(GM_WINDOW_ATTRIBUTES));
    const Vec2 title = before.position + Vec2{before.size.width / 2, before.size.height - 15}, way = {200, -40};
    Drag(title, title + way);

    TravelTo(SERVER_TOWN);
    ASSERT_TRUE(IsOpen(GM_WINDOW_ATTRIBUTES));
    EXPECT_LT(Vec2Length(GetGeometry(GetWindowId(GM_WINDOW_ATTRIBUTES)).position - before.position - way), 2);
}

TEST_F(GameView, AWindowStaysWhereItIsWhenAnotherOpens) {
    constexpr u32 bob = 7, isRequest = 1;
    const auto rect = [&](u32 window) {
        AdvanceTime(200);
        const FrameGeometry at = GetGeometry(GetWindowId(window));
        return std::array{at.position.x, at.position.y, at.size.width, at.size.height};
    };
    EnterWorld(SERVER_TOWN);
    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_PRICE, VENDOR_GUILD_CAPE, 0);
    const auto designer = rect(GM_WINDOW_VENDOR);
    Receive(MSG_PLAYER_NAME, bob, u"Bob Barter");
    Receive(MSG_TRADE_STARTED, isRequest, bob);
    const auto question = rect(GM_WINDOW_TRADE);
    net.Do([] { GmViewOpenWindow(GM_WINDOW_FRIENDS); });
    EXPECT_EQ(rect(GM_WINDOW_VENDOR), designer);
    EXPECT_EQ(rect(GM_WINDOW_TRADE), question);
}

TEST_F(GameView, TheMenuOpensWindowsAndGivesIconsAway) {
    EnterWorld();
    Click("\"Menu\"");
    SaveScreenshot("Menu");
    Click("\"Menu\"");
    EXPECT_FALSE(IsDrawn("\"Friends\""));
    Click("\"Menu\"");
    Click("\"Friends\"");
    EXPECT_TRUE(IsOpen(GM_WINDOW_FRIENDS));
    EXPECT_FALSE(IsDrawn("\"Log out\""));

    constexpr Vec2 spot = {800, 300};
    constexpr u32 icon = u32(GM_CHILD_MENU_ICON) + GM_MENU_HERO;
    Click("\"Menu\"");
    Drag(GetCentre("\"Character\""), spot);
    ASSERT_TRUE(GetChild(icon));
    EXPECT_LT(Vec2Length(GetCentre(icon) - spot), 2);
    net.Window().Click(spot.x, spot.y, 2);
    EXPECT_TRUE(IsOpen(GM_WINDOW_ATTRIBUTES));
    net.AdvanceTime(350);
    Drag(spot, GetCentre(GM_CHILD_START_MENU));
    EXPECT_FALSE(GetChild(icon));
}

TEST_F(GameView, ThePartsOfTheScreenAreMovedHiddenAndPutBack) {
    EnterWorld();
    const Vec2 compass = GetCentre(GM_CHILD_COMPASS), way = {-5, -200};
    PressKey(F(11));
    Click("\"Interface\"");
    Drag(compass, compass + way);
    AdvanceTime(500);
    const Vec2 undo = GetCentre("\"Undo\"");
    net.Window().Move(undo.x, undo.y);              // all within one frame, as a touchpad's tap
    net.Window().Press();
    net.Window().Release();
    const std::vector<u32> pixels = StageSaveScreenshot(net.Window(), "Arranging-Undone");
    u32 outline = 0;
    for (u32 y = u32(768 - compass.y); y < 768 - compass.y + 20; ++y)
        for (f32 x = GetGeometry(GM_CHILD_COMPASS).position.x - 2, end = x + 4; x < end; ++x)
            outline += (pixels[y * 1024 + u32(x)] & 0xFFFFFF) == 0xFFFF00;
    EXPECT_GE(outline, 18u) << "it is where the compass is";
    Drag(compass, compass + way);
    EXPECT_LT(Vec2Length(GetCentre(GM_CHILD_COMPASS) - compass - way), 2);
    const Vec2 moved = GetCentre(GM_CHILD_COMPASS);
    PressKey(EvtKeyUp);
    EXPECT_NEAR(GetCentre(GM_CHILD_COMPASS).y, moved.y + 1, 0.01f);
    PressKey(EvtKeyEscape);
    EXPECT_FALSE(Query(FrameGetFocus)) << "the part lets the keyboard go";

    const FrameGeometry health = GetGeometry(GM_CHILD_HEALTH);
    const Vec2 corner = health.position + Vec2{health.size.width, health.size.height};
    Drag(corner, corner + Vec2{-200, 200});
    EXPECT_GT(GetGeometry(GM_CHILD_HEALTH).size.height, 10 * GetGeometry(GM_CHILD_HEALTH).size.width) << "upright";

    const auto pullsDown = [&](u32 part) {          // by its lower mark
        const FrameGeometry before = GetGeometry(part);
        const Vec2 mark = before.position + Vec2{before.size.width / 2, 0};
        Drag(mark, mark - Vec2{0, 40});
        return GetGeometry(part).size.width - before.size.width;
    };
    EXPECT_EQ(pullsDown(GM_CHILD_TARGET), 0);
    EXPECT_EQ(pullsDown(GM_CHILD_COMPASS), 0);
    EXPECT_GT(pullsDown(GM_CHILD_SKILL_BAR), 20) << "its skills stay square";

    const Vec2 box = GetCentre("\"Skill bar\""), chat = GetCentre(GM_CHILD_CHAT);
    Drag(chat, box);                                // partly behind the options
    net.Window().Click(box.x, box.y);
    EXPECT_FALSE(IsShown(GM_CHILD_SKILL_BAR));
    SaveScreenshot("Arranging");
    Click("\"Undo\"");
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_EQ(GetCentre(GM_CHILD_COMPASS), compass);
    PressKey(F(11));
    EXPECT_FALSE(GetChild(GM_CHILD_FREE));
}

TEST_F(GameView, AWindowStaysLargeEnoughToBeUsed) {
    EnterWorld();
    for (u32 window : {GM_WINDOW_ATTRIBUTES, GM_WINDOW_DECK_BUILDER, GM_WINDOW_FRIENDS, GM_WINDOW_GUILD, GM_WINDOW_HELP,
                       GM_WINDOW_BAGS, GM_WINDOW_MISSION_MAP, GM_WINDOW_QUESTS}) {
        Query([=] { return GmViewOpenWindow(window); });
        AdvanceTime(200);
        const FrameGeometry before = GetGeometry(GetWindowId(window));
        const Vec2 corner = before.position + Vec2{before.size.width - 10, 8};
        Drag(corner, corner + Vec2{-before.size.width, before.size.height});
        const FrameSize after = GetGeometry(GetWindowId(window)).size;
        EXPECT_LT(after.height, before.size.height) << window;
        EXPECT_GE(std::min(after.width, after.height), 200) << window;
        Query([=] { return GmViewCloseWindow(window), true; });
    }
}

TEST_F(GameView, AnotherDistrictIsEnteredOnlyAfterAQuestion) {
    EnterWorld(SERVER_TOWN);
    Click("district 1");
    Click("International");
    Click("\"No\"");
    EXPECT_TRUE(WaitForText("district 1"));
    EXPECT_FALSE(IsDrawn("International"));

    Click("district 1");
    Click("Other districts");
    Click("\"America\"");
    Click("\"Asia\"");
    EXPECT_TRUE(WaitForText("\"Korean\"")) << "the fonts may lack its letters, which would leave a hole";
    Click("\"Asia\"");
    Click("\"Europe\"");
    Click("\"English\"");
    EXPECT_TRUE(WaitForText("\"Italiano\""));
    Click("\"Polski\"");
    Click("\"Europe\"");
    Click("\"International\"");
    SaveScreenshot("Districts");
    net.ClearLog();
    Click("\"Travel\"");
    EXPECT_TRUE(WaitForLog("799, 254, 1, 0")) << net.Log();
}

TEST_F(GameView, ACinematicTakesTheWindowsAndTheKeysAway) {
    EnterWorld();
    Receive(MSG_CINEMATIC_STARTED, 0);
    Receive(MSG_VOTES_SHOWN, 1);
    Receive(MSG_VOTES_SKIP, 1, 4);
    EXPECT_TRUE(WaitForText("1 of 4"));
    EXPECT_FALSE(IsShown(GM_CHILD_SKILL_BAR));
    PressKey('H');
    EXPECT_FALSE(IsOpen(GM_WINDOW_ATTRIBUTES));
    Click("\"Skip\"");
    EXPECT_TRUE(WaitForLog("< 104"));

    net.Window().KeyDown('W');
    Receive(MSG_CINEMATIC_ENDED);
    AdvanceTime(1000);
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_FALSE(IsDrawn("\"Skip\""));
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); })) << "the key is still down";
}

TEST_F(GameView, ACinematicIsSeenAlsoWhenTheWorldMapWasOpen) {
    EnterWorld(SERVER_TOWN);
    const auto picture = [this] {
        AdvanceTime(1500);
        return GetDrawnLines()[0];
    };
    const std::string world = picture();
    PressKey('M');
    EXPECT_NE(picture(), world);
    Receive(MSG_CINEMATIC_STARTED, 0);
    EXPECT_EQ(picture(), world);
    SaveScreenshot("CinematicOverMap");
}

TEST_F(GameView, TheWorldMapHidesTheWindowsWhileItIsOpen) {
    EnterWorld(SERVER_TOWN);
    PressKey('M');
    const auto isHidden = [] { return !FrameIsShown(FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR)); };
    const auto isGone = [] { return !FrameGetChild(GmViewGetFrame(), GM_CHILD_WORLD_MAP); };
    EXPECT_TRUE(WaitUntil(isHidden));
    net.Do([] { FrameShowUi(false); });
    SaveScreenshot("BareWorldMap");
    EXPECT_TRUE(IsDrawn("image")) << "a picture without the interface shows the map";
    net.Do([] { FrameShowUi(true); });
    net.Window().KeyDown('W');
    PressKey(EvtKeyEscape);
    EXPECT_TRUE(WaitUntil(isGone));
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); })) << "the key is still down";
    net.Window().KeyUp('W');

    PressKey('M');
    EXPECT_TRUE(WaitUntil(isHidden));
    Broadcast(UI_MSG_REPORT_PLAYER, ReportPlayerMsg{0, u"Ida Corrin"});
    EXPECT_TRUE(WaitUntil(isGone)) << "a window that takes all keys must be seen";
    EXPECT_TRUE(IsShown(GetWindowId(GM_WINDOW_VOTE)));
}

TEST_F(GameView, WhoClosesTheWorldMapCanClickAtOnce) {
    constexpr u32 firstSign = 8;
    EnterWorld();
    PressKey('M');
    AdvanceTime(1500);
    const Vec2 town = Query([] {
        const HFrame sign = FrameGetChild(GmViewChildFrame(GM_CHILD_WORLD_MAP), firstSign + SERVER_TOWN);
        const FrameSize size = FrameGetGeometry(sign).size;
        return FrameMapPoint(sign, {size.width / 2, size.height / 2}, 0);
    });
    net.ClearLog();
    PressKey('M');
    net.Window().Click(town.x, town.y);
    EXPECT_TRUE(WaitForLog("<  68")) << net.Log();
}

TEST_F(GameView, ThePlayerLeavesAndComesBack) {
    EnterWorld();
    PressKey(F(12));
    Click("\"Change character\"");
    ASSERT_TRUE(WaitUntil([] { return !GmViewGetFrame(); }));
    AdvanceTime(1000);
    Click("\"Play\"");
    EXPECT_TRUE(WaitForWorld());
}

TEST_F(GameView, ALostConnectionCanBeMadeAgain) {
    EnterWorld();
    net.server.Do([&] {
        net.server.ForEachLink([](ServerLink& link) {
            if (link.Kind() == ServerKind::Game)
                link.Close();
        });
    });
    EXPECT_TRUE(WaitUntil([] { return !GmViewGetFrame(); }));
    EXPECT_TRUE(WaitForText("was lost"));
    AdvanceTime(6000);
    Click("\"Yes\"");
    EXPECT_TRUE(WaitForWorld()) << net.Log() << GetDrawing();
}

TEST_F(GameView, NoMessageEndsTheProgramWhileWindowsAreOpen) {
    CRandom random(TestSeed());
    EnterWorld(random.NextU32() % 2 ? SERVER_TOWN : SERVER_MEADOW);
    const auto all = GameMsgAllTables();
    for (u32 round = 0; round < 150 && Query(GmViewGetFrame); ++round) {
        constexpr u32 keys[] = {'H', 'K', 'N', 'G', 'I', 'U', 'P', 'L', 'C', 'V', EvtKeyTab, EvtKeySpace, F(9), F(10)};
        PressKey(keys[random.NextU32() % std::size(keys)]);
        net.Do([&] {
            TestGameServer wire(TestGameServer::Beside{});
            for (u32 i = 0; i < 40 && GmViewGetFrame(); ++i) {
                const MsgTables& tables = *all[random.NextU32() % all.size()];
                if (tables.receive.empty())
                    continue;
                const MsgRecvEntry& entry = tables.receive[random.NextU32() % tables.receive.size()];
                constexpr u32 ownToConnection = 30, leaving[] = {400, 407, 411, 421, 422};
                const u32 code = entry.format.words[0];
                if (code >= ownToConnection && !std::ranges::count(leaving, code))
                    wire.SendRandomMessage({{}, {&entry, 1}}, random);
            }
        });
        net.AdvanceTime(100);
    }
}

TEST_F(GameView, KeysForDevelopersNeedTheServersLeave) {
    const auto press = [this](u32 key) {
        for (u32 held : {EvtKeyControl, EvtKeyShift})
            net.Window().KeyDown(held);
        PressKey(key);
        for (u32 held : {EvtKeyControl, EvtKeyShift})
            net.Window().KeyUp(held);
        AdvanceTime(100);
    };
    const auto isFree = [] { return GmCamGetRequest(GM_CAM_FREE); };
    EnterWorld();
    press('F');
    EXPECT_FALSE(Query(isFree));
    Receive(MSG_INSTANCE_FLAGS, 4);
    for (u32 key : {u32('F'), u32('K'), u32('P'), u32('T'), u32('V'), u32(EvtKeyPageUp), F(2), F(7), F(11), F(6)})
        press(key);
    EXPECT_TRUE(Query(isFree));
    EXPECT_TRUE(GetChild(GM_CHILD_DEV_TEXT));
    Receive(MSG_INSTANCE_FLAGS, 0);
    EXPECT_FALSE(Query(isFree));
}

TEST_F(GameView, ASilentServerShowsInTheLatency) {
    EnterWorld();
    const Vec2 light = GetCentre(GM_CHILD_CONNECTION);
    net.Window().Move(light.x, light.y);
    EXPECT_TRUE(WaitForText("\"Latency: 1 ms"));
    RunOnServer([](ServerLink& link) { link.ForgetLater(); });
    AdvanceTime(4000);
    EXPECT_TRUE(IsDrawn("\"Latency: "));
    EXPECT_FALSE(IsDrawn("\"Latency: 1 ms"));
}

TEST_F(GameView, AQuestionLeavesTheKeysToTheGame) {
    EnterWorld();
    std::vector<u32> keys(ConstKeyGetDefaultBindings(), ConstKeyGetDefaultBindings() + ConstKeyCount);
    std::swap(keys[EvtKeyEnter], keys['Y']);        // to the chat
    net.Do([&] { FrameSetKeyMap(ConstKeyCount, keys.data()); });
    net.Do([] { GmViewAsk(GM_CHILD_ASK_SALVAGE, TextEncodePlain(u"Take it apart?")); });
    EXPECT_TRUE(WaitForText("Take it apart?"));
    PressKey('C');
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_FOE);
    net.Window().KeyDown('W');
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); }));
    net.Window().KeyUp('W');
    PressKey('Y');
    Type(u"on my way");
    net.Do([] { GmViewAsk(GM_CHILD_ASK_DROP, TextEncodePlain(u"Drop it?")); });
    Type(u"!");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("on my way!"));
    EXPECT_TRUE(GetChild(GM_CHILD_ASK_SALVAGE) && GetChild(GM_CHILD_ASK_DROP));
    PressKey(EvtKeyEscape);
    EXPECT_FALSE(GetChild(GM_CHILD_ASK_SALVAGE) && GetChild(GM_CHILD_ASK_DROP)) << "one of them";
}

TEST_F(GameView, TheBridgeHasRailings) {
    EnterWorld(SERVER_LANDING);
    for (u32 i = 0; i < 80 && Looking().x > -0.4f; ++i)
        Holds('A', 40);                             // almost to the north
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, LANDING_BRIDGE.x, LANDING_BRIDGE.y, 1);
    AdvanceTime(500);
    net.Window().KeyDown('W');
    for (u32 i = 0; i < 40; ++i) {
        AdvanceTime(50);
        const MapPoint at = Query([] { return AgGetPosition(SERVER_PLAYER_AGENT); });
        const bool isOver = std::fabs(at.x - LANDING_BRIDGE.x) < BRIDGE_HALF_LENGTH + 5 &&
                            std::fabs(at.y - LANDING_BRIDGE.y) < BRIDGE_HALF_WIDTH + 5;
        EXPECT_TRUE(at.plane == 0 || isOver) << at.x << "," << at.y;
    }
    net.Window().KeyUp('W');
}

}  // namespace

TEST_F(GameView, WhoStepsToAndFroAttacksAtOnce) {
    EnterWorld();
    PressKey('C');
    AdvanceTime(4000);
    net.ClearLog();
    for (u32 i = 0; i < 10; ++i)
        Holds(i % 2 ? 'Q' : 'E', 50);
    net.Window().KeyDown(EvtKeySpace);
    u32 ms = 0;
    for (; ms < 5000 && net.Log().find("<  44") == std::string::npos; ms += 50)
        AdvanceTime(50);
    net.Window().KeyUp(EvtKeySpace);
    EXPECT_LE(ms, 400u) << net.Log();
}
