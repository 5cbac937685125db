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
#include "Tests/Game/GameWire.h"
#include "Tests/Seed.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/UiGame.h"

namespace {

constexpr u32 F(u32 number) { return EvtKeyF1 + number - 1; }

class GameView : public InWorld {
protected:
    Vec2 Place() { return Ask([] { return AgGetPosition2d(SERVER_OWN_AGENT); }); }
    Vec3 Sight() { return Ask([] { return GmCamGetViewVector(true); }); }
    Vec2 Looking() { return Vec2Normalize({Sight().x, Sight().y}); }
    bool IsOpen(u32 window) { return Child(IdOf(window)); }
    bool IsShown(u32 child) { return Ask([=] { return FrameIsShown(FrameGetChild(GmViewGetFrame(), child)); }); }

    void Holds(u32 key, u32 ms) {
        net.Window().KeyDown(key);
        Pass(ms);
        net.Window().KeyUp(key);
        Pass(100);
    }
    void Scrolls(s32 clicks) {
        net.Window().Wheel(120 * clicks);
        Pass(1500);
    }
};

class Walking : public GameView, public testing::WithParamInterface<std::pair<char, Vec2>> {};
INSTANTIATE_TEST_SUITE_P(, Walking,
                         testing::Values(std::pair{'W', Vec2{0, 1}}, std::pair{'S', Vec2{0, -1}},
                                         std::pair{'Q', Vec2{-1, 0}}));

TEST_P(Walking, KeysMoveTheCharacterWithoutTurningIt) {
    const auto [key, direction] = GetParam();
    EntersWorld();
    net.Window().KeyDown(key);
    EXPECT_TRUE(Until([] { return Vec2Length(AgGetPosition2d(SERVER_OWN_AGENT)) > 30; }));
    EXPECT_GT(Vec2Dot(Vec2Normalize(Place()), direction), 0.95f);
    EXPECT_GT(Ask([] { return AgGetDirection(SERVER_OWN_AGENT); }).y, 0.9f);
    net.Window().KeyUp(key);
    EXPECT_TRUE(Until([] { return AgGetVelocity(SERVER_OWN_AGENT) == Vec2(); }));
}

TEST_F(GameView, AClickOnTheGroundWalksThere) {
    EntersWorld();
    Picture("World");
    net.Window().Click(700, 200);                   // to the right, and behind the character
    EXPECT_TRUE(Until([] { return AgGetPosition2d(SERVER_OWN_AGENT).x > 50; }));
    EXPECT_LT(Place().y, 0);
}

TEST_F(GameView, TheCameraTurnsAndZooms) {
    EntersWorld();
    Drags({500, 500}, {560, 500}, EvtButtonRight);
    Pass(500);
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
    EntersWorld();
    const f32 inTheOpen = Vec3Length(Sight());
    const Vec2 hut = WORLD_HUTS[1];
    Hears(MSG_AGENT_PLACE, SERVER_OWN_AGENT, hut.x, hut.y + 180, 0);
    Pass(2000);
    EXPECT_LT(Vec3Length(Sight()), inTheOpen / 2) << "its wall is behind the character";
    Picture("CameraAtHouse");
}

TEST_F(GameView, AJitterDoesNotEndASmoothShake) {
    EntersWorld();
    const auto isSteady = [] { return GmCamGetView().eye == GmCamGetView().eye; };       // within a frame
    net.Do([] { GmCamShake(10, 60); });
    EXPECT_FALSE(Ask(isSteady));
    net.Do([] {
        GmCamShakeSmooth(10, 1, 60);
        GmCamShake(10, 60);
    });
    EXPECT_TRUE(Ask(isSteady));
}

TEST_F(GameView, InADuelTheCameraShowsBoth) {
    EntersWorld();
    net.Do([] { GmCamSetRequest(GM_CAM_CANNON, true); });
    Pass(3000);
    EXPECT_GT(Vec3Length(Sight()), 590);
    EXPECT_TRUE(Draws("\"Meadow Wisp\""));
    Picture("Duel");
}

TEST_F(GameView, TheNearestFoeIsSelectedAndAttacked) {
    EntersWorld();
    Presses('C');
    EXPECT_EQ(Ask(AgentViewGetSelection), SERVER_FOE);
    EXPECT_TRUE(Sees("Meadow Wisp"));
    Presses(EvtKeySpace);
    EXPECT_TRUE(HasSent("<  44")) << net.Log();

    const FrameGeometry target = Where(GM_CHILD_TARGET);
    net.Window().Click(target.position.x + target.size.width - 15, target.position.y + target.size.height / 2);
    EXPECT_EQ(Ask(AgentViewGetSelection), 0u) << "by the cross";
}

TEST_F(GameView, AClickOnABarOnlySelects) {
    EntersWorld();
    Presses('C');
    const Vec2 bar = MiddleOf(GM_CHILD_TARGET);
    net.Forget();
    net.Window().Click(bar.x, bar.y);
    Pass(500);
    EXPECT_EQ(Ask(AgentViewGetSelection), SERVER_FOE);
    EXPECT_EQ(net.Log().find("<  44"), std::string::npos) << net.Log();
    net.Window().Click(bar.x, bar.y, 2);
    EXPECT_TRUE(HasSent("<  44")) << "two of them attack";
}

TEST_F(GameView, ANameThatGoesAwayUnderThePointerLetsTheNextOneBeLit) {
    constexpr u32 agentGone = 34;
    EntersWorld();
    net.Do([] {
        PrSetFlag(PrFlagNamesOfOthers, true);
        PrSetFlag(PrFlagNamesOfTargets, true);
    });
    Pass(1000);
    const auto pointAt = [this](Vec2 point) {
        net.Window().Move(point.x, point.y);
        Pass(500);
        return Ask(AgentViewGetHighlightTarget);
    };
    const Vec2 foe = MiddleOf("\"Meadow Wisp\"") + Vec2{0, 40};
    EXPECT_EQ(pointAt(MiddleOf("\"Warden Ilse\"")), SERVER_WARDEN);
    Hears(agentGone, SERVER_WARDEN);
    Pass(100);
    EXPECT_EQ(pointAt(foe), SERVER_FOE);
    EXPECT_EQ(pointAt(MiddleOf(GM_CHILD_PARTY)), 0u) << "straight into a window";

    net.Do([] { AgentViewSetHighlightTarget(0); });
    Pass(300);
    EXPECT_EQ(Ask(AgentViewGetHighlightTarget), 0u) << "the pointer rests";
}

TEST_F(GameView, TheWardenTalksUntilThePlayerWalksOn) {
    EntersWorld();
    Pass(1000);
    const Vec2 name = MiddleOf("\"Warden Ilse\"");
    net.Window().Click(name.x, name.y + 40);
    EXPECT_EQ(Ask(AgentViewGetSelection), SERVER_WARDEN);
    Presses(EvtKeySpace);
    EXPECT_TRUE(Sees("Welcome, traveller"));
    Presses('S');
    EXPECT_FALSE(IsOpen(GM_WINDOW_NPC));
}

TEST_F(GameView, WhoHasNothingToSayIsWalkedUpTo) {
    constexpr u32 watchman = 70;
    EntersWorld(SERVER_LANDING);
    net.Do([] { AgentViewSelect(watchman); });
    Presses(EvtKeySpace);
    EXPECT_TRUE(Until([] { return AgGetVelocity(SERVER_OWN_AGENT) != Vec2(); }));
}

TEST_F(GameView, AGadgetHasTheNameOfItsDefinitionUntilItIsRenamed) {
    constexpr u32 chest = 7, chestFile = 912'100, market = 100'903, wisp = 100'901;
    EntersWorld(SERVER_TOWN);
    Hears(MSG_GADGET_DEFINITION, 1, chestFile, 0, 100, ServerCoded(wisp).c_str());
    AtGameServer([](ServerLink& link) { ServerAddAgent(link, chest, AG_GADGET, 1, {120, 60}, 0); });
    net.Do([] { AgentViewSelect(chest); });
    EXPECT_TRUE(Sees("Meadow Wisp"));
    Hears(MSG_GADGET_NAME, chest, ServerCoded(market).c_str());
    EXPECT_EQ(Ask([&] { return Reads(GdCliGetGadgetName(chest)); }), "Larkfield Market");
}

TEST_F(GameView, ADoubleClickUsesAGadgetOnce) {
    constexpr u32 lever = 7, name = 100'901;
    EntersWorld(SERVER_TOWN);
    Hears(MSG_GADGET_DEFINITION, 1, THING_CHEST, 2, 100, ServerCoded(name).c_str());
    AtGameServer([](ServerLink& link) { ServerAddAgent(link, lever, AG_GADGET, 1, {0, 120}, 0); });
    net.Do([] { AgentViewSetLabelMask(AV_KIND_GADGET); });
    Pass(3000);                                         // the camera comes to rest
    const Vec2 at = MiddleOf("\"Meadow Wisp\"");
    net.Forget();
    net.Window().Click(at.x, at.y, 2);
    Pass(500);
    const std::string log = net.Log();
    const size_t use = log.find("<  87");
    EXPECT_NE(use, log.npos) << log;
    EXPECT_EQ(log.find("<  87", use + 1), log.npos) << log;
}

TEST_F(GameView, AFlagIsPlacedWhereANameStandsButNotOnAWindow) {
    EntersWorld();
    AtGameServer(SendFollowers);
    const auto placesAt = [&](Vec2 at) {
        net.Forget();
        net.Do([] { GmViewTell(GM_CHILD_COMPASS, COMPASS_MSG_COMMAND_KEY, 0u); });
        net.Window().Click(at.x, at.y);
        AtGameServer([](ServerLink&) {});
        Pass(500);
        return net.Log().find("<  31") != std::string::npos;
    };
    EXPECT_TRUE(placesAt(MiddleOf("\"Warden Ilse\"")));
    EXPECT_FALSE(placesAt(MiddleOf(GM_CHILD_PARTY)));
}

TEST_F(GameView, ASkillThatIsOfferedIsDeclinedWhenAllWindowsClose) {
    constexpr u32 offersSkill = 130, skill = 3202;
    EntersWorld();
    Hears(offersSkill, SERVER_WARDEN, skill);
    ASSERT_TRUE(IsOpen(GM_WINDOW_SKILL_PLACE));
    net.Do([] { GmViewCloseWindows(); });
    EXPECT_FALSE(IsOpen(GM_WINDOW_SKILL_PLACE));
    EXPECT_TRUE(HasSent("<  66"));
}

TEST_F(GameView, WhoDropsWhatHeCarriesCanAttackAtOnce) {
    constexpr u32 bundle = 9005;
    EntersWorld();
    net.Do([] { ItCliOnItem(bundle, THING_BAG, ITEM_TYPE_BUNDLE, 0, 0, ITEM_NO_RECIPE, 0, 0, 1); });
    Hears(MSG_EQUIPMENT_PIECE, SERVER_OWN_AGENT, 0, bundle);
    Presses('C');
    Presses(EvtKeySpace);
    EXPECT_TRUE(HasSent("<  57")) << "he only follows";
    EXPECT_EQ(net.Log().find("<  44"), std::string::npos);
    Presses(F(1));
    Presses(EvtKeySpace);
    EXPECT_TRUE(HasSent("<  52"));
    EXPECT_TRUE(HasSent("<  44"));
}

TEST_F(GameView, WhatHeHasSetGoesAlongWhenOthersBeginTheJourney) {
    const auto isSet = [] { return PrGetFlag(PrFlagWeaponSet1Shown + 2); };
    EntersWorld();
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown + 2, false); });
    EXPECT_TRUE(HasSent("<  75"));
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown + 2, true); });
    net.Forget();
    AtGameServer([](ServerLink& link) { ServerEnterMap(link, SERVER_TOWN); });
    ASSERT_TRUE(Until([] { return GmViewGetFrame() && MsCliGetMapId() == SERVER_TOWN && AgExists(SERVER_OWN_AGENT); }));
    EXPECT_TRUE(Ask(isSet));
    EXPECT_TRUE(HasSent("<  75"));
    Travels(SERVER_MEADOW);
    EXPECT_TRUE(Ask(isSet));
}

