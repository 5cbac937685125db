#pragma once
#include "Engine/Sound/SndInt.h"

// The steps of each frame, in this order.
void SndSoundsAdvance();                // starts sounds that are loaded, ends those that are over, runs scripts
void SndSoundsOnListenerMoved();        // chooses the audible loops and the reverb
void SndSoundsStep();                   // updates envelopes, loudness and the effect of walls

void SndSoundsUpdateGain();             // call this after a volume has changed
void SndSoundsStop(u32 fadeMs);
void SndSoundsRestart();                // for a new output: restarts scripts and loops, ends all other sounds
void SndSoundsClear();

struct SndSoundCounts {
    u32 heard = 0;                      // without streams, although they can be heard, too
    u32 waiting = 0, streams = 0, scripts = 0;
    u64 streamBytes = 0;
};
SndSoundCounts SndSoundsCount();
