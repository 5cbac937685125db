#include "Base/rtl/SmoothedValue.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/AgentView/PostProcPass.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrTex.h"

#include <algorithm>
#include <optional>

using namespace IAgentView;

namespace {

constexpr f32 INVISIBLE = 1.0f / 512;
constexpr Vec2 NO_BLUR = {0, 1};
enum : u32 { PASS_SCENE = 0, PASS_OVERLAYS = 2 };          // for GrDevRenderModels
constexpr bool WITH_DEPTH = true;                          // for PostProcSetTarget
constexpr u32 CLEAR_FLAGS = DDI_CLEAR_DEPTH | DDI_CLEAR_COLOR;
static_assert(POST_PROC_SCENE == POST_TARGET_SCENE);

// An effect is created when its target value is first set. All are removed when they have faded out.
struct Effects {
    std::optional<SmoothedValue<f32>>  bloom;
    std::optional<SmoothedValue<Vec3>> distortion;      // amplitude, frequency, speed
    std::optional<SmoothedValue<Vec2>> blur;            // amount, zoom
    std::optional<SmoothedValue<Vec2>> grade;           // amount of the tint, saturation
    std::optional<SmoothedValue<Vec3>> tint;
    f32 phase = 0;
};

struct Settings {
    bool hasSoftGlow = false;                           // otherwise, the glow is simply added
    SmoothedValue<f32> master;
    Effects effects;
    PostProcStyle mapStyle, style;                      // the map's; with the effects
    Vec2 blur = NO_BLUR;
} s_settings;

bool s_hasPasses;
HandlePtr<HGrModel> s_brightening;

Vec3 ColorToVector(GrColor color) {
    const Color32 c = Color32::FromArgb(color);
    return Vec3{f32(c.r), f32(c.g), f32(c.b)} * (1.0f / 255);
}

template <typename T>
void SetTarget(std::optional<SmoothedValue<T>>& value, const T& start, const T& target) {
    if (!value)
        value.emplace().current = start;
    value->target = target;
}

// Advances an effect, and returns the map's value with the effect applied.
template <typename T>
T ApplyEffect(const T& mapValue, std::optional<SmoothedValue<T>>& effect, f32 seconds) {
    if (!effect)
        return mapValue;
    effect->Step(seconds);
    return mapValue + (effect->current - mapValue) * s_settings.master.current;
}

void Fade(f32 target, f32 seconds) {
    s_settings.master.target = target;
    if (seconds > 0)
        s_settings.master.smoothTime = seconds;
    else
        s_settings.master.Set(target);
}

// Returns a model that brightens the image by multiplying its colours by twice a light grey.
HGrModel GetBrighteningModel() {
    constexpr u32 sortOrder = 15;
    if (!s_brightening) {
        // Only the colour is used. With software rendering, reading a texture for each pixel is slow, even if it is
        // plain white.
        constexpr u32 layerFlags = LAYER_TINTED | GR_LAYER_COLOR_ONLY;
        const HandlePtr<HGrTexture> texture(GrTextureCreateSolidDefault(0xFFFFFFFF));
        const HandlePtr<HGrMaterial> material =
            GrPlainMaterial(texture.get(), GR_BLEND_MODULATE_2X, layerFlags, GR_MATERIAL_FLAT, sortOrder);
        s_brightening.reset(GrModelCreateQuad({0, 0, 1, 1}, 1, 0, material.get()));
        ModelFillTarget(s_brightening.get());
    }
    // 128 leaves the image as it is.
    const f32 strength = s_settings.hasSoftGlow ? 0.125f : 0.25f;
    const f32 grey = std::min(strength * s_settings.style.bloom * 255 + 128, 255.0f);
    GrModelSetColor(s_brightening.get(), Color32::Fill(u8(grey)).Argb());
    return s_brightening.get();
}

void Render(const std::vector<HGrModel>& models, u32 pass) {
    GrDevRenderModels(nullptr, u32(models.size()), models.data(), pass);
}

// Draws the scene without effects. If possible, brightens the image to make up for the missing glow.
void RenderWithoutPasses(std::vector<HGrModel>& models, GrColor background, bool canBrighten) {
    if (s_settings.style.bloom > 0 && canBrighten)
        models.push_back(GetBrighteningModel());
    GrDevClear(nullptr, CLEAR_FLAGS, background);
    Render(models, PASS_SCENE);
    GrDevEndScene(nullptr);
}

}  // namespace

