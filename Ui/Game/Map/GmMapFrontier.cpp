#include "Ui/Game/Map/GmMapFrontier.h"
#include "Ui/Game/Map/GmMapHelpers.h"

#include <algorithm>

namespace {

// The influence of a town is 1 at its position and 1/2 at the distance FALLOFF. From INNER on, it decreases linearly to
// 0 at OUTER.
constexpr f32 FALLOFF = 20, INNER = 500, OUTER = 1000;
constexpr f32 SAMPLE_DISTANCE = 25;
// The band is transparent where the other side has less influence than FADED_BELOW, and opaque above FULL_ABOVE.
constexpr f32 BAND_WIDTH = 32, FADED_BELOW = 0.17f, FULL_ABOVE = 0.18f;

struct Sample {
    MapFrontierPoint point;
    f32 field;                                    // positive in the side's territory
};

// Adds up the influence of all towns at a position. The field compares both sides: it is positive where the player's
// side has more influence, and 0 on the border. The gradient points in the direction in which it grows.
Sample TakeSample(std::span<const MapFrontierSource> sources, u32 side, Vec2 position) {
    constexpr f32 slope = 1 / (INNER / FALLOFF + 1) / (OUTER - INNER);
    struct { f32 value = 0; Vec2 gradient; } ownInfluence, otherInfluence;
    for (const MapFrontierSource& source : sources) {
        const Vec2 offset = position - source.position;
        const f32 distance = Vec2Length(offset);
        if (distance >= OUTER)
            continue;
        const f32 falloff = 1 / (distance / FALLOFF + 1);
        auto& influence = source.side == side ? ownInfluence : otherInfluence;
        influence.value += distance < INNER ? falloff : (OUTER - distance) * slope;
        if (distance > 0)
            influence.gradient -= offset * ((distance < INNER ? falloff * falloff / FALLOFF : slope) / distance);
    }
    // 1 / (influence + 1) is between 0 and 1, however many towns there are. The gradient is an approximation: only its
    // direction matters.
    const f32 ownScale = 1 / (ownInfluence.value + 1), otherScale = 1 / (otherInfluence.value + 1);
    return {{position, ownInfluence.gradient * ownScale - otherInfluence.gradient * otherScale, otherInfluence.value},
            otherScale - ownScale};
}

// A point where the border crosses an edge of the sample grid. The neighbours are the previous and the next point of
// the border.
struct Node {
    MapFrontierPoint point;
    std::vector<u32> neighbours;
    bool isUsed = false;
};
constexpr u32 NO_NODE = ~0u;

// Adds the point where the border crosses the line between two samples, and returns its index. Returns NO_NODE if the
// border doesn't cross it. Without towns of the other side nearby, there is no border.
u32 AddCrossing(std::vector<Node>& nodes, const Sample& a, const Sample& b) {
    const auto isBorder = [](const Sample& inside, const Sample& outside) {
        return inside.field > 0 && outside.field <= 0 && outside.point.otherInfluence > 0;
    };
    if (!isBorder(a, b) && !isBorder(b, a))
        return NO_NODE;
    const f32 t = a.field / (a.field - b.field);
    nodes.push_back({{a.point.position + (b.point.position - a.point.position) * t,
                      a.point.inward + (b.point.inward - a.point.inward) * t,
                      std::lerp(a.point.otherInfluence, b.point.otherInfluence, t)}, {}});
    return u32(nodes.size() - 1);
}

// Joins the crossings on the edges of a cell in pairs: the first with the second, and the third with the fourth. Edges
// without a crossing have NO_NODE.
void JoinCrossings(std::vector<Node>& nodes, std::vector<u32> crossings) {
    std::erase(crossings, NO_NODE);
    for (size_t i = 0; i + 1 < crossings.size(); i += 2) {
        const u32 first = crossings[i], second = crossings[i + 1];
        nodes[first].neighbours.push_back(second);
        nodes[second].neighbours.push_back(first);
    }
}

// Marching squares: in each cell of the grid, the crossings on its edges are joined in pairs. The newest sample is the
// lower right corner of a cell:
//
//   previousRow[column - 1] --- upper --- previousRow[column]
//             |                                    |
//           left                                 right
//             |                                    |
//    currentRow[column - 1] --- lower --- sample
std::vector<Node> FindCrossings(std::span<const MapFrontierSource> sources, u32 side) {
    Vec2 minimum = sources[0].position, maximum = minimum;
    for (const auto [unused, position] : sources) {
        minimum = {std::min(minimum.x, position.x), std::min(minimum.y, position.y)};
        maximum = {std::max(maximum.x, position.x), std::max(maximum.y, position.y)};
    }
    const u32 columns = u32(std::ceil((maximum.x - minimum.x + 2 * OUTER) / SAMPLE_DISTANCE)) + 1;
    const u32 rows = u32(std::ceil((maximum.y - minimum.y + 2 * OUTER) / SAMPLE_DISTANCE)) + 1;
    std::vector<Node> nodes;
    std::vector<Sample> previousRow(columns), currentRow(columns);
    std::vector<u32> upper(columns, NO_NODE);     // crossings on the cells' upper edges
    for (u32 row = 0; row < rows; ++row) {
        u32 left = NO_NODE;
        for (u32 column = 0; column < columns; ++column) {
            const Vec2 offset = {f32(column) * SAMPLE_DISTANCE - OUTER, f32(row) * SAMPLE_DISTANCE - OUTER};
            const Sample sample = TakeSample(sources, side, minimum + offset);
            const u32 right = row ? AddCrossing(nodes, previousRow[column], sample) : NO_NODE;
            const u32 lower = column ? AddCrossing(nodes, currentRow[column - 1], sample) : NO_NODE;
            JoinCrossings(nodes, {left, upper[column], right, lower});
            currentRow[column] = sample;
            left = right;
            upper[column] = lower;                // it is the upper edge of the next row's cell
        }
        std::swap(previousRow, currentRow);
    }
    return nodes;
}

// Returns the line that starts at this node.
MapFrontierLine FollowLine(std::vector<Node>& nodes, u32 first) {
    MapFrontierLine line;
    for (u32 current = first; current != NO_NODE;) {
        Node& node = nodes[current];
        node.isUsed = true;
        line.push_back(node.point);
        const auto nextNode =
            std::ranges::find_if(node.neighbours, [&](u32 neighbour) { return !nodes[neighbour].isUsed; });
        current = nextNode == node.neighbours.end() ? NO_NODE : *nextNode;
    }
    const bool isClosed = nodes[first].neighbours.size() == 2;
    if (isClosed)
        line.push_back(line.front());
    return line;
}

}  // namespace

