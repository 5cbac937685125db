#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgContext.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Seed.h"

namespace {

constexpr u32 START = 1000;
std::string s_notices;

AgRecord Create(u32 agent, u32 kindWord) {
    return {[](const AgNotification& notice) {
                static const char* const names[] = {"created", "removed", "event",        "group",
                                                    "stopped", "arrived", "turn stopped", "turned"};
                s_notices += StrFormat("%u %s %u; ", notice.agent, names[notice.type], notice.value);
            },
            reinterpret_cast<void*>(uintptr_t(agent * 100 + kindWord))};
}

struct Look {
    u32 kind = AG_ITEM, flags = 1;
    f32 speed = 100, radius = 10;
    u32 group = 0;
    f32 groupRadius = 5;
    u32 turnEnd = 0;
};

class Agents : public testing::Test {
protected:
    Agents() {
        AgRegisterKind(AG_GADGET, Create);
        AgRegisterKind(AG_ITEM, Create);
        AgSetMapBounds({0, 0, 8192, 8192});
        wire.Send(32, START);
        s_notices.clear();
    }

    void Place(u32 id, f32 x, f32 y, const Look& look = {}) {
        constexpr f32 none = 0;
        wire.Send(33, id, 7u, look.kind, look.flags, x, y, 0u, 0.0f, 1.0f, 1u, look.speed, 1.0f, look.radius,
                  look.group, look.groupRadius, 0u, look.turnEnd, START, 0u, none, none, x, y, 0u, 0u, x, y, 0u);
    }
    void Walk(u32 id, f32 x, f32 y, u32 followed = 0) { wire.Send(43, id, x, y, 0u, 0xFFFFu, followed); }
    void Pass(u32 ms) {                         // on both sides
        for (constexpr u32 step = 50; ms; ms -= std::min(ms, step)) {
            wire.Send(31, std::min(ms, step));
            AgTick(s32(std::min(ms, step)));
        }
    }
    std::string Notices() { return std::exchange(s_notices, {}); }

    TestGameServer wire;
};

void ExpectAt(u32 agent, f32 x, f32 y, f32 tolerance = 1) {
    EXPECT_NEAR(AgGetPosition(agent).x, x, tolerance) << agent;
    EXPECT_NEAR(AgGetPosition(agent).y, y, tolerance) << agent;
}

}  // namespace

TEST_F(Agents, GoWhereTheServerSays) {
    Place(3, 1000, 1000);
    EXPECT_EQ(Notices(), "3 created 0; ");
    u32 kind;
    void* record;
    EXPECT_TRUE(AgGetInfo(3, &kind, &record));
    EXPECT_EQ(record, reinterpret_cast<void*>(307));
    EXPECT_FALSE(AgGetInfo(0xFFFFFFFF, &kind, &record));
    EXPECT_EQ(kind, 0u);

    Walk(3, 1400, 1300);                        // 500 units in 5 seconds
    Pass(2500);
    ExpectAt(3, 1200, 1150, 6);
    EXPECT_NEAR(AgGetDirection(3).x, 0.8f, 1e-3);
    EXPECT_NEAR(Vec2Length(AgGetVelocity(3)), 100, 0.1);
    wire.Send(40, 3u, 200.0f);                  // twice as fast
    Pass(1300);
    EXPECT_EQ(AgGetPosition(3), (MapPoint{1400, 1300, 0}));
    EXPECT_EQ(AgGetVelocity(3), Vec2());
    EXPECT_EQ(Notices(), "3 arrived 0; ");

    wire.Send(47, 3u, PI, 1.0f);
    wire.Send(34, 3u);
    EXPECT_EQ(Notices(), "3 removed 0; ");
    EXPECT_FALSE(AgExists(3));
}

TEST_F(Agents, WalkAsTheyDidAfterTheyWereTurned) {
    Place(1, 1000, 1000);
    wire.Send(44, 1u, 1.0f, u32(AG_FACING_UNCHANGED));
    wire.Send(38, 1u, 1.0f, 0.0f, u32(AG_FACING_FORWARD));
    Walk(1, 1000, 1500);
    Pass(500);
    EXPECT_EQ(AgGetDirection(1), (Vec2{1, 0}));
}

TEST_F(Agents, LookWhereTheyGoAlsoWhenTheySetOutInATurn) {
    Place(1, 1000, 1000, {.flags = 1 | 4});
    wire.Send(47, 1u, -PI / 2, 2.0f);
    Pass(500);
    Walk(1, 1000, 2000);
    Pass(1500);
    EXPECT_EQ(AgGetDirection(1), (Vec2{0, 1}));
}

