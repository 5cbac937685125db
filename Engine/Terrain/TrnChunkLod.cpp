#include "Engine/Terrain/TrnChunkLod.h"

#include <algorithm>

namespace {

// The plane of a triangle in a node. x and y are counted in cells, from the node's first vertex.
struct TrianglePlane {
    // `slope` is the change of the height from cell to cell. Both triangles of a node contain its top right vertex.
    TrianglePlane(const Vec2& slope, f32 topRightHeight, u32 nodeSize)
        : m_slope(slope), m_heightAtOrigin(topRightHeight - slope.x * f32(nodeSize)),
          m_tiltCosineSq(1 / (1 + Vec2LengthSq(slope) / (TRN_CELL * TRN_CELL))) {}

    // Returns the squared distance of a point from the plane: the difference in height times the cosine of the tilt.
    f32 GetDistanceSq(u32 x, u32 y, f32 height) const {
        const f32 difference = height - m_heightAtOrigin - Vec2Dot(m_slope, {f32(x), f32(y)});
        return difference * difference * m_tiltCosineSq;
    }

private:
    Vec2 m_slope;
    f32  m_heightAtOrigin, m_tiltCosineSq;
};

// Returns the sum of the squared distances between the vertices in a node and the node's two triangles. `column` and
// `row` are the position of the node's first vertex.
f32 SumDistancesSq(const TrnMap& map, u32 column, u32 row, u32 size) {
    const auto getHeight = [&](u32 x, u32 y) { return map.heights.At(column + x, row + y); };
    const f32 topLeft = getHeight(0, 0), topRight = getHeight(size, 0), bottomLeft = getHeight(0, size),
              bottomRight = getHeight(size, size), slopePerHeight = 1 / f32(size);
    // The top right vertex belongs to both triangles.
    const TrianglePlane upperLeft(Vec2{topRight - topLeft, bottomLeft - topLeft} * slopePerHeight, topRight, size);
    const TrianglePlane lowerRight(Vec2{bottomRight - bottomLeft, bottomRight - topRight} * slopePerHeight, topRight,
                                   size);
    f32 sum = 0;
    for (u32 y = 0; y <= size; ++y)
        for (u32 x = 0; x <= size; ++x) {
            const TrianglePlane& plane = x + y <= size ? upperLeft : lowerRight;
            sum += plane.GetDistanceSq(x, y, getHeight(x, y));
        }
    return sum;
}

} // namespace

// Returns the roughness of each node: sqrt(sum of d * d) / number of vertices, where d is the distance of a vertex from
// the node's two triangles. The unit is a quarter of a world unit.
TrnRoughness TrnComputeRoughness(const TrnMap& map, const TrnVertex& chunk) {
    constexpr f32 stepsPerUnit = 4, maxRoughness = 255;
    const TrnRange vertices = TrnChunkToVertices(chunk);
    TrnRoughness roughness;
    for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n) {
        const TrnNode& node = TrnTableNode(n);
        const f32 sum = SumDistancesSq(map, vertices.c0 + node.x, vertices.r0 + node.y, node.size);
        const u32 vertexCount = (node.size + 1u) * (node.size + 1u);
        roughness[n] = u8(MathRoundU(std::min(stepsPerUnit * std::sqrt(sum) / f32(vertexCount), maxRoughness)));
    }
    return roughness;
}

