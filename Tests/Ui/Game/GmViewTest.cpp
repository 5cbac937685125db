#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/GdCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstKey.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerMission.h"
#include "Practice/Things.h"
#include "Practice/World.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Seed.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmCoreAction.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmStartMenuIcon.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/UiGame.h"

namespace {

constexpr u32 F(u32 number) { return EvtKeyF1 + number - 1; }

class GameView : public testing::Test, protected Player {
protected:
    Vec2 GetPosition() { return Query([] { return AgGetPosition2d(SERVER_PLAYER_AGENT); }); }
    Vec3 GetViewVector() { return Query([] { return GmCamGetViewVector(true); }); }
    Vec2 GetViewDirection() { return Vec2Normalize({GetViewVector().x, GetViewVector().y}); }
    bool IsOpen(u32 window) { return FindFrame(window); }
    bool IsShown(u32 child) { return Query([=] { return FrameIsShown(FrameGetChild(GmViewGetFrame(), child)); }); }

    void HoldKey(u32 key, u32 ms) {
        net.Window().KeyDown(key);
        AdvanceTime(ms);
        net.Window().KeyUp(key);
        AdvanceTime(100);
    }
    void Scroll(s32 clicks) {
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
    EXPECT_GT(Vec2Dot(Vec2Normalize(GetPosition()), direction), 0.95f);
    EXPECT_GT(Query([] { return AgGetDirection(SERVER_PLAYER_AGENT); }).y, 0.9f);
    net.Window().KeyUp(key);
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) == Vec2(); }));
}

TEST_F(GameView, ClickOnTheGroundWalksThere) {
    EnterWorld();
    SaveScreenshot("World");
    net.Window().Click(700, 200);                   // to the right, and behind the character
    EXPECT_TRUE(WaitUntil([] { return AgGetPosition2d(SERVER_PLAYER_AGENT).x > 50; }));
    EXPECT_LT(GetPosition().y, 0);
}

TEST_F(GameView, CameraTurnsAndZooms) {
    EnterWorld();
    Drag({500, 500}, {560, 500}, EvtButtonRight);
    AdvanceTime(500);
    EXPECT_GT(GetViewDirection().x, 0.1f) << "the camera must turn right";
    HoldKey('A', 1200);
    EXPECT_LT(GetViewDirection().x, -0.1f) << "the camera must turn left";

    net.Window().Move(500, 500);
    const struct { s32 clicks; f32 distance; } steps[] = {
        {-20, 900}, {2, 712.5f}, {20, 2},           // into first person
        {-1, 2}, {-3, 118.75f},                     // a single click doesn't leave it
    };
    for (const auto [clicks, distance] : steps) {
        Scroll(clicks);
        EXPECT_NEAR(Vec3Length(GetViewVector()), distance, 25) << clicks;
    }
}

TEST_F(GameView, CameraStaysOutOfHouses) {
    EnterWorld();
    const f32 usualDistance = Vec3Length(GetViewVector());
    const Vec2 hut = WORLD_HUTS[1];
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, hut.x, hut.y + 180, 0);
    AdvanceTime(2000);
    EXPECT_LT(Vec3Length(GetViewVector()), usualDistance / 2) << "the hut's wall is close behind the character";
    SaveScreenshot("CameraAtHouse");
}

TEST_F(GameView, JitteryCameraShakeDoesNotInterruptSmoothOne) {
    EnterWorld();
    // A jittering camera has a new position for each call, even within a frame.
    const auto isSteady = [] { return GmCamGetView().eye == GmCamGetView().eye; };
    net.Do([] { GmCamShake(10, 60); });
    EXPECT_FALSE(Query(isSteady));
    net.Do([] {
        GmCamShakeSmooth(10, 1, 60);
        GmCamShake(10, 60);
    });
    EXPECT_TRUE(Query(isSteady));
}

TEST_F(GameView, DuelCameraShowsBothOpponents) {
    EnterWorld();
    net.Do([] { GmCamSetRequest(GM_CAM_CANNON, true); });
    AdvanceTime(3000);
    EXPECT_GT(Vec3Length(GetViewVector()), 590);
    EXPECT_TRUE(IsDrawn("\"Meadow Wisp\""));
    SaveScreenshot("Duel");
}

