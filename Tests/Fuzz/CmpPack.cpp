#include "Base/compress/CmpApi.h"

#include <vector>

// Compresses the first half of the input, with and without the second half as reference data, and checks that it can be
// decompressed. The last byte determines how often the data is repeated.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (size == 0)
        return 0;
    std::vector<u8> original;
    for (u32 i = 0; i <= data[size - 1] % 64u; ++i)
        original.insert(original.end(), data, data + size / 2);
    const std::vector<u8> reference(data + size / 2, data + size);
    for (const u32 referenceSize : {0u, u32(reference.size())}) {
        std::vector<u8> compressed(original.size()), restored(original.size());
        u32 compressedSize;
        CmpCompress(compressed.data(), &compressedSize, original.data(), u32(original.size()), reference.data(),
                    referenceSize, 0);
        ASSERT(compressedSize <= original.size());
        ASSERT(CmpDecompress(restored.data(), u32(restored.size()), compressed.data(), compressedSize, reference.data(),
                             referenceSize));
        ASSERT(restored == original);
    }
    return 0;
}
