/*
 * Builds small scenes from geosets, materials and models, draws them with each back end, and
 * checks single pixels of the captured image. A typical test sets the view, starts a frame with
 * Begin, draws, calls Capture and then reads colours with At. The inputs are chosen so that the
 * expected colour follows from a short calculation, or so that two ways of drawing must agree. The
 * later tests write material files in memory, some with shader programs, and alter their bytes to
 * see how the loader and the renderer handle unusual data.
 */
#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrStage.h"
#include "Host/Direct3D/D3DTypes.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostInput.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/Direct3D/TestCache.h"
#include "Tests/Host/HostTestWindow.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sys/resource.h>

// Compares what the back end draws with colours that were calculated by hand. Channels may differ by 6 of 255.

namespace {

constexpr u32 WHITE = 0xFFFFFFFF;
// Bits of a layer's flags: together they multiply the texture by the lit vertex colour, which the
// light tests need.
constexpr u32 LAYER_MODULATE = 0x2, LAYER_VERTEX_COLOR = 0x20;

// Passed to GrGeosetCreate as raw bytes, so the fields must stay in the order that the position,
// normal and texture flags describe.
struct Vertex {
    Vec3 position, normal;
    Vec2 uv;
};

// Limits the value to 1, rounds it to 0..255 and copies it to red, green and blue: 0.75 becomes
// 191, or 0xBFBFBF. Light sums above 1 turn into white, as on the device.
u32 Grey(f32 value) {
    u32 level = u32(std::lround(std::min(value, 1.0f) * 255));
    return level * 0x10101;
}

}  // namespace

// Helpers for flat quads and models with one geoset. They return handles that the test must keep
// until it has drawn, or use within the same expression.
class Dx9Draw : public GrSceneOnBoth {
protected:
    // The quad faces the camera, which looks along z.
    static std::vector<Vertex> QuadVertices(f32 x0, f32 y0, f32 x1, f32 y1, f32 z = 1) {
        const Vec3 normal{0, 0, -1};
        // The corners go clockwise from the top left as the camera sees them, and the texture's
        // first row is at the top. The indices in MakeQuad and in the bone test depend on this
        // order.
        return {{{x0, y1, z}, normal, {0, 0}}, {{x1, y1, z}, normal, {1, 0}},
                {{x1, y0, z}, normal, {1, 1}}, {{x0, y0, z}, normal, {0, 1}}};
    }
    static HandlePtr<HGrGeoset> MakeQuad(f32 x0, f32 y0, f32 x1, f32 y1, f32 z = 1) {
        constexpr u16 indices[] = {0, 1, 2, 0, 2, 3};
        std::vector<Vertex> vertices = QuadVertices(x0, y0, x1, y1, z);
        return HandlePtr<HGrGeoset>(
            GrGeosetCreate(4, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, vertices.data(), 6, indices, 0));
    }
    static HandlePtr<HGrModel> MakeModel(HGrGeometry geometry, HGrMaterial material, GrColor color = WHITE) {
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &material, nullptr, &color));
        // The model takes the world matrix that is current in the next call, so a matrix left over
        // from an earlier step has to be cleared first.
        GrTransIdentity(GR_TRANS_WORLD);
        GrModelSetTransform(model.get(), 0);
        return model;
    }
    void SetSetting(u32 setting, u32 value) {
        GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, setting, value);
        // A failed ASSERT_TRUE leaves only this function. The test that called it goes on.
        ASSERT_TRUE(GrDevValidate(nullptr));
    }
    // Created while the fixture is constructed, which GoogleTest does before it calls SetUp, so
    // this must not depend on anything that SetUp prepares.
    HandlePtr<HGrTexture> white = MakeTexture(4, 4, std::vector<u32>(16, WHITE));
};

GR_ON_BOTH_DRIVERS(Dx9Draw);

TEST_P(Dx9Draw, LightsAddUp) {
    SetFlatView();
    auto quad = MakeQuad(-1, -1, 1, 1);
    auto material = MakeMaterial(white.get(), 0, LAYER_MODULATE | LAYER_VERTEX_COLOR);
    auto model = MakeModel(quad.get(), material.get());

    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF808080, 1));
    GrLightSetAmbient(sun.get(), 0xFF202020, 1);
    // The vector has length 1, as 0.75 + 0.25 = 1. The cosine of the angle to the quad's normal is
    // 0.5, so half of the light's colour arrives.
    GrLightSetDirection(sun.get(), {0, std::sqrt(0.75f), 0.5f}, false);       // 60 degrees from the normal
    GrLightEnable(sun.get());
    Begin(0);
    Draw({model.get()});
    Capture("Light-1");
    // Ambient light gives 32, and half of 128 gives 64: together 96, or 0x606060.
    EXPECT_TRUE(Near(At(0, 0), Grey(32 / 255.f + 0.5f * 128 / 255.f)));

    // At distance d and angle a, a point light gives cos(a) / d of its colour, times its range / 32.
    HandlePtr<HGrLight> lamp(GrLightCreate(GR_LIGHT_POINT, 0xFF404040, 1));
    // The quad is at z = 1, so the distance to its centre is 4 and the light arrives straight on.
    // With range 64, it adds 64 * 2 / 4 = 32 to the 96 of the sun, which makes 128.
    GrLightSetPosition(lamp.get(), {0, 0, -3}, false);
    GrLightSetRange(lamp.get(), 0, 64);
    GrLightEnable(lamp.get());
    Begin(0);
    Draw({model.get()});
    Capture("Light-2");
    EXPECT_TRUE(Near(At(0, 0), Grey((32 + 64 + 2 * 64 / 4.f) / 255)));

    // Lights without a range are extremely bright, but on Direct3D 8 only as bright as their colour.
    const bool isDirect3D8 = Driver() == GR_DRIVER_DX8;
    // In front of the quad, the lamp adds its full 64 on Direct3D 8, for 160 in total. Behind the
    // quad it adds nothing on either back end, which leaves the 96 of the sun.
    const struct { f32 z; u32 expected; } lights[] = {{-3, isDirect3D8 ? Grey((32 + 64 + 64) / 255.f) : WHITE},
                                                      {50, Grey((32 + 64) / 255.f)}};           // behind the quad
    for (const auto& light : lights) {
        // The new lamp is created before reset releases the old one, but only the new one is left
        // when the quad is drawn.
        lamp.reset(GrLightCreate(GR_LIGHT_POINT, 0xFF404040, 1));
        GrLightSetPosition(lamp.get(), {0, 0, light.z}, false);
        Begin(0);
        Draw({model.get()});
        Capture("Light-3");
        EXPECT_TRUE(Near(At(0, 0), light.expected)) << light.z;
    }
}

