#include "Engine/Image/ImgMem.h"

#include "Base/rtl/Mem.h"
#include "Engine/Image/ImgPal.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t PALETTE_BYTES = IMG_PALETTE_SIZE * sizeof(u32);

// The heap allocates slightly more than requested. If a block has more additional bytes than this, it isn't a chain.
constexpr size_t MAX_SLACK = 4096;

struct PixelLayout {
    u32     bitsPerPixel;
    ImgSize blockSize;
};

PixelLayout GetPixelLayout(ImgFormat format) {
    return {ImgFmtGetBitsPerPixel(format), ImgFmtGetBlockSize(format)};
}

size_t Align4(size_t bytes) {
    return (bytes + 3) & ~size_t(3);
}

u32 GetLevelCount(const ImgSize& size, u32 maxLevels) {
    const u32 levelCount = ImgCalcMipLevels(size);
    return maxLevels ? std::min(levelCount, maxLevels) : levelCount;
}

// Returns the number of pointers in the table. It has more than the levels need, so that levels can be added later.
u32 GetSlotCount(u32 levelCount) {
    return std::max(levelCount + 5, 12u);
}

size_t GetLevelsSize(const PixelLayout& layout, const ImgSize& size, u32 levelCount) {
    size_t total = 0;
    for (u32 level = 0; level < levelCount; ++level)
        total += Align4(ImgCalcLevelBytesBpp(layout.bitsPerPixel, layout.blockSize, size, level));
    return total;
}

// Writes the table of level pointers. The header is everything before the smallest level: the table and the palette.
void InitTable(ImgMipChain chain, const PixelLayout& layout, const ImgSize& size, u32 levelCount, u32 slotCount,
               size_t headerBytes) {
    u8* next = reinterpret_cast<u8*>(chain) + headerBytes;
    for (u32 level = levelCount; level-- > 0;) {
        chain[level] = next;
        next += Align4(ImgCalcLevelBytesBpp(layout.bitsPerPixel, layout.blockSize, size, level));
    }
    std::fill(chain + levelCount, chain + slotCount, nullptr);
}

// Allocates the table, the palette if there is one, and the levels as one block (ImgMem.h).
ImgMipChain Alloc(const PixelLayout& layout, const ImgSize& size, u32 maxLevels, u32** palette) {
    const u32 levelCount = GetLevelCount(size, maxLevels);
    const u32 slotCount = GetSlotCount(levelCount);
    const size_t tableBytes = slotCount * sizeof(u8*);
    const size_t headerBytes = tableBytes + (palette ? PALETTE_BYTES : 0);
    const size_t bytes = headerBytes + GetLevelsSize(layout, size, levelCount);
    const ImgMipChain chain = static_cast<ImgMipChain>(MemAlloc(bytes));
    InitTable(chain, layout, size, levelCount, slotCount, headerBytes);
    if (palette)
        *palette = reinterpret_cast<u32*>(reinterpret_cast<u8*>(chain) + tableBytes);
    return chain;
}

// A cube is one block of memory: six pointers to the faces, and the faces. Each face has a table and levels like an
// image without a palette.
constexpr size_t CUBE_HEADER_BYTES = IMG_CUBE_FACES * sizeof(ImgMipChain);

// Returns the distance in bytes between two faces of a cube. Each face starts with a table of pointers, so it has to be
// aligned.
size_t GetFaceStride(const PixelLayout& layout, const ImgSize& size, u32 levelCount, size_t tableBytes) {
    const size_t faceBytes = tableBytes + GetLevelsSize(layout, size, levelCount);
    return (faceBytes + sizeof(u8*) - 1) & ~(sizeof(u8*) - 1);
}

ImgCubeChain AllocCube(const PixelLayout& layout, const ImgSize& size, u32 maxLevels) {
    const u32 levelCount = GetLevelCount(size, maxLevels);
    const u32 slotCount = GetSlotCount(levelCount);
    const size_t tableBytes = slotCount * sizeof(u8*);
    const size_t stride = GetFaceStride(layout, size, levelCount, tableBytes);
    const size_t bytes = CUBE_HEADER_BYTES + IMG_CUBE_FACES * stride;
    const ImgCubeChain cube = static_cast<ImgCubeChain>(MemAlloc(bytes));
    u8* const firstFace = reinterpret_cast<u8*>(cube) + CUBE_HEADER_BYTES;
    for (u32 face = 0; face < IMG_CUBE_FACES; ++face) {
        cube[face] = reinterpret_cast<ImgMipChain>(firstFace + face * stride);
        InitTable(cube[face], layout, size, levelCount, slotCount, tableBytes);
    }
    return cube;
}

