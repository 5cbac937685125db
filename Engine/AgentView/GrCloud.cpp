#include "Engine/AgentView/GrCloud.h"

#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrModelInt.h"

#include <algorithm>
#include <cstring>
#include <numbers>

using IAgentView::Box;

namespace {

constexpr u32 MOST_TABLE_ENTRIES = 256, TURNS = 16;

struct Particle {
    Vec3 position, velocity, acceleration;
    f32  age, lifetime;
    u32  turn;
};

struct Emitter {
    GrEmitterDesc desc;
    bool isSensible = false, isEnabled = true;
    f32  waited = 0;
    GrMatrix34 matrix = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};
    Vec3 lastPosition, lastVelocity;    // when it last emitted
    f32  sinceLast = 0;
    HandlePtr<HGrModel> model;
    u32  parts = 0;

    Vec3 Place(Vec3& position) const;
};

class CGrCloud final : public CGrEffect {
public:
    explicit CGrCloud(const GrCloudDesc& desc) : CGrEffect(desc.transformSlot), desc(desc), sizes(desc.size) {}

    u32 GetVertexCount() const override { return u32(particles.size()) * (desc.isQuads ? 4 : 3); }
    u32 GetIndexCount() const override { return desc.isQuads ? u32(particles.size()) * 6 : 0; }
    bool Move(Particle& particle, f32 seconds) const;   // false: it has died
    void Emit(Emitter& emitter, f32 seconds);

    GrCloudDesc desc;                   // with the largest size
    std::vector<Emitter> emitters;
    std::vector<Particle> particles;
    std::vector<GrCloudPlane> planes;
    GrLifeTable<GrColor> colors{0xFFFFFFFF};
    GrLifeTable<f32> sizes;
    GrCloudSheet sheet = {1, 1, 0, 1, 0};
    bool wasUpdated = false;

private:
    void Output(Vertex* vertices, u16* indices, const GrMatrix34& world, const GrMatrix34& view, bool sorts) override;
};

CGrCloud& Get(HGrCloud handle) { return GrEffectGet<CGrCloud>(handle); }
Vec3 Row(const GrMatrix34& matrix, u32 row) { return {matrix.m[row][0], matrix.m[row][1], matrix.m[row][2]}; }

// A place within its shape, from the position; a mesh has its own positions.
Vec3 Emitter::Place(Vec3& position) const {
    const GrRange& radius = desc.radius;
    switch (desc.shape) {
    case GrEmitterShape::Ring: {
        const f32 angle = GrRange{0, TURN}.Random();
        return matrix.TransformVector({std::cos(angle), std::sin(angle), 0}) * radius.Random();
    }
    case GrEmitterShape::Line: return matrix.TransformVector({radius.Random(), 0, 0});
    case GrEmitterShape::Rectangle:
        return matrix.TransformVector({GrRange{-1, 1}.Random() * radius.max, GrRange{-1, 1}.Random() * radius.min, 0});
    case GrEmitterShape::Ball: return RandomVectorInRange(radius);
    case GrEmitterShape::Mesh: break;
    }
    if (!model || parts == 0)
        return {};
    CGrModel* body = GrModelGet(model.get());
    const u32 part = RandomU32() % parts;
    const auto* geoset = dynamic_cast<const CGrGeoset*>(body->At(part).geometry.Get());
    if (!geoset || geoset->IsEmpty())
        return {};
    const CGrVertexSet& set = *geoset->vertexSet;
    const u32 vertex = RandomU32() % set.count;
    const GrMatrix34& bone = body->GetPartMatrices(part)[set.Group(vertex)];
    Vec3 normal;
    if (set.word & GR_FVF_NORMAL)
        std::memcpy(&normal, &set.bytes[vertex * set.stride + GrFvfGetVertexSize(set.word & (GR_FVF_NORMAL - 1))],
                    sizeof normal);
    position = bone.TransformPoint(set.Position(vertex));
    return RandomVectorInHemisphere(radius, bone.TransformVector(normal));
}

