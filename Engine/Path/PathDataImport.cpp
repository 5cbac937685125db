#include "Engine/Path/PathFile.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>
#include <map>

using namespace IPath;

namespace {

constexpr f32 MAX_COORDINATE = 4'000'000;
constexpr f32 MIN_EDGE_LENGTH = 0.01f;

bool IsCoordinate(f32 value) { return std::fabs(value) <= MAX_COORDINATE; }

struct Side { Vec2 from, to; };                   // clockwise around its trapezoid
Side GetTop(const Trapezoid& t) { return {{t.topLeft, t.top}, {t.topRight, t.top}}; }
Side GetRight(const Trapezoid& t) { return {{t.topRight, t.top}, {t.bottomRight, t.bottom}}; }
Side GetBottom(const Trapezoid& t) { return {{t.bottomRight, t.bottom}, {t.bottomLeft, t.bottom}}; }
Side GetLeft(const Trapezoid& t) { return {{t.bottomLeft, t.bottom}, {t.topLeft, t.top}}; }

class Importer {
public:
    explicit Importer(PathContext& context) : m_context(context) {}

    // Reads all planes, and then connects their trapezoids.
    bool ReadMaps(MsReader& reader) {
        MsChunkExpectTag(MAP_BLOATED, reader, TAG_MAPS);
        const u32 count = reader.Get<u32>();
        for (u32 plane = 0; plane < count; ++plane) {
            Source& source = m_sources.emplace_back();
            source.firstTrapezoid = u32(m_context.trapezoids.size());
            if (!source.Read(reader) || !AddTrapezoids(plane) || !AddNodes(source) || !AddPortals(plane, count))
                return false;
        }
        // Far more than any real map has. Without this limit, a corrupt file could use up all memory.
        const size_t maxEdges = 64 * m_context.trapezoids.size();
        for (u32 i = 0; i < m_context.trapezoids.size() && m_context.edges.size() <= maxEdges; ++i)
            AddEdges(i);
        return count > 0 && m_context.edges.size() <= maxEdges;
    }

    // Reads the prop of each plane. If several planes in a row have the same prop, they are its instances 0, 1, 2 ...
    // Plane 0 is the ground, which keeps the default: no prop.
    bool ReadProps(MsReader& reader) {
        MsChunkExpectTag(MAP_BLOATED, reader, TAG_PROPS);
        const std::vector<u16> props = reader.GetMany<u16>(reader.Get<u16>());
        if (props.size() > m_context.maps.size())
            return false;
        for (size_t plane = 1; plane < props.size(); ++plane) {
            const PathProp& previous = m_context.maps[plane - 1].prop;
            m_context.maps[plane].prop = {props[plane], previous.prop == props[plane] ? previous.instance + 1 : 0};
        }
        return true;
    }

private:
    struct PortalName { u32 plane = NONE, index = 0; };
    struct Source : PathFileMap {
        u32 firstTrapezoid = 0;                   // in the context
        std::vector<PortalName> partners;         // for each portal, the other side of its seam
    };

    // Checks the trapezoids of a plane and adds them to the context.
    bool AddTrapezoids(u32 plane) {
        const Source& source = m_sources[plane];
        const auto isNeighbour = [&](u32 index) { return index == NONE || index < source.trapezoids.size(); };
        const auto isPortal = [&](u16 index) {
            return index == PathFileMap::NO_PORTAL || index < source.portals.size();
        };
        for (const PathFileMap::Trapezoid& t : source.trapezoids) {
            const f32 coordinates[] = {t.top, t.bottom, t.topLeft, t.topRight, t.bottomLeft, t.bottomRight};
            const bool isShapeValid = std::ranges::all_of(coordinates, IsCoordinate) && t.top >= t.bottom &&
                                      t.topLeft <= t.topRight && t.bottomLeft <= t.bottomRight;
            const bool areLinksValid = std::ranges::all_of(t.above, isNeighbour) &&
                                       std::ranges::all_of(t.below, isNeighbour) && isPortal(t.leftPortal) &&
                                       isPortal(t.rightPortal);
            if (!isShapeValid || !areLinksValid)
                return false;
            m_context.trapezoids.push_back(
                {t.top, t.bottom, t.topLeft, t.topRight, t.bottomLeft, t.bottomRight, plane});
        }
        return true;
    }

    // A child of a node, as the file refers to it.
    struct ChildReference {
        explicit ChildReference(u32 child)
            : kind(child >> PathFileMap::KIND_SHIFT), index(child - (kind << PathFileMap::KIND_SHIFT)) {}
        u32 kind, index;                          // `kind` is a QueryNode::Kind or 3, which is invalid
    };

