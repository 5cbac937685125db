#pragma once
#include "Base/compress/CmpHuff.h"

// Compress the data and write the stream without its first field, the mode. They stop early if `output` is full.
void CmpDictCompress(CmpBitWriter& output, const u8* data, u32 size);
void CmpDictCompressWithReference(CmpBitWriter& output, const u8* data, u32 size, const u8* reference,
                                  u32 referenceSize);
