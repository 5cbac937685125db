#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"
#include "Engine/Map/MapData.h"
#include "Engine/Path/PathFlood.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>

using namespace IPath;

namespace {

// The two bits of PROP_PATH_LINK_SIDES. Each permits one direction.
constexpr u32 LINK_SIDE_1 = 0x8, LINK_SIDE_2 = 0x10;

// Converts a point of the map's collision data to the format of the props. If the point has flags, a link to another
// plane begins there. `link` is the number of that link.
PropPathPoint ConvertPoint(const CollPoint& source, bool isLast, u16 link) {
    constexpr u32 collisionSide1 = 1, collisionSide2 = 2;
    PropPathPoint point{};
    point.position = {source.position.x, source.position.y, 0};
    if (isLast) {
        point.flags = PROP_PATH_END;
    } else if (source.flags & (collisionSide1 | collisionSide2)) {
        point.flags = PROP_PATH_LINK;
        if (source.flags & collisionSide1)
            point.flags |= LINK_SIDE_1;
        if (source.flags & collisionSide2)
            point.flags |= LINK_SIDE_2;
        point.link = link;
    }
    return point;
}

// Returns the outlines of the map's collision data and then those of the props, all in the format of the props.
PropPathData GatherOutlines(const MapRecord& map) {
    constexpr u16 firstMapLink = 0x8000;          // the links of the props have smaller numbers
    const PropPathData& props = PropsGetPathData(*map.props);
    PropPathData result = {{}, props.planeProps, props.linkPoints};
    result.planeProps.resize(std::max<size_t>(result.planeProps.size(), 1));       // plane 0, the ground, always exists
    u16 nextLink = firstMapLink;
    for (const std::vector<CollPoint>& outline : map.collision->outlines)
        for (size_t i = 0; i < outline.size(); ++i) {
            const bool isLast = i + 1 == outline.size();
            const PropPathPoint point = ConvertPoint(outline[i], isLast, nextLink);
            result.points.push_back(point);
            if (point.flags & PROP_PATH_LINK) {
                ++nextLink;
                result.linkPoints.insert(result.linkPoints.end(), {outline[i].position, outline[i + 1].position});
            }
        }
    result.points.insert(result.points.end(), props.points.begin(), props.points.end());
    return result;
}

// Returns the PathPortalRecord::Sides from which routes can pass a link.
u8 GetPortalSides(u32 linkFlags, bool beginsAtUpperEnd) {
    // Side 1 is on the left if the link's first point is its upper end, otherwise on the right.
    const u8 side1 = beginsAtUpperEnd ? PathPortalRecord::FROM_LEFT : PathPortalRecord::FROM_RIGHT;
    const u8 side2 = beginsAtUpperEnd ? PathPortalRecord::FROM_RIGHT : PathPortalRecord::FROM_LEFT;
    return u8((linkFlags & LINK_SIDE_1 ? side1 : 0) | (linkFlags & LINK_SIDE_2 ? side2 : 0));
}

// Makes the last segment of a plane a portal to the link's target plane. Returns false if there are too many portals.
bool AddPortal(const PropPathPoint& link, bool beginsAtUpperEnd, PathPlaneOutline& plane) {
    if (plane.portals.size() == PathFileMap::NO_PORTAL)
        return false;
    plane.segments.back().portal = u16(plane.portals.size());
    plane.portals.push_back({link.targetPlane, link.link, GetPortalSides(link.flags, beginsAtUpperEnd)});
    return true;
}

// Adds the seeds, segments and portals of all outlines to their planes. Each point begins a segment to the next one,
// except seeds and the last point of an outline. Returns false if the outlines are invalid.
bool AddOutlines(std::span<const PropPathPoint> points, std::vector<PathPlaneOutline>& planes) {
    const auto isValid = [&](const PropPathPoint& p) {
        return std::fabs(p.position.x) <= Point::MAX_COORDINATE && std::fabs(p.position.y) <= Point::MAX_COORDINATE &&
               p.plane < planes.size();
    };
    if (!std::ranges::all_of(points, isValid))
        return false;
    for (size_t i = 0; i < points.size(); ++i) {
        const PropPathPoint& p = points[i];
        PathPlaneOutline& plane = planes[p.plane];
        const Point from = Point::From({p.position.x, p.position.y});
        if (p.flags & PROP_PATH_SEED)
            plane.seeds.push_back(from);
        const bool beginsSegment = !(p.flags & (PROP_PATH_SEED | PROP_PATH_END)) && i + 1 < points.size();
        if (!beginsSegment)
            continue;
        const Point to = Point::From({points[i + 1].position.x, points[i + 1].position.y});
        if (from == to) {
            LogPrintf(LOG_DEBUG, "Degenerate pathing segment at (%g, %g)", f64(p.position.x), f64(p.position.y));
            continue;
        }
        plane.segments.push_back(PathSegment::Between(from, to));
        const bool isLink = p.flags & PROP_PATH_LINK && p.targetPlane < planes.size();
        const bool beginsAtUpperEnd = from > to;
        if (isLink && !AddPortal(p, beginsAtUpperEnd, plane))
            return false;
    }
    return true;
}

// Returns the outlines of all planes, or an empty list if the map's data is invalid.
std::vector<PathPlaneOutline> PathDataGather(const MapRecord& map, std::span<const Vec2> seeds,
                                             const PropPathData& outlines) {
    constexpr f32 maxSeedCoordinate = 131'071;
    std::vector<PathPlaneOutline> planes(outlines.planeProps.size());
    for (const Vec2& seed : seeds) {
        if (!(std::fabs(seed.x) < maxSeedCoordinate && std::fabs(seed.y) < maxSeedCoordinate))
            return {};
        // Round the seeds like the servers, whose checksum includes them.
        planes[0].seeds.push_back(Point::From({f32(MathRoundI(seed.x) / 4 * 4), f32(MathRoundI(seed.y) / 4 * 4)}));
    }
    if (!AddOutlines(outlines.points, planes))
        return {};
    const std::vector<PathSegment> ground = PathFloodBuild(map.params, *map.terrain, seeds, outlines.linkPoints);
    planes[0].segments.insert(planes[0].segments.begin(), ground.begin(), ground.end());
    return ground.empty() ? std::vector<PathPlaneOutline>() : planes;
}

// The message for a plane without any segments.
constexpr char EMPTY_PLANE_MESSAGE[] =
    "This map has %u pathable props but only %u pathing maps were built. This can happen when there are props that "
    "have nothing but degenerate pathing segments. Check for props that have been placed in ways that would "
    "invalidate their pathing.  For example a horizontal walkable plane that has been rotated making it vertical would "
    "cause this error.Check DazOzir.log for the locations of the degenerate pathing data.";

// Divides each plane into trapezoids and writes it. Returns false if one of them can't be built.
bool PathDataBuildMaps(std::vector<PathPlaneOutline> planes, TArray<u8>& out) {
    PathSeams seams;
    MsWrite(out, u32(planes.size()));
    for (u32 plane = 0; plane < planes.size(); ++plane) {
        if (planes[plane].segments.empty()) {
            LogPrintf(LOG_ERROR, EMPTY_PLANE_MESSAGE, u32(planes.size()), plane);
            return false;
        }
        const std::optional<PathFileMap> map = PathBuildMap(plane, std::move(planes[plane]), seams);
        if (!map) {
            LogPrintf(LOG_ERROR, "Failed to build path map for map index %d", plane);
            return false;
        }
        map->Write(out);
    }
    return true;
}

// Returns the plants that block characters.
std::vector<MapObstacle> GatherObstacles(const MapRecord& map) {
    constexpr u32 finestLevel = 2;
    constexpr bool onlyBlocking = true;
    std::vector<ZnPlacement> plants;
    ZnCollectInstances(*map.zones, *map.terrain, finestLevel, onlyBlocking, plants);
    std::vector<MapObstacle> obstacles;
    for (const ZnPlacement& plant : plants)
        obstacles.push_back({{plant.position.x, plant.position.y}, plant.blockingRadius});
    return obstacles;
}

// The path chunk of a published map.
struct StrippedPath {
    u32 stamp = 0;
    std::vector<Vec2> seeds;
    u32 serverChecksum = 0;

