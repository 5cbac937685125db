#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Archive/FcRequest.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Patcher/DnRequest.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Map/MapInt.h"
#include "Game/Const/ConstEula.h"
#include "Game/Const/ConstFont.h"
#include "Game/Const/ConstManifest.h"
#include "Game/Const/ConstText.h"
#include "Net/Conn/GcRequest.h"
#include "Practice/ArtItems.h"
#include "Practice/ContentArchive.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Seed.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/Item/ItemArt.h"
#include "Ui/UiApi.h"
#include "Ui/UiLanguage.h"

#include <atomic>
#include <cstring>
#include <filesystem>
#include <random>
#include <set>

// Tests for content that is still missing from the archive when it has to be shown.

namespace {

std::vector<u8> s_mapData;
u32 s_mapVersion;
std::atomic<bool> s_isMapHeldBack;
std::atomic<u32> s_mapRequestCount;

bool AnswerMapRequest(ServerLink& link, const FcHeader* message) {
    u32 version = 0;
    if (message->type == FC_REQUEST)
        std::memcpy(&version, message + 1, sizeof version);
    if (version != s_mapVersion)
        return false;
    ++s_mapRequestCount;
    if (!s_isMapHeldBack)
        ServerFileSend(link, message->sequence, version, s_mapData, ServerFileChecksum(version, s_mapData));
    return true;
}

// Removes the map of the practice world from the archive, so that the client has to request it from the file server.
class DelayedMap : public testing::Test, protected Player {
protected:
    DelayedMap() : Player(0, {.answerFile = AnswerMapRequest}) {
        EXPECT_TRUE(DnArchiveOpen(NetPath(u"Tv.dat").c_str()));
        DnEnable(true);
        net.Do([&] {
            u32 id;
            ASSERT_TRUE(FileArchiveGetInfo(nullptr, WORLD_MAP, &id, &s_mapVersion));
            const HandlePtr<HFile> file(FileOpenId(WORLD_MAP, ExeFileLoad));
            u32 size;
            u8* bytes = static_cast<u8*>(FileLoad(file.get(), &size));
            s_mapData.assign(bytes, bytes + size);
            FileFreeLoaded(file.get(), bytes);
            FileArchiveDelete(nullptr, WORLD_MAP);
            FileArchiveDelete(nullptr, s_mapVersion);
            FcStoreClientPort(net.server.Port());
            EXPECT_TRUE(DnRun({}));
        });
        s_mapRequestCount = 0;
    }
    ~DelayedMap() {
        net.Do(DnClearRequests);
        net.Window().End();
        DnShutdown();
    }

    void StartPlaying(bool isMapHeldBack) {
        s_isMapHeldBack = isMapHeldBack;
        LogIn(u"ann@practice");
        Click("\"Play\"");
    }
};

}  // namespace

TEST_F(DelayedMap, IsLoadedBeforeWorldOpens) {
    StartPlaying(false);
    ASSERT_TRUE(WaitForWorld()) << GetDrawing();
    EXPECT_EQ(s_mapRequestCount, 1u);
    net.Do([] { EXPECT_GT(PropsGetCount(*MapGetCurrent()->props), 0u) << "the map is empty"; });
}

TEST_F(DelayedMap, LoadingCanBeCancelled) {
    StartPlaying(true);
    ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_LOADING; }));
    AdvanceTime(20'000);
    ASSERT_TRUE(WaitForText("\"Cancel\""));
    net.Window().Click(100, 100);                   // next to the box
    Click("\"Cancel\"");
    EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
    net.Do([] { EXPECT_EQ(FcGetRequestState(0), FcState::Done) << "the download wasn't cancelled"; });
}

