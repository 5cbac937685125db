#include "Base/rtl/Crc.h"

#include <gtest/gtest.h>

TEST(Crc, IsTheStandardOneAndGoesOn) {
    EXPECT_EQ(Crc32(0, nullptr, 0), 0u);
    const std::string digits = "123456789";
    for (size_t cut = 0; cut <= digits.size(); ++cut)
        EXPECT_EQ(Crc32(Crc32(0, digits.data(), cut), digits.data() + cut, digits.size() - cut), 0xCBF43926u);
    // Long data is taken in blocks.
    std::string text;
    u32 byByte = 0;
    for (u32 size = 1; size < 400; ++size) {
        text += char(size * size / 7);
        byByte = Crc32(byByte, &text.back(), 1);
        EXPECT_EQ(Crc32(0, text.data(), size), byByte) << size;
    }
}
