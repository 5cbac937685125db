#pragma once
#include "Engine/Graphics/GrFvf.h"

// A box and a sphere around the same centre; all zeros when empty.
struct GrBounds {
    Vec3 centre;
    f32  radius;
    Vec3 half;                        // half extents of the box
};

struct GrSphere {
    Vec3 centre;
    f32  radius;                      // exactly 0: nothing there
};

void GrBoundsClear(GrBounds& b);
void GrBoundsFromBox(GrBounds& b, const Vec3& min, const Vec3& max);
void GrBoundsFromPoints(GrBounds& b, u32 count, const void* points, u32 stride);
void GrBoundsFromSpheres(GrBounds& b, u32 count, const GrSphere* spheres);
// Touching boxes do not overlap.
bool GrBoundsOverlapBox(const GrBounds& b, const Vec3& min, const Vec3& max);

// A ray that widens by `spread` for each unit of its length.
bool GrSphereTouchesCone(const GrSphere& sphere, const Vec3& origin, const Vec3& direction, f32 spread);
// Where the ray enters the sphere: 0 from inside, infinity for a miss.
f32  GrSphereRayDistance(const GrSphere& sphere, const Vec3& origin, const Vec3& direction);

// Five view planes with their normals outward: two pairs of opposite sides (0 and 2, 1 and 3) and the plane
// through the eye. Each occluder is the five planes around its shadow. The depth is 1 near and 0 far.
bool GrBoundsVisible(const GrBounds& b, const GrPlane* viewPlanes, f32 far, u32 occluderPlaneCount,
                     const GrPlane* occluderPlanes, f32& depth);
