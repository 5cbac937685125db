#include "Tests/Engine/Path/PathReference.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

using namespace IPath;

namespace {

using Place = PathReference::Place;
using Trapezoid = PathReference::Trapezoid;

// Clockwise, each from its first end to its second one
enum Side : u32 { TOP, RIGHT, BOTTOM, LEFT, NO_SIDE };
Side OppositeOf(u32 side) { return side == NO_SIDE ? NO_SIDE : Side((side + 2) % 4); }

struct Line { Vec2 from, to; };

Line SideOf(const Trapezoid& t, u32 side) {
    const Vec2 corners[] = {
        {t.topLeft, t.top}, {t.topRight, t.top}, {t.bottomRight, t.bottom}, {t.bottomLeft, t.bottom}};
    return {corners[side], corners[(side + 1) % 4]};
}

// Where two lines meet: t along the first, s along the second. Nothing when they are parallel.
struct Meeting { f32 t, s; };
std::optional<Meeting> Meet(const Vec2& at, const Vec2& way, const Line& line) {
    const Vec2 along = line.to - line.from, off = line.from - at;
    const f32 cross = Cross(way, along);
    return cross == 0 ? std::nullopt : std::optional(Meeting{Cross(off, along) / cross, Cross(off, way) / cross});
}

// The neighbours over or under a level side, and the stretches that it shares with them
struct Level {
    Level(const PathReference& paths, const Place& place, Side side) {
        const Trapezoid& t = paths.At(place);
        const bool isTop = side == TOP;
        left = isTop ? t.topLeft : t.bottomLeft;
        right = isTop ? t.topRight : t.bottomRight;
        for (u32 index : isTop ? t.above : t.below) {
            if (index == NONE)
                continue;
            const Trapezoid& other = paths.planes[place.plane].trapezoids[index];
            next[count] = {place.plane, index};
            low[count] = std::max(left, isTop ? other.bottomLeft : other.topLeft);
            high[count++] = std::min(right, isTop ? other.bottomRight : other.topRight);
        }
    }
    f32   left, right, low[2], high[2];
    Place next[2];
    u32   count = 0;
};

struct Output {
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
        : m_paths(paths), m_at(start.Flat()), m_place(paths.Locate(start)), m_direction(direction), m_left(distance) {}

    PathReference::Corners Run(bool isStraight) {
        if (!m_place)
            return {};
        Place before;
        for (u32 round = 0; round < MOST_STEPS; ++round) {
            RunStraight();
            if (isStraight || m_left <= 0 || m_place == before)
                return m_out.corners;
            Slide();
            if (m_left <= 0)
                return m_out.corners;
            before = m_place;
        }
        return {};
    }

private:
    static constexpr u32 MOST_STEPS = 500;        // a walk that takes more fails
    struct Piece {                                // of a wall
        bool  isBackwards = false;                // one walks against its orientation
        Line  line;
        Side  side = NO_SIDE;
        Place place;
    };
    Vec2 Along(const Piece& piece) const { return Vec2Normalize(piece.line.to - piece.line.from); }
    void Write() { m_out.Add(m_at, m_place.plane); }

    Piece WholeSide(const Place& place, Side side) const {
        return {false, SideOf(m_paths.At(place), side), side, place};
    }
    Piece Stretch(const Place& place, Side side, f32 low, f32 high) const {
        const f32 y = SideOf(m_paths.At(place), side).from.y;
        return {false, side == TOP ? Line{{low, y}, {high, y}} : Line{{high, y}, {low, y}}, side, place};
    }

    void RunStraight() {
        Side exit = NO_SIDE;
        for (u32 step = 0; step < MOST_STEPS; ++step) {
            exit = Leave(exit);
            if (m_left <= 0 || !Cross(exit))
                return Write();
        }
        Fail();
    }
    void Fail() {
        m_out.corners.clear();
        m_left = 0;
    }

