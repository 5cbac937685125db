/*
 * Draws small quads through the fixed-function texture stages and compares the pixels read back
 * with the expected colours. The tests cover the arithmetic of texture operations, the point where
 * the chain of stages ends, and the path of texture coordinates through projection, bump mapping
 * and selection. States set on the device persist between draws, so a later case builds on the
 * earlier ones and the order of calls matters.
 */
#include "Tests/Host/Direct3D/Scene.h"

#include <array>

namespace {

using Color = std::array<f32, 4>;                    // red, green, blue, alpha

// Each channel is shifted down and then cut to 8 bits. 0xC0804020 gives red 0x80 / 255 = 0.502 and
// alpha 0xC0 / 255 = 0.753.
Color FromPixel(u32 pixel) {
    return {f32(pixel >> 16 & 0xFF) / 255, f32(pixel >> 8 & 0xFF) / 255, f32(pixel & 0xFF) / 255,
            f32(pixel >> 24) / 255};
}

// Operations such as ADD can exceed 1, and a value above 255 would spill into the neighbouring
// channel, so the clamp comes before the packing. Adding 0.5 rounds to the nearest integer.
u32 ToPixel(const Color& c) {
    auto channel = [](f32 value) { return u32(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); };
    return channel(c[3]) << 24 | channel(c[0]) << 16 | channel(c[1]) << 8 | channel(c[2]);
}

}  // namespace

TEST(Direct3D, SupportsAllTextureOperations) {
    const u32 diffusePixel = 0xC0804020, texturePixel = 0x40C06090, factorPixel = 0x80FF2040;
    const Color diffuse = FromPixel(diffusePixel), texture = FromPixel(texturePixel), factor = FromPixel(factorPixel);
    // `a` and `b` are one channel of the two arguments, and `aa` is the alpha of the first one. `t` and `c` are the
    // alpha of the texture and of the previous stage's result.
    using Operation = f32 (*)(f32 a, f32 b, f32 aa, f32 t, f32 c);
    // The last entry, 99, is not a named operation; the device is expected to treat it like
    // D3DTOP_SELECTARG1.
    struct { DWORD op; Operation compute; } operations[] = {
        {D3DTOP_SELECTARG1, [](f32 a, f32, f32, f32, f32) { return a; }},
        {D3DTOP_SELECTARG2, [](f32, f32 b, f32, f32, f32) { return b; }},
        {D3DTOP_MODULATE, [](f32 a, f32 b, f32, f32, f32) { return a * b; }},
        {D3DTOP_MODULATE2X, [](f32 a, f32 b, f32, f32, f32) { return 2 * a * b; }},
        {D3DTOP_ADD, [](f32 a, f32 b, f32, f32, f32) { return a + b; }},
        {D3DTOP_ADDSMOOTH, [](f32 a, f32 b, f32, f32, f32) { return a + b - a * b; }},
        {D3DTOP_BLENDTEXTUREALPHA, [](f32 a, f32 b, f32, f32 t, f32) { return a * t + b * (1 - t); }},
        {D3DTOP_BLENDTEXTUREALPHAPM, [](f32 a, f32 b, f32, f32 t, f32) { return a + b * (1 - t); }},
        {D3DTOP_BLENDCURRENTALPHA, [](f32 a, f32 b, f32, f32, f32 c) { return a * c + b * (1 - c); }},
        {D3DTOP_MODULATEALPHA_ADDCOLOR, [](f32 a, f32 b, f32 aa, f32, f32) { return a + aa * b; }},
        {99, [](f32 a, f32, f32, f32, f32) { return a; }},
    };
    struct { DWORD first, second; } arguments[] = {
        {D3DTA_TEXTURE, D3DTA_CURRENT}, {D3DTA_TEXTURE | D3DTA_COMPLEMENT, D3DTA_TFACTOR},
        {D3DTA_DIFFUSE, D3DTA_TEXTURE}};
    // Mirrors how Direct3D decodes an argument: the low two bits choose diffuse, current, texture
    // or factor. Stage 0 has no previous result, so "current" is the diffuse colour again. The
    // complement inverts alpha, too.
    auto getArgument = [&](DWORD argument) {
        const Color sources[] = {diffuse, diffuse, texture, factor};
        Color color = sources[argument & 3];
        for (f32& channel : color)
            channel = argument & D3DTA_COMPLEMENT ? 1 - channel : channel;
        return color;
    };
    Scene scene(u32(std::size(operations)), u32(std::size(arguments)));
    auto textureObject = scene.CreateTexture(1, 1, {texturePixel});
    scene.device->SetTexture(0, textureObject);
    scene.device->SetRenderState(D3DRS_TEXTUREFACTOR, factorPixel);
    std::vector<u32> expected;
    for (u32 y = 0; y < std::size(arguments); ++y) {
        for (u32 x = 0; x < std::size(operations); ++x) {
            for (DWORD state : {D3DTSS_COLOROP, D3DTSS_ALPHAOP})
                scene.device->SetTextureStageState(0, state, operations[x].op);
            for (DWORD state : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1})
                scene.device->SetTextureStageState(0, state, arguments[y].first);
            for (DWORD state : {D3DTSS_COLORARG2, D3DTSS_ALPHAARG2})
                scene.device->SetTextureStageState(0, state, arguments[y].second);
            scene.DrawQuad(f32(x), f32(y), f32(x + 1), f32(y + 1), diffusePixel);
            // `aa` is taken after a complement, while `t` and `c` are the plain alpha values. For
            // MODULATE in the first row, red is 192 * 128 / 255 = 96.4, stored as 96.
            Color a = getArgument(arguments[y].first), b = getArgument(arguments[y].second), result;
            for (u32 i = 0; i < 4; ++i)
                result[i] = operations[x].compute(a[i], b[i], a[3], texture[3], diffuse[3]);
            expected.push_back(ToPixel(result));
        }
    }
    Image image = scene.ReadPixels("stage-operations");
    for (u32 i = 0; i < expected.size(); ++i)
        EXPECT_TRUE(IsNear(image.pixels[i], expected[i])) << "operation " << operations[i % std::size(operations)].op;
}

