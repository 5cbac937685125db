#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCliSalvage.h"
#include "Item/ItCliServer.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmItemSplit.h"
#include "Ui/Game/Item/InvSlot.h"

namespace {

class Inventory : public InventoryStage {
protected:
    using InventoryStage::InventoryStage;
    bool WaitForBagItem(u32 bag, u32 slot, u32 item) {
        return WaitUntil([=] { return ItCliGetBagItems(bag)[slot] == item; });
    }
    bool WaitForEquippedItem(u32 slot, u32 item) {
        return WaitUntil([=] { return ItCliGetEquippedItem(OWN, slot) == item; });
    }
};

TEST_F(Inventory, DraggingMovesSwapsAndEquipsItems) {
    EXPECT_TRUE(WaitForText("\"Inventory: "));
    PointAt(FindSlot(0));
    EXPECT_TRUE(WaitForText("Staff of Still Water"));
    SaveScreenshot("Inventory");

    Drag(FindSlot(2), FindSlot(12));
    EXPECT_TRUE(WaitForBagItem(0, 12, TONICS));
    Drag(FindSlot(12), FindSlot(3));
    EXPECT_TRUE(WaitForBagItem(0, 12, DYE));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "10, 1, 12; 10, 1, 3");
    Drag(FindSlot(3), FindSlot(3));
    Drag(FindSlot(3), FindEquipment(EQUIP_OFF_HAND));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM) + TakeSent(REQUEST_EQUIP), "") << "dropped on its own slot or a wrong one";

    Drag(FindSlot(1), FindEquipment(EQUIP_OFF_HAND));
    EXPECT_TRUE(WaitForEquippedItem(EQUIP_OFF_HAND, SHIELD));
    Click(FindSlot(0), true);
    EXPECT_TRUE(WaitForEquippedItem(EQUIP_MAIN_HAND, STAFF));
    Drag(FindEquipment(EQUIP_CHEST), FindSlot(0));
    EXPECT_EQ(TakeSent(REQUEST_UNEQUIP), "") << "equipped items aren't swapped with items in bags";
    Drag(FindEquipment(EQUIP_CHEST), FindBag(1));
    EXPECT_TRUE(WaitForBagItem(1, 1, COAT));
}

TEST_F(Inventory, OpenBagClosesWhenItChangesPlaces) {
    Receive(MSG_BAGS_SWAPPED, OWN, 0, 1);
    Settle();
    EXPECT_FALSE(FindSlot(0)) << "it would still show the items of the other bag";
    Click(FindBag(0));
    Drag(FindSlot(0), FindSlot(3));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "15, 2, 3");
}

TEST_F(Inventory, BagOpensWhenADraggedItemRestsOnIt) {
    PickUp(FindSlot(2));
    PointAt(FindBag(1));
    Settle(40);
    ASSERT_TRUE(FindSlot(0)) << "the slot that is dragged from must exist until the drag ends";
    DropOn(FindSlot(4, 1));
    EXPECT_TRUE(WaitForBagItem(1, 4, TONICS));
    EXPECT_FALSE(FindSlot(0));
    EXPECT_EQ(Query([] { return PrGetInt(PrIntInventoryBag); }), 2);
}

TEST_F(Inventory, DoubleClickOnABagDoesNotUseAnItem) {
    Click(FindBag(1));
    Click(FindBag(0));
    PointAt(FindSlot(0));                           // as if the growing window had put this slot there
    net.Window().Press(EvtButtonLeft, true);
    net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_EQUIP), "");
}

TEST_F(Inventory, BagReopensWhenAllBagsWindowCloses) {
    Give(100, {100'945, {ITEM_MODEL_SHIELD, ITEM_TYPE_CONTAINER}});
    Receive(MSG_BAG, OWN, 1, BAG_EQUIPMENT_PACK, 40, 20, 100);
    Settle();
    OpenWindow(GM_WINDOW_BAGS);
    EXPECT_FALSE(FindSlot(0));
    net.Do([] { FrameClose(GmViewGetWindow(GM_WINDOW_BAGS)); });
    Settle();
    EXPECT_TRUE(FindSlot(0));
}

TEST_F(Inventory, ItemChangesCancelDragsAndPrompts) {
    PickUp(FindSlot(2));
    Receive(MSG_ITEM_REMOVED, TONICS);
    PointAt(FindBag(1));
    Settle(40);
    EXPECT_TRUE(FindSlot(0)) << "a bag only opens while something is dragged";
    net.Window().Release();
    Settle();

    Drag(FindSlot(4), FindBag(TRASH));
    EXPECT_TRUE(WaitForText("Destroy 125 Timber"));
    Receive(MSG_ITEM_REMOVED, TIMBER);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0}));

    Drag(FindBag(1), FindBag(TRASH));
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0})) << "only empty bags can be destroyed";
    Drag(FindSlot(5), FindBag(TRASH));
    Receive(MSG_ITEM_QUANTITY, LINEN, 200);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0})) << "the prompt was about a smaller quantity";
    Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID + 1);
    Settle();
    Drag(FindBag(1), FindBag(TRASH));
    EXPECT_TRUE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0}));
    Receive(MSG_ITEM_ADDED, OWN, FEATHERS, FIRST_BAG_ID + 1, 0);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH, 0})) << "the bag isn't empty any longer";
    Drag(FindSlot(5), FindBag(TRASH));
    Click("\"OK\"");
    EXPECT_EQ(TakeSent(REQUEST_DESTROY_ITEM), "13");
}

