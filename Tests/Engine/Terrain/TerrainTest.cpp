#include "Base/rtl/Random.h"
#include "Engine/Map/MapParams.h"
#include "Engine/Terrain/TrnInt.h"
#include "Practice/Ground.h"

#include <gtest/gtest.h>
#include <set>

namespace {

constexpr Rect RECT = {-3072, -3072, 3072, 0};

TArray<u8> Bloated(const GroundFile& ground) {
    MsProgress progress;
    TArray<u8> out;
    EXPECT_TRUE(TrnDataBloat(ground.rect, GroundWrite(ground), progress, out));
    return out;
}
TrnPtr Import(const GroundFile& ground, u32 flags = 0, const MapNames& names = {}) {
    MsProgress progress;
    return TrnImport(ground.rect, flags, Bloated(ground), names, progress);
}

// Rises by 1 in 4 towards the larger x, through height 0 at x = 0
f32 Ramp(const Vec2& p) { return -p.x / 4; }

// "1 0110" as bytes
std::vector<u8> Bits(const std::string& text) {
    std::vector<u8> bytes;
    u32 count = 0;
    for (char c : text)
        if (c != ' ') {
            if (count % 8 == 0)
                bytes.push_back(0);
            bytes.back() |= u8((c == '1') << (7 - count++ % 8));
        }
    return bytes;
}

} // namespace

TEST(TrnCodec, HeightsComeFromShortAndLongCodes) {
    const std::string fields = "0000000001100000 0010  1111111111111110 0011";        // 96 + 3 bits; -2 + 4 bits
    const auto table = [](const char* ones) {                   // counts of 2 bits: these of 1 bit, and two of 10
        return std::string("00000001 ") + ones + std::string(16, '0') + " 10 " + std::string(16, '0') +
               " 1000000000 1000000010 1111111111 ";
    };
    const std::string zeros(15, '0'), two = " 1000000000 ", escape = " 1000000001 ";
    // The first block's first column is 100, 2, 1, 3.
    std::string blocks = "100 000" + two + "000" + escape + "0011 000" + escape + "0101 000";
    for (u32 i = 1; i < 64; ++i)
        blocks += "111" + zeros;
    const std::vector<u8> good = Bits(fields + table("01") + blocks);
    TrnHeightTile tile;
    TrnBitStore store(good);
    ASSERT_TRUE(TrnCodecHeightDecode(store, tile));
    EXPECT_EQ(store.ConsumedBytes(), good.size());
    EXPECT_EQ((std::array{tile[0], tile[32], tile[64], tile[96], tile[3], tile[4], tile.back()}),
              (std::array<f32, 7>{97, 99, 99, 105, 97, 103, 103}));

    for (const std::vector<u8>& bad : {Bits(fields + table("10") + blocks), Bits(fields + "00011111" + blocks),
                                       std::vector(good.begin(), good.end() - 9)}) {
        TrnBitStore damaged(bad);
        EXPECT_FALSE(TrnCodecHeightDecode(damaged, tile));
    }
}

TEST(TrnCodec, ShadowsAreRuns) {
    TrnShadowMask mask{}, back;
    std::fill_n(mask.begin() + 18, 254 + 3, 1);
    std::vector<u8> packed = TrnShadowEncode(mask);
    EXPECT_EQ(std::vector(packed.begin(), packed.begin() + 8), (std::vector<u8>{18, 254, 0, 3, 255, 15, 255, 18}));
    ASSERT_TRUE(TrnShadowDecode(packed, back));
    EXPECT_EQ(back, mask);
    ++packed.back();
    EXPECT_FALSE(TrnShadowDecode(packed, back)) << "a run beyond the row";
    packed.pop_back();
    EXPECT_FALSE(TrnShadowDecode(packed, back));
}

