#include "Practice/ServerAgents.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Text/TextFormat.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/CharMsg.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"

namespace {

constexpr u32 OWN = SERVER_PLAYER_AGENT;
constexpr f32 RUN_SPEED = 288, REACH = 90;
constexpr u32 WARDEN_NAME = 100'900, NEEDS_WEAPON = 100'932;
// At the landing each side glows in its colour.
constexpr u32 OF_REEDS = 100'936, OF_SALT = 100'937, GREEN = 3, RED = 2;
constexpr struct { u32 agent, name, glow; Vec2 place; } WATCHES[] = {
    {70, OF_REEDS, GREEN, {-90, 200}}, {71, OF_REEDS, GREEN, {-60, 260}},
    {72, OF_SALT, RED, {90, 200}}, {73, OF_SALT, RED, {60, 260}},
};

// On a way that leads onto something he is there when he has arrived.
MapPoint PlaceOf(const ServerVisit& visit) {
    const f32 walked = visit.walkSpeed * std::chrono::duration<f32>(ServerNow() - visit.walkStartTime).count();
    const Vec2 way = visit.to.Flat() - visit.from.Flat();
    if (walked >= Vec2Length(way))
        return visit.to;
    const Vec2 at = visit.from.Flat() + Vec2Normalize(way) * walked;
    return {at.x, at.y, visit.from.plane};
}

Vec2 PlaceOf(ServerVisit& visit, u32 agent) {
    const Vec2 to = visit.places[agent];
    const auto start = visit.walkStarts.find(agent);
    if (start == visit.walkStarts.end())
        return to;
    const auto [from, setOut] = start->second;
    const f32 walked = RUN_SPEED * std::chrono::duration<f32>(ServerNow() - setOut).count();
    return walked < Vec2Length(to - from) ? from + Vec2Normalize(to - from) * walked : to;
}

// How he goes: along a wall, or round a corner, he is slower than where his keys lead.
struct Gait {
    u32  facing = AG_FACING_FORWARD;
    Vec2 heading = {};                            // of the keys, if there are any

    f32 SpeedTowards(Vec2 way) const {
        constexpr f32 slowest = 0.33f;
        const f32 usual = facing < AG_FACING_BACKWARD ? 1 : facing < AG_FACING_RIGHT ? 0.66f : 0.75f;
        return heading == Vec2() || way == Vec2()
                   ? usual
                   : usual * std::clamp(Vec2Dot(Vec2Normalize(way), heading), slowest, 1.0f);
    }
};

f32 RunSpeed(const ServerLink& link) {
    return RUN_SPEED * (1 + f32(ServerGetEffect(link, SERVER_EFFECT_RUN_SPEED)) / 100);
}

// Returns how many milliseconds it takes.
u32 Walk(ServerLink& link, MapPoint to, const Gait& gait) {
    to.x = std::clamp(to.x, -WORLD_EDGE, WORLD_EDGE);
    to.y = std::clamp(to.y, -WORLD_EDGE, WORLD_EDGE);
    ServerVisit& visit = link.visit;
    visit.from = PlaceOf(visit);
    visit.to = to;
    const f32 factor = gait.SpeedTowards(to.Flat() - visit.from.Flat());
    visit.walkSpeed = RunSpeed(link) * factor;
    visit.walkStartTime = ServerNow();
    ++visit.orderCount;
    ServerSendElapsedTime(link);
    link.Send(MSG_AGENT_SPEED, OWN, factor, gait.facing);
    link.Send(MSG_AGENT_WALK, OWN, to.x, to.y, to.plane, visit.from.plane);
    return u32(std::ceil(Vec2Length(to.Flat() - visit.from.Flat()) / visit.walkSpeed * 1000));
}

// From corner to corner, as the client goes
using Way = std::vector<MapPoint>;
void WalkAlong(ServerLink& link, Way way, Gait gait, std::function<void()> onArrival) {
    if (link.visit.health <= 0)
        return;                                   // he said so before he heard of his death
    const u32 ms = Walk(link, way.front(), gait);
    way.erase(way.begin());
    ServerContinueOrder(link, ms, [=, &link] {
        if (!way.empty())
            WalkAlong(link, way, gait, onArrival);
        else if (onArrival)
            onArrival();
    });
}

constexpr u32 MOST_CORNERS = 9;
PathContext* GroundOf(ServerLink& link) {
    const auto& paths = link.world.paths;
    const auto at = paths.find(ConstMissionGet(link.visit.map).file);
    return at == paths.end() ? nullptr : at->second.get();
}

// Along walls, as long as the keys say so
Way Slide(ServerLink& link, const MapPoint& from, Vec2 way) {
    if (PathContext* ground = GroundOf(link); ground && way != Vec2{}) {
        constexpr f32 beyond = 0.5f;
        Way corners(MOST_CORNERS);
        corners.resize(PathWalk(*ground, from, Vec2Normalize(way), Vec2Length(way) + beyond, false, corners));
        // He may be ahead of where the client had him then.
        const MapPoint here = PlaceOf(link.visit);
        constexpr f32 near = 3;
        while (corners.size() > 1 &&
               MathDistSqPointSegment2d(here.Flat(), corners[0].Flat(), corners[1].Flat()) < near * near)
            corners.erase(corners.begin());
        if (from.plane != here.plane)
            corners.insert(corners.begin(), from);
        if (!corners.empty())
            return corners;
    }
    return {{from.x + way.x, from.y + way.y, from.plane}};
}

// Round what is in the way
Way FindWay(ServerLink& link, const MapPoint& to) {
    constexpr f32 longest = 10'000;
    Way corners(MOST_CORNERS);
    PathContext* ground = GroundOf(link);
    corners.resize(ground ? PathFindRoute(*ground, PlaceOf(link.visit), to, longest, corners) : 0);
    return corners.empty() ? Way{to} : corners;
}

}  // namespace

