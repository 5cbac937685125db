#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvManager.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCli.h"
#include "Host/HostThread.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerSocial.h"
#include "Practice/World.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmWalk.h"

#include <regex>

using namespace IAgentView;

// Plays the first minutes of a new player. The screenshots are for visual inspection.
TEST(Play, NewCharacterCompletesFirstQuest) {
    Player player;
    player.LogIn(u"new@practice");
    player.ClickThroughCreation();
    player.Type(u"Wren Ashby");
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.WaitForWorld()) << player.net.Log();
    player.SaveScreenshot("PlayBegin");

    const auto talkToWarden = [&] { player.net.Do([] { CharCliSendAgentAction2(SERVER_WARDEN, false); }); };
    talkToWarden();
    player.Click("What about the wisp?");
    ASSERT_TRUE(player.WaitForText("I will see to it."));
    player.SaveScreenshot("PlayOffer");
    player.Click("I will see to it.");
    EXPECT_TRUE(player.WaitForText("New quest: The Restless Wisp"));

    const auto waitForCounter = [&](u32 counter, u32 minimum) {
        return player.WaitUntil([=] { return CharCliGetCounter(counter) >= minimum; });
    };
    player.net.Do([] {
        AgentViewSelect(SERVER_FOE);
        CharCliSendAgentAction(SERVER_FOE, false);
    });
    EXPECT_TRUE(player.WaitUntil([] { return AgentViewGetHealthBar(SERVER_PLAYER_AGENT).fraction < 1; }))
        << "the foe fights back";
    player.SaveScreenshot("PlayFight");
    EXPECT_TRUE(waitForCounter(COUNTER_EXPERIENCE, 2260)) << "the foe is dead";
    player.SaveScreenshot("PlayLoot");
    for (u32 found = 0; found < 2; ++found) {
        u32 item = 0;
        ASSERT_TRUE(player.WaitUntil([&] { return item = AgentViewTargetNearest(AV_KIND_ITEM); }));
        player.net.Do([=] { CharCliSendAgentAction3(item, false); });
        EXPECT_TRUE(player.WaitUntil([=] { return !AgExists(item); }));
    }
    EXPECT_TRUE(player.WaitUntil([] { return ItCliGetGoldCharacter() == 1270 && ItCliGetBagItems(0)[7]; }));

    talkToWarden();
    player.Click("Take the reward");
    EXPECT_TRUE(player.WaitForText("You receive 500 experience and 200 gold"));
    player.SaveScreenshot("PlayReward");
    EXPECT_TRUE(waitForCounter(COUNTER_EXPERIENCE, 2760));
    player.PressKey('L');
    EXPECT_TRUE(player.WaitForText("Walk the south road to its end.")) << "the other quest is the current one now";
}

TEST(Play, PlayerRevivesAfterDeath) {
    Player player;
    player.EnterWorld();
    player.RunOnServer([](ServerLink& link) {
        link.visit.health = 20;
        ServerDamageFoe(link, SERVER_FOE, 10);
        ServerApproach(link, SERVER_FOE, [] {});
    });
    EXPECT_TRUE(player.WaitUntil([] { return !CharacterObject::Own(); })) << "the foe kills the player";
    EXPECT_TRUE(player.WaitForText("You have fallen."));
    player.SaveScreenshot("PlayDead");
    EXPECT_TRUE(
        player.WaitUntil([] { return CharacterObject::Own() && AgGetPosition2d(SERVER_PLAYER_AGENT) == Vec2(); }));
}