TEST_F(Agents, LookElsewhereOnTheSameWay) {
    Place(1, 1000, 1000);
    Walk(1, 1000, 2000);
    Pass(1000);
    wire.Send(44, 1u, 1.0f, u32(AG_FACING_RIGHT));
    Walk(1, 1000, 2000);
    Pass(500);
    ExpectAt(1, 1000, 1150);
    EXPECT_EQ(AgGetDirection(1), (Vec2{1, 0}));
}

TEST_F(Agents, TurnTheShortWay) {
    Place(1, 100, 100);
    Notices();
    AgRotateTo(1, 5, -3.0f, 50);
    AgTick(200);
    AgRotateTo(1, 6, 3.0f, 0.5f);               // through the half turn: 0.283 radians in 566 ms
    AgTick(283);
    EXPECT_NEAR(std::fabs(std::atan2(AgGetDirection(1).y, AgGetDirection(1).x)), PI, 0.01);
    AgTick(283);
    EXPECT_EQ(Notices(), "1 turned 5; 1 turned 6; ");
    AgRotateTo(1, 7, std::numeric_limits<f32>::infinity(), 100);
    AgTick(100'000);
    AgStopRotation(1, 8);
    AgTick(0);
    EXPECT_EQ(Notices(), "1 turn stopped 8; ");
}

TEST_F(Agents, ThatAppearWhileTheyTurnLookWhereTheServerSaid) {
    Place(1, 100, 100, {.turnEnd = START + 500});
    Pass(1000);
    EXPECT_EQ(AgGetDirection(1), (Vec2{0, 1}));
}

TEST_F(Agents, ThatAppearOnTheirWayWalkItEvenly) {
    wire.Send(31, 200u);                        // the player's clock is behind
    constexpr f32 speed = 100;
    wire.Send(33, 1u, 7u, u32(AG_ITEM), 1u, 1000.0f, 1000.0f, 0u, 1.0f, 0.0f, 1u, speed, 1.0f, 10.0f, 0u, 5.0f,
              START + 1200, 0u, START + 200, 0u, speed, 0.0f, 1100.0f, 1000.0f, 0u, 0u, 1100.0f, 1000.0f, 0u);
    f32 x = AgGetPosition(1).x;
    for (u32 ms = 0; ms < 1500; ms += 20) {
        wire.Send(31, 20u);
        AgTick(20);
        const f32 next = AgGetPosition(1).x;
        EXPECT_LE(next - x, 4) << ms;
        x = next;
    }
    EXPECT_EQ(x, 1100);
}

TEST_F(Agents, KeepTheirDistance) {
    struct { const char* what; Look mover, other; u32 followed; f32 distance; const char* notice; } cases[] = {
        {"of one kind", {.radius = 10}, {.radius = 12}, 0, 78, "1 stopped 9; "},
        {"of two kinds", {.radius = 10}, {.kind = AG_GADGET, .radius = 12}, 0, 22, "1 stopped 9; "},
        {"of a group", {.group = 4, .groupRadius = 8}, {.group = 4, .groupRadius = 5}, 0, 10, "1 stopped 9; "},
        {"followed", {.radius = 10}, {.radius = 12}, 2, 78, "1 arrived 0; "},
        {"without a body", {.radius = 10}, {.flags = 3, .radius = 12}, 0, 0, "1 arrived 9; "},
    };
    for (const auto& c : cases) {
        Place(1, 1000, 1000, c.mover);
        Place(2, 2000, 1000, c.other);
        if (c.followed)
            Walk(1, 2000, 1000, c.followed);
        else
            AgMoveTo(1, {2000, 1000, 0}, 1, AG_FACING_FORWARD, 9);
        Notices();
        Pass(12'000);
        // The checks wait for the end of their 64 ms.
        EXPECT_NEAR(2000 - AgGetPosition(1).x, c.distance, 7) << c.what;
        EXPECT_EQ(Notices(), c.notice) << c.what;
        wire.Send(35, 0u, 0u);
        Pass(50);
        ASSERT_FALSE(AgExists(1) || AgExists(2));
    }
}

TEST_F(Agents, GoAroundWhatStandsInTheirWay) {
    Place(1, 1000, 1000);
    Place(2, 1500, 1005);
    Walk(1, 2000, 1000);
    f32 furthest = 0;
    for (u32 i = 0; i < 150; ++i) {
        Pass(100);
        furthest = std::max(furthest, std::fabs(AgGetPosition(1).y - 1005));
        EXPECT_GT(Vec2Length(AgGetPosition2d(1) - AgGetPosition2d(2)), 60);
    }
    EXPECT_GT(furthest, 60);
    ExpectAt(1, 2000, 1000);
}

// The player's view of them is early, and knows whom they go to.
TEST_F(Agents, DontRunIntoWhomTheyWalkUpTo) {
    Place(1, 1000, 1000);
    Place(2, 1500, 1000);
    Walk(1, 1500, 1000, 2);
    AgTick(200);
    for (u32 i = 0; i < 100; ++i) {
        Pass(50);
        EXPECT_GT(AgGetPosition(2).x - AgGetPosition(1).x, 74);
    }
}

TEST_F(Agents, SetOutAtOnceFromBesideTheirPlace) {
    Place(1, 1000, 1000);
    Walk(1, 1500, 1000);
    Pass(1000);
    AgTick(5);
    wire.Send(41, 1u);
    Pass(500);
    Walk(1, 500, 1000);
    Pass(200);
    ExpectAt(1, 1080, 1000, 6);
}

TEST_F(Agents, LookAtWhomTheyCantGetPast) {
    Place(1, 1000, 1000);
    Place(2, 1050, 1000);
    Walk(1, 1060, 1000);
    Pass(1000);
    ExpectAt(1, 1000, 1000);
    EXPECT_NEAR(AgGetDirection(1).x, 1, 1e-3);
}

// Only the player's view is told of it, and may still be on the last steps.
TEST_F(Agents, LookAtTheirTargetAlsoWhenTheyAreSeenLate) {
    for (const u32 flags : {1u, 5u}) {
        Place(1, 1000, 1000, {.flags = flags});
        wire.Send(31, 200u);
        Walk(1, 1100, 1000);
        Pass(1000);
        AgRotateTo(1, 0, PI / 2, 2);
        Pass(2000);
        EXPECT_NEAR(AgGetDirection(1).y, 1, 1e-3) << flags;
        wire.Send(34, 1u);
    }
}

// The player sees at once what he orders; the server confirms or corrects it.
TEST_F(Agents, FollowThePlayersOrders) {
    Place(1, 1000, 1000);
    AgMoveTo(1, {1500, 1000, 0}, 1, AG_FACING_FORWARD, 42);
    Pass(200);
    ExpectAt(1, 1020, 1000);
    Walk(1, 1500, 1000);                        // confirmed, though the server's is 20 units behind
    Pass(1000);
    ExpectAt(1, 1120, 1000);
    wire.Send(45, 1u, 3000.0f, 3000.0f, 0u);    // the server says otherwise
    Pass(50);
    ExpectAt(1, 3000, 3000);

    AgMoveTo(1, {3500, 3000, 0}, 1, AG_FACING_FORWARD, 43);
    Pass(1000);
    Notices();
    wire.Send(42, 1u, 3000.0f, 3500.0f, 0u, 0xFFFFu);
    Pass(2000);                                 // which is still near what was ordered
    EXPECT_EQ(AgGetPosition(1).y, 3000);
    Pass(3200);
    ExpectAt(1, 3000, 3500);
}

// Over a line with delay and jitter each is seen a little early or late. Several who run after somebody who keeps
// changing his way go as evenly as the server's do, and end where those stand, looking where those look.
TEST_F(Agents, ThatFightOrFollowTogetherWalkEvenly) {
    constexpr u32 all = 8, frame = 16, tick = 50, delay = 60, jitter = 20, endsAt = 50'000;
    constexpr f32 speed = 288, near = 130;
    CRandom random(1, 1);
    const auto below = [&](u32 n) { return random.NextU32() % n; };
    const auto isOff = [](Vec2 a, Vec2 b) { return Vec2LengthSq(a - b) > 0.01f; };
    for (const u32 group : {0u, 1u}) {
        for (u32 id = 1; id <= all; ++id)
            Place(id, f32(2000 + below(1500)), f32(2000 + below(1500)),
                  {.flags = 1 + id % 2 * 4, .speed = speed, .radius = 24, .group = group, .groupRadius = 12});
        const auto server = [](u32 id) -> const CAgent& { return *AgContext::Get().Find(id)->server; };
        const auto order = [&](u32 id, u32 time) {
            const Vec2 way = server(1).Position().Flat() - server(id).Position().Flat();
            if (id == 1 ? below(40) == 0 : Vec2Length(way) > near && time % 250 == 0)
                id == 1 ? Walk(1, f32(1500 + below(2500)), f32(1500 + below(2500)))
                        : Walk(id, server(1).Position().x, server(1).Position().y, 1);
            else if (id > 1 && !server(id).IsWalking() && isOff(Vec2Normalize(way), server(id).Facing()))
                wire.Send(47, id, std::atan2(way.y, way.x), 2.0f);
        };

        u32 jumps = 0, begun = 0, trulyBegun = 0, flips = 0, trueFlips = 0, told = 0, arrives = delay;
        const auto isFlip = [](Vec2 a, Vec2 b) { return Vec2Dot(a, b) < 0.88f; };       // half a radian at once
        Vec2 looked[all + 1], trulyLooked[all + 1];
        bool walked[all + 1] = {}, trulyWalked[all + 1] = {};
        for (u32 time = 0; time < endsAt + 3000; time += frame) {
            for (; arrives <= time; arrives = std::max(arrives, told + delay + below(jitter))) {
                wire.Send(31, tick);
                told += tick;
                for (u32 id = 1; id <= all; ++id) {
                    if (told < endsAt)
                        order(id, told);
                    trulyBegun += server(id).IsWalking() && !trulyWalked[id];
                    trulyWalked[id] = server(id).IsWalking();
                    trueFlips += isFlip(std::exchange(trulyLooked[id], server(id).Facing()), trulyLooked[id]);
                }
            }
            Vec2 before[all + 1];
            for (u32 id = 1; id <= all; ++id)
                before[id] = AgGetPosition2d(id);
            AgTick(frame);
            for (u32 id = 1; id <= all; ++id) {
                const bool walks = AgGetVelocity(id) != Vec2();
                jumps += Vec2Length(AgGetPosition2d(id) - before[id]) > speed * frame * 0.002f;
                begun += walks && !walked[id];
                walked[id] = walks;
                flips += isFlip(std::exchange(looked[id], AgGetDirection(id)), looked[id]);
            }
        }
        EXPECT_LE(jumps, 10u) << group;
        EXPECT_LE(begun, 3 * trulyBegun) << group;
        EXPECT_LE(flips, 2 * trueFlips) << group;
        for (u32 id = 1; id <= all; ++id) {
            EXPECT_LT(Vec2Length(AgGetPosition2d(id) - server(id).Position().Flat()), 3) << id;
            EXPECT_FALSE(isOff(AgGetDirection(id), server(id).Facing())) << id;
        }
        wire.Send(35, 0u, 0u);
        Pass(50);
    }
}

// The stop finds the player's view of an agent short of where the server's stands.
TEST_F(Agents, ThatStopBesideTheirPlaceStepToIt) {
    Place(1, 1000, 1000);
    Walk(1, 1500, 1000);
    Pass(1000);
    wire.Send(31, 150u);
    wire.Send(41, 1u);
    const Vec2 facing = AgGetDirection(1);
    ExpectAt(1, 1100, 1000);
    Pass(1000);
    ExpectAt(1, 1115, 1000);
    EXPECT_EQ(AgGetDirection(1), facing);
    EXPECT_EQ(AgGetVelocity(1), Vec2());
}

// Nobody wants to see his own legs step back by a few inches.
TEST_F(Agents, ThatThePlayerHasMovedStayWhereTheyStop) {
    for (u32 id : {1u, 2u})
        Place(id, 1000, 1000 * f32(id));
    AgMoveTo(2, {1000, 2000, 0}, 1, AG_FACING_FORWARD, 0);
    AgClearPending(2);
    for (u32 id : {1u, 2u})
        Walk(id, 1500, 1000 * f32(id));
    Pass(1000);
    AgTick(50);                                 // the player's view is early
    for (u32 id : {1u, 2u})
        wire.Send(41, id);
    Pass(1000);
    ExpectAt(1, 1100, 1000);
    ExpectAt(2, 1105, 2000);
}

// He has run ahead on his own when a click on somebody lets the server lead; later it says that he went elsewhere.
TEST_F(Agents, ThatThePlayerHasMovedRunToTheirPlaceAndLeaveTheOthersAlone) {
    Vec2 last[] = {{}, {1000, 1000}, {1000, 5000}};
    f32 furthest[3] = {};
    const auto pass = [&](u32 ms) {
        for (u32 i = 0; i < ms; i += 50) {
            Pass(50);
            for (u32 id : {1, 2}) {
                const Vec2 before = std::exchange(last[id], AgGetPosition2d(id));
                furthest[id] = std::max(furthest[id], Vec2Length(last[id] - before));
            }
        }
    };
    for (u32 id : {1, 2})
        Place(id, last[id].x, last[id].y);
    AgTick(100);                                // the player's clock is ahead, so that he sees others set out late
    Walk(2, 8000, 5000);
    AgMoveTo(1, {1500, 1000, 0}, 1, AG_FACING_FORWARD, 0);
    pass(1000);
    AgClearPending(1);
    Walk(1, 1700, 1000);
    pass(8000);
    ExpectAt(1, 1700, 1000);
    EXPECT_LT(furthest[1], 6);

    AgMoveTo(1, {1700, 3000, 0}, 1, AG_FACING_FORWARD, 7);
    Walk(1, 1700, 100);
    pass(4000);
    Notices();
    Walk(1, 1700, 200);
    pass(500);
    EXPECT_EQ(Notices(), "1 stopped 7; ");      // the rest of the way that he was ordered is none
    EXPECT_LT(AgGetPosition(1).y, 1000);
    EXPECT_LT(furthest[2], 6);

    Pass(5000);
    Walk(1, 1700, 3000);
    Pass(1000);
    AgTick(600);
    AgStop(1, 0);                               // he falls, and doesn't slide there
    wire.Send(41, 1u);
    Pass(50);
    ExpectAt(1, 1700, 300);
}

// Where the server has them their foes strike them, also while they run on, are slowed or can't walk.
TEST_F(Agents, ThatThePlayerHasMovedAreSoonInTheirPlace) {
    for (const f32 speed : {100.0f, 10.0f, 0.0f}) {
        Place(1, 1000, 1000);
        AgMoveTo(1, {2000, 1000, 0}, 1, AG_FACING_FORWARD, 0);
        Pass(700);
        AgClearPending(1);
        Walk(1, 2000, 1000);
        wire.Send(40, 1u, speed);
        Pass(2000);
        ExpectAt(1, 1000 + 2 * speed, 1000, 55);
        wire.Send(34, 1u);
    }

    Place(1, 1000, 1000);
    AgMoveTo(1, {1000, 2000, 0}, 1, AG_FACING_FORWARD, 0);
    Pass(700);
    AgClearPending(1);
    Walk(1, 3000, 1000);
    u32 paces = 0;                              // he runs beside his way, and evenly
    f32 pace = 0;
    for (u32 ms = 0; ms < 3000; ms += 20) {
        Pass(20);
        const f32 before = std::exchange(pace, Vec2Length(AgGetVelocity(1)));
        paces += std::fabs(pace - before) > 1;
    }
    EXPECT_LE(paces, 3u);
    wire.Send(34, 1u);

    Place(1, 1000, 1000);
    AgMoveTo(1, {1080, 1000, 0}, 1, AG_FACING_FORWARD, 0);
    Pass(1000);
    AgClearPending(1);
    Walk(1, 1000, 2000);
    Pass(50);
    ExpectAt(1, 1080, 1000, 10);                // he sets out from where he stands
    wire.Send(34, 1u);

    Place(1, 1000, 1000);
    AgMoveTo(1, {1000, 2000, 0}, 1, AG_FACING_FORWARD, 0);
    Pass(700);
    AgClearPending(1);
    Walk(1, 2000, 1000);
    wire.Send(31, 100u);
    AgStop(1, 0);                               // he falls on his way there
    wire.Send(41, 1u);
    Pass(50);
    ExpectAt(1, 1005, 1000, 6);
}

TEST_F(Agents, SlowDownWhenTheServerIsSilent) {
    struct { u32 silentMs, elapsed, moved; } cases[] = {{0, 32, 32}, {2000, 100, 59}, {3200, 100, 0}, {9000, 100, 0}};
    for (const auto& c : cases) {
        Place(1, 1000, 1000);
        wire.Send(42, 1u, 8000.0f, 1000.0f, 0u, 0xFFFFu);
        AgMoveTo(1, {8000, 1000, 0}, 1, AG_FACING_FORWARD, 0);
        wire.Send(31, 0u);
        AgTick(s32(c.silentMs));
        const f32 before = AgGetPosition(1).x;
        AgTick(s32(c.elapsed));
        EXPECT_NEAR((AgGetPosition(1).x - before) * 10, c.moved, 1) << c.silentMs;
        wire.Send(34, 1u);
    }
}

// What a broken server may send: nothing of it ends the program, and the agents stay on the map.
TEST_F(Agents, SurviveAnyMessage) {
    CRandom random(TestSeed(), 1);
    for (u32 i = 0; i < 100'000; ++i) {
        if (i % 50 == 0)
            Place(random.NextU32() % 6 + 1, f32(random.NextU32() % 8000), f32(random.NextU32() % 8000),
                  {.flags = i / 50 % 16});
        wire.SendRandomMessage(AgMsgTables, random);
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
