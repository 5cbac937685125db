#include "Practice/Ground.h"
#include "Base/rtl/Crc.h"
#include "Engine/Path/PathFile.h"
#include "Engine/Terrain/TrnCodec.h"
#include "Engine/Terrain/TrnTexFile.h"

#include <algorithm>

// TrnData.cpp and TrnCodec.h describe the format of the terrain chunk.

namespace {

constexpr u32 CHUNK_CELLS = TRN_CHUNK_CELLS;      // on each side of a chunk

// Writes bits, the highest one of each byte first.
class BitWriter {
public:
    explicit BitWriter(TArray<u8>& out) : m_out(out) {}
    // Writes the lowest `count` bits of the value, beginning with the highest of them.
    void Write(u32 count, u32 value) {
        while (count--) {
            const u32 position = m_bitCount % 8;
            if (position == 0)
                m_out.Add(0);
            const u32 bit = value >> count & 1;
            m_out.Last() |= u8(bit << (7 - position));
            ++m_bitCount;
        }
    }

private:
    TArray<u8>& m_out;
    u32 m_bitCount = 0;
};

// Transforms four values into their average and the differences between them.
void HaarTransform(f32* values, u32 stride) {
    const f32 a = values[0], b = values[stride], c = values[2 * stride], d = values[3 * stride];
    values[0] = (a + b + c + d) / 4;
    values[stride] = (c + d - a - b) / 4;
    values[2 * stride] = (b - a) / 2;
    values[3 * stride] = (d - c) / 2;
}

constexpr s32 MIN_HEIGHT_VALUE = -0x8000;
constexpr u32 HEIGHT_VALUE_BITS = 16;

// Writes what precedes the blocks of heights. The code table only has two codes of one bit each: 0 for a coefficient of
// 0, and 1 for one that is written in full.
void WriteHeightHeader(BitWriter& bits) {
    constexpr u32 zeroSymbol = 512, escapeSymbol = 1023, maxCodeLength = 18, codeCountBits = 2;
    for (u32 range = 0; range < 2; ++range) {     // of the mean heights, and of the coefficients
        bits.Write(16, u32(MIN_HEIGHT_VALUE));
        bits.Write(4, HEIGHT_VALUE_BITS - 1);
    }
    bits.Write(8, codeCountBits - 1);
    for (u32 length = 1; length <= maxCodeLength; ++length) {
        const u32 codeCount = length == 1 ? 2 : 0;
        bits.Write(codeCountBits, codeCount);
    }
    bits.Write(10, zeroSymbol);
    bits.Write(10, escapeSymbol);
}

// Writes a block of 4 x 4 heights as their mean and 15 coefficients.
void WriteHeightBlock(BitWriter& bits, f32 (&block)[16]) {
    for (u32 row = 0; row < 4; ++row)
        HaarTransform(block + 4 * row, 1);
    for (u32 column = 0; column < 4; ++column)
        HaarTransform(block + column, 4);
    const auto writeInFull = [&](s32 value) { bits.Write(HEIGHT_VALUE_BITS, u32(value - MIN_HEIGHT_VALUE)); };
    writeInFull(MathRoundI(block[0]));
    for (u32 i = 1; i < 16; ++i) {
        const s32 coefficient = MathRoundI(block[i]);
        bits.Write(1, coefficient != 0);
        if (coefficient != 0)
            writeInFull(coefficient);
    }
}

// Writes the heights of a chunk in the format that TrnCodec.h describes.
void WriteHeights(const std::function<f32(u32, u32)>& height, TArray<u8>& out) {
    BitWriter bits(out);
    WriteHeightHeader(bits);
    TrnRange{0, 0, CHUNK_CELLS / 4, CHUNK_CELLS / 4}.ForEach([&](u32 blockColumn, u32 blockRow) {
        f32 block[16];
        for (u32 i = 0; i < 16; ++i)
            block[i] = height(4 * blockColumn + i % 4, 4 * blockRow + i / 4);
        WriteHeightBlock(bits, block);
    });
}

// Writes the shadow mask of a chunk, which is empty if there are no shadows. It is followed by one bit for each cell,
// which can mark the whole cell as being in shadow. This function marks none.
void WriteShadows(const GroundFile& ground, const Vec2& corner, TArray<u8>& out) {
    std::vector<u8> encoded;
    if (ground.isInShadow) {
        // Returns the position of a sample's middle. The mask begins one cell outside the chunk.
        const auto getOffset = [](u32 sample) { return ((f32(sample) + 0.5f) / TRN_SHADOW_SAMPLES - 1) * TRN_CELL; };
        TrnShadowMask mask;
        for (u32 i = 0; i < mask.size(); ++i) {
            const u32 column = i % TRN_SHADOW_SIDE, row = i / TRN_SHADOW_SIDE;
            mask[i] = ground.isInShadow(corner + Vec2{getOffset(column), -getOffset(row)});
        }
        encoded = TrnShadowEncode(mask);
    }
    constexpr std::array<u8, CHUNK_CELLS * CHUNK_CELLS / 8> noDarkCells{};
    MsWrite(out, u32(encoded.size()));
    out.AddMany(encoded);
    MsWrite(out, noDarkCells);
}

// Samples an image that repeats in each terrain cell. Positions go from 0 to 1 within the cell, and lie beyond that in
// the margin that textures have around it. In the margin, the image is averaged with its mirror image, so that the
// margins of neighbouring cells match.
template <typename Image>
auto SampleWithMargin(const Vec2& position, const Image& image) {
    const auto isBeyondEdge = [](f32 v) { return v < 0 || v > 1; };
    const auto sample = [&](f32 x, f32 y) { return image(Vec2{x - std::floor(x), y - std::floor(y)}); };
    const auto sampleRow = [&](f32 y) {
        if (isBeyondEdge(position.x))
            return (sample(position.x, y) + sample(-position.x, y)) * 0.5f;
        return sample(position.x, y);
    };
    if (isBeyondEdge(position.y))
        return (sampleRow(position.y) + sampleRow(-position.y)) * 0.5f;
    return sampleRow(position.y);
}

// Returns the position of a cell's corner. `x` and `y` count the cells from the corner of its chunk.
Vec2 GetCellCorner(const GroundFile& ground, u32 chunkColumn, u32 chunkRow, u32 x, u32 y) {
    const u32 column = chunkColumn * CHUNK_CELLS + x, row = chunkRow * CHUNK_CELLS + y;
    return {ground.rect.left + TRN_CELL * f32(column), ground.rect.bottom - TRN_CELL * f32(row)};
}

// Writes the size of the terrain and its light.
void WriteHeader(const GroundFile& ground, const TrnRange& chunks, TArray<u8>& out) {
    constexpr u32 viewDistance = 8, version = 2;               // the distance is in chunks
    const u32 rows = chunks.r1, columns = chunks.c1;
    // TrnData.cpp lists the fields of this value.
    MsWrite(out, viewDistance | version << 6 | u32(TRN_CELL) << 8 | (rows - 1) << 16 | (columns - 1) << 24);
    constexpr u16 unused = 0;
    constexpr u8 ambientLight = 70, sunlight = 89;
    out.Add(u8(MathRoundU(ground.sunAngle * 508 / PI)));       // a quarter turn is 254
    MsWrite(out, unused);
    out.Add(ambientLight);
    out.Add(sunlight);
}

// Writes the texture of each cell of a chunk.
void WriteTextureIndices(const GroundFile& ground, u32 chunkColumn, u32 chunkRow, TArray<u8>& out) {
    for (u32 y = 0; y < CHUNK_CELLS; ++y)
        for (u32 x = 0; x < CHUNK_CELLS; ++x)
            out.Add(ground.texture ? ground.texture(GetCellCorner(ground, chunkColumn, chunkRow, x, y)) : 0);
}

// Writes one value for each texture, with 7 bits each.
void WriteTextureValues(const std::vector<u8>& values, TArray<u8>& out) {
    constexpr u32 valueBits = 7;
    BitWriter bits(out);
    bits.Write(8, u32(values.size()));
    bits.Write(3, valueBits);
    for (u8 value : values)
        bits.Write(valueBits, value);
}

// Writes how wet ground reflects its surroundings.
void WriteShine(const GroundFile& ground, TArray<u8>& out) {
    constexpr u8 unused = 0;
    constexpr f32 normalScale = 1, rippleWidth = 200;
    out.Add(unused);
    MsWrite(out, normalScale);
    MsWrite(out, ground.wetUpTo);
    MsWrite(out, rippleWidth);
    MsWrite(out, ground.shine);
}

// Returns the colour and alpha of a texel as 0xAARRGGBB.
u32 PackTexel(const Vec3& color, f32 alpha) {
    return MathRoundU(alpha * 255) << 24 | u32(color.x) << 16 | u32(color.y) << 8 | u32(color.z);
}

// Returns how much of the texture is visible at a position in a cell: 1 at the corners that have this texture, and 0 at
// the others. `corners` has a bit for each corner, see TrnGetQuadrants.
f32 GetCoverage(u32 corners, const Vec2& position) {
    const auto hasCorner = [&](u32 corner) { return f32(corners >> corner & 1); };
    const f32 x = std::clamp(position.x, 0.f, 1.f), y = std::clamp(position.y, 0.f, 1.f);
    const f32 top = std::lerp(hasCorner(0), hasCorner(1), x);
    const f32 bottom = std::lerp(hasCorner(2), hasCorner(3), x);
    return std::lerp(top, bottom, y);
}

// Returns the alpha of a texture that covers this fraction of the ground. `fray` is a value from 0 to 1 that moves the
// border between two textures.
f32 GetAlpha(f32 coverage, f32 fray) {
    constexpr f32 strength = 0.6f, sharpness = 3.5f;
    // 4 * c * (1 - c) is 1 in the middle between two textures, and 0 where one of them covers everything.
    const f32 frayedCoverage = coverage + (fray - 0.5f) * 4 * coverage * (1 - coverage) * strength;
    // Let each texture reach a little beyond the middle, so that there is no gap where two of them meet.
    constexpr f32 border = 0.3f;
    return std::clamp((frayedCoverage - border) * sharpness + 0.5f, 0.0f, 1.0f);
}

constexpr u32 TEXTURE_SIDE = TrnLayer::SIDE;

TrnImage Compress(const std::vector<u32>& texels) {
    constexpr ImgSize size = {TEXTURE_SIDE, TEXTURE_SIDE};
    const u8* level = reinterpret_cast<const u8*>(texels.data());
    TrnImage image(GrImageAlloc(IMG_DXT3, size, 1, nullptr));
    GrImageBlt(image.get(), nullptr, IMG_DXT3, &level, nullptr, IMG_ARGB_8888, size, 1, 0);
    return image;
}

// Returns a compressed texture. The compressor ignores the colours of transparent pixels. But they are visible where
// this is the lowest texture, so the colours come from an opaque version.
TrnImage CompressWithAllColors(std::vector<u32> texels) {
    constexpr u32 blockCount = TEXTURE_SIDE * TEXTURE_SIDE / 16;
    TrnImage image = Compress(texels);
    for (u32& texel : texels)
        texel |= 0xFF000000;
    const TrnImage opaque = Compress(texels);
    auto* blocks = reinterpret_cast<TrnLayerBlock*>(*image);
    const auto* opaqueBlocks = reinterpret_cast<const TrnLayerBlock*>(*opaque);
    for (u32 i = 0; i < blockCount; ++i)
        blocks[i].color = opaqueBlocks[i].color;
    return image;
}

} // namespace