TEST_F(GameView, KeysSelectAndAttackTheNearestFoe) {
    EnterWorld();
    PressKey('C');
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_FOE);
    EXPECT_TRUE(WaitForText("Meadow Wisp"));
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitUntilSent(REQUEST_ATTACK)) << net.Log();

    const FrameGeometry target = GetGeometry(GetChild(GM_CHILD_TARGET));
    net.Window().Click(target.position.x + target.size.width - 15, target.position.y + target.size.height / 2);
    EXPECT_EQ(Query(AgentViewGetSelection), 0u) << "the cross clears the selection";
}

TEST_F(GameView, TargetBarAttacksOnlyOnADoubleClick) {
    EnterWorld();
    PressKey('C');
    const Vec2 bar = GetCentre(GetChild(GM_CHILD_TARGET));
    net.ClearLog();
    net.Window().Click(bar.x, bar.y);
    AdvanceTime(500);
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_FOE);
    EXPECT_EQ(CountSent(REQUEST_ATTACK), 0u) << net.Log();
    net.Window().Click(bar.x, bar.y, 2);
    EXPECT_TRUE(WaitUntilSent(REQUEST_ATTACK));
}

TEST_F(GameView, RemovedAgentDoesNotBlockTheHighlight) {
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
    const Vec2 foe = FindText("\"Meadow Wisp\"") + Vec2{0, 40};
    EXPECT_EQ(pointAt(FindText("\"Warden Ilse\"")), SERVER_WARDEN);
    Receive(MSG_AGENT_REMOVED, SERVER_WARDEN);
    AdvanceTime(100);
    EXPECT_EQ(pointAt(foe), SERVER_FOE);
    EXPECT_EQ(pointAt(GetCentre(GetChild(GM_CHILD_PARTY))), 0u) << "a window under the pointer clears the highlight";

    net.Do([] { AgentViewSetHighlightTarget(0); });
    AdvanceTime(300);
    EXPECT_EQ(Query(AgentViewGetHighlightTarget), 0u) << "a pointer at rest doesn't highlight anything again";
}

TEST_F(GameView, DialogClosesWhenThePlayerWalksAway) {
    EnterWorld();
    AdvanceTime(1000);
    const Vec2 name = FindText("\"Warden Ilse\"");
    net.Window().Click(name.x, name.y + 40);
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_WARDEN);
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitForText("Welcome, traveller"));
    PressKey('S');
    EXPECT_FALSE(IsOpen(GM_WINDOW_NPC));
}

TEST_F(GameView, SpaceKeyWalksToCharacterThatHasNoDialog) {
    constexpr u32 watchman = 70;
    EnterWorld(SERVER_LANDING);
    net.Do([] { AgentViewSelect(watchman); });
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); }));
}

TEST_F(GameView, GadgetHasItsDefinitionsNameUntilItIsRenamed) {
    constexpr u32 chest = 7, chestFile = 912'100, market = 100'903, wisp = 100'901;
    EnterWorld(SERVER_TOWN);
    Receive(MSG_GADGET_DEFINITION, 1, chestFile, 0, 100, ServerEncoded(wisp).c_str());
    RunOnServer([](ServerLink& link) { ServerAddAgent(link, chest, AG_GADGET, 1, {120, 60}, 0); });
    net.Do([] { AgentViewSelect(chest); });
    EXPECT_TRUE(WaitForText("Meadow Wisp"));
    Receive(MSG_GADGET_NAME, chest, ServerEncoded(market).c_str());
    EXPECT_EQ(Query([&] { return DecodeText(GdCliGetGadgetName(chest)); }), "Larkfield Market");
}

TEST_F(GameView, DoubleClickUsesAGadgetOnce) {
    constexpr u32 lever = 7, name = 100'901;
    EnterWorld(SERVER_TOWN);
    Receive(MSG_GADGET_DEFINITION, 1, THING_CHEST, 2, 100, ServerEncoded(name).c_str());
    RunOnServer([](ServerLink& link) { ServerAddAgent(link, lever, AG_GADGET, 1, {0, 120}, 0); });
    net.Do([] { AgentViewSetLabelMask(AV_KIND_GADGET); });
    AdvanceTime(3000);                                  // until the camera is at rest
    const Vec2 centre = FindText("\"Meadow Wisp\"");
    net.Window().KeyDown(EvtKeyShift);
    TakeAllSent();
    net.Window().Click(centre.x, centre.y, 2);
    AdvanceTime(500);
    EXPECT_EQ(TakeAllSent(), "") << "with this key, clicks only select";
    net.Window().KeyUp(EvtKeyShift);
    net.Window().Click(centre.x, centre.y, 2);
    AdvanceTime(500);
    EXPECT_EQ(CountSent(REQUEST_USE_GADGET), 1u) << net.Log();
}

