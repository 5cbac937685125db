#include "Engine/Path/PathFile.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>
#include <map>

using namespace IPath;

namespace {

constexpr f32 FARTHEST = 4'000'000;
constexpr f32 SHORTEST_EDGE = 0.01f;

bool IsCoordinate(f32 value) { return std::fabs(value) <= FARTHEST; }

struct Side { Vec2 from, to; };                   // clockwise
Side TopOf(const Trapezoid& t) { return {{t.topLeft, t.top}, {t.topRight, t.top}}; }
Side RightOf(const Trapezoid& t) { return {{t.topRight, t.top}, {t.bottomRight, t.bottom}}; }
Side BottomOf(const Trapezoid& t) { return {{t.bottomRight, t.bottom}, {t.bottomLeft, t.bottom}}; }
Side LeftOf(const Trapezoid& t) { return {{t.bottomLeft, t.bottom}, {t.topLeft, t.top}}; }

class Importer {
public:
    explicit Importer(PathContext& context) : m_context(context) {}

    bool ReadMaps(MsReader& reader) {
        MsChunkExpectTag(MAP_BLOATED, reader, TAG_MAPS);
        const u32 count = reader.Get<u32>();
        for (u32 plane = 0; plane < count; ++plane) {
            Source& source = m_sources.emplace_back();
            source.firstTrapezoid = u32(m_context.trapezoids.size());
            if (!source.Read(reader) || !AddTrapezoids(plane) || !AddNodes(source) || !AddPortals(plane, count))
                return false;
        }
        // Far more than any true map has; a damaged one could ask for all memory.
        const size_t mostEdges = 64 * m_context.trapezoids.size();
        for (u32 i = 0; i < m_context.trapezoids.size() && m_context.edges.size() <= mostEdges; ++i)
            AddEdges(i);
        return count > 0 && m_context.edges.size() <= mostEdges;
    }

    bool ReadProps(MsReader& reader) {
        MsChunkExpectTag(MAP_BLOATED, reader, TAG_PROPS);
        const std::vector<u16> props = reader.GetMany<u16>(reader.Get<u16>());
        if (props.size() > m_context.maps.size())
            return false;
        for (size_t plane = 1; plane < props.size(); ++plane) {
            const PathProp& before = m_context.maps[plane - 1].prop;
            m_context.maps[plane].prop = {props[plane], before.prop == props[plane] ? before.instance + 1 : 0};
        }
        return true;
    }

private:
    struct PortalName { u32 plane = NONE, index = 0; };
    struct Source : PathFileMap {
        u32 firstTrapezoid = 0;
        std::vector<PortalName> partners;
    };

    bool AddTrapezoids(u32 plane) {
        const Source& source = m_sources[plane];
        const auto isNeighbour = [&](u32 index) { return index == NONE || index < source.trapezoids.size(); };
        const auto isPortal = [&](u16 index) {
            return index == PathFileMap::NO_PORTAL || index < source.portals.size();
        };
        for (const PathFileMap::Trapezoid& t : source.trapezoids) {
            const f32 sides[] = {t.top, t.bottom, t.topLeft, t.topRight, t.bottomLeft, t.bottomRight};
            if (!std::ranges::all_of(sides, IsCoordinate) || t.top < t.bottom || t.topLeft > t.topRight ||
                t.bottomLeft > t.bottomRight || !std::ranges::all_of(t.above, isNeighbour) ||
                !std::ranges::all_of(t.below, isNeighbour) || !isPortal(t.leftPortal) || !isPortal(t.rightPortal))
                return false;
            m_context.trapezoids.push_back(
                {t.top, t.bottom, t.topLeft, t.topRight, t.bottomLeft, t.bottomRight, plane});
        }
        return true;
    }

