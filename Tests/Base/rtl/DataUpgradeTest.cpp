#include "Base/rtl/DataUpgrade.h"

#include <gtest/gtest.h>

TEST(DataUpgrade, StopsWhereAStepIsMissingOrFails) {
    const DataUpgradeStep add = [](u32 size, const u8* data, void*, TArray<u8>& out) {
        out.AddMany(data, size);
        out.Add(u8(size));
        return size < 4;
    };
    const DataUpgradeStep steps[] = {add, add, nullptr, add, add, add, add, add};
    struct { u32 from, to, reached; std::vector<u8> data; } cases[] = {
        {0, 8, 2, {9, 1, 2}}, {8, 8, 8, {9}}, {3, 8, 6, {9, 1, 2, 3}}, {3, 4, 4, {9, 1}},
    };
    for (const auto& c : cases) {
        TArray<u8> out;
        const u8 data[] = {9};
        EXPECT_EQ(DataUpgradeChain(1, data, c.from, c.to, steps, nullptr, out), c.reached);
        EXPECT_TRUE(std::ranges::equal(out, c.data)) << c.from;
    }
}
