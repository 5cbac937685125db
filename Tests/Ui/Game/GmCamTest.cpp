#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/World.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmCam.h"

namespace {

constexpr u32 MOUNTED = 2504;

class CameraTest : public testing::Test, protected Player {
protected:
    CameraView GetView() { return Query(GmCamGetView); }
    f32 GetDistance() { return Vec3Length(GetView().target - GetView().eye); }
    f32 GetSteepness() { return (GetView().target.z - GetView().eye.z) / GetDistance(); }
    f32 GetYaw() {
        const Vec3 direction = GetView().target - GetView().eye;
        return std::atan2(direction.y, direction.x);
    }
};

TEST_F(CameraTest, RestoresAngleAfterRevival) {
    EnterWorld();
    AdvanceTime(1000);
    const f32 before = GetSteepness();
    Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, COMBAT_DEAD);
    AdvanceTime(9000);
    EXPECT_GT(GetSteepness(), before + 0.1f);
    Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, 0);
    AdvanceTime(9000);
    EXPECT_NEAR(GetSteepness(), before, 0.02f);
}

TEST_F(CameraTest, StopsAtWallsWhenLookingBehind) {
    EnterWorld();
    const f32 distanceInTheOpen = GetDistance();
    Receive(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, WORLD_HUTS[1].x, WORLD_HUTS[1].y - 200, 0);
    net.Do([] { GmCamSetLookBehind(true); });
    AdvanceTime(2000);
    EXPECT_LT(GetDistance(), distanceInTheOpen / 2);
}

TEST_F(CameraTest, StaysAboveWaterWhileCharacterWades) {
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
    EXPECT_LT(GetView().eye.z, LANDING_WATER - 15) << "up is negative";
    SaveScreenshot("CameraAtLake");
}

TEST_F(CameraTest, KeepsFreeLookDirectionWhenCharacterStops) {
    EnterWorld();
    net.Do([] {
        GmCamSetFreeLook(true);
        GmCamDrag({500, 0}, false);
    });
    AdvanceTime(1000);
    const f32 freeLookYaw = GetYaw();
    net.Window().KeyDown('W');
    AdvanceTime(1000);
    net.Window().KeyUp('W');
    AdvanceTime(1000);
    EXPECT_NEAR(GetYaw(), freeLookYaw, 0.02f);
}

TEST_F(CameraTest, StaysBehindMountWhenAnotherAgentDismounts) {
    constexpr u32 effectId = 77;
    constexpr f32 ridingHeight = WORLD_GROUND - 150;
    EnterWorld();
    net.Do([] { GmCamZoom(20); });                  // into first person
    AdvanceTime(1500);
    for (u32 agent : {SERVER_PLAYER_AGENT, SERVER_WARDEN})
        Receive(MSG_TIMED_BUFF_ADDED, agent, MOUNTED, 0, effectId, 600.0f);
    AdvanceTime(300);
    net.Do([] { GmCamZoom(-20); });
    AdvanceTime(300);
    Receive(MSG_BUFF_REMOVED, SERVER_WARDEN, effectId);
    AdvanceTime(3000);
    EXPECT_LT(GetView().target.z, ridingHeight) << "up is negative";
    SaveScreenshot("CameraMounted");
    Receive(MSG_BUFF_REMOVED, SERVER_PLAYER_AGENT, effectId);
    AdvanceTime(3000);
    AdvanceTime(3000);
    EXPECT_GT(GetView().target.z, ridingHeight);
}

TEST_F(CameraTest, KeepsMountedViewAfterTravelAndRestoresDistanceAfterRide) {
    constexpr u32 effectId = 77;
    EnterWorld();
    const f32 before = GetDistance();
    net.Do([] { GmCamZoom(2); });
    AdvanceTime(1500);
    const f32 distanceOnFoot = GetDistance();
    EXPECT_LT(distanceOnFoot, before - 100);
    Receive(MSG_TIMED_BUFF_ADDED, SERVER_PLAYER_AGENT, MOUNTED, 0, effectId, 600.0f);
    AdvanceTime(3000);
    const Vec3 ridingTarget = GetView().target;
    EXPECT_GT(GetDistance(), distanceOnFoot + 100);
    net.Do([] {                                     // as when the next map's view is created
        GmCamReset();
        GmCamSetFocusAgent(SERVER_PLAYER_AGENT);
    });
    AdvanceTime(3000);
    EXPECT_NEAR(GetView().target.z, ridingTarget.z, 5);
    Receive(MSG_BUFF_REMOVED, SERVER_PLAYER_AGENT, effectId);
    AdvanceTime(3000);
    EXPECT_NEAR(GetDistance(), distanceOnFoot, 25);
}

