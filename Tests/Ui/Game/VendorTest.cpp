#include "Base/Platform/Pr.h"
#include "Game/Client/ChCliRequest.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerClerk.h"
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
        Receive(MSG_FIRST_LIST, ids.size(), ids.data());
    }
    // Returns the request to sell one item of a stack, in the format of `TakeSent`.
    static std::string FormatSale(const char* item, u32 price) {
        return StrFormat("11, 0, [%s], <1 bytes>, %u, [], <0 bytes>", item, price);
    }
    bool WaitForGold(u32 gold) { return WaitUntil([=] { return ItCliGetGoldCharacter() == gold; }); }

    const ServerItem sword = {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1};
    const ServerItem timber = {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}};
};

TEST_F(VendorTest, MerchantSellsAndBuys) {
    net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(WaitForText("Choose what you want to buy"));
    SaveScreenshot("Merchant");
    Click("\"Buy\"");
    EXPECT_TRUE(WaitForGold(1230));

    Click("\"Sell\"");
    Click("Staff of Still Water");
    Click("\"Sell\"");
    Click("\"No\"");
    EXPECT_TRUE(Query([] { return ItCliItemExists(STAFF); })) << "rare items need a confirmation";
    Click("Timber");
    Click("\"Sell\"");
    EXPECT_TRUE(WaitForGold(1230 + 125 * 4));
    Click("Goodbye");
    EXPECT_FALSE(FindFrame(GM_WINDOW_VENDOR));
}

// A sold item disappears, and the next one is selected in its place.
TEST_F(VendorTest, DoubleClickSellsOneItem) {
    net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(WaitForText("Choose what you want to buy"));
    Click("\"Sell\"");
    Click("Nettle Tonic");
    for (const auto& [clicks, item, price] : {std::tuple{2, "10", 120}, {3, "11", 30}, {1, "12", 500}, {1, "13", 32}}) {
        Click("\"Sell\"", clicks);
        EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale(item, price));
    }
}

TEST_F(VendorTest, MovedItemStaysSelected) {
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
    Click("\"Linen\"");
    Receive(MSG_ITEM_MOVED, OWN, LINEN, FIRST_BAG_ID, 15);
    Receive(MSG_ITEM_MOVED, OWN, LINEN, FIRST_BAG_ID + 1, 3);
    constexpr u32 backpack = 0, pouch = 1;
    Receive(MSG_BAGS_SWAPPED, OWN, pouch, backpack);
    Settle();
    EXPECT_FALSE(IsDrawn("\"Equipped")) << "only the swapped bags have changed";
    Click("\"Sell\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale("13", 32));
}

TEST_F(VendorTest, ButtonAfterDoubleClickDoesNotTradeAgain) {
    net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(WaitForText("Choose what you want to buy"));
    Click("Nettle Tonic", 2);
    Click("\"Buy\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "1, 20, [], <0 bytes>, 0, [1000000], <1 bytes>");
    Click("\"Sell\"");
    Click("\"Linen\"", 2);
    Click("\"Sell\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale("13", 32));
    Click("Timber", 2);
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), FormatSale("12", 500));
}

TEST_F(VendorTest, DoubleClickOnRemovedItemSellsNothing) {
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
    Click("\"Linen\"");
    Receive(MSG_ITEM_REMOVED, LINEN);
    Settle();
    net.Window().Press(EvtButtonLeft, true);
    net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "");
}

class SlowVendorTest : public VendorTest {
protected:
    SlowVendorTest() {
        net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
        EXPECT_TRUE(WaitForText("Choose what you want to buy"));
        Click("\"Sell\"");
        Settle();
    }
};

TEST_F(SlowVendorTest, EachQuickClickSellsOneItem) {
    Click("Timber");
    Hold(GAME);
    Click("\"Sell\"");
    EXPECT_FALSE(IsDrawn("Timber"));
    Click("\"Sell\"");
    Click("\"Sell\"");
    EXPECT_FALSE(IsDrawn("\"Linen\""));
    Restore();
    EXPECT_TRUE(WaitForGold(1250 + 125 * 4 + 32 + 21));
}

