#include "Engine/Map/Shore.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrPlainStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapParams.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Services/MsChunk.h"

// The Shore chunk:
//     u32 0x53484F52    u32 3    u32 count
//     {u32 1: closed    f32 height, opacity, frequency    u32 points, then f32 x, y    u32 file of the texture}
//     tag 255

namespace {

constexpr s32 MAX_BLOCK_DISTANCE = 5;             // blocks that are farther from the camera aren't built
constexpr size_t MAX_VERTICES = 0xFFFF;
constexpr f32 SECOND_WAVE_SHIFT = -0.65f;         // offset of its texture along the shore

struct Wave { f32 offset, alpha; };
// Returns the offset of a wave on its strip, and its opacity. `phase` grows from 0 to 1.
Wave GetWave(f32 phase) {
    if (phase < 0.5f)
        return {1.0625f * std::sin(PI * phase) - 1, 0.4f * std::pow(2 * phase, 8.0f) + 0.5f};
    const f32 retreat = phase - 0.5f;
    return {1.0625f * std::cos(retreat * PI / 2) - 1, 0.9f * std::cos(retreat * PI)};
}

// Returns the direction from a point of a shoreline towards the water. It is perpendicular to the average direction of
// the segments around the point: two on each side, or one in short closed shorelines.
Vec2 GetOutwardDirection(const std::vector<Vec2>& points, bool isClosed, size_t point) {
    constexpr s64 shortChain = 8;
    const s64 count = s64(points.size()), segmentCount = isClosed ? count : count - 1;
    const s64 window = isClosed && count < shortChain ? 1 : 2;
    const auto getPoint = [&](s64 index) { return points[size_t((index + count) % count)]; };
    Vec2 sum;
    for (s64 segment = s64(point) - window; segment < s64(point) + window; ++segment) {
        const bool exists = isClosed || (segment >= 0 && segment < segmentCount);
        if (!exists)
            continue;
        const Vec2 direction = getPoint(segment + 1) - getPoint(segment);
        sum += {-direction.y, direction.x};
    }
    return Vec2Normalize(sum);
}

// The scale of the textures: 7 pixels cover 6 units of the world.
f32 PixelsToUnits(f32 pixels) { return pixels * 6 / 7; }
f32 UnitsToPixels(f32 units) { return units * 7 / 6; }

// Returns the colour of the waves in this light, without alpha.
GrColor GetWaveColor(const EnvLightPart& light, const Vec3& sunDirection) {
    GrColor color = 0;
    for (u32 shift : {0, 8, 16}) {
        const f32 ambient = f32(light.ambientColor >> shift & 0xFF) * light.ambientIntensity;
        const f32 sun = f32(light.sunColor >> shift & 0xFF) * light.sunIntensity * sunDirection.z;
        color |= MathFloorU(std::clamp(ambient + sun, 0.0f, 255.0f)) << shift;
    }
    return color;
}

// Makes the material of a strip. The colour and opacity of its texture are multiplied by those of the vertex, and then
// by those of the model.
HandlePtr<HGrMaterial> MakeMaterial(const char16_t* textureName, s32 textureTransform) {
    constexpr u32 materialFlags = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED, sortOrder = 6;
    constexpr u32 textureSource = GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA;
    constexpr u32 vertexSource = (GR_SOURCE_VERTEX_COLOR | GR_SOURCE_VERTEX_ALPHA) << GR_SOURCE_SECOND;
    constexpr u32 modelSource = GR_SOURCE_CONSTANT_COLOR | GR_SOURCE_CONSTANT_ALPHA;
    constexpr u32 clampedAcross = 0x100, anisotropic = 0x2000;
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(textureName, 0));
    const GrPlainStage stages[] = {{.texture = texture.get(),
                                    .sources = textureSource | vertexSource,
                                    .flags = GR_LAYER_TRANSFORMED | clampedAcross | anisotropic,
                                    .transform = textureTransform},
                                   {.sources = modelSource}};
    return GrPlainStageMaterial(stages, materialFlags, sortOrder);
}

} // namespace

bool Shore::Chain::IsValid() const {
    const auto isFinite = [](const Vec2& point) { return std::isfinite(point.x) && std::isfinite(point.y); };
    return points.size() >= 2 && opacity >= 0 && opacity <= 1 && std::isfinite(height) && std::isfinite(frequency) &&
           std::ranges::all_of(points, isFinite);
}

bool Shore::Import(std::span<const u8> data, const MapNames& names) {
    constexpr u32 signature = 0x53484F52, version = 3, closed = 1;
    constexpr u8  tagEnd = 255;
    MsReader reader(data);
    if (reader.Get<u32>() != signature || reader.Get<u32>() != version)
        return false;
    const u32 count = reader.Get<u32>();
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        Chain chain;
        chain.isClosed = reader.Get<u32>() & closed;
        chain.height = reader.Get<f32>();
        chain.opacity = reader.Get<f32>();
        chain.frequency = reader.Get<f32>();
        chain.points = reader.GetMany<Vec2>(reader.Get<u32>());
        const char16_t* texture = MapNameAt(names, reader.Get<u32>());
        if (!chain.IsValid())
            return false;
        if (!texture)
            continue;                             // invisible without a texture
        chain.texture = texture;
        m_chains.push_back(std::move(chain));
    }
    return MsChunkExpectTag(MAP_BLOATED, reader, tagEnd);
}

