/*
 * Drives the host's Direct3D 9 implementation through whole scenarios, from adapter queries and
 * device creation to resets, presentation and the storage of compiled programs. The drawing tests
 * build a Scene, draw shapes in known places and compare single pixels of the back buffer with
 * expected colours. Tests of presentation read the window itself after Present, because
 * stretching, black bars and gamma show up only there. Tests of program compilation compare two
 * readings of one running counter, so the moment of each reading matters.
 */
#include "Host/Direct3D/Adapter.h"
#include "Host/HostThread.h"
#include "Tests/Host/Direct3D/Scene.h"
#include "Tests/Host/Direct3D/TestCache.h"

#include <cmath>

TEST(Direct3D, AdapterReportsExpectedCapabilities) {
    Held<IDirect3D9> direct3d = Direct3DCreate9(D3D_SDK_VERSION);
    // The calls below go through this pointer, so a failed creation has to end the test here,
    // which EXPECT wouldn't do.
    ASSERT_NE(direct3d.object, nullptr);
    EXPECT_EQ(direct3d->GetAdapterCount(), 1u);
    D3DCAPS9 caps;
    EXPECT_OK(direct3d->GetDeviceCaps(0, D3DDEVTYPE_HAL, &caps));
    // The failing query reuses the structure, so the checks below also rely on it leaving the
    // values of the HAL device in place.
    EXPECT_EQ(direct3d->GetDeviceCaps(0, D3DDEVTYPE_REF, &caps), D3DERR_NOTAVAILABLE);
    EXPECT_EQ(caps.Caps2, 0x20020000u);
    EXPECT_EQ(caps.DevCaps, 0x00190000u);
    EXPECT_EQ(caps.TextureCaps, 0x00014C05u);
    // Software drivers don't support anisotropic filtering.
    EXPECT_EQ(caps.TextureFilterCaps | D3DPTFILTERCAPS_MINFANISOTROPIC, 0x03030700u);
    EXPECT_EQ(caps.CubeTextureFilterCaps, 0x03030300u);
    D3DADAPTER_IDENTIFIER9 identifier;
    EXPECT_OK(direct3d->GetAdapterIdentifier(0, 0, &identifier));
    EXPECT_EQ(identifier.VendorId, 0x10DEu);
    EXPECT_NE(identifier.Description[0], 0);
    // With one adapter, index 0 is the last valid number and 1 is the first that must be refused.
    EXPECT_EQ(direct3d->GetAdapterIdentifier(1, 0, &identifier), D3DERR_INVALIDCALL);

    bool isModeFound = false;
    UINT modeCount = direct3d->GetAdapterModeCount(0, D3DFMT_X8R8G8B8);
    // The previous mode starts at 0 x 0, so the first real mode passes the order check below
    // without a special case.
    D3DDISPLAYMODE mode, previousMode = {};
    for (UINT i = 0; i < modeCount; ++i) {
        EXPECT_OK(direct3d->EnumAdapterModes(0, D3DFMT_X8R8G8B8, i, &mode));
        isModeFound = isModeFound || (mode.Width == 800 && mode.Height == 600);
        // Modes must rise strictly, by width first and then by height. After 800 x 600, a mode of
        // 800 x 720 is fine, but a second 800 x 600 fails, so this also finds duplicates.
        EXPECT_TRUE(mode.Width > previousMode.Width ||
                    (mode.Width == previousMode.Width && mode.Height > previousMode.Height));
        EXPECT_EQ(mode.RefreshRate, 60u);
        previousMode = mode;
    }
    EXPECT_TRUE(isModeFound);
    // Indices run from 0 to modeCount - 1. Programs may enumerate until the first error, so the
    // count itself must already fail.
    EXPECT_EQ(direct3d->EnumAdapterModes(0, D3DFMT_X8R8G8B8, modeCount, &mode), D3DERR_INVALIDCALL);
    EXPECT_EQ(direct3d->GetAdapterModeCount(0, D3DFMT_R5G6B5), 0u);

    // The answer depends on the usage as well as the format: DXT1 is accepted for a plain texture,
    // but not as a render target.
    struct { DWORD usage; D3DFORMAT format; HRESULT result; } formats[] = {
        {0, D3DFMT_DXT1, D3D_OK}, {0, D3DFMT_R8G8B8, D3DERR_NOTAVAILABLE}, {0, D3DFMT_A4L4, D3DERR_NOTAVAILABLE},
        {D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3D_OK}, {D3DUSAGE_RENDERTARGET, D3DFMT_R5G6B5, D3DERR_NOTAVAILABLE},
        {D3DUSAGE_RENDERTARGET, D3DFMT_DXT1, D3DERR_NOTAVAILABLE}, {D3DUSAGE_DEPTHSTENCIL, D3DFMT_D16, D3D_OK}};
    for (const auto& c : formats)
        EXPECT_EQ(direct3d->CheckDeviceFormat(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, c.usage, D3DRTYPE_TEXTURE, c.format),
                  c.result)
            << c.usage << ", " << c.format;
    EXPECT_EQ(direct3d->CheckDeviceMultiSampleType(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, 0, 3, nullptr),
              D3DERR_NOTAVAILABLE);
    // In Direct3D 9, type 1 is D3DMULTISAMPLE_NONMASKABLE and doesn't mean one sample per pixel.
    // It is refused just like the count of 3 above.
    EXPECT_EQ(direct3d->CheckDeviceMultiSampleType(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, 0, 1, nullptr),
              D3DERR_NOTAVAILABLE);
    // This function has no HRESULT to return, so a null pointer is the only sign that the SDK
    // version wasn't accepted.
    EXPECT_EQ(Direct3DCreate9(31), nullptr);
}