TEST_F(GameView, AnObserverHasNoCharacterToMove) {
    constexpr u32 mapFile = 266036, observes = 1;
    EntersWorld();
    Hears(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 0, 0, observes);
    Picture("Loading");
    Hears(MSG_LOAD_MAP, mapFile, 0.0f, 0.0f, 0, 0, 0);
    ASSERT_TRUE(StandsInWorld());
    Holds('S', 1000);
    Presses('H');
    EXPECT_EQ(Place(), Vec2());
    EXPECT_FALSE(IsOpen(GM_WINDOW_ATTRIBUTES));
    EXPECT_FALSE(Child(GM_CHILD_SKILL_BAR));
    Clicks("\"Menu\"");
    Clicks("Stop observing");
    EXPECT_TRUE(Child(GM_CHILD_ASK_LEAVE));
    net.Forget();
    Clicks("\"Yes\"");
    EXPECT_TRUE(HasSent("< 183 travel")) << net.Log();
}

TEST_F(GameView, KeysOpenAndCloseTheirWindows) {
    const struct { u32 key, window; } rows[] = {
        {'H', GM_WINDOW_ATTRIBUTES}, {'K', GM_WINDOW_DECK_BUILDER}, {'N', GM_WINDOW_FRIENDS},
        {'G', GM_WINDOW_GUILD},      {F(10), GM_WINDOW_HELP},       {'I', GM_WINDOW_INVENTORY},
        {F(9), GM_WINDOW_BAGS},      {'U', GM_WINDOW_MISSION_MAP},  {'P', GM_WINDOW_PARTY_SEARCH},
        {'L', GM_WINDOW_QUESTS},
    };
    EntersWorld(SERVER_TOWN);
    for (const auto [key, window] : rows) {
        Presses(key);
        ASSERT_TRUE(IsOpen(window)) << window;
        Pass(200);
        const auto [corner, size, screen, anchors] = Where(IdOf(window));
        EXPECT_TRUE(size.width > 100 && size.height > 100 && corner.x >= 0 && corner.y >= 0 &&
                    corner.x + size.width <= screen.width && corner.y + size.height <= screen.height) << window;
        net.Do([] { FrameSetFocus(0); });
        Presses(key);
        EXPECT_FALSE(IsOpen(window)) << window;
    }
}

