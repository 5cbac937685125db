#include "Base/Platform/ExeIo.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrStage.h"
#include "Tests/Engine/Graphics/GrScene.h"

// Frames that the real renderer draws. The other tests use a recorder.

namespace {

constexpr u32 WIDTH = 1000, HEIGHT = 720;
constexpr u32 RED = 0xFFC83232, GREEN = 0xFF32C832, BLUE = 0xFF3232C8, WHITE = 0xFFFFFFFF;
std::vector<u32> s_pixels;
f32 s_pixelSize;

intptr_t PanelProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT) {
        const FrameRect& client = a.Ref<FrameContentMsg>().client;
        auto texture = MakeTexture(2, 2, {RED, GREEN, BLUE, WHITE});
        constexpr u32 layerFlags = GR_LAYER_CLAMPED | GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
        auto material = MakeMaterial(texture.get(), GR_BLEND_BY_ALPHA, layerFlags, GR_MATERIAL_FLAT);
        FrameAddImageQuad(msg.frame, {20, 20, 120, 120}, material.get(), {1, 1}, {0, 0}, 4);
        FrameAddOutline(msg.frame, {10, 10, client.right - 10, client.top - 10}, WHITE, 0x0F0F0F0F, 5);
        FrameAddTextRecord(msg.frame, u"Left of the middle,\nand a second line", ~0u, {140, 20, 390, 250}, 0, 0);
    }
    return FrameDrawPartProc(msg, a, b);
}

// Saves the fifth drawn frame, by when everything has its position, and ends the program.
intptr_t ScreenshotProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    static u32 frameCount = 0;
    if (msg.message == FRAME_MSG_CREATED)
        FrameRegisterMessage(msg.frame, FRAME_MSG_DRAW_END);
    if (msg.message == FRAME_MSG_DRAW_END && ++frameCount == 5) {
        s_pixelSize = FrameGetPixelSize();
        s_pixels.assign(WIDTH * HEIGHT, 0);
        u8* level = reinterpret_cast<u8*>(s_pixels.data());
        EXPECT_TRUE(GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, {WIDTH, HEIGHT}, &level));
        EvtCloseContext();
    }
    return FrameDefaultProc(msg, a, b);
}

void OnStart(const EvtDispatchInfo&, const void*) {
    HandlePtr<HGrDevice> device(GrDevCreate(GR_DRIVER_DX9, 0, nullptr));
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, WIDTH);
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, HEIGHT);
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 3);
    GrDevSetProfile(device.get(), GR_PROFILE_WINDOWED);
    GrDevSetDefault(device.get());
    EvtSetHandler(EvtTypeShutdown, [](const EvtDispatchInfo&, const void*) { FrameSystemShutdown(); }, 0);
    FrameSystemInit(device.get());
    FrameCreate(0, 0, 0, ScreenshotProc);
    FrameCreate(0, FRAME_STYLE_FILL, 0, FrameDrawPartProc);
    HFrame panel = FrameCreate(0, FRAME_STYLE_WINDOW, 0, PanelProc);
    FrameSetRect(panel, {100, 100}, {400, 300});
    FrameSetAlpha(panel, 0.75f);
    HFrame view = FrameCreate(0, FRAME_STYLE_WINDOW | FRAME_STYLE_VIEW, 0, FrameDrawPartProc);
    FrameSetRect(view, {600, 500}, {200, 200});
    HFrame inside = FrameCreate(view, 0, 0, PanelProc);
    FrameSetRect(inside, {100, 100}, {400, 300});
}

// Returns the colour at a position in UI units.
u32 GetPixel(f32 x, f32 y) {
    u32 column = u32(x / s_pixelSize), row = HEIGHT - 1 - u32(y / s_pixelSize);
    return s_pixels[row * WIDTH + column] & 0xFFFFFF;
}

// The test creates its device inside the event context.
struct FrRenderLive : GrScene {
    void SetUp() override {}
};

}  // namespace

TEST_F(FrRenderLive, FramesAreDrawnAtTheirPositions) {
    ExeIoStart();
    EvtRunThread(OnStart, 0, nullptr, nullptr);
    ExeRun();
    ASSERT_EQ(s_pixels.size(), size_t(WIDTH * HEIGHT));
    SaveImage("Frames", WIDTH, HEIGHT, s_pixels.data());
    struct { const char* name; f32 x, y; u32 color; } cases[] = {
        {"upper left quarter of the image, with 75% opacity", 140, 200, 0x962525},
        {"upper right quarter", 200, 200, 0x259625},
        {"lower left quarter", 140, 140, 0x252596},
        {"lower right quarter", 200, 140, 0xBFBFBF},
        {"inside a view, opaque", 740, 640, BLUE},
        {"clipped by the view", 805, 640, 0},
        {"background", 500, 50, 0},
    };
    for (const auto& c : cases)
        EXPECT_TRUE(Near(GetPixel(c.x, c.y), c.color)) << c.name;
    u32 brightPixels = 0;                   // in the first line of the text
    for (u32 x = 0; x < 100; ++x)
        brightPixels += (GetPixel(240 + f32(x), 343) & 0xFF) > 64;
    EXPECT_GT(brightPixels, 10u);
    EXPECT_LT(brightPixels, 80u);
}