TEST(Direct3D, DefaultResolutionDependsOnScreenAndDriver) {
    // Small desktops such as 1024 x 768 keep their size with both kinds of driver. For larger
    // ones, the software driver gets fewer pixels in nearly the same proportions: 1920 x 1200 and
    // 2880 x 1800 both have the ratio 1.6, and both lead to 1216 x 760.
    const struct {
        AdapterSize desktop, hardwareSize, softwareSize;
        // Only the last two rows set a scale. With a scale of 2, a desktop of 2880 x 1800 gives
        // 1440 x 900 in hardware, but 1920 x 1080 keeps its size instead of shrinking to 960 x
        // 540.
        f64 scale = 1;
    } cases[] = {
        {{1024, 768}, {1024, 768}, {1024, 768}},   {{1366, 768}, {1366, 768}, {1280, 720}},
        {{1920, 1080}, {1920, 1080}, {1280, 720}}, {{1920, 1200}, {1920, 1200}, {1216, 760}},
        {{3840, 2160}, {1920, 1080}, {1280, 720}}, {{5120, 1440}, {5120, 1440}, {2136, 601}},
        {{640, 480}, {640, 480}, {640, 480}},      {{2880, 1800}, {2880, 1800}, {1216, 760}},
        {{2880, 1800}, {1440, 900}, {1216, 760}, 2}, {{1920, 1080}, {1920, 1080}, {1280, 720}, 2},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(AdapterDefaultSize(c.desktop, c.scale, false), c.hardwareSize) << c.desktop.width;
        EXPECT_EQ(AdapterDefaultSize(c.desktop, c.scale, true), c.softwareSize) << c.desktop.width;
    }
}

TEST(Direct3D, RejectsInvalidArguments) {
    Scene scene;
    IDirect3DDevice9* device = nullptr;
    // Each attempt changes a fresh copy of the scene's valid setup, so exactly one thing is wrong
    // at a time and a width of 0 can't leak into the next attempt.
    auto create = [&](D3DDEVTYPE type, HWND window, auto change) {
        D3DPRESENT_PARAMETERS setup = scene.setup;
        setup.hDeviceWindow = window;
        change(setup);
        return scene.direct3d->CreateDevice(0, type, window, 0, &setup, &device);
    };
    // The window is null both as the focus window and in the setup, so there is no other window
    // that the device could use instead.
    EXPECT_EQ(create(D3DDEVTYPE_HAL, nullptr, [](auto&) {}), D3DERR_INVALIDCALL);
    EXPECT_EQ(create(D3DDEVTYPE_REF, scene.window, [](auto&) {}), D3DERR_NOTAVAILABLE);
    EXPECT_EQ(create(D3DDEVTYPE_HAL, scene.window, [](auto& setup) { setup.BackBufferWidth = 0; }),
              D3DERR_INVALIDCALL);
    EXPECT_EQ(create(D3DDEVTYPE_HAL, scene.window, [](auto& setup) { setup.MultiSampleType = 3; }),
              D3DERR_NOTAVAILABLE);
    // None of the four failed attempts may have stored a pointer in the output argument.
    EXPECT_EQ(device, nullptr);

    // Two registers of four floats are enough for the largest count below, even if a call read its
    // data before refusing the range.
    const f32 constants[2][4] = {};
    // The indices are the first ones past the end, such as stage 8 or sampler state 16. Two
    // constants from 255 on would end at register 256, one too far. A start of 0xFFFFFFFF plus a
    // count of 1 wraps to 0 in 32 bits, so comparing only the sum with the limit would let it
    // pass.
    struct { HRESULT result; const char* name; } calls[] = {
        {scene.device->SetRenderState(256, 0), "render state"},
        {scene.device->SetTextureStageState(8, D3DTSS_COLOROP, 1), "stage"},
        {scene.device->SetTextureStageState(0, 32, 1), "stage state"},
        {scene.device->SetSamplerState(8, 1, 1), "sampler"},
        {scene.device->SetSamplerState(0, 16, 1), "sampler state"}, {scene.device->SetTexture(8, nullptr), "texture"},
        {scene.device->SetVertexShaderConstantF(255, constants[0], 2), "constants"},
        {scene.device->SetPixelShaderConstantF(0xFFFFFFFF, constants[0], 1), "constants"},
        {scene.device->SetFVF(0), "vertex format"}, {scene.device->SetRenderTarget(0, nullptr), "target"}};
    for (const auto& c : calls)
        EXPECT_EQ(c.result, D3DERR_INVALIDCALL) << c.name;
    // Invalid values don't have to draw anything useful, but must not crash the program.
    for (DWORD state = 0; state < 256; ++state)
        EXPECT_OK(scene.device->SetRenderState(state, 0x7FFFFFFF));
    // The loops stop at 31 and 15, directly below the indices that were refused above. All the odd
    // values stay set together until the square is drawn.
    for (DWORD state = 0; state < 32; ++state)
        EXPECT_OK(scene.device->SetTextureStageState(0, state, 0x7FFFFFFF));
    for (DWORD state = 0; state < 16; ++state)
        EXPECT_OK(scene.device->SetSamplerState(0, state, 0x7FFFFFFF));
    // The stored values take effect only when something is drawn, and a bound texture brings the
    // sampler states into play too. No pixel is compared, because the result isn't defined.
    auto texture = scene.CreateTexture(1, 1, {~0u});
    EXPECT_OK(scene.device->SetTexture(0, texture));
    scene.DrawQuad(0, 0, 4, 4);
}