TEST_F(GameView, ClickOnHirelingTalksOnlyInOutposts) {
    constexpr u32 hireling = 500;
    const auto getAction = [&] {
        RunOnServer([](ServerLink& link) {
            ServerAddCharacter(
                link, {hireling, 100'910, CHARACTER_GUARD_FILE, {-90, 20}, CHAR_HIREABLE, SERVER_PLAYER_GROUP, 12});
        });
        return Query([] { return GmCoreActionDefault(hireling); });
    };
    EnterWorld(SERVER_CAMP);
    EXPECT_EQ(getAction(), GM_ACTION_TALK);
    TravelTo(SERVER_MEADOW);
    EXPECT_EQ(getAction(), GM_ACTION_MOVE_TO);
}

TEST_F(GameView, FlagCanBePlacedOnANameButNotOnAWindow) {
    EnterWorld();
    RunOnServer(SendFollowers);
    const auto canPlaceAt = [&](Vec2 point) {
        net.ClearLog();
        net.Do([] { GmViewSendToChild(GM_CHILD_COMPASS, COMPASS_MSG_COMMAND_KEY, 0u); });
        net.Window().Click(point.x, point.y);
        AdvanceTime(500);
        return CountSent(REQUEST_PARTY_FLAG) != 0;
    };
    EXPECT_TRUE(canPlaceAt(FindText("\"Warden Ilse\"")));
    EXPECT_FALSE(canPlaceAt(GetCentre(GetChild(GM_CHILD_PARTY))));
}

TEST_F(GameView, ClosingAllWindowsDeclinesAnOfferedSkill) {
    constexpr u32 skill = 3202;
    EnterWorld();
    Receive(MSG_SKILL_OFFERED, SERVER_WARDEN, skill);
    ASSERT_TRUE(IsOpen(GM_WINDOW_SKILL_PLACE));
    net.Do([] { GmViewCloseWindows(); });
    EXPECT_FALSE(IsOpen(GM_WINDOW_SKILL_PLACE));
    EXPECT_TRUE(WaitUntilSent(REQUEST_PLACE_SKILL));
}

TEST_F(GameView, CanAttackRightAfterDroppingABundle) {
    constexpr u32 bundle = 9005;
    EnterWorld();
    net.Do([] { ItCliOnItem(bundle, THING_BAG, ITEM_TYPE_BUNDLE, 0, 0, ITEM_NO_RECIPE, 0, 0, 1); });
    Receive(MSG_EQUIPMENT_PIECE, SERVER_PLAYER_AGENT, 0, bundle);
    PressKey('C');
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitUntilSent(REQUEST_FOLLOW)) << "a character with a bundle only follows the target";
    EXPECT_EQ(CountSent(REQUEST_ATTACK), 0u);
    PressKey(F(1));
    PressKey(EvtKeySpace);
    EXPECT_TRUE(WaitUntilSent(REQUEST_DROP_BUNDLE));
    EXPECT_TRUE(WaitUntilSent(REQUEST_ATTACK));
}

TEST_F(GameView, PreferencesSurviveTravelStartedByTheServer) {
    const auto isSet = [] { return PrGetFlag(PrFlagWeaponSet1Shown + 2); };
    EnterWorld();
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown + 2, false); });
    EXPECT_TRUE(WaitUntilSent(REQUEST_STORE_PREFERENCES));
    net.Do([] { PrSetFlag(PrFlagWeaponSet1Shown + 2, true); });
    net.ClearLog();
    RunOnServer([](ServerLink& link) { ServerEnterMap(link, SERVER_TOWN); });
    ASSERT_TRUE(
        WaitUntil([] { return GmViewGetFrame() && MsCliGetMapId() == SERVER_TOWN && AgExists(SERVER_PLAYER_AGENT); }));
    EXPECT_TRUE(Query(isSet));
    EXPECT_TRUE(WaitUntilSent(REQUEST_STORE_PREFERENCES));
    TravelTo(SERVER_MEADOW);
    EXPECT_TRUE(Query(isSet));
}

