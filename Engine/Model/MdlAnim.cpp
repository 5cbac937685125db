#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlTrack.h"

#include <algorithm>

namespace {

constexpr MdlTicks SEAM = 10'000;                 // a loop's end and beginning are blended over this time, each
constexpr MdlTicks SEAM_MINIMUM = 20'000;
constexpr u32 MAX_EFFECT_DEPTH = 8;

// The transform of a bone that its tracks give, around its pivot.
struct BonePose {
    Vec3 position, scale{1, 1, 1};
    MdlRotation rotation;
    bool isRotated = false, isScaled = false;
};

BonePose PoseOf(const MdlBoneKeys& keys, MdlTicks time, u32& near) {
    BonePose pose;
    pose.position = MdlEvaluate(keys.position, time, near);
    pose.isRotated = !keys.rotation.IsEmpty();
    if (pose.isRotated)
        pose.rotation = MdlEvaluate(keys.rotation, time, near);
    pose.isScaled = !keys.scale.IsEmpty();
    if (pose.isScaled)
        pose.scale = MdlEvaluate(keys.scale, time, near);
    return pose;
}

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

void Rotate(const MdlRotation& q, const Vec3& p) {
    const f32 x = q.x, y = q.y, z = q.z, w = q.w;
    GrTransMultiply(GR_TRANS_WORLD, {1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w), p.x},
                    {2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w), p.y},
                    {2 * (x * z + y * w), 2 * (y * z - x * w), 1 - 2 * (x * x + y * y), p.z});
}

void Multiply(const GrMatrix34& m) { GrTransMultiply(GR_TRANS_WORLD, m.m[0], m.m[1], m.m[2]); }

// Puts the world matrix back; the stack may be full.
class KeepWorld {
public:
    KeepWorld() : m_matrix(GrTransGetMatrix(GR_TRANS_WORLD)) {}
    ~KeepWorld() {
        GrTransIdentity(GR_TRANS_WORLD);
        Multiply(m_matrix);
    }
    KeepWorld(const KeepWorld&) = delete;
    KeepWorld& operator=(const KeepWorld&) = delete;

private:
    const GrMatrix34 m_matrix;
};

// The new model, if it found its place or may still find it: that stands in its file.
MdlRef<CModel> CreateEffect(CModel& model, const ModelDefinition& definition, u32 effect, bool untilDone) {
    if (model.effectDepth == MAX_EFFECT_DEPTH) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Model: the effects of '%S' create each other",
                      FileNameForLog(definition.name.c_str()));
        return nullptr;
    }
    const std::u16string name = MdlResolveName(definition.name, definition.file->effectNames[effect].c_str());
    const HandlePtr<HModel> handle(MdlCreateEffect(name.c_str(), model));
    const MdlRef<CModel> child = MdlGet(handle.get());
    if (const u32 key = child->definition->file->attachLocation)
        model.Link(key, child.Get(), untilDone ? u32(MODEL_LINK_UNTIL_DONE) : 0);
    return child->flags & MDL_INST_LINKED || child->definition->pendingFileId ? child : nullptr;
}

void FireEvents(CModel& model, const MdlSequenceState& state, MdlTicks from, MdlTicks to) {
    model.StartSounds(*state.sequence, from - state.sequence->start, to - state.sequence->start);
    const ModelDefinition& source = model.GetSequenceDefinition(*state.sequence);
    const auto& events = source.file->modelEvents;
    auto at = std::lower_bound(events.begin(), events.end(), from,
                               [](const MdlModelEvent& event, MdlTicks time) { return event.time < time; });
    for (; at != events.end() && at->time < to; ++at)
        if (at->kind == 0)
            CreateEffect(model, source, at->effect, true);
}

}  // namespace

// A model that is put together anew keeps the effect that it has.
void CModel::FireCreationEvent() {
    const auto& events = definition->file->modelEvents;
    if (!events.empty() && events.back().time == MDL_AT_CREATION && events.back().kind == 0 &&
        !(creationEffect && creationEffect->flags & MDL_INST_LINKED))
        creationEffect = CreateEffect(*this, *definition, events.back().effect, false);
}

// ---- Time ----

bool CModel::Advance(MdlSequenceState& s, MdlTicks ticks) {
    const MdlTicks start = s.sequence->start, end = s.sequence->end;
    if (s.flags & MODEL_SEQ_FROZEN)
        return end != start;
    const MdlTicks before = s.time;
    s.time += ticks;
    if (s.time >= start && s.time < end) {
        FireEvents(*this, s, before, s.time);
        return true;
    }
    if (end == start)
        return false;
    if (s.flags & MODEL_SEQ_HOLD) {
        s.time = end;
        if (before >= end)
            return false;
        FireEvents(*this, s, before, end);
        return true;
    }
    const MdlTicks loop = start + s.sequence->loopStart, length = end - loop;
    if (length <= 0) {
        s.time = end;
    } else {
        if (s.time > end)
            s.time = loop + (s.time - loop) % length;
        else if (s.time < loop)
            s.time = end - (end - s.time) % length;
        FireEvents(*this, s, before, end);
        if (s.time < end)                         // else the next round has not begun
            FireEvents(*this, s, loop, s.time);
    }
    return true;
}

