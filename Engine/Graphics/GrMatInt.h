#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrShare.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTexInt.h"

#include <vector>

// The flags of a material definition.
enum GrMaterialFlags : u32 {
    GR_MAT_ALPHA_TEST = 0x2,                      // even if the blending doesn't need it; only for Direct3D 8
    GR_MAT_CULL_BACK = 0x4,
    GR_MAT_CULL_FRONT = 0x8,
    GR_MAT_NO_CULL = 0x10,
    GR_MAT_NO_COLOR = 0x20,
    GR_MAT_ALPHA_ONLY = 0x40,
    GR_MAT_NO_DEPTH_TEST = 0x80,
    GR_MAT_NO_DEPTH_WRITE = 0x100,
    GR_MAT_DUAL_LIGHT = 0x800,                    // a second vertex colour has all light except the sun's
    GR_MAT_HALVED = 0x1000,                       // the vertex colour is halved, and doubled by the shaders
    GR_MAT_BUMP = 0x4000,
    GR_MAT_FAR_PLANE = 0x8000,
    GR_MAT_CONSTANT = 0x20000,                    // uses the model's colour
    GR_MAT_NO_CONSTANT = 0x40000,
    GR_MAT_LIT = 0x80000,                         // uses the vertex colour, which the lights determine
    GR_MAT_CAMERA_VECTORS = 0x100000,
    GR_MAT_TANGENT_FRAME = 0x200000,
    GR_MAT_ORDER_MATTERS = 0x400000,              // translucent, and the order of drawing changes the result
    GR_MAT_STENCIL_UP = 0x800000,
    GR_MAT_STENCIL_DOWN = 0x1000000,
    GR_MAT_STENCIL_TEST = 0x2000000,
    GR_MAT_TRANSLUCENT = 0x4000000,
    GR_MAT_NOT_REPLACING = 0x8000000,             // doesn't begin with an opaque pass
    GR_MAT_PROGRAMS = 0x10000000,
    GR_MAT_VERTEX_PROGRAMS = 0x20000000,
    GR_MAT_EXTRA_PASSES = 0x40000000,
    GR_MAT_FROM_USER = 0x3381B9FE,                // chosen by the creator; shared definitions have the same
};

// The textures of a material.
class CIGrTextureSet final : public CGrIdObject, public GrShared<CIGrTextureSet> {
public:
    explicit CIGrTextureSet(std::vector<GrRef<CIGrTexture>> textures);

    size_t HashOf() const;
    bool Equals(const CIGrTextureSet& other) const { return textures == other.textures; }
    const std::vector<u32>& GetIds();             // of the textures' current data
    u32  GetCubeMask() const;                     // bit i: texture i is a cube
    bool IsReady();
    void RegisterOnce();

    const std::vector<GrRef<CIGrTexture>> textures;

private:
    std::vector<u32> m_ids;
    u32  m_generation = 0;
    bool m_hasIds = false;
    bool m_isReady = false;                       // once ready, always ready
};

// How the textures of a material are combined.
class CIGrMaterialDef : public CGrIdObject {
public:
    virtual bool GetPass(u32 pass, u32* counts, GrStageRecord* records, bool& last) = 0;
    // Returns a mask of the textures that the shader level needs.
    virtual u32 GetConstant(u32 shaderLevel) { return 0xFFFFFFFF; }
    virtual bool IsFileBased() const { return false; }
    virtual bool IsLoaded() const { return true; }                  // false while its file is missing

    u32 flags = 0;
    u32 texArrayCount = 0;
    u32 transformCount = 0;

protected:
    void CountSources(s32 texArray, s32 transform);
};

class CIGrMaterial final : public CRefObject, public GrShared<CIGrMaterial> {
public:
    CIGrMaterial(GrRef<CIGrTextureSet> textureSet, GrRef<CIGrMaterialDef> definition, u32 userFlags, u32 sortOrder);

    size_t HashOf() const;
    bool Equals(const CIGrMaterial& other) const;
    void Resolve();                               // reads the material's file if that hasn't been done yet

    GrRef<CIGrTextureSet>  textureSet;
    GrRef<CIGrMaterialDef> definition;
    u32  userFlags;
    u32  sortOrder;
    bool isValid = true;
    bool isResolved;

private:
    const CIGrMaterialDef* m_originalDefinition;  // before the file was read; for comparing materials
};

u32 GrMaterialMapFlags(u32 userFlags, u32 sortOrder);
GrRef<CIGrTextureSet> GrMaterialMakeTextureSet(std::vector<GrRef<CIGrTexture>> textures);
HGrMaterial GrMaterialWrap(const GrRef<CIGrMaterial>& material);

// A material without a handle, for use inside the renderer.
GrRef<CIGrMaterial> GrMaterialCreateObject(std::vector<GrRef<CIGrTexture>> textures, const u32* ops,
                                           const u32* layerFlags, const s32* texArrays, const s32* transforms,
                                           u32 flags, u32 sortOrder);

// Sets the fields that GrStagePack doesn't: the sources, texture coordinates and transform of each stage.
struct GrLayerSources { const s32 *texArrays, *transforms, *textures; u32 count; };
void GrMaterialCompleteRecords(u32 count, GrStageRecord* records, const GrLayerSources& layers);

// Reads the material data of a file-based definition.
void GrMaterialResolveData(CIGrMaterial& material);
