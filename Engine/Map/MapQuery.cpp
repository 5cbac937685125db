#include "Engine/Map/MapQuery.h"
#include "Base/rtl/Log.h"
#include "Engine/Map/MapInt.h"
#include "Engine/Model/MdlApi.h"

#include <limits>

namespace {

Vec2 ClampToRect(const Rect& rect, const Vec2& point) {
    const auto clamp = [](f32 value, f32 low, f32 high) {
        const f32 border = std::min(1.0f, high - low);
        // Also returns the lower end if `value` isn't a number.
        return value > low + border ? std::min(value, high - border) : low + border;
    };
    return {clamp(point.x, rect.left, rect.right), clamp(point.y, rect.top, rect.bottom)};
}

bool IsInside(const Rect& rect, const Vec2& point) {
    return point.x >= rect.left && point.x <= rect.right && point.y >= rect.top && point.y <= rect.bottom;
}

// Returns the prop that the point's plane belongs to. Its index is -1 for the ground and for invalid planes.
PathProp FindProp(MapRecord& map, const MapPoint& point) {
    const PathProp prop = point.plane ? PathGetProp(*map.path, point.plane) : PathProp();
    return prop.prop >= 0 && u32(prop.prop) < PropsGetCount(*map.props) ? prop : PathProp();
}

} // namespace

Rect MapGetRect() {
    constexpr f32 halfWidth = 65'536;
    const MapRecord* map = MapGetCurrent();
    return map ? map->params.rect : Rect{-halfWidth, -halfWidth, halfWidth, halfWidth};
}

bool MapIsWalkable(const MapPoint& point) {
    MapRecord* map = MapGetCurrent();
    return !map || PathIsWalkable(*map->path, map->params.rect, point);
}

bool MapIsOnPathMap(const MapPoint& point) {
    MapRecord* map = MapGetCurrent();
    return !map || PathLocate(*map->path, point);
}

// Returns the length of a route from `start` through the corners to the target. If the corners end before the target,
// this includes the straight line for the rest of the way.
static f32 GetRouteLength(const MapPoint& start, std::span<const MapPoint> corners, const MapPoint& target) {
    f32 length = 0;
    Vec2 previous = start.Flat();
    for (const MapPoint& corner : corners) {
        length += Vec2Length(corner.Flat() - previous);
        previous = corner.Flat();
    }
    return length + Vec2Length(target.Flat() - previous);
}

// Returns the length of the shortest route between two points, or `limit + 1` if it is longer than the limit. If walls
// are ignored, the route is a straight line.
f32 MapGetWalkDistance(const MapPoint& a, const MapPoint& b, f32 limit, bool ignoresWalls) {
    constexpr f32 extraLength = 500;              // the search overestimates the length of a route
    constexpr f32 adjacentDistance = 1;
    constexpr size_t maxCorners = 20;
    const f32 tooFar = limit + 1;
    // Always search from the same end, so that the distance is the same in both directions.
    const bool isSwapped = b.plane != a.plane ? b.plane > a.plane : b.y > a.y;
    const MapPoint &from = isSwapped ? b : a, &to = isSwapped ? a : b;
    const f32 straightDistance = Vec2Length(to.Flat() - from.Flat());
    const bool isAdjacent = from.plane == to.plane && straightDistance <= adjacentDistance;
    MapRecord* map = MapGetCurrent();
    if (!map || ignoresWalls || isAdjacent)
        return std::min(straightDistance, tooFar);

    MapPoint corners[maxCorners];
    const u32 count = PathFindRoute(*map->path, from, to, limit + extraLength, corners);
    if (!count)
        return tooFar;
    return std::min(GetRouteLength(from, {corners, count}, to), tooFar);
}

u32 MapWalkDirection(const MapPoint& start, Vec2 offset, bool isStraight, std::span<MapPoint> points) {
    constexpr f32 extraLength = 0.5f;
    ASSERT(!points.empty());
    MapRecord* map = MapGetCurrent();
    if (!map || offset == Vec2{}) {
        points[0] = {start.x + offset.x, start.y + offset.y, start.plane};
        return 1;
    }
    return PathWalk(*map->path, start, Vec2Normalize(offset), Vec2Length(offset) + extraLength, isStraight, points);
}

// A path that changes planes at the goal has several corners there. Keeps only one of them, which is on the goal's
// plane, and returns the new number of corners.
static u32 MergeCornersAtGoal(std::span<MapPoint> corners, u32 count, const MapPoint& goal) {
    while (count > 1 && corners[count - 2].Flat() == goal.Flat()) {
        --count;
        corners[count - 1].plane = goal.plane;
    }
    return count;
}

