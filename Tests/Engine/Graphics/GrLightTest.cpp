/*
 * Tests which lights a model gets, first through the selection function itself and then through
 * the brightness of drawn pixels. The first two tests read the bit mask that GrLightSelectForModel
 * fills for given bounds. The others draw a box with more lights than it can use and check the
 * pixel in the centre, because there the choice of lights matters rather than their number. Lights
 * belong to handles in the tests and act on later selections until those handles are reset.
 */
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrStage.h"
#include "Tests/Engine/Graphics/GrScene.h"

#include <random>

// Every model must get all point lights that reach it, with or without a partition, and after lights have moved.
TEST_F(GrScene, ModelsGetAllPointLightsInRange) {
    constexpr f32 mapSize = 96 * 32 * 4;
    // The fixed seed makes each run use the same sequence, so a failure can be repeated.
    std::mt19937 random(1);
    auto randomBetween = [&](f32 low, f32 high) { return std::uniform_real_distribution<f32>(low, high)(random); };
    struct TestLight {
        HandlePtr<HGrLight> handle;
        Vec3 position;
        f32  range;
    };
    std::vector<TestLight> lights(120);
    auto moveLight = [&](TestLight& light) {
        // Some lights are outside the map.
        light.position = {randomBetween(-500, mapSize + 500), randomBetween(-500, mapSize + 500),
                          randomBetween(-100, 100)};
        light.range = randomBetween(50, 900);
        GrLightSetPosition(light.handle.get(), light.position, false);
        GrLightSetRange(light.handle.get(), 0, light.range);
    };
    for (TestLight& light : lights) {
        light.handle.reset(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1));
        moveLight(light);
    }
    for (u32 round = 0; round < 4; ++round) {
        // Round 0 runs without a partition. Each later round sets three in a row, with no
        // selection between them, and then has to find the same lights as a plain search.
        for (u32 cellFactor : {32, 16, 32})         // a partition may be replaced immediately
            if (round > 0)
                GrLightZoneSetPartition(nullptr, {0, 0, mapSize, mapSize}, cellFactor);
        for (u32 i = 0; i < 500; ++i) {
            GrBounds bounds{};
            const Vec3 centre = {randomBetween(-500, mapSize + 500), randomBetween(-500, mapSize + 500), 0};
            const Vec3 half = {50, 50, 50};
            GrBoundsFromBox(bounds, centre - half, centre + half);
            u32 expectedCount = 0, lightMask = 0, batchMask = 0;
            for (const TestLight& light : lights) {
                const Vec3 range = {light.range, light.range, light.range};
                // This is the reference: it compares the box around each light with the model,
                // without any partition. A light counts if the boxes overlap, even if its sphere
                // misses the model.
                expectedCount += GrBoundsOverlapBox(bounds, light.position - range, light.position + range);
            }
            ASSERT_TRUE(GrLightSelectForModel(1, nullptr, nullptr, bounds, {}, true, lightMask, batchMask));
            // The mask has 32 bits, so the comparison works only while at most 32 lights reach one
            // model. Keep this in mind when you add lights or raise their range.
            ASSERT_EQ(u32(std::popcount(lightMask)), expectedCount) << "round " << round;
        }
        // Lights move while the partition of this round is still in place. The same light may be
        // picked more than once.
        for (u32 i = 0; i < 40; ++i)
            moveLight(lights[random() % lights.size()]);
    }
}

// A piece of terrain is wide, and has more lights than a device supports for one model.
TEST_F(GrScene, TerrainIsLitByTheLightNearTheCamera) {
    GrBounds terrain{};
    GrBoundsFromBox(terrain, {0, 0, -20}, {3072, 3072, 20});
    std::vector<HandlePtr<HGrLight>> lights(40);
    // The lights form a grid of 8 by 5, 400 apart in x and 700 in y. With a range of 500, each of
    // the 40 boxes overlaps the terrain.
    const auto getPosition = [](u32 i) { return Vec3{f32(i % 8) * 400, f32(i / 8) * 700, -100}; };
    for (u32 i = 0; i < lights.size(); ++i) {
        lights[i].reset(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1));
        GrLightSetPosition(lights[i].get(), getPosition(i), false);
        GrLightSetRange(lights[i].get(), 0, 500);
    }
    for (u32 i = 0; i < lights.size(); ++i) {
        u32 lightMask = 0, batchMask = 0;
        // The eye is about 166 from light i, while the next light is about 384 away, so the
        // nearest one is clear.
        const Vec3 eye = getPosition(i) + Vec3{50, 50, -150};
        ASSERT_TRUE(GrLightSelectForModel(1, nullptr, nullptr, terrain, eye, true, lightMask, batchMask));
        // The slot is the number of the light's bit in lightMask. It is not part of the public
        // interface, so the handle is resolved to the internal light.
        EXPECT_TRUE(lightMask >> HandleGet(lights[i].get(), HandleKey("grlt"))->slot & 1) << i;
    }
}

// For models that are reached by more than the eight lights that a device supports.
class GrManyLights : public GrScene {
protected:
    // Creates a white box in front of the camera.
    HandlePtr<HGrModel> MakeBox() {
        constexpr u32 litByVertexColor = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
        const HandlePtr<HGrTexture> white = MakeTexture(1, 1, {0xFFFFFFFF});
        const HandlePtr<HGrMaterial> material = MakeMaterial(white.get(), 0, litByVertexColor);
        const HandlePtr<HGrGeoset> box(GrGeosetCreateBox({-5, -5, -5}, {5, 5, 5}));
        const HGrGeometry geometry = box.get();
        const HGrMaterial materialHandle = material.get();
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &materialHandle, nullptr, nullptr));
        GrTransIdentity(GR_TRANS_WORLD);
        GrModelSetTransform(model.get(), 0);
        LookAt({0, -30, 0}, {0, 0, 0});
        return model;
    }
};

