#pragma once
#include "Engine/Graphics/GrTypes.h"

// Materials define how textures, colours and shaders are combined. Equal definitions are shared.

// How a layer is blended with the ones below it; the lowest layer is blended with the existing image. Material files
// also use values that have no name here (see STAGE_OPS in GrStage.cpp).
enum GrBlend : u32 {
    GR_BLEND_REPLACE = 0,
    GR_BLEND_ADD = 3,
    GR_BLEND_ADD_BY_ALPHA = 4,
    GR_BLEND_BY_ALPHA = 7,
    GR_BLEND_MODULATE = 13,
    GR_BLEND_MODULATE_2X = 14,                    // middle grey changes nothing
};
constexpr u32 GR_LAYER_CLAMPED = 0x180;           // a layer flag like those of GrStage.h: the texture doesn't repeat

enum GrMaterialFlag : u32 {
    GR_MATERIAL_NEEDS_TEXTURES = 0x2,             // not ready until all its textures are loaded
    GR_MATERIAL_NO_DEPTH_WRITE = 0x40,
    GR_MATERIAL_TWO_SIDED = 0x80,
    GR_MATERIAL_NO_FOG = 0x100,
    GR_MATERIAL_FLAT = 0x3E0,                     // for windows: no depth, two-sided, no fog, no anti-aliasing
};

// Each array has one entry per layer. `ops` contains GrBlend values, and `layerFlags` the GR_LAYER flags of GrStage.h.
// The last three arrays may be null, which means zeros. `flags` are GrMaterialFlag. If `sortOrder` is 0, the material
// chooses one.
HGrMaterial GrMaterialCreate(u32 layerCount, const HGrTexture* textures, const u32* ops, const u32* layerFlags,
                             const s32* texArrays, const s32* transforms, u32 flags, u32 sortOrder);

struct GrStageArrays {
    u32 passCount;
    const u32* passBlends;                        // one for each pass
    const u32* stagesPerPass;
    u32 stageCount;                               // sum of all passes; the arrays below have one entry per stage
    const u32* sourceMasks;
    const HGrTexture* textures;
    const u32* colorOps;
    const u32* alphaOps;
    const u32* stageFlags;
    const s32* texArrays;
    const s32* transforms;
};
HGrMaterial GrMaterialCreateFromStages(const GrStageArrays& stages, u32 flags, u32 sortOrder);

struct GrProgramArrays {
    u32 passCount;
    const HGrMaterialProgram* pixelPrograms;      // one for each pass
    const HGrMaterialProgram* vertexPrograms;     // null, or one for each pass (entries may be null)
    const u32* stagesPerPass;
    const HGrTexture* textures;                   // one for each stage of all passes
    const u32* stageFlags;
    const s32* texArrays;
    const s32* transforms;
    const u32* passBlends;
};
HGrMaterial GrMaterialCreateFromPrograms(const GrProgramArrays& programs, u32 flags, u32 sortOrder);

HGrMaterial GrMaterialCreateFromData(u32 size, const void* data, u32 textureCount, const HGrTexture* textures,
                                     u32 transformCount, const s32* transforms, u32 flags);
HGrMaterial GrMaterialCreateFromFile(const char16_t* name, u32 textureCount, const HGrTexture* textures,
                                     u32 transformCount, const s32* transforms, u32 flags);
HGrMaterial GrMaterialCreateSolid(GrColor color, u32 materialFlags, u32 textureFlags);
HGrMaterial GrMaterialCreateSolidDefault(GrColor color);
bool GrMaterialIsReady(HGrMaterial material);
bool GrMaterialIsLoading(HGrMaterial material);   // false for materials that are ready or invalid

enum GrProgramKind : u32 { GR_PROGRAM_PIXEL, GR_PROGRAM_VERTEX };
HGrMaterialProgram GrMaterialProgramCreate(u32 kind, u32 size, const void* tokens, u32 constantCount,
                                           const char* const* constantNames);

// Named shader constants. A name that isn't registered yet gets a new id.
u32 GrMatConstRegister(const char* name, u32 registerCount);
u32 GrMatConstGetId(const char* name);
const char* GrMatConstGetName(u32 id);
