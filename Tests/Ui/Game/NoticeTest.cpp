#include "Base/Platform/Pr.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/GuCli.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Ui/Player.h"
#include "Ui/DlgDev.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Notice/GmPerf.h"

namespace {

// Strings that are displayed as their number, "30001" and "30002".
constexpr char16_t FIRST[] = {0x100 + 30'001, 0}, SECOND[] = {0x100 + 30'002, 0};

struct NoticesTest : testing::Test, Player {
    NoticesTest() { EnterWorld(); }
    void WaitSeconds(u32 seconds) { AdvanceTime(seconds * 1000, 200); }
};

}  // namespace

TEST_F(NoticesTest, HintsAppearOneAfterAnother) {
    constexpr u32 firstSkill = 6;
    Receive(MSG_HINT, 1, FIRST, 5, 0, firstSkill);
    Receive(MSG_HINT, 2, SECOND, 0, 0, 0);
    ASSERT_TRUE(WaitForText("\"30001\""));
    SaveScreenshot("Hint");
    EXPECT_FALSE(IsDrawn("\"30002\""));
    WaitSeconds(6);
    EXPECT_TRUE(IsDrawn("\"30002\""));
    WaitSeconds(4);
    EXPECT_FALSE(IsDrawn("\"3000"));
}

TEST_F(NoticesTest, HiddenNoticesDoNotDelayOthers) {
    net.Do([] { GmViewToggleWorldMap(); });
    WaitSeconds(1);
    Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, SECOND, 0, SECOND);
    Receive(MSG_HINT, 1, FIRST, 2, 0, 0);
    WaitSeconds(4);
    net.Do([] { GmViewToggleWorldMap(); });
    EXPECT_TRUE(WaitForText("\"30001\"")) << "hints wait until the map is closed, speech doesn't";
    WaitSeconds(4);

    constexpr u32 notices = 16;                     // their id in the preferences
    net.Do([] { PrSetWindowVisible(notices, false); });
    for (u32 i = 0; i < 3; ++i) {
        Receive(MSG_NOTICE_TEXT, FIRST);
        Receive(MSG_NOTICE);
    }
    Receive(MSG_HINT, 2, SECOND, 5, 0, 0);
    WaitSeconds(1);
    EXPECT_TRUE(IsDrawn("\"30002\""));
    net.Do([] { PrSetWindowVisible(notices, true); });
}

TEST_F(NoticesTest, EmptySpeechDoesNotDelayNextLine) {
    constexpr char16_t empty[] = {0x100 + 1, 0};
    Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, FIRST, 0, u"");
    Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, FIRST, 0, empty);
    Receive(MSG_AGENT_SPEAKS, SERVER_WARDEN, FIRST, 0, SECOND);
    WaitSeconds(8);
    EXPECT_TRUE(IsDrawn("\"30002\""));
}

TEST_F(NoticesTest, ServerMessagesExpireAndCanBeShownAgain) {
    constexpr u32 title = 1, startAgain = 2;
    Receive(MSG_BLURB_LINE, FIRST, title);
    Receive(MSG_BLURB_LINE, SECOND, 0);
    EXPECT_TRUE(WaitForText("\"30002\""));
    SaveScreenshot("Blurb");
    WaitSeconds(17);
    EXPECT_TRUE(IsDrawn("\"30001\""));
    WaitSeconds(4);
    EXPECT_FALSE(IsDrawn("\"30001\""));
    Receive(MSG_BLURB_LINE, SECOND, startAgain);
    EXPECT_TRUE(WaitForText("\"30002\""));
    EXPECT_FALSE(IsDrawn("\"30001\""));
}

TEST_F(NoticesTest, UnlocksAreAnnouncedOneAfterAnother) {
    Receive(MSG_SKILL_UNLOCKED, 100, 0);
    Receive(MSG_MAP_UNLOCKED, SERVER_MEADOW, 1);
    ASSERT_TRUE(WaitForText("\"Skill unlocked\""));
    SaveScreenshot("Unlock");
    EXPECT_FALSE(IsDrawn("New place"));
    WaitSeconds(12);
    EXPECT_TRUE(WaitForText("New place"));
}

