#pragma once
#include "Base/rtl/Types.h"

// MP3 decoding, frame by frame: 1,152 samples for each channel (576 below 32,000 Hz) as 16-bit PCM, with the file's own
// rate and channels. Nothing is trimmed; an encoder's information frame counts as sound. Tags are skipped. The data is
// read in place and must outlive the object, which must only be used by one thread.

struct HostMp3;

HostMp3* HostMp3Open(const void* data, size_t size, u32& rate, u32& channels);    // null: no frame found
s32  HostMp3Next(HostMp3* mp3, void* out, u32 room);  // bytes of one frame; 0: end or error; -1: doesn't fit, try again
void HostMp3Close(HostMp3* mp3);
