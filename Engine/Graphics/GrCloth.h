#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>

// Cloth: a piece of a model that hangs from some of its matrices and follows wind, weight and the model's movement.

enum GrClothFlags : u32 {
    GR_CLOTH_DOUBLE_SIDED = 0x1,
    GR_CLOTH_UNIT_NORMALS = 0x2,                  // else each normal is as long as the area around it
    GR_CLOTH_BLENDED = 0x4,                       // every particle has a matrix, not only the pinned ones
};

struct GrClothDesc {
    u32 texSetCount;                              // 1 to 4
    u32 vertexCount;
    const void* vertices;                         // position and texture coordinates, all floats
    std::span<const u16> indices;                 // triangles
    u32 pinnedCount;                              // the first particles hang from matrices
    const u32* matrices;                          // of the pinned particles or, when blended, of all; null: the first
    std::span<const u32> groupMatrixCounts;       // matrix groups as geosets have them
    std::span<const u32> groupMatrices;
    u32 flags;                                    // GrClothFlags
};

struct GrClothConstraint {
    u16 first, second;
    f32 length;                                   // at rest, in the model's units
};

// A particle of the full level that the coarse one lacks, as a mixture of three that it has.
struct GrClothRefine {
    f32 weights[3];
    u16 particles[3];
};

enum class GrClothCollider : u32 {
    HalfCylinder,                                 // only ahead of its point
    Plane,
    Sphere,
};

HGrCloth GrClothCreate(const GrClothDesc& desc);
void GrClothSetConstraints(HGrCloth cloth, u32 level, std::span<const GrClothConstraint> constraints);
// The first `particleCount` particles with triangles of their own; `refine` has an entry for each of the others.
void GrClothAddCoarseLevel(HGrCloth cloth, u32 particleCount, std::span<const u16> indices,
                           std::span<const GrClothRefine> refine);
// Point and direction are in the space of the model's matrix.
void GrClothAddCollider(HGrCloth cloth, GrClothCollider kind, u32 matrix, const Vec3& point, const Vec3& direction,
                        f32 radius);
// For each particle that isn't pinned: 0 follows the simulation, 1 the model.
void GrClothSetBlendWeights(HGrCloth cloth, std::span<const f32> weights);
void GrClothSetLevel(HGrCloth cloth, u32 level);

// Moves the cloth on by at most one step of 1/30 s. The acceleration is in units per second squared.
void GrClothStep(HGrCloth cloth, u32 iterations, f32 seconds, HGrModel model, u32 part, const Vec3& acceleration,
                 f32 inertia);
void GrClothEnable(bool on);                      // for all cloths: off, they neither move nor are drawn