TEST(DelayedLicence, CanOnlyBeAcceptedOnceLoaded) {
    Player player;
    std::optional<DelayedFile> file;
    player.net.Do([&] { file.emplace(ConstEulaGet(0).files[TextEnglish]); });
    player.TypeLogin(u"licence@practice");
    const auto tryToAccept = [&] {
        EXPECT_TRUE(player.WaitForText("\"Accept\""));
        player.AdvanceTime(1200);                   // a question that has just appeared can't be answered
        player.Click("\"Accept\"");
    };
    tryToAccept();
    EXPECT_EQ(player.GetScreen(), u32(UI_SCREEN_LOGIN)) << "the licence was accepted before it was loaded";
    player.net.Do([&] { file->Arrive(); });
    EXPECT_TRUE(player.WaitForText("They come with"));
    player.net.Do([] { FrameSetTextSize(-1); });
    player.net.AdvanceTime(100);
    EXPECT_TRUE(player.WaitForText("They come with")) << "a line is cut off";
    player.net.Do([] { FrameSetTextSize(0); });
    tryToAccept();
    EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
}

TEST_F(DelayedMap, ConnectionLostMessageReplacesDownloadPrompt) {
    const auto waitForPrompt = [&] {
        AdvanceTime(20'000);
    };
    StartPlaying(true);
    ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_LOADING; }));
    waitForPrompt();
    ASSERT_TRUE(WaitForText("still to be downloaded"));
    net.Do([] { GcPost(GcEventGameServerClosed, GcResultLinkLost); });
    ASSERT_TRUE(WaitForText("was lost"));
    waitForPrompt();
    EXPECT_FALSE(IsDrawn("still to be downloaded")) << GetDrawing();
}

// Text is blank until the glyphs of its font are loaded.
TEST(DelayedFonts, TextAppearsOnceFontsAreLoaded) {
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    const auto countTextPixels = [&](const std::string& name) {     // nothing else is as bright
        const std::vector<u32> pixels = StageSaveScreenshot(player.net.Window(), "Fonts-" + name);
        return f64(std::ranges::count_if(pixels, [](u32 pixel) { return (pixel & 0xFF) > 0xC0; }));
    };
    const f64 expectedCount = countTextPixels("Complete");
    std::vector<DelayedFile> files;
    player.net.Do([&] {
        for (u32 height = 0; height < std::size(ConstFontHeights); ++height)
            for (u32 range = 0; range < ConstFontEuropeanRanges; ++range)
                files.emplace_back(ConstFontGetFile(height, range));
        FrameSetTextSize(FrameGetTextSize());       // reloads the fonts
    });
    EXPECT_LT(countTextPixels("Missing"), expectedCount / 2);
    player.net.Do([&] {
        for (const DelayedFile& file : files)
            file.Arrive();
    });
    EXPECT_NEAR(countTextPixels("Loaded"), expectedCount, expectedCount / 50);
}

