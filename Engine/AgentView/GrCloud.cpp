#include "Engine/AgentView/GrCloud.h"

#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrModelInt.h"

#include <algorithm>
#include <cstring>
#include <numbers>

using IAgentView::Box;

namespace {

constexpr u32 MAX_TABLE_ENTRIES = 256, ROTATION_COUNT = 16;

struct Particle {
    Vec3 position, velocity, acceleration;
    f32  age, lifetime;
    u32  rotation;
};

// The path of an emitter since it last emitted. It begins with the emitter's velocity at that time, and deviates from
// the straight line by `curve` times a polynomial that is 0 at both ends.
struct EmitterPath {
    Vec3 start, line, curve;
    f32  seconds;

    Vec3 PositionAt(f32 fraction) const {
        return start + line * fraction + curve * (fraction * (1 - fraction) * (1 - fraction));
    }
    Vec3 VelocityAt(f32 fraction) const {
        return (line + curve * ((1 - fraction) * (1 - 3 * fraction))) * (1 / seconds);
    }
};

struct Emitter {
    GrEmitterDesc desc;
    bool isValid = false, isEnabled = true;
    f32  secondsToFill = 0;             // time for which particles haven't been created yet
    GrMatrix34 matrix = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};
    Vec3 lastPosition, lastVelocity;    // when it last emitted particles
    f32  secondsSinceEmit = 0;
    HandlePtr<HGrModel> model;
    u32  parts = 0;

    Vec3 GetOffset(Vec3& position) const;
    Vec3 GetMeshOffset(Vec3& position) const;
};

class CGrCloud final : public CGrEffect {
public:
    explicit CGrCloud(const GrCloudDesc& desc) : CGrEffect(desc.transformSlot), desc(desc), sizes(desc.size) {}

    u32 GetVertexCount() const override { return u32(particles.size()) * (desc.isQuads ? 4 : 3); }
    u32 GetIndexCount() const override { return desc.isQuads ? u32(particles.size()) * 6 : 0; }
    bool Move(Particle& particle, f32 seconds) const;   // false when its lifetime is over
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
    Particle CreateParticle(const Emitter& emitter, const EmitterPath& path, f32 fraction) const;
    Vec2 GetCellCorner(f32 age) const;
    void SortByDepth(const GrMatrix34& world, const GrMatrix34& view);
    void WriteQuadIndices(u16* index) const;
    void Output(Vertex* vertices, u16* indices, const GrMatrix34& world, const GrMatrix34& view,
                bool needsSorting) override;
};

CGrCloud& Get(HGrCloud handle) { return GrEffectGet<CGrCloud>(handle); }
Vec3 Row(const GrMatrix34& matrix, u32 row) { return {matrix.m[row][0], matrix.m[row][1], matrix.m[row][2]}; }

// Returns a random offset within the emitter's shape. For a mesh, it also sets `position` to one of its vertices.
Vec3 Emitter::GetOffset(Vec3& position) const {
    const GrRange& radius = desc.radius;
    switch (desc.shape) {
    case GrEmitterShape::Ring: {
        const f32 angle = GrRange{0, TURN}.Random();
        return matrix.TransformVector({std::cos(angle), std::sin(angle), 0}) * radius.Random();
    }
    case GrEmitterShape::Line: return matrix.TransformVector({radius.Random(), 0, 0});
    case GrEmitterShape::Rectangle: {
        const f32 halfWidth = radius.max, halfHeight = radius.min;
        return matrix.TransformVector({GrRange{-1, 1}.Random() * halfWidth, GrRange{-1, 1}.Random() * halfHeight, 0});
    }
    case GrEmitterShape::Ball: return RandomVectorInRange(radius);
    case GrEmitterShape::Mesh: return GetMeshOffset(position);
    }
    return {};
}

// Returns the normal of a vertex, or 0 if the vertices have none.
Vec3 GetNormal(const CGrVertexSet& set, u32 vertex) {
    Vec3 normal;
    if (set.word & GR_FVF_NORMAL) {
        // The fields of a vertex are in the order of their flags, so those with lower flags come before the normal.
        const u32 normalOffset = GrFvfGetVertexSize(set.word & (GR_FVF_NORMAL - 1));
        std::memcpy(&normal, &set.bytes[vertex * set.stride + normalOffset], sizeof normal);
    }
    return normal;
}