TEST_F(GrManyLights, BrightestLightsAreUsed) {
    const HandlePtr<HGrModel> model = MakeBox();
    // The bright lamp is created first, in the middle or last, so a choice by order of creation
    // fails in at least one round.
    for (u32 nearIndex : {0, 6, 11}) {
        std::vector<HandlePtr<HGrLight>> lights;
        for (u32 i = 0; i < 12; ++i) {
            const bool isNear = i == nearIndex;
            lights.emplace_back(GrLightCreate(GR_LIGHT_POINT, isNear ? 0xFFFF0000 : 0xFF000010, isNear ? 20 : 1));
            // The front of the box is at y = -5. The red lamp is 10 in front of it, and the dim
            // blue ones are 85 away.
            GrLightSetPosition(lights.back().get(), {0, isNear ? -15.f : -90.f, 0}, false);
            GrLightSetRange(lights.back().get(), 0, 200);
        }
        Begin(0xFF000000);
        Draw({model.get()});
        Capture("Lamps");
        // The blue lamps have no red, so a high red channel can only come from the near lamp.
        EXPECT_GT(At(0, 0) >> 16, 0x80u) << nearIndex;
    }
}

// There are more torches than a device supports, and all of them flicker.
TEST_F(GrManyLights, BrightnessStaysSteadyWhileManyTorchesFlicker) {
    constexpr u32 torchCount = 12;
    const HandlePtr<HGrModel> model = MakeBox();
    std::vector<HandlePtr<HGrLight>> lights;
    for (u32 i = 0; i < torchCount; ++i) {
        // The torches stand 30 degrees apart on a circle of radius 60. Torch 0 is behind the box
        // at y = 60, and torch 6 is on the camera's side at y = -60.
        const f32 angle = TURN * f32(i) / torchCount;
        lights.emplace_back(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1));
        GrLightSetPosition(lights.back().get(), {60 * std::sin(angle), 60 * std::cos(angle), 0}, false);
        GrLightSetRange(lights.back().get(), 0, 400);
    }
    const auto measureBrightness = [&] {
        Begin(0xFF000000);
        Draw({model.get()});
        Capture("Torches");
        return s32(At(0, 0) & 0xFF);
    };
    s32 previousBrightness = 0, maxChange = 0;
    for (u32 frame = 0; frame < 80; ++frame) {
        for (u32 i = 0; i < torchCount; ++i) {
            const f32 speed = 0.1f + 0.013f * f32(i);
            // Each torch varies by 15 percent with its own speed and phase, so their order by
            // brightness keeps changing. The slowest needs 63 frames for a full wave, which fits
            // into the 80 frames.
            GrLightSetDiffuse(lights[i].get(), 0xFFFFFFFF, 1 + 0.15f * std::sin(speed * f32(frame) + f32(i * i)));
        }
        const s32 brightness = measureBrightness();
        // The first frame has nothing to compare with. Later, a torch that suddenly replaced
        // another would show as a jump between two frames.
        if (frame > 0)
            maxChange = std::max(maxChange, std::abs(brightness - previousBrightness));
        previousBrightness = brightness;
    }
    EXPECT_LE(maxChange, 5);

    // Only the torches in front of the box keep burning. Those that are out must not replace them.
    for (u32 i = 0; i < torchCount; ++i)
        GrLightSetDiffuse(lights[i].get(), 0xFFFFFFFF, i >= 5 && i <= 7 ? 1 : 0);
    EXPECT_GT(measureBrightness(), previousBrightness / 2);
}

// Only one light affects bump maps. It must be the brightest one, whichever was created first.
TEST_F(GrScene, BumpMapsUseTheBrightestLight) {
    // The shader outputs the vertex colour v0 unchanged, so the pixel shows what the pass derived
    // from its light.
    constexpr char pixelShader[] = R"(ps_1_1
        tex t0
        mov r0, v0
    )";
    const HandlePtr<HGrTexture> white = MakeTexture(1, 1, {0xFFFFFFFF});
    GrMatWritePass pass;
    pass.stages = {{0, {}}};
    pass.words = {0, DX9_TEX_LIGHT | DX9_TEX_WORLD_SPACE | DX9_TEX_TO_COLOR};
    pass.pixel = {pixelShader, {}};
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
    const HGrMaterial materialHandle = material.get();
    const HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &materialHandle, nullptr, nullptr));
    GrTransIdentity(GR_TRANS_WORLD);
    GrModelSetTransform(model.get(), 0);
    LookAt({0, -30, 0}, {0, 0, 0});
    u32 colors[2];
    // The two rounds exchange the order of creation. The lights point in opposite directions along
    // x, so using the wrong one would change the colour.
    for (u32 sunIndex : {0, 1}) {
        HandlePtr<HGrLight> lights[2];
        for (u32 i = 0; i < 2; ++i) {
            const bool isSun = i == sunIndex;
            lights[i].reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, isSun ? 0xFFFFFFFF : 0xFF202020, 1));
            GrLightSetDirection(lights[i].get(), {isSun ? 1.f : -1.f, 0, 0}, false);
        }
        Begin(0xFF000000);
        Draw({model.get()});
        Capture("LightOfBumps");
        colors[sunIndex] = At(0, 0);
    }
    // The background is black as well. Without this check, two empty images would count as equal.
    EXPECT_NE(colors[0], 0u);
    EXPECT_EQ(colors[0], colors[1]);
}
