#pragma once
#include "Engine/Dx9/Dx9ShaderCache.h"

// Shaders that GrMaterialProgramCreate has stored. Only Direct3D 8 draws with them. In their code, the number of a
// constant is an index into a list of names, which has one name for each register. Inputs are numbered as in
// Direct3D8.h.

// Returns null if the device rejects the shader.
Dx9ProgramRef Dx8ProgramCreatePixel(DdiDeviceContext& context, u32 programId);

DxStoredProgram Dx8ProgramReadVertex(u32 programId);