// Sets `position` to a random vertex of the emitter's model. Returns a random offset that points away from the surface
// at that vertex.
Vec3 Emitter::GetMeshOffset(Vec3& position) const {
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
    position = bone.TransformPoint(set.Position(vertex));
    return RandomVectorInHemisphere(desc.radius, bone.TransformVector(GetNormal(set, vertex)));
}

// Makes a particle react if it has crossed a plane from the front since it was at `start`. Changes its current velocity
// and `velocityBefore`, the velocity before the step. Returns false if the particle disappears.
bool ReactToPlane(Particle& particle, const GrCloudPlane& obstacle, const Vec3& start, Vec3& velocityBefore,
                  f32 seconds) {
    const Vec3& normal = obstacle.plane.normal;
    const f32 distanceBefore = Vec3Dot(normal, start) + obstacle.plane.distance;
    const f32 distanceAfter = Vec3Dot(normal, particle.position) + obstacle.plane.distance;
    const bool hasCrossed = !(distanceBefore <= 0 || distanceAfter > 0);
    if (!hasCrossed)
        return true;
    if (obstacle.response == GrPlaneResponse::Kill)
        return false;

    // Go back to the point where it met the plane.
    const f32 fraction = distanceBefore / (distanceBefore - distanceAfter);
    particle.position = start + (particle.position - start) * fraction;
    particle.velocity = velocityBefore + (particle.velocity - velocityBefore) * fraction;
    if (obstacle.response == GrPlaneResponse::Stop) {
        particle.velocity = particle.acceleration = velocityBefore = {};
        return true;
    }

    // Bouncing reverses the part of the velocity that points into the plane. Sliding removes it, and keeps the particle
    // on the plane from now on.
    const bool bounces = obstacle.response == GrPlaneResponse::Bounce && Vec3Dot(normal, particle.velocity) <= 0;
    if (!bounces)
        particle.acceleration -= normal * Vec3Dot(normal, particle.acceleration);
    const auto deflect = [&](const Vec3& velocity) {
        return (velocity - normal * ((bounces ? 2 : 1) * Vec3Dot(normal, velocity))) * (1 - obstacle.damping);
    };
    particle.velocity = deflect(particle.velocity);
    velocityBefore = deflect(velocityBefore);
    particle.position += particle.velocity * ((1 - fraction) * seconds);       // the remaining part of the step
    return true;
}

// Returns the fraction of the velocity that is lost per second, on average over a step. However long the step is, drag
// can stop a particle, but not reverse it.
f32 GetAverageDrag(f32 drag, f32 seconds) { return seconds > 0 ? -std::expm1(-drag * seconds) / seconds : 0; }

// Moves a particle. If it crosses one of the planes, it bounces, slides, stops or disappears there. Returns false if
// the particle is gone.
bool CGrCloud::Move(Particle& particle, f32 seconds) const {
    particle.age += seconds;
    if (particle.age > particle.lifetime)
        return false;
    const Vec3 start = particle.position;
    const Vec3 acceleration = particle.acceleration - particle.velocity * GetAverageDrag(desc.drag, seconds);
    Vec3 velocityBefore = particle.velocity;            // before the step; a plane updates it for the next plane
    particle.position += (particle.velocity + acceleration * (seconds / 2)) * seconds;
    particle.velocity += acceleration * seconds;
    for (const GrCloudPlane& plane : planes) {
        if (!ReactToPlane(particle, plane, start, velocityBefore, seconds))
            return false;
    }
    return true;
}

// Creates a particle at a fraction of the emitter's path. Its velocity combines the emitter's own with random ones.
Particle CGrCloud::CreateParticle(const Emitter& emitter, const EmitterPath& path, f32 fraction) const {
    Vec3 position = path.PositionAt(fraction);
    const Vec3 offset = emitter.GetOffset(position);
    return {.position = position + offset,
            .velocity = emitter.desc.velocity + path.VelocityAt(fraction) * emitter.desc.pathSpeed.Random() +
                        offset * emitter.desc.outwardSpeed.Random() + RandomVectorInRange(emitter.desc.randomSpeed),
            .acceleration = desc.gravity * (1 / emitter.desc.mass.Random()) + desc.push,
            .age = 0,
            .lifetime = desc.lifetime.Random(),
            .rotation = RandomU32() % ROTATION_COUNT};
}

