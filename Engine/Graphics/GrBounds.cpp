/*
 * Builds an axis-aligned box and a sphere around the same centre from a box, points or spheres,
 * and tests bounds and spheres against boxes, rays, cones and planes. Nothing is kept between
 * calls. GrBoundsVisible rejects by the sphere first, because that takes one distance per plane,
 * and looks at the box only where the sphere leaves doubt. Plane normals must have unit length and
 * point out of the view, so a positive distance is outside. Ray and cone directions need unit
 * length too.
 */
#include "Engine/Graphics/GrBounds.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

f32 Distance(const GrPlane& plane, const Vec3& p) {
    return plane.a * p.x + plane.b * p.y + plane.c * p.z + plane.d;
}

// Clears bounds that aren't finite numbers. Positions from files may be invalid.
void ClearUnlessFinite(GrBounds& bounds) {
    // One sum is enough: squares aren't negative, so infinities can't cancel out, and a NaN
    // persists. Finite values whose squares overflow are cleared too.
    if (!std::isfinite(bounds.radius + Vec3LengthSq(bounds.half) + Vec3LengthSq(bounds.centre)))
        bounds = {};
}

// The point of a ray that is nearest to the centre of a sphere.
struct NearestPoint {
    f32 distance;                     // from the ray's origin; 0 if the sphere is behind it
    f32 offsetSq;                     // squared distance from the sphere's centre
};

NearestPoint FindNearestPoint(const GrSphere& sphere, const Vec3& origin, const Vec3& direction) {
    Vec3 toCentre = sphere.centre - origin;
    // For a sphere behind the origin, the nearest point is the origin itself, and the offset is
    // measured from there.
    f32 distance = std::max(Vec3Dot(toCentre, direction), 0.0f);
    return {distance, Vec3LengthSq(toCentre - direction * distance)};
}

Vec3 GetMinimum(const Vec3& a, const Vec3& b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
}
Vec3 GetMaximum(const Vec3& a, const Vec3& b) {
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
}

// Returns the corner of the box that is farthest behind the plane, in the direction opposite to the plane's normal.
Vec3 InnerCorner(const GrBounds& bounds, const GrPlane& plane) {
    return {plane.a > 0 ? bounds.centre.x - bounds.half.x : bounds.centre.x + bounds.half.x,
            plane.b > 0 ? bounds.centre.y - bounds.half.y : bounds.centre.y + bounds.half.y,
            plane.c > 0 ? bounds.centre.z - bounds.half.z : bounds.centre.z + bounds.half.z};
}

}  // namespace

void GrBoundsClear(GrBounds& bounds) {
    bounds = {};
}

void GrBoundsFromBox(GrBounds& bounds, const Vec3& min, const Vec3& max) {
    bounds.centre = (min + max) * 0.5f;
    bounds.half = (max - min) * 0.5f;
    // Half the diagonal: a box of 2 x 4 x 4 has the half sides 1, 2, 2 and the radius 3.
    bounds.radius = MathFastSqrt(Vec3LengthSq(bounds.half));
    ClearUnlessFinite(bounds);
}

void GrBoundsFromPoints(GrBounds& bounds, u32 count, const void* points, u32 stride) {
    bounds = {};
    if (count == 0)
        return;
    auto getPoint = [&](u32 i) {
        Vec3 p;
        // The stride is in bytes and the position comes first in each element. Copying avoids any
        // demand on its alignment.
        std::memcpy(&p, static_cast<const u8*>(points) + size_t(i) * stride, sizeof(p));
        return p;
    };

    Vec3 min = getPoint(0), max = min;
    for (u32 i = 1; i < count; ++i) {
        Vec3 p = getPoint(i);
        min = GetMinimum(min, p);
        max = GetMaximum(max, p);
    }
    bounds.centre = (min + max) * 0.5f;
    bounds.half = max - bounds.centre;

    f32 maxDistanceSq = 0;
    for (u32 i = 0; i < count; ++i)
        maxDistanceSq = std::max(maxDistanceSq, Vec3LengthSq(getPoint(i) - bounds.centre));
    // This can be smaller than half the diagonal. The points (±1, 0, 0) and (0, ±1, 0) give 1
    // instead of 1.41.
    bounds.radius = MathFastSqrt(maxDistanceSq);
    ClearUnlessFinite(bounds);
}

