/*
 * Tests the store on two levels. The StoreRules tests need no window or server: they give a
 * StoreCart a made-up account and check which entries it offers, refuses, limits and prices. The
 * other tests let a Player click through the screens against a test server, and judge by the drawn
 * text, the log and the records that arrive. Some pass an answer callback that sees each record
 * first: true means that it has dealt with the record, and false leaves the reply to the server.
 * Captured variables are declared before the Player, so that they outlive it.
 */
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
#include "Tests/Ui/StoreSteps.h"
#include "Ui/Game/GmView.h"
#include "Ui/Store/Store.h"
#include "Ui/Store/StoreEntries.h"
#include "Ui/Store/StoreFiles.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiApi.h"

#include <atomic>
#include <map>

namespace {

using enum StoreStatus;

// The server's numbers of products that an account can own.
enum OwnedProduct : u16 {
    OWNED_PAIR = 0,                               // any campaign with the expansion
    OWNED_SLOT = 1,
    OWNED_SKILL_PACK = 15,                        // of the first campaign
    OWNED_SECOND_SKILL_PACK = 17,
    OWNED_THIRD_SKILL_PACK = 18,
    OWNED_UPGRADE = 87,
    OWNED_COSTUME = 102,                          // can't be bought with all costumes
    OWNED_COSTUME_PACK = 104,                     // contains OWNED_COSTUME and another one
    OWNED_FIRST_OF_TRIO = 112,
    OWNED_LAST_OF_TRIO = 115,
    OWNED_THREE_HEROES = 119,
    OWNED_ALL_HEROES = 120,
    // Costumes in the pack of all six: the first one, two packs of two, and the last two
    OWNED_COSTUME_1 = 98,
    OWNED_COSTUMES_1 = 101,
    OWNED_COSTUMES_2 = 110,
    OWNED_COSTUME_5 = 129,
    OWNED_COSTUME_6 = 130,
};
constexpr u32 FIRST_CAMPAIGN = STORE_FIRST_CAMPAIGN_WITH_EXTRAS.first, EXTRAS = STORE_FIRST_CAMPAIGN_EXTRAS.first;

// Returns an empty cart for an account that has this content, these products and these features.
StoreCart CreateCart(u64 content, std::map<u16, u32> products = {}, u64 features = 0) {
    StoreCart cart;
    // Captures copies, because the cart calls this after CreateCart has returned. A product that
    // isn't in the map counts as owned 0 times.
    cart.account = [=] {
        return StoreAccount{content, features,
                            [=](u16 product) { return products.contains(product) ? products.at(product) : 0; }};
    };
    return cart;
}

// Numbers are padded to three places, hence the two spaces before 54. UnresponsiveStoreServer
// builds its text with the same padding.
constexpr char SENT_ORDER[] = "auth <  54";           // in the servers' log

// The button sends the request that gets cut off, and the answer is the text that appears once a
// retry has succeeded. The order expects another error than the rest, since the player can't know
// whether a purchase went through before the connection broke.
struct Interruption { const char *name, *button, *answer, *expectedError = "no connection"; };
class StoreConnectionLoss : public testing::TestWithParam<Interruption> {};
constexpr Interruption LOGIN = {"Login", "\"Next\"", "$5.49"}, QUOTE = {"Quote", "\"Checkout\"", "48201"},
                       ORDER = {"Order", "\"Buy\"", "48201", "may have been carried out"};

// Without any clicksBefore, the request is one that opening the store sends by itself. With more
// than one, the test also fills in the store login before it expects the request.
struct UnansweredRequest {
    const char* name;
    u32 request;                                  // the client's message
    std::vector<const char*> clicksBefore;        // labels that lead to the request
    std::vector<const char*> clicksAfter;         // labels that lead out of the store after the player has cancelled it
};
class UnresponsiveStoreServer : public testing::TestWithParam<UnansweredRequest> {};

}  // namespace

TEST(StoreRules, ItemsAreSoldOnlyWithTheirCampaignAndRemovedWithIt) {
    StoreCart cart = CreateCart(0);
    EXPECT_FALSE(cart.IsListed(STORE_ENTRY_SLOT));
    EXPECT_EQ(cart.Status(STORE_ENTRY_SLOT), NeedsCampaign);
    EXPECT_EQ(cart.Status(EXTRAS), NeedsFirstCampaign);
    EXPECT_EQ(cart.Status(STORE_ENTRY_SKILLS), NeedsOther);
    // A campaign in the cart counts like an owned one, so the slot and the skills that were
    // refused above can be added before anything is paid.
    cart.Add(FIRST_CAMPAIGN);
    for (u32 entry : {STORE_ENTRY_SLOT, STORE_ENTRY_SKILLS, STORE_ENTRY_EXPANSION}) {
        EXPECT_EQ(cart.Status(entry), MayAdd) << entry;
        cart.Add(entry);
    }
    // The cart already holds the first campaign with its extras, so the plain one would be a
    // second copy.
    constexpr u32 firstCampaignWithoutExtras = 0;
    EXPECT_EQ(cart.Status(firstCampaignWithoutExtras), Refused);
    cart.SetQuantity(FIRST_CAMPAIGN, 1);          // an item's own entry in the cart doesn't count against it
    EXPECT_TRUE(cart.IsReady());
    // The slot, the skills and the expansion depended on this campaign and must go with it, or the
    // player could order items without a campaign.
    cart.Remove(FIRST_CAMPAIGN);
    EXPECT_TRUE(cart.Lines().empty());
    // Neither call may bring anything back: removing an absent entry does nothing, and SetQuantity
    // changes existing entries but doesn't add new ones.
    cart.Remove(FIRST_CAMPAIGN);
    cart.SetQuantity(STORE_ENTRY_SLOT, 2);
    EXPECT_TRUE(cart.Lines().empty());
}

