#include "Base/Platform/OsClipboard.h"
#include "Base/Platform/OsTime.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Frame/FrInput.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcRequest.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Net/Conn/Relay.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/Store/Store.h"
#include "Ui/Store/StoreFiles.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiApi.h"
#include "Ui/UiPregame.h"

#include <atomic>
#include <map>

namespace {

using enum StoreStatus;

StoreCart CartOf(u64 content, std::map<u16, u32> products = {}) {
    StoreCart cart;
    cart.account = [=] {
        return StoreAccount{content, 0,
                            [=](u16 product) { return products.contains(product) ? products.at(product) : 0; }};
    };
    return cart;
}

void Opens(Player& player, StoreOpening opening = {.offersPriced = true}, const char16_t* account = u"ann@practice") {
    constexpr u32 game = 2, pregame = 5;
    player.LogIn(account);
    player.net.Do([&] {
        FrameNotifyParent(FrameGetChild(FrameGetChild(FrameGetChild(0, 0), game), pregame), UI_PREGAME_NOTIFY_STORE,
                          &opening);
    });
}

// What slides in is clicked when it stands still.
void Clicks(Player& player, const std::string& text) {
    ASSERT_TRUE(player.WaitForText(text)) << text;
    player.SaveScreenshot("Store");
    player.Click(text);
}

void Fills(Player& player, std::initializer_list<const char16_t*> fields) {
    for (const char16_t* text : fields) {
        player.Type(text);
        player.PressKey(EvtKeyTab);
    }
}

void ChecksOutASlot(Player& player) {
    Clicks(player, "\"Character slot\"");
    Clicks(player, "Add to cart");
    player.Click("\"Checkout\"");
}

void LogsInToStore(Player& player) {
    Clicks(player, "I have one");
    player.Type(u"ann");
    player.PressKey(EvtKeyTab);
    player.Type(u"hunter22");
    player.SaveScreenshot("StoreLink");
    player.Click("\"Next\"");
}

void FillsInCheckout(Player& player) {
    ASSERT_TRUE(player.WaitForText("$5.49")) << player.net.Log();
    player.SaveScreenshot("Store");
    Fills(player, {u"Ann Smith", u"41111111", u"123", u"High Street", u"", u"Leeds", u"LS1"});
    player.Click("Choose a country");
    player.Click("Canada");
}

struct Break { const char *name, *button, *answer, *told = "no connection"; };
class StoreBrokenAt : public testing::TestWithParam<Break> {};
constexpr Break LOGIN = {"Login", "\"Next\"", "$5.49"}, QUOTE = {"Quote", "\"Checkout\"", "$5.49"},
                ORDER = {"Order", "\"Buy\"", "48201", "may have been carried out"};

struct Silence {
    const char* name;
    u32 request;                                  // that the server never answers
    std::vector<const char*> way, wayOut;         // what the player clicks on before and after
};
class StoreSilentAt : public testing::TestWithParam<Silence> {};

}  // namespace

TEST(StoreRules, WhatBuildsOnACampaignComesAndGoesWithIt) {
    StoreCart cart = CartOf(0);
    EXPECT_FALSE(cart.IsListed(19));
    EXPECT_EQ(cart.Status(19), NeedsCampaign);
    EXPECT_EQ(cart.Status(37), NeedsFirstCampaign);
    EXPECT_EQ(cart.Status(50), NeedsOther);
    cart.Add(31);
    for (u32 entry : {19, 50, 17}) {
        EXPECT_EQ(cart.Status(entry), MayAdd) << entry;
        cart.Add(entry);
    }
    EXPECT_EQ(cart.Status(0), Refused);
    cart.SetQuantity(31, 1);                      // a line is no reason against itself
    EXPECT_TRUE(cart.IsReady());
    cart.Remove(31);
    EXPECT_TRUE(cart.Lines().empty());
    cart.Remove(31);
    cart.SetQuantity(19, 2);
    EXPECT_TRUE(cart.Lines().empty());
}