TEST(Play, EquipmentAffectsDamageAndEnergy) {
    enum : u32 { SWORD = 3, STAFF = 8, SHIELD, RAIN_MAKING = 11 };
    const struct { u32 weapon, rank, upgrade; s32 minimum, maximum; } cases[] = {
        {SWORD, 0, 0, 12, 16}, {SWORD, 0, ITEM_PREFIX, 18, 22}, {SWORD, 0, ITEM_SUFFIX, 22, 26},
        {STAFF, 3, 0, 14, 22}, {STAFF, 2, 0, 7, 11}};
    Player player;
    player.EnterWorld();
    player.RunOnServer([&](ServerLink& link) {
        ServerClerk clerk(link);
        for (const auto& [weapon, rank, upgrade, minimum, maximum] : cases) {
            clerk.Equip(weapon);
            clerk.Find(weapon)->info.flags |= upgrade;
            link.world.Build().ranks[RAIN_MAKING] = rank;
            std::set<s32> damages;
            for (u32 i = 0; i < 200; ++i)
                damages.insert(ServerRollDamage(link, SERVER_PLAYER_AGENT));
            EXPECT_EQ(std::pair(*damages.begin(), *damages.rbegin()), std::pair(minimum, maximum));
        }
        clerk.Equip(SHIELD);
        ServerDamageFoe(link, SERVER_FOE, 10);
        ServerApproach(link, SERVER_FOE, [] {});
    });
    EXPECT_TRUE(player.WaitUntil([] { return AgentViewGetEnergyBar(SERVER_PLAYER_AGENT).maximum == 25 + 10; }));
    f32 health = 1;
    EXPECT_TRUE(player.WaitUntil([&] {
        health = AgentViewGetHealthBar(SERVER_PLAYER_AGENT).fraction;
        return health < 1;
    }));
    EXPECT_NEAR((1 - health) * SERVER_HEALTH, 70 - 24 - 12, 0.1) << "reduced by the armour and the shield";

    player.RunOnServer([](ServerLink& link) { link.visit.health = 300; });
    player.PressKey(EvtKey0 + 1);
    EXPECT_TRUE(player.WaitForLog(
        StrFormat("float property with cause 55, %u, %u, 0.125", SERVER_PLAYER_AGENT, SERVER_PLAYER_AGENT)))
        << "Catch Your Breath heals 60 of 480";
}

// The foe changes its form during the fight.
TEST(Play, CompanionsFightUntilFoeDies) {
    constexpr u32 otherPlayer = 20, companions[] = {SERVER_HERO, SERVER_HIRELING, 100 + otherPlayer};
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.RunOnServer([](ServerLink& link) {
        link.company = {.hasHireling = true, .players = {otherPlayer}};
        link.world.Build().hasHero = true;
    });
    player.TravelTo(SERVER_MEADOW);
    std::set<u32> attackers;
    // Adds the companions that are attacking. Returns true once each of them has attacked.
    const auto updateAttackers = [&] {
        for (u32 agent : companions)
            if (const CChar* character = Find<CChar>(agent);
                character && SlotGet(character->Slot()).flags & SLOT_IS_ATTACK)
                attackers.insert(agent);
        return attackers.size() == std::size(companions);
    };
    const f32 usualHeight = player.Query([] { return AgentViewGetHeight(SERVER_FOE); });
    player.RunOnServer([](ServerLink& link) { ServerDamageFoe(link, SERVER_FOE, 1); });
    EXPECT_TRUE(player.WaitUntil(updateAttackers));
    EXPECT_TRUE(player.WaitUntil([&] { return AgentViewGetHeight(SERVER_FOE) > usualHeight * 1.2f; }));
    EXPECT_TRUE(player.WaitUntil([] { return AgentViewGetHealthBar(SERVER_FOE).fraction == 0; }));
    EXPECT_TRUE(player.WaitUntil([&] { return AgentViewGetHeight(SERVER_FOE) == usualHeight; }));
    attackers.clear();
    player.net.Do([&] { updateAttackers(); });
    EXPECT_TRUE(attackers.empty());
}

TEST(Play, HeroStandsNextToWellNotInside) {
    constexpr Vec2 well = {0, 180}, offset = {80, 0};
    constexpr f32 wellRadius = 55;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.RunOnServer([=](ServerLink& link) { link.visit.from = link.visit.to = {well.x + offset.x, well.y}; });
    player.net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(player.WaitUntil([] { return AgExists(SERVER_HERO); }));
    player.net.Do([=] { EXPECT_GT(Vec2Length(AgGetPosition2d(SERVER_HERO) - well), wellRadius); });
}

