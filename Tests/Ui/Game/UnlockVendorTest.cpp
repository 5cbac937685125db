#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/ChCliCounter.h"
#include "Item/ItCli.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerCodes.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Vendor/VnFrame.h"

namespace {

using enum SkillPlayer::Skill;
enum Message : u32 { LIST = 132, ITEMS = 133, OFFER = 196, VENDOR = 197, RESULT = 199, DONE = 205, REPLACED = 207 };

struct Unlocks : testing::Test {
    void Offer(VendorKind kind) {
        player.Receive(VENDOR, SERVER_TUTOR);
        player.Receive(OFFER, kind, 0);
    }
    // Its name is its number.
    void SendUpgrade(u32 item, u32 tag, u32 profession, u32 cost) {
        const char16_t name[] = {char16_t(0x100 + item), 0};
        const u32 modifiers[] = {603 << 20 | tag << 8, 614 << 20 | cost};
        player.Receive(MSG_ITEM, item, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, profession, 0, 0, 0, 1, name, 2,
                       modifiers[0], modifiers[1]);
    }
    SkillPlayer player{SERVER_TOWN};
};

}  // namespace

TEST_F(Unlocks, TheTutorTeachesForAPointAndUnlocksForRewardPoints) {
    player.RunOnServer(ServerTutorOffers);
    player.Choose("\"Sweeping Cut");
    player.SaveScreenshot("Trainer");
    player.Choose("\"Learn\"");
    EXPECT_TRUE(player.WaitUntil([] { return CharCliIsSkillUnlocked(CUT); }));
    player.net.ClearLog();
    player.Choose("\"Learn\"");                     // the other half of a double click
    EXPECT_EQ(player.net.Log().find("<  65 "), std::string::npos);
    constexpr u32 copies = 222;
    player.Receive(copies, CUT, 0);
    player.Choose("\"Learn\"");
    EXPECT_TRUE(player.WaitForLog("<  65 ")) << "he no longer knows it";

    player.Choose("\"Unlock skills");
    player.Choose("\"Stand Firm");
    EXPECT_TRUE(player.WaitForText("\"Cost: 3,000 arena points"));
    player.SaveScreenshot("UnlockSkill");
    player.Choose("\"Unlock\"");
    EXPECT_TRUE(player.WaitForText("\"Your arena points: 1,000"));
    EXPECT_FALSE(IsDrawn("\"Cost: 3,000"));

    constexpr u32 unlocked = 29, noSkill = 0xFFFF;
    player.Receive(unlocked, noSkill, 0);
    constexpr u32 accountFeature = 16, skillUnlocks = 2;
    player.Receive(accountFeature, skillUnlocks, 3, 0);
    player.Choose("\"Sweeping Cut");
    EXPECT_TRUE(player.WaitForText("\"Cost: 1 free unlock"));

    const Vec2 title = player.FindText("\"Fighter skills");
    player.ClickAt({title.x + 8, title.y + 40});
    EXPECT_TRUE(player.WaitForText("\"Long Shot"));
}

TEST_F(Unlocks, AnUpgradeIsReplacedByItsUnlockedFormAndKeepsItsPlace) {
    constexpr u32 own = 30'001, others = 30'002, unlocked = 30'003, armor = 0;
    SendUpgrade(own, armor, 1, 200);
    SendUpgrade(others, armor, 2, 200);
    SendUpgrade(unlocked, armor, 1, 0);
    Offer(VENDOR_UNLOCK_ITEM);
    const u32 items[] = {own, others};
    player.Receive(LIST, std::size(items), items);
    player.Receive(ITEMS, VENDOR_UNLOCK_ITEM);
    player.Choose("\"30001");
    EXPECT_FALSE(IsDrawn("\"30002"));               // its group is closed
    EXPECT_TRUE(player.WaitForText("\"Cost: 200 arena points"));
    player.SaveScreenshot("UnlockItem");

    player.Choose("\"Unlock\"");
    EXPECT_TRUE(player.WaitForLog("<  83"));
    player.Receive(DONE, VENDOR_UNLOCK_ITEM);
    player.net.ClearLog();
    player.Choose("\"Unlock\"");                    // the other half of a double click
    player.Receive(REPLACED, own, unlocked);
    EXPECT_EQ(player.net.Log().find("<  83"), std::string::npos);
    player.Settle();
    EXPECT_TRUE(IsDrawn("\"30003") && IsDrawn("\"Unlocked\""));
    EXPECT_FALSE(IsDrawn("\"30001") || IsDrawn("\"Cost:"));

    // Others have got the numbers.
    SendUpgrade(own, armor, 1, 200);
    player.Receive(LIST, std::size(items), items);
    player.Receive(ITEMS, VENDOR_UNLOCK_ITEM);
    player.Choose("\"30001");
    player.Choose("\"Unlock\"");
    EXPECT_TRUE(player.WaitForLog("<  83"));
}

