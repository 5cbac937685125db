/*
 * Plays the server's part against the client: a test sends messages or makes the player's
 * requests, then compares recorded window events and queried state with what it expects. Where a
 * test needs the player's own character, EnterWorld comes first; PlaceAgent and PlaceCreature then
 * add others, and AdvanceWorld lets them walk and turn. Send returns the events of a message as
 * text, while TakeEvents fetches those that a request or the passing of time caused. Agents and
 * character state outlive a round of a loop, so tests that rebuild their scene in a loop end each
 * round with AgRemoveAll and CharCliReset.
 */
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
#include "Net/Conn/MsgNames.h"
#include "Tests/Game/Client/ClientTest.h"
#include "Tests/Seed.h"

// Tests how the client handles the game server's messages about characters: the events that windows receive, and the
// state that they can query.

namespace {

// Agents and players are numbered separately. The player has number 1 in both, but Bob later
// returns as player 3 with agent 7, so the two must not be swapped.
constexpr u32 OWN_AGENT = 1, OWN_PLAYER = 1, OWN_GROUP = 1, OTHER_AGENT = 5, ENEMY_GROUP = 77;
// Sent both as the server's time and with each placed agent, so that agents start at the time the
// server has announced.
constexpr u32 START_TIME = 1000;
using List = std::vector<u32>;

class CharacterClient : public ClientTest {
protected:
    // The definition is a base plus a number: CHAR_DEFINITION_PLAYER plus the player, or
    // CHAR_DEFINITION_NPC plus the creature's definition. By default all agents stand at the same
    // point, so a test about directions has to move or place one of them elsewhere. The 288 is the
    // walking speed on which the durations in the walking tests depend.
    void PlaceAgent(u32 agent, u32 definition, u32 group, f32 x = 1000, f32 y = 1000) {
        constexpr u32 collides = 5;
        constexpr f32 none = 0;
        GetServer().Send(MSG_AGENT, agent, definition, AG_CHARACTER, collides, x, y, 0u, 1.0f, none, 1u, 288.0f, 1.0f,
                         24.0f, group, 12.0f, 0u, 0u, START_TIME, 0u, none, none, x, y, 0u, 0u, x, y, 0u);
    }
    // The definition is sent before the agent that refers to it. It has the agent's own number, so
    // creatures in one test can have different flags. The group decides the relation to the
    // player: OWN_GROUP makes a friend and ENEMY_GROUP an enemy.
    void PlaceCreature(u32 agent, u32 group, u32 flags = 0) {
        GetServer().Send(MSG_CHARACTER_DEFINITION, agent, 0xA000u, 0u, 0x64000000u, 0u, flags, 0u, 3u, u"\x103");
        PlaceAgent(agent, CHAR_DEFINITION_NPC + agent, group);
    }
    // The server's tick and the agents' tick advance together in small steps, so a walk can end
    // and a turn can follow within one call. The time is rounded up to whole steps: 120 ms would
    // become 150.
    void AdvanceWorld(u32 ms) {
        constexpr u32 stepMs = 50;
        for (u32 elapsedMs = 0; elapsedMs < ms; elapsedMs += stepMs) {
            Send(MSG_TICK, stepMs);
            AgTick(stepMs);
        }
    }
    // Sends what the server reports about the player once the map is loaded. Returns the events that the last message
    // caused.
    std::string EnterWorld() {
        const u32 appearance = CharCliPackAppearance(CHAR_PROFESSION, 1) | CharCliPackAppearance(CHAR_SEX, 1);
        AgSetMapBounds({0, 0, 8192, 8192});
        GetServer().Send(MSG_TIME, START_TIME);
        GetServer().Send(MSG_OWN_GROUP, OWN_GROUP);
        // The name is a separate literal because A is a hexadecimal digit: written in one piece,
        // \x107A would be a single escape. The two leading characters begin a literal text and \x1
        // ends it.
        GetServer().Send(MSG_OWN_NAME, u"\x108\x107" u"Ann\x1");
        GetServer().Send(MSG_PLAYER_NAME, OWN_PLAYER, u"Ann");
        GetServer().Send(MSG_PLAYER, OWN_PLAYER, OWN_AGENT, appearance, 0u, 0u, 0u, u"Ann");
        // The agent's definition contains the player's number, so the player is described before
        // the agent appears.
        PlaceAgent(OWN_AGENT, CHAR_DEFINITION_PLAYER + OWN_PLAYER, OWN_GROUP);
        GetServer().Send(MSG_PROFESSIONS, OWN_AGENT, 1u, 0u, 0u);
        GetServer().Send(MSG_PROPERTY, PROPERTY_LEVEL, OWN_AGENT, 1u);
        GetServer().Send(MSG_PROPERTY, PROPERTY_ENERGY_MAXIMUM, OWN_AGENT, 25u);
        GetServer().Send(MSG_PROPERTY, PROPERTY_HEALTH_MAXIMUM, OWN_AGENT, 480u);
        GetServer().Send(MSG_EQUIPMENT, OWN_AGENT, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u);
        // List(8) is eight zeros, whereas List{8} would be one element. Slot 0 holds skill 1 and
        // slot 1 holds skill 100, which the skill bar test relies on.
        GetServer().Send(MSG_SKILL_BAR, OWN_AGENT, List{1, 100, 0, 0, 0, 0, 0, 0}, List(8), 1u);
        // One bit per skill, 32 to a word: the 2 in word 0 is skill 1, and bit 4 of word 3 is
        // skill 3 * 32 + 4 = 100.
        GetServer().Send(MSG_LEARNT_SKILLS, List{2, 0, 0, 1 << 4});
        // The event with these flags ends the sequence, and is the one for which windows hear that
        // the player's character is ready. Everything they may query then has to be sent before
        // it.
        constexpr u32 isYou = 0x1, isReady = 0x2;
        return Send(MSG_AGENT_EVENT, OWN_AGENT, isYou | isReady);
    }
};

}  // namespace

