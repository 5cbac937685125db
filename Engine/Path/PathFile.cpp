/*
 * Converts the path data of one plane between its lists in memory and a row of tagged parts. Both
 * directions walk the same sequence of parts, and the counts at the front tell the reader how long
 * each list is. Structs are copied byte for byte, so their memory layout is the file format.
 */
#include "Engine/Path/PathFile.h"

using namespace IPath;

namespace {

// Padding or a new field would shift everything after it in the file. For example, 3 trapezoids
// have to take 132 bytes.
static_assert(sizeof(PathFileMap::Trapezoid) == 44 && sizeof(PathFileMap::Portal) == 9);

// Stored as it is, so the order of the fields matters. It differs from the order of the parts:
// here, portals come before their lists.
struct Counts { u32 seeds, vertices, trapezoids, segmentNodes, pointNodes, leaves, portals, portalLists; };

// Calls handleList(tag, list, count) for each list and handleRootKind() between them, in the order of the file. Reading
// and writing share this function, so that they can't disagree about the order.
template <typename Map, typename HandleList, typename HandleRootKind>
void ForEachPart(Map& map, const Counts& counts, HandleList handleList, HandleRootKind handleRootKind) {
    handleList(PathFileMap::SEEDS, map.seeds, counts.seeds);
    handleList(PathFileMap::VERTICES, map.vertices, counts.vertices);
    handleList(PathFileMap::TRAPEZOIDS, map.trapezoids, counts.trapezoids);
    handleRootKind();
    handleList(PathFileMap::SEGMENT_NODES, map.segmentNodes, counts.segmentNodes);
    handleList(PathFileMap::POINT_NODES, map.pointNodes, counts.pointNodes);
    handleList(PathFileMap::LEAVES, map.leaves, counts.leaves);
    handleList(PathFileMap::PORTAL_LISTS, map.portalLists, counts.portalLists);
    handleList(PathFileMap::PORTALS, map.portals, counts.portals);
}

} // namespace

// Reads the counts, and then the parts in the order of ForEachPart.
bool PathFileMap::Read(MsReader& reader) {
    MsChunkExpectTag(MAP_BLOATED, reader, COUNTS);
    ForEachPart(
        *this, reader.Get<Counts>(),
        [&]<typename T>(u8 tag, std::vector<T>& values, u32 count) {
            MsChunkExpectTag(MAP_BLOATED, reader, tag);
            // The length comes from the counts that were read first, not from this part's own
            // header.
            values = reader.GetMany<T>(count);
        },
        [&] {
            MsChunkExpectTag(MAP_BLOATED, reader, ROOT_KIND);
            rootKind = reader.Get<u8>();
        });
    // The lists are replaced one by one, so after a failure the map can be partly filled.
    return !reader.HasFailed();
}

void PathFileMap::Write(TArray<u8>& out) const {
    // The size is in bytes, not elements. An empty list still gets its tag and a size of 0,
    // because the reader expects every part.
    const auto writePart = [&](u8 tag, std::span<const std::byte> bytes) {
        MsWrite(out, tag);
        MsWrite(out, u32(bytes.size()));
        out.AddMany(reinterpret_cast<const u8*>(bytes.data()), bytes.size());
    };
    const Counts counts = {.seeds = u32(seeds.size()),
                           .vertices = u32(vertices.size()),
                           .trapezoids = u32(trapezoids.size()),
                           .segmentNodes = u32(segmentNodes.size()),
                           .pointNodes = u32(pointNodes.size()),
                           .leaves = u32(leaves.size()),
                           .portals = u32(portals.size()),
                           .portalLists = u32(portalLists.size())};
    writePart(COUNTS, std::as_bytes(std::span(&counts, 1)));
    // The count is ignored here, as each vector knows its own size.
    ForEachPart(
        *this, counts, [&](u8 tag, const auto& values, u32) { writePart(tag, std::as_bytes(std::span(values))); },
        [&] { writePart(ROOT_KIND, std::as_bytes(std::span(&rootKind, 1))); });
}
