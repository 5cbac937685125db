/*
 * Draws a reference frame, disturbs the device with injected Direct3D failures, changed settings
 * or window messages, and draws the frame again to compare the pixels. DrawFrame renders a
 * textured quad into a render target and then shows both in the back buffer, so a lost texture,
 * target or buffer changes the result. Settings are stored first and take effect in the next
 * GrDevValidate, which DrawFrame calls itself. Further tests look at frame pacing, packet
 * execution, mode queries, heap growth and the video memory budget.
 */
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

// Tests that the device draws the same image again after everything that can happen to it.

class Dx9Device : public GrSceneOnBoth {
protected:
    void SetUp() override {
        GrScene::SetUp();
        std::vector<u32> pattern;
        // Red grows with the column, green with the row, and blue is a checkerboard of 8x8
        // squares, so a shifted or flipped texture is noticed. Pixel 520 is at column 8 and row 8:
        // red and green are 32, and 65 + 1 is even, so blue is 0.
        for (u32 i = 0; i < 64 * 64; ++i)
            pattern.push_back(0xFF000000 | (i % 64 * 4) << 16 | (i / 64 * 4) << 8 | ((i / 8 + i / 512) % 2 * 0xFF));
        texture = MakeTexture(64, 64, pattern);
        target.reset(GrTextureCreateRenderTarget({64, 64}, 0));
        // Materials are made from texture handles and quads from material handles, which fixes
        // this order.
        textureMaterial = MakeMaterial(texture.get());
        targetMaterial = MakeMaterial(target.get());
        leftQuad.reset(GrModelCreateQuad({-1, -1, 0, 1}, 1, 1, textureMaterial.get()));
        rightQuad.reset(GrModelCreateQuad({0, -1, 1, 1}, 1, 1, targetMaterial.get()));
    }
    void TearDown() override {
        // Removes messages without dispatching them, so that they can't reach the window of the
        // next test. A false result of HostMessageGet ends the loop early.
        while (HostMessagePeek()) {
            HostMessage message;
            if (!HostMessageGet(message))
                break;
        }
    }

    // Draws a texture on the left half, and a render target on the right half. Returns the pixels.
    std::vector<u32> DrawFrame(u32 width = SIZE, u32 height = SIZE) {
        SetFlatView();
        GrDevValidate(nullptr);
        GrDevBeginFrame(nullptr);
        // First pass: the left half of the target gets the texture, and the right half keeps the
        // clear colour 0x204060.
        GrDevSetRenderTarget(nullptr, target.get(), true);
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF204060);
        Draw({leftQuad.get()});
        // Second pass: back to the back buffer, where the right quad shows what the first pass has
        // drawn. The viewport is set to the whole area again before clearing.
        GrDevSetRenderTarget(nullptr, nullptr, true);
        GrDevSetViewport(nullptr, {0, 0, 1, 1});
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF000000);
        Draw({leftQuad.get(), rightQuad.get()});
        std::vector<u32> frame(width * height);
        u8* level = reinterpret_cast<u8*>(frame.data());
        // On failure the result is empty, so comparisons of the size or the pixels fail in the
        // caller. That is why a check of size() alone is enough to tell that a screenshot
        // succeeded.
        if (!GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, {width, height}, &level))
            frame.clear();
        GrDevEndScene(nullptr);
        return frame;
    }
    // Changes the windowed profile only, and nothing is applied yet. Several settings, such as
    // width and height, can so be changed together before one GrDevValidate.
    void SetSetting(u32 setting, u32 value) { GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, setting, value); }

    // Members are destroyed in reverse order, so the model handles are released first, then the
    // materials, then the textures.
    HandlePtr<HGrTexture> texture, target;
    HandlePtr<HGrMaterial> textureMaterial, targetMaterial;
    HandlePtr<HGrModel> leftQuad, rightQuad;
};

GR_ON_BOTH_DRIVERS(Dx9Device);

