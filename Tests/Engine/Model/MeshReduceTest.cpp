/*
 * Reduces small generated meshes and checks which triangles, vertices and open edges remain.
 * MakeSheet builds a grid and bends it with a function from texture coordinates to positions.
 * Reduction replaces the index list but leaves the vertices where they are, so a vertex can still
 * be found by its old number afterwards.
 */
#include "Engine/Model/MeshReduce.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

namespace {

struct Corner { Vec3 position; Vec2 uv; };

struct Mesh {
    std::vector<Corner> vertices;
    std::vector<u16> indices;

    // The view points into `vertices`, so it must not outlive a change of that vector. The format
    // flags have to match the layout of Corner.
    MeshView View() const {
        return {GR_FVF_POSITION | GR_FVF_TEX0,
                {reinterpret_cast<const u8*>(vertices.data()), vertices.size() * sizeof(Corner)}, indices};
    }
    // Built from the present indices on each call. Corners up to 0.1 apart are welded: the first
    // test joins two at a distance of 0.09, but not at 0.11.
    MeshAdjacency Adjacency() const { return MeshReduceAdjBuild(View(), 0.1f); }
    f32 GetArea() const {
        f32 sum = 0;
        for (size_t i = 0; i < indices.size(); i += 3)
            sum += MeshTriangleArea(vertices[indices[i]].position, vertices[indices[i + 1]].position,
                                    vertices[indices[i + 2]].position);
        return sum;
    }
    // Counts after welding, so that a seam, where vertices are doubled for their texture
    // coordinates, isn't taken for a hole.
    u32 CountOpenEdges() const { return u32(std::ranges::count(Adjacency().weldedNeighbours, MeshAdjacency::NONE)); }
    void ReduceToError(f32 cost, const std::vector<u16>& locked = {}) {
        indices = MeshReduceToError(View(), locked, Adjacency(), cost);
    }
};

// Returns a grid of squares. `getPosition` returns the position for each texture coordinate. Both run from 0 to 1.
template <typename GetPosition>
Mesh MakeSheet(u32 columns, u32 rows, GetPosition getPosition) {
    Mesh mesh;
    for (u32 y = 0; y <= rows; ++y)
        for (u32 x = 0; x <= columns; ++x) {
            const Vec2 uv{f32(x) / f32(columns), f32(y) / f32(rows)};
            mesh.vertices.push_back({getPosition(uv), uv});
        }
    for (u32 y = 0; y < rows; ++y)
        for (u32 x = 0; x < columns; ++x) {
            // With 16 columns, a row has 17 vertices, so square (2, 1) has a = 19 and b = 36. Its
            // triangles 19, 20, 36 and 36, 20, 37 run through their common edge in opposite
            // directions, as neighbours must.
            const u32 a = y * (columns + 1) + x, b = a + columns + 1;
            for (u32 index : {a, a + 1, b, b, a + 1, b + 1})
                mesh.indices.push_back(u16(index));
        }
    return mesh;
}
// The first and last columns meet, and the whole first row lies at one pole, the last row at the
// other. The ball is therefore closed by position, but not by vertex number.
Vec3 MakeBallPoint(const Vec2& uv) {
    constexpr f32 radius = 50;
    const f32 around = TURN * uv.x, down = PI * uv.y;
    return Vec3{std::sin(down) * std::cos(around), std::sin(down) * std::sin(around), std::cos(down)} * radius;
}
Vec3 MakeFlatPoint(const Vec2& uv) { return {uv.x * 100, uv.y * 100, 0}; }

}  // namespace

