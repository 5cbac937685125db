#include "Engine/Map/MapOverlay.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapInt.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlCollide.h"

namespace {

constexpr f32 MIN_SIZE = 1;
constexpr f32 ABOVE_GROUND = 0.5f;

struct Layer {
    HandlePtr<HGrTexture> texture;
    u32 flags = 0;                                // MapOverlayLayerFlags
    f32 params[MAP_OVERLAY_PARAM_COUNT] = {0.5f, 0, 0.5f, 0.1f, 0, 2, TURN / 8};
};

// Returns a value that swings between 0 and 1, `rate` times a second.
f32 GetWave(f64 time, f32 phase, f32 rate) {
    return (std::cos(TURN * f32(std::fmod(rate * (phase + time), 1.0))) + 1) / 2;
}

// The opacity of a pulsing layer swings between 1 and `1 - depth`.
f32 GetPulseOpacity(const Layer& layer, f64 time) {
    const auto& params = layer.params;
    return 1 - params[MAP_OVERLAY_PULSE_DEPTH] *
                   GetWave(time, params[MAP_OVERLAY_PULSE_PHASE], params[MAP_OVERLAY_PULSE_RATE]);
}

// Returns the factor for the texture coordinates of a swelling layer. The larger it is, the smaller the texture looks.
f32 GetSwellFactor(const Layer& layer, f64 time) {
    const auto& params = layer.params;
    const f32 shrinkage = GetWave(time, params[MAP_OVERLAY_SWELL_PHASE], params[MAP_OVERLAY_SWELL_RATE]) *
                          params[MAP_OVERLAY_SWELL_DEPTH];
    return 1 / (1 - shrinkage);
}

// Returns the direction of a turning layer, as a vector of length 1.
Vec2 GetTurnDirection(const Layer& layer, f64 time) {
    const f32 angle = f32(std::fmod(layer.params[MAP_OVERLAY_TURN_SPEED] * time, f64(TURN)));
    return {std::cos(angle), std::sin(angle)};
}

// Rotates a point around the origin, by the angle between the x axis and `direction`.
Vec2 Rotate(const Vec2& point, const Vec2& direction) {
    return {point.x * direction.x - point.y * direction.y, point.x * direction.y + point.y * direction.x};
}

} // namespace

class MapOverlay final : public CRefObject {
public:
    explicit MapOverlay(MapOverlayList& list) : m_list(list) { m_list.overlays.push_back(this); }
    ~MapOverlay() override { std::erase(m_list.overlays, this); }

    void SetTextures(std::span<const HGrTexture> textures, std::span<const u32> layerFlags) {
        ASSERT(!textures.empty() && (layerFlags.empty() || layerFlags.size() == textures.size()));
        layers = std::vector<Layer>(textures.size());
        for (size_t i = 0; i < textures.size(); ++i) {
            layers[i].texture.reset(HandleDuplicate(textures[i]));
            layers[i].flags = layerFlags.empty() ? 0 : layerFlags[i];
        }
        BuildMaterial();
    }
    void SetDisc(f32 newRadius) {
        isDisc = true;
        radius = std::max(newRadius, MIN_SIZE);
        rect = {-radius, -radius, radius, radius};
        textureScale = {0.5f / radius, 0.5f / radius};          // textures are as wide as the disc
        isOutdated = true;
    }
    void SetRect(Rect newRect) {
        ASSERT(newRect.right > newRect.left && newRect.bottom > newRect.top);
        newRect.right = std::max(newRect.right, newRect.left + MIN_SIZE);
        newRect.bottom = std::max(newRect.bottom, newRect.top + MIN_SIZE);
        isDisc = false;
        rect = newRect;
        const Vec2 size = {rect.Width(), rect.Height()};
        radius = Vec2Length(size) / 2;
        textureScale = {1 / size.x, -1 / size.y};
        isOutdated = true;
    }
    void SetColor(GrColor newColor) {
        if (newColor == color)
            return;
        color = newColor;
        if (m_model)
            GrModelSetColor(m_model.get(), color);
    }
    void BuildMaterial();
    void ValidateParams() const;

