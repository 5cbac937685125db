#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlTrack.h"

#include <algorithm>

namespace {

constexpr MdlTicks LOOP_BLEND_TIME = 10'000;      // time over which the end and the start of a loop are blended, each
constexpr MdlTicks LOOP_BLEND_MIN_LENGTH = 20'000;
constexpr u32 MAX_EFFECT_DEPTH = 8;

// The transform of a bone relative to its pivot, from the bone's tracks.
struct BonePose {
    Vec3 position, scale{1, 1, 1};
    MdlRotation rotation;
    bool isRotated = false, isScaled = false;
};

// `keyHint` is the position of the keys that were found last, where the search begins (MdlFindKey).
BonePose EvaluatePose(const MdlBoneKeys& keys, MdlTicks time, u32& keyHint) {
    BonePose pose;
    pose.position = MdlEvaluate(keys.position, time, keyHint);
    pose.isRotated = !keys.rotation.IsEmpty();
    if (pose.isRotated)
        pose.rotation = MdlEvaluate(keys.rotation, time, keyHint);
    pose.isScaled = !keys.scale.IsEmpty();
    if (pose.isScaled)
        pose.scale = MdlEvaluate(keys.scale, time, keyHint);
    return pose;
}

// If a pose has no rotation or scale, its value is the identity, which can be blended like any other.
BonePose Blend(const BonePose& a, const BonePose& b, f32 weight) {
    BonePose pose;
    pose.position = MdlMix(a.position, b.position, weight);
    pose.isRotated = a.isRotated || b.isRotated;
    if (pose.isRotated)
        pose.rotation = MdlMix(a.rotation, b.rotation, weight);
    pose.isScaled = a.isScaled || b.isScaled;
    if (pose.isScaled)
        pose.scale = MdlMix(a.scale, b.scale, weight);
    return pose;
}

void RotateAndMove(const MdlRotation& rotation, const Vec3& position) {
    const f32 x = rotation.x, y = rotation.y, z = rotation.z, w = rotation.w;
    GrTransMultiply(GR_TRANS_WORLD, {1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w), position.x},
                    {2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w), position.y},
                    {2 * (x * z + y * w), 2 * (y * z - x * w), 1 - 2 * (x * x + y * y), position.z});
}

void MultiplyWorld(const GrMatrix34& matrix) { GrTransMultiply(GR_TRANS_WORLD, matrix.m[0], matrix.m[1], matrix.m[2]); }

// Restores the world matrix at the end of the scope. Unlike a push and a pop, this also works if the stack is full.
class WorldMatrixScope {
public:
    WorldMatrixScope() : m_matrix(GrTransGetMatrix(GR_TRANS_WORLD)) {}
    ~WorldMatrixScope() {
        GrTransIdentity(GR_TRANS_WORLD);
        MultiplyWorld(m_matrix);
    }
    WorldMatrixScope(const WorldMatrixScope&) = delete;
    WorldMatrixScope& operator=(const WorldMatrixScope&) = delete;

private:
    const GrMatrix34 m_matrix;
};

// Evaluates the tracks of a model's bones. `secondaryWeight` is the weight of the secondary sequence.
class PoseEvaluator {
public:
    PoseEvaluator(const CModel& model, f32 secondaryWeight)
        : m_model(model), m_secondaryWeight(secondaryWeight), m_primaryKeys(GetBoneKeys(model.primary)),
          m_secondaryKeys(secondaryWeight != 0 ? GetBoneKeys(model.secondary) : m_primaryKeys),
          m_nextLayer(model.layers.begin()) {}

