#include "Practice/Ground.h"
#include "Base/rtl/Crc.h"
#include "Engine/Path/PathFile.h"
#include "Engine/Terrain/TrnCodec.h"
#include "Engine/Terrain/TrnTexFile.h"

#include <algorithm>

// TrnData.cpp and TrnCodec.h tell the form of the terrain chunk.

namespace {

constexpr u32 N = TRN_CHUNK_CELLS;

class Bits {                                      // from the highest of each byte down
public:
    explicit Bits(TArray<u8>& out) : m_out(out) {}
    void Write(u32 bits, u32 value) {
        while (bits--) {
            if (m_used++ % 8 == 0)
                m_out.Add(0);
            m_out.Last() |= u8((value >> bits & 1) << (7 - (m_used - 1) % 8));
        }
    }

private:
    TArray<u8>& m_out;
    u32 m_used = 0;
};

void Haar(f32* v, u32 stride) {
    const f32 a = v[0], b = v[stride], c = v[2 * stride], d = v[3 * stride];
    v[0] = (a + b + c + d) / 4;
    v[stride] = (c + d - a - b) / 4;
    v[2 * stride] = (b - a) / 2;
    v[3 * stride] = (d - c) / 2;
}

// With two codes of one bit: a coefficient is 0 or escaped.
void WriteHeights(const std::function<f32(u32, u32)>& height, TArray<u8>& out) {
    constexpr s32 base = -0x8000;
    constexpr u32 width = 16, ZERO = 512, escape = 1023, lengths = 18;
    Bits bits(out);
    for (u32 field = 0; field < 2; ++field) {
        bits.Write(16, u32(base));
        bits.Write(4, width - 1);
    }
    bits.Write(8, 1);
    for (u32 length = 1; length <= lengths; ++length)
        bits.Write(2, length == 1 ? 2 : 0);
    bits.Write(10, ZERO);
    bits.Write(10, escape);
    TrnRange{0, 0, N / 4, N / 4}.ForEach([&](u32 x, u32 y) {
        f32 block[16];
        for (u32 i = 0; i < 16; ++i)
            block[i] = height(4 * x + i % 4, 4 * y + i / 4);
        for (u32 i = 0; i < 8; ++i)
            i < 4 ? Haar(block + 4 * i, 1) : Haar(block + i - 4, 4);
        for (u32 i = 0; i < 16; ++i) {
            const s32 value = MathRoundI(block[i]);
            if (i > 0)
                bits.Write(1, value != 0);
            if (i == 0 || value != 0)
                bits.Write(width, u32(value - base));
        }
    });
}

void WriteShadows(const GroundFile& ground, const Vec2& corner, TArray<u8>& out) {
    std::vector<u8> packed;
    if (ground.isInShadow) {
        TrnShadowMask mask;
        const auto offset = [](u32 sample) { return ((f32(sample) + 0.5f) / TRN_SHADOW_SAMPLES - 1) * TRN_CELL; };
        for (u32 i = 0; i < mask.size(); ++i)
            mask[i] = ground.isInShadow(corner + Vec2{offset(i % TRN_SHADOW_SIDE), -offset(i / TRN_SHADOW_SIDE)});
        packed = TrnShadowEncode(mask);
    }
    MsWrite(out, u32(packed.size()));
    out.AddMany(packed);
    MsWrite(out, std::array<u8, N * N / 8>{});
}

// What a repeated picture shows at the place. Beyond an edge it is mixed with its mirror image: neighbours then agree
// there too, as the coarse textures show each cell with its margin.
template <typename Picture>
auto AcrossEdges(const Vec2& at, const Picture& picture) {
    const auto isBeyond = [](f32 v) { return v < 0 || v > 1; };
    const auto show = [&](f32 x, f32 y) { return picture(Vec2{x - std::floor(x), y - std::floor(y)}); };
    const auto row = [&](f32 y) {
        return isBeyond(at.x) ? (show(at.x, y) + show(-at.x, y)) * 0.5f : show(at.x, y);
    };
    return isBeyond(at.y) ? (row(at.y) + row(-at.y)) * 0.5f : row(at.y);
}

} // namespace

TArray<u8> GroundWrite(const GroundFile& ground) {
    constexpr u32 viewChunks = 8, format = 2;
    const TrnRange chunks = {0, 0, u32(ground.rect.GetSize().x / TRN_CHUNK), u32(ground.rect.GetSize().y / TRN_CHUNK)};
    const auto place = [&](u32 column, u32 row) {
        return Vec2{ground.rect.left + TRN_CELL * f32(column), ground.rect.bottom - TRN_CELL * f32(row)};
    };
    TArray<u8> out;
    MsWrite(out, u32(0x87821134));
    MsWrite(out, u32(17));
    out.Add(0);
    MsWrite(out, viewChunks | format << 6 | u32(TRN_CELL) << 8 | (chunks.r1 - 1) << 16 | (chunks.c1 - 1) << 24);
    for (u32 value : {MathRoundU(ground.sunAngle * 508 / PI), 0u, 0u, 70u, 89u})
        out.Add(u8(value));
    out.Add(1);
    chunks.ForEach([&](u32 column, u32 row) {
        WriteHeights([&](u32 x, u32 y) { return ground.height(place(column * N + x, row * N + y)); }, out);
    });
    out.Add(2);
    chunks.ForEach([&](u32 column, u32 row) {
        for (u32 i = 0; i < N * N; ++i)
            out.Add(ground.texture ? ground.texture(place(column * N + i % N, row * N + i / N)) : 0);
    });
    for (u8 tag : {4, 5}) {
        const std::vector<u8>& values = tag == 4 ? ground.priorities : ground.surfaceKinds;
        out.Add(tag);
        Bits bits(out);
        bits.Write(8, u32(values.size()));
        bits.Write(3, 7);
        for (u8 value : values)
            bits.Write(7, value);
    }
    out.Add(3);
    chunks.ForEach([&](u32, u32) { MsWrite(out, std::array<u8, N * N / 4>{}); });
    out.Add(7);
    chunks.ForEach([&](u32 column, u32 row) { WriteShadows(ground, place(column * N, row * N), out); });
    if (ground.wetUpTo != 0) {
        out.AddMany(std::array<u8, 2>{3, 0});
        for (f32 value : {1.0f, ground.wetUpTo, 200.0f, ground.shine})
            MsWrite(out, value);
    }
    out.Add(255);
    return out;
}

