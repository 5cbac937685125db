#pragma once
#include "Base/rtl/Types.h"

// The sound mixer. Functions can be called from any thread and never wait for the mixer. Coordinates are left-handed,
// and z points down; a unit is 0.0254 m. Levels are in hundredths of a decibel.

struct HostAudio;
struct HostSound;

struct HostAudioOptions {
    bool linearPan;                            // a pan lowers the far channel to 1 - |pan| instead of by |pan| x 100 dB
    bool loopback;                             // no hardware: HostAudioRender mixes
};
struct HostAudioInfo { char name[48], vendor[48]; u32 voices2d, voices3d, effects, layout, devices; };
HostAudio* HostAudioOpen(const HostAudioOptions& options, HostAudioInfo& info);       // null without an output
void HostAudioClose(HostAudio* audio);                // silences all sounds, which must still be released
bool HostAudioFailed(HostAudio* audio);               // the output device was removed
bool HostAudioIsAvailable();                          // whether one can be opened again, as of the last call

// Changes to the listener, rolloff and reverb, and to the position and environment of playing sounds, only take effect
// with the next HostAudioCommit.
void HostAudioSetListener(HostAudio* audio, const f32 position[3], const f32 facing[3]);
void HostAudioSetRolloff(HostAudio* audio, f32 rolloff);
void HostAudioCommit(HostAudio* audio);
struct HostReverb {
    s32 room, roomHf, roomLf, reflections, reverb;
    f32 roomRolloff, decay, decayHf, decayLf, reflectionsDelay, reflectionsPan[3], echoTime, echoDepth, modulationTime,
        modulationDepth, reverbDelay, reverbPan[3], diffusion, airAbsorption;
};
void HostAudioSetReverb(HostAudio* audio, const HostReverb& reverb);

// A ring is memory that the caller keeps filled while it plays. It is read 0.3 s ahead of the output. HostSoundSetPan
// requires the flag HostSoundPan, and HostSoundSetSpace requires HostSoundSpace.
enum : u32 { HostSoundRing = 1, HostSoundPan = 2, HostSoundSpace = 4 };
// The data is 16-bit PCM, or null for silence.
HostSound* HostSoundCreate(HostAudio* audio, u32 flags, u32 channels, u32 rate, u32 bytes, const void* data);
HostSound* HostSoundVoice(HostSound* sound);          // another voice that plays the same data
u32  HostSoundAddRef(HostSound* sound);
u32  HostSoundRelease(HostSound* sound);              // returns the remaining references
// Returns the memory of a ring for writing, as two parts if it wraps around.
bool HostSoundLock(HostSound* sound, u32 offset, u32 bytes, void*& data1, u32& bytes1, void*& data2, u32& bytes2);
void HostSoundUnlock(HostSound* sound);
void HostSoundPlay(HostSound* sound, bool loop);      // from the start
void HostSoundStopLooping(HostSound* sound);          // plays to the end of the data
bool HostSoundIsPlaying(HostSound* sound);
u32  HostSoundGetPosition(HostSound* sound);          // in bytes; for a ring, the next one that will be read
void HostSoundSetVolume(HostSound* sound, s32 level); // -10000 to 0
void HostSoundSetPan(HostSound* sound, f32 pan);      // -1 to 1
void HostSoundSetRate(HostSound* sound, u32 rate);
// The volume is full up to the minimum distance, then minimum / (minimum + rolloff x (distance - minimum)), and 0
// beyond the maximum distance.
void HostSoundSetSpace(HostSound* sound, const f32 position[3], f32 minimum, f32 maximum);
void HostSoundSetEnvironment(HostSound* sound, s32 direct, s32 directHf, s32 room, s32 roomHf, s32 occlusion);

void HostAudioRender(HostAudio* audio, s16* stereo, u32 frames);  // loopback only: 44,100 Hz
