#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Services/MsChunk.h"

// The path chunk of a map consists of a signature and tagged parts. Published maps contain the stripped format, from
// which the client computes the bloated one:
//
//     tag  bloated                                         stripped
//          u32 signature, version, stamp                   u32 signature, u8 version, u32 stamp
//     7    u16 count, f32 x, y: seeds on the ground        the same
//     8    u32 count, a PathFileMap for each plane         -
//     12   u16 count, u16 prop of each plane               -
//     13   PathObstacleGrid                                -
//     14   u32 checksum of parts 8 and 13 on the servers,  the same
//          u8: 1 if the computed parts are different
//     255  end                                             the same

namespace IPath {

constexpr u32 FILE_SIGNATURE = 0xEEFE704C, FILE_VERSION = 12;
enum FileTag : u8 { TAG_SEEDS = 7, TAG_MAPS = 8, TAG_PROPS = 12, TAG_OBSTACLES = 13, TAG_CHECKSUM = 14, TAG_END = 255 };

// The data of a plane. Each list is a part with its own tag. The first part contains the lengths of the lists. All
// indices are relative to this plane.
struct PathFileMap {
    enum Tag : u8 {                               // in the order of the file
        COUNTS = 0, SEEDS = 11, VERTICES = 1, TRAPEZOIDS = 2, ROOT_KIND = 3, SEGMENT_NODES = 4, POINT_NODES = 5,
        LEAVES = 6, PORTAL_LISTS = 10, PORTALS = 9,
    };
    static constexpr u16 NO_PORTAL = 0xFFFF;
    struct Trapezoid {
        u32 above[2], below[2];                   // neighbours, from left to right; -1: none
        u16 leftPortal, rightPortal;
        f32 top, bottom, topLeft, topRight, bottomLeft, bottomRight;
    };
    // The trapezoid that contains a point is found in a tree of nodes. A child is -1 if there is none. Otherwise, its
    // highest two bits are the kind of node (0: segment, 1: point, 2: leaf), and the others are the node's index. The
    // root is the first node of its kind.
    static constexpr u32 KIND_SHIFT = 30;
    struct SegmentNode { u32 start, end, children[2]; };        // vertices; right and left of the segment's direction
    struct PointNode { u32 vertex, above, below; };
    // A portal is one side of a seam. The other side is the portal with the same number on the other plane.
    struct [[gnu::packed]] Portal {
        static constexpr u8 CLOSED = 0x4;
        u16 count, first;                         // the range in `portalLists`
        u16 otherPlane, number;
        u8  flags;
    };
    static constexpr u32 MAX_PORTAL_TRAPEZOIDS = 1023;

    std::vector<Vec2>        seeds;
    std::vector<Vec2>        vertices;
    std::vector<Trapezoid>   trapezoids;
    u8                       rootKind = 2;
    std::vector<SegmentNode> segmentNodes;
    std::vector<PointNode>   pointNodes;
    std::vector<u32>         leaves;              // trapezoids
    std::vector<u32>         portalLists;         // the trapezoids at the first portal, at the second one ...
    std::vector<Portal>      portals;

    bool Read(MsReader& reader);                  // doesn't check the values
    void Write(TArray<u8>& out) const;
};

} // namespace IPath
