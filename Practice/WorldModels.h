#pragma once
#include "Engine/Map/MapData.h"
#include "Engine/Model/MdlCollide.h"
#include "Practice/Meadow.h"

// The models of the practice maps: what is placed there, and what grows by itself.

// In the order in which the maps' chunks name them
enum WorldModel : u32 { FIR = 940'041, OAK, ROCK, HUT, WELL, GREAT_HALL, SOLIDS_END, BRIDGE = SOLIDS_END, LAMP,
                        MODELS_END };
enum WorldPlant : u32 { GRASS = 940'051, FLOWERS, BUSH, SAPLING, LILY, PLANTS_END };

// Their corners lie this far from the middle.
struct WorldHouse { u32 sides; f32 walls, roof, eaves, top; };
constexpr WorldHouse HUT_FORM = {4, 118, 135, 98, 205}, HALL_FORM = {8, 250, 290, 150, 330};
constexpr f32 LAMP_HEIGHT = 92;

// What nobody walks through, with room for the walker, and what throws its shadow
struct WorldObstacle { u32 corners; f32 radius; std::vector<MeadowShadow> shades; };
const WorldObstacle& WorldGetObstacle(u32 model);
ModelCollisionShapes WorldListSolids(u32 model);
// Around it on the ground and around its surface, joined at both ends
std::vector<ModelCollisionPoint> WorldOutlineBridge();

void WorldAddModels(std::vector<ContentFile>& files);