TEST_F(GameView, KeysOpenWindowsWhileTheCameraIsHeldAgain) {
    EntersWorld();
    net.Window().Move(500, 500);
    net.Window().Press(EvtButtonRight);
    net.Window().Run();
    net.Window().Release(EvtButtonRight);
    net.Window().Press(EvtButtonRight, 1);          // let go and taken again, as quickly as a double click
    net.Window().Run();
    for (u32 i = 0; i < 2; ++i) {
        Presses('H');
        EXPECT_EQ(IsOpen(GM_WINDOW_ATTRIBUTES), !i);
    }
    Presses('M');
    EXPECT_TRUE(Child(GM_CHILD_WORLD_MAP));
    net.Window().Release(EvtButtonRight);
}

TEST_F(GameView, AWindowComesBackInTheNextMapWhereItWas) {
    EntersWorld();
    Presses('H');
    const FrameGeometry before = Where(IdOf(GM_WINDOW_ATTRIBUTES));
    const Vec2 title = before.position + Vec2{before.size.width / 2, before.size.height - 15}, way = {200, -40};
    Drags(title, title + way);

    Travels(SERVER_TOWN);
    ASSERT_TRUE(IsOpen(GM_WINDOW_ATTRIBUTES));
    EXPECT_LT(Vec2Length(Where(IdOf(GM_WINDOW_ATTRIBUTES)).position - before.position - way), 2);
}

