#pragma once
#include "Engine/Graphics/GrBounds.h"
#include "Engine/Graphics/GrTypes.h"

// Functions through which a device back end gets the data that it needs to execute packets (see GrDdi.h). Objects are
// identified by their ids. Returned pointers are valid until the next call.

struct HostWindow;
struct GrStageRecord;
struct GrMatrix44 { f32 m[4][4]; };               // row vectors: p' = p * M

// GrDev
const GrRow* GrDevGetConstantsById(u32 deviceId, u32& count);                 // by constant id
bool GrDevGetSettingById(u32 deviceId, u32 setting, u32& value);              // false: was never set
bool GrDevGetProfileById(u32 deviceId, u32& profile);
HostWindow* GrDevGetWindowById(u32 deviceId);
const char* GrDevGetTitleById(u32 deviceId);
void GrDevSetProfileSettingById(u32 deviceId, u32 profile, u32 setting, u32 value, bool apply);
u32  GrDevSetProfileById(u32 deviceId, u32 profile, bool mark);
void GrDevNotifyResetById(u32 deviceId);

// Dynamic geometry
FvfWord GrDynGetVertexFormat(u32 geometryId);
u32  GrDynGetIndexCount(u32 geometryId);
u32  GrDynGetVertexCount(u32 geometryId);
void GrDynOutput(u32 vertexCount, void* vertices, FvfWord format, u32 indexCount, u16* indices, u32 geometryId,
                 u32 snapshotId, const GrMatrix34* matrices, bool& preTransformed, u32 drawFlags);

// Geosets. The back end may reorder the indices in place.
void GrGeosetGetIndexInfo(u32 geosetId, u32& indexCount, u16*& indices, u32& vertexCount);
void GrGeosetGetInfo(u32 vertexSetId, u32& vertexCount, const void*& vertices, FvfWord& format);

// Performance graphs
struct GrPerfGraphInfo {
    const char16_t* name;
    u32 seriesCount;                              // 0: the graph doesn't exist
    const char16_t* const* seriesNames;
    const GrColor* colors;
    f32 minimum, maximum;
    u32 toggleCount;
    const char16_t* const* toggleNames;
    u32 toggles;
};
void GrPerfGraphGetInfo(u32 graphId, GrPerfGraphInfo& info);
void GrPerfGraphSetToggles(u32 graphId, u32 toggles);

// Materials
void GrTextureSetGetIds(u32 textureSetId, u32& count, const u32*& textureIds);
// Passes must be requested in order, with the same `counts` array. counts[pass] is the capacity of `records` before the
// call, and the number of written records after it.
bool GrMaterialGetPass(u32 materialId, u32 pass, u32* counts, GrStageRecord* records, u32& flags, bool& last);
const u8* GrMaterialGetChunk(u32 materialId, u32 tag, u32& flags, u32& transformCount, const s32*& transforms);
bool GrMaterialIsFileBased(u32 materialId);
struct GrProgramInfo { u32 size; const u8* tokens; u32 constantCount; const char* const* constantNames; };
void GrMaterialGetPixelProgram(u32 programId, GrProgramInfo& info);
void GrMaterialGetVertexProgram(u32 programId, GrProgramInfo& info);

// Textures
void GrTextureDiscardById(u32 textureId);
// Copy the pixels of a texture to memory of the device. If the file isn't loaded, the functions for a single level copy
// a transparent placeholder.
void DdiTextureBlt(u32 textureId, void* pixels, ImgFormat format, u32 pitch, u32 level);
void DdiTextureBlt(u32 textureId, u8* const* levels, ImgFormat format, const GrPointU& point, const ImgSize& size,
                   const u32* pitches, const GrRectU& source, u32 levelCount);
void DdiTextureCubeBlt(u32 textureId, u32 face, void* pixels, ImgFormat format, u32 pitch, u32 level);
void GrTextureGetInfoById(u32 textureId, ImgSize& size, u32& levelCount, u32& flags);
bool GrTextureGetCandidateById(u32 textureId, u32 candidate, ImgFormat& format, u32& bits);
enum GrTextureKind : u32 { GR_TEXTURE_2D = 0, GR_TEXTURE_CUBE = 2 };
u32  GrTextureGetKindById(u32 textureId);
bool GrTextureIsIdValid(u32 textureId);

// Transforms
void GrTransGetCamera(u32 snapshotId, GrMatrix44& view, GrMatrix44& projection, f32 (&eye)[4]);
u32  GrTransGetDebugValue(u32 modelId);
const GrPlane* GrTransGetSortPlanes(u32 snapshotId, u32 modelId, u32 transformIndex);
const GrMatrix34* GrTransGetMatrices(u32 modelId, u32 transformIndex);
using GrMatrixRows = f32[12];                     // the three rows of a GrMatrix34
const GrMatrixRows* GrTransGetWorldMatrices(u32 modelId, u32 transformIndex, u32& count);
const GrMatrix44* GrTransGetWorldMatrices4(u32 modelId, u32 transformIndex, u32& count);
const GrRow* GrTransGetBumpMatrices(u32 modelId, u32 stageCount, const s32* transforms);
const GrMatrix44* GrTransGetTexMatrices(u32 modelId, u32 stageCount, const s32* transforms, const bool* cameraSpace);
