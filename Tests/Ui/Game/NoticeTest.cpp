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

// Texts that are displayed as their number, "30001" and "30002".
constexpr char16_t FIRST[] = {0x100 + 30'001, 0}, SECOND[] = {0x100 + 30'002, 0};

struct NoticesTest : testing::Test {
    NoticesTest() { player.EnterWorld(); }
    void WaitSeconds(u32 seconds) {
        for (u32 i = 0; i < seconds * 5; ++i)
            player.net.AdvanceTime(200);
    }
    Player player;
};

}  // namespace

TEST_F(NoticesTest, HintsAppearOneAfterAnother) {
    constexpr u32 hint = 122, firstSkill = 6;
    player.Receive(hint, 1, FIRST, 5, 0, firstSkill);
    player.Receive(hint, 2, SECOND, 0, 0, 0);
    ASSERT_TRUE(player.WaitForText("\"30001\""));
    player.SaveScreenshot("Hint");
    EXPECT_FALSE(IsDrawn("\"30002\""));
    WaitSeconds(6);
    EXPECT_TRUE(IsDrawn("\"30002\""));
    WaitSeconds(4);
    EXPECT_FALSE(IsDrawn("\"3000"));
}

TEST_F(NoticesTest, HiddenNoticesDoNotDelayOthers) {
    constexpr u32 hint = 122;
    player.net.Do([] { GmViewToggleWorldMap(); });
    WaitSeconds(1);
    player.Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, SECOND, 0, SECOND);
    player.Receive(hint, 1, FIRST, 2, 0, 0);
    WaitSeconds(4);
    player.net.Do([] { GmViewToggleWorldMap(); });
    EXPECT_TRUE(player.WaitForText("\"30001\"")) << "hints wait until the map is closed, speech doesn't";
    WaitSeconds(4);

    constexpr u32 notices = 16;                     // their id in the preferences
    player.net.Do([] { PrSetWindowVisible(notices, false); });
    for (u32 i = 0; i < 3; ++i) {
        player.Receive(MSG_TEXT_NOTICE, FIRST);
        player.Receive(MSG_NOTICE);
    }
    player.Receive(hint, 2, SECOND, 5, 0, 0);
    WaitSeconds(1);
    EXPECT_TRUE(IsDrawn("\"30002\""));
    player.net.Do([] { PrSetWindowVisible(notices, true); });
}

TEST_F(NoticesTest, EmptySpeechDoesNotDelayNextLine) {
    constexpr char16_t empty[] = {0x100 + 1, 0};
    player.Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, FIRST, 0, u"");
    player.Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, FIRST, 0, empty);
    player.Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, FIRST, 0, SECOND);
    WaitSeconds(8);
    EXPECT_TRUE(IsDrawn("\"30002\""));
}

TEST_F(NoticesTest, ServerMessagesExpireAndCanBeShownAgain) {
    constexpr u32 line = 186, title = 1, startAgain = 2;
    player.Receive(line, FIRST, title);
    player.Receive(line, SECOND, 0);
    EXPECT_TRUE(player.WaitForText("\"30002\""));
    player.SaveScreenshot("Blurb");
    WaitSeconds(17);
    EXPECT_TRUE(IsDrawn("\"30001\""));
    WaitSeconds(4);
    EXPECT_FALSE(IsDrawn("\"30001\""));
    player.Receive(line, SECOND, startAgain);
    EXPECT_TRUE(player.WaitForText("\"30002\""));
    EXPECT_FALSE(IsDrawn("\"30001\""));
}

TEST_F(NoticesTest, UnlocksAreAnnouncedOneAfterAnother) {
    constexpr u32 mapUnlocked = 154;
    player.Receive(MSG_UNLOCKED_SKILL, 100, 0);
    player.Receive(mapUnlocked, SERVER_MEADOW, 1);
    ASSERT_TRUE(player.WaitForText("\"Skill unlocked\""));
    player.SaveScreenshot("Unlock");
    EXPECT_FALSE(IsDrawn("New place"));
    WaitSeconds(12);
    EXPECT_TRUE(player.WaitForText("New place"));
}

