#include "Engine/Image/ImgMem.h"

#include "Base/rtl/Mem.h"
#include "Engine/Image/ImgPal.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t PALETTE_BYTES = IMG_PALETTE_SIZE * sizeof(u32);

// Blocks are a little larger than asked for; more than this is not a chain's block.
constexpr size_t MAX_SLACK = 4096;

struct Pixels {
    u32     bitsPerPixel;
    ImgSize block;
};

Pixels PixelsOf(ImgFormat format) {
    return {ImgFmtGetBitsPerPixel(format), ImgFmtGetBlockSize(format)};
}

size_t Align4(size_t bytes) {
    return (bytes + 3) & ~size_t(3);
}

u32 LevelCount(const ImgSize& size, u32 maxLevels) {
    const u32 levels = ImgCalcMipLevels(size);
    return maxLevels ? std::min(levels, maxLevels) : levels;
}

u32 SlotCount(u32 levels) {
    return std::max(levels + 5, 12u);
}

size_t LevelsBytes(const Pixels& pixels, const ImgSize& size, u32 levels) {
    size_t total = 0;
    for (u32 level = 0; level < levels; ++level)
        total += Align4(ImgCalcLevelBytesBpp(pixels.bitsPerPixel, pixels.block, size, level));
    return total;
}

// The header is everything before the smallest level: the table and the palette.
void LayOut(ImgMipChain chain, const Pixels& pixels, const ImgSize& size, u32 levels, u32 slots, size_t headerBytes) {
    u8* next = reinterpret_cast<u8*>(chain) + headerBytes;
    for (u32 level = levels; level-- > 0;) {
        chain[level] = next;
        next += Align4(ImgCalcLevelBytesBpp(pixels.bitsPerPixel, pixels.block, size, level));
    }
    std::fill(chain + levels, chain + slots, nullptr);
}

ImgMipChain Alloc(const Pixels& pixels, const ImgSize& size, u32 maxLevels, u32** palette) {
    const u32 levels = LevelCount(size, maxLevels);
    const u32 slots = SlotCount(levels);
    const size_t tableBytes = slots * sizeof(u8*);
    const size_t headerBytes = tableBytes + (palette ? PALETTE_BYTES : 0);
    const size_t bytes = headerBytes + LevelsBytes(pixels, size, levels);
    const ImgMipChain chain = static_cast<ImgMipChain>(MemAlloc(bytes));
    LayOut(chain, pixels, size, levels, slots, headerBytes);
    if (palette)
        *palette = reinterpret_cast<u32*>(reinterpret_cast<u8*>(chain) + tableBytes);
    return chain;
}

ImgCubeChain AllocCube(const Pixels& pixels, const ImgSize& size, u32 maxLevels) {
    const u32 levels = LevelCount(size, maxLevels);
    const u32 slots = SlotCount(levels);
    const size_t tableBytes = slots * sizeof(u8*);
    const size_t faceBytes = tableBytes + LevelsBytes(pixels, size, levels);
    // Each face starts with a table of pointers.
    const size_t stride = (faceBytes + sizeof(u8*) - 1) & ~(sizeof(u8*) - 1);
    const size_t headerBytes = IMG_CUBE_FACES * sizeof(ImgMipChain);
    const ImgCubeChain cube =
        static_cast<ImgCubeChain>(MemAlloc(headerBytes + IMG_CUBE_FACES * stride));
    for (u32 face = 0; face < IMG_CUBE_FACES; ++face) {
        cube[face] = reinterpret_cast<ImgMipChain>(reinterpret_cast<u8*>(cube) + headerBytes + face * stride);
        LayOut(cube[face], pixels, size, levels, slots, tableBytes);
    }
    return cube;
}

ImgMipChain ResizeChain(ImgMipChain chain, const Pixels& pixels, const ImgSize& size, u32 maxLevels) {
    ASSERT(chain && chain[0]);
    const u32 levels = std::min(ImgCalcMipLevels(size), maxLevels);
    ASSERT(levels != 0);
    u32 oldLevels = 0;
    while (chain[oldLevels])
        ++oldLevels;
    if (levels == oldLevels)
        return chain;

    // The smallest level stands right behind the table and tells how long it is.
    const size_t tableBytes = static_cast<size_t>(chain[oldLevels - 1] - reinterpret_cast<u8*>(chain));
    const u32 slots = static_cast<u32>(tableBytes / sizeof(u8*));
    if (slots > levels) {
        const size_t bytes = tableBytes + LevelsBytes(pixels, size, levels);
        if (MemRealloc(chain, bytes, MEM_FLAG_IN_PLACE)) {
            LayOut(chain, pixels, size, levels, slots, tableBytes);
            return chain;
        }
    }

    const ImgMipChain moved = Alloc(pixels, size, levels, nullptr);
    const u32 added = levels > oldLevels ? levels - oldLevels : 0;
    const u32 removed = levels < oldLevels ? oldLevels - levels : 0;
    for (u32 level = added; level < levels; ++level) {
        const size_t bytes = ImgCalcLevelBytesBpp(pixels.bitsPerPixel, pixels.block, size, level);
        std::memcpy(moved[level], chain[level - added + removed], bytes);
    }
    MemFree(chain);
    return moved;
}

