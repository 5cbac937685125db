#include "Engine/Sound/Snd.h"
#include "Base/rtl/File.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvSound.h"
#include "Engine/Sound/SndDev.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerWorld.h"
#include "Practice/SoundFiles.h"
#include "Practice/World.h"
#include "Tests/Host/Mp3Tones.h"
#include "Tests/WaitForThreads.h"
#include "Tests/Ui/Player.h"
#include "Ui/UiContentFiles.h"

// Runs the client with a sound output that records the samples. In all other tests, the client is silent.
class SoundOutputTest : public testing::Test, protected Player {
protected:
    SoundOutputTest() {
        net.Do([] {
            constexpr u32 categories = 175192, environments = 175191;
            SndDevSetLoopback(true);
            SndSetCategoryFile(FileIdToName(categories));
            SndLoadEnvironmentFile(FileIdToName(environments));
            SndInit(1);
            SndSetHardwareAccel(true);
            SndSetEaxEnabled(true);
        });
        EnterWorld();
    }
    ~SoundOutputTest() override {
        net.Do([] {
            SndShutdown();
            SndResetOptions();
            SndDevSetLoopback(false);
        });
    }

    void MuteOtherChannels(u32 audibleChannel) {
        net.Do([=] {
            for (u32 channel = 0; channel < SndChannelCount; ++channel)
                SndSetChannelVolume(channel, channel == audibleChannel);
        });
    }
    static Vec3 GetPlayerPosition() {               // call it inside the context
        const Vec2 position = AgGetPosition2d(SERVER_PLAYER_AGENT);
        return {position.x, position.y, WORLD_GROUND};
    }
    // Returns the loudest sample of each tenth of a second.
    std::vector<s32> MeasureVolume(u32 tenths) {
        constexpr u32 stepMs = 20, frames = 44'100 * stepMs / 1000;
        std::vector<s32> loudest(tenths);
        for (u32 ms = 0; ms < tenths * 100; ms += stepMs) {
            net.AdvanceTime(stepMs);
            WaitForThreads();                       // files are decoded on another thread
            s16 samples[frames * 2];
            net.Do([&] { SndDevRender(samples, frames); });
            for (s32 sample : samples)
                loudest[ms / 100] = std::max(loudest[ms / 100], std::abs(sample));
        }
        return loudest;
    }
};

TEST_F(SoundOutputTest, BlowsEchoInHallButNotOnMeadow) {
    const auto measureBlow = [&] {
        constexpr u32 thud = 79815;
        MuteOtherChannels(SND_EFFECT);
        MeasureVolume(20);                          // until the sounds of travelling have ended
        net.Do([] { SndPlayAt(FileIdToName(thud), SND_EFFECT | SND_NO_HANDLE, GetPlayerPosition(), 0); });
        return MeasureVolume(12);
    };
    const std::vector<s32> meadow = measureBlow();
    TravelTo(SERVER_HALL);
    const std::vector<s32> hall = measureBlow();
    EXPECT_GT(meadow[1], 1000);
    EXPECT_LT(meadow[8], meadow[1] / 50);
    EXPECT_GT(hall[8], hall[1] / 50);
}

TEST_F(SoundOutputTest, EveryHitHasSound) {
    using namespace IAgentView;
    constexpr u32 weapons = 15, materials = 10;
    for (u32 weapon = 0; weapon < weapons; ++weapon) {
        net.Do([=] {
            SndStopAll(0);
            for (u32 material = 0; material < materials; ++material) {
                AvSoundReset();                     // many hits at once would add another sound
                AvSoundPlayHit({.kind = weapon, .materials = 1u << material, .position = GetPlayerPosition()});
            }
            AvSoundPlayScripted(weapon, 1, 0, GetPlayerPosition(), false);    // an attack without damage
        });
        MeasureVolume(2);
        net.Do([=] { EXPECT_EQ(SndGetStat(SND_STAT_SOUNDS), materials + 1) << "weapon " << weapon; });
    }
}

TEST_F(SoundOutputTest, SpellsAreAudible) {
    constexpr u32 spark = 5;
    MuteOtherChannels(SND_EFFECT);
    MeasureVolume(20);
    PressKey(EvtKeyTab);
    PressKey(EvtKey0 + spark);
    EXPECT_GT(std::ranges::max(MeasureVolume(15)), 1000);
}