// Writes the parts of the terrain chunk, each after its tag.
TArray<u8> GroundWrite(const GroundFile& ground) {
    constexpr u32 signature = 0x87821134, version = 17;
    // Tag 3 has two meanings: before the shadows, it marks the variations, and after them the shine.
    enum Tag : u8 { HEADER = 0, HEIGHTS = 1, TEXTURES = 2, VARIATIONS = 3, SHINE = 3, PRIORITIES = 4, SURFACES = 5,
                    SHADOWS = 7, END = 255 };
    const TrnRange chunks = {0, 0, u32(ground.rect.GetSize().x / TRN_CHUNK), u32(ground.rect.GetSize().y / TRN_CHUNK)};
    TArray<u8> out;
    MsWrite(out, signature);
    MsWrite(out, version);
    out.Add(HEADER);
    WriteHeader(ground, chunks, out);
    out.Add(HEIGHTS);
    chunks.ForEach([&](u32 column, u32 row) {
        const auto getHeight = [&](u32 x, u32 y) { return ground.height(GetCellCorner(ground, column, row, x, y)); };
        WriteHeights(getHeight, out);
    });
    out.Add(TEXTURES);
    chunks.ForEach([&](u32 column, u32 row) { WriteTextureIndices(ground, column, row, out); });
    out.Add(PRIORITIES);
    WriteTextureValues(ground.priorities, out);
    out.Add(SURFACES);
    WriteTextureValues(ground.surfaceKinds, out);
    out.Add(VARIATIONS);
    constexpr std::array<u8, CHUNK_CELLS * CHUNK_CELLS / 4> noVariations{};
    chunks.ForEach([&](u32, u32) { MsWrite(out, noVariations); });
    out.Add(SHADOWS);
    chunks.ForEach([&](u32 column, u32 row) { WriteShadows(ground, GetCellCorner(ground, column, row, 0, 0), out); });
    if (ground.wetUpTo != 0) {
        out.Add(SHINE);
        WriteShine(ground, out);
    }
    out.Add(END);
    return out;
}

