/*
 * Draws small scenes and checks a few pixels at places where the right colour is known, from flat
 * quads and text to lit boxes and cloth. Flat tests use coordinates from -1 to 1, so the position
 * of a quad is also the position to read with At. Some tests check measurements instead of images:
 * the extent of models, the width of text and the height at which a sphere lands. The cloth tests
 * share a fixture whose camera follows the cloth, so that images from different places can be
 * compared.
 */
#include "Engine/Graphics/FntColor.h"
#include "Engine/Graphics/GrCloth.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Tests/Engine/Graphics/GrScene.h"

namespace {

constexpr u32 RED = 0xFFC83232, GREEN = 0xFF32C832, BLUE = 0xFF3232C8, WHITE = 0xFFFFFFFF;

}  // namespace

TEST_F(GrScene, TexturedQuadIsDrawnTheRightWayUp) {
    SetFlatView();
    auto texture = MakeTexture(2, 2, {RED, GREEN, BLUE, WHITE});
    auto material = MakeMaterial(texture.get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-0.5f, -0.5f, 0.5f, 0.5f}, 1, 1, material.get()));
    Begin();
    Draw({quad.get()});
    Capture("Quad");
    // These points are the centres of the four quarters. The first row of the texture has to
    // appear at the top, so a flipped image would exchange red and blue.
    EXPECT_TRUE(Near(At(-0.25f, 0.25f), RED));
    EXPECT_TRUE(Near(At(0.25f, 0.25f), GREEN));
    EXPECT_TRUE(Near(At(-0.25f, -0.25f), BLUE));
    EXPECT_TRUE(Near(At(0.25f, -0.25f), WHITE));
    // The quad ends at 0.5, so the background shows at 0.6.
    EXPECT_TRUE(Near(At(0.6f, 0), 0x203040));
    EXPECT_TRUE(Near(At(0, -0.6f), 0x203040));
}

TEST_F(GrScene, ModelWithoutCapturedViewUsesScreenCoordinates) {
    // This view would draw the quad in perspective and from the side. It must have no effect,
    // because the model is rendered directly, without the capture that Draw makes.
    LookAt({15, -30, -15}, {0, 0, 0});
    // The temporary texture handle ends with this statement, so drawing works only if the material
    // keeps the texture.
    auto material = MakeMaterial(MakeTexture(1, 1, {GREEN}).get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-0.5f, -0.5f, 0.5f, 0.5f}, 1, 0.5f, material.get()));
    const HGrModel model = quad.get();
    Begin();
    GrDevRenderModels(nullptr, 1, &model, 0);
    Capture("Uncaptured");
    EXPECT_TRUE(Near(At(0.4f, 0.4f), GREEN));
    EXPECT_TRUE(Near(At(0.6f, 0), 0x203040));
}

TEST_F(GrScene, DebugViewColorsMaterialsByType) {
    constexpr u32 byType = 5;
    SetFlatView();
    auto white = MakeTexture(1, 1, {WHITE});
    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, WHITE, 0));
    // Full white ambient light and no directed light let the debug colours appear without shading.
    GrLightSetAmbient(sun.get(), WHITE, 1);
    GrDevSetDebugMode(nullptr, byType);
    // The last two cases expect the same colour: blending takes priority over being two-sided.
    const struct { u32 blend, flags, color; } cases[] = {
        {GR_BLEND_REPLACE, 0, 0xE0E0E0},
        {GR_BLEND_REPLACE, GR_MATERIAL_TWO_SIDED, 0x00A0FF},
        {GR_BLEND_BY_ALPHA, 0, 0xFF0000},
        {GR_BLEND_BY_ALPHA, GR_MATERIAL_TWO_SIDED, 0xFF0000}};
    for (const auto& c : cases) {
        HandlePtr<HGrModel> quad(
            GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, MakeMaterial(white.get(), c.blend, 0, c.flags).get()));
        Begin();
        Draw({quad.get()});
        Capture("Types");
        EXPECT_TRUE(Near(At(0, 0), c.color)) << c.blend << " " << c.flags;
    }
    GrDevSetDebugMode(nullptr, 0);
}

