#include "Engine/Model/MdlSeq.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlInstance.h"

#include <algorithm>
#include <unordered_map>

namespace {

constexpr MdlTicks TRANSITION_TIME = 20'000;

std::unordered_map<u32, u32> s_fallbacks;

const std::vector<MdlSequence>& GetSequences(const CModel& model) { return model.repertoire->sequences; }

// Returns the first sequence with this id. If there is none, returns the position where it would be.
auto LowerBound(const std::vector<MdlSequence>& sequences, u32 id) {
    return std::lower_bound(sequences.begin(), sequences.end(), id,
                            [](const MdlSequence& sequence, u32 wantedId) { return sequence.id < wantedId; });
}

f32 GetTransitionRamp(const CModel& model) {
    return MdlTransitionRamp(model.transitionTime, model.transitionLength, model.fadeIn, model.fadeOut);
}

// Plays the layers of a sequence from the start again. Returns false if there are none.
bool RestartLayers(std::vector<MdlLayer>& layers, const MdlSequence& sequence, u32 sequenceFlags) {
    bool hasLayers = false;
    for (MdlLayer& layer : layers) {
        if (layer.sequence != &sequence)
            continue;
        hasLayers = true;
        layer.flags = sequenceFlags;
        if (!(sequenceFlags & MODEL_SEQ_KEEP_TIME))
            layer.time = sequence.start;
    }
    return hasLayers;
}

// Converts the number of a bone in the file to its number in the skeleton, which may lack some of the file's bones.
// Both numbers start at 1, and 0 means no bone.
u32 FileBoneToSkeletonBone(const MdlSkeleton& skeleton, u32 fileBone) {
    if (skeleton.keysToBone.empty())
        return fileBone;
    return fileBone && fileBone <= skeleton.keysToBone.size() ? skeleton.keysToBone[fileBone - 1] : 0;
}

}  // namespace

// Returns how far the secondary sequence is blended in. This rises from 0 to 1 during `fadeIn`, and falls to 0 during
// `fadeOut`.
f32 MdlTransitionRamp(MdlTicks elapsed, MdlTicks length, MdlTicks fadeIn, MdlTicks fadeOut) {
    if (elapsed < fadeIn)
        return f32(elapsed) / f32(fadeIn);
    if (elapsed > length - fadeOut && fadeOut > 0)
        return f32(length - elapsed) / f32(fadeOut);
    return 1;
}

const MdlSequence* CModel::FindSequence(std::span<const u32> ids) const {
    for (u32 id : ids)
        if (const MdlSequence* found = repertoire->Find(id))
            return found;
    for (u32 id : ids)
        if (const auto fallback = s_fallbacks.find(id); fallback != s_fallbacks.end())
            if (const MdlSequence* found = repertoire->Find(fallback->second))
                return found;
    return repertoire->sequences.empty() ? nullptr : &repertoire->sequences[0];
}

void CModel::Play(std::span<const u32> ids, u32 sequenceFlags) {
    std::vector<u32> requested(ids.begin(), ids.end());         // `ids` may refer to `requestedSequences`
    if (const MdlSequence* sequence = FindSequence(requested))
        StartSequence(*sequence, sequenceFlags);
    // StartSequence has only stored the sequence that was found. Store all ids, because a preferred one may be loaded
    // later.
    requestedSequences = std::move(requested);
    requestedFlags = sequenceFlags;
}

// Called before a new sequence replaces the current one. Of the current and the secondary sequence, the more
// visible one fades out while the new sequence fades in.
void CModel::BeginTransition() {
    const f32 secondaryWeight = transitionTime < transitionLength ? GetTransitionRamp(*this) * transitionWeight : 0;
    const bool isCurrentMoreVisible = secondaryWeight < 0.5f;
    if (!isCurrentMoreVisible)
        return;                                   // the secondary sequence continues to fade out
    secondary = primary;
    // If a segment is blended with the current sequence, the current sequence has less than the full weight.
    // MDL_INST_BLENDS_SEGMENT stays set until AdvanceTransition ends the new transition.
    transitionWeight = flags & MDL_INST_BLENDS_SEGMENT ? 1 - secondaryWeight : 1;
    transitionLength = fadeOut = MdlTicks(transitionWeight * f32(TRANSITION_TIME));
    fadeIn = transitionTime = 0;
}

// Stops blending with the secondary sequence.
void CModel::EndTransition() {
    transitionTime = transitionLength = 0;
    transitionWeight = 0;
    flags &= ~u32(MDL_INST_BLENDS_SEGMENT);
}