TEST_P(Dx9Device, RecoversAfterDeviceLoss) {
    const std::vector<u32> expected = DrawFrame();
    SaveImage("Renderer-Device", SIZE, SIZE, expected.data());
    // A case names the Direct3D call that fails, its result, and how many frames may look wrong
    // before the image has to be right again. With 0, the very next frame must match.
    struct { const char* call; HRESULT result; u32 framesToRecover; } cases[] = {
        {"Present", D3DERR_DEVICELOST, 0},
        {Driver() == GR_DRIVER_DX8 ? "CopyRects" : "GetRenderTargetData", D3DERR_DEVICELOST, 1},
        {"DrawIndexedPrimitive", D3DERR_DRIVERINTERNALERROR, 1},
        {"SetRenderTarget", D3DERR_DRIVERINTERNALERROR, 1},
        {"CreateVertexBuffer", D3DERR_DRIVERINTERNALERROR, 1},
        {"CreateTexture", D3DERR_OUTOFVIDEOMEMORY, 0},
    };
    for (const auto& c : cases) {
        // The parity of the index gives 0, 1, 0, 1, 0, 1, so from the second case on, each value
        // differs from the previous one.
        SetSetting(GR_SETTING_VERTICAL_SYNC, (&c - cases) % 2);               // a reset, so that all buffers are new
        GrDevValidate(nullptr);
        GrDevBeginFrame(nullptr);
        // Armed after the reset and the start of the frame, so that the single failure is left for
        // the objects created below and for the frames that draw them.
        HostD3dFail(c.call, c.result, 1);
        target.reset(GrTextureCreateRenderTarget({64, 64}, 0));               // and a new texture
        // The old material and quad were made from the handle of the previous target, so both have
        // to be made again.
        targetMaterial = MakeMaterial(target.get());
        rightQuad.reset(GrModelCreateQuad({0, -1, 1, 1}, 1, 1, targetMaterial.get()));
        for (u32 i = 0; i < c.framesToRecover; ++i)
            DrawFrame();
        // Comparing inside EXPECT_TRUE keeps the message short: it names the failed call instead
        // of listing pixels.
        EXPECT_TRUE(DrawFrame() == expected) << c.call;
    }

    // If the device is lost between two changes of the render target, the last change applies.
    HostD3dFail("Reset", D3DERR_DEVICELOST, 2);
    HostD3dFail("Present", D3DERR_DEVICELOST, 1);
    GrDevBeginFrame(nullptr);
    GrDevSetRenderTarget(nullptr, target.get(), true);
    GrDevClear(nullptr, DDI_CLEAR_COLOR, 0);
    GrDevSetRenderTarget(nullptr, nullptr, true);
    GrDevBeginFrame(nullptr);
    // This reaches the back buffer only if the switch back from the target has survived the loss.
    // Otherwise the colour would land in the texture, and the check of the captured image would
    // fail.
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF102030);
    Capture("Device-again");
    EXPECT_EQ(At(0, 0), 0x102030u);

    // If a reset fails, it is attempted again in every frame.
    u32 resetCount = GrDevGetFrameCount(nullptr);
    HostD3dFail("Reset", D3DERR_DEVICELOST, 6);
    HostD3dFail("Present", D3DERR_DEVICELOST, 1);
    // The images of these frames don't matter. Eight are enough for the loss and for six failed
    // attempts, one in each frame, before the comparison below.
    for (u32 i = 0; i < 8; ++i)
        DrawFrame();
    EXPECT_TRUE(DrawFrame() == expected);
    // Nine frames were drawn since the counter was read, but it must have moved by one: neither
    // ordinary frames nor failed attempts count.
    EXPECT_EQ(GrDevGetFrameCount(nullptr), resetCount + 1);
}

