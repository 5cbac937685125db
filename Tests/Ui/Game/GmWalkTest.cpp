#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/CharProperty.h"
#include "Practice/FigureFiles.h"
#include "Practice/ServerCodes.h"
#include "Practice/World.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/Game/GmCamRig.h"

namespace {

enum : u32 { FORWARD = 'W', TURN_LEFT = 'A' };

bool IsRunning() { return AgGetVelocity(SERVER_OWN_AGENT) != Vec2(); }
bool IsStanding() { return !IsRunning(); }

class Walker : public InWorld {
protected:
    void SetUp() override {
        EntersWorld();
        Pass(1000);
    }
    void Flags(u32 flags) { Hears(MSG_STATE_AGENT, SERVER_OWN_AGENT, flags); }
    void Halt(bool on) { Hears(MSG_ACTS_ON, PROPERTY_HALT, SERVER_OWN_AGENT, 0, on); }
    void Stop() { Hears(MSG_AGENT_STOPS, SERVER_OWN_AGENT); }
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
             const Vec2 back = Ask([] {
                 return AgGetPosition2d(SERVER_OWN_AGENT) - Vec2Normalize(AgGetVelocity(SERVER_OWN_AGENT)) * 100;
             });
             Hears(MSG_AGENT_PLACE, SERVER_OWN_AGENT, back.x, back.y, 0);
             Stop();
         }, [] {}},
    };
    net.Window().KeyDown(FORWARD);
    for (const auto& [name, begins, ends] : cases) {
        EXPECT_TRUE(Until(IsRunning)) << "before he is " << name;
        Pass(200);
        begins();
        EXPECT_TRUE(Until(IsStanding)) << name;
        Pass(700);
        ends();
        Pass(700);
        EXPECT_TRUE(Ask(IsRunning)) << "after he was " << name;
    }
    net.Window().KeyUp(FORWARD);
    EXPECT_TRUE(Until(IsStanding));
    Pass(1000);                                     // the server may still answer an order from before
    EXPECT_TRUE(Until(IsStanding));
}

TEST_F(Walker, RunsByHimselfUntilHeDiesOrTravels) {
    const struct {
        const char* name;
        std::function<void()> happens;
    } cases[] = {
        {"killed", [&] { Flags(COMBAT_DEAD), Pass(3000), Flags(0); }},
        {"away", [&] { Travels(SERVER_TOWN); }},
    };
    for (const auto& [name, happens] : cases) {
        Presses('R');
        EXPECT_TRUE(Until(IsRunning)) << name;
        happens();
        Pass(1000);
        EXPECT_TRUE(Ask(IsStanding)) << name;
    }
}

TEST_F(Walker, AttacksWhomHeClicksOnWhileRunning) {
    net.Window().KeyDown(FORWARD);
    ASSERT_TRUE(Until(IsRunning));
    const Vec2 foe = MiddleOf("\"Meadow Wisp\"") + Vec2{0, 40};
    net.Forget();
    net.Window().KeyDown(EvtKeyControl);
    net.Window().Move(foe.x, foe.y);
    net.Window().Press();
    net.Window().Run();
    net.Window().Release();
    net.Window().KeyUp(EvtKeyControl);
    EXPECT_TRUE(HasSent("<  44"));
    EXPECT_TRUE(HasSent("<  40")) << "and calls him";
    Pass(500);
    const std::string log = net.Log();
    EXPECT_EQ(log.find("<  67", log.find("<  44")), std::string::npos) << log;
}

TEST_F(Walker, TwoQuickClicksOnTwoCharactersAreTwoClicks) {
    const Vec2 below = {0, 40}, foe = MiddleOf("\"Meadow Wisp\"") + below, warden = MiddleOf("\"Warden Ilse\"") + below;
    const auto clickAgain = [&] {
        net.Window().Move(warden.x, warden.y);
        net.Window().Press(EvtButtonLeft, true);
        net.Window().Run();
        net.Window().Release();
        Pass(300);
    };
    net.Do([] { PrSetFlag(PrFlagClickActs, false); });
    net.Window().Click(foe.x, foe.y);
    net.Forget();
    clickAgain();
    EXPECT_EQ(Ask(AgentViewGetSelection), SERVER_WARDEN);
    EXPECT_EQ(net.Log().find("<  63"), std::string::npos) << net.Log();
    clickAgain();
    EXPECT_TRUE(HasSent("<  63")) << net.Log();
}

TEST_F(Walker, TurnsAsFastBeforeHisFirstStep) {
    constexpr f32 aSecond = 120 * CAM_DEGREE;
    const auto looks = [&] { return Ask([] { return CamYaw(AgGetDirection(SERVER_OWN_AGENT)); }); };
    const f32 before = looks();
    net.Window().KeyDown(TURN_LEFT);
    Pass(1000);
    EXPECT_NEAR(CamWrap(looks() - before), aSecond, 0.5f);
    net.Window().KeyUp(TURN_LEFT);
}

