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

constexpr f32 LEAST_SIZE = 1;
constexpr f32 ABOVE_GROUND = 0.5f;

struct Layer {
    HandlePtr<HGrTexture> texture;
    u32 flags = 0;                                // MapOverlayLayerFlags
    f32 params[MAP_OVERLAY_PARAMS] = {0.5f, 0, 0.5f, 0.1f, 0, 2, TURN / 8};
};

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
        radius = std::max(newRadius, LEAST_SIZE);
        rect = {-radius, -radius, radius, radius};
        textureScale = {0.5f / radius, 0.5f / radius};
        isOutdated = true;
    }
    void SetRect(Rect newRect) {
        ASSERT(newRect.right > newRect.left && newRect.bottom > newRect.top);
        newRect.right = std::max(newRect.right, newRect.left + LEAST_SIZE);
        newRect.bottom = std::max(newRect.bottom, newRect.top + LEAST_SIZE);
        isDisc = false;
        rect = newRect;
        const Vec2 size = {rect.Width(), rect.Height()};
        radius = Vec2Length(size) / 2;
        textureScale = {1 / size.x, -1 / size.y};
        isOutdated = true;
    }
    void SetColor(GrColor newColor) {
        if (std::exchange(color, newColor) != newColor && m_model)
            GrModelSetColor(m_model.get(), color);
    }
    void BuildMaterial();
    void Validate() const;

    void Draw(f64 time, bool rebuild, std::vector<HGrModel>& models) {
        if (isHidden || color >> 24 == 0)
            return;
        if (std::exchange(isOutdated, false) || rebuild)
            Rebuild();
        if (!m_model)
            return;
        Animate(time);
        models.push_back(m_model.get());
    }

    std::vector<Layer> layers;
    MapPoint point{0, 0, 0};
    Vec2 direction{1, 0};
    bool isDisc = true, isHidden = false, isOutdated = true;
    f32  radius = LEAST_SIZE;                     // for a rectangle half its diagonal
    Rect rect;                                    // from the point
    Vec2 textureScale;
    f32  scale = 1;                               // of the rectangle
    GrColor color = 0xFFFFFFFF;

private:
    bool FindGround();
    void Rebuild();
    void Animate(f64 time);

    MapOverlayList& m_list;
    HandlePtr<HGrMaterial> m_material;
    HandlePtr<HGrGeoset> m_geoset;
    u32 m_geosetKey = 0;
    HandlePtr<HGrModel> m_model;
};

void MapOverlay::BuildMaterial() {
    constexpr u32 FLAGS = 0x40, sort = 4;
    const size_t count = layers.size();
    std::vector<HGrTexture> textures(count);
    std::vector<u32> ops(count), flags(count);
    std::vector<s32> transforms(count);
    for (size_t i = 0; i < count; ++i) {
        textures[i] = layers[i].texture.get();
        ops[i] = layers[i].flags & MAP_OVERLAY_OTHER_OP ? 15 : 7;
        flags[i] = layers[i].flags & MAP_OVERLAY_ADDED ? 0x99A : 0x980;
        transforms[i] = s32(i);
    }
    const std::vector<s32> positions(count, GR_TEXARRAY_CAMERA_POSITION);
    m_material.reset(GrMaterialCreate(u32(count), textures.data(), ops.data(), flags.data(), positions.data(),
                                      transforms.data(), FLAGS, sort));
    if (m_model)
        GrModelSetMaterial(m_model.get(), m_material.get());
}

// All layers pulse together, since there is one alpha.
void MapOverlay::Validate() const {
    const Layer* pulsing = nullptr;
    for (const Layer& layer : layers) {
        const f32 (&p)[MAP_OVERLAY_PARAMS] = layer.params;
        if (layer.flags & MAP_OVERLAY_PULSES) {
            ASSERT(p[MAP_OVERLAY_PULSE_DEPTH] > 0 && p[MAP_OVERLAY_PULSE_DEPTH] <= 1 && p[MAP_OVERLAY_PULSE_RATE] >= 0);
            ASSERT(!pulsing || std::equal(p, p + MAP_OVERLAY_SWELL_DEPTH, pulsing->params));
            pulsing = &layer;
        }
        if (layer.flags & MAP_OVERLAY_SWELLS)
            ASSERT(p[MAP_OVERLAY_SWELL_DEPTH] > 0 && p[MAP_OVERLAY_SWELL_DEPTH] <= 1 && p[MAP_OVERLAY_SWELL_RATE] >= 0);
    }
}

// The triangles under it, on the ground or on the surface of a prop
bool MapOverlay::FindGround() {
    MapRecord& map = *MapGetCurrent();
    const Vec2 at = point.Flat();
    if (point.plane) {
        const PathProp prop = PathGetProp(*map.path, point.plane);
        f32 altitude;
        if (prop.prop < 0 || u32(prop.prop) >= PropsGetCount(*map.props) || !MapQueryAltitude(point, radius, altitude))
            return false;
        const HandlePtr<HModel> model(PropsGetModel(*map.props, u32(prop.prop)));
        if (!model)
            return false;
        HGrGeoset geoset = m_geoset.release();        // stays as it is over the same triangles
        ModelBuildSurfaceGeoset(model.get(), {at.x, at.y, altitude}, u32(prop.instance) + 1, radius, geoset,
                                m_geosetKey);
        m_geoset.reset(geoset);
        return geoset;
    }
    if (isDisc)
        return TrnQueryGeoDisc(*map.terrain, at, radius, m_geoset, m_geosetKey);
    const Vec2 corners[] = {{rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom},
                            {rect.left, rect.bottom}};
    Vec2 turned[4];
    for (u32 i = 0; i < 4; ++i) {
        const Vec2 c = corners[i] * scale;
        turned[i] = at + Vec2{c.x * direction.x - c.y * direction.y, c.x * direction.y + c.y * direction.x};
    }
    return TrnQueryGeoQuad(*map.terrain, turned, m_geoset, m_geosetKey);
}

