#include "Engine/Services/Partition.h"

#include <gtest/gtest.h>

namespace {

struct Thing : IPartition::Member {
    std::string name;
};

std::string Find(IPartition::CPartition& partition, const Rect& rect) {
    std::vector<Thing*> found;
    partition.QueryCells(partition.GetCellRange(rect));
    partition.GatherObjects(found);
    std::string names;
    for (const Thing* thing : found)
        names += thing->name;
    return names;
}

} // namespace

TEST(Partition, FindsWhatLiesInAnArea) {
    constexpr f32 cell = 192;
    IPartition::CPartition partition;
    partition.Init({0, 0, 10 * cell, 10 * cell}, 2);
    Thing a, b, c;
    a.name = "a", b.name = "b", c.name = "c";
    const auto at = [](f32 left, f32 low, f32 right, f32 high) {
        return Rect{left * cell, low * cell, right * cell, high * cell};
    };
    partition.Update(a, at(0, 0, 1, 1));
    partition.Update(b, at(0.5f, 0.5f, 4.5f, 4.5f));
    partition.Update(c, at(20, 20, 21, 21));
    // The first row lies at the larger y; an edge on a border doesn't reach the next cell.
    EXPECT_EQ(a.range, (IPartition::CellRange{0, 9, 1, 10}));
    EXPECT_TRUE(c.range.IsEmpty());
    const struct { Rect rect; const char* found; } cases[] = {
        {at(0, 0, 10, 10), "ba"}, {at(-5, -5, 0.1f, 0.1f), "ab"}, {at(1, 1, 2, 2), "b"}, {at(5, 5, 9, 9), ""},
        {at(-9, -9, -1, -1), ""}, {at(3, 3, 3, 4), ""},
    };
    for (const auto& each : cases)
        EXPECT_EQ(Find(partition, each.rect), each.found);

    partition.Update(b, at(3, 3, 6, 6));          // keeps some cells, leaves and enters others
    EXPECT_EQ(Find(partition, at(0, 0, 3, 3)), "a");
    EXPECT_EQ(Find(partition, at(5, 5, 9, 9)), "b");
    partition.Update(b, at(20, 0, 21, 1));
    partition.Remove(a);
    EXPECT_EQ(Find(partition, at(0, 0, 10, 10)), "");
    partition.Update(a, at(0, 0, 1, 1));
    partition.Init({0, 0, 20 * cell, 20 * cell}, 4);
    EXPECT_TRUE(a.range.IsEmpty());
}

TEST(Partition, ShowsAsMuchToAllSides) {
    constexpr f32 cell = 192;
    constexpr u32 cells = 11, eye = 5;
    IPartition::CPartition partition;
    partition.Init({0, 0, cells * cell, cells * cell}, 2);
    Thing everywhere;
    partition.Update(everywhere, {0, 0, cells * cell, cells * cell});
    const std::vector<u32> words(cells, 0xFFFFFFFF);
    const MapVisibilityBits all = {words.data(), cells, cells, 1, 0, 0};
    Rect seen = {cells * cell, cells * cell, 0, 0};
    for (const IPartition::Cell* each : partition.MarkVisibleCells({(eye + 0.9f) * cell, (eye + 0.1f) * cell},
                                                                   1.5f * cell, all, all))
        seen = {std::min(seen.left, each->rect.left), std::min(seen.top, each->rect.top),
                std::max(seen.right, each->rect.right), std::max(seen.bottom, each->rect.bottom)};
    EXPECT_EQ(seen, (Rect{(eye - 2) * cell, (eye - 2) * cell, (eye + 3) * cell, (eye + 3) * cell}));
}
