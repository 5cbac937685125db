#include "Engine/Services/GridWalker.h"

#include <gtest/gtest.h>

TEST(GridWalker, VisitsCellsAlongSegment) {
    // There are three columns and rows, each 10 units wide. Row 0 is at the largest y.
    const struct { Vec2 from, to; const char* cells; } cases[] = {
        {{5, 25}, {25, 25}, "00 10 20 "},
        {{5, 25}, {5, 5}, "00 01 02 "},
        {{25, 5}, {5, 24}, "22 12 11 01 00 "},
        {{5, 25}, {7, 27}, "00 "},
        {{5, 25}, {5, 25}, "00 "},
        {{-10, 15}, {45, 15}, "01 11 21 "},       // crosses the whole grid
        {{30, 15}, {1, 15}, "21 11 01 "},         // the right edge is outside the grid
        {{-10, 15}, {-5, 15}, ""},
        {{-10, 15}, {-10, 15}, ""},
        {{-10, 15}, {-20, 15}, ""},
        {{0, 30}, {30, 0}, "00 01 11 12 22 "},    // diagonals through corners change the row first
    };
    for (const auto& c : cases) {
        GridWalker walker({0, 0, 30, 30}, 3, 3);
        std::string cells;
        for (bool isInside = walker.StartSegment(c.from, c.to); isInside; isInside = walker.Step())
            cells += std::to_string(walker.column) + std::to_string(walker.row) + " ";
        EXPECT_EQ(cells, c.cells) << c.from.x << "," << c.from.y;
    }
}

TEST(GridWalker, StaysInClippedCells) {
    GridWalker walker({0, 0, 100, 100}, 10, 10);
    u32 steps = 0;
    for (bool isInside = walker.StartClipped({25, 55}, {1, 0}, {20, 50, 61, 60}); isInside; isInside = walker.Step())
        ++steps;
    EXPECT_EQ(steps, 5u);
    EXPECT_FALSE(walker.StartClipped({5, 5}, {1, 0}, {20, 50, 61, 60}));
    // A ray that starts outside enters the grid at the nearest border.
    ASSERT_TRUE(walker.StartClipped({-25, 55}, {1, 0}, {0, 0, 100, 100}));
    EXPECT_EQ(walker.column, 0u);
}

TEST(Polygon, ComputesWindingAndBoundingCircle) {
    const std::vector<Vec2> square = {{0, 0}, {100, 0}, {100, 100}, {0, 100}};
    EXPECT_EQ(PolygonWinding({50, 50}, square), 1);
    EXPECT_EQ(PolygonWinding({50, 50}, {square.rbegin(), square.rend()}), -1);
    EXPECT_FALSE(PointInPolygon({150, 50}, square));
    EXPECT_FALSE(PointInPolygon({50, 50}, {}));
    // The intermediate products of large polygons exceed 32-bit integers.
    const std::vector<Vec2> large = {{-60'000, -60'000}, {60'000, -60'000}, {60'000, 60'000}, {-60'000, 60'000}};
    EXPECT_TRUE(PointInPolygon({50'000, 50'000}, large));
    Vec2 centre;
    f32 squaredRadius;
    PolygonBoundingCircle({{0, 0}, {2, 0}, {2, 2}, {0, 2}}, centre, squaredRadius);
    EXPECT_EQ(centre, (Vec2{1, 1}));
    EXPECT_FLOAT_EQ(squaredRadius, 2);
}
