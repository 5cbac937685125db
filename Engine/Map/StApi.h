#pragma once
#include "Engine/Map/PrApi.h"

#include <unordered_map>

// The objects that block the line of sight: solid parts of props and plants. Those that have a key, such as gates, can
// be opened.

class MsReader;
enum SightMask : u32 { SIGHT_CAMERA = 0x4, SIGHT_SOUND = 0x8 };

class Sight {
public:
    bool Import(std::span<const u8> data);

    // Returns the part of the segment before the first obstacle, from 0 to 1. A mask of 0 means SIGHT_SOUND.
    f32  TestSegment(const Vec3& from, const Vec3& to, u32 mask, f32 radius = 0);
    void SetKeyState(u32 key, u32 state);

private:
    struct Solid {                                // a convex shape: the space behind all of its planes
        u32 flags;
        std::vector<Plane> planes;
    };
    struct Blocker {
        Vec3 ToLocal(const Vec3& point) const;    // converts a point to the space of the shape

        u32 shape;
        f32 toLocal[3][4];
        u32 key, state = 0;
        u32 query = 0;                            // last query that tested the blocker
    };
    // A node is the whole map, a half of it, a quarter and so on. The root is split along x, its children along y.
    struct Node {
        u32 low = 0, high = 0;                    // children; 0 if there is none
        f32 split = 0;
        std::vector<u32> blockers;
    };
    struct Query { Vec3 from, to; u32 mask; f32 radius; f32 nearest; };

    bool ReadTree(std::span<const u8> blob);
    bool ReadNode(MsReader reader, Node& node, u32 (&children)[2]) const;
    bool ReadBlockers(std::span<const u8> blob, std::span<const u8> shapes);
    bool ReadShape(std::span<const u8> shapes, u32 offset);
    struct Segment { Vec3 from, to; };
    struct SplitSegment { Segment low, high; };
    static SplitSegment CutSegment(const Segment& segment, f32 fromSide, f32 toSide);
    void Walk(u32 node, const Segment& segment, bool isAlongX, f32 radius, Query& query);
    void TestBlockers(const Node& node, Query& query);
    void Test(Blocker& blocker, Query& query) const;

    std::vector<Node> m_nodes;
    std::vector<Blocker> m_blockers;
    std::vector<std::vector<Solid>> m_shapes;
    std::unordered_map<u32, u32> m_shapeIndices;  // by their offset in the file
    u32 m_query = 0;
};

// Reads the solid parts of a model. Returns false if its file is missing.
struct ModelCollisionShapes;
using SightSolidReader = bool (*)(const char16_t* model, ModelCollisionShapes& shapes);
bool StReadFileSolids(const char16_t* model, ModelCollisionShapes& shapes);

// Computes the Sight chunk from the objects on the map. Like PropsBloat, sets `isComplete` to false if a model's file
// is missing.
bool StBloat(const Rect& mapRect, std::span<const u8> stripped, const std::vector<PropSummary>& objects,
             TArray<u8>& out, bool& isComplete, SightSolidReader readSolids = StReadFileSolids);