TEST(Direct3D, ResetRestoresDefaultStatesAndKeepsResources) {
    Scene scene(16, 16);
    auto texture = scene.CreateTexture(1, 1, {0xFF00FF00});
    auto shader = scene.CreateVertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oD0, c0");
    const f32 white[4] = {1, 1, 1, 1};
    // These settings would be visible if they survived the reset. Without colour writes, the
    // squares below would be missing, and with the texture selected, the first square would be
    // green instead of red.
    scene.device->SetVertexShader(shader);
    scene.device->SetVertexShaderConstantF(0, white, 1);
    scene.device->SetTexture(0, texture);
    scene.device->SetRenderState(D3DRS_CULLMODE, D3DCULL_CW);
    scene.device->SetRenderState(D3DRS_COLORWRITEENABLE, 0);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);

    // A new width and another depth format make sure that the reset can't simply keep the old
    // buffers. The width is checked again in the image.
    scene.setup.BackBufferWidth = 24;
    scene.setup.AutoDepthStencilFormat = D3DFMT_D16;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1), D3DERR_INVALIDCALL) << "no vertex buffer is set";
    scene.Clear(0);
    scene.DrawQuad(0, 0, 8, 8, 0xFFFF0000);
    // The same texture object is bound again without being filled again, so the green pixel at (9,
    // 1) shows that its content outlived the reset.
    scene.device->SetTexture(0, texture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.DrawQuad(8, 0, 16, 8, 0xFFFF0000);
    scene.device->SetVertexShader(shader);
    // The viewport covers columns 16 to 23 and rows 8 to 15. It keeps the full-target drawing away
    // from the two squares, and the pixel (20, 12) lies inside it.
    D3DVIEWPORT9 part = {16, 8, 8, 8, 0, 1};
    scene.device->SetTexture(0, nullptr);
    scene.device->SetViewport(&part);
    // The red of these vertices can't reach the target, because the shader takes its colour from
    // c0 alone.
    scene.FillTarget(0xFFFF0000);
    Image image = scene.ReadPixels("reset");
    EXPECT_EQ(image.width, 24u);
    EXPECT_EQ(image.GetPixel(1, 1), 0xFFFF0000);
    EXPECT_EQ(image.GetPixel(9, 1), 0xFF00FF00);
    EXPECT_EQ(image.GetPixel(20, 12), 0u) << "constants are zero again";
}

TEST(Direct3D, ResetReportsAndKeepsUnreleasedResources) {
    Scene scene;
    Held<IDirect3DSurface9> target, back;
    EXPECT_OK(scene.device->CreateRenderTarget(4, 4, D3DFMT_A8R8G8B8, 0, 0, 0, target.Out(), nullptr));
    EXPECT_OK(scene.device->SetRenderTarget(0, target));
    scene.Clear(0xFF123456);
    // Capturing starts directly before the reset, so the message can't come from an earlier call.
    // The test still holds one render target here. Direct3D usually refuses to reset in this
    // situation, but this device must report the resource, succeed and keep the target's pixels.
    testing::internal::CaptureStderr();
    EXPECT_OK(scene.device->Reset(&scene.setup));
    EXPECT_NE(testing::internal::GetCapturedStderr().find("before the reset: 1"), std::string::npos);
    EXPECT_EQ(scene.ReadPixels(target).GetPixel(0, 0), 0xFF123456u);
}

