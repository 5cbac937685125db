#include "Engine/Model/MdlParticles.h"

#include "Base/rtl/Log.h"
#include "Engine/AgentView/GrCloud.h"
#include "Engine/AgentView/GrLightning.h"
#include "Engine/AgentView/GrStreak.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlBuild.h"
#include "Engine/Model/MdlTrack.h"

#include <algorithm>

namespace {

constexpr u32 SURFACE_SHAPE = 2;

GrRange RangeOf(const MdlRange& range) { return {range.minimum, range.minimum + range.width}; }

GrBoltEnd EndOf(u32 shape, const MdlRange& radius) {
    return {shape <= u32(GrBoltShape::Ball) ? GrBoltShape(shape) : GrBoltShape::Ring, RangeOf(radius)};
}

template <typename Value, typename T>
std::vector<GrKey<Value>> KeysOf(const MdlNamedTrack<T>& track) {
    std::vector<GrKey<Value>> keys;
    for (size_t i = 0; i < track.values.size(); ++i)
        keys.push_back({f32(track.times[i]) / MDL_TICKS_PER_SECOND, std::bit_cast<Value>(track.values[i])});
    return keys;
}

// Over the life of a particle or bolt. Without that flag the track is the whole part's.
const MdlNamedTrack<Color32>* ColorsOf(const CModel& model, u32 material) {
    const ModelGeometry& g = *model.geometry;
    const auto colors = [&](const auto& record) {
        return record.subFlags & MDL_MAT_EFFECT_COLOR
                   ? MdlFindTrack(model.definition->file->colorTracks, record.colorTrackId)
                   : nullptr;
    };
    return material < g.materials.size() ? colors(g.materials[material])
                                         : colors(g.programs[material - g.materials.size()]);
}

void Complain(const CModel& model, const char* what) {
    LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "%S: %s", FileNameForLog(model.definition->name.c_str()), what);
}

}  // namespace

MdlParticles::MdlParticles(CModel& model)
    : m_model(model), m_geometry(*model.geometry), m_bones(model.definition->skeleton.locations.size()),
      m_isEmitting(m_geometry.emitters.size(), true) {
    for (GrMatrix34& bone : m_bones)
        GrMatrixIdentity(bone);
    MakeClouds();
    MakeLightning();
    MakeStreaks();
}

// What hangs from no bone lives in the world, whose slot lies behind theirs.
u32 MdlParticles::GetTransformSlot(u32 bone) const {
    return bone == MDL_NO_BONE ? MdlCountSkinBones(m_model.definition->skeleton) : bone;
}

GrMatrix34 MdlParticles::GetWorldToBone(u32 bone) const {
    GrMatrix34 matrix = GrModelGetMatrix(GrModelGet(m_model.renderModel.get()), GetTransformSlot(bone));
    GrMatrixInvert(matrix);
    return matrix;
}

void MdlParticles::MakeClouds() {
    constexpr u32 quads = 0x1, flat = 0x2;
    using enum GrEmitterShape;
    constexpr GrEmitterShape shapes[] = {Ring, Line, Mesh, Ball, Rectangle};
    const ModelGeometry& g = m_geometry;
    u32 firstPlane = 0;
    for (u32 number = 0; number < g.emitters.size(); firstPlane += g.emitters[number++].planeCount) {
        const MdlEmitter& e = g.emitters[number];
        const HGrCloud cloud =
            GrCloudCreate({GetTransformSlot(e.bone), e.gravity, e.push, e.drag, e.size, RangeOf(e.lifetime),
                           (e.flags & quads) != 0, (e.flags & flat) != 0});
        clouds.emplace_back(cloud);
        if (!cloud || (e.sheetColumns && !GrCloudSetTextureSheet(cloud, {e.sheetColumns, e.sheetRows, e.sheetFirst,
                                                                         e.sheetCount, e.sheetRate}))) {
            Complain(m_model, "impossible cloud");
            clouds.back().reset();
            continue;
        }
        if (const auto* sizes = MdlFindTrack(m_model.definition->file->sizeTracks, e.sizeTrackId))
            GrCloudSetSizes(cloud, KeysOf<f32>(*sizes));
        else if (e.sizeTrackId)
            Complain(m_model, "missing cloud scale anim");
        if (const auto* colors = ColorsOf(m_model, e.material))
            GrCloudSetColors(cloud, KeysOf<GrColor>(*colors));
        for (u32 i = firstPlane; i < firstPlane + e.planeCount; ++i)
            GrCloudAddPlane(cloud, {{g.planes[i].normal, g.planes[i].distance}, GrPlaneResponse(g.planes[i].response),
                                    g.planes[i].damping});

        constexpr GrEmitterDesc nowhere = {.mass = {0, 0}};              // which makes it impossible
        std::vector<GrEmitterDesc> emitters(e.sourceCount, nowhere);
        for (u32 i = 0; i < g.sources.size(); ++i)
            if (const MdlEmitterSource& s = g.sources[i]; g.sourceEmitters[i] == number && HasLocation(s.location))
                emitters[g.sourceIndices[i]] = {s.shape < std::size(shapes) ? shapes[s.shape] : Ball, s.interval,
                                                RangeOf(s.radius), s.velocity, RangeOf(s.pathSpeed),
                                                RangeOf(s.outwardSpeed), RangeOf(s.randomSpeed), RangeOf(s.mass)};
        for (const GrEmitterDesc& emitter : emitters)
            if (!GrCloudAddEmitter(cloud, emitter))
                Complain(m_model, "impossible emitter");
    }
}

