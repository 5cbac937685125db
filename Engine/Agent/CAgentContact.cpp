#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"

// How agents avoid obstacles and each other.

static constexpr f32 INF = std::numeric_limits<f32>::infinity();
static constexpr f32 SAME_KIND_GAP = 56;        // between agents of the same kind
static constexpr u32 MAX_DETOURS = 6;           // during a walk
static constexpr f32 MAX_DELAY_MS = 60'000;
static constexpr f32 MIN_AHEAD_COSINE = 0.5f;   // 60 degrees: agents further to the side are ignored

static u32 NonZero(u32 time) { return time ? time : 1; }

// Returns the delay in milliseconds, at least 1.
static u32 SecondsToDelay(f32 seconds) {
    return std::max(1u, u32(std::ceil(std::min(seconds * 1000, MAX_DELAY_MS))));
}

CAgent* CAgent::FindOther(u32 otherId) const {
    if (otherId == id)
        return nullptr;
    AgSlot* slot = AgContext::Get().Find(otherId);
    if (!slot)
        return nullptr;
    return IsServerCopy() ? slot->server.get() : slot->client.get();
}

// Returns the seconds until two agents touch: 0 if they do already, and infinity if they won't. `offset` leads from one
// to the other, and `velocity` is the difference of their velocities. The result is the earlier solution of |offset +
// velocity * seconds| = contact distance.
static f32 SecondsToContact(Vec2 offset, Vec2 velocity, f32 contactDistanceSq) {
    if (Vec2LengthSq(offset) <= contactDistanceSq)
        return 0;
    const f32 speedSq = Vec2LengthSq(velocity), approach = Vec2Dot(offset, velocity);
    const f32 discriminant = approach * approach - speedSq * (Vec2LengthSq(offset) - contactDistanceSq);
    if (speedSq == 0 || discriminant <= 0)
        return INF;
    const f32 seconds = (-approach - std::sqrt(discriminant)) / speedSq;
    return seconds >= 0 ? seconds : INF;
}

// Returns true if two agents can touch. `offset` leads from one to the other, and `velocity` is the difference of their
// velocities.
static bool CanMeet(Vec2 offset, Vec2 velocity, bool isTeleport) {
    if (offset == Vec2())                       // from the same point, every direction leads away
        return false;
    const bool movesApart = Vec2Dot(offset, velocity) > 0;
    return !movesApart || isTeleport;           // a teleport can end at an agent that moves away
}

static bool IsAhead(Vec2 direction, Vec2 offset) {
    return Vec2Dot(Vec2Normalize(direction), Vec2Normalize(offset)) > MIN_AHEAD_COSINE;
}

// Returns the seconds until an agent's margin reaches `low` or `high`, the edges of its cells on one axis.
static f32 SecondsToEdge(f32 position, f32 velocity, f32 margin, f32 low, f32 high) {
    if (velocity == 0)
        return INF;
    const f32 distance = velocity > 0 ? high - position - margin : position - margin - low;
    return std::max(0.0f, distance) / std::fabs(velocity);
}

// Enters the agent into the cells that it touches now, and schedules the next update for when it will touch others.
// Returns true if its cells have changed. An agent without a body is only in the layer `Reaches`: it can run into
// others, but they can't run into it.
bool CAgent::UpdateCells(u32 now, const MapPoint& position) {
    const f32 margin = SAME_KIND_GAP / 2 + m_radius;    // agents can only be in contact if their margins touch
    m_cellTime = 0;
    AgCells cells;
    if (m_flags & AG_POSITIONED) {
        cells = AgCells::Around(position.Flat(), margin);
        const Rect edges = cells.ToRect();
        const f32 seconds = std::min(SecondsToEdge(position.x, m_velocity.x, margin, edges.left, edges.right),
                                     SecondsToEdge(position.y, m_velocity.y, margin, edges.top, edges.bottom));
        if (seconds != INF)
            m_cellTime = NonZero(now + SecondsToDelay(seconds));
    }
    const AgCells bodyCells = m_flags & AG_NO_BODY ? AgCells() : cells;
    const bool hasReachChanged = m_set.map.Move(AgMap::Reaches, id, m_reachCells, cells);
    const bool hasBodyChanged = m_set.map.Move(AgMap::Bodies, id, m_bodyCells, bodyCells);
    return hasReachChanged || hasBodyChanged;
}

// Returns the obstacle that the agent is walking into now. If there is none, schedules the next check for when the
// agent will touch one.
std::optional<MapObstacle> CAgent::FindTouchedObstacle(u32 now, const MapPoint& position) {
    m_obstacleTime = 0;
    if (m_velocity == Vec2() || !(m_flags & AG_COLLIDES))
        return {};
    MapObstacle obstacle;
    const f32 seconds = MapSweepObstacles(position, m_velocity, m_radius, m_bodyCells.ToRect(), obstacle);
    const bool willTouch = seconds * 1000 < f32(AG_NEVER);
    if (!willTouch || obstacle.centre == position.Flat())       // from the centre, every direction leads away
        return {};
    const u32 ms = u32(std::lround(seconds * 1000));
    const bool isTouching = ms == 0;
    if (isTouching)
        return obstacle;
    m_obstacleTime = NonZero(now + ms);
    return {};
}

