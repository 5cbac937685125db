#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/ChCliRequest.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiCtlHelpers.h"

namespace {

class VendorTest : public ItemStage {
protected:
    static constexpr u32 FIRST_OFFERED = 200;

    // Creates items to be sold and sends a list of their ids, which the next offer uses.
    void SendGoods(std::vector<u32> ids, std::initializer_list<ServerItem> goods) {
        for (u32 id = FIRST_OFFERED; const ServerItem& item : goods)
            Give(ids.emplace_back(id++), item);
        player.Receive(MSG_FIRST_LIST, ids.size(), ids.data());
    }
    // Returns the request to sell one item of a stack, in the format of `TakeSent`.
    static std::string FormatSale(const char* item, u32 price) {
        return StrFormat("11, 0, [%s], <1 bytes>, %u, [], <0 bytes>", item, price);
    }
    HFrame FindQuantityEdit(u32 page) {
        enum : u32 { PAGES = 0, DETAIL = 4, QUANTITY = 6, EDIT = 0 };
        const HFrame pages = FindFrame(GM_WINDOW_VENDOR, {PAGES});
        return Query([=] {
            HFrame frame = HFrame(FrameSendMessage(pages, CTL_PAGE_GET, page));
            for (u32 id : {DETAIL, QUANTITY, EDIT})
                frame = FrameGetChild(frame, id);
            return frame;
        });
    }
    bool WaitForGold(u32 gold) { return player.WaitUntil([=] { return ItCliGetGoldCharacter() == gold; }); }

    const ServerItem sword = {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1};
    const ServerItem timber = {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}};
};

TEST_F(VendorTest, MerchantSellsAndBuys) {
    player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(player.WaitForText("Choose what you want to buy"));
    player.SaveScreenshot("Merchant");
    player.Click("\"Buy\"");
    EXPECT_TRUE(WaitForGold(1230));

    player.Click("\"Sell\"");
    player.Click("Staff of Still Water");
    player.Click("\"Sell\"");
    player.Click("\"No\"");
    EXPECT_TRUE(Query([] { return ItCliItemExists(STAFF); })) << "rare items need a confirmation";
    player.Click("Timber");
    player.Click("\"Sell\"");
    EXPECT_TRUE(WaitForGold(1230 + 125 * 4));
    player.Click("Goodbye");
    EXPECT_FALSE(FindFrame(GM_WINDOW_VENDOR));
}

// A sold item disappears, and the next one is selected in its place.
TEST_F(VendorTest, DoubleClickSellsOneItem) {
    player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(player.WaitForText("Choose what you want to buy"));
    player.Click("\"Sell\"");
    player.Click("Nettle Tonic");
    for (const auto& [clicks, item, price] : {std::tuple{2, "10", 120}, {3, "11", 30}, {1, "12", 500}, {1, "13", 32}}) {
        player.Click("\"Sell\"", clicks);
        EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale(item, price));
    }
}

