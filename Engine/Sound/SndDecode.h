#pragma once
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndLoudness.h"

#include <atomic>

// MP3 files are decoded on a separate thread: short files completely, long files a few seconds ahead of what is
// playing.
//
// An MP3 file can have an extra header for loops, which removes the silence that encoders add: "AMP", then two u32, the
// numbers of samples to remove at the start and at the end.

using SndData = std::shared_ptr<const std::vector<u8>>;

// The result of a request. Releasing it cancels the request.
struct SndDecoded {
    std::atomic<bool> isDone = false;   // until then, the other members must not be read
    SndVoicePtr voice;                  // null if the file can't be played
    SndFormat   format;
    u32         bytes = 0;
};
using SndDecodedPtr = std::shared_ptr<SndDecoded>;

bool SndThreadStart();
void SndThreadStop();

bool SndShouldStream(const std::vector<u8>& data, u32 flags);
// With SND_STREAMED, the voice is a ring buffer that is refilled while it plays.
SndDecodedPtr SndDecodeStart(SndData data, u32 flags, std::shared_ptr<CSndLoudness> loudness = nullptr);
void SndFadeStart(SndVoicePtr voice, u32 ms, s32 level);                // from this level to silence
// A fading stream isn't refilled any more, so its fade has to be shorter than its buffer.
constexpr u32 SndMaxStreamFadeMs = 3500;
u32  SndDecodeCount();                                                  // all files that are being decoded
u32  SndFullDecodeCount();                                              // the same without streams
