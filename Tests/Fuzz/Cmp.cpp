#include "Base/compress/CmpApi.h"

#include <algorithm>
#include <cstring>
#include <vector>

// The input consists of the decompressed size, the size of the reference data, the reference data and the compressed
// data.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    u16 header[2];
    if (size < sizeof header)
        return 0;
    std::memcpy(header, data, sizeof header);
    const std::vector<u8> content(data + sizeof header, data + size);
    const u32 referenceSize = std::min<u32>(header[1], u32(content.size()));
    const std::vector<u8> reference(content.begin(), content.begin() + referenceSize);
    const std::vector<u8> compressed(content.begin() + referenceSize, content.end());
    std::vector<u8> decompressed(header[0]);
    CmpDecompress(decompressed.data(), u32(decompressed.size()), compressed.data(), u32(compressed.size()),
                  reference.data(), referenceSize);
    return 0;
}
