#pragma once
#include "Engine/Graphics/GrTypes.h"

// Settings for the materials of all models. MdlApi.h has functions for the appearance of a single model.

// Makes materials brighter, which some maps and the character selection need. Only affects models that are created
// later. Returns the previous setting.
bool ModelSetAltMaterials(bool on);
bool ModelGetAltMaterials();
// While this is on, drawing waits for textures that are being loaded, so that models appear immediately. Calls are
// counted: call it with false as often as with true.
void ModelForceImmediateMaterials(bool on);

HGrTexture ModelCreateWhiteTexture(u32 textureFlags);
