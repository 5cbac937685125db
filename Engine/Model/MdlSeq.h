#pragma once
#include "Engine/Model/MdlApi.h"

// Sequences: the animations of a model file, ordered by id. Several may share an id; a sequence's number is its place
// in the file. Nothing happens to a model without sequences.

enum ModelSequenceFlags : u32 {
    MODEL_SEQ_AT_END = 0x1,           // starts at its end
    MODEL_SEQ_NO_BLEND = 0x2,         // no transition from the sequence before, none where it begins again
    MODEL_SEQ_HOLD = 0x4,             // plays once and keeps the last pose
    MODEL_SEQ_FROZEN = 0x8,
    MODEL_SEQ_KEEP_TIME = 0x10,       // goes on when it is playing already
};

struct ModelSequenceInfo { u32 id; f32 seconds; u32 data; };
struct ModelSequenceEvent { u32 value; f32 seconds; };

// A file that comes late can bring further ones. What plays goes on, but the numbers are others then, and this is, too.
u32 ModelGetRepertoire(HModel model);
void ModelFindSequence(HModel model, u32 id, u32& count, u32& first);
ModelSequenceInfo ModelGetSequenceInfo(HModel model, u32 number);
void ModelGetSequenceIds(HModel model, std::vector<u32>& out);
std::span<const ModelSequenceEvent> ModelGetSequenceEvents(HModel model, u32 number);

void ModelPlaySequence(HModel model, u32 number, u32 flags);
// A sequence that the model lacks is replaced by its fallback, or else by the first one.
void ModelPlaySequenceById(HModel model, u32 id, u32 flags);
// The first of them that the model has. One that comes late begins then, here as above.
void ModelPlayFirstSequence(HModel model, std::span<const u32> ids, u32 flags);
// Moves the playing sequence to this time, without the sounds and effects up to there.
void ModelSetSequenceTime(HModel model, f32 seconds);
// Blends a stretch of a sequence over what plays. Times in seconds; the weight is above 0 and at most 1.
void ModelPlaySequenceSegment(HModel model, u32 number, f32 start, f32 length, f32 fadeIn, f32 fadeOut, f32 weight);

// A layer moves only the bones that the file lists for the sequence.
void ModelLayerSequence(HModel model, u32 id, f32 weight, u32 flags);
void ModelUnlayerSequence(HModel model, u32 id);
void ModelSetLayerPosition(HModel model, u32 id, f32 fraction);

struct ModelSequenceFallback { u32 id, fallback; };
void ModelSetSequenceFallbacks(std::span<const ModelSequenceFallback> fallbacks);     // once
