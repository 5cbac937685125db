#include "Base/rtl/Log.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Services/GridWalker.h"

#include <limits>

namespace {

constexpr u32 CELL_FACTOR = 16;                   // terrain cells per cell of `EnvManager::regions`
constexpr f32 MIN_FOG_SCALE = 0.1f;
constexpr f32 WIND_TO_SWAY = 0.00125f;

f32 s_fogScale = 1;

struct MixSource {
    const EnvRecord* record;
    f32 weight;                                   // all weights add up to 1
};
// The environments that apply at a position. Some settings of clouds, sky and water can't be mixed, such as textures.
// Those settings are taken from the environment with the largest weight.
struct Mixture {
    std::vector<MixSource> sources;
    const EnvRecord *clouds, *sky, *water;
};

// The members of a part that are mixed. Colours are mixed channel by channel.
template <typename Part>
struct MixedMembers {
    std::vector<f32 Part::*> numbers;
    std::vector<GrColor Part::*> colors;
};
const MixedMembers<EnvPostPart> POST = {{&EnvPostPart::bloom, &EnvPostPart::saturation, &EnvPostPart::tintAmount},
                                        {&EnvPostPart::tint}};
const MixedMembers<EnvFogPart> FOG = {
    {&EnvFogPart::start, &EnvFogPart::end, &EnvFogPart::hazeStart, &EnvFogPart::hazeEnd}, {&EnvFogPart::color}};
// `sunAngle` isn't mixed: that of the default environment always applies.
const MixedMembers<EnvLightPart> LIGHT = {{&EnvLightPart::ambientIntensity, &EnvLightPart::sunIntensity},
                                          {&EnvLightPart::ambientColor, &EnvLightPart::sunColor}};
const MixedMembers<EnvSkyPart> SKY = {{&EnvSkyPart::upperDomeScale, &EnvSkyPart::hazeBias, &EnvSkyPart::hazeHeight,
                                       &EnvSkyPart::scrollSpeed, &EnvSkyPart::upperScrollSpeed, &EnvSkyPart::sunSize},
                                      {}};
const MixedMembers<EnvWaterPart> WATER = {
    {&EnvWaterPart::waveHeight, &EnvWaterPart::detailScale, &EnvWaterPart::bumpStrength,
     &EnvWaterPart::detailScrollSpeed, &EnvWaterPart::patternScale, &EnvWaterPart::patternScrollSpeed,
     &EnvWaterPart::fresnel, &EnvWaterPart::specularStrength, &EnvWaterPart::spotSize},
    {&EnvWaterPart::absorption, &EnvWaterPart::pattern}};
const MixedMembers<EnvWindPart> WIND = {{&EnvWindPart::gust, &EnvWindPart::speed}, {}};

// Mixes a part of the settings. Environments that don't set this part use the one of the default environment.
template <typename Part>
void MixPart(const MixedMembers<Part>& members, const std::vector<MixSource>& sources, const EnvRecord& defaultEnv,
             Part EnvSettings::*part, u32 flag, Part& result) {
    const auto getPart = [&](const MixSource& source) -> const Part& {
        return (source.record->flags & flag ? source.record->settings : defaultEnv.settings).*part;
    };
    for (const auto number : members.numbers) {
        f32 sum = 0;
        for (const MixSource& source : sources)
            sum += source.weight * getPart(source).*number;
        result.*number = sum;
    }
    for (const auto color : members.colors) {
        GrColor mixedColor = 0;
        for (u32 shift = 0; shift < 32; shift += 8) {
            f32 sum = 0;
            for (const MixSource& source : sources)
                sum += source.weight * f32(getPart(source).*color >> shift & 0xFF);
            mixedColor |= std::min(MathRoundU(sum), 255u) << shift;
        }
        result.*color = mixedColor;
    }
}

void SetFog(const EnvFogPart& fog) {
    GrDevSetFog(nullptr, fog.color | 0xFF000000, fog.start, fog.end * s_fogScale);
}
void SetHaze(const EnvFogPart& fog) { GrDevSetHaze(nullptr, -fog.hazeStart, -fog.hazeEnd); }

Vec3 GetDirection(const EnvWindPart& wind) {
    return {std::cos(wind.elevation) * std::cos(wind.azimuth), std::cos(wind.elevation) * std::sin(wind.azimuth),
            std::sin(wind.elevation)};
}

// Adds up vectors instead of angles, so that 350 and 10 degrees are mixed to 0.
void MixWindDirections(const std::vector<MixSource>& sources, const EnvRecord& defaultEnv, EnvWindPart& result) {
    Vec3 sum;
    for (const MixSource& source : sources) {
        const EnvRecord& record = source.record->flags & ENV_SETS_WIND ? *source.record : defaultEnv;
        sum += GetDirection(record.settings.wind) * source.weight;
    }
    result.azimuth = std::atan2(sum.y, sum.x);
    result.elevation = std::atan2(sum.z, Vec2Length({sum.x, sum.y}));
}

// `wind.gust` says how far gusts turn the wind away from its direction: from 0 (not at all) to 1 (completely).
void SetWind(EnvManager& env, const EnvWindPart& wind, f32 seconds) {
    env.windClock += seconds;
    const f64 time = env.windClock;
    const Vec3 gust = Vec3Normalize({f32(std::sin(2.223 * time)), f32(std::sin(3.223 * time + 0.1243123)), 0});
    const Vec3 direction = GetDirection(wind);
    env.windDirection = direction;
    ModelSetWind(Vec3Normalize(direction + (gust - direction) * wind.gust) * wind.speed);
}

bool AreEqual(const EnvWindPart& a, const EnvWindPart& b) {
    return a.azimuth == b.azimuth && a.elevation == b.elevation && a.gust == b.gust && a.speed == b.speed;
}

// Returns the local environments in the grid cells around a position. Not all of them necessarily reach it.
std::vector<EnvRecord*> FindNearbyEnvironments(EnvManager& env, const Vec3& position) {
    constexpr f32 searchSize = 16;                // of the searched area, which is moved inside the map
    std::vector<EnvRecord*> nearby;
    const f32 x = std::clamp(position.x, env.mapRect.left, env.mapRect.right - searchSize);
    const f32 y = std::clamp(position.y, env.mapRect.top, env.mapRect.bottom - searchSize);
    env.regions.QueryCells(env.regions.GetCellRange({x, y, x + searchSize, y + searchSize}));
    env.regions.GatherObjects(nearby);
    return nearby;
}

// Finds the environments that apply at a position, and also adds them to the mixes of the clouds and the sky.
Mixture WeighEnvironments(EnvManager& env, const Vec3& position) {
    struct Dominant { const EnvRecord* record; f32 weight; };
    Dominant clouds = {&env.defaultEnv, 0}, sky = clouds, water = clouds;
    std::vector<MixSource> sources;
    f32 total = 0;
    env.clouds.mix.Clear();
    env.sky.mix.Clear();
    for (const EnvRecord* record : FindNearbyEnvironments(env, position)) {
        const f32 weight = record->isHidden ? 0 : record->Weight({position.x, position.y});
        if (!(weight > 0))
            continue;
        const auto updateDominant = [&](Dominant& dominant, u32 flag) {
            if (record->flags & flag && weight > dominant.weight)
                dominant = {record, weight};
        };
        updateDominant(clouds, ENV_SETS_CLOUDS);
        // A sky without a sun never supplies the sun's texture. Otherwise the neighbour's sun would vanish at the
        // border instead of shrinking.
        if (!record->settings.sky.sunTexture.empty())
            updateDominant(sky, ENV_SETS_SKY);
        updateDominant(water, ENV_SETS_WATER);
        const auto isRecord = [&](const auto& local) { return local.get() == record; };
        const s32 index = s32(std::ranges::find_if(env.local, isRecord) - env.local.begin());
        env.clouds.mix.Add(record->flags & ENV_SETS_CLOUDS ? index : ENV_DEFAULT, weight);
        env.sky.mix.Add(record->flags & ENV_SETS_SKY ? index : ENV_DEFAULT, weight);
        sources.push_back({record, weight});
        total += weight;
    }

    // The default environment gets the remaining weight.
    if (total < 1) {
        env.clouds.mix.Add(ENV_DEFAULT, 1 - total);
        env.sky.mix.Add(ENV_DEFAULT, 1 - total);
        sources.push_back({&env.defaultEnv, 1 - total});
    } else {
        env.clouds.mix.Normalise(total);
        env.sky.mix.Normalise(total);
        for (MixSource& source : sources)
            source.weight /= total;
    }
    return {std::move(sources), clouds.record, sky.record, water.record};
}

// Returns the settings that apply, given the environments around a position and their weights.
EnvSettings MixSettings(const EnvRecord& defaultEnv, const Mixture& mixture) {
    EnvSettings settings = defaultEnv.settings;
    settings.clouds = mixture.clouds->settings.clouds;
    settings.sky.sunTexture = mixture.sky->settings.sky.sunTexture;
    settings.water = mixture.water->settings.water;
    for (auto texture : {&EnvWaterPart::baseTexture, &EnvWaterPart::bumpTexture})
        if ((settings.water.*texture).empty())
            settings.water.*texture = defaultEnv.settings.water.*texture;
    MixPart(POST, mixture.sources, defaultEnv, &EnvSettings::post, ENV_SETS_POST, settings.post);
    MixPart(FOG, mixture.sources, defaultEnv, &EnvSettings::fog, ENV_SETS_FOG, settings.fog);
    MixPart(LIGHT, mixture.sources, defaultEnv, &EnvSettings::light, ENV_SETS_LIGHT, settings.light);
    MixPart(SKY, mixture.sources, defaultEnv, &EnvSettings::sky, ENV_SETS_SKY, settings.sky);
    MixPart(WATER, mixture.sources, defaultEnv, &EnvSettings::water, ENV_SETS_WATER, settings.water);
    MixPart(WIND, mixture.sources, defaultEnv, &EnvSettings::wind, ENV_SETS_WIND, settings.wind);
    MixWindDirections(mixture.sources, defaultEnv, settings.wind);
    return settings;
}

// Passes the new settings to the renderer, while `env.blended` still has the previous ones. Fog, haze and steady wind
// are only set if they have changed.
void ApplySettings(EnvManager& env, const EnvSettings& settings, f32 seconds, const Vec3& viewDirection) {
    PostProcManagerSetEnvMode(0, settings.post.bloom);
    PostProcManagerSetTint(settings.post.tint, settings.post.tintAmount, settings.post.saturation);
    PostProcManagerUpdate(seconds);
    const EnvSettings& previous = env.blended;
    const EnvFogPart &fog = settings.fog, &previousFog = previous.fog;
    const bool hasFogScaleChanged = env.fogScale != s_fogScale;
    env.fogScale = s_fogScale;
    if (hasFogScaleChanged || fog.color != previousFog.color || fog.start != previousFog.start ||
        fog.end != previousFog.end)
        SetFog(fog);
    if (fog.hazeStart != previousFog.hazeStart || fog.hazeEnd != previousFog.hazeEnd)
        SetHaze(fog);
    if (settings.wind.gust > 0 || !AreEqual(settings.wind, previous.wind))
        SetWind(env, settings.wind, seconds);
    env.lights.Update(viewDirection, previous.light, settings.light);
}

} // namespace

