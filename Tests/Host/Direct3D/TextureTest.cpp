#include "Tests/Host/Direct3D/Scene.h"

#include <array>
#include <random>

namespace {

// Draws the texture over the whole target, one texel on each pixel.
void Copy(Scene& scene, IDirect3DBaseTexture9* texture, u32 width, u32 height) {
    scene.device->SetTexture(0, texture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
    f32 u = 0.5f / f32(width), v = 0.5f / f32(height);
    scene.Quad(0, 0, f32(width), f32(height), ~0u, 0.5f, u, v, 1 + u, 1 + v);
}

}  // namespace

TEST(Direct3D, TexelsFallOnPixels) {
    std::vector<u32> pixels;
    for (u32 i = 0; i < 16; ++i)
        pixels.push_back(0xFF000000 | (i * 16) << 16 | (255 - i * 16) << 8 | (i % 4) * 80);
    Scene scene(4, 4);
    auto texture = scene.Texture(4, 4, pixels);
    Copy(scene, texture, 4, 4);
    EXPECT_EQ(scene.Read("texels").pixels, pixels);

    // Without the half texel a linear filter takes the mean of four, around the edges too.
    scene.device->SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    scene.device->SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_LINEAR);
    scene.Quad(0, 0, 4, 4);
    u32 mean = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        u32 sum = 0;
        for (u32 i : {0, 3, 12, 15})
            sum += pixels[i] >> shift & 0xFF;
        mean |= (sum + 2) / 4 << shift;
    }
    EXPECT_TRUE(Near(scene.Read("texels-linear").At(0, 0), mean, 4));
    scene.device->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
    scene.device->SetSamplerState(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    scene.Quad(0, 0, 4, 4);
    EXPECT_TRUE(Near(scene.Read().At(0, 0), pixels[0], 4));
}

// Blocks as a card takes them, and as a software driver gets them
class Direct3DBlocks : public testing::TestWithParam<bool> {
    const bool m_before = HostD3dSetTextureCompression(GetParam());

public:
    ~Direct3DBlocks() override { HostD3dSetTextureCompression(m_before); }
};
INSTANTIATE_TEST_SUITE_P(, Direct3DBlocks, testing::Bool(),
                         [](const auto& run) { return run.param ? "Kept" : "Unpacked"; });

TEST_P(Direct3DBlocks, EveryFormatReadsAsItsName) {
    auto bytes = [](auto value) {
        std::vector<u8> out(sizeof value);
        memcpy(out.data(), &value, sizeof value);
        return out;
    };
    // Colour blocks: two 5-6-5 colours, then two bits for each texel
    const std::vector<u8> red = {0x00, 0xF8, 0x1F, 0x00, 0, 0, 0, 0};
    auto joined = [](std::vector<u8> a, const std::vector<u8>& b) {
        a.insert(a.end(), b.begin(), b.end());
        return a;
    };
    const std::vector<u8> alpha3(8, 0x88), alpha5 = {0x40, 0x00, 0, 0, 0, 0, 0, 0};
    struct { D3DFORMAT format; std::vector<u8> data; u32 colour; } cases[] = {
        {D3DFMT_A8R8G8B8, bytes(0x80FF4020u), 0x80FF4020}, {D3DFMT_X8R8G8B8, bytes(0x80FF4020u), 0xFFFF4020},
        {D3DFMT_R5G6B5, bytes(u16(0xF81F)), 0xFFFF00FF},   {D3DFMT_X1R5G5B5, bytes(u16(0x03E0)), 0xFF00FF00},
        {D3DFMT_A1R5G5B5, bytes(u16(0x03E0)), 0x0000FF00}, {D3DFMT_A4R4G4B4, bytes(u16(0x8F04)), 0x88FF0044},
        {D3DFMT_A8L8, bytes(u16(0x4080)), 0x40808080},     {D3DFMT_L8, bytes(u8(0x80)), 0xFF808080},
        {D3DFMT_A8, bytes(u8(0x80)), 0x80000000},          {D3DFMT_V8U8, bytes(u16(0x407F)), 0xFFFF81FF},
        {D3DFMT_R32F, bytes(0.5f), 0xFF80FFFF},            {D3DFMT_DXT1, red, 0xFFFF0000},
        {D3DFMT_DXT1, std::vector<u8>(8, 0xFF), 0x00000000},
        {D3DFMT_DXT2, joined(alpha3, red), 0x88FF0000},    {D3DFMT_DXT3, joined(alpha3, red), 0x88FF0000},
        {D3DFMT_DXT4, joined(alpha5, red), 0x40FF0000},    {D3DFMT_DXT5, joined(alpha5, red), 0x40FF0000},
    };
    Scene scene(u32(std::size(cases)), 1);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    for (u32 i = 0; i < std::size(cases); ++i) {
        u32 edge = cases[i].format >= D3DFMT_DXT1 ? 4 : 1;
        auto texture = scene.Texture(edge, edge, cases[i].format, cases[i].data.data(), cases[i].data.size());
        scene.device->SetTexture(0, texture);
        scene.Quad(f32(i), 0, f32(i + 1), 1, ~0u, 0.5f, 0.1f, 0.1f, 0.1f, 0.1f);

        // What was sent to the card comes back as it was.
        D3DLOCKED_RECT locked;
        EXPECT_OK(texture->LockRect(0, &locked, nullptr, D3DLOCK_NO_DIRTY_UPDATE));
        EXPECT_EQ(memcmp(locked.pBits, cases[i].data.data(), cases[i].data.size()), 0) << std::hex << cases[i].format;
        EXPECT_OK(texture->UnlockRect(0));
    }
    Picture picture = scene.Read("formats");
    for (u32 i = 0; i < std::size(cases); ++i)
        EXPECT_TRUE(Near(picture.At(i, 0), cases[i].colour)) << std::hex << cases[i].format;

    Held<IDirect3DTexture9> none;
    for (D3DFORMAT format : {D3DFMT_R8G8B8, D3DFMT_A4L4, D3DFMT_UNKNOWN, D3DFMT_D24S8})
        EXPECT_EQ(scene.device->CreateTexture(4, 4, 1, 0, format, D3DPOOL_MANAGED, none.Out(), nullptr),
                  D3DERR_INVALIDCALL);
}

