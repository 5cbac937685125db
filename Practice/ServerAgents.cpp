#include "Practice/ServerAgents.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Text/TextFormat.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"

namespace {

constexpr u32 PLAYER_AGENT = SERVER_PLAYER_AGENT;
constexpr f32 RUN_SPEED = 288, APPROACH_DISTANCE = 90;
constexpr f32 MIN_WALK = 1;                       // shorter walks only correct the player's position
constexpr u32 WARDEN_NAME = 100'900, NEEDS_WEAPON = 100'932;
// The guards at the landing belong to two sides, which glow in different colours.
constexpr u32 REED_WATCH = 100'936, SALT_WATCH = 100'937, GREEN = 3, RED = 2;
constexpr struct { u32 agent, name, glow; Vec2 position; } GUARDS[] = {
    {70, REED_WATCH, GREEN, {-90, 200}}, {71, REED_WATCH, GREEN, {-60, 260}},
    {72, SALT_WATCH, RED, {90, 200}}, {73, SALT_WATCH, RED, {60, 260}},
};

// Returns the player's position. On a walk to another plane, the plane changes on arrival.
MapPoint GetPlayerPosition(const ServerVisit& visit) {
    const f32 walked = visit.walkSpeed * std::chrono::duration<f32>(ServerNow() - visit.walkStartTime).count();
    const Vec2 walk = visit.to.Flat() - visit.from.Flat();
    if (walked >= Vec2Length(walk))
        return visit.to;
    const Vec2 position = visit.from.Flat() + Vec2Normalize(walk) * walked;
    return {position.x, position.y, visit.from.plane};
}

// Returns where the agent is now, even if it is walking.
Vec2 GetAgentPosition(const ServerVisit& visit, u32 agent) {
    const Vec2 destination = visit.places.at(agent);
    const auto start = visit.walkStarts.find(agent);
    if (start == visit.walkStarts.end())
        return destination;
    const auto [startPosition, startTime] = start->second;
    const f32 walked = RUN_SPEED * std::chrono::duration<f32>(ServerNow() - startTime).count();
    const Vec2 walk = destination - startPosition;
    return walked < Vec2Length(walk) ? startPosition + Vec2Normalize(walk) * walked : destination;
}

// How the player walks. Walking along a wall or around a corner is slower than walking in the direction of the keys.
struct Gait {
    u32  facing = AG_FACING_FORWARD;
    Vec2 keyDirection = {};                       // zero if the walk was started with the mouse