TEST_F(Walker, StopsTurningWhenHeFalls) {
    const auto looks = [&] { return Ask([] { return AgGetDirection(SERVER_OWN_AGENT); }); };
    for (bool dies : {true, false}) {
        net.Forget();
        net.Window().KeyDown(TURN_LEFT);
        Pass(300);
        EXPECT_TRUE(HasSent(">  47")) << "others see him turn";
        dies ? Flags(COMBAT_DEAD) : Halt(true);
        const Vec2 fallen = looks();
        Pass(500);
        net.Window().KeyUp(TURN_LEFT);
        Pass(300);
        EXPECT_EQ(looks(), fallen) << dies;
        net.Forget();
        dies ? Flags(0) : Halt(false);
        EXPECT_TRUE(HasSent(">  47")) << "and that he has stopped";
        Pass(1000);
        EXPECT_LT(Vec2Length(looks() - fallen), 0.7f) << dies;
    }
}

TEST_F(Walker, StopsWithTheKeyThatHeHeldWhileHeWasRevived) {
    const auto stands = [&] {
        return Ask([] { return std::pair(AgGetPosition2d(SERVER_OWN_AGENT), AgGetDirection(SERVER_OWN_AGENT)); });
    };
    for (u32 key : {TURN_LEFT, FORWARD}) {
        for (u32 ms : {0, 100}) {
            Flags(COMBAT_DEAD);
            Pass(500);
            net.Window().KeyDown(key);
            Pass(200);
            Flags(0);
            Pass(ms);
            net.Window().KeyUp(key);
            Pass(1000);
            const auto before = stands();
            Pass(300);
            EXPECT_EQ(stands(), before) << key << ", " << ms;
        }
    }
}

TEST_F(Walker, GoesOnWhileOneOfTwoKeysForItIsHeld) {
    net.Window().KeyDown(FORWARD);
    net.Window().KeyDown(EvtKeyUp);
    EXPECT_TRUE(Until(IsRunning));
    net.Window().KeyUp(EvtKeyUp);
    Pass(200);
    EXPECT_TRUE(Ask(IsRunning));
    Travels(SERVER_TOWN);                       // through the portal
    EXPECT_TRUE(Until(IsRunning));
    net.Window().KeyUp(FORWARD);
    Pass(300);
    EXPECT_TRUE(Ask(IsStanding));
}

TEST_F(Walker, RunsAroundAStandingFoeInOneDetour) {
    constexpr u32 foe = 950, name = 100'901, frameMs = 16;
    constexpr Vec2 start = {0, -800}, inTheWay = {10, -400};
    AtGameServer([=](ServerLink& link) {
        ServerAddCharacter(link, {foe, name, FIGURE_VILLAGER_FILE, inTheWay, 0, SERVER_FOE_GROUP});
        link.visit.from = link.visit.to = {start.x, start.y};
        link.Send(MSG_AGENT_PLACE, SERVER_OWN_AGENT, start.x, start.y, 0);
    });
    Pass(1000);
    net.Window().KeyDown(FORWARD);
    ASSERT_TRUE(Until(IsRunning));
    u32 bends = 0;
    Vec2 lastCourse = {0, 1};
    for (u32 ms = 0; ms < 3000; ms += frameMs) {
        net.Pass(frameMs);
        const Vec2 course = Ask([] { return Vec2Normalize(AgGetVelocity(SERVER_OWN_AGENT)); });
        bends += Vec2Dot(course, std::exchange(lastCourse, course)) < 0.7f;
    }
    net.Window().KeyUp(FORWARD);
    EXPECT_GT(Ask([] { return AgGetPosition2d(SERVER_OWN_AGENT).y; }), inTheWay.y + 100);
    EXPECT_LE(bends, 4u);
}

TEST_F(Walker, WhoRanIntoACornerStaysThereUntilHeTurns) {
    constexpr f32 cliff = WORLD_EDGE;
    Hears(MSG_AGENT_PLACE, SERVER_OWN_AGENT, cliff - 100, cliff - 100, 0);
    Pass(1000);
    Stage& window = net.Window();
    window.Move(900, 500);
    window.Press(EvtButtonRight);
    window.KeyDown(FORWARD);
    EXPECT_TRUE(Until(IsRunning));
    EXPECT_TRUE(Until(IsStanding));
    Pass(800);
    EXPECT_LT(Vec2Length(Ask([] { return AgGetPosition2d(SERVER_OWN_AGENT); }) - Vec2{cliff, cliff}), 5);
    for (u32 turn = 0; turn < 2; ++turn) {
        window.Move(900, 500);                  // by so much, while the button is down
        window.Run();
    }
    EXPECT_TRUE(Until([&] { return AgGetPosition2d(SERVER_OWN_AGENT).y < cliff - 150; }));
}

}  // namespace
