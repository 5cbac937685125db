#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrBounds.h"

// Functions that the modules of the renderer use among themselves.

class CGrLightZone;
class CIGrMaterial;

// Textures
void GrTextureFlushDirty();                       // notifies the devices of changed rectangles
void GrTextureBeginFrame();
void GrTextureUpdate();
void GrTextureCubeFilesUpdate();
u32  GrTextureGetDataId(HGrTexture texture);      // of the texture's current pixels
void GrTextureFlushOps(HGrTexture texture);       // loads the file and carries out all pending changes

// Materials
struct GrDrawInfo {
    u32 definitionId, definitionFlags;
    u32 textureSetId;
    u32 userFlags;
    u32 sortOrder;                                // 1 to 16
};
void GrMaterialGetDrawInfo(CIGrMaterial* material, GrDrawInfo& info);
bool GrMaterialIsValid(CIGrMaterial* material);
bool GrMaterialIsReadyObject(CIGrMaterial* material);
void GrMaterialMarkUsed(CIGrMaterial* material, u32 deviceId, u32 shaderLevel, f32 distance);
void GrMaterialPollFiles();

// Lights
CGrLightZone* GrLightZoneGetCurrent();
CGrLightZone* GrLightZoneClone(CGrLightZone* zone);
// Chooses the lights for a model and puts them into slots of the device. The slots in `batchMask` are used by the
// current batch and can't be replaced. Returns false if there aren't enough others.
bool GrLightSelectForModel(u32 deviceId, CGrLightZone* zone, CGrLightZone* extra, const GrBounds& bounds,
                           const Vec3& eye, bool withPointLights, u32& lightMask, u32& batchMask);
void GrLightReleaseSlots();
void GrLightEndFrameStats();
u32  GrLightGetBatchWord();

// Glyphs
void FntColorAgeTables(bool freeAll);

// Counters
