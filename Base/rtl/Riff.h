#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Handle.h"

// The container format of models, maps, sounds and many other files: "ffmq", a version byte, then chunks up to the end.
// A chunk is an id, a size and that many bytes. All numbers are little-endian, and there is no padding. The meaning of
// ids and versions depends on the type of the file.

using HRiff = THandle<class CRiff>*;

enum : u32 {
    RiffInPlace = 1,     // use the caller's buffer directly; it must outlive the handle
    RiffWritable = 2,
};

u8 RiffGetVersion(u32 size, const void* data);                  // 0 if the data isn't such a container
HRiff RiffCreate(u32 version);
HRiff RiffOpen(u32 flags, u32 size, const void* data);          // the data must have a version

// Returns null if the chunk doesn't exist or is empty. In that case, don't unlock it.
const u8* RiffLockChunk(HRiff riff, u32 id, u32* size);
void RiffUnlockChunk(HRiff riff, u32 id);

// The caller fills the returned array with the chunk's new contents.
TArray<u8>& RiffBeginChunkWrite(HRiff riff, u32 id);
void RiffEndChunkWrite(HRiff riff, u32 id);

void RiffWrite(HRiff riff, TArray<u8>& output);                 // appends the container to `output`

// Read a value from a buffer that ends at `end` and move the cursor past it. Return null if the value isn't complete.
const char* StrCursorNext(const u8** cursor, const u8* end);
const char16_t* WStrCursorNext(const u8** cursor, const u8* end);
const u8* ByteCursorTake(const u8** cursor, const u8* end, size_t size);
