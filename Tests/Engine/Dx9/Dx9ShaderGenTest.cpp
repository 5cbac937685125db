/*
 * Checks the shader generator against known listings and against random input. The first test
 * assembles each listing and compares it word for word with the output of Dx9ShaderGenerate, along
 * with the constant bindings, so one extra instruction fails a case. The second has no expected
 * output: it checks properties that must hold for every accepted key, and compiles a few of the
 * shaders.
 */
#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Tests/Host/Direct3D/Scene.h"

namespace {

// A listing that doesn't assemble is reported, but the caller still gets a result to compare:
// ASSERT_TRUE can't be used in a function that returns a value.
std::vector<u32> Assemble(const char* text) {
    std::vector<u32> tokens;
    std::string error;
    EXPECT_TRUE(GrAsmShader(text, tokens, error)) << error;
    return tokens;
}

}  // namespace

TEST(Dx9ShaderGen, GeneratesOnlyNecessaryCode) {
    constexpr u32 bothColors = DX9_OUT_COLOR | DX9_OUT_SECOND_COLOR;
    struct {
        Dx9ShaderKey key;
        const char* text;
        // A binding is an id, its first register and its register count. The matrix takes c0 to
        // c3, so the 0 for missing coordinates is defined in c4. Where the ambient light occupies
        // c4, the 1 for alpha moves to c5. Registers filled by `def` are not listed.
        std::vector<Dx9ConstantBinding> bindings;
    } cases[] = {
        {{GR_FVF_POSITION, 0, 0, 0, Dx9Fog::None, 0, {}},
         "vs_1_1\n dcl_position v0\n m4x4 oPos, v0, c0",
         {{DX9_WORLD_VIEW_PROJ, 0, 4}}},
        // Vertex colours are copied, whatever lights there are.
        {{GR_FVF_POSITION | GR_FVF_DIFFUSE, bothColors, 2, 3, Dx9Fog::None, 0, {}},
         "vs_1_1\n dcl_position v0\n dcl_color v5\n m4x4 oPos, v0, c0\n mov oD0, v5\n mov oD1, v5",
         {{DX9_WORLD_VIEW_PROJ, 0, 4}}},
        // Missing texture coordinates read as 0.
        {{GR_FVF_POSITION | GR_FVF_TEX0, 0, 0, 0, Dx9Fog::None, 2, {0, 3}},
         "vs_1_1\n def c4, 0, 0, 0, 0\n dcl_position v0\n dcl_texcoord0 v7\n m4x4 oPos, v0, c0\n mov oT0.xy, v7\n"
         " mov oT1.xy, c4.x",
         {{DX9_WORLD_VIEW_PROJ, 0, 4}}},
        // The second colour doesn't include the first light.
        {{GR_FVF_POSITION | GR_FVF_NORMAL, DX9_OUT_SECOND_COLOR, 1, 0, Dx9Fog::None, 0, {}},
         "vs_1_1\n def c5, 1, 0, 0, 0\n dcl_position v0\n dcl_normal v2\n m4x4 oPos, v0, c0\n mov r1, c4\n"
         " mov oD1.xyz, r1\n mov oD1.w, c5.x",
         {{DX9_WORLD_VIEW_PROJ, 0, 4}, {DX9_LIGHT_AMBIENT, 4, 1}}},
    };
    for (const auto& c : cases) {
        std::vector<u32> tokens;
        std::vector<Dx9ConstantBinding> bindings;
        EXPECT_TRUE(Dx9ShaderGenerate(c.key, 67, tokens, bindings));
        EXPECT_EQ(tokens, Assemble(c.text)) << c.text;
        EXPECT_EQ(bindings, c.bindings) << c.text;
    }
}

// For random keys, the shader must be valid, unless its constants don't fit into the registers.
TEST(Dx9ShaderGen, GeneratesValidCodeForRandomKeys) {
    Scene scene;
    u32 state = 1, rejectedCount = 0;
    // The low bits of this kind of generator repeat after short periods, so they are dropped
    // before taking the remainder. `limit` must not be 0.
    auto getRandom = [&](u32 limit) {
        state = state * 1664525 + 1013904223;
        return (state >> 8) % limit;
    };
    for (u32 run = 0; run < 20000; ++run) {
        Dx9ShaderKey key;
        constexpr FvfWord frames[] = {0, GR_FVF_NORMAL, GR_FVF_NORMAL, GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL,
                                      GR_FVF_PACKED_FRAME};
        constexpr FvfWord others[] = {0, GR_FVF_BLEND_INDEX, GR_FVF_BLEND_INDEX, GR_FVF_DIFFUSE, 0};
        key.format = GR_FVF_POSITION | frames[getRandom(5)] | others[getRandom(5)] | GrFvfTexSets(getRandom(9));
        key.outputs = getRandom(32);
        key.directionalLights = u8(getRandom(9));
        key.pointLights = u8(getRandom(9));
        key.fog = Dx9Fog(getRandom(3));
        key.texWordCount = u8(getRandom(8));
        for (u32 i = 0; i < key.texWordCount; ++i)
            key.texWords[i] = getRandom(10) ? getRandom(0x80000) : DX9_TEX_NONE;
        std::vector<u32> tokens;
        std::vector<Dx9ConstantBinding> bindings;
        if (!Dx9ShaderGenerate(key, 67, tokens, bindings)) {
            ++rejectedCount;
            continue;
        }
        EXPECT_EQ(HostD3dShaderWords(tokens.data(), u32(tokens.size())), tokens.size());
        // The end is exclusive: first 0 and count 4 use registers 0 to 3, so a binding may end
        // exactly where the bones begin.
        for (const Dx9ConstantBinding& binding : bindings)
            EXPECT_TRUE(binding.id == DX9_BONES || binding.first + binding.count <= DX9_BONE_REGISTER);
        if (run % 200 == 0) {             // compiling takes a while
            Held<IDirect3DVertexShader9> shader;
            EXPECT_OK(scene.device->CreateVertexShader(tokens.data(), shader.Out()));
            scene.device->SetVertexShader(shader);
            HostD3dPrepare(scene.device);
        }
    }
    // Rejected keys skip the checks above, so without this limit a generator that refused every
    // key would pass.
    EXPECT_LT(rejectedCount, 10000u);
}
