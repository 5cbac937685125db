/*
 * Runs small assembled shaders on a device and compares the pixels they produce with values
 * calculated by hand. Most tests use a target one pixel high and give each shader a viewport of
 * one pixel, so a single read at the end covers all cases and the pixel's x is the index of the
 * case. Another test draws a mesh with two different vertex shaders and requires equal depth. The
 * remaining ones pass incomplete, overlong or randomly damaged shaders to the device and check
 * whether it accepts or rejects them.
 */
#include "Tests/Host/Direct3D/Scene.h"
#include "Tests/Host/Direct3D/TestCache.h"

#include <cmath>
#include <random>

namespace {

// Converts red, green, blue and alpha to a pixel.
u32 ToPixel(const f32 (&color)[4]) {
    // Values are clamped like a colour written to the target, so an expected -0.125 means 0.
    // Adding 0.5 rounds to the nearest step: 0.5 becomes 127.5 + 0.5 = 128.
    auto channel = [](f32 value) { return u32(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); };
    return channel(color[3]) << 24 | channel(color[0]) << 16 | channel(color[1]) << 8 | channel(color[2]);
}

// Row i is loaded into constant register ci. The values are sums of few powers of two, so most
// expected results are exact, and the last row has negative values for tests of signs.
constexpr f32 Constants[4][4] = {
    {0.5f, 0.25f, 0.75f, 1.0f}, {0.25f, 0.5f, 0.125f, 0.5f}, {0.125f, 0.75f, 0.375f, 0.25f},
    {-0.5f, -0.25f, 0.0f, 0.5f}};

// The text has no version line, which the tests add. The expected values are red, green, blue and
// alpha before clamping.
struct InstructionCase { const char* text; f32 expected[4]; };

}  // namespace

