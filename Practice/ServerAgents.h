#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Text/Text.h"
#include "Practice/ServerClock.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerOrder.h"

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

class ServerLink;

// The agents of the practice maps, and how they walk. If the file of a map is missing, they walk through obstacles.

// These maps share the same terrain: a combat instance, an outpost, the outpost of a mission, a guild hall, and an
// outpost on another continent.
constexpr u32 SERVER_MEADOW = 796, SERVER_TOWN = 799, SERVER_CAMP = 798, SERVER_HALL = 800, SERVER_LANDING = 194;
// The client's player, and what belongs to the player. These numbers differ, so that tests notice if the client
// confuses them.
constexpr u32 SERVER_PLAYER = 31, SERVER_PLAYER_AGENT = 32, SERVER_PLAYER_GROUP = 33;
constexpr u32 SERVER_INVENTORY = 34, SERVER_PARTY = 35, SERVER_GUILD = 36;
constexpr u32 SERVER_WARDEN = 2, SERVER_FOE = 3;            // agents; outposts have no foe
constexpr u32 SERVER_FOE_GROUP = 2;
constexpr u32 SERVER_RESIDENT_GROUP = 0x6E6F6E63;           // 'nonc': neutral inhabitants of a map
constexpr s32 SERVER_HEALTH = 480, SERVER_NPC_HEALTH = 100;         // maximum health of the player and of all others
constexpr u32 SERVER_ENERGY = 25;                           // the player's maximum energy without equipment
constexpr u32 SERVER_ATTACK_MS = 1300;                      // duration of an attack, which hits halfway through

// The state of a connection while the player is on one map
struct ServerVisit {
    u32  map = SERVER_MEADOW;
    bool isMission = false;
    bool isLoading = true;                                  // the client hasn't loaded the map yet
    bool IsOutpost() const { return map != SERVER_MEADOW && !isMission; }

    std::map<u32, Vec2> places;                             // positions or destinations of all agents but the player's
    struct WalkStart { Vec2 position; ServerTime time; };
    std::map<u32, WalkStart> walkStarts;                    // by agent, for those that have walked
    std::map<u32, ServerItem> ground;                       // items on the ground, by agent
    MapPoint from = {0, 0}, to = {0, 0};                    // where the player's last walk starts and ends
    f32  walkSpeed = 1;                                     // of that walk, in units per second
    bool isStopping = false;                                // that walk only brings the character to a stop
    bool isLedByClient = false;                             // the client moves the character, and the server follows
    ServerTime walkStartTime;
    ServerTime clientTime = ServerNow();                    // the time up to which the client's clock has been advanced
    s32  health = SERVER_HEALTH;
    struct Foe { Vec2 home; s32 health = SERVER_NPC_HEALTH; bool isFighting = false; };
    std::map<u32, Foe> foes;                                // by agent
    u32  maxEnergy = SERVER_ENERGY;                         // the player's, including the bonus of equipment
    f32  energyRate = 0;                                    // points regained per second
    f32  energy = 0;                                        // the value at `energyTime`
    ServerTime energyTime;
    struct { u32 mode = 0, target = 0; std::optional<Vec2> flag = {}; } hero;    // the player's orders to the hero
    std::optional<Vec2> flag;                               // where the player has sent the other party members
    std::set<u32> busySkills, maintained;                   // skills in use or recharging; skills that cost upkeep
    // The player's order, and the current action of the player's character (ServerOrder.h)
    std::function<void()> order;                            // begins or continues the player's order, if there is one
    u32  stepCount = 0;                                     // counts the steps; a new one cancels the scheduled one
    struct SkillUse { u32 skill, copy, target; };           // `copy`: which one, if several slots have this skill
    std::optional<SkillUse> skillInUse, waitingSkill;       // `skillInUse`: until it takes effect
    std::optional<SkillUse> attackSkill;                    // replaces the next strike of the order to attack
    bool isAttacking = false;                               // until the attack hits
    ServerTime attackEndTime;                               // of the last attack; the next one begins after that
    struct Effect { u32 amount; ServerTime until; };
    std::map<u32, Effect> effects;                          // on the player, by skill
    u32  timedEffectCount = 0;                              // gives timed effects their ids
    std::set<u32> joinRequests;                             // pending requests to other parties, by listing
    bool isAdvertising = false;                             // the player's party is in the party search
    bool isAdvertAnswered = false;                          // another party has asked to join it
    u32  countdownChanges = 0;                              // starts and cancellations of the mission's countdown
    bool hasBonus = false;                                  // the mission's bonus objective is done
};

