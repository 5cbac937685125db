/*
 * Draws small shapes with a Direct3D 9 device and checks the pixels that come back against colours
 * listed or calculated in the test. No state passes between tests, since each creates its own
 * Scene, sets the render states it needs, draws and then calls ReadPixels. Several cases usually
 * share one image, each at its own place, so shapes must not overlap unless the overlap is what is
 * being tested. Where a scene has not been cleared to a colour, untouched pixels are expected to
 * be 0.
 */
#include "Tests/Host/Direct3D/Scene.h"

TEST(Direct3D, ClearsOnlyTheViewport) {
    Scene scene;
    scene.Clear(0xFF336699);
    // The viewport starts at x = 8 and is 8 wide and 16 high, so the second clear may change only
    // the right half.
    D3DVIEWPORT9 half = {8, 0, 8, 16, 0, 1};
    EXPECT_OK(scene.device->SetViewport(&half));
    scene.Clear(0x80FF0000);
    Image image = scene.ReadPixels("clear");
    for (u32 y = 0; y < 16; ++y) {
        for (u32 x = 0; x < 16; ++x)
            ASSERT_EQ(image.GetPixel(x, y), x < 8 ? 0xFF336699 : 0x80FF0000) << x << ", " << y;
    }
}

TEST(Direct3D, PixelCentresHaveWholeCoordinates) {
    Scene scene;
    scene.device->SetRenderState(D3DRS_ALPHABLENDENABLE, 1);
    // The source factor is ONE by default, so colours add up. A pixel drawn twice, for example on
    // the diagonal where two triangles meet, would become 0x80808080 and fail.
    scene.device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
    scene.DrawQuad(2, 3, 6, 5, 0x40404040);
    // The fractions show where centres are: whole coordinates between 8.4 and 11.4 are 9, 10 and
    // 11, whereas centres at .5 would give columns 8, 9 and 10.
    scene.DrawQuad(8.4f, 8.4f, 11.4f, 10.6f, 0x40404040);
    Image image = scene.ReadPixels("pixel-centres");
    for (u32 y = 0; y < 16; ++y) {
        for (u32 x = 0; x < 16; ++x) {
            // Edges of the first quad run exactly through centres. Those on the left and top edges
            // are covered and those on the right and bottom are not, hence x from 2 to 5 and y
            // from 3 to 4.
            bool covered = (x >= 2 && x < 6 && y >= 3 && y < 5) || (x >= 9 && x <= 11 && y >= 9 && y <= 10);
            EXPECT_EQ(image.GetPixel(x, y), covered ? 0x40404040 : 0) << x << ", " << y;
        }
    }
}

TEST(Direct3D, CullsByWindingOrder) {
    // The mode names the winding that is removed, so D3DCULL_CCW leaves the clockwise triangle.
    struct { DWORD mode; bool clockwise, counterclockwise; } cases[] = {
        {D3DCULL_NONE, true, true}, {D3DCULL_CCW, true, false}, {D3DCULL_CW, false, true}};
    for (const auto& c : cases) {
        Scene scene;
        scene.device->SetRenderState(D3DRS_CULLMODE, c.mode);
        // With y pointing down, the first triangle goes right and then down-left, which is
        // clockwise. The second goes down and then up-right, which is counterclockwise.
        scene.DrawTriangles<ScreenVertex>({{0, 0}, {8, 0}, {0, 8}, {8, 8}, {8, 16}, {16, 8}});
        Image image = scene.ReadPixels();
        EXPECT_EQ(image.GetPixel(1, 1) != 0, c.clockwise) << c.mode;
        EXPECT_EQ(image.GetPixel(9, 9) != 0, c.counterclockwise) << c.mode;
    }
}