TEST_F(GameView, AWindowStaysWhereItIsWhenAnotherOpens) {
    constexpr u32 bob = 7, isRequest = 1;
    const auto rect = [&](u32 window) {
        Pass(200);
        const FrameGeometry at = Where(IdOf(window));
        return std::array{at.position.x, at.position.y, at.size.width, at.size.height};
    };
    EntersWorld(SERVER_TOWN);
    Hears(MSG_SELLER, SERVER_WARDEN);
    Hears(MSG_SHOP_PRICE, VENDOR_GUILD_CAPE, 0);
    const auto designer = rect(GM_WINDOW_VENDOR);
    Hears(MSG_PLAYER_NAME, bob, u"Bob Barter");
    Hears(MSG_TRADE_BEGINS, isRequest, bob);
    const auto question = rect(GM_WINDOW_TRADE);
    net.Do([] { GmViewOpenWindow(GM_WINDOW_FRIENDS); });
    EXPECT_EQ(rect(GM_WINDOW_VENDOR), designer);
    EXPECT_EQ(rect(GM_WINDOW_TRADE), question);
}

TEST_F(GameView, TheMenuOpensWindowsAndGivesIconsAway) {
    EntersWorld();
    Clicks("\"Menu\"");
    Picture("Menu");
    Clicks("\"Menu\"");
    EXPECT_FALSE(Draws("\"Friends\""));
    Clicks("\"Menu\"");
    Clicks("\"Friends\"");
    EXPECT_TRUE(IsOpen(GM_WINDOW_FRIENDS));
    EXPECT_FALSE(Draws("\"Log out\""));

    constexpr Vec2 spot = {800, 300};
    constexpr u32 icon = u32(GM_CHILD_MENU_ICON) + GM_MENU_HERO;
    Clicks("\"Menu\"");
    Drags(MiddleOf("\"Character\""), spot);
    ASSERT_TRUE(Child(icon));
    EXPECT_LT(Vec2Length(MiddleOf(icon) - spot), 2);
    net.Window().Click(spot.x, spot.y, 2);
    EXPECT_TRUE(IsOpen(GM_WINDOW_ATTRIBUTES));
    net.Pass(350);
    Drags(spot, MiddleOf(GM_CHILD_START_MENU));
    EXPECT_FALSE(Child(icon));
}