TEST(StoreRules, LimitsCountWhatTheAccountHas) {
    EXPECT_EQ(CartOf(3, {{1, 5}}).Limit(19), ConstStoreGetItem(19).maximum - 3u);
    EXPECT_EQ(CartOf(1, {{101, 1}, {110, 1}, {129, 1}}).Status(99), MayAdd);
    EXPECT_EQ(CartOf(1, {{101, 1}, {110, 1}, {129, 1}, {130, 1}}).Status(99), Refused);
    EXPECT_EQ(CartOf(1, {{98, 1}}).Status(70), MayAdd);
    EXPECT_EQ(CartOf(1, {{102, 1}}).Status(73), Refused);

    StoreCart cart = CartOf(1);
    EXPECT_EQ(cart.Limit(88), 2u);
    for (u32 i = 0; i < 3; ++i)
        cart.Add(87);
    EXPECT_EQ(cart.Limit(88), 1u);
    EXPECT_EQ(cart.Status(89), Refused);
    for (u32 quantity : {5, 6, 8}) {
        cart.SetQuantity(87, quantity);
        EXPECT_EQ(cart.Quantity(87), quantity) << "the line doesn't count against itself";
    }
    for (u32 i = 0; i < 125; ++i)
        cart.Add(19);
    EXPECT_EQ(cart.Status(61), CartFull);
}

TEST(StoreRules, TheSecondCampaignIsHalfPrice) {
    StoreCart cart = CartOf(0);
    cart.promotions = 0x4;
    const auto list =
        std::make_unique<GcStorePricesResult>(GcStorePricesResult{.currency = 2, .count = 2, .codes = {18, 13}});
    list->prices[0][2][0] = list->prices[0][2][1] = std::bit_cast<u32>(20.f);
    ASSERT_TRUE(cart.TakePrices(*list));
    cart.Add(33);
    EXPECT_EQ(cart.LinePrice(33).amounts[2], 20);
    cart.Add(14);
    EXPECT_EQ(cart.LinePrice(14).amounts[2], 20);
    EXPECT_EQ(cart.LinePrice(33).amounts[2], 10);
    list->currency = 4;
    EXPECT_FALSE(cart.TakePrices(*list));
    EXPECT_EQ(StoreRegularPrice(0, 4.95f), 9.95f);
    EXPECT_EQ(StoreRegularPrice(2, 4.95f), 0);
}

TEST(StoreRules, OfAccountsBannersAndLinks) {
    EXPECT_TRUE(StoreIsOldEnough({2010, 5, 17}, {2023, 5, 17}));
    EXPECT_FALSE(StoreIsOldEnough({2010, 5, 18}, {2023, 5, 17}));
    EXPECT_FALSE(StoreIsOldEnough({1990, 2, 31}, {2023, 5, 17}));
    EXPECT_TRUE(StoreIsGoodPassword(u"abcdefg1"));
    EXPECT_FALSE(StoreIsGoodPassword(u"abcdefgh") || StoreIsGoodPassword(u"1bcdefgh") ||
                 StoreIsGoodPassword(u"abcdef1"));
    EXPECT_EQ(StoreChooseBanner(0x100, 0).entry, 17u);
    EXPECT_EQ(StoreChooseBanner(0x100, 0x20000).entry, STORE_NO_ENTRY);
    EXPECT_EQ(StoreChooseBanner(0x24, 0).kind, 1u);
    EXPECT_EQ(StorePhoneLink(u"h", u"terms", 49, 0, true), u"https://h/terms.aspx?PaywinID=2123&langID=2");
    EXPECT_EQ(StorePhoneLink(u"h", u"terms", 49, 0, false) + StorePhoneLink(u"", u"terms", 19, 0, false), u"");
}

