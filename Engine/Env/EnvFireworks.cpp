#include "Engine/Env/EnvFireworks.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrTex.h"

#include <algorithm>

namespace {

constexpr f32 DOME_RADIUS = 14036;
constexpr f32 FLIGHT_SECONDS = 1, FLASH_SECONDS = 0.6f, GLOW_SECONDS = 2;
constexpr f32 FLASH_START = 250, FLASH_END = 5000;              // sizes
constexpr GrColor WHITE = 0xFFFFFFFF, BLACK = 0xFF000000, SMOKE = 0x30FFFFFF;
constexpr GrColor COLOR_SETS[2][6] = {{0xFF10F7FF, 0xFF0096E9, 0xFF00D3FF, 0xFFEE4500, 0xFFC82900, 0xFFF79E00},
                                      {0xFF21875A, 0xFF07FFE6, 0xFF4CC83F, 0xFF298906, 0xFF2CB983, 0xFFA36990}};

Vec3 RandomDomePoint() {
    const f32 azimuth = RandomFloatRange(-PI, 0), elevation = RandomFloatRange(PI / 16, 0.4f * PI);
    return Vec3{std::cos(azimuth), std::sin(azimuth), -std::sin(elevation)} * DOME_RADIUS;
}

Vec3 RandomDirection() {
    const Vec3 any = {RandomFloatRange(-1, 1), RandomFloatRange(-1, 1), RandomFloatRange(-1, 1)};
    return Vec3LengthSq(any) < 0.01f ? Vec3{0, 0, -1} : Vec3Normalize(any);
}

Vec3 RandomDirectionAcross(const Vec3& axis) {
    Vec3 any = RandomDirection();
    if (Vec3Dot(any, axis) >= 0.95f)
        any = RandomDirection();
    return Vec3Normalize(any - axis * Vec3Dot(any, axis));
}

} // namespace

FireworksShow::FireworksShow(const EnvFireworksDesc& desc)
    : m_colorSet(desc.colorSet != 0), m_light(GrLightCreate(GR_LIGHT_DIRECTIONAL, BLACK, 0)) {
    constexpr u32 tintedAndClamped = 0x1E2, inTheSky = 0x1C0, sortSmoke = 9, sortGlow = 10;
    GrLightSetDirection(m_light.get(), {0, 0, 1}, false);
    GrLightEnable(m_light.get());
    HandlePtr<HGrMaterial> owned[BATCHES];
    HGrMaterial materials[BATCHES];
    HGrGeometry geometries[BATCHES];
    for (u32 i = 0; i < BATCHES; ++i) {
        const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(desc.textures[i], 0));
        owned[i] = GrPlainMaterial(texture.get(), i == TRAILS ? GR_BLEND_BY_ALPHA : GR_BLEND_ADD_BY_ALPHA,
                                   tintedAndClamped, inTheSky, i == TRAILS ? sortSmoke : sortGlow);
        m_batches[i].geometry.reset(GrDynasetCreate(GrColoredVertex::FORMAT, 0));
        materials[i] = owned[i].get();
        geometries[i] = m_batches[i].geometry.get();
    }
    m_model.reset(GrModelCreate(BATCHES, geometries, materials, nullptr, nullptr));
    if (desc.sound)
        m_sound.reset(SndPlay(desc.sound, 1));
}

void FireworksShow::Update(f32 seconds, const Vec3& viewDirection) {
    Spawn(seconds);
    for (Batch& batch : m_batches)
        Move(batch, seconds);
    std::vector<Effect> running;
    for (Effect& effect : m_effects)
        if (Advance(effect, seconds))
            running.push_back(effect);
    m_effects = std::move(running);

    Vec3 right = {viewDirection.y, -viewDirection.x, 0};
    if (!right.Normalize())
        right = {1, 0, 0};
    for (Batch& batch : m_batches)
        Draw(batch, right * 0.5f, Vec3Cross(right, viewDirection) * 0.5f);
}

void FireworksShow::Spawn(f32 seconds) {
    constexpr size_t mostEffects = 19;
    constexpr struct { f32 longest, shortest; } pauses[KINDS] = {{5, 1}, {3, 0.25f}, {3, 0.5f}};      // at most
    for (u32 kind = 0; kind < KINDS; ++kind) {
        if ((m_countdowns[kind] -= seconds) > 0)
            continue;
        m_countdowns[kind] = RandomFloatRange(pauses[kind].shortest, pauses[kind].longest) * RandomFloat();
        if (m_effects.size() < mostEffects)
            m_effects.push_back({Kind(kind), RandomDomePoint()});
    }
}

