#pragma once
#include "Engine/Dx9/Dx9ShaderCache.h"

// Shaders that GrMaterialProgramCreate has stored. Only Direct3D 8 draws with them. Instead of the register numbers of
// constants, their code has indices into the program's list of constant names. Inputs are numbered as in Direct3D8.h.

// Returns null if the device rejects the shader.
Dx9ProgramRef Dx8ProgramCreatePixel(DdiDeviceContext& context, u32 programId);

DxStoredProgram Dx8ProgramReadVertex(u32 programId);
