#include "Base/compress/CmpApi.h"

#include <vector>

// Packs the first half with the second as reference data, and without; each must come back as it was. The last byte
// says how often the data is repeated.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (size == 0)
        return 0;
    std::vector<u8> plain;
    for (u32 i = 0; i <= data[size - 1] % 64u; ++i)
        plain.insert(plain.end(), data, data + size / 2);
    const std::vector<u8> reference(data + size / 2, data + size);
    for (const u32 referenceSize : {0u, u32(reference.size())}) {
        std::vector<u8> packed(plain.size()), back(plain.size());
        u32 packedSize;
        CmpCompress(packed.data(), &packedSize, plain.data(), u32(plain.size()), reference.data(), referenceSize, 0);
        ASSERT(packedSize <= plain.size());
        ASSERT(
            CmpDecompress(back.data(), u32(back.size()), packed.data(), packedSize, reference.data(), referenceSize));
        ASSERT(back == plain);
    }
    return 0;
}
