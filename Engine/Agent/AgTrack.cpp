#include "Engine/Agent/AgTrack.h"

#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"
#include "Net/Conn/AgMsg.h"

namespace {

constexpr s32 TOLERANCE = 250;                  // ms by which the client copy may be early or late
constexpr f32 TOLERATED_DISTANCE = 25;
constexpr f32 HALF_STEP = 10;
constexpr f32 CATCH_UP_FACTOR = 1.5f;           // of the speed
constexpr u32 SLOWS_DOWN_AFTER_MS = 1250;       // when the server is silent for this long, the clock slows down
constexpr u32 NORMAL_CLOCK_SPEED = 32;          // in 32nds of real time

// Returns true if `time` is more than `ms` after `reference`.
bool IsLater(u32 time, u32 reference, s32 ms) { return s32(time - reference) > ms; }

MapPoint GetPositionOnPath(const AgHistoryNode& node, u32 time) {
    const Vec2 point = node.position.Flat() + node.velocity * (f32(s32(time - node.time)) * 0.001f);
    return {point.x, point.y, node.position.plane};
}

// Returns the time at which an agent that walks from `node` to `target` is nearest to `point`. This can be before or
// after the walk, because the point can be beyond its ends.
u32 FindNearestTime(const AgHistoryNode& node, const MapPoint& target, u32 targetTime, Vec2 point) {
    constexpr f32 minFraction = -1, maxFraction = 2;    // 0 to 1 is the walk itself
    const Vec2 path = target.Flat() - node.position.Flat();
    if (!target.IsSet() || Vec2LengthSq(path) < 1)
        return node.time;
    const f32 fraction =
        std::clamp(Vec2Dot(point - node.position.Flat(), path) / Vec2LengthSq(path), minFraction, maxFraction);
    return node.time + u32(s32(std::lround(fraction * f32(s32(targetTime - node.time)))));
}

// Like std::clamp, for times that may wrap.
u32 ClampTime(u32 time, u32 from, u32 to) {
    if (TimeBefore(time, from))
        return from;
    return TimeBefore(to, time) ? to : time;
}

// Returns the position nearest to `clientPosition` that the agent reaches on its path from `node` at about the time
// `now`. Returns nothing if the path has ended by then.
std::optional<MapPoint> FindNearestPosition(const AgHistoryNode& node, const MapPoint& pathEnd, u32 pathEndTime,
                                            const MapPoint& clientPosition, u32 now) {
    if (node.IsStanding())
        return node.position;
    // The nearest point can be slightly before the beginning of the path, as if the agent had set out earlier. After
    // its end, the path no longer applies.
    const u32 nearestTime = FindNearestTime(node, pathEnd, pathEndTime, clientPosition.Flat());
    const u32 time = ClampTime(nearestTime, now - TOLERANCE, now + TOLERANCE);
    if (TimeBefore(pathEndTime, time))
        return {};
    return GetPositionOnPath(node, time);
}

// Where the server's reports place an agent at a certain time.
struct Expected {
    MapPoint position;
    MapPoint destination;                       // where it walks from there, unset if it stands
    const AgHistoryNode* node = nullptr;        // begins the path that it is on, null after the end of the last path
};

// A recorded path: the node at which it begins, where it ends, and when.
struct RecordedPath {
    const AgHistoryNode& node;
    MapPoint end;
    u32 endTime;
};
RecordedPath GetPath(const AgHistory& history, size_t index) {
    const AgHistoryNode& node = history.nodes[index];
    if (index + 1 == history.nodes.size())
        return {node, history.target, history.targetTime};
    const AgHistoryNode& next = history.nodes[index + 1];
    return {node, next.position, next.time};
}

// Returns where a recorded path leads, or an unset point if the agent stands still.
MapPoint GetDestination(const RecordedPath& path) { return path.node.IsStanding() ? MapPoint() : path.end; }

// Returns where the server copy was at the time `now`, or its first recorded position if the history starts later.
Expected FindReported(const AgHistory& history, u32 now) {
    size_t i = history.nodes.size() - 1;
    while (i > 0 && IsLater(history.nodes[i].time, now, 0))
        --i;
    const RecordedPath path = GetPath(history, i);
    const u32 time = ClampTime(now, path.node.time, path.endTime);
    const MapPoint position = path.end.IsSet() ? GetPositionOnPath(path.node, time) : path.node.position;
    return {position, GetDestination(path), &path.node};
}

// Searches the first `pathCount` paths, latest first, for the position nearest to the client copy. Returns nothing if
// none is within TOLERATED_DISTANCE.
std::optional<Expected> FindNearestReported(const AgHistory& history, size_t pathCount, const MapPoint& clientPosition,
                                            bool isWalking, u32 now) {
    std::optional<Expected> best;
    f32 bestDistanceSq = TOLERATED_DISTANCE * TOLERATED_DISTANCE;
    for (size_t i = pathCount; i-- > 0;) {
        const RecordedPath path = GetPath(history, i);
        if (const auto nearest = FindNearestPosition(path.node, path.end, path.endTime, clientPosition, now)) {
            const f32 distanceSq = Vec2LengthSq(clientPosition.Flat() - nearest->Flat());
            if (distanceSq <= bestDistanceSq) {
                bestDistanceSq = distanceSq;
                best = Expected{*nearest, GetDestination(path), &path.node};
            }
        }
        if (best && !isWalking)
            break;
        // All older paths ended before this one began. If that was too long ago, don't search them.
        if (IsLater(now, path.node.time, TOLERANCE))
            break;
    }
    return best;
}

// Returns where the client copy of an agent should be. The server's reports may be a little early or late, so several
// positions are possible. This function chooses the one nearest to `clientPosition`.
Expected FindExpected(const AgHistory& history, const MapPoint& clientPosition, bool isWalking, u32 now) {
    const std::vector<AgHistoryNode>& nodes = history.nodes;
    const bool hasArrived = IsLater(now, history.targetTime, TOLERANCE);
    if (hasArrived)
        return {.position = history.target.IsSet() ? history.target : nodes.back().position};

    // Each node begins a path. Skip the paths that begin too late.
    size_t pathCount = nodes.size();
    while (pathCount > 0 && IsLater(nodes[pathCount - 1].time, now, TOLERANCE))
        --pathCount;
    if (pathCount == 0)                         // the agent hasn't set out yet
        return {.position = nodes[0].position, .node = &nodes[0]};

    if (const auto nearest = FindNearestReported(history, pathCount, clientPosition, isWalking, now))
        return *nearest;
    // None of the possible positions is near the client copy, so assume that the reports are on time.
    return FindReported(history, now);
}

// Returns true if one can walk from `point` to the straight path from `start` to `end` in at most `maxDistance` units.
// If the path has no length, obstacles on the way to it are ignored.
bool IsNearPath(const MapPoint& point, const MapPoint& start, const MapPoint& end, f32 maxDistance) {
    constexpr f32 almostAtEnd = 0.99f;
    if (!end.IsSet())
        return false;
    if (start.Flat() == end.Flat())
        return Vec2LengthSq(start.Flat() - point.Flat()) < maxDistance * maxDistance;
    f32 fraction;
    if (MathDistSqPointSegment2d(point.Flat(), start.Flat(), end.Flat(), &fraction) >= maxDistance * maxDistance)
        return false;
    const Vec2 nearestPoint = start.Flat() + (end.Flat() - start.Flat()) * fraction;
    // The end of the path can be on a different plane from the rest of it.
    const MapPoint nearest = fraction < almostAtEnd ? MapPoint{nearestPoint.x, nearestPoint.y, start.plane} : end;
    return MapGetWalkDistance(point, nearest, maxDistance) <= maxDistance;
}

// Returns the speed of the client's clock. It slows down and stops while the server is silent. Otherwise, it follows
// the server's clock.
u32 GetClockSpeed(u32 silentMs, s32 clientLagMs) {
    constexpr u32 stopsAfterMs = 3250, slowdownMs = stopsAfterMs - SLOWS_DOWN_AFTER_MS;
    constexpr s32 maxLagMs = 250, maxLeadMs = 50;
    if (silentMs >= stopsAfterMs)
        return 0;
    if (silentMs >= SLOWS_DOWN_AFTER_MS)
        return NORMAL_CLOCK_SPEED - (silentMs - SLOWS_DOWN_AFTER_MS) * NORMAL_CLOCK_SPEED / slowdownMs;
    if (clientLagMs > maxLagMs)
        return NORMAL_CLOCK_SPEED + 1;
    if (clientLagMs < -maxLeadMs)
        return NORMAL_CLOCK_SPEED - 1;
    return NORMAL_CLOCK_SPEED;
}

}  // namespace