void PostProcManagerInit() {
    constexpr u32 requiredCaps = DX_CAP_TARGETS | DX_CAP_ANY_TEXTURE_SIZE, excludedCaps = DX_CAP_DIRECT3D_8;
    constexpr u32 minVideoMemory = 32 << 20;
    PostProcRelease();
    s_hasPasses = (GrDevGetSetting(nullptr, GR_SETTING_CAPS) & (requiredCaps | excludedCaps)) == requiredCaps &&
                  GrDevGetSetting(nullptr, GR_SETTING_VIDEO_MEMORY) >= minVideoMemory;
}

void PostProcManagerShutdown() {
    PostProcRelease();
    s_brightening.reset();
    s_hasPasses = false;
}

void PostProcManagerReset() { s_settings = {}; }

void PostProcManagerSetEnvMode(u32 mode, f32 bloom) {
    s_settings.hasSoftGlow = mode != 0;
    s_settings.mapStyle.bloom = bloom;
}

void PostProcManagerSetTint(GrColor color, f32 amount, f32 saturation) {
    s_settings.mapStyle = {s_settings.mapStyle.bloom, ColorToVector(color), amount, saturation};
}

void PostProcManagerFadeIn(f32 seconds) { Fade(1, seconds); }
void PostProcManagerFadeOut(f32 seconds) { Fade(0, seconds); }
void PostProcManagerSetBloomTarget(f32 bloom) { SetTarget(s_settings.effects.bloom, s_settings.mapStyle.bloom, bloom); }
void PostProcManagerSetMotionBlurTarget(f32 amount, f32 zoom) {
    SetTarget(s_settings.effects.blur, {amount, zoom}, {amount, zoom});
}

void PostProcManagerSetDistortTarget(f32 amplitude, f32 frequency, f32 speed) {
    SetTarget(s_settings.effects.distortion, {0, frequency, speed}, {amplitude, frequency, speed});
}

void PostProcManagerSetTintTarget(GrColor color, f32 amount, f32 saturation) {
    SetTarget(s_settings.effects.tint, ColorToVector(color), ColorToVector(color));
    SetTarget(s_settings.effects.grade, {amount, saturation}, {amount, saturation});
}

// Returns the average of the map's tint and that of the effects, weighted by their amounts.
static Vec3 MixTints(const Vec3& effectTint, f32 effectTintAmount) {
    const PostProcStyle& map = s_settings.mapStyle;
    const f32 mapWeight = map.tintAmount * (1 - s_settings.master.current);
    const f32 effectWeight = effectTintAmount * s_settings.master.current;
    if (!(mapWeight + effectWeight > 0))
        return map.tint;
    return (map.tint * mapWeight + effectTint * effectWeight) * (1 / (mapWeight + effectWeight));
}

// Advances the strength of the effects. When they have faded out, removes them.
static void AdvanceFade(f32 seconds) {
    SmoothedValue<f32>& master = s_settings.master;
    master.Step(seconds);
    const bool haveFadedOut = master.current <= INVISIBLE && master.target <= 0;
    if (haveFadedOut) {
        s_settings.effects = {};
        return;
    }
    // Make a second step, so that fades take only half of the time that callers pass. If this step completes the fade,
    // the effects are removed in the next frame.
    master.Step(seconds);
}

// Advances the tint of the effects, and returns its average with the map's tint.
static Vec3 AdvanceTint(f32 seconds) {
    Effects& effects = s_settings.effects;
    if (!effects.tint)
        return s_settings.mapStyle.tint;
    effects.tint->Step(seconds);
    const f32 tintAmount = effects.grade->current.x;    // the grade exists, too, because both are set together
    return MixTints(effects.tint->current, tintAmount);
}