    // Returns a blend of the primary sequence with the bone's layers or, if it has none, with the secondary sequence.
    // The bones have to be evaluated in ascending order, because the layers are sorted by bone.
    BonePose Evaluate(u32 bone, u32 keysIndex) {
        BonePose pose = EvaluatePose(m_primaryKeys[keysIndex], m_model.primary.time, m_primaryHint);
        if (!IsNextLayerOf(bone) && m_secondaryWeight != 0) {
            const BonePose secondaryPose =
                EvaluatePose(m_secondaryKeys[keysIndex], m_model.secondary.time, m_secondaryHint);
            return Blend(pose, secondaryPose, m_secondaryWeight);
        }
        for (; IsNextLayerOf(bone); ++m_nextLayer) {
            const MdlLayer& layer = *m_nextLayer;
            const BonePose layerPose = EvaluatePose(GetBoneKeys(layer)[keysIndex], layer.time, m_layerHint);
            pose = Blend(pose, layerPose, layer.weight);
        }
        return pose;
    }

private:
    bool IsNextLayerOf(u32 bone) const { return m_nextLayer != m_model.layers.end() && m_nextLayer->bone == bone; }
    const std::vector<MdlBoneKeys>& GetBoneKeys(const MdlSequenceState& state) const {
        return m_model.GetSequenceDefinition(*state.sequence).file->boneKeys;
    }

    const CModel& m_model;
    const f32 m_secondaryWeight;
    const std::vector<MdlBoneKeys>&m_primaryKeys, &m_secondaryKeys;
    std::vector<MdlLayer>::const_iterator m_nextLayer;        // the first layer of the bones that aren't evaluated yet
    u32 m_primaryHint = 0, m_secondaryHint = 0, m_layerHint = 0;    // see MdlFindKey
};

// Multiplies the world stack by the pose of a bone. Billboards are turned to the camera.
void ApplyBonePose(const BonePose& pose, const Vec3& pivot, u32 boneFlags) {
    const Vec3 bonePosition = pivot + pose.position;
    if (pose.isRotated)
        RotateAndMove(pose.rotation, bonePosition);
    else
        GrTransTranslate(GR_TRANS_WORLD, bonePosition);
    if (boneFlags & (MDL_BONE_BILLBOARD | MDL_BONE_BILLBOARD_UPRIGHT)) {
        const MdlView& view = MdlCurrentView();
        GrTransStripRotation(GR_TRANS_WORLD, GR_STRIP_ROTATION);
        MultiplyWorld(boneFlags & MDL_BONE_BILLBOARD ? view.billboard : view.upright);
    }
    if (pose.isScaled)
        GrTransScaleVec(GR_TRANS_WORLD, pose.scale);
}

// Creates the model of an effect, and attaches it to its location. If the effect's file is still missing, the model is
// attached when the file arrives. Returns null if the effect can't be attached.
MdlRef<CModel> CreateEffect(CModel& model, const ModelDefinition& definition, u32 effect, bool isTemporary) {
    if (model.effectDepth == MAX_EFFECT_DEPTH) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Model: the effects of '%S' create each other endlessly",
                      FileNameForLog(definition.name.c_str()));
        return nullptr;
    }
    const std::u16string name = MdlResolveName(definition.name, definition.file->effectNames[effect].c_str());
    const HandlePtr<HModel> handle(MdlCreateEffect(name.c_str(), model));
    const MdlRef<CModel> child = MdlGet(handle.get());
    if (const u32 key = child->definition->file->attachLocation)
        model.Link(key, child.Get(), isTemporary ? u32(MODEL_LINK_UNTIL_DONE) : 0);
    const bool isAttached = child->flags & MDL_INST_LINKED, isFilePending = child->definition->pendingFileId != 0;
    return isAttached || isFilePending ? child : nullptr;
}

// Starts the sounds and effects of a sequence between two times. `to` itself is not included.
void FireEvents(CModel& model, const MdlSequenceState& state, MdlTicks from, MdlTicks to) {
    model.StartSounds(*state.sequence, from - state.sequence->start, to - state.sequence->start);
    const ModelDefinition& source = model.GetSequenceDefinition(*state.sequence);
    const auto& events = source.file->modelEvents;
    auto next = std::lower_bound(events.begin(), events.end(), from,
                                 [](const MdlModelEvent& event, MdlTicks time) { return event.time < time; });
    for (; next != events.end() && next->time < to; ++next)
        if (next->kind == MDL_EVENT_EFFECT)
            CreateEffect(model, source, next->effect, true);
}

bool IsVisibleAt(const MdlVisTrack& track, MdlTicks time) {
    if (track.times.empty())
        return false;
    const auto next = std::upper_bound(track.times.begin(), track.times.end(), time);
    const u32 keyIndex = next == track.times.begin() ? 0 : u32(next - track.times.begin() - 1);
    return (keyIndex & 1) != track.hiddenParity;
}