u32 AgTrack::SyncClock(u32 elapsedMs) {
    AgContext& context = AgContext::Get();
    context.silentMs += elapsedMs;
    m_remainder += elapsedMs * GetClockSpeed(context.silentMs, context.clientLagMs);
    const u32 clientClockMs = m_remainder / NORMAL_CLOCK_SPEED;
    m_remainder %= NORMAL_CLOCK_SPEED;
    ReportSilence(context.silentMs);
    return clientClockMs;
}

// Notifies the server when it has been silent for long enough to slow the clock down, and when the silence is over.
void AgTrack::ReportSilence(u32 silentMs) {
    const bool isSilent = silentMs >= SLOWS_DOWN_AFTER_MS, wasSilent = m_previousSilentMs >= SLOWS_DOWN_AFTER_MS;
    if (isSilent && !wasSilent)
        AgMsgSendSilence();
    else if (!isSilent && wasSilent)
        AgMsgSendSilenceEnds();
    m_previousSilentMs = silentMs;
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

// Called when the path of one of an agent's copies has changed. Records the motion of the leading copy (see AgTrack.h).
// While the client copy leads, the server copy is compared with the player's order instead.
void AgTrack::OnMotionChanged(const CAgent& agent) {
    AgSlot* slot = AgContext::Get().Find(agent.id);
    if (!slot)
        return;
    const bool isClientLeading = slot->history.isUnconfirmed;
    const bool isLeading = agent.IsServerCopy() != isClientLeading;
    if (isLeading)
        return RecordMotion(*slot, agent);
    if (!isClientLeading)
        return;
    // The client copy follows an order of the player, and this is the server's answer. If it contradicts the order, the
    // order ends, and the server copy leads again.
    if (ConfirmOrder(*slot, agent))
        return;
    slot->history = {};
    slot->client->Notify(AG_NOTICE_STOPPED, slot->client->m_stopValue);
    RecordMotion(*slot, agent);
}

// Compares how two nodes move, but not where and when.
static bool IsSameMotion(const AgHistoryNode& a, const AgHistoryNode& b) {
    return a.velocity == b.velocity && a.baseSpeed == b.baseSpeed && a.speedFactor == b.speedFactor &&
           a.facingMode == b.facingMode;
}

// Describes how an agent moves at the moment.
AgHistoryNode AgTrack::MakeNode(const CAgent& agent) {
    return {.time = agent.Now(),
            .position = agent.Position(),
            .velocity = agent.m_velocity,
            .baseSpeed = agent.m_baseSpeed,
            .speedFactor = agent.m_speedFactor,
            .facingMode = agent.m_facingMode,
            .followedAgent = agent.m_followedAgent,
            .facing = agent.Facing()};
}

// Returns true if the last node of the history describes the same motion as `node`, and isn't too old. `target` is
// where the path from `node` ends.
static bool IsRecorded(const AgHistory& history, const AgHistoryNode& node, const MapPoint& target) {
    constexpr s32 maxIntervalMs = 2500;
    if (history.nodes.empty())
        return false;
    const AgHistoryNode& last = history.nodes.back();
    return !IsLater(node.time, last.time, maxIntervalMs) && target == history.target && IsSameMotion(last, node);
}

// Adds the motion of the leading copy to the agent's history if it has changed or hasn't been recorded for a while.
void AgTrack::RecordMotion(AgSlot& slot, const CAgent& agent) {
    constexpr s32 maxAgeMs = 5000;
    AgHistory& history = slot.history;
    std::vector<AgHistoryNode>& nodes = history.nodes;
    const AgHistoryNode node = MakeNode(agent);
    const MapPoint target = agent.IsWalking() ? agent.m_destination : node.position;
    const bool hasStopped = !agent.IsWalking() && !nodes.empty() && !nodes.back().IsStanding();
    if (!IsRecorded(history, node, target)) {
        std::erase_if(nodes, [&](const AgHistoryNode& old) { return IsLater(node.time, old.time, maxAgeMs); });
        nodes.push_back(node);
        history.target = target;
        history.targetTime = agent.m_walkEnd;
    }
    // A standing agent has reached its target by now, even if no new node was recorded.
    if (!agent.IsWalking())
        history.targetTime = node.time;
    if (hasStopped)
        MatchServerFacing(slot);
}

// Finds the first segment of the recorded path that `position` is near, and removes the nodes before it. Returns false
// if there is none.
static bool AdvanceOnRecordedPath(AgHistory& history, const MapPoint& position) {
    constexpr f32 maxOffset = 100;
    std::vector<AgHistoryNode>& nodes = history.nodes;
    for (size_t i = 0; i < nodes.size(); ++i) {
        const MapPoint& pathEnd = i + 1 < nodes.size() ? nodes[i + 1].position : history.target;
        if (IsNearPath(position, nodes[i].position, pathEnd, maxOffset)) {
            nodes.erase(nodes.begin(), nodes.begin() + ptrdiff_t(i));
            return true;
        }
    }
    return false;
}

// Returns true if an agent has a short path to `target`, and isn't blocked by an obstacle or another agent when it sets
// off.
static bool CanReach(const CAgent& agent, const MapPoint& target, u32 now) {
    constexpr f32 maxDistance = 300;
    const MapPoint position = agent.PositionAt(now);
    if (MapGetWalkDistance(position, target, maxDistance) > maxDistance)
        return false;
    MapPoint corners[4];
    return MapFindPath(position, target, maxDistance, corners) && agent.IsClear(now, position, corners[0]);
}

// Returns true if the server's report is compatible with the player's order: the server copy is on the path of the
// client copy, or can still reach the client copy.
bool AgTrack::ConfirmOrder(AgSlot& slot, const CAgent& serverCopy) const {
    constexpr u32 unpredictable = 9;            // a facing mode that only the server sets
    if (serverCopy.IsWalking() && serverCopy.m_facingMode == unpredictable)
        return true;
    return AdvanceOnRecordedPath(slot.history, serverCopy.m_basePosition) ||
           CanReach(serverCopy, slot.client->Position(), serverCopy.Now());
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
        // Record a motion again if it hasn't changed for a while.
        if (IsLater(now, slot.history.nodes.back().time, maxIntervalMs)) {
            const CAgent& leadingCopy = slot.history.isUnconfirmed ? *slot.client : *slot.server;
            RecordMotion(slot, leadingCopy);
        }
    }
}

