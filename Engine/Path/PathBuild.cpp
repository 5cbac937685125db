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
enum Side : u32 { LEFT, RIGHT };
enum End : u32 { ABOVE, BELOW };

// Seidel's incremental decomposition. Each segment cuts the trapezoids that it crosses. In the query structure, the
// leaf of such a trapezoid becomes a node that distinguishes between its parts.
class PathBuild {
public:
    PathBuild(u32 plane, PathPlaneOutline outline, PathSeams& seams)
        : m_plane(plane), m_outline(std::move(outline)), m_seams(seams) {}

    // Returns the finished plane, or nothing if the outline is invalid.
    std::optional<PathFileMap> Run() {
        AddLeaf({HIGHEST, LOWEST, {NONE, NONE}});
        for (u32 i = 0; i < m_outline.segments.size(); ++i)
            InsertSegment(i);
        SplitAtSeamEnds();
        LinkNeighbours();
        if (!KeepReachable())
            return std::nullopt;
        RemoveDegenerates();
        WriteTrapezoids();
        KeepParentNodes();
        WriteNodes();
        for (const Point& seed : m_outline.seeds)
            m_file.seeds.push_back(seed.ToUnits());
        return WritePortals() ? std::optional(std::move(m_file)) : std::nullopt;
    }

private:
    struct Area {
        Point top, bottom;                        // the vertices on its horizontal sides
        u32   sides[2];                           // segments, by Side; NONE: it is infinite
    };
    // A node of the query structure. Each leaf is a trapezoid.
    struct Node : Area {
        QueryNode::Kind kind = QueryNode::LEAF;
        Point point{};
        u32   segment = NONE;
        u32   children[2] = {NONE, NONE};         // by End for a point, by Side for a segment
        u32   neighbours[2][2] = {{NONE, NONE}, {NONE, NONE}};  // by End, then from left to right
        bool  isKept = false;
        u32   number = NONE;                      // in the file
    };

    const PathSegment& Segment(u32 index) const { return m_outline.segments[index]; }

    // Returns the ends of the seam at this side, or null if the plane behind it hasn't been built yet.
    const std::pair<Point, Point>* FindSeam(const Area& area, u32 side) const {
        const u16 portal = area.sides[side] == NONE ? PathFileMap::NO_PORTAL : Segment(area.sides[side]).portal;
        if (portal == PathFileMap::NO_PORTAL)
            return nullptr;
        const auto seam = m_seams.find({m_outline.portals[portal].otherPlane, m_outline.portals[portal].number});
        return seam == m_seams.end() ? nullptr : &seam->second;
    }
    // Returns the portal at this side. Outside the ends of its seam, there is none.
    u16 GetPortal(const Area& area, u32 side) const {
        if (const auto* seam = FindSeam(area, side)) {
            const auto& [upperEnd, lowerEnd] = *seam;
            const s32 top = std::min(area.top.y, upperEnd.y), bottom = std::max(area.bottom.y, lowerEnd.y);
            const bool isHorizontal = area.top.y == area.bottom.y || upperEnd.y == lowerEnd.y;
            if (top < bottom || (top == bottom && !isHorizontal))
                return PathFileMap::NO_PORTAL;
        }
        return Segment(area.sides[side]).portal;
    }

    // ---- Building the trapezoids ----

    u32 AddLeaf(const Area& area) {
        m_nodes.push_back({area});
        return u32(m_nodes.size() - 1);
    }

    // Returns the leaf just below a point. `isRight` decides on which side of a segment to continue.
    template <typename IsRight>
    u32 FindLeaf(const Point& point, IsRight isRight) const {
        u32 index = 0;
        while (m_nodes[index].kind != QueryNode::LEAF) {
            const Node& node = m_nodes[index];
            if (node.kind == QueryNode::POINT)
                index = node.children[point <= node.point ? BELOW : ABOVE];
            else
                index = node.children[isRight(Segment(node.segment)) ? RIGHT : LEFT];
        }
        return index;
    }

    // Returns the leaf that a segment crosses just below a point. Segments never cross each other. To find out on which
    // side of another segment this one is, test the upper end of the one that starts lower. If both start at the same
    // point, test a lower end.
    u32 FindLeafOnSegment(const PathSegment& segment, const Point& point) const {
        return FindLeaf(point, [&](const PathSegment& other) {
            if (segment.upper == other.upper)
                return other.SideOf(segment.lower) > 0;
            return segment.upper < other.upper ? other.SideOf(segment.upper) > 0 : segment.SideOf(other.upper) < 0;
        });
    }

