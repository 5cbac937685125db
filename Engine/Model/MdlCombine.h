#pragma once
#include "Engine/Model/MdlData.h"

// Dresses a skeleton with parts from several files, as if they were one: equal materials become one, the seams between
// parts are welded, and bones that nothing needs are left out. The geometry is empty before but for its flags; the
// definition is a clone. A part that doesn't fit is left out, and its class flags are 0.
void MdlCombineModel(ModelGeometry& out, std::span<const MdlRef<ModelGeometry>> parts, ModelDefinition& definition,
                     const bool (&hasOverride)[MODEL_TEXTURE_SLOTS], u32* classFlags);