TEST_F(GameView, ObserversHaveNoCharacterToControl) {
    constexpr u32 mapFile = 266036, isObserver = 1;
    EnterWorld();
    Receive(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 0, 0, isObserver);
    SaveScreenshot("Loading");
    Receive(MSG_LOAD_MAP, mapFile, 0.0f, 0.0f, 0, 0, 0);
    ASSERT_TRUE(WaitForWorld());
    HoldKey('S', 1000);
    PressKey('H');
    EXPECT_EQ(GetPosition(), Vec2());
    EXPECT_FALSE(IsOpen(GM_WINDOW_ATTRIBUTES));
    EXPECT_FALSE(GetChild(GM_CHILD_SKILL_BAR));
    Click("\"Menu\"");
    Click("Stop observing");
    EXPECT_TRUE(GetChild(GM_CHILD_ASK_LEAVE));
    net.ClearLog();
    Click("\"Yes\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_TRAVEL)) << net.Log();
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
        const auto [corner, size, screen, anchors] = GetGeometry(FindFrame(window));
        EXPECT_TRUE(size.width > 100 && size.height > 100 && corner.x >= 0 && corner.y >= 0 &&
                    corner.x + size.width <= screen.width && corner.y + size.height <= screen.height) << window;
        net.Do([] { FrameSetFocus(0); });
        PressKey(key);
        EXPECT_FALSE(IsOpen(window)) << window;
    }
}

TEST_F(GameView, KeysOpenWindowsWhileTheCameraIsDragged) {
    EnterWorld();
    net.Window().Move(500, 500);
    net.Window().Press(EvtButtonRight);
    net.Window().Run();
    net.Window().Release(EvtButtonRight);
    net.Window().Press(EvtButtonRight, 1);          // released and pressed again as quickly as in a double click
    net.Window().Run();
    for (u32 i = 0; i < 2; ++i) {
        PressKey('H');
        EXPECT_EQ(IsOpen(GM_WINDOW_ATTRIBUTES), !i);
    }
    PressKey('M');
    EXPECT_TRUE(GetChild(GM_CHILD_WORLD_MAP));
    net.Window().Release(EvtButtonRight);
}

TEST_F(GameView, WindowsReopenAtTheSamePositionOnTheNextMap) {
    EnterWorld();
    PressKey('H');
    constexpr Vec2 titleBar = {60, -15};                // from the upper left corner
    const struct { u32 child; Vec2 offset; } windows[] = {
        {u32(GM_CHILD_WINDOW) + GM_WINDOW_ATTRIBUTES, {200, -40}}, {GM_CHILD_PARTY, {-100, -40}}};
    const auto getCorner = [&](u32 child) {
        const FrameGeometry geometry = GetGeometry(GetChild(child));
        return geometry.position + Vec2{0, geometry.size.height};
    };
    std::vector<Vec2> corners;
    for (const auto& [child, offset] : windows) {
        corners.push_back(getCorner(child) + offset);
        Drag(getCorner(child) + titleBar, corners.back() + titleBar);
    }
    OpenWindow(GM_WINDOW_FRIENDS);
    net.Do([] { FrameClose(GmViewGetWindow(GM_WINDOW_FRIENDS)); });

    TravelTo(SERVER_TOWN);
    EXPECT_FALSE(IsOpen(GM_WINDOW_FRIENDS));
    ASSERT_TRUE(IsOpen(GM_WINDOW_ATTRIBUTES));
    for (size_t i = 0; i < corners.size(); ++i)
        EXPECT_LT(Vec2Length(getCorner(windows[i].child) - corners[i]), 2) << i;
}

