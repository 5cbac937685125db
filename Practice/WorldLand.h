#pragma once
#include "Engine/Map/MapData.h"
#include "Practice/WorldPlaces.h"

// The terrain, props, plants and walkable areas of a practice map, as chunks of the map's file.

struct WorldLand { TArray<u8> props, zones, terrain, paths; };
WorldLand WorldMakeLand(const WorldPlace& place);
// Returns the outlines that block characters.
TArray<u8> WorldWriteOutlines(const WorldPlace& place);

// The files of plants and props, in the order in which their chunks refer to them.
const MapNames& WorldGetPlantFiles();
// Returns the names of the files from `first` up to, but not including, `end`.
MapNames WorldListFiles(u32 first, u32 end);
