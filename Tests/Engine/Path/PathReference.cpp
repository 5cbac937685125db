#include "Tests/Engine/Path/PathReference.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

using namespace IPath;

namespace {

using TrapezoidId = PathReference::TrapezoidId;
using Trapezoid = PathReference::Trapezoid;

enum Side : u32 { TOP, RIGHT, BOTTOM, LEFT, NO_SIDE };          // clockwise
Side GetOppositeSide(u32 side) { return side == NO_SIDE ? NO_SIDE : Side((side + 2) % 4); }

struct Line { Vec2 from, to; };

// Returns a side of a trapezoid. Its direction is clockwise.
Line GetSide(const Trapezoid& t, u32 side) {
    const Vec2 corners[] = {
        {t.topLeft, t.top}, {t.topRight, t.top}, {t.bottomRight, t.bottom}, {t.bottomLeft, t.bottom}};
    return {corners[side], corners[(side + 1) % 4]};
}

// The intersection of a ray and a line, as a fraction of each. Nothing if they are parallel.
struct Intersection { f32 onRay, onLine; };
std::optional<Intersection> Intersect(const Vec2& origin, const Vec2& direction, const Line& line) {
    const Vec2 along = line.to - line.from, toLine = line.from - origin;
    const f32 cross = Cross(direction, along);
    if (cross == 0)
        return std::nullopt;
    return Intersection{Cross(toLine, along) / cross, Cross(toLine, direction) / cross};
}

// The top or bottom side of a trapezoid, and the parts of it that lead to neighbours.
struct HorizontalSide {
    HorizontalSide(const PathReference& paths, const TrapezoidId& id, Side side) {
        const Trapezoid& t = paths.Get(id);
        const bool isTop = side == TOP;
        left = isTop ? t.topLeft : t.bottomLeft;
        right = isTop ? t.topRight : t.bottomRight;
        for (u32 index : isTop ? t.above : t.below) {
            if (index == NONE)
                continue;
            const Trapezoid& neighbour = paths.planes[id.plane].trapezoids[index];
            neighbours[count++] = {{id.plane, index},
                                   std::max(left, isTop ? neighbour.bottomLeft : neighbour.topLeft),
                                   std::min(right, isTop ? neighbour.bottomRight : neighbour.topRight)};
        }
    }
    struct Neighbour {
        TrapezoidId id;
        f32 left, right;                          // ends of the common part
    };
    f32 left, right;
    u32 count = 0;
    Neighbour neighbours[2];                      // from left to right
};

// Collects the corners of a path. A second corner at the same position only changes the plane.
struct CornerList {
    void Add(const Vec2& p, u32 plane) {
        if (corners.empty() || corners.back().Flat() != p)
            corners.push_back({p.x, p.y, plane});
        else
            corners.back().plane = plane;
    }
    PathReference::Corners corners;
};

// ---- Walking ----

class Walker {
public:
    Walker(const PathReference& paths, const MapPoint& start, const Vec2& direction, f32 distance)
        : m_paths(paths), m_position(start.Flat()), m_trapezoid(paths.Locate(start)), m_direction(direction),
          m_remaining(distance) {}

    PathReference::Corners Run(bool isStraight) {
        if (!m_trapezoid)
            return {};
        TrapezoidId previous;
        for (u32 round = 0; round < MAX_STEPS; ++round) {
            RunStraight();
            if (isStraight || m_remaining <= 0 || m_trapezoid == previous)
                return m_result.corners;
            SlideAlongWalls();
            if (m_remaining <= 0)
                return m_result.corners;
            previous = m_trapezoid;
        }
        return {};
    }

private:
    static constexpr u32 MAX_STEPS = 500;         // a walk that takes more fails
    struct Wall {                                 // a whole side of a trapezoid, or a part of it
        bool  isBackwards = false;                // the walk follows it against its direction
        Line  line;
        Side  side = NO_SIDE;
        TrapezoidId trapezoid;
    };
    Vec2 GetDirection(const Wall& wall) const { return Vec2Normalize(wall.line.to - wall.line.from); }
    void AddCorner() { m_result.Add(m_position, m_trapezoid.plane); }

