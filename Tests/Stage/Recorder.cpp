#include "Base/rtl/Str.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <cstring>

// Replaces the renderer and records what is drawn. The linker finds these functions before the real ones of the same
// names. A line "view left bottom right top" means that the following models are clipped to another area.

namespace {

u32 s_liveCount = 0;
struct CountedObject : CRefObject {
    CountedObject() { ++s_liveCount; }
    ~CountedObject() override { --s_liveCount; }
};
struct Texture : CountedObject {
    std::string name;
};
struct Material : CountedObject {
    std::string textures;
};
struct Geometry : CountedObject {
    FrameRect bounds;
};
struct Font : CountedObject {
    u32 height = 14;
};
struct Device : CountedObject {};

struct Model : CountedObject {
    FrameRect bounds;
    Vec2 offset;
    FrameRect projectedArea;                // the area that its projection maps to the whole viewport
    std::string content;
    u32 alpha = 255;
    bool visible = true;
};

template <typename Handle, typename T>
Handle MakeHandle(T* object) {
    return static_cast<Handle>(HandleCreateRecord(object, "stage", 0, nullptr, nullptr));
}
template <typename T>
T& Get(HandleRecord* handle) {
    auto* object = dynamic_cast<T*>(HandleGetObject(handle, 0));
    ASSERT(object);
    return *object;
}

struct {
    Vec2 view;
    FrameRect projection, viewport;
} s_state;

HGrTexture MakeTexture(std::string name) {
    auto* texture = new Texture;
    texture->name = std::move(name);
    return MakeHandle<HGrTexture>(texture);
}

}  // namespace

std::string g_stageMissingTexture;
u32 CountLiveGraphics() { return s_liveCount; }
void StageReleaseDrawnObjects() {}

HGrDevice GrDevCreate(u32, u32, HostWindow*) {
    s_state = {};
    ClearDrawing();
    return MakeHandle<HGrDevice>(new Device);
}
void GrDevSetDefault(HGrDevice) {}
void GrDevSetProfile(HGrDevice, u32) {}
void GrDevSetProfileSetting(HGrDevice, u32, u32, u32) {}
bool GrDevValidate(HGrDevice) { return true; }
u32  GrDevGetProfile(HGrDevice) { return GR_PROFILE_WINDOWED; }
u32  GrDevGetProfileSetting(HGrDevice, u32, u32) { return 0; }
u32  GrDevGetSetting(HGrDevice, u32) { return 0; }
u32  GrDevGetDriverKind() { return GR_DRIVER_DX9; }
bool GrDevQueryDriver(u32, u32, u32, char16_t*, u32* caps, u32*) {
    constexpr u32 showsCursor = 0x40;
    *caps = showsCursor;
    return true;
}
void GrDevSetCursor(HGrDevice, HGrTexture texture, const GrPointU&) {
    if (IsDrawingRecorded())
        g_drawing.lines += "cursor " + (texture ? Get<Texture>(texture).name : "none") + "\n";
}
void GrDevClear(HGrDevice, u32, GrColor) {}
bool GrDevSaveScreenshot(HGrDevice, ImgFormat, const ImgSize&, u8* const*) { return true; }
void GrDevBeginFrame(HGrDevice) {
    EndDrawnFrame();
}
void GrDevSetViewport(HGrDevice, const GrViewport& v) {
    FrameSize screen = FrameGetScreenSize();
    FrameRect& viewport = s_state.viewport;
    viewport = {v.left * screen.width, v.bottom * screen.height, v.right * screen.width, v.top * screen.height};
    if (IsDrawingRecorded())
        g_drawing.lines +=
            "view " + FormatDrawnRect(viewport.left, viewport.bottom, viewport.right, viewport.top) + "\n";
}