// Copies the levels that both chains have, which are their smallest ones. `size` is the size of the new chain.
void CopyCommonLevels(ImgMipChain newChain, u32 newLevelCount, ImgMipChain oldChain, u32 oldLevelCount,
                      const PixelLayout& layout, const ImgSize& size) {
    const u32 firstCommonLevel = newLevelCount > oldLevelCount ? newLevelCount - oldLevelCount : 0;
    for (u32 level = firstCommonLevel; level < newLevelCount; ++level) {
        const u32 oldLevel = level + oldLevelCount - newLevelCount;
        const size_t bytes = ImgCalcLevelBytesBpp(layout.bitsPerPixel, layout.blockSize, size, level);
        std::memcpy(newChain[level], oldChain[oldLevel], bytes);
    }
}

// Adds or removes the largest levels. That is often possible in place, because they are at the end of the block, after
// the smaller ones. Images with a palette can't be resized, because the palette is between the table and the smallest
// level.
ImgMipChain ResizeChain(ImgMipChain chain, const PixelLayout& layout, const ImgSize& size, u32 maxLevels) {
    ASSERT(chain && chain[0]);
    const u32 levelCount = std::min(ImgCalcMipLevels(size), maxLevels);     // unlike in GetLevelCount, 0 isn't valid
    ASSERT(levelCount != 0);
    u32 oldLevelCount = 0;
    while (chain[oldLevelCount])
        ++oldLevelCount;
    if (levelCount == oldLevelCount)
        return chain;

    // The smallest level directly follows the table, so its address shows how large the table is.
    const size_t tableBytes = static_cast<size_t>(chain[oldLevelCount - 1] - reinterpret_cast<u8*>(chain));
    const u32 slotCount = static_cast<u32>(tableBytes / sizeof(u8*));
    const bool hasEnoughSlots = slotCount > levelCount;  // the table ends with a null pointer
    if (hasEnoughSlots) {
        const size_t bytes = tableBytes + GetLevelsSize(layout, size, levelCount);
        if (MemRealloc(chain, bytes, MEM_FLAG_IN_PLACE)) {
            InitTable(chain, layout, size, levelCount, slotCount, tableBytes);
            return chain;
        }
    }

    const ImgMipChain newChain = Alloc(layout, size, levelCount, nullptr);
    CopyCommonLevels(newChain, levelCount, chain, oldLevelCount, layout, size);
    MemFree(chain);
    return newChain;
}

// Returns true if the chain's table is exactly as InitTable writes it.
bool HasValidTable(ImgMipChain chain, const PixelLayout& layout, const ImgSize& size, u32 levelCount, u32 slotCount,
                   size_t headerBytes) {
    const u8* next = reinterpret_cast<const u8*>(chain) + headerBytes;
    for (u32 level = levelCount; level-- > 0;) {
        if (chain[level] != next)
            return false;
        next += Align4(ImgCalcLevelBytesBpp(layout.bitsPerPixel, layout.blockSize, size, level));
    }
    return std::all_of(chain + levelCount, chain + slotCount, [](const u8* slot) { return !slot; });
}

// Returns true if an allocation of `usableBytes` can contain a chain of `totalBytes`, and isn't much larger.
bool HasValidSize(size_t usableBytes, size_t headerBytes, size_t totalBytes) {
    // A wrong header can be so large that the total has wrapped around.
    if (headerBytes > usableBytes)
        return false;
    return totalBytes <= usableBytes && totalBytes + MAX_SLACK >= usableBytes;
}

// Returns the size of everything before the smallest level: the table, and the palette if there is one. If the table is
// corrupt, the result can be any number.
size_t GetHeaderBytes(ImgMipChain chain, u32 levelCount) {
    return reinterpret_cast<size_t>(chain[levelCount - 1]) - reinterpret_cast<size_t>(chain);
}

