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

#include <cmath>
#include <cstring>
#include <sys/resource.h>

// What the back end draws, against colours that are worked out by hand. Channels may differ by 6 of 255.

namespace {

constexpr u32 WHITE = 0xFFFFFFFF;
constexpr u32 LAYER_MODULATE = 0x2, LAYER_VERTEX_COLOR = 0x20;

struct Vertex {
    Vec3 position, normal;
    Vec2 uv;
};

u32 Grey(f32 value) {
    u32 level = u32(std::lround(std::min(value, 1.0f) * 255));
    return level * 0x10101;
}

}  // namespace

class Dx9Draw : public GrSceneOnBoth {
protected:
    // Turned towards the viewer, who looks along z.
    static std::vector<Vertex> QuadVertices(f32 x0, f32 y0, f32 x1, f32 y1, f32 z = 1) {
        const Vec3 normal{0, 0, -1};
        return {{{x0, y1, z}, normal, {0, 0}}, {{x1, y1, z}, normal, {1, 0}},
                {{x1, y0, z}, normal, {1, 1}}, {{x0, y0, z}, normal, {0, 1}}};
    }
    static HandlePtr<HGrGeoset> Quad(f32 x0, f32 y0, f32 x1, f32 y1, f32 z = 1) {
        constexpr u16 indices[] = {0, 1, 2, 0, 2, 3};
        std::vector<Vertex> vertices = QuadVertices(x0, y0, x1, y1, z);
        return HandlePtr<HGrGeoset>(
            GrGeosetCreate(4, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, vertices.data(), 6, indices, 0));
    }
    static HandlePtr<HGrModel> Model(HGrGeometry geometry, HGrMaterial material, GrColor color = WHITE) {
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &material, nullptr, &color));
        GrTransIdentity(GR_TRANS_WORLD);
        GrModelSetTransform(model.get(), 0);
        return model;
    }
    void Set(u32 setting, u32 value) {
        GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, setting, value);
        ASSERT_TRUE(GrDevValidate(nullptr));
    }
    HandlePtr<HGrTexture> white = MakeTexture(4, 4, std::vector<u32>(16, WHITE));
};

GR_ON_BOTH_DRIVERS(Dx9Draw);

TEST_P(Dx9Draw, LightsAddUp) {
    SetFlatView();
    auto quad = Quad(-1, -1, 1, 1);
    auto material = MakeMaterial(white.get(), 0, LAYER_MODULATE | LAYER_VERTEX_COLOR);
    auto model = Model(quad.get(), material.get());

    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF808080, 1));
    GrLightSetAmbient(sun.get(), 0xFF202020, 1);
    GrLightSetDirection(sun.get(), {0, std::sqrt(0.75f), 0.5f}, false);       // 60 degrees from the normal
    GrLightEnable(sun.get());
    Begin(0);
    Draw({model.get()});
    Capture("Light-1");
    EXPECT_TRUE(Near(At(0, 0), Grey(32 / 255.f + 0.5f * 128 / 255.f)));

    // At distance d and angle a a lamp gives cos a / d of its colour, times a 32nd of its range.
    HandlePtr<HGrLight> lamp(GrLightCreate(GR_LIGHT_POINT, 0xFF404040, 1));
    GrLightSetPosition(lamp.get(), {0, 0, -3}, false);
    GrLightSetRange(lamp.get(), 0, 64);
    GrLightEnable(lamp.get());
    Begin(0);
    Draw({model.get()});
    Capture("Light-2");
    EXPECT_TRUE(Near(At(0, 0), Grey((32 + 64 + 2 * 64 / 4.f) / 255)));

    // Without a range its brightness has no bounds, but on Direct3D 8 it is that of its colour.
    const bool isEight = Driver() == GR_DRIVER_DX8;
    const struct { f32 z; u32 expected; } lamps[] = {{-3, isEight ? Grey((32 + 64 + 64) / 255.f) : WHITE},
                                                     {50, Grey((32 + 64) / 255.f)}};      // behind the quad
    for (const auto& place : lamps) {
        lamp.reset(GrLightCreate(GR_LIGHT_POINT, 0xFF404040, 1));
        GrLightSetPosition(lamp.get(), {0, 0, place.z}, false);
        Begin(0);
        Draw({model.get()});
        Capture("Light-3");
        EXPECT_TRUE(Near(At(0, 0), place.expected)) << place.z;
    }
}

