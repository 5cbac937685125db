#pragma once
#include "Engine/Terrain/TrnTypes.h"

// The trees from which the meshes of all chunks are built. A quadtree divides the chunk into squares, whose sizes set
// the level of detail. A square that isn't divided further consists of two triangles. These are halved, repeatedly if
// necessary, where a finer neighbour requires it.

struct TrnPoint {                                 // a vertex, relative to the first one of its chunk
    u8 x, y;
    bool operator==(const TrnPoint&) const = default;
};

constexpr u32 TRN_VERTICES_PER_SIDE = TRN_CHUNK_CELLS + 1;
constexpr u32 TRN_CHUNK_VERTEX_COUNT = TRN_VERTICES_PER_SIDE * TRN_VERTICES_PER_SIDE;
// Returns the vertex's index in the geoset of a chunk. Coarse meshes only use the first vertices.
u16 TrnTableVertexIndex(const TrnPoint& point);

struct TrnTriangle {                              // with a right angle at its apex; clockwise if y points up
    TrnPoint apex, first, second;

    bool CanSplit() const { return (first.x + second.x) % 2 == 0 && (first.y + second.y) % 2 == 0; }
    TrnPoint Middle() const { return {u8((first.x + second.x) / 2), u8((first.y + second.y) / 2)}; }
    TrnTriangle Child(u32 which, u32 level) const {             // `level` is that of this triangle; roots have level 0
        return (which + level) % 2 ? TrnTriangle{Middle(), apex, first} : TrnTriangle{Middle(), second, apex};
    }
};

// The squares. Node 0 is the whole chunk. The children of node n are 4n + 1 to 4n + 4: top left, top right, bottom
// left, bottom right. Single cells come last, after all inner nodes.
constexpr u32 TRN_INNER_NODE_COUNT = 341, TRN_NODE_COUNT = 1365;
struct TrnNode {
    u8 x, y, size;

    TrnPoint Point(u32 halvesX, u32 halvesY) const { return {u8(x + halvesX * size / 2), u8(y + halvesY * size / 2)}; }
    TrnTriangle Root(u32 which) const {           // the square is cut from its top right to its bottom left corner
        return which ? TrnTriangle{Point(2, 2), Point(0, 2), Point(2, 0)}
                     : TrnTriangle{Point(0, 0), Point(2, 0), Point(0, 2)};
    }
};
const TrnNode& TrnTableNode(u32 node);
// Returns a child of a node by its index along a closed curve through the chunk. Triangles that are drawn in this order
// share vertices with the previous ones, which the graphics card still has in its cache.
u32 TrnTableChildInOrder(u32 node, u32 index);
