#include "Base/rtl/Hash.h"

#include <array>

namespace {

// The values could be any distinct numbers, so most of them are calculated instead of listed. No file format or message
// depends on them, only the order of the elements in hash tables, and the matches that the compressor finds.
constexpr std::array<u32, 256> MakeByteTable() {
    std::array<u32, 256> table = {0x2EB3C21D, 0xA6F1D482, 0xBE24628F, 0x35699E30};
    u64 state = 0x325D1EAE;
    for (u32 i = 4; i < 256; ++i) {
        state += 0x9E3779B97F4A7C15;
        u64 mixed = (state ^ (state >> 30)) * 0xBF58476D1CE4E5B9;
        mixed = (mixed ^ (mixed >> 27)) * 0x94D049BB133111EB;
        table[i] = u32(mixed >> 32);
    }
    return table;
}

constexpr bool AreDistinct(const std::array<u32, 256>& table) {
    for (u32 i = 0; i < 256; ++i)
        for (u32 k = 0; k < i; ++k)
            if (table[i] == table[k])
                return false;
    return true;
}

}

constinit const std::array<u32, 256> HashByteTable = MakeByteTable();
static_assert(AreDistinct(MakeByteTable()));

u32 HashValue::FromBytes(const void* data, size_t size) {
    u32 hash = 0x325D1EAE;
    for (const u8* byte = static_cast<const u8*>(data); size > 0; ++byte, --size)
        hash += HashByteTable[hash >> 24] ^ HashByteTable[*byte] ^ (hash >> 6);
    return hash;
}