TEST_F(SlowVendorTest, NextSelectedItemIsScrolledIntoView) {
    for (u32 i = 0; i < 6; ++i)
        Give(FIRST_OFFERED + i, {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1, FIRST_BAG_ID, 10 + i});
    Click("Timber");
    const Vec2 list = FindText("Red Buckler");
    net.Window().Move(list.x, list.y);
    net.Window().Wheel(-120 * 20);
    Settle();
    EXPECT_FALSE(IsDrawn("\"Linen\""));
    Click("\"Sell\"");
    Settle();
    const auto isLinen = [](const std::string& line) { return line.ends_with("\"Linen\""); };
    EXPECT_EQ(std::ranges::count_if(GetDrawnLines(), isLinen), 2) << "in the list, and in the details below it";
}

TEST_F(SlowVendorTest, DoubleClickBuysOnce) {
    Click("\"Buy\"");
    Click("Wayfarer's Blade");
    Hold(GAME);
    Click("\"Buy\"", 2);
    Restore();
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "1, 120, [], <0 bytes>, 0, [1000005], <1 bytes>");
}

TEST_F(SlowVendorTest, BoughtItemIsNotSoldWithStackItJoins) {
    Click("\"Buy\"");
    Click("Nettle Tonic");
    Hold(GAME);
    Click("\"Buy\"");
    Click("\"Sell\"");
    Click("Nettle Tonic");
    Click("\"Sell\"");
    Restore();
    EXPECT_TRUE(WaitForGold(1250 - 20 + 12 * 10));
    EXPECT_EQ(Query([] { return ItCliGetItemQuantity(TONICS); }), 1);
}

TEST_F(SlowVendorTest, ItemsBeingSoldAreNotOfferedAgain) {
    Click("Nettle Tonic");
    Click(FindQuantityEdit(1));
    Type(u"5");
    Hold(GAME);
    Click("\"Sell\"");
    Click("Timber");
    Click("\"Sell\"");
    net.AdvanceTime(6'000);
    EXPECT_TRUE(IsDrawn("x7")) << GetDrawing();
    EXPECT_FALSE(IsDrawn("Timber"));
    Restore();
    ASSERT_TRUE(WaitForGold(1250 + 5 * 10 + 125 * 4));

    RunOnServer([](ServerLink& link) { ServerClerk(link).Own().items.erase(LINEN); });
    Click("\"Linen\"");
    Click("\"Sell\"");
    Click("\"OK\"");
    EXPECT_TRUE(IsDrawn("\"Linen\""));
}

TEST_F(VendorTest, TypedQuantityReplacesDefault) {
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({0}, {timber});
    Receive(MSG_OFFER_ITEMS, VENDOR_BUY, u"");
    Settle();
    const HFrame edit = FindQuantityEdit(0);
    Click(edit);
    Type(u"5");
    Click("\"Buy\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "1, 40, [], <0 bytes>, 0, [200], <1 bytes>");
    EXPECT_NE(Query(FrameGetFocus), edit) << "keys move the character again";
}

// 25 pieces of timber are enough for two items that need 10 each.
TEST_F(VendorTest, CrafterAcceptsSecondOrderBeforeFirstIsAnswered) {
    constexpr u32 noGold = 3;
    const char* firstOrder = "3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>";
    Receive(MSG_ITEM_QUANTITY, TIMBER, 25);
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    const ServerItem staff = {100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, 1}, buckler = {100'944, {}, 1, 0, 1};
    SendGoods({0}, {sword, staff, buckler});
    Receive(MSG_OFFER_ITEMS, VENDOR_CRAFT, u"");
    Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), firstOrder);
    Click("Staff of Still Water");
    Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "3, 50, [12, 13], <2 bytes>, 0, [201], <1 bytes>");
    Click("Red Buckler");
    Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "") << "only 5 pieces remain";

    Receive(MSG_DEAL_DONE, VENDOR_CRAFT);
    Receive(MSG_ITEM_QUANTITY, TIMBER, 15);
    EXPECT_FALSE(IsDrawn("\"OK\""));
    Receive(MSG_DEAL_FAILED, VENDOR_CRAFT, noGold);
    Click("\"OK\"");
    Click("Wayfarer's Blade");
    Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), firstOrder);
}

