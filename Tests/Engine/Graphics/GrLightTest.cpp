#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Engine/Graphics/GrMatWrite.h"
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
        for (u32 factor : {32, 16, 32})             // a map may follow at once
            if (round > 0)
                GrLightZoneSetPartition(nullptr, {0, 0, edge, edge}, factor);
        for (u32 i = 0; i < 500; ++i) {
            GrBounds bounds{};
            const Vec3 centre = {any(-500, edge + 500), any(-500, edge + 500), 0}, half = {50, 50, 50};
            GrBoundsFromBox(bounds, centre - half, centre + half);
            u32 expected = 0, mask = 0, used = 0;
            for (const Lamp& lamp : lamps) {
                const Vec3 range = {lamp.range, lamp.range, lamp.range};
                expected += GrBoundsOverlapBox(bounds, lamp.place - range, lamp.place + range);
            }
            ASSERT_TRUE(GrLightSelectForModel(1, nullptr, nullptr, bounds, {}, true, mask, used));
            ASSERT_EQ(u32(std::popcount(mask)), expected) << "round " << round;
        }
        for (u32 i = 0; i < 40; ++i)
            put(lamps[random() % lamps.size()]);
    }
}

// A piece of ground is wide, and has more lamps than a device takes for it.
TEST_F(GrScene, TheLampBeforeTheEyeLightsTheGround) {
    GrBounds ground{};
    GrBoundsFromBox(ground, {0, 0, -20}, {3072, 3072, 20});
    std::vector<HandlePtr<HGrLight>> lamps(40);
    const auto place = [](u32 i) { return Vec3{f32(i % 8) * 400, f32(i / 8) * 700, -100}; };
    for (u32 i = 0; i < lamps.size(); ++i) {
        lamps[i].reset(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1));
        GrLightSetPosition(lamps[i].get(), place(i), false);
        GrLightSetRange(lamps[i].get(), 0, 500);
    }
    for (u32 i = 0; i < lamps.size(); ++i) {
        u32 mask = 0, used = 0;
        ASSERT_TRUE(
            GrLightSelectForModel(1, nullptr, nullptr, ground, place(i) + Vec3{50, 50, -150}, true, mask, used));
        EXPECT_TRUE(mask >> HandleGet(lamps[i].get(), HandleKey("grlt"))->slot & 1) << i;
    }
}

// A device takes no more than eight lamps for a model.
class GrLamps : public GrScene {
protected:
    // A white box before the eye
    HandlePtr<HGrModel> MakeBox() {
        constexpr u32 litByVertexColor = 0x2 | 0x20;
        const HandlePtr<HGrTexture> white = MakeTexture(1, 1, {0xFFFFFFFF});
        const HandlePtr<HGrMaterial> material = MakeMaterial(white.get(), 0, litByVertexColor);
        const HandlePtr<HGrGeoset> box(GrGeosetCreateBox({-5, -5, -5}, {5, 5, 5}));
        const HGrGeometry geometry = box.get();
        const HGrMaterial look = material.get();
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &look, nullptr, nullptr));
        GrTransIdentity(GR_TRANS_WORLD);
        GrModelSetTransform(model.get(), 0);
        LookAt({0, -30, 0}, {0, 0, 0});
        return model;
    }
};

TEST_F(GrLamps, TheBrightestCount) {
    const HandlePtr<HGrModel> model = MakeBox();
    for (u32 nearOne : {0, 6, 11}) {
        std::vector<HandlePtr<HGrLight>> lamps;
        for (u32 i = 0; i < 12; ++i) {
            const bool isNear = i == nearOne;
            lamps.emplace_back(GrLightCreate(GR_LIGHT_POINT, isNear ? 0xFFFF0000 : 0xFF000010, isNear ? 20 : 1));
            GrLightSetPosition(lamps.back().get(), {0, isNear ? -15.f : -90.f, 0}, false);
            GrLightSetRange(lamps.back().get(), 0, 200);
        }
        Begin(0xFF000000);
        Draw({model.get()});
        Capture("Lamps");
        EXPECT_GT(At(0, 0) >> 16, 0x80u) << nearOne;
    }
}

