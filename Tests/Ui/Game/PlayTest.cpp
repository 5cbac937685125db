#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvManager.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCli.h"
#include "Host/HostThread.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerSocial.h"
#include "Practice/World.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"

using namespace IAgentView;

// What a newcomer does first. The pictures are for a person to look at.
TEST(Play, FromANewCharacterToTheEndOfTheQuest) {
    Player player;
    player.LogIn(u"new@practice");
    for (const char* title :
         {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"}) {
        player.Click("\"Next\"");
        ASSERT_TRUE(player.WaitForText(title)) << player.net.Log();
    }
    player.Type(u"Wren Ashby");
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.WaitForWorld()) << player.net.Log();
    player.SaveScreenshot("PlayBegin");

    const auto talks = [&] { player.net.Do([] { CharCliSendAgentAction2(SERVER_WARDEN, false); }); };
    talks();
    player.Click("What about the wisp?");
    ASSERT_TRUE(player.WaitForText("I will see to it."));
    player.SaveScreenshot("PlayOffer");
    player.Click("I will see to it.");
    EXPECT_TRUE(player.WaitForText("New quest: The Restless Wisp"));

    const auto has = [&](u32 counter, u32 least) {
        return player.WaitUntil([=] { return CharCliGetCounter(counter) >= least; });
    };
    player.net.Do([] {
        AgentViewSelect(SERVER_FOE);
        CharCliSendAgentAction(SERVER_FOE, false);
    });
    EXPECT_TRUE(player.WaitUntil([] { return AgentViewGetHealthBar(SERVER_PLAYER_AGENT).fraction < 1; }))
        << "it strikes back";
    player.SaveScreenshot("PlayFight");
    EXPECT_TRUE(has(COUNTER_EXPERIENCE, 2260)) << "it has fallen";
    player.SaveScreenshot("PlayLoot");
    for (u32 found = 0; found < 2; ++found) {
        u32 item = 0;
        ASSERT_TRUE(player.WaitUntil([&] { return item = AgentViewTargetNearest(AV_KIND_ITEM); }));
        player.net.Do([=] { CharCliSendAgentAction3(item, false); });
        EXPECT_TRUE(player.WaitUntil([=] { return !AgExists(item); }));
    }
    EXPECT_TRUE(player.WaitUntil([] { return ItCliGetGoldCharacter() == 1270 && ItCliGetBagItems(0)[7]; }));

    talks();
    player.Click("Take the reward");
    EXPECT_TRUE(player.WaitForText("You receive 500 experience and 200 gold"));
    player.SaveScreenshot("PlayReward");
    EXPECT_TRUE(has(COUNTER_EXPERIENCE, 2760));
}

TEST(Play, WhoFallsComesBack) {
    Player player;
    player.EnterWorld();
    player.RunOnServer([](ServerLink& link) {
        link.visit.health = 20;
        ServerHurtFoe(link, SERVER_FOE, 10);
        ServerApproach(link, SERVER_FOE, [] {});
    });
    EXPECT_TRUE(player.WaitUntil([] { return !CharacterObject::Own(); })) << "it has killed the player";
    player.SaveScreenshot("PlayDead");
    EXPECT_TRUE(
        player.WaitUntil([] { return CharacterObject::Own() && AgGetPosition2d(SERVER_PLAYER_AGENT) == Vec2(); }));
}

