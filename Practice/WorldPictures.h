#pragma once
#include "Practice/Content.h"

// The textures of the practice maps: the sky, water, plants, and one for all props.

// In the order in which the chunks of the maps refer to them.
enum WorldTexture : u32 { SKY_TEXTURE = 940'031, HIGH_CLOUDS, SUN, CLOUDS, PROP_IMAGE, GRASS_TEXTURE, FLOWER_TEXTURE,
                          FOAM_TEXTURE, WATER_TEXTURE };
constexpr u32 FIRST_WAVE = 940'061, WAVES = 32;   // textures of still water, shown one after the other
constexpr u32 RIPPLES = 940'098;                  // normal map of wet sand
constexpr u32 GLOW = 940'099;                     // the light around lamps

// The colours in the texture for props. Each has a column.
enum WorldColumn : u32 { NEEDLES, LEAVES, BARK, STONE, PLASTER, ROOF, DARK, WATER, FLAME };
constexpr f32 WORLD_COLUMNS = 16;

void WorldAddTextures(std::vector<ContentFile>& files);
// Adds the light on still water. The textures repeat at their edges, and the sequence repeats after the last one.
void WorldAddWaves(std::vector<ContentFile>& files);
