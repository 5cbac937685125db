#include "Host/Direct3D/Adapter.h"
#include "Host/HostThread.h"
#include "Tests/Host/Direct3D/Scene.h"
#include "Tests/Host/Direct3D/TestCache.h"

#include <cmath>

TEST(Direct3D, TheAdapterAnswersAsTheEngineExpects) {
    Held<IDirect3D9> direct3d = Direct3DCreate9(D3D_SDK_VERSION);
    ASSERT_NE(direct3d.object, nullptr);
    EXPECT_EQ(direct3d->GetAdapterCount(), 1u);
    D3DCAPS9 caps;
    EXPECT_OK(direct3d->GetDeviceCaps(0, D3DDEVTYPE_HAL, &caps));
    EXPECT_EQ(direct3d->GetDeviceCaps(0, D3DDEVTYPE_REF, &caps), D3DERR_NOTAVAILABLE);
    EXPECT_EQ(caps.Caps2, 0x20020000u);
    EXPECT_EQ(caps.DevCaps, 0x00190000u);
    EXPECT_EQ(caps.TextureCaps, 0x00014C05u);
    EXPECT_EQ(caps.TextureFilterCaps | D3DPTFILTERCAPS_MINFANISOTROPIC, 0x03030700u);     // which software goes without
    EXPECT_EQ(caps.CubeTextureFilterCaps, 0x03030300u);
    D3DADAPTER_IDENTIFIER9 identifier;
    EXPECT_OK(direct3d->GetAdapterIdentifier(0, 0, &identifier));
    EXPECT_EQ(identifier.VendorId, 0x10DEu);
    EXPECT_NE(identifier.Description[0], 0);
    EXPECT_EQ(direct3d->GetAdapterIdentifier(1, 0, &identifier), D3DERR_INVALIDCALL);

    bool found = false;
    UINT modes = direct3d->GetAdapterModeCount(0, D3DFMT_X8R8G8B8);
    D3DDISPLAYMODE mode, last = {};
    for (UINT i = 0; i < modes; ++i) {
        EXPECT_OK(direct3d->EnumAdapterModes(0, D3DFMT_X8R8G8B8, i, &mode));
        found = found || (mode.Width == 800 && mode.Height == 600);
        EXPECT_TRUE(mode.Width > last.Width || (mode.Width == last.Width && mode.Height > last.Height));
        EXPECT_EQ(mode.RefreshRate, 60u);
        last = mode;
    }
    EXPECT_TRUE(found);
    EXPECT_EQ(direct3d->EnumAdapterModes(0, D3DFMT_X8R8G8B8, modes, &mode), D3DERR_INVALIDCALL);
    EXPECT_EQ(direct3d->GetAdapterModeCount(0, D3DFMT_R5G6B5), 0u);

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
    EXPECT_EQ(direct3d->CheckDeviceMultiSampleType(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, 0, 1, nullptr),
              D3DERR_NOTAVAILABLE);
    EXPECT_EQ(Direct3DCreate9(31), nullptr);
}

TEST(Direct3D, TheFirstPictureFitsTheScreen) {
    const struct {
        AdapterSize desktop, card, processor;
        f64 scale = 1;
    } cases[] = {
        {{1024, 768}, {1024, 768}, {1024, 768}},   {{1366, 768}, {1366, 768}, {1280, 720}},
        {{1920, 1080}, {1920, 1080}, {1280, 720}}, {{1920, 1200}, {1920, 1200}, {1216, 760}},
        {{3840, 2160}, {1920, 1080}, {1280, 720}}, {{5120, 1440}, {5120, 1440}, {2136, 601}},
        {{640, 480}, {640, 480}, {640, 480}},      {{2880, 1800}, {2880, 1800}, {1216, 760}},
        {{2880, 1800}, {1440, 900}, {1216, 760}, 2}, {{1920, 1080}, {1920, 1080}, {1280, 720}, 2},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(AdapterDefaultSize(c.desktop, c.scale, false), c.card) << c.desktop.width;
        EXPECT_EQ(AdapterDefaultSize(c.desktop, c.scale, true), c.processor) << c.desktop.width;
    }
}

