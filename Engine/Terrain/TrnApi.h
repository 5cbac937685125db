#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Services/MsProgress.h"
#include "Engine/Terrain/TrnTypes.h"

#include <memory>
#include <span>
#include <vector>

// The ground of a map: what the map asks of it. TrnTypes.h tells how it is laid out.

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

// Each frame. The work that a moving eye brings is spread over frames.
void TrnUpdateView(TrnTerrain& terrain, const Vec3& eye);
enum TrnModelSet : u32 { TRN_MODELS_VIEW, TRN_MODELS_REFLECTION };
void TrnCollectModels(TrnTerrain& terrain, u32 set, std::vector<HGrModel>& models);
void TrnSetLightConstants(GrColor sun, f32 sunIntensity, GrColor ambient, f32 ambientIntensity,
                          const Vec3& sunDirection);

// For developers
void TrnToggleChunkBorders(TrnTerrain& terrain);
void TrnSetPathTexture(TrnTerrain& terrain, HGrTexture texture);                      // over all of it; null: none

// Settings, of all terrains
enum TrnPref : u32 { TRN_PREF_REFLECTIONS = 1, TRN_PREF_DETAIL = 2 };
void TrnPrefsSet(u32 kind, u32 value);            // reflections at most 3, detail at most 4
u32  TrnPrefsGet(u32 kind);
void TrnPrefsApply(TrnTerrain& terrain);
void TrnSetRegionScale(u32 scale);
void TrnLodSetFactor(TrnTerrain* terrain, f32 factor);
void TrnSetUpdatesEnabled(TrnTerrain& terrain, bool on);
enum TrnUpdateMode : u32 { TRN_UPDATE_PLAY, TRN_UPDATE_CINEMATIC, TRN_UPDATE_AT_ONCE };
void TrnSetUpdateMode(TrnTerrain& terrain, u32 mode);

// Queries. A radius asks for the highest ground under a disc.
bool TrnQueryAltitude(const TrnTerrain& terrain, const Vec2& point, f32 radius, f32* altitude, Vec3* normal = nullptr);
Vec3 TrnQueryNormal(const TrnTerrain& terrain, const Vec2& point);
Vec3 TrnQueryNormalDisc(const TrnTerrain& terrain, const Vec2& point, f32 radius);
// The ground is hit from above only.
bool TrnIntersectRay(const TrnTerrain& terrain, const Vec3& origin, const Vec3& direction, f32& distance);
bool TrnIntersectSegment(const TrnTerrain& terrain, const Vec3& from, const Vec3& to, f32& fraction);

// Queries of the ground as it is drawn, which is coarser in the distance
bool TrnQueryAltitudeMesh(TrnTerrain& terrain, const Vec2& point, f32 radius, f32& altitude);
// Adds the start, and a point wherever the line leaves a triangle. Where nothing is drawn the two ends at height 0.
bool TrnQueryLineProfile(TrnTerrain& terrain, const Vec2& from, const Vec2& to, std::vector<Vec3>& points);
// The triangles under a disc or between four corners; false when there are none. The geoset is made anew only when the
// key changes.
bool TrnQueryGeoDisc(TrnTerrain& terrain, const Vec2& centre, f32 radius, HandlePtr<HGrGeoset>& geoset, u32& key);
bool TrnQueryGeoQuad(TrnTerrain& terrain, const Vec2 (&corners)[4], HandlePtr<HGrGeoset>& geoset, u32& key);
bool TrnQueryLightOpaque(const TrnTerrain& terrain, const Vec2& point);               // no sun reaches it
bool TrnHasDoubleLight(const TrnTerrain& terrain);                                    // so does what it lights
// A new handle of the light texture around a vertex, or null. Its side is 256 >> level.
HGrTexture TrnGetChunkTexture(const TrnTerrain& terrain, const TrnVertex& vertex, u32& level);

// The grid
TrnCells TrnQueryCells(const TrnTerrain& terrain);
TrnRange TrnQueryVertexBounds(const TrnTerrain& terrain);
bool TrnQueryNearestVertex(const TrnTerrain& terrain, const Vec2& point, TrnVertex& vertex);
// The edges fall on multiples of the step, which is a power of two.
TrnVertexRect TrnQueryVertexRect(const TrnTerrain& terrain, const Rect& rect, u32 step);
f32  TrnHeightAt(const TrnTerrain& terrain, u32 column, u32 row);
TrnGridView<f32> TrnMapHeightRange(const TrnTerrain& terrain, const TrnRange& vertices);
TrnGridView<u8>  TrnMapTextureRange(const TrnTerrain& terrain, const TrnRange& vertices);
// What lies on the ground: bits 2 to 5 tell how steps sound, 0x2 that nothing grows there, 0x40 that it is special.
u32  TrnMapSurfaceKindAt(const TrnTerrain& terrain, u32 column, u32 row);
std::span<const u8>  TrnMapGetSurfaceKinds(const TrnTerrain& terrain);                // by texture
std::span<const u16> TrnGetLayerColors(TrnTerrain& terrain);                          // by texture: its mean, RGB 565
