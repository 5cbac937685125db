/*
 * Checks what the player sees while files are still missing, and that the picture is right once
 * they have come. LateMap takes the map out of the archive and has it downloaded from the practice
 * server, where AnswerFile sends it or holds it back. The other tests hide single files behind
 * DelayedFile and bring them with Arrive. Several compare the late result with one where nothing
 * was missing, so that run comes first.
 */
#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Archive/FcRequest.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Patcher/DnRequest.h"
#include "Engine/Agent/AgApi.h"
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
#include <random>
#include <set>

// A player who is faster than the download: the archive still lacks what is to be shown.

namespace {

// Shared by the fixture and AnswerFile, which as a plain function has no object to reach them
// through. The map and its version are filled in before downloading starts; the two atomics are
// also touched while the server runs.
std::vector<u8> s_map;
u32 s_version;
std::atomic<bool> s_isHeldBack;
std::atomic<u32> s_requests;

// Takes over requests for the map's version and leaves the rest to the server by returning false.
// A held back request is counted and claimed too, but nothing is sent, so the client goes on
// waiting.
bool AnswerFile(ServerLink& link, const FcHeader* message) {
    u32 version = 0;
    // The version follows directly after the header and is copied out, as it need not be aligned.
    // For other messages it stays 0 and matches no map.
    if (message->type == FC_REQUEST)
        std::memcpy(&version, message + 1, sizeof version);
    if (version != s_version)
        return false;
    ++s_requests;
    if (!s_isHeldBack)
        ServerFileSend(link, message->sequence, version, s_map, ServerFileChecksum(version, s_map));
    return true;
}

class LateMap : public testing::Test, protected Player {
protected:
    LateMap() : Player(0, {.answerFile = AnswerFile}) {
        EXPECT_TRUE(DnArchiveOpen(NetPath(u"Tv.dat").c_str()));
        DnEnable(true);
        net.Do([&] {
            u32 id;
            // Files are asked for by version, so this is what AnswerFile has to recognize.
            ASSERT_TRUE(FileArchiveGetInfo(nullptr, WORLD_MAP, &id, &s_version));
            const HandlePtr<HFile> file(FileOpenId(WORLD_MAP, ExeFileLoad));
            u32 size;
            u8* bytes = static_cast<u8*>(FileLoad(file.get(), &size));
            // The contents are copied before the file is deleted, because the server has to send
            // them later.
            s_map.assign(bytes, bytes + size);
            FileFreeLoaded(file.get(), bytes);
            // The file goes under both of its numbers, the id and the version; left under either,
            // it could still be found and nothing would be downloaded.
            FileArchiveDelete(nullptr, WORLD_MAP);
            FileArchiveDelete(nullptr, s_version);
            // Points the download at the practice server, and must come before DnRun starts it.
            FcStoreClientPort(net.server.Port());
            EXPECT_TRUE(DnRun({}));
        });
        // The counter outlives a test, so each one begins at zero.
        s_requests = 0;
    }
    // The requests go first, then the window ends, and the downloader shuts down last. The Player
    // base is still alive during all of this, since bases are destroyed after this body.
    ~LateMap() {
        net.Do(DnClearRequests);
        net.Window().End();
        DnShutdown();
    }

    void ChoosesACharacter(bool mapIsHeldBack) {
        // Set before the login, for the map may be asked for as soon as "Play" is clicked.
        s_isHeldBack = mapIsHeldBack;
        LogIn(u"ann@practice");
        Click("\"Play\"");
    }
};

}  // namespace

TEST_F(LateMap, IsWaitedFor) {
    ChoosesACharacter(false);
    ASSERT_TRUE(WaitForWorld()) << GetDrawing();
    // Waiting must not make the client ask for the same file again.
    EXPECT_EQ(s_requests, 1u);
    net.Do([] { EXPECT_GT(PropsGetCount(*MapGetCurrent()->props), 0u) << "an empty plain"; });
}

TEST_F(LateMap, CanBeGivenUp) {
    ChoosesACharacter(true);
    // Twenty seconds in small steps follow, after which the player must be offered a way out.
    ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_LOADING; }));
    for (u32 i = 0; i < 200; ++i)
        net.AdvanceTime(100);
    ASSERT_TRUE(WaitForText("\"Cancel\""));
    net.Window().Click(100, 100);                   // beside the box
    Click("\"Cancel\"");
    EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
    net.Do([] { EXPECT_EQ(FcGetRequestState(0), FcState::Done) << "it is still fetched"; });
}