// Two draw flags: light that reaches around edges, and no directional lights.
TEST_P(Dx9Draw, LightFlagsOnlyWorkOnDirect3D9) {
    constexpr u32 wrapLight = 0x800, noDirectional = 0x1000;
    SetFlatView();
    auto quad = MakeQuad(-1, -1, 1, 1);
    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF808080, 1));
    GrLightSetAmbient(sun.get(), 0xFF202020, 1);
    GrLightSetDirection(sun.get(), {0, 0, 1}, false);
    // Each call makes a new material, as the draw flags are fixed when it is created.
    auto draw = [&](u32 flags) {
        auto material = MakeMaterial(white.get(), 0, LAYER_MODULATE | LAYER_VERTEX_COLOR, flags);
        auto model = MakeModel(quad.get(), material.get());
        Begin(0);
        Draw({model.get()});
        Capture("LightFlags");
        return At(0, 0);
    };
    // The light hits the quad straight on: 0x20 of ambient light and 0x80 of direct light.
    EXPECT_TRUE(Near(draw(0), 0xA0A0A0));
    // Without directional lights only the ambient light is left. Direct3D 8 ignores the flag and
    // shows the full sum.
    EXPECT_TRUE(Near(draw(noDirectional), Driver() == GR_DRIVER_DX8 ? 0xA0A0A0 : 0x202020));
    GrLightSetDirection(sun.get(), {1, 0, 0}, false);             // parallel to the quad
    EXPECT_TRUE(Near(draw(0), 0x202020));
    // Compares two truth values: on Direct3D 8 the quad must stay at its ambient colour, and on
    // Direct3D 9 it must not, as some light reaches around.
    EXPECT_EQ(Near(draw(wrapLight), 0x202020), Driver() == GR_DRIVER_DX8);
}

TEST_P(Dx9Draw, BonesMoveVertices) {
    SetFlatView();
    auto material = MakeMaterial(white.get());
    // Has to match the position, blend index and texture flags given to GrGeosetCreateEx below,
    // field by field.
    struct Skinned {
        Vec3 position;
        u32  bone;
        Vec2 uv;
    };
    // Draws a small quad for each bone, all in the same position. Each bone moves its quad to a column of its own.
    auto draw = [&](u32 boneCount, const char* name) {
        std::vector<Skinned> vertices;
        std::vector<u16> indices;
        // Each group of matrices has one member, and group n refers to slot n, so a vertex follows
        // exactly the bone whose number it carries.
        std::vector<u32> counts(boneCount, 1), slots;
        for (u32 bone = 0; bone < boneCount; ++bone) {
            u16 first = u16(vertices.size());
            // A quad is half as wide as its column, so each column has an empty half. With 7
            // bones, columns are 2/7 wide and quads 1/7.
            for (const Vertex& v : QuadVertices(0, -0.5f, 1.0f / f32(boneCount), 0.5f))
                vertices.push_back({v.position, bone, v.uv});
            for (u16 corner : {0, 1, 2, 0, 2, 3})
                indices.push_back(u16(first + corner));
            slots.push_back(bone);
        }
        HandlePtr<HGrGeoset> geoset(GrGeosetCreateEx(
            u32(vertices.size()), GR_FVF_POSITION | GR_FVF_BLEND_INDEX | GR_FVF_TEX0, vertices.data(),
            u32(indices.size()), indices.data(), boneCount, counts.data(), boneCount, slots.data(), 0));
        auto model = MakeModel(geoset.get(), material.get());
        for (u32 bone = 0; bone < boneCount; ++bone) {
            GrTransIdentity(GR_TRANS_WORLD);
            // Moves the quad to the left edge of its column. With 7 bones, bone 3 goes to -1 +
            // 6/7, which is about -0.14.
            GrTransTranslate(GR_TRANS_WORLD, {-1 + 2 * f32(bone) / f32(boneCount), 0, 0});
            GrModelSetTransform(model.get(), bone);
        }
        Begin(0);
        Draw({model.get()});
        Capture(name);
        for (u32 bone = 0; bone < boneCount; ++bone) {
            f32 left = -1 + 2 * f32(bone) / f32(boneCount);
            EXPECT_TRUE(Near(At(left + 0.5f / f32(boneCount), 0), WHITE)) << bone;
            // The middle of the empty half. If a bone used its neighbour's matrix, two quads would
            // overlap and another column would stay black.
            EXPECT_TRUE(Near(At(left + 1.5f / f32(boneCount), 0), 0)) << bone;
        }
    };
    draw(7, "Bones-7");               // the most that Direct3D 8 draws without a vertex shader
    draw(14, "Bones-14");             // Direct3D 8 needs a shader for these
    // The device has moved the vertices itself. With more bones than it can hold, the renderer
    // does it instead, and counts 80 quads * 4 vertices = 320.
    EXPECT_EQ(GrPerfGet(GR_PERF_VERTICES_SKINNED, GR_PERF_THIS_FRAME), 0u);
    draw(80, "Bones-80");             // more than fit into the shader's constants
    EXPECT_EQ(GrPerfGet(GR_PERF_VERTICES_SKINNED, GR_PERF_THIS_FRAME), 320u);
    draw(14, "Bones-after");          // the new geometry has the same ids as the previous one
}

TEST_P(Dx9Draw, SkipsGeometryWithInvalidIndices) {
    SetFlatView();
    auto material = MakeMaterial(white.get());
    const std::vector<Vertex> vertices = QuadVertices(-1, -1, 1, 1);
    // Index 9 lies beyond the four vertices, so the model has to stay invisible even though its
    // first triangle is valid. Index 3 is the counterpart that must be drawn.
    for (const u16 last : {u16(9), u16(3)}) {
        const u16 indices[] = {0, 1, 2, 0, 2, last};
        HandlePtr<HGrGeoset> geoset(
            GrGeosetCreate(4, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, vertices.data(), 6, indices, 0));
        auto model = MakeModel(geoset.get(), material.get());
        Begin(0);
        Draw({model.get()});
        Capture("Geometry");
        EXPECT_TRUE(Near(At(0, 0), last < 4 ? WHITE : 0)) << last;
    }
}