    void Draw(f64 time, bool mustRebuild, std::vector<HGrModel>& models) {
        if (isHidden || color >> 24 == 0)
            return;
        if (isOutdated || mustRebuild) {
            isOutdated = false;
            Rebuild();
        }
        if (!m_model)
            return;
        Animate(time);
        models.push_back(m_model.get());
    }

    std::vector<Layer> layers;
    MapPoint point{0, 0, 0};
    Vec2 direction{1, 0};
    bool isDisc = true, isHidden = false, isOutdated = true;
    f32  radius = MIN_SIZE;                       // half the diagonal for a rectangle
    Rect rect;                                    // relative to `point`
    Vec2 textureScale;                            // texture coordinates per world unit
    f32  scale = 1;                               // of the rectangle and the textures
    GrColor color = 0xFFFFFFFF;

private:
    bool BuildGeoset();
    bool BuildPropGeoset();
    void Rebuild();
    void Animate(f64 time);
    void SetTextureTransform(u32 layer, const Vec2& rotation, const Vec2& textureSize);

    MapOverlayList& m_list;
    HandlePtr<HGrMaterial> m_material;
    HandlePtr<HGrGeoset> m_geoset;
    u32 m_geosetKey = 0;
    HandlePtr<HGrModel> m_model;
};

// Creates a material that shows the textures of all layers.
void MapOverlay::BuildMaterial() {
    constexpr u32 materialFlags = GR_MATERIAL_NO_DEPTH_WRITE, sortOrder = 4, darkeningBlend = 15;
    constexpr u32 layerFlags = GR_LAYER_CLAMPED | GR_LAYER_TRANSFORMED;
    constexpr u32 tintFlags = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA;
    const size_t count = layers.size();
    std::vector<HGrTexture> textures(count);
    std::vector<u32> ops(count), flags(count);
    std::vector<s32> transforms(count);
    for (size_t i = 0; i < count; ++i) {
        textures[i] = layers[i].texture.get();
        ops[i] = layers[i].flags & MAP_OVERLAY_DARKENS ? darkeningBlend : u32(GR_BLEND_BY_ALPHA);
        flags[i] = layers[i].flags & MAP_OVERLAY_TINTED ? layerFlags | tintFlags : layerFlags;
        transforms[i] = s32(i);
    }
    // Each layer's texture coordinates are computed from the position. See Animate.
    const std::vector<s32> coordinateSources(count, GR_TEXARRAY_CAMERA_POSITION);
    m_material.reset(GrMaterialCreate(u32(count), textures.data(), ops.data(), flags.data(), coordinateSources.data(),
                                      transforms.data(), materialFlags, sortOrder));
    if (m_model)
        GrModelSetMaterial(m_model.get(), m_material.get());
}

// Checks the parameters. All pulsing layers must have the same pulse parameters, since they share the model's alpha.
void MapOverlay::ValidateParams() const {
    const auto haveSamePulse = [](const Layer& a, const Layer& b) {
        for (u32 param : {MAP_OVERLAY_PULSE_DEPTH, MAP_OVERLAY_PULSE_PHASE, MAP_OVERLAY_PULSE_RATE})
            if (a.params[param] != b.params[param])
                return false;
        return true;
    };
    const Layer* previousPulsing = nullptr;
    for (const Layer& layer : layers) {
        const auto& params = layer.params;
        if (layer.flags & MAP_OVERLAY_PULSES) {
            ASSERT(params[MAP_OVERLAY_PULSE_DEPTH] > 0 && params[MAP_OVERLAY_PULSE_DEPTH] <= 1 &&
                   params[MAP_OVERLAY_PULSE_RATE] >= 0);
            ASSERT(!previousPulsing || haveSamePulse(layer, *previousPulsing));
            previousPulsing = &layer;
        }
        if (layer.flags & MAP_OVERLAY_SWELLS)
            ASSERT(params[MAP_OVERLAY_SWELL_DEPTH] > 0 && params[MAP_OVERLAY_SWELL_DEPTH] <= 1 &&
                   params[MAP_OVERLAY_SWELL_RATE] >= 0);
    }
}