    Wall WholeSide(const TrapezoidId& id, Side side) const { return {false, GetSide(m_paths.Get(id), side), side, id}; }
    Wall PartOfSide(const TrapezoidId& id, Side side, f32 left, f32 right) const {    // only for top and bottom
        const f32 y = GetSide(m_paths.Get(id), side).from.y;
        return {false, side == TOP ? Line{{left, y}, {right, y}} : Line{{right, y}, {left, y}}, side, id};
    }

    // Walks straight ahead until the distance ends or a wall is in the way, which is then stored in `m_wall`.
    void RunStraight() {
        Side exit = NO_SIDE;
        for (u32 step = 0; step < MAX_STEPS; ++step) {
            exit = MoveToExit(exit);
            if (m_remaining <= 0 || !EnterNeighbour(exit))
                return AddCorner();
        }
        Fail();
    }
    void Fail() {
        m_result.corners.clear();
        m_remaining = 0;
    }

    // Finds the side through which the walk leaves the trapezoid, and the distance to it. `previousExit` is the side
    // through which it left the previous trapezoid.
    Side FindExit(const Trapezoid& t, Side previousExit, f32& distance) const {
        constexpr f32 lineTolerance = 0.001f, rayTolerance = 0.01f;
        const Side sides[] = {m_direction.y > 0 ? TOP : BOTTOM, LEFT, RIGHT};
        // Find the last side that the ray hits. If it hits several at the same distance, it goes through a corner.
        distance = -INFINITY;
        std::vector<Side> hitSides;
        // If rounding lets it miss all of them, use the side that it misses by the smallest distance.
        f32 minMiss = INFINITY, distanceToNearest = 0;
        Side nearestSide = NO_SIDE;
        for (const Side side : sides) {
            if (side == GetOppositeSide(previousExit))
                continue;
            const std::optional<Intersection> hit = Intersect(m_position, m_direction, GetSide(t, side));
            if (!hit)
                continue;
            if (const f32 miss = std::max({-hit->onLine, hit->onLine - 1, 0.0f}); miss < minMiss) {
                minMiss = miss;
                nearestSide = side;
                distanceToNearest = hit->onRay;
            }
            if (hit->onLine < -lineTolerance || hit->onLine > 1 + lineTolerance || hit->onRay < distance - rayTolerance)
                continue;
            if (hit->onRay > distance + rayTolerance) {
                distance = hit->onRay;
                hitSides.clear();
            }
            hitSides.push_back(side);
        }
        if (hitSides.empty()) {
            hitSides = {nearestSide};
            distance = distanceToNearest;
        }
        return hitSides.size() == 1 ? hitSides[0] : ChooseSideAtCorner(t, hitSides, previousExit);
    }

    // Moves to the side through which the walk leaves the trapezoid, or as far as the distance allows.
    Side MoveToExit(Side previousExit) {
        const Trapezoid& t = m_paths.Get(m_trapezoid);
        f32 distance;
        const Side exit = FindExit(t, previousExit, distance);

        // Don't leave the trapezoid.
        const Line line = GetSide(t, exit);
        const bool isHorizontal = exit == TOP || exit == BOTTOM;
        const Vec2 hit = m_position + m_direction * distance;
        Vec2 target = hit;
        if (isHorizontal)
            target = {std::clamp(hit.x, std::min(line.from.x, line.to.x), std::max(line.from.x, line.to.x)),
                      line.from.y};
        else if (hit.y > t.top)
            target = exit == RIGHT ? line.from : line.to;
        else if (hit.y < t.bottom)
            target = exit == RIGHT ? line.to : line.from;
        const bool isClamped = target.x != hit.x || (!isHorizontal && target.y != hit.y);
        const f32 length = isClamped ? Vec2Length(target - m_position) : std::max(distance, 0.0f);
        m_position = m_remaining >= length ? target : m_position + m_direction * m_remaining;
        m_remaining = std::max(m_remaining - length, 0.0f);
        return exit;
    }