std::vector<MapFrontierLine> MapFrontierTrace(std::span<const MapFrontierSource> sources, u32 side) {
    if (sources.empty())
        return {};
    std::vector<Node> nodes = FindCrossings(sources, side);
    std::vector<MapFrontierLine> lines;
    for (size_t neighbourCount : {1, 2})          // open lines from their ends, then the remaining closed ones
        for (u32 i = 0; i < nodes.size(); ++i)
            if (!nodes[i].isUsed && nodes[i].neighbours.size() == neighbourCount)
                lines.push_back(FollowLine(nodes, i));
    return lines;
}

UiMesh MapFrontierBuildRibbon(std::span<const MapFrontierLine> lines) {
    constexpr f32 textureLength = 2 * BAND_WIDTH;
    UiMesh mesh;
    for (const MapFrontierLine& line : lines) {
        UiVertex previousInner, previousOuter;
        for (const MapFrontierPoint& point : line) {
            Vec2 inward = point.inward;
            inward.Normalize();
            const Vec2 outerPosition = point.position - inward * BAND_WIDTH;
            const bool isFirst = &point == line.data();
            const f32 length = Vec2Length(point.position + outerPosition - previousInner.at - previousOuter.at) / 2;
            // `u` is the distance along the line, measured in the middle of the band.
            const f32 u = isFirst ? 0 : previousInner.uv.x + length / textureLength;
            const GrColor color =
                UiApplyOpacity(UI_WHITE, (point.otherInfluence - FADED_BELOW) / (FULL_ABOVE - FADED_BELOW));
            const UiVertex inner = {point.position, {u, 0}, color}, outer = {outerPosition, {u, 1}, color};
            const bool isVisible = (color | previousInner.color) >> 24;     // one of the ends isn't transparent
            if (!isFirst && isVisible)
                mesh.AddQuad(previousInner, previousOuter, outer, inner);
            previousInner = inner;
            previousOuter = outer;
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