TEST(StoreRules, SkillsForPvpNeedPvpPartOfTheirCampaign) {
    constexpr u64 none = 0;
    // Each row gives an account just the access that its own entry needs. A shift by 1 or 2
    // selects the bit of the second or third campaign.
    const struct { u32 entry; u64 content, features; } cases[] = {
        {STORE_ENTRY_SKILLS, GcCampaign1ForPvp, none},
        {STORE_ENTRY_SECOND_SKILLS, GcCampaign1ForPvp << 1, none},
        {STORE_ENTRY_THIRD_SKILLS, GcCampaign1ForPvp << 2, none},
        {STORE_ENTRY_EXPANSION_SKILLS, GcAllCampaigns, GcExpansionForPvp},
    };
    // Checks all 16 pairs: the 4 where an account meets its own entry allow it, and the other 12
    // must ask for something else. Even GcAllCampaigns in the last row doesn't open the other
    // three packs.
    for (const auto& needed : cases)
        for (const auto& owned : cases)
            EXPECT_EQ(CreateCart(owned.content, {}, owned.features).Status(needed.entry),
                      needed.entry == owned.entry ? MayAdd : NeedsOther) << needed.entry << " " << owned.entry;
}

// Some products have an entry for each market, which depends on the language.
TEST(StoreRules, ProductsStayInCartWhenMarketChanges) {
    constexpr u32 onlyInFirstMarket = 0;
    StoreCart cart = CreateCart(0);
    for (u32 entry : {onlyInFirstMarket, u32(STORE_ENTRY_THIRD_CAMPAIGN)})
        cart.Add(entry);
    // The codes in the order stay the same across markets while entry numbers don't, so they show
    // whether the cart still holds the same products.
    const std::vector<u32> codes = StoreOrder(cart).codes;
    // Only the place changes here. UpdateLanguage then has to exchange entry 0 for its counterpart
    // in the new market, which the last check confirms by its absence.
    cart.account = [] { return StoreAccount{.place = 2}; };
    cart.UpdateLanguage();
    EXPECT_EQ(StoreOrder(cart).codes, codes);
    EXPECT_FALSE(cart.Has(onlyInFirstMarket));
}

TEST(StoreRules, LimitsIncludeOwnedProducts) {
    // Free slots aren't purchases and don't use up the limit: of 5 owned slots only 5 - 2 = 3
    // count, so the limit is the maximum minus 3.
    constexpr u32 ownedSlots = 5, freeSlots = 2;  // the second campaign comes with free slots
    EXPECT_EQ(CreateCart(GcCampaign1 | GcCampaign2, {{OWNED_SLOT, ownedSlots}}).Limit(STORE_ENTRY_SLOT),
              ConstStoreGetItem(STORE_ENTRY_SLOT).maximum - (ownedSlots - freeSlots));
    // Two packs of three heroes make 6, which leaves 2 of the 8 to buy one at a time.
    EXPECT_EQ(CreateCart(GcCampaign1, {{OWNED_THREE_HEROES, 2}}).Limit(STORE_ENTRY_ONE_HERO), 2u) << "of 8";

    StoreCart cart = CreateCart(GcCampaign1);
    // Packs must fit in whole: 8 heroes allow two packs of three. With three single heroes in the
    // cart, 5 are left and only one pack fits. The pack of all heroes is refused as soon as one of
    // them is in the cart.
    EXPECT_EQ(cart.Limit(STORE_ENTRY_THREE_HEROES), 2u);
    for (u32 i = 0; i < 3; ++i)
        cart.Add(STORE_ENTRY_ONE_HERO);
    EXPECT_EQ(cart.Limit(STORE_ENTRY_THREE_HEROES), 1u);
    EXPECT_EQ(cart.Status(STORE_ENTRY_ALL_HEROES), Refused);
    for (u32 quantity : {5, 6, 8}) {
        cart.SetQuantity(STORE_ENTRY_ONE_HERO, quantity);
        EXPECT_EQ(cart.Quantity(STORE_ENTRY_ONE_HERO), quantity) << "an entry shouldn't count against itself";
    }
}

// The limit includes the slots that the player has bought before.
TEST(StoreRules, QuantityIsReducedToTheLimit) {
    const u32 limit = ConstStoreGetItem(STORE_ENTRY_SLOT).maximum, boughtCount = 2;
    StoreCart cart = CreateCart(GcCampaign1, {{OWNED_SLOT, boughtCount}});
    cart.Add(STORE_ENTRY_SLOT);
    // With 2 slots bought before, the most that fits is limit - 2. Typing limit - 1 is therefore
    // cut to limit - 2. At that quantity the cart can be ordered, but the status is Refused
    // because no further slot can be added. A quantity of 0 is accepted while typing, but the cart
    // isn't ready with it.
    const struct { u32 typed, quantity; bool isReady; StoreStatus status; } cases[] = {
        {0, 0, false, MayAdd},
        {1, 1, true, MayAdd},
        {limit - boughtCount - 1, limit - boughtCount - 1, true, MayAdd},
        {limit - boughtCount, limit - boughtCount, true, Refused},
        {limit - boughtCount + 1, limit - boughtCount, true, Refused},
    };
    // All rows use the same cart. The second one finds the entry again after the first has set it
    // to 0, so a quantity of 0 must not remove the entry.
    for (const auto& c : cases) {
        cart.SetQuantity(STORE_ENTRY_SLOT, c.typed);
        EXPECT_EQ(cart.Quantity(STORE_ENTRY_SLOT), c.quantity) << c.typed;
        EXPECT_EQ(cart.IsReady(), c.isReady) << c.typed;
        EXPECT_EQ(cart.Status(STORE_ENTRY_SLOT), c.status) << c.typed;
    }
}