TEST(Play, ThingsDoInAFightWhatTheySay) {
    enum : u32 { SWORD = 3, STAFF = 8, SHIELD, RAIN_MAKING = 11 };
    const struct { u32 weapon, rank, upgrade; s32 least, most; } cases[] = {
        {SWORD, 0, 0, 12, 16}, {SWORD, 0, ITEM_PREFIX, 18, 22}, {SWORD, 0, ITEM_SUFFIX, 22, 26},
        {STAFF, 3, 0, 14, 22}, {STAFF, 2, 0, 7, 11}};
    Player player;
    player.EnterWorld();
    player.RunOnServer([&](ServerLink& link) {
        ServerClerk clerk(link);
        for (const auto& [weapon, rank, upgrade, least, most] : cases) {
            clerk.Equip(weapon);
            clerk.Find(weapon)->info.flags |= upgrade;
            link.world.Build().ranks[RAIN_MAKING] = rank;
            std::set<s32> damages;
            for (u32 i = 0; i < 200; ++i)
                damages.insert(ServerRollDamage(link, SERVER_PLAYER_AGENT));
            EXPECT_EQ(std::pair(*damages.begin(), *damages.rbegin()), std::pair(least, most));
        }
        clerk.Equip(SHIELD);
        ServerHurtFoe(link, SERVER_FOE, 10);
        ServerApproach(link, SERVER_FOE, [] {});
    });
    EXPECT_TRUE(player.WaitUntil([] { return AgentViewGetEnergyBar(SERVER_PLAYER_AGENT).maximum == 25 + 10; }));
    f32 left = 1;
    EXPECT_TRUE(player.WaitUntil([&] { return (left = AgentViewGetHealthBar(SERVER_PLAYER_AGENT).fraction) < 1; }));
    EXPECT_NEAR((1 - left) * SERVER_HEALTH, 70 - 24 - 12, 0.1) << "without the armour's part and the shield's";

    player.RunOnServer([](ServerLink& link) { link.visit.health = 300; });
    player.PressKey(EvtKey0 + 1);
    EXPECT_TRUE(player.WaitForLog("harm or healing     55, 1, 1, 0.125")) << "60 of 480, by catching his breath";
}

TEST(Play, CompanionsFightUntilTheFoeFalls) {                  // which changes its form meanwhile
    constexpr u32 seeker = 20, companions[] = {SERVER_HERO, SERVER_HIRELING, 100 + seeker};
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.RunOnServer([](ServerLink& link) {
        link.company = {.hasHireling = true, .players = {seeker}};
        link.world.Build().hasHero = true;
    });
    player.TravelTo(SERVER_MEADOW);
    std::set<u32> strike;
    const auto allStrike = [&] {
        for (u32 agent : companions)
            if (const CChar* figure = Find<CChar>(agent); figure && SlotGet(figure->Slot()).flags & SLOT_ARMS)
                strike.insert(agent);
        return strike.size() == std::size(companions);
    };
    f32 usual = 0;
    player.net.Do([&] { usual = AgentViewGetHeight(SERVER_FOE); });
    player.RunOnServer([](ServerLink& link) { ServerHurtFoe(link, SERVER_FOE, 1); });
    EXPECT_TRUE(player.WaitUntil(allStrike));
    EXPECT_TRUE(player.WaitUntil([&] { return AgentViewGetHeight(SERVER_FOE) > usual * 1.2f; }));
    EXPECT_TRUE(player.WaitUntil([] { return AgentViewGetHealthBar(SERVER_FOE).fraction == 0; }));
    EXPECT_TRUE(player.WaitUntil([&] { return AgentViewGetHeight(SERVER_FOE) == usual; }));
    strike.clear();
    player.net.Do([&] { allStrike(); });
    EXPECT_TRUE(strike.empty());
}

TEST(Play, AHeroStandsBesideTheWellAndNotInIt) {
    constexpr Vec2 well = {0, 180}, beside = {80, 0};
    constexpr f32 wellRadius = 55;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.RunOnServer([=](ServerLink& link) { link.visit.from = link.visit.to = {well.x + beside.x, well.y}; });
    player.net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(player.WaitUntil([] { return AgExists(SERVER_HERO); }));
    player.net.Do([=] { EXPECT_GT(Vec2Length(AgGetPosition2d(SERVER_HERO) - well), wellRadius); });
}

