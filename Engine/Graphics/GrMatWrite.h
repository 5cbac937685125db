#pragma once
#include "Base/rtl/Types.h"

#include <utility>
#include <vector>

// Writes material data for GrMaterialCreateFromData. The data has layers, which every device can draw, and techniques
// for devices with shaders. GrMatData.cpp and Dx9ShaderBinary.cpp read it and describe its format.

struct GrMatWriteLayer {
    u32 op = 0;
    s32 texArray = 0;                             // texture coordinate set, or GR_TEXARRAY_...
    s32 transform = -1;
    u32 flags = 0;                                // as in material files
    s32 texture = 0;
};

using GrMatWriteStates = std::vector<std::pair<u32, u32>>;        // Direct3D states and their values

struct GrMatWriteConstant { const char* name; u16 first, count; };        // a range of registers
struct GrMatWriteProgram {
    const char* text = nullptr;                   // for GrAsmShader
    std::vector<GrMatWriteConstant> constants;
};

// The last instructions of a vertex program. They calculate fog and haze in the same way as the vertex programs that
// the renderer generates. r2 must contain the position in the world.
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

// Properties of a pass. Its shaders and render states are generated from them.
enum Dx9PassFlags : u32 {
    DX9_PASS_NO_COLOR = 0x4,
    DX9_PASS_ALPHA_ONLY = 0x8,
    DX9_PASS_LESS_EQUAL = 0x10,       // later pass: accept the same or a smaller depth, not only the same
    DX9_PASS_NO_DEPTH_TEST = 0x20,
    DX9_PASS_NO_DEPTH_WRITE = 0x40,
    DX9_PASS_FOG_BLACK = 0x80,        // a fog colour that suits the blending; otherwise the device's
    DX9_PASS_FOG_GREY = 0x100,
    DX9_PASS_FOG_WHITE = 0x200,
    DX9_PASS_BUMP = 0x400,
    DX9_PASS_TRANSFORMS = 0x800,
};

// The values that a vertex shader calculates from the lights.
enum Dx9ShaderOutputs : u32 {
    DX9_OUT_COLOR = 0x1,
    DX9_OUT_SECOND_COLOR = 0x2,       // ambient light and all but the first directional light
    DX9_OUT_VIEW_ANGLE = 0x4,         // less light on faces that are turned away from the camera
    DX9_OUT_WRAP = 0x8,               // light reaches around the edges
    DX9_OUT_HALVE = 0x10,
    DX9_OUT_FROM_FILES = 0x1F,
    DX9_OUT_ALL_AND_SHADE = 0x20,     // first colour: all light; second colour: without directional light
    DX9_OUT_FAR_PLANE = 0x40,         // the vertex is behind everything else
};

// How a texture coordinate is calculated.
enum Dx9TexWord : u32 {
    DX9_TEX_SOURCE = 0xF,             // 0 to 7: a set of the vertex; or one of the following
    DX9_TEX_EYE = 8,
    DX9_TEX_HALF = 9,
    DX9_TEX_LIGHT = 10,
    DX9_TEX_NORMAL = 11,
    DX9_TEX_POSITION = 12,
    DX9_TEX_DEPTH = 13,
    DX9_TEX_TANGENT_SPACE = 0x10,     // if none of these is set: object space
    DX9_TEX_VIEW_SPACE = 0x20,
    DX9_TEX_WORLD_SPACE = 0x30,
    DX9_TEX_SPACE = 0xF0,
    DX9_TEX_VECTOR = 0xFF,            // source and space
    DX9_TEX_PROJECTED = 0x100,
    DX9_TEX_THREE = 0x200,            // three components instead of two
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
    GrMatWriteProgram pixel, vertex;              // without a vertex program, one is generated from these:
    std::vector<u32> words;                       // Dx9TexWord of each texture coordinate
    std::vector<u32> transforms;                  // for each of them: an index, plus 0x100 for bump vectors; or -1
    u32 outputs = 0;                              // Dx9ShaderOutputs
    u32 flags = 0;                                // Dx9PassFlags; plus 1 to hide back faces, or 2 for front faces
};
struct GrMatWriteTechnique {
    const char* name;                             // "high", "medium" or "low"
    std::vector<GrMatWritePass> passes;
};

struct GrMatWriteDesc {
    u8  texArrayCount = 1, textureCount = 0, transformCount = 0;
    u8  sortOrder = 1;                            // as in material files
    u16 flags = 0;                                // as in material files
    u16 cubes = 0;                                // bit n: texture n is a cube
    u32 textureMasks[4] = {~0u, ~0u, ~0u, ~0u};   // the textures that each shader level needs
    std::vector<GrMatWriteLayer> layers;
    std::vector<GrMatWriteTechnique> techniques;
};

std::vector<u8> GrMaterialWriteData(const GrMatWriteDesc& desc);