TEST(StoreRules, CartHolds128Items) {
    StoreCart cart = CreateCart(GcCampaign1);
    // Repeated calls raise the quantity of one entry, so the limit applies to the sum of
    // quantities and not to the number of lines. After 127 there is room for one more item, and
    // after 128 for none, even of another kind.
    for (u32 i = 0; i < 127; ++i)
        cart.Add(STORE_ENTRY_SLOT);
    EXPECT_EQ(cart.Status(STORE_ENTRY_MAKEOVER), MayAdd);
    cart.Add(STORE_ENTRY_SLOT);
    EXPECT_EQ(cart.Status(STORE_ENTRY_MAKEOVER), CartFull);
}

// Each row is something that the player has, and an entry that contains the same.
TEST(StoreRules, NothingIsSoldTwice) {
    // Entry 73 is the pack of 71 and 72. It is refused once 71 is in the cart, and both single
    // costumes are refused once the pack is.
    constexpr u32 costume = 71, secondCostume = 72, costumePack = 73;
    constexpr u64 allContent = 0x3F, noContent = 0;
    // noContent is for rows whose refused entry contains a campaign, which an account with
    // campaigns might not be offered in the first place. The other entries need a campaign, so
    // their rows keep allContent.
    const struct { u32 inCart, refused; u64 content = allContent; } cartCases[] = {
        {costume, costume},
        {costume, costumePack},
        {costumePack, costume},
        {costumePack, secondCostume},
        {STORE_ENTRY_COSTUMES_1, STORE_ENTRY_ALL_COSTUMES},
        {STORE_ENTRY_ALL_COSTUMES, STORE_ENTRY_COSTUMES_1},
        {STORE_ENTRY_TRIO, STORE_ENTRY_FIRST_OF_TRIO},
        {STORE_ENTRY_ONE_HERO, STORE_ENTRY_ALL_HEROES},
        {STORE_ENTRY_ALL_HEROES, STORE_ENTRY_ONE_HERO},
        {STORE_ENTRY_PAIR, STORE_ENTRY_EXPANSION},
        {STORE_ENTRY_EVERYTHING, STORE_ENTRY_EXPANSION},
        {STORE_ENTRY_FIRST_AND_EXPANSION, STORE_ENTRY_EXPANSION},
        {STORE_ENTRY_EXPANSION, STORE_ENTRY_PAIR, noContent},
        {STORE_ENTRY_EXPANSION, STORE_ENTRY_FIRST_AND_EXPANSION, noContent},
        {STORE_ENTRY_PAIR, STORE_ENTRY_ALL_CAMPAIGNS, noContent},
        {STORE_ENTRY_ALL_CAMPAIGNS, STORE_ENTRY_THIRD_CAMPAIGN, noContent},
        {STORE_ENTRY_THIRD_CAMPAIGN, STORE_ENTRY_THIRD_PAIR, noContent},
    };
    for (const auto& [inCart, refused, content] : cartCases) {
        StoreCart cart = CreateCart(content);
        // Shows that the entry is available at first, so that the refusal below can only come from
        // what was added to the cart.
        EXPECT_EQ(cart.Status(refused), MayAdd) << refused;
        cart.Add(inCart);
        EXPECT_EQ(cart.Status(refused), Refused) << refused << " with " << inCart << " in the cart";
    }
    // The same idea for products bought earlier: each row compares two accounts that differ in a
    // single product.
    const struct { OwnedProduct owned; u32 refused; u64 content = allContent; } accountCases[] = {
        {OWNED_COSTUME, costumePack},
        {OWNED_COSTUME_PACK, costume},
        {OWNED_ALL_HEROES, STORE_ENTRY_ONE_HERO},
        {OWNED_SKILL_PACK, STORE_ENTRY_CORE_SKILLS},
        {OWNED_SKILL_PACK, STORE_ENTRY_SKILLS},
        {OWNED_SECOND_SKILL_PACK, STORE_ENTRY_SECOND_SKILLS},
        {OWNED_THIRD_SKILL_PACK, STORE_ENTRY_THIRD_SKILLS},
        {OWNED_UPGRADE, STORE_ENTRY_UPGRADE},
        {OWNED_PAIR, STORE_ENTRY_SECOND_PAIR, noContent},         // both have the expansion
    };
    for (const auto& [owned, refused, content] : accountCases) {
        EXPECT_EQ(CreateCart(content).Status(refused), MayAdd) << refused;
        EXPECT_EQ(CreateCart(content, {{owned, 1}}).Status(refused), Refused) << refused << " after " << owned;
    }
    // The missions are recorded as a feature of the account and not as a product, so they don't
    // fit into the table above.
    EXPECT_EQ(CreateCart(GcCampaign1).Status(STORE_ENTRY_MISSIONS), MayAdd);
    EXPECT_EQ(CreateCart(GcCampaign1, {}, GcMissions).Status(STORE_ENTRY_MISSIONS), Refused);
}

