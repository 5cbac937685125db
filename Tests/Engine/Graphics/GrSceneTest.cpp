#include "Engine/Graphics/GrCloth.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Graphics/GrGeo.h"
#include "Tests/Engine/Graphics/GrScene.h"

namespace {

constexpr u32 RED = 0xFFC83232, GREEN = 0xFF32C832, BLUE = 0xFF3232C8, WHITE = 0xFFFFFFFF;

}  // namespace

TEST_F(GrScene, ATexturedQuadHasItsCornersInPlace) {
    SetFlatView();
    auto texture = MakeTexture(2, 2, {RED, GREEN, BLUE, WHITE});
    auto material = MakeMaterial(texture.get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-0.5f, -0.5f, 0.5f, 0.5f}, 1, 1, material.get()));
    Begin();
    Draw({quad.get()});
    Capture("Quad");
    EXPECT_TRUE(Near(At(-0.25f, 0.25f), RED));
    EXPECT_TRUE(Near(At(0.25f, 0.25f), GREEN));
    EXPECT_TRUE(Near(At(-0.25f, -0.25f), BLUE));
    EXPECT_TRUE(Near(At(0.25f, -0.25f), WHITE));
    EXPECT_TRUE(Near(At(0.6f, 0), 0x203040));
    EXPECT_TRUE(Near(At(0, -0.6f), 0x203040));
}

TEST_F(GrScene, AModelThatWasNeverCapturedStandsInFrontOfTheScreen) {
    LookAt({15, -30, -15}, {0, 0, 0});
    auto material = MakeMaterial(MakeTexture(1, 1, {GREEN}).get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-0.5f, -0.5f, 0.5f, 0.5f}, 1, 0.5f, material.get()));
    const HGrModel model = quad.get();
    Begin();
    GrDevRenderModels(nullptr, 1, &model, 0);
    Capture("Uncaptured");
    EXPECT_TRUE(Near(At(0.4f, 0.4f), GREEN));
    EXPECT_TRUE(Near(At(0.6f, 0), 0x203040));
}

TEST_F(GrScene, DebugViewsTellKindsOfMaterialsApart) {
    constexpr u32 byKind = 5, bothSides = 0x80, blendByAlpha = 7;
    SetFlatView();
    auto white = MakeTexture(1, 1, {WHITE});
    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, WHITE, 0));
    GrLightSetAmbient(sun.get(), WHITE, 1);
    GrDevSetDebugMode(nullptr, byKind);
    const struct { u32 op, flags, color; } cases[] = {
        {0, 0, 0xE0E0E0},
        {0, bothSides, 0x00A0FF},
        {blendByAlpha, 0, 0xFF0000},
        {blendByAlpha, bothSides, 0xFF0000}};
    for (const auto& c : cases) {
        HandlePtr<HGrModel> quad(
            GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, MakeMaterial(white.get(), c.op, 0, c.flags).get()));
        Begin();
        Draw({quad.get()});
        Capture("Kinds");
        EXPECT_TRUE(Near(At(0, 0), c.color)) << c.op << " " << c.flags;
    }
    GrDevSetDebugMode(nullptr, 0);
}

TEST_F(GrScene, ATextureChangesWhileItIsShown) {
    SetFlatView();
    constexpr u32 dynamic = 0x40;
    auto texture = MakeTexture(1, 1, {RED}, dynamic);
    auto patch = MakeTexture(1, 1, {GREEN}, 0x2);
    auto material = MakeMaterial(texture.get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, material.get()));
    Begin();
    Draw({quad.get()});
    Capture("Change-1");
    EXPECT_TRUE(Near(At(0, 0), RED));

    GrTextureBlt(texture.get(), {0, 0}, patch.get(), {0, 0, 4, 2}, 0, 0);
    Begin();
    Draw({quad.get()});
    Capture("Change-2");
    EXPECT_TRUE(Near(At(0, 0.5f), GREEN));
    EXPECT_TRUE(Near(At(0, -0.5f), RED));
}

// What is taken for larger than it is gets drawn when nobody sees it, and covers what lies before it.
TEST_F(GrScene, AModelIsNoLargerThanItsSphere) {
    const auto material = MakeMaterial(MakeTexture(1, 1, {RED}).get());
    const HandlePtr<HGrModel> quad(GrModelCreateQuad({-3, -4, 3, 4}, 1, 1, material.get()));
    const HGrModel model = quad.get();
    f32 reach;
    Vec2 heights;
    GrModelsMeasureExtent(1, &model, {0, 0}, reach, heights);
    EXPECT_NEAR(reach, 5, 0.02f);
}

