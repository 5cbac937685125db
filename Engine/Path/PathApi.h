#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/MapPoint.h"
#include "Engine/Map/MapParams.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Services/MsProgress.h"

#include <memory>
#include <span>

// Where one can walk on a map: what the map asks of it. Plane 0 is the ground, the others are surfaces of props.

class PathContext;
void PathDestroy(PathContext* context);
struct PathCloser {
    void operator()(PathContext* context) const { PathDestroy(context); }
};
using PathPtr = std::unique_ptr<PathContext, PathCloser>;

PathPtr PathCreate(const MapGuid& guid);          // nowhere
PathPtr PathImport(const MapGuid& guid, std::span<const u8> data, MsProgress& progress);
// Works out where one can walk from what was bloated before it.
struct MapRecord;
bool PathBloat(const MapRecord& map, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out);

// -1 and -1 for the ground and for a plane that the map doesn't have.
struct PathProp { s32 prop = -1, instance = -1; };
PathProp PathGetProp(PathContext& context, u32 plane);
u32  PathFindPropMap(PathContext& context, u32 prop, u32 instance);                   // its plane, 0 for none
void PathEnableMap(PathContext& context, u32 plane, bool on);

bool PathLocate(PathContext& context, const MapPoint& point);
bool PathIsWalkable(PathContext& context, const Rect& mapRect, const MapPoint& point);
// Both write corners and return how many. A straight walk ends at the first wall, another slides along it.
u32  PathWalk(PathContext& context, const MapPoint& start, const Vec2& direction, f32 distance, bool isStraight,
              std::span<MapPoint> points);
u32  PathFindRoute(PathContext& context, const MapPoint& start, const MapPoint& goal, f32 lengthLimit,
                   std::span<MapPoint> points);
f32  PathSweepObstacles(PathContext& context, const Rect& mapRect, const MapPoint& start, const Vec2& velocity,
                        f32 radius,
                        const Rect& within, MapObstacle& hit);
