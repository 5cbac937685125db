#include "Engine/Path/PathBuild.h"
#include "Base/rtl/Log.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>
#include <array>
#include <map>
#include <ranges>

using namespace IPath;

namespace {

constexpr Point HIGHEST = {INT32_MAX, INT32_MAX}, LOWEST = {INT32_MIN, INT32_MIN};
enum Hand : u32 { LEFT, RIGHT };
enum Level : u32 { ABOVE, BELOW };

// Seidel's incremental decomposition: each segment cuts the trapezoids that it crosses, and their leaves in the query
// structure become the nodes that tell the parts apart.
class PathBuild {
public:
    PathBuild(u32 plane, PathPlaneOutline outline, PathSeams& seams)
        : m_plane(plane), m_outline(std::move(outline)), m_seams(seams) {}

    std::optional<PathFileMap> Run() {
        AddLeaf({HIGHEST, LOWEST, {NONE, NONE}});
        for (u32 i = 0; i < m_outline.segments.size(); ++i)
            Insert(i);
        CutAtSeams();
        Link();
        if (!Flood())
            return std::nullopt;
        RemoveDegenerates();
        WriteTrapezoids();
        WriteNodes();
        for (const Point& seed : m_outline.seeds)
            m_out.seeds.push_back(seed.ToUnits());
        return WritePortals() ? std::optional(std::move(m_out)) : std::nullopt;
    }

private:
    struct Area {
        Point top, bottom;                        // the vertices on its level sides
        u32   sides[2];                           // segments, by Hand; NONE: it is open
    };
    // A leaf is a trapezoid.
    struct Node : Area {
        QueryNode::Kind kind = QueryNode::LEAF;
        Point point{};
        u32   segment = NONE;
        u32   children[2] = {NONE, NONE};         // by Level or Hand
        u32   neighbours[2][2] = {{NONE, NONE}, {NONE, NONE}};  // by Level, then from left to right
        bool  isKept = false;
        u32   number = NONE;                      // in the file
    };

    const PathSegment& Segment(u32 index) const { return m_outline.segments[index]; }

    // The ends of a side's seam on the plane behind it, if that was built before this one
    const std::pair<Point, Point>* SeamOf(const Area& area, u32 hand) const {
        const u16 portal = area.sides[hand] == NONE ? PathFileMap::NO_PORTAL : Segment(area.sides[hand]).portal;
        if (portal == PathFileMap::NO_PORTAL)
            return nullptr;
        const auto seam = m_seams.find({m_outline.portals[portal].otherPlane, m_outline.portals[portal].number});
        return seam == m_seams.end() ? nullptr : &seam->second;
    }
    u16 PortalOf(const Area& area, u32 hand) const {
        const auto* seam = SeamOf(area, hand);
        const auto isBeside = [&] {
            const s32 top = std::min(area.top.y, seam->first.y), bottom = std::max(area.bottom.y, seam->second.y);
            const bool isLevel = area.top.y == area.bottom.y || seam->first.y == seam->second.y;
            return top < bottom || (top == bottom && !isLevel);
        };
        return seam && isBeside() ? PathFileMap::NO_PORTAL : Segment(area.sides[hand]).portal;
    }

    // ---- The sweep ----

    u32 AddLeaf(const Area& area) {
        m_nodes.push_back({area});
        return u32(m_nodes.size() - 1);
    }

    template <typename IsRight>
    u32 Descend(const Point& level, IsRight isRight) const {    // to what lies just below the level
        u32 at = 0;
        for (const Node* node; (node = &m_nodes[at])->kind != QueryNode::LEAF;)
            at =
                node->children[node->kind == QueryNode::POINT ? level <= node->point : isRight(Segment(node->segment))];
        return at;
    }

    // The trapezoid that a segment runs through below a point
    u32 Follow(const PathSegment& s, const Point& level) const {
        return Descend(level, [&](const PathSegment& other) {
            return s.upper == other.upper ? other.Side(s.lower) > 0
                   : s.upper < other.upper ? other.Side(s.upper) > 0 : s.Side(other.upper) < 0;
        });
    }

    u32 SplitAt(u32 leaf, const Point& point, Level wanted) {
        Area upper = m_nodes[leaf], lower = upper;
        upper.bottom = lower.top = point;
        const u32 children[] = {AddLeaf(upper), AddLeaf(lower)};
        Node& node = m_nodes[leaf];
        node.kind = QueryNode::POINT;
        node.point = point;
        std::ranges::copy(children, node.children);
        return children[wanted];
    }

