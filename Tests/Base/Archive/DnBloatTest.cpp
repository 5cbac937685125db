/*
 * Checks that the type of a file is derived from its first bytes, and that a conversion reaches
 * the converter for that type. The converters are stubs that leave their name in a shared string
 * and produce no data.
 */
#include "Base/Archive/DnBloat.h"
#include "Base/rtl/Array.h"

#include <gtest/gtest.h>

// Cleared before each conversion, so an empty string afterwards means that no converter was
// called.
static std::string s_calledConverter;

TEST(DnBloat, DetectsFileTypeFromFirstBytes) {
    DnBloatSetConverters({
        [](size_t, const void*, TArray<u8>&, AtexBloatState**) { return s_calledConverter = "image", false; },
        [](u32 versionId, u32, const void*) { return s_calledConverter = "map", versionId == 5; },
        [](u32 versionId, u32, const void*) { return s_calledConverter = "model", versionId == 5; },
    });
    constexpr u32 slowInContext = DnBloatInContext | DnBloatIsSlow;
    const struct { std::string data; DnBloatType type; u32 context; std::string converter; } cases[] = {
        {"", DnBloatPlain, 0, ""}, {"ATE", DnBloatPlain, 0, ""}, {"text", DnBloatPlain, 0, ""},
        {"ffmq\x09", DnBloatPlain, 0, ""}, {"ATEX", DnBloatImage, 0, "image"}, {"ATTX", DnBloatTable, 0, ""},
        {"ffmq\x01", DnBloatServerMap, 0, ""}, {"ffmq\x02", DnBloatModel, 0, "model"},
        {"ffmq\x03", DnBloatMap, slowInContext, "map"},
        {"ffmq\x05", DnBloatModel5, 0, "model"}, {"ffmq\x08", DnBloatSound, 0, ""}, {"ffmq\x04", DnBloatUnknown, 0, ""},
        {"ffmq\x07", DnBloatUnknown, 0, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(DnBloatGetType(u32(c.data.size()), c.data.data()), c.type) << c.data;
        EXPECT_EQ(DnBloatNeedsContext(u32(c.data.size()), c.data.data()), c.context) << c.data;
        TArray<u8> converted;
        s_calledConverter = {};
        // Fails only for images, whose stub returns false. The other stubs succeed if they receive
        // version 5, and types without a converter succeed too.
        EXPECT_EQ(DnBloatConvert(5, u32(c.data.size()), c.data.data(), converted, nullptr), c.type != DnBloatImage);
        EXPECT_EQ(s_calledConverter, c.converter) << c.data;
        EXPECT_TRUE(converted.IsEmpty());
    }
}