TEST(Direct3D, ClipsAndComparesDepth) {
    Scene scene;
    const D3DCOLOR near = 0xFF00FF00, far = 0xFFFF0000;
    // The same pair of depths is drawn in both orders, so the nearer colour must win by comparison
    // and not by being drawn last.
    scene.DrawQuad(0, 0, 4, 4, near, 0.25f);
    scene.DrawQuad(0, 0, 4, 4, far, 0.75f);
    scene.DrawQuad(4, 0, 8, 4, far, 0.75f);
    scene.DrawQuad(4, 0, 8, 4, near, 0.25f);
    // Depths of exactly 0 and 1 are still visible, while -0.01 and 1.01 lie outside the range and
    // are clipped.
    scene.DrawQuad(0, 4, 4, 8, near, -0.01f);
    scene.DrawQuad(4, 4, 8, 8, near, 0.0f);
    scene.DrawQuad(8, 4, 12, 8, near, 1.0f);
    scene.DrawQuad(12, 4, 16, 8, near, 1.01f);

    // A bias of a thousandth draws a surface over another one with the same depth. Without a depth surface, everything
    // is drawn.
    scene.device->SetRenderState(D3DRS_ZFUNC, D3DCMP_LESS);
    scene.DrawQuad(0, 8, 16, 12, near, 0.5f);
    f32 bias = -0.001f;
    DWORD bits;
    // Render states are DWORDs, and this one expects the bits of a float. Converting the number
    // instead would truncate -0.001 to 0.
    memcpy(&bits, &bias, sizeof bits);
    scene.device->SetRenderState(D3DRS_DEPTHBIAS, bits);
    // The bias turns 0.5 into about 0.499, which passes D3DCMP_LESS. The unbiased quad to the
    // right compares 0.5 with 0.5 and is rejected.
    scene.DrawQuad(0, 8, 8, 12, far, 0.5f);
    scene.device->SetRenderState(D3DRS_DEPTHBIAS, 0);
    scene.DrawQuad(8, 8, 16, 12, far, 0.5f);
    EXPECT_OK(scene.device->SetDepthStencilSurface(nullptr));
    // Starts at x = 12, so that pixel (9, 9) keeps the result of the unbiased quad.
    scene.DrawQuad(12, 8, 16, 12, far, 0.5f);

    Image image = scene.ReadPixels("depth");
    struct { u32 x, y; D3DCOLOR color; } cases[] = {{1, 1, near}, {5, 1, near}, {1, 5, 0}, {5, 5, near}, {9, 5, near},
                                                    {13, 5, 0}, {1, 9, far}, {9, 9, near}, {13, 9, far}};
    for (const auto& c : cases)
        EXPECT_EQ(image.GetPixel(c.x, c.y), c.color) << c.x << ", " << c.y;
}

TEST(Direct3D, SupportsAllAlphaTestFunctions) {
    // The values lie on and next to the references below, so that an error of one step in a
    // comparison shows up.
    const u32 alphas[] = {0, 1, 127, 128, 191, 192, 255};
    // Entry i of `passes` belongs to alphas[i]. For example, D3DCMP_LESS with 128 lets 0, 1 and
    // 127 through but not 128.
    struct { DWORD function, reference; bool passes[7]; } cases[] = {
        {D3DCMP_NEVER, 128, {0, 0, 0, 0, 0, 0, 0}},        {D3DCMP_LESS, 128, {1, 1, 1, 0, 0, 0, 0}},
        {D3DCMP_EQUAL, 192, {0, 0, 0, 0, 0, 1, 0}},        {D3DCMP_LESSEQUAL, 128, {1, 1, 1, 1, 0, 0, 0}},
        {D3DCMP_GREATER, 0, {0, 1, 1, 1, 1, 1, 1}},        {D3DCMP_NOTEQUAL, 1, {1, 0, 1, 1, 1, 1, 1}},
        {D3DCMP_GREATEREQUAL, 192, {0, 0, 0, 0, 0, 1, 1}}, {D3DCMP_ALWAYS, 255, {1, 1, 1, 1, 1, 1, 1}},
    };
    Scene scene;
    scene.device->SetRenderState(D3DRS_ALPHATESTENABLE, 1);
    for (u32 row = 0; row < std::size(cases); ++row) {
        scene.device->SetRenderState(D3DRS_ALPHAFUNC, cases[row].function);
        scene.device->SetRenderState(D3DRS_ALPHAREF, cases[row].reference);
        // Each alpha value gets one pixel, with functions as rows. Red and blue are always set, so
        // a quad with an alpha of 0 that passes still differs from an untouched pixel.
        for (u32 i = 0; i < 7; ++i)
            scene.DrawQuad(f32(i), f32(row), f32(i + 1), f32(row + 1), alphas[i] << 24 | 0xFF00FF);
    }
    Image image = scene.ReadPixels("alpha-test");
    for (u32 row = 0; row < std::size(cases); ++row) {
        for (u32 i = 0; i < 7; ++i)
            EXPECT_EQ(image.GetPixel(i, row) != 0, cases[row].passes[i])
                << "function " << cases[row].function << ", alpha " << alphas[i];
    }
}

