#pragma once
#include "Engine/Model/MdlApi.h"

// Sequences are the animations of a model file, sorted by id. Several sequences may share an id. A sequence's number is
// its index in the file. These functions have no effect on models without sequences.

enum ModelSequenceFlags : u32 {
    MODEL_SEQ_AT_END = 0x1,           // starts with the last frame
    MODEL_SEQ_NO_BLEND = 0x2,         // no blending with the previous sequence, or when a loop starts again
    MODEL_SEQ_HOLD = 0x4,             // plays once and stays in the last pose
    MODEL_SEQ_FROZEN = 0x8,
    MODEL_SEQ_KEEP_TIME = 0x10,       // if the sequence is already playing, it continues
};

struct ModelSequenceInfo { u32 id; f32 seconds; u32 data; };
struct ModelSequenceEvent { u32 value; f32 seconds; };

// Returns an id that changes when the model gets more sequences, because another file has arrived. The playing sequence
// continues, but all sequence numbers may have changed.
u32 ModelGetRepertoire(HModel model);
void ModelFindSequence(HModel model, u32 id, u32& count, u32& first);
ModelSequenceInfo ModelGetSequenceInfo(HModel model, u32 number);
void ModelGetSequenceIds(HModel model, std::vector<u32>& out);
std::span<const ModelSequenceEvent> ModelGetSequenceEvents(HModel model, u32 number);

void ModelPlaySequence(HModel model, u32 number, u32 flags);
// If the model doesn't have the sequence, its fallback is played, or else the model's first one.
void ModelPlaySequenceById(HModel model, u32 id, u32 flags);
// Plays the first of these sequences that the model has. If a preferred sequence arrives later in another file, it
// starts immediately. The same applies to ModelPlaySequenceById.
void ModelPlayFirstSequence(HModel model, std::span<const u32> ids, u32 flags);
// Moves the playing sequence to this time, without triggering its sounds and effects.
void ModelSetSequenceTime(HModel model, f32 seconds);
// Blends a section of a sequence with the playing one. Times are in seconds. The weight is above 0 and at most 1.
void ModelPlaySequenceSegment(HModel model, u32 number, f32 start, f32 length, f32 fadeIn, f32 fadeOut, f32 weight);

// Plays a sequence on top of the main one. A layer only moves the bones that the file lists for the sequence.
void ModelLayerSequence(HModel model, u32 id, f32 weight, u32 flags);
void ModelUnlayerSequence(HModel model, u32 id);
void ModelSetLayerPosition(HModel model, u32 id, f32 fraction);

struct ModelSequenceFallback { u32 id, fallback; };
void ModelSetSequenceFallbacks(std::span<const ModelSequenceFallback> fallbacks);     // call it once
