/*
 * Feeds the client server messages, works its windows with simulated clicks and keys, and compares
 * the text of what it sends with an expected request, where an empty string means that nothing was
 * sent. LimitsTest sets what the player owns; the fixtures derived from it add vendors, items or
 * social windows. Many tests run a table of rows: set the state, open the window, discard with
 * TakeAllSent what opening it sent, then act and compare. Rows of a test share one client, so what
 * a row leaves behind is there for the next, and several tables depend on their order.
 */
#include "Base/Platform/OsClipboard.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CharData.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/TrdCli.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstHero.h"
#include "Item/ItCliContext.h"
#include "Item/ItCliSalvage.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Practice/ArtItems.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Controls/UiCardSelect.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Item/InvSlot.h"

#include <regex>

// Tests the client's requests on both sides of each limit: when players have nothing, exactly enough, one too few or
// one too many. Also tests the requests for the first and the last slot.
//
// When players can do something new, add rows for its limits:
// - something that vendors sell: ServicesCostExactlyTheirPrice, and NumberOfPiecesIsLimited if players choose a number
// - an amount of gold, or a number of pieces, that players type: GoldIsLimitedToWhatThePlayerHasAndCanKeep or
//   PiecesAreLimitedToTheStack
// - slots: FirstAndLastSlotsWork
// - a text that players type: LongTextsAreCutToTheRequest

namespace {

using Action = std::function<void()>;

// Tests in which the player pays. `Stage` is ItemStage or InventoryStage.
template <typename Stage>
class LimitsTest : public Stage {
protected:
    using Stage::OWN, Stage::Query, Stage::Receive, Stage::Stage, Stage::TIMBER;

    // Things with which players pay
    enum Fund { GOLD, STORED_GOLD, SKILL_POINTS, REWARD_POINTS, TIMBER_PIECES, FUND_COUNT };

