#include "Host/HostAudio.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <thread>

namespace {

constexpr u32 RATE = 44100;

struct Level { f64 left, right; };

std::vector<s16> Tone(f64 frequency, u32 frames, u32 rate = RATE, f64 level = 10000) {
    std::vector<s16> samples(frames);
    for (u32 i = 0; i < frames; ++i)
        samples[i] = s16(std::lround(level * std::sin(2 * std::numbers::pi * frequency * i / rate)));
    return samples;
}

// The level of one frequency in each channel.
Level Measure(const std::vector<s16>& stereo, f64 frequency) {
    f64 parts[2] = {};
    for (u32 channel = 0; channel < 2; ++channel) {
        f64 real = 0, imaginary = 0;
        for (size_t i = channel; i < stereo.size(); i += 2) {
            f64 angle = 2 * std::numbers::pi * frequency * f64(i / 2) / RATE;
            real += stereo[i] * std::cos(angle);
            imaginary += stereo[i] * std::sin(angle);
        }
        parts[channel] = 4 * std::hypot(real, imaginary) / f64(stereo.size());
    }
    return {parts[0], parts[1]};
}

class Audio {
public:
    explicit Audio(bool linearPan = false) {
        HostAudioInfo info;
        handle = HostAudioOpen({linearPan, true}, info);
    }
    ~Audio() { HostAudioClose(handle); }
    std::vector<s16> Render(u32 frames) {
        std::vector<s16> stereo(frames * 2);
        HostAudioRender(handle, stereo.data(), frames);
        return stereo;
    }
    HostSound* Make(const std::vector<s16>& samples, u32 flags = 0, u32 rate = RATE) {
        return HostSoundCreate(handle, flags, 1, rate, u32(samples.size() * 2), samples.data());
    }
    HostAudio* handle;
};

}  // namespace

TEST(HostAudio, ATonePlaysAtItsPitchAndLevel) {
    struct { s32 volume; u32 dataRate, rate; f64 pitch, level; } cases[] = {
        {0, RATE, RATE, 1000, 10000}, {-600, RATE, RATE, 1000, 5012}, {0, 22050, 22050, 1000, 10000},
        {0, RATE, RATE / 2, 500, 10000}, {-10000, RATE, RATE, 1000, 0}};
    for (const auto& c : cases) {
        for (u32 flags : {0u, u32(HostSoundPan)}) {
            Audio audio;
            HostSound* sound = audio.Make(Tone(1000, c.dataRate, c.dataRate), flags, c.dataRate);
            HostSoundSetVolume(sound, c.volume);
            HostSoundSetRate(sound, c.rate);
            HostSoundPlay(sound, true);
            audio.Render(4410);
            Level level = Measure(audio.Render(8820), c.pitch);
            EXPECT_NEAR(level.left, c.level, c.level * 0.02 + 5) << c.volume << ' ' << c.rate << ' ' << flags;
            EXPECT_NEAR(level.right, level.left, 5);
            HostSoundRelease(sound);
        }
    }
}

TEST(HostAudio, APanLowersTheFarSide) {
    struct { f32 pan; bool linear; f64 left, right; } cases[] = {
        {0.06f, false, 5012, 10000}, {-1, false, 10000, 0}, {0.25f, true, 7500, 10000}, {-0.5f, true, 10000, 5000}};
    for (const auto& c : cases) {
        Audio audio(c.linear);
        HostSound* sound = audio.Make(Tone(1000, RATE), HostSoundPan);
        HostSoundSetPan(sound, c.pan);
        HostSoundPlay(sound, true);
        audio.Render(4410);
        Level level = Measure(audio.Render(8820), 1000);
        EXPECT_NEAR(level.left, c.left, 100) << c.pan;
        EXPECT_NEAR(level.right, c.right, 100) << c.pan;

        HostSoundSetPan(sound, -c.pan);
        audio.Render(4410);
        EXPECT_NEAR(Measure(audio.Render(4410), 1000).left, c.right, 100) << "within a tenth of a second";
        HostSoundRelease(sound);
    }
}

