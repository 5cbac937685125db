#pragma once
#include "Engine/Sound/SndInt.h"

// Categories give their sounds a volume and a number of voices; presets describe how a place echoes; walls muffle.
//
// The category file has a section for each name, of at most seven letters:
//     [music]
//     Volume = -300               hundredths of a decibel, as is Effects, the level of the echo
//     MinSounds = 4               voices under full load; MaxSounds without
//     SoundType = 3               the channel of its sounds that have none
//     3DMode = 0                  1: scripts play its sounds in space, 2: moving
//     Solo = 0                    as long as one category has it, the others are silent; so is one with Mute
// The environment file has a section for each preset; its keys stand in SndFilter.cpp.

struct CSndCategory {
    s32  volume = 0, effects = 0;
    s32  fewest = 0, most = 0;
    u32  soundType = 0, positionalMode = 0;
    bool isSolo = false, isMute = false;
    s32  allowed = 0, count = 0;        // voices
};
CSndCategory& SndCategoryFind(u32 id);  // 0 or an unknown one: the default; stays until SndFilterShutdown
void SndCategoriesUpdate();

u32  SndEnvironmentCount();
void SndEnvironmentFade(u32 ms, f32 level);     // of all echoes
struct SndEnvironmentShare { u32 preset; f32 weight; };
void SndEnvironmentBlend(std::span<const SndEnvironmentShare> shares);
void SndEnvironmentReset();
void SndEnvironmentForget();            // the device doesn't know it yet

struct SndOcclusion {                   // kept by each sound
    f32  gain = 1, target = 1;
    u32  nextTest = 0;
    bool isTested = false;
};
SndVoiceEnvironment SndOcclude(SndOcclusion& occlusion, const Vec3& position, const CSndCategory& category);

void SndFilterStep();                   // each frame, before the sounds ask
void SndFilterShutdown();