// The draw flags that let light reach around edges, and that leave out the sun
TEST_P(Dx9Draw, OnlyDirect3D9ChangesTheLightOfADraw) {
    constexpr u32 WRAP = 0x800, noSun = 0x1000;
    SetFlatView();
    auto quad = Quad(-1, -1, 1, 1);
    HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF808080, 1));
    GrLightSetAmbient(sun.get(), 0xFF202020, 1);
    GrLightSetDirection(sun.get(), {0, 0, 1}, false);
    auto draw = [&](u32 flags) {
        auto material = MakeMaterial(white.get(), 0, LAYER_MODULATE | LAYER_VERTEX_COLOR, flags);
        auto model = Model(quad.get(), material.get());
        Begin(0);
        Draw({model.get()});
        Capture("LightFlags");
        return At(0, 0);
    };
    EXPECT_TRUE(Near(draw(0), 0xA0A0A0));
    EXPECT_TRUE(Near(draw(noSun), Driver() == GR_DRIVER_DX8 ? 0xA0A0A0 : 0x202020));
    GrLightSetDirection(sun.get(), {1, 0, 0}, false);             // along the quad
    EXPECT_TRUE(Near(draw(0), 0x202020));
    EXPECT_EQ(Near(draw(WRAP), 0x202020), Driver() == GR_DRIVER_DX8);
}

TEST_P(Dx9Draw, BonesMoveTheirVertices) {
    SetFlatView();
    auto material = MakeMaterial(white.get());
    struct Skinned {
        Vec3 position;
        u32  bone;
        Vec2 uv;
    };
    // One small quad for each bone, all in the same place: each bone takes its own to a column.
    auto draw = [&](u32 bones, const char* name) {
        std::vector<Skinned> vertices;
        std::vector<u16> indices;
        std::vector<u32> counts(bones, 1), slots;
        for (u32 bone = 0; bone < bones; ++bone) {
            u16 first = u16(vertices.size());
            for (const Vertex& v : QuadVertices(0, -0.5f, 1.0f / f32(bones), 0.5f))
                vertices.push_back({v.position, bone, v.uv});
            for (u16 corner : {0, 1, 2, 0, 2, 3})
                indices.push_back(u16(first + corner));
            slots.push_back(bone);
        }
        HandlePtr<HGrGeoset> geoset(
            GrGeosetCreateEx(u32(vertices.size()), GR_FVF_POSITION | GR_FVF_BLEND_INDEX | GR_FVF_TEX0, vertices.data(),
                             u32(indices.size()), indices.data(), bones, counts.data(), bones, slots.data(), 0));
        auto model = Model(geoset.get(), material.get());
        for (u32 bone = 0; bone < bones; ++bone) {
            GrTransIdentity(GR_TRANS_WORLD);
            GrTransTranslate(GR_TRANS_WORLD, {-1 + 2 * f32(bone) / f32(bones), 0, 0});
            GrModelSetTransform(model.get(), bone);
        }
        Begin(0);
        Draw({model.get()});
        Capture(name);
        for (u32 bone = 0; bone < bones; ++bone) {
            f32 left = -1 + 2 * f32(bone) / f32(bones);
            EXPECT_TRUE(Near(At(left + 0.5f / f32(bones), 0), WHITE)) << bone;
            EXPECT_TRUE(Near(At(left + 1.5f / f32(bones), 0), 0)) << bone;
        }
    };
    draw(7, "Bones-7");               // as many as Direct3D 8 takes without a shader
    draw(14, "Bones-14");             // and with one
    EXPECT_EQ(GrPerfGet(GR_PERF_VERTICES_SKINNED, GR_PERF_THIS_FRAME), 0u);
    draw(80, "Bones-80");             // more than the shader has room for
    EXPECT_EQ(GrPerfGet(GR_PERF_VERTICES_SKINNED, GR_PERF_THIS_FRAME), 320u);
    draw(14, "Bones-after");          // the next geometry has the ids of the last
}

