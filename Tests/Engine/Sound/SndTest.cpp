/*
 * Plays generated tones and small scripts through the sound engine and measures the peaks of the
 * rendered samples. The fixture runs the engine on a simulated clock with a loopback device, so a
 * test decides when decoding happens (Decode) and when time passes (Listen). The usual order is to
 * write files, start a sound, call Decode, then call Listen and compare peaks. A scripted sound
 * often needs Decode, a short Listen and Decode again, because its own files are requested only
 * once the script runs. Volumes, device choice and clock are shared global state, so the fixture
 * sets them up and puts several back.
 */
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

// A step of 10 ms is exactly 441 frames at this rate, so Listen loses no fraction of a frame
// between steps.
constexpr u32 RATE = 44100;
constexpr f64 LEVEL = 16384;            // the loudest sample of the tones
constexpr s32 NOISE = 2;                // the mixer's own noise

// Absolute values, so both fields start at 0 and can reach 32768, which would not fit into an s16.
struct Peaks { s32 left = 0, right = 0; };

// The text may contain 0 bytes. Its length comes from the range and not from a terminator.
std::string Bytes(std::span<const u8> data) { return {data.begin(), data.end()}; }

// Makes an MP3 file so large that it is streamed, by adding a tag that decoders skip.
std::string MakeLong(std::string mp3) {
    // With 7 bits in each of the four bytes, 0x41000 (266,240) becomes 0, 0x10, 0x20, 0, because
    // 16 * 16384 + 32 * 128 = 266,240. The high bit of each byte stays 0, as the ID3 header
    // requires.
    const u32 size = 0x41000;
    std::string tag = {'I', 'D', '3', 4, 0, 0};
    for (u32 shift : {21, 14, 7, 0})
        tag += char(size >> shift & 0x7F);
    // The length in the header counts only the zeros after the 10 header bytes, so the MP3 frames
    // begin exactly where a decoder resumes after skipping the tag.
    return tag + std::string(size, '\0') + mp3;
}

// A count of 0 gives an empty string: the test comes before the decrement, and the wrapped counter
// isn't used afterwards.
std::string Repeat(const std::string& text, u32 count) {
    std::string result;
    while (count--)
        result += text;
    return result;
}

// The opcodes of scripts that the tests need.
enum Opcode : u8 {
    GET_LOCAL = 0, SET_LOCAL = 1, PUSH = 2, POP = 3, JUMP_IF_ZERO = 7, JUMP_IF_NOT_ZERO = 8, JUMP = 9, END = 10,
    WAIT = 11, PLAY = 13, VOLUME = 15, SELECT_MODE = 17, DURATION = 19, PLAY_MUSIC = 26, WAIT_UNTIL_QUIET = 27,
    SELECT_REVERB = 29, CALL = 37, RANDOM_EXCEPT = 39, FADE_CHANNEL = 41, FADE_REVERB = 42, GET_VARIABLE = 45,
};
// One opcode followed by its operand bytes. The constructors are implicit on purpose of use: a
// script can list a bare opcode such as PLAY, or braces such as {GET_LOCAL, {0}}, next to the
// results of Push and JumpTo.
struct Instruction {
    Instruction(Opcode opcode) : bytes{opcode} {}
    Instruction(Opcode opcode, std::vector<u8> operand) : bytes(std::move(operand)) {
        // The opcode must come before the operand in the code, so it is inserted in front of the
        // bytes that were moved in.
        bytes.insert(bytes.begin(), opcode);
    }
    std::vector<u8> bytes;
};
// Takes 5 bytes, with the lowest byte of the value first: Push(500) gives 2, 0xF4, 1, 0, 0.
Instruction Push(u32 value) { return {PUSH, {u8(value), u8(value >> 8), u8(value >> 16), u8(value >> 24)}}; }
// Takes 3 bytes. The position is a byte offset from the start of the code, not an instruction
// number, and can be 255 at most because the upper operand byte is fixed at 0. In the script
// variable.snd the target 15 is END: Push 5 + GET_VARIABLE 1 + jump 3 + Push 5 + PLAY 1. Adding an
// instruction before a target means counting again.
Instruction JumpTo(u8 position, Opcode opcode = JUMP) { return {opcode, {position, 0}}; }

// Returns a script file. `names` are the files that it plays, each terminated by a 0 character.
std::string Script(std::u16string_view names, std::initializer_list<Instruction> instructions) {
    std::vector<u8> code;
    // The instructions are joined without gaps or padding, which is what makes the byte offsets
    // given to JumpTo valid.
    for (const Instruction& instruction : instructions)
        code.insert(code.end(), instruction.bytes.begin(), instruction.bytes.end());
    return Bytes(SoundScriptWrite(names, code));
}
// Plays file 0, waits for 500 ms and plays it again. The explicit length 9 keeps the terminator in
// the list of names; without a length, the view would end before the 0 character.
std::string PlayTwiceScript() {
    return Script(std::u16string_view(u"mono.mp3\0", 9), {Push(0), PLAY, Push(500), WAIT, Push(0), PLAY, END});
}

