#pragma once
#include "Engine/Map/MapData.h"
#include "Engine/Model/MdlCollide.h"
#include "Practice/Meadow.h"

// The models of the practice maps: props, and plants that the client distributes by itself.

// Props, in the order in which the chunks of the maps refer to them.
enum WorldModel : u32 { FIR = 940'041, OAK, ROCK, HUT, WELL, GREAT_HALL, BRIDGE, LAMP, MODELS_END };
enum WorldPlant : u32 { GRASS = 940'051, FLOWERS, BUSH, SAPLING, LILY, PLANTS_END };

// `walls` and `roof` are the distances of their corners from the middle. `eaves` and `top` are heights.
struct WorldHouse { u32 sides; f32 walls, roof, eaves, top; };
constexpr WorldHouse HUT_FORM = {4, 118, 135, 98, 205}, HALL_FORM = {8, 250, 290, 150, 330};
constexpr f32 LAMP_HEIGHT = 92;

// The outline that blocks characters, including space for their own width, and the shapes that throw a prop's shadow.
struct WorldObstacle { u32 corners; f32 radius; std::vector<MeadowShadow> shadows; };
const WorldObstacle& WorldGetObstacle(u32 model);
// Returns the outlines of the bridge for paths: one on the ground around it, and one of its surface. They are linked at
// both ends.
std::vector<ModelCollisionPoint> WorldOutlineBridge();

void WorldAddModels(std::vector<ContentFile>& files);