// Stops at an obstacle that covers the destination, or begins to walk around it. Returns true if the agent makes a
// detour. If it has already made too many, or finds none, it continues through the obstacle.
bool CAgent::AvoidObstacle(u32 now, const MapPoint& position, const MapObstacle& obstacle) {
    const f32 contactDistance = obstacle.radius + m_radius, contactDistanceSq = contactDistance * contactDistance;
    const bool isDestinationCovered =
        Vec2LengthSq(m_finalDestination.Flat() - obstacle.centre) < contactDistanceSq;
    if (isDestinationCovered && !(m_flags & AG_NEVER_STOPS_EARLY)) {
        StopEarly(position, AG_NOTICE_STOPPED);
        return false;
    }
    if (m_detourCount++ >= MAX_DETOURS)
        return false;
    const auto detour = FindDetour(now, position, obstacle.centre, contactDistanceSq);
    if (!detour)
        return false;
    StartDetour(*detour);
    UpdateCells(now, position);
    return true;
}

// Reacts to the obstacle that the agent touches, and then to any others that it touches on its detour. Returns true if
// it has touched an obstacle.
bool CAgent::CheckObstacles(u32 now, const MapPoint& position) {
    bool hasTouched = false;
    while (const auto obstacle = FindTouchedObstacle(now, position)) {
        hasTouched = true;
        if (!AvoidObstacle(now, position, *obstacle))
            break;
    }
    return hasTouched;
}

void CAgent::StopEarly(const MapPoint& position, u32 notice) {
    Notify(notice, m_stopValue);
    StopAt(position);
}

f32 CAgent::GetContactDistanceSq(const CAgent& other) const {
    f32 distance = m_radius + other.m_radius;
    if (kind == other.kind) {
        if (m_group && m_group == other.m_group && m_followedAgent != other.id && other.m_followedAgent != id)
            distance = 2 * std::min(m_groupRadius, other.m_groupRadius);
        else
            distance += SAME_KIND_GAP;
    }
    return distance * distance;
}

// A client copy that follows its server copy is a little early or late, so it could meet agents that the server copy
// doesn't meet. It therefore only reacts to the agent that it walks up to.
bool CAgent::ReactsTo(const CAgent& other) const {
    return other.id == m_followedAgent || !AgContext::Get().track.FollowsServer(*this);
}

bool CAgent::CanRunInto(const CAgent& other) const {
    return IsWalking() && (m_flags & other.m_flags & AG_COLLIDES) && ReactsTo(other);
}

// Returns true if the agent can set off from `from` towards `to`, because it doesn't touch an agent or obstacle in that
// direction. It may still run into one further along the path.
bool CAgent::IsClear(u32 time, const MapPoint& from, const MapPoint& to) const {
    const Vec2 path = to.Flat() - from.Flat();
    for (u32 otherId : m_set.map.Find(AgMap::Bodies, m_bodyCells)) {
        const CAgent* other = FindOther(otherId);
        if (!other || !(other->m_flags & AG_COLLIDES) || !ReactsTo(*other))
            continue;
        const Vec2 offset = other->PositionAt(time).Flat() - from.Flat();
        if (Vec2LengthSq(offset) <= GetContactDistanceSq(*other) && IsAhead(path, offset))
            return false;
    }
    constexpr f32 clearSeconds = 0.0005f;       // sooner is rounded to 0 ms: they touch already
    MapObstacle hit;
    const Vec2 velocity = Vec2Normalize(path) * (m_baseSpeed * m_speedFactor);
    return MapSweepObstacles(from, velocity, m_radius, m_bodyCells.ToRect(), hit) >= clearSeconds;
}

// Returns a point to the side of the path from which the agent can pass an obstacle and continue to its destination.
std::optional<MapPoint> CAgent::FindDetour(u32 now, const MapPoint& position, Vec2 obstacleCentre,
                                           f32 contactDistanceSq) const {
    constexpr f32 margin = 10;
    const Vec2 path = Vec2Normalize(m_finalDestination.Flat() - position.Flat());
    const bool isDestinationCovered = Vec2LengthSq(m_finalDestination.Flat() - obstacleCentre) < contactDistanceSq;
    if (!m_finalDestination.IsSet() || path == Vec2() || isDestinationCovered)
        return {};

    // Step to the side that is further from the obstacle's centre, just far enough to pass it.
    const Vec2 toObstacle = obstacleCentre - position.Flat();
    const f32 distanceToRight = toObstacle.x * path.y - toObstacle.y * path.x;      // of the centre from the path
    const Vec2 leftOfPath = Vec2Normalize({-m_velocity.y, m_velocity.x});
    const f32 sideStep = std::sqrt(contactDistanceSq) + margin - std::fabs(distanceToRight);
    const Vec2 point = position.Flat() + (distanceToRight >= 0 ? leftOfPath : -leftOfPath) * sideStep;
    const MapPoint detour{point.x, point.y, position.plane};
    if (!AgContext::Get().IsInside(detour) || !MapIsWalkable(detour) || !IsClear(now, position, detour))
        return {};

    // Reject a step that would leave the plane, for example a bridge.
    MapPoint corners[4];
    const u32 count = MapWalkDirection(position, point - position.Flat(), false, corners);
    for (u32 i = 0; i < count; ++i) {
        if (corners[i].plane != position.plane)
            return {};
    }
    return detour;
}

