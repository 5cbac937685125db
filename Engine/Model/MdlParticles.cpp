/*
 * Builds the particle clouds, lightning and streaks of one model from its geometry records and
 * moves them from frame to frame. The constructor creates the renderer objects and keeps empty
 * places for invalid records, so that an index into the file's records also finds the renderer
 * object. Later, PoseLocation stores the bone matrices that the locations hang on, and Step
 * combines these with the location states in the model and the matrices in the render model. Both
 * must therefore be up to date before Step runs. Lightning and streaks move with each positive
 * time step, while clouds collect time first.
 */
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

// Model files and the renderer use different words: a file's emitter (MdlEmitter) becomes a cloud, and the emitter's
// sources (MdlEmitterSource) become the emitters of the cloud.

namespace {

// Files store a range as its start and width, the renderer as its two ends: minimum 2 and width 3
// become 2 to 5.
GrRange ToGrRange(const MdlRange& range) { return {range.minimum, range.minimum + range.width}; }

// A shape number from the file is cast only if it is not above Ball. Larger numbers become Ring,
// so no value beyond the known shapes reaches the renderer.
GrBoltEnd MakeBoltEnd(u32 shape, const MdlRange& radius) {
    return {shape <= u32(GrBoltShape::Ball) ? GrBoltShape(shape) : GrBoltShape::Ring, ToGrRange(radius)};
}

// Converts tick times to seconds and reinterprets the bits of the values. std::bit_cast requires
// that T and Value have the same size. The times are read by the index of the values, so a track
// needs at least as many times as values. An empty track gives no keys.
template <typename Value, typename T>
std::vector<GrKey<Value>> TrackToKeys(const MdlNamedTrack<T>& track) {
    std::vector<GrKey<Value>> keys;
    for (size_t i = 0; i < track.values.size(); ++i)
        keys.push_back({f32(track.times[i]) / MDL_TICKS_PER_SECOND, std::bit_cast<Value>(track.values[i])});
    return keys;
}

// Returns the colours over the life of a particle or bolt, or null. Without MDL_MAT_EFFECT_COLOR, the material's track
// applies to the whole part instead.
const MdlNamedTrack<Color32>* FindEffectColors(const CModel& model, u32 material) {
    // Material numbers run on from the materials into the programs. With 3 materials, number 2 is
    // the last material and number 4 is program 1. The number must be below the sum of both
    // counts. The lambda is generic because the two kinds of record are different types with the
    // same two fields.
    const ModelGeometry& geometry = *model.geometry;
    const auto findTrack = [&](const auto& record) {
        return record.subFlags & MDL_MAT_EFFECT_COLOR
                   ? MdlFindTrack(model.definition->file->colorTracks, record.colorTrackId)
                   : nullptr;
    };
    return material < geometry.materials.size() ? findTrack(geometry.materials[material])
                                                : findTrack(geometry.programs[material - geometry.materials.size()]);
}

void LogError(const CModel& model, const char* message) {
    LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "%S: %s", FileNameForLog(model.definition->name.c_str()),
                  message);
}

}  // namespace

MdlParticles::MdlParticles(CModel& model)
    : m_model(model), m_geometry(*model.geometry), m_locationBones(model.definition->skeleton.locations.size()),
      m_isEmitting(m_geometry.emitters.size(), true) {
    // Until PoseLocation is called for a location, its bone counts as unmoved.
    for (GrMatrix34& bone : m_locationBones)
        GrMatrixIdentity(bone);
    MakeClouds();
    MakeLightning();
    MakeStreaks();
}

// Parts without a bone are in world coordinates. Their transform slot comes after those of the bones.
u32 MdlParticles::GetTransformSlot(u32 bone) const {
    // If there are 20 skin bones, they use slots 0 to 19, and a part without a bone uses slot 20.
    return bone == MDL_NO_BONE ? MdlCountSkinBones(m_model.definition->skeleton) : bone;
}

