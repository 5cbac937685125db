#include "Base/rtl/Log.h"
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrPlainStage.h"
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
constexpr s32 CLOUD_TRANSFORM = 0, MASK_TRANSFORM = 1;          // texture transforms of a layer's model
constexpr u32 GEOSET_FLAGS = 3;

// Builds a disc whose vertices become transparent towards its rim. It consists of rings of vertices: the first ring is
// a single point, and the last vertex of each ring coincides with its first.
HandlePtr<HGrGeoset> EnvCloudBuildDisc() {
    constexpr u32 firstRingVertex = 1;            // vertex 0 is unused: it is in the same place as the first ring
    std::vector<GrColoredVertex> vertices = {{{}, 0xFFFFFFFF, {}}};
    for (u32 ring = 0; ring < RINGS; ++ring)
        for (u32 i = 0; i < CORNERS; ++i) {
            const f32 radius = f32(ring) / f32(RINGS - 1), angle = TURN * f32(i) / f32(CORNERS - 1);
            const Vec2 position = {std::cos(angle) * radius, std::sin(angle) * radius};
            const u32 alpha = u32((1 - radius * radius) * 255);
            vertices.push_back({{position.x * DISC_WIDTH / 2, position.y * DISC_WIDTH / 2, 0},
                                0x00FFFFFF | alpha << 24,
                                position * 0.5f});
        }
    std::vector<u16> indices;
    for (u32 ring = 0; ring + 1 < RINGS; ++ring)
        for (u32 i = 0; i + 1 < CORNERS; ++i) {
            const u32 inner = firstRingVertex + CORNERS * ring + i, outer = inner + CORNERS;
            for (u32 index : {inner, outer + 1, inner + 1, inner, outer, outer + 1})
                indices.push_back(u16(index));
        }
    return GrPlainGeoset(vertices, indices, GEOSET_FLAGS);
}

// Builds a white texture that covers the map. It makes the clouds transparent where mountains rise into them: they
// begin to fade where the ground is less than `fadeHeight` below them.
HandlePtr<HGrTexture> EnvCloudBuildMask(const EnvCloudPart& clouds, const TrnTerrain& terrain) {
    const TrnCells cells = TrnQueryCells(terrain);
    const u32 columns = cells.columns + 1, rows = cells.rows + 1;       // of vertices
    // The largest powers of two with at most one pixel for each cell. The mask is soft, so this resolution is enough.
    const u32 width = std::bit_floor(cells.columns), height = std::bit_floor(cells.rows);
    const f32 fadeHeight = 2 * (clouds.height * clouds.fadeBand);       // EnvCloudPart defines the band this way
    const f32 fadeStart = clouds.height - fadeHeight;
    std::vector<u32> pixels;
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x) {
            const f32 groundHeight = -TrnHeightAt(terrain, x * columns / width, y * rows / height);
            f32 opacity = 1;
            if (groundHeight > fadeStart)
                opacity = 1 - std::min((groundHeight - fadeStart) / fadeHeight, 1.0f);
            pixels.push_back(0xFFFFFF | u32(opacity * 255) << 24);
        }
    const u8* level = reinterpret_cast<const u8*>(pixels.data());
    return HandlePtr<HGrTexture>(GrTextureCreate(&level, IMG_ARGB_8888, {width, height}, 1, 0));
}

