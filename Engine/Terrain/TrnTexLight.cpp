#include "Engine/Terrain/TrnTexLight.h"

#include <algorithm>
#include <cstring>

namespace {

// The fraction of a pixel that is in shadow: `dark` out of `total` samples. `total` is a power of two.
struct Shade { u32 dark, total; };

// Returns how much of a pixel is in shadow. Near the camera, where single pixels are visible, the neighbouring pixels
// count, too, which softens the edges of shadows.
Shade GetShade(const TrnShadowMask& mask, u32 level, s32 x, s32 y) {
    constexpr u32 lastSoftLevel = 1;
    constexpr s32 margin = TRN_SHADOW_SAMPLES;    // the mask has one more cell on each side of the chunk
    const s32 size = 1 << level;                  // samples along each side of a pixel
    const u32 samplesPerPixel = u32(size * size);
    const auto countDark = [&](s32 pixelX, s32 pixelY) {
        const s32 firstColumn = margin + pixelX * size, firstRow = margin + pixelY * size;
        u32 darkCount = 0;
        for (s32 row = firstRow; row < firstRow + size; ++row)
            for (s32 column = firstColumn; column < firstColumn + size; ++column)
                darkCount += mask[size_t(row * s32(TRN_SHADOW_SIDE) + column)];
        return darkCount;
    };
    if (level > lastSoftLevel)
        return {countDark(x, y), samplesPerPixel};
    // Weights of 1, 2, 1 in both directions, so 16 in total
    const auto countRow = [&](s32 pixelY) {
        return countDark(x - 1, pixelY) + 2 * countDark(x, pixelY) + countDark(x + 1, pixelY);
    };
    return {countRow(y - 1) + 2 * countRow(y) + countRow(y + 1), 16 * samplesPerPixel};
}

// Interpolates the intensity of the sunlight between the corners of a cell's upper left or lower right triangle. `x`
// and `y` are the position in the cell, from 0 to `cellSide`. Returns the intensity times `cellSide`.
s32 InterpolateInCell(const TrnMap& map, u32 column, u32 row, s32 x, s32 y, s32 cellSide) {
    const s32 topRight = map.intensities.At(column + 1, row), bottomLeft = map.intensities.At(column, row + 1);
    const bool isInUpperLeft = x + y <= cellSide;
    if (isInUpperLeft) {
        const s32 topLeft = map.intensities.At(column, row);
        return (cellSide - x - y) * topLeft + x * topRight + y * bottomLeft;
    }
    const s32 bottomRight = map.intensities.At(column + 1, row + 1);
    return (x + y - cellSide) * bottomRight + (cellSide - x) * bottomLeft + (cellSide - y) * topRight;
}

// Returns the light of a pixel. `x` and `y` are relative to the chunk. They can be one pixel outside of it, but only
// where there is another chunk (see TrnLightRender).
u32 GetLight(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 level, s32 x, s32 y) {
    const u32 chunkPixels = TRN_LIGHT_TEXTURE_SIDE >> level, cellPixels = chunkPixels / TRN_CHUNK_CELLS;
    // Shift instead of dividing by `cellPixels` and other powers of two, because this function runs for every pixel.
    const u32 cellShift = MathHighBit(cellPixels);
    // Count the pixels from the corner of the map, so that there are no negative numbers: `x` or `y` is -1 for a pixel
    // of the previous chunk.
    const u32 mapX = u32(s32(chunk.column * chunkPixels) + x), mapY = u32(s32(chunk.row * chunkPixels) + y);
    const u32 column = mapX >> cellShift, row = mapY >> cellShift;
    const TrnShadowRecord& shadows = map.shadows.At(column / TRN_CHUNK_CELLS, row / TRN_CHUNK_CELLS);
    if (shadows.IsDark(column % TRN_CHUNK_CELLS, row % TRN_CHUNK_CELLS))
        return 0;

    const s32 xInCell = s32(mapX & (cellPixels - 1)), yInCell = s32(mapY & (cellPixels - 1));
    const u32 scaledIntensity = u32(InterpolateInCell(map, column, row, xInCell, yInCell, s32(cellPixels)));
    const u32 intensity = (scaledIntensity + cellPixels / 2) >> cellShift;      // rounded

    // Darken the pixel by the fraction that is in shadow.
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

// Returns the alpha half of a DXT5 block. It has the smallest and the largest darkness (255 - light), and for each
// pixel the nearest of eight values that divide this range evenly.
static u64 EncodeDarkness(const u8 (&light)[16]) {
    // DXT5 numbers the two ends first, and then the values between them.
    constexpr u64 indexOfSevenths[] = {0, 2, 3, 4, 5, 6, 7, 1};
    constexpr u32 one = 0x10000, half = one / 2;  // the fractions have 16 bits
    const auto [minimum, maximum] = std::ranges::minmax(light);
    const u32 seventhsPerStep = maximum > minimum ? 7 * one / (maximum - minimum) : 0;
    u64 block = u64(255 - minimum) | u64(255 - maximum) << 8;
    for (u32 i = 0; i < 16; ++i) {
        const u32 sevenths = (half + (light[i] - minimum) * seventhsPerStep) / one;
        block |= indexOfSevenths[sevenths] << (16 + 3 * i);
    }
    return block;
}

// Scales an image down in place. `size` is its width and height, `pitch` the distance between two rows.
static void Halve(std::span<u8> image, u32 pitch, u32 size) {
    TrnRange{0, 0, size / 2, size / 2}.ForEach([&](u32 x, u32 y) {
        const u8* upperRow = &image[2 * y * pitch + 2 * x];
        const u8* lowerRow = upperRow + pitch;
        image[y * pitch + x] = u8((upperRow[0] + upperRow[1] + lowerRow[0] + lowerRow[1]) / 4);
    });
}

// Compresses the light and halves it, until the smallest level has a single pixel. `side` remains the distance between
// two rows, because the light is halved in place.
TrnImage TrnLightCompress(std::span<u8> light, u32 side) {
    TrnImage image(GrImageAlloc(IMG_DXT5, {side, side}, 0, nullptr));
    for (u32 level = 0, size = side; size; ++level, size /= 2) {
        const u32 blocksPerSide = (size + 3) / 4, last = size - 1;
        TrnRange{0, 0, blocksPerSide, blocksPerSide}.ForEach([&](u32 blockX, u32 blockY) {
            u8 pixels[16];                        // images smaller than a block repeat their last column and row
            for (u32 i = 0; i < 16; ++i) {
                const u32 x = 4 * blockX + i % 4, y = 4 * blockY + i / 4;
                pixels[i] = light[std::min(y, last) * side + std::min(x, last)];
            }
            const u64 block[2] = {EncodeDarkness(pixels), 0};   // the second half is the colours, which stay black
            std::memcpy(image.get()[level] + (blockY * blocksPerSide + blockX) * sizeof(block), block, sizeof(block));
        });
        Halve(light, side, size);
    }
    return image;
}