TEST_P(Dx9Draw, DamagedGeometryHidesNoOther) {
    SetFlatView();
    auto material = MakeMaterial(white.get());
    const std::vector<Vertex> vertices = QuadVertices(-1, -1, 1, 1);
    for (const u16 last : {u16(9), u16(3)}) {
        const u16 indices[] = {0, 1, 2, 0, 2, last};
        HandlePtr<HGrGeoset> geoset(
            GrGeosetCreate(4, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, vertices.data(), 6, indices, 0));
        auto model = Model(geoset.get(), material.get());
        Begin(0);
        Draw({model.get()});
        Capture("Geometry");
        EXPECT_TRUE(Near(At(0, 0), last < 4 ? WHITE : 0)) << last;
    }
}

TEST_P(Dx9Draw, FogAndHazeFadeWithDistance) {
    auto material = MakeMaterial(white.get());
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransPerspective(GR_TRANS_PROJECTION, 1, 1, 1000);
    auto quad = Quad(-100, -100, 100, 100, 30);
    auto model = Model(quad.get(), material.get());
    GrDevSetFog(nullptr, 0xFF000000, 10, 90);
    Begin(0);
    Draw({model.get()});
    Capture("Fog");
    EXPECT_TRUE(Near(At(0, 0), Grey(0.75f)));

    // Half as thick up where the quad is; the ground lies at 0 and up is negative.
    GrDevSetHaze(nullptr, 0, 100);
    Begin(0);
    Draw({model.get()});
    Capture("Haze");
    EXPECT_TRUE(Near(At(0, 0), Grey(0.85f)));

    GrDevSetFog(nullptr, 0, 0, 0);
    Begin(0);
    Draw({model.get()});
    Capture("Fog-off");
    EXPECT_TRUE(Near(At(0, 0), WHITE));
}

TEST_P(Dx9Draw, AClipPlaneCutsWhatLiesBehindIt) {
    auto material = MakeMaterial(white.get(), 0, 0, 0x80);
    auto colored = MakeMaterial(MakeTexture(4, 4, std::vector<u32>(16, 0xFF0000FF)).get(), 0, 0, 0x80);
    LookAt({0, -50, 5}, {0, 0, 5});                   // as a reflection is seen: from under the ground
    HandlePtr<HGrGeoset> post(GrGeosetCreateBox({-5, -5, -20}, {5, 5, 20}));
    HandlePtr<HGrGeoset> tower(GrGeosetCreateBox({-200, 700, -400}, {200, 750, 20}));
    auto nearModel = Model(post.get(), material.get()), farModel = Model(tower.get(), colored.get());
    const GrPlane aboveGround{0, 0, -1, 0};
    GrDevSetClipPlanes(nullptr, 1, &aboveGround);
    Begin(0);
    Draw({nearModel.get(), farModel.get()});
    Capture("Clip");
    GrDevSetClipPlanes(nullptr, 0, nullptr);
    Draw({nearModel.get()});
    EXPECT_TRUE(Near(At(0, 0.4f), WHITE));            // over the ground
    EXPECT_TRUE(Near(At(0, 0.1f), 0x0000FF));         // under it, and so no longer before the tower
    EXPECT_TRUE(Near(At(0, -0.1f), 0));
    EXPECT_TRUE(Near(At(0.3f, 0.5f), 0x0000FF));      // far, tall things stay
}

TEST_P(Dx9Draw, TranslucentTrianglesAreSorted) {
    SetFlatView();
    // Two layers of a geoset, the near one first in its list: without sorting it would be covered.
    std::vector<Vertex> vertices = QuadVertices(-1, -1, 1, 1, 10), back = QuadVertices(-1, -1, 1, 1, 50);
    for (Vertex& vertex : vertices)
        vertex.uv = {0.25f, 0.5f};
    for (Vertex& vertex : back)
        vertex.uv = {0.75f, 0.5f};
    vertices.insert(vertices.end(), back.begin(), back.end());
    constexpr u16 indices[] = {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7};
    HandlePtr<HGrGeoset> geoset(
        GrGeosetCreate(8, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, vertices.data(), 12, indices, 0));
    std::vector<u32> pixels;
    for (u32 i = 0; i < 64; ++i)
        pixels.push_back(i % 8 < 4 ? 0x80FF0000 : 0x8000FF00);        // left red, right green
    auto texture = MakeTexture(8, 8, pixels);
    constexpr u32 blendByAlpha = 7, sortNearest = 0x20000, noDepthWrite = 0x40;
    auto material = MakeMaterial(texture.get(), blendByAlpha, 0, sortNearest | noDepthWrite);
    auto model = Model(geoset.get(), material.get());
    Begin(0);
    Draw({model.get()});
    Capture("Sorted");
    EXPECT_TRUE(Near(At(0, 0), 0x804000));
}

