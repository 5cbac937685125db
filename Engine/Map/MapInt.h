#pragma once
#include "Engine/Map/MapData.h"

MapRecord* MapGetCurrent();                       // of this thread's context, or null
void MapOverlayDraw(MapOverlayList& list, f32 seconds, std::vector<HGrModel>& models);