TEST(Play, MissionCanBeWonWithHero) {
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
    EXPECT_TRUE(player.WaitForText("Quiet one of the wisps, too"));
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
        constexpr u32 wispQuest = 2;
        ServerQuestState& state = link.world.questStates[link.world.player.name][wispQuest];
        state = ServerQuestState::Taken;
        ServerDamageFoe(link, 80, SERVER_NPC_HEALTH);
        EXPECT_TRUE(link.visit.hasBonus) << "any wisp counts for the bonus objective";
        EXPECT_EQ(state, ServerQuestState::Done) << "any wisp counts for the warden's quest, too";
        link.visit.from = link.visit.to = {-200, -2000};
    });
    ASSERT_TRUE(player.WaitForText("You receive 800 experience"));
    EXPECT_TRUE(player.WaitForText("skill point."));
    player.SaveScreenshot("PlayWon");
    EXPECT_TRUE(
        player.WaitUntil([] { return MsCliGetInstanceType() == MS_OUTPOST && CharCliGetCurrentQuest().quest; }));
    constexpr u32 roadQuest = 1;
    player.net.Do([] {
        EXPECT_FALSE(CharCliGetQuestFlags().Get(roadQuest)) << "the quest is about a road on another map";
        EXPECT_FALSE(CharCliGetCurrentQuest().point.IsSet()) << "the compass has nothing to show here";
    });
}

TEST(Play, PlayerWithFullBagsCanPickUpWhatStillFits) {
    constexpr u32 feathers = 14, featherLoot = 1;
    Player player;
    player.EnterWorld(SERVER_TOWN);
    const u32 gold = player.Query(ItCliGetGoldCharacter);
    player.RunOnServer([](ServerLink& link) {
        while (ServerClerk(link).Carry(ServerGetSword())) {}
        for (const ServerItem& item : {ServerGetSword(), ServerGetLoot(featherLoot), ServerGetGold(20)})
            ServerDropAtPlayer(link, item);
    });
    ASSERT_TRUE(player.WaitUntil([] { return AgentViewTargetNearest(AV_KIND_ITEM) != 0; }));
    player.PressKey(EvtKeySpace);
    EXPECT_TRUE(player.WaitForText("There is no room in your bags."));
    for (int i = 0; i < 2; ++i) {
        player.PressKey(EvtKeySpace);
        player.AdvanceTime(1500);
    }
    EXPECT_EQ(player.Query(ItCliGetGoldCharacter), gold + 20);
    EXPECT_EQ(player.Query([] { return ItCliGetItemQuantity(feathers); }), 5u);
}

TEST(Play, PickingUpWithFullBagsDoesNotLeadToAttack) {
    Player player;
    player.EnterWorld();
    player.RunOnServer([](ServerLink& link) {
        while (ServerClerk(link).Carry(ServerGetSword())) {}
        ServerDropAtPlayer(link, ServerGetSword());
    });
    ASSERT_TRUE(player.WaitUntil([] { return AgentViewTargetNearest(AV_KIND_ITEM) != 0; }));
    ASSERT_TRUE(player.WaitUntil([] { return AgentViewGetSecondaryTarget() == SERVER_FOE; }));
    for (int i = 0; i < 2; ++i) {
        player.PressKey(EvtKeySpace);
        player.AdvanceTime(500);
    }
    EXPECT_EQ(player.CountSent(REQUEST_PICK_UP), 2u);
    EXPECT_EQ(player.CountSent(REQUEST_ATTACK), 0u);
}

namespace {

// Tests in which the server has to know where characters can walk.
class WalkableAreaTest : public testing::Test, protected Player {
protected:
    explicit WalkableAreaTest(ServerOptions server = {}) : Player(0, std::move(server)) {}