TEST_F(GameView, ThePartsOfTheScreenAreMovedHiddenAndPutBack) {
    EntersWorld();
    const Vec2 compass = MiddleOf(GM_CHILD_COMPASS), way = {-5, -200};
    Presses(F(11));
    Clicks("\"Interface\"");
    Drags(compass, compass + way);
    Pass(500);
    const Vec2 undo = MiddleOf("\"Undo\"");
    net.Window().Move(undo.x, undo.y);              // all within one frame, as a touchpad's tap
    net.Window().Press();
    net.Window().Release();
    const std::vector<u32> pixels = StagePicture(net.Window(), "Arranging-Undone");
    u32 outline = 0;
    for (u32 y = u32(768 - compass.y); y < 768 - compass.y + 20; ++y)
        for (f32 x = Where(GM_CHILD_COMPASS).position.x - 2, end = x + 4; x < end; ++x)
            outline += (pixels[y * 1024 + u32(x)] & 0xFFFFFF) == 0xFFFF00;
    EXPECT_GE(outline, 18u) << "it is where the compass is";
    Drags(compass, compass + way);
    EXPECT_LT(Vec2Length(MiddleOf(GM_CHILD_COMPASS) - compass - way), 2);
    const Vec2 moved = MiddleOf(GM_CHILD_COMPASS);
    Presses(EvtKeyUp);
    EXPECT_NEAR(MiddleOf(GM_CHILD_COMPASS).y, moved.y + 1, 0.01f);
    Presses(EvtKeyEscape);
    EXPECT_FALSE(Ask(FrameGetFocus)) << "the part lets the keyboard go";

    const FrameGeometry health = Where(GM_CHILD_HEALTH);
    const Vec2 corner = health.position + Vec2{health.size.width, health.size.height};
    Drags(corner, corner + Vec2{-200, 200});
    EXPECT_GT(Where(GM_CHILD_HEALTH).size.height, 10 * Where(GM_CHILD_HEALTH).size.width) << "upright";

    const auto pullsDown = [&](u32 part) {          // by its lower mark
        const FrameGeometry before = Where(part);
        const Vec2 mark = before.position + Vec2{before.size.width / 2, 0};
        Drags(mark, mark - Vec2{0, 40});
        return Where(part).size.width - before.size.width;
    };
    EXPECT_EQ(pullsDown(GM_CHILD_TARGET), 0);
    EXPECT_EQ(pullsDown(GM_CHILD_COMPASS), 0);
    EXPECT_GT(pullsDown(GM_CHILD_SKILL_BAR), 20) << "its skills stay square";

    const Vec2 box = MiddleOf("\"Skill bar\""), chat = MiddleOf(GM_CHILD_CHAT);
    Drags(chat, box);                               // partly behind the options
    net.Window().Click(box.x, box.y);
    EXPECT_FALSE(IsShown(GM_CHILD_SKILL_BAR));
    Picture("Arranging");
    Clicks("\"Undo\"");
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_EQ(MiddleOf(GM_CHILD_COMPASS), compass);
    Presses(F(11));
    EXPECT_FALSE(Child(GM_CHILD_FREE));
}