// Advances all effects, and combines them with the map's style.
void PostProcManagerUpdate(f32 seconds) {
    Effects& effects = s_settings.effects;
    const PostProcStyle& map = s_settings.mapStyle;
    AdvanceFade(seconds);

    if (effects.distortion) {
        effects.distortion->Step(seconds);
        effects.phase += seconds * effects.distortion->current.z;
    }
    const Vec2 grade = ApplyEffect(Vec2{map.tintAmount, map.saturation}, effects.grade, seconds);
    const Vec3 tint = AdvanceTint(seconds);
    s_settings.style = {ApplyEffect(map.bloom, effects.bloom, seconds), tint, grade.x, grade.y};
    s_settings.blur = ApplyEffect(NO_BLUR, effects.blur, seconds);
}

// Puts the scene, its glow and the other effects on the screen.
static void DrawCombined(bool isGraded) {
    using enum PostProcCombine;
    PostProcCombine combine;
    if (isGraded)
        combine = s_settings.style.tintAmount > 0 ? Tint : Saturate;
    else
        combine = s_settings.hasSoftGlow ? Screen : Add;

    PostProcDrawGlow();
    const auto& effect = s_settings.effects.distortion;
    if (!effect)
        return PostProcDrawCombined(combine, s_settings.style, nullptr);
    const f32 amplitude = effect->current.x, frequency = effect->current.y;
    const PostProcDistortion distortion = {.amplitude = s_settings.master.current * amplitude,
                                           .frequency = frequency,
                                           .phase = s_settings.effects.phase};
    PostProcDrawCombined(combine, s_settings.style, &distortion);
}

// The effects that are visible at the moment.
struct VisibleEffects {
    bool isBlurred = s_settings.blur.x > INVISIBLE;
    bool isGraded = s_settings.style.tintAmount > INVISIBLE || s_settings.style.saturation < 0.98f;
    // True if an effect needs the scene in a texture, from which it is drawn on the screen.
    bool isCombined = s_settings.style.bloom > INVISIBLE || isGraded || s_settings.effects.distortion;
};

// Draws the models, and the motion blur over them. If they are drawn on the screen, copies the result to the texture of
// the scene.
static void DrawScene(const std::vector<HGrModel>& models, GrColor background, bool startsOnScreen, bool isBlurred) {
    PostProcSetTarget(startsOnScreen ? POST_TARGET_SCREEN : POST_TARGET_SCENE, WITH_DEPTH);
    GrDevClear(nullptr, CLEAR_FLAGS, background);
    Render(models, PASS_SCENE);
    if (isBlurred)
        PostProcDrawMotionBlur(s_settings.blur.x, s_settings.blur.y);
    if (startsOnScreen) {
        GrDevEndScene(nullptr);                         // completes the drawing, so that the result can be copied
        GrDevCopyBackBuffer(nullptr, PostProcGetTarget(POST_TARGET_SCENE));
    }
}

// Draws a frame: the models with the effects, and then the overlays, which the effects don't change. No call begins a
// scene: `GrDevEndScene` completes everything that has been drawn since it was last called.
void PostProcManagerApply(std::vector<HGrModel>& models, const std::vector<HGrModel>* overlays, GrColor background) {
    const VisibleEffects effects;
    const bool hasOverlays = overlays && !overlays->empty();
    const bool needsPasses = effects.isCombined || effects.isBlurred || hasOverlays;
    const bool isDebugView = GrDevGetDebugMode(nullptr) > 1;
    const bool canUsePasses = s_hasPasses && !isDebugView && GrDevGetSetting(nullptr, GR_SETTING_SHADER_LEVEL) != 0;
    if (!needsPasses || !canUsePasses || !PostProcPrepareTargets())
        return RenderWithoutPasses(models, background, !isDebugView);

    // Draw on the screen first if that is antialiased, because textures aren't. The motion blur needs this, too,
    // because it reads the previous scene from the texture.
    const bool startsOnScreen = effects.isBlurred || GrDevGetSetting(nullptr, GR_SETTING_ANTIALIAS) != 0;
    DrawScene(models, background, startsOnScreen, effects.isBlurred);
    // Now the scene is in the texture. It is also on the screen if it was drawn there.
    if (effects.isCombined)
        DrawCombined(effects.isGraded);
    else if (!startsOnScreen)
        PostProcDrawCopy();

    PostProcSetTarget(POST_TARGET_SCREEN, WITH_DEPTH);
    if (hasOverlays)
        Render(*overlays, PASS_OVERLAYS);
    GrDevEndScene(nullptr);
}
