#pragma once
#include "Engine/Graphics/GrTypes.h"

// What developers can have shown on the current map. Each of these switches it on, and off again.

void MapToggleTerrainDisplay();                   // the borders of the ground's chunks
void MapTogglePathDisplay();                      // ground on which one can't walk turns red
void MapSetPathDebugDisplay(GrColor color);       // the walls of where one can walk, and the obstacles
void MapCyclePropDisplayMode();                   // through five views of what the props are made of, and back
void MapToggleOccluderDisplay();                  // only tells the log that it is not to be had
