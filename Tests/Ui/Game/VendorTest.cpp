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

class Vendor : public ItemStage {
protected:
    static constexpr u32 FIRST_OFFERED = 200;

    // The next offer takes the list.
    void Lists(std::vector<u32> list, std::initializer_list<ServerItem> goods) {
        for (u32 id = FIRST_OFFERED; const ServerItem& item : goods)
            Give(list.emplace_back(id++), item);
        player.Hears(MSG_OFFERED, list.size(), list.data());
    }
    // Of a stack, as Sent shows it
    static std::string Sale(const char* item, u32 price) {
        return StrFormat("11, 0, [%s], <1 bytes>, %u, [], <0 bytes>", item, price);
    }
    HFrame QuantityOnPage(u32 page) {
        enum : u32 { PAGES = 0, DETAIL = 4, QUANTITY = 6, EDIT = 0 };
        const HFrame pages = In(GM_WINDOW_VENDOR, {PAGES});
        return Ask([=] {
            HFrame frame = HFrame(FrameSendMessage(pages, CTL_PAGE_GET, page));
            for (u32 id : {DETAIL, QUANTITY, EDIT})
                frame = FrameGetChild(frame, id);
            return frame;
        });
    }
    bool Has(u32 gold) { return player.Until([=] { return ItCliGetGoldCharacter() == gold; }); }

    const ServerItem sword = {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1};
    const ServerItem timber = {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}};
};

TEST_F(Vendor, TheMerchantSellsAndBuys) {
    player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(player.Sees("Choose what you want to buy"));
    player.Picture("Merchant");
    player.Clicks("\"Buy\"");
    EXPECT_TRUE(Has(1230));

    player.Clicks("\"Sell\"");
    player.Clicks("Staff of Still Water");
    player.Clicks("\"Sell\"");
    player.Clicks("\"No\"");
    EXPECT_TRUE(Ask([] { return ItCliItemExists(STAFF); })) << "something rare is asked about";
    player.Clicks("Timber");
    player.Clicks("\"Sell\"");
    EXPECT_TRUE(Has(1230 + 125 * 4));
    player.Clicks("Goodbye");
    EXPECT_FALSE(In(GM_WINDOW_VENDOR));
}

// What is sold goes, and the next item is chosen in its place.
TEST_F(Vendor, ADoubleClickSellsOneThing) {
    player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(player.Sees("Choose what you want to buy"));
    player.Clicks("\"Sell\"");
    player.Clicks("Nettle Tonic");
    for (const auto& [clicks, item, price] : {std::tuple{2, "10", 120}, {3, "11", 30}, {1, "12", 500}, {1, "13", 32}}) {
        player.Clicks("\"Sell\"", clicks);
        EXPECT_EQ(Sent(ASK_DEAL_SOME), Sale(item, price));
    }
}

