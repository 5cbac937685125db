#include "Engine/Agent/AgTrack.h"

#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"
#include "Net/Conn/AgMsg.h"


namespace {

constexpr s32 TOLERANCE = 250;                  // ms by which the client copy may be early or late
constexpr f32 TOLERATED_DISTANCE = 25;

// Returns true if `time` is more than `ms` after `reference`.
bool IsLater(u32 time, u32 reference, s32 ms) { return s32(time - reference) > ms; }

MapPoint GetPositionOnPath(const AgHistoryNode& node, u32 time) {
    const Vec2 point = node.position.Flat() + node.velocity * (f32(s32(time - node.time)) * 0.001f);
    return {point.x, point.y, node.position.plane};
}

// Returns the time at which an agent that walks from `node` to `target` is nearest to `point`.
u32 FindNearestTime(const AgHistoryNode& node, const MapPoint& target, u32 targetTime, Vec2 point) {
    const Vec2 path = target.Flat() - node.position.Flat();
    if (!target.IsSet() || Vec2LengthSq(path) < 1)
        return node.time;
    const f32 fraction = Vec2Dot(point - node.position.Flat(), path) / Vec2LengthSq(path);
    return node.time + u32(s32(std::lround(std::clamp(fraction, -1.0f, 2.0f) * f32(s32(targetTime - node.time)))));
}

// Where the server's reports place an agent at a certain time.
struct Expected {
    MapPoint position;
    MapPoint destination;                       // where it walks from there, unset if it stands
    const AgHistoryNode* node = nullptr;        // the report of this path, null after the end of the last path
};

// Returns where the client copy of an agent should be. The server's reports may be a little early or late, so they
// allow several positions. Of these, this is the one nearest to `clientPosition`.
Expected FindExpected(const AgHistory& history, const MapPoint& clientPosition, bool isWalking, u32 now) {
    const std::vector<AgHistoryNode>& nodes = history.nodes;
    MapPoint pathEnd = history.target;          // where the path that begins at the node ends, and when
    u32 pathEndTime = history.targetTime;
    if (IsLater(now, pathEndTime, TOLERANCE))
        return {pathEnd.IsSet() ? pathEnd : nodes.back().position};

    const auto clampTime = [](u32 time, u32 from, u32 to) {
        if (TimeBefore(time, from))
            return from;
        return TimeBefore(to, time) ? to : time;
    };
    size_t i = nodes.size();
    for (; i > 0 && IsLater(nodes[i - 1].time, now, TOLERANCE); --i) {
        pathEnd = nodes[i - 1].position;
        pathEndTime = nodes[i - 1].time;
    }
    if (i == 0)
        return {nodes[0].position, {}, &nodes[0]};

    Expected expected;
    f32 bestDistanceSq = TOLERATED_DISTANCE * TOLERATED_DISTANCE;
    bool hasMatch = false;
    while (i-- > 0) {
        const AgHistoryNode& node = nodes[i];
        const MapPoint destination = node.IsStanding() ? MapPoint() : pathEnd;
        // Without a match, the client copy should be where the server copy was at this time.
        if (!hasMatch && (!expected.node || IsLater(expected.node->time, now, 0))) {
            const u32 time = clampTime(now, node.time, pathEndTime);
            expected = {pathEnd.IsSet() ? GetPositionOnPath(node, time) : node.position, destination, &node};
        }
        MapPoint match = node.position;
        bool isOnPath = true;
        if (!node.IsStanding()) {
            // An agent slightly before the beginning of the path, or just past its last corner, is still on it.
            const u32 nearestTime = FindNearestTime(node, pathEnd, pathEndTime, clientPosition.Flat());
            const u32 time = clampTime(nearestTime, now - TOLERANCE, now + TOLERANCE);
            isOnPath = !TimeBefore(pathEndTime, time);
            match = GetPositionOnPath(node, time);
        }
        const f32 distanceSq = Vec2LengthSq(clientPosition.Flat() - match.Flat());
        if (isOnPath && distanceSq <= bestDistanceSq) {
            bestDistanceSq = distanceSq;
            hasMatch = true;
            expected = {match, destination, &node};
        }
        if ((hasMatch && !isWalking) || IsLater(now, node.time, TOLERANCE))
            break;
        pathEnd = node.position;
        pathEndTime = node.time;
    }
    return expected;
}

}  // namespace