TEST(Direct3D, CreationRefusesWhatItCannotDo) {
    Scene scene;
    IDirect3DDevice9* device = nullptr;
    auto create = [&](D3DDEVTYPE type, HWND window, auto change) {
        D3DPRESENT_PARAMETERS setup = scene.setup;
        setup.hDeviceWindow = window;
        change(setup);
        return scene.direct3d->CreateDevice(0, type, window, 0, &setup, &device);
    };
    EXPECT_EQ(create(D3DDEVTYPE_HAL, nullptr, [](auto&) {}), D3DERR_INVALIDCALL);
    EXPECT_EQ(create(D3DDEVTYPE_REF, scene.window, [](auto&) {}), D3DERR_NOTAVAILABLE);
    EXPECT_EQ(create(D3DDEVTYPE_HAL, scene.window, [](auto& setup) { setup.BackBufferWidth = 0; }),
              D3DERR_INVALIDCALL);
    EXPECT_EQ(create(D3DDEVTYPE_HAL, scene.window, [](auto& setup) { setup.MultiSampleType = 3; }),
              D3DERR_NOTAVAILABLE);
    EXPECT_EQ(device, nullptr);

    const f32 constants[2][4] = {};
    struct { HRESULT result; const char* what; } refused[] = {
        {scene.device->SetRenderState(256, 0), "render state"},
        {scene.device->SetTextureStageState(8, D3DTSS_COLOROP, 1), "stage"},
        {scene.device->SetTextureStageState(0, 32, 1), "stage state"},
        {scene.device->SetSamplerState(8, 1, 1), "sampler"},
        {scene.device->SetSamplerState(0, 16, 1), "sampler state"}, {scene.device->SetTexture(8, nullptr), "texture"},
        {scene.device->SetVertexShaderConstantF(255, constants[0], 2), "constants"},
        {scene.device->SetPixelShaderConstantF(0xFFFFFFFF, constants[0], 1), "constants"},
        {scene.device->SetFVF(0), "vertex format"}, {scene.device->SetRenderTarget(0, nullptr), "target"}};
    for (const auto& c : refused)
        EXPECT_EQ(c.result, D3DERR_INVALIDCALL) << c.what;
    // Values that no state has draw something, and don't end anything.
    for (DWORD state = 0; state < 256; ++state)
        EXPECT_OK(scene.device->SetRenderState(state, 0x7FFFFFFF));
    for (DWORD state = 0; state < 32; ++state)
        EXPECT_OK(scene.device->SetTextureStageState(0, state, 0x7FFFFFFF));
    for (DWORD state = 0; state < 16; ++state)
        EXPECT_OK(scene.device->SetSamplerState(0, state, 0x7FFFFFFF));
    auto texture = scene.Texture(1, 1, {~0u});
    EXPECT_OK(scene.device->SetTexture(0, texture));
    scene.Quad(0, 0, 4, 4);
}

TEST(Direct3D, ResetGivesDefaultsAndKeepsContent) {
    Scene scene(16, 16);
    auto texture = scene.Texture(1, 1, {0xFF00FF00});
    auto shader = scene.VertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oD0, c0");
    const f32 white[4] = {1, 1, 1, 1};
    scene.device->SetVertexShader(shader);
    scene.device->SetVertexShaderConstantF(0, white, 1);
    scene.device->SetTexture(0, texture);
    scene.device->SetRenderState(D3DRS_CULLMODE, D3DCULL_CW);
    scene.device->SetRenderState(D3DRS_COLORWRITEENABLE, 0);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);

    scene.setup.BackBufferWidth = 24;
    scene.setup.AutoDepthStencilFormat = D3DFMT_D16;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    EXPECT_EQ(scene.device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1), D3DERR_INVALIDCALL) << "nothing is bound";
    scene.Clear(0);
    scene.Quad(0, 0, 8, 8, 0xFFFF0000);
    scene.device->SetTexture(0, texture);
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.Quad(8, 0, 16, 8, 0xFFFF0000);
    scene.device->SetVertexShader(shader);
    D3DVIEWPORT9 part = {16, 8, 8, 8, 0, 1};
    scene.device->SetTexture(0, nullptr);
    scene.device->SetViewport(&part);
    scene.Cover(0xFFFF0000);
    Picture picture = scene.Read("reset");
    EXPECT_EQ(picture.width, 24u);
    EXPECT_EQ(picture.At(1, 1), 0xFFFF0000);
    EXPECT_EQ(picture.At(9, 1), 0xFF00FF00);
    EXPECT_EQ(picture.At(20, 12), 0u) << "constants are zero again";
}

