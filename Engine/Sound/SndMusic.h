#pragma once
#include "Engine/Sound/SndInt.h"

// Only one music track plays at a time. A new track ends the current one, unless that has SND_FINISH_MUSIC. If several
// tracks are waiting, only the last of them is played. Closing the handle of a track ends it.
using HMusic = THandle<class CMusicHandle>*;
HMusic SndMusicPlay(const char16_t* name, const SndPlayRecord& record);         // `duration` is the final fade
void SndMusicSetVolume(HMusic music, f32 volume);
bool SndMusicIsPlaying(HMusic music);
bool SndMusicIsLoading();

// End one track, or all tracks. `fadeMs` is only used for tracks that don't have a final fade.
void SndMusicEnd(HMusic music, u32 fadeMs);
void SndMusicStop(u32 fadeMs);
// Ends all tracks. The current one fades out over `ms`, even if it has a final fade of its own.
void SndMusicFade(u32 ms);

void SndMusicUpdate();
void SndMusicUpdateGain();              // call this after a volume has changed
void SndMusicClear();