// Moves a time that is outside of a loop to the corresponding time within it. If ModelSetSequenceTime has set a time
// before the start, continues from the end.
MdlTicks WrapLoopTime(MdlTicks time, MdlTicks loopStart, MdlTicks end) {
    const MdlTicks length = end - loopStart;
    if (time > end)
        return loopStart + (time - loopStart) % length;
    return time < loopStart ? end - (end - time) % length : time;
}

// Returns the time at which a texture animation is evaluated.
MdlTicks GetTexAnimTime(const MdlTexAnim& anim, const MdlTexAnimKeys& keys, MdlTicks sequenceTime) {
    if (!(anim.flags & MDL_TEXANIM_CLOCK))
        return sequenceTime;
    const MdlTicks period = std::max(keys.position.LastTime(), keys.scale.LastTime());
    return period > 0 ? MdlClock() % period : 0;
}

// `trackNumber` is counted from 1, and 0 means that there is no track. `subFlags` are MdlMaterialSubFlags.
struct ColorAnimation { u32 trackNumber, subFlags; };
ColorAnimation GetColorAnimation(const ModelGeometry& geometry, u32 material) {
    if (material < geometry.materials.size())
        return {geometry.materials[material].colorTrack, geometry.materials[material].subFlags};
    const MdlProgram& program = geometry.programs[material - geometry.materials.size()];
    return {program.colorTrack, program.subFlags};
}

// Returns the current colour of a track, or white if the playing sequence doesn't have this track.
Color32 GetTrackColor(const CModel& model, const ColorAnimation& animation) {
    const auto& tracks = model.GetSequenceDefinition(*model.primary.sequence).file->colorTracks;
    if (animation.trackNumber > tracks.size())
        return Color32::Fill(255);
    const MdlNamedTrack<Color32>& track = tracks[animation.trackNumber - 1];
    const bool usesSequenceTime = animation.subFlags & MDL_MAT_SEQUENCE_TIME;
    return MdlEvaluate(track, usesSequenceTime ? model.primary.time : MdlLoopTime(track, MdlClock()));
}

// Returns the current value of a constant that uses one of these tracks, or 0 if it has no track.
template <typename T>
T EvaluateConstantTrack(const MdlConstant& constant, const std::vector<MdlNamedTrack<T>>& tracks,
                        MdlTicks sequenceTime) {
    if (!constant.track)
        return {};
    const MdlNamedTrack<T>& track = tracks[constant.track - 1];
    const bool usesSequenceTime = constant.flags & MDL_CONST_SEQUENCE_TIME;
    return MdlEvaluate(track, usesSequenceTime ? sequenceTime : MdlLoopTime(track, MdlClock()));
}

// Returns the current value of an animated constant. It has one component or four, which are bytes or floats in the
// file. There is a list of tracks for each of these types.
Vec4 EvaluateConstant(const MdlConstant& constant, const MdlDefinitionFile& file, MdlTicks sequenceTime) {
    const bool isScalar = constant.flags & MDL_CONST_SCALAR, isBytes = constant.flags & MDL_CONST_BYTES;
    if (isScalar) {
        const f32 scalar = isBytes ? EvaluateConstantTrack(constant, file.byteTracks, sequenceTime) / 255.0f
                                   : EvaluateConstantTrack(constant, file.floatTracks, sequenceTime);
        return {scalar, scalar, scalar, scalar};
    }
    if (isBytes) {
        const Color32 color = EvaluateConstantTrack(constant, file.colorTracks, sequenceTime);
        return {color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, color.a / 255.0f};
    }
    return EvaluateConstantTrack(constant, file.vectorTracks, sequenceTime);
}

}  // namespace

// Starts the effect that the file defines for the model's creation. If the model is only assembled again, the effect
// that is already running continues.
void CModel::FireCreationEvent() {
    const auto& events = definition->file->modelEvents;
    if (!events.empty() && events.back().time == MDL_AT_CREATION && events.back().kind == MDL_EVENT_EFFECT &&
        !(creationEffect && creationEffect->flags & MDL_INST_LINKED))
        creationEffect = CreateEffect(*this, *definition, events.back().effect, false);
}

