#pragma once
#include "Base/compress/CmpHuff.h"

// Find repeated data and write the rest of the stream, after its mode. They give up early if `out` is full.
void CmpDictPlain(CmpBitWriter& out, const u8* data, u32 size);
void CmpDictReference(CmpBitWriter& out, const u8* data, u32 size, const u8* reference, u32 referenceSize);
