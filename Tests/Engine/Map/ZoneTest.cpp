#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Services/GridWalker.h"
#include "Practice/Ground.h"

#include <gtest/gtest.h>

// An L that covers cells of 192 units: wide below, narrow above
TEST(Zone, KnowsTheCellsThatItCovers) {
    constexpr f32 cell = Zone::COVER_CELL;
    Zone zone;
    std::vector<Vec2> outline = {{0.5f, 0.5f}, {0.5f, 5.5f}, {2.5f, 5.5f}, {2.5f, 2.5f}, {5.5f, 2.5f}, {5.5f, 0.5f}};
    for (Vec2& corner : outline)
        corner = corner * cell;
    zone.SetOutline(outline);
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

// As the servers have it, who ask the tree and not the outline
TEST(Zone, RefusesSomeRoomAtItsInwardCorners) {
    Zone zone;
    const std::vector<Vec2> outline = {{0, 0}, {0, 900}, {300, 900}, {300, 300}, {900, 300}, {900, 0}};
    zone.SetOutline(outline);
    constexpr f32 radius = 50;
    u32 refused = 0, contained = 0;
    for (f32 x = 5; x < 900; x += 10)
        for (f32 y = 5; y < 900; y += 10) {
            bool fits = PointInPolygon({x, y}, outline);
            for (size_t i = 0; i < outline.size(); ++i)
                fits &=
                    MathDistSqPointSegment2d({x, y}, outline[i], outline[(i + 1) % outline.size()]) > radius * radius;
            const bool isContained = zone.ContainsCircle({x, y}, radius);
            EXPECT_TRUE(fits || !isContained) << x << " " << y;
            contained += isContained;
            refused += fits && !isContained;
        }
    EXPECT_GT(refused, 0u);
    EXPECT_GT(contained, 20 * refused);

    zone.SetOutline({{200, 200}, {200, 300}, {300, 300}, {300, 200}});
    zone.BuildCover({0, 0, 3072, 3072});
    EXPECT_EQ(zone.Classify({1, 1, 2, 2}), Zone::OUTSIDE) << "it touches no side of its only cell";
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

// A field on one square of ground
class ZnZonePop : public testing::Test {
protected:
    static constexpr Rect RECT = {0, 0, 3072, 3072};
    static constexpr u32 LEVEL = 2;               // cells of 384 units
    const ZnCell* Grow(const GroundFile& ground, u32 flags) {
        MsProgress progress;
        TArray<u8> bloated;
        EXPECT_TRUE(TrnDataBloat(RECT, GroundWrite(ground), progress, bloated));
        terrain = TrnImport(RECT, 0, {bloated.Data(), bloated.Count()}, {u"a", u"b"}, progress);
        crop = {{LEVEL, 1000, 24, 24, 1, 0, ZN_NOISE_CROP, {{u"x", flags, 1}}}};
        zones = std::make_unique<Zones>(RECT);
        Zone& zone = *zones->list.emplace_back(std::make_unique<Zone>());
        zone.definition = &crop;
        zone.SetOutline({{0, 0}, {0, 3072}, {3072, 3072}, {3072, 0}});
        zone.BuildCover(RECT);
        zones->partition.Update(zone, zone.Bounds());
        zones->FillCell(*terrain, LEVEL, 2, 2, false);
        return zones->levels[LEVEL].Find(2, 2);
    }
    TrnPtr terrain;
    ZnDefinition crop;
    std::unique_ptr<Zones> zones;
};

TEST_F(ZnZonePop, OnlyTheGroundUnderAPlantHasToSuitIt) {
    constexpr u8 bare = 0x2;
    GroundFile ground = {RECT, [](const Vec2&) { return -100.f; }, nullptr, nullptr, {0, 1}, {0, bare}};
    const auto grows = [&](f32 bareFrom) {
        ground.texture = [=](const Vec2& at) { return u8(at.x >= bareFrom); };
        const ZnCell* cell = Grow(ground, 0);
        return cell ? cell->slots : 0;
    };
    // The first one touches the edge of the cell of the ground that ends at 1152.
    EXPECT_EQ(grows(10'000), 31u);
    EXPECT_EQ(grows(1152 + 96) & 1, 1u);
    EXPECT_EQ(grows(1152) & 1, 0u);
}

TEST_F(ZnZonePop, WhatFollowsTheGroundStandsOutFromIt) {
    const auto height = [](const Vec2& at) { return -100 - at.x / 2 - at.y / 4; };
    const GroundFile ground = {RECT, height, [](const Vec2&) { return u8(0); }, nullptr, {0}, {0}};
    const Vec3 normal = Vec3Normalize({-0.5f, -0.25f, -1});
    for (u32 flags : {u32(ZN_TILTS), u32(ZN_TILTS_A_LITTLE), 0u}) {
        const f32 share = flags == ZN_TILTS ? 1 : flags ? 0.35f : 0;
        const Vec3 up = Vec3Normalize(normal * share + Vec3{0, 0, share - 1});
        const ZnCell* cell = Grow(ground, flags);
        ASSERT_TRUE(cell);
        for (const ZnPlant& plant : cell->plants) {
            f32 rows[3][4];                       // as it is drawn; a model stands on its x and y
            ModelBuildMatrix(plant.position, plant.forward, plant.up, 1, rows);
            EXPECT_GT(Vec3Dot(Vec3{-rows[0][2], -rows[1][2], -rows[2][2]}, up), 0.999f) << flags;
        }
    }
}