TEST_F(NoticesTest, AnnouncementsReplaceEachOtherAndExpiredOffersCanBeClosed) {
    constexpr u32 announcement = 52, promotion = 21, promotionEnded = 20;
    player.Receive(announcement, FIRST);
    EXPECT_TRUE(player.WaitForText("\"30001\""));
    player.Receive(announcement, SECOND);
    EXPECT_TRUE(player.WaitForText("\"30002\""));
    EXPECT_FALSE(IsDrawn("\"30001\""));

    const auto getOfferGeometry = [&] {
        FrameGeometry geometry = {};
        player.net.Do([&] {
            if (const HFrame offer = GmViewChildFrame(GM_CHILD_PROMOTION))
                geometry = FrameGetGeometry(offer);
        });
        return geometry;
    };
    player.Receive(promotion, 200, 7200, 9000);     // an edition that doesn't exist
    player.Receive(promotionEnded, 200);
    EXPECT_EQ(getOfferGeometry().size.height, 0);
    player.Receive(promotion, 1, 7200, 9000);
    EXPECT_TRUE(player.WaitForText("You can try"));
    player.SaveScreenshot("Promotion");
    player.Click("Visit the store");
    EXPECT_TRUE(player.WaitForText("The store is on the character screen"));

    player.Receive(promotionEnded, 1);
    WaitSeconds(1);
    player.SaveScreenshot("PromotionEnded");
    ASSERT_GT(getOfferGeometry().size.height, 0);
    const Vec2 corner =
        getOfferGeometry().position + Vec2{getOfferGeometry().size.width, getOfferGeometry().size.height};
    player.net.Window().Click(corner.x - 5, corner.y - 18);
    EXPECT_EQ(getOfferGeometry().size.height, 0) << "the close button closes the offer";
    player.Receive(promotion, 1, 7200, 9000);
    player.Receive(promotionEnded, 1);
    player.PressKey(EvtKeyEscape);
    EXPECT_EQ(getOfferGeometry().size.height, 0);
}

TEST_F(NoticesTest, PlayerCanDropOnlyOwnBundle) {
    const auto canDropBundleOf = [&](u32 agent) {
        const AgentValueMsg bundle = {agent, 77};
        player.net.Do([&] { FrameBroadcastMessage(UI_MSG_BUNDLE_TAKEN, &bundle); });
        WaitSeconds(1);
        return std::ranges::any_of(GetDrawnLines(),
                                   [](const std::string& line) { return line.ends_with("\"Drop it\""); });
    };
    u32 playerAgent = 0;
    player.net.Do([&] { playerAgent = CharCliGetOwnAgentId(); });
    EXPECT_FALSE(canDropBundleOf(playerAgent + 1));
    EXPECT_TRUE(canDropBundleOf(playerAgent));
}

TEST_F(NoticesTest, HelpGuideListsSeenSkillsAndSearchesWiki) {
    player.net.Do([] {
        GmViewToggleWindow(GM_WINDOW_HELP);
        FrameSetRect(GmViewGetWindow(GM_WINDOW_HELP), {60, 150}, {400, 520});   // large enough for all of it
        GmHelpGuideNoteSkill(1);                    // skills on the player's bar aren't listed
    });
    ASSERT_TRUE(player.WaitForText("\"Places you have been to\""));
    EXPECT_FALSE(IsDrawn("Skills you have seen"));
    player.net.Do([] { GmHelpGuideNoteSkill(2000); });
    EXPECT_TRUE(player.WaitForText("Skills you have seen"));
    player.SaveScreenshot("Help");
    player.Click("\"Your character\"");
    EXPECT_TRUE(player.net.WaitUntil([] { return !IsDrawn("Profession: "); }));
    constexpr u8 key[16] = {7};
    player.Receive(MSG_GUILD, 7, key, u"Reed Singers", u"Reed", 0, 0, 0, 0, 0, 0, 0, 0, 0, u32(GUILD_NO_FACTION), 0, 0,
                   0, 0, 0);
    EXPECT_TRUE(player.WaitForText("Reed Singers"));
    player.Click("\"Search\"");
    EXPECT_TRUE(player.WaitForText("Open this page in your browser?"));
}

TEST_F(NoticesTest, DeveloperWindowsShowStylesSoundsAndStatistics) {
    player.net.Do([] {
        FrameSetRect(FrameCreate(0, 0, 90, DlgDevTextProc), {20, 200}, {400, 500});
        FrameMoveTo(FrameCreate(0, 0, 91, DlgDevSoundProc), {500, 5});
        FrameSetRect(FrameCreate(0, FRAME_STYLE_WINDOW, 92, GmPerfProc), {20, 720}, {400, 20});
    });
    EXPECT_TRUE(player.WaitForText("* Style: BODY_EMPHASIS (1)"));
    EXPECT_TRUE(player.WaitForText("DefMinDist: 27.00'"));
    EXPECT_TRUE(player.WaitForText("Triangles: "));
    player.SaveScreenshot("Developers");
}