TEST(Direct3D, SurvivesFailedReset) {
    Scene scene;
    // The exchange stores an impossible width in the setup and keeps the valid one for the second
    // reset.
    const u32 width = std::exchange(scene.setup.BackBufferWidth, 1'000'000);
    EXPECT_EQ(scene.device->Reset(&scene.setup), D3DERR_OUTOFVIDEOMEMORY);
    scene.AcceptPreviousErrors();
    // No valid reset has followed the failed one yet, so this covers a repaint that arrives in
    // between. It has no result to check and only has to return.
    HostD3dPresentAgain(scene.window);          // a dialog uncovers the window
    scene.setup.BackBufferWidth = width;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    scene.Clear(0xFF123456);
    EXPECT_EQ(scene.ReadPixels().GetPixel(0, 0), 0xFF123456u);
}

TEST(Direct3D, ReleasedTextureStaysBound) {
    Scene scene;
    {
        // The test's own reference ends with this block. From then on, only the binding in the
        // device can keep the texture alive for the drawing below.
        auto texture = scene.CreateTexture(1, 1, {0xFF00FF00});
        EXPECT_OK(scene.device->SetTexture(0, texture));
    }
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.DrawQuad(0, 0, 4, 4);
    EXPECT_EQ(scene.ReadPixels().GetPixel(1, 1), 0xFF00FF00);
    // A texture can even outlive its device.
    auto remainingTexture = scene.CreateTexture(1, 1, {0xFF0000FF});
    // Loading the texture first gives the device something of its own to give up when it is
    // released, while the pixels in memory must stay readable.
    remainingTexture->PreLoad();
    scene.device = nullptr;
    D3DLOCKED_RECT locked;
    // The test only reads, so the flag keeps the lock from marking the texture as changed.
    EXPECT_OK(remainingTexture->LockRect(0, &locked, nullptr, D3DLOCK_NO_DIRTY_UPDATE));
    EXPECT_EQ(*static_cast<u32*>(locked.pBits), 0xFF0000FF);
}

TEST(Direct3D, MultisamplingSmoothsEdges) {
    Scene scene(16, 16, 4);
    // A pixel on a slanted edge mixes black and white samples to grey. With a single sample, it is
    // one or the other, so the count must drop to 0. The slanted edges cross all 16 rows, which
    // leaves more than 10 grey pixels.
    auto countMixedPixels = [&](const char* name) {
        scene.Clear(0xFF000000);
        scene.DrawTriangles<ScreenVertex>({{0, 0}, {16, 0}, {3, 16}});
        u32 count = 0;
        for (u32 pixel : scene.ReadPixels(name).pixels)
            count += pixel != 0xFF000000 && pixel != ~0u;
        return count;
    };
    EXPECT_GT(countMixedPixels("samples"), 10u);
    scene.device->SetRenderState(D3DRS_MULTISAMPLEANTIALIAS, 0);
    EXPECT_EQ(countMixedPixels("samples-off"), 0u);
}

TEST(Direct3D, WireframeDrawsOnlyEdges) {
    Scene scene(16, 16);
    scene.device->SetRenderState(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
    scene.DrawTriangles<ScreenVertex>({{1, 1}, {14, 1}, {1, 14}});
    EXPECT_OK(scene.device->SetFVF(ScreenVertex::Format));
    // Three points in a strip make two lines, one along row 14 and one up column 15.
    const ScreenVertex lines[] = {{4, 14}, {15, 14}, {15, 5}};
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_LINESTRIP, 2, lines, sizeof(ScreenVertex)));
    Image image = scene.ReadPixels("lines");
    // The pixel (6, 1) is on the triangle's upper edge, and (4, 4) is inside the triangle, where a
    // filled one would have left its colour. The last two pixels are in the middle of the two
    // lines.
    EXPECT_NE(image.GetPixel(6, 1), 0u);
    EXPECT_EQ(image.GetPixel(4, 4), 0u);
    EXPECT_NE(image.GetPixel(9, 14), 0u);
    EXPECT_NE(image.GetPixel(15, 9), 0u);
}