TEST_F(GameView, OpeningAWindowDoesNotMoveOthers) {
    constexpr u32 bob = 7, isRequest = 1;
    const auto getRect = [&](u32 window) {
        AdvanceTime(200);
        const FrameGeometry geometry = GetGeometry(FindFrame(window));
        return std::array{geometry.position.x, geometry.position.y, geometry.size.width, geometry.size.height};
    };
    EnterWorld(SERVER_TOWN);
    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_PRICE, VENDOR_GUILD_CAPE, 0);
    const auto designer = getRect(GM_WINDOW_VENDOR);
    Receive(MSG_PLAYER_NAME, bob, u"Bob Barter");
    Receive(MSG_TRADE_STARTED, isRequest, bob);
    const auto question = getRect(GM_WINDOW_TRADE);
    OpenWindow(GM_WINDOW_FRIENDS);
    EXPECT_EQ(getRect(GM_WINDOW_VENDOR), designer);
    EXPECT_EQ(getRect(GM_WINDOW_TRADE), question);
}

TEST_F(GameView, MenuEntriesOpenWindowsAndCanBecomeIcons) {
    EnterWorld();
    Click("\"Menu\"");
    SaveScreenshot("Menu");
    Click("\"Menu\"");
    EXPECT_FALSE(IsDrawn("\"Friends\""));
    Click("\"Menu\"");
    Click("\"Friends\"");
    EXPECT_TRUE(IsOpen(GM_WINDOW_FRIENDS));
    EXPECT_FALSE(IsDrawn("\"Log out\""));

    constexpr Vec2 iconPosition = {800, 300};
    constexpr u32 icon = u32(GM_CHILD_MENU_ICON) + GM_MENU_HERO;
    Click("\"Menu\"");
    Drag(FindText("\"Character\""), iconPosition);
    ASSERT_TRUE(GetChild(icon));
    EXPECT_LT(Vec2Length(GetCentre(GetChild(icon)) - iconPosition), 2);
    net.Window().Click(iconPosition.x, iconPosition.y, 2);
    EXPECT_TRUE(IsOpen(GM_WINDOW_ATTRIBUTES));
    net.AdvanceTime(350);
    Drag(iconPosition, GetCentre(GetChild(GM_CHILD_START_MENU)));
    EXPECT_FALSE(GetChild(icon));
    EXPECT_FALSE(Query([] { return GmStartMenuIconIsPlaced(GM_MENU_HERO); })) << "it would return on the next map";
}

TEST_F(GameView, InterfaceCanBeRearrangedAndReset) {
    EnterWorld();
    const Vec2 compass = GetCentre(GetChild(GM_CHILD_COMPASS)), offset = {-5, -200};
    PressKey(F(11));
    Click("\"Interface\"");
    Drag(compass, compass + offset);
    AdvanceTime(500);
    const Vec2 undo = FindText("\"Undo\"");
    net.Window().Move(undo.x, undo.y);              // all within one frame, like a tap on a touchpad
    net.Window().Press();
    net.Window().Release();
    const std::vector<u32> pixels = StageSaveScreenshot(net.Window(), "Arranging-Undone");
    u32 outlinePixels = 0;
    for (u32 y = u32(768 - compass.y); y < 768 - compass.y + 20; ++y)
        for (f32 x = GetGeometry(GetChild(GM_CHILD_COMPASS)).position.x - 2, end = x + 4; x < end; ++x)
            outlinePixels += (pixels[y * 1024 + u32(x)] & 0xFFFFFF) == 0xFFFF00;
    EXPECT_GE(outlinePixels, 18u) << "the outline must be around the compass";
    Drag(compass, compass + offset);
    EXPECT_LT(Vec2Length(GetCentre(GetChild(GM_CHILD_COMPASS)) - compass - offset), 2);
    const Vec2 moved = GetCentre(GetChild(GM_CHILD_COMPASS));
    PressKey(EvtKeyUp);
    EXPECT_NEAR(GetCentre(GetChild(GM_CHILD_COMPASS)).y, moved.y + 1, 0.01f);
    PressKey(EvtKeyEscape);
    EXPECT_FALSE(Query(FrameGetFocus)) << "Escape must clear the focus";

    const FrameGeometry health = GetGeometry(GetChild(GM_CHILD_HEALTH));
    const Vec2 corner = health.position + Vec2{health.size.width, health.size.height};
    Drag(corner, corner + Vec2{-200, 200});
    const FrameSize healthBar = GetGeometry(GetChild(GM_CHILD_HEALTH)).size;
    EXPECT_GT(healthBar.height, 10 * healthBar.width) << "a high bar is vertical";

    const auto dragLowerHandle = [&](u32 child) {   // returns how much wider the frame becomes
        const FrameGeometry previous = GetGeometry(GetChild(child));
        const Vec2 handle = previous.position + Vec2{previous.size.width / 2, 0};
        Drag(handle, handle - Vec2{0, 40});
        return GetGeometry(GetChild(child)).size.width - previous.size.width;
    };
    EXPECT_EQ(dragLowerHandle(GM_CHILD_TARGET), 0);
    EXPECT_EQ(dragLowerHandle(GM_CHILD_COMPASS), 0);
    EXPECT_GT(dragLowerHandle(GM_CHILD_SKILL_BAR), 20) << "the skills' slots must stay square";

    const Vec2 checkbox = FindText("\"Skill bar\""), chat = GetCentre(GetChild(GM_CHILD_CHAT));
    Drag(chat, checkbox);                           // so that the options cover a part of the chat
    net.Window().Click(checkbox.x, checkbox.y);
    EXPECT_FALSE(IsShown(GM_CHILD_SKILL_BAR));
    SaveScreenshot("Arranging");
    Click("\"Undo\"");
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_EQ(GetCentre(GetChild(GM_CHILD_COMPASS)), compass);
    PressKey(F(11));
    EXPECT_FALSE(GetChild(GM_CHILD_FREE));
}

