#pragma once
#include "Base/rtl/Types.h"

// Model effects change the materials of models (ModelAddEffect). One file defines them for all models.

// Loads the file from the archive, and another one from `path` for models that are read from disk. 0 and null load
// nothing.
void ModelEffectsLoadDefault(u32 fileId, const char16_t* path);
