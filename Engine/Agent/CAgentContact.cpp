#include "Engine/Agent/AgContext.h"
#include "Engine/Map/MapQuery.h"

// How agents keep out of obstacles and of each other.

static constexpr f32 INF = std::numeric_limits<f32>::infinity();
static constexpr f32 KIND_SIZE = 56;            // what characters keep between them, and other kinds among their own
static constexpr u32 MAX_DETOURS = 6;           // in one walk
static constexpr f32 MAX_LOOK_AHEAD = 60'000;   // ms
static constexpr f32 AHEAD = 0.5f;              // cosine of 60 degrees: what lies more to the side is passed

static u32 NonZero(u32 time) { return time ? time : 1; }

// At least one millisecond, rounded up.
static u32 DelayOf(f32 seconds) { return std::max(1u, u32(std::ceil(std::min(seconds * 1000, MAX_LOOK_AHEAD)))); }

static CAgent* FindIn(const AgSet& set, u32 id) {
    AgSlot* slot = AgContext::Get().Find(id);
    return !slot ? nullptr : set.isServer ? slot->server.get() : slot->client.get();
}

// Until two agents are so near to each other.
static f32 SecondsToContact(Vec2 distance, Vec2 velocity, f32 reachSq) {
    const f32 speedSq = Vec2LengthSq(velocity), approach = Vec2Dot(distance, velocity);
    const f32 discriminant = approach * approach - speedSq * (Vec2LengthSq(distance) - reachSq);
    if (speedSq == 0 || discriminant <= 0)
        return INF;
    const f32 seconds = (-approach - std::sqrt(discriminant)) / speedSq;
    return seconds >= 0 ? seconds : INF;
}

static bool LiesAhead(Vec2 direction, Vec2 distance) {
    return Vec2Dot(Vec2Normalize(direction), Vec2Normalize(distance)) > AHEAD;
}

bool CAgent::UpdateCells(u32 now, const MapPoint& position) {
    const f32 margin = KIND_SIZE / 2 + m_radius;
    m_cellTime = 0;
    AgCells cells;
    if (m_flags & AG_POSITIONED) {
        cells = AgCells::Around(position.Flat(), margin);
        const Rect edges = cells.World();
        f32 seconds = INF;
        const auto leaves = [&](f32 position, f32 velocity, f32 low, f32 high) {
            if (velocity != 0)
                seconds = std::min(seconds,
                                   std::max(0.0f, velocity > 0 ? high - position - margin : position - margin - low) /
                                       std::fabs(velocity));
        };
        leaves(position.x, m_velocity.x, edges.left, edges.right);
        leaves(position.y, m_velocity.y, edges.top, edges.bottom);
        if (seconds != INF)
            m_cellTime = NonZero(now + DelayOf(seconds));
    }
    const bool reachChanged = m_set.map.Move(AgMap::Reaches, id, m_reachCells, cells);
    return m_set.map.Move(AgMap::Bodies, id, m_bodyCells, m_flags & AG_NO_BODY ? AgCells() : cells) || reachChanged;
}

bool CAgent::CheckObstacles(u32 now, const MapPoint& position) {
    bool changed = false;
    for (;;) {
        m_obstacleTime = 0;
        if (m_velocity == Vec2() || !(m_flags & AG_COLLIDES))
            return changed;
        MapObstacle hit;
        const f32 seconds = MapSweepObstacles(position, m_velocity, m_radius, m_bodyCells.World(), hit);
        if (!(seconds * 1000 < f32(AG_NEVER)) || hit.centre == position.Flat())
            return changed;
        if (const u32 ms = u32(std::lround(seconds * 1000))) {
            m_obstacleTime = NonZero(now + ms);
            return changed;
        }
        changed = true;
        const f32 reach = hit.radius + m_radius;
        const f32 leftSq = Vec2LengthSq(m_finalDestination.Flat() - hit.centre);
        if (!(m_flags & AG_NEVER_SHORT) && leftSq < reach * reach) {
            StopShort(position, AG_NOTICE_STOPPED);
            continue;
        }
        if (m_detours++ >= MAX_DETOURS)
            return changed;
        const auto detour = FindDetour(now, position, hit.centre, reach * reach);
        if (!detour)
            return changed;
        StartSegment(*detour, true, false);
        UpdateCells(now, position);
    }
}

void CAgent::StopShort(const MapPoint& position, u32 notice) {
    Notify(notice, m_stopValue);
    StopAt(position);
}

f32 CAgent::ContactDistanceSq(const CAgent& other) const {
    f32 distance = m_radius + other.m_radius;
    if (kind == other.kind) {
        if (m_group && m_group == other.m_group && m_followed != other.id && other.m_followed != id)
            distance = 2 * std::min(m_groupRadius, other.m_groupRadius);
        else
            distance += KIND_SIZE;
    }
    return distance * distance;
}

// In the player's view whoever the server leads is a little early or late on his way, and would meet others where the
// server's doesn't. Only whom he walks up to ends the way on both sides.
bool CAgent::LooksOutFor(const CAgent& other) const {
    return other.id == m_followed || !AgContext::Get().track.IsLed(*this);
}