// When a string is loaded, the controls next to it make room for it.
TEST(DelayedStrings, LayoutAdjustsWhenTheyArrive) {
    for (const char16_t* account : {u"", u"mail@practice"}) {       // the news, and a prompt
        std::vector<std::string> drawnTexts[2];
        for (const bool isDelayed : {false, true}) {
            Player player;
            ASSERT_TRUE(player.WaitForText("\"Account\""));
            std::vector<DelayedFile> delayedFiles;
            player.net.Do([&] {
                if (isDelayed)
                    for (const char16_t* name : ConstTextGetLanguageFiles(TextSpanish))
                        delayedFiles.emplace_back(FileNameToId(name));
                UiLanguageSet(TextSpanish, UI_LANGUAGE_TEXT);
            });
            if (*account) {
                player.Type(account);
                player.PressKey(EvtKeyTab);
                player.Type(u"secret77");
                player.PressKey(EvtKeyEnter);
            }
            player.net.AdvanceTime(1'000);
            player.net.Do([&] {
                for (const DelayedFile& file : delayedFiles)
                    file.Arrive();
            });
            player.AdvanceTime(1000);
            drawnTexts[isDelayed] = GetDrawnLines();
            std::erase_if(drawnTexts[isDelayed], [](const std::string& line) { return line.find('"') == line.npos; });
            std::ranges::sort(drawnTexts[isDelayed]);
            player.net.Do([] { UiLanguageSet(TextEnglish, UI_LANGUAGE_TEXT); });
        }
        EXPECT_GT(drawnTexts[0].size(), 5u);
        EXPECT_EQ(drawnTexts[0], drawnTexts[1]);
    }
}

// Files that an open window needs are downloaded before those of the world. That ends when the window closes.
TEST(DelayedImages, HaveNoPriorityAfterWindowCloses) {
    constexpr u32 files[] = {ITEM_FILE_COINS, ITEM_MODEL_BACKPACK};
    Player player;
    player.EnterWorld();
    const std::vector<DelayedFile> delayedFiles(std::begin(files), std::end(files));
    for (const bool isOpen : {true, false}) {
        player.net.Do([] { GmViewToggleWindow(GM_WINDOW_INVENTORY); });
        player.net.AdvanceTime(1'000);
        player.net.Do(StageReleaseDrawnObjects);    // otherwise, the watcher keeps the window's images loaded
        player.net.AdvanceTime(20);
        for (const u32 file : files)
            player.net.Do([=] { EXPECT_EQ(FileGetPriority(file) >= FILE_USE_REQUESTED, isOpen) << file; });
    }
}

// All files that the login doesn't need arrive in random order while the player is in the world. In the end, the world
// looks as if they had been there from the start.
TEST(DelayedContent, LooksTheSameOnceLoaded) {
    constexpr u32 stepCount = 20;
    constexpr s32 visibleDifference = 24;
    constexpr u32 maxDifferentPixels = 2'000;       // animated characters may differ slightly
    std::u16string archive =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat").u16string();
    std::ranges::replace(archive, u'/', u'\\');
    std::set<u32> requiredFiles(ConstManifestGet(0).begin(), ConstManifestGet(0).end());
    requiredFiles.insert(WORLD_MAP);
    std::vector<ServerFile> files = ContentReadFiles(archive.c_str());
    std::erase_if(files, [&](const ServerFile& file) { return requiredFiles.contains(file.fileId); });
    std::ranges::shuffle(files, std::mt19937(TestSeed()));
    std::vector<u32> screenshots[2];
    for (const bool isDelayed : {false, true}) {
        Player player;
        player.LogIn();
        std::vector<DelayedFile> delayedFiles;
        if (isDelayed)
            player.net.Do([&] {
                FileArchiveSetAutoFlush(nullptr, false);
                for (const ServerFile& file : files)
                    delayedFiles.emplace_back(file.fileId);
            });
        player.Click("\"Play\"");
        ASSERT_TRUE(player.WaitForWorld());
        player.net.Do(FrameEndAnimations);
        for (u32 i = 0; i < stepCount; ++i) {
            player.net.Do([&] {
                const size_t end = delayedFiles.size() * (i + 1) / stepCount;
                for (size_t file = delayedFiles.size() * i / stepCount; file < end; ++file)
                    delayedFiles[file].Arrive();
            });
            player.net.AdvanceTime(100);
        }
        player.AdvanceTime(6000);                   // until new models and textures have faded in
        screenshots[isDelayed] =
            StageSaveScreenshot(player.net.Window(), isDelayed ? "Content-Delayed" : "Content-Complete");
    }
    u32 differentPixels = 0;
    for (size_t i = 0; i < screenshots[0].size(); ++i) {
        s32 maxDifference = 0;                      // of the pixel's colour channels
        for (u32 shift : {0, 8, 16}) {
            const s32 complete = screenshots[0][i] >> shift & 255, delayed = screenshots[1][i] >> shift & 255;
            maxDifference = std::max(maxDifference, std::abs(complete - delayed));
        }
        differentPixels += maxDifference > visibleDifference;
    }
    EXPECT_LT(differentPixels, maxDifferentPixels);
}