TEST_F(GameView, WindowsCannotBecomeTooSmallToUse) {
    EnterWorld();
    for (u32 window : {GM_WINDOW_ATTRIBUTES, GM_WINDOW_DECK_BUILDER, GM_WINDOW_FRIENDS, GM_WINDOW_GUILD, GM_WINDOW_HELP,
                       GM_WINDOW_BAGS, GM_WINDOW_MISSION_MAP, GM_WINDOW_QUESTS}) {
        OpenWindow(window);
        AdvanceTime(200);
        const FrameGeometry previous = GetGeometry(FindFrame(window));
        const Vec2 corner = previous.position + Vec2{previous.size.width - 10, 8};
        Drag(corner, corner + Vec2{-previous.size.width, previous.size.height});
        const FrameSize newSize = GetGeometry(FindFrame(window)).size;
        EXPECT_LT(newSize.height, previous.size.height) << window;
        EXPECT_GE(std::min(newSize.width, newSize.height), 160) << window;
        net.Do([=] { GmViewCloseWindow(window); });
    }
}

TEST_F(GameView, ChangingTheDistrictNeedsConfirmation) {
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
    EXPECT_TRUE(WaitForText("\"Korean\"")) << "in English, because the fonts may lack Korean letters";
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

TEST_F(GameView, CinematicHidesWindowsAndBlocksKeys) {
    EnterWorld();
    Receive(MSG_CINEMATIC_STARTED, 0);
    Receive(MSG_VOTES_SHOWN, 1);
    Receive(MSG_VOTES_TO_SKIP, 1, 4);
    EXPECT_TRUE(WaitForText("1 of 4"));
    EXPECT_FALSE(IsShown(GM_CHILD_SKILL_BAR));
    PressKey('H');
    EXPECT_FALSE(IsOpen(GM_WINDOW_ATTRIBUTES));
    Click("\"Skip\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_SKIP_CINEMATIC));

    net.Window().KeyDown('W');
    Receive(MSG_CINEMATIC_ENDED);
    AdvanceTime(1000);
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_FALSE(IsDrawn("\"Skip\""));
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); })) << "the W key is still down";
}

// The client can't run a script, so the cinematic ends immediately. The rest of the party may be waiting for the vote.
TEST_F(GameView, CinematicWithScriptIsSkipped) {
    EnterWorld();
    Receive(MSG_CINEMATIC_SCRIPT_END);
    EXPECT_TRUE(WaitUntilSent(REQUEST_SKIP_CINEMATIC));
}

TEST_F(GameView, CinematicReplacesAnOpenWorldMap) {
    EnterWorld(SERVER_TOWN);
    const auto getFirstDrawnLine = [this] {
        AdvanceTime(1500);
        return GetDrawnLines()[0];
    };
    const std::string world = getFirstDrawnLine();
    PressKey('M');
    EXPECT_NE(getFirstDrawnLine(), world);
    Receive(MSG_CINEMATIC_STARTED, 0);
    EXPECT_EQ(getFirstDrawnLine(), world);
    SaveScreenshot("CinematicOverMap");
}