// Engine/Path/PathFile.h describes the format.
TArray<u8> GroundWritePaths(const std::vector<Vec2>& seeds, u32 checksum) {
    constexpr u32 stamp = 1;
    constexpr u8 isDifferent = 0;                 // whether the client computes other paths than the server
    TArray<u8> out;
    MsWrite(out, IPath::FILE_SIGNATURE);
    MsWrite(out, u8(IPath::FILE_VERSION));
    MsWrite(out, stamp);
    MsWrite(out, IPath::TAG_SEEDS);
    MsWrite(out, u16(seeds.size()));
    for (const Vec2& seed : seeds)
        MsWrite(out, seed);
    MsWrite(out, IPath::TAG_CHECKSUM);
    MsWrite(out, checksum);
    MsWrite(out, isDifferent);
    MsWrite(out, IPath::TAG_END);
    return out;
}

u32 GroundPathChecksum(std::span<const u8> bloated) {
    MsReader reader(bloated.subspan(3 * sizeof(u32)));
    u32 checksum = 0, length;
    for (u8 tag; reader.BytesLeft() && MsChunkReadTag(MAP_BLOATED, reader, tag, &length);) {
        const std::span<const u8> part = reader.Take(length);
        if (tag == IPath::TAG_MAPS || tag == IPath::TAG_OBSTACLES)
            checksum ^= Crc32(0, part.data(), part.size());
    }
    return checksum;
}

