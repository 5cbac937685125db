#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/Sound/SndCache.h"
#include "Engine/Sound/SndDecode.h"
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndFilter.h"
#include "Engine/Sound/SndScript.h"
#include "Engine/Sound/SndSound.h"
#include "Host/HostThread.h"
#include "Practice/ContentArchive.h"
#include "Practice/SoundFiles.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/Mp3Tones.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"
#include "Ui/UiContentFiles.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

constexpr u32 RATE = 44100;
constexpr f64 LEVEL = 16384;            // of the tones
constexpr s32 NOISE = 2;                // the mixer's own

struct Heard { s32 left = 0, right = 0; };

std::string Bytes(std::span<const u8> data) { return {data.begin(), data.end()}; }

// A tag that decoders pass over makes any file a long one.
std::string MakeLong(std::string mp3) {
    const u32 size = 0x41000;
    std::string tag = {'I', 'D', '3', 4, 0, 0};
    for (u32 shift : {21, 14, 7, 0})
        tag += char(size >> shift & 0x7F);
    return tag + std::string(size, '\0') + mp3;
}

std::string Repeat(const std::string& text, u32 count) {
    std::string all;
    while (count--)
        all += text;
    return all;
}

std::string Script(std::u16string_view names, const std::vector<u8>& code) {
    return Bytes(SoundScriptWrite(names, code));
}

class Snd : public testing::Test {
protected:
    void SetUp() override {
        PropSetThreadTable(table = PropTableCreate(PropEmpty));
        TimeSetSimulated(1000, 1);
        TimeUseSimulatedClock();
        folder.Write("mono.mp3", Bytes(kMp3Tone22));
        folder.Write("stereo.mp3", Bytes(kMp3Tone44));
        SndDevSetLoopback(true);
        SndResetOptions();
        for (u32 channel = 0; channel < SndChannelCount; ++channel)
            SndSetChannelVolume(channel, 1);
        SndSetCategoryFile(nullptr);
        SndInit(1);
        ASSERT_FALSE(SndIsOff());
    }
    void TearDown() override {
        SndShutdown();
        SndSetDeviceChoice(SND_OUTPUT_AUTO);
        SndDevSetLoopback(false);
        TimeUseRealClock();
        PropSetThreadTable(nullptr);
        PropTableDestroy(table);
    }

    std::u16string Name(std::u16string_view file) const { return folder.Path(file); }

    // Time for the decoder, none for the sounds.
    void Decode() {
        for (u32 i = 0; i < 2000; ++i) {
            SndUpdate();
            if (!SndSoundsCount().waiting && !SndMusicIsLoading())
                return;
            WaitForThreads();
        }
        FAIL() << "A sound that waits for ever";
    }

    // The loudest sample of the time that passes.
    Heard Listen(u32 ms) {
        Heard heard;
        for (u32 passed = 0; passed < ms; passed += 10) {
            TimeAdvanceSimulated(10);
            SndUpdate();
            s16 samples[RATE / 100][2];
            SndDevRender(samples[0], RATE / 100);
            for (const auto& sample : samples) {
                heard.left = std::max(heard.left, std::abs(s32(sample[0])));
                heard.right = std::max(heard.right, std::abs(s32(sample[1])));
            }
        }
        return heard;
    }

    // The same for long times: the decoder goes on, too. It has done so when it comes to what was asked for last.
    s32 ListenOn(u32 passed, u32 ms) {
        if (passed % 2000 == 0) {
            Decode();
            const SndDecodedPtr nothing = SndDecodeStart(std::make_shared<std::vector<u8>>(), 0);
            WaitForThreads();
        }
        return Listen(ms).left;
    }

    // Until it is silent. A fade keeps the decoder's time: a busy machine hears less of it.
    void ListenToAFade() {
        s32 heard = s32(LEVEL);
        bool wasSofter = false;
        for (u32 i = 0; i < 1000 && heard > NOISE; ++i) {
            HostSleep(50);
            heard = Listen(10).left;
            wasSofter |= heard > NOISE && heard < LEVEL * 0.75;
        }
        EXPECT_TRUE(wasSofter);
        EXPECT_LE(heard, NOISE);
    }

    TestFolder folder;
    HandlePtr<HArchive> archive;
    PropTable* table = nullptr;
};

}  // namespace

