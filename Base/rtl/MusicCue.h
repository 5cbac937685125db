#pragma once
#include "Base/rtl/Types.h"

constexpr u32 MusicCueCount = 23;

// Returns the music for a cue number that a game server sends. `mode` is for the sound engine. The music scripts
// compare `selector` and test its bits.
void MusicCueGet(u32 index, u32* mode, u32* selector);