    void Wait(f32 seconds, const std::function<void()>& inspect = [] {}) {
        constexpr u32 frameMs = 40;
        for (f32 ms = 0; ms < seconds * 1000; ms += frameMs) {
            net.AdvanceTime(frameMs);
            inspect();
        }
    }
    void PlacePlayer(Vec2 position) {
        RunOnServer([&](ServerLink& link) {
            link.visit.from = link.visit.to = {position.x, position.y};
            link.Send(MSG_AGENT_POSITION, SERVER_PLAYER_AGENT, position.x, position.y, 0);
        });
        Wait(0.1f);
    }
    void StartMission() {
        EnterWorld(SERVER_CAMP);
        RunOnServer([](ServerLink& link) { ServerEnterMap(link, SERVER_CAMP, true); });
        ASSERT_TRUE(WaitUntil([] { return MsCliGetInstanceType() == MS_COMBAT && AgExists(SERVER_FOE); }));
    }
    Vec2 GetServerPosition() {
        Vec2 position;
        RunOnServer([&](ServerLink& link) { position = ServerGetPlayerPosition(link.visit); });
        return position;
    }
    Vec3 GetShownPosition() {
        return Query([] { return AgentViewGetPosition(SERVER_PLAYER_AGENT); });
    }
    // Returns the distance between the character's positions on the server and on the screen.
    f32 GetPositionError() {
        const Vec3 shownPosition = GetShownPosition();
        return Vec2Length(GetServerPosition() - Vec2{shownPosition.x, shownPosition.y});
    }
};

// The server also routes characters around houses. Otherwise one that runs against a house would appear behind it.
TEST_F(WalkableAreaTest, HousesBlockMovement) {
    constexpr f32 maxStep = 100;                    // from one frame to the next, also on a slow machine
    EnterWorld();
    const auto runAgainst = [&](const Vec2& hut) {
        PlacePlayer(hut + Vec2{20, -250});
        bool wasNextToHut = false;
        Vec3 previousPosition = GetShownPosition();
        net.Window().KeyDown('W');                  // to the north
        Wait(3, [&] {
            const Vec2 offset = GetServerPosition() - hut;
            EXPECT_GT(Vec2Length(offset), 70) << "the character is inside the house";
            wasNextToHut |= std::fabs(offset.y) < 70;
            const Vec3 position = GetShownPosition();
            EXPECT_LT(Vec3Length(position - previousPosition), maxStep);
            previousPosition = position;
        });
        net.Window().KeyUp('W');
        net.AdvanceTime(100);
        EXPECT_TRUE(wasNextToHut);
        EXPECT_GT(GetServerPosition().y, hut.y) << "the character gets past the house";
    };
    for (const Vec2& hut : WORLD_HUTS)
        runAgainst(hut);
    TravelTo(SERVER_LANDING);
    runAgainst(WORLD_HUTS[1]);
}

TEST_F(WalkableAreaTest, CharactersRunOnTopOfBridge) {
    constexpr f32 deck = WORLD_GROUND - BRIDGE_HEIGHT;
    EnterWorld(SERVER_LANDING);
    PlacePlayer(LANDING_BRIDGE + Vec2{300, 10});
    net.Do([] { CharCliMoveDirection({-1, 0}, 1, 768, 0, true); });
    bool wasOnBridge = false;
    Wait(3.5f, [&] {
        const Vec3 position = GetShownPosition();
        const f32 distanceFromMiddle = std::fabs(position.x - LANDING_BRIDGE.x);
        wasOnBridge |= distanceFromMiddle < BRIDGE_HALF_DECK;
        if (distanceFromMiddle < BRIDGE_HALF_DECK)
            EXPECT_NEAR(position.z, deck, 3);
    });
    EXPECT_TRUE(wasOnBridge);
    EXPECT_LT(GetPositionError(), 3);
}

// The server may answer a request between two of its ticks. It must then use the character's current position, not that
// of the last tick.
TEST_F(WalkableAreaTest, FollowingWhileRunningStartsAtCurrentPosition) {
    constexpr f32 maxStep = 30;                     // from one frame to the next; 12 is usual
    EnterWorld();
    for (u32 i = 0; i < 8; ++i) {
        PlacePlayer({0, -400});                     // where nothing blocks the character
        net.Do([] { CharCliWalkTo({300, -400, 0}); });
        Wait(0.5f + 0.04f * f32(i));
        net.Do([] { CharCliSendAgentFollow(SERVER_WARDEN); });
        Vec3 previousPosition = GetShownPosition();
        Wait(0.6f, [&] {
            const Vec3 position = GetShownPosition();
            EXPECT_LT(Vec3Length(position - previousPosition), maxStep) << i;
            previousPosition = position;
        });
    }
}

TEST_F(WalkableAreaTest, CharacterKilledWhileRunningStaysInPlace) {
    EnterWorld();
    PlacePlayer({120, 440});
    RunOnServer([](ServerLink& link) {
        link.visit.health = 1;
        ServerDamageFoe(link, SERVER_FOE, 1);
    });
    Wait(1);                                        // until the foe has moved back
    net.Do([] { CharCliWalkTo({120, -300, 0}); });
    ASSERT_TRUE(WaitUntil([] { return !CharacterObject::Own(); }));
    const Vec3 deathPosition = GetShownPosition();
    Wait(4);
    EXPECT_LT(Vec3Length(GetShownPosition() - deathPosition), 10);
}

// Otherwise, the character would glide over the ground in the pose of its attack or spell.
TEST_F(WalkableAreaTest, WalkingEndsAttacksAndSpells) {
    const auto isActing = [] {
        const AnimSlot slot = Find<CChar>(SERVER_PLAYER_AGENT)->Slot();
        return slot >= SLOT_ATTACK_WAIT && slot <= SLOT_CAST_QUICK;
    };
    const struct Step { const char* name; std::function<void()> act; } starts[] = {
        {"attack", [&] { net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); }); }},
        {"spell", [&] { PressKey(EvtKey0 + 1); }},
    }, ends[] = {
        {"walk by keys", [&] { net.Window().KeyDown('W'); }},
        {"walk to a point", [&] { net.Do([] { CharCliWalkTo({150, -300, 0}); }); }},
        {"follow", [&] { net.Do([] { CharCliSendAgentFollow(SERVER_WARDEN); }); }},
        {"cancel", [&] { net.Do(CharCliSendRequest46); }},
    };
    EnterWorld();
    for (const Step& start : starts) {
        for (const Step& end : ends) {
            SCOPED_TRACE(start.name + std::string(", ") + end.name);
            PlacePlayer({150, 430});                // next to the foe
            start.act();
            EXPECT_TRUE(WaitUntil(isActing));
            end.act();
            Wait(0.4f);
            net.Do([&] { EXPECT_FALSE(isActing()); });
            net.Window().KeyUp('W');
            RunOnServer([](ServerLink& link) {
                EXPECT_TRUE(link.visit.busySkills.empty()) << "a cancelled spell doesn't recharge";
                ServerStopAgent(link, SERVER_PLAYER_AGENT);
            });
        }
    }

    PlacePlayer({150, 430});
    PressKey(EvtKey0 + 1);
    EXPECT_TRUE(WaitUntil([] { return CharCliSkillbarGetRecharge(SERVER_PLAYER_AGENT, 0) > 0; }));
    Wait(0.1f);
    net.Do([&] { EXPECT_TRUE(isActing()) << "the pose lasts longer than the spell"; });
    net.Window().KeyDown('W');
    Wait(0.1f);
    net.Do([&] { EXPECT_FALSE(isActing()); });
}