u32 AgTrack::SyncClock(u32 elapsedMs) {
    constexpr u32 slowsDownAfterMs = 1250, stopsAfterMs = 3250;
    constexpr u32 normalSpeed = 32;             // in 32nds of real time
    AgContext& context = AgContext::Get();
    context.silentMs += elapsedMs;
    const u32 silentMs = context.silentMs;
    u32 speed = normalSpeed + (context.clientLagMs > 250) - (context.clientLagMs < -50);
    if (silentMs >= stopsAfterMs)
        speed = 0;
    else if (silentMs >= slowsDownAfterMs)
        speed = normalSpeed - (silentMs - slowsDownAfterMs) * normalSpeed / (stopsAfterMs - slowsDownAfterMs);
    m_remainder += elapsedMs * speed;
    const u32 ms = m_remainder / normalSpeed;
    m_remainder %= normalSpeed;
    if (silentMs >= slowsDownAfterMs && m_previousSilentMs < slowsDownAfterMs)
        AgMsgSendSilence();
    else if (silentMs < slowsDownAfterMs && m_previousSilentMs >= slowsDownAfterMs)
        AgMsgSendSilenceEnds();
    m_previousSilentMs = silentMs;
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

bool AgTrack::IsControlledByPlayer(u32 agent) const {
    const AgSlot* slot = AgContext::Get().Find(agent);
    return agent == m_lastCommanded || (slot && slot->history.isUnconfirmed);
}

bool AgTrack::FollowsServer(const CAgent& agent) const {
    const AgSlot* slot = AgContext::Get().Find(agent.id);
    return !agent.IsServerCopy() && slot && !slot->history.isUnconfirmed;
}

void AgTrack::OnAgentRemoved(u32 agent) {
    if (agent == m_lastCommanded)
        m_lastCommanded = 0;
}

void AgTrack::OnMotionChanged(const CAgent& agent) {
    AgSlot* slot = AgContext::Get().Find(agent.id);
    if (!slot)
        return;
    AgHistory& history = slot->history;
    // Only the motion of the copy that leads is recorded.
    if (history.isUnconfirmed && agent.IsServerCopy()) {
        if (IsConfirmed(*slot, agent))
            return;
        // The server has contradicted the player's order, which ends it.
        history = {};
        slot->client->Notify(AG_NOTICE_STOPPED, slot->client->m_stopValue);
    } else if (!history.isUnconfirmed && !agent.IsServerCopy()) {
        return;
    }

    constexpr s32 maxAgeMs = 5000, maxIntervalMs = 2500;
    const u32 now = agent.Now();
    const MapPoint position = agent.Position();
    const MapPoint target = agent.IsWalking() ? agent.m_destination : position;
    std::vector<AgHistoryNode>& nodes = history.nodes;
    const bool hasStopped = !agent.IsWalking() && !nodes.empty() && !nodes.back().IsStanding();
    const AgHistoryNode node{now, position, agent.m_velocity, agent.m_baseSpeed, agent.m_speedFactor,
                             agent.m_facingMode, agent.m_followedAgent, agent.Facing()};
    const auto isSameMotion = [&](const AgHistoryNode& previous) {
        return previous.velocity == node.velocity && previous.baseSpeed == node.baseSpeed &&
               previous.speedFactor == node.speedFactor && previous.facingMode == node.facingMode;
    };
    if (nodes.empty() || IsLater(now, nodes.back().time, maxIntervalMs) || target != history.target ||
        !isSameMotion(nodes.back())) {
        std::erase_if(nodes, [&](const AgHistoryNode& old) { return IsLater(now, old.time, maxAgeMs); });
        nodes.push_back(node);
    } else if (agent.IsWalking()) {
        return;
    }
    history.target = target;
    history.targetTime = agent.IsWalking() ? agent.m_walkEnd : now;
    if (hasStopped)
        MatchServerFacing(*slot);
}

// Returns true if the server's report matches what the player has ordered, or has the same result.
bool AgTrack::IsConfirmed(AgSlot& slot, const CAgent& agent) const {
    constexpr u32 unpredictable = 9;            // a facing mode that only the server sets
    constexpr f32 maxOffset = 100, maxDetour = 300;
    if (agent.IsWalking() && agent.m_facingMode == unpredictable)
        return true;

    // Accept a position on the recorded path of the client copy. The oldest part of the path that fits is used.
    std::vector<AgHistoryNode>& nodes = slot.history.nodes;
    const MapPoint& reported = agent.m_basePosition;
    const auto isNearSegment = [&](const MapPoint& start, const MapPoint& end) {
        if (!end.IsSet())
            return false;
        if (start.Flat() == end.Flat())
            return Vec2LengthSq(start.Flat() - reported.Flat()) < maxOffset * maxOffset;
        f32 fraction;
        if (MathDistSqPointSegment2d(reported.Flat(), start.Flat(), end.Flat(), &fraction) >= maxOffset * maxOffset)
            return false;
        const Vec2 point = start.Flat() + (end.Flat() - start.Flat()) * fraction;
        const MapPoint nearest = fraction < 0.99f ? MapPoint{point.x, point.y, start.plane} : end;
        return MapGetWalkDistance(reported, nearest, maxOffset) <= maxOffset;
    };
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (isNearSegment(nodes[i].position, i + 1 < nodes.size() ? nodes[i + 1].position : slot.history.target)) {
            nodes.erase(nodes.begin(), nodes.begin() + ptrdiff_t(i));
            return true;
        }
    }

    // Also accept a position from which the server copy can walk straight to the client copy.
    const MapPoint server = agent.Position(), client = slot.client->Position();
    if (MapGetWalkDistance(server, client, maxDetour) > maxDetour)
        return false;
    MapPoint corners[4];
    return MapFindPath(server, client, maxDetour, corners) && agent.IsClear(agent.Now(), server, corners[0]);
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
    if (!slot || !FollowsServer(agent) || slot->history.nodes.empty())
        return;
    CorrectClientCopy(*slot, agent.Now());      // continues on the next part of its path without a pause
    MatchServerFacing(*slot);
}

