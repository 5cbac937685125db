#pragma once
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndLoudness.h"

#include <atomic>

// MP3 files are decoded on a thread of their own: short ones whole, long ones a few seconds ahead of where they play.
//
// In front of a file can stand a note for loops, which drops the silence that encoders add: "AMP", then two u32, the
// samples to drop at the start and at the end.

using SndData = std::shared_ptr<const std::vector<u8>>;

// What becomes of a request. Whoever lets go of it ends the work.
struct SndDecoded {
    std::atomic<bool> isDone = false;   // only then the rest may be read
    SndVoicePtr voice;                  // null: there is nothing to hear
    SndFormat   format;
    u32         bytes = 0;
};
using SndDecodedPtr = std::shared_ptr<SndDecoded>;

bool SndThreadStart();
void SndThreadStop();

bool SndShouldStream(const std::vector<u8>& data, u32 flags);
// With SND_STREAMED the voice is a ring that is kept filled.
SndDecodedPtr SndDecodeStart(SndData data, u32 flags, std::shared_ptr<CSndLoudness> loudness = nullptr);
void SndFadeStart(SndVoicePtr voice, u32 ms, s32 level);                // from this level to silence
constexpr u32 SndLongestStreamFade = 3500;                              // a ring isn't filled any more, and runs out
u32  SndDecodeCount();                                                  // being decoded now
u32  SndFullDecodeCount();                                              // those without the streams
