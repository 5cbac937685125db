/*
 * Plays generated tones through the mixer and measures the rendered samples to check pitch,
 * volume, panning, position, streaming, voice limits and reverb. Except in the last test, there is
 * no output device: a test pulls the sound with Render, so time passes by rendered frames and not
 * by the clock. Before a level is measured, a short stretch is often rendered and dropped to let
 * changes settle. Position and environment settings take effect with HostAudioCommit. Sounds are
 * counted by reference, and each test releases what it has created.
 */
#include "Host/HostAudio.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <thread>

namespace {

constexpr u32 RATE = 44100;

// Peak amplitudes in sample units: a tone made with an amplitude of 10000 ideally measures 10000.
struct Level { f64 left, right; };

std::vector<s16> MakeTone(f64 frequency, u32 frames, u32 rate = RATE, f64 amplitude = 10000) {
    std::vector<s16> samples(frames);
    for (u32 i = 0; i < frames; ++i)
        samples[i] = s16(std::lround(amplitude * std::sin(2 * std::numbers::pi * frequency * i / rate)));
    return samples;
}

// Returns the level of one frequency in each channel.
Level MeasureLevel(const std::vector<s16>& stereo, f64 frequency) {
    // Correlates the samples with a cosine and a sine of the frequency; the length of both sums
    // together doesn't depend on the phase. A tone of amplitude A sums up to A * frames / 2, and
    // the size counts two samples for each frame, hence the factor 4 / size. It is accurate for
    // whole periods, such as 8820 frames with 200 periods of 1000 Hz.
    f64 levels[2] = {};
    for (u32 channel = 0; channel < 2; ++channel) {
        f64 real = 0, imaginary = 0;
        for (size_t i = channel; i < stereo.size(); i += 2) {
            f64 angle = 2 * std::numbers::pi * frequency * f64(i / 2) / RATE;
            real += stereo[i] * std::cos(angle);
            imaginary += stereo[i] * std::sin(angle);
        }
        levels[channel] = 4 * std::hypot(real, imaginary) / f64(stereo.size());
    }
    return {levels[0], levels[1]};
}

// A mixer without a device.
class TestAudio {
public:
    explicit TestAudio(bool linearPan = false) {
        HostAudioInfo info;
        handle = HostAudioOpen({linearPan, true}, info);
    }
    ~TestAudio() { HostAudioClose(handle); }
    std::vector<s16> Render(u32 frames) {
        // Left and right samples alternate, so each frame takes two values.
        std::vector<s16> stereo(frames * 2);
        HostAudioRender(handle, stereo.data(), frames);
        return stereo;
    }
    HostSound* CreateSound(const std::vector<s16>& samples, u32 flags = 0, u32 rate = RATE) {
        return HostSoundCreate(handle, flags, 1, rate, u32(samples.size() * 2), samples.data());
    }
    HostAudio* handle;
};

}  // namespace

TEST(HostAudio, PlaysTonesAtTheRightPitchAndLevel) {
    // Volumes are hundredths of a decibel: -600 gives 10^(-600 / 2000) = 0.501, or 5012. Playing
    // the data at half its rate halves the pitch, while data recorded at 22050 Hz keeps its pitch.
    struct { s32 volume; u32 dataRate, rate; f64 pitch, level; } cases[] = {
        {0, RATE, RATE, 1000, 10000}, {-600, RATE, RATE, 1000, 5012}, {0, 22050, 22050, 1000, 10000},
        {0, RATE, RATE / 2, 500, 10000}, {-10000, RATE, RATE, 1000, 0}};
    for (const auto& c : cases) {
        for (u32 flags : {0u, u32(HostSoundPan)}) {
            TestAudio audio;
            // One second of 1000 Hz has whole periods, so the loop has no jump at its end.
            HostSound* sound = audio.CreateSound(MakeTone(1000, c.dataRate, c.dataRate), flags, c.dataRate);
            HostSoundSetVolume(sound, c.volume);
            HostSoundSetRate(sound, c.rate);
            HostSoundPlay(sound, true);
            audio.Render(4410);
            Level level = MeasureLevel(audio.Render(8820), c.pitch);
            // The added 5 leaves some tolerance for the silent case, where 2% of the level would
            // be 0.
            EXPECT_NEAR(level.left, c.level, c.level * 0.02 + 5) << c.volume << ' ' << c.rate << ' ' << flags;
            EXPECT_NEAR(level.right, level.left, 5);
            HostSoundRelease(sound);
        }
    }
}