    // Divides a leaf by a horizontal line through a point. Returns the part above or below it.
    u32 SplitLeaf(u32 leaf, const Point& point, End returnedPart) {
        Area upper = m_nodes[leaf], lower = upper;
        upper.bottom = lower.top = point;
        const u32 children[] = {AddLeaf(upper), AddLeaf(lower)};
        Node& node = m_nodes[leaf];
        node.kind = QueryNode::POINT;
        node.point = point;
        std::ranges::copy(children, node.children);
        return children[returnedPart];
    }

    // Follows a segment from its upper to its lower end, and divides each trapezoid on the way into a left and a right
    // part.
    void InsertSegment(u32 index) {
        const PathSegment& segment = Segment(index);
        // The trapezoids to the left and right of the segment that still grow downwards
        u32 growing[2] = {NONE, NONE};
        for (Point vertex = segment.upper; vertex != segment.lower;) {
            u32 leaf = FindLeafOnSegment(segment, vertex);
            if (m_nodes[leaf].top != vertex)
                leaf = SplitLeaf(leaf, vertex, BELOW);
            if (m_nodes[leaf].bottom < segment.lower)
                leaf = SplitLeaf(leaf, segment.lower, ABOVE);
            const Area whole = m_nodes[leaf];
            for (u32 side : {LEFT, RIGHT}) {
                // The horizontal line through the vertex now ends at the segment. On the vertex's side, a new part
                // begins. On the other side, the part above continues down to here.
                const bool isVertexOnThisSide = (segment.SideOf(vertex) > 0) == (side == RIGHT);
                if (growing[side] == NONE || isVertexOnThisSide) {
                    Area part = whole;
                    part.sides[1 - side] = index;
                    growing[side] = AddLeaf(part);
                }
                m_nodes[growing[side]].bottom = whole.bottom;
            }
            Node& node = m_nodes[leaf];
            node.kind = QueryNode::SEGMENT;
            node.segment = index;
            std::ranges::copy(growing, node.children);
            vertex = whole.bottom;
        }
    }

    // Splits the trapezoids at the ends of seams, so that each of them has either a portal or a wall on its side. The
    // loop also reaches the new leaves, which are added to the end of `m_nodes`.
    void SplitAtSeamEnds() {
        for (u32 i = 0; i < m_nodes.size(); ++i)
            for (u32 side : {LEFT, RIGHT}) {
                const auto* seam = m_nodes[i].kind == QueryNode::LEAF ? FindSeam(m_nodes[i], side) : nullptr;
                if (!seam)
                    continue;
                const auto& [upperEnd, lowerEnd] = *seam;
                if (m_nodes[i].top.y > upperEnd.y && m_nodes[i].bottom.y < upperEnd.y)
                    SplitLeaf(i, upperEnd, ABOVE);
                else if (m_nodes[i].top.y > lowerEnd.y && m_nodes[i].bottom.y < lowerEnd.y)
                    SplitLeaf(i, lowerEnd, ABOVE);
            }
    }

    // Two trapezoids are neighbours if the lower one begins at the vertex where the upper one ends, and if both have
    // the same segment on their left or on their right.
    void LinkNeighbours() {
        // The same neighbour is found twice if it shares both segments.
        const auto addNeighbour = [](u32 (&list)[2], u32 leaf) {
            const bool isFirst = list[0] == NONE || list[0] == leaf;
            list[isFirst ? 0 : 1] = leaf;
        };
        for (u32 side : {LEFT, RIGHT}) {
            std::map<std::pair<Point, u32>, u32> leavesByBottom;        // by bottom vertex and segment on this side
            for (u32 i = 0; i < m_nodes.size(); ++i)
                if (m_nodes[i].kind == QueryNode::LEAF)
                    leavesByBottom[{m_nodes[i].bottom, m_nodes[i].sides[side]}] = i;
            for (u32 i = 0; i < m_nodes.size(); ++i) {
                Node& lower = m_nodes[i];
                if (lower.kind != QueryNode::LEAF)
                    continue;
                const auto upper = leavesByBottom.find({lower.top, lower.sides[side]});
                if (upper != leavesByBottom.end()) {
                    addNeighbour(lower.neighbours[ABOVE], upper->second);
                    addNeighbour(m_nodes[upper->second].neighbours[BELOW], i);
                }
            }
        }
    }

