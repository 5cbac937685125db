#include "Engine/Env/EnvFireworks.h"
#include "Base/rtl/Random.h"
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"

#include <algorithm>

namespace {

constexpr f32 DOME_RADIUS = 14036;
constexpr f32 FLIGHT_SECONDS = 1, FLASH_SECONDS = 0.6f, GLOW_SECONDS = 2;
constexpr f32 FLASH_START = 250, FLASH_END = 5000;              // particle sizes
constexpr GrColor WHITE = 0xFFFFFFFF, BLACK = 0xFF000000, SMOKE = 0x30FFFFFF;
constexpr GrColor COLOR_SETS[2][6] = {{0xFF10F7FF, 0xFF0096E9, 0xFF00D3FF, 0xFFEE4500, 0xFFC82900, 0xFFF79E00},
                                      {0xFF21875A, 0xFF07FFE6, 0xFF4CC83F, 0xFF298906, 0xFF2CB983, 0xFFA36990}};

Vec3 RandomDomePoint() {
    const f32 azimuth = RandomFloatRange(-PI, 0), elevation = RandomFloatRange(PI / 16, 0.4f * PI);
    return Vec3{std::cos(azimuth), std::sin(azimuth), -std::sin(elevation)} * DOME_RADIUS;
}

Vec3 RandomDirection() {
    const Vec3 direction = {RandomFloatRange(-1, 1), RandomFloatRange(-1, 1), RandomFloatRange(-1, 1)};
    return Vec3LengthSq(direction) < 0.01f ? Vec3{0, 0, -1} : Vec3Normalize(direction);
}

Vec3 RandomDirectionAcross(const Vec3& axis) {
    Vec3 direction = RandomDirection();
    if (Vec3Dot(direction, axis) >= 0.95f)
        direction = RandomDirection();
    return Vec3Normalize(direction - axis * Vec3Dot(direction, axis));
}

} // namespace

FireworksShow::FireworksShow(const EnvFireworksDesc& desc)
    : m_colorSet(desc.colorSet != 0), m_light(GrLightCreate(GR_LIGHT_DIRECTIONAL, BLACK, 0)) {
    constexpr u32 layerFlags =
        GR_LAYER_CLAMPED | GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;
    constexpr u32 materialFlags = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED | GR_MATERIAL_NO_FOG;
    constexpr u32 smokeSortOrder = 9, glowSortOrder = 10;
    GrLightSetDirection(m_light.get(), {0, 0, 1}, false);
    GrLightEnable(m_light.get());
    HandlePtr<HGrMaterial> materialOwners[BATCH_COUNT];         // keep the materials until the model uses them
    HGrMaterial materials[BATCH_COUNT];
    HGrGeometry geometries[BATCH_COUNT];
    for (u32 i = 0; i < BATCH_COUNT; ++i) {
        const bool isSmoke = i == TRAILS;
        const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(desc.textures[i], 0));
        materialOwners[i] = GrPlainMaterial(texture.get(), isSmoke ? GR_BLEND_BY_ALPHA : GR_BLEND_ADD_BY_ALPHA,
                                            layerFlags, materialFlags, isSmoke ? smokeSortOrder : glowSortOrder);
        m_batches[i].geometry.reset(GrDynasetCreate(GrColoredVertex::FORMAT, 0));
        materials[i] = materialOwners[i].get();
        geometries[i] = m_batches[i].geometry.get();
    }
    m_model.reset(GrModelCreate(BATCH_COUNT, geometries, materials, nullptr, nullptr));
    if (desc.sound)
        m_sound.reset(SndPlay(desc.sound, 1));
}

void FireworksShow::Update(f32 seconds, const Vec3& viewDirection) {
    StartEffects(seconds);
    for (Batch& batch : m_batches)
        MoveParticles(batch, seconds);
    std::vector<Effect> running;
    for (Effect& effect : m_effects)
        if (Advance(effect, seconds))
            running.push_back(effect);
    m_effects = std::move(running);

    // The particles always face the camera.
    const Vec3 right = EnvGetHorizontalAxis(viewDirection);
    for (Batch& batch : m_batches)
        Draw(batch, right * 0.5f, Vec3Cross(right, viewDirection) * 0.5f);
}

