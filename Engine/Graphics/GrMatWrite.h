#pragma once
#include "Base/rtl/Types.h"

#include <utility>
#include <vector>

// Material data made by the program itself: layers for any device, and techniques with shaders for those that have
// them. GrMaterialCreateFromData takes it. GrMatData.cpp and Dx9ShaderBinary.cpp, which read it, tell its form.

struct GrMatWriteLayer {
    u32 op = 0;
    s32 texArray = 0;                             // vertex set, or GR_TEXARRAY_...
    s32 transform = -1;
    u32 flags = 0;                                // as material files count them
    s32 texture = 0;
};

using GrMatWriteStates = std::vector<std::pair<u32, u32>>;    // Direct3D's states and their values

struct GrMatWriteConstant { const char* name; u16 first, count; };        // registers
struct GrMatWriteProgram {
    const char* text = nullptr;                   // for GrAsmShader
    std::vector<GrMatWriteConstant> constants;
};

struct GrMatWriteStage {
    u32 texture = 0;
    GrMatWriteStates samplers;
};
struct GrMatWritePass {
    std::vector<GrMatWriteStage> stages;
    GrMatWriteStates renderStates;
    GrMatWriteProgram pixel, vertex;              // without a vertex program one is generated from the rest:
    std::vector<u32> words;                       // Dx9TexWord, how each texture coordinate is made
    std::vector<u32> transforms;                  // for each word: an index, with 0x100 for bump vectors, or -1
    u32 outputs = 0;                              // Dx9ShaderOutputs
    u32 flags = 0;                                // Dx9PassFlags, with 1 and 2 for faces that are left out
};
struct GrMatWriteTechnique {
    const char* name;                             // "high", "medium" or "low"
    std::vector<GrMatWritePass> passes;
};

struct GrMatWriteDesc {
    u8  texArrayCount = 1, textureCount = 0, transformCount = 0;
    u8  sortOrder = 1;                            // as material files count them
    u16 flags = 0;                                // the same
    u16 cubes = 0;                                // bit n: texture n is a cube
    u32 textureMasks[4] = {~0u, ~0u, ~0u, ~0u};   // which textures each shader level needs
    std::vector<GrMatWriteLayer> layers;
    std::vector<GrMatWriteTechnique> techniques;
};

std::vector<u8> GrMaterialWriteData(const GrMatWriteDesc& desc);