bool CGrCloud::Move(Particle& p, f32 seconds) const {
    if ((p.age += seconds) > p.lifetime)
        return false;
    // Drag brings it to rest at most, however long the step is.
    const f32 drag = seconds > 0 ? -std::expm1(-desc.drag * seconds) / seconds : 0;
    const Vec3 from = p.position, acceleration = p.acceleration - p.velocity * drag;
    Vec3 before = p.velocity;
    p.position += (p.velocity + acceleration * (seconds / 2)) * seconds;
    p.velocity += acceleration * seconds;
    for (const auto& [plane, response, damping] : planes) {
        const Vec3& normal = plane.normal;
        const f32 was = Vec3Dot(normal, from) + plane.distance, is = Vec3Dot(normal, p.position) + plane.distance;
        if (was <= 0 || is > 0)
            continue;
        if (response == GrPlaneResponse::Kill)
            return false;
        const f32 part = was / (was - is);
        p.position = from + (p.position - from) * part;
        p.velocity = before + (p.velocity - before) * part;
        if (response == GrPlaneResponse::Stop) {
            p.velocity = p.acceleration = before = {};
            continue;
        }
        // One that slides, or would leave the plane as it is, keeps to it from now on.
        const bool bounces = response == GrPlaneResponse::Bounce && Vec3Dot(normal, p.velocity) <= 0;
        if (!bounces)
            p.acceleration -= normal * Vec3Dot(normal, p.acceleration);
        for (Vec3* velocity : {&p.velocity, &before})
            *velocity = (*velocity - normal * ((bounces ? 2 : 1) * Vec3Dot(normal, *velocity))) * (1 - damping);
        p.position += p.velocity * ((1 - part) * seconds);
    }
    return true;
}

// Particles are born along a smooth curve from where it last emitted, and are as old as that makes them.
void CGrCloud::Emit(Emitter& e, f32 seconds) {
    const f32 interval = e.desc.interval;
    e.sinceLast += seconds;
    if ((e.waited += seconds) < interval)
        return;
    if (e.waited > desc.lifetime.max)                   // those would be dead already
        e.waited -= std::floor((e.waited - desc.lifetime.max) / interval) * interval;
    const f32 span = std::exchange(e.sinceLast, 0);
    const Vec3 now = e.matrix.TransformPoint({});
    if (IAgentView::HasJumped(e.lastPosition, now, span)) {
        e.lastPosition = now;
        e.lastVelocity = {};
    }
    const Vec3 way = now - e.lastPosition, bend = e.lastVelocity * span - way;
    for (u32 births = u32(e.waited / interval); births; --births) {
        e.waited = std::max(e.waited - interval, 0.0f);
        if (particles.size() >= MAX_VERTICES / 4)
            continue;
        const f32 s = std::max(1 - e.waited / span, 0.0f);
        Vec3 position = e.lastPosition + way * s + bend * (s * (1 - s) * (1 - s));
        const Vec3 pathVelocity = (way + bend * ((1 - s) * (1 - 3 * s))) * (1 / span), offset = e.Place(position);
        Particle particle = {position + offset,
                             e.desc.velocity + pathVelocity * e.desc.pathSpeed.Random() +
                                 offset * e.desc.outwardSpeed.Random() + RandomVectorInRange(e.desc.randomSpeed),
                             desc.gravity * (1 / e.desc.mass.Random()) + desc.push,
                             0, desc.lifetime.Random(), RandomU32() % TURNS};
        if (Move(particle, e.waited))
            particles.push_back(particle);
    }
    e.lastPosition = now;
    e.lastVelocity = way * (1 / span);
}

void CGrCloud::Output(Vertex* vertex, u16* index, const GrMatrix34& world, const GrMatrix34& view, bool sorts) {
    if (sorts)
        std::ranges::sort(particles, {},
                          [&](const Particle& p) { return -Vec3Dot(Row(view, 2), world.TransformVector(p.position)); });
    const f32 scale = Vec3Length(Row(world, 0));
    const Vec3 screenRight = Vec3Normalize(Row(view, 0)), screenUp = Vec3Normalize(Row(view, 1));
    const Vec2 cellSize = {1 / f32(sheet.columns), 1 / f32(sheet.rows)};
    u32 first = 0;
    for (const Particle& p : particles) {
        const Vec3 centre = world.TransformPoint(p.position);
        const f32 size = sizes.At(p.age) * scale;
        Vec3 right = screenRight * size, up = screenUp * size;
        if (desc.isFlat) {
            const f32 angle = f32(p.turn) * TURN / TURNS, side = size * std::numbers::sqrt2_v<f32> / 2;
            right = {side * std::cos(angle), side * std::sin(angle), 0};
            up = {-right.y, right.x, 0};
        }
        // The first cell also says where in the round of cells a particle begins.
        const u32 cell = sheet.first + (sheet.first + u32(std::min(sheet.rate * p.age, 1e9f))) % sheet.count;
        const Vec2 corner = {f32(cell % sheet.columns), f32(cell / sheet.columns)};
        const GrColor color = colors.At(p.age);
        const auto put = [&](f32 u, f32 v) {
            *vertex++ = {centre + right * (u - 0.5f) + up * (0.5f - v), color, (corner + Vec2{u, v}) * cellSize};
        };
        if (!desc.isQuads) {
            put(0.5f, -1), put(1.5f, 1), put(-0.5f, 1);
            continue;
        }
        put(0, 0), put(1, 0), put(1, 1), put(0, 1);
        for (u32 offset : {0, 1, 3, 3, 1, 2})
            *index++ = u16(first + offset);
        first += 4;
    }
}