    f32 GetSpeedFactor(Vec2 direction) const {
        constexpr f32 minFactor = 0.33f, backwardFactor = 0.66f, sidewaysFactor = 0.75f;
        const f32 factor = facing < AG_FACING_BACKWARD ? 1
                           : facing < AG_FACING_RIGHT  ? backwardFactor
                                                       : sidewaysFactor;
        if (keyDirection == Vec2() || direction == Vec2())
            return factor;
        return factor * std::clamp(Vec2Dot(Vec2Normalize(direction), keyDirection), minFactor, 1.0f);
    }
};

f32 GetRunSpeed(const ServerLink& link) {
    return RUN_SPEED * (1 + f32(ServerGetEffect(link, SERVER_EFFECT_RUN_SPEED)) / 100);
}

// Makes the player walk to the destination in a straight line. Returns how many milliseconds the walk takes.
u32 Walk(ServerLink& link, MapPoint destination, const Gait& gait) {
    destination.x = std::clamp(destination.x, -WORLD_EDGE, WORLD_EDGE);
    destination.y = std::clamp(destination.y, -WORLD_EDGE, WORLD_EDGE);
    ServerVisit& visit = link.visit;
    visit.from = GetPlayerPosition(visit);
    visit.to = destination;
    const Vec2 walk = destination.Flat() - visit.from.Flat();
    const f32 factor = gait.GetSpeedFactor(walk);
    visit.walkSpeed = GetRunSpeed(link) * factor;
    visit.walkStartTime = ServerNow();
    visit.isStopping = gait.facing == AG_FACING_UNCHANGED;
    ServerSendElapsedTime(link);
    link.Send(MSG_AGENT_SPEED_FACTOR, PLAYER_AGENT, factor, gait.facing);
    link.Send(MSG_AGENT_WALK, PLAYER_AGENT, destination.x, destination.y, destination.plane, visit.from.plane);
    return u32(std::ceil(Vec2Length(walk) / visit.walkSpeed * 1000));
}

// Makes the player walk along the route, from corner to corner as the client does.
using Route = std::vector<MapPoint>;
void WalkAlong(ServerLink& link, Route route, Gait gait, std::function<void()> onArrival) {
    if (link.visit.health <= 0)
        return;                                   // the client didn't know yet that the player had died
    const u32 ms = Walk(link, route.front(), gait);
    route.erase(route.begin());
    ServerContinueOrder(link, ms, [=, &link] {
        if (!route.empty())
            WalkAlong(link, route, gait, onArrival);
        else if (onArrival)
            onArrival();
    });
}

constexpr u32 MAX_CORNERS = 9;
// Returns null if the file of the map is missing.
PathContext* FindPaths(ServerLink& link) {
    const auto& allPaths = link.world.paths;
    const auto found = allPaths.find(ConstMissionGet(link.visit.map).file);
    return found == allPaths.end() ? nullptr : found->second.get();
}

// Removes the corners that are already behind someone at this position.
void SkipPassedCorners(Route& corners, const MapPoint& position) {
    constexpr f32 maxDistance = 3;
    while (corners.size() > 1) {
        const f32 squaredDistance = MathDistSqPointSegment2d(position.Flat(), corners[0].Flat(), corners[1].Flat());
        const bool isPastFirstCorner = squaredDistance < maxDistance * maxDistance;
        if (!isPastFirstCorner)
            return;
        corners.erase(corners.begin());
    }
}

// Returns the route in the direction of the pressed keys, which follows walls that are in the way.
Route FindRouteAlongWalls(ServerLink& link, const MapPoint& from, Vec2 walk) {
    constexpr f32 extraLength = 0.5f;
    const Route straightRoute = {{from.x + walk.x, from.y + walk.y, from.plane}};
    PathContext* paths = FindPaths(link);
    if (!paths || walk == Vec2{})
        return straightRoute;

    Route corners(MAX_CORNERS);
    corners.resize(PathWalk(*paths, from, Vec2Normalize(walk), Vec2Length(walk) + extraLength, false, corners));
    // The player may have walked on since the client sent the request.
    const MapPoint position = GetPlayerPosition(link.visit);
    SkipPassedCorners(corners, position);
    // The corners can only be reached from the plane of `from`. A player on another one walks there first.
    if (from.plane != position.plane)
        corners.insert(corners.begin(), from);
    return corners.empty() ? straightRoute : corners;
}

// Returns the route to a position, which leads around obstacles.
Route FindRoute(ServerLink& link, const MapPoint& to) {
    constexpr f32 maxLength = 10'000;
    Route corners(MAX_CORNERS);
    PathContext* paths = FindPaths(link);
    corners.resize(paths ? PathFindRoute(*paths, GetPlayerPosition(link.visit), to, maxLength, corners) : 0);
    return corners.empty() ? Route{to} : corners;
}

// Shortens a route that begins at `start` by this distance. The route is empty if it was shorter.
void ShortenRoute(Route& route, Vec2 start, f32 distance) {
    while (!route.empty()) {
        const Vec2 corner = route.size() > 1 ? route[route.size() - 2].Flat() : start;
        MapPoint& end = route.back();
        const Vec2 leg = end.Flat() - corner;
        const f32 length = Vec2Length(leg);
        if (length > distance + MIN_WALK) {
            const Vec2 newEnd = corner + leg * (1 - distance / length);
            end = {newEnd.x, newEnd.y, end.plane};
            return;
        }
        distance = std::max(distance - length, 0.0f);
        route.pop_back();
    }
}

}  // namespace

void ServerSendElapsedTime(ServerLink& link) {
    const auto elapsed = std::chrono::floor<std::chrono::milliseconds>(ServerNow() - link.visit.clientTime);
    if (!elapsed.count())
        return;
    link.visit.clientTime += elapsed;
    link.Send(MSG_TICK, u32(elapsed.count()));
}

void ServerSendRunSpeed(ServerLink& link) { link.Send(MSG_AGENT_BASE_SPEED, PLAYER_AGENT, GetRunSpeed(link)); }

std::u16string ServerEncoded(u32 text) {
    const char16_t lastUnit = char16_t(WORD_VALUE_BASE + text % WORD_VALUE_RANGE);
    if (text < WORD_VALUE_RANGE)
        return {lastUnit};
    return {char16_t(WORD_BIT_MORE | (WORD_VALUE_BASE + text / WORD_VALUE_RANGE)), lastUnit};
}

void ServerSendChatLine(ServerLink& link, u32 channel, const std::u16string& text) {
    link.Send(MSG_TEXT, text.c_str());
    link.Send(MSG_TEXT_IS_CHAT_LINE, 0, channel);
}

void ServerSendNotice(ServerLink& link, u32 text) {
    link.Send(MSG_NOTICE_TEXT, ServerEncoded(text).c_str());
    link.Send(MSG_NOTICE);
}

