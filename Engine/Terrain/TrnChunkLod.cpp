#include "Engine/Terrain/TrnChunkLod.h"

#include <algorithm>

// Returns the roughness of each node: sqrt(sum of d * d) / number of vertices, where d is the distance of a vertex from
// the node's two triangles. The unit is a quarter of a world unit.
TrnRoughness TrnComputeRoughness(const TrnMap& map, const TrnVertex& chunk) {
    const TrnRange vertices = TrnChunkToVertices(chunk);
    TrnRoughness roughness;
    for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n) {
        const TrnNode& node = TrnTableNode(n);
        const u32 size = node.size;
        const auto height = [&](u32 x, u32 y) {
            return map.heights.At(vertices.c0 + node.x + x, vertices.r0 + node.y + y);
        };
        // The planes of the node's two triangles. A difference in height times the cosine of the tilt is the distance
        // from the plane.
        struct Triangle { f32 heightAtOrigin; Vec2 slope; f32 tiltCosineSq; } triangles[2];
        triangles[0].slope = Vec2{height(size, 0) - height(0, 0), height(0, size) - height(0, 0)} * (1 / f32(size));
        triangles[1].slope =
            Vec2{height(size, size) - height(0, size), height(size, size) - height(size, 0)} * (1 / f32(size));
        for (Triangle& triangle : triangles) {
            triangle.heightAtOrigin = height(size, 0) - triangle.slope.x * f32(size);
            triangle.tiltCosineSq = 1 / (1 + Vec2LengthSq(triangle.slope) / (TRN_CELL * TRN_CELL));
        }
        f32 sum = 0;
        for (u32 y = 0; y <= size; ++y)
            for (u32 x = 0; x <= size; ++x) {
                const Triangle& triangle = triangles[x + y > size];
                const f32 difference =
                    height(x, y) - triangle.heightAtOrigin - Vec2Dot(triangle.slope, {f32(x), f32(y)});
                sum += difference * difference * triangle.tiltCosineSq;
            }
        constexpr f32 stepsPerUnit = 4;
        roughness[n] = u8(MathRoundU(std::min(stepsPerUnit * std::sqrt(sum) / f32((size + 1) * (size + 1)), 255.0f)));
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

// Returns true if the node has to be split, because the ground is rough or the node is larger than the tolerance
// allows. A larger node can still stay whole if smaller ones would hardly improve the mesh. To find out, this compares
// the nodes of each level with their children, down to the allowed size, but only follows the first child.
bool MustSplit(u32 node, f32 tolerance, const TrnRoughness& roughness) {
    constexpr s32 maxImprovement = 6, maxRoughness = 40;
    const u32 size = TrnTableNode(node).size;
    // The width of the largest node that the tolerance allows on any ground: 1 cell, or 2 from a tolerance of 1.5
    // cells, 4 from 3, 8 from 6 and so on
    const u32 allowedSize = std::bit_floor(2 * u32(std::min(f32(size), tolerance * 2 / 3)) + 1);
    if (roughness[node] > maxRoughness)
        return true;
    for (u32 parent = node, parentSize = size; parentSize > allowedSize; parent = 4 * parent + 1, parentSize /= 2)
        for (u32 child = 4 * parent + 1; child <= 4 * parent + 4; ++child)
            if (roughness[parent] - (child < TRN_INNER_NODE_COUNT ? roughness[child] : 0) > maxImprovement)
                return true;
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
        const bool isParentSplit = n == 0 || splits[(n - 1) / 4];
        if (!isParentSplit)
            continue;
        const f32 x = f32(TrnTableNode(n).x) / TRN_CHUNK_CELLS, y = f32(TrnTableNode(n).y) / TRN_CHUNK_CELLS;
        const f32 tolerance =
            std::lerp(std::lerp(tolerances[0], tolerances[1], x), std::lerp(tolerances[2], tolerances[3], x), y);
        splits[n] = MustSplit(n, tolerance, roughness);
    }
    return splits;
}

TrnMesh::TrnMesh(const TrnSplits& splits, const TrnBorders& neighbourBorders) : m_splits(splits) {
    // Add the vertices that the neighbours have on the common borders.
    for (u32 side = 0; side < TRN_SIDE_COUNT; ++side)
        for (u32 offset = 0; offset < TRN_CHUNK_CELLS; ++offset)
            if (neighbourBorders[side] >> offset & 1)
                m_vertices[VertexBit(GetSideVertex(side, offset))] = true;

    // Add the vertices of the split nodes: their corners, their middle, and the middles of their sides.
    std::bitset<TRN_CHUNK_VERTEX_COUNT> required; // without the vertices that only the neighbours require
    const auto require = [&](const TrnPoint& p) { required[VertexBit(p)] = m_vertices[VertexBit(p)] = true; };
    for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n) {
        if (!splits[n])
            continue;
        for (u32 i = 0; i < 9; ++i)
            require(TrnTableNode(n).Point(i % 3, i / 3));
    }

    // Add the coarser vertices that other vertices require, beginning with the smallest nodes.
    for (u32 n = TRN_INNER_NODE_COUNT; n-- > 0;) {
        const TrnNode& node = TrnTableNode(n);
        const auto hasVertex = [&](u32 x, u32 y) { return m_vertices[VertexBit(node.Point(x, y))]; };
        const bool hasMiddleOfSide = hasVertex(0, 1) || hasVertex(2, 1) || hasVertex(1, 0) || hasVertex(1, 2);
        if (splits[n] || !hasMiddleOfSide)
            continue;
        require(node.Point(1, 1));
        const bool isParentSplit = n == 0 || splits[(n - 1) / 4];
        if (isParentSplit)
            continue;
        // If the parent isn't split, this node isn't a square of the mesh, but a quarter of the parent's two triangles.
        // Halving these until they are as small as the node cuts each quarter diagonally:
        //
        //     +-----+-----+
        //     | \   |   / |
        //     |   \ | /   |
        //     +-----+-----+
        //     |   / | \   |
        //     | /   |   \ |
        //     +-----+-----+
        //
        // That requires the two corners of the node that aren't on its diagonal.
        const u32 quarter = (n - 1) % 4;
        const bool isCutFromTopLeft = quarter == 0 || quarter == 3;
        require(node.Point(isCutFromTopLeft ? 2 : 0, 0));
        require(node.Point(isCutFromTopLeft ? 0 : 2, 2));
    }

    // Pass on to the neighbours what this mesh requires on the borders.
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