// Inverts a copy of the matrix that the render model holds for the slot. The result is only as
// current as that matrix, so the render model has to be posed before the effects are stepped.
GrMatrix34 MdlParticles::GetWorldToBone(u32 bone) const {
    GrMatrix34 matrix = GrModelGetMatrix(GrModelGet(m_model.renderModel.get()), GetTransformSlot(bone));
    GrMatrixInvert(matrix);
    return matrix;
}

// Creates a particle cloud for each emitter. Invalid clouds are null.
void MdlParticles::MakeClouds() {
    // The planes of all emitters lie in one array, in the order of the emitters. Plane counts of
    // 2, 0 and 3 give the starts 0, 2 and 2. The start moves on even if a cloud turns out invalid,
    // as the next emitter would otherwise get the wrong planes.
    u32 firstPlane = 0;
    for (u32 index = 0; index < m_geometry.emitters.size(); ++index) {
        const u32 planeCount = m_geometry.emitters[index].planeCount;
        clouds.push_back(MakeCloud(index, std::span(m_geometry.planes).subspan(firstPlane, planeCount)));
        firstPlane += planeCount;
    }
}

// Creates the cloud first and then adds the optional parts to it. Only a failed creation or a bad
// texture sheet makes the result null. A missing size track or an invalid emitter is logged, and
// the cloud stays.
HandlePtr<HGrCloud> MdlParticles::MakeCloud(u32 cloudIndex, std::span<const MdlEmitterPlane> planes) {
    constexpr u32 quads = 0x1, flat = 0x2;        // flags of emitters
    const MdlEmitter& emitter = m_geometry.emitters[cloudIndex];
    HandlePtr<HGrCloud> cloud(GrCloudCreate({.transformSlot = GetTransformSlot(emitter.bone),
                                             .gravity = emitter.gravity,
                                             .push = emitter.push,
                                             .drag = emitter.drag,
                                             .size = emitter.size,
                                             .lifetime = ToGrRange(emitter.lifetime),
                                             .isQuads = (emitter.flags & quads) != 0,
                                             .isFlat = (emitter.flags & flat) != 0}));
    const GrCloudSheet sheet{emitter.sheetColumns, emitter.sheetRows, emitter.sheetFirst, emitter.sheetCount,
                             emitter.sheetRate};
    // Zero columns mean that the emitter has no texture sheet, so the sheet isn't passed on and
    // can't make the cloud invalid.
    const bool hasSheet = emitter.sheetColumns != 0;
    if (!cloud || (hasSheet && !GrCloudSetTextureSheet(cloud.get(), sheet))) {
        LogError(m_model, "invalid particle cloud");
        return nullptr;
    }
    // An id of 0 that matches no track means that the emitter has no size track, and isn't logged.
    if (const auto* sizes = MdlFindTrack(m_model.definition->file->sizeTracks, emitter.sizeTrackId))
        GrCloudSetSizes(cloud.get(), TrackToKeys<f32>(*sizes));
    else if (emitter.sizeTrackId)
        LogError(m_model, "missing cloud scale anim");
    if (const auto* colors = FindEffectColors(m_model, emitter.material))
        GrCloudSetColors(cloud.get(), TrackToKeys<GrColor>(*colors));
    for (const MdlEmitterPlane& plane : planes)
        GrCloudAddPlane(cloud.get(), {{plane.normal, plane.distance}, GrPlaneResponse(plane.response), plane.damping});
    AddSources(cloud.get(), cloudIndex);
    return cloud;
}