    bool Read(std::span<const u8> data) {
        MsReader reader(data);
        if (reader.Get<u32>() != FILE_SIGNATURE || reader.Get<u8>() != FILE_VERSION)
            return false;
        stamp = reader.Get<u32>();
        // The reader remembers a failure, so only the last result has to be checked.
        MsChunkExpectTag(MAP_STRIPPED, reader, TAG_SEEDS);
        seeds = reader.GetMany<Vec2>(reader.Get<u16>());
        MsChunkExpectTag(MAP_STRIPPED, reader, TAG_CHECKSUM);
        serverChecksum = reader.Get<u32>();
        reader.Skip(sizeof(u8));                  // only used in bloated chunks: whether the checksums differ
        return MsChunkExpectTag(MAP_STRIPPED, reader, TAG_END) && stamp != NONE;
    }
};

// The parts that the client computes and adds to the path chunk.
struct ComputedParts {
    TArray<u8> maps, obstacles;
    std::vector<u16> planeProps;
};

void WriteBloated(const StrippedPath& source, const ComputedParts& parts, TArray<u8>& out) {
    const TArray<u8>&maps = parts.maps, &obstacles = parts.obstacles;
    const u32 checksum = Crc32(0, maps.Data(), maps.Count()) ^ Crc32(0, obstacles.Data(), obstacles.Count());
    const auto writeList = [&](const auto& values) {
        MsWrite(out, u16(values.size()));
        for (const auto& value : values)
            MsWrite(out, value);
    };
    for (u32 value : {FILE_SIGNATURE, FILE_VERSION, source.stamp})
        MsWrite(out, value);
    MsChunkWrite(MAP_BLOATED, TAG_SEEDS, out, [&] { writeList(source.seeds); });
    MsChunkWrite(MAP_BLOATED, TAG_MAPS, out, [&] { out.AddMany(maps.Data(), maps.Count()); });
    MsChunkWrite(MAP_BLOATED, TAG_PROPS, out, [&] { writeList(parts.planeProps); });
    MsChunkWrite(MAP_BLOATED, TAG_OBSTACLES, out, [&] { out.AddMany(obstacles.Data(), obstacles.Count()); });
    MsChunkWrite(MAP_BLOATED, TAG_CHECKSUM, out, [&] {
        MsWrite(out, source.serverChecksum);
        MsWrite(out, u8(checksum != source.serverChecksum));
    });
    MsChunkWriteTag(MAP_BLOATED, TAG_END, out);
}

} // namespace

bool PathBloat(const MapRecord& map, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out) {
    StrippedPath source;
    if (!source.Read(stripped))
        return false;

    const PropPathData outlines = GatherOutlines(map);
    ComputedParts parts{.maps = {}, .obstacles = {}, .planeProps = outlines.planeProps};
    std::vector<PathPlaneOutline> planes;
    {
        const MsProgress::Step step(progress, 0.2f);
        planes = PathDataGather(map, source.seeds, outlines);
    }
    const MsProgress::Step step(progress, 0.8f);
    if (planes.empty()) {
        LogPrintf(LOG_ERROR, "Failed to build path map for map index %d", 0);
        return false;
    }
    if (!PathDataBuildMaps(std::move(planes), parts.maps))
        return false;
    PathObstacleGrid::Write(map.params.rect, GatherObstacles(map), parts.obstacles);
    WriteBloated(source, parts, out);
    return true;
}