TEST_P(Dx9Device, DrawsSameImageAfterSettingsAreRestored) {
    const std::vector<u32> expected = DrawFrame();
    struct { u32 setting, value, original; } cases[] = {
        {GR_SETTING_GAMMA, 0x18000, 0x10000}, {GR_SETTING_SHADER_LEVEL, 0, 3}, {GR_SETTING_TRILINEAR, 1, 0},
        {GR_SETTING_ANISOTROPIC, 1, 0},       {GR_SETTING_VERTICAL_SYNC, 1, 0}, {GR_SETTING_TEXTURE_DETAIL, 2, 0},
        {GR_SETTING_X, 40, 0},                {GR_SETTING_ANTIALIAS, 3, 0},     {GR_SETTING_FRAME_LIMIT, 500, 0},
        {GR_SETTING_ANTIALIAS, 2, 0},         // three samples, which this driver doesn't support
    };
    for (const auto& c : cases) {
        SetSetting(c.setting, c.value);
        // Even the unsupported sample count in the last row has to validate, unlike the rejected
        // window size at the end of this test.
        ASSERT_TRUE(GrDevValidate(nullptr)) << c.setting;
        // Draws with the changed value first, so that objects and device states made for it exist
        // when the original value returns.
        DrawFrame();
        SetSetting(c.setting, c.original);
        ASSERT_TRUE(GrDevValidate(nullptr)) << c.setting;
        EXPECT_TRUE(DrawFrame() == expected) << c.setting;
    }

    SetSetting(GR_SETTING_WIDTH, 320);
    SetSetting(GR_SETTING_HEIGHT, 200);
    EXPECT_EQ(DrawFrame(320, 200).size(), 320u * 200);
    SetSetting(GR_SETTING_WIDTH, SIZE);
    SetSetting(GR_SETTING_HEIGHT, SIZE);
    EXPECT_TRUE(DrawFrame() == expected);

    // SetSetting would write to the windowed profile, so the full-screen size is set directly. The
    // windowed size stays as it was, which lets the last comparison with the expected image
    // succeed.
    GrDevSetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_WIDTH, 640);
    GrDevSetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_HEIGHT, 480);
    GrDevSetProfile(nullptr, GR_PROFILE_FULL_SCREEN);
    EXPECT_EQ(DrawFrame(640, 480).size(), 640u * 480);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_COLOR_DEPTH), 32u);
    GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED);
    EXPECT_TRUE(DrawFrame() == expected);

    // Unsupported settings are rejected, and the next ones are accepted.
    HostD3dFail("Reset", D3DERR_INVALIDCALL, 2);
    SetSetting(GR_SETTING_WIDTH, 300);
    // Both injected failures have to be used up here, or one could still hit the validation of the
    // original size below.
    EXPECT_FALSE(GrDevValidate(nullptr));
    SetSetting(GR_SETTING_WIDTH, SIZE);
    EXPECT_TRUE(GrDevValidate(nullptr));
    EXPECT_TRUE(DrawFrame() == expected);
}

TEST_P(Dx9Device, FollowsWindowChanges) {
    HostWindow* window = GrDevGetWindow(nullptr);
    ASSERT_TRUE(window);
    auto dispatchMessages = [] {
        // Dispatches until the queue is empty, so that the effects of the previous step are
        // visible to the checks that follow.
        while (HostMessagePeek()) {
            HostMessage message;
            if (!HostMessageGet(message))
                return;
            HostMessageDispatch(message);
        }
    };
    DrawFrame();
    dispatchMessages();
    HostSleep(250);                                   // the window system may still send messages about our changes
    dispatchMessages();
    HostTestWindow(window, HostTestEvent::Size, 400, 300);
    dispatchMessages();
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_WIDTH), 400u);

    // Alt and Enter together switch to full screen. Alt stays down until the window is back, so
    // that releasing and pressing Enter again is enough for the second switch.
    HostTestKey(window, HostVkAlt, true);
    HostTestKey(window, HostVkEnter, true);
    dispatchMessages();
    EXPECT_EQ(GrDevGetProfile(nullptr), u32(GR_PROFILE_FULL_SCREEN));
    const u32 height = GrDevGetSetting(nullptr, GR_SETTING_HEIGHT);
    // Sent directly, without the window system, to imitate a message that was still queued when
    // the mode changed. Accepting it would overwrite the full-screen size with 400x300.
    HostMessageDispatch({window, HostMsgSize, 400, 300, HostSizeNormal});
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_HEIGHT), height) << "outdated message about the window's size";
    HostTestKey(window, HostVkEnter, false);
    HostTestKey(window, HostVkEnter, true);
    dispatchMessages();
    HostTestKey(window, HostVkEnter, false);
    HostTestKey(window, HostVkAlt, false);
    dispatchMessages();
    EXPECT_EQ(GrDevGetProfile(nullptr), u32(GR_PROFILE_WINDOWED));
    // The windowed profile still has the size that the player gave the window before the switch to
    // full screen.
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300);

    // All messages about the size of a hidden window are outdated.
    GrDevSetProfile(nullptr, GR_PROFILE_HIDDEN);
    GrDevValidate(nullptr);
    const u32 width = GrDevGetSetting(nullptr, GR_SETTING_WIDTH);
    for (u32 i = 0; i < 3; ++i) {                     // the window is still leaving full screen
        HostSleep(250);
        dispatchMessages();
    }
    // The window really gets a new size here, but while it is hidden that must not end up in the
    // settings.
    HostTestWindow(window, HostTestEvent::Size, 310, 230);
    dispatchMessages();
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_WIDTH), width);

    // When the window opens again, it has to fit where it was closed.
    HostMonitor monitor;
    ASSERT_TRUE(HostMonitorGet(window, monitor));
    // Only 250 pixels are left to the right of this position, but the window is 400 wide. With a
    // work area that ends at 1920, X is set to 1670 and has to come back as 1520.
    SetSetting(GR_SETTING_X, u32(monitor.work.right - 250));
    GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED);
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_X), u32(monitor.work.right - 400));

    SetSetting(GR_SETTING_BORDERLESS, 1);
    GrDevValidate(nullptr);
    EXPECT_EQ(GrDevGetSetting(nullptr, GR_SETTING_WIDTH), u32(monitor.bounds.Width()));
    // Unlike in full screen, a size message is accepted for a borderless window, although its size
    // was chosen to cover the monitor.
    HostMessageDispatch({window, HostMsgSize, 400, 300, HostSizeNormal});
    EXPECT_EQ(DrawFrame(400, 300).size(), 400u * 300) << "a tiling desktop has made the window smaller";

    // The window stays open for a moment, so that the program can ask the player. Without a window, nothing is drawn.
    HostTestWindow(window, HostTestEvent::Close);
    dispatchMessages();
    EXPECT_EQ(GrDevGetWindow(nullptr), window);
    DrawFrame();
    DrawFrame();
    DrawFrame();
    EXPECT_EQ(GrDevGetWindow(nullptr), nullptr);
    // One more frame without a window: there is nothing to compare, it just has to return.
    DrawFrame();
}