    // Moves to the side through which the way leads out, or as far as the distance reaches.
    Side Leave(Side before) {
        constexpr f32 loose = 0.001f, tied = 0.01f;
        const Trapezoid& t = m_paths.At(m_place);
        const Side sides[] = {m_direction.y > 0 ? TOP : BOTTOM, LEFT, RIGHT};
        f32 best = -INFINITY, leastMiss = INFINITY, missed = 0;
        std::vector<Side> ties;
        Side nearest = NO_SIDE;
        for (const Side side : sides) {
            const auto meeting = side == OppositeOf(before) ? std::nullopt : Meet(m_at, m_direction, SideOf(t, side));
            if (!meeting)
                continue;
            if (const f32 miss = std::max({-meeting->s, meeting->s - 1, 0.0f}); miss < leastMiss) {
                leastMiss = miss;
                nearest = side;
                missed = meeting->t;
            }
            if (meeting->s < -loose || meeting->s > 1 + loose || meeting->t < best - tied)
                continue;
            if (meeting->t > best + tied) {
                best = meeting->t;
                ties.clear();
            }
            ties.push_back(side);
        }
        if (ties.empty()) {
            ties = {nearest};
            best = missed;
        }
        const Side exit = ties.size() == 1 ? ties[0] : AtCorner(t, ties, before);

        const Line line = SideOf(t, exit);
        const Vec2 there = m_at + m_direction * best;
        Vec2 target = there;
        if (exit == TOP || exit == BOTTOM)
            target = {std::clamp(there.x, std::min(line.from.x, line.to.x), std::max(line.from.x, line.to.x)),
                      line.from.y};
        else if (there.y > t.top)
            target = exit == RIGHT ? line.from : line.to;
        else if (there.y < t.bottom)
            target = exit == RIGHT ? line.to : line.from;
        const bool isClamped = target.x != there.x || (exit != TOP && exit != BOTTOM && target.y != there.y);
        const f32 way = isClamped ? Vec2Length(target - m_at) : std::max(best, 0.0f);
        m_at = m_left >= way ? target : m_at + m_direction * m_left;
        m_left = std::max(m_left - way, 0.0f);
        return exit;
    }

    // Of the sides that meet at the corner, the one that runs the most along the way
    Side AtCorner(const Trapezoid& t, const std::vector<Side>& ties, Side before) const {
        constexpr f32 same = 0.01f;
        const bool isTop = std::fabs(t.top - m_at.y) < std::fabs(t.bottom - m_at.y);
        const f32 left = isTop ? t.topLeft : t.bottomLeft, right = isTop ? t.topRight : t.bottomRight;
        const Vec2 corner = {std::fabs(left - m_at.x) < std::fabs(right - m_at.x) ? left : right,
                             isTop ? t.top : t.bottom};
        Side best = ties[0];
        f32  most = -INFINITY;
        for (const Side side : ties) {
            if (side == OppositeOf(before) || (t.top == t.bottom && (side == LEFT || side == RIGHT)))
                continue;
            const Line line = SideOf(t, side);
            const bool isAtCorner =
                std::fabs(line.from.x - corner.x) <= same && std::fabs(line.from.y - corner.y) <= same;
            const Vec2 along = Vec2Normalize(line.to - line.from) * (isAtCorner ? 1.0f : -1.0f);
            if (const f32 dot = Vec2Dot(along, m_direction); dot > most) {
                most = dot;
                best = side;
            }
        }
        return best;
    }

    // False at a wall, which it keeps.
    bool Cross(Side exit) {
        if (exit == LEFT || exit == RIGHT)
            return CrossSlanted(exit);
        const Level level(m_paths, m_place, exit);
        const auto blocks = [&](f32 low, f32 high) { return Block(Stretch(m_place, exit, low, high)); };
        const f32 x = m_at.x;
        if (level.count == 0)
            return Block(WholeSide(m_place, exit));
        if (x < level.low[0])
            return blocks(level.left, level.low[0]);
        if (x > level.high[level.count - 1])
            return blocks(level.high[level.count - 1], level.right);
        if (level.count == 2 && x == level.high[0] && x == level.low[1])
            m_place = level.next[m_direction.x > 0];
        else if (x <= level.high[0])
            m_place = level.next[0];
        else if (x >= level.low[1])
            m_place = level.next[1];
        else
            return blocks(level.high[0], level.low[1]);
        return true;
    }

    bool CrossSlanted(Side exit) {
        constexpr f32 loose = 0.01f;
        const Trapezoid& t = m_paths.At(m_place);
        for (const Place& next : m_paths.Beyond(m_place, exit == LEFT ? t.leftPortal : t.rightPortal)) {
            const Line line = SideOf(m_paths.At(next), OppositeOf(exit));
            const Vec2 along = line.to - line.from;
            const f32 s = Vec2Dot(m_at - line.from, along) / Vec2LengthSq(along);
            if (s >= -loose && s <= 1 + loose) {
                m_place = next;
                Write();
                return true;
            }
        }
        return Block(WholeSide(m_place, exit));
    }

