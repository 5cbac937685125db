#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Terrain/TrnTypes.h"

#include <functional>
#include <span>
#include <vector>

// Questions to the current map. Heights are z values: of two surfaces the one with the smaller z is the higher one.
// Without a map the world is an open plain.

bool MapContextExists();
u32  MapGetMissionId();                                 // 0 without a map
Rect MapGetRect();                                      // top is the smaller y

// Where one can walk
bool MapIsWalkable(const MapPoint& point);              // on a walkable surface and in no obstacle
bool MapIsOnPathMap(const MapPoint& point);             // on a walkable surface

// At most one more than the limit. A straight distance ignores walls.
f32  MapGetWalkDistance(const MapPoint& a, const MapPoint& b, f32 limit, bool isStraight = false);

// Both write the corners of the way and return how many: 0 when there is none.
u32  MapWalkDirection(const MapPoint& start, Vec2 way, bool isStraight, std::span<MapPoint> points);
u32  MapFindPath(const MapPoint& start, const MapPoint& goal, f32 lengthLimit, std::span<MapPoint> points);

// The seconds until a circle that moves so touches an obstacle, infinite when it never does. The obstacles are circles.
f32  MapSweepObstacles(const MapPoint& start, Vec2 velocity, f32 radius, const Rect& within, MapObstacle& hit);

// Ground. A radius asks for the highest ground under a disc.
bool MapQueryAltitude(const MapPoint& point, f32 radius, f32& altitude, Vec3* normal = nullptr);
f32  MapQueryAltitudeValue(const MapPoint& point, f32 radius = 0);                    // 0 when there is none
f32  MapGetTerrainAltitude(const Vec2& point, f32 radius = 0);
Vec3 MapGetSurfaceNormal(const MapPoint& point, f32 radius = 0);
u32  MapGetSurfaceKind(const MapPoint& point);          // what footsteps sound like
bool MapQueryTerrainLine(const Vec2& from, const Vec2& to, std::vector<Vec3>& points);

// The ground's grid; TrnTypes.h has the sizes of its cells and chunks.
TrnRange MapGetVertexBounds();
// Its edges fall on multiples of the step, a power of two.
TrnVertexRect MapGetVertexRect(const Rect& rect, u32 step = 1);
TrnGridView<f32> MapGetTerrainHeightRange(const TrnRange& vertices);
TrnGridView<u8>  MapGetTerrainTileRange(const TrnRange& vertices);                    // their textures
std::span<const u8>  MapGetSurfaceKinds();              // by texture
std::span<const u16> MapGetTerrainTextureInfo();        // by texture: its mean colour, RGB 565
HGrTexture MapGetChunkTexture(const TrnVertex& vertex, u32& level);                   // as TrnGetChunkTexture

// Rays. Directions are of length 1; a hit shortens the distance.
bool MapIntersectTerrain(const Vec3& origin, const Vec3& direction, f32& distance);
bool MapIntersectProps(const Vec3& origin, const Vec3& direction, f32& distance, u32& prop);
bool MapPickPoint(const Vec3& origin, const Vec3& direction, Vec3& point, u32& plane);
// Whether something stands between them; the fraction of the way to it, if asked. Mask bit 0x10 includes the ground.
bool MapTestLineOfSight(const Vec3& from, const Vec3& to, u32 mask, f32* fraction = nullptr, f32 radius = 0);

// Water and light
f32  MapGetWaterHeight();
u32  MapGetWaterKind();                                 // 0 to 3
struct MapLight {
    GrColor ambientColor = 0;
    f32     ambientIntensity = 0;
    GrColor sunColor = 0;
    f32     sunIntensity = 0;
    f32     sunAngle = 0;                               // above the horizon, in radians
};
MapLight MapGetLight(u32 kind);                         // 0: here and now, 1: the map's own
HGrTextureCube MapGetCubeMap(u32 kind);                 // a new handle, or null
HGrTextureCube MapGetCubeMapTexture(const Vec3& position);

// What can be seen. Set 0 is seen directly, set 1 by way of the water.
MapVisibilityBits MapGetVisibilityBits(u32 set, u32 level);

// Places where a mission's characters stand; list 0 to 2.
struct MapMissionEntry {
    f32 x = 0, y = 0, angle = 0;
    u32 value = 0;
};
u32  MapGetMissionCount(u32 list);
const MapMissionEntry* MapGetMissionEntry(u32 list, u32 index);                       // null past the end
void MapGetMissionVectors(Vec3& position, Vec3& direction);                           // of its first view

// Props that the servers know by a key. An unknown key changes nothing.
void MapPropPlaySequence(u32 key, u32 sequence, u32 flags);
void MapPropSetColorAdjust(u32 key, const f32 (&values)[5]);                          // as GrTextureAdjust takes them
void MapSetPropPathEnabled(u32 key, u32 instance, bool on);
void MapSetSightKeyState(u32 key, u32 state);
void MapPropBlitTexture(u32 key, u32 slot);                                           // as ModelBlitTexture
// It paints on the prop's texture, in place of a colour adjustment: now, or when the prop is first drawn. An empty one
// takes that back.
using MapPropPainter = std::function<void(HGrTexture texture, bool isSecondSlot)>;
void MapPropSetTextureCallback(u32 key, MapPropPainter paint);
const char16_t* MapGetPropEntry(u32 prop);              // its model file; the prop is one that a ray has hit
