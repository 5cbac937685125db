#pragma once
#include "Engine/Model/MdlApi.h"

// Displays for developers

enum ModelMaterialMode : u32 {
    MODEL_MATERIALS_NORMAL,
    MODEL_MATERIALS_MIP_LEVELS,       // each level of a texture in another colour
    MODEL_MATERIALS_PART_COUNT,       // white to red by the number of parts
};
void ModelSetMaterialMode(HModel model, u32 mode);

enum ModelOverlay : u32 {
    MODEL_OVERLAY_NONE,
    MODEL_OVERLAY_SHAPES,             // obstacles for the camera and characters
    MODEL_OVERLAY_WALLS,
    MODEL_OVERLAY_SHAPES_AND_WALLS,
    MODEL_OVERLAY_OUTLINES,
    MODEL_OVERLAY_SIZE = 7,
    MODEL_OVERLAY_SECOND_SIZE,
    MODEL_OVERLAY_ORIGIN,
};
bool ModelSetDebugOverlay(HModel model, u32 overlay);           // returns false if there is no such overlay