    bool Block(const Piece& wall) {
        m_wall = wall;
        m_wall.isBackwards = Vec2Dot(Along(wall), m_direction) <= 0;
        return false;
    }

    void Slide() {
        for (u32 step = 0; step < MOST_STEPS; ++step) {
            Vec2 target = m_wall.isBackwards ? m_wall.line.from : m_wall.line.to;
            const f32 way = Vec2Length(target - m_at);
            if (way > m_left)
                target = m_at + Vec2Normalize(target - m_at) * m_left;
            m_at = target;
            m_left = std::max(m_left - way, 0.0f);
            if (m_left <= 0)
                return Write();
            std::optional<Piece> next = FindNext(m_wall);
            for (; next && next->line.from == next->line.to && step < MOST_STEPS; ++step)
                next = FindNext(*next);
            if (!next)
                break;
            const Vec2 along = Along(*next);
            const f32 forwards = Vec2Dot(along, m_direction) * (next->isBackwards ? -1.0f : 1.0f);
            const bool isFree = IPath::Cross(along, m_direction) < 0;
            if (!isFree && forwards >= 0 && next->place.plane == m_place.plane) {
                const bool isBend = IPath::Cross(along, Along(m_wall)) != 0;
                m_wall = *next;
                if (isBend) {
                    m_place = next->place;
                    Write();
                }
                continue;
            }
            m_place = next->place;
            Write();
            if (!isFree && forwards < 0)
                m_left = 0;
            return;
        }
        Fail();
    }

    // The piece of wall that follows at the corner where one stands
    std::optional<Piece> FindNext(const Piece& from) const {
        const bool isBack = from.isBackwards;
        Place place = from.place;
        const Trapezoid& t = m_paths.At(place);
        const bool hasTop = t.above[0] != NONE || t.topLeft != t.topRight;
        const bool hasBottom = t.below[0] != NONE || t.bottomLeft != t.bottomRight;
        Side side = from.side == TOP    ? isBack ? LEFT : RIGHT
                  : from.side == RIGHT  ? isBack ? hasTop ? TOP : LEFT : hasBottom ? BOTTOM : LEFT
                  : from.side == BOTTOM ? isBack ? RIGHT : LEFT
                                        : isBack ? hasBottom ? BOTTOM : RIGHT : hasTop ? TOP : RIGHT;
        for (u32 step = 0; step <= 20; ++step)
            if (std::optional<Piece> piece =
                    side == TOP || side == BOTTOM ? FindLevel(place, side, isBack) : FindSlanted(place, side, isBack)) {
                piece->isBackwards = isBack;
                return piece;
            }
        return std::nullopt;
    }

    std::optional<Piece> FindLevel(Place& place, Side& side, bool isBack) const {
        const Level level(m_paths, place, side);
        const f32 x = m_at.x;
        const bool isLeftwards = (side == TOP) == isBack;       // the way along this side
        if (level.count == 0)
            return WholeSide(place, side);
        const f32 first = level.low[0], last = level.high[level.count - 1];
        if (x < first || (x == first && isLeftwards && first > level.left))
            return Stretch(place, side, level.left, first);
        if (x > last || (x == last && !isLeftwards && last < level.right))
            return Stretch(place, side, last, level.right);
        u32 entered = 0;
        if (level.count == 2 && x >= level.high[0] && (x > level.high[0] || !isLeftwards)) {
            if (x < level.low[1] || (x == level.low[1] && isLeftwards))
                return Stretch(place, side, level.high[0], level.low[1]);
            entered = 1;
        }
        place = level.next[entered];
        side = isLeftwards ? RIGHT : LEFT;
        return std::nullopt;
    }

