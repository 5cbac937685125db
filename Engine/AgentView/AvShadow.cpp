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
constexpr u32 BEST = 4, SCRATCH_SIZE = 256;
constexpr f32 WIDEST = 150, TALLEST = 200;
constexpr f32 FULL_DISTANCE = 1000, SWITCH_SECONDS = 0.25f;
constexpr u32 DARKENS[] = {MAP_OVERLAY_ADDED | MAP_OVERLAY_OTHER_OP};

u32 s_quality = 3;
struct Shadows {
    std::vector<CShadow*> live;                         // without those that are too large for a texture
    std::vector<HandlePtr<HGrTexture>> free;
    u32 textureCount = 0;
    HandlePtr<HGrTexture> blob, scratch;
    HandlePtr<HGrModel> copy;                           // shows the scratch texture
    f32 sunSine = 1, sunCosine = 0;                     // below 0: it stands on the other side
} s;

void CreatePool() {
    const auto [count, size] = POOLS[GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_TARGETS ? s_quality : 0];
    s.free.clear();
    s.copy.reset();
    s.scratch.reset();
    s.textureCount = count;
    if (count == 0)
        return;
    for (u32 i = 0; i < count; ++i)
        s.free.emplace_back(GrTextureCreateRenderTarget({size, size}, false));
    s.scratch.reset(GrTextureCreateRenderTarget({SCRATCH_SIZE, SCRATCH_SIZE}, false));
    s.copy.reset(GrModelCreateQuad(
        {0, 0, 1, 1}, 1, 0,
        GrPlainMaterial(s.scratch.get(), GR_BLEND_REPLACE, GR_LAYER_CLAMPED, GR_MATERIAL_FLAT).get()));
    ModelFillTarget(s.copy.get());
}

// What is taken from the ground's colour: the more, the less the sky lights it.
GrColor ShadowColor(f32 strength) {
    const MapLight light = MapGetLight(0);
    const Color32 sun = Color32::FromArgb(light.sunColor), ambient = Color32::FromArgb(light.ambientColor);
    const f32 brightness = (0.212671f * sun.r + 0.71516f * sun.g + 0.072169f * sun.b) * light.sunIntensity / 255;
    const f32 share = std::clamp(1 - brightness + light.ambientIntensity, 0.0f, 0.75f);
    const auto channel = [&](u8 value) { return u8(MathRoundU((255 - value * share) * strength)); };
    return Color32{channel(ambient.b), channel(ambient.g), channel(ambient.r), 255}.Argb();
}

}  // namespace

void CShadow::Init() {
    constexpr f32 degree = PI / 180;
    const f32 angle = MapGetLight(1).sunAngle;          // of a full circle: 140 degrees is 40 high
    const f32 elevation = std::clamp(std::asin(std::sin(angle)), 40 * degree, 85 * degree);
    s.sunSine = std::sin(elevation);
    s.sunCosine = std::copysign(std::cos(elevation), std::cos(angle));
    s.blob.reset(GrTextureCreateFromFile(FileIdToName(AV_FILE_SHADOW), GR_TEX_SINGLE_LEVEL));
    CreatePool();
}

void CShadow::Shutdown() { s = {}; }

void CShadow::SetQuality(u32 quality) {
    ASSERT(quality <= BEST);
    if (std::exchange(s_quality, quality) == quality || !s.blob)
        return;
    for (CShadow* shadow : s.live)
        shadow->Switch(false);
    CreatePool();
    Assign(GetReferencePoint(), true);                  // a picture that is kept is the next one
}

f32 CShadow::Reach() { return s_quality == BEST ? 2500 : 1500; }

CShadow::CShadow(HModel model, const Vec3& position, bool hasPriority)
    : m_hasPriority(hasPriority), m_position(position) {
    const ModelFileVector size = ModelGetFileVector(model, 0);
    const f32 scale = ModelGetScale(model);
    if (size.radius * scale >= WIDEST || (size.top - size.bottom) * scale >= TALLEST)
        return;
    s.live.push_back(this);
    if (hasPriority)
        Assign(position, true);
    else
        Switch(true);
}

CShadow::~CShadow() {
    Switch(false);
    std::erase(s.live, this);
}

// It stays a blob when there is no texture left.
void CShadow::Switch(bool toTexture) {
    m_switchesTo.reset();
    if (toTexture == HasTexture() || (toTexture && s.free.empty()))
        return;
    m_overlay.reset();
    m_extent = m_largest = {};
    if (toTexture) {
        m_texture = std::move(s.free.back());
        s.free.pop_back();
    } else {
        s.free.push_back(std::move(m_texture));
    }
}

void CShadow::Assign(const Vec3& centre, bool isAtOnce) {
    std::ranges::sort(s.live, {}, [&](const CShadow* shadow) {
        return shadow->m_hasPriority ? -1 : Vec3LengthSq(shadow->m_position - centre);
    });
    for (size_t i = s.live.size(); i-- > 0;) {          // those that give up a texture come first
        CShadow& shadow = *s.live[i];
        if (isAtOnce)
            shadow.Switch(i < s.textureCount);
        else if (shadow.HasTexture() != (i < s.textureCount))
            shadow.m_switchesTo = i < s.textureCount;
    }
}

// All that are to change do so together, so that no more textures are promised than there are.
void CShadow::Reassign(const Vec3& centre) {
    if (std::ranges::none_of(s.live, [](const CShadow* shadow) { return shadow->m_switchesTo.has_value(); }))
        return Assign(centre, false);
    if (std::ranges::any_of(s.live,
                            [](const CShadow* shadow) { return shadow->m_switchesTo && shadow->m_switchFade > 0; }))
        return;
    for (bool toTexture : {false, true})
        for (CShadow* shadow : s.live)
            if (shadow->m_switchesTo == toTexture)
                shadow->Switch(toTexture);
}