std::vector<u8> GroundWriteTexture(const std::function<Vec3(const Vec2&, u32 variation)>& color,
                                   const std::function<f32(const Vec2&)>& fray) {
    // The image has four quadrants. Each shows one variation of a terrain cell, in which the texture covers different
    // corners.
    constexpr u32 quadrantSide = TEXTURE_SIDE / 2;
    constexpr f32 margin = 8.5f;                  // around the cell in each quadrant
    const auto getCellPosition = [](u32 texel) {
        return (f32(texel % quadrantSide) + 0.5f - margin) / (quadrantSide - 2 * margin);
    };
    std::vector<u32> texels;
    TrnRange{0, 0, TEXTURE_SIDE, TEXTURE_SIDE}.ForEach([&](u32 x, u32 y) {
        const u32 quadrant = y / quadrantSide * 2 + x / quadrantSide;
        const Vec2 position = {getCellPosition(x), getCellPosition(y)};
        const f32 coverage = GetCoverage(TRN_CORNERS_OF_QUADRANT[quadrant], position);
        const f32 alpha = GetAlpha(coverage, SampleWithMargin(position, fray));
        const Vec3 texelColor = SampleWithMargin(position, [&](const Vec2& point) { return color(point, quadrant); });
        texels.push_back(PackTexel(texelColor, alpha));
    });
    const TrnImage image = CompressWithAllColors(std::move(texels));
    TArray<u8> out;
    GrImageSaveMemory(out, "dds", image.get(), nullptr, IMG_DXT3, {TEXTURE_SIDE, TEXTURE_SIDE}, 1);
    return {out.begin(), out.end()};
}
