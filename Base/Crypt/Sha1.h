#pragma once
#include "Base/rtl/Types.h"

// The inside of SHA-1: mixes whole blocks of 64 bytes into the state.
void Sha1Blocks(u32 state[5], const u8* data, size_t blocks);

// What Sha1Blocks uses on processors without instructions for it.
void Sha1BlocksPortable(u32 state[5], const u8* data, size_t blocks);
