#pragma once
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrMatWrite.h"

#include <vector>

// Generates vertex shaders, which compute positions, lighting, texture coordinates and fog.

// Shader constants that the back end sets automatically. Some exist once for each light or texture stage, as the
// comments say. The enum then names only the first id, and the following ids belong to the others.
enum Dx9Constant : u32 {
    DX9_PROJECTION = 0,
    DX9_VIEW = 1,
    DX9_VIEW_PROJ = 2,
    DX9_WORLD = 3,
    DX9_WORLD_VIEW = 4,
    DX9_WORLD_VIEW_PROJ = 5,
    DX9_LIGHT_AMBIENT = 6,
    DX9_LIGHT_DIR_DIFFUSE = 7,        // 8 directional lights
    DX9_LIGHT_DIR_DIR = 15,
    DX9_LIGHT_PT_DIFFUSE = 23,        // 8 point lights; w: range
    DX9_LIGHT_PT_POS = 31,            // w: brightness at distance 1
    DX9_TEX_TRANS = 39,               // 8 texture stages
    DX9_CAMERA_POSITION = 47,
    DX9_MODEL_COLOR = 48,
    DX9_TIME = 49,
    DX9_HAZE_COLOR = 50,
    DX9_HAZE_HEIGHT = 51,
    DX9_FOG_PARAMS = 52,
    DX9_BONES = 53,
    DX9_BUILT_IN_COUNT = 54,          // ids from here on are named constants, which materials use
};
inline constexpr u32 DX9_MAX_LIGHTS_PER_TYPE = 8;

// The first register of the bone matrices. Each takes three registers.
inline constexpr u32 DX9_BONE_REGISTER = 53;

struct Dx9ConstantBinding {
    u32 id;                           // Dx9Constant, or DX9_BUILT_IN_COUNT + id of a named constant
    u16 first, count;                 // registers
    bool operator==(const Dx9ConstantBinding&) const = default;
};

enum class Dx9Fog : u8 { Plain, Haze, None };

inline constexpr u32 DX9_MAX_TEX_WORDS = 7;

// Everything that a generated shader depends on.
struct Dx9ShaderKey {
    FvfWord format = 0;
    u32     outputs = 0;              // Dx9ShaderOutputs
    u8      directionalLights = 0, pointLights = 0;           // number of lights
    Dx9Fog  fog = Dx9Fog::Plain;
    u8      texWordCount = 0;
    u32     texWords[DX9_MAX_TEX_WORDS] = {};                 // Dx9TexWord, by texture stage
    s32     storedProgram = -1;       // id, -1 for none

    bool operator==(const Dx9ShaderKey&) const = default;
};

// A stored vertex shader. The generator replaces the macros in it with code for the current vertices and fog.
struct DxStoredProgram {
    // A macro is followed by a bit mask of the temporary registers that the program uses, and by the register for the
    // result. COORDINATES has no result register.
    enum Macro : u32 { FOG = 0xF000, COORDINATES, WORLD_POSITION, WORLD_NORMAL };
    static constexpr u32 LITERAL = 0xFFFFFFFF;
    struct Constant {
        u32 id;                       // as in Dx9ConstantBinding, or LITERAL
        u32 rows = 1, row = 0;        // of a matrix: the number of its rows, and which one this is
        f32 values[4] = {};           // of a literal
    };

    std::vector<u32> code;            // without the version and end tokens
    std::vector<Constant> constants;  // by their number in the code
};

// Returns false if the constants need too many registers. The caller can try again with fewer lights.
bool Dx9ShaderGenerate(const Dx9ShaderKey& key, u32 maxBones, std::vector<u32>& tokens,
                       std::vector<Dx9ConstantBinding>& bindings, const DxStoredProgram* stored = nullptr);
