/*
 * Builds map sound data in memory, plays it through the loopback sound device and checks how many
 * sounds are heard. WriteChunk makes the bytes that MapSound::Import reads, and the fixture
 * supplies a simulated clock, a property table and a long MP3. The playing tests repeat one cycle:
 * MapSound::Update moves the listener, the clock advances, and SndUpdate processes the sounds.
 * Decoding runs on other threads, so WaitForThreads must come before the counts mean anything.
 */
#include "Engine/Map/MapSound.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Time.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndSound.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Host/Mp3Tones.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

#include <gtest/gtest.h>

namespace {

struct SoundPlace { u16 ambience, music; s32 x; u32 inner, outer, middle; };

// Each place is two 16-bit name indices, then x, y and three radii. y is written as 0, so with a
// listener at y = 0 the distance is just the difference in x. The number of places is cut to 16
// bits.
std::vector<u8> WriteChunk(u16 ambience, u16 music, const std::vector<SoundPlace>& places) {
    TArray<u8> out;
    MsWrite(out, u32(0x6D736E64));
    MsWrite(out, u32(2));
    MsWrite(out, u8(0));
    MsWrite(out, ambience);
    MsWrite(out, music);
    MsWrite(out, u8(1));
    MsWrite(out, u16(places.size()));
    for (const SoundPlace& place : places) {
        MsWrite(out, place.ambience);
        MsWrite(out, place.music);
        for (u32 value : {u32(place.x), 0u, place.inner, place.outer, place.middle})
            MsWrite(out, value);
    }
    return {out.Data(), out.Data() + out.Count()};
}

// Used where a map or place has no ambience or no music. Import accepts it although no name has
// this index.
constexpr u16 NONE = 0xFFFF;

class MapSoundTest : public testing::Test {
protected:
    // The table and the clock come first, and the loopback is chosen before SndInit, so that the
    // sound system starts with them. TearDown undoes this in reverse and destroys the table only
    // after the thread has let go of it.
    void SetUp() override {
        PropSetThreadTable(table);
        TimeSetSimulated(1000, 1);
        TimeUseSimulatedClock();
        SndDevSetLoopback(true);
        SndResetOptions();
        for (u32 channel = 0; channel < SndChannelCount; ++channel)
            SndSetChannelVolume(channel, 1);
        SndSetCategoryFile(nullptr);
        SndInit(1);
        for (u32 i = 0; i < 60; ++i)
            mp3Data.append(std::begin(kMp3Tone22), std::end(kMp3Tone22));
    }
    void TearDown() override {
        SndShutdown();
        SndDevSetLoopback(false);
        TimeUseRealClock();
        PropSetThreadTable(nullptr);
        PropTableDestroy(table);
    }

    PropTable* const table = PropTableCreate(PropEmpty);
    // Members are destroyed in reverse order, so the archive is closed before the folder that
    // contains it goes.
    const TestFolder folder;
    HandlePtr<HArchive> archive;
    std::string mp3Data;                          // long enough for all tests
};

} // namespace

TEST(MapSound, RejectsCorruptChunks) {
    const MapNames names = {u"a", u"b"};
    const std::vector<u8> chunk = WriteChunk(0, 1, {{0, NONE, 100, 10, 30, 20}});
    EXPECT_TRUE(MapSound().Import(chunk, names));
    EXPECT_FALSE(MapSound().Import(chunk, {u"a"})) << "the second name is missing";
    // Every proper prefix must fail, even one that lacks just the last byte.
    for (size_t size = 0; size < chunk.size(); ++size)
        EXPECT_FALSE(MapSound().Import({chunk.data(), size}, names));
}

TEST_F(MapSoundTest, PlaysNearbySounds) {
    MapNames names;
    for (const char* name : {"0.mp3", "1.mp3", "2.mp3", "3.mp3", "4.mp3", "5.mp3"}) {
        folder.Write(name, mp3Data);
        names.push_back(folder.Path(std::u16string(name, name + 5)));
    }
    // There are five ambiences around x = 1000, and music at 5000.
    MapSound sound;
    ASSERT_TRUE(sound.Import(WriteChunk(0, NONE, {{1, NONE, 900, 200, 400, 300}, {2, NONE, 950, 200, 400, 300},
                                                  {3, NONE, 1000, 200, 400, 300}, {4, NONE, 1050, 200, 400, 300},
                                                  {5, NONE, 1300, 200, 400, 300}, {NONE, 1, 5000, 100, 300, 200}}),
                                                      names));
    // At 650 the ambiences at 900, 950 and 1000 are 250, 300 and 350 away, inside the outer radius
    // of 400, while the one at 1050 is exactly 400 away: three sounds. At 5250 the music is 250
    // away, beyond its middle radius of 200, and one sound is left.
    const struct { f32 x; u32 sounds; } cases[] = {{-9000, 1}, {1000, 4}, {650, 3}, {5000, 2}, {5150, 2}, {5250, 1},
                                                   {9000, 1}};
    for (const auto& c : cases) {
        constexpr u32 fadeMs = 1100;
        // One MapSound serves all cases, so sounds of the previous position must fade out first.
        // Eleven steps of 100 ms give them 1100 ms.
        for (u32 ms = 0; ms < fadeMs; ms += 100) {
            sound.Update({c.x, 0});
            TimeAdvanceSimulated(100);
            do                                // waits for the decoder
                SndUpdate();
            while (SndSoundsCount().waiting && (WaitForThreads(), true));
        }
        EXPECT_EQ(SndSoundsCount().heard, c.sounds) << c.x;
    }
}

// The sound of the map and an independent loop use the same missing file.
TEST_F(MapSoundTest, SoundsStartWhenTheirFileArrives) {
    constexpr u32 SOUND = 500;
    archive.reset(FileOpenArchive(folder.Path(u"Late.dat").c_str(), ExeFileLoad | ExeFileWrite));
    PropSetThreadTable(nullptr);
    FileSetDefaultArchive(archive.get());
    PropSetThreadTable(table);
    // The temporary handle closes the file at the end of this statement, before DelayedFile holds
    // it back.
    FileWrite(HandlePtr<HFile>(FileOpenId(SOUND, ExeFileWrite)).get(), mp3Data.data(), u32(mp3Data.size()));
    const DelayedFile file(SOUND);
    const std::u16string name(FileIdToName(SOUND));
    MapSound sound;
    ASSERT_TRUE(sound.Import(WriteChunk(0, NONE, {}), {name}));
    const HandlePtr<HSound> loop(SndPlay(name.c_str(), SND_EFFECT | SND_LOOP));
    // Sounds that still wait for their data are included in `heard`, so they are subtracted.
    const auto countAudible = [] { return SndSoundsCount().heard - SndSoundsCount().waiting; };
    const auto update = [&] {
        sound.Update({0, 0});
        TimeAdvanceSimulated(1);
        SndUpdate();
        WaitForThreads();
    };
    for (u32 i = 0; i < 20; ++i)
        update();
    EXPECT_EQ(countAudible(), 0u);
    file.Arrive();
    // The limit keeps a failure from looping forever; success ends the loop early.
    for (u32 i = 0; i < 2000 && countAudible() < 2; ++i)
        update();
    EXPECT_EQ(countAudible(), 2u);
}
