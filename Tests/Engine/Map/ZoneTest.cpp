/*
 * Checks the geometry of zones and the plants that grow in them. A Zone gets its outline from
 * SetOutline; ContainsCircle works from that, while Classify needs the grid that BuildCover
 * derives from outline and map. The fixture adds terrain, a crop definition and a partition, then
 * lets Zones::FillCell grow one cell whose plants the tests inspect.
 */
#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Services/GridWalker.h"
#include "Practice/Ground.h"

#include <gtest/gtest.h>

// The area has the shape of an L. The digits are the expected Zone::Cover of each cell.
TEST(Zone, ClassifiesCellsAsInsideOutsideOrCrossed) {
    constexpr f32 cell = Zone::COVER_CELL;
    Zone zone;
    // In units of cells; corners at half cells put each edge through the middle of the cells it
    // crosses.
    std::vector<Vec2> outline = {{0.5f, 0.5f}, {0.5f, 5.5f}, {2.5f, 5.5f}, {2.5f, 2.5f}, {5.5f, 2.5f}, {5.5f, 0.5f}};
    for (Vec2& corner : outline)
        corner = corner * cell;
    zone.SetOutline(outline);
    zone.BuildCover({0, 0, 3072, 3072});
    const char* rows[] = {"11100000", "13100000", "13100000", "13111100", "13333100", "11111100"};  // larger y first
    // A rectangle excludes its upper bounds, so {column, row, column + 1, row + 1} is one cell.
    // Row 0 is the last string: `5 - row` turns the picture upside down.
    for (s32 row = 0; row < 6; ++row)
        for (s32 column = 0; column < 8; ++column)
            EXPECT_EQ(zone.Classify({column, row, column + 1, row + 1}),
                      rows[5 - row][column] - '0') << column << " " << row;
    // These four cells are the 3s in the second row from below. A single crossed or outside cell
    // in the rectangle would change the result.
    EXPECT_EQ(zone.Classify({1, 1, 5, 2}), Zone::INSIDE);
    EXPECT_EQ(zone.Classify({0, 0, 8, 8}), Zone::CROSSED);
    EXPECT_EQ(zone.Classify({20, 0, 28, 8}), Zone::OUTSIDE);

    // The centre is 1 cell from both the left side at 0.5 and the right side at 2.5, so 0.9 fits
    // and 1.1 doesn't. The third centre lies in the notch of the L, where even a tiny circle is
    // outside.
    EXPECT_TRUE(zone.ContainsCircle(Vec2{1.5f, 4} * cell, 0.9f * cell));
    EXPECT_FALSE(zone.ContainsCircle(Vec2{1.5f, 4} * cell, 1.1f * cell));
    EXPECT_FALSE(zone.ContainsCircle(Vec2{4, 4} * cell, 1));

    // The outline stays, but the cover is replaced by one for a map that doesn't overlap it.
    zone.BuildCover({-3072, -3072, 0, 0});
    EXPECT_EQ(zone.Classify({0, 0, 8, 8}), Zone::OUTSIDE) << "the area is outside the map";
}

// The tree of the area's edges rejects some circles that would fit inside the outline. The servers do the same.
TEST(Zone, NeverAcceptsCirclesThatDoNotFit) {
    Zone zone;
    const std::vector<Vec2> outline = {{0, 0}, {0, 900}, {300, 900}, {300, 300}, {900, 300}, {900, 0}};
    zone.SetOutline(outline);
    constexpr f32 radius = 50;
    u32 rejected = 0, contained = 0;
    for (f32 x = 5; x < 900; x += 10)
        for (f32 y = 5; y < 900; y += 10) {
            // The exact answer: the centre is inside and farther than the radius from every edge.
            // The modulo closes the outline from its last corner to the first.
            bool fits = PointInPolygon({x, y}, outline);
            for (size_t i = 0; i < outline.size(); ++i)
                fits &=
                    MathDistSqPointSegment2d({x, y}, outline[i], outline[(i + 1) % outline.size()]) > radius * radius;
            const bool isContained = zone.ContainsCircle({x, y}, radius);
            // The error may go one way only. A circle that fits may be rejected, but one that
            // doesn't fit must never be accepted.
            EXPECT_TRUE(fits || !isContained) << x << " " << y;
            contained += isContained;
            rejected += fits && !isContained;
        }
    // Shows that such rejections do occur, and the next line keeps them below a twentieth of the
    // accepted circles.
    EXPECT_GT(rejected, 0u);
    EXPECT_GT(contained, 20 * rejected);

    zone.SetOutline({{200, 200}, {200, 300}, {300, 300}, {300, 200}});
    zone.BuildCover({0, 0, 3072, 3072});
    EXPECT_EQ(zone.Classify({1, 1, 2, 2}), Zone::OUTSIDE) << "the area touches no side of its only cell";
}

