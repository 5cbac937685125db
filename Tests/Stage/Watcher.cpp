#include "Tests/Stage/Watcher.h"

#include "Base/rtl/File.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Graphics/GrDevInt.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTransInt.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

// The linker redirects the calls of each function to Watched..., which calls the original function as Real....
// CMakeLists.txt reads the following lines. If a function's parameters change, its symbol does, too, and the linker
// reports that "__real_" with the old symbol is missing. `nm build/Tv | grep GrDevClear` prints the new one.
#define WATCH(function, symbol) \
    decltype(function) Real##function asm("__real_" symbol), Watched##function asm("__wrap_" symbol)

WATCH(GrDevBeginFrame, "_Z15GrDevBeginFrameP7THandleI9CGrDeviceE");
WATCH(GrDevClear, "_Z10GrDevClearP7THandleI9CGrDeviceEjj");
WATCH(GrDevEnumModes, "_Z14GrDevEnumModesP7THandleI9CGrDeviceEjPjS3_S3_S3_");
WATCH(GrDevRenderModels, "_Z17GrDevRenderModelsP7THandleI9CGrDeviceEjPKPS_I8CGrModelEj");
WATCH(GrDevSetRenderTarget, "_Z20GrDevSetRenderTargetP7THandleI9CGrDeviceEPS_I11CIGrTextureEb");
WATCH(GrDevValidate, "_Z13GrDevValidateP7THandleI9CGrDeviceE");
WATCH(GrFontBuildModel, "_Z16GrFontBuildModelP7THandleI7CGrFontEPKDsjfRK4Vec3RK6GrRectjj");
WATCH(GrMaterialCreateSolid, "_Z21GrMaterialCreateSolidjjj");
WATCH(GrTextureCreateFromFile, "_Z23GrTextureCreateFromFilePKDsj");
WATCH(HandleClose, "_Z11HandleCloseP12HandleRecord");
WATCH(HandleCreateRecord, "_Z18HandleCreateRecordP10CRefObjectPKcjPFvP12HandleRecordEPFvS4_S4_E");
WATCH(HandleDuplicateRecord, "_Z21HandleDuplicateRecordP12HandleRecord");

bool g_stageHasFullScreen = true;

namespace {

// A named texture or material. The reference keeps the object alive, because another one could otherwise get the same
// address, and its name.
struct NamedObject {
    GrRef<CRefObject> object;
    std::string name;
};
std::map<const void*, NamedObject> s_names;

// Counts the open handles by the name of their type.
struct Handles {
    std::mutex lock;
    std::map<std::string, s32> openCounts;

    // Never destroyed: other static objects may close their handles later.
    static Handles& Get() {
        static Handles& handles = *new Handles;
        return handles;
    }
    static void Count(const HandleRecord& handle, s32 change) {
        const std::lock_guard guard(Get().lock);
        Get().openCounts[handle.typeName] += change;
    }
};

bool s_isDrawingToTexture, s_rendersPixels;
std::vector<u32>* s_screenshot;

void SetName(CRefObject* object, std::string name) { s_names[object] = {object, std::move(name)}; }

std::string GetMaterialName(const CIGrMaterial& material) {
    if (const auto found = s_names.find(static_cast<const CRefObject*>(&material)); found != s_names.end())
        return found->second.name;
    std::string names;
    for (const GrRef<CIGrTexture>& texture : material.textureSet->textures) {
        const auto found = s_names.find(static_cast<const CRefObject*>(texture->GetData()));
        names += (names.empty() ? "" : "|") + (found == s_names.end() ? "image" : found->second.name);
    }
    return names;
}

void RecordModel(CGrModel& model) {
    if (!model.snapshot || !(model.snapshot->projection.flags & GR_MATRIX_ORTHOGRAPHIC) || model.parts.empty())
        return;
    const CGrModel::Part& part = model.parts[0];
    if (!part.enabled || !part.material || !part.geometry)
        return;
    const GrBounds& bounds = part.geometry->GetGroupBounds(0);
    const auto toScreen = [&](const Vec3& point) {
        return model.snapshot->view.TransformPoint(model.GetPartMatrices(0)[0].TransformPoint(point));
    };
    const Vec3 low = toScreen(bounds.centre - bounds.half), high = toScreen(bounds.centre + bounds.half);
    g_drawing.lines += FormatDrawnRect(low.x, low.y, high.x, high.y) + " " + GetMaterialName(*part.material);
    if (const u32 alpha = part.color >> 24; alpha != 255)
        g_drawing.lines += " a=" + std::to_string(alpha);
    g_drawing.lines += "\n";
}

}  // namespace

void StageEnableRendering(bool on) { s_rendersPixels = on; }

void StageReleaseDrawnObjects() {
    s_names.clear();
    ClearDrawing();
}

std::vector<u32> StageSaveScreenshot(Stage& stage, const std::string& name) {
    // Only a few textures are loaded per frame, and fades take up to two seconds.
    for (u32 frame = 0; frame < 100; ++frame) {
        s_rendersPixels = frame % 32 == 0;
        stage.Run(20);
    }
    return StageSaveNextFrame(stage, name);
}

