#include "Engine/Terrain/TrnTexLight.h"

#include <algorithm>
#include <cstring>

namespace {

// The fraction of a pixel that is in shadow: `dark` out of `total`. At large texture sizes, the neighbouring pixels
// count, too, which softens the edges.
struct Shade { u32 dark, total; };
Shade GetShade(const TrnShadowMask& mask, u32 level, s32 x, s32 y) {
    constexpr u32 lastSoftLevel = 1;
    constexpr s32 margin = TRN_SHADOW_SAMPLES, pitch = TRN_SHADOW_SIDE;
    const u32 size = 1 << level;                  // samples along each side of a pixel
    const u8* samples = &mask[size_t((margin + y * s32(size)) * pitch + margin + x * s32(size))];
    const auto countDark = [&](s32 dx, s32 dy) {  // in the pixel at this offset
        const u8* pixel = samples + (dy * pitch + dx) * s32(size);
        u32 sum = 0;
        TrnRange{0, 0, size, size}.ForEach([&](u32 i, u32 j) { sum += pixel[j * TRN_SHADOW_SIDE + i]; });
        return sum;
    };
    if (level > lastSoftLevel)
        return {countDark(0, 0), size * size};
    // Weights of 1, 2, 1 in both directions
    const auto countRow = [&](s32 dy) { return countDark(-1, dy) + 2 * countDark(0, dy) + countDark(1, dy); };
    return {countRow(-1) + 2 * countRow(0) + countRow(1), 16 * size * size};
}

// Returns the light of a pixel. `x` and `y` are relative to the chunk, and can be just outside of it.
u32 GetLight(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 level, s32 x, s32 y) {
    const s32 cellPixels = s32(TRN_LIGHT_TEXTURE_SIDE >> level) / s32(TRN_CHUNK_CELLS);         // a power of two
    const s32 shift = s32(MathHighBit(u32(cellPixels)));
    const u32 column = chunk.column * TRN_CHUNK_CELLS + u32(x >> shift),
              row = chunk.row * TRN_CHUNK_CELLS + u32(y >> shift);
    const TrnShadowRecord& shadows = map.shadows.At(column / TRN_CHUNK_CELLS, row / TRN_CHUNK_CELLS);
    if (shadows.IsDark(column % TRN_CHUNK_CELLS, row % TRN_CHUNK_CELLS))
        return 0;

    // Interpolate between the corners of the upper left or the lower right triangle. `i` and `j` are the pixel's column
    // and row in its cell.
    const s32 i = x & (cellPixels - 1), j = y & (cellPixels - 1);
    const s32 topLeft = map.intensities.At(column, row), topRight = map.intensities.At(column + 1, row);
    const s32 bottomLeft = map.intensities.At(column, row + 1), bottomRight = map.intensities.At(column + 1, row + 1);
    s32 sum;
    if (i + j <= cellPixels)
        sum = (cellPixels - i - j) * topLeft + i * topRight + j * bottomLeft;
    else
        sum = (i + j - cellPixels) * bottomRight + (cellPixels - i) * bottomLeft + (cellPixels - j) * topRight;
    const u32 intensity = u32(sum + cellPixels / 2) >> shift;

    // Darken the pixel by the fraction that is in shadow. `total` is a power of two.
    const Shade shade = mask ? GetShade(*mask, level, x, y) : Shade{0, 1};
    return intensity * (shade.total - shade.dark) >> MathHighBit(shade.total);
}

} // namespace

void TrnLightRender(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 level, u32 firstRow,
                    u32 endRow, std::span<u8> light) {
    const u32 side = TRN_LIGHT_TEXTURE_SIDE >> level, cellPixels = side / TRN_CHUNK_CELLS;
    const TrnRange chunks = map.Chunks();
    // Pixels at an edge get the mean of both sides of the edge. Otherwise, shadows would have a seam between two
    // chunks. This returns the pixel on the other side, or the same one if there is no other chunk.
    const auto getOppositePixel = [&](u32 pixel, u32 chunkIndex, u32 chunkCount) {
        if (pixel == 0 && chunkIndex > 0)
            return -1;
        return pixel + 1 == side && chunkIndex + 1 < chunkCount ? s32(side) : s32(pixel);
    };
    TrnRange{0, firstRow * cellPixels, side, endRow * cellPixels}.ForEach([&](u32 x, u32 y) {
        const s32 xs[] = {s32(x), getOppositePixel(x, chunk.column, chunks.c1)};
        const s32 ys[] = {s32(y), getOppositePixel(y, chunk.row, chunks.r1)};
        const u32 xCount = xs[0] == xs[1] ? 1 : 2, yCount = ys[0] == ys[1] ? 1 : 2;
        u32 sum = 0;
        for (u32 i = 0; i < xCount; ++i)
            for (u32 j = 0; j < yCount; ++j)
                sum += GetLight(map, chunk, mask, level, xs[i], ys[j]);
        light[y * side + x] = u8(sum / (xCount * yCount));
    });
}

// Compresses the light and halves it, until the smallest level has a single pixel.
TrnImage TrnLightCompress(std::span<u8> light, u32 side) {
    constexpr u64 indexOfSevenths[] = {0, 2, 3, 4, 5, 6, 7, 1}; // where DXT5 has the values between the two ends
    TrnImage image(GrImageAlloc(IMG_DXT5, {side, side}, 0, nullptr));
    for (u32 level = 0, size = side; size; ++level, size /= 2) {
        const u32 blocks = (size + 3) / 4;
        const auto getPixel = [&](u32 x, u32 y) {
            return light[std::min(y, size - 1) * side + std::min(x, size - 1)];
        };
        TrnRange{0, 0, blocks, blocks}.ForEach([&](u32 x, u32 y) {
            u8 values[16];
            for (u32 i = 0; i < 16; ++i)
                values[i] = getPixel(4 * x + i % 4, 4 * y + i / 4);
            const auto [minimum, maximum] = std::ranges::minmax(values);
            const u32 scale = maximum > minimum ? 7 * 0x10000 / (maximum - minimum) : 0;
            // The alpha values of a DXT5 block. The colours in its second half stay black.
            u64 block[2] = {u64(255 - minimum) | u64(255 - maximum) << 8, 0};
            for (u32 i = 0; i < 16; ++i)
                block[0] |= indexOfSevenths[(0x8000 + (values[i] - minimum) * scale) >> 16] << (16 + 3 * i);
            std::memcpy(image.get()[level] + (y * blocks + x) * sizeof(block), block, sizeof(block));
        });
        // Halve the size for the next level.
        TrnRange{0, 0, size / 2, size / 2}.ForEach([&](u32 x, u32 y) {
            light[y * side + x] = u8((getPixel(2 * x, 2 * y) + getPixel(2 * x + 1, 2 * y) +
                                      getPixel(2 * x, 2 * y + 1) + getPixel(2 * x + 1, 2 * y + 1)) / 4);
        });
    }
    return image;
}