    std::optional<Piece> FindSlanted(Place& place, Side& side, bool isBack) const {
        constexpr f32 same = 0.01f;
        const Trapezoid& t = m_paths.At(place);
        const Line line = SideOf(t, side);
        const auto isAt = [&](const Vec2& p) {
            return std::fabs(p.x - m_at.x) <= same && std::fabs(p.y - m_at.y) <= same;
        };
        if (!isAt(line.from) && !isAt(line.to)) {
            side = (side == LEFT) == isBack ? TOP : BOTTOM;
            return std::nullopt;
        }
        const bool isDownwards = (side == LEFT) == isBack;
        Place found;
        for (const Place& next : m_paths.Beyond(place, side == LEFT ? t.leftPortal : t.rightPortal)) {
            const f32 bottom = m_paths.At(next).bottom;
            if (bottom < m_at.y || (bottom == m_at.y && isDownwards)) {
                found = next;
                break;
            }
            if (bottom == m_at.y)
                found = next;
        }
        if (!found)
            return WholeSide(place, side);
        place = found;
        return std::nullopt;
    }

    const PathReference& m_paths;
    Vec2   m_at;
    Place  m_place;
    Vec2   m_direction;
    f32    m_left;
    Piece  m_wall;
    Output m_out;
};

// ---- Routes ----

struct Gate { Vec2 left, right; };                // of a side that one passes, as one sees it on the way

class Finder {
public:
    Finder(const PathReference& paths, const MapPoint& start, const MapPoint& goal, f32 lengthLimit)
        : m_paths(paths), m_start(start), m_goal(goal), m_limit(lengthLimit) {}

    PathReference::Corners Run() {
        const Place first = m_paths.Locate(m_start), last = m_paths.Locate(m_goal);
        if (!first)
            return {};
        m_nodes[first] = {{}, first, 0, 0, m_start.Flat(), {}, false};
        m_open.Push(&m_nodes[first]);
        Place under;                              // the goal, on another plane
        while (Node* next = m_open.Pop()) {
            next->isClosed = true;
            if (next->place == last)
                return Pull(last);
            if (!under && m_paths.Holds(next->place, m_goal.Flat()))
                under = next->place;
            Expand(next->place);
        }
        if (under)
            return Pull(under);
        return m_paths.Walk(m_start, Vec2Normalize(m_goal.Flat() - m_start.Flat()), m_limit, true);
    }

private:
    struct Node { CPriQNode queue; Place place; f32 length, total; Vec2 at; Place parent; bool isClosed; };
    static bool IsNearer(const Node& a, const Node& b) { return a.total < b.total; }

    void Expand(const Place& place) {
        const Trapezoid& t = m_paths.At(place);
        const Node from = m_nodes[place];
        const Vec2 goal = m_goal.Flat();
        for (const Side side : {TOP, BOTTOM}) {
            const Level level(m_paths, place, side);
            const f32 y = side == TOP ? t.top : t.bottom;
            for (u32 i = 0; i < level.count; ++i) {
                const auto within = [&](f32 x) {
                    return std::clamp(x, level.low[i], std::max(level.low[i], level.high[i]));
                };
                const f32 ahead = (y - from.at.y) / (goal.y - from.at.y);
                const f32 x = goal.y != from.at.y && ahead >= 0 ? within(from.at.x + ahead * (goal.x - from.at.x))
                                                               : 0.9f * within(from.at.x) + 0.1f * within(goal.x);
                Relax(place, from, level.next[i], {x, y});
            }
        }
        for (const Side side : {LEFT, RIGHT}) {
            bool isClosed = false;
            for (const Place& next : m_paths.Beyond(place, side == LEFT ? t.leftPortal : t.rightPortal, &isClosed)) {
                const Line seam = Seam(place, next, side);
                if (isClosed || seam.from.y < seam.to.y)
                    continue;
                const Vec2 along = seam.to - seam.from;
                const auto foot = [&](const Vec2& p) {    // of a seam that is a mere point it is that
                    return along == Vec2{}
                               ? 0
                               : std::clamp(Vec2Dot(p - seam.from, along) / Vec2LengthSq(along), 0.0f, 1.0f);
                };
                const auto meeting = Meet(from.at, goal - from.at, seam);
                const f32 s = meeting ? std::clamp(meeting->s, 0.0f, 1.0f) : 0.9f * foot(from.at) + 0.1f * foot(goal);
                Relax(place, from, next, seam.from + along * s);
            }
        }
    }

    // What two trapezoids on both sides of a portal share, from its upper to its lower end
    Line Seam(const Place& from, const Place& to, Side side) const {
        const Line a = SideOf(m_paths.At(from), side), b = SideOf(m_paths.At(to), OppositeOf(side));
        const Line mine = side == RIGHT ? a : Line{a.to, a.from}, theirs = side == RIGHT ? Line{b.to, b.from} : b;
        return {mine.from.y >= theirs.from.y ? theirs.from : mine.from, mine.to.y > theirs.to.y ? mine.to : theirs.to};
    }

