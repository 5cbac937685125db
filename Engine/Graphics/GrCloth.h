#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>

// Cloth: a part of a model that hangs from some of the model's matrices. It is moved by wind, gravity and the model.

enum GrClothFlags : u32 {
    GR_CLOTH_DOUBLE_SIDED = 0x1,
    GR_CLOTH_UNIT_NORMALS = 0x2,                  // otherwise, the normals of larger triangles are longer
    GR_CLOTH_BLENDED = 0x4,                       // every particle has a matrix, not only the pinned ones
};

struct GrClothDesc {
    u32 texSetCount;                              // 1 to 4
    u32 vertexCount;
    const void* vertices;                         // position and texture coordinates, all floats
    std::span<const u16> indices;                 // triangles
    u32 pinnedCount;                              // this many of the first particles are attached to matrices
    const u32* matrices;                          // of the pinned particles, or of all if blended; null: the first
    std::span<const u32> groupMatrixCounts;       // matrix groups as in GrGeo.h
    std::span<const u32> groupMatrices;
    u32 flags;                                    // GrClothFlags
};

struct GrClothConstraint {
    u16 first, second;
    f32 length;                                   // at rest, in the model's units
};

// A particle that only the full level has. Its position is a weighted mean of three particles of the coarse level.
struct GrClothRefine {
    f32 weights[3];
    u16 particles[3];
};

enum class GrClothCollider : u32 {
    HalfCylinder,                                 // extends from its point in one direction
    Plane,
    Sphere,
};

HGrCloth GrClothCreate(const GrClothDesc& desc);
void GrClothSetConstraints(HGrCloth cloth, u32 level, std::span<const GrClothConstraint> constraints);
// Adds a level that has only the first `particleCount` particles. `refine` has an entry for each of the others.
void GrClothAddCoarseLevel(HGrCloth cloth, u32 particleCount, std::span<const u16> indices,
                           std::span<const GrClothRefine> refine);
// The point and the direction are relative to the model's matrix with this index.
void GrClothAddCollider(HGrCloth cloth, GrClothCollider kind, u32 matrix, const Vec3& point, const Vec3& direction,
                        f32 radius);
// Pass a weight for each particle that isn't pinned: 0 follows the simulation, 1 follows the model.
void GrClothSetBlendWeights(HGrCloth cloth, std::span<const f32> weights);
void GrClothSetLevel(HGrCloth cloth, u32 level);

// Simulates at most one step of 1/30 s. The acceleration is in units per second squared. Movement of the model drags at
// the cloth; this drag is divided by `inertia`.
void GrClothStep(HGrCloth cloth, u32 iterations, f32 seconds, HGrModel model, u32 part, const Vec3& acceleration,
                 f32 inertia);
void GrClothEnable(bool isEnabled);               // all cloths; disabled ones are neither moved nor drawn
