#include "Game/Const/ConstColor.h"

static void ExpectNear(const ColorTransform& a, const ColorTransform& b, const char* what) {
    EXPECT_NEAR(a.brightness, b.brightness, 1e-5) << what;
    EXPECT_NEAR(a.contrast, b.contrast, 1e-5) << what;
    EXPECT_NEAR(a.hue, b.hue, 1e-5) << what;
    EXPECT_NEAR(a.saturation, b.saturation, 1e-5) << what;
    EXPECT_NEAR(a.lightness, b.lightness, 1e-5) << what;
}

TEST(ConstColor, TransformsComeFromAllTheirForms) {
    ExpectNear(ConstItemColorTransform(57400, 0, 0), {0, 1, 0, 0.99987f, 1}, "packed");
    ExpectNear(ConstColorTabardByteTransform(0x3F), {0.7f, 1, 0.96f, 1, 0.5f}, "cape");
    ExpectNear(ConstColorFromDyeBytes({{0, 128, 128, 64, 128}}), {-0.50196f, 2, 3.141593f, 1, 1}, "dye");
    ExpectNear(ConstColorGadgetAdjust(0xCE, 10, 0xF6), {0, 1, 3.141593f, 1.1f, 0.9f}, "gadget");
}

TEST(ConstColor, DyesLookLikeTheirNames) {
    constexpr u32 blue = 2, red = 5;
    const Color32 look = ConstColorDyeBytesToRgb(ConstItemGetDyeColor(0, blue));
    EXPECT_GT(look.b, 2 * look.g);
    EXPECT_GT(look.g, look.r);
    const f32 mixed = ConstItemColorDyeTransform(blue | red << 4, 0).hue / TURN;
    EXPECT_TRUE(mixed > 0.7f && mixed < 0.95f) << mixed << " of a turn is no purple";
}

// Dye words come with the data of items, from a server.
TEST(ConstColor, AnyDyeWordIsGoodForSomething) {
    for (u32 word : {0u, 14u, 15u, 0xE0u, 0xFFu, 0xFFFFFFFFu})
        EXPECT_EQ(ConstItemColorTransform(word, ITEM_IS_DYED, 99), ColorTransform()) << word;
    EXPECT_NE(ConstItemColorTransform(0x21, ITEM_IS_DYED, 0), ColorTransform());
}