TEST(Direct3D, SupportsVertexInstructions) {
    // Each case leaves its result in r0. Since the output colour is clamped to 0 to 1, some cases
    // scale or negate the result to make it visible. For example, rsq of -0.25 uses the absolute
    // value and gives 2, and 2 * 0.25 = 0.5. In the rcp case, 1 / c4.x is a division by 0 whose
    // product with c3.z = 0 must count as 0, which leaves 1 * 0.5 + 0 = 0.5.
    const InstructionCase version1Cases[] = {
        {"mov r0, c0", {0.5f, 0.25f, 0.75f, 1}},
        {"mov r0, -c3.yxwz", {0.25f, 0.5f, -0.5f, 0}},
        {"mov r0, c0\nmov r0.yw, c1.x", {0.5f, 0.25f, 0.75f, 0.25f}},
        {"add r0, c0, c1", {0.75f, 0.75f, 0.875f, 1}},
        {"sub r0, c0, c1", {0.25f, 0, 0.625f, 0.5f}},
        {"mul r0, c0, c1", {0.125f, 0.125f, 0.09375f, 0.5f}},
        {"mad r0, c0, c1, c2", {0.25f, 0.875f, 0.46875f, 0.75f}},
        {"mov r1, c0\nmul r1, r1.yxwz, r1\nmov r0, r1", {0.125f, 0.125f, 0.75f, 0.75f}},
        {"rcp r0, c0.w\nrcp r1, c4.x\nmul r0, r0, c1.y\nmul r1, r1, c3.z\nadd r0, r0, r1", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"rsq r0, -c1.x\nmul r0, r0, c1.x", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"dp3 r0, c0, c1", {0.34375f, 0.34375f, 0.34375f, 0.34375f}},
        {"dp4 r0, c0, c1", {0.84375f, 0.84375f, 0.84375f, 0.84375f}},
        {"min r0, c0, c1", {0.25f, 0.25f, 0.125f, 0.5f}},
        {"max r0, c0, c1", {0.5f, 0.5f, 0.75f, 1}},
        {"slt r0, c0, c1", {0, 1, 0, 0}},
        {"sge r0, c0, c1", {1, 0, 1, 1}},
        {"exp r0, -c0.w", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"log r0, c1.x\nadd r0, -r0, -c0.w\nmul r0, r0, c1.w", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"expp r0, c0.x\nmul r0, r0, c0.x", {0.5f, 0.25f, 0.70711f, 0.5f}},
        {"logp r0, -c1.x\nmul r0, -r0, c1.x", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"lit r0, c0", {1, 0.5f, 0.25f, 1}},
        {"lit r0, c3", {1, 0, 0, 1}},
        {"dst r0, c0, c1", {1, 0.125f, 0.75f, 0.5f}},
        {"frc r0, c3", {0.5f, 0.75f, 0, 0.5f}},
        {"m4x4 r0, c2, c0", {0.78125f, 0.578125f, 0.78125f, -0.125f}},
        {"m4x3 r0.xyz, c2, c0\nmov r0.w, c0.x", {0.78125f, 0.578125f, 0.78125f, 0.5f}},
        {"m3x4 r0, c2, c0", {0.53125f, 0.453125f, 0.71875f, -0.25f}},
        {"m3x3 r0.xyz, c2, c0\nmov r0.w, c0.x", {0.53125f, 0.453125f, 0.71875f, 0.5f}},
        {"m3x2 r0.xy, c2, c0\nmov r0.zw, c0.x", {0.53125f, 0.453125f, 0.5f, 0.5f}},
        {"def c9, 0.25, 0.5, 0.75, 1\nmov r0, c9.wzyx", {1, 0.75f, 0.5f, 0.25f}},
        {"mov a0.x, c5.x\nmov r0, c[a0.x + 3]", {0.5f, 0.25f, 0.75f, 1}},                // -2.5 is rounded down to -3
        // Normalising a vector of length 0 gives 0.
        {"dp3 r1.w, c4, c4\nrsq r1.w, r1.w\nmul r0, c4, r1.w", {0, 0, 0, 0}},
    };
    // The crs case negates x because 0.25 * 0.125 - 0.75 * 0.5 = -0.34375 would be clamped to 0.
    // In the nrm case, w is scaled along with the vector to 1.069, which is clamped to 1. The
    // sincos case has ordinary values in c1 and c2 instead of series coefficients and still
    // expects the exact cosine and sine of 0.5.
    const InstructionCase version2Cases[] = {
        {"mova a0.xy, c5.xyzw\nmov r0, c[a0.y + 1]", {0.125f, 0.75f, 0.375f, 0.25f}},    // 1.4 is rounded to 1
        {"abs r0, c3", {0.5f, 0.25f, 0, 0.5f}},
        {"crs r0.xyz, c0, c1\nmov r0.w, c0.x\nmov r0.x, -r0.x", {0.34375f, 0.125f, 0.1875f, 0.5f}},
        {"nrm r0, c0", {0.534522f, 0.267261f, 0.801784f, 1}},
        {"pow r0, c1.x, c0.x", {0.5f, 0.5f, 0.5f, 0.5f}},
        {"sgn r0, c3, r1, r2\nmul r0, r0, -c0.x", {0.5f, 0.5f, 0, -0.5f}},
        {"lrp r0, c0, c1, c2", {0.1875f, 0.6875f, 0.1875f, 0.5f}},
        {"sincos r0.xy, c0.x, c1, c2\nmov r0.zw, c0.x", {0.877583f, 0.479426f, 0.5f, 0.5f}},
    };
    Scene scene(u32(std::size(version1Cases) + std::size(version2Cases)), 1);
    // These become c4, which is all 0, and c5, which holds the address values. With mov, -2.5
    // selects c[-3 + 3] = c0; with mova, 1.4 selects c[1 + 1] = c2.
    const f32 moreConstants[2][4] = {{}, {-2.5f, 1.4f}};
    EXPECT_OK(scene.device->SetVertexShaderConstantF(0, Constants[0], 4));
    EXPECT_OK(scene.device->SetVertexShaderConstantF(4, moreConstants[0], 2));
    u32 x = 0;
    std::vector<InstructionCase> allCases;
    // x keeps counting across both calls, and the cases are collected in the same order, so
    // allCases[i] belongs to pixel i.
    auto run = [&](const char* version, const auto& cases) {
        for (const InstructionCase& c : cases) {
            // The position is passed through unchanged, because FillTarget already supplies clip
            // space.
            auto shader = scene.CreateVertexShader(std::string(version) + "\ndcl_position v0\nmov oPos, v0\n" + c.text +
                                                   "\nmov oD0, r0");
            EXPECT_OK(scene.device->SetVertexShader(shader));
            // Each shader draws into its own pixel, so later draws keep the earlier results.
            D3DVIEWPORT9 pixel = {x++, 0, 1, 1, 0, 1};
            EXPECT_OK(scene.device->SetViewport(&pixel));
            scene.FillTarget();
            allCases.push_back(c);
        }
    };
    run("vs_1_1", version1Cases);
    run("vs_2_0", version2Cases);
    Image image = scene.ReadPixels("vertex-instructions");
    for (u32 i = 0; i < allCases.size(); ++i)
        EXPECT_TRUE(IsNear(image.GetPixel(i, 0), ToPixel(allCases[i].expected))) << allCases[i].text;
}

TEST(Direct3D, BlendIndicesSelectMatrices) {
    // The index is stored in the blue byte of a colour, so the shader reads i / 255. Multiplied by 768 and rounded
    // down, this is 3 * i.
    Scene scene(67, 1);
    // The index takes the place of a blend weight. The vertex format below declares that weight as
    // a D3DCOLOR, which the shader receives as v1.
    struct Vertex { f32 x, y, z; u32 index; };
    // A D3DCOLOR arrives as red, green, blue and alpha in x, y, z and w, so a small integer is
    // found in z. For the last index, 66 / 255 * 768 = 198.8, which is rounded down to 198 = 3 *
    // 66. The factor is slightly above 3 * 255 = 765, so that an inexact product does not fall
    // below the wanted integer.
    auto shader = scene.CreateVertexShader(
        "vs_1_1\ndcl_position v0\ndcl_blendindices v1\ndef c0, 768, 0, 0, 1\nmul r0.x, v1.z, c0.x\nmov a0.x, r0.x\n"
        "mov oPos, v0\nmov oD0, c[a0.x + 53]");
    EXPECT_OK(scene.device->SetVertexShader(shader));
    EXPECT_OK(scene.device->SetFVF(D3DFVF_XYZB1 | D3DFVF_LASTBETA_D3DCOLOR));
    // Index i reads the first of three registers, as it would for a matrix with three rows. The
    // highest one used is 53 + 198 = 251. Neighbouring indices have different colours, so a wrong
    // address shows in the pixel.
    for (u32 i = 0; i < 67; ++i) {
        const f32 color[4] = {f32(i * 3) / 255, f32(255 - i) / 255, f32(i) / 255, 1};
        EXPECT_OK(scene.device->SetVertexShaderConstantF(53 + i * 3, color, 1));
    }
    for (u32 i = 0; i < 67; ++i) {
        D3DVIEWPORT9 pixel = {i, 0, 1, 1, 0, 1};
        EXPECT_OK(scene.device->SetViewport(&pixel));
        // One clockwise triangle larger than clip space covers the viewport. All corners have the
        // same index, so the result is constant across it.
        const Vertex vertices[] = {{-3, 3, 0, i}, {3, 3, 0, i}, {0, -9, 0, i}};
        EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, vertices, sizeof(Vertex)));
    }
    Image image = scene.ReadPixels("blend-indices");
    for (u32 i = 0; i < 67; ++i)
        EXPECT_TRUE(IsNear(image.GetPixel(i, 0), 0xFF000000 | (i * 3) << 16 | (255 - i) << 8 | i, 1)) << i;
}

