#include "Engine/Agent/CAgent.h"

#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"

#include <bit>

static constexpr f32 INF = std::numeric_limits<f32>::infinity();

static u32 NonZero(u32 time) { return time ? time : 1; }        // 0 stands for no time
static f32 Seconds(u32 from, u32 to) { return f32(s32(to - from)) * 0.001f; }
static f32 AngleOf(Vec2 direction) { return std::atan2(direction.y, direction.x); }
static Vec2 DirectionOf(f32 angle) { return {std::cos(angle), std::sin(angle)}; }

static f32 Wrap(f32 angle) {
    angle = std::fmod(angle, TURN);
    return angle > PI ? angle - TURN : angle < -PI ? angle + TURN : angle;
}

CAgent::CAgent(AgSet& set, const AgDescription& from)
    : AgTimerNode(from.agent), id(from.agent), kind(from.kind), m_set(set), m_kindWord(from.kindWord),
      m_flags((from.flags & AG_SERVER_FLAGS) | AG_POSITIONED), m_baseTime(from.baseTime),
      m_basePosition(from.position), m_baseAngle(INF), m_facing(from.facing), m_facingMode(from.facingMode),
      m_baseSpeed(from.baseSpeed), m_speedFactor(from.speedFactor), m_radius(from.radius),
      m_groupRadius(from.groupRadius), m_group(from.group) {
    if (from.walkEnd) {
        m_walkEnd = from.walkEnd;
        m_detours = from.detours;
        m_velocity = from.velocity;
        m_destination = from.destination;
        m_finalDestination = from.finalDestination;
        m_followed = from.followed;
        if (m_destination != m_finalDestination)
            m_flags |= AG_ON_DETOUR;
    }

    const u32 now = Now();
    const MapPoint position = Position();
    UpdateCells(now, position);
    m_obstacleTime = m_contactTime = NonZero(now);
    TellOthers(now, position, true, false);
    Reschedule(now);
}

CAgent::~CAgent() {
    m_set.map.Move(AgMap::Bodies, id, m_bodyCells, {});
    m_set.map.Move(AgMap::Reaches, id, m_reachCells, {});
}

bool CAgent::IsServer() const { return m_set.isServer; }
u32 CAgent::Now() const { return m_set.timer.Now(); }

// The player's view tells what became of his orders.
void CAgent::Notify(u32 type, u32& value) {
    if (!IsServer())
        AgContext::Get().Post(type, id, std::exchange(value, 0));
}

MapPoint CAgent::PositionAt(u32 time) const {
    if (!IsWalking())
        return m_basePosition;
    if (!TimeBefore(time, m_walkEnd))
        return m_destination;
    const Rect& bounds = AgContext::Get().bounds;
    const Vec2 point = m_basePosition.Flat() + m_velocity * Seconds(m_baseTime, time);
    return {std::clamp(point.x, bounds.left, bounds.right), std::clamp(point.y, bounds.top, bounds.bottom),
            m_basePosition.plane};
}

f32 CAgent::AngleAt(u32 time) const {
    const f32 angle = std::isinf(m_baseAngle) ? AngleOf(m_facing) : m_baseAngle;
    if (!IsTurning())
        return angle;
    const f32 distance = std::isinf(m_turnTarget) ? m_turnTarget : Wrap(m_turnTarget - angle);
    const f32 turned = Seconds(m_baseTime, time) * m_turnRate;
    return Wrap(distance >= 0 ? angle + turned : angle - turned);
}

Vec2 CAgent::FacingAt(u32 time) const {
    return IsTurning() ? DirectionOf(AngleAt(TimeBefore(time, m_turnEnd) ? time : m_turnEnd)) : m_facing;
}

u32 CAgent::CheckWord() const {
    return std::bit_cast<u32>(m_basePosition.x) ^ std::bit_cast<u32>(m_basePosition.y) ^ m_basePosition.plane ^
           std::bit_cast<u32>(m_velocity.x) ^ std::bit_cast<u32>(m_velocity.y);
}

void CAgent::BringToNow() {
    const u32 now = Now();
    if (IsWalking())
        m_basePosition = PositionAt(now);
    if (IsTurning()) {
        m_baseAngle = AngleAt(now);
        m_facing = DirectionOf(m_baseAngle);
    }
    m_baseTime = now;
}