    // Returns the side whose direction away from the corner is most similar to the walk's.
    Side ChooseSideAtCorner(const Trapezoid& t, const std::vector<Side>& sides, Side previousExit) const {
        constexpr f32 tolerance = 0.01f;
        const bool isTop = std::fabs(t.top - m_position.y) < std::fabs(t.bottom - m_position.y);
        const f32 left = isTop ? t.topLeft : t.bottomLeft, right = isTop ? t.topRight : t.bottomRight;
        const Vec2 corner = {std::fabs(left - m_position.x) < std::fabs(right - m_position.x) ? left : right,
                             isTop ? t.top : t.bottom};
        Side best = sides[0];
        f32  maxDot = -INFINITY;
        for (const Side side : sides) {
            const bool hasNoLength = t.top == t.bottom && (side == LEFT || side == RIGHT);
            if (side == GetOppositeSide(previousExit) || hasNoLength)
                continue;
            const Line line = GetSide(t, side);
            const bool beginsAtCorner =
                std::fabs(line.from.x - corner.x) <= tolerance && std::fabs(line.from.y - corner.y) <= tolerance;
            const Vec2 away = Vec2Normalize(line.to - line.from) * (beginsAtCorner ? 1.0f : -1.0f);
            if (const f32 dot = Vec2Dot(away, m_direction); dot > maxDot) {
                maxDot = dot;
                best = side;
            }
        }
        return best;
    }

    // Enters the neighbour behind this side. If there is a wall instead, stores the wall and returns false.
    bool EnterNeighbour(Side exit) {
        if (exit == LEFT || exit == RIGHT)
            return EnterPortalNeighbour(exit);
        const HorizontalSide side(m_paths, m_trapezoid, exit);
        const auto stopAtPart = [&](f32 left, f32 right) {
            return StopAtWall(PartOfSide(m_trapezoid, exit, left, right));
        };
        if (side.count == 0)
            return StopAtWall(WholeSide(m_trapezoid, exit));
        const f32 x = m_position.x;
        const HorizontalSide::Neighbour &first = side.neighbours[0], &last = side.neighbours[side.count - 1];
        if (x < first.left)
            return stopAtPart(side.left, first.left);
        if (x > last.right)
            return stopAtPart(last.right, side.right);
        const bool isBetweenBoth = side.count == 2 && x == first.right && x == last.left;
        if (isBetweenBoth)
            m_trapezoid = m_direction.x > 0 ? last.id : first.id;
        else if (x <= first.right)
            m_trapezoid = first.id;
        else if (x >= last.left)
            m_trapezoid = last.id;
        else
            return stopAtPart(first.right, last.left);
        return true;
    }

    bool EnterPortalNeighbour(Side exit) {
        constexpr f32 tolerance = 0.01f;
        const Trapezoid& t = m_paths.Get(m_trapezoid);
        const u16 portal = exit == LEFT ? t.leftPortal : t.rightPortal;
        for (const TrapezoidId& neighbour : m_paths.GetPortalNeighbours(m_trapezoid, portal)) {
            const Line line = GetSide(m_paths.Get(neighbour), GetOppositeSide(exit));
            const Vec2 along = line.to - line.from;
            const f32 fraction = Vec2Dot(m_position - line.from, along) / Vec2LengthSq(along);
            if (fraction >= -tolerance && fraction <= 1 + tolerance) {
                m_trapezoid = neighbour;
                AddCorner();
                return true;
            }
        }
        return StopAtWall(WholeSide(m_trapezoid, exit));
    }

    bool StopAtWall(const Wall& wall) {
        m_wall = wall;
        m_wall.isBackwards = Vec2Dot(GetDirection(wall), m_direction) <= 0;
        return false;
    }