TEST(Direct3D, SupportsPixelInstructions) {
    // The shaders read a texture of one colour as t0, the vertex colour as v0, and constants as c0 to c3.
    const u32 texel = 0xBF408020, vertex = 0xFF80C040;
    // The same colours as above, but as fractions in the order red, green, blue, alpha, while the
    // hexadecimal numbers begin with alpha.
    const f32 t[4] = {64 / 255.0f, 128 / 255.0f, 32 / 255.0f, 191 / 255.0f};
    const f32 v[4] = {128 / 255.0f, 192 / 255.0f, 64 / 255.0f, 1};
    // Up to ps_1_4 the result is r0, and ps_2_0 writes oC0. For mul_x4, the blue value 0.75 * 0.75
    // * 4 = 2.25 must survive until mul_d4 makes it 2.25 * 0.75 / 4 = 0.421875; with _sat it is
    // cut to 1 first. cnd needs more than 0.5, so an alpha of exactly 0.5 picks c2. ps_1_1 tests
    // alpha for all channels, ps_1_4 tests each channel. cmp treats 0 as not negative, so blue
    // comes from c0.
    struct { const char* version; std::vector<InstructionCase> cases; } groups[] = {
        {"ps_1_1", {
            {"tex t0\nmov r0, t0", {t[0], t[1], t[2], t[3]}},
            {"tex t0\nadd r0, t0, v0", {t[0] + v[0], t[1] + v[1], t[2] + v[2], 1}},
            {"tex t0\nsub r0, v0, t0", {v[0] - t[0], v[1] - t[1], v[2] - t[2], v[3] - t[3]}},
            {"tex t0\nmul_x2 r0, t0, v0", {t[0] * v[0] * 2, t[1] * v[1] * 2, t[2] * v[2] * 2, 1}},
            {"tex t0\nmul_d2 r0, t0, v0", {t[0] * v[0] / 2, t[1] * v[1] / 2, t[2] * v[2] / 2, t[3] / 2}},
            {"mul_x4 r0, c0, c0\nmul_d4 r0, r0, c0", {0.125f, 0.015625f, 0.421875f, 1}},    // not clamped in between
            {"mul_x4_sat r0, c0, c0\nmul r0, r0, c0", {0.5f, 0.0625f, 0.75f, 1}},
            {"mad r0, c0, c1, c2", {0.25f, 0.875f, 0.46875f, 0.75f}},
            {"lrp r0, c0, c1, c2", {0.1875f, 0.6875f, 0.1875f, 0.5f}},
            {"dp3 r0, c0_bx2, c1_bx2", {0, 0, 0, 0}},
            {"dp3 r0, c0, c1", {0.34375f, 0.34375f, 0.34375f, 0.34375f}},
            {"mov r0, c0\ncnd r0, r0.a, c1, c2", {0.25f, 0.5f, 0.125f, 0.5f}},
            {"mov r0, c1\ncnd r0, r0.a, c1, c2", {0.125f, 0.75f, 0.375f, 0.25f}},
            {"mov r0, 1-c0", {0.5f, 0.75f, 0.25f, 0}},
            {"mov r0, c0_bias", {0, -0.25f, 0.25f, 0.5f}},
            {"mov r0, c0_bx2", {0, -0.5f, 0.5f, 1}},
            {"mov r0, -c3", {0.5f, 0.25f, 0, -0.5f}},
            {"mov r0, c4", {1, 0, 1, 0.5f}},                                   // 3 and -3 are clamped to 1 and -1
            {"mov r0, c4\nadd r0, r0, r0\nmov r1, -c0.a\nadd r0, r0, r1", {1, -1, 1, 0}},
            {"def c7, 0.25, 0.5, 0.75, 1\nmov r0, c7", {0.25f, 0.5f, 0.75f, 1}},
            {"texcoord t1\nmov r0, t1", {0.5f, 0.25f, 1, 1}},                                   // 2 is clamped to 1
            {"mov r0.rgb, c0\n+mov r0.a, c1.a", {0.5f, 0.25f, 0.75f, 0.5f}},
        }},
        {"ps_1_2", {
            {"dp4 r0, c0, c1", {0.84375f, 0.84375f, 0.84375f, 0.84375f}},
            {"cmp r0, c3, c0, c1", {0.25f, 0.5f, 0.75f, 1}},
            {"tex t0\ntexdp3 t1, t0\nmov_d2 r0, t1", {0.25098f, 0.25098f, 0.25098f, 0.25098f}}, // (0.5, 0.25, 2) . t0
        }},
        {"ps_1_4", {
            {"texld r0, t0\nmov r2, r0\nmov r0, r2", {t[0], t[1], t[2], t[3]}},
            {"texcrd r2.xyz, t1\nmov r0.xyz, r2\nmov r0.w, c0.w", {0.5f, 0.25f, 1, 1}},
            {"texcrd r1.xyz, t1\nphase\ntexld r0, r1", {t[0], t[1], t[2], t[3]}},
            {"mov r0, c0\ncnd r0, r0, c1, c2", {0.125f, 0.75f, 0.125f, 0.5f}},
        }},
        {"ps_2_0", {
            {"dcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0", {t[0], t[1], t[2], t[3]}},
            {"dcl t1\ndcl_2d s0\ntexldp r0, t1, s0\nmov oC0, r0", {t[0], t[1], t[2], t[3]}},
            {"mov r0, c4.x\nmul r0, r0, c1.x\nmov oC0, r0", {0.75f, 0.75f, 0.75f, 0.75f}},      // 3 isn't clamped
            {"rcp r0, c1.x\nmul r0, r0, c2.x\nmov oC0, r0", {0.5f, 0.5f, 0.5f, 0.5f}},
            {"dp2add r0, c0, c1, c2.x\nmov oC0, r0", {0.375f, 0.375f, 0.375f, 0.375f}},
            {"max r0, c0, c1\nmov oC0, r0", {0.5f, 0.5f, 0.75f, 1}},
            {"dcl v0\nmov oC0, v0", {v[0], v[1], v[2], v[3]}},
        }},
    };
    // The target needs at least one pixel for each of the 36 cases.
    Scene scene(40, 1);
    auto texture = scene.CreateTexture(1, 1, {texel});
    // Both texture coordinates are the vertex shader's c0. Its z of 2 shows where coordinates are
    // clamped, and its w of 0.5 gives texldp something to divide by. As the texture has a single
    // texel, the lookups return the same colour wherever they land.
    auto shader = scene.CreateVertexShader(
        "vs_1_1\ndcl_position v0\ndcl_color v1\nmov oPos, v0\nmov oD0, v1\nmov oT0, c0\nmov oT1, c0");
    const f32 coordinate[4] = {0.5f, 0.25f, 2, 0.5f}, largeValues[4] = {3, -3, 1, 0.5f};
    EXPECT_OK(scene.device->SetVertexShader(shader));
    // Vertex and pixel shaders have separate constants, so this c0 does not collide with the c0 of
    // the pixel shaders.
    EXPECT_OK(scene.device->SetVertexShaderConstantF(0, coordinate, 1));
    EXPECT_OK(scene.device->SetPixelShaderConstantF(0, Constants[0], 4));
    // This is c4, with values outside the range of -1 to 1 that version 1 pixel shaders can take
    // from constants.
    EXPECT_OK(scene.device->SetPixelShaderConstantF(4, largeValues, 1));
    EXPECT_OK(scene.device->SetTexture(0, texture));
    u32 x = 0;
    for (const auto& group : groups) {
        for (const InstructionCase& c : group.cases) {
            auto pixel = scene.CreatePixelShader(std::string(group.version) + "\n" + c.text);
            EXPECT_OK(scene.device->SetPixelShader(pixel));
            D3DVIEWPORT9 viewport = {x++, 0, 1, 1, 0, 1};
            EXPECT_OK(scene.device->SetViewport(&viewport));
            scene.FillTarget(vertex);
        }
    }
    Image image = scene.ReadPixels("pixel-instructions");
    // The cases are visited in the order in which they were drawn, so that x finds their pixels
    // again.
    x = 0;
    for (const auto& group : groups) {
        for (const InstructionCase& c : group.cases)
            EXPECT_TRUE(IsNear(image.GetPixel(x++, 0), ToPixel(c.expected))) << group.version << ": " << c.text;
    }
}