// The player gives the second order before the character has carried out the first one.
TEST_F(WalkableAreaTest, CharacterCarriesOutBothOrders) {
    enum Order { ATTACK, TALK, WALK, SPELL, OTHER_SPELL };
    constexpr Vec2 destination = {320, 100};
    const auto give = [&](Order order) {
        switch (order) {
        case ATTACK: return net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
        case TALK: return net.Do([] { CharCliSendAgentAction2(SERVER_WARDEN, false); });
        case WALK: return net.Do([=] { CharCliWalkTo({destination.x, destination.y, 0}); });
        case SPELL: return net.Do([] { CharCliUseSkill(SERVER_PLAYER_AGENT, 0, 0, false); });
        case OTHER_SPELL: return net.Do([] { CharCliUseSkill(SERVER_PLAYER_AGENT, 3, 0, false); });
        }
    };
    const auto isDone = [&](Order order) {
        const auto isRecharging = [&](u32 slot) {
            return Query([=] { return CharCliSkillbarGetRecharge(SERVER_PLAYER_AGENT, slot) > 0; });
        };
        switch (order) {
        case ATTACK: return Query([] { return AgentViewGetHealthBar(SERVER_FOE).fraction < 1; });
        case TALK: return net.Log().find("speaker") != std::string::npos;
        case WALK: return Vec2Length(GetServerPosition() - destination) < 3;
        case SPELL: return isRecharging(0);
        case OTHER_SPELL: return isRecharging(3);
        }
        return false;
    };
    const struct { Order first; u32 ms; Order second; const char* name; } cases[] = {
        {SPELL, 700, ATTACK, "the attack doesn't end the spell"},
        {SPELL, 700, TALK, "the walk to the warden doesn't end the spell"},
        {ATTACK, 700, SPELL, "the character walks on to the foe after the spell"},
        {TALK, 300, SPELL, "the character walks on to the warden after the spell"},
        {WALK, 300, SPELL, "the character walks on after the spell"},
        {SPELL, 0, OTHER_SPELL, "the other spell waits"},
    };
    EnterWorld();
    for (const auto& [first, ms, second, name] : cases) {
        SCOPED_TRACE(name);
        TravelTo(SERVER_MEADOW);                    // restores the foe and the skills
        PlacePlayer({150, 100});
        net.ClearLog();
        give(first);
        Wait(f32(ms) / 1000);
        EXPECT_FALSE(isDone(first));
        give(second);
        std::vector<Order> done;                    // in the order in which they have happened
        Wait(7, [&] {
            for (Order order : {first, second})
                if (!std::ranges::count(done, order) && isDone(order))
                    done.push_back(order);
        });
        EXPECT_EQ(done, first == SPELL ? std::vector({first, second}) : std::vector({second, first}));
    }
}