TEST_F(SoundOutputTest, VoicesFromServerUseDialogueChannel) {
    constexpr u32 spoken = UI_FILE_SCENE_SOUND;
    MuteOtherChannels(SND_DIALOG);
    MeasureVolume(20);
    Player::Receive(MSG_AGENT_SOUND, SERVER_WARDEN, spoken);
    EXPECT_GT(std::ranges::max(MeasureVolume(10)), 1000);
}

TEST_F(SoundOutputTest, VoiceMovesWithSpeaker) {
    constexpr u32 spoken = UI_FILE_SCENE_SOUND;
    MuteOtherChannels(SND_DIALOG);
    MeasureVolume(20);
    Player::Receive(MSG_AGENT_SOUND, SERVER_WARDEN, spoken);
    const s32 near = std::ranges::max(MeasureVolume(5));
    Player::Receive(MSG_AGENT_POSITION, SERVER_WARDEN, 0.0f, -2500.0f, 0);
    MeasureVolume(2);
    const s32 far = std::ranges::max(MeasureVolume(3));
    EXPECT_LT(far, near / 5);
}

TEST_F(SoundOutputTest, CombatHasItsOwnMusic) {
    const u32 state = SndNameId("eventid");
    MuteOtherChannels(SND_MUSIC);
    MeasureVolume(10);
    EXPECT_EQ(SndGetParam(state), 0u);
    PressKey(EvtKeyTab);
    PressKey(EvtKeySpace);
    ASSERT_TRUE(WaitUntil([=] { return SndGetParam(state) != 0; }));
    MeasureVolume(25);                              // until the previous music has faded out
    for (s32 loudest : MeasureVolume(10))
        EXPECT_GT(loudest, 1000);
}

// The script plays three tones. Each of them swells and stops at its loudest.
TEST_F(SoundOutputTest, PlaysSoundScripts) {
    constexpr u32 tone = 0xE0'0000, program = 0xE0'0001;
    constexpr u8 get = 0, set = 1, push = 2, subtract = 5, jumpNotZero = 8, end = 10, wait = 11, play = 13,
                 duration = 19, volumePoint = 20;
    const std::vector<u8> code = {
        push, 3, 0, 0, 0, set, 0,
        push, 0, 0, 0, 0, push, 0x18, 0xFC, 0xFF, 0xFF, volumePoint,        // at 0 ms, -10 dB
        push, 0x90, 1, 0, 0, push, 0, 0, 0, 0, volumePoint,                 // at 400 ms, full
        push, 0x90, 1, 0, 0, duration, push, 0, 0, 0, 0, play, push, 0x20, 3, 0, 0, wait,
        get, 0, push, 1, 0, 0, 0, subtract, set, 0, jumpNotZero, 7, 0, end};
    MuteOtherChannels(SND_EFFECT);
    MeasureVolume(20);
    net.Do([&] {
        const std::u16string name = FileIdToName(tone).text;
        const std::vector<u8> script = SoundScriptWrite(name + u'\0', code);
        for (const auto& [file, bytes] : {std::pair(tone, std::span<const u8>(kMp3Tone22)), {program, script}}) {
            const HandlePtr<HFile> out(FileOpenId(file, ExeFileWrite));
            FileWrite(out.get(), bytes.data(), u32(bytes.size()));
        }
    });
    std::vector<s32> volumes;
    // The first time, the sound starts only after its files have been read. So measure the second time.
    for (u32 time = 0; time < 2; ++time) {
        net.Do([] { SndPlay(FileIdToName(program), SND_EFFECT | SND_NO_HANDLE); });
        volumes = MeasureVolume(30);
    }
    for (u32 tenth = 0; tenth < volumes.size(); ++tenth) {
        const u32 tenthOfTone = tenth % 8;
        if (tenth >= 3 * 8 || tenthOfTone > 4)
            EXPECT_LT(volumes[tenth], 50) << tenth;
        else if (tenthOfTone < 4)
            EXPECT_GT(volumes[tenth], tenthOfTone ? volumes[tenth - 1] + 1000 : 3000) << tenth;
    }
}