TEST(Direct3D, SupportsAllBlendFactors) {
    const u32 source = 0x80FF4020, background = 0x60204080;
    // Index 0 is blue, 1 green, 2 red and 3 alpha, following the bytes of 0xAARRGGBB from the
    // lowest.
    auto channel = [](u32 color, u32 index) { return f32(color >> index * 8 & 0xFF) / 255; };
    auto factor = [&](DWORD blend, u32 index) {
        const f32 s = channel(source, index), sourceAlpha = channel(source, 3);
        const f32 d = channel(background, index), backgroundAlpha = channel(background, 3);
        // The D3DBLEND values index this table directly. They start with D3DBLEND_ZERO = 1, so
        // entry 0 is only padding.
        const f32 factors[] = {0, 0, 1, s, 1 - s, sourceAlpha, 1 - sourceAlpha, backgroundAlpha, 1 - backgroundAlpha,
                               d, 1 - d};
        return factors[blend];
    };
    // There are ten factors on each side, and each pair gets one pixel: source factors across,
    // target factors down. No pixel is drawn twice, so `background` is the destination colour for
    // every pair.
    Scene scene(10, 10);
    scene.Clear(background);
    scene.device->SetRenderState(D3DRS_ALPHABLENDENABLE, 1);
    for (DWORD sourceFactor = D3DBLEND_ZERO; sourceFactor <= D3DBLEND_INVDESTCOLOR; ++sourceFactor) {
        for (DWORD targetFactor = D3DBLEND_ZERO; targetFactor <= D3DBLEND_INVDESTCOLOR; ++targetFactor) {
            scene.device->SetRenderState(D3DRS_SRCBLEND, sourceFactor);
            scene.device->SetRenderState(D3DRS_DESTBLEND, targetFactor);
            scene.DrawQuad(f32(sourceFactor - 1), f32(targetFactor - 1), f32(sourceFactor), f32(targetFactor), source);
        }
    }
    Image image = scene.ReadPixels("blend");
    for (DWORD sourceFactor = 1; sourceFactor <= 10; ++sourceFactor) {
        for (DWORD targetFactor = 1; targetFactor <= 10; ++targetFactor) {
            u32 expected = 0;
            for (u32 i = 0; i < 4; ++i) {
                // For SRCALPHA with INVSRCALPHA, red is 255 * 128/255 + 32 * 127/255, about 143.9,
                // which rounds to 0x90. Sums above 1, as with ONE and ONE, are limited to 255.
                f32 value =
                    channel(source, i) * factor(sourceFactor, i) + channel(background, i) * factor(targetFactor, i);
                expected |= u32(std::min(value, 1.0f) * 255 + 0.5f) << i * 8;
            }
            EXPECT_TRUE(IsNear(image.GetPixel(sourceFactor - 1, targetFactor - 1), expected))
                << sourceFactor << ", " << targetFactor;
        }
    }
}

TEST(Direct3D, AppliesWriteMaskAndStencil) {
    Scene scene;
    scene.Clear(0x11223344);
    for (u32 i = 0; i < 4; ++i) {
        // The mask bits are red 1, green 2, blue 4 and alpha 8, which is not the byte order of the
        // colour. Pixel 0 therefore changes from 0x11223344 to 0x11FF3344, and pixel 3 changes its
        // top byte.
        scene.device->SetRenderState(D3DRS_COLORWRITEENABLE, 1u << i);
        scene.DrawQuad(f32(i), 0, f32(i + 1), 1, 0xFFFFFFFF);
    }
    // Without this, the quads below would write only alpha, the last mask of the loop.
    scene.device->SetRenderState(D3DRS_COLORWRITEENABLE, 15);
    // The first quad increments the stencil, so the second one is drawn only around it.
    EXPECT_OK(scene.device->Clear(0, nullptr, D3DCLEAR_STENCIL, 0, 1, 5));
    scene.device->SetRenderState(D3DRS_STENCILENABLE, 1);
    // The stencil function is still the default, D3DCMP_ALWAYS, so the first quad raises its 4 by
    // 4 pixels from 5 to 6.
    scene.device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_INCRSAT);
    scene.DrawQuad(4, 4, 8, 8, 0xFF00FF00);
    scene.device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
    // Only pixels that still hold 5 pass, so (3, 3) turns red while (5, 5), now 6, stays green.
    scene.device->SetRenderState(D3DRS_STENCILREF, 5);
    scene.DrawQuad(2, 2, 10, 10, 0xFFFF0000);
    Image image = scene.ReadPixels("masks");
    EXPECT_EQ(image.GetPixel(0, 0), 0x11FF3344);
    EXPECT_EQ(image.GetPixel(1, 0), 0x1122FF44);
    EXPECT_EQ(image.GetPixel(2, 0), 0x112233FF);
    EXPECT_EQ(image.GetPixel(3, 0), 0xFF223344);
    EXPECT_EQ(image.GetPixel(3, 3), 0xFFFF0000);
    EXPECT_EQ(image.GetPixel(5, 5), 0xFF00FF00);
}

