#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrPerf.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostClock.h"
#include "Host/HostInput.h"
#include "Host/HostThread.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/HostTestWindow.h"

#include <malloc.h>

#include <functional>
#include <thread>

// The device through all that can happen to it: the picture is whole again each time.

class Dx9Device : public GrSceneOnBoth {
protected:
    void SetUp() override {
        GrScene::SetUp();
        std::vector<u32> pattern;
        for (u32 i = 0; i < 64 * 64; ++i)
            pattern.push_back(0xFF000000 | (i % 64 * 4) << 16 | (i / 64 * 4) << 8 | ((i / 8 + i / 512) % 2 * 0xFF));
        texture = MakeTexture(64, 64, pattern);
        target.reset(GrTextureCreateRenderTarget({64, 64}, 0));
        flat = MakeMaterial(texture.get());
        mirror = MakeMaterial(target.get());
        left.reset(GrModelCreateQuad({-1, -1, 0, 1}, 1, 1, flat.get()));
        right.reset(GrModelCreateQuad({0, -1, 1, 1}, 1, 1, mirror.get()));
    }
    void TearDown() override {
        while (HostMessagePeek()) {
            HostMessage message;
            if (!HostMessageGet(message))
                break;
        }
    }

    // A textured half, and a half that shows what was drawn into a texture.
    std::vector<u32> DrawFrame(u32 width = SIZE, u32 height = SIZE) {
        SetFlatView();
        GrDevValidate(nullptr);
        GrDevBeginFrame(nullptr);
        GrDevSetRenderTarget(nullptr, target.get(), true);
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF204060);
        Draw({left.get()});
        GrDevSetRenderTarget(nullptr, nullptr, true);
        GrDevSetViewport(nullptr, {0, 0, 1, 1});
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF000000);
        Draw({left.get(), right.get()});
        std::vector<u32> frame(width * height);
        u8* level = reinterpret_cast<u8*>(frame.data());
        if (!GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, {width, height}, &level))
            frame.clear();
        GrDevEndScene(nullptr);
        return frame;
    }
    void Set(u32 setting, u32 value) { GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, setting, value); }

    HandlePtr<HGrTexture> texture, target;
    HandlePtr<HGrMaterial> flat, mirror;
    HandlePtr<HGrModel> left, right;
};

GR_ON_BOTH_DRIVERS(Dx9Device);

TEST_P(Dx9Device, ComesBackAfterItWasLost) {
    const std::vector<u32> whole = DrawFrame();
    SaveImage("Renderer-Device", SIZE, SIZE, whole.data());
    struct { const char* call; HRESULT result; u32 frames; } cases[] = {          // after which it is whole
        {"Present", D3DERR_DEVICELOST, 0},
        {Driver() == GR_DRIVER_DX8 ? "CopyRects" : "GetRenderTargetData", D3DERR_DEVICELOST, 1},
        {"DrawIndexedPrimitive", D3DERR_DRIVERINTERNALERROR, 1},
        {"SetRenderTarget", D3DERR_DRIVERINTERNALERROR, 1},
        {"CreateVertexBuffer", D3DERR_DRIVERINTERNALERROR, 1},
        {"CreateTexture", D3DERR_OUTOFVIDEOMEMORY, 0},
    };
    for (const auto& c : cases) {
        Set(GR_SETTING_VERTICAL_SYNC, (&c - cases) % 2);                      // resets it, so that all buffers are new
        GrDevValidate(nullptr);
        GrDevBeginFrame(nullptr);
        HostD3dFail(c.call, c.result, 1);
        target.reset(GrTextureCreateRenderTarget({64, 64}, 0));               // and a new texture
        mirror = MakeMaterial(target.get());
        right.reset(GrModelCreateQuad({0, -1, 1, 1}, 1, 1, mirror.get()));
        for (u32 i = 0; i < c.frames; ++i)
            DrawFrame();
        EXPECT_TRUE(DrawFrame() == whole) << c.call;
    }

    // Lost between two changes of the target: what was asked for last counts.
    HostD3dFail("Reset", D3DERR_DEVICELOST, 2);
    HostD3dFail("Present", D3DERR_DEVICELOST, 1);
    GrDevBeginFrame(nullptr);
    GrDevSetRenderTarget(nullptr, target.get(), true);
    GrDevClear(nullptr, DDI_CLEAR_COLOR, 0);
    GrDevSetRenderTarget(nullptr, nullptr, true);
    GrDevBeginFrame(nullptr);
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF102030);
    Capture("Device-again");
    EXPECT_EQ(At(0, 0), 0x102030u);

    // A device that can't be reset at once is tried again with every frame.
    u32 resets = GrDevGetFrameCount(nullptr);
    HostD3dFail("Reset", D3DERR_DEVICELOST, 6);
    HostD3dFail("Present", D3DERR_DEVICELOST, 1);
    for (u32 i = 0; i < 8; ++i)
        DrawFrame();
    EXPECT_TRUE(DrawFrame() == whole);
    EXPECT_EQ(GrDevGetFrameCount(nullptr), resets + 1);
}