TEST(Play, AMissionIsWonWithAHeroAlong) {
    Player player;
    player.EnterWorld(SERVER_CAMP);
    player.net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(player.WaitUntil([] { return !PyCliGetHeroes(PARTY_OWN).empty(); }));
    player.SaveScreenshot("PlayCamp");
    player.Click("\"Begin the mission\"");
    ASSERT_TRUE(player.WaitUntil([] { return MsCliGetInstanceType() == MS_COMBAT && AgExists(SERVER_HERO); }));

    player.net.Do([] {
        GmViewOpenWindow(GM_WINDOW_QUESTS);
        CharCliSendAgentAction(SERVER_FOE, false);
    });
    player.Click("Mission goals");
    EXPECT_TRUE(player.WaitForText("Quiet a wisp, too"));
    player.SaveScreenshot("PlayMission");
    EXPECT_TRUE(player.WaitUntil([] {
        constexpr f32 near = 130;
        return std::ranges::count_if(std::array{SERVER_FOE, 80u, 81u, 82u, 83u}, [](u32 foe) {
                   return Vec2Length(AgGetPosition2d(foe) - AgGetPosition2d(SERVER_PLAYER_AGENT)) < near;
               }) >= 4;
    })) << "the wisps fight together";
    player.net.Do([] { GmViewCloseWindow(GM_WINDOW_QUESTS); });
    player.SaveScreenshot("PlayWisps");
    player.RunOnServer([](ServerLink& link) {
        ServerHurtFoe(link, 80, SERVER_NPC_HEALTH);
        EXPECT_TRUE(link.visit.hasBonus) << "it is a wisp like the others";
        link.visit.from = link.visit.to = {-200, -2000};
    });
    ASSERT_TRUE(player.WaitForText("You receive 800 experience"));
    EXPECT_TRUE(player.WaitForText("skill point."));
    player.SaveScreenshot("PlayWon");
    EXPECT_TRUE(player.WaitUntil([] { return MsCliGetInstanceType() == MS_OUTPOST; }));
}

namespace {

// The server knows where one can walk.
class OnTheGround : public testing::Test {
protected:
    void Pass(f32 seconds, const std::function<void()>& look = [] {}) {
        constexpr u32 frameMs = 40;
        for (f32 ms = 0; ms < seconds * 1000; ms += frameMs) {
            player.net.AdvanceTime(frameMs);
            look();
        }
    }
    void Put(Vec2 at) {
        player.RunOnServer([&](ServerLink& link) {
            link.visit.from = link.visit.to = {at.x, at.y};
            link.Send(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, at.x, at.y, 0);
        });
        Pass(0.1f);
    }
    void BeginsMission() {
        player.EnterWorld(SERVER_CAMP);
        player.RunOnServer([](ServerLink& link) { ServerEnterMap(link, SERVER_CAMP, true); });
        ASSERT_TRUE(player.WaitUntil([] { return MsCliGetInstanceType() == MS_COMBAT && AgExists(SERVER_FOE); }));
    }
    Vec2 Place() {                                  // as the server has it
        Vec2 at;
        player.RunOnServer([&](ServerLink& link) { at = ServerGetPlayerPosition(link.visit); });
        return at;
    }
    Vec3 Seen() {
        Vec3 at;
        player.net.Do([&] { at = AgentViewGetPosition(SERVER_PLAYER_AGENT); });
        return at;
    }
    f32 Apart() {
        const Vec3 seen = Seen();
        return Vec2Length(Place() - Vec2{seen.x, seen.y});
    }

