#pragma once
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrBounds.h"

// What the renderer's modules ask of each other.

class CGrLightZone;
class CIGrMaterial;

// Textures
void GrTextureFlushDirty();                       // tells the devices which rectangles changed
void GrTextureBeginFrame();
void GrTextureUpdate();
void GrTextureCubeFilesUpdate();
u32  GrTextureGetDataId(HGrTexture texture);      // of the pixels that the texture has now
void GrTextureFlushOps(HGrTexture texture);       // waits for the picture and everything asked of it

// Materials
struct GrDrawInfo {
    u32 definitionId, definitionFlags;
    u32 textureSetId;
    u32 userFlags;
    u32 sortOrder;                                // 1 to 16
};
void GrMaterialGetDrawInfo(CIGrMaterial* material, GrDrawInfo& out);
bool GrMaterialIsValid(CIGrMaterial* material);
bool GrMaterialIsReadyObject(CIGrMaterial* material);
void GrMaterialMarkUsed(CIGrMaterial* material, u32 deviceId, u32 index, f32 distance);
void GrMaterialPollFiles();

// Lights. A device knows 32 at a time: a selection takes slots and answers false when they run out.
CGrLightZone* GrLightZoneGetCurrent();
CGrLightZone* GrLightZoneClone(CGrLightZone* zone);
bool GrLightSelectForModel(u32 deviceId, CGrLightZone* zone, CGrLightZone* extra, const GrBounds& bounds,
                           const Vec3& eye, bool pointLights, u32& lightMask, u32& batchMask);
void GrLightReleaseSlots();
void GrLightEndFrameStats();
u32  GrLightGetBatchWord();

// Glyphs
void FntColorAgeTables(bool freeAll);

// Counters
