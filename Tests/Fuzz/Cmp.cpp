#include "Base/compress/CmpApi.h"

#include <algorithm>
#include <cstring>
#include <vector>

// The first bytes say how much the rest unpacks to and how much of it is reference data.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    u16 header[2];
    if (size < sizeof header)
        return 0;
    std::memcpy(header, data, sizeof header);
    const std::vector<u8> rest(data + sizeof header, data + size);
    const u32 referenceSize = std::min<u32>(header[1], u32(rest.size()));
    const std::vector<u8> reference(rest.begin(), rest.begin() + referenceSize);
    const std::vector<u8> packed(rest.begin() + referenceSize, rest.end());
    std::vector<u8> plain(header[0]);
    CmpDecompress(plain.data(), u32(plain.size()), packed.data(), u32(packed.size()), reference.data(), referenceSize);
    return 0;
}