f32 CModel::AdvanceBlend(MdlTicks ticks) {
    if (Advance(primary, ticks))
        MarkDirty();

    f32 weight = 0;
    if (transitionLength > 0 || flags & MDL_INST_IN_TRANSITION) {
        transitionTime += ticks;
        if (transitionTime < transitionLength) {
            weight = MdlTransitionRamp(transitionTime, transitionLength, fadeIn, fadeOut) * transitionWeight;
            if (Advance(secondary, ticks))
                MarkDirty();
        } else {
            transitionTime = transitionLength = 0;
            flags &= ~u32(MDL_INST_IN_TRANSITION);
            MarkDirty();
        }
    } else if (const MdlSequence& s = *primary.sequence; !(primary.flags & (MODEL_SEQ_NO_BLEND | MODEL_SEQ_HOLD)) &&
               s.loopStart == 0 && MdlTicks(s.end) - s.start > SEAM_MINIMUM) {
        const MdlTicks begun = primary.time - s.start, left = s.end - primary.time;
        if (begun < SEAM || left < SEAM) {
            secondary = primary;
            secondary.time = begun < SEAM ? s.end : s.start;
            transitionWeight = 0;
            weight = 0.5f - 0.5f * f32(std::min(begun, left)) / f32(SEAM);
        }
    }

    std::erase_if(layers, [&](MdlLayer& layer) { return !Advance(layer, ticks); });
    if (!layers.empty())
        MarkDirty();
    return weight;
}

// ---- The skeleton ----

void CModel::LoadWorldMatrix(bool store) {
    GrTransIdentity(GR_TRANS_WORLD);
    if (flags & MDL_INST_ORIENTED) {
        f32 rows[3][4];
        ModelBuildMatrix(position, forward, up, 1, rows);
        GrTransMultiply(GR_TRANS_WORLD, rows[0], rows[1], rows[2]);
    } else {
        GrTransTranslate(GR_TRANS_WORLD, position);
    }
    if (scale != 1)
        GrTransScale(GR_TRANS_WORLD, scale);
    if (store)
        StoreWorldMatrix(0);
}

void CModel::StoreWorldMatrix(u32 slot) {
    GrModelSetTransform(renderModel.get(), slot);
    if (overlay && (slot == 0 || flags & MDL_INST_OVERLAY_FOLLOWS))
        GrModelSetTransform(overlay.get(), slot);
}

// Its children, and what the model knows of the place, come to where the bone is.
void CModel::PoseLocation(u32 number) {
    const MdlLocation& location = definition->skeleton.locations[number];
    const GrMatrix34& world = GrTransGetMatrix(GR_TRANS_WORLD);
    MdlLocationState& at = locations[number];
    at.position = world.TransformPoint(location.position);
    at.direction = world.TransformVector({0, 1, 0});
    if (particles)
        particles->PoseLocation(number, world);
    if (at.children.empty())
        return;

    const Vec3 upward = Vec3Normalize(world.TransformVector({0, 0, -1}));
    KeepWorld keep;
    GrTransTranslate(GR_TRANS_WORLD, location.position);
    for (CModel* child : at.children) {
        if (child->flags & MDL_INST_BY_POSITION) {
            child->SetDirections(Vec3Normalize(at.direction), upward);
            child->flags |= MDL_INST_ORIENTED;
            child->SetPosition(at.position);
        } else {
            child->StoreWorldMatrix(0);
            child->position = location.position;
        }
    }
}