void MdlParticles::MakeLightning() {
    constexpr u32 ownPhases = 0x4;
    auto source = m_geometry.lightningSources.begin();
    auto target = m_geometry.lightningTargets.begin();
    for (const MdlLightning& l : m_geometry.lightning) {
        HandlePtr<HGrLightning> made(
            GrLightningCreate({GetTransformSlot(MDL_NO_BONE), {l.shortestLife, l.longestLife},
                               (l.flags & ownPhases) != 0, l.reshapeRate, l.segments, l.scrollRate, l.repeatLength,
                               l.halfWidth, l.jaggedness}));
        for (u32 i = 0; i < l.sourceCount; ++i, ++source)
            if (made && !(HasLocation(source->location) &&
                          GrLightningAddSource(made.get(), EndOf(source->shape, source->radius), source->interval,
                                               source->targets)))
                made.reset();
        for (u32 i = 0; i < l.targetCount; ++i, ++target)
            if (made && !(HasLocation(target->location) &&
                          GrLightningAddTarget(made.get(), EndOf(target->shape, target->radius))))
                made.reset();
        if (!made)
            Complain(m_model, "impossible lightning");
        else if (const auto* colors = ColorsOf(m_model, l.material))
            GrLightningSetColors(made.get(), KeysOf<GrColor>(*colors));
        lightning.push_back(std::move(made));
    }
}

void MdlParticles::MakeStreaks() {
    constexpr u32 ribbonFlags = 0x7;
    for (const MdlStreak& streak : m_geometry.streaks)
        streaks.emplace_back(GrStreakCreate(GetTransformSlot(streak.bone)));
    for (const MdlStreakSegment& s : m_geometry.streakSegments) {
        const bool hasPlaces = HasLocation(s.locations[0]) && HasLocation(s.locations[1]);
        m_ribbons.push_back(hasPlaces ? GrStreakAddRibbon(streaks[s.streak].get(), s.flags & ribbonFlags, s.lifetime,
                                                          s.spacing, s.textureScale)
                                      : -1);
        if (m_ribbons.back() < 0)
            Complain(m_model, "impossible ribbon");
    }
}

void MdlParticles::PoseLocation(u32 location, const GrMatrix34& bone) { m_bones[location] = bone; }

void MdlParticles::BindSurface(HGrModel parent, u32 parts) {
    for (u32 i = 0; i < m_geometry.sources.size(); ++i)
        if (const auto& cloud = clouds[m_geometry.sourceEmitters[i]];
            cloud && m_geometry.sources[i].shape == SURFACE_SHAPE)
            GrCloudSetEmitterModel(cloud.get(), m_geometry.sourceIndices[i], parent, parts);
}

void MdlParticles::EnableCloud(u32 number, bool on) { m_isEmitting[number] = on; }

bool MdlParticles::Step(MdlTicks ticks) {
    constexpr MdlTicks leastForClouds = 500;
    if (ticks > 0) {
        StepLightning(f32(ticks) / MDL_TICKS_PER_SECOND);
        StepStreaks(f32(ticks) / MDL_TICKS_PER_SECOND);
    }
    if ((m_cloudTicks += ticks) < leastForClouds)
        return !clouds.empty();
    return StepClouds(f32(std::exchange(m_cloudTicks, 0)) / MDL_TICKS_PER_SECOND);
}

