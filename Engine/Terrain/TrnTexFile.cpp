#include "Engine/Terrain/TrnTexFile.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"
#include "Engine/Image/ImgDxt.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnApi.h"

#include <algorithm>

// A texture comes as any image of 256 x 256 in DXT3, and is bloated once:
//
//     DDS image        with all its levels
//     container        chunk 1: the low image, a DDS image that holds piece after piece; chunk 2: u16, the mean colour
//     u32              where the container begins
//     u32 0, "XTTA"

namespace {

constexpr u32 CONTAINER_VERSION = 7, CHUNK_LOW = 1, CHUNK_COLOR = 2;
constexpr u32 CORNER_SETS = 16, LOW_SIDE = 128, LOW_SOURCE_LEVEL = 2;
constexpr ImgSize HIGH_SIZE = {TrnLayer::SIDE, TrnLayer::SIDE}, LOW_SIZE = {LOW_SIDE, LOW_SIDE};

struct Trailer {
    u32 container, zero = 0, tag = 0x41545458;
};

TrnImage Decode(std::span<const u8> data, const ImgSize& wanted, u32 leastLevels) {
    ImgMipChain chain = nullptr;
    ImgFormat format;
    ImgSize size;
    u32 levels;
    if (data.empty() || !GrImageLoadMemory(data.size(), data.data(), &chain, nullptr, &format, &size, &levels))
        return nullptr;
    TrnImage image(chain);
    return format == IMG_DXT3 && size == wanted && levels >= leastLevels ? std::move(image) : nullptr;
}

TrnImage BuildLowImage(const TrnImage& high) {
    TrnImage low(GrImageAlloc(IMG_DXT3, LOW_SIZE, TrnLayer::LOW_LEVELS, nullptr));
    for (u32 level = 0; level < TrnLayer::LOW_LEVELS; ++level) {
        const u32 side = TrnLayer::PIECE_BLOCKS >> level;
        const auto* source = reinterpret_cast<const TrnLayerBlock*>(high.get()[LOW_SOURCE_LEVEL + level]);
        for (u32 corners = 0; corners < CORNER_SETS; ++corners) {
            u8* target = low.get()[level] + corners * side * side * sizeof(TrnLayerBlock);
            u32 flags = 0;
            for (const TrnPiece& piece : TrnPiecesOf(corners)) {
                std::vector<TrnLayerBlock> blocks;
                const u32 x = piece.quadrant % 2 * side, y = piece.quadrant / 2 * side;
                TrnRange{x, y, x + side, y + side}.ForEach([&](u32 column, u32 row) {
                    const TrnLayerBlock& block = source[row * 2 * side + column];
                    blocks.push_back(piece.isTurned ? TrnDxtTurn(block) : block);
                });
                if (piece.isTurned)
                    std::ranges::reverse(blocks);
                const u8* bytes = reinterpret_cast<const u8*>(blocks.data());
                GrImageBlt(&target, nullptr, IMG_DXT3, &bytes, nullptr, IMG_DXT3, {4 * side, 4 * side}, 1, flags);
                flags = IMG_BLT_BLEND;
            }
        }
    }
    return low;
}

u16 MeanColor(const TrnImage& high) {
    u32 texels[16];
    DxtDecodeBlock(texels, reinterpret_cast<const u32*>(high.get()[TrnLayer::LEVELS - 1]), DXT_LAYOUT_EXPLICIT,
                   DXT_ALPHA_STRAIGHT);
    const Color32 c = Color32::FromArgb(texels[0]);
    return u16((c.r - c.r / 32 + 4) / 8 << 11 | (c.g - c.g / 64 + 2) / 4 << 5 | (c.b - c.b / 32 + 4) / 8);
}

bool FindTrailer(std::span<const u8> file, Trailer& trailer) {
    if (file.size() < sizeof(Trailer))
        return false;
    trailer = MsReader(file.last(sizeof(Trailer))).Get<Trailer>();
    return trailer.zero == 0 && trailer.tag == Trailer{}.tag;
}

bool ReadBloated(std::span<const u8> file, TrnLayer& out) {
    Trailer trailer;
    if (!FindTrailer(file, trailer) || trailer.container > file.size() - sizeof(Trailer))
        return false;
    const auto container = file.first(file.size() - sizeof(Trailer)).subspan(trailer.container);
    if (RiffGetVersion(u32(container.size()), container.data()) != CONTAINER_VERSION)
        return false;
    const HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, u32(container.size()), container.data()));
    const auto chunk = [&](u32 id) {
        u32 size = 0;
        const u8* bytes = RiffLockChunk(riff.get(), id, &size);
        if (!bytes)
            return std::span<const u8>();
        RiffUnlockChunk(riff.get(), id);          // it stays where it is in the file
        return std::span(bytes, size);
    };
    out.low = Decode(chunk(CHUNK_LOW), LOW_SIZE, TrnLayer::LOW_LEVELS);
    out.high = Decode(file.first(trailer.container), HIGH_SIZE, TrnLayer::LEVELS);
    out.color = MsReader(chunk(CHUNK_COLOR)).Get<u16>();
    return out.low && out.high && chunk(CHUNK_COLOR).size() == sizeof(u16);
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

