#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/CharProperty.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/World.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmCamRig.h"

namespace {

enum : u32 { FORWARD = 'W', TURN_LEFT = 'A' };

bool IsRunning() { return AgGetVelocity(SERVER_PLAYER_AGENT) != Vec2(); }
bool IsStanding() { return !IsRunning(); }

class WalkTest : public testing::Test, protected Player {
protected:
    void SetUp() override {
        EnterWorld();
        AdvanceTime(1000);
    }
    void SetState(u32 state) { Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, state); }
    void SetHalted(bool isHalted) {
        Receive(MSG_PROPERTY_WITH_TARGET, PROPERTY_HALT, SERVER_PLAYER_AGENT, 0, isHalted);
    }
    void ReceiveStop() { Receive(MSG_AGENT_STOPPED, SERVER_PLAYER_AGENT); }
};

TEST_F(WalkTest, KeepsRunningAfterInterruptionWhileKeyIsHeld) {
    const struct {
        const char* name;
        std::function<void()> interrupt, resume;
    } cases[] = {
        {"knocked down", [&] { SetState(COMBAT_IMMOBILE); }, [&] { SetState(0); }},
        {"halted", [&] { SetHalted(true), ReceiveStop(); }, [&] { SetHalted(false); }},
        {"dead", [&] { SetState(COMBAT_DEAD); }, [&] { SetState(0); }},
        {"stopped", [&] { ReceiveStop(); }, [] {}},
        {"moved back", [&] {
             const Vec2 back = Query([] {
                 return AgGetPosition2d(SERVER_PLAYER_AGENT) - Vec2Normalize(AgGetVelocity(SERVER_PLAYER_AGENT)) * 100;
             });
             Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, back.x, back.y, 0);
             ReceiveStop();
         }, [] {}},
    };
    net.Window().KeyDown(FORWARD);
    for (const auto& [name, interrupt, resume] : cases) {
        EXPECT_TRUE(WaitUntil(IsRunning)) << "before being " << name;
        AdvanceTime(200);
        interrupt();
        EXPECT_TRUE(WaitUntil(IsStanding)) << name;
        AdvanceTime(700);
        resume();
        AdvanceTime(700);
        EXPECT_TRUE(Query(IsRunning)) << "after being " << name;
    }
    net.Window().KeyUp(FORWARD);
    EXPECT_TRUE(WaitUntil(IsStanding));
    AdvanceTime(1000);                              // the server may still answer an earlier command
    EXPECT_TRUE(WaitUntil(IsStanding));
}

TEST_F(WalkTest, AutoRunDoesNotContinueAfterInterruption) {
    const struct {
        const char* name;
        std::function<void()> act;
    } cases[] = {
        {"cancelled, before the next key", [&] { PressKey(EvtKeyEscape), PressKey(TURN_LEFT); }},
        {"killed", [&] { SetState(COMBAT_DEAD), AdvanceTime(3000), SetState(0); }},
        {"travelled", [&] { TravelTo(SERVER_TOWN); }},
    };
    for (const auto& [name, act] : cases) {
        PressKey('R');
        EXPECT_TRUE(WaitUntil(IsRunning)) << name;
        act();
        AdvanceTime(1000);
        EXPECT_TRUE(Query(IsStanding)) << name;
    }
}

TEST_F(WalkTest, ClickingFoeWhileRunningAttacksIt) {
    net.Window().KeyDown(FORWARD);
    ASSERT_TRUE(WaitUntil(IsRunning));
    const Vec2 foe = FindText("\"Meadow Wisp\"") + Vec2{0, 40};
    net.ClearLog();
    net.Window().KeyDown(EvtKeyControl);
    net.Window().Move(foe.x, foe.y);
    net.Window().Press();
    net.Window().Run();
    net.Window().Release();
    net.Window().KeyUp(EvtKeyControl);
    EXPECT_TRUE(WaitUntilSent(REQUEST_ATTACK));
    EXPECT_TRUE(WaitUntilSent(REQUEST_ANNOUNCE_AGENT)) << "Ctrl also calls the target";
    AdvanceTime(500);
    const std::string log = net.Log();
    const size_t attack = log.find(StrFormat("game < %3u", u32(REQUEST_ATTACK)));
    EXPECT_EQ(log.find(StrFormat("game < %3u", u32(REQUEST_WALK_DIRECTION)), attack), std::string::npos) << log;
}

TEST_F(WalkTest, QuickClicksOnDifferentCharactersAreNotADoubleClick) {
    const Vec2 below = {0, 40}, foe = FindText("\"Meadow Wisp\"") + below,
               warden = FindText("\"Warden Ilse\"") + below;
    const auto clickWardenAgain = [&] {
        net.Window().Move(warden.x, warden.y);
        net.Window().Press(EvtButtonLeft, true);
        net.Window().Run();
        net.Window().Release();
        AdvanceTime(300);
    };
    net.Do([] { PrSetFlag(PrFlagClickActs, false); });
    net.Window().Click(foe.x, foe.y);
    net.ClearLog();
    clickWardenAgain();
    EXPECT_EQ(Query(AgentViewGetSelection), SERVER_WARDEN);
    EXPECT_EQ(CountSent(REQUEST_TALK), 0u) << net.Log();
    clickWardenAgain();
    EXPECT_TRUE(WaitUntilSent(REQUEST_TALK)) << net.Log();
}

