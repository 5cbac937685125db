#include "Base/rtl/Crc.h"

#include <array>
#include <cstring>

// The generator polynomial of CRC-32 with its bits reversed: the lowest bit belongs to the highest power.
static constexpr u32 POLYNOMIAL = 0xEDB88320;

// TABLES[k][b] is the effect of the byte b on the checksum if k more bytes follow it in the same step.
static constexpr auto TABLES = [] {
    std::array<std::array<u32, 256>, 8> tables{};
    for (u32 b = 0; b < 256; ++b) {
        u32 crc = b;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? POLYNOMIAL : 0);
        tables[0][b] = crc;
    }
    for (u32 k = 1; k < 8; ++k)
        for (u32 b = 0; b < 256; ++b)
            tables[k][b] = tables[k - 1][b] >> 8 ^ tables[0][tables[k - 1][b] & 0xFF];
    return tables;
}();

u32 Crc32(u32 previous, const void* data, size_t size) {
    ASSERT(data != nullptr || size == 0);
    const u8* bytes = static_cast<const u8*>(data);
    u32 crc = ~previous;
    // Process 8 bytes in each step. The previous checksum is XORed into the first 4 of them. The effects of the bytes
    // are independent of each other, so they can be looked up separately and combined.
    for (; size >= 8; bytes += 8, size -= 8) {
        u32 low, high;
        std::memcpy(&low, bytes, 4);
        std::memcpy(&high, bytes + 4, 4);
        low ^= crc;
        crc = TABLES[7][low & 0xFF] ^ TABLES[6][low >> 8 & 0xFF] ^ TABLES[5][low >> 16 & 0xFF] ^ TABLES[4][low >> 24] ^
              TABLES[3][high & 0xFF] ^ TABLES[2][high >> 8 & 0xFF] ^ TABLES[1][high >> 16 & 0xFF] ^
              TABLES[0][high >> 24];
    }
    for (; size > 0; ++bytes, --size)
        crc = TABLES[0][(crc ^ *bytes) & 0xFF] ^ crc >> 8;
    return ~crc;
}