    // ---- Removing trapezoids ----

    // Keeps only the trapezoids that can be reached from a seed. Returns false if one of them is infinite.
    bool KeepReachable() {
        std::vector<u32> open;
        for (const Point& seed : m_outline.seeds)
            open.push_back(FindLeaf(seed, [&](const PathSegment& segment) { return segment.SideOf(seed) > 0; }));
        while (!open.empty()) {
            const u32 leaf = open.back();
            open.pop_back();
            if (leaf == NONE || m_nodes[leaf].isKept)
                continue;
            m_nodes[leaf].isKept = true;
            if (m_nodes[leaf].sides[LEFT] == NONE || m_nodes[leaf].sides[RIGHT] == NONE) {
                LogPrintf(LOG_ERROR, "Failure: Infinite trapezoid bounds");
                return false;
            }
            for (const auto& neighbours : m_nodes[leaf].neighbours)
                open.insert(open.end(), neighbours, neighbours + 2);
        }
        return true;
    }

    // Returns true if removing a trapezoid without height would open a horizontal wall. That is the case if it is
    // narrower than the line along which its two neighbours would then touch.
    bool IsBarrier(const Node& node) const {
        if (node.neighbours[ABOVE][0] == NONE || node.neighbours[BELOW][0] == NONE)
            return false;
        const Node& above = m_nodes[node.neighbours[ABOVE][0]];
        const Node& below = m_nodes[node.neighbours[BELOW][0]];
        const auto getNeighboursX = [&](u32 side) {
            return std::array{GetSideX(above, side, above.bottom), GetSideX(below, side, below.top)};
        };
        const auto getNodeX = [&](u32 side) {
            return std::array{GetSideX(node, side, node.top), GetSideX(node, side, node.bottom)};
        };
        return std::ranges::max(getNeighboursX(LEFT)) < std::ranges::max(getNodeX(LEFT)) ||
               std::ranges::min(getNeighboursX(RIGHT)) > std::ranges::min(getNodeX(RIGHT));
    }

    // Returns true for a trapezoid without height that isn't needed. Trapezoids that connect three or more others or
    // are at a portal have to stay.
    bool IsRedundant(const Node& node) const {
        if (!node.isKept || node.top.y != node.bottom.y)
            return false;
        const bool isJunction = node.neighbours[ABOVE][1] != NONE || node.neighbours[BELOW][1] != NONE;
        const bool isAtPortal = Segment(node.sides[LEFT]).portal != PathFileMap::NO_PORTAL ||
                                Segment(node.sides[RIGHT]).portal != PathFileMap::NO_PORTAL;
        return !isJunction && !isAtPortal && !IsBarrier(node);
    }

    // Removes the trapezoids without height that aren't needed.
    void RemoveDegenerates() {
        for (u32 i = 0; i < m_nodes.size(); ++i) {
            Node& node = m_nodes[i];
            if (!IsRedundant(node))
                continue;
            node.isKept = false;
            // Connect the neighbours above and below with each other.
            for (u32 end : {ABOVE, BELOW}) {
                if (node.neighbours[end][0] == NONE)
                    continue;
                u32 (&list)[2] = m_nodes[node.neighbours[end][0]].neighbours[1 - end];
                std::ranges::replace(list, i, node.neighbours[1 - end][0]);
                // Leave no gap and no duplicate in the list.
                if (list[0] == NONE || list[0] == list[1]) {
                    list[0] = list[1];
                    list[1] = NONE;
                }
            }
        }
    }

    // ---- Writing the file ----

    // Returns the x coordinate of a side at the height of a vertex, in units.
    f32 GetSideX(const Area& area, u32 side, const Point& vertex) const {
        const PathSegment& s = Segment(area.sides[side]);
        const f64 x = s.upper.y == s.lower.y ? vertex.x
                    : s.upper.x + f64(vertex.y - s.upper.y) * (s.lower.x - s.upper.x) / (s.lower.y - s.upper.y);
        return f32(x / Point::PER_UNIT);
    }

