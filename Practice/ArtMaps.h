#pragma once
#include "Practice/Content.h"

// Adds the compass and the icons of the maps.
void ContentAddMapArt(std::vector<ContentFile>& files);
// Adds the images of the continents that the practice maps are on.
void ContentAddContinent(std::vector<ContentFile>& files);
void ContentAddBookArt(std::vector<ContentFile>& files);
// Adds the images for scores, battles and tournaments.
void ContentAddMatchArt(std::vector<ContentFile>& files);

constexpr u32 ART_MARKER_WELL = 918'002;          // 32 x 32

// Returns a height from 0 to 1 on smooth hills that are about one unit wide. Each further octave adds hills of half the
// size. The hills repeat after `period` units.
f32 ArtNoise(f32 x, f32 y, u32 octaves, u32 period = 1 << 16);
