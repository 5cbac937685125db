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

struct Place { u16 ambience, music; s32 x; u32 inner, outer, middle; };

std::vector<u8> Write(u16 ambience, u16 music, const std::vector<Place>& places) {
    TArray<u8> out;
    MsWrite(out, u32(0x6D736E64));
    MsWrite(out, u32(2));
    MsWrite(out, u8(0));
    MsWrite(out, ambience);
    MsWrite(out, music);
    MsWrite(out, u8(1));
    MsWrite(out, u16(places.size()));
    for (const Place& p : places) {
        MsWrite(out, p.ambience);
        MsWrite(out, p.music);
        for (u32 value : {u32(p.x), 0u, p.inner, p.outer, p.middle})
            MsWrite(out, value);
    }
    return {out.Data(), out.Data() + out.Count()};
}

constexpr u16 NONE = 0xFFFF;

class MapSounds : public testing::Test {
protected:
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
            seconds.append(std::begin(kMp3Tone22), std::end(kMp3Tone22));
    }
    void TearDown() override {
        SndShutdown();
        SndDevSetLoopback(false);
        TimeUseRealClock();
        PropSetThreadTable(nullptr);
        PropTableDestroy(table);
    }

    PropTable* const table = PropTableCreate(PropEmpty);
    const TestFolder folder;
    HandlePtr<HArchive> archive;
    std::string seconds;                          // a sound that is long enough for all that follows
};

} // namespace

TEST(MapSound, DamagedChunksAreRefused) {
    const MapNames names = {u"a", u"b"};
    const std::vector<u8> good = Write(0, 1, {{0, NONE, 100, 10, 30, 20}});
    EXPECT_TRUE(MapSound().Import(good, names));
    EXPECT_FALSE(MapSound().Import(good, {u"a"})) << "a name that isn't there";
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_FALSE(MapSound().Import({good.data(), size}, names));
}

TEST_F(MapSounds, PlaysWhatIsNear) {
    MapNames names;
    for (const char* name : {"0.mp3", "1.mp3", "2.mp3", "3.mp3", "4.mp3", "5.mp3"}) {
        folder.Write(name, seconds);
        names.push_back(folder.Path(std::u16string(name, name + 5)));
    }
    // Five ambiences around 1000 and music at 5000
    MapSound sound;
    ASSERT_TRUE(sound.Import(Write(0, NONE, {{1, NONE, 900, 200, 400, 300}, {2, NONE, 950, 200, 400, 300},
                                             {3, NONE, 1000, 200, 400, 300}, {4, NONE, 1050, 200, 400, 300},
                                             {5, NONE, 1300, 200, 400, 300}, {NONE, 1, 5000, 100, 300, 200}}),
                                                 names));
    const struct { f32 x; u32 sounds; } cases[] = {{-9000, 1}, {1000, 4}, {650, 3}, {5000, 2}, {5150, 2}, {5250, 1},
                                                   {9000, 1}};
    for (const auto& each : cases) {
        constexpr u32 faded = 1100;
        for (u32 ms = 0; ms < faded; ms += 100) {
            sound.Update({each.x, 0});
            TimeAdvanceSimulated(100);
            do                                // the decoder takes its own time
                SndUpdate();
            while (SndSoundsCount().waiting && (WaitForThreads(), true));
        }
        EXPECT_EQ(SndSoundsCount().heard, each.sounds) << each.x;
    }
}

// The map's own sounds begin when their file comes, and so does a loop.
TEST_F(MapSounds, WaitsForMissingFiles) {
    constexpr u32 SOUND = 500;
    archive.reset(FileOpenArchive(folder.Path(u"Late.dat").c_str(), ExeFileLoad | ExeFileWrite));
    PropSetThreadTable(nullptr);
    FileSetDefaultArchive(archive.get());
    PropSetThreadTable(table);
    FileWrite(HandlePtr<HFile>(FileOpenId(SOUND, ExeFileWrite)).get(), seconds.data(), u32(seconds.size()));
    const DelayedFile file(SOUND);
    const std::u16string name(FileIdToName(SOUND));
    MapSound sound;
    ASSERT_TRUE(sound.Import(Write(0, NONE, {}), {name}));
    const HandlePtr<HSound> loop(SndPlay(name.c_str(), SND_EFFECT | SND_LOOP));
    const auto heard = [] { return SndSoundsCount().heard - SndSoundsCount().waiting; };
    const auto update = [&] {
        sound.Update({0, 0});
        TimeAdvanceSimulated(1);
        SndUpdate();
        WaitForThreads();
    };
    for (u32 i = 0; i < 20; ++i)
        update();
    EXPECT_EQ(heard(), 0u);
    file.Arrive();
    for (u32 i = 0; i < 2000 && heard() < 2; ++i)
        update();
    EXPECT_EQ(heard(), 2u);
}