TEST(HostAudio, DistanceAndDirection) {
    Audio audio;
    HostSound* sound = audio.Make(Tone(1000, RATE), HostSoundSpace);
    HostSoundPlay(sound, true);
    auto at = [&](f32 x, f32 y, f32 z, f32 facingX, f32 facingY) {
        const f32 listener[3] = {100, 200, 300}, position[3] = {100 + x, 200 + y, 300 + z},
                  facing[3] = {facingX, facingY, 0};
        HostAudioSetListener(audio.handle, listener, facing);
        HostSoundSetSpace(sound, position, 10, 50);
        HostAudioCommit(audio.handle);
        audio.Render(8820);
        return Measure(audio.Render(8820), 1000);
    };
    Level near = at(0, 5, 0, 0, 1), twice = at(0, 20, 0, 0, 1), far = at(0, 40, 0, 0, 1), beyond = at(0, 51, 0, 0, 1);
    EXPECT_GT(near.left, 5000);
    EXPECT_NEAR(twice.left / near.left, 0.5, 0.01);
    EXPECT_NEAR(far.left / near.left, 0.25, 0.01);
    EXPECT_LT(beyond.left, 5);
    HostAudioSetRolloff(audio.handle, 3);
    EXPECT_NEAR(at(0, 20, 0, 0, 1).left / near.left, 0.25, 0.01);

    EXPECT_NEAR(near.left, near.right, 10);
    Level east = at(5, 0, 0, 0, 1), behind = at(5, 0, 0, 0, -1), above = at(0, 0, -5, 0, 1);
    EXPECT_GT(east.right, east.left * 3) << "facing +y, +x is on the right";
    EXPECT_GT(behind.left, behind.right * 3);
    EXPECT_NEAR(above.left, above.right, 10);

    const f32 moved[3] = {100, 1000, 300};
    HostSoundSetSpace(sound, moved, 10, 50);
    EXPECT_GT(Measure(audio.Render(4410), 1000).left, 1000) << "not before the commit";
    HostSoundRelease(sound);
}

TEST(HostAudio, AStreamNeitherClicksNorStarves) {
    // 0.5 s of ring, filled behind the reader as the decoder does, while the tone goes on for 4 s.
    Audio audio;
    constexpr u32 kRing = 22050 * 2, gap = 32, frames = RATE * 4;
    HostSound* ring = HostSoundCreate(audio.handle, HostSoundRing, 1, RATE, kRing, nullptr);
    std::vector<s16> tone = Tone(441, frames + RATE);
    u32 written = 0, write = 0;
    auto fill = [&](u32 bytes) {
        void* data[2];
        u32 sizes[2];
        ASSERT_TRUE(HostSoundLock(ring, write, bytes, data[0], sizes[0], data[1], sizes[1]));
        ASSERT_EQ(sizes[0] + sizes[1], bytes);
        for (u32 i = 0; i < 2; ++i) {
            if (sizes[i])
                std::memcpy(data[i], &tone[written], sizes[i]);
            written += sizes[i] / 2;
        }
        HostSoundUnlock(ring);
        write = (write + bytes) % kRing;
    };
    fill(kRing);
    HostSoundPlay(ring, true);
    std::vector<s16> heard = audio.Render(1);
    EXPECT_GE(HostSoundGetPosition(ring), RATE / 4 * 2) << "a busy machine may bring nothing for that long";
    while (heard.size() / 2 < frames) {
        for (s16 sample : audio.Render(7320))             // 166 ms
            heard.push_back(sample);
        u32 room = (HostSoundGetPosition(ring) + kRing - write) % kRing;
        if (room > gap)
            fill((room - gap) & ~1u);
    }
    s32 jump = 0;
    for (size_t i = 2 * 100; i < heard.size(); ++i)
        jump = std::max(jump, std::abs(heard[i] - heard[i - 2]));
    EXPECT_LE(jump, 640) << "the tone's own steepest step is 628";
    EXPECT_NEAR(Measure({heard.end() - RATE, heard.end()}, 441).left, 10000, 50);
    HostSoundRelease(ring);
}

TEST(HostAudio, VoicesEndByThemselves) {
    Audio audio;
    for (u32 flags : {0u, u32(HostSoundPan), u32(HostSoundRing | HostSoundSpace)}) {
        HostSound* sound = audio.Make(Tone(1000, 4410), flags);
        HostSound* other = HostSoundVoice(sound);
        EXPECT_EQ(HostSoundAddRef(sound), 2u);
        EXPECT_EQ(HostSoundRelease(sound), 1u);
        HostSoundPlay(sound, false);
        HostSoundPlay(other, true);
        EXPECT_TRUE(HostSoundIsPlaying(sound));
        audio.Render(8820);
        EXPECT_FALSE(HostSoundIsPlaying(sound)) << flags;
        EXPECT_TRUE(HostSoundIsPlaying(other)) << flags;
        HostSoundStopLooping(other);
        audio.Render(flags & HostSoundRing ? 22050 : 8820);         // a ring has been read further ahead
        EXPECT_FALSE(HostSoundIsPlaying(other)) << flags;
        HostSoundPlay(sound, false);
        EXPECT_GT(Measure(audio.Render(4410), 1000).left, 1000) << "again";
        HostSoundRelease(sound);
        HostSoundRelease(other);
    }
}

