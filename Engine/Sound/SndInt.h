#pragma once
#include "Base/rtl/PriQ.h"
#include "Engine/Sound/SndDev.h"

// What the modules of the sound engine share.

struct SndQualityRow {
    u32 decodes;                        // at the same time, for sounds that nobody waits for
    u32 stepMs;                         // of fades and envelopes
    u32 softwareCommitMs, hardwareCommitMs;     // between two positions of the listener
    u32 chunks;                         // that are decoded before another file has its turn
    f32 moveSquared, turnCosine;        // smaller moves and turns are passed over
    u32 voices;                         // that count as full load
};
const SndQualityRow& SndGetQuality();

CSndDevice& SndGetDevice();
u32  SndGetNow();                       // of this frame
u32  SndGetElapsed();                   // since the last frame, at most 200 ms
const Vec3& SndGetListener();
const SndDistanceModel& SndGetDistanceModel();
f32  SndGetHeadroom();                  // 1: no load, 0: full load
void SndCommitSoon();                   // something moved

// A sound's level, from everything that lowers it.
struct CSndCategory;
s32  SndGetGain(const SndPlayRecord& record, const CSndCategory& category);

bool SndIsFinite(const Vec3& position);
