#pragma once
#include "Engine/Model/MdlData.h"

// Combines parts from several files with a skeleton: identical materials are merged, seams between parts are welded,
// and unused bones are removed. `out` has to be empty except for its flags, and `definition` a clone. If a part doesn't
// fit, it is left out, and its class flags are 0.
void MdlCombineModel(ModelGeometry& out, std::span<const MdlRef<ModelGeometry>> parts, ModelDefinition& definition,
                     const bool (&hasOverride)[MODEL_TEXTURE_SLOTS], u32* classFlags);
