#include "Engine/Terrain/TrnDxt.h"

#include <algorithm>

namespace {

constexpr u32 TEXELS = 16;
constexpr u64 OPAQUE = ~u64(0);

// Channel by channel, so that the compiler can work on all texels at once. Red and blue have 5 bits, green has 6.
struct Texels { u16 channels[3][TEXELS]; };
constexpr struct { u32 shift, mask, brightness; } CHANNELS[3] = {{11, 31, 3}, {5, 63, 5}, {0, 31, 1}};

Texels Decode(const TrnDxtBlock& block) {
    Texels out;
    for (u32 c = 0; c < 3; ++c) {
        const u32 a = block.color0 >> CHANNELS[c].shift & CHANNELS[c].mask;
        const u32 b = block.color1 >> CHANNELS[c].shift & CHANNELS[c].mask;
        const u32 palette = a | b << 8 | (2 * a + b + 1) / 3 << 16 | (a + 2 * b + 1) / 3 << 24;
        for (u32 i = 0; i < TEXELS; ++i)
            out.channels[c][i] = u8(palette >> 8 * (block.indices >> 2 * i & 3));
    }
    return out;
}

TrnDxtBlock Encode(const Texels& texels) {
    constexpr u32 leastSpan = 7;                  // below it one colour does
    u16 keys[TEXELS] = {}, darkest = 0xFFFF, brightest = 0;     // those two with the texel's number in 4 bits
    for (u32 c = 0; c < 3; ++c)
        for (u32 i = 0; i < TEXELS; ++i)
            keys[i] += u16(texels.channels[c][i] * CHANNELS[c].brightness);
    for (u32 i = 0; i < TEXELS; ++i) {
        darkest = std::min(darkest, u16(keys[i] << 4 | i));
        brightest = std::max(brightest, u16(keys[i] << 4 | i));
    }
    const auto pack = [&](u32 i) {
        return u16(texels.channels[0][i] << 11 | texels.channels[1][i] << 5 | texels.channels[2][i]);
    };
    TrnDxtBlock out = {pack(darkest % TEXELS), pack(brightest % TEXELS), 0};
    if (const u32 least = darkest >> 4, span = (brightest >> 4) - least; span >= leastSpan) {
        constexpr u8 indexOfThirds[] = {0, 2, 3, 1};
        const u32 scale = 3 * 0x10000 / span, half = 0x8000 / scale;
        for (u32 i = 0; i < TEXELS; ++i)
            out.indices |= u32(indexOfThirds[(keys[i] - least + half) * scale >> 16]) << 2 * i;
    }
    return out.color0 < out.color1 ? TrnDxtBlock{out.color1, out.color0, out.indices ^ 0x55555555} : out;
}

} // namespace

TrnDxtBlock TrnDxtComposite(std::span<const TrnLayerBlock* const> layers) {
    size_t first = layers.size() - 1;
    while (first > 0 && layers[first]->weights != OPAQUE)
        --first;
    const auto above = layers.subspan(first + 1);
    if (std::ranges::none_of(above, [](const TrnLayerBlock* layer) { return layer->weights != 0; })) {
        // In DXT1 this order of the colours would make a quarter of the palette transparent.
        const TrnDxtBlock& block = layers[first]->color;
        if (block.color0 == block.color1)
            return {block.color0, block.color1, 0};
        return block.color0 > block.color1 ? block
                                           : TrnDxtBlock{block.color1, block.color0, block.indices ^ 0x55555555};
    }
    Texels sum = Decode(layers[first]->color);
    for (const TrnLayerBlock* layer : above) {
        if (!layer->weights)
            continue;
        const Texels over = Decode(layer->color);
        u16 weights[TEXELS];
        for (u32 i = 0; i < TEXELS; ++i)
            weights[i] = u16((layer->weights >> 4 * i & 15) * 17);
        for (u32 c = 0; c < 3; ++c)
            for (u32 i = 0; i < TEXELS; ++i) {
                const u16 mixed = u16(weights[i] * over.channels[c][i] + (255 - weights[i]) * sum.channels[c][i]);
                sum.channels[c][i] = u16(mixed * 258u >> 16);
            }
    }
    return Encode(sum);
}

TrnDxtBlock TrnDxtHalve(const TrnDxtBlock (&blocks)[4]) {
    Texels out;
    for (u32 block = 0; block < 4; ++block) {
        const Texels source = Decode(blocks[block]);
        for (u32 c = 0; c < 3; ++c)
            for (u32 i = 0; i < 4; ++i) {
                const u16* at = source.channels[c] + i / 2 * 8 + i % 2 * 2;
                out.channels[c][block / 2 * 8 + block % 2 * 2 + i / 2 * 4 + i % 2] =
                    (at[0] + at[1] + at[4] + at[5] + 2) / 4;          // or each level would be darker than the last
            }
    }
    return Encode(out);
}

TrnLayerBlock TrnDxtTurn(const TrnLayerBlock& block) {
    TrnLayerBlock out = {0, {block.color.color0, block.color.color1, 0}};
    for (u32 i = 0; i < TEXELS; ++i) {
        out.weights = out.weights << 4 | (block.weights >> 4 * i & 15);
        out.color.indices = out.color.indices << 2 | (block.color.indices >> 2 * i & 3);
    }
    return out;
}
