#pragma once
#include "Base/rtl/Types.h"

constexpr u32 MusicCueCount = 23;

// Returns the music for a cue number that a game server sends. `mode` is passed to the sound engine, and `selector` to
// the music scripts, which choose a piece by its value or its bits.
void MusicCueGet(u32 index, u32* mode, u32* selector);
