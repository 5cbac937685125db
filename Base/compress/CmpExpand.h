#pragma once
#include "Base/rtl/Types.h"

// Decodes a stream into exactly outSize bytes. Any input is safe; false when it is damaged.
bool CmpExpand(u8* out, u32 outSize, const u8* in, u32 inSize, const u8* reference, u32 referenceSize);