// Unless the flags forbid it, the model blends from the current sequence to the new one.
void CModel::StartSequence(const MdlSequence& sequence, u32 sequenceFlags) {
    requestedSequences = {sequence.id};
    requestedFlags = sequenceFlags;
    if (sequenceFlags & MODEL_SEQ_KEEP_TIME && primary.sequence == &sequence) {
        primary.flags = sequenceFlags;
        MarkDirty();
        return;
    }
    if (sequenceFlags & MODEL_SEQ_NO_BLEND)
        EndTransition();
    else
        BeginTransition();
    primary = {sequenceFlags, sequenceFlags & MODEL_SEQ_AT_END ? sequence.end : sequence.start, &sequence};
    MarkDirty();
    PropagateSequence(sequence.id);
}

// Plays the sequence on attached models that follow this one.
void CModel::PropagateSequence(u32 id) {
    ForEachChild([&](u32 location, CModel* child) {
        if (child->flags & MDL_INST_PARENT_SEQUENCES)
            child->FollowSequence(id, definition->skeleton.locations[location].key);
    });
}

// Plays a sequence of the parent. `locationKey` is the location to which this model is attached.
void CModel::FollowSequence(u32 id, u32 locationKey) {
    // If the model has neither this sequence nor a fallback, FindSequence returns the first one, which is the model's
    // own loop, such as an icon that spins. If it is playing already, it just continues.
    const MdlSequence* sequence = FindSequence({&id, 1});
    const bool isOwnLoop = sequence && sequence->id != id && sequence == &GetSequences(*this)[0];
    if (isOwnLoop && primary.sequence == sequence) {
        requestedSequences = {id};                // starts when a file with this sequence arrives
        return;
    }
    // Temporary effects, and models such as auras that are attached to the parent's middle, don't start again if they
    // are already playing the sequence.
    const bool keepsTime = locationKey == MODEL_AT_MIDDLE || flags & MDL_INST_UNTIL_DONE;
    Play({&id, 1}, requestedFlags | (keepsTime ? u32(MODEL_SEQ_KEEP_TIME) : 0));
}

void ModelFindSequence(HModel model, u32 id, u32& count, u32& first) {
    const std::vector<MdlSequence>& sequences = GetSequences(*MdlGet(model));
    const auto begin = LowerBound(sequences, id);
    const auto end = std::find_if(begin, sequences.end(), [&](const MdlSequence& next) { return next.id != id; });
    first = u32(begin - sequences.begin());
    count = u32(end - begin);
}

ModelSequenceInfo ModelGetSequenceInfo(HModel handle, u32 number) {
    const CModel* model = MdlGet(handle);
    const std::vector<MdlSequence>& sequences = GetSequences(*model);
    const bool isValid = number < sequences.size();
    if (!isValid)
        LogPrintf(LOG_ERROR, "Attempt to query invalid sequence %d on model %S", number,
                  FileNameForLog(model->definition->name.c_str()));
    if (sequences.empty())
        return {};
    const MdlSequence& sequence = sequences[isValid ? number : 0];
    return {sequence.id, f32(MdlTicks(sequence.end) - sequence.start) / MDL_TICKS_PER_SECOND, sequence.data};
}

void ModelGetSequenceIds(HModel model, std::vector<u32>& out) {
    for (const MdlSequence& sequence : GetSequences(*MdlGet(model)))
        out.push_back(sequence.id);
}

std::span<const ModelSequenceEvent> ModelGetSequenceEvents(HModel model, u32 number) {
    const MdlRepertoire& repertoire = *MdlGet(model)->repertoire;
    if (number >= repertoire.sequences.size())
        return {};
    const MdlSequence& sequence = repertoire.sequences[number];
    return std::span(repertoire.events).subspan(sequence.firstEvent, sequence.eventCount);
}

u32 ModelGetRepertoire(HModel model) { return MdlGet(model)->repertoire->id; }

void ModelPlaySequence(HModel handle, u32 number, u32 flags) {
    CModel* model = MdlGet(handle);
    if (GetSequences(*model).empty())
        return;
    ASSERT(number < GetSequences(*model).size());
    model->StartSequence(GetSequences(*model)[number], flags);
}

void ModelPlaySequenceById(HModel model, u32 id, u32 flags) { MdlGet(model)->Play({&id, 1}, flags); }
void ModelPlayFirstSequence(HModel model, std::span<const u32> ids, u32 flags) { MdlGet(model)->Play(ids, flags); }