TEST(StoreRules, PacksAreNotSoldToPlayersWhoHaveMostOfThem) {
    // One owned campaign or one part of the trio still allows the pack, and a second one rules it
    // out. The pack of all costumes is more lenient: 2 + 2 + 1 = 5 of the 6 may be owned, and only
    // the complete set refuses it.
    const struct { u32 pack; u64 content; std::map<u16, u32> owned; StoreStatus status; } cases[] = {
        {STORE_ENTRY_ALL_CAMPAIGNS, GcCampaign1, {}, MayAdd},
        {STORE_ENTRY_ALL_CAMPAIGNS, GcCampaign1 | GcCampaign2, {}, Refused},
        {STORE_ENTRY_TRIO, GcCampaign1, {{OWNED_FIRST_OF_TRIO, 1}}, MayAdd},
        {STORE_ENTRY_TRIO, GcCampaign1, {{OWNED_FIRST_OF_TRIO, 1}, {OWNED_LAST_OF_TRIO, 1}}, Refused},
        {STORE_ENTRY_COSTUMES_1, GcCampaign1, {{OWNED_COSTUME_1, 1}}, MayAdd},
        {STORE_ENTRY_ALL_COSTUMES, GcCampaign1,
         {{OWNED_COSTUMES_1, 1}, {OWNED_COSTUMES_2, 1}, {OWNED_COSTUME_5, 1}}, MayAdd},
        {STORE_ENTRY_ALL_COSTUMES, GcCampaign1,
         {{OWNED_COSTUMES_1, 1}, {OWNED_COSTUMES_2, 1}, {OWNED_COSTUME_5, 1}, {OWNED_COSTUME_6, 1}}, Refused},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CreateCart(c.content, c.owned).Status(c.pack), c.status)
            << c.pack << " after " << c.owned.size() << " products";
}

TEST(StoreRules, SecondCampaignIsHalfPrice) {
    StoreCart cart = CreateCart(0);
    constexpr u32 firstCampaign = 33, thirdCampaign = STORE_ENTRY_THIRD_CAMPAIGN;
    cart.promotions = STORE_PROMOTED_SECOND_CAMPAIGN;
    const auto list =
        std::make_unique<GcStorePricesResult>(GcStorePricesResult{.currency = 2, .count = 2, .codes = {18, 13}});
    // Prices are sent as the bits of an f32 in a u32, so a plain 20 would be read as a number
    // close to zero. Both codes cost 20.
    list->prices[0][2][0] = list->prices[0][2][1] = std::bit_cast<u32>(20.f);
    ASSERT_TRUE(cart.SetPrices(*list));
    cart.Add(firstCampaign);
    EXPECT_EQ(cart.LinePrice(firstCampaign).amounts[2], 20);
    // The second campaign takes half off one of the two: the new line stays at 20 and the first
    // one falls to 10, which makes 30 instead of 40. The price of a line thus depends on the rest
    // of the cart and has to be asked for again after each change.
    cart.Add(thirdCampaign);
    EXPECT_EQ(cart.LinePrice(thirdCampaign).amounts[2], 20);
    EXPECT_EQ(cart.LinePrice(firstCampaign).amounts[2], 10);
    // A list in a currency that the cart doesn't accept has to be reported as a failure.
    list->currency = 4;
    EXPECT_FALSE(cart.SetPrices(*list));
    // The regular price isn't just twice the reduced one: 4.95 gives 9.95, not 9.90. A result of 0
    // means that no regular price is known.
    EXPECT_EQ(StoreRegularPrice(0, 4.95f), 9.95f);
    EXPECT_EQ(StoreRegularPrice(2, 4.95f), 0);
}

TEST(StoreRules, NewAccountsNeedMinimumAgeAndGoodPassword) {
    // The first date is the birthday and the second is today. Someone who turns 13 today is old
    // enough, and someone whose birthday is tomorrow isn't. February 31 is refused although the
    // year alone would do, because no such date exists.
    EXPECT_TRUE(StoreIsOldEnough({2010, 5, 17}, {2023, 5, 17}));
    EXPECT_FALSE(StoreIsOldEnough({2010, 5, 18}, {2023, 5, 17}));
    EXPECT_FALSE(StoreIsOldEnough({1990, 2, 31}, {2023, 5, 17}));
    // Each refused password breaks one rule: the first has no digit, the second has its only digit
    // at the start, and the third has 7 characters where 8 are needed.
    EXPECT_TRUE(StoreIsGoodPassword(u"abcdefg1"));
    EXPECT_FALSE(StoreIsGoodPassword(u"abcdefgh") || StoreIsGoodPassword(u"1bcdefgh") ||
                 StoreIsGoodPassword(u"abcdef1"));
}

TEST(StoreRules, ChoosesBannerForAccountAndPhoneLinkForProduct) {
    // The second argument can rule a banner out: the same first argument then leads to no entry at
    // all.
    EXPECT_EQ(StoreChooseBanner(0x100, 0).entry, 17u);
    EXPECT_EQ(StoreChooseBanner(0x100, 0x20000).entry, STORE_NO_ENTRY);
    EXPECT_EQ(StoreChooseBanner(0x24, 0).kind, 1u);
    EXPECT_EQ(StorePhoneLink(u"h", u"terms", 49, 0, true), u"https://h/terms.aspx?PaywinID=2123&langID=2");
    // Joining the two results checks both at once, since the sum is empty only if neither call
    // returns a link. The first differs from the call above only in its last argument.
    EXPECT_EQ(StorePhoneLink(u"h", u"terms", 49, 0, false) + StorePhoneLink(u"", u"terms", 19, 0, false), u"");
}

