#include "Engine/Terrain/TrnTexLight.h"

#include <algorithm>
#include <cstring>

namespace {

// The share of a texel that lies in shadow. Small texels take in their neighbours, which softens the edges.
struct Shade { u32 dark, all; };
Shade ShadeOf(const TrnShadowMask& mask, u32 detail, s32 x, s32 y) {
    constexpr u32 coarsestSoftened = 1;
    constexpr s32 margin = TRN_SHADOW_SAMPLES, pitch = TRN_SHADOW_SIDE;
    const u32 size = 1 << detail;
    const u8* first = &mask[size_t((margin + y * s32(size)) * pitch + margin + x * s32(size))];
    const auto count = [&](s32 dx, s32 dy) {
        const u8* at = first + (dy * pitch + dx) * s32(size);
        u32 sum = 0;
        TrnRange{0, 0, size, size}.ForEach([&](u32 i, u32 j) { sum += at[j * TRN_SHADOW_SIDE + i]; });
        return sum;
    };
    if (detail > coarsestSoftened)
        return {count(0, 0), size * size};
    const auto line = [&](s32 dy) { return count(-1, dy) + 2 * count(0, dy) + count(1, dy); };
    return {line(-1) + 2 * line(0) + line(1), 16 * size * size};
}

// Texels are counted from the chunk's first one; those just beyond its edges belong to its neighbours.
u32 LightAt(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 detail, s32 x, s32 y) {
    const s32 n = s32(TRN_LIGHT_SIDE >> detail) / s32(TRN_CHUNK_CELLS), shift = s32(MathHighBit(u32(n)));
    const u32 column = chunk.column * TRN_CHUNK_CELLS + u32(x >> shift),
              row = chunk.row * TRN_CHUNK_CELLS + u32(y >> shift);
    if (map.shadows.At(column / TRN_CHUNK_CELLS, row / TRN_CHUNK_CELLS)
            .IsDark(column % TRN_CHUNK_CELLS, row % TRN_CHUNK_CELLS))
        return 0;
    const s32 i = x & (n - 1), j = y & (n - 1);
    const s32 topRight = map.intensities.At(column + 1, row), bottomLeft = map.intensities.At(column, row + 1);
    const s32 sum = i + j <= n
        ? (n - i - j) * map.intensities.At(column, row) + i * topRight + j * bottomLeft
        : (i + j - n) * map.intensities.At(column + 1, row + 1) + (n - i) * bottomLeft + (n - j) * topRight;
    const u32 value = u32(sum + n / 2) >> shift;
    const Shade shade = mask ? ShadeOf(*mask, detail, x, y) : Shade{0, 1};
    return value * (shade.all - shade.dark) >> MathHighBit(shade.all);
}

} // namespace

void TrnLightRender(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 detail, u32 firstRow,
                    u32 endRow, std::span<u8> light) {
    const u32 side = TRN_LIGHT_SIDE >> detail, n = side / TRN_CHUNK_CELLS;
    const TrnRange chunks = map.Chunks();
    // The texel behind an edge, or the same one. Both sides of an edge get their mean, or shadows would show a seam.
    const auto beyond = [&](u32 at, u32 place, u32 places) {
        return at == 0 && place > 0 ? -1 : at + 1 == side && place + 1 < places ? s32(side) : s32(at);
    };
    TrnRange{0, firstRow * n, side, endRow * n}.ForEach([&](u32 x, u32 y) {
        const s32 xs[] = {s32(x), beyond(x, chunk.column, chunks.c1)}, ys[] = {s32(y), beyond(y, chunk.row, chunks.r1)};
        u32 sum = 0, count = 0;
        for (u32 i = 0; i < (xs[0] == xs[1] ? 1 : 2); ++i)
            for (u32 j = 0; j < (ys[0] == ys[1] ? 1 : 2); ++j, ++count)
                sum += LightAt(map, chunk, mask, detail, xs[i], ys[j]);
        light[y * side + x] = u8(sum / count);
    });
}

TrnImage TrnLightCompress(std::span<u8> light, u32 side) {
    constexpr u64 indexOfSevenths[] = {0, 2, 3, 4, 5, 6, 7, 1};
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
                block[0] |= indexOfSevenths[(0x8000 + (values[i] - least) * scale) >> 16] << (16 + 3 * i);
            std::memcpy(image.get()[level] + (y * blocks + x) * sizeof(block), block, sizeof(block));
        });
        TrnRange{0, 0, size / 2, size / 2}.ForEach([&](u32 x, u32 y) {
            light[y * side + x] =
                u8((at(2 * x, 2 * y) + at(2 * x + 1, 2 * y) + at(2 * x, 2 * y + 1) + at(2 * x + 1, 2 * y + 1)) / 4);
        });
    }
    return image;
}
