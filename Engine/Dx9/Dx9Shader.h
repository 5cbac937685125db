#pragma once
#include "Engine/Dx9/Dx9ShaderCache.h"
#include "Engine/Dx9/Dx9State.h"
#include "Engine/Graphics/GrMatWrite.h"

#include <memory>

// A material, prepared for the device when it is first drawn: a list of passes with their states and shaders. The
// passes come from the shaders in the material's file, if it has any that the device supports. Otherwise, they use
// texture stages.

struct Dx9Pass {
    struct Stage {
        s32 texture = -1;                         // index in the texture set, -1 for none
        Dx9StateSet states, samplers;
    };

    u32 flags = 0;                                // Dx9PassFlags
    Dx9StateSet renderStates;
    std::vector<Stage> stages;
    Dx9ProgramRef pixelProgram;                   // null: use texture stages
    Dx9ProgramRef vertexProgram;                  // null: generate a shader from the following fields
    s32 storedProgram = -1;                       // id of a program that the generated shader includes, -1 for none
    bool needsShader = true;                      // false if the fixed-function pipeline can replace the shader
    u32 outputs = 0;                              // Dx9ShaderOutputs

    // Texture coordinates, by stage.
    u8  texWordCount = 0;
    u32 texWords[DX9_MAX_TEX_WORDS] = {};         // Dx9TexWord
    s32 transforms[DX9_MAX_TEX_WORDS] = {};       // index of the model's texture transform, -1 for none
    bool isCameraSpace[DX9_MAX_TEX_WORDS] = {};
    u32 bumpStages = 0;                           // bit n: transform n rotates and scales the bump vectors of stage n
};

struct Dx9Material {
    std::vector<Dx9Pass> passes;                  // empty if the device can't draw the material
};

// The device's current shader constants. Bones, which come after these registers, are always sent.
struct Dx9Constants {
    static constexpr u32 PIXEL_COUNT = 8;
    f32 vertex[DX9_BONE_REGISTER][4] = {};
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
void Dx9ResendConstants(DdiDeviceContext& context);           // call after a reset, which clears them

// The player's settings for texture filtering.
struct Dx9Filtering {
    bool isTrilinear, isAnisotropic;
    u32  maxAnisotropy;                           // 0 if the device doesn't support it
};
Dx9Filtering Dx9GetFiltering(const DdiDeviceContext& context);

// Create a material's passes, either from the shaders in its file or from texture stages. The first function returns no
// passes if the file has no shaders for this device.
std::vector<Dx9Pass> Dx9ShaderBinaryCreate(DdiDeviceContext& context, u32 materialId);
std::vector<Dx9Pass> Dx9ShaderStageCreate(DdiDeviceContext& context, u32 materialId);