struct InventoryOutsideTowns : Inventory {
    InventoryOutsideTowns() : Inventory(SERVER_MEADOW) {}
};

TEST_F(InventoryOutsideTowns, MovesBagsAndDropsItemsAndGold) {
    Drag(FindBag(1), FindBag(2));
    EXPECT_EQ(TakeSent(REQUEST_SWAP_BAGS), "1, 2");
    Receive(MSG_ITEM_REMOVED, GEM);
    Drag(FindBag(1), FindSlot(15));
    Drag(FindBag(1), FindBag(0));
    EXPECT_EQ(TakeSent(REQUEST_UNEQUIP_BAG), "2, 1, 16; 2, 1, 0");
    Drag(FindBag(1), FindBag(2));
    EXPECT_EQ(TakeSent(REQUEST_SWAP_BAGS), "1, 2") << "an empty bag";
    Receive(MSG_BAG_MOVED, OWN, 3, FIRST_BAG_ID + 1, 5, POUCH);
    Drag(FindBag(3), FindBag(1));
    EXPECT_EQ(TakeSent(REQUEST_SWAP_BAGS), "3, 1");

    OpenWindow(GM_WINDOW_QUESTS);
    for (u32 child : {GM_CHILD_WINDOW + u32(GM_WINDOW_QUESTS), u32(GM_CHILD_CHAT), u32(GM_CHILD_HEALTH)})
        Drag(FindSlot(0), GetChild(child));
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "");
    net.Do([] { GmViewCloseWindow(GM_WINDOW_QUESTS); });
    DropOnGround(FindSlot(0));
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "8, 1");
    DropOnGround(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD}));
    Click("All (1p 250g)");
    Click("\"Drop\"");
    EXPECT_EQ(TakeSent(REQUEST_DROP_GOLD), "1250");

    // Drop the shield next to the icon of an inactive weapon set. The icon is smaller than the area that accepts items.
    const FrameGeometry bar = GetGeometry(GetChild(GM_CHILD_WEAPON_BAR));
    PickUp(FindSlot(1));
    net.Window().Move(bar.position.x + bar.size.width - 2, bar.position.y + bar.size.height - 2);
    Settle(1);
    net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "");
    EXPECT_EQ(TakeSent(REQUEST_WEAPON_SET), "3");
}

TEST_F(InventoryOutsideTowns, WarnsBeforeDroppingItemsDuringATrade) {
    Receive(MSG_TRADE_STARTED, 0, Query(MsCliGetPlayerNumber));
    Settle();
    DropOnGround(FindSlot(4));
    EXPECT_TRUE(WaitForText("really want to drop"));
    Click("Inventory: ");
    EXPECT_FALSE(IsDrawn("really want to drop")) << "the bags would cover half of the question";
    DropOnGround(FindSlot(4));
    EXPECT_FALSE(IsDrawn("All (125)")) << "the player could think that this offers the item";
    Click("\"Yes\"");
    Click("All (125)");
    Click("\"Drop\"");
    EXPECT_EQ(TakeSent(REQUEST_DROP_ITEM), "12, 125");
}

TEST_F(Inventory, EquipsAndUnequipsAHero) {
    SelectHero();
    Drag(FindSlot(0), FindEquipment(EQUIP_MAIN_HAND));
    EXPECT_EQ(TakeSent(REQUEST_EQUIP) + TakeSent(REQUEST_EQUIP_HERO), "40, 8");
    for (const HFrame target : {FindSlot(12), FindBag(1)}) {
        Receive(MSG_ITEM_MOVED, SERVER_HERO_INVENTORY, STAFF, SERVER_HERO_WORN, EQUIP_MAIN_HAND);
        Settle();
        Drag(FindEquipment(EQUIP_MAIN_HAND), target);
    }
    EXPECT_EQ(TakeSent(REQUEST_UNEQUIP) + TakeSent(REQUEST_UNEQUIP_HERO), "40, 0, 1, 12; 40, 0, 2, 255");
    Receive(MSG_ITEM_MOVED, SERVER_HERO_INVENTORY, COAT, SERVER_HERO_WORN, EQUIP_CHEST);
    Drag(FindEquipment(EQUIP_CHEST), FindSlot(13));
    EXPECT_EQ(TakeSent(REQUEST_UNEQUIP_HERO), "") << "a hero's armour can't be changed";
}

