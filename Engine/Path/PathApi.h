#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/MapPoint.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Services/MsProgress.h"

#include <memory>
#include <span>
#include <vector>

// Where one can walk on a map: what the map asks of it. Plane 0 is the ground, the others are surfaces of props.
//
// PathBuild cuts the outlines of PathFlood and of the props into trapezoids, once for each map; PathDir walks over them
// and PathFind searches through them. Both must choose as the servers do, even where another way is shorter: whoever
// ends up elsewhere is pulled back.

class PathContext;
void PathDestroy(PathContext* context);
struct PathCloser {
    void operator()(PathContext* context) const { PathDestroy(context); }
};
using PathPtr = std::unique_ptr<PathContext, PathCloser>;

PathPtr PathCreate(const MapGuid& guid);          // nowhere
// Null when it is damaged.
PathPtr PathImport(const MapGuid& guid, std::span<const u8> data, MsProgress& progress);
// Works out where one can walk from what was bloated before it.
struct MapRecord;
bool PathBloat(const MapRecord& map, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out);

bool PathIsInSync(const PathContext& context);    // what was worked out here is what the servers have

// -1 and -1 for the ground and for a plane that the map doesn't have.
struct PathProp { s32 prop = -1, instance = -1; };
PathProp PathGetProp(PathContext& context, u32 plane);
u32  PathFindPropMap(PathContext& context, u32 prop, u32 instance);                   // its plane, 0 for none
void PathEnableMap(PathContext& context, u32 plane, bool on);

bool PathLocate(PathContext& context, const MapPoint& point);                         // it lies on its plane
bool PathIsWalkable(PathContext& context, const Rect& mapRect, const MapPoint& point);
// Both write corners, without the start, and return how many: 0 when the start is nowhere near its plane. A straight
// walk ends at the first wall, another slides along it. Without a route shorter than the limit one walks straight.
u32  PathWalk(PathContext& context, const MapPoint& start, const Vec2& direction, f32 distance, bool isStraight,
              std::span<MapPoint> points);
u32  PathFindRoute(PathContext& context, const MapPoint& start, const MapPoint& goal, f32 lengthLimit,
                   std::span<MapPoint> points);
f32  PathSweepObstacles(PathContext& context, const Rect& mapRect, const MapPoint& start, const Vec2& velocity,
                        f32 radius, const Rect& within, MapObstacle& hit);

// For developers, of the ground: both ends of each wall, and a byte for each cell of the terrain, 0 where one can walk
std::vector<Vec2> PathCollectWalls(const PathContext& context);
std::span<const MapObstacle> PathGetObstacles(const PathContext& context);
std::vector<u8> PathFloodGrid(const PathContext& context, const Rect& mapRect);
