#pragma once
#include "Engine/Model/MdlData.h"

// Combines parts from several files with a skeleton: identical materials are merged, seams between parts are welded,
// and unused bones are removed. `out` has to be empty except for its flags. `definition` is changed, so it has to be a
// copy of the shared one (ModelDefinition::Clone). If a part doesn't fit, it is left out, and its class flags are 0.
void MdlCombineModel(ModelGeometry& out, std::span<const MdlRef<ModelGeometry>> parts, ModelDefinition& definition,
                     const bool (&hasOverride)[MODEL_TEXTURE_SLOTS], u32* classFlags);