    void Relax(const Place& parent, const Node& from, const Place& place, const Vec2& at) {
        const Trapezoid& t = m_paths.At(place);
        const Vec2 goal = m_goal.Flat();
        const Vec2 top = {std::clamp(goal.x, t.topLeft, t.topRight), t.top};
        const Vec2 bottom = {std::clamp(goal.x, t.bottomLeft, t.bottomRight), t.bottom};
        const f32 toGo = std::min(Vec2Length(goal - top), Vec2Length(goal - bottom)) -
                         (goal.y >= t.bottom && goal.y <= t.top ? 0.01f : 0);
        const f32 length = from.length + Vec2Length(at - from.at), total = length + toGo;
        const auto known = m_nodes.find(place);
        if (length >= m_limit || (known != m_nodes.end() && (known->second.isClosed || total > known->second.total)))
            return;
        Node& node = m_nodes[place];
        node.queue.Leave();
        node = {{}, place, length, total, at, parent, false};
        m_open.Push(&node);
    }

    // ---- The string through the sides ----

    struct End { Vec2 at; u32 plane; size_t crossings; size_t step; };
    struct Crossing { Line seam; u32 plane; };

    static f32 Turn(const Vec2& u, const Vec2& v) {
        if (u == Vec2{} || v == Vec2{})
            return 0;
        const f32 c = IPath::Cross(u, v);
        const bool isFlat = std::fabs(c) < 1 && std::fabs(IPath::Cross(Vec2Normalize(u), Vec2Normalize(v))) < 0.01f;
        return std::fabs(c) < 0.01f || isFlat ? 0 : c;
    }

    PathReference::Corners Pull(const Place& last) {
        std::vector<Place> chain = {last};
        while (m_nodes[chain.back()].parent)
            chain.push_back(m_nodes[chain.back()].parent);
        std::ranges::reverse(chain);

        u32  plane = m_start.plane;
        End  left = {m_start.Flat(), plane, 0, 0}, right = left;
        Vec2 apex = left.at, leftLeg{}, rightLeg{};
        const auto turnAt = [&](const End& p) {
            m_crossings.resize(p.crossings);
            WriteUpTo(apex, p.at, p.plane);
            apex = p.at;
            plane = p.plane;
            leftLeg = rightLeg = {};
        };
        for (size_t step = 0, count = 0; count < 3000; ++count) {
            if (step + 1 == chain.size()) {
                const Vec2 way = m_goal.Flat() - apex;
                const bool isRightOfLeft = Turn(way, leftLeg) >= 0, isLeftOfRight = !(Turn(way, rightLeg) > 0);
                if (isRightOfLeft && isLeftOfRight) {
                    WriteUpTo(apex, m_goal.Flat(), last.plane);
                    break;
                }
                const End p = isRightOfLeft ? right : left;
                left = right = p;
                step = p.step;
                turnAt(p);
                continue;
            }
            const Gate gate = Pass(chain[step], chain[step + 1], plane);
            const Vec2 toLeft = gate.left - apex, toRight = gate.right - apex;
            const bool movesLeft = Turn(toLeft, leftLeg) >= 0, movesRight = !(Turn(toRight, rightLeg) > 0);
            const End newLeft = movesLeft ? End{gate.left, plane, m_crossings.size(), step + 1} : left;
            const End newRight = movesRight ? End{gate.right, plane, m_crossings.size(), step + 1} : right;
            const Vec2 newLeftLeg = movesLeft ? toLeft : leftLeg, newRightLeg = movesRight ? toRight : rightLeg;
            if (leftLeg == Vec2{} || Turn(newLeftLeg, newRightLeg) <= 0) {
                left = newLeft;
                right = newRight;
                leftLeg = newLeftLeg;
                rightLeg = newRightLeg;
                ++step;
                continue;
            }
            End p;
            if (movesLeft && !movesRight) {
                p = left = right;
                step = p.step;
            } else if (movesRight && !movesLeft) {
                p = right = left;
                step = p.step;
            } else {
                p = Vec2LengthSq(newRight.at - apex) <= Vec2LengthSq(newLeft.at - apex) ? right : left;
            }
            turnAt(p);
        }
        return m_out.corners;
    }