TEST_F(VendorTest, MovedItemStaysSelected) {
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
    player.Click("\"Linen\"");
    player.Receive(MSG_NEW_ITEM_SLOT, OWN, LINEN, FIRST_BAG_ID, 15);
    player.Receive(MSG_NEW_ITEM_SLOT, OWN, LINEN, FIRST_BAG_ID + 1, 3);
    constexpr u32 backpack = 0, pouch = 1;
    player.Receive(MSG_BAGS_SWAPPED, OWN, pouch, backpack);
    Settle();
    player.Click("\"Sell\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale("13", 32));
}

TEST_F(VendorTest, ButtonAfterDoubleClickDoesNotTradeAgain) {
    player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(player.WaitForText("Choose what you want to buy"));
    player.Click("Nettle Tonic", 2);
    player.Click("\"Buy\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "1, 20, [], <0 bytes>, 0, [1000000], <1 bytes>");
    player.Click("\"Sell\"");
    player.Click("\"Linen\"", 2);
    player.Click("\"Sell\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale("13", 32));
    player.Click("Timber", 2);
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale("12", 500));
}

TEST_F(VendorTest, DoubleClickOnRemovedItemSellsNothing) {
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
    player.Click("\"Linen\"");
    player.Receive(MSG_ITEM_REMOVED, LINEN);
    Settle();
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "");
}

class SlowVendorTest : public VendorTest {
protected:
    SlowVendorTest() {
        player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
        EXPECT_TRUE(player.WaitForText("Choose what you want to buy"));
        player.Click("\"Sell\"");
        Settle();
    }
};

TEST_F(SlowVendorTest, EachQuickClickSellsOneItem) {
    player.Click("Timber");
    line.Hold(Relay::GAME);
    player.Click("\"Sell\"");
    EXPECT_FALSE(IsDrawn("Timber"));
    player.Click("\"Sell\"");
    player.Click("\"Sell\"");
    EXPECT_FALSE(IsDrawn("\"Linen\""));
    line.Restore();
    EXPECT_TRUE(WaitForGold(1250 + 125 * 4 + 32 + 21));
}

TEST_F(SlowVendorTest, NextSelectedItemIsScrolledIntoView) {
    for (u32 i = 0; i < 6; ++i)
        Give(FIRST_OFFERED + i, {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1, FIRST_BAG_ID, 10 + i});
    player.Click("Timber");
    const Vec2 list = player.FindText("Red Buckler");
    player.net.Window().Move(list.x, list.y);
    player.net.Window().Wheel(-120 * 20);
    Settle();
    EXPECT_FALSE(IsDrawn("\"Linen\""));
    player.Click("\"Sell\"");
    Settle();
    const auto isLinen = [](const std::string& line) { return line.ends_with("\"Linen\""); };
    EXPECT_EQ(std::ranges::count_if(GetDrawnLines(), isLinen), 2) << "in the list, and in the details below it";
}

TEST_F(SlowVendorTest, DoubleClickBuysOnce) {
    player.Click("\"Buy\"");
    player.Click("Wayfarer's Blade");
    line.Hold(Relay::GAME);
    player.Click("\"Buy\"", 2);
    line.Restore();
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "1, 120, [], <0 bytes>, 0, [1000005], <1 bytes>");
}

TEST_F(SlowVendorTest, BoughtItemIsNotSoldWithStackItJoins) {
    player.Click("\"Buy\"");
    player.Click("Nettle Tonic");
    line.Hold(Relay::GAME);
    player.Click("\"Buy\"");
    player.Click("\"Sell\"");
    player.Click("Nettle Tonic");
    player.Click("\"Sell\"");
    line.Restore();
    EXPECT_TRUE(WaitForGold(1250 - 20 + 12 * 10));
    EXPECT_EQ(Query([] { return ItCliGetItemQuantity(TONICS); }), 1);
}

TEST_F(SlowVendorTest, ItemsBeingSoldAreNotOfferedAgain) {
    player.Click("Nettle Tonic");
    Click(FindQuantityEdit(1));
    player.Type(u"5");
    line.Hold(Relay::GAME);
    player.Click("\"Sell\"");
    player.Click("Timber");
    player.Click("\"Sell\"");
    player.net.AdvanceTime(6'000);
    EXPECT_TRUE(IsDrawn("x7")) << GetDrawing();
    EXPECT_FALSE(IsDrawn("Timber"));
    line.Restore();
    ASSERT_TRUE(WaitForGold(1250 + 5 * 10 + 125 * 4));

    player.RunOnServer([](ServerLink& link) { ServerClerk(link).Own().items.erase(LINEN); });
    player.Click("\"Linen\"");
    player.Click("\"Sell\"");
    player.Click("\"OK\"");
    EXPECT_TRUE(IsDrawn("\"Linen\""));
}

TEST_F(VendorTest, TypedQuantityReplacesDefault) {
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({0}, {timber});
    player.Receive(MSG_OFFER_ITEMS, VENDOR_BUY, u"");
    Settle();
    const HFrame edit = FindQuantityEdit(0);
    Click(edit);
    player.Type(u"5");
    player.Click("\"Buy\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "1, 40, [], <0 bytes>, 0, [200], <1 bytes>");
    EXPECT_NE(Query(FrameGetFocus), edit) << "keys move the character again";
}

// 25 pieces of timber are enough for two items that need 10 each.
TEST_F(VendorTest, CrafterAcceptsSecondOrderBeforeFirstIsAnswered) {
    constexpr u32 noGold = 3;
    const char* firstOrder = "3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>";
    player.Receive(MSG_ITEM_QUANTITY, TIMBER, 25);
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    const ServerItem staff = {100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, 1}, buckler = {100'944, {}, 1, 0, 1};
    SendGoods({0}, {sword, staff, buckler});
    player.Receive(MSG_OFFER_ITEMS, VENDOR_CRAFT, u"");
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), firstOrder);
    player.Click("Staff of Still Water");
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "3, 50, [12, 13], <2 bytes>, 0, [201], <1 bytes>");
    player.Click("Red Buckler");
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "") << "only 5 pieces remain";

    player.Receive(MSG_DEAL_DONE, VENDOR_CRAFT);
    player.Receive(MSG_ITEM_QUANTITY, TIMBER, 15);
    EXPECT_FALSE(IsDrawn("\"OK\""));
    player.Receive(MSG_DEAL_FAILED, VENDOR_CRAFT, noGold);
    player.Click("\"OK\"");
    player.Click("Wayfarer's Blade");
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), firstOrder);
}