TEST_F(VendorTest, TraderDealsAtQuotedPrice) {
    constexpr u32 price = 110, soldOut = 10;
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_BUY, ITEM_TYPE_MATERIAL, 10, 0);
    Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_SELL, ITEM_TYPE_MATERIAL, 10, 0);
    SendGoods({}, {timber});
    Receive(MSG_SECOND_LIST, 1, &price);
    Receive(MSG_VENDOR_PRICES, VENDOR_TRADER_BUY);
    Click("Ask the price");
    Receive(MSG_ITEM_PRICE, FIRST_OFFERED + 1, 5);
    EXPECT_TRUE(WaitForText("Ask the price")) << "the quote is for another item";
    Receive(MSG_ITEM_PRICE, FIRST_OFFERED, 120);
    SaveScreenshot("Trader");
    Click("\"about\"", 2);
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "only the button spends gold";
    Click("\"Buy\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "12, 120, [], 0, [200]");
    Receive(MSG_DEAL_FAILED, VENDOR_TRADER_BUY, soldOut);
    EXPECT_TRUE(WaitForText("sold out"));
    Click("\"OK\"");

    Click("\"Sell\"");
    Click("Ask the price");
    Receive(MSG_ITEM_PRICE, TIMBER, 90);
    Receive(MSG_ITEM_QUANTITY, TIMBER, 9);
    Click("\"Sell\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "the player no longer has a full batch";

    Receive(MSG_ITEM_QUANTITY, TIMBER, 10);
    Click("Ask the price");
    Receive(MSG_ITEM_PRICE, TIMBER, 90);
    Click("\"Sell\"");
    net.AdvanceTime(6'000);
    EXPECT_FALSE(IsDrawn("Ask the price")) << "the sale may still succeed";
    Receive(MSG_DEAL_DONE, VENDOR_TRADER_SELL);
    EXPECT_TRUE(WaitForText("Ask the price"));
}

TEST_F(VendorTest, CrafterNeedsMaterialsAndGold) {
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({0}, {sword, {100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, 2}});
    Receive(MSG_OFFER_ITEMS, VENDOR_CRAFT, u"");
    ASSERT_TRUE(WaitForText("You bring the materials"));
    SaveScreenshot("Crafter");
    Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>");
    net.AdvanceTime(6'000);
    Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "") << "an impatient player pays only once";
    Receive(MSG_DEAL_DONE, VENDOR_CRAFT);
    net.Window().Press(EvtButtonLeft, true);
    net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "") << "a double click crafts one item";
    Receive(MSG_ITEM_REMOVED, TIMBER);
    Click("\"Craft\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "");
}

TEST_F(VendorTest, CrafterPrefersLargeStacksOverManySmallOnes) {
    constexpr u32 bagId = 50, bagIndex = 2, metal = 2, materialKind = 592 << 20, recipe = 2;
    Receive(MSG_BAG, OWN, 1, bagIndex, bagId, 20, 0);
    ServerItem scrap = {100'957, timber.info, 1, materialKind, ITEM_NO_RECIPE, bagId};
    Give(100, scrap);                               // next to the large stack of timber
    scrap.modifier |= metal << 8;
    while (scrap.slot++ < 15)
        Give(100 + scrap.slot, scrap);
    scrap.quantity = 20;
    Give(100 + scrap.slot, scrap);
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({0}, {{100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, recipe}});
    Receive(MSG_OFFER_ITEMS, VENDOR_CRAFT, u"");
    ASSERT_TRUE(WaitForText("You bring the materials"));
    Click("\"Craft\"");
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
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    SendGoods({}, {feathers, sword, tonics});
    Receive(MSG_OFFER_ITEMS, VENDOR_COLLECT, u"\x108\x107" u"Bring me feathers, and the blade is yours.\x1");
    ASSERT_TRUE(WaitForText("You need 2 more"));
    SaveScreenshot("Collector");
    EXPECT_TRUE(IsDrawn("\"3 "));
    Click("\"Exchange\"");
    Give(100, otherStack);
    Click("\"Exchange\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL_QUANTITIES), "2, 0, [14, 100], <2 bytes>, 0, [201], <1 bytes>");
    Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID);
    EXPECT_TRUE(WaitForText("You need 5 more"));
}

TEST_F(VendorTest, CustomisingCanBeRetriedAfterFailure) {
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
    ASSERT_TRUE(WaitForText("only you can use it"));
    SaveScreenshot("Customiser");
    Click("Wayfarer's Blade", 2);
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "customising can't be undone, so only the button starts it";
    Click("\"Customise\"");
    Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "4, 10, [3], 0, []");
    Receive(MSG_DEAL_FAILED, VENDOR_CUSTOMIZE, 3);
    Click("\"OK\"");
    Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "4, 10, [3], 0, []");
    Receive(MSG_DEAL_DONE, VENDOR_CUSTOMIZE);
    Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "the item is paid for, although it hasn't changed yet";
    Give(100, {100'943, {ITEM_MODEL_STAFF, 26, 0, 0, 0, ITEM_CUSTOMIZABLE}, 1, 0, 1, FIRST_BAG_ID, 10});
    Receive(MSG_ITEM_CUSTOMIZED, SWORD, u"Ada");
    EXPECT_TRUE(WaitForText("\"Customised\""));
    Receive(MSG_ITEM_MODEL, SWORD, ITEM_MODEL_SWORD, 0, 0);
    Settle();
    EXPECT_FALSE(IsDrawn("Wayfarer's Blade")) << "the new item can't be customised";
    Click("\"Customise\"");
    EXPECT_EQ(TakeSent(REQUEST_VENDOR_DEAL), "") << "no other item is selected instead";
}

TEST_F(VendorTest, TwoItemsAreCustomisedOnceEach) {
    constexpr u32 staff = 100;
    Give(staff, {100'943, {ITEM_MODEL_STAFF, 26, 0, 0, 0, ITEM_CUSTOMIZABLE}, 1, 0, 1, FIRST_BAG_ID, 10});
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
    const auto customizeBoth = [&] {
        std::string sent;
        for (const char* item : {"Wayfarer's Blade", "Staff of Still Water"}) {
            Click(item);
            Click("\"Customise\"");
            sent += TakeSent(REQUEST_VENDOR_DEAL);
        }
        return sent;
    };
    EXPECT_EQ(customizeBoth(), "4, 10, [3], 0, []4, 10, [100], 0, []");
    for (u32 i = 0; i < 2; ++i)
        Receive(MSG_DEAL_DONE, VENDOR_CUSTOMIZE);
    EXPECT_EQ(customizeBoth(), "") << "the items are paid for, although they haven't changed yet";
}

TEST_F(VendorTest, CollapsedBagSlotStaysCollapsedWhenBagsAreSwapped) {
    constexpr u32 backpack = 0, pouch = 1, freeSlot = 2;
    net.Do([] { PrSetFlag(VnBagPrefFlagId(pouch), false); });
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
    ASSERT_TRUE(WaitForText("\"Backpack"));
    EXPECT_FALSE(IsDrawn("\"Belt Pouch"));
    Receive(MSG_BAGS_SWAPPED, OWN, backpack, pouch);
    EXPECT_TRUE(WaitForText("\"Belt Pouch"));
    EXPECT_FALSE(IsDrawn("\"Backpack"));
    Receive(MSG_BAGS_SWAPPED, OWN, backpack, freeSlot);
    EXPECT_TRUE(WaitForText("\"Belt Pouch"));
}

}  // namespace
