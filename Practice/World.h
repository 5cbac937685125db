#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Path/PathApi.h"
#include "Practice/Content.h"

// The practice maps: a village green, two terrain chunks wide and long, under a summer sky; a town, a camp and a guild
// hall on the same ground; and a landing with similar ground, where the sun sets over a lake.
constexpr u32 WORLD_MAP = 266036, LANDING_MAP = 940'040, TOWN_MAP = 940'901, CAMP_MAP = 940'902, HALL_MAP = 940'903;
constexpr f32 WORLD_GROUND = -100;                // of the green, which is level for 900 units; up is negative
constexpr f32 WORLD_EDGE = 2592;                  // characters can walk this far, up to cliffs or deep water
constexpr Vec2 WORLD_HUTS[] = {{-560, 420}, {430, 640}, {-150, 1050}};
constexpr f32 LANDING_WATER = -70, WADING_DEPTH = 50;
constexpr Vec2 LANDING_BRIDGE = {-800, -200};     // the middle of a bridge to the west
constexpr Vec2 LANDING_ISLET = {LANDING_BRIDGE.x - 330, LANDING_BRIDGE.y};       // an islet in the mist
constexpr f32 BRIDGE_HALF_LENGTH = 150, BRIDGE_HALF_DECK = 60, BRIDGE_HALF_WIDTH = 50, BRIDGE_HEIGHT = 50;
// Adds the maps with their models and textures.
void ContentAddWorld(std::vector<ContentFile>& files);
// Returns the walkable areas of a map, or null if the data isn't a map. The map has to be bloated (see
// Engine/Map/MapData.h).
PathPtr WorldReadPaths(std::span<const u8> map);

// For tests, these functions return WORLD_MAP and variants of it.
std::vector<u8> WorldWriteMap();
// Returns the map with water up to a level. Still water shows the textures of WorldAddWaves.
std::vector<u8> WorldWriteFlooded(f32 level, bool isStill = false);
// Returns the map with the given map type. From type 3 on, the client doubles the brightness of the light, so the map
// has half of it.
std::vector<u8> WorldWriteOfType(u32 type);
