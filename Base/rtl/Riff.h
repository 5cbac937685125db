#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Handle.h"

// The container of model, map, sound and many other files: "ffmq", a version byte, then chunks of an id, a size
// and that many bytes, up to the end. All numbers are little-endian and nothing is padded. Ids and versions mean
// what the kind of file says.

using HRiff = THandle<class CRiff>*;

enum : u32 {
    RiffInPlace = 1,     // the caller's buffer is used as it is; it must outlive the handle
    RiffWritable = 2,
};

u8 RiffGetVersion(u32 size, const void* data);                  // 0 when it is no such container
HRiff RiffCreate(u32 version);
HRiff RiffOpen(u32 flags, u32 size, const void* data);          // of data that has a version

// Null when the chunk is absent or empty; then there is nothing to unlock.
const u8* RiffLockChunk(HRiff riff, u32 id, u32* size);
void RiffUnlockChunk(HRiff riff, u32 id);

// The caller fills the returned array with the chunk's new content.
TArray<u8>& RiffBeginChunkWrite(HRiff riff, u32 id);
void RiffEndChunkWrite(HRiff riff, u32 id);

void RiffWrite(HRiff riff, TArray<u8>& out);                    // appends the container

// Take something out of a buffer that ends at `end` and move the cursor past it. Null when it isn't there whole.
const char* StrCursorNext(const u8** cursor, const u8* end);
const char16_t* WStrCursorNext(const u8** cursor, const u8* end);
const u8* ByteCursorTake(const u8** cursor, const u8* end, size_t size);