    void Insert(u32 index) {
        const PathSegment& s = Segment(index);
        u32 parts[2] = {NONE, NONE};
        for (Point level = s.upper; level != s.lower;) {
            u32 leaf = Follow(s, level);
            if (m_nodes[leaf].top != level)
                leaf = SplitAt(leaf, level, BELOW);
            if (m_nodes[leaf].bottom < s.lower)
                leaf = SplitAt(leaf, s.lower, ABOVE);
            const Area whole = m_nodes[leaf];
            for (u32 hand : {LEFT, RIGHT}) {
                // The line through a vertex ends at the segment now; beyond it the part above goes on.
                if (parts[hand] == NONE || (s.Side(level) > 0) == (hand == RIGHT)) {
                    Area part = whole;
                    part.sides[1 - hand] = index;
                    parts[hand] = AddLeaf(part);
                }
                m_nodes[parts[hand]].bottom = whole.bottom;
            }
            Node& node = m_nodes[leaf];
            node.kind = QueryNode::SEGMENT;
            node.segment = index;
            std::ranges::copy(parts, node.children);
            level = whole.bottom;
        }
    }

    void CutAtSeams() {
        for (u32 i = 0; i < m_nodes.size(); ++i)
            for (u32 hand : {LEFT, RIGHT}) {
                const auto* seam = m_nodes[i].kind == QueryNode::LEAF ? SeamOf(m_nodes[i], hand) : nullptr;
                if (seam && m_nodes[i].top.y > seam->first.y && m_nodes[i].bottom.y < seam->first.y)
                    SplitAt(i, seam->first, ABOVE);
                else if (seam && m_nodes[i].top.y > seam->second.y && m_nodes[i].bottom.y < seam->second.y)
                    SplitAt(i, seam->second, ABOVE);
            }
    }

    // Two trapezoids are neighbours when the line between them runs from one vertex to a segment that both have.
    void Link() {
        for (u32 hand : {LEFT, RIGHT}) {
            std::map<std::pair<Point, u32>, u32> uppers;
            for (u32 i = 0; i < m_nodes.size(); ++i)
                if (m_nodes[i].kind == QueryNode::LEAF)
                    uppers[{m_nodes[i].bottom, m_nodes[i].sides[hand]}] = i;
            const auto append = [](u32 (&list)[2], u32 leaf) { list[list[0] != NONE && list[0] != leaf] = leaf; };
            for (u32 i = 0; i < m_nodes.size(); ++i)
                if (Node& lower = m_nodes[i]; lower.kind == QueryNode::LEAF)
                    if (const auto upper = uppers.find({lower.top, lower.sides[hand]}); upper != uppers.end()) {
                        append(lower.neighbours[ABOVE], upper->second);
                        append(m_nodes[upper->second].neighbours[BELOW], i);
                    }
        }
    }

    // ---- Pruning ----

    bool Flood() {
        std::vector<u32> open;
        for (const Point& seed : m_outline.seeds)
            open.push_back(Descend(seed, [&](const PathSegment& segment) { return segment.Side(seed) > 0; }));
        while (!open.empty()) {
            const u32 at = open.back();
            open.pop_back();
            if (at == NONE || std::exchange(m_nodes[at].isKept, true))
                continue;
            if (m_nodes[at].sides[LEFT] == NONE || m_nodes[at].sides[RIGHT] == NONE) {
                LogPrintf(LOG_ERROR, "Failure: Infinite trapezoid bounds");
                return false;
            }
            for (const auto& level : m_nodes[at].neighbours)
                open.insert(open.end(), level, level + 2);
        }
        return true;
    }

    // Whether a trapezoid without height is all that keeps its neighbours from meeting across a level wall
    bool IsBarrier(const Node& node) const {
        if (node.neighbours[ABOVE][0] == NONE || node.neighbours[BELOW][0] == NONE)
            return false;
        const Node& above = m_nodes[node.neighbours[ABOVE][0]];
        const Node& below = m_nodes[node.neighbours[BELOW][0]];
        const auto direct = [&](u32 hand) {
            return std::array{SideAt(above, hand, above.bottom), SideAt(below, hand, below.top)};
        };
        const auto own = [&](u32 hand) {
            return std::array{SideAt(node, hand, node.top), SideAt(node, hand, node.bottom)};
        };
        return std::ranges::max(direct(LEFT)) < std::ranges::max(own(LEFT)) ||
               std::ranges::min(direct(RIGHT)) > std::ranges::min(own(RIGHT));
    }

