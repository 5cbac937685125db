#include "Engine/Terrain/TrnDxt.h"

#include <algorithm>

namespace {

constexpr u32 TEXELS = 16;                        // of a block
constexpr u64 OPAQUE = ~u64(0);

// The texels are stored channel by channel, so that the compiler can vectorise the loops over them. Red and blue have 5
// bits, green has 6.
struct Texels { u16 channels[3][TEXELS]; };
constexpr struct { u32 shift, mask, brightness; } CHANNELS[3] = {{11, 31, 3}, {5, 63, 5}, {0, 31, 1}};

Texels Decode(const TrnDxtBlock& block) {
    Texels texels;
    for (u32 c = 0; c < 3; ++c) {
        const u32 first = block.color0 >> CHANNELS[c].shift & CHANNELS[c].mask;
        const u32 second = block.color1 >> CHANNELS[c].shift & CHANNELS[c].mask;
        // Compute this channel of the palette's four colours. The last two are between the first two. All four are
        // packed into one number, 8 bits each, because the compiler can vectorise shifts, but not array accesses.
        const u32 third = (2 * first + second + 1) / 3, fourth = (first + 2 * second + 1) / 3;
        const u32 palette = first | second << 8 | third << 16 | fourth << 24;
        for (u32 i = 0; i < TEXELS; ++i) {
            const u32 colorIndex = block.indices >> 2 * i & 3;
            texels.channels[c][i] = u8(palette >> 8 * colorIndex);
        }
    }
    return texels;
}

// Exchanges the two colours of a block. The block looks the same afterwards.
TrnDxtBlock SwapColors(const TrnDxtBlock& block) { return {block.color1, block.color0, block.indices ^ 0x55555555}; }

// Returns the palette indices of all texels. The four colours of the palette are a third of the range of brightness
// apart. Each texel gets the nearest one.
u32 ChooseIndices(const u16 (&brightness)[TEXELS], u32 minimum, u32 range) {
    constexpr u8 indexOfThirds[] = {0, 2, 3, 1};  // palette indices from the darkest to the brightest
    constexpr u32 one = 0x10000;                  // `thirdsPerStep` is a fraction with 16 bits
    // The size of a step of brightness, in thirds of the range. Multiplying by this avoids a division for each texel.
    const u32 thirdsPerStep = 3 * one / range;
    const u32 halfThird = range / 6;              // added to round to the nearest third instead of down
    u32 indices = 0;
    for (u32 i = 0; i < TEXELS; ++i) {
        const u32 thirds = (brightness[i] - minimum + halfThird) * thirdsPerStep / one;
        indices |= u32(indexOfThirds[thirds]) << 2 * i;
    }
    return indices;
}

// Chooses the darkest and the brightest texel as the ends of the palette. All texels get the colour whose brightness is
// nearest to theirs.
TrnDxtBlock Encode(const Texels& texels) {
    constexpr u32 minRange = 7;                   // blocks with a smaller range of brightness get a single colour
    u16 brightness[TEXELS] = {};                  // 0 to 439
    for (u32 c = 0; c < 3; ++c)
        for (u32 i = 0; i < TEXELS; ++i)
            brightness[i] += u16(texels.channels[c][i] * CHANNELS[c].brightness);
    // Find the smallest and the largest brightness. The lowest 4 bits say which texel has it.
    u16 darkest = 0xFFFF, brightest = 0;
    for (u32 i = 0; i < TEXELS; ++i) {
        const u16 brightnessAndIndex = u16(brightness[i] << 4 | i);
        darkest = std::min(darkest, brightnessAndIndex);
        brightest = std::max(brightest, brightnessAndIndex);
    }
    const u32 darkestTexel = darkest % TEXELS, brightestTexel = brightest % TEXELS;
    const u32 minimum = darkest >> 4, range = (brightest >> 4) - minimum;

    const auto getColor = [&](u32 i) {
        return u16(texels.channels[0][i] << 11 | texels.channels[1][i] << 5 | texels.channels[2][i]);
    };
    TrnDxtBlock block = {getColor(darkestTexel), getColor(brightestTexel), 0};
    if (range >= minRange)
        block.indices = ChooseIndices(brightness, minimum, range);
    return block.color0 < block.color1 ? SwapColors(block) : block;
}

// Draws a layer over the texels below it.
void BlendLayer(const TrnLayerBlock& layer, Texels& result) {
    const Texels texels = Decode(layer.color);
    constexpr u32 scaleTo8Bits = 255 / 15;        // from 4 bits
    u16 weights[TEXELS];                          // 0 to 255
    for (u32 i = 0; i < TEXELS; ++i)
        weights[i] = u16((layer.weights >> 4 * i & 15) * scaleTo8Bits);
    for (u32 c = 0; c < 3; ++c)
        for (u32 i = 0; i < TEXELS; ++i) {
            const u16 sum = u16(weights[i] * texels.channels[c][i] + (255 - weights[i]) * result.channels[c][i]);
            result.channels[c][i] = u16(sum * 258u >> 16);      // about sum / 255
        }
}

} // namespace

// Makes sure that the first colour is the larger one. Otherwise, DXT1 would make one of the four colours transparent.
static TrnDxtBlock MakeOpaqueDxt1(const TrnDxtBlock& block) {
    if (block.color0 == block.color1)
        return {block.color0, block.color1, 0};
    return block.color0 > block.color1 ? block : SwapColors(block);
}

TrnDxtBlock TrnDxtComposite(std::span<const TrnLayerBlock* const> layers) {
    size_t lowest = layers.size() - 1;            // the highest opaque layer hides those below
    while (lowest > 0 && layers[lowest]->weights != OPAQUE)
        --lowest;
    const auto layersAbove = layers.subspan(lowest + 1);
    if (std::ranges::none_of(layersAbove, [](const TrnLayerBlock* layer) { return layer->weights != 0; }))
        return MakeOpaqueDxt1(layers[lowest]->color);
    Texels result = Decode(layers[lowest]->color);
    for (const TrnLayerBlock* layer : layersAbove)
        if (layer->weights)
            BlendLayer(*layer, result);
    return Encode(result);
}

// Returns the average of four texels in a square, of which `topLeft` is the first. The result is rounded to the nearest
// value: rounding down would make each smaller level of the texture a little darker.
static u16 AverageSquare(const u16* topLeft) {
    constexpr u32 blockSide = 4;
    const u16* bottomLeft = topLeft + blockSide;
    return u16((topLeft[0] + topLeft[1] + bottomLeft[0] + bottomLeft[1] + 2) / 4);
}

TrnDxtBlock TrnDxtHalve(const TrnDxtBlock (&blocks)[4]) {
    constexpr u32 blockSide = 4;
    Texels texels;
    for (u32 block = 0; block < 4; ++block) {
        const Texels source = Decode(blocks[block]);
        const u32 left = block % 2 * 2, top = block / 2 * 2;    // the quarter of the result that this block becomes
        for (u32 c = 0; c < 3; ++c)
            for (u32 y = 0; y < 2; ++y)
                for (u32 x = 0; x < 2; ++x)
                    texels.channels[c][(top + y) * blockSide + left + x] =
                        AverageSquare(source.channels[c] + 2 * y * blockSide + 2 * x);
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