// Any blocks look the same both ways.
TEST(Direct3D, UnpackedBlocksLookAsTheDriverReadsThem) {
    constexpr u32 edge = 64;
    std::mt19937 random(1);
    for (const D3DFORMAT format : {D3DFMT_DXT1, D3DFMT_DXT3, D3DFMT_DXT5}) {
        std::vector<u8> blocks(edge * edge / (format == D3DFMT_DXT1 ? 2 : 1));
        for (u8& byte : blocks)
            byte = u8(random());
        Picture pictures[2];
        for (const bool keeps : {false, true}) {
            const bool before = HostD3dSetTextureCompression(keeps);
            Scene scene(edge, edge);
            const auto texture = scene.Texture(edge, edge, format, blocks.data(), blocks.size());
            Copy(scene, texture, edge, edge);
            pictures[keeps] = scene.Read("blocks");
            HostD3dSetTextureCompression(before);
        }
        for (u32 i = 0; i < edge * edge; ++i)
            ASSERT_TRUE(Near(pictures[0].At(i % edge, i / edge), pictures[1].At(i % edge, i / edge), 1))
                << i << " of format " << std::hex << format;
    }
}

TEST_P(Direct3DBlocks, PartialUpdatesTouchTheirRectangleOnly) {
    struct { D3DFORMAT format; u32 edge; RECT dirty, drawn; } cases[] = {
        {D3DFMT_A8R8G8B8, 8, {2, 2, 6, 4}, {2, 2, 6, 4}},
        {D3DFMT_DXT1, 16, {5, 5, 7, 7}, {4, 4, 8, 8}},          // widened to a block
    };
    for (const auto& c : cases) {
        Scene scene(c.edge, c.edge);
        bool blocks = c.format == D3DFMT_DXT1;
        const u32 before = 0xFFFF0000, after = 0xFF0000FF;
        auto fill = [&](IDirect3DTexture9* texture, u32 colour, DWORD flags, bool check) {
            for (u32 level = 0; level < 2; ++level) {
                D3DLOCKED_RECT locked;
                EXPECT_OK(texture->LockRect(level, &locked, nullptr, flags));
                u32 edge = c.edge >> level;
                u32* pixels = static_cast<u32*>(locked.pBits);
                for (u32 i = 0; i < (blocks ? edge * edge / 8 : edge * edge); ++i) {
                    u32 value = !blocks ? colour : i & 1 ? 0 : colour == before ? 0x0000F800 : 0x0000001F;
                    if (check) {
                        ASSERT_EQ(pixels[i], !blocks ? before
                                             : i & 1 ? 0
                                                     : 0x0000F800)
                            << "the lock shows what is there";
                    }
                    pixels[i] = value;
                }
                EXPECT_OK(texture->UnlockRect(level));
            }
        };
        Held<IDirect3DTexture9> texture;
        EXPECT_OK(
            scene.device->CreateTexture(c.edge, c.edge, 2, 0, c.format, D3DPOOL_MANAGED, texture.Out(), nullptr));
        fill(texture, before, 0, false);
        Copy(scene, texture, c.edge, c.edge);
        fill(texture, after, D3DLOCK_NO_DIRTY_UPDATE, true);
        EXPECT_OK(texture->AddDirtyRect(&c.dirty));
        for (u32 level = 0; level < 2; ++level) {
            texture->SetLOD(level);
            Copy(scene, texture, c.edge, c.edge);
            Picture picture = scene.Read(level ? nullptr : blocks ? "partial-blocks" : "partial");
            for (u32 y = 0; y < c.edge; ++y) {
                for (u32 x = 0; x < c.edge; ++x) {
                    bool inside = s32(x) >= c.drawn.left && s32(x) < c.drawn.right && s32(y) >= c.drawn.top &&
                                  s32(y) < c.drawn.bottom;
                    if (!blocks || !level) {
                        ASSERT_EQ(picture.At(x, y), inside ? after : before) << level << ": " << x << ", " << y;
                    }
                }
            }
        }
    }
}