// Returns true if the player's character can walk to its expected position within a second and in a straight line, so
// that it doesn't have to jump there. Returns false if neither copy walks, because the character may be unable to walk,
// for example after it was knocked down.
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

// Returns the factor by which an agent has to walk faster or slower than its server copy, until both are at the same
// point of the path to `destination`.
static f32 GetCatchUpFactor(const MapPoint& position, const MapPoint& expectedPosition, const MapPoint& destination) {
    const f32 distanceBehind =
        Vec2Length(destination.Flat() - position.Flat()) - Vec2Length(destination.Flat() - expectedPosition.Flat());
    if (distanceBehind >= HALF_STEP)
        return CATCH_UP_FACTOR;
    return distanceBehind <= -HALF_STEP ? 1 / CATCH_UP_FACTOR : 1;
}

// Moves the client copy of an agent towards where it should be according to the server's reports. It jumps there if it
// is too far away, otherwise it approaches or follows the server copy.
void AgTrack::CorrectClientCopy(AgSlot& slot, u32 now) {
    CAgent& agent = *slot.client;
    const MapPoint position = agent.PositionAt(now);
    const Expected expected = FindExpected(slot.history, position, agent.IsWalking(), now);
    if (expected.node) {                        // the paths before this one aren't needed any more
        std::vector<AgHistoryNode>& nodes = slot.history.nodes;
        nodes.erase(nodes.begin(), nodes.begin() + (expected.node - nodes.data()));
    }

    const bool isTooFar = MapGetWalkDistance(expected.position, position, TOLERATED_DISTANCE) > TOLERATED_DISTANCE;
    const bool hasToCatchUp = isTooFar && CanCatchUp(slot, position, expected.position, expected.destination);
    const bool hasToJump = isTooFar && !hasToCatchUp;
    if (hasToJump)
        agent.SetPosition(expected.position);

    const bool isServerCopyWalking = expected.destination.IsSet();
    if (isServerCopyWalking) {
        const AgHistoryNode serverPath = slot.history.nodes.front();
        f32 speedFactor = serverPath.speedFactor;
        if (hasToCatchUp)
            speedFactor *= GetCatchUpFactor(position, expected.position, expected.destination);
        FollowServerPath(agent, expected.destination, speedFactor, serverPath, now);
    } else if (!hasToJump) {
        ApproachStandingCopy(agent, expected.position, hasToCatchUp, now);
    }
}

