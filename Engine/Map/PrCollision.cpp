#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Model/MdlCollide.h"

namespace {

// Points of a straight run that lie nearer to it than this are left out.
constexpr f32 STRAIGHT = 2;
// Links from here on belong to the map's own outlines, and planes are counted in 16 bits.
constexpr u32 MAX_LINKS = 0x8000, MAX_PLANES = 0x10000;
constexpr f32 FARTHEST = 2'000'000;               // whole numbers are exact up to here

struct Outline {
    std::vector<ModelCollisionPoint> points;
    f32 radius = 0;
};

f32 DistanceFromLine(const Vec3& p, const Vec3& a, const Vec3& b) {
    const Vec2 way = Vec2Normalize({b.x - a.x, b.y - a.y});
    return std::fabs(way.x * (p.y - a.y) - way.y * (p.x - a.x));
}

std::vector<ModelCollisionPoint> Simplify(const std::vector<ModelCollisionPoint>& points) {
    std::vector<ModelCollisionPoint> out;
    for (size_t i = 0; i < points.size();) {
        const ModelCollisionPoint& start = points[i++];
        out.push_back(start);
        if (start.flags & (PROP_PATH_SEED | PROP_PATH_END))
            continue;
        while (i + 1 < points.size()) {
            const ModelCollisionPoint& p = points[i];
            if (p.flags != start.flags || p.plane != start.plane || p.link != start.link ||
                DistanceFromLine(p.position, start.position, points[i + 1].position) >= STRAIGHT)
                break;
            ++i;
        }
    }
    // Or the outline would run on into the next prop.
    if (!out.empty() && !(out.back().flags & (PROP_PATH_SEED | PROP_PATH_END)))
        out.back().flags |= PROP_PATH_END;
    return out;
}

class Builder {
public:
    explicit Builder(PropPathData& out) : m_out(out) { m_out.planeProps.assign(1, 0); }

    bool Add(u32 index, PropPlacement& prop, const Outline& outline) {
        for (const Vec2& point : prop.extraPoints)
            m_ground.push_back({{point.x, point.y, 0}, 0, 0, 0, 0});
        if (!prop.extraPoints.empty())
            m_ground.back().flags = PROP_PATH_END;
        prop.radius = prop.scale * outline.radius;
        return prop.flags & PROP_NO_OUTLINE || AddOutline(index, prop, Simplify(outline.points));
    }

    void Finish() {
        for (size_t i = 0; i < m_ground.size(); ++i)
            if (m_ground[i].flags & PROP_PATH_LINK)
                for (size_t end : {i, i + 1})
                    m_out.linkPoints.push_back({m_ground[end].position.x, m_ground[end].position.y});
        m_out.points = std::move(m_ground);
        m_out.points.insert(m_out.points.end(), m_planes.begin(), m_planes.end());
    }

private:
    static void End(PropPathPoint& point) {
        if (point.flags & PROP_PATH_SEED)
            return;
        point.flags = (point.flags & ~u32(PROP_PATH_LINK)) | PROP_PATH_END;
        point.link = 0;
    }

    bool AddOutline(u32 index, const PropPlacement& prop, const std::vector<ModelCollisionPoint>& points) {
        u32 links = 0, planes = 0;
        const size_t groundBefore = m_ground.size(), planesBefore = m_planes.size();
        PropPathPoint* previous = nullptr;
        for (const ModelCollisionPoint& p : points) {
            const Vec3& at = p.position;
            const f32 x = (at.x * prop.forward.y + at.y * prop.forward.x) * prop.scale + prop.position.x;
            const f32 y = (at.y * prop.forward.y - at.x * prop.forward.x) * prop.scale + prop.position.y;
            if (!(std::fabs(x) < FARTHEST && std::fabs(y) < FARTHEST))
                return false;
            PropPathPoint point = {{f32(MathRoundI(x)), f32(MathRoundI(y)),
                                    prop.scale * p.position.z + prop.position.z},
                                   p.plane ? p.plane + m_planeBase : 0, p.flags, 0, 0};
            std::vector<PropPathPoint>& list = p.plane ? m_planes : m_ground;
            if (previous && previous->position == point.position && previous->plane == point.plane &&
                !(previous->flags & PROP_PATH_END)) {
                if (p.flags & PROP_PATH_END)
                    End(*previous);
                continue;
            }
            // A way needs the point behind it: on the last one of an outline there is none.
            if (p.link && !(p.flags & PROP_PATH_END)) {
                point.flags |= PROP_PATH_LINK;
                point.link = u16(p.link + m_linkBase);
            }
            point.targetPlane = u16(p.targetPlane ? p.targetPlane + m_planeBase : 0);
            links = std::max(links, u32(p.link));
            planes = std::max(planes, u32(p.plane));
            list.push_back(point);
            previous = &list.back();
        }
        // Else it would run on into the next prop's, or a way would lead to what lies behind the list.
        if (m_ground.size() > groundBefore)
            End(m_ground.back());
        if (m_planes.size() > planesBefore)
            End(m_planes.back());
        m_linkBase += links;
        m_planeBase += planes;
        m_out.planeProps.resize(m_planeBase + 1, u16(index));
        return m_linkBase < MAX_LINKS && m_planeBase < MAX_PLANES;
    }

    PropPathData& m_out;
    std::vector<PropPathPoint> m_ground, m_planes;
    u32 m_planeBase = 0, m_linkBase = 0;
};

// Each file is read once.
const Outline& PrCollisionGetModelData(std::unordered_map<std::u16string, Outline>& cache, const std::u16string& model,
                                       PropsReadOutlines readOutlines, bool& isComplete) {
    const auto [at, isNew] = cache.try_emplace(model);
    Outline& outline = at->second;
    if (!isNew)
        return outline;
    ModelCollisionData data;
    isComplete &= readOutlines(model.c_str(), data);
    outline.points = std::move(data.points);
    for (const ModelBounds& bounds : data.bounds) {
        outline.radius = bounds.size.radius;
        if (bounds.index == 0)
            break;
    }
    return outline;
}

} // namespace

bool PropsReadFileOutlines(const char16_t* model, ModelCollisionData& out) {
    const HandlePtr<HFile> file(ModelOpenCollision(model));
    if (file)
        ModelReadCollisionData(file.get(), out);
    else if (const u32 id = FileNameToId(model))
        LogPrintf(LOG_ERROR, "Prop FileExists: %08x", id);
    return file != nullptr;
}

bool PrCollisionBuild(std::vector<PropPlacement>& props, const MapNames& names, MsProgress& progress, PropPathData& out,
                      bool& isComplete, PropsReadOutlines readOutlines) {
    std::unordered_map<std::u16string, Outline> outlines;
    Builder builder(out);
    for (u32 i = 0; i < props.size(); ++i) {
        MsProgress::Step share(progress, 1 / f32(props.size()));
        const std::u16string& model = names[props[i].name];
        if (!builder.Add(i, props[i], PrCollisionGetModelData(outlines, model, readOutlines, isComplete)))
            return false;
    }
    builder.Finish();
    return true;
}
