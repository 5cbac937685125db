#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CharData.h"
#include "Game/Client/GuCli.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/ItemStage.h"

// What players can do when they have nothing, exactly enough, one too few or one too many. Each limit is a row of a
// table, with the client's requests on both sides of the limit.

namespace {

// Messages that have no name in Practice/ServerCodes.h.
enum : u32 { MSG_ACCOUNT_FEATURE = 16, MSG_OFFERED_HEROES = 120, MSG_OFFERED_UPGRADES = 133 };

class LimitsTest : public ItemStage {
protected:
    // What the player pays with
    enum Fund { GOLD, STORED_GOLD, SKILL_POINTS, REWARD_POINTS, TIMBER_PIECES, FUND_COUNT };

    explicit LimitsTest(u32 map = SERVER_TOWN) : ItemStage(map) {}

    void SetFund(Fund fund, u32 amount) {
        const auto setCounter = [&](u32 counter) {
            Receive(MSG_COUNTER_CHANGED, counter, amount - Query([=] { return CharCliGetCounter(counter); }));
        };
        switch (fund) {
        case GOLD:
            Receive(MSG_GOLD_LOST, OWN, ~0u);
            return Receive(MSG_GOLD_GAINED, OWN, amount);
        case STORED_GOLD:
            Receive(MSG_STORED_GOLD_LOST, OWN, ~0u);
            return Receive(MSG_STORED_GOLD_GAINED, OWN, amount);
        case SKILL_POINTS:                          // the player has spent none
            setCounter(COUNTER_SKILL_POINTS);
            return setCounter(COUNTER_SKILL_POINTS_TOTAL);
        case REWARD_POINTS: return setCounter(COUNTER_REWARD);
        case TIMBER_PIECES: return Receive(MSG_ITEM_QUANTITY, TIMBER, amount);
        case FUND_COUNT: break;
        }
    }
};

class VendorLimits : public LimitsTest {
protected:
    static constexpr u32 FIRST_OFFERED = 200;

    // Offers an item. `first` is what vendors show elsewhere, such as the item that a collector wants.
    void Offer(u32 kind, const ServerItem& item, u32 first = 0) {
        const u32 ids[] = {first, FIRST_OFFERED};
        Give(FIRST_OFFERED, item);
        Receive(MSG_FIRST_LIST, std::size(ids), ids);
        Receive(MSG_OFFER_ITEMS, kind, u"");
    }
    // Offers a batch of timber for 1,000 gold. The page is that of a trader who buys or sells.
    void OfferQuote(u32 kind) {
        constexpr u32 pieces = 10, gold = 1000, id = FIRST_OFFERED;
        Receive(MSG_OFFER_MATERIALS, kind, ITEM_TYPE_MATERIAL, pieces, 0);
        Give(id, timber);
        Receive(MSG_FIRST_LIST, 1, &id);
        Receive(MSG_SECOND_LIST, 1, &gold);
        Receive(MSG_VENDOR_PRICES, kind);
        Click("Ask the price");
        Receive(MSG_ITEM_PRICE, kind == VENDOR_TRADER_BUY ? id : TIMBER, gold);
    }