TEST(Direct3D, WhatAResetShouldHaveTakenIsReportedAndKept) {
    Scene scene;
    Held<IDirect3DSurface9> target, back;
    EXPECT_OK(scene.device->CreateRenderTarget(4, 4, D3DFMT_A8R8G8B8, 0, 0, 0, target.Out(), nullptr));
    EXPECT_OK(scene.device->SetRenderTarget(0, target));
    scene.Clear(0xFF123456);
    testing::internal::CaptureStderr();
    EXPECT_OK(scene.device->Reset(&scene.setup));
    EXPECT_NE(testing::internal::GetCapturedStderr().find("before the reset: 1"), std::string::npos);
    EXPECT_EQ(scene.Read(target).At(0, 0), 0xFF123456u);
}

TEST(Direct3D, BoundObjectsLiveUntilTheyAreReplaced) {
    Scene scene;
    {
        auto texture = scene.Texture(1, 1, {0xFF00FF00});
        EXPECT_OK(scene.device->SetTexture(0, texture));
    }
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    scene.Quad(0, 0, 4, 4);
    EXPECT_EQ(scene.Read().At(1, 1), 0xFF00FF00);
    // A texture may even outlive its device.
    auto orphan = scene.Texture(1, 1, {0xFF0000FF});
    orphan->PreLoad();
    scene.device = nullptr;
    D3DLOCKED_RECT locked;
    EXPECT_OK(orphan->LockRect(0, &locked, nullptr, D3DLOCK_NO_DIRTY_UPDATE));
    EXPECT_EQ(*static_cast<u32*>(locked.pBits), 0xFF0000FF);
}

TEST(Direct3D, EdgesAreSmoothWithSeveralSamples) {
    Scene scene(16, 16, 4);
    auto mixed = [&](const char* name) {
        scene.Clear(0xFF000000);
        scene.Triangles<ScreenVertex>({{0, 0}, {16, 0}, {3, 16}});
        u32 count = 0;
        for (u32 pixel : scene.Read(name).pixels)
            count += pixel != 0xFF000000 && pixel != ~0u;
        return count;
    };
    EXPECT_GT(mixed("samples"), 10u);
    scene.device->SetRenderState(D3DRS_MULTISAMPLEANTIALIAS, 0);
    EXPECT_EQ(mixed("samples-off"), 0u);
}

TEST(Direct3D, WireframeDrawsEdges) {
    Scene scene(16, 16);
    scene.device->SetRenderState(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
    scene.Triangles<ScreenVertex>({{1, 1}, {14, 1}, {1, 14}});
    EXPECT_OK(scene.device->SetFVF(ScreenVertex::Format));
    const ScreenVertex lines[] = {{4, 14}, {15, 14}, {15, 5}};
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_LINESTRIP, 2, lines, sizeof(ScreenVertex)));
    Picture picture = scene.Read("lines");
    EXPECT_NE(picture.At(6, 1), 0u);
    EXPECT_EQ(picture.At(4, 4), 0u);
    EXPECT_NE(picture.At(9, 14), 0u);
    EXPECT_NE(picture.At(15, 9), 0u);
}

namespace {

// What the window shows. The buffer keeps its content after the swap with the software renderer.
Picture Window(Scene& scene) {
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    HostRect client, insets;
    HostWindowGetClient(scene.window, client, insets);
    u32 width = u32(client.Width()), height = u32(client.Height());
    Picture picture = {width, height, std::vector<u32>(width * height)};
    std::vector<u32> rows(width * height);
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, 0);
    gl.ReadPixels(0, 0, GLsizei(width), GLsizei(height), GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, rows.data());
    for (u32 y = 0; y < height; ++y)
        std::copy_n(rows.begin() + (height - 1 - y) * width, width, picture.pixels.begin() + y * width);
    for (u32& pixel : picture.pixels)
        pixel |= 0xFF000000;
    return picture;
}

}  // namespace