void MapOverlay::Rebuild() {
    m_model.reset();
    if (!FindGround())
        return;
    const HGrGeoset geoset = m_geoset.get();
    const HGrMaterial material = m_material.get();
    m_model.reset(GrModelCreate(1, &geoset, &material, nullptr, &color));
    const GrTransScope world(GR_TRANS_WORLD);
    GrTransTranslate(GR_TRANS_WORLD, {0, 0, -ABOVE_GROUND});
    GrModelSetTransform(m_model.get(), 0);
}

void MapOverlay::Animate(f64 time) {
    const auto wave = [&](f32 phase, f32 rate) {
        return std::cos(TURN * f32(std::fmod(rate * (phase + time), 1.0))) + 1;
    };
    for (u32 i = 0; i < layers.size(); ++i) {
        const Layer& layer = layers[i];
        const f32 (&p)[MAP_OVERLAY_PARAMS] = layer.params;
        if (layer.flags & MAP_OVERLAY_PULSES) {
            const f32 depth = p[MAP_OVERLAY_PULSE_DEPTH] / 2 *
                              wave(p[MAP_OVERLAY_PULSE_PHASE], p[MAP_OVERLAY_PULSE_RATE]);
            GrModelSetColor(m_model.get(), (color & 0xFFFFFF) | MathRoundU((1 - depth) * f32(color >> 24)) << 24);
        }
        Vec2 turn = direction;
        if (layer.flags & MAP_OVERLAY_TURNS) {
            const f32 angle = f32(std::fmod(p[MAP_OVERLAY_TURN_SPEED] * time, f64(TURN)));
            turn = {std::cos(angle), std::sin(angle)};
        }
        Vec2 size = textureScale * scale;
        if (layer.flags & MAP_OVERLAY_SWELLS)
            size *= 2 / (2 - wave(p[MAP_OVERLAY_SWELL_PHASE], p[MAP_OVERLAY_SWELL_RATE]) * p[MAP_OVERLAY_SWELL_DEPTH]);

        // From the world to the picture, whose middle lies in the middle of the rectangle: the last step comes first.
        const GrTransScope texture(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0.5f, 0});
        GrTransScaleVec(GR_TRANS_TEXTURE, {size.x, size.y, 1});
        GrTransTranslate(GR_TRANS_TEXTURE, {-(rect.left + rect.right) / 2, -(rect.top + rect.bottom) / 2, 0});
        GrTransMultiply(GR_TRANS_TEXTURE, {turn.x, turn.y, 0, 0}, {-turn.y, turn.x, 0, 0}, {0, 0, 1, 0});
        GrTransTranslate(GR_TRANS_TEXTURE, {-point.x, -point.y, 0});
        GrTransApplyTexGen(GR_TRANS_TEXTURE);
        GrModelSetTexTransform(m_model.get(), i);
    }
}

void MapOverlayDraw(MapOverlayList& list, f32 seconds, std::vector<HGrModel>& models) {
    list.time = list.overlays.empty() ? 0 : list.time + seconds;
    const bool rebuild = std::exchange(list.isOutdated, false);
    for (MapOverlay* overlay : list.overlays)
        overlay->Draw(list.time, rebuild, models);
}

namespace {

constexpr u32 KEY = HandleKey("ovrl");

MapOverlay& Get(HMapOverlay handle) {
    MapOverlay* overlay = HandleGet(handle, KEY);
    ASSERT(overlay);
    return *overlay;
}
Layer& GetLayer(HMapOverlay handle, u32 layer) {
    MapOverlay& overlay = Get(handle);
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
    MapOverlay& overlay = Get(handle);
    if (overlay.point == point && overlay.direction == direction)
        return;
    overlay.point = point;
    overlay.direction = direction;
    overlay.isOutdated = true;
}

void MapOverlaySetRadius(HMapOverlay overlay, f32 radius) { Get(overlay).SetDisc(radius); }
void MapOverlaySetRect(HMapOverlay overlay, const Rect& rect) { Get(overlay).SetRect(rect); }
void MapOverlaySetScale(HMapOverlay overlay, f32 scale) {
    ASSERT(scale > 0 && scale <= 1);
    Get(overlay).scale = 1 / scale;
    Get(overlay).isOutdated = true;
}
void MapOverlaySetColor(HMapOverlay overlay, GrColor color) { Get(overlay).SetColor(color); }
void MapOverlaySetAlpha(HMapOverlay overlay, u8 alpha) {
    Get(overlay).SetColor((Get(overlay).color & 0xFFFFFF) | u32(alpha) << 24);
}

void MapOverlaySetLayerParams(HMapOverlay overlay, std::span<const MapOverlayValue> values) {
    for (const MapOverlayValue& value : values) {
        ASSERT(value.param < MAP_OVERLAY_PARAMS);
        GetLayer(overlay, value.layer).params[value.param] = value.value;
    }
    Get(overlay).Validate();
}

void MapOverlaySetTexture(HMapOverlay overlay, u32 layer, HGrTexture texture) {
    GetLayer(overlay, layer).texture.reset(HandleDuplicate(texture));
    Get(overlay).BuildMaterial();
}
HGrTexture MapOverlayGetTexture(HMapOverlay overlay, u32 layer) {
    return HandleDuplicate(GetLayer(overlay, layer).texture.get());
}

void MapOverlayHide(HMapOverlay overlay) { Get(overlay).isHidden = true; }
void MapOverlayShow(HMapOverlay overlay) { Get(overlay).isHidden = false; }
