/*
 * Offers goods, services and unlocks as the server would, orders through the vendor's window, and
 * checks that the request agrees with the item, number and price on the page. The fixtures build
 * on each other: VendorRequests opens vendors and finds frames on the current page, TraderRequests
 * adds prices on request, and SkillVendorRequests adds upgrades and free unlocks. Rows compare the
 * page before their last step with the request that this step sends. The server doesn't carry out
 * the orders unless a test sends the result itself. Items, gold and features that a row changes
 * stay changed for the rows after it.
 */
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/GuCli.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/GcAccountState.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSkill.h"
#include "Tests/Ui/Game/Guilds.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Tests/Ui/SentAsShown/SentAsShown.h"
#include "Ui/Game/Vendor/VnFrame.h"

namespace {

// Tests requests to vendors and tutors. SentAsShown.h explains the tables.
//
// In this request, the player pays 120 gold to a merchant for 15 pieces of item 201:
//     vendor deal quantities 1, 120, [], [], 0, [201], [15]
// The request contains the VendorKind, the gold and the items that the player gives, with their quantities, and then
// those that the player gets. "vendor deal" is the same without quantities.

class VendorRequests : public SentAsShown {
protected:
    // Goods are numbered upwards from here, so 200 in a request is the first item on offer and 201
    // the second.
    static constexpr u32 FIRST_OFFERED = 200;
    // The kind of a modifier stands above bit 20, and its value below.
    static constexpr u32 MADE_OF_TIMBER = ItemClient::MODIFIER_MATERIAL << 20;      // material 0

    // Opens the vendor's window with one page. `wanted` is what a collector wants.
    void Offer(VendorKind kind, std::initializer_list<ServerItem> goods = {}, u32 price = 0, u32 wanted = 0) {
        // The first entry of the list is reserved for the item that a collector wants. It is 0 for
        // other vendors, and the goods follow it.
        std::vector<u32> ids = {wanted};
        // Items are sent before the list, which contains only their numbers.
        for (u32 id = FIRST_OFFERED; const ServerItem& item : goods)
            Give(ids.emplace_back(id++), item);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_FIRST_LIST, ids.size(), ids.data());
        // The price is sent only if there are no goods; with goods, the argument has no effect.
        if (goods.size())
            Receive(MSG_OFFER_ITEMS, kind, u"");
        else
            Receive(MSG_OFFER_PRICE, kind, price);
    }
    // Finds the page whose tab is open, or the frame in it to which these child ids lead.
    Finder InPage(const std::vector<u32>& childIds = {}) {
        // The tab is asked for whenever the finder is used, not when it is created. One finder
        // therefore still works after a step has opened another tab or another vendor.
        return [=, this] {
            const HFrame tabs = FindFrame(GM_WINDOW_VENDOR, {0});
            return FindOnVendorPage(Query([=] { return u32(FrameSendMessage(tabs, CTL_PAGE_GET_CURRENT)); }), childIds);
        };
    }
    Step ClickInPage(const std::vector<u32>& childIds) {
        // Builds the finder and runs it at once, so the click goes to the frame that exists when
        // the step is reached.
        return [=, this] { Click(InPage(childIds)()); };
    }

    // The numbers count within a parent: QUANTITY is a child of DETAIL, and EDIT and ARROWS are
    // children of QUANTITY.
    enum : u32 { DETAIL = 4, QUANTITY = 6, EDIT = 0, ARROWS };      // child ids
    // This can be set up with the fixture, before there is a window, because the search starts
    // only when the finder is called.
    const Finder selectedItem = InPage({DETAIL});
    const Step clickQuantity = ClickInPage({DETAIL, QUANTITY, EDIT});
    // Merchants sell at twice the value and buy at the value itself. A sword with value 60 costs
    // 120. Timber with value 4 costs 8 a piece, so 15 pieces cost 120, while the player gets only
    // 60 for them.
    const ServerItem sword = {.name = 100'942, .info = {.type = ITEM_TYPE_SWORD, .value = 60}, .recipe = 1};
    const ServerItem timber = {.name = 2527, .info = {.type = ITEM_TYPE_MATERIAL, .value = 4, .flags = ITEM_STACKS}};
};

// The number, the price and the request must follow the last choice, and stay within what the
// player can pay.
TEST_F(VendorRequests, BuyWhatIsShownAtMerchant) {
    const Step openShop = [&] { Offer(VENDOR_BUY, {sword, timber}); };
    // Comes in the last row only, because the other rows need the full purse.
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 1000); };
    const Step clickUpArrow = ClickUpArrow(InPage({DETAIL, QUANTITY, ARROWS}));
    // The prices fit a purse of about 1,250 gold. It pays for 10 swords at 120, but not for 11. An
    // order for 5 swords takes 600 and leaves enough for 81 pieces of timber at 8, which is 648.
    // After a loss of 1000, 31 pieces for 248 are the limit. Gold is shown in two parts, thousands
    // and rest, so 1200 appears as "1 200". Selecting another item sets the number back to 1.
    const Row rows[] = {
        {"one", {"\"Buy\""},
         "Wayfarer's Blade 120 Damage: 12 to 16 x 1", "vendor deal quantities 1, 120, [], [], 0, [200], [1]"},
        {"several", {"Timber", clickQuantity, u"15", "\"Buy\""},
         "Timber 120 x 15", "vendor deal quantities 1, 120, [], [], 0, [201], [15]"},
        {"shortened number", {"Timber", clickQuantity, u"125", pressBackspace, "\"Buy\""},
         "Timber 96 x 12", "vendor deal quantities 1, 96, [], [], 0, [201], [12]"},
        {"arrow for one more", {"Timber", clickQuantity, u"15", clickUpArrow, "\"Buy\""},
         "Timber 128 x 16", "vendor deal quantities 1, 128, [], [], 0, [201], [16]"},
        {"more than the player can pay", {clickQuantity, u"9999", pressEnter, "\"Buy\""},
         "Wayfarer's Blade 1 200 Damage: 12 to 16 x 10", "vendor deal quantities 1, 1200, [], [], 0, [200], [10]"},
        {"another item after choosing a number", {clickQuantity, u"5", "Timber", "\"Buy\""},
         "Timber 8 x 1", "vendor deal quantities 1, 8, [], [], 0, [201], [1]"},
        {"second order", {clickQuantity, u"5", "\"Buy\"", "Timber", clickQuantity, u"100", pressEnter, "\"Buy\""},
         "Timber 648 x 81", "vendor deal quantities 1, 648, [], [], 0, [201], [81]"},
        {"less gold than before", {"Timber", clickQuantity, u"100", loseGold, "\"Buy\""},
         "Timber 248 x 31", "vendor deal quantities 1, 248, [], [], 0, [201], [31]"},
    };
    Check(openShop, selectedItem, rows);
}

