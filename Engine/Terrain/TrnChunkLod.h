#pragma once
#include "Engine/Terrain/TrnMap.h"
#include "Engine/Terrain/TrnTable.h"

#include <bitset>

// The level of detail of a chunk's mesh, and how the mesh joins its neighbours without cracks.

using TrnRoughness = std::array<u8, TRN_INNER_NODE_COUNT>;      // how much a node's ground differs from two triangles
TrnRoughness TrnComputeRoughness(const TrnMap& map, const TrnVertex& chunk);

using TrnSplits = std::bitset<TRN_INNER_NODE_COUNT>;            // the nodes that are split into their children
// A larger factor gives a finer mesh.
TrnSplits TrnChunkRefine(const TrnMap& map, const TrnVertex& chunk, const TrnRoughness& roughness, const Vec3& camera,
                         f32 factor);

enum TrnSide : u32 { TRN_WEST, TRN_EAST, TRN_NORTH, TRN_SOUTH, TRN_SIDE_COUNT };
constexpr u32 TrnOppositeSide(u32 side) { return side ^ 1; }
using TrnBorders = std::array<u32, TRN_SIDE_COUNT>;             // bit n: the vertex after n cells along that side

// A triangle is halved if the middle of its longest side is a vertex of the mesh. Each vertex requires two coarser
// ones. These can be on the edge of a node, and then belong to the neighbouring node or chunk, too. Neighbouring meshes
// are therefore rebuilt in turn, each with the vertices that the others require. This comes to an end, because vertices
// only ever require coarser ones.
class TrnMesh {
public:
    TrnMesh() = default;
    TrnMesh(const TrnSplits& splits, const TrnBorders& neighbourBorders);
    static const TrnMesh& Full();                 // every cell has two triangles

    const TrnBorders& Borders() const { return m_borders; }     // vertices that the neighbours need, too
    std::vector<u16> BuildIndices() const;
    bool operator==(const TrnMesh&) const = default;

    // Calls visit(triangle) for all triangles in the nodes for which accepts(node) returns true.
    template <typename Accepts, typename Visit>
    void Walk(Accepts accepts, Visit visit, u32 index = 0) const {
        const TrnNode& node = TrnTableNode(index);
        if (!accepts(node))
            return;
        if (index < TRN_INNER_NODE_COUNT && m_splits[index]) {
            for (u32 i = 0; i < 4; ++i)
                Walk(accepts, visit, TrnTableChildInOrder(index, i));
        } else {
            for (u32 i = 0; i < 2; ++i)
                WalkTriangle(node.Root(i), 0, visit);
        }
    }

private:
    static u32 VertexBit(const TrnPoint& p) { return p.y * TRN_VERTICES_PER_SIDE + p.x; }

    template <typename Visit>
    void WalkTriangle(const TrnTriangle& triangle, u32 level, Visit& visit) const {
        if (!triangle.CanSplit() || !m_vertices[VertexBit(triangle.Middle())])
            return visit(triangle);
        for (u32 i = 0; i < 2; ++i)
            WalkTriangle(triangle.Child(i, level), level + 1, visit);
    }

    TrnSplits  m_splits;
    std::bitset<TRN_CHUNK_VERTEX_COUNT> m_vertices;             // those of the mesh
    TrnBorders m_borders{};
};