TEST(Store, SellsSlotsByCardWithoutLoggingSecrets) {
    Player player;
    OpenStore(player);
    ASSERT_TRUE(player.WaitForText("Never travel")) << player.net.Log();
    player.SaveScreenshot("StoreStart");
    ClickWhenStill(player, "\"Cart\"");
    ClickWhenStill(player, "\"Close\"");
    ClickWhenStill(player, "\"Cart\"");
    ClickWhenStill(player, "\"Checkout\"");       // the cart is empty
    ClickWhenStill(player, "\"Common skills\"");
    ClickWhenStill(player, "Show the skills");
    player.SaveScreenshot("StoreSkills");
    ClickWhenStill(player, "\"Back\"");
    ClickWhenStill(player, "\"Character slot\"");
    ClickWhenStill(player, "Add to cart");
    player.net.Window().Press(EvtButtonLeft, true);               // a double click adds only one
    player.net.Window().Release();
    player.SaveScreenshot("StoreCatalog");
    player.Click("\"Checkout\"");
    LogInToStore(player);

    ASSERT_TRUE(player.WaitForText("$5.49")) << player.net.Log();
    player.SaveScreenshot("Store");
    // The brackets in the name and the hyphen in the number must be dropped. The checks further
    // down expect "Ann Smith" and 41111111.
    FillFields(player, {u"Ann <Smith>", u"4111-1111", u"123", u"High Street", u"", u"Leeds", u"LS1"});
    player.Click("\"Buy\"");                      // no country is selected yet
    player.Click("Choose a country");
    player.Click("Canada");
    player.SaveScreenshot("StoreCheckout");
    // Changing to the bank card and back rebuilds the choice of fields, and what the player has
    // typed must survive it.
    player.Click("\"Credit card\"");
    player.Click("\"Bank card\"");
    EXPECT_TRUE(player.WaitForText("no start date"));
    player.SaveScreenshot("StoreDatedCard");
    player.Click("\"Bank card\"");
    player.Click("\"Credit card\"");
    // The digits of the card number are drawn one by one, so that no text of the renderer contains the number.
    const auto hasNumber = [&](const char16_t* number) {
        // Reads the focused field, so it also requires that the focus is on the card number.
        return player.WaitUntil([=] { return CtlEditGetText(FrameGetFocus()) == number; });
    };
    EXPECT_TRUE(player.WaitForText("\"Ann Smith\"") && hasNumber(u"41111111"));
    player.SaveScreenshot("Store");
    player.net.Do([] { OsClipboardSetText(u"4222 2222"); });      // the card number is replaced with another one
    // Presses Ctrl+V. The codes of the letter keys are consecutive, so V is 21 after A. The pasted
    // text replaces the old number as a whole and loses its space.
    player.net.Window().KeyDown(EvtKeyControl);
    player.PressKey(EvtKeyA + 'V' - 'A');
    player.net.Window().KeyUp(EvtKeyControl);
    EXPECT_TRUE(hasNumber(u"42222222"));
    player.Click("\"1\"");
    player.Type(u"2");                            // the quantity, which makes the total invalid
    player.PressKey(EvtKeyEnter);
    // Two slots cost 2 * 5.49 = 10.98. Waiting for this makes sure that the new total has arrived,
    // because the old one no longer applies to the cart.
    ASSERT_TRUE(player.WaitForText("$10.98"));
    // The earlier click on "Buy" came before a country was chosen, so no order may have left until
    // now.
    EXPECT_EQ(player.net.Log().find(SENT_ORDER), std::string::npos);
    player.Click("\"Buy\"");
    EXPECT_TRUE(player.WaitForLog(SENT_ORDER));
    ASSERT_TRUE(player.WaitForText("48201")) << player.net.Log();
    player.SaveScreenshot("StoreConfirm");
    // Checked after the purchase, when the password and both card numbers have been through every
    // step that could have logged them.
    for (const char* secret : {"hunter22", "41111111", "42222222"})
        EXPECT_EQ(player.net.Log().find(secret), std::string::npos);
    player.Click("Leave the store");
    EXPECT_TRUE(player.WaitForText("\"Ada Practice\""));
}

TEST(Store, BackgroundSceneAppearsOnceLoaded) {
    Player player;
    std::optional<DelayedFile> scene;
    // The file has to be held back before the store opens, or the model could be loaded before the
    // first screenshot. The optional allows it to be created inside Do.
    player.net.Do([&] { scene.emplace(STORE_FILE_FIRST_MODEL); });
    OpenStore(player);
    ASSERT_TRUE(player.WaitForText("Never travel"));
    const auto saveScreenshot = [&](const char* name) {
        player.AdvanceTime(5000);
        return StageSaveScreenshot(player.net.Window(), name);
    };
    const std::vector<u32> before = saveScreenshot("StoreLateBefore");
    // Two equal pictures, taken 5000 apart, show that nothing else on the screen is animated. Only
    // then does a difference after Arrive prove that the model has appeared.
    ASSERT_EQ(saveScreenshot("StoreLateBefore"), before) << "something else moves";
    player.net.Do([&] { scene->Arrive(); });
    EXPECT_NE(saveScreenshot("StoreLate"), before);
}