TEST_F(CharacterClient, StoresPlayersAndCreaturesUntilTheMapChanges) {
    RecordEvent(UI_MSG_AGENT_INIT_REPORTING, "ready");
    // The third argument chooses how the event's data is printed. With "=" the data itself is the
    // number, which gives "player 1". Without a format, only the name appears.
    RecordEvent(UI_MSG_OWN_PLAYER, "player", "=");
    EXPECT_EQ(CharCliGetOwnAgentId(), 0u);
    EXPECT_EQ(EnterWorld(), "ready; player 1");

    EXPECT_EQ(CharCliGetOwnAgentId(), OWN_AGENT);
    EXPECT_EQ(GetReadableText(CharCliGetAgentName(OWN_AGENT)), "Ann");
    EXPECT_EQ(CharCliGetAgentLevel(OWN_AGENT), 1u);
    EXPECT_EQ(CharCliGetPrimaryProfession(OWN_AGENT), 1u);
    EXPECT_EQ(CharCliGetAgentRelation(OWN_AGENT), CHAR_RELATION_ALLY);
    EXPECT_EQ(CharCliGetSkillbarSlot(OWN_AGENT, 1).skill, 100u);
    EXPECT_EQ(CharCliIsSkillUnlocked(100), 1u);
    EXPECT_EQ(CharCliIsSkillUnlocked(99), 0u);
    // The query returns the number of copies rather than a yes or no, so callers that compare it
    // with 1 would miss a skill learnt twice.
    GetServer().Send(MSG_SKILL_LEARNT, 99u, 2u);
    EXPECT_EQ(CharCliIsSkillUnlocked(99), 2u) << "two copies";

    // Another player, an enemy and a friendly creature
    GetServer().Send(MSG_PLAYER, 2u, 2u, 0u, 0u, 0u, 0u, u"Bob");
    // Bob and creature 6 share the player's group, yet a player counts as an ally and a creature
    // as a friend. The other group makes agent 5 an enemy.
    PlaceAgent(2, CHAR_DEFINITION_PLAYER + 2, OWN_GROUP);
    PlaceCreature(OTHER_AGENT, ENEMY_GROUP);
    PlaceCreature(6, OWN_GROUP);
    EXPECT_EQ(CharCliFindPlayerByName(u"Bob"), 2u);
    EXPECT_EQ(CharCliGetAgentRelation(2), CHAR_RELATION_ALLY);
    EXPECT_EQ(CharCliGetAgentRelation(OTHER_AGENT), CHAR_RELATION_ENEMY);
    EXPECT_EQ(CharCliGetAgentRelation(6), CHAR_RELATION_FRIEND);
    EXPECT_EQ(CharCliGetAgentLevel(OTHER_AGENT), 3u);
    EXPECT_TRUE(CharCliAgentMatchesTarget(SKILL_ON_FOE, OTHER_AGENT));
    EXPECT_FALSE(CharCliAgentMatchesTarget(SKILL_ON_FRIEND, OTHER_AGENT));
    constexpr u32 dead = 0x10;
    // Death changes neither group nor relation in this message, but it must take the enemy out of
    // the suitable targets.
    Send(MSG_AGENT_STATE, OTHER_AGENT, dead);
    EXPECT_FALSE(CharCliAgentMatchesTarget(SKILL_ON_FOE, OTHER_AGENT));

    // A player who leaves and returns has another number.
    GetServer().Send(MSG_AGENT_REMOVED, 2u);
    // Only Bob's agent was removed, so player 2 was not explicitly deleted. The search by name
    // must still find the new number.
    GetServer().Send(MSG_PLAYER_NAME, 3u, u"Bob");
    GetServer().Send(MSG_PLAYER, 3u, 7u, 0u, 0u, 0u, 0u, u"Bob");
    PlaceAgent(7, CHAR_DEFINITION_PLAYER + 3, OWN_GROUP);
    EXPECT_EQ(CharCliFindPlayerByName(u"Bob"), 3u);

    // The next map starts without characters.
    AgRemoveAll(true);
    CharCliReset();
    // After the two calls above, the own agent, the players' names and the learnt skills must all
    // be gone, or the next character would inherit them.
    EXPECT_EQ(CharCliGetOwnAgentId(), 0u);
    EXPECT_EQ(CharCliFindPlayerByName(u"Bob"), 0u);
    EXPECT_EQ(CharCliIsSkillUnlocked(100), 0u);
}

TEST_F(CharacterClient, SkillsAreForSuitableTargets) {
    // These are agent numbers that follow OWN_AGENT without gaps, so a loop from OWN_AGENT to END
    // visits every candidate. BOB and DEAD_MEMBER serve as player numbers too.
    enum : u32 { BOB = 2, DEAD_MEMBER, DEAD_FRIEND, FOE, DEAD_PET, END, PARTY = 9 };
    constexpr u32 isPresent = 1, isLeader = 1, dead = 0x10;
    EnterWorld();
    GetServer().Send(MSG_PARTY, PARTY);
    // Bob is left out of the party on purpose. He is a friend without being a member.
    for (u32 player : {OWN_PLAYER, u32(DEAD_MEMBER)})
        GetServer().Send(MSG_PLAYER_JOINED, PARTY, player, isPresent);
    GetServer().Send(MSG_OWN_PARTY, PARTY, isLeader);
    for (u32 player : {BOB, DEAD_MEMBER})
        PlaceAgent(player, CHAR_DEFINITION_PLAYER + player, OWN_GROUP);
    PlaceCreature(DEAD_FRIEND, OWN_GROUP);
    PlaceCreature(FOE, ENEMY_GROUP);
    PlaceCreature(DEAD_PET, OWN_GROUP);
    // The creature becomes the player's pet through this message. Until then it is a friendly
    // creature like DEAD_FRIEND.
    GetServer().Send(MSG_PET, DEAD_PET, OWN_AGENT, u"\x103", 0u, 0u, 1u);
    for (u32 agent : {DEAD_MEMBER, DEAD_FRIEND, DEAD_PET})
        GetServer().Send(MSG_AGENT_STATE, agent, dead);
    // The agents in each list are in ascending order, as the loop below finds them. A dead pet and
    // a dead member also count as dead friends, while SKILL_ON_OTHERS accepts friend and foe but
    // none of the dead.
    const struct { SkillTarget kind; List agents; } cases[] = {
        {SKILL_ON_SELF, {OWN_AGENT}},
        {SKILL_ON_OTHERS, {BOB, FOE}},
        {SKILL_ON_FRIEND, {OWN_AGENT, BOB}},
        {SKILL_ON_OTHER_FRIEND, {BOB}},
        {SKILL_ON_FOE, {FOE}},
        {SKILL_ON_DEAD_MEMBER, {DEAD_MEMBER}},
        {SKILL_ON_DEAD_PET, {DEAD_PET}},
        {SKILL_ON_DEAD_FRIEND, {DEAD_MEMBER, DEAD_FRIEND, DEAD_PET}},
    };
    for (const auto& [kind, agents] : cases) {
        List suitable;
        // All agents are tried with each kind, so an agent that wrongly matches fails the
        // comparison just like one that is missing.
        for (u32 agent = OWN_AGENT; agent < END; ++agent)
            if (CharCliAgentMatchesTarget(kind, agent))
                suitable.push_back(agent);
        EXPECT_EQ(suitable, agents) << "target " << u32(kind);
    }
}

TEST_F(CharacterClient, CharactersTurnToTheirTargetIfTheyCan) {
    EnterWorld();
    // The first round has no flags and expects a turn; the second has CHAR_CANNOT_TURN and expects
    // the direction to stay the same.
    for (const auto& [flags, turns] : {std::pair(0u, true), {u32(CHAR_CANNOT_TURN), false}}) {
        PlaceCreature(OTHER_AGENT, ENEMY_GROUP, flags);
        // The target stands 500 north of the creature. At the default position there would be no
        // direction to turn to.
        PlaceAgent(6, CHAR_DEFINITION_PLAYER + OWN_PLAYER, ENEMY_GROUP, 1000, 1500);
        const Vec2 previousDirection = AgGetDirection(OTHER_AGENT);
        Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, OTHER_AGENT, 6u, 0u);
        AgTick(3000);
        EXPECT_EQ(AgGetDirection(OTHER_AGENT) != previousDirection, turns) << flags;
        // The next round uses agents 5 and 6 again with other flags, so the old ones have to go
        // first.
        AgRemoveAll(true);
        CharCliReset();
    }
}

// Each character walks north and uses a skill on an enemy in the south. Only the player's own character turns to its
// target after the walk, and only if the walk ends soon. The server turns all others.
TEST_F(CharacterClient, OnlyOwnCharacterTurnsToTargetAfterShortWalk) {
    // The other player's agent is 6 but his player number is 2, which is what his definition below
    // contains.
    constexpr u32 otherPlayer = 6;
    constexpr f32 speed = 288;
    struct { const char* name; u32 agent; f32 seconds; bool turns; } cases[] = {
        {"own, short", OWN_AGENT, 0.5f, true},
        {"own, long", OWN_AGENT, 1.5f, false},
        {"other, short", otherPlayer, 0.5f, false},
        {"other, long", otherPlayer, 1.5f, false},
    };
    for (const auto& c : cases) {
        EnterWorld();
        PlaceCreature(OTHER_AGENT, ENEMY_GROUP);
        GetServer().Send(MSG_PLAYER, 2u, otherPlayer, 0u, 0u, 0u, 0u, u"Bob");
        PlaceAgent(otherPlayer, CHAR_DEFINITION_PLAYER + 2, OWN_GROUP);
        // At this speed, 0.5 and 1.5 seconds cover 144 and 432, so the walks end at y = 1144 and y
        // = 1432.
        const f32 end = 1000 + speed * c.seconds;
        // The player's own walk begins in the client and takes a distance. Another player's walk
        // comes from the server and takes a destination. Both lead to the same end.
        if (c.agent == OWN_AGENT)
            CharCliMoveDirection({0, 1}, 1, end - 1000, 0, true);
        else
            Send(MSG_AGENT_WALK, c.agent, 1000.0f, end, 0u, 0u);
        AdvanceWorld(100);
        // The skill has to be used during the walk. If the character stood still here, the case
        // would say nothing about turning after a walk, so the test stops.
        ASSERT_NE(AgGetVelocity(c.agent), Vec2()) << c.name;
        // After 0.1 seconds of walking, 0.4 or 1.4 seconds remain. The limit for a turn lies
        // between the two.
        Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_SKILL, c.agent, OTHER_AGENT, 0u);
        // Long enough for the longer walk to end and for a turn to follow, so a character that
        // hasn't turned by then won't turn late.
        AdvanceWorld(6000);
        EXPECT_EQ(AgGetVelocity(c.agent), Vec2()) << c.name;
        // The enemy stays at y = 1000 and the character now stands north of it, so a negative y
        // means that it faces the enemy.
        EXPECT_EQ(AgGetDirection(c.agent).y < 0, c.turns) << c.name;
        AgRemoveAll(true);
        CharCliReset();
    }
}