TEST_P(Dx9Device, IsTheSameAfterEachSetting) {
    const std::vector<u32> whole = DrawFrame();
    struct { u32 setting, value, back; } cases[] = {
        {GR_SETTING_GAMMA, 0x18000, 0x10000}, {GR_SETTING_SHADER_LEVEL, 0, 3}, {GR_SETTING_TRILINEAR, 1, 0},
        {GR_SETTING_ANISOTROPIC, 1, 0},       {GR_SETTING_VERTICAL_SYNC, 1, 0}, {GR_SETTING_TEXTURE_DETAIL, 2, 0},
        {GR_SETTING_X, 40, 0},                {GR_SETTING_ANTIALIAS, 3, 0},     {GR_SETTING_FRAME_LIMIT, 500, 0},
        {GR_SETTING_ANTIALIAS, 2, 0},         // three samples, which only other drivers have
    };
    for (const auto& c : cases) {
        Set(c.setting, c.value);
        ASSERT_TRUE(GrDevValidate(nullptr)) << c.setting;
        DrawFrame();
        Set(c.setting, c.back);
        ASSERT_TRUE(GrDevValidate(nullptr)) << c.setting;
        EXPECT_TRUE(DrawFrame() == whole) << c.setting;
    }

    Set(GR_SETTING_WIDTH, 320);
    Set(GR_SETTING_HEIGHT, 200);
    EXPECT_EQ(DrawFrame(320, 200).size(), 320u * 200);
    Set(GR_SETTING_WIDTH, SIZE);
    Set(GR_SETTING_HEIGHT, SIZE);
    EXPECT_TRUE(DrawFrame() == whole);

    GrDevSetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_WIDTH, 640);
    GrDevSetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_HEIGHT, 480);
    GrDevSetProfile(nullptr, GR_PROFILE_FULL_SCREEN);
    EXPECT_EQ(DrawFrame(640, 480).size(), 640u * 480);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_COLOR_DEPTH), 32u);
    GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED);
    EXPECT_TRUE(DrawFrame() == whole);

    // What the device can't do is refused, and the next settings are taken.
    HostD3dFail("Reset", D3DERR_INVALIDCALL, 2);
    Set(GR_SETTING_WIDTH, 300);
    EXPECT_FALSE(GrDevValidate(nullptr));
    Set(GR_SETTING_WIDTH, SIZE);
    EXPECT_TRUE(GrDevValidate(nullptr));
    EXPECT_TRUE(DrawFrame() == whole);
}

