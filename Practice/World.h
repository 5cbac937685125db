#pragma once
#include "Base/rtl/Math.h"
#include "Practice/Content.h"

// The practice map: a village green of two by two blocks under a summer sky.
constexpr u32 WORLD_MAP = 266036;
constexpr f32 WORLD_GROUND = -100;                // of the green, level for 900 units around 0, 0; up is negative
constexpr Vec2 WORLD_HUTS[] = {{-560, 420}, {430, 640}, {-150, 1050}};
void ContentAddWorld(std::vector<ContentFile>& files);
// For tests: the map as it would be shipped, which the client has to bloat, and the map under water. Still water shows
// the pictures of ContentAddWaves.
std::vector<u8> WorldWriteShipped();
std::vector<u8> WorldWriteFlooded(f32 level, bool isStill = false);
void ContentAddWaves(std::vector<ContentFile>& files);