TEST(Direct3D, ChangingABufferDoesNotAffectEarlierDraws) {
    Scene scene;
    auto makeQuad = [](f32 x, D3DCOLOR color) {
        return std::vector<ScreenVertex>{{x, 0, 0.5f, 1, color},
                                         {x + 4, 0, 0.5f, 1, color},
                                         {x + 4, 4, 0.5f, 1, color},
                                         {x, 4, 0.5f, 1, color}};
    };
    Held<IDirect3DVertexBuffer9> vertices;
    Held<IDirect3DIndexBuffer9> indices;
    constexpr u32 size = sizeof(ScreenVertex);
    // Holds nine vertices: number 0 is never written, 1 to 4 form the first quad and 5 to 8 the
    // second.
    EXPECT_OK(
        scene.device->CreateVertexBuffer(9 * size, D3DUSAGE_DYNAMIC, 0, D3DPOOL_DEFAULT, vertices.Out(), nullptr));
    EXPECT_OK(scene.device->CreateIndexBuffer(24, D3DUSAGE_DYNAMIC, D3DFMT_INDEX16, D3DPOOL_DEFAULT, indices.Out(),
                                              nullptr));
    auto write = [](auto& buffer, u32 offset, const void* data, u32 bytes, DWORD flags) {
        void* target = nullptr;
        EXPECT_OK(buffer->Lock(offset, bytes, &target, flags));
        memcpy(target, data, bytes);
        EXPECT_OK(buffer->Unlock());
    };
    // The leading nines refer to a vertex past the end. The draws start at index 3, so a start
    // index that is ignored would be noticed.
    const u16 order[] = {9, 9, 9, 1, 2, 3, 1, 3, 4};
    write(indices, 0, order, sizeof order, 0);
    write(vertices, size, makeQuad(0, 0xFFFF0000).data(), 4 * size, D3DLOCK_DISCARD);
    // D3DLOCK_NOOVERWRITE must keep the first quad, written just before.
    write(vertices, 5 * size, makeQuad(4, 0xFF00FF00).data(), 4 * size, D3DLOCK_NOOVERWRITE);
    EXPECT_OK(scene.device->SetFVF(ScreenVertex::Format));
    EXPECT_OK(scene.device->SetStreamSource(0, vertices, 0, size));
    EXPECT_OK(scene.device->SetIndices(indices));
    EXPECT_OK(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 1, 4, 3, 2));
    // The base vertex 4 is added to each index, so the same indices 1 to 4 select vertices 5 to 8.
    EXPECT_OK(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 4, 1, 4, 3, 2));
    // Replaces the vertices of the first draw, which must nevertheless stay red at x = 0.
    write(vertices, size, makeQuad(8, 0xFF0000FF).data(), 4 * size, D3DLOCK_DISCARD);
    EXPECT_OK(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 1, 4, 3, 2));
    // Draws vertices 1 to 3 without indices, which is half of the blue quad and adds no new area.
    EXPECT_OK(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 1, 1));
    Image image = scene.ReadPixels("buffers");
    EXPECT_EQ(image.GetPixel(1, 1), 0xFFFF0000);
    EXPECT_EQ(image.GetPixel(5, 1), 0xFF00FF00);
    EXPECT_EQ(image.GetPixel(9, 1), 0xFF0000FF);
    EXPECT_EQ(image.GetPixel(13, 1), 0u);

    void* data = nullptr;
    EXPECT_EQ(vertices->Lock(8 * size, 2 * size, &data, 0), D3DERR_INVALIDCALL) << "beyond the end";
    // The failed Lock has left the buffer unlocked, so there is nothing to unlock.
    EXPECT_EQ(vertices->Unlock(), D3DERR_INVALIDCALL);
    // An offset and size of 0 lock the entire buffer.
    EXPECT_OK(vertices->Lock(0, 0, &data, 0));
    EXPECT_EQ(vertices->Lock(0, 0, &data, 0), D3DERR_INVALIDCALL) << "twice";
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1), D3DERR_INVALIDCALL) << "while locked";
    EXPECT_OK(vertices->Unlock());
    // Needs vertices 7, 8 and 9, but 8 is the last.
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 7, 1), D3DERR_INVALIDCALL) << "beyond the end";
    // Four triangles from index 3 need indices 3 to 14, but 24 bytes hold only 12.
    EXPECT_EQ(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 1, 4, 3, 4), D3DERR_INVALIDCALL);
    EXPECT_OK(scene.device->SetIndices(nullptr));
    EXPECT_EQ(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 1), D3DERR_INVALIDCALL);
    EXPECT_OK(scene.device->SetStreamSource(0, nullptr, 0, 0));
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1), D3DERR_INVALIDCALL);
}
