#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/MapPoint.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Services/MsProgress.h"

#include <memory>
#include <span>
#include <vector>

// The walkable area of a map. Plane 0 is the ground; the other planes are surfaces of props.
//
// PathBuild divides the planes into trapezoids, once for each map. Their outlines come from PathFlood and from the
// props. PathDir walks over the trapezoids, and PathFind finds routes. Both have to choose the same path as the
// servers, even if another one is shorter: a server moves a character back if it is somewhere else.

class PathContext;
void PathDestroy(PathContext* context);
struct PathCloser {
    void operator()(PathContext* context) const { PathDestroy(context); }
};
using PathPtr = std::unique_ptr<PathContext, PathCloser>;

PathPtr PathCreate(const MapGuid& guid);          // without any walkable area
// Returns null if the data is corrupt.
PathPtr PathImport(const MapGuid& guid, std::span<const u8> data, MsProgress& progress);
// Converts the path chunk of a published map. It has no walkable areas: they are computed from the other layers, which
// must already be in `map`.
struct MapRecord;
bool PathBloat(const MapRecord& map, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out);

bool PathIsInSync(const PathContext& context);    // true if the computed area is the same as that of the servers

// The prop that a plane belongs to. `prop` and `instance` are -1 for the ground, and for a plane that doesn't exist.
struct PathProp { s32 prop = -1, instance = -1; };
PathProp PathGetProp(PathContext& context, u32 plane);
u32  PathFindPropMap(PathContext& context, u32 prop, u32 instance);                   // returns the plane, or 0
void PathEnableMap(PathContext& context, u32 plane, bool isEnabled);

bool PathLocate(PathContext& context, const MapPoint& point);                         // true if it is on its plane
bool PathIsWalkable(PathContext& context, const Rect& mapRect, const MapPoint& point);
// PathWalk and PathFindRoute write the corners of the path, without its start, and return their number. They return 0
// if the start is too far from its plane. A straight walk ends at the first wall; other walks slide along it. If there
// is no route shorter than the limit, PathFindRoute walks straight towards the target.
u32  PathWalk(PathContext& context, const MapPoint& start, const Vec2& direction, f32 distance, bool isStraight,
              std::span<MapPoint> points);
u32  PathFindRoute(PathContext& context, const MapPoint& start, const MapPoint& target, f32 lengthLimit,
                   std::span<MapPoint> points);
f32  PathSweepObstacles(PathContext& context, const Rect& mapRect, const MapPoint& start, const Vec2& velocity,
                        f32 radius, const Rect& within, MapObstacle& hit);

// For debugging. These only describe the ground.
std::vector<Vec2> PathCollectWalls(const PathContext& context);                       // both ends of each wall
std::span<const MapObstacle> PathGetObstacles(const PathContext& context);
std::vector<u8> PathFloodGrid(const PathContext& context, const Rect& mapRect);       // by terrain cell; 0: walkable
