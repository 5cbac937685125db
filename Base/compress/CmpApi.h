#pragma once
#include "Base/rtl/Types.h"

// Compresses whole buffers. If the compressed buffer is as long as the original data, it contains the unchanged bytes.
// If it is shorter, it contains a stream (CmpFormat.h). The caller has to store the original size.

// Compresses `source` into `destination`, which must have space for `sourceSize` bytes. `flags` is 0. With reference
// data of a similar length (a previous version of the file), the result is a patch that can only be decompressed with
// the same reference.
void CmpCompress(void* destination, u32* destinationSize, const void* source, u32 sourceSize,
                 const void* reference, u32 referenceSize, u32 flags);

// Decompresses exactly `destinationSize` bytes. Returns false if the data is corrupt; the contents of `destination` are
// then undefined.
bool CmpDecompress(void* destination, u32 destinationSize, const void* source, u32 sourceSize,
                   const void* reference = nullptr, u32 referenceSize = 0);