TEST_F(WalkableAreaTest, RepeatedOrdersDoNotChangeAttackSpeed) {
    constexpr u32 otherFoe = 80;
    constexpr f32 seconds = 4;                      // for three attacks, which hit after 0.65, 1.95 and 3.25 seconds
    const auto countHits = [&](f32 interval, const std::array<u32, 2>& foes, bool cancels = false) {
        RunOnServer([](ServerLink& link) {
            ServerCancelActions(link);
            link.visit.health = SERVER_HEALTH;
            for (auto& [foe, state] : link.visit.foes)
                state.health = SERVER_NPC_HEALTH;
        });
        PlacePlayer({150, 520});                    // next to both foes
        net.ClearLog();
        for (u32 i = 0; f32(i) * interval < seconds; ++i) {
            if (cancels)
                net.Do(CharCliSendRequest46);
            net.Do([&] { CharCliSendAgentAction(foes[i % foes.size()], false); });
            Wait(interval);
        }
        const std::regex hit(StrFormat("property +1, %u, ", SERVER_PLAYER_AGENT));
        const std::string log = net.Log();
        return std::distance(std::sregex_iterator(log.begin(), log.end(), hit), {});
    };
    StartMission();
    for (f32 interval : {0.3f, 0.6f, seconds}) {
        EXPECT_EQ(countHits(interval, {SERVER_FOE, SERVER_FOE}), 3) << interval;
        EXPECT_EQ(countHits(interval, {SERVER_FOE, otherFoe}), 3) << interval;
    }
    EXPECT_EQ(countHits(0.7f, {SERVER_FOE, SERVER_FOE}, true), 3) << "cancelled after each hit";
}

TEST_F(WalkableAreaTest, CharacterStopsToAwaitApproachingFoe) {
    EnterWorld();
    PlacePlayer({150, 300});
    RunOnServer([](ServerLink& link) {
        link.visit.places[SERVER_FOE] = {150, 900};
        ServerWalkAgent(link, SERVER_FOE, {150, 400});
    });
    net.Do([] { CharCliWalkTo({150, 900, 0}); });
    Wait(0.1f);
    net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    Wait(1);
    EXPECT_LT(GetServerPosition().y, 400) << "the character runs past the foe";
}