// Is there a chain at this address, with nothing in its table but what LayOut writes?
bool IsLaidOut(ImgMipChain chain, const Pixels& pixels, const ImgSize& size, u32 levels, u32 slots,
               size_t headerBytes) {
    const u8* next = reinterpret_cast<const u8*>(chain) + headerBytes;
    for (u32 level = levels; level-- > 0;) {
        if (chain[level] != next)
            return false;
        next += Align4(ImgCalcLevelBytesBpp(pixels.bitsPerPixel, pixels.block, size, level));
    }
    return std::all_of(chain + levels, chain + slots, [](const u8* slot) { return !slot; });
}

bool Validate(ImgMipChain chain, const Pixels& pixels, const ImgSize& size, u32 maxLevels, bool hasPalette) {
    const u32 levels = LevelCount(size, maxLevels);
    const size_t usable = chain ? MemSize(chain) : 0;
    if (usable <= (levels + 1) * sizeof(u8*))
        return false;
    const size_t headerBytes = reinterpret_cast<size_t>(chain[levels - 1]) - reinterpret_cast<size_t>(chain);
    const size_t total = headerBytes + LevelsBytes(pixels, size, levels);
    if (headerBytes > usable || total > usable || total + MAX_SLACK < usable)
        return false;
    const size_t tableBytes = headerBytes - std::min(headerBytes, hasPalette ? PALETTE_BYTES : 0);
    const u32 slots = static_cast<u32>(tableBytes / sizeof(u8*));
    ASSERT(slots > levels);
    return tableBytes % sizeof(u8*) == 0 && IsLaidOut(chain, pixels, size, levels, slots, headerBytes);
}

bool ValidateCube(ImgCubeChain cube, const Pixels& pixels, const ImgSize& size, u32 maxLevels) {
    const u32 levels = LevelCount(size, maxLevels);
    const size_t pointerBytes = IMG_CUBE_FACES * sizeof(ImgMipChain);
    const size_t usable = cube ? MemSize(cube) : 0;
    if (usable <= pointerBytes + (levels + 1) * sizeof(u8*))
        return false;
    u8* const first = reinterpret_cast<u8*>(cube) + pointerBytes;
    if (reinterpret_cast<u8*>(cube[0]) != first)
        return false;
    const size_t tableBytes = reinterpret_cast<size_t>(cube[0][levels - 1]) - reinterpret_cast<size_t>(first);
    const size_t faceBytes = tableBytes + LevelsBytes(pixels, size, levels);
    const size_t stride = (faceBytes + sizeof(u8*) - 1) & ~(sizeof(u8*) - 1);
    const size_t total = pointerBytes + IMG_CUBE_FACES * stride;
    if (tableBytes > usable || total > usable || total + MAX_SLACK < usable)
        return false;
    const u32 slots = static_cast<u32>(tableBytes / sizeof(u8*));
    ASSERT(slots > levels);
    for (u32 face = 0; face < IMG_CUBE_FACES; ++face) {
        if (reinterpret_cast<u8*>(cube[face]) != first + face * stride ||
            !IsLaidOut(cube[face], pixels, size, levels, slots, tableBytes))
            return false;
    }
    return tableBytes % sizeof(u8*) == 0;
}

bool IsPalettised(ImgFormat format) {
    return ImgFmtGetFlags(format) & IMG_FMT_PALETTE;
}

}  // namespace

ImgMipChain ImgMemAlloc(ImgFormat format, const ImgSize& size, u32 maxLevels, u32** palette) {
    if (palette && !IsPalettised(format)) {
        *palette = nullptr;
        palette = nullptr;
    }
    return Alloc(PixelsOf(format), size, maxLevels, palette);
}

ImgMipChain ImgMemAllocBpp(u32 bitsPerPixel, const ImgSize& block, const ImgSize& size, u32 maxLevels, u32** palette) {
    return Alloc({bitsPerPixel, block}, size, maxLevels, palette);
}

ImgCubeChain ImgMemAllocCube(ImgFormat format, const ImgSize& size, u32 maxLevels) {
    ASSERT(!IsPalettised(format));
    return AllocCube(PixelsOf(format), size, maxLevels);
}

ImgCubeChain ImgMemAllocCubeBpp(u32 bitsPerPixel, const ImgSize& block, const ImgSize& size, u32 maxLevels) {
    return AllocCube({bitsPerPixel, block}, size, maxLevels);
}

ImgMipChain ImgMemResizeChain(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 levels) {
    ASSERT(!IsPalettised(format));
    return ResizeChain(chain, PixelsOf(format), size, levels);
}

ImgMipChain ImgMemResizeChainBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& block, const ImgSize& size,
                                 u32 levels) {
    return ResizeChain(chain, {bitsPerPixel, block}, size, levels);
}

bool ImgMemValidate(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 maxLevels, bool hasPalette) {
    return Validate(chain, PixelsOf(format), size, maxLevels, hasPalette && IsPalettised(format));
}

bool ImgMemValidateBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& block, const ImgSize& size, u32 maxLevels,
                       bool hasPalette) {
    return Validate(chain, {bitsPerPixel, block}, size, maxLevels, hasPalette);
}

bool ImgMemValidateCube(ImgCubeChain cube, ImgFormat format, const ImgSize& size, u32 maxLevels) {
    ASSERT(!IsPalettised(format));
    return ValidateCube(cube, PixelsOf(format), size, maxLevels);
}

bool ImgMemValidateCubeBpp(ImgCubeChain cube, u32 bitsPerPixel, const ImgSize& block, const ImgSize& size,
                           u32 maxLevels) {
    return ValidateCube(cube, {bitsPerPixel, block}, size, maxLevels);
}