// The server leads the character along a path, and sends its second part just before the character reaches the first
// corner. The whole walk takes too long for the character to turn to its target.
TEST_F(CharacterClient, TurnIsNotPostponedAtEachCorner) {
    EnterWorld();
    PlaceCreature(OTHER_AGENT, ENEMY_GROUP);
    Send(MSG_AGENT_WALK, OWN_AGENT, 1000.0f, 1200.0f, 0u, 0u);
    // The skill is used after 250 ms, when 72 of the 200 units are walked. The corner is then only
    // 0.44 seconds away.
    AdvanceWorld(250);
    Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_SKILL, OWN_AGENT, OTHER_AGENT, 0u);
    // 650 ms of walking cover 187 units, so the second part arrives 13 units before the corner.
    // The whole walk ends 328 units, or 1.14 seconds, after the skill was used. If each new part
    // restarted the measurement, the rest would look short and the character would turn.
    AdvanceWorld(400);
    Send(MSG_AGENT_WALK, OWN_AGENT, 1000.0f, 1400.0f, 0u, 0u);
    AdvanceWorld(3000);
    // The character must have reached the end, since a direction measured during the walk would be
    // north in either case.
    EXPECT_EQ(AgGetPosition(OWN_AGENT).y, 1400);
    EXPECT_GT(AgGetDirection(OWN_AGENT).y, 0);
}

// The server moves the player's character back if its position arrives too late. The character then walks on.
TEST_F(CharacterClient, PlayerFacesTheWalkingDirectionAfterAServerCorrection) {
    constexpr Vec2 north{0, 1};
    EnterWorld();
    // The second round starts with the character facing south after the first correction. It must
    // turn north at once all the same, so nothing of that correction may linger.
    for (u32 i = 0; i < 2; ++i) {
        CharCliMoveDirection(north, 1, 500, 0, true);
        AgTick(100);
        EXPECT_EQ(AgGetDirection(OWN_AGENT), north) << i;
        // The client reports its own position before the server's contradicting one arrives.
        CharCliReportPosition();
        // The server puts the character at y = 3000 and lets it walk to y = 1000, which is south
        // and thus opposite to the player's own direction.
        GetServer().Send(MSG_AGENT_POSITION, OWN_AGENT, 1000.0f, 3000.0f, 0u);
        GetServer().Send(MSG_AGENT_SPEED_FACTOR, OWN_AGENT, 1.0f, u32(AG_FACING_FORWARD));
        Send(MSG_AGENT_WALK, OWN_AGENT, 1000.0f, 1000.0f, 0u, 0u);
        AgTick(100);
        // The character has to follow the server's walk rather than keep the direction that the
        // player asked for.
        EXPECT_NE(AgGetDirection(OWN_AGENT), north);
    }
}

// The removal ends the player's walk, after which the character would turn to its target.
TEST_F(CharacterClient, WalkingAttackerCanBeRemoved) {
    EnterWorld();
    PlaceCreature(OTHER_AGENT, ENEMY_GROUP);
    CharCliMoveDirection({0, 1}, 1, 3000, 0, true);
    // The distance is 3000, or more than 10 seconds at a speed of 288. The character is therefore
    // still walking when it is removed after 3 seconds, with the turn to its target outstanding.
    Send(MSG_AGENT_WALK, OWN_AGENT, 4000.0f, 1000.0f, 0u, 0u);      // the server moves the character elsewhere
    Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, OWN_AGENT, OTHER_AGENT, 0u);
    AdvanceWorld(3000);
    Send(MSG_AGENT_REMOVED, OWN_AGENT);
    EXPECT_FALSE(AgExists(OWN_AGENT));
}

// The server finds the path to another agent. The player cancels while walking there, and before the path arrives.
TEST_F(CharacterClient, PlayerStopsImmediatelyWhenCancelling) {
    EnterWorld();
    PlaceCreature(OTHER_AGENT, ENEMY_GROUP);
    // With 200 the path arrives before the player cancels, and with 0 it arrives afterwards.
    for (u32 walkedMs : {200, 0}) {
        CharCliReportPosition();
        CharCliSendAgentAction2(OTHER_AGENT, false);
        if (walkedMs) {
            Send(MSG_AGENT_WALK, OWN_AGENT, 1000.0f, 9000.0f, 0u, 0u);
            AgTick(s32(walkedMs));
            EXPECT_NE(AgGetVelocity(OWN_AGENT), Vec2());
        }
        // Taken before the cancellation, since the character may not move even one step further.
        const MapPoint position = AgGetPosition(OWN_AGENT);
        // This request is the cancellation. The position is reported right after it, so that the
        // server learns where the character stopped.
        CharCliSendRequest46();
        CharCliReportPosition();
        // This path answers the request that has just been cancelled, so it must not set the
        // character in motion.
        if (!walkedMs)
            Send(MSG_AGENT_WALK, OWN_AGENT, 1000.0f, 9000.0f, 0u, 0u);
        AdvanceWorld(300);
        EXPECT_EQ(AgGetPosition(OWN_AGENT), position) << walkedMs;
        // The server accepts the position where the character stopped, so the next round starts
        // with both sides in agreement.
        Send(MSG_AGENT_POSITION, OWN_AGENT, position.x, position.y, 0u);
    }
}

TEST_F(CharacterClient, PlayerKeepsFacingTheEnemyAfterCancellingAnAttack) {
    constexpr Vec2 away{0, 1};
    EnterWorld();
    CharCliSetAutoFacing(true);
    PlaceCreature(OTHER_AGENT, ENEMY_GROUP);
    // The wanted direction points away from the enemy, and stays so for the whole test. If the
    // character returned to it after the cancellation, the last check would fail.
    CharCliSetWantedDirection(away);
    CharCliMoveDirection(away, 1, 500, 0, true);
    AdvanceWorld(200);
    CharCliReportPosition();
    AdvanceWorld(1000);
    // The attack starts after 1.2 seconds of a walk that takes 500 / 288 = 1.74 seconds. With
    // about half a second left, the character turns to the enemy when the walk ends.
    Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, OWN_AGENT, OTHER_AGENT, 0u);
    AdvanceWorld(2000);
    CharCliSendRequest46();
    CharCliReportPosition();
    AdvanceWorld(2000);
    // The enemy is due south, so y is -1. The turn is calculated in floating point, hence the
    // tolerance.
    EXPECT_NEAR(AgGetDirection(OWN_AGENT).y, -1, 1e-3);
}

