#pragma once
#include "Base/compress/CmpHuff.h"

// Find what repeats and write the stream behind the mode. They give up early when out is full.
void CmpDictPlain(CmpBitWriter& out, const u8* data, u32 size);
void CmpDictReference(CmpBitWriter& out, const u8* data, u32 size, const u8* reference, u32 referenceSize);
