/*
 * Checks that the CRC-32 of nine digits is the same however they are split between two chained
 * calls.
 */
#include "Base/rtl/Crc.h"

#include <gtest/gtest.h>

TEST(Crc, MatchesStandardCrc32AndCanBeContinued) {
    const std::string digits = "123456789";
    for (size_t split = 0; split <= digits.size(); ++split)
        EXPECT_EQ(Crc32(Crc32(0, digits.data(), split), digits.data() + split, digits.size() - split), 0xCBF43926u);
    // Zero bytes keep the previous value, even with a null pointer.
    for (const u32 previous : {0u, 0xCBF43926u})
        EXPECT_EQ(Crc32(previous, nullptr, 0), previous);
}
