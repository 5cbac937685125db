#include "Engine/Graphics/GrBounds.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

f32 Distance(const GrPlane& plane, const Vec3& p) {
    return plane.a * p.x + plane.b * p.y + plane.c * p.z + plane.d;
}

// Positions that are no numbers can come from a file: they take up no room.
void ClearUnlessNumbers(GrBounds& b) {
    if (!std::isfinite(b.radius + Vec3LengthSq(b.half) + Vec3LengthSq(b.centre)))
        b = {};
}

struct NearestPoint {
    f32 along;                        // from the ray's origin to the point nearest the centre, 0 behind the origin
    f32 offSq;                        // squared distance between the two
};

NearestPoint NearestOnRay(const GrSphere& sphere, const Vec3& origin, const Vec3& direction) {
    Vec3 v = sphere.centre - origin;
    f32 along = std::max(Vec3Dot(v, direction), 0.0f);
    return {along, Vec3LengthSq(v - direction * along)};
}

// The box corner on the inner side of the plane.
Vec3 InnerCorner(const GrBounds& b, const GrPlane& plane) {
    return {plane.a > 0 ? b.centre.x - b.half.x : b.centre.x + b.half.x,
            plane.b > 0 ? b.centre.y - b.half.y : b.centre.y + b.half.y,
            plane.c > 0 ? b.centre.z - b.half.z : b.centre.z + b.half.z};
}

}  // namespace

void GrBoundsClear(GrBounds& b) {
    b = {};
}

void GrBoundsFromBox(GrBounds& b, const Vec3& min, const Vec3& max) {
    b.centre = (min + max) * 0.5f;
    b.half = (max - min) * 0.5f;
    b.radius = MathFastSqrt(Vec3LengthSq(b.half));
    ClearUnlessNumbers(b);
}

void GrBoundsFromPoints(GrBounds& b, u32 count, const void* points, u32 stride) {
    b = {};
    if (count == 0)
        return;
    auto point = [&](u32 i) {
        Vec3 p;
        std::memcpy(&p, static_cast<const u8*>(points) + size_t(i) * stride, sizeof(p));
        return p;
    };

    Vec3 min = point(0), max = min;
    for (u32 i = 1; i < count; ++i) {
        Vec3 p = point(i);
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
    b.centre = (min + max) * 0.5f;
    b.half = max - b.centre;

    f32 farthest = 0;
    for (u32 i = 0; i < count; ++i)
        farthest = std::max(farthest, Vec3LengthSq(point(i) - b.centre));
    b.radius = MathFastSqrt(farthest);
    ClearUnlessNumbers(b);
}

void GrBoundsFromSpheres(GrBounds& b, u32 count, const GrSphere* spheres) {
    ASSERT(count > 0);
    constexpr f32 inf = std::numeric_limits<f32>::infinity();
    Vec3 min{inf, inf, inf}, max{-inf, -inf, -inf};
    for (const GrSphere* s = spheres; s != spheres + count; ++s) {
        min = {std::min(min.x, s->centre.x - s->radius), std::min(min.y, s->centre.y - s->radius),
               std::min(min.z, s->centre.z - s->radius)};
        max = {std::max(max.x, s->centre.x + s->radius), std::max(max.y, s->centre.y + s->radius),
               std::max(max.z, s->centre.z + s->radius)};
    }
    b.centre = (min + max) * 0.5f;
    b.half = max - b.centre;
    b.radius = MathFastSqrt(Vec3LengthSq(b.half));
    ClearUnlessNumbers(b);
}

bool GrBoundsOverlapBox(const GrBounds& b, const Vec3& min, const Vec3& max) {
    Vec3 low = b.centre - b.half, high = b.centre + b.half;
    return std::max(low.x, min.x) < std::min(high.x, max.x) && std::max(low.y, min.y) < std::min(high.y, max.y) &&
           std::max(low.z, min.z) < std::min(high.z, max.z);
}

bool GrSphereTouchesCone(const GrSphere& sphere, const Vec3& origin, const Vec3& direction, f32 spread) {
    NearestPoint nearest = NearestOnRay(sphere, origin, direction);
    return nearest.along * spread + sphere.radius >= MathFastSqrt(nearest.offSq);
}

f32 GrSphereRayDistance(const GrSphere& sphere, const Vec3& origin, const Vec3& direction) {
    NearestPoint nearest = NearestOnRay(sphere, origin, direction);
    f32 inside = sphere.radius * sphere.radius - nearest.offSq;
    if (inside < 0)
        return std::numeric_limits<f32>::infinity();
    return std::max(nearest.along - MathFastSqrt(inside), 0.0f);
}

bool GrBoundsVisible(const GrBounds& b, const GrPlane* viewPlanes, f32 far, u32 occluderPlaneCount,
                     const GrPlane* occluderPlanes, f32& depth) {
    f32 radius = b.radius;
    f32 thinnest = std::min({b.half.x, b.half.y, b.half.z});
    ASSERT(thinnest <= radius);

    f32 behindEye = Distance(viewPlanes[4], b.centre);
    if (behindEye > radius || behindEye < -far - radius)
        return false;

    // The sphere decides most cases. A centre beyond a plane by more than the thinnest side may still belong to a
    // box that lies outside as a whole.
    u32 doubtful = behindEye > thinnest ? 1u << 4 : 0;
    for (u32 first = 0; first < 2; ++first) {
        for (u32 side : {first, first + 2}) {
            f32 distance = Distance(viewPlanes[side], b.centre);
            if (distance > radius)
                return false;
            if (distance > thinnest)
                doubtful |= 1u << side;
            if (distance >= -radius)
                break;                // cut by this side, so not beyond the opposite one
        }
    }
    for (u32 side = 0; side < 5; ++side) {
        if ((doubtful >> side & 1) && Distance(viewPlanes[side], InnerCorner(b, viewPlanes[side])) > 0)
            return false;
    }

    for (u32 i = 0; i + 5 <= occluderPlaneCount; i += 5) {
        if (std::all_of(occluderPlanes + i, occluderPlanes + i + 5,
                        [&](const GrPlane& plane) { return Distance(plane, b.centre) <= -radius; }))
            return false;
    }

    constexpr f32 nearest = 1.0f / 1024;
    depth = (behindEye + far - radius) * (1 - nearest) / far + nearest;
    return true;
}