    // Follows the wall, and those after it, until the walk can continue straight ahead. In a dead end, the remaining
    // distance becomes 0.
    void SlideAlongWalls() {
        for (u32 step = 0; step < MAX_STEPS; ++step) {
            // Move to the end of the wall.
            Vec2 target = m_wall.isBackwards ? m_wall.line.from : m_wall.line.to;
            const f32 length = Vec2Length(target - m_position);
            if (length > m_remaining)
                target = m_position + Vec2Normalize(target - m_position) * m_remaining;
            m_position = target;
            m_remaining = std::max(m_remaining - length, 0.0f);
            if (m_remaining <= 0)
                return AddCorner();

            // Find the next wall that has a length.
            std::optional<Wall> next = FindNextWall(m_wall);
            for (; next && next->line.from == next->line.to && step < MAX_STEPS; ++step)
                next = FindNextWall(*next);
            if (!next)
                break;

            // Continue along it, unless the way ahead is free, it leads back, or it is on another plane.
            const Vec2 direction = GetDirection(*next);
            const f32 forwards = Vec2Dot(direction, m_direction) * (next->isBackwards ? -1.0f : 1.0f);
            const bool isFree = Cross(direction, m_direction) < 0;
            if (!isFree && forwards >= 0 && next->trapezoid.plane == m_trapezoid.plane) {
                const bool isBend = Cross(direction, GetDirection(m_wall)) != 0;
                m_wall = *next;
                if (isBend) {
                    m_trapezoid = next->trapezoid;
                    AddCorner();
                }
                continue;
            }
            m_trapezoid = next->trapezoid;
            AddCorner();
            if (!isFree && forwards < 0)
                m_remaining = 0;
            return;
        }
        Fail();
    }

    // Returns the wall that follows at the corner where the walk is.
    std::optional<Wall> FindNextWall(const Wall& wall) const {
        constexpr u32 maxSides = 20;              // of the trapezoids that meet at the corner
        const bool isBackwards = wall.isBackwards;
        TrapezoidId id = wall.trapezoid;
        Side side = GetNextSide(m_paths.Get(id), wall.side, isBackwards);
        for (u32 step = 0; step <= maxSides; ++step) {
            std::optional<Wall> next = side == TOP || side == BOTTOM ? FindHorizontalWall(id, side, isBackwards)
                                                                     : FindSlantedWall(id, side, isBackwards);
            if (next) {
                next->isBackwards = isBackwards;
                return next;
            }
        }
        return std::nullopt;
    }

    // Returns the next side around the trapezoid. Skips the top or bottom if it has no length.
    static Side GetNextSide(const Trapezoid& t, Side side, bool isBackwards) {
        const bool hasTop = t.above[0] != NONE || t.topLeft != t.topRight;
        const bool hasBottom = t.below[0] != NONE || t.bottomLeft != t.bottomRight;
        switch (side) {
        case TOP:
            return isBackwards ? LEFT : RIGHT;
        case BOTTOM:
            return isBackwards ? RIGHT : LEFT;
        case RIGHT:
            if (isBackwards)
                return hasTop ? TOP : LEFT;
            return hasBottom ? BOTTOM : LEFT;
        default:
            if (isBackwards)
                return hasBottom ? BOTTOM : RIGHT;
            return hasTop ? TOP : RIGHT;
        }
    }

    // These return the wall at the walk's position on a side. If there is none, they return nothing, and `id` and
    // `side` receive the trapezoid and side where the search has to continue.
    std::optional<Wall> FindHorizontalWall(TrapezoidId& id, Side& side, bool isBackwards) const {
        const HorizontalSide horizontal(m_paths, id, side);
        if (horizontal.count == 0)
            return WholeSide(id, side);
        const f32 x = m_position.x;
        const bool isLeftwards = (side == TOP) == isBackwards;  // the direction of the walk along this side
        const HorizontalSide::Neighbour& first = horizontal.neighbours[0];
        const HorizontalSide::Neighbour& last = horizontal.neighbours[horizontal.count - 1];
        if (x < first.left || (x == first.left && isLeftwards && first.left > horizontal.left))
            return PartOfSide(id, side, horizontal.left, first.left);
        if (x > last.right || (x == last.right && !isLeftwards && last.right < horizontal.right))
            return PartOfSide(id, side, last.right, horizontal.right);
        TrapezoidId neighbour = first.id;
        if (horizontal.count == 2 && x >= first.right && (x > first.right || !isLeftwards)) {
            if (x < last.left || (x == last.left && isLeftwards))
                return PartOfSide(id, side, first.right, last.left);
            neighbour = last.id;
        }
        id = neighbour;
        side = isLeftwards ? RIGHT : LEFT;
        return std::nullopt;
    }