TEST_F(GrScene, ChangedTextureIsUpdatedOnTheDevice) {
    SetFlatView();
    auto texture = MakeTexture(1, 1, {RED}, GR_TEX_DYNAMIC);
    auto patch = MakeTexture(1, 1, {GREEN}, GR_TEX_KEEP_PIXELS);
    auto material = MakeMaterial(texture.get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, material.get()));
    // The first image puts the red texture to use. Without it, the change could reach the device
    // as part of the first upload, and an update would not be tested.
    Begin();
    Draw({quad.get()});
    Capture("Change-1");
    EXPECT_TRUE(Near(At(0, 0), RED));

    // The copied area is the upper half of the 4 x 4 texels, so the lower half must stay red.
    GrTextureBlt(texture.get(), {0, 0}, patch.get(), {0, 0, 4, 2}, 0, 0);
    Begin();
    Draw({quad.get()});
    Capture("Change-2");
    EXPECT_TRUE(Near(At(0, 0.5f), GREEN));
    EXPECT_TRUE(Near(At(0, -0.5f), RED));
}

// With too large bounds, models would be drawn while they are off-screen, and in the wrong order.
TEST_F(GrScene, BoundsOfSinglePartAreNotEnlarged) {
    const auto material = MakeMaterial(MakeTexture(1, 1, {RED}).get());
    const HandlePtr<HGrModel> quad(GrModelCreateQuad({-3, -4, 3, 4}, 1, 1, material.get()));
    const HGrModel model = quad.get();
    f32 reach;
    Vec2 heights;
    GrModelsMeasureExtent(1, &model, {0, 0}, reach, heights);
    // The corners at 3 and 4 are hypot(3, 4) = 5 from the centre, so 5 is the smallest radius that
    // holds the quad.
    EXPECT_NEAR(reach, 5, 0.02f);
}

// If the bounds ignored the scale of bones, an enlarged model would disappear at the edge of the screen.
TEST_F(GrScene, BoundsIncludeBoneScale) {
    const Vec3 corners[] = {{0, 0, -1}, {0, 0, 1}, {1, 0, 0}};
    const u16 indices[] = {0, 1, 2};
    // The only part uses two transform slots, so its bounds have to cover the triangle as placed
    // by each of them.
    const u32 slotCount = 2, slotList[] = {0, 1};
    const HandlePtr<HGrGeoset> triangle(
        GrGeosetCreateEx(3, GR_FVF_POSITION, corners, 3, indices, 1, &slotCount, slotCount, slotList, 0));
    const HGrGeometry geometry = triangle.get();
    const auto material = MakeMaterial(MakeTexture(1, 1, {RED}).get());
    const HGrMaterial materialHandle = material.get();
    const HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &materialHandle, nullptr, nullptr));
    for (const u32 slot : slotList) {
        GrTransIdentity(GR_TRANS_WORLD);
        GrTransScale(GR_TRANS_WORLD, 2);
        // Turning about z leaves heights alone, so the scale of 2 alone takes them from -1 and 1
        // to -2 and 2.
        GrTransRotate(GR_TRANS_WORLD, {0, 0, 1}, f32(slot) * 3);
        GrModelSetTransform(model.get(), slot);
    }
    const HGrModel modelHandle = model.get();
    f32 reach;
    Vec2 heights;
    GrModelsMeasureExtent(1, &modelHandle, {0, 0}, reach, heights);
    // The bounds may be larger than needed here, but not smaller.
    EXPECT_LE(heights.x, -2);
    EXPECT_GE(heights.y, 2);
}