// The player's companions and party settings, which stay the same when the player travels. Whether the hero is in the
// party is stored with the character (ServerBuild).
struct ServerParty {
    bool hasHireling = false;
    std::set<u32> players;                                  // player numbers
    std::map<std::u16string, u32> guildInvitations;         // ranks of the characters invited to the guild, by name
    bool isHardMode = false;
};

// Returns an encoded string, which the client replaces with the string that has this number.
std::u16string ServerEncoded(u32 text);
// Returns an encoded string that shows `text` itself, inserted into the string with the number `format`.
std::u16string ServerLiteral(const char16_t* text, u32 format = TextIdPlain);
// Adds a line without a sender to the chat.
void ServerSendChatLine(ServerLink& link, u32 channel, const std::u16string& text);
// Shows the text with this number to the player for a few seconds.
void ServerSendNotice(ServerLink& link, u32 text);

struct ServerCharacter {
    u32  agent;                                             // also the number of its definition
    u32  name;                                              // number of a string
    u32  modelFile;
    Vec2 position;
    u32  flags;                                             // CharDefinitionFlag
    u32  group = SERVER_PLAYER_GROUP;
    u32  level = 20;
};
void ServerAddCharacter(ServerLink& link, const ServerCharacter& character);
// Adds an agent whose definition the client already has, such as a player. It faces the point where players arrive.
void ServerAddAgent(ServerLink& link, u32 agent, u32 type, u32 definition, Vec2 position, u32 group);
// Advances the client's clock to the present, so that the following messages take effect at the right time.
void ServerSendElapsedTime(ServerLink& link);
// Makes an agent walk to a position. Not for the player's agent. Returns how many milliseconds the walk takes.
u32  ServerWalkAgent(ServerLink& link, u32 agent, Vec2 destination);
// Stops an agent where it is.
void ServerStopAgent(ServerLink& link, u32 agent);
bool ServerIsWalking(const ServerVisit& visit, u32 agent);
// Returns false for positions inside obstacles, such as houses.
bool ServerIsWalkable(ServerLink& link, Vec2 position);
// Returns `position + offset`, or the point on the opposite side if that one isn't walkable.
Vec2 ServerFindPositionNear(ServerLink& link, Vec2 position, Vec2 offset);
// Movement flags. Agents with SERVER_COLLIDES walk around obstacles and around each other. Those with SERVER_GIVES_WAY
// do so, too, but other agents ignore them. Agents with SERVER_NO_OBSTACLE ignore obstacles and other agents, and other
// agents ignore them. All of these agents can turn while they walk.
constexpr u32 SERVER_COLLIDES = 0x1 | 0x4, SERVER_GIVES_WAY = SERVER_COLLIDES | 0x2, SERVER_NO_OBSTACLE = 0x4;
// Orders the player's character to walk up to the agent, and calls `onArrival` unless another order replaces this one.
void ServerApproach(ServerLink& link, u32 agent, std::function<void()> onArrival);
// Makes the player's character walk up to the agent now, as a step of an order. Calls `onArrival` there.
void ServerWalkUpTo(ServerLink& link, u32 agent, std::function<void()> onArrival);
// Makes the player's character stand still for an attack or a skill.
void ServerHaltPlayer(ServerLink& link);
Vec2 ServerGetPlayerPosition(const ServerVisit& visit);
void ServerSendRunSpeed(ServerLink& link);                  // of the player

void ServerAgentsOnMapEntered(ServerLink& link);
// Handles requests to walk, turn or attack. Returns false for other messages.
bool ServerAgentsHandleMessage(ServerLink& link, const u32* record);