TEST(Direct3D, TexturesProvideCoordinatesForOtherTextures) {
    // Stage 0 reads a texture with a single texel, whose values change the coordinates of stage 1 or 2. In texel (x, y)
    // of their texture, red is 32 * x and green is 32 * y. Without an offset, their coordinate (0.3125, 0.3125) selects
    // texel (2, 2).
    std::vector<u32> rampPixels;
    // i % 8 is the column and i / 8 the row. The colour of a texel therefore tells which one was
    // read.
    for (u32 i = 0; i < 64; ++i)
        rampPixels.push_back(0xFF000000 | (i % 8) * 32 << 16 | (i / 8) * 32 << 8);
    const u8 bumpPixel[2] = {64, 0xC1};                              // (64 / 127, -63 / 127)
    const u32 color = 0x60A0E000;                                    // alpha 96, red 160, green 224, blue 0
    // x and y are the texel that must be read. texbem adds 0.5 * 0.504 + -0.25 * -0.496 = 0.376 to
    // u and 0.25 * -0.496 = -0.124 to v, which gives (0.688, 0.188) * 8, so texel (5, 1).
    // texreg2ar takes alpha and red: 96 / 255 * 8 = 3.01 and 160 / 255 * 8 = 5.02. texreg2gb takes
    // green and blue: 7.03 and 0. The matrix case has two equal rows, 0.3125 * (160 + 224) / 255 *
    // 8 = 3.76, so texel (3, 3).
    struct { const char* text; bool isBumpMapped; u32 x, y; } cases[] = {
        {"tex t0\ntexbem t1, t0", true, 5, 1},                       // moved by (0.376, -0.124)
        {"tex t0\ntexreg2ar t1, t0", false, 3, 5},
        {"tex t0\ntexreg2gb t1, t0", false, 7, 0},
        {"tex t0\ntexm3x2pad t1, t0\ntexm3x2tex t2, t0", false, 3, 3},
    };
    Scene scene(4, 1);
    auto rampTexture = scene.CreateTexture(8, 8, rampPixels), colorTexture = scene.CreateTexture(1, 1, {color});
    auto bumpTexture = scene.CreateTexture(1, 1, D3DFMT_V8U8, bumpPixel, 2);
    auto shader =
        scene.CreateVertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oT0, c0\nmov oT1, c0\nmov oT2, c0");
    // 0.3125 * 8 = 2.5 is the middle of a texel, which leaves room for rounding in both
    // directions.
    const f32 coordinate[4] = {0.3125f, 0.3125f, 0, 1};
    EXPECT_OK(scene.device->SetVertexShader(shader));
    EXPECT_OK(scene.device->SetVertexShaderConstantF(0, coordinate, 1));
    const f32 matrix[4] = {0.5f, 0, -0.25f, 0.25f};                  // 00, 01, 10, 11
    // Texture stage states are integers, so the bits of the float are passed unchanged. The four
    // matrix states have consecutive numbers. They belong to stage 1, the stage whose coordinates
    // texbem moves.
    for (u32 i = 0; i < 4; ++i) {
        DWORD bits;
        memcpy(&bits, &matrix[i], sizeof bits);
        EXPECT_OK(scene.device->SetTextureStageState(1, D3DTSS_BUMPENVMAT00 + i, bits));
    }
    for (u32 i = 0; i < 4; ++i) {
        // The matrix case ends in stage 2 while the others end in stage 1. This depends on its
        // position in the list, so keep it at index 3.
        const char* lastInstruction = i == 3 ? "\nmov r0, t2" : "\nmov r0, t1";
        auto pixel = scene.CreatePixelShader(std::string("ps_1_1\n") + cases[i].text + lastInstruction);
        EXPECT_OK(scene.device->SetPixelShader(pixel));
        EXPECT_OK(scene.device->SetTexture(0, cases[i].isBumpMapped ? bumpTexture : colorTexture));
        EXPECT_OK(scene.device->SetTexture(1, rampTexture));
        EXPECT_OK(scene.device->SetTexture(2, rampTexture));
        D3DVIEWPORT9 viewport = {i, 0, 1, 1, 0, 1};
        EXPECT_OK(scene.device->SetViewport(&viewport));
        scene.FillTarget();
    }
    Image image = scene.ReadPixels("dependent-reads");
    // An exact comparison works because textures are read without filtering by default, so texels
    // are not mixed.
    for (u32 i = 0; i < 4; ++i)
        EXPECT_EQ(image.GetPixel(i, 0), 0xFF000000 | cases[i].x * 32 << 16 | cases[i].y * 32 << 8) << cases[i].text;
}