// Gives each test a running engine with two short tones, mono.mp3 and stereo.mp3, and the helpers
// that move its time forward. Decode lets work finish without moving the simulated time, while
// Listen moves it in steps of 10 ms.
class Snd : public testing::Test {
protected:
    void SetUp() override {
        // The test gets its own property table, installed before the engine starts and removed
        // only after the engine has shut down.
        PropSetThreadTable(table = PropTableCreate(PropEmpty));
        TimeSetSimulated(1000, 1);
        TimeUseSimulatedClock();
        folder.Write("mono.mp3", Bytes(kMp3Tone22));
        folder.Write("stereo.mp3", Bytes(kMp3Tone44));
        // Loopback has to be chosen before SndInit. It lets SndDevRender hand the mixed samples to
        // the test.
        SndDevSetLoopback(true);
        SndResetOptions();
        // Channel volumes are global, and several tests change them, so each test starts from 1.
        for (u32 channel = 0; channel < SndChannelCount; ++channel)
            SndSetChannelVolume(channel, 1);
        SndSetCategoryFile(nullptr);
        SndInit(1);
        // ASSERT stops the setup here, and googletest then skips the test body, which would
        // otherwise measure silence.
        ASSERT_FALSE(SndIsOff());
    }
    void TearDown() override {
        // The engine goes first, while its device, clock and property table are still in place.
        // The device choice is put back because some tests select the mute or the hardware output.
        SndShutdown();
        SndSetDeviceChoice(SND_OUTPUT_AUTO);
        SndDevSetLoopback(false);
        TimeUseRealClock();
        // The table is detached from the thread before it is destroyed, so the thread doesn't keep
        // a pointer to freed memory.
        PropSetThreadTable(nullptr);
        PropTableDestroy(table);
    }

    std::u16string Name(std::u16string_view file) const { return folder.Path(file); }

    // Lets the decoder finish its work while the time of the sounds stands still.
    void Decode() {
        // Each round updates first and checks afterwards, so a request made just before this call
        // is seen. The limit turns a sound that stays in the loading state into a failure instead
        // of an endless loop.
        for (u32 i = 0; i < 2000; ++i) {
            SndUpdate();
            if (!SndSoundsCount().waiting && !SndMusicIsLoading())
                return;
            WaitForThreads();
        }
        // FAIL returns only from this helper. The calling test goes on with the failure recorded,
        // and its later peaks may then be meaningless.
        FAIL() << "A sound is still loading";
    }

    // Advances the time and returns the loudest samples that are played.
    Peaks Listen(u32 ms) {
        Peaks peaks;
        // Times are rounded up to whole steps: Listen(50) renders 5 * 441 frames, and Listen(15)
        // would play 20 ms.
        for (u32 passed = 0; passed < ms; passed += 10) {
            // The clock moves before the update, so that the engine handles whatever is due at the
            // new time before the samples of this step are rendered.
            TimeAdvanceSimulated(10);
            SndUpdate();
            s16 samples[RATE / 100][2];
            SndDevRender(samples[0], RATE / 100);
            for (const auto& sample : samples) {
                // The sample is widened before its sign is removed, because 32768 doesn't fit into
                // an s16.
                peaks.left = std::max(peaks.left, std::abs(s32(sample[0])));
                peaks.right = std::max(peaks.right, std::abs(s32(sample[1])));
            }
        }
        return peaks;
    }

    // Like Listen, but returns only the peak of the left channel, and lets the decoder refill the streams whenever
    // `passed` is a multiple of 2000. `passed` is the time since the start of the sound, in ms.
    s32 ListenToStream(u32 passed, u32 ms) {
        // Callers must advance `passed` in steps that divide 2000, such as 20, 50 or 100. Steps of
        // 30 would meet a multiple of 2000 only every 6000 ms, and the stream could run dry in
        // between. The value 0 counts as a multiple too, so the first call also loads the sound.
        if (passed % 2000 == 0) {
            Decode();
            // Wake up the decoder with an empty request, so that it refills the streams.
            const SndDecodedPtr request = SndDecodeStart(std::make_shared<std::vector<u8>>(), 0);
            // The simulated time stands still during this wait, so refilling doesn't shorten the
            // sound that the test measures.
            WaitForThreads();
        }
        return Listen(ms).left;
    }

    // Listens until it is silent. Fades use the real time, so a busy machine plays fewer samples of them.
    void ExpectFade() {
        // Starts at full level so that the loop runs at least once. It gives up after 1000 rounds,
        // which is about 50 seconds of real sleep.
        s32 peak = s32(LEVEL);
        bool wasQuieter = false;
        for (u32 i = 0; i < 1000 && peak > NOISE; ++i) {
            HostSleep(50);
            peak = Listen(10).left;
            // Some round must fall between the noise and 75 percent of the full level, which is
            // 12288. Without this condition, a sound that is cut off at once would also pass as a
            // fade.
            wasQuieter |= peak > NOISE && peak < LEVEL * 0.75;
        }
        EXPECT_TRUE(wasQuieter);
        EXPECT_LE(peak, NOISE);
    }

    // Members are destroyed in reverse order, so the archive below is released before the folder
    // that holds its file. Keep them in this order.
    TestFolder folder;
    HandlePtr<HArchive> archive;
    PropTable* table = nullptr;
};

}  // namespace

TEST_F(Snd, PlaysFilesWithExpectedVolumeAndLength) {
    // The expected level is the tone's level times both volumes: 0.5 * 0.5 leaves a quarter, 4096.
    // The flag of the category also serves as the channel number for SndSetChannelVolume.
    struct { const char16_t* file; u32 flags; f32 channelVolume, volume; f64 level; } cases[] = {
        {u"mono.mp3", SND_UI, 1, 1, LEVEL},          {u"stereo.mp3", SND_UI, 1, 1, LEVEL},
        {u"mono.mp3", SND_EFFECT, 0.5f, 1, LEVEL / 2}, {u"mono.mp3", SND_DIALOG, 0.5f, 0.5f, LEVEL / 4},
        {u"mono.mp3", SND_DIALOG, 0, 1, 0},
    };
    for (const auto& c : cases) {
        SndSetChannelVolume(c.flags, c.channelVolume);
        const HSound sound = SndPlay(Name(c.file).c_str(), c.flags);
        // Set before Decode, while the sound is still loading, so the volume applies from the
        // first sample.
        SndSetVolume(sound, c.volume);
        Decode();
        EXPECT_TRUE(SndIsPlaying(sound));
        Listen(50);                     // skip the encoder's silence
        const Peaks peaks = Listen(50);
        // The added 2 keeps the tolerance above zero for the silent case, where only the mixer's
        // noise remains.
        EXPECT_NEAR(peaks.left, c.level, c.level * 0.1 + 2) << c.flags;
        EXPECT_NEAR(peaks.right, peaks.left, 20);
        // The sound has now had 300 ms in total, which is more than the whole tone needs.
        Listen(200);
        EXPECT_FALSE(SndIsPlaying(sound));
        EXPECT_LE(Listen(50).left, NOISE);
        HandleClose(sound);
    }
}