TEST_F(GameView, WorldMapHidesTheWindowsWhileItIsOpen) {
    EnterWorld(SERVER_TOWN);
    PressKey('M');
    const auto isSkillBarHidden = [] { return !FrameIsShown(FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR)); };
    const auto isMapClosed = [] { return !FrameGetChild(GmViewGetFrame(), GM_CHILD_WORLD_MAP); };
    EXPECT_TRUE(WaitUntil(isSkillBarHidden));
    TakeAllSent();
    PressKey(F(2));
    EXPECT_EQ(TakeAllSent(), "") << "the weapon sets are hidden";
    net.Do([] { FrameShowUi(false); });
    SaveScreenshot("BareWorldMap");
    EXPECT_TRUE(IsDrawn("image")) << "a screenshot without the interface still shows the map";
    net.Do([] { FrameShowUi(true); });
    net.Window().KeyDown('W');
    PressKey(EvtKeyEscape);
    EXPECT_TRUE(WaitUntil(isMapClosed));
    EXPECT_TRUE(IsShown(GM_CHILD_SKILL_BAR));
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); })) << "the W key is still down";
    net.Window().KeyUp('W');

    PressKey('M');
    EXPECT_TRUE(WaitUntil(isSkillBarHidden));
    net.Do([] { NotifyWindows(UI_MSG_REPORT_PLAYER, ReportPlayerMsg{0, u"Ida Corrin"}); });
    EXPECT_TRUE(WaitUntil(isMapClosed)) << "a window that takes all keys must be visible";
    EXPECT_TRUE(IsShown(GM_CHILD_WINDOW + u32(GM_WINDOW_VOTE)));
}

TEST_F(GameView, ClosedWorldMapDoesNotTakeClicks) {
    constexpr u32 firstTag = 8;
    EnterWorld();
    PressKey('M');
    AdvanceTime(1500);
    const Vec2 town =
        GetCentre(Query([] { return FrameGetChild(GmViewChildFrame(GM_CHILD_WORLD_MAP), firstTag + SERVER_TOWN); }));
    net.ClearLog();
    PressKey('M');
    net.Window().Click(town.x, town.y);
    EXPECT_TRUE(WaitUntilSent(REQUEST_WALK)) << net.Log();
}

TEST_F(GameView, PlayerCanLeaveTheWorldAndReturn) {
    EnterWorld();
    PressKey(F(12));
    Click("\"Change character\"");
    ASSERT_TRUE(WaitUntil([] { return !GmViewGetFrame(); }));
    AdvanceTime(1000);
    Click("\"Play\"");
    EXPECT_TRUE(WaitForWorld());
}

TEST_F(GameView, CanReconnectAfterALostConnection) {
    EnterWorld();
    RunOnServer([](ServerLink& link) { link.Close(); });
    EXPECT_TRUE(WaitUntil([] { return !GmViewGetFrame(); }));
    EXPECT_TRUE(WaitForText("was lost"));
    AdvanceTime(6000);
    Click("\"Yes\"");
    EXPECT_TRUE(WaitForWorld()) << net.Log() << GetDrawing();
}

TEST_F(GameView, SurvivesRandomMessagesWithOpenWindows) {
    CRandom random(TestSeed());
    EnterWorld(random.NextU32() % 2 ? SERVER_TOWN : SERVER_MEADOW);
    const auto allTables = GameMsgAllTables();
    for (u32 round = 0; round < 150 && Query(GmViewGetFrame); ++round) {
        constexpr u32 keys[] = {'H', 'K', 'N', 'G', 'I', 'U', 'P', 'L', 'C', 'V', EvtKeyTab, EvtKeySpace, F(9), F(10)};
        PressKey(keys[random.NextU32() % std::size(keys)]);
        net.Do([&] {
            TestGameServer server(TestGameServer::Beside{});
            for (u32 i = 0; i < 40 && GmViewGetFrame(); ++i) {
                const MsgTables& tables = *allTables[random.NextU32() % allTables.size()];
                if (tables.receive.empty())
                    continue;
                const MsgRecvEntry& entry = tables.receive[random.NextU32() % tables.receive.size()];
                constexpr u32 firstGameCode = 30;                   // lower codes belong to the connection
                constexpr u32 leaveMapCodes[] = {400, 407, 411, 421, 422};
                const u32 code = entry.format.words[0];
                if (code >= firstGameCode && !std::ranges::count(leaveMapCodes, code))
                    server.SendRandomMessage({{}, {&entry, 1}}, random);
            }
        });
        net.AdvanceTime(100);
    }
}

