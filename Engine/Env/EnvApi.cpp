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
    f32 weight;
};
// The environments that apply at a position. Some settings of the clouds, the sun and the water can't be mixed, such as
// their textures. These settings are taken from the environment with the largest weight.
struct Mixture {
    std::vector<MixSource> sources;               // the weights add up to 1
    const EnvRecord *clouds, *sun, *water;        // `sun` supplies the sun's texture
};

// Lists the members to average in one part of the settings, such as the fog. Colours are averaged channel by channel.
template <typename Part>
struct MixedMembers {
    std::vector<f32 Part::*> numbers;
    std::vector<GrColor Part::*> colors;
};
const MixedMembers<EnvPostPart> POST = {{&EnvPostPart::bloom, &EnvPostPart::saturation, &EnvPostPart::tintAmount},
                                        {&EnvPostPart::tint}};
const MixedMembers<EnvFogPart> FOG = {
    {&EnvFogPart::start, &EnvFogPart::end, &EnvFogPart::hazeStart, &EnvFogPart::hazeEnd}, {&EnvFogPart::color}};
// `sunAngle` isn't mixed: the default environment's angle always applies.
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

// Mixes one part of the settings. Environments that don't set this part use the default environment's.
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

// `wind.gust` says how much gusts change the direction of the wind. With 0, the wind keeps its own direction. With 1,
// it blows in the direction of the gust.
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

// Returns the local environments that apply at a position. The sum of their weights can be smaller or larger than 1.
std::vector<MixSource> WeighLocalEnvironments(EnvManager& env, const Vec3& position) {
    std::vector<MixSource> sources;
    for (const EnvRecord* record : FindNearbyEnvironments(env, position)) {
        const f32 weight = record->isHidden ? 0 : record->Weight({position.x, position.y});
        if (weight > 0)
            sources.push_back({record, weight});
    }
    return sources;
}

// Returns the environment with the largest weight among those that `isCandidate` accepts, or the default environment if
// it accepts none.
template <typename Predicate>
const EnvRecord* FindStrongest(const EnvRecord& defaultEnv, const std::vector<MixSource>& localSources,
                               Predicate isCandidate) {
    MixSource strongest = {&defaultEnv, 0};
    for (const MixSource& source : localSources)
        if (isCandidate(*source.record) && source.weight > strongest.weight)
            strongest = source;
    return strongest.record;
}

bool SetsClouds(const EnvRecord& record) { return record.flags & ENV_SETS_CLOUDS; }
bool SetsWater(const EnvRecord& record) { return record.flags & ENV_SETS_WATER; }
// Ignores environments without a sun texture. Near their border, the sun shrinks gradually, because its size is mixed
// from those of all environments. An empty texture would make it vanish suddenly instead.
bool SetsSunTexture(const EnvRecord& record) {
    return record.flags & ENV_SETS_SKY && !record.settings.sky.sunTexture.empty();
}

s32 GetIndex(const EnvManager& env, const EnvRecord* record) {
    if (record == &env.defaultEnv)
        return ENV_DEFAULT;
    const auto isRecord = [&](const auto& local) { return local.get() == record; };
    return s32(std::ranges::find_if(env.local, isRecord) - env.local.begin());
}

// Lists the environments that the clouds or the sky are mixed from. Environments that don't set this part (`flag`) are
// replaced by the default environment.
void FillMix(EnvMix& mix, const EnvManager& env, const std::vector<MixSource>& sources, f32 totalWeight, u32 flag) {
    mix.Clear();
    for (const MixSource& source : sources) {
        const bool setsPart = source.record->flags & flag;
        mix.Add(setsPart ? GetIndex(env, source.record) : ENV_DEFAULT, source.weight);
    }
    mix.Normalise(totalWeight);
}

// Finds the environments that apply at a position. Updates the mixes of the clouds and the sky, and returns the mixture
// for all other settings.
Mixture UpdateMixes(EnvManager& env, const Vec3& position) {
    std::vector<MixSource> sources = WeighLocalEnvironments(env, position);
    const EnvRecord* clouds = FindStrongest(env.defaultEnv, sources, SetsClouds);
    const EnvRecord* sun = FindStrongest(env.defaultEnv, sources, SetsSunTexture);
    const EnvRecord* water = FindStrongest(env.defaultEnv, sources, SetsWater);

    f32 totalWeight = 0;
    for (const MixSource& source : sources)
        totalWeight += source.weight;
    // The default environment gets the remaining weight.
    if (totalWeight < 1) {
        sources.push_back({&env.defaultEnv, 1 - totalWeight});
        totalWeight = 1;
    }
    FillMix(env.clouds.mix, env, sources, totalWeight, ENV_SETS_CLOUDS);
    FillMix(env.sky.mix, env, sources, totalWeight, ENV_SETS_SKY);
    for (MixSource& source : sources)
        source.weight /= totalWeight;
    return {std::move(sources), clouds, sun, water};
}