TEST(Direct3D, PresentsUprightAndInProportion) {
    Scene scene(32, 16);
    auto draw = [&] {
        scene.Clear(0xFF000080);
        scene.Quad(0, 0, 16, 8, 0xFFFF0000);
        scene.Quad(0, 8, 16, 16, 0xFF808080);
    };
    draw();
    Picture picture = Window(scene);
    picture.Save("present");
    EXPECT_EQ(picture.At(5, 5), 0xFFFF0000) << "over the whole window";
    EXPECT_EQ(picture.At(5, 60), 0xFF808080);
    EXPECT_EQ(picture.At(60, 5), 0xFF000080);
    HostRect rect = HostD3dPresentRect(scene.window);
    EXPECT_EQ(rect.right, 64);
    EXPECT_EQ(rect.bottom, 64);

    scene.setup.Windowed = 0;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    rect = HostD3dPresentRect(scene.window);
    EXPECT_EQ(rect.top, 16);
    EXPECT_EQ(rect.bottom, 48);
    for (bool gamma : {false, true}) {
        draw();
        D3DGAMMARAMP ramp;
        scene.device->GetGammaRamp(0, &ramp);
        EXPECT_EQ(ramp.green[3], 257 * 3);
        for (u32 i = 0; gamma && i < 256; ++i)
            ramp.red[i] = ramp.green[i] = ramp.blue[i] = u16(65535 * std::sqrt(i / 255.0));
        scene.device->SetGammaRamp(0, D3DSGR_NO_CALIBRATION, &ramp);
        picture = Window(scene);
        picture.Save(gamma ? "present-gamma" : "present-full");
        EXPECT_EQ(picture.At(5, 5), 0xFF000000) << "a black bar";
        EXPECT_EQ(picture.At(5, 60), 0xFF000000);
        EXPECT_EQ(picture.At(5, 20), 0xFFFF0000);
        EXPECT_TRUE(Near(picture.At(5, 44), gamma ? 0xFFB5B5B5 : 0xFF808080, 1));
        EXPECT_EQ(scene.Read().At(1, 15), 0xFF808080) << "the ramp never shows in what is read back";
        // Drawing goes on as if nothing had happened.
        scene.Quad(0, 0, 2, 2, 0xFF00FF00);
        EXPECT_EQ(scene.Read().At(1, 1), 0xFF00FF00);
    }
}

TEST(Direct3D, PresentsSmoothEdgesAtAnySize) {
    for (u32 width : {64u, 32u}) {
        Scene scene(width, 64, 4);
        scene.Clear(0xFF000080);
        scene.Quad(0, 0, f32(width) / 2, 64, 0xFFFF0000);
        const Picture picture = Window(scene);
        EXPECT_EQ(picture.At(20, 30), 0xFFFF0000) << width;
        EXPECT_EQ(picture.At(44, 30), 0xFF000080) << width;
    }
}

TEST(Direct3D, FollowsWhatHappensToItsWindow) {
    Scene scene(32, 32);
    auto shows = [&](const char* what) {
        scene.Clear(0xFF000080);
        scene.Quad(0, 0, 32, 16, 0xFFFF0000);
        EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));    // drivers learn of a new size here
        Picture picture = Window(scene);
        EXPECT_EQ(picture.At(2, 2), 0xFFFF0000) << what;
        EXPECT_EQ(picture.At(picture.width - 3, picture.height - 3), 0xFF000080) << what;
    };
    shows("as made");
    HostWindowSetClient(scene.window, {0, 0, 48, 24});
    EXPECT_EQ(HostD3dPresentRect(scene.window).right, 48);
    shows("smaller");
    HostWindowShow(scene.window, HostShow::Show);
    HostWindowShow(scene.window, HostShow::Minimise);
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    HostWindowShow(scene.window, HostShow::Restore);
    shows("back on the screen");

    HostWindowSetFullScreen(scene.window, 32, 32);
    HostMessagePeek();                                  // the desktop hears of it
    scene.setup.Windowed = 0;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    HostRect rect = HostD3dPresentRect(scene.window);
    EXPECT_EQ(rect.Width(), rect.Height()) << "full screen keeps the proportions";
    HostWindowSetFullScreen(scene.window, 0, 0);
    for (u32 ms = 0; ms < 5000 && HostD3dPresentRect(scene.window).right != 48; ms += 10) {
        HostMessagePeek();
        HostSleep(10);
    }
    scene.setup.Windowed = 1;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    shows("a window again");
}