    std::optional<Wall> FindSlantedWall(TrapezoidId& id, Side& side, bool isBackwards) const {
        constexpr f32 tolerance = 0.01f;
        const Trapezoid& t = m_paths.Get(id);
        const Line line = GetSide(t, side);
        const auto isAtPosition = [&](const Vec2& p) {
            return std::fabs(p.x - m_position.x) <= tolerance && std::fabs(p.y - m_position.y) <= tolerance;
        };
        const bool isDownwards = (side == LEFT) == isBackwards; // the direction of the walk along this side
        if (!isAtPosition(line.from) && !isAtPosition(line.to)) {
            side = isDownwards ? TOP : BOTTOM;
            return std::nullopt;
        }
        TrapezoidId found;
        const u16 portal = side == LEFT ? t.leftPortal : t.rightPortal;
        for (const TrapezoidId& neighbour : m_paths.GetPortalNeighbours(id, portal)) {
            const f32 bottom = m_paths.Get(neighbour).bottom;
            if (bottom < m_position.y || (bottom == m_position.y && isDownwards)) {
                found = neighbour;
                break;
            }
            if (bottom == m_position.y)
                found = neighbour;
        }
        if (!found)
            return WholeSide(id, side);
        id = found;
        return std::nullopt;
    }

    const PathReference& m_paths;
    Vec2        m_position;
    TrapezoidId m_trapezoid;
    Vec2        m_direction;
    f32         m_remaining;
    Wall        m_wall;
    CornerList  m_result;
};

// ---- Routes ----

class RouteFinder {
public:
    RouteFinder(const PathReference& paths, const MapPoint& start, const MapPoint& target, f32 lengthLimit)
        : m_paths(paths), m_start(start), m_target(target), m_lengthLimit(lengthLimit) {}

    PathReference::Corners Run() {
        const TrapezoidId first = m_paths.Locate(m_start), last = m_paths.Locate(m_target);
        if (!first)
            return {};
        m_nodes[first] = {{}, first, 0, 0, m_start.Flat(), {}, false};
        m_open.Push(&m_nodes[first]);
        TrapezoidId alternative;                  // at the target, but on another plane
        while (Node* next = m_open.Pop()) {
            next->isDone = true;
            if (next->id == last)
                return BuildRoute(last);
            if (!alternative && m_paths.Contains(next->id, m_target.Flat()))
                alternative = next->id;
            Expand(next->id);
        }
        if (alternative)
            return BuildRoute(alternative);
        return m_paths.Walk(m_start, Vec2Normalize(m_target.Flat() - m_start.Flat()), m_lengthLimit, true);
    }

private:
    struct Node {
        CPriQNode   queue;
        TrapezoidId id;
        f32         length, estimate;             // of the route so far, and of the whole route
        Vec2        entry;
        TrapezoidId parent;
        bool        isDone;
    };
    static bool IsNearer(const Node& a, const Node& b) { return a.estimate < b.estimate; }

    // Extends the route to all neighbours of a trapezoid. The route crosses the common side where the line to the
    // target does. If the side isn't ahead, the route crosses it at the nearest point, moved a little towards the
    // target.
    void Expand(const TrapezoidId& id) {
        const Trapezoid& t = m_paths.Get(id);
        const Node node = m_nodes[id];
        const Vec2 entry = node.entry, target = m_target.Flat();

        // The neighbours on the same plane
        for (const Side side : {TOP, BOTTOM}) {
            const HorizontalSide horizontal(m_paths, id, side);
            const f32 y = side == TOP ? t.top : t.bottom;
            for (const HorizontalSide::Neighbour& neighbour : std::span(horizontal.neighbours, horizontal.count)) {
                const auto clampToSide = [&](f32 x) {
                    return std::clamp(x, neighbour.left, std::max(neighbour.left, neighbour.right));
                };
                const f32 fraction = (y - entry.y) / (target.y - entry.y);
                const bool isAhead = target.y != entry.y && fraction >= 0;
                const f32 x = isAhead ? clampToSide(entry.x + fraction * (target.x - entry.x))
                                      : 0.9f * clampToSide(entry.x) + 0.1f * clampToSide(target.x);
                AddRoute(node, neighbour.id, {x, y});
            }
        }

        // The neighbours behind portals
        for (const Side side : {LEFT, RIGHT}) {
            bool isClosed = false;
            const u16 portal = side == LEFT ? t.leftPortal : t.rightPortal;
            for (const TrapezoidId& neighbour : m_paths.GetPortalNeighbours(id, portal, &isClosed)) {
                const Line seam = GetSeam(id, neighbour, side);
                if (isClosed || seam.from.y < seam.to.y)
                    continue;
                const Vec2 along = seam.to - seam.from;
                const auto projectOnSeam = [&](const Vec2& p) {
                    if (along == Vec2{})          // the seam is a single point
                        return 0.0f;
                    return std::clamp(Vec2Dot(p - seam.from, along) / Vec2LengthSq(along), 0.0f, 1.0f);
                };
                const std::optional<Intersection> crossing = Intersect(entry, target - entry, seam);
                const f32 fraction = crossing ? std::clamp(crossing->onLine, 0.0f, 1.0f)
                                              : 0.9f * projectOnSeam(entry) + 0.1f * projectOnSeam(target);
                AddRoute(node, neighbour, seam.from + along * fraction);
            }
        }
    }

