#pragma once
#include "Base/rtl/Types.h"

// The music state that a game server requests by number.
constexpr u32 MusicCueCount = 23;
void MusicCueGet(u32 index, u32* mode, u32* selector);
