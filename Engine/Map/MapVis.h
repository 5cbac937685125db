#pragma once
#include "Engine/Map/MapQuery.h"

// What of the ground can be seen from the eye: see MapGetVisibilityBits.

void MapVisReset();                               // for another map
struct MapVisResult {
    bool hasChanged;
    bool isWaterVisible;
};
MapVisResult MapVisUpdate(const Rect& mapRect, const Vec3& eye, f32 waterHeight);
void MapVisMarkAllVisible();