// More torches than a device takes, none of which burns evenly
TEST_F(GrLamps, FlickeringOnesDontTakeTurns) {
    constexpr u32 torches = 12;
    const HandlePtr<HGrModel> model = MakeBox();
    std::vector<HandlePtr<HGrLight>> lamps;
    for (u32 i = 0; i < torches; ++i) {
        const f32 angle = TURN * f32(i) / torches;
        lamps.emplace_back(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1));
        GrLightSetPosition(lamps.back().get(), {60 * std::sin(angle), 60 * std::cos(angle), 0}, false);
        GrLightSetRange(lamps.back().get(), 0, 400);
    }
    const auto lightOnIt = [&] {
        Begin(0xFF000000);
        Draw({model.get()});
        Capture("Torches");
        return s32(At(0, 0) & 0xFF);
    };
    s32 before = 0, largestChange = 0;
    for (u32 picture = 0; picture < 80; ++picture) {
        for (u32 i = 0; i < torches; ++i) {
            const f32 pace = 0.1f + 0.013f * f32(i);
            GrLightSetDiffuse(lamps[i].get(), 0xFFFFFFFF, 1 + 0.15f * std::sin(pace * f32(picture) + f32(i * i)));
        }
        const s32 light = lightOnIt();
        if (picture > 0)
            largestChange = std::max(largestChange, std::abs(light - before));
        before = light;
    }
    EXPECT_LE(largestChange, 5);

    // Those before the box burn on: what has gone out is not in their way.
    for (u32 i = 0; i < torches; ++i)
        GrLightSetDiffuse(lamps[i].get(), 0xFFFFFFFF, i >= 5 && i <= 7 ? 1 : 0);
    EXPECT_GT(lightOnIt(), before / 2);
}

// Bumps are lit by one light alone: the brightest, whenever it was made.
TEST_F(GrScene, TheBrightestLightShapesBumps) {
    constexpr char showsLight[] = R"(ps_1_1
        tex t0
        mov r0, v0
    )";
    const HandlePtr<HGrTexture> white = MakeTexture(1, 1, {0xFFFFFFFF});
    GrMatWritePass pass;
    pass.stages = {{0, {}}};
    pass.words = {0, DX9_TEX_LIGHT | DX9_TEX_WORLD_SPACE | DX9_TEX_TO_COLOR};
    pass.pixel = {showsLight, {}};
    GrMatWriteDesc desc;
    desc.textureCount = 1;
    desc.sortOrder = 1;
    desc.flags = 0x2;
    desc.layers = {{.op = 0}};
    desc.techniques = {{"low", {pass}}};
    const std::vector<u8> data = GrMaterialWriteData(desc);
    const HGrTexture textures[] = {white.get()};
    const HandlePtr<HGrMaterial> material(GrMaterialCreateFromData(u32(data.size()), data.data(), 1, textures, 0,
                                                                   nullptr, 0));
    const HandlePtr<HGrGeoset> box(GrGeosetCreateBox({-5, -5, -5}, {5, 5, 5}));
    const HGrGeometry geometry = box.get();
    const HGrMaterial look = material.get();
    const HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &look, nullptr, nullptr));
    GrTransIdentity(GR_TRANS_WORLD);
    GrModelSetTransform(model.get(), 0);
    LookAt({0, -30, 0}, {0, 0, 0});
    u32 seen[2];
    for (u32 sunFirst : {0, 1}) {
        HandlePtr<HGrLight> lights[2];
        for (u32 i = 0; i < 2; ++i) {
            const bool isSun = i != sunFirst;
            lights[i].reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, isSun ? 0xFFFFFFFF : 0xFF202020, 1));
            GrLightSetDirection(lights[i].get(), {isSun ? 1.f : -1.f, 0, 0}, false);
        }
        Begin(0xFF000000);
        Draw({model.get()});
        Capture("LightOfBumps");
        seen[sunFirst] = At(0, 0);
    }
    EXPECT_NE(seen[0], 0u);
    EXPECT_EQ(seen[0], seen[1]);
}
