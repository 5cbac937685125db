#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Map/PrApi.h"
#include "Engine/Terrain/TrnApi.h"

// What grows on a map. Zones are areas with a definition of what grows in them and how thickly; where each plant stands
// is worked out around the eye, always the same way.

struct Zones;
struct ZonesCloser {
    void operator()(Zones* zones) const;
};
using ZonesPtr = std::unique_ptr<Zones, ZonesCloser>;

ZonesPtr ZnCreate(const Rect& mapRect);
ZonesPtr ZnImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names);
bool ZnBloat(const Rect& mapRect, std::span<const u8> stripped, TArray<u8>& out);

// Each frame
void ZnUpdateView(Zones& zones, TrnTerrain& terrain, const Vec3& eye, const Vec3& target);
void ZnUpdateSway(Zones& zones, f32 seconds, f32 windFactor);
void ZnDraw(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models);
void ZnDrawReflection(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models);
void ZnSetSeeThrough(Zones& zones, bool on);      // what stands between the eye and the target
void ZnSetDetail(u32 level);                      // 1 or 2, for maps loaded from then on

// All that grows on the map, but for the smallest kinds: level 0 is ground cover, 4 the largest trees. With
// `onlyBlocking` what nobody bumps into is left out.
struct ZnPlacement {
    const char16_t* file;
    Vec3 position, forward, up;
    f32  blockingRadius, scale;
};
void ZnCollectInstances(Zones& zones, TrnTerrain& terrain, u32 finestLevel, bool onlyBlocking,
                        std::vector<ZnPlacement>& out);
bool ZnIsComplete(const Zones& zones);            // false: model files were missing