namespace {

// Presents the back buffer and returns the window's content, which the software driver keeps after the swap.
Image PresentAndReadWindow(Scene& scene) {
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    // The size comes from the window and not from the scene, because the two differ in most
    // callers and the window can change during a test.
    HostRect client, insets;
    HostWindowGetClient(scene.window, client, insets);
    u32 width = u32(client.Width()), height = u32(client.Height());
    Image image = {width, height, std::vector<u32>(width * height)};
    std::vector<u32> bottomUpPixels(width * height);
    // Framebuffer 0 is the window's own one in OpenGL. Any other binding would read an offscreen
    // buffer and miss what presenting did.
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, 0);
    // This combination of format and type yields 0xAARRGGBB in each u32, the layout of
    // D3DFMT_A8R8G8B8, so the results compare directly with Direct3D colours.
    gl.ReadPixels(0, 0, GLsizei(width), GLsizei(height), GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, bottomUpPixels.data());
    // OpenGL returns the lowest row first. With a height of 64, row 0 of the image comes from row
    // 63 of the data.
    for (u32 y = 0; y < height; ++y)
        std::copy_n(bottomUpPixels.begin() + (height - 1 - y) * width, width, image.pixels.begin() + y * width);
    // The alpha value of a window has no meaning for the tests, so it is made opaque to match
    // colours such as 0xFF000080.
    for (u32& pixel : image.pixels)
        pixel |= 0xFF000000;
    return image;
}

}  // namespace

TEST(Direct3D, PresentsInWindowsAndFullScreen) {
    Scene scene(32, 16);
    auto drawBackBuffer = [&] {
        scene.Clear(0xFF000080);
        scene.DrawQuad(0, 0, 16, 8, 0xFFFF0000);
        scene.DrawQuad(0, 8, 16, 16, 0xFF808080);
    };
    drawBackBuffer();
    // The back buffer of 32 x 16 is stretched to 64 x 64, by 2 across and by 4 down. Window pixel
    // (5, 60) therefore shows (2, 15) in the grey square, and (60, 5) shows (30, 1) in the blue
    // background.
    Image image = PresentAndReadWindow(scene);
    image.Save("present");
    EXPECT_EQ(image.GetPixel(5, 5), 0xFFFF0000) << "the window is filled";
    EXPECT_EQ(image.GetPixel(5, 60), 0xFF808080);
    EXPECT_EQ(image.GetPixel(60, 5), 0xFF000080);
    HostRect rect = HostD3dPresentRect(scene.window);
    EXPECT_EQ(rect.right, 64);
    EXPECT_EQ(rect.bottom, 64);

    // Full screen keeps the ratio of 2 to 1. A width of 64 leaves a height of 32, so (64 - 32) / 2
    // = 16 rows stay black above and below.
    scene.setup.Windowed = 0;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    rect = HostD3dPresentRect(scene.window);
    EXPECT_EQ(rect.top, 16);
    EXPECT_EQ(rect.bottom, 48);
    for (bool usesGamma : {false, true}) {
        drawBackBuffer();
        D3DGAMMARAMP ramp;
        scene.device->GetGammaRamp(0, &ramp);
        // The neutral ramp maps 8 bits to 16 bits by the factor 257, as 255 * 257 = 65535. The
        // second round still sees it, since the first one sets the ramp unchanged.
        EXPECT_EQ(ramp.green[3], 257 * 3);
        // Without gamma, the loop condition is false at once and the ramp stays neutral. The
        // square root turns the grey value 128 into 255 * sqrt(128 / 255), about 181 or 0xB5,
        // while 0 and 255 stay as they are. That is why the red pixel is the same in both rounds.
        for (u32 i = 0; usesGamma && i < 256; ++i)
            ramp.red[i] = ramp.green[i] = ramp.blue[i] = u16(65535 * std::sqrt(i / 255.0));
        scene.device->SetGammaRamp(0, D3DSGR_NO_CALIBRATION, &ramp);
        image = PresentAndReadWindow(scene);
        image.Save(usesGamma ? "present-gamma" : "present-full");
        EXPECT_EQ(image.GetPixel(5, 5), 0xFF000000) << "a black bar";
        EXPECT_EQ(image.GetPixel(5, 60), 0xFF000000);
        EXPECT_EQ(image.GetPixel(5, 20), 0xFFFF0000);
        EXPECT_TRUE(IsNear(image.GetPixel(5, 44), usesGamma ? 0xFFB5B5B5 : 0xFF808080, 1));
        EXPECT_EQ(scene.ReadPixels().GetPixel(1, 15), 0xFF808080) << "the gamma ramp doesn't affect the back buffer";
        // Drawing still works after presenting.
        scene.DrawQuad(0, 0, 2, 2, 0xFF00FF00);
        EXPECT_EQ(scene.ReadPixels().GetPixel(1, 1), 0xFF00FF00);
    }
}