// Walks to the same destination as the server copy, unless the agent does so already or is there.
void AgTrack::FollowServerPath(CAgent& agent, const MapPoint& destination, f32 speedFactor,
                               const AgHistoryNode& serverPath, u32 now) const {
    const bool isOnPath = destination == agent.FinalDestination() && speedFactor == agent.m_speedFactor &&
                          serverPath.facingMode == agent.m_facingMode;
    const bool isAtDestination = destination == agent.PositionAt(now);
    if (isOnPath || isAtDestination)
        return;
    agent.SetSpeedFactor(speedFactor, serverPath.facingMode);
    agent.WalkTo(destination, serverPath.followedAgent);
    if (serverPath.facingMode != AG_FACING_UNCHANGED)
        agent.SetFacing(serverPath.facing, AG_FACING_FORWARD);
}

// Walks to the position at which the server copy stands. The player's character stays where it is if it is less than
// half a step away, so that it doesn't step back after it has stopped.
void AgTrack::ApproachStandingCopy(CAgent& agent, const MapPoint& expectedPosition, bool hasToCatchUp, u32 now) const {
    const MapPoint position = agent.PositionAt(now);
    const bool isPlayersCharacter = agent.id == m_lastCommanded;
    const f32 minCorrection = isPlayersCharacter ? HALF_STEP : 1;
    const bool needsCorrection =
        agent.FinalDestination() != expectedPosition &&
        Vec2LengthSq(expectedPosition.Flat() - position.Flat()) > minCorrection * minCorrection;
    if (!needsCorrection || !agent.IsClear(now, position, expectedPosition))
        return;
    constexpr f32 slowFactor = 0.3f;            // hardly visible
    if (hasToCatchUp)
        agent.SetSpeedFactor(CATCH_UP_FACTOR, AG_FACING_FORWARD);
    else
        agent.SetSpeedFactor(slowFactor, AG_FACING_UNCHANGED);
    agent.WalkTo(expectedPosition, 0);
}

// Turns a standing client copy the way its server copy faces. The server copy may have turned while the client copy was
// still walking.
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
