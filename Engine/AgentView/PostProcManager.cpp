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

constexpr f32 UNSEEN = 1.0f / 512;
constexpr Vec2 NO_BLUR = {0, 1};
static_assert(POST_PROC_SCENE == POST_TARGET_SCENE);

// Each is there from its first target on until all have faded out.
struct Effects {
    std::optional<SmoothedValue<f32>>  bloom;
    std::optional<SmoothedValue<Vec3>> distortion;      // amplitude, frequency, speed
    std::optional<SmoothedValue<Vec2>> blur;            // amount, zoom
    std::optional<SmoothedValue<Vec2>> grade;           // amount of the tint, saturation
    std::optional<SmoothedValue<Vec3>> tint;
    f32 phase = 0;
};

struct Settings {
    u32 mode = 0;
    SmoothedValue<f32> master;
    Effects effects;
    PostProcLook base, look;                            // of the place; with the effects
    Vec2 blur = NO_BLUR;
} s;

bool s_isReady, s_hasPasses;
HandlePtr<HGrModel> s_brightening;

Vec3 ChannelsOf(GrColor color) {
    const Color32 c = Color32::FromArgb(color);
    return Vec3{f32(c.r), f32(c.g), f32(c.b)} * (1.0f / 255);
}

template <typename T>
void Aim(std::optional<SmoothedValue<T>>& value, const T& start, const T& target) {
    if (!value)
        value.emplace().current = start;
    value->target = target;
}

// Moves the effect on, and tells how far it takes a value from its own.
template <typename T>
T Mixed(const T& own, std::optional<SmoothedValue<T>>& effect, f32 seconds) {
    if (!effect)
        return own;
    effect->Step(seconds);
    return own + (effect->current - own) * s.master.current;
}

void Fade(f32 target, f32 seconds) {
    s.master.target = target;
    if (seconds > 0)
        s.master.smoothTime = seconds;
    else
        s.master.Set(target);
}

// Twice the product with a grey above the middle.
HGrModel Brightening() {
    constexpr u32 last = 15;                            // sort order
    if (!s_brightening) {
        // Its colour alone: without a card, even a white texture takes long to read for each pixel of the screen.
        constexpr u32 grey = LAYER_TINTED | GR_LAYER_COLOR_ONLY;
        const HandlePtr<HGrTexture> unread(GrTextureCreateSolidDefault(0xFFFFFFFF));
        s_brightening.reset(
            GrModelCreateQuad({0, 0, 1, 1}, 1, 0,
                              GrPlainMaterial(unread.get(), GR_BLEND_MODULATE_2X, grey, GR_MATERIAL_FLAT, last).get()));
        ModelFillTarget(s_brightening.get());
    }
    const u8 grey = u8(std::min((s.mode ? 0.125f : 0.25f) * s.look.bloom * 255 + 128, 255.0f));
    GrModelSetColor(s_brightening.get(), Color32::Fill(grey).Argb());
    return s_brightening.get();
}

void Render(const std::vector<HGrModel>& models, u32 pass) {
    GrDevRenderModels(nullptr, u32(models.size()), models.data(), pass);
}

}  // namespace

void PostProcManagerInit() {
    constexpr u32 needed = DX_CAP_TARGETS | DX_CAP_ANY_TEXTURE_SIZE, unfit = DX_CAP_DIRECT3D_8;
    constexpr u32 leastMemory = 32 << 20;
    PostProcRelease();
    s_hasPasses = (GrDevGetSetting(nullptr, GR_SETTING_CAPS) & (needed | unfit)) == needed &&
                  GrDevGetSetting(nullptr, GR_SETTING_VIDEO_MEMORY) >= leastMemory;
    s_isReady = true;
}

void PostProcManagerShutdown() {
    PostProcRelease();
    s_brightening.reset();
    s_isReady = s_hasPasses = false;
}

bool PostProcManagerIsReady() { return s_isReady; }

void PostProcManagerReset() { s = {}; }

void PostProcManagerSetEnvMode(u32 mode, f32 bloom) {
    s.mode = mode;
    s.base.bloom = bloom;
}

void PostProcManagerSetTint(GrColor color, f32 amount, f32 saturation) {
    s.base = {s.base.bloom, ChannelsOf(color), amount, saturation};
}