    // Returns true if the nodes of a plane only refer to vertices, nodes and trapezoids that exist.
    static bool AreNodesValid(const Source& source) {
        // By kind. There are no nodes of the invalid kind 3.
        const size_t nodeCounts[] = {source.segmentNodes.size(), source.pointNodes.size(), source.leaves.size(), 0};
        const auto isChildValid = [&](u32 child) {
            const ChildReference reference(child);
            return child == NONE || reference.index < nodeCounts[reference.kind];
        };
        const auto isVertexValid = [&](u32 index) {
            return index < source.vertices.size() && IsCoordinate(source.vertices[index].x) &&
                   IsCoordinate(source.vertices[index].y);
        };
        for (const PathFileMap::SegmentNode& node : source.segmentNodes)
            if (!isVertexValid(node.start) || !isVertexValid(node.end) ||
                !std::ranges::all_of(node.children, isChildValid))
                return false;
        for (const PathFileMap::PointNode& node : source.pointNodes)
            if (!isVertexValid(node.vertex) || !isChildValid(node.below) || !isChildValid(node.above))
                return false;
        for (u32 trapezoid : source.leaves)
            if (trapezoid >= source.trapezoids.size())
                return false;
        if (source.rootKind > QueryNode::LEAF)
            return false;
        return source.trapezoids.empty() || nodeCounts[source.rootKind] > 0;
    }

    // Adds the search nodes for a plane's trapezoids, grouped by kind: segments, points, leaves. Returns false if the
    // nodes are invalid.
    bool AddNodes(const Source& source) {
        if (!AreNodesValid(source))
            return false;
        std::vector<QueryNode>& nodes = m_context.nodes;
        const u32 firstSegment = u32(nodes.size()), firstPoint = firstSegment + u32(source.segmentNodes.size()),
                  firstLeaf = firstPoint + u32(source.pointNodes.size());
        const u32 firstNodes[] = {firstSegment, firstPoint, firstLeaf};           // by QueryNode::Kind
        const auto getChild = [&](u32 child) {
            const ChildReference reference(child);
            return child == NONE ? NONE : firstNodes[reference.kind] + reference.index;
        };
        for (const PathFileMap::SegmentNode& node : source.segmentNodes) {
            const Vec2 start = source.vertices[node.start], end = source.vertices[node.end];
            nodes.push_back({QueryNode::SEGMENT,
                             start,
                             Vec2Normalize(end - start),
                             {getChild(node.children[0]), getChild(node.children[1])}});
        }
        for (const PathFileMap::PointNode& node : source.pointNodes)
            nodes.push_back({QueryNode::POINT,
                             source.vertices[node.vertex],
                             {},
                             {getChild(node.below), getChild(node.above)}});
        for (u32 trapezoid : source.leaves)
            nodes.push_back({QueryNode::LEAF, {}, {}, {source.firstTrapezoid + trapezoid, NONE}});
        const u32 root = source.trapezoids.empty() ? NONE : firstNodes[source.rootKind];
        m_context.maps.push_back({root, {}});
        return true;
    }

    // Checks the portals of a plane, and connects each with its partner: the other side of the same seam, which has the
    // same number on the other plane. If that plane hasn't been read yet, the portal waits in `m_unpaired` until its
    // partner finds it there.
    bool AddPortals(u32 plane, u32 planeCount) {
        Source& source = m_sources[plane];
        source.partners.resize(source.portals.size());
        for (u32 i = 0; i < source.portals.size(); ++i) {
            const PathFileMap::Portal portal = source.portals[i];
            if (portal.otherPlane >= planeCount || portal.count > PathFileMap::MAX_PORTAL_TRAPEZOIDS ||
                u32(portal.first) + portal.count > source.portalLists.size())
                return false;
            if (auto partner = m_unpaired.extract({u32(portal.otherPlane), u32(portal.number)})) {
                const u32 partnerIndex = partner.mapped();
                source.partners[i] = {portal.otherPlane, partnerIndex};
                m_sources[portal.otherPlane].partners[partnerIndex] = {plane, i};
            } else {
                m_unpaired[{plane, u32(portal.number)}] = i;
            }
        }
        return std::ranges::all_of(source.portalLists, [&](u32 index) { return index < source.trapezoids.size(); });
    }

