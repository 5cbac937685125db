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

// The end of a vertex program that makes its own fog and haze, as generated ones do. r2 is the place in the world.
inline constexpr char GR_MAT_FOG_TEXT[] = R"(
    dp4 r0.w, r2, c20
    mad r0.x, -r0.w, c16.z, c16.w
    mad r0.y, -r2.z, c17.z, c17.w
    sge r0.z, r0.w, r0.w
    mad r0.z, -r0.w, c17.y, r0.z
    min r0.x, r0.x, r0.y
    max oFog, r0.x, r0.z
)";
inline constexpr GrMatWriteConstant GR_MAT_FOG_CONSTANTS[] = {
    {"grHazeParams", 16, 1}, {"grHazeHeight", 17, 1}, {"grView", 18, 3}};

struct GrMatWriteStage {
    u32 texture = 0;
    GrMatWriteStates samplers;
};

// What the shaders and states of a pass are made from
enum Dx9PassFlags : u32 {
    DX9_PASS_NO_COLOR = 0x4,
    DX9_PASS_ALPHA_ONLY = 0x8,
    DX9_PASS_LESS_EQUAL = 0x10,       // a later pass that doesn't lie on the first one
    DX9_PASS_NO_DEPTH_TEST = 0x20,
    DX9_PASS_NO_DEPTH_WRITE = 0x40,
    DX9_PASS_FOG_BLACK = 0x80,        // fog that fits the blending; without one of these: the device's colour
    DX9_PASS_FOG_GREY = 0x100,
    DX9_PASS_FOG_WHITE = 0x200,
    DX9_PASS_BUMP = 0x400,
    DX9_PASS_TRANSFORMS = 0x800,
};

// What the shader makes of its lights.
enum Dx9ShaderOutputs : u32 {
    DX9_OUT_COLOR = 0x1,
    DX9_OUT_SECOND_COLOR = 0x2,       // all but the first directional light, with the ambient
    DX9_OUT_VIEW_ANGLE = 0x4,         // faces that look away from the eye get less
    DX9_OUT_WRAP = 0x8,               // light reaches round to the back
    DX9_OUT_HALVE = 0x10,
    DX9_OUT_FROM_FILES = 0x1F,
    DX9_OUT_ALL_AND_SHADE = 0x20,     // all light in the first colour; in the second, all that isn't directional
    DX9_OUT_FAR_PLANE = 0x40,         // the vertex lies behind everything
};

// How a texture coordinate is made.
enum Dx9TexWord : u32 {
    DX9_TEX_SOURCE = 0xF,             // a set of the vertex up to 7, or:
    DX9_TEX_EYE = 8,
    DX9_TEX_HALF = 9,
    DX9_TEX_LIGHT = 10,
    DX9_TEX_NORMAL = 11,
    DX9_TEX_POSITION = 12,
    DX9_TEX_DEPTH = 13,
    DX9_TEX_TANGENT_SPACE = 0x10,     // without one of these: object space
    DX9_TEX_VIEW_SPACE = 0x20,
    DX9_TEX_WORLD_SPACE = 0x30,
    DX9_TEX_SPACE = 0xF0,
    DX9_TEX_VECTOR = 0xFF,            // source and space
    DX9_TEX_PROJECTED = 0x100,
    DX9_TEX_THREE = 0x200,            // components
    DX9_TEX_SCREEN = 0x400,
    DX9_TEX_REFLECTED = 0x2000,
    DX9_TEX_TRANSFORM_2D = 0x8000,
    DX9_TEX_TRANSFORM_3D = 0x10000,
    DX9_TEX_TO_COLOR = 0x20000,
    DX9_TEX_REVERSED = 0x40000,       // colours only
    DX9_TEX_NONE = 0xFFFFFFFF,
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
    u16 flags = 0;                                // as material files have them
    u16 cubes = 0;                                // bit n: texture n is a cube
    u32 textureMasks[4] = {~0u, ~0u, ~0u, ~0u};   // which textures each shader level needs
    std::vector<GrMatWriteLayer> layers;
    std::vector<GrMatWriteTechnique> techniques;
};

std::vector<u8> GrMaterialWriteData(const GrMatWriteDesc& desc);
