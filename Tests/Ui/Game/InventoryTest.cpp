#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCliSalvage.h"
#include "Item/ItCliServer.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmItemSplit.h"
#include "Ui/Game/Item/InvSlot.h"

namespace {

class Inventory : public ItemStage {
protected:
    enum : u32 { BAGS = 6, EQUIPMENT = 7, TRASH = 5, EQUIPMENT_SLOTS = 3 };

    explicit Inventory(u32 map = SERVER_TOWN) : ItemStage(map) {
        Open(GM_WINDOW_INVENTORY);
        Click(Bag(0));
    }
    HFrame Bag(u32 bag) { return FindFrame(GM_WINDOW_INVENTORY, {BAGS, bag}); }
    HFrame Slot(u32 slot, u32 bag = 0) { return FindFrame(GM_WINDOW_INVENTORY, {bag, slot}); }
    HFrame Worn(u32 slot) { return FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, EQUIPMENT_SLOTS + slot}); }
    bool Holds(u32 bag, u32 slot, u32 item) {
        return player.WaitUntil([=] { return ItCliGetBagItems(bag)[slot] == item; });
    }
    bool Wears(u32 slot, u32 item) { return player.WaitUntil([=] { return ItCliGetEquippedItem(OWN, slot) == item; }); }
};

TEST_F(Inventory, MovesSwapsAndEquips) {
    EXPECT_TRUE(player.WaitForText("\"Inventory: "));
    PointAt(Slot(0));
    EXPECT_TRUE(player.WaitForText("Staff of Still Water"));
    player.SaveScreenshot("Inventory");

    Drag(Slot(2), Slot(12));
    EXPECT_TRUE(Holds(0, 12, TONICS));
    Drag(Slot(12), Slot(3));
    EXPECT_TRUE(Holds(0, 12, DYE));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "10, 1, 12; 10, 1, 3");
    Drag(Slot(3), Slot(3));
    Drag(Slot(3), Worn(EQUIP_OFF_HAND));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM) + TakeSent(REQUEST_EQUIP), "") << "its own slot, and one that it doesn't fit";

    Drag(Slot(1), Worn(EQUIP_OFF_HAND));
    EXPECT_TRUE(Wears(EQUIP_OFF_HAND, SHIELD));
    Click(Slot(0), true);
    EXPECT_TRUE(Wears(EQUIP_MAIN_HAND, STAFF));
    Drag(Worn(EQUIP_CHEST), Slot(0));
    EXPECT_EQ(TakeSent(REQUEST_UNEQUIP), "") << "what is worn doesn't change places";
    Drag(Worn(EQUIP_CHEST), Bag(1));
    EXPECT_TRUE(Holds(1, 1, COAT));
}

TEST_F(Inventory, ADragThatRestsOnABagOpensIt) {
    PickUp(Slot(2));
    PointAt(Bag(1));
    Settle(40);
    ASSERT_TRUE(Slot(0)) << "the drag's source lives on";
    DropOn(Slot(4, 1));
    EXPECT_TRUE(Holds(1, 4, TONICS));
    EXPECT_FALSE(Slot(0));
    EXPECT_EQ(Query([] { return PrGetInt(PrIntInventoryBag); }), 2);
}

TEST_F(Inventory, ADoubleClickOnABagUsesNothing) {
    Click(Bag(1));
    Click(Bag(0));
    PointAt(Slot(0));                               // the window has grown
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_EQUIP), "");
}