TEST_P(Dx9Draw, FogAndHazeCoverDistantObjects) {
    auto material = MakeMaterial(white.get());
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransIdentity(GR_TRANS_PROJECTION);
    // A real perspective instead of the flat view, because fog depends on the distance.
    GrTransPerspective(GR_TRANS_PROJECTION, 1, 1, 1000);
    auto quad = MakeQuad(-100, -100, 100, 100, 30);
    auto model = MakeModel(quad.get(), material.get());
    GrDevSetFog(nullptr, 0xFF000000, 10, 90);
    Begin(0);
    Draw({model.get()});
    Capture("Fog");
    // Fog goes from distance 10 to 90 and the quad is at 30: (30 - 10) / 80 is a quarter of black
    // over white, which leaves 0.75.
    EXPECT_TRUE(Near(At(0, 0), Grey(0.75f)));

    // Haze is half as thick at the height of the quad. The ground is at 0, and up is negative.
    GrDevSetHaze(nullptr, 0, 100);
    Begin(0);
    Draw({model.get()});
    Capture("Haze");
    EXPECT_TRUE(Near(At(0, 0), Grey(0.85f)));

    // An empty range turns fog off. The haze is still set, but must not darken the quad by itself.
    GrDevSetFog(nullptr, 0, 0, 0);
    Begin(0);
    Draw({model.get()});
    Capture("Fog-off");
    EXPECT_TRUE(Near(At(0, 0), WHITE));
}

TEST_P(Dx9Draw, ClipPlaneHidesGeometryBehindIt) {
    auto material = MakeMaterial(white.get(), 0, 0, 0x80);
    // The temporary texture handle is gone after this line, so the material has to keep the
    // texture alive until it is drawn.
    auto colored = MakeMaterial(MakeTexture(4, 4, std::vector<u32>(16, 0xFF0000FF)).get(), 0, 0, 0x80);
    LookAt({0, -50, 5}, {0, 0, 5});                   // from below the ground, as for a reflection
    HandlePtr<HGrGeoset> post(GrGeosetCreateBox({-5, -5, -20}, {5, 5, 20}));
    HandlePtr<HGrGeoset> tower(GrGeosetCreateBox({-200, 700, -400}, {200, 750, 20}));
    auto nearModel = MakeModel(post.get(), material.get()), farModel = MakeModel(tower.get(), colored.get());
    // Keeps points where -z is at least 0. As up is negative here, that is the part above the
    // ground.
    const GrPlane aboveGround{0, 0, -1, 0};
    GrDevSetClipPlanes(nullptr, 1, &aboveGround);
    Begin(0);
    Draw({nearModel.get(), farModel.get()});
    Capture("Clip");
    // The planes stay set until they are removed, so they are cleared as soon as the image is
    // captured. The draw after this isn't part of the checked image, in which the lower part of
    // the post is missing.
    GrDevSetClipPlanes(nullptr, 0, nullptr);
    Draw({nearModel.get()});
    EXPECT_TRUE(Near(At(0, 0.4f), WHITE));            // above the ground
    EXPECT_TRUE(Near(At(0, 0.1f), 0x0000FF));         // below the ground: the tower behind the post is visible
    // Below the horizon nothing is left: the post and the tower are both cut off there.
    EXPECT_TRUE(Near(At(0, -0.1f), 0));
    EXPECT_TRUE(Near(At(0.3f, 0.5f), 0x0000FF));      // distant, tall objects remain visible
}

TEST_P(Dx9Draw, TranslucentTrianglesAreSorted) {
    SetFlatView();
    // Two layers in one geoset, with the near one first in the list. Without sorting, the far one would cover it.
    std::vector<Vertex> vertices = QuadVertices(-1, -1, 1, 1, 10), back = QuadVertices(-1, -1, 1, 1, 50);
    // One texture coordinate for all corners makes each layer plain: the near one samples the red
    // half, the far one the green half.
    for (Vertex& vertex : vertices)
        vertex.uv = {0.25f, 0.5f};
    for (Vertex& vertex : back)
        vertex.uv = {0.75f, 0.5f};
    vertices.insert(vertices.end(), back.begin(), back.end());
    // The first six indices are the near quad. Drawn in this order, the result would be 0x408000.
    constexpr u16 indices[] = {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7};
    std::vector<u32> pixels;
    for (u32 i = 0; i < 64; ++i)
        pixels.push_back(i % 8 < 4 ? 0x80FF0000 : 0x8000FF00);        // left half red, right half green
    auto texture = MakeTexture(8, 8, pixels);
    constexpr u32 blendByAlpha = 7, sortNearest = 0x20000, noDepthWrite = 0x40, flags = sortNearest | noDepthWrite;
    // In material files, this blend mode is 6, and the sort order for translucent surfaces is 8.
    constexpr u16 isTranslucent = 0x80, doesOrderMatter = 0x100;
    // The second material gets the same behaviour from file data, whose numbers for blending and
    // sorting differ from those of the first.
    const std::vector<u8> data = GrMaterialWriteData(
        {.textureCount = 1, .sortOrder = 8, .flags = isTranslucent | doesOrderMatter, .layers = {{.op = 6}}});
    const HGrTexture handle = texture.get();
    const HandlePtr<HGrMaterial> materials[] = {
        MakeMaterial(handle, blendByAlpha, 0, flags),
        HandlePtr<HGrMaterial>(GrMaterialCreateFromData(u32(data.size()), data.data(), 1, &handle, 0, nullptr, flags)),
    };
    for (const bool isFromFile : {false, true}) {
        // Sorting also changes the order in the geoset, so each material needs a new one.
        HandlePtr<HGrGeoset> geoset(
            GrGeosetCreate(8, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, vertices.data(), 12, indices, 0));
        auto model = MakeModel(geoset.get(), materials[isFromFile].get());
        Begin(0);
        Draw({model.get()});
        Capture(isFromFile ? "Sorted-file" : "Sorted");
        // Both layers are half transparent. Green over black gives 0x008000, and red over that
        // gives 0x80, 0x40 and 0.
        EXPECT_TRUE(Near(At(0, 0), 0x804000)) << isFromFile;
    }
}

