#pragma once
#include "Practice/Content.h"

// The pictures of the practice maps: sky and water, what grows, and the one that all props are painted from.

// In the order in which the maps' chunks name them
enum WorldPicture : u32 { SKY_PICTURE = 940'031, HIGH_CLOUDS, SUN, CLOUDS, PROP_IMAGE, GRASS_PICTURE, FLOWER_PICTURE,
                          FOAM_PICTURE, WATER_PICTURE };
constexpr u32 FIRST_WAVE = 940'061, WAVES = 32;   // painted water, for still ponds
constexpr u32 RIPPLES = 940'098;                  // the slopes of wet sand
constexpr u32 GLOW = 940'099;                     // around lamps

enum WorldColumn : u32 { NEEDLES, LEAVES, BARK, STONE, PLASTER, ROOF, DARK, WATER, FLAME };   // of the props' picture
constexpr f32 WORLD_COLUMNS = 16;

void WorldAddPictures(std::vector<ContentFile>& files);
// Light that plays on still water, the same again at opposite edges and after the last picture
void WorldAddWaves(std::vector<ContentFile>& files);
