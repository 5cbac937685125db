#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Practice/ServerCodes.h"
#include "Practice/World.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/Game/GmCam.h"

namespace {

constexpr u32 MOUNTED = 2504;

class Camera : public InWorld {
protected:
    CameraView View() { return Ask(GmCamGetView); }
    f32 Distance() { return Vec3Length(View().target - View().eye); }
    f32 Steepness() { return (View().target.z - View().eye.z) / Distance(); }
    f32 Yaw() {
        const Vec3 way = View().target - View().eye;
        return std::atan2(way.y, way.x);
    }
};

TEST_F(Camera, LooksAsBeforeWhenTheFallenIsRaised) {
    EntersWorld();
    Pass(1000);
    const f32 before = Steepness();
    Hears(MSG_STATE_AGENT, SERVER_OWN_AGENT, COMBAT_DEAD);
    Pass(9000);
    EXPECT_GT(Steepness(), before + 0.1f);
    Hears(MSG_STATE_AGENT, SERVER_OWN_AGENT, 0);
    Pass(9000);
    EXPECT_NEAR(Steepness(), before, 0.02f);
}

TEST_F(Camera, StopsAtWallsAlsoWhenItLooksBehind) {
    EntersWorld();
    const f32 inTheOpen = Distance();
    Hears(MSG_AGENT_PLACE, SERVER_OWN_AGENT, WORLD_HUTS[1].x, WORLD_HUTS[1].y - 200, 0);
    net.Do([] { GmCamSetLookBehind(true); });
    Pass(2000);
    EXPECT_LT(Distance(), inTheOpen / 2);
}

TEST_F(Camera, StaysOverTheLakeThatHeWadesThrough) {
    EntersWorld(SERVER_LANDING);
    Vec2 shallows = LANDING_BRIDGE + Vec2{0, 300};
    net.Do([&] {
        while (MapGetTerrainAltitude(shallows) < LANDING_WATER + 25)
            shallows.x -= 10;
    });
    Hears(MSG_AGENT_PLACE, SERVER_OWN_AGENT, shallows.x, shallows.y, 0);
    Pass(1000);
    net.Do([] { GmCamDrag({1125, 410}, false); });      // to the east, and up
    Pass(2000);
    EXPECT_LT(View().eye.z, LANDING_WATER - 15) << "up is negative";
    Picture("CameraAtLake");
}

TEST_F(Camera, KeepsItsFreeLookWhenHeStops) {
    EntersWorld();
    net.Do([] {
        GmCamSetFreeLook(true);
        GmCamDrag({500, 0}, false);
    });
    Pass(1000);
    const f32 aside = Yaw();
    net.Window().KeyDown('W');
    Pass(1000);
    net.Window().KeyUp('W');
    Pass(1000);
    EXPECT_NEAR(Yaw(), aside, 0.02f);
}

TEST_F(Camera, StaysBehindTheMountWhenAnotherAgentsEffectOfThatNumberEnds) {
    constexpr u32 effectBegins = 66, effectEnds = 68, number = 77;
    constexpr f32 riding = WORLD_GROUND - 150;
    EntersWorld();
    net.Do([] { GmCamZoom(20); });              // into first person
    Pass(1500);
    for (u32 agent : {SERVER_OWN_AGENT, SERVER_WARDEN})
        Hears(effectBegins, agent, MOUNTED, 0, number, 600.0f);
    Pass(300);
    net.Do([] { GmCamZoom(-20); });
    Pass(300);
    Hears(effectEnds, SERVER_WARDEN, number);
    Pass(3000);
    EXPECT_LT(View().target.z, riding) << "up is negative";
    Picture("CameraMounted");
    Hears(effectEnds, SERVER_OWN_AGENT, number);
    Pass(3000);
    Pass(3000);
    EXPECT_GT(View().target.z, riding);
}

TEST_F(Camera, LooksFromTheMountOnTheNextMapAndFromBeforeAfterTheRide) {
    constexpr u32 effectBegins = 66, effectEnds = 68, number = 77;
    EntersWorld();
    const f32 before = Distance();
    net.Do([] { GmCamZoom(2); });
    Pass(1500);
    const f32 near = Distance();
    EXPECT_LT(near, before - 100);
    Hears(effectBegins, SERVER_OWN_AGENT, MOUNTED, 0, number, 600.0f);
    Pass(3000);
    const Vec3 riding = View().target;
    EXPECT_GT(Distance(), near + 100);
    net.Do([] {                                 // a new view finds it there
        GmCamReset();
        GmCamSetFocusAgent(SERVER_OWN_AGENT);
    });
    Pass(3000);
    EXPECT_NEAR(View().target.z, riding.z, 5);
    Hears(effectEnds, SERVER_OWN_AGENT, number);
    Pass(3000);
    EXPECT_NEAR(Distance(), near, 25);
    net.Do([] { GmCamZoom(-2); });
}

TEST_F(Camera, FindsHimAgainWhenHeIsTakenAwayAndPutBack) {
    constexpr f32 elsewhere = 300;
    EntersWorld();
    AtGameServer([](ServerLink& link) {
        link.Send(MSG_AGENT_GOES, SERVER_OWN_AGENT);
        ServerAddAgent(link, SERVER_OWN_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + SERVER_PLAYER, {elsewhere, 0},
                       SERVER_OWN_GROUP);
    });
    Pass(1000);
    EXPECT_NEAR(View().target.x, elsewhere, 1);
}

TEST_F(Camera, ShowsDeathWhileTheOneWhoIsFollowedIsDead) {
    constexpr u32 eyesOf = 173, lookAtMarker = 174, marker = 5, OWN = SERVER_OWN_AGENT, OTHER = SERVER_WARDEN;
    net.Do(PostProcManagerInit);                // an option
    EntersWorld();
    Hears(MSG_MARKER, marker, 100.0f, 100.0f, 0, 0, 0, 0, u"");
    Hears(MSG_AGENT_PLACE, OTHER, 0.0f, -60.0f, 0);     // where the camera sees much the same
    const auto sees = [&](u32 agent) { Hears(eyesOf, agent, 0); };
    const auto falls = [&](u32 agent) {
        Hears(MSG_FIGHT_STATE, agent, COMBAT_DEAD);
        Pass(2000);
    };
    const auto isSetDownAnew = [&](u32 state) {
        Hears(MSG_AGENT_GOES, OWN);
        Hears(MSG_FIGHT_STATE, OWN, state);
        AtGameServer([](ServerLink& link) {
            ServerAddAgent(link, SERVER_OWN_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + SERVER_PLAYER, {},
                           SERVER_OWN_GROUP);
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
        {"is dead and sees a place", [&] { falls(OWN), Hears(lookAtMarker, marker, 0); }, false},
    };
    const auto vividness = [&] {                // of the meadow around him
        f32 colors = 0, light = 0;
        const std::vector<u32> pixels = StageSnapshot(net.Window(), "CameraDeath");
        for (size_t i = pixels.size() / 2; i < pixels.size() * 3 / 4; i += 7) {
            const s32 green = pixels[i] >> 8 & 0xFF, blue = pixels[i] & 0xFF;
            colors += f32(std::abs(green - blue));
            light += f32(green);
        }
        return colors / light;
    };
    Pass(2000);
    const f32 alive = vividness();
    for (const auto& [name, happens, isDead] : cases) {
        happens();
        Pass(4000);
        EXPECT_EQ(Ask([] { return GmCamGetRequest(GM_CAM_DEAD); }), isDead) << name;
        EXPECT_EQ(vividness() < alive * 0.7f, isDead) << name;
        for (u32 agent : {OWN, OTHER})
            Hears(MSG_FIGHT_STATE, agent, 0);
        sees(OWN);
        Pass(2000);
    }
}

}  // namespace
