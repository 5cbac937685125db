#include "Engine/Agent/CAgent.h"

#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"

#include <bit>

// For `m_baseAngle`: the angle is calculated from `m_facing` when it is needed.
static constexpr f32 ANGLE_UNKNOWN = std::numeric_limits<f32>::infinity();

static u32 NonZero(u32 time) { return time ? time : 1; }        // 0 means that there is no time
static f32 SecondsBetween(u32 from, u32 to) { return f32(s32(to - from)) * 0.001f; }
static f32 DirectionToAngle(Vec2 direction) { return std::atan2(direction.y, direction.x); }
static Vec2 AngleToDirection(f32 angle) { return {std::cos(angle), std::sin(angle)}; }

// Returns the same angle between -PI and PI.
static f32 WrapAngle(f32 angle) {
    angle = std::fmod(angle, TURN);
    if (angle > PI)
        return angle - TURN;
    if (angle < -PI)
        return angle + TURN;
    return angle;
}

CAgent::CAgent(AgSet& set, const AgDescription& description)
    : AgTimerNode(description.agent), id(description.agent), kind(description.kind), m_set(set),
      m_kindValue(description.kindValue), m_flags((description.flags & AG_SERVER_FLAGS) | AG_POSITIONED),
      m_baseTime(description.baseTime), m_basePosition(description.position), m_baseAngle(ANGLE_UNKNOWN),
      m_facing(description.facing), m_facingMode(description.facingMode), m_baseSpeed(description.baseSpeed),
      m_speedFactor(description.speedFactor), m_radius(description.radius), m_groupRadius(description.groupRadius),
      m_group(description.group) {
    if (description.walkEnd) {                      // the agent is walking
        m_walkEnd = description.walkEnd;
        m_detourCount = description.detourCount;
        m_velocity = description.velocity;
        m_destination = description.destination;
        m_finalDestination = description.finalDestination;
        m_followedAgent = description.followedAgent;
        if (m_destination != m_finalDestination)
            m_flags |= AG_ON_DETOUR;
    }

    const u32 now = Now();
    const MapPoint position = Position();
    UpdateCells(now, position);
    m_obstacleTime = m_contactTime = NonZero(now);  // the first update checks both
    RescheduleNeighbours(now, position, false);
    Reschedule(now);
}

CAgent::~CAgent() {
    m_set.map.Move(AgMap::Bodies, id, m_bodyCells, {});
    m_set.map.Move(AgMap::Reaches, id, m_reachCells, {});
}

bool CAgent::IsServerCopy() const { return m_set.isServer; }
u32 CAgent::Now() const { return m_set.timer.Now(); }

// Posts the notification that an order of the player has ended. Only the client copy has orders. `value` was passed
// with the order. It is reset, so that it isn't reported again when another order ends.
void CAgent::Notify(u32 type, u32& value) {
    if (!IsServerCopy())
        AgContext::Get().Post(type, id, std::exchange(value, 0));
}

MapPoint CAgent::PositionAt(u32 time) const {
    if (!IsWalking())
        return m_basePosition;
    if (!TimeBefore(time, m_walkEnd))
        return m_destination;
    const Rect& bounds = AgContext::Get().bounds;
    const Vec2 point = m_basePosition.Flat() + m_velocity * SecondsBetween(m_baseTime, time);
    return {std::clamp(point.x, bounds.left, bounds.right), std::clamp(point.y, bounds.top, bounds.bottom),
            m_basePosition.plane};
}

f32 CAgent::AngleAt(u32 time) const {
    const f32 angle = std::isinf(m_baseAngle) ? DirectionToAngle(m_facing) : m_baseAngle;
    if (!IsTurning())
        return angle;
    // An infinite target has no angle to reach. Its sign is the direction of the turn.
    const f32 remainingAngle = std::isinf(m_turnTarget) ? m_turnTarget : WrapAngle(m_turnTarget - angle);
    const f32 turnedAngle = SecondsBetween(m_baseTime, time) * m_turnRate;
    return WrapAngle(remainingAngle >= 0 ? angle + turnedAngle : angle - turnedAngle);
}

