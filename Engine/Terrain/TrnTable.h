#pragma once
#include "Engine/Terrain/TrnTypes.h"

// The two trees that all chunks are meshed with: one of squares, whose leaves set the level of detail, and within each
// leaf one of triangles that are halved where a finer neighbour needs it.

struct TrnPoint {                                 // a vertex, in cells from the chunk's first one
    u8 x, y;
    bool operator==(const TrnPoint&) const = default;
};

constexpr u32 TRN_CHUNK_SIDE = TRN_CHUNK_CELLS + 1, TRN_CHUNK_VERTICES = TRN_CHUNK_SIDE * TRN_CHUNK_SIDE;
// Its place in the chunk's geoset. Coarse meshes use only the first ones.
u16 TrnTableVertex(const TrnPoint& point);

struct TrnTriangle {                              // right-angled at its apex; clockwise when y points up
    TrnPoint apex, first, second;

    bool CanSplit() const { return (first.x + second.x) % 2 == 0 && (first.y + second.y) % 2 == 0; }
    TrnPoint Middle() const { return {u8((first.x + second.x) / 2), u8((first.y + second.y) / 2)}; }
    TrnTriangle Child(u32 which, u32 level) const {             // of a triangle of that level; roots have level 0
        return (which + level) % 2 ? TrnTriangle{Middle(), apex, first} : TrnTriangle{Middle(), second, apex};
    }
};

// Node 0 is the whole chunk. The children of node n are 4n + 1 to 4n + 4: top left, top right, bottom left, bottom
// right. Single cells come last.
constexpr u32 TRN_SPLIT_NODES = 341, TRN_NODES = 1365;
struct TrnNode {
    u8 x, y, size;

    TrnPoint Point(u32 halvesX, u32 halvesY) const { return {u8(x + halvesX * size / 2), u8(y + halvesY * size / 2)}; }
    TrnTriangle Root(u32 which) const {           // cut from the top right to the bottom left corner
        return which ? TrnTriangle{Point(2, 2), Point(0, 2), Point(2, 0)}
                     : TrnTriangle{Point(0, 0), Point(2, 0), Point(0, 2)};
    }
};
const TrnNode& TrnTableNode(u32 node);
// The children of a node along a closed curve through the chunk, on which a graphics card meets the same vertices soon
// again
u32 TrnTableChildInOrder(u32 node, u32 index);