TEST_F(Vendor, WhatIsMovedStaysChosen) {
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    player.Hears(MSG_SHOP_PRICE, VENDOR_SELL, 0);
    player.Clicks("\"Linen\"");
    player.Hears(MSG_ITEM_NEW_PLACE, OWN, LINEN, FIRST_BAG_ID, 15);
    player.Hears(MSG_ITEM_NEW_PLACE, OWN, LINEN, FIRST_BAG_ID + 1, 3);
    constexpr u32 backpack = 0, pouch = 1, exchanged = 335;
    player.Hears(exchanged, OWN, pouch, backpack);
    Settle();
    player.Clicks("\"Sell\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), Sale("13", 32));
}

TEST_F(Vendor, WhoChoosesWithADoubleClickDealsOnce) {
    player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
    ASSERT_TRUE(player.Sees("Choose what you want to buy"));
    player.Clicks("Nettle Tonic", 2);
    player.Clicks("\"Buy\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "1, 20, [], <0 bytes>, 0, [1000000], <1 bytes>");
    player.Clicks("\"Sell\"");
    player.Clicks("\"Linen\"", 2);
    player.Clicks("\"Sell\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), Sale("13", 32));
    player.Clicks("Timber", 2);
    EXPECT_EQ(Sent(ASK_DEAL_SOME), Sale("12", 500));
}

TEST_F(Vendor, ADoubleClickOnWhatIsGoneSellsNothing) {
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    player.Hears(MSG_SHOP_PRICE, VENDOR_SELL, 0);
    player.Clicks("\"Linen\"");
    player.Hears(MSG_ITEM_GONE, LINEN);
    Settle();
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(Sent(ASK_DEAL), "");
}

class SlowVendor : public Vendor {
protected:
    SlowVendor() {
        player.net.Do([] { CharCliSendAgentAction2(SERVER_MERCHANT, false); });
        EXPECT_TRUE(player.Sees("Choose what you want to buy"));
        player.Clicks("\"Sell\"");
        Settle();
    }
};

TEST_F(SlowVendor, WhoSellsOnAndOnSellsOneThingWithEachPress) {
    player.Clicks("Timber");
    line.Hold(Relay::GAME);
    player.Clicks("\"Sell\"");
    EXPECT_FALSE(Draws("Timber"));
    player.Clicks("\"Sell\"");
    player.Clicks("\"Sell\"");
    EXPECT_FALSE(Draws("\"Linen\""));
    line.Mend();
    EXPECT_TRUE(Has(1250 + 125 * 4 + 32 + 21));
}

TEST_F(SlowVendor, WhatIsChosenAfterASaleIsInSight) {
    for (u32 i = 0; i < 6; ++i)
        Give(FIRST_OFFERED + i, {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1, FIRST_BAG_ID, 10 + i});
    player.Clicks("Timber");
    const Vec2 list = player.Finds("Red Buckler");
    player.net.Window().Move(list.x, list.y);
    player.net.Window().Wheel(-120 * 20);
    Settle();
    EXPECT_FALSE(Draws("\"Linen\""));
    player.Clicks("\"Sell\"");
    Settle();
    const auto isLinen = [](const std::string& line) { return line.ends_with("\"Linen\""); };
    EXPECT_EQ(std::ranges::count_if(DrawnLines(), isLinen), 2) << "in the list, and below it";
}

TEST_F(SlowVendor, ADoubleClickBuysOnce) {
    player.Clicks("\"Buy\"");
    player.Clicks("Wayfarer's Blade");
    line.Hold(Relay::GAME);
    player.Clicks("\"Buy\"", 2);
    line.Mend();
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "1, 120, [], <0 bytes>, 0, [1000005], <1 bytes>");
}

TEST_F(SlowVendor, WhatHeBuysIsNotSoldWithTheStackThatItJoins) {
    player.Clicks("\"Buy\"");
    player.Clicks("Nettle Tonic");
    line.Hold(Relay::GAME);
    player.Clicks("\"Buy\"");
    player.Clicks("\"Sell\"");
    player.Clicks("Nettle Tonic");
    player.Clicks("\"Sell\"");
    line.Mend();
    EXPECT_TRUE(Has(1250 - 20 + 12 * 10));
    EXPECT_EQ(Ask([] { return ItCliGetItemQuantity(TONICS); }), 1);
}

TEST_F(SlowVendor, WhatIsBeingSoldIsNotOfferedAgain) {
    player.Clicks("Nettle Tonic");
    Click(QuantityOnPage(1));
    player.Types(u"5");
    line.Hold(Relay::GAME);
    player.Clicks("\"Sell\"");
    player.Clicks("Timber");
    player.Clicks("\"Sell\"");
    player.net.Pass(6'000);
    EXPECT_TRUE(Draws("x7")) << Drawn();
    EXPECT_FALSE(Draws("Timber"));
    line.Mend();
    ASSERT_TRUE(Has(1250 + 5 * 10 + 125 * 4));

    player.AtGameServer([](ServerLink& link) { ServerClerk(link).Own().items.erase(LINEN); });
    player.Clicks("\"Linen\"");
    player.Clicks("\"Sell\"");
    player.Clicks("\"OK\"");
    EXPECT_TRUE(Draws("\"Linen\""));
}

TEST_F(Vendor, AQuantityIsTypedInPlaceOfTheOne) {
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    Lists({0}, {timber});
    player.Hears(MSG_SHOP_OPENS, VENDOR_BUY, u"");
    Settle();
    const HFrame edit = QuantityOnPage(0);
    Click(edit);
    player.Types(u"5");
    player.Clicks("\"Buy\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "1, 40, [], <0 bytes>, 0, [200], <1 bytes>");
    EXPECT_NE(Ask(FrameGetFocus), edit) << "W walks again";
}

// 25 pieces of timber are enough for two things, of which each takes 10.
TEST_F(Vendor, ACrafterTakesAnotherOrderBeforeTheFirstIsAnswered) {
    constexpr u32 noGold = 3;
    const char* first = "3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>";
    player.Hears(MSG_ITEM_QUANTITY, TIMBER, 25);
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    const ServerItem staff = {100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, 1}, buckler = {100'944, {}, 1, 0, 1};
    Lists({0}, {sword, staff, buckler});
    player.Hears(MSG_SHOP_OPENS, VENDOR_CRAFT, u"");
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), first);
    player.Clicks("Staff of Still Water");
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "3, 50, [12, 13], <2 bytes>, 0, [201], <1 bytes>");
    player.Clicks("Red Buckler");
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "") << "5 pieces are left";

    player.Hears(MSG_DEAL_DONE, VENDOR_CRAFT);
    player.Hears(MSG_ITEM_QUANTITY, TIMBER, 15);
    EXPECT_FALSE(Draws("\"OK\""));
    player.Hears(MSG_DEAL_FAILED, VENDOR_CRAFT, noGold);
    player.Clicks("\"OK\"");
    player.Clicks("Wayfarer's Blade");
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), first);
}