Vec2 CAgent::FacingAt(u32 time) const {
    return IsTurning() ? AngleToDirection(AngleAt(TimeBefore(time, m_turnEnd) ? time : m_turnEnd)) : m_facing;
}

u32 CAgent::Checksum() const {
    return std::bit_cast<u32>(m_basePosition.x) ^ std::bit_cast<u32>(m_basePosition.y) ^ m_basePosition.plane ^
           std::bit_cast<u32>(m_velocity.x) ^ std::bit_cast<u32>(m_velocity.y);
}

void CAgent::UpdateBase() {
    const u32 now = Now();
    if (IsWalking())
        m_basePosition = PositionAt(now);
    if (IsTurning()) {
        m_baseAngle = AngleAt(now);
        m_facing = AngleToDirection(m_baseAngle);
    }
    m_baseTime = now;
}

// Returns the time that it takes to walk a distance, at most AG_NEVER.
static u32 GetWalkMs(f32 distance, f32 speed) {
    f64 ms = AG_NEVER;
    if (speed > 0)
        ms = std::min(ms, std::floor(f64(distance) * 1000 / f64(speed)));
    return u32(ms);
}

// Ends a turn in progress, unless the agent can turn while walking and doesn't have to face its path.
void CAgent::CancelTurnForWalk(bool updateFacing) {
    const bool changesFacing = updateFacing && m_facingMode != AG_FACING_UNCHANGED;
    const bool canContinueTurn = (m_flags & AG_TURNS_WHILE_WALKING) && !changesFacing;
    if (canContinueTurn)
        return;
    m_turnEnd = 0;
    m_turnRate = m_turnTarget = 0;
}

// Begins to walk straight to a point, which is the destination or the corner of a detour. If `updateFacing` is true,
// also applies the facing mode, which is relative to the path.
void CAgent::StartSegment(const MapPoint& point, bool isDetour, bool updateFacing) {
    UpdateBase();
    CancelTurnForWalk(updateFacing);
    if (isDetour)
        m_flags |= AG_ON_DETOUR;
    else
        m_flags &= ~AG_ON_DETOUR;
    m_destination = point;

    const Vec2 path = point.Flat() - m_basePosition.Flat();
    if (Vec2LengthSq(path) <= 1) {
        // The agent is already there, so it arrives in the next millisecond. AgTrack is notified of the arrival, but
        // not of a new path.
        m_basePosition = point;
        m_walkEnd = NonZero(Now() + 1);
        m_velocity = {};
        return;
    }
    const f32 speed = m_baseSpeed * m_speedFactor, distance = Vec2Length(path);
    m_walkEnd = NonZero(Now() + GetWalkMs(distance, speed));
    m_velocity = path * (speed / distance);
    if (updateFacing)
        SetFacing(path * (1 / distance), m_facingMode);
    AgContext::Get().track.OnMotionChanged(*this);
}

void CAgent::StopAt(const MapPoint& point) {
    UpdateBase();
    m_basePosition = point;
    m_velocity = {};
    m_destination = m_finalDestination = {};
    m_followedAgent = 0;
    m_cellTime = m_obstacleTime = m_walkEnd = 0;
    m_flags &= ~AG_ON_DETOUR;
    AgContext::Get().track.OnMotionChanged(*this);
}

// Updates everything that depends on the agent's position and path: its cells, and when it meets obstacles and other
// agents.
void CAgent::RefreshCollisions(u32 now, bool isTeleport) {
    constexpr bool recalculate = true;
    const MapPoint position = PositionAt(now);
    UpdateCells(now, position);
    if (isTeleport)
        m_obstacleTime = 0;
    else
        CheckObstacles(now, position);
    CheckContacts(now, position, recalculate, isTeleport);
    RescheduleNeighbours(now, position, isTeleport);
    Reschedule(now);
}

void CAgent::WalkTo(const MapPoint& destination, u32 followedAgent, u32 plane) {
    if (plane != AG_KEEP_PLANE)
        m_basePosition.plane = plane;
    m_finalDestination = destination;
    m_followedAgent = followedAgent;
    m_detourCount = 0;
    StartSegment(destination, false, true);
    RefreshCollisions(Now(), false);
}