void CModel::Pose(f32 weight) {
    const MdlSkeleton& skeleton = definition->skeleton;
    const MdlDefinitionFile& own = *definition->file;
    auto keysOf = [&](const MdlSequenceState& s) -> const std::vector<MdlBoneKeys>& {
        return GetSequenceDefinition(*s.sequence).file->boneKeys;
    };
    const auto& first = keysOf(primary);
    const auto& second = weight != 0 ? keysOf(secondary) : first;
    const MdlView& view = MdlCurrentView();

    u32 levels = 0, slot = 0, location = 0, light = 0;
    u32 firstKey = 0, secondKey = 0, layerKey = 0;
    auto layer = layers.begin();
    for (u32 j = 0; j < skeleton.bones.size(); ++j) {
        const MdlBone& bone = skeleton.bones[j];
        const u32 unwind = bone.flags & MDL_BONE_UNWIND;
        GrTransPushPop(GR_TRANS_WORLD, unwind);
        levels = levels - unwind + 1;

        BonePose pose = PoseOf(first[bone.keysIndex], primary.time, firstKey);
        if (layer != layers.end() && layer->bone == j)
            for (; layer != layers.end() && layer->bone == j; ++layer)
                pose = Blend(pose, PoseOf(keysOf(*layer)[bone.keysIndex], layer->time, layerKey), layer->weight);
        else if (weight != 0)
            pose = Blend(pose, PoseOf(second[bone.keysIndex], secondary.time, secondKey), weight);

        const Vec3 at = first[bone.keysIndex].pivot + pose.position;
        if (pose.isRotated)
            Rotate(pose.rotation, at);
        else
            GrTransTranslate(GR_TRANS_WORLD, at);
        if (bone.flags & (MDL_BONE_BILLBOARD | MDL_BONE_BILLBOARD_UPRIGHT)) {
            GrTransStripRotation(GR_TRANS_WORLD, GR_STRIP_ROTATION);
            Multiply(bone.flags & MDL_BONE_BILLBOARD ? view.billboard : view.upright);
        }
        if (pose.isScaled)
            GrTransScaleVec(GR_TRANS_WORLD, pose.scale);

        if (bone.flags & MDL_BONE_LIGHT && light < lights.size()) {
            const MdlLight& record = geometry->lights[light];
            (record.IsDirectional() ? GrLightSetDirection : GrLightSetPosition)(lights[light].get(), record.vector,
                                                                                true);
            if (!(flags & (MDL_INST_POSED | MDL_INST_ISOLATED)))
                GrLightEnable(lights[light].get());
            ++light;
        }
        for (u32 i = MdlGetBoneLocationCount(bone.flags); i > 0 && location < skeleton.locations.size(); --i)
            PoseLocation(location++);

        GrTransTranslate(GR_TRANS_WORLD, -own.boneKeys[bone.keysIndex].pivot);
        if (!(bone.flags & MDL_BONE_AUXILIARY))
            StoreWorldMatrix(slot++);
    }
    GrTransPop(GR_TRANS_WORLD, levels);
    AnimateTextures(weight);
    flags |= MDL_INST_POSED;
    posedPosition = position;
}

// ---- Everything else that a file animates ----

void CModel::AnimateTextures(f32 weight) {
    const MdlSkeleton& skeleton = definition->skeleton;
    if (skeleton.texAnims.empty())
        return;
    const GrTransScope texture(GR_TRANS_TEXTURE);
    for (u32 i = 0; i < skeleton.texAnims.size(); ++i) {
        const MdlTexAnim& anim = skeleton.texAnims[i];
        const MdlTexAnimKeys& keys = definition->file->texAnimKeys[anim.keysIndex];
        MdlTicks time = primary.time;
        const bool onClock = anim.flags & MDL_TEXANIM_CLOCK;
        if (onClock) {
            const MdlTicks period = std::max(keys.position.LastTime(), keys.scale.LastTime());
            time = period > 0 ? MdlClock() % period : 0;
        }
        Vec3 offset = MdlEvaluate(keys.position, time), factors = MdlEvaluate(keys.scale, time);
        if (!onClock && weight != 0) {
            offset = MdlMix(offset, MdlEvaluate(keys.position, secondary.time), weight);
            factors = MdlMix(factors, MdlEvaluate(keys.scale, secondary.time), weight);
        }

        GrTransIdentity(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, keys.pivot + offset);
        if (!keys.scale.IsEmpty())
            GrTransScaleVec(GR_TRANS_TEXTURE, factors);
        GrTransTranslate(GR_TRANS_TEXTURE, {-0.5f, -0.5f, 0});
        if (anim.flags & MDL_TEXANIM_REMAP) {
            GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0.5f, 0});
            GrTransScaleVec(GR_TRANS_TEXTURE, {0.5f, -0.5f, 1});
        }
        GrModelSetTexTransform(renderModel.get(), i);
    }
}