// Draws sixteen stripes, each with a different blend mode.
TEST_P(Dx9Draw, SupportsAllBlendModes) {
    SetFlatView();
    // The same colours as the texture 0xBFCC6633 and the clear colour 0x336699, as fractions in
    // the order red, green, blue, alpha.
    constexpr f32 source[4] = {0.8f, 0.4f, 0.2f, 0.75f}, back[4] = {0.2f, 0.4f, 0.6f, 1};
    enum Factor { Zero, One, Source, NotSource, Alpha, NotAlpha, Back };
    // Indexed by blend mode. The first factor applies to the texture, the second to what is
    // already in the frame.
    constexpr Factor factors[16][2] = {
        {One, Zero},         {One, Zero},      {Zero, One},       {One, One},        {Alpha, One},
        {One, Alpha},        {One, NotSource}, {Alpha, NotAlpha}, {NotAlpha, Alpha}, {Source, NotSource},
        {NotSource, Source}, {One, NotAlpha},  {NotAlpha, One},   {Back, Zero},      {Back, Source},
        {Zero, NotSource}}; // mode 2 only draws pixels that are more than half transparent
    auto texture = MakeTexture(4, 4, std::vector<u32>(16, 0xBFCC6633));
    std::vector<HandlePtr<HGrMaterial>> materials;
    std::vector<HandlePtr<HGrModel>> stripes;
    for (u32 blend = 0; blend < 16; ++blend) {
        constexpr u32 one = 1, replace = 0, textureColorAndAlpha = 3;
        // The desc takes a pointer to the handle, so the handle needs a variable that lives until
        // the material is created.
        HGrTexture handle = texture.get();
        materials.emplace_back(GrMaterialCreateFromStages(
            {1, &blend, &one, 1, &textureColorAndAlpha, &handle, &replace, &replace, nullptr, nullptr, nullptr}, 0, 0));
        // Sixteen stripes of width 0.125 fill the range from -1 to 1. The check below reads the
        // middle of each.
        f32 x = -1 + f32(blend) / 8;
        stripes.emplace_back(GrModelCreateQuad({x, -1, x + 0.125f, 1}, 1, 1, materials.back().get()));
    }
    Begin(0xFF336699);
    for (const auto& stripe : stripes)
        Draw({stripe.get()});
    Capture("Blends");
    for (u32 blend = 0; blend < 16; ++blend) {
        u32 expected = 0;
        for (u32 i = 0; i < 3; ++i) {
            auto factor = [&](Factor f) {
                // The entries must stay in the order of the Factor enumeration, whose values are
                // used as indices.
                const f32 values[] = {0, 1, source[i], 1 - source[i], source[3], 1 - source[3], back[i]};
                return values[f];
            };
            // Mode 7 as an example: red is 0.8 * 0.75 + 0.2 * 0.25 = 0.65, which becomes 165. Each
            // channel is then shifted in behind the previous one.
            f32 sum = source[i] * factor(factors[blend][0]) + back[i] * factor(factors[blend][1]);
            expected = expected << 8 | u32(std::min(sum, 1.0f) * 255);
        }
        EXPECT_TRUE(Near(At(-1 + (f32(blend) + 0.5f) / 8, 0), expected)) << blend;
    }
}

// The layers of a material may be distributed over several stages and passes.
TEST_P(Dx9Draw, LayersMatchSeparateDraws) {
    SetFlatView();
    constexpr u32 faded = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA,
                  brightened = GR_LAYER_ADD_COLOR | GR_LAYER_CONSTANT_COLOR;
    // Neither texture is opaque, and the channels all differ, so that a wrong operation or a
    // swapped argument shows in the result.
    const HandlePtr<HGrTexture> base = MakeTexture(1, 1, {0xB4CC6633}), overlay = MakeTexture(1, 1, {0xEA406080});
    const HGrTexture textures[] = {base.get(), overlay.get()};
    auto quad = MakeQuad(-1, -1, 1, 1);
    // 14 operations with three sets of flags each, so 42 pairs of images are compared.
    for (u32 op = 1; op < 15; ++op)
        for (u32 flags : {0u, faded, brightened}) {
            const u32 ops[] = {0, op}, layerFlags[] = {0, flags};
            // Takes a range of the same arrays: (0, 2) is one material with both layers, while (0,
            // 1) and (1, 1) are two materials drawn one after the other.
            auto draw = [&](u32 first, u32 count) {
                const HandlePtr<HGrMaterial> material(GrMaterialCreate(
                    count, textures + first, ops + first, layerFlags + first, nullptr, nullptr, 0, 0));
                Draw({MakeModel(quad.get(), material.get(), 0xC0302010).get()});
            };
            Begin(0);
            draw(0, 2);
            Capture("Layers");
            const u32 together = At(0, 0);
            // Clears the frame, so that the base layer starts from black as before. There is no
            // Begin between the next two draws, because the overlay has to blend with the base.
            Begin(0);
            draw(0, 1);
            draw(1, 1);
            Capture("Layers");
            EXPECT_TRUE(Near(together, At(0, 0))) << op << " " << flags;
        }
}

TEST_P(Dx9Draw, OnlyDirect3D8LetsMaterialsRequestAlphaTest) {
    constexpr u32 testAlpha = 0x1;
    SetFlatView();
    auto texture = MakeTexture(4, 4, std::vector<u32>(16, 0x00404040));
    // The texture is fully transparent, so an alpha test removes it and the frame stays black. On
    // Direct3D 8 the flag alone decides that. On Direct3D 9 the flag has no effect: mode 12 always
    // tests, and mode 11 doesn't.
    const struct { u32 blend, flags, expectedOn9, expectedOn8; } cases[] = {
        {11, 0, 0x404040, 0x404040},
        {11, testAlpha, 0x404040, 0},
        {12, 0, 0, 0x404040},
        {12, testAlpha, 0, 0x404040}};
    for (const auto& c : cases) {
        constexpr u32 one = 1, replace = 0, textureColorAndAlpha = 3;
        HGrTexture handle = texture.get();
        HandlePtr<HGrMaterial> material(GrMaterialCreateFromStages(
            {1, &c.blend, &one, 1, &textureColorAndAlpha, &handle, &replace, &replace, nullptr, nullptr, nullptr},
            c.flags, 0));
        HandlePtr<HGrModel> quad(GrModelCreateQuad({-1, -1, 1, 1}, 1, 1, material.get()));
        Begin(0);
        Draw({quad.get()});
        Capture("AlphaTest");
        EXPECT_TRUE(Near(At(0, 0), Driver() == GR_DRIVER_DX8 ? c.expectedOn8 : c.expectedOn9))
            << c.blend << " " << c.flags;
    }
}

// Starts without the programs that earlier runs have compiled and stored.
class Dx9FirstStart : TestCache, public Dx9Draw {};
// TestCache is the first base class, so it is constructed before the fixture with its texture, and
// destroyed after it.
GR_ON_BOTH_DRIVERS(Dx9FirstStart);

TEST_P(Dx9FirstStart, ValidatedMaterialsAreNotRecompiled) {
    SetFlatView();
    // The second blend mode tests alpha, which requires a program of its own.
    auto makeMaterial = [&](u32 blend) {
        constexpr u32 one = 1, replace = 0, textureColorAndAlpha = 3;
        HGrTexture handle = white.get();
        return HandlePtr<HGrMaterial>(GrMaterialCreateFromStages(
            {1, &blend, &one, 1, &textureColorAndAlpha, &handle, &replace, &replace, nullptr, nullptr, nullptr}, 0, 0));
    };
    auto first = makeMaterial(0), second = makeMaterial(4);
    auto quad = MakeQuad(-1, -1, 1, 1);
    auto firstModel = MakeModel(quad.get(), first.get()), secondModel = MakeModel(quad.get(), second.get());
    Begin(0);
    // Drawing the first material compiles whatever the two have in common, so that the count below
    // depends on the second one's own program.
    Draw({firstModel.get()});
    Capture("Validated-before");
    // Has to compile everything that drawing will need. The counter is read after this call, and
    // any later compilation would raise it.
    ASSERT_TRUE(GrDevValidateMaterial(nullptr, second.get()));
    u32 programCount = HostD3dProgramsCompiled();
    Begin(0);
    Draw({secondModel.get()});
    Capture("Validated");
    EXPECT_EQ(HostD3dProgramsCompiled(), programCount);
}