TEST(Direct3D, PresentsMultisampledFramesAtAnySize) {
    // In OpenGL, a single blit can't resolve samples and scale at the same time. A back buffer as
    // wide as the window and a narrower one are therefore separate cases.
    for (u32 width : {64u, 32u}) {
        Scene scene(width, 64, 4);
        scene.Clear(0xFF000080);
        scene.DrawQuad(0, 0, f32(width) / 2, 64, 0xFFFF0000);
        const Image image = PresentAndReadWindow(scene);
        // The red half ends at column 32 of the window for both widths, because 16 columns are
        // stretched to 32. Column 20 is left of this border and column 44 is right of it.
        EXPECT_EQ(image.GetPixel(20, 30), 0xFFFF0000) << width;
        EXPECT_EQ(image.GetPixel(44, 30), 0xFF000080) << width;
    }
}

TEST(Direct3D, PresentsAfterWindowChanges) {
    Scene scene(32, 32);
    auto expectCorrectFrame = [&](const char* state) {
        scene.Clear(0xFF000080);
        scene.DrawQuad(0, 0, 32, 16, 0xFFFF0000);
        // Drivers notice a new window size only when presenting, so present twice.
        EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
        Image image = PresentAndReadWindow(scene);
        EXPECT_EQ(image.GetPixel(2, 2), 0xFFFF0000) << state;
        // The position is measured from the lower right corner, so the check fits every window
        // size used below.
        EXPECT_EQ(image.GetPixel(image.width - 3, image.height - 3), 0xFF000080) << state;
    };
    expectCorrectFrame("initially");
    HostWindowSetClient(scene.window, {0, 0, 48, 24});
    EXPECT_EQ(HostD3dPresentRect(scene.window).right, 48);
    expectCorrectFrame("resized");
    HostWindowShow(scene.window, HostShow::Show);
    HostWindowShow(scene.window, HostShow::Minimise);
    // Presenting to a minimised window must report success, although nothing can be seen.
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    HostWindowShow(scene.window, HostShow::Restore);
    expectCorrectFrame("restored");

    HostWindowSetFullScreen(scene.window, 32, 32);
    HostMessagePeek();                                   // the desktop receives the change here
    scene.setup.Windowed = 0;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    HostRect rect = HostD3dPresentRect(scene.window);
    EXPECT_EQ(rect.Width(), rect.Height()) << "full screen keeps the proportions";
    // The size of 0 x 0 leaves full screen. The window changes back while messages are handled, so
    // the loop goes on for at most 5000 / 10 = 500 rounds. Running out of time doesn't fail here,
    // and the last frame check decides.
    HostWindowSetFullScreen(scene.window, 0, 0);
    for (u32 ms = 0; ms < 5000 && HostD3dPresentRect(scene.window).right != 48; ms += 10) {
        HostMessagePeek();
        HostSleep(10);
    }
    scene.setup.Windowed = 1;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    expectCorrectFrame("after full screen");
}

// Like the start window, which covers the game's window until the first frame is ready.
TEST(Direct3D, KeepsDrawingAfterAPaintedWindowIsDestroyed) {
    Scene scene;
    HostWindow* paintedWindow =
        HostWindowCreate({"Painted", u"Painted", {0, 0, 4, 2}, HostStyleFrame, nullptr, nullptr});
    HostWindowShow(paintedWindow, HostShow::Show);
    // The picture has 4 x 2 pixels of 3 bytes. The temporary array exists only until the end of
    // this statement, so the pointer is valid just for the call.
    HostWindowPaint(paintedWindow, std::array<u8, 4 * 2 * 3>().data(), 4, 2);
    scene.Clear(0xFF112233);
    EXPECT_EQ(scene.ReadPixels().GetPixel(3, 3), 0xFF112233);
    HostWindowDestroy(paintedWindow);
    // A different colour than before makes sure that the second check can't pass with pixels left
    // over from the first.
    scene.Clear(0xFF445566);
    EXPECT_EQ(scene.ReadPixels().GetPixel(3, 3), 0xFF445566);
}

TEST(Direct3D, SurvivesDestructionOfItsWindow) {
    Scene scene;
    scene.Clear(0xFF112233);
    HostWindowDestroy(scene.window);
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(scene.ReadPixels().GetPixel(3, 3), 0xFF112233);
    // The reset learns about the new window through hDeviceWindow, so the setup has to be updated
    // first. Storing it in the scene also replaces the pointer to the destroyed window.
    scene.window = HostWindowCreate({"Scene", u"Scene", {0, 0, 32, 32}, HostStyleGpu, nullptr, nullptr});
    scene.setup.hDeviceWindow = scene.window;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    scene.Clear(0xFF445566);
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(scene.ReadPixels().GetPixel(3, 3), 0xFF445566);
}