// Adds the emitters of a cloud. The names in model files are different: there, a cloud is called an emitter, and its
// emitters are called sources.
void MdlParticles::AddSources(HGrCloud cloud, u32 cloudIndex) {
    using enum GrEmitterShape;
    // The position in this table is the shape number in the file. Number 2 is Mesh, and
    // BindSurface relies on the same number. Numbers past the end become Ball.
    constexpr GrEmitterShape shapes[] = {Ring, Line, Mesh, Ball, Rectangle};
    // A source without a valid location gets an invalid description, so that it emits nothing but keeps its index.
    constexpr GrEmitterDesc invalid = {.mass = {0, 0}};
    // The list has one entry for each source that the emitter declares, and sourceIndices must
    // stay below that count.
    std::vector<GrEmitterDesc> descriptions(m_geometry.emitters[cloudIndex].sourceCount, invalid);
    // The sources of all clouds share one array, and sourceEmitters and sourceIndices run parallel
    // to it. If source 5 has emitter 1 and index 0, it fills entry 0 when cloud 1 is built, and is
    // passed over for the other clouds.
    for (u32 i = 0; i < m_geometry.sources.size(); ++i) {
        const MdlEmitterSource& source = m_geometry.sources[i];
        if (m_geometry.sourceEmitters[i] == cloudIndex && HasLocation(source.location))
            descriptions[m_geometry.sourceIndices[i]] = {
                .shape = source.shape < std::size(shapes) ? shapes[source.shape] : Ball,
                .interval = source.interval,
                .radius = ToGrRange(source.radius),
                .velocity = source.velocity,
                .pathSpeed = ToGrRange(source.pathSpeed),
                .outwardSpeed = ToGrRange(source.outwardSpeed),
                .randomSpeed = ToGrRange(source.randomSpeed),
                .mass = ToGrRange(source.mass),
            };
    }
    // The order of these calls gives the emitters their numbers, which StepClouds and BindSurface
    // later take from sourceIndices.
    for (const GrEmitterDesc& description : descriptions)
        if (!GrCloudAddEmitter(cloud, description))
            LogError(m_model, "invalid particle emitter");
}

void MdlParticles::MakeLightning() {
    // Both spans shrink from the front as records take their ends. If the first record has 2
    // sources, the second one starts at source 2. The counts of all records together must not
    // exceed the arrays.
    std::span<const MdlLightningSource> sources = m_geometry.lightningSources;
    std::span<const MdlLightningTarget> targets = m_geometry.lightningTargets;
    for (const MdlLightning& record : m_geometry.lightning) {
        HandlePtr<HGrLightning> bolts =
            MakeBolts(record, sources.first(record.sourceCount), targets.first(record.targetCount));
        sources = sources.subspan(record.sourceCount);
        targets = targets.subspan(record.targetCount);
        if (!bolts)
            LogError(m_model, "invalid lightning");
        else if (const auto* colors = FindEffectColors(m_model, record.material))
            GrLightningSetColors(bolts.get(), TrackToKeys<GrColor>(*colors));
        // A null entry is stored too, because StepLightning uses the same index for the bolts and
        // their record.
        lightning.push_back(std::move(bolts));
    }
}

// Returns null if the record or one of its ends is invalid.
HandlePtr<HGrLightning> MdlParticles::MakeBolts(const MdlLightning& record, std::span<const MdlLightningSource> sources,
                                                std::span<const MdlLightningTarget> targets) const {
    constexpr u32 ownPhases = 0x4;
    // Bolts get the slot for world coordinates, so StepBolts can pass on the positions of
    // locations without converting them.
    HandlePtr<HGrLightning> bolts(
        GrLightningCreate({GetTransformSlot(MDL_NO_BONE), {record.shortestLife, record.longestLife},
                           (record.flags & ownPhases) != 0, record.reshapeRate, record.segments, record.scrollRate,
                           record.repeatLength, record.halfWidth, record.jaggedness}));
    if (!bolts)
        return nullptr;
    // One bad end discards the whole record. StepBolts relies on this: it looks up the locations
    // without checking them, and uses the order of these calls as the numbers of the ends.
    for (const MdlLightningSource& source : sources)
        if (!HasLocation(source.location) ||
            !GrLightningAddSource(bolts.get(), MakeBoltEnd(source.shape, source.radius), source.interval,
                                  source.targets))
            return nullptr;
    for (const MdlLightningTarget& target : targets)
        if (!HasLocation(target.location) ||
            !GrLightningAddTarget(bolts.get(), MakeBoltEnd(target.shape, target.radius)))
            return nullptr;
    return bolts;
}