// Else it vanishes at the edge of the screen.
TEST_F(GrScene, AModelIsAsLargeAsItsBonesMakeIt) {
    const Vec3 corners[] = {{0, 0, -1}, {0, 0, 1}, {1, 0, 0}};
    const u16 indices[] = {0, 1, 2};
    const u32 slots = 2, slotList[] = {0, 1};
    const HandlePtr<HGrGeoset> triangle(
        GrGeosetCreateEx(3, GR_FVF_POSITION, corners, 3, indices, 1, &slots, slots, slotList, 0));
    const HGrGeometry geometry = triangle.get();
    const auto material = MakeMaterial(MakeTexture(1, 1, {RED}).get());
    const HGrMaterial look = material.get();
    const HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &look, nullptr, nullptr));
    for (const u32 slot : slotList) {
        GrTransIdentity(GR_TRANS_WORLD);
        GrTransScale(GR_TRANS_WORLD, 2);
        GrTransRotate(GR_TRANS_WORLD, {0, 0, 1}, f32(slot) * 3);
        GrModelSetTransform(model.get(), slot);
    }
    const HGrModel seen = model.get();
    f32 reach;
    Vec2 heights;
    GrModelsMeasureExtent(1, &seen, {0, 0}, reach, heights);
    EXPECT_LE(heights.x, -2);
    EXPECT_GE(heights.y, 2);
}

// However busy the frame is: a figure would have parts without their colour for a moment.
TEST_F(GrScene, ATextureIsNeverShownHalfDone) {
    constexpr u32 DYNAMIC = 0x40, changesOfAFrame = 60;
    SetFlatView();
    Begin();
    const auto whole = [](GrColor color) { return MakeTexture(4, 4, std::vector<u32>(16, color), DYNAMIC); };
    const auto busy = whole(RED), shown = whole(RED), layer = whole(WHITE);
    for (u32 i = 0; i < changesOfAFrame; ++i)
        GrTextureAdjust(busy.get(), 0, 1, 1, 1, 1);
    constexpr f32 noLight = 0;
    GrTextureAdjust(layer.get(), 0, 1, 0, 1, noLight);
    GrTextureBltFull(shown.get(), {0, 0}, layer.get(), 0);
    const auto material = MakeMaterial(shown.get());
    const HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, material.get()));
    Draw({quad.get()});
    Capture("Half-done");
    EXPECT_TRUE(Near(At(0, 0), 0));
}

TEST_F(GrScene, ARenderTargetIsATexture) {
    SetFlatView();
    HandlePtr<HGrTexture> target(GrTextureCreateRenderTarget({64, 64}, 0));
    auto material = MakeMaterial(target.get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-0.5f, -0.5f, 0.5f, 0.5f}, 1, 1, material.get()));
    auto inner = MakeMaterial(MakeTexture(1, 1, {GREEN}).get());
    HandlePtr<HGrModel> half(GrModelCreateQuad({-1, 0, 1, 1}, 1, 1, inner.get()));

    Begin();
    GrDevSetRenderTarget(nullptr, target.get(), true);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, RED);
    Draw({half.get()});
    GrDevSetRenderTarget(nullptr, nullptr, true);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    Draw({quad.get()});
    Capture("Target");
    EXPECT_TRUE(Near(At(0, 0.25f), GREEN));
    EXPECT_TRUE(Near(At(0, -0.25f), RED));
    EXPECT_TRUE(Near(At(0.75f, 0), 0x203040));
}

TEST_F(GrScene, ATargetMayBeGivenUpAtAnyTime) {
    for (bool whileSet : {true, false}) {
        HandlePtr<HGrTexture> target(GrTextureCreateRenderTarget({64, 64}, 0));
        Begin();
        GrDevSetRenderTarget(nullptr, target.get(), true);
        GrDevClear(nullptr, DDI_CLEAR_COLOR, RED);
        if (whileSet)
            target.reset();
        GrDevSetRenderTarget(nullptr, nullptr, true);
        target.reset();
        GrDevClear(nullptr, DDI_CLEAR_COLOR, GREEN);
        Capture("Target-gone");
        EXPECT_TRUE(Near(At(0, 0), GREEN)) << whileSet;
    }
}