void CAgent::StartSegment(const MapPoint& point, bool isDetour, bool face) {
    BringToNow();
    // Who sets out looks where he goes, whatever turn has brought him there.
    if (!(m_flags & AG_TURNS_WALKING) || (face && m_facingMode != AG_FACING_UNCHANGED)) {
        m_turnEnd = 0;
        m_turnRate = m_turnTarget = 0;
    }
    m_flags = isDetour ? m_flags | AG_ON_DETOUR : m_flags & ~AG_ON_DETOUR;
    m_destination = point;

    const Vec2 way = point.Flat() - m_basePosition.Flat();
    if (Vec2LengthSq(way) <= 1) {
        m_basePosition = point;
        m_walkEnd = NonZero(Now() + 1);
        m_velocity = {};
        return;
    }
    const f32 speed = m_baseSpeed * m_speedFactor, distance = Vec2Length(way);
    const f64 ms = speed > 0 ? std::floor(f64(distance) * 1000 / f64(speed)) : f64(AG_NEVER);
    m_walkEnd = NonZero(Now() + u32(std::min(ms, f64(AG_NEVER))));
    m_velocity = way * (speed / distance);
    if (face)
        SetFacing(way * (1 / distance), m_facingMode);
    AgContext::Get().track.Observe(*this);
}

void CAgent::StopAt(const MapPoint& point) {
    BringToNow();
    m_basePosition = point;
    m_velocity = {};
    m_destination = m_finalDestination = {};
    m_followed = 0;
    m_cellTime = m_obstacleTime = m_walkEnd = 0;
    m_flags &= ~AG_ON_DETOUR;
    AgContext::Get().track.Observe(*this);
}

void CAgent::Changed(u32 now, bool isForced) {
    const MapPoint position = PositionAt(now);
    UpdateCells(now, position);
    if (isForced)
        m_obstacleTime = 0;
    else
        CheckObstacles(now, position);
    CheckContacts(now, position, true, isForced);
    TellOthers(now, position, true, isForced);
    Reschedule(now);
}

void CAgent::WalkTo(const MapPoint& destination, u32 followed, u32 plane) {
    if (plane != AG_KEEP_PLANE)
        m_basePosition.plane = plane;
    m_finalDestination = destination;
    m_followed = followed;
    m_detours = 0;
    StartSegment(destination, false, true);
    Changed(Now(), false);
}

void CAgent::Stop() {
    Notify(AG_NOTICE_STOPPED, m_stopValue);
    const u32 now = Now();
    StopAt(Position());
    TellOthers(now, m_basePosition, true, false);
    Reschedule(now);
}

void CAgent::StopTurn() {
    Notify(AG_NOTICE_TURN_STOPPED, m_turnValue);
    BringToNow();
    m_turnEnd = 0;
    m_turnRate = m_turnTarget = 0;
    Reschedule(Now());
}

void CAgent::TurnTo(f32 angle, f32 rate) {
    if (IsWalking() && !(m_flags & AG_TURNS_WALKING))
        return;
    BringToNow();
    m_turnRate = rate;
    m_turnTarget = angle;
    u32 ms = AG_NEVER;
    if (!std::isinf(angle)) {
        const f32 distance = std::fabs(Wrap(angle - AngleAt(m_baseTime)));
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
        AgContext::Get().track.Observe(*this);
    }
    Changed(Now(), true);
}

// Relative to the direction of the way: forward and to the side.
void CAgent::SetFacing(Vec2 direction, u32 mode) {
    static constexpr Vec2 modes[] = {{}, {1, 0}, {2, 1}, {2, -1}, {-1, 0}, {-1, 1}, {-1, -1}, {0, 1}, {0, -1}};
    if (mode == AG_FACING_UNCHANGED || mode >= std::size(modes))
        return;
    const Vec2 right{direction.y, -direction.x};
    const Vec2 facing = Vec2Normalize(direction * modes[mode].x + right * modes[mode].y);
    if (facing == Vec2() || !std::isfinite(facing.x + facing.y))        // too short to have a direction
        return;
    BringToNow();
    m_facing = facing;
    m_baseAngle = INF;
}

void CAgent::SetAngle(f32 angle) {
    m_turnEnd = 0;
    BringToNow();
    m_baseAngle = angle;
    m_facing = DirectionOf(angle);
}

void CAgent::SetBaseSpeed(f32 speed) {
    BringToNow();
    m_baseSpeed = speed;
    if (m_finalDestination.IsSet())
        WalkTo(MapPoint(m_finalDestination), m_followed);
}

