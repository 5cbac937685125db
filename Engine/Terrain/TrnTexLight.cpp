#include "Engine/Terrain/TrnTexLight.h"

#include <algorithm>
#include <cstring>

namespace {

// The share of a texel that lies in shadow. Small texels take in their neighbours, which softens the edges.
struct Shade { u32 dark, all; };
Shade ShadeOf(const TrnShadowMask& mask, u32 detail, u32 x, u32 y) {
    constexpr u32 COARSEST_SOFTENED = 1;
    const u32 size = 1 << detail;
    const u8* first = &mask[(TRN_SHADOW_SAMPLES + y * size) * TRN_SHADOW_SIDE + TRN_SHADOW_SAMPLES + x * size];
    const auto count = [&](s32 dx, s32 dy) {
        const u8* at = first + (dy * s32(TRN_SHADOW_SIDE) + dx) * s32(size);
        u32 sum = 0;
        TrnRange{0, 0, size, size}.ForEach([&](u32 i, u32 j) { sum += at[j * TRN_SHADOW_SIDE + i]; });
        return sum;
    };
    if (detail > COARSEST_SOFTENED)
        return {count(0, 0), size * size};
    const auto line = [&](s32 dy) { return count(-1, dy) + 2 * count(0, dy) + count(1, dy); };
    return {line(-1) + 2 * line(0) + line(1), 16 * size * size};
}

} // namespace

void TrnLightRender(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 detail, u32 firstRow,
                    u32 endRow, std::span<u8> light) {
    const u32 side = TRN_LIGHT_SIDE >> detail, n = side / TRN_CHUNK_CELLS, shift = MathHighBit(n);
    const TrnRange vertices = TrnVerticesOf(chunk);
    const TrnShadowRecord& shadows = map.shadows.At(chunk.column, chunk.row);
    TrnRange{0, firstRow, TRN_CHUNK_CELLS, endRow}.ForEach([&](u32 column, u32 row) {
        const bool isDark = shadows.IsDark(column, row);
        const auto corner = [&](u32 x, u32 y) -> u32 {
            return isDark ? 0 : map.intensities.At(vertices.c0 + column + x, vertices.r0 + row + y);
        };
        const u32 topLeft = corner(0, 0), topRight = corner(1, 0), bottomLeft = corner(0, 1),
                  bottomRight = corner(1, 1);
        TrnRange{0, 0, n, n}.ForEach([&](u32 i, u32 j) {
            const u32 x = column * n + i, y = row * n + j;
            const u32 sum = i + j <= n ? (n - i - j) * topLeft + i * topRight + j * bottomLeft
                                       : (i + j - n) * bottomRight + (n - i) * bottomLeft + (n - j) * topRight;
            const u32 value = (sum + n / 2) >> shift;
            const Shade shade = mask ? ShadeOf(*mask, detail, x, y) : Shade{0, 1};
            light[y * side + x] = u8(value * (shade.all - shade.dark) >> MathHighBit(shade.all));
        });
    });
}

TrnImage TrnLightCompress(std::span<u8> light, u32 side) {
    constexpr u64 INDEX_OF_SEVENTHS[] = {0, 2, 3, 4, 5, 6, 7, 1};
    TrnImage image(GrImageAlloc(IMG_DXT5, {side, side}, 0, nullptr));
    for (u32 level = 0, size = side; size; ++level, size /= 2) {
        const u32 blocks = (size + 3) / 4;
        const auto at = [&](u32 x, u32 y) { return light[std::min(y, size - 1) * side + std::min(x, size - 1)]; };
        TrnRange{0, 0, blocks, blocks}.ForEach([&](u32 x, u32 y) {
            u8 values[16];
            for (u32 i = 0; i < 16; ++i)
                values[i] = at(4 * x + i % 4, 4 * y + i / 4);
            const auto [least, most] = std::ranges::minmax(values);
            const u32 scale = most > least ? 7 * 0x10000 / (most - least) : 0;
            u64 block[2] = {u64(255 - least) | u64(255 - most) << 8, 0};                  // on black
            for (u32 i = 0; i < 16; ++i)
                block[0] |= INDEX_OF_SEVENTHS[(0x8000 + (values[i] - least) * scale) >> 16] << (16 + 3 * i);
            std::memcpy(image.get()[level] + (y * blocks + x) * sizeof(block), block, sizeof(block));
        });
        TrnRange{0, 0, size / 2, size / 2}.ForEach([&](u32 x, u32 y) {
            light[y * side + x] =
                u8((at(2 * x, 2 * y) + at(2 * x + 1, 2 * y) + at(2 * x, 2 * y + 1) + at(2 * x + 1, 2 * y + 1)) / 4);
        });
    }
    return image;
}
