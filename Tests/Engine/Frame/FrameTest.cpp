/*
 * Takes one window from creation to the screen: corner 100, 50 plus size 200, 100 must reach 300,
 * 150.
 */
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

TEST(Frame, First) {
    Stage stage;
    HFrame frame = 0;
    stage.Do([&] {
        frame = FrameCreate(0, FRAME_STYLE_WINDOW, 5, FrameDrawPartProc);
        FrameSetRect(frame, {100, 50}, {200, 100});
    });
    stage.Run();
    EXPECT_TRUE(Draws("100 50 300 150 #FF000000"));
}