// Adds two vertices at a point of the chain: the outer one is above the water, the other one on the shore. The strip
// fades out towards the water, and at the ends of an open chain. `u` is the texture coordinate along the shore.
void Shore::AddCrossSection(const Chain& chain, size_t point, f32 u, std::vector<GrColoredVertex>& vertices) {
    const size_t count = chain.points.size(), index = point % count, lastPoint = count - 1;
    const bool isChainEnd = !chain.isClosed && (point == 0 || point == lastPoint);
    const GrColor opaque = 0xFFFFFF | MathFloorU(chain.opacity * 255) << 24, transparent = 0xFFFFFF;
    const f32 width = PixelsToUnits(chain.textureHeight);
    const Vec2& shore = chain.points[index];
    const Vec2 outer = shore + GetOutwardDirection(chain.points, chain.isClosed, index) * width;
    constexpr f32 lift = 1;                       // above the ground of the shore; a smaller z is higher
    const f32 shoreZ = chain.height - lift, outerZ = shoreZ / 2;    // the strip slopes towards the water, which is at 0
    vertices.push_back({{outer.x, outer.y, outerZ}, transparent, {u, 1}});
    vertices.push_back({{shore.x, shore.y, shoreZ}, isChainEnd ? transparent : opaque, {u, 0}});
}

// Builds a strip along the segments that begin inside the rectangle. Returns null if there are none or too many.
HandlePtr<HGrGeoset> Shore::BuildStrip(const Chain& chain, const Rect& rect) const {
    constexpr size_t segmentVertices = 4;
    const size_t count = chain.points.size(), segmentCount = chain.isClosed ? count : count - 1;
    std::vector<GrColoredVertex> vertices;
    std::vector<u16> indices;
    f32 u = 0;
    for (size_t i = 0; i < segmentCount; ++i) {
        const Vec2 &start = chain.points[i], &end = chain.points[(i + 1) % count];
        const f32 nextU = u + UnitsToPixels(Vec2Length(end - start)) / chain.textureWidth;
        if (rect.Contains(start)) {
            if (vertices.size() + segmentVertices > MAX_VERTICES)
                return nullptr;
            const u16 first = u16(vertices.size());
            AddCrossSection(chain, i, u, vertices);
            AddCrossSection(chain, i + 1, nextU, vertices);
            for (u16 corner : {0, 3, 1, 0, 2, 3})
                indices.push_back(u16(first + corner));
        }
        u = nextU;
    }
    return vertices.empty() ? nullptr : GrPlainGeoset(vertices, indices);
}

// Reads the size of the chain's texture from its file. Returns false if the file is missing.
bool Shore::ReadTextureSize(Chain& chain) {
    ImgMipChain image = nullptr;
    ImgFormat format;
    ImgSize size{};
    u32 levels;
    const bool isLoaded =
        GrImageLoadFile(chain.texture.c_str(), &image, nullptr, &format, &size, &levels) && size.width;
    MemFree(image);
    if (isLoaded) {
        chain.textureWidth = f32(size.width);
        chain.textureHeight = f32(size.height);
    }
    return isLoaded;
}

// Makes sure that the texture has a size. If the file is missing, a usual size is assumed until it arrives.
void Shore::PrepareTexture(Chain& chain) {
    constexpr f32 usualSize = 128;
    if (chain.textureWidth != 0 || ReadTextureSize(chain))
        return;
    LogPrintf(LOG_ERROR, "Could not get texture dimensions for shore texture.");
    chain.textureWidth = chain.textureHeight = usualSize;
    m_missing.Add(FileNameToId(chain.texture.c_str()));
}

void Shore::OnTextureArrival(u32 fileId) {
    for (Chain& chain : m_chains)
        if (FileNameToId(chain.texture.c_str()) == fileId && ReadTextureSize(chain))
            m_blocks.clear();
}

// Builds the strips of a block. Both waves consist of the same strips.
Shore::Block Shore::Build(const Rect& rect) {
    Block block;
    std::vector<HandlePtr<HGrGeoset>> strips;
    std::vector<HandlePtr<HGrMaterial>> materials;
    for (Chain& chain : m_chains) {
        PrepareTexture(chain);
        HandlePtr<HGrGeoset> strip = BuildStrip(chain, rect);
        if (!strip)
            continue;
        // Each part of the model has a texture transform with the part's own number.
        const s32 part = s32(strips.size());
        HandlePtr<HGrMaterial> material = MakeMaterial(chain.texture.c_str(), part);
        if (!GrDevValidateMaterial(nullptr, material.get()))
            continue;
        strips.push_back(std::move(strip));
        materials.push_back(std::move(material));
        block.frequencies.push_back(chain.frequency);
    }
    if (strips.empty())
        return block;
    std::vector<HGrGeoset> geosets;
    std::vector<HGrMaterial> handles;
    for (size_t i = 0; i < strips.size(); ++i) {
        geosets.push_back(strips[i].get());
        handles.push_back(materials[i].get());
    }
    for (auto& wave : block.waves)
        wave.reset(GrModelCreate(u32(geosets.size()), geosets.data(), handles.data(), nullptr, nullptr));
    return block;
}