    // Returns the part of a side that two trapezoids have in common, from its upper to its lower end.
    Line GetSeam(const TrapezoidId& id, const TrapezoidId& neighbour, Side side) const {
        const Line own = GetSide(m_paths.Get(id), side);
        const Line other = GetSide(m_paths.Get(neighbour), GetOppositeSide(side));
        const Line ownDown = side == RIGHT ? own : Line{own.to, own.from};
        const Line otherDown = side == RIGHT ? Line{other.to, other.from} : other;
        return {ownDown.from.y >= otherDown.from.y ? otherDown.from : ownDown.from,
                ownDown.to.y > otherDown.to.y ? ownDown.to : otherDown.to};
    }

    // Stores a route to a trapezoid, unless there is a better one.
    void AddRoute(const Node& parent, const TrapezoidId& id, const Vec2& entry) {
        const Trapezoid& t = m_paths.Get(id);
        const Vec2 target = m_target.Flat();
        const Vec2 top = {std::clamp(target.x, t.topLeft, t.topRight), t.top};
        const Vec2 bottom = {std::clamp(target.x, t.bottomLeft, t.bottomRight), t.bottom};
        const f32 distance = std::min(Vec2Length(target - top), Vec2Length(target - bottom)) -
                             (target.y >= t.bottom && target.y <= t.top ? 0.01f : 0);
        const f32 length = parent.length + Vec2Length(entry - parent.entry), estimate = length + distance;
        if (length >= m_lengthLimit)
            return;
        const auto existing = m_nodes.find(id);
        if (existing != m_nodes.end() && (existing->second.isDone || estimate > existing->second.estimate))
            return;
        Node& node = m_nodes[id];
        node.queue.Leave();
        node = {{}, id, length, estimate, entry, parent.id, false};
        m_open.Push(&node);
    }

    // ---- Finding the corners with a funnel ----

    struct Gate { Vec2 left, right; };            // the common part of two trapezoids, as seen from the first one
    struct Crossing { Line seam; u32 plane; };
    struct FunnelEnd {                            // the end of the left or right side of the funnel
        Vec2   position;
        u32    plane;
        size_t crossingCount;                     // the length of `m_crossings` at this point
        size_t step;                              // the index of the trapezoid behind it
    };

    // Returns a positive value if b is to the left of a, and 0 if they are nearly parallel or one of them is 0.
    static f32 Turn(const Vec2& a, const Vec2& b) {
        if (a == Vec2{} || b == Vec2{})
            return 0;
        const f32 cross = Cross(a, b);
        const bool isFlat = std::fabs(cross) < 1 && std::fabs(Cross(Vec2Normalize(a), Vec2Normalize(b))) < 0.01f;
        return std::fabs(cross) < 0.01f || isFlat ? 0 : cross;
    }