// Returns the path of an emitter since it last emitted particles, and begins the next one. An emitter that has jumped
// starts again at its current position.
EmitterPath TakePath(Emitter& emitter) {
    const f32 seconds = std::exchange(emitter.secondsSinceEmit, 0);
    const Vec3 current = emitter.matrix.TransformPoint({});
    if (IAgentView::HasJumped(emitter.lastPosition, current, seconds)) {
        emitter.lastPosition = current;
        emitter.lastVelocity = {};
    }
    // At the fraction f of the time, the emitter was at start + line * f + curve * f * (1 - f)^2. With this `curve`, it
    // sets off with its old velocity.
    const Vec3 line = current - emitter.lastPosition;
    const Vec3 lineAtOldVelocity = emitter.lastVelocity * seconds;
    const EmitterPath path = {
        .start = emitter.lastPosition, .line = line, .curve = lineAtOldVelocity - line, .seconds = seconds};
    emitter.lastPosition = current;
    emitter.lastVelocity = line * (1 / seconds);
    return path;
}

// After a long step, reduces `secondsToFill` by whole intervals. The particles that are left out would be gone already.
void SkipExpiredParticles(Emitter& emitter, f32 maxLifetime) {
    const f32 interval = emitter.desc.interval;
    if (emitter.secondsToFill > maxLifetime)
        emitter.secondsToFill -= std::floor((emitter.secondsToFill - maxLifetime) / interval) * interval;
}

// Creates the particles that are due, along a smooth curve from the position at which the emitter last emitted. Each is
// as old as if it had been created when the emitter was there.
void CGrCloud::Emit(Emitter& emitter, f32 seconds) {
    constexpr size_t maxParticles = MAX_VERTICES / 4;
    const f32 interval = emitter.desc.interval;
    emitter.secondsSinceEmit += seconds;
    emitter.secondsToFill += seconds;
    if (emitter.secondsToFill < interval)
        return;
    SkipExpiredParticles(emitter, desc.lifetime.max);

    const EmitterPath path = TakePath(emitter);
    const u32 births = u32(emitter.secondsToFill / interval);
    f32 age = emitter.secondsToFill;
    for (u32 i = 0; i < births; ++i) {
        age = std::max(age - interval, 0.0f);
        if (particles.size() >= maxParticles)           // the particle is left out
            continue;
        const f32 fraction = std::max(1 - age / path.seconds, 0.0f);
        Particle particle = CreateParticle(emitter, path, fraction);
        if (Move(particle, age))
            particles.push_back(particle);
    }
    emitter.secondsToFill = age;                        // since the last particle was created
}

// Returns the corner of the texture's cell that a particle of this age shows.
Vec2 CGrCloud::GetCellCorner(f32 age) const {
    // `first` counts twice: it is where the cells begin in the texture, and also the offset at which a particle starts
    // among them.
    const u32 cell = sheet.first + (sheet.first + u32(std::min(sheet.rate * age, 1e9f))) % sheet.count;
    return {f32(cell % sheet.columns), f32(cell / sheet.columns)};
}

// Sorts the particles by their distance from the camera, the farthest first.
void CGrCloud::SortByDepth(const GrMatrix34& world, const GrMatrix34& view) {
    const Vec3 viewDirection = Row(view, 2);
    std::ranges::sort(particles, {},
                      [&](const Particle& p) { return -Vec3Dot(viewDirection, world.TransformVector(p.position)); });
}

// The directions along the sides of a particle. They are as long as its sides.
struct ParticleAxes { Vec3 right, up; };

// Returns the axes of a horizontal particle, which has one of several rotations.
ParticleAxes GetFlatAxes(const Particle& particle, f32 size) {
    const f32 angle = f32(particle.rotation) * TURN / ROTATION_COUNT;
    const f32 side = size * std::numbers::sqrt2_v<f32> / 2;
    const Vec3 right = {side * std::cos(angle), side * std::sin(angle), 0};
    return {.right = right, .up = {-right.y, right.x, 0}};
}