// Sixteen stripes, each blended onto the background in its own way.
TEST_P(Dx9Draw, BlendsPassesInSixteenWays) {
    SetFlatView();
    constexpr f32 source[4] = {0.8f, 0.4f, 0.2f, 0.75f}, back[4] = {0.2f, 0.4f, 0.6f, 1};
    enum Factor { Zero, One, Source, NotSource, Alpha, NotAlpha, Back };
    constexpr Factor factors[16][2] = {
        {One, Zero},         {One, Zero},      {Zero, One},       {One, One},        {Alpha, One},
        {One, Alpha},        {One, NotSource}, {Alpha, NotAlpha}, {NotAlpha, Alpha}, {Source, NotSource},
        {NotSource, Source}, {One, NotAlpha},  {NotAlpha, One},   {Back, Zero},      {Back, Source},
        {Zero, NotSource}}; // 2 draws only what is more than half transparent
    auto texture = MakeTexture(4, 4, std::vector<u32>(16, 0xBFCC6633));
    std::vector<HandlePtr<HGrMaterial>> materials;
    std::vector<HandlePtr<HGrModel>> stripes;
    for (u32 blend = 0; blend < 16; ++blend) {
        constexpr u32 one = 1, replace = 0, textureColorAndAlpha = 3;
        HGrTexture handle = texture.get();
        materials.emplace_back(GrMaterialCreateFromStages(
            {1, &blend, &one, 1, &textureColorAndAlpha, &handle, &replace, &replace, nullptr, nullptr, nullptr}, 0, 0));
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
                const f32 values[] = {0, 1, source[i], 1 - source[i], source[3], 1 - source[3], back[i]};
                return values[f];
            };
            f32 sum = source[i] * factor(factors[blend][0]) + back[i] * factor(factors[blend][1]);
            expected = expected << 8 | u32(std::min(sum, 1.0f) * 255);
        }
        EXPECT_TRUE(Near(At(-1 + (f32(blend) + 0.5f) / 8, 0), expected)) << blend;
    }
}

// However the layers of a material are spread over stages and passes
TEST_P(Dx9Draw, LayersLookAsIfDrawnOneByOne) {
    SetFlatView();
    constexpr u32 faded = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA,
                  brightened = GR_LAYER_ADD_COLOR | GR_LAYER_CONSTANT_COLOR;
    const HandlePtr<HGrTexture> base = MakeTexture(1, 1, {0xB4CC6633}), overlay = MakeTexture(1, 1, {0xEA406080});
    const HGrTexture textures[] = {base.get(), overlay.get()};
    auto quad = Quad(-1, -1, 1, 1);
    for (u32 op = 1; op < 15; ++op)
        for (u32 flags : {0u, faded, brightened}) {
            const u32 ops[] = {0, op}, layerFlags[] = {0, flags};
            auto draw = [&](u32 first, u32 count) {
                const HandlePtr<HGrMaterial> material(GrMaterialCreate(
                    count, textures + first, ops + first, layerFlags + first, nullptr, nullptr, 0, 0));
                Draw({Model(quad.get(), material.get(), 0xC0302010).get()});
            };
            Begin(0);
            draw(0, 2);
            Capture("Layers");
            const u32 together = At(0, 0);
            Begin(0);
            draw(0, 1);
            draw(1, 1);
            Capture("Layers");
            EXPECT_TRUE(Near(together, At(0, 0))) << op << " " << flags;
        }
}

TEST_P(Dx9Draw, Direct3D8TestsAlphaInItsOwnWay) {
    constexpr u32 testAlpha = 0x1;
    SetFlatView();
    auto texture = MakeTexture(4, 4, std::vector<u32>(16, 0x00404040));
    const struct { u32 blend, flags, on9, on8; } cases[] = {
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
        EXPECT_TRUE(Near(At(0, 0), Driver() == GR_DRIVER_DX8 ? c.on8 : c.on9)) << c.blend << " " << c.flags;
    }
}

