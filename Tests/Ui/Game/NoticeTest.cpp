#include "Base/Platform/Pr.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/GuCli.h"
#include "Practice/ServerCodes.h"
#include "Tests/Ui/Player.h"
#include "Ui/DlgDev.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Notice/GmPerf.h"

namespace {

// Texts that are their own number
constexpr char16_t FIRST[] = {0x100 + 30'001, 0}, SECOND[] = {0x100 + 30'002, 0};

struct Notices : testing::Test {
    Notices() { player.EntersWorld(); }
    void Pass(u32 seconds) {
        for (u32 i = 0; i < seconds * 5; ++i)
            player.net.Pass(200);
    }
    Player player;
};

}  // namespace

TEST_F(Notices, HintsComeOneAfterTheOther) {
    constexpr u32 hint = 122, firstSkill = 6;
    player.Hears(hint, 1, FIRST, 5, 0, firstSkill);
    player.Hears(hint, 2, SECOND, 0, 0, 0);
    ASSERT_TRUE(player.Sees("\"30001\""));
    player.Picture("Hint");
    EXPECT_FALSE(Draws("\"30002\""));
    Pass(6);
    EXPECT_TRUE(Draws("\"30002\""));
    Pass(4);
    EXPECT_FALSE(Draws("\"3000"));
}

TEST_F(Notices, WhatIsHiddenHoldsNobodyUp) {
    constexpr u32 hint = 122;
    player.net.Do([] { GmViewToggleWorldMap(); });
    Pass(1);
    player.Hears(MSG_AGENT_SPEAKS, SERVER_WARDEN, SECOND, 0, SECOND);
    player.Hears(hint, 1, FIRST, 2, 0, 0);
    Pass(4);
    player.net.Do([] { GmViewToggleWorldMap(); });
    EXPECT_TRUE(player.Sees("\"30001\"")) << "it has waited for the player, what was said has not";
    Pass(4);

    constexpr u32 notices = 16;                     // their placement
    player.net.Do([] { PrSetWindowVisible(notices, false); });
    for (u32 i = 0; i < 3; ++i) {
        player.Hears(MSG_TEXT_NOTICE, FIRST);
        player.Hears(MSG_NOTICE);
    }
    player.Hears(hint, 2, SECOND, 5, 0, 0);
    Pass(1);
    EXPECT_TRUE(Draws("\"30002\""));
    player.net.Do([] { PrSetWindowVisible(notices, true); });
}

TEST_F(Notices, AnEmptyLineHoldsNobodyUp) {
    constexpr u32 says = 159;
    constexpr char16_t empty[] = {0x100 + 1, 0};
    player.Hears(says, SERVER_WARDEN, FIRST, 0, u"");
    player.Hears(says, SERVER_WARDEN, FIRST, 0, empty);
    player.Hears(says, SERVER_WARDEN, FIRST, 0, SECOND);
    Pass(8);
    EXPECT_TRUE(Draws("\"30002\""));
}

TEST_F(Notices, TheServersLinesStayAWhileAndComeBack) {
    constexpr u32 line = 186, title = 1, beginsAnew = 2;
    player.Hears(line, FIRST, title);
    player.Hears(line, SECOND, 0);
    EXPECT_TRUE(player.Sees("\"30002\""));
    player.Picture("Blurb");
    Pass(17);
    EXPECT_TRUE(Draws("\"30001\""));
    Pass(4);
    EXPECT_FALSE(Draws("\"30001\""));
    player.Hears(line, SECOND, beginsAnew);
    EXPECT_TRUE(player.Sees("\"30002\""));
    EXPECT_FALSE(Draws("\"30001\""));
}

TEST_F(Notices, EachUnlockHasItsTurn) {
    constexpr u32 skillUnlocked = 29, mapUnlocked = 154;
    player.Hears(skillUnlocked, 100, 0);
    player.Hears(mapUnlocked, SERVER_MEADOW, 1);
    ASSERT_TRUE(player.Sees("\"Skill unlocked\""));
    player.Picture("Unlock");
    EXPECT_FALSE(Draws("New place"));
    Pass(12);
    EXPECT_TRUE(player.Sees("New place"));
}

