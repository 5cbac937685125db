#pragma once
#include "Engine/Graphics/GrTypes.h"

// Switches for the materials of all models. What one model looks like is set in MdlApi.h.

// Brighter layers, as the map's settings and the pregame scene ask for. Holds for models made from then on; the result
// is what was set before.
bool ModelSetAltMaterials(bool on);
bool ModelGetAltMaterials();
// While on, models don't wait for textures that are only to be read. Counts: switch it off as often as on.
void ModelForceImmediateMaterials(bool on);

HGrTexture ModelCreateWhiteTexture(u32 textureFlags);
