#pragma once
#include "Engine/Graphics/GrTypes.h"

// Settings for the materials of all models. MdlApi.h has functions for the appearance of a single model.

// Makes the materials of models brighter, for some maps and the character selection. Only affects models that are
// created later. Returns the previous setting.
bool ModelSetAltMaterials(bool isEnabled);
bool ModelGetAltMaterials();
// While this is on, drawing waits for textures that are being loaded, so that models appear immediately. Calls are
// counted: call it with false as often as with true.
void ModelForceImmediateMaterials(bool isForced);

HGrTexture ModelCreateWhiteTexture(u32 textureFlags);