// A model whose projection was made for another viewport appears in the wrong position.
static bool HasWrongProjection(const Model& model) {
    const FrameRect &projected = model.projectedArea, &viewport = s_state.viewport;
    const f32 maxDifference =
        std::max({std::fabs(projected.left - viewport.left), std::fabs(projected.bottom - viewport.bottom),
                  std::fabs(projected.right - viewport.right), std::fabs(projected.top - viewport.top)});
    return maxDifference > 0.2f;
}
void GrDevRenderModels(HGrDevice, u32 count, const HGrModel* models, u32) {
    g_drawing.modelCount += count;
    for (u32 i = 0; i < count; ++i) {
        const Model& model = Get<Model>(models[i]);
        EXPECT_FALSE(HasWrongProjection(model))
            << model.content << " was made for " << testing::PrintToString(model.projectedArea) << " but is drawn in "
            << testing::PrintToString(s_state.viewport);
        if (!model.visible || !IsDrawingRecorded())
            continue;
        const FrameRect& r = model.bounds;
        g_drawing.lines += FormatDrawnRect(r.left + model.offset.x, r.bottom + model.offset.y, r.right + model.offset.x,
                                           r.top + model.offset.y) + " " + model.content;
        if (model.alpha != 255)
            g_drawing.lines += " a=" + std::to_string(model.alpha);
        g_drawing.lines += "\n";
    }
}

void GrTransIdentity(u32 stack) {
    if (stack == GR_TRANS_VIEW)
        s_state.view = {};
}
void GrTransTranslate(u32 stack, const Vec3& v) {
    if (stack == GR_TRANS_VIEW)
        s_state.view += Vec2{v.x, v.y};
}
static bool s_isInputMethodOn = false, s_isPlainTextTyped = false;
bool IsInputMethodOn() { return s_isInputMethodOn; }
bool IsPlainTextTyped() { return s_isPlainTextTyped; }
void GrDevInputMethod(HGrDevice, u32 operation, u32 isPlain, u32) {
    s_isInputMethodOn = operation && !isPlain;
    s_isPlainTextTyped = operation && isPlain;
}

HGrGeoset GrGeosetCreateCached(u32 vertexCount, FvfWord format, const void* vertices, u32 indexCount,
                               const u16* indices) {
    return GrGeosetCreate(vertexCount, format, vertices, indexCount, indices, 0);
}
void GrTransMultiply(u32, const GrRow&, const GrRow&, const GrRow&) {}
void GrTransOrtho(u32, const GrRect& r, f32) { s_state.projection = {r.x0, r.y0, r.x1, r.y1}; }
void GrTransPerspective(u32, f32, f32, f32) {}

HGrTexture GrTextureCreate(const u8* const* levels, ImgFormat, const ImgSize&, u32, u32) {
    u32 first;
    std::memcpy(&first, levels[0], sizeof first);
    return MakeTexture(FormatDrawnColor(first));
}
HGrTexture GrTextureCreateEmpty(ImgFormat, const ImgSize& size, u32, u32) {
    return MakeTexture("page" + std::to_string(size.width) + "x" + std::to_string(size.height));
}
HGrTexture GrTextureCreateFromFile(const char16_t* name, u32) { return MakeTexture(FormatDrawnText(name, STR_ALL)); }
bool GrTextureIsReady(HGrTexture texture) { return Get<Texture>(texture).name != g_stageMissingTexture; }
HGrTexture GrTextureCreateSolidDefault(GrColor color) { return MakeTexture(FormatDrawnColor(color)); }
HGrTexture GrTextureDuplicateHandle(HGrTexture texture) { return MakeTexture(Get<Texture>(texture).name); }
void GrTextureBltFull(HGrTexture target, const GrPointU&, HGrTexture source, u32) {
    Get<Texture>(target).name = Get<Texture>(source).name;
}
void GrTextureBlt(HGrTexture target, const GrPointU& point, HGrTexture source, const GrRectU&, u32, u32) {
    Get<Texture>(target).name += "+" + Get<Texture>(source).name + "@" + std::to_string(point.x) + "," +
                                 std::to_string(point.y);
}