// If changes were postponed when many textures change in one frame, parts of a character would have no colour for a
// moment.
TEST_F(GrScene, PendingTextureChangesAreFinishedBeforeDrawing) {
    constexpr u32 changesPerFrame = 60;
    SetFlatView();
    // The frame begins before the changes, so that all of them and the drawing fall into the same
    // frame.
    Begin();
    const auto makeFilled = [](GrColor color) {
        return MakeTexture(4, 4, std::vector<u32>(16, color), GR_TEX_DYNAMIC);
    };
    const auto otherTexture = makeFilled(RED), texture = makeFilled(RED), layer = makeFilled(WHITE);
    for (u32 i = 0; i < changesPerFrame; ++i)
        GrTextureAdjust(otherTexture.get(), 0, 1, 1, 1, 1);
    constexpr f32 noLight = 0;
    // The changes form a chain: the layer has to turn black before it is copied, and the copy has
    // to be done before the quad is drawn. A skipped step would leave the quad white or red
    // instead of black.
    GrTextureAdjust(layer.get(), 0, 1, 0, 1, noLight);
    GrTextureBltFull(texture.get(), {0, 0}, layer.get(), 0);
    const auto material = MakeMaterial(texture.get());
    const HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, material.get()));
    Draw({quad.get()});
    Capture("Pending-changes");
    EXPECT_TRUE(Near(At(0, 0), 0));
}

TEST_F(GrScene, RenderTargetCanBeDrawnAsTexture) {
    SetFlatView();
    HandlePtr<HGrTexture> target(GrTextureCreateRenderTarget({64, 64}, 0));
    auto material = MakeMaterial(target.get());
    HandlePtr<HGrModel> quad(GrModelCreateQuad({-0.5f, -0.5f, 0.5f, 0.5f}, 1, 1, material.get()));
    auto inner = MakeMaterial(MakeTexture(1, 1, {GREEN}).get());
    HandlePtr<HGrModel> half(GrModelCreateQuad({-1, 0, 1, 1}, 1, 1, inner.get()));

    Begin();
    GrDevSetRenderTarget(nullptr, target.get(), true);
    // The viewport is given in fractions of the target. It is set again after each switch, as the
    // target has 64 x 64 pixels and the window 256 x 256.
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, RED);
    Draw({half.get()});
    GrDevSetRenderTarget(nullptr, nullptr, true);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    Draw({quad.get()});
    Capture("Target");
    // The green half was drawn at the top of the target and must be at the top of the quad as
    // well.
    EXPECT_TRUE(Near(At(0, 0.25f), GREEN));
    EXPECT_TRUE(Near(At(0, -0.25f), RED));
    // Begin cleared the window before the switch, so this pixel shows that clearing the target to
    // red did not reach the window.
    EXPECT_TRUE(Near(At(0.75f, 0), 0x203040));
}

TEST_F(GrScene, RenderTargetCanBeReleasedWhileInUse) {
    for (bool whileInUse : {true, false}) {
        HandlePtr<HGrTexture> target(GrTextureCreateRenderTarget({64, 64}, 0));
        Begin();
        GrDevSetRenderTarget(nullptr, target.get(), true);
        GrDevClear(nullptr, DDI_CLEAR_COLOR, RED);
        if (whileInUse)
            target.reset();
        GrDevSetRenderTarget(nullptr, nullptr, true);
        target.reset();
        GrDevClear(nullptr, DDI_CLEAR_COLOR, GREEN);
        Capture("Released-target");
        // Green proves that the last clear went to the window and not to the released target.
        EXPECT_TRUE(Near(At(0, 0), GREEN)) << whileInUse;
    }
}