void CAgent::SetSpeedFactor(f32 factor, u32 facingMode) {
    m_speedFactor = factor;
    m_facingMode = facingMode;
}

void CAgent::SetFlags(u32 flags) {
    const u32 before = m_flags;
    m_flags = (flags & AG_SERVER_FLAGS) | (m_flags & ~AG_SERVER_FLAGS);
    if ((before ^ m_flags) & AG_NO_BODY)
        Changed(Now(), !IsWalking());
}

void CAgent::SetGroup(u32 group) {
    m_group = group;
    if (!IsServer())
        AgContext::Get().Post(AG_NOTICE_GROUP, id, group);
}

void CAgent::Remove() {
    if (IsRemoved())
        return;
    StopAt(Position());
    m_flags &= ~AG_POSITIONED;
    UpdateCells(Now(), m_basePosition);
    m_contactTime = m_turnEnd = 0;
    m_set.timer.Unschedule(*this);
    if (IsServer())
        AgContext::Get().Post(AG_NOTICE_REMOVED, id, 0);
    m_flags |= AG_REMOVED;
}

void CAgent::CopyFrom(const CAgent& source, bool withFacing) {
    const u32 now = Now(), sourceNow = source.Now();
    const auto isUnderWay = [&](u32 end) { return end && !TimeBefore(now, sourceNow) && !TimeBefore(end, now); };
    if (IsWalking())
        Stop();
    SetPosition(source.PositionAt(now));
    if (isUnderWay(source.m_walkEnd)) {
        SetSpeedFactor(source.m_speedFactor, source.m_facingMode);
        WalkTo(source.m_finalDestination, source.m_followed);
    }
    if (!withFacing)
        return;
    if (IsTurning())
        StopTurn();
    m_facing = source.FacingAt(now);
    m_baseAngle = INF;
    if (isUnderWay(source.m_turnEnd))
        TurnTo(source.m_turnTarget, source.m_turnRate);
}

void CAgent::Arrive() {
    if (m_flags & AG_ON_DETOUR)
        return StartSegment(MapPoint(m_finalDestination), false, false);
    StopAt(MapPoint(m_finalDestination));
    Notify(AG_NOTICE_ARRIVED, m_stopValue);
    AgContext::Get().track.OnArrived(*this);
}

void CAgent::EndTurn() {
    SetAngle(std::isinf(m_turnTarget) ? AngleAt(Now()) : m_turnTarget);
    m_turnRate = m_turnTarget = 0;
    Notify(AG_NOTICE_TURNED, m_turnValue);
}

void CAgent::Update(u32 now) {
    const auto isDue = [now](u32 time) { return time && !TimeBefore(now, time); };
    MapPoint position = PositionAt(now);
    const bool arrived = isDue(m_walkEnd);
    if (arrived) {
        Arrive();
        position = m_basePosition;
    }
    if (isDue(m_turnEnd))
        EndTurn();

    bool moved = false, blocked = false, touched = false;
    if (arrived || isDue(m_cellTime))
        moved = UpdateCells(now, position);
    if (arrived || moved || isDue(m_obstacleTime))
        blocked = CheckObstacles(now, position);
    const bool contactIsDue = arrived || isDue(m_contactTime);
    if (contactIsDue || moved || blocked)
        touched = CheckContacts(now, position, contactIsDue || blocked, false);
    if (arrived || moved || blocked || touched)
        TellOthers(now, position, arrived || blocked || touched, false);
    Reschedule(now);
}

void CAgent::Rebase(u32 difference) {
    for (u32* time : {&m_cellTime, &m_obstacleTime, &m_contactTime, &m_walkEnd, &m_turnEnd}) {
        if (*time)
            *time = NonZero(*time + difference);
    }
    m_baseTime += difference;
}

// The checks wait for the end of their 64 milliseconds, so that those of many agents run together.
void CAgent::Reschedule(u32 now) {
    constexpr u32 slot = 63;
    u32 next = ~0u;
    const auto consider = [&](u32 time) { next = std::min(next, TimeBefore(time, now) ? 0 : time - now); };
    if (m_walkEnd)
        consider(m_walkEnd);
    if (m_turnEnd)
        consider(m_turnEnd);
    for (u32 time : {m_cellTime, m_obstacleTime, m_contactTime}) {
        if (time)
            consider(time | slot);
    }
    if (next >= AG_NEVER)
        m_set.timer.Unschedule(*this);
    else
        m_set.timer.Schedule(*this, now + next);
}