TEST(TrnDxt, LayersCoverByTheirWeights) {
    constexpr u16 RED = 0xF800, GREEN = 0x07E0;
    const TrnLayerBlock red = {0, {RED, 0, 0}}, green = {~u64(0), {GREEN, 0, 0x1B}}, firstRow = {0xFFFF, {GREEN, 0, 0}};
    const auto over = [&](const TrnLayerBlock& top) { return TrnDxtComposite(std::array{&red, &top}); };
    EXPECT_EQ(over(green), green.color);
    EXPECT_EQ(over({0, green.color}), red.color);
    EXPECT_EQ(over(firstRow), (TrnDxtBlock{RED, GREEN, 0x55}));
    EXPECT_EQ(over(TrnDxtRotate(firstRow)), (TrnDxtBlock{RED, GREEN, 0x55000000}));
    EXPECT_EQ(over({~u64(0), {GREEN, RED, ~0u}}), (TrnDxtBlock{RED, GREEN, 0xAAAAAAAA})) << "nothing turns transparent";
    EXPECT_EQ(TrnDxtHalve({red.color, firstRow.color, red.color, red.color}), (TrnDxtBlock{RED, GREEN, 0x5050}));
}

TEST(TrnTable, NumbersAndOrder) {
    EXPECT_EQ(TrnTableVertexIndex({0, 0}), 1);
    EXPECT_EQ(TrnTableVertexIndex({32, 32}), 3);
    EXPECT_EQ(TrnTableVertexIndex({16, 16}), 4);
    std::vector<TrnNode> cells;
    TrnMesh::Full().Walk([&](const TrnNode& node) { return node.size > 1 || (cells.push_back(node), false); },
                         [](const TrnTriangle&) {});
    ASSERT_EQ(cells.size(), 1024u);
    EXPECT_EQ(cells[0].Point(0, 0), (TrnPoint{0, 15}));
    for (size_t i = 0; i < cells.size(); ++i) {
        const TrnNode &a = cells[i], &b = cells[(i + 1) % cells.size()];
        EXPECT_EQ(std::abs(a.x - b.x) + std::abs(a.y - b.y), 1) << i;
    }
}

// Without cracks every edge inside two chunks is run through once in each direction.
TEST(TrnMesh, NeighboursJoinWithoutCracks) {
    for (u32 seed = 1; seed <= 40; ++seed) {
        CRandomLcg random(seed * 7919);
        TrnSplits splits[2];
        for (TrnSplits& each : splits)
            for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n)
                each[n] = (n == 0 || each[(n - 1) / 4]) && random.NextFloat() < 0.6f;
        TrnMesh meshes[2] = {TrnMesh::Full(), TrnMesh::Full()};
        for (u32 turn = 0; turn < 12; ++turn) {
            const u32 side = turn % 2 ? TRN_WEST : TRN_EAST;
            TrnBorders asked{};
            asked[side] = meshes[1 - turn % 2].Borders()[TrnOppositeSide(side)];
            meshes[turn % 2] = TrnMesh(splits[turn % 2], asked);
        }
        std::set<std::array<s32, 4>> edges;
        s32 twiceTheArea = 0;
        for (s32 chunk : {0, 1})
            meshes[chunk].Walk([](const TrnNode&) { return true; }, [&](const TrnTriangle& t) {
                const TrnPoint p[] = {t.apex, t.first, t.second, t.apex};
                for (u32 i = 0; i < 3; ++i) {
                    edges.insert({32 * chunk + p[i].x, p[i].y, 32 * chunk + p[i + 1].x, p[i + 1].y});
                    twiceTheArea += p[i].x * p[i + 1].y - p[i].y * p[i + 1].x;
                }
            });
        EXPECT_EQ(twiceTheArea, 2 * 64 * 32);
        for (const auto& [x0, y0, x1, y1] : edges)
            ASSERT_TRUE(edges.contains({x1, y1, x0, y0}) || (x0 == x1 && x0 % 64 == 0) || (y0 == y1 && y0 % 32 == 0))
                << seed << ": " << x0 << "," << y0 << " to " << x1 << "," << y1;
    }
    EXPECT_EQ(TrnMesh(TrnSplits(0x1F), {}).BuildIndices().size(), 16u * 6) << "leaves of one size need no more";
}