TEST_F(GrScene, DrawsTextWithEveryEffect) {
    GrTransIdentity(GR_TRANS_PROJECTION);
    // One unit is one pixel, with y upwards from the lower edge, so glyphs can match the pixels
    // exactly.
    GrTransOrtho(GR_TRANS_PROJECTION, {0, 0, f32(SIZE), f32(SIZE)}, 100);
    HandlePtr<HGrFont> font(GrFontCreateDefault());
    const std::u16string text = u"Quick brown fox 0123";
    const u32 effects[] = {0, FONT_BOLD, FONT_OUTLINE, FONT_SHADOW, FONT_SHADOW_SOFT, FONT_UNDERLINE, FONT_STRIKEOUT};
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
    // The background has 0x80 in its blue channel, so just the text counts as bright. The limits
    // catch missing text as well as filled blocks.
    EXPECT_GT(bright, 2000);
    EXPECT_LT(bright, 20'000);
    // Text must not be blurred: the underline of the sixth line is a single row of white pixels.
    const u32 underline = (SIZE - 1 - (226 - 5 * 34)) * SIZE + 100;
    EXPECT_TRUE(Near(pixels[underline], WHITE));
    EXPECT_TRUE(Near(pixels[underline + SIZE], 0x406080));
}

// Punctuation marks must not move under the letter before them.
TEST_F(GrScene, FullStopHasTheSameWidthAfterAnyLetter) {
    HandlePtr<HGrFont> font(GrFontCreateDefault());
    auto measure = [&](const char16_t* text, u32 count) {
        u32 fitting;
        f32 textWidth;
        GrFontMeasure(font.get(), text, count, 1000, 21, 0, fitting, textWidth);
        return textWidth;
    };
    // Subtracting the width of the letter leaves what the full stop adds. With kerning, it could
    // differ between a and l.
    EXPECT_EQ(measure(u"a.", 2) - measure(u"a", 1), measure(u"l.", 2) - measure(u"l", 1));
}

TEST_F(GrScene, DrawsLitBoxesInFog) {
    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, WHITE, 1));
    GrLightSetAmbient(sun.get(), 0xFF404040, 1);
    GrLightSetDirection(sun.get(), {0, 1, 0}, false);
    GrLightEnable(sun.get());
    // The fog has the colour of the background, so distant things fade into it. The near box is
    // about 37 from the eye and the far one about 170, both between 10 and 200.
    GrDevSetFog(nullptr, 0xFF808080, 10, 200);

    auto texture = MakeTexture(2, 2, {WHITE, RED, RED, WHITE});
    constexpr u32 litByVertexColor = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
    auto material = MakeMaterial(texture.get(), 0, litByVertexColor);
    HandlePtr<HGrGeoset> box(GrGeosetCreateBox({-5, -5, -5}, {5, 5, 5}));
    HGrGeometry geometry = box.get();
    HGrMaterial materialHandle = material.get();
    HandlePtr<HGrModel> nearBox(GrModelCreate(1, &geometry, &materialHandle, nullptr, nullptr));
    HandlePtr<HGrModel> farBox(GrModelCreate(1, &geometry, &materialHandle, nullptr, nullptr));

    LookAt({15, -30, -15}, {0, 0, 0});
    GrTransIdentity(GR_TRANS_WORLD);
    // The model takes the world matrix that is set at this moment. That is why the stack can be
    // changed for the second box without moving the first.
    GrModelSetTransform(nearBox.get(), 0);
    GrTransTranslate(GR_TRANS_WORLD, {-40, 130, 0});
    GrModelSetTransform(farBox.get(), 0);
    GrTransIdentity(GR_TRANS_WORLD);
    Begin(0xFF808080);
    Draw({nearBox.get(), farBox.get()});
    Capture("Box");
    EXPECT_FALSE(Near(At(0, 0), 0x808080));
}

// A square cloth that hangs from its upper edge. Its model can be moved and rotated.
class GrClothScene : public GrScene {
protected:
    // Up is negative z, so gravity is positive.
    static constexpr Vec3 GRAVITY = {0, 0, 98};
    static constexpr f32 FRAME_SECONDS = 1 / 30.f;