// Creates the streaks, and a ribbon for each of their segments.
void MdlParticles::MakeStreaks() {
    constexpr u32 ribbonFlags = 0x7;              // the flags that are the same as GrRibbonFlags
    // The streaks have to exist before the segments are read, since a segment names its streak by
    // index.
    for (const MdlStreak& streak : m_geometry.streaks)
        streaks.emplace_back(GrStreakCreate(GetTransformSlot(streak.bone)));
    for (const MdlStreakSegment& segment : m_geometry.streakSegments) {
        // A segment without two valid locations, or one that the renderer refuses, keeps -1. It is
        // stored all the same, so that m_ribbons has the same indices as the segments, and
        // StepStreaks skips it.
        s32 ribbon = -1;
        if (HasLocation(segment.locations[0]) && HasLocation(segment.locations[1]))
            ribbon = GrStreakAddRibbon(streaks[segment.streak].get(), segment.flags & ribbonFlags, segment.lifetime,
                                       segment.spacing, segment.textureScale);
        if (ribbon < 0)
            LogError(m_model, "invalid ribbon");
        m_ribbons.push_back(ribbon);
    }
}

// Sets the matrix that GetSourceTransform and StepRibbon use for this location. It must be set
// before Step to count in that frame, and the location must be a valid index.
void MdlParticles::PoseLocation(u32 location, const GrMatrix34& bone) { m_locationBones[location] = bone; }

// Gives the parent model to the emitters that spawn on a surface. Other shapes and null clouds are
// passed over.
void MdlParticles::BindSurface(HGrModel parent, u32 partCount) {
    // The position of Mesh in the shape table of AddSources. The two have to change together.
    constexpr u32 surfaceShape = 2;
    for (u32 i = 0; i < m_geometry.sources.size(); ++i) {
        const auto& cloud = clouds[m_geometry.sourceEmitters[i]];
        if (cloud && m_geometry.sources[i].shape == surfaceShape)
            GrCloudSetEmitterModel(cloud.get(), m_geometry.sourceIndices[i], parent, partCount);
    }
}

// The switch is read by StepClouds, so it takes effect when the clouds next advance, not at once.
void MdlParticles::EnableCloud(u32 index, bool isEnabled) { m_isEmitting[index] = isEnabled; }

// Clouds advance by at least 5 ms at a time, and the other effects in every frame. Returns whether the next frame has
// to update the particles, too.
bool MdlParticles::Step(MdlTicks ticks) {
    constexpr MdlTicks minCloudTicks = MdlTicks(MDL_TICKS_PER_SECOND / 200);
    // Without elapsed time, lightning and streaks are left as they are.
    if (ticks > 0) {
        StepLightning(f32(ticks) / MDL_TICKS_PER_SECOND);
        StepStreaks(f32(ticks) / MDL_TICKS_PER_SECOND);
    }
    m_cloudTicks += ticks;
    // At 2 ms per frame, two calls only collect time, and the third advances the clouds by 6 ms.
    // While time is being collected, the model has to keep updating if it has clouds, because
    // their state isn't known until they advance.
    if (m_cloudTicks < minCloudTicks)
        return !clouds.empty();
    const f32 seconds = f32(m_cloudTicks) / MDL_TICKS_PER_SECOND;
    // StepClouds receives all of the collected time, so nothing is left over to carry on.
    m_cloudTicks = 0;
    return StepClouds(seconds);
}

