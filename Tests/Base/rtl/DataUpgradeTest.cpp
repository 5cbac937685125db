/*
 * Runs chains of upgrade steps, indexed by the version they start from, and checks the version
 * reached and the data left.
 */
#include "Base/rtl/DataUpgrade.h"

#include <gtest/gtest.h>

TEST(DataUpgrade, StopsAtMissingOrFailedStep) {
    // Each step appends its input size, so the result shows which steps ran. From version 3, sizes
    // 1, 2 and 3 succeed. Size 4 fails at version 6, and its output is dropped.
    const DataUpgradeStep appendSize = [](u32 size, const u8* data, void*, TArray<u8>& result) {
        result.AddMany(data, size);
        result.Add(u8(size));
        return size < 4;
    };
    const DataUpgradeStep steps[] = {appendSize, appendSize, nullptr,    appendSize,
                                     appendSize, appendSize, appendSize, appendSize};
    struct { u32 from, to, reachedVersion; std::vector<u8> data; } cases[] = {
        {0, 8, 2, {9, 1, 2}}, {8, 8, 8, {9}}, {3, 8, 6, {9, 1, 2, 3}}, {3, 4, 4, {9, 1}},
    };
    for (const auto& c : cases) {
        TArray<u8> result;
        const u8 data[] = {9};
        EXPECT_EQ(DataUpgradeChain(1, data, c.from, c.to, steps, nullptr, result), c.reachedVersion);
        EXPECT_TRUE(std::ranges::equal(result, c.data)) << c.from;
    }
}
