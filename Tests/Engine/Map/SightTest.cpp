/*
 * Tests line of sight through convex obstacles, using hand-written chunks and chunks made by
 * StBloat. Sight::Import reads a tree, a list of blockers and their shapes; TestSegment then
 * returns the fraction of the segment that is free, or 1 if nothing is hit. The crowded map is
 * checked against many maps with one obstacle each, which need no useful tree and so act as the
 * reference.
 */
#include "Base/rtl/Random.h"
#include "Engine/Map/StApi.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Services/MsChunk.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 ALWAYS = SIGHT_CAMERA | SIGHT_SOUND, WHEN_CLOSED = SIGHT_CAMERA | 1, GATE = 77;

struct Box { f32 x; u32 flags, key; };

// Writes a Sight chunk with boxes on the x axis that are 2 units wide. The tree splits at x = 0. `corruptChild` and
// `corruptShape` replace valid offsets.
std::vector<u8> WriteSight(const std::vector<Box>& boxes, u32 corruptChild = 0, u32 corruptShape = 0) {
    TArray<u8> tree, blockers, shapes, out;
    // A node is 16 bytes, namely two child offsets, the split position and a count, followed by 4
    // bytes per index. Child offsets of 0 mark a leaf, which works because the root is at 0 and is
    // nobody's child. Only leaves list boxes.
    const auto writeNode = [&](u32 low, u32 high, bool isHigh) {
        MsWrite(tree, low);
        MsWrite(tree, high);
        MsWrite(tree, 0.0f);
        std::vector<u32> indices;
        for (u32 i = 0; i < boxes.size(); ++i)
            if (low == 0 && high == 0 && (boxes[i].x > 0) == isHigh)
                indices.push_back(i);
        MsWrite(tree, u32(indices.size()));
        for (u32 i : indices)
            MsWrite(tree, i);
    };
    // This condition must be the exact opposite of the `> 0` in writeNode, or the offset of the
    // high leaf is wrong. With one low box the root takes bytes 0 to 15, the low leaf 16 to 35,
    // and the high leaf starts at 32 + 4 * 1 = 36.
    const u32 lowCount = u32(std::count_if(boxes.begin(), boxes.end(), [](const Box& box) { return box.x <= 0; }));
    writeNode(16, corruptChild ? corruptChild : 32 + 4 * lowCount, false);
    writeNode(0, 0, false);
    writeNode(0, 0, true);
    for (const Box& box : boxes) {
        // Must be written before the shape is added, while Count() is still the offset where it
        // will start.
        MsWrite(blockers, corruptShape ? corruptShape : shapes.Count());
        // Three rows of a matrix that moves world positions into the space of the box. A box at 50
        // has -50 in its first row, so its centre ends up at 0.
        for (f32 value : {1.f, 0.f, 0.f, -box.x, 0.f, 1.f, 0.f, 0.f, 0.f, 0.f, 1.f, 0.f})
            MsWrite(blockers, value);
        MsWrite(blockers, box.key);
        MsWrite(shapes, u32(1));
        // An offset from the start of all shapes, not of this one. It points just behind itself:
        // in the first shape it is stored at 4 and holds 8.
        MsWrite(shapes, shapes.Count() + 4);
        MsWrite(shapes, box.flags);
        MsWrite(shapes, u32(6));
        // Each plane lies 1 unit from the centre, which gives the width of 2.
        for (const Vec3& normal : {Vec3{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}})
            MsWrite(shapes, Plane{normal, -1});
    }
    MsWrite(out, u32(0x53474854));
    MsWrite(out, u32(2));
    u8 tag = 0;
    for (const TArray<u8>* part : {&tree, &blockers, &shapes}) {
        const u32 length = MsChunkWriteTag(MAP_BLOATED, tag++, out);
        out.AddMany(part->Data(), part->Count());
        MsChunkPatchLength(MAP_BLOATED, length, out);
    }
    // The end tag has no length and no data.
    MsChunkWriteTag(MAP_BLOATED, 255, out);
    return {out.Data(), out.Data() + out.Count()};
}

} // namespace

TEST(Sight, ObstaclesBlockLineOfSight) {
    Sight sight;
    ASSERT_TRUE(sight.Import(WriteSight({{-50, ALWAYS, u32(-1)}, {50, WHEN_CLOSED, GATE},
                                         {60, SIGHT_SOUND, u32(-1)}})));
    // A box at -50 starts at -51, so a ray from -100 travels 49 of 200 units. From the other side
    // the gate at 50 lets the camera pass and the ray ends at -49, after 149 units. Sound stops at
    // 61, after 39, and a mask of 0 doesn't skip that box either. A radius moves the faces
    // outwards: with 4 the ray stops at -55, after 45 of 100 units.
    const struct { Vec3 from, to; u32 mask; f32 radius, fraction; } cases[] = {
        {{-100, 0, 0}, {100, 0, 0}, SIGHT_CAMERA, 0, 49 / 200.f},
        {{100, 0, 0}, {-100, 0, 0}, SIGHT_CAMERA, 0, 149 / 200.f},        // the gate is open
        {{100, 0, 0}, {-100, 0, 0}, SIGHT_SOUND, 0, 39 / 200.f},
        {{100, 0, 0}, {-100, 0, 0}, 0, 0, 39 / 200.f},
        {{-100, 2, 0}, {0, 2, 0}, SIGHT_CAMERA, 0, 1},                     // passes the box
        {{-100, 2, 0}, {0, 2, 0}, SIGHT_CAMERA, 4, 45 / 100.f},            // too close with this radius
        {{-50, 0, 0}, {0, 0, 0}, SIGHT_CAMERA, 0, 1},                      // starts inside the box
        {{-50, 0, 0}, {0, 0, 0}, SIGHT_CAMERA, 1, 0},
        {{-100, 0, 0}, {-60, 0, 0}, SIGHT_CAMERA, 0, 1},                   // ends before the box
        {{-50, -9, 5}, {-50, 9, 5}, SIGHT_CAMERA, 0, 1},                   // passes below the box
    };
    for (const auto& c : cases)
        EXPECT_NEAR(sight.TestSegment(c.from, c.to, c.mask, c.radius), c.fraction,
                    1e-4) << c.from.x << " " << c.mask;
    // The closed gate now stops the camera at its near face, 51, so 49 of 200 units are free.
    sight.SetKeyState(GATE, 1);
    EXPECT_NEAR(sight.TestSegment({100, 0, 0}, {-100, 0, 0}, SIGHT_CAMERA), 49 / 200.f, 1e-4);
}