TEST_P(Dx9Device, LimitsFrameRate) {
    SetSetting(GR_SETTING_FRAME_LIMIT, 50);
    GrDevValidate(nullptr);
    // Two frames go by before the clock is read, so that the measured ones follow a frame that was
    // already limited.
    GrDevBeginFrame(nullptr);
    GrDevBeginFrame(nullptr);
    u32 start = HostClockMs();
    for (u32 i = 0; i < 10; ++i)
        GrDevBeginFrame(nullptr);
    // 50 frames per second are 20 ms each, so ten take 200 ms, and 190 are accepted.
    EXPECT_GE(HostClockMs() - start, 10u * 20 - 10);
    EXPECT_LT(HostClockMs() - start, 5000u);              // a busy machine may take longer
}

TEST_P(Dx9Device, ExecuteReturnsResultOfLastPacket) {
    u32 id = GrDevGetCurrentId();
    auto packet = [](u32 code, u32 size = sizeof(DdiPacket)) { return DdiPacket{size, code}; };
    // The same two packets in both orders. Code 19 is unknown and fails, but the failure is
    // reported only if no later packet succeeds.
    const DdiPacket unknownLast[] = {packet(DDI_RESET), packet(19)}, unknownFirst[] = {packet(19), packet(DDI_RESET)};
    EXPECT_EQ(Dx9DdiExecute(id, 0, nullptr), u32(DDI_OK));
    EXPECT_EQ(Dx9DdiExecute(id, sizeof(unknownLast), unknownLast), u32(DDI_FAILED));
    EXPECT_EQ(Dx9DdiExecute(id, sizeof(unknownFirst), unknownFirst), u32(DDI_OK));
}

TEST_P(Dx9Device, ReportsAdaptersAndDisplayModes) {
    u32 caps = 0, memory = 0, width = 0, height = 0, bits = 0, rate = 0;
    char16_t name[64] = {};
    EXPECT_TRUE(GrDevQueryDriver(Driver(), 0, 64, name, &caps, &memory));
    // The two back ends differ in bit 0x200 of these capabilities, which only the Direct3D 8 one
    // reports.
    EXPECT_EQ(caps & 0xC08240, Driver() == GR_DRIVER_DX8 ? 0xC08240u : 0xC08040u);
    EXPECT_EQ(GrDevGetDriverKind(), Driver());
    EXPECT_NE(name[0], 0);
    // There is no second adapter. The query must also cope with null for each output when the name
    // has no room.
    EXPECT_FALSE(GrDevQueryDriver(Driver(), 1, 0, nullptr, nullptr, nullptr));
    EXPECT_TRUE(GrDevEnumModes(nullptr, 0, &width, &height, &bits, &rate));
    EXPECT_EQ(bits, 24u);
    EXPECT_FALSE(GrDevEnumModes(nullptr, 1000, &width, &height, &bits, &rate));
}

