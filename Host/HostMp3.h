#pragma once
#include "Base/rtl/Types.h"

// MP3 decoding.

struct HostMp3;

HostMp3* HostMp3Open(const void* data, size_t size, u32& rate, u32& channels);    // null: no frame found
s32  HostMp3Next(HostMp3* mp3, void* out, u32 room);  // bytes of one frame; 0 end or error; -1 does not fit, the frame waits
void HostMp3Close(HostMp3* mp3);
