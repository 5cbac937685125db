#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/ChCliCounter.h"
#include "Item/ItCli.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerCodes.h"
#include "Tests/Ui/Game/RequestLine.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Vendor/VnFrame.h"

namespace {

using enum SkillPlayer::Skill;
constexpr u32 UPGRADES_OFFERED = 133, UPGRADE_REPLACED = 207, QUOTE_REQUESTED = 82;      // messages

struct UnlockVendorTest : testing::Test {
    void Offer(VendorKind kind) {
        player.Receive(MSG_OFFER_VENDOR, SERVER_TUTOR);
        player.Receive(MSG_OFFER_PRICE, kind, 0);
    }
    // Sends an upgrade whose name is displayed as its id.
    void SendUpgrade(u32 item, u32 tag, u32 profession, u32 cost) {
        const char16_t name[] = {char16_t(0x100 + item), 0};
        const u32 modifiers[] = {603 << 20 | tag << 8, 614 << 20 | cost};
        player.Receive(MSG_ITEM, item, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, profession, 0, 0, 0, 1, name, 2,
                       modifiers[0], modifiers[1]);
    }
    SkillPlayer player{SERVER_TOWN};
};

}  // namespace

TEST_F(UnlockVendorTest, TutorTeachesForSkillPointsAndUnlocksForArenaPoints) {
    player.RunOnServer(ServerOpenTutor);
    player.ClickText("\"Sweeping Cut");
    player.SaveScreenshot("Trainer");
    player.ClickText("\"Learn\"");
    EXPECT_TRUE(player.WaitUntil([] { return CharCliIsSkillUnlocked(CUT); }));
    player.net.ClearLog();
    player.ClickText("\"Learn\"");                  // as the second half of a double click
    EXPECT_EQ(player.net.Log().find(RequestLine(REQUEST_ANSWER)), std::string::npos);
    constexpr u32 copies = 222;
    player.Receive(copies, CUT, 0);
    player.ClickText("\"Learn\"");
    EXPECT_TRUE(player.WaitForLog(RequestLine(REQUEST_ANSWER))) << "the character no longer has the skill";

    player.ClickText("\"Unlock skills");
    player.ClickText("\"Stand Firm");
    EXPECT_TRUE(player.WaitForText("\"Cost: 3,000 arena points"));
    player.SaveScreenshot("UnlockSkill");
    player.ClickText("\"Unlock\"");
    EXPECT_TRUE(player.WaitForText("\"Your arena points: 1,000"));
    EXPECT_FALSE(IsDrawn("\"Cost: 3,000"));

    constexpr u32 noSkill = 0xFFFF;
    player.Receive(MSG_UNLOCKED_SKILL, noSkill, 0);
    constexpr u32 accountFeature = 16, skillUnlocks = 2;
    player.Receive(accountFeature, skillUnlocks, 3, 0);
    player.ClickText("\"Sweeping Cut");
    EXPECT_TRUE(player.WaitForText("\"Cost: 1 free unlock"));

    const Vec2 title = player.FindText("\"Fighter skills");
    player.ClickAt({title.x + 8, title.y + 40});
    EXPECT_TRUE(player.WaitForText("\"Long Shot"));
}

TEST_F(UnlockVendorTest, UnlockedUpgradeTakesPositionOfLockedOne) {
    constexpr u32 fighterUpgrade = 30'001, otherUpgrade = 30'002, unlockedUpgrade = 30'003, armor = 0;
    SendUpgrade(fighterUpgrade, armor, 1, 200);
    SendUpgrade(otherUpgrade, armor, 2, 200);
    SendUpgrade(unlockedUpgrade, armor, 1, 0);
    Offer(VENDOR_UNLOCK_ITEM);
    const u32 items[] = {fighterUpgrade, otherUpgrade};
    player.Receive(MSG_FIRST_LIST, std::size(items), items);
    player.Receive(UPGRADES_OFFERED, VENDOR_UNLOCK_ITEM);
    player.ClickText("\"30001");
    EXPECT_FALSE(IsDrawn("\"30002"));               // its group is collapsed
    EXPECT_TRUE(player.WaitForText("\"Cost: 200 arena points"));
    player.SaveScreenshot("UnlockItem");

    player.ClickText("\"Unlock\"");
    EXPECT_TRUE(player.WaitForLog(RequestLine(REQUEST_VENDOR_DEAL_QUANTITIES)));
    player.Receive(MSG_DEAL_DONE, VENDOR_UNLOCK_ITEM);
    player.net.ClearLog();
    player.ClickText("\"Unlock\"");                 // as the second half of a double click
    player.Receive(UPGRADE_REPLACED, fighterUpgrade, unlockedUpgrade);
    EXPECT_EQ(player.net.Log().find(RequestLine(REQUEST_VENDOR_DEAL_QUANTITIES)), std::string::npos);
    player.Settle();
    EXPECT_TRUE(IsDrawn("\"30003") && IsDrawn("\"Unlocked\""));
    EXPECT_FALSE(IsDrawn("\"30001") || IsDrawn("\"Cost:"));

    // The ids now belong to other upgrades.
    SendUpgrade(fighterUpgrade, armor, 1, 200);
    player.Receive(MSG_FIRST_LIST, std::size(items), items);
    player.Receive(UPGRADES_OFFERED, VENDOR_UNLOCK_ITEM);
    player.ClickText("\"30001");
    player.ClickText("\"Unlock\"");
    EXPECT_TRUE(player.WaitForLog(RequestLine(REQUEST_VENDOR_DEAL_QUANTITIES)));
}