// Returns the transform of a source, relative to the bone of its cloud.
GrMatrix34 MdlParticles::GetSourceTransform(u32 sourceIndex) const {
    // The caller must have checked the location, as it is used as an index here.
    const u32 emitter = m_geometry.sourceEmitters[sourceIndex], location = m_geometry.sources[sourceIndex].location;
    GrMatrix34 sourceToWorld, sourceToCloud;
    // Moves the bone's matrix to the position of the location in the skeleton, which gives the way
    // from source to world. The inverse matrix of the cloud's bone then leads into the space in
    // which the cloud lives.
    GrMatrixTranslate(sourceToWorld, m_locationBones[location],
                      m_model.definition->skeleton.locations[location].position);
    GrMatrixMultiply(sourceToCloud, GetWorldToBone(m_geometry.emitters[emitter].bone), sourceToWorld);
    return sourceToCloud;
}

// Returns whether any cloud has particles or emits them.
bool MdlParticles::StepClouds(f32 seconds) {
    bool isActive = false;
    // Emitters get their transforms and switches before the clouds are updated below, so that new
    // particles start from the current pose.
    for (u32 i = 0; i < m_geometry.sources.size(); ++i) {
        const u32 cloudIndex = m_geometry.sourceEmitters[i], emitterInCloud = m_geometry.sourceIndices[i];
        const u32 location = m_geometry.sources[i].location;
        const HGrCloud cloud = clouds[cloudIndex].get();
        if (!cloud || !HasLocation(location))
            continue;
        GrCloudSetEmitterTransform(cloud, emitterInCloud, GetSourceTransform(i));
        // An emitter runs only if its cloud is enabled and its location is active.
        const bool isEmitting = m_isEmitting[cloudIndex] && m_model.locations[location].isActive;
        GrCloudEnableEmitter(cloud, emitterInCloud, isEmitting);
        isActive |= isEmitting;
    }
    // The operator |= evaluates its right side even if isActive is already true. With a
    // short-circuiting || in its place, clouds after the first active one would no longer advance.
    for (const auto& cloud : clouds)
        isActive |= cloud && GrCloudUpdate(cloud.get(), seconds);
    return isActive;
}

void MdlParticles::StepLightning(f32 seconds) {
    const MdlLightningSource* sources = m_geometry.lightningSources.data();
    const MdlLightningTarget* targets = m_geometry.lightningTargets.data();
    for (size_t index = 0; index < lightning.size(); ++index) {
        const MdlLightning& record = m_geometry.lightning[index];
        if (lightning[index])
            StepBolts(lightning[index].get(), record, sources, targets, seconds);
        // The pointers also move past the ends of null bolts. Otherwise, the records after them
        // would use the wrong locations.
        sources += record.sourceCount;
        targets += record.targetCount;
    }
}

// Bolts run between locations of the model. Some files let the model's owner choose both ends instead
// (ModelSetEffectParam), or only the height of the target.
void MdlParticles::StepBolts(HGrLightning bolts, const MdlLightning& record, const MdlLightningSource* sources,
                             const MdlLightningTarget* targets, f32 seconds) const {
    // If both flags are set, customEnds wins. For a target at (1, 2, 3) and a custom target of (7,
    // 8, 9), customHeight gives (1, 2, 9) and customEnds gives (7, 8, 9).
    constexpr u32 customHeight = 0x1, customEnds = 0x2;
    const auto getParam = [&](u32 param) {
        return Vec3{m_model.params[param][0], m_model.params[param][1], m_model.params[param][2]};
    };
    const Vec3 customSource = getParam(MODEL_PARAM_LIGHTNING_FROM), customTarget = getParam(MODEL_PARAM_LIGHTNING_TO);
    // Sources 0 and 2 active give the mask 5. A mask has 32 bits, so a record can have at most 32
    // ends on either side.
    u32 activeSources = 0, activeTargets = 0;     // one bit for each
    for (u32 i = 0; i < record.sourceCount; ++i) {
        const MdlLocationState& location = m_model.locations[sources[i].location];
        GrLightningSetSource(bolts, i, record.flags & customEnds ? customSource : location.position);
        // The location still decides whether the end is active, even if the owner has chosen the
        // position.
        activeSources |= u32(location.isActive) << i;
    }
    for (u32 i = 0; i < record.targetCount; ++i) {
        const MdlLocationState& location = m_model.locations[targets[i].location];
        Vec3 position = location.position;
        if (record.flags & customEnds)
            position = customTarget;
        else if (record.flags & customHeight)
            position.z = customTarget.z;
        GrLightningSetTarget(bolts, i, position);
        activeTargets |= u32(location.isActive) << i;
    }
    GrLightningUpdate(bolts, activeSources, seconds, activeTargets);
}