    // Those without height, unless they join three or more or lie at a portal
    void RemoveDegenerates() {
        for (u32 i = 0; i < m_nodes.size(); ++i) {
            Node& node = m_nodes[i];
            if (!node.isKept || node.top.y != node.bottom.y || node.neighbours[ABOVE][1] != NONE ||
                node.neighbours[BELOW][1] != NONE ||
                Segment(node.sides[LEFT]).portal != PathFileMap::NO_PORTAL ||
                Segment(node.sides[RIGHT]).portal != PathFileMap::NO_PORTAL || IsBarrier(node))
                continue;
            node.isKept = false;
            for (u32 level : {ABOVE, BELOW}) {
                if (node.neighbours[level][0] == NONE)
                    continue;
                u32 (&back)[2] = m_nodes[node.neighbours[level][0]].neighbours[1 - level];
                std::ranges::replace(back, i, node.neighbours[1 - level][0]);
                if (back[0] == NONE || back[0] == back[1])
                    back[0] = std::exchange(back[1], NONE);
            }
        }
    }

    // ---- The file ----

    f32 SideAt(const Area& area, u32 hand, const Point& vertex) const {
        const PathSegment& s = Segment(area.sides[hand]);
        const f64 x = s.upper.y == s.lower.y ? vertex.x
                    : s.upper.x + f64(vertex.y - s.upper.y) * (s.lower.x - s.upper.x) / (s.lower.y - s.upper.y);
        return f32(x / Point::PER_UNIT);
    }

    void WriteTrapezoids() {
        for (u32 i = 0; i < m_nodes.size(); ++i)
            if (m_nodes[i].isKept) {
                m_nodes[i].number = u32(m_leaves.size());
                m_leaves.push_back(i);
            }
        const auto number = [&](u32 leaf) { return leaf == NONE ? NONE : m_nodes[leaf].number; };
        for (u32 leaf : m_leaves) {
            const Node& t = m_nodes[leaf];
            const f32 topLeft = SideAt(t, LEFT, t.top), bottomLeft = SideAt(t, LEFT, t.bottom);
            m_out.trapezoids.push_back({{number(t.neighbours[ABOVE][0]), number(t.neighbours[ABOVE][1])},
                                        {number(t.neighbours[BELOW][0]), number(t.neighbours[BELOW][1])},
                                        PortalOf(t, LEFT), PortalOf(t, RIGHT), t.top.ToUnits().y, t.bottom.ToUnits().y,
                                        topLeft, std::max(topLeft, SideAt(t, RIGHT, t.top)),
                                        bottomLeft, std::max(bottomLeft, SideAt(t, RIGHT, t.bottom))});
            m_out.leaves.push_back(t.number);
        }
    }

    void WriteNodes() {
        // Most children come after their parents, so a few rounds from the back find all that lead to a trapezoid.
        for (bool hasGrown = true; std::exchange(hasGrown, false);)
            for (size_t i = m_nodes.size(); i-- > 0;)
                if (Node& node = m_nodes[i]; !node.isKept && node.kind != QueryNode::LEAF)
                    hasGrown |= node.isKept = m_nodes[node.children[0]].isKept || m_nodes[node.children[1]].isKept;
        u32 counts[2] = {};
        for (Node& node : m_nodes)
            if (node.isKept && node.kind != QueryNode::LEAF)
                node.number = counts[node.kind]++;

        std::map<Point, u32> vertices;
        const auto vertex = [&](const Point& p) {
            const auto [at, isNew] = vertices.try_emplace(p, u32(vertices.size()));
            if (isNew)
                m_out.vertices.push_back(p.ToUnits());
            return at->second;
        };
        const auto child = [&](const Node& parent, u32 which) {
            const Node& node = m_nodes[parent.children[which]];
            return node.isKept ? u32(node.kind) << PathFileMap::KIND_SHIFT | node.number : NONE;
        };
        for (const Node& node : m_nodes) {
            if (node.isKept && node.kind == QueryNode::POINT)
                m_out.pointNodes.push_back({vertex(node.point), child(node, ABOVE), child(node, BELOW)});
            else if (node.isKept && node.kind == QueryNode::SEGMENT)
                m_out.segmentNodes.push_back({vertex(Segment(node.segment).upper), vertex(Segment(node.segment).lower),
                                              {child(node, LEFT), child(node, RIGHT)}});
        }
        if (m_nodes[0].isKept)
            m_out.rootKind = u8(m_nodes[0].kind);
    }