TEST(Store, DeclinedPaymentKeepsCartAndAllowsRetry) {
    Player player;
    OpenStore(player, {.offersPriced = true}, u"poor@practice");
    CheckOutCharacterSlot(player);
    ClickWhenStill(player, "I have one");
    FillFields(player, {u"ann", u"wrong"});
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("no such store account")) << player.net.Log();
    player.SaveScreenshot("StoreWrongLogin");
    player.Click("\"OK\"");
    // The dialog keeps the wrong password, which is drawn as five stars. The click puts the focus
    // there, and End with five Backspaces removes the five letters before the right one is typed.
    player.Click("\"*****\"");
    player.PressKey(EvtKeyEnd);
    for (u32 i = 0; i < 5; ++i)
        player.PressKey(EvtKeyBackspace);
    player.Type(u"hunter22");
    player.Click("\"Next\"");
    FillInCheckout(player);
    player.Click("\"Buy\"");
    ASSERT_TRUE(player.WaitForLog(SENT_ORDER));
    ASSERT_TRUE(player.WaitForText("card was declined")) << player.net.Log();
    player.SaveScreenshot("StoreRefused");
    player.Click("\"OK\"");
    player.SaveScreenshot("StoreAfterRefusal");
    // Without this, the search below would find the first order and pass even if the second click
    // sent nothing.
    player.net.ClearLog();
    player.Click("\"Buy\"");
    EXPECT_TRUE(player.WaitForLog(SENT_ORDER));
}

// Players can type as much as fits into the order. The two lines of the street share a field of 63 characters.
TEST(Store, LongFieldsAreCutToTheOrder) {
    // Filled by the answer callback while the order is processed. It is read only after the
    // confirmation is on the screen, when the order has been handled.
    std::vector<size_t> lengths;
    Player player(0, {.answer = [&](ServerLink&, const u32* record) {
                      if (record[0] == AuthStorePay.MsgCode) {
                          // Positions in the tuple that Take unpacks from the record, so they have
                          // to follow the order of the message's fields.
                          constexpr size_t lastDigits = 7, name = 8, street = 9, city = 10, postcode = 13;
                          const auto order = AuthStorePay.Take(record);
                          for (const auto& text :
                               {std::get<lastDigits>(order), std::get<name>(order), std::get<street>(order),
                                std::get<city>(order), std::get<postcode>(order)})
                              lengths.push_back(std::u16string(text).size());
                      }
                      // The callback only listens. The server still has to answer the order, or
                      // the confirmation would never come.
                      return false;
                  }});
    OpenStore(player);
    CheckOutCharacterSlot(player);
    LogInToStore(player);
    ASSERT_TRUE(player.WaitForText("$5.49"));
    player.AdvanceTime(1000);                     // until the first field has the focus
    for (u32 field = 0; field < 7; ++field) {
        player.Type(std::u16string(100, u'4'));
        // The second field is the card number, which stops at 19 of the 100 typed digits.
        if (field == 1)
            EXPECT_EQ(player.Query([] { return CtlEditGetText(FrameGetFocus()).size(); }), 19u) << "card number";
        player.PressKey(EvtKeyTab);
    }
    player.Click("Choose a country");
    player.Click("Canada");
    player.Click("\"Buy\"");
    ASSERT_TRUE(player.WaitForText("48201")) << player.net.Log();
    // In the order of the callback's list: 4 last digits, 63 characters of the name, 63 for both
    // street lines together, 27 of the city and 11 of the postcode.
    EXPECT_EQ(lengths, (std::vector<size_t>{4, 63, 63, 27, 11}));
}

TEST(Store, LeavingCheckoutResetsIdleTimeout) {
    Player player;
    OpenStore(player);
    CheckOutCharacterSlot(player);
    LogInToStore(player);
    FillInCheckout(player);
    player.Click("\"Back\"");
    // The two waits add up to 610'000. If going back didn't start the timeout anew, the message
    // about inactivity would be due during the second one.
    player.AdvanceTime(580'000, 1000);
    ClickWhenStill(player, "\"Checkout\"");
    player.AdvanceTime(30'000, 1000);
    EXPECT_TRUE(player.WaitForText("$5.49"));
    EXPECT_FALSE(IsDrawn("Nothing has happened")) << GetDrawing();
}

TEST(Store, PricesAndLimitsDependOnAccount) {
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
        constexpr u32 slotCode = 3, dollars = 1;
        constexpr f32 accountPrices[4] = {0, 8.25f}, phonePrices[4] = {};
        if (record[0] != AuthStorePrices.MsgCode)
            return false;
        // Prices are indexed by currency, so the account pays 8.25 in dollars. All prices for
        // calls are 0, which means that the item can't be paid by phone.
        link.Send(AUTH_MSG_PRICE, record[1], slotCode, accountPrices, phonePrices, phonePrices, u"");
        link.Send(AUTH_MSG_PRICES_END, record[1], 0, dollars);
        return true;
    }});
    OpenStore(player);
    ClickWhenStill(player, "\"Character slot\"");
    // Product 1 is the slot. With 200 of them the limit is exceeded and the item counts as owned,
    // while 5 leave room for more. The event tells the open store that the account has changed.
    for (const u16 slots : {200, 5}) {
        player.net.Do([=] {
            g_account.products = {{1, slots}};
            GcPost(GcEventAccess);
        });
        if (slots == 200)
            player.Click("Pay by phone");         // is disabled
        player.SaveScreenshot("StoreLimit");
        EXPECT_EQ(IsDrawn("You have this already"), slots == 200);
    }
    ClickWhenStill(player, "Add to cart");
    player.Click("\"Checkout\"");
    LogInToStore(player);
    // The checkout shows the total from the server's quote and not a sum made from the 8.25 that
    // the cart displays.
    ASSERT_TRUE(player.WaitForText("$5.49")) << "the total should be the server's";
    player.Click("\"Back\"");
    ClickWhenStill(player, "\"Character slot\"");
    EXPECT_TRUE(player.WaitForText("Add to cart"));
    EXPECT_FALSE(IsDrawn("Pay by phone")) << "there is no price for calls";
    ClickWhenStill(player, "\"Cart\"");
    EXPECT_TRUE(player.WaitForText("$8.25"));
    EXPECT_FALSE(IsDrawn("$4.99"));
}