// Returns the current colour of a ribbon, with the model's alpha.
static GrColor GetRibbonColor(const CModel& model, const MdlStreakSegment& segment,
                              const MdlNamedTrack<Color32>& track) {
    constexpr u32 followsSequence = 0x8;          // otherwise, the colours follow the clock
    // The clock runs on without end, so its time is first wrapped into the length of the track.
    // The time of the sequence is used as it is.
    const MdlTicks time = segment.flags & followsSequence ? model.primary.time : MdlLoopTime(track, MdlClock());
    Color32 color = MdlEvaluate(track, time);
    // Scales the alpha of the track by that of the model: 200 with a model alpha of 128 gives 200
    // * 128 / 255, which is cut to 100.
    color.a = u8(color.a * model.alpha / 255);
    return color.Argb();
}

// Moves the edges of a ribbon along with two locations of the model.
void MdlParticles::StepRibbon(u32 segmentIndex, f32 seconds) {
    // StepStreaks calls this only for ribbons that were created. This keeps the cast from seeing
    // -1, and means that both locations were found valid.
    const u32 ribbon = u32(m_ribbons[segmentIndex]);
    const MdlStreakSegment& segment = m_geometry.streakSegments[segmentIndex];
    const HGrStreak streak = streaks[segment.streak].get();
    const GrMatrix34 worldToStreak = GetWorldToBone(m_geometry.streaks[segment.streak].bone);
    // Each edge has its own location, but both directions are relative to the bone of the first location.
    const GrMatrix34& firstBone = m_locationBones[segment.locations[0]];
    // Positions of locations are in world coordinates, but the ribbon lives in the space of the
    // streak's bone. Directions go through TransformVector, since they must turn with the bone
    // without being shifted by its position.
    const auto getEdge = [&](u32 side) {
        const Vec3& position = m_model.locations[segment.locations[side]].position;
        const Vec3 direction = firstBone.TransformVector(segment.directions[side]);
        return GrRibbonEdge{worldToStreak.TransformPoint(position), worldToStreak.TransformVector(direction)};
    };
    GrStreakUpdateRibbon(streak, ribbon, seconds, getEdge(0), getEdge(1), segment.acceleration);
    // Without a track, the colour of the ribbon isn't touched.
    if (const auto* track = MdlFindTrack(m_model.definition->file->colorTracks, segment.colorTrackId))
        GrStreakSetColor(streak, ribbon, GetRibbonColor(m_model, segment, *track));
}

void MdlParticles::StepStreaks(f32 seconds) {
    for (u32 i = 0; i < m_ribbons.size(); ++i)
        if (m_ribbons[i] >= 0)
            StepRibbon(i, seconds);
    // The bounds come last because they depend on the ribbons that have just moved.
    for (const auto& streak : streaks)
        GrStreakUpdateBounds(streak.get());
}

// Tells the clouds directly and leaves the switches of EnableCloud unchanged.
void MdlParticles::StopEmitting() {
    for (const auto& cloud : clouds)
        if (cloud)
            GrCloudStopEmitting(cloud.get());
}

// The slowest cloud decides: with 0.5 and 2 left, the result is 2. Lightning and streaks don't
// count, so a model without valid clouds returns 0.
f32 MdlParticles::GetTimeLeft() const {
    f32 longestTime = 0;
    for (const auto& cloud : clouds)
        if (cloud)
            longestTime = std::max(longestTime, GrCloudGetTimeLeft(cloud.get()));
    return longestTime;
}