TEST(Direct3D, LimitsFrameRateToRefreshRate) {
    Scene scene;
    HostWindowShow(scene.window, HostShow::Show);
    constexpr u32 frameCount = 30;
    // The first frame doesn't wait, and another one can come earlier to catch up.
    constexpr f64 minSeconds = (frameCount - 2) / 60.0;
    const auto measureFrames = [&] {
        const auto start = std::chrono::steady_clock::now();
        for (u32 i = 0; i < frameCount; ++i) {
            HostMessagePeek();                           // SDL only learns here that the window is visible
            EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
        }
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    };
    // Starting at the limit makes the loop run at least once. It ends with the first fast attempt,
    // so a busy computer gets up to 20 chances to show that presenting doesn't wait.
    f64 shortestTime = minSeconds;
    for (u32 attempt = 0; attempt < 20 && shortestTime >= minSeconds; ++attempt)
        shortestTime = std::min(shortestTime, measureFrames());
    EXPECT_LT(shortestTime, minSeconds) << "without waiting";

    // The device takes the interval from the setup, so the change has no effect before the reset.
    // 30 frames must then take at least 28 / 60, about 0.47 seconds.
    scene.setup.PresentationInterval = D3DPRESENT_INTERVAL_ONE;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    // Without a screen, the driver accepts the setting, but doesn't wait.
    if (std::string(std::getenv("SDL_VIDEODRIVER")) != "offscreen") {
        EXPECT_GE(measureFrames(), minSeconds);
    }
}

TEST(Direct3D, DevicesAreIndependent) {
    Scene firstScene, secondScene;
    auto texture = firstScene.CreateTexture(1, 1, {0xFF00FF00});
    firstScene.device->SetTexture(0, texture);
    firstScene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    // The calls alternate between the devices on purpose. If the second one used the texture or
    // stage state of the first, its square would be green instead of red.
    secondScene.Clear(0xFF0000FF);
    firstScene.DrawQuad(0, 0, 16, 16);
    secondScene.DrawQuad(0, 0, 4, 4, 0xFFFF0000);
    EXPECT_EQ(firstScene.ReadPixels().GetPixel(1, 1), 0xFF00FF00);
    EXPECT_EQ(secondScene.ReadPixels().GetPixel(1, 1), 0xFFFF0000);
    EXPECT_EQ(secondScene.ReadPixels().GetPixel(9, 9), 0xFF0000FF);
}

TEST(Direct3D, SimulatedFailuresAreReturned) {
    Scene scene;
    // The last argument is the number of calls that fail. Two calls of Present return the error
    // and the third succeeds again.
    HostD3dFail("Present", D3DERR_DEVICELOST, 2);
    HostD3dFail("DrawPrimitiveUP", D3DERR_DRIVERINTERNALERROR, 1);
    EXPECT_EQ(scene.device->Present(nullptr, nullptr, nullptr, nullptr), D3DERR_DEVICELOST);
    EXPECT_EQ(scene.device->Present(nullptr, nullptr, nullptr, nullptr), D3DERR_DEVICELOST);
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    EXPECT_OK(scene.device->Reset(&scene.setup));
    const ScreenVertex vertices[3] = {{0, 0}, {8, 0}, {0, 8}};
    EXPECT_OK(scene.device->SetFVF(ScreenVertex::Format));
    EXPECT_EQ(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, vertices, sizeof(ScreenVertex)),
              D3DERR_DRIVERINTERNALERROR);
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, vertices, sizeof(ScreenVertex)));
}