TEST_F(Inventory, ItemsCanBeMovedAgainBeforeTheServerAnswers) {
    RunBeforeAnswer([&] {
        Drag(FindSlot(2), FindSlot(12));
        Drag(FindSlot(12), FindSlot(13));
        Drag(FindSlot(0), FindSlot(1));             // these are swapped
        Drag(FindSlot(0), FindSlot(14));
    });
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "10, 1, 12; 10, 1, 13; 8, 1, 1; 9, 1, 14");
    Settle(20);
    const std::vector<u32> items = Query([] { return ItCliGetBagItems(0); });
    EXPECT_EQ(items[13], TONICS);
    EXPECT_EQ(items[1], STAFF);
    EXPECT_EQ(items[14], SHIELD);
    EXPECT_EQ(items[0] + items[2] + items[12], 0u);
}

TEST_F(Inventory, WeaponSetsCanBeSkippedBeforeTheServerAnswers) {
    RunBeforeAnswer([&] {
        for (u32 i = 0; i < 2; ++i)
            net.Do([] { GmViewOnKeyDown({.code = GM_KEY_NEXT_WEAPON_SET}); });
    });
    EXPECT_TRUE(WaitUntil([] { return ItCliGetCurrentWeaponSet() == 2; }));
}

TEST_F(Inventory, RefusedMovesAreUndone) {
    RunOnServer([](ServerLink& link) { ServerClerk(link).Own().items.erase(TONICS); });
    Drag(FindSlot(2), FindSlot(12));
    EXPECT_EQ(Query([] { return ItCliGetBagItems(0)[12]; }), TONICS);
    net.AdvanceTime(5100);
    Settle();
    EXPECT_EQ(Query([] { return ItCliGetBagItems(0)[2]; }), TONICS);
}

TEST_F(Inventory, PendingMovesHideNoItems) {
    RunBeforeAnswer([&] {
        Drag(FindSlot(2), FindSlot(12));
        Drag(FindSlot(3), FindSlot(2));
        net.Do([] { ItCliOnItemPlaced(OWN, LINEN, FIRST_BAG_ID, 12); });
        const std::vector<u32> items = Query([] { return ItCliGetBagItems(0); });
        for (u32 item : {TONICS, DYE, LINEN})
            EXPECT_EQ(std::ranges::count(items, item), 1) << item;
    });
}

TEST_F(Inventory, DoubleClickDoesNotUseAnItemThatArrivedInBetween) {
    Click(FindSlot(2));
    Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, SHIELD);
    net.Window().Press(EvtButtonLeft, true);
    net.Window().Release();
    Settle();
    EXPECT_EQ(TakeSent(REQUEST_EQUIP), "") << "the shield arrived after the first click";
}

TEST_F(Inventory, SplitsStacks) {
    net.Window().KeyDown(EvtKeyShift);
    Drag(FindSlot(2), FindSlot(10));
    net.Window().KeyUp(EvtKeyShift);
    ASSERT_TRUE(WaitForText("All (12)"));
    Type(u"15");
    Receive(MSG_ITEM_QUANTITY, TONICS, 9);
    Click("All (9)");
    PressKey(EvtKeyBackspace);
    Type(u"4");
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeSent(REQUEST_SPLIT_STACK), "10, 4, 1, 10");

    net.Window().KeyDown(EvtKeyShift);
    Drag(FindSlot(4), FindSlot(11));
    net.Window().KeyUp(EvtKeyShift);
    Type(u"5");
    PressKey(EvtKeyHome);
    Type(u"11");
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeSent(REQUEST_SPLIT_STACK), "12, 115, 1, 11");

    net.Window().KeyDown(EvtKeyShift);
    Drag(FindSlot(4), FindSlot(1));
    net.Window().KeyUp(EvtKeyShift);
    EXPECT_FALSE(IsDrawn("How many")) << "a part of a stack can't be swapped with another item";

    net.Window().KeyDown(EvtKeyShift);
    Drag(FindSlot(4), FindSlot(11));
    net.Window().KeyUp(EvtKeyShift);
    EXPECT_TRUE(WaitForText("How many"));
    Receive(MSG_ITEM_MOVED, OWN, TIMBER, Query([] { return ItCliGetBagId(BAG_STORAGE); }), 0);
    Settle();
    EXPECT_FALSE(IsDrawn("How many")) << "the stack is no longer in the player's bags";
}

