/*
 * Renders small scenes with the Direct3D 8 driver and compares single pixels with colours worked
 * out by hand. The fixture assembles shader text to tokens, stores them as a program, builds a
 * material from programs and puts it on a square that fills the image. DrawAndCapture then renders
 * the models, and At reads the captured image at coordinates from -1 to 1. Near allows for
 * rounding in the colours.
 */
#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Engine/Graphics/GrAsm.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrStage.h"
#include "Host/Direct3D/D3DTypes.h"
#include "Host/Direct3D/HostD3d.h"
#include "Tests/Engine/Graphics/GrScene.h"

// Tests features that only Direct3D 8 has. The tests in Tests/Engine/Dx9 also run with Direct3D 8.

namespace {

class Dx8 : public GrScene {
protected:
    using Tokens = std::vector<u32>;
    using Program = HandlePtr<HGrMaterialProgram>;

    GrDriver Driver() const override { return GR_DRIVER_DX8; }

    static Tokens Assemble(const std::string& text) {
        Tokens code;
        std::string error;
        // A failed EXPECT lets the function go on and return the code it has; ASSERT can't be used
        // in a function that returns a value.
        EXPECT_TRUE(GrAsmShader(text.c_str(), code, error)) << error;
        return code;
    }
    // The position of a name is the number of its constant register: with "unused" and "grHalf",
    // c1 holds grHalf. Changing the order of the names therefore means changing the shader text
    // too. The size is passed in bytes, not in tokens.
    static Program StoreProgram(GrProgramKind kind, const Tokens& code, std::vector<const char*> names) {
        return Program(GrMaterialProgramCreate(kind, u32(code.size() * sizeof(u32)), code.data(), u32(names.size()),
                                               names.data()));
    }
    // An empty vertex handle leaves out the array of vertex programs altogether. The arrays and
    // constants are locals, so their addresses are valid only during the call.
    HandlePtr<HGrMaterial> MakeProgramMaterial(const Program& pixel, const Program& vertex, u32 flags) {
        constexpr u32 oneStage = 1, opaque = 0;
        const HGrMaterialProgram programs[] = {pixel.get(), vertex.get()};
        const HGrTexture handle = texture.get();
        return HandlePtr<HGrMaterial>(GrMaterialCreateFromPrograms(
            {1, programs, vertex ? programs + 1 : nullptr, &oneStage, &handle, nullptr, nullptr, nullptr, &opaque},
            flags, 0));
    }

    // Returns a square that fills the image and faces the camera.
    static HandlePtr<HGrModel> MakeSquare(HGrMaterial material, f32 z = 1) {
        // The members have to follow the order of the vertex format given below: position, normal,
        // texture coordinates. The corners run clockwise as the camera sees them, and the two
        // triangles share the diagonal from corner 0 to corner 2.
        const struct { Vec3 position, normal; Vec2 uv; } corners[] = {
            {{-1, 1, z}, {0, 0, -1}, {0, 0}}, {{1, 1, z}, {0, 0, -1}, {1, 0}},
            {{1, -1, z}, {0, 0, -1}, {1, 1}}, {{-1, -1, z}, {0, 0, -1}, {0, 1}}};
        constexpr u16 indices[] = {0, 1, 2, 0, 2, 3};
        // This handle is released on return while the model lives on, so the model has to keep the
        // geometry alive itself.
        const HandlePtr<HGrGeoset> geoset(
            GrGeosetCreate(4, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEX0, corners, 6, indices, 0));
        HGrGeometry geometry = geoset.get();
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
        GrModelSetTransform(model.get(), 0);
        return model;
    }
    // Takes plain handles that it doesn't own. Temporary models in the argument list live until
    // the whole call is over, so callers can create them there.
    void DrawAndCapture(const char* name, std::initializer_list<HGrModel> models) {
        SetFlatView();
        Begin(0);
        Draw(models);
        Capture(name);
    }

    // Orange on the left half of the square and blue on the right, which is why the tests read at
    // -0.5 and 0.5.
    HandlePtr<HGrTexture> texture = MakeTexture(2, 1, {0xFFFF8000, 0xFF0080FF});
};

}  // namespace