// Builds a geoset from the triangles of a prop that are below the overlay. Returns false if there are none.
bool MapOverlay::BuildPropGeoset() {
    const MapRecord& map = *MapGetCurrent();
    const PathProp prop = PathGetProp(*map.path, point.plane);
    const bool isOnProp = prop.prop >= 0 && u32(prop.prop) < PropsGetCount(*map.props);
    if (!isOnProp)
        return false;
    f32 altitude;
    const bool hasSurface = MapQueryAltitude(point, radius, altitude);
    if (!hasSurface)
        return false;
    const HandlePtr<HModel> model(PropsGetModel(*map.props, u32(prop.prop)));
    if (!model)
        return false;

    // ModelBuildSurfaceGeoset takes over the old geoset. It returns the same one if the triangles haven't changed,
    // according to their hash `m_geosetKey`. Otherwise, it closes the old geoset and returns a new one, or null.
    const u32 surface = u32(prop.instance) + 1;   // models count their surfaces from 1
    HGrGeoset geoset = m_geoset.release();
    ModelBuildSurfaceGeoset(model.get(), {point.x, point.y, altitude}, surface, radius, geoset, m_geosetKey);
    m_geoset.reset(geoset);
    return geoset;
}

// Builds a geoset from the triangles below the overlay, on the ground or on a prop. Returns false if there are none.
bool MapOverlay::BuildGeoset() {
    if (point.plane)
        return BuildPropGeoset();
    MapRecord& map = *MapGetCurrent();
    const Vec2 position = point.Flat();
    if (isDisc)
        return TrnQueryGeoDisc(*map.terrain, position, radius, m_geoset, m_geosetKey);
    const Vec2 corners[] = {{rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom},
                            {rect.left, rect.bottom}};
    Vec2 rotatedCorners[4];
    for (u32 i = 0; i < 4; ++i)
        rotatedCorners[i] = position + Rotate(corners[i] * scale, direction);
    return TrnQueryGeoQuad(*map.terrain, rotatedCorners, m_geoset, m_geosetKey);
}

// Builds a new model for the ground below the overlay. If nothing is below it, the overlay has no model.
void MapOverlay::Rebuild() {
    m_model.reset();
    if (!BuildGeoset())
        return;
    const HGrGeoset geoset = m_geoset.get();
    const HGrMaterial material = m_material.get();
    m_model.reset(GrModelCreate(1, &geoset, &material, nullptr, &color));
    const GrTransScope world(GR_TRANS_WORLD);
    GrTransTranslate(GR_TRANS_WORLD, {0, 0, -ABOVE_GROUND});
    GrModelSetTransform(m_model.get(), 0);
}

// Converts positions in the world to texture coordinates of a layer, which increase by `textureSize` per unit. So a
// larger `textureSize` makes the texture smaller.
void MapOverlay::SetTextureTransform(u32 layer, const Vec2& rotation, const Vec2& textureSize) {
    const Vec2 rectCentre = {(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
    const GrTransScope texture(GR_TRANS_TEXTURE);
    // The last of these transforms is applied first. Read from the bottom: make the position relative to the overlay,
    // undo the rotation, make the position relative to the rectangle's centre, scale it, and place the centre in the
    // middle of the texture.
    GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0.5f, 0});
    GrTransScaleVec(GR_TRANS_TEXTURE, {textureSize.x, textureSize.y, 1});
    GrTransTranslate(GR_TRANS_TEXTURE, {-rectCentre.x, -rectCentre.y, 0});
    GrTransMultiply(GR_TRANS_TEXTURE, {rotation.x, rotation.y, 0, 0}, {-rotation.y, rotation.x, 0, 0}, {0, 0, 1, 0});
    GrTransTranslate(GR_TRANS_TEXTURE, {-point.x, -point.y, 0});
    GrTransApplyTexGen(GR_TRANS_TEXTURE);
    GrModelSetTexTransform(m_model.get(), layer);
}

// Updates the opacity of the model, and the position, rotation and size of each texture.
void MapOverlay::Animate(f64 time) {
    for (u32 i = 0; i < layers.size(); ++i) {
        const Layer& layer = layers[i];
        if (layer.flags & MAP_OVERLAY_PULSES) {   // all pulsing layers have the same pulse (see ValidateParams)
            const u32 alpha = MathRoundU(GetPulseOpacity(layer, time) * f32(color >> 24));
            GrModelSetColor(m_model.get(), (color & 0xFFFFFF) | alpha << 24);
        }
        const Vec2 rotation = layer.flags & MAP_OVERLAY_TURNS ? GetTurnDirection(layer, time) : direction;
        Vec2 textureSize = textureScale * scale;
        if (layer.flags & MAP_OVERLAY_SWELLS)
            textureSize *= GetSwellFactor(layer, time);
        SetTextureTransform(i, rotation, textureSize);
    }
}