    void SetUp() override {
        GrScene::SetUp();
        constexpr u32 side = 9;
        struct Vertex { Vec3 position; Vec2 uv; };
        std::vector<Vertex> vertices;
        std::vector<u16> indices;
        std::vector<GrClothConstraint> constraints;
        // Vertices are stored row by row with a spacing of 1, starting at the upper edge z = -4.
        // The order matters, because the first nine vertices are the pinned ones.
        for (u32 row = 0; row < side; ++row)
            for (u32 column = 0; column < side; ++column) {
                vertices.push_back({{f32(column) - 4, 0, f32(row) - 4}, {f32(column) / 8, f32(row) / 8}});
                const u16 index = u16(row * side + column);
                if (column + 1 < side)
                    constraints.push_back({index, u16(index + 1), 1});
                if (row + 1 < side)
                    constraints.push_back({index, u16(index + side), 1});
                if (column + 1 < side && row + 1 < side)
                    for (u32 corner : {0u, 1u, side, 1u, side + 1, side})
                        indices.push_back(u16(index + corner));
            }
        GrClothDesc desc{};
        desc.texSetCount = 1;
        desc.vertexCount = u32(vertices.size());
        desc.vertices = vertices.data();
        desc.indices = indices;
        desc.pinnedCount = side;                  // the upper edge; up is negative z
        desc.flags = GR_CLOTH_DOUBLE_SIDED | GR_CLOTH_UNIT_NORMALS;
        cloth.reset(GrClothCreate(desc));
        GrClothSetConstraints(cloth.get(), 0, constraints);

        const auto material = MakeMaterial(MakeTexture(2, 2, {WHITE, RED, RED, WHITE}).get());
        const HGrGeometry geometry = cloth.get();
        const HGrMaterial materialHandle = material.get();
        model.reset(GrModelCreate(1, &geometry, &materialHandle, nullptr, nullptr));
        // Sets the transform before the first step, since GrClothStep also gets the model.
        MoveTo({}, 0);
    }

    void MoveTo(const Vec3& position, f32 angle) {
        GrTransIdentity(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, position);
        GrTransRotate(GR_TRANS_WORLD, {0, 0, 1}, angle);
        GrModelSetTransform(model.get(), 0);
        const f32 sine = std::sin(angle), cosine = std::cos(angle);
        // The camera offset {3, -16, -1} is turned by the same angle as the model. So the cloth
        // looks the same from any position, and a difference between images comes from its own
        // movement.
        LookAt(position + Vec3{cosine * 3 + sine * 16, sine * 3 - cosine * 16, -1}, position);
    }
    void Simulate(int frameCount, const Vec3& acceleration, f32 seconds = FRAME_SECONDS) {
        for (int i = 0; i < frameCount; ++i)
            GrClothStep(cloth.get(), 8, seconds, model.get(), 0, acceleration, 1);
    }
    std::vector<u32> DrawCloth(const std::string& name) {
        Begin();
        Draw({model.get()});
        Capture(name);
        // Returns a copy, because the next Capture overwrites the pixels.
        return pixels;
    }
    static void ExpectSimilar(const std::vector<u32>& a, const std::vector<u32>& b) {
        u32 differences = 0;
        for (size_t i = 0; i < a.size(); ++i)
            differences += !Near(a[i], b[i]);
        // About 2 percent of the image may differ, which is 1310 of 65,536 pixels. This allows for
        // small shifts along the edges.
        EXPECT_LT(differences, a.size() / 50);
    }

    HandlePtr<HGrCloth> cloth;
    HandlePtr<HGrModel> model;
};

TEST_F(GrClothScene, ClothSwingsInTheWind) {
    Simulate(1, GRAVITY);
    const std::vector<u32> hanging = DrawCloth("Cloth-hanging");
    EXPECT_FALSE(Near(At(0, 0), 0x203040));
    // A second of wind is added to gravity. The images are compared exactly, so any visible
    // movement is enough.
    Simulate(30, GRAVITY + Vec3{60, 40, 0});
    EXPECT_NE(hanging, DrawCloth("Cloth-wind"));
}

