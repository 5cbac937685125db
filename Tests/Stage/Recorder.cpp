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

// Answers in place of the renderer. It is linked ahead of it, so that each function here takes the place of the real
// one of that name. A line "view left bottom right top" tells when the models are clipped to another area.

namespace {

u32 s_live = 0;
struct Counted : CRefObject {
    Counted() { ++s_live; }
    ~Counted() override { --s_live; }
};
struct Texture : Counted {
    std::string name;
};
struct Material : Counted {
    std::string textures;
};
struct Geometry : Counted {
    FrameRect bounds;
};
struct Font : Counted {
    u32 height = 14;
};
struct Device : Counted {};

struct Model : Counted {
    FrameRect bounds;
    Vec2 offset;
    FrameRect shown;                        // the area that its projection fills the viewport with
    std::string what;
    u32 alpha = 255;
    bool visible = true;
};

template <typename Handle, typename T>
Handle Make(T* object) {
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
    return Make<HGrTexture>(texture);
}

}  // namespace

std::string g_stageMissingTexture;
u32 LiveGraphics() { return s_live; }
void StageEndDrawing() {}

HGrDevice GrDevCreate(u32, u32, HostWindow*) {
    s_state = {};
    ClearDrawing();
    return Make<HGrDevice>(new Device);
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
    DrawnEndFrame();
}
void GrDevSetViewport(HGrDevice, const GrViewport& v) {
    FrameSize screen = FrameGetScreenSize();
    FrameRect& r = s_state.viewport;
    r = {v.left * screen.width, v.bottom * screen.height, v.right * screen.width, v.top * screen.height};
    if (IsDrawingRecorded())
        g_drawing.lines += "view " + DrawnNumbers(r.left, r.bottom, r.right, r.top) + "\n";
}