TEST(Sight, RejectsCorruptData) {
    const std::vector<Box> boxes = {{-50, ALWAYS, u32(-1)}, {50, ALWAYS, u32(-1)}};
    // Both children of the root are then the low leaf at 16.
    EXPECT_FALSE(Sight().Import(WriteSight(boxes, 16))) << "a node with two parents";
    // Here the child offset is beyond the end of the tree, and in the next line the shape offset
    // is beyond the shapes.
    EXPECT_FALSE(Sight().Import(WriteSight(boxes, 1000)));
    EXPECT_FALSE(Sight().Import(WriteSight(boxes, 0, 100'000)));
    std::vector<u8> map = WriteSight(boxes);
    for (size_t size = 0; size < map.size(); ++size)
        EXPECT_FALSE(Sight().Import({map.data(), size}));
}

TEST(Sight, EmptyMapsHaveNoObstacles) {
    // Just the header and the end tag, without any parts. StBloat must still produce data that
    // Import accepts.
    const u8 stripped[] = {0x54, 0x48, 0x47, 0x53, 2, 0, 0, 0, 255};
    TArray<u8> out;
    bool isComplete = true;
    ASSERT_TRUE(StBloat({0, 0, 3072, 3072}, stripped, {}, out, isComplete));
    Sight sight;
    ASSERT_TRUE(sight.Import({out.Data(), out.Count()}));
    EXPECT_EQ(sight.TestSegment({0, 0, 0}, {9, 0, 0}, 0), 1);
}

// Compares a map with many boxes to maps with only one of them each. The tree of the full map must find every obstacle.
TEST(Sight, FindsEveryObstacleOnCrowdedMap) {
    constexpr Rect RECT = {0, 0, 3072, 3072};
    constexpr u8 stripped[] = {0x54, 0x48, 0x47, 0x53, 2, 0, 0, 0, 255};
    // Uses EXPECT rather than ASSERT because ASSERT returns without a value, which a function with
    // a result can't do.
    const auto buildSight = [&](const std::vector<PropSummary>& objects) {
        TArray<u8> out;
        bool isComplete = true;
        EXPECT_TRUE(StBloat(RECT, stripped, objects, out, isComplete, [](const char16_t*, ModelCollisionShapes& box) {
            // One shape with six planes, each 10 units from the centre before the object is
            // scaled.
            box = {{ALWAYS}, {6}, {}};
            for (const Vec3& normal : {Vec3{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}})
                box.planes.push_back({normal, -10});
            return true;
        }));
        auto sight = std::make_unique<Sight>();
        EXPECT_TRUE(sight->Import({out.Data(), out.Count()}));
        return sight;
    };
    CRandomLcg random(1);
    // Braced initialisers are evaluated from left to right, so the fixed seed gives the same
    // points everywhere.
    const auto getRandomPoint = [&] { return Vec3{3072 * random.NextFloat(), 3072 * random.NextFloat(), 0}; };
    std::vector<PropSummary> objects;
    std::vector<std::unique_ptr<Sight>> singleObjectSights;
    for (u32 i = 0; i < 200; ++i) {
        const f32 angle = 6 * random.NextFloat();
        objects.push_back({u"x",
                           getRandomPoint(),
                           {std::cos(angle), std::sin(angle), 0},
                           {0, 0, -1},
                           1 + 9 * random.NextFloat(),
                           u32(-1),
                           0});
        singleObjectSights.push_back(buildSight({objects.back()}));
    }
    const std::unique_ptr<Sight> fullSight = buildSight(objects);
    u32 hits = 0;
    for (u32 i = 0; i < 2000; ++i) {
        const Vec3 from = getRandomPoint(), to = getRandomPoint();
        f32 nearest = 1;
        for (const auto& singleObjectSight : singleObjectSights)
            nearest = std::min(nearest, singleObjectSight->TestSegment(from, to, SIGHT_CAMERA));
        hits += nearest < 1;
        // Compares exactly, without a tolerance, so a full map must compute a hit just as a map
        // with one object does.
        EXPECT_EQ(fullSight->TestSegment(from, to, SIGHT_CAMERA), nearest) << i;
    }
    // Guards against a test that passes because hardly any segment hits something.
    EXPECT_GT(hits, 500u);
}
