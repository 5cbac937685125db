#include "Engine/AgentView/AvShadow.h"

#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlDraw.h"

#include <algorithm>

namespace IAgentView {

namespace {

constexpr struct { u32 count, size; } POOLS[] = {{}, {}, {1, 128}, {9, 128}, {32, 256}};       // by quality
constexpr u32 MAX_QUALITY = 4, SCRATCH_SIZE = 256;
constexpr f32 MAX_RADIUS = 150, MAX_HEIGHT = 200;
constexpr f32 FULL_DISTANCE = 1000, SWITCH_SECONDS = 0.25f;
constexpr u32 OVERLAY_FLAGS[] = {MAP_OVERLAY_TINTED | MAP_OVERLAY_DARKENS};

u32 s_quality = 3;
struct Shadows {
    std::vector<CShadow*> live;                         // without those that are too large for a texture
    std::vector<HandlePtr<HGrTexture>> free;
    u32 textureCount = 0;
    HandlePtr<HGrTexture> blob, scratch;
    HandlePtr<HGrModel> copy;                           // shows the scratch texture
    f32 sunSine = 1, sunCosine = 0;                     // the cosine is negative if the sun is on the other side
} s_shadows;

// Creates the textures that the shadows share. Their number and size depend on the quality. Models are first drawn into
// the scratch texture. `copy` then draws the scratch texture into the shadow's own texture.
void CreatePool() {
    const bool canDrawIntoTextures = GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_TARGETS;
    const auto [count, size] = POOLS[canDrawIntoTextures ? s_quality : 0];
    s_shadows.free.clear();
    s_shadows.copy.reset();
    s_shadows.scratch.reset();
    s_shadows.textureCount = count;
    if (count == 0)
        return;
    for (u32 i = 0; i < count; ++i)
        s_shadows.free.emplace_back(GrTextureCreateRenderTarget({size, size}, false));
    s_shadows.scratch.reset(GrTextureCreateRenderTarget({SCRATCH_SIZE, SCRATCH_SIZE}, false));
    s_shadows.copy.reset(GrModelCreateQuad(
        {0, 0, 1, 1}, 1, 0,
        GrPlainMaterial(s_shadows.scratch.get(), GR_BLEND_REPLACE, GR_LAYER_CLAMPED, GR_MATERIAL_FLAT).get()));
    ModelFillTarget(s_shadows.copy.get());
}

// Returns the colour that is subtracted from the ground's colour. With more ambient light, the shadow is lighter.
GrColor ShadowColor(f32 strength) {
    const MapLight light = MapGetLight(0);
    const Color32 sun = Color32::FromArgb(light.sunColor), ambient = Color32::FromArgb(light.ambientColor);
    const f32 brightness = (0.212671f * sun.r + 0.71516f * sun.g + 0.072169f * sun.b) * light.sunIntensity / 255;
    const f32 ambientFraction = std::clamp(1 - brightness + light.ambientIntensity, 0.0f, 0.75f);
    const auto channel = [&](u8 value) { return u8(MathRoundU((255 - value * ambientFraction) * strength)); };
    return Color32{channel(ambient.b), channel(ambient.g), channel(ambient.r), 255}.Argb();
}

}  // namespace

void CShadow::Init() {
    constexpr f32 degree = PI / 180;
    const f32 angle = MapGetLight(1).sunAngle;          // from 0 to 180 degrees: 140 means 40 above the horizon
    const f32 elevation = std::clamp(std::asin(std::sin(angle)), 40 * degree, 85 * degree);
    s_shadows.sunSine = std::sin(elevation);
    s_shadows.sunCosine = std::copysign(std::cos(elevation), std::cos(angle));
    s_shadows.blob.reset(GrTextureCreateFromFile(FileIdToName(AV_FILE_SHADOW), GR_TEX_SINGLE_LEVEL));
    CreatePool();
}

void CShadow::Shutdown() { s_shadows = {}; }

void CShadow::SetQuality(u32 quality) {
    ASSERT(quality <= MAX_QUALITY);
    if (std::exchange(s_quality, quality) == quality || !s_shadows.blob)
        return;
    for (CShadow* shadow : s_shadows.live)
        shadow->SetHasTexture(false);
    CreatePool();
    AssignTextures(GetReferencePoint(), true);          // immediately, because the next frame may be a screenshot
}

f32 CShadow::GetMaxDistance() { return s_quality == MAX_QUALITY ? 2500 : 1500; }

CShadow::CShadow(HModel model, const Vec3& position, bool hasPriority)
    : m_hasPriority(hasPriority), m_position(position) {
    const ModelExtent size = ModelGetFileVector(model, 0);
    const f32 scale = ModelGetScale(model);
    const bool isTooLarge = size.radius * scale >= MAX_RADIUS || (size.top - size.bottom) * scale >= MAX_HEIGHT;
    if (isTooLarge)                                     // it always remains a blob
        return;
    s_shadows.live.push_back(this);
    if (hasPriority)
        AssignTextures(position, true);                 // it can take the texture of another shadow
    else
        SetHasTexture(true);
}

CShadow::~CShadow() {
    SetHasTexture(false);
    std::erase(s_shadows.live, this);
}

// If no texture is free, the shadow remains a blob.
void CShadow::SetHasTexture(bool on) {
    m_pendingHasTexture.reset();
    if (on == HasTexture() || (on && s_shadows.free.empty()))
        return;
    m_overlay.reset();
    m_extent = m_largestSinceChange = {};
    if (on) {
        m_texture = std::move(s_shadows.free.back());
        s_shadows.free.pop_back();
    } else {
        s_shadows.free.push_back(std::move(m_texture));
    }
}

// The shadows with priority get the textures first, and then the nearest ones. If `isImmediate` is false, shadows that
// gain or lose a texture fade out first.
void CShadow::AssignTextures(const Vec3& centre, bool isImmediate) {
    const auto getOrder = [&](const CShadow* shadow) {
        constexpr f32 first = -1;
        return shadow->m_hasPriority ? first : Vec3LengthSq(shadow->m_position - centre);
    };
    std::ranges::sort(s_shadows.live, {}, getOrder);
    // Go backwards, so that textures are released before they are reused.
    for (size_t i = s_shadows.live.size(); i-- > 0;) {
        CShadow& shadow = *s_shadows.live[i];
        const bool getsTexture = i < s_shadows.textureCount;
        if (isImmediate)
            shadow.SetHasTexture(getsTexture);
        else if (shadow.HasTexture() != getsTexture)
            shadow.m_pendingHasTexture = getsTexture;
    }
}

// Hands out the textures again in three phases, which take several frames: choose the shadows that change, wait until
// all of them have faded out, and then change them at the same time.
void CShadow::Reassign(const Vec3& centre) {
    const auto isChanging = [](const CShadow* shadow) { return shadow->m_pendingHasTexture.has_value(); };
    const auto isFadingOut = [&](const CShadow* shadow) { return isChanging(shadow) && shadow->m_switchFade > 0; };
    if (std::ranges::none_of(s_shadows.live, isChanging))
        return AssignTextures(centre, false);
    if (std::ranges::any_of(s_shadows.live, isFadingOut))
        return;
    // Release textures first, so that there are enough for the others.
    ApplyPending(false);
    ApplyPending(true);
}

// Changes the shadows that will get a texture, or those that will lose theirs.
void CShadow::ApplyPending(bool hasTexture) {
    for (CShadow* shadow : s_shadows.live)
        if (shadow->m_pendingHasTexture == hasTexture)
            shadow->SetHasTexture(hasTexture);
}

void CShadow::SetFade(f32 seconds) {
    m_fade = 1;
    m_fadeRate = seconds > 0 ? 1 / seconds : 0;
}

// Draws the model into the shadow's texture. `seconds` advances the model's animation.
void CShadow::DrawModel(HModel model, f32 seconds) {
    static std::vector<HGrModel> parts;
    parts.clear();
    ModelRender(model, &parts, seconds, MODEL_DRAW_KEEP_DETAIL | MODEL_DRAW_NO_EFFECTS);
    Measure(parts);
    if (m_overlay)
        Draw(parts);
}

void CShadow::CreateBlob(HModel model) {
    const f32 radius = std::min(ModelGetFileVector(model, 1).radius * ModelGetScale(model) * 0.75f, MAX_RADIUS);
    const HGrTexture blob = s_shadows.blob.get();
    m_overlay.reset(MapOverlayCreate({&blob, 1}, radius, OVERLAY_FLAGS));
}

// Advances the fades, and returns the opacity of the shadow. It is less than 0 beyond the maximum distance.
f32 CShadow::StepFades(f32 seconds, f32 distance) {
    m_fade = std::max(m_fade - m_fadeRate * seconds, 0.0f);
    const f32 switchStep = (m_pendingHasTexture ? -seconds : seconds) / SWITCH_SECONDS;
    m_switchFade = std::clamp(m_switchFade + switchStep, 0.0f, 1.0f);
    const f32 distanceFade = (GetMaxDistance() - distance) / (GetMaxDistance() - FULL_DISTANCE);
    return std::min({m_fade, m_switchFade, distanceFade});
}

// Returns true if it has drawn the model into the shadow's texture, which also advances the model's animation.
bool CShadow::Update(HModel model, const Vec3& position, u32 plane, f32 seconds, f32 speed, f32 distance) {
    m_position = position;
    const f32 strength = StepFades(seconds, distance);
    if (strength <= 0) {
        if (m_overlay)
            MapOverlayHide(m_overlay.get());
        return false;
    }
    if (m_texture)
        DrawModel(model, seconds * speed);
    else if (!m_overlay)
        CreateBlob(model);
    if (m_overlay) {
        MapOverlayShow(m_overlay.get());
        MapOverlaySetColor(m_overlay.get(), ShadowColor(strength));
        MapOverlaySetPosition(m_overlay.get(), {position.x, position.y, plane}, {1, 0});
    }
    return HasTexture();
}

// Updates the area for the texture, and returns true if it has changed. The area grows immediately, but rarely shrinks.
// Otherwise, the shadow would shake with each movement.
bool CShadow::UpdateExtent(const Extent& newExtent) {
    constexpr f32 margin = 10;
    constexpr u32 framesToShrink = 500;
    const bool isWider = newExtent.radius > m_extent.radius, isTaller = newExtent.height > m_extent.height;
    if (isWider || isTaller) {
        if (isWider)
            m_extent.radius = newExtent.radius + margin;
        if (isTaller)
            m_extent.height = newExtent.height + margin;
    } else {
        m_largestSinceChange = {std::max(m_largestSinceChange.radius, newExtent.radius),
                                std::max(m_largestSinceChange.height, newExtent.height)};
        ++m_steadyFrames;
        if (m_steadyFrames < framesToShrink)
            return false;
        m_extent = m_largestSinceChange;
    }
    m_largestSinceChange = {};
    m_steadyFrames = 0;
    return true;
}

// Measures the model, and adapts the overlay if the shadow needs another area.
void CShadow::Measure(std::span<const HGrModel> parts) {
    if (parts.empty())
        return;
    f32  partsRadius = 0;
    Vec2 rangeOfZ;
    GrModelsMeasureExtent(u32(parts.size()), parts.data(), Flat(m_position), partsRadius, rangeOfZ);
    const f32 top = std::min(rangeOfZ.x, rangeOfZ.y);   // z points down
    const f32 height = m_position.z - top;
    if (UpdateExtent({std::clamp(partsRadius, 1.0f, MAX_RADIUS), std::clamp(height, 1.0f, MAX_HEIGHT)}))
        UpdateOverlay();
}

// Fits the overlay to the area of the shadow, which extends from the feet in the direction away from the sun. `length`
// is negative if the shadow falls towards smaller x.
void CShadow::UpdateOverlay() {
    const f32 radius = m_extent.radius, length = m_extent.height * s_shadows.sunCosine / s_shadows.sunSine;
    const Rect rect = {std::min(length, 0.0f) - radius, -radius, std::max(length, 0.0f) + radius, radius};
    const HGrTexture texture = m_texture.get();
    if (!m_overlay)
        m_overlay.reset(MapOverlayCreateRect(rect, {&texture, 1}, OVERLAY_FLAGS));
    else
        MapOverlaySetRect(m_overlay.get(), rect);
}

// Prepares the model to be drawn as it is seen from the sun.
void CShadow::CaptureFromSun(std::span<const HGrModel> parts) const {
    constexpr f32 depth = 25000;
    // The image's x axis is the direction in which the shadow falls. The model fits into an upright cylinder. Seen from
    // the sun, the cylinder is tilted: its height appears shortened by the cosine of the sun's elevation, and its
    // radius by the sine. The image is long enough for both together. The cosine is negative if the shadow falls
    // towards smaller x.
    const f32 halfHeight = m_extent.height / 2;
    const f32 halfLength = std::fabs(s_shadows.sunCosine) * halfHeight + s_shadows.sunSine * m_extent.radius;
    const Vec3 target = m_position + UP * halfHeight;
    const Vec3 camera = target - Vec3{s_shadows.sunCosine, 0, s_shadows.sunSine} * (depth / 2);
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {-halfLength, -m_extent.radius, halfLength, m_extent.radius}, depth);
    GrTransLookAt(GR_TRANS_VIEW, camera, target, {0, 1, 0});
    GrModelsCaptureView(u32(parts.size()), parts.data());
}