    // Numbers the remaining trapezoids and writes them. Rounding can put the right end of a top or bottom to the left
    // of its left end. Both ends are then written at the same position.
    void WriteTrapezoids() {
        for (u32 i = 0; i < m_nodes.size(); ++i)
            if (m_nodes[i].isKept) {
                m_nodes[i].number = u32(m_keptLeaves.size());
                m_keptLeaves.push_back(i);
            }
        const auto getNumber = [&](u32 leaf) { return leaf == NONE ? NONE : m_nodes[leaf].number; };
        for (u32 leaf : m_keptLeaves) {
            const Node& t = m_nodes[leaf];
            const f32 topLeft = GetSideX(t, LEFT, t.top), bottomLeft = GetSideX(t, LEFT, t.bottom);
            m_file.trapezoids.push_back({{getNumber(t.neighbours[ABOVE][0]), getNumber(t.neighbours[ABOVE][1])},
                                         {getNumber(t.neighbours[BELOW][0]), getNumber(t.neighbours[BELOW][1])},
                                         GetPortal(t, LEFT), GetPortal(t, RIGHT),
                                         t.top.ToUnits().y, t.bottom.ToUnits().y,
                                         topLeft, std::max(topLeft, GetSideX(t, RIGHT, t.top)),
                                         bottomLeft, std::max(bottomLeft, GetSideX(t, RIGHT, t.bottom))});
            m_file.leaves.push_back(t.number);
        }
    }

    // Keeps all nodes that lead to a remaining trapezoid. Most children come after their parents, so a few rounds from
    // the end to the beginning find them all.
    void KeepParentNodes() {
        for (bool hasChanged = true; hasChanged;) {
            hasChanged = false;
            for (size_t i = m_nodes.size(); i-- > 0;) {
                Node& node = m_nodes[i];
                if (node.isKept || node.kind == QueryNode::LEAF)
                    continue;
                node.isKept = m_nodes[node.children[0]].isKept || m_nodes[node.children[1]].isKept;
                hasChanged |= node.isKept;
            }
        }
    }

    // Writes the query structure. The nodes of each kind are numbered separately.
    void WriteNodes() {
        u32 counts[2] = {};
        for (Node& node : m_nodes)
            if (node.isKept && node.kind != QueryNode::LEAF)
                node.number = counts[node.kind]++;

        std::map<Point, u32> vertices;
        const auto getVertex = [&](const Point& p) {            // adds it if necessary
            const auto [vertex, isNew] = vertices.try_emplace(p, u32(vertices.size()));
            if (isNew)
                m_file.vertices.push_back(p.ToUnits());
            return vertex->second;
        };
        const auto getChild = [&](const Node& parent, u32 which) {
            const Node& node = m_nodes[parent.children[which]];
            return node.isKept ? u32(node.kind) << PathFileMap::KIND_SHIFT | node.number : NONE;
        };
        for (const Node& node : m_nodes) {
            if (!node.isKept)
                continue;
            if (node.kind == QueryNode::POINT)
                m_file.pointNodes.push_back({getVertex(node.point), getChild(node, ABOVE), getChild(node, BELOW)});
            else if (node.kind == QueryNode::SEGMENT)
                m_file.segmentNodes.push_back({getVertex(Segment(node.segment).upper),
                                               getVertex(Segment(node.segment).lower),
                                               {getChild(node, LEFT), getChild(node, RIGHT)}});
        }
        if (m_nodes[0].isKept)
            m_file.rootKind = u8(m_nodes[0].kind);
    }

