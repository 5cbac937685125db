#include "Engine/Agent/AgApi.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliObserve.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CharProperty.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstSkill.h"
#include "Item/ItCli.h"
#include "Item/ItCliServer.h"
#include "Practice/ServerCodes.h"
#include "Tests/Game/Client/ClientStage.h"
#include "Tests/Seed.h"

// What the game server says about characters, and what the windows then hear and find.

namespace {

constexpr u32 OWN = 1, PLAYER = 1, GROUP = 1, OTHER = 5, CREATURE = 0x20000000, PERSON = 0x30000000;
constexpr u32 START = 1000;
using List = std::vector<u32>;

class Characters : public ClientStage {
protected:
    void Place(u32 agent, u32 kindWord, u32 group, f32 x = 1000, f32 y = 1000) {
        constexpr u32 character = 1, collides = 5;
        constexpr f32 none = 0;
        GetServer().Send(MSG_AGENT, agent, kindWord, character, collides, x, y, 0u, 1.0f, none, 1u, 288.0f, 1.0f, 24.0f,
                         group, 12.0f, 0u, 0u, START, 0u, none, none, x, y, 0u, 0u, x, y, 0u);
    }
    // A creature like the server's first.
    void PlaceCreature(u32 agent, u32 group, u32 flags = 0) {
        GetServer().Send(MSG_CHARACTER, agent, 0xA000u, 0u, 0x64000000u, 0u, flags, 0u, 3u, u"\x103");
        Place(agent, CREATURE + agent, group);
    }
    void AgentsMove(u32 ms) {
        for (u32 passed = 0; passed < ms; passed += 50) {
            Send(MSG_TICK, 50u);
            AgTick(50);
        }
    }
    // What the server tells of the player when the map is loaded.
    std::string Enter() {
        const u32 appearance = CharCliPackAppearance(CHAR_PROFESSION, 1) | CharCliPackAppearance(CHAR_SEX, 1);
        AgSetMapBounds({0, 0, 8192, 8192});
        GetServer().Send(MSG_TIME, START);
        GetServer().Send(MSG_OWN_GROUP, GROUP);
        GetServer().Send(MSG_OWN_NAME, u"\x108\x107" u"Ann\x1");
        GetServer().Send(MSG_PLAYER_NAME, PLAYER, u"Ann");
        GetServer().Send(MSG_PLAYER, PLAYER, OWN, appearance, 0u, 0u, 0u, u"Ann");
        Place(OWN, PERSON + PLAYER, GROUP);
        GetServer().Send(MSG_PROFESSIONS, OWN, 1u, 0u, 0u);
        for (const auto& [kind, value] : {std::pair(36u, 1u), {41u, 25u}, {42u, 480u}})
            GetServer().Send(MSG_PROPERTY, kind, OWN, value);
        GetServer().Send(MSG_EQUIPMENT, OWN, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u);
        GetServer().Send(MSG_SKILL_BAR, OWN, List{1, 100, 0, 0, 0, 0, 0, 0}, List(8), 1u);
        GetServer().Send(MSG_LEARNT_SKILLS, List{2, 0, 0, 1 << 4});
        return Send(MSG_AGENT_EVENT, OWN, 3u);
    }
};

std::string Plain(const char16_t* coded) {
    std::string text;
    for (; coded && *coded; ++coded) {
        if (*coded >= ' ' && *coded < 0x7F)
            text += char(*coded);
    }
    return text;
}

}  // namespace

