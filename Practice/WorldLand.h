#pragma once
#include "Engine/Map/MapData.h"
#include "Practice/WorldPlaces.h"

// The terrain, props, plants and walkable areas of a practice map.

// The chunks of a map, by MapVariant.
struct WorldLand { TArray<u8> props[3], zones[3], terrain[3], paths[3]; };
const WorldLand& WorldGetLand(const WorldPlace& place);
// Returns the outlines that block characters.
TArray<u8> WorldWriteOutlines(const WorldPlace& place);

// The files of plants and props, in the order in which their chunks refer to them.
const MapNames& WorldGetPlantFiles();
// Returns the names of the files from `first` up to, but not including, `end`.
MapNames WorldListFiles(u32 first, u32 end);