TEST_F(GrClothScene, ClothDoesNotSwingAfterJumpsAndSuddenTurns) {
    // Ten seconds let the cloth come to rest, so that later movement can only come from the moves.
    Simulate(300, GRAVITY);
    const std::vector<u32> hanging = DrawCloth("Cloth-still");
    // First a half turn on the spot, then a jump by 900 that also turns back. With a single step
    // after each, cloth that took the move for real motion would be far out of place.
    const struct { Vec3 position; f32 angle; } moves[] = {{{0, 0, 0}, PI}, {{900, 0, 0}, 0}};
    for (const auto& move : moves) {
        MoveTo(move.position, move.angle);
        Simulate(1, GRAVITY);
        ExpectSimilar(hanging, DrawCloth("Cloth-moved"));
    }
}

TEST_F(GrClothScene, SlowFramesDoNotDisturbClothAtConstantSpeed) {
    f32 x = 0;
    const auto walk = [&](f32 frames) {
        // The distance grows with the duration of the frame, so the speed stays at 3 units per
        // second. A frame of 20 moves the cloth by 2 units in two thirds of a second.
        MoveTo({x += 0.1f * frames, 0, 0}, 0);
        Simulate(1, GRAVITY, frames * FRAME_SECONDS);
    };
    // After 20 seconds of walking, the cloth has reached a steady shape, which serves as the
    // reference.
    for (u32 i = 0; i < 600; ++i)
        walk(1);
    const std::vector<u32> walking = DrawCloth("Cloth-walking");
    // The two normal frames after the slow one catch a swing that starts late.
    for (f32 frames : {20, 1, 1}) {
        walk(frames);
        ExpectSimilar(walking, DrawCloth("Cloth-slow-frame"));
    }
}

// Drops a sphere from far above onto the ridge of a roof, whose height falls by half of its width.
TEST_F(GrScene, SphereSweepIsExactOverLongDistances) {
    // At 12,000 neighbouring floats are about 0.001 apart, but their squares are 16 apart, more
    // than the squared radius of 3. A calculation with squared distances from the start would lose
    // the sphere, while the tolerance below is 0.02.
    constexpr f32 steepness = 0.5f, startHeight = 12'000, side = 50;
    const Vec3 corners[] = {{-side, -side, side * steepness}, {-side, side, side * steepness}, {0, -side, 0},
                            {0, side, 0}, {side, -side, side * steepness}, {side, side, side * steepness}};
    const u16 indices[] = {0, 1, 2, 2, 1, 3, 2, 3, 4, 4, 3, 5};
    const HandlePtr<HGrGeoset> roof(GrGeosetCreate(6, GR_FVF_POSITION, corners, u32(std::size(indices)), indices, 0));
    GrTransIdentity(GR_TRANS_WORLD);
    const f32 slant = std::hypot(1.f, steepness);
    for (f32 radius : {3, 6, 12, 24})
        for (f32 x = 0; x < 20; x += 0.7f) {
            // The sphere touches a slope at x - radius * steepness / slant. If that is below 0,
            // the point lies beyond the ridge, and the ridge itself is hit. For radius 6 the limit
            // is 2.68.
            const bool isOnRidge = x < radius * steepness / slant;
            // For radius 6, x = 2.1 gives sqrt(36 - 4.41) = 5.62 on the ridge, and x = 7 gives
            // 6.71 - 3.5 = 3.21 on the slope. Both formulas agree at the limit, with 5.37.
            const f32 expectedHeight = isOnRidge ? std::sqrt(radius * radius - x * x) : radius * slant - x * steepness;
            f32 distance = 0;
            // The ray goes down along positive z and the ridge is at z = 0, so the start height
            // minus the distance is the height of the sphere's centre above the ridge. A y of x /
            // 3 keeps the path off the middle of the roof.
            ASSERT_TRUE(GrGeosetRayHeight(roof.get(), {x, x / 3, -startHeight}, {0, 0, 1}, radius, distance));
            EXPECT_NEAR(startHeight - distance, expectedHeight, 0.02f) << "radius " << radius << " at " << x;
        }
}