void CModel::AnimateColors() {
    if (!(flags & (MDL_INST_COLORS_DIRTY | MDL_INST_COLOR_TRACKS)))
        return;
    const bool isDirty = flags & MDL_INST_COLORS_DIRTY;
    flags &= ~u32(MDL_INST_COLORS_DIRTY);
    if (flags & MDL_INST_TINTED)
        return;
    const auto& tracks = GetSequenceDefinition(*primary.sequence).file->colorTracks;
    const u32 firstStreak = geometry->PartCount() - u32(geometry->streaks.size());      // those have their own colours
    ForEachPart([&](u32 part, u32 number) {
        if (part >= firstStreak)
            return;
        u32 subFlags, track;
        if (number < geometry->materials.size()) {
            subFlags = geometry->materials[number].subFlags;
            track = geometry->materials[number].colorTrack;
        } else {
            const MdlProgram& program = geometry->programs[number - geometry->materials.size()];
            subFlags = program.subFlags;
            track = program.colorTrack;
        }
        if (track && !(subFlags & MDL_MAT_EFFECT_COLOR)) {
            Color32 color = Color32::Fill(255);
            if (track <= tracks.size())
                color = MdlEvaluate(tracks[track - 1], subFlags & MDL_MAT_SEQUENCE_TIME
                                                           ? primary.time
                                                           : MdlLoopTime(tracks[track - 1], MdlClock()));
            color.a = u8(color.a * alpha / 255);
            GrModelSetPartColor(renderModel.get(), part, color.Argb());
        } else if (isDirty) {
            GrModelSetPartColor(renderModel.get(), part, BaseColor());
        }
    });
}

void CModel::AnimateConstants() {
    if (!(flags & MDL_INST_CONSTANTS) || geometry->constants.empty())
        return;
    const MdlDefinitionFile& file = *definition->file;
    auto value = [&]<typename T>(const std::vector<MdlNamedTrack<T>>& tracks, const MdlConstant& constant) -> T {
        if (!constant.track)
            return {};
        const MdlNamedTrack<T>& track = tracks[constant.track - 1];
        return MdlEvaluate(track,
                           constant.flags & MDL_CONST_SEQUENCE_TIME ? primary.time : MdlLoopTime(track, MdlClock()));
    };
    std::vector<std::array<f32, 4>> values;
    for (const MdlConstant& constant : geometry->constants) {
        const bool isBytes = constant.flags & MDL_CONST_BYTES;
        if (constant.flags & MDL_CONST_SCALAR) {
            const f32 scalar = isBytes ? value(file.byteTracks, constant) / 255.0f : value(file.floatTracks, constant);
            values.push_back({scalar, scalar, scalar, scalar});
        } else if (isBytes) {
            const Color32 c = value(file.colorTracks, constant);
            values.push_back({c.r / 255.0f, c.g / 255.0f, c.b / 255.0f, c.a / 255.0f});
        } else {
            const Vec4 v = value(file.vectorTracks, constant);
            values.push_back({v.x, v.y, v.z, v.w});
        }
    }
    const MdlMaterialSet& set = *CurrentSet();
    ForEachPart([&](u32 part, u32 material) {
        for (u32 constant : set.parts[material].constants) {
            const std::array<f32, 4>& v = values[constant];
            GrModelSetPartConstant(renderModel.get(), part, geometry->constants[constant].id, {v[0], v[1], v[2], v[3]});
        }
    });
}

void CModel::AnimateVisibility() {
    if (definition->file->visTracks.empty())
        return;
    const auto& tracks = GetSequenceDefinition(*primary.sequence).file->visTracks;
    const u32 count = u32(std::min(tracks.size(), geometry->visTargets.size()));
    for (u32 i = 0; i < count; ++i) {
        const MdlVisTrack& track = tracks[i];
        bool isOn = track.parentGroup == i || visBits >> track.parentGroup & 1;    // the group that this one belongs to
        if (isOn) {
            u32 shown = track.hiddenParity;
            if (!track.times.empty()) {
                const auto next = std::upper_bound(track.times.begin(), track.times.end(), primary.time);
                shown = next == track.times.begin() ? 0 : u32(next - track.times.begin() - 1) & 1;
            }
            isOn = shown != track.hiddenParity;
        }
        if (isOn == bool(visBits >> i & 1))
            continue;
        visBits ^= 1u << i;
        for (const MdlTarget& target : geometry->visTargets[i])
            EnableTarget(target, isOn);
    }
}

void CModel::EnableTarget(const MdlTarget& target, bool on) {
    auto part = [&](u32 number) {
        const bool isShown = on && !IsHidden(number);
        GrModelSetPartVisible(renderModel.get(), number, isShown);
        if (overlay && flags & MDL_INST_OVERLAY_FOLLOWS)
            GrModelSetPartVisible(overlay.get(), number, isShown);
    };
    switch (target.kind) {
        case MDL_TARGET_GEOSET:
        case MDL_TARGET_PART:     part(target.index); break;
        case MDL_TARGET_CLOTH:    part(FirstClothPart() + target.index); break;
        case MDL_TARGET_EMITTER:  particles->EnableCloud(target.index, on); break;
        case MDL_TARGET_LOCATION: locations[target.index].isActive = on; break;
        case MDL_TARGET_LIGHT:
            (on && !(flags & MDL_INST_ISOLATED) ? GrLightEnable : GrLightDisable)(lights[target.index].get());
            break;
    }
}
