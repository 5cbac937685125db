#pragma once
#include "Practice/Content.h"

// The compass, the signs of the maps, and the continent on which the practice ground lies.
void ContentAddMapArt(std::vector<ContentFile>& files);
void ContentAddContinent(std::vector<ContentFile>& files);
void ContentAddBookArt(std::vector<ContentFile>& files);
void ContentAddMatchArt(std::vector<ContentFile>& files);         // scores, battles and tournaments

constexpr u32 ART_MARKER_WELL = 918'002;          // 32 x 32

// Smooth hills from 0 to 1, about one unit wide, with ever smaller ones on them. They repeat after `period` units.
f32 ArtNoise(f32 x, f32 y, u32 octaves, u32 period = 1 << 16);