TEST_F(GameView, AWindowStaysLargeEnoughToBeUsed) {
    EntersWorld();
    for (u32 window : {GM_WINDOW_ATTRIBUTES, GM_WINDOW_DECK_BUILDER, GM_WINDOW_FRIENDS, GM_WINDOW_GUILD, GM_WINDOW_HELP,
                       GM_WINDOW_BAGS, GM_WINDOW_MISSION_MAP, GM_WINDOW_QUESTS}) {
        Ask([=] { return GmViewOpenWindow(window); });
        Pass(200);
        const FrameGeometry before = Where(IdOf(window));
        const Vec2 corner = before.position + Vec2{before.size.width - 10, 8};
        Drags(corner, corner + Vec2{-before.size.width, before.size.height});
        const FrameSize after = Where(IdOf(window)).size;
        EXPECT_LT(after.height, before.size.height) << window;
        EXPECT_GE(std::min(after.width, after.height), 200) << window;
        Ask([=] { return GmViewCloseWindow(window), true; });
    }
}

TEST_F(GameView, AnotherDistrictIsEnteredOnlyAfterAQuestion) {
    EntersWorld(SERVER_TOWN);
    Clicks("district 1");
    Clicks("International");
    Clicks("\"No\"");
    EXPECT_TRUE(Sees("district 1"));
    EXPECT_FALSE(Draws("International"));

    Clicks("district 1");
    Clicks("Other districts");
    Clicks("\"America\"");
    Clicks("\"Asia\"");
    EXPECT_TRUE(Sees("\"Korean\"")) << "the fonts may lack its letters, which would leave a hole";
    Clicks("\"Asia\"");
    Clicks("\"Europe\"");
    Clicks("\"English\"");
    EXPECT_TRUE(Sees("\"Italiano\""));
    Clicks("\"Polski\"");
    Clicks("\"Europe\"");
    Clicks("\"International\"");
    Picture("Districts");
    net.Forget();
    Clicks("\"Travel\"");
    EXPECT_TRUE(HasSent("799, 254, 1, 0")) << net.Log();
}

TEST_F(GameView, ACinematicTakesTheWindowsAndTheKeysAway) {
    EntersWorld();
    Hears(MSG_CINEMATIC_BEGINS, 0);
    Hears(MSG_VOTES_ARE_SHOWN, 1);
    Hears(MSG_VOTES_SKIP, 1, 4);
    EXPECT_TRUE(Sees("1 of 4"));
    EXPECT_FALSE(IsShown(GM_CHILD_SKILL_BAR));
    Presses('H');
    EXPECT_FALSE(IsOpen(GM_WINDOW_ATTRIBUTES));
    Clicks("\"Skip\"");
    EXPECT_TRUE(HasSent("< 104"));

    net.Window().KeyDown('W');
    Hears(MSG_CINEMATIC_ENDS);
    Pass(1000);
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_FALSE(Draws("\"Skip\""));
    EXPECT_TRUE(Until([] { return AgGetVelocity(SERVER_OWN_AGENT) != Vec2(); })) << "the key is still down";
}

TEST_F(GameView, ACinematicIsSeenAlsoWhenTheWorldMapWasOpen) {
    EntersWorld(SERVER_TOWN);
    const auto picture = [this] {
        Pass(1500);
        return DrawnLines()[0];
    };
    const std::string world = picture();
    Presses('M');
    EXPECT_NE(picture(), world);
    Hears(MSG_CINEMATIC_BEGINS, 0);
    EXPECT_EQ(picture(), world);
    Picture("CinematicOverMap");
}

