#include "Base/Archive/DnBloat.h"
#include "Base/rtl/Array.h"

#include <gtest/gtest.h>

static std::string s_asked;                             // which converter

TEST(DnBloat, KnowsFilesByTheirFirstBytes) {
    DnBloatSetConverters({[](size_t, const void*, TArray<u8>&, AtexBloatState**) { return s_asked = "image", false; },
                          [](u32 versionId, u32, const void*) { return s_asked = "map", versionId == 5; },
                          [](u32 versionId, u32, const void*) { return s_asked = "model", versionId == 5; }});
    const struct { std::string data; DnBloatType type; u32 context; std::string converter; } cases[] = {
        {"", DnBloatPlain, 0, ""}, {"ATE", DnBloatPlain, 0, ""}, {"text", DnBloatPlain, 0, ""},
        {"ffmq\x09", DnBloatPlain, 0, ""}, {"ATEX", DnBloatImage, 0, "image"}, {"ATTX", DnBloatTable, 0, ""},
        {"ffmq\x01", DnBloatServerMap, 0, ""}, {"ffmq\x02", DnBloatModel, 0, "model"}, {"ffmq\x03", DnBloatMap, 3, "map"},
        {"ffmq\x05", DnBloatModel5, 0, "model"}, {"ffmq\x08", DnBloatSound, 0, ""}, {"ffmq\x04", DnBloatUnknown, 0, ""},
        {"ffmq\x07", DnBloatUnknown, 0, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(DnBloatGetType(u32(c.data.size()), c.data.data()), c.type) << c.data;
        EXPECT_EQ(DnBloatNeedsContext(u32(c.data.size()), c.data.data()), c.context) << c.data;
        TArray<u8> out;
        s_asked = {};
        EXPECT_EQ(DnBloatConvert(5, u32(c.data.size()), c.data.data(), out, nullptr), c.type != DnBloatImage);
        EXPECT_EQ(s_asked, c.converter) << c.data;
        EXPECT_TRUE(out.IsEmpty());
    }
}