void CAgent::Stop() {
    Notify(AG_NOTICE_STOPPED, m_stopValue);
    const u32 now = Now();
    StopAt(Position());
    RescheduleNeighbours(now, m_basePosition, false);
    Reschedule(now);
}

void CAgent::StopTurn() {
    Notify(AG_NOTICE_TURN_STOPPED, m_turnValue);
    UpdateBase();
    m_turnEnd = 0;
    m_turnRate = m_turnTarget = 0;
    Reschedule(Now());
}

// Turns to an angle, in the shorter direction. If the angle is infinite, turns until it is stopped, and the angle's
// sign is the direction. `rate` is in radians per second.
void CAgent::TurnTo(f32 angle, f32 rate) {
    if (IsWalking() && !(m_flags & AG_TURNS_WHILE_WALKING))
        return;
    UpdateBase();
    m_turnRate = rate;
    m_turnTarget = angle;
    u32 ms = AG_NEVER;
    if (!std::isinf(angle)) {
        const f32 distance = std::fabs(WrapAngle(angle - AngleAt(m_baseTime)));
        ms = u32(std::min(distance * 1000 / rate, f32(AG_NEVER)));
    }
    m_turnEnd = NonZero(m_baseTime + ms);
    Reschedule(m_baseTime);
}

void CAgent::SetPosition(const MapPoint& position) {
    if (IsWalking()) {
        StopAt(position);
    } else {
        m_basePosition = position;
        AgContext::Get().track.OnMotionChanged(*this);
    }
    RefreshCollisions(Now(), true);
}

void CAgent::SetFacing(Vec2 direction, u32 mode) {
    // The direction of each AgFacing relative to `direction`: x is forward, y is to the right. The diagonals are meant
    // to differ: they are 27 degrees from straight ahead, but 45 degrees from straight back.
    static constexpr Vec2 modes[] = {{}, {1, 0}, {2, 1}, {2, -1}, {-1, 0}, {-1, 1}, {-1, -1}, {0, 1}, {0, -1}};
    if (mode == AG_FACING_UNCHANGED || mode >= std::size(modes))
        return;
    const Vec2 right{direction.y, -direction.x};
    const Vec2 facing = Vec2Normalize(direction * modes[mode].x + right * modes[mode].y);
    if (facing == Vec2() || !std::isfinite(facing.x + facing.y))        // too short to have a direction
        return;
    UpdateBase();
    m_facing = facing;
    m_baseAngle = ANGLE_UNKNOWN;
}

void CAgent::SetAngle(f32 angle) {
    m_turnEnd = 0;
    UpdateBase();
    m_baseAngle = angle;
    m_facing = AngleToDirection(angle);
}

void CAgent::SetBaseSpeed(f32 speed) {
    UpdateBase();
    m_baseSpeed = speed;
    if (m_finalDestination.IsSet())
        WalkTo(m_finalDestination, m_followedAgent);
}

void CAgent::SetSpeedFactor(f32 factor, u32 facingMode) {
    m_speedFactor = factor;
    m_facingMode = facingMode;
}

void CAgent::SetFlags(u32 flags) {
    const u32 previousFlags = m_flags;
    m_flags = (flags & AG_SERVER_FLAGS) | (m_flags & ~AG_SERVER_FLAGS);
    // Only a change of AG_NO_BODY matters to other agents.
    if ((previousFlags ^ m_flags) & AG_NO_BODY)
        RefreshCollisions(Now(), !IsWalking());
}

void CAgent::SetGroup(u32 group) {
    m_group = group;
    if (!IsServerCopy())
        AgContext::Get().Post(AG_NOTICE_GROUP, id, group);
}

void CAgent::Remove() {
    if (IsRemoved())
        return;
    StopAt(Position());
    m_flags &= ~AG_POSITIONED;
    UpdateCells(Now(), m_basePosition);             // removes it from all cells
    m_contactTime = m_turnEnd = 0;
    m_set.timer.Unschedule(*this);
    if (IsServerCopy())
        AgContext::Get().Post(AG_NOTICE_REMOVED, id, 0);
    m_flags |= AG_REMOVED;
}