TEST_F(Inventory, TheOpenBagComesBackAfterAllOfThem) {
    Give(100, {100'945, {ITEM_MODEL_SHIELD, ITEM_TYPE_CONTAINER}});
    player.Receive(MSG_BAG, OWN, 1, BAG_EQUIPMENT_PACK, 40, 20, 100);
    Settle();
    Open(GM_WINDOW_BAGS);
    EXPECT_FALSE(Slot(0));
    player.net.Do([] { FrameClose(GmViewGetWindow(GM_WINDOW_BAGS)); });
    Settle();
    EXPECT_TRUE(Slot(0));
}

TEST_F(Inventory, AnItemThatGoesEndsItsDragAndItsQuestion) {
    PickUp(Slot(2));
    player.Receive(MSG_ITEM_REMOVED, TONICS);
    DropOn(Slot(12));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "");

    Drag(Slot(4), Bag(TRASH));
    EXPECT_TRUE(player.WaitForText("Destroy 125 Timber"));
    player.Receive(MSG_ITEM_REMOVED, TIMBER);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0}));

    Drag(Bag(1), Bag(TRASH));
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0})) << "a bag that isn't empty";
    Drag(Slot(5), Bag(TRASH));
    player.Receive(MSG_ITEM_QUANTITY, LINEN, 200);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0})) << "he was asked about fewer";
    player.Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID + 1);
    Settle();
    Drag(Bag(1), Bag(TRASH));
    EXPECT_TRUE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0}));
    player.Receive(MSG_ITEM_SLOT, OWN, FEATHERS, FIRST_BAG_ID + 1, 0);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0})) << "something has come into the empty bag";
    Drag(Slot(5), Bag(TRASH));
    player.Click("\"OK\"");
    EXPECT_EQ(TakeSent(REQUEST_DESTROY_ITEM), "13");
}

struct InventoryInTheField : Inventory {
    InventoryInTheField() : Inventory(SERVER_MEADOW) {}
    void Drop(HFrame frame) {
        PickUp(frame);
        player.net.Window().Move(400, 200);
        Settle(1);
        player.net.Window().Release();
        Settle();
    }
};

TEST_F(InventoryInTheField, MovesBagsAndDropsThings) {
    enum : u32 { GOLD = 13 };
    Drag(Bag(1), Bag(2));
    EXPECT_EQ(TakeSent(REQUEST_SWAP_BAGS), "1, 2");
    player.Receive(MSG_ITEM_REMOVED, GEM);
    Drag(Bag(1), Slot(15));
    EXPECT_EQ(TakeSent(REQUEST_UNEQUIP_BAG), "2, 1, 16");

    Open(GM_WINDOW_QUESTS);
    for (u32 child : {GM_CHILD_WINDOW + u32(GM_WINDOW_QUESTS), u32(GM_CHILD_CHAT), u32(GM_CHILD_HEALTH)})
        Drag(Slot(0), Query([=] { return FrameGetChild(GmViewGetFrame(), child); }));
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "");
    player.net.Do([] { GmViewCloseWindow(GM_WINDOW_QUESTS); });
    Drop(Slot(0));
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "8, 1");
    Drop(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD}));
    player.Click("All (1p 250g)");
    player.Click("\"Drop\"");
    EXPECT_EQ(TakeSent(REQUEST_DROP_GOLD), "1250");

    // Beside a set that isn't held, which is drawn smaller than its place
    const FrameGeometry bar =
        Query([] { return FrameGetGeometry(FrameGetChild(GmViewGetFrame(), GM_CHILD_WEAPON_BAR)); });
    PickUp(Slot(1));
    player.net.Window().Move(bar.position.x + bar.size.width - 2, bar.position.y + bar.size.height - 2);
    Settle(1);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "");
    EXPECT_EQ(TakeSent(REQUEST_WEAPON_SET), "3");
}

TEST_F(InventoryInTheField, WhoTradesIsWarnedBeforeHeDropsSomething) {
    player.Receive(MSG_TRADE_STARTED, 0, Query(MsCliGetPlayerNumber));
    Settle();
    Drop(Slot(4));
    player.Click("Inventory: ");
    EXPECT_FALSE(IsDrawn("really want to drop")) << "half of it, behind the bags";
    Drop(Slot(4));
    EXPECT_FALSE(IsDrawn("All (125)")) << "which looks as if he offered it";
    player.Click("\"Yes\"");
    player.Click("All (125)");
    player.Click("\"Drop\"");
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "12, 125");
}

