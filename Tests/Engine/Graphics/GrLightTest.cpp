#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Tests/Engine/Graphics/GrScene.h"

#include <random>

// Each model gets the lamps that reach it, whether these stand in a partition or not, and wherever they went.
TEST_F(GrScene, APartitionFindsEveryLamp) {
    constexpr f32 edge = 96 * 32 * 4;
    std::mt19937 random(1);
    auto any = [&](f32 low, f32 high) { return std::uniform_real_distribution<f32>(low, high)(random); };
    struct Lamp {
        HandlePtr<HGrLight> light;
        Vec3 place;
        f32  range;
    };
    std::vector<Lamp> lamps(120);
    auto put = [&](Lamp& lamp) {
        lamp.place = {any(-500, edge + 500), any(-500, edge + 500), any(-100, 100)};      // also beside the map
        lamp.range = any(50, 900);
        GrLightSetPosition(lamp.light.get(), lamp.place, false);
        GrLightSetRange(lamp.light.get(), 0, lamp.range);
    };
    for (Lamp& lamp : lamps) {
        lamp.light.reset(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1));
        put(lamp);
    }
    for (u32 round = 0; round < 4; ++round) {
        if (round > 0)
            GrLightZoneSetPartition(nullptr, {0, 0, edge, edge}, round == 3 ? 16 : 32);
        for (u32 i = 0; i < 500; ++i) {
            GrBounds bounds{};
            const Vec3 centre = {any(-500, edge + 500), any(-500, edge + 500), 0}, half = {50, 50, 50};
            GrBoundsFromBox(bounds, centre - half, centre + half);
            u32 expected = 0, mask = 0, used = 0;
            for (const Lamp& lamp : lamps) {
                const Vec3 range = {lamp.range, lamp.range, lamp.range};
                expected += GrBoundsOverlapBox(bounds, lamp.place - range, lamp.place + range);
            }
            ASSERT_TRUE(GrLightSelectForModel(1, nullptr, nullptr, bounds, true, mask, used));
            ASSERT_EQ(u32(std::popcount(mask)), expected) << "round " << round;
        }
        for (u32 i = 0; i < 40; ++i)
            put(lamps[random() % lamps.size()]);
    }
}
