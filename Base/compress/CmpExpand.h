#pragma once
#include "Base/rtl/Types.h"

// Decompresses a stream to exactly `outputSize` bytes. Returns false if the stream is corrupt. Safe for any input.
bool CmpExpand(u8* output, u32 outputSize, const u8* input, u32 inputSize, const u8* reference, u32 referenceSize);
