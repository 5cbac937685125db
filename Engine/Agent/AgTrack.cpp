#include "Engine/Agent/AgTrack.h"

#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"
#include "Net/Conn/AgMsg.h"


namespace {

constexpr s32 TOLERANCE = 250;                  // ms by which the player's view may be early or late
constexpr f32 TOLERATED_DISTANCE = 25;

bool IsLater(u32 time, u32 than, s32 ms) { return s32(time - than) > ms; }

MapPoint MotionAt(const AgHistoryNode& node, u32 time) {
    const Vec2 point = node.position.Flat() + node.velocity * (f32(s32(time - node.time)) * 0.001f);
    return {point.x, point.y, node.position.plane};
}

// The time at which the way from the node to the target passes nearest to a point.
u32 NearestTime(const AgHistoryNode& node, const MapPoint& target, u32 targetTime, Vec2 point) {
    const Vec2 way = target.Flat() - node.position.Flat();
    if (!target.IsSet() || Vec2LengthSq(way) < 1)
        return node.time;
    const f32 share = Vec2Dot(point - node.position.Flat(), way) / Vec2LengthSq(way);
    return node.time + u32(s32(std::lround(std::clamp(share, -1.0f, 2.0f) * f32(s32(targetTime - node.time)))));
}

// Where the server's reports have an agent at a certain time.
struct Expected {
    MapPoint position;
    MapPoint destination;                       // where it walks from there, unset if it stands
    const AgHistoryNode* node = nullptr;        // the report that says so, null once the last reported way is over
};

// Each report may be a little early or late. Of the positions that the reports allow, this returns the nearest to where
// the player sees the agent.
Expected FindExpected(const AgHistory& history, const MapPoint& seen, bool isWalking, u32 now) {
    const std::vector<AgHistoryNode>& nodes = history.nodes;
    MapPoint next = history.target;             // the end of the way that begins at the node, and the time there
    u32 nextTime = history.stamp;
    if (IsLater(now, nextTime, TOLERANCE))
        return {next.IsSet() ? next : nodes.back().position};

    const auto clampTime = [](u32 time, u32 from, u32 to) {
        return TimeBefore(time, from) ? from : TimeBefore(to, time) ? to : time;
    };
    size_t i = nodes.size();
    for (; i > 0 && IsLater(nodes[i - 1].time, now, TOLERANCE); --i) {
        next = nodes[i - 1].position;
        nextTime = nodes[i - 1].time;
    }
    if (i == 0)
        return {nodes[0].position, {}, &nodes[0]};

    Expected expected;
    f32 best = TOLERATED_DISTANCE * TOLERATED_DISTANCE;
    bool hasMatch = false;
    while (i-- > 0) {
        const AgHistoryNode& node = nodes[i];
        const MapPoint destination = node.IsStanding() ? MapPoint() : next;
        // Without a match the agent should be where the server's was at this time.
        if (!hasMatch && (!expected.node || IsLater(expected.node->time, now, 0)))
            expected = {next.IsSet() ? MotionAt(node, clampTime(now, node.time, nextTime)) : node.position, destination,
                        &node};
        MapPoint match = node.position;
        bool isOnWay = true;
        if (!node.IsStanding()) {
            // An agent that is a little before the way's beginning, or just past a corner, is on this way, too.
            const u32 time =
                clampTime(NearestTime(node, next, nextTime, seen.Flat()), now - TOLERANCE, now + TOLERANCE);
            isOnWay = !TimeBefore(nextTime, time);
            match = MotionAt(node, time);
        }
        const f32 distance = Vec2LengthSq(seen.Flat() - match.Flat());
        if (isOnWay && distance <= best) {
            best = distance;
            hasMatch = true;
            expected = {match, destination, &node};
        }
        if ((hasMatch && !isWalking) || IsLater(now, node.time, TOLERANCE))
            break;
        next = node.position;
        nextTime = node.time;
    }
    return expected;
}

}  // namespace

u32 AgTrack::Follow(u32 elapsedMs) {
    constexpr u32 silence = 1250, standstill = 3250, usual = 32;        // speeds are 32nds
    AgContext& context = AgContext::Get();
    const u32 silent = context.silentMs += elapsedMs;
    const u32 speed = silent >= standstill ? 0
                      : silent >= silence  ? usual - (silent - silence) * usual / (standstill - silence)
                                           : usual + (context.lag > 250) - (context.lag < -50);
    m_remainder += elapsedMs * speed;
    const u32 ms = m_remainder / usual;
    m_remainder %= usual;
    if (silent >= silence && m_silentBefore < silence)
        AgMsgSendSilence();
    else if (silent < silence && m_silentBefore >= silence)
        AgMsgSendSilenceEnds();
    m_silentBefore = silent;
    return ms;
}

void AgTrack::MarkUnconfirmed(u32 agent) {
    AgHistory& history = AgContext::Get().Find(agent)->history;
    if (history.isUnconfirmed)
        return;
    history = {.isUnconfirmed = true};
    m_lastCommanded = agent;
}

