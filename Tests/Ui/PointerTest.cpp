/*
 * Compares where a frame is drawn with where the mouse counts as being over it, at the edges of
 * the frame. A plate in one solid colour is created, a rendered picture of it is read back, and
 * the mouse then visits twelve points whose colour and mouse-over state have to agree. This is
 * repeated for two window sizes and four text sizes, so that rounding at different pixel sizes is
 * covered.
 */
#include "Base/Platform/OsInput.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrMat.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"

namespace {

constexpr u32 PINK = 0xFFFF00FF, MATERIAL_FLAT = 0x3E0;

intptr_t PlateProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT) {
        const HandlePtr<HGrMaterial> material(GrMaterialCreateSolid(PINK, MATERIAL_FLAT, 0));
        FrameAddImageQuad(msg.frame, a.Ref<FrameContentMsg>().client, material.get(), {1, 1}, {0, 0}, 4);
    }
    return FrameDefaultProc(msg, a, b);
}

}  // namespace

// Tests pixels in and around the corners of a plate at the upper edge of the screen.
TEST(Pointer, HitsExactlyThePixelsOfTheFrame) {
    // These are pixels counted from the upper-left corner, as the mouse and the picture use them.
    // The right and bottom edges are exclusive: x = 139 hits the plate, x = 140 doesn't.
    constexpr s32 left = 100, right = 140, bottom = 30;
    for (const EvtScreenSize window : {EvtScreenSize{800, 600}, {1024, 768}}) {
        Player player(0, {}, window);
        Stage& stage = player.net.Window();
        ASSERT_TRUE(player.WaitForText("\"Account\""));
        for (s32 textSize = -1; textSize <= 2; ++textSize) {
            HFrame plate = 0;
            player.net.Do([&] {
                FrameSetTextSize(textSize);
                plate = FrameCreate(0, FRAME_STYLE_WINDOW, 0, PlateProc);
                const f32 pixel = FrameGetPixelSize();
                // Frames are measured from the lower-left corner, so in a window 600 pixels high
                // the plate starts at 600 - 30 = 570, scaled to frame units.
                FrameSetRect(plate, Vec2{left, f32(window.height) - bottom} * pixel,
                             {(right - left) * pixel, bottom * pixel});
            });
            StageEnableRendering(true);
            stage.Run();
            const std::vector<u32> pixels = StageSaveNextFrame(stage, "Pointer");
            for (const s32 x : {left - 1, left, right - 1, right})
                for (const s32 y : {0, bottom - 1, bottom}) {
                    stage.Input(OsInputMouseMove, x, y);
                    stage.Run();
                    const bool isOver = player.Query([=] { return FrameGetMouseOver() == plate; });
                    const bool isShown = pixels[size_t(y) * window.width + size_t(x)] == PINK;
                    EXPECT_EQ(isShown, x >= left && x < right && y < bottom) << x << ", " << y;
                    EXPECT_EQ(isOver, isShown) << x << ", " << y << " at " << window.width << ", size " << textSize;
                }
            player.net.Do([&] { FrameDestroy(plate); });
        }
    }
}