    // From the top down to the first gap: behind what stands in a seam it is a wall.
    bool AddPortal(const PathPortalRecord& record, u8 flags, u32 hand, std::vector<u32>& trapezoids) {
        const auto node = [&](u32 number) -> const Node& { return m_nodes[m_leaves[number]]; };
        std::ranges::sort(trapezoids, std::greater(), [&](u32 number) { return node(number).top; });
        const auto gap = std::ranges::adjacent_find(
            trapezoids, [&](u32 above, u32 below) { return node(above).bottom.y > node(below).top.y; });
        if (gap != trapezoids.end())
            trapezoids.erase(gap + 1, trapezoids.end());
        if (record.otherPlane != m_plane && !trapezoids.empty()) {
            const auto end = [&](const Node& at, const Point& level) {
                return Point::From({SideAt(at, hand, level), level.ToUnits().y});
            };
            const Node &first = node(trapezoids.front()), &last = node(trapezoids.back());
            m_seams.insert({{m_plane, record.number}, {end(first, first.top), end(last, last.bottom)}});
        }
        m_out.portals.push_back(
            {u16(trapezoids.size()), u16(m_out.portalLists.size()), record.otherPlane, record.number, flags});
        m_out.portalLists.insert(m_out.portalLists.end(), trapezoids.begin(), trapezoids.end());
        return trapezoids.size() <= PathFileMap::MOST_AT_PORTAL && m_out.portalLists.size() <= 0xFFFF &&
               m_out.portals.size() < PathFileMap::NO_PORTAL;
    }

    // A portal with this plane on both its sides becomes two.
    bool WritePortals() {
        const std::vector<PathPortalRecord>& records = m_outline.portals;
        std::vector<std::array<std::vector<u32>, 2>> sides(records.size());         // by the Hand that they have it on
        for (u32 number = 0; number < m_leaves.size(); ++number)
            for (u32 hand : {LEFT, RIGHT})
                if (const u16 portal = PortalOf(m_nodes[m_leaves[number]], hand); portal != PathFileMap::NO_PORTAL)
                    sides[portal][hand].push_back(number);
        const auto isDouble = [&](size_t i) { return !sides[i][LEFT].empty() && !sides[i][RIGHT].empty(); };
        const auto flags = [&](size_t i, u8 closing) {
            return isDouble(i) && records[i].sides == closing ? PathFileMap::Portal::CLOSED : records[i].sides;
        };
        for (size_t i = 0; i < records.size(); ++i) {
            if (isDouble(i) && records[i].otherPlane != m_plane) {
                const PathFileMap::Trapezoid& t = m_out.trapezoids[sides[i][LEFT][0]];
                LogPrintf(LOG_ERROR, "Failure: Dual-sided portal singleton at (%f, %f)", f64(t.topLeft), f64(t.top));
                return false;
            }
            const u32 hand = sides[i][RIGHT].empty() ? LEFT : RIGHT;
            if (!AddPortal(records[i], flags(i, PathPortalRecord::FROM_RIGHT), hand, sides[i][hand]))
                return false;
        }
        for (size_t i = 0; i < records.size(); ++i) {
            if (!isDouble(i))
                continue;
            for (u32 number : sides[i][LEFT])
                m_out.trapezoids[number].leftPortal = u16(m_out.portals.size());
            if (!AddPortal(records[i], flags(i, PathPortalRecord::FROM_LEFT), LEFT, sides[i][LEFT]))
                return false;
        }
        return true;
    }

    const u32 m_plane;
    const PathPlaneOutline m_outline;
    PathSeams& m_seams;
    std::vector<Node> m_nodes;
    std::vector<u32>  m_leaves;                   // those that are kept, by their number
    PathFileMap m_out;
};

} // namespace

std::optional<PathFileMap> IPath::PathBuildMap(u32 plane, PathPlaneOutline outline, PathSeams& seams) {
    return PathSplitSegments(outline.segments) ? PathBuild(plane, std::move(outline), seams).Run() : std::nullopt;
}
