#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <vector>

// A target that is a list of readers: the first byte chooses one of them, the rest is what it reads.
//
//     extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
//         return FuzzOneOf({[](Bytes body) { ReadThis(body); }, [](Bytes body) { ReadThat(body); }}, data, size);
//     }
using Bytes = std::span<const u8>;
inline int FuzzOneOf(std::initializer_list<void (*)(Bytes)> readers, const u8* data, size_t size) {
    if (size) {
        // A copy of the exact size, so that reading beyond it is noticed
        const std::vector<u8> body(data + 1, data + size);
        readers.begin()[data[0] % readers.size()](body);
    }
    return 0;
}

// Where random bytes would hardly ever be a file: a good one in which single bytes are changed. Two bytes say where,
// the third is what stands there then.
inline std::vector<u8> FuzzDamage(Bytes good, Bytes changes) {
    std::vector<u8> bytes(good.begin(), good.end());
    for (; changes.size() >= 3; changes = changes.subspan(3))
        bytes[(changes[0] | changes[1] << 8) % bytes.size()] = changes[2];
    return bytes;
}