std::u16string ServerLiteral(const char16_t* text, u32 format) {
    std::u16string encoded = ServerEncoded(format) + ServerEncoded(TextStr1);
    for (; *text; ++text) {
        if (*text == '[' || *text == ']' || *text == '\\')
            encoded += '\\';
        encoded += *text;
    }
    return encoded + u'\x1';
}

// The player stops at some distance from the agent.
void ServerWalkUpTo(ServerLink& link, u32 agent, std::function<void()> onArrival) {
    const auto found = link.visit.places.find(agent);
    if (found == link.visit.places.end())
        return ServerEndOrder(link);
    Route route = FindRoute(link, {found->second.x, found->second.y});
    ShortenRoute(route, ServerGetPlayerPosition(link.visit), APPROACH_DISTANCE);
    if (!route.empty())
        return WalkAlong(link, route, {}, std::move(onArrival));
    ServerHaltPlayer(link);
    onArrival();
}

void ServerApproach(ServerLink& link, u32 agent, std::function<void()> onArrival) {
    ServerGiveOrder(link, [=, &link] {
        ServerWalkUpTo(link, agent, [=, &link] {
            ServerEndOrder(link);
            onArrival();
        });
    });
}

// The client receives this a moment later, when its character has already walked on. So that the character doesn't
// slide back, the walk only ends a few steps ahead.
void ServerHaltPlayer(ServerLink& link) {
    constexpr f32 maxDistance = 15;
    const ServerVisit& visit = link.visit;
    const MapPoint position = GetPlayerPosition(visit);
    const Vec2 walk = visit.to.Flat() - position.Flat();
    if (visit.isStopping || Vec2Length(walk) <= maxDistance)
        return;
    const Vec2 end = position.Flat() + Vec2Normalize(walk) * maxDistance;
    Walk(link, {end.x, end.y, position.plane}, {AG_FACING_UNCHANGED});
}

// Adds an agent that stands still. Its definition must have been sent before.
void ServerAddAgent(ServerLink& link, u32 agent, u32 type, u32 definition, Vec2 position, u32 group) {
    constexpr u32 startTime = 1000, plane = 0, followedAgent = 0;
    constexpr f32 speedFactor = 1, radius = 24, groupRadius = 12, velocityX = 0, velocityY = 0;
    // Everybody looks at the middle of the map.
    const Vec2 facing = position == Vec2() ? Vec2{0, 1} : -Vec2Normalize(position);
    const u32 flags = type == AG_ITEM ? SERVER_NO_OBSTACLE : SERVER_COLLIDES;
    link.Send(MSG_AGENT, agent, definition, type, flags,
              position.x, position.y, plane,
              facing.x, facing.y, AG_FACING_FORWARD,
              RUN_SPEED, speedFactor, radius, group, groupRadius,
              0, 0, startTime, 0,                       // the agent isn't walking, and makes no detour
              velocityX, velocityY,
              position.x, position.y, plane,            // final destination
              followedAgent,
              position.x, position.y, plane);           // next destination
    if (type == AG_CHARACTER)
        link.Send(MSG_ATTACK_TIME, agent, SERVER_ATTACK_MS / 1000.0f, 1.0f);
    if (agent != PLAYER_AGENT)
        link.visit.places[agent] = position;
}

u32 ServerWalkAgent(ServerLink& link, u32 agent, Vec2 destination) {
    const Vec2 position = GetAgentPosition(link.visit, agent);
    link.visit.walkStarts[agent] = {position, ServerNow()};
    link.visit.places[agent] = destination;
    ServerSendElapsedTime(link);
    link.Send(MSG_AGENT_WALK, agent, destination.x, destination.y, 0, 0);
    return u32(Vec2Length(destination - position) / RUN_SPEED * 1000) + 1;       // rounded up
}

void ServerStopAgent(ServerLink& link, u32 agent) {
    ServerVisit& visit = link.visit;
    if (agent == PLAYER_AGENT) {
        visit.from = visit.to = GetPlayerPosition(visit);
        ServerCancelActions(link);
    } else {
        visit.places[agent] = GetAgentPosition(visit, agent);
        visit.walkStarts.erase(agent);
    }
    ServerSendElapsedTime(link);
    link.Send(MSG_AGENT_STOPPED, agent);
}

bool ServerIsWalking(const ServerVisit& visit, u32 agent) {
    if (agent == PLAYER_AGENT)
        return ServerGetPlayerPosition(visit) != visit.to.Flat();
    return GetAgentPosition(visit, agent) != visit.places.at(agent);
}

bool ServerIsWalkable(ServerLink& link, Vec2 position) {
    PathContext* paths = FindPaths(link);
    return !paths || PathLocate(*paths, {position.x, position.y});
}