TEST_F(GameView, TheWorldMapHidesTheWindowsWhileItIsOpen) {
    EntersWorld(SERVER_TOWN);
    Presses('M');
    const auto isHidden = [] { return !FrameIsShown(FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR)); };
    const auto isGone = [] { return !FrameGetChild(GmViewGetFrame(), GM_CHILD_WORLD_MAP); };
    EXPECT_TRUE(Until(isHidden));
    net.Do([] { FrameShowUi(false); });
    Picture("BareWorldMap");
    EXPECT_TRUE(Draws("image")) << "a picture without the interface shows the map";
    net.Do([] { FrameShowUi(true); });
    net.Window().KeyDown('W');
    Presses(EvtKeyEscape);
    EXPECT_TRUE(Until(isGone));
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_TRUE(Until([] { return AgGetVelocity(SERVER_OWN_AGENT) != Vec2(); })) << "the key is still down";
    net.Window().KeyUp('W');

    Presses('M');
    EXPECT_TRUE(Until(isHidden));
    Broadcast(UI_MSG_REPORT_PLAYER, ReportPlayerMsg{0, u"Ida Corrin"});
    EXPECT_TRUE(Until(isGone)) << "a window that takes all keys must be seen";
    EXPECT_TRUE(IsShown(IdOf(GM_WINDOW_VOTE)));
}

TEST_F(GameView, WhoClosesTheWorldMapCanClickAtOnce) {
    constexpr u32 firstSign = 8;
    EntersWorld();
    Presses('M');
    Pass(1500);
    const Vec2 town = Ask([] {
        const HFrame sign = FrameGetChild(GmViewChildFrame(GM_CHILD_WORLD_MAP), firstSign + SERVER_TOWN);
        const FrameSize size = FrameGetGeometry(sign).size;
        return FrameMapPoint(sign, {size.width / 2, size.height / 2}, 0);
    });
    net.Forget();
    Presses('M');
    net.Window().Click(town.x, town.y);
    EXPECT_TRUE(HasSent("<  68")) << net.Log();
}

TEST_F(GameView, ThePlayerLeavesAndComesBack) {
    EntersWorld();
    Presses(F(12));
    Clicks("\"Change character\"");
    ASSERT_TRUE(Until([] { return !GmViewGetFrame(); }));
    Pass(1000);
    Clicks("\"Play\"");
    EXPECT_TRUE(StandsInWorld());
}

TEST_F(GameView, ALostConnectionCanBeMadeAgain) {
    EntersWorld();
    net.server.Do([&] {
        net.server.ForEachLink([](ServerLink& link) {
            if (link.Kind() == ServerKind::Game)
                link.Close();
        });
    });
    EXPECT_TRUE(Until([] { return !GmViewGetFrame(); }));
    EXPECT_TRUE(Sees("was lost"));
    Pass(6000);
    Clicks("\"Yes\"");
    EXPECT_TRUE(StandsInWorld()) << net.Log() << Drawn();
}

TEST_F(GameView, NoMessageEndsTheProgramWhileWindowsAreOpen) {
    CRandom random(TestSeed());
    EntersWorld(random.NextU32() % 2 ? SERVER_TOWN : SERVER_MEADOW);
    const auto all = GameMsgAllTables();
    for (u32 round = 0; round < 150 && Ask(GmViewGetFrame); ++round) {
        constexpr u32 keys[] = {'H', 'K', 'N', 'G', 'I', 'U', 'P', 'L', 'C', 'V', EvtKeyTab, EvtKeySpace, F(9), F(10)};
        Presses(keys[random.NextU32() % std::size(keys)]);
        net.Do([&] {
            GameWire wire(GameWire::Beside{});
            for (u32 i = 0; i < 40 && GmViewGetFrame(); ++i) {
                const MsgTables& tables = *all[random.NextU32() % all.size()];
                if (tables.receive.empty())
                    continue;
                const MsgRecvEntry& entry = tables.receive[random.NextU32() % tables.receive.size()];
                constexpr u32 ownToConnection = 30, leaving[] = {400, 407, 411, 421, 422};
                const u32 code = entry.format.words[0];
                if (code >= ownToConnection && !std::ranges::count(leaving, code))
                    wire.SendAnything({{}, {&entry, 1}}, random);
            }
        });
        net.Pass(100);
    }
}

TEST_F(GameView, KeysForDevelopersNeedTheServersLeave) {
    const auto press = [this](u32 key) {
        for (u32 held : {EvtKeyControl, EvtKeyShift})
            net.Window().KeyDown(held);
        Presses(key);
        for (u32 held : {EvtKeyControl, EvtKeyShift})
            net.Window().KeyUp(held);
        Pass(100);
    };
    const auto isFree = [] { return GmCamGetRequest(GM_CAM_FREE); };
    EntersWorld();
    press('F');
    EXPECT_FALSE(Ask(isFree));
    Hears(MSG_INSTANCE_FLAGS, 4);
    for (u32 key : {u32('F'), u32('K'), u32('P'), u32('T'), u32('V'), u32(EvtKeyPageUp), F(2), F(7), F(11), F(6)})
        press(key);
    EXPECT_TRUE(Ask(isFree));
    EXPECT_TRUE(Child(GM_CHILD_DEV_TEXT));
    Hears(MSG_INSTANCE_FLAGS, 0);
    EXPECT_FALSE(Ask(isFree));
}

