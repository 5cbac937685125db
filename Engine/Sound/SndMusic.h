#pragma once
#include "Engine/Sound/SndInt.h"

// One track at a time. A new one ends the one that plays, unless that has SND_FINISH_MUSIC, and of several that wait
// only the last is played. Closing a handle ends its track.
using HMusic = THandle<class CMusicHandle>*;
HMusic SndMusicPlay(const char16_t* name, const SndPlayRecord& record);         // its duration is the fade at the end
void SndMusicSetVolume(HMusic music, f32 volume);
bool SndMusicIsPlaying(HMusic music);
bool SndMusicIsLoading();
// The fade is that of tracks without one of their own.
void SndMusicEnd(HMusic music, u32 fadeMs);
void SndMusicStop(u32 fadeMs);
void SndMusicFade(u32 ms);

void SndMusicUpdate();
void SndMusicSetGain();
void SndMusicClear();
