#pragma once
#include "Engine/Env/EnvFireworks.h"
#include "Engine/Services/Partition.h"

#include <map>

// Internals of the environment.

enum EnvPartFlags : u32 {                         // which parts a local environment sets
    ENV_SETS_CLOUDS = 0x1,
    ENV_SETS_POST = 0x2,
    ENV_SETS_FOG = 0x4,
    ENV_SETS_LIGHT = 0x8,
    ENV_SETS_SKY = 0x40,
    ENV_SETS_WATER = 0x80,
    ENV_SETS_WIND = 0x100,
    ENV_SETS_ALL = 0xFFFFFFFF,
};

constexpr f32 ENV_SKY_RADIUS = 33941;

// Returns a horizontal direction that is perpendicular to the view.
inline Vec3 EnvGetHorizontalAxis(const Vec3& viewDirection) {
    Vec3 axis = {viewDirection.y, -viewDirection.x, 0};
    return axis.Normalize() ? axis : Vec3{1, 0, 0};
}

struct EnvRecord : IPartition::Member {
    f32  Weight(const Vec2& point) const;         // 0 outside to 1 where no other environment applies

    Vec2 centre;
    // Squared radii. For an outline, `innerSquared` is the squared width of the border in which the weight grows to 1.
    f32  innerSquared = 0, outerSquared = 0;
    std::vector<Vec2> outline;                    // empty for a circle
    u32  flags = ENV_SETS_ALL;
    bool isHidden = false;                        // never applies itself; EnvFade copies its settings
    EnvSettings settings;
};

constexpr s32 ENV_DEFAULT = -1;
struct EnvWeight {
    s32 index;                                    // of a local environment, or ENV_DEFAULT
    f32 weight;
};
// The environments that the sky or the clouds are mixed from.
class EnvMix {
public:
    void Clear() { m_weights.clear(); }
    void Add(s32 index, f32 weight);
    void Normalise(f32 total);
    // Keeps the two environments with the largest weights. Returns true if these environments, or their order, have
    // changed since the last call: the caller then has to load their textures.
    bool KeepStrongest();
    void Invalidate() { m_isValid = false; }
    const std::vector<EnvWeight>& Weights() const { return m_weights; }

private:
    bool UpdateIndices();                         // returns true if `m_previousIndices` was invalid or has changed

    std::vector<EnvWeight> m_weights;
    std::vector<s32> m_previousIndices;
    bool m_isValid = false;
};

struct EnvLightState {
    void Create(const Rect& mapRect, const EnvLightPart& light);
    void Update(const Vec3& viewDirection, const EnvLightPart& previous, const EnvLightPart& current);

    HandlePtr<HGrLight> sun;
    HandlePtr<HGrLightZone> fillZone, sunZone;    // declared first, so that they are destroyed after their lights
    HandlePtr<HGrLight> fillLight, sunZoneLight;
    Vec3 sunDirection;
};

class EnvSky {
public:
    void Update(EnvManager& env, f32 seconds);
    void CollectModels(const EnvSkyPart& blended, std::vector<HGrModel>& models);

    EnvMix mix;
    static constexpr size_t LAYER_COUNT = std::extent_v<decltype(EnvSkyPart::layers)>;

private:
    void BuildDomes(const EnvManager& env);
    f32  GetScroll(u32 dome) const;               // of the clouds, from 0 to 1; 0 is the main dome, 1 the upper one
    void SetShaderConstants(const EnvSkyPart& sky) const;
    void BuildSun(const EnvSkyPart& sky, const Vec3& sunDirection);

    HandlePtr<HGrModel> m_dome, m_upperDome, m_sun;
    u32 m_shaderLevel = 0;                        // that the material was made for
    bool m_usesShaders = false, m_hasUpperLayer = false;
    f64 m_scroll[2] = {0, 1.5707963f};            // radians; f32 values would stop changing after a day
    f32 m_scrollSpeeds[2] = {};
    f32 m_sunSize = 0;
    std::u16string m_sunTexture;
    Vec3 m_sunDirection;
};

class EnvClouds {
public:
    void BuildMasks(const EnvManager& env, const TrnTerrain& terrain);
    void Update(const EnvManager& env, f32 seconds, const Vec3& wind);
    void CollectModels(const EnvManager& env, const Vec3& eye, std::vector<HGrModel>& models);

    EnvMix mix;

private:
    void BuildLayers(const EnvManager& env);

    struct Mask { f32 height; HandlePtr<HGrTexture> texture; };
    struct Layer { HandlePtr<HGrModel> model; bool isMasked = false; };
    HGrTexture FindMask(f32 height) const;
    void PlaceTextures(const Layer& layer, const EnvCloudPart& clouds, const Rect& map, const Vec3& eye) const;

    std::vector<Mask> m_masks;
    HandlePtr<HGrGeoset> m_disc;
    std::array<Layer, 2> m_layers;
    f64   m_scrollX = 0, m_scrollY = 0;
};

// The environments of a map.
struct EnvRecords {
    EnvRecord defaultEnv;
    std::vector<std::unique_ptr<EnvRecord>> local;
    std::map<u32, s32> tags;                      // indices of the environments by tag
};
bool EnvDataRead(EnvRecords& env, std::span<const u8> data, const MapNames& names);

struct EnvManager : EnvRecords {
    ~EnvManager();
    void Init(const Rect& mapRect, const TrnTerrain* terrain);
    const EnvSettings& GetSettings(s32 index) const {
        return index == ENV_DEFAULT ? defaultEnv.settings : local[size_t(index)]->settings;
    }

    Rect mapRect;
    IPartition::CPartition regions;

    EnvSettings blended;                          // as mixed by the last EnvUpdate
    f32  fogScale = 1;                            // that the current fog was set with
    f64  windClock = 0;
    Vec3 windDirection{1, 0, 0};

    EnvLightState lights;
    EnvSky sky;
    EnvClouds clouds;
    std::unique_ptr<FireworksShow> fireworks;
    EnvSettings settingsBeforeFireworks;          // of the default environment
};