TEST_P(Dx9Draw, TransformsAndGeneratesTextureCoordinates) {
    SetFlatView();
    std::vector<u32> halves;
    for (u32 i = 0; i < 64; ++i)
        halves.push_back(i % 8 < 4 ? 0xFFFF0000 : 0xFF0000FF);        // left half red, right half blue
    auto texture = MakeTexture(8, 8, halves);
    auto quad = MakeQuad(-1, -1, 1, 1);
    // The index selects where coordinates come from: 0 is the geoset's first set, and the tests
    // below use -1 for positions and -3 for reflections. The transform index 0 is given each time,
    // but applies only with the flag 0x800.
    auto makeMaterial = [&](s32 texArray, u32 layerFlags) {
        HGrTexture handle = texture.get();
        constexpr u32 op = 0;
        constexpr s32 transform = 0;
        return HandlePtr<HGrMaterial>(GrMaterialCreate(1, &handle, &op, &layerFlags, &texArray, &transform, 0, 0));
    };
    auto drawWith = [&](HGrMaterial material, const char* name) {
        auto model = MakeModel(quad.get(), material);
        GrTransIdentity(GR_TRANS_TEXTURE);
        // Current when GrModelSetTexTransform copies it to the model's slot 0. Even the material
        // without the flag gets it, which shows that it is ignored there.
        GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0, 0});
        GrModelSetTexTransform(model.get(), 0);
        Begin(0);
        Draw({model.get()});
        Capture(name);
    };
    constexpr u32 transformed = 0x800;
    drawWith(makeMaterial(0, 0).get(), "Coords");
    // At x = -0.5 the coordinate is 0.25, in the red half.
    EXPECT_TRUE(Near(At(-0.5f, 0), 0xFF0000));
    drawWith(makeMaterial(0, transformed).get(), "Coords-moved");
    EXPECT_TRUE(Near(At(-0.5f, 0), 0x0000FF));
    // At x = 0.5 the coordinate is 0.75 + 0.5 = 1.25, which repeats as 0.25 and is red again.
    EXPECT_TRUE(Near(At(0.5f, 0), 0xFF0000));
    drawWith(makeMaterial(-1, transformed).get(), "Coords-position");         // positions in view space, moved by 0.5
    // The position itself is the coordinate: -0.25 + 0.5 = 0.25 is red, and 0.25 + 0.5 = 0.75 is
    // blue.
    EXPECT_TRUE(Near(At(-0.25f, 0), 0xFF0000));
    EXPECT_TRUE(Near(At(0.25f, 0), 0x0000FF));
    drawWith(makeMaterial(-3, 0).get(), "Coords-reflection");         // leads away from the centre
    // Left of the centre the coordinate is slightly negative, so it repeats from the right, blue
    // half of the texture.
    EXPECT_TRUE(Near(At(-0.25f, 0), 0x0000FF));
    EXPECT_TRUE(Near(At(0.25f, 0), 0xFF0000));
}

TEST_P(Dx9Draw, LayerWithoutTextureIgnoresItsTransform) {
    SetFlatView();
    constexpr u32 modulatedByModelColor = 0x6, hasNoTexture = 0x100000;
    constexpr u16 usesModelColor = 0x20;
    const std::vector<u8> data = GrMaterialWriteData(
        {.flags = usesModelColor, .layers = {{.transform = 5, .flags = modulatedByModelColor | hasNoTexture}}});
    // The material is created without textures and transforms, so index 5 in the layer refers to
    // nothing. As the layer has no texture, that must neither be an error nor change the colour.
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromData(u32(data.size()), data.data(), 0, nullptr, 0, nullptr, 0));
    auto quad = MakeQuad(-1, -1, 1, 1);
    auto model = MakeModel(quad.get(), material.get(), 0xFF306090);
    Begin(0);
    Draw({model.get()});
    Capture("NoTexture");
    EXPECT_TRUE(Near(At(0, 0), 0x306090));
}

TEST_P(Dx9Draw, BumpMapsDisplaceTheNextTexture) {
    SetFlatView();
    // Every bump vector points to the right and has length 1. The matrix halves it, which moves the texture by half its
    // width.
    constexpr u32 keepLevels = 0x100;             // bump maps have no smaller mip levels
    // Two signed bytes for each pixel: 0x7F in the low one is the horizontal part at its maximum,
    // and the vertical part is 0.
    const std::vector<u16> right(16, 0x007F);
    const u8* level = reinterpret_cast<const u8*>(right.data());
    HandlePtr<HGrTexture> bumps(GrTextureCreate(&level, IMG_VU_88, {4, 4}, 1, keepLevels));
    std::vector<u32> halves;
    for (u32 i = 0; i < 64; ++i)
        halves.push_back(i % 8 < 4 ? 0xFFFF0000 : 0xFF0000FF);
    auto halvesTexture = MakeTexture(8, 8, halves);
    // Two stages in one pass: the first reads the bump map and displaces the coordinates of the
    // second, which shows the red and blue texture.
    constexpr u32 blend = 0, stageCount = 2, sources[] = {3, 3}, ops[] = {23, 0}, alphaOps[] = {16, 16};
    constexpr u32 flags[] = {0x800, 0};
    constexpr s32 transforms[] = {0, -1};
    const HGrTexture textures[] = {bumps.get(), halvesTexture.get()};
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromStages(
        {1, &blend, &stageCount, 2, sources, textures, ops, alphaOps, flags, nullptr, transforms}, 0, 0));
    auto quad = MakeQuad(-1, -1, 1, 1);
    auto model = MakeModel(quad.get(), material.get());
    GrTransIdentity(GR_TRANS_BUMP);
    GrTransScaleVec(GR_TRANS_BUMP, {0.5f, 0.5f, 1});
    // Copies the current bump matrix to the model's slot 0, which the first stage's transform
    // index refers to. The second stage has none.
    GrModelSetTexTransformAlt(model.get(), 0);
    Begin(0);
    Draw({model.get()});
    Capture("Bumps");
    // The coordinate 0.25 moves to 0.75, which is blue. On the right, 0.75 moves to 1.25 and
    // repeats as 0.25, which is red.
    EXPECT_TRUE(Near(At(-0.5f, 0), 0x0000FF));
    EXPECT_TRUE(Near(At(0.5f, 0), 0xFF0000));

    // The same with a program, whose texture coordinates have no transforms.
    GrMatWriteDesc desc;
    desc.textureCount = 2;
    desc.transformCount = 1;
    desc.layers = {{}};
    GrMatWritePass pass;
    pass.stages = {{0, {}}, {1, {}}};
    pass.words = {0, 0};
    pass.transforms = {DX9_TEX_NONE, 0x100};
    pass.flags = DX9_PASS_BUMP;
    // texbem multiplies the vector in t0 by the bump matrix and adds it to the coordinates of t1
    // before sampling, so the result must equal that of the stages above.
    pass.pixel = {"ps_1_1\n tex t0\n texbem t1, t0\n mov r0, t1", {}};
    desc.techniques = {{"low", {pass}}};
    const std::vector<u8> data = GrMaterialWriteData(desc);
    constexpr s32 transform = 0;
    material.reset(GrMaterialCreateFromData(u32(data.size()), data.data(), 2, textures, 1, &transform, 0));
    model = MakeModel(quad.get(), material.get());
    // The new model has no matrices yet. The bump stack still holds the scale from above, as
    // MakeModel only resets the world matrix.
    GrModelSetTexTransformAlt(model.get(), 0);
    Begin(0);
    Draw({model.get()});
    Capture("Bumps-program");
    EXPECT_TRUE(Near(At(-0.5f, 0), 0x0000FF));
    EXPECT_TRUE(Near(At(0.5f, 0), 0xFF0000));
}