HGrMaterial GrMaterialCreate(u32 count, const HGrTexture* textures, const u32*, const u32*, const s32*, const s32*, u32,
                             u32) {
    auto* material = new Material;
    for (u32 i = 0; i < count; ++i)
        material->textures += (i ? "|" : "") + Get<Texture>(textures[i]).name;
    return MakeHandle<HGrMaterial>(material);
}
HGrMaterial GrMaterialCreateSolid(GrColor color, u32, u32) {
    auto* material = new Material;
    material->textures = FormatDrawnColor(color);
    return MakeHandle<HGrMaterial>(material);
}

HGrGeoset GrGeosetCreate(u32 vertexCount, FvfWord format, const void* vertices, u32, const u16*, u32) {
    auto* geometry = new Geometry;
    auto* floats = static_cast<const f32*>(vertices);
    const u32 stride = 3 + 2 * (format >> 8 & 1);    // a position, and texture coordinates if there are any
    FrameRect& bounds = geometry->bounds;
    bounds = {floats[0], floats[1], floats[0], floats[1]};
    for (u32 i = 0; i < vertexCount; ++i, floats += stride)
        bounds = {std::min(bounds.left, floats[0]), std::min(bounds.bottom, floats[1]),
                  std::max(bounds.right, floats[0]), std::max(bounds.top, floats[1])};
    return MakeHandle<HGrGeoset>(geometry);
}

HGrModel GrModelCreate(u32, const HGrGeometry* geometries, const HGrMaterial* materials, const void*, const GrColor*) {
    auto* model = new Model;
    model->bounds = Get<Geometry>(geometries[0]).bounds;
    model->content = Get<Material>(materials[0]).textures;
    return MakeHandle<HGrModel>(model);
}
void GrModelSetAlpha(HGrModel model, u32 alpha) { Get<Model>(model).alpha = alpha; }
void GrModelSetVisible(HGrModel model, bool on) { Get<Model>(model).visible = on; }
void GrModelSetPartMaterial(HGrModel model, u32, HGrMaterial material) {
    Get<Model>(model).content = Get<Material>(material).textures;
}
void GrModelSetLayer(HGrModel, u32) {}
void GrModelSetDebugId(HGrModel, u32) {}
void GrModelSetTransform(HGrModel, u32) {}
void GrModelCaptureView(HGrModel handle) {
    Model& model = Get<Model>(handle);
    model.offset = s_state.view;
    model.projectedArea = s_state.projection;
}
void GrModelsCaptureView(u32 count, const HGrModel* models) {
    for (u32 i = 0; i < count; ++i)
        GrModelCaptureView(models[i]);
}

// Every character is half as wide as the font is high.
HGrFont GrFontCreate(u32, const GrFontMetrics& metrics) {
    auto* font = new Font;
    font->height = metrics.height;
    return MakeHandle<HGrFont>(font);
}
HGrFont GrFontCreateDefault() { return MakeHandle<HGrFont>(new Font); }
bool GrFontAddRange(HGrFont, u32, u32, const char16_t*) { return true; }
void GrFontGetMetrics(GrFontMetrics& out, HGrFont font) { out = {0, Get<Font>(font).height}; }
void GrFontMeasure(HGrFont, const char16_t* text, u32 count, f32 width, f32 size, u32, u32& fitting,
                   f32& fittingWidth) {
    f32 characterWidth = size / 2;
    u32 length = 0;
    while (length < count && text[length])
        ++length;
    fitting = std::min(length, u32(width / characterWidth + 0.001f));
    fittingWidth = f32(fitting) * characterWidth;
}
HGrModel GrFontBuildModel(HGrFont, const char16_t* text, u32 count, f32 size, const Vec3& at, const GrRect&, GrColor,
                          u32) {
    auto* model = new Model;
    model->bounds = {at.x, at.y, at.x + f32(count) * size / 2, at.y + size};
    model->content = "\"" + FormatDrawnText(text, count) + "\"";
    return MakeHandle<HGrModel>(model);
}