    bool AddNodes(const Source& source) {
        std::vector<QueryNode>& nodes = m_context.nodes;
        const size_t counts[] = {source.segmentNodes.size(), source.pointNodes.size(), source.leaves.size(), 0};
        const size_t firsts[] = {nodes.size(), nodes.size() + counts[0], nodes.size() + counts[0] + counts[1], 0};
        bool isGood = source.rootKind <= QueryNode::LEAF;
        const auto child = [&](u32 word) {
            const u32 kind = word >> PathFileMap::KIND_SHIFT, index = word - (kind << PathFileMap::KIND_SHIFT);
            isGood &= word == NONE || index < counts[kind];
            return word == NONE ? NONE : u32(firsts[kind] + index);
        };
        const auto vertex = [&](u32 index) {
            isGood &= index < source.vertices.size();
            const Vec2 p = isGood ? source.vertices[index] : Vec2{};
            isGood &= IsCoordinate(p.x) && IsCoordinate(p.y);
            return p;
        };
        for (const PathFileMap::SegmentNode& node : source.segmentNodes)
            nodes.push_back({QueryNode::SEGMENT,
                             vertex(node.start),
                             Vec2Normalize(vertex(node.end) - vertex(node.start)),
                             {child(node.children[0]), child(node.children[1])}});
        for (const PathFileMap::PointNode& node : source.pointNodes)
            nodes.push_back({QueryNode::POINT, vertex(node.vertex), {}, {child(node.below), child(node.above)}});
        for (u32 trapezoid : source.leaves) {
            isGood &= trapezoid < source.trapezoids.size();
            nodes.push_back({QueryNode::LEAF, {}, {}, {source.firstTrapezoid + trapezoid, NONE}});
        }
        const u32 root = source.trapezoids.empty() ? NONE : child(u32(source.rootKind) << PathFileMap::KIND_SHIFT);
        m_context.maps.push_back({root, {}});
        return isGood;
    }

    bool AddPortals(u32 plane, u32 planeCount) {
        Source& source = m_sources[plane];
        source.partners.resize(source.portals.size());
        for (u32 i = 0; i < source.portals.size(); ++i) {
            const PathFileMap::Portal portal = source.portals[i];
            if (portal.otherPlane >= planeCount || portal.count > PathFileMap::MOST_AT_PORTAL ||
                u32(portal.first) + portal.count > source.portalLists.size())
                return false;
            // One that waits in the other plane under the same number
            if (auto waiting = m_unpaired.extract({u32(portal.otherPlane), u32(portal.number)})) {
                source.partners[i] = {portal.otherPlane, waiting.mapped()};
                m_sources[portal.otherPlane].partners[waiting.mapped()] = {plane, i};
            } else {
                m_unpaired[{plane, u32(portal.number)}] = i;
            }
        }
        return std::ranges::all_of(source.portalLists, [&](u32 index) { return index < source.trapezoids.size(); });
    }

    // Cuts a side into the stretches that it shares with the facing sides of others, and the walls between them.
    void AddSide(const Side& side, u32 first, std::span<const u32> others, Side (*facing)(const Trapezoid&),
                 std::vector<Edge>& ways, bool isClosed = false) {
        const f32 length = Vec2Length(side.to - side.from);
        const Vec2 way = Vec2Normalize(side.to - side.from);
        const bool isLevel = side.from.y == side.to.y;
        const auto offset = [&](const Vec2& p) { return Vec2Dot(p - side.from, way); };
        const auto place = [&](const Vec2& p) {
            return offset(p) <= 0 ? side.from : offset(p) >= length ? side.to : isLevel ? Vec2{p.x, side.from.y} : p;
        };
        m_shared.clear();
        for (u32 other : others) {
            if (other == NONE)
                continue;
            const Side theirs = facing(m_context.trapezoids[first + other]);
            const Edge edge = {place(theirs.to), place(theirs.from), first + other, isClosed};
            if (offset(edge.to) - offset(edge.from) > (isLevel ? 0 : SHORTEST_EDGE))
                m_shared.push_back(edge);
            const auto [sideLow, sideHigh] = std::minmax(side.from.y, side.to.y);
            const auto [theirLow, theirHigh] = std::minmax(theirs.from.y, theirs.to.y);
            if (std::min(sideHigh, theirHigh) >= std::max(sideLow, theirLow))
                ways.push_back(edge);
        }
        std::ranges::sort(m_shared, {}, [&](const Edge& edge) { return offset(edge.from); });
        Vec2 done = side.from;
        const auto wallUpTo = [&](const Vec2& p) {
            if (offset(p) - offset(done) >= SHORTEST_EDGE)
                m_context.edges.push_back({done, p});
        };
        for (const Edge& edge : m_shared) {
            wallUpTo(edge.from);
            m_context.edges.push_back(edge);
            done = edge.to;
        }
        wallUpTo(side.to);
    }