void CShadow::SetFade(f32 seconds) {
    m_fade = 1;
    m_fadeRate = seconds > 0 ? 1 / seconds : 0;
}

bool CShadow::Update(HModel model, const Vec3& position, u32 plane, f32 seconds, f32 speed, f32 distance) {
    m_position = position;
    m_fade = std::max(m_fade - m_fadeRate * seconds, 0.0f);
    m_switchFade = std::clamp(m_switchFade + (m_switchesTo ? -seconds : seconds) / SWITCH_SECONDS, 0.0f, 1.0f);
    const f32 strength = std::min({m_fade, m_switchFade, (Reach() - distance) / (Reach() - FULL_DISTANCE)});
    if (strength <= 0) {
        if (m_overlay)
            MapOverlayHide(m_overlay.get());
        return false;
    }
    if (m_texture) {
        static std::vector<HGrModel> parts;
        parts.clear();
        ModelRender(model, &parts, seconds * speed, MODEL_DRAW_KEEP_DETAIL | MODEL_DRAW_NO_EFFECTS);
        Measure(parts);
        if (m_overlay)
            Draw(parts);
    } else if (!m_overlay) {
        const f32 radius = std::min(ModelGetFileVector(model, 1).radius * ModelGetScale(model) * 0.75f, WIDEST);
        const HGrTexture blob = s.blob.get();
        m_overlay.reset(MapOverlayCreate({&blob, 1}, radius, DARKENS));
    }
    if (m_overlay) {
        MapOverlayShow(m_overlay.get());
        MapOverlaySetColor(m_overlay.get(), ShadowColor(strength));
        MapOverlaySetPosition(m_overlay.get(), {position.x, position.y, plane}, {1, 0});
    }
    return HasTexture();
}

// The room for the picture grows at once and shrinks seldom, or the shadow would swim with each movement.
void CShadow::Measure(std::span<const HGrModel> parts) {
    constexpr f32 margin = 10;
    constexpr u32 framesToShrink = 500;
    if (parts.empty())
        return;
    f32  reach = 0;
    Vec2 heights;
    GrModelsMeasureExtent(u32(parts.size()), parts.data(), Flat(m_position), reach, heights);
    const Extent now = {std::clamp(reach, 1.0f, WIDEST),
                        std::clamp(m_position.z - std::min(heights.x, heights.y), 1.0f, TALLEST)};
    if (now.radius > m_extent.radius || now.height > m_extent.height) {
        m_extent = {now.radius > m_extent.radius ? now.radius + margin : m_extent.radius,
                    now.height > m_extent.height ? now.height + margin : m_extent.height};
    } else {
        m_largest = {std::max(m_largest.radius, now.radius), std::max(m_largest.height, now.height)};
        if (++m_steadyFrames < framesToShrink)
            return;
        m_extent = m_largest;
    }
    m_largest = {};
    m_steadyFrames = 0;
    const f32 radius = m_extent.radius, length = m_extent.height * s.sunCosine / s.sunSine;
    const Rect rect = {std::min(length, 0.0f) - radius, -radius, std::max(length, 0.0f) + radius, radius};
    if (const HGrTexture texture = m_texture.get(); !m_overlay)
        m_overlay.reset(MapOverlayCreateRect(rect, {&texture, 1}, DARKENS));
    else
        MapOverlaySetRect(m_overlay.get(), rect);
}

// White on black: a fog that begins at the eye hides all colours. The border stays black, since the ground around the
// shadow repeats it.
void CShadow::Draw(std::span<const HGrModel> parts) {
    constexpr f32 depth = 25000, border = 2.6f / SCRATCH_SIZE, NEAR = 1.0f / 1024;
    const f32 halfHeight = m_extent.height / 2;
    const f32 halfWidth = std::fabs(s.sunCosine) * halfHeight + s.sunSine * m_extent.radius;
    const Vec3 target = m_position + UP * halfHeight;
    {
        const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
        GrTransOrtho(GR_TRANS_PROJECTION, {-halfWidth, -m_extent.radius, halfWidth, m_extent.radius}, depth);
        GrTransLookAt(GR_TRANS_VIEW, target - Vec3{s.sunCosine, 0, s.sunSine} * (depth / 2), target, {0, 1, 0});
        GrModelsCaptureView(u32(parts.size()), parts.data());
    }
    GrDevPushFog(nullptr);
    GrDevSetFog(nullptr, 0xFFFFFFFF, NEAR, 1 + NEAR);
    GrDevSetRenderTarget(nullptr, s.scratch.get(), false);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevClear(nullptr, DDI_CLEAR_COLOR, 0);
    GrDevSetViewport(nullptr, {border, border, 1 - border, 1 - border});
    GrDevRenderModels(nullptr, u32(parts.size()), parts.data(), 1);
    GrDevPopFog(nullptr);

    const HGrModel copy = s.copy.get();
    GrDevSetRenderTarget(nullptr, m_texture.get(), false);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevRenderModels(nullptr, 1, &copy, 1);
    GrDevSetRenderTarget(nullptr, nullptr, true);
}

}  // namespace IAgentView

void AgentViewSetShadowPref(u32 quality) { IAgentView::CShadow::SetQuality(quality); }
u32  AgentViewGetShadowPref() { return IAgentView::s_quality; }
