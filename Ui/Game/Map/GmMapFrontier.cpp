#include "Ui/Game/Map/GmMapFrontier.h"
#include "Ui/Game/Map/GmMapHelpers.h"

#include <algorithm>

namespace {

// A town's influence is a half at FALLOFF, and from INNER on runs straight down to nothing at OUTER.
constexpr f32 FALLOFF = 20, INNER = 500, OUTER = 1000;
constexpr f32 CELL = 25;
constexpr f32 BAND_WIDTH = 32, FADED_BELOW = 0.17f, FULL_ABOVE = 0.18f;

struct Sample {
    MapFrontierPoint point;
    f32 field;                                    // above 0 on the side's own land
};

Sample SampleAt(std::span<const MapFrontierSource> sources, u32 side, Vec2 place) {
    constexpr f32 slope = 1 / (INNER / FALLOFF + 1) / (OUTER - INNER);
    struct { f32 value = 0; Vec2 gradient; } own, other;
    for (const MapFrontierSource& source : sources) {
        const Vec2 away = place - source.place;
        const f32 distance = Vec2Length(away);
        if (distance >= OUTER)
            continue;
        const f32 near = 1 / (distance / FALLOFF + 1);
        auto& sum = source.side == side ? own : other;
        sum.value += distance < INNER ? near : (OUTER - distance) * slope;
        if (distance > 0)
            sum.gradient -= away * ((distance < INNER ? near * near / FALLOFF : slope) / distance);
    }
    const f32 ownRest = 1 / (own.value + 1), otherRest = 1 / (other.value + 1);
    return {{place, own.gradient * ownRest - other.gradient * otherRest, other.value}, otherRest - ownRest};
}

// A point where the border crosses an edge of the grid, and those before and behind it.
struct Node {
    MapFrontierPoint point;
    std::vector<u32> neighbours;
    bool isTaken = false;
};
constexpr u32 NO_NODE = ~0u;

u32 AddCrossing(std::vector<Node>& nodes, const Sample& a, const Sample& b) {
    if (!(a.field > 0 && b.point.other > 0 && b.field <= 0) && !(b.field > 0 && a.point.other > 0 && a.field <= 0))
        return NO_NODE;
    const f32 t = a.field / (a.field - b.field);
    nodes.push_back({{a.point.place + (b.point.place - a.point.place) * t,
                      a.point.inward + (b.point.inward - a.point.inward) * t,
                      std::lerp(a.point.other, b.point.other, t)}, {}});
    return u32(nodes.size() - 1);
}

// Marching squares: the crossings on the edges of each cell are joined in pairs.
std::vector<Node> FindCrossings(std::span<const MapFrontierSource> sources, u32 side) {
    Vec2 low = sources[0].place, high = low;
    for (const auto [unused, place] : sources) {
        low = {std::min(low.x, place.x), std::min(low.y, place.y)};
        high = {std::max(high.x, place.x), std::max(high.y, place.y)};
    }
    const u32 columns = u32(std::ceil((high.x - low.x + 2 * OUTER) / CELL)) + 1;
    const u32 rows = u32(std::ceil((high.y - low.y + 2 * OUTER) / CELL)) + 1;
    std::vector<Node> nodes;
    std::vector<Sample> samples(columns);         // of this row up to the column, then of the one before
    std::vector<u32> above(columns, NO_NODE);
    for (u32 row = 0; row < rows; ++row) {
        u32 left = NO_NODE;
        for (u32 column = 0; column < columns; ++column) {
            const Sample here = SampleAt(sources, side,
                                         low + Vec2{f32(column) * CELL - OUTER, f32(row) * CELL - OUTER});
            const u32 right = row ? AddCrossing(nodes, samples[column], here) : NO_NODE;
            const u32 below = column ? AddCrossing(nodes, samples[column - 1], here) : NO_NODE;
            std::vector<u32> crossings = {left, above[column], right, below};
            std::erase(crossings, NO_NODE);
            for (size_t i = 0; i + 1 < crossings.size(); i += 2) {
                nodes[crossings[i]].neighbours.push_back(crossings[i + 1]);
                nodes[crossings[i + 1]].neighbours.push_back(crossings[i]);
            }
            samples[column] = here, left = right, above[column] = below;
        }
    }
    return nodes;
}

MapFrontierLine Follow(std::vector<Node>& nodes, u32 first) {
    MapFrontierLine line;
    for (u32 at = first; at != NO_NODE;) {
        Node& node = nodes[at];
        node.isTaken = true;
        line.push_back(node.point);
        const auto next = std::ranges::find_if(node.neighbours, [&](u32 n) { return !nodes[n].isTaken; });
        at = next == node.neighbours.end() ? NO_NODE : *next;
    }
    if (nodes[first].neighbours.size() == 2)
        line.push_back(line.front());
    return line;
}

}  // namespace

std::vector<MapFrontierLine> MapFrontierTrace(std::span<const MapFrontierSource> sources, u32 side) {
    if (sources.empty())
        return {};
    std::vector<Node> nodes = FindCrossings(sources, side);
    std::vector<MapFrontierLine> lines;
    for (size_t neighbours : {1, 2})              // from their ends first; what is left are loops
        for (u32 i = 0; i < nodes.size(); ++i)
            if (!nodes[i].isTaken && nodes[i].neighbours.size() == neighbours)
                lines.push_back(Follow(nodes, i));
    return lines;
}

UiMesh MapFrontierBuildRibbon(std::span<const MapFrontierLine> lines) {
    constexpr f32 textureLength = 2 * BAND_WIDTH;
    UiMesh mesh;
    for (const MapFrontierLine& line : lines) {
        UiVertex lastInner, lastOuter;
        for (const MapFrontierPoint& point : line) {
            Vec2 inward = point.inward;
            inward.Normalize();
            const Vec2 beyond = point.place - inward * BAND_WIDTH;
            const bool isFirst = &point == line.data();
            const f32 length = Vec2Length(point.place + beyond - lastInner.at - lastOuter.at) / 2;
            const f32 u = isFirst ? 0 : lastInner.uv.x + length / textureLength;
            const GrColor color = UiApplyOpacity(UI_WHITE, (point.other - FADED_BELOW) / (FULL_ABOVE - FADED_BELOW));
            const UiVertex inner = {point.place, {u, 0}, color}, outer = {beyond, {u, 1}, color};
            if (!isFirst && (color | lastInner.color) >> 24)
                mesh.AddQuad(lastInner, lastOuter, outer, inner);
            lastInner = inner, lastOuter = outer;
        }
    }
    return mesh;
}

std::vector<MapFrontierSource> MapFrontierGetSources(u32 world) {
    std::vector<MapFrontierSource> sources;
    for (u32 map : MapGetWorldMaps(world)) {
        const u32 side = MapGetGuildMapState(map);
        if (side != MAP_NO_FRONTIER && MapHasIcon(ConstMissionGet(map)))
            sources.push_back({side, MapWorldAnchor(map)});
    }
    return sources;
}
