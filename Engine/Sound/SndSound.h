#pragma once
#include "Engine/Sound/SndInt.h"

// The steps of each frame, in their order.
void SndSoundsAdvance();                // starts what is ready, ends what is over, runs scripts
void SndSoundsListen();                 // after the listener moved: which loops are heard, and what echoes
void SndSoundsStep();                   // envelopes, loudness and walls

void SndSoundsSetGain();                // something that lowers them changed
void SndSoundsStop(u32 fadeMs);
void SndSoundsRestart();                // on a new output: scripts and loops begin again, the rest is over
void SndSoundsClear();

struct SndSoundCounts { u32 heard = 0, waiting = 0, streams = 0, scripts = 0; u64 streamBytes = 0; };
SndSoundCounts SndSoundsCount();
