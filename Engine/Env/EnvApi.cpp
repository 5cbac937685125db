#include "Base/rtl/Log.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Services/GridWalker.h"

#include <limits>

namespace {

constexpr u32 CELL_FACTOR = 16;
constexpr f32 LEAST_FOG_SCALE = 0.1f;
constexpr f32 WIND_TO_SWAY = 0.00125f;

f32 s_fogScale = 1;

struct Share {
    const EnvRecord* record;
    f32 weight;                                   // all together 1
};

// What can be mixed of each part: numbers, and colours channel by channel.
template <typename Part>
struct Mixed {
    std::vector<f32 Part::*> numbers;
    std::vector<GrColor Part::*> colors;
};
const Mixed<EnvPostPart> POST = {{&EnvPostPart::bloom, &EnvPostPart::saturation, &EnvPostPart::tintAmount},
                                 {&EnvPostPart::tint}};
const Mixed<EnvFogPart> FOG = {{&EnvFogPart::start, &EnvFogPart::end, &EnvFogPart::hazeStart, &EnvFogPart::hazeEnd},
                               {&EnvFogPart::color}};
// The sun stands where the default environment has it.
const Mixed<EnvLightPart> LIGHT = {{&EnvLightPart::ambientIntensity, &EnvLightPart::sunIntensity},
                                   {&EnvLightPart::ambientColor, &EnvLightPart::sunColor}};
const Mixed<EnvSkyPart> SKY = {{&EnvSkyPart::upperDomeScale, &EnvSkyPart::hazeBias, &EnvSkyPart::hazeHeight,
                                &EnvSkyPart::scrollSpeed, &EnvSkyPart::upperScrollSpeed, &EnvSkyPart::sunSize}, {}};
const Mixed<EnvWaterPart> WATER = {
    {&EnvWaterPart::waveHeight, &EnvWaterPart::detailScale, &EnvWaterPart::bumpStrength,
     &EnvWaterPart::detailScrollSpeed, &EnvWaterPart::patternScale, &EnvWaterPart::patternScrollSpeed,
     &EnvWaterPart::fresnel, &EnvWaterPart::specularStrength, &EnvWaterPart::spotSize},
    {&EnvWaterPart::absorption, &EnvWaterPart::pattern}};
const Mixed<EnvWindPart> WIND = {{&EnvWindPart::gust, &EnvWindPart::speed}, {}};

template <typename Part>
void Mix(const Mixed<Part>& mixed, const std::vector<Share>& shares, const EnvRecord& everywhere,
         Part EnvSettings::*part, u32 flag, Part& out) {
    const auto partOf = [&](const Share& share) -> const Part& {
        return (share.record->flags & flag ? share.record->settings : everywhere.settings).*part;
    };
    for (const auto number : mixed.numbers) {
        f32 sum = 0;
        for (const Share& share : shares)
            sum += share.weight * partOf(share).*number;
        out.*number = sum;
    }
    for (const auto color : mixed.colors) {
        GrColor result = 0;
        for (u32 shift = 0; shift < 32; shift += 8) {
            f32 sum = 0;
            for (const Share& share : shares)
                sum += share.weight * f32(partOf(share).*color >> shift & 0xFF);
            result |= std::min(MathRoundU(sum), 255u) << shift;
        }
        out.*color = result;
    }
}

void SetFog(const EnvFogPart& fog) {
    GrDevSetFog(nullptr, fog.color | 0xFF000000, fog.start, fog.end * s_fogScale);
}
void SetHaze(const EnvFogPart& fog) { GrDevSetHaze(nullptr, -fog.hazeStart, -fog.hazeEnd); }

Vec3 DirectionOf(const EnvWindPart& wind) {
    return {std::cos(wind.elevation) * std::cos(wind.azimuth), std::cos(wind.elevation) * std::sin(wind.azimuth),
            std::sin(wind.elevation)};
}

// From 350 to 10 degrees it turns through 0.
void MixWindDirections(const std::vector<Share>& shares, const EnvRecord& everywhere, EnvWindPart& out) {
    Vec3 sum;
    for (const Share& share : shares)
        sum += DirectionOf((share.record->flags & ENV_SETS_WIND ? share.record->settings : everywhere.settings).wind) *
               share.weight;
    out.azimuth = std::atan2(sum.y, sum.x);
    out.elevation = std::atan2(sum.z, Vec2Length({sum.x, sum.y}));
}

void SetWind(EnvManager& env, const EnvWindPart& wind, f32 seconds) {
    env.windClock += seconds;
    const f64 t = env.windClock;
    const Vec3 gust = Vec3Normalize({f32(std::sin(2.223 * t)), f32(std::sin(3.223 * t + 0.1243123)), 0});
    const Vec3 base = DirectionOf(wind);
    env.windDirection = base;
    ModelSetWind(Vec3Normalize(base + (gust - base) * wind.gust) * wind.speed);
}

bool Equal(const EnvWindPart& a, const EnvWindPart& b) {
    return a.azimuth == b.azimuth && a.elevation == b.elevation && a.gust == b.gust && a.speed == b.speed;
}

} // namespace

