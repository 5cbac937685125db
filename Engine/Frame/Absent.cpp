#include "Base/Platform/OsFault.h"
#include "Base/Platform/OsInput.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Text/Text.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there. Nothing here
// runs before the user interface is started.

#define ABSENT [[gnu::weak]]

ABSENT s32  OsSkipStrayBreakpoint(HostFault&) { return 1; }
ABSENT bool OsInputPumpMessage(bool&) { return false; }
ABSENT bool OsInputGetRecord(OsInputRecord*) { return false; }
ABSENT bool OsInputBeginRelativeMouse() { return false; }
ABSENT void OsInputEndRelativeMouse() {}
ABSENT bool OsInputIsCapsLockOn(u32) { return false; }
ABSENT void TextDecodeAsync(const char16_t*, TextDecodeProc, void*) {}
ABSENT void TextCancelDecode(TextDecodeProc, void*) {}

ABSENT void GrTransTranslate(u32, const Vec3&) {}
ABSENT void GrTransPerspective(u32, f32, f32, f32) {}
ABSENT void GrTransOrtho(u32, const GrRect&, f32) {}
ABSENT void GrTransIdentity(u32) {}
ABSENT f32  GrTransConvertFov(f32 fieldOfView, f32, f32) { return fieldOfView; }
ABSENT HGrTexture GrTextureDuplicateHandle(HGrTexture) { return nullptr; }
ABSENT HGrTexture GrTextureCreateSolidDefault(GrColor) { return nullptr; }
ABSENT HGrTexture GrTextureCreateFromFile(const char16_t*, u32) { return nullptr; }
ABSENT HGrTexture GrTextureCreateEmpty(ImgFormat, const ImgSize&, u32, u32) { return nullptr; }
ABSENT HGrTexture GrTextureCreate(const u8* const*, ImgFormat, const ImgSize&, u32, u32) { return nullptr; }
ABSENT void GrTextureBltFull(HGrTexture, const GrPointU&, HGrTexture, u32) {}
ABSENT void GrTextureBlt(HGrTexture, const GrPointU&, HGrTexture, const GrRectU&, u32, u32) {}
ABSENT void GrModelsCaptureView(u32, const HGrModel*) {}
ABSENT void GrModelCaptureView(HGrModel) {}
ABSENT void GrModelHold(HGrModel) {}
ABSENT void GrModelUnhold(HGrModel) {}
ABSENT void GrModelSetVisible(HGrModel, bool) {}
ABSENT void GrModelSetTransform(HGrModel, u32) {}
ABSENT void GrModelSetPartMaterial(HGrModel, u32, HGrMaterial) {}
ABSENT void GrModelSetLayer(HGrModel, u32) {}
ABSENT void GrModelSetDebugId(HGrModel, u32) {}
ABSENT void GrModelSetAlpha(HGrModel, u32) {}
ABSENT HGrModel GrModelCreate(u32, const HGrGeometry*, const HGrMaterial*, const void*, const GrColor*) {
    return nullptr;
}
ABSENT HGrMaterial GrMaterialCreateSolid(GrColor, u32, u32) { return nullptr; }
ABSENT HGrMaterial GrMaterialCreate(u32, const HGrTexture*, const u32*, const u32*, const s32*, const s32*, u32, u32) {
    return nullptr;
}
ABSENT HGrGeoset GrGeosetCreate(u32, FvfWord, const void*, u32, const u16*, u32) { return nullptr; }
ABSENT void GrFontMeasure(HGrFont, const char16_t*, u32, f32, f32, u32, u32&, f32&) {}
ABSENT void GrFontGetMetrics(GrFontMetrics&, HGrFont) {}
ABSENT HGrFont GrFontCreateDefault() { return nullptr; }
ABSENT HGrFont GrFontCreate(u32, const GrFontMetrics&) { return nullptr; }
ABSENT HGrModel GrFontBuildModel(HGrFont, const char16_t*, u32, f32, const Vec3&, const GrRect&, GrColor, u32) {
    return nullptr;
}
ABSENT void GrFontAddRange(HGrFont, u32, u32, const char16_t*) {}
ABSENT bool GrDevValidate(HGrDevice) { return false; }
ABSENT void GrDevSetViewport(HGrDevice, const GrViewport&) {}
ABSENT void GrDevSetProfileSetting(HGrDevice, u32, u32, u32) {}
ABSENT void GrDevSetProfile(HGrDevice, u32) {}
ABSENT void GrDevSetCursor(HGrDevice, HGrTexture, const GrPointU&) {}
ABSENT bool GrDevSaveScreenshot(HGrDevice, ImgFormat, const ImgSize&, u8* const*) { return false; }
ABSENT void GrDevRenderModels(HGrDevice, u32, const HGrModel*, u32) {}
ABSENT bool GrDevQueryDriver(u32, u32, u32, char16_t*, u32*, u32*) { return false; }
ABSENT u32  GrDevGetProfileSetting(HGrDevice, u32, u32) { return 0; }
ABSENT void GrDevClear(HGrDevice, u32, GrColor) {}
ABSENT void GrDevBeginFrame(HGrDevice) {}