    // Returns the corners of the route that the search has found to this trapezoid.
    PathReference::Corners BuildRoute(const TrapezoidId& last) {
        std::vector<TrapezoidId> trapezoids = {last};
        while (m_nodes[trapezoids.back()].parent)
            trapezoids.push_back(m_nodes[trapezoids.back()].parent);
        std::ranges::reverse(trapezoids);

        u32  plane = m_start.plane;
        FunnelEnd left = {m_start.Flat(), plane, 0, 0}, right = left;
        Vec2 apex = left.position, toLeft{}, toRight{};         // from the apex to both ends; 0 until they are set
        const auto turnAt = [&](const FunnelEnd& corner) {
            m_crossings.resize(corner.crossingCount);
            AddCorner(apex, corner.position, corner.plane);
            apex = corner.position;
            plane = corner.plane;
            toLeft = toRight = {};
        };
        for (size_t step = 0, count = 0; count < 3000; ++count) {
            // In the last trapezoid, the path is finished if the target is inside the funnel. Otherwise, it turns once
            // more.
            if (step + 1 == trapezoids.size()) {
                const Vec2 toTarget = m_target.Flat() - apex;
                const bool isRightOfLeft = Turn(toTarget, toLeft) >= 0, isLeftOfRight = !(Turn(toTarget, toRight) > 0);
                if (isRightOfLeft && isLeftOfRight) {
                    AddCorner(apex, m_target.Flat(), last.plane);
                    break;
                }
                const FunnelEnd corner = isRightOfLeft ? right : left;
                left = right = corner;
                step = corner.step;
                turnAt(corner);
                continue;
            }

            // Narrow the funnel to the next gate.
            const Gate gate = PassGate(trapezoids[step], trapezoids[step + 1], plane);
            const Vec2 toGateLeft = gate.left - apex, toGateRight = gate.right - apex;
            const bool movesLeft = Turn(toGateLeft, toLeft) >= 0, movesRight = !(Turn(toGateRight, toRight) > 0);
            const FunnelEnd newLeft = movesLeft ? FunnelEnd{gate.left, plane, m_crossings.size(), step + 1} : left;
            const FunnelEnd newRight = movesRight ? FunnelEnd{gate.right, plane, m_crossings.size(), step + 1} : right;
            const Vec2 toNewLeft = movesLeft ? toGateLeft : toLeft, toNewRight = movesRight ? toGateRight : toRight;
            if (toLeft == Vec2{} || Turn(toNewLeft, toNewRight) <= 0) {
                left = newLeft;
                right = newRight;
                toLeft = toNewLeft;
                toRight = toNewRight;
                ++step;
                continue;
            }

            // The two sides of the funnel have crossed. The path turns at one of its ends.
            FunnelEnd corner;
            if (movesLeft && !movesRight) {
                corner = left = right;
                step = corner.step;
            } else if (movesRight && !movesLeft) {
                corner = right = left;
                step = corner.step;
            } else {
                corner = Vec2LengthSq(newRight.position - apex) <= Vec2LengthSq(newLeft.position - apex) ? right : left;
            }
            turnAt(corner);
        }
        return m_result.corners;
    }

    // Returns the gate between two neighbours. If it is a seam, this also adds it to `m_crossings` and changes `plane`.
    Gate PassGate(const TrapezoidId& fromId, const TrapezoidId& toId, u32& plane) {
        const Trapezoid& from = m_paths.Get(fromId);
        const Trapezoid& to = m_paths.Get(toId);
        if (fromId.plane == toId.plane && std::ranges::count(from.above, toId.index))
            return {{std::max(from.topLeft, to.bottomLeft), from.top},
                    {std::min(from.topRight, to.bottomRight), from.top}};
        if (fromId.plane == toId.plane && std::ranges::count(from.below, toId.index))
            return {{std::min(from.bottomRight, to.topRight), from.bottom},
                    {std::max(from.bottomLeft, to.topLeft), from.bottom}};
        const bool isRight = std::ranges::count(m_paths.GetPortalNeighbours(fromId, from.rightPortal), toId);
        const Line seam = GetSeam(fromId, toId, isRight ? RIGHT : LEFT);
        plane = toId.plane;
        m_crossings.push_back({seam, plane});
        return isRight ? Gate{seam.from, seam.to} : Gate{seam.to, seam.from};
    }