    const ServerItem blade = {100'942, {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 500}, 1, 0, 1};
    const ServerItem staff = {100'943, {ITEM_MODEL_STAFF, ITEM_TYPE_STAFF}, 1, 0, 2};
    static constexpr u32 materialKind = 592 << 20;  // an item modifier; material 0
    const ServerItem timber = {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}, 1, materialKind};
};

// Each vendor accepts exactly the price, and nothing less. The player receives the last piece while the page is open.
TEST_F(VendorLimits, ServicesCostExactlyTheirPrice) {
    constexpr u32 iron = 100;
    ServerItem ironBars = ServerGetIron(15);
    ironBars.bag = FIRST_BAG_ID;
    ironBars.slot = 10;
    Give(iron, ironBars);
    const auto offerPrice = [this](u32 kind) { Receive(MSG_OFFER_PRICE, kind, 1000); };
    const auto offerSkill = [this](const char* tab, const char* skill) {
        RunOnServer(ServerOpenTutor);
        Click(tab);
        Click(skill);
    };
    const auto offerUpgrade = [this] {
        constexpr u32 upgrade = 30'001, forArmor = 603 << 20, cost = 614 << 20 | 200, profession = 1;
        constexpr char16_t name[] = {0x100 + upgrade, 0};       // displayed as the number
        Receive(MSG_ITEM, upgrade, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, profession, 0, 0, 0, 1, name, 2,
                forArmor, cost);
        Receive(MSG_OFFER_PRICE, VENDOR_UNLOCK_ITEM, 0);
        Receive(MSG_FIRST_LIST, 1, &upgrade);
        Receive(MSG_OFFERED_UPGRADES, VENDOR_UNLOCK_ITEM);
        Click("\"30001");
    };
    const auto offerHero = [this] {
        constexpr u32 hero = 1, profession = 1;
        Receive(MSG_OFFER_PRICE, VENDOR_UNLOCK_HERO, 0);
        Receive(MSG_OFFERED_HEROES, VENDOR_UNLOCK_HERO, 1, hero, profession, 0, 0, 0);
        Click("\"3,000\"");
    };
    const auto offerCape = [&] {
        enum : u32 { PATTERN = 4, NEXT = 2 };
        Receive(MSG_OWN_RANK, GUILD_RANK_LEADER);
        offerPrice(VENDOR_GUILD_CAPE);
        Settle(10);
        Click(FindOnVendorPage(0, {PATTERN, NEXT}));
    };
    const auto offerGuild = [&] {
        Receive(MSG_NO_GUILD);
        offerPrice(VENDOR_GUILD_REGISTER);
        Type(u"Mill Wardens");
        PressKey(EvtKeyTab);
        Type(u"Mill");
    };
    const struct {
        const char* name;
        std::function<void()> open;
        Fund fund;
        u32 price;
        const char* button;
        const char* request;
    } rows[] = {
        {"merchant", [&] { Offer(VENDOR_BUY, blade); }, GOLD, 1000, "\"Buy\"",
         "vendor deal quantities 1, 1000, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"customiser", [&] { offerPrice(VENDOR_CUSTOMIZE); }, GOLD, 1000, "\"Customise\"",
         "vendor deal 4, 1000, [3], 0, []"},
        {"crafter's gold", [&] { Offer(VENDOR_CRAFT, blade); }, GOLD, 50, "\"Craft\"",
         "vendor deal quantities 3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>"},
        {"crafter's materials", [&] { Offer(VENDOR_CRAFT, blade); }, TIMBER_PIECES, 10, "\"Craft\"",
         "vendor deal quantities 3, 50, [12, 13], <2 bytes>, 0, [200], <1 bytes>"},
        {"crafter's skill point", [&] { Offer(VENDOR_CRAFT, staff); }, SKILL_POINTS, 1, "\"Craft\"",
         "vendor deal quantities 3, 200, [12, 100], <2 bytes>, 0, [200], <1 bytes>"},
        {"trader", [&] { OfferQuote(VENDOR_TRADER_BUY); }, GOLD, 1000, "\"Buy\"", "vendor deal 12, 1000, [], 0, [200]"},
        {"skill for the account", [&] { offerSkill("\"Unlock skills", "\"Sweeping Cut"); }, REWARD_POINTS, 1000,
         "\"Unlock\"", "answer 268438667"},
        {"elite skill for the account", [&] { offerSkill("\"Unlock skills", "\"Stand Firm"); }, REWARD_POINTS, 3000,
         "\"Unlock\"", "answer 268438668"},
        {"upgrade for the account", offerUpgrade, REWARD_POINTS, 200, "\"Unlock\"",
         "vendor deal quantities 15, 0, [], <0 bytes>, 0, [30001], <1 bytes>"},
        {"hero", offerHero, REWARD_POINTS, 3000, "\"Unlock\"", "answer 234881025"},
        {"tutor's gold", [&] { offerSkill("\"Learn", "\"Sweeping Cut"); }, GOLD, 50, "\"Learn\"", "answer 167775371"},
        {"tutor's skill point", [&] { offerSkill("\"Learn", "\"Stand Firm"); }, SKILL_POINTS, 1, "\"Learn\"",
         "answer 167775372"},
        {"guild service", [&] { Receive(MSG_OFFER_TWO, VENDOR_GUILD_SERVICE, 1 << 2, 0); }, GOLD, 100'000, "\"Hire\"",
         "buy hall service 100000, 2, []"},
        {"cape", offerCape, GOLD, 1000, "\"Accept\"", "change cape 1000, 135, 132, 63, 1, 7, 12, 0"},
        {"new guild", offerGuild, GOLD, 1000, "\"Accept\"", "found guild 1000, \"Mill Wardens\", \"Mill\""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        for (u32 fund = 0; fund < FUND_COUNT; ++fund)
            SetFund(Fund(fund), fund == TIMBER_PIECES ? 250 : 100'000);
        SetFund(row.fund, row.price - 1);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        row.open();
        TakeAllSent();
        Click(row.button);
        EXPECT_EQ(TakeAllSent(), "");
        SetFund(row.fund, row.price);
        Click(row.button);
        EXPECT_EQ(TakeAllSent(), row.request);
    }
}

// A typed number is replaced by what the player can pay for, and by what fits in a stack or a request.
TEST_F(VendorLimits, NumberOfPiecesIsLimited) {
    const auto offerSale = [this] {
        Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
        Click("Timber");
    };
    const struct {
        const char* name;
        std::function<void()> open;
        Fund fund;
        u32 amount;
        const char16_t* typed;
        const char* button;
        const char* request;
    } rows[] = {
        {"nothing", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 2008, u"0", "\"Buy\"", "vendor deal quantities 1, 8, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"a full stack", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 2008, u"250", "\"Buy\"", "vendor deal quantities 1, 2000, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"more than a stack", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 2008, u"251", "\"Buy\"", "vendor deal quantities 1, 2000, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"all gold", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 80, u"10", "\"Buy\"", "vendor deal quantities 1, 80, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"one gold too few", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 79, u"10", "\"Buy\"", "vendor deal quantities 1, 72, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"ten swords", [&] { Offer(VENDOR_BUY, blade); }, GOLD, 11'000, u"10", "\"Buy\"", "vendor deal quantities 1, 10000, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"eleven swords", [&] { Offer(VENDOR_BUY, blade); }, GOLD, 11'000, u"11", "\"Buy\"", "vendor deal quantities 1, 10000, [], <0 bytes>, 0, [200], <1 bytes>"},
        {"all timber", [&] { Offer(VENDOR_CRAFT, blade); }, TIMBER_PIECES, 30, u"3", "\"Craft\"", "vendor deal quantities 3, 150, [12, 13], <2 bytes>, 0, [200], <1 bytes>"},
        {"one piece of timber too few", [&] { Offer(VENDOR_CRAFT, blade); }, TIMBER_PIECES, 29, u"3", "\"Craft\"", "vendor deal quantities 3, 100, [12, 13], <2 bytes>, 0, [200], <1 bytes>"},
        {"sale of the whole stack", offerSale, TIMBER_PIECES, 249, u"249", "\"Sell\"", "vendor deal quantities 11, 0, [12], <1 bytes>, 996, [], <0 bytes>"},
        {"sale of more than the stack", offerSale, TIMBER_PIECES, 249, u"250", "\"Sell\"", "vendor deal quantities 11, 0, [12], <1 bytes>, 996, [], <0 bytes>"},
        {"sale of more than fits in a byte", offerSale, TIMBER_PIECES, 257, u"256", "\"Sell\"", "vendor deal quantities 11, 0, [12], <1 bytes>, 1000, [], <0 bytes>"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        SetFund(GOLD, 100'000);
        SetFund(row.fund, row.amount);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        row.open();
        Settle();
        TakeAllSent();
        Click(FindQuantityEdit(0));
        Type(row.typed);
        Click(row.button);
        EXPECT_EQ(TakeAllSent(), row.request);
    }
}

// A request has room for 16 stacks, and for a byte with the quantity of each.
TEST_F(VendorLimits, RequestsContainUpTo16Stacks) {
    enum : u32 { TIMBER_LEFTOVER = 99, FIRST_STACK, WANTED = 201 };
    constexpr u32 bag = 50, bagIndex = 2, bagSize = 20, feathersKey = 26;
    const ServerItem feather = {
        .name = 100'949, .info = {ITEM_MODEL_FEATHER, 30, 0, 0, 0, ITEM_STACKS}, .key = feathersKey};
    const ServerItem ironBar = ServerGetIron(1);
    Receive(MSG_BAG, OWN, 1, bagIndex, bag, bagSize, 0);
    Receive(MSG_ITEM_REMOVED, FEATHERS);
    const struct {
        const char* name;
        u32 stackCount, stackSize;                  // of feathers for the collector, or iron for the crafter
        u32 timber;                                 // pieces in one stack; another stack has one piece
        bool isPossible;
    } rows[] = {
        {"16 stacks for a collector", 16, 1, 0, true},
        {"17 stacks for a collector", 17, 1, 0, false},
        {"255 pieces for a collector", 1, 255, 0, true},
        {"256 pieces for a collector", 1, 256, 0, false},
        {"15 stacks of iron and one of timber for a crafter", 15, 1, 4, true},
        {"15 stacks of iron and two of timber for a crafter", 15, 1, 3, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const bool isCrafter = row.timber;
        const auto give = [&](u32 id, ServerItem item, u32 quantity, u32 slot) {
            item.quantity = quantity;
            item.bag = bag;
            item.slot = slot;
            Give(id, item);
        };
        Receive(MSG_BAG_EMPTIED, OWN, bag);
        for (u32 i = 0; i < row.stackCount; ++i)
            give(FIRST_STACK + i, isCrafter ? ironBar : feather, row.stackSize, i);
        give(TIMBER_LEFTOVER, timber, 1, bagSize - 1);
        SetFund(TIMBER_PIECES, row.timber);
        Give(WANTED, feather);
        Receive(MSG_ITEM_QUANTITY, WANTED, row.stackCount * row.stackSize);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Offer(isCrafter ? VENDOR_CRAFT : VENDOR_COLLECT, staff, WANTED);
        Settle();
        TakeAllSent();
        Click(isCrafter ? "\"Craft\"" : "\"Exchange\"");
        EXPECT_EQ(CountSent(REQUEST_VENDOR_DEAL_QUANTITIES), row.isPossible ? 1u : 0u);
        EXPECT_EQ(IsDrawn("too many stacks"), !row.isPossible);
    }
}

}  // namespace