    Gate Pass(const Place& from, const Place& to, u32& plane) {
        const Trapezoid& a = m_paths.At(from);
        const Trapezoid& b = m_paths.At(to);
        if (from.plane == to.plane && std::ranges::count(a.above, to.index))
            return {{std::max(a.topLeft, b.bottomLeft), a.top}, {std::min(a.topRight, b.bottomRight), a.top}};
        if (from.plane == to.plane && std::ranges::count(a.below, to.index))
            return {{std::min(a.bottomRight, b.topRight), a.bottom}, {std::max(a.bottomLeft, b.topLeft), a.bottom}};
        const bool isRight = std::ranges::count(m_paths.Beyond(from, a.rightPortal), to);
        const Line seam = Seam(from, to, isRight ? RIGHT : LEFT);
        plane = to.plane;
        m_crossings.push_back({seam, plane});
        return isRight ? Gate{seam.from, seam.to} : Gate{seam.to, seam.from};
    }

    void WriteUpTo(const Vec2& apex, const Vec2& p, u32 plane) {
        for (const Crossing& crossing : m_crossings) {
            const Vec2 along = crossing.seam.to - crossing.seam.from, way = p - apex;
            const bool runsAlong = std::fabs(Cross(Vec2Normalize(along), Vec2Normalize(way))) < 0.0001f;
            const f32 s = along == Vec2{} ? 0
                          : runsAlong
                              ? std::clamp(Vec2Dot(apex - crossing.seam.from, along) / Vec2LengthSq(along), 0.0f, 1.0f)
                              : Meet(apex, way, crossing.seam)->s;
            m_out.Add(crossing.seam.from + along * (s < -0.01f ? 0 : s > 1.01f ? 1 : s), crossing.plane);
        }
        m_crossings.clear();
        m_out.Add(p, plane);
    }

    const PathReference& m_paths;
    const MapPoint m_start, m_goal;
    const f32 m_limit;
    std::map<Place, Node> m_nodes;
    TPriQ<Node, &Node::queue, IsNearer> m_open;
    std::vector<Crossing> m_crossings;
    Output m_out;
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

bool PathReference::Holds(const Place& place, const Vec2& p) const {
    const Trapezoid& t = At(place);
    const auto side = [&](const Line& line) { return Cross(line.to - line.from, p - line.from); };
    return t.bottom < p.y && p.y < t.top && side(SideOf(t, LEFT)) <= 0 && side(SideOf(t, RIGHT)) <= 0;
}

PathReference::Place PathReference::Locate(const MapPoint& p) const {
    for (u32 i = 0; i < planes[p.plane].trapezoids.size(); ++i)
        if (Holds({p.plane, i}, p.Flat()))
            return {p.plane, i};
    return {};
}

std::vector<PathReference::Place> PathReference::Beyond(const Place& from, u16 portal, bool* isClosed) const {
    if (portal == PathFileMap::NO_PORTAL)
        return {};
    const PathFileMap::Portal own = planes[from.plane].portals[portal];
    if (isClosed)
        *isClosed = own.flags & PathFileMap::Portal::CLOSED;
    const PathFileMap& other = planes[own.otherPlane];
    std::vector<Place> beyond;
    for (u32 i = 0; i < other.portals.size(); ++i) {
        const PathFileMap::Portal partner = other.portals[i];
        if (partner.number != own.number || partner.otherPlane != from.plane ||
            (own.otherPlane == from.plane && i == portal))
            continue;
        for (u32 k = 0; k < partner.count; ++k)
            beyond.push_back({own.otherPlane, other.portalLists[partner.first + k]});
        break;
    }
    return beyond;
}

PathReference::Corners PathReference::Walk(const MapPoint& start, const Vec2& way, f32 distance,
                                           bool isStraight) const {
    Vec2 direction = way;                         // never along an axis
    if (std::fabs(way.y) < 0.001f)
        direction = {way.x < 0 ? -0.999999f : 0.999999f, 0.001f};
    else if (std::fabs(way.x) < 0.001f)
        direction = {0.001f, way.y < 0 ? -0.999999f : 0.999999f};
    return Walker(*this, start, direction, distance).Run(isStraight);
}

PathReference::Corners PathReference::Route(const MapPoint& start, const MapPoint& goal, f32 lengthLimit) const {
    return Finder(*this, start, goal, lengthLimit).Run();
}