TArray<u8> GroundWritePaths(const std::vector<Vec2>& seeds, u32 checksum) {
    TArray<u8> out;
    MsWrite(out, IPath::FILE_SIGNATURE);
    MsWrite(out, u8(IPath::FILE_VERSION));
    MsWrite(out, u32(1));
    MsWrite(out, IPath::TAG_SEEDS);
    MsWrite(out, u16(seeds.size()));
    for (const Vec2& seed : seeds)
        MsWrite(out, seed);
    MsWrite(out, IPath::TAG_CHECKSUM);
    MsWrite(out, checksum);
    MsWrite(out, u8(0));
    MsWrite(out, IPath::TAG_END);
    return out;
}

u32 GroundPathChecksum(std::span<const u8> bloated) {
    MsReader reader(bloated.subspan(3 * sizeof(u32)));
    u32 checksum = 0, length;
    for (u8 tag; reader.BytesLeft() && MsChunkReadTag(MAP_BLOATED, reader, tag, &length);)
        if (const std::span<const u8> part = reader.Take(length); tag == IPath::TAG_MAPS || tag == IPath::TAG_OBSTACLES)
            checksum ^= Crc32(0, part.data(), part.size());
    return checksum;
}

std::vector<u8> GroundWriteTexture(const std::function<Vec3(const Vec2&, u32 variation)>& color,
                                   const std::function<f32(const Vec2&)>& fray) {
    constexpr u32 side = TrnLayer::SIDE, QUADRANT = side / 2;
    constexpr f32 margin = 8.5f;                  // of a quadrant, around its cell
    constexpr f32 sharpness = 3.5f;
    std::vector<u32> pixels;
    TrnRange{0, 0, side, side}.ForEach([&](u32 x, u32 y) {
        const auto within = [](u32 texel) { return (f32(texel % QUADRANT) + 0.5f - margin) / (QUADRANT - 2 * margin); };
        const u32 quadrant = y / QUADRANT * 2 + x / QUADRANT, corners = TRN_CORNERS_OF_QUADRANT[quadrant];
        const Vec2 at = {within(x), within(y)};
        const auto has = [&](u32 corner) { return f32(corners >> corner & 1); };
        const f32 u = std::clamp(at.x, 0.f, 1.f), v = std::clamp(at.y, 0.f, 1.f);
        const f32 cover = std::lerp(std::lerp(has(0), has(1), u), std::lerp(has(2), has(3), u), v);
        // Its edge lies nearer to the bare corners, so that two pieces together leave no gap.
        const f32 ragged = cover + (AcrossEdges(at, fray) - 0.5f) * 4 * cover * (1 - cover) * 0.6f;
        const f32 alpha = std::clamp((ragged - 0.3f) * sharpness + 0.5f, 0.0f, 1.0f);
        const Vec3 c = AcrossEdges(at, [&](const Vec2& p) { return color(p, quadrant); });
        pixels.push_back(MathRoundU(alpha * 255) << 24 | u32(c.x) << 16 | u32(c.y) << 8 | u32(c.z));
    });
    const u8* level = reinterpret_cast<const u8*>(pixels.data());
    const TrnImage image(GrImageAlloc(IMG_DXT3, {side, side}, 1, nullptr));
    GrImageBlt(image.get(), nullptr, IMG_DXT3, &level, nullptr, IMG_ARGB_8888, {side, side}, 1, 0);
    // The compressor takes no care of colours that can't be seen, but these are seen where they lie lowest.
    for (u32& pixel : pixels)
        pixel |= 0xFF000000;
    const TrnImage opaque(GrImageAlloc(IMG_DXT3, {side, side}, 1, nullptr));
    GrImageBlt(opaque.get(), nullptr, IMG_DXT3, &level, nullptr, IMG_ARGB_8888, {side, side}, 1, 0);
    for (u32 i = 0; i < side * side / 16; ++i)
        reinterpret_cast<TrnLayerBlock*>(*image)[i].color = reinterpret_cast<const TrnLayerBlock*>(*opaque)[i].color;
    TArray<u8> out;
    GrImageSaveMemory(out, "dds", image.get(), nullptr, IMG_DXT3, {side, side}, 1);
    return {out.begin(), out.end()};
}
