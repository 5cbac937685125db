#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"

#include <numbers>

namespace {

constexpr f32 TURN = 2 * std::numbers::pi_v<f32>;
constexpr u32 CORNERS = 24;                       // of a ring; the last one lies on the first
constexpr FvfWord VERTEX = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEX0;
constexpr u32 GEOSET_FLAGS = 3;
constexpr f32 SCROLL = 0.03125f;                  // radians a second at speed 1
constexpr f32 SUN_REACH = 25000;                  // half its width at size 1

// The sky lies behind everything, without fog and light.
constexpr u32 MATERIAL_FLAGS = 0x1C0, SORT_DOME = 3, SORT_SUN = 4;

struct Vertex {
    Vec3    position;
    GrColor color;
    Vec2    texture;
};
static_assert(sizeof(Vertex) == 24);

// A cylinder with a flat roof: the height and the radius of each ring, and v of its texture coordinate
struct Ring { f32 height, radius, v; };
constexpr Ring DOME[] = {
    {0, 1, 1}, {0.03125f, 1, 0.96875f}, {0.0625f, 1, 0.9375f}, {0.125f, 1, 0.875f}, {0.25f, 1, 0.75f}, {1, 1, 0.25f},
    {1, 0.5f, 0.125f}, {1, 0.25f, 0.0625f}, {1, 0.125f, 0.03125f}, {1, 0.0625f, 0.015625f}, {1, 0, 0.001953f},
};

HandlePtr<HGrGeoset> EnvSkyBuildDome(f32 radius) {
    std::vector<Vertex> vertices;
    for (const Ring& ring : DOME)
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 around = f32(i) / f32(CORNERS - 1), angle = TURN * around;
            const u32 grey = u32(std::max((1 - ring.v) * (1 - ring.v) * 255, 1.0f));
            vertices.push_back({{std::cos(angle) * radius * ring.radius, std::sin(angle) * radius * ring.radius,
                                 -radius * ring.height},
                                0xFF000000 | grey * 0x010101, {1 - around, ring.v}});
        }
    std::vector<u16> indices;
    for (u32 ring = 0; ring + 1 < std::size(DOME); ++ring)
        for (u32 i = 0; i + 1 < CORNERS; ++i) {
            const u32 low = ring * CORNERS + i, high = low + CORNERS;
            for (u32 index : {low, high + 1, low + 1, low, high, high + 1})
                indices.push_back(u16(index));
        }
    return HandlePtr<HGrGeoset>(GrGeosetCreate(u32(vertices.size()), VERTEX, vertices.data(), u32(indices.size()),
                                               indices.data(), GEOSET_FLAGS));
}

HandlePtr<HGrModel> MakeModel(HGrGeoset geoset, HGrMaterial material) {
    HandlePtr<HGrModel> model(GrModelCreate(1, &geoset, &material, nullptr, nullptr));
    GrTransPush(GR_TRANS_WORLD);
    GrTransIdentity(GR_TRANS_WORLD);
    GrModelSetTransform(model.get(), 0);
    GrTransPop(GR_TRANS_WORLD, 1);
    GrModelSetLayer(model.get(), GR_LAYER_SKY);
    return model;
}

} // namespace

// One sky is its background with the clouds before it; two are laid over each other by the model's colour.
void EnvSky::BuildMaterial(const EnvManager& env) {
    struct Stage { u32 op, flags; };
    constexpr Stage ONE[] = {{0, 0x300}}, ONE_CLOUDED[] = {{0, 0x300}, {7, 0xB00}};
    constexpr Stage TWO[] = {{0, 0x300}, {7, 0x312}};
    constexpr Stage TWO_CLOUDED[] = {{0, 0x300}, {7, 0xB00}, {7, 0x312}, {7, 0xB12}};
    constexpr s32 SCROLLED[] = {-1, 0, -1, 0};

    bool isClouded = false;
    for (const EnvWeight& entry : mix.Get())
        isClouded |= !env.SettingsOf(entry.index).sky.layers[1].empty();
    std::vector<HandlePtr<HGrTexture>> textures;
    std::vector<HGrTexture> handles;
    for (const EnvWeight& entry : mix.Get())
        for (u32 layer = 0; layer < (isClouded ? 2 : 1); ++layer) {
            const std::u16string& name = env.SettingsOf(entry.index).sky.layers[layer];
            textures.emplace_back(name.empty() ? GrTextureCreateSolidDefault(0)
                                  : GrTextureCreateFromFile(name.c_str(), 0));
            handles.push_back(textures.back().get());
        }
    const bool isOne = mix.Get().size() == 1;
    const std::span<const Stage> stages = isOne ? isClouded ? std::span<const Stage>(ONE_CLOUDED) : ONE
                                          : isClouded ? std::span<const Stage>(TWO_CLOUDED) : TWO;
    std::vector<u32> ops, flags;
    for (const Stage& stage : stages) {
        ops.push_back(stage.op);
        flags.push_back(stage.flags);
    }
    const HandlePtr<HGrMaterial> material(GrMaterialCreate(u32(stages.size()), handles.data(), ops.data(), flags.data(),
                                                           nullptr, isClouded ? SCROLLED : nullptr, MATERIAL_FLAGS,
                                                           SORT_DOME));
    if (m_dome)
        GrModelSetMaterial(m_dome.get(), material.get());
    else
        m_dome = MakeModel(EnvSkyBuildDome(ENV_SKY_RADIUS).get(), material.get());
    GrModelSetColor(m_dome.get(), 0xFFFFFFFF);
}

