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

// The linker leads calls of the function through Watched..., which reaches it as Real.... The build looks for these
// lines. When the function takes something else, its second name changes, and the linker misses "__real_" with the old
// one: `nm build/Tv | grep GrDevClear` tells the new one.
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

// A named object is kept, or another one could come to lie in its place.
struct Named {
    GrRef<CRefObject> object;
    std::string name;
};
std::map<const void*, Named> s_names;

// By the name of their type.
struct Handles {
    std::mutex lock;
    std::map<std::string, s32> open;

    // Never destroyed: other static objects may close their handles later.
    static Handles& Get() {
        static Handles& handles = *new Handles;
        return handles;
    }
    static void Count(const HandleRecord& handle, s32 change) {
        const std::lock_guard guard(Get().lock);
        Get().open[handle.typeName] += change;
    }
};

bool s_drawsToTexture, s_makesPixels;
std::vector<u32>* s_picture;

void Name(CRefObject* object, std::string name) { s_names[object] = {object, std::move(name)}; }

std::string NameOf(const CIGrMaterial& material) {
    if (const auto found = s_names.find(static_cast<const CRefObject*>(&material)); found != s_names.end())
        return found->second.name;
    std::string names;
    for (const GrRef<CIGrTexture>& texture : material.textureSet->textures) {
        const auto found = s_names.find(static_cast<const CRefObject*>(texture->GetData()));
        names += (names.empty() ? "" : "|") + (found == s_names.end() ? "image" : found->second.name);
    }
    return names;
}

void WriteDown(CGrModel& model) {
    if (!model.snapshot || !(model.snapshot->projection.flags & GR_MATRIX_ORTHOGRAPHIC) || model.parts.empty())
        return;
    const CGrModel::Part& part = model.parts[0];
    if (!part.enabled || !part.material || !part.geometry)
        return;
    const GrBounds& bounds = part.geometry->GetGroupBounds(0);
    const auto OnScreen = [&](const Vec3& point) {
        return model.snapshot->view.TransformPoint(model.GetPartMatrices(0)[0].TransformPoint(point));
    };
    const Vec3 low = OnScreen(bounds.centre - bounds.half), high = OnScreen(bounds.centre + bounds.half);
    g_drawing.lines += DrawnNumbers(low.x, low.y, high.x, high.y) + " " + NameOf(*part.material);
    if (const u32 alpha = part.color >> 24; alpha != 255)
        g_drawing.lines += " a=" + std::to_string(alpha);
    g_drawing.lines += "\n";
}

}  // namespace

void StageEnableRendering(bool on) { s_makesPixels = on; }

void StageEndDrawing() {
    s_names.clear();
    ClearDrawing();
}

std::vector<u32> StageSaveScreenshot(Stage& stage, const std::string& name) {
    // A few textures come in a frame; fades take up to two seconds.
    for (u32 frame = 0; frame < 100; ++frame) {
        s_makesPixels = frame % 32 == 0;
        stage.Run(20);
    }
    return StageSaveNextFrame(stage, name);
}

std::vector<u32> StageSaveNextFrame(Stage& stage, const std::string& name) {
    EvtScreenSize size;
    stage.Do([&] { size = EvtGetScreenSize(); });
    std::vector<u32> pixels(size_t(size.width) * size.height);
    s_makesPixels = true;
    s_picture = &pixels;
    stage.Run(1);
    s_makesPixels = false;
    EXPECT_FALSE(std::exchange(s_picture, nullptr)) << "no frame was drawn";
    SaveImage(name, size.width, size.height, pixels.data());
    return pixels;
}

std::map<std::string, s32> StageHandles() {
    const std::lock_guard guard(Handles::Get().lock);
    return Handles::Get().open;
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
    if (s_picture) {
        const EvtScreenSize size = EvtGetScreenSize();
        u8* level = reinterpret_cast<u8*>(std::exchange(s_picture, nullptr)->data());
        EXPECT_TRUE(GrDevSaveScreenshot(device, IMG_ARGB_8888, {size.width, size.height}, &level));
    }
    DrawnEndFrame();
    GrDevGet(device)->skipPresent = true;
    RealGrDevBeginFrame(device);
    if (s_makesPixels)
        RealGrDevClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF000000);
}

void WatchedGrDevSetRenderTarget(HGrDevice device, HGrTexture texture, bool withDepth) {
    // A picture that is kept has to be made; those of post-processing are made anew for each frame.
    s_drawsToTexture = texture && texture != PostProcGetTarget(1) && texture != PostProcGetTarget(2) &&
                       texture != PostProcGetTarget(POST_PROC_SCENE);
    RealGrDevSetRenderTarget(device, texture, withDepth);
}

void WatchedGrDevClear(HGrDevice device, u32 flags, GrColor color) {
    if (s_makesPixels || s_drawsToTexture)
        RealGrDevClear(device, flags, color);
}

void WatchedGrDevRenderModels(HGrDevice device, u32 count, const HGrModel* models, u32 pass) {
    constexpr u32 shadows = 1;                      // so are they
    if (s_makesPixels || (s_drawsToTexture && pass != shadows))
        RealGrDevRenderModels(device, count, models, pass);
    if (s_drawsToTexture)
        return;
    g_drawing.models += count;
    for (u32 i = 0; i < count && IsDrawingRecorded(); ++i)
        WriteDown(*GrModelGet(models[i]));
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
        Name(parts[0].material.Get(), "\"" + DrawnText(text, count) + "\"");
    return model;
}

HGrMaterial WatchedGrMaterialCreateSolid(GrColor color, u32 materialFlags, u32 textureFlags) {
    HGrMaterial material = RealGrMaterialCreateSolid(color, materialFlags, textureFlags);
    Name(HandleGet(material, HandleKey("grmt")), DrawnColor(color));
    return material;
}

HGrTexture WatchedGrTextureCreateFromFile(const char16_t* name, u32 flags) {
    HGrTexture texture = RealGrTextureCreateFromFile(name, flags);
    if (texture)
        Name(HandleGet(texture, HandleKey("grtx"))->GetData(), "@" + std::to_string(FileNameToId(name)));
    return texture;
}
