/*
 * Connects the renderer to the image codecs and pixel converters. Loading tries the probes of a
 * reader table in order, allocates a chain from what the accepting probe reports, and lets the
 * matching decoder fill it; saving picks a writer by its type name. The file functions are thin
 * layers over the memory functions, and cube textures have a path of their own that accepts only
 * DDS. The code keeps no changeable state between calls, so everything a call needs comes in
 * through its arguments.
 */
#include "Engine/Graphics/GrImage.h"

#include "Base/Platform/OsPath.h"
#include "Base/rtl/Array.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Image/ImgAtex.h"
#include "Engine/Image/ImgAtexBloat.h"
#include "Engine/Image/ImgBmp.h"
#include "Engine/Image/ImgDds.h"
#include "Engine/Image/ImgJpeg.h"
#include "Engine/Image/ImgMip.h"
#include "Engine/Image/ImgPal.h"
#include "Engine/Image/ImgPcx.h"
#include "Engine/Image/ImgPsd.h"
#include "Engine/Image/ImgScale.h"
#include "Engine/Image/ImgTga.h"

#include <string_view>

namespace {

// A pair of functions for one file format. Probe fills in `info` when it accepts the data, and
// Decode relies on that same `info`, so it must not be called without a successful probe.
struct Reader {
    bool (*Probe)(ImgBytes data, ImgFileInfo& info);
    void (*Decode)(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
};

// Leaves out the kind of DDS file, so that the function fits into the reader table.
// GrImageLoadCubeMemory needs the kind and calls ImgDdsProbe directly.
bool ProbeDds(ImgBytes data, ImgFileInfo& info) {
    ImgDdsKind kind;
    return ImgDdsProbe(data, info, kind);
}

// TGA has no signature, so it must be the last one.
constexpr Reader READERS[] = {
    {ImgAtexProbe, ImgAtexDecode}, {ProbeDds, ImgDdsDecode},    {ImgBmpProbe, ImgBmpDecode},
    {ImgDcxProbe, ImgDcxDecode},   {ImgPcxProbe, ImgPcxDecode}, {ImgPsdProbe, ImgPsdDecode},
    {ImgTgaProbe, ImgTgaDecode},
};

struct Writer {
    const char* type;
    bool (*Write)(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& out);
};

constexpr Writer WRITERS[] = {
    {"atex", ImgAtexWrite}, {"attx", ImgAttxWrite}, {"bmp", ImgBmpWrite}, {"dcx", ImgDcxWrite},
    {"dds", ImgDdsWrite},   {"jpg", ImgJpegWrite},  {"pcx", ImgPcxWrite}, {"psd", ImgPsdWrite},
    {"raw", ImgRawWrite},   {"rle", ImgRleWrite},   {"tga", ImgTgaWrite},
};

// The first reader that accepts the data wins, so the order of the table matters. `info` is
// meaningful only if the result isn't null.
const Reader* FindReader(ImgBytes data, ImgFileInfo& info) {
    for (const Reader& reader : READERS) {
        if (reader.Probe(data, info))
            return &reader;
    }
    return nullptr;
}

// Replaces the palette indices of an image with their colours.
void ExpandPalette(ImgMipChain& chain, const u32* palette, ImgFileInfo& info) {
    // The alpha channel is kept only if the palette makes use of it.
    const ImgFormat format = ImgPalHasAlpha(palette) ? IMG_ARGB_8888 : IMG_RGB_888;
    // Space for all levels is allocated, as for the chain that this one replaces, although only
    // the loaded levels are converted.
    const ImgMipChain expanded = ImgMemAlloc(format, info.size, 0, nullptr);
    ImgBltConvert(expanded, nullptr, format, nullptr, chain, palette, info.format, nullptr, info.size, info.levels, 0,
                  nullptr);
    // The old chain is the source of the conversion, so it can't be freed earlier. The format in
    // `info` must change together with the chain, because the caller passes it on.
    MemFree(chain);
    chain = expanded;
    info.format = format;
}

}  // namespace

ImgMipChain GrImageAlloc(ImgFormat format, const ImgSize& size, u32 levelCount, u32** palette) {
    return ImgMemAlloc(format, size, levelCount, palette);
}

// This also frees the chains from GrImageLoadMemory and GrImageLoadFile, which come from the same
// allocator as those from GrImageAlloc.
void GrImageFree(ImgMipChain chain) {
    MemFree(chain);
}

u32 GrImageMaxLevels(const ImgSize& size) {
    return ImgCalcMipLevels(size);
}

void GrImageBlt(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const u8* const* srcLevels,
                const u32* srcPalette, ImgFormat srcFormat, const ImgSize& size, u32 levelCount, u32 flags) {
    ImgBltConvert(dstLevels, dstPalette, dstFormat, nullptr, srcLevels, srcPalette, srcFormat, nullptr, size,
                  levelCount ? levelCount : ImgCalcMipLevels(size), flags, nullptr);
}

void GrImageBltRect(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstPoint,
                    const ImgSize& dstSize, const u8* const* srcLevels, const u32* srcPalette, ImgFormat srcFormat,
                    const ImgRect& srcRect, const ImgSize& srcSize, u32 levelCount, u32 flags) {
    // If the target has 7 levels and the source has 9, then 7 are copied.
    if (levelCount == 0)
        levelCount = std::min(ImgCalcMipLevels(dstSize), ImgCalcMipLevels(srcSize));
    ImgBltRect(dstLevels, dstPalette, dstFormat, dstPoint, dstSize, nullptr, srcLevels, srcPalette, srcFormat, srcRect,
               srcSize, nullptr, levelCount, flags, nullptr);
}

// Resampling works on 32-bit ARGB pixels, so the source is first converted to a temporary image,
// scaled into a second one, and then converted to the target format. Either format may therefore
// have a palette.
void GrImageScale(u8* dst, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstSize, const u8* src,
                  const u32* srcPalette, ImgFormat srcFormat, const ImgSize& srcSize, f32 sharpness) {
    TArray<u32> source;
    TArray<u32> target;
    // One u32 holds one pixel. The cast comes before the multiplication, so that with a 64-bit
    // size_t the product of large sizes isn't cut to 32 bits.
    source.SetCount(size_t(srcSize.width) * srcSize.height);
    target.SetCount(size_t(dstSize.width) * dstSize.height);
    u8* const sourcePixels = reinterpret_cast<u8*>(source.Data());
    u8* const targetPixels = reinterpret_cast<u8*>(target.Data());
    // The level count must be 1 here, not 0: the address of a single pointer serves as the level
    // array, and 0 would mean all levels of the size.
    GrImageBlt(&sourcePixels, nullptr, IMG_ARGB_8888, &src, srcPalette, srcFormat, srcSize, 1, 0);
    ImgScaleResample(target.Data(), dstSize, source.Data(), srcSize, sharpness);
    GrImageBlt(&dst, dstPalette, dstFormat, &targetPixels, nullptr, IMG_ARGB_8888, dstSize, 1, 0);
}

// For an image with 9 levels, `first` = 1 and `end` = 0 generate levels 1 to 8. Level `first` - 1
// must already have its pixels.
void GrImageGenerateMips(u8* const* levels, ImgFormat format, const ImgSize& size, u32 first, u32 end) {
    ImgMipGenerate(levels, format, size, nullptr, first, end ? end : ImgCalcMipLevels(size));
}

// `palette` may be null, but the other output pointers are written in every case and must be
// valid.
bool GrImageLoadMemory(size_t bytes, const void* data, ImgMipChain* chain, u32** palette, ImgFormat* format,
                       ImgSize* size, u32* levelCount) {
    const ImgBytes file(static_cast<const u8*>(data), bytes);
    ImgFileInfo info;
    const Reader* reader = FindReader(file, info);
    if (!reader) {
        // GrImageLoadFile passes 0 bytes if it couldn't open or load the file, and that isn't
        // logged here as an unknown format.
        if (bytes)                                // the file may only be missing
            LogPrintf(LOG_ERROR, "Image with %u bytes has an unknown format", bytes);
        *chain = nullptr;
        if (palette)
            *palette = nullptr;
        *format = IMG_NONE;
        *size = {};
        *levelCount = 0;
        return false;
    }
    // The palette is requested even if the caller doesn't want it, because the decoder receives it
    // and ExpandPalette needs the colours afterwards.
    u32* colors;
    *chain = ImgMemAlloc(info.format, info.size, 0, &colors);
    reader->Decode(file, info, *chain, colors);
    // A caller that takes the palette gets the indices unchanged. Otherwise the colours are put
    // into the pixels, which replaces the chain and `info.format`, so the outputs below are set
    // only after this.
    if (palette)
        *palette = colors;
    else if (colors)
        ExpandPalette(*chain, colors, info);
    *format = info.format;
    *size = info.size;
    *levelCount = info.levels;
    return true;
}

bool GrImageLoadFile(const char16_t* name, ImgMipChain* chain, u32** palette, ImgFormat* format, ImgSize* size,
                     u32* levelCount) {
    const HFile file = FileOpen(name, ExeFileLoad);
    u32 bytes = 0;
    void* const data = file ? FileLoad(file, &bytes) : nullptr;
    // Without data, this sets the outputs and returns false.
    const bool isLoaded = GrImageLoadMemory(data ? bytes : 0, data, chain, palette, format, size, levelCount);
    // The pixels are in a chain of their own by now, so the file data can go. It is freed before
    // the handle is closed, because freeing it needs the file.
    if (data)
        FileFreeLoaded(file, data);
    if (file)
        HandleClose(file);
    return isLoaded;
}

bool GrImageLoadCubeMemory(size_t bytes, const void* data, ImgCubeChain* cube, ImgFormat* format, ImgSize* size,
                           u32* levelCount) {
    const ImgBytes file(static_cast<const u8*>(data), bytes);
    ImgFileInfo info;
    ImgDdsKind kind;
    // `kind` is looked at only after a successful probe. An ordinary DDS texture is refused as
    // well, and unlike in GrImageLoadMemory, empty data is logged too.
    if (!ImgDdsProbe(file, info, kind) || kind != IMG_DDS_CUBE) {
        LogPrintf(LOG_ERROR, "Image with %u bytes is not a cube texture", bytes);
        *cube = nullptr;
        *format = IMG_NONE;
        *size = {};
        *levelCount = 0;
        return false;
    }
    *cube = ImgMemAllocCube(info.format, info.size, 0);
    ImgDdsDecodeCube(file, info, *cube);
    *format = info.format;
    *size = info.size;
    *levelCount = info.levels;
    return true;
}

bool GrImageSaveMemory(TArray<u8>& fileData, const char* type, const u8* const* levels, const u32* palette,
                       ImgFormat format, const ImgSize& size, u32 levelCount) {
    constexpr u32 growth = 65536;
    // The assignment drops the earlier contents of the array, even if the type turns out to be
    // unknown.
    fileData = TArray<u8>(growth);
    for (const Writer& writer : WRITERS) {
        if (StrCompareNI(writer.type, type) == 0)
            return writer.Write(levels, palette, format, size, levelCount, fileData);
    }
    return false;
}

bool GrImageSaveFile(const char16_t* name, const u8* const* levels, const u32* palette, ImgFormat format,
                     const ImgSize& size, u32 levelCount) {
    const std::u16string_view path(name);
    // Searching for separators as well keeps a dot in a directory name from being taken for the
    // start of the extension. In "maps.old/stone" the last match is the slash, so the name is
    // refused.
    const size_t dot = path.find_last_of(u"./\\");
    if (dot == path.npos || path[dot] != u'.')
        return false;
    // The image is encoded completely in memory first, so an unknown type or a failing writer
    // leaves the disk untouched.
    TArray<u8> data;
    if (!GrImageSaveMemory(data, StrToUtf8(name + dot + 1).c_str(), levels, palette, format, size, levelCount))
        return false;
    return OsWriteFile(name, data.Data(), data.Count(), false);
}

bool GrImageBloat(size_t bytes, const void* data, TArray<u8>& result, AtexBloatState** state) {
    // The size is tested first, because the magic number takes up 4 bytes. If the data is refused,
    // `result` and `state` stay as they were.
    if (bytes < 4 || ImgReadLittle32({static_cast<const u8*>(data), bytes}, 0) != IMG_ATEX_MAGIC)
        return false;
    return ImgAtexBloat(bytes, data, result, state);
}