// Returns true if the chain has the layout that Alloc creates for these parameters: the table, the palette if there is
// one, and the levels from the smallest to the largest. The table may have been created for more levels. Its size
// follows from the address of the smallest level.
bool Validate(ImgMipChain chain, const PixelLayout& layout, const ImgSize& size, u32 maxLevels, bool hasPalette) {
    const u32 levelCount = GetLevelCount(size, maxLevels);
    const size_t usableBytes = chain ? MemSize(chain) : 0;
    if (usableBytes <= (levelCount + 1) * sizeof(u8*))
        return false;
    const size_t headerBytes = GetHeaderBytes(chain, levelCount);
    if (!HasValidSize(usableBytes, headerBytes, headerBytes + GetLevelsSize(layout, size, levelCount)))
        return false;
    // A table that is too small for the levels can't come from Alloc, so passing it is a bug in the caller. The same is
    // true of a header that is too small for the palette.
    const size_t paletteBytes = hasPalette ? PALETTE_BYTES : 0;
    const size_t tableBytes = headerBytes > paletteBytes ? headerBytes - paletteBytes : 0;
    const u32 slotCount = static_cast<u32>(tableBytes / sizeof(u8*));
    ASSERT(slotCount > levelCount);
    return tableBytes % sizeof(u8*) == 0 && HasValidTable(chain, layout, size, levelCount, slotCount, headerBytes);
}

// Returns true if the cube has the layout that AllocCube creates for these parameters.
bool ValidateCube(ImgCubeChain cube, const PixelLayout& layout, const ImgSize& size, u32 maxLevels) {
    const u32 levelCount = GetLevelCount(size, maxLevels);
    const size_t usableBytes = cube ? MemSize(cube) : 0;
    if (usableBytes <= CUBE_HEADER_BYTES + (levelCount + 1) * sizeof(u8*))
        return false;
    u8* const firstFace = reinterpret_cast<u8*>(cube) + CUBE_HEADER_BYTES;
    if (reinterpret_cast<u8*>(cube[0]) != firstFace)
        return false;
    const size_t tableBytes = GetHeaderBytes(cube[0], levelCount);      // cubes have no palette
    const size_t stride = GetFaceStride(layout, size, levelCount, tableBytes);
    if (!HasValidSize(usableBytes, tableBytes, CUBE_HEADER_BYTES + IMG_CUBE_FACES * stride))
        return false;
    const u32 slotCount = static_cast<u32>(tableBytes / sizeof(u8*));
    ASSERT(slotCount > levelCount);  // as in Validate, a smaller table is a bug in the caller
    for (u32 face = 0; face < IMG_CUBE_FACES; ++face) {
        if (reinterpret_cast<u8*>(cube[face]) != firstFace + face * stride)
            return false;
        if (!HasValidTable(cube[face], layout, size, levelCount, slotCount, tableBytes))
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
    return Alloc(GetPixelLayout(format), size, maxLevels, palette);
}

ImgMipChain ImgMemAllocBpp(u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size, u32 maxLevels,
                           u32** palette) {
    return Alloc({bitsPerPixel, blockSize}, size, maxLevels, palette);
}

ImgCubeChain ImgMemAllocCube(ImgFormat format, const ImgSize& size, u32 maxLevels) {
    ASSERT(!IsPalettised(format));
    return AllocCube(GetPixelLayout(format), size, maxLevels);
}

ImgCubeChain ImgMemAllocCubeBpp(u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size, u32 maxLevels) {
    return AllocCube({bitsPerPixel, blockSize}, size, maxLevels);
}

ImgMipChain ImgMemResizeChain(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 levelCount) {
    ASSERT(!IsPalettised(format));
    return ResizeChain(chain, GetPixelLayout(format), size, levelCount);
}

ImgMipChain ImgMemResizeChainBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size,
                                 u32 levelCount) {
    return ResizeChain(chain, {bitsPerPixel, blockSize}, size, levelCount);
}

bool ImgMemValidate(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 maxLevels, bool hasPalette) {
    return Validate(chain, GetPixelLayout(format), size, maxLevels, hasPalette && IsPalettised(format));
}

bool ImgMemValidateBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size,
                       u32 maxLevels, bool hasPalette) {
    return Validate(chain, {bitsPerPixel, blockSize}, size, maxLevels, hasPalette);
}

bool ImgMemValidateCube(ImgCubeChain cube, ImgFormat format, const ImgSize& size, u32 maxLevels) {
    ASSERT(!IsPalettised(format));
    return ValidateCube(cube, GetPixelLayout(format), size, maxLevels);
}

bool ImgMemValidateCubeBpp(ImgCubeChain cube, u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size,
                           u32 maxLevels) {
    return ValidateCube(cube, {bitsPerPixel, blockSize}, size, maxLevels);
}
