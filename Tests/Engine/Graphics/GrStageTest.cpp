/*
 * Checks how the layers of a material are spread over the texture stages of one or more rendering
 * passes. The helper calls the packer for pass after pass until it reports the last one, and
 * collects the records. The tests compare these lists with known results, or count how often the
 * texture of a layer turns up in random materials.
 */
#include "Engine/Graphics/GrStage.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using Passes = std::vector<std::vector<GrStageRecord>>;

Passes Pack(const std::vector<u32>& ops, std::vector<u32> flags, u32 capacity) {
    flags.resize(ops.size());
    Passes passes;
    std::vector<u32> counts;
    for (bool last = false; !last;) {
        // The count is the capacity before the call and the number of records used after it.
        // Counts of earlier passes stay in the array because the packer gets all of it.
        counts.push_back(capacity);
        std::vector<GrStageRecord> records(capacity);
        u32 pass = u32(passes.size());
        GrStagePack(u32(ops.size()), ops.data(), flags.data(), pass, counts.data(), records.data(), last);
        records.resize(counts[pass]);
        passes.push_back(records);
        // A packer that never reports the last pass stops here with 101 passes, which the random
        // test rejects, instead of looping forever.
        if (passes.size() > 100)
            break;
    }
    return passes;
}

}  // namespace

TEST(GrStage, SingleLayerUsesOneStage) {
    Passes passes = Pack({0}, {}, 8);
    ASSERT_EQ(passes.size(), 1u);
    ASSERT_EQ(passes[0].size(), 2u);
    EXPECT_EQ(passes[0][0].colorOp, 0u);
    EXPECT_EQ(passes[0][0].alphaOp, u32(GR_OP_NONE));
    EXPECT_EQ(passes[0][0].texture, 0);
    EXPECT_EQ(passes[0][1].colorOp, 0u);
    EXPECT_EQ(passes[0][1].alphaOp, u32(GR_OP_END_OF_PASS));
}

TEST(GrStage, LayersShareAPassIfPossible) {
    // The sizes include the record that ends a pass: three layers in one pass give 4, and a
    // capacity of 2 leaves room for a single layer per pass.
    struct { std::vector<u32> ops, flags; u32 capacity; std::vector<size_t> sizes; } cases[] = {
        {{0, 3, 3}, {}, 8, {4}},
        {{0, 3, 3}, {}, 2, {2, 2, 2}},
        {{0, 4, 4}, {}, 8, {4}},
        {{5, 3}, {}, 8, {2, 2}},                          // this way of blending closes its pass
        {{0, 3, 3}, {0, 0, GR_LAYER_NEW_PASS}, 8, {3, 2}},
    };
    for (const auto& c : cases) {
        std::vector<size_t> sizes;
        for (const auto& pass : Pack(c.ops, c.flags, c.capacity))
            sizes.push_back(pass.size());
        EXPECT_EQ(sizes, c.sizes) << c.ops.size() << " layers, capacity " << c.capacity;
    }
}

// The last layer combines its texture with a colour, which only the first stage of a pass can do. So the opaque layer
// comes after it, and must be blended with it instead of replacing it.
TEST(GrStage, OpaqueLayerIsBlendedWithLayerMovedBeforeIt) {
    constexpr u32 COLOR = GR_LAYER_ADD_COLOR | GR_LAYER_CONSTANT_COLOR;
    const Passes passes = Pack({0, 3, 3},
                               {GR_LAYER_DEPTH_EQUAL | GR_LAYER_COLOR_ONLY | COLOR | GR_LAYER_CONSTANT_ALPHA,
                                GR_LAYER_COLOR_ONLY | GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR, COLOR},
                               4);
    ASSERT_GE(passes[0].size(), 2u);
    EXPECT_EQ(passes[0][1].colorOp, 3u);
}

// Material files may contain any operations and flags. Packing must always end, and must not exceed the capacity.
TEST(GrStage, EveryLayerIsDrawnExactlyOnce) {
    // The fixed seed gives the same materials whenever this build runs, so the run number in a
    // message is enough to find a failing case again.
    std::mt19937 random(1);
    const u32 combines[] = {0, 0, 0, GR_LAYER_ADD_COLOR | GR_LAYER_CONSTANT_COLOR,
                            GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR, GR_LAYER_BLEND_COLOR_BY_ALPHA,
                            GR_LAYER_MODULATE_COLOR_2X | GR_LAYER_VERTEX_COLOR | GR_LAYER_COLOR_ONLY};
    for (int run = 0; run < 20000; ++run) {
        std::vector<u32> ops(1 + random() % 6), flags(ops.size());
        for (u32& op : ops)
            op = random() % 16;
        for (u32& flag : flags)
            flag = combines[random() % std::size(combines)] | (random() % 4 == 0 ? u32(GR_LAYER_NEW_PASS) : 0);
        u32 capacity = 3 + random() % 6;
        std::vector<u32> drawn(ops.size());
        Passes passes = Pack(ops, flags, capacity);
        ASSERT_LE(passes.size(), 100u);
        for (const auto& pass : passes) {
            ASSERT_LE(pass.size(), capacity);
            // The texture index is the number of the layer. Records that use no texture have a
            // negative one and aren't counted.
            for (const GrStageRecord& record : pass)
                if (record.texture >= 0)
                    ++drawn[record.texture];
        }
        // Layers that only have a colour don't use their texture, so it must not turn up at all.
        for (size_t i = 0; i < ops.size(); ++i)
            ASSERT_EQ(drawn[i], flags[i] & GR_LAYER_COLOR_ONLY ? 0u : 1u) << "layer " << i << " of run " << run;
    }
}