TEST(Direct3D, SamplesReflectionsFromCubeTextures) {
    Scene scene(3, 1);
    Held<IDirect3DCubeTexture9> cube;
    EXPECT_OK(scene.device->CreateCubeTexture(1, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, cube.Out(), nullptr));
    // The faces are in Direct3D's order: +x, -x, +y, -y, +z, -z. Each axis has its own channel,
    // which is bright for the positive side and dark for the negative one.
    const u32 colors[] = {0xFFFF0000, 0xFF800000, 0xFF00FF00, 0xFF008000, 0xFF0000FF, 0xFF000080};
    for (u32 face = 0; face < 6; ++face) {
        D3DLOCKED_RECT locked;
        EXPECT_OK(cube->LockRect(face, 0, &locked, nullptr, 0));
        *static_cast<u32*>(locked.pBits) = colors[face];
        EXPECT_OK(cube->UnlockRect(face, 0));
    }
    // The normal is (1, 0, 0) and the matrix is the identity. With texm3x3vspec, the camera is in the direction
    // (0.6, 0.8, 0), which is reflected to (0.6, -0.8, 0).
    auto normal = scene.CreateTexture(1, 1, {0xFFFF8080});
    // oT1 to oT3 hold the rows of the matrix in xyz. Their w components together form the camera
    // direction that texm3x3vspec uses.
    auto shader = scene.CreateVertexShader(
        "vs_1_1\ndcl_position v0\ndef c0, 1, 0, 0, 0.6\ndef c1, 0, 1, 0, 0.8\ndef c2, 0, 0, 1, 0\n"
        "mov oPos, v0\nmov oT0, c0\nmov oT1, c0\nmov oT2, c1\nmov oT3, c2");
    EXPECT_OK(scene.device->SetVertexShader(shader));
    EXPECT_OK(scene.device->SetTexture(0, normal));
    EXPECT_OK(scene.device->SetTexture(3, cube));
    // texm3x3spec takes the direction from c0 instead. Reflected at the normal, 2 * (-0.6) * (1,
    // 0, 0) - (-0.6, 0, 0.8) = (-0.6, 0, -0.8), whose largest component is -z.
    const f32 camera[4] = {-0.6f, 0, 0.8f, 0};
    EXPECT_OK(scene.device->SetPixelShaderConstantF(0, camera, 1));
    const char* lastInstructions[] = {"texm3x3tex t3, t0_bx2", "texm3x3vspec t3, t0_bx2", "texm3x3spec t3, t0_bx2, c0"};
    for (u32 i = 0; i < 3; ++i) {
        auto pixel =
            scene.CreatePixelShader(std::string("ps_1_1\ntex t0\ntexm3x3pad t1, t0_bx2\ntexm3x3pad t2, t0_bx2\n") +
                                    lastInstructions[i] + "\nmov r0, t3");
        EXPECT_OK(scene.device->SetPixelShader(pixel));
        D3DVIEWPORT9 viewport = {i, 0, 1, 1, 0, 1};
        EXPECT_OK(scene.device->SetViewport(&viewport));
        scene.FillTarget();
    }
    Image image = scene.ReadPixels("reflections");
    // Without a reflection, the normal itself selects +x. The two reflections select -y and -z.
    EXPECT_EQ(image.GetPixel(0, 0), colors[0]);
    EXPECT_EQ(image.GetPixel(1, 0), colors[3]);
    EXPECT_EQ(image.GetPixel(2, 0), colors[5]);
}