    // Divides a side into edges: the parts that it shares with neighbours, and the walls between them. Returns its
    // exits: the shared parts, including those that are single points. `getFacingSide` returns the side of a neighbour
    // that faces this one. The indices of the neighbours are relative to `firstTrapezoid`.
    std::vector<Edge> AddSide(const Side& side, u32 firstTrapezoid, std::span<const u32> neighbours,
                              Side (*getFacingSide)(const Trapezoid&), bool isClosed = false) {
        const f32 length = Vec2Length(side.to - side.from);
        const Vec2 direction = Vec2Normalize(side.to - side.from);
        const bool isHorizontal = side.from.y == side.to.y;
        const auto getOffset = [&](const Vec2& p) { return Vec2Dot(p - side.from, direction); };
        const auto limitToSide = [&](const Vec2& p) {
            if (getOffset(p) <= 0)
                return side.from;
            if (getOffset(p) >= length)
                return side.to;
            return isHorizontal ? Vec2{p.x, side.from.y} : p;
        };

        // Find the parts that the neighbours share with this side.
        std::vector<Edge> exits;
        m_sharedEdges.clear();
        for (u32 neighbour : neighbours) {
            if (neighbour == NONE)
                continue;
            const Side facing = getFacingSide(m_context.trapezoids[firstTrapezoid + neighbour]);
            const Edge edge = {limitToSide(facing.to), limitToSide(facing.from), firstTrapezoid + neighbour, isClosed};
            if (getOffset(edge.to) - getOffset(edge.from) > (isHorizontal ? 0 : MIN_EDGE_LENGTH))
                m_sharedEdges.push_back(edge);
            // Exits can also be single points, so it is enough if the two sides touch.
            const auto [sideLow, sideHigh] = std::minmax(side.from.y, side.to.y);
            const auto [facingLow, facingHigh] = std::minmax(facing.from.y, facing.to.y);
            if (std::min(sideHigh, facingHigh) >= std::max(sideLow, facingLow))
                exits.push_back(edge);
        }

        // Add the shared edges from one end of the side to the other, with walls in the gaps between them.
        std::ranges::sort(m_sharedEdges, {}, [&](const Edge& edge) { return getOffset(edge.from); });
        Vec2 position = side.from;
        const auto addWallUpTo = [&](const Vec2& p) {
            if (getOffset(p) - getOffset(position) >= MIN_EDGE_LENGTH)
                m_context.edges.push_back({position, p});
        };
        for (const Edge& edge : m_sharedEdges) {
            addWallUpTo(edge.from);
            m_context.edges.push_back(edge);
            position = edge.to;
        }
        addWallUpTo(side.to);
        return exits;
    }

    // Adds a left or right side, and returns its exits. It only has neighbours if there is a portal.
    std::vector<Edge> AddSlantedSide(const Side& side, const Source& source, u16 portal,
                                     Side (*getFacingSide)(const Trapezoid&)) {
        if (portal == PathFileMap::NO_PORTAL || source.partners[portal].plane == NONE)
            return AddSide(side, 0, {}, getFacingSide);
        const Source& other = m_sources[source.partners[portal].plane];
        const PathFileMap::Portal partner = other.portals[source.partners[portal].index];
        return AddSide(side, other.firstTrapezoid, std::span(other.portalLists).subspan(partner.first, partner.count),
                       getFacingSide, source.portals[portal].flags & PathFileMap::Portal::CLOSED);
    }

    // Adds the edges and exits of a trapezoid.
    void AddEdges(u32 index) {
        Trapezoid& t = m_context.trapezoids[index];
        const Source& source = m_sources[t.plane];
        const PathFileMap::Trapezoid& links = source.trapezoids[index - source.firstTrapezoid];
        // Add the edges clockwise. The neighbours above the trapezoid touch its top with their bottom, and so on.
        t.firstEdge = u32(m_context.edges.size());
        const std::vector<Edge> topExits = AddSide(GetTop(t), source.firstTrapezoid, links.above, GetBottom);
        const std::vector<Edge> rightExits = AddSlantedSide(GetRight(t), source, links.rightPortal, GetLeft);
        const std::vector<Edge> bottomExits = AddSide(GetBottom(t), source.firstTrapezoid, links.below, GetTop);
        const std::vector<Edge> leftExits = AddSlantedSide(GetLeft(t), source, links.leftPortal, GetRight);
        t.edgeCount = u32(m_context.edges.size()) - t.firstEdge;

        // Add the exits in the order in which the servers try them.
        t.firstExit = u32(m_context.exits.size());
        for (const std::vector<Edge>* exits : {&topExits, &bottomExits, &leftExits, &rightExits})
            m_context.exits.insert(m_context.exits.end(), exits->begin(), exits->end());
        t.exitCount = u32(m_context.exits.size()) - t.firstExit;
    }

    PathContext& m_context;
    std::vector<Source> m_sources;                // by plane
    std::map<std::pair<u32, u32>, u32> m_unpaired;              // portals without a partner, by plane and number
    std::vector<Edge> m_sharedEdges;              // only used by AddSide
};

} // namespace

// Returns null if any part of the data is corrupt.
PathPtr PathImport(const MapGuid& guid, std::span<const u8> data, MsProgress& progress) {
    const MsProgress::Step step(progress, 1);
    PathPtr context = PathCreate(guid);
    Importer importer(*context);
    MsReader reader(data);
    u32 seedBytes = 0;
    if (reader.Get<u32>() != FILE_SIGNATURE || reader.Get<u32>() != FILE_VERSION)
        return nullptr;
    const u32 stamp = reader.Get<u32>();
    if (stamp == NONE || !MsChunkExpectTag(MAP_BLOATED, reader, TAG_SEEDS, &seedBytes))
        return nullptr;
    reader.Skip(seedBytes);
    if (!importer.ReadMaps(reader) || !importer.ReadProps(reader))
        return nullptr;
    if (!MsChunkExpectTag(MAP_BLOATED, reader, TAG_OBSTACLES) || !context->obstacles.Read(reader))
        return nullptr;
    if (!MsChunkExpectTag(MAP_BLOATED, reader, TAG_CHECKSUM))
        return nullptr;
    reader.Skip(sizeof(u32));                     // the checksum itself
    context->isInSync = reader.Get<u8>() == 0;
    return MsChunkExpectTag(MAP_BLOATED, reader, TAG_END) ? std::move(context) : nullptr;
}