TEST_F(NoticesTest, AnnouncementsReplaceEachOtherAndExpiredOffersCanBeClosed) {
    Receive(MSG_ANNOUNCEMENT, FIRST);
    EXPECT_TRUE(WaitForText("\"30001\""));
    Receive(MSG_ANNOUNCEMENT, SECOND);
    EXPECT_TRUE(WaitForText("\"30002\""));
    EXPECT_FALSE(IsDrawn("\"30001\""));

    const auto getOfferGeometry = [&] {
        const HFrame offer = GetChild(GM_CHILD_PROMOTION);
        return offer ? GetGeometry(offer) : FrameGeometry();
    };
    Receive(MSG_PROMOTION, 200, 7200, 9000);        // an edition that doesn't exist
    Receive(MSG_PROMOTION_ENDED, 200);
    EXPECT_EQ(getOfferGeometry().size.height, 0);
    Receive(MSG_PROMOTION, 1, 7200, 9000);
    EXPECT_TRUE(WaitForText("You can try"));
    SaveScreenshot("Promotion");
    Click("Visit the store");
    EXPECT_TRUE(WaitForText("The store is on the character screen"));

    Receive(MSG_PROMOTION_ENDED, 1);
    WaitSeconds(1);
    SaveScreenshot("PromotionEnded");
    ASSERT_GT(getOfferGeometry().size.height, 0);
    const Vec2 corner =
        getOfferGeometry().position + Vec2{getOfferGeometry().size.width, getOfferGeometry().size.height};
    net.Window().Click(corner.x - 5, corner.y - 18);
    EXPECT_EQ(getOfferGeometry().size.height, 0) << "the close button closes the offer";
    Receive(MSG_PROMOTION, 1, 7200, 9000);
    Receive(MSG_PROMOTION_ENDED, 1);
    PressKey(EvtKeyEscape);
    EXPECT_EQ(getOfferGeometry().size.height, 0);
}

TEST_F(NoticesTest, PlayerCanDropOnlyOwnBundle) {
    const auto canDropBundleOf = [&](u32 agent) {
        const AgentValueMsg bundle = {agent, 77};
        net.Do([&] { NotifyWindows(UI_MSG_BUNDLE_TAKEN, bundle); });
        WaitSeconds(1);
        return std::ranges::any_of(GetDrawnLines(),
                                   [](const std::string& line) { return line.ends_with("\"Drop it\""); });
    };
    const u32 playerAgent = Query(CharCliGetOwnAgentId);
    EXPECT_FALSE(canDropBundleOf(playerAgent + 1));
    EXPECT_TRUE(canDropBundleOf(playerAgent));
}

TEST_F(NoticesTest, HelpGuideListsSeenSkillsAndSearchesWiki) {
    net.Do([] {
        GmViewToggleWindow(GM_WINDOW_HELP);
        FrameSetRect(GmViewGetWindow(GM_WINDOW_HELP), {60, 150}, {400, 520});   // large enough for all of it
        GmHelpGuideNoteSkill(1);                    // skills on the player's bar aren't listed
    });
    ASSERT_TRUE(WaitForText("\"Places you have been to\""));
    EXPECT_FALSE(IsDrawn("Skills you have seen"));
    net.Do([] { GmHelpGuideNoteSkill(2000); });
    EXPECT_TRUE(WaitForText("Skills you have seen"));
    SaveScreenshot("Help");
    Click("\"Your character\"");
    EXPECT_TRUE(net.WaitUntil([] { return !IsDrawn("Profession: "); }));
    constexpr u8 key[16] = {7};
    Receive(MSG_GUILD, 7, key, u"Reed Singers", u"Reed", 0, 0, 0, 0, 0, 0, 0, 0, 0, u32(GUILD_NO_FACTION), 0, 0, 0, 0,
            0);
    EXPECT_TRUE(WaitForText("Reed Singers"));
    Click("\"Search\"");
    EXPECT_TRUE(WaitForText("Open this page in your browser?"));
}

TEST_F(NoticesTest, DeveloperWindowsShowStylesSoundsAndStatistics) {
    net.Do([] {
        FrameSetRect(FrameCreate(0, 0, 90, DlgDevTextProc), {20, 200}, {400, 500});
        FrameMoveTo(FrameCreate(0, 0, 91, DlgDevSoundProc), {500, 5});
        FrameSetRect(FrameCreate(0, FRAME_STYLE_WINDOW, 92, GmPerfProc), {20, 720}, {400, 20});
    });
    EXPECT_TRUE(WaitForText("* Style: BODY_EMPHASIS (1)"));
    EXPECT_TRUE(WaitForText("DefMinDist: 27.00'"));
    EXPECT_TRUE(WaitForText("Triangles: "));
    SaveScreenshot("Developers");
}