void AgTrack::ClearUnconfirmed(u32 agent) {
    AgSlot* slot = AgContext::Get().Find(agent);
    if (slot && slot->history.isUnconfirmed)
        slot->history = {};
}

bool AgTrack::IsHeld(u32 agent) const {
    const AgSlot* slot = AgContext::Get().Find(agent);
    return agent == m_lastCommanded || (slot && slot->history.isUnconfirmed);
}

bool AgTrack::IsLed(const CAgent& agent) const {
    const AgSlot* slot = AgContext::Get().Find(agent.id);
    return !agent.IsServer() && slot && !slot->history.isUnconfirmed;
}

void AgTrack::Forget(u32 agent) {
    if (agent == m_lastCommanded)
        m_lastCommanded = 0;
}

void AgTrack::Observe(const CAgent& agent) {
    AgSlot* slot = AgContext::Get().Find(agent.id);
    if (!slot)
        return;
    AgHistory& history = slot->history;
    if (history.isUnconfirmed && agent.IsServer()) {
        if (IsConfirmed(*slot, agent))
            return;
        history = {};
        slot->client->Notify(AG_NOTICE_STOPPED, slot->client->m_stopValue);         // the rest of his way is void
    } else if (history.isUnconfirmed == agent.IsServer()) {
        return;
    }

    constexpr s32 keptMs = 5000, newNodeAfter = 2500;
    const u32 now = agent.Now();
    const MapPoint position = agent.Position();
    const MapPoint target = agent.IsWalking() ? agent.m_destination : position;
    std::vector<AgHistoryNode>& nodes = history.nodes;
    const bool hasStopped = !agent.IsWalking() && !nodes.empty() && !nodes.back().IsStanding();
    const AgHistoryNode node{now, position, agent.m_velocity, agent.m_baseSpeed, agent.m_speedFactor,
                             agent.m_facingMode, agent.m_followed, agent.Facing()};
    const auto isSameMotion = [&](const AgHistoryNode& last) {
        return last.velocity == node.velocity && last.baseSpeed == node.baseSpeed &&
               last.speedFactor == node.speedFactor && last.facingMode == node.facingMode;
    };
    if (nodes.empty() || IsLater(now, nodes.back().time, newNodeAfter) || target != history.target ||
        !isSameMotion(nodes.back())) {
        std::erase_if(nodes, [&](const AgHistoryNode& old) { return IsLater(now, old.time, keptMs); });
        nodes.push_back(node);
    } else if (agent.IsWalking()) {
        return;
    }
    history.target = target;
    history.stamp = agent.IsWalking() ? agent.m_walkEnd : now;
    if (hasStopped)
        Face(*slot);
}

// Whether what the server reports is what the player has ordered, or leads to the same.
bool AgTrack::IsConfirmed(AgSlot& slot, const CAgent& agent) const {
    constexpr u32 unpredictable = 9;            // a facing mode of the server's own
    constexpr f32 near = 100, far = 300;
    if (agent.IsWalking() && agent.m_facingMode == unpredictable)
        return true;

    // On the way that the player's view has taken: the oldest part of it that fits.
    std::vector<AgHistoryNode>& nodes = slot.history.nodes;
    const MapPoint& reported = agent.m_basePosition;
    const auto fits = [&](const MapPoint& a, const MapPoint& b) {
        if (!b.IsSet())
            return false;
        if (a.Flat() == b.Flat())
            return Vec2LengthSq(a.Flat() - reported.Flat()) < near * near;
        f32 share;
        if (MathDistSqPointSegment2d(reported.Flat(), a.Flat(), b.Flat(), &share) >= near * near)
            return false;
        const Vec2 point = a.Flat() + (b.Flat() - a.Flat()) * share;
        const MapPoint nearest = share < 0.99f ? MapPoint{point.x, point.y, a.plane} : b;
        return MapGetWalkDistance(reported, nearest, near) <= near;
    };
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (fits(nodes[i].position, i + 1 < nodes.size() ? nodes[i + 1].position : slot.history.target)) {
            nodes.erase(nodes.begin(), nodes.begin() + ptrdiff_t(i));
            return true;
        }
    }

    // Or near enough to walk over.
    const MapPoint server = agent.Position(), client = slot.client->Position();
    if (MapGetWalkDistance(server, client, far) > far)
        return false;
    MapPoint way[4];
    return MapFindPath(server, client, far, way) && agent.IsClear(agent.Now(), server, way[0]);
}

void AgTrack::ResyncAll() {
    for (auto& [id, slot] : AgContext::Get().agents) {
        if (!slot.client || slot.client->IsRemoved())
            continue;
        if (slot.history.isUnconfirmed)
            slot.history = {};
        slot.client->CopyFrom(*slot.server, slot.client->id != m_lastCommanded);
    }
}