void ModelSetSequenceTime(HModel handle, f32 seconds) {
    CModel* model = MdlGet(handle);
    MdlSequenceState& playing = model->primary;
    if (!playing.sequence)
        return;
    playing.time = std::min<MdlTicks>(playing.sequence->start + MdlSecondsToTicks(seconds), playing.sequence->end);
    model->MarkDirty();
}

// The segment becomes the secondary sequence, which fades in, is blended with the playing one for a while, and fades
// out. Does nothing while the model blends from one sequence to another, because there is only one secondary sequence.
void ModelPlaySequenceSegment(HModel handle, u32 number, f32 start, f32 length, f32 fadeIn, f32 fadeOut, f32 weight) {
    ASSERT(weight > 0 && weight <= 1 && length >= fadeIn + fadeOut);
    CModel* model = MdlGet(handle);
    const bool isChangingSequence = model->transitionLength > 0;
    if (GetSequences(*model).empty() || model->flags & MDL_INST_BLENDS_SEGMENT || isChangingSequence)
        return;
    ASSERT(number < GetSequences(*model).size());
    const MdlSequence& sequence = GetSequences(*model)[number];
    model->secondary = {0, std::min<MdlTicks>(sequence.start + MdlSecondsToTicks(start), sequence.end), &sequence};
    model->transitionTime = 0;
    model->transitionLength = MdlSecondsToTicks(length);
    model->fadeIn = MdlSecondsToTicks(fadeIn);
    model->fadeOut = MdlSecondsToTicks(fadeOut);
    model->transitionWeight = weight;
    model->flags |= MDL_INST_BLENDS_SEGMENT;
    model->MarkDirty();
}

// Adds a layer for each bone that the file lists for the sequence.
void CModel::AddLayer(const MdlSequence& sequence, f32 weight, u32 sequenceFlags) {
    MarkDirty();
    if (RestartLayers(layers, sequence, sequenceFlags))
        return;

    const auto& deformers = GetSequenceDefinition(sequence).file->deformers;
    const auto deformer = std::lower_bound(deformers.begin(), deformers.end(), sequence.id,
                                           [](const MdlDeformer& record, u32 id) { return record.sequenceId < id; });
    if (deformer == deformers.end() || deformer->sequenceId != sequence.id) {
        LogPrintf(LOG_DEBUG, "model %S has no deformers for sequence 0x%x:0", FileNameForLog(definition->name.c_str()),
                  sequence.id);
        return;
    }
    for (u32 fileBone : deformer->bones) {
        // Bones are numbered from 1; 0 means that the skeleton doesn't have this bone.
        const u32 boneNumber = FileBoneToSkeletonBone(definition->skeleton, fileBone);
        if (boneNumber && boneNumber <= definition->skeleton.bones.size())
            layers.push_back(
                {{sequenceFlags, sequence.start, &sequence}, boneNumber - 1, std::clamp(weight, 0.0f, 1.0f)});
    }
    std::stable_sort(layers.begin(), layers.end(),
                     [](const MdlLayer& a, const MdlLayer& b) { return a.bone < b.bone; });
}

void ModelLayerSequence(HModel handle, u32 id, f32 weight, u32 flags) {
    CModel* model = MdlGet(handle);
    if (const MdlSequence* sequence = model->repertoire->Find(id))
        model->AddLayer(*sequence, weight, flags);
    else
        LogPrintf(LOG_DEBUG, "model %S has no deformers for sequence 0x%x",
                  FileNameForLog(model->definition->name.c_str()), id);
}

void ModelUnlayerSequence(HModel handle, u32 id) {
    CModel* model = MdlGet(handle);
    const MdlSequence* sequence = model->repertoire->Find(id);
    if (std::erase_if(model->layers, [&](const MdlLayer& layer) { return layer.sequence == sequence; }))
        model->MarkDirty();
}

void ModelSetLayerPosition(HModel handle, u32 id, f32 fraction) {
    CModel* model = MdlGet(handle);
    const MdlSequence* sequence = model->repertoire->Find(id);
    for (MdlLayer& layer : model->layers) {
        if (layer.sequence != sequence)
            continue;
        const MdlTicks length = MdlTicks(sequence->end) - sequence->start;
        layer.time = sequence->start + MdlTicks(f32(length) * std::clamp(fraction, 0.0f, 1.0f));
        model->MarkDirty();
    }
}

void ModelSetSequenceFallbacks(std::span<const ModelSequenceFallback> fallbacks) {
    ASSERT(s_fallbacks.empty());
    for (const ModelSequenceFallback& entry : fallbacks)
        s_fallbacks[entry.id] = entry.fallback;
}
