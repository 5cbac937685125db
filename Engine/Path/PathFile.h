#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Services/MsChunk.h"

// The path chunk of a map:
//
//     bloated                                              as it is shipped
//     u32 signature, version, stamp                        u32 signature, u8 version, u32 stamp
//     7    u16 count, f32 x, y: points on the ground       the same
//     8    u32 count, a PathFileMap for each plane
//     12   u16 count, u16 the prop of each plane
//     13   PathObstacleGrid
//     14   u32 checksum of 8 and 13 as the servers have    the same
//          them, u8 whether ours differ
//     255

namespace IPath {

constexpr u32 FILE_SIGNATURE = 0xEEFE704C, FILE_VERSION = 12;
enum FileTag : u8 { TAG_SEEDS = 7, TAG_MAPS = 8, TAG_PROPS = 12, TAG_OBSTACLES = 13, TAG_CHECKSUM = 14, TAG_END = 255 };

// One plane: its counts under tag 0, then each of these under its tag. Indices count within it.
struct PathFileMap {
    static constexpr u16 NO_PORTAL = 0xFFFF;
    struct Trapezoid {
        u32 above[2], below[2];                   // from left to right; -1 none
        u16 leftPortal, rightPortal;
        f32 top, bottom, topLeft, topRight, bottomLeft, bottomRight;
    };
    // A child is -1 or a node's kind in the highest two bits and its index. The root is the first node of its kind.
    static constexpr u32 KIND_SHIFT = 30;
    struct SegmentNode { u32 start, end, children[2]; };        // vertices; right and left of its direction
    struct PointNode { u32 vertex, above, below; };
    // One side of a seam. The other one is the portal with that number in the other plane.
    struct [[gnu::packed]] Portal {
        static constexpr u8 CLOSED = 0x4;
        u16 count, first;                         // in the lists
        u16 otherPlane, number;
        u8  flags;
    };
    static constexpr u32 MOST_AT_PORTAL = 1023;

    std::vector<Vec2>        seeds;               // 11
    std::vector<Vec2>        vertices;            // 1
    std::vector<Trapezoid>   trapezoids;          // 2
    u8                       rootKind = 2;        // 3
    std::vector<SegmentNode> segmentNodes;        // 4
    std::vector<PointNode>   pointNodes;          // 5
    std::vector<u32>         leaves;              // 6: trapezoids
    std::vector<u32>         portalLists;         // 10: trapezoids
    std::vector<Portal>      portals;             // 9

    bool Read(MsReader& reader);                  // only the form is checked
    void Write(TArray<u8>& out) const;
};

} // namespace IPath