TEST(MeshReduceAdj, FindsNeighboursBySharedVerticesAndPositions) {
    // Two triangles with a common edge. They first share its vertices, and then use copies of them.
    Mesh mesh{
        {{{0, 0, 0}, {}}, {{9, 0, 0}, {}}, {{0, 9, 0}, {}}, {{9, 9, 0}, {}}, {{9, 0, 0.09f}, {}}, {{0, 9, 0}, {}}},
        {0, 1, 2, 2, 1, 3}};
    constexpr s32 NONE = MeshAdjacency::NONE;
    // Entry 3 * t + e belongs to the edge that starts at corner e of triangle t. Entry 1 is the
    // edge from 1 to 2, which leads to triangle 1, and entry 3 leads back to triangle 0.
    EXPECT_EQ(mesh.Adjacency().neighbours, (std::vector<s32>{NONE, 1, NONE, 0, NONE, NONE}));
    EXPECT_EQ(mesh.Adjacency().groups, (std::vector<std::vector<u16>>{{1, 4}, {2, 5}}));
    mesh.indices = {0, 1, 2, 5, 4, 3};
    EXPECT_EQ(mesh.Adjacency().neighbours, std::vector<s32>(6, NONE));
    EXPECT_EQ(mesh.Adjacency().weldedNeighbours, (std::vector<s32>{NONE, 1, NONE, 0, NONE, NONE}));
    mesh.indices = {0, 1, 2, 1, 2, 3};            // the second triangle faces the other way
    EXPECT_EQ(mesh.Adjacency().weldedNeighbours, std::vector<s32>(6, NONE));
    mesh.vertices[4].position.z = 0.11f;
    EXPECT_EQ(mesh.Adjacency().groups, (std::vector<std::vector<u16>>{{2, 5}}));
}

TEST(MeshReduce, FlatAreasAreReducedFirst) {
    // Raises a single vertex, number 17 * 8 + 8. The exact comparison works because 8 / 16 has no
    // rounding error.
    Mesh mesh = MakeSheet(16, 16, [](const Vec2& uv) {
        const f32 peak = uv == Vec2{0.5f, 0.5f} ? 20 : 0;
        return Vec3{uv.x * 100, uv.y * 100, peak};
    });
    const f32 area = mesh.GetArea();
    mesh.ReduceToError(3);
    EXPECT_LT(mesh.indices.size(), 16u * 16 * 6 / 4);
    EXPECT_NEAR(mesh.GetArea(), area, area * 0.02f);
    const std::set<u16> remainingVertices(mesh.indices.begin(), mesh.indices.end());
    for (u16 corner : {0, 16, 17 * 16, 17 * 17 - 1, 17 * 8 + 8})
        EXPECT_TRUE(remainingVertices.contains(corner)) << corner;
}

TEST(MeshReduce, ClosedMeshesStayClosed) {
    Mesh mesh = MakeSheet(24, 16, MakeBallPoint);    // its texture has a seam from pole to pole
    const f32 area = mesh.GetArea();
    const u32 triangleCount = u32(mesh.indices.size() / 3);
    mesh.indices = MeshReduceToCount(mesh.View(), {}, mesh.Adjacency(), triangleCount / 3);
    // The sheet has 24 * 16 * 2 = 768 triangles and the goal is 256. Anything between 128 and 384
    // is accepted.
    EXPECT_LT(mesh.indices.size() / 3, triangleCount / 2);
    EXPECT_GT(mesh.indices.size() / 3, triangleCount / 6);
    EXPECT_EQ(mesh.CountOpenEdges(), 0u);
    EXPECT_NEAR(mesh.GetArea(), area, area * 0.15f);
}

TEST(MeshReduce, LockedVerticesAreKept) {
    Mesh mesh = MakeSheet(12, 12, MakeFlatPoint);
    const std::vector<u16> locked{5, 40, 41, 100, 168};
    mesh.ReduceToError(20, locked);
    for (u16 vertex : locked)
        EXPECT_TRUE(std::ranges::count(mesh.indices, vertex)) << vertex;
    EXPECT_LT(mesh.indices.size(), 100u);
}

TEST(MeshReduce, MeshIsUnchangedIfNothingNeedsToBeReduced) {
    Mesh mesh = MakeSheet(4, 4, MakeFlatPoint);
    const std::vector<u16> before = mesh.indices;
    mesh.ReduceToError(0);
    EXPECT_EQ(mesh.indices, before);
    const u32 triangleCount = u32(before.size() / 3);
    EXPECT_EQ(MeshReduceToCount(mesh.View(), {}, mesh.Adjacency(), triangleCount), before);
    // The goal isn't an exact count: asking for 31 of the 32 triangles leaves the mesh as it is.
    EXPECT_EQ(MeshReduceToCount(mesh.View(), {}, mesh.Adjacency(), triangleCount - 1), before);
}