// Copies the position and path from the agent's other copy, and also its direction if `withFacing` is true. The clocks
// of the two copies can differ: what counts is where the source is at this copy's time.
void CAgent::CopyFrom(const CAgent& source, bool withFacing) {
    const u32 now = Now();
    // If this copy's clock is behind, the source's walk or turn may begin later than `now`, so leave it out.
    const bool isBehindSource = TimeBefore(now, source.Now());
    const bool continuesWalk = source.IsWalking() && !isBehindSource && !TimeBefore(source.m_walkEnd, now);
    const bool continuesTurn = source.IsTurning() && !isBehindSource && !TimeBefore(source.m_turnEnd, now);
    if (IsWalking())
        Stop();
    SetPosition(source.PositionAt(now));
    if (continuesWalk) {
        SetSpeedFactor(source.m_speedFactor, source.m_facingMode);
        WalkTo(source.m_finalDestination, source.m_followedAgent);
    }
    if (!withFacing)
        return;
    if (IsTurning())
        StopTurn();
    m_facing = source.FacingAt(now);
    m_baseAngle = ANGLE_UNKNOWN;
    if (continuesTurn)
        TurnTo(source.m_turnTarget, source.m_turnRate);
}

void CAgent::Arrive() {
    if (m_flags & AG_ON_DETOUR)
        return StartSegment(m_finalDestination, false, false);
    StopAt(m_finalDestination);
    Notify(AG_NOTICE_ARRIVED, m_stopValue);
    AgContext::Get().track.OnArrived(*this);
}

void CAgent::EndTurn() {
    SetAngle(std::isinf(m_turnTarget) ? AngleAt(Now()) : m_turnTarget);
    m_turnRate = m_turnTarget = 0;
    Notify(AG_NOTICE_TURNED, m_turnValue);
}

// Called at the earliest time at which something can happen to the agent.
void CAgent::Update(u32 now) {
    const auto isDue = [now](u32 time) { return time && !TimeBefore(now, time); };
    MapPoint position = PositionAt(now);
    const bool hasArrived = isDue(m_walkEnd);
    if (hasArrived) {
        Arrive();
        position = m_basePosition;
    }
    if (isDue(m_turnEnd))
        EndTurn();

    // Run the checks that are due. If one of them changes the path or the cells, the following ones have to run, too.
    constexpr bool isTeleport = false;
    bool hasNewPath = hasArrived, hasNewCells = false;
    if (hasNewPath || isDue(m_cellTime))
        hasNewCells = UpdateCells(now, position);
    if (hasNewPath || hasNewCells || isDue(m_obstacleTime))
        hasNewPath |= CheckObstacles(now, position);
    // New cells alone can only make the next contact earlier. If they don't, the scheduled check remains valid.
    const bool recalculate = hasNewPath || isDue(m_contactTime);
    if (recalculate || hasNewCells)
        hasNewPath |= CheckContacts(now, position, recalculate, isTeleport);
    if (hasNewPath || hasNewCells)
        RescheduleNeighbours(now, position, isTeleport);
    Reschedule(now);
}

void CAgent::Rebase(u32 difference) {
    for (u32* time : {&m_cellTime, &m_obstacleTime, &m_contactTime, &m_walkEnd, &m_turnEnd}) {
        if (*time)
            *time = NonZero(*time + difference);
    }
    m_baseTime += difference;
}

// Checks are delayed to the end of an interval of 64 ms, so that those of many agents run at the same time.
void CAgent::Reschedule(u32 now) {
    constexpr u32 intervalMask = 63;
    u32 delay = ~0u;
    const auto consider = [&](u32 time) { delay = std::min(delay, TimeBefore(time, now) ? 0 : time - now); };
    if (m_walkEnd)
        consider(m_walkEnd);
    if (m_turnEnd)
        consider(m_turnEnd);
    for (u32 time : {m_cellTime, m_obstacleTime, m_contactTime}) {
        if (time)
            consider(time | intervalMask);
    }
    if (delay >= AG_NEVER)
        m_set.timer.Unschedule(*this);
    else
        m_set.timer.Schedule(*this, now + delay);
}