void FireworksShow::Move(Batch& batch, f32 seconds) {
    for (Particle& particle : batch.particles) {
        particle.age += seconds;
        particle.position += particle.velocity * seconds;
        if (particle.isLight && particle.age > particle.lifetime) {
            GrLightSetDiffuse(m_light.get(), BLACK, 0);
            m_isLightTaken = false;
        }
    }
    std::erase_if(batch.particles, [](const Particle& particle) { return particle.age > particle.lifetime; });
}

bool FireworksShow::Advance(Effect& effect, f32 seconds) {
    constexpr f32 trailSeconds = FLIGHT_SECONDS / 40;
    if (effect.kind == FLASH) {
        AddLight(FLASHES, {effect.target, {}, FLASH_SECONDS, FLASH_START, FLASH_END, WHITE, 0.1f, 0});
        return false;
    }
    effect.age += seconds;
    if ((effect.sinceTrail += seconds) > trailSeconds) {
        effect.sinceTrail = 0;
        const Vec3 at = effect.target * Vec3{1, 1, std::min(effect.age / FLIGHT_SECONDS, 1.0f)};
        m_batches[TRAILS].particles.push_back({at, {}, GLOW_SECONDS, 100, 2000, SMOKE, 0.1f, 0.4f});
    }
    if (effect.age >= FLIGHT_SECONDS)
        Burst(effect);
    return effect.age < FLIGHT_SECONDS;
}

// A ball of sparks, or a ring of them around a flash
void FireworksShow::Burst(const Effect& rocket) {
    const bool isRing = rocket.kind == RING_ROCKET;
    const f32 strength = RandomFloat(), speed = isRing ? std::lerp(1200.0f, 2500.0f, strength) : 2000;
    const Vec3 axis = RandomDirection();
    const BatchIndex batch = isRing ? FLASHES : SPARKS;
    std::vector<Particle>& particles = m_batches[batch].particles;
    if (isRing)
        particles.push_back({rocket.target, {}, FLASH_SECONDS, FLASH_START, FLASH_END * (0.8f + 0.7f * strength), WHITE,
                             RandomFloatRange(0.05f, 0.15f), RandomFloatRange(0, 0.6f)});
    const GrColor color = COLOR_SETS[m_colorSet][RandomRange(0, std::size(COLOR_SETS[0]))];
    for (u32 i = 1; i < (isRing ? 60 : 100); ++i)
        particles.push_back({rocket.target, (isRing ? RandomDirectionAcross(axis) : RandomDirection()) * speed,
                             GLOW_SECONDS, 100, isRing ? 500.0f : 1000.0f, color, 0.1f, 0.3f});
    AddLight(batch, {rocket.target, {}, GLOW_SECONDS, 0, 0, color, 0.1f, 0.3f});
}

void FireworksShow::AddLight(BatchIndex batch, Particle particle) {
    particle.isLight = !std::exchange(m_isLightTaken, true);
    m_batches[batch].particles.push_back(particle);
}

void FireworksShow::Draw(Batch& batch, const Vec3& right, const Vec3& up) {
    constexpr f32 lightIntensity = 2, reach = DOME_RADIUS + 10'000;            // of the largest and the fastest
    const HGrDynaset geometry = batch.geometry.get();
    const u32 count = u32(batch.particles.size());
    auto* vertex = static_cast<GrColoredVertex*>(GrDynasetLockVertices(geometry, 4 * count));
    for (const Particle& p : batch.particles) {
        const f32 life = p.age / p.lifetime, size = std::lerp(p.startSize, p.endSize, life);
        const f32 strength = std::clamp(std::min(life / p.fadeIn, (1 - life) / (1 - p.fadeIn - p.hold)), 0.0f, 1.0f);
        const GrColor color = u32(f32(p.color >> 24) * strength) << 24 | (p.color & 0xFFFFFF);
        for (const Vec2& corner : {Vec2{0, 0}, Vec2{1, 0}, Vec2{1, 1}, Vec2{0, 1}})
            *vertex++ = {p.position + (right * (2 * corner.x - 1) + up * (1 - 2 * corner.y)) * size, color, corner};
        if (p.isLight) {
            GrLightSetDirection(m_light.get(), Vec3Normalize(-p.position), false);
            GrLightSetDiffuse(m_light.get(), p.color, strength * lightIntensity);
        }
    }
    GrDynasetUnlockVertices(geometry, {-reach, -reach, -reach}, {reach, reach, reach});
    u16* index = GrDynasetLockIndices(geometry, 6 * count);
    for (u32 quad = 0; quad < count; ++quad)
        for (u32 corner : {0, 1, 3, 3, 1, 2})
            *index++ = u16(4 * quad + corner);
    GrDynasetUnlockIndices(geometry);
}
