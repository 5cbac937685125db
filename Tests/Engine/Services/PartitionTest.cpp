/*
 * Places named objects in a grid of cells and checks which ones are found by rectangle and which
 * cells are visible from a point. Objects have to be entered with `Update` before a query can find
 * them, and `Update` also moves them. Initialising the partition again takes them out.
 */
#include "Engine/Services/Partition.h"

#include <gtest/gtest.h>

namespace {

struct NamedObject : IPartition::Member {
    std::string name;
};

// The names are joined in the order of the results, so the expected strings also fix this order.
std::string FindNames(IPartition::CPartition& partition, const Rect& rect) {
    std::vector<NamedObject*> found;
    partition.QueryCells(partition.GetCellRange(rect));
    partition.GatherObjects(found);
    std::string names;
    for (const NamedObject* object : found)
        names += object->name;
    return names;
}

} // namespace

TEST(Partition, FindsObjectsInArea) {
    constexpr f32 cell = 192;
    IPartition::CPartition partition;
    partition.Init({0, 0, 10 * cell, 10 * cell}, 2);
    NamedObject a, b, c;
    a.name = "a", b.name = "b", c.name = "c";
    const auto cells = [](f32 left, f32 top, f32 right, f32 bottom) {
        return Rect{left * cell, top * cell, right * cell, bottom * cell};
    };
    partition.Update(a, cells(0, 0, 1, 1));
    partition.Update(b, cells(0.5f, 0.5f, 4.5f, 4.5f));
    partition.Update(c, cells(20, 20, 21, 21));
    // Row 0 is at the largest y. A rectangle that ends at the border of a cell doesn't touch that cell.
    EXPECT_EQ(a.range, (IPartition::CellRange{0, 9, 1, 10}));
    EXPECT_TRUE(c.range.IsEmpty());
    // The last rectangle has no width, so it finds nothing although it lies within b.
    const struct { Rect rect; const char* found; } cases[] = {
        {cells(0, 0, 10, 10), "ba"}, {cells(-5, -5, 0.1f, 0.1f), "ab"}, {cells(1, 1, 2, 2), "b"},
        {cells(5, 5, 9, 9), ""}, {cells(-9, -9, -1, -1), ""}, {cells(3, 3, 3, 4), ""},
    };
    for (const auto& query : cases)
        EXPECT_EQ(FindNames(partition, query.rect), query.found);

    // b now starts exactly where the next query ends, so that query must not find it.
    partition.Update(b, cells(3, 3, 6, 6));       // moves by some cells
    EXPECT_EQ(FindNames(partition, cells(0, 0, 3, 3)), "a");
    EXPECT_EQ(FindNames(partition, cells(5, 5, 9, 9)), "b");
    // Moving b outside the grid has the same effect on queries as removing it.
    partition.Update(b, cells(20, 0, 21, 1));
    partition.Remove(a);
    EXPECT_EQ(FindNames(partition, cells(0, 0, 10, 10)), "");
    // a needs a range again, or the check after `Init` would prove nothing.
    partition.Update(a, cells(0, 0, 1, 1));
    partition.Init({0, 0, 20 * cell, 20 * cell}, 4);
    EXPECT_TRUE(a.range.IsEmpty());
}

TEST(Partition, ViewExtendsEquallyInAllDirections) {
    constexpr f32 cell = 192;
    constexpr u32 cellCount = 11, eyeCell = 5;
    IPartition::CPartition partition;
    partition.Init({0, 0, cellCount * cell, cellCount * cell}, 2);
    NamedObject object;
    partition.Update(object, {0, 0, cellCount * cell, cellCount * cell});
    const std::vector<u32> words(cellCount, 0xFFFFFFFF);
    const MapVisibilityBits everything = {words.data(), cellCount, cellCount, 1, 0, 0};
    // Starts inverted, so that the first visible cell replaces all four sides.
    Rect visibleRect = {cellCount * cell, cellCount * cell, 0, 0};
    // The eye is near a corner of its cell, at 5.9 and 5.1 cells. The distance of 1.5 cells still
    // gives two whole cells on every side, from 3 to 8, wherever the eye is within the cell.
    for (const IPartition::Cell* visibleCell : partition.MarkVisibleCells(
             {(eyeCell + 0.9f) * cell, (eyeCell + 0.1f) * cell}, 1.5f * cell, everything, everything))
        visibleRect = {std::min(visibleRect.left, visibleCell->rect.left),
                       std::min(visibleRect.top, visibleCell->rect.top),
                       std::max(visibleRect.right, visibleCell->rect.right),
                       std::max(visibleRect.bottom, visibleCell->rect.bottom)};
    EXPECT_EQ(visibleRect,
              (Rect{(eyeCell - 2) * cell, (eyeCell - 2) * cell, (eyeCell + 3) * cell, (eyeCell + 3) * cell}));
}