TEST_P(Dx9Draw, SamplesCubeMapFacesByDirection) {
    SetFlatView();
    // The faces are in the order +x, -x, +y, -y, +z, -z. Each has a different colour.
    constexpr u32 colors[] = {0xFFFF0000, 0xFF00FFFF, 0xFF00FF00, 0xFFFF00FF, 0xFF0000FF, 0xFFFFFF00};
    std::vector<std::vector<u32>> pixels;
    const u8* levels[6];
    const u8* const* faces[6];
    for (u32 face = 0; face < 6; ++face)
        pixels.emplace_back(16, colors[face]);
    // The creation function takes an array of levels for each face. With one level, that array is
    // a single pointer, whose address is stored here.
    for (u32 face = 0; face < 6; ++face) {
        levels[face] = reinterpret_cast<const u8*>(pixels[face].data());
        faces[face] = &levels[face];
    }
    HandlePtr<HGrTextureCube> cube(GrTextureCubeCreate(faces, IMG_ARGB_8888, {4, 4}, 1, 0));
    HGrTexture handle = cube.get();
    constexpr u32 op = 0, layerFlags = 0;
    constexpr s32 position = GR_TEXARRAY_CAMERA_POSITION;
    HandlePtr<HGrMaterial> material(GrMaterialCreate(1, &handle, &op, &layerFlags, &position, nullptr, 0, 0));
    // So near to the camera, the quad's positions point to different faces: (0, 0, 0.25) at the
    // centre is +z, and in (0.8, 0, 0.25) the x part is the largest.
    auto quad = MakeQuad(-1, -1, 1, 1, 0.25f);
    auto model = MakeModel(quad.get(), material.get());
    Begin(0);
    Draw({model.get()});
    Capture("Cube");
    EXPECT_TRUE(Near(At(0, 0), colors[4]));
    EXPECT_TRUE(Near(At(0.8f, 0), colors[0]));
    EXPECT_TRUE(Near(At(-0.8f, 0), colors[1]));
    EXPECT_TRUE(Near(At(0, 0.8f), colors[2]));
    EXPECT_TRUE(Near(At(0, -0.8f), colors[3]));
}

TEST_P(Dx9Draw, DrawsWithMaterialPrograms) {
    SetFlatView();
    auto texture = MakeTexture(4, 4, std::vector<u32>(16, 0xFF804020));
    auto quad = MakeQuad(-1, -1, 1, 1);
    auto makeMaterial = [&](const GrMatWriteDesc& desc, u32 flags = 0) {
        std::vector<u8> data = GrMaterialWriteData(desc);
        HGrTexture handle = texture.get();
        return HandlePtr<HGrMaterial>(
            GrMaterialCreateFromData(u32(data.size()), data.data(), 1, &handle, 0, nullptr, flags));
    };
    GrMatWriteDesc desc;
    desc.textureCount = 1;
    desc.layers = {{}};
    GrMatWritePass pass;
    pass.stages = {{0, {{D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}}}};
    pass.words = {0};
    // Each constant has a name, its first register and a count of registers. The program
    // multiplies the texture by TestTint in c0 and adds the model's colour in c1.
    pass.pixel = {"ps_1_1\n tex t0\n mul r0, t0, c0\n add r0, r0, c1", {{"TestTint", 0, 1}, {"grModelColor", 1, 1}}};
    desc.techniques = {{"low", {pass}}};
    const f32 tint[4] = {0.5f, 1, 0, 1};
    GrDevSetConstant(nullptr, GrMatConstGetId("TestTint"), tint);

    auto material = makeMaterial(desc);
    auto model = MakeModel(quad.get(), material.get(), 0xFF000040);
    // Refers to the variable `model`, so that it also draws the models that are assigned later.
    auto drawAndGetPixel = [&](const char* name) {
        Begin(0);
        Draw({model.get()});
        Capture(name);
        return At(0, 0);
    };
    // The texture 0x804020 times (0.5, 1, 0) is 0x404000, and the model adds 0x40 of blue.
    EXPECT_TRUE(Near(drawAndGetPixel("Program"), 0x404040));

    // A constant of the model takes precedence over the device's.
    const f32 modelTint[4] = {0, 0, 1, 1};
    GrModelSetPartConstant(model.get(), 0, GrMatConstGetId("TestTint"), modelTint);
    // With the model's tint (0, 0, 1), only blue is left: 0x20 from the texture and 0x40 from the
    // model.
    EXPECT_TRUE(Near(drawAndGetPixel("Program-own"), 0x000060));

    // The player's shader level selects a technique. Techniques that the device doesn't support are skipped.
    GrMatWritePass green = pass, blue = pass, strange = pass;
    green.pixel = {"ps_1_1\n def c0, 0, 1, 0, 1\n mov r0, c0", {}};
    blue.pixel = {"ps_2_0\n def c0, 0, 0, 1, 1\n mov oC0, c0", {}};
    // Ordered from the highest level to the lowest. Each has its own colour, so the image tells
    // which one was selected.
    desc.techniques = {{"high", {blue}}, {"medium", {green}}, {"low", {pass}}};
    material = makeMaterial(desc);
    model = MakeModel(quad.get(), material.get());
    for (u32 level = 0; level <= 3; ++level) {
        // The blue technique needs pixel shader 2.0, so Direct3D 8 skips it at level 3 and uses
        // the green one below it.
        const u32 highest = Driver() == GR_DRIVER_DX8 ? 0x00FF00 : 0x0000FF;
        // At level 1, the program from above runs with a model whose colour is white. Adding white
        // saturates each channel, so the result is 0xFFFFFF.
        const u32 expected[] = {0x804020, 0xFFFFFF, 0x00FF00, highest};           // level 0: texture stages
        GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, level);
        ASSERT_TRUE(GrDevValidate(nullptr));
        EXPECT_TRUE(Near(drawAndGetPixel("Program-level"), expected[level])) << level;
    }
}

