#pragma once
#include "Base/rtl/Types.h"

// Whole-buffer compression. A packed buffer as long as the unpacked data holds the bytes as they are;
// a shorter one holds a stream (CmpFormat.h). The unpacked size is kept by the caller.

// Packs source into destination, which has room for sourceSize bytes; flags is 0. Reference data of a similar
// length (a file's previous version) turns the result into a patch that only unpacks with the same reference.
void CmpCompress(void* destination, u32* destinationSize, const void* source, u32 sourceSize,
                 const void* reference, u32 referenceSize, u32 flags);

// Unpacks exactly destinationSize bytes. False for damaged data; destination then holds anything.
bool CmpDecompress(void* destination, u32 destinationSize, const void* source, u32 sourceSize,
                   const void* reference = nullptr, u32 referenceSize = 0);
