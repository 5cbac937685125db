#pragma once
#include "Engine/Sound/SndInt.h"

// The filters that change how sounds are heard. Categories set the volume and the maximum number of their sounds.
// Presets describe the reverb of places. Walls muffle the sounds behind them.
//
// The category file has a section for each category. Its name has up to seven letters:
//     [music]
//     Volume = -300               in hundredths of a decibel
//     Effects = -600              the level of the reverb, in the same unit
//     MinSounds = 4               the maximum number of voices under full load
//     MaxSounds = 8               the maximum number of voices without load
//     SoundType = 3               the channel of sounds that don't have one
//     3DMode = 0                  1: scripts play its sounds at a position; 2: the position can change
//     Solo = 0                    1: mutes all categories that aren't Solo
//     Mute = 0                    1: mutes this category
//
// The environment file has a section for each preset. SndFilter.cpp lists its keys.

struct CSndCategory {
    s32  volume = 0, reverbLevel = 0;
    s32  maxVoicesUnderLoad = 0, maxVoicesWithoutLoad = 0;
    u32  soundType = 0, positionalMode = 0;
    bool isSolo = false, isMute = false;
    s32  maxVoices = 0, voiceCount = 0;         // at the moment
};
CSndCategory& SndGetCategory(u32 id);   // the default category if there is none with this id; valid until shutdown
void SndCategoriesUpdate();

u32  SndEnvironmentCount();
void SndEnvironmentFade(u32 ms, f32 volume);    // fades all reverb
struct SndWeightedPreset { u32 preset; f32 weight; };
void SndEnvironmentBlend(std::span<const SndWeightedPreset> presets);
void SndEnvironmentReset();
void SndEnvironmentInvalidate();        // the device has lost the environment and needs it again

// How much walls muffle a sound. Each sound has its own.
struct SndOcclusion {
    f32  gain = 1, target = 1;
    u32  nextTest = 0;
    bool isTested = false;
};
SndVoiceEnvironment SndOcclude(SndOcclusion& occlusion, const Vec3& position, const CSndCategory& category);

void SndFilterStep();                   // called in each frame, before SndOcclude
void SndFilterShutdown();
