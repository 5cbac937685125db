#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Practice/ServerCodes.h"
#include "Practice/World.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/Game/GmCam.h"

namespace {

constexpr u32 MOUNTED = 2504;

class Camera : public WorldTest {
protected:
    CameraView View() { return Query(GmCamGetView); }
    f32 Distance() { return Vec3Length(View().target - View().eye); }
    f32 Steepness() { return (View().target.z - View().eye.z) / Distance(); }
    f32 Yaw() {
        const Vec3 way = View().target - View().eye;
        return std::atan2(way.y, way.x);
    }
};

TEST_F(Camera, LooksAsBeforeWhenTheFallenIsRaised) {
    EnterWorld();
    AdvanceTime(1000);
    const f32 before = Steepness();
    Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, COMBAT_DEAD);
    AdvanceTime(9000);
    EXPECT_GT(Steepness(), before + 0.1f);
    Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, 0);
    AdvanceTime(9000);
    EXPECT_NEAR(Steepness(), before, 0.02f);
}

TEST_F(Camera, StopsAtWallsAlsoWhenItLooksBehind) {
    EnterWorld();
    const f32 inTheOpen = Distance();
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, WORLD_HUTS[1].x, WORLD_HUTS[1].y - 200, 0);
    net.Do([] { GmCamSetLookBehind(true); });
    AdvanceTime(2000);
    EXPECT_LT(Distance(), inTheOpen / 2);
}

TEST_F(Camera, StaysOverTheLakeThatHeWadesThrough) {
    EnterWorld(SERVER_LANDING);
    Vec2 shallows = LANDING_BRIDGE + Vec2{0, 300};
    net.Do([&] {
        while (MapGetTerrainAltitude(shallows) < LANDING_WATER + 25)
            shallows.x -= 10;
    });
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, shallows.x, shallows.y, 0);
    AdvanceTime(1000);
    net.Do([] { GmCamDrag({1125, 410}, false); });      // to the east, and up
    AdvanceTime(2000);
    EXPECT_LT(View().eye.z, LANDING_WATER - 15) << "up is negative";
    SaveScreenshot("CameraAtLake");
}

TEST_F(Camera, KeepsItsFreeLookWhenHeStops) {
    EnterWorld();
    net.Do([] {
        GmCamSetFreeLook(true);
        GmCamDrag({500, 0}, false);
    });
    AdvanceTime(1000);
    const f32 aside = Yaw();
    net.Window().KeyDown('W');
    AdvanceTime(1000);
    net.Window().KeyUp('W');
    AdvanceTime(1000);
    EXPECT_NEAR(Yaw(), aside, 0.02f);
}

TEST_F(Camera, StaysBehindTheMountWhenAnotherAgentsEffectOfThatNumberEnds) {
    constexpr u32 effectBegins = 66, effectEnds = 68, number = 77;
    constexpr f32 riding = WORLD_GROUND - 150;
    EnterWorld();
    net.Do([] { GmCamZoom(20); });              // into first person
    AdvanceTime(1500);
    for (u32 agent : {SERVER_PLAYER_AGENT, SERVER_WARDEN})
        Receive(effectBegins, agent, MOUNTED, 0, number, 600.0f);
    AdvanceTime(300);
    net.Do([] { GmCamZoom(-20); });
    AdvanceTime(300);
    Receive(effectEnds, SERVER_WARDEN, number);
    AdvanceTime(3000);
    EXPECT_LT(View().target.z, riding) << "up is negative";
    SaveScreenshot("CameraMounted");
    Receive(effectEnds, SERVER_PLAYER_AGENT, number);
    AdvanceTime(3000);
    AdvanceTime(3000);
    EXPECT_GT(View().target.z, riding);
}

TEST_F(Camera, LooksFromTheMountOnTheNextMapAndFromBeforeAfterTheRide) {
    constexpr u32 effectBegins = 66, effectEnds = 68, number = 77;
    EnterWorld();
    const f32 before = Distance();
    net.Do([] { GmCamZoom(2); });
    AdvanceTime(1500);
    const f32 near = Distance();
    EXPECT_LT(near, before - 100);
    Receive(effectBegins, SERVER_PLAYER_AGENT, MOUNTED, 0, number, 600.0f);
    AdvanceTime(3000);
    const Vec3 riding = View().target;
    EXPECT_GT(Distance(), near + 100);
    net.Do([] {                                 // a new view finds it there
        GmCamReset();
        GmCamSetFocusAgent(SERVER_PLAYER_AGENT);
    });
    AdvanceTime(3000);
    EXPECT_NEAR(View().target.z, riding.z, 5);
    Receive(effectEnds, SERVER_PLAYER_AGENT, number);
    AdvanceTime(3000);
    EXPECT_NEAR(Distance(), near, 25);
    net.Do([] { GmCamZoom(-2); });
}

