#include "Ui/Game/Item/GmDollGlow.h"

#include "Base/rtl/File.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Ui/Game/Item/ItemArt.h"

// Makes a material with a layer of rays and two layers of clouds.
static HandlePtr<HGrMaterial> MakeMaterial() {
    constexpr u32 fullSizeOnly = 0x30;              // texture flags
    const HandlePtr<HGrTexture> rays(GrTextureCreateFromFile(FileIdToName(ITEM_FILE_GLOW_RAYS), fullSizeOnly));
    const HandlePtr<HGrTexture> clouds(GrTextureCreateFromFile(FileIdToName(ITEM_FILE_GLOW_CLOUDS), fullSizeOnly));

    // The following arrays have an element for each layer.
    constexpr u32 layerCount = 3;
    constexpr u32 raysFlags =
        GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA | GR_LAYER_CLAMPED;
    const HGrTexture textures[layerCount] = {rays.get(), clouds.get(), clouds.get()};
    const u32 blendModes[layerCount] = {GR_BLEND_BY_ALPHA, GR_BLEND_MODULATE, GR_BLEND_MODULATE};
    const u32 layerFlags[layerCount] = {raysFlags, GR_LAYER_TRANSFORMED, GR_LAYER_TRANSFORMED};
    const s32 textureArrays[layerCount] = {0, 0, 0};
    const s32 transforms[layerCount] = {-1, 0, 1};  // slots of GrModelSetTexTransform; -1: doesn't move
    return HandlePtr<HGrMaterial>(
        GrMaterialCreate(layerCount, textures, blendModes, layerFlags, textureArrays, transforms, GR_MATERIAL_FLAT, 0));
}

// Creates a disc, on which Draw moves the clouds at different speeds.
GmDollGlow::GmDollGlow() {
    constexpr u32 segments = 32, wholeTexture = 1;
    constexpr f32 radius = 184.3687f;
    const HandlePtr<HGrMaterial> material = MakeMaterial();
    m_model.reset(GrModelCreateDisc({0, 0, 0}, segments, radius, wholeTexture, material.get()));
    GrModelSetLayer(m_model.get(), GR_LAYER_UI);
}

void GmDollGlow::SetColor(GrColor color, bool isImmediate) {
    m_color.target = {f32(color >> 16 & 0xFF), f32(color >> 8 & 0xFF), f32(color & 0xFF)};
    if (isImmediate)
        m_color.Set(m_color.target);
}

static GrColor PackColor(f32 alpha, const Vec3& color) {
    const auto toByte = [](f32 value) { return u32(std::clamp(value, 0.f, 255.f)); };
    return toByte(alpha * 255) << 24 | toByte(color.x) << 16 | toByte(color.y) << 8 | toByte(color.z);
}

// Moves the two layers of clouds in opposite directions. Changes the texture transform.
static void MoveClouds(HGrModel disc, f32 phase) {
    constexpr struct { f32 speed, scale; } cloudLayers[] = {{0.4f, 6.141414f}, {-0.6f, 3.878788f}};
    for (u32 i = 0; i < std::size(cloudLayers); ++i) {
        GrTransIdentity(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {cloudLayers[i].speed * phase, 0, 0});
        GrTransScale(GR_TRANS_TEXTURE, cloudLayers[i].scale);
        GrModelSetTexTransform(disc, i);
    }
}

// Draws the disc in its current colour, with clouds that drift across it.
void GmDollGlow::Draw(HFrame frame, f32 seconds, f32 alpha) {
    constexpr f32 drift = 0.1f;
    constexpr f32 maxPhase = 4096;                  // begins again there, as large numbers would be too coarse
    const HGrModel model = m_model.get();
    m_color.Step(seconds);
    m_phase = std::fmod(m_phase + seconds * drift, maxPhase);
    GrModelSetColor(model, PackColor(alpha, m_color.current));
    const GrTransScope texture(GR_TRANS_TEXTURE);
    MoveClouds(model, m_phase);

    // The disc is horizontal. It has its own camera, which looks down on it.
    constexpr f32 distance = 220.2202f, farDistance = 48'000;
    constexpr f32 fieldOfView = 0.90757126f;        // 52 degrees
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, {0, 0, -distance}, {0, 0, 0}, {0, 1, 0});
    FrameSetPerspective(frame, 0, fieldOfView, farDistance);
    GrModelCaptureView(model);
    GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);
    GrDevRenderModels(nullptr, 1, &model, 0);
}
