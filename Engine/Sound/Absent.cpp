/*
 * Lets callers link and run without sound: each function ignores its arguments, and those with a
 * result return null, false or 0. A null handle counts as a sound that has ended, so callers need
 * no special case. The definitions are weak, so where an ordinary definition of the same function
 * is linked too, as in Snd.cpp, the linker takes that one without a duplicate symbol error.
 */
#include "Engine/Sound/Snd.h"

// Stands in for the sound engine, which is still being built: sound is off.

#define ABSENT [[gnu::weak]]

ABSENT HSound SndPlay(const char16_t*, u32) { return nullptr; }
ABSENT HSound SndPlayAt(const char16_t*, u32, const Vec3&, f32) { return nullptr; }
ABSENT HSound SndPlayEx(const char16_t*, const SndPlayRecord&) { return nullptr; }
ABSENT bool SndIsPlaying(HSound) { return false; }
ABSENT bool SndSetPosition(HSound, const Vec3&) { return false; }
ABSENT void SndSetVolume(HSound, f32) {}
ABSENT void SndStop(HSound, u32) {}
ABSENT void SndDetach(HSound) {}
ABSENT f32  SndGetLoudness(HSound) { return 0; }
ABSENT void SndStopAll(u32) {}
ABSENT void SndSetDeviceChoice(u32) {}
ABSENT void SndSetCategoryFile(const char16_t*) {}
ABSENT bool SndLoadEnvironmentFile(const char16_t*) { return false; }
ABSENT void SndInit(u32) {}
ABSENT void SndShutdown() {}
ABSENT void SndUpdate() {}
ABSENT void SndSetChannelVolume(u32, f32) {}
ABSENT void SndSetQualityLevel(s32) {}
ABSENT void SndSetHardwareAccel(bool) {}
ABSENT void SndSetEaxEnabled(bool) {}
ABSENT void SndSetGlobalFocus(bool) {}
ABSENT void SndSetAppActive(bool) {}
ABSENT void SndSetListener(const Vec3&, const Vec3&) {}
ABSENT void SndSetParam(u32, u32) {}
ABSENT void SndSetMusicState(u32, u32) {}
ABSENT void SndSetMusicMap(u32) {}
