#pragma once
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrMatWrite.h"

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

enum class Dx9Fog : u8 { Plain, Haze, None };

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
