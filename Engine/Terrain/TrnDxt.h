#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Lays ground textures over each other while they stay compressed. Speed counts for more than the last shade here:
// the ends of a block's palette are simply its darkest and its brightest texel.

struct TrnDxtBlock {                              // DXT1, always read with four colours
    u16 color0, color1;
    u32 indices;
    bool operator==(const TrnDxtBlock&) const = default;
};
struct TrnLayerBlock {                            // DXT3
    u64 weights;
    TrnDxtBlock color;
};
static_assert(sizeof(TrnDxtBlock) == 8 && sizeof(TrnLayerBlock) == 16);

// The lowest first; it covers everything, whatever its weights.
TrnDxtBlock TrnDxtComposite(std::span<const TrnLayerBlock* const> layers);
// Two by two blocks, row after row, into one
TrnDxtBlock TrnDxtHalve(const TrnDxtBlock (&blocks)[4]);
TrnLayerBlock TrnDxtTurn(const TrnLayerBlock& block);           // by half a turn