TEST_F(Vendor, ATraderDealsAtHisQuote) {
    constexpr u32 price = 110, soldOut = 10;
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    player.Hears(MSG_OFFER_MATERIALS, VENDOR_TRADER_BUY, ITEM_TYPE_MATERIAL, 10, 0);
    player.Hears(MSG_OFFER_MATERIALS, VENDOR_TRADER_SELL, ITEM_TYPE_MATERIAL, 10, 0);
    Lists({}, {timber});
    player.Hears(MSG_SECOND_LIST, 1, &price);
    player.Hears(MSG_WHAT_VENDOR_PAYS, VENDOR_TRADER_BUY);
    player.Clicks("Ask the price");
    player.Hears(MSG_ITEM_PRICE, FIRST_OFFERED + 1, 5);
    EXPECT_TRUE(player.Sees("Ask the price")) << "a quote for something else";
    player.Hears(MSG_ITEM_PRICE, FIRST_OFFERED, 120);
    player.Picture("Trader");
    player.Clicks("\"about\"", 2);
    EXPECT_EQ(Sent(ASK_DEAL), "") << "only the button spends gold";
    player.Clicks("\"Buy\"");
    EXPECT_EQ(Sent(ASK_DEAL), "12, 120, [], 0, [200]");
    player.Hears(MSG_DEAL_FAILED, VENDOR_TRADER_BUY, soldOut);
    EXPECT_TRUE(player.Sees("sold out"));
    player.Clicks("\"OK\"");

    player.Clicks("\"Sell\"");
    player.Clicks("Ask the price");
    player.Hears(MSG_ITEM_PRICE, TIMBER, 90);
    player.Hears(MSG_ITEM_QUANTITY, TIMBER, 9);
    player.Clicks("\"Sell\"");
    EXPECT_EQ(Sent(ASK_DEAL), "") << "the batch is no longer there";

    player.Hears(MSG_ITEM_QUANTITY, TIMBER, 10);
    player.Clicks("Ask the price");
    player.Hears(MSG_ITEM_PRICE, TIMBER, 90);
    player.Clicks("\"Sell\"");
    player.net.Pass(6'000);
    EXPECT_FALSE(Draws("Ask the price")) << "it may still be sold";
    player.Hears(MSG_DEAL_DONE, VENDOR_TRADER_SELL);
    EXPECT_TRUE(player.Sees("Ask the price"));
}

TEST_F(Vendor, ACrafterWantsMaterialsAndGold) {
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    Lists({0}, {sword, {100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, 2}});
    player.Hears(MSG_SHOP_OPENS, VENDOR_CRAFT, u"");
    ASSERT_TRUE(player.Sees("You bring the materials"));
    player.Picture("Crafter");
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>");
    player.net.Pass(6'000);
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "") << "who only wonders why nothing happens yet pays once";
    player.Hears(MSG_DEAL_DONE, VENDOR_CRAFT);
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "") << "a double click makes one";
    player.Hears(MSG_ITEM_GONE, TIMBER);
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "");
}