TEST_F(Unlocks, ADoubleClickOnTheLastUpgradeInViewBuysIt) {
    constexpr u32 first = 30'001, count = 16, armor = 0;
    std::vector<u32> items;
    for (u32 item = first; item < first + count; ++item) {
        SendUpgrade(item, armor, 1, 200);
        items.push_back(item);
    }
    Offer(VENDOR_UNLOCK_ITEM);
    player.Receive(LIST, count, items.data());
    player.Receive(ITEMS, VENDOR_UNLOCK_ITEM);
    player.Settle();
    f32 bottom = 0;
    player.net.Do([&] {
        constexpr u32 pages = 0, list = 5;
        const HFrame tabs = FrameGetChild(GmViewGetWindow(GM_WINDOW_VENDOR), pages);
        bottom = FrameMapPoint(FrameGetChild(HFrame(CtlGetMsg(tabs, CTL_PAGE_GET)), list), {0, 0}, 0).y;
    });
    Vec2 last;
    for (u32 item = first; player.FindText(StrFormat("\"%u", item)).y > bottom + 10; ++item)
        last = player.FindText(StrFormat("\"%u", item));
    player.DoubleClick(last);
    EXPECT_TRUE(player.WaitForLog("<  83")) << "the pane that describes it has opened elsewhere";
}

TEST_F(Unlocks, ATraderOfRunesDealsInThoseThatThePlayerSees) {
    enum : u32 { PRICES = 134, COSTS = 217, TRADER = 206, QUOTE = 248 };
    constexpr u32 others = 30'001, own = 30'002, runes = 257, items[] = {others, own}, costs[] = {100, 200};
    SendUpgrade(others, 0, 2, 0);
    SendUpgrade(own, 0, 1, 0);
    player.Receive(VENDOR, SERVER_TUTOR);
    player.Receive(TRADER, VENDOR_TRADER_BUY, runes, 1, 0);
    player.Receive(LIST, std::size(items), items);
    player.Receive(COSTS, std::size(costs), costs);
    player.Receive(PRICES, VENDOR_TRADER_BUY);
    player.Choose("\"Ask the price\"");
    EXPECT_FALSE(IsDrawn("\"30001"));
    EXPECT_EQ(player.net.Log().find("<  82"), std::string::npos) << "the first one was chosen, and is hidden";
    player.Choose("\"30002");
    player.SaveScreenshot("RuneTrader");
    player.Choose("\"Ask the price\"");
    EXPECT_TRUE(player.WaitForLog("<  82"));
}

TEST_F(Unlocks, AHeroIsAskedForOnceAndOnlyWithEnoughPoints) {
    constexpr u32 heroes = 120, cheap = 1, dear = 2, unknown = 900;
    Offer(VENDOR_UNLOCK_HERO);
    player.Receive(heroes, VENDOR_UNLOCK_HERO, 3, dear, 1, CHARACTER_VILLAGER_FILE, 0, 0, unknown, 1, 0, 0, 0, cheap,
                   77, 0, 0, 0);
    player.Choose("\"6,000\"");
    player.SaveScreenshot("UnlockHeroFigure");
    player.Choose("\"Unlock\"");
    player.Choose("\"3,000\"");
    player.SaveScreenshot("UnlockHero");
    player.net.ClearLog();
    for (u32 click = 0; click < 2; ++click) {
        player.Choose("\"Unlock\"");
        player.net.AdvanceTime(6'000);
    }
    player.Receive(DONE, VENDOR_UNLOCK_HERO);
    EXPECT_TRUE(player.WaitForText("\"Unlocked\""));
    const std::string log = player.net.Log(), request = "<  65";
    EXPECT_NE(log.find(request), log.npos);
    EXPECT_EQ(log.find(request), log.rfind(request));
}
