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
    // Those in the partition that may reach the square, until the next question.
    const std::vector<CGrLight*>& FindLamps(const Rect& square);

    const u32 flags;                              // GrLightZoneFlags
    std::vector<CGrLight*> lights;                // the enabled ones beside the partition, directional lights first
    std::unique_ptr<IPartition::CPartition> partition;
    Rect bounds;                                  // of the partition
    u32  cellFactor = 0;
    std::vector<std::unique_ptr<CGrLight>> own;   // of a copied zone; other lights hold the zone, not it them
};

enum GrLightZoneFlags : u32 { GR_ZONE_EXCLUSIVE = 1 };           // models of this zone see no lights of the default one

class CGrLight final : public CRefObject, public IPartition::Member {
public:
    CGrLight(CGrLightZone& zone, u32 kind);
    ~CGrLight() override;

    void SetDiffuse(GrColor color, f32 intensity);
    void UpdateInZone();                          // after each change of place, range or state
    void ReleaseSlot();                           // so that the next use sends the new values
    bool Reaches(const GrBounds& bounds) const;

    static constexpr f32 EVERYWHERE = std::numeric_limits<f32>::infinity();

    CGrLightZone& zone;
    GrRef<CGrLightZone> keepsZone;                // of lights that have a handle
    const u32 kind;                               // GrLightKind
    f32  diffuse[3] = {}, ambient[3] = {};        // blue, green, red
    f32  steady = 0;                              // how bright it counts beside others, whether it flickers or not
    Vec3 vector;                                  // unit direction, or position
    f32  rangeStart = EVERYWHERE, rangeEnd = EVERYWHERE;
    bool enabled = true;
    u32  slot = 0;                                // the device slot that it had last

private:
    bool PlaceInPartition();
};