TEST(LateLicence, CanBeAcceptedOnceItHasCome) {
    Player player;
    std::optional<DelayedFile> file;
    // The licence is taken away before the login that asks for it, so the box opens without its
    // text.
    player.net.Do([&] { file.emplace(ConstEulaGet(0).files[TextEnglish]); });
    player.TypeLogin(u"licence@practice");
    const auto TriesToAccept = [&] {
        EXPECT_TRUE(player.WaitForText("\"Accept\""));
        for (u32 i = 0; i < 12; ++i)
            player.net.AdvanceTime(100);            // the time it takes to see what it is
        player.Click("\"Accept\"");
    };
    // The button is there, but clicking it must change nothing while the text is missing.
    TriesToAccept();
    EXPECT_EQ(player.GetScreen(), u32(UI_SCREEN_LOGIN)) << "nobody can have read it";
    player.net.Do([&] { file->Arrive(); });
    EXPECT_TRUE(player.WaitForText("They come with"));
    // A smaller text size makes the box lay out its lines again; the words must survive that. The
    // size is put back before accepting.
    player.net.Do([] { FrameSetTextSize(-1); });
    player.net.AdvanceTime(100);
    EXPECT_TRUE(player.WaitForText("They come with")) << "no line is cut";
    player.net.Do([] { FrameSetTextSize(0); });
    TriesToAccept();
    EXPECT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << GetDrawing();
}

TEST_F(LateMap, OffersOneWayBackWhenTheLineBreaksToo) {
    const auto LosesPatience = [&] {
        for (u32 i = 0; i < 200; ++i)
            net.AdvanceTime(100);
    };
    ChoosesACharacter(true);
    ASSERT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_LOADING; }));
    LosesPatience();
    ASSERT_TRUE(WaitForText("still to be downloaded"));
    // Reports the lost line straight to the client, while the offer to stop the download is still
    // open.
    net.Do([] { GcPost(GcEventGameServerClosed, u32(GcResultLinkLost)); });
    ASSERT_TRUE(WaitForText("was lost"));
    // Another twenty seconds, as long as it took the first box to appear. It must not come back
    // over the message about the line.
    LosesPatience();
    EXPECT_FALSE(IsDrawn("still to be downloaded")) << GetDrawing();
}

// Words in a font whose glyphs are missing are blanks, until the glyphs have come.
TEST(LateFonts, BringTheirWords) {
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    const auto countWords = [&](const std::string& name) {      // their pixels: nothing else is as bright
        const std::vector<u32> pixels = StageSaveScreenshot(player.net.Window(), "Fonts-" + name);
        return f64(std::ranges::count_if(pixels, [](u32 pixel) { return (pixel & 0xFF) > 0xC0; }));
    };
    // Measured before any glyph is taken away; both later counts are compared with it.
    const f64 whole = countWords("Whole");
    std::vector<DelayedFile> files;
    player.net.Do([&] {
        for (u32 height = 0; height < std::size(ConstFontHeights); ++height)
            for (u32 range = 0; range < ConstFontEuropeanRanges; ++range)
                files.emplace_back(ConstFontGetFile(height, range));
        FrameSetTextSize(FrameGetTextSize());       // as if they had been missing from the start
    });
    // Less than half of the bright pixels may remain, which shows that the words are really blank
    // and the last check means something.
    EXPECT_LT(countWords("Late-Before"), whole / 2);
    player.net.Do([&] {
        for (const DelayedFile& file : files)
            file.Arrive();
    });
    // Allows 2 percent either way: of 5000 pixels, 100 may differ.
    EXPECT_NEAR(countWords("Late"), whole, whole / 50);
}

// What lies beside a text makes room for it when it comes.
TEST(LateTexts, StandWhereTheyWouldHaveStood) {
    for (const char16_t* account : {u"", u"mail@practice"}) {       // the news, and a question
        std::vector<std::string> shown[2];
        // The first run has all texts in place and is the measure for the second, where they come
        // a second late.
        for (const bool isLate : {false, true}) {
            Player player;
            ASSERT_TRUE(player.WaitForText("\"Account\""));
            std::vector<DelayedFile> late;
            // The files are taken away before the language is changed, so the switch already finds
            // them missing.
            player.net.Do([&] {
                if (isLate)
                    for (const char16_t* name : ConstTextGetLanguageFiles(TextSpanish))
                        late.emplace_back(FileNameToId(name));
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
                for (const DelayedFile& file : late)
                    file.Arrive();
            });
            // Gives the layout another second to settle. The run without late files waits just as
            // long, so both are at the same point.
            for (u32 i = 0; i < 10; ++i)
                player.net.AdvanceTime(100);
            shown[isLate] = GetDrawnLines();
            // Keeps the lines with a quoted text, whose numbers tell where it stands. Sorting then
            // makes the order of drawing irrelevant.
            std::erase_if(shown[isLate], [](const std::string& line) { return line.find('"') == line.npos; });
            std::ranges::sort(shown[isLate]);
            // The next round looks for "Account" and needs English again.
            player.net.Do([] { UiLanguageSet(TextEnglish, UI_LANGUAGE_TEXT); });
        }
        // Two empty lists would be equal as well.
        EXPECT_GT(shown[0].size(), 5u);
        EXPECT_EQ(shown[0], shown[1]);
    }
}