// Walks in a straight line towards the goal. Writes the corners, and returns their number, or 0 if the walk doesn't
// reach the goal.
static u32 FindStraightPath(const MapPoint& start, const MapPoint& goal, std::span<MapPoint> points) {
    constexpr bool isStraight = true;
    const Vec2 offset = goal.Flat() - start.Flat();
    const u32 count = MapWalkDirection(start, offset, isStraight, points);
    if (!count)
        return 0;
    // The length alone doesn't prove that the walk reaches the goal: the line may pass below a bridge that the goal is
    // on, for example, or the goal may be inside an obstacle.
    MapPoint& end = points[count - 1];
    const bool isLongEnough = Vec2Length(end.Flat() - start.Flat()) >= Vec2Length(offset);
    if (!isLongEnough || end.plane != goal.plane || !MapIsWalkable(goal))
        return 0;
    end = goal;
    return MergeCornersAtGoal(points, count, goal);
}

// Writes the corners of a path from the start to the goal, and returns their number.
u32 MapFindPath(const MapPoint& start, const MapPoint& goal, f32 lengthLimit, std::span<MapPoint> points) {
    ASSERT(!points.empty());
    MapRecord* map = MapGetCurrent();
    if (!map) {
        points[0] = goal;
        return 1;
    }
    const u32 straightCount = FindStraightPath(start, goal, points);
    return straightCount ? straightCount : PathFindRoute(*map->path, start, goal, lengthLimit, points);
}

f32 MapSweepObstacles(const MapPoint& start, Vec2 velocity, f32 radius, const Rect& area, MapObstacle& hit) {
    MapRecord* map = MapGetCurrent();
    return map ? PathSweepObstacles(*map->path, map->params.rect, start, velocity, radius, area, hit)
               : std::numeric_limits<f32>::infinity();
}

// Returns the position of a point, or the nearest one on the map if the point is outside.
static Vec2 GetPositionOnMap(const Rect& mapRect, const MapPoint& point) {
    const Vec2 position = point.Flat();
    if (IsInside(mapRect, position))
        return position;
    LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__,
                  "MapQueryAltitude() invalid params point=(%f,%f,%u) mapRect=(%f,%f,%f,%f)", f64(position.x),
                  f64(position.y), point.plane, f64(mapRect.left), f64(mapRect.top), f64(mapRect.right),
                  f64(mapRect.bottom));
    return ClampToRect(mapRect, position);
}

// Finds the height of the surface that a character at this point stands on. On a prop, that is the prop or the ground,
// whichever is higher. Heights are z values, so the smaller one is higher.
bool MapQueryAltitude(const MapPoint& point, f32 radius, f32& altitude, Vec3* normal) {
    constexpr Vec3 up = {0, 0, -1};
    altitude = 0;
    if (normal)
        *normal = up;
    MapRecord* map = MapGetCurrent();
    if (!map)
        return false;
    const Vec2 position = GetPositionOnMap(map->params.rect, point);
    f32 groundAltitude = 0;                       // stays 0 if there is no ground
    const bool hasGround = TrnQueryAltitude(*map->terrain, position, radius, &groundAltitude, normal);
    altitude = groundAltitude;
    const PathProp prop = FindProp(*map, point);
    const bool isOnGround = prop.prop < 0;
    if (isOnGround)
        return hasGround;

    // The surfaces of props count as level (see MapGetSurfaceNormal), even where the ground rises above them.
    if (normal)
        *normal = up;
    f32 propAltitude;
    const Vec3 groundPoint = {position.x, position.y, groundAltitude};
    if (!PropsQueryPlaneAltitude(*map->props, u32(prop.prop), u32(prop.instance), groundPoint, radius, propAltitude))
        return false;
    altitude = std::min(groundAltitude, propAltitude);
    return true;
}

f32 MapQueryAltitudeValue(const MapPoint& point, f32 radius) {
    f32 altitude;
    return MapQueryAltitude(point, radius, altitude) ? altitude : 0;
}

f32 MapGetTerrainAltitude(const Vec2& point, f32 radius) {
    MapRecord& map = *MapGetCurrent();
    f32 altitude = 0;
    return TrnQueryAltitude(*map.terrain, ClampToRect(map.params.rect, point), radius, &altitude) ? altitude : 0;
}

