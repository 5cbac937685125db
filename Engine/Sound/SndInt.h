#pragma once
#include "Base/rtl/PriQ.h"
#include "Engine/Sound/SndDev.h"

// Types and functions that the modules of the sound engine share. Other folders don't use this header.

struct SndQualityRow {
    u32 maxDecodes;                     // files that are decoded at the same time, except loops, music and speech
    u32 stepMs;                         // between two steps of an envelope
    u32 softwareCommitMs, hardwareCommitMs;     // between two updates of the listener
    u32 framesPerStep;                  // MP3 frames to decode before it is the next file's turn
    f32 moveSquared, turnCosine;        // smaller moves and turns are ignored
    u32 voices;                         // this number of voices is full load
};
const SndQualityRow& SndGetQuality();

CSndDevice& SndGetDevice();
u32  SndGetNow();                       // the time of this frame
u32  SndGetElapsed();                   // since the last frame, at most 200 ms
const Vec3& SndGetListener();           // the position
const SndDistanceModel& SndGetDistanceModel();
f32  SndGetHeadroom();                  // 1: no load, 0: full load
void SndCommitSoon();                   // call this after something has moved

// Returns the level of a sound: the sum of its own levels and those of its channel and category.
struct CSndCategory;
s32  SndGetGain(const SndPlayRecord& record, const CSndCategory& category);

bool SndIsFinite(const Vec3& position);