TEST_F(GameView, DeveloperKeysNeedTheServersPermission) {
    const auto pressWithModifiers = [this](u32 key) {
        for (u32 modifier : {EvtKeyControl, EvtKeyShift})
            net.Window().KeyDown(modifier);
        PressKey(key);
        for (u32 modifier : {EvtKeyControl, EvtKeyShift})
            net.Window().KeyUp(modifier);
        AdvanceTime(100);
    };
    const auto isCameraFree = [] { return GmCamGetRequest(GM_CAM_FREE); };
    EnterWorld();
    pressWithModifiers('F');
    EXPECT_FALSE(Query(isCameraFree));
    Receive(MSG_INSTANCE_FLAGS, 4);
    for (u32 key : {u32('F'), u32('K'), u32('P'), u32('T'), u32('V'), u32(EvtKeyPageUp), F(2), F(7), F(11), F(6)})
        pressWithModifiers(key);
    EXPECT_TRUE(Query(isCameraFree));
    EXPECT_TRUE(GetChild(GM_CHILD_DEV_TEXT));
    Receive(MSG_INSTANCE_FLAGS, 0);
    EXPECT_FALSE(Query(isCameraFree));
}

TEST_F(GameView, LatencyRisesWhenTheServerIsSilent) {
    EnterWorld();
    const Vec2 indicator = GetCentre(GetChild(GM_CHILD_CONNECTION));
    net.Window().Move(indicator.x, indicator.y);
    EXPECT_TRUE(WaitForText("\"Latency: 1 ms"));
    RunOnServer([](ServerLink& link) { link.CancelScheduled(); });
    AdvanceTime(4000);
    EXPECT_TRUE(IsDrawn("\"Latency: "));
    EXPECT_FALSE(IsDrawn("\"Latency: 1 ms"));
}

TEST_F(GameView, PromptsDoNotStealKeyboardFocus) {
    EnterWorld();
    std::vector<u32> keys(ConstKeyGetDefaultBindings(), ConstKeyGetDefaultBindings() + ConstKeyCount);
    std::swap(keys[EvtKeyEnter], keys['Y']);        // Y opens the chat instead of Enter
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
    EXPECT_FALSE(GetChild(GM_CHILD_ASK_SALVAGE) && GetChild(GM_CHILD_ASK_DROP)) << "Escape closes one of them";
}

TEST_F(GameView, CharacterCannotWalkOffTheBridge) {
    EnterWorld(SERVER_LANDING);
    for (u32 i = 0; i < 80 && GetViewDirection().x > -0.4f; ++i)
        HoldKey('A', 40);                           // until the character looks almost north
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, LANDING_BRIDGE.x, LANDING_BRIDGE.y, 1);
    AdvanceTime(500);
    net.Window().KeyDown('W');
    for (u32 i = 0; i < 40; ++i) {
        AdvanceTime(50);
        const MapPoint position = Query([] { return AgGetPosition(SERVER_PLAYER_AGENT); });
        const bool isOnBridge = std::fabs(position.x - LANDING_BRIDGE.x) < BRIDGE_HALF_LENGTH + 5 &&
                                std::fabs(position.y - LANDING_BRIDGE.y) < BRIDGE_HALF_WIDTH + 5;
        EXPECT_TRUE(position.plane == 0 || isOnBridge) << position.x << "," << position.y;
    }
    net.Window().KeyUp('W');
}

}  // namespace

TEST_F(GameView, AttacksPromptlyAfterQuickSteps) {
    EnterWorld();
    PressKey('C');
    AdvanceTime(4000);
    net.ClearLog();
    for (u32 i = 0; i < 10; ++i)
        HoldKey(i % 2 ? 'Q' : 'E', 50);
    net.Window().KeyDown(EvtKeySpace);
    AdvanceTime(800);
    net.Window().KeyUp(EvtKeySpace);
    // CountSent would wait until the request has arrived.
    EXPECT_NE(net.Log().find("game <  44 attack"), std::string::npos) << net.Log();
}