void ServerSendElapsedTime(ServerLink& link) {
    const auto passed = std::chrono::floor<std::chrono::milliseconds>(ServerNow() - link.visit.clientTime);
    if (!passed.count())
        return;
    link.visit.clientTime += passed;
    link.Send(MSG_TICK, u32(passed.count()));
}

void ServerSendRunSpeed(ServerLink& link) { link.Send(MSG_RUN_SPEED, OWN, RunSpeed(link)); }

std::u16string ServerCoded(u32 text) {
    const char16_t last = char16_t(WORD_VALUE_BASE + text % WORD_VALUE_RANGE);
    if (text < WORD_VALUE_RANGE)
        return {last};
    return {char16_t(WORD_BIT_MORE | (WORD_VALUE_BASE + text / WORD_VALUE_RANGE)), last};
}

void ServerSendChatLine(ServerLink& link, u32 channel, const std::u16string& text) {
    link.Send(MSG_TEXT, text.c_str());
    link.Send(MSG_TEXT_IS_CHAT_LINE, 0, channel);
}

std::u16string ServerLiteral(const char16_t* text, u32 in) {
    std::u16string coded = ServerCoded(in) + ServerCoded(TextStr1);
    for (; *text; ++text) {
        if (*text == '[' || *text == ']' || *text == '\\')
            coded += '\\';
        coded += *text;
    }
    return coded + u'\x1';
}

void ServerContinueOrder(ServerLink& link, u32 ms, std::function<void()> what) {
    link.Schedule(ms, [&link, order = link.visit.orderCount, what] {
        if (link.visit.orderCount == order)
            what();
    });
}

void ServerApproach(ServerLink& link, u32 agent, std::function<void()> onArrival) {
    const auto found = link.visit.places.find(agent);
    if (found == link.visit.places.end())
        return;
    const Vec2 here = ServerGetPlayerPosition(link.visit), way = found->second - here;
    const Vec2 goal = here + Vec2Normalize(way) * std::max(Vec2Length(way) - REACH, 0.0f);
    WalkAlong(link, FindWay(link, {goal.x, goal.y}), {}, std::move(onArrival));
}

void ServerAddAgent(ServerLink& link, u32 agent, u32 kind, u32 kindWord, Vec2 place, u32 group) {
    constexpr u32 start = 1000;
    constexpr f32 none = 0, radius = 24, groupRadius = 12;
    const Vec2 facing = place == Vec2() ? Vec2{0, 1} : -Vec2Normalize(place);
    const u32 flags = kind == AG_ITEM ? SERVER_NO_OBSTACLE : SERVER_COLLIDES;
    link.Send(MSG_AGENT, agent, kindWord, kind, flags, place.x, place.y, 0, facing.x, facing.y,
              AG_FACING_FORWARD, RUN_SPEED, 1.0f, radius, group, groupRadius, 0, 0, start, 0, none, none, place.x,
              place.y, 0, 0, place.x, place.y, 0);
    if (kind == AG_CHARACTER)
        link.Send(MSG_ATTACK_TIME, agent, SERVER_ATTACK_MS / 1000.0f, 1.0f);
    if (agent != OWN)
        link.visit.places[agent] = place;
}