// Returns how much this environment applies at a point: 1 in the middle, and less towards the border.
f32 EnvRecord::Weight(const Vec2& point) const {
    if (outline.empty()) {                        // a circle
        const f32 squaredDistance = Vec2LengthSq(point - centre);
        if (squaredDistance > outerSquared)
            return 0;
        if (squaredDistance < innerSquared || innerSquared >= outerSquared)
            return 1;
        return (outerSquared - squaredDistance) / (outerSquared - innerSquared);
    }
    if (!PointInPolygon(point, outline))
        return 0;
    if (innerSquared == 0)
        return 1;

    // The weight grows with the distance from the outline.
    f32 nearestSquared = std::numeric_limits<f32>::infinity();
    for (size_t i = 0; i < outline.size(); ++i)
        nearestSquared =
            std::min(nearestSquared, MathDistSqPointSegment2d(point, outline[i], outline[(i + 1) % outline.size()]));
    return std::min(nearestSquared / innerSquared, 1.0f);
}

void EnvMix::Add(s32 index, f32 weight) {
    for (EnvWeight& entry : m_weights)
        if (entry.index == index) {
            entry.weight += weight;
            return;
        }
    m_weights.push_back({index, weight});
}

void EnvMix::Normalise(f32 total) {
    for (EnvWeight& entry : m_weights)
        entry.weight /= total;
}

