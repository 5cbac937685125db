#include "Engine/Terrain/TrnTexFile.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"
#include "Engine/Image/ImgDxt.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnApi.h"

#include <algorithm>

// Textures are published as image files, which may be of any type that contains 256 x 256 pixels in DXT3. The client
// converts each one to this format once:
//
//     DDS image        with all levels
//     container        chunk 1: DDS image of all cell images, one after the other; chunk 2: u16 mean colour
//     u32              position of the container
//     u32 0, "XTTA"

namespace {

constexpr u32 CONTAINER_VERSION = 7, CHUNK_CELL_IMAGES = 1, CHUNK_COLOR = 2;
constexpr u32 CORNER_SETS = 16, CELL_IMAGES_SIDE = 128;
constexpr u32 CELL_SOURCE_LEVEL = 2;              // the texture's level where a quadrant has the size of a cell
constexpr ImgSize TEXTURE_SIZE = {TrnLayer::SIDE, TrnLayer::SIDE};
constexpr ImgSize CELL_IMAGES_SIZE = {CELL_IMAGES_SIDE, CELL_IMAGES_SIDE};

struct Trailer {
    u32 containerPosition, zero = 0, tag = 0x41545458;
};

// Returns null if the image doesn't have the expected format and size.
TrnImage DecodeImage(std::span<const u8> data, const ImgSize& expectedSize, u32 minLevels) {
    ImgMipChain chain = nullptr;
    ImgFormat format;
    ImgSize size;
    u32 levels;
    if (data.empty() || !GrImageLoadMemory(data.size(), data.data(), &chain, nullptr, &format, &size, &levels))
        return nullptr;
    TrnImage image(chain);
    return format == IMG_DXT3 && size == expectedSize && levels >= minLevels ? std::move(image) : nullptr;
}

// Cuts a quadrant out of a level of the texture, and rotates it if necessary. `side` is the quadrant's width in blocks.
std::vector<TrnLayerBlock> GetQuadrantBlocks(const TrnLayerBlock* level, const TrnQuadrant& quadrant, u32 side) {
    std::vector<TrnLayerBlock> blocks;
    const u32 x = quadrant.index % 2 * side, y = quadrant.index / 2 * side;
    TrnRange{x, y, x + side, y + side}.ForEach([&](u32 column, u32 row) {
        const TrnLayerBlock& block = level[row * 2 * side + column];
        blocks.push_back(quadrant.isRotated ? TrnDxtRotate(block) : block);
    });
    if (quadrant.isRotated)
        std::ranges::reverse(blocks);
    return blocks;
}

// Builds an image for each set of corners, from the one or two quadrants that cover it.
TrnImage BuildCellImages(const TrnImage& texture) {
    TrnImage cellImages(GrImageAlloc(IMG_DXT3, CELL_IMAGES_SIZE, TrnLayer::CELL_LEVELS, nullptr));
    for (u32 level = 0; level < TrnLayer::CELL_LEVELS; ++level) {
        const u32 side = TrnLayer::CELL_BLOCKS >> level;
        const auto* source = reinterpret_cast<const TrnLayerBlock*>(texture.get()[CELL_SOURCE_LEVEL + level]);
        for (u32 corners = 0; corners < CORNER_SETS; ++corners) {
            u8* target = cellImages.get()[level] + corners * side * side * sizeof(TrnLayerBlock);
            u32 flags = 0;                        // copy the first quadrant, and blend the second one over it
            for (const TrnQuadrant& quadrant : TrnGetQuadrants(corners)) {
                const std::vector<TrnLayerBlock> blocks = GetQuadrantBlocks(source, quadrant, side);
                const u8* bytes = reinterpret_cast<const u8*>(blocks.data());
                GrImageBlt(&target, nullptr, IMG_DXT3, &bytes, nullptr, IMG_DXT3, {4 * side, 4 * side}, 1, flags);
                flags = IMG_BLT_BLEND;
            }
        }
    }
    return cellImages;
}

// Returns the only texel of the smallest level as RGB 565.
u16 GetMeanColor(const TrnImage& texture) {
    u32 texels[16];
    DxtDecodeBlock(texels, reinterpret_cast<const u32*>(texture.get()[TrnLayer::LEVELS - 1]), DXT_LAYOUT_EXPLICIT,
                   DXT_ALPHA_STRAIGHT);
    const Color32 c = Color32::FromArgb(texels[0]);
    return u16((c.r - c.r / 32 + 4) / 8 << 11 | (c.g - c.g / 64 + 2) / 4 << 5 | (c.b - c.b / 32 + 4) / 8);
}

// Returns false if the file hasn't been converted yet.
bool FindTrailer(std::span<const u8> file, Trailer& trailer) {
    if (file.size() < sizeof(Trailer))
        return false;
    trailer = MsReader(file.last(sizeof(Trailer))).Get<Trailer>();
    return trailer.zero == 0 && trailer.tag == Trailer{}.tag;
}

// Reads a converted file: the texture, the container and the trailer. Returns false if the file is corrupt.
bool ReadLayer(std::span<const u8> file, TrnLayer& layer) {
    Trailer trailer;
    if (!FindTrailer(file, trailer) || trailer.containerPosition > file.size() - sizeof(Trailer))
        return false;
    const auto container = file.first(file.size() - sizeof(Trailer)).subspan(trailer.containerPosition);
    if (RiffGetVersion(u32(container.size()), container.data()) != CONTAINER_VERSION)
        return false;
    const HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, u32(container.size()), container.data()));
    const auto getChunk = [&](u32 id) {
        u32 size = 0;
        const u8* bytes = RiffLockChunk(riff.get(), id, &size);
        if (!bytes)
            return std::span<const u8>();
        RiffUnlockChunk(riff.get(), id);          // the chunk is a part of `file`, so it stays valid
        return std::span(bytes, size);
    };
    layer.cellImages = DecodeImage(getChunk(CHUNK_CELL_IMAGES), CELL_IMAGES_SIZE, TrnLayer::CELL_LEVELS);
    layer.texture = DecodeImage(file.first(trailer.containerPosition), TEXTURE_SIZE, TrnLayer::LEVELS);
    const std::span<const u8> color = getChunk(CHUNK_COLOR);
    layer.color = MsReader(color).Get<u16>();
    return layer.cellImages && layer.texture && color.size() == sizeof(u16);
}