TEST(HostAudio, PanLowersTheFarChannel) {
    // A positive pan lowers the left channel, and the other one stays at 10000. By default, the
    // pan is in units of 100 dB: 0.06 is 6 dB, or 5012. A linear pan is a plain factor: 1 - 0.25
    // gives 7500.
    struct { f32 pan; bool isLinear; f64 left, right; } cases[] = {
        {0.06f, false, 5012, 10000}, {-1, false, 10000, 0}, {0.25f, true, 7500, 10000}, {-0.5f, true, 10000, 5000}};
    for (const auto& c : cases) {
        TestAudio audio(c.isLinear);
        HostSound* sound = audio.CreateSound(MakeTone(1000, RATE), HostSoundPan);
        HostSoundSetPan(sound, c.pan);
        HostSoundPlay(sound, true);
        audio.Render(4410);
        Level level = MeasureLevel(audio.Render(8820), 1000);
        EXPECT_NEAR(level.left, c.left, 100) << c.pan;
        EXPECT_NEAR(level.right, c.right, 100) << c.pan;

        // With the pan mirrored during playback, the left channel must take over the level that
        // the right one had.
        HostSoundSetPan(sound, -c.pan);
        audio.Render(4410);
        EXPECT_NEAR(MeasureLevel(audio.Render(4410), 1000).left, c.right, 100) << "within a tenth of a second";
        HostSoundRelease(sound);
    }
}

TEST(HostAudio, VolumeDependsOnDistanceAndDirection) {
    TestAudio audio;
    HostSound* sound = audio.CreateSound(MakeTone(1000, RATE), HostSoundSpace);
    HostSoundPlay(sound, true);
    // Takes a position relative to the listener, who is away from the origin, so a mixer that
    // ignored the listener's position would fail.
    auto measureAt = [&](f32 x, f32 y, f32 z, f32 facingX, f32 facingY) {
        const f32 listener[3] = {100, 200, 300}, position[3] = {100 + x, 200 + y, 300 + z},
                  facing[3] = {facingX, facingY, 0};
        HostAudioSetListener(audio.handle, listener, facing);
        HostSoundSetSpace(sound, position, 10, 50);
        HostAudioCommit(audio.handle);
        audio.Render(8820);
        return MeasureLevel(audio.Render(8820), 1000);
    };
    // Up to the minimum distance of 10 the level is full, and then it falls with 10 / distance:
    // 0.5 at 20 and 0.25 at 40. Beyond the maximum of 50, the sound is silent.
    Level near = measureAt(0, 5, 0, 0, 1), half = measureAt(0, 20, 0, 0, 1), quarter = measureAt(0, 40, 0, 0, 1),
          tooFar = measureAt(0, 51, 0, 0, 1);
    EXPECT_GT(near.left, 5000);
    EXPECT_NEAR(half.left / near.left, 0.5, 0.01);
    EXPECT_NEAR(quarter.left / near.left, 0.25, 0.01);
    EXPECT_LT(tooFar.left, 5);
    HostAudioSetRolloff(audio.handle, 3);
    // The rolloff multiplies the distance beyond the minimum: 10 / (10 + 3 * (20 - 10)) = 0.25.
    EXPECT_NEAR(measureAt(0, 20, 0, 0, 1).left / near.left, 0.25, 0.01);

    EXPECT_NEAR(near.left, near.right, 10);
    Level onTheRight = measureAt(5, 0, 0, 0, 1), onTheLeft = measureAt(5, 0, 0, 0, -1),
          above = measureAt(0, 0, -5, 0, 1);
    EXPECT_GT(onTheRight.right, onTheRight.left * 3) << "facing +y, +x is on the right";
    EXPECT_GT(onTheLeft.left, onTheLeft.right * 3);
    EXPECT_NEAR(above.left, above.right, 10);

    // This position is 800 away and would be silent, so a level that is still high shows that the
    // change is waiting.
    const f32 newPosition[3] = {100, 1000, 300};
    HostSoundSetSpace(sound, newPosition, 10, 50);
    EXPECT_GT(MeasureLevel(audio.Render(4410), 1000).left, 1000) << "not before the commit";
    HostSoundRelease(sound);
}