TEST(Store, SellsSlotsByCardAndLogsNoSecret) {
    Player player;
    Opens(player);
    ASSERT_TRUE(player.WaitForText("Never travel")) << player.net.Log();
    player.SaveScreenshot("StoreStart");
    Clicks(player, "\"Cart\"");
    Clicks(player, "\"Close\"");
    Clicks(player, "\"Cart\"");
    Clicks(player, "\"Checkout\"");               // with nothing in the cart
    Clicks(player, "\"Common skills\"");
    Clicks(player, "Show the skills");
    player.SaveScreenshot("StoreSkills");
    Clicks(player, "\"Back\"");
    Clicks(player, "\"Character slot\"");
    Clicks(player, "Add to cart");
    player.net.Window().Press(EvtButtonLeft, true);               // a double click takes one
    player.net.Window().Release();
    player.SaveScreenshot("StoreCatalog");
    player.Click("\"Checkout\"");
    LogsInToStore(player);

    ASSERT_TRUE(player.WaitForText("$5.49")) << player.net.Log();
    player.SaveScreenshot("Store");
    Fills(player, {u"Ann <Smith>", u"4111-1111", u"123", u"High Street", u"", u"Leeds", u"LS1"});
    player.Click("\"Buy\"");                      // no country yet
    player.Click("Choose a country");
    player.Click("Canada");
    player.SaveScreenshot("StoreCheckout");
    player.Click("\"Credit card\"");
    player.Click("\"Bank card\"");
    EXPECT_TRUE(player.WaitForText("no start date"));
    player.SaveScreenshot("StoreDatedCard");
    player.Click("\"Bank card\"");
    player.Click("\"Credit card\"");
    // The number's digits are drawn one by one, so that no text of the renderer holds it.
    const auto hasNumber = [&](const char16_t* number) {
        return player.WaitUntil([=] { return CtlEditGetText(FrameGetFocus()) == number; });
    };
    EXPECT_TRUE(player.WaitForText("\"Ann Smith\"") && hasNumber(u"41111111"));
    player.SaveScreenshot("Store");
    player.net.Do([] { OsClipboardSetText(u"4222 2222"); });      // the number is another card's
    player.net.Window().KeyDown(EvtKeyControl);
    player.PressKey(EvtKeyA + 'V' - 'A');
    player.net.Window().KeyUp(EvtKeyControl);
    EXPECT_TRUE(hasNumber(u"42222222"));
    player.Click("\"1\"");
    player.Type(u"2");                            // the quantity: the total that is shown no longer holds
    player.PressKey(EvtKeyEnter);
    ASSERT_TRUE(player.WaitForText("$10.98"));
    EXPECT_EQ(player.net.Log().find("auth <  54"), std::string::npos);
    player.Click("\"Buy\"");
    EXPECT_TRUE(player.WaitForLog("auth <  54"));
    ASSERT_TRUE(player.WaitForText("48201")) << player.net.Log();
    player.SaveScreenshot("StoreConfirm");
    for (const char* secret : {"hunter22", "41111111", "42222222"})
        EXPECT_EQ(player.net.Log().find(secret), std::string::npos);
    player.Click("Leave the store");
    EXPECT_TRUE(player.WaitForText("\"Ada Practice\""));
}

TEST(Store, TheSceneBehindItMayComeLate) {
    Player player;
    std::optional<DelayedFile> scene;
    player.net.Do([&] { scene.emplace(STORE_FILE_FIRST_MODEL); });
    Opens(player);
    ASSERT_TRUE(player.WaitForText("Never travel"));
    const auto picture = [&](const char* name) {
        for (u32 i = 0; i < 50; ++i)
            player.net.AdvanceTime(100);
        return StageSaveScreenshot(player.net.Window(), name);
    };
    const std::vector<u32> before = picture("StoreLateBefore");
    ASSERT_EQ(picture("StoreLateBefore"), before) << "nothing else moves";
    player.net.Do([&] { scene->Arrive(); });
    EXPECT_NE(picture("StoreLate"), before);
}

TEST(Store, ARefusalLeavesTheCartAndAnotherTry) {
    Player player;
    Opens(player, {.offersPriced = true}, u"poor@practice");
    ChecksOutASlot(player);
    Clicks(player, "I have one");
    Fills(player, {u"ann", u"wrong"});
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("no such store account")) << player.net.Log();
    player.SaveScreenshot("StoreWrongLogin");
    player.Click("\"OK\"");
    player.Click("\"*****\"");
    player.PressKey(EvtKeyEnd);
    for (u32 i = 0; i < 5; ++i)
        player.PressKey(EvtKeyBackspace);
    player.Type(u"hunter22");
    player.Click("\"Next\"");
    FillsInCheckout(player);
    player.Click("\"Buy\"");
    ASSERT_TRUE(player.WaitForLog("auth <  54"));
    ASSERT_TRUE(player.WaitForText("card was declined")) << player.net.Log();
    player.SaveScreenshot("StoreRefused");
    player.Click("\"OK\"");
    EXPECT_TRUE(player.WaitForText("$5.49"));
    player.SaveScreenshot("StoreAfterRefusal");
}

TEST(Store, WhoComesBackToTheCheckoutWasNotIdleThere) {
    Player player;
    Opens(player);
    ChecksOutASlot(player);
    LogsInToStore(player);
    FillsInCheckout(player);
    player.Click("\"Back\"");
    for (u32 i = 0; i < 580; ++i)
        player.net.AdvanceTime(1000);
    Clicks(player, "\"Checkout\"");
    for (u32 i = 0; i < 30; ++i)
        player.net.AdvanceTime(1000);
    EXPECT_TRUE(player.WaitForText("$5.49"));
    EXPECT_FALSE(IsDrawn("Nothing has happened")) << GetDrawing();
}

