#include "Tests/Host/Direct3D/Scene.h"

#include <array>

namespace {

using Colour = std::array<f32, 4>;                   // red, green, blue, alpha

Colour FromPixel(u32 pixel) {
    return {f32(pixel >> 16 & 0xFF) / 255, f32(pixel >> 8 & 0xFF) / 255, f32(pixel & 0xFF) / 255,
            f32(pixel >> 24) / 255};
}

u32 ToPixel(const Colour& c) {
    auto channel = [](f32 value) { return u32(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); };
    return channel(c[3]) << 24 | channel(c[0]) << 16 | channel(c[1]) << 8 | channel(c[2]);
}

}  // namespace

TEST(Direct3D, EveryTextureOperation) {
    const u32 diffusePixel = 0xC0804020, texturePixel = 0x40C06090, factorPixel = 0x80FF2040;
    const Colour diffuse = FromPixel(diffusePixel), texture = FromPixel(texturePixel), factor = FromPixel(factorPixel);
    // a and b are the arguments of one channel, aa the first one's alpha, t and c the alpha of the texture and of what
    // came before.
    using Operation = f32 (*)(f32 a, f32 b, f32 aa, f32 t, f32 c);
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
    auto value = [&](DWORD argument) {
        const Colour sources[] = {diffuse, diffuse, texture, factor};
        Colour colour = sources[argument & 3];
        for (f32& channel : colour)
            channel = argument & D3DTA_COMPLEMENT ? 1 - channel : channel;
        return colour;
    };
    Scene scene(u32(std::size(operations)), u32(std::size(arguments)));
    auto map = scene.Texture(1, 1, {texturePixel});
    scene.device->SetTexture(0, map);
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
            scene.Quad(f32(x), f32(y), f32(x + 1), f32(y + 1), diffusePixel);
            Colour a = value(arguments[y].first), b = value(arguments[y].second), result;
            for (u32 i = 0; i < 4; ++i)
                result[i] = operations[x].compute(a[i], b[i], a[3], texture[3], diffuse[3]);
            expected.push_back(ToPixel(result));
        }
    }
    Picture picture = scene.Read("stage-operations");
    for (u32 i = 0; i < expected.size(); ++i)
        EXPECT_TRUE(Near(picture.pixels[i], expected[i])) << "operation " << operations[i % std::size(operations)].op;
}

TEST(Direct3D, StagesFollowEachOther) {
    Scene scene(5, 1);
    auto half = scene.Texture(1, 1, {0x80808080}), red = scene.Texture(1, 1, {0xFFFF0000});
    auto stage = [&](u32 i, IDirect3DTexture9* texture, DWORD colour, DWORD alpha) {
        scene.device->SetTexture(i, texture);
        scene.device->SetTextureStageState(i, D3DTSS_COLOROP, colour);
        scene.device->SetTextureStageState(i, D3DTSS_ALPHAOP, alpha);
    };
    stage(0, half, D3DTOP_MODULATE, D3DTOP_DISABLE);
    scene.Quad(0, 0, 1, 1);                                          // colour halved, alpha as it was
    stage(1, red, D3DTOP_ADD, D3DTOP_SELECTARG1);
    scene.Quad(1, 0, 2, 1, 0x40FFFFFF);
    stage(1, nullptr, D3DTOP_ADD, D3DTOP_SELECTARG1);
    stage(2, red, D3DTOP_SELECTARG1, D3DTOP_SELECTARG1);
    scene.Quad(2, 0, 3, 1);                                          // the missing texture ends the stages
    stage(1, half, D3DTOP_DISABLE, D3DTOP_SELECTARG1);
    scene.Quad(3, 0, 4, 1);                                          // so does a disabled one
    stage(0, nullptr, D3DTOP_MODULATE, D3DTOP_SELECTARG1);
    scene.Quad(4, 0, 5, 1, 0xFF123456);
    Picture picture = scene.Read("stages");
    const u32 expected[] = {0xFF808080, 0xFFFF8080, 0xFF808080, 0xFF808080, 0xFF123456};
    for (u32 i = 0; i < 5; ++i)
        EXPECT_TRUE(Near(picture.At(i, 0), expected[i])) << i;
}

TEST(Direct3D, CoordinatesAreProjectedShiftedAndChosen) {
    std::vector<u32> ramp;
    for (u32 i = 0; i < 8; ++i)
        ramp.push_back(0xFF000000 | i * 32);
    Scene scene(3, 1);
    auto map = scene.Texture(8, 1, ramp);
    const u8 right[2] = {127, 0};
    auto bump = scene.Texture(1, 1, D3DFMT_V8U8, right, 2);
    auto shader = scene.VertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oT0, c0\nmov oT1, c1\nmov oD0, c0.w");
    const f32 coordinates[2][4] = {{0.5f, 0, 0, 4}, {0.3125f, 0, 0, 1}};
    scene.device->SetVertexShader(shader);
    scene.device->SetVertexShaderConstantF(0, coordinates[0], 2);
    auto at = [&](u32 x) {
        D3DVIEWPORT9 viewport = {x, 0, 1, 1, 0, 1};
        scene.device->SetViewport(&viewport);
    };
    at(0);
    scene.device->SetTexture(0, map);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetTextureStageState(0, D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
    scene.Cover();
    at(1);
    scene.device->SetTexture(0, bump);
    scene.device->SetTexture(1, map);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_BUMPENVMAP);
    const f32 quarter = 0.25f;
    DWORD bits;
    memcpy(&bits, &quarter, sizeof bits);
    scene.device->SetTextureStageState(0, D3DTSS_BUMPENVMAT00, bits);
    scene.device->SetTextureStageState(1, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.Cover();
    Picture picture = scene.Read("coordinates");
    EXPECT_EQ(picture.At(0, 0), ramp[1]) << "divided by 4";
    EXPECT_EQ(picture.At(1, 0), ramp[4]) << "moved by a quarter";

    // Without a vertex shader a stage names the set it takes.
    EXPECT_OK(scene.device->Reset(&scene.setup));
    scene.Clear(0);
    scene.device->SetTexture(0, map);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetTextureStageState(0, D3DTSS_TEXCOORDINDEX, 1);
    struct Vertex { f32 x, y, z, rhw; f32 sets[4]; };
    const Vertex vertices[] = {
        {0, 0, 0, 1, {0, 0, 0.8f, 0}}, {9, 0, 0, 1, {0, 0, 0.8f, 0}}, {0, 9, 0, 1, {0, 0, 0.8f, 0}}};
    EXPECT_OK(scene.device->SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX2));
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, vertices, sizeof(Vertex)));
    EXPECT_EQ(scene.Read().At(0, 0), ramp[6]);
}
