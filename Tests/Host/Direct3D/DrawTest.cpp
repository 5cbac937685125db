#include "Tests/Host/Direct3D/Scene.h"

TEST(Direct3D, ClearsInsideTheViewport) {
    Scene scene;
    scene.Clear(0xFF336699);
    D3DVIEWPORT9 half = {8, 0, 8, 16, 0, 1};
    EXPECT_OK(scene.device->SetViewport(&half));
    scene.Clear(0x80FF0000);
    Picture picture = scene.Read("clear");
    for (u32 y = 0; y < 16; ++y) {
        for (u32 x = 0; x < 16; ++x)
            ASSERT_EQ(picture.At(x, y), x < 8 ? 0xFF336699 : 0x80FF0000) << x << ", " << y;
    }
}

TEST(Direct3D, PixelCentresLieOnWholeCoordinates) {
    Scene scene;
    scene.device->SetRenderState(D3DRS_ALPHABLENDENABLE, 1);
    scene.device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
    scene.Quad(2, 3, 6, 5, 0x40404040);
    scene.Quad(8.4f, 8.4f, 11.4f, 10.6f, 0x40404040);
    Picture picture = scene.Read("pixel-centres");
    for (u32 y = 0; y < 16; ++y) {
        for (u32 x = 0; x < 16; ++x) {
            bool covered = (x >= 2 && x < 6 && y >= 3 && y < 5) || (x >= 9 && x <= 11 && y >= 9 && y <= 10);
            EXPECT_EQ(picture.At(x, y), covered ? 0x40404040 : 0) << x << ", " << y;
        }
    }
}

TEST(Direct3D, WindingDecidesWhatIsCulled) {
    struct { DWORD mode; bool clockwise, other; } cases[] = {
        {D3DCULL_NONE, true, true}, {D3DCULL_CCW, true, false}, {D3DCULL_CW, false, true}};
    for (const auto& c : cases) {
        Scene scene;
        scene.device->SetRenderState(D3DRS_CULLMODE, c.mode);
        scene.Triangles<ScreenVertex>({{0, 0}, {8, 0}, {0, 8}, {8, 8}, {8, 16}, {16, 8}});
        Picture picture = scene.Read();
        EXPECT_EQ(picture.At(1, 1) != 0, c.clockwise) << c.mode;
        EXPECT_EQ(picture.At(9, 9) != 0, c.other) << c.mode;
    }
}

TEST(Direct3D, DepthRunsFromZeroToOne) {
    Scene scene;
    const D3DCOLOR near = 0xFF00FF00, far = 0xFFFF0000;
    scene.Quad(0, 0, 4, 4, near, 0.25f);
    scene.Quad(0, 0, 4, 4, far, 0.75f);
    scene.Quad(4, 0, 8, 4, far, 0.75f);
    scene.Quad(4, 0, 8, 4, near, 0.25f);
    scene.Quad(0, 4, 4, 8, near, -0.01f);
    scene.Quad(4, 4, 8, 8, near, 0.0f);
    scene.Quad(8, 4, 12, 8, near, 1.0f);
    scene.Quad(12, 4, 16, 8, near, 1.01f);

    // A bias of a thousandth brings an equal surface to the front; without a depth surface all is drawn.
    scene.device->SetRenderState(D3DRS_ZFUNC, D3DCMP_LESS);
    scene.Quad(0, 8, 16, 12, near, 0.5f);
    f32 bias = -0.001f;
    DWORD bits;
    memcpy(&bits, &bias, sizeof bits);
    scene.device->SetRenderState(D3DRS_DEPTHBIAS, bits);
    scene.Quad(0, 8, 8, 12, far, 0.5f);
    scene.device->SetRenderState(D3DRS_DEPTHBIAS, 0);
    scene.Quad(8, 8, 16, 12, far, 0.5f);
    EXPECT_OK(scene.device->SetDepthStencilSurface(nullptr));
    scene.Quad(12, 8, 16, 12, far, 0.5f);

    Picture picture = scene.Read("depth");
    struct { u32 x, y; D3DCOLOR colour; } cases[] = {{1, 1, near}, {5, 1, near}, {1, 5, 0}, {5, 5, near}, {9, 5, near},
                                                     {13, 5, 0}, {1, 9, far}, {9, 9, near}, {13, 9, far}};
    for (const auto& c : cases)
        EXPECT_EQ(picture.At(c.x, c.y), c.colour) << c.x << ", " << c.y;
}