    Player player;
};

// The server walks round houses, too: otherwise whoever runs against one comes out behind it.
TEST_F(OnTheGround, HousesAreInTheWay) {
    constexpr f32 longest = 100;                    // of the steps from one picture to the next, also of a slow machine
    player.EnterWorld();
    const auto runsAgainst = [&](const Vec2& hut) {
        Put(hut + Vec2{20, -250});
        bool wasBeside = false;
        Vec3 before = Seen();
        player.net.Window().KeyDown('W');           // to the north
        Pass(3, [&] {
            const Vec2 from = Place() - hut;
            EXPECT_GT(Vec2Length(from), 70) << "he is inside";
            wasBeside |= std::fabs(from.y) < 70;
            const Vec3 now = Seen();
            EXPECT_LT(Vec3Length(now - std::exchange(before, now)), longest);
        });
        player.net.Window().KeyUp('W');
        player.net.AdvanceTime(100);
        EXPECT_TRUE(wasBeside);
        EXPECT_GT(Place().y, hut.y) << "he has come past it";
    };
    for (const Vec2& hut : WORLD_HUTS)
        runsAgainst(hut);
    player.TravelTo(SERVER_LANDING);
    runsAgainst(WORLD_HUTS[1]);
}

TEST_F(OnTheGround, TheBridgeBearsWhoeverRunsOverIt) {
    constexpr f32 deck = WORLD_GROUND - BRIDGE_HEIGHT;
    player.EnterWorld(SERVER_LANDING);
    Put(LANDING_BRIDGE + Vec2{300, 10});
    player.net.Do([] { CharCliMoveDirection({-1, 0}, 1, 768, 0, true); });
    bool wasOnIt = false;
    Pass(3.5f, [&] {
        const Vec3 seen = Seen();
        const f32 fromMiddle = std::fabs(seen.x - LANDING_BRIDGE.x);
        wasOnIt |= fromMiddle < BRIDGE_HALF_DECK;
        if (fromMiddle < BRIDGE_HALF_DECK)
            EXPECT_NEAR(seen.z, deck, 3);
    });
    EXPECT_TRUE(wasOnIt);
    EXPECT_LT(Apart(), 3);
}

// The server answers between two of its ticks, too.
TEST_F(OnTheGround, WhoRunsAndClicksOnSomebodyGoesThereFromWhereHeIs) {
    constexpr f32 longest = 30;                     // of the steps from one picture to the next; 12 is usual
    player.EnterWorld();
    for (u32 i = 0; i < 8; ++i) {
        Put({0, -400});                             // nothing is in his way
        player.net.Do([] { CharCliWalkTo({300, -400, 0}); });
        Pass(0.5f + 0.04f * f32(i));
        player.net.Do([] { CharCliSendAgentFollow(SERVER_WARDEN); });
        Vec3 before = Seen();
        Pass(0.6f, [&] {
            const Vec3 now = Seen();
            EXPECT_LT(Vec3Length(now - std::exchange(before, now)), longest) << i;
        });
    }
}

TEST_F(OnTheGround, WhoIsKilledInARunLiesWhereHeFell) {
    player.EnterWorld();
    Put({120, 440});
    player.RunOnServer([](ServerLink& link) {
        link.visit.health = 1;
        ServerHurtFoe(link, SERVER_FOE, 1);
    });
    Pass(1);                                        // it has drawn back
    player.net.Do([] { CharCliWalkTo({120, -300, 0}); });
    ASSERT_TRUE(player.WaitUntil([] { return !CharacterObject::Own(); }));
    const Vec3 fallen = Seen();
    Pass(4);
    EXPECT_LT(Vec3Length(Seen() - fallen), 10);
}

TEST_F(OnTheGround, NobodyIsInTheWayOnceHeHasFallen) {
    player.EnterWorld();
    player.net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    Pass(3);
    u32 loot = 0;
    player.RunOnServer([&](ServerLink& link) {
        ServerHurtFoe(link, SERVER_FOE, SERVER_NPC_HEALTH);
        loot = link.visit.ground.begin()->first;
    });
    player.net.Do([&] { CharCliSendAgentAction3(loot, false); });
    Pass(1.5f);
    EXPECT_LT(Apart(), 3);
}

TEST_F(OnTheGround, WispsKeepApartWhenThePlayerBacksAway) {
    constexpr f32 least = 40;                       // so that each can be clicked
    BeginsMission();
    player.net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    Pass(4);
    for (u32 i = 0; i < 2; ++i) {
        player.net.Window().KeyDown('S');
        Pass(1);
        player.net.Window().KeyUp('S');
        Pass(4);
    }
    player.RunOnServer([&](ServerLink& link) {
        ASSERT_EQ(link.visit.foes.size(), 5u);
        for (const auto& [foe, state] : link.visit.foes)
            for (const auto& [other, otherState] : link.visit.foes)
                if (other != foe)
                    EXPECT_GT(Vec2Length(link.visit.places[foe] - link.visit.places[other]), least);
    });
}

TEST_F(OnTheGround, WispsStayOutOfTheHouseBesideThePlayer) {
    BeginsMission();
    for (const Vec2& hut : WORLD_HUTS) {
        Put(hut + Vec2{0, -170});
        player.RunOnServer([](ServerLink& link) {
            link.visit.health = SERVER_HEALTH;
            ServerHurtFoe(link, SERVER_FOE, 1);
        });
        Pass(5);
        player.RunOnServer([&](ServerLink& link) {
            for (const auto& [foe, state] : link.visit.foes)
                EXPECT_TRUE(ServerIsWalkable(link, link.visit.places[foe])) << foe;
        });
    }
}

}  // namespace