void AgTrack::Reconcile() {
    constexpr s32 maxIntervalMs = 3333;
    AgContext& context = AgContext::Get();
    const u32 now = context.client.timer.Now();
    for (auto& [id, slot] : context.agents) {
        if (slot.history.nodes.empty() || slot.client->IsRemoved())
            continue;
        if (!slot.history.isUnconfirmed)
            CorrectClientCopy(slot, now);
        if (IsLater(now, slot.history.nodes.back().time, maxIntervalMs))
            OnMotionChanged(slot.history.isUnconfirmed ? *slot.client : *slot.server);
    }
}

// Returns true if the player's character can walk to its expected position within a second and in a straight line, so
// that it doesn't have to jump there. If neither copy walks, the character may be unable to, for example because it was
// knocked down.
bool AgTrack::CanCatchUp(const AgSlot& slot, const MapPoint& position, const MapPoint& expectedPosition,
                         const MapPoint& destination) const {
    constexpr f32 maxSeconds = 1, maxPathLength = 10'000;
    const CAgent& agent = *slot.client;
    const MapPoint& goal = destination.IsSet() ? destination : expectedPosition;
    MapPoint corners[2];
    return agent.id == m_lastCommanded && (agent.IsWalking() || slot.server->IsWalking()) &&
           Vec2Length(expectedPosition.Flat() - position.Flat()) < maxSeconds * agent.m_baseSpeed &&
           MapFindPath(position, goal, maxPathLength, corners) == 1;
}