// ---- Time ----

// Holds a sequence at its end. Returns false if it was already there.
static bool HoldAtEnd(CModel& model, MdlSequenceState& state, MdlTicks previousTime) {
    const MdlTicks end = state.sequence->end;
    state.time = end;
    if (previousTime >= end)
        return false;
    FireEvents(model, state, previousTime, end);
    return true;
}

// Continues a sequence that has reached its end from the start of its loop.
static void RestartLoop(CModel& model, MdlSequenceState& state, MdlTicks previousTime) {
    const MdlTicks start = state.sequence->start, end = state.sequence->end;
    const MdlTicks loopStart = start + state.sequence->loopStart;
    const bool isLoopEmpty = loopStart >= end;
    if (isLoopEmpty) {
        state.time = end;
        return;
    }
    state.time = WrapLoopTime(state.time, loopStart, end);
    FireEvents(model, state, previousTime, end);  // the rest of the previous round
    const bool hasNextRoundBegun = state.time < end;    // if the time is exactly the end, the next call begins it
    if (hasNextRoundBegun)
        FireEvents(model, state, loopStart, state.time);
}

// Moves a sequence on, and fires the events on the way. Returns false if the sequence has ended, so that the pose no
// longer changes. Sequences that loop or are frozen never end, unless they are only a single pose.
bool CModel::Advance(MdlSequenceState& state, MdlTicks ticks) {
    const MdlTicks start = state.sequence->start, end = state.sequence->end;
    const bool isSinglePose = start == end;
    if (state.flags & MODEL_SEQ_FROZEN)
        return !isSinglePose;
    const MdlTicks previousTime = state.time;
    state.time += ticks;
    const bool isBetweenEnds = state.time >= start && state.time < end;    // ModelSetSequenceTime may go before `start`
    if (isBetweenEnds) {
        FireEvents(*this, state, previousTime, state.time);
        return true;
    }
    if (isSinglePose)
        return false;
    if (state.flags & MODEL_SEQ_HOLD)
        return HoldAtEnd(*this, state, previousTime);
    RestartLoop(*this, state, previousTime);
    return true;
}

// Advances a transition from the previous sequence, or a segment that is blended in. Returns the weight of the
// secondary sequence.
f32 CModel::AdvanceTransition(MdlTicks ticks) {
    transitionTime += ticks;
    if (transitionTime >= transitionLength) {
        transitionTime = transitionLength = 0;
        flags &= ~u32(MDL_INST_BLENDS_SEGMENT);
        MarkDirty();
        return 0;
    }
    const f32 weight = MdlTransitionRamp(transitionTime, transitionLength, fadeIn, fadeOut) * transitionWeight;
    if (Advance(secondary, ticks))
        MarkDirty();
    return weight;
}

// Near the end of a loop, blends the pose with the loop's start, and near the start with its end. When the loop starts
// again, each has half of the weight, so that the pose doesn't jump. Returns the weight of the secondary sequence.
f32 CModel::BlendLoopEnds() {
    const MdlSequence& sequence = *primary.sequence;
    const bool canBlend = !(primary.flags & (MODEL_SEQ_NO_BLEND | MODEL_SEQ_HOLD)) && sequence.loopStart == 0 &&
                          MdlTicks(sequence.end) - sequence.start > LOOP_BLEND_MIN_LENGTH;
    if (!canBlend)
        return 0;
    const MdlTicks sinceStart = primary.time - sequence.start, untilEnd = sequence.end - primary.time;
    const MdlTicks distance = std::min(sinceStart, untilEnd);
    if (distance >= LOOP_BLEND_TIME)
        return 0;
    const bool isNearStart = sinceStart < LOOP_BLEND_TIME;
    secondary = primary;
    secondary.time = isNearStart ? sequence.end : sequence.start;
    transitionWeight = 0;                         // this isn't a transition from another sequence
    const f32 weight = 0.5f - 0.5f * f32(distance) / f32(LOOP_BLEND_TIME);
    return weight;
}

