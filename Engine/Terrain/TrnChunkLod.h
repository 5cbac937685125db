#pragma once
#include "Engine/Terrain/TrnMap.h"
#include "Engine/Terrain/TrnTable.h"

#include <bitset>

// How fine the mesh of a chunk is, and how it joins its neighbours without cracks.

using TrnRoughness = std::array<u8, TRN_SPLIT_NODES>;           // how far a node's ground strays from two triangles
TrnRoughness TrnComputeRoughness(const TrnMap& map, const TrnVertex& chunk);

using TrnSplits = std::bitset<TRN_SPLIT_NODES>;                 // the nodes that have children
// A larger factor gives a finer mesh.
TrnSplits TrnChunkRefine(const TrnMap& map, const TrnVertex& chunk, const TrnRoughness& roughness, const Vec3& eye,
                         f32 factor);

enum TrnSide : u32 { TRN_WEST, TRN_EAST, TRN_NORTH, TRN_SOUTH, TRN_SIDES };
constexpr u32 TrnFacing(u32 side) { return side ^ 1; }
using TrnBorders = std::array<u32, TRN_SIDES>;    // bit n: the vertex n cells along that side

// A triangle is halved when the middle of its long side is a vertex of the mesh. Each vertex needs two coarser ones,
// which may lie on the edge of its leaf, and then belong to the next leaf or chunk too. As the need always goes from
// fine to coarse, neighbours that take turns in making their meshes from each other's borders come to rest.
class TrnMesh {
public:
    TrnMesh() = default;
    TrnMesh(const TrnSplits& splits, const TrnBorders& ofNeighbours);
    static const TrnMesh& Full();

    const TrnBorders& Borders() const { return m_borders; }     // what it needs itself, and so asks of its neighbours
    std::vector<u16> BuildIndices() const;
    bool operator==(const TrnMesh&) const = default;

    // visit(triangle) within the nodes for which wants(node) holds
    template <typename Wants, typename Visit>
    void Walk(Wants wants, Visit visit, u32 number = 0) const {
        const TrnNode& node = TrnTableNode(number);
        if (!wants(node))
            return;
        const bool isSplit = number < TRN_SPLIT_NODES && m_splits[number];
        for (u32 i = 0; i < (isSplit ? 4 : 2); ++i)
            isSplit ? Walk(wants, visit, TrnTableChildInOrder(number, i)) : WalkTriangle(node.Root(i), 0, visit);
    }

private:
    static u32 Bit(const TrnPoint& p) { return p.y * TRN_CHUNK_SIDE + p.x; }

    template <typename Visit>
    void WalkTriangle(const TrnTriangle& triangle, u32 level, Visit& visit) const {
        if (!triangle.CanSplit() || !m_vertices[Bit(triangle.Middle())])
            return visit(triangle);
        for (u32 i = 0; i < 2; ++i)
            WalkTriangle(triangle.Child(i, level), level + 1, visit);
    }

    TrnSplits  m_splits;
    std::bitset<TRN_CHUNK_VERTICES> m_vertices;
    TrnBorders m_borders{};
};
