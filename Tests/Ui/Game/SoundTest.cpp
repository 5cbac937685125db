#include "Engine/Sound/Snd.h"
#include "Base/rtl/File.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Sound/SndDev.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Rest.h"
#include "Tests/Ui/Player.h"

// Whole screens with a sound output whose samples are measured. All others are silent.
class Hearing : public testing::Test, protected Player {
protected:
    Hearing() {
        net.Do([] {
            constexpr u32 categories = 175192, echoes = 175191;
            SndDevSetLoopback(true);
            SndSetCategoryFile(FileIdToName(categories));
            SndLoadEnvironmentFile(FileIdToName(echoes));
            SndInit(1);
            SndSetHardwareAccel(true);
            SndSetEaxEnabled(true);
        });
        EntersWorld();
    }
    ~Hearing() override {
        net.Do([] {
            SndShutdown();
            SndResetOptions();
            SndDevSetLoopback(false);
        });
    }

    void ListensTo(u32 only) {
        net.Do([=] {
            for (u32 channel = 0; channel < SndChannelCount; ++channel)
                SndSetChannelVolume(channel, channel == only);
        });
    }
    // The loudest sample of each tenth of a second.
    std::vector<s32> Hears(u32 tenths) {
        constexpr u32 stepMs = 20, frames = 44'100 * stepMs / 1000;
        std::vector<s32> loudest(tenths);
        for (u32 ms = 0; ms < tenths * 100; ms += stepMs) {
            net.Pass(stepMs);
            AwaitRest();                            // files are decoded on a thread of their own
            s16 samples[frames * 2];
            net.Do([&] { SndDevRender(samples, frames); });
            for (s32 sample : samples)
                loudest[ms / 100] = std::max(loudest[ms / 100], std::abs(sample));
        }
        return loudest;
    }
};

TEST_F(Hearing, ABlowEchoesInTheHallAndNotOnTheMeadow) {
    const auto hearsABlow = [&] {
        constexpr u32 thud = 79815;
        ListensTo(SND_EFFECT);
        Hears(20);                                  // the journey's last sounds
        net.Do([] {
            const Vec2 own = AgGetPosition2d(SERVER_OWN_AGENT);
            SndPlayAt(FileIdToName(thud), SND_EFFECT | SND_NO_HANDLE, {own.x, own.y, WORLD_GROUND}, 0);
        });
        return Hears(12);
    };
    const std::vector<s32> meadow = hearsABlow();
    Travels(SERVER_HALL);
    const std::vector<s32> hall = hearsABlow();
    EXPECT_GT(meadow[1], 1000);
    EXPECT_LT(meadow[8], meadow[1] / 50);
    EXPECT_GT(hall[8], hall[1] / 50);
}

TEST_F(Hearing, AFightHasMusicOfItsOwn) {
    const u32 state = SndNameId("eventid");
    ListensTo(SND_MUSIC);
    Hears(10);
    EXPECT_EQ(SndGetParam(state), 0u);
    Presses(EvtKeyTab);
    Presses(EvtKeySpace);
    ASSERT_TRUE(Until([=] { return SndGetParam(state) != 0; }));
    Hears(25);                                      // the other tune fades
    for (s32 loudest : Hears(10))
        EXPECT_GT(loudest, 1000);
}