std::vector<u32> StageSaveNextFrame(Stage& stage, const std::string& name) {
    EvtScreenSize size;
    stage.Do([&] { size = EvtGetScreenSize(); });
    std::vector<u32> pixels(size_t(size.width) * size.height);
    s_rendersPixels = true;
    s_screenshot = &pixels;
    stage.Run(1);
    s_rendersPixels = false;
    EXPECT_FALSE(std::exchange(s_screenshot, nullptr)) << "no frame was drawn";
    SaveImage(name, size.width, size.height, pixels.data());
    return pixels;
}

std::map<std::string, s32> StageCountHandles() {
    const std::lock_guard guard(Handles::Get().lock);
    return Handles::Get().openCounts;
}

HandleRecord* WatchedHandleCreateRecord(CRefObject* object, const char* typeName, u32 accessKey,
                                        HandleRecord::CloseProc onClose, HandleRecord::DuplicateProc onDuplicate) {
    HandleRecord* handle = RealHandleCreateRecord(object, typeName, accessKey, onClose, onDuplicate);
    Handles::Count(*handle, 1);
    return handle;
}

HandleRecord* WatchedHandleDuplicateRecord(HandleRecord* handle) {
    HandleRecord* copy = RealHandleDuplicateRecord(handle);
    Handles::Count(*copy, 1);
    return copy;
}

void WatchedHandleClose(HandleRecord* handle) {
    Handles::Count(*handle, -1);
    RealHandleClose(handle);
}

void WatchedGrDevBeginFrame(HGrDevice device) {
    if (s_screenshot) {
        const EvtScreenSize size = EvtGetScreenSize();
        u8* level = reinterpret_cast<u8*>(std::exchange(s_screenshot, nullptr)->data());
        EXPECT_TRUE(GrDevSaveScreenshot(device, IMG_ARGB_8888, {size.width, size.height}, &level));
    }
    EndDrawnFrame();
    GrDevGet(device)->skipPresent = true;
    RealGrDevBeginFrame(device);
    if (s_rendersPixels)
        RealGrDevClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF000000);
}

void WatchedGrDevSetRenderTarget(HGrDevice device, HGrTexture texture, bool withDepth) {
    // Textures that later frames use have to be drawn. Those of post-processing are drawn again for each frame, so they
    // can be skipped unless the pixels are needed.
    s_isDrawingToTexture = texture && texture != PostProcGetTarget(1) && texture != PostProcGetTarget(2) &&
                           texture != PostProcGetTarget(POST_PROC_SCENE);
    RealGrDevSetRenderTarget(device, texture, withDepth);
}

void WatchedGrDevClear(HGrDevice device, u32 flags, GrColor color) {
    if (s_rendersPixels || s_isDrawingToTexture)
        RealGrDevClear(device, flags, color);
}

void WatchedGrDevRenderModels(HGrDevice device, u32 count, const HGrModel* models, u32 pass) {
    constexpr u32 shadows = 1;                      // also drawn again for each frame
    if (s_rendersPixels || (s_isDrawingToTexture && pass != shadows))
        RealGrDevRenderModels(device, count, models, pass);
    if (s_isDrawingToTexture)
        return;
    g_drawing.modelCount += count;
    for (u32 i = 0; i < count && IsDrawingRecorded(); ++i)
        RecordModel(*GrModelGet(models[i]));
}

bool WatchedGrDevValidate(HGrDevice device) {
    return GrDevGet(device)->profile == GR_PROFILE_FULL_SCREEN ? g_stageHasFullScreen : RealGrDevValidate(device);
}

bool WatchedGrDevEnumModes(HGrDevice, u32 index, u32* width, u32* height, u32* colorBits, u32* refreshRate) {
    constexpr u32 modes[][4] = {{1280, 1024, 32, 60}, {640, 480, 32, 60}, {1024, 768, 32, 75}, {1024, 768, 32, 60}};
    if (index >= std::size(modes))
        return false;
    *width = modes[index][0], *height = modes[index][1], *colorBits = modes[index][2], *refreshRate = modes[index][3];
    return true;
}

HGrModel WatchedGrFontBuildModel(HGrFont font, const char16_t* text, u32 count, f32 size, const Vec3& at,
                                 const GrRect& clip, GrColor color, u32 effects) {
    HGrModel model = RealGrFontBuildModel(font, text, count, size, at, clip, color, effects);
    if (const auto& parts = GrModelGet(model)->parts; !parts.empty())
        SetName(parts[0].material.Get(), "\"" + FormatDrawnText(text, count) + "\"");
    return model;
}

HGrMaterial WatchedGrMaterialCreateSolid(GrColor color, u32 materialFlags, u32 textureFlags) {
    HGrMaterial material = RealGrMaterialCreateSolid(color, materialFlags, textureFlags);
    SetName(HandleGet(material, HandleKey("grmt")), FormatDrawnColor(color));
    return material;
}

HGrTexture WatchedGrTextureCreateFromFile(const char16_t* name, u32 flags) {
    HGrTexture texture = RealGrTextureCreateFromFile(name, flags);
    if (texture)
        SetName(HandleGet(texture, HandleKey("grtx"))->GetData(), "@" + std::to_string(FileNameToId(name)));
    return texture;
}
