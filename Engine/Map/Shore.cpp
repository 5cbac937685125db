#include "Engine/Map/Shore.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapParams.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Services/MsChunk.h"

// The chunk: u32 0x53484F52, u32 3, u32 count, then chains {u32 1: closed    f32 height, opacity, frequency
// u32 points, then f32 x, y    u32 file of its texture}; tag 255 ends it.

namespace {

constexpr s32 REACH = 5;                          // blocks
constexpr size_t MAX_VERTICES = 0xFFFF;
constexpr f32 SECOND_WAVE_SHIFT = -0.65f;         // of its texture along the shore

// How far a wave has come over the strip, and how much of it is there, by its phase
struct Wave { f32 offset, alpha; };
Wave WaveAt(f32 phase) {
    if (phase < 0.5f)
        return {1.0625f * std::sin(PI * phase) - 1, 0.4f * std::pow(2 * phase, 8.0f) + 0.5f};
    const f32 d = phase - 0.5f;
    return {1.0625f * std::cos(d * PI / 2) - 1, 0.9f * std::cos(d * PI)};
}

HandlePtr<HGrMaterial> MakeMaterial(const char16_t* name, s32 part) {
    constexpr u32 flags = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED, sort = 6, stages = 2;
    constexpr u32 blend = GR_BLEND_BY_ALPHA, multiply = GR_BLEND_MODULATE;
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(name, 0));
    const HGrTexture textures[stages] = {texture.get(), nullptr};
    constexpr u32 sources[stages] = {0xC03, GR_SOURCE_CONSTANT_COLOR | GR_SOURCE_CONSTANT_ALPHA};
    constexpr u32 ops[stages] = {multiply, multiply}, layerFlags[stages] = {0x2900, 0};
    const s32 transforms[stages] = {part, -1};
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromStages(
        {1, &blend, &stages, stages, sources, textures, ops, ops, layerFlags, nullptr, transforms}, flags, sort));
}

} // namespace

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
        const bool isFinite = std::isfinite(chain.height) && std::isfinite(chain.frequency) &&
                              std::all_of(chain.points.begin(), chain.points.end(), [](const Vec2& point) {
                                  return std::isfinite(point.x) && std::isfinite(point.y);
                              });
        if (chain.points.size() < 2 || !(chain.opacity >= 0 && chain.opacity <= 1) || !isFinite)
            return false;
        if (!texture)
            continue;                             // nothing to be seen
        chain.texture = texture;
        m_chains.push_back(std::move(chain));
    }
    return MsChunkExpectTag(MAP_BLOATED, reader, tagEnd);
}

// Of the segments that begin inside the rectangle
HandlePtr<HGrGeoset> Shore::BuildStrip(const Chain& chain, const Rect& rect) const {
    const size_t count = chain.points.size(), segments = chain.isClosed ? count : count - 1;
    const auto segment = [&](size_t i) { return chain.points[(i + 1) % count] - chain.points[i % count]; };
    // Away from the shore: across the segments on both sides
    const auto normal = [&](size_t i) {
        const size_t window = chain.isClosed && count < 8 ? 1 : 2;
        Vec2 sum;
        for (size_t k = 0; k < 2 * window; ++k) {
            const size_t at = i + count + k - window;            // wrapped
            if (chain.isClosed || (at >= count && at - count < segments)) {
                const Vec2 way = segment(at);
                sum += {-way.y, way.x};
            }
        }
        return Vec2Normalize(sum);
    };
    const f32 low = chain.height - 1, width = chain.textureHeight * 6 / 7;
    const GrColor full = 0xFFFFFF | MathFloorU(chain.opacity * 255) << 24, clear = 0xFFFFFF;
    std::vector<GrColoredVertex> vertices;
    std::vector<u16> indices;
    f32 u = 0;
    for (size_t i = 0; i < segments; ++i) {
        const Vec2& p = chain.points[i];
        const f32 next = u + Vec2Length(segment(i)) * 7 / 6 / chain.textureWidth;
        if (p.x >= rect.left && p.x < rect.right && p.y >= rect.top && p.y < rect.bottom) {
            if (vertices.size() + 4 > MAX_VERTICES)
                return nullptr;
            const u16 first = u16(vertices.size());
            for (size_t end : {i, i + 1}) {
                const Vec2 &shore = chain.points[end % count], outer = shore + normal(end % count) * width;
                const bool isTip = !chain.isClosed && (end == 0 || end == segments);
                const f32 along = end == i ? u : next;
                vertices.push_back({{outer.x, outer.y, low / 2}, clear, {along, 1}});
                vertices.push_back({{shore.x, shore.y, low}, isTip ? clear : full, {along, 0}});
            }
            for (u16 corner : {0, 3, 1, 0, 2, 3})
                indices.push_back(u16(first + corner));
        }
        u = next;
    }
    return vertices.empty() ? nullptr : GrPlainGeoset(vertices, indices);
}