TEST(Direct3D, LoadsCompiledProgramsFromDisk) {
    TestCache cache;
    // Each run creates a new scene, so its programs come from the file or are compiled. The
    // counter continues across runs, so the result is the difference between its values at the
    // start and the end.
    auto countCompiledPrograms = [](const char* name) {
        u32 countBefore = HostD3dProgramsCompiled();
        Scene scene;
        auto texture = scene.CreateTexture(1, 1, {0xFF808080});
        auto vertex =
            scene.CreateVertexShader("vs_1_1\ndcl_position v0\nm4x4 oPos, v0, c0\nmov oT0, v0\nmov oFog, c4.x");
        auto pixel = scene.CreatePixelShader("ps_1_1\ntex t0\nadd r0, t0, c0");
        // The first four rows are the identity matrix in c0 to c3, and the fifth sets the fog
        // value c4.x to 1. Adding 0.25 to red turns 0x80 into 0xC0 in the picture.
        const f32 matrix[5][4] = {{1}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}, {1}}, add[4] = {0.25f};
        scene.device->SetVertexShaderConstantF(0, matrix[0], 5);
        scene.device->SetPixelShaderConstantF(0, add, 1);
        scene.device->SetTexture(0, texture);
        scene.device->SetVertexShader(vertex);
        scene.device->SetPixelShader(pixel);
        u32 countAfterLoading = HostD3dProgramsCompiled();
        scene.FillTarget();
        EXPECT_EQ(HostD3dProgramsCompiled(), countAfterLoading) << "creating a shader also compiles its programs";
        EXPECT_TRUE(IsNear(scene.ReadPixels(name).GetPixel(5, 5), 0xFFC08080));
        // Without a pixel shader, the texture stages colour the square, so the file also has to
        // hold programs that no shader creation asked for.
        scene.device->SetPixelShader(nullptr);
        scene.DrawQuad(0, 0, 4, 4);
        return HostD3dProgramsCompiled() - countBefore;
    };
    std::string file = cache.folder.native + "/tolvane/programs";
    u32 fullCount = countCompiledPrograms("compiled");
    EXPECT_GT(fullCount, 3u);
    EXPECT_EQ(countCompiledPrograms("from-disk"), 0u);

    // In a corrupt file, the programs behind the error are lost. They are compiled and stored again.
    auto size = std::filesystem::file_size(file);
    // Losing the last 10 bytes destroys only the final entry, which is why exactly one program is
    // compiled again.
    std::filesystem::resize_file(file, size - 10);
    EXPECT_EQ(countCompiledPrograms(nullptr), 1u);
    EXPECT_EQ(countCompiledPrograms(nullptr), 0u);
    // Opening for reading and writing keeps the content, whereas writing alone would empty the
    // file. The temporary stream is closed at the end of the statement, before the next run reads
    // the file. How many entries follow the damage isn't fixed, so the check only asks for more
    // than none.
    std::fstream(file, std::ios::in | std::ios::out | std::ios::binary)
        .seekp(std::streamoff(size / 2))
        .write("damage", 6);
    EXPECT_GT(countCompiledPrograms(nullptr), 0u);
    EXPECT_EQ(countCompiledPrograms(nullptr), 0u);
    std::ofstream(file, std::ios::trunc) << "something else";
    EXPECT_EQ(countCompiledPrograms(nullptr), fullCount);
    EXPECT_EQ(countCompiledPrograms(nullptr), 0u);
}

TEST(Direct3D, StateChangesNeedNoNewPrograms) {
    TestCache cache;
    Scene scene;
    auto texture = scene.CreateTexture(1, 1, {0xFF00FF00});
    auto vertex =
        scene.CreateVertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oD0, c0\nmov oT0, v0\nmov oFog, c0.x");
    auto pixel = scene.CreatePixelShader("ps_1_1\ntex t0\nadd r0, t0, v0");
    scene.device->SetVertexShader(vertex);
    for (IDirect3DPixelShader9* shader : {static_cast<IDirect3DPixelShader9*>(nullptr), pixel.object}) {
        scene.device->SetPixelShader(shader);
        scene.device->SetTexture(0, texture);
        scene.device->SetRenderState(D3DRS_ALPHATESTENABLE, 1);
        scene.device->SetRenderState(D3DRS_ALPHAFUNC, D3DCMP_GREATER);
        scene.FillTarget();
        // The first drawing may still compile something, so the counter is read after it.
        // Everything that changes below must work with the same programs.
        u32 compiled = HostD3dProgramsCompiled();
        // Each round changes fog, alpha reference, comparison and texture together: first 17, not
        // equal and no texture, then 0, less and the green texture.
        for (DWORD fog : {1, 0}) {
            scene.device->SetRenderState(D3DRS_FOGENABLE, fog);
            scene.device->SetRenderState(D3DRS_ALPHAREF, 17 * fog);
            scene.device->SetRenderState(D3DRS_ALPHAFUNC, fog ? D3DCMP_NOTEQUAL : D3DCMP_LESS);
            scene.device->SetTexture(0, fog ? nullptr : texture.object);     // as if it weren't loaded yet
            scene.FillTarget();
        }
        EXPECT_EQ(HostD3dProgramsCompiled(), compiled) << (shader ? "pixel shader" : "texture stages");
    }
}

TEST(Direct3D, PrepareCompilesWithoutDrawing) {
    TestCache cache;
    Scene scene;
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    auto vertex = scene.CreateVertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oT0, v0");
    HostD3dPrepare(scene.device);
    for (u32 pixel : scene.ReadPixels().pixels)
        ASSERT_EQ(pixel, 0u);
    // The counter is read after preparing and before the first real drawing, so any program
    // missing from the preparation shows up as a difference.
    u32 compiled = HostD3dProgramsCompiled();
    auto texture = scene.CreateTexture(1, 1, {0xFF00FF00});
    scene.device->SetTexture(0, texture);
    scene.device->SetVertexShader(vertex);
    scene.FillTarget();
    EXPECT_EQ(HostD3dProgramsCompiled(), compiled);
    EXPECT_EQ(scene.ReadPixels().GetPixel(1, 1), 0xFF00FF00);
}
