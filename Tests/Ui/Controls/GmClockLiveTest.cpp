#include "Ui/Controls/GmClock.h"
#include "Tests/Engine/Graphics/GrScene.h"

struct GmClockTest : GrScene {};

TEST_F(GmClockTest, DarkensWhatIsLeftOfTheTime) {
    // Points to the upper right, lower right, lower left and upper left of the middle
    constexpr f32 places[][2] = {{0.1f, 0.3f}, {0.3f, -0.1f}, {-0.1f, -0.3f}, {-0.3f, 0.1f}};
    constexpr u32 bright = 0x8090A0;
    SetFlatView();
    GmClock clock(8);
    const HandlePtr<HGrModel> model(clock.CreateModel({-0.5f, -0.5f, 0.5f, 0.5f}));
    const auto Look = [&] {
        Begin(0xFF000000 | bright);
        Draw({model.get()});
        Capture("Clock");
        std::string dark;
        for (const auto& place : places)
            dark += Near(At(place[0], place[1]), bright) ? '-' : '#';
        EXPECT_TRUE(Near(At(0.6f, 0.6f), bright));
        return dark;
    };
    EXPECT_EQ(Look(), "####");
    EXPECT_TRUE(clock.Advance(2));
    EXPECT_EQ(Look(), "-###");
    EXPECT_TRUE(clock.Advance(2));
    EXPECT_EQ(Look(), "--##");
    clock.Set(7.5f, 8);
    EXPECT_EQ(Look(), "----");
    clock.Set(6, 8);
    EXPECT_EQ(Look(), "---#");
    EXPECT_FALSE(clock.Advance(3));
    clock.Set(9, 8);                                 // as a server might say
    EXPECT_FALSE(clock.Advance(0));
}