TEST_F(Characters, ThePlayerEntersTheWorld) {
    Watch(UI_MSG_AGENT_INIT_REPORTING, "ready");
    Watch(UI_MSG_OWN_PLAYER, "you are", "=");
    EXPECT_EQ(CharCliGetOwnAgentId(), 0u);
    EXPECT_EQ(Enter(), "ready; you are 1");

    EXPECT_EQ(CharCliGetOwnAgentId(), OWN);
    EXPECT_EQ(Plain(CharCliGetAgentName(OWN)), "Ann");
    EXPECT_EQ(CharCliGetAgentLevel(OWN), 1u);
    EXPECT_EQ(CharCliGetPrimaryProfession(OWN), 1u);
    EXPECT_EQ(CharCliGetAgentRelation(OWN), CHAR_RELATION_ALLY);
    EXPECT_EQ(CharCliGetSkillbarSlot(OWN, 1).skill, 100u);
    EXPECT_EQ(CharCliIsSkillUnlocked(100), 1u);
    EXPECT_EQ(CharCliIsSkillUnlocked(99), 0u);

    // Another player, and creatures on either side
    GetServer().Send(MSG_PLAYER, 2u, 2u, 0u, 0u, 0u, 0u, u"Bob");
    Place(2, PERSON + 2, GROUP);
    PlaceCreature(OTHER, 77);
    PlaceCreature(6, GROUP);
    EXPECT_EQ(CharCliFindPlayerByName(u"Bob"), 2u);
    EXPECT_EQ(CharCliGetAgentRelation(2), CHAR_RELATION_ALLY);
    EXPECT_EQ(CharCliGetAgentRelation(OTHER), CHAR_RELATION_ENEMY);
    EXPECT_EQ(CharCliGetAgentRelation(6), CHAR_RELATION_FRIEND);
    EXPECT_EQ(CharCliGetAgentLevel(OTHER), 3u);
    EXPECT_TRUE(CharCliAgentMatchesTarget(SKILL_ON_FOE, OTHER));
    EXPECT_FALSE(CharCliAgentMatchesTarget(SKILL_ON_FRIEND, OTHER));
    constexpr u32 dead = 0x10;
    Send(MSG_AGENT_STATE, OTHER, dead);
    EXPECT_FALSE(CharCliAgentMatchesTarget(SKILL_ON_FOE, OTHER));

    // Who left and came back has another number.
    GetServer().Send(MSG_AGENT_REMOVED, 2u);
    GetServer().Send(MSG_PLAYER_NAME, 3u, u"Bob");
    GetServer().Send(MSG_PLAYER, 3u, 7u, 0u, 0u, 0u, 0u, u"Bob");
    Place(7, PERSON + 3, GROUP);
    EXPECT_EQ(CharCliFindPlayerByName(u"Bob"), 3u);

    // The next map knows nobody.
    AgRemoveAll(true);
    CharCliReset();
    EXPECT_EQ(CharCliGetOwnAgentId(), 0u);
    EXPECT_EQ(CharCliFindPlayerByName(u"Bob"), 0u);
    EXPECT_EQ(CharCliIsSkillUnlocked(100), 0u);
}

TEST_F(Characters, TurnToTheirTargetIfTheyCan) {
    Enter();
    for (const auto& [flags, turned] : {std::pair(0u, true), {u32(CHAR_CANNOT_TURN), false}}) {
        PlaceCreature(OTHER, 77, flags);
        Place(6, PERSON + PLAYER, 77, 1000, 1500);
        const Vec2 before = AgGetDirection(OTHER);
        Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, OTHER, 6u, 0u);
        AgTick(3000);
        EXPECT_EQ(AgGetDirection(OTHER) != before, turned) << flags;
        AgRemoveAll(true);
        CharCliReset();
    }
}

// Who comes too late for the server is sent back by it, and goes on again.
TEST_F(Characters, LookWhereTheyGoAlsoAfterTheServerHasTurnedThem) {
    constexpr Vec2 north{0, 1};
    Enter();
    for (u32 i = 0; i < 2; ++i) {
        CharCliMoveDirection(north, 1, 500, 0, true);
        AgTick(100);
        EXPECT_EQ(AgGetDirection(OWN), north) << i;
        CharCliReportPosition();
        GetServer().Send(MSG_AGENT_POSITION, OWN, 1000.0f, 3000.0f, 0u);
        GetServer().Send(MSG_AGENT_SPEED, OWN, 1.0f, u32(AG_FACING_FORWARD));
        Send(MSG_AGENT_WALK, OWN, 1000.0f, 1000.0f, 0u, 0u);
        AgTick(100);
        EXPECT_NE(AgGetDirection(OWN), north);
    }
}

// On the way to a foe, which the server finds, and also before it has answered
TEST_F(Characters, StopAtOnceWithEscape) {
    Enter();
    PlaceCreature(OTHER, 77);
    for (u32 ms : {200, 0}) {
        CharCliReportPosition();
        CharCliSendAgentAction2(OTHER, false);
        if (ms) {
            Send(MSG_AGENT_WALK, OWN, 1000.0f, 9000.0f, 0u, 0u);
            AgTick(s32(ms));
            EXPECT_NE(AgGetVelocity(OWN), Vec2());
        }
        const MapPoint place = AgGetPosition(OWN);
        CharCliSendRequest46();
        CharCliReportPosition();
        if (!ms)
            Send(MSG_AGENT_WALK, OWN, 1000.0f, 9000.0f, 0u, 0u);
        AgentsMove(300);
        EXPECT_EQ(AgGetPosition(OWN), place) << ms;
        Send(MSG_AGENT_POSITION, OWN, place.x, place.y, 0u);
    }
}