TEST_P(Dx9Draw, VertexProgramReplacesGeneratedShader) {
    SetFlatView();
    auto quad = MakeQuad(-1, -1, 1, 1);
    GrMatWriteDesc desc;
    desc.layers = {{}};
    GrMatWritePass pass;
    // The matrix takes the four registers c4 to c7, which m4x4 reads, and the colour is in c60.
    // The pixel program just passes the colour on, so a wrong register shows at once.
    pass.vertex = {"vs_1_1\n dcl_position v0\n m4x4 oPos, v0, c4\n mov oD0, c60",
                   {{"grWorldViewProj", 4, 4}, {"grModelColor", 60, 1}}};
    pass.words = {14};                            // unknown, but only generated shaders read it
    pass.pixel = {"ps_1_1\n mov r0, v0", {}};
    desc.techniques = {{"low", {pass}}};
    std::vector<u8> data = GrMaterialWriteData(desc);
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromData(u32(data.size()), data.data(), 0, nullptr, 0, nullptr, 0));
    auto model = MakeModel(quad.get(), material.get(), 0xFF306090);
    Begin(0);
    Draw({model.get()});
    Capture("VertexProgram");
    EXPECT_TRUE(Near(At(0, 0), 0x306090));
}

TEST_P(Dx9Draw, SkipsOnlyTechniquesForNewerShaders) {
    SetFlatView();
    GrMatWriteDesc desc{.layers = {{}}};
    // Red would mean that the newer program ran in spite of its version. White would mean that the
    // material's other program was dropped along with it.
    GrMatWritePass newer, blue;
    newer.pixel = {"ps_2_0\n def c0, 1, 0, 0, 1\n mov oC0, c0", {}};
    blue.pixel = {"ps_1_1\n def c0, 0, 0, 1, 1\n mov r0, c0", {}};
    desc.techniques = {{"high", {newer}}, {"medium", {blue}}};
    std::vector<u8> data = GrMaterialWriteData(desc);
    // Raise version 2.0 to 3.0, both in the shader's first token and in the minimum versions of its technique.
    for (size_t i = 0; i < data.size(); i += 4) {
        u32 word;
        std::memcpy(&word, &data[i], 4);
        // Little-endian: the second byte is the major version, so 0xFFFF0200 becomes 0xFFFF0300.
        // Copying each word with memcpy avoids reading the bytes through a pointer of another
        // type.
        if (word == 0xFFFF0200 || word == 0x01010200)
            data[i + 1] = 3;
    }
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromData(u32(data.size()), data.data(), 0, nullptr, 0, nullptr, 0));
    auto quad = MakeQuad(-1, -1, 1, 1);
    auto model = MakeModel(quad.get(), material.get());
    Begin(0);
    Draw({model.get()});
    Capture("NewerShaders");
    EXPECT_TRUE(Near(At(0, 0), 0x0000FF));
}

// Changes random words of the shader data. Such materials may look wrong or be invisible, but must not do any damage.
TEST_P(Dx9Draw, SurvivesCorruptShaderData) {
    SetFlatView();
    auto quad = MakeQuad(-1, -1, 1, 1);
    GrMatWriteDesc desc;
    desc.textureCount = 1;
    desc.layers = {{}};
    GrMatWritePass pass;
    pass.stages = {{0, {{D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}}}};
    pass.words = {DX9_TEX_EYE | DX9_TEX_WORLD_SPACE | DX9_TEX_REFLECTED};
    pass.renderStates = {{D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_STENCILFUNC, 4}};
    pass.pixel = {"ps_1_1\n tex t0\n mul r0, t0, c0", {{"TestTint", 0, 1}}};
    pass.vertex = {"vs_1_1\n dcl_position v0\n m4x4 oPos, v0, c4", {{"grWorldViewProj", 4, 4}}};
    GrMatWritePass generated = pass;
    // The same pass without its own vertex program, so that damaged words also reach the generator
    // of vertex shaders.
    generated.vertex = {};
    // Written before the techniques are added, so this file describes texture stages only.
    const std::vector<u8> stages = GrMaterialWriteData(desc);
    desc.techniques = {{"low", {generated, pass}}};
    const std::vector<u8> programs = GrMaterialWriteData(desc);

    // A fixed start value makes each run of the test change the same words. The lowest bits of
    // such a generator repeat after a few steps, so they are shifted out.
    u32 state = 1;
    auto getRandom = [&] {
        state = state * 1664525 + 1013904223;
        return state >> 8;
    };
    for (u32 run = 0; run < 4000; ++run) {
        // One run in four damages the file without programs. The tag names the chunk to search for
        // in either file.
        std::vector<u8> data = run % 4 ? programs : stages;
        const std::string_view tag = run % 4 ? "DX9S" : "GRSN";
        size_t chunk = size_t(std::search(data.begin(), data.end(), tag.begin(), tag.end()) - data.begin());
        for (u32 changes = 1 + getRandom() % 3; changes > 0; --changes) {
            // Besides random words, these are values that often break checks of counts and
            // offsets: 0, 1, the largest unsigned and signed numbers, and small numbers that may
            // pass as valid.
            u32 values[] = {getRandom(), 0, 1, 0xFFFFFFFF, getRandom() % 64, 0x7FFFFFFF};
            // Skips the tag and the size of the chunk, and keeps to whole words. Changes go
            // anywhere from there to the end of the file.
            size_t word = chunk + 8 + getRandom() % ((data.size() - chunk - 8) / 4) * 4;
            memcpy(&data[word], &values[getRandom() % 6], 4);
        }
        HGrTexture texture = white.get();
        HandlePtr<HGrMaterial> material(
            GrMaterialCreateFromData(u32(data.size()), data.data(), 1, &texture, 0, nullptr, 0));
        auto model = MakeModel(quad.get(), material.get());
        Draw({model.get()});
    }
    // The damaged materials may leave any image, so the frame is cleared here. An ordinary
    // material must then still draw correctly, with no state left over from them.
    Begin(0);
    auto model = MakeModel(quad.get(), MakeMaterial(white.get()).get());
    Draw({model.get()});
    Capture("Damaged");
    EXPECT_TRUE(Near(At(0, 0), WHITE));
}