TEST_F(GrScene, TextIsDrawnWithEachEffect) {
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {0, 0, f32(SIZE), f32(SIZE)}, 100);
    HandlePtr<HGrFont> font(GrFontCreateDefault());
    const std::u16string text = u"Quick brown fox 0123";
    const u32 effects[] = {0, 0x1, 0x8, 0x10, 0x40, GR_TEXT_UNDERLINE, GR_TEXT_STRIKEOUT};
    Begin(0xFF406080);
    f32 y = 226;
    for (u32 effect : effects) {
        HandlePtr<HGrModel> line(GrFontBuildModel(font.get(), text.data(), u32(text.size()), 21, {8, y, 1},
                                                  {0, 0, 256, 256}, WHITE, effect));
        ASSERT_TRUE(line);
        Draw({line.get()});
        y -= 34;
    }
    Capture("Text");
    const auto bright = std::count_if(pixels.begin(), pixels.end(), [](u32 pixel) { return (pixel & 0xFF) > 0xE0; });
    EXPECT_GT(bright, 2000);
    EXPECT_LT(bright, 20'000);
    // Nothing is blurred: the underline of the sixth line is one row of pixels, wholly white.
    const u32 underline = (SIZE - 1 - (226 - 5 * 34)) * SIZE + 100;
    EXPECT_TRUE(Near(pixels[underline], WHITE));
    EXPECT_TRUE(Near(pixels[underline + SIZE], 0x406080));
}

// A sign behind a low letter must not move into it.
TEST_F(GrScene, AFullStopIsAsWideBehindAnyLetter) {
    HandlePtr<HGrFont> font(GrFontCreateDefault());
    auto width = [&](const char16_t* text, u32 count) {
        u32 fitting;
        f32 units;
        GrFontMeasure(font.get(), text, count, 1000, 21, 0, fitting, units);
        return units;
    };
    EXPECT_EQ(width(u"a.", 2) - width(u"a", 1), width(u"l.", 2) - width(u"l", 1));
}

TEST_F(GrScene, ALitBoxFadesIntoTheFog) {
    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, WHITE, 1));
    GrLightSetAmbient(sun.get(), 0xFF404040, 1);
    GrLightSetDirection(sun.get(), {0, 1, 0}, false);
    GrLightEnable(sun.get());
    GrDevSetFog(nullptr, 0xFF808080, 10, 200);

    auto texture = MakeTexture(2, 2, {WHITE, RED, RED, WHITE});
    constexpr u32 litByVertexColor = 0x2 | 0x20;
    auto material = MakeMaterial(texture.get(), 0, litByVertexColor);
    HandlePtr<HGrGeoset> box(GrGeosetCreateBox({-5, -5, -5}, {5, 5, 5}));
    HGrGeometry geometry = box.get();
    HGrMaterial look = material.get();
    HandlePtr<HGrModel> nearBox(GrModelCreate(1, &geometry, &look, nullptr, nullptr));
    HandlePtr<HGrModel> farBox(GrModelCreate(1, &geometry, &look, nullptr, nullptr));

    LookAt({15, -30, -15}, {0, 0, 0});
    GrTransIdentity(GR_TRANS_WORLD);
    GrModelSetTransform(nearBox.get(), 0);
    GrTransTranslate(GR_TRANS_WORLD, {-40, 130, 0});
    GrModelSetTransform(farBox.get(), 0);
    GrTransIdentity(GR_TRANS_WORLD);
    Begin(0xFF808080);
    Draw({nearBox.get(), farBox.get()});
    Capture("Box");
    EXPECT_FALSE(Near(At(0, 0), 0x808080));
}

