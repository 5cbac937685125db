/*
 * Tests the terrain code without drawing: decoding and import of map data, texture blocks, meshes,
 * light, blending and queries. Where a test needs a whole terrain, ground described by functions
 * passes through GroundWrite, TrnDataBloat and TrnImport; the others build bits, masks, splits or
 * a TrnMap by hand, so that expected values can be worked out on paper. Vertices are 96 units
 * apart, 32 cells make up the side of a chunk, and rows count from the largest y downwards. World
 * z points down, so a higher place has a smaller z.
 */
#include "Base/rtl/Random.h"
#include "Engine/Map/MapParams.h"
#include "Engine/Terrain/TrnInt.h"
#include "Practice/Ground.h"

#include <gtest/gtest.h>
#include <set>

namespace {

// Two chunks side by side, meeting at x = 0. Column 0 is at x = -3072, column 32 at x = 0, and row
// 0 at y = 0.
constexpr Rect RECT = {-3072, -3072, 3072, 0};

TArray<u8> Bloat(const GroundFile& ground) {
    MsProgress progress;
    TArray<u8> bloated;
    // EXPECT rather than ASSERT, because ASSERT can't be used in a function that returns a value.
    // After a failure the test goes on with whatever is in `bloated`.
    EXPECT_TRUE(TrnDataBloat(ground.rect, GroundWrite(ground), progress, bloated));
    return bloated;
}
TrnPtr Import(const GroundFile& ground, u32 flags = 0, const MapNames& names = {}) {
    MsProgress progress;
    return TrnImport(ground.rect, flags, Bloat(ground), names, progress);
}

// Rises by 1 in 4 towards the larger x. The height is 0 at x = 0.
f32 Ramp(const Vec2& p) { return -p.x / 4; }

// Converts text such as "1 0110" to bytes.
std::vector<u8> ParseBits(const std::string& text) {
    // The first digit becomes the highest bit of a byte, spaces don't count, and the last byte is
    // filled up with zeros: "1 0110" gives 10110000, or 0xB0.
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

TEST(TrnCodec, DecodesHeightsAndRejectsCorruptOnes) {
    // Mean heights are stored in 3 bits, counted from 96, and escaped coefficients in 4 bits, counted from -2.
    const std::string numberFormats = "0000000001100000 0010  1111111111111110 0011";
    // A code table begins with the number of codes of each length, in 2 bits each: `shortCodes` for a length of 1 bit,
    // and two codes of 10 bits.
    const auto createTable = [](const char* shortCodes) {
        // Widths are stored less one, so the leading 1 announces counts of 2 bits. The two runs of
        // 16 zeros say that there are no codes of 2 to 9 bits and none longer than 10. The codes'
        // values follow, as coefficients counted from 512: 0 for the 1-bit code, 2 for the first
        // long code, and all ones for the escape.
        return std::string("00000001 ") + shortCodes + std::string(16, '0') + " 10 " + std::string(16, '0') +
               " 1000000000 1000000010 1111111111 ";
    };
    // With the 1-bit code being 0, the 10-bit codes start at 1000000000. An escape is followed by
    // the 4-bit number: 0011 is 3 - 2 = 1, and 0101 is 5 - 2 = 3.
    const std::string zeros(15, '0'), two = " 1000000000 ", escape = " 1000000001 ";
    // The first column of the first block is 100, 2, 1, 3.
    std::string blocks = "100 000" + two + "000" + escape + "0011 000" + escape + "0101 000";
    // The other 63 blocks have a mean of 96 + 7 = 103 and 15 zero coefficients, so they are flat.
    // Together the 64 blocks of 4 by 4 heights fill a tile of 32 by 32.
    for (u32 i = 1; i < 64; ++i)
        blocks += "111" + zeros;
    const std::vector<u8> valid = ParseBits(numberFormats + createTable("01") + blocks);
    TrnHeightTile tile;
    TrnBitStore store(valid);
    ASSERT_TRUE(TrnCodecHeightDecode(store, tile));
    // The data ends within a byte, and that last byte counts as consumed.
    EXPECT_EQ(store.ConsumedBytes(), valid.size());
    // Indices 0, 32, 64 and 96 are the first column of the first block; their mean is the stored
    // 100. Index 4 already belongs to the second block.
    EXPECT_EQ((std::array{tile[0], tile[32], tile[64], tile[96], tile[3], tile[4], tile.back()}),
              (std::array<f32, 7>{97, 99, 99, 105, 97, 103, 103}));

    // In turn: two codes of 1 bit, which leave no room for the 10-bit ones; a far too large width
    // for the counts; and data that breaks off within the last four blocks, which take 18 bits
    // each.
    const std::vector<u8> corruptCases[] = {ParseBits(numberFormats + createTable("10") + blocks),
                                            ParseBits(numberFormats + "00011111" + blocks),
                                            std::vector(valid.begin(), valid.end() - 9)};
    for (const std::vector<u8>& corrupt : corruptCases) {
        TrnBitStore corruptStore(corrupt);
        EXPECT_FALSE(TrnCodecHeightDecode(corruptStore, tile));
    }
}

TEST(TrnCodec, ShadowsRoundTripAsRunLengths) {
    TrnShadowMask mask{}, decoded;
    // A row has 272 entries, so the 257 dark ones fill the first row from 18 to its end and go on
    // for 3 entries in the second.
    std::fill_n(mask.begin() + 18, 254 + 3, 1);
    std::vector<u8> data = TrnShadowEncode(mask);
    // Runs alternate between lit and dark, and each row starts anew with a lit one, which may be 0
    // long. A byte of 255 stands for 254 entries with more of the same run to follow. So 18 + 254
    // fills the first row; the second is 0 lit, 3 dark and 254 + 15 lit; the third is 254 + 18
    // lit.
    EXPECT_EQ(std::vector(data.begin(), data.begin() + 8), (std::vector<u8>{18, 254, 0, 3, 255, 15, 255, 18}));
    ASSERT_TRUE(TrnShadowDecode(data, decoded));
    EXPECT_EQ(decoded, mask);
    // The last row becomes 254 + 19 = 273 entries long.
    ++data.back();
    EXPECT_FALSE(TrnShadowDecode(data, decoded)) << "the last run is longer than the row";
    // Now the data ends with a 255 whose continuation is absent.
    data.pop_back();
    EXPECT_FALSE(TrnShadowDecode(data, decoded)) << "the last run is missing";
}

TEST(TrnDxt, BlendsLayersByTheirWeights) {
    constexpr u16 redColor = 0xF800, greenColor = 0x07E0;
    // Weights take 4 bits for each of the 16 texels, so 0xFFFF covers the first row alone. The
    // bottom layer's weight of 0 doesn't matter, as it has nothing beneath it.
    const TrnLayerBlock red = {0, {redColor, 0, 0}}, green = {~u64(0), {greenColor, 0, 0x1B}};
    const TrnLayerBlock greenFirstRow = {0xFFFF, {greenColor, 0, 0}};
    const auto drawOverRed = [&](const TrnLayerBlock& top) { return TrnDxtComposite(std::array{&red, &top}); };
    // Where one layer covers everything, its block comes out unchanged, including the indices.
    EXPECT_EQ(drawOverRed(green), green.color);
    EXPECT_EQ(drawOverRed({0, green.color}), red.color);
    // Texels have 2-bit indices, so 0x55 selects the second colour for the four texels of the
    // first row. Rotation by half a turn moves them to the last row, the highest byte.
    EXPECT_EQ(drawOverRed(greenFirstRow), (TrnDxtBlock{redColor, greenColor, 0x55}));
    EXPECT_EQ(drawOverRed(TrnDxtRotate(greenFirstRow)), (TrnDxtBlock{redColor, greenColor, 0x55000000}));
    // Index 3 means two thirds of the second colour, here red. Once red is moved to the front, the
    // same mixture has index 2, which makes 0xAA in each byte.
    EXPECT_EQ(drawOverRed({~u64(0), {greenColor, redColor, ~0u}}), (TrnDxtBlock{redColor, greenColor, 0xAAAAAAAA}))
        << "the larger colour must be first, or texels become transparent";
    // The blocks are given as top left, top right, bottom left and bottom right. The second one's
    // colour is green throughout, since halving ignores the weights, so texels 2 and 3 of the
    // upper two rows become green: 0x50 for each row.
    EXPECT_EQ(TrnDxtHalve({red.color, greenFirstRow.color, red.color, red.color}),
              (TrnDxtBlock{redColor, greenColor, 0x5050}));
}

TEST(TrnTable, CoarseVerticesComeFirst) {
    EXPECT_EQ(TrnTableVertexIndex({0, 0}), 1);
    // The opposite corners of a chunk have numbers below 4, and its centre follows directly after
    // the corners.
    EXPECT_EQ(TrnTableVertexIndex({32, 32}), 3);
    EXPECT_EQ(TrnTableVertexIndex({16, 16}), 4);
}

TEST(TrnTable, CellsAreOrderedAlongAClosedCurve) {
    std::vector<TrnNode> cells;
    // The return value tells Walk whether to descend into a node. Descending stops at size 1,
    // which is a single cell.
    const auto collectCells = [&](const TrnNode& node) {
        if (node.size == 1)
            cells.push_back(node);
        return node.size > 1;
    };
    TrnMesh::Full().Walk(collectCells, [](const TrnTriangle&) {});
    ASSERT_EQ(cells.size(), 1024u);
    EXPECT_EQ(cells[0].Point(0, 0), (TrnPoint{0, 15}));
    for (size_t i = 0; i < cells.size(); ++i) {
        // The modulo compares the last cell with the first one, so the curve has to be closed. A
        // distance of 1 means that the cells share a side.
        const TrnNode &cell = cells[i], &next = cells[(i + 1) % cells.size()];
        EXPECT_EQ(std::abs(cell.x - next.x) + std::abs(cell.y - next.y), 1) << i;
    }
}

// Without cracks, each edge between two triangles exists once in both directions.
TEST(TrnMesh, NeighboursHaveNoCracksBetweenThem) {
    for (u32 seed = 1; seed <= 40; ++seed) {
        CRandomLcg random(seed * 7919);
        TrnSplits splits[2];                      // of a western and an eastern chunk
        // Nodes form a quadtree in which the children of n are 4n + 1 to 4n + 4; node 7, for
        // example, has the parent 1. A node may be split only if its parent is. Going upwards
        // through the numbers decides parents before their children.
        for (TrnSplits& chunkSplits : splits)
            for (u32 n = 0; n < TRN_INNER_NODE_COUNT; ++n)
                chunkSplits[n] = (n == 0 || chunkSplits[(n - 1) / 4]) && random.NextFloat() < 0.6f;
        TrnMesh meshes[2] = {TrnMesh::Full(), TrnMesh::Full()};
        // The border of one mesh depends on that of the other, so they are rebuilt in turn, six
        // times each, to let the vertices on the shared side settle.
        for (u32 round = 0; round < 12; ++round) {
            const u32 chunk = round % 2, neighbour = 1 - chunk, side = chunk ? TRN_WEST : TRN_EAST;
            TrnBorders neighbourBorders{};
            // The western chunk takes the border on its east side from the west side of its
            // neighbour, and the other way round. The remaining borders stay empty.
            neighbourBorders[side] = meshes[neighbour].Borders()[TrnOppositeSide(side)];
            meshes[chunk] = TrnMesh(splits[chunk], neighbourBorders);
        }
        std::set<std::array<s32, 4>> edges;
        s32 twiceTheArea = 0;
        for (s32 chunk : {0, 1})
            meshes[chunk].Walk([](const TrnNode&) { return true; }, [&](const TrnTriangle& t) {
                // The apex is repeated at the end so that the loop also yields the edge that
                // closes the triangle.
                const TrnPoint p[] = {t.apex, t.first, t.second, t.apex};
                for (u32 i = 0; i < 3; ++i) {
                    // The eastern chunk is shifted by 32 cells, so that both chunks use the same
                    // coordinates for the shared side.
                    edges.insert({32 * chunk + p[i].x, p[i].y, 32 * chunk + p[i + 1].x, p[i + 1].y});
                    // The cross products add up to twice the signed area. Overlaps, gaps or
                    // triangles with the wrong winding would change the sum.
                    twiceTheArea += p[i].x * p[i + 1].y - p[i].y * p[i + 1].x;
                }
            });
        EXPECT_EQ(twiceTheArea, 2 * 64 * 32);
        for (const auto& [x0, y0, x1, y1] : edges) {
            // Edges on the outline of the 64 by 32 cells have no partner. The shared side at x =
            // 32 isn't part of the outline and is checked.
            const bool isOuterEdge = (x0 == x1 && x0 % 64 == 0) || (y0 == y1 && y0 % 32 == 0);
            ASSERT_TRUE(isOuterEdge || edges.contains({x1, y1, x0, y0}))
                << seed << ": " << x0 << "," << y0 << " to " << x1 << "," << y1;
        }
    }
    // The five lowest bits split the root and its four children, which leaves 16 equal nodes of
    // two triangles, or 6 indices, each.
    EXPECT_EQ(TrnMesh(TrnSplits(0x1F), {}).BuildIndices().size(), 16u * 6) << "equal nodes need no more vertices";
}

TEST(TrnMesh, UsesFinerMeshForRoughOrNearbyGround) {
    // The limit is 96 rather than 0 so that the vertices at x = 0, which belong to both chunks,
    // are still on the ramp.
    const TrnPtr terrain = Import({RECT, [](const Vec2& p) {
        return p.x < 96 ? Ramp(p) : -300 * std::sin(p.x / 150) * std::sin(p.y / 170);
    }});
    const auto countSplits = [&](u32 column, f32 cameraDistance) {
        return TrnChunkRefine(terrain->map, {column, 0}, TrnComputeRoughness(terrain->map, {column, 0}),
                              {0, cameraDistance, 0}, 1)
            .count();
    };
    // A slope counts as flat here: two triangles reproduce a plane exactly, however near the
    // camera is.
    EXPECT_EQ(countSplits(0, 100), 0u) << "this chunk is flat";
    EXPECT_GT(countSplits(1, 3000), countSplits(1, 14'000));
}

TEST(TrnData, ImportsTerrainFromPublishedMaps) {
    GroundFile ground = {RECT, Ramp, [](const Vec2& p) { return u8(p.x > 2000 ? 9 : p.x > 0); }};
    ground.surfaceKinds = {4, 0x4A};
    // With MAP_FLAG_SHINE the first name isn't a ground texture, so the four names give textures 0
    // to 2.
    const TrnPtr terrain = Import(ground, MAP_FLAG_SHINE, {u"shine", u"first", u"second", u"third"});
    ASSERT_TRUE(terrain);
    // Column 40 is 8 columns to the right of x = 0, and the ramp rises by 96 / 4 = 24 from one
    // column to the next.
    EXPECT_EQ(TrnHeightAt(*terrain, 40, 7), -8 * 24);
    // The outermost vertices repeat the heights of the ones before them, so the ramp ends level in
    // its last column.
    EXPECT_EQ(TrnHeightAt(*terrain, 64, 32), TrnHeightAt(*terrain, 63, 31));
    EXPECT_EQ(TrnMapSurfaceKindAt(*terrain, 40, 7), 0x4Au);
    EXPECT_EQ(TrnMapSurfaceKindAt(*terrain, 60, 7), 4u) << "texture 9 doesn't exist and is replaced by texture 0";
    EXPECT_EQ(TrnMapGetSurfaceKinds(*terrain).size(), 3u);
    // Here z grows with x, so the ground falls steeply towards the larger x and is turned away
    // from the sun.
    const TrnPtr shaded = Import({RECT, [](const Vec2& p) { return p.x; }});
    EXPECT_GT(terrain->map.intensities.At(9, 9), 250) << "faces the sun";
    EXPECT_EQ(shaded->map.intensities.At(9, 9), 0);
}

TEST(TrnData, RejectsCorruptData) {
    const TArray<u8> stripped = GroundWrite({RECT, Ramp}), bloated = Bloat({RECT, Ramp});
    MsProgress progress;
    const auto canBloat = [&](std::span<const u8> data, const Rect& rect = RECT) {
        TArray<u8> out;
        return TrnDataBloat(rect, data, progress, out);
    };
    // The rectangle has to match the size of the data: this one has room for one chunk, and the
    // data has two.
    EXPECT_FALSE(canBloat(stripped, {0, 0, 3072, 3072}));
    EXPECT_FALSE(TrnImport({0, 0, 3072, 3072}, 0, bloated, {}, progress));
    // The loop starts with empty data and stays below the full size, which would be accepted. The
    // steps of 37 and 101 bytes make the cuts fall at varying places.
    for (u32 size = 0; size < stripped.Count(); size += 37)
        EXPECT_FALSE(canBloat({stripped.Data(), size})) << size;
    for (u32 size = 0; size < bloated.Count(); size += 101)
        EXPECT_FALSE(TrnImport(RECT, 0, {bloated.Data(), size}, {}, progress)) << size;
    // Byte positions in the bloated data. Each is overwritten in a fresh copy, so a rejection can
    // be traced to that one byte.
    constexpr u32 signature = 0, version = 4, headerTag = 8, columns = 13, sunAngle = 28, height = 47;
    for (u32 position : {signature, version, headerTag, columns, sunAngle, height}) {
        TArray<u8> corrupt = bloated;
        corrupt[position] = 0xFF;
        EXPECT_FALSE(TrnImport(RECT, 0, corrupt, {}, progress)) << position;
    }
}

TEST(TrnQuery, AltitudeIsHighestPointUnderDisc) {
    const TrnPtr ramp = Import({RECT, Ramp}), rampWithFloor = Import({RECT, Ramp}, MAP_FLAG_GROUND_FLOOR);
    // The highest point is at the right edge of the disc. At x = 410 with radius 10 this is -420 /
    // 4 = -105; radius 0 acts like radius 1 and gives -411 / 4 = -102.75. A disc of 500 around
    // -100 reaches x = 400. With the ground floor, places that would lie below z = 0 are raised to
    // it, but not outside the map.
    const struct { const TrnPtr& terrain; Vec2 point; f32 radius; bool isFound; f32 altitude; } cases[] = {
        {ramp, {410, -510}, 0, true, -102.75f},    {ramp, {410, -510}, 10, true, -105},
        {ramp, {-100, -510}, 500, true, -100},     {ramp, {-400, -510}, 4, true, 99},
        {rampWithFloor, {-400, -510}, 4, true, 0}, {ramp, {0, 50}, 10, false, 0},
        {rampWithFloor, {0, 50}, 10, false, 0},    {ramp, {NAN, 0}, 10, false, 0}};
    for (const auto& c : cases) {
        // Starts at 1 to show that a failed query sets the altitude to 0.
        f32 altitude = 1;
        EXPECT_EQ(TrnQueryAltitude(*c.terrain, c.point, c.radius, &altitude), c.isFound) << c.point.x;
        EXPECT_NEAR(altitude, c.altitude, 0.01f) << c.point.x << ", " << c.radius;
    }
    Vec3 normal;
    TrnQueryAltitude(*ramp, {410, -510}, 50, nullptr, &normal);
    // The ramp is a plane, so the three queries must agree whatever their radius. The normal
    // points upwards, hence the negative z.
    for (const Vec3& n : {normal, TrnQueryNormal(*ramp, {410, -510}), TrnQueryNormalDisc(*ramp, {410, -510}, 300)})
        EXPECT_LT(Vec3Length(n - Vec3Normalize({-1, 0, -4})), 0.001f);
}

TEST(TrnQuery, RaysHitTheGroundOnlyFromAbove) {
    const TrnPtr ramp = Import({RECT, Ramp}), rampWithFloor = Import({RECT, Ramp}, MAP_FLAG_GROUND_FLOOR);
    // A distance of 0 stands for a miss. The ground at x = 400 is at -100, which a ray from -300
    // reaches after 200. The horizontal ray enters from outside the map and meets the height -200
    // at x = 800. The last case gives 1000 - 744 = 256 rather than 232, because the outermost
    // column repeats the height of column 63.
    const struct { const TrnPtr& terrain; Vec3 from, direction; f32 distance; } cases[] = {
        {ramp, {400, -500, -300}, {0, 0, 1}, 200},
        {ramp, {384, -480, -300}, {0, 0, 1}, 204},
        {ramp, {-5000, -500, -200}, {1, 0, 0}, 5800},
        {ramp, {400, -500, 300}, {0, 0, -1}, 0},
        {ramp, {-400, -500, -300}, {0, 0, 1}, 400},
        {rampWithFloor, {-400, -500, -300}, {0, 0, 1}, 300},
        {rampWithFloor, {-400, 500, -300}, {0, 0, 1}, 0},
        {ramp, {400, -500, -50'000}, {0, 0, 1}, 0},
        {ramp, {-1e-5f, -1500, -300}, {0, 0.6f, 0.8f}, 375},    // along the line between two cells
        {ramp, {3071.99f, -0.01f, -1000}, {0, 0, 1}, 256}};     // next to the edge of the map
    for (const auto& c : cases) {
        f32 distance = 1e6f;
        EXPECT_NEAR(TrnIntersectRay(*c.terrain, c.from, c.direction, distance) ? distance : 0, c.distance, 0.1f)
            << c.from.x;
    }
}

TEST(TrnQuery, FindsNearestVertexAndVerticesInRectangle) {
    const TrnPtr terrain = TrnCreateDefault(RECT, 0);
    TrnVertex vertex;
    // Positions outside the map are accepted up to half the spacing of 48: 47 units beyond the
    // edge still finds column 0, 49 finds nothing.
    EXPECT_TRUE(TrnQueryNearestVertex(*terrain, {-3072 - 47, -100}, vertex));
    EXPECT_EQ(vertex, (TrnVertex{0, 1}));
    EXPECT_FALSE(TrnQueryNearestVertex(*terrain, {3072 + 49, -100}, vertex));
    const Rect corner = {2700, -400, 3300, 200};
    // `range` is cut off at the edge of the map and excludes its end; `size` isn't cut off.
    // Columns 60 to 66 and rows -2 to 4 give a size of 7 by 7, but only columns 60 to 64 and rows
    // 0 to 4 exist. With a step of 8 the limits are multiples of 8.
    EXPECT_EQ(TrnQueryVertexRect(*terrain, corner, 1).range, (TrnRange{60, 0, 65, 5}));
    EXPECT_EQ(TrnQueryVertexRect(*terrain, corner, 8).range, (TrnRange{56, 0, 64, 8}));
    EXPECT_EQ(TrnQueryVertexRect(*terrain, corner, 1).size, (TrnVertex{7, 7}));
    EXPECT_TRUE(TrnQueryVertexRect(*terrain, {5000, 0, 6000, 100}, 1).range.IsEmpty());
}

TEST(TrnLight, CombinesIntensitiesWithShadows) {
    TrnMap map({0, 0}, {32, 32});
    // The light rises from 0 to 255 within the first column of cells and is full everywhere to the
    // right of it.
    map.Vertices().ForEach([&](u32 column, u32 row) { map.intensities.At(column, row) = column ? 255 : 0; });
    // Cells are counted from the highest bit of the byte, so 0x20 is the third.
    map.shadows.At(0, 0).darkCells[0] = 0x20;                   // the third cell
    TrnShadowMask mask{};
    // The mask has a margin of 8 entries on each side, so this is pixel (20, 20).
    mask[(8 + 20) * TRN_SHADOW_SIDE + 8 + 20] = 1;
    std::vector<u8> light(256 * 256);
    TrnLightRender(map, {0, 0}, &mask, 0, 0, 32, light);
    const auto getPixel = [&](u32 x, u32 y) { return int(light[y * 256 + x]); };
    // A cell is 8 pixels wide, so pixel 1 has 255 / 8, rounded to 32, and pixel 4 has half. The
    // dark third cell covers pixels 16 to 23. The single dark mask entry is blurred: it takes a
    // quarter of the light from its own pixel (191), an eighth from the one beside it (223) and a
    // sixteenth from the diagonal one (239).
    EXPECT_EQ((std::array{getPixel(1, 0), getPixel(4, 4), getPixel(7, 7), getPixel(16, 3), getPixel(24, 3),
                          getPixel(20, 20), getPixel(21, 20), getPixel(21, 21)}),
              (std::array{32, 128, 223, 0, 255, 191, 223, 239}));
}

TEST(TrnBlend, CoversCornersInOrderOfPriority) {
    TrnMap map({0, 0}, {32, 32});
    map.priorities = {5, 1, 9, 7};
    map.variations.At(0, 0) = 2;
    // The layer with the lowest priority comes first, with the number 5 whichever corners it has.
    // For the layers above, bit k stands for corner k: layer 0 at corners 0 and 3 gives 9. In the
    // last case four layers meet, but a cell has at most three parts, so layer 2 with the highest
    // priority is left out.
    const struct { std::array<u8, 4> cornerLayers; std::vector<u32> parts; } cases[] = {        // layer, corners, ...
        {{0, 0, 0, 0}, {0, 5}}, {{0, 1, 1, 0}, {1, 5, 0, 9}}, {{2, 0, 1, 0}, {1, 5, 0, 10, 2, 1}},
        {{0, 1, 2, 3}, {1, 5, 0, 1, 3, 8}}};
    for (const auto& c : cases) {
        for (u32 k = 0; k < 4; ++k)
            map.textures.At(k % 2, k / 2) = c.cornerLayers[k];
        const TrnCellCover cover = TrnGetChunkCover(map, {0, 0})[0];
        std::vector<u32> parts;
        for (u32 i = 0; i < cover.count; ++i)
            parts.insert(parts.end(), {cover.parts[i].layer, cover.parts[i].corners});
        EXPECT_EQ(parts, c.parts);
    }
}

TEST(TrnBlend, QuadrantsCanCoverAnySetOfCellCorners) {
    for (u32 corners = 1; corners < 16; ++corners) {
        // Half a turn exchanges corner k with corner 3 - k. The union must equal the requested
        // set, so a quadrant that covers a corner too many fails as well.
        u32 covered = 0;
        for (const TrnQuadrant& quadrant : TrnGetQuadrants(corners))
            for (u32 k = 0; k < 4; ++k)
                covered |= (TRN_CORNERS_OF_QUADRANT[quadrant.index] >> k & 1) << (quadrant.isRotated ? 3 - k : k);
        EXPECT_EQ(covered, corners);
    }
}

TEST(TrnDxt, SmallerLevelsHaveTheSameMeanColor) {
    const auto getMean = [](const std::vector<TrnDxtBlock>& blocks) {
        Vec3 sum;
        for (const TrnDxtBlock& block : blocks)
            for (u32 i = 0; i < 16; ++i) {
                // The share of the second colour for indices 0 to 3, in blocks with four colours.
                constexpr f32 secondColorFractions[] = {0, 1, 1 / 3.f, 2 / 3.f};
                const f32 t = secondColorFractions[block.indices >> 2 * i & 3];
                const auto toVec3 = [](u16 color) {
                    return Vec3{f32(color >> 11) / 31, f32(color >> 5 & 63) / 63, f32(color & 31) / 31};
                };
                sum += toVec3(block.color0) * (1 - t) + toVec3(block.color1) * t;
            }
        return sum * (1 / (16.f * f32(blocks.size())));
    };
    CRandomLcg random(3);
    u32 side = 32;
    std::vector<TrnDxtBlock> blocks(side * side);
    // Red takes the highest bits of a colour and is 10 to 12 in the first against 7 to 9 in the
    // second. The first colour is therefore the larger one, as blocks with four colours require.
    for (TrnDxtBlock& block : blocks)             // shades of green, like grass
        block = {u16((10 + random.NextU32() % 3) << 11 | (26 + random.NextU32() % 6) << 5 | 6),
                 u16((7 + random.NextU32() % 3) << 11 | (19 + random.NextU32() % 6) << 5 | 4),
                 random.NextU32() ^ random.NextU32() << 16};
    const Vec3 largestMean = getMean(blocks);
    // Five halvings lead from 32 by 32 blocks to one, so small rounding errors in the same
    // direction would add up.
    for (; side > 1; side /= 2) {
        std::vector<TrnDxtBlock> halved;
        for (u32 y = 0; y < side; y += 2)
            for (u32 x = 0; x < side; x += 2) {
                const auto* square = &blocks[y * side + x];
                halved.push_back(TrnDxtHalve({square[0], square[1], square[side], square[side + 1]}));
            }
        blocks = halved;
    }
    const Vec3 smallestMean = getMean(blocks);
    // The tolerance is slightly less than one step of a 5-bit channel, 1 / 31.
    EXPECT_NEAR(smallestMean.x, largestMean.x, 0.03f);
    EXPECT_NEAR(smallestMean.y, largestMean.y, 0.03f);
    EXPECT_NEAR(smallestMean.z, largestMean.z, 0.03f);
}