TEST_F(Inventory, EquipsAHero) {
    enum : u32 { ROSTER = 9 };
    constexpr u32 hero = 3, agent = SERVER_HIRELING, inventory = 2, worn = 50, equipment = 2;
    player.Receive(MSG_BAG, inventory, equipment, BAG_INDEX_NONE, worn, EQUIP_NONE, 0);
    player.Receive(MSG_HERO_AVAILABLE, hero, 20, 1, 2, 0, 0, 0, 0);
    player.Receive(MSG_HERO_ACTIVATED, hero, agent, inventory, 0);
    player.Receive(MSG_HERO_JOINED, SERVER_PARTY, Query(MsCliGetPlayerNumber), agent, hero, 20);
    Settle();
    Click(FindFrame(GM_WINDOW_INVENTORY, {ROSTER, agent}));
    Drag(Slot(0), Worn(EQUIP_MAIN_HAND));
    EXPECT_EQ(TakeSent(REQUEST_EQUIP) + TakeSent(REQUEST_EQUIP_HERO), "40, 8");
    player.Receive(MSG_ITEM_NEW_SLOT, inventory, STAFF, worn, EQUIP_MAIN_HAND);
    Settle();
    Drag(Worn(EQUIP_MAIN_HAND), Slot(0));
    EXPECT_EQ(TakeSent(REQUEST_UNEQUIP) + TakeSent(REQUEST_UNEQUIP_HERO), "40, 0, 1, 0");
}

TEST_F(Inventory, WhatIsMovedCanBeMovedOnAtOnce) {
    BeforeAnswer([&] {
        Drag(Slot(2), Slot(12));
        Drag(Slot(12), Slot(13));
        Drag(Slot(0), Slot(1));                     // these change places
        Drag(Slot(0), Slot(14));
    });
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "10, 1, 12; 10, 1, 13; 8, 1, 1; 9, 1, 14");
    Settle(20);
    const std::vector<u32> items = Query([] { return ItCliGetBagItems(0); });
    EXPECT_EQ(items[13], TONICS);
    EXPECT_EQ(items[1], STAFF);
    EXPECT_EQ(items[14], SHIELD);
    EXPECT_EQ(items[0] + items[2] + items[12], 0u);
}

TEST_F(Inventory, WhatCannotBeMovedComesBack) {
    player.RunOnServer([](ServerLink& link) { ServerClerk(link).Own().items.erase(TONICS); });
    Drag(Slot(2), Slot(12));
    EXPECT_EQ(Query([] { return ItCliGetBagItems(0)[12]; }), TONICS);
    player.net.AdvanceTime(5100);
    Settle();
    EXPECT_EQ(Query([] { return ItCliGetBagItems(0)[2]; }), TONICS);
}

TEST_F(Inventory, WhereSomethingHasComeMeanwhileEverythingIsStillSeen) {
    BeforeAnswer([&] {
        Drag(Slot(2), Slot(12));
        Drag(Slot(3), Slot(2));
        player.net.Do([] { ItCliOnItemPlaced(OWN, LINEN, FIRST_BAG_ID, 12); });
        const std::vector<u32> items = Query([] { return ItCliGetBagItems(0); });
        for (u32 item : {TONICS, DYE, LINEN})
            EXPECT_EQ(std::ranges::count(items, item), 1) << item;
    });
}

TEST_F(Inventory, ADoubleClickUsesWhatItBeganOn) {
    Click(Slot(2));
    player.Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, SHIELD);
    player.net.Window().Press(EvtButtonLeft, true);
    player.net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_EQUIP), "") << "the shield came meanwhile";
}

TEST_F(Inventory, SplitsAStack) {
    player.net.Window().KeyDown(EvtKeyShift);
    Drag(Slot(2), Slot(10));
    player.net.Window().KeyUp(EvtKeyShift);
    ASSERT_TRUE(player.WaitForText("All (12)"));
    player.Type(u"15");
    player.Receive(MSG_ITEM_QUANTITY, TONICS, 9);
    player.Click("All (9)");
    player.PressKey(EvtKeyBackspace);
    player.Type(u"4");
    player.PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeSent(REQUEST_SPLIT_STACK), "10, 4, 1, 10");

    player.net.Window().KeyDown(EvtKeyShift);
    Drag(Slot(4), Slot(11));
    player.net.Window().KeyUp(EvtKeyShift);
    player.Type(u"5");
    player.PressKey(EvtKeyHome);
    player.Type(u"11");
    player.PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeSent(REQUEST_SPLIT_STACK), "12, 115, 1, 11");

    player.net.Window().KeyDown(EvtKeyShift);
    Drag(Slot(4), Slot(1));
    player.net.Window().KeyUp(EvtKeyShift);
    EXPECT_FALSE(IsDrawn("How many")) << "they can't change places with a part of it";

    player.net.Window().KeyDown(EvtKeyShift);
    Drag(Slot(4), Slot(11));
    player.net.Window().KeyUp(EvtKeyShift);
    EXPECT_TRUE(player.WaitForText("How many"));
    player.Receive(MSG_ITEM_NEW_SLOT, OWN, TIMBER, Query([] { return ItCliGetBagId(BAG_STORAGE); }), 0);
    Settle();
    EXPECT_FALSE(IsDrawn("How many")) << "he no longer has it with him";
}