// Stops in front of another agent or begins to walk around it.
void CAgent::ReactToContact(u32 now, const MapPoint& position, const CAgent& other) {
    const bool hasReachedFollowed = other.id == m_followedAgent;
    if (hasReachedFollowed)
        return StopEarly(position, AG_NOTICE_ARRIVED);
    const bool isAtDestination = m_basePosition.Flat() == m_finalDestination.Flat();
    if (isAtDestination || m_detourCount++ >= MAX_DETOURS)
        return StopEarly(position, AG_NOTICE_STOPPED);
    // This is the other agent's position. Don't simplify the sum: it would be rounded differently, and so would the
    // detour.
    const Vec2 otherCentre = position.Flat() + (other.PositionAt(now).Flat() - position.Flat());
    const auto detour = FindDetour(now, position, otherCentre, GetContactDistanceSq(other));
    if (!detour)
        return StopEarly(position, AG_NOTICE_STOPPED);
    StartDetour(*detour);
    CheckObstacles(now, position);
    UpdateCells(now, position);
}

// Returns another agent that this one touches, or null. If there is none, also reduces `delay` to the time in ms until
// the next contact, if that is earlier.
const CAgent* CAgent::FindContact(u32 now, const MapPoint& position, bool isTeleport, u32& delay) const {
    for (u32 otherId : m_set.map.Find(AgMap::Bodies, m_reachCells)) {
        const CAgent* other = FindOther(otherId);
        if (!other || !CanRunInto(*other))
            continue;
        const Vec2 offset = other->PositionAt(now).Flat() - position.Flat();
        const Vec2 velocity = other->m_velocity - m_velocity;
        if (!CanMeet(offset, velocity, isTeleport) || !IsAhead(m_velocity, offset))
            continue;
        const f32 contactDistanceSq = GetContactDistanceSq(*other);
        if (Vec2LengthSq(offset) <= contactDistanceSq)
            return other;
        const f32 seconds = SecondsToContact(offset, velocity, contactDistanceSq);
        if (seconds != INF)
            delay = std::min(delay, SecondsToDelay(seconds));
    }
    return nullptr;
}

// If the agent touches another one, it stops or begins to walk around it. Otherwise, the next check is scheduled for
// when it will touch one. An earlier check that is already scheduled is kept, unless `recalculate` is true.
bool CAgent::CheckContacts(u32 now, const MapPoint& position, bool recalculate, bool isTeleport) {
    u32 delay = AG_NEVER;
    if (!recalculate && m_contactTime && TimeBefore(now, m_contactTime))
        delay = m_contactTime - now;
    bool hasChanged = false;
    while (const CAgent* other = FindContact(now, position, isTeleport, delay)) {
        ReactToContact(now, position, *other);
        hasChanged = true;
        delay = AG_NEVER;                       // the agent's path has changed, so look for contacts again
    }
    m_contactTime = delay == AG_NEVER ? 0 : NonZero(now + delay);
    return hasChanged;
}

// Other agents have scheduled their checks without knowing about this agent's new path. Those that will now meet it
// earlier are rescheduled.
void CAgent::RescheduleNeighbours(u32 now, const MapPoint& position, bool isTeleport) {
    if (m_flags & AG_NO_BODY)                   // other agents ignore it
        return;
    for (u32 otherId : m_set.map.Find(AgMap::Reaches, m_bodyCells)) {
        CAgent* other = FindOther(otherId);
        if (!other || !other->CanRunInto(*this))
            continue;
        const Vec2 offset = position.Flat() - other->PositionAt(now).Flat();
        const Vec2 velocity = m_velocity - other->m_velocity;
        if (!CanMeet(offset, velocity, isTeleport))
            continue;
        const f32 seconds = SecondsToContact(offset, velocity, GetContactDistanceSq(*other));
        if (seconds == INF)
            continue;
        const u32 time = NonZero(now + SecondsToDelay(seconds));
        if (!other->m_contactTime || TimeBefore(time, other->m_contactTime)) {
            other->m_contactTime = time;
            other->Reschedule(now);
        }
    }
}
