#pragma once
#include "Base/rtl/Types.h"

// MP3 decoding, frame by frame: 1,152 samples for each channel, 576 below 32,000 Hz, as 16-bit PCM at the file's own
// rate and channels. Nothing is trimmed: an encoder's information frame counts as sound. Tags are passed over. The data
// is read in place and must outlive the object, which serves one thread.

struct HostMp3;

HostMp3* HostMp3Open(const void* data, size_t size, u32& rate, u32& channels);    // null: no frame found
s32  HostMp3Next(HostMp3* mp3, void* out, u32 room);  // bytes of one frame; 0 end or error; -1 does not fit, the frame waits
void HostMp3Close(HostMp3* mp3);
