#include "Engine/Terrain/TrnChunkLod.h"

#include <algorithm>

TrnRoughness TrnComputeRoughness(const TrnMap& map, const TrnVertex& chunk) {
    const TrnRange vertices = TrnVerticesOf(chunk);
    TrnRoughness out;
    for (u32 n = 0; n < TRN_SPLIT_NODES; ++n) {
        const TrnNode& node = TrnTableNode(n);
        const u32 size = node.size;
        const auto height = [&](u32 x, u32 y) {
            return map.heights.At(vertices.c0 + node.x + x, vertices.r0 + node.y + y);
        };
        // The two triangles as heights over the cells, and what turns a difference in height into a distance
        struct Half { f32 start; Vec2 slope; f32 tiltSq; } halves[2];
        halves[0].slope = Vec2{height(size, 0) - height(0, 0), height(0, size) - height(0, 0)} * (1 / f32(size));
        halves[1].slope =
            Vec2{height(size, size) - height(0, size), height(size, size) - height(size, 0)} * (1 / f32(size));
        for (Half& half : halves) {
            half.start = height(size, 0) - half.slope.x * f32(size);
            half.tiltSq = 1 / (1 + Vec2LengthSq(half.slope) / (TRN_CELL * TRN_CELL));
        }
        f32 sum = 0;
        for (u32 y = 0; y <= size; ++y)
            for (u32 x = 0; x <= size; ++x) {
                const Half& half = halves[x + y > size];
                const f32 off = height(x, y) - half.start - Vec2Dot(half.slope, {f32(x), f32(y)});
                sum += off * off * half.tiltSq;
            }
        out[n] = u8(MathRoundU(std::min(4 * std::sqrt(sum) / f32((size + 1) * (size + 1)), 255.0f)));
    }
    return out;
}

namespace {

// How many cells wide a detail may be that is left out at this point
f32 TrnLodTolerance(const Vec3& eye, const Vec3& point, f32 factor) {
    constexpr f32 farTerm = 1e-13f, distanceOfACell = 5000;
    const f32 squared = Vec3LengthSq(point - eye);
    return (squared * squared * farTerm + std::sqrt(squared)) / (distanceOfACell * factor);
}

// The size that the tolerance allows is doubled for as long as the ground in the node's first corner stays smooth.
bool MustSplit(u32 number, f32 tolerance, const TrnRoughness& roughness) {
    constexpr s32 mergeLimit = 6, splitLimit = 40;
    const u32 size = TrnTableNode(number).size;
    const u32 allowed = std::bit_floor(2 * u32(std::min(f32(size), tolerance * 2 / 3)) + 1);
    if (roughness[number] > splitLimit)
        return true;
    for (u32 parent = number, side = size; side > allowed; parent = 4 * parent + 1, side /= 2)
        for (u32 child = 4 * parent + 1; child <= 4 * parent + 4; ++child)
            if (roughness[parent] - (child < TRN_SPLIT_NODES ? roughness[child] : 0) > mergeLimit)
                return true;
    return false;
}

TrnPoint OnSide(u32 side, u32 along) {
    const u8 edge = side % 2 ? TRN_CHUNK_CELLS : 0;
    return side < TRN_NORTH ? TrnPoint{edge, u8(along)} : TrnPoint{u8(along), edge};
}

} // namespace

TrnSplits TrnChunkRefine(const TrnMap& map, const TrnVertex& chunk, const TrnRoughness& roughness, const Vec3& eye,
                         f32 factor) {
    const TrnRange vertices = TrnVerticesOf(chunk);
    f32 corners[4];
    for (u32 k = 0; k < 4; ++k)
        corners[k] = TrnLodTolerance(
            eye, map.Position(vertices.c0 + k % 2 * TRN_CHUNK_CELLS, vertices.r0 + k / 2 * TRN_CHUNK_CELLS), factor);
    TrnSplits splits;
    for (u32 n = 0; n < TRN_SPLIT_NODES; ++n) {
        if (n > 0 && !splits[(n - 1) / 4])
            continue;
        const f32 x = f32(TrnTableNode(n).x) / TRN_CHUNK_CELLS, y = f32(TrnTableNode(n).y) / TRN_CHUNK_CELLS;
        const f32 tolerance = std::lerp(std::lerp(corners[0], corners[1], x), std::lerp(corners[2], corners[3], x), y);
        splits[n] = MustSplit(n, tolerance, roughness);
    }
    return splits;
}

TrnMesh::TrnMesh(const TrnSplits& splits, const TrnBorders& ofNeighbours) : m_splits(splits) {
    std::bitset<TRN_CHUNK_VERTICES> own;
    const auto need = [&](const TrnPoint& p) { own[Bit(p)] = m_vertices[Bit(p)] = true; };
    for (u32 side = 0; side < TRN_SIDES; ++side)
        for (u32 bits = ofNeighbours[side]; bits; bits &= bits - 1)
            m_vertices[Bit(OnSide(side, MathLowBit(bits)))] = true;
    for (u32 n = 0; n < TRN_SPLIT_NODES; ++n)
        for (u32 i = 0; i < 9 && splits[n]; ++i)
            need(TrnTableNode(n).Point(i % 3, i / 3));

    for (u32 n = TRN_SPLIT_NODES; n-- > 0;) {     // the small squares first
        const TrnNode& node = TrnTableNode(n);
        const auto has = [&](u32 x, u32 y) { return m_vertices[Bit(node.Point(x, y))]; };
        if (splits[n] || !(has(0, 1) || has(2, 1) || has(1, 0) || has(1, 2)))
            continue;
        need(node.Point(1, 1));
        if (n == 0 || splits[(n - 1) / 4])
            continue;
        // Inside a leaf a square is cut towards the middle of its parent; the other two corners have to be there.
        const bool isCutDownwards = (n - 1) % 4 == 0 || (n - 1) % 4 == 3;
        need(node.Point(isCutDownwards ? 2 : 0, 0));
        need(node.Point(isCutDownwards ? 0 : 2, 2));
    }
    for (u32 side = 0; side < TRN_SIDES; ++side)
        for (u32 along = 1; along < TRN_CHUNK_CELLS; ++along)
            m_borders[side] |= u32(own[Bit(OnSide(side, along))]) << along;
}

const TrnMesh& TrnMesh::Full() {
    static const TrnMesh full(TrnSplits().set(), {});
    return full;
}

std::vector<u16> TrnMesh::BuildIndices() const {
    std::vector<u16> indices;
    Walk([](const TrnNode&) { return true; }, [&](const TrnTriangle& triangle) {
        for (const TrnPoint& corner : {triangle.apex, triangle.first, triangle.second})
            indices.push_back(TrnTableVertex(corner));
    });
    return indices;
}