// Returns the settings that apply, given the environments around a position and their weights.
EnvSettings MixSettings(const EnvRecord& defaultEnv, const Mixture& mixture) {
    EnvSettings settings = defaultEnv.settings;

    // Names and types can't be mixed. Take them from the strongest environment.
    settings.clouds = mixture.clouds->settings.clouds;
    settings.sky.sunTexture = mixture.sun->settings.sky.sunTexture;
    settings.water = mixture.water->settings.water;
    // Water without a texture of its own has the default environment's.
    if (settings.water.baseTexture.empty())
        settings.water.baseTexture = defaultEnv.settings.water.baseTexture;
    if (settings.water.bumpTexture.empty())
        settings.water.bumpTexture = defaultEnv.settings.water.bumpTexture;

    // Replace the numbers and colours by averages.
    MixPart(POST, mixture.sources, defaultEnv, &EnvSettings::post, ENV_SETS_POST, settings.post);
    MixPart(FOG, mixture.sources, defaultEnv, &EnvSettings::fog, ENV_SETS_FOG, settings.fog);
    MixPart(LIGHT, mixture.sources, defaultEnv, &EnvSettings::light, ENV_SETS_LIGHT, settings.light);
    MixPart(SKY, mixture.sources, defaultEnv, &EnvSettings::sky, ENV_SETS_SKY, settings.sky);
    MixPart(WATER, mixture.sources, defaultEnv, &EnvSettings::water, ENV_SETS_WATER, settings.water);
    MixPart(WIND, mixture.sources, defaultEnv, &EnvSettings::wind, ENV_SETS_WIND, settings.wind);
    MixWindDirections(mixture.sources, defaultEnv, settings.wind);
    return settings;
}

// Passes the new settings to the renderer, while `env.blended` still has the previous ones. Fog, haze and wind without
// gusts are only set if they have changed.
void ApplySettings(EnvManager& env, const EnvSettings& settings, f32 seconds, const Vec3& viewDirection) {
    constexpr u32 sharpGlow = 0;                  // with any other mode, the glow is softer
    PostProcManagerSetEnvMode(sharpGlow, settings.post.bloom);
    PostProcManagerSetTint(settings.post.tint, settings.post.tintAmount, settings.post.saturation);
    PostProcManagerUpdate(seconds);

    const EnvSettings& previous = env.blended;
    const EnvFogPart &fog = settings.fog, &previousFog = previous.fog;
    const bool hasFogScaleChanged = env.fogScale != s_fogScale;
    const bool hasFogChanged =
        fog.color != previousFog.color || fog.start != previousFog.start || fog.end != previousFog.end;
    const bool hasHazeChanged = fog.hazeStart != previousFog.hazeStart || fog.hazeEnd != previousFog.hazeEnd;
    const bool hasGusts = settings.wind.gust > 0;
    const bool hasWindChanged = !AreEqual(settings.wind, previous.wind);
    env.fogScale = s_fogScale;
    if (hasFogScaleChanged || hasFogChanged)
        SetFog(fog);
    if (hasHazeChanged)
        SetHaze(fog);
    if (hasGusts || hasWindChanged)
        SetWind(env, settings.wind, seconds);
    env.lights.Update(viewDirection, previous.light, settings.light);
}

// Returns 1 inside the inner circle. From there, the weight falls to 0 at the outer circle.
f32 GetWeightInCircle(const EnvRecord& record, const Vec2& point) {
    const f32 squaredDistance = Vec2LengthSq(point - record.centre);
    if (squaredDistance > record.outerSquared)
        return 0;
    if (squaredDistance < record.innerSquared || record.innerSquared >= record.outerSquared)
        return 1;
    return (record.outerSquared - squaredDistance) / (record.outerSquared - record.innerSquared);
}

// Returns 0 outside the outline. Inside, the weight grows with the distance from the outline, and reaches 1 at the
// inner edge of the border.
f32 GetWeightInOutline(const EnvRecord& record, const Vec2& point) {
    const std::vector<Vec2>& outline = record.outline;
    const f32 borderWidthSquared = record.innerSquared;         // see EnvRecord
    if (!PointInPolygon(point, outline))
        return 0;
    if (borderWidthSquared == 0)
        return 1;
    f32 nearestSquared = std::numeric_limits<f32>::infinity();
    for (size_t i = 0; i < outline.size(); ++i) {
        const Vec2 &start = outline[i], &end = outline[(i + 1) % outline.size()];
        nearestSquared = std::min(nearestSquared, MathDistSqPointSegment2d(point, start, end));
    }
    return std::min(nearestSquared / borderWidthSquared, 1.0f);
}

} // namespace