// Without programs of earlier runs
class Dx9FirstStart : TestCache, public Dx9Draw {};
GR_ON_BOTH_DRIVERS(Dx9FirstStart);

TEST_P(Dx9FirstStart, AValidatedMaterialIsReadyToDraw) {
    SetFlatView();
    // Two ways of blending, of which the second tests alpha: a program of its own
    auto make = [&](u32 blend) {
        constexpr u32 one = 1, replace = 0, textureColorAndAlpha = 3;
        HGrTexture handle = white.get();
        return HandlePtr<HGrMaterial>(GrMaterialCreateFromStages(
            {1, &blend, &one, 1, &textureColorAndAlpha, &handle, &replace, &replace, nullptr, nullptr, nullptr}, 0, 0));
    };
    auto first = make(0), second = make(4);
    auto quad = Quad(-1, -1, 1, 1);
    auto known = Model(quad.get(), first.get()), fresh = Model(quad.get(), second.get());
    Begin(0);
    Draw({known.get()});
    Capture("Validated-before");
    ASSERT_TRUE(GrDevValidateMaterial(nullptr, second.get()));
    u32 compiled = HostD3dProgramsCompiled();
    Begin(0);
    Draw({fresh.get()});
    Capture("Validated");
    EXPECT_EQ(HostD3dProgramsCompiled(), compiled);
}

TEST_P(Dx9Draw, TextureCoordinatesMoveAndFollowTheView) {
    SetFlatView();
    std::vector<u32> halves;
    for (u32 i = 0; i < 64; ++i)
        halves.push_back(i % 8 < 4 ? 0xFFFF0000 : 0xFF0000FF);        // left red, right blue
    auto texture = MakeTexture(8, 8, halves);
    auto quad = Quad(-1, -1, 1, 1);
    auto make = [&](s32 texArray, u32 layerFlags) {
        HGrTexture handle = texture.get();
        constexpr u32 op = 0;
        constexpr s32 transform = 0;
        return HandlePtr<HGrMaterial>(GrMaterialCreate(1, &handle, &op, &layerFlags, &texArray, &transform, 0, 0));
    };
    auto look = [&](HGrMaterial material, const char* name) {
        auto model = Model(quad.get(), material);
        GrTransIdentity(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0, 0});
        GrModelSetTexTransform(model.get(), 0);
        Begin(0);
        Draw({model.get()});
        Capture(name);
    };
    constexpr u32 transformed = 0x800;
    look(make(0, 0).get(), "Coords");
    EXPECT_TRUE(Near(At(-0.5f, 0), 0xFF0000));
    look(make(0, transformed).get(), "Coords-moved");
    EXPECT_TRUE(Near(At(-0.5f, 0), 0x0000FF));
    EXPECT_TRUE(Near(At(0.5f, 0), 0xFF0000));
    look(make(-1, transformed).get(), "Coords-position");     // the place in view space, 0.5 to the right of it
    EXPECT_TRUE(Near(At(-0.25f, 0), 0xFF0000));
    EXPECT_TRUE(Near(At(0.25f, 0), 0x0000FF));
    look(make(-3, 0).get(), "Coords-reflection");             // leads away from the middle
    EXPECT_TRUE(Near(At(-0.25f, 0), 0x0000FF));
    EXPECT_TRUE(Near(At(0.25f, 0), 0xFF0000));
}

