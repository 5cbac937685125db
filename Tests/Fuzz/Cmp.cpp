#include "Base/compress/CmpApi.h"

#include <cstring>
#include <vector>

// The first bytes say how much the rest unpacks to and how much of it is reference data. What comes out is packed and
// unpacked once more, which must give the same.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (size < 4)
        return 0;
    u16 header[2];
    std::memcpy(header, data, sizeof header);
    const u32 referenceSize = std::min<u32>(header[1], u32(size) - 4);
    const u8* packed = data + 4 + referenceSize;
    const u32 packedSize = u32(data + size - packed);
    const std::vector<u8> reference(data + 4, packed);

    std::vector<u8> plain(header[0]);
    if (!CmpDecompress(plain.data(), u32(plain.size()), packed, packedSize, reference.data(), referenceSize))
        return 0;
    std::vector<u8> again(plain.size()), back(plain.size());
    u32 againSize;
    CmpCompress(again.data(), &againSize, plain.data(), u32(plain.size()), reference.data(), referenceSize, 0);
    ASSERT(CmpDecompress(back.data(), u32(back.size()), again.data(), againSize, reference.data(), referenceSize));
    ASSERT(back == plain);
    return 0;
}
