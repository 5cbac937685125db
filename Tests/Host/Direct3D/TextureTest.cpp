/*
 * Checks textures from the creation of their data to the pixels they produce: texel alignment,
 * format decoding, partial uploads, mipmaps, cube faces, render targets and copies between
 * surfaces. A test fills a texture or draws into it, samples it on a quad and compares the image
 * with known colours. Much depends on the difference between a texture's copy in memory and what
 * the device draws, which are brought together only for rectangles marked as dirty. The
 * compression setting is global, so whoever changes it puts the old value back, and it is set
 * before the scene is created.
 */
#include "Tests/Host/Direct3D/Scene.h"

#include <array>
#include <random>

namespace {

// Draws the texture over the whole render target, with one texel for each pixel.
void DrawTexture(Scene& scene, IDirect3DBaseTexture9* texture, u32 width, u32 height) {
    // Both operations select the texture alone, so that the vertex colour has no influence and
    // alpha can be compared as well.
    scene.device->SetTexture(0, texture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.device->SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
    // Direct3D 9 has its pixel centres at whole coordinates, so the texture is shifted by half a
    // texel to sample texel centres. With a width of 4, u starts at 0.125, and pixel x reads (x +
    // 0.5) / 4. Without the shift, samples would fall on the borders between texels.
    f32 u = 0.5f / f32(width), v = 0.5f / f32(height);
    scene.DrawQuad(0, 0, f32(width), f32(height), ~0u, 0.5f, u, v, 1 + u, 1 + v);
}

}  // namespace

TEST(Direct3D, MapsTexelsToPixels) {
    std::vector<u32> pixels;
    // Red and green change with every texel and blue with the column, so a swapped, mirrored or
    // shifted texel can't go unnoticed. Texel 5 has red 80, green 175 and blue 80.
    for (u32 i = 0; i < 16; ++i)
        pixels.push_back(0xFF000000 | (i * 16) << 16 | (255 - i * 16) << 8 | (i % 4) * 80);
    Scene scene(4, 4);
    auto texture = scene.CreateTexture(4, 4, pixels);
    DrawTexture(scene, texture, 4, 4);
    EXPECT_EQ(scene.ReadPixels("texels").pixels, pixels);

    // At the corners between texels, a linear filter returns the average of four texels. At the border, the texture
    // repeats.
    scene.device->SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    scene.device->SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_LINEAR);
    // The default coordinates lack the shift of half a texel, so pixel (0, 0) samples the corner
    // of the texture.
    scene.DrawQuad(0, 0, 4, 4);
    u32 average = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        u32 sum = 0;
        // Because the texture repeats, the corner touches the texels at all four corners of the
        // image. Their red values are 0, 48, 192 and 240, and (480 + 2) / 4 = 120, where the 2 is
        // for rounding.
        for (u32 i : {0, 3, 12, 15})
            sum += pixels[i] >> shift & 0xFF;
        average |= (sum + 2) / 4 << shift;
    }
    EXPECT_TRUE(IsNear(scene.ReadPixels("texels-linear").GetPixel(0, 0), average, 4));
    // With clamping, the four texels around the corner are all texel 0, so its own colour is
    // expected instead of the average.
    scene.device->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
    scene.device->SetSamplerState(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    scene.DrawQuad(0, 0, 4, 4);
    EXPECT_TRUE(IsNear(scene.ReadPixels().GetPixel(0, 0), pixels[0], 4));
}

// Runs each test twice: with textures that stay compressed, as on graphics cards, and with textures that are
// decompressed for software drivers.
class Direct3DTextureFormats : public testing::TestWithParam<bool> {
    // This runs when the fixture is constructed, before the test body creates its scene. The
    // returned value is kept for the destructor, so that later tests are not affected by the
    // parameter.
    const bool m_wasCompressed = HostD3dSetTextureCompression(GetParam());

public:
    ~Direct3DTextureFormats() override { HostD3dSetTextureCompression(m_wasCompressed); }
};
INSTANTIATE_TEST_SUITE_P(, Direct3DTextureFormats, testing::Bool(),
                         [](const auto& run) { return run.param ? "Compressed" : "Decompressed"; });

