#pragma once
#include "Engine/Dx9/Dx9ShaderCache.h"
#include "Engine/Dx9/Dx9State.h"
#include "Engine/Graphics/GrMatWrite.h"

#include <memory>

// Materials as the device draws them: passes with their states and shaders, made when a material is first drawn. A
// material file may bring programs for some of the device's abilities; all others are drawn by texture stages.

struct Dx9Pass {
    struct Stage {
        s32 texture = -1;             // in the texture set
        Dx9StateSet states, samplers;
    };

    u32 flags = 0;
    Dx9StateSet renderStates;
    std::vector<Stage> stages;
    Dx9ProgramRef pixelProgram;       // null: texture stages
    Dx9ProgramRef vertexProgram;      // null: generated from what follows
    s32 storedProgram = -1;           // a vertex program that the generated shader is made around
    bool needsShader = true;          // false: texture stages can make its coordinates and colours alone
    u32 outputs = 0;                  // Dx9ShaderOutputs

    // Texture coordinates
    u8  wordCount = 0;
    u32 words[DX9_TEX_WORDS] = {};    // Dx9TexWord
    s32 transforms[DX9_TEX_WORDS] = {};           // of the model, -1 none
    bool isCameraSpace[DX9_TEX_WORDS] = {};
    u32 bumpStages = 0;               // bit n: transform n turns the bump vectors of stage n
};

struct Dx9Material {
    std::vector<Dx9Pass> passes;      // empty: can't be drawn
};

struct Dx9Constants {
    static constexpr u32 PIXEL_COUNT = 8;
    f32 vertex[DX9_BONE_REGISTER][4] = {};        // what the device holds; the bones behind it are always sent
    f32 pixel[PIXEL_COUNT][4] = {};
};

const Dx9Material& Dx9GetMaterialShader(DdiDeviceContext& context, u32 materialId);
u32  Dx9ValidateMaterial(DdiDeviceContext& context, u32 materialId);
void Dx9ReleaseMaterialShader(DdiDeviceContext& context, u32 materialId);
void Dx9ReleaseMaterialShaders(DdiDeviceContext& context);

void Dx9ApplyPass(DdiDeviceContext& context, const Dx9Pass& pass);
void Dx9SetPixelShader(DdiDeviceContext& context, IDirect3DPixelShader9* shader);

void Dx9SetVertexConstants(DdiDeviceContext& context, u32 first, u32 count, const f32* values);
void Dx9SetPixelConstant(DdiDeviceContext& context, u32 index, const f32* value);
void Dx9ResetConstants(DdiDeviceContext& context);            // the device forgot them

// What the player wants of textures in the distance.
struct Dx9Filtering {
    bool isTrilinear, isAnisotropic;
    u32  anisotropy;                  // at most, 0 for none
};
Dx9Filtering Dx9GetFiltering(const DdiDeviceContext& context);

// The two ways to make a material's passes. The first gives none when the material has no programs for the device.
std::vector<Dx9Pass> Dx9ShaderBinaryCreate(DdiDeviceContext& context, u32 materialId);
std::vector<Dx9Pass> Dx9ShaderStageCreate(DdiDeviceContext& context, u32 materialId);
