#pragma once
#include "Engine/Graphics/GrTypes.h"

// Materials: how textures, colours and programs are combined. Equal definitions are shared.

// How a layer lies over those below it, the first one over what is drawn already. Files use others, too.
enum GrBlend : u32 {
    GR_BLEND_REPLACE = 0,
    GR_BLEND_ADD = 3,
    GR_BLEND_ADD_BY_ALPHA = 4,
    GR_BLEND_BY_ALPHA = 7,
    GR_BLEND_MODULATE = 13,
    GR_BLEND_MODULATE_2X = 14,                    // middle grey changes nothing
};
constexpr u32 GR_LAYER_CLAMPED = 0x180;          // a layer's flag beside those of GrStage.h: the texture doesn't repeat

enum GrMaterialFlag : u32 {
    GR_MATERIAL_NEEDS_TEXTURES = 0x2,             // not ready before its textures are
    GR_MATERIAL_NO_DEPTH_WRITE = 0x40,
    GR_MATERIAL_TWO_SIDED = 0x80,
    GR_MATERIAL_FLAT = 0x3E0,                     // for the interface: no depth, both sides, no fog, no smoothing
};

// One entry of each array for each layer: GrBlend, and GR_LAYER flags of GrStage.h. A null array means 0 everywhere.
// The other flags are GrMaterialFlag. Sort order 0 chooses by itself.
HGrMaterial GrMaterialCreate(u32 layerCount, const HGrTexture* textures, const u32* ops, const u32* layerFlags,
                             const s32* texArrays, const s32* transforms, u32 flags, u32 sortOrder);

struct GrStageArrays {
    u32 passCount;
    const u32* passBlends;                        // one for each pass
    const u32* stagesPerPass;
    u32 stageCount;                               // of all passes together; the arrays below have one entry for each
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
bool GrMaterialIsLoading(HGrMaterial material);    // it isn't ready yet, and its file has not proved useless

enum GrProgramKind : u32 { GR_PROGRAM_PIXEL, GR_PROGRAM_VERTEX };
HGrMaterialProgram GrMaterialProgramCreate(u32 kind, u32 size, const void* tokens, u32 constantCount,
                                           const char* const* constantNames);

// Named shader constants.
u32 GrMatConstRegister(const char* name, u32 registerCount);
u32 GrMatConstGetId(const char* name);
const char* GrMatConstGetName(u32 id);