TEST_F(Vendor, ACrafterTakesLargeStacksWhereThereAreTooManySmallOnes) {
    constexpr u32 bagId = 50, bagIndex = 2, metal = 2, materialKind = 592 << 20, recipe = 2;
    player.Hears(MSG_BAG, OWN, 1, bagIndex, bagId, 20, 0);
    ServerItem scrap = {100'957, timber.info, 1, materialKind, ITEM_NO_RECIPE, bagId};
    Give(100, scrap);                               // beside the large stack of timber
    scrap.modifier |= metal << 8;
    while (scrap.slot++ < 15)
        Give(100 + scrap.slot, scrap);
    scrap.quantity = 20;
    Give(100 + scrap.slot, scrap);
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    Lists({0}, {{100'943, {ITEM_MODEL_STAFF, 26}, 1, 0, recipe}});
    player.Hears(MSG_SHOP_OPENS, VENDOR_CRAFT, u"");
    ASSERT_TRUE(player.Sees("You bring the materials"));
    player.Clicks("\"Craft\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "3, 200, [12, 116], <2 bytes>, 0, [200], <1 bytes>");
}

TEST_F(Vendor, ACollectorCountsAllStacks) {
    const ServerItem feathers = {
        .name = 100'949, .info = {ITEM_MODEL_FEATHER, 30, 0, 0, 0, ITEM_STACKS}, .quantity = 5, .key = 26};
    ServerItem more = feathers;
    more.bag = FIRST_BAG_ID;
    more.slot = 10;
    ServerItem tonics = sword;
    tonics.quantity = 3;
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    Lists({}, {feathers, sword, tonics});
    player.Hears(MSG_SHOP_OPENS, VENDOR_COLLECT, u"\x108\x107" u"Bring me feathers, and the blade is yours.\x1");
    ASSERT_TRUE(player.Sees("You need 2 more"));
    player.Picture("Collector");
    EXPECT_TRUE(Draws("\"3 "));
    player.Clicks("\"Exchange\"");
    Give(100, more);
    player.Clicks("\"Exchange\"");
    EXPECT_EQ(Sent(ASK_DEAL_SOME), "2, 0, [14, 100], <2 bytes>, 0, [201], <1 bytes>");
    player.Hears(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID);
    EXPECT_TRUE(player.Sees("You need 5 more"));
}

TEST_F(Vendor, ACustomiserMayBeAskedAgain) {
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    player.Hears(MSG_SHOP_PRICE, VENDOR_CUSTOMIZE, 10);
    ASSERT_TRUE(player.Sees("only you can use it"));
    player.Picture("Customiser");
    player.Clicks("Wayfarer's Blade", 2);
    EXPECT_EQ(Sent(ASK_DEAL), "") << "it can't be undone";
    player.Clicks("\"Customise\"");
    player.Clicks("\"Customise\"");
    EXPECT_EQ(Sent(ASK_DEAL), "4, 10, [3], 0, []");
    player.Hears(MSG_DEAL_FAILED, VENDOR_CUSTOMIZE, 3);
    player.Clicks("\"OK\"");
    player.Clicks("\"Customise\"");
    EXPECT_EQ(Sent(ASK_DEAL), "4, 10, [3], 0, []");
    player.Hears(MSG_DEAL_DONE, VENDOR_CUSTOMIZE);
    player.Clicks("\"Customise\"");
    EXPECT_EQ(Sent(ASK_DEAL), "") << "it is paid for, although the item hasn't changed yet";
    Give(100, {100'943, {ITEM_MODEL_STAFF, 26, 0, 0, 0, ITEM_CUSTOMIZABLE}, 1, 0, 1, FIRST_BAG_ID, 10});
    player.Hears(MSG_ITEM_CUSTOMIZED, SWORD, u"Ada");
    EXPECT_TRUE(player.Sees("\"Customised\""));
    constexpr u32 model = 347;
    player.Hears(model, SWORD, ITEM_MODEL_SWORD, 0, 0);
    Settle();
    EXPECT_FALSE(Draws("Wayfarer's Blade")) << "it is one that can't be customised now";
    player.Clicks("\"Customise\"");
    EXPECT_EQ(Sent(ASK_DEAL), "") << "nor is another one in its place";
}

TEST_F(Vendor, TwoItemsAreCustomisedOnceEach) {
    constexpr u32 staff = 100;
    Give(staff, {100'943, {ITEM_MODEL_STAFF, 26, 0, 0, 0, ITEM_CUSTOMIZABLE}, 1, 0, 1, FIRST_BAG_ID, 10});
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    player.Hears(MSG_SHOP_PRICE, VENDOR_CUSTOMIZE, 10);
    const auto customizesBoth = [&] {
        std::string sent;
        for (const char* item : {"Wayfarer's Blade", "Staff of Still Water"}) {
            player.Clicks(item);
            player.Clicks("\"Customise\"");
            sent += Sent(ASK_DEAL);
        }
        return sent;
    };
    EXPECT_EQ(customizesBoth(), "4, 10, [3], 0, []4, 10, [100], 0, []");
    for (u32 i = 0; i < 2; ++i)
        player.Hears(MSG_DEAL_DONE, VENDOR_CUSTOMIZE);
    EXPECT_EQ(customizesBoth(), "") << "they are paid for, although they haven't changed yet";
}

TEST_F(Vendor, AProtectedItemIsAskedAbout) {
    constexpr u32 protection = 316;
    player.Hears(protection, SWORD, 1);
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    player.Hears(MSG_SHOP_PRICE, VENDOR_CUSTOMIZE, 10);
    player.Clicks("\"Customise\"");
    EXPECT_TRUE(player.Sees("Wayfarer's Blade is protected"));
    player.Clicks("\"Cancel\"");
    EXPECT_EQ(Sent(ASK_DEAL), "");
    player.Clicks("\"Customise\"");
    player.Clicks("\"Continue\"");
    EXPECT_EQ(Sent(ASK_DEAL), "4, 10, [3], 0, []");
}

TEST_F(Vendor, APlaceForABagStaysAsThePlayerHasIt) {
    constexpr u32 backpack = 0, pouch = 1, freePlace = 2, exchanged = 335;
    player.net.Do([] { PrSetFlag(VnBagPrefFlagId(pouch), false); });
    player.Hears(MSG_SELLER, SERVER_MERCHANT);
    player.Hears(MSG_SHOP_PRICE, VENDOR_CUSTOMIZE, 10);
    ASSERT_TRUE(player.Sees("\"Backpack"));
    EXPECT_FALSE(Draws("\"Belt Pouch"));
    player.Hears(exchanged, OWN, backpack, pouch);
    EXPECT_TRUE(player.Sees("\"Belt Pouch"));
    EXPECT_FALSE(Draws("\"Backpack"));
    player.Hears(exchanged, OWN, backpack, freePlace);
    EXPECT_TRUE(player.Sees("\"Belt Pouch"));
}

}  // namespace