// Two environments can be drawn at the same time. If more apply, the weights of the two strongest are scaled up to 1.
bool EnvMix::KeepStrongest() {
    constexpr size_t maxCount = 2;
    std::stable_sort(m_weights.begin(), m_weights.end(),
                     [](const EnvWeight& a, const EnvWeight& b) { return a.weight > b.weight; });
    if (m_weights.size() > maxCount) {
        m_weights.resize(maxCount);
        Normalise(m_weights[0].weight + m_weights[1].weight);
    }
    std::vector<s32> indices;
    for (const EnvWeight& entry : m_weights)
        indices.push_back(entry.index);
    const bool hasChanged = !m_isValid || indices != m_previousIndices;
    m_previousIndices = std::move(indices);
    m_isValid = true;
    return hasChanged;
}

// Applies the default environment. Called once, after all environments have been read.
void EnvManager::Apply(const Rect& rect, const TrnTerrain* terrain) {
    mapRect = rect;
    blended = defaultEnv.settings;
    fogScale = s_fogScale;
    lights.Create(rect, blended.light);
    if (terrain)
        clouds.BuildMasks(*this, *terrain);
    regions.Init(rect, CELL_FACTOR);
    for (const auto& record : local)
        regions.UpdateSquare(*record, record->centre, std::sqrt(record->outerSquared));
    SetFog(blended.fog);
    SetHaze(blended.fog);
    SetWind(*this, blended.wind, 0);              // EnvUpdate only sets the wind if it changes
}

