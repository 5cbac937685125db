#include "Base/rtl/Log.h"
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Terrain/TrnApi.h"

#include <bit>

namespace {

constexpr f32 DISC_WIDTH = 56144;
constexpr u32 RINGS = 7, CORNERS = 24;
constexpr size_t MAX_MASKS = 5;
constexpr f32 SCROLL = 0.01f;
constexpr f32 CLEAR_DISTANCE = 500;               // from the eye's height, at which a layer is fully there

// Fades towards its rim
HandlePtr<HGrGeoset> EnvCloudBuildDisc() {
    std::vector<GrColoredVertex> vertices = {{{}, 0xFFFFFFFF, {}}};
    for (u32 ring = 0; ring < RINGS; ++ring)
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 d = f32(ring) / f32(RINGS - 1), angle = TURN * f32(i) / f32(CORNERS - 1);
            const Vec2 way = {std::cos(angle) * d, std::sin(angle) * d};
            vertices.push_back({{way.x * DISC_WIDTH / 2, way.y * DISC_WIDTH / 2, 0},
                                0x00FFFFFF | u32((1 - d * d) * 255) << 24, way * 0.5f});
        }
    std::vector<u16> indices;
    for (u32 ring = 0; ring + 1 < RINGS; ++ring)
        for (u32 i = 0; i + 1 < CORNERS; ++i) {
            const u32 a = 1 + CORNERS * ring + i, b = a + 1, c = a + CORNERS, e = b + CORNERS;
            for (u32 index : {a, e, b, a, c, e})
                indices.push_back(u16(index));
        }
    return GrPlainGeoset(vertices, indices, 3);
}

// White, and less opaque the farther a mountain rises into the layer
HandlePtr<HGrTexture> EnvCloudBuildMask(const EnvCloudPart& clouds, const TrnTerrain& terrain) {
    const TrnCells cells = TrnQueryCells(terrain);
    const u32 columns = cells.columns + 1, rows = cells.rows + 1;
    const u32 width = std::bit_ceil(columns) / 2, height = std::bit_ceil(rows) / 2;
    const f32 band = clouds.height * clouds.fadeBand, clear = clouds.height - 2 * band;
    std::vector<u32> pixels;
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x) {
            const f32 ground = -TrnHeightAt(terrain, x * columns / width, y * rows / height);
            const f32 alpha = ground <= clear ? 1 : 1 - std::min((ground - clear) / (2 * band), 1.0f);
            pixels.push_back(0xFFFFFF | u32(alpha * 255) << 24);
        }
    const u8* level = reinterpret_cast<const u8*>(pixels.data());
    return HandlePtr<HGrTexture>(GrTextureCreate(&level, IMG_ARGB_8888, {width, height}, 1, 0));
}

// The texture, fading to the rim and by the model's alpha; the mask lies over it.
HandlePtr<HGrMaterial> EnvCloudMaterial(HGrTexture texture, HGrTexture mask) {
    constexpr u32 FLAGS = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED, sort = 8, blend = GR_BLEND_BY_ALPHA;
    constexpr u32 multiply = GR_BLEND_MODULATE;
    constexpr u32 TEXTURE = GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA;
    struct Stage { u32 source, colorOp, flags; s32 transform; };
    constexpr Stage clouds = {TEXTURE | GR_SOURCE_VERTEX_ALPHA, multiply, 0xE00, 0};
    constexpr Stage MASK = {TEXTURE, multiply, 0x980, 1};
    constexpr Stage fade = {GR_SOURCE_CONSTANT_ALPHA, GR_OP_NO_ALPHA, 0, -1};
    const std::vector<Stage> stages = mask ? std::vector{clouds, MASK, fade} : std::vector{clouds, fade};

    std::vector<u32> sources, colorOps, flags;
    std::vector<s32> transforms;
    for (const Stage& stage : stages) {
        sources.push_back(stage.source);
        colorOps.push_back(stage.colorOp);
        flags.push_back(stage.flags);
        transforms.push_back(stage.transform);
    }
    const HGrTexture textures[] = {texture, mask, nullptr};
    const std::vector<u32> alphaOps(stages.size(), multiply);
    const u32 count = u32(stages.size());
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromStages(
        {1, &blend, &count, count, sources.data(), textures, colorOps.data(), alphaOps.data(), flags.data(), nullptr,
         transforms.data()},
        FLAGS, sort));
    return GrDevValidateMaterial(nullptr, material.get()) ? std::move(material) : nullptr;
}

} // namespace

