#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Text/Text.h"
#include "Practice/ServerClock.h"
#include "Practice/ServerItems.h"

#include <functional>
#include <map>
#include <optional>
#include <random>
#include <set>
#include <string>

class ServerLink;

// Who stands in the practice map, and where the player walks. Ways are straight where the server doesn't know the map.

// All on the same ground: a combat instance, an outpost, one from which a mission begins, and one on another continent.
constexpr u32 SERVER_MEADOW = 796, SERVER_TOWN = 799, SERVER_CAMP = 798, SERVER_HALL = 800, SERVER_LANDING = 194;
constexpr u32 SERVER_PLAYER = 1;                            // the client's own player number
constexpr u32 SERVER_PLAYER_AGENT = 1, SERVER_WARDEN = 2, SERVER_FOE = 3;    // the foe not in outposts
constexpr u32 SERVER_PLAYER_GROUP = 1, SERVER_FOE_GROUP = 2;
constexpr s32 SERVER_HEALTH = 480, SERVER_NPC_HEALTH = 100;         // the most that the player and the others have
constexpr u32 SERVER_ENERGY = 25;                           // the same, by himself
constexpr u32 SERVER_ATTACK_MS = 1300;                      // from blow to blow, which lands in the middle

// Of one connection in one map
struct ServerVisit {
    u32  map = SERVER_MEADOW;
    bool isMission = false;
    bool IsOutpost() const { return map != SERVER_MEADOW && !isMission; }

    std::map<u32, Vec2> places;                             // where the others are, or go to
    struct WalkStart { Vec2 position; ServerTime time; };
    std::map<u32, WalkStart> walkStarts;                    // of those who have walked
    std::map<u32, ServerItem> ground;                       // what lies there, by its agents
    MapPoint from = {0, 0}, to = {0, 0};                    // the player's last way
    f32  walkSpeed = 1;
    ServerTime walkStartTime;
    ServerTime clientTime = ServerNow();                    // the client's clock of the server
    u32  orderCount = 0;                                    // counts the player's: a new one ends the last
    s32  health = SERVER_HEALTH;
    struct Foe { Vec2 home; s32 health = SERVER_NPC_HEALTH; bool isFighting = false; };
    std::map<u32, Foe> foes;                                // by their agents
    u32  maxEnergy = SERVER_ENERGY;                         // the player's, with what he wears
    f32  energyRate = 0;                                    // points that come back in a second
    f32  energy = 0;                                        // as it was at that time
    ServerTime energyTime;
    std::minstd_rand dice{std::random_device()()};
    struct { u32 mode = 0, target = 0; std::optional<Vec2> flag = {}; } hero;     // what he has been told
    std::optional<Vec2> flag;                               // where the others of the party have been sent
    std::set<u32> busySkills, maintained;                   // the player's: in use or recharging, and kept up
    struct Effect { u32 amount; ServerTime until; };
    std::map<u32, Effect> effects;                          // on the player, by their skills
    u32  timedEffectCount = 0;                              // counts them
    std::set<u32> joinRequests;                             // the listings of parties that think about joining
    bool isAdvertAnswered = false;                          // another party has asked to join the player's
    bool isEnteringMission = false, hasBonus = false;       // on the mission, and of its goals
};

// Of one connection: it goes along on every journey. The hero belongs to the character.
struct ServerParty {
    bool hasHireling = false;
    std::set<u32> players;                                  // by their numbers
    std::map<std::u16string, u32> guildInvitations;         // to the guild, each with his rank
    bool isHardMode = false;                                // of the party
};

std::u16string ServerCoded(u32 text);                       // as messages name it
std::u16string ServerLiteral(const char16_t* text, u32 in = TextIdPlain);              // as it stands, or within another one
void ServerSendChatLine(ServerLink& link, u32 channel, const std::u16string& text);    // to the chat, as nobody's line

struct ServerCharacter {
    u32  agent;                                             // also the number of its definition
    u32  name;                                              // a text
    u32  modelFile;
    Vec2 position;
    u32  flags;                                             // CharDefinitionFlag
    u32  group = SERVER_PLAYER_GROUP;
    u32  level = 20;
};
void ServerAddCharacter(ServerLink& link, const ServerCharacter& character);
// Any agent that is already defined, such as a player. It looks at the place where the player comes in.
void ServerAddAgent(ServerLink& link, u32 agent, u32 kind, u32 kindWord, Vec2 place, u32 group);
void ServerSendElapsedTime(ServerLink& link);                  // that has passed; what is sent next happens now
u32  ServerWalkAgent(ServerLink& link, u32 agent, Vec2 to);    // anybody but the player; the milliseconds that it takes
void ServerStopAgent(ServerLink& link, u32 agent);             // where it has got to
bool ServerIsWalkable(ServerLink& link, Vec2 place);           // not in a house, for example
Vec2 ServerFindPositionNear(ServerLink& link, Vec2 whom, Vec2 beside);    // on his other side if this one is taken
// Whoever collides goes round houses, and round the others who do, unless they give way. It turns while it walks, too.
constexpr u32 SERVER_COLLIDES = 0x1 | 0x4, SERVER_GIVES_WAY = SERVER_COLLIDES | 0x2, SERVER_NO_OBSTACLE = 0x4;
// The player walks up to the agent, unless he gives another order on the way.
void ServerApproach(ServerLink& link, u32 agent, std::function<void()> onArrival);
void ServerContinueOrder(ServerLink& link, u32 ms, std::function<void()> what);    // then, unless he gives an order
Vec2 ServerGetPlayerPosition(const ServerVisit& visit);
void ServerSendRunSpeed(ServerLink& link);                  // the player's

void ServerAgentsOnMapEntered(ServerLink& link);
bool ServerAgentsHandleMessage(ServerLink& link, const u32* record);    // false: nothing about walking, talking or fighting