TEST_F(CharacterClient, RequestedChangesApplyBeforeTheServerAnswers) {
    constexpr u32 hero = 3, title = 4, track = 7;
    EnterWorld();
    PlaceCreature(OTHER_AGENT, OWN_GROUP);
    // A hero has to be available before it can be activated; an activation that comes first is
    // ignored.
    GetServer().Send(MSG_HERO_AVAILABLE, hero, 20u, 1u, 2u, 0u, 0u, 0u, 0u);
    GetServer().Send(MSG_HERO_ACTIVATED, hero, OTHER_AGENT, 9u, 1u);
    GetServer().Send(MSG_TITLE, title, 0u, 5u, track, 0u, 2u, 9u, 0u, 0u, u"\x101", u"\x102");
    // Each letter prints one field: u a number, p a position, t a text, f a fraction, b yes or no.
    // A minus skips a field, here the agent.
    RecordEvent(UI_MSG_HERO_FLAG_SET, "flag", "-p");
    RecordEvent(UI_MSG_PLAYER_TITLE, "title", "uu");

    CharCliSendCompassMarker(OTHER_AGENT, {100, 200});
    EXPECT_EQ(TakeEvents(), "flag (100 200 0)");
    CharCliSendCompassMarker(OTHER_AGENT, {300, 200});
    EXPECT_EQ(TakeEvents(), "flag (300 200 0)");
    // The older answer must not move the flag back while a newer request is pending, so windows
    // hear nothing.
    EXPECT_EQ(Send(MSG_HERO_FLAG, OTHER_AGENT, 100.f, 200.f, 0u), "") << "the answer to the first request";
    EXPECT_EQ(CharCliGetHeroFlag(OTHER_AGENT), (MapPoint{300, 200}));
    // After this wait the unanswered request is given up, and the flag returns to the last
    // position that the server sent.
    AdvanceTime(6000);
    EXPECT_EQ(TakeEvents(), "flag (100 200 0)") << "the second request was never answered";

    EXPECT_EQ(CharCliGetHeroMode(OTHER_AGENT), u32(HERO_GUARD));
    CharCliSendCommandMode(OTHER_AGENT, HERO_AVOID);
    EXPECT_EQ(CharCliGetHeroMode(OTHER_AGENT), u32(HERO_AVOID));
    CharCliSendCommandTarget(OTHER_AGENT, 6);
    EXPECT_EQ(CharCliGetHeroTarget(OTHER_AGENT), 6u);
    // The server's answer has the last word: 0 replaces the target that was set in advance.
    Send(MSG_HERO_TARGET, OTHER_AGENT, 0u);
    EXPECT_EQ(CharCliGetHeroTarget(OTHER_AGENT), 0u) << "refused";

    // This request puts the title on. The event names the player and the title's track, 7, rather
    // than the title's number, 4.
    CharCliSendRequest93(title);
    EXPECT_EQ(TakeEvents(), "title 1 7");
    EXPECT_EQ(CharCliGetPlayerGroupValue(OWN_PLAYER), track);
    EXPECT_EQ(Send(MSG_WORN_TITLE, OWN_PLAYER, 0u), "title 1 0");

    // Two requests for different pieces of equipment
    CharCliSendEquipVisibility(0b0001, 0b0011);
    // The second argument selects the bits to change and the first holds their values. The two
    // requests touch different bits, so both can be pending together.
    CharCliSendEquipVisibility(0b0100, 0b1100);
    Send(MSG_SHOWN_EQUIPMENT, 0b0001u, 0b0011u);
    // The server has confirmed 0001 for the lowest two bits, and the pending 0100 is added to it:
    // 0101.
    EXPECT_EQ(CharCliGetEquipVisibility(), 0b0101u);
    Send(MSG_SHOWN_EQUIPMENT, 0b010000u, 0b110000u);
    AgRemoveAll(true);
    CharCliReset();
    // The values confirmed by the server survive the reset: 0001 and 010000 give 010001. Only the
    // pending 0100 is dropped.
    EXPECT_EQ(CharCliGetEquipVisibility(), 0b010001u) << "the pending change belonged to the previous character";
}