void PostProcManagerFadeIn(f32 seconds) { Fade(1, seconds); }
void PostProcManagerFadeOut(f32 seconds) { Fade(0, seconds); }
void PostProcManagerSetBloomTarget(f32 bloom) { Aim(s.effects.bloom, s.base.bloom, bloom); }
void PostProcManagerSetMotionBlurTarget(f32 amount, f32 zoom) { Aim(s.effects.blur, {amount, zoom}, {amount, zoom}); }

void PostProcManagerSetDistortTarget(f32 amplitude, f32 frequency, f32 speed) {
    Aim(s.effects.distortion, {0, frequency, speed}, {amplitude, frequency, speed});
}

void PostProcManagerSetTintTarget(GrColor color, f32 amount, f32 saturation) {
    Aim(s.effects.tint, ChannelsOf(color), ChannelsOf(color));
    Aim(s.effects.grade, {amount, saturation}, {amount, saturation});
}

void PostProcManagerUpdate(f32 seconds) {
    Effects& effects = s.effects;
    s.master.Step(seconds);
    if (s.master.current <= UNSEEN && s.master.target <= 0)
        effects = {};
    else
        s.master.Step(seconds);                         // the times that callers give are made for two steps
    if (effects.distortion) {
        effects.distortion->Step(seconds);
        effects.phase += seconds * effects.distortion->current.z;
    }
    const Vec2 grade = Mixed(Vec2{s.base.tintAmount, s.base.saturation}, effects.grade, seconds);
    Vec3 tint = s.base.tint;
    if (effects.tint) {                                 // each colour counts as much as there is of it
        effects.tint->Step(seconds);
        const f32 own = s.base.tintAmount * (1 - s.master.current);
        const f32 added = effects.grade->current.x * s.master.current;
        if (own + added > 0)
            tint = (s.base.tint * own + effects.tint->current * added) * (1 / (own + added));
    }
    s.look = {Mixed(s.base.bloom, effects.bloom, seconds), tint, grade.x, grade.y};
    s.blur = Mixed(NO_BLUR, effects.blur, seconds);
}

void PostProcManagerApply(std::vector<HGrModel>& models, const std::vector<HGrModel>* overlays, GrColor background) {
    constexpr u32 everything = DDI_CLEAR_DEPTH | DDI_CLEAR_COLOR;
    const bool isDebugView = GrDevGetDebugMode(nullptr) > 1;
    const bool hasOverlays = overlays && !overlays->empty(), blurs = s.blur.x > UNSEEN;
    const bool isGraded = s.look.tintAmount > UNSEEN || s.look.saturation < 0.98f;
    const bool combines = s.look.bloom > UNSEEN || isGraded || s.effects.distortion;
    if (!(combines || blurs || hasOverlays) || !s_hasPasses || isDebugView ||
        GrDevGetSetting(nullptr, GR_SETTING_SHADER_LEVEL) == 0 || !PostProcPrepareTargets()) {
        if (s.look.bloom > 0 && !isDebugView)
            models.push_back(Brightening());
        GrDevClear(nullptr, everything, background);
        Render(models, 0);
        GrDevEndScene(nullptr);
        return;
    }

    // Only the screen has smooth edges, and the blur needs the last scene while the new one is drawn.
    const bool startsOnScreen = blurs || GrDevGetSetting(nullptr, GR_SETTING_ANTIALIAS) != 0;
    PostProcSetTarget(startsOnScreen ? POST_TARGET_SCREEN : POST_TARGET_SCENE, true);
    GrDevClear(nullptr, everything, background);
    Render(models, 0);
    if (blurs)
        PostProcDrawMotionBlur(s.blur.x, s.blur.y);
    if (startsOnScreen) {
        GrDevEndScene(nullptr);
        GrDevCopyBackBuffer(nullptr, PostProcGetTarget(POST_TARGET_SCENE));
    }

    if (combines) {
        using enum PostProcCombine;
        const Vec3 waves = s.effects.distortion ? s.effects.distortion->current : Vec3{};
        const PostProcDistortion distortion = {s.master.current * waves.x, waves.y, s.effects.phase};
        PostProcDrawGlow();
        PostProcDrawCombined(isGraded ? (s.look.tintAmount > 0 ? Tint : Saturate) : s.mode ? Screen : Add, s.look,
                             s.effects.distortion ? &distortion : nullptr);
    } else if (!startsOnScreen) {
        PostProcDrawCopy();
    }
    PostProcSetTarget(POST_TARGET_SCREEN, true);
    if (hasOverlays)
        Render(*overlays, 2);
    GrDevEndScene(nullptr);
}