TEST_F(Notices, AnAnnouncementReplacesTheLastAndAnOfferCountsDown) {
    constexpr u32 announcement = 52, promotion = 21;
    player.Hears(announcement, FIRST);
    EXPECT_TRUE(player.Sees("\"30001\""));
    player.Hears(announcement, SECOND);
    EXPECT_TRUE(player.Sees("\"30002\""));
    EXPECT_FALSE(Draws("\"30001\""));

    const auto find = [&] {
        FrameGeometry at = {};
        player.net.Do([&] {
            if (const HFrame offer = GmViewChildFrame(GM_CHILD_PROMOTION))
                at = FrameGetGeometry(offer);
        });
        return at;
    };
    player.Hears(promotion, 200, 7200, 9000);           // no such edition
    player.Hears(20, 200);
    EXPECT_EQ(find().size.height, 0);
    player.Hears(promotion, 1, 7200, 9000);
    EXPECT_TRUE(player.Sees("You can try"));
    player.Picture("Promotion");
    player.Clicks("Visit the store");
    EXPECT_TRUE(player.Sees("The store is on the character screen"));

    player.Hears(20, 1);                                // it is over
    Pass(1);
    player.Picture("PromotionEnded");
    ASSERT_GT(find().size.height, 0);
    const Vec2 corner = find().position + Vec2{find().size.width, find().size.height};
    player.net.Window().Click(corner.x - 5, corner.y - 18);
    EXPECT_EQ(find().size.height, 0) << "by its cross";
    player.Hears(promotion, 1, 7200, 9000);
    player.Hears(20, 1);
    player.Presses(EvtKeyEscape);
    EXPECT_EQ(find().size.height, 0);
}

TEST_F(Notices, OnlyTheOwnBundleCanBeDropped) {
    const auto Takes = [&](u32 agent) {
        const AgentValueMsg taken = {agent, 77};
        player.net.Do([&] { FrameBroadcastMessage(UI_MSG_BUNDLE_TAKEN, &taken); });
        Pass(1);
        return std::ranges::any_of(DrawnLines(), [](const std::string& line) { return line.ends_with("\"Drop it\""); });
    };
    u32 own = 0;
    player.net.Do([&] { own = CharCliGetOwnAgentId(); });
    EXPECT_FALSE(Takes(own + 1));
    EXPECT_TRUE(Takes(own));
}

TEST_F(Notices, TheHelpGuideFollowsWhatWasSeenAndSearchesTheWiki) {
    player.net.Do([] {
        GmViewToggleWindow(GM_WINDOW_HELP);
        FrameSetRect(GmViewGetWindow(GM_WINDOW_HELP), {60, 150}, {400, 520});   // to see all of it
        GmHelpGuideNoteSkill(1);                        // it is on the bar
    });
    ASSERT_TRUE(player.Sees("\"Places you have been to\""));
    EXPECT_FALSE(Draws("Skills you have seen"));
    player.net.Do([] { GmHelpGuideNoteSkill(2000); });
    EXPECT_TRUE(player.Sees("Skills you have seen"));
    player.Picture("Help");
    player.Clicks("\"Your character\"");
    EXPECT_TRUE(player.net.Until([] { return !Draws("Profession: "); }));
    constexpr u8 key[16] = {7};
    player.Hears(MSG_GUILD, 7, key, u"Reed Singers", u"Reed", 0, 0, 0, 0, 0, 0, 0, 0, 0, u32(GUILD_NO_FACTION), 0, 0, 0,
                 0, 0);
    EXPECT_TRUE(player.Sees("Reed Singers"));
    player.Clicks("\"Search\"");
    EXPECT_TRUE(player.Sees("Open this page in your browser?"));
}

TEST_F(Notices, DevelopersSeeStylesSoundsAndFigures) {
    player.net.Do([] {
        FrameSetRect(FrameCreate(0, 0, 90, DlgDevTextProc), {20, 200}, {400, 500});
        FrameMoveTo(FrameCreate(0, 0, 91, DlgDevSoundProc), {500, 5});
        FrameSetRect(FrameCreate(0, FRAME_STYLE_WINDOW, 92, GmPerfProc), {20, 720}, {400, 20});
    });
    EXPECT_TRUE(player.Sees("* Style: BODY_EMPHASIS (1)"));
    EXPECT_TRUE(player.Sees("DefMinDist: 27.00'"));
    EXPECT_TRUE(player.Sees("Triangles: "));
    player.Picture("Developers");
}
