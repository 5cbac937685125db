#include "Base/rtl/Random.h"
#include "Engine/Map/StApi.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Services/MsChunk.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 ALWAYS = SIGHT_CAMERA | SIGHT_SOUND, WHEN_CLOSED = SIGHT_CAMERA | 1, GATE = 77;

struct Box { f32 x; u32 flags, key; };

// Boxes 2 wide around points of the x axis, in a tree that splits at 0. Offsets can be damaged.
std::vector<u8> WriteSight(const std::vector<Box>& boxes, u32 child = 0, u32 shape = 0) {
    TArray<u8> tree, blockers, shapes, out;
    const auto node = [&](u32 low, u32 high, bool isHigh) {
        MsWrite(tree, low);
        MsWrite(tree, high);
        MsWrite(tree, 0.0f);
        std::vector<u32> here;
        for (u32 i = 0; i < boxes.size(); ++i)
            if (low == 0 && high == 0 && (boxes[i].x > 0) == isHigh)
                here.push_back(i);
        MsWrite(tree, u32(here.size()));
        for (u32 i : here)
            MsWrite(tree, i);
    };
    const u32 lowCount = u32(std::count_if(boxes.begin(), boxes.end(), [](const Box& box) { return box.x <= 0; }));
    node(16, child ? child : 32 + 4 * lowCount, false);
    node(0, 0, false);
    node(0, 0, true);
    for (const Box& box : boxes) {
        MsWrite(blockers, shape ? shape : shapes.Count());
        for (f32 value : {1.f, 0.f, 0.f, -box.x, 0.f, 1.f, 0.f, 0.f, 0.f, 0.f, 1.f, 0.f})
            MsWrite(blockers, value);
        MsWrite(blockers, box.key);
        MsWrite(shapes, u32(1));
        MsWrite(shapes, shapes.Count() + 4);
        MsWrite(shapes, box.flags);
        MsWrite(shapes, u32(6));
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
    MsChunkWriteTag(MAP_BLOATED, 255, out);
    return {out.Data(), out.Data() + out.Count()};
}

} // namespace

TEST(Sight, ThingsStandInTheWay) {
    Sight sight;
    ASSERT_TRUE(sight.Import(WriteSight({{-50, ALWAYS, u32(-1)}, {50, WHEN_CLOSED, GATE},
                                         {60, SIGHT_SOUND, u32(-1)}})));
    const struct { Vec3 from, to; u32 mask; f32 radius, hit; } cases[] = {
        {{-100, 0, 0}, {100, 0, 0}, SIGHT_CAMERA, 0, 49 / 200.f},
        {{100, 0, 0}, {-100, 0, 0}, SIGHT_CAMERA, 0, 149 / 200.f},        // the gate is open
        {{100, 0, 0}, {-100, 0, 0}, SIGHT_SOUND, 0, 39 / 200.f},
        {{100, 0, 0}, {-100, 0, 0}, 0, 0, 39 / 200.f},
        {{-100, 2, 0}, {0, 2, 0}, SIGHT_CAMERA, 0, 1},                     // beside it
        {{-100, 2, 0}, {0, 2, 0}, SIGHT_CAMERA, 4, 45 / 100.f},            // but not with shoulders
        {{-50, 0, 0}, {0, 0, 0}, SIGHT_CAMERA, 0, 1},                      // out of it
        {{-50, 0, 0}, {0, 0, 0}, SIGHT_CAMERA, 1, 0},
        {{-100, 0, 0}, {-60, 0, 0}, SIGHT_CAMERA, 0, 1},                   // short of it
        {{-50, -9, 5}, {-50, 9, 5}, SIGHT_CAMERA, 0, 1},                   // below it
    };
    for (const auto& each : cases)
        EXPECT_NEAR(sight.TestSegment(each.from, each.to, each.mask, each.radius), each.hit,
                    1e-4) << each.from.x << " " << each.mask;
    sight.SetKeyState(GATE, 1);
    EXPECT_NEAR(sight.TestSegment({100, 0, 0}, {-100, 0, 0}, SIGHT_CAMERA), 49 / 200.f, 1e-4);
}

TEST(Sight, DamagedDataIsRefused) {
    const std::vector<Box> boxes = {{-50, ALWAYS, u32(-1)}, {50, ALWAYS, u32(-1)}};
    EXPECT_FALSE(Sight().Import(WriteSight(boxes, 16))) << "a node with two parents";
    EXPECT_FALSE(Sight().Import(WriteSight(boxes, 1000)));
    EXPECT_FALSE(Sight().Import(WriteSight(boxes, 0, 100'000)));
    std::vector<u8> map = WriteSight(boxes);
    for (size_t size = 0; size < map.size(); ++size)
        EXPECT_FALSE(Sight().Import({map.data(), size}));
}

TEST(Sight, AMapWithoutThingsHidesNothing) {
    const u8 shipped[] = {0x54, 0x48, 0x47, 0x53, 2, 0, 0, 0, 255};
    TArray<u8> out;
    bool isComplete = true;
    ASSERT_TRUE(StBloat({0, 0, 3072, 3072}, shipped, {}, out, isComplete));
    Sight sight;
    ASSERT_TRUE(sight.Import({out.Data(), out.Count()}));
    EXPECT_EQ(sight.TestSegment({0, 0, 0}, {9, 0, 0}, 0), 1);
}

// The tree leaves nothing out that stands in the way.
TEST(Sight, AThingStandsInTheWayAloneOrAmongMany) {
    constexpr Rect RECT = {0, 0, 3072, 3072};
    constexpr u8 shipped[] = {0x54, 0x48, 0x47, 0x53, 2, 0, 0, 0, 255};
    const auto make = [&](const std::vector<PropSummary>& things) {
        TArray<u8> out;
        bool isComplete = true;
        EXPECT_TRUE(StBloat(RECT, shipped, things, out, isComplete, [](const char16_t*, ModelCollisionShapes& box) {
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
    const auto place = [&] { return Vec3{3072 * random.NextFloat(), 3072 * random.NextFloat(), 0}; };
    std::vector<PropSummary> things;
    std::vector<std::unique_ptr<Sight>> alone;
    for (u32 i = 0; i < 200; ++i) {
        const f32 angle = 6 * random.NextFloat();
        things.push_back({u"x", place(), {std::cos(angle), std::sin(angle), 0}, {0, 0, -1}, 1 + 9 * random.NextFloat(),
                          u32(-1), 0});
        alone.push_back(make({things.back()}));
    }
    const std::unique_ptr<Sight> all = make(things);
    u32 hits = 0;
    for (u32 i = 0; i < 2000; ++i) {
        const Vec3 from = place(), to = place();
        f32 nearest = 1;
        for (const auto& one : alone)
            nearest = std::min(nearest, one->TestSegment(from, to, SIGHT_CAMERA));
        hits += nearest < 1;
        EXPECT_EQ(all->TestSegment(from, to, SIGHT_CAMERA), nearest) << i;
    }
    EXPECT_GT(hits, 500u);
}
