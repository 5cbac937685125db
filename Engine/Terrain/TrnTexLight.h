#pragma once
#include "Engine/Terrain/TrnCodec.h"
#include "Engine/Terrain/TrnMap.h"
#include "Engine/Terrain/TrnTexFile.h"

// How much sunlight reaches the ground of a chunk. The light texture has 256 >> level pixels on each side. It combines
// the intensities at the vertices with the shadows.

constexpr u32 TRN_LIGHT_TEXTURE_SIDE = 256;

// Computes the pixels of these rows of cells. Without a mask, only cells that are completely in shadow are dark.
void TrnLightRender(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 level, u32 firstRow,
                    u32 endRow, std::span<u8> light);
// Returns a DXT5 image with all smaller levels. Its alpha channel contains the darkness. Overwrites `light`.
TrnImage TrnLightCompress(std::span<u8> light, u32 side);
