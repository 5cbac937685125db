#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/World.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmAnim.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/Game/Party/PtFrame.h"

namespace {

class MissionWindowsTest : public testing::Test, protected Player {
protected:
    void Broadcast(auto event, const auto& record) {
        net.Do([&] { NotifyWindows(event, record); });
    }
    void EnterArena(const std::function<void(ServerLink& link)>& sendTeams = [](ServerLink&) {}) {
        constexpr u32 arena = 809;
        RunOnServer([&](ServerLink& link) {
            link.CancelScheduled();
            link.Send(MSG_INSTANCE, SERVER_PLAYER, arena, MS_COMBAT, 1, 0, false);
            sendTeams(link);
            link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
        });
        ASSERT_TRUE(WaitForWorld());
    }
    // Returns how many pixels have the colour of the star that celebrates a quest.
    s64 CountStarPixels(const std::string& screenshot) {
        const std::vector<u32> pixels = StageSaveNextFrame(net.Window(), screenshot);
        return std::ranges::count_if(pixels, [](u32 color) {
            const u32 red = color >> 16 & 255, green = color >> 8 & 255, blue = color & 255;
            return green > 90 && green > 2 * red && green > 2 * blue;
        });
    }
};
// Strings that are only on the screen if a test shows them.
const std::u16string CHOOSE = ServerEncoded(836), ANY = ServerEncoded(841), MARKET = ServerEncoded(100'903);

TEST_F(MissionWindowsTest, PanelsCountDownWithoutOverlapping) {
    constexpr u32 canJoinAndCancel = 3;
    EnterWorld();
    Receive(MSG_CLOCK_SHOWN, CHOOSE.c_str(), 1);
    Receive(MSG_MISSION_EVENT, ANY.c_str(), canJoinAndCancel, 5, 3);
    Broadcast(UI_MSG_PARTY_STATUS, PartyStatusMsg{MARKET.c_str(), false, 3700});
    EXPECT_TRUE(WaitForText("01:01:40"));
    EXPECT_GT(FindText("Larkfield Market").y, FindText("Choose a mission").y + 40);
    EXPECT_GT(FindText("Choose a mission").y, FindText("Any mission").y + 40);

    Receive(MSG_CLOCK_REMOVED);
    AdvanceTime(5000);
    EXPECT_TRUE(WaitForText("\"00:00\"")) << "the clock stops at zero";
    EXPECT_FALSE(IsDrawn("Choose a mission"));
    Receive(MSG_MISSION_EVENT, u"", 0, 0, 0);
    AdvanceTime(100);
    EXPECT_FALSE(IsDrawn("\"Join\""));
}

TEST_F(MissionWindowsTest, ProgressBarsAppearAndDisappear) {
    constexpr GrColor green = 0xFF40C040, white = 0xFFFFFFFF;
    EnterWorld();
    Receive(MSG_PROGRESS_BAR, 31, ANY.c_str(), u"", 0, NAN, 1e30f, green, white);
    Receive(MSG_PROGRESS_BAR, 0, CHOOSE.c_str(), u"", 2, 0.0f, 0.6f, green, white);
    const Vec2 first = FindText("Choose a mission");
    EXPECT_LT(FindText("Any mission").y, first.y - 30);
    Receive(MSG_PROGRESS_BAR_REMOVED, 0);
    AdvanceTime(1000);
    EXPECT_FALSE(IsDrawn("Choose a mission"));
    EXPECT_EQ(FindText("Any mission").y, first.y);

    Receive(MSG_PROGRESS_BAR_REMOVED, 31);          // and is added again while it fades out
    Receive(MSG_PROGRESS_BAR, 31, MARKET.c_str(), u"", 0, 0.0f, 0.5f, green, white);
    AdvanceTime(1000);
    EXPECT_TRUE(IsDrawn("Larkfield Market"));
}

TEST_F(MissionWindowsTest, LevelUpNoticeOpensDeckBuilder) {
    EnterWorld();
    EXPECT_TRUE(WaitForText("Level 20"));
    EXPECT_FALSE(IsDrawn("gained a level"));
    net.Do([] { NotifyWindows(UI_MSG_COUNTER_CHANGED, COUNTER_LEVEL); });
    Click("gained a level");
    EXPECT_TRUE(FindFrame(GM_WINDOW_DECK_BUILDER));
    EXPECT_FALSE(IsDrawn("gained a level"));
}

TEST_F(MissionWindowsTest, DamageMonitorCombinesHitsOfSameSkill) {
    EnterWorld();
    AdvanceTime(200);                               // until the monitor has laid out its rows
    for (u32 skill : {1, 0, 5000, 1, 1})
        Broadcast(UI_MSG_DAMAGE_TAKEN, DamageTakenMsg{10, skill});
    EXPECT_TRUE(WaitForText("\"3x\""));
    AdvanceTime(5500);
    EXPECT_FALSE(IsDrawn("\"3x\""));
}

TEST_F(MissionWindowsTest, RewardsDisappearAfterAWhile) {
    const Reward ranked[] = {{1, 500, 100, 1}, {9, 1, 1, 1}, {2, 1000, 200, 0}}, plain[] = {{4, 50, 0, 77}};
    EnterWorld();
    Broadcast(UI_MSG_MAP_STATUS_LIST, CompletionMsg{MARKET.c_str(), ranked, 200});
    EXPECT_TRUE(WaitForText("1,000 experience, 200 gold"));
    SaveScreenshot("Completion");
    Broadcast(UI_MSG_QUEST_COMPLETE, CompletionMsg{nullptr, plain});
    EXPECT_TRUE(WaitForText("77 skill")) << GetDrawing();
    EXPECT_FALSE(IsDrawn("Your rewards"));
    AdvanceTime(9500);
    EXPECT_FALSE(GetChild(GM_CHILD_COMPLETION));
}

TEST_F(MissionWindowsTest, CompletedQuestPlaysItsAnimationOnceDownloaded) {
    constexpr u32 animation = 301094;
    EnterWorld();
    std::optional<DelayedFile> file;
    net.Do([&] { file.emplace(animation); });
    Broadcast(UI_MSG_QUEST_COMPLETE, CompletionMsg{});
    AdvanceTime(5000);
    const s64 previousCount = CountStarPixels("AnimationMissing");
    net.Do([&] { file->Arrive(); });
    AdvanceTime(2000);                              // until the star faces the camera again
    EXPECT_GT(CountStarPixels("Celebration"), previousCount + 1000);
    AdvanceTime(5000);
    EXPECT_FALSE(GetChild(GM_CHILD_COMPLETION));
}

// Whether players have a mark over their heads depends on the map's region.
TEST_F(MissionWindowsTest, PlayersAreMarkedOnlyInArenas) {
    const auto isMarkLoaded = [] { return MdlIsCached(FileIdToName(AV_FILE_PLAYER_MARK), MDL_WANT_GEOMETRY); };
    EnterWorld();
    EXPECT_FALSE(Query(isMarkLoaded));
    EnterArena();
    EXPECT_TRUE(WaitUntil(isMarkLoaded));
}

TEST_F(MissionWindowsTest, EntersSelectedMissionOrRandomAvailableOne) {
    static std::vector<std::pair<u32, u32>> chosen;
    const FrameProc parent = [](const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<FrameNotify>().code == SELECT_MISSION_NOTIFY_CHOSEN) {
            const auto& choice = a.Ref<FrameNotify>().a.Ref<PtMapChoice>();
            chosen.emplace_back(choice.map, choice.value);
        }
        return FrameDefaultProc(msg, a, b);
    };
    const auto openSelection = [&](std::vector<u32> maps, std::vector<PartyEntryOption> options) {
        const PartyEntryChoices choices = {maps, options};
        net.Do([&] {
            FrameSetRect(FrameCreate(FrameCreate(0, FRAME_STYLE_FILL | FRAME_STYLE_WINDOW, 99, parent), 0, 0,
                                     GmSelectMissionProc, &choices),
                         {260, 100}, {500, 560});
        });
    };
    EnterWorld();
    std::vector<PartyEntryOption> options(9, {5, 100'902, 100'902});       // a random one would rarely be right
    options.front() = {7, 100'900, 100'902};
    options.back() = {8, 100'901, 100'902};
    for (const char* option : {"\"Warden Ilse\"", "\"Meadow Wisp\""}) {
        openSelection({SERVER_MEADOW, SERVER_TOWN}, options);
        Click("\"Larkfield Market\"");
        Click("\"Any\"");
        Click(option);
        Click("\"Enter\"");
    }
    openSelection({5000, SERVER_MEADOW}, {{7, 100'900, 100'902}});
    Click("\"Enter\"");
    openSelection({}, {});
    Click("\"Enter\"");
    Click("\"Cancel\"");
    EXPECT_EQ(chosen, (decltype(chosen){{SERVER_TOWN, 7}, {SERVER_TOWN, 8}, {SERVER_MEADOW, 7}}));
}

TEST_F(MissionWindowsTest, ObjectivesAreListedInOrder) {
    EnterWorld();
    Receive(MSG_OBJECTIVE, 5, 0, CHOOSE.c_str());
    OpenWindow(GM_WINDOW_QUESTS);
    Click("Mission goals");
    Receive(MSG_OBJECTIVE, 2, 0, ANY.c_str());
    EXPECT_GT(FindText("Any mission").y, FindText("Choose a mission").y);
}

TEST_F(MissionWindowsTest, AnimationMonitorHasOneRowPerAgent) {
    EnterWorld();
    Broadcast(UI_MSG_ANIMATION_REPORT, AnimationReport{7, CHOOSE.c_str(), ANY.c_str(), ANY.c_str()});
    Broadcast(UI_MSG_ANIMATION_REPORT, AnimationReport{7, MARKET.c_str(), ANY.c_str(), ANY.c_str()});
    EXPECT_TRUE(WaitForText("Larkfield Market"));
    EXPECT_FALSE(IsDrawn("Choose a mission"));
    net.Do([] { NotifyWindows(UI_MSG_ANIMATION_REPORTS_END, 7); });
    AdvanceTime(100);
    EXPECT_FALSE(IsDrawn("Sequence"));
}

}  // namespace

