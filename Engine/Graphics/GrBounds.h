#pragma once
#include "Engine/Graphics/GrFvf.h"

// A box and a sphere with the same centre. If there is nothing inside, all values are 0.
struct GrBounds {
    Vec3 centre;
    f32  radius;
    Vec3 half;                        // half extents of the box
};

struct GrSphere {
    Vec3 centre;
    f32  radius;                      // 0: empty
};

void GrBoundsClear(GrBounds& bounds);
void GrBoundsFromBox(GrBounds& bounds, const Vec3& min, const Vec3& max);
void GrBoundsFromPoints(GrBounds& bounds, u32 count, const void* points, u32 stride);
void GrBoundsFromSpheres(GrBounds& bounds, u32 count, const GrSphere* spheres);
// Boxes that only touch don't overlap.
bool GrBoundsOverlapBox(const GrBounds& bounds, const Vec3& min, const Vec3& max);

// Returns true if the sphere touches a cone. The cone starts as a point, and its radius grows by `spread` per unit.
bool GrSphereTouchesCone(const GrSphere& sphere, const Vec3& origin, const Vec3& direction, f32 spread);
// Returns the distance at which a ray enters the sphere: 0 if it starts inside, infinity if it misses.
f32  GrSphereRayDistance(const GrSphere& sphere, const Vec3& origin, const Vec3& direction);

// Returns false if the bounds are outside the view or hidden by an occluder. The view has five planes whose normals
// point outwards: two pairs of opposite sides (0 and 2, 1 and 3) and the plane through the camera. Each occluder has
// the five planes around its shadow. `depth` receives a value from 1 (near) to 0 (far).
bool GrBoundsVisible(const GrBounds& bounds, const GrPlane* viewPlanes, f32 far, u32 occluderPlaneCount,
                     const GrPlane* occluderPlanes, f32& depth);