namespace {

// Returns the maximum width, in cells, of the details that the mesh may leave out at this point.
f32 TrnLodTolerance(const Vec3& camera, const Vec3& point, f32 factor) {
    constexpr f32 distancePerCell = 5000;
    constexpr f32 distantFactor = 1e-13f;         // lets the tolerance grow faster in the far distance
    const f32 distanceSq = Vec3LengthSq(point - camera);
    return (distanceSq * distanceSq * distantFactor + std::sqrt(distanceSq)) / (distancePerCell * factor);
}

constexpr u32 GetFirstChild(u32 node) { return 4 * node + 1; }
constexpr u32 GetParent(u32 node) { return (node - 1) / 4; }

// Returns the width of the largest node that the tolerance allows on any ground: 2 cells if the tolerance is at least
// 1.5 cells, 4 if it is at least 3, 8 if it is at least 6 and so on, otherwise 1.
u32 GetAllowedSize(f32 tolerance) {
    u32 size = 1;
    while (size < TRN_CHUNK_CELLS && f32(size) <= tolerance * 2 / 3)
        size *= 2;
    return size;
}

// Returns true if the children of a node would follow the ground much better than the node itself.
bool DoChildrenImprove(u32 node, const TrnRoughness& roughness) {
    constexpr s32 maxImprovement = 6;
    const u32 firstChild = GetFirstChild(node);
    for (u32 child = firstChild; child < firstChild + 4; ++child) {
        const s32 childRoughness = child < TRN_INNER_NODE_COUNT ? roughness[child] : 0;         // 0 for single cells
        if (roughness[node] - childRoughness > maxImprovement)
            return true;
    }
    return false;
}

// Returns true if the node has to be split: if its ground is very rough, or if nodes of any smaller size, down to the
// size that the tolerance allows, would improve the mesh. To find out, this compares a node of each size with its
// children. The first child stands for all four, so only a few nodes have to be compared.
bool MustSplit(u32 node, f32 tolerance, const TrnRoughness& roughness) {
    constexpr s32 maxRoughness = 40;
    if (roughness[node] > maxRoughness)
        return true;
    const u32 allowedSize = GetAllowedSize(tolerance);
    for (u32 size = TrnTableNode(node).size; size > allowedSize; size /= 2) {
        if (DoChildrenImprove(node, roughness))
            return true;
        node = GetFirstChild(node);
    }
    return false;
}

// Returns the vertex that is `offset` cells along this side of a chunk.
TrnPoint GetSideVertex(u32 side, u32 offset) {
    const u8 edge = side % 2 ? TRN_CHUNK_CELLS : 0;
    return side < TRN_NORTH ? TrnPoint{edge, u8(offset)} : TrnPoint{u8(offset), edge};
}

} // namespace

// The tolerance of a node is interpolated between the corners of the chunk.
TrnSplits TrnChunkRefine(const TrnMap& map, const TrnVertex& chunk, const TrnRoughness& roughness, const Vec3& camera,
                         f32 factor) {
    const TrnRange vertices = TrnChunkToVertices(chunk);
    f32 tolerances[4];                            // at the corners of the chunk
    for (u32 k = 0; k < 4; ++k)
        tolerances[k] = TrnLodTolerance(
            camera, map.Position(vertices.c0 + k % 2 * TRN_CHUNK_CELLS, vertices.r0 + k / 2 * TRN_CHUNK_CELLS), factor);
    TrnSplits splits;
    for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n) {
        const bool isParentSplit = n == 0 || splits[GetParent(n)];
        if (!isParentSplit)
            continue;
        const f32 x = f32(TrnTableNode(n).x) / TRN_CHUNK_CELLS, y = f32(TrnTableNode(n).y) / TRN_CHUNK_CELLS;
        const f32 tolerance =
            std::lerp(std::lerp(tolerances[0], tolerances[1], x), std::lerp(tolerances[2], tolerances[3], x), y);
        splits[n] = MustSplit(n, tolerance, roughness);
    }
    return splits;
}

namespace {

// Calls visit(point) for the vertices that the neighbours have on the common borders.
template <typename Visit>
void ForEachBorderVertex(const TrnBorders& neighbourBorders, Visit visit) {
    for (u32 side = 0; side < TRN_SIDE_COUNT; ++side)
        for (u32 offset = 0; offset < TRN_CHUNK_CELLS; ++offset)
            if (neighbourBorders[side] >> offset & 1)
                visit(GetSideVertex(side, offset));
}

// Calls require(point) for the vertices of the split nodes: their corners, their middle, and the middles of their
// sides.
template <typename Require>
void RequireSplitNodes(const TrnSplits& splits, Require require) {
    for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n) {
        if (!splits[n])
            continue;
        for (u32 halvesY = 0; halvesY <= 2; ++halvesY)
            for (u32 halvesX = 0; halvesX <= 2; ++halvesX)
                require(TrnTableNode(n).Point(halvesX, halvesY));
    }
}

