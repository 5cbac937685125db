#pragma once
#include "Base/rtl/File.h"
#include "Engine/Model/MdlApi.h"

// Collision data of models: surfaces that characters can walk on, and obstacles. Each model file has a stream with
// outlines and shapes, which the map reads without creating a model. It also has meshes, numbered from 1, which are
// tested against rays.

HFile ModelOpenCollision(const char16_t* name, u32* error = nullptr);

// Outlines are chains of points. Each point begins a wall, except for the last one of a chain.
struct ModelCollisionPoint {
    u8   plane;                                   // 0: the ground, else a walkable surface of the model
    u8   flags;                                   // 1: a single point, 2: the end of a chain, 0x18: sides of a link
    u8   link;                                    // 0, or the number of the link to another surface that begins here
    u8   targetPlane;                             // the surface to which the link leads
    Vec3 position;
};
struct ModelBounds { u32 index; ModelExtent size; };
struct ModelCollisionData {
    u32 kindFlags = 0, classFlags = 0;            // the results of ModelGetDefinitionFlags and ModelGetClassFlags
    std::vector<ModelCollisionPoint> points;
    std::vector<ModelBounds> bounds;
};
// Adds the contents of the stream to `out`.
void ModelReadCollisionData(HFile file, ModelCollisionData& out);

// Flags that say what a collision shape blocks, and when.
enum ModelShapeFlags : u32 {
    MODEL_SHAPE_ONLY_IN_STATE_1 = 0x1,            // only blocks while the prop is in this state
    MODEL_SHAPE_ONLY_IN_STATE_2 = 0x2,
    MODEL_SHAPE_BLOCKS_CAMERA = 0x4,
    MODEL_SHAPE_BLOCKS_SOUND = 0x8,
};
// Convex shapes. Each one is the space behind all of its planes.
struct ModelCollisionShapes {
    std::vector<u32> flags;                       // ModelShapeFlags
    std::vector<u32> planeCounts;
    std::vector<Plane> planes;
};
void ModelReadCollisionShapes(HFile file, ModelCollisionShapes& out);

// Looks straight down from 12,000 units above `point`, in world space. `height` receives the height of the first
// surface or, with a radius, the height at which a sphere comes to rest on it. Returns false if there is no surface.
bool ModelGetGroundHeight(HModel model, const Vec3& point, u32 mesh, f32 radius, f32& height);
// Creates a geoset from the triangles above and below the point. Returns false if the current geoset already has the
// same triangles, according to `hash`.
bool ModelBuildSurfaceGeoset(HModel model, const Vec3& point, u32 mesh, f32 radius, HGrGeoset& geoset, u32& hash);
// Returns the number of the nearest mesh that the ray hits, or 0. `distance` is the ray's maximum length, and receives
// the distance of the hit.
u32  ModelIntersectRay(HModel model, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance);
