#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Services/MsProgress.h"

#include <memory>
#include <span>
#include <vector>

// The ground of a map: what the map asks of it. It is a grid of vertices 96 units apart; row 0 lies at the larger y.

class TrnTerrain;
void TrnDestroy(TrnTerrain* terrain);
struct TrnCloser {
    void operator()(TrnTerrain* terrain) const { TrnDestroy(terrain); }
};
using TrnPtr = std::unique_ptr<TrnTerrain, TrnCloser>;

// The flags are those of the map's parameters.
TrnPtr TrnCreateDefault(const Rect& rect, u32 flags);
TrnPtr TrnImport(const Rect& rect, u32 flags, std::span<const u8> data, const MapNames& names, MsProgress& progress);
bool   TrnDataBloat(const Rect& rect, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out);
// Of a terrain texture file, when it arrives.
bool   TrnTextureBloat(u32 size, const void* data, TArray<u8>& out);

// Each frame
void TrnUpdateView(TrnTerrain& terrain, const Vec3& eye, const Vec3& target, bool everything);
enum TrnModelSet : u32 { TRN_MODELS_VIEW, TRN_MODELS_REFLECTION };
void TrnCollectModels(TrnTerrain& terrain, u32 set, std::vector<HGrModel>& models);
void TrnSetLightConstants(TrnTerrain& terrain, GrColor sun, f32 sunIntensity, GrColor ambient, f32 ambientIntensity,
                          const Vec3& sunDirection);

// Settings, of all terrains
enum TrnPref : u32 { TRN_PREF_REFLECTIONS = 1, TRN_PREF_DETAIL = 2 };
void TrnPrefsSet(u32 kind, u32 value);            // reflections at most 3, detail at most 4
u32  TrnPrefsGet(u32 kind);
void TrnPrefsApply(TrnTerrain& terrain);
void TrnSetRegionScale(u32 scale);
void TrnLodSetFactor(TrnTerrain* terrain, f32 factor);
void TrnSetUpdatesEnabled(TrnTerrain& terrain, bool on);
void TrnSetUpdateMode(TrnTerrain& terrain, u32 mode);           // 0 play, 1 cinematic, 2 everything at once

// Queries. A radius asks for the highest ground under a disc.
bool TrnQueryAltitude(TrnTerrain& terrain, const Vec2& point, f32 radius, f32* altitude, Vec3* normal = nullptr);
Vec3 TrnQueryNormalDisc(TrnTerrain& terrain, const Vec2& point, f32 radius);
bool TrnQueryLineProfile(TrnTerrain& terrain, const Vec2& from, const Vec2& to, std::vector<Vec3>& points);
bool TrnIntersectRay(TrnTerrain& terrain, const Vec3& origin, const Vec3& direction, f32& distance);
bool TrnIntersectSegment(TrnTerrain& terrain, const Vec3& from, const Vec3& to, f32& fraction);
// The triangles under a disc or between four corners. They are made anew only when the key changes.
bool TrnQueryGeoDisc(TrnTerrain& terrain, const Vec2& centre, f32 radius, HandlePtr<HGrGeoset>& geoset, u32& key);
bool TrnQueryGeoQuad(TrnTerrain& terrain, const Vec2 (&corners)[4], HandlePtr<HGrGeoset>& geoset, u32& key);
struct TrnCells { u32 columns, rows; };           // one vertex more either way
TrnCells TrnQueryCells(const TrnTerrain& terrain);
f32  TrnHeightAt(const TrnTerrain& terrain, u32 column, u32 row);
// What lies on the ground: bits 2 to 5 tell how steps sound, 0x2 that nothing grows there, 0x40 that it is special.
u32  TrnMapSurfaceKindAt(const TrnTerrain& terrain, u32 column, u32 row);
