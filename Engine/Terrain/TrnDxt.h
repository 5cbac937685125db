#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Blends compressed ground textures. Speed matters more than exact colours here: the ends of a block's palette are
// simply its darkest and its brightest texel.

struct TrnDxtBlock {                              // DXT1, always decoded with four colours
    u16 color0, color1;
    u32 indices;
    bool operator==(const TrnDxtBlock&) const = default;
};
struct TrnLayerBlock {                            // DXT3
    u64 weights;                                  // the alpha values
    TrnDxtBlock color;
};
static_assert(sizeof(TrnDxtBlock) == 8 && sizeof(TrnLayerBlock) == 16);

// Blends the layers from the lowest to the highest. The lowest one is always opaque.
TrnDxtBlock TrnDxtComposite(std::span<const TrnLayerBlock* const> layers);
// Scales 2 x 2 blocks, which are listed row by row, down to one.
TrnDxtBlock TrnDxtHalve(const TrnDxtBlock (&blocks)[4]);
TrnLayerBlock TrnDxtRotate(const TrnLayerBlock& block);         // by half a turn
