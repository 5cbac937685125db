#pragma once
#include "Base/rtl/Types.h"

// MP3 decoding, frame by frame: 1,152 samples for each channel (576 below 32,000 Hz) as 16-bit PCM, with the file's own
// rate and channels. Nothing is trimmed; an encoder's information frame counts as sound. Tags are skipped. The data is
// read in place and must outlive the object, which must only be used by one thread.

struct HostMp3;

HostMp3* HostMp3Open(const void* data, size_t size, u32& rate, u32& channels);    // null: no frame found
// Returns the size of the frame, 0 at the end or after an error, or -1 if the frame is larger than `capacity`. The next
// call then returns the same frame.
s32  HostMp3Next(HostMp3* mp3, void* out, u32 capacity);
void HostMp3Close(HostMp3* mp3);
