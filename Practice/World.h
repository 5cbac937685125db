#pragma once
#include "Practice/Content.h"

// The practice map: a village green of two by two blocks under a summer sky.
constexpr u32 WORLD_MAP = 266036;
constexpr f32 WORLD_GROUND = -100;                // up is negative
void ContentAddWorld(std::vector<ContentFile>& files);
// The map as it would be shipped, for tests: the client has to bloat it.
std::vector<u8> WorldWriteShipped();