// The player's own items change while one is selected. The request must keep to the selected item
// and to the number that is shown, but never sell more than there is.
TEST_F(VendorRequests, SellWhatIsShownAtMerchant) {
    const Step openShop = [&] { Offer(VENDOR_SELL); };
    // Swaps the places of the two items. The selection has to follow the tonic, item 10, instead
    // of staying with the place.
    const Step sortItems = [&] { Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, LINEN); };
    const Step loseLinen = [&] { Receive(MSG_ITEM_REMOVED, LINEN); };
    // The tonics get a value of 35 while they are selected, so 20 of them bring 700 instead of
    // 200.
    const Step identify = [&] {
        constexpr u32 value = 35;
        Receive(MSG_ITEM_MODEL, TONICS, ITEM_MODEL_TONIC, ITEM_STACKS, value);
    };
    // A smaller stack lowers the number, from 125 to 60, but a larger one leaves it at 12. Items
    // in an unanswered sale count as gone: after 3 of 8 pieces of linen, a wish for 100 becomes 5.
    // Later rows see the changed stacks, which is why the tonics appear as 20 further down.
    const Row rows[] = {
        {"stack", {"Timber", "\"Sell\""},
         "Timber 500 Crafting material: Timber x 125", "vendor deal quantities 11, 0, [12], [125], 500, [], []"},
        {"part of a stack", {"Timber", clickQuantity, u"15", "\"Sell\""},
         "Timber 60 Crafting material: Timber x 15", "vendor deal quantities 11, 0, [12], [15], 60, [], []"},
        {"another item after choosing a number", {"Timber", clickQuantity, u"15", "Linen", "\"Sell\""},
         "Linen 32 Crafting material: Linen x 8", "vendor deal quantities 11, 0, [13], [8], 32, [], []"},
        {"after the items were sorted", {"Nettle Tonic", sortItems, "\"Sell\""},
         "Nettle Tonic 120 Double-click it to regain 120 health. x 12",
         "vendor deal quantities 11, 0, [10], [12], 120, [], []"},
        {"smaller stack than before", {"Timber", SetQuantity(TIMBER, 60), "\"Sell\""},
         "Timber 240 Crafting material: Timber x 60", "vendor deal quantities 11, 0, [12], [60], 240, [], []"},
        {"larger stack than before", {"Nettle Tonic", SetQuantity(TONICS, 20), "\"Sell\""},
         "Nettle Tonic 120 Double-click it to regain 120 health. x 12",
         "vendor deal quantities 11, 0, [10], [12], 120, [], []"},
        {"rest of a stack", {"Linen", clickQuantity, u"3", "\"Sell\"", clickQuantity, u"100", pressEnter, "\"Sell\""},
         "Linen 20 Crafting material: Linen x 5", "vendor deal quantities 11, 0, [13], [5], 20, [], []"},
        {"next item that isn't sold yet", {"Timber", "\"Sell\"", "Vial of Red Dye", "\"Sell\"", "\"Sell\""},
         "Nettle Tonic 200 Double-click it to regain 120 health. x 20",
         "vendor deal quantities 11, 0, [10], [20], 200, [], []"},
        {"next item after the selected one was lost", {"Linen", loseLinen, "\"Sell\""},
         "Vial of Red Dye 30 Double-click it, then choose what to dye.",
         "vendor deal quantities 11, 0, [11], [1], 30, [], []"},
        {"more valuable than before", {"Nettle Tonic", identify, "\"Sell\""},
         "Nettle Tonic 700 Double-click it to regain 120 health. x 20",
         "vendor deal quantities 11, 0, [10], [20], 700, [], []"},
    };
    Check(openShop, selectedItem, rows);

    // Valuable items are sold only after a question, so this second table compares the question
    // and answers it. The shield is added after the first table, where it would have changed which
    // item comes next.
    Give(SHIELD, {.name = 100'944, .info = {.type = ITEM_TYPE_SHIELD, .value = 45, .flags = ITEM_UNIQUE},
                  .bag = FIRST_BAG_ID, .slot = 1});
    enum : u32 { OWN_ITEMS = 3, BAG_SELECT = 0, FIRST_BAG = 0 };
    // One click hides the first bag and another shows it again, so the rows below depend on how
    // often the step has run before.
    const Step toggleBag = ClickInPage({OWN_ITEMS, BAG_SELECT, FIRST_BAG});
    // Moves the last item that can still be seen into the bag that is hidden at this point.
    const Step moveToFirstBag = [&] { Receive(MSG_ITEM_MOVED, OWN, GEM, FIRST_BAG_ID, 10); };
    // The bag is hidden in the third row, stays hidden in the fourth and returns in the fifth.
    // Hiding it moves the selection from the staff to the Duskstone in another bag. Once that is
    // hidden too, nothing is selected, and "Sell" must not ask about an item that the player can't
    // see.
    const Row valuableItems[] = {
        {"another item after answering no",
         {"Staff of Still Water", "\"Sell\"", "\"No\"", "Red Buckler", "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Red Buckler ? Yes No", "vendor deal 11, 0, [9], 45, []"},
        {"valuable item", {"Staff of Still Water", "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Staff of Still Water ? Yes No", "vendor deal 11, 0, [8], 140, []"},
        {"item in another bag, after the first bag was hidden",
         {"Staff of Still Water", toggleBag, "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Duskstone ? Yes No", "vendor deal 11, 0, [15], 400, []"},
        {"nothing after the selected item was moved to the hidden bag",
         {moveToFirstBag, "\"Sell\"", forgetRequests}, "", ""},     // the last step shows that there is no question
        {"item in the first bag, after it was shown again",
         {toggleBag, "Staff of Still Water", "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Staff of Still Water ? Yes No", "vendor deal 11, 0, [8], 140, []"},
    };
    Check(openShop, question, valuableItems);
}

// An order names the stacks from which the materials are taken. One piece takes 50 gold, 2 linen
// and 10 timber. The player has 8 linen in item 13, and timber in item 12 (125 pieces) and item
// 100 (30 pieces).
TEST_F(VendorRequests, OrderWhatIsShownAtCrafter) {
    constexpr u32 moreTimber = 100, woodenSword = 101;          // the sword isn't a material
    Give(moreTimber, {.name = 2527, .info = {.type = ITEM_TYPE_MATERIAL, .flags = ITEM_STACKS}, .quantity = 30,
                      .modifier = MADE_OF_TIMBER, .bag = FIRST_BAG_ID, .slot = 10});
    // Has the same material modifier as timber. Its number, 101, must not appear among the
    // materials of a request.
    Give(woodenSword,
         {.info = {.type = ITEM_TYPE_SWORD}, .modifier = MADE_OF_TIMBER, .bag = FIRST_BAG_ID, .slot = 11});
    const ServerItem buckler = {.name = 100'944, .recipe = 1};
    // One order of this recipe yields three tonics and takes 6 linen and 30 timber, yet the
    // request still counts it as 1.
    const ServerItem threeTonics = {.name = 100'947, .info = {.flags = ITEM_STACKS}, .quantity = 3, .recipe = 1};
    const Step openShop = [&] { Offer(VENDOR_CRAFT, {sword, buckler, threeTonics}); };
    // Leaves about 100 gold, enough for two orders at 50.
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 1150); };
    // Smaller stacks are used first: 10 timber come from item 100 alone, 40 also need item 12.
    // With only 5 pieces left in item 12, it comes first, and 35 timber allow 3 swords instead of
    // 4. What an unanswered order takes is no longer available: after two swords, 4 linen are
    // left, so a wish for 100 bucklers becomes 2.
    const Row rows[] = {
        {"one", {"\"Craft\""},
         "50 Wayfarer's Blade x 1 2 10 Damage: 12 to 16",
         "vendor deal quantities 3, 50, [100, 13], [1, 1], 0, [200], [1]"},
        {"several", {clickQuantity, u"4", "\"Craft\""},
         "200 Wayfarer's Blade x 4 8 40 Damage: 12 to 16",
         "vendor deal quantities 3, 200, [100, 12, 13], [1, 1, 1], 0, [200], [4]"},
        {"another item after choosing a number", {clickQuantity, u"4", "Red Buckler", "\"Craft\""},
         "50 Red Buckler x 1 2 10 Armour: 12 less damage from each blow",
         "vendor deal quantities 3, 50, [100, 13], [1, 1], 0, [201], [1]"},
        {"second order",
         {clickQuantity, u"2", "\"Craft\"", "Red Buckler", clickQuantity, u"100", pressEnter, "\"Craft\""},
         "100 Red Buckler x 2 4 20 Armour: 12 less damage from each blow",
         "vendor deal quantities 3, 100, [100, 12, 13], [1, 1, 1], 0, [201], [2]"},
        {"fewer materials than before", {clickQuantity, u"4", SetQuantity(TIMBER, 5), "\"Craft\""},
         "150 Wayfarer's Blade x 3 6 30 Damage: 12 to 16",
         "vendor deal quantities 3, 150, [12, 100, 13], [1, 1, 1], 0, [200], [3]"},
        {"three for three times the materials", {"Nettle Tonic", "\"Craft\""},
         "50 Nettle Tonic 6 30 Double-click it to regain 120 health.",
         "vendor deal quantities 3, 50, [12, 100, 13], [1, 1, 1], 0, [202], [1]"},
        {"second order when there is gold for two", {loseGold, "\"Craft\"", "Red Buckler", "\"Craft\""},
         "50 Red Buckler 2 10 Armour: 12 less damage from each blow",
         "vendor deal quantities 3, 50, [100, 13], [1, 1], 0, [201], [1]"},
    };
    Check(openShop, selectedItem, rows);
}

// The collector takes 2 pieces of the wanted item for one reward. What matters is that the player
// gives item 14, and not item 101, whose key is the same.
TEST_F(VendorRequests, ExchangeWhatIsShownAtCollector) {
    constexpr u32 wanted = 100, other = 101, key = 26;
    // This is the collector's example and not something the player owns, so it has no bag. Its
    // quantity is the number that the collector asks for.
    Give(wanted, {.name = 100'949, .info = {.flags = ITEM_STACKS}, .quantity = 2, .key = key});
    Receive(MSG_ITEM_REMOVED, STAFF);               // makes space for an item that only has the same key
    Give(other, {.info = {.flags = ITEM_FLAGGED_KEY}, .bag = FIRST_BAG_ID, .slot = 0, .key = key});
    const Step openShop = [&] { Offer(VENDOR_COLLECT, {sword, timber}, 0, wanted); };
    // The text covers the whole page: the number wanted, the two rewards, the selected reward with
    // its details, and the buttons. The name of the selected reward therefore appears twice.
    const Row rows[] = {
        {"first reward", {"\"Exchange\""},
         "2 Wayfarer's Blade Timber Wayfarer's Blade Damage: 12 to 16 Exchange Goodbye",
         "vendor deal quantities 2, 0, [14], [2], 0, [200], [1]"},
        {"another reward", {"Timber", "\"Exchange\""},
         "2 Wayfarer's Blade Timber Timber Exchange Goodbye", "vendor deal quantities 2, 0, [14], [2], 0, [201], [1]"},
    };
    Check(openShop, InPage(), rows);
}

// The player pays 1000 gold to customise an item that he keeps, so the request has the item on the
// giving side and nothing on the other.
TEST_F(VendorRequests, CustomiseWhatIsShown) {
    constexpr u32 buckler = 100;
    Give(buckler, {.name = 100'944, .info = {.type = ITEM_TYPE_SHIELD, .flags = ITEM_CUSTOMIZABLE},
                   .bag = FIRST_BAG_ID, .slot = 10});
    const Step openShop = [&] { Offer(VENDOR_CUSTOMIZE, {}, 1000); };
    // The purse holds enough for one order but not for two. The last row expects no request,
    // because the first order counts as paid although the server hasn't answered.
    const Row rows[] = {
        {"first item", {"\"Customise\""}, "Wayfarer's Blade 1 0 Damage: 12 to 16", "vendor deal 4, 1000, [3], 0, []"},
        {"another item", {"Red Buckler", "\"Customise\""},
         "Red Buckler 1 0 Armour: 12 less damage from each blow", "vendor deal 4, 1000, [100], 0, []"},
        {"second order when there is gold for one", {"\"Customise\"", "Red Buckler", "\"Customise\""},
         "Red Buckler 1 0 Armour: 12 less damage from each blow", ""},
    };
    Check(openShop, selectedItem, rows);
}

// The vendor is opened once for both rows; between them, only the order is finished.
TEST_F(VendorRequests, HireSelectedGuildService) {
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    // The second service costs 25,000, far more than the player has at the start of the other
    // tests.
    Receive(MSG_GOLD_GAINED, OWN, 98'000);
    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    // The services are passed as sets of bits: all of them can be hired, and the guild has one
    // already.
    constexpr u32 allServices = ~0u, ownServices = 0x4;
    Receive(MSG_OFFER_TWO_VALUES, VENDOR_GUILD_SERVICE, allServices, ownServices);
    const Step finishOrder = [&] { Receive(MSG_DEAL_DONE, VENDOR_GUILD_SERVICE); };
    // The prices are shown as thousands and rest, "10 0" for 10000 and "25 0" for 25000.
    const Row rows[] = {
        {"first service", {"\"Hire\""},
         "Storekeeper 10 0 Opens your storage in the hall.", "buy hall service 10000, 1, []"},
        {"second service", {"\"Merchant\"", "\"Hire\""},
         "Merchant 25 0 Sells supplies, and buys what you have found.", "buy hall service 25000, 6, []"},
    };
    Check(finishOrder, selectedItem, rows);
}

// The designer begins with the guild's cape: 135, 132, 63, 1, 6, 12, 0. These are the colours of the background, the
// pattern and the emblem, and then the cut, the pattern, the emblem and the trim.
TEST_F(VendorRequests, BuyDesignedCape) {
    // Numbers start again within each parent. DOLL to PRICE are children of the page, while the
    // next line mixes children of the colour, pattern and emblem frames, so its values may repeat.
    enum : u32 { DOLL = 1, COLOR, EMBLEM, PATTERN, PRICE = 9 };         // children of the page
    enum : u32 { BACKGROUND_BUTTON, PATTERN_BUTTON = 2, SHADE, PALETTE, NEXT_PATTERN = 2, NEXT_CUT, EMBLEMS = 0 };
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    // RecordPreview is attached to the doll after the page has opened, as the doll is part of that
    // page. What it records is compared together with the price, so a row also checks that the
    // preview has the numbers that are sent.
    const Step openDesigner = [&] {
        Offer(VENDOR_GUILD_CAPE, {}, 1100);
        net.Do([doll = InPage({DOLL})()] { FrameAddProc(doll, RecordPreview); });
    };
    // The chosen colour becomes the upper four bits, and the lower four stay: the emblem's 63 is
    // 0x3F and turns into 0x5F, or 95. The background goes from 0x87 to 0x57, or 87, and the
    // pattern from 0x84 to 0x54, or 84.
    enum : u32 { BLUE = 5 };
    const Step blue = ClickInPage({COLOR, PALETTE, BLUE});
    // The emblems are items of a list inside a view that scrolls, so the frame is asked for by its
    // number instead of by child ids. The cape has emblem 12, and this is the one after it.
    const Step nextEmblem = [&] {
        constexpr u32 next = 13;
        const HFrame emblems = InPage({EMBLEM, EMBLEMS})();
        Click(Query([=] { return CtlFrameListGetItem(CtlViewGetContent(emblems), next); }));
    };
    // A row changes one of the seven numbers and expects the others to stay. The emblem's colour
    // is selected when the page opens, so only the background and the pattern need a button first.
    // Brightness changes the lower four bits: 63, or 0x3F, becomes 56, or 0x38.
    const Row rows[] = {
        {"pattern", {ClickInPage({PATTERN, NEXT_PATTERN}), "\"Accept\""},
         "1 100 135, 132, 63, 1, 7, 12, 0", "change cape 1100, 135, 132, 63, 1, 7, 12, 0"},
        {"cut", {ClickInPage({PATTERN, NEXT_CUT}), "\"Accept\""},
         "1 100 135, 132, 63, 2, 6, 12, 0", "change cape 1100, 135, 132, 63, 2, 6, 12, 0"},
        {"emblem", {nextEmblem, "\"Accept\""},
         "1 100 135, 132, 63, 1, 6, 13, 0", "change cape 1100, 135, 132, 63, 1, 6, 13, 0"},
        {"brightness of the emblem", {ClickInPage({COLOR, SHADE}), "\"Accept\""},
         "1 100 135, 132, 56, 1, 6, 12, 0", "change cape 1100, 135, 132, 56, 1, 6, 12, 0"},
        {"colour of the emblem", {blue, "\"Accept\""},
         "1 100 135, 132, 95, 1, 6, 12, 0", "change cape 1100, 135, 132, 95, 1, 6, 12, 0"},
        {"colour of the background", {ClickInPage({COLOR, BACKGROUND_BUTTON}), blue, "\"Accept\""},
         "1 100 87, 132, 63, 1, 6, 12, 0", "change cape 1100, 87, 132, 63, 1, 6, 12, 0"},
        {"colour of the pattern", {ClickInPage({COLOR, PATTERN_BUTTON}), blue, "\"Accept\""},
         "1 100 135, 84, 63, 1, 6, 12, 0", "change cape 1100, 135, 84, 63, 1, 6, 12, 0"},
    };
    Check(openDesigner, InPage({PRICE}), rows);
}

// The first field takes the typing without a click, and Tab leads to the second. The price of 1100
// is shown as "1 100".
TEST_F(VendorRequests, FoundGuildWithTypedNames) {
    enum : u32 { PRICE = 4 };
    Receive(MSG_NO_GUILD);
    const Step pressTab = [&] { PressKey(EvtKeyTab); };
    const Row rows[] = {
        {"names", {u"Mill Wardens", pressTab, u"Mill", "\"Accept\""},
         "1 100", "found guild 1100, \"Mill Wardens\", \"Mill\""},
        {"corrected name", {u"Mill Wardenx", pressBackspace, u"s", pressTab, u"Mill", "\"Accept\""},
         "1 100", "found guild 1100, \"Mill Wardens\", \"Mill\""},
    };
    Check([&] { Offer(VENDOR_GUILD_REGISTER, {}, 1100); }, InPage({PRICE}), rows);
}

// The answer contains the hero's number: 234881025 is 0xE000001, for hero 1.
TEST_F(VendorRequests, UnlockSelectedHero) {
    // The player needs enough points for the dearer hero, who costs 6,000.
    Receive(MSG_COUNTER_CHANGED, COUNTER_REWARD, 5000);
    Offer(VENDOR_UNLOCK_HERO);
    constexpr u32 heroCount = 2, fighter = 1, healer = 3;
    // Five values follow for each hero, beginning with the hero's number and the profession.
    Receive(MSG_HEROES_TO_UNLOCK, VENDOR_UNLOCK_HERO, heroCount, 1, fighter, 0, 0, 0, 2, healer, 0, 0, 0);
    // The first row's order is completed before the second row begins. That is why the second text
    // shows Brenna Holt as unlocked. The points stay at 9,000, because no message takes them away.
    const Step finishOrder = [&] { Receive(MSG_DEAL_DONE, VENDOR_UNLOCK_HERO); };
    // The second hero is selected by clicking the price, 6,000. The hero's number is the lowest
    // part of the answer, so the two answers differ by 1.
    const Row rows[] = {
        {"first hero", {"\"Unlock\""},
         "A hero you unlock can join any PvP character on your account. Your arena points: 9,000 Brenna Holt 3,000 "
         "Fighter Corvin Ashby 6,000 Healer Brenna Holt Fighter Cost: 3,000 arena points Unlock Goodbye",
         "answer 234881025"},
        {"second hero", {"6,000", "\"Unlock\""},
         "A hero you unlock can join any PvP character on your account. Your arena points: 9,000 Brenna Holt Unlocked "
         "Fighter Corvin Ashby 6,000 Healer Corvin Ashby Healer Cost: 6,000 arena points Unlock Goodbye",
         "answer 234881026"},
    };
    Check(finishOrder, InPage(), rows);
}

// The player confirms the choice by typing the name that the question shows. After cancelling, the
// question and the request must use the character that was selected last.
TEST_F(VendorRequests, NameAccountAfterSelectedCharacter) {
    // The account needs a second character to choose from, and has to have it before the vendor's
    // page lists the names.
    net.Do([] { g_account.characters.push_back({.name = u"Bram Willow"}); });
    const Step offerNames = [&] { Offer(VENDOR_ACCOUNT_NAME); };
    const Row rows[] = {
        {"first character", {"Use this name", u"Ada Practice", pressEnter},
         "Type \"Ada Practice\" to make it the name of your account. Ada Practice Use this name Cancel",
         "name account 0, \"Ada Practice\""},
        {"another character after cancelling",
         {"Bram Willow", "Use this name", "\"Cancel\"", "\"Ada Practice", "Use this name", u"Ada Practice", pressEnter},
         "Type \"Ada Practice\" to make it the name of your account. Ada Practice Use this name Cancel",
         "name account 0, \"Ada Practice\""},
        {"another character", {"Bram Willow", "Use this name", u"Bram Willow", pressEnter},
         "Type \"Bram Willow\" to make it the name of your account. Bram Willow Use this name Cancel",
         "name account 0, \"Bram Willow\""},
    };
    Check(offerNames, question, rows);
}

// The text and the request must agree on who receives the points. The guild is on its own in the
// first case and belongs to the alliance of Mill Wardens in the second.
TEST_F(VendorRequests, DonateShownPoints) {
    constexpr u32 millWardens = 2;
    SendGuild(*this, {.id = millWardens, .name = u"Mill Wardens", .faction = 1});
    // Without allies, the player's own guild and its 700 points count. In an alliance, the leading
    // guild's name and points are shown instead.
    const struct { u32 faction, counter; const char *leadingGuild, *alliancePoints; } cases[] = {
        {0, COUNTER_FACTION_1, "Lantern Keepers", "700"},           // has no allies
        {1, COUNTER_FACTION_2, "Mill Wardens", "1,600"},
    };
    for (const auto& c : cases) {
        const Step openEnvoy = [&] {
            // Moves the player's guild to the faction of this case; the counter that is filled
            // next belongs to the same faction.
            Receive(MSG_GUILD_FACTION, SERVER_GUILD, c.faction, 700);
            Receive(MSG_COUNTER_CHANGED, c.counter, 5000);
            Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
            Receive(MSG_OFFER_ONE_VALUE, VENDOR_GUILD_FACTION, c.faction);
        };
        // The two strings are variables because the row receives only pointers to their text,
        // which has to stay valid until Check has finished.
        const std::string shown = StrFormat(
            "Warden Ilse Welcome, Ada Practice. You have 5,000 points with us, and can give 5,000 of them to the "
            "alliance of %s, which has %s. A gift takes 5,000 points, and brings the alliance 5,000. "
            "Deed of gift Sign as Ada Practice to give the points to the alliance of %s. Ada Practice Give Goodbye",
            c.leadingGuild, c.alliancePoints, c.leadingGuild);
        const std::string request = StrFormat("donate to faction 0, %u, 5000", c.faction);
        const Row rows[] = {{"points", {"Your name", u"Ada Practice", "\"Give\""}, shown.c_str(), request.c_str()}};
        Check(openEnvoy, InWindow(GM_WINDOW_VENDOR_TALK), rows);
        // The guild joins an alliance.
        SendAlly(*this, SERVER_GUILD, GUILD_ALLY_MEMBER);
        // The roles are sent at the end of the pass, so they take effect in the second case, where
        // Mill Wardens lead.
        SendAlly(*this, millWardens, GUILD_ALLY_LEADING);
    }
}

// Traders deal in batches of 10 and name a price only when asked. A purchase or sale takes four
// parts: the offer, the selection, the question for a price and its answer.
class TraderRequests : public VendorRequests {
protected:
    void OfferMaterials(VendorKind kind, std::initializer_list<ServerItem> items = {}) {
        // There are two listed prices, so at most two items may be passed. They differ from the
        // quotes in the rows, which shows that the quote is what the player pays.
        constexpr u32 batch = 10, prices[] = {100, 200};
        std::vector<u32> ids;
        // The size is read before the new number is added, so the items get the numbers 200 and
        // 201.
        for (const ServerItem& item : items)
            Give(ids.emplace_back(FIRST_OFFERED + ids.size()), item);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_OFFER_MATERIALS, kind, ITEM_TYPE_MATERIAL, batch, 0);
        // Items and their prices arrive as two lists of equal length, and the message after them
        // makes the client use both. Without items, both lists are empty.
        Receive(MSG_FIRST_LIST, ids.size(), ids.data());
        Receive(MSG_SECOND_LIST, ids.size(), prices);
        Receive(MSG_VENDOR_PRICES, kind);
    }
    // Plays both sides: the player asks, and the server answers for the given item. That item has
    // to be the one that is selected when the step runs.
    Step GetQuote(u32 item, u32 price) {
        return [=, this] {
            Click("Ask the price");
            Receive(MSG_ITEM_PRICE, item, price);
        };
    }
};

TEST_F(TraderRequests, BuyAtShownPrice) {
    constexpr u32 firstItem = FIRST_OFFERED, secondItem = FIRST_OFFERED + 1;
    ServerItem linen = timber;
    linen.name = 2554;
    const Step openShop = [&] { OfferMaterials(VENDOR_TRADER_BUY, {timber, linen}); };
    const Step quote = GetQuote(firstItem, 120);
    // The quote of 120 must not survive a change of the selection. After going to linen and back
    // to timber, a new quote is needed, and the request has to contain its 140.
    const Row rows[] = {
        {"quote", {quote, "\"Buy\""}, "10 Timber 120", "vendor deal 12, 120, [], 0, [200]"},
        {"quote for another item", {quote, "Linen", GetQuote(secondItem, 1130), "\"Buy\""},
         "10 Linen 1 130", "vendor deal 12, 1130, [], 0, [201]"},
        {"new quote for the same item", {quote, "Linen", "Timber", GetQuote(firstItem, 140), "\"Buy\""},
         "10 Timber 140", "vendor deal 12, 140, [], 0, [200]"},
    };
    Check(openShop, selectedItem, rows);
}

TEST_F(TraderRequests, SellAtShownPrice) {
    // A batch has 10 pieces, and the player starts with only 8 pieces of linen, too few to sell.
    Receive(MSG_ITEM_QUANTITY, LINEN, 30);
    const Step openShop = [&] { OfferMaterials(VENDOR_TRADER_SELL); };
    const Step quote = GetQuote(TIMBER, 90);
    // The quote is now what the player gets, so it stands after the item in the request, and the
    // gold that the player gives is 0.
    const Row rows[] = {
        {"quote", {"Timber", quote, "\"Sell\""},
         "10 Timber 90 Crafting material: Timber", "vendor deal 13, 0, [12], 90, []"},
        {"quote for another item", {"Timber", quote, "Linen", GetQuote(LINEN, 1070), "\"Sell\""},
         "10 Linen 1 70 Crafting material: Linen", "vendor deal 13, 0, [13], 1070, []"},
        {"new quote for the same item", {"Timber", quote, "Linen", "Timber", GetQuote(TIMBER, 80), "\"Sell\""},
         "10 Timber 80 Crafting material: Timber", "vendor deal 13, 0, [12], 80, []"},
    };
    Check(openShop, selectedItem, rows);
}

class SkillVendorRequests : public VendorRequests {
protected:
    // Sends an upgrade whose name is displayed as its id. The list has a group for each profession.
    void SendUpgrade(u32 item, u32 profession, u32 cost) {
        // The text consists of a single code, the id plus 0x100, and the final zero. Item 30'002
        // gives 30'258, which still fits into a char16_t.
        const char16_t name[] = {char16_t(0x100 + item), 0};
        // As with materials, the kind of a modifier is shifted above bit 20. The price is put into
        // the bits below it, so it has to be smaller than 0x100000.
        constexpr u32 forArmor = ItemClient::MODIFIER_UPGRADE_KIND << 20,
                      costs = ItemClient::MODIFIER_UNLOCK_COST << 20;
        Receive(MSG_ITEM, item, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, profession, 0, 0, 0, 1, name, 2, forArmor,
                costs | cost);
    }

    // Account features
    enum FreeUnlock : u32 {
        FREE_SKILL = 2, FREE_WEAPON_UPGRADE = 4, FREE_RUNE = 5, FREE_ITEM = 36, FREE_ELITE_SKILL = 45,
    };
    // The feature isn't taken back between rows, so later rows of the same test still have it.
    Step ReceiveFreeUnlock(FreeUnlock feature) {
        return [=, this] { Receive(MSG_ACCOUNT_FEATURE, u32(feature), 1, 0); };
    }

    enum : u32 { LESSON_COST = 4, UNLOCK_COST = 7 };            // child ids
};

// The answer contains the skill's number: 167775371 is 0xA000C8B, and 0xC8B is 3211, "Sweeping Cut".
TEST_F(SkillVendorRequests, LearnSelectedSkill) {
    // The step runs again before each row, so a row of the second table has to open the tab for
    // unlocking itself.
    const Step openTutor = [&] { RunOnServer(ServerOpenTutor); };
    const Row lessons[] = {
        {"skill", {"\"Sweeping Cut", "\"Learn\""}, "Cost: 1 skill point, 50 gold", "answer 167775371"},
        {"another skill", {"\"Sweeping Cut", "\"Stand Firm", "\"Learn\""},
         "Cost: 1 skill point, 50 gold", "answer 167775372"},
    };
    Check(openTutor, InPage({LESSON_COST}), lessons);
    // Unlocking puts 0x10 where a lesson has 0xA: 268438667 is 0x10000C8B. The paid rows come
    // first, since a free unlock would change their cost. One for items doesn't help with skills,
    // and for the elite skill "Stand Firm" the elite unlock is used, though the one for skills is
    // there too.
    const Row unlocks[] = {
        {"skill", {"\"Unlock skills", "\"Sweeping Cut", "\"Unlock\""}, "Cost: 1,000 arena points", "answer 268438667"},
        {"another skill", {"\"Unlock skills", "\"Sweeping Cut", "\"Stand Firm", "\"Unlock\""},
         "Cost: 3,000 arena points", "answer 268438668"},
        {"free unlock for items", {"\"Unlock skills", ReceiveFreeUnlock(FREE_ITEM), "\"Sweeping Cut", "\"Unlock\""},
         "Cost: 1,000 arena points", "answer 268438667"},
        {"free unlock", {"\"Unlock skills", ReceiveFreeUnlock(FREE_SKILL), "\"Sweeping Cut", "\"Unlock\""},
         "Cost: 1 free unlock (for skills)", "answer 268438667"},
        {"free unlock for elite skills",
         {"\"Unlock skills", ReceiveFreeUnlock(FREE_ELITE_SKILL), "\"Stand Firm", "\"Unlock\""},
         "Cost: 1 free unlock (for elite skills)", "answer 268438668"},
    };
    Check(openTutor, InPage({UNLOCK_COST}), unlocks);
}

// Covers two windows: one that puts an offered skill into a slot, and one that captures a skill
// from a foe.
TEST_F(SkillVendorRequests, TakeOfferedSkillAsSelected) {
    constexpr u32 firstSlot = 9, skills[] = {SkillPlayer::CUT, SkillPlayer::STAND_FIRM}, foes[] = {SERVER_WARDEN};
    const Step offerSkill = [&] { Receive(MSG_SKILL_OFFERED, SERVER_WARDEN, skills[0]); };
    // The eight slots are consecutive children that begin at 9, so slot 7 is child 16. The tooltip
    // is what the row compares.
    const auto clickSlot = [&](u32 slot) {
        return [=, this] {
            Click(FindFrame(GM_WINDOW_SKILL_PLACE, {firstSlot + slot}));
            AdvanceTime(1000);                      // until the tooltip appears
        };
    };
    // The tooltip describes the skill that will be replaced, not the one that is offered. The
    // request contains only the slot, counted from 0.
    const Row places[] = {
        {"first slot", {clickSlot(0), "\"Take\""},
         "Catch Your Breath 2 4 Knack. Regain  60  health. (Field Craft)", "place skill 0"},
        {"last slot after another one", {clickSlot(0), clickSlot(7), "\"Take\""}, "", "place skill 7"},
    };
    Check(offerSkill, tooltip, places);
    // The skills and the foes are sent as two lists before the message that opens the choice from
    // them.
    const Step offerCapture = [&] {
        Receive(MSG_SHORT_FIRST_LIST, std::size(skills), skills);
        Receive(MSG_SECOND_LIST, std::size(foes), foes);
        Receive(MSG_SKILLS_TO_CAPTURE);
    };
    const Row captures[] = {
        {"another skill", {"\"Sweeping Cut", "\"Stand Firm", "\"Capture\""},
         "Stand Firm 5 20 Elite Posture. ( 5  seconds.) Block  20 %. (Brawn)", "capture skill 3212"},
    };
    Check(offerCapture, SelectedSkill(GM_WINDOW_SKILL_CAPTURE), captures);
    // Offers the skills once more, so that there is an open window for the next message to close.
    Do(offerCapture);
    Receive(MSG_SKILL_CAPTURE_ENDED);
    EXPECT_FALSE(FindFrame(GM_WINDOW_SKILL_CAPTURE)) << "it is too late";
}

TEST_F(SkillVendorRequests, UnlockSelectedUpgrade) {
    constexpr u32 items[] = {30'001, 30'002, 30'003}, everyProfession = 0, fighter = 1;
    // The last digit of an item's number sets its cost: 30'002 costs 102. This makes it plain
    // which upgrade a shown cost belongs to. The third item is for every profession and so lands
    // in a group of its own.
    const Step offerUpgrades = [&] {
        for (u32 item : items)
            SendUpgrade(item, item == items[2] ? everyProfession : fighter, 100 + item % 10);
        Offer(VENDOR_UNLOCK_ITEM);
        // Offer has already sent a first list that contains only a 0, so the list of upgrades has
        // to follow it.
        Receive(MSG_FIRST_LIST, std::size(items), items);
        Receive(MSG_UPGRADES_TO_UNLOCK, VENDOR_UNLOCK_ITEM);
    };
    // Selecting in another group must end the selection in the first, and going back must restore
    // it. The upgrades are for armour, so the free unlock for weapon upgrades leaves the cost at
    // 102, while the one for runes replaces it.
    const Row rows[] = {
        {"upgrade", {"\"30002", "\"Unlock\""},
         "Cost: 102 arena points", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
        {"another upgrade", {"\"30002", "\"30001", "\"Unlock\""},
         "Cost: 101 arena points", "vendor deal quantities 15, 0, [], [], 0, [30001], [1]"},
        {"another group", {"\"30002", "\"30003", "\"Unlock\""},
         "Cost: 103 arena points", "vendor deal quantities 15, 0, [], [], 0, [30003], [1]"},
        {"back to the first upgrade", {"\"30002", "\"30003", "\"30002", "\"Unlock\""},
         "Cost: 102 arena points", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
        {"free unlock for other upgrades", {ReceiveFreeUnlock(FREE_WEAPON_UPGRADE), "\"30002", "\"Unlock\""},
         "Cost: 102 arena points", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
        {"free unlock", {ReceiveFreeUnlock(FREE_RUNE), "\"30002", "\"Unlock\""},
         "Cost: 1 free unlock (for runes)", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
    };
    Check(offerUpgrades, InPage({UNLOCK_COST}), rows);
    // A second table is needed because Check compares one frame at a time: the cost above, and the
    // details of the selected upgrade here.
    const Row details[] = {
        {"another upgrade", {"\"30002", "\"30001", "\"Unlock\""},
         "30001 Improves armour", "vendor deal quantities 15, 0, [], [], 0, [30001], [1]"},
    };
    Check(offerUpgrades, selectedItem, details);
}

}  // namespace