// Calls `run` up to ten times, until the heap grows by less than `limit` bytes, and returns the smallest growth. Leaks
// grow in each run, but OpenGL's own buffers only in some, when its threads are late.
s64 MeasureHeapGrowth(s64 limit, const std::function<void()>& run) {
    s64 smallest = INT64_MAX;
    // Ends at the first growth below the limit. As `smallest` starts at the highest value, `run`
    // is called at least once.
    for (u32 attempt = 0; attempt < 10 && smallest >= limit; ++attempt) {
        const size_t before = mallinfo2().uordblks;
        run();
        // The difference is unsigned and wraps if the heap has shrunk, and the cast makes it
        // negative again: from 1000 to 900 bytes gives -100.
        smallest = std::min(smallest, s64(mallinfo2().uordblks - before));
    }
    return smallest;
}

// Creates, draws and destroys many thousands of each type of object. Drawing creates the device's copy.
TEST_P(Dx9Device, DoesNotLeakCopiesOfObjects) {
    SetFlatView();
    SetSetting(GR_SETTING_WIDTH, 8);              // so that little is drawn
    SetSetting(GR_SETTING_HEIGHT, 8);
    GrDevValidate(nullptr);
    HandlePtr<HGrGeoset> quad(GrGeosetCreateQuad({-1, -1, 1, 1}, 1, 1));
    // The model lives only until the end of this call. Materials and textures passed as
    // temporaries live until the end of the caller's full expression, so they are still there
    // while it draws.
    auto draw = [&](HGrGeometry geometry, HGrMaterial material) {
        HandlePtr<HGrModel> model(GrModelCreate(1, &geometry, &material, nullptr, nullptr));
        Draw({model.get()});
    };
    const struct { const char* name; std::function<void(u32)> run; } cases[] = {
        {"texture",
         [&](u32 i) { draw(quad.get(), MakeMaterial(MakeTexture(4, 4, std::vector<u32>(16, i)).get()).get()); }},
        {"render target",
         [&](u32) {
             HandlePtr<HGrTexture> object(GrTextureCreateRenderTarget({4, 4}, 0));
             draw(quad.get(), MakeMaterial(object.get()).get());
         }},
        {"geoset",
         [&](u32 i) {
             // The height depends on the index, so each geoset has different vertices.
             HandlePtr<HGrGeoset> object(GrGeosetCreateQuad({-1, -1, 1, f32(i)}, 1, 1));
             draw(object.get(), textureMaterial.get());
         }},
        {"material",
         [&](u32 i) {
             // Goes through 16 * 2 * 2 = 64 combinations. Index 53 gives blend mode 5, layer flags
             // 0x22 and draw flags 0x80.
             draw(quad.get(), MakeMaterial(texture.get(), i % 16, i / 16 % 2 * 0x22, i / 32 % 2 * 0x80).get());
         }},
    };
    for (const auto& c : cases) {
        // Starts a new frame after each hundred objects and once more at the end, so that each
        // measurement ends at the same point of a frame.
        auto runMany = [&](u32 count) {
            for (u32 i = 0; i < count; ++i) {
                if (i % 100 == 0)
                    Begin();
                c.run(i);
            }
            Begin();
        };
        // With 10,000 objects in a run, this is three bytes for each: a leak of a single 4-byte
        // value per object would already exceed it.
        constexpr s64 limit = 30'000;
        runMany(10'000);                          // caches and tables reach their final size
        EXPECT_LT(MeasureHeapGrowth(limit, [&] { runMany(10'000); }), limit) << c.name;
    }

    auto createDevices = [this](u32 count) {
        for (u32 i = 0; i < count; ++i) {
            HandlePtr<HGrDevice> other(GrDevCreate(Driver(), 0, nullptr));
            EXPECT_TRUE(GrDevValidate(other.get()));
        }
    };
    // The first devices fill what is allocated once. After that, 20 devices may leave 80,000
    // bytes, which is 4,000 for each.
    createDevices(10);
    EXPECT_LT(MeasureHeapGrowth(80'000, [&] { createDevices(20); }), 80'000);
}

using Dx9DeviceDeathTest = Dx9Device;
// GoogleTest runs suites whose names end in DeathTest before the others, which is why the fixture
// gets a second name.
GR_ON_BOTH_DRIVERS(Dx9DeviceDeathTest);

TEST_P(Dx9DeviceDeathTest, InvalidPacketsAndCallsFromOtherThreadsAreFatal) {
    u32 id = GrDevGetCurrentId();
    // A packet of size 0 doesn't even cover its own header, and would not lead to a next packet.
    // The other one has a valid size, but comes without a batch.
    const DdiPacket empty = {0, DDI_RESET}, draw = {sizeof(DdiPacket), DDI_DRAW_GEOSET};
    EXPECT_EXIT(Dx9DdiExecute(id, sizeof(empty), &empty), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(Dx9DdiExecute(id, sizeof(draw), &draw), testing::ExitedWithCode(1), "outside of draw batch");
    // An empty buffer is valid on the device's own thread, as ExecuteReturnsResultOfLastPacket
    // checks, so the thread alone is the reason for the exit.
    EXPECT_EXIT(std::thread([&] { Dx9DdiExecute(id, 0, nullptr); }).join(), testing::ExitedWithCode(1), "");
}

TEST(Dx9Budget, TexturesLoseDetailToFitVideoMemory) {
    u32 before = HostVideoMemoryBytes();
    // The limit applies to the whole process. The inner block destroys the device and its textures
    // before the old value is restored.
    HostVideoMemorySet(8 << 20);
    {
        HandlePtr<HGrDevice> device(GrDevCreate(GR_DRIVER_DX9, 0, nullptr));
        ASSERT_TRUE(device);
        GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, 64);
        GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, 64);
        // Makes the calls with a null device below go to this device.
        GrDevSetDefault(device.get());
        ASSERT_TRUE(GrDevValidate(device.get()));
        // 1024 * 1024 * 4 bytes, and a third more for the smaller levels. Four of them need about
        // 21 MiB, but only 8 are available.
        constexpr u32 count = 4, edge = 1024;         // 5.3 MiB each
        std::vector<HandlePtr<HGrTexture>> textures;
        std::vector<HandlePtr<HGrMaterial>> materials;
        std::vector<HandlePtr<HGrModel>> quads;
        std::vector<std::vector<u32>> levels;
        std::vector<const u8*> pointers;
        // Shifts until the edge becomes 0, which gives eleven levels from 1024 down to 1.
        for (u32 level = 0; edge >> level; ++level)
            levels.emplace_back((edge >> level) * (edge >> level), 0xFF000000 | level * 20);
        for (const auto& level : levels)
            pointers.push_back(reinterpret_cast<const u8*>(level.data()));
        for (u32 stack = 0; stack < GR_TRANS_STACKS; ++stack)
            GrTransIdentity(stack);
        // The angle is 90 degrees, so at distance z the view reaches from -z to z. Each quad takes
        // a quarter of the width: the third is at z = 30 and goes from x = 0 to 15.
        GrTransPerspective(GR_TRANS_PROJECTION, 1.5707963f, 1, 1000);
        for (u32 i = 0; i < count; ++i) {
            textures.emplace_back(GrTextureCreate(pointers.data(), IMG_ARGB_8888, {edge, edge}, u32(levels.size()), 0));
            materials.push_back(MakeMaterial(textures.back().get()));
            // Side by side, and each farther away than the previous one. They are still so near that the device would
            // use the largest mip level.
            f32 z = 10.f + f32(i) * 10, x = (-1 + f32(i) * 0.5f) * z;
            quads.emplace_back(GrModelCreateQuad({x, -z, x + 0.5f * z, z}, 1, z, materials.back().get()));
        }
        auto drawQuads = [&] {
            std::vector<HGrModel> list;
            for (const auto& quad : quads)
                list.push_back(quad.get());
            GrDevBeginFrame(nullptr);
            GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
            GrModelsCaptureView(count, list.data());
            GrDevRenderModels(nullptr, count, list.data(), 0);
        };
        for (u32 frame = 0; frame < 20; ++frame)
            drawQuads();
        EXPECT_LT(GrPerfGet(GR_PERF_VIDEO_BYTES, GR_PERF_LAST_FRAME), 8u << 20);
        // A lower limit as well, so that dropping far more detail than necessary would be noticed.
        EXPECT_GT(GrPerfGet(GR_PERF_TEXTURE_BYTES, GR_PERF_LAST_FRAME), 4u << 20);

        // When there is enough memory again, detail returns after a while, for one texture in each frame.
        quads.resize(1);
        // Three quads are gone, but their textures and materials still exist. From here on, one
        // texture is drawn.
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
        // 1024 * 1024 * 4 * 4 / 3 is 5,592,405: after 700 frames the texture has its full detail.
        // The value from frame 300 may be smaller, but not larger.
        EXPECT_EQ(GrPerfGet(GR_PERF_TEXTURE_BYTES, GR_PERF_LAST_FRAME), edge * edge * 4u * 4 / 3);
        EXPECT_LE(bytes, edge * edge * 4u * 4 / 3);
    }
    HostVideoMemorySet(before);
}