TEST_P(Dx9Device, FollowsItsWindow) {
    HostWindow* window = GrDevGetWindow(nullptr);
    ASSERT_TRUE(window);
    auto pump = [] {
        while (HostMessagePeek()) {
            HostMessage message;
            if (!HostMessageGet(message))
                return;
            HostMessageDispatch(message);
        }
    };
    DrawFrame();
    pump();
    HostSleep(250);                                   // the window system's answers to our own changes are over
    pump();
    HostTestWindow(window, HostTestEvent::Size, 400, 300);
    pump();
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_WIDTH), 400u);

    HostTestKey(window, HostVkAlt, true);
    HostTestKey(window, HostVkEnter, true);
    pump();
    EXPECT_EQ(GrDevGetProfile(nullptr), u32(GR_PROFILE_FULL_SCREEN));
    const u32 height = GrDevGetSetting(nullptr, GR_SETTING_HEIGHT);
    HostMessageDispatch({window, HostMsgSize, 400, 300, HostSizeNormal});
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_HEIGHT), height) << "late news of the window's size";
    HostTestKey(window, HostVkEnter, false);
    HostTestKey(window, HostVkEnter, true);
    pump();
    HostTestKey(window, HostVkEnter, false);
    HostTestKey(window, HostVkAlt, false);
    pump();
    EXPECT_EQ(GrDevGetProfile(nullptr), u32(GR_PROFILE_WINDOWED));
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300);

    // Of a hidden window only late news can come.
    GrDevSetProfile(nullptr, GR_PROFILE_HIDDEN);
    GrDevValidate(nullptr);
    const u32 width = GrDevGetSetting(nullptr, GR_SETTING_WIDTH);
    for (u32 i = 0; i < 3; ++i) {                     // it was just coming back from the full screen
        HostSleep(250);
        pump();
    }
    HostTestWindow(window, HostTestEvent::Size, 310, 230);
    pump();
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_WIDTH), width);

    // Where it was closed there may be less room now.
    HostMonitor monitor;
    ASSERT_TRUE(HostMonitorGet(window, monitor));
    Set(GR_SETTING_X, u32(monitor.work.right - 250));
    GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED);
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_X), u32(monitor.work.right - 400));

    Set(GR_SETTING_BORDERLESS, 1);
    GrDevValidate(nullptr);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_WIDTH), u32(monitor.bounds.Width()));
    HostMessageDispatch({window, HostMsgSize, 400, 300, HostSizeNormal});
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300) << "a tiling desktop has less room for it";

    // It stays until the program has had its chance to ask the player; without a window nothing is drawn.
    HostTestWindow(window, HostTestEvent::Close);
    pump();
    EXPECT_EQ(GrDevGetWindow(nullptr), window);
    DrawFrame();
    DrawFrame();
    DrawFrame();
    EXPECT_EQ(GrDevGetWindow(nullptr), nullptr);
    DrawFrame();
}

TEST_P(Dx9Device, KeepsTheFrameRate) {
    Set(GR_SETTING_FRAME_LIMIT, 50);
    GrDevValidate(nullptr);
    GrDevBeginFrame(nullptr);
    GrDevBeginFrame(nullptr);
    u32 start = HostClockMs();
    for (u32 i = 0; i < 10; ++i)
        GrDevBeginFrame(nullptr);
    EXPECT_GE(HostClockMs() - start, 10u * 20 - 10);
    EXPECT_LT(HostClockMs() - start, 5000u);              // on a busy machine
}

TEST_P(Dx9Device, RunsPacketsInOrder) {
    u32 id = GrDevGetCurrentId();
    auto packet = [](u32 code, u32 size = sizeof(DdiPacket)) { return DdiPacket{size, code}; };
    const DdiPacket unknownLast[] = {packet(DDI_RESET), packet(19)}, unknownFirst[] = {packet(19), packet(DDI_RESET)};
    EXPECT_EQ(Dx9DdiExecute(id, 0, nullptr), u32(DDI_OK));
    EXPECT_EQ(Dx9DdiExecute(id, sizeof(unknownLast), unknownLast), u32(DDI_FAILED));
    EXPECT_EQ(Dx9DdiExecute(id, sizeof(unknownFirst), unknownFirst), u32(DDI_OK));

    u32 caps = 0, memory = 0, width = 0, height = 0, bits = 0, rate = 0;
    char16_t name[64] = {};
    EXPECT_TRUE(GrDevQueryDriver(Driver(), 0, 64, name, &caps, &memory));
    EXPECT_EQ(caps & 0xC08240, Driver() == GR_DRIVER_DX8 ? 0xC08240u : 0xC08040u);
    EXPECT_EQ(GrDevGetDriverKind(), Driver());
    EXPECT_NE(name[0], 0);
    EXPECT_FALSE(GrDevQueryDriver(Driver(), 1, 0, nullptr, nullptr, nullptr));
    EXPECT_TRUE(GrDevEnumModes(nullptr, 0, &width, &height, &bits, &rate));
    EXPECT_EQ(bits, 24u);
    EXPECT_FALSE(GrDevEnumModes(nullptr, 1000, &width, &height, &bits, &rate));
}