// Returns how much this environment applies at a point: 1 in the middle, and less towards the border.
f32 EnvRecord::Weight(const Vec2& point) const {
    return outline.empty() ? GetWeightInCircle(*this, point) : GetWeightInOutline(*this, point);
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

// At most two environments can be drawn at the same time. If more apply, only the two strongest are kept, and their
// weights are scaled so that they add up to 1.
bool EnvMix::KeepStrongest() {
    constexpr size_t maxCount = 2;
    std::stable_sort(m_weights.begin(), m_weights.end(),
                     [](const EnvWeight& a, const EnvWeight& b) { return a.weight > b.weight; });
    if (m_weights.size() > maxCount) {
        m_weights.resize(maxCount);
        Normalise(m_weights[0].weight + m_weights[1].weight);
    }
    return UpdateIndices();
}

bool EnvMix::UpdateIndices() {
    std::vector<s32> indices;
    for (const EnvWeight& entry : m_weights)
        indices.push_back(entry.index);
    const bool hasChanged = !m_isValid || indices != m_previousIndices;
    m_previousIndices = std::move(indices);
    m_isValid = true;
    return hasChanged;
}

// Creates the lights, the masks of the clouds and the grid of local environments, and applies the default environment.
// Called once, after all environments have been read.
void EnvManager::Init(const Rect& rect, const TrnTerrain* terrain) {
    mapRect = rect;
    blended = defaultEnv.settings;
    fogScale = s_fogScale;
    lights.Create(rect, blended.light);
    if (terrain)
        clouds.BuildMasks(*this, *terrain);
    regions.Init(rect, CELL_FACTOR);
    for (const auto& record : local)
        regions.UpdateSquare(*record, record->centre, std::sqrt(record->outerSquared));
    // Set these now, because EnvUpdate only does it if they change.
    SetFog(blended.fog);
    SetHaze(blended.fog);
    SetWind(*this, blended.wind, 0);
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
    env->Init(mapRect, nullptr);
    return env;
}

EnvPtr EnvImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names, const TrnTerrain* terrain) {
    EnvPtr env(new EnvManager);
    if (!EnvDataRead(*env, data, names))
        return nullptr;
    env->Init(mapRect, terrain);
    return env;
}

void EnvUpdate(EnvManager& env, f32 seconds, const Vec3& position, const Vec3& viewDirection) {
    if (env.fireworks)
        env.fireworks->Update(seconds, viewDirection);
    const Mixture mixture = UpdateMixes(env, position);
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

// Copies the settings of the environment with the tag `source` to the one with the tag `target`. In spite of the
// function's name, nothing fades: the new settings apply at the next update. An unknown target means the default
// environment, but an unknown source is an error, because there is nothing to copy.
void EnvFade(EnvManager& env, u32 target, u32 source) {
    const auto sourceTag = env.tags.find(source), targetTag = env.tags.find(target);
    if (sourceTag == env.tags.end()) {
        LogPrintf(LOG_ERROR, "EnvFade() could not find tagged environment %u", source);
        return;
    }
    const s32 sourceIndex = sourceTag->second;
    const s32 targetIndex = targetTag == env.tags.end() ? ENV_DEFAULT : targetTag->second;
    EnvRecord& targetRecord = targetIndex == ENV_DEFAULT ? env.defaultEnv : *env.local[size_t(targetIndex)];
    if (targetIndex != sourceIndex)
        targetRecord.settings = env.GetSettings(sourceIndex);
    // Rebuild the clouds and the sky at the next update.
    env.clouds.mix.Invalidate();
    env.sky.mix.Invalidate();
}

// Sets the default environment to night, and remembers its settings for EnvFireworksStop.
void EnvFireworksStart(EnvManager& env, const EnvFireworksDesc& desc) {
    if (env.fireworks)
        return;
    env.fireworks = std::make_unique<FireworksShow>(desc);
    EnvSettings& settings = env.defaultEnv.settings;
    env.settingsBeforeFireworks = settings;
    settings.light = {.ambientColor = 0xFF697476,
                      .ambientIntensity = 0.2f,
                      .sunColor = 0xFF767FFF,
                      .sunIntensity = 0.896094f,
                      .sunAngle = settings.light.sunAngle};
    settings.post.bloom = 0.6f;
    settings.fog.color = 0xFF000000;
    settings.sky.hazeHeight = 1;
    settings.sky.sunSize = 0;
    settings.sky.layers[0] = desc.sky ? desc.sky : u"";
    settings.sky.layers[1] = settings.sky.layers[2] = {};
    env.sky.mix.Invalidate();
}

void EnvFireworksStop(EnvManager& env) {
    if (env.fireworks) {
        env.fireworks.reset();
        env.defaultEnv.settings = std::move(env.settingsBeforeFireworks);
    }
    env.sky.mix.Invalidate();
}