bool Shore::ReadSize(Chain& chain) {
    ImgMipChain picture = nullptr;
    ImgFormat format;
    ImgSize size{};
    u32 levels;
    const bool isKnown =
        GrImageLoadFile(chain.texture.c_str(), &picture, nullptr, &format, &size, &levels) && size.width;
    MemFree(picture);
    if (isKnown) {
        chain.textureWidth = f32(size.width);
        chain.textureHeight = f32(size.height);
    }
    return isKnown;
}

void Shore::OnArrival(u32 fileId) {
    for (Chain& chain : m_chains)
        if (FileNameToId(chain.texture.c_str()) == fileId && ReadSize(chain))
            m_blocks.clear();
}

Shore::Block Shore::Build(const Rect& rect) {
    Block block;
    std::vector<HandlePtr<HGrGeoset>> strips;
    std::vector<HandlePtr<HGrMaterial>> materials;
    for (Chain& chain : m_chains) {
        if (chain.textureWidth == 0 && !ReadSize(chain)) {
            LogPrintf(LOG_ERROR, "Could not get texture dimensions for shore texture.");
            chain.textureWidth = chain.textureHeight = 128;
            m_missing.Add(FileNameToId(chain.texture.c_str()));
        }
        HandlePtr<HGrGeoset> strip = BuildStrip(chain, rect);
        if (!strip)
            continue;
        HandlePtr<HGrMaterial> material = MakeMaterial(chain.texture.c_str(), s32(strips.size()));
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
    const auto blockOf = [](f32 distance) { return s32(std::floor(distance / TRN_CHUNK)); };
    const s32 column = blockOf(std::clamp(eye.x, mapRect.left, mapRect.right) - mapRect.left);
    const s32 row = blockOf(std::clamp(eye.y, mapRect.top, mapRect.bottom) - mapRect.top);
    std::erase_if(m_blocks, [&](const auto& block) {
        return std::abs(block.first.first - column) > REACH || std::abs(block.first.second - row) > REACH;
    });
    const s32 columns = blockOf(mapRect.Width()), rows = blockOf(mapRect.Height());
    for (s32 y = std::max(row - REACH, 0); y < std::min(row + REACH, rows); ++y)
        for (s32 x = std::max(column - REACH, 0); x < std::min(column + REACH, columns); ++x)
            if (!m_blocks.contains({x, y})) {
                const Vec2 corner = {mapRect.left + f32(x) * TRN_CHUNK, mapRect.top + f32(y) * TRN_CHUNK};
                m_blocks.emplace(std::pair(x, y), Build({corner.x, corner.y, corner.x + TRN_CHUNK,
                                                         corner.y + TRN_CHUNK}));
            }

    GrColor color = 0;
    for (u32 shift : {0, 8, 16}) {
        const f32 ambient = f32(light.ambientColor >> shift & 0xFF) * light.ambientIntensity;
        const f32 sun = f32(light.sunColor >> shift & 0xFF) * light.sunIntensity * sunDirection.z;
        color |= MathFloorU(std::clamp(ambient + sun, 0.0f, 255.0f)) << shift;
    }
    m_time += seconds;
    const GrTransScope world(GR_TRANS_WORLD), texture(GR_TRANS_TEXTURE);
    GrTransTranslate(GR_TRANS_WORLD, {0, 0, std::min(waterHeight, 0.0f)});
    for (auto& [place, block] : m_blocks)
        for (u32 wave = 0; wave < 2 && !block.frequencies.empty(); ++wave) {
            const HGrModel model = block.waves[wave].get();
            GrModelSetTransform(model, 0);
            for (u32 part = 0; part < block.frequencies.size(); ++part) {
                // The second wave is half a wave later.
                const f32 frequency = block.frequencies[part];
                const f32 phase = frequency == 0 ? 0.5f : 
                                  f32(std::fmod(m_time * std::fabs(frequency) + wave * 0.5, 1.0));
                const Wave at = WaveAt(phase);
                GrTransIdentity(GR_TRANS_TEXTURE);
                GrTransTranslate(GR_TRANS_TEXTURE, {wave ? SECOND_WAVE_SHIFT : 0, at.offset, 0});
                GrModelSetTexTransform(model, part);
                GrModelSetPartColor(model, part, color | MathFloorU(std::clamp(at.alpha * 255, 0.0f, 255.0f)) << 24);
            }
        }
}

void Shore::CollectModels(const Rect& mapRect, std::vector<HGrModel>& models) const {
    // as large as the blocks; its rows begin at the larger y
    const MapVisibilityBits bits = MapGetVisibilityBits(0, 4);
    const s32 rows = s32(std::round(mapRect.Height() / TRN_CHUNK));
    for (const auto& [place, block] : m_blocks)
        if (!block.frequencies.empty() && bits.Test(place.first, rows - 1 - place.second))
            for (const auto& wave : block.waves)
                models.push_back(wave.get());
}