void Shore::Update(const Rect& mapRect, const Vec3& eye, f32 seconds, f32 waterHeight, const EnvLightPart& light,
                   const Vec3& sunDirection) {
    if (m_chains.empty())
        return;
    UpdateBlocks(mapRect, eye);
    m_time += seconds;
    AnimateWaves(GetWaveColor(light, sunDirection), waterHeight);
}

// Builds the missing blocks around the camera, and removes those that are more than MAX_BLOCK_DISTANCE away.
void Shore::UpdateBlocks(const Rect& mapRect, const Vec3& eye) {
    const auto getBlock = [](f32 distance) { return s32(std::floor(distance / TRN_CHUNK)); };
    const s32 column = getBlock(std::clamp(eye.x, mapRect.left, mapRect.right) - mapRect.left);
    const s32 row = getBlock(std::clamp(eye.y, mapRect.top, mapRect.bottom) - mapRect.top);
    std::erase_if(m_blocks, [&](const auto& block) {
        const auto& [blockColumn, blockRow] = block.first;
        return std::abs(blockColumn - column) > MAX_BLOCK_DISTANCE || std::abs(blockRow - row) > MAX_BLOCK_DISTANCE;
    });

    // The end column and the end row aren't included. So towards larger x and y, the blocks that are MAX_BLOCK_DISTANCE
    // away aren't built, only kept if they exist. Nothing depends on this difference.
    const s32 firstColumn = std::max(column - MAX_BLOCK_DISTANCE, 0), firstRow = std::max(row - MAX_BLOCK_DISTANCE, 0);
    const s32 endColumn = std::min(column + MAX_BLOCK_DISTANCE, getBlock(mapRect.Width()));
    const s32 endRow = std::min(row + MAX_BLOCK_DISTANCE, getBlock(mapRect.Height()));
    for (s32 y = firstRow; y < endRow; ++y)
        for (s32 x = firstColumn; x < endColumn; ++x) {
            if (m_blocks.contains({x, y}))
                continue;
            const f32 left = mapRect.left + f32(x) * TRN_CHUNK, top = mapRect.top + f32(y) * TRN_CHUNK;
            m_blocks.emplace(std::pair(x, y), Build({left, top, left + TRN_CHUNK, top + TRN_CHUNK}));
        }
}

// Returns the progress of a wave, from 0 to 1. The second wave follows half a period after the first one. Waves with a
// frequency of 0 don't move: they stay at their highest position on the shore.
static f32 GetPhase(f64 time, f32 frequency, u32 waveIndex) {
    constexpr f32 stillPhase = 0.5f;
    if (frequency == 0)
        return stillPhase;
    return f32(std::fmod(time * std::fabs(frequency) + waveIndex * 0.5, 1.0));
}

// Moves the texture of each wave over its strips, and sets the opacity.
void Shore::AnimateWaves(GrColor color, f32 waterHeight) {
    const GrTransScope world(GR_TRANS_WORLD), texture(GR_TRANS_TEXTURE);
    GrTransTranslate(GR_TRANS_WORLD, {0, 0, std::min(waterHeight, 0.0f)});
    for (auto& [position, block] : m_blocks) {
        if (block.frequencies.empty())            // no shore
            continue;
        for (u32 waveIndex = 0; waveIndex < 2; ++waveIndex) {
            const HGrModel model = block.waves[waveIndex].get();
            GrModelSetTransform(model, 0);
            for (u32 part = 0; part < block.frequencies.size(); ++part) {
                const Wave wave = GetWave(GetPhase(m_time, block.frequencies[part], waveIndex));
                const u32 alpha = MathFloorU(std::clamp(wave.alpha * 255, 0.0f, 255.0f));
                GrTransIdentity(GR_TRANS_TEXTURE);
                GrTransTranslate(GR_TRANS_TEXTURE, {waveIndex ? SECOND_WAVE_SHIFT : 0, wave.offset, 0});
                GrModelSetTexTransform(model, part);
                GrModelSetPartColor(model, part, color | alpha << 24);
            }
        }
    }
}

void Shore::CollectModels(const Rect& mapRect, std::vector<HGrModel>& models) const {
    // At this level, the squares of the visibility grid are as large as the blocks. Their rows are numbered from the
    // largest y.
    constexpr u32 directlyVisible = 0, blockLevel = 4;
    const MapVisibilityBits bits = MapGetVisibilityBits(directlyVisible, blockLevel);
    const s32 rows = s32(std::round(mapRect.Height() / TRN_CHUNK));
    for (const auto& [position, block] : m_blocks)
        if (!block.frequencies.empty() && bits.Test(position.first, rows - 1 - position.second))
            for (const auto& wave : block.waves)
                models.push_back(wave.get());
}