TEST_F(Inventory, PlayerCanTakeAHerosWeapon) {
    RunOnServer([](ServerLink& link) {
        ServerClerk clerk(link);
        clerk.EquipHero(STAFF);
        clerk.Equip(STAFF);
    });
    EXPECT_TRUE(WaitForEquippedItem(EQUIP_MAIN_HAND, STAFF));
    EXPECT_EQ(Query([] { return ItCliGetItemBagIndex(SWORD); }), 0u) << "the hero must not get the player's sword";
}

TEST_F(Inventory, StoresItemsAndGold) {
    enum : u32 { TABS = 0, MATERIALS = 14, DEPOSIT_PROMPT = 4, GOLD_EDIT = 1 };
    Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1);
    ASSERT_TRUE(WaitForText("Deposit gold"));
    Drag(FindSlot(4), FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    EXPECT_TRUE(WaitForBagItem(BAG_MATERIALS, 0, TIMBER));
    Drag(FindSlot(2), FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    Drag(FindSlot(2), FindFrame(GM_WINDOW_STORAGE, {TABS, 0}));
    EXPECT_TRUE(WaitForBagItem(BAG_STORAGE, 0, TONICS));
    SaveScreenshot("Storage");
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    EXPECT_EQ(Query([] { return PrGetInt(PrIntStorageBagPage); }), MATERIALS) << "the storage opens with the last page";

    PickUp(Query([] {
        const HFrame page = HFrame(FrameSendMessage(FrameGetChild(GmViewGetWindow(GM_WINDOW_STORAGE), TABS),
                                                    CTL_PAGE_GET, MATERIALS));
        return FrameGetChild(page, ItCliGetMaterialKind(TIMBER));
    }));
    Receive(MSG_ITEM_MOVED, OWN, TIMBER, FIRST_BAG_ID, 12);
    TakeSent(REQUEST_MOVE_ITEM);
    DropOn(FindSlot(15));
    EXPECT_EQ(TakeSent(REQUEST_MOVE_ITEM), "12, 1, 15") << "an item that was moved during a drag can still be dropped";

    Click("Deposit gold");
    Click("All (1p 250g)");
    Receive(MSG_GOLD_LOST, OWN, 1000);
    Click("\"Deposit\"");
    EXPECT_EQ(TakeSent(REQUEST_STORE_GOLD), "0, 4250") << "the amount is limited to the remaining gold";
    Click("Withdraw gold");
    Type(u"5");
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeSent(REQUEST_STORE_GOLD), "5, 4245") << "the amounts include the pending deposit";

    // A pane is removed while another one is open.
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, 0}));
    Receive(MSG_BAG_REMOVED, OWN, Query([] { return ItCliGetBagId(BAG_STORAGE); }));
    EXPECT_FALSE(FindFrame(GM_WINDOW_STORAGE, {TABS, 0}));
    constexpr u32 storageType = 4, pane = 60;
    Receive(MSG_BAG, OWN, storageType, BAG_STORAGE, pane, 0, 0);
    Receive(MSG_BAG_SIZE, OWN, pane, 25);
    EXPECT_TRUE(FindFrame(GM_WINDOW_STORAGE, {TABS, 0})) << "the pane returns when it has slots";
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, MATERIALS}));
    Click(FindFrame(GM_WINDOW_STORAGE, {TABS, 1}));
    EXPECT_TRUE(WaitForText("Deposit gold"));
}

