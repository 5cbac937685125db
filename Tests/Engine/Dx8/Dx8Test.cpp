#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Engine/Graphics/GrAsm.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrStage.h"
#include "Host/Direct3D/D3DTypes.h"
#include "Host/Direct3D/HostD3d.h"
#include "Tests/Engine/Graphics/GrScene.h"

// What only Direct3D 8 does. The tests of Tests/Engine/Dx9 run on it as well.

namespace {

class Dx8 : public GrScene {
protected:
    using Words = std::vector<u32>;
    using Program = HandlePtr<HGrMaterialProgram>;

    GrDriver Driver() const override { return GR_DRIVER_DX8; }

    static Words Assemble(const std::string& text) {
        Words code;
        std::string error;
        EXPECT_TRUE(GrAsmShader(text.c_str(), code, error)) << error;
        return code;
    }
    static Program Store(GrProgramKind kind, const Words& code, std::vector<const char*> names) {
        return Program(GrMaterialProgramCreate(kind, u32(code.size() * sizeof(u32)), code.data(), u32(names.size()),
                                               names.data()));
    }
    HandlePtr<HGrMaterial> Material(const Program& pixel, const Program& vertex, u32 flags) {
        constexpr u32 oneStage = 1, opaque = 0;
        const HGrMaterialProgram programs[] = {pixel.get(), vertex.get()};
        const HGrTexture handle = texture.get();
        return HandlePtr<HGrMaterial>(GrMaterialCreateFromPrograms(
            {1, programs, vertex ? programs + 1 : nullptr, &oneStage, &handle, nullptr, nullptr, nullptr, &opaque},
            flags, 0));
    }

    // A square over the whole picture, turned to the viewer
    static HandlePtr<HGrModel> Square(HGrMaterial material, f32 z = 1) {
        const struct { Vec3 position, normal; Vec2 uv; } corners[] = {
            {{-1, 1, z}, {0, 0, -1}, {0, 0}}, {{1, 1, z}, {0, 0, -1}, {1, 0}},
            {{1, -1, z}, {0, 0, -1}, {1, 1}}, {{-1, -1, z}, {0, 0, -1}, {0, 1}}};
        constexpr u16 indices[] = {0, 1, 2, 0, 2, 3};
        const HandlePtr<HGrGeoset> geoset(
            GrGeosetCreate(4, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, corners, 6, indices, 0));
        HGrGeometry geometry = geoset.get();
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
        GrModelSetTransform(model.get(), 0);
        return model;
    }
    void Look(const char* name, std::initializer_list<HGrModel> models) {
        SetFlatView();
        Begin(0);
        Draw(models);
        Capture(name);
    }

    HandlePtr<HGrTexture> texture = MakeTexture(2, 1, {0xFFFF8000, 0xFF0080FF});
};

}  // namespace

TEST_F(Dx8, StoredProgramsFindTheirConstantsByName) {
    const f32 tint[4] = {1, 0.5f, 1, 1};
    GrDevSetConstant(nullptr, GrMatConstGetId("TestTint"), tint);
    const Program pixel =
        Store(GR_PROGRAM_PIXEL, Assemble("ps_1_1\n tex t0\n mul r0, t0, v0\n mul r0, r0, c1"), {"unused", "grHalf"});
    // The place in the world goes through the view, and the normal, (0, 0, -1), takes half of the blue.
    const auto vertexCode = [](const char* normal) {
        Words code = Assemble(std::string("vs_1_1\n dp4 oPos.x, r0, c3\n dp4 oPos.y, r0, c2\n dp4 oPos.z, r0, c1\n"
                                          "dp4 oPos.w, r0, c0\n mov r2, c4\n mad oD0, ") + normal + ".xyzx, c5.y, r2");
        constexpr u32 r0 = 0x800F0000, used = 0x7;
        code.insert(code.begin() + 1, {DxStoredProgram::WORLD_POSITION, used, r0, DxStoredProgram::WORLD_NORMAL, used,
                                       r0 + 1, DxStoredProgram::COORDINATES, used});
        return code;
    };
    for (const char* normal : {"r1", "v3", "r1"}) {               // each goes before the next takes its number
        const Program vertex =
            Store(GR_PROGRAM_VERTEX, vertexCode(normal),
                  {"grViewProjT3", "grViewProjT2", "grViewProjT1", "grViewProjT0", "TestTint", "grZhot"});
        Look("Stored", {Square(Material(pixel, vertex, 0).get()).get()});
        EXPECT_TRUE(Near(At(-0.5f, 0), 0x802000)) << normal;
        EXPECT_TRUE(Near(At(0.5f, 0), 0x002040)) << normal;
    }
}

TEST_F(Dx8, DualLightKeepsTheSunApart) {
    constexpr u32 dualLight = 0x400, lit = 0x1000000;
    const HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF804000, 1));
    GrLightSetAmbient(sun.get(), 0xFF202020, 1);
    GrLightSetDirection(sun.get(), {0, 0, 1}, false);
    GrLightEnable(sun.get());
    const struct { const char* code; u32 flags, color; } cases[] = {
        {"ps_1_1\n mov r0, v0", lit, 0xA06020}, {"ps_1_1\n mov r0, v0", lit | dualLight, 0xA06020},
        {"ps_1_1\n mov r0, v1", lit | dualLight, 0x202020}};
    for (const auto& c : cases) {
        Look("Dual", {Square(Material(Store(GR_PROGRAM_PIXEL, Assemble(c.code), {}), {}, c.flags).get()).get()});
        EXPECT_TRUE(Near(At(0, 0), c.color)) << c.code << c.flags;
    }
}

TEST_F(Dx8, TheFarPlaneLiesBehindEverything) {
    constexpr u32 farPlane = 0x8000;
    const auto white = MakeTexture(1, 1, {0xFFFFFFFF});
    const auto sky = Square(MakeMaterial(white.get(), 0, 0, farPlane).get(), 1);
    Look("Far", {sky.get()});
    EXPECT_EQ(At(0, 0), 0xFFFFFFu);
    Look("Far", {sky.get(), Square(MakeMaterial(texture.get()).get(), 90).get()});
    EXPECT_TRUE(Near(At(-0.5f, 0), 0xFF8000));
}

TEST_F(Dx8, WhatTheDriverCannotDoInOnePassTakesTwo) {
    constexpr u32 multiply = 13;
    const auto green = MakeTexture(1, 1, {0xFF008000});
    for (const u32 refusals : {0, 1}) {
        const HGrTexture textures[] = {texture.get(), green.get()};
        const u32 ops[] = {0, multiply};
        const HandlePtr<HGrMaterial> material(GrMaterialCreate(2, textures, ops, nullptr, nullptr, nullptr, 0, 0));
        if (refusals)
            HostD3dFail("ValidateDevice", D3DERR_NOTAVAILABLE, refusals);
        Look("Passes", {Square(material.get()).get()});
        EXPECT_TRUE(Near(At(-0.5f, 0), 0x004000));
        EXPECT_EQ(GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_THIS_FRAME), 1 + refusals);
    }
}
