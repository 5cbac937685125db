#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgContext.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Seed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr u32 START = 1000;
std::string s_notices;

AgRecord CreateRecord(u32 agent, u32 kindValue) {
    return {[](const AgNotification& notice) {
                static const char* const names[] = {"created", "removed", "event",        "group",
                                                    "stopped", "arrived", "turn stopped", "turned"};
                s_notices += StrFormat("%u %s %u; ", notice.agent, names[notice.type], notice.value);
            },
            reinterpret_cast<void*>(uintptr_t(agent * 100 + kindValue))};
}

struct AgentOptions {
    u32 kind = AG_ITEM, flags = AG_COLLIDES;
    f32 speed = 100, radius = 10;
    u32 group = 0;
    f32 groupRadius = 5;
    u32 turnEnd = 0;
    Vec2 facing = {0, 1};
    // For agents that are walking already
    u32 walkEnd = 0, baseTime = START;
    Vec2 velocity, destination;
};

class AgentTest : public testing::Test {
protected:
    AgentTest() {
        AgRegisterKind(AG_GADGET, CreateRecord);
        AgRegisterKind(AG_ITEM, CreateRecord);
        AgSetMapBounds({0, 0, 8192, 8192});
        server.Send(MSG_TIME, START);
        s_notices.clear();
    }

    void AddAgent(u32 id, f32 x, f32 y, const AgentOptions& options = {}) {
        constexpr u32 kindValue = 7, plane = 0, facingMode = AG_FACING_FORWARD, detourCount = 0, followedAgent = 0;
        constexpr f32 speedFactor = 1;
        const Vec2 destination = options.walkEnd ? options.destination : Vec2{x, y};
        server.Send(MSG_AGENT, id, kindValue, options.kind, options.flags, x, y, plane, options.facing.x,
                    options.facing.y, facingMode, options.speed, speedFactor, options.radius, options.group,
                    options.groupRadius, options.walkEnd, options.turnEnd, options.baseTime, detourCount,
                    options.velocity.x, options.velocity.y, destination.x, destination.y, plane, followedAgent,
                    destination.x, destination.y, plane);
    }
    void SendWalk(u32 id, f32 x, f32 y, u32 followedAgent = 0) {
        server.Send(MSG_AGENT_FOLLOW, id, x, y, 0u, 0xFFFFu, followedAgent);
    }
    void AdvanceTime(u32 ms) {                  // of the server and the client
        for (constexpr u32 step = 50; ms; ms -= std::min(ms, step)) {
            server.Send(MSG_TICK, std::min(ms, step));
            AgTick(s32(std::min(ms, step)));
        }
    }
    std::string TakeNotices() { return std::exchange(s_notices, {}); }

    TestGameServer server;
};

// Counts how often agents start to walk, and how often they turn suddenly.
class MotionCounter {
public:
    void Update(u32 agent, Vec2 facing, bool isWalking) {
        constexpr f32 suddenTurnCosine = 0.88f;         // half a radian
        Motion& motion = m_motions[agent];
        starts += isWalking && !motion.isWalking;
        suddenTurns += Vec2Dot(motion.facing, facing) < suddenTurnCosine;
        motion = {facing, isWalking};
    }

    u32 starts = 0, suddenTurns = 0;

private:
    struct Motion {
        Vec2 facing;
        bool isWalking = false;
    };
    std::map<u32, Motion> m_motions;
};

void ExpectPosition(u32 agent, f32 x, f32 y, f32 tolerance = 1) {
    EXPECT_NEAR(AgGetPosition(agent).x, x, tolerance) << agent;
    EXPECT_NEAR(AgGetPosition(agent).y, y, tolerance) << agent;
}

}  // namespace

