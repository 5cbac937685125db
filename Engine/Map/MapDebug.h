#pragma once
#include "Engine/Graphics/GrTypes.h"

// Debug overlays on the current map. Each function shows its overlay, or hides it if it is visible.

void MapToggleTerrainDisplay();                   // borders of the terrain's chunks
void MapTogglePathDisplay();                      // shows ground that isn't walkable in red
void MapSetPathDebugDisplay(GrColor color);       // also a toggle: walls around the walkable areas, and obstacles
void MapCyclePropDisplayMode();                   // cycles through five displays of the props' structure
void MapToggleOccluderDisplay();                  // only logs that it isn't available
