#include "Base/compress/CmpApi.h"
#include "Base/compress/CmpDict.h"
#include "Base/compress/CmpExpand.h"
#include "Base/rtl/Log.h"

#include <cstring>

static bool Overlap(const void* a, u32 aSize, const void* b, u32 bSize) {
    auto first = reinterpret_cast<uintptr_t>(a), second = reinterpret_cast<uintptr_t>(b);
    return aSize && bSize && first < second + bSize && second < first + aSize;
}

void CmpCompress(void* destination, u32* destinationSize, const void* source, u32 sourceSize,
                 const void* reference, u32 referenceSize, u32 flags) {
    ASSERT(destinationSize && ((destination && source) || !sourceSize));
    ASSERT(reference || !referenceSize);
    ASSERT(!Overlap(destination, sourceSize, source, sourceSize));
    ASSERT(!Overlap(destination, sourceSize, reference, referenceSize));
    ASSERT(flags == 0);

    // If the sizes differ by more than a factor of 2, the reference is probably not an older version of the same file.
    bool withReference = reference && u64(referenceSize) * 2 >= sourceSize && u64(sourceSize) * 2 >= referenceSize;
    auto data = static_cast<const u8*>(source);
    CmpBitWriter output(destination, sourceSize);
    output.Write(withReference, 4);
    if (withReference)
        CmpDictCompressWithReference(output, data, sourceSize, static_cast<const u8*>(reference), referenceSize);
    else
        CmpDictCompress(output, data, sourceSize);
    *destinationSize = output.Finish();

    // Store data unchanged if compressing it saves less than 4 bytes.
    if (output.IsFull() || *destinationSize + 4 > sourceSize) {
        if (sourceSize)
            std::memcpy(destination, source, sourceSize);
        *destinationSize = sourceSize;
    }
}

bool CmpDecompress(void* destination, u32 destinationSize, const void* source, u32 sourceSize,
                   const void* reference, u32 referenceSize) {
    ASSERT((destination || !destinationSize) && (source || !sourceSize));
    ASSERT(reference || !referenceSize);
    ASSERT(!Overlap(destination, destinationSize, source, sourceSize));
    ASSERT(!Overlap(destination, destinationSize, reference, referenceSize));

    // Data of the same size wasn't compressed.
    if (sourceSize == destinationSize) {
        if (sourceSize)
            std::memcpy(destination, source, sourceSize);
        return true;
    }
    if (sourceSize < destinationSize &&
        CmpExpand(static_cast<u8*>(destination), destinationSize, static_cast<const u8*>(source), sourceSize,
                  static_cast<const u8*>(reference), referenceSize))
        return true;
    LogPrintf(LOG_ERROR, "CmpDecompress(): corrupt data");
    return false;
}