// How many bytes the heap grows in the best of ten runs, or in the first one that stays below what is allowed. A leak
// grows with each; OpenGL's own buffers grow now and then, when its threads fall behind.
s64 SmallestGrowth(s64 allowed, const std::function<void()>& run) {
    s64 smallest = INT64_MAX;
    for (u32 tries = 0; tries < 10 && smallest >= allowed; ++tries) {
        const size_t before = mallinfo2().uordblks;
        run();
        smallest = std::min(smallest, s64(mallinfo2().uordblks - before));
    }
    return smallest;
}

// Many thousands of each are made, drawn, so that the device has its copy, and gone again.
TEST_P(Dx9Device, CopiesLeaveNothingBehind) {
    SetFlatView();
    Set(GR_SETTING_WIDTH, 8);                     // so that little is drawn
    Set(GR_SETTING_HEIGHT, 8);
    GrDevValidate(nullptr);
    HandlePtr<HGrGeoset> quad(GrGeosetCreateQuad({-1, -1, 1, 1}, 1, 1));
    auto draw = [&](HGrGeometry geometry, HGrMaterial look) {
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &look, nullptr, nullptr));
        Draw({model.get()});
    };
    const struct { const char* name; std::function<void(u32)> run; } cases[] = {
        {"texture",
         [&](u32 i) { draw(quad.get(), MakeMaterial(MakeTexture(4, 4, std::vector<u32>(16, i)).get()).get()); }},
        {"render target",
         [&](u32) {
             HandlePtr<HGrTexture> own(GrTextureCreateRenderTarget({4, 4}, 0));
             draw(quad.get(), MakeMaterial(own.get()).get());
         }},
        {"geoset",
         [&](u32 i) {
             HandlePtr<HGrGeoset> own(GrGeosetCreateQuad({-1, -1, 1, f32(i)}, 1, 1));
             draw(own.get(), flat.get());
         }},
        {"material",
         [&](u32 i) {
             draw(quad.get(), MakeMaterial(texture.get(), i % 16, i / 16 % 2 * 0x22, i / 32 % 2 * 0x80).get());
         }},
    };
    for (const auto& c : cases) {
        auto run = [&](u32 count) {
            for (u32 i = 0; i < count; ++i) {
                if (i % 100 == 0)
                    Begin();
                c.run(i);
            }
            Begin();
        };
        constexpr s64 most = 30'000;
        run(10'000);                              // caches and tables grow to their size
        EXPECT_LT(SmallestGrowth(most, [&] { run(10'000); }), most) << c.name;
    }

    auto makeDevices = [this](u32 count) {
        for (u32 i = 0; i < count; ++i) {
            HandlePtr<HGrDevice> other(GrDevCreate(Driver(), 0, nullptr));
            EXPECT_TRUE(GrDevValidate(other.get()));
        }
    };
    makeDevices(10);
    EXPECT_LT(SmallestGrowth(80'000, [&] { makeDevices(20); }), 80'000);
}

using Dx9DeviceDeathTest = Dx9Device;
GR_ON_BOTH_DRIVERS(Dx9DeviceDeathTest);

TEST_P(Dx9DeviceDeathTest, TheRenderersMistakesEndTheProgram) {
    u32 id = GrDevGetCurrentId();
    const DdiPacket empty = {0, DDI_RESET}, draw = {sizeof(DdiPacket), DDI_DRAW_GEOSET};
    EXPECT_EXIT(Dx9DdiExecute(id, sizeof(empty), &empty), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(Dx9DdiExecute(id, sizeof(draw), &draw), testing::ExitedWithCode(1), "outside of draw batch");
    EXPECT_EXIT(std::thread([&] { Dx9DdiExecute(id, 0, nullptr); }).join(), testing::ExitedWithCode(1), "");
}

// Textures whose levels have colours of their own tell how much detail is left.
TEST(Dx9Budget, FarTexturesLoseDetailFirst) {
    u32 before = HostVideoMemoryBytes();
    HostVideoMemorySet(8 << 20);
    {
        HandlePtr<HGrDevice> device(GrDevCreate(GR_DRIVER_DX9, 0, nullptr));
        ASSERT_TRUE(device);
        GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, 64);
        GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, 64);
        GrDevSetDefault(device.get());
        ASSERT_TRUE(GrDevValidate(device.get()));
        constexpr u32 count = 4, edge = 1024;         // 5.3 MiB each
        std::vector<HandlePtr<HGrTexture>> textures;
        std::vector<HandlePtr<HGrMaterial>> materials;
        std::vector<HandlePtr<HGrModel>> quads;
        std::vector<std::vector<u32>> levels;
        std::vector<const u8*> pointers;
        for (u32 level = 0; edge >> level; ++level)
            levels.emplace_back((edge >> level) * (edge >> level), 0xFF000000 | level * 20);
        for (const auto& level : levels)
            pointers.push_back(reinterpret_cast<const u8*>(level.data()));
        for (u32 stack = 0; stack < GR_TRANS_STACKS; ++stack)
            GrTransIdentity(stack);
        GrTransPerspective(GR_TRANS_PROJECTION, 1.5707963f, 1, 1000);
        for (u32 i = 0; i < count; ++i) {
            textures.emplace_back(GrTextureCreate(pointers.data(), IMG_ARGB_8888, {edge, edge}, u32(levels.size()), 0));
            materials.push_back(MakeMaterial(textures.back().get()));
            // Side by side, and each farther away than the one before. As near as this the first level would be shown.
            f32 z = 10.f + f32(i) * 10, x = (-1 + f32(i) * 0.5f) * z;
            quads.emplace_back(GrModelCreateQuad({x, -z, x + 0.5f * z, z}, 1, z, materials.back().get()));
        }
        auto look = [&] {
            std::vector<HGrModel> list;
            for (const auto& quad : quads)
                list.push_back(quad.get());
            GrDevBeginFrame(nullptr);
            GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
            GrModelsCaptureView(count, list.data());
            GrDevRenderModels(nullptr, count, list.data(), 0);
        };
        for (u32 frame = 0; frame < 20; ++frame)
            look();
        EXPECT_LT(GrPerfGet(GR_PERF_VIDEO_BYTES, GR_PERF_LAST_FRAME), 8u << 20);
        EXPECT_GT(GrPerfGet(GR_PERF_TEXTURE_BYTES, GR_PERF_LAST_FRAME), 4u << 20);

        // With room again, detail returns after a while, one texture a frame.
        quads.resize(1);
        u32 bytes = 0;
        for (u32 frame = 0; frame < 700; ++frame) {
            HGrModel model = quads[0].get();
            GrDevBeginFrame(nullptr);
            GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
            GrModelsCaptureView(1, &model);
            GrDevRenderModels(nullptr, 1, &model, 0);
            if (frame == 300)
                bytes = GrPerfGet(GR_PERF_TEXTURE_BYTES, GR_PERF_LAST_FRAME);
        }
        EXPECT_EQ(GrPerfGet(GR_PERF_TEXTURE_BYTES, GR_PERF_LAST_FRAME), edge * edge * 4u * 4 / 3);
        EXPECT_LE(bytes, edge * edge * 4u * 4 / 3);
    }
    HostVideoMemorySet(before);
}