TEST_F(Characters, LookAtTheirFoeAlsoAfterEscape) {
    constexpr Vec2 away{0, 1};
    Enter();
    CharCliSetAutoFacing(true);
    PlaceCreature(OTHER, 77);
    CharCliSetWantedDirection(away);
    CharCliMoveDirection(away, 1, 500, 0, true);
    AgentsMove(200);
    CharCliReportPosition();
    AgentsMove(1000);
    Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, OWN, OTHER, 0u);
    AgentsMove(2000);
    CharCliSendRequest46();
    CharCliReportPosition();
    AgentsMove(2000);
    EXPECT_NEAR(AgGetDirection(OWN).y, -1, 1e-3);
}

TEST_F(Characters, WhatHeWantsStandsUntilTheServerAnswers) {
    constexpr u32 hero = 3, title = 4, track = 7;
    Enter();
    PlaceCreature(OTHER, GROUP);
    GetServer().Send(MSG_HERO_AVAILABLE, hero, 20u, 1u, 2u, 0u, 0u, 0u, 0u);
    GetServer().Send(MSG_HERO_ACTIVATED, hero, OTHER, 9u, 1u);
    GetServer().Send(MSG_TITLE, title, 0u, 5u, track, 0u, 2u, 9u, 0u, 0u, u"\x101", u"\x102");
    Watch(UI_MSG_HERO_FLAG_SET, "flag", "-p");
    Watch(UI_MSG_PLAYER_TITLE, "title", "uu");

    CharCliSendCompassMarker(OTHER, {100, 200});
    EXPECT_EQ(TakeEvents(), "flag (100 200 0)");
    CharCliSendCompassMarker(OTHER, {300, 200});
    EXPECT_EQ(TakeEvents(), "flag (300 200 0)");
    EXPECT_EQ(Send(MSG_HERO_FLAG, OTHER, 100.f, 200.f, 0u), "") << "the answer to the first";
    EXPECT_EQ(CharCliGetHeroFlag(OTHER), (MapPoint{300, 200}));
    AdvanceTime(6000);
    EXPECT_EQ(TakeEvents(), "flag (100 200 0)") << "the second was never answered";

    CharCliSendCommandMode(OTHER, HERO_AVOID);
    EXPECT_EQ(CharCliGetHeroMode(OTHER), u32(HERO_AVOID));
    CharCliSendCommandTarget(OTHER, 6);
    EXPECT_EQ(CharCliGetHeroTarget(OTHER), 6u);
    Send(MSG_HERO_TARGET, OTHER, 0u);
    EXPECT_EQ(CharCliGetHeroTarget(OTHER), 0u) << "refused";

    CharCliSendRequest93(title);
    EXPECT_EQ(TakeEvents(), "title 1 7");
    EXPECT_EQ(CharCliGetPlayerGroupValue(PLAYER), track);
    EXPECT_EQ(Send(MSG_WORN_TITLE, PLAYER, 0u), "title 1 0");

    // Two pieces of equipment, one after the other
    CharCliSendEquipVisibility(0b0001, 0b0011);
    CharCliSendEquipVisibility(0b0100, 0b1100);
    Send(MSG_SHOWN_EQUIPMENT, 0b0001u, 0b0011u);
    EXPECT_EQ(CharCliGetEquipVisibility(), 0b0101u);
    AgRemoveAll(true);
    CharCliReset();
    EXPECT_EQ(CharCliGetEquipVisibility(), 0b0001u) << "that was the last character's wish";
}