    // Leaves the player with exactly `amount` of one fund, whatever there was before. Counters
    // take a change, timber takes the new quantity, and gold is first emptied and then filled.
    void SetFund(Fund fund, u32 amount) {
        const auto setCounter = [&](u32 counter) {
            // The message carries the difference in u32, which wraps when the counter has to fall:
            // from 100,000 to 999 it is 2^32 - 99,001, and adding that in 32 bits gives 999.
            Receive(MSG_COUNTER_CHANGED, counter, amount - Query([=] { return CharCliGetCounter(counter); }));
        };
        switch (fund) {
        case GOLD:
            // A loss of ~0u stands for everything the player has. The result is exact only if the
            // loss stops at 0; with wrapping arithmetic the old gold plus one would be left and
            // added to `amount`.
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

class VendorLimits : public LimitsTest<ItemStage> {
protected:
    static constexpr u32 OFFERED = 200;

    // Offers an item. `wanted` is the item that a collector wants for it. Other vendors ignore it.
    void Offer(u32 kind, const ServerItem& item, u32 wanted = 0) {
        // Both ids go in one list, the wanted one first. The item itself is given before the list
        // is sent, so that the list names an item the client already knows.
        const u32 ids[] = {wanted, OFFERED};
        Give(OFFERED, item);
        Receive(MSG_FIRST_LIST, std::size(ids), ids);
        Receive(MSG_OFFER_ITEMS, kind, u"");
    }

    // The 500 is the value from which prices follow: a merchant asks double, 1000, and pays 500.
    // The last number chooses the crafter's recipe; this one takes 50 gold and 10 pieces of
    // timber, among other materials.
    const ServerItem blade = {100'942, {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 500}, 1, 0, 1};
    // Its recipe costs 200 gold and a skill point, and takes timber and iron, which is why the
    // price test also gives the player iron bars.
    const ServerItem staff = {100'943, {ITEM_MODEL_STAFF, ITEM_TYPE_STAFF}, 1, 0, 2};
    static constexpr u32 materialKind = ItemClient::MODIFIER_MATERIAL << 20;        // material 0
    const ServerItem timber = {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}, 1, materialKind};
};

// Each vendor accepts exactly the price, and nothing less. The player receives the last piece while the page is open.
TEST_F(VendorLimits, ServicesCostExactlyTheirPrice) {
    // This is the item 100 in the request for the staff. Without these bars the crafter would
    // refuse for lack of iron, and the row couldn't show that the skill point is what matters.
    constexpr u32 iron = 100;
    ServerItem ironBars = ServerGetIron(15);
    ironBars.bag = FIRST_BAG_ID;
    ironBars.slot = 10;
    Give(iron, ironBars);
    const auto offerPrice = [this](u32 kind) { Receive(MSG_OFFER_PRICE, kind, 1000); };
    // Buying from a trader takes two steps, because the price has to be asked for first. The quote
    // of 1000 is delivered here by hand, and the row's Buy then has to repeat that figure as the
    // price.
    const auto offerQuote = [this] {                // for a batch of timber
        constexpr u32 pieces = 10, gold = 1000, id = OFFERED;
        Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_BUY, ITEM_TYPE_MATERIAL, pieces, 0);
        Give(id, timber);
        Receive(MSG_FIRST_LIST, 1, &id);
        Receive(MSG_SECOND_LIST, 1, &gold);
        Receive(MSG_VENDOR_PRICES, VENDOR_TRADER_BUY);
        Click("Ask the price");
        Receive(MSG_ITEM_PRICE, id, gold);
    };
    // The wanted item 201 is a copy of the player's timber, so the player's item 12 matches it.
    // Its quantity of 5 is the price, and no gold is paid.
    const auto offerReward = [this] {
        constexpr u32 wanted = 201;
        Give(wanted, timber);
        Receive(MSG_ITEM_QUANTITY, wanted, 5);
        Offer(VENDOR_COLLECT, blade, wanted);
    };
    // The tab decides how the player pays: under "Unlock skills" the price is in reward points,
    // under "Learn" in gold and skill points.
    const auto offerSkill = [this](const char* tab, const char* skill) {
        RunOnServer(ServerOpenTutor);
        Click(tab);
        Click(skill);
    };
    const auto offerUpgrade = [this] {
        // The price travels inside the upgrade: the low bits of `cost` hold 200, the same number
        // as in the row. MSG_OFFER_PRICE only says 0.
        constexpr u32 upgrade = 30'001, profession = 1, forArmor = ItemClient::MODIFIER_UPGRADE_KIND << 20,
                      cost = ItemClient::MODIFIER_UNLOCK_COST << 20 | 200;
        // Braces refuse a constant that doesn't fit in char16_t, so the largest upgrade id that
        // compiles here is 65,279, which is 65,535 - 0x100.
        constexpr char16_t name[] = {0x100 + upgrade, 0};       // displayed as the number
        Receive(MSG_ITEM, upgrade, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, profession, 0, 0, 0, 1, name, 2,
                forArmor, cost);
        Receive(MSG_OFFER_PRICE, VENDOR_UNLOCK_ITEM, 0);
        Receive(MSG_FIRST_LIST, 1, &upgrade);
        Receive(MSG_UPGRADES_TO_UNLOCK, VENDOR_UNLOCK_ITEM);
        Click("\"30001");
    };
    const auto offerHero = [this] {
        constexpr u32 hero = 1, profession = 1;
        // Neither message contains the price of 3000. The hero is found by that text on the page,
        // so this click also depends on the price that the client shows.
        Receive(MSG_OFFER_PRICE, VENDOR_UNLOCK_HERO, 0);
        Receive(MSG_HEROES_TO_UNLOCK, VENDOR_UNLOCK_HERO, 1, hero, profession, 0, 0, 0);
        Click("\"3,000\"");
    };
    const auto offerCape = [&] {
        enum : u32 { PATTERN = 4, NEXT = 2 };
        Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
        offerPrice(VENDOR_GUILD_CAPE);
        Settle(10);
        Click(FindOnVendorPage(0, {PATTERN, NEXT}));
    };
    const auto offerGuild = [&] {
        // This takes the player out of the guild for the rest of the test, so its row comes last,
        // after the cape, which is offered to a guild's leader. The typed name and tag must also
        // survive the refused first click, because they aren't typed again.
        Receive(MSG_NO_GUILD);
        offerPrice(VENDOR_GUILD_REGISTER);
        Type(u"Mill Wardens");
        PressKey(EvtKeyTab);
        Type(u"Mill");
    };
    // An answer such as 268438667 is 16 << 24, which is 268,435,456, plus skill 3211. The tutor's
    // 167775371 is 10 << 24 plus the same skill, and 234881025 is 14 << 24 plus hero 1. The hall
    // service is offered as a bit and requested as its index: 1 << 2 becomes 2.
    const struct {
        const char* name;
        Action open;
        Fund fund;
        u32 price;
        const char* button;
        const char* request;                        // an answer is a VendorKind << 24, and a skill or hero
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
        {"trader", offerQuote, GOLD, 1000, "\"Buy\"", "vendor deal 12, 1000, [], 0, [200]"},
        {"trader who buys timber", [&] { Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_SELL, ITEM_TYPE_MATERIAL, 10, 0); },
         TIMBER_PIECES, 10, "Ask the price", "quote 13, 0, 0, [12], 0, []"},
        {"collector", offerReward, TIMBER_PIECES, 5, "\"Exchange\"",
         "vendor deal quantities 2, 0, [12], <1 bytes>, 0, [200], <1 bytes>"},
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
        {"guild service", [&] { Receive(MSG_OFFER_TWO_VALUES, VENDOR_GUILD_SERVICE, 1 << 2, 0); }, GOLD, 100'000,
         "\"Hire\"", "buy hall service 100000, 2, []"},
        {"cape", offerCape, GOLD, 1000, "\"Accept\"", "change cape 1000, 135, 132, 63, 1, 7, 12, 0"},
        {"new guild", offerGuild, GOLD, 1000, "\"Accept\"", "found guild 1000, \"Mill Wardens\", \"Mill\""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        // Fills all funds first, so that the one reduced below is the only one the player can
        // lack. Without this a row could be refused because of what an earlier one left.
        for (u32 fund = 0; fund < FUND_COUNT; ++fund)
            SetFund(Fund(fund), fund == TIMBER_PIECES ? 250 : 100'000);
        // The page is opened while one piece is missing and stays open when that piece arrives.
        // The second click therefore shows that the page follows the player's funds instead of
        // keeping the state from when it was opened.
        SetFund(row.fund, row.price - 1);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        row.open();
        // Opening a page can send requests of its own, such as the question for the trader's
        // price, which must not be mistaken for the result of the click.
        TakeAllSent();
        Click(row.button);
        EXPECT_EQ(TakeAllSent(), "");
        SetFund(row.fund, row.price);
        Click(row.button);
        EXPECT_EQ(TakeAllSent(), row.request);
    }
}

// A typed number is replaced by what the player can pay for, and by what fits in a stack or a request. A piece of
// timber costs 8 gold, and players get 4 for it. A sword costs 1000 gold, or 50 gold and 10 pieces of timber.
TEST_F(VendorLimits, NumberOfPiecesIsLimited) {
    // Sells from the player's stack of timber: 249 pieces bring 249 * 4 = 996 gold. From a stack
    // of 257, a typed 256 is cut to 250, for 1000 gold, so the limit is that of a full stack and
    // not the 255 that a byte could hold.
    const auto offerSale = [this] {
        Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
        Click("Timber");
    };
    // 2008 gold would pay for 251 pieces at 8, so in the rows with that amount the stack is the
    // limit: 250 * 8 = 2000. With 79 gold, 79 / 8 gives 9 pieces for 72. A typed 0 becomes 1.
    // 11,000 gold pays for eleven swords, yet only ten are requested. With 29 pieces of timber at
    // 10 for each sword, two can be crafted, for 100 gold.
    const struct {
        const char* name;
        Action open;
        Fund fund;
        u32 amount;
        const char16_t* typed;
        const char* button;
        const char* deal;                           // the beginning of the request: type, price, and the rest
    } rows[] = {
        {"nothing", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 2008, u"0", "\"Buy\"", "1, 8, ["},
        {"a full stack", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 2008, u"250", "\"Buy\"", "1, 2000, ["},
        {"more than a stack", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 2008, u"251", "\"Buy\"", "1, 2000, ["},
        {"all gold", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 80, u"10", "\"Buy\"", "1, 80, ["},
        {"one gold too few", [&] { Offer(VENDOR_BUY, timber); }, GOLD, 79, u"10", "\"Buy\"", "1, 72, ["},
        {"ten swords", [&] { Offer(VENDOR_BUY, blade); }, GOLD, 11'000, u"10", "\"Buy\"", "1, 10000, ["},
        {"eleven swords", [&] { Offer(VENDOR_BUY, blade); }, GOLD, 11'000, u"11", "\"Buy\"", "1, 10000, ["},
        {"all timber", [&] { Offer(VENDOR_CRAFT, blade); }, TIMBER_PIECES, 30, u"3", "\"Craft\"", "3, 150, ["},
        {"one piece of timber too few", [&] { Offer(VENDOR_CRAFT, blade); }, TIMBER_PIECES, 29, u"3", "\"Craft\"",
         "3, 100, ["},
        {"sale of the whole stack", offerSale, TIMBER_PIECES, 249, u"249", "\"Sell\"",
         "11, 0, [12], <1 bytes>, 996, ["},
        {"sale of more than the stack", offerSale, TIMBER_PIECES, 249, u"250", "\"Sell\"",
         "11, 0, [12], <1 bytes>, 996, ["},
        {"sale of more than fits in a byte", offerSale, TIMBER_PIECES, 257, u"256", "\"Sell\"",
         "11, 0, [12], <1 bytes>, 1000, ["},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        // Gold is plentiful unless the row limits it. The order matters: for rows whose fund is
        // GOLD, the second call replaces the first.
        SetFund(GOLD, 100'000);
        SetFund(row.fund, row.amount);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        row.open();
        Settle();
        TakeAllSent();
        Click(FindQuantityEdit(0));
        Type(row.typed);
        Click(row.button);
        const std::string sent = TakeAllSent();
        // The price shows how many pieces were taken, as the quantities themselves are printed
        // only as a count of bytes.
        EXPECT_TRUE(sent.starts_with("vendor deal quantities " + std::string(row.deal))) << sent;
    }
}

TEST_F(VendorLimits, PastedNumberKeepsAllDigits) {
    SetFund(GOLD, 100'000);
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Offer(VENDOR_BUY, timber);
    Settle();
    Click(FindQuantityEdit(0));
    // The comma in the clipboard has to be dropped and both digits kept: 10 pieces at 8 gold make
    // 80. If the text were cut at the comma, the price would be 8.
    net.Do([] { OsClipboardSetText(u"1,0"); });
    net.Window().KeyDown(EvtKeyControl);
    // Relies on the key codes of the letters following one another as in ASCII. Control has to be
    // down during the whole press, or this wouldn't be the shortcut for pasting.
    PressKey(EvtKeyA + 'V' - 'A');
    net.Window().KeyUp(EvtKeyControl);
    TakeAllSent();
    Click("\"Buy\"");
    const std::string sent = TakeAllSent();
    EXPECT_TRUE(sent.starts_with("vendor deal quantities 1, 80, [")) << sent;
}

// A request has room for 16 stacks, and for a byte with the quantity of each.
TEST_F(VendorLimits, RequestsContainUpTo16Stacks) {
    // The ids of a row's stacks run from 100 to at most 116, so they stay clear of the leftover at
    // 99, the offered item at 200 and the wanted one at 201.
    enum : u32 { TIMBER_LEFTOVER = 99, FIRST_STACK, WANTED = 201 };
    constexpr u32 bag = 50, bagIndex = 2, bagSize = 20, feathersKey = 26;
    const ServerItem feather = {
        .name = 100'949, .info = {ITEM_MODEL_FEATHER, 30, 0, 0, 0, ITEM_STACKS}, .key = feathersKey};
    const ServerItem ironBar = ServerGetIron(1);
    Receive(MSG_BAG, OWN, 1, bagIndex, bag, bagSize, 0);
    // The feathers that the stage provides would also match what the collector wants, and the rows
    // count stacks exactly.
    Receive(MSG_ITEM_REMOVED, FEATHERS);
    // For the crafter, the staff takes 15 bars of iron and 4 pieces of timber. With 4 pieces in
    // one stack that makes 15 + 1 = 16 stacks. With 3, the fourth has to come from the leftover
    // piece, and 15 + 2 = 17 stacks no longer fit. For the collector, 256 pieces in one stack fail
    // although the stack is the only one, because the quantity has to fit in a byte.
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
        // Only the crafter's rows need timber, so a row with 0 pieces is one for the collector.
        const bool isCrafter = row.timber;
        const auto give = [&](u32 id, ServerItem item, u32 quantity, u32 slot) {
            item.quantity = quantity;
            item.bag = bag;
            item.slot = slot;
            Give(id, item);
        };
        // Removes the stacks of the previous row. If they stayed, they could supply pieces too,
        // and the number of stacks in the request would no longer be the row's.
        Receive(MSG_BAG_EMPTIED, OWN, bag);
        for (u32 i = 0; i < row.stackCount; ++i)
            give(FIRST_STACK + i, isCrafter ? ironBar : feather, row.stackSize, i);
        // The leftover takes the last slot, 19. The other stacks begin at slot 0 and reach slot 16
        // at most, so the two never meet.
        give(TIMBER_LEFTOVER, timber, 1, bagSize - 1);
        SetFund(TIMBER_PIECES, row.timber);
        Give(WANTED, feather);
        // The collector wants exactly as many pieces as the row's stacks hold together, so none of
        // them can be left out of the request.
        Receive(MSG_ITEM_QUANTITY, WANTED, row.stackCount * row.stackSize);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Offer(isCrafter ? VENDOR_CRAFT : VENDOR_COLLECT, staff, WANTED);
        Settle();
        TakeAllSent();
        Click(isCrafter ? "\"Craft\"" : "\"Exchange\"");
        // Exactly one of two things has to happen: the request goes out, or the page says that
        // there are too many stacks.
        EXPECT_EQ(CountSent(REQUEST_VENDOR_DEAL_QUANTITIES), row.isPossible ? 1u : 0u);
        EXPECT_EQ(IsDrawn("too many stacks"), !row.isPossible);
    }
}

// Limits of the windows for items, in a combat instance, where items can also be dropped.
class ItemLimits : public LimitsTest<InventoryStage> {
protected:
    static constexpr u32 BOB = 7;
    enum : u32 { CART = 8 };                        // the player's offer in the trade window
    enum : u32 { STACK = 100, STACK_SLOT = 10, FREE_SLOT = 18 };    // an item, its slot in the first bag, and another

    // Bob is made known here, as a player on the map, because StartTrade names him as the partner.
    ItemLimits() : LimitsTest(SERVER_MEADOW) {
        Receive(MSG_PLAYER_NAME, BOB, u"Bob Barter");
        Receive(MSG_PLAYER, BOB, 70, 0, 0, 0, 0, u"Bob Barter");
    }
    void GiveStack(u32 pieces) {                    // of timber
        // Removing the old stack first makes Give create the item anew, in its original slot and
        // with the new size, whatever the last row did with it.
        Receive(MSG_ITEM_REMOVED, STACK);
        Give(STACK, {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}, pieces, 0, ITEM_NO_RECIPE,
                     FIRST_BAG_ID, STACK_SLOT});
    }
    void ClickInStorage(const char* button) {
        Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1);
        Click(button);
    }
    void StartTrade() {
        // Ends a trade that may still be open from an earlier row, so that each call starts with
        // an empty offer.
        Receive(MSG_TRADE_ENDED, 0);
        Receive(MSG_TRADE_STARTED, 0, BOB);
        Settle();
    }

    // Opens the question how many pieces to move.
    const Action split = [this] {
        // Shift has to stay down until the item is dropped. A drag without it, as in
        // FirstAndLastSlotsWork, moves the item without a question.
        net.Window().KeyDown(EvtKeyShift);
        Drag(FindSlot(STACK_SLOT), FindSlot(FREE_SLOT));
        net.Window().KeyUp(EvtKeyShift);
    };

    // These open the edit boxes for an amount of gold.
    const Action deposit = [this] { ClickInStorage("Deposit gold"); };
    const Action withdraw = [this] { ClickInStorage("Withdraw gold"); };
    const Action drop = [this] {
        constexpr u32 coin = 0;
        // The qualifier is needed: the plain name GOLD would find the Fund of LimitsTest, which
        // hides the child id of the same name in InventoryStage.
        DropOnGround(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, InventoryStage::GOLD, coin}));
    };
    const Action trade = [this] {
        constexpr u32 goldEdit = 10;
        StartTrade();
        Click(FindFrame(GM_WINDOW_TRADE, {goldEdit, 0}));
    };
};

// Digits that would make the amount too large are ignored: with 998 gold, typing "999" results in 99.
TEST_F(ItemLimits, GoldIsLimitedToWhatThePlayerHasAndCanKeep) {
    // The request names the gold carried and stored afterwards, so a deposit of 99 from 998 gives
    // 899, 99. Both boxes count together: with 1000 gold, after a typed 1 the platinum would make
    // 1001 and is ignored. The limits are 100,000 carried and 1,000,000 stored. Of 101 platinum,
    // 10 is accepted and the last digit ignored, which leaves 10000. With room for 500, a typed
    // 501 becomes 50, hence 99550.
    const struct {
        const char* name;
        Action open;
        const char* button;
        u32 carried, stored;
        const char16_t *gold, *platinum;            // typed; null if the game doesn't ask how much
        const char* request;
    } rows[] = {
        {"no gold to deposit", deposit, "\"Deposit\"", 0, 500, nullptr, nullptr, ""},
        {"1 gold is deposited without a question", deposit, "\"Deposit\"", 1, 0, nullptr, nullptr, "store gold 0, 1"},
        {"deposit of all 2 gold", deposit, "\"Deposit\"", 2, 0, u"2", u"", "store gold 0, 2"},
        {"deposit of all 999 gold", deposit, "\"Deposit\"", 999, 0, u"999", u"", "store gold 0, 999"},
        {"deposit of 999 from 998 gold", deposit, "\"Deposit\"", 998, 0, u"999", u"", "store gold 899, 99"},
        {"deposit of 1 platinum from 999 gold", deposit, "\"Deposit\"", 999, 0, u"1", u"1", "store gold 998, 1"},
        {"deposit of 1 platinum from 1000 gold", deposit, "\"Deposit\"", 1000, 0, u"", u"1", "store gold 0, 1000"},
        {"deposit of 1001 from 1000 gold", deposit, "\"Deposit\"", 1000, 0, u"1", u"1", "store gold 999, 1"},
        {"deposit of 1001 from 1001 gold", deposit, "\"Deposit\"", 1001, 0, u"1", u"1", "store gold 0, 1001"},
        {"the storage has room for 1 gold", deposit, "\"Deposit\"", 500, 999'999, nullptr, nullptr,
         "store gold 499, 1000000"},
        {"the storage is full", deposit, "\"Deposit\"", 500, 1'000'000, nullptr, nullptr, ""},
        {"the storage has more than its limit", deposit, "\"Deposit\"", 500, 2'000'000, nullptr, nullptr, ""},
        {"no stored gold", withdraw, "\"Withdraw\"", 500, 0, nullptr, nullptr, ""},
        {"withdrawal of all 100,000 gold", withdraw, "\"Withdraw\"", 0, 100'000, u"", u"100", "store gold 100000, 0"},
        {"withdrawal of 101 platinum", withdraw, "\"Withdraw\"", 0, 200'000, u"", u"101", "store gold 10000, 190000"},
        {"the player can carry 1 more gold", withdraw, "\"Withdraw\"", 99'999, 500, nullptr, nullptr,
         "store gold 100000, 499"},
        {"the player can't carry more gold", withdraw, "\"Withdraw\"", 100'000, 500, nullptr, nullptr, ""},
        {"the player carries more than the limit", withdraw, "\"Withdraw\"", 200'000, 500, nullptr, nullptr, ""},
        {"withdrawal of 501 gold with room for 500", withdraw, "\"Withdraw\"", 99'500, 2000, u"501", u"",
         "store gold 99550, 1950"},
        {"no gold to drop", drop, "\"Drop\"", 0, 500, nullptr, nullptr, ""},
        {"1 gold is dropped without a question", drop, "\"Drop\"", 1, 500, nullptr, nullptr, "drop gold 1"},
        {"drop of all 2 gold", drop, "\"Drop\"", 2, 500, u"2", u"", "drop gold 2"},
        {"drop of 3 from 2 gold", drop, "\"Drop\"", 2, 500, u"3", u"", ""},
        {"offer of nothing", trade, "Submit offer", 1000, 500, u"", u"", "submit trade offer 0"},
        {"offer of 1 platinum from 1000 gold", trade, "Submit offer", 1000, 500, u"", u"1", "submit trade offer 1000"},
        {"offer of 1 platinum from 999 gold", trade, "Submit offer", 999, 500, u"", u"1", "submit trade offer 0"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        SetFund(GOLD, row.carried);
        SetFund(STORED_GOLD, row.stored);
        Settle();
        TakeAllSent();
        row.open();
        // No question appears when only one piece can be moved, or none. With one piece, opening
        // the row has already sent the request; with none, nothing may be sent at all.
        EXPECT_EQ(IsDrawn(row.button), row.gold != nullptr);
        if (row.gold) {
            Type(row.gold);
            PressKey(EvtKeyTab);
            // The gold was typed first, so when the sum of both is too large, it is the platinum
            // that is ignored.
            Type(row.platinum);
            Click(row.button);
        }
        EXPECT_EQ(TakeAllSent(), row.request);
        net.Do([] { GmViewCloseWindow(GM_WINDOW_STORAGE); });
    }
}

// The player loses a piece of gold after typing the amount.
TEST_F(ItemLimits, TypedGoldFallsWithThePlayersGold) {
    // One platinum is all of the 1000 gold, and after the loss only 999 may be requested. The
    // trade has to stay the last row, because the lines after the loop need its submitted offer.
    const struct { Action open; const char *button, *request; } rows[] = {
        {deposit, "\"Deposit\"", "store gold 0, 999"},
        {drop, "\"Drop\"", "drop gold 999"},
        {trade, "Submit offer", "submit trade offer 999"},
    };
    for (const auto& [open, button, request] : rows) {
        SetFund(GOLD, 1000);
        SetFund(STORED_GOLD, 0);
        open();
        // Skips the box for gold, so the 1 goes into the one for platinum.
        PressKey(EvtKeyTab);
        Type(u"1");
        Receive(MSG_GOLD_LOST, OWN, 1);
        TakeAllSent();
        Click(button);
        EXPECT_EQ(TakeAllSent(), request);
        net.Do([] { GmViewCloseWindow(GM_WINDOW_STORAGE); });
    }
    // After the submitted offer of 999 is answered, another loss leaves 998 gold, and the client
    // has to withdraw the offer without a click.
    Receive(MSG_TRADE_ANSWER, 0);
    Receive(MSG_GOLD_LOST, OWN, 1);
    EXPECT_EQ(TakeAllSent(), "retract trade offer") << "the player no longer has the submitted gold";
}

// Digits that would make the number larger than the stack are ignored: with 250 pieces, typing "251" results in 25.
TEST_F(ItemLimits, PiecesAreLimitedToTheStack) {
    const Action dropStack = [this] { DropOnGround(FindSlot(STACK_SLOT)); };
    const Action offerStack = [this] {
        StartTrade();
        Drag(FindSlot(STACK_SLOT), FindFrame(GM_WINDOW_TRADE, {CART, 0}));
    };
    // Two limits act in different ways. A digit that exceeds the stack is ignored: 251 of 250
    // becomes 25. With 300 pieces, 256 is within the stack, but the request carries 255 at most,
    // so the number is lowered to 255 and not cut to 25. Splitting off the whole stack becomes a
    // plain move, and 0 sends nothing.
    const struct {
        const char* name;
        Action open;
        const char* button;
        u32 stack;
        const char16_t* typed;                      // null if the game doesn't ask how many
        const char* request;
    } rows[] = {
        {"a single piece is moved", split, "\"Move\"", 1, nullptr, "move item 100, 1, 18"},
        {"split of no pieces", split, "\"Move\"", 250, u"0", ""},
        {"split of all pieces but one", split, "\"Move\"", 250, u"249", "split stack 100, 249, 1, 18"},
        {"split of a full stack", split, "\"Move\"", 250, u"250", "move item 100, 1, 18"},
        {"split of more than the stack", split, "\"Move\"", 250, u"251", "split stack 100, 25, 1, 18"},
        {"a single piece is dropped", dropStack, "\"Drop\"", 1, nullptr, "drop item 100, 1"},
        {"drop of no pieces", dropStack, "\"Drop\"", 250, u"0", ""},
        {"drop of a full stack", dropStack, "\"Drop\"", 250, u"250", "drop item 100, 250"},
        {"drop of more than the stack", dropStack, "\"Drop\"", 250, u"251", "drop item 100, 25"},
        {"drop of 255 pieces", dropStack, "\"Drop\"", 300, u"255", "drop item 100, 255"},
        {"drop of 256 pieces", dropStack, "\"Drop\"", 300, u"256", "drop item 100, 255"},
        {"a single piece is offered", offerStack, "\"Offer\"", 1, nullptr, "add trade item 100, 1"},
        {"offer of no pieces", offerStack, "\"Offer\"", 250, u"0", ""},
        {"offer of a full stack", offerStack, "\"Offer\"", 250, u"250", "add trade item 100, 250"},
        {"offer of more than the stack", offerStack, "\"Offer\"", 250, u"251", "add trade item 100, 25"},
        {"offer of 255 pieces", offerStack, "\"Offer\"", 300, u"255", "add trade item 100, 255"},
        {"offer of 256 pieces", offerStack, "\"Offer\"", 300, u"256", "add trade item 100, 255"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        GiveStack(row.stack);
        TakeAllSent();
        row.open();
        EXPECT_EQ(IsDrawn(row.button), row.typed != nullptr);
        if (row.typed) {
            Type(row.typed);
            Click(row.button);
        }
        EXPECT_EQ(TakeAllSent(), row.request);
    }
}

// The arrows next to a number change it by 1. The ones for platinum change it by 1000.
TEST_F(ItemLimits, ArrowsStopAtTheLimits) {
    enum : u32 { SPINNER = 2, GOLD_EDIT = 1, GOLD_SPINNER = 4, PLATINUM_SPINNER = 5 };      // child ids
    // The question for pieces starts at 1: one step down leaves 1, one up gives 2, and three up
    // stop at the stack's 3. Gold starts at 0. Two steps of platinum would make 2000 and stop at
    // all the gold, 1250, and not at the last full platinum, 1000.
    const struct {
        const char* name;
        Action open;
        u32 question, spinner;
        s32 steps;
        const char *button, *request;
    } rows[] = {
        {"one piece", split, GM_CHILD_MOVE_SOME, SPINNER, -1, "\"Move\"", "split stack 100, 1, 1, 18"},
        {"two of three pieces", split, GM_CHILD_MOVE_SOME, SPINNER, 1, "\"Move\"", "split stack 100, 2, 1, 18"},
        {"all three pieces", split, GM_CHILD_MOVE_SOME, SPINNER, 3, "\"Move\"", "move item 100, 1, 18"},
        {"no gold", drop, GM_CHILD_DROP_GOLD, GOLD_SPINNER, -1, "\"Drop\"", ""},
        {"2 gold", drop, GM_CHILD_DROP_GOLD, GOLD_SPINNER, 2, "\"Drop\"", "drop gold 2"},
        {"no platinum", drop, GM_CHILD_DROP_GOLD, PLATINUM_SPINNER, -1, "\"Drop\"", ""},
        {"all gold", drop, GM_CHILD_DROP_GOLD, PLATINUM_SPINNER, 2, "\"Drop\"", "drop gold 1250"},
    };
    GiveStack(3);
    for (const auto& row : rows) {
        SetFund(GOLD, 1250);
        row.open();
        const HFrame question = GetChild(row.question);
        const bool isGold = row.question == GM_CHILD_DROP_GOLD;
        // The spinners for gold sit one level deeper, inside the control for the amount, while the
        // one for pieces is a direct child of the question.
        const HFrame spinner =
            Query([&] { return FrameGetChild(isGold ? FrameGetChild(question, GOLD_EDIT) : question, row.spinner); });
        const Vec2 centre = GetCentre(spinner);
        // A quarter of the height away from the centre is the middle of the upper or lower half,
        // where the two arrows are. Positive steps add the offset, as y grows upwards here.
        const f32 arrowOffset = GetGeometry(spinner).size.height / 4;
        for (s32 i = 0; i < std::abs(row.steps); ++i) {
            AdvanceTime(500);
            net.Window().Click(centre.x, row.steps > 0 ? centre.y + arrowOffset : centre.y - arrowOffset);
        }
        TakeAllSent();
        Click(row.button);
        EXPECT_EQ(TakeAllSent(), row.request) << row.name;
    }
}

// The keys F1 to F4 select weapon sets.
TEST_F(ItemLimits, FirstAndLastSlotsWork) {
    // Calls the view's key handler directly with the game's own key, so the test doesn't depend on
    // which key of the keyboard is bound to it.
    const auto cycle = [this](u32 modifiers) {
        net.Do([=] { GmViewOnKeyDown({.code = GM_KEY_NEXT_WEAPON_SET, .modifiers = modifiers}); });
    };
    // The rows for weapon sets build on each other. F4 selects set 3, the next one wraps round to
    // 0, and the previous one from there is 3 again. Later, with set 0 selected and the second set
    // hidden, the next is 2, and F2 for the hidden set sends nothing. Moving a row changes what
    // the following ones must expect.
    const struct {
        const char* name;
        Action act;
        const char* request;
    } rows[] = {
        {"last slot of the backpack", [&] { Drag(FindSlot(2), FindSlot(19)); }, "move item 10, 1, 19"},
        {"first slot of the backpack", [&] { Drag(FindSlot(3), FindSlot(0)); }, "move item 11, 1, 0"},
        {"last bag", [&] { Drag(FindBag(1), FindBag(4)); }, "swap bags 1, 4"},
        {"last weapon set", [&] { PressKey(EvtKeyF1 + 3); }, "weapon set 3"},
        {"weapon set after the last one", [&] { cycle(0); }, "weapon set 0"},
        {"weapon set before the first one", [&] { cycle(EvtModShift); }, "weapon set 3"},
        {"first weapon set", [&] { PressKey(EvtKeyF1); }, "weapon set 0"},
        {"weapon set after a hidden one", [&] { Click("Use set 2"); cycle(0); }, "weapon set 2"},
        {"hidden weapon set", [&] { PressKey(EvtKeyF1 + 1); }, ""},
    };
    // The row that hides a weapon set clicks on "Use set 2", so this window has to be open before
    // the loop starts.
    OpenWindow(GM_WINDOW_EQUIP_SETS);
    TakeAllSent();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        row.act();
        EXPECT_EQ(TakeAllSent(), row.request);
        Settle();
    }
}

// The last bag is only for equipment.
TEST_F(ItemLimits, EquipmentInTheLastBagCanBeUsed) {
    enum : u32 { PACK = 100, BLADE, WANTED, REWARD };
    constexpr u32 packId = 50, slotCount = 5, lastSlot = slotCount - 1;
    ServerItem blade = {100'942, {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 500}};
    blade.key = 5000;                               // the collector's item has the same key
    Give(WANTED, blade);
    Give(REWARD, {100'943, {ITEM_MODEL_STAFF, ITEM_TYPE_STAFF}});
    // With the first bag empty and the gem gone, the blade in the last bag is what the vendors'
    // pages have to find. Otherwise they could pick another item, and the test would say nothing
    // about this bag.
    Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID);
    Receive(MSG_ITEM_REMOVED, GEM);
    Give(PACK, {100'946, {ITEM_MODEL_POUCH, ITEM_TYPE_CONTAINER}});
    Receive(MSG_BAG, OWN, 1, BAG_EQUIPMENT_PACK, packId, slotCount, PACK);
    // The blade sits in the last slot, 4, of the last bag, so the test covers the far end of both.
    blade.bag = packId;
    blade.slot = lastSlot;
    Give(BLADE, blade);

    Click(FindBag(BAG_EQUIPMENT_PACK));
    StartTrade();
    TakeAllSent();
    Drag(FindSlot(lastSlot, BAG_EQUIPMENT_PACK), FindFrame(GM_WINDOW_TRADE, {CART, 0}));
    EXPECT_EQ(TakeAllSent(), "add trade item 101, 1");
    Receive(MSG_TRADE_ENDED, 0);

    // The trade has ended before this, and the blade, id 101, is still the player's. It is sold
    // for its value of 500.
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
    TakeAllSent();
    Click("\"Sell\"");
    EXPECT_EQ(TakeAllSent(), "vendor deal 11, 0, [101], 500, []");

    // The exchange names 101 again, this time as payment for 103. The collector's item has another
    // id, 102, so the blade is matched by what it is and not by its id.
    const u32 offer[] = {WANTED, REWARD};
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_FIRST_LIST, std::size(offer), offer);
    Receive(MSG_OFFER_ITEMS, VENDOR_COLLECT, u"");
    TakeAllSent();
    Click("\"Exchange\"");
    EXPECT_EQ(TakeAllSent(), "vendor deal 2, 0, [101], 0, [103]");
}

// Some books are devices that read items. When an item is dropped on one, it lists the pages that the item can fill.
TEST_F(ItemLimits, ItemsCanFillFirstAndLastPageOfADevice) {
    enum : u32 { SLOT = 14, ITEM = 100, DEVICE = 200 };
    constexpr u32 smallDevice = 3, largeDevice = 12, bookKind = ItemClient::MODIFIER_BOOK_KIND << 20;
    constexpr u32 pageName = 100'944;               // "Red Buckler"
    // `key` identifies an item that fills the page.
    const struct { u32 kind, page, key; } rows[] = {{smallDevice, 0, 477}, {largeDevice, 8, 27978}};
    // Each row gets a book of its own, because the id is raised before use: 201 for the small
    // device and 202 for the large one. The device's kind is stored above the low 8 bits of the
    // modifier.
    for (u32 device = DEVICE; const auto& [kind, page, key] : rows) {
        Give(ITEM, {100'949, {ITEM_MODEL_FEATHER}, 1, 0, ITEM_NO_RECIPE, FIRST_BAG_ID, SLOT, 0, key});
        Give(++device, {100'945, {ITEM_MODEL_BOOK, ITEM_TYPE_BOOK}, 1, bookKind | kind << 8});
        Receive(MSG_BOOK_PAGE, kind, page, ServerEncoded(pageName).c_str(), u"", u"", u"");
        Receive(MSG_BOOK_OPENED, device, 0);
        // The target is looked up before the item is picked up. Moving and releasing are separate
        // steps, so that the window can react to the item above it before the item is dropped.
        const Vec2 target = FindText("Drop something here");
        PickUp(FindSlot(SLOT));
        net.Window().Move(target.x, target.y);
        Settle(1);
        net.Window().Release();
        TakeAllSent();
        Click("Red Buckler");
        EXPECT_EQ(TakeAllSent(), StrFormat("add to book %u, 100, %u", device, page));
    }
}

// The account owns up to 4 panes through its campaigns, and can buy up to 9. The keeper may offer another one.
TEST_F(ItemLimits, ItemsCanBeStoredUpToTheLastOwnedPane) {
    constexpr u32 storageType = 4, firstPane = 8, boughtPanes = 100, withMaterials = 1, withExtraPane = 3, tabs = 0;
    // Adds panes 2 to 13, so the client has bags for all 14 that a row can reach. What limits a
    // row is then the account and not a missing bag.
    for (u32 pane = 2; pane < 14; ++pane)           // the practice server has two
        Receive(MSG_BAG, OWN, storageType, BAG_STORAGE + pane, firstPane + pane, 25, 0);
    // An account without campaigns still has one pane, and four campaigns give 4. Bought panes add
    // to them, 4 + 9 = 13, and a tenth bought one changes nothing. The keeper's extra pane comes
    // on top, which makes 5 with none bought and 14 with nine.
    const struct {
        u32 campaigns, bought, service, paneCount;
    } rows[] = {
        {0, 0, withMaterials, 1},      {0x2, 0, withMaterials, 2},   {0x1E, 0, withMaterials, 4},
        {0x1E, 0, withExtraPane, 5},   {0x1E, 1, withMaterials, 5},  {0x1E, 9, withMaterials, 13},
        {0x1E, 10, withMaterials, 13}, {0x1E, 9, withExtraPane, 14},
    };
    for (const auto& [campaigns, bought, service, paneCount] : rows) {
        Receive(MSG_CAMPAIGNS, campaigns, campaigns, 0, 0);
        Receive(MSG_ACCOUNT_FEATURE, boughtPanes, bought, 0);
        Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, service);
        Settle();
        TakeAllSent();
        const HFrame slot = FindSlot(0);
        // Panes count from 0, so tab `paneCount` is the first one that the account lacks. It is
        // tried first, while the item is still in its slot.
        Drag(slot, FindFrame(GM_WINDOW_STORAGE, {tabs, paneCount}));
        EXPECT_EQ(TakeAllSent(), "") << paneCount;
        Drag(slot, FindFrame(GM_WINDOW_STORAGE, {tabs, paneCount - 1}));
        EXPECT_EQ(TakeAllSent(), StrFormat("move item 8, %u, 255", firstPane + paneCount - 1));
        // Puts the item back in slot 0 of the first bag, where FindSlot(0) of the next row has to
        // find it.
        Receive(MSG_ITEM_MOVED, OWN, STAFF, FIRST_BAG_ID, 0);
        net.Do([] { GmViewCloseWindow(GM_WINDOW_STORAGE); });
    }
}

TEST_F(ItemLimits, BoughtSexChangeCanBeUsedOnce) {
    constexpr u32 sexChanges = 102, boughtCount = 1;                // a feature of the account
    enum : u32 { APPLY = 0, OTHER_SEX = 12 };                       // child ids
    // The used-up change comes first. It leads to a notice with "OK" instead of the question with
    // "Yes", and no request goes out. With the same purchase unused, the question has to send
    // exactly one.
    for (const u32 usedCount : {1, 0}) {
        Receive(MSG_ACCOUNT_FEATURE, sexChanges, boughtCount, usedCount);
        OpenWindow(GM_WINDOW_HAIR_STYLE);
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {OTHER_SEX}));
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
        TakeAllSent();
        Click(usedCount ? "\"OK\"" : "\"Yes\"");
        EXPECT_EQ(CountSent(REQUEST_CHANGE_HAIR_STYLE), usedCount ? 0u : 1u);
        net.Do([] { GmViewCloseWindow(GM_WINDOW_HAIR_STYLE); });
    }
}

TEST_F(ItemLimits, MercenariesNeedABoughtSlot) {
    constexpr u32 mercenaries = 119, heroInFirstSlot = 28;          // a feature of the account, and a hero
    enum : u32 { ENLIST = 2, SLOTS = 7 };                           // child ids
    // Tries no slot, the first and the eighth. With 8 slots, the last one belongs to hero 28 + 8 -
    // 1 = 35.
    for (const u32 slotCount : {0, 1, 8}) {
        Receive(MSG_ACCOUNT_FEATURE, mercenaries, slotCount, 0);
        OpenWindow(GM_WINDOW_MERCENARIES);
        const HFrame slots = FindFrame(GM_WINDOW_MERCENARIES, {SLOTS});
        if (slotCount) {
            const HFrame lastSlot =
                Query([=] { return HFrame(FrameSendMessage(slots, STYLIST_OPTIONS_GET_TILE, slotCount - 1)); });
            // Brings the tile into view first, because a click on a tile that is scrolled out of
            // the list would miss it.
            net.Do([=] { CtlViewFollow(lastSlot); });
            Settle();
            Click(lastSlot);
        }
        TakeAllSent();
        Click(FindFrame(GM_WINDOW_MERCENARIES, {ENLIST}));
        EXPECT_EQ(TakeAllSent(), slotCount ? StrFormat("set mercenary %u, 1", heroInFirstSlot + slotCount - 1) : "");
    }
}

TEST_F(ItemLimits, EveryPartOfAnItemCanBeSalvaged) {
    enum : u32 { KIT = 100, AXE, FIRST_PART, SALVAGE_BUTTON = 2 };
    constexpr u32 kitKind = ItemClient::MODIFIER_KIT_KIND << 20 | KIT_SALVAGE << 8,
                  parts[] = {FIRST_PART, FIRST_PART + 1, FIRST_PART + 2};
    constexpr struct { u32 name; const char* text; } names[] = {
        {100'943, "Staff of Still Water"}, {100'944, "Red Buckler"}, {100'958, "Keen Edge"}};
    Give(KIT, {100'945, {ITEM_MODEL_KIT, ITEM_TYPE_KIT}, 1, kitKind, ITEM_NO_RECIPE, FIRST_BAG_ID, 10});
    Give(AXE, {100'942, {ITEM_MODEL_SWORD, ITEM_TYPE_AXE, 0, 0, 5, ITEM_PREFIX}, 1, 0, 1, FIRST_BAG_ID, 11});
    for (u32 i = 0; i < std::size(parts); ++i)
        Give(parts[i], {names[i].name, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
    // The request names the position of the part, 0 to 2, and not its item id, 102 to 104. Each
    // part is chosen from an offer of its own, so every pass starts the salvage again.
    for (u32 i = 0; i < std::size(parts); ++i) {
        net.Do([] { ItCliStartSalvage(KIT, AXE); });
        TakeAllSent();
        Receive(MSG_SALVAGE_OFFER, OWN, AXE, std::size(parts), parts);
        Click(names[i].text);
        Click(FindFrame(GM_WINDOW_SALVAGE, {SALVAGE_BUTTON}));
        EXPECT_TRUE(TakeAllSent().starts_with(StrFormat("salvage component %u", i))) << i;
    }
}

// A mix has four slots. Each dye of a stack can only be in one of them.
TEST_F(ItemLimits, EachDyeIsUsedOnce) {
    enum : u32 { APPLY = 0, DYES = 2, BLUE = 100, BLUE_SLOT = 10, RED_SLOT = 3 };
    const std::string requests[] = {"dye item 4, [100, 11]", "dye item 4, [100, 100, 11]",
                                    "dye item 4, [100, 100, 100, 11]"};
    // Three drags of the same stack are tried whatever its size. With one piece only one of them
    // may count, so the request has a single 100 and then the red dye, 11, from the fourth slot.
    // With three pieces all of them count.
    for (u32 quantity = 1; quantity <= 3; ++quantity) {
        Give(BLUE, {100'948, {ITEM_MODEL_DYE, ITEM_TYPE_DYE, 0, 2, 0, ITEM_STACKS | ITEM_IS_DYED}, quantity, 0,
                    ITEM_NO_RECIPE, FIRST_BAG_ID, BLUE_SLOT});
        const DyeRequest request = {DYE, COAT};
        OpenWindow(GM_WINDOW_DYE, &request);
        for (u32 slot = 0; slot < 3; ++slot)
            Drag(FindSlot(BLUE_SLOT), FindFrame(GM_WINDOW_DYE, {DYES + slot}));
        Drag(FindSlot(RED_SLOT), FindFrame(GM_WINDOW_DYE, {DYES + 3}));
        TakeAllSent();
        Click(FindFrame(GM_WINDOW_DYE, {APPLY}));
        EXPECT_EQ(TakeAllSent(), requests[quantity - 1]);
    }
}

// An offer has seven slots. If the partner's had more, the player wouldn't see what the others contain.
TEST_F(ItemLimits, EighthItemCannotBeOffered) {
    enum : u32 { FIRST_BLADE = 100, FIRST_SLOT = 7 };
    StartTrade();
    TakeAllSent();
    // The ids run from 100 to 107 and the slots from 7 to 14. The eighth item exists and is
    // dragged like the others, but dropping it must send nothing.
    for (u32 i = 0; i < 8; ++i) {
        Give(FIRST_BLADE + i, {100'942, {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD}, 1, 0, 1, FIRST_BAG_ID, FIRST_SLOT + i});
        Drag(FindSlot(FIRST_SLOT + i), FindFrame(GM_WINDOW_TRADE, {CART, 0}));
        EXPECT_EQ(TakeAllSent(), i < 7 ? StrFormat("add trade item %u, 1", FIRST_BLADE + i) : "");
        Receive(MSG_TRADE_ANSWER, 0);
        // Reports the same item as the partner's, so both sides fill up together. The eighth of
        // these messages is ignored, which leaves the 7 entries checked below.
        Receive(MSG_PARTNER_ITEM, FIRST_BLADE + i, 1);
        Settle();
    }
    EXPECT_EQ(Query([] { return TrdCliGetPartnerOffer().entries.size(); }), 7u);
}

// The map is a parameter so that KeyLimits can start on the meadow instead of in the town.
struct SkillLimits : testing::Test, SkillPlayer {
    explicit SkillLimits(u32 map = SERVER_TOWN) : SkillPlayer(map) {}
};

TEST_F(SkillLimits, RanksCostExactlyTheirPoints) {
    constexpr u32 attribute = 7;
    OpenWindow(GM_WINDOW_DECK_BUILDER);
    // The button to raise is 82 to the left of the attribute's name, and the one to lower is 28
    // further. Both are found by position, so a change in the layout of this line makes the clicks
    // miss.
    const Vec2 raise = FindText("\"Ill Wishing\"") - Vec2{82, 0}, lower = raise - Vec2{28, 0};
    // The first rank costs 1 point and the twelfth 20, each tried with one point too few. Rank 12
    // is the end, even with 60 points. Lowering needs no free points and stops at rank 0.
    const struct { Vec2 button; u32 rank, freePoints; const char* request; } rows[] = {
        {raise, 0, 0, ""},   {raise, 0, 1, "raise attribute"},
        {raise, 11, 19, ""}, {raise, 11, 20, "raise attribute"}, {raise, 12, 60, ""},
        {lower, 0, 60, ""},  {lower, 1, 0, "lower attribute"},   {lower, 12, 0, "lower attribute"},
    };
    for (const auto& [button, rank, freePoints, request] : rows) {
        Receive(MSG_ATTRIBUTE_RANK, PLAYER_AGENT, attribute, rank, rank);
        Receive(MSG_FREE_ATTRIBUTE_POINTS, PLAYER_AGENT, freePoints);
        Settle();
        TakeAllSent();
        ClickAt(button);
        const std::string sent = TakeAllSent();
        // Both request names have 15 characters, so one length serves to cut off the numbers that
        // follow. If nothing was sent, the result stays empty and matches the rows without a
        // request.
        EXPECT_EQ(sent.substr(0, std::strlen("raise attribute")), request) << "rank " << rank << ": " << sent;
        AdvanceTime(6000);                          // until an unanswered change is undone
    }
}

TEST_F(SkillLimits, FirstAndLastProfessionCanBeChosen) {
    const struct {
        const char* name;
        u32 profession;
    } rows[] = {{"\"Fighter / Archer", 2}, {"\"Fighter / Pilgrim", 10}};
    OpenWindow(GM_WINDOW_DECK_BUILDER);
    Receive(MSG_SECOND_PROFESSIONS, PLAYER_AGENT, ~0u);
    for (const auto& [name, profession] : rows) {
        // The field's text begins with this in both passes, whatever second profession follows, so
        // the second pass can open the list again after the first has chosen.
        ClickText("\"Fighter / ");
        TakeAllSent();
        ClickText(name);
        EXPECT_EQ(TakeAllSent(), StrFormat("set secondary profession %u, %u", PLAYER_AGENT, profession));
    }
}

struct KeyLimits : SkillLimits {
    KeyLimits() : SkillLimits(SERVER_MEADOW) {}
};

TEST_F(KeyLimits, KeysReachLastPartyMember) {
    // The party is the player and eleven hirelings. Index 0 selects the player, and index n
    // selects agent 500 + n - 1, up to 510 for the twelfth member.
    constexpr u32 memberCount = 12, firstHireling = 500;
    RunOnServer([](ServerLink& link) {
        for (u32 agent = firstHireling; agent < firstHireling + memberCount - 1; ++agent) {
            ServerAddCharacter(link, {agent, 100'910, CHARACTER_GUARD_FILE, {-90, f32(agent - firstHireling) * 20}});
            link.Send(MSG_HENCHMAN_JOINED, SERVER_PARTY, agent, ServerEncoded(100'910).c_str(), 1, 20);
        }
    });
    for (u32 index = 0; index < memberCount; ++index) {
        constexpr u32 keysInFirstGroup = 8;
        // The key codes come in two runs. Indexes 0 to 7 count from GM_KEY_MEMBER, and 8 to 11
        // count from GM_KEY_MEMBER_9, so index 8 is the start of the second run.
        const u32 key = index < keysInFirstGroup ? GM_KEY_MEMBER + index : GM_KEY_MEMBER_9 + index - keysInFirstGroup;
        net.Do([=] { GmViewOnKeyDown({key}); });
        EXPECT_EQ(Query(AgentViewGetSelection), index ? firstHireling + index - 1 : PLAYER_AGENT);
    }
}

// The seventh hero has the last keys. Servers may name more heroes.
TEST_F(KeyLimits, KeysReachLastHero) {
    // This is one hero more than there are keys for. The skill is only in the eighth slot of each
    // bar, so a key that is off by one would find an empty slot or another hero.
    constexpr u32 heroCount = 8, firstAgent = 500, skills[SKILLBAR_SLOTS] = {0, 0, 0, 0, 0, 0, 0, FLEET},
                  copies[SKILLBAR_SLOTS] = {};
    RunOnServer([&](ServerLink& link) {
        constexpr u32 otherPlayer = 2, othersHero = 20, othersAgent = 600;
        // Another player's hero joins first. It must not take up one of the player's keys, or each
        // index below would be shifted by one.
        link.Send(MSG_HERO_JOINED, SERVER_PARTY, otherPlayer, othersAgent, othersHero, 12);
        for (u32 hero = 1; hero <= heroCount; ++hero) {
            const u32 agent = firstAgent + hero;
            ServerAddCharacter(link, {agent, 100'910, CHARACTER_GUARD_FILE, {-90, f32(hero) * 20}});
            link.Send(MSG_HERO_AVAILABLE, hero, 12, 3, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
            link.Send(MSG_HERO_ACTIVATED, hero, agent, 0, 0);
            link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, agent, hero, 12);
            link.Send(MSG_SKILL_BAR, agent, std::size(skills), skills, std::size(copies), copies, 1);
        }
    });
    Settle();
    for (u32 index = 0; index < GM_HERO_SLOTS; ++index) {
        // The keys of the first three heroes and of the others are separate runs, with eight skill
        // keys for each hero. Index 6 uses GM_KEY_COMMAND_HERO_4 + 3 and, for its first skill,
        // GM_KEY_HERO_SKILL_4 + 24.
        const bool isInFirstGroup = index < 3;
        const u32 commandKey = isInFirstGroup ? GM_KEY_COMMAND_HERO + index : GM_KEY_COMMAND_HERO_4 + index - 3;
        const u32 firstSkillKey =
            isInFirstGroup ? GM_KEY_HERO_SKILL + 8 * index : GM_KEY_HERO_SKILL_4 + 8 * (index - 3);
        net.Do([=] { GmViewOnKeyDown({commandKey}); });
        EXPECT_TRUE(FindFrame(GM_WINDOW_HERO_COMMANDER + index)) << index;
        TakeAllSent();
        net.Do([=] { GmViewOnKeyDown({firstSkillKey + 7}); });
        EXPECT_EQ(TakeAllSent(), StrFormat("use hero skill %u, 3201, 0, %u", firstAgent + index + 1, SERVER_FOE));
    }

    // On the next map, exactly those of their windows return that were open.
    net.Do([] {
        // Only the first hero's window is closed through the view. The others are destroyed
        // directly, which must not count as closing them, so after the party message they return
        // and the first doesn't.
        GmViewCloseWindow(GM_WINDOW_HERO_COMMANDER);
        for (u32 index = 0; index < GM_HERO_SLOTS; ++index)
            FrameDestroy(GmViewGetWindow(GM_WINDOW_HERO_COMMANDER + index));
    });
    Receive(MSG_OWN_PARTY, SERVER_PARTY, 1);
    for (u32 index = 0; index < GM_HERO_SLOTS; ++index)
        EXPECT_EQ(FindFrame(GM_WINDOW_HERO_COMMANDER + index) != 0, index != 0) << index;
}

TEST_F(KeyLimits, KeysUseFirstAndLastSkill) {
    constexpr u32 skills[SKILLBAR_SLOTS] = {GLOW, 0, 0, 0, 0, 0, 0, FLEET}, copies[SKILLBAR_SLOTS] = {};
    Receive(MSG_SKILL_BAR, PLAYER_AGENT, std::size(skills), skills, std::size(copies), copies, 1);
    Settle();
    // The skills sit at both ends of the bar with empty slots between them, so slot 0 has to give
    // 3202 and slot 7 has to give 3201.
    for (const auto& [slot, request] : {std::pair{0u, "use skill 3202, 0, 0, 0"}, {7u, "use skill 3201, 0, 0, 0"}}) {
        TakeAllSent();
        net.Do([=] { GmViewOnKeyDown({GM_KEY_SKILL + slot}); });
        EXPECT_EQ(TakeAllSent(), request);
        Settle();
    }
}

// Limits of the chat, the party, the guild and the friends
struct SocialLimits : LimitsTest<ItemStage> {
    // Like TakeAllSent, but without the number of an invitation to the guild, which counts all tests of this process.
    std::string TakeRequests() {
        static const std::regex number("invite to guild \\d+, ");
        return std::regex_replace(TakeAllSent(), number, "invite to guild ");
    }
    // Clicks on the edit box for a name in the guild's window, which is to the left of its button.
    void ClickGuildInvitation() {
        const Vec2 button = FindText("\"+\"");
        net.Window().Click(button.x - 60, button.y);
    }
};

// Players can type as much as fits into the request. The rest is ignored.
TEST_F(SocialLimits, LongTextsAreCutToTheRequest) {
    Receive(MSG_GUILD_MESSAGE, u"", u"Maud Ferrow");
    // 300 letters are more than any of these requests holds, so the length of what arrives shows
    // where the client cuts.
    const auto typeAndEnter = [&] {
        Type(std::u16string(300, u'x'));
        PressKey(EvtKeyEnter);
    };
    const auto typeAt = [&](u32 window, const char* hint) {
        OpenWindow(window);
        Click(hint);
        typeAndEnter();
    };
    const auto x = [](size_t count) { return std::string(count, 'x'); };
    // Chat and whisper fill the same 122 characters: 1 for the prefix and 121 of text, or a
    // quotation mark, 19 for the name, a comma and 101 of text. The message of the day relies on
    // the guild window that the row before it opened, so these two have to stay in this order.
    const struct {
        const char* name;
        Action act;
        std::string request;
    } rows[] = {
        {"chat", [&] { PressKey(EvtKeyEnter); typeAndEnter(); }, "chat \"!" + x(121) + "\", 0"},
        {"whisper",
         [&] {
             PressKey(EvtKeyEnter);
             Click("\"Whisper\"");
             Type(std::u16string(300, u'x'));
             PressKey(EvtKeyTab);
             typeAndEnter();
         },
         "chat \"\"" + x(19) + "," + x(101) + "\", 0"},
        {"friend", [&] { typeAt(GM_WINDOW_FRIENDS, "Type a name to add a friend"); },
         "friend 1, \"" + x(19) + "\", \"" + x(19) + "\""},
        {"invitation to the party", [&] { Click("Type a name to invite"); typeAndEnter(); },
         "invite by name \"" + x(19) + "\""},
        {"party search", [&] { typeAt(GM_WINDOW_PARTY_SEARCH, "What are you looking for?"); },
         "advertise party 1, \"" + x(31) + "\", 0"},
        {"invitation to the guild",
         [&] {
             OpenWindow(GM_WINDOW_GUILD);
             ClickGuildInvitation();
             typeAndEnter();
             Click("\"Yes\"");
         },
         "invite to guild \"" + x(19) + "\", 2"},
        {"message of the day",
         [&] {
             Click("\"News\"");
             Click("\"Edit\"");
             typeAndEnter();
         },
         "set guild message 0, \"" + x(255) + "\""},
    };
    for (const auto& row : rows) {
        TakeAllSent();
        row.act();
        EXPECT_EQ(TakeRequests(), row.request) << row.name;
    }
}

// A message with a link has up to 120 characters. A whisper has fewer, because it also contains the recipient's name.
TEST_F(SocialLimits, LinksAreOnlyAddedIfTheyFit) {
    const char16_t* link = u"[Mine;OQA]";
    // The link has 10 characters, and 110 + 10 = 120. In the whisper the name takes another 10, so
    // 100 are left for the text. The marks around the name aren't counted in this sum.
    const struct { const char16_t* recipient; std::string prefix; u32 maximum; } rows[] = {
        {nullptr, "!", 110}, {u"Ida Corrin", "\"Ida Corrin,", 100}};
    for (const auto& [recipient, prefix, maximum] : rows) {
        for (const u32 typedLength : {maximum, maximum + 1}) {
            PressKey(EvtKeyEnter);
            if (recipient)
                net.Do([&] { NotifyWindows(UI_MSG_WHISPER_TO, recipient); });
            Type(std::u16string(typedLength, u'x'));
            net.Do([=] { NotifyWindows(UI_MSG_CHAT_APPEND_LINK, link); });
            TakeAllSent();
            PressKey(EvtKeyEnter);
            // With one letter too many, the link is left out as a whole, while the typed text is
            // still sent unchanged.
            const char* added = typedLength == maximum ? "[Mine;OQA]" : "";
            EXPECT_EQ(TakeAllSent(), "chat \"" + prefix + std::string(typedLength, 'x') + added + "\", 0");
        }
    }
}

TEST_F(SocialLimits, GuildInvitationsCostExactlyTheirPrice) {
    OpenWindow(GM_WINDOW_GUILD);
    net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {60, 150}, {440, 500}); });
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 70);
    // The page decides both the price and the last number of the request: 100 gold and 1 for
    // members, 1000 gold and 0 for the alliance.
    const struct { const char* page; u32 price; const char* request; } rows[] = {
        {"\"Members", 100, "invite to guild \"Ida Corrin\", 1"},
        {"\"Alliance\"", 1000, "invite to guild \"Ida Corrin\", 0"}};
    for (const auto& [page, price, request] : rows) {
        Click(page);
        // One piece short leads to a notice with "OK" and no request, the full price to a question
        // with "Yes".
        SetFund(GOLD, price - 1);
        ClickGuildInvitation();
        Type(u"Ida Corrin");
        TakeAllSent();
        PressKey(EvtKeyEnter);
        Click("\"OK\"");
        EXPECT_EQ(TakeAllSent(), "");
        SetFund(GOLD, price);
        // The name isn't typed again. It has to be still in the box after the refusal, so clicking
        // there and pressing Enter is enough.
        ClickGuildInvitation();
        PressKey(EvtKeyEnter);
        Click("\"Yes\"");
        EXPECT_EQ(TakeRequests(), request);
    }
}

// The registrar only accepts valid names, of 3 to 31 characters, with tags of 2 to 4.
TEST_F(SocialLimits, NewGuildsNeedNamesOfTheRightLength) {
    const std::u16string longestName(31, u'x');
    const struct { std::u16string name, tag; bool isAccepted; } rows[] = {
        {u"xx", u"Mill", false},  {u"xxx", u"Mill", true}, {longestName, u"Mill", true},
        {u"Mill", u"x", false},   {u"Mill", u"xx", true},  {longestName + u"x", u"Mill", false},
        {u"Mill", u"xxxx", true}, {u"Mill", u"xxxxx", false},
    };
    Receive(MSG_NO_GUILD);
    for (const auto& [name, tag, isAccepted] : rows) {
        // Opens the page anew for each row. The test types without a click, so the cursor has to
        // start in an empty box for the name. The price of 0 keeps the player's gold out of the
        // result.
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_OFFER_PRICE, VENDOR_GUILD_REGISTER, 0);
        Type(name);
        PressKey(EvtKeyTab);
        Type(tag);
        TakeAllSent();
        Click("\"Accept\"");
        const std::string request =
            StrFormat("found guild 0, \"%s\", \"%s\"", StrToUtf8(name.c_str()).c_str(), StrToUtf8(tag.c_str()).c_str());
        EXPECT_EQ(TakeAllSent(), isAccepted ? request : "");
    }
}

// The town allows parties of four. Other parties can only join if everybody fits.
TEST_F(SocialLimits, PartiesCannotGrowBeyondTheMapsLimit) {
    constexpr u32 limit = 4, ownListing = 6, listing = 50, firstHireling = 500;
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    Receive(MSG_LISTING, ownListing, 1, 2, 0, 0, 1, 0, u"", u"Ada Practice", 1, 0, 20, 2);
    Receive(MSG_OWN_LISTING, ownListing);
    for (u32 size = 1; size <= limit; ++size) {
        // The party grows by one hireling in each pass after the first, from the player alone up
        // to the limit.
        if (size > 1)
            Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, firstHireling + size, ServerEncoded(100'910).c_str(), 1, 20);
        Settle(10);
        EXPECT_EQ(IsDrawn("Type a name to invite"), size < limit) << size;
        EXPECT_EQ(IsDrawn("Add a hero"), size < limit) << size;
        // Tries the largest party that still fits and one that is one too big: 1 and 2 for a party
        // of three. A full party has only the second case, because the first would be a party of
        // 0.
        for (const u32 otherSize : {limit - size, limit - size + 1}) {
            if (!otherSize)
                continue;
            const bool fits = size + otherSize <= limit;
            for (const char* button : {"\"Join\"", "\"Accept\""}) {
                Receive(MSG_LISTING, listing, 1, 2, 0, 0, limit - otherSize, 0, u"A wolf", u"Ida Corrin", 3, 0, 12, 1);
                Receive(MSG_LISTING_SIZE, listing, otherSize, 0);
                // Compares the texts and not the pointers. "Accept" is for a party that has asked
                // to join, so this case needs its request first. Both buttons send the same
                // message with the id of the listing, 50.
                if (button == std::string("\"Accept\""))
                    Receive(MSG_SEARCH_REQUEST, listing, ownListing);
                Click("A wolf");
                TakeAllSent();
                Click(button);
                EXPECT_EQ(TakeAllSent(), fits ? "accept or ask 50" : "") << size << " + " << otherSize << button;
                // Takes the listing away, so the next button starts without a request to join that
                // this one may have received.
                Receive(MSG_LISTING_REMOVED, listing);
            }
        }
    }
}

TEST_F(SocialLimits, FirstAndLastHeroCanBeAdded) {
    const struct { u32 hero, profession; const char* name; } rows[] = {
        {1, 3, "12 Healer"}, {HERO_COUNT - 1, 2, "12 Archer"}};
    // Both heroes are announced before the first is added, so the list has an entry for each and
    // the click has to pick the right one.
    for (const auto& [hero, profession, name] : rows)
        Receive(MSG_HERO_AVAILABLE, hero, 12, profession, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    for (const auto& [hero, profession, name] : rows) {
        const auto add = [&] {
            Click("Add a hero");
            TakeAllSent();
            Click(name);
            return TakeAllSent();
        };
        // A disabled hero is still listed but can't be chosen. As the click on it does nothing,
        // the list stays open and has to be closed by hand; otherwise the next add() would close
        // it instead of opening it.
        Receive(MSG_HERO_DISABLED, hero);
        EXPECT_EQ(add(), "");
        Click("Add a hero");                        // closes the list
        Receive(MSG_HERO_ENABLED, hero);
        EXPECT_EQ(add(), StrFormat("add hero %u", hero));
    }
}

TEST_F(SocialLimits, NamesCanBeAddedUntilTheListIsFull) {
    OpenWindow(GM_WINDOW_FRIENDS);
    const struct { u32 type, maximum; const char* hint; } rows[] = {
        {FRIEND_IGNORED, 20, "Type a name to ignore"}, {FRIEND_FRIEND, 100, "Type a name to add a friend"}};
    for (const auto& [type, maximum, hint] : rows) {
        const auto add = [&](u32 number) {
            constexpr u32 ids = 1000;               // the first id of each type
            // Turns the number into two letters, which differ for all numbers up to 675: 1 gives
            // "Ab", 26 gives "Ba" and 100 gives "Dw".
            const char16_t name[] = {u'N', u'o', u' ', char16_t(u'A' + number / 26), char16_t(u'a' + number % 26), 0};
            RunOnAuthServer([&](ServerLink& link) {
                link.Send(AUTH_MSG_FRIEND, ids * type + number, 0, type, FRIEND_OFFLINE, name);
            });
        };
        // Stops one name short of the limit. The count has to confirm that all of them have
        // arrived before the hint is checked; otherwise it might be visible just because the list
        // was still shorter.
        for (u32 number = 1; number < maximum; ++number)
            add(number);
        ASSERT_TRUE(WaitUntil([=] { return FriendCount(type) == maximum - 1; }));
        EXPECT_TRUE(WaitForText(hint));
        add(maximum);
        EXPECT_TRUE(net.WaitUntil([&] { return !IsDrawn(hint); })) << hint;
    }
}

TEST(TravelLimits, LastOpenDistrictCanBeChosen) {
    // Answers the question for open districts with 3, repeating record[1] of the request, and
    // declines all other messages by returning false. The test then expects a third district and
    // no fourth.
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
                      constexpr u32 english = 0, openDistricts = 3;
                      if (link.Kind() != ServerKind::Auth || record[0] != AuthDistrictCounts.MsgCode)
                          return false;
                      link.Send(AUTH_MSG_DISTRICT_COUNTS, record[1], 1, english, openDistricts);
                      return true;
                  }});
    player.EnterWorld(SERVER_TOWN);
    player.Click("district 1");
    EXPECT_TRUE(player.WaitForText("district 3"));
    EXPECT_FALSE(IsDrawn("district 4"));
    player.Click("district 3");
    player.Click("\"Yes\"");
    EXPECT_TRUE(player.WaitForLog("799, 0, 3, 0, 1")) << player.net.Log();
}

// An account begins with two slots for characters, and can buy more.
void SetBoughtSlots(Player& player, u16 count) {
    constexpr u16 slotProduct = 1;
    constexpr u64 campaigns = ~0u, features = 0;
    // The message takes pairs of a product and its count, here a single pair. Its length is given
    // in bytes and not in elements: two u16 make 4.
    const u16 products[] = {slotProduct, count};
    player.RunOnAuthServer(
        [&](ServerLink& link) { link.Send(AUTH_MSG_ACCESS, 0, &campaigns, &features, sizeof products, products); });
}

TEST(CharacterLimits, NewCharactersNeedAFreeSlot) {
    Player player;
    player.LogIn(u"crowd@practice");
    // The account has four characters, so 1 to 3 bought slots give 3, 4 and 5 in all: one too few,
    // exactly full, and one free. The free slot has to come last, because that pass leaves the
    // list for the creation.
    for (const u16 bought : {1, 2, 3}) {
        SetBoughtSlots(player, bought);
        const std::string slots = StrFormat("\"4 of %u slots used\"", bought + 2);
        EXPECT_TRUE(player.WaitForText(slots)) << GetDrawing();
        player.Click("\"Create\"");
        player.AdvanceTime(1000);
        EXPECT_EQ(IsDrawn("What kind"), bought == 3) << slots;
    }
}

// There are more slots than fit on the screen. The arrow keys select a slot and bring it into view.
TEST(CharacterLimits, FirstAndLastCharacterComeIntoView) {
    static constexpr u32 pathToCards[] = {0, 2, 5, 1, 21, 0};      // child ids, from the root
    constexpr u16 boughtSlots = 10, slotCount = boughtSlots + 2;
    Player player;
    player.LogIn(u"crowd@practice");
    SetBoughtSlots(player, boughtSlots);
    EXPECT_TRUE(player.WaitForText(StrFormat("\"4 of %u slots used\"", slotCount)));
    // Walks down the child ids from the root and asks the frame that holds the cards. If the path
    // leads nowhere, the result is false, and the test fails without sending a message to a
    // missing frame.
    const auto isInView = [&](u32 slot) {
        return player.Query([=] {
            HFrame cards = 0;
            for (u32 id : pathToCards)
                cards = FrameGetChild(cards, id);
            return cards && FrameSendMessage(cards, UI_CARDS_IS_IN_VIEW, slot);
        });
    };
    // One press fewer than there are slots leads from one end to the other: 11 for 12 slots. The
    // time afterwards lets the view catch up with the selection.
    const auto press = [&](u32 key) {
        for (u32 i = 0; i < slotCount - 1; ++i)
            player.PressKey(key);
        player.AdvanceTime(3000);
    };
    press(EvtKeyRight);
    EXPECT_TRUE(isInView(slotCount - 1));
    press(EvtKeyLeft);
    EXPECT_TRUE(isInView(0));
}

// Character names have 3 to 19 letters.
TEST(CharacterLimits, NewNamesNeedTheRightLength) {
    // Refuses each creation as if the name were taken. The client then stays where the name is
    // typed, and a single login can try all lengths.
    Player player(0, {.answer = [](ServerLink& link, const u32* record) {
                      constexpr u32 nameTaken = 29;
                      if (link.Kind() != ServerKind::Game || record[0] != REQUEST_CREATE_CHARACTER)
                          return false;
                      link.Send(MSG_CREATION_REFUSED, nameTaken);
                      return true;
                  }});
    player.LogIn(u"new@practice");
    player.ClickThroughCreation();
    // These are both sides of both limits: 3 and 19 letters have to be sent, 2 and 20 must not be.
    for (const u32 length : {2, 3, 19, 20}) {
        const std::string name(length, 'x');
        const bool isValid = length >= 3 && length <= 19;
        player.Type(std::u16string(length, u'x'));
        player.TakeAllSent();
        player.PressKey(EvtKeyEnter);
        EXPECT_EQ(player.TakeAllSent(), isValid ? "create character \"" + name + "\", <8 bytes>" : "") << name;
        // The refusal of a valid name leaves a notice, which has to be closed before the keys
        // reach the edit box again.
        if (isValid)
            player.Click("\"OK\"");
        // Deletes the name letter by letter, so that the next length starts from an empty box.
        for (u32 i = 0; i < length; ++i)
            player.PressKey(EvtKeyBackspace);
    }
}

}  // namespace