TEST(Store, PricesAndLimitsFollowTheAccount) {
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
        constexpr u32 codeOfSlots = 3, dollars = 1;
        constexpr f32 ofThisAccount[4] = {0, 8.25f}, byPhone[4] = {};
        if (record[0] != AuthStorePrices.MsgCode)
            return false;
        link.Send(35, record[1], codeOfSlots, ofThisAccount, byPhone, byPhone, u"");
        link.Send(29, record[1], 0, dollars);
        return true;
    }});
    Opens(player);
    Clicks(player, "\"Character slot\"");
    for (const u16 slots : {200, 5}) {
        player.net.Do([=] {
            g_account.products = {{1, slots}};
            GcPost(GcEventAccess, nullptr, 0);
        });
        player.SaveScreenshot("StoreLimit");
        EXPECT_EQ(IsDrawn("You have this already"), slots == 200);
    }
    Clicks(player, "Add to cart");
    player.Click("\"Checkout\"");
    LogsInToStore(player);
    ASSERT_TRUE(player.WaitForText("$5.49")) << "the total is the server's";
    player.Click("\"Back\"");
    Clicks(player, "\"Cart\"");
    EXPECT_TRUE(player.WaitForText("$8.25"));
    EXPECT_FALSE(IsDrawn("$4.99"));
}

// The first quote is refused, and the second never comes. The player can try again, or leave and play.
TEST(Store, WithoutAQuoteThereIsAWayOut) {
    std::atomic<u32> quotes = 0;                     // counted by the server's thread
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        constexpr u32 refused = 179;
        if (record[0] == AuthStoreQuote.MsgCode && !quotes++)
            link.Send(3, record[1], refused);
        return record[0] == AuthStoreQuote.MsgCode;
    }});
    Opens(player);
    ChecksOutASlot(player);
    LogsInToStore(player);
    Clicks(player, "\"OK\"");
    Clicks(player, "\"Checkout\"");
    ASSERT_TRUE(player.net.WaitUntil([&] { return quotes == 2; }));
    player.SaveScreenshot("StoreNoQuote");
    EXPECT_FALSE(IsDrawn("$0.00"));
    player.Click("\"Back\"");
    Clicks(player, "\"Leave\"");
    Clicks(player, "\"Yes\"");
    player.Click("\"Play\"");
    EXPECT_TRUE(player.WaitUntil(GmViewGetFrame));
}

// Whatever the server still owed is told, and can be had once the line is back.
TEST_P(StoreBrokenAt, GoesOn) {
    const Break& c = GetParam();
    const auto is = [&](const Break& other) { return c.name == other.name; };
    Relay relay;
    Player player(relay.Port());
    relay.ConnectTo(player.net.server.Port());
    Opens(player);
    ChecksOutASlot(player);
    if (is(LOGIN)) {
        Clicks(player, "I have one");
        Fills(player, {u"ann", u"hunter22"});
    } else {
        LogsInToStore(player);
        FillsInCheckout(player);
    }
    if (is(QUOTE))
        player.Click("\"Back\"");

    player.SaveScreenshot("Store");
    relay.Hold(Relay::ALL);
    player.Click(c.button);
    player.SaveScreenshot("StoreHeld" + std::string(c.name));
    relay.Cut(Relay::ALL);
    ASSERT_TRUE(player.WaitForText(c.told));
    player.SaveScreenshot("StoreCut" + std::string(c.name));
    relay.Restore();
    player.Click("\"OK\"");
    Clicks(player, c.button);
    ASSERT_TRUE(player.WaitForText("Please log in again"));
    player.Type(u"secret77");
    player.PressKey(EvtKeyEnter);
    if (is(ORDER)) {
        Clicks(player, "Billing address");
        const std::string log = player.net.Log(), order = "auth <  54";
        EXPECT_EQ(log.find(order), log.rfind(order)) << "nobody pays by logging in";
        player.Click(c.button);
    }
    EXPECT_TRUE(player.WaitForText(c.answer)) << GetDrawing() << player.net.Log();
    player.SaveScreenshot("StoreAgain" + std::string(c.name));
}
INSTANTIATE_TEST_SUITE_P(, StoreBrokenAt, testing::Values(LOGIN, QUOTE, ORDER),
                         [](const auto& info) { return info.param.name; });