// Starts an effect of each kind whose pause is over, unless too many are running.
void FireworksShow::StartEffects(f32 seconds) {
    constexpr size_t maxEffects = 19;
    // The pause before the next effect of a kind: a random value between these, times a random fraction.
    constexpr struct { f32 min, max; } pauses[KIND_COUNT] = {{1, 5}, {0.25f, 3}, {0.5f, 3}};
    for (u32 kind = 0; kind < KIND_COUNT; ++kind) {
        m_countdowns[kind] -= seconds;
        if (m_countdowns[kind] > 0)
            continue;
        m_countdowns[kind] = RandomFloatRange(pauses[kind].min, pauses[kind].max) * RandomFloat();
        if (m_effects.size() < maxEffects)
            m_effects.push_back({Kind(kind), RandomDomePoint()});
    }
}

void FireworksShow::MoveParticles(Batch& batch, f32 seconds) {
    for (Particle& particle : batch.particles) {
        particle.age += seconds;
        particle.position += particle.velocity * seconds;
        if (particle.isLight && particle.age > particle.lifetime) {
            GrLightSetDiffuse(m_light.get(), BLACK, 0);
            m_isLightInUse = false;
        }
    }
    std::erase_if(batch.particles, [](const Particle& particle) { return particle.age > particle.lifetime; });
}

// Adds a particle to the trail of a rocket.
void FireworksShow::LeaveSmoke(const Effect& rocket) {
    const f32 flownFraction = std::min(rocket.age / FLIGHT_SECONDS, 1.0f);
    Vec3 position = rocket.target;
    position.z *= flownFraction;
    m_batches[TRAILS].particles.push_back({.position = position,
                                           .lifetime = GLOW_SECONDS,
                                           .startSize = 100,
                                           .endSize = 2000,
                                           .color = SMOKE,
                                           .fadeIn = 0.1f,
                                           .hold = 0.4f});
}

void FireworksShow::AddFlash(const Vec3& position) {
    AddLightParticle(FLASHES, {.position = position,
                               .lifetime = FLASH_SECONDS,
                               .startSize = FLASH_START,
                               .endSize = FLASH_END,
                               .color = WHITE,
                               .fadeIn = 0.1f,
                               .hold = 0});
}

// Moves an effect forward in time. Returns false once it is over. Flashes only add a particle, and are over
// immediately. Rockets rise vertically from the ground, and leave a trail of smoke until they explode at their target.
bool FireworksShow::Advance(Effect& effect, f32 seconds) {
    constexpr f32 trailInterval = FLIGHT_SECONDS / 40;
    if (effect.kind == FLASH) {
        AddFlash(effect.target);
        return false;
    }
    effect.age += seconds;
    effect.secondsSinceTrail += seconds;
    if (effect.secondsSinceTrail > trailInterval) {
        effect.secondsSinceTrail = 0;
        LeaveSmoke(effect);
    }
    const bool isFlying = effect.age < FLIGHT_SECONDS;
    if (!isFlying)
        Explode(effect);
    return isFlying;
}

void FireworksShow::Explode(const Effect& rocket) {
    const f32 strength = RandomFloat();
    const Vec3 axis = RandomDirection();
    if (rocket.kind == RING_ROCKET)
        ExplodeRing(rocket.target, axis, strength);
    else
        ExplodeBall(rocket.target);
}

// Creates sparks that fly in all directions.
void FireworksShow::ExplodeBall(const Vec3& centre) {
    constexpr u32 sparkCount = 99;
    constexpr f32 speed = 2000, endSize = 1000;
    const GrColor color = RandomColor();
    for (u32 i = 0; i < sparkCount; ++i)
        AddSpark(SPARKS, centre, RandomDirection() * speed, endSize, color);
    AddGlow(SPARKS, centre, color);
}

// Creates a white flash, and a ring of sparks around it. `axis` is perpendicular to the ring, and `strength` is between
// 0 and 1.
void FireworksShow::ExplodeRing(const Vec3& centre, const Vec3& axis, f32 strength) {
    constexpr u32 sparkCount = 59;
    constexpr f32 endSize = 500;
    const f32 speed = std::lerp(1200.0f, 2500.0f, strength);
    m_batches[FLASHES].particles.push_back({.position = centre,
                                            .lifetime = FLASH_SECONDS,
                                            .startSize = FLASH_START,
                                            .endSize = FLASH_END * (0.8f + 0.7f * strength),
                                            .color = WHITE,
                                            .fadeIn = RandomFloatRange(0.05f, 0.15f),
                                            .hold = RandomFloatRange(0, 0.6f)});
    const GrColor color = RandomColor();
    for (u32 i = 0; i < sparkCount; ++i)
        AddSpark(FLASHES, centre, RandomDirectionAcross(axis) * speed, endSize, color);
    AddGlow(FLASHES, centre, color);
}