TEST(Direct3D, AlphaTestComparesWholeNumbers) {
    const u32 alphas[] = {0, 1, 127, 128, 191, 192, 255};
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
        for (u32 i = 0; i < 7; ++i)
            scene.Quad(f32(i), f32(row), f32(i + 1), f32(row + 1), alphas[i] << 24 | 0xFF00FF);
    }
    Picture picture = scene.Read("alpha-test");
    for (u32 row = 0; row < std::size(cases); ++row) {
        for (u32 i = 0; i < 7; ++i)
            EXPECT_EQ(picture.At(i, row) != 0, cases[row].passes[i])
                << "function " << cases[row].function << ", alpha " << alphas[i];
    }
}

TEST(Direct3D, BlendsWithEveryFactor) {
    const u32 source = 0x80FF4020, under = 0x60204080;
    auto channel = [](u32 colour, u32 i) { return f32(colour >> i * 8 & 0xFF) / 255; };
    auto factor = [&](DWORD blend, u32 i) {
        f32 s = channel(source, i), d = channel(under, i), sa = channel(source, 3), da = channel(under, 3);
        const f32 table[] = {0, 0, 1, s, 1 - s, sa, 1 - sa, da, 1 - da, d, 1 - d};
        return table[blend];
    };
    Scene scene(10, 10);
    scene.Clear(under);
    scene.device->SetRenderState(D3DRS_ALPHABLENDENABLE, 1);
    for (DWORD from = D3DBLEND_ZERO; from <= D3DBLEND_INVDESTCOLOR; ++from) {
        for (DWORD to = D3DBLEND_ZERO; to <= D3DBLEND_INVDESTCOLOR; ++to) {
            scene.device->SetRenderState(D3DRS_SRCBLEND, from);
            scene.device->SetRenderState(D3DRS_DESTBLEND, to);
            scene.Quad(f32(from - 1), f32(to - 1), f32(from), f32(to), source);
        }
    }
    Picture picture = scene.Read("blend");
    for (DWORD from = 1; from <= 10; ++from) {
        for (DWORD to = 1; to <= 10; ++to) {
            u32 expected = 0;
            for (u32 i = 0; i < 4; ++i) {
                f32 value = channel(source, i) * factor(from, i) + channel(under, i) * factor(to, i);
                expected |= u32(std::min(value, 1.0f) * 255 + 0.5f) << i * 8;
            }
            EXPECT_TRUE(Near(picture.At(from - 1, to - 1), expected)) << from << ", " << to;
        }
    }
}

TEST(Direct3D, WriteMasksAndStencil) {
    Scene scene;
    scene.Clear(0x11223344);
    for (u32 i = 0; i < 4; ++i) {
        scene.device->SetRenderState(D3DRS_COLORWRITEENABLE, 1u << i);
        scene.Quad(f32(i), 0, f32(i + 1), 1, 0xFFFFFFFF);
    }
    scene.device->SetRenderState(D3DRS_COLORWRITEENABLE, 15);
    // The stencil marks what is drawn first, and the second quad goes around it.
    EXPECT_OK(scene.device->Clear(0, nullptr, D3DCLEAR_STENCIL, 0, 1, 5));
    scene.device->SetRenderState(D3DRS_STENCILENABLE, 1);
    scene.device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_INCRSAT);
    scene.Quad(4, 4, 8, 8, 0xFF00FF00);
    scene.device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
    scene.device->SetRenderState(D3DRS_STENCILREF, 5);
    scene.Quad(2, 2, 10, 10, 0xFFFF0000);
    Picture picture = scene.Read("masks");
    EXPECT_EQ(picture.At(0, 0), 0x11FF3344);
    EXPECT_EQ(picture.At(1, 0), 0x1122FF44);
    EXPECT_EQ(picture.At(2, 0), 0x112233FF);
    EXPECT_EQ(picture.At(3, 0), 0xFF223344);
    EXPECT_EQ(picture.At(3, 3), 0xFFFF0000);
    EXPECT_EQ(picture.At(5, 5), 0xFF00FF00);
}

