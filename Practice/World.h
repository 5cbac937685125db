#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Path/PathApi.h"
#include "Practice/Content.h"

// The practice maps: a village green of two by two blocks under a summer sky, the same ground as a town, a camp and a
// guild's hall, and a landing like it, where the sun sets over a lake.
constexpr u32 WORLD_MAP = 266036, LANDING_MAP = 940'040, TOWN_MAP = 940'901, CAMP_MAP = 940'902, HALL_MAP = 940'903;
constexpr f32 WORLD_GROUND = -100;                // of the green, level for 900 units around 0, 0; up is negative
constexpr f32 WORLD_EDGE = 2592;                  // so far one can go, to cliffs or into deep water
constexpr Vec2 WORLD_HUTS[] = {{-560, 420}, {430, 640}, {-150, 1050}};
constexpr f32 LANDING_WATER = -70, WADING_DEPTH = 50;
constexpr Vec2 LANDING_BRIDGE = {-800, -200};     // its middle; it leads to the west
constexpr Vec2 LANDING_ISLET = {LANDING_BRIDGE.x - 330, LANDING_BRIDGE.y};       // where mist lies
constexpr f32 BRIDGE_HALF_LENGTH = 150, BRIDGE_HALF_DECK = 60, BRIDGE_HALF_WIDTH = 50, BRIDGE_HEIGHT = 50;
void ContentAddWorld(std::vector<ContentFile>& files);
// Where one can walk, out of a map as the client has it. Null when it is none.
PathPtr WorldReadPaths(std::span<const u8> map);
// For tests: the map as it would be shipped, which the client has to bloat, and the map under water. Still water shows
// the pictures of WorldAddWaves.
std::vector<u8> WorldWriteShipped();
std::vector<u8> WorldWriteFlooded(f32 level, bool isStill = false);
std::vector<u8> WorldWriteOfType(u32 type);      // with half the light from type 3 on
