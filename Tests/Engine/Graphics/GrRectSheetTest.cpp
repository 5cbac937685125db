/*
 * Runs 20,000 random insertions and removals on a sheet of 256 x 128 and checks its state against
 * a separate list of nodes and a sum of areas. Insertions are more frequent than removals, so the
 * sheet fills up and failed insertions are covered too. At the end everything is freed, to see
 * whether the pieces join again.
 */
#include "Engine/Graphics/GrRectSheet.h"

#include <gtest/gtest.h>

#include <random>

namespace {

bool Overlap(const GrRectU& a, const GrRectU& b) {
    // Right and bottom are exclusive, so rectangles that share an edge, such as 0 to 10 and 10 to
    // 20, do not overlap.
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

}  // namespace

TEST(GrRectSheet, RectanglesNeverOverlapAndFreedSpaceIsJoined) {
    std::mt19937 random(11);
    CIGrRectangleSheet sheet(256, 128);
    std::vector<CIGrRectangleSheet::Node*> nodes;
    u64 usedArea = 0;
    for (int step = 0; step < 20'000; ++step) {
        if (random() % 5 < 3) {
            const u32 width = 1 + random() % 40, height = 1 + random() % 40;
            CIGrRectangleSheet::Node* node = sheet.Insert(width, height);
            if (!node)
                continue;
            ASSERT_EQ(node->rect.Width(), width);
            ASSERT_EQ(node->rect.Height(), height);
            ASSERT_LE(node->rect.right, 256u);
            ASSERT_LE(node->rect.bottom, 128u);
            for (auto* other : nodes)
                ASSERT_FALSE(Overlap(node->rect, other->rect));
            nodes.push_back(node);
            usedArea += node->Area();
        } else if (!nodes.empty()) {
            // Moving the chosen node to the end makes its removal cheap. Its area is read before
            // Free, after which the node must not be used.
            std::swap(nodes[random() % nodes.size()], nodes.back());
            usedArea -= nodes.back()->Area();
            sheet.Free(nodes.back());
            nodes.pop_back();
        }
        ASSERT_EQ(sheet.FreeArea(), 256 * 128 - usedArea);
    }
    for (auto* node : nodes)
        sheet.Free(node);
    // There is only space for the whole sheet if every cut has been undone.
    EXPECT_NE(sheet.Insert(256, 128), nullptr);
    EXPECT_TRUE(sheet.IsFull());
}