TEST_F(Inventory, AHeroGivesHisWeaponAway) {
    player.RunOnServer([](ServerLink& link) {
        ServerClerk clerk(link);
        clerk.EquipHero(STAFF);
        clerk.Equip(STAFF);
    });
    EXPECT_TRUE(Wears(EQUIP_MAIN_HAND, STAFF));
    EXPECT_EQ(Query([] { return ItCliGetItemBagIndex(SWORD); }), 0u) << "he gets nothing for it";
}

TEST_F(Inventory, StoresItemsAndGold) {
    enum : u32 { TABS = 0, MATERIALS = 14, DEPOSIT_PROMPT = 4, GOLD_EDIT = 1 };
    player.Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1);
    ASSERT_TRUE(player.WaitForText("Deposit gold"));
    Drag(Slot(4), FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    EXPECT_TRUE(Holds(BAG_MATERIALS, 0, TIMBER));
    Drag(Slot(2), FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    Drag(Slot(2), FindFrame(GM_WINDOW_STORAGE, {TABS, 0}));
    EXPECT_TRUE(Holds(BAG_STORAGE, 0, TONICS));
    player.SaveScreenshot("Storage");
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    EXPECT_EQ(Query([] { return PrGetInt(PrIntStorageBagPage); }), MATERIALS) << "it opens there again";

    PickUp(Query([] {
        const HFrame page = HFrame(FrameSendMessage(FrameGetChild(GmViewGetWindow(GM_WINDOW_STORAGE), TABS),
                                                    CTL_PAGE_GET, MATERIALS));
        return FrameGetChild(page, ItCliGetMaterialKind(TIMBER));
    }));
    player.Receive(MSG_ITEM_NEW_SLOT, OWN, TIMBER, FIRST_BAG_ID, 12);
    TakeSent(REQUEST_MOVE_ITEM);
    DropOn(Slot(15));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "12, 1, 15") << "it only lay elsewhere by then";

    player.Click("Deposit gold");
    player.Click("All (1p 250g)");
    player.Receive(MSG_GOLD_LOST, OWN, 1000);
    player.Click("\"Deposit\"");
    EXPECT_EQ(TakeSent(REQUEST_STORE_GOLD), "0, 4250") << "no more than there is by then";
    player.Click("Withdraw gold");
    player.Type(u"5");
    player.PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeSent(REQUEST_STORE_GOLD), "5, 4245") << "the first hasn't been answered";

    // A pane goes while another one is open.
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, 0}));
    player.Receive(MSG_BAG_REMOVED, OWN, Query([] { return ItCliGetBagId(BAG_STORAGE); }));
    EXPECT_FALSE(FindFrame(GM_WINDOW_STORAGE, {TABS, 0}));
    constexpr u32 storageType = 4, pane = 60;
    player.Receive(MSG_BAG, OWN, storageType, BAG_STORAGE, pane, 0, 0);
    player.Receive(MSG_BAG_SIZE, OWN, pane, 25);
    EXPECT_TRUE(FindFrame(GM_WINDOW_STORAGE, {TABS, 0})) << "it has got its slots";
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, 1}));
    EXPECT_TRUE(player.WaitForText("Deposit gold"));

    const struct { u32 carried, stored, deposit, withdraw; } limits[] = {
        {100'000, 5, 100'000, 0}, {99'500, 2000, 99'500, 500}, {7, 999'999, 1, 99'993}, {200'000, 2'000'000, 0, 0}};
    for (const auto& c : limits) {
        for (auto [code, amount] : {std::pair{338, ~0u}, {339, ~0u}, {323, c.carried}, {336, c.stored}})
            player.Receive(code, OWN, amount);
        EXPECT_EQ(Query(GmGoldMaxDeposit), c.deposit);
        EXPECT_EQ(Query(GmGoldMaxWithdraw), c.withdraw);
    }
}

TEST_F(Inventory, SalvagesWithAKit) {
    constexpr u32 kit = 100, axe = 101, part = 102, kitKind = 606 << 20 | KIT_SALVAGE << 8;
    Give(
        kit,
        {100'958, {ITEM_MODEL_KIT, ITEM_TYPE_KIT, 0, 0, 5, ITEM_USABLE}, 1, kitKind, ITEM_NO_RECIPE, FIRST_BAG_ID, 10});
    Give(axe, {100'942, {ITEM_MODEL_SWORD, 2, 0, 0, 5, ITEM_PREFIX}, 1, 0, 1, FIRST_BAG_ID, 11});
    Give(part, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
    Click(Slot(10), true);
    Click(Slot(2));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), "") << "a tonic has nothing to save";
    Click(Slot(10), true);
    Click(Slot(11));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), "1, 100, 101");

    Click(Slot(10), true);                          // before the answer comes
    Click(Slot(4));
    player.Receive(MSG_SALVAGE_OFFER, OWN, axe, 1, &part);
    ASSERT_TRUE(player.WaitForText("will break is 50%"));
    player.SaveScreenshot("Salvage");
    player.Click("Crafting materials");
    player.Click("\"Salvage\"");
    player.Click("\"No\"");
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE_MATERIALS), "");
    player.Click("Keen Edge");
    Click(FindFrame(GM_WINDOW_SALVAGE, {2}));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE_COMPONENT) + TakeSent(REQUEST_CANCEL_SALVAGE), "0");
    EXPECT_FALSE(FindFrame(GM_WINDOW_SALVAGE));

    constexpr u32 find = 103;
    Give(find, {100'942, {ITEM_MODEL_SWORD, 2, 0, 0, 5, ITEM_PREFIX | ITEM_SALVAGE_ASKS}, 1, 0, 1, FIRST_BAG_ID, 12});
    Click(Slot(10), true);
    Click(Slot(12));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), "1, 100, 103");
    player.PressKey(EvtKeyEnter);
    player.Type(u"on my");
    player.Receive(MSG_SALVAGE_OFFER, OWN, find, 1, &part);
    ASSERT_TRUE(player.WaitForText("\"Yes\""));
    player.Type(u" way");
    const auto question = [] { return FrameGetChild(GmViewGetFrame(), GM_CHILD_ASK_SALVAGE_RARE); };
    EXPECT_TRUE(Query([=] { return FrameTestStyle(question(), FRAME_STYLE_MODAL); }))
        << "a click in the inventory would hide it";
    TakeSent(REQUEST_CONFIRM_SALVAGE);
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(Query(question)) << "the end of a line in the chat is no answer";
    player.PressKey(EvtKeyEscape);
    EXPECT_FALSE(Query(question));
    EXPECT_EQ(TakeSent(REQUEST_CONFIRM_SALVAGE) + TakeSent(REQUEST_SALVAGE_MATERIALS), "");
    Click(Slot(10), true);
    Click(Slot(12));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), "1, 100, 103") << "he has thought better of it";
}