// What takes long can be cancelled. The player is where he was, and can leave and play.
TEST_P(StoreSilentAt, LetsGo) {
    const Silence& c = GetParam();
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        return link.Kind() == ServerKind::Auth && record[0] == c.request;
    }});
    Opens(player);
    for (const char* text : c.way)
        Clicks(player, text);
    if (c.way.size() > 1) {
        Fills(player, {u"ann", u"hunter22"});
        player.Click("\"Next\"");
    }
    if (c.request == AuthStorePhoneOption.MsgCode)
        Clicks(player, "Make a call");
    ASSERT_TRUE(player.WaitForLog(StrFormat("auth < %3u", c.request)));
    player.net.AdvanceTime(4000);
    player.SaveScreenshot("StoreSilent" + std::string(c.name));
    player.Click("\"Cancel\"");
    for (const char* text : c.wayOut)
        Clicks(player, text);
    Clicks(player, "\"Play\"");
    EXPECT_TRUE(player.WaitUntil(GmViewGetFrame)) << GetDrawing() << player.net.Log();
}
INSTANTIATE_TEST_SUITE_P(, StoreSilentAt, testing::Values(
    Silence{"Opening", AuthStoreOpen.MsgCode, {}, {}}, Silence{"FirstPrices", AuthStoreGuestPrices.MsgCode, {}, {}},
    Silence{"Login", AuthStoreLink.MsgCode, {"\"Character slot\"", "Add to cart", "\"Checkout\"", "I have one"},
            {"\"Cancel\"", "\"Leave\"", "\"Yes\""}},
    Silence{"Prices", AuthStorePrices.MsgCode, {"\"Character slot\"", "Add to cart", "\"Checkout\"", "I have one"},
            {"\"Cancel\"", "\"Leave\"", "\"Yes\""}},
    Silence{"Phone", AuthStorePhoneOption.MsgCode, {"\"Character slot\"", "Pay by phone", "I have one"}, {"\"Leave\""}}),
                         [](const auto& info) { return info.param.name; });

TEST(Store, WhoseOrderIsNeverAnsweredIsToldAndLetGo) {
    Player player(0, {.answer = [](ServerLink&, const u32* record) { return record[0] == AuthStorePay.MsgCode; }});
    Opens(player);
    ChecksOutASlot(player);
    LogsInToStore(player);
    FillsInCheckout(player);
    player.Click("\"Buy\"");
    for (u32 i = 0; i < 601; ++i)
        player.net.AdvanceTime(1000);
    EXPECT_TRUE(player.WaitForText("may have been carried out"));
    player.SaveScreenshot("StoreUnanswered");
    player.Click("\"OK\"");
    Clicks(player, "\"Play\"");
    EXPECT_TRUE(player.WaitUntil(GmViewGetFrame));
}

TEST(Store, SellsByPhone) {
    Player player;
    Opens(player);
    Clicks(player, "\"Character slot\"");
    Clicks(player, "Pay by phone");
    LogsInToStore(player);
    Clicks(player, "Make a call");
    ASSERT_TRUE(player.WaitForText("555 0142")) << player.net.Log();
    player.SaveScreenshot("StorePhone");
    player.Type(u"9876");
    player.Click("How does this");
    player.SaveScreenshot("StorePhoneHelp");
    player.Click("\"Close\"");
    Clicks(player, "\"Send\"");
    EXPECT_TRUE(player.WaitForText("48201")) << player.net.Log();
}

TEST(Store, MakesAnAccountAndAsksBeforeAFullCartIsLeft) {
    Player player;
    Opens(player, {.showsPromotion = true, .offersPriced = true});
    ASSERT_TRUE(player.WaitForText("lantern fair"));
    player.SaveScreenshot("StorePromotion");
    Clicks(player, "\"Extras\"");
    Clicks(player, "Add to cart");
    Clicks(player, "\"Checkout\"");
    Clicks(player, "a new one");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("Who is buying"));
    player.SaveScreenshot("Store");
    Fills(player, {u"Ann", u"Smith", u"High Street", u"", u"Leeds", u"LS1", u"0113 ab4960000", u"ann@example.org"});
    player.net.Do([] {
        for (u32 dayMonthAndYear : {8, 9, 10})
            FrameSendMessage(FrameGetChild(FrameGetParent(FrameGetFocus()), dayMonthAndYear), CTL_DROP_LIST_SELECT, 5);
    });
    player.Click("Choose a country");
    player.Click("Canada");
    player.SaveScreenshot("StoreDetails");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("Security question"));
    player.SaveScreenshot("Store");
    Fills(player, {u"annsmith", u"hunter22", u"hunter22", u"Who?", u"Me"});
    player.SaveScreenshot("StoreLogin");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("Billing address")) << player.net.Log();
    player.Click("\"Back\"");
    Clicks(player, "\"Leave\"");
    Clicks(player, "\"Yes\"");
    EXPECT_TRUE(player.WaitForText("\"Ada Practice\""));
}