// Writes a quad or a triangle for each particle. They face the camera, except for flat ones.
void CGrCloud::Output(Vertex* vertex, u16* index, const GrMatrix34& world, const GrMatrix34& view, bool needsSorting) {
    // The corners in the texture's cell. The triangle is larger, so that it covers the whole cell.
    constexpr Vec2 quadCorners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    constexpr Vec2 triangleCorners[] = {{0.5f, -1}, {1.5f, 1}, {-0.5f, 1}};
    const std::span<const Vec2> corners = desc.isQuads ? std::span<const Vec2>(quadCorners) : triangleCorners;
    if (needsSorting)
        SortByDepth(world, view);
    const f32 scale = Vec3Length(Row(world, 0));
    const Vec3 screenRight = Vec3Normalize(Row(view, 0)), screenUp = Vec3Normalize(Row(view, 1));
    const Vec2 cellSize = {1 / f32(sheet.columns), 1 / f32(sheet.rows)};
    for (const Particle& particle : particles) {
        const Vec3 centre = world.TransformPoint(particle.position);
        const f32 size = sizes.At(particle.age) * scale;
        const ParticleAxes axes =
            desc.isFlat ? GetFlatAxes(particle, size) : ParticleAxes{screenRight * size, screenUp * size};
        const Vec2 cell = GetCellCorner(particle.age);
        const GrColor color = colors.At(particle.age);
        for (const Vec2& corner : corners) {
            const Vec3 position = centre + axes.right * (corner.x - 0.5f) + axes.up * (0.5f - corner.y);
            *vertex++ = {position, color, (cell + corner) * cellSize};
        }
    }
    if (desc.isQuads)
        WriteQuadIndices(index);
}

// Writes two triangles for each particle. Particles that are triangles need no indices.
void CGrCloud::WriteQuadIndices(u16* index) const {
    for (u32 quad = 0; quad < particles.size(); ++quad)
        for (u32 corner : {0, 1, 3, 3, 1, 2})
            *index++ = u16(quad * 4 + corner);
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
    constexpr f32 maxParticlesPerLife = 100'000;
    CGrCloud& cloud = Get(handle);
    const bool isIntervalValid =
        std::isfinite(desc.interval) && desc.interval * maxParticlesPerLife >= cloud.desc.lifetime.max;
    const bool areRangesValid =
        std::ranges::all_of(std::array{desc.radius, desc.pathSpeed, desc.outwardSpeed, desc.randomSpeed, desc.mass},
                            &GrRange::IsValid);
    const bool isValid = isIntervalValid && areRangesValid && desc.mass.min > 0 && IsFinite(desc.velocity);
    // Add an invalid emitter, too, because the caller refers to emitters by their index. It emits nothing.
    cloud.emitters.push_back({.desc = desc, .isValid = isValid, .secondsToFill = desc.interval});
    return isValid;
}

void GrCloudSetEmitterTransform(HGrCloud handle, u32 emitter, const GrMatrix34& matrix) {
    CGrCloud& cloud = Get(handle);
    if (emitter >= cloud.emitters.size())
        return;
    Emitter& data = cloud.emitters[emitter];
    data.matrix = matrix;
    if (!cloud.wasUpdated || !data.isEnabled)
        data.lastPosition = matrix.TransformPoint({});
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
    Get(handle).colors.Set(keys, Get(handle).desc.lifetime.max, MAX_TABLE_ENTRIES);
}

void GrCloudSetSizes(HGrCloud handle, std::span<const GrKey<f32>> keys) {
    CGrCloud& cloud = Get(handle);
    cloud.sizes.Set(keys, cloud.desc.lifetime.max, MAX_TABLE_ENTRIES);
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

// Fits the bounds to the particles. A rotated particle reaches further than half of its size.
static void UpdateBounds(CGrCloud& cloud) {
    constexpr f32 maxReach = 1.5f;                      // of a particle, as a factor of its size
    Box box;
    for (const Particle& particle : cloud.particles)
        box.Add(particle.position);
    if (box.IsEmpty())
        return cloud.ClearBounds();
    const Vec3 margin = Vec3{maxReach, maxReach, maxReach} * std::fabs(cloud.desc.size);
    cloud.SetBounds(box.min - margin, box.max + margin);
}

// Moves the particles and creates new ones.
bool GrCloudUpdate(HGrCloud handle, f32 seconds) {
    CGrCloud& cloud = Get(handle);
    cloud.wasUpdated = true;
    if (seconds <= 0)
        return !cloud.particles.empty();
    std::erase_if(cloud.particles, [&](Particle& p) { return !cloud.Move(p, seconds) || !IsFinite(p.position); });
    for (Emitter& emitter : cloud.emitters)
        if (emitter.isValid && emitter.isEnabled)
            cloud.Emit(emitter, seconds);
    UpdateBounds(cloud);
    return !cloud.particles.empty();
}

void GrCloudStopEmitting(HGrCloud handle) { Get(handle).emitters.clear(); }

f32 GrCloudGetTimeLeft(HGrCloud handle) {
    f32 maxSeconds = 0;
    for (const Particle& particle : Get(handle).particles)
        maxSeconds = std::max(maxSeconds, particle.lifetime - particle.age);
    return maxSeconds;
}