TEST_F(Snd, ClosingHandleEndsOnlyLoops) {
    for (bool isLoop : {false, true}) {
        const HSound sound = SndPlay(Name(u"mono.mp3").c_str(), SND_UI | (isLoop ? u32(SND_LOOP) : 0));
        Decode();
        Listen(50);
        HandleClose(sound);
        // One step for the closing to take effect, so the next peak contains no samples from
        // before it.
        Listen(10);
        EXPECT_NEAR(Listen(20).left, isLoop ? 0 : LEVEL, LEVEL * 0.1);
        // Lets the sound that isn't a loop run out, so it can't be heard in the next round.
        Listen(200);
    }
}

TEST_F(Snd, StoppedSoundsFadeOut) {
    const HSound sound = SndPlay(Name(u"mono.mp3").c_str(), SND_UI | SND_LOOP);
    Decode();
    Listen(300);
    // The sound counts as stopped at once, although it can still be heard while it fades. That is
    // why SndIsPlaying is checked before the fade.
    SndStop(sound, 2000);
    EXPECT_FALSE(SndIsPlaying(sound));
    ExpectFade();
    HandleClose(sound);
}

TEST_F(Snd, PositionedLoopsAreAudibleOnlyInRange) {
    // `left` and `right` only say whether a side is audible. The cases are a loop straight ahead,
    // one extremely far away, one far beyond its range of 100, and one directly to the right.
    struct { Vec3 position; f32 range; f64 left, right; } cases[] = {
        {{0, 100, 0}, 0, 1, 1}, {{100'000'000, 0, 0}, 0, 0, 0}, {{0, 20'000, 0}, 100, 0, 0}, {{300, 0, 0}, 0, 0, 1}};
    for (const auto& c : cases) {
        const HSound sound =
            SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_LOOP | SND_MOVES, c.position, c.range);
        Decode();
        Listen(100);
        Peaks peaks = Listen(200);
        EXPECT_EQ(peaks.right > 3000, c.right != 0) << c.position.x << ' ' << peaks.right;
        EXPECT_EQ(peaks.left > 3000, c.left != 0) << c.position.x << ' ' << peaks.left;
        // Wherever the loop began, it must become audible after moving close to the listener, so
        // being out of range may not end it for good.
        SndSetPosition(sound, {0, 30, 0});
        Listen(100);
        peaks = Listen(200);
        EXPECT_GT(peaks.left, 3000) << c.position.x;
        // A position that isn't a number must not silence the loop or spoil the mix.
        SndSetPosition(sound, {NAN, 0, 0});
        EXPECT_GT(Listen(200).left, 3000);
        HandleClose(sound);
        Listen(50);
    }
}

TEST_F(Snd, TurningListenerSwapsSides) {
    const HSound loop = SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_LOOP, {100, 0, 0}, 0);
    Decode();
    // The loop stays at x = 100. Facing +y puts it on the right, and facing -y puts it on the
    // left.
    for (f32 facingY : {1.f, -1.f}) {
        SndSetListener({0, 0, 0}, {0, facingY, 0});
        Listen(200);
        const Peaks peaks = Listen(100);
        EXPECT_GT(facingY > 0 ? peaks.right : peaks.left, LEVEL / 2) << facingY;
    }
    HandleClose(loop);
}

// The position lies to the side, at x = 300, where a mono loop is heard on the right only. Equal
// peaks on both sides show that it has no effect here.
TEST_F(Snd, StereoSoundsIgnoreTheirPosition) {
    for (u32 loopFlag : {0u, u32(SND_LOOP)}) {
        const HSound sound = SndPlayAt(Name(u"stereo.mp3").c_str(), SND_EFFECT | loopFlag, {300, 0, 0}, 0);
        Decode();
        Listen(50);
        const Peaks peaks = Listen(50);
        EXPECT_NEAR(peaks.left, LEVEL, LEVEL * 0.1) << loopFlag;
        EXPECT_NEAR(peaks.right, peaks.left, 20) << loopFlag;
        HandleClose(sound);
        Listen(200);
    }
}

TEST_F(Snd, OnlyNearestLoopsPerCategoryAreAudible) {
    std::vector<HSound> sounds;
    // The distances from the origin grow from 100 to about 215, so no two loops are equally near.
    for (u32 i = 0; i < 20; ++i)
        sounds.push_back(SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_LOOP, {f32(i * 10), 100, 0}, 0));
    Decode();
    Listen(50);
    const u32 audibleCount = SndGetStat(SND_STAT_SOUNDS);
    EXPECT_GE(audibleCount, 8u);
    EXPECT_LE(audibleCount, 12u);
    for (HSound sound : sounds)
        HandleClose(sound);
}