Vec3 MapGetSurfaceNormal(const MapPoint& point, f32 radius) {
    MapRecord& map = *MapGetCurrent();
    if (point.plane)
        return {0, 0, -1};
    return TrnQueryNormalDisc(*map.terrain, ClampToRect(map.params.rect, point.Flat()), radius);
}

constexpr u32 SURFACE_UNKNOWN = 0, SURFACE_SOIL = 4, SURFACE_STONE = 12;
constexpr u32 SURFACE_HARD_A = 28, SURFACE_HARD_B = 40;         // hard like stone, with other sounds

static u32 GetGroundKind(const TrnTerrain& terrain, const Vec2& position) {
    constexpr u32 kindMask = 0x3C;                // the other bits say which plants grow on the ground
    TrnVertex vertex;
    if (!TrnQueryNearestVertex(terrain, position, vertex))
        return SURFACE_UNKNOWN;
    const u32 kind = TrnMapSurfaceKindAt(terrain, vertex.column, vertex.row) & kindMask;
    return kind ? kind : SURFACE_SOIL;
}

// Returns the type of a prop's surface, which depends on the class of its model.
static u32 GetPropKind(const Props& props, u32 prop) {
    constexpr u32 hardClassA = 0x100, hardClassB = 0x10, stoneClass = 0x80;
    const HandlePtr<HModel> model(PropsGetModel(props, prop));
    const u32 classFlags = model ? ModelGetClassFlags(model.get()) : 0;
    if (classFlags & hardClassA)
        return SURFACE_HARD_A;
    if (classFlags & hardClassB)
        return SURFACE_HARD_B;
    return classFlags & stoneClass ? SURFACE_STONE : SURFACE_UNKNOWN;
}

// Returns the surface type at a point, on the ground or on a prop. It determines the effects and sounds of footsteps.
u32 MapGetSurfaceKind(const MapPoint& point) {
    MapRecord& map = *MapGetCurrent();
    const bool isOnGround = point.plane == 0;
    if (isOnGround)
        return GetGroundKind(*map.terrain, point.Flat());
    const PathProp prop = FindProp(map, point);
    return prop.prop < 0 ? SURFACE_UNKNOWN : GetPropKind(*map.props, u32(prop.prop));
}

bool MapQueryTerrainLine(const Vec2& from, const Vec2& to, std::vector<Vec3>& points) {
    return TrnQueryLineProfile(*MapGetCurrent()->terrain, from, to, points);
}

TrnRange MapGetVertexBounds() { return TrnQueryVertexBounds(*MapGetCurrent()->terrain); }
TrnVertexRect MapGetVertexRect(const Rect& rect, u32 step) {
    return TrnQueryVertexRect(*MapGetCurrent()->terrain, rect, step);
}
TrnGridView<f32> MapGetTerrainHeightRange(const TrnRange& vertices) {
    return TrnMapHeightRange(*MapGetCurrent()->terrain, vertices);
}
TrnGridView<u8> MapGetTerrainTileRange(const TrnRange& vertices) {
    return TrnMapTextureRange(*MapGetCurrent()->terrain, vertices);
}
std::span<const u8>  MapGetSurfaceKinds() { return TrnMapGetSurfaceKinds(*MapGetCurrent()->terrain); }
std::span<const u16> MapGetTerrainTextureInfo() { return TrnGetLayerColors(*MapGetCurrent()->terrain); }
HGrTexture MapGetChunkTexture(const TrnVertex& vertex, u32& level) {
    return TrnGetChunkTexture(*MapGetCurrent()->terrain, vertex, level);
}

bool MapIntersectTerrain(const Vec3& origin, const Vec3& direction, f32& distance) {
    return TrnIntersectRay(*MapGetCurrent()->terrain, origin, direction, distance);
}

// Tests the models of all props whose bounds the ray hits. `prop` receives the nearest one.
bool MapIntersectProps(const Vec3& origin, const Vec3& direction, f32& distance, u32& prop) {
    const Props& props = *MapGetCurrent()->props;
    bool hasHit = false;
    for (u32 i = 0; i < PropsGetCount(props); ++i) {
        if (PropsIntersectBounds(props, i, origin, direction, distance) &&
            PropsIntersectModels(props, i, origin, direction, distance)) {
            hasHit = true;
            prop = i;
        }
    }
    return hasHit;
}