void AgTrack::OnArrived(const CAgent& agent) {
    AgSlot* slot = AgContext::Get().Find(agent.id);
    if (!slot || !IsLed(agent) || slot->history.nodes.empty())
        return;
    Correct(*slot, agent.Now());                // the next piece of its way begins without a pause
    Face(*slot);
}

void AgTrack::Reconcile() {
    constexpr s32 longAgo = 3333;
    AgContext& context = AgContext::Get();
    const u32 now = context.client.timer.Now();
    for (auto& [id, slot] : context.agents) {
        if (slot.history.nodes.empty() || slot.client->IsRemoved())
            continue;
        if (!slot.history.isUnconfirmed)
            Correct(slot, now);
        if (IsLater(now, slot.history.nodes.back().time, longAgo))
            Observe(slot.history.isUnconfirmed ? *slot.client : *slot.server);
    }
}

// The player's own character isn't thrown about while it walks and can soon be straight in its place. One that stands
// on both sides may lie or be held.
bool AgTrack::CanCatchUp(const AgSlot& slot, const MapPoint& position, const MapPoint& right,
                         const MapPoint& destination) const {
    constexpr f32 seconds = 1, furthest = 10'000;
    const CAgent& agent = *slot.client;
    const MapPoint& goal = destination.IsSet() ? destination : right;
    MapPoint corners[2];
    return agent.id == m_lastCommanded && (agent.IsWalking() || slot.server->IsWalking()) &&
           Vec2Length(right.Flat() - position.Flat()) < seconds * agent.m_baseSpeed &&
           MapFindPath(position, goal, furthest, corners) == 1;
}

// Brings the player's view of an agent to where the server's reports have it.
void AgTrack::Correct(AgSlot& slot, u32 now) {
    CAgent& agent = *slot.client;
    const MapPoint position = agent.PositionAt(now);
    const Expected expected = FindExpected(slot.history, position, agent.IsWalking(), now);
    const MapPoint &right = expected.position, &destination = expected.destination;
    AgHistoryNode way{};
    if (expected.node) {
        std::vector<AgHistoryNode>& nodes = slot.history.nodes;
        way = *expected.node;
        nodes.erase(nodes.begin(), nodes.begin() + (expected.node - nodes.data()));
    }

    constexpr f32 halfStep = 10;                // else the player would see his own legs step back
    const f32 near = agent.id == m_lastCommanded ? halfStep : 1;
    const bool isOff = MapGetWalkDistance(right, position, TOLERATED_DISTANCE) > TOLERATED_DISTANCE;
    const bool jumps = isOff && !CanCatchUp(slot, position, right, destination);
    if (jumps)
        agent.SetPosition(right);
    const MapPoint& from = jumps ? right : position;
    constexpr f32 hurry = 1.5f;                 // else he would stay ahead or behind as long as the server's runs on
    const auto left = [&](const MapPoint& point) { return Vec2Length(destination.Flat() - point.Flat()); };
    const f32 behind = !isOff || jumps ? 0 : left(position) - left(right);
    const f32 speedFactor = way.speedFactor * (std::fabs(behind) < halfStep ? 1 : behind < 0 ? 1 / hurry : hurry);
    const bool isOnWay = !jumps && destination == agent.FinalDestination() && speedFactor == agent.m_speedFactor &&
                         way.facingMode == agent.m_facingMode;
    if (destination.IsSet() && destination != from && !isOnWay) {
        agent.SetSpeedFactor(speedFactor, way.facingMode);
        agent.WalkTo(destination, way.followed);
        if (way.facingMode != AG_FACING_UNCHANGED)
            agent.SetFacing(way.facing, AG_FACING_FORWARD);
    } else if (!destination.IsSet() && !jumps && agent.FinalDestination() != right &&
               Vec2LengthSq(right.Flat() - position.Flat()) > near * near && agent.IsClear(now, position, right)) {
        // Whoever stands where he stopped, and not quite where he should, would stay there. A slow step hardly shows.
        constexpr f32 slowly = 0.3f;
        agent.SetSpeedFactor(isOff ? hurry : slowly, isOff ? AG_FACING_FORWARD : AG_FACING_UNCHANGED);
        agent.WalkTo(right, 0);
    }
}

// Whoever stands looks where the server's does, which may have turned before he was there.
void AgTrack::Face(AgSlot& slot) {
    constexpr f32 slightly = 0.01f;             // radians
    CAgent& agent = *slot.client;
    const CAgent& server = *slot.server;
    if (agent.IsWalking() || server.IsWalking() || IsHeld(agent.id))
        return;
    const f32 angle = server.AngleAt(server.Now());
    if (server.IsTurning())
        agent.TurnTo(server.m_turnTarget, server.m_turnRate);
    else if (std::fabs(std::remainder(angle - agent.AngleAt(agent.Now()), TURN)) > slightly)
        agent.TurnTo(angle, AG_TURN_SPEED);
}