HGrTexture EnvClouds::FindMask(f32 height) const {
    for (const Mask& mask : m_masks)
        if (mask.height == height)
            return mask.texture.get();
    return nullptr;
}

void EnvClouds::BuildMasks(const EnvManager& env, const TrnTerrain& terrain) {
    m_masks.clear();
    const auto add = [&](const EnvRecord& record) {
        const EnvCloudPart& clouds = record.settings.clouds;
        if (!(record.flags & ENV_SETS_CLOUDS) || clouds.texture.empty() || clouds.fadeBand == 0 || clouds.height == 0 ||
            FindMask(clouds.height))
            return;
        if (m_masks.size() == MAX_MASKS)
            LogPrintf(LOG_PERF, "Maps can have a maximum of %d cloud alpha textures.", MAX_MASKS);
        else
            m_masks.push_back({clouds.height, EnvCloudBuildMask(clouds, terrain)});
    };
    add(env.everywhere);
    for (const auto& record : env.local)
        add(*record);
    mix.Invalidate();
}

void EnvClouds::Update(const EnvManager& env, f32 seconds, const Vec3& wind) {
    if (mix.Settle()) {
        const auto before = std::move(m_layers);  // keep their textures for those that stay
        m_layers = {};
        for (u32 i = 0; i < std::min(m_layers.size(), mix.Get().size()); ++i) {
            const EnvCloudPart& clouds = env.SettingsOf(mix.Get()[i].index).clouds;
            if (clouds.texture.empty())
                continue;
            if (!m_disc)
                m_disc = EnvCloudBuildDisc();
            const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(clouds.texture.c_str(), 0));
            const HGrTexture mask = FindMask(clouds.height);
            HandlePtr<HGrMaterial> material = mask ? EnvCloudMaterial(texture.get(), mask) : nullptr;
            m_layers[i].isMasked = material != nullptr;
            if (!material)
                material = EnvCloudMaterial(texture.get(), nullptr);
            if (!material)
                continue;                         // the device can't draw it
            m_layers[i].model = GrPlainModel(m_disc.get(), material.get(), GR_LAYER_SKY);
        }
    }
    f32 speed = 0;
    for (const EnvWeight& entry : mix.Get())
        speed += entry.weight * env.SettingsOf(entry.index).clouds.scrollSpeed;
    m_scrollX += wind.x * seconds * SCROLL * speed;
    m_scrollY += wind.y * seconds * SCROLL * speed;
}

void EnvClouds::CollectModels(const EnvManager& env, const Vec3& eye, std::vector<HGrModel>& models) {
    const size_t first = models.size();
    for (u32 i = 0; i < std::min(std::size(m_layers), mix.Get().size()); ++i) {
        const Layer& layer = m_layers[i];
        const EnvWeight& entry = mix.Get()[i];
        const EnvCloudPart& clouds = env.SettingsOf(entry.index).clouds;
        const f32 clear = std::min(std::fabs(-eye.z - clouds.height) / CLEAR_DISTANCE, 1.0f);
        const u32 alpha = u32(clear * clear * clouds.opacity * entry.weight * 255);
        if (!layer.model || !alpha)
            continue;
        const HGrModel model = layer.model.get();
        const auto setTexture = [&](u32 slot, const Vec2& scale, const Vec2& offset) {
            const GrTransScope texture(GR_TRANS_TEXTURE);
            GrTransScaleTranslate(GR_TRANS_TEXTURE, {scale.x, scale.y, 1}, {offset.x, offset.y, 0});
            GrModelSetTexTransform(model, slot);
        };
        const f32 scale = clouds.textureScale;
        const auto offset = [&](f32 at, f64 scroll) { return f32(std::fmod((at / DISC_WIDTH + scroll) * scale, 1.0)); };
        setTexture(0, {scale, scale}, {offset(eye.x, m_scrollX), offset(eye.y, m_scrollY)});
        if (layer.isMasked) {
            const Rect& map = env.mapRect;
            const f32 width = map.Width(), height = map.Height();
            setTexture(1, {DISC_WIDTH / width, -DISC_WIDTH / height},
                       {(eye.x - map.left) / width, 1 - (eye.y - map.top) / height});
        }
        GrModelSetPartColor(model, 0, 0xFFFFFF | alpha << 24);
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, {0, 0, -clouds.height});
        GrModelSetTransform(model, 0);
        models.push_back(model);
    }
    // The same one stays in front when the other comes to weigh more.
    if (models.size() - first == 2 && mix.Get()[0].index > mix.Get()[1].index)
        std::swap(models[first], models[first + 1]);
}