TEST(Direct3D, FogDoesNotChangeAlpha) {
    Scene scene(4, 1);
    scene.device->SetRenderState(D3DRS_FOGENABLE, 1);
    scene.device->SetRenderState(D3DRS_FOGCOLOR, 0x00204080);
    // The factor is the share of the vertex colour that remains. c0.x is 0.25, while c0.y is 7 and
    // must be clamped to 1, which means no fog. A shader that doesn't write oFog must not be
    // fogged either, and a write mask must make no difference.
    const char* fogInstructions[] = {"mov oFog, c0.x", "mov oFog, c0.y", "", "mov oFog.w, c0.x"};
    const u32 unfogged = 0x80FF80FF;
    // For red, 0.25 * 255 + 0.75 * 32 = 87.75, which is 0x58. Alpha keeps its 0x80, although the
    // other channels are mixed.
    const u32 fogged = 0x805850A0;                                   // a quarter of the colour, the rest is fog
    const u32 expected[] = {fogged, unfogged, unfogged, fogged};
    const f32 factors[4] = {0.25f, 7, 0, 0};
    EXPECT_OK(scene.device->SetVertexShaderConstantF(0, factors, 1));
    for (u32 i = 0; i < 4; ++i) {
        auto shader = scene.CreateVertexShader(
            std::string("vs_1_1\ndcl_position v0\ndcl_color v1\nmov oPos, v0\nmov oD0, v1\n") + fogInstructions[i]);
        EXPECT_OK(scene.device->SetVertexShader(shader));
        D3DVIEWPORT9 viewport = {i, 0, 1, 1, 0, 1};
        EXPECT_OK(scene.device->SetViewport(&viewport));
        scene.FillTarget(unfogged);
    }
    Image image = scene.ReadPixels("fog");
    for (u32 i = 0; i < 4; ++i)
        EXPECT_TRUE(IsNear(image.GetPixel(i, 0), expected[i])) << i;
}