// Makes the material of a cloud layer. The opacities of the texture, the disc's vertices, the mask and the model are
// multiplied. `mask` may be null. Returns null if the device doesn't support the material.
HandlePtr<HGrMaterial> EnvCloudMaterial(HGrTexture texture, HGrTexture mask) {
    constexpr u32 materialFlags = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED, sortOrder = 8;
    constexpr u32 textureSource = GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA;
    constexpr u32 repeated = 0x600;               // no effect: all textures without GR_LAYER_CLAMPED repeat
    std::vector<GrPlainStage> stages = {{.texture = texture,
                                         .sources = textureSource | GR_SOURCE_VERTEX_ALPHA,
                                         .flags = GR_LAYER_TRANSFORMED | repeated,
                                         .transform = CLOUD_TRANSFORM}};
    if (mask)
        stages.push_back({.texture = mask,
                          .sources = textureSource,
                          .flags = GR_LAYER_CLAMPED | GR_LAYER_TRANSFORMED,
                          .transform = MASK_TRANSFORM});
    stages.push_back({.sources = GR_SOURCE_CONSTANT_ALPHA, .colorOp = GR_OP_NONE});         // the model's opacity
    HandlePtr<HGrMaterial> material = GrPlainStageMaterial(stages, materialFlags, sortOrder);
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
        const bool hasClouds = record.flags & ENV_SETS_CLOUDS && !clouds.texture.empty();
        const bool isFading = clouds.fadeBand != 0 && clouds.height != 0;
        if (!hasClouds || !isFading)
            return;
        if (FindMask(clouds.height))              // shared with another environment, even if their bands differ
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
        Layer& layer = m_layers[i];
        const EnvCloudPart& clouds = env.GetSettings(mix.Weights()[i].index).clouds;
        if (clouds.texture.empty())
            continue;
        if (!m_disc)
            m_disc = EnvCloudBuildDisc();
        const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(clouds.texture.c_str(), 0));
        const HGrTexture mask = FindMask(clouds.height);
        HandlePtr<HGrMaterial> material = mask ? EnvCloudMaterial(texture.get(), mask) : nullptr;
        layer.isMasked = material != nullptr;
        if (!layer.isMasked)
            material = EnvCloudMaterial(texture.get(), nullptr);
        if (material)
            layer.model = GrPlainModel(m_disc.get(), material.get(), GR_LAYER_SKY);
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

static void SetTextureTransform(HGrModel model, s32 slot, const Vec2& scale, const Vec2& offset) {
    const GrTransScope texture(GR_TRANS_TEXTURE);
    GrTransScaleTranslate(GR_TRANS_TEXTURE, {scale.x, scale.y, 1}, {offset.x, offset.y, 0});
    GrModelSetTexTransform(model, u32(slot));
}

// Keeps the textures in place on the map while the disc follows the camera. The disc's own texture coordinates are 0 at
// the camera, and grow by 1 over the width of the disc.
void EnvClouds::PlaceTextures(const Layer& layer, const EnvCloudPart& clouds, const Rect& map, const Vec3& eye) const {
    // The coordinates in the clouds' texture are (position / DISC_WIDTH + scroll) * scale. The texture repeats, so only
    // the fraction matters.
    const f32 scale = clouds.textureScale;
    const f32 cloudX = f32(std::fmod((eye.x / DISC_WIDTH + m_scrollX) * scale, 1.0));
    const f32 cloudY = f32(std::fmod((eye.y / DISC_WIDTH + m_scrollY) * scale, 1.0));
    SetTextureTransform(layer.model.get(), CLOUD_TRANSFORM, {scale, scale}, {cloudX, cloudY});
    if (!layer.isMasked)
        return;

    // The mask covers the map. Its first row is at the largest y, so its y coordinates go the other way.
    const f32 width = map.Width(), height = map.Height();
    const f32 maskX = (eye.x - map.left) / width, maskY = 1 - (eye.y - map.top) / height;
    SetTextureTransform(layer.model.get(), MASK_TRANSFORM, {DISC_WIDTH / width, -DISC_WIDTH / height}, {maskX, maskY});
}

// Adds the model of each visible layer. A layer vanishes while the camera flies through it, because a flat disc doesn't
// look like clouds from its own height.
void EnvClouds::CollectModels(const EnvManager& env, const Vec3& eye, std::vector<HGrModel>& models) {
    const size_t first = models.size();
    const f32 eyeHeight = -eye.z;
    for (u32 i = 0; i < std::min(std::size(m_layers), mix.Weights().size()); ++i) {
        const Layer& layer = m_layers[i];
        const EnvWeight& entry = mix.Weights()[i];
        const EnvCloudPart& clouds = env.GetSettings(entry.index).clouds;
        const f32 heightOpacity = std::min(std::fabs(eyeHeight - clouds.height) / CLEAR_DISTANCE, 1.0f);
        const u32 alpha = u32(heightOpacity * heightOpacity * clouds.opacity * entry.weight * 255);
        if (!layer.model || !alpha)
            continue;

        const HGrModel model = layer.model.get();
        PlaceTextures(layer, clouds, env.mapRect, eye);
        GrModelSetPartColor(model, 0, 0xFFFFFF | alpha << 24);
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, {0, 0, -clouds.height});
        GrModelSetTransform(model, 0);
        models.push_back(model);
    }
    // Always draw the two layers in the same order, regardless of their weights.
    if (models.size() - first == 2 && mix.Weights()[0].index > mix.Weights()[1].index)
        std::swap(models[first], models[first + 1]);
}
