#pragma once
#include "Engine/Map/MapData.h"
#include "Practice/WorldPlaces.h"

// What stands and grows on a place, its terrain and where one can walk there, by MapVariant

struct WorldLand { TArray<u8> props[3], zones[3], terrain[3], paths[3]; };
const WorldLand& WorldGetLand(const WorldPlace& place);
TArray<u8> WorldWriteOutlines(const WorldPlace& place);         // of what nobody walks through

// The files that the chunks of plants and props name
const MapNames& WorldGetPlantFiles();
MapNames WorldListFiles(u32 first, u32 end);                    // in the order of their numbers