Vec2 ServerFindPositionNear(ServerLink& link, Vec2 position, Vec2 offset) {
    return ServerIsWalkable(link, position + offset) ? position + offset : position - offset;
}

void ServerAddCharacter(ServerLink& link, const ServerCharacter& character) {
    constexpr u32 fullSize = 100 << 24;
    link.Send(MSG_CHARACTER_DEFINITION, character.agent, character.modelFile, 0, fullSize, 0, character.flags, 0,
              character.level, ServerEncoded(character.name).c_str());
    ServerAddAgent(link, character.agent, AG_CHARACTER, CHAR_DEFINITION_NPC + character.agent, character.position,
                   character.group);
    link.Send(MSG_PROPERTY, PROPERTY_LEVEL, character.agent, character.level);
    link.Send(MSG_PROPERTY, PROPERTY_HEALTH_MAXIMUM, character.agent, SERVER_NPC_HEALTH);
}

Vec2 ServerGetPlayerPosition(const ServerVisit& visit) { return GetPlayerPosition(visit).Flat(); }

void ServerAgentsOnMapEntered(ServerLink& link) {
    ServerAddCharacter(link, {SERVER_WARDEN, WARDEN_NAME, CHARACTER_GUARD_FILE, {-170, 330}, CHAR_RESIDENT});
    ServerFightOnMapEntered(link);
    if (link.visit.map == SERVER_LANDING) {
        for (const auto& [agent, name, glow, position] : GUARDS) {
            ServerAddCharacter(link, {agent, name, CHARACTER_VILLAGER_FILE, position, CHAR_RESIDENT});
            link.Send(MSG_PROPERTY, PROPERTY_GLOW, agent, glow);
        }
    }
}

// Handles requests to walk or turn. Returns false if the message is another request.
static bool HandleMovement(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case REQUEST_WALK: {
        const auto [destination] = CharMsgSend68.Take(record);
        ServerCancelActions(link);
        ServerGiveOrder(link, [=, &link] {
            WalkAlong(link, FindRoute(link, destination), {AG_FACING_FORWARD}, [&link] { ServerEndOrder(link); });
        });
        link.visit.isLedByClient = true;
        return true;
    }
    case REQUEST_STOP: {                         // the client has stopped here, so the player may have to step back
        // This is also sent when the player has turned, which doesn't end an order.
        if (!link.visit.isLedByClient)
            return true;
        const auto [destination] = CharMsgSend68.Take(record);
        const f32 distance = Vec2Length(destination.Flat() - ServerGetPlayerPosition(link.visit));
        if (!ServerIsWalking(link.visit, PLAYER_AGENT) && distance <= MIN_WALK)
            return true;
        ServerCancelActions(link);
        WalkAlong(link, FindRoute(link, destination), {AG_FACING_UNCHANGED}, {});
        return true;
    }
    case REQUEST_WALK_DIRECTION: {               // in the direction of the pressed keys
        const auto [from, walk] = CharMsgSend67.Take(record);
        const Vec2 direction = walk.Flat();
        const u32 facing = std::clamp<u32>(walk.plane, 1, AG_FACING_LEFT);      // sent in place of the plane
        ServerCancelActions(link);
        link.visit.isLedByClient = true;
        WalkAlong(link, FindRouteAlongWalls(link, from, direction), {facing, Vec2Normalize(direction)}, {});
        return true;
    }
    case REQUEST_TURN: {
        const auto [angle, rate] = CharMsgSend70.Take(record);
        ServerSendElapsedTime(link);
        link.Send(MSG_AGENT_TURN, PLAYER_AGENT, angle, rate * AG_TURN_SPEED);
        return true;
    }
    default: return false;
    }
}

// Handles requests to walk, follow or attack. Returns false if the message is for another module.
bool ServerAgentsHandleMessage(ServerLink& link, const u32* record) {
    if (HandleMovement(link, record))
        return true;
    const u32 agent = record[1];
    const bool isFoe = link.visit.foes.contains(agent);
    switch (record[0]) {
    case REQUEST_CANCEL:
        ServerCancelActions(link);
        link.visit.isLedByClient = true;
        return true;
    case REQUEST_FOLLOW:                         // also sent for a click on a foe, if the player has no weapon
        if (isFoe && !ServerClerk(link).FindItemAt(SERVER_WORN, EQUIP_MAIN_HAND))
            ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(NEEDS_WEAPON));
        ServerCancelActions(link);
        ServerApproach(link, agent, [] {});
        return true;
    case REQUEST_ATTACK:
        if (isFoe)
            ServerAttackFoe(link, agent);
        return true;
    default: return false;
    }
}