// Advances the sequences and layers, and returns the weight of the secondary sequence. This is either the previous
// sequence, a segment (ModelPlaySequenceSegment) or, near the ends of a loop, the loop itself.
f32 CModel::AdvanceBlend(MdlTicks ticks) {
    if (Advance(primary, ticks))
        MarkDirty();
    const bool hasTransition = transitionLength > 0 || flags & MDL_INST_BLENDS_SEGMENT;
    const f32 weight = hasTransition ? AdvanceTransition(ticks) : BlendLoopEnds();

    // Remove layers that have ended.
    std::erase_if(layers, [&](MdlLayer& layer) { return !Advance(layer, ticks); });
    if (!layers.empty())
        MarkDirty();
    return weight;
}

// ---- The skeleton ----

void CModel::LoadUnscaledMatrix() {
    GrTransIdentity(GR_TRANS_WORLD);
    if (flags & MDL_INST_ORIENTED) {
        f32 rows[3][4];
        ModelBuildMatrix(position, forward, up, 1, rows);
        GrTransMultiply(GR_TRANS_WORLD, rows[0], rows[1], rows[2]);
    } else {
        GrTransTranslate(GR_TRANS_WORLD, position);
    }
}

void CModel::LoadWorldMatrix() {
    LoadUnscaledMatrix();
    if (scale != 1)
        GrTransScale(GR_TRANS_WORLD, scale);
}

void CModel::StoreWorldMatrix(u32 slot) {
    GrModelSetTransform(renderModel.get(), slot);
    if (overlay && (slot == 0 || flags & MDL_INST_OVERLAY_FOLLOWS))
        GrModelSetTransform(overlay.get(), slot);
}

// Moves an attached model to its location. Expects the location's matrix on the world stack. `upward` is a unit vector.
static void PoseChild(CModel& child, const MdlLocation& location, const MdlLocationState& state, const Vec3& upward) {
    if (child.flags & MDL_INST_BY_POSITION) {
        child.SetDirections(Vec3Normalize(state.direction), upward);
        child.flags |= MDL_INST_ORIENTED;
        child.SetPosition(state.position);
        return;
    }
    child.StoreWorldMatrix(0);
    // This position is provisional, and relative to the bone. UpdateChild replaces it with the parent's position before
    // the child is drawn.
    child.position = location.position;
}

// Updates a location, its children, and the particles that depend on it.
void CModel::PoseLocation(u32 index) {
    const MdlLocation& location = definition->skeleton.locations[index];
    const GrMatrix34& world = GrTransGetMatrix(GR_TRANS_WORLD);
    MdlLocationState& state = locations[index];
    state.position = world.TransformPoint(location.position);
    state.direction = world.TransformVector({0, 1, 0});
    if (particles)
        particles->PoseLocation(index, world);
    if (state.children.empty())
        return;

    const Vec3 upward = Vec3Normalize(world.TransformVector({0, 0, -1}));
    WorldMatrixScope restoresMatrix;
    GrTransTranslate(GR_TRANS_WORLD, location.position);
    for (CModel* child : state.children)
        PoseChild(*child, location, state, upward);
}

void CModel::PoseLight(u32 index) {
    const HGrLight handle = lights[index].get();
    const MdlLight& light = geometry->lights[index];
    constexpr bool isRelativeToBone = true;       // whose matrix is on the world stack
    if (light.IsDirectional())
        GrLightSetDirection(handle, light.vector, isRelativeToBone);
    else
        GrLightSetPosition(handle, light.vector, isRelativeToBone);
    // Lights stay disabled until the model is posed for the first time, because they have no position until then.
    if (!(flags & (MDL_INST_POSED | MDL_INST_ISOLATED)))
        GrLightEnable(handle);
}

// The first light and location that haven't been posed yet. Both are stored in the order of their bones.
struct NextAttachments { u32 light = 0, location = 0; };

// Updates what is attached to a bone. Expects the bone's matrix on the world stack.
static void PoseAttachments(CModel& model, const MdlBone& bone, NextAttachments& next) {
    if (bone.flags & MDL_BONE_LIGHT && next.light < model.lights.size())
        model.PoseLight(next.light++);
    const u32 locationCount = u32(model.definition->skeleton.locations.size());
    const u32 locationsEnd = std::min(next.location + MdlGetBoneLocationCount(bone.flags), locationCount);
    for (; next.location < locationsEnd; ++next.location)
        model.PoseLocation(next.location);
}