TEST_P(Dx9Draw, BumpsMoveThePictureBehindThem) {
    SetFlatView();
    // Every bump points to the right by 1; the matrix makes half a picture of it.
    constexpr u32 keepLevels = 0x100;             // bumps have no smaller ones
    const std::vector<u16> right(16, 0x007F);
    const u8* level = reinterpret_cast<const u8*>(right.data());
    HandlePtr<HGrTexture> bumps(GrTextureCreate(&level, IMG_VU_88, {4, 4}, 1, keepLevels));
    std::vector<u32> halves;
    for (u32 i = 0; i < 64; ++i)
        halves.push_back(i % 8 < 4 ? 0xFFFF0000 : 0xFF0000FF);
    auto picture = MakeTexture(8, 8, halves);
    constexpr u32 blend = 0, stageCount = 2, sources[] = {3, 3}, ops[] = {23, 0}, alphaOps[] = {16, 16};
    constexpr u32 flags[] = {0x800, 0};
    constexpr s32 transforms[] = {0, -1};
    const HGrTexture textures[] = {bumps.get(), picture.get()};
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromStages(
        {1, &blend, &stageCount, 2, sources, textures, ops, alphaOps, flags, nullptr, transforms}, 0, 0));
    auto quad = Quad(-1, -1, 1, 1);
    auto model = Model(quad.get(), material.get());
    GrTransIdentity(GR_TRANS_BUMP);
    GrTransScaleVec(GR_TRANS_BUMP, {0.5f, 0.5f, 1});
    GrModelSetTexTransformAlt(model.get(), 0);
    Begin(0);
    Draw({model.get()});
    Capture("Bumps");
    EXPECT_TRUE(Near(At(-0.5f, 0), 0x0000FF));
    EXPECT_TRUE(Near(At(0.5f, 0), 0xFF0000));

    // The same by a program, whose coordinates have no matrices.
    GrMatWriteDesc desc;
    desc.textureCount = 2;
    desc.transformCount = 1;
    desc.layers = {{}};
    GrMatWritePass pass;
    pass.stages = {{0, {}}, {1, {}}};
    pass.words = {0, 0};
    pass.transforms = {DX9_TEX_NONE, 0x100};
    pass.flags = DX9_PASS_BUMP;
    pass.pixel = {"ps_1_1\n tex t0\n texbem t1, t0\n mov r0, t1", {}};
    desc.techniques = {{"low", {pass}}};
    const std::vector<u8> data = GrMaterialWriteData(desc);
    constexpr s32 transform = 0;
    material.reset(GrMaterialCreateFromData(u32(data.size()), data.data(), 2, textures, 1, &transform, 0));
    model = Model(quad.get(), material.get());
    GrModelSetTexTransformAlt(model.get(), 0);
    Begin(0);
    Draw({model.get()});
    Capture("Bumps-program");
    EXPECT_TRUE(Near(At(-0.5f, 0), 0x0000FF));
    EXPECT_TRUE(Near(At(0.5f, 0), 0xFF0000));
}

TEST_P(Dx9Draw, ACubeShowsItsSides) {
    SetFlatView();
    // Faces in the order +x, -x, +y, -y, +z, -z, each in a colour of its own.
    constexpr u32 colors[] = {0xFFFF0000, 0xFF00FFFF, 0xFF00FF00, 0xFFFF00FF, 0xFF0000FF, 0xFFFFFF00};
    std::vector<std::vector<u32>> pixels;
    const u8* levels[6];
    const u8* const* faces[6];
    for (u32 face = 0; face < 6; ++face)
        pixels.emplace_back(16, colors[face]);
    for (u32 face = 0; face < 6; ++face) {
        levels[face] = reinterpret_cast<const u8*>(pixels[face].data());
        faces[face] = &levels[face];
    }
    HandlePtr<HGrTextureCube> cube(GrTextureCubeCreate(faces, IMG_ARGB_8888, {4, 4}, 1, 0));
    HGrTexture handle = cube.get();
    constexpr u32 op = 0, layerFlags = 0;
    constexpr s32 position = GR_TEXARRAY_CAMERA_POSITION;
    HandlePtr<HGrMaterial> material(GrMaterialCreate(1, &handle, &op, &layerFlags, &position, nullptr, 0, 0));
    auto quad = Quad(-1, -1, 1, 1, 0.25f);
    auto model = Model(quad.get(), material.get());
    Begin(0);
    Draw({model.get()});
    Capture("Cube");
    EXPECT_TRUE(Near(At(0, 0), colors[4]));
    EXPECT_TRUE(Near(At(0.8f, 0), colors[0]));
    EXPECT_TRUE(Near(At(-0.8f, 0), colors[1]));
    EXPECT_TRUE(Near(At(0, 0.8f), colors[2]));
    EXPECT_TRUE(Near(At(0, -0.8f), colors[3]));
}