// A player who runs by key clicks on the ground behind a house.
TEST_F(WalkableAreaTest, ClickWhileRunningLeadsAroundCorners) {
    const Vec2 hut = WORLD_HUTS[0], destination = hut + Vec2{30, 200};
    EnterWorld();
    PlacePlayer(hut + Vec2{-40, -250});
    net.Window().KeyDown('W');
    Wait(0.2f);
    net.Do([=] { GmWalkTo({destination.x, destination.y, 0}); });
    net.Window().KeyUp('W');
    Wait(3);
    EXPECT_LT(Vec2Length(GetServerPosition() - destination), 3);
    EXPECT_LT(GetPositionError(), 3);
}

TEST_F(WalkableAreaTest, CharacterStandsStillToCast) {
    EnterWorld();
    net.Do([] { CharCliWalkTo({300, -400, 0}); });
    Wait(0.5f);
    PressKey(EvtKey0 + 1);
    Wait(0.3f);
    const Vec3 position = GetShownPosition();
    EXPECT_TRUE(WaitUntil([] { return CharCliSkillbarGetRecharge(SERVER_PLAYER_AGENT, 0) > 0; }));
    EXPECT_EQ(GetShownPosition(), position);
}

TEST_F(WalkableAreaTest, AttacksContinueAfterTurnAndSpell) {
    const auto waitForDamage = [&] {
        const f32 health = Query([] { return AgentViewGetHealthBar(SERVER_FOE).fraction; });
        return WaitUntil([=] { return AgentViewGetHealthBar(SERVER_FOE).fraction < health; });
    };
    const auto getSlot = [] { return Find<CChar>(SERVER_PLAYER_AGENT)->Slot(); };
    EnterWorld();
    net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    EXPECT_TRUE(waitForDamage());
    net.Window().KeyDown('A');
    Wait(0.2f);
    net.Window().KeyUp('A');
    Wait(0.2f);
    EXPECT_TRUE(waitForDamage());
    PressKey(EvtKey0 + 1);
    EXPECT_TRUE(WaitUntil([=] { return getSlot() == SLOT_CAST_WAIT_SELF; }));
    Wait(1.5f, [&] {
        net.Do([=] { EXPECT_FALSE(getSlot() >= SLOT_ATTACK && getSlot() <= SLOT_SKILL_ATTACK); });
    });
    EXPECT_TRUE(waitForDamage());
}

class SlowServerTest : public WalkableAreaTest {
protected:
    SlowServerTest() : WalkableAreaTest({.lagMs = 300}) {}
};

// When the attack begins, the character is still on the last steps of its walk away from the foe.
TEST_F(SlowServerTest, CharacterTurnsToFoeAfterWalk) {
    EnterWorld();
    PlacePlayer({150, 540});                        // to the north of the foe
    net.Window().KeyDown('W');
    Wait(0.16f);
    net.Window().KeyUp('W');
    net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    Wait(1.5f);
    EXPECT_LT(Query([] { return AgGetDirection(SERVER_PLAYER_AGENT).y; }), 0);
}

TEST_F(WalkableAreaTest, AttackSkillsBeginNextToFoe) {
    constexpr u32 skill = 3211, copy = 0;
    const auto getFoeHealth = [] { return AgentViewGetHealthBar(SERVER_FOE).fraction; };
    EnterWorld();
    RunOnServer([](ServerLink& link) { ServerLearnSkill(link, skill); });
    PlacePlayer({150, 100});
    net.Do([] { CharMsgSend45(SERVER_FOE, skill, copy, false); });
    EXPECT_TRUE(WaitUntil([=] { return getFoeHealth() < 1; }));
    EXPECT_GT(GetServerPosition().y, 390);
    const f32 health = Query(getFoeHealth);
    EXPECT_TRUE(WaitUntil([=] { return getFoeHealth() < health; })) << "the attacks end after the skill";
}