// A model whose projection was made for another viewport appears in the wrong place.
static bool IsOff(const Model& model) {
    const FrameRect &a = model.shown, &b = s_state.viewport;
    f32 off = std::max({std::fabs(a.left - b.left), std::fabs(a.bottom - b.bottom), std::fabs(a.right - b.right),
                        std::fabs(a.top - b.top)});
    return off > 0.2f;
}
void GrDevRenderModels(HGrDevice, u32 count, const HGrModel* models, u32) {
    g_drawing.models += count;
    for (u32 i = 0; i < count; ++i) {
        const Model& model = Get<Model>(models[i]);
        EXPECT_FALSE(IsOff(model)) << model.what << " for " << testing::PrintToString(model.shown) << " in "
                                   << testing::PrintToString(s_state.viewport);
        if (!model.visible || !IsDrawingRecorded())
            continue;
        const FrameRect& r = model.bounds;
        g_drawing.lines += DrawnNumbers(r.left + model.offset.x, r.bottom + model.offset.y, r.right + model.offset.x,
                                 r.top + model.offset.y) + " " + model.what;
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

HGrGeoset GrGeosetCreateCached(u32 vertexCount, FvfWord word, const void* vertices, u32 indexCount,
                               const u16* indices) {
    return GrGeosetCreate(vertexCount, word, vertices, indexCount, indices, 0);
}
void GrTransMultiply(u32, const GrRow&, const GrRow&, const GrRow&) {}
void GrTransOrtho(u32, const GrRect& r, f32) { s_state.projection = {r.x0, r.y0, r.x1, r.y1}; }
void GrTransPerspective(u32, f32, f32, f32) {}

HGrTexture GrTextureCreate(const u8* const* levels, ImgFormat, const ImgSize&, u32, u32) {
    u32 first;
    std::memcpy(&first, levels[0], sizeof first);
    return MakeTexture(DrawnColor(first));
}
HGrTexture GrTextureCreateEmpty(ImgFormat, const ImgSize& size, u32, u32) {
    return MakeTexture("page" + std::to_string(size.width) + "x" + std::to_string(size.height));
}
HGrTexture GrTextureCreateFromFile(const char16_t* name, u32) { return MakeTexture(DrawnText(name, STR_ALL)); }
bool GrTextureIsReady(HGrTexture texture) { return Get<Texture>(texture).name != g_stageMissingTexture; }
HGrTexture GrTextureCreateSolidDefault(GrColor color) { return MakeTexture(DrawnColor(color)); }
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
    return Make<HGrMaterial>(material);
}
HGrMaterial GrMaterialCreateSolid(GrColor color, u32, u32) {
    auto* material = new Material;
    material->textures = DrawnColor(color);
    return Make<HGrMaterial>(material);
}

HGrGeoset GrGeosetCreate(u32 vertexCount, FvfWord word, const void* vertices, u32, const u16*, u32) {
    auto* geometry = new Geometry;
    auto* floats = static_cast<const f32*>(vertices);
    u32 stride = (3 + 2 * (word >> 8 & 1));
    FrameRect& r = geometry->bounds;
    r = {floats[0], floats[1], floats[0], floats[1]};
    for (u32 i = 0; i < vertexCount; ++i, floats += stride)
        r = {std::min(r.left, floats[0]), std::min(r.bottom, floats[1]), std::max(r.right, floats[0]),
             std::max(r.top, floats[1])};
    return Make<HGrGeoset>(geometry);
}

HGrModel GrModelCreate(u32, const HGrGeometry* geometries, const HGrMaterial* materials, const void*, const GrColor*) {
    auto* model = new Model;
    model->bounds = Get<Geometry>(geometries[0]).bounds;
    model->what = Get<Material>(materials[0]).textures;
    return Make<HGrModel>(model);
}
void GrModelSetAlpha(HGrModel model, u32 alpha) { Get<Model>(model).alpha = alpha; }
void GrModelSetVisible(HGrModel model, bool on) { Get<Model>(model).visible = on; }
void GrModelSetPartMaterial(HGrModel model, u32, HGrMaterial material) {
    Get<Model>(model).what = Get<Material>(material).textures;
}
void GrModelSetLayer(HGrModel, u32) {}
void GrModelSetDebugId(HGrModel, u32) {}
void GrModelSetTransform(HGrModel, u32) {}
void GrModelCaptureView(HGrModel handle) {
    Model& model = Get<Model>(handle);
    model.offset = s_state.view;
    model.shown = s_state.projection;
}
void GrModelsCaptureView(u32 count, const HGrModel* models) {
    for (u32 i = 0; i < count; ++i)
        GrModelCaptureView(models[i]);
}

// Every character is half as wide as the font is high.
HGrFont GrFontCreate(u32, const GrFontMetrics& metrics) {
    auto* font = new Font;
    font->height = metrics.height;
    return Make<HGrFont>(font);
}
HGrFont GrFontCreateDefault() { return Make<HGrFont>(new Font); }
bool GrFontAddRange(HGrFont, u32, u32, const char16_t*) { return true; }
void GrFontGetMetrics(GrFontMetrics& out, HGrFont font) { out = {0, Get<Font>(font).height}; }
void GrFontMeasure(HGrFont, const char16_t* text, u32 count, f32 width, f32 size, u32, u32& fitting,
                   f32& fittingWidth) {
    f32 each = size / 2;
    u32 length = 0;
    while (length < count && text[length])
        ++length;
    fitting = std::min(length, u32(width / each + 0.001f));
    fittingWidth = f32(fitting) * each;
}
HGrModel GrFontBuildModel(HGrFont, const char16_t* text, u32 count, f32 size, const Vec3& at, const GrRect&, GrColor,
                          u32) {
    auto* model = new Model;
    model->bounds = {at.x, at.y, at.x + f32(count) * size / 2, at.y + size};
    model->what = "\"" + DrawnText(text, count) + "\"";
    return Make<HGrModel>(model);
}
