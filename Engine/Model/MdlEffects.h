#pragma once
#include "Base/rtl/Types.h"

// Model effects: what ModelAddEffect does to materials, as one file for all models tells it.

// Archive file 0 and a null path load nothing. The path is for models that are read from disk.
void ModelEffectsLoadDefault(u32 fileId, const char16_t* path);