TEST_F(VendorTest, TraderDealsAtQuotedPrice) {
    constexpr u32 price = 110, soldOut = 10;
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_BUY, ITEM_TYPE_MATERIAL, 10, 0);
    player.Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_SELL, ITEM_TYPE_MATERIAL, 10, 0);
    SendGoods({}, {timber});
    player.Receive(MSG_SECOND_LIST, 1, &price);
    player.Receive(MSG_VENDOR_PRICES, VENDOR_TRADER_BUY);
    player.Click("Ask the price");
    player.Receive(MSG_ITEM_PRICE, FIRST_OFFERED + 1, 5);
    EXPECT_TRUE(player.WaitForText("Ask the price")) << "the quote is for another item";
    player.Receive(MSG_ITEM_PRICE, FIRST_OFFERED, 120);
    player.SaveScreenshot("Trader");
    player.Click("\"about\"", 2);
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "only the button spends gold";
    player.Click("\"Buy\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "12, 120, [], 0, [200]");
    player.Receive(MSG_DEAL_FAILED, VENDOR_TRADER_BUY, soldOut);
    EXPECT_TRUE(player.WaitForText("sold out"));
    player.Click("\"OK\"");

    player.Click("\"Sell\"");
    player.Click("Ask the price");
    player.Receive(MSG_ITEM_PRICE, TIMBER, 90);
    player.Receive(MSG_ITEM_QUANTITY, TIMBER, 9);
    player.Click("\"Sell\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "the player no longer has a full batch";

    player.Receive(MSG_ITEM_QUANTITY, TIMBER, 10);
    player.Click("Ask the price");
    player.Receive(MSG_ITEM_PRICE, TIMBER, 90);
    player.Click("\"Sell\"");
    player.net.AdvanceTime(6'000);
    EXPECT_FALSE(IsDrawn("Ask the price")) << "the sale may still succeed";
    player.Receive(MSG_DEAL_DONE, VENDOR_TRADER_SELL);
    EXPECT_TRUE(player.WaitForText("Ask the price"));
}

TEST_F(VendorTest, CrafterNeedsMaterialsAndGold) {
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({0}, {sword, {100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, 2}});
    player.Receive(MSG_OFFER_ITEMS, VENDOR_CRAFT, u"");
    ASSERT_TRUE(player.WaitForText("You bring the materials"));
    player.SaveScreenshot("Crafter");
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>");
    player.net.AdvanceTime(6'000);
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "") << "an impatient player pays only once";
    player.Receive(MSG_DEAL_DONE, VENDOR_CRAFT);
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "") << "a double click crafts one item";
    player.Receive(MSG_ITEM_REMOVED, TIMBER);
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "");
}

TEST_F(VendorTest, CrafterPrefersLargeStacksOverManySmallOnes) {
    constexpr u32 bagId = 50, bagIndex = 2, metal = 2, materialKind = 592 << 20, recipe = 2;
    player.Receive(MSG_BAG, OWN, 1, bagIndex, bagId, 20, 0);
    ServerItem scrap = {100'957, timber.info, 1, materialKind, ITEM_NO_RECIPE, bagId};
    Give(100, scrap);                               // next to the large stack of timber
    scrap.modifier |= metal << 8;
    while (scrap.slot++ < 15)
        Give(100 + scrap.slot, scrap);
    scrap.quantity = 20;
    Give(100 + scrap.slot, scrap);
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({0}, {{100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, recipe}});
    player.Receive(MSG_OFFER_ITEMS, VENDOR_CRAFT, u"");
    ASSERT_TRUE(player.WaitForText("You bring the materials"));
    player.Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "3, 200, [12, 116], <2 bytes>, 0, [200], <1 bytes>");
}