TEST(ZnDefinition, ComputesLevelsAndFadeDistances) {
    // The level rises from 0 to 1 between 9.5 and 9.6. It is still 3 at 76.7, and 4 is the
    // highest, however large the radius.
    const struct { f32 radius; u32 level; } cases[] = {{9.5f, 0}, {9.6f, 1}, {19.2f, 2}, {76.7f, 3}, {100, 4},
                                                       {1000, 4}};
    for (const auto& c : cases)
        EXPECT_EQ(ZnDefLevelForRadius(c.radius), c.level) << c.radius;
    EXPECT_EQ(ZnDefFadeDistance(2, 0, 1), 6796);
    EXPECT_EQ(ZnDefFadeDistance(1, 2, 1), 2416);
    EXPECT_EQ(ZnDefFadeDistance(0, 0, 2), 7180);
}

// Grows a crop in a zone that covers the whole map.
class ZonePlantsTest : public testing::Test {
protected:
    static constexpr Rect RECT = {0, 0, 3072, 3072};
    static constexpr u32 LEVEL = 2;               // cells are 384 units wide
    // Returns the cell at column 2, row 2, which spans 768 to 1152 on both axes, or null if there
    // is none. The pointer belongs to `zones`, so the next call makes it invalid.
    const ZnCell* GrowPlants(const GroundFile& ground, u32 flags) {
        MsProgress progress;
        TArray<u8> bloated;
        EXPECT_TRUE(TrnDataBloat(RECT, GroundWrite(ground), progress, bloated));
        terrain = TrnImport(RECT, 0, {bloated.Data(), bloated.Count()}, {u"a", u"b"}, progress);
        crop = {{LEVEL, 1000, 24, 24, 1, 0, ZN_NOISE_CROP, {{u"x", flags, 1}}}};
        zones = std::make_unique<Zones>(RECT);
        Zone& zone = *zones->list.emplace_back(std::make_unique<Zone>());
        // The zone keeps a pointer to the fixture's crop, which therefore has to outlive the
        // zones. The order of the members ensures that.
        zone.definition = &crop;
        zone.SetOutline({{0, 0}, {0, 3072}, {3072, 3072}, {3072, 0}});
        zone.BuildCover(RECT);
        // The zone must have its outline before it enters the partition, since its bounds come
        // from there. FillCell comes last because it needs everything above.
        zones->partition.Update(zone, zone.Bounds());
        zones->FillCell(*terrain, LEVEL, 2, 2, false);
        return zones->levels[LEVEL].Find(2, 2);
    }
    TrnPtr terrain;
    ZnDefinition crop;
    std::unique_ptr<Zones> zones;
};

TEST_F(ZonePlantsTest, PlantsOnlyDependOnGroundBelowThem) {
    constexpr u8 bare = 0x2;
    GroundFile ground = {RECT, [](const Vec2&) { return -100.f; }, nullptr, nullptr, {0, 1}, {0, bare}};
    const auto getUsedSlots = [&](f32 bareStartX) {
        // Texture 1, the bare one, starts at bareStartX. The value is captured by copy because the
        // function stays in `ground` after this lambda returns.
        ground.texture = [=](const Vec2& position) { return u8(position.x >= bareStartX); };
        const ZnCell* cell = GrowPlants(ground, 0);
        return cell ? cell->usedSlots : 0;
    };
    // The plant in the first slot touches the edge of the terrain cell that ends at 1152.
    EXPECT_EQ(getUsedSlots(10'000), 31u);
    // With 96 units of good ground beyond the cell the first plant remains. When the bare ground
    // begins right at 1152, it must disappear.
    EXPECT_EQ(getUsedSlots(1152 + 96) & 1, 1u);
    EXPECT_EQ(getUsedSlots(1152) & 1, 0u);
}

TEST_F(ZonePlantsTest, TiltingPlantsFollowGroundNormal) {
    const auto height = [](const Vec2& position) { return -100 - position.x / 2 - position.y / 4; };
    const GroundFile ground = {RECT, height, [](const Vec2&) { return u8(0); }, nullptr, {0}, {0}};
    // Up is negative z. The ground rises by 1/2 per unit of x and 1/4 per unit of y, which gives
    // this direction before normalising.
    const Vec3 normal = Vec3Normalize({-0.5f, -0.25f, -1});
    for (u32 flags : {u32(ZN_TILTS), u32(ZN_TILTS_A_LITTLE), 0u}) {
        const f32 tilt = flags == ZN_TILTS ? 1 : flags ? 0.35f : 0;
        // Blends straight up, (0, 0, -1), with the normal: a tilt of 1 gives the normal, 0 gives
        // straight up, and 0.35 lies between.
        const Vec3 up = Vec3Normalize(normal * tilt + Vec3{0, 0, tilt - 1});
        const ZnCell* cell = GrowPlants(ground, flags);
        ASSERT_TRUE(cell);
        for (const ZnPlant& plant : cell->plants) {
            f32 rows[3][4];                       // the matrix that the model is drawn with
            ModelBuildMatrix(plant.position, plant.forward, plant.up, 1, rows);
            // The negated third column is where the model's up axis points after drawing. A cosine
            // of 0.999 allows about 2.5 degrees.
            EXPECT_GT(Vec3Dot(Vec3{-rows[0][2], -rows[1][2], -rows[2][2]}, up), 0.999f) << flags;
        }
    }
}
