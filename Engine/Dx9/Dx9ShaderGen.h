#pragma once
#include "Engine/Graphics/GrFvf.h"

#include <vector>

// Writes the vertex shader that a draw needs: position, light, texture coordinates and fog.

// The constants that the back end sets by itself. Those with a count hold one matrix row or light in each register.
enum Dx9Constant : u32 {
    DX9_PROJECTION = 0,
    DX9_VIEW = 1,
    DX9_VIEW_PROJ = 2,
    DX9_WORLD = 3,
    DX9_WORLD_VIEW = 4,
    DX9_WORLD_VIEW_PROJ = 5,
    DX9_LIGHT_AMBIENT = 6,
    DX9_LIGHT_DIR_DIFFUSE = 7,        // 8 lights
    DX9_LIGHT_DIR_DIR = 15,
    DX9_LIGHT_PT_DIFFUSE = 23,        // w: range
    DX9_LIGHT_PT_POS = 31,            // w: brightness at distance 1
    DX9_TEX_TRANS = 39,               // 8 texture stages
    DX9_CAMERA_POSITION = 47,
    DX9_MODEL_COLOR = 48,
    DX9_TIME = 49,
    DX9_HAZE_COLOR = 50,
    DX9_HAZE_HEIGHT = 51,
    DX9_HAZE_PARAMS = 52,
    DX9_BONES = 53,
    DX9_CONSTANTS = 54,               // ids from here on are the materials' named constants
};
inline constexpr u32 DX9_LIGHTS_OF_A_KIND = 8;

// Bones have the registers from here on; three for each.
inline constexpr u32 DX9_BONE_REGISTER = 53;

struct Dx9ConstantBinding {
    u32 id;                           // Dx9Constant, or DX9_CONSTANTS + a named constant
    u16 first, count;                 // registers
    bool operator==(const Dx9ConstantBinding&) const = default;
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

enum class Dx9Fog : u8 { Plain, Haze, None };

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
inline constexpr u32 DX9_TEX_WORDS = 7;

struct Dx9ShaderKey {
    FvfWord format = 0;
    u32     outputs = 0;              // Dx9ShaderOutputs
    u8      directionalLights = 0, pointLights = 0;
    Dx9Fog  fog = Dx9Fog::Plain;
    u8      wordCount = 0;
    u32     words[DX9_TEX_WORDS] = {};
    s32     storedProgram = -1;

    bool operator==(const Dx9ShaderKey&) const = default;
};

// A program that leaves parts of its work to the generator.
struct DxStoredProgram {
    // Instructions. A word follows with a bit for each temporary that the program needs; then, but for the texture
    // coordinates, the register to write.
    enum Macro : u32 { FOG = 0xF000, COORDINATES, WORLD_POSITION, WORLD_NORMAL };
    static constexpr u32 LITERAL = 0xFFFFFFFF;
    struct Constant {
        u32 id;                       // as in a binding, or LITERAL
        u32 rows = 1, row = 0;
        f32 values[4] = {};           // of a literal
    };

    std::vector<u32> code;            // without version and end
    std::vector<Constant> constants;  // by the number that they have in the code
};

// False when the constants don't fit: with fewer lights they may.
bool Dx9ShaderGenerate(const Dx9ShaderKey& key, u32 boneCount, std::vector<u32>& tokens,
                       std::vector<Dx9ConstantBinding>& bindings, const DxStoredProgram* stored = nullptr);