bool MdlParticles::StepClouds(f32 seconds) {
    const ModelGeometry& g = m_geometry;
    bool isActive = false;
    for (u32 i = 0; i < g.sources.size(); ++i) {
        const u32 emitter = g.sourceEmitters[i], location = g.sources[i].location;
        if (!clouds[emitter] || !HasLocation(location))
            continue;
        GrMatrix34 inWorld, inCloud;
        GrMatrixTranslate(inWorld, m_bones[location], m_model.definition->skeleton.locations[location].position);
        GrMatrixMultiply(inCloud, GetWorldToBone(g.emitters[emitter].bone), inWorld);
        GrCloudSetEmitterTransform(clouds[emitter].get(), g.sourceIndices[i], inCloud);
        const bool emits = m_isEmitting[emitter] && m_model.locations[location].isActive;
        GrCloudEnableEmitter(clouds[emitter].get(), g.sourceIndices[i], emits);
        isActive |= emits;
    }
    for (const auto& cloud : clouds)
        isActive |= cloud && GrCloudUpdate(cloud.get(), seconds);
    return isActive;
}

// The model's owner may say where its bolts begin and end, or how low they reach.
void MdlParticles::StepLightning(f32 seconds) {
    constexpr u32 givenHeight = 0x1, givenEnds = 0x2;
    const auto given = [&](u32 param) {
        return Vec3{m_model.params[param][0], m_model.params[param][1], m_model.params[param][2]};
    };
    auto source = m_geometry.lightningSources.begin();
    auto target = m_geometry.lightningTargets.begin();
    for (size_t number = 0; number < lightning.size(); ++number) {
        const MdlLightning& l = m_geometry.lightning[number];
        if (const HGrLightning handle = lightning[number].get()) {
            u32 sources = 0, targets = 0;
            for (u32 i = 0; i < l.sourceCount; ++i) {
                const MdlLocationState& at = m_model.locations[source[i].location];
                GrLightningSetSource(handle, i, l.flags & givenEnds ? given(MODEL_PARAM_LIGHTNING_FROM) : at.position);
                sources |= u32(at.isActive) << i;
            }
            for (u32 i = 0; i < l.targetCount; ++i) {
                const MdlLocationState& at = m_model.locations[target[i].location];
                const Vec3 to = given(MODEL_PARAM_LIGHTNING_TO);
                GrLightningSetTarget(handle, i, l.flags & givenEnds     ? to
                                                : l.flags & givenHeight ? Vec3{at.position.x, at.position.y, to.z}
                                                                         : at.position);
                targets |= u32(at.isActive) << i;
            }
            GrLightningUpdate(handle, sources, seconds, targets);
        }
        source += l.sourceCount;
        target += l.targetCount;
    }
}

void MdlParticles::StepStreaks(f32 seconds) {
    constexpr u32 sequenceTime = 0x8;
    for (size_t i = 0; i < m_ribbons.size(); ++i) {
        const MdlStreakSegment& s = m_geometry.streakSegments[i];
        if (m_ribbons[i] < 0)
            continue;
        const GrMatrix34 toStreak = GetWorldToBone(m_geometry.streaks[s.streak].bone);
        const auto edge = [&](u32 side) {
            return GrRibbonEdge{toStreak.TransformPoint(m_model.locations[s.locations[side]].position),
                                toStreak.TransformVector(m_bones[s.locations[0]].TransformVector(s.directions[side]))};
        };
        GrStreakUpdateRibbon(streaks[s.streak].get(), u32(m_ribbons[i]), seconds, edge(0), edge(1), s.acceleration);
        if (const auto* track = MdlFindTrack(m_model.definition->file->colorTracks, s.colorTrackId)) {
            Color32 color =
                MdlEvaluate(*track, s.flags & sequenceTime ? m_model.primary.time : MdlLoopTime(*track, MdlClock()));
            color.a = u8(color.a * m_model.alpha / 255);
            GrStreakSetColor(streaks[s.streak].get(), u32(m_ribbons[i]), color.Argb());
        }
    }
    for (const auto& streak : streaks)
        GrStreakUpdateBounds(streak.get());
}

f32 MdlParticles::GetTimeLeft(bool stop) {
    f32 longest = 0;
    for (const auto& cloud : clouds) {
        if (cloud && stop)
            GrCloudStopEmitting(cloud.get());
        longest = std::max(longest, cloud ? GrCloudGetTimeLeft(cloud.get()) : 0);
    }
    return longest;
}