TEST(HostAudio, StreamsPlayWithoutClicksOrGaps) {
    // Plays 4 s of a tone through a ring of 0.5 s. Like the decoder, the test refills the ring up to just before the
    // mixer's read position.
    TestAudio audio;
    // Sizes are in bytes: 44100 bytes are 22050 samples, or 0.5 s. The gap keeps the write offset
    // from catching up with the read position, since equal offsets would look like a ring with no
    // free space.
    constexpr u32 ringSize = 22050 * 2, gap = 32, frames = RATE * 4;
    HostSound* ring = HostSoundCreate(audio.handle, HostSoundRing, 1, RATE, ringSize, nullptr);
    std::vector<s16> tone = MakeTone(441, frames + RATE);
    u32 writtenSamples = 0, writeOffset = 0;
    // The locked range is split in two when it crosses the end of the ring. Writing 10000 bytes at
    // offset 40000 puts 4100 at the end and 5900 at the start, and the next offset is 5900.
    auto fill = [&](u32 bytes) {
        void* data[2];
        u32 sizes[2];
        ASSERT_TRUE(HostSoundLock(ring, writeOffset, bytes, data[0], sizes[0], data[1], sizes[1]));
        ASSERT_EQ(sizes[0] + sizes[1], bytes);
        for (u32 i = 0; i < 2; ++i) {
            if (sizes[i])
                std::memcpy(data[i], &tone[writtenSamples], sizes[i]);
            writtenSamples += sizes[i] / 2;
        }
        HostSoundUnlock(ring);
        writeOffset = (writeOffset + bytes) % ringSize;
    };
    fill(ringSize);
    HostSoundPlay(ring, true);
    std::vector<s16> output = audio.Render(1);
    EXPECT_GE(HostSoundGetPosition(ring), RATE / 4 * 2) << "reads ahead, in case a busy machine delays the mixer";
    while (output.size() / 2 < frames) {
        for (s16 sample : audio.Render(7320))             // 166 ms
            output.push_back(sample);
        // Adding the ring size keeps the unsigned difference positive when the reader has wrapped:
        // (10000 + 44100 - 40000) % 44100 = 14100 bytes. The mask below keeps whole 16-bit
        // samples.
        u32 freeSize = (HostSoundGetPosition(ring) + ringSize - writeOffset) % ringSize;
        if (freeSize > gap)
            fill((freeSize - gap) & ~1u);
    }
    s32 largestStep = 0;
    // Compares samples of the same channel, two values apart, and skips the first 100 frames,
    // where playback starts.
    for (size_t i = 2 * 100; i < output.size(); ++i)
        largestStep = std::max(largestStep, std::abs(output[i] - output[i - 2]));
    EXPECT_LE(largestStep, 640) << "the tone itself has steps of up to 628";
    EXPECT_NEAR(MeasureLevel({output.end() - RATE, output.end()}, 441).left, 10000, 50);
    HostSoundRelease(ring);
}

TEST(HostAudio, VoicesStopAtTheEndOfTheirData) {
    TestAudio audio;
    for (u32 flags : {0u, u32(HostSoundPan), u32(HostSoundRing | HostSoundSpace)}) {
        HostSound* sound = audio.CreateSound(MakeTone(1000, 4410), flags);
        // The second voice plays the same data but starts, loops and ends on its own, and has its
        // own reference to release.
        HostSound* loopingVoice = HostSoundVoice(sound);
        EXPECT_EQ(HostSoundAddRef(sound), 2u);
        EXPECT_EQ(HostSoundRelease(sound), 1u);
        HostSoundPlay(sound, false);
        HostSoundPlay(loopingVoice, true);
        EXPECT_TRUE(HostSoundIsPlaying(sound));
        // Twice the length of the data, so the single playback must have ended while the loop goes
        // on.
        audio.Render(8820);
        EXPECT_FALSE(HostSoundIsPlaying(sound)) << flags;
        EXPECT_TRUE(HostSoundIsPlaying(loopingVoice)) << flags;
        HostSoundStopLooping(loopingVoice);
        audio.Render(flags & HostSoundRing ? 22050 : 8820);         // the mixer reads a ring further ahead
        EXPECT_FALSE(HostSoundIsPlaying(loopingVoice)) << flags;
        HostSoundPlay(sound, false);
        EXPECT_GT(MeasureLevel(audio.Render(4410), 1000).left, 1000) << "a finished sound can play again";
        HostSoundRelease(sound);
        HostSoundRelease(loopingVoice);
    }
}

TEST(HostAudio, PlaysAtMost512VoicesAtOnce) {
    TestAudio audio;
    // With an amplitude of 10, even 512 voices add up to only 5120, well within 16 bits.
    HostSound* sound = audio.CreateSound(MakeTone(1000, RATE, RATE, 10));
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
    // After the release of playing voices, the mixer runs once more before a new sound claims a
    // place.
    audio.Render(441);
    HostSoundPlay(sound, true);
    EXPECT_TRUE(HostSoundIsPlaying(sound));
    HostSoundRelease(sound);
}

