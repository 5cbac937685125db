#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Services/MsProgress.h"
#include "Engine/Terrain/TrnTypes.h"

#include <memory>
#include <span>
#include <vector>

// The ground of a map. TrnTypes.h explains its layout.

class TrnTerrain;
void TrnDestroy(TrnTerrain* terrain);
struct TrnCloser {
    void operator()(TrnTerrain* terrain) const { TrnDestroy(terrain); }
};
using TrnPtr = std::unique_ptr<TrnTerrain, TrnCloser>;

// `flags` are the MapFlags of the map.
TrnPtr TrnCreateDefault(const Rect& rect, u32 flags);           // level ground without textures
TrnPtr TrnImport(const Rect& rect, u32 flags, std::span<const u8> data, const MapNames& names, MsProgress& progress);
// Converts the terrain data of a published map to the format that TrnImport reads.
bool   TrnDataBloat(const Rect& rect, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out);
// Adds the images that are computed in advance, such as smaller levels, to a terrain texture that has been downloaded.
bool   TrnTextureBloat(u32 size, const void* data, TArray<u8>& out);

// Called each frame. The work that a moving camera causes is spread over several frames.
void TrnUpdateView(TrnTerrain& terrain, const Vec3& camera);
enum TrnModelSet : u32 { TRN_MODELS_VIEW, TRN_MODELS_REFLECTION };
void TrnCollectModels(TrnTerrain& terrain, u32 set, std::vector<HGrModel>& models);
void TrnSetLightConstants(GrColor sun, f32 sunIntensity, GrColor ambient, f32 ambientIntensity,
                          const Vec3& sunDirection);

// For debugging
void TrnToggleChunkBorders(TrnTerrain& terrain);
void TrnSetPathTexture(TrnTerrain& terrain, HGrTexture texture);                      // covers the whole map; or null

// All terrains share the preferences. An existing terrain changes when TrnPrefsApply is called.
enum TrnPref : u32 { TRN_PREF_REFLECTIONS = 1, TRN_PREF_DETAIL = 2 };
void TrnPrefsSet(u32 pref, u32 value);            // maximum: 3 for reflections, 4 for detail
u32  TrnPrefsGet(u32 pref);
void TrnPrefsApply(TrnTerrain& terrain);
void TrnSetRegionScale(u32 scale);                // multiplies the radius within which the ground is drawn
void TrnLodSetFactor(TrnTerrain* terrain, f32 factor);          // a larger factor gives finer meshes
void TrnSetUpdatesEnabled(TrnTerrain& terrain, bool isEnabled);
enum TrnUpdateMode : u32 { TRN_UPDATE_PLAY, TRN_UPDATE_CINEMATIC, TRN_UPDATE_IMMEDIATE };
void TrnSetUpdateMode(TrnTerrain& terrain, u32 mode);

// Finds the altitude of the highest ground within a radius. Returns false if there is no ground.
bool TrnQueryAltitude(const TrnTerrain& terrain, const Vec2& point, f32 radius, f32* altitude, Vec3* normal = nullptr);
Vec3 TrnQueryNormal(const TrnTerrain& terrain, const Vec2& point);
Vec3 TrnQueryNormalDisc(const TrnTerrain& terrain, const Vec2& point, f32 radius);
// Rays and segments hit the ground only from above.
bool TrnIntersectRay(const TrnTerrain& terrain, const Vec3& origin, const Vec3& direction, f32& distance);
bool TrnIntersectSegment(const TrnTerrain& terrain, const Vec3& from, const Vec3& to, f32& fraction);

// These query the ground as it is drawn, which is coarser in the distance.
bool TrnQueryAltitudeMesh(TrnTerrain& terrain, const Vec2& point, f32 radius, f32& altitude);
// Adds the start of the line, and each point where the line leaves a triangle. If no ground is drawn there, `points`
// receives only the two ends, at height 0.
bool TrnQueryLineProfile(TrnTerrain& terrain, const Vec2& from, const Vec2& to, std::vector<Vec3>& points);
// Collect the triangles under a disc or between four corners. Return false if there are none. `key` identifies the
// triangles in `geoset`: pass both again, and the geoset is only rebuilt if the triangles have changed.
bool TrnQueryGeoDisc(TrnTerrain& terrain, const Vec2& centre, f32 radius, HandlePtr<HGrGeoset>& geoset, u32& key);
bool TrnQueryGeoQuad(TrnTerrain& terrain, const Vec2 (&corners)[4], HandlePtr<HGrGeoset>& geoset, u32& key);
bool TrnQueryLightOpaque(const TrnTerrain& terrain, const Vec2& point);               // true if no sunlight reaches it
bool TrnHasDoubleLight(const TrnTerrain& terrain);              // true if the ground and its plants are twice as bright
// Returns a new handle to the light texture of the vertex's chunk, or null. Each side has 256 >> `level` pixels.
HGrTexture TrnGetChunkTexture(const TrnTerrain& terrain, const TrnVertex& vertex, u32& level);

// The grid
TrnCells TrnQueryCells(const TrnTerrain& terrain);
TrnRange TrnQueryVertexBounds(const TrnTerrain& terrain);
bool TrnQueryNearestVertex(const TrnTerrain& terrain, const Vec2& point, TrnVertex& vertex);
// Extends the rectangle to multiples of `step`, which must be a power of two.
TrnVertexRect TrnQueryVertexRect(const TrnTerrain& terrain, const Rect& rect, u32 step);
f32  TrnHeightAt(const TrnTerrain& terrain, u32 column, u32 row);
TrnGridView<f32> TrnMapHeightRange(const TrnTerrain& terrain, const TrnRange& vertices);
TrnGridView<u8>  TrnMapTextureRange(const TrnTerrain& terrain, const TrnRange& vertices);
// Returns the flags of the surface at a vertex. Bits 2 to 5 select the sound of footsteps. Plants don't grow on
// surfaces with the flag 0x2, unless they ignore it. Some plants only grow on surfaces with the flag 0x40.
u32  TrnMapSurfaceKindAt(const TrnTerrain& terrain, u32 column, u32 row);
std::span<const u8>  TrnMapGetSurfaceKinds(const TrnTerrain& terrain);                // by texture
std::span<const u16> TrnGetLayerColors(TrnTerrain& terrain);                          // by texture: the mean, RGB 565