// The server knows the card that the player used last time, so only the address is missing.
TEST(Store, LastCardCanBeUsedAgain) {
    // Secrets are logged here, since the test has to read the order that the client sends.
    Player player(0, {.logsBytesAndSecrets = true, .answer = [](ServerLink& link, const u32* record) {
                          constexpr u32 dollars = 1, storedCard = 13, noCard = ~0u;
                          // The two arrays belong together by position: only method 13 has a card
                          // ending, 4321, and the others are marked with noCard.
                          constexpr u32 methods[] = {1, storedCard, 2}, cardEndings[] = {noCard, 4321, noCard};
                          if (record[0] != AuthStoreQuote.MsgCode)
                              return false;
                          link.Send(AUTH_MSG_TOTAL, record[1], 0, 0, dollars, 4.99f, 0.f, 0.f, 0.5f, 5.49f);
                          link.Send(AUTH_MSG_PAYMENT_METHODS, record[1], std::size(cardEndings), cardEndings,
                                    std::size(methods), methods);
                          link.Send(AUTH_MSG_RESULT, record[1], GcResultOk);
                          return true;
                      }});
    OpenStore(player);
    CheckOutCharacterSlot(player);
    LogInToStore(player);
    ASSERT_TRUE(player.WaitForText("4321")) << GetDrawing();
    player.AdvanceTime(1000);
    player.PressKey(EvtKeyTab);
    FillFields(player, {u"High Street", u"", u"Leeds", u"LS1"});
    player.Click("Choose a country");
    player.Click("Canada");
    // Empties the record of sent messages, so that the next call returns the order first.
    player.TakeAllSent();
    player.Click("\"Buy\"");
    // The ten characters end with 13, the number of the stored card, which shows that the order
    // refers to that card instead of a newly typed one.
    EXPECT_EQ(player.TakeAllSent().substr(0, 10), "pay 0, 13,");
}

// The first quote is refused, and the second never comes. The player can try again, or leave and play.
TEST(Store, CanLeaveCheckoutBeforePriceArrives) {
    std::atomic<u32> quoteCount = 0;                 // counted on the server's thread
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        constexpr u32 refused = 179;
        // The count is 0 only at the first quote, which gets the refusal. Later quotes are counted
        // but get no result. Other messages don't reach the increment, because the comparison
        // comes first.
        if (record[0] == AuthStoreQuote.MsgCode && !quoteCount++)
            link.Send(AUTH_MSG_RESULT, record[1], refused);
        return record[0] == AuthStoreQuote.MsgCode;
    }});
    OpenStore(player);
    CheckOutCharacterSlot(player);
    LogInToStore(player);
    ClickWhenStill(player, "\"OK\"");
    ClickWhenStill(player, "\"Checkout\"");
    // Waits for the second request to reach the server, so that the screen is checked while its
    // price is really outstanding.
    ASSERT_TRUE(player.net.WaitUntil([&] { return quoteCount == 2; }));
    player.SaveScreenshot("StoreNoQuote");
    EXPECT_FALSE(IsDrawn("$0.00"));
    player.Click("\"Back\"");
    ClickWhenStill(player, "\"Leave\"");
    ClickWhenStill(player, "\"Yes\"");
    player.Click("\"Play\"");
    EXPECT_TRUE(player.WaitUntil(GmViewGetFrame));
}

// The player is notified that the response is missing, and can request it again once the connection is restored.
TEST_P(StoreConnectionLoss, RequestCanBeRetried) {
    const Interruption& c = GetParam();
    const auto isCutDuring = [&](const Interruption& other) { return c.name == other.name; };
    Relay relay;
    // The server belongs to the Player, so its port is known only after the Player exists. The
    // client therefore gets the relay's port first, and the relay learns its target afterwards.
    Player player(relay.Port());
    relay.ConnectTo(player.net.server.Port());
    OpenStore(player);
    CheckOutCharacterSlot(player);
    // Each case stops just before its button: the login with its fields filled in, the quote back
    // in the cart, where "Checkout" asks for a price again, and the order with the payment page
    // complete.
    if (isCutDuring(LOGIN)) {
        ClickWhenStill(player, "I have one");
        FillFields(player, {u"ann", u"hunter22"});
    } else {
        LogInToStore(player);
        FillInCheckout(player);
    }
    if (isCutDuring(QUOTE))
        player.Click("\"Back\"");

    player.SaveScreenshot("Store");
    // Holding the data before the click keeps the request from being answered. The cut then loses
    // it, so the failure hits a request that is certainly under way.
    relay.Hold(Relay::ALL);
    player.Click(c.button);
    player.SaveScreenshot("StoreHeld" + std::string(c.name));
    relay.Cut(Relay::ALL);
    ASSERT_TRUE(player.WaitForText(c.expectedError));
    player.SaveScreenshot("StoreCut" + std::string(c.name));
    relay.Restore();
    player.Click("\"OK\"");
    ClickWhenStill(player, c.button);
    // The new connection needs a login to the game account, which is separate from the store
    // account with its own password.
    ASSERT_TRUE(player.WaitForText("Please log in again"));
    player.Type(u"secret77");
    player.PressKey(EvtKeyEnter);
    if (isCutDuring(ORDER)) {
        ClickWhenStill(player, "Billing address");
        const std::string log = player.net.Log();
        // Equal positions from both ends mean that the log has at most one order. Logging in must
        // not buy again by itself, so the player has to press "Buy" once more.
        EXPECT_EQ(log.find(SENT_ORDER), log.rfind(SENT_ORDER)) << "logging in repeated the order";
        player.Click(c.button);
    } else if (isCutDuring(QUOTE)) {
        player.AdvanceTime(2000);
        player.Click("\"Buy\"");                    // possible once the price has arrived
    }
    EXPECT_TRUE(player.WaitForText(c.answer)) << GetDrawing() << player.net.Log();
    player.SaveScreenshot("StoreAgain" + std::string(c.name));
}
// The names become part of the test names, so each has to be unique and consist of letters and
// digits.
INSTANTIATE_TEST_SUITE_P(, StoreConnectionLoss, testing::Values(LOGIN, QUOTE, ORDER),
                         [](const auto& info) { return info.param.name; });

