#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/CharProperty.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerCodes.h"
#include "Practice/World.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/Game/GmCamRig.h"

namespace {

enum : u32 { FORWARD = 'W', TURN_LEFT = 'A' };

bool IsRunning() { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); }
bool IsStanding() { return !IsRunning(); }

class Walker : public WorldTest {
protected:
    void SetUp() override {
        EnterWorld();
        AdvanceTime(1000);
    }
    void Flags(u32 flags) { Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, flags); }
    void Halt(bool on) { Receive(MSG_PROPERTY_WITH_TARGET, PROPERTY_HALT, SERVER_PLAYER_AGENT, 0, on); }
    void Stop() { Receive(MSG_AGENT_STOPPED, SERVER_PLAYER_AGENT); }
};

TEST_F(Walker, RunsOnAfterWhateverStoppedHimWhileTheKeyIsHeld) {
    const struct {
        const char* name;
        std::function<void()> begins, ends;
    } cases[] = {
        {"knocked down", [&] { Flags(COMBAT_IMMOBILE); }, [&] { Flags(0); }},
        {"halted", [&] { Halt(true), Stop(); }, [&] { Halt(false); }},
        {"dead", [&] { Flags(COMBAT_DEAD); }, [&] { Flags(0); }},
        {"stopped", [&] { Stop(); }, [] {}},
        {"set back on his way", [&] {
             const Vec2 back = Query([] {
                 return AgGetPosition2d(SERVER_PLAYER_AGENT) - Vec2Normalize(AgGetVelocity(SERVER_PLAYER_AGENT)) * 100;
             });
             Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, back.x, back.y, 0);
             Stop();
         }, [] {}},
    };
    net.Window().KeyDown(FORWARD);
    for (const auto& [name, begins, ends] : cases) {
        EXPECT_TRUE(WaitUntil(IsRunning)) << "before he is " << name;
        AdvanceTime(200);
        begins();
        EXPECT_TRUE(WaitUntil(IsStanding)) << name;
        AdvanceTime(700);
        ends();
        AdvanceTime(700);
        EXPECT_TRUE(Query(IsRunning)) << "after he was " << name;
    }
    net.Window().KeyUp(FORWARD);
    EXPECT_TRUE(WaitUntil(IsStanding));
    AdvanceTime(1000);                              // the server may still answer an order from before
    EXPECT_TRUE(WaitUntil(IsStanding));
}

TEST_F(Walker, RunsByHimselfUntilHeDiesOrTravels) {
    const struct {
        const char* name;
        std::function<void()> happens;
    } cases[] = {
        {"killed", [&] { Flags(COMBAT_DEAD), AdvanceTime(3000), Flags(0); }},
        {"away", [&] { TravelTo(SERVER_TOWN); }},
    };
    for (const auto& [name, happens] : cases) {
        PressKey('R');
        EXPECT_TRUE(WaitUntil(IsRunning)) << name;
        happens();
        AdvanceTime(1000);
        EXPECT_TRUE(Query(IsStanding)) << name;
    }
}

TEST_F(Walker, AttacksWhomHeClicksOnWhileRunning) {
    net.Window().KeyDown(FORWARD);
    ASSERT_TRUE(WaitUntil(IsRunning));
    const Vec2 foe = GetCentre("\"Meadow Wisp\"") + Vec2{0, 40};
    net.ClearLog();
    net.Window().KeyDown(EvtKeyControl);
    net.Window().Move(foe.x, foe.y);
    net.Window().Press();
    net.Window().Run();
    net.Window().Release();
    net.Window().KeyUp(EvtKeyControl);
    EXPECT_TRUE(WaitForLog("<  44"));
    EXPECT_TRUE(WaitForLog("<  40")) << "and calls him";
    AdvanceTime(500);
    const std::string log = net.Log();
    EXPECT_EQ(log.find("<  67", log.find("<  44")), std::string::npos) << log;
}

TEST_F(Walker, TwoQuickClicksOnTwoCharactersAreTwoClicks) {
    const Vec2 below = {0, 40}, foe = GetCentre("\"Meadow Wisp\"") + below,
               warden = GetCentre("\"Warden Ilse\"") + below;
    const auto clickAgain = [&] {
        net.Window().Move(warden.x, warden.y);
        net.Window().Press(EvtButtonLeft, true);
        net.Window().Run();
        net.Window().Release();
        AdvanceTime(300);
    };
    net.Do([] { PrSetFlag(PrFlagClickActs, false); });
    net.Window().Click(foe.x, foe.y);
    net.ClearLog();
    clickAgain();
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_WARDEN);
    EXPECT_EQ(net.Log().find("<  63"), std::string::npos) << net.Log();
    clickAgain();
    EXPECT_TRUE(WaitForLog("<  63")) << net.Log();
}

TEST_F(Walker, TurnsAsFastBeforeHisFirstStep) {
    constexpr f32 aSecond = 120 * CAM_DEGREE;
    const auto looks = [&] { return Query([] { return CamYaw(AgGetDirection(SERVER_PLAYER_AGENT)); }); };
    const f32 before = looks();
    net.Window().KeyDown(TURN_LEFT);
    AdvanceTime(1000);
    EXPECT_NEAR(CamWrap(looks() - before), aSecond, 0.5f);
    net.Window().KeyUp(TURN_LEFT);
}