void MapOverlayDraw(MapOverlayList& list, f32 seconds, std::vector<HGrModel>& models) {
    list.time = list.overlays.empty() ? 0 : list.time + seconds;
    const bool mustRebuild = std::exchange(list.isOutdated, false);
    for (MapOverlay* overlay : list.overlays)
        overlay->Draw(list.time, mustRebuild, models);
}

namespace {

constexpr u32 KEY = HandleKey("ovrl");

MapOverlay& GetOverlay(HMapOverlay handle) {
    MapOverlay* overlay = HandleGet(handle, KEY);
    ASSERT(overlay);
    return *overlay;
}
Layer& GetLayer(HMapOverlay handle, u32 layer) {
    MapOverlay& overlay = GetOverlay(handle);
    ASSERT(layer < overlay.layers.size());
    return overlay.layers[layer];
}

} // namespace

HMapOverlay MapOverlayCreate(std::span<const HGrTexture> textures, f32 radius, std::span<const u32> layerFlags) {
    auto* overlay = new MapOverlay(MapGetCurrent()->overlays);
    overlay->SetTextures(textures, layerFlags);
    overlay->SetDisc(radius);
    return HandleCreate(overlay, "HMapOverlay", KEY);
}

HMapOverlay MapOverlayCreateRect(const Rect& rect, std::span<const HGrTexture> textures,
                                 std::span<const u32> layerFlags) {
    auto* overlay = new MapOverlay(MapGetCurrent()->overlays);
    overlay->SetTextures(textures, layerFlags);
    overlay->SetRect(rect);
    return HandleCreate(overlay, "HMapOverlay", KEY);
}

void MapOverlaySetPosition(HMapOverlay handle, const MapPoint& point, const Vec2& direction) {
    MapOverlay& overlay = GetOverlay(handle);
    if (overlay.point == point && overlay.direction == direction)
        return;
    overlay.point = point;
    overlay.direction = direction;
    overlay.isOutdated = true;
}

void MapOverlaySetRadius(HMapOverlay overlay, f32 radius) { GetOverlay(overlay).SetDisc(radius); }
void MapOverlaySetRect(HMapOverlay overlay, const Rect& rect) { GetOverlay(overlay).SetRect(rect); }
void MapOverlaySetScale(HMapOverlay overlay, f32 scale) {
    ASSERT(scale > 0 && scale <= 1);
    GetOverlay(overlay).scale = 1 / scale;
    GetOverlay(overlay).isOutdated = true;
}
void MapOverlaySetColor(HMapOverlay overlay, GrColor color) { GetOverlay(overlay).SetColor(color); }
void MapOverlaySetAlpha(HMapOverlay overlay, u8 alpha) {
    GetOverlay(overlay).SetColor((GetOverlay(overlay).color & 0xFFFFFF) | u32(alpha) << 24);
}

void MapOverlaySetLayerParams(HMapOverlay overlay, std::span<const MapOverlayValue> values) {
    for (const MapOverlayValue& value : values) {
        ASSERT(value.param < MAP_OVERLAY_PARAM_COUNT);
        GetLayer(overlay, value.layer).params[value.param] = value.value;
    }
    GetOverlay(overlay).ValidateParams();
}

void MapOverlaySetTexture(HMapOverlay overlay, u32 layer, HGrTexture texture) {
    GetLayer(overlay, layer).texture.reset(HandleDuplicate(texture));
    GetOverlay(overlay).BuildMaterial();
}
HGrTexture MapOverlayGetTexture(HMapOverlay overlay, u32 layer) {
    return HandleDuplicate(GetLayer(overlay, layer).texture.get());
}

void MapOverlayHide(HMapOverlay overlay) { GetOverlay(overlay).isHidden = true; }
void MapOverlayShow(HMapOverlay overlay) { GetOverlay(overlay).isHidden = false; }
