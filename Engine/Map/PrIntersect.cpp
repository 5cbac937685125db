#include "Engine/Graphics/GrModel.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Model/MdlCollide.h"

// Returns true if a ray hits the upright cylinder around the prop. `maxDistance` is the length of the ray.
bool PropsIntersectBounds(const Props& props, u32 index, const Vec3& origin, const Vec3& direction, f32 maxDistance) {
    constexpr f32 minLength = 0.1f;
    const Prop& prop = props.Get(index);
    if (maxDistance < minLength)
        return false;
    const ModelExtent& size = prop.file->size;
    const Vec3 circle = {prop.position.x, prop.position.y, size.radius * prop.scale};
    const f32 top = prop.position.z - prop.scale * size.top, bottom = prop.position.z - prop.scale * size.bottom;
    const Vec3 offset = direction * maxDistance;
    f32 entry, exit;                              // fractions of `offset`
    if (!MathSegmentCircleIntersect2d(circle, {origin.x, origin.y}, {offset.x, offset.y}, &entry, &exit))
        return false;
    const f32 entryZ = origin.z + offset.z * entry, exitZ = origin.z + offset.z * exit;
    const bool isAbove = entryZ <= top && exitZ <= top, isBelow = entryZ >= bottom && exitZ >= bottom;
    return !isAbove && !isBelow;
}

bool PropsIntersectModels(const Props& props, u32 index, const Vec3& origin, const Vec3& direction, f32& distance) {
    const Prop& prop = props.Get(index);
    if (prop.pass != props.pass)
        return false;                             // not drawn in the last pass
    bool hasHit = false;
    for (u32 i = 0; i < prop.renderedCount; ++i)
        hasHit |= GrModelIntersectRay(props.rendered[prop.firstRendered + i], origin, direction, 0, distance);
    return hasHit;
}

// Finds the nearest walkable surface. `plane` receives its number in the prop, from 1. Each hit shortens `distance`, so
// the last one found is the nearest.
bool PropsPick(const Props& props, const Vec3& origin, const Vec3& direction, f32& distance, u32& index, u32& plane) {
    index = plane = 0;
    bool hasHit = false;
    for (const Prop* prop : props.toDraw) {
        const u32 hitPlane = prop->model ? ModelIntersectRay(prop->model.get(), origin, direction, 0, distance) : 0;
        if (hitPlane == 0)
            continue;
        hasHit = true;
        index = u32(prop - props.list.data());
        plane = hitPlane;
    }
    return hasHit;
}

// Here, `plane` counts from 0, unlike in the model.
bool PropsQueryPlaneAltitude(const Props& props, u32 index, u32 plane, const Vec3& point, f32 radius, f32& altitude) {
    altitude = 0;
    const HModel model = props.Get(index).model.get();
    return model && ModelGetGroundHeight(model, point, plane + 1, radius, altitude);
}