TEST_P(Dx9Draw, ProgramsOfAMaterialAreDrawn) {
    SetFlatView();
    auto texture = MakeTexture(4, 4, std::vector<u32>(16, 0xFF804020));
    auto quad = Quad(-1, -1, 1, 1);
    auto make = [&](const GrMatWriteDesc& desc, u32 flags = 0) {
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
    pass.pixel = {"ps_1_1\n tex t0\n mul r0, t0, c0\n add r0, r0, c1", {{"TestTint", 0, 1}, {"grModelColor", 1, 1}}};
    desc.techniques = {{"low", {pass}}};
    const f32 tint[4] = {0.5f, 1, 0, 1};
    GrDevSetConstant(nullptr, GrMatConstGetId("TestTint"), tint);

    auto material = make(desc);
    auto model = Model(quad.get(), material.get(), 0xFF000040);
    auto look = [&](const char* name) {
        Begin(0);
        Draw({model.get()});
        Capture(name);
        return At(0, 0);
    };
    EXPECT_TRUE(Near(look("Program"), 0x404040));

    // A model's own value goes before the device's.
    const f32 own[4] = {0, 0, 1, 1};
    GrModelSetPartConstant(model.get(), 0, GrMatConstGetId("TestTint"), own);
    EXPECT_TRUE(Near(look("Program-own"), 0x000060));

    // The player's level chooses among the techniques; those that the device can't draw are passed over.
    GrMatWritePass green = pass, blue = pass, strange = pass;
    green.pixel = {"ps_1_1\n def c0, 0, 1, 0, 1\n mov r0, c0", {}};
    blue.pixel = {"ps_2_0\n def c0, 0, 0, 1, 1\n mov oC0, c0", {}};
    desc.techniques = {{"high", {blue}}, {"medium", {green}}, {"low", {pass}}};
    material = make(desc);
    model = Model(quad.get(), material.get());
    for (u32 level = 0; level <= 3; ++level) {
        const u32 highest = Driver() == GR_DRIVER_DX8 ? 0x00FF00 : 0x0000FF;
        const u32 expected[] = {0x804020, 0xFFFFFF, 0x00FF00, highest};           // level 0: texture stages
        GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, level);
        ASSERT_TRUE(GrDevValidate(nullptr));
        EXPECT_TRUE(Near(look("Program-level"), expected[level])) << level;
    }
}

TEST_P(Dx9Draw, AVertexProgramReplacesTheGeneratedOne) {
    SetFlatView();
    auto quad = Quad(-1, -1, 1, 1);
    GrMatWriteDesc desc;
    desc.layers = {{}};
    GrMatWritePass pass;
    pass.vertex = {"vs_1_1\n dcl_position v0\n m4x4 oPos, v0, c4\n mov oD0, c60",
                   {{"grWorldViewProj", 4, 4}, {"grModelColor", 60, 1}}};
    pass.pixel = {"ps_1_1\n mov r0, v0", {}};
    desc.techniques = {{"low", {pass}}};
    std::vector<u8> data = GrMaterialWriteData(desc);
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromData(u32(data.size()), data.data(), 0, nullptr, 0, nullptr, 0));
    auto model = Model(quad.get(), material.get(), 0xFF306090);
    Begin(0);
    Draw({model.get()});
    Capture("VertexProgram");
    EXPECT_TRUE(Near(At(0, 0), 0x306090));
}

// Every word of a chunk in turn, and whole random ones: such a material is drawn somehow, or not at all.
TEST_P(Dx9Draw, DamagedShaderDataDoesNoHarm) {
    SetFlatView();
    auto quad = Quad(-1, -1, 1, 1);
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
    generated.vertex = {};
    const std::vector<u8> stages = GrMaterialWriteData(desc);
    desc.techniques = {{"low", {generated, pass}}};
    const std::vector<u8> programs = GrMaterialWriteData(desc);

    u32 random = 1;
    auto next = [&] { return random = random * 1664525 + 1013904223, random >> 8; };
    for (u32 run = 0; run < 4000; ++run) {
        std::vector<u8> data = run % 4 ? programs : stages;
        const std::string_view tag = run % 4 ? "DX9S" : "GRSN";
        size_t chunk = size_t(std::search(data.begin(), data.end(), tag.begin(), tag.end()) - data.begin());
        for (u32 changes = 1 + next() % 3; changes > 0; --changes) {
            u32 values[] = {next(), 0, 1, 0xFFFFFFFF, next() % 64, 0x7FFFFFFF};
            size_t word = chunk + 8 + next() % ((data.size() - chunk - 8) / 4) * 4;
            memcpy(&data[word], &values[next() % 6], 4);
        }
        HGrTexture texture = white.get();
        HandlePtr<HGrMaterial> material(
            GrMaterialCreateFromData(u32(data.size()), data.data(), 1, &texture, 0, nullptr, 0));
        auto model = Model(quad.get(), material.get());
        Draw({model.get()});
    }
    Begin(0);
    auto model = Model(quad.get(), MakeMaterial(white.get()).get());
    Draw({model.get()});
    Capture("Damaged");
    EXPECT_TRUE(Near(At(0, 0), WHITE));
}