void CModel::Pose(f32 weight) {
    const MdlSkeleton& skeleton = definition->skeleton;
    PoseEvaluator evaluator(*this, weight);
    NextAttachments nextAttachments;
    u32 stackDepth = 0, boneSlot = 0;             // the next transform slot for a bone
    for (u32 i = 0; i < skeleton.bones.size(); ++i) {
        const MdlBone& bone = skeleton.bones[i];
        // Remove matrices from the stack until the parent's is on top, and add a copy of it for this bone.
        const u32 unwind = bone.flags & MDL_BONE_UNWIND;
        GrTransPushPop(GR_TRANS_WORLD, unwind);
        stackDepth = stackDepth - unwind + 1;
        // Animation files can be made for a body of other proportions, so their pivots are ignored.
        const Vec3& pivot = definition->file->boneKeys[bone.keysIndex].pivot;
        ApplyBonePose(evaluator.Evaluate(i, bone.keysIndex), pivot, bone.flags);
        PoseAttachments(*this, bone, nextAttachments);
        GrTransTranslate(GR_TRANS_WORLD, -pivot); // vertices are relative to the model, not to the bone's pivot
        if (!(bone.flags & MDL_BONE_AUXILIARY))
            StoreWorldMatrix(boneSlot++);
    }
    GrTransPop(GR_TRANS_WORLD, stackDepth);
    AnimateTextures(weight);
    flags |= MDL_INST_POSED;
    posedPosition = position;
}

// ---- Textures, colours, constants and visibility ----

void CModel::RemapCameraVectors() {
    GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0.5f, 0});
    GrTransScaleVec(GR_TRANS_TEXTURE, {0.5f, -0.5f, 1});
}

struct TexAnimPose { Vec3 offset, scale; };

// Evaluates a texture animation. `weight` is the weight of the secondary sequence.
static TexAnimPose EvaluateTexAnim(const CModel& model, const MdlTexAnim& anim, const MdlTexAnimKeys& keys,
                                   f32 weight) {
    const MdlTicks time = GetTexAnimTime(anim, keys, model.primary.time);
    const TexAnimPose pose = {MdlEvaluate(keys.position, time), MdlEvaluate(keys.scale, time)};
    const bool followsSequence = !(anim.flags & MDL_TEXANIM_CLOCK);
    if (!followsSequence || weight == 0)
        return pose;
    return {MdlMix(pose.offset, MdlEvaluate(keys.position, model.secondary.time), weight),
            MdlMix(pose.scale, MdlEvaluate(keys.scale, model.secondary.time), weight)};
}

// Updates the texture transforms of the renderer model.
void CModel::AnimateTextures(f32 weight) {
    const MdlSkeleton& skeleton = definition->skeleton;
    if (skeleton.texAnims.empty())
        return;
    const GrTransScope texture(GR_TRANS_TEXTURE);
    for (u32 i = 0; i < skeleton.texAnims.size(); ++i) {
        const MdlTexAnim& anim = skeleton.texAnims[i];
        const MdlTexAnimKeys& keys = definition->file->texAnimKeys[anim.keysIndex];
        const TexAnimPose pose = EvaluateTexAnim(*this, anim, keys, weight);
        GrTransIdentity(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, keys.pivot + pose.offset);
        if (!keys.scale.IsEmpty())
            GrTransScaleVec(GR_TRANS_TEXTURE, pose.scale);
        GrTransTranslate(GR_TRANS_TEXTURE, {-0.5f, -0.5f, 0});  // moves the texture's centre to the pivot
        if (anim.flags & MDL_TEXANIM_REMAP)
            RemapCameraVectors();
        GrModelSetTexTransform(renderModel.get(), i);
    }
}

