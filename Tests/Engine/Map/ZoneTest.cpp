#include "Engine/Map/ZnInt.h"

#include <gtest/gtest.h>

// An L that covers cells of 192 units: wide below, narrow above
TEST(Zone, KnowsTheCellsThatItCovers) {
    constexpr f32 cell = Zone::COVER_CELL;
    Zone zone;
    for (const Vec2& corner : {Vec2{0.5f, 0.5f}, {5.5f, 0.5f}, {5.5f, 2.5f}, {2.5f, 2.5f}, {2.5f, 5.5f}, {0.5f, 5.5f}})
        zone.outline.push_back(corner * cell);
    zone.BuildCover({0, 0, 3072, 3072});
    const char* rows[] = {"11100000", "13100000", "13100000", "13111100", "13333100", "11111100"};  // larger y first
    for (s32 row = 0; row < 6; ++row)
        for (s32 column = 0; column < 8; ++column)
            EXPECT_EQ(zone.Classify({column, row, column + 1, row + 1}),
                      rows[5 - row][column] - '0') << column << " " << row;
    EXPECT_EQ(zone.Classify({1, 1, 5, 2}), Zone::INSIDE);
    EXPECT_EQ(zone.Classify({0, 0, 8, 8}), Zone::CROSSED);
    EXPECT_EQ(zone.Classify({20, 0, 28, 8}), Zone::OUTSIDE);

    EXPECT_TRUE(zone.ContainsCircle(Vec2{1.5f, 4} * cell, 0.9f * cell));
    EXPECT_FALSE(zone.ContainsCircle(Vec2{1.5f, 4} * cell, 1.1f * cell));
    EXPECT_FALSE(zone.ContainsCircle(Vec2{4, 4} * cell, 1));

    zone.BuildCover({-3072, -3072, 0, 0});
    EXPECT_EQ(zone.Classify({0, 0, 8, 8}), Zone::OUTSIDE) << "it lies beside the map";
}

TEST(ZnDefinition, LargerPlantsAreSeenFarther) {
    const struct { f32 radius; u32 level; } cases[] = {{9.5f, 0}, {9.6f, 1}, {19.2f, 2}, {76.7f, 3}, {100, 4},
                                                       {1000, 4}};
    for (const auto& each : cases)
        EXPECT_EQ(ZnDefLevelForRadius(each.radius), each.level) << each.radius;
    EXPECT_EQ(ZnDefFadeDistance(2, 0, 1), 6796);
    EXPECT_EQ(ZnDefFadeDistance(1, 2, 1), 2416);
    EXPECT_EQ(ZnDefFadeDistance(0, 0, 2), 7180);
}