TEST(HostAudio, MoreVoicesThanSources) {
    Audio audio;
    HostSound* sound = audio.Make(Tone(1000, RATE, RATE, 10));
    std::vector<HostSound*> voices;
    for (u32 i = 0; i < 520; ++i) {
        voices.push_back(HostSoundVoice(sound));
        HostSoundPlay(voices.back(), true);
    }
    EXPECT_TRUE(HostSoundIsPlaying(voices[511]));
    EXPECT_FALSE(HostSoundIsPlaying(voices[512]));
    audio.Render(441);
    EXPECT_TRUE(HostSoundIsPlaying(voices[511]));
    for (HostSound* voice : voices)
        HostSoundRelease(voice);
    audio.Render(441);
    HostSoundPlay(sound, true);
    EXPECT_TRUE(HostSoundIsPlaying(sound));
    HostSoundRelease(sound);
}

// Each sound is counted once, whoever sees its end first.
TEST(HostAudio, SoundsAreReleasedWhileTheyEnd) {
    Audio audio;
    std::atomic<bool> done = false;
    std::thread mixer([&] {
        while (!done)
            audio.Render(64);
    });
    f64 length = 100;                                       // microseconds; settles at the moment of the end
    for (u32 i = 0; i < 200; ++i) {
        HostSound* sound = audio.Make(Tone(1000, 64));
        HostSoundPlay(sound, false);
        const auto end = std::chrono::steady_clock::now() + std::chrono::duration<f64, std::micro>(length);
        while (std::chrono::steady_clock::now() < end) {}
        length *= HostSoundIsPlaying(sound) ? 1.02 : 0.98;
        HostSoundRelease(sound);
    }
    done = true;
    mixer.join();
    HostSound* last = audio.Make(Tone(1000, 64));
    HostSoundPlay(last, false);
    EXPECT_TRUE(HostSoundIsPlaying(last));
    HostSoundRelease(last);
}

TEST(HostAudio, AnEnvironmentEchoesAndMuffles) {
    auto play = [](s32 occlusion, s32 room) {
        Audio audio;
        HostReverb hall = {room, 0, 0, 0, 200, 0, 2, 1, 1, 0.02f, {}, 0.25f, 0, 0.25f, 0, 0.03f, {}, 1, 0};
        HostAudioSetReverb(audio.handle, hall);
        HostSound* sound = audio.Make(Tone(8000, 4410), HostSoundSpace);
        HostSoundSetEnvironment(sound, 0, 0, 0, 0, occlusion);
        HostAudioCommit(audio.handle);
        HostSoundPlay(sound, false);
        f64 direct = Measure(audio.Render(4000), 8000).left;
        audio.Render(8820);
        f64 tail = 0;
        for (s16 sample : audio.Render(8820))
            tail = std::max(tail, std::fabs(f64(sample)));
        HostSoundRelease(sound);
        return std::pair(direct, tail);
    };
    auto hall = play(0, 0), dry = play(0, -10000), wall = play(-4000, -10000);
    EXPECT_GT(hall.second, 50) << "goes on after the sound has ended";
    EXPECT_LE(dry.second, 1);
    EXPECT_LT(wall.first, dry.first * 0.2) << "a wall takes the high tones";
}

TEST(HostAudio, PlaysOnADeviceOfItsOwn) {
    // The mixer's null output runs in real time, with the feeder on its thread.
    if (!std::getenv("ALSOFT_DRIVERS"))
        GTEST_SKIP() << "would be heard; ./test chooses the null output";
    HostAudioInfo info;
    HostAudio* audio = HostAudioOpen({}, info);
    ASSERT_NE(audio, nullptr);
    EXPECT_EQ(info.voices2d, 256u);
    EXPECT_EQ(info.effects, 3u);
    std::vector<s16> tone = Tone(1000, 4410);
    HostSound* sound = HostSoundCreate(audio, HostSoundSpace, 1, RATE, 8820, tone.data());
    HostSoundPlay(sound, false);
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (HostSoundIsPlaying(sound) && std::chrono::steady_clock::now() < end) {
        const f32 position[3] = {}, ahead[3] = {0, 1, 0};
        HostAudioSetListener(audio, position, ahead);
        HostAudioCommit(audio);                   // while the feeder reads what was committed before
    }
    EXPECT_FALSE(HostSoundIsPlaying(sound));
    EXPECT_FALSE(HostAudioFailed(audio));
    HostSoundPlay(sound, true);
    HostAudioClose(audio);
    EXPECT_FALSE(HostSoundIsPlaying(sound));
    EXPECT_EQ(HostSoundRelease(sound), 0u);
}
