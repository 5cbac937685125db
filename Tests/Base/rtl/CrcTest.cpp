#include "Base/rtl/Crc.h"

#include <gtest/gtest.h>

TEST(Crc, MatchesStandardCrc32AndCanBeContinued) {
    EXPECT_EQ(Crc32(0, nullptr, 0), 0u);
    const std::string digits = "123456789";
    for (size_t split = 0; split <= digits.size(); ++split)
        EXPECT_EQ(Crc32(Crc32(0, digits.data(), split), digits.data() + split, digits.size() - split), 0xCBF43926u);
    // Long data is processed in blocks of 8 bytes.
    std::string text;
    u32 crcOfSingleBytes = 0;
    for (u32 size = 1; size < 400; ++size) {
        text += char(size * size / 7);
        crcOfSingleBytes = Crc32(crcOfSingleBytes, &text.back(), 1);
        EXPECT_EQ(Crc32(0, text.data(), size), crcOfSingleBytes) << size;
    }
}