// Thousands of techniques that are all the same one, with thousands of passes that are all the same one.
TEST_P(Dx9Draw, ASmallMaterialDoesNotFillTheMemory) {
    constexpr u32 many = 2'500, techniqueWords = 7, countAt = 4, passesAt = 5, nameAt = 2;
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
    ASSERT_EQ(chunk[1] + 8, good.size() - start) << "the last chunk";

    const auto follow = [&](u32 at) { return at + u32(s32(chunk[at]) / 4); };
    const auto point = [&](u32 from, u32 to) { chunk[from] = (to - from) * 4; };
    const u32 oldTechnique = follow(follow(7)), oldPass = follow(follow(oldTechnique + passesAt)),
              name = follow(oldTechnique + nameAt);
    const u32 technique = u32(chunk.size()), passes = technique + techniqueWords, techniques = passes + many;
    chunk.resize(techniques + many);
    std::copy_n(&chunk[oldTechnique], techniqueWords, &chunk[technique]);
    chunk[6] = chunk[technique + countAt] = many;
    point(7, techniques);
    point(technique + nameAt, name);
    point(technique + passesAt, passes);
    for (u32 i = 0; i < many; ++i) {
        point(passes + i, oldPass);
        point(techniques + i, technique);
    }
    chunk[1] = u32(chunk.size() * 4 - 8);
    std::vector<u8> data(start + chunk.size() * 4);
    std::memcpy(data.data(), good.data(), start);
    std::memcpy(&data[start], chunk.data(), chunk.size() * 4);

    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    auto quad = Quad(-1, -1, 1, 1);
    HandlePtr<HGrMaterial> material(GrMaterialCreateFromData(u32(data.size()), data.data(), 0, nullptr, 0, nullptr, 0));
    auto model = Model(quad.get(), material.get());
    Draw({model.get()});
    getrusage(RUSAGE_SELF, &after);
    constexpr long mostKilobytes = 65'536;
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, mostKilobytes);
}

TEST_P(Dx9Draw, PerformanceGraphsLieOverTheFrame) {
    static const char16_t* const series[] = {u"Low", u"High"};
    constexpr GrColor colors[] = {0xFF40FF40, 0xFFFF4040};
    Set(GR_SETTING_WIDTH, 640);
    Set(GR_SETTING_HEIGHT, 360);
    Begin();                                                  // makes the renderer's own graph, which is shown first
    HandlePtr<HGrPerfGraph> graph(GrPerfGraphCreate(u"Some values", 2, series, colors, {0, 100}));
    GrDevSetDebugMode(nullptr, 1);
    auto run = [&](u32 frames) {
        for (u32 frame = 0; frame < frames; ++frame) {
            const f32 values[] = {f32(frame % 50), 90};
            GrPerfGraphAddSample(graph.get(), values);
            Begin(0xFF202020);
        }
    };
    run(2);
    HostTestKey(GrDevGetWindow(nullptr), HostVkTab, true);
    HostMessage message;
    while (HostMessagePeek() && HostMessageGet(message))
        HostMessageDispatch(message);
    run(260);                                                 // a little more than the plot is wide
    std::vector<u32> frame(640 * 360);
    u8* level = reinterpret_cast<u8*>(frame.data());
    ASSERT_TRUE(GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, {640, 360}, &level));
    SaveImage("Renderer-Graph", 640, 360, frame.data());
    EXPECT_TRUE(Near(frame[(72 + 22) * 640 + 300], 0xFF4040));      // 90 of 100, over three fifths of the height
    EXPECT_GT(std::count(frame.begin(), frame.end(), 0xFF40FF40), 200);
}