// Called for a node that has a vertex in the middle of a side, although not even its parent is split. The parent then
// consists of two large triangles, and the node is only a quarter of the parent's area. To include that vertex, the
// triangles are halved until they are as small as the node. This cuts each quarter diagonally:
//
//     +-----+-----+
//     | \   |   / |
//     |   \ | /   |
//     +-----+-----+
//     |   / | \   |
//     | /   |   \ |
//     +-----+-----+
//
// The triangles on both sides of the cut need the two corners of the node that aren't on it.
template <typename Require>
void RequireCornersBesideCut(const TrnNode& node, u32 quarter, Require require) {
    constexpr u32 topLeft = 0, bottomRight = 3;
    const bool isCutFromTopLeft = quarter == topLeft || quarter == bottomRight;
    if (isCutFromTopLeft) {                       // to the bottom right corner
        require(node.Point(2, 0));
        require(node.Point(0, 2));
    } else {                                      // from the top right to the bottom left corner
        require(node.Point(0, 0));
        require(node.Point(2, 2));
    }
}

// Calls require(point) for the coarser vertices that finer ones need. If a node isn't split but has a vertex in the
// middle of a side, it is cut through its centre, which must then be a vertex, too. If its parent isn't split either,
// two of the node's corners are needed as well. hasVertex(point) returns true for all vertices added so far.
template <typename HasVertex, typename Require>
void RequireCoarserVertices(const TrnSplits& splits, HasVertex hasVertex, Require require) {
    // Begin with the smallest nodes, which come last, because they require vertices of larger ones.
    for (u32 n = TRN_INNER_NODE_COUNT; n-- > 0;) {
        if (splits[n])
            continue;
        const TrnNode& node = TrnTableNode(n);
        const bool hasMiddleOfSide = hasVertex(node.Point(0, 1)) || hasVertex(node.Point(2, 1)) ||
                                     hasVertex(node.Point(1, 0)) || hasVertex(node.Point(1, 2));
        if (!hasMiddleOfSide)
            continue;
        require(node.Point(1, 1));                // the centre
        const bool isParentSplit = n == 0 || splits[GetParent(n)];
        if (!isParentSplit)
            RequireCornersBesideCut(node, n - GetFirstChild(GetParent(n)), require);
    }
}

} // namespace

TrnMesh::TrnMesh(const TrnSplits& splits, const TrnBorders& neighbourBorders) : m_splits(splits) {
    std::bitset<TRN_CHUNK_VERTEX_COUNT> required; // without the vertices that only the neighbours require
    const auto hasVertex = [&](const TrnPoint& p) { return bool(m_vertices[VertexBit(p)]); };
    const auto require = [&](const TrnPoint& p) {
        m_vertices[VertexBit(p)] = true;
        required[VertexBit(p)] = true;
    };
    ForEachBorderVertex(neighbourBorders, [&](const TrnPoint& p) { m_vertices[VertexBit(p)] = true; });
    RequireSplitNodes(splits, require);
    RequireCoarserVertices(splits, hasVertex, require);

    // Store which border vertices this mesh requires, because the neighbours have to include them, too.
    for (u32 side = 0; side < TRN_SIDE_COUNT; ++side)
        for (u32 offset = 1; offset < TRN_CHUNK_CELLS; ++offset)
            m_borders[side] |= u32(required[VertexBit(GetSideVertex(side, offset))]) << offset;
}

const TrnMesh& TrnMesh::Full() {
    static const TrnMesh full(TrnSplits().set(), {});
    return full;
}

std::vector<u16> TrnMesh::BuildIndices() const {
    std::vector<u16> indices;
    Walk([](const TrnNode&) { return true; }, [&](const TrnTriangle& triangle) {
        for (const TrnPoint& corner : {triangle.apex, triangle.first, triangle.second})
            indices.push_back(TrnTableVertexIndex(corner));
    });
    return indices;
}
