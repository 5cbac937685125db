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
constexpr f32 SCROLL_SPEED = 0.01f;
constexpr f32 CLEAR_DISTANCE = 500;               // vertical distance from the camera where clouds are fully visible

// Builds a disc whose vertices become transparent towards its rim.
HandlePtr<HGrGeoset> EnvCloudBuildDisc() {
    std::vector<GrColoredVertex> vertices = {{{}, 0xFFFFFFFF, {}}};
    for (u32 ring = 0; ring < RINGS; ++ring)
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 radius = f32(ring) / f32(RINGS - 1), angle = TURN * f32(i) / f32(CORNERS - 1);
            const Vec2 position = {std::cos(angle) * radius, std::sin(angle) * radius};
            vertices.push_back({{position.x * DISC_WIDTH / 2, position.y * DISC_WIDTH / 2, 0},
                                0x00FFFFFF | u32((1 - radius * radius) * 255) << 24, position * 0.5f});
        }
    std::vector<u16> indices;
    for (u32 ring = 0; ring + 1 < RINGS; ++ring)
        for (u32 i = 0; i + 1 < CORNERS; ++i) {
            const u32 inner = 1 + CORNERS * ring + i, outer = inner + CORNERS;
            for (u32 index : {inner, outer + 1, inner + 1, inner, outer, outer + 1})
                indices.push_back(u16(index));
        }
    return GrPlainGeoset(vertices, indices, 3);
}

// Builds a white texture that covers the map. The higher the ground rises into the cloud layer, the more transparent it
// is.
HandlePtr<HGrTexture> EnvCloudBuildMask(const EnvCloudPart& clouds, const TrnTerrain& terrain) {
    const TrnCells cells = TrnQueryCells(terrain);
    const u32 columns = cells.columns + 1, rows = cells.rows + 1;
    const u32 width = std::bit_ceil(columns) / 2, height = std::bit_ceil(rows) / 2;
    const f32 band = clouds.height * clouds.fadeBand, fadeStart = clouds.height - 2 * band;
    std::vector<u32> pixels;
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x) {
            const f32 altitude = -TrnHeightAt(terrain, x * columns / width, y * rows / height);
            const f32 alpha = altitude <= fadeStart ? 1 : 1 - std::min((altitude - fadeStart) / (2 * band), 1.0f);
            pixels.push_back(0xFFFFFF | u32(alpha * 255) << 24);
        }
    const u8* level = reinterpret_cast<const u8*>(pixels.data());
    return HandlePtr<HGrTexture>(GrTextureCreate(&level, IMG_ARGB_8888, {width, height}, 1, 0));
}

// Makes the material of a cloud layer. The opacities of the texture, the disc's vertices, the mask and the model are
// multiplied. `mask` may be null.
HandlePtr<HGrMaterial> EnvCloudMaterial(HGrTexture texture, HGrTexture mask) {
    constexpr u32 materialFlags = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED, sortOrder = 8;
    constexpr u32 blend = GR_BLEND_BY_ALPHA, multiply = GR_BLEND_MODULATE;
    constexpr u32 textureSource = GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA;
    struct Stage { u32 source, colorOp, flags; s32 transform; };
    constexpr u32 noEffect = 0x600;               // flags that the renderer ignores
    constexpr Stage cloudStage = {textureSource | GR_SOURCE_VERTEX_ALPHA, multiply, GR_LAYER_TRANSFORMED | noEffect, 0};
    constexpr Stage maskStage = {textureSource, multiply, GR_LAYER_CLAMPED | GR_LAYER_TRANSFORMED, 1};
    constexpr Stage modelAlphaStage = {GR_SOURCE_CONSTANT_ALPHA, GR_OP_NONE, 0, -1};
    const std::vector<Stage> stages =
        mask ? std::vector{cloudStage, maskStage, modelAlphaStage} : std::vector{cloudStage, modelAlphaStage};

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
        materialFlags, sortOrder));
    return GrDevValidateMaterial(nullptr, material.get()) ? std::move(material) : nullptr;
}

} // namespace

HGrTexture EnvClouds::FindMask(f32 height) const {
    for (const Mask& mask : m_masks)
        if (mask.height == height)
            return mask.texture.get();
    return nullptr;
}

