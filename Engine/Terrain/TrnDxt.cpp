#include "Engine/Terrain/TrnDxt.h"

#include <algorithm>

namespace {

constexpr u32 TEXELS = 16;                        // of a block
constexpr u64 OPAQUE = ~u64(0);

// The texels are stored channel by channel, so that the compiler can process all of them at the same time. Red and blue
// have 5 bits, green has 6.
struct Texels { u16 channels[3][TEXELS]; };
constexpr struct { u32 shift, mask, brightness; } CHANNELS[3] = {{11, 31, 3}, {5, 63, 5}, {0, 31, 1}};

Texels Decode(const TrnDxtBlock& block) {
    Texels texels;
    for (u32 c = 0; c < 3; ++c) {
        const u32 first = block.color0 >> CHANNELS[c].shift & CHANNELS[c].mask;
        const u32 second = block.color1 >> CHANNELS[c].shift & CHANNELS[c].mask;
        // This channel of the four colours, 8 bits each. The last two colours are between the first two.
        const u32 palette =
            first | second << 8 | (2 * first + second + 1) / 3 << 16 | (first + 2 * second + 1) / 3 << 24;
        for (u32 i = 0; i < TEXELS; ++i)
            texels.channels[c][i] = u8(palette >> 8 * (block.indices >> 2 * i & 3));
    }
    return texels;
}

// Exchanges the two colours of a block. The block looks the same afterwards.
TrnDxtBlock SwapColors(const TrnDxtBlock& block) { return {block.color1, block.color0, block.indices ^ 0x55555555}; }

// Chooses the darkest and the brightest texel as the ends of the palette. All texels get the colour whose brightness is
// nearest to theirs.
TrnDxtBlock Encode(const Texels& texels) {
    constexpr u32 minRange = 7;                   // blocks with a smaller range of brightness get a single colour
    u16 brightness[TEXELS] = {};
    u16 darkest = 0xFFFF, brightest = 0;          // the brightness, and in the lowest 4 bits the index of the texel
    for (u32 c = 0; c < 3; ++c)
        for (u32 i = 0; i < TEXELS; ++i)
            brightness[i] += u16(texels.channels[c][i] * CHANNELS[c].brightness);
    for (u32 i = 0; i < TEXELS; ++i) {
        darkest = std::min(darkest, u16(brightness[i] << 4 | i));
        brightest = std::max(brightest, u16(brightness[i] << 4 | i));
    }
    const auto getColor = [&](u32 i) {
        return u16(texels.channels[0][i] << 11 | texels.channels[1][i] << 5 | texels.channels[2][i]);
    };
    TrnDxtBlock block = {getColor(darkest % TEXELS), getColor(brightest % TEXELS), 0};
    if (const u32 minimum = darkest >> 4, range = (brightest >> 4) - minimum; range >= minRange) {
        constexpr u8 indexOfThirds[] = {0, 2, 3, 1};            // palette indices from the darkest to the brightest
        const u32 scale = 3 * 0x10000 / range;    // from brightness to thirds of the range, with 16 fractional bits
        const u32 half = 0x8000 / scale;          // half a third, to round to the nearest one
        for (u32 i = 0; i < TEXELS; ++i)
            block.indices |= u32(indexOfThirds[(brightness[i] - minimum + half) * scale >> 16]) << 2 * i;
    }
    return block.color0 < block.color1 ? SwapColors(block) : block;
}

// Draws a layer over the texels below it.
void BlendLayer(const TrnLayerBlock& layer, Texels& result) {
    const Texels texels = Decode(layer.color);
    u16 weights[TEXELS];                          // 0 to 255
    for (u32 i = 0; i < TEXELS; ++i)
        weights[i] = u16((layer.weights >> 4 * i & 15) * 17);
    for (u32 c = 0; c < 3; ++c)
        for (u32 i = 0; i < TEXELS; ++i) {
            const u16 sum = u16(weights[i] * texels.channels[c][i] + (255 - weights[i]) * result.channels[c][i]);
            result.channels[c][i] = u16(sum * 258u >> 16);      // about sum / 255
        }
}

} // namespace

TrnDxtBlock TrnDxtComposite(std::span<const TrnLayerBlock* const> layers) {
    size_t lowest = layers.size() - 1;            // the highest opaque layer hides those below
    while (lowest > 0 && layers[lowest]->weights != OPAQUE)
        --lowest;
    const auto layersAbove = layers.subspan(lowest + 1);
    if (std::ranges::none_of(layersAbove, [](const TrnLayerBlock* layer) { return layer->weights != 0; })) {
        // In DXT1, one of the four colours would become transparent if the first colour wasn't the larger one.
        const TrnDxtBlock& block = layers[lowest]->color;
        if (block.color0 == block.color1)
            return {block.color0, block.color1, 0};
        return block.color0 > block.color1 ? block : SwapColors(block);
    }
    Texels result = Decode(layers[lowest]->color);
    for (const TrnLayerBlock* layer : layersAbove)
        if (layer->weights)
            BlendLayer(*layer, result);
    return Encode(result);
}

TrnDxtBlock TrnDxtHalve(const TrnDxtBlock (&blocks)[4]) {
    // Each source block becomes a quarter of the result. Rows have 4 texels.
    Texels texels;
    for (u32 block = 0; block < 4; ++block) {
        const Texels source = Decode(blocks[block]);
        const u32 quarter = block / 2 * 8 + block % 2 * 2;
        for (u32 c = 0; c < 3; ++c)
            for (u32 i = 0; i < 4; ++i) {
                const u16* square = source.channels[c] + i / 2 * 8 + i % 2 * 2;       // 2 x 2 texels
                texels.channels[c][quarter + i / 2 * 4 + i % 2] =
                    (square[0] + square[1] + square[4] + square[5] + 2) / 4;          // rounded, or levels would darken
            }
    }
    return Encode(texels);
}

// Half a turn reverses the order of the texels.
TrnLayerBlock TrnDxtRotate(const TrnLayerBlock& block) {
    TrnLayerBlock rotated = {0, {block.color.color0, block.color.color1, 0}};
    for (u32 i = 0; i < TEXELS; ++i) {
        rotated.weights = rotated.weights << 4 | (block.weights >> 4 * i & 15);
        rotated.color.indices = rotated.color.indices << 2 | (block.color.indices >> 2 * i & 3);
    }
    return rotated;
}
