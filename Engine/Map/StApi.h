#pragma once
#include "Engine/Map/PrApi.h"

#include <unordered_map>

// What blocks the line of sight: solid parts of props and of what grows in zones. A blocker that has a key can be
// opened.

enum SightMask : u32 { SIGHT_CAMERA = 0x4, SIGHT_SOUND = 0x8 };

class Sight {
public:
    bool Import(std::span<const u8> data);

    // The fraction of the way to the first thing that blocks it, or 1. A mask of 0 means sound.
    f32  TestSegment(const Vec3& from, const Vec3& to, u32 mask, f32 radius = 0);
    void SetKeyState(u32 key, u32 state);

private:
    struct Solid {                                // the space behind all its planes
        u32 flags;
        std::vector<Plane> planes;
    };
    struct Blocker {
        u32 shape;
        f32 toLocal[3][4];
        u32 key, state = 0;
        u32 query = 0;                            // the last one that met it
    };
    // a half, a quarter ... of the map; the halves of the first lie side by side
    struct Node {
        u32 low = 0, high = 0;                    // 0: nothing there
        f32 split = 0;
        std::vector<u32> blockers;
    };
    struct Query { Vec3 from, to; u32 mask; f32 radius; f32 nearest; };

    bool ReadTree(std::span<const u8> blob);
    bool ReadBlockers(std::span<const u8> blob, std::span<const u8> shapes);
    bool ReadShape(std::span<const u8> shapes, u32 offset);
    void Walk(u32 node, Vec3 from, Vec3 to, bool isAlongX, f32 radius, Query& query);
    void Test(Blocker& blocker, Query& query) const;

    std::vector<Node> m_nodes;
    std::vector<Blocker> m_blockers;
    std::vector<std::vector<Solid>> m_shapes;
    std::unordered_map<u32, u32> m_shapeAt;       // by the offset in the file
    u32 m_query = 0;
};

// A model's solid parts, which are those of its file unless somebody else knows them. False: they aren't there yet.
struct ModelCollisionShapes;
using StReadSolids = bool (*)(const char16_t* model, ModelCollisionShapes& out);
bool StReadFileSolids(const char16_t* model, ModelCollisionShapes& out);

// From what stands on the map. `isComplete` as for the props.
bool StBloat(const Rect& mapRect, std::span<const u8> stripped, const std::vector<PropSummary>& things, TArray<u8>& out,
             bool& isComplete, StReadSolids readSolids = StReadFileSolids);
