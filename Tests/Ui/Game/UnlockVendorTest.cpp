#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/ChCliCounter.h"
#include "Item/ItCli.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Vendor/VnFrame.h"

namespace {

struct UnlockVendorTest : testing::Test, SkillPlayer {
    UnlockVendorTest() : SkillPlayer(SERVER_TOWN) {}
    void Offer(VendorKind kind) {
        Receive(MSG_OFFER_VENDOR, SERVER_TUTOR);
        Receive(MSG_OFFER_PRICE, kind, 0);
    }
    // Sends an upgrade whose name is displayed as its id.
    void SendUpgrade(u32 item, u32 tag, u32 profession, u32 cost) {
        const char16_t name[] = {char16_t(0x100 + item), 0};
        const u32 modifiers[] = {603 << 20 | tag << 8, 614 << 20 | cost};
        Receive(MSG_ITEM, item, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, profession, 0, 0, 0, 1, name, 2,
                modifiers[0], modifiers[1]);
    }
};

}  // namespace

TEST_F(UnlockVendorTest, TutorTeachesForSkillPointsAndUnlocksForArenaPoints) {
    RunOnServer(ServerOpenTutor);
    ClickText("\"Sweeping Cut");
    SaveScreenshot("Trainer");
    ClickText("\"Learn\"");
    EXPECT_TRUE(WaitUntil([] { return CharCliIsSkillUnlocked(CUT); }));
    net.ClearLog();
    ClickText("\"Learn\"");                         // as the second half of a double click
    EXPECT_EQ(CountSent(REQUEST_ANSWER), 0u);
    Receive(MSG_LEARNT_SKILL_COPIES, CUT, 0);
    ClickText("\"Learn\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_ANSWER)) << "the character no longer has the skill";

    ClickText("\"Unlock skills");
    EXPECT_FALSE(IsDrawn("\"Cost:")) << "the selected skill, which new characters have, is still locked";
    EXPECT_TRUE(net.WaitUntil([] { return !IsDrawn("\"Skill unlocked"); })) << "it has the same text as the row";
    ClickText("\"Sweeping Cut");
    EXPECT_FALSE(IsDrawn("\"Cost:")) << "the skill that the character has just learnt is still locked";
    ClickText("\"Stand Firm");
    EXPECT_TRUE(WaitForText("\"Cost: 3,000 arena points"));
    SaveScreenshot("UnlockSkill");
    ClickText("\"Unlock\"");
    EXPECT_TRUE(WaitForText("\"Your arena points: 1,000"));
    EXPECT_FALSE(IsDrawn("\"Cost: 3,000"));

    constexpr u32 noSkill = 0xFFFF;
    Receive(MSG_SKILL_UNLOCKED, noSkill, 0);
    constexpr u32 skillUnlocks = 2;
    Receive(MSG_ACCOUNT_FEATURE, skillUnlocks, 3, 0);
    const Vec2 title = FindText("\"Fighter skills");
    ClickAt({title.x + 8, title.y + 40});
    ClickText("\"Long Shot");
    EXPECT_TRUE(WaitForText("\"Cost: 1 free unlock"));
}

TEST_F(UnlockVendorTest, UnlockedUpgradeTakesPositionOfLockedOne) {
    constexpr u32 fighterUpgrade = 30'001, otherUpgrade = 30'002, unlockedUpgrade = 30'003, armor = 0;
    SendUpgrade(fighterUpgrade, armor, 1, 200);
    SendUpgrade(otherUpgrade, armor, 2, 200);
    SendUpgrade(unlockedUpgrade, armor, 1, 0);
    Offer(VENDOR_UNLOCK_ITEM);
    const u32 items[] = {fighterUpgrade, otherUpgrade};
    Receive(MSG_FIRST_LIST, std::size(items), items);
    Receive(MSG_UPGRADES_TO_UNLOCK, VENDOR_UNLOCK_ITEM);
    ClickText("\"30001");
    EXPECT_FALSE(IsDrawn("\"30002"));               // its group is collapsed
    EXPECT_TRUE(WaitForText("\"Cost: 200 arena points"));
    SaveScreenshot("UnlockItem");

    ClickText("\"Unlock\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_VENDOR_DEAL_QUANTITIES));
    Receive(MSG_DEAL_DONE, VENDOR_UNLOCK_ITEM);
    net.ClearLog();
    ClickText("\"Unlock\"");                        // as the second half of a double click
    Receive(MSG_OFFERED_ITEM_REPLACED, fighterUpgrade, unlockedUpgrade);
    EXPECT_EQ(CountSent(REQUEST_VENDOR_DEAL_QUANTITIES), 0u);
    Settle();
    EXPECT_TRUE(IsDrawn("\"30003") && IsDrawn("\"Unlocked\""));
    EXPECT_FALSE(IsDrawn("\"30001") || IsDrawn("\"Cost:"));

    // The ids now belong to other upgrades.
    SendUpgrade(fighterUpgrade, armor, 1, 200);
    Receive(MSG_FIRST_LIST, std::size(items), items);
    Receive(MSG_UPGRADES_TO_UNLOCK, VENDOR_UNLOCK_ITEM);
    ClickText("\"30001");
    ClickText("\"Unlock\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_VENDOR_DEAL_QUANTITIES));
}

TEST_F(UnlockVendorTest, DoubleClickBuysLastVisibleUpgrade) {
    constexpr u32 first = 30'001, count = 16, armor = 0;
    std::vector<u32> items;
    for (u32 item = first; item < first + count; ++item) {
        SendUpgrade(item, armor, 1, 200);
        items.push_back(item);
    }
    Offer(VENDOR_UNLOCK_ITEM);
    Receive(MSG_FIRST_LIST, count, items.data());
    Receive(MSG_UPGRADES_TO_UNLOCK, VENDOR_UNLOCK_ITEM);
    Settle();
    const f32 bottom = Query([] {
        constexpr u32 pages = 0, list = 5;
        const HFrame tabs = FrameGetChild(GmViewGetWindow(GM_WINDOW_VENDOR), pages);
        return FrameMapPoint(FrameGetChild(HFrame(CtlQuery(tabs, CTL_PAGE_GET)), list), {0, 0}, 0).y;
    });
    Vec2 lastVisible;
    for (u32 item = first; IsDrawn(StrFormat("\"%u", item)); ++item) {
        const Vec2 position = FindText(StrFormat("\"%u", item));
        if (position.y > bottom + 10)
            lastVisible = position;
    }
    DoubleClick(lastVisible);
    EXPECT_TRUE(WaitUntilSent(REQUEST_VENDOR_DEAL_QUANTITIES))
        << "the upgrade's description must not open under the pointer";
}

TEST_F(UnlockVendorTest, RuneTraderQuotesOnlyVisibleRunes) {
    constexpr u32 hiddenRune = 30'001, visibleRune = 30'002, runeType = 257, items[] = {hiddenRune, visibleRune},
                  costs[] = {100, 200};
    SendUpgrade(hiddenRune, 0, 2, 0);
    SendUpgrade(visibleRune, 0, 1, 0);
    Receive(MSG_OFFER_VENDOR, SERVER_TUTOR);
    Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_BUY, runeType, 1, 0);
    Receive(MSG_FIRST_LIST, std::size(items), items);
    Receive(MSG_SECOND_LIST, std::size(costs), costs);
    Receive(MSG_VENDOR_PRICES, VENDOR_TRADER_BUY);
    ClickText("\"Ask the price\"");
    EXPECT_FALSE(IsDrawn("\"30001"));
    EXPECT_EQ(CountSent(REQUEST_QUOTE), 0u)
        << "the first rune is selected, but hidden";
    ClickText("\"30002");
    SaveScreenshot("RuneTrader");
    ClickText("\"Ask the price\"");
    EXPECT_TRUE(WaitUntilSent(REQUEST_QUOTE));
}

TEST_F(UnlockVendorTest, HeroIsRequestedOnceAndOnlyWithEnoughPoints) {
    constexpr u32 cheapHero = 1, expensiveHero = 2, unknownHero = 900;
    Offer(VENDOR_UNLOCK_HERO);
    Receive(MSG_HEROES_TO_UNLOCK, VENDOR_UNLOCK_HERO, 3, expensiveHero, 1, CHARACTER_VILLAGER_FILE, 0, 0, unknownHero,
            1, 0, 0, 0, cheapHero, 77, 0, 0, 0);
    ClickText("\"6,000\"");
    SaveScreenshot("UnlockHeroFigure");
    ClickText("\"Unlock\"");
    ClickText("\"3,000\"");
    SaveScreenshot("UnlockHero");
    net.ClearLog();
    for (u32 click = 0; click < 2; ++click) {
        ClickText("\"Unlock\"");
        net.AdvanceTime(6'000);
    }
    Receive(MSG_DEAL_DONE, VENDOR_UNLOCK_HERO);
    EXPECT_TRUE(WaitForText("\"Unlocked\""));
    EXPECT_EQ(CountSent(REQUEST_ANSWER), 1u);
}