// What a window shows comes before the world, but not when it is closed.
TEST(LateWindow, HoldsUpNothingOnceItIsClosed) {
    constexpr u32 files[] = {ITEM_FILE_COINS, ITEM_MODEL_BACKPACK};      // a picture of its own, and an item's
    Player player;
    player.EnterWorld();
    // These files don't arrive during the test: what changes is how urgently they are wanted.
    const std::vector<DelayedFile> late(std::begin(files), std::end(files));
    // The same toggle opens the window in the first round and closes it in the second. The
    // pictures must be requested while it is open and no longer afterwards.
    for (const bool isOpen : {true, false}) {
        player.net.Do([] { GmViewToggleWindow(GM_WINDOW_INVENTORY); });
        player.net.AdvanceTime(1'000);
        player.net.Do(StageEndDrawing);             // it keeps the pictures that it has seen
        player.net.AdvanceTime(20);
        for (const u32 file : files)
            player.net.Do([=] { EXPECT_EQ(FileGetPriority(file) >= FILE_USE_REQUESTED, isOpen) << file; });
    }
}

// All that the login doesn't need comes while one stands in the world, in any order. At the end it looks as if
// everything had been there from the start.
TEST(LateContent, LooksAsIfItHadBeenThere) {
    constexpr u32 steps = 20, visible = 24, fewPixels = 2'000;      // figures stand a little differently
    std::u16string archive =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat").u16string();
    std::ranges::replace(archive, u'/', u'\\');
    // What the first manifest names, and the world's map, stay in place; without them the player
    // could not get as far as the world.
    std::set<u32> first(ConstManifestGet(0).begin(), ConstManifestGet(0).end());
    first.insert(WORLD_MAP);
    std::vector<ServerFile> files = ContentReadFiles(archive.c_str());
    std::erase_if(files, [&](const ServerFile& file) { return first.contains(file.fileId); });
    // The order depends on the seed alone, so a failing order can be had again with the same seed.
    std::ranges::shuffle(files, std::mt19937(TestSeed()));
    std::vector<u32> pictures[2];
    for (const bool isLate : {false, true}) {
        Player player;
        player.LogIn();
        std::vector<DelayedFile> late;
        if (isLate)
            player.net.Do([&] {
                FileArchiveSetAutoFlush(nullptr, false);
                for (const ServerFile& file : files)
                    late.emplace_back(file.fileId);
            });
        player.Click("\"Play\"");
        ASSERT_TRUE(player.WaitForWorld());
        player.net.Do(FrameEndAnimations);
        for (u32 i = 0; i < steps; ++i) {
            player.net.Do([&] {
                // Cuts the list into 20 parts without gaps or overlaps, even if the count doesn't
                // divide evenly: of 50 files the first step brings 0 and 1, the next 2 to 4, and
                // the last ends at 50. Without late files the list is empty, but the same time
                // passes.
                for (size_t file = late.size() * i / steps; file < late.size() * (i + 1) / steps; ++file)
                    late[file].Arrive();
            });
            player.net.AdvanceTime(100);
        }
        for (u32 i = 0; i < 60; ++i)                // what has come fades in
            player.net.AdvanceTime(100);
        pictures[isLate] = StageSaveScreenshot(player.net.Window(), isLate ? "Late-Content" : "Late-ContentBefore");
    }
    u32 different = 0;
    for (size_t i = 0; i < pictures[0].size(); ++i) {
        u32 most = 0;
        // Takes the largest difference among the three colour channels and leaves out the highest
        // byte. A channel of 100 against 124 is still equal enough; against 125 the pixel counts
        // as different.
        for (u32 shift : {0, 8, 16})
            most =
                std::max(most, u32(std::abs(s32(pictures[0][i] >> shift & 255) - s32(pictures[1][i] >> shift & 255))));
        different += most > visible;
    }
    EXPECT_LT(different, fewPixels);
}