TEST_P(Direct3DTextureFormats, DecodesEveryFormat) {
    auto toBytes = [](auto value) {
        std::vector<u8> bytes(sizeof value);
        memcpy(bytes.data(), &value, sizeof value);
        return bytes;
    };
    // A colour block: two colours with 5, 6 and 5 bits, then two bits for each texel
    const std::vector<u8> redBlock = {0x00, 0xF8, 0x1F, 0x00, 0, 0, 0, 0};
    // The red block stores 0xF800 (red) and 0x001F (blue), low byte first. All its texel bits are
    // 0, which selects the first colour. DXT2 to DXT5 put 8 bytes of alpha in front of such a
    // block.
    auto concatenate = [](std::vector<u8> a, const std::vector<u8>& b) {
        a.insert(a.end(), b.begin(), b.end());
        return a;
    };
    // DXT3 has 4 bits of alpha for each texel, and 8 expands to 0x88. DXT5 has two alpha values
    // and 3-bit indices; the zeros select the first value, 0x40.
    const std::vector<u8> dxt3Alpha(8, 0x88), dxt5Alpha = {0x40, 0x00, 0, 0, 0, 0, 0, 0};
    // Channels that a format lacks have fixed values: X8 and L8 read as opaque, A8 as black, and
    // R32F has 1 in green, blue and alpha. In V8U8, 0x7F is 1.0 and 0x40 is 64 / 127, which
    // becomes 0x81. A DXT1 block of 0xFF bytes has two equal colours, and index 3 then means
    // transparent black.
    struct { D3DFORMAT format; std::vector<u8> data; u32 color; } cases[] = {
        {D3DFMT_A8R8G8B8, toBytes(0x80FF4020u), 0x80FF4020}, {D3DFMT_X8R8G8B8, toBytes(0x80FF4020u), 0xFFFF4020},
        {D3DFMT_R5G6B5, toBytes(u16(0xF81F)), 0xFFFF00FF},   {D3DFMT_X1R5G5B5, toBytes(u16(0x03E0)), 0xFF00FF00},
        {D3DFMT_A1R5G5B5, toBytes(u16(0x03E0)), 0x0000FF00}, {D3DFMT_A4R4G4B4, toBytes(u16(0x8F04)), 0x88FF0044},
        {D3DFMT_A8L8, toBytes(u16(0x4080)), 0x40808080},     {D3DFMT_L8, toBytes(u8(0x80)), 0xFF808080},
        {D3DFMT_A8, toBytes(u8(0x80)), 0x80000000},          {D3DFMT_V8U8, toBytes(u16(0x407F)), 0xFFFF81FF},
        {D3DFMT_R32F, toBytes(0.5f), 0xFF80FFFF},            {D3DFMT_DXT1, redBlock, 0xFFFF0000},
        {D3DFMT_DXT1, std::vector<u8>(8, 0xFF), 0x00000000},
        {D3DFMT_DXT2, concatenate(dxt3Alpha, redBlock), 0x88FF0000},
        {D3DFMT_DXT3, concatenate(dxt3Alpha, redBlock), 0x88FF0000},
        {D3DFMT_DXT4, concatenate(dxt5Alpha, redBlock), 0x40FF0000},
        {D3DFMT_DXT5, concatenate(dxt5Alpha, redBlock), 0x40FF0000},
    };
    Scene scene(u32(std::size(cases)), 1);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    for (u32 i = 0; i < std::size(cases); ++i) {
        // The DXT formats are four-character codes and thus larger than the other format numbers
        // in the table. They need an edge of 4, the size of one block.
        u32 edge = cases[i].format >= D3DFMT_DXT1 ? 4 : 1;
        auto texture = scene.CreateTexture(edge, edge, cases[i].format, cases[i].data.data(), cases[i].data.size());
        scene.device->SetTexture(0, texture);
        // All corners have the same texture coordinates, so the pixel shows the first texel,
        // whatever the size of the texture.
        scene.DrawQuad(f32(i), 0, f32(i + 1), 1, ~0u, 0.5f, 0.1f, 0.1f, 0.1f, 0.1f);

        // Reading the texture back returns the original data.
        D3DLOCKED_RECT locked;
        // The data is a single texel or a single block, so it can be compared without regard to
        // the pitch.
        EXPECT_OK(texture->LockRect(0, &locked, nullptr, D3DLOCK_NO_DIRTY_UPDATE));
        EXPECT_EQ(memcmp(locked.pBits, cases[i].data.data(), cases[i].data.size()), 0) << std::hex << cases[i].format;
        EXPECT_OK(texture->UnlockRect(0));
    }
    Image image = scene.ReadPixels("formats");
    for (u32 i = 0; i < std::size(cases); ++i)
        EXPECT_TRUE(IsNear(image.GetPixel(i, 0), cases[i].color)) << std::hex << cases[i].format;

    // Formats that can't be used for a managed texture must be refused with an error, not replaced
    // by another format.
    Held<IDirect3DTexture9> none;
    for (D3DFORMAT format : {D3DFMT_R8G8B8, D3DFMT_A4L4, D3DFMT_UNKNOWN, D3DFMT_D24S8})
        EXPECT_EQ(scene.device->CreateTexture(4, 4, 1, 0, format, D3DPOOL_MANAGED, none.Out(), nullptr),
                  D3DERR_INVALIDCALL);
}