TEST(Direct3D, StagesEndAtDisabledOperationOrMissingTexture) {
    Scene scene(5, 1);
    auto half = scene.CreateTexture(1, 1, {0x80808080}), red = scene.CreateTexture(1, 1, {0xFFFF0000});
    auto setStage = [&](u32 i, IDirect3DTexture9* texture, DWORD color, DWORD alpha) {
        scene.device->SetTexture(i, texture);
        scene.device->SetTextureStageState(i, D3DTSS_COLOROP, color);
        scene.device->SetTextureStageState(i, D3DTSS_ALPHAOP, alpha);
    };
    setStage(0, half, D3DTOP_MODULATE, D3DTOP_DISABLE);
    scene.DrawQuad(0, 0, 1, 1);                                      // halves the colour, but not the alpha
    // With the default arguments, stage 1 adds red to the halved white, giving 0xFF8080. Its alpha
    // comes from the texture, so the 0x40 of the vertices must not show up.
    setStage(1, red, D3DTOP_ADD, D3DTOP_SELECTARG1);
    scene.DrawQuad(1, 0, 2, 1, 0x40FFFFFF);
    setStage(1, nullptr, D3DTOP_ADD, D3DTOP_SELECTARG1);
    // Stage 2 would paint the pixel red if it were reached, so the expected grey proves that stage
    // 1 ended the chain. It stays set for the next quad.
    setStage(2, red, D3DTOP_SELECTARG1, D3DTOP_SELECTARG1);
    scene.DrawQuad(2, 0, 3, 1);                                      // the missing texture ends the stages
    setStage(1, half, D3DTOP_DISABLE, D3DTOP_SELECTARG1);
    scene.DrawQuad(3, 0, 4, 1);                                      // a disabled operation ends them, too
    // With no texture in stage 0, the vertex colour must arrive unchanged.
    setStage(0, nullptr, D3DTOP_MODULATE, D3DTOP_SELECTARG1);
    scene.DrawQuad(4, 0, 5, 1, 0xFF123456);
    Image image = scene.ReadPixels("stages");
    const u32 expected[] = {0xFF808080, 0xFFFF8080, 0xFF808080, 0xFF808080, 0xFF123456};
    for (u32 i = 0; i < 5; ++i)
        EXPECT_TRUE(IsNear(image.GetPixel(i, 0), expected[i])) << i;
}