TEST_F(Inventory, UpgradesAfterAsking) {
    constexpr u32 edge = 100, forAnyWeapon = 603 << 20 | 37 << 8;
    const ServerItem part = {100'958,
                             {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE, 0, 0, 5, ITEM_USABLE | ITEM_SUFFIX},
                             1,
                             forAnyWeapon,
                             ITEM_NO_RECIPE,
                             FIRST_BAG_ID,
                             10};
    player.RunOnServer([&](ServerLink& link) { ServerClerk(link).Own().items[edge] = part; });
    Give(edge, part);
    Click(Slot(10), true);
    Click(Slot(0));
    ASSERT_TRUE(player.WaitForText("This is what"));    // when the server has answered both
    EXPECT_EQ(TakeSent(REQUEST_START_UPGRADE), "1, 8");
    EXPECT_EQ(TakeSent(REQUEST_CHOOSE_UPGRADE), "1, 100");
    player.SaveScreenshot("Upgrade");
    player.Click("\"Cancel\"");
    EXPECT_EQ(TakeSent(REQUEST_CANCEL_UPGRADE) + TakeSent(REQUEST_CONFIRM_UPGRADE), "-");

    Click(Slot(10), true);
    Click(Slot(0));
    ASSERT_TRUE(player.WaitForText("This is what"));
    BeforeAnswer([&] {
        const UpgradeRequest next = {1, STAFF, edge};
        player.net.Do([&] { FrameBroadcastMessage(UI_MSG_UPGRADE_REQUESTED, &next); });
        EXPECT_FALSE(FindFrame(GM_WINDOW_UPGRADE)) << "he would agree to the next one";
    });
    Settle();
    ASSERT_TRUE(player.WaitForText("This is what"));
    player.Receive(MSG_ITEM_REMOVED, STAFF);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_UPGRADE)) << "there is nothing to agree to";

    TakeSent(REQUEST_CHOOSE_UPGRADE);
    BeforeAnswer([&] {
        player.net.Do([&] {
            const UpgradeRequest wanted[] = {{1, SWORD, edge}, {0, SHIELD, GEM}};
            for (const UpgradeRequest& one : wanted)
                FrameBroadcastMessage(UI_MSG_UPGRADE_REQUESTED, &one);
            ItCliOnUpgradeOpened(OWN, SWORD, {});   // by a server that takes one after the other
        });
    });
    EXPECT_TRUE(TakeSent(REQUEST_CHOOSE_UPGRADE).starts_with("1, 100"))
        << "the sword isn't offered what is for the shield";

    Settle();
    TakeSent(REQUEST_START_UPGRADE);
    const UpgradeRequest late = {1, SWORD, edge};
    const auto begin = [&] { player.net.Do([&] { FrameBroadcastMessage(UI_MSG_UPGRADE_REQUESTED, &late); }); };
    BeforeAnswer([&] {
        begin();
        player.net.AdvanceTime(6'000);
        begin();
    });
    EXPECT_EQ(TakeSent(REQUEST_START_UPGRADE), "1, 3; 1, 3") << "no answer may ever come";

    Settle();
    player.net.Do([] { ItCliOnUpgradeRefused(0); });
    BeforeAnswer([&] {
        begin();
        player.net.AdvanceTime(4'000);
        player.net.Do([] { ItCliOnUpgradeOpened(OWN, SWORD, {}); });
        player.net.AdvanceTime(4'000);
        begin();
    });
    EXPECT_EQ(TakeSent(REQUEST_START_UPGRADE), "1, 3") << "the first one is on its way";
}

// All of it with the practice server's answers.
TEST_F(Inventory, AFindIsIdentifiedTakenApartAndItsPartImprovesASword) {
    enum : u32 { FIND = 7, LOUPE, HAMMER, PRIMER, ALBUM };          // slots
    player.RunOnServer([](ServerLink& link) {
        const std::vector<ServerItem> offered = ServerGetOffered();
        ServerClerk clerk(link);
        clerk.Carry(ServerGetLoot(0));
        for (u32 i : {7, 8, 10, 11})
            clerk.Carry(offered[i]);
    });
    Settle();
    Click(Slot(LOUPE), true);
    Click(Slot(0));
    EXPECT_TRUE(player.WaitForText("nothing to find out"));
    Click(Slot(LOUPE), true);
    Click(Slot(FIND));
    PointAt(Slot(FIND));
    EXPECT_TRUE(player.WaitForText("Moonlit Blade"));

    Click(Slot(HAMMER), true);
    Click(Slot(FIND));
    player.Click("Keen Edge");
    player.net.AdvanceTime(200);                    // it is read by now
    BeforeAnswer([&] {
        Click(FindFrame(GM_WINDOW_SALVAGE, {2}));
        player.net.AdvanceTime(6'000);
    });
    const auto edge = [] { return ItCliGetUpgradeKind(ItCliGetBagItems(0)[LOUPE]) != ITEM_TYPE_NONE; };
    ASSERT_TRUE(player.WaitUntil(edge)) << "in the first free slot";
    Settle();
    Click(Slot(LOUPE), true);
    Click(Worn(EQUIP_MAIN_HAND));
    ASSERT_TRUE(player.WaitForText("This is what"));
    player.net.AdvanceTime(200);
    player.Click("\"Upgrade\"");
    EXPECT_TRUE(player.WaitUntil([] { return ItCliGetItemInfo(SWORD).flags & ITEM_PREFIX; }));

    Click(Slot(PRIMER), true);
    player.SaveScreenshot("Primer");
    player.Click("\"Cancel\"");
    Click(Slot(ALBUM), true);
    EXPECT_TRUE(player.WaitForText("A Feather"));
    player.SaveScreenshot("Album");
}

TEST_F(Inventory, AnUpgradeMakesAFindAsGoodAsWasShown) {
    enum : u32 { FIND = 7, EDGE, POMMEL };          // slots
    player.RunOnServer([](ServerLink& link) {
        for (const ServerItem& item : {ServerGetLoot(0), ServerGetEdge(), ServerGetOffered().back()})
            ServerClerk(link).Carry(item);
    });
    Settle();
    const std::vector<u32> bag = Query([] { return ItCliGetBagItems(0); });
    const auto isBetter = [&] { return player.WaitForText("Damage: 4 more with each blow"); };
    Click(Slot(EDGE), true);
    Click(Slot(FIND));
    EXPECT_TRUE(player.WaitForText("already has a part like this"));
    EXPECT_TRUE(Holds(0, EDGE, bag[EDGE]));
    Click(Slot(POMMEL), true);
    Click(Slot(FIND));
    ASSERT_TRUE(player.WaitForText("This is what"));
    EXPECT_TRUE(isBetter());
    player.Click("\"Upgrade\"");
    EXPECT_TRUE(player.WaitUntil([&] { return !ItCliItemExists(bag[POMMEL]); }));
    PointAt(Slot(FIND));
    EXPECT_TRUE(isBetter());
}

TEST_F(Inventory, TakesOneThingApartAfterTheOther) {
    enum : u32 { PLAIN_SWORD = 7, FIND, HAMMERS, PLAIN_SHIELD };    // slots
    player.RunOnServer([](ServerLink& link) {
        ServerItem find = ServerGetLoot(0), hammers = ServerGetOffered()[8];
        find.info.flags &= ~ITEM_SALVAGE_ASKS;
        hammers.quantity = 3;
        for (const ServerItem& item : {ServerGetOffered()[5], find, hammers, ServerGetOffered()[6]})
            ServerClerk(link).Carry(item);
    });
    Settle();
    const std::vector<u32> bag = Query([] { return ItCliGetBagItems(0); });
    BeforeAnswer([&] {
        for (u32 slot : {PLAIN_SWORD, FIND}) {
            Click(Slot(HAMMERS), true);
            Click(Slot(slot));
        }
    });
    EXPECT_TRUE(player.WaitUntil([&] { return !ItCliItemExists(bag[PLAIN_SWORD]); }));
    EXPECT_TRUE(player.WaitUntil([] { return GmViewGetWindow(GM_WINDOW_SALVAGE); })) << "he is asked what to take";
    Settle();
    PointAt(FindFrame(GM_WINDOW_SALVAGE, {2}));
    player.net.Window().Press();
    player.net.Window().Release();
    Settle();
    EXPECT_TRUE(FindFrame(GM_WINDOW_SALVAGE)) << "he meant what lies behind it";

    player.net.Do([&] { ItCliStartSalvage(bag[HAMMERS], bag[PLAIN_SHIELD]); });
    EXPECT_TRUE(player.WaitUntil([&] { return !ItCliItemExists(bag[PLAIN_SHIELD]); }));
    EXPECT_FALSE(FindFrame(GM_WINDOW_SALVAGE)) << "the question gives way";
    EXPECT_TRUE(Holds(0, FIND, bag[FIND]));
}

TEST_F(Inventory, WhatIsSavedFallsFromFullBags) {
    u32 find = 0, hammer = 0;
    player.RunOnServer([&](ServerLink& link) {
        ServerClerk clerk(link);
        ServerItem blade = ServerGetLoot(0);
        blade.info.flags &= ~ITEM_SALVAGE_ASKS;
        clerk.Carry(blade);
        find = clerk.Own().lastItem;
        clerk.Carry(ServerGetOffered()[8]);
        hammer = clerk.Own().lastItem;
        while (clerk.Carry(ServerGetOffered()[5])) {}
    });
    player.net.Do([&] { ItCliStartSalvage(hammer, find); });
    ASSERT_TRUE(player.WaitUntil([] { return GmViewGetWindow(GM_WINDOW_SALVAGE); }));
    player.net.Do([] { ItCliSalvageComponent(0); });
    EXPECT_TRUE(player.WaitUntil([&] { return !ItCliItemExists(hammer); }));
    player.RunOnServer([](ServerLink& link) { EXPECT_EQ(link.visit.ground.size(), 1u); });
}

TEST_F(Inventory, DyesArmour) {
    enum : u32 { APPLY = 0, DYES = 2, PREVIEW = 6 };
    constexpr u32 blue = 100;
    Give(blue, {100'948,
                {ITEM_MODEL_DYE, ITEM_TYPE_DYE, 0, 2, 0, ITEM_STACKS | ITEM_IS_DYED},
                2,
                0,
                ITEM_NO_RECIPE,
                FIRST_BAG_ID,
                10});
    Click(Slot(3), true);
    Click(Worn(EQUIP_CHEST));
    ASSERT_TRUE(FindFrame(GM_WINDOW_DYE));
    Drag(Slot(3), FindFrame(GM_WINDOW_DYE, {DYES + 1}));
    Drag(Slot(10), FindFrame(GM_WINDOW_DYE, {DYES + 2}));
    player.SaveScreenshot("Dye");
    Drag(Slot(10), FindFrame(GM_WINDOW_DYE, {DYES + 1}));
    EXPECT_TRUE(player.WaitForText("More of the same dye"));
    EXPECT_FALSE(IsEnabled(FindFrame(GM_WINDOW_DYE, {APPLY})));
    Drag(Slot(3), FindFrame(GM_WINDOW_DYE, {DYES + 3}));
    Click(FindFrame(GM_WINDOW_DYE, {APPLY}));
    EXPECT_EQ(TakeSent(REQUEST_DYE_ITEM), "4, [100, 100, 11]") << "one dye fills one slot only";
    player.SaveScreenshot("Dyed");
}

TEST_F(Inventory, HeadgearIsWornWhereThePlayerWants) {
    constexpr u32 helmMenu = 18;
    const auto isShown = [] {
        bool shown = false;
        ItCliGetEquippedItem(OWN, EQUIP_HEAD, &shown);
        return shown;
    };
    EXPECT_TRUE(Query(isShown));
    Click(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, helmMenu}));
    player.Click("\"Hidden in towns\"");
    EXPECT_TRUE(player.WaitUntil([=] { return !isShown(); }));
    Click(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, helmMenu}));
    player.Click("\"Hidden in the field\"");
    EXPECT_TRUE(player.WaitUntil(isShown));
    EXPECT_EQ(TakeSent(REQUEST_SET_EQUIPMENT_VISIBILITY), "4, 12; 8, 12");
}

TEST_F(Inventory, ShowsAllBagsAndWhatWaits) {
    Open(GM_WINDOW_BAGS);
    Open(GM_WINDOW_EQUIP_SETS);
    player.Receive(MSG_BAG, OWN, 3, BAG_AUXILIARY, 40, 8, 0);
    player.Receive(MSG_ITEM_NEW_SLOT, OWN, GEM, 40, 0);
    Open(GM_WINDOW_UNCLAIMED_ITEMS);
    EXPECT_FALSE(Slot(0)) << "the first bags are in the other window now";
    player.SaveScreenshot("Bags");
    player.Click("Take all");
    EXPECT_EQ(TakeSent(REQUEST_ACCEPT_FOUND_ITEMS), "40");
    player.Receive(MSG_ITEM_NEW_SLOT, OWN, GEM, 2, 0);
    EXPECT_FALSE(FindFrame(GM_WINDOW_UNCLAIMED_ITEMS));
}

}  // namespace