    void AddSlantedSide(const Side& side, const Source& source, u16 portal, Side (*facing)(const Trapezoid&),
                        std::vector<Edge>& ways) {
        if (portal == PathFileMap::NO_PORTAL || source.partners[portal].plane == NONE)
            return AddSide(side, 0, {}, facing, ways);
        const Source& other = m_sources[source.partners[portal].plane];
        const PathFileMap::Portal partner = other.portals[source.partners[portal].index];
        AddSide(side, other.firstTrapezoid, std::span(other.portalLists).subspan(partner.first, partner.count), facing,
                ways, source.portals[portal].flags & PathFileMap::Portal::CLOSED);
    }

    void AddEdges(u32 index) {
        Trapezoid& t = m_context.trapezoids[index];
        const Source& source = m_sources[t.plane];
        const PathFileMap::Trapezoid& links = source.trapezoids[index - source.firstTrapezoid];
        t.firstEdge = u32(m_context.edges.size());
        t.firstWay = u32(m_context.ways.size());
        std::vector<Edge> right, left;
        AddSide(TopOf(t), source.firstTrapezoid, links.above, BottomOf, m_context.ways);
        AddSlantedSide(RightOf(t), source, links.rightPortal, LeftOf, right);
        AddSide(BottomOf(t), source.firstTrapezoid, links.below, TopOf, m_context.ways);
        AddSlantedSide(LeftOf(t), source, links.leftPortal, RightOf, left);
        for (const std::vector<Edge>* ways : {&left, &right})
            m_context.ways.insert(m_context.ways.end(), ways->begin(), ways->end());
        t.wayCount = u32(m_context.ways.size()) - t.firstWay;
        t.edgeCount = u32(m_context.edges.size()) - t.firstEdge;
    }

    PathContext& m_context;
    std::vector<Source> m_sources;
    std::map<std::pair<u32, u32>, u32> m_unpaired;              // portals by plane and number
    std::vector<Edge> m_shared;
};

} // namespace

PathPtr PathImport(const MapGuid& guid, std::span<const u8> data, MsProgress& progress) {
    const MsProgress::Step share(progress, 1);
    PathPtr context = PathCreate(guid);
    Importer importer(*context);
    MsReader reader(data);
    u32 seedBytes = 0;
    if (reader.Get<u32>() != FILE_SIGNATURE || reader.Get<u32>() != FILE_VERSION || reader.Get<u32>() == NONE ||
        !MsChunkExpectTag(MAP_BLOATED, reader, TAG_SEEDS, &seedBytes))
        return nullptr;
    reader.Skip(seedBytes);
    if (!importer.ReadMaps(reader) || !importer.ReadProps(reader) ||
        !MsChunkExpectTag(MAP_BLOATED, reader, TAG_OBSTACLES) || !context->obstacles.Read(reader) ||
        !MsChunkExpectTag(MAP_BLOATED, reader, TAG_CHECKSUM))
        return nullptr;
    reader.Skip(sizeof(u32));
    context->isInSync = reader.Get<u8>() == 0;
    return MsChunkExpectTag(MAP_BLOATED, reader, TAG_END) ? std::move(context) : nullptr;
}