std::span<const TrnPiece> TrnPiecesOf(u32 corners) {
    constexpr TrnPiece BOTTOM = {0, false}, TOP = {0, true}, topRight = {1, false}, bottomLeft = {1, true};
    constexpr TrnPiece LEFT = {2, false}, RIGHT = {2, true}, bottomRight = {3, false}, topLeft = {3, true};
    static constexpr struct { u32 count; TrnPiece pieces[2]; } sets[CORNER_SETS] = {
        {2, {TOP, BOTTOM}},  {1, {topLeft}},               {1, {topRight}},              {1, {TOP}},
        {1, {bottomLeft}},  {1, {LEFT}},                   {2, {bottomLeft, topRight}}, {2, {LEFT, topRight}},
        {1, {bottomRight}}, {2, {topLeft, bottomRight}}, {1, {RIGHT}},                  {2, {TOP, bottomRight}},
        {1, {BOTTOM}},       {2, {BOTTOM, topLeft}},       {2, {BOTTOM, topRight}},      {2, {RIGHT, LEFT}}};
    return {sets[corners].pieces, sets[corners].count};
}

bool TrnTextureBloat(u32 size, const void* data, TArray<u8>& out) {
    const TrnImage high = Decode({static_cast<const u8*>(data), size}, HIGH_SIZE, 1);
    if (!high)
        return false;
    GrImageGenerateMips(high.get(), IMG_DXT3, HIGH_SIZE, 1, TrnLayer::LEVELS);
    const HandlePtr<HRiff> riff(RiffCreate(CONTAINER_VERSION));
    const bool isSaved = GrImageSaveMemory(RiffBeginChunkWrite(riff.get(), CHUNK_LOW), "dds", BuildLowImage(high).get(),
                                           nullptr, IMG_DXT3, LOW_SIZE, TrnLayer::LOW_LEVELS);
    RiffEndChunkWrite(riff.get(), CHUNK_LOW);
    MsWrite(RiffBeginChunkWrite(riff.get(), CHUNK_COLOR), MeanColor(high));
    RiffEndChunkWrite(riff.get(), CHUNK_COLOR);
    if (!isSaved || !GrImageSaveMemory(out, "dds", high.get(), nullptr, IMG_DXT3, HIGH_SIZE, TrnLayer::LEVELS))
        return false;
    const Trailer trailer = {out.Count()};
    RiffWrite(riff.get(), out);
    MsWrite(out, trailer);
    return true;
}

TrnLayer TrnLayerLoad(const char16_t* name) {
    std::vector<u8> file = ReadFile(name);
    if (Trailer trailer; !file.empty() && !FindTrailer(file, trailer)) {
        LogPrintf(LOG_PERF, "Bloating terrain texture: '%s'", FileNameForLog(name).c_str());
        if (TArray<u8> bloated; TrnTextureBloat(u32(file.size()), file.data(), bloated)) {
            file.assign(bloated.begin(), bloated.end());
            // A path comes from the map, and could name any picture of the player's.
            if (const HandlePtr<HFile> same{FileNameToId(name) ? FileOpen(name, ExeFileLoad | ExeFileWrite) : nullptr})
                FileWrite(same.get(), bloated.Data(), bloated.Count());
        }
    }
    if (TrnLayer layer; ReadBloated(file, layer))
        return layer;
    LogPrintf(LOG_ERROR, "Terrain texture '%s' failed to load.Solid texture substituted.",
              FileNameForLog(name).c_str());
    TrnLayer white = TrnLayerCreateWhite();
    const u32 id = FileNameToId(name);
    white.isMissing = id && !FileArchiveHasStream(nullptr, id, 0);
    return white;
}

TrnLayer TrnLayerCreateWhite() {
    const auto white = [](const ImgSize& size, u32 levels) {
        TrnImage image(GrImageAlloc(IMG_DXT3, size, levels, nullptr));
        for (u32 level = 0; level < levels; ++level)
            std::fill_n(reinterpret_cast<TrnLayerBlock*>(image.get()[level]),
                        ImgCalcLevelBytes(IMG_DXT3, size, level) / sizeof(TrnLayerBlock),
                        TrnLayerBlock{~u64(0), {0xFFFF, 0, 0}});
        return image;
    };
    return {white(HIGH_SIZE, TrnLayer::LEVELS), white(LOW_SIZE, TrnLayer::LOW_LEVELS), 0xFFFF};
}