TEST(TrnMesh, RoughAndNearGroundIsFiner) {
    const TrnPtr terrain = Import({RECT, [](const Vec2& p) {
        return p.x < 96 ? Ramp(p) : -300 * std::sin(p.x / 150) * std::sin(p.y / 170);
    }});
    const auto splits = [&](u32 column, f32 distance) {
        return TrnChunkRefine(terrain->map, {column, 0}, TrnComputeRoughness(terrain->map, {column, 0}),
                              {0, distance, 0}, 1)
            .count();
    };
    EXPECT_EQ(splits(0, 100), 0u) << "a plane";
    EXPECT_GT(splits(1, 3000), splits(1, 14'000));
}

TEST(TrnData, WhatIsShippedComesOut) {
    GroundFile ground = {RECT, Ramp, [](const Vec2& p) { return u8(p.x > 2000 ? 9 : p.x > 0); }};
    ground.surfaceKinds = {4, 0x4A};
    const TrnPtr terrain = Import(ground, MAP_FLAG_SHINE, {u"shine", u"first", u"second", u"third"});
    ASSERT_TRUE(terrain);
    EXPECT_EQ(TrnHeightAt(*terrain, 40, 7), -8 * 24);
    EXPECT_EQ(TrnHeightAt(*terrain, 64, 32), TrnHeightAt(*terrain, 63, 31));
    EXPECT_EQ(TrnMapSurfaceKindAt(*terrain, 40, 7), 0x4Au);
    EXPECT_EQ(TrnMapSurfaceKindAt(*terrain, 60, 7), 4u) << "a texture that isn't there";
    EXPECT_EQ(TrnMapGetSurfaceKinds(*terrain).size(), 3u);
    const TrnPtr shaded = Import({RECT, [](const Vec2& p) { return p.x; }});
    EXPECT_GT(terrain->map.intensities.At(9, 9), 250) << "towards the sun";
    EXPECT_EQ(shaded->map.intensities.At(9, 9), 0);
}

TEST(TrnData, DamageIsRefused) {
    const TArray<u8> shipped = GroundWrite({RECT, Ramp}), good = Bloated({RECT, Ramp});
    MsProgress progress;
    const auto bloats = [&](std::span<const u8> data, const Rect& rect = RECT) {
        TArray<u8> out;
        return TrnDataBloat(rect, data, progress, out);
    };
    EXPECT_FALSE(bloats(shipped, {0, 0, 3072, 3072}));
    EXPECT_FALSE(TrnImport({0, 0, 3072, 3072}, 0, good, {}, progress));
    for (u32 size = 0; size < shipped.Count(); size += 37)
        EXPECT_FALSE(bloats({shipped.Data(), size})) << size;
    for (u32 size = 0; size < good.Count(); size += 101)
        EXPECT_FALSE(TrnImport(RECT, 0, {good.Data(), size}, {}, progress)) << size;
    // The signature, the version, a tag, the columns, the angle, a height
    for (u32 at : {0, 4, 8, 13, 28, 47}) {
        TArray<u8> bad = good;
        bad[at] = 0xFF;
        EXPECT_FALSE(TrnImport(RECT, 0, bad, {}, progress)) << at;
    }
}

TEST(TrnQuery, AltitudeIsTheHighestUnderADisc) {
    const TrnPtr ramp = Import({RECT, Ramp}), floored = Import({RECT, Ramp}, MAP_FLAG_GROUND_FLOOR);
    const struct { const TrnPtr& terrain; Vec2 at; f32 radius; bool isFound; f32 altitude; } cases[] = {
        {ramp, {410, -510}, 0, true, -102.75f}, {ramp, {410, -510}, 10, true, -105},
        {ramp, {-100, -510}, 500, true, -100},  {ramp, {-400, -510}, 4, true, 99},
        {floored, {-400, -510}, 4, true, 0},    {ramp, {0, 50}, 10, false, 0},
        {floored, {0, 50}, 10, false, 0},       {ramp, {NAN, 0}, 10, false, 0}};
    for (const auto& c : cases) {
        f32 altitude = 1;
        EXPECT_EQ(TrnQueryAltitude(*c.terrain, c.at, c.radius, &altitude), c.isFound) << c.at.x;
        EXPECT_NEAR(altitude, c.altitude, 0.01f) << c.at.x << ", " << c.radius;
    }
    Vec3 normal;
    TrnQueryAltitude(*ramp, {410, -510}, 50, nullptr, &normal);
    for (const Vec3& n : {normal, TrnQueryNormal(*ramp, {410, -510}), TrnQueryNormalDisc(*ramp, {410, -510}, 300)})
        EXPECT_LT(Vec3Length(n - Vec3Normalize({-1, 0, -4})), 0.001f);
}

TEST(TrnQuery, RaysHitTheGroundFromAbove) {
    const TrnPtr ramp = Import({RECT, Ramp}), floored = Import({RECT, Ramp}, MAP_FLAG_GROUND_FLOOR);
    const struct { const TrnPtr& terrain; Vec3 from, direction; f32 distance; } cases[] = {
        {ramp, {400, -500, -300}, {0, 0, 1}, 200},     {ramp, {384, -480, -300}, {0, 0, 1}, 204},
        {ramp, {-5000, -500, -200}, {1, 0, 0}, 5800},  {ramp, {400, -500, 300}, {0, 0, -1}, 0},
        {ramp, {-400, -500, -300}, {0, 0, 1}, 400},    {floored, {-400, -500, -300}, {0, 0, 1}, 300},
        {floored, {-400, 500, -300}, {0, 0, 1}, 0},    {ramp, {400, -500, -50'000}, {0, 0, 1}, 0},
        {ramp, {-1e-5f, -1500, -300}, {0, 0.6f, 0.8f}, 375},        // along the line between two cells
        {ramp, {3071.99f, -0.01f, -1000}, {0, 0, 1}, 256}};         // beside the map's edge
    for (const auto& c : cases) {
        f32 distance = 1e6f;
        EXPECT_NEAR(TrnIntersectRay(*c.terrain, c.from, c.direction, distance) ? distance : 0, c.distance, 0.1f)
            << c.from.x;
    }
}

TEST(TrnQuery, VerticesOfPointsAndRectangles) {
    const TrnPtr terrain = TrnCreateDefault(RECT, 0);
    TrnVertex vertex;
    EXPECT_TRUE(TrnQueryNearestVertex(*terrain, {-3072 - 47, -100}, vertex));
    EXPECT_EQ(vertex, (TrnVertex{0, 1}));
    EXPECT_FALSE(TrnQueryNearestVertex(*terrain, {3072 + 49, -100}, vertex));
    const Rect corner = {2700, -400, 3300, 200};
    EXPECT_EQ(TrnQueryVertexRect(*terrain, corner, 1).range, (TrnRange{60, 0, 65, 5}));
    EXPECT_EQ(TrnQueryVertexRect(*terrain, corner, 8).range, (TrnRange{56, 0, 64, 8}));
    EXPECT_EQ(TrnQueryVertexRect(*terrain, corner, 1).size, (TrnVertex{7, 7}));
    EXPECT_TRUE(TrnQueryVertexRect(*terrain, {5000, 0, 6000, 100}, 1).range.IsEmpty());
}

TEST(TrnLight, FollowsIntensitiesAndShadows) {
    TrnMap map({0, 0}, {32, 32});
    map.Vertices().ForEach([&](u32 column, u32 row) { map.intensities.At(column, row) = column ? 255 : 0; });
    map.shadows.At(0, 0).darkCells[0] = 0x20;                   // cell 2, 0
    TrnShadowMask mask{};
    mask[(8 + 20) * TRN_SHADOW_SIDE + 8 + 20] = 1;
    std::vector<u8> light(256 * 256);
    TrnLightRender(map, {0, 0}, &mask, 0, 0, 32, light);
    const auto at = [&](u32 x, u32 y) { return int(light[y * 256 + x]); };
    EXPECT_EQ((std::array{at(1, 0), at(4, 4), at(7, 7), at(16, 3), at(24, 3), at(20, 20), at(21, 20), at(21, 21)}),
              (std::array{32, 128, 223, 0, 255, 191, 223, 239}));
}

TEST(TrnBlend, CornersFindTheirPieces) {
    TrnMap map({0, 0}, {32, 32});
    map.priorities = {5, 1, 9, 7};
    map.variations.At(0, 0) = 2;
    const struct { std::array<u8, 4> layers; std::vector<u32> parts; } cases[] = {      // layer, corners, ...
        {{0, 0, 0, 0}, {0, 5}}, {{0, 1, 1, 0}, {1, 5, 0, 9}}, {{2, 0, 1, 0}, {1, 5, 0, 10, 2, 1}},
        {{0, 1, 2, 3}, {1, 5, 0, 1, 3, 8}}};
    for (const auto& c : cases) {
        for (u32 k = 0; k < 4; ++k)
            map.textures.At(k % 2, k / 2) = c.layers[k];
        const TrnCellCover cover = TrnGetChunkCover(map, {0, 0})[0];
        std::vector<u32> parts;
        for (u32 i = 0; i < cover.count; ++i)
            parts.insert(parts.end(), {cover.parts[i].layer, cover.parts[i].corners});
        EXPECT_EQ(parts, c.parts);
    }
    for (u32 corners = 1; corners < 16; ++corners) {
        u32 covered = 0;
        for (const TrnQuadrant& piece : TrnGetQuadrants(corners))
            for (u32 k = 0; k < 4; ++k)
                covered |= (TRN_CORNERS_OF_QUADRANT[piece.quadrant] >> k & 1) << (piece.isRotated ? 3 - k : k);
        EXPECT_EQ(covered, corners);
    }
}

TEST(TrnDxt, DistantGroundKeepsItsBrightness) {
    const auto mean = [](const std::vector<TrnDxtBlock>& blocks) {
        Vec3 sum;
        for (const TrnDxtBlock& block : blocks)
            for (u32 i = 0; i < 16; ++i) {
                constexpr f32 shares[] = {0, 1, 1 / 3.f, 2 / 3.f};              // of the second colour
                const f32 t = shares[block.indices >> 2 * i & 3];
                const auto color = [](u16 c) {
                    return Vec3{f32(c >> 11) / 31, f32(c >> 5 & 63) / 63, f32(c & 31) / 31};
                };
                sum += color(block.color0) * (1 - t) + color(block.color1) * t;
            }
        return sum * (1 / (16.f * f32(blocks.size())));
    };
    CRandomLcg random(3);
    u32 side = 32;
    std::vector<TrnDxtBlock> blocks(side * side);
    for (TrnDxtBlock& block : blocks)             // like grass
        block = {u16((10 + random.NextU32() % 3) << 11 | (26 + random.NextU32() % 6) << 5 | 6),
                 u16((7 + random.NextU32() % 3) << 11 | (19 + random.NextU32() % 6) << 5 | 4),
                 random.NextU32() ^ random.NextU32() << 16};
    const Vec3 near = mean(blocks);
    for (; side > 1; side /= 2) {
        std::vector<TrnDxtBlock> smaller;
        for (u32 y = 0; y < side; y += 2)
            for (u32 x = 0; x < side; x += 2) {
                const auto* at = &blocks[y * side + x];
                smaller.push_back(TrnDxtHalve({at[0], at[1], at[side], at[side + 1]}));
            }
        blocks = smaller;
    }
    const Vec3 far = mean(blocks);
    EXPECT_NEAR(far.x, near.x, 0.03f);
    EXPECT_NEAR(far.y, near.y, 0.03f);
    EXPECT_NEAR(far.z, near.z, 0.03f);
}