    // Adds a corner, and before it a point for each seam between the apex and the corner.
    void AddCorner(const Vec2& apex, const Vec2& corner, u32 plane) {
        const Vec2 direction = corner - apex;
        for (const Crossing& crossing : m_crossings) {
            const Vec2 along = crossing.seam.to - crossing.seam.from;
            const bool isParallel = std::fabs(Cross(Vec2Normalize(along), Vec2Normalize(direction))) < 0.0001f;
            f32 fraction = 0;
            if (along != Vec2{})
                fraction = isParallel
                               ? std::clamp(Vec2Dot(apex - crossing.seam.from, along) / Vec2LengthSq(along), 0.0f, 1.0f)
                               : Intersect(apex, direction, crossing.seam)->onLine;
            if (fraction < -0.01f)
                fraction = 0;
            else if (fraction > 1.01f)
                fraction = 1;
            m_result.Add(crossing.seam.from + along * fraction, crossing.plane);
        }
        m_crossings.clear();
        m_result.Add(corner, plane);
    }

    const PathReference& m_paths;
    const MapPoint m_start, m_target;
    const f32 m_lengthLimit;
    std::map<TrapezoidId, Node> m_nodes;
    TPriQ<Node, &Node::queue, IsNearer> m_open;
    std::vector<Crossing> m_crossings;            // the seams since the apex
    CornerList m_result;
};

} // namespace

PathReference::PathReference(std::span<const u8> bloated) {
    MsReader reader(bloated);
    reader.Skip(3 * sizeof(u32));
    u32 seedBytes = 0;
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_SEEDS, &seedBytes);
    reader.Skip(seedBytes);
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_MAPS);
    planes.resize(reader.Get<u32>());
    for (PathFileMap& plane : planes)
        plane.Read(reader);
}

bool PathReference::Contains(const TrapezoidId& id, const Vec2& p) const {
    const Trapezoid& t = Get(id);
    const auto isInside = [&](Side side) {
        const Line line = GetSide(t, side);
        return Cross(line.to - line.from, p - line.from) <= 0;
    };
    return t.bottom < p.y && p.y < t.top && isInside(LEFT) && isInside(RIGHT);
}

PathReference::TrapezoidId PathReference::Locate(const MapPoint& p) const {
    for (u32 i = 0; i < planes[p.plane].trapezoids.size(); ++i)
        if (Contains({p.plane, i}, p.Flat()))
            return {p.plane, i};
    return {};
}

std::vector<PathReference::TrapezoidId> PathReference::GetPortalNeighbours(const TrapezoidId& id, u16 portalIndex,
                                                                           bool* isClosed) const {
    if (portalIndex == PathFileMap::NO_PORTAL)
        return {};
    const PathFileMap::Portal portal = planes[id.plane].portals[portalIndex];
    if (isClosed)
        *isClosed = portal.flags & PathFileMap::Portal::CLOSED;
    const PathFileMap& otherPlane = planes[portal.otherPlane];
    std::vector<TrapezoidId> neighbours;
    for (u32 i = 0; i < otherPlane.portals.size(); ++i) {
        const PathFileMap::Portal partner = otherPlane.portals[i];
        const bool isSamePortal = portal.otherPlane == id.plane && i == portalIndex;
        if (partner.number != portal.number || partner.otherPlane != id.plane || isSamePortal)
            continue;
        for (u32 k = 0; k < partner.count; ++k)
            neighbours.push_back({portal.otherPlane, otherPlane.portalLists[partner.first + k]});
        break;
    }
    return neighbours;
}

PathReference::Corners PathReference::Walk(const MapPoint& start, const Vec2& direction, f32 distance,
                                           bool isStraight) const {
    Vec2 adjusted = direction;                    // never parallel to an axis
    if (std::fabs(direction.y) < 0.001f)
        adjusted = {direction.x < 0 ? -0.999999f : 0.999999f, 0.001f};
    else if (std::fabs(direction.x) < 0.001f)
        adjusted = {0.001f, direction.y < 0 ? -0.999999f : 0.999999f};
    return Walker(*this, start, adjusted, distance).Run(isStraight);
}

PathReference::Corners PathReference::FindRoute(const MapPoint& start, const MapPoint& target, f32 lengthLimit) const {
    return RouteFinder(*this, start, target, lengthLimit).Run();
}