TEST_F(WalkableAreaTest, CompanionsAndFoesStandStillToAttack) {
    u32 glidingFrames = 0, attackFrames = 0;
    const auto countFrames = [&] {
        net.Do([&] {
            for (u32 agent : {SERVER_HERO, SERVER_FOE}) {
                const AnimSlot slot = Find<CChar>(agent)->Slot();
                const bool isAttacking = slot >= SLOT_ATTACK && slot <= SLOT_ATTACK_AGAIN;
                attackFrames += isAttacking;
                glidingFrames += isAttacking && AgGetVelocity(agent) != Vec2();
            }
        });
    };
    EnterWorld(SERVER_TOWN);
    RunOnServer([](ServerLink& link) { link.world.Build().hasHero = true; });
    TravelTo(SERVER_MEADOW);
    PlacePlayer({0, -700});
    Wait(4);                                        // until the hero has followed
    PlacePlayer({150, 430});
    Wait(1.5f);
    RunOnServer([](ServerLink& link) { ServerDamageFoe(link, SERVER_FOE, 1); });
    Wait(5, countFrames);
    PlacePlayer({150, 0});                          // the foe follows
    Wait(5, countFrames);
    PlacePlayer({0, -900});                         // the foe returns, and is attacked again on the way
    EXPECT_TRUE(WaitUntil([] { return AgGetVelocity(SERVER_FOE) != Vec2(); }));
    PlacePlayer({150, 430});
    RunOnServer([](ServerLink& link) { ServerDamageFoe(link, SERVER_FOE, 1); });
    Wait(4, countFrames);
    EXPECT_GT(attackFrames, 0);
    EXPECT_EQ(glidingFrames, 0);
}

TEST_F(WalkableAreaTest, DeadCharactersDoNotBlockMovement) {
    EnterWorld();
    net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    Wait(3);
    u32 loot = 0;
    RunOnServer([&](ServerLink& link) {
        ServerDamageFoe(link, SERVER_FOE, SERVER_NPC_HEALTH);
        loot = link.visit.ground.begin()->first;
    });
    net.Do([&] { CharCliSendAgentAction3(loot, false); });
    Wait(1.5f);
    EXPECT_LT(GetPositionError(), 3);
}

TEST_F(WalkableAreaTest, WispsStayApartWhenPlayerBacksAway) {
    constexpr f32 minDistance = 40;                 // so that the player can click on each
    StartMission();
    net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    Wait(4);
    for (u32 i = 0; i < 2; ++i) {
        net.Window().KeyDown('S');
        Wait(1);
        net.Window().KeyUp('S');
        Wait(4);
    }
    RunOnServer([&](ServerLink& link) {
        ASSERT_EQ(link.visit.foes.size(), 5u);
        for (const auto& [foe, state] : link.visit.foes)
            for (const auto& [other, otherState] : link.visit.foes)
                if (other != foe)
                    EXPECT_GT(Vec2Length(link.visit.places[foe] - link.visit.places[other]), minDistance);
    });
}

// Wisps fly through houses, where the player's character can't follow them.
TEST_F(WalkableAreaTest, WispThatDiesInHouseReturnsHomeWhenRevived) {
    EnterWorld();
    RunOnServer([](ServerLink& link) {
        link.visit.places[SERVER_FOE] = WORLD_HUTS[0];
        ServerDamageFoe(link, SERVER_FOE, SERVER_NPC_HEALTH);
    });
    Wait(12);
    net.Do([] { CharCliSendAgentAction(SERVER_FOE, false); });
    EXPECT_TRUE(WaitUntil([] { return AgentViewGetHealthBar(SERVER_FOE).fraction < 1; }));
}

TEST_F(WalkableAreaTest, WispsStayOutOfHouseNextToPlayer) {
    StartMission();
    for (const Vec2& hut : WORLD_HUTS) {
        PlacePlayer(hut + Vec2{0, -170});
        RunOnServer([](ServerLink& link) {
            link.visit.health = SERVER_HEALTH;
            ServerDamageFoe(link, SERVER_FOE, 1);
        });
        Wait(5);
        RunOnServer([&](ServerLink& link) {
            for (const auto& [foe, state] : link.visit.foes)
                EXPECT_TRUE(ServerIsWalkable(link, link.visit.places[foe])) << foe;
        });
    }
}

}  // namespace