TEST_F(Inventory, SalvagesWithAKit) {
    constexpr u32 kit = 100, axe = 101, part = 102, kitKind = 606 << 20 | KIT_SALVAGE << 8;
    Give(
        kit,
        {100'958, {ITEM_MODEL_KIT, ITEM_TYPE_KIT, 0, 0, 5, ITEM_USABLE}, 1, kitKind, ITEM_NO_RECIPE, FIRST_BAG_ID, 10});
    Give(axe, {100'942, {ITEM_MODEL_SWORD, 2, 0, 0, 5, ITEM_PREFIX}, 1, 0, 1, FIRST_BAG_ID, 11});
    Give(part, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
    Click(FindSlot(10), true);
    Click(FindSlot(2));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), "") << "a tonic can't be salvaged";
    Click(FindSlot(10), true);
    Click(FindSlot(11));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), StrFormat("%u, 100, 101", OWN));

    Click(FindSlot(10), true);                      // before the server answers
    Click(FindSlot(4));
    Receive(MSG_SALVAGE_OFFER, OWN, axe, 1, &part);
    ASSERT_TRUE(WaitForText("will break is 50%"));
    SaveScreenshot("Salvage");
    Click("Crafting materials");
    Click("\"Salvage\"");
    Click("\"No\"");
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE_MATERIALS), "");
    Click("Keen Edge");
    Click(FindFrame(GM_WINDOW_SALVAGE, {2}));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE_COMPONENT) + TakeSent(REQUEST_CANCEL_SALVAGE), "0");
    EXPECT_FALSE(FindFrame(GM_WINDOW_SALVAGE));

    constexpr u32 rareSword = 103;
    Give(rareSword,
         {100'942, {ITEM_MODEL_SWORD, 2, 0, 0, 5, ITEM_PREFIX | ITEM_UNIDENTIFIED}, 1, 0, 1, FIRST_BAG_ID, 12});
    Click(FindSlot(10), true);
    Click(FindSlot(12));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), StrFormat("%u, 100, 103", OWN));
    PressKey(EvtKeyEnter);
    Type(u"on my");
    Receive(MSG_SALVAGE_OFFER, OWN, rareSword, 1, &part);
    ASSERT_TRUE(WaitForText("\"Yes\""));
    Type(u" way");
    const auto question = [] { return FrameGetChild(GmViewGetFrame(), GM_CHILD_ASK_SALVAGE_RARE); };
    EXPECT_TRUE(Query([=] { return FrameTestStyle(question(), FRAME_STYLE_MODAL); }))
        << "otherwise a click on the inventory would cover the question";
    TakeSent(REQUEST_CONFIRM_SALVAGE);
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(Query(question)) << "Enter belongs to the chat and must not answer the question";
    PressKey(EvtKeyEscape);
    EXPECT_FALSE(Query(question));
    EXPECT_EQ(TakeSent(REQUEST_CONFIRM_SALVAGE) + TakeSent(REQUEST_SALVAGE_MATERIALS), "");
    Click(FindSlot(10), true);
    Click(FindSlot(12));
    EXPECT_EQ(TakeSent(REQUEST_SALVAGE), StrFormat("%u, 100, 103", OWN)) << "the player can try again after declining";
}