std::vector<u8> ReadFile(const char16_t* name) {
    const HandlePtr<HFile> file(FileOpen(name, ExeFileLoad));
    u32 size = 0;
    u8* bytes = file ? static_cast<u8*>(FileLoad(file.get(), &size)) : nullptr;
    if (!bytes)
        return {};
    std::vector<u8> content(bytes, bytes + size);
    FileFreeLoaded(file.get(), bytes);
    return content;
}

} // namespace

std::span<const TrnQuadrant> TrnGetQuadrants(u32 corners) {
    constexpr TrnQuadrant bottom = {0, false}, top = {0, true}, topRight = {1, false}, bottomLeft = {1, true};
    constexpr TrnQuadrant left = {2, false}, right = {2, true}, bottomRight = {3, false}, topLeft = {3, true};
    static constexpr struct { u32 count; TrnQuadrant quadrants[2]; } sets[CORNER_SETS] = {
        {2, {top, bottom}},  {1, {topLeft}},              {1, {topRight}},             {1, {top}},
        {1, {bottomLeft}},   {1, {left}},                 {2, {bottomLeft, topRight}}, {2, {left, topRight}},
        {1, {bottomRight}},  {2, {topLeft, bottomRight}}, {1, {right}},                {2, {top, bottomRight}},
        {1, {bottom}},       {2, {bottom, topLeft}},      {2, {bottom, topRight}},     {2, {right, left}}};
    return {sets[corners].quadrants, sets[corners].count};
}

// Adds a chunk to a container. write(out) writes its content.
template <typename Write>
static void WriteChunk(HRiff riff, u32 id, Write write) {
    write(RiffBeginChunkWrite(riff, id));
    RiffEndChunkWrite(riff, id);
}