void EnvSky::BuildSun(const EnvSkyPart& sky, const Vec3& sunDirection) {
    m_sun.reset();
    m_sunSize = sky.sunSize;
    m_sunTexture = sky.sunTexture;
    m_sunDirection = sunDirection;
    if (sky.sunTexture.empty() || sky.sunSize == 0)
        return;
    const Vec3 centre = -sunDirection * ENV_SKY_RADIUS;
    Vec3 across = Vec3Cross(sunDirection, {0, 0, -1});
    if (!across.Normalize())
        across = {1, 0, 0};
    const Vec3 up = Vec3Cross(sunDirection, across);
    const f32 half = sky.sunSize * SUN_REACH;
    std::vector<Vertex> vertices;
    for (const Vec2& corner : {Vec2{0, 0}, Vec2{1, 0}, Vec2{0, 1}, Vec2{1, 1}})
        vertices.push_back({centre + across * ((corner.x * 2 - 1) * half) + up * ((corner.y * 2 - 1) * half),
                            0xFFFFFFFF,
                            corner});
    constexpr u16 INDICES[] = {0, 1, 2, 2, 1, 3};
    const HandlePtr<HGrGeoset> quad(GrGeosetCreate(4, VERTEX, vertices.data(), 6, INDICES, GEOSET_FLAGS));
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(sky.sunTexture.c_str(), 0));
    const HGrTexture handle = texture.get();
    constexpr u32 OP = 7, FLAGS = 0x180;
    const HandlePtr<HGrMaterial> material(GrMaterialCreate(1, &handle, &OP, &FLAGS, nullptr, nullptr, MATERIAL_FLAGS,
                                                           SORT_SUN));
    m_sun = MakeModel(quad.get(), material.get());
}

void EnvSky::Update(EnvManager& env, f32 seconds) {
    const EnvSkyPart& sky = env.blended.sky;
    if (sky.sunSize != m_sunSize || sky.sunTexture != m_sunTexture || env.lights.sunDirection != m_sunDirection)
        BuildSun(sky, env.lights.sunDirection);
    if (mix.Settle())
        BuildMaterial(env);
    if (mix.Get().size() == 2)
        GrModelSetColor(m_dome.get(), Color32::Fill(u8(255 - u8(255 * mix.Get()[0].weight))).Argb());
    m_scroll[0] += m_scrollSpeeds[0] * SCROLL * seconds;
    m_scroll[1] += m_scrollSpeeds[1] * SCROLL * seconds;
    m_scrollSpeeds[0] = sky.scrollSpeed;
    m_scrollSpeeds[1] = sky.upperScrollSpeed;
}

void EnvSky::CollectModels(const EnvSkyPart&, std::vector<HGrModel>& models) {
    if (!m_dome)
        return;                                   // before the first update
    GrTransPush(GR_TRANS_TEXTURE);
    GrTransIdentity(GR_TRANS_TEXTURE);
    GrTransTranslate(GR_TRANS_TEXTURE, {std::fmod(m_scroll[0] / TURN, 1.0f), 0, 0});
    GrModelSetTexTransform(m_dome.get(), 0);
    GrTransPop(GR_TRANS_TEXTURE, 1);
    models.push_back(m_dome.get());
    if (m_sun)
        models.push_back(m_sun.get());
}