TEST_F(WalkTest, TurnsAtFullSpeedBeforeFirstStep) {
    constexpr f32 turnPerSecond = 120 * CAM_DEGREE;
    const auto getYaw = [&] { return Query([] { return CamYaw(AgGetDirection(SERVER_PLAYER_AGENT)); }); };
    const f32 before = getYaw();
    net.Window().KeyDown(TURN_LEFT);
    AdvanceTime(1000);
    EXPECT_NEAR(CamWrap(getYaw() - before), turnPerSecond, 0.5f);
    net.Window().KeyUp(TURN_LEFT);
}

TEST_F(WalkTest, StopsTurningWhenKilledOrHalted) {
    const auto getDirection = [&] { return Query([] { return AgGetDirection(SERVER_PLAYER_AGENT); }); };
    const std::string turnMessage = StrFormat("game > %3u", u32(MSG_AGENT_TURN));
    for (bool isKilled : {true, false}) {
        net.ClearLog();
        net.Window().KeyDown(TURN_LEFT);
        AdvanceTime(300);
        EXPECT_TRUE(WaitForLog(turnMessage)) << "others see the character turn";
        isKilled ? SetState(COMBAT_DEAD) : SetHalted(true);
        const Vec2 directionWhenStopped = getDirection();
        AdvanceTime(500);
        net.Window().KeyUp(TURN_LEFT);
        AdvanceTime(300);
        EXPECT_EQ(getDirection(), directionWhenStopped) << isKilled;
        net.ClearLog();
        isKilled ? SetState(0) : SetHalted(false);
        EXPECT_TRUE(WaitForLog(turnMessage)) << "others see that the character has stopped";
        AdvanceTime(1000);
        EXPECT_LT(Vec2Length(getDirection() - directionWhenStopped), 0.7f) << isKilled;
    }
}

TEST_F(WalkTest, ReleasingKeyHeldDuringRevivalStopsCharacter) {
    const auto getPose = [&] {
        return Query(
            [] { return std::pair(AgGetPosition2d(SERVER_PLAYER_AGENT), AgGetDirection(SERVER_PLAYER_AGENT)); });
    };
    for (u32 key : {TURN_LEFT, FORWARD}) {
        for (u32 ms : {0, 100}) {
            SetState(COMBAT_DEAD);
            AdvanceTime(500);
            net.Window().KeyDown(key);
            AdvanceTime(200);
            SetState(0);
            AdvanceTime(ms);
            net.Window().KeyUp(key);
            AdvanceTime(1000);
            const auto before = getPose();
            AdvanceTime(300);
            EXPECT_EQ(getPose(), before) << key << ", " << ms;
        }
    }
}

TEST_F(WalkTest, KeepsRunningWhileOneOfTwoForwardKeysIsHeld) {
    net.Window().KeyDown(FORWARD);
    net.Window().KeyDown(EvtKeyUp);
    EXPECT_TRUE(WaitUntil(IsRunning));
    net.Window().KeyUp(EvtKeyUp);
    AdvanceTime(200);
    EXPECT_TRUE(Query(IsRunning));
    TravelTo(SERVER_TOWN);                          // through the portal
    EXPECT_TRUE(WaitUntil(IsRunning));
    net.Window().KeyUp(FORWARD);
    AdvanceTime(300);
    EXPECT_TRUE(Query(IsStanding));
}

TEST_F(WalkTest, WalksAroundStandingFoeWithoutZigzags) {
    constexpr u32 foe = 950, name = 100'901, frameMs = 16;
    constexpr Vec2 start = {0, -800}, foePosition = {10, -400};
    RunOnServer([=](ServerLink& link) {
        ServerAddCharacter(link, {foe, name, CHARACTER_VILLAGER_FILE, foePosition, 0, SERVER_FOE_GROUP});
        link.visit.from = link.visit.to = {start.x, start.y};
        link.Send(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, start.x, start.y, 0);
    });
    AdvanceTime(1000);
    net.Window().KeyDown(FORWARD);
    ASSERT_TRUE(WaitUntil(IsRunning));
    u32 turnCount = 0;
    Vec2 previousCourse = {0, 1};
    for (u32 ms = 0; ms < 3000; ms += frameMs) {
        net.AdvanceTime(frameMs);
        const Vec2 course = Query([] { return Vec2Normalize(AgGetVelocity(SERVER_PLAYER_AGENT)); });
        turnCount += Vec2Dot(course, previousCourse) < 0.7f;
        previousCourse = course;
    }
    net.Window().KeyUp(FORWARD);
    EXPECT_GT(Query([] { return AgGetPosition2d(SERVER_PLAYER_AGENT).y; }), foePosition.y + 100);
    EXPECT_LE(turnCount, 4u);
}

TEST_F(WalkTest, StaysInCornerUntilCharacterTurns) {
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
        window.Move(900, 500);                      // turns the character further each time while the button is down
        window.Run();
    }
    EXPECT_TRUE(WaitUntil([&] { return AgGetPosition2d(SERVER_PLAYER_AGENT).y < cliff - 150; }));
}

}  // namespace