// Parts with a colour track are updated in every frame, and others only if `isDirty` is set.
static void AnimatePartColor(const CModel& model, u32 part, u32 material, bool isDirty) {
    const ColorAnimation animation = GetColorAnimation(*model.geometry, material);
    // With MDL_MAT_EFFECT_COLOR, the track belongs to the particles, which apply it themselves.
    const bool hasOwnTrack = animation.trackNumber != 0 && !(animation.subFlags & MDL_MAT_EFFECT_COLOR);
    if (hasOwnTrack) {
        Color32 color = GetTrackColor(model, animation);
        color.a = u8(color.a * model.alpha / 255);
        GrModelSetPartColor(model.renderModel.get(), part, color.Argb());
    } else if (isDirty) {
        GrModelSetPartColor(model.renderModel.get(), part, model.BaseColor());
    }
}

void CModel::AnimateColors() {
    if (!(flags & (MDL_INST_COLORS_DIRTY | MDL_INST_COLOR_TRACKS)))
        return;
    const bool isDirty = flags & MDL_INST_COLORS_DIRTY;
    flags &= ~u32(MDL_INST_COLORS_DIRTY);
    if (flags & MDL_INST_TINTED)
        return;                                   // all parts have the colour of the tint
    const u32 firstStreak = geometry->PartCount() - u32(geometry->streaks.size());
    ForEachPart([&](u32 part, u32 material) {
        if (part < firstStreak)                   // streaks set their colours themselves
            AnimatePartColor(*this, part, material, isDirty);
    });
}

// Passes the current values of animated constants to the materials with programs.
void CModel::AnimateConstants() {
    if (!(flags & MDL_INST_CONSTANTS) || geometry->constants.empty())
        return;
    std::vector<Vec4> values;
    for (const MdlConstant& constant : geometry->constants)
        values.push_back(EvaluateConstant(constant, *definition->file, primary.time));
    const MdlMaterialSet& set = *CurrentSet();
    ForEachPart([&](u32 part, u32 material) {
        for (u32 constantIndex : set.parts[material].constants) {
            const Vec4& value = values[constantIndex];
            GrModelSetPartConstant(renderModel.get(), part, geometry->constants[constantIndex].id,
                                   {value.x, value.y, value.z, value.w});
        }
    });
}

// Shows and hides visibility groups according to their tracks.
void CModel::AnimateVisibility() {
    if (definition->file->visTracks.empty())
        return;
    const auto& tracks = GetSequenceDefinition(*primary.sequence).file->visTracks;
    const u32 groupCount = u32(std::min(tracks.size(), geometry->visTargets.size()));
    for (u32 i = 0; i < groupCount; ++i) {
        const MdlVisTrack& track = tracks[i];
        const bool hasParent = track.parentGroup != i;    // a group without a parent refers to itself
        // If the parent comes later in the file, `visBits` still contains the parent's bit from the previous update.
        const bool isParentVisible = !hasParent || visBits >> track.parentGroup & 1;
        const bool isVisible = isParentVisible && IsVisibleAt(track, primary.time);
        const bool wasVisible = visBits >> i & 1;
        if (isVisible == wasVisible)
            continue;
        visBits ^= 1u << i;
        for (const MdlTarget& target : geometry->visTargets[i])
            EnableTarget(target, isVisible);
    }
}

void CModel::EnableTarget(const MdlTarget& target, bool isEnabled) {
    auto showPart = [&](u32 index) {
        const bool isShown = isEnabled && !IsHidden(index);
        GrModelSetPartVisible(renderModel.get(), index, isShown);
        if (overlay && flags & MDL_INST_OVERLAY_FOLLOWS)
            GrModelSetPartVisible(overlay.get(), index, isShown);
    };
    switch (target.kind) {
        case MDL_TARGET_GEOSET:
        case MDL_TARGET_PART:     showPart(target.index); break;
        case MDL_TARGET_CLOTH:    showPart(FirstClothPart() + target.index); break;
        case MDL_TARGET_EMITTER:  particles->EnableCloud(target.index, isEnabled); break;
        case MDL_TARGET_LOCATION: locations[target.index].isActive = isEnabled; break;
        case MDL_TARGET_LIGHT:
            if (isEnabled && !(flags & MDL_INST_ISOLATED))
                GrLightEnable(lights[target.index].get());
            else
                GrLightDisable(lights[target.index].get());
            break;
    }
}
