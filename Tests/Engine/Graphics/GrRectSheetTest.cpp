#include "Engine/Graphics/GrRectSheet.h"

#include <gtest/gtest.h>

#include <random>

namespace {

bool Overlap(const GrRectU& a, const GrRectU& b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

}  // namespace

TEST(GrRectSheet, PiecesNeverOverlapAndAllRoomComesBack) {
    std::mt19937 random(11);
    CIGrRectangleSheet sheet(256, 128);
    std::vector<CIGrRectangleSheet::Node*> held;
    u64 used = 0;
    for (int step = 0; step < 20'000; ++step) {
        if (random() % 5 < 3) {
            const u32 width = 1 + random() % 40, height = 1 + random() % 40;
            CIGrRectangleSheet::Node* piece = sheet.Insert(width, height);
            if (!piece)
                continue;
            ASSERT_EQ(piece->rect.Width(), width);
            ASSERT_EQ(piece->rect.Height(), height);
            ASSERT_LE(piece->rect.right, 256u);
            ASSERT_LE(piece->rect.bottom, 128u);
            for (auto* other : held)
                ASSERT_FALSE(Overlap(piece->rect, other->rect));
            held.push_back(piece);
            used += piece->Area();
        } else if (!held.empty()) {
            std::swap(held[random() % held.size()], held.back());
            used -= held.back()->Area();
            sheet.Free(held.back());
            held.pop_back();
        }
        ASSERT_EQ(sheet.FreeArea(), 256 * 128 - used);
    }
    for (auto* piece : held)
        sheet.Free(piece);
    // Only when every cut is joined again is there room for the whole.
    EXPECT_NE(sheet.Insert(256, 128), nullptr);
    EXPECT_TRUE(sheet.IsFull());
}