// Both the mixer and HostSoundRelease may notice that a sound has ended, but it must be counted only once. Otherwise,
// no more sounds could be played.
TEST(HostAudio, SoundsCanBeReleasedWhileTheyEnd) {
    TestAudio audio;
    std::atomic<bool> isDone = false;
    std::thread mixer([&] {
        while (!isDone)
            audio.Render(64);
    });
    f64 waitTime = 100;                                     // in microseconds; approaches the sound's length
    for (u32 i = 0; i < 200; ++i) {
        HostSound* sound = audio.CreateSound(MakeTone(1000, 64));
        HostSoundPlay(sound, false);
        const auto endTime = std::chrono::steady_clock::now() + std::chrono::duration<f64, std::micro>(waitTime);
        while (std::chrono::steady_clock::now() < endTime) {}
        // Waits 2% longer if the sound was still playing and 2% less if it had ended. The wait
        // thus hovers around the end of the sound, where the release and the mixer meet.
        waitTime *= HostSoundIsPlaying(sound) ? 1.02 : 0.98;
        HostSoundRelease(sound);
    }
    // The thread uses `audio` and `isDone` by reference, so it must be joined before they are
    // destroyed.
    isDone = true;
    mixer.join();
    HostSound* finalSound = audio.CreateSound(MakeTone(1000, 64));
    HostSoundPlay(finalSound, false);
    EXPECT_TRUE(HostSoundIsPlaying(finalSound));
    HostSoundRelease(finalSound);
}

TEST(HostAudio, EnvironmentAddsReverbAndOcclusion) {
    struct Result { f64 level, tail; };                     // while the sound plays, and afterwards
    auto play = [](s32 occlusion, s32 room) {
        TestAudio audio;
        HostReverb reverb = {room, 0, 0, 0, 200, 0, 2, 1, 1, 0.02f, {}, 0.25f, 0, 0.25f, 0, 0.03f, {}, 1, 0};
        HostAudioSetReverb(audio.handle, reverb);
        HostSound* sound = audio.CreateSound(MakeTone(8000, 4410), HostSoundSpace);
        HostSoundSetEnvironment(sound, 0, 0, 0, 0, occlusion);
        HostAudioCommit(audio.handle);
        HostSoundPlay(sound, false);
        // 4000 frames are fewer than the sound's 4410, so the level is measured while it still
        // plays.
        f64 level = MeasureLevel(audio.Render(4000), 8000).left;
        // The rest of the sound passes in this dropped stretch, so what is heard afterwards can
        // only be reverb.
        audio.Render(8820);
        f64 tail = 0;
        for (s16 sample : audio.Render(8820))
            tail = std::max(tail, std::fabs(f64(sample)));
        HostSoundRelease(sound);
        return Result{level, tail};
    };
    // A room level of -10000 turns the reverb off. `open` and `wall` differ only in their
    // occlusion, which makes `open` the reference for the muffled level.
    Result hall = play(0, 0), open = play(0, -10000), wall = play(-4000, -10000);
    EXPECT_GT(hall.tail, 50) << "the reverb continues after the sound";
    EXPECT_LE(open.tail, 1);
    EXPECT_LT(wall.level, open.level * 0.2) << "a wall muffles high tones";
}

TEST(HostAudio, PlaysInRealTimeOnOutputDevice) {
    // The null output runs in real time, with a feeder thread.
    if (!std::getenv("ALSOFT_DRIVERS"))
        GTEST_SKIP() << "would be audible; ./test selects the null output";
    HostAudioInfo info;
    HostAudio* audio = HostAudioOpen({}, info);
    ASSERT_NE(audio, nullptr);
    EXPECT_EQ(info.voices2d, 256u);
    EXPECT_EQ(info.effects, 3u);
    std::vector<s16> tone = MakeTone(1000, 4410);
    HostSound* sound = HostSoundCreate(audio, HostSoundSpace, 1, RATE, 8820, tone.data());
    HostSoundPlay(sound, false);
    // The limit keeps the test from hanging if the sound never ends.
    const auto endTime = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (HostSoundIsPlaying(sound) && std::chrono::steady_clock::now() < endTime) {
        const f32 position[3] = {}, ahead[3] = {0, 1, 0};
        HostAudioSetListener(audio, position, ahead);
        HostAudioCommit(audio);                   // while the feeder reads the previous values
    }
    EXPECT_FALSE(HostSoundIsPlaying(sound));
    EXPECT_FALSE(HostAudioFailed(audio));
    // The device is closed while the sound still loops. The sound must survive that, report that
    // it has stopped, and be freed by its own last release.
    HostSoundPlay(sound, true);
    HostAudioClose(audio);
    EXPECT_FALSE(HostSoundIsPlaying(sound));
    EXPECT_EQ(HostSoundRelease(sound), 0u);
}