    // Writes one side of a portal. `trapezoids` are those on that side, and have the portal on their `side`. An
    // obstacle in the seam leaves a gap between the trapezoids. Only those above the first gap belong to the portal;
    // below it, the seam is a wall. Returns false if the portal has too many trapezoids for the file.
    bool AddPortal(const PathPortalRecord& record, u8 flags, u32 side, std::vector<u32>& trapezoids) {
        const auto getNode = [&](u32 number) -> const Node& { return m_nodes[m_keptLeaves[number]]; };
        // From top to bottom, up to the first gap
        std::ranges::sort(trapezoids, std::greater(), [&](u32 number) { return getNode(number).top; });
        const auto gap = std::ranges::adjacent_find(
            trapezoids, [&](u32 above, u32 below) { return getNode(above).bottom.y > getNode(below).top.y; });
        if (gap != trapezoids.end())
            trapezoids.erase(gap + 1, trapezoids.end());

        // The plane on the other side needs the ends of the seam when it is built.
        if (record.otherPlane != m_plane && !trapezoids.empty()) {
            const auto getSeamEnd = [&](const Node& node, const Point& vertex) {
                return Point::From({GetSideX(node, side, vertex), vertex.ToUnits().y});
            };
            const Node &first = getNode(trapezoids.front()), &last = getNode(trapezoids.back());
            m_seams.insert({{m_plane, record.number}, {getSeamEnd(first, first.top), getSeamEnd(last, last.bottom)}});
        }

        m_file.portals.push_back(
            {u16(trapezoids.size()), u16(m_file.portalLists.size()), record.otherPlane, record.number, flags});
        m_file.portalLists.insert(m_file.portalLists.end(), trapezoids.begin(), trapezoids.end());
        return trapezoids.size() <= PathFileMap::MAX_PORTAL_TRAPEZOIDS && m_file.portalLists.size() <= 0xFFFF &&
               m_file.portals.size() < PathFileMap::NO_PORTAL;
    }

    // Writes all portals. A portal between two parts of this plane has trapezoids on both sides, and is written as two
    // portals. If routes pass only from one side, the portal of the other side is closed.
    bool WritePortals() {
        const std::vector<PathPortalRecord>& records = m_outline.portals;
        // For each portal, the trapezoids to the left and to the right of it
        std::vector<std::vector<u32>> onLeft(records.size()), onRight(records.size());
        for (u32 number = 0; number < m_keptLeaves.size(); ++number) {
            const Node& trapezoid = m_nodes[m_keptLeaves[number]];
            if (const u16 portal = GetPortal(trapezoid, RIGHT); portal != PathFileMap::NO_PORTAL)
                onLeft[portal].push_back(number);
            if (const u16 portal = GetPortal(trapezoid, LEFT); portal != PathFileMap::NO_PORTAL)
                onRight[portal].push_back(number);
        }
        const auto hasBothSides = [&](size_t i) { return !onLeft[i].empty() && !onRight[i].empty(); };
        // `from` is the side of the portal from which routes come.
        const auto getFlags = [&](size_t i, PathPortalRecord::Sides from) {
            const u8 otherSide =
                from == PathPortalRecord::FROM_LEFT ? PathPortalRecord::FROM_RIGHT : PathPortalRecord::FROM_LEFT;
            const bool isClosed = hasBothSides(i) && records[i].sides == otherSide;
            return isClosed ? PathFileMap::Portal::CLOSED : records[i].sides;
        };
        for (size_t i = 0; i < records.size(); ++i) {
            if (hasBothSides(i) && records[i].otherPlane != m_plane) {
                const PathFileMap::Trapezoid& t = m_file.trapezoids[onRight[i][0]];
                LogPrintf(LOG_ERROR, "Failure: Dual-sided portal singleton at (%f, %f)", f64(t.topLeft), f64(t.top));
                return false;
            }
            const bool isOnlyOnRight = onLeft[i].empty();
            if (!AddPortal(records[i], getFlags(i, PathPortalRecord::FROM_LEFT), isOnlyOnRight ? LEFT : RIGHT,
                           isOnlyOnRight ? onRight[i] : onLeft[i]))
                return false;
        }
        // Write the second portals, after all others.
        for (size_t i = 0; i < records.size(); ++i) {
            if (!hasBothSides(i))
                continue;
            for (u32 number : onRight[i])
                m_file.trapezoids[number].leftPortal = u16(m_file.portals.size());
            if (!AddPortal(records[i], getFlags(i, PathPortalRecord::FROM_RIGHT), LEFT, onRight[i]))
                return false;
        }
        return true;
    }

    const u32 m_plane;
    const PathPlaneOutline m_outline;
    PathSeams& m_seams;
    std::vector<Node> m_nodes;
    std::vector<u32>  m_keptLeaves;               // by the trapezoid's number in the file
    PathFileMap m_file;
};

} // namespace

std::optional<PathFileMap> IPath::PathBuildMap(u32 plane, PathPlaneOutline outline, PathSeams& seams) {
    return PathSplitSegments(outline.segments) ? PathBuild(plane, std::move(outline), seams).Run() : std::nullopt;
}