TEST_F(Snd, AFileIsHeardAtItsLevelAndForItsTime) {
    struct { const char16_t* file; u32 flags; f32 channelVolume, volume; f64 level; } cases[] = {
        {u"mono.mp3", SND_UI, 1, 1, LEVEL},          {u"stereo.mp3", SND_UI, 1, 1, LEVEL},
        {u"mono.mp3", SND_EFFECT, 0.5f, 1, LEVEL / 2}, {u"mono.mp3", SND_DIALOG, 0.5f, 0.5f, LEVEL / 4},
        {u"mono.mp3", SND_DIALOG, 0, 1, 0},
    };
    for (const auto& c : cases) {
        SndSetChannelVolume(c.flags, c.channelVolume);
        const HSound sound = SndPlay(Name(c.file).c_str(), c.flags);
        SndSetVolume(sound, c.volume);
        Decode();
        EXPECT_TRUE(SndIsPlaying(sound));
        Listen(50);                     // past the encoder's silence
        const Heard heard = Listen(50);
        EXPECT_NEAR(heard.left, c.level, c.level * 0.1 + 2) << c.flags;
        EXPECT_NEAR(heard.right, heard.left, 20);
        Listen(200);
        EXPECT_FALSE(SndIsPlaying(sound));
        EXPECT_LE(Listen(50).left, NOISE);
        HandleClose(sound);
    }
}

TEST_F(Snd, AHandleOwnsALoopButNotASoundThatEnds) {
    for (bool loops : {false, true}) {
        const HSound sound = SndPlay(Name(u"mono.mp3").c_str(), SND_UI | (loops ? u32(SND_LOOP) : 0));
        Decode();
        Listen(50);
        HandleClose(sound);
        Listen(10);
        EXPECT_NEAR(Listen(20).left, loops ? 0 : LEVEL, LEVEL * 0.1);
        Listen(200);
    }
}

TEST_F(Snd, AStoppedSoundFades) {
    const HSound sound = SndPlay(Name(u"mono.mp3").c_str(), SND_UI | SND_LOOP);
    Decode();
    Listen(300);
    SndStop(sound, 2000);
    EXPECT_FALSE(SndIsPlaying(sound));
    ListenToAFade();
    HandleClose(sound);
}

TEST_F(Snd, LoopsInSpaceAreHeardFromNearby) {
    struct { Vec3 position; f32 range; f64 left, right; } cases[] = {
        {{0, 100, 0}, 0, 1, 1}, {{100'000'000, 0, 0}, 0, 0, 0}, {{0, 20'000, 0}, 100, 0, 0}, {{300, 0, 0}, 0, 0, 1}};
    for (const auto& c : cases) {
        const HSound sound =
            SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_LOOP | SND_MOVES, c.position, c.range);
        Decode();
        Listen(100);
        Heard heard = Listen(200);
        EXPECT_EQ(heard.right > 3000, c.right != 0) << c.position.x << ' ' << heard.right;
        EXPECT_EQ(heard.left > 3000, c.left != 0) << c.position.x << ' ' << heard.left;
        SndSetPosition(sound, {0, 30, 0});
        Listen(100);
        heard = Listen(200);
        EXPECT_GT(heard.left, 3000) << c.position.x;
        SndSetPosition(sound, {NAN, 0, 0});
        EXPECT_GT(Listen(200).left, 3000);
        HandleClose(sound);
        Listen(50);
    }
}

TEST_F(Snd, WhoLooksBehindHearsItOnTheOtherSide) {
    const HSound loop = SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_LOOP, {100, 0, 0}, 0);
    Decode();
    for (f32 ahead : {1.f, -1.f}) {
        SndSetListener({0, 0, 0}, {0, ahead, 0});
        Listen(200);
        const Heard heard = Listen(100);
        EXPECT_GT(ahead > 0 ? heard.right : heard.left, LEVEL / 2) << ahead;
    }
    HandleClose(loop);
}

TEST_F(Snd, AStereoSoundPlaysWithoutItsPlace) {
    for (u32 loops : {0u, u32(SND_LOOP)}) {
        const HSound sound = SndPlayAt(Name(u"stereo.mp3").c_str(), SND_EFFECT | loops, {300, 0, 0}, 0);
        Decode();
        Listen(50);
        const Heard heard = Listen(50);
        EXPECT_NEAR(heard.left, LEVEL, LEVEL * 0.1) << loops;
        EXPECT_NEAR(heard.right, heard.left, 20) << loops;
        HandleClose(sound);
        Listen(200);
    }
}

TEST_F(Snd, OfManyLoopsOnlyTheNearestOfACategoryAreHeard) {
    std::vector<HSound> sounds;
    for (u32 i = 0; i < 20; ++i)
        sounds.push_back(SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_LOOP, {f32(i * 10), 100, 0}, 0));
    Decode();
    Listen(50);
    const u32 heard = SndGetStat(SND_STAT_SOUNDS);
    EXPECT_GE(heard, 8u);
    EXPECT_LE(heard, 12u);
    for (HSound sound : sounds)
        HandleClose(sound);
}

