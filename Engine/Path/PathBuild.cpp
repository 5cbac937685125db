#include "Engine/Path/PathBuild.h"
#include "Base/rtl/Log.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>
#include <map>
#include <ranges>

using namespace IPath;

namespace {

constexpr Point HIGHEST = {INT32_MAX, INT32_MAX}, LOWEST = {INT32_MIN, INT32_MIN};
enum Side : u32 { LEFT, RIGHT };
enum End : u32 { ABOVE, BELOW };

constexpr Side GetOpposite(Side side) { return side == LEFT ? RIGHT : LEFT; }

// Seidel's incremental decomposition. Each segment cuts the trapezoids that it crosses. In the query structure, the
// leaf of such a trapezoid becomes a node that distinguishes between its parts.
class PathBuild {
public:
    PathBuild(u32 plane, PathPlaneOutline outline, PathSeams& seams)
        : m_plane(plane), m_outline(std::move(outline)), m_seams(seams) {}

    // Returns the finished plane, or nothing if the outline is invalid.
    std::optional<PathFileMap> Run() {
        // The plane begins as a single infinite trapezoid, which the segments divide further and further.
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

    // Returns the ends of the seam at this side, or null if there is no portal or the plane behind it isn't built yet.
    const std::pair<Point, Point>* FindSeam(const Area& area, u32 side) const {
        const u16 portal = area.sides[side] == NONE ? PathFileMap::NO_PORTAL : Segment(area.sides[side]).portal;
        if (portal == PathFileMap::NO_PORTAL)
            return nullptr;
        const auto seam = m_seams.find({m_outline.portals[portal].otherPlane, m_outline.portals[portal].number});
        return seam == m_seams.end() ? nullptr : &seam->second;
    }
    // Returns the portal at this side, or NO_PORTAL for a wall. Beyond the ends of its seam, a portal is a wall.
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

    // Returns the leaf just below a point. `isRight` decides on which side of a segment to continue. It depends on the
    // caller, because the point can be on the segment.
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

    // Divides a leaf by a horizontal line through a point. The leaf becomes a node, and both parts are new leaves.
    struct SplitParts { u32 above, below; };
    SplitParts SplitLeaf(u32 leaf, const Point& point) {
        Area upper = m_nodes[leaf], lower = upper;
        upper.bottom = lower.top = point;
        const u32 above = AddLeaf(upper), below = AddLeaf(lower);
        Node& node = m_nodes[leaf];
        node.kind = QueryNode::POINT;
        node.point = point;
        node.children[ABOVE] = above;
        node.children[BELOW] = below;
        return {above, below};
    }

    // Cuts off the parts of a leaf above `top` and below `bottom`. Returns the part between them.
    u32 LimitLeaf(u32 leaf, const Point& top, const Point& bottom) {
        if (m_nodes[leaf].top != top)
            leaf = SplitLeaf(leaf, top).below;
        if (m_nodes[leaf].bottom < bottom)
            leaf = SplitLeaf(leaf, bottom).above;
        return leaf;
    }

    // Splits the trapezoid `whole` along a segment, and returns the part on the given side. `partAbove` is the part
    // that the previous call for this side returned, or NONE at the segment's upper end.
    u32 AddPartBesideSegment(const Area& whole, u32 segment, Side side, u32 partAbove) {
        // A horizontal line through the top vertex v separates `whole` from the trapezoid above it. This line now ends
        // at the new segment. So on the side of v, a new part begins below the line (3). On the other side, nothing
        // separates the two trapezoids any more, and the part above continues downwards (2).
        //
        //     +----\-----------+
        //     |  1  \          |
        //     v------\    2    |
        //     |  3    \        |
        //     +--------\-------+
        const bool isVertexOnThisSide = (Segment(segment).SideOf(whole.top) > 0) == (side == RIGHT);
        const bool continuesPartAbove = partAbove != NONE && !isVertexOnThisSide;
        u32 part = partAbove;
        if (!continuesPartAbove) {
            Area newPart = whole;
            newPart.sides[GetOpposite(side)] = segment;
            part = AddLeaf(newPart);
        }
        m_nodes[part].bottom = whole.bottom;
        return part;
    }

    // Follows a segment from its upper to its lower end, and divides each trapezoid on the way into a left and a right
    // part.
    void InsertSegment(u32 index) {
        const PathSegment& segment = Segment(index);
        u32 leftPart = NONE, rightPart = NONE;
        for (Point vertex = segment.upper; vertex != segment.lower;) {
            // Only divide the part of the trapezoid that is at the height of the segment.
            const u32 leaf = LimitLeaf(FindLeafOnSegment(segment, vertex), vertex, segment.lower);
            const Area whole = m_nodes[leaf];
            leftPart = AddPartBesideSegment(whole, index, LEFT, leftPart);
            rightPart = AddPartBesideSegment(whole, index, RIGHT, rightPart);
            Node& node = m_nodes[leaf];
            node.kind = QueryNode::SEGMENT;
            node.segment = index;
            node.children[LEFT] = leftPart;
            node.children[RIGHT] = rightPart;
            vertex = whole.bottom;
        }
    }

    // Splits the trapezoids at the ends of seams, so that each of them has either a portal or a wall on its side. The
    // loop also reaches the new leaves, which are added to the end of `m_nodes`.
    void SplitAtSeamEnds() {
        for (u32 i = 0; i < m_nodes.size(); ++i)
            for (u32 side : {LEFT, RIGHT}) {
                if (m_nodes[i].kind != QueryNode::LEAF)         // for example, because it was split on the left
                    continue;
                const auto* seam = FindSeam(m_nodes[i], side);
                if (!seam)
                    continue;
                const auto& [upperEnd, lowerEnd] = *seam;
                const auto isInside = [&](s32 y) { return m_nodes[i].top.y > y && m_nodes[i].bottom.y < y; };
                if (isInside(upperEnd.y))
                    SplitLeaf(i, upperEnd);
                else if (isInside(lowerEnd.y))
                    SplitLeaf(i, lowerEnd);
            }
    }

    // Two trapezoids are neighbours if the lower one begins at the vertex where the upper one ends, and if both have
    // the same segment on their left or on their right.
    void LinkNeighbours() {
        const auto addNeighbour = [](u32 (&list)[2], u32 leaf) {
            if (list[0] == leaf)                  // a neighbour that shares both segments is found twice
                return;
            list[list[0] == NONE ? 0 : 1] = leaf;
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

    // Returns the horizontal line along which the bottom of one trapezoid touches the top of another one.
    struct SharedLine { f32 left, right; };
    SharedLine GetSharedLine(const Area& upper, const Area& lower) const {
        return {std::max(GetSideX(upper, LEFT, upper.bottom), GetSideX(lower, LEFT, lower.top)),
                std::min(GetSideX(upper, RIGHT, upper.bottom), GetSideX(lower, RIGHT, lower.top))};
    }

    // Returns true if removing a trapezoid without height would open a horizontal wall. That is the case if it is
    // narrower than the line along which its two neighbours would then touch.
    bool IsBarrier(const Node& node) const {
        const u32 above = node.neighbours[ABOVE][0], below = node.neighbours[BELOW][0];
        if (above == NONE || below == NONE)
            return false;
        const SharedLine opening = GetSharedLine(m_nodes[above], m_nodes[below]);
        const SharedLine passage = GetSharedLine(node, node);   // its own top and bottom are at the same height
        return opening.left < passage.left || opening.right > passage.right;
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

    // Replaces one of the neighbours at an end of a trapezoid, and leaves no gap and no duplicate in the list.
    static void ReplaceNeighbour(u32 (&list)[2], u32 neighbour, u32 replacement) {
        std::ranges::replace(list, neighbour, replacement);
        if (list[0] == NONE || list[0] == list[1]) {
            list[0] = list[1];
            list[1] = NONE;
        }
    }

    // Removes the trapezoids without height that aren't needed. They have at most one neighbour above and one below,
    // which are then connected with each other.
    void RemoveDegenerates() {
        for (u32 i = 0; i < m_nodes.size(); ++i) {
            Node& node = m_nodes[i];
            if (!IsRedundant(node))
                continue;
            node.isKept = false;
            const u32 above = node.neighbours[ABOVE][0], below = node.neighbours[BELOW][0];
            if (above != NONE)
                ReplaceNeighbour(m_nodes[above].neighbours[BELOW], i, below);
            if (below != NONE)
                ReplaceNeighbour(m_nodes[below].neighbours[ABOVE], i, above);
        }
    }

    // ---- Writing the file ----

    const Node& GetKeptLeaf(u32 number) const { return m_nodes[m_keptLeaves[number]]; }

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
            m_file.trapezoids.push_back(
                {.above = {getNumber(t.neighbours[ABOVE][0]), getNumber(t.neighbours[ABOVE][1])},
                 .below = {getNumber(t.neighbours[BELOW][0]), getNumber(t.neighbours[BELOW][1])},
                 .leftPortal = GetPortal(t, LEFT),
                 .rightPortal = GetPortal(t, RIGHT),
                 .top = t.top.ToUnits().y,
                 .bottom = t.bottom.ToUnits().y,
                 .topLeft = topLeft,
                 .topRight = std::max(topLeft, GetSideX(t, RIGHT, t.top)),
                 .bottomLeft = bottomLeft,
                 .bottomRight = std::max(bottomLeft, GetSideX(t, RIGHT, t.bottom))});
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

    // Sorts the trapezoids at a portal from top to bottom, and removes those below the first gap. An obstacle in the
    // seam leaves such a gap. Below it, the seam is a wall.
    void KeepAboveGap(std::vector<u32>& trapezoids) const {
        std::ranges::sort(trapezoids, std::greater(), [&](u32 number) { return GetKeptLeaf(number).top; });
        const auto gap = std::ranges::adjacent_find(
            trapezoids, [&](u32 above, u32 below) { return GetKeptLeaf(above).bottom.y > GetKeptLeaf(below).top.y; });
        if (gap != trapezoids.end())
            trapezoids.erase(gap + 1, trapezoids.end());
    }

    // Stores the ends of a seam, because the plane beyond it needs them when it is built. `side` is the side of the
    // trapezoids on which the seam is. The trapezoids are sorted from top to bottom.
    void RememberSeam(u16 portalNumber, Side side, const std::vector<u32>& trapezoids) {
        const auto getSeamEnd = [&](const Node& node, const Point& vertex) {
            return Point::From({GetSideX(node, side, vertex), vertex.ToUnits().y});
        };
        const Node &highest = GetKeptLeaf(trapezoids.front()), &lowest = GetKeptLeaf(trapezoids.back());
        m_seams.insert(
            {{m_plane, portalNumber}, {getSeamEnd(highest, highest.top), getSeamEnd(lowest, lowest.bottom)}});
    }

    // Writes one side of a portal. `trapezoids` has the trapezoids on that side. Returns false if the portal has too
    // many trapezoids for the file.
    bool AddPortal(const PathPortalRecord& record, u8 flags, Side sideOfPortal, std::vector<u32>& trapezoids) {
        KeepAboveGap(trapezoids);
        if (record.otherPlane != m_plane && !trapezoids.empty())
            RememberSeam(record.number, GetOpposite(sideOfPortal), trapezoids);
        m_file.portals.push_back(
            {u16(trapezoids.size()), u16(m_file.portalLists.size()), record.otherPlane, record.number, flags});
        m_file.portalLists.insert(m_file.portalLists.end(), trapezoids.begin(), trapezoids.end());
        return trapezoids.size() <= PathFileMap::MAX_PORTAL_TRAPEZOIDS && m_file.portalLists.size() <= 0xFFFF &&
               m_file.portals.size() < PathFileMap::NO_PORTAL;
    }

    // Returns the trapezoids on one side of each portal. Those to its left have the portal on their right.
    std::vector<std::vector<u32>> CollectTrapezoids(Side sideOfPortal) const {
        std::vector<std::vector<u32>> trapezoids(m_outline.portals.size());
        for (u32 number = 0; number < m_keptLeaves.size(); ++number) {
            const u16 portal = GetPortal(GetKeptLeaf(number), GetOpposite(sideOfPortal));
            if (portal != PathFileMap::NO_PORTAL)
                trapezoids[portal].push_back(number);
        }
        return trapezoids;
    }

    // Returns the flags for one side of a portal that has trapezoids on both sides. If routes pass only from the other
    // side, this one is closed.
    static u8 GetTwoSidedFlags(const PathPortalRecord& record, Side sideOfPortal) {
        const u8 fromOtherSide = sideOfPortal == LEFT ? PathPortalRecord::FROM_RIGHT : PathPortalRecord::FROM_LEFT;
        return record.sides == fromOtherSide ? PathFileMap::Portal::CLOSED : record.sides;
    }

    // A portal with trapezoids on both sides is written as two portals. This writes the second ones, and makes the
    // trapezoids on the right refer to them instead of the first ones.
    bool WriteSecondPortals(const std::vector<size_t>& twoSided, std::vector<std::vector<u32>>& onRight) {
        for (size_t i : twoSided) {
            for (u32 number : onRight[i])
                m_file.trapezoids[number].leftPortal = u16(m_file.portals.size());
            const PathPortalRecord& record = m_outline.portals[i];
            if (!AddPortal(record, GetTwoSidedFlags(record, RIGHT), RIGHT, onRight[i]))
                return false;
        }
        return true;
    }

    // Writes all portals. A portal between two parts of this plane has trapezoids on both sides, and is written as two
    // portals. The second one of each pair comes after all other portals.
    bool WritePortals() {
        const std::vector<PathPortalRecord>& records = m_outline.portals;
        std::vector<std::vector<u32>> onLeft = CollectTrapezoids(LEFT), onRight = CollectTrapezoids(RIGHT);
        std::vector<size_t> twoSided;
        for (size_t i = 0; i < records.size(); ++i) {
            const PathPortalRecord& record = records[i];
            if (onLeft[i].empty()) {              // only trapezoids to the right of the portal, or none
                if (!AddPortal(record, record.sides, RIGHT, onRight[i]))
                    return false;
            } else if (onRight[i].empty()) {      // only trapezoids to the left
                if (!AddPortal(record, record.sides, LEFT, onLeft[i]))
                    return false;
            } else if (record.otherPlane == m_plane) {          // between two parts of this plane
                twoSided.push_back(i);
                if (!AddPortal(record, GetTwoSidedFlags(record, LEFT), LEFT, onLeft[i]))
                    return false;
            } else {                              // a portal to another plane must not have trapezoids on both sides
                const PathFileMap::Trapezoid& t = m_file.trapezoids[onRight[i][0]];
                LogPrintf(LOG_ERROR, "Failure: Dual-sided portal singleton at (%f, %f)", f64(t.topLeft), f64(t.top));
                return false;
            }
        }
        return WriteSecondPortals(twoSided, onRight);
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