TEST(Direct3D, TextureCoordinatesCanBeProjectedShiftedAndSelected) {
    std::vector<u32> rampPixels;
    // Texel i has the blue value i * 32, so the colour read back tells which texel was sampled.
    for (u32 i = 0; i < 8; ++i)
        rampPixels.push_back(0xFF000000 | i * 32);
    Scene scene(3, 1);
    auto rampTexture = scene.CreateTexture(8, 1, rampPixels);
    const u8 offset[2] = {127, 0};
    auto bumpTexture = scene.CreateTexture(1, 1, D3DFMT_V8U8, offset, 2);
    auto shader =
        scene.CreateVertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oT0, c0\nmov oT1, c1\nmov oD0, c0.w");
    // The shader gives all vertices the same coordinates, so a quad samples one point. Projection:
    // 0.5 / 4 = 0.125, times 8 texels is texel 1. Bump map: the offset 127 means 1.0 and is scaled
    // by 0.25, so 0.3125 + 0.25 = 0.5625, the middle of texel 4.
    const f32 coordinates[2][4] = {{0.5f, 0, 0, 4}, {0.3125f, 0, 0, 1}};
    scene.device->SetVertexShader(shader);
    scene.device->SetVertexShaderConstantF(0, coordinates[0], 2);
    auto setTargetPixel = [&](u32 x) {
        D3DVIEWPORT9 viewport = {x, 0, 1, 1, 0, 1};
        scene.device->SetViewport(&viewport);
    };
    setTargetPixel(0);
    scene.device->SetTexture(0, rampTexture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetTextureStageState(0, D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
    scene.FillTarget();
    setTargetPixel(1);
    scene.device->SetTexture(0, bumpTexture);
    scene.device->SetTexture(1, rampTexture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_BUMPENVMAP);
    const f32 quarter = 0.25f;
    DWORD bits;
    // Stage states are DWORDs, so the float is passed as its bit pattern instead of being
    // converted to an integer.
    memcpy(&bits, &quarter, sizeof bits);
    scene.device->SetTextureStageState(0, D3DTSS_BUMPENVMAT00, bits);
    scene.device->SetTextureStageState(1, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.FillTarget();
    Image image = scene.ReadPixels("coordinates");
    EXPECT_EQ(image.GetPixel(0, 0), rampPixels[1]) << "divided by 4";
    EXPECT_EQ(image.GetPixel(1, 0), rampPixels[4]) << "shifted by a quarter";

    // Without a vertex shader, each stage selects one of the vertex's texture coordinates.
    EXPECT_OK(scene.device->Reset(&scene.setup));
    // The reset put the device states back to their defaults, so the texture and the operation are
    // set again.
    scene.Clear(0);
    scene.device->SetTexture(0, rampTexture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetTextureStageState(0, D3DTSS_TEXCOORDINDEX, 1);
    // Positions are already in pixels, and legs of 9 pixels cover the whole target. The second
    // pair has u = 0.8, and 0.8 * 8 = 6.4 is texel 6; the first pair would select texel 0.
    struct Vertex { f32 x, y, z, rhw; f32 coordinates[4]; };
    const Vertex vertices[] = {
        {0, 0, 0, 1, {0, 0, 0.8f, 0}}, {9, 0, 0, 1, {0, 0, 0.8f, 0}}, {0, 9, 0, 1, {0, 0, 0.8f, 0}}};
    EXPECT_OK(scene.device->SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX2));
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, vertices, sizeof(Vertex)));
    EXPECT_EQ(scene.ReadPixels().GetPixel(0, 0), rampPixels[6]);
}