TEST_F(VendorTest, CollectorCountsAllStacks) {
    const ServerItem feathers = {
        .name = 100'949, .info = {ITEM_MODEL_FEATHER, 30, 0, 0, 0, ITEM_STACKS}, .quantity = 5, .key = 26};
    ServerItem otherStack = feathers;
    otherStack.bag = FIRST_BAG_ID;
    otherStack.slot = 10;
    ServerItem tonics = sword;
    tonics.quantity = 3;
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({}, {feathers, sword, tonics});
    player.Receive(MSG_OFFER_ITEMS, VENDOR_COLLECT, u"\x108\x107" u"Bring me feathers, and the blade is yours.\x1");
    ASSERT_TRUE(player.WaitForText("You need 2 more"));
    player.SaveScreenshot("Collector");
    EXPECT_TRUE(IsDrawn("\"3 "));
    player.Click("\"Exchange\"");
    Give(100, otherStack);
    player.Click("\"Exchange\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "2, 0, [14, 100], <2 bytes>, 0, [201], <1 bytes>");
    player.Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID);
    EXPECT_TRUE(player.WaitForText("You need 5 more"));
}

TEST_F(VendorTest, CustomisingCanBeRetriedAfterFailure) {
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
    ASSERT_TRUE(player.WaitForText("only you can use it"));
    player.SaveScreenshot("Customiser");
    player.Click("Wayfarer's Blade", 2);
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "customising can't be undone, so only the button starts it";
    player.Click("\"Customise\"");
    player.Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "4, 10, [3], 0, []");
    player.Receive(MSG_DEAL_FAILED, VENDOR_CUSTOMIZE, 3);
    player.Click("\"OK\"");
    player.Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "4, 10, [3], 0, []");
    player.Receive(MSG_DEAL_DONE, VENDOR_CUSTOMIZE);
    player.Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "the item is paid for, although it hasn't changed yet";
    Give(100, {100'943, {ITEM_MODEL_STAFF, 26, 0, 0, 0, ITEM_CUSTOMIZABLE}, 1, 0, 1, FIRST_BAG_ID, 10});
    player.Receive(MSG_ITEM_CUSTOMIZED, SWORD, u"Ada");
    EXPECT_TRUE(player.WaitForText("\"Customised\""));
    constexpr u32 model = 347;
    player.Receive(model, SWORD, ITEM_MODEL_SWORD, 0, 0);
    Settle();
    EXPECT_FALSE(IsDrawn("Wayfarer's Blade")) << "the new item can't be customised";
    player.Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "no other item is selected instead";
}

TEST_F(VendorTest, TwoItemsAreCustomisedOnceEach) {
    constexpr u32 staff = 100;
    Give(staff, {100'943, {ITEM_MODEL_STAFF, 26, 0, 0, 0, ITEM_CUSTOMIZABLE}, 1, 0, 1, FIRST_BAG_ID, 10});
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
    const auto customizeBoth = [&] {
        std::string sent;
        for (const char* item : {"Wayfarer's Blade", "Staff of Still Water"}) {
            player.Click(item);
            player.Click("\"Customise\"");
            sent += TakeSent(REQUEST_VENDOR_DEAL);
        }
        return sent;
    };
    EXPECT_EQ(customizeBoth(), "4, 10, [3], 0, []4, 10, [100], 0, []");
    for (u32 i = 0; i < 2; ++i)
        player.Receive(MSG_DEAL_DONE, VENDOR_CUSTOMIZE);
    EXPECT_EQ(customizeBoth(), "") << "the items are paid for, although they haven't changed yet";
}

TEST_F(VendorTest, CustomisingProtectedItemNeedsConfirmation) {
    constexpr u32 protection = 316;
    player.Receive(protection, SWORD, 1);
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
    player.Click("\"Customise\"");
    EXPECT_TRUE(player.WaitForText("Wayfarer's Blade is protected"));
    player.Click("\"Cancel\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "");
    player.Click("\"Customise\"");
    player.Click("\"Continue\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "4, 10, [3], 0, []");
}

TEST_F(VendorTest, CollapsedBagSlotStaysCollapsedWhenBagsAreSwapped) {
    constexpr u32 backpack = 0, pouch = 1, freeSlot = 2;
    player.net.Do([] { PrSetFlag(VnBagPrefFlagId(pouch), false); });
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    player.Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
    ASSERT_TRUE(player.WaitForText("\"Backpack"));
    EXPECT_FALSE(IsDrawn("\"Belt Pouch"));
    player.Receive(MSG_BAGS_SWAPPED, OWN, backpack, pouch);
    EXPECT_TRUE(player.WaitForText("\"Belt Pouch"));
    EXPECT_FALSE(IsDrawn("\"Backpack"));
    player.Receive(MSG_BAGS_SWAPPED, OWN, backpack, freeSlot);
    EXPECT_TRUE(player.WaitForText("\"Belt Pouch"));
}

}  // namespace