TEST_F(GameView, ASilentServerShowsInTheLatency) {
    EntersWorld();
    const Vec2 light = MiddleOf(GM_CHILD_CONNECTION);
    net.Window().Move(light.x, light.y);
    EXPECT_TRUE(Sees("\"Latency: 1 ms"));
    AtGameServer([](ServerLink& link) { link.ForgetLater(); });
    Pass(4000);
    EXPECT_TRUE(Draws("\"Latency: "));
    EXPECT_FALSE(Draws("\"Latency: 1 ms"));
}

TEST_F(GameView, AQuestionLeavesTheKeysToTheGame) {
    EntersWorld();
    std::vector<u32> keys(ConstKeyGetDefaultBindings(), ConstKeyGetDefaultBindings() + ConstKeyCount);
    std::swap(keys[EvtKeyEnter], keys['Y']);        // to the chat
    net.Do([&] { FrameSetKeyMap(ConstKeyCount, keys.data()); });
    net.Do([] { GmViewAsk(GM_CHILD_ASK_SALVAGE, TextEncodePlain(u"Take it apart?")); });
    EXPECT_TRUE(Sees("Take it apart?"));
    Presses('C');
    EXPECT_EQ(Ask(AgentViewGetSelection), SERVER_FOE);
    net.Window().KeyDown('W');
    EXPECT_TRUE(Until([] { return AgGetVelocity(SERVER_OWN_AGENT) != Vec2(); }));
    net.Window().KeyUp('W');
    Presses('Y');
    Types(u"on my way");
    net.Do([] { GmViewAsk(GM_CHILD_ASK_DROP, TextEncodePlain(u"Drop it?")); });
    Types(u"!");
    Presses(EvtKeyEnter);
    EXPECT_TRUE(HasSent("on my way!"));
    EXPECT_TRUE(Child(GM_CHILD_ASK_SALVAGE) && Child(GM_CHILD_ASK_DROP));
    Presses(EvtKeyEscape);
    EXPECT_FALSE(Child(GM_CHILD_ASK_SALVAGE) && Child(GM_CHILD_ASK_DROP)) << "one of them";
}

TEST_F(GameView, TheBridgeHasRailings) {
    EntersWorld(SERVER_LANDING);
    for (u32 i = 0; i < 80 && Looking().x > -0.4f; ++i)
        Holds('A', 40);                             // almost to the north
    Hears(MSG_AGENT_PLACE, SERVER_OWN_AGENT, LANDING_BRIDGE.x, LANDING_BRIDGE.y, 1);
    Pass(500);
    net.Window().KeyDown('W');
    for (u32 i = 0; i < 40; ++i) {
        Pass(50);
        const MapPoint at = Ask([] { return AgGetPosition(SERVER_OWN_AGENT); });
        const bool isOver = std::fabs(at.x - LANDING_BRIDGE.x) < BRIDGE_HALF_LENGTH + 5 &&
                            std::fabs(at.y - LANDING_BRIDGE.y) < BRIDGE_HALF_WIDTH + 5;
        EXPECT_TRUE(at.plane == 0 || isOver) << at.x << "," << at.y;
    }
    net.Window().KeyUp('W');
}

}  // namespace

TEST_F(GameView, WhoStepsToAndFroAttacksAtOnce) {
    EntersWorld();
    Presses('C');
    Pass(4000);
    net.Forget();
    for (u32 i = 0; i < 10; ++i)
        Holds(i % 2 ? 'Q' : 'E', 50);
    net.Window().KeyDown(EvtKeySpace);
    u32 ms = 0;
    for (; ms < 5000 && net.Log().find("<  44") == std::string::npos; ms += 50)
        Pass(50);
    net.Window().KeyUp(EvtKeySpace);
    EXPECT_LE(ms, 400u) << net.Log();
}