// Appends the container with the precomputed images to the texture. Returns false if the texture has another size or
// format.
bool TrnTextureBloat(u32 size, const void* data, TArray<u8>& out) {
    const TrnImage texture = DecodeImage({static_cast<const u8*>(data), size}, TEXTURE_SIZE, 1);
    if (!texture)
        return false;
    GrImageGenerateMips(texture.get(), IMG_DXT3, TEXTURE_SIZE, 1, TrnLayer::LEVELS);
    const HandlePtr<HRiff> riff(RiffCreate(CONTAINER_VERSION));
    bool isSaved = false;
    WriteChunk(riff.get(), CHUNK_CELL_IMAGES, [&](TArray<u8>& chunk) {
        isSaved = GrImageSaveMemory(chunk, "dds", BuildCellImages(texture).get(), nullptr, IMG_DXT3, CELL_IMAGES_SIZE,
                                    TrnLayer::CELL_LEVELS);
    });
    WriteChunk(riff.get(), CHUNK_COLOR, [&](TArray<u8>& chunk) { MsWrite(chunk, GetMeanColor(texture)); });
    if (!isSaved || !GrImageSaveMemory(out, "dds", texture.get(), nullptr, IMG_DXT3, TEXTURE_SIZE, TrnLayer::LEVELS))
        return false;
    const Trailer trailer = {out.Count()};
    RiffWrite(riff.get(), out);
    MsWrite(out, trailer);
    return true;
}

// Converts the content of a texture file, and stores the result in the archive. Leaves `content` unchanged if it isn't
// a suitable image.
static void ConvertFile(const char16_t* name, std::vector<u8>& content) {
    LogPrintf(LOG_PERF, "Bloating terrain texture: '%s'", FileNameForLog(name).c_str());
    TArray<u8> bloated;
    if (!TrnTextureBloat(u32(content.size()), content.data(), bloated))
        return;
    content.assign(bloated.begin(), bloated.end());
    // Only write to files of the content archive. A map can also contain a path, which could refer to any of the
    // player's own images.
    const bool isInArchive = FileNameToId(name);
    if (!isInArchive)
        return;
    if (const HandlePtr<HFile> target{FileOpen(name, ExeFileLoad | ExeFileWrite)})
        FileWrite(target.get(), bloated.Data(), bloated.Count());
}

// Loads a layer. A texture file that hasn't been converted yet is converted first.
TrnLayer TrnLayerLoad(const char16_t* name) {
    std::vector<u8> file = ReadFile(name);
    Trailer trailer;
    const bool needsConversion = !file.empty() && !FindTrailer(file, trailer);
    if (needsConversion)
        ConvertFile(name, file);
    if (TrnLayer layer; ReadLayer(file, layer))
        return layer;
    LogPrintf(LOG_ERROR, "Terrain texture '%s' failed to load.Solid texture substituted.",
              FileNameForLog(name).c_str());
    TrnLayer white = TrnLayerCreateWhite();
    const u32 id = FileNameToId(name);
    white.isMissing = id && !FileArchiveHasStream(nullptr, id, 0);
    return white;
}

TrnLayer TrnLayerCreateWhite() {
    const auto createWhiteImage = [](const ImgSize& size, u32 levels) {
        constexpr TrnLayerBlock opaqueWhite = {~u64(0), {0xFFFF, 0, 0}};
        TrnImage image(GrImageAlloc(IMG_DXT3, size, levels, nullptr));
        for (u32 level = 0; level < levels; ++level)
            std::fill_n(reinterpret_cast<TrnLayerBlock*>(image.get()[level]),
                        ImgCalcLevelBytes(IMG_DXT3, size, level) / sizeof(TrnLayerBlock), opaqueWhite);
        return image;
    };
    return {createWhiteImage(TEXTURE_SIZE, TrnLayer::LEVELS), createWhiteImage(CELL_IMAGES_SIZE, TrnLayer::CELL_LEVELS),
            0xFFFF};
}