TEST_F(Camera, FindsHimAgainWhenHeIsTakenAwayAndPutBack) {
    constexpr f32 elsewhere = 300;
    EnterWorld();
    RunOnServer([](ServerLink& link) {
        link.Send(MSG_AGENT_REMOVED, SERVER_PLAYER_AGENT);
        ServerAddAgent(link, SERVER_PLAYER_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + SERVER_PLAYER, {elsewhere, 0},
                       SERVER_PLAYER_GROUP);
    });
    AdvanceTime(1000);
    EXPECT_NEAR(View().target.x, elsewhere, 1);
}

TEST_F(Camera, ShowsDeathWhileTheOneWhoIsFollowedIsDead) {
    constexpr u32 eyesOf = 173, lookAtMarker = 174, marker = 5, OWN = SERVER_PLAYER_AGENT, OTHER = SERVER_WARDEN;
    net.Do(PostProcManagerInit);                // an option
    EnterWorld();
    Receive(MSG_MARKER, marker, 100.0f, 100.0f, 0, 0, 0, 0, u"");
    Receive(MSG_AGENT_POSITION, OTHER, 0.0f, -60.0f, 0); // where the camera sees much the same
    const auto sees = [&](u32 agent) { Receive(eyesOf, agent, 0); };
    const auto falls = [&](u32 agent) {
        Receive(MSG_COMBAT_STATE, agent, COMBAT_DEAD);
        AdvanceTime(2000);
    };
    const auto isSetDownAnew = [&](u32 state) {
        Receive(MSG_AGENT_REMOVED, OWN);
        Receive(MSG_COMBAT_STATE, OWN, state);
        RunOnServer([](ServerLink& link) {
            ServerAddAgent(link, SERVER_PLAYER_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + SERVER_PLAYER, {},
                           SERVER_PLAYER_GROUP);
        });
    };
    const struct {
        const char* name;
        std::function<void()> happens;
        bool isDead;
    } cases[] = {
        {"raised by being set down anew", [&] { falls(OWN), isSetDownAnew(0); }, false},
        {"set down dead", [&] { isSetDownAnew(COMBAT_DEAD); }, true},
        {"sees how another one dies", [&] { sees(OTHER), falls(OTHER); }, true},
        {"and sees himself again", [&] { sees(OTHER), falls(OTHER), sees(OWN); }, false},
        {"sees one who has died before", [&] { falls(OTHER), sees(OTHER); }, true},
        {"is dead and sees one who lives", [&] { falls(OWN), sees(OTHER); }, false},
        {"is dead and sees himself again", [&] { falls(OWN), sees(OTHER), sees(OWN); }, true},
        {"is dead and sees a place", [&] { falls(OWN), Receive(lookAtMarker, marker, 0); }, false},
    };
    const auto vividness = [&] {                // of the meadow around him
        f32 colors = 0, light = 0;
        const std::vector<u32> pixels = StageSaveNextFrame(net.Window(), "CameraDeath");
        for (size_t i = pixels.size() / 2; i < pixels.size() * 3 / 4; i += 7) {
            const s32 green = pixels[i] >> 8 & 0xFF, blue = pixels[i] & 0xFF;
            colors += f32(std::abs(green - blue));
            light += f32(green);
        }
        return colors / light;
    };
    AdvanceTime(2000);
    const f32 alive = vividness();
    for (const auto& [name, happens, isDead] : cases) {
        happens();
        AdvanceTime(4000);
        EXPECT_EQ(Query([] { return GmCamGetRequest(GM_CAM_DEAD); }), isDead) << name;
        EXPECT_EQ(vividness() < alive * 0.7f, isDead) << name;
        for (u32 agent : {OWN, OTHER})
            Receive(MSG_COMBAT_STATE, agent, 0);
        sees(OWN);
        AdvanceTime(2000);
    }
}

}  // namespace