bool IsFinite(const Vec3& v) { return std::isfinite(Vec3LengthSq(v)); }

}  // namespace

HGrCloud GrCloudCreate(const GrCloudDesc& desc) {
    if (!desc.lifetime.IsValid() || desc.lifetime.min <= 0 || !IsFinite(desc.gravity) || !IsFinite(desc.push) ||
        !std::isfinite(desc.drag + desc.size) || desc.size < 0)
        return nullptr;
    auto* cloud = new CGrCloud(desc);
    cloud->desc.isQuads |= desc.isFlat;
    return HandleCreate<CGrGeometry>(cloud, "HGrCloud", HandleKey("grgm"));
}

bool GrCloudAddEmitter(HGrCloud handle, const GrEmitterDesc& desc) {
    constexpr f32 mostInALife = 100'000;
    CGrCloud& cloud = Get(handle);
    const bool isSensible = desc.interval * mostInALife >= cloud.desc.lifetime.max && std::isfinite(desc.interval) &&
                            desc.mass.min > 0 && IsFinite(desc.velocity) &&
                            std::ranges::all_of(std::array{desc.radius, desc.pathSpeed, desc.outwardSpeed,
                                                           desc.randomSpeed, desc.mass}, &GrRange::IsValid);
    cloud.emitters.push_back({.desc = desc, .isSensible = isSensible, .waited = desc.interval});
    return isSensible;
}

void GrCloudSetEmitterTransform(HGrCloud handle, u32 emitter, const GrMatrix34& matrix) {
    CGrCloud& cloud = Get(handle);
    if (emitter >= cloud.emitters.size())
        return;
    Emitter& e = cloud.emitters[emitter];
    e.matrix = matrix;
    if (!cloud.wasUpdated || !e.isEnabled)
        e.lastPosition = matrix.TransformPoint({});
}

void GrCloudSetEmitterModel(HGrCloud handle, u32 emitter, HGrModel model, u32 parts) {
    if (CGrCloud& cloud = Get(handle); emitter < cloud.emitters.size()) {
        cloud.emitters[emitter].model.reset(model ? HandleDuplicate(model) : nullptr);
        cloud.emitters[emitter].parts = parts;
    }
}

void GrCloudEnableEmitter(HGrCloud handle, u32 emitter, bool on) {
    if (CGrCloud& cloud = Get(handle); emitter < cloud.emitters.size())
        cloud.emitters[emitter].isEnabled = on;
}

void GrCloudSetColors(HGrCloud handle, std::span<const GrKey<GrColor>> keys) {
    Get(handle).colors.Set(keys, Get(handle).desc.lifetime.max, MOST_TABLE_ENTRIES);
}

void GrCloudSetSizes(HGrCloud handle, std::span<const GrKey<f32>> keys) {
    CGrCloud& cloud = Get(handle);
    cloud.sizes.Set(keys, cloud.desc.lifetime.max, MOST_TABLE_ENTRIES);
    cloud.desc.size = std::ranges::max(keys, {}, &GrKey<f32>::value).value;
}

bool GrCloudSetTextureSheet(HGrCloud handle, const GrCloudSheet& sheet) {
    if (!sheet.columns || !sheet.rows || !sheet.count || !(sheet.rate >= 0 && sheet.rate < 1e6f))
        return false;
    Get(handle).sheet = sheet;
    Get(handle).desc.isQuads = true;
    return true;
}

void GrCloudAddPlane(HGrCloud handle, const GrCloudPlane& plane) { Get(handle).planes.push_back(plane); }

bool GrCloudUpdate(HGrCloud handle, f32 seconds) {
    CGrCloud& cloud = Get(handle);
    cloud.wasUpdated = true;
    if (seconds <= 0)
        return !cloud.particles.empty();
    std::erase_if(cloud.particles, [&](Particle& p) { return !cloud.Move(p, seconds) || !IsFinite(p.position); });
    for (Emitter& emitter : cloud.emitters)
        if (emitter.isSensible && emitter.isEnabled)
            cloud.Emit(emitter, seconds);
    Box box;
    for (const Particle& particle : cloud.particles)
        box.Add(particle.position);
    const Vec3 margin = Vec3{1.5f, 1.5f, 1.5f} * std::fabs(cloud.desc.size);
    box.IsEmpty() ? cloud.ClearBounds() : cloud.SetBounds(box.min - margin, box.max + margin);
    return !cloud.particles.empty();
}

void GrCloudStopEmitting(HGrCloud handle) { Get(handle).emitters.clear(); }

f32 GrCloudGetTimeLeft(HGrCloud handle) {
    f32 longest = 0;
    for (const Particle& particle : Get(handle).particles)
        longest = std::max(longest, particle.lifetime - particle.age);
    return longest;
}