void GrBoundsFromSpheres(GrBounds& bounds, u32 count, const GrSphere* spheres) {
    ASSERT(count > 0);
    constexpr f32 inf = std::numeric_limits<f32>::infinity();
    Vec3 min{inf, inf, inf}, max{-inf, -inf, -inf};
    for (const GrSphere* sphere = spheres; sphere != spheres + count; ++sphere) {
        const Vec3 half{sphere->radius, sphere->radius, sphere->radius};
        min = GetMinimum(min, sphere->centre - half);
        max = GetMaximum(max, sphere->centre + half);
    }
    bounds.centre = (min + max) * 0.5f;
    bounds.half = max - bounds.centre;
    // The sphere encloses the box, not just the spheres: a single one of radius 1 gives 1.73.
    bounds.radius = MathFastSqrt(Vec3LengthSq(bounds.half));
    ClearUnlessFinite(bounds);
}

bool GrBoundsOverlapBox(const GrBounds& bounds, const Vec3& min, const Vec3& max) {
    Vec3 low = bounds.centre - bounds.half, high = bounds.centre + bounds.half;
    // Boxes that only touch don't overlap, and a box without thickness overlaps nothing.
    return std::max(low.x, min.x) < std::min(high.x, max.x) && std::max(low.y, min.y) < std::min(high.y, max.y) &&
           std::max(low.z, min.z) < std::min(high.z, max.z);
}

bool GrSphereTouchesCone(const GrSphere& sphere, const Vec3& origin, const Vec3& direction, f32 spread) {
    NearestPoint nearest = FindNearestPoint(sphere, origin, direction);
    // The spread is the cone's radius per unit of distance. At distance 10 with spread 0.1, a
    // sphere of radius 0.5 may be up to 1.5 off the axis.
    return nearest.distance * spread + sphere.radius >= MathFastSqrt(nearest.offsetSq);
}

f32 GrSphereRayDistance(const GrSphere& sphere, const Vec3& origin, const Vec3& direction) {
    NearestPoint nearest = FindNearestPoint(sphere, origin, direction);
    f32 halfChordSq = sphere.radius * sphere.radius - nearest.offsetSq;
    if (halfChordSq < 0)
        return std::numeric_limits<f32>::infinity();
    // With radius 5, offset 3 and distance 10, half the chord is 4 and the ray enters at 6. An
    // origin inside the sphere gives 0.
    return std::max(nearest.distance - MathFastSqrt(halfChordSq), 0.0f);
}

bool GrBoundsVisible(const GrBounds& bounds, const GrPlane* viewPlanes, f32 far, u32 occluderPlaneCount,
                     const GrPlane* occluderPlanes, f32& depth) {
    f32 radius = bounds.radius;
    f32 shortestHalf = std::min({bounds.half.x, bounds.half.y, bounds.half.z});
    ASSERT(shortestHalf <= radius);

    f32 behindCamera = Distance(viewPlanes[4], bounds.centre);
    if (behindCamera > radius || behindCamera < -far - radius)
        return false;

    // The sphere is enough to decide most cases. But if its centre is outside a plane by more than half the shortest
    // side, the whole box may be outside. Such planes are tested again below.
    u32 planesToTest = behindCamera > shortestHalf ? 1u << 4 : 0;
    for (u32 first = 0; first < 2; ++first) {
        // Sides 0 and 2 are opposite each other, as are 1 and 3.
        for (u32 side : {first, first + 2}) {
            f32 distance = Distance(viewPlanes[side], bounds.centre);
            if (distance > radius)
                return false;
            // Along any normal, the box extends at least this far from its centre. At a smaller
            // distance its inner corner can't be outside, so testing it would be pointless.
            if (distance > shortestHalf)
                planesToTest |= 1u << side;
            if (distance >= -radius)
                break;                // the plane cuts the sphere, so the opposite one needn't be tested
        }
    }
    for (u32 side = 0; side < 5; ++side) {
        if ((planesToTest >> side & 1) && Distance(viewPlanes[side], InnerCorner(bounds, viewPlanes[side])) > 0)
            return false;
    }

    // Each group of five planes encloses one hidden volume, and the sphere must be entirely inside
    // a single group. An incomplete last group is ignored.
    for (u32 i = 0; i + 5 <= occluderPlaneCount; i += 5) {
        if (std::all_of(occluderPlanes + i, occluderPlanes + i + 5,
                        [&](const GrPlane& plane) { return Distance(plane, bounds.centre) <= -radius; }))
            return false;
    }

    constexpr f32 nearest = 1.0f / 1024;
    // Falls from 1 at the camera plane to 1/1024 at the far distance, measured at the sphere's
    // farthest point. Spheres that extend beyond it get less, even negative values.
    depth = (behindCamera + far - radius) * (1 - nearest) / far + nearest;
    return true;
}
