#include "Ui/Pregame/UiPortrait.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Ui/Controls/UiCardSelect.h"

// GrDevEndScene reports whether anything has failed since it was last called.
static void ForgetDeviceFailures() { GrDevEndScene(nullptr); }
static bool HasDeviceFailed() { return !GrDevEndScene(nullptr); }

// Creates the texture to draw into, and creates it again whenever the device has been reset. Returns false if that
// isn't possible.
bool UiPortrait::PrepareTarget() {
    const u32 resetCount = GrDevGetFrameCount(nullptr);    // despite its name, returns the number of device resets
    if (resetCount == m_resetCount)
        return bool(m_material);
    m_resetCount = resetCount;
    m_material.reset();
    if (!(GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_TARGETS))
        return false;
    ForgetDeviceFailures();
    m_target.reset(GrTextureCreateRenderTarget(m_size, 0));
    if (m_target && !HasDeviceFailed())
        m_material = UiCardCreateMaterial(m_target.get());
    return bool(m_material);
}

// Makes the models remember the view of this camera, for when they are drawn.
void UiPortrait::ApplyCamera(std::span<const HGrModel> models, const Camera& camera) const {
    constexpr f32 farPlane = 1000;
    const f32 halfWidth = std::tan(camera.fieldOfView / 2) * farPlane;
    const f32 halfHeight = halfWidth * f32(m_size.height) / f32(m_size.width);
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransLookAt(GR_TRANS_VIEW, camera.eye, camera.target, {0, 0, -1});
    GrTransFrustum(GR_TRANS_PROJECTION, {-halfWidth, -halfHeight, halfWidth, halfHeight}, farPlane);
    GrModelsCaptureView(u32(models.size()), models.data());
}

// Draws the backdrop and the character, and returns the result as a material, or null.
HGrMaterial UiPortrait::Draw(std::span<const HGrModel> characterModels, const Camera& camera, HGrModel backdrop) {
    if (!PrepareTarget())
        return nullptr;
    if (!characterModels.empty())
        ApplyCamera(characterModels, camera);
    GrDevSetRenderTarget(nullptr, m_target.get(), true);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
    GrDevRenderModels(nullptr, 1, &backdrop, 0);
    GrDevRenderModels(nullptr, u32(characterModels.size()), characterModels.data(), 0);
    GrDevSetRenderTarget(nullptr, nullptr, true);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    return m_material.get();
}

// Creates a model that fills the whole portrait, behind the character.
HandlePtr<HGrModel> UiPortrait::CreateBackdrop(u32 file) {
    constexpr u32 blendReplace = 0, behindEverything = 0x1C0, sortFirst = 1;
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), 0));
    const auto material = GrPlainMaterial(texture.get(), blendReplace, GR_LAYER_CLAMPED, behindEverything, sortFirst);
    constexpr f32 z = 0.999f;
    const std::vector<GrTexturedVertex> corners = {
        {{-1, -1, z}, {0, 1}}, {{-1, 1, z}, {0, 0}}, {{1, -1, z}, {1, 1}}, {{1, 1, z}, {1, 0}}};
    HandlePtr<HGrModel> quad = GrPlainModel(GrPlainSquares(corners).get(), material.get());
    // The backdrop doesn't use the character's camera.
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {-1, -1, 1, 1}, 1);
    GrModelCaptureView(quad.get());
    return quad;
}
