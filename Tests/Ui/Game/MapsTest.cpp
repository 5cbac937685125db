#include "Engine/Frame/FrContent.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/MsCli.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Map/GmMapFrontier.h"
#include "Ui/Game/Quest/QuestPages.h"

// The compass and the maps, the quest log and the scores.

TEST(Maps, TheMissionMapAndTheQuestLogShowThePracticeQuest) {
    Player player;
    player.EntersWorld();
    player.net.Do([] {
        GmViewOpenWindow(GM_WINDOW_MISSION_MAP);
        FrameMoveTo(GmViewOpenWindow(GM_WINDOW_QUESTS), {400, 180});
    });
    EXPECT_TRUE(player.Sees("Walk the south road to its end."));
    player.Picture("QuestAndMap");
}

TEST(Maps, TheWorldMap) {
    Player player;
    player.EntersWorld(SERVER_TOWN);
    player.net.Do(GmViewToggleWorldMap);
    player.Picture("WorldMap");
}

TEST(Scores, AreChartedAndBoxed) {
    Player player;
    player.EntersWorld();
    constexpr u32 samples = 150, teams = 0b110;
    player.net.Do([] {
        for (u32 team : {1, 2})
            for (u32 i = 0; i < samples; ++i) {
                const u32 values[] = {100, i / 20, u32(170 + 70 * std::sin(f32(i * team) / 15))};
                CharCliOnMsg192(values);
            }
        CharCliScoreLoad(samples, teams);
        GmViewOpenWindow(GM_WINDOW_SCORE_CHART);
    });
    player.Picture("Scores");
}
