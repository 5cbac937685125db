#include "Engine/Path/PathFile.h"

using namespace IPath;

namespace {

static_assert(sizeof(PathFileMap::Trapezoid) == 44 && sizeof(PathFileMap::Portal) == 9);

struct Counts { u32 seeds, vertices, trapezoids, segmentNodes, pointNodes, leaves, portals, portalLists; };
constexpr u8 TAG_COUNTS = 0, TAG_ROOT = 3;

// The parts behind the counts, in their order
template <typename Map, typename List, typename Root>
void ForEachPart(Map& map, const Counts& counts, List list, Root root) {
    list(11, map.seeds, counts.seeds);
    list(1, map.vertices, counts.vertices);
    list(2, map.trapezoids, counts.trapezoids);
    root();
    list(4, map.segmentNodes, counts.segmentNodes);
    list(5, map.pointNodes, counts.pointNodes);
    list(6, map.leaves, counts.leaves);
    list(10, map.portalLists, counts.portalLists);
    list(9, map.portals, counts.portals);
}

} // namespace

bool PathFileMap::Read(MsReader& reader) {
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_COUNTS);
    ForEachPart(
        *this, reader.Get<Counts>(),
        [&]<typename T>(u8 tag, std::vector<T>& values, u32 count) {
            MsChunkExpectTag(MAP_BLOATED, reader, tag);
            values = reader.GetMany<T>(count);
        },
        [&] {
            MsChunkExpectTag(MAP_BLOATED, reader, TAG_ROOT);
            rootKind = reader.Get<u8>();
        });
    return !reader.HasFailed();
}

void PathFileMap::Write(TArray<u8>& out) const {
    const auto part = [&](u8 tag, std::span<const std::byte> bytes) {
        MsWrite(out, tag);
        MsWrite(out, u32(bytes.size()));
        out.AddMany(reinterpret_cast<const u8*>(bytes.data()), bytes.size());
    };
    const Counts counts = {u32(seeds.size()),        u32(vertices.size()),   u32(trapezoids.size()),
                           u32(segmentNodes.size()), u32(pointNodes.size()), u32(leaves.size()),
                           u32(portals.size()),      u32(portalLists.size())};
    part(TAG_COUNTS, std::as_bytes(std::span(&counts, 1)));
    ForEachPart(
        *this, counts, [&](u8 tag, const auto& values, u32) { part(tag, std::as_bytes(std::span(values))); },
        [&] { part(TAG_ROOT, std::as_bytes(std::span(&rootKind, 1))); });
}