// Builds a mask for each height at which there are clouds that fade.
void EnvClouds::BuildMasks(const EnvManager& env, const TrnTerrain& terrain) {
    m_masks.clear();
    const auto addMask = [&](const EnvRecord& record) {
        const EnvCloudPart& clouds = record.settings.clouds;
        if (!(record.flags & ENV_SETS_CLOUDS) || clouds.texture.empty() || clouds.fadeBand == 0 || clouds.height == 0 ||
            FindMask(clouds.height))
            return;
        if (m_masks.size() == MAX_MASKS)
            LogPrintf(LOG_PERF, "Maps can have a maximum of %d cloud alpha textures.", MAX_MASKS);
        else
            m_masks.push_back({clouds.height, EnvCloudBuildMask(clouds, terrain)});
    };
    addMask(env.defaultEnv);
    for (const auto& record : env.local)
        addMask(*record);
    mix.Invalidate();
}

// Builds a layer for each environment in the mix. If the device doesn't support masks, the layer has none.
void EnvClouds::BuildLayers(const EnvManager& env) {
    const auto previousLayers = std::move(m_layers);            // keeps textures loaded that are still used
    m_layers = {};
    for (u32 i = 0; i < std::min(m_layers.size(), mix.Weights().size()); ++i) {
        const EnvCloudPart& clouds = env.GetSettings(mix.Weights()[i].index).clouds;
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
        if (material)
            m_layers[i].model = GrPlainModel(m_disc.get(), material.get(), GR_LAYER_SKY);
    }
}

void EnvClouds::Update(const EnvManager& env, f32 seconds, const Vec3& wind) {
    const bool hasMixChanged = mix.KeepStrongest();
    if (hasMixChanged)
        BuildLayers(env);
    f32 speed = 0;
    for (const EnvWeight& entry : mix.Weights())
        speed += entry.weight * env.GetSettings(entry.index).clouds.scrollSpeed;
    m_scrollX += wind.x * seconds * SCROLL_SPEED * speed;
    m_scrollY += wind.y * seconds * SCROLL_SPEED * speed;
}

void EnvClouds::CollectModels(const EnvManager& env, const Vec3& eye, std::vector<HGrModel>& models) {
    const size_t first = models.size();
    for (u32 i = 0; i < std::min(std::size(m_layers), mix.Weights().size()); ++i) {
        const Layer& layer = m_layers[i];
        const EnvWeight& entry = mix.Weights()[i];
        const EnvCloudPart& clouds = env.GetSettings(entry.index).clouds;
        const f32 heightOpacity = std::min(std::fabs(-eye.z - clouds.height) / CLEAR_DISTANCE, 1.0f);
        const u32 alpha = u32(heightOpacity * heightOpacity * clouds.opacity * entry.weight * 255);
        if (!layer.model || !alpha)
            continue;

        // The disc follows the camera. The offsets keep its textures where they are on the map.
        const HGrModel model = layer.model.get();
        const auto setTextureTransform = [&](u32 slot, const Vec2& scale, const Vec2& offset) {
            const GrTransScope texture(GR_TRANS_TEXTURE);
            GrTransScaleTranslate(GR_TRANS_TEXTURE, {scale.x, scale.y, 1}, {offset.x, offset.y, 0});
            GrModelSetTexTransform(model, slot);
        };
        const f32 scale = clouds.textureScale;
        const auto getOffset = [&](f32 eyePosition, f64 scroll) {
            return f32(std::fmod((eyePosition / DISC_WIDTH + scroll) * scale, 1.0));
        };
        setTextureTransform(0, {scale, scale}, {getOffset(eye.x, m_scrollX), getOffset(eye.y, m_scrollY)});
        if (layer.isMasked) {
            const Rect& map = env.mapRect;
            const f32 width = map.Width(), height = map.Height();
            setTextureTransform(1, {DISC_WIDTH / width, -DISC_WIDTH / height},
                                {(eye.x - map.left) / width, 1 - (eye.y - map.top) / height});
        }
        GrModelSetPartColor(model, 0, 0xFFFFFF | alpha << 24);
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, {0, 0, -clouds.height});
        GrModelSetTransform(model, 0);
        models.push_back(model);
    }
    // Always draw the two layers in the same order, whichever has the larger weight.
    if (models.size() - first == 2 && mix.Weights()[0].index > mix.Weights()[1].index)
        std::swap(models[first], models[first + 1]);
}