TEST_F(CameraTest, FollowsCharacterThatIsRemovedAndAddedAgain) {
    constexpr f32 elsewhere = 300;
    EnterWorld();
    RunOnServer([](ServerLink& link) {
        link.Send(MSG_AGENT_REMOVED, SERVER_PLAYER_AGENT);
        ServerAddAgent(link, SERVER_PLAYER_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + SERVER_PLAYER, {elsewhere, 0},
                       SERVER_PLAYER_GROUP);
    });
    AdvanceTime(1000);
    EXPECT_NEAR(GetView().target.x, elsewhere, 1);
}

TEST_F(CameraTest, ShowsDeathEffectOnlyWhileFollowedAgentIsDead) {
    constexpr u32 marker = 5, OWN = SERVER_PLAYER_AGENT, OTHER = SERVER_WARDEN;
    net.Do(PostProcManagerInit);                    // usually depends on an option
    EnterWorld();
    Receive(MSG_MARKER, marker, 100.0f, 100.0f, 0, 0, 0, 0, u"");
    Receive(MSG_AGENT_POSITION, OTHER, 0.0f, -60.0f, 0);    // where the camera shows much the same
    const auto follow = [&](u32 agent) { Receive(MSG_OBSERVED_AGENT, agent, 0); };
    const auto kill = [&](u32 agent) {
        Receive(MSG_AGENT_STATE_AFTER_ACTIONS, agent, COMBAT_DEAD);
        AdvanceTime(2000);
    };
    const auto respawn = [&](u32 state) {
        Receive(MSG_AGENT_REMOVED, OWN);
        Receive(MSG_AGENT_STATE_AFTER_ACTIONS, OWN, state);
        RunOnServer([](ServerLink& link) {
            ServerAddAgent(link, SERVER_PLAYER_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + SERVER_PLAYER, {},
                           SERVER_PLAYER_GROUP);
        });
    };
    const struct {
        const char* name;
        std::function<void()> act;
        bool isDead;
    } cases[] = {
        {"revived by respawning", [&] { kill(OWN), respawn(0); }, false},
        {"dies and is revived while effects are off",
         [&] { net.Do(PostProcManagerShutdown), kill(OWN), respawn(0), net.Do(PostProcManagerInit); }, false},
        {"respawned dead", [&] { respawn(COMBAT_DEAD); }, true},
        {"follows an agent that dies", [&] { follow(OTHER), kill(OTHER); }, true},
        {"follows the player again after that", [&] { follow(OTHER), kill(OTHER), follow(OWN); }, false},
        {"follows an agent that died before", [&] { kill(OTHER), follow(OTHER); }, true},
        {"is dead and follows a living agent", [&] { kill(OWN), follow(OTHER); }, false},
        {"is dead and follows the player again", [&] { kill(OWN), follow(OTHER), follow(OWN); }, true},
        {"is dead and looks at a marker", [&] { kill(OWN), Receive(MSG_OBSERVED_MARKER, marker, 0); }, false},
    };
    const auto measureSaturation = [&] {            // of the meadow around the character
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
    const f32 saturationAlive = measureSaturation();
    for (const auto& [name, act, isDead] : cases) {
        act();
        AdvanceTime(4000);
        EXPECT_EQ(Query([] { return GmCamGetRequest(GM_CAM_DEAD); }), isDead) << name;
        EXPECT_EQ(measureSaturation() < saturationAlive * 0.7f, isDead) << name;
        for (u32 agent : {OWN, OTHER})
            Receive(MSG_AGENT_STATE_AFTER_ACTIONS, agent, 0);
        follow(OWN);
        AdvanceTime(2000);
    }
}

}  // namespace
