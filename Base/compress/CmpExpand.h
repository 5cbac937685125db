#pragma once
#include "Base/rtl/Types.h"

// Decodes a stream into exactly outSize bytes. Safe for any input; returns false if it is corrupt.
bool CmpExpand(u8* out, u32 outSize, const u8* in, u32 inSize, const u8* reference, u32 referenceSize);
