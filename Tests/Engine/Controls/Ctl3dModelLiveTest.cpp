/*
 * Runs the engine's real event loop with a model control in the left half of a small window, and
 * checks what it draws. The test writes an archive with a texture and a model, makes it the
 * default, and starts the loop, where OnStart builds the device and the frames. WatcherProc, the
 * parent of the control, then measures time, takes two screenshots and ends the loop. The images
 * pass through globals, so the test may read them only after ExeRun has returned.
 */
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/Ctl3dModel.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Graphics/GrDev.h"
#include "Practice/ContentArchive.h"
#include "Practice/Character.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 WIDTH = 320, HEIGHT = 240, FILE_ID = 1001, TEXTURE = 1000, BACKGROUND = 0xFF304050;

// Images of the first frame that shows the model, and of one half a second later
std::vector<u32> s_images[2];
// Time towards the next screenshot, which is due at 1. It is set back to 0.5 after each one, which
// makes the gap half a second.
f32 s_seconds;

// Counts pixels that differ from the background in the columns from left up to, but not including,
// right. Alpha is masked out, so only colour counts.
u32 CountDrawnPixels(const std::vector<u32>& image, u32 left, u32 right) {
    u32 count = 0;
    for (u32 y = 0; y < HEIGHT; ++y)
        for (u32 x = left; x < right; ++x)
            count += (image[y * WIDTH + x] & 0xFFFFFF) != (BACKGROUND & 0xFFFFFF);
    return count;
}

// Saves an image of the first frame that shows the model, and another one half a second later. Then ends the program.
intptr_t WatcherProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_DRAW) {
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, BACKGROUND);
        // The frame's time drives the animation as well as the clock for the screenshots.
        ModelAdvanceTime(a.Ref<f32>());
        s_seconds += a.Ref<f32>();
    }
    if (msg.message != FRAME_MSG_DRAW_END || s_seconds < 1)
        return FrameDefaultProc(msg, a, b);
    // The first slot is used until it holds an accepted image.
    std::vector<u32>& image = s_images[s_images[0].empty() ? 0 : 1];
    image.resize(WIDTH * HEIGHT);
    u8* level = reinterpret_cast<u8*>(image.data());
    EXPECT_TRUE(GrDevSaveScreenshot(nullptr, IMG_ARGB_8888, {WIDTH, HEIGHT}, &level));
    constexpr f32 timeoutSeconds = 20;          // the model's files are loaded by other threads
    // While the first image is still blank, it is cleared again and s_seconds stays above 1, so
    // the next frame tries once more. After 20 seconds a blank image is accepted, so that the loop
    // ends and the checks fail instead of hanging. The second image is taken as it is.
    if (s_images[1].empty() && s_seconds < timeoutSeconds && CountDrawnPixels(image, 0, WIDTH) == 0) {
        image.clear();
        return 0;
    }
    s_seconds = 0.5f;
    if (!s_images[1].empty())
        EvtRequestQuit();
    return 0;
}

// Ends the frames, among them the one that shows the model, before the model caches are flushed.
void OnShutdown(const EvtDispatchInfo&, const void*) {
    FrameSystemShutdown();
    ModelFlushCaches();
}

void OnStart(const EvtDispatchInfo&, const void*) {
    EvtSetHandler(EvtTypeShutdown, OnShutdown, 0);
    HandlePtr<HGrDevice> device(GrDevCreate(GR_DRIVER_DX9, 0, nullptr));
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, WIDTH);
    GrDevSetProfileSetting(device.get(), GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, HEIGHT);
    GrDevSetProfile(device.get(), GR_PROFILE_WINDOWED);
    // WatcherProc passes null as the device, which relies on this default.
    GrDevSetDefault(device.get());
    FrameSystemInit(device.get());

    const HFrame watcher = FrameCreate(0, FRAME_STYLE_FILL, 0, WatcherProc);
    FrameRegisterMessage(watcher, FRAME_MSG_DRAW);
    FrameRegisterMessage(watcher, FRAME_MSG_DRAW_END);
    // The view is a child of the watcher, so it is drawn over the background that the watcher
    // clears.
    const HFrame view = FrameCreate(watcher, FRAME_STYLE_VIEW | FRAME_STYLE_RELAYOUT_PARENT, 1, Ctl3dModelProc);
    FrameSetRect(view, {0, 0}, {FrameGetScreenSize().width / 2, FrameGetScreenSize().height});
    const Vec3 camera{30, 120, -40};
    const Ctl3dModelLight light{Vec3Normalize({0.3f, -1, 0.5f}), 0xFFFFFFFF, 1, 0xFF808080, 1};
    const Ctl3dModelAnimation run{0, CHARACTER_RUN};
    FrameSendMessage(view, CTL_3D_MODEL_SET_CAMERA, &camera);
    FrameSendMessage(view, CTL_3D_MODEL_SET_LIGHT, &light);
    FrameSendMessage(view, CTL_3D_MODEL_LOAD, FILE_ID);
    // Sent right after the load request, when the model's files may not have arrived yet.
    FrameSendMessage(view, CTL_3D_MODEL_PLAY, &run);
}

}  // namespace

TEST(Ctl3dModel, DrawsAnimatedModelInsideItsFrame) {
    const TestFolder folder;
    ModelFile character;
    character.materials = {{TEXTURE}};
    CharacterAddSkeleton(character);
    character.meshes = CharacterMakePart(CharacterPart::Legs, {}, true);
    const std::u16string path = folder.Path(u"Models.dat");
    // The texture is stored under the number that the model's material refers to, and the model
    // under the one that OnStart asks the control to load.
    ASSERT_TRUE(ContentWriteArchive(path.c_str(), {{{TEXTURE}, CharacterDrawAll({})},
                                                   {{FILE_ID}, ModelWrite(character)}}, nullptr));
    // Declared after the folder, so it is destroyed first and the archive is closed before the
    // folder goes.
    HandlePtr<HArchive> archive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());

    EvtRunThread(OnStart, 0, nullptr, nullptr);
    ExeRun();
    SaveImage("Ctl3dModel-1", WIDTH, HEIGHT, s_images[0].data());
    SaveImage("Ctl3dModel-2", WIDTH, HEIGHT, s_images[1].data());
    EXPECT_GT(CountDrawnPixels(s_images[0], 0, WIDTH / 2), 300u);
    // The right half must stay empty, which shows that the model is confined to its frame.
    EXPECT_EQ(CountDrawnPixels(s_images[0], WIDTH / 2, WIDTH), 0u);
    // Equal images would mean that the animation stands still.
    EXPECT_NE(s_images[0], s_images[1]);
}
