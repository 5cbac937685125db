#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Terrain/TrnTypes.h"

#include <functional>
#include <span>
#include <vector>

// Queries about the current map. Heights are z values: a smaller z is higher. If no map is loaded, the world is an open
// plain.

bool MapContextExists();
u32  MapGetMissionId();                                 // 0 if no map is loaded
Rect MapGetRect();                                      // `top` is the smallest y

// Walkable areas.
bool MapIsWalkable(const MapPoint& point);              // on a walkable surface and not in an obstacle
bool MapIsOnPathMap(const MapPoint& point);             // on a walkable surface

// Returns `limit + 1` if the distance is longer than the limit.
f32  MapGetWalkDistance(const MapPoint& a, const MapPoint& b, f32 limit, bool ignoresWalls = false);

// These two functions write the corners of the path and return their number, which is 0 if there is no path.
u32  MapWalkDirection(const MapPoint& start, Vec2 offset, bool isStraight, std::span<MapPoint> points);
u32  MapFindPath(const MapPoint& start, const MapPoint& goal, f32 lengthLimit, std::span<MapPoint> points);

// Returns the seconds until a moving circle touches an obstacle, or infinity if it never does. `hit` receives the
// obstacle.
f32  MapSweepObstacles(const MapPoint& start, Vec2 velocity, f32 radius, const Rect& area, MapObstacle& hit);

// Heights. With a radius, these return the highest ground below a disc.
bool MapQueryAltitude(const MapPoint& point, f32 radius, f32& altitude, Vec3* normal = nullptr);
f32  MapQueryAltitudeValue(const MapPoint& point, f32 radius = 0);                    // 0 if there is no ground
f32  MapGetTerrainAltitude(const Vec2& point, f32 radius = 0);
Vec3 MapGetSurfaceNormal(const MapPoint& point, f32 radius = 0);
u32  MapGetSurfaceKind(const MapPoint& point);          // determines the sound of footsteps
bool MapQueryTerrainLine(const Vec2& from, const Vec2& to, std::vector<Vec3>& points);

// The grid of the terrain. TrnTypes.h has the sizes of its cells and chunks.
TrnRange MapGetVertexBounds();
// The edges of the result are multiples of `step`, which must be a power of two.
TrnVertexRect MapGetVertexRect(const Rect& rect, u32 step = 1);
TrnGridView<f32> MapGetTerrainHeightRange(const TrnRange& vertices);
TrnGridView<u8>  MapGetTerrainTileRange(const TrnRange& vertices);                    // texture indices
std::span<const u8>  MapGetSurfaceKinds();              // of each texture
std::span<const u16> MapGetTerrainTextureInfo();        // average colour of each texture, RGB 565
HGrTexture MapGetChunkTexture(const TrnVertex& vertex, u32& level);                   // see TrnGetChunkTexture

// Rays. Directions have length 1. `distance` is the maximum length, and receives the distance of a hit.
bool MapIntersectTerrain(const Vec3& origin, const Vec3& direction, f32& distance);
bool MapIntersectProps(const Vec3& origin, const Vec3& direction, f32& distance, u32& prop);
bool MapPickPoint(const Vec3& origin, const Vec3& direction, Vec3& point, u32& plane);
// Returns true if something blocks the line of sight. `fraction` receives the part of the line before the obstacle,
// from 0 to 1. `mask` consists of SightMask flags; 0x10 includes the ground.
bool MapTestLineOfSight(const Vec3& from, const Vec3& to, u32 mask, f32* fraction = nullptr, f32 radius = 0);

// Water and light.
f32  MapGetWaterHeight();
u32  MapGetWaterKind();                                 // 0 to 3
struct MapLight {
    GrColor ambientColor = 0;
    f32     ambientIntensity = 0;
    GrColor sunColor = 0;
    f32     sunIntensity = 0;
    f32     sunAngle = 0;                               // above the horizon, in radians
};
MapLight MapGetLight(u32 kind);                         // 0: at the current position, 1: the default of the map
HGrTextureCube MapGetCubeMap(u32 kind);                 // a new handle, or null
HGrTextureCube MapGetCubeMapTexture(const Vec3& position);

// The squares of the ground that the camera sees: directly in set 0, and reflected in the water in set 1.
MapVisibilityBits MapGetVisibilityBits(u32 set, u32 level);

// Start positions of a mission's characters, in lists 0 to 2.
struct MapMissionEntry {
    f32 x = 0, y = 0, angle = 0;
    u32 value = 0;
};
u32  MapGetMissionCount(u32 list);
const MapMissionEntry* MapGetMissionEntry(u32 list, u32 index);                       // null if there is no such entry
void MapGetMissionVectors(Vec3& position, Vec3& direction);                           // of the initial camera

// These functions change a prop. `key` is the number by which the servers refer to it. Unknown keys are ignored.
void MapPropPlaySequence(u32 key, u32 sequence, u32 flags);
void MapPropSetColorAdjust(u32 key, const f32 (&values)[5]);                          // arguments of GrTextureAdjust
void MapSetPropPathEnabled(u32 key, u32 instance, bool isEnabled);
void MapSetSightKeyState(u32 key, u32 state);
void MapPropBlitTexture(u32 key, u32 slot);             // see ModelBlitTexture
// Calls `paint` to draw on a prop's texture, either immediately or when the prop is first drawn. MapPropSetColorAdjust
// then has no effect on the prop. An empty function restores the texture.
using MapPropPainter = std::function<void(HGrTexture texture, bool isSecondSlot)>;
void MapPropSetTextureCallback(u32 key, MapPropPainter paint);
const char16_t* MapGetPropEntry(u32 prop);              // its model file; `prop` is a result of MapIntersectProps