// A small file can claim to have thousands of techniques with thousands of passes, if all of them refer to the same
// record.
TEST_P(Dx9Draw, RejectsFilesWithHugeCounts) {
    // 2,500 techniques with 2,500 passes each would be 6.25 million passes, from about 20 KB of
    // additional data.
    constexpr u32 count = 2'500;
    // Offsets of fields, counted in u32 values: first from the start of the chunk, then within a technique.
    constexpr u32 chunkSize = 1, techniqueCount = 6, techniqueTable = 7;
    constexpr u32 nameOffset = 2, passCount = 4, passTable = 5, techniqueWords = 7;
    GrMatWriteDesc desc;
    desc.layers = {{}};
    GrMatWritePass pass;
    pass.pixel = {"ps_1_1\n mov r0, v0", {}};
    desc.techniques = {{"low", {pass}}};
    const std::vector<u8> good = GrMaterialWriteData(desc);
    const char tag[] = {'D', 'X', '9', 'S'};
    const size_t start = size_t(std::search(good.begin(), good.end(), tag, tag + 4) - good.begin());
    std::vector<u32> chunk((good.size() - start) / 4);
    std::memcpy(chunk.data(), &good[start], chunk.size() * 4);
    // The stored size leaves out the tag and the size itself, which are 8 bytes. The chunk must be
    // the last one, because the code below makes it longer.
    ASSERT_EQ(chunk[chunkSize] + 8, good.size() - start) << "there is another chunk behind this one";

    // Offsets are signed, in bytes, and relative to the word that holds them: 8 in word 7 leads to
    // word 9.
    const auto followOffset = [&](u32 position) { return position + u32(s32(chunk[position]) / 4); };
    // The inverse of followOffset. A target further up wraps around and reads as negative: from
    // word 110 to word 10 stores -400.
    const auto setOffset = [&](u32 position, u32 target) { chunk[position] = (target - position) * 4; };
    // Followed twice, because the field leads to a table and the first entry of that table is an
    // offset as well.
    const u32 oldTechnique = followOffset(followOffset(techniqueTable));
    const u32 oldPass = followOffset(followOffset(oldTechnique + passTable));
    const u32 name = followOffset(oldTechnique + nameOffset);
    // The new technique and both tables go behind the existing words. Nothing old moves, so the
    // relative offsets between the old records remain correct.
    const u32 technique = u32(chunk.size()), passes = technique + techniqueWords, techniques = passes + count;
    chunk.resize(techniques + count);
    // Copied after the resize, which may have moved the words. The copy's own offsets still count
    // from the old position, so the name and the pass table are set again below.
    std::copy_n(&chunk[oldTechnique], techniqueWords, &chunk[technique]);
    chunk[techniqueCount] = chunk[technique + passCount] = count;
    setOffset(techniqueTable, techniques);
    setOffset(technique + nameOffset, name);
    setOffset(technique + passTable, passes);
    // All entries of a table lead to the same record, which is what makes the counts cheap to
    // claim.
    for (u32 i = 0; i < count; ++i) {
        setOffset(passes + i, oldPass);
        setOffset(techniques + i, technique);
    }
    // The size has to cover the new words, without the 8 bytes in front, as checked above.
    chunk[chunkSize] = u32(chunk.size() * 4 - 8);
    std::vector<u8> data(start + chunk.size() * 4);
    std::memcpy(data.data(), good.data(), start);
    std::memcpy(&data[start], chunk.data(), chunk.size() * 4);

    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    auto quad = MakeQuad(-1, -1, 1, 1);
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromData(u32(data.size()), data.data(), 0, nullptr, 0, nullptr, 0));
    auto model = MakeModel(quad.get(), material.get());
    Draw({model.get()});
    getrusage(RUSAGE_SELF, &after);
    constexpr long maxKilobytes = 65'536;
    // On Linux ru_maxrss is the peak in kilobytes, so the limit is 64 MiB. A copy of just 16 bytes
    // for each claimed pass would need 100 MB. The image isn't checked, as the file may be
    // rejected.
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, maxKilobytes);
}

TEST_P(Dx9Draw, DrawsPerformanceGraphsOverTheFrame) {
    static const char16_t* const series[] = {u"Low", u"High"};
    constexpr GrColor colors[] = {0xFF40FF40, 0xFFFF4040};
    SetSetting(GR_SETTING_WIDTH, 640);
    SetSetting(GR_SETTING_HEIGHT, 360);
    Begin();                                                  // creates the renderer's own graph, which is shown first
    HandlePtr<HGrPerfGraph> graph(GrPerfGraphCreate(u"Some values", 2, series, colors, {0, 100}));
    GrDevSetDebugMode(nullptr, 1);
    auto drawFrames = [&](u32 frames) {
        for (u32 frame = 0; frame < frames; ++frame) {
            // The low series climbs from 0 to 49 and starts again. The high one is constant, so
            // its line is at a height that can be calculated.
            const f32 values[] = {f32(frame % 50), 90};
            GrPerfGraphAddSample(graph.get(), values);
            Begin(0xFF202020);
        }
    };
    drawFrames(2);
    // The key press switches from the renderer's own graph to this one, once the message has been
    // dispatched below.
    HostTestKey(GrDevGetWindow(nullptr), HostVkTab, true);
    HostMessage message;
    while (HostMessagePeek() && HostMessageGet(message))
        HostMessageDispatch(message);
    drawFrames(260);                                          // slightly more than the width of the plot
    std::vector<u32> frame(640 * 360);
    u8* level = reinterpret_cast<u8*>(frame.data());
    ASSERT_TRUE(GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, {640, 360}, &level));
    SaveImage("Renderer-Graph", 640, 360, frame.data());
    // 60% of 360 is 216 rows, centred from row 72 on. The value 90 is a tenth below the top, and
    // 21.6 rounds to 22.
    EXPECT_TRUE(Near(frame[(72 + 22) * 640 + 300], 0xFF4040));      // 90 of 100; the plot covers 60% of the height
    // Counts exact matches, so more than 200 pixels of the rising line must be drawn in the
    // unchanged colour of the low series.
    EXPECT_GT(std::count(frame.begin(), frame.end(), 0xFF40FF40), 200);
}
