#include "Base/rtl/Crc.h"

#include <gtest/gtest.h>

TEST(Crc, IsTheStandardOneAndGoesOn) {
    EXPECT_EQ(Crc32(0, nullptr, 0), 0u);
    const std::string digits = "123456789";
    for (size_t cut = 0; cut <= digits.size(); ++cut)
        EXPECT_EQ(Crc32(Crc32(0, digits.data(), cut), digits.data() + cut, digits.size() - cut), 0xCBF43926u);
    std::string text(1000, 'x');
    u32 byByte = 0;
    for (char& c : text)
        byByte = Crc32(byByte, &c, 1);
    EXPECT_EQ(Crc32(0, text.data(), text.size()), byByte);
}