TEST(Direct3D, DifferentShadersProduceEqualDepth) {
    // Each mesh is drawn twice. The first vertex shader only positions the vertices, the second one also calculates
    // light and texture coordinates. The second pass draws where the depth is equal, which must be every pixel of the
    // first one.
    const char* positionCode[] = {
        "m4x4 oPos, v0, c4\n",
        "mul r1.x, v1.z, c0.x\nmov a0.x, r1.x\nm4x3 r0.xyz, v0, c[a0.x + 53]\nmov r0.w, c0.w\nm4x4 oPos, r0, c4\n"};
    // This uses r2 and r3, while the position code uses r0 and r1, so the two can be joined. The
    // light is never negative, so the colour is at least c10. The fog factor is v0.x * 0 + 1.
    const char* lightCode =
        "dp3 r2.w, v2, v2\nrsq r2.w, r2.w\nmul r2.xyz, v2, r2.w\ndp3 r3.x, r2, c9\nmax r3.x, r3.x, c0.y\n"
        "mad oD0, r3.x, c10, c10\nmov oT0.xy, v0\nmad oFog, v0.x, c0.y, c0.w\n";
    // The order of the members is fixed by the vertex format set below: position, index, normal.
    struct Vertex { f32 x, y, z; u32 index; f32 nx, ny, nz; };
    // A fixed seed gives the same mesh on each run, so a failure can be repeated.
    std::mt19937 random(7);
    auto randomCoordinate = [&] { return std::uniform_real_distribution<f32>(-1, 1)(random); };
    std::vector<Vertex> mesh;
    // These are 20 triangles. i / 3 % 4 gives the three corners of a triangle the same index from
    // 0 to 3. The normal's z is 1, so its length is never 0 when the shader normalises it.
    for (u32 i = 0; i < 60; ++i)
        mesh.push_back({randomCoordinate(), randomCoordinate(), randomCoordinate(), i / 3 % 4, randomCoordinate(),
                        randomCoordinate(), 1});

    for (u32 isSkinned = 0; isSkinned < 2; ++isSkinned) {
        Scene scene(64, 64);
        std::string declarations =
            "vs_1_1\ndcl_position v0\ndcl_blendindices v1\ndcl_normal v2\ndef c0, 768, 0, 0, 1\n";
        // The first pass writes c10 as its colour, whose alpha of 0.25 is stored as 0x40.
        auto positionShader = scene.CreateVertexShader(declarations + positionCode[isSkinned] + "mov oD0, c10");
        auto lightShader = scene.CreateVertexShader(declarations + lightCode + positionCode[isSkinned]);
        EXPECT_OK(scene.device->SetFVF(D3DFVF_XYZB1 | D3DFVF_LASTBETA_D3DCOLOR | D3DFVF_NORMAL));
        // Random triangles face both ways, and all of them should be drawn.
        scene.device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        // The source factor is one by default, so the second pass is added to the first.
        scene.device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
        const f32 colors[2][4] = {{0.3f, 0.5f, 0.8f, 0}, {0.25f, 0.25f, 0.25f, 0.25f}};
        // c9 is the light direction and c10 the base colour.
        EXPECT_OK(scene.device->SetVertexShaderConstantF(9, colors[0], 2));
        u32 drawnPixels = 0, missedPixels = 0;
        for (u32 step = 0; step < 100; ++step) {
            // 100 steps of 0.0628 make about one full turn, which tests many slopes and positions.
            f32 angle = f32(step) * 0.0628f, c = std::cos(angle), s = std::sin(angle);
            // Each row goes into one register and yields one component of the position. The last
            // row gives w = 2 - s * x + c * z. Without skinning this is at least 2 - 1.42 = 0.58,
            // so no vertex lies behind the viewer.
            const f32 matrix[4][4] = {
                {c, 0.1f, s, 0}, {0, 1.1f, 0.05f, 0}, {-s * 0.5f, 0, c * 0.5f, 1.3f}, {-s, 0, c, 2}};
            const f32 bone[3][4] = {{c, -s, 0, 0.1f}, {s, c, 0, 0}, {0, 0, 1, 0.02f}};
            EXPECT_OK(scene.device->SetVertexShaderConstantF(4, matrix[0], 4));
            // The four indices refer to copies of the same matrix, at c53, c56, c59 and c62.
            for (u32 i = 0; i < 4; ++i)
                EXPECT_OK(scene.device->SetVertexShaderConstantF(53 + i * 3, bone[0], 3));
            // Alpha 0 marks pixels that neither pass has touched.
            scene.Clear(0);
            for (u32 pass = 0; pass < 2; ++pass) {
                EXPECT_OK(scene.device->SetVertexShader(pass ? lightShader : positionShader));
                // The first pass fills the depth buffer, and the second one draws just where it
                // calculates the same depth again.
                scene.device->SetRenderState(D3DRS_ZFUNC, pass ? D3DCMP_EQUAL : D3DCMP_LESSEQUAL);
                scene.device->SetRenderState(D3DRS_ALPHABLENDENABLE, pass);
                EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, u32(mesh.size() / 3), mesh.data(),
                                                        sizeof(Vertex)));
            }
            // One image for each variant is enough, so only the first step is saved.
            Image image = scene.ReadPixels(step ? nullptr : isSkinned ? "same-depth-skinned" : "same-depth");
            for (u32 pixel : image.pixels) {
                // After both passes, a drawn pixel has an alpha of at least 0.25 + 0.25 = 0.5. If
                // it is still 0x40, the second pass failed the depth comparison there.
                drawnPixels += pixel >> 24 != 0;
                missedPixels += pixel >> 24 == 0x40;
            }
        }
        // This is an average of 500 of the 4096 pixels per step. Without it, the test would also
        // pass if nothing were drawn.
        EXPECT_GT(drawnPixels, 50000u);
        EXPECT_EQ(missedPixels, 0u) << (isSkinned ? "skinned" : "unskinned");
    }
}

// Shortens the shaders and changes random values in them. If the device accepts a shader, it must also compile.
static void TestCorruptShaders(std::initializer_list<const char*> texts) {
    TestCache cache;
    Scene scene;
    std::mt19937 random(1);
    u32 acceptedCount = 0;
    // Starts after the scene is complete, so that the check at the end sees what creating the
    // shaders prints.
    testing::internal::CaptureStderr();
    auto create = [&](const std::vector<DWORD>& code) {
        // The device gets a pointer without a length, so the code must contain its own end. A
        // result of 0 means that no complete shader was found in the buffer, and such code is not
        // passed on.
        u32 words = HostD3dShaderWords(code.data(), u32(code.size()));
        EXPECT_LE(words, code.size());
        if (!words)
            return;
        Held<IDirect3DVertexShader9> vertex;
        Held<IDirect3DPixelShader9> pixel;
        // The upper half of the first word is 0xFFFF for pixel shaders. A change there can turn
        // one kind into the other, so the choice is made from the damaged code rather than from
        // the original text.
        HRESULT result = code[0] >> 16 == 0xFFFF ? scene.device->CreatePixelShader(code.data(), pixel.Out())
                                                 : scene.device->CreateVertexShader(code.data(), vertex.Out());
        // Rejecting a damaged shader is fine, but other error codes are not.
        EXPECT_TRUE(result == D3D_OK || result == D3DERR_INVALIDCALL);
        acceptedCount += result == D3D_OK;
    };
    for (const char* text : texts) {
        const std::vector<DWORD> code = Scene::Assemble(text);
        EXPECT_EQ(HostD3dShaderWords(code.data(), u32(code.size())), code.size());
        create(code);
        // Covers every shorter length, including 0. Without its last word, a shader no longer has
        // an end.
        for (size_t length = 0; length < code.size(); ++length) {
            std::vector<DWORD> truncated(code.begin(), code.begin() + ptrdiff_t(length));
            EXPECT_EQ(HostD3dShaderWords(truncated.data(), u32(length)), 0u) << length;
        }
        // Forgets the intact shader, so that the check after the loop counts just the damaged
        // ones.
        acceptedCount = 0;
        for (u32 i = 0; i < 2000; ++i) {
            std::vector<DWORD> corrupt = code;
            // Makes one to three changes, which may hit the same word more than once.
            for (u32 changes = 1 + random() % 3; changes; --changes) {
                DWORD& word = corrupt[random() % corrupt.size()];
                // Half of the changes flip a single bit, which often leaves a plausible
                // instruction. The others replace the whole word.
                word = random() % 2 ? word ^ 1u << random() % 32 : DWORD(random());
            }
            create(corrupt);
        }
        // If everything were rejected, the compilation of accepted shaders would not be tested.
        EXPECT_GT(acceptedCount, 0u);
    }
    EXPECT_EQ(scene.device->CreateVertexShader(nullptr, nullptr), D3DERR_INVALIDCALL);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "accepted shaders compile";
}