// As the start window, which lies over the game's until that has its first picture.
TEST(Direct3D, DrawsOnWhenAWindowThatWasPaintedHasGone) {
    Scene scene;
    HostWindow* painted = HostWindowCreate({"Painted", u"Painted", {0, 0, 4, 2}, HostStyleFrame, nullptr, nullptr});
    HostWindowShow(painted, HostShow::Show);
    HostWindowPaint(painted, std::array<u8, 4 * 2 * 3>().data(), 4, 2);
    scene.Clear(0xFF112233);
    EXPECT_EQ(scene.Read().At(3, 3), 0xFF112233);
    HostWindowDestroy(painted);
    scene.Clear(0xFF445566);
    EXPECT_EQ(scene.Read().At(3, 3), 0xFF445566);
}

TEST(Direct3D, SurvivesItsWindow) {
    Scene scene;
    scene.Clear(0xFF112233);
    HostWindowDestroy(scene.window);
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(scene.Read().At(3, 3), 0xFF112233);
    scene.window = HostWindowCreate({"Scene", u"Scene", {0, 0, 32, 32}, HostStyleGpu, nullptr, nullptr});
    scene.setup.hDeviceWindow = scene.window;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    scene.Clear(0xFF445566);
    EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(scene.Read().At(3, 3), 0xFF445566);
}

TEST(Direct3D, MakesNoMorePicturesThanTheScreenShows) {
    Scene scene;
    HostWindowShow(scene.window, HostShow::Show);
    constexpr u32 pictures = 30;
    constexpr f64 time = (pictures - 2) / 60.0;      // one comes at once, and one may be made up for
    const auto seconds = [&] {
        const auto start = std::chrono::steady_clock::now();
        for (u32 i = 0; i < pictures; ++i) {
            HostMessagePeek();                           // only so does SDL learn that the window is seen
            EXPECT_OK(scene.device->Present(nullptr, nullptr, nullptr, nullptr));
        }
        return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    };
    f64 quickest = time;
    for (u32 tries = 0; tries < 20 && quickest >= time; ++tries)
        quickest = std::min(quickest, seconds());
    EXPECT_LT(quickest, time) << "unless it is asked to wait";

    scene.setup.PresentationInterval = D3DPRESENT_INTERVAL_ONE;
    EXPECT_OK(scene.device->Reset(&scene.setup));
    // Without a screen, the driver says that it waits.
    if (std::string(std::getenv("SDL_VIDEODRIVER")) != "offscreen") {
        EXPECT_GE(seconds(), time);
    }
}

TEST(Direct3D, TwoDevicesDontMix) {
    Scene a, b;
    auto texture = a.Texture(1, 1, {0xFF00FF00});
    a.device->SetTexture(0, texture);
    a.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    b.Clear(0xFF0000FF);
    a.Quad(0, 0, 16, 16);
    b.Quad(0, 0, 4, 4, 0xFFFF0000);
    EXPECT_EQ(a.Read().At(1, 1), 0xFF00FF00);
    EXPECT_EQ(b.Read().At(1, 1), 0xFFFF0000);
    EXPECT_EQ(b.Read().At(9, 9), 0xFF0000FF);
}