// The player can cancel a request that takes long, continue from the same screen, leave the store and play.
TEST_P(UnresponsiveStoreServer, PlayerCanCancelAndLeave) {
    const UnansweredRequest& c = GetParam();
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
        // Claims the chosen request without sending anything, so the client waits in vain while
        // everything else is answered as usual. The kind of server is compared too, because the
        // number alone identifies a message only on the auth connection.
        return link.Kind() == ServerKind::Auth && record[0] == c.request;
    }});
    OpenStore(player);
    for (const char* text : c.clicksBefore)
        ClickWhenStill(player, text);
    if (c.clicksBefore.size() > 1) {              // the last one has opened the login
        FillFields(player, {u"ann", u"hunter22"});
        player.Click("\"Next\"");
    }
    // Logging in isn't enough for this request; it is sent when the player asks for the call.
    if (c.request == AuthStorePhoneOption.MsgCode)
        ClickWhenStill(player, "Make a call");
    // Cancelling makes sense only after the request has reached the server. Otherwise the test
    // could pass without anything being cancelled.
    ASSERT_TRUE(player.WaitForLog(StrFormat("auth < %3u", c.request)));
    player.net.AdvanceTime(4000);
    player.SaveScreenshot("StoreSilent" + std::string(c.name));
    player.Click("\"Cancel\"");
    for (const char* text : c.clicksAfter)
        ClickWhenStill(player, text);
    ClickWhenStill(player, "\"Play\"");
    EXPECT_TRUE(player.WaitUntil(GmViewGetFrame)) << GetDrawing() << player.net.Log();
}
// The first two requests are sent on opening, and cancelling them leads straight back to the
// characters. "Login" and "Prices" have a slot in the cart, so leaving must be confirmed with
// "Yes". "Phone" skips the cart and leaves without that question.
INSTANTIATE_TEST_SUITE_P(, UnresponsiveStoreServer, testing::Values(
    UnansweredRequest{"Opening", AuthStoreOpen.MsgCode, {}, {}},
    UnansweredRequest{"FirstPrices", AuthStoreGuestPrices.MsgCode, {}, {}},
    UnansweredRequest{"Login", AuthStoreLink.MsgCode,
                      {"\"Character slot\"", "Add to cart", "\"Checkout\"", "I have one"},
                      {"\"Cancel\"", "\"Leave\"", "\"Yes\""}},
    UnansweredRequest{"Prices", AuthStorePrices.MsgCode,
                      {"\"Character slot\"", "Add to cart", "\"Checkout\"", "I have one"},
                      {"\"Cancel\"", "\"Leave\"", "\"Yes\""}},
    UnansweredRequest{"Phone", AuthStorePhoneOption.MsgCode, {"\"Character slot\"", "Pay by phone", "I have one"},
                      {"\"Leave\""}}),
                         [](const auto& info) { return info.param.name; });

TEST(Store, PhonePaymentCompletesPurchase) {
    Player player;
    OpenStore(player);
    ClickWhenStill(player, "\"Character slot\"");
    ClickWhenStill(player, "Pay by phone");
    LogInToStore(player);
    ClickWhenStill(player, "Make a call");
    ASSERT_TRUE(player.WaitForText("555 0142")) << player.net.Log();
    player.SaveScreenshot("StorePhone");
    // The code is typed before the help is opened, so closing the help must bring the player back
    // with the code still there for "Send".
    player.Type(u"9876");
    player.Click("How does this");
    player.SaveScreenshot("StorePhoneHelp");
    player.Click("\"Close\"");
    ClickWhenStill(player, "\"Send\"");
    EXPECT_TRUE(player.WaitForText("48201")) << player.net.Log();
}

TEST(Store, CreatesAccountAndAsksBeforeDiscardingCart) {
    Player player;
    OpenStore(player, {.showsPromotion = true, .offersPriced = true});
    ASSERT_TRUE(player.WaitForText("lantern fair"));
    player.SaveScreenshot("StorePromotion");
    ClickWhenStill(player, "\"Extras\"");
    ClickWhenStill(player, "Add to cart");
    ClickWhenStill(player, "\"Checkout\"");
    FillInStoreAccount(player);
    player.Click("\"Next\"");
    // Reaching the payment page shows that the new account is logged in at once, without the login
    // page.
    ASSERT_TRUE(player.WaitForText("Billing address")) << player.net.Log();
    player.Click("\"Back\"");
    // The cart still holds the extras, so leaving asks first, and only "Yes" returns to the
    // characters.
    ClickWhenStill(player, "\"Leave\"");
    ClickWhenStill(player, "\"Yes\"");
    EXPECT_TRUE(player.WaitForText("\"Ada Practice\""));
}
