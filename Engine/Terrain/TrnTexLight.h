#pragma once
#include "Engine/Terrain/TrnCodec.h"
#include "Engine/Terrain/TrnMap.h"
#include "Engine/Terrain/TrnTexFile.h"

// How much of the sun reaches the ground of a chunk: a picture of 256 >> detail bytes either way, from the intensities
// of the vertices and the shadows.

constexpr u32 TRN_LIGHT_SIDE = 256;

// Renders these rows of cells. Without a mask there are only the cells that lie wholly in shadow.
void TrnLightRender(const TrnMap& map, const TrnVertex& chunk, const TrnShadowMask* mask, u32 detail, u32 firstRow,
                    u32 endRow, std::span<u8> light);
// DXT5 with all levels, whose alpha is the darkness. The light is used up.
TrnImage TrnLightCompress(std::span<u8> light, u32 side);
