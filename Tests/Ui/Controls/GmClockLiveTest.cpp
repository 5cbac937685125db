#include "Ui/Controls/GmClock.h"
#include "Tests/Engine/Graphics/GrScene.h"

struct GmClockTest : GrScene {};

TEST_F(GmClockTest, DarkensRemainingPartOfDial) {
    // Points to the upper right, lower right, lower left and upper left of the centre
    constexpr f32 points[][2] = {{0.1f, 0.3f}, {0.3f, -0.1f}, {-0.1f, -0.3f}, {-0.3f, 0.1f}};
    constexpr u32 bright = 0x8090A0;
    SetFlatView();
    GmClock clock(8);
    const HandlePtr<HGrModel> model(clock.CreateModel({-0.5f, -0.5f, 0.5f, 0.5f}));
    const auto getDarkQuarters = [&] {
        Begin(0xFF000000 | bright);
        Draw({model.get()});
        Capture("Clock");
        std::string dark;
        for (const auto& point : points)
            dark += Near(At(point[0], point[1]), bright) ? '-' : '#';
        EXPECT_TRUE(Near(At(0.6f, 0.6f), bright));
        return dark;
    };
    EXPECT_EQ(getDarkQuarters(), "####");
    EXPECT_TRUE(clock.Advance(2));
    EXPECT_EQ(getDarkQuarters(), "-###");
    EXPECT_TRUE(clock.Advance(2));
    EXPECT_EQ(getDarkQuarters(), "--##");
    clock.Set(7.5f, 8);
    EXPECT_EQ(getDarkQuarters(), "----");
    clock.Set(6, 8);
    EXPECT_EQ(getDarkQuarters(), "---#");
    EXPECT_FALSE(clock.Advance(3));
    clock.Set(9, 8);                                 // more than the whole time, which a server could send
    EXPECT_FALSE(clock.Advance(0));
}