TEST(Direct3D, SystemTexturesUpdateRenderTargetsInParts) {
    Scene scene(8, 8);
    Held<IDirect3DTexture9> target, memory;
    EXPECT_OK(scene.device->CreateTexture(8, 8, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                          target.Out(), nullptr));
    EXPECT_OK(scene.device->CreateTexture(8, 8, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SYSTEMMEM, memory.Out(), nullptr));
    Held<IDirect3DSurface9> surface, back;
    EXPECT_OK(target->GetSurfaceLevel(0, surface.Out()));
    EXPECT_OK(scene.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
    EXPECT_OK(scene.device->SetRenderTarget(0, surface));
    scene.Clear(0xFF00FF00);
    D3DLOCKED_RECT locked;
    EXPECT_OK(memory->LockRect(0, &locked, nullptr, D3DLOCK_NO_DIRTY_UPDATE));
    memset(locked.pBits, 0xFF, 8 * 8 * 4);
    EXPECT_OK(memory->UnlockRect(0));
    for (const RECT& rect : {RECT{0, 0, 2, 2}, RECT{6, 6, 8, 8}})
        EXPECT_OK(memory->AddDirtyRect(&rect));
    EXPECT_OK(scene.device->UpdateTexture(memory, target));
    EXPECT_EQ(target->LockRect(0, &locked, nullptr, 0), D3DERR_INVALIDCALL) << "it lives on the card";

    EXPECT_OK(scene.device->SetRenderTarget(0, back));
    Copy(scene, target, 8, 8);
    Picture picture = scene.Read("update-target");
    EXPECT_EQ(picture.At(1, 1), ~0u);
    EXPECT_EQ(picture.At(7, 7), ~0u);
    EXPECT_EQ(picture.At(4, 4), 0xFF00FF00) << "between the two";
}

TEST(Direct3D, LevelsAndTheirFilters) {
    std::vector<u32> pixels(16 * 16 + 8 * 8 + 4 * 4 + 2 * 2 + 1);
    const u32 colours[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFF00, 0xFFFFFFFF};
    auto at = pixels.begin();
    for (u32 level = 0; level < 5; ++level) {
        u32 count = (16 >> level) * (16 >> level);
        std::fill(at, at + count, colours[level]);
        at += count;
    }
    Scene scene(16, 16);
    auto texture = scene.Texture(16, 16, pixels, 5);
    scene.device->SetTexture(0, texture);
    auto draw = [&](f32 edge, DWORD mip, f32 bias, DWORD lod) {
        DWORD bits;
        memcpy(&bits, &bias, sizeof bits);
        scene.device->SetSamplerState(0, D3DSAMP_MIPFILTER, mip);
        scene.device->SetSamplerState(0, D3DSAMP_MIPMAPLODBIAS, bits);
        texture->SetLOD(lod);
        scene.Quad(0, 0, edge, edge);
        return scene.Read().At(1, 1);
    };
    EXPECT_EQ(draw(16, D3DTEXF_POINT, 0, 0), colours[0]);
    EXPECT_EQ(draw(4, D3DTEXF_POINT, 0, 0), colours[2]);
    EXPECT_EQ(draw(4, D3DTEXF_NONE, 0, 0), colours[0]);
    EXPECT_EQ(draw(4, D3DTEXF_POINT, 1, 0), colours[3]);
    EXPECT_TRUE(Near(draw(8, D3DTEXF_LINEAR, 0.5f, 0), 0xFF008080, 6));
    EXPECT_EQ(draw(16, D3DTEXF_POINT, 0, 1), colours[1]);
    EXPECT_EQ(draw(16, D3DTEXF_POINT, 0, 9), colours[4]) << "the last level is the limit";
    EXPECT_EQ(texture->SetLOD(0), 4u);
}

TEST(Direct3D, CubesShowSixFaces) {
    Scene scene(6, 1);
    Held<IDirect3DCubeTexture9> cube;
    EXPECT_OK(scene.device->CreateCubeTexture(4, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, cube.Out(), nullptr));
    const u32 colours[] = {0xFFFF0000, 0xFF800000, 0xFF00FF00, 0xFF008000, 0xFF0000FF, 0xFF000080};
    for (u32 face = 0; face < 6; ++face) {
        D3DLOCKED_RECT locked;
        EXPECT_OK(cube->LockRect(face, 0, &locked, nullptr, 0));
        std::fill_n(static_cast<u32*>(locked.pBits), 16, colours[face]);
        EXPECT_OK(cube->UnlockRect(face, 0));
    }
    auto vertex = scene.VertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oT0, c0\nmov oD0, c1");
    EXPECT_OK(scene.device->SetVertexShader(vertex));
    EXPECT_OK(scene.device->SetTexture(0, cube));
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    const f32 directions[6][4] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (u32 i = 0; i < 6; ++i) {
        EXPECT_OK(scene.device->SetVertexShaderConstantF(0, directions[i], 1));
        D3DVIEWPORT9 pixel = {i, 0, 1, 1, 0, 1};
        EXPECT_OK(scene.device->SetViewport(&pixel));
        scene.Cover();
    }
    Picture picture = scene.Read("cube");
    for (u32 i = 0; i < 6; ++i)
        EXPECT_EQ(picture.At(i, 0), colours[i]) << i;
}

TEST(Direct3D, DrawsIntoTextures) {
    Scene scene(8, 8);
    Held<IDirect3DTexture9> texture;
    EXPECT_OK(scene.device->CreateTexture(32, 16, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                          texture.Out(), nullptr));
    Held<IDirect3DSurface9> surface, back, depth, ownDepth;
    EXPECT_OK(texture->GetSurfaceLevel(0, surface.Out()));
    EXPECT_OK(scene.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
    EXPECT_OK(scene.device->GetDepthStencilSurface(depth.Out()));
    EXPECT_OK(scene.device->CreateDepthStencilSurface(32, 16, D3DFMT_D24S8, 0, 0, 1, ownDepth.Out(), nullptr));

    EXPECT_OK(scene.device->SetRenderTarget(0, surface));
    EXPECT_OK(scene.device->SetDepthStencilSurface(ownDepth));
    scene.Clear(0xFF000040);
    scene.Quad(24, 8, 32, 16, 0xFFFFFF00, 0.2f);
    scene.Quad(16, 0, 32, 16, 0xFFFF0000, 0.6f);
    EXPECT_OK(scene.device->SetDepthStencilSurface(nullptr));
    IDirect3DSurface9* none = nullptr;
    EXPECT_EQ(scene.device->GetDepthStencilSurface(&none), D3DERR_NOTFOUND);
    scene.Quad(30, 14, 32, 16, 0xFF00FF00, 0.9f);
    Picture picture = scene.Read(surface);
    picture.Save("target");
    EXPECT_EQ(picture.At(2, 2), 0xFF000040);
    EXPECT_EQ(picture.At(18, 2), 0xFFFF0000);
    EXPECT_EQ(picture.At(26, 10), 0xFFFFFF00);
    EXPECT_EQ(picture.At(31, 15), 0xFF00FF00) << "no depth surface: everything passes";

    // Back to the window's picture, which shows the texture the same way up
    EXPECT_OK(scene.device->SetRenderTarget(0, back));
    EXPECT_OK(scene.device->SetDepthStencilSurface(depth));
    scene.device->SetTexture(0, texture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.Quad(0, 0, 8, 8);
    picture = scene.Read("target-shown");
    EXPECT_EQ(picture.At(1, 1), 0xFF000040);
    EXPECT_EQ(picture.At(5, 1), 0xFFFF0000);
    EXPECT_EQ(picture.At(6, 5), 0xFFFFFF00);
}

TEST(Direct3D, CopiesTheBackBufferUpright) {
    for (u32 samples : {0u, 4u}) {
        Scene scene(8, 8, samples);
        Held<IDirect3DTexture9> texture;
        EXPECT_OK(scene.device->CreateTexture(8, 8, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                              texture.Out(), nullptr));
        Held<IDirect3DSurface9> surface, back, small;
        EXPECT_OK(texture->GetSurfaceLevel(0, surface.Out()));
        EXPECT_OK(scene.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
        scene.Quad(0, 0, 8, 2, 0xFFFF0000);
        scene.Quad(0, 2, 2, 8, 0xFF00FF00);
        EXPECT_OK(scene.device->StretchRect(back, nullptr, surface, nullptr, D3DTEXF_NONE));
        EXPECT_EQ(scene.Read(surface).pixels, scene.Read().pixels);
        EXPECT_EQ(scene.Read(surface).At(7, 1), 0xFFFF0000);
        EXPECT_OK(scene.device->CreateRenderTarget(4, 4, D3DFMT_A8R8G8B8, 0, 0, 0, small.Out(), nullptr));
        EXPECT_EQ(scene.device->StretchRect(back, nullptr, small, nullptr, D3DTEXF_NONE), D3DERR_INVALIDCALL);
    }
}