TEST(Direct3D, FailsWhenATestAsksForIt) {
    Scene scene;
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

TEST(Direct3D, TheSecondStartCompilesNothing) {
    TestCache cache;
    auto start = [](const char* name) {
        u32 before = HostD3dProgramsCompiled();
        Scene scene;
        auto texture = scene.Texture(1, 1, {0xFF808080});
        auto vertex = scene.VertexShader("vs_1_1\ndcl_position v0\nm4x4 oPos, v0, c0\nmov oT0, v0\nmov oFog, c4.x");
        auto pixel = scene.PixelShader("ps_1_1\ntex t0\nadd r0, t0, c0");
        const f32 matrix[5][4] = {{1}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}, {1}}, add[4] = {0.25f};
        scene.device->SetVertexShaderConstantF(0, matrix[0], 5);
        scene.device->SetPixelShaderConstantF(0, add, 1);
        scene.device->SetTexture(0, texture);
        scene.device->SetVertexShader(vertex);
        scene.device->SetPixelShader(pixel);
        u32 loaded = HostD3dProgramsCompiled();
        scene.Cover();
        EXPECT_EQ(HostD3dProgramsCompiled(), loaded) << "a shader's programs are made with it";
        EXPECT_TRUE(Near(scene.Read(name).At(5, 5), 0xFFC08080));
        scene.device->SetPixelShader(nullptr);
        scene.Quad(0, 0, 4, 4);
        return HostD3dProgramsCompiled() - before;
    };
    std::string file = cache.folder.native + "/tolvane/programs";
    u32 first = start("compiled");
    EXPECT_GT(first, 3u);
    EXPECT_EQ(start("from-disk"), 0u);

    // A file that was cut short or changed loses what is behind the damage, and mends itself.
    auto size = std::filesystem::file_size(file);
    std::filesystem::resize_file(file, size - 10);
    EXPECT_EQ(start(nullptr), 1u);
    EXPECT_EQ(start(nullptr), 0u);
    std::fstream(file, std::ios::in | std::ios::out | std::ios::binary)
        .seekp(std::streamoff(size / 2))
        .write("damage", 6);
    EXPECT_GT(start(nullptr), 0u);
    EXPECT_EQ(start(nullptr), 0u);
    std::ofstream(file, std::ios::trunc) << "something else";
    EXPECT_EQ(start(nullptr), first);
    EXPECT_EQ(start(nullptr), 0u);
}

TEST(Direct3D, ChangesInPlayNeedNoNewPrograms) {
    TestCache cache;
    Scene scene;
    auto texture = scene.Texture(1, 1, {0xFF00FF00});
    auto vertex =
        scene.VertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oD0, c0\nmov oT0, v0\nmov oFog, c0.x");
    auto pixel = scene.PixelShader("ps_1_1\ntex t0\nadd r0, t0, v0");
    scene.device->SetVertexShader(vertex);
    for (IDirect3DPixelShader9* shader : {static_cast<IDirect3DPixelShader9*>(nullptr), pixel.object}) {
        scene.device->SetPixelShader(shader);
        scene.device->SetTexture(0, texture);
        scene.device->SetRenderState(D3DRS_ALPHATESTENABLE, 1);
        scene.device->SetRenderState(D3DRS_ALPHAFUNC, D3DCMP_GREATER);
        scene.Cover();
        u32 compiled = HostD3dProgramsCompiled();
        for (DWORD fog : {1, 0}) {
            scene.device->SetRenderState(D3DRS_FOGENABLE, fog);
            scene.device->SetRenderState(D3DRS_ALPHAREF, 17 * fog);
            scene.device->SetRenderState(D3DRS_ALPHAFUNC, fog ? D3DCMP_NOTEQUAL : D3DCMP_LESS);
            scene.device->SetTexture(0, fog ? nullptr : texture.object);     // not loaded yet
            scene.Cover();
        }
        EXPECT_EQ(HostD3dProgramsCompiled(), compiled) << (shader ? "pixel shader" : "texture stages");
    }
}

TEST(Direct3D, PreparingDrawsNothing) {
    TestCache cache;
    Scene scene;
    scene.device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    auto vertex = scene.VertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oT0, v0");
    HostD3dPrepare(scene.device);
    for (u32 pixel : scene.Read().pixels)
        ASSERT_EQ(pixel, 0u);
    u32 compiled = HostD3dProgramsCompiled();
    auto texture = scene.Texture(1, 1, {0xFF00FF00});
    scene.device->SetTexture(0, texture);
    scene.device->SetVertexShader(vertex);
    scene.Cover();
    EXPECT_EQ(HostD3dProgramsCompiled(), compiled);
    EXPECT_EQ(scene.Read().At(1, 1), 0xFF00FF00);
}
