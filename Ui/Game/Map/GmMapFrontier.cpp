#include "Ui/Game/Map/GmMapFrontier.h"
#include "Ui/Game/Map/GmMapHelpers.h"

#include <algorithm>

namespace {

// The influence of a town is 1 at its position and 1/2 at the distance FALLOFF. From INNER on, it decreases linearly to
// 0 at OUTER.
constexpr f32 FALLOFF = 20, INNER = 500, OUTER = 1000;
constexpr f32 SAMPLE_DISTANCE = 25;
// The band along the border is transparent where the other side's influence is below FADED_BELOW, and opaque where it
// is above FULL_ABOVE.
constexpr f32 BAND_WIDTH = 32, FADED_BELOW = 0.17f, FULL_ABOVE = 0.18f;

struct Sample {
    MapFrontierPoint point;
    f32 field;                                    // positive in the side's territory
};

// The influence of a town at a point, and by how much it decreases per pixel.
struct Influence { f32 value, slope; };
Influence GetInfluence(f32 distance) {
    constexpr f32 outerSlope = 1 / (INNER / FALLOFF + 1) / (OUTER - INNER);       // from the value at INNER down to 0
    if (distance >= INNER)
        return {(OUTER - distance) * outerSlope, outerSlope};
    const f32 value = 1 / (distance / FALLOFF + 1);
    return {value, value * value / FALLOFF};
}

// Adds up the influence of all towns at a position. The field compares both sides: it is positive where the player's
// side has more influence, and 0 on the border. The gradient points in the direction in which it grows.
Sample TakeSample(std::span<const MapFrontierSource> sources, u32 side, Vec2 position) {
    struct { f32 value = 0; Vec2 gradient; } ownInfluence, otherInfluence;
    for (const MapFrontierSource& source : sources) {
        const Vec2 offset = position - source.position;
        const f32 distance = Vec2Length(offset);
        if (distance >= OUTER)
            continue;
        const Influence influence = GetInfluence(distance);
        auto& total = source.side == side ? ownInfluence : otherInfluence;
        total.value += influence.value;
        if (distance > 0)                           // the influence falls by `slope` per pixel away from the town
            total.gradient -= offset * (influence.slope / distance);
    }
    // These fall from 1 towards 0 as a side's influence grows, so a side with many towns doesn't dominate. The gradient
    // is only an approximation: its direction is what matters.
    const f32 ownScale = 1 / (ownInfluence.value + 1);
    const f32 otherScale = 1 / (otherInfluence.value + 1);
    const MapFrontierPoint point = {
        .position = position,
        .inward = ownInfluence.gradient * ownScale - otherInfluence.gradient * otherScale,
        .otherInfluence = otherInfluence.value,
    };
    return {.point = point, .field = otherScale - ownScale};    // the side with more influence has the smaller scale
}

// A point where the border crosses an edge of the sample grid. The neighbours are the previous and the next point of
// the border.
struct Node {
    MapFrontierPoint point;
    std::vector<u32> neighbours;
    bool isUsed = false;
};
constexpr u32 NO_NODE = ~0u;

MapFrontierPoint Interpolate(const MapFrontierPoint& a, const MapFrontierPoint& b, f32 t) {
    return {
        .position = a.position + (b.position - a.position) * t,
        .inward = a.inward + (b.inward - a.inward) * t,
        .otherInfluence = std::lerp(a.otherInfluence, b.otherInfluence, t),
    };
}

// Adds the point where the border crosses the line between two samples, and returns its index. Returns NO_NODE if the
// border doesn't cross it. Without towns of the other side nearby, there is no border.
u32 AddCrossing(std::vector<Node>& nodes, const Sample& a, const Sample& b) {
    const auto isBorder = [](const Sample& inside, const Sample& outside) {
        return inside.field > 0 && outside.field <= 0 && outside.point.otherInfluence > 0;
    };
    if (!isBorder(a, b) && !isBorder(b, a))
        return NO_NODE;
    const f32 t = a.field / (a.field - b.field);  // where the field is 0, from 0 at `a` to 1 at `b`
    nodes.push_back({Interpolate(a.point, b.point, t), {}});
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

struct Bounds { Vec2 minimum, maximum; };
Bounds GetBounds(std::span<const MapFrontierSource> sources) {
    Bounds bounds = {sources[0].position, sources[0].position};
    for (const MapFrontierSource& source : sources) {
        const Vec2 position = source.position;
        bounds.minimum = {std::min(bounds.minimum.x, position.x), std::min(bounds.minimum.y, position.y)};
        bounds.maximum = {std::max(bounds.maximum.x, position.x), std::max(bounds.maximum.y, position.y)};
    }
    return bounds;
}
// Returns how many samples it takes to cover the towns and the area that they influence, in one direction.
u32 CountSamples(f32 minimum, f32 maximum) {
    return u32(std::ceil((maximum - minimum + 2 * OUTER) / SAMPLE_DISTANCE)) + 1;
}

// Marching squares: in each cell of the grid, the crossings on its edges are joined in pairs. The newest sample is the
// lower right corner of a cell:
//
//   previousRow[column - 1] --- upper --- previousRow[column]
//             |                                    |
//           left                                 right
//             |                                    |
//    currentRow[column - 1] --- lower --- sample
//
// The samples in the first row and in the first column have no cell yet, so some of these edges are missing.
std::vector<Node> FindCrossings(std::span<const MapFrontierSource> sources, u32 side) {
    const auto [minimum, maximum] = GetBounds(sources);
    const u32 columns = CountSamples(minimum.x, maximum.x);
    const u32 rows = CountSamples(minimum.y, maximum.y);
    std::vector<Node> nodes;
    std::vector<Sample> previousRow(columns), currentRow(columns);
    std::vector<u32> upper(columns, NO_NODE);     // crossings on the cells' upper edges
    for (u32 row = 0; row < rows; ++row) {
        u32 left = NO_NODE;
        for (u32 column = 0; column < columns; ++column) {
            const Vec2 offset = {f32(column) * SAMPLE_DISTANCE - OUTER, f32(row) * SAMPLE_DISTANCE - OUTER};
            const Sample sample = TakeSample(sources, side, minimum + offset);
            u32 right = NO_NODE;
            if (row > 0)
                right = AddCrossing(nodes, previousRow[column], sample);
            u32 lower = NO_NODE;
            if (column > 0)
                lower = AddCrossing(nodes, currentRow[column - 1], sample);
            JoinCrossings(nodes, {left, upper[column], right, lower});
            currentRow[column] = sample;
            left = right;                         // of the next cell in this row
            upper[column] = lower;                // of the cell in the next row
        }
        std::swap(previousRow, currentRow);
    }
    return nodes;
}

u32 FindUnusedNeighbour(const std::vector<Node>& nodes, const Node& node) {
    for (u32 neighbour : node.neighbours)
        if (!nodes[neighbour].isUsed)
            return neighbour;
    return NO_NODE;
}

// Returns the line that starts at this node. An open line has to be followed from one of its ends, which have only one
// neighbour.
MapFrontierLine FollowLine(std::vector<Node>& nodes, u32 first) {
    MapFrontierLine line;
    u32 current = first;
    while (current != NO_NODE) {
        Node& node = nodes[current];
        node.isUsed = true;
        line.push_back(node.point);
        current = FindUnusedNeighbour(nodes, node);
    }
    const bool isClosed = nodes[first].neighbours.size() == 2;
    if (isClosed)
        line.push_back(line.front());
    return line;
}

// The two ends of the band's cross-section at a point of the line.
struct CrossSection { UiVertex inner, outer; };
CrossSection MakeCrossSection(const MapFrontierPoint& point) {
    Vec2 inward = point.inward;
    inward.Normalize();
    const f32 opacity = (point.otherInfluence - FADED_BELOW) / (FULL_ABOVE - FADED_BELOW);
    const GrColor color = UiApplyOpacity(UI_WHITE, opacity);
    return {
        .inner = {point.position, {0, 0}, color},
        .outer = {point.position - inward * BAND_WIDTH, {0, 1}, color},
    };
}
// Returns the distance between the midpoints of two cross-sections. The sum of a cross-section's ends is twice its
// midpoint.
f32 GetDistance(const CrossSection& a, const CrossSection& b) {
    return Vec2Length(b.inner.at + b.outer.at - a.inner.at - a.outer.at) / 2;
}

// Adds a band along the line, with a quad between each pair of neighbouring cross-sections. Omits transparent quads.
void AddBand(UiMesh& mesh, const MapFrontierLine& line) {
    constexpr f32 textureLength = 2 * BAND_WIDTH;
    CrossSection previous;
    for (size_t i = 0; i < line.size(); ++i) {
        CrossSection current = MakeCrossSection(line[i]);
        if (i > 0) {
            const f32 u = previous.inner.uv.x + GetDistance(previous, current) / textureLength;
            current.inner.uv.x = u;
            current.outer.uv.x = u;
            const u32 previousAlpha = previous.inner.color >> 24, currentAlpha = current.inner.color >> 24;
            if (previousAlpha > 0 || currentAlpha > 0)
                mesh.AddQuad(previous.inner, previous.outer, current.outer, current.inner);
        }
        previous = current;
    }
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
    UiMesh mesh;
    for (const MapFrontierLine& line : lines)
        AddBand(mesh, line);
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