// Finds the first point at which a ray hits the ground or a walkable surface of a prop.
bool MapPickPoint(const Vec3& origin, const Vec3& direction, Vec3& point, u32& plane) {
    constexpr f32 maxDistance = 25000;
    MapRecord& map = *MapGetCurrent();
    f32 distance = maxDistance;
    u32 prop, surface;
    bool hasHit = PropsPick(*map.props, origin, direction, distance, prop, surface);
    plane = hasHit ? PathFindPropMap(*map.path, prop, surface - 1) : 0;        // PropsPick counts surfaces from 1
    if (TrnIntersectRay(*map.terrain, origin, direction, distance)) {
        hasHit = true;                            // the ground is in front of the prop
        plane = 0;
    }
    point = hasHit ? origin + direction * distance : Vec3{};
    return hasHit;
}

// Returns true if the line of sight is blocked. `fraction` receives the part of the line before the nearest obstacle.
bool MapTestLineOfSight(const Vec3& from, const Vec3& to, u32 mask, f32* fraction, f32 radius) {
    constexpr u32 groundMask = 0x10;
    MapRecord* map = MapGetCurrent();
    if (!map || from == to)
        return false;
    f32 nearest = map->sight->TestSegment(from, to, mask, radius);
    f32 groundFraction;
    if (mask & groundMask && TrnIntersectSegment(*map->terrain, from, to, groundFraction))
        nearest = std::min(nearest, groundFraction);
    if (fraction)
        *fraction = nearest;
    return nearest < 1;
}

f32 MapGetWaterHeight() { return MapGetCurrent()->water->Height(); }
u32 MapGetWaterKind() { return EnvGetSettings(*MapGetCurrent()->env).water.kind; }

MapLight MapGetLight(u32 kind) {
    ASSERT(kind <= 1);
    const EnvManager& env = *MapGetCurrent()->env;
    const EnvLightPart& light = (kind == 0 ? EnvGetSettings(env) : EnvGetDefaultSettings(env)).light;
    return {light.ambientColor, light.ambientIntensity, light.sunColor, light.sunIntensity, light.sunAngle};
}

HGrTextureCube MapGetCubeMap(u32 kind) {
    const MapRecord* map = MapGetCurrent();
    return map ? map->cubeMap->Get(kind) : nullptr;
}
HGrTextureCube MapGetCubeMapTexture(const Vec3& position) { return MapGetCurrent()->cubeMap->FindNearest(position); }

static const std::vector<MapMissionEntry>& GetMissionList(u32 list) {
    ASSERT(list < MapMission::LIST_COUNT);
    return MapGetCurrent()->mission.lists[list];
}
u32 MapGetMissionCount(u32 list) { return u32(GetMissionList(list).size()); }
const MapMissionEntry* MapGetMissionEntry(u32 list, u32 index) {
    return index < MapGetMissionCount(list) ? &GetMissionList(list)[index] : nullptr;
}

void MapGetMissionVectors(Vec3& position, Vec3& direction) {
    position = MapGetCurrent()->mission.position;
    direction = MapGetCurrent()->mission.direction;
}

void MapPropPlaySequence(u32 key, u32 sequence, u32 flags) {
    Props& props = *MapGetCurrent()->props;
    if (const s32 index = PropsFindKey(props, key); index >= 0)
        PropsPlaySequence(props, u32(index), sequence, flags);
}

void MapPropSetColorAdjust(u32 key, const f32 (&values)[5]) {
    Props& props = *MapGetCurrent()->props;
    if (const s32 index = PropsFindKey(props, key); index >= 0)
        PropsSetColorAdjust(props, u32(index), values);
}

void MapSetPropPathEnabled(u32 key, u32 instance, bool isEnabled) {
    MapRecord& map = *MapGetCurrent();
    const s32 index = PropsFindKey(*map.props, key);
    if (const u32 plane = index < 0 ? 0 : PathFindPropMap(*map.path, u32(index), instance))
        PathEnableMap(*map.path, plane, isEnabled);
}

void MapSetSightKeyState(u32 key, u32 state) { MapGetCurrent()->sight->SetKeyState(key, state); }

void MapPropBlitTexture(u32 key, u32 slot) {
    const Props& props = *MapGetCurrent()->props;
    const s32 index = PropsFindKey(props, key);
    if (const HandlePtr<HModel> model{index < 0 ? nullptr : PropsGetModel(props, u32(index))})
        ModelBlitTexture(model.get(), slot);
}

void MapPropSetTextureCallback(u32 key, MapPropPainter paint) {
    Props& props = *MapGetCurrent()->props;
    if (const s32 index = PropsFindKey(props, key); index >= 0)
        PropsSetTextureCallback(props, u32(index), std::move(paint));
}

const char16_t* MapGetPropEntry(u32 prop) { return PropsGetFile(*MapGetCurrent()->props, prop); }
