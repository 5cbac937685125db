#include "Base/Archive/DnBloat.h"
#include "Base/rtl/Array.h"

#include <gtest/gtest.h>

TEST(DnBloat, KnowsFilesByTheirFirstBytes) {
    const struct { std::string data; DnBloatType type; u32 context; } cases[] = {
        {"", DnBloatPlain, 0}, {"ATE", DnBloatPlain, 0}, {"text", DnBloatPlain, 0}, {"ffmq\x09", DnBloatPlain, 0},
        {"ATEX", DnBloatImage, 0}, {"ATTX", DnBloatTable, 0}, {"ffmq\x01", DnBloatServerMap, 0},
        {"ffmq\x02", DnBloatModel, 0}, {"ffmq\x03", DnBloatMap, 3}, {"ffmq\x05", DnBloatModel5, 0},
        {"ffmq\x08", DnBloatSound, 0}, {"ffmq\x04", DnBloatUnknown, 0}, {"ffmq\x07", DnBloatUnknown, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(DnBloatGetType(u32(c.data.size()), c.data.data()), c.type) << c.data;
        EXPECT_EQ(DnBloatNeedsContext(u32(c.data.size()), c.data.data()), c.context) << c.data;
        TArray<u8> out;
        EXPECT_EQ(DnBloatConvert(5, u32(c.data.size()), c.data.data(), out, nullptr), c.type != DnBloatImage);
        EXPECT_TRUE(out.IsEmpty());
    }
}
