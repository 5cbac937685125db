#pragma once
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgFile.h"

#include <vector>

// Passes the bytes to an image decoder, then converts the result, so that every decoded value is used.
template <typename Probe, typename Decode> int ImgFuzz(const u8* data, size_t bytes, Probe probe, Decode decode) {
    ImgFileInfo info;
    if (!probe(ImgBytes(data, bytes), info))
        return 0;
    // Larger images only take longer.
    if (size_t(info.size.width) * info.size.height > 256 * 256)
        return 0;
    // Each level has its own block, so that access beyond it is detected.
    std::vector<std::vector<u8>> blocks;
    u8* levels[IMG_MAX_LEVELS] = {};
    for (u32 level = 0; level < info.levels; ++level) {
        blocks.emplace_back(ImgCalcLevelBytes(info.format, info.size, level));
        levels[level] = blocks[level].data();
    }
    std::vector<u32> palette(256);
    const bool hasPalette = info.format == IMG_P_8;
    decode(ImgBytes(data, bytes), info, levels, hasPalette ? palette.data() : nullptr);

    std::vector<u8> argb(size_t(4) * info.size.width * info.size.height);
    u8* target = argb.data();
    ImgBltConvert(&target, nullptr, IMG_ARGB_8888, nullptr, levels, palette.data(), info.format, nullptr, info.size, 1,
                  0, nullptr);
    return 0;
}