// Random blocks must look the same, whether they are decompressed here or by the driver.
TEST(Direct3D, DecompressesTexturesLikeTheDriver) {
    constexpr u32 edge = 64;
    // A fixed seed gives the same blocks in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (const D3DFORMAT format : {D3DFMT_DXT1, D3DFMT_DXT3, D3DFMT_DXT5}) {
        // DXT1 uses 4 bits for each texel and the other two use 8, which makes 2048 or 4096 bytes.
        std::vector<u8> blocks(edge * edge / (format == D3DFMT_DXT1 ? 2 : 1));
        for (u8& byte : blocks)
            byte = u8(random());
        Image images[2];
        // The flag is also the index of the image: 0 was decompressed here, 1 by the driver. The
        // old setting is restored before the comparison, because a failed ASSERT leaves the
        // function.
        for (const bool isCompressed : {false, true}) {
            const bool wasCompressed = HostD3dSetTextureCompression(isCompressed);
            Scene scene(edge, edge);
            const auto texture = scene.CreateTexture(edge, edge, format, blocks.data(), blocks.size());
            DrawTexture(scene, texture, edge, edge);
            images[isCompressed] = scene.ReadPixels("blocks");
            HostD3dSetTextureCompression(wasCompressed);
        }
        // A difference of 1 is allowed, since the two decoders may round interpolated colours
        // differently.
        for (u32 i = 0; i < edge * edge; ++i)
            ASSERT_TRUE(IsNear(images[0].GetPixel(i % edge, i / edge), images[1].GetPixel(i % edge, i / edge), 1))
                << i << " of format " << std::hex << format;
    }
}

TEST_P(Direct3DTextureFormats, PartialUpdatesChangeOnlyTheirRectangle) {
    struct { D3DFORMAT format; u32 edge; RECT dirty, drawn; } cases[] = {
        {D3DFMT_A8R8G8B8, 8, {2, 2, 6, 4}, {2, 2, 6, 4}},
        {D3DFMT_DXT1, 16, {5, 5, 7, 7}, {4, 4, 8, 8}},          // extended to a whole block
    };
    for (const auto& c : cases) {
        Scene scene(c.edge, c.edge);
        bool isCompressed = c.format == D3DFMT_DXT1;
        const u32 oldColor = 0xFFFF0000, newColor = 0xFF0000FF;
        // Returns the values of a filled level. A compressed block is a colour, followed by 0 for all texels.
        auto getValue = [&](u32 color, u32 index) -> u32 {
            if (!isCompressed)
                return color;
            // A DXT1 block is two u32 values. The even one holds both colours, with the wanted one
            // in the lower half and 0 as the other; the odd one holds the texel indices.
            return index & 1 ? 0 : color == oldColor ? 0xF800 : 0x001F;
        };
        auto fill = [&](IDirect3DTexture9* texture, u32 color, DWORD flags, bool checksOldPixels) {
            for (u32 level = 0; level < 2; ++level) {
                D3DLOCKED_RECT locked;
                EXPECT_OK(texture->LockRect(level, &locked, nullptr, flags));
                u32 edge = c.edge >> level;
                u32* pixels = static_cast<u32*>(locked.pBits);
                // A compressed block has 16 texels in two u32 values, hence edge * edge / 8: 32
                // values for an edge of 16. The loop treats the level as one array, so it relies
                // on rows without padding.
                for (u32 i = 0; i < (isCompressed ? edge * edge / 8 : edge * edge); ++i) {
                    if (checksOldPixels) {
                        ASSERT_EQ(pixels[i], getValue(oldColor, i)) << "locking returns the current pixels";
                    }
                    pixels[i] = getValue(color, i);
                }
                EXPECT_OK(texture->UnlockRect(level));
            }
        };
        Held<IDirect3DTexture9> texture;
        EXPECT_OK(
            scene.device->CreateTexture(c.edge, c.edge, 2, 0, c.format, D3DPOOL_MANAGED, texture.Out(), nullptr));
        // Locking without flags marks the whole texture as dirty, and the draw that follows uses
        // it up. Without that draw, the new colour would later be uploaded everywhere, not only in
        // the rectangle.
        fill(texture, oldColor, 0, false);
        DrawTexture(scene, texture, c.edge, c.edge);
        // Now the memory holds the new colour everywhere, but nothing is marked as dirty. Only the
        // rectangle added next may reach the device.
        fill(texture, newColor, D3DLOCK_NO_DIRTY_UPDATE, true);
        EXPECT_OK(texture->AddDirtyRect(&c.dirty));
        for (u32 level = 0; level < 2; ++level) {
            // Drawing from level 1 shows whether the rectangle was scaled for the smaller level:
            // {2, 2, 6, 4} becomes {1, 1, 3, 2}, which covers the same pixels on the screen.
            texture->SetLOD(level);
            DrawTexture(scene, texture, c.edge, c.edge);
            Image image = scene.ReadPixels(level ? nullptr : isCompressed ? "partial-blocks" : "partial");
            for (u32 y = 0; y < c.edge; ++y) {
                for (u32 x = 0; x < c.edge; ++x) {
                    bool isInside = s32(x) >= c.drawn.left && s32(x) < c.drawn.right && s32(y) >= c.drawn.top &&
                                    s32(y) < c.drawn.bottom;
                    // In level 1, the compressed rectangle is extended to a block that covers
                    // pixels 0 to 8 on the screen. That differs from `drawn`, so this combination
                    // is not compared.
                    if (!isCompressed || !level) {
                        ASSERT_EQ(image.GetPixel(x, y), isInside ? newColor : oldColor)
                            << level << ": " << x << ", " << y;
                    }
                }
            }
        }
    }
}