TEST(Direct3D, RejectsIncompleteTextureMatrices) {
    Scene scene;
    // A 3x2 matrix needs exactly one pad instruction before the final one, and a 3x3 matrix needs
    // two. The rejected cases have a pad too few, a pad too many, and a 3x2 matrix that is
    // abandoned when a 3x3 matrix begins.
    const struct { const char* text; bool isComplete; } cases[] = {
        {"texm3x2pad t1, t0\ntexm3x2tex t2, t0", true},
        {"texm3x3pad t1, t0\ntexm3x3pad t2, t0\ntexm3x3tex t3, t0", true},
        {"texm3x3pad t1, t0\ntexm3x3tex t2, t0", false},
        {"texm3x2pad t1, t0\ntexm3x2pad t2, t0\ntexm3x2tex t3, t0", false},
        {"texm3x2pad t0, t0\ntexm3x3pad t1, t0\ntexm3x3pad t2, t0\ntexm3x3tex t3, t0", false},
    };
    for (const auto& c : cases) {
        Held<IDirect3DPixelShader9> shader;
        const std::string text = std::string("ps_1_1\n") + c.text + "\nmov r0, t0";
        // Assemble expects success for the incomplete cases too, so the rejection has to come from
        // the device.
        const HRESULT result = scene.device->CreatePixelShader(Scene::Assemble(text).data(), shader.Out());
        EXPECT_EQ(result, c.isComplete ? D3D_OK : D3DERR_INVALIDCALL) << c.text;
    }
}

TEST(Direct3D, RejectsShadersThatAreTooLong) {
    Scene scene;
    constexpr u32 maxCount = 512;
    // Tests both sides of the limit: the longest accepted shader and one with a single instruction
    // more.
    for (const u32 count : {maxCount, maxCount + 1}) {
        std::string text = "ps_2_0\ndcl v0\nmov r0, v0\n";
        // Starts at 2 because the first and the last mov count as well: 1 + 510 + 1 = 512. The
        // declaration is not included.
        for (u32 i = 2; i < count; ++i)
            text += "add r0, r0, v0\n";
        Held<IDirect3DPixelShader9> shader;
        const HRESULT result =
            scene.device->CreatePixelShader(Scene::Assemble(text + "mov oC0, r0").data(), shader.Out());
        EXPECT_EQ(result == D3D_OK, count == maxCount) << count;
    }
}

TEST(Direct3D, CorruptVertexShadersDoNotCrash) {
    // The first shader combines relative addressing, matrix instructions and several outputs. The
    // second one adds mova, nrm and sincos from version 2, so damaged words also reach their
    // operands.
    TestCorruptShaders({
        "vs_1_1\ndcl_position v0\ndcl_blendindices v1\ndcl_texcoord0 v7\ndef c0, 768, 0.5, 0, 1\n"
        "mul r0.x, v1.z, c0.x\nmov a0.x, r0.x\nm4x3 r1.xyz, v0, c[a0.x + 53]\nmov r1.w, c0.w\nm4x4 oPos, r1, c2\n"
        "lit oD0, r1\nmov oT0.xy, v7\nmov oFog, c0.y",
        "vs_2_0\ndcl_position v0\nmova a0.y, v0.x\nnrm r0, v0\nsincos r1.xy, v0.x, c1, c2\n"
        "mad r0, r0, c[a0.y + 7], r1\nmov oPos, r0"});
}

TEST(Direct3D, CorruptPixelShadersDoNotCrash) {
    // One shader for each style of pixel shader: texture matrices and paired instructions in
    // ps_1_1, two phases in ps_1_4, and declared samplers in ps_2_0.
    TestCorruptShaders({
        "ps_1_1\ndef c0, 1, 0, 0, 1\ntex t0\ntexm3x3pad t1, t0_bx2\ntexm3x3pad t2, t0_bx2\ntexm3x3vspec t3, t0_bx2\n"
        "lrp_x2_sat r0.rgb, c0, t3, v0\n+mov r0.a, 1-v1.a",
        "ps_1_4\ntexcrd r0.xyz, t1\ntexld r1, t0\nphase\ntexld r2, r0\nbem r3.xy, r0, r1\ncmp r0, r3, r1, r2",
        "ps_2_0\ndcl t0\ndcl v0\ndcl_2d s0\ndcl_cube s1\ntexldp r0, t0, s0\ntexld r1, r0, s1\n"
        "dp2add r0, r0, r1, v0.x\nmov oC0, r0"});
}