TEST_F(UnlockVendorTest, DoubleClickBuysLastVisibleUpgrade) {
    constexpr u32 first = 30'001, count = 16, armor = 0;
    std::vector<u32> items;
    for (u32 item = first; item < first + count; ++item) {
        SendUpgrade(item, armor, 1, 200);
        items.push_back(item);
    }
    Offer(VENDOR_UNLOCK_ITEM);
    player.Receive(MSG_FIRST_LIST, count, items.data());
    player.Receive(UPGRADES_OFFERED, VENDOR_UNLOCK_ITEM);
    player.Settle();
    f32 bottom = 0;
    player.net.Do([&] {
        constexpr u32 pages = 0, list = 5;
        const HFrame tabs = FrameGetChild(GmViewGetWindow(GM_WINDOW_VENDOR), pages);
        bottom = FrameMapPoint(FrameGetChild(HFrame(CtlQuery(tabs, CTL_PAGE_GET)), list), {0, 0}, 0).y;
    });
    Vec2 lastVisible;
    for (u32 item = first; IsDrawn(StrFormat("\"%u", item)); ++item) {
        const Vec2 position = player.FindText(StrFormat("\"%u", item));
        if (position.y > bottom + 10)
            lastVisible = position;
    }
    player.DoubleClick(lastVisible);
    EXPECT_TRUE(player.WaitForLog(RequestLine(REQUEST_VENDOR_DEAL_QUANTITIES)))
        << "the upgrade's description must not open under the pointer";
}

TEST_F(UnlockVendorTest, RuneTraderQuotesOnlyVisibleRunes) {
    constexpr u32 hiddenRune = 30'001, visibleRune = 30'002, runeType = 257, items[] = {hiddenRune, visibleRune},
                  costs[] = {100, 200};
    SendUpgrade(hiddenRune, 0, 2, 0);
    SendUpgrade(visibleRune, 0, 1, 0);
    player.Receive(MSG_OFFER_VENDOR, SERVER_TUTOR);
    player.Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_BUY, runeType, 1, 0);
    player.Receive(MSG_FIRST_LIST, std::size(items), items);
    player.Receive(MSG_SECOND_LIST, std::size(costs), costs);
    player.Receive(MSG_VENDOR_PRICES, VENDOR_TRADER_BUY);
    player.ClickText("\"Ask the price\"");
    EXPECT_FALSE(IsDrawn("\"30001"));
    EXPECT_EQ(player.net.Log().find(RequestLine(QUOTE_REQUESTED)), std::string::npos)
        << "the first rune is selected, but hidden";
    player.ClickText("\"30002");
    player.SaveScreenshot("RuneTrader");
    player.ClickText("\"Ask the price\"");
    EXPECT_TRUE(player.WaitForLog(RequestLine(QUOTE_REQUESTED)));
}

TEST_F(UnlockVendorTest, HeroIsRequestedOnceAndOnlyWithEnoughPoints) {
    constexpr u32 heroes = 120, cheapHero = 1, expensiveHero = 2, unknownHero = 900;
    Offer(VENDOR_UNLOCK_HERO);
    player.Receive(heroes, VENDOR_UNLOCK_HERO, 3, expensiveHero, 1, CHARACTER_VILLAGER_FILE, 0, 0,
                   unknownHero, 1, 0, 0, 0, cheapHero, 77, 0, 0, 0);
    player.ClickText("\"6,000\"");
    player.SaveScreenshot("UnlockHeroFigure");
    player.ClickText("\"Unlock\"");
    player.ClickText("\"3,000\"");
    player.SaveScreenshot("UnlockHero");
    player.net.ClearLog();
    for (u32 click = 0; click < 2; ++click) {
        player.ClickText("\"Unlock\"");
        player.net.AdvanceTime(6'000);
    }
    player.Receive(MSG_DEAL_DONE, VENDOR_UNLOCK_HERO);
    EXPECT_TRUE(player.WaitForText("\"Unlocked\""));
    const std::string log = player.net.Log(), request = RequestLine(REQUEST_ANSWER);
    EXPECT_NE(log.find(request), log.npos);
    EXPECT_EQ(log.find(request), log.rfind(request));
}