TEST_F(CharacterClient, SkillBarFollowsTheServer) {
    EnterWorld();
    // The formats skip the agent, so an event reads as the skill, a second number and then its
    // state.
    RecordEvent(UI_MSG_SKILL_PENDING, "pending", "-uub");
    RecordEvent(UI_MSG_SKILL_ACTIVE, "active", "-uub");
    RecordEvent(UI_MSG_SKILL_RECHARGE, "recharge", "-uuff");
    RecordEvent(UI_MSG_SKILLBAR_CHANGED, "bar", "=");
    RecordEvent(UI_MSG_ADRENALINE_CHANGED, "adrenaline", "=");

    // Two requests to use the same skill
    CharCliUseSkill(OWN_AGENT, 0, 0, false);
    // Windows hear only of the first request, but both are counted: the skill stays pending until
    // the server has answered twice.
    CharCliUseSkill(OWN_AGENT, 0, 0, false);
    EXPECT_EQ(TakeEvents(), "pending 1 0 yes");
    EXPECT_EQ(Send(MSG_SKILL_ACTIVATED, OWN_AGENT, 1u, 0u), "active 1 0 yes");
    // Only one skill is active at a time, so the start of skill 100 ends skill 1 first. Windows
    // receive the two events in this order.
    EXPECT_EQ(Send(MSG_SKILL_ACTIVATED, OWN_AGENT, 100u, 0u), "active 1 0 no; active 100 0 yes");
    // This suppresses slot 1, which holds the active skill 100. Both states have to move along
    // with the skill to slot 6.
    GetServer().Send(MSG_SKILL_SUPPRESSED, OWN_AGENT, 1u, 1u);
    CharCliSkillbarMoveSlot(OWN_AGENT, 1, 6);
    EXPECT_TRUE(CharCliSkillbarIsSlotActive(OWN_AGENT, 6));
    EXPECT_TRUE(CharCliSkillbarGetSlotFlag(OWN_AGENT, 6)) << "a skill stays suppressed when it is moved";
    // Skill 100 goes back to slot 1, because the checks below expect the original order.
    CharCliSkillbarMoveSlot(OWN_AGENT, 6, 1);
    EXPECT_EQ(TakeEvents(), "bar 1; bar 1");
    EXPECT_EQ(Send(MSG_ACTIVATION_ENDED, OWN_AGENT), "active 100 0 no");
    // The first answer leaves one of the two requests, so nothing changes for windows. The second
    // ends the pending state, and a third finds nothing left to end.
    EXPECT_EQ(Send(MSG_SKILL_NOT_PENDING, OWN_AGENT, 1u, 0u), "");
    EXPECT_TRUE(CharCliSkillbarIsSlotPending(OWN_AGENT, 0));
    EXPECT_EQ(Send(MSG_SKILL_NOT_PENDING, OWN_AGENT, 1u, 0u), "pending 1 0 no");
    EXPECT_EQ(Send(MSG_SKILL_NOT_PENDING, OWN_AGENT, 1u, 0u), "");

    EXPECT_EQ(Send(MSG_SKILL_RECHARGE, OWN_AGENT, 1u, 0u, 4u), "recharge 1 0 4 4");
    AdvanceTime(1500);
    // Of the 4 seconds, 1.5 have passed. The rest is returned in milliseconds, and the tolerance
    // allows for the steps in which time advances.
    EXPECT_NEAR(CharCliSkillbarGetRecharge(OWN_AGENT, 0), 2500, 20);
    CharCliUseSkill(OWN_AGENT, 0, 0, false);                    // still recharging
    EXPECT_EQ(TakeEvents(), "");
    // A skill keeps its recharge in another slot.
    EXPECT_EQ(Send(MSG_SKILL_BAR, OWN_AGENT, List{0, 0, 100, 1}, List(4), 0u), "bar 1");
    // Skill 100 was suppressed in slot 1. The new bar has skill 100 in slot 2 and skill 1 in slot
    // 3, and clears the old flag.
    EXPECT_FALSE(CharCliSkillbarGetSlotFlag(OWN_AGENT, 1)) << "no skill of a new bar is suppressed";
    EXPECT_NEAR(CharCliSkillbarGetRecharge(OWN_AGENT, 3), 2500, 20);
    AdvanceTime(5000);                                          // only the server ends a recharge
    EXPECT_NE(CharCliSkillbarGetRecharge(OWN_AGENT, 3), 0u);
    Send(MSG_SKILL_READY, OWN_AGENT, 1u, 0u);
    EXPECT_EQ(CharCliSkillbarGetRecharge(OWN_AGENT, 3), 0u);
    // A disabled skill has an endless recharge, shown as infinite to windows and as
    // SKILL_RECHARGE_NEVER in the query, until the server reports it ready.
    EXPECT_EQ(Send(MSG_SKILL_DISABLED, OWN_AGENT, 1u, 0u), "recharge 1 0 inf inf");
    EXPECT_EQ(CharCliSkillbarGetRecharge(OWN_AGENT, 3), SKILL_RECHARGE_NEVER);
    EXPECT_EQ(Send(MSG_SKILL_READY, OWN_AGENT, 1u, 0u), "recharge 1 0 0 0") << "an early end";

    EXPECT_EQ(Send(MSG_ADRENALINE, OWN_AGENT, 100u, 0u, 60u), "adrenaline 1");
    EXPECT_EQ(CharCliSkillbarGetShownAdrenaline(OWN_AGENT, 2), 60u);
    // Using skill 1 takes 25 from the adrenaline of skill 100: 60 - 25 = 35. The skill that isn't
    // on the bar takes nothing, so the second message leaves 35.
    EXPECT_EQ(Send(MSG_ADRENALINE_SPENT, OWN_AGENT, 1u, 0u), "adrenaline 1") << "another skill was used";
    EXPECT_EQ(Send(MSG_ADRENALINE_SPENT, OWN_AGENT, 99u, 0u), "") << "a skill that isn't on the bar";
    EXPECT_EQ(CharCliSkillbarGetShownAdrenaline(OWN_AGENT, 2), 35u);

    EXPECT_EQ(Send(MSG_SKILL_IN_SLOT, OWN_AGENT, 7u, 3201u, 0u), "bar 1");
    EXPECT_EQ(CharCliGetSkillbarSlot(OWN_AGENT, 7).skill, 3201u);

    // Another skill replaces a learnt one, and is lost later.
    constexpr u32 fleet = 3201, glow = 3202;
    // Slot 7 already holds this skill, but it must be learnt as well for the replacement to have a
    // learnt copy to move.
    GetServer().Send(MSG_SKILL_LEARNT, fleet, 1u);
    // The replacement changes both the slot and the learnt skills, so the old skill is no longer
    // unlocked and the new one is.
    EXPECT_EQ(Send(MSG_SKILL_REPLACED, glow, fleet, 0u), "bar 1");
    EXPECT_EQ(CharCliGetSkillbarSlot(OWN_AGENT, 7).skill, glow);
    EXPECT_EQ(CharCliIsSkillUnlocked(fleet), 0u);
    EXPECT_EQ(CharCliIsSkillUnlocked(glow), 1u);
    GetServer().Send(MSG_SKILL_LOST, glow);
    EXPECT_EQ(CharCliIsSkillUnlocked(glow), 0u);

    // Slots, skills and bars that don't exist
    EXPECT_EQ(Send(MSG_SKILL_IN_SLOT, OWN_AGENT, 9u, 1u, 0u), "");
    // Invalid numbers from the server must cause neither a change nor an event, since windows
    // would otherwise read a slot that doesn't exist.
    EXPECT_EQ(Send(MSG_SKILL_IN_SLOT, OWN_AGENT, 0u, 60'000u, 0u), "");
    EXPECT_EQ(Send(MSG_SKILL_BAR, OTHER_AGENT, List{1}, List{0}, 0u), "");
    EXPECT_EQ(Send(MSG_SKILL_RECHARGE, OTHER_AGENT, 1u, 0u, 4u), "");
}

TEST_F(CharacterClient, AttributeChangesApplyBeforeTheServerConfirmsThem) {
    constexpr u32 strength = 17, axe = 18;                      // of profession 1
    EnterWorld();
    RecordEvent(UI_MSG_ATTRIBUTE_FREE_POINTS, "free", "-u");
    GetServer().Send(MSG_ATTRIBUTES_BEGIN, OWN_AGENT, 10u, 200u);
    // The list has three parts of equal length: attributes, ranks, effective ranks. Strength has
    // rank 2 and effective rank 3, axe has 1 and 1.
    GetServer().Send(MSG_ALL_ATTRIBUTE_RANKS, OWN_AGENT, List{strength, axe, 2, 1, 3, 1});
    EXPECT_EQ(CharCliAttribGetEntry(OWN_AGENT, strength).effectiveRank, 3);
    // The cost is that of the next rank: going from 2 to 3 costs 3 points.
    EXPECT_EQ(CharCliAttribGetEntry(OWN_AGENT, strength).cost, 3u);

    ASSERT_TRUE(CharCliAttribRaise(OWN_AGENT, strength));
    ASSERT_TRUE(CharCliAttribRaise(OWN_AGENT, strength));
    // The two ranks cost 3 and 4 points: 10 - 3 = 7, then 7 - 4 = 3.
    EXPECT_EQ(TakeEvents(), "free 7; free 3");
    EXPECT_FALSE(CharCliAttribRaise(OWN_AGENT, strength));      // the next rank costs 5 points
    // Lowering axe from 1 to 0 gives back the single point that its rank had cost: 3 + 1 = 4.
    ASSERT_TRUE(CharCliAttribLower(OWN_AGENT, axe));
    EXPECT_EQ(TakeEvents(), "free 4");
    EXPECT_EQ(CharCliAttribGetFreePoints(OWN_AGENT), 4u);

    // For the first change, the server sends the new values and then confirms it. The other changes are still pending,
    // and are added to these values.
    EXPECT_EQ(Send(MSG_FREE_ATTRIBUTE_POINTS, OWN_AGENT, 7u), "free 7");
    // These are the server's values after the first change alone. Until the confirmation below,
    // that change is still in the client's list as well.
    Send(MSG_ATTRIBUTE_RANK, OWN_AGENT, strength, 3u, 4u);
    Send(MSG_ATTRIBUTE_CHANGE_CONFIRMED, OWN_AGENT, 0u);
    // The second raise is still pending: 3 + 1 = 4 for the rank and 4 + 1 = 5 for the effective
    // rank. The free points are 7 - 4 for that raise + 1 for axe = 4.
    EXPECT_EQ(CharCliAttribGetEntry(OWN_AGENT, strength).rank, 4);
    EXPECT_EQ(CharCliAttribGetEntry(OWN_AGENT, strength).effectiveRank, 5);
    EXPECT_EQ(CharCliAttribGetFreePoints(OWN_AGENT), 4u);
    Send(MSG_ATTRIBUTE_CHANGE_CONFIRMED, OWN_AGENT, 7u);        // there is no such change
    EXPECT_EQ(CharCliAttribGetEntry(OWN_AGENT, strength).rank, 4);

    // A list of all ranks replaces the pending changes.
    Send(MSG_ALL_ATTRIBUTE_RANKS, OWN_AGENT, List{strength, axe, 2, 1, 3, 1});
    // Rank 2 comes from the list. The free points aren't in it, so they return to the server's
    // last number, 7, without the costs of the dropped changes.
    EXPECT_EQ(CharCliAttribGetEntry(OWN_AGENT, strength).rank, 2);
    EXPECT_EQ(CharCliAttribGetFreePoints(OWN_AGENT), 7u);

    // A new list removes the attributes that aren't in it.
    constexpr u32 deathMagic = 5;
    RecordEvent(UI_MSG_ATTRIBUTE_REMOVED, "removed", "-u");
    Send(MSG_ALL_ATTRIBUTE_RANKS, OWN_AGENT, List{axe, deathMagic, 0, 2, 0, 2});
    // A position of 0 means that the removal is the first event. A window thus drops the attribute
    // before it hears of anything else.
    EXPECT_EQ(Send(MSG_ALL_ATTRIBUTE_RANKS, OWN_AGENT, List{axe, 0, 0}).find("removed 5"), 0u);

    // Attributes of the previous profession are removed.
    GetServer().Send(MSG_ALL_ATTRIBUTE_RANKS, OWN_AGENT, List{axe, 0, 0});
    // Axe, attribute 18, belongs to profession 1, so the change to profession 4 removes it even
    // though no new list has been sent.
    EXPECT_NE(Send(MSG_PROFESSIONS, OWN_AGENT, 4u, 0u, 0u).find("removed 18"), std::string::npos);

    // This account can play a profession of another campaign only with PvP characters.
    constexpr u32 otherProfession = 7, firstCampaign = 0x1, bothCampaigns = 0x5;
    // The first number has the campaigns for ordinary characters and the second those for PvP
    // characters. Bit 2, present only in the second, makes the difference in the loop below.
    GetServer().Send(MSG_CAMPAIGNS, firstCampaign, bothCampaigns, 1u, 1u);
    for (u32 isPvp : {0u, 1u}) {
        Send(MSG_PROFESSIONS, OWN_AGENT, otherProfession, 0u, isPvp);
        // The cursor has to start at 0 in each round, or the search would continue where the
        // previous one ended.
        u32 cursor = 0;
        EXPECT_EQ(CharCliAttribNextListed(OWN_AGENT, cursor) != nullptr, isPvp != 0);
    }
}

TEST_F(CharacterClient, QuestsAreAddedUpdatedAndRemoved) {
    RecordEvent(UI_MSG_QUEST_ADDED, "added", "upu");
    RecordEvent(UI_MSG_QUEST_DETAILS, "details", "u");
    RecordEvent(UI_MSG_QUEST_REMOVED, "removed", "=");
    RecordEvent(UI_MSG_QUEST_UPDATED, "updated", "upu");
    RecordEvent(UI_MSG_QUEST_ACTIVE, "active", "upu");
    EXPECT_EQ(Send(MSG_QUEST, 12u, 10.0f, 20.0f, 0u, 796u, 0u, u"\x101", u"\x102", u"\x103", 0u),
              "added 12 (10 20 0) 796");
    // A quest without a place is reported with infinite coordinates, so that windows can tell it
    // from one at the origin.
    EXPECT_EQ(Send(MSG_UNPLACED_QUEST, 7u, 0u, u"\x101", u"\x102", u"\x103", 0u), "added 7 (inf inf 0) 877");
    // The first quest becomes the current one by itself. A later one doesn't replace it.
    EXPECT_EQ(CharCliGetCurrentQuest().quest, 12u);
    QuestDetails details;
    // The texts come in separate messages. Until they arrive, the query fails, and a window has to
    // wait for the "details" event.
    EXPECT_FALSE(CharCliGetQuestDetails(7, details));
    EXPECT_EQ(Send(MSG_QUEST_TEXTS, 7u, u"\x104", u"\x105"), "details 7");
    EXPECT_EQ(Send(MSG_QUEST_OBJECTIVE, 7u, u"\x106"), "details 7");
    EXPECT_TRUE(CharCliGetQuestDetails(7, details));
    EXPECT_EQ(std::u16string(details.objective), u"\x106");
    EXPECT_EQ(Send(MSG_CURRENT_QUEST, 7u, 1.0f, 2.0f, 0u, 5u), "updated 7 (1 2 0) 5");
    EXPECT_EQ(Send(MSG_QUEST_MOVED, 12u, 3.0f, 4.0f, 0u, 5u), "") << "not the current quest";
    // A move of the current quest is announced with another event than its selection, though both
    // carry the same three fields.
    EXPECT_EQ(Send(MSG_QUEST_MOVED, 7u, 3.0f, 4.0f, 0u, 6u), "active 7 (3 4 0) 6");

    u32 cursor = 0;
    // Quests are listed by ascending number and not by arrival: 7 comes before 12, although 12 was
    // added first. QUEST_NONE marks the end.
    EXPECT_EQ(CharCliNextQuestId(cursor), 7u);
    EXPECT_EQ(CharCliNextQuestId(cursor), 12u);
    EXPECT_EQ(CharCliNextQuestId(cursor), QUEST_NONE);
    EXPECT_EQ(Send(MSG_QUEST_COMPLETE, 7u), "removed 7");
    // Completion removes the quest but leaves its flag set, so that a finished quest can still be
    // recognized. It was also the current quest, which is now none.
    EXPECT_TRUE(CharCliGetQuestFlags().Get(7));
    EXPECT_FALSE(CharCliGetCurrentQuest().quest);
    EXPECT_EQ(Send(MSG_QUEST_TEXTS, 7u, u"\x104", u"\x105"), "") << "the quest has been removed";
}

TEST_F(CharacterClient, ServerSelectsAnotherQuestAfterTheChosenOneIsRemoved) {
    // Sends the server's choice and tells whether the client accepted it.
    const auto followsServersQuest = [this](u32 quest) {
        GetServer().Send(MSG_CURRENT_QUEST, quest, 1.0f, 2.0f, 0u, 5u);
        return CharCliGetCurrentQuest().quest == quest;
    };
    for (u32 quest : {7u, 12u})
        GetServer().Send(MSG_QUEST, quest, 10.0f, 20.0f, 0u, 796u, 0u, u"\x101", u"\x102", u"\x103", 0u);
    // The player's choice takes precedence over the server's until the quest is gone, so the
    // selection of 12 is ignored first and accepted after the removal of 7.
    CharCliSetCurrentQuest(7);
    EXPECT_FALSE(followsServersQuest(12)) << "the answer to an earlier choice";
    GetServer().Send(MSG_QUEST_REMOVED, 7u);
    EXPECT_TRUE(followsServersQuest(12));
}

TEST_F(CharacterClient, BundlesAreDroppedEvenIfTheItemIsAlreadyRemoved) {
    constexpr u32 bundle = 70;
    EnterWorld();
    RecordEvent(UI_MSG_BUNDLE_TAKEN, "taken", "uu");
    RecordEvent(UI_MSG_BUNDLE_DROPPED, "dropped", "=");
    for (const bool isItemRemovedFirst : {false, true}) {
        // The item has to exist as a bundle before the agent takes it. The second round needs it
        // again because the first leaves the agent without it.
        ItCliOnItem(bundle, 0, ITEM_TYPE_BUNDLE, 0, 0, ITEM_NO_RECIPE, 0, 0, 1);
        EXPECT_EQ(Send(MSG_EQUIPMENT_PIECE, OWN_AGENT, 0u, bundle), "taken 1 70");
        if (isItemRemovedFirst)
            GetServer().Send(MSG_ITEM_REMOVED, bundle);
        // Item 0 empties the slot. In the second round the item can no longer be looked up, so the
        // client must remember that the agent carried a bundle.
        EXPECT_EQ(Send(MSG_EQUIPMENT_PIECE, OWN_AGENT, 0u, 0u), "dropped 1");
    }
}

TEST_F(CharacterClient, JoinsTextSplitAcrossMessages) {
    EnterWorld();
    // The two skipped fields stand between the text and the last number, which is the 0 at the end
    // of "said 3 Hello, world 0".
    RecordEvent(UI_MSG_CHAT_PLAYER, "said", "ut--u");
    RecordEvent(UI_MSG_CHAT_LINE, "line", "ut");
    RecordEvent(UI_MSG_NPC_TALK, "talk", "-ut");
    // The parts are collected until \x1 arrives, and nothing is shown until a further message says
    // who spoke.
    GetServer().Send(MSG_TEXT, u"\x108\x107" u"Hello, ");
    EXPECT_EQ(Send(MSG_TEXT, u"world\x1"), "");
    EXPECT_EQ(Send(MSG_TEXT_FROM_PLAYER, OWN_PLAYER, 3u), "said 3 Hello, world 0");
    EXPECT_EQ(Send(MSG_TEXT_FROM_PLAYER, OWN_PLAYER, 3u), "") << "the text has already been used";
    // A text without its end isn't shown. It must not become the start of the next text either,
    // which is why "News" arrives alone below.
    GetServer().Send(MSG_TEXT, u"\x108\x107" u"no end");
    EXPECT_EQ(Send(MSG_TEXT_FROM_PLAYER, OWN_PLAYER, 3u), "");
    GetServer().Send(MSG_TEXT, u"\x108\x107" u"News\x1");
    EXPECT_EQ(Send(MSG_TEXT_IS_CHAT_LINE, 0u, 10u), "line 10 News");
    GetServer().Send(MSG_SPEECH, u"\x108\x107" u"Greetings\x1");
    EXPECT_EQ(Send(MSG_SPEAKER, OTHER_AGENT), "talk 5 Greetings");
    // Speech, unlike chat, causes an event without a text too, so a window has to cope with
    // "none".
    EXPECT_EQ(Send(MSG_SPEAKER, OTHER_AGENT), "talk 5 none");
}

TEST_F(CharacterClient, StoresEffectsHeroesAndPetsOfEachAgent) {
    EnterWorld();
    RecordEvent(UI_MSG_BUFF_ADDED, "buff", "u");
    RecordEvent(UI_MSG_BUFF_RENEWED, "renewed", "uuuf");
    RecordEvent(UI_MSG_BUFF_REMOVED, "removed", "=");
    RecordEvent(UI_MSG_UPKEEP_ADDED, "upkeep", "u");
    RecordEvent(UI_MSG_HERO_ADDED, "hero", "u");
    RecordEvent(UI_MSG_HERO_ACTIVATED, "joins", "uu");
    RecordEvent(UI_MSG_HERO_DEACTIVATED, "leaves", "uu");
    RecordEvent(UI_MSG_HERO_MODE, "mode", "uu");
    RecordEvent(UI_MSG_PET_MODE, "pet mode", "uu");
    RecordEvent(UI_MSG_PET_REMOVED, "no pet", "=");
    // Elements in braces are evaluated in order, so all messages are sent one after another while
    // the array is built. Each case depends on the earlier ones: effect 40 can be removed because
    // it was added before, and the hero joins only after it became available.
    const struct { std::string events, expected; } cases[] = {
        {Send(MSG_TIMED_BUFF_ADDED, OTHER_AGENT, 100u, 3u, 41u, 10.0f), "buff 5"},
        {Send(MSG_TIMED_BUFF_ADDED, OTHER_AGENT, 100u, 3u, 41u, 10.0f), ""},    // this effect exists already
        {Send(MSG_BUFF_ADDED, OTHER_AGENT, OWN_AGENT, 1u, 3u, 40u), "buff 5"},
        {Send(MSG_UPKEEP_ADDED, OTHER_AGENT, OWN_AGENT, 1u, 3u, 40u), "upkeep 1"},
        {Send(MSG_BUFF_RENEWED, OTHER_AGENT, 4u, 41u, 8.0f), "renewed 5 41 4 8"},
        {Send(MSG_BUFF_RENEWED, OTHER_AGENT, 3u, 40u, 8.0f), ""},               // this effect has no duration
        {Send(MSG_BUFF_REMOVED, OTHER_AGENT, 42u), ""},
        {Send(MSG_BUFF_REMOVED, OTHER_AGENT, 40u), "removed 40"},
        {Send(MSG_HERO_ACTIVATED, 3u, OTHER_AGENT, 9u, 1u), ""},                // the hero isn't available yet
        {Send(MSG_HERO_AVAILABLE, 3u, 20u, 1u, 2u, 0u, 0u, 0u, 0u), "hero 3"},
        {Send(MSG_HERO_ACTIVATED, 3u, 0u, 9u, 1u), ""},                         // 0 isn't an agent
        {Send(MSG_HERO_ACTIVATED, 3u, OTHER_AGENT, 9u, 1u), "joins 3 5"},
        {Send(MSG_HERO_MODE, OTHER_AGENT, 2u), "mode 3 5"},
        {Send(MSG_HERO_MODE, 6u, 2u), ""},
        {(GetServer().Send(MSG_PET, 6u, OWN_AGENT, u"\x103", 0u, 0u, 1u), Send(MSG_HERO_MODE, 6u, 2u)), "pet mode 6 2"},
    };
    // The loop merely compares results that exist already. The pointer difference prints the index
    // of the case that failed.
    for (const auto& c : cases)
        EXPECT_EQ(c.events, c.expected) << &c - cases;
    EXPECT_EQ(CharCliFindHeroData(3)->agent, OTHER_AGENT);
    u32 cursor = 0;
    // Effect 40 was removed above, so 41 is the only one left. It has the value 4 from its renewal
    // in place of the original 3.
    const TargetBuff renewed = *CharCliBuffNextTarget(OTHER_AGENT, cursor);
    EXPECT_EQ(renewed.id, 41u);
    EXPECT_EQ(renewed.value, 4u);
    EXPECT_EQ(CharCliBuffNextTarget(OTHER_AGENT, cursor), nullptr);

    // Both agents leave the game. The next hero may have the same agent.
    Send(MSG_ATTRIBUTES_BEGIN, OTHER_AGENT, 10u, 200u);
    // The agent has an effect, a hero's role and, since the line above, attributes. One message
    // has to clear all three.
    EXPECT_EQ(Send(MSG_BUILD_REMOVED, OTHER_AGENT), "leaves 3 5");
    EXPECT_EQ(Send(MSG_BUILD_REMOVED, 6u), "no pet 6");
    // The hero stays available with agent 0, so it can be activated again with another agent.
    EXPECT_EQ(CharCliFindHeroData(3)->agent, 0u);
    EXPECT_EQ(CharCliBuffNextTarget(OTHER_AGENT, cursor = 0), nullptr);
    EXPECT_FALSE(CharCliAttribHasAgent(OTHER_AGENT));
}

TEST_F(CharacterClient, HealthAndEnergyFollowTheServer) {
    EnterWorld();
    // Held by reference so that each check below reads the current values.
    const AgentVitals& vitals = CharCliContext::Get().vitals[OWN_AGENT];
    const auto change = [this](CharProperty property, f32 value) {
        GetServer().Send(MSG_FLOAT_PROPERTY, property, OWN_AGENT, value);
    };
    // Health values and rates are fractions of the maximum, 480: 0.5 is 240, and 0.1 is 48 per
    // second. After one second, 240 + 48 = 288.
    change(PROPERTY_HEALTH, 0.5f);
    change(PROPERTY_HEALTH_RATE, 0.1f);
    GetServer().Send(MSG_TICK, 1000u);
    AgTick(1000);
    EXPECT_NEAR(vitals.health.ValueAt(AgGetTime()), 288, 0.1);
    // The damage is a quarter of the maximum and not of the present health: 288 - 120 = 168.
    change(PROPERTY_DAMAGE, -0.25f);
    EXPECT_NEAR(vitals.health.ValueAt(AgGetTime()), 168, 0.1);
    change(PROPERTY_ENERGY, 1);
    // Of 25 energy, 0.8 is 20. Spending 0.2, or 5, from there leaves 15, whereas 20 would remain
    // if it were taken from the full amount.
    GetServer().Send(MSG_ENERGY_LIMIT, OWN_AGENT, 0.8f, 0.0f);      // energy is spent from this fraction
    change(PROPERTY_ENERGY_SPENT, -0.2f);
    EXPECT_NEAR(vitals.energy.ValueAt(AgGetTime()), 15, 0.1);
    constexpr u32 dead = 0x10;
    // The health rate is still positive, so a second passes to show that a dead character doesn't
    // regain health.
    GetServer().Send(MSG_AGENT_STATE, OWN_AGENT, dead);
    GetServer().Send(MSG_TICK, 1000u);
    AgTick(1000);
    EXPECT_EQ(vitals.health.ValueAt(AgGetTime()), 0);
}

TEST_F(CharacterClient, DecompressesTheExploredMap) {
    RecordEvent(UI_MSG_EXPLORED_CHANGED, "explored");
    // 32 by 32 cells. In the first 16 rows, only the last cell is explored. The other 16 rows are explored completely.
    const u8 bytes[] = {4, 0, 255, 255, 1, 1, 4, 0, 0, 255, 255, 2};
    // The 12 bytes fill exactly three words, because the message carries words while the announced
    // size counts bytes.
    List compressed(3);
    std::memcpy(compressed.data(), bytes, sizeof bytes);
    GetServer().Send(MSG_EXPLORED_SIZE, 32u, 32u, u32(sizeof bytes));
    // Only 4 of the 12 bytes have arrived, so the map must still be empty. Windows hear of it once
    // it is complete.
    GetServer().Send(MSG_EXPLORED_CELLS, List{compressed[0]});
    EXPECT_EQ(CharCliGetCellMapSize().width, 0u);
    EXPECT_EQ(Send(MSG_EXPLORED_CELLS, List{compressed[1], compressed[2]}), "explored");
    const TArray<u32>& map = CharCliGetCellMap();
    // A row of 32 cells takes one word, with the first cell in the lowest bit. Row 15 therefore
    // has only bit 31 set.
    ASSERT_EQ(map.Count(), 32u);
    EXPECT_EQ(std::ranges::count(map, 0u), 15);
    EXPECT_EQ(map[15], 1u << 31);
    EXPECT_EQ(std::ranges::count(map, ~0u), 16);
    // Exploring a cell also reveals its neighbours, cut off at the edge: around column 0 of row 5,
    // columns 0 and 1 of rows 4 to 6 are set, which gives 3. Row 3 is out of reach.
    EXPECT_EQ(Send(MSG_CELL_EXPLORED, 0u, 5u), "explored");
    EXPECT_EQ(map[3], 0u);
    EXPECT_EQ(map[4], 3u);
    EXPECT_EQ(map[6], 3u);
    // Column 32 lies outside the map, so the message is ignored as a whole, although column 31
    // would be its neighbour.
    EXPECT_EQ(Send(MSG_CELL_EXPLORED, 32u, 5u), "");
}

TEST_F(CharacterClient, StoresCountersTitlesAndScores) {
    EnterWorld();
    RecordEvent(UI_MSG_COUNTER_CHANGED, "counter", "=");
    RecordEvent(UI_MSG_TITLE_CHANGED, "title", "=");
    RecordEvent(UI_MSG_SCORE_ADDED, "samples", "=");
    EXPECT_EQ(Send(MSG_COUNTER_CHANGED, 0u, 2500u), "counter 0");
    // The number is a change and not a total. As an unsigned number, -500 wraps around, and the
    // addition wraps back: 2500 - 500 = 2000.
    EXPECT_EQ(Send(MSG_COUNTER_CHANGED, 0u, u32(-500)), "counter 0");
    EXPECT_EQ(CharCliGetCounter(COUNTER_EXPERIENCE), 2000u);
    EXPECT_EQ(Send(MSG_COUNTER_CHANGED, 99u, 1u), "");
    EXPECT_EQ(Send(MSG_TITLE_POINTS, 4u, 10u), "") << "the server hasn't described this title yet";
    EXPECT_EQ(Send(MSG_TITLE, 4u, 0u, 5u, 1u, 0u, 2u, 9u, 0u, 0u, u"\x101", u"\x102"), "title 4");
    EXPECT_EQ(Send(MSG_TITLE_POINTS, 4u, 10u), "title 4");
    EXPECT_EQ(CharCliGetTitleEntryValue(4), 10u);

    // Each sample has three numbers for series 1 and three for series 4.
    GetServer().Send(MSG_SCORE_VALUES, List{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    // In 0x12, bits 1 and 4 are set, which names the series. Two samples of three numbers for two
    // series take 12 values, and these have to arrive before this message.
    GetServer().Send(MSG_SCORES, 2u, 0x12u);
    GetServer().Send(MSG_SCORE_VALUES, List{13, 14, 15});
    // The mask 0x10 names series 4 alone, so three values are enough for one more sample.
    EXPECT_EQ(Send(MSG_SCORE_SAMPLE, 2u, 0x10u), "samples 3");
    GetServer().Send(MSG_SCORE_VALUES, List{13, 14});
    // Two values are too few for the three of a sample, so nothing is added.
    EXPECT_EQ(Send(MSG_SCORE_SAMPLE, 3u, 0x10u), "");
    u32 cursor = 0;
    EXPECT_EQ(CharCliNextScoreEntry(cursor), 1u);
    EXPECT_EQ(CharCliNextScoreEntry(cursor), 4u);
    EXPECT_EQ(CharCliNextScoreEntry(cursor), 0u);
    TArray<u32> column;
    CharCliGetScoreColumn(4, 1, column);
    // The values are ordered by series: 1 to 6 belong to series 1 and 7 to 12 to series 4. Column
    // 1 of series 4 is thus 8 and 11, followed by 14 from the later sample.
    EXPECT_TRUE(std::ranges::equal(column, List{8, 11, 14}));
}

// After random messages, windows can still query the state, and the player can still act.
TEST_F(CharacterClient, SurvivesEveryMessage) {
    CRandom random(TestSeed());
    // The count must not be 0, since it is used as a divisor.
    const auto chooseBelow = [&random](u32 count) { return random.NextU32() % count; };
    // The random messages leave agents and state in disorder, so the world is entered anew after
    // every 1000 of them.
    for (u32 round = 0; round < 60; ++round) {
        EnterWorld();
        for (u32 agent = 2; agent < 6; ++agent)
            PlaceCreature(agent, chooseBelow(3), random.NextU32());
        for (u32 i = 0; i < 1000; ++i) {
            // About three in four messages concern characters and the rest agents.
            GetServer().SendRandomMessage(chooseBelow(4) ? CharMsgTables : AgMsgTables, random);
            const u32 agent = chooseBelow(6);
            // Agent 0 is chosen as well, and random messages may have removed the others, so the
            // queries are made only for characters that still exist.
            if (CharacterObject::Find(agent)) {
                CharCliGetAgentName(agent);
                CharCliGetAgentLevel(agent);
                CharCliGetAgentModelWord(agent, CharacterObject::Find(agent)->ShownDefinition());
                CharCliAgentMatchesTarget(chooseBelow(17), agent);
                CharCliGetAgentBundle(agent);
            }
            // Checked apart from the character, because an agent's attributes are stored
            // independently of it.
            if (CharCliAttribHasAgent(agent)) {
                CharCliAttribRaise(agent, chooseBelow(ATTRIBUTE_COUNT));
                CharCliAttribLower(agent, chooseBelow(ATTRIBUTE_COUNT));
            }
            // 6 and 7 have no case, so in about a quarter of the rounds the player does nothing.
            switch (chooseBelow(8)) {
            case 0: CharCliUseSkill(OWN_AGENT, chooseBelow(8), agent, false); break;
            case 1: CharCliSkillbarMoveSlot(agent, chooseBelow(8), chooseBelow(8)); break;
            case 2: CharCliWalkTo({f32(chooseBelow(8192)), f32(chooseBelow(8192)), 0}); break;
            // The conversion to s32 comes before the subtraction, so that the result is -1, 0 or 1
            // and doesn't wrap around.
            case 3: CharCliMoveDirection({1, 0}, s32(chooseBelow(3)) - 1, 500, s32(chooseBelow(3)) - 1, true); break;
            case 4: CharCliTurn(f32(chooseBelow(3)) - 1); break;
            // The two durations are chosen independently, so the server's time and the agents'
            // time may drift apart, as they don't in AdvanceWorld.
            case 5: GetServer().Send(MSG_TICK, chooseBelow(100)), AgTick(s32(chooseBelow(100))); break;
            }
        }
        AgRemoveAll(true);
        CharCliReset();
    }
}