TEST_F(Walker, StopsTurningWhenHeFalls) {
    const auto looks = [&] { return Query([] { return AgGetDirection(SERVER_PLAYER_AGENT); }); };
    for (bool dies : {true, false}) {
        net.ClearLog();
        net.Window().KeyDown(TURN_LEFT);
        AdvanceTime(300);
        EXPECT_TRUE(WaitForLog(">  47")) << "others see him turn";
        dies ? Flags(COMBAT_DEAD) : Halt(true);
        const Vec2 fallen = looks();
        AdvanceTime(500);
        net.Window().KeyUp(TURN_LEFT);
        AdvanceTime(300);
        EXPECT_EQ(looks(), fallen) << dies;
        net.ClearLog();
        dies ? Flags(0) : Halt(false);
        EXPECT_TRUE(WaitForLog(">  47")) << "and that he has stopped";
        AdvanceTime(1000);
        EXPECT_LT(Vec2Length(looks() - fallen), 0.7f) << dies;
    }
}

TEST_F(Walker, StopsWithTheKeyThatHeHeldWhileHeWasRevived) {
    const auto stands = [&] {
        return Query(
            [] { return std::pair(AgGetPosition2d(SERVER_PLAYER_AGENT), AgGetDirection(SERVER_PLAYER_AGENT)); });
    };
    for (u32 key : {TURN_LEFT, FORWARD}) {
        for (u32 ms : {0, 100}) {
            Flags(COMBAT_DEAD);
            AdvanceTime(500);
            net.Window().KeyDown(key);
            AdvanceTime(200);
            Flags(0);
            AdvanceTime(ms);
            net.Window().KeyUp(key);
            AdvanceTime(1000);
            const auto before = stands();
            AdvanceTime(300);
            EXPECT_EQ(stands(), before) << key << ", " << ms;
        }
    }
}

TEST_F(Walker, GoesOnWhileOneOfTwoKeysForItIsHeld) {
    net.Window().KeyDown(FORWARD);
    net.Window().KeyDown(EvtKeyUp);
    EXPECT_TRUE(WaitUntil(IsRunning));
    net.Window().KeyUp(EvtKeyUp);
    AdvanceTime(200);
    EXPECT_TRUE(Query(IsRunning));
    TravelTo(SERVER_TOWN);                      // through the portal
    EXPECT_TRUE(WaitUntil(IsRunning));
    net.Window().KeyUp(FORWARD);
    AdvanceTime(300);
    EXPECT_TRUE(Query(IsStanding));
}

TEST_F(Walker, RunsAroundAStandingFoeInOneDetour) {
    constexpr u32 foe = 950, name = 100'901, frameMs = 16;
    constexpr Vec2 start = {0, -800}, inTheWay = {10, -400};
    RunOnServer([=](ServerLink& link) {
        ServerAddCharacter(link, {foe, name, CHARACTER_VILLAGER_FILE, inTheWay, 0, SERVER_FOE_GROUP});
        link.visit.from = link.visit.to = {start.x, start.y};
        link.Send(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, start.x, start.y, 0);
    });
    AdvanceTime(1000);
    net.Window().KeyDown(FORWARD);
    ASSERT_TRUE(WaitUntil(IsRunning));
    u32 bends = 0;
    Vec2 lastCourse = {0, 1};
    for (u32 ms = 0; ms < 3000; ms += frameMs) {
        net.AdvanceTime(frameMs);
        const Vec2 course = Query([] { return Vec2Normalize(AgGetVelocity(SERVER_PLAYER_AGENT)); });
        bends += Vec2Dot(course, std::exchange(lastCourse, course)) < 0.7f;
    }
    net.Window().KeyUp(FORWARD);
    EXPECT_GT(Query([] { return AgGetPosition2d(SERVER_PLAYER_AGENT).y; }), inTheWay.y + 100);
    EXPECT_LE(bends, 4u);
}

TEST_F(Walker, WhoRanIntoACornerStaysThereUntilHeTurns) {
    constexpr f32 cliff = WORLD_EDGE;
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, cliff - 100, cliff - 100, 0);
    AdvanceTime(1000);
    Stage& window = net.Window();
    window.Move(900, 500);
    window.Press(EvtButtonRight);
    window.KeyDown(FORWARD);
    EXPECT_TRUE(WaitUntil(IsRunning));
    EXPECT_TRUE(WaitUntil(IsStanding));
    AdvanceTime(800);
    EXPECT_LT(Vec2Length(Query([] { return AgGetPosition2d(SERVER_PLAYER_AGENT); }) - Vec2{cliff, cliff}), 5);
    for (u32 turn = 0; turn < 2; ++turn) {
        window.Move(900, 500);                  // by so much, while the button is down
        window.Run();
    }
    EXPECT_TRUE(WaitUntil([&] { return AgGetPosition2d(SERVER_PLAYER_AGENT).y < cliff - 150; }));
}

}  // namespace