TEST(Direct3D, UpdateTextureCopiesOnlyDirtyRectangles) {
    Scene scene(8, 8);
    Held<IDirect3DTexture9> target, memoryTexture;
    EXPECT_OK(scene.device->CreateTexture(8, 8, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                          target.Out(), nullptr));
    EXPECT_OK(
        scene.device->CreateTexture(8, 8, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SYSTEMMEM, memoryTexture.Out(), nullptr));
    Held<IDirect3DSurface9> surface, back;
    EXPECT_OK(target->GetSurfaceLevel(0, surface.Out()));
    EXPECT_OK(scene.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
    // The target is cleared to green by drawing, so a pixel that stays green was not touched by
    // the copy.
    EXPECT_OK(scene.device->SetRenderTarget(0, surface));
    scene.Clear(0xFF00FF00);
    D3DLOCKED_RECT locked;
    // All of the memory becomes white without being marked, which leaves the two rectangles below
    // as the only ones to copy.
    EXPECT_OK(memoryTexture->LockRect(0, &locked, nullptr, D3DLOCK_NO_DIRTY_UPDATE));
    memset(locked.pBits, 0xFF, 8 * 8 * 4);
    EXPECT_OK(memoryTexture->UnlockRect(0));
    for (const RECT& rect : {RECT{0, 0, 2, 2}, RECT{6, 6, 8, 8}})
        EXPECT_OK(memoryTexture->AddDirtyRect(&rect));
    EXPECT_OK(scene.device->UpdateTexture(memoryTexture, target));
    EXPECT_EQ(target->LockRect(0, &locked, nullptr, 0), D3DERR_INVALIDCALL) << "render targets have no copy in memory";

    // The texture must no longer be the render target when it is sampled.
    EXPECT_OK(scene.device->SetRenderTarget(0, back));
    DrawTexture(scene, target, 8, 8);
    Image image = scene.ReadPixels("update-target");
    EXPECT_EQ(image.GetPixel(1, 1), ~0u);
    EXPECT_EQ(image.GetPixel(7, 7), ~0u);
    // This pixel lies inside the box around both rectangles, so joining them into one larger copy
    // would fail here.
    EXPECT_EQ(image.GetPixel(4, 4), 0xFF00FF00) << "between the two rectangles";
}

TEST(Direct3D, SelectsAndFiltersMipmapLevels) {
    // Each level has a different colour.
    std::vector<u32> pixels(16 * 16 + 8 * 8 + 4 * 4 + 2 * 2 + 1);
    const u32 colors[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFF00, 0xFFFFFFFF};
    auto position = pixels.begin();
    // The levels follow each other in one array, with 256, 64, 16, 4 and 1 texels.
    for (u32 level = 0; level < 5; ++level) {
        u32 count = (16 >> level) * (16 >> level);
        std::fill(position, position + count, colors[level]);
        position += count;
    }
    Scene scene(16, 16);
    auto texture = scene.CreateTexture(16, 16, pixels, 5);
    scene.device->SetTexture(0, texture);
    // The size of the quad selects the level: 16 texels on 4 pixels are 4 texels per pixel, and
    // log2(4) is level 2. The bias is added to that, and is passed as the bits of a float. Pixel
    // (1, 1) lies inside even the smallest quad.
    auto drawAndReadColor = [&](f32 quadEdge, DWORD mipFilter, f32 bias, DWORD firstLevel) {
        DWORD bits;
        memcpy(&bits, &bias, sizeof bits);
        scene.device->SetSamplerState(0, D3DSAMP_MIPFILTER, mipFilter);
        scene.device->SetSamplerState(0, D3DSAMP_MIPMAPLODBIAS, bits);
        texture->SetLOD(firstLevel);
        scene.DrawQuad(0, 0, quadEdge, quadEdge);
        return scene.ReadPixels().GetPixel(1, 1);
    };
    EXPECT_EQ(drawAndReadColor(16, D3DTEXF_POINT, 0, 0), colors[0]);
    EXPECT_EQ(drawAndReadColor(4, D3DTEXF_POINT, 0, 0), colors[2]);
    EXPECT_EQ(drawAndReadColor(4, D3DTEXF_NONE, 0, 0), colors[0]);
    EXPECT_EQ(drawAndReadColor(4, D3DTEXF_POINT, 1, 0), colors[3]);
    // Level 1 for 8 pixels plus a bias of 0.5 is 1.5, halfway between green and blue.
    EXPECT_TRUE(IsNear(drawAndReadColor(8, D3DTEXF_LINEAR, 0.5f, 0), 0xFF008080, 6));
    EXPECT_EQ(drawAndReadColor(16, D3DTEXF_POINT, 0, 1), colors[1]);
    EXPECT_EQ(drawAndReadColor(16, D3DTEXF_POINT, 0, 9), colors[4]) << "the last level is the limit";
    // SetLOD returns the previous level. This must be 4, the limited value, and not the 9 passed
    // by the line before.
    EXPECT_EQ(texture->SetLOD(0), 4u);
}

TEST(Direct3D, SamplesAllCubeFaces) {
    Scene scene(6, 1);
    Held<IDirect3DCubeTexture9> cube;
    EXPECT_OK(scene.device->CreateCubeTexture(4, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, cube.Out(), nullptr));
    // Faces are numbered +x, -x, +y, -y, +z, -z. Each axis has its own channel, and the negative
    // side is darker, so a swapped sign shows, too.
    const u32 colors[] = {0xFFFF0000, 0xFF800000, 0xFF00FF00, 0xFF008000, 0xFF0000FF, 0xFF000080};
    for (u32 face = 0; face < 6; ++face) {
        D3DLOCKED_RECT locked;
        EXPECT_OK(cube->LockRect(face, 0, &locked, nullptr, 0));
        std::fill_n(static_cast<u32*>(locked.pBits), 16, colors[face]);
        EXPECT_OK(cube->UnlockRect(face, 0));
    }
    auto vertex = scene.CreateVertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oT0, c0\nmov oD0, c1");
    EXPECT_OK(scene.device->SetVertexShader(vertex));
    EXPECT_OK(scene.device->SetTexture(0, cube));
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    // Each vector points at the centre of a face. The fourth value is 0 and fills up the shader
    // constant, which has four floats.
    const f32 directions[6][4] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (u32 i = 0; i < 6; ++i) {
        EXPECT_OK(scene.device->SetVertexShaderConstantF(0, directions[i], 1));
        // A viewport of one pixel confines each draw to its own column, so all faces fit into one
        // image.
        D3DVIEWPORT9 pixel = {i, 0, 1, 1, 0, 1};
        EXPECT_OK(scene.device->SetViewport(&pixel));
        scene.FillTarget();
    }
    Image image = scene.ReadPixels("cube");
    for (u32 i = 0; i < 6; ++i)
        EXPECT_EQ(image.GetPixel(i, 0), colors[i]) << i;
}

TEST(Direct3D, RendersToTextures) {
    Scene scene(8, 8);
    Held<IDirect3DTexture9> texture;
    EXPECT_OK(scene.device->CreateTexture(32, 16, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                          texture.Out(), nullptr));
    Held<IDirect3DSurface9> surface, back, depth, textureDepth;
    EXPECT_OK(texture->GetSurfaceLevel(0, surface.Out()));
    EXPECT_OK(scene.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
    EXPECT_OK(scene.device->GetDepthStencilSurface(depth.Out()));
    // The texture is larger than the back buffer, so it needs a depth surface of its own size.
    EXPECT_OK(scene.device->CreateDepthStencilSurface(32, 16, D3DFMT_D24S8, 0, 0, 1, textureDepth.Out(), nullptr));

    EXPECT_OK(scene.device->SetRenderTarget(0, surface));
    EXPECT_OK(scene.device->SetDepthStencilSurface(textureDepth));
    scene.Clear(0xFF000040);
    scene.DrawQuad(24, 8, 32, 16, 0xFFFFFF00, 0.2f);
    // The red quad is drawn later but lies behind the yellow one (0.6 against 0.2), so the depth
    // test must keep yellow where they overlap.
    scene.DrawQuad(16, 0, 32, 16, 0xFFFF0000, 0.6f);
    EXPECT_OK(scene.device->SetDepthStencilSurface(nullptr));
    IDirect3DSurface9* none = nullptr;
    EXPECT_EQ(scene.device->GetDepthStencilSurface(&none), D3DERR_NOTFOUND);
    scene.DrawQuad(30, 14, 32, 16, 0xFF00FF00, 0.9f);
    Image image = scene.ReadPixels(surface);
    image.Save("target");
    EXPECT_EQ(image.GetPixel(2, 2), 0xFF000040);
    EXPECT_EQ(image.GetPixel(18, 2), 0xFFFF0000);
    EXPECT_EQ(image.GetPixel(26, 10), 0xFFFFFF00);
    EXPECT_EQ(image.GetPixel(31, 15), 0xFF00FF00) << "without a depth surface, everything is drawn";

    // The texture is drawn into the back buffer, and must not be upside down.
    EXPECT_OK(scene.device->SetRenderTarget(0, back));
    EXPECT_OK(scene.device->SetDepthStencilSurface(depth));
    scene.device->SetTexture(0, texture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    // The texture shrinks by 4 across and by 2 down, so pixel (6, 5) shows texel (24, 10), which
    // is yellow. Upside down, it would be red from the upper half.
    scene.DrawQuad(0, 0, 8, 8);
    image = scene.ReadPixels("target-shown");
    EXPECT_EQ(image.GetPixel(1, 1), 0xFF000040);
    EXPECT_EQ(image.GetPixel(5, 1), 0xFFFF0000);
    EXPECT_EQ(image.GetPixel(6, 5), 0xFFFFFF00);
}

TEST(Direct3D, CopiesBackBufferToTexture) {
    // With 4 samples, the copy also has to resolve the back buffer into a texture with one sample
    // for each pixel.
    for (u32 sampleCount : {0u, 4u}) {
        Scene scene(8, 8, sampleCount);
        Held<IDirect3DTexture9> texture;
        EXPECT_OK(scene.device->CreateTexture(8, 8, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                                              texture.Out(), nullptr));
        Held<IDirect3DSurface9> surface, back, small;
        EXPECT_OK(texture->GetSurfaceLevel(0, surface.Out()));
        EXPECT_OK(scene.device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.Out()));
        // A strip at the top and one on the left differ in colour, so a flipped copy would not
        // match.
        scene.DrawQuad(0, 0, 8, 2, 0xFFFF0000);
        scene.DrawQuad(0, 2, 2, 8, 0xFF00FF00);
        EXPECT_OK(scene.device->StretchRect(back, nullptr, surface, nullptr, D3DTEXF_NONE));
        EXPECT_EQ(scene.ReadPixels(surface).pixels, scene.ReadPixels().pixels);
        // Comparing two images would also succeed if both were empty, so one drawn pixel is
        // checked by its value.
        EXPECT_EQ(scene.ReadPixels(surface).GetPixel(7, 1), 0xFFFF0000);
        EXPECT_OK(scene.device->CreateRenderTarget(4, 4, D3DFMT_A8R8G8B8, 0, 0, 0, small.Out(), nullptr));
        // The copy would have to shrink the image from 8x8 to 4x4, which is expected to be
        // refused.
        EXPECT_EQ(scene.device->StretchRect(back, nullptr, small, nullptr, D3DTEXF_NONE), D3DERR_INVALIDCALL);
    }
}
