#pragma once
#include "Base/rtl/File.h"
#include "Engine/Model/MdlApi.h"

// What can be walked on and bumped into. A model file keeps a stream of outlines and shapes for the map, which reads
// them without a model, and meshes for rays, numbered from 1.

HFile ModelOpenCollision(const char16_t* name, u32* error = nullptr);

struct ModelCollisionPoint {                      // outlines: each point but the last of a chain begins a wall
    u8   plane;                                   // 0 the ground, else a surface of the model that one can walk on
    u8   flags;                                   // 1: a lone point, 2: the end of a chain, 0x18: sides of a way
    u8   link;                                    // 0, or the number of the way that begins here
    u8   targetPlane;                             // where that leads
    Vec3 position;
};
struct ModelBounds { u32 index; ModelFileVector size; };
struct ModelCollisionData {
    u32 kindFlags = 0, classFlags = 0;            // as ModelGetDefinitionFlags and ModelGetClassFlags
    std::vector<ModelCollisionPoint> points;
    std::vector<ModelBounds> bounds;
};
// Adds what the stream holds.
void ModelReadCollisionData(HFile file, ModelCollisionData& out);

// Each shape is the space behind all of its planes.
struct ModelCollisionShapes {
    std::vector<u32> flags;                       // 4 and 8 alone, or 12 to 14
    std::vector<u32> planeCounts;
    std::vector<Plane> planes;
};
void ModelReadCollisionShapes(HFile file, ModelCollisionShapes& out);

// Straight down from 12,000 above the point, in world space. With a radius it is where a sphere comes to rest.
bool ModelGetGroundHeight(HModel model, const Vec3& point, u32 mesh, f32 radius, f32& height);
// The triangles above and below the point as a geoset. True when it was made anew, which the hash saves.
bool ModelBuildSurfaceGeoset(HModel model, const Vec3& point, u32 mesh, f32 radius, HGrGeoset& geoset, u32& hash);
// The number of the nearest mesh that is hit, or 0. A hit shortens the distance.
u32  ModelIntersectRay(HModel model, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance);
