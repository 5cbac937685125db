#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Model/MdlCollide.h"

namespace {

// Points that are closer than this to the line between their neighbours are removed.
constexpr f32 LINE_TOLERANCE = 2;
// A link leads from one plane to another. Links numbered MAX_LINKS or higher belong to the map's own outlines, not to
// those of the props. Planes have 16-bit numbers.
constexpr u32 MAX_LINKS = 0x8000, MAX_PLANES = 0x10000;
constexpr f32 MAX_COORDINATE = 2'000'000;         // f32 values are exact integers up to here

struct Outline {
    std::vector<ModelCollisionPoint> points;
    f32 radius = 0;
};

f32 DistanceFromLine(const Vec3& point, const Vec3& a, const Vec3& b) {
    const Vec2 direction = Vec2Normalize({b.x - a.x, b.y - a.y});
    return std::fabs(direction.x * (point.y - a.y) - direction.y * (point.x - a.x));
}

// Returns false if the point can be removed, because the outline goes straight from `start` to the next point, and the
// flags, the plane and the link are the same as at `start`.
bool IsNeeded(const ModelCollisionPoint& start, const ModelCollisionPoint& point, const ModelCollisionPoint& next) {
    if (point.flags != start.flags || point.plane != start.plane || point.link != start.link)
        return true;
    return DistanceFromLine(point.position, start.position, next.position) >= LINE_TOLERANCE;
}

// Removes the points in the middle of straight lines.
std::vector<ModelCollisionPoint> Simplify(const std::vector<ModelCollisionPoint>& points) {
    constexpr u32 lastPointFlags = PROP_PATH_SEED | PROP_PATH_END;
    std::vector<ModelCollisionPoint> simplified;
    for (size_t i = 0; i < points.size();) {
        const ModelCollisionPoint& start = points[i++];
        simplified.push_back(start);
        if (start.flags & lastPointFlags)
            continue;
        // This stops at the last point of the outline at the latest, because its flags are different.
        while (i + 1 < points.size() && !IsNeeded(start, points[i], points[i + 1]))
            ++i;
    }
    // End the outline, or it would continue with the points of the next prop.
    if (!simplified.empty() && !(simplified.back().flags & lastPointFlags))
        simplified.back().flags |= PROP_PATH_END;
    return simplified;
}

class Builder {
public:
    explicit Builder(PropPathData& out) : m_out(out) { m_out.planeProps.assign(1, 0); }

    // Adds the outline of a prop and its extra points, which are an outline on the ground. Also sets the prop's radius.
    // Returns false if a position is invalid or there are too many planes or links.
    bool Add(u32 index, PropPlacement& prop, const Outline& outline) {
        for (const Vec2& point : prop.extraPoints)
            m_ground.push_back({{point.x, point.y, 0}, 0, 0, 0, 0});
        if (!prop.extraPoints.empty())
            m_ground.back().flags = PROP_PATH_END;
        prop.radius = prop.scale * outline.radius;
        return prop.flags & PROP_NO_OUTLINE || AddOutline(index, prop, Simplify(outline.points));
    }

    // Writes the outlines on the ground before all others, and lists both ends of the links that begin there.
    void Finish() {
        for (size_t i = 0; i < m_ground.size(); ++i)
            if (m_ground[i].flags & PROP_PATH_LINK)
                for (size_t end : {i, i + 1})
                    m_out.linkPoints.push_back({m_ground[end].position.x, m_ground[end].position.y});
        m_out.points = std::move(m_ground);
        m_out.points.insert(m_out.points.end(), m_planes.begin(), m_planes.end());
    }

private:
    // Marks the last point of an outline with PROP_PATH_END, unless it has PROP_PATH_SEED, which also ends an outline.
    // No link can begin at the last point.
    static void EndOutline(PropPathPoint& point) {
        point.flags &= ~u32(PROP_PATH_LINK);
        point.link = 0;
        if (!(point.flags & PROP_PATH_SEED))
            point.flags |= PROP_PATH_END;
    }

    static Vec3 ToWorld(const PropPlacement& prop, const Vec3& local) {
        return {(local.x * prop.forward.y + local.y * prop.forward.x) * prop.scale + prop.position.x,
                (local.y * prop.forward.y - local.x * prop.forward.x) * prop.scale + prop.position.y,
                prop.scale * local.z + prop.position.z};
    }

    // Converts a point of a model, whose position in the world is `position`. Planes and links have numbers from 1 in
    // each model. Here, they are numbered throughout the map. Only x and y determine the walkable area: they are
    // rounded, as on the servers.
    PropPathPoint ConvertPoint(const ModelCollisionPoint& source, const Vec3& position) const {
        PropPathPoint point = {
            .position = {f32(MathRoundI(position.x)), f32(MathRoundI(position.y)), position.z},
            .plane = source.plane ? source.plane + m_planeBase : 0,
            .flags = source.flags,
            .link = 0,
            .targetPlane = u16(source.targetPlane ? source.targetPlane + m_planeBase : 0),
        };
        // A link needs a following point, so the last point of an outline can't have one.
        if (source.link && !(source.flags & PROP_PATH_END)) {
            point.flags |= PROP_PATH_LINK;
            point.link = u16(source.link + m_linkBase);
        }
        return point;
    }

