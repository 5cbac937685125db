#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrRef.h"
#include "Engine/Services/Partition.h"

#include <limits>
#include <memory>
#include <vector>

class CGrLight;

class CGrLightZone final : public CRefObject {
public:
    explicit CGrLightZone(u32 zoneFlags) : flags(zoneFlags) {}
    ~CGrLightZone() override;

    void SetPartition(const Rect& bounds, u32 cellFactor);
    // Returns the point lights in the partition that may reach the square. The result is valid until the next call.
    const std::vector<CGrLight*>& FindPointLights(const Rect& square);

    const u32 flags;                              // GrLightZoneFlags
    std::vector<CGrLight*> lights;                // enabled ones that aren't in the partition, directional lights first
    std::unique_ptr<IPartition::CPartition> partition;
    Rect bounds;                                  // of the partition
    u32  cellFactor = 0;
    // The lights of a copied zone. All other lights belong to their handles, and keep their zone alive.
    std::vector<std::unique_ptr<CGrLight>> copiedLights;
};

enum GrLightZoneFlags : u32 {
    GR_ZONE_EXCLUSIVE = 1,                        // lights of the default zone don't affect models in this zone
};

class CGrLight final : public CRefObject, public IPartition::Member {
public:
    CGrLight(CGrLightZone& zone, u32 kind);
    ~CGrLight() override;

    void SetDiffuse(GrColor color, f32 intensity);
    void UpdateInZone();                          // call after any change of position, range or `enabled`
    void ReleaseSlot();                           // makes the next use send the new values
    bool Reaches(const GrBounds& bounds) const;

    static constexpr f32 UNLIMITED = std::numeric_limits<f32>::infinity();

    CGrLightZone& zone;
    GrRef<CGrLightZone> zoneReference;            // keeps the zone alive; only for lights with a handle
    const u32 kind;                               // GrLightKind
    f32  diffuse[3] = {}, ambient[3] = {};        // blue, green, red
    f32  steadyBrightness = 0;                    // ignores flickering; to find the brightest lights
    Vec3 vector;                                  // unit direction, or position
    f32  rangeStart = UNLIMITED, rangeEnd = UNLIMITED;
    bool enabled = true;
    u32  slot = 0;                                // the device slot that it used last

private:
    bool PlaceInPartition();
};