// Draws the model into the scratch texture in white on black: a white fog that begins at the camera hides all colours.
// The border remains black, because the overlay repeats it around the shadow.
static void DrawSilhouette(std::span<const HGrModel> parts) {
    constexpr f32 border = 2.6f / SCRATCH_SIZE, NEAR = 1.0f / 1024;
    GrDevPushFog(nullptr);
    GrDevSetFog(nullptr, 0xFFFFFFFF, NEAR, 1 + NEAR);
    GrDevSetRenderTarget(nullptr, s_shadows.scratch.get(), false);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevClear(nullptr, DDI_CLEAR_COLOR, 0);
    GrDevSetViewport(nullptr, {border, border, 1 - border, 1 - border});
    GrDevRenderModels(nullptr, u32(parts.size()), parts.data(), 1);
    GrDevPopFog(nullptr);
}

void CShadow::Draw(std::span<const HGrModel> parts) {
    CaptureFromSun(parts);
    DrawSilhouette(parts);

    // Copy the result to the shadow's own texture, which can be smaller.
    const HGrModel copy = s_shadows.copy.get();
    GrDevSetRenderTarget(nullptr, m_texture.get(), false);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevRenderModels(nullptr, 1, &copy, 1);
    GrDevSetRenderTarget(nullptr, nullptr, true);
}

}  // namespace IAgentView

void AgentViewSetShadowPref(u32 quality) { IAgentView::CShadow::SetQuality(quality); }
u32  AgentViewGetShadowPref() { return IAgentView::s_quality; }