// Whether nothing stands in the way to a point near by.
bool CAgent::IsClear(u32 time, const MapPoint& from, const MapPoint& to) const {
    const Vec2 way = to.Flat() - from.Flat();
    for (u32 otherId : m_set.map.Find(AgMap::Bodies, m_bodyCells)) {
        const CAgent* other = otherId == id ? nullptr : FindIn(m_set, otherId);
        if (!other || !(other->m_flags & AG_COLLIDES) || !LooksOutFor(*other))
            continue;
        const Vec2 distance = other->PositionAt(time).Flat() - from.Flat();
        if (Vec2LengthSq(distance) <= ContactDistanceSq(*other) && LiesAhead(way, distance))
            return false;
    }
    constexpr f32 clearSeconds = 0.0005f;
    MapObstacle hit;
    const Vec2 velocity = Vec2Normalize(way) * (m_baseSpeed * m_speedFactor);
    return MapSweepObstacles(from, velocity, m_radius, m_bodyCells.World(), hit) >= clearSeconds;
}

// A point beside what is in the way, from which the agent can go on.
std::optional<MapPoint> CAgent::FindDetour(u32 now, const MapPoint& position, Vec2 centre, f32 reachSq) const {
    constexpr f32 spare = 10;
    const Vec2 way = Vec2Normalize(m_finalDestination.Flat() - position.Flat());
    if (!m_finalDestination.IsSet() || way == Vec2() ||
        Vec2LengthSq(m_finalDestination.Flat() - centre) < reachSq)
        return {};
    const Vec2 toCentre = centre - position.Flat();
    const f32 toTheRight = toCentre.x * way.y - toCentre.y * way.x;
    const Vec2 left = Vec2Normalize({-m_velocity.y, m_velocity.x});
    const f32 offset = std::sqrt(reachSq) + spare - std::fabs(toTheRight);
    const Vec2 point = position.Flat() + (toTheRight >= 0 ? left : -left) * offset;
    const MapPoint detour{point.x, point.y, position.plane};
    if (!AgContext::Get().IsInside(detour) || !MapIsWalkable(detour) || !IsClear(now, position, detour))
        return {};
    MapPoint points[4];
    const u32 count = MapWalkDirection(position, point - position.Flat(), false, points);
    for (u32 i = 0; i < count; ++i) {
        if (points[i].plane != position.plane)
            return {};
    }
    return detour;
}

bool CAgent::CheckContacts(u32 now, const MapPoint& position, bool all, bool isForced) {
    // What is known already ends the search, unless everything has to be looked at again.
    const u32 known = !all && m_contactTime && TimeBefore(now, m_contactTime) ? m_contactTime - now : AG_NEVER;
    bool changed = false;
    u32 next;
    for (bool again = true; again;) {
        again = false;
        next = changed ? AG_NEVER : known;
        for (u32 otherId : m_set.map.Find(AgMap::Bodies, m_reachCells)) {
            const CAgent* other = otherId == id ? nullptr : FindIn(m_set, otherId);
            if (!other || !IsWalking() || !(m_flags & other->m_flags & AG_COLLIDES) || !LooksOutFor(*other))
                continue;
            const Vec2 distance = other->PositionAt(now).Flat() - position.Flat();
            const Vec2 velocity = other->m_velocity - m_velocity;
            if ((Vec2Dot(distance, velocity) > 0 && !isForced) || distance == Vec2() ||
                !LiesAhead(m_velocity, distance))
                continue;
            const f32 reachSq = ContactDistanceSq(*other);
            if (Vec2LengthSq(distance) > reachSq) {
                const f32 seconds = SecondsToContact(distance, velocity, reachSq);
                if (seconds != INF)
                    next = std::min(next, DelayOf(seconds));
                continue;
            }
            changed = again = true;
            const bool isThere = m_basePosition.Flat() == m_finalDestination.Flat();
            if (other->id == m_followed) {
                StopShort(position, AG_NOTICE_ARRIVED);
            } else if (isThere || m_detours++ >= MAX_DETOURS) {
                StopShort(position, AG_NOTICE_STOPPED);
            } else if (const auto detour = FindDetour(now, position, position.Flat() + distance, reachSq)) {
                StartSegment(*detour, true, false);
                CheckObstacles(now, position);
                UpdateCells(now, position);
            } else {
                StopShort(position, AG_NOTICE_STOPPED);
            }
            break;
        }
    }
    m_contactTime = next == AG_NEVER ? 0 : NonZero(now + next);
    return changed;
}

void CAgent::TellOthers(u32 now, const MapPoint& position, bool all, bool isForced) {
    if (m_flags & AG_NO_BODY && !all)
        return;
    for (u32 otherId : m_set.map.Find(AgMap::Reaches, m_bodyCells)) {
        CAgent* other = otherId == id ? nullptr : FindIn(m_set, otherId);
        if (!other || !other->IsWalking() || !(m_flags & other->m_flags & AG_COLLIDES) || !other->LooksOutFor(*this))
            continue;
        const Vec2 distance = position.Flat() - other->PositionAt(now).Flat();
        const Vec2 velocity = m_velocity - other->m_velocity;
        if ((Vec2Dot(distance, velocity) > 0 && !isForced) || distance == Vec2())
            continue;
        const f32 reachSq = ContactDistanceSq(*other);
        const f32 seconds = Vec2LengthSq(distance) <= reachSq ? 0 : SecondsToContact(distance, velocity, reachSq);
        if (seconds == INF)
            continue;
        const u32 time = NonZero(now + DelayOf(seconds));
        if (!other->m_contactTime || TimeBefore(time, other->m_contactTime)) {
            other->m_contactTime = time;
            other->Reschedule(now);
        }
    }
}