TEST_F(Snd, ALongFileIsStreamedToItsEnd) {
    struct { u32 copies, ms; } cases[] = {{1, 100}, {50, 7500}};
    for (const auto& c : cases) {
        folder.Write("long.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), c.copies)));
        const HSound sound = SndPlay(Name(u"long.mp3").c_str(), SND_UI);
        Decode();
        EXPECT_EQ(SndGetStat(SND_STAT_STREAMS), 1u);
        u32 heardMs = 0, passed = 0;
        for (; SndIsPlaying(sound) && passed < 20'000; passed += 50)
            heardMs += ListenOn(passed, 50) > LEVEL / 2 ? 50 : 0;
        EXPECT_GE(heardMs, c.ms - 50) << c.copies;
        EXPECT_LE(heardMs, c.ms * 5 / 4 + 100);
        EXPECT_LT(passed, 15'000u);
        HandleClose(sound);
        SndReinit();                    // forgets the file
    }
}

// The same file is played without the loudness first.
TEST_F(Snd, SpeechMovesTheMouthEvenIfItsFileWasPlayedBefore) {
    folder.Write("speech.mp3", Repeat(Bytes(kMp3Tone22), 4));
    for (const u32 flags : {0u, u32(SND_LOUDNESS)}) {
        const HSound sound = SndPlayAt(Name(u"speech.mp3").c_str(), SND_DIALOG | flags, {}, 0);
        Decode();
        Listen(300);
        EXPECT_EQ(SndGetLoudness(sound) > 0, flags != 0);
        HandleClose(sound);
    }
}

TEST_F(Snd, AFileThatIsNoSoundEndsAtOnce) {
    folder.Write("noise.mp3", std::string(5000, '\x11'));
    folder.Write("longnoise.mp3", std::string(0x50000, '\x11'));
    folder.Write("empty.mp3", "");
    LogReader* const log = LogReaderCreate(false);
    LogLevel level;
    for (const char16_t* file : {u"noise.mp3", u"longnoise.mp3", u"empty.mp3", u"missing.mp3"}) {
        for (u32 flags : {0u, u32(SND_LOOP)}) {
            const HSound sound = SndPlay(Name(file).c_str(), SND_UI | flags);
            Decode();
            Listen(20);
            EXPECT_FALSE(SndIsPlaying(sound)) << flags;
            HandleClose(sound);
        }
        const char16_t* line = LogReaderNext(log, &level);
        EXPECT_TRUE(line && StrToUtf8(line).find(StrToUtf8(file)) != std::string::npos);
        EXPECT_FALSE(LogReaderNext(log, &level)) << "said once";
    }
    LogReaderDestroy(log);
}

TEST_F(Snd, ANewTrackTakesThePlaceOfTheOld) {
    folder.Write("low.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 20)));
    SndPlayRecord record;
    const HMusic first = SndMusicPlay(Name(u"low.mp3").c_str(), record);
    Decode();
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    const HMusic second = SndMusicPlay(Name(u"low.mp3").c_str(), record);
    const HMusic third = SndMusicPlay(Name(u"low.mp3").c_str(), record);
    Listen(200);
    Decode();
    EXPECT_FALSE(SndMusicIsPlaying(first));
    EXPECT_FALSE(SndMusicIsPlaying(second));
    EXPECT_TRUE(SndMusicIsPlaying(third));
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    HandleClose(third);
    WaitForThreads();
    Listen(50);
    EXPECT_LE(Listen(100).left, NOISE);
    HandleClose(first);
    HandleClose(second);
}

TEST_F(Snd, AScriptPlaysAndWaits) {
    // play the first name; wait 500 ms; play it again
    const std::vector<u8> code = {2, 0, 0, 0, 0, 13, 2, 0xF4, 1, 0, 0, 11, 2, 0, 0, 0, 0, 13, 10};
    folder.Write("twice.snd", Script(std::u16string_view(u"mono.mp3\0", 9), code));
    const HSound sound = SndPlay(Name(u"twice.snd").c_str(), SND_EFFECT);
    Decode();
    std::string heard;
    for (u32 i = 0; i < 8; ++i) {
        heard += Listen(100).left > 3000 ? 'x' : '.';
        Decode();
    }
    EXPECT_EQ(heard.substr(2, 3), "...") << heard;
    EXPECT_EQ(std::count(heard.begin(), heard.begin() + 3, 'x') > 0, true) << heard;
    EXPECT_EQ(std::count(heard.begin() + 4, heard.end(), 'x') > 0, true) << heard;
    Listen(500);
    EXPECT_FALSE(SndIsPlaying(sound));
    HandleClose(sound);
}

TEST_F(Snd, EverySoundOfAScriptComesFromItsPlace) {
    const std::vector<u8> code = {2, 0, 0, 0, 0, 13, 2, 0xF4, 1, 0, 0, 11, 2, 0, 0, 0, 0, 13, 10};
    folder.Write("twice.snd", Script(std::u16string_view(u"mono.mp3\0", 9), code));
    folder.Write("categories.ini", "[default]\r\n3DMode=1\r\n");
    SndSetCategoryFile(Name(u"categories.ini").c_str());
    SndSetListener({0, 0, 0}, {0, 1, 0});
    const HSound sound = SndPlayAt(Name(u"twice.snd").c_str(), SND_EFFECT, {50, 0, 0}, 0);
    for (u32 i = 0; i < 2; ++i) {
        Decode();
        const Heard heard = Listen(300);
        EXPECT_GT(heard.right, 4 * heard.left) << i;
        Listen(200);
    }
    HandleClose(sound);
}

TEST_F(Snd, AScriptKnowsWhatItWasToldWhileItsFileCame) {
    // unless variable 7 is 0: play; end
    folder.Write("told.snd",
                 Script(std::u16string_view(u"mono.mp3\0", 9), {2, 7, 0, 0, 0, 45, 7, 15, 0, 2, 0, 0, 0, 0, 13, 10}));
    const HSound sound = SndPlay(Name(u"told.snd").c_str(), SND_EFFECT);
    SndSetScriptVariable(sound, 7, 1);
    Decode();
    Listen(20);
    Decode();
    EXPECT_GT(Listen(150).left, LEVEL / 2);
    HandleClose(sound);
}

TEST_F(Snd, WhatADetachedScriptPlaysEnds) {
    // a sound without a duration
    folder.Write("bed.snd", Script(std::u16string_view(u"mono.mp3\0", 9), {2, 0, 0, 0, 0, 19, 2, 0, 0, 0, 0, 13, 10}));
    for (u32 i = 0; i < 2; ++i) {       // its file comes later, and is there
        const HSound sound = SndPlay(Name(u"bed.snd").c_str(), SND_EFFECT);
        SndDetach(sound);
        HandleClose(sound);
        Decode();
        Listen(20);
        Decode();
        EXPECT_GT(Listen(150).left, LEVEL / 2);
        Listen(500);
        EXPECT_LE(Listen(100).left, NOISE);
    }
}

TEST_F(Snd, AScriptsOtherNumberIsAnyOfTheOthers) {
    // local 0 = another one of 1 to 3 than local 0; tell it; wait 1 ms; again
    folder.Write("other.snd",
                 Script({}, {0, 0, 2, 3, 0, 0, 0, 2, 1, 0, 0, 0, 39, 1, 0, 37, 2, 1, 0, 0, 0, 11, 9, 0, 0}));
    static std::vector<uintptr_t> told;
    told.clear();
    for (u32 number = 1; number <= 3; ++number)
        SndRegisterScriptCallback(
            number, [](uintptr_t user) { told.push_back(user); }, number);
    const HSound sound = SndPlay(Name(u"other.snd").c_str(), SND_EFFECT);
    Decode();
    Listen(5000);
    HandleClose(sound);
    for (u32 number = 1; number <= 3; ++number)
        SndUnregisterScriptCallback(number);
    std::map<u32, u32> steps;
    for (size_t i = 1; i < told.size(); ++i)
        ++steps[(told[i] + 3 - told[i - 1]) % 3];
    EXPECT_GT(told.size(), 400u);
    EXPECT_EQ(steps[0], 0u);
    EXPECT_NEAR(steps[1], told.size() / 2.0, told.size() / 10.0) << "nor do they go round";
}

TEST_F(Snd, AScriptThatPlaysItselfEnds) {
    folder.Write("self.snd", Script(std::u16string_view(u"self.snd\0", 9), {2, 0, 0, 0, 0, 13, 10}));
    const HSound sound = SndPlay(Name(u"self.snd").c_str(), SND_EFFECT);
    Decode();
    Listen(3000);
    EXPECT_FALSE(SndIsPlaying(sound));
    HandleClose(sound);
}

TEST_F(Snd, WhatAScriptPlaysLaterIsAsSoftAsIt) {
    const std::vector<u8> code = {2, 0, 0, 0, 0, 13, 2, 0xF4, 1, 0, 0, 11, 2, 0, 0, 0, 0, 13, 10};
    folder.Write("twice.snd", Script(std::u16string_view(u"mono.mp3\0", 9), code));
    const HSound sound = SndPlay(Name(u"twice.snd").c_str(), SND_EFFECT);
    Decode();
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    SndSetVolume(sound, 0.1f);
    EXPECT_LE(Listen(150).left, NOISE);
    Listen(50);
    Decode();
    EXPECT_NEAR(Listen(150).left, LEVEL / 10, LEVEL / 50);
    HandleClose(sound);
}

TEST_F(Snd, AScriptsMusicGoesOnWhenItPlaysASound) {
    folder.Write("low.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 40)));
    // the second name as music, then the first as a sound; wait for their end
    folder.Write("both.snd", Script(std::u16string_view(u"mono.mp3\0low.mp3\0", 17),
                                    {2, 1, 0, 0, 0, 2, 1, 0, 0, 0, 2, 1, 0, 0, 0, 2, 1, 0, 0, 0, 26,
                                     2, 0, 0, 0, 0, 13, 27, 10}));
    const HSound sound = SndPlay(Name(u"both.snd").c_str(), SND_EFFECT);
    Decode();
    for (u32 i = 0; i < 5; ++i) {
        Listen(200);
        Decode();
    }
    EXPECT_GT(Listen(300).left, LEVEL / 2) << "the sound is long over";
    HandleClose(sound);
}

TEST_F(Snd, StreamsLeaveTheDecoderToShortSounds) {
    folder.Write("long.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 10)));
    std::vector<HSound> streams;
    for (u32 i = 0; i < SndGetQuality().maxDecodes; ++i)
        streams.push_back(SndPlay(Name(u"long.mp3").c_str(), SND_BACKGROUND | SND_LOOP));
    Decode();
    ASSERT_EQ(SndGetStat(SND_STAT_STREAMS), streams.size());
    const HSound click = SndPlay(Name(u"mono.mp3").c_str(), SND_UI);
    Decode();
    EXPECT_TRUE(SndIsPlaying(click));
    HandleClose(click);
    for (HSound stream : streams)
        HandleClose(stream);
}

TEST_F(Snd, ALoopThatOneComesBackToHasKeptItsPitch) {
    SndPlayRecord record;
    record.flags = SND_EFFECT | SND_LOOP | SND_SPACE | SND_PITCH | SND_PITCH_ENVELOPE;
    record.position = {0, 100, 0};
    record.pitchEnvelope.Add(1, 0);
    record.pitchEnvelope.Add(0.5f, 100);
    const HSound sound = SndPlayEx(Name(u"mono.mp3").c_str(), record);
    Decode();
    const auto countWaves = [&] {                 // in a second; silence isn't quite still
        std::vector<std::array<s16, 2>> samples(RATE);
        SndDevRender(samples[0].data(), RATE);
        u32 waves = 0;
        bool isUp = false;
        for (const auto& sample : samples)
            if (std::abs(sample[0]) > 1000)
                waves += !std::exchange(isUp, sample[0] > 0) && isUp;
        return waves;
    };
    Listen(300);
    const u32 low = countWaves();
    SndSetListener({0, 1e7f, 0}, {0, 1, 0});
    EXPECT_LE((Listen(300), Listen(100).left), NOISE);
    SndSetListener({0, 0, 0}, {0, 1, 0});
    Listen(300);
    EXPECT_NEAR(countWaves(), low, low / 10);
    HandleClose(sound);
}

TEST_F(Snd, WithoutAnOutputTimePassesAllTheSame) {
    SndShutdown();
    SndSetDeviceChoice(SND_OUTPUT_MUTE);
    SndSetCategoryFile(nullptr);
    SndInit(1);
    HandleClose(SndPlay(Name(u"mono.mp3").c_str(), SND_UI | SND_LOOP));     // its samples are kept
    const HSound sound = SndPlay(Name(u"mono.mp3").c_str(), SND_UI);
    Decode();
    EXPECT_TRUE(SndIsPlaying(sound));
    for (u32 i = 0; i < 20; ++i) {
        TimeAdvanceSimulated(20);
        SndUpdate();
    }
    EXPECT_FALSE(SndIsPlaying(sound));
    HandleClose(sound);
}

TEST_F(Snd, CategoriesLimitAndLowerTheirSounds) {
    folder.Write("categories.ini", "[default]\r\nVolume=-602\r\nMinSounds=1\r\nMaxSounds=2\r\nSoundType=99\r\n");
    SndSetCategoryFile(Name(u"categories.ini").c_str());
    std::vector<HSound> sounds;
    for (u32 i = 0; i < 3; ++i) {
        sounds.push_back(SndPlay(Name(u"mono.mp3").c_str(), SND_UI));
        Decode();
    }
    EXPECT_TRUE(SndIsPlaying(sounds[0]) && SndIsPlaying(sounds[1]));
    EXPECT_FALSE(SndIsPlaying(sounds[2]));
    Listen(50);
    EXPECT_NEAR(Listen(50).left, LEVEL, LEVEL * 0.1);        // two at half the level
    for (HSound sound : sounds)
        HandleClose(sound);
}

TEST_F(Snd, APlaceThatAScriptNamesEchoes) {
    folder.Write("places.ini", "[cave]\r\nRoomEffect=0\r\nRoomEffectHF=0\r\nReverb=1000\r\nDecayTime=4\r\n");
    folder.Write("categories.ini", "[default]\r\nEffects=0\r\n");
    const std::vector<u8> code = {2, 0, 0, 0, 0, 29, 2, 0xE0, 0x93, 4, 0, 11};       // preset 0; wait 300,000 ms
    folder.Write("cave.snd", Script({}, code));
    for (bool echoes : {false, true}) {
        SndShutdown();
        SndSetDeviceChoice(SND_OUTPUT_HARDWARE);
        SndSetHardwareAccel(true);
        SndSetEaxEnabled(echoes);
        SndSetCategoryFile(Name(u"categories.ini").c_str());
        ASSERT_TRUE(SndLoadEnvironmentFile(Name(u"places.ini").c_str()));
        SndInit(1);
        const HSound place = SndPlay(Name(u"cave.snd").c_str(), SND_BACKGROUND);
        Decode();
        SndSetListener({0, 0, 0}, {0, 1, 0});
        Listen(200);
        EXPECT_EQ(SndGetStat(SND_STAT_SCRIPTS), 1u);
        const HSound sound = SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT, {0, 100, 0}, 0);
        Decode();
        EXPECT_GT(Listen(150).left, LEVEL / 2);
        Listen(150);
        EXPECT_FALSE(SndIsPlaying(sound));
        const s32 tail = Listen(100).right;       // where it comes from unless the file says otherwise
        EXPECT_EQ(tail > 100, echoes) << tail;
        HandleClose(sound);
        HandleClose(place);
    }
}

TEST_F(Snd, WhatAScriptPlaysStopsWithAFade) {
    folder.Write("low.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 40)));
    // a soft sound; then the second name as music, of which nothing is said; wait for its end
    folder.Write("music.snd", Script(std::u16string_view(u"mono.mp3\0low.mp3\0", 17),
                                     {2, 10, 0, 0, 0, 15, 2, 0, 0, 0, 0, 13, 2, 1, 0, 0, 0, 2, 1, 0, 0, 0, 2, 1, 0, 0,
                                      0, 2, 1, 0, 0, 0, 26, 27, 10}));
    SndPlay(Name(u"music.snd").c_str(), SND_MUSIC | SND_NO_HANDLE);
    Decode();
    Listen(50);
    Decode();
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    SndStopAll(2000);
    ListenToAFade();
}

TEST_F(Snd, WhatLastsBeginsAgainOnANewOutput) {
    // a loop, then a long wait
    folder.Write("bed.snd", Script(std::u16string_view(u"mono.mp3\0", 9),
                                   {2, 0, 0, 0, 0, 19, 2, 0, 0, 0, 0, 13, 2, 0xE0, 0x93, 4, 0, 11, 10}));
    // the same, but the loop only if the first local is 0, which is 1 from then on
    folder.Write("once.snd", Script(std::u16string_view(u"mono.mp3\0", 9),
                                    {0, 0, 8, 25, 0, 2, 1, 0, 0, 0, 1, 0, 3, 2, 0, 0, 0, 0, 19, 2, 0, 0, 0, 0, 13, 2, 0xE0,
                                     0x93, 4, 0, 11, 10}));
    const struct { const char16_t* file; u32 flags; } cases[] = {
        {u"bed.snd", SND_BACKGROUND}, {u"once.snd", SND_BACKGROUND}, {u"mono.mp3", SND_BACKGROUND | SND_LOOP},
        {u"mono.mp3", SND_EFFECT | SND_LOOP | SND_SPACE}};
    for (const auto& c : cases) {
        SndPlayRecord record;
        record.flags = c.flags;
        const HSound bed = SndPlayEx(Name(c.file).c_str(), record);
        for (bool isStereo : {true, false}) {
            Decode();
            Listen(50);
            Decode();
            EXPECT_GT(Listen(300).left, LEVEL / 2) << c.flags;
            SndSetForceStereo(isStereo);
        }
        HandleClose(bed);
        EXPECT_LE(Listen(100).left, NOISE) << c.flags;
    }
}

TEST_F(Snd, ARestartedSoundServerIsHeardAgain) {
    const HSound loop = SndPlay(Name(u"mono.mp3").c_str(), SND_UI | SND_LOOP);
    Decode();
    EXPECT_GT(Listen(200).left, LEVEL / 2);
    HostTestAudioGone(true);
    for (u32 passed = 0; passed < 10'000; passed += 100) {
        TimeAdvanceSimulated(100);
        SndUpdate();
        SndSetForceStereo(passed > 5'000);      // an option that opens the output anew
    }
    HostTestAudioGone(false);
    for (u32 i = 0; i < 2; ++i) {               // it is asked for, then opened
        TimeAdvanceSimulated(3000);
        SndUpdate();
        WaitForThreads();
    }
    Decode();
    EXPECT_GT(Listen(200).left, LEVEL / 2);
    HandleClose(loop);
}

TEST_F(Snd, EchoesThatFadeLowerNoSoundWithoutThem) {
    // fades the echo to 0 percent in 0 ms
    folder.Write("dry.snd", Script({}, {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 42, 10}));
    SndPlay(Name(u"dry.snd").c_str(), SND_EFFECT | SND_NO_HANDLE);
    Decode();
    Listen(50);
    const HSound sound = SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT, {0, 100, 0}, 0);
    Decode();
    Listen(30);
    EXPECT_GT(Listen(50).left, LEVEL / 2);
    HandleClose(sound);
}

// It ends with its map, and can't raise it again.
TEST_F(Snd, WhatAScriptHasLoweredIsHeardOnTheNextMap) {
    SndShutdown();
    SndSetDeviceChoice(SND_OUTPUT_HARDWARE);
    SndSetHardwareAccel(true);
    SndSetEaxEnabled(true);
    SndInit(1);
    // fades the effects and the echo to 0 percent in 0 ms, and waits for 300,000 ms
    folder.Write("hush.snd", Script({}, {2, 0, 0, 0, 0, 2, 0, 0, 0, 0,  2, 1,    0,    0, 0, 41, 2,
                                         0, 0, 0, 0, 2, 0, 0, 0, 0, 42, 2, 0xE0, 0x93, 4, 0, 11}));
    const HSound hush = SndPlay(Name(u"hush.snd").c_str(), SND_EFFECT);
    const auto hears = [&] {
        Decode();
        Listen(50);
        SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_NO_HANDLE, {0, 100, 0}, 0);
        Decode();
        return Listen(200).left;
    };
    EXPECT_LE(hears(), NOISE);
    SndStopAll(0);
    EXPECT_GT(hears(), LEVEL / 2);
    HandleClose(hush);
}

// What plays behind the screens before the game, and what their buttons play
TEST_F(Snd, ThePracticeArchiveHasMusicAndClicks) {
    std::vector<ContentFile> files;
    ContentAddSounds(files, PRACTICE_DATA "/Sounds");
    ASSERT_TRUE(ContentWriteArchive(Name(u"Sounds.dat").c_str(), files, nullptr));
    archive.reset(FileOpenArchive(Name(u"Sounds.dat").c_str(), ExeFileLoad));
    PropSetThreadTable(nullptr);        // as before the first event
    FileSetDefaultArchive(archive.get());
    PropSetThreadTable(table);
    SndSetCategoryFile(FileIdToName(175192));
    EXPECT_TRUE(SndLoadEnvironmentFile(FileIdToName(175191)));
    EXPECT_EQ(SndEnvironmentCount(), 2u);

    // How long it is heard, up to the first long silence
    auto measure = [&] {
        s32 loudest = 0;
        u32 lastMs = 0;
        for (u32 ms = 0; ms < lastMs + 1000; ms += 20) {
            const s32 heard = ListenOn(ms, 20);
            loudest = std::max(loudest, heard);
            if (heard > 100)
                lastMs = ms + 20;
        }
        return std::pair(loudest, lastMs);
    };
    const DelayedFile evening(900'901);    // its music has yet to come
    SndPlay(FileIdToName(UI_FILE_SCENE_MUSIC), SND_MUSIC | SND_NO_HANDLE);
    EXPECT_LE(Listen(500).left, NOISE);
    evening.Arrive();
    Listen(100);
    Decode();
    EXPECT_GT(Listen(2000).left, 5000);
    SndStopAll(0);
    Listen(200);

    struct { u32 file, flags, least, most; } cases[] = {
        {175328, SND_UI, 50, 150}, {175330, SND_UI, 200, 450}, {79815, SND_EFFECT, 150, 500},
        {134812, SND_MUSIC, 22'000, 30'000}};    // decoded while it plays
    for (const auto& c : cases) {
        SndSetChannelVolume(c.flags, 0);
        const HSound silent = SndPlay(FileIdToName(c.file), c.flags);
        Decode();
        EXPECT_LE(Listen(500).left, NOISE) << c.file;
        HandleClose(silent);
        SndStopAll(0);
        Listen(200);                    // the least pause between two tracks
        SndSetChannelVolume(c.flags, 1);
        SndPlay(FileIdToName(c.file), c.flags | SND_NO_HANDLE);
        const auto [loudest, ms] = measure();
        EXPECT_GT(loudest, 12'000) << c.file;
        EXPECT_LT(loudest, 32'000) << c.file;
        EXPECT_GE(ms, c.least) << c.file;
        EXPECT_LE(ms, c.most) << c.file;
    }
    u32 pause = 0;                      // then the music begins again
    while (pause < 20'000 && ListenOn(pause, 100) < 5000)
        pause += 100;
    EXPECT_GT(pause, 5'000u);
    EXPECT_LT(pause, 15'000u);
    SndStopAll(0);
    Listen(20);                         // some mixers let it die away
    EXPECT_LE(Listen(1000).left, NOISE);

    const HSound meadow = SndPlay(FileIdToName(SOUND_MEADOW), SND_BACKGROUND);
    s32 wind = 32767, bird = 0;
    for (u32 ms = 0; ms < 30'000; ms += 20) {
        const s32 heard = ListenOn(ms, 20);
        wind = std::min(ms > 1000 ? heard : wind, wind);
        bird = std::max(heard, bird);
    }
    EXPECT_GT(wind, 500);
    EXPECT_GT(bird, wind * 3 / 2);
    SndSetChannelVolume(SND_BACKGROUND, 0);
    Listen(100);
    EXPECT_LE(Listen(500).left, NOISE);
    HandleClose(meadow);
}

TEST(SndValues, AreThoseOfTheFiles) {
    EXPECT_EQ(SndNameId("default"), 0xD2FA8D3F);
    EXPECT_EQ(SndNameId("music"), 0x300A2B5Bu);
    EXPECT_EQ(SndNameId("winmm"), 0x30311CD0u);
    EXPECT_EQ(SndLinearToMb(0.009f), -10000);
    EXPECT_EQ(SndLinearToMb(0.5f), -602);
    EXPECT_EQ(SndLinearToMb(1), 0);
    EXPECT_EQ(SndCacheGetBudget(256), 16u << 20);
    EXPECT_EQ(SndCacheGetBudget(300), 32u << 20);
    EXPECT_EQ(SndCacheGetBudget(512), 64u << 20);
}