TEST_F(Characters, TheSkillBarFollowsTheServer) {
    Enter();
    Watch(UI_MSG_SKILL_PENDING, "pending", "-uub");
    Watch(UI_MSG_SKILL_ACTIVE, "active", "-uub");
    Watch(UI_MSG_SKILL_RECHARGE, "recharge", "-uuff");
    Watch(UI_MSG_SKILLBAR_CHANGED, "bar", "=");
    Watch(UI_MSG_ADRENALINE_CHANGED, "adrenaline", "=");

    // One use after another, of the same skill
    CharCliUseSkill(OWN, 0, 0, false);
    CharCliUseSkill(OWN, 0, 0, false);
    EXPECT_EQ(TakeEvents(), "pending 1 0 yes");
    EXPECT_EQ(Send(MSG_SKILL_ACTIVATED, OWN, 1u, 0u), "active 1 0 yes");
    EXPECT_EQ(Send(MSG_SKILL_ACTIVATED, OWN, 100u, 0u), "active 1 0 no; active 100 0 yes");
    CharCliSkillbarMoveSlot(OWN, 1, 6);
    EXPECT_TRUE(CharCliSkillbarIsSlotActive(OWN, 6));
    CharCliSkillbarMoveSlot(OWN, 6, 1);
    EXPECT_EQ(TakeEvents(), "bar 1; bar 1");
    EXPECT_EQ(Send(MSG_SKILL_ACTIVATION_ENDED, OWN), "active 100 0 no");
    EXPECT_EQ(Send(MSG_SKILL_PENDING_ENDED, OWN, 1u, 0u), "");
    EXPECT_TRUE(CharCliSkillbarIsSlotPending(OWN, 0));
    EXPECT_EQ(Send(MSG_SKILL_PENDING_ENDED, OWN, 1u, 0u), "pending 1 0 no");
    EXPECT_EQ(Send(MSG_SKILL_PENDING_ENDED, OWN, 1u, 0u), "");

    EXPECT_EQ(Send(MSG_SKILL_RECHARGE, OWN, 1u, 0u, 4u), "recharge 1 0 4 4");
    AdvanceTime(1500);
    EXPECT_NEAR(CharCliSkillbarGetRecharge(OWN, 0), 2500, 20);
    CharCliUseSkill(OWN, 0, 0, false);                          // not yet
    EXPECT_EQ(TakeEvents(), "");
    // It keeps its recharge in another slot.
    EXPECT_EQ(Send(MSG_SKILL_BAR, OWN, List{0, 0, 100, 1}, List(4), 0u), "bar 1");
    EXPECT_NEAR(CharCliSkillbarGetRecharge(OWN, 3), 2500, 20);
    AdvanceTime(5000);                                          // only the server ends it
    EXPECT_NE(CharCliSkillbarGetRecharge(OWN, 3), 0u);
    Send(MSG_SKILL_READY, OWN, 1u, 0u);
    EXPECT_EQ(CharCliSkillbarGetRecharge(OWN, 3), 0u);
    EXPECT_EQ(Send(MSG_SKILL_DISABLED, OWN, 1u, 0u), "recharge 1 0 inf inf");
    EXPECT_EQ(CharCliSkillbarGetRecharge(OWN, 3), SKILL_RECHARGE_NEVER);
    EXPECT_EQ(Send(MSG_SKILL_READY, OWN, 1u, 0u), "recharge 1 0 0 0");      // an early end is told

    EXPECT_EQ(Send(MSG_ADRENALINE, OWN, 100u, 0u, 60u), "adrenaline 1");
    EXPECT_EQ(CharCliSkillbarGetShownAdrenaline(OWN, 2), 60u);
    EXPECT_EQ(Send(MSG_ADRENALINE_SPENT, OWN, 1u, 0u), "adrenaline 1");          // another one was used
    EXPECT_EQ(Send(MSG_ADRENALINE_SPENT, OWN, 99u, 0u), "");                     // and one that isn't in the bar
    EXPECT_EQ(CharCliSkillbarGetShownAdrenaline(OWN, 2), 35u);

    // Skills and bars that there are not
    EXPECT_EQ(Send(MSG_SKILL_IN_SLOT, OWN, 9u, 1u, 0u), "");
    EXPECT_EQ(Send(MSG_SKILL_IN_SLOT, OWN, 0u, 60'000u, 0u), "");
    EXPECT_EQ(Send(MSG_SKILL_BAR, OTHER, List{1}, List{0}, 0u), "");
    EXPECT_EQ(Send(MSG_SKILL_RECHARGE, OTHER, 1u, 0u, 4u), "");
}

TEST_F(Characters, AttributesChangeAtOnceAndAreConfirmed) {
    constexpr u32 strength = 17, axe = 18;                      // of profession 1
    Enter();
    Watch(UI_MSG_ATTRIBUTE_FREE_POINTS, "free", "-u");
    GetServer().Send(MSG_ATTRIBUTES_BEGIN, OWN, 10u, 200u);
    GetServer().Send(MSG_ALL_RANKS, OWN, List{strength, axe, 2, 1, 3, 1});
    EXPECT_EQ(CharCliAttribGetEntry(OWN, strength).effectiveRank, 3);
    EXPECT_EQ(CharCliAttribGetEntry(OWN, strength).cost, 3u);

    ASSERT_TRUE(CharCliAttribRaise(OWN, strength));
    ASSERT_TRUE(CharCliAttribRaise(OWN, strength));
    EXPECT_EQ(TakeEvents(), "free 7; free 3");
    EXPECT_FALSE(CharCliAttribRaise(OWN, strength));            // it would take 5
    ASSERT_TRUE(CharCliAttribLower(OWN, axe));
    EXPECT_EQ(TakeEvents(), "free 4");
    EXPECT_EQ(CharCliAttribGetFreePoints(OWN), 4u);

    // The server takes the first, says what is so now, and then confirms. What is still open stays on top of it.
    EXPECT_EQ(Send(MSG_FREE_POINTS, OWN, 7u), "free 7");
    Send(MSG_RANK, OWN, strength, 3u, 4u);
    Send(MSG_RANK_CHANGED, OWN, 0u);
    EXPECT_EQ(CharCliAttribGetEntry(OWN, strength).rank, 4);
    EXPECT_EQ(CharCliAttribGetEntry(OWN, strength).effectiveRank, 5);
    EXPECT_EQ(CharCliAttribGetFreePoints(OWN), 4u);
    Send(MSG_RANK_CHANGED, OWN, 7u);                                          // never asked for
    EXPECT_EQ(CharCliAttribGetEntry(OWN, strength).rank, 4);

    // A new set leaves out what it doesn't name.
    constexpr u32 foreign = 5;
    Watch(UI_MSG_ATTRIBUTE_REMOVED, "removed", "-u");
    Send(MSG_ALL_RANKS, OWN, List{axe, foreign, 0, 2, 0, 2});
    EXPECT_EQ(Send(MSG_ALL_RANKS, OWN, List{axe, 0, 0}).find("removed 5"), 0u);

    // Another profession has others.
    GetServer().Send(MSG_ALL_RANKS, OWN, List{axe, 0, 0});
    EXPECT_NE(Send(MSG_PROFESSIONS, OWN, 4u, 0u, 0u).find("removed 18"), std::string::npos);
}

TEST_F(Characters, QuestsComeAndGo) {
    Watch(UI_MSG_QUEST_ADDED, "added", "upu");
    Watch(UI_MSG_QUEST_DETAILS, "details", "u");
    Watch(UI_MSG_QUEST_REMOVED, "removed", "=");
    Watch(UI_MSG_QUEST_UPDATED, "now", "upu");
    Watch(UI_MSG_QUEST_ACTIVE, "shows", "upu");
    EXPECT_EQ(Send(MSG_QUEST, 12u, 10.0f, 20.0f, 0u, 796u, 0u, u"\x101", u"\x102", u"\x103", 0u),
              "added 12 (10 20 0) 796");
    EXPECT_EQ(Send(MSG_UNPLACED_QUEST, 7u, 0u, u"\x101", u"\x102", u"\x103", 0u), "added 7 (inf inf 0) 877");
    EXPECT_EQ(CharCliGetCurrentQuest().quest, 12u);
    QuestDetails details;
    EXPECT_FALSE(CharCliGetQuestDetails(7, details));
    EXPECT_EQ(Send(MSG_QUEST_TEXTS, 7u, u"\x104", u"\x105"), "details 7");
    EXPECT_TRUE(CharCliGetQuestDetails(7, details));
    EXPECT_EQ(Send(MSG_QUEST_CURRENT, 7u, 1.0f, 2.0f, 0u, 5u), "now 7 (1 2 0) 5");
    EXPECT_EQ(Send(MSG_QUEST_MARKER_MOVED, 12u, 3.0f, 4.0f, 0u, 5u), "");    // not the current one
    EXPECT_EQ(Send(MSG_QUEST_MARKER_MOVED, 7u, 3.0f, 4.0f, 0u, 5u), "shows 7 (3 4 0) 5");

    u32 cursor = 0;
    EXPECT_EQ(CharCliNextQuestId(cursor), 7u);
    EXPECT_EQ(CharCliNextQuestId(cursor), 12u);
    EXPECT_EQ(CharCliNextQuestId(cursor), QUEST_NONE);
    EXPECT_EQ(Send(MSG_QUEST_COMPLETE, 7u), "removed 7");
    EXPECT_TRUE(CharCliGetQuestFlags().Get(7));
    EXPECT_FALSE(CharCliGetCurrentQuest().quest);
    EXPECT_EQ(Send(MSG_QUEST_TEXTS, 7u, u"\x104", u"\x105"), "");            // it is gone
}

TEST_F(Characters, TheQuestAfterTheChosenOneIsFollowed) {
    const auto follows = [this](u32 quest) {
        GetServer().Send(MSG_QUEST_CURRENT, quest, 1.0f, 2.0f, 0u, 5u);
        return CharCliGetCurrentQuest().quest == quest;
    };
    for (u32 quest : {7u, 12u})
        GetServer().Send(MSG_QUEST, quest, 10.0f, 20.0f, 0u, 796u, 0u, u"\x101", u"\x102", u"\x103", 0u);
    CharCliSetCurrentQuest(7);
    EXPECT_FALSE(follows(12)) << "the answer to an earlier choice";
    GetServer().Send(MSG_QUEST_REMOVED, 7u);
    EXPECT_TRUE(follows(12));
}

TEST_F(Characters, WhatIsTakenAwayIsNoLongerInHisHands) {
    constexpr u32 burden = 70;
    Enter();
    Watch(UI_MSG_BUNDLE_TAKEN, "takes", "uu");
    Watch(UI_MSG_BUNDLE_DROPPED, "drops", "=");
    for (const bool isGoneFirst : {false, true}) {
        ItCliOnItem(burden, 0, ITEM_TYPE_BUNDLE, 0, 0, ITEM_NO_RECIPE, 0, 0, 1);
        EXPECT_EQ(Send(MSG_EQUIPMENT_PIECE, OWN, 0u, burden), "takes 1 70");
        if (isGoneFirst)
            GetServer().Send(MSG_ITEM_REMOVED, burden);
        EXPECT_EQ(Send(MSG_EQUIPMENT_PIECE, OWN, 0u, 0u), "drops 1");
    }
}

TEST_F(Characters, LongTextsComeInPieces) {
    Enter();
    Watch(UI_MSG_CHAT_PLAYER, "said", "ut--u");
    Watch(UI_MSG_CHAT_LINE, "line", "ut");
    Watch(UI_MSG_NPC_TALK, "talk", "-ut");
    GetServer().Send(MSG_TEXT, u"\x108\x107" u"Hello, ");
    EXPECT_EQ(Send(MSG_TEXT, u"world\x1"), "");
    EXPECT_EQ(Send(MSG_TEXT_FROM_PLAYER, PLAYER, 3u), "said 3 Hello, world 0");
    EXPECT_EQ(Send(MSG_TEXT_FROM_PLAYER, PLAYER, 3u), "");                      // it was said once
    GetServer().Send(MSG_TEXT, u"\x108\x107" u"no end");
    EXPECT_EQ(Send(MSG_TEXT_FROM_PLAYER, PLAYER, 3u), "");
    GetServer().Send(MSG_TEXT, u"\x108\x107" u"News\x1");
    EXPECT_EQ(Send(MSG_TEXT_IS_CHAT_LINE, 0u, 10u), "line 10 News");
    GetServer().Send(MSG_SPEECH, u"\x108\x107" u"Greetings\x1");
    EXPECT_EQ(Send(MSG_SPEAKER, OTHER), "talk 5 Greetings");
    EXPECT_EQ(Send(MSG_SPEAKER, OTHER), "talk 5 none");
}

TEST_F(Characters, EffectsHeroesAndPetsAreKeptByTheirAgents) {
    Enter();
    Watch(UI_MSG_BUFF_ADDED, "buff", "u");
    Watch(UI_MSG_BUFF_RENEWED, "renewed", "uuuf");
    Watch(UI_MSG_BUFF_REMOVED, "removed", "=");
    Watch(UI_MSG_UPKEEP_ADDED, "upkeep", "u");
    Watch(UI_MSG_HERO_ADDED, "hero", "u");
    Watch(UI_MSG_HERO_ACTIVATED, "joins", "uu");
    Watch(UI_MSG_HERO_DEACTIVATED, "leaves", "uu");
    Watch(UI_MSG_HERO_MODE, "mode", "uu");
    Watch(UI_MSG_PET_MODE, "pet mode", "uu");
    Watch(UI_MSG_PET_REMOVED, "no pet", "=");
    const struct { std::string heard, expected; } cases[] = {
        {Send(MSG_TIMED_BUFF_ADDED, OTHER, 100u, 3u, 41u, 10.0f), "buff 5"},
        {Send(MSG_TIMED_BUFF_ADDED, OTHER, 100u, 3u, 41u, 10.0f), ""},        // it is there already
        {Send(MSG_BUFF_ADDED, OTHER, OWN, 1u, 3u, 40u), "buff 5"},
        {Send(MSG_UPKEEP_ADDED, OTHER, OWN, 1u, 3u, 40u), "upkeep 1"},
        {Send(MSG_BUFF_RENEWED, OTHER, 4u, 41u, 8.0f), "renewed 5 41 4 8"},
        {Send(MSG_BUFF_RENEWED, OTHER, 3u, 40u, 8.0f), ""},                     // it doesn't end by itself
        {Send(MSG_BUFF_REMOVED, OTHER, 42u), ""},
        {Send(MSG_BUFF_REMOVED, OTHER, 40u), "removed 40"},
        {Send(MSG_HERO_ACTIVATED, 3u, OTHER, 9u, 1u), ""},                 // the hero isn't known yet
        {Send(MSG_HERO_AVAILABLE, 3u, 20u, 1u, 2u, 0u, 0u, 0u, 0u), "hero 3"},
        {Send(MSG_HERO_ACTIVATED, 3u, 0u, 9u, 1u), ""},                    // 0 is nobody's
        {Send(MSG_HERO_ACTIVATED, 3u, OTHER, 9u, 1u), "joins 3 5"},
        {Send(MSG_HERO_MODE, OTHER, 2u), "mode 3 5"},
        {Send(MSG_HERO_MODE, 6u, 2u), ""},
        {(GetServer().Send(MSG_PET, 6u, OWN, u"\x103", 0u, 0u, 1u), Send(MSG_HERO_MODE, 6u, 2u)), "pet mode 6 2"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.heard, c.expected) << &c - cases;
    EXPECT_EQ(CharCliFindHeroData(3)->agent, OTHER);
    u32 cursor = 0;
    const TargetBuff renewed = *CharCliBuffNextTarget(OTHER, cursor);
    EXPECT_EQ(renewed.id, 41u);
    EXPECT_EQ(renewed.value, 4u);
    EXPECT_EQ(CharCliBuffNextTarget(OTHER, cursor), nullptr);

    // An agent leaves the game.
    EXPECT_EQ(Send(MSG_BUILD_REMOVED, OTHER), "leaves 3 5");
    EXPECT_EQ(Send(MSG_BUILD_REMOVED, 6u), "no pet 6");
    EXPECT_EQ(CharCliFindHeroData(3)->agent, 0u);
    EXPECT_EQ(CharCliBuffNextTarget(OTHER, cursor = 0), nullptr);
}

TEST_F(Characters, HealthAndEnergyFollowTheServer) {
    Enter();
    const AgentVitals& vitals = CharCliContext::Get().vitals[OWN];
    const auto change = [this](u32 kind, f32 value) { GetServer().Send(MSG_FLOAT_PROPERTY, kind, OWN, value); };
    enum : u32 { DAMAGE = 16, ENERGY = 33, HEALTH = 34, HEALTH_RATE = 44, ENERGY_SPENT = 62 };
    change(HEALTH, 0.5f);
    change(HEALTH_RATE, 0.1f);
    GetServer().Send(MSG_TICK, 1000u);
    AgTick(1000);
    EXPECT_NEAR(vitals.health.ValueAt(AgGetTime()), 288, 0.1);
    change(DAMAGE, -0.25f);
    EXPECT_NEAR(vitals.health.ValueAt(AgGetTime()), 168, 0.1);
    change(ENERGY, 1);
    GetServer().Send(MSG_ENERGY_LIMIT, OWN, 0.8f, 0.0f);                     // no more than this counts
    change(ENERGY_SPENT, -0.2f);
    EXPECT_NEAR(vitals.energy.ValueAt(AgGetTime()), 15, 0.1);
    constexpr u32 dead = 0x10;
    GetServer().Send(MSG_AGENT_STATE, OWN, dead);
    GetServer().Send(MSG_TICK, 1000u);
    AgTick(1000);
    EXPECT_EQ(vitals.health.ValueAt(AgGetTime()), 0);
}

TEST_F(Characters, TheExploredMapIsUnpacked) {
    Watch(UI_MSG_EXPLORED_CHANGED, "explored");
    // 32 by 32 cells: nothing in the first band but its last cell, and all of the second
    const u8 bytes[] = {4, 0, 255, 255, 1, 1, 4, 0, 0, 255, 255, 2};
    List words(3);
    std::memcpy(words.data(), bytes, sizeof bytes);
    GetServer().Send(MSG_EXPLORED_SIZE, 32u, 32u, u32(sizeof bytes));
    GetServer().Send(MSG_EXPLORED_CELLS, List{words[0]});
    EXPECT_EQ(CharCliGetCellMapSize().width, 0u);
    EXPECT_EQ(Send(MSG_EXPLORED_CELLS, List{words[1], words[2]}), "explored");
    const TArray<u32>& map = CharCliGetCellMap();
    ASSERT_EQ(map.Count(), 32u);
    EXPECT_EQ(std::ranges::count(map, 0u), 15);
    EXPECT_EQ(map[15], 1u << 31);
    EXPECT_EQ(std::ranges::count(map, ~0u), 16);
    EXPECT_EQ(Send(MSG_EXPLORED_CELL, 0u, 5u), "explored");
    EXPECT_EQ(map[3], 0u);
    EXPECT_EQ(map[4], 3u);
    EXPECT_EQ(map[6], 3u);
    EXPECT_EQ(Send(MSG_EXPLORED_CELL, 32u, 5u), "");
}

TEST_F(Characters, PointsTitlesAndScoresAreCounted) {
    Enter();
    Watch(UI_MSG_COUNTER_CHANGED, "counter", "=");
    Watch(UI_MSG_TITLE_CHANGED, "title", "=");
    Watch(UI_MSG_SCORE_ADDED, "samples", "=");
    EXPECT_EQ(Send(MSG_COUNTER_CHANGED, 0u, 2500u), "counter 0");
    EXPECT_EQ(Send(MSG_COUNTER_CHANGED, 0u, u32(-500)), "counter 0");
    EXPECT_EQ(CharCliGetCounter(COUNTER_EXPERIENCE), 2000u);
    EXPECT_EQ(Send(MSG_COUNTER_CHANGED, 99u, 1u), "");
    EXPECT_EQ(Send(MSG_TITLE_POINTS, 4u, 10u), "");                          // a title that hasn't been named
    EXPECT_EQ(Send(MSG_TITLE, 4u, 0u, 5u, 1u, 0u, 2u, 9u, 0u, 0u, u"\x101", u"\x102"), "title 4");
    EXPECT_EQ(Send(MSG_TITLE_POINTS, 4u, 10u), "title 4");
    EXPECT_EQ(CharCliGetTitleEntryValue(4), 10u);

    // Three numbers for each sample of series 1 and 4
    GetServer().Send(MSG_SCORE_VALUES, List{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    GetServer().Send(MSG_SCORES, 2u, 0x12u);
    GetServer().Send(MSG_SCORE_VALUES, List{13, 14, 15});
    EXPECT_EQ(Send(MSG_SCORE_SAMPLE, 2u, 0x10u), "samples 3");
    GetServer().Send(MSG_SCORE_VALUES, List{13, 14});
    EXPECT_EQ(Send(MSG_SCORE_SAMPLE, 3u, 0x10u), "");
    u32 cursor = 0;
    EXPECT_EQ(CharCliNextScoreEntry(cursor), 1u);
    EXPECT_EQ(CharCliNextScoreEntry(cursor), 4u);
    EXPECT_EQ(CharCliNextScoreEntry(cursor), 0u);
    TArray<u32> column;
    CharCliGetScoreColumn(4, 1, column);
    EXPECT_TRUE(std::ranges::equal(column, List{8, 11, 14}));
}

// Whatever the server has said, the windows can show it and the player can go on.
TEST_F(Characters, NoMessageEndsTheClient) {
    CRandom random(TestSeed());
    const auto any = [&random](u32 count) { return random.NextU32() % count; };
    for (u32 round = 0; round < 60; ++round) {
        Enter();
        for (u32 agent = 2; agent < 6; ++agent)
            PlaceCreature(agent, any(3), random.NextU32());
        for (u32 i = 0; i < 1000; ++i) {
            GetServer().SendRandomMessage(any(4) ? CharMsgTables : AgMsgTables, random);
            const u32 agent = any(6);
            if (CharacterObject::Find(agent)) {
                CharCliGetAgentName(agent);
                CharCliGetAgentLevel(agent);
                CharCliGetAgentModelWord(agent, CharacterObject::Find(agent)->ShownDefinition());
                CharCliAgentMatchesTarget(any(17), agent);
                CharCliGetAgentBundle(agent);
            }
            if (CharCliAttribHasAgent(agent)) {
                CharCliAttribRaise(agent, any(ATTRIBUTE_COUNT));
                CharCliAttribLower(agent, any(ATTRIBUTE_COUNT));
            }
            switch (any(8)) {
            case 0: CharCliUseSkill(OWN, any(8), agent, false); break;
            case 1: CharCliSkillbarMoveSlot(agent, any(8), any(8)); break;
            case 2: CharCliWalkTo({f32(any(8192)), f32(any(8192)), 0}); break;
            case 3: CharCliMoveDirection({1, 0}, s32(any(3)) - 1, 500, s32(any(3)) - 1, true); break;
            case 4: CharCliTurn(f32(any(3)) - 1); break;
            case 5: GetServer().Send(MSG_TICK, any(100)), AgTick(s32(any(100))); break;
            }
        }
        AgRemoveAll(true);
        CharCliReset();
    }
}