    // The outline of a model that has been placed on the map.
    struct PlacedOutline {
        std::vector<PropPathPoint> points;
        u32 linkCount = 0, planeCount = 0;        // the largest numbers that the model uses
    };

    // Places the outline of a model on the map. Rounding can make neighbouring points equal: only one of them is kept.
    // Returns false if a position is invalid.
    bool PlaceOutline(const PropPlacement& prop, const std::vector<ModelCollisionPoint>& sources,
                      PlacedOutline& out) const {
        for (const ModelCollisionPoint& source : sources) {
            const Vec3 position = ToWorld(prop, source.position);
            if (!(std::fabs(position.x) < MAX_COORDINATE && std::fabs(position.y) < MAX_COORDINATE))
                return false;
            const PropPathPoint point = ConvertPoint(source, position);
            PropPathPoint* previous = out.points.empty() ? nullptr : &out.points.back();
            const bool isRepeated = previous && previous->position == point.position &&
                                    previous->plane == point.plane && !(previous->flags & PROP_PATH_END);
            if (isRepeated) {
                if (source.flags & PROP_PATH_END)
                    EndOutline(*previous);
                continue;
            }
            out.points.push_back(point);
            out.linkCount = std::max(out.linkCount, u32(source.link));
            out.planeCount = std::max(out.planeCount, u32(source.plane));
        }
        return true;
    }

    // Adds an outline. Its points can be on the ground and on several planes. Returns false if a position is invalid or
    // the map now has too many planes or links.
    bool AddOutline(u32 index, const PropPlacement& prop, const std::vector<ModelCollisionPoint>& sources) {
        PlacedOutline outline;
        if (!PlaceOutline(prop, sources, outline))
            return false;
        const size_t previousGroundCount = m_ground.size(), previousPlaneCount = m_planes.size();
        for (const PropPathPoint& point : outline.points) {
            const bool isOnGround = point.plane == 0;
            (isOnGround ? m_ground : m_planes).push_back(point);
        }
        // End the outline, or it would continue with the points of the next prop, and a link could begin at the last
        // point.
        if (m_ground.size() > previousGroundCount)
            EndOutline(m_ground.back());
        if (m_planes.size() > previousPlaneCount)
            EndOutline(m_planes.back());
        m_linkBase += outline.linkCount;
        m_planeBase += outline.planeCount;
        m_out.planeProps.resize(m_planeBase + 1, u16(index));       // the new planes belong to this prop
        return m_linkBase < MAX_LINKS && m_planeBase < MAX_PLANES;
    }

    PropPathData& m_out;
    std::vector<PropPathPoint> m_ground, m_planes;
    u32 m_planeBase = 0, m_linkBase = 0;
};

// Returns the outline of a model, which is only read once.
const Outline& PrCollisionGetModelData(std::unordered_map<std::u16string, Outline>& cache, const std::u16string& model,
                                       PropOutlineReader readOutlines, bool& isComplete) {
    const auto [entry, isNew] = cache.try_emplace(model);
    Outline& outline = entry->second;
    if (!isNew)
        return outline;
    ModelCollisionData data;
    isComplete &= readOutlines(model.c_str(), data);
    outline.points = std::move(data.points);
    // Use the bounds with index 0, or the last bounds if none have that index.
    for (const ModelBounds& bounds : data.bounds) {
        outline.radius = bounds.size.radius;
        if (bounds.index == 0)
            break;
    }
    return outline;
}

} // namespace

bool PropsReadFileOutlines(const char16_t* model, ModelCollisionData& collisionData) {
    const HandlePtr<HFile> file(ModelOpenCollision(model));
    if (file)
        ModelReadCollisionData(file.get(), collisionData);
    else if (const u32 id = FileNameToId(model))
        LogPrintf(LOG_ERROR, "Prop FileExists: %08x", id);
    return file != nullptr;
}

bool PrCollisionBuild(std::vector<PropPlacement>& props, const MapNames& names, MsProgress& progress, PropPathData& out,
                      bool& isComplete, PropOutlineReader readOutlines) {
    std::unordered_map<std::u16string, Outline> outlines;
    Builder builder(out);
    for (u32 i = 0; i < props.size(); ++i) {
        MsProgress::Step step(progress, 1 / f32(props.size()));
        const std::u16string& model = names[props[i].nameIndex];
        if (!builder.Add(i, props[i], PrCollisionGetModelData(outlines, model, readOutlines, isComplete)))
            return false;
    }
    builder.Finish();
    return true;
}