TEST(Direct3D, BuffersKeepWhatEarlierDrawsRead) {
    Scene scene;
    auto quad = [](f32 x, D3DCOLOR colour) {
        return std::vector<ScreenVertex>{{x, 0, 0.5f, 1, colour},
                                         {x + 4, 0, 0.5f, 1, colour},
                                         {x + 4, 4, 0.5f, 1, colour},
                                         {x, 4, 0.5f, 1, colour}};
    };
    Held<IDirect3DVertexBuffer9> vertices;
    Held<IDirect3DIndexBuffer9> indices;
    constexpr u32 size = sizeof(ScreenVertex);
    EXPECT_OK(
        scene.device->CreateVertexBuffer(9 * size, D3DUSAGE_DYNAMIC, 0, D3DPOOL_DEFAULT, vertices.Out(), nullptr));
    EXPECT_OK(scene.device->CreateIndexBuffer(24, D3DUSAGE_DYNAMIC, D3DFMT_INDEX16, D3DPOOL_DEFAULT, indices.Out(),
                                              nullptr));
    auto write = [](auto& buffer, u32 offset, const void* data, u32 bytes, DWORD flags) {
        void* to = nullptr;
        EXPECT_OK(buffer->Lock(offset, bytes, &to, flags));
        memcpy(to, data, bytes);
        EXPECT_OK(buffer->Unlock());
    };
    const u16 order[] = {9, 9, 9, 0, 1, 2, 0, 2, 3};
    write(indices, 0, order, sizeof order, 0);
    write(vertices, 0, quad(0, 0xFFFF0000).data(), 4 * size, D3DLOCK_DISCARD);
    write(vertices, 5 * size, quad(4, 0xFF00FF00).data(), 4 * size, D3DLOCK_NOOVERWRITE);
    EXPECT_OK(scene.device->SetFVF(ScreenVertex::Format));
    EXPECT_OK(scene.device->SetStreamSource(0, vertices, 0, size));
    EXPECT_OK(scene.device->SetIndices(indices));
    EXPECT_OK(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 3, 2));
    EXPECT_OK(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 5, 0, 4, 3, 2));
    write(vertices, 0, quad(8, 0xFF0000FF).data(), 4 * size, D3DLOCK_DISCARD);
    EXPECT_OK(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 3, 2));
    EXPECT_OK(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1));
    Picture picture = scene.Read("buffers");
    EXPECT_EQ(picture.At(1, 1), 0xFFFF0000);
    EXPECT_EQ(picture.At(5, 1), 0xFF00FF00);
    EXPECT_EQ(picture.At(9, 1), 0xFF0000FF);
    EXPECT_EQ(picture.At(13, 1), 0u);

    void* data = nullptr;
    EXPECT_EQ(vertices->Lock(8 * size, 2 * size, &data, 0), D3DERR_INVALIDCALL) << "beyond the end";
    EXPECT_EQ(vertices->Unlock(), D3DERR_INVALIDCALL);
    EXPECT_OK(vertices->Lock(0, 0, &data, 0));
    EXPECT_EQ(vertices->Lock(0, 0, &data, 0), D3DERR_INVALIDCALL) << "twice";
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1), D3DERR_INVALIDCALL) << "while locked";
    EXPECT_OK(vertices->Unlock());
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 7, 1), D3DERR_INVALIDCALL)
        << "vertices that aren't there";
    EXPECT_EQ(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 3, 4), D3DERR_INVALIDCALL);
    EXPECT_OK(scene.device->SetIndices(nullptr));
    EXPECT_EQ(scene.device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 1), D3DERR_INVALIDCALL);
    EXPECT_OK(scene.device->SetStreamSource(0, nullptr, 0, 0));
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1), D3DERR_INVALIDCALL);
}
