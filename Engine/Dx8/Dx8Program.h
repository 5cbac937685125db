#pragma once
#include "Engine/Dx9/Dx9ShaderCache.h"

// The programs of GrMaterialProgramCreate, which only Direct3D 8 draws with. Their code names each constant by its
// place in a list of names, one name for each register; inputs are numbered as in Direct3D8.h.

Dx9ProgramRef Dx8ProgramCreatePixel(DdiDeviceContext& context, u32 programId);            // null: refused
DxStoredProgram Dx8ProgramReadVertex(u32 programId);