// Moves the client copy of an agent towards where it should be according to the server's reports.
void AgTrack::CorrectClientCopy(AgSlot& slot, u32 now) {
    CAgent& agent = *slot.client;
    const MapPoint position = agent.PositionAt(now);
    const Expected expected = FindExpected(slot.history, position, agent.IsWalking(), now);
    const MapPoint &expectedPosition = expected.position, &destination = expected.destination;
    AgHistoryNode report{};
    if (expected.node) {
        std::vector<AgHistoryNode>& nodes = slot.history.nodes;
        report = *expected.node;
        nodes.erase(nodes.begin(), nodes.begin() + (expected.node - nodes.data()));
    }

    const bool isTooFar = MapGetWalkDistance(expectedPosition, position, TOLERATED_DISTANCE) > TOLERATED_DISTANCE;
    const bool hasToJump = isTooFar && !CanCatchUp(slot, position, expectedPosition, destination);
    if (hasToJump)
        agent.SetPosition(expectedPosition);

    // Walk faster or slower than the server copy until both are at the same point of the path.
    constexpr f32 catchUpFactor = 1.5f, halfStep = 10;
    f32 speedFactor = report.speedFactor;
    if (isTooFar && !hasToJump) {
        const f32 distanceBehind =
            Vec2Length(destination.Flat() - position.Flat()) - Vec2Length(destination.Flat() - expectedPosition.Flat());
        if (distanceBehind >= halfStep)
            speedFactor *= catchUpFactor;
        else if (distanceBehind <= -halfStep)
            speedFactor *= 1 / catchUpFactor;
    }

    const MapPoint& start = hasToJump ? expectedPosition : position;
    const bool isOnPath = !hasToJump && destination == agent.FinalDestination() && speedFactor == agent.m_speedFactor &&
                          report.facingMode == agent.m_facingMode;
    // Don't correct the player's character by less than half a step. It would look like a step backwards.
    const f32 minCorrection = agent.id == m_lastCommanded ? halfStep : 1;
    if (destination.IsSet() && destination != start && !isOnPath) {
        agent.SetSpeedFactor(speedFactor, report.facingMode);
        agent.WalkTo(destination, report.followedAgent);
        if (report.facingMode != AG_FACING_UNCHANGED)
            agent.SetFacing(report.facing, AG_FACING_FORWARD);
    } else if (!destination.IsSet() && !hasToJump && agent.FinalDestination() != expectedPosition &&
               Vec2LengthSq(expectedPosition.Flat() - position.Flat()) > minCorrection * minCorrection &&
               agent.IsClear(now, position, expectedPosition)) {
        // An agent that stopped slightly off its position walks there, so slowly that it is hardly visible.
        constexpr f32 slowFactor = 0.3f;
        agent.SetSpeedFactor(isTooFar ? catchUpFactor : slowFactor,
                             isTooFar ? AG_FACING_FORWARD : AG_FACING_UNCHANGED);
        agent.WalkTo(expectedPosition, 0);
    }
}

// Turns a standing client copy to face the way its server copy does, which may have turned before this one arrived.
void AgTrack::MatchServerFacing(AgSlot& slot) {
    constexpr f32 tolerance = 0.01f;            // radians
    CAgent& agent = *slot.client;
    const CAgent& server = *slot.server;
    if (agent.IsWalking() || server.IsWalking() || IsControlledByPlayer(agent.id))
        return;
    const f32 angle = server.AngleAt(server.Now());
    if (server.IsTurning())
        agent.TurnTo(server.m_turnTarget, server.m_turnRate);
    else if (std::fabs(std::remainder(angle - agent.AngleAt(agent.Now()), TURN)) > tolerance)
        agent.TurnTo(angle, AG_TURN_SPEED);
}
