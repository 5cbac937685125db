/*
 * Writes bit fields of 0 to 32 bits into a byte array and reads them back with the same widths in
 * the same order. The stream stores no widths, so the reader has to know them. Flush must come
 * before reading, because the last byte may be incomplete.
 */
#include "Base/rtl/BitStream.h"

#include <gtest/gtest.h>
#include <random>

TEST(BitStream, PacksLowestBitFirst) {
    TArray<u8> bytes;
    BitWriter writer(bytes);
    writer.Write(3, 5);
    writer.Write(5, 3);
    writer.Write(4, 0xA);
    writer.Flush();
    // The first byte is 5 + (3 << 3) = 0x1D. The last four bits are padded with zeros to 0x0A.
    EXPECT_TRUE(std::ranges::equal(bytes, std::vector<u8>{0x1D, 0x0A}));
    BitReader reader(bytes);
    EXPECT_EQ(reader.Read(3), 5u);
    EXPECT_EQ(reader.Read(5), 3u);
    EXPECT_EQ(reader.BytesConsumed(), 1u);
}

TEST(BitStream, RoundTripsRandomFields) {
    std::mt19937 random(1);
    std::vector<std::pair<u32, u32>> fields;
    TArray<u8> bytes;
    BitWriter writer(bytes);
    for (int i = 0; i < 1000; ++i) {
        u32 width = random() % 33;
        // Width 0 is a separate case, because shifting a u32 by 32 is undefined.
        u32 value = width ? u32(random()) >> (32 - width) : 0;
        fields.push_back({width, value});
        writer.Write(width, value);
    }
    writer.Flush();
    BitReader reader(bytes);
    for (auto [width, value] : fields)
        ASSERT_EQ(reader.Read(width), value);
    EXPECT_FALSE(reader.Overflow());
}

TEST(BitStream, BitsAfterTheEndReadAsZeroAndSetOverflow) {
    BitReader empty;
    EXPECT_EQ(empty.Read(0), 0u);
    EXPECT_FALSE(empty.Overflow());
    EXPECT_EQ(empty.Read(8), 0u);
    EXPECT_TRUE(empty.Overflow());
    u8 byte = 0xFF;
    BitReader reader(&byte, 1);
    EXPECT_EQ(reader.Read(16), 0xFFu);
    EXPECT_TRUE(reader.Overflow());
    EXPECT_TRUE(reader.AtEnd());
}

TEST(BitStreamDeathTest, ValueLargerThanItsFieldIsFatal) {
    TArray<u8> bytes;
    BitWriter writer(bytes);
    // 8 needs four bits: 8 >> 3 is 1, not 0.
    EXPECT_EXIT(writer.Write(3, 8), testing::ExitedWithCode(1), "value >> bitCount");
}