TEST_F(Dx8, StoredProgramsGetConstantsByName) {
    const f32 tint[4] = {1, 0.5f, 1, 1};
    GrDevSetConstant(nullptr, GrMatConstGetId("TestTint"), tint);
    const Program pixel = StoreProgram(GR_PROGRAM_PIXEL, Assemble("ps_1_1\n tex t0\n mul r0, t0, v0\n mul r0, r0, c1"),
                                       {"unused", "grHalf"});
    // Adds half of the normal, (0, 0, -1), to the tint. This halves its blue.
    const auto vertexCode = [](const char* normal) {
        Tokens code = Assemble(std::string("vs_1_1\n dp4 oPos.x, r0, c3\n dp4 oPos.y, r0, c2\n dp4 oPos.z, r0, c1\n"
                                           "dp4 oPos.w, r0, c0\n mov r2, c4\n mad oD0, ") + normal + ".xyzx, c5.y, r2");
        constexpr u32 r0 = 0x800F0000, used = 0x7;
        // The block goes right after the version token. It asks for the world position in r0 and
        // the world normal in r1, registers that the shader text reads but never writes. Adding 1
        // to the token selects the next register, because its low bits hold the register number.
        code.insert(code.begin() + 1, {DxStoredProgram::WORLD_POSITION, used, r0, DxStoredProgram::WORLD_NORMAL, used,
                                       r0 + 1, DxStoredProgram::COORDINATES, used});
        return code;
    };
    // Each program is destroyed before the next one is created, which gets the same id.
    for (const char* normal : {"r1", "v3", "r1"}) {
        const Program vertex =
            StoreProgram(GR_PROGRAM_VERTEX, vertexCode(normal),
                         {"grViewProjT3", "grViewProjT2", "grViewProjT1", "grViewProjT0", "TestTint", "grZhot"});
        DrawAndCapture("Stored", {MakeSquare(MakeProgramMaterial(pixel, vertex, 0).get()).get()});
        // The vertex colour is (1, 0.5, 1) + 0.5 * (0, 0, -1) = (1, 0.5, 0.5). Multiplied by the
        // texture and by grHalf, orange gives red 0.5 and green 0.5 * 0.5 * 0.5 = 0.125, or
        // 0x802000. Blue gives green 0.125 and blue 0.25, or 0x002040. Reading the normal from r1
        // or v3 has to make no difference.
        EXPECT_TRUE(Near(At(-0.5f, 0), 0x802000)) << normal;
        EXPECT_TRUE(Near(At(0.5f, 0), 0x002040)) << normal;
    }
}

TEST_F(Dx8, SecondVertexColorExcludesSunlight) {
    constexpr u32 dualLight = 0x400, lit = 0x1000000;
    const HandlePtr<HGrLight> sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF804000, 1));
    GrLightSetAmbient(sun.get(), 0xFF202020, 1);
    GrLightSetDirection(sun.get(), {0, 0, 1}, false);
    GrLightEnable(sun.get());
    // The light shines straight at the square, so v0 is the sum of sun and ambient: 0x804000 +
    // 0x202020 = 0xA06020. With dualLight v0 stays the same, and v1 holds the ambient light alone.
    const struct { const char* code; u32 flags, color; } cases[] = {
        {"ps_1_1\n mov r0, v0", lit, 0xA06020}, {"ps_1_1\n mov r0, v0", lit | dualLight, 0xA06020},
        {"ps_1_1\n mov r0, v1", lit | dualLight, 0x202020}};
    for (const auto& c : cases) {
        const Program pixel = StoreProgram(GR_PROGRAM_PIXEL, Assemble(c.code), {});
        DrawAndCapture("Dual", {MakeSquare(MakeProgramMaterial(pixel, {}, c.flags).get()).get()});
        EXPECT_TRUE(Near(At(0, 0), c.color)) << c.code << c.flags;
    }
}

TEST_F(Dx8, FarPlaneMaterialsAreBehindEverything) {
    constexpr u32 farPlane = 0x8000;
    const auto white = MakeTexture(1, 1, {0xFFFFFFFF});
    const auto sky = MakeSquare(MakeMaterial(white.get(), 0, 0, farPlane).get(), 1);
    DrawAndCapture("Far", {sky.get()});
    EXPECT_EQ(At(0, 0), 0xFFFFFFu);
    // The sky's square is at 1 and the other at 90, so by their real depths the sky would hide it.
    // The material has to put the sky behind it all the same.
    DrawAndCapture("Far", {sky.get(), MakeSquare(MakeMaterial(texture.get()).get(), 90).get()});
    EXPECT_TRUE(Near(At(-0.5f, 0), 0xFF8000));
}

TEST_F(Dx8, SplitsPassesThatTheDriverRejects) {
    constexpr u32 multiply = 13;
    const auto green = MakeTexture(1, 1, {0xFF008000});
    for (const u32 rejections : {0, 1}) {
        const HGrTexture textures[] = {texture.get(), green.get()};
        const u32 ops[] = {0, multiply};
        const HandlePtr<HGrMaterial> material(GrMaterialCreate(2, textures, ops, nullptr, nullptr, nullptr, 0, 0));
        // Makes ValidateDevice fail once, so that the two textures can't be combined in one pass.
        // The image must not change: green is 0.5 * 0.5 = 0.25, or 0x40, either way. Only the
        // number of draw calls tells the cases apart, 1 without a rejection and 2 with one.
        if (rejections)
            HostD3dFail("ValidateDevice", D3DERR_NOTAVAILABLE, rejections);
        DrawAndCapture("Passes", {MakeSquare(material.get()).get()});
        EXPECT_TRUE(Near(At(-0.5f, 0), 0x004000));
        EXPECT_EQ(GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_THIS_FRAME), 1 + rejections);
    }
}