TEST_F(Snd, StreamsLongFilesToTheirEnd) {
    // `ms` is a lower estimate of the audible time. With 50 copies, between 7450 and 9475 ms must
    // be audible, which catches both a stream that stops early and one that repeats data.
    struct { u32 copies, ms; } cases[] = {{1, 100}, {50, 7500}};
    for (const auto& c : cases) {
        folder.Write("long.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), c.copies)));
        const HSound sound = SndPlay(Name(u"long.mp3").c_str(), SND_UI);
        Decode();
        EXPECT_EQ(SndGetStat(SND_STAT_STREAMS), 1u);
        u32 audibleMs = 0, passed = 0;
        // The limit of 20 seconds ends the loop if the stream doesn't, and the check of `passed`
        // below then fails.
        for (; SndIsPlaying(sound) && passed < 20'000; passed += 50)
            audibleMs += ListenToStream(passed, 50) > LEVEL / 2 ? 50 : 0;
        EXPECT_GE(audibleMs, c.ms - 50) << c.copies;
        EXPECT_LE(audibleMs, c.ms * 5 / 4 + 100);
        EXPECT_LT(passed, 15'000u);
        HandleClose(sound);
        SndReinit();                    // removes the file from the cache
    }
}

// Plays the same file without measuring the loudness first.
TEST_F(Snd, MeasuresLoudnessOfCachedFiles) {
    folder.Write("speech.mp3", Repeat(Bytes(kMp3Tone22), 4));
    for (const u32 flags : {0u, u32(SND_LOUDNESS)}) {
        const HSound sound = SndPlayAt(Name(u"speech.mp3").c_str(), SND_DIALOG | flags, {}, 0);
        Decode();
        Listen(300);
        EXPECT_EQ(SndGetLoudness(sound) > 0, flags != 0);
        HandleClose(sound);
    }
}

TEST_F(Snd, InvalidFilesEndImmediatelyAndAreLoggedOnce) {
    folder.Write("noise.mp3", std::string(5000, '\x11'));
    // Larger than the tag that MakeLong adds, so that the streaming path meets invalid data as
    // well.
    folder.Write("longnoise.mp3", std::string(0x50000, '\x11'));
    folder.Write("empty.mp3", "");
    LogReader* const log = LogReaderCreate(false);
    LogLevel level;
    for (const char16_t* file : {u"noise.mp3", u"longnoise.mp3", u"empty.mp3", u"missing.mp3"}) {
        // Both rounds use the same file, and together they may produce only one line in the log.
        for (u32 flags : {0u, u32(SND_LOOP)}) {
            const HSound sound = SndPlay(Name(file).c_str(), SND_UI | flags);
            Decode();
            Listen(20);
            EXPECT_FALSE(SndIsPlaying(sound)) << flags;
            HandleClose(sound);
        }
        const char16_t* line = LogReaderNext(log, &level);
        // The null check comes first, so a missing line fails the test instead of being converted.
        EXPECT_TRUE(line && StrToUtf8(line).find(StrToUtf8(file)) != std::string::npos);
        EXPECT_FALSE(LogReaderNext(log, &level)) << "logged more than once";
    }
    LogReaderDestroy(log);
}

TEST_F(Snd, NewMusicReplacesCurrentTrack) {
    folder.Write("low.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 20)));
    SndPlayRecord record;
    const HMusic first = SndMusicPlay(Name(u"low.mp3").c_str(), record);
    Decode();
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    const HMusic second = SndMusicPlay(Name(u"low.mp3").c_str(), record);
    // There is no Decode between the second and the third call, so the second track is replaced
    // while it may still be loading.
    const HMusic third = SndMusicPlay(Name(u"low.mp3").c_str(), record);
    Listen(200);
    Decode();
    EXPECT_FALSE(SndMusicIsPlaying(first));
    EXPECT_FALSE(SndMusicIsPlaying(second));
    EXPECT_TRUE(SndMusicIsPlaying(third));
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    HandleClose(third);
    // Closing the handle of the current track ends the music. The pause afterwards gives threads
    // and mixer time to finish before the silence is measured.
    WaitForThreads();
    Listen(50);
    EXPECT_LE(Listen(100).left, NOISE);
    HandleClose(first);
    HandleClose(second);
}

TEST_F(Snd, ScriptsWaitBetweenSounds) {
    folder.Write("twice.snd", PlayTwiceScript());
    const HSound sound = SndPlay(Name(u"twice.snd").c_str(), SND_EFFECT);
    Decode();
    std::string timeline;
    // Each character stands for 100 ms. A typical result is "xx...xx.": the first tone, silence
    // until the wait of 500 ms is over, then the second tone.
    for (u32 i = 0; i < 8; ++i) {
        timeline += Listen(100).left > 3000 ? 'x' : '.';
        // The script may have asked for a file during the last step. Loading it here costs no
        // simulated time, so the timeline doesn't shift.
        Decode();
    }
    // Positions 2 to 4, from 200 to 500 ms, must be silent. The counts below therefore find the
    // first tone before 200 ms and the second one after 500 ms.
    EXPECT_EQ(timeline.substr(2, 3), "...") << timeline;
    EXPECT_GT(std::count(timeline.begin(), timeline.begin() + 3, 'x'), 0) << timeline;
    EXPECT_GT(std::count(timeline.begin() + 4, timeline.end(), 'x'), 0) << timeline;
    Listen(500);
    EXPECT_FALSE(SndIsPlaying(sound));
    HandleClose(sound);
}

TEST_F(Snd, ScriptedSoundsPlayAtPositionOfScript) {
    const auto selectModeAndPlayTwice = [](u32 mode) {
        return Script(std::u16string_view(u"mono.mp3\0", 9),
                      {Push(mode), SELECT_MODE, Push(0), PLAY, Push(500), WAIT, Push(0), PLAY, END});
    };
    folder.Write("default.snd", PlayTwiceScript());
    folder.Write("mode0.snd", selectModeAndPlayTwice(0));
    folder.Write("mode1.snd", selectModeAndPlayTwice(1));
    // The category decides whether the sounds have a position, unless the script does.
    const struct { const char* category; const char16_t* script; bool hasPosition; } cases[] = {
        {"[default]\r\n3DMode=1\r\n", u"default.snd", true},
        {"[default]\r\n3DMode=1\r\n", u"mode0.snd", false},
        {"[default]\r\n3DMode=0\r\n", u"mode1.snd", true},
    };
    SndSetListener({0, 0, 0}, {0, 1, 0});
    for (const auto& c : cases) {
        folder.Write("categories.ini", c.category);
        SndSetCategoryFile(Name(u"categories.ini").c_str());
        const HSound sound = SndPlayAt(Name(c.script).c_str(), SND_EFFECT, {50, 0, 0}, 0);
        // One round lasts 300 + 200 ms, as long as the wait in the script, so each round hears one
        // of the two sounds.
        for (u32 i = 0; i < 2; ++i) {
            Decode();
            const Peaks peaks = Listen(300);
            EXPECT_GT(peaks.right, 3000);
            // At x = 50 with the listener facing +y, a positioned sound is much louder on the
            // right. Without a position both sides are about equal, and the factor 4 separates the
            // two cases.
            EXPECT_EQ(peaks.right > 4 * peaks.left, c.hasPosition) << c.category << i;
            Listen(200);
        }
        HandleClose(sound);
    }
}

TEST_F(Snd, ScriptsGetVariablesSetBeforeLoading) {
    // The script plays a sound unless variable 7 is 0.
    folder.Write("variable.snd",
                 Script(std::u16string_view(u"mono.mp3\0", 9),
                        {Push(7), GET_VARIABLE, JumpTo(15, JUMP_IF_ZERO), Push(0), PLAY, END}));
    const HSound sound = SndPlay(Name(u"variable.snd").c_str(), SND_EFFECT);
    // The script isn't loaded yet at this point. The value must be kept until it runs, or the jump
    // would skip the sound.
    SndSetScriptVariable(sound, 7, 1);
    Decode();
    // The first Decode loads the script, this short step runs it, and the second Decode loads the
    // sound that it has asked for.
    Listen(20);
    Decode();
    EXPECT_GT(Listen(150).left, LEVEL / 2);
    HandleClose(sound);
}

TEST_F(Snd, SoundsOfDetachedScriptsDoNotLoop) {
    // The script plays a sound with the duration 0, which normally means a loop.
    folder.Write("bed.snd",
                 Script(std::u16string_view(u"mono.mp3\0", 9), {Push(0), DURATION, Push(0), PLAY, END}));
    for (u32 i = 0; i < 2; ++i) {       // first the file isn't loaded yet, then it is cached
        const HSound sound = SndPlay(Name(u"bed.snd").c_str(), SND_EFFECT);
        // The script is detached before it has run, and closing the handle must not stop it. Its
        // sound is expected to play once and then end.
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

TEST_F(Snd, ScriptsCanExcludeNumberFromRandomChoice) {
    // The script sets local 0 to a random number from 1 to 3 other than its current value, calls the callback with this
    // number, waits for 1 ms and starts again.
    folder.Write("other.snd",
                 Script({}, {{GET_LOCAL, {0}}, Push(3), Push(1), RANDOM_EXCEPT, {SET_LOCAL, {0}}, CALL, Push(1), WAIT,
                             JumpTo(0)}));
    // Static, because a lambda without captures can reach it and still convert to a plain function
    // pointer. It outlives the test, so it is cleared for repeated runs in the same process.
    static std::vector<uintptr_t> calledNumbers;
    calledNumbers.clear();
    for (u32 number = 1; number <= 3; ++number)
        SndRegisterScriptCallback(
            number, [](uintptr_t user) { calledNumbers.push_back(user); }, number);
    const HSound sound = SndPlay(Name(u"other.snd").c_str(), SND_EFFECT);
    Decode();
    // Makes 500 updates, and the script waits for only 1 ms per turn, so roughly one call per
    // update is expected.
    Listen(5000);
    HandleClose(sound);
    for (u32 number = 1; number <= 3; ++number)
        SndUnregisterScriptCallback(number);
    std::map<u32, u32> steps;
    // Adding 3 keeps the unsigned difference from wrapping. From 3 to 1 the step is (1 + 3 - 3) %
    // 3 = 1, from 1 to 3 it is 2, and a repeated number gives 0.
    for (size_t i = 1; i < calledNumbers.size(); ++i)
        ++steps[(calledNumbers[i] + 3 - calledNumbers[i - 1]) % 3];
    EXPECT_GT(calledNumbers.size(), 400u);
    EXPECT_EQ(steps[0], 0u);
    // Two numbers are allowed after each one, so steps of 1 and 2 should each make up about half.
    // A fixed cycle such as 1, 2, 3 would give only one kind of step.
    EXPECT_NEAR(steps[1], calledNumbers.size() / 2.0, calledNumbers.size() / 10.0) << "the order must be random";
}

// The only name in the script is its own file, so each run asks for another one. The engine has to
// break this chain within 3 seconds.
TEST_F(Snd, ScriptThatPlaysItselfEnds) {
    folder.Write("self.snd", Script(std::u16string_view(u"self.snd\0", 9), {Push(0), PLAY, END}));
    const HSound sound = SndPlay(Name(u"self.snd").c_str(), SND_EFFECT);
    Decode();
    Listen(3000);
    EXPECT_FALSE(SndIsPlaying(sound));
    HandleClose(sound);
}

TEST_F(Snd, ScriptVolumeAppliesToLaterSounds) {
    folder.Write("twice.snd", PlayTwiceScript());
    const HSound sound = SndPlay(Name(u"twice.snd").c_str(), SND_EFFECT);
    Decode();
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    // The first tone is over after 300 ms, so the change falls into the script's pause and can
    // only affect the second tone.
    SndSetVolume(sound, 0.1f);
    EXPECT_LE(Listen(150).left, NOISE);
    // Completes the 500 ms of the wait (300 + 150 + 50), so the second sound is requested just
    // before Decode.
    Listen(50);
    Decode();
    EXPECT_NEAR(Listen(150).left, LEVEL / 10, LEVEL / 50);
    HandleClose(sound);
}

TEST_F(Snd, ScriptMusicContinuesWhenScriptPlaysSound) {
    folder.Write("low.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 40)));
    // The script plays the second file as music, then the first file as a sound, and waits for their end.
    folder.Write("both.snd", Script(std::u16string_view(u"mono.mp3\0low.mp3\0", 17),
                                    {Push(1), Push(1), Push(1), Push(1), PLAY_MUSIC, Push(0), PLAY, WAIT_UNTIL_QUIET,
                                     END}));
    const HSound sound = SndPlay(Name(u"both.snd").c_str(), SND_EFFECT);
    Decode();
    // One second is enough for the short tone to end, while the music of 40 copies goes on. Decode
    // between the steps loads what the script requests.
    for (u32 i = 0; i < 5; ++i) {
        Listen(200);
        Decode();
    }
    EXPECT_GT(Listen(300).left, LEVEL / 2) << "only the music can be audible now";
    HandleClose(sound);
}

TEST_F(Snd, StreamsDoNotBlockShortSounds) {
    folder.Write("long.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 10)));
    std::vector<HSound> streams;
    // Uses up the number of simultaneous decodes that the quality setting allows, so the click
    // below has to load while as many streams are open.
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

TEST_F(Snd, ResumedLoopKeepsItsPitch) {
    SndPlayRecord record;
    record.flags = SND_EFFECT | SND_LOOP | SND_SPACE | SND_PITCH | SND_PITCH_ENVELOPE;
    // Straight ahead, so the left channel carries the tone for counting.
    record.position = {0, 100, 0};
    // The envelope has finished after the first Listen(300), so the first count measures the pitch
    // at its end.
    record.pitchEnvelope.Add(1, 0);
    record.pitchEnvelope.Add(0.5f, 100);
    const HSound sound = SndPlayEx(Name(u"mono.mp3").c_str(), record);
    Decode();
    // Counts the waves in one second. Low samples are noise.
    const auto countWaves = [&] {
        std::vector<std::array<s16, 2>> samples(RATE);
        // Renders a whole second directly, without moving the simulated time or updating the
        // engine between samples.
        SndDevRender(samples[0].data(), RATE);
        u32 waveCount = 0;
        bool wasPositive = false;
        for (const auto& [left, right] : samples) {
            // Values near zero don't change the sign that was seen last. Noise around a crossing
            // therefore can't count one wave twice.
            if (std::abs(left) <= 1000)
                continue;
            const bool isPositive = left > 0;
            waveCount += isPositive && !wasPositive;
            wasPositive = isPositive;
        }
        return waveCount;
    };
    Listen(300);
    const u32 loweredPitch = countWaves();
    // So far away that the loop goes silent. When the listener returns, the loop must continue at
    // the end of its envelope; starting again at its first value, 1 instead of 0.5, would miss the
    // tolerance of a tenth.
    SndSetListener({0, 1e7f, 0}, {0, 1, 0});
    Listen(300);
    EXPECT_LE(Listen(100).left, NOISE);
    SndSetListener({0, 0, 0}, {0, 1, 0});
    Listen(300);
    EXPECT_NEAR(countWaves(), loweredPitch, loweredPitch / 10);
    HandleClose(sound);
}

TEST_F(Snd, SoundsStillFinishWithoutAudioOutput) {
    // The output is chosen while the engine is shut down, so that SndInit starts with it.
    SndShutdown();
    SndSetDeviceChoice(SND_OUTPUT_MUTE);
    SndSetCategoryFile(nullptr);
    SndInit(1);
    HandleClose(SndPlay(Name(u"mono.mp3").c_str(), SND_UI | SND_LOOP));     // adds the samples to the cache
    const HSound sound = SndPlay(Name(u"mono.mp3").c_str(), SND_UI);
    Decode();
    EXPECT_TRUE(SndIsPlaying(sound));
    // Advances 400 ms without rendering, so the end of the sound can come only from the clock and
    // not from samples that were played.
    for (u32 i = 0; i < 20; ++i) {
        TimeAdvanceSimulated(20);
        SndUpdate();
    }
    EXPECT_FALSE(SndIsPlaying(sound));
    HandleClose(sound);
}

TEST_F(Snd, CategoriesLimitNumberAndVolumeOfSounds) {
    folder.Write("categories.ini", "[default]\r\nVolume=-602\r\nMinSounds=1\r\nMaxSounds=2\r\nSoundType=99\r\n");
    SndSetCategoryFile(Name(u"categories.ini").c_str());
    std::vector<HSound> sounds;
    for (u32 i = 0; i < 3; ++i) {
        sounds.push_back(SndPlay(Name(u"mono.mp3").c_str(), SND_UI));
        // No time passes between the starts, so the waves of the first two sounds coincide and
        // their peaks add up: 8192 + 8192 = 16384. The volume -602 is a factor of one half.
        Decode();
    }
    EXPECT_TRUE(SndIsPlaying(sounds[0]) && SndIsPlaying(sounds[1]));
    EXPECT_FALSE(SndIsPlaying(sounds[2]));
    Listen(50);
    EXPECT_NEAR(Listen(50).left, LEVEL, LEVEL * 0.1);        // two sounds at half volume
    for (HSound sound : sounds)
        HandleClose(sound);
}

TEST_F(Snd, ScriptsSelectReverb) {
    folder.Write("places.ini", "[cave]\r\nRoomEffect=0\r\nRoomEffectHF=0\r\nReverb=1000\r\nDecayTime=4\r\n");
    folder.Write("categories.ini", "[default]\r\nEffects=0\r\n");
    folder.Write("cave.snd", Script({}, {Push(0), SELECT_REVERB, Push(300'000), WAIT}));
    // The run without reverb proves that the tail measured below comes from the reverb and not
    // from the tone itself.
    for (bool hasReverb : {false, true}) {
        SndShutdown();
        SndSetDeviceChoice(SND_OUTPUT_HARDWARE);
        SndSetHardwareAccel(true);
        SndSetEaxEnabled(hasReverb);
        SndSetCategoryFile(Name(u"categories.ini").c_str());
        ASSERT_TRUE(SndLoadEnvironmentFile(Name(u"places.ini").c_str()));
        SndInit(1);
        // The script keeps its reverb selected by waiting for 300 seconds, far longer than the
        // test listens.
        const HSound place = SndPlay(Name(u"cave.snd").c_str(), SND_BACKGROUND);
        Decode();
        SndSetListener({0, 0, 0}, {0, 1, 0});
        Listen(200);
        EXPECT_EQ(SndGetStat(SND_STAT_SCRIPTS), 1u);
        const HSound sound = SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT, {0, 100, 0}, 0);
        Decode();
        EXPECT_GT(Listen(150).left, LEVEL / 2);
        // Together with the step before, 300 ms have passed, so the dry sound is over and what
        // follows can only be the reverb.
        Listen(150);
        EXPECT_FALSE(SndIsPlaying(sound));
        const s32 tail = Listen(100).right;       // by default, the reverb comes from the right
        EXPECT_EQ(tail > 100, hasReverb) << tail;
        HandleClose(sound);
        HandleClose(place);
    }
}

TEST_F(Snd, ScriptSoundsFadeOutOnStopAll) {
    folder.Write("low.mp3", MakeLong(Repeat(Bytes(kMp3Tone22), 40)));
    // The script plays a quiet sound, then the second file as music with default settings, and waits for its end.
    folder.Write("music.snd", Script(std::u16string_view(u"mono.mp3\0low.mp3\0", 17),
                                     {Push(10), VOLUME, Push(0), PLAY, Push(1), Push(1), Push(1), Push(1), PLAY_MUSIC,
                                      WAIT_UNTIL_QUIET, END}));
    SndPlay(Name(u"music.snd").c_str(), SND_MUSIC | SND_NO_HANDLE);
    Decode();
    Listen(50);
    // The script ran during the short step above and requested its files, which are loaded here
    // before the music is measured.
    Decode();
    EXPECT_GT(Listen(300).left, LEVEL / 2);
    SndStopAll(2000);
    ExpectFade();
}

// Jump target 25 in once.snd is the final Push(300'000): 2 + 3 + 5 + 2 + 1 + 5 + 1 + 5 + 1 bytes
// come before it. If a restart kept local 0 at 1, the script would jump there, skip its loop and
// stay silent, and the test would notice.
TEST_F(Snd, LoopsAndScriptsRestartOnNewOutput) {
    // This script starts a loop and waits for a long time.
    folder.Write("bed.snd", Script(std::u16string_view(u"mono.mp3\0", 9),
                                   {Push(0), DURATION, Push(0), PLAY, Push(300'000), WAIT, END}));
    // This one starts the loop only if local 0 is 0, and then sets it to 1.
    folder.Write("once.snd", Script(std::u16string_view(u"mono.mp3\0", 9),
                                    {{GET_LOCAL, {0}}, JumpTo(25, JUMP_IF_NOT_ZERO), Push(1), {SET_LOCAL, {0}}, POP,
                                     Push(0), DURATION, Push(0), PLAY, Push(300'000), WAIT, END}));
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
            // The first round switches to stereo, and the second one listens on the new output
            // before switching back. The handle is then closed right after the second switch,
            // which must still end the sound.
            SndSetForceStereo(isStereo);
        }
        HandleClose(bed);
        EXPECT_LE(Listen(100).left, NOISE) << c.flags;
    }
}

TEST_F(Snd, ContinuesAfterRestartOfSoundServer) {
    const HSound loop = SndPlay(Name(u"mono.mp3").c_str(), SND_UI | SND_LOOP);
    Decode();
    EXPECT_GT(Listen(200).left, LEVEL / 2);
    HostTestAudioGone(true);
    // Runs for 10 simulated seconds while the output is gone. Rendering is left out, and only the
    // clock and the updates go on.
    for (u32 passed = 0; passed < 10'000; passed += 100) {
        TimeAdvanceSimulated(100);
        SndUpdate();
        SndSetForceStereo(passed > 5'000);      // an option that reopens the output
    }
    HostTestAudioGone(false);
    for (u32 i = 0; i < 2; ++i) {               // first the client checks whether there is an output, then it opens it
        TimeAdvanceSimulated(3000);
        SndUpdate();
        WaitForThreads();
    }
    Decode();
    EXPECT_GT(Listen(200).left, LEVEL / 2);
    HandleClose(loop);
}

TEST_F(Snd, FadingReverbDoesNotAffectSoundsWithoutReverb) {
    // The script fades the reverb to 0 percent in 0 ms.
    folder.Write("dry.snd", Script({}, {Push(0), Push(0), FADE_REVERB, END}));
    // No handle is kept, so the script runs on its own and there is nothing to close at the end.
    SndPlay(Name(u"dry.snd").c_str(), SND_EFFECT | SND_NO_HANDLE);
    Decode();
    Listen(50);
    const HSound sound = SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT, {0, 100, 0}, 0);
    Decode();
    Listen(30);
    EXPECT_GT(Listen(50).left, LEVEL / 2);
    HandleClose(sound);
}

// The script ends with its map, so it can't restore the volumes itself.
TEST_F(Snd, StopAllRestoresVolumesFadedByScripts) {
    SndShutdown();
    SndSetDeviceChoice(SND_OUTPUT_HARDWARE);
    SndSetHardwareAccel(true);
    SndSetEaxEnabled(true);
    SndInit(1);
    // The script fades the effects and the reverb to 0 percent in 0 ms, and waits for 300,000 ms.
    folder.Write("hush.snd", Script({}, {Push(0), Push(0), Push(SND_EFFECT), FADE_CHANNEL, Push(0), Push(0),
                                         FADE_REVERB, Push(300'000), WAIT}));
    const HSound hush = SndPlay(Name(u"hush.snd").c_str(), SND_EFFECT);
    // Decode and the short step let a script that was just started take effect before the test
    // sound begins. The result is the peak of that sound.
    const auto playSound = [&] {
        Decode();
        Listen(50);
        SndPlayAt(Name(u"mono.mp3").c_str(), SND_EFFECT | SND_NO_HANDLE, {0, 100, 0}, 0);
        Decode();
        return Listen(200).left;
    };
    EXPECT_LE(playSound(), NOISE);
    // Ends the waiting script at once. The same sound must then be loud again, without any call
    // that sets a channel volume.
    SndStopAll(0);
    EXPECT_GT(playSound(), LEVEL / 2);
    HandleClose(hush);
}

// The music of the login screen, and the sounds of its buttons.
TEST_F(Snd, PracticeArchiveHasMusicAndSounds) {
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

    // Returns the loudest sample, and the length up to the first long silence.
    auto measure = [&] {
        s32 loudest = 0;
        u32 lastMs = 0;
        // Ends once a full second has passed since the last audible step, so shorter gaps belong
        // to the sound. If the last peak above 100 is in the step at 280 ms, the length is 300 and
        // the loop runs until 1300 ms.
        for (u32 ms = 0; ms < lastMs + 1000; ms += 20) {
            const s32 peak = ListenToStream(ms, 20);
            loudest = std::max(loudest, peak);
            if (peak > 100)
                lastMs = ms + 20;
        }
        return std::pair(loudest, lastMs);
    };
    const DelayedFile music(900'901);      // the music hasn't been downloaded yet
    SndPlay(FileIdToName(UI_FILE_SCENE_MUSIC), SND_MUSIC | SND_NO_HANDLE);
    EXPECT_LE(Listen(500).left, NOISE);
    music.Arrive();
    Listen(100);
    Decode();
    EXPECT_GT(Listen(2000).left, 5000);
    SndStopAll(0);
    Listen(200);

    struct { u32 file, flags, minMs, maxMs; } cases[] = {
        {175328, SND_UI, 50, 150}, {175330, SND_UI, 200, 450}, {79815, SND_EFFECT, 150, 500},
        {134812, SND_MUSIC, 22'000, 30'000}};    // is streamed
    for (const auto& c : cases) {
        // Each file is first played with its channel muted, which shows that it belongs to the
        // expected category. The second pass then measures it at full volume.
        SndSetChannelVolume(c.flags, 0);
        const HSound silent = SndPlay(FileIdToName(c.file), c.flags);
        Decode();
        EXPECT_LE(Listen(500).left, NOISE) << c.file;
        HandleClose(silent);
        SndStopAll(0);
        Listen(200);                    // the minimum pause between two tracks
        SndSetChannelVolume(c.flags, 1);
        SndPlay(FileIdToName(c.file), c.flags | SND_NO_HANDLE);
        const auto [loudest, lengthMs] = measure();
        EXPECT_GT(loudest, 12'000) << c.file;
        EXPECT_LT(loudest, 32'000) << c.file;
        EXPECT_GE(lengthMs, c.minMs) << c.file;
        EXPECT_LE(lengthMs, c.maxMs) << c.file;
    }
    // The pause is counted from the end of measure, which has already waited through one second of
    // silence.
    u32 pauseMs = 0;                    // before the music starts again
    while (pauseMs < 20'000 && ListenToStream(pauseMs, 100) < 5000)
        pauseMs += 100;
    EXPECT_GT(pauseMs, 5'000u);
    EXPECT_LT(pauseMs, 15'000u);
    SndStopAll(0);
    Listen(20);                         // some mixers need a moment to become silent
    EXPECT_LE(Listen(1000).left, NOISE);

    const HSound meadow = SndPlay(FileIdToName(SOUND_MEADOW), SND_BACKGROUND);
    s32 minPeak = 32767, maxPeak = 0;
    for (u32 ms = 0; ms < 30'000; ms += 20) {
        const s32 peak = ListenToStream(ms, 20);
        // The first second is left out of the minimum, because the sound may still be starting and
        // would pull it towards 0.
        minPeak = std::min(ms > 1000 ? peak : minPeak, minPeak);
        maxPeak = std::max(peak, maxPeak);
    }
    // The wind is always audible, and the bird is louder.
    EXPECT_GT(minPeak, 500);
    EXPECT_GT(maxPeak, minPeak * 3 / 2);
    SndSetChannelVolume(SND_BACKGROUND, 0);
    Listen(100);
    EXPECT_LE(Listen(500).left, NOISE);
    HandleClose(meadow);
}

TEST(SndValues, NamesHaveExpectedIds) {
    EXPECT_EQ(SndNameId("default"), 0xD2FA8D3F);
    EXPECT_EQ(SndNameId("music"), 0x300A2B5Bu);
    EXPECT_EQ(SndNameId("winmm"), 0x30311CD0u);
}

TEST(SndValues, ConvertsVolumesToLevels) {
    // The formula 2000 * log10(volume) would give about -4092 for 0.009, so this checks that very
    // low volumes drop to the minimum of -10000. For 0.5 it gives -602.
    EXPECT_EQ(SndLinearToMb(0.009f), -10000);
    EXPECT_EQ(SndLinearToMb(0.5f), -602);
    EXPECT_EQ(SndLinearToMb(1), 0);
}

// The values lie on both sides of the limits: 256 still belongs to the smallest budget, 300 is in
// the middle, and 512 already gets the largest of the three.
TEST(SndValues, CacheBudgetDependsOnMemory) {
    EXPECT_EQ(SndCacheGetBudget(256), 16u << 20);
    EXPECT_EQ(SndCacheGetBudget(300), 32u << 20);
    EXPECT_EQ(SndCacheGetBudget(512), 64u << 20);
}
