#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Map/PrApi.h"
#include "Engine/Terrain/TrnApi.h"

// The plants of a map. Zones are areas with a definition of their plants and how densely they grow. The position of a
// plant is computed when the camera comes near, and is always the same.

struct Zones;
struct ZonesCloser {
    void operator()(Zones* zones) const;
};
using ZonesPtr = std::unique_ptr<Zones, ZonesCloser>;

ZonesPtr ZnCreate(const Rect& mapRect);
ZonesPtr ZnImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names);
bool ZnBloat(const Rect& mapRect, std::span<const u8> stripped, TArray<u8>& out);

// Call these in each frame.
void ZnUpdateView(Zones& zones, TrnTerrain& terrain, const Vec3& eye, const Vec3& target);
void ZnUpdateSway(Zones& zones, f32 seconds, f32 windFactor);
void ZnDraw(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models);
void ZnDrawReflection(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models);
void ZnSetSeeThrough(Zones& zones, bool isEnabled);    // fades plants between the camera and its target
void ZnSetDetail(u32 level);                           // 1 or 2; applies to maps that are loaded later

// Collects all plants on the map whose level is at least `finestLevel`. Level 0 is ground cover, and level 4 has the
// largest trees. With `onlyBlocking`, plants that characters can walk through are left out.
struct ZnPlacement {
    const char16_t* file;
    Vec3 position, forward, up;
    f32  blockingRadius, scale;
};
void ZnCollectInstances(Zones& zones, TrnTerrain& terrain, u32 finestLevel, bool onlyBlocking,
                        std::vector<ZnPlacement>& out);
bool ZnIsComplete(const Zones& zones);            // false if model files are missing