GrColor FireworksShow::RandomColor() const {
    return COLOR_SETS[m_colorSet][RandomRange(0, std::size(COLOR_SETS[0]))];
}

void FireworksShow::AddSpark(BatchIndex batch, const Vec3& position, const Vec3& velocity, f32 endSize, GrColor color) {
    m_batches[batch].particles.push_back({.position = position,
                                          .velocity = velocity,
                                          .lifetime = GLOW_SECONDS,
                                          .startSize = 100,
                                          .endSize = endSize,
                                          .color = color,
                                          .fadeIn = 0.1f,
                                          .hold = 0.3f});
}

// Adds an invisible particle at the centre of an explosion. It lights the world as long as the sparks are visible.
void FireworksShow::AddGlow(BatchIndex batch, const Vec3& centre, GrColor color) {
    AddLightParticle(batch,
                     {.position = centre, .lifetime = GLOW_SECONDS, .color = color, .fadeIn = 0.1f, .hold = 0.3f});
}

// Adds a particle. It also lights the world, unless another particle already does.
void FireworksShow::AddLightParticle(BatchIndex batch, Particle particle) {
    particle.isLight = !m_isLightInUse;
    m_isLightInUse = true;
    m_batches[batch].particles.push_back(particle);
}

// `fadeIn` and `hold` are fractions of the lifetime. The particle fades out in the remaining time.
f32 FireworksShow::Particle::Opacity() const {
    const f32 ageFraction = age / lifetime;
    const f32 fadeInOpacity = ageFraction / fadeIn;
    const f32 fadeOutOpacity = (1 - ageFraction) / (1 - fadeIn - hold);
    return std::clamp(std::min(fadeInOpacity, fadeOutOpacity), 0.0f, 1.0f);
}

// Lights the world from the direction of a particle, and in its colour.
void FireworksShow::UpdateLight(const Particle& particle) {
    constexpr f32 intensity = 2;
    GrLightSetDirection(m_light.get(), Vec3Normalize(-particle.position), false);
    GrLightSetDiffuse(m_light.get(), particle.color, particle.Opacity() * intensity);
}

// Writes a square for each particle, and updates the light. `right` and `up` are half as long as a unit square's sides.
void FireworksShow::Draw(Batch& batch, const Vec3& right, const Vec3& up) {
    constexpr f32 reach = DOME_RADIUS + 10'000;                 // of the fastest and largest particles
    const HGrDynaset geometry = batch.geometry.get();
    const u32 count = u32(batch.particles.size());
    auto* vertex = static_cast<GrColoredVertex*>(GrDynasetLockVertices(geometry, 4 * count));
    for (const Particle& particle : batch.particles) {
        const f32 size = std::lerp(particle.startSize, particle.endSize, particle.age / particle.lifetime);
        const u32 alpha = u32(f32(particle.color >> 24) * particle.Opacity());
        const GrColor color = alpha << 24 | (particle.color & 0xFFFFFF);
        for (const Vec2& corner : {Vec2{0, 0}, Vec2{1, 0}, Vec2{1, 1}, Vec2{0, 1}}) {
            const Vec3 offset = (right * (2 * corner.x - 1) + up * (1 - 2 * corner.y)) * size;
            *vertex++ = {particle.position + offset, color, corner};
        }
        if (particle.isLight)
            UpdateLight(particle);
    }
    GrDynasetUnlockVertices(geometry, {-reach, -reach, -reach}, {reach, reach, reach});

    u16* index = GrDynasetLockIndices(geometry, 6 * count);
    for (u32 quad = 0; quad < count; ++quad)
        for (u32 corner : {0, 1, 3, 3, 1, 2})
            *index++ = u16(4 * quad + corner);
    GrDynasetUnlockIndices(geometry);
}