// The best team is at the top. The others follow clockwise, and those without a rank are last.
TEST_F(MissionWindowsTest, MatchBeginsWithIntroductionOfTeams) {
    constexpr u32 teamWithoutRank = 5;
    const struct { u32 id, rank, rating; const char16_t* name; const char* standing; } teams[] = {
        {teamWithoutRank, 0, 0, u"Otters", "Rank: none, rating: 1,000"},
        {6, 12, 1350, u"Herons", "Rank: 12, rating: 1,350"},
        {7, 3, 1500, u"Badgers", "Rank: 3, rating: 1,500"},
    };
    EnterWorld();
    EnterArena([&](ServerLink& link) {
        link.Send(MSG_TEAMS, 3, 5, 50, 6, 60, 7, 70);
        for (const auto& [id, rank, rating, name, standing] : teams)
            link.Send(MSG_TEAM_GUILD, id, 0, 0, 0, 0, 0, 0, 0, rank, rating, name, u"");
    });
    AdvanceTime(4000);
    SaveScreenshot("MatchIntroduction");
    for (const auto& team : teams) {
        EXPECT_TRUE(IsDrawn(StrToUtf8(team.name))) << GetDrawing();
        EXPECT_TRUE(IsDrawn(team.standing)) << GetDrawing();
    }
    EXPECT_GT(FindText("Badgers").y, FindText("Herons").y);
    EXPECT_GT(FindText("Herons").x, FindText("Otters").x);
    AdvanceTime(12'000);
    EXPECT_FALSE(IsDrawn("Badgers") || IsDrawn("Otters")) << GetDrawing();
}