f32 EnvRecord::Weight(const Vec2& point) const {
    if (outline.empty()) {
        const f32 squared = Vec2LengthSq(point - centre);
        if (squared > outerSquared)
            return 0;
        return squared < innerSquared || innerSquared >= outerSquared
                   ? 1 : (outerSquared - squared) / (outerSquared - innerSquared);
    }
    if (!PointInPolygon(point, outline))
        return 0;
    if (innerSquared == 0)
        return 1;
    f32 nearest = std::numeric_limits<f32>::infinity();
    for (size_t i = 0; i < outline.size(); ++i)
        nearest = std::min(nearest, MathDistSqPointSegment2d(point, outline[i], outline[(i + 1) % outline.size()]));
    return std::min(nearest / innerSquared, 1.0f);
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

bool EnvMix::Settle() {
    constexpr size_t most = 2;
    std::stable_sort(m_weights.begin(), m_weights.end(),
                     [](const EnvWeight& a, const EnvWeight& b) { return a.weight > b.weight; });
    if (m_weights.size() > most) {
        m_weights.resize(most);
        Normalise(m_weights[0].weight + m_weights[1].weight);
    }
    std::vector<s32> shown;
    for (const EnvWeight& entry : m_weights)
        shown.push_back(entry.index);
    const bool isNew = !m_isKnown || shown != m_shown;
    m_shown = std::move(shown);
    m_isKnown = true;
    return isNew;
}

void EnvManager::Apply(const Rect& rect, const TrnTerrain* terrain) {
    mapRect = rect;
    blended = everywhere.settings;
    fogScale = s_fogScale;
    lights.Create(rect, blended.light);
    if (terrain)
        clouds.BuildMasks(*this, *terrain);
    regions.Init(rect, CELL_FACTOR);
    for (const auto& record : local)
        regions.UpdateSquare(*record, record->centre, std::sqrt(record->outerSquared));
    SetFog(blended.fog);
    SetHaze(blended.fog);
    SetWind(*this, blended.wind, 0);              // a steady one isn't set again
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
    constexpr f32 probe = 16;                     // into the map, also where its edge is
    if (env.fireworks)
        env.fireworks->Update(seconds, viewDirection);
    std::vector<EnvRecord*> around;
    const f32 x = std::clamp(position.x, env.mapRect.left, env.mapRect.right - probe);
    const f32 y = std::clamp(position.y, env.mapRect.top, env.mapRect.bottom - probe);
    env.regions.QueryCells(env.regions.GetCellRange({x, y, x + probe, y + probe}));
    env.regions.GatherObjects(around);

    // Clouds, sky and water can't be mixed wholly: those of the environment that weighs most give the rest.
    struct Dominant { const EnvRecord* record; f32 weight; };
    Dominant clouds = {&env.everywhere, 0}, sky = clouds, water = clouds;
    std::vector<Share> shares;
    f32 total = 0;
    env.clouds.mix.Clear();
    env.sky.mix.Clear();
    for (const EnvRecord* record : around) {
        const f32 weight = record->isHidden ? 0 : record->Weight({position.x, position.y});
        if (!(weight > 0))
            continue;
        const auto consider = [&](Dominant& best, u32 flag) {
            if (record->flags & flag && weight > best.weight)
                best = {record, weight};
        };
        consider(clouds, ENV_SETS_CLOUDS);
        if (!record->settings.sky.sunTexture.empty())           // towards a sky without one the sun grows smaller
            consider(sky, ENV_SETS_SKY);
        consider(water, ENV_SETS_WATER);
        const s32 index = s32(std::find_if(env.local.begin(), env.local.end(),
                                           [&](const auto& each) { return each.get() == record; }) - env.local.begin());
        env.clouds.mix.Add(record->flags & ENV_SETS_CLOUDS ? index : ENV_DEFAULT, weight);
        env.sky.mix.Add(record->flags & ENV_SETS_SKY ? index : ENV_DEFAULT, weight);
        shares.push_back({record, weight});
        total += weight;
    }
    if (total < 1) {
        env.clouds.mix.Add(ENV_DEFAULT, 1 - total);
        env.sky.mix.Add(ENV_DEFAULT, 1 - total);
        shares.push_back({&env.everywhere, 1 - total});
    } else {
        env.clouds.mix.Normalise(total);
        env.sky.mix.Normalise(total);
        for (Share& share : shares)
            share.weight /= total;
    }

    EnvSettings now = env.everywhere.settings;
    now.clouds = clouds.record->settings.clouds;
    now.sky.sunTexture = sky.record->settings.sky.sunTexture;
    now.water = water.record->settings.water;
    for (auto texture : {&EnvWaterPart::baseTexture, &EnvWaterPart::bumpTexture})
        if ((now.water.*texture).empty())
            now.water.*texture = env.everywhere.settings.water.*texture;
    Mix(POST, shares, env.everywhere, &EnvSettings::post, ENV_SETS_POST, now.post);
    Mix(FOG, shares, env.everywhere, &EnvSettings::fog, ENV_SETS_FOG, now.fog);
    Mix(LIGHT, shares, env.everywhere, &EnvSettings::light, ENV_SETS_LIGHT, now.light);
    Mix(SKY, shares, env.everywhere, &EnvSettings::sky, ENV_SETS_SKY, now.sky);
    Mix(WATER, shares, env.everywhere, &EnvSettings::water, ENV_SETS_WATER, now.water);
    Mix(WIND, shares, env.everywhere, &EnvSettings::wind, ENV_SETS_WIND, now.wind);
    MixWindDirections(shares, env.everywhere, now.wind);

    PostProcManagerSetEnvMode(0, now.post.bloom);
    PostProcManagerSetTint(now.post.tint, now.post.tintAmount, now.post.saturation);
    PostProcManagerUpdate(seconds);
    const EnvFogPart& fog = env.blended.fog;
    if (std::exchange(env.fogScale, s_fogScale) != s_fogScale || fog.color != now.fog.color ||
        fog.start != now.fog.start || fog.end != now.fog.end)
        SetFog(now.fog);
    if (fog.hazeStart != now.fog.hazeStart || fog.hazeEnd != now.fog.hazeEnd)
        SetHaze(now.fog);
    if (now.wind.gust > 0 || !Equal(now.wind, env.blended.wind))
        SetWind(env, now.wind, seconds);
    env.lights.Update(viewDirection, env.blended.light, now.light);
    env.blended = std::move(now);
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
const EnvSettings& EnvGetDefaultSettings(const EnvManager& env) { return env.everywhere.settings; }
Vec3 EnvGetSunDirection(const EnvManager& env) { return env.lights.sunDirection; }
Vec2 EnvGetWindDirection(const EnvManager& env) { return Vec2Normalize({env.windDirection.x, env.windDirection.y}); }
f32  EnvGetWindFactor(const EnvManager& env) { return env.blended.wind.speed * WIND_TO_SWAY; }

f32 EnvGetPropDistance(const EnvManager& env) {
    return env.blended.fog.end * (env.fogScale > 1 ? env.fogScale + 0.5f : env.fogScale);
}

void EnvSetFogScale(f32 scale) { s_fogScale = std::max(scale, LEAST_FOG_SCALE); }

void EnvFade(EnvManager& env, u32 target, u32 source) {
    const auto from = env.tags.find(source), to = env.tags.find(target);
    if (from == env.tags.end()) {
        LogPrintf(LOG_ERROR, "EnvFade() could not find tagged environment %u", source);
        return;
    }
    const s32 index = to == env.tags.end() ? ENV_DEFAULT : to->second;
    EnvRecord& record = index == ENV_DEFAULT ? env.everywhere : *env.local[size_t(index)];
    if (index != from->second)
        record.settings = env.SettingsOf(from->second);
    env.clouds.mix.Invalidate();
    env.sky.mix.Invalidate();
}

void EnvFireworksStart(EnvManager& env, const EnvFireworksDesc& desc) {
    if (env.fireworks)
        return;
    env.fireworks = std::make_unique<FireworksShow>(desc);
    EnvSettings& night = env.everywhere.settings;
    env.beforeFireworks = night;
    night.light = {0xFF697476, 0.2f, 0xFF767FFF, 0.896094f, night.light.sunAngle};
    night.post.bloom = 0.6f;
    night.fog.color = 0xFF000000;
    night.sky.hazeHeight = 1;
    night.sky.sunSize = 0;
    night.sky.layers[0] = desc.sky ? desc.sky : u"";
    night.sky.layers[1] = night.sky.layers[2] = {};
    env.sky.mix.Invalidate();
}

void EnvFireworksStop(EnvManager& env) {
    if (std::exchange(env.fireworks, nullptr))
        env.everywhere.settings = std::move(env.beforeFireworks);
    env.sky.mix.Invalidate();
}