TEST_F(GrScene, ClothHangsFromItsPinsAndSwings) {
    constexpr u32 side = 9;
    struct Vertex { Vec3 position; Vec2 uv; };
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    std::vector<GrClothConstraint> constraints;
    for (u32 row = 0; row < side; ++row)
        for (u32 column = 0; column < side; ++column) {
            vertices.push_back({{f32(column) - 4, 0, f32(row) - 4}, {f32(column) / 8, f32(row) / 8}});
            const u16 at = u16(row * side + column);
            if (column + 1 < side)
                constraints.push_back({at, u16(at + 1), 1});
            if (row + 1 < side)
                constraints.push_back({at, u16(at + side), 1});
            if (column + 1 < side && row + 1 < side)
                for (u32 corner : {0u, 1u, side, 1u, side + 1, side})
                    indices.push_back(u16(at + corner));
        }
    GrClothDesc desc{};
    desc.texSetCount = 1;
    desc.vertexCount = u32(vertices.size());
    desc.vertices = vertices.data();
    desc.indices = indices;
    desc.pinnedCount = side;                      // the upper edge; up is negative z
    desc.flags = GR_CLOTH_DOUBLE_SIDED | GR_CLOTH_UNIT_NORMALS;
    HandlePtr<HGrCloth> cloth(GrClothCreate(desc));
    GrClothSetConstraints(cloth.get(), 0, constraints);

    auto texture = MakeTexture(2, 2, {WHITE, RED, RED, WHITE});
    auto material = MakeMaterial(texture.get());
    HGrGeometry geometry = cloth.get();
    HGrMaterial look = material.get();
    HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &look, nullptr, nullptr));
    GrTransIdentity(GR_TRANS_WORLD);
    GrModelSetTransform(model.get(), 0);
    LookAt({3, -16, -1}, {0, 0, 0});

    auto run = [&](int steps, const Vec3& push, f32 seconds = 1 / 30.f) {
        for (int i = 0; i < steps; ++i)
            GrClothStep(cloth.get(), 8, seconds, model.get(), 0, push, 1);
        Begin();
        Draw({model.get()});
    };
    run(1, {0, 0, 98});
    Capture("Cloth-1");
    const std::vector<u32> hanging = pixels;
    EXPECT_FALSE(Near(At(0, 0), 0x203040));
    run(30, {60, 40, 98});
    Capture("Cloth-2");
    EXPECT_NE(hanging, pixels);

    // Whoever turned round and went elsewhere while nobody looked has it hang as before.
    const auto hangAt = [&](const Vec3& place, f32 turn, int steps, f32 seconds = 1 / 30.f) {
        GrTransIdentity(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, place);
        GrTransRotate(GR_TRANS_WORLD, {0, 0, 1}, turn);
        GrModelSetTransform(model.get(), 0);
        LookAt(place + Vec3{std::cos(turn) * 3 + std::sin(turn) * 16, std::sin(turn) * 3 - std::cos(turn) * 16, -1},
               place);
        run(steps, {0, 0, 98}, seconds);
        Capture("Cloth-3");
        return pixels;
    };
    hangAt({}, 0, 300);
    const std::vector<u32> before = hangAt({}, 0, 1);
    const auto countOthers = [&](const std::vector<u32>& than, const std::vector<u32>& after) {
        u32 others = 0;
        for (size_t i = 0; i < than.size(); ++i)
            others += !Near(than[i], after[i]);
        return others;
    };
    for (const Vec3& place : {Vec3{}, {900, 0, 0}})
        EXPECT_LT(countOthers(before, hangAt(place, place.x ? 0 : PI, 1)), before.size() / 50) << place.x;

    // On a steady way a slow frame changes nothing.
    f32 x = 900;
    for (u32 i = 0; i < 300; ++i) {
        GrTransIdentity(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, {x += 0.1f, 0, 0});
        GrModelSetTransform(model.get(), 0);
        GrClothStep(cloth.get(), 8, 1 / 30.f, model.get(), 0, {0, 0, 98}, 1);
    }
    const std::vector<u32> onTheWay = hangAt({x += 0.1f, 0, 0}, 0, 1);
    for (f32 frames : {20, 1, 1})
        EXPECT_LT(countOthers(onTheWay, hangAt({x += 0.1f * frames, 0, 0}, 0, 1, frames / 30)), before.size() / 50);
}

// A sphere comes down from far above onto the edge of a roof, whose sides fall by half of their width.
TEST_F(GrScene, ASphereRestsExactlyOnTheGround) {
    constexpr f32 steepness = 0.5f, above = 12'000, side = 50;
    const Vec3 corners[] = {{-side, -side, side * steepness}, {-side, side, side * steepness}, {0, -side, 0},
                            {0, side, 0}, {side, -side, side * steepness}, {side, side, side * steepness}};
    const u16 indices[] = {0, 1, 2, 2, 1, 3, 2, 3, 4, 4, 3, 5};
    const HandlePtr<HGrGeoset> roof(GrGeosetCreate(6, GR_FVF_POSITION, corners, u32(std::size(indices)), indices, 0));
    GrTransIdentity(GR_TRANS_WORLD);
    const f32 slant = std::hypot(1.f, steepness);
    for (f32 radius : {3, 6, 12, 24})
        for (f32 x = 0; x < 20; x += 0.7f) {
            const bool onEdge = x < radius * steepness / slant;
            const f32 centre = onEdge ? std::sqrt(radius * radius - x * x) : radius * slant - x * steepness;
            f32 distance = 0;
            ASSERT_TRUE(GrGeosetRayHeight(roof.get(), {x, x / 3, -above}, {0, 0, 1}, radius, distance));
            EXPECT_NEAR(above - distance, centre, 0.02f) << "radius " << radius << " at " << x;
        }
}