TEST_F(AgentTest, MessagesCreateMoveAndRemoveAgents) {
    AddAgent(3, 1000, 1000);
    EXPECT_EQ(TakeNotices(), "3 created 0; ");
    u32 kind;
    void* record;
    EXPECT_TRUE(AgGetInfo(3, &kind, &record));
    EXPECT_EQ(record, reinterpret_cast<void*>(307));
    EXPECT_FALSE(AgGetInfo(0xFFFFFFFF, &kind, &record));
    EXPECT_EQ(kind, 0u);

    SendWalk(3, 1400, 1300);                    // 500 units in 5 seconds
    AdvanceTime(2500);
    ExpectPosition(3, 1200, 1150, 6);
    EXPECT_NEAR(AgGetDirection(3).x, 0.8f, 1e-3);
    EXPECT_NEAR(Vec2Length(AgGetVelocity(3)), 100, 0.1);
    server.Send(MSG_AGENT_BASE_SPEED, 3u, 200.0f);    // twice as fast
    AdvanceTime(1300);
    EXPECT_EQ(AgGetPosition(3), (MapPoint{1400, 1300, 0}));
    EXPECT_EQ(AgGetVelocity(3), Vec2());
    EXPECT_EQ(TakeNotices(), "3 arrived 0; ");

    server.Send(MSG_AGENT_TURN, 3u, PI, 1.0f);
    server.Send(MSG_AGENT_REMOVED, 3u);
    EXPECT_EQ(TakeNotices(), "3 removed 0; ");
    EXPECT_FALSE(AgExists(3));
}

TEST_F(AgentTest, KeepsItsFacingWhenWalkingWithoutAFacingMode) {
    AddAgent(1, 1000, 1000);
    server.Send(MSG_AGENT_SPEED_FACTOR, 1u, 1.0f, u32(AG_FACING_UNCHANGED));
    server.Send(MSG_AGENT_FACING, 1u, 1.0f, 0.0f, u32(AG_FACING_FORWARD));
    SendWalk(1, 1000, 1500);
    AdvanceTime(500);
    EXPECT_EQ(AgGetDirection(1), (Vec2{1, 0}));
}

TEST_F(AgentTest, FacesItsPathAfterStartingDuringATurn) {
    AddAgent(1, 1000, 1000, {.flags = AG_COLLIDES | AG_TURNS_WHILE_WALKING});
    server.Send(MSG_AGENT_TURN, 1u, -PI / 2, 2.0f);
    AdvanceTime(500);
    SendWalk(1, 1000, 2000);
    AdvanceTime(1500);
    EXPECT_EQ(AgGetDirection(1), (Vec2{0, 1}));
}

TEST_F(AgentTest, NewOrderToSameDestinationUpdatesFacing) {
    AddAgent(1, 1000, 1000);
    SendWalk(1, 1000, 2000);
    AdvanceTime(1000);
    server.Send(MSG_AGENT_SPEED_FACTOR, 1u, 1.0f, u32(AG_FACING_RIGHT));
    SendWalk(1, 1000, 2000);
    AdvanceTime(500);
    ExpectPosition(1, 1000, 1150);
    EXPECT_EQ(AgGetDirection(1), (Vec2{1, 0}));
}