u32 ServerWalkAgent(ServerLink& link, u32 agent, Vec2 to) {
    const Vec2 from = PlaceOf(link.visit, agent);
    link.visit.walkStarts[agent] = {from, ServerNow()};
    link.visit.places[agent] = to;
    ServerSendElapsedTime(link);
    link.Send(MSG_AGENT_WALK, agent, to.x, to.y, 0, 0);
    return u32(Vec2Length(to - from) / RUN_SPEED * 1000);
}

void ServerStopAgent(ServerLink& link, u32 agent) {
    ServerVisit& visit = link.visit;
    if (agent == OWN) {
        visit.from = visit.to = PlaceOf(visit);
        ++visit.orderCount;
    } else {
        visit.places[agent] = PlaceOf(visit, agent);
        visit.walkStarts.erase(agent);
    }
    ServerSendElapsedTime(link);
    link.Send(MSG_AGENT_STOPPED, agent);
}

bool ServerIsWalkable(ServerLink& link, Vec2 place) {
    PathContext* ground = GroundOf(link);
    return !ground || PathLocate(*ground, {place.x, place.y});
}

Vec2 ServerFindPositionNear(ServerLink& link, Vec2 whom, Vec2 beside) {
    return ServerIsWalkable(link, whom + beside) ? whom + beside : whom - beside;
}

void ServerAddCharacter(ServerLink& link, const ServerCharacter& who) {
    constexpr u32 fullSize = 100 << 24;
    link.Send(MSG_CHARACTER, who.agent, who.modelFile, 0, fullSize, 0, who.flags, 0, who.level,
              ServerCoded(who.name).c_str());
    ServerAddAgent(link, who.agent, AG_CHARACTER, CHAR_DEFINITION_NPC + who.agent, who.position, who.group);
    link.Send(MSG_PROPERTY, PROPERTY_LEVEL, who.agent, who.level);
    link.Send(MSG_PROPERTY, PROPERTY_HEALTH_MAXIMUM, who.agent, SERVER_NPC_HEALTH);
}

Vec2 ServerGetPlayerPosition(const ServerVisit& visit) { return PlaceOf(visit).Flat(); }

void ServerAgentsOnMapEntered(ServerLink& link) {
    ServerAddCharacter(link, {SERVER_WARDEN, WARDEN_NAME, CHARACTER_GUARD_FILE, {-170, 330}, CHAR_RESIDENT});
    ServerFightOnMapEntered(link);
    if (link.visit.map == SERVER_LANDING) {
        for (const auto& [agent, name, glow, place] : WATCHES) {
            ServerAddCharacter(link, {agent, name, CHARACTER_VILLAGER_FILE, place, CHAR_RESIDENT});
            link.Send(MSG_PROPERTY, PROPERTY_GLOW, agent, glow);
        }
    }
}

bool ServerAgentsHandleMessage(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case REQUEST_WALK:                     // to a place
    case REQUEST_STOP:                     // it has stopped there, and may have to step back
        WalkAlong(link, FindWay(link, std::get<0>(CharMsgSend68.Take(record))),
                  {record[0] == REQUEST_STOP ? AG_FACING_UNCHANGED : AG_FACING_FORWARD}, {});
        return true;
    case REQUEST_WALK_DIRECTION: {               // along a way, which the keys give
        const auto [from, way] = CharMsgSend67.Take(record);
        WalkAlong(link, Slide(link, from, way.Flat()),
                  {std::clamp<u32>(way.plane, 1, AG_FACING_LEFT), Vec2Normalize(way.Flat())}, {});
        return true;
    }
    case REQUEST_TURN: {
        const auto [angle, rate] = CharMsgSend70.Take(record);
        ServerSendElapsedTime(link);
        link.Send(MSG_AGENT_TURN, OWN, angle, rate * AG_TURN_SPEED);
        return true;
    }
    case REQUEST_CANCEL: return ++link.visit.orderCount, true;
    case REQUEST_FOLLOW:                   // what a click on a foe does without a weapon, too
        if (link.visit.foes.contains(record[1]) && !ServerClerk(link).FindItemAt(SERVER_WORN, EQUIP_MAIN_HAND))
            ServerSendChatLine(link, CHAT_ERROR, ServerCoded(NEEDS_WEAPON));
        return ServerApproach(link, record[1], [] {}), true;
    case REQUEST_ATTACK:
        if (const u32 foe = record[1]; link.visit.foes.contains(foe))
            ServerApproach(link, foe, [&link, foe] { ServerAttackFoe(link, foe); });
        return true;
    default: return false;
    }
}