EnvManager::~EnvManager() {
    regions.Clear();
    GrDevSetFog(nullptr, 0, 0, 0);
    GrDevSetHaze(nullptr, 0, 0);
    PostProcManagerReset();
}

void EnvCloser::operator()(EnvManager* env) const { delete env; }

EnvPtr EnvCreateDefault(const Rect& mapRect) {
    EnvPtr env(new EnvManager);
    env->Apply(mapRect, nullptr);
    return env;
}

EnvPtr EnvImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names, const TrnTerrain* terrain) {
    EnvPtr env(new EnvManager);
    if (!EnvDataRead(*env, data, names))
        return nullptr;
    env->Apply(mapRect, terrain);
    return env;
}

void EnvUpdate(EnvManager& env, f32 seconds, const Vec3& position, const Vec3& viewDirection) {
    if (env.fireworks)
        env.fireworks->Update(seconds, viewDirection);
    const Mixture mixture = WeighEnvironments(env, position);
    EnvSettings settings = MixSettings(env.defaultEnv, mixture);
    ApplySettings(env, settings, seconds, viewDirection);
    env.blended = std::move(settings);
    env.clouds.Update(env, seconds, env.windDirection);
    env.sky.Update(env, seconds);
}

void EnvCollectModels(EnvManager& env, const Vec3& eye, std::vector<HGrModel>& models) {
    env.clouds.CollectModels(env, eye, models);
    env.sky.CollectModels(env.blended.sky, models);
    if (env.fireworks)
        env.fireworks->CollectModels(models);
}

const EnvSettings& EnvGetSettings(const EnvManager& env) { return env.blended; }
const EnvSettings& EnvGetDefaultSettings(const EnvManager& env) { return env.defaultEnv.settings; }
Vec3 EnvGetSunDirection(const EnvManager& env) { return env.lights.sunDirection; }
Vec2 EnvGetWindDirection(const EnvManager& env) { return Vec2Normalize({env.windDirection.x, env.windDirection.y}); }
f32  EnvGetWindFactor(const EnvManager& env) { return env.blended.wind.speed * WIND_TO_SWAY; }

f32 EnvGetPropDistance(const EnvManager& env) {
    return env.blended.fog.end * (env.fogScale > 1 ? env.fogScale + 0.5f : env.fogScale);
}

void EnvSetFogScale(f32 scale) { s_fogScale = std::max(scale, MIN_FOG_SCALE); }

void EnvFade(EnvManager& env, u32 target, u32 source) {
    const auto sourceTag = env.tags.find(source), targetTag = env.tags.find(target);
    if (sourceTag == env.tags.end()) {
        LogPrintf(LOG_ERROR, "EnvFade() could not find tagged environment %u", source);
        return;
    }
    // An unknown target means the default environment.
    const s32 index = targetTag == env.tags.end() ? ENV_DEFAULT : targetTag->second;
    EnvRecord& record = index == ENV_DEFAULT ? env.defaultEnv : *env.local[size_t(index)];
    if (index != sourceTag->second)
        record.settings = env.GetSettings(sourceTag->second);
    // Rebuild the clouds and the sky at the next update.
    env.clouds.mix.Invalidate();
    env.sky.mix.Invalidate();
}

// Sets the default environment to night, and remembers its settings for EnvFireworksStop.
void EnvFireworksStart(EnvManager& env, const EnvFireworksDesc& desc) {
    if (env.fireworks)
        return;
    env.fireworks = std::make_unique<FireworksShow>(desc);
    EnvSettings& night = env.defaultEnv.settings;
    env.settingsBeforeFireworks = night;
    night.light = {.ambientColor = 0xFF697476,
                   .ambientIntensity = 0.2f,
                   .sunColor = 0xFF767FFF,
                   .sunIntensity = 0.896094f,
                   .sunAngle = night.light.sunAngle};
    night.post.bloom = 0.6f;
    night.fog.color = 0xFF000000;
    night.sky.hazeHeight = 1;
    night.sky.sunSize = 0;
    night.sky.layers[0] = desc.sky ? desc.sky : u"";
    night.sky.layers[1] = night.sky.layers[2] = {};
    env.sky.mix.Invalidate();
}

void EnvFireworksStop(EnvManager& env) {
    if (env.fireworks) {
        env.fireworks.reset();
        env.defaultEnv.settings = std::move(env.settingsBeforeFireworks);
    }
    env.sky.mix.Invalidate();
}