TEST_F(AgentTest, TurnsTheShortWayRound) {
    AddAgent(1, 100, 100);
    TakeNotices();
    AgRotateTo(1, 5, -3.0f, 50);
    AgTick(200);
    AgRotateTo(1, 6, 3.0f, 0.5f);               // through the half turn: 0.283 radians in 566 ms
    AgTick(283);
    EXPECT_NEAR(std::fabs(std::atan2(AgGetDirection(1).y, AgGetDirection(1).x)), PI, 0.01);
    AgTick(283);
    EXPECT_EQ(TakeNotices(), "1 turned 5; 1 turned 6; ");
    AgRotateTo(1, 7, std::numeric_limits<f32>::infinity(), 100);
    AgTick(100'000);
    AgStopRotation(1, 8);
    AgTick(0);
    EXPECT_EQ(TakeNotices(), "1 turn stopped 8; ");
}

TEST_F(AgentTest, TurningAgentAppearsWithTheReportedFacing) {
    AddAgent(1, 100, 100, {.turnEnd = START + 500});
    AdvanceTime(1000);
    EXPECT_EQ(AgGetDirection(1), (Vec2{0, 1}));
}

TEST_F(AgentTest, WalkingAgentAppearsWithoutAJump) {
    server.Send(MSG_TICK, 200u);                // the client's clock is behind
    constexpr f32 speed = 100;
    AddAgent(1, 1000, 1000,
             {.facing = {1, 0}, .walkEnd = START + 1200, .baseTime = START + 200, .velocity = {speed, 0},
              .destination = {1100, 1000}});
    f32 x = AgGetPosition(1).x;
    for (u32 ms = 0; ms < 1500; ms += 20) {
        server.Send(MSG_TICK, 20u);
        AgTick(20);
        const f32 next = AgGetPosition(1).x;
        EXPECT_LE(next - x, 4) << ms;
        x = next;
    }
    EXPECT_EQ(x, 1100);
}

TEST_F(AgentTest, StopsAtTheContactDistance) {
    struct {
        const char* name;
        AgentOptions walker, other;
        u32 followedAgent;
        f32 distance;
        const char* notice;
    } cases[] = {
        {"same kind", {.radius = 10}, {.radius = 12}, 0, 78, "1 stopped 9; "},
        {"different kinds", {.radius = 10}, {.kind = AG_GADGET, .radius = 12}, 0, 22, "1 stopped 9; "},
        {"same group", {.group = 4, .groupRadius = 8}, {.group = 4, .groupRadius = 5}, 0, 10, "1 stopped 9; "},
        {"followed", {.radius = 10}, {.radius = 12}, 2, 78, "1 arrived 0; "},
        {"without a body", {.radius = 10}, {.flags = AG_COLLIDES | AG_NO_BODY, .radius = 12}, 0, 0, "1 arrived 9; "},
    };
    for (const auto& c : cases) {
        AddAgent(1, 1000, 1000, c.walker);
        AddAgent(2, 2000, 1000, c.other);
        if (c.followedAgent)
            SendWalk(1, 2000, 1000, c.followedAgent);
        else
            AgMoveTo(1, {2000, 1000, 0}, 1, AG_FACING_FORWARD, 9);
        TakeNotices();
        AdvanceTime(12'000);
        // Contacts are checked only every 64 ms.
        EXPECT_NEAR(2000 - AgGetPosition(1).x, c.distance, 7) << c.name;
        // More notices can follow: the client copy may still walk to the position of its server copy, and arrive again.
        EXPECT_THAT(TakeNotices(), testing::StartsWith(c.notice)) << c.name;
        server.Send(MSG_AGENT_EVENT, 0u, 0u);           // removes all agents
        AdvanceTime(50);
        ASSERT_FALSE(AgExists(1) || AgExists(2));
    }
}

TEST_F(AgentTest, WalksAroundAnotherAgent) {
    AddAgent(1, 1000, 1000);
    AddAgent(2, 1500, 1005);
    SendWalk(1, 2000, 1000);
    f32 maxDetour = 0;
    for (u32 i = 0; i < 150; ++i) {
        AdvanceTime(100);
        maxDetour = std::max(maxDetour, std::fabs(AgGetPosition(1).y - 1005));
        EXPECT_GT(Vec2Length(AgGetPosition2d(1) - AgGetPosition2d(2)), 60);
    }
    EXPECT_GT(maxDetour, 60);
    ExpectPosition(1, 2000, 1000);
}

// The client copy is ahead of the server copy here.
TEST_F(AgentTest, StopsShortOfTheAgentItFollows) {
    AddAgent(1, 1000, 1000);
    AddAgent(2, 1500, 1000);
    SendWalk(1, 1500, 1000, 2);
    AgTick(400);
    constexpr f32 contactDistance = 76, tolerance = 7;      // contacts are checked only every 64 ms
    for (u32 i = 0; i < 100; ++i) {
        AdvanceTime(50);
        EXPECT_GT(AgGetPosition(2).x - AgGetPosition(1).x, contactDistance - tolerance);
    }
}

TEST_F(AgentTest, StartsWalkingImmediatelyDespiteSmallPositionError) {
    AddAgent(1, 1000, 1000);
    SendWalk(1, 1500, 1000);
    AdvanceTime(1000);
    AgTick(5);
    server.Send(MSG_AGENT_STOPPED, 1u);
    AdvanceTime(500);
    SendWalk(1, 500, 1000);
    AdvanceTime(200);
    ExpectPosition(1, 1080, 1000, 6);
}

TEST_F(AgentTest, FacesTheAgentThatBlocksIt) {
    AddAgent(1, 1000, 1000);
    AddAgent(2, 1050, 1000);
    SendWalk(1, 1060, 1000);
    AdvanceTime(1000);
    ExpectPosition(1, 1000, 1000);
    EXPECT_NEAR(AgGetDirection(1).x, 1, 1e-3);
}

// The order to turn may arrive while the client copy is still walking.
TEST_F(AgentTest, FacesItsTargetAfterArrivingLate) {
    for (const u32 flags : {u32(AG_COLLIDES), AG_COLLIDES | AG_TURNS_WHILE_WALKING}) {
        AddAgent(1, 1000, 1000, {.flags = flags});
        server.Send(MSG_TICK, 200u);
        SendWalk(1, 1100, 1000);
        AdvanceTime(1000);
        AgRotateTo(1, 0, PI / 2, 2);
        AdvanceTime(2000);
        EXPECT_NEAR(AgGetDirection(1).y, 1, 1e-3) << flags;
        server.Send(MSG_AGENT_REMOVED, 1u);
    }
}

// The player sees the result of an order immediately. The server confirms or corrects it.
TEST_F(AgentTest, ObeysPlayerUntilServerOverridesOrder) {
    AddAgent(1, 1000, 1000);
    AgMoveTo(1, {1500, 1000, 0}, 1, AG_FACING_FORWARD, 42);
    AdvanceTime(200);
    ExpectPosition(1, 1020, 1000);
    SendWalk(1, 1500, 1000);                    // confirms the order, although the server copy is 20 units behind
    AdvanceTime(1000);
    ExpectPosition(1, 1120, 1000);
    server.Send(MSG_AGENT_POSITION, 1u, 3000.0f, 3000.0f, 0u);  // contradicts the order
    AdvanceTime(50);
    ExpectPosition(1, 3000, 3000);

    AgMoveTo(1, {3500, 3000, 0}, 1, AG_FACING_FORWARD, 43);
    AdvanceTime(1000);
    TakeNotices();
    server.Send(MSG_AGENT_WALK, 1u, 3000.0f, 3500.0f, 0u, 0xFFFFu);
    AdvanceTime(2000);                          // the server copy is still near the path that the player ordered
    EXPECT_EQ(AgGetPosition(1).y, 3000);
    AdvanceTime(3200);
    ExpectPosition(1, 3000, 3500);
}

// Ticks arrive with a delay and jitter, so the client copies are a little early or late. Several agents follow another
// one that keeps changing its path. They should move as smoothly as their server copies, and stop in the same positions
// with the same facing.
TEST_F(AgentTest, GroupMovesSmoothlyDespiteNetworkJitter) {
    constexpr u32 agentCount = 8, frameMs = 16, tickMs = 50, delayMs = 60, jitterMs = 20, lastOrderMs = 50'000;
    constexpr u32 leader = 1;
    constexpr f32 speed = 288, followDistance = 130;
    CRandom random(1, 1);
    const auto getRandomBelow = [&](u32 limit) { return random.NextU32() % limit; };
    const auto isDifferent = [](Vec2 a, Vec2 b) { return Vec2LengthSq(a - b) > 0.01f; };
    const auto getServerCopy = [](u32 id) -> const CAgent& { return *AgContext::Get().Find(id)->server; };

    for (const u32 group : {0u, 1u}) {
        for (u32 id = 1; id <= agentCount; ++id) {
            const u32 flags = id % 2 ? AG_COLLIDES | AG_TURNS_WHILE_WALKING : u32(AG_COLLIDES);
            const f32 x = f32(2000 + getRandomBelow(1500)), y = f32(2000 + getRandomBelow(1500));
            AddAgent(id, x, y, {.flags = flags, .speed = speed, .radius = 24, .group = group, .groupRadius = 12});
        }

        // Sends the leader to random positions. The others follow it, and turn to it when they stand.
        const auto sendOrders = [&](u32 id, u32 time) {
            if (id == leader) {
                if (getRandomBelow(40) == 0) {
                    const f32 x = f32(1500 + getRandomBelow(2500)), y = f32(1500 + getRandomBelow(2500));
                    SendWalk(leader, x, y);
                }
                return;
            }
            const MapPoint leaderPosition = getServerCopy(leader).Position();
            const Vec2 toLeader = leaderPosition.Flat() - getServerCopy(id).Position().Flat();
            if (Vec2Length(toLeader) > followDistance && time % 250 == 0)
                SendWalk(id, leaderPosition.x, leaderPosition.y, leader);
            else if (!getServerCopy(id).IsWalking() && isDifferent(Vec2Normalize(toLeader), getServerCopy(id).Facing()))
                server.Send(MSG_AGENT_TURN, id, std::atan2(toLeader.y, toLeader.x), 2.0f);
        };

        MotionCounter clientCounter, serverCounter;
        u32 jumps = 0;
        u32 serverTime = 0, nextArrival = delayMs;
        for (u32 time = 0; time < lastOrderMs + 3000; time += frameMs) {
            // Deliver the ticks that have arrived since the last frame.
            while (nextArrival <= time) {
                server.Send(MSG_TICK, tickMs);
                serverTime += tickMs;
                for (u32 id = 1; id <= agentCount; ++id) {
                    if (serverTime < lastOrderMs)
                        sendOrders(id, serverTime);
                    const CAgent& agent = getServerCopy(id);
                    serverCounter.Update(id, agent.Facing(), agent.IsWalking());
                }
                nextArrival = std::max(nextArrival, serverTime + delayMs + getRandomBelow(jitterMs));
            }

            Vec2 previousPositions[agentCount + 1];
            for (u32 id = 1; id <= agentCount; ++id)
                previousPositions[id] = AgGetPosition2d(id);
            AgTick(frameMs);
            for (u32 id = 1; id <= agentCount; ++id) {
                const f32 maxStep = speed * frameMs * 0.002f;       // at twice the speed
                jumps += Vec2Length(AgGetPosition2d(id) - previousPositions[id]) > maxStep;
                clientCounter.Update(id, AgGetDirection(id), AgGetVelocity(id) != Vec2());
            }
        }
        EXPECT_LE(jumps, 10u) << group;
        EXPECT_LE(clientCounter.starts, 3 * serverCounter.starts) << group;
        EXPECT_LE(clientCounter.suddenTurns, 2 * serverCounter.suddenTurns) << group;
        for (u32 id = 1; id <= agentCount; ++id) {
            EXPECT_LT(Vec2Length(AgGetPosition2d(id) - getServerCopy(id).Position().Flat()), 3) << id;
            EXPECT_FALSE(isDifferent(AgGetDirection(id), getServerCopy(id).Facing())) << id;
        }
        server.Send(MSG_AGENT_EVENT, 0u, 0u);
        AdvanceTime(50);
    }
}

// When the agent stops, its client copy hasn't reached the position of the server copy yet.
TEST_F(AgentTest, WalksToItsServerPositionAfterStopping) {
    AddAgent(1, 1000, 1000);
    SendWalk(1, 1500, 1000);
    AdvanceTime(1000);
    server.Send(MSG_TICK, 150u);
    server.Send(MSG_AGENT_STOPPED, 1u);
    const Vec2 facing = AgGetDirection(1);
    ExpectPosition(1, 1100, 1000);
    AdvanceTime(1000);
    ExpectPosition(1, 1115, 1000);
    EXPECT_EQ(AgGetDirection(1), facing);
    EXPECT_EQ(AgGetVelocity(1), Vec2());
}

// A small correction would look like a step backwards.
TEST_F(AgentTest, PlayersCharacterIgnoresCorrectionsBelowOneStep) {
    for (u32 id : {1u, 2u})
        AddAgent(id, 1000, 1000 * f32(id));
    AgMoveTo(2, {1000, 2000, 0}, 1, AG_FACING_FORWARD, 0);
    AgClearPending(2);
    for (u32 id : {1u, 2u})
        SendWalk(id, 1500, 1000 * f32(id));
    AdvanceTime(1000);
    AgTick(50);                                 // the client copy is ahead
    for (u32 id : {1u, 2u})
        server.Send(MSG_AGENT_STOPPED, id);
    AdvanceTime(1000);
    ExpectPosition(1, 1100, 1000);
    ExpectPosition(2, 1105, 2000);
}

// The client copy is ahead when the server takes over, for example because the player has clicked another character.
// Later, the server sends it elsewhere.
TEST_F(AgentTest, PlayersCharacterMovesSmoothlyToItsServerPosition) {
    Vec2 position[] = {{}, {1000, 1000}, {1000, 5000}};
    f32 maxStep[3] = {};
    const auto advanceAndMeasure = [&](u32 ms) {
        for (u32 i = 0; i < ms; i += 50) {
            AdvanceTime(50);
            for (u32 id : {1, 2}) {
                const Vec2 previousPosition = position[id];
                position[id] = AgGetPosition2d(id);
                maxStep[id] = std::max(maxStep[id], Vec2Length(position[id] - previousPosition));
            }
        }
    };
    for (u32 id : {1, 2})
        AddAgent(id, position[id].x, position[id].y);
    AgTick(100);                                // the client's clock is ahead, so other agents start late
    SendWalk(2, 8000, 5000);
    AgMoveTo(1, {1500, 1000, 0}, 1, AG_FACING_FORWARD, 0);
    advanceAndMeasure(1000);
    AgClearPending(1);
    SendWalk(1, 1700, 1000);
    advanceAndMeasure(8000);
    ExpectPosition(1, 1700, 1000);
    EXPECT_LT(maxStep[1], 6);

    AgMoveTo(1, {1700, 3000, 0}, 1, AG_FACING_FORWARD, 7);
    SendWalk(1, 1700, 100);
    advanceAndMeasure(4000);
    TakeNotices();
    SendWalk(1, 1700, 200);
    advanceAndMeasure(500);
    EXPECT_EQ(TakeNotices(), "1 stopped 7; ");  // the server has cancelled the player's order
    EXPECT_LT(AgGetPosition(1).y, 1000);
    EXPECT_LT(maxStep[2], 6);

    AdvanceTime(5000);
    SendWalk(1, 1700, 3000);
    AdvanceTime(1000);
    AgTick(600);
    AgStop(1, 0);                               // a character that falls doesn't slide to the server's position
    server.Send(MSG_AGENT_STOPPED, 1u);
    AdvanceTime(50);
    ExpectPosition(1, 1700, 300);
}

// Enemies hit a character where its server copy is, so the client copy has to get there even if the character keeps
// running, is slowed down or can't walk.
TEST_F(AgentTest, PlayersCharacterQuicklyReachesItsServerPosition) {
    // After an order, the character runs on towards the same destination, at different speeds.
    for (const f32 speed : {100.0f, 10.0f, 0.0f}) {
        AddAgent(1, 1000, 1000);
        AgMoveTo(1, {2000, 1000, 0}, 1, AG_FACING_FORWARD, 0);
        AdvanceTime(700);
        AgClearPending(1);
        SendWalk(1, 2000, 1000);
        server.Send(MSG_AGENT_BASE_SPEED, 1u, speed);
        AdvanceTime(2000);
        ExpectPosition(1, 1000 + 2 * speed, 1000, 55);
        server.Send(MSG_AGENT_REMOVED, 1u);
    }

    // The server sends it elsewhere: it walks next to the server's path, at a constant speed.
    AddAgent(1, 1000, 1000);
    AgMoveTo(1, {1000, 2000, 0}, 1, AG_FACING_FORWARD, 0);
    AdvanceTime(700);
    AgClearPending(1);
    SendWalk(1, 3000, 1000);
    u32 speedChanges = 0;
    f32 speed = 0;
    for (u32 ms = 0; ms < 3000; ms += 20) {
        AdvanceTime(20);
        const f32 previousSpeed = speed;
        speed = Vec2Length(AgGetVelocity(1));
        speedChanges += std::fabs(speed - previousSpeed) > 1;
    }
    EXPECT_LE(speedChanges, 3u);
    server.Send(MSG_AGENT_REMOVED, 1u);

    // The agent starts from its current position.
    AddAgent(1, 1000, 1000);
    AgMoveTo(1, {1080, 1000, 0}, 1, AG_FACING_FORWARD, 0);
    AdvanceTime(1000);
    AgClearPending(1);
    SendWalk(1, 1000, 2000);
    AdvanceTime(50);
    ExpectPosition(1, 1080, 1000, 10);
    server.Send(MSG_AGENT_REMOVED, 1u);

    // The character is stopped before it gets there, for example because it dies, so its position changes immediately.
    AddAgent(1, 1000, 1000);
    AgMoveTo(1, {1000, 2000, 0}, 1, AG_FACING_FORWARD, 0);
    AdvanceTime(700);
    AgClearPending(1);
    SendWalk(1, 2000, 1000);
    server.Send(MSG_TICK, 100u);
    AgStop(1, 0);
    server.Send(MSG_AGENT_STOPPED, 1u);
    AdvanceTime(50);
    ExpectPosition(1, 1005, 1000, 6);
}

TEST_F(AgentTest, SlowsDownWhileTheServerIsSilent) {
    struct {
        u32 silentMs, elapsedMs, movedMs;
    } cases[] = {{0, 32, 32}, {2000, 100, 59}, {3200, 100, 0}, {9000, 100, 0}};
    for (const auto& c : cases) {
        AddAgent(1, 1000, 1000);
        server.Send(MSG_AGENT_WALK, 1u, 8000.0f, 1000.0f, 0u, 0xFFFFu);
        AgMoveTo(1, {8000, 1000, 0}, 1, AG_FACING_FORWARD, 0);
        server.Send(MSG_TICK, 0u);
        AgTick(s32(c.silentMs));
        const f32 before = AgGetPosition(1).x;
        AgTick(s32(c.elapsedMs));
        EXPECT_NEAR((AgGetPosition(1).x - before) * 10, c.movedMs, 1) << c.silentMs;
        server.Send(MSG_AGENT_REMOVED, 1u);
    }
}

// A faulty server can create an agent while the client still has the bounds of the previous map.
TEST_F(AgentTest, SurvivesMapChange) {
    constexpr f32 farAway = 4e9f;               // the new map has none of the old one's cells
    AddAgent(1, 1000, 1000);
    AgSetMapBounds({farAway, farAway, farAway + 8192, farAway + 8192});
    server.Send(MSG_AGENT_REMOVED, 1u);
    EXPECT_EQ(TakeNotices(), "1 created 0; 1 removed 0; ");
}

// Whatever a faulty server sends, the client doesn't crash, and the agents stay on the map.
TEST_F(AgentTest, SurvivesEveryMessage) {
    CRandom random(TestSeed(), 1);
    for (u32 i = 0; i < 100'000; ++i) {
        if (i % 50 == 0)
            AddAgent(random.NextU32() % 6 + 1, f32(random.NextU32() % 8000), f32(random.NextU32() % 8000),
                     {.flags = i / 50 % 16});
        server.SendRandomMessage(AgMsgTables, random);
        if (i % 3 == 0)
            AgTick(s32(random.NextU32() % 100));
        for (u32 agent = 1; agent <= 6; ++agent) {
            if (AgExists(agent)) {
                const MapPoint point = AgGetPosition(agent);
                ASSERT_TRUE(point.x >= -1024 && point.x <= 9216 && point.y >= -1024 && point.y <= 9216) << i;
            }
        }
    }
}