TEST_F(Inventory, UpgradesItemsAfterConfirmation) {
    constexpr u32 edge = 100, forAnyWeapon = 603 << 20 | 37 << 8;
    const ServerItem part = {100'958,
                             {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE, 0, 0, 5, ITEM_USABLE | ITEM_SUFFIX},
                             1,
                             forAnyWeapon,
                             ITEM_NO_RECIPE,
                             FIRST_BAG_ID,
                             10};
    RunOnServer([&](ServerLink& link) { ServerClerk(link).Own().items[edge] = part; });
    Give(edge, part);
    Click(FindSlot(10), true);
    Click(FindSlot(0));
    ASSERT_TRUE(WaitForText("This is what"));           // which means that the server has answered both requests
    EXPECT_EQ(TakeSent(REQUEST_START_UPGRADE), StrFormat("%u, 8", OWN));
    EXPECT_EQ(TakeSent(REQUEST_CHOOSE_UPGRADE), "1, 100");
    SaveScreenshot("Upgrade");
    Click("\"Cancel\"");
    EXPECT_EQ(TakeSent(REQUEST_CANCEL_UPGRADE) + TakeSent(REQUEST_CONFIRM_UPGRADE), "-");

    Click(FindSlot(10), true);
    Click(FindSlot(0));
    ASSERT_TRUE(WaitForText("This is what"));
    RunBeforeAnswer([&] {
        const UpgradeRequest next = {1, STAFF, edge};
        net.Do([&] { NotifyWindows(UI_MSG_UPGRADE_REQUESTED, next); });
        EXPECT_FALSE(FindFrame(GM_WINDOW_UPGRADE)) << "a click would confirm the next upgrade instead";
    });
    Settle();
    ASSERT_TRUE(WaitForText("This is what"));
    Receive(MSG_ITEM_REMOVED, STAFF);
    Settle();
    EXPECT_FALSE(FindFrame(GM_WINDOW_UPGRADE)) << "the item that would be upgraded is gone";

    TakeSent(REQUEST_CHOOSE_UPGRADE);
    RunBeforeAnswer([&] {
        net.Do([&] {
            const UpgradeRequest requests[] = {{1, SWORD, edge}, {0, SHIELD, GEM}};
            for (const UpgradeRequest& request : requests)
                NotifyWindows(UI_MSG_UPGRADE_REQUESTED, request);
            ItCliOnUpgradeOpened(OWN, SWORD, {});   // as from a server that handles one request after the other
        });
    });
    EXPECT_TRUE(TakeSent(REQUEST_CHOOSE_UPGRADE).starts_with("1, 100"))
        << "the sword must not get the upgrade that was chosen for the shield";

    Settle();
    TakeSent(REQUEST_START_UPGRADE);
    const UpgradeRequest request = {1, SWORD, edge};
    const auto requestUpgrade = [&] {
        net.Do([&] { NotifyWindows(UI_MSG_UPGRADE_REQUESTED, request); });
    };
    RunBeforeAnswer([&] {
        requestUpgrade();
        net.AdvanceTime(6'000);
        requestUpgrade();
    });
    EXPECT_EQ(TakeSent(REQUEST_START_UPGRADE), StrFormat("%u, 3; %u, 3", OWN, OWN))
        << "an unanswered request must not block the next one";

    Settle();
    net.Do([] { ItCliOnUpgradeRefused(0); });
    RunBeforeAnswer([&] {
        requestUpgrade();
        net.AdvanceTime(4'000);
        net.Do([] { ItCliOnUpgradeOpened(OWN, SWORD, {}); });
        net.AdvanceTime(4'000);
        requestUpgrade();
    });
    EXPECT_EQ(TakeSent(REQUEST_START_UPGRADE), StrFormat("%u, 3", OWN)) << "the first upgrade is still in progress";
}

// The practice server answers all of these requests.
TEST_F(Inventory, IdentifiesSalvagesAndUpgradesOnThePracticeServer) {
    enum : u32 { FIND = 7, LOUPE, HAMMER, PRIMER, ALBUM };          // slots
    RunOnServer([](ServerLink& link) {
        const std::vector<ServerItem> offered = ServerGetMerchantItems();
        ServerClerk clerk(link);
        clerk.Carry(ServerGetLoot(0));
        for (u32 i : {7, 8, 10, 11})
            clerk.Carry(offered[i]);
    });
    Settle();
    Click(FindSlot(LOUPE), true);
    Click(FindSlot(0));
    EXPECT_TRUE(WaitForText("nothing to find out"));
    Click(FindSlot(LOUPE), true);
    Click(FindSlot(FIND));
    PointAt(FindSlot(FIND));
    EXPECT_TRUE(WaitForText("Moonlit Blade"));

    Click(FindSlot(HAMMER), true);
    Click(FindSlot(FIND));
    Click("Keen Edge");
    net.AdvanceTime(200);                           // windows that have just opened ignore clicks
    RunBeforeAnswer([&] {
        Click(FindFrame(GM_WINDOW_SALVAGE, {2}));
        net.AdvanceTime(6'000);
    });
    const auto hasUpgrade = [] { return ItCliGetUpgradeKind(ItCliGetBagItems(0)[LOUPE]) != ITEM_TYPE_NONE; };
    ASSERT_TRUE(WaitUntil(hasUpgrade)) << "the salvaged upgrade must be in the first free slot";
    Settle();
    Click(FindSlot(LOUPE), true);
    Click(FindEquipment(EQUIP_MAIN_HAND));
    ASSERT_TRUE(WaitForText("This is what"));
    net.AdvanceTime(200);
    Click("\"Upgrade\"");
    EXPECT_TRUE(WaitUntil([] { return ItCliGetItemInfo(SWORD).flags & ITEM_PREFIX; }));

    Click(FindSlot(PRIMER), true);
    SaveScreenshot("Primer");
    Click("\"Cancel\"");
    Click(FindSlot(ALBUM), true);
    EXPECT_TRUE(WaitForText("A Feather"));
    SaveScreenshot("Album");
}

TEST_F(Inventory, UpgradeHasTheEffectThatWasShown) {
    enum : u32 { FIND = 7, EDGE, POMMEL };          // slots
    RunOnServer([](ServerLink& link) {
        for (const ServerItem& item : {ServerGetLoot(0), ServerGetEdge(), ServerGetMerchantItems().back()})
            ServerClerk(link).Carry(item);
    });
    Settle();
    const std::vector<u32> bag = Query([] { return ItCliGetBagItems(0); });
    const auto showsMoreDamage = [&] { return WaitForText("Damage: 4 more with each blow"); };
    Click(FindSlot(EDGE), true);
    Click(FindSlot(FIND));
    EXPECT_TRUE(WaitForText("already has a part like this"));
    EXPECT_TRUE(WaitForBagItem(0, EDGE, bag[EDGE]));
    Click(FindSlot(POMMEL), true);
    Click(FindSlot(FIND));
    ASSERT_TRUE(WaitForText("This is what"));
    EXPECT_TRUE(showsMoreDamage());
    Click("\"Upgrade\"");
    EXPECT_TRUE(WaitUntil([&] { return !ItCliItemExists(bag[POMMEL]) && !GmViewGetWindow(GM_WINDOW_UPGRADE); }));
    Settle();
    EXPECT_FALSE(IsDrawn("Damage: 4 more"));
    PointAt(FindSlot(FIND));
    EXPECT_TRUE(showsMoreDamage());
}

TEST_F(Inventory, SalvagesSeveralItemsInARow) {
    enum : u32 { PLAIN_SWORD = 7, FIND, HAMMERS, PLAIN_SHIELD };    // slots
    RunOnServer([](ServerLink& link) {
        ServerItem find = ServerGetLoot(0), hammers = ServerGetMerchantItems()[8];
        find.info.flags &= ~ITEM_UNIDENTIFIED;
        hammers.quantity = 3;
        for (const ServerItem& item : {ServerGetMerchantItems()[5], find, hammers, ServerGetMerchantItems()[6]})
            ServerClerk(link).Carry(item);
    });
    Settle();
    const std::vector<u32> bag = Query([] { return ItCliGetBagItems(0); });
    RunBeforeAnswer([&] {
        for (u32 slot : {PLAIN_SWORD, FIND}) {
            Click(FindSlot(HAMMERS), true);
            Click(FindSlot(slot));
        }
    });
    EXPECT_TRUE(WaitUntil([&] { return !ItCliItemExists(bag[PLAIN_SWORD]); }));
    EXPECT_TRUE(WaitUntil([] { return GmViewGetWindow(GM_WINDOW_SALVAGE); })) << "asks what to salvage";
    Settle();
    PointAt(FindFrame(GM_WINDOW_SALVAGE, {2}));
    net.Window().Press();
    net.Window().Release();
    Settle();
    EXPECT_TRUE(FindFrame(GM_WINDOW_SALVAGE)) << "the click was meant for what the window covers now";

    net.Do([&] { ItCliStartSalvage(bag[HAMMERS], bag[PLAIN_SHIELD]); });
    EXPECT_TRUE(WaitUntil([&] { return !ItCliItemExists(bag[PLAIN_SHIELD]); }));
    EXPECT_FALSE(FindFrame(GM_WINDOW_SALVAGE)) << "the next salvage must close the open question";
    EXPECT_TRUE(WaitForBagItem(0, FIND, bag[FIND]));
}

TEST_F(Inventory, SalvagedPartsAreDroppedIfTheBagsAreFull) {
    u32 find = 0, hammer = 0;
    RunOnServer([&](ServerLink& link) {
        ServerClerk clerk(link);
        ServerItem blade = ServerGetLoot(0);
        blade.info.flags &= ~ITEM_UNIDENTIFIED;
        clerk.Carry(blade);
        find = clerk.Own().lastItem;
        clerk.Carry(ServerGetMerchantItems()[8]);
        hammer = clerk.Own().lastItem;
        while (clerk.Carry(ServerGetMerchantItems()[5])) {}
    });
    net.Do([&] { ItCliStartSalvage(hammer, find); });
    ASSERT_TRUE(WaitUntil([] { return GmViewGetWindow(GM_WINDOW_SALVAGE); }));
    net.Do([] { ItCliSalvageComponent(0); });
    EXPECT_TRUE(WaitUntil([&] { return !ItCliItemExists(hammer); }));
    RunOnServer([](ServerLink& link) { EXPECT_EQ(link.visit.ground.size(), 1u); });
}

TEST_F(Inventory, FullBagsHaveSpaceForGoldAndStacks) {
    constexpr u32 found = 200;
    RunOnServer([](ServerLink& link) {
        while (ServerClerk(link).Carry(ServerGetSword())) {}
    });
    Receive(MSG_ITEM_QUANTITY, FEATHERS, ITEM_MAX_STACK - 2);
    const ItemInfo feather = Query([] { return ItCliGetItemInfo(FEATHERS); });
    ItemInfo redFeather = feather;
    redFeather.color = 5;
    ItemInfo longFeather = feather;
    ++longFeather.model;
    const struct { const char* name; ItemInfo info; u32 quantity; bool fits; } cases[] = {
        {"gold", {.type = ITEM_TYPE_GOLD}, 20, true},
        {"a bundle, which is carried in the hands", {.type = ITEM_TYPE_BUNDLE}, 1, true},
        {"a sword", {.type = ITEM_TYPE_SWORD}, 1, false},
        {"2 feathers", feather, 2, true},
        {"3 feathers", feather, 3, false},
        {"feathers of another colour", redFeather, 2, false},
        {"feathers of another bird", longFeather, 2, false},
    };
    for (const auto& [name, info, quantity, fits] : cases) {
        Give(found, {.name = 100'949, .info = info, .quantity = quantity});
        EXPECT_EQ(Query([] { return ItCliHasSpaceFor(found); }), fits) << name;
    }
    Receive(MSG_BAG, OWN, 1, BAG_EQUIPMENT_PACK, 40, 5, 0);
    EXPECT_FALSE(Query([] { return ItCliHasSpaceFor(found); })) << "found items don't go into the equipment pack";
    Receive(MSG_BAG, OWN, 1, BAG_EQUIPMENT_PACK - 1, 41, 5, 0);
    EXPECT_TRUE(Query([] { return ItCliHasSpaceFor(found); })) << "the last bag is empty";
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
    Click(FindSlot(3), true);
    Click(FindEquipment(EQUIP_CHEST));
    ASSERT_TRUE(FindFrame(GM_WINDOW_DYE));
    Drag(FindSlot(3), FindFrame(GM_WINDOW_DYE, {DYES + 1}));
    Drag(FindSlot(10), FindFrame(GM_WINDOW_DYE, {DYES + 2}));
    SaveScreenshot("Dye");
    Drag(FindSlot(10), FindFrame(GM_WINDOW_DYE, {DYES + 1}));
    EXPECT_TRUE(WaitForText("More of the same dye"));
    EXPECT_FALSE(IsEnabled(FindFrame(GM_WINDOW_DYE, {APPLY})));
    Drag(FindSlot(3), FindFrame(GM_WINDOW_DYE, {DYES + 3}));
    Click(FindFrame(GM_WINDOW_DYE, {APPLY}));
    EXPECT_EQ(TakeSent(REQUEST_DYE_ITEM), "4, [100, 100, 11]") << "a single dye can only be in one of the slots";
    SaveScreenshot("Dyed");
}

// The client can request a dye that the player no longer has, because it hasn't received the server's last answer yet.
TEST_F(Inventory, DyesAreUsedUpOnlyIfNoneIsMissing) {
    RunOnServer([](ServerLink& link) {
        constexpr u32 missing = 999, refusedMixes[][2] = {{DYE, missing}, {DYE, DYE}};
        ServerClerk clerk(link);
        ASSERT_TRUE(clerk.Find(DYE));
        clerk.Find(DYE)->quantity = 1;
        for (const auto& dyes : refusedMixes) {
            clerk.ApplyDyes(COAT, dyes);
            ASSERT_TRUE(clerk.Find(DYE)) << dyes[1];
        }
        clerk.ApplyDyes(COAT, std::array<u32, 1>{DYE});
        EXPECT_FALSE(clerk.Find(DYE));
    });
}

TEST_F(Inventory, HeadgearCanBeHiddenInTownsOrOutside) {
    constexpr u32 helmMenu = 18;
    const auto isShown = [] {
        bool shown = false;
        ItCliGetEquippedItem(OWN, EQUIP_HEAD, &shown);
        return shown;
    };
    EXPECT_TRUE(Query(isShown));
    Click(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, helmMenu}));
    Click("\"Hidden in towns\"");
    EXPECT_TRUE(WaitUntil([=] { return !isShown(); }));
    Click(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, helmMenu}));
    Click("\"Hidden in the field\"");
    EXPECT_TRUE(WaitUntil(isShown));
    EXPECT_EQ(TakeSent(REQUEST_SET_EQUIPMENT_VISIBILITY), "4, 12; 8, 12");
}

TEST_F(Inventory, ShowsAllBagsAndUnclaimedItems) {
    OpenWindow(GM_WINDOW_BAGS);
    OpenWindow(GM_WINDOW_EQUIP_SETS);
    Receive(MSG_BAG, OWN, 3, BAG_AUXILIARY, 40, 8, 0);
    Receive(MSG_ITEM_MOVED, OWN, GEM, 40, 0);
    Receive(MSG_ITEM_MOVED, OWN, LINEN, 40, 1);
    OpenWindow(GM_WINDOW_UNCLAIMED_ITEMS);
    EXPECT_FALSE(FindSlot(0)) << "the other window shows the first bags now";
    SaveScreenshot("Bags");
    Click("Take all");
    EXPECT_EQ(TakeSent(REQUEST_ACCEPT_FOUND_ITEMS), "40");
    Receive(MSG_ITEM_MOVED, OWN, GEM, 2, 0);
    EXPECT_TRUE(FindFrame(GM_WINDOW_UNCLAIMED_ITEMS));
    Receive(MSG_ITEM_MOVED, OWN, LINEN, 2, 1);
    EXPECT_FALSE(FindFrame(GM_WINDOW_UNCLAIMED_ITEMS));
}

}  // namespace
