/*
 * Plays mouse and keyboard input to the client's item windows and compares what they show with the
 * requests that the client then sends. The fixtures supply finders, which look up a frame, and
 * steps, which act on frames or deliver a message from the server. Except for the chest test, each
 * test lists rows of steps and hands them to Check together with a step that prepares a row and a
 * finder for the text. As the rows show, the expected text is the one on the screen before the
 * last step, and the expected requests are those of the last step alone. Requests get no answer by
 * themselves, so a row that needs one has a step that delivers it.
 */
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCliContext.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerQuest.h"
#include "Practice/Things.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Tests/Ui/SentAsShown/SentAsShown.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/InvSlot.h"

namespace {

// Tests requests for items in the inventory, storage and trades. SentAsShown.h explains the tables.
//
// In the requests, items have their numbers from ItemStage, such as 10 for the tonics and 12 for the timber. The first
// bag is number 1.

// Item modifiers. Their values follow in the lower bits: which kit or book it is, and for which items the upgrade is.
constexpr u32 KIT = ItemClient::MODIFIER_KIT_KIND << 20, BOOK = ItemClient::MODIFIER_BOOK_KIND << 20,
              UPGRADE = ItemClient::MODIFIER_UPGRADE_KIND << 20;

// The finders and steps here are closures, and nothing is looked up until they are called. This
// matters because items change their slots while a row runs: a frame found when the table is built
// could belong to another item later. The closures copy their arguments, since a finder such as
// Slot(12) in a table is a temporary that is gone when the row runs.
class ItemRequests : public SilentServerTest<InventoryStage> {
protected:
    using SilentServerTest::SilentServerTest;

    // Bags count from 0 here but from 1 in the requests, so a drop on Bag(1) is expected as bag 2.
    // The trash is found the same way, with TRASH as the number.
    Finder Bag(u32 bag) {
        return [=, this] { return FindBag(bag); };
    }
    // Finds a worn piece by its place on the character. SlotOf can't do this, as it searches the
    // first bag.
    Finder Equipment(u32 slot) {
        return [=, this] { return FindEquipment(slot); };
    }
    // These find slots of the first bag: the one with this number, or the one that contains the item.
    Finder Slot(u32 slot) {
        return [=, this] { return FindSlot(slot); };
    }
    // Turns an item number into the slot where the item lies at the moment of the call. The
    // position in the bag's list is the slot number. An item that is not in the first bag yields
    // the length of the list, which is no slot of that bag, so a test must put its items there
    // before using this.
    Finder SlotOf(u32 item) {
        return [=, this] {
            // The list is read from the client on each call, so the item is still found after
            // SwapItems.
            const std::vector<u32> items = Query([] { return ItCliGetBagItems(0); });
            return FindSlot(u32(std::ranges::find(items, item) - items.begin()));
        };
    }

    // The pointer has to rest on the frame before a later step drags or clicks, because the row
    // compares the tooltip that was visible before its last step.
    Step ShowTooltip(const Finder& frame) {
        return [=, this] {
            PointAt(frame());
            AdvanceTime(1000);                      // until the tooltip has appeared
        };
    }
    // Both frames are looked up before the drag begins, so the movement itself can't change what
    // is found.
    Step DragItem(u32 item, const Finder& target) {
        return [=, this] { Drag(SlotOf(item)(), target()); };
    }
    // The second argument of Click makes it a double click. What is sent depends on the item: the
    // staff is equipped, the tonics are used and a kit waits for its target.
    Step DoubleClickItem(u32 item) {
        return [=, this] { Click(SlotOf(item)(), true); };
    }
    // With Shift held, the drag of a stack leads to the question for the quantity, whereas
    // DragItem moves the whole stack at once. The key must stay down until the item is dropped,
    // and it is released afterwards so that the next steps of the row are not affected by it.
    Step SplitStack(u32 item, const Finder& target) {
        return [=, this] {
            net.Window().KeyDown(EvtKeyShift);
            Drag(SlotOf(item)(), target());
            net.Window().KeyUp(EvtKeyShift);
        };
    }
    // The following steps are changes from the server.
    Step SwapItems(u32 item, u32 otherItem) {
        // The two items trade their slots and keep their numbers. A question that is open during
        // the swap must therefore still lead to a request for the item it names, not for the one
        // that now lies in the old slot.
        return [=, this] { Receive(MSG_ITEMS_SWAPPED, OWN, item, otherItem); };
    }
    Step Protect(u32 item) {                        // the game then asks before it is moved away
        return [=, this] { Receive(MSG_ITEM_PROTECTED, item, 1); };
    }
};

// The quantity in the request must be the one in the question at the time of the confirmation,
// even when the stack has changed since the number was typed. If the quantity is the whole stack,
// the client sends a move instead of a split.
TEST_F(ItemRequests, MovePartOfStackAsShown) {
    // A split names the item, the quantity, the bag and the slot: "split stack 10, 4, 1, 10" puts
    // 4 tonics into slot 10 of bag 1. Typing 125 and deleting a digit leaves 12. When 100 was
    // typed and the timber then shrinks to 60, the question changes to 60, which is the whole
    // stack, so "move item 12, 1, 10" follows.
    const Row rows[] = {
        {"one", {SplitStack(TONICS, Slot(10)), "\"Move\""},
         "How many do you want to move? 1 All (12) Move Cancel", "split stack 10, 1, 1, 10"},
        {"several", {SplitStack(TONICS, Slot(10)), u"4", "\"Move\""},
         "How many do you want to move? 4 All (12) Move Cancel", "split stack 10, 4, 1, 10"},
        {"shortened number", {SplitStack(TIMBER, Slot(11)), u"125", pressBackspace, pressEnter},
         "How many do you want to move? 12 All (125) Move Cancel", "split stack 12, 12, 1, 11"},
        {"all", {SplitStack(TIMBER, Slot(10)), "All", "\"Move\""},
         "How many do you want to move? 125 All (125) Move Cancel", "move item 12, 1, 10"},
        {"smaller stack than before", {SplitStack(TIMBER, Slot(10)), u"100", SetQuantity(TIMBER, 60), "\"Move\""},
         "How many do you want to move? 60 All (60) Move Cancel", "move item 12, 1, 10"},
        {"after the items were sorted", {SplitStack(TONICS, Slot(10)), u"4", SwapItems(TONICS, TIMBER), "\"Move\""},
         "How many do you want to move? 4 All (12) Move Cancel", "split stack 10, 4, 1, 10"},
    };
    Check(forgetRequests, question, rows);
}

// The tooltip names the item in a slot.
TEST_F(ItemRequests, UseItemUnderPointer) {
    // These are the complete texts of the tooltips. A row passes only if the item described here
    // is also the one in the request: number 8 for the staff and 10 for the tonics.
    const char* staff = "Staff of Still Water Damage: 14 to 22 Needs Rain Making 3 for its full effect Energy: 10 more";
    const char* tonics = "12 Nettle Tonics Double-click it to regain 120 health.";
    // A drop on a slot names that slot, and a drop on a whole bag has 255 in its place. After the
    // swap the tonics lie where the staff was, so the same spot must now show the tonics and send
    // number 10.
    const Row rows[] = {
        {"move to a free slot", {ShowTooltip(SlotOf(STAFF)), DragItem(STAFF, Slot(12))}, staff, "move item 8, 1, 12"},
        {"move to another bag", {ShowTooltip(SlotOf(STAFF)), DragItem(STAFF, Bag(1))}, staff, "move item 8, 2, 255"},
        {"equip", {ShowTooltip(SlotOf(STAFF)), DragItem(STAFF, Equipment(EQUIP_MAIN_HAND))}, staff, "equip 8"},
        {"equip with a double click", {ShowTooltip(SlotOf(STAFF)), DoubleClickItem(STAFF)}, staff, "equip 8"},
        {"another item in the same slot",
         {SwapItems(TONICS, STAFF), ShowTooltip(SlotOf(TONICS)), DragItem(TONICS, Slot(12))},
         tonics, "move item 10, 1, 12"},
        {"use with a double click", {ShowTooltip(SlotOf(TONICS)), DoubleClickItem(TONICS)}, tonics, "use item 10"},
    };
    Check(forgetRequests, tooltip, rows);
}

// The target under the pointer decides which bag and slot the request names, for worn items and
// parts of stacks as well as for bags that are themselves items.
TEST_F(ItemRequests, DropItemsOnSlotUnderPointer) {
    constexpr u32 newBag = 100;
    // The coat is worn, so the drag starts at the equipment slot. The request then begins with
    // "unequip 2" and not with an item number.
    const auto takeOffCoat = [&](const Finder& target) {
        return [=, this] { Drag(FindEquipment(EQUIP_CHEST), target()); };
    };
    // The bag lies in the first bag like any other item, so that DragItem and DoubleClickItem can
    // find it there.
    Give(newBag, {.info = {.type = ITEM_TYPE_CONTAINER}, .bag = FIRST_BAG_ID, .slot = 10});
    // Bag(3) counts from 0, so the new bag is requested for place 4. A double click names no
    // place, and the request has 0 instead.
    const Row rows[] = {
        {"worn item on a slot", {takeOffCoat(Slot(12))}, "", "unequip 2, 1, 12"},
        {"worn item on a bag", {takeOffCoat(Bag(1))}, "", "unequip 2, 2, 255"},
        {"part of a stack on a bag", {SplitStack(TONICS, Bag(1)), "\"Move\""},
         "How many do you want to move? 1 All (12) Move Cancel", "split stack 10, 1, 2, 255"},
        {"new bag where none is yet", {DragItem(newBag, Bag(3))}, "", "equip bag 100, 4"},
        {"double-clicked bag", {DoubleClickItem(newBag)}, "", "equip bag 100, 0"},
    };
    Check(forgetRequests, question, rows);
}

// Destroying can't be undone, so the item in the question and the item in the request must be the
// same, whatever happens to the slots in between.
TEST_F(ItemRequests, DestroyWhatIsShown) {
    const Finder trash = Bag(TRASH);
    // In the second row the timber takes the slot of the tonics while the question is open, and
    // the request must still name 10. In the third row the cancelled question about the staff must
    // leave nothing behind: the next one asks about the linen and sends 13.
    const Row rows[] = {
        {"stack", {DragItem(TIMBER, trash), "\"OK\""},
         "Destroy 125 Timber? This cannot be undone. OK Cancel", "destroy item 12"},
        {"after the items were sorted", {DragItem(TONICS, trash), SwapItems(TONICS, TIMBER), "\"OK\""},
         "Destroy 12 Nettle Tonics? This cannot be undone. OK Cancel", "destroy item 10"},
        {"another item after cancelling", {DragItem(STAFF, trash), "Cancel", DragItem(LINEN, trash), "\"OK\""},
         "Destroy 8 Linen? This cannot be undone. OK Cancel", "destroy item 13"},
    };
    Check(forgetRequests, question, rows);
}

// The player picks a component by its name, but the request holds its position in the server's
// offer.
TEST_F(ItemRequests, SalvageSelectedComponent) {
    constexpr u32 kit = 100, sword = 101, edge = 102, pommel = 103;
    // The order matters: the edge is component 0 and the pommel component 1 in the requests.
    const u32 components[] = {edge, pommel};
    // The kind of modifier is in the bits from 20 upwards, and the type of kit is shifted by 8 to
    // lie below it. The item must be usable and in the first bag for the double click.
    Give(kit, {.info = {.type = ITEM_TYPE_KIT, .flags = ITEM_USABLE}, .modifier = KIT | KIT_SALVAGE << 8,
               .bag = FIRST_BAG_ID, .slot = 10});
    Give(sword, {.info = {.type = ITEM_TYPE_SWORD, .flags = ITEM_PREFIX | ITEM_SUFFIX}, .recipe = 1,
                 .bag = FIRST_BAG_ID, .slot = 11});
    // The components are given no bag or slot. They need names, because the rows select them by
    // clicking on their text.
    Give(edge, {.name = 100'958, .info = {.type = ITEM_TYPE_UPGRADE}});
    Give(pommel, {.name = 101'031, .info = {.type = ITEM_TYPE_UPGRADE}});
    // The order is that of a real salvage: the double click makes the kit wait for a target, the
    // click chooses the sword, and only then does the server's offer arrive with the components.
    // It runs as the preparation of the rows, so each of them has a fresh offer to choose from.
    const Step useKit = [&] {
        Do(DoubleClickItem(kit));
        Click(SlotOf(sword)());
        Receive(MSG_SALVAGE_OFFER, OWN, sword, std::size(components), components);
    };
    // The button is found by its number in the window, so this step needs no text.
    const Step confirm = [&] {
        constexpr u32 button = 2;
        Click(FindFrame(GM_WINDOW_SALVAGE, {button}));
    };
    // The second row first selects the edge and then the pommel. The last selection counts, so
    // component 1 is sent.
    const Row rows[] = {
        {"first component", {"Keen Edge", confirm}, "", "salvage component 0"},
        {"second component", {"Keen Edge", "Duskstone Pommel", confirm}, "", "salvage component 1"},
    };
    Check(useKit, noDescription, rows);
}

// The request must list the item in the preview and the dyes that are in the window when the
// player applies them, after each kind of change that can happen while the window is open.
TEST_F(ItemRequests, DyeShownItem) {
    // These are numbers of children in the dye window. The places for dyes follow each other, so
    // DYES + 1 is the second one.
    enum : u32 { APPLY = 0, DYES = 2, PREVIEW = 6 };
    constexpr u32 blue = 100, blueSword = 101, blueColor = 2;
    // A stack of two dyes in the first bag, which the rows drag into the window beside or instead
    // of the dye it was opened with.
    Give(blue, {.name = 100'962,
                .info = {.type = ITEM_TYPE_DYE, .color = blueColor, .flags = ITEM_STACKS | ITEM_IS_DYED},
                .quantity = 2, .bag = FIRST_BAG_ID, .slot = 10});
    // The sword has the same color as the blue dye but another type. It shows that the color alone
    // doesn't make an item a dye, and the window must refuse it both as a dye and as the item to
    // be dyed.
    Give(blueSword, {.info = {.type = ITEM_TYPE_SWORD, .color = blueColor}, .bag = FIRST_BAG_ID, .slot = 11});
    const Finder preview = InWindow(GM_WINDOW_DYE, {PREVIEW}), firstDye = InWindow(GM_WINDOW_DYE, {DYES}),
                 secondDye = InWindow(GM_WINDOW_DYE, {DYES + 1});
    // Opens the window with the red dye and the given item. The preview can be found only once the
    // window exists, so the recorder is attached afterwards, and again each time the window is
    // opened. The request is a local variable, so its address is good only during the call.
    const auto useDyeOn = [&](u32 target) {
        return [=, this] {
            const DyeRequest request = {DYE, target};
            OpenWindow(GM_WINDOW_DYE, &request);
            net.Do([frame = preview()] { FrameAddProc(frame, RecordPreview); });
        };
    };
    const Step apply = [&] { Click(FindFrame(GM_WINDOW_DYE, {APPLY})); };
    // Takes the first dye back into the bag. The second one stays in its place, which is why the
    // row then points at the second place.
    const Step takeOutFirst = [&] { Drag(firstDye(), FindSlot(19)); };
    // Plays the server's message that an item has moved to the storage. The client is asked for
    // the number of that bag, as the message needs its id and not its index.
    const auto store = [&](u32 item, u32 slot) {
        return [=, this] {
            Receive(MSG_ITEM_MOVED, OWN, item, Query([] { return ItCliGetBagId(BAG_STORAGE); }), slot);
        };
    };
    // The dyes are listed in brackets, so "dye item 4, [11, 100]" applies both dyes to the coat. A
    // number follows the color in those rows where a drag changed the dyes or the item after the
    // recording began, and it is the item that the request names. Refused items leave "Red" alone.
    // Once the coat is stored nothing may be sent, while a stored dye is merely left out of the
    // list.
    const Row rows[] = {
        {"dye", {ShowTooltip(firstDye), apply}, "Red", "dye item 4, [11]"},
        {"replaced dye", {DragItem(blue, firstDye), ShowTooltip(firstDye), apply}, "Blue 4", "dye item 4, [100]"},
        {"two dyes", {DragItem(blue, secondDye), ShowTooltip(secondDye), apply}, "Blue 4", "dye item 4, [11, 100]"},
        {"another item", {DragItem(STAFF, preview), ShowTooltip(firstDye), apply}, "Red 8", "dye item 8, [11]"},
        {"another item while the window is open", {useDyeOn(STAFF), ShowTooltip(firstDye), apply},
         "Red", "dye item 8, [11]"},
        {"dye that was taken out again", {DragItem(blue, secondDye), takeOutFirst, ShowTooltip(secondDye), apply},
         "Blue 4", "dye item 4, [100]"},
        {"item that is no dye", {DragItem(blueSword, secondDye), ShowTooltip(firstDye), apply},
         "Red", "dye item 4, [11]"},
        {"item that takes no dye", {DragItem(blueSword, preview), ShowTooltip(firstDye), apply},
         "Red", "dye item 4, [11]"},
        {"worn item that was stored", {store(COAT, 0), ShowTooltip(firstDye), apply}, "Red", ""},
        {"dye that was stored", {DragItem(blue, secondDye), store(DYE, 1), ShowTooltip(secondDye), apply}, "Blue 4",
         "dye item 4, [100]"},
    };
    Check(useDyeOn(COAT), tooltip, rows);
}

// A kit can need a second click for its target or be used at once, and the type in its modifier
// decides which.
TEST_F(ItemRequests, UseKitOnClickedItem) {
    constexpr u32 kit = 100, anyOtherKit = 4;
    // Gives the kit again under the same number, so that the rows differ only in its type and
    // target. The double click and the click on the target form a single step, and therefore the
    // requests of both are compared.
    const auto useKit = [&](u32 type, u32 target) {
        return [=, this] {
            Give(kit, {.info = {.type = ITEM_TYPE_KIT, .flags = ITEM_USABLE}, .modifier = KIT | type << 8,
                       .bag = FIRST_BAG_ID, .slot = 10});
            Do(DoubleClickItem(kit));
            Click(SlotOf(target)());
        };
    };
    // The kit without a target is used by the double click, and the click on the shield that
    // follows must add no second request. A kit that is clicked as its own target sends nothing.
    const Row rows[] = {
        {"identification", {useKit(KIT_IDENTIFY, SHIELD)}, "", "use kit 100, 9"},
        {"another use", {useKit(anyOtherKit, SHIELD)}, "", "use kit 100, 9"},
        {"without a target", {useKit(KIT_WITHOUT_TARGET, SHIELD)}, "", "use item 100"},
        {"the kit itself", {useKit(KIT_IDENTIFY, kit)}, "", ""},
    };
    Check(forgetRequests, noDescription, rows);
}

// The chest is clicked while another character is selected.
TEST_F(ItemRequests, UseItemOnClickedChest) {
    // The item number 100 and the agent number 7 both appear in the expected request, the agent
    // first.
    constexpr u32 chest = 7, takesItems = 4, potion = 100;
    Give(potion, {.info = {.type = ITEM_TYPE_APPLIED, .flags = ITEM_USABLE}, .bag = FIRST_BAG_ID, .slot = 10});
    // The definition has number 1, which the agent below refers to, so it has to arrive first.
    Receive(MSG_GADGET_DEFINITION, 1, THING_CHEST, takesItems, 100, ServerEncoded(100'901).c_str());
    RunOnServer([](ServerLink& link) { ServerAddAgent(link, chest, AG_GADGET, 1, {-80, 60}, 0); });
    // The names of gadgets are switched on because the test finds the chest by its label. The
    // merchant is selected so that a request for the selected character instead of the clicked
    // chest would be noticed.
    net.Do([] {
        AgentViewSetLabelMask(AV_KIND_GADGET);
        AgentViewSelect(SERVER_MERCHANT);
    });
    AdvanceTime(3000);                              // until the camera is at rest
    // The text gives a point on the label. The chest itself is 25 units away from it, and that is
    // where the clicks go.
    const Vec2 label = FindText("\"Meadow Wisp\"");
    const Vec2 model = label + Vec2{0, 25};
    // In the first round a window lies over the chest and the click must not reach it. The second
    // round repeats the same click without the window, which proves that the point really is on
    // the chest.
    for (const bool isCovered : {true, false}) {
        Do(DoubleClickItem(potion));
        // The pointer rests on the chest before the window opens. The chest is thus already under
        // the pointer when it gets covered, and the client must notice that this is no longer so.
        net.Window().Move(model.x, model.y);
        AdvanceTime(500);
        if (isCovered) {
            OpenWindow(GM_WINDOW_FRIENDS);
            net.Do([=] { FrameSetRect(GmViewGetWindow(GM_WINDOW_FRIENDS), model - Vec2{100, 100}, {300, 300}); });
        }
        // Discards what the double click and the window have sent, so that the comparison below
        // sees the requests of the click alone.
        TakeAllSent();
        net.Window().Click(model.x, model.y);
        EXPECT_EQ(TakeAllSent(), isCovered ? "" : "use item on gadget 7, 100");
        net.Do([] { GmViewCloseWindow(GM_WINDOW_FRIENDS); });
    }
}

// The server first answers with the parts that the item has, and then needs the type of the new one.
TEST_F(ItemRequests, ApplyUpgradeToClickedItem) {
    // Both items are made anew for each row under these numbers, with other flags.
    constexpr u32 upgrade = 100, sword = 101;
    // What the upgrade fits, stored in its modifier below the kind. The sword is a weapon, so an
    // upgrade for ARMOR must be refused.
    enum : u32 { ARMOR = 0, ANY_WEAPON = 37 };
    // Starts an upgrade from a clean state. The defaults describe an upgrade for any weapon and a
    // sword without flags, so a row names only what differs.
    const auto useUpgrade = [&](u32 upgradeFlags, u32 swordFlags = 0, u32 fits = ANY_WEAPON) {
        return [=, this] {
            // Closes the upgrade that the row before may have left open, before its items are
            // replaced.
            Receive(MSG_UPGRADE_CLOSED);
            Give(upgrade, {.info = {.type = ITEM_TYPE_UPGRADE, .flags = ITEM_USABLE | upgradeFlags},
                           .modifier = UPGRADE | fits << 8, .bag = FIRST_BAG_ID, .slot = 10});
            Give(sword, {.info = {.type = ITEM_TYPE_SWORD, .flags = swordFlags}, .bag = FIRST_BAG_ID, .slot = 11});
            Do(DoubleClickItem(upgrade));
            Click(SlotOf(sword)());
        };
    };
    // The answer lists no parts, so the sword has nothing that the new upgrade would replace.
    const Step answer = [&] { Receive(MSG_UPGRADE_OPENED, OWN, sword, 0, nullptr); };
    // The upgrade disappears between the start and the answer, when the client can no longer
    // choose it.
    const Step loseUpgrade = [&] { Receive(MSG_ITEM_REMOVED, upgrade); };
    // The click sends the start, and the choice follows only after the answer. Its first number
    // comes from the flags of the upgrade: 0 for a prefix, 1 for a suffix, 2 for an inscription
    // and 3 without any of these. An upgrade that doesn't suit the sword is refused before the
    // start, so nothing is sent. If the upgrade is lost in between, the answer must lead to a
    // cancellation, or the server would go on waiting for a choice.
    const Row rows[] = {
        {"item", {useUpgrade(0)}, "", StrFormat("start upgrade %u, 101", OWN)},
        {"prefix", {useUpgrade(ITEM_PREFIX), answer}, "", "choose upgrade 0, 100"},
        {"suffix", {useUpgrade(ITEM_SUFFIX), answer}, "", "choose upgrade 1, 100"},
        {"inscription", {useUpgrade(ITEM_INSCRIPTION, ITEM_TAKES_INSCRIPTION), answer}, "", "choose upgrade 2, 100"},
        {"other upgrade", {useUpgrade(0), answer}, "", "choose upgrade 3, 100"},
        {"inscription for an item that takes none", {useUpgrade(ITEM_INSCRIPTION)}, "", ""},
        {"upgrade for another type of item", {useUpgrade(0, 0, ARMOR)}, "", ""},
        {"lost upgrade", {useUpgrade(ITEM_PREFIX), loseUpgrade, answer}, "", "cancel upgrade"},
    };
    Check(forgetRequests, noDescription, rows);
}

// Weapons are always put into the set that is selected on the server, so the client selects the set first.
TEST_F(ItemRequests, EquipWeaponInSetUnderPointer) {
    // Finds a set in the weapon bar. The sets count from 0, as they do in the requests.
    const auto set = [&](u32 number) {
        const auto find = [=] { return FrameGetChild(GmViewChildFrame(GM_CHILD_WEAPON_BAR), number); };
        return [=, this] { return Query(find); };
    };
    // Puts a bundle into the character's hands. A drop on the selected set must still send a plain
    // request to equip.
    const Step takeBundle = [&] {
        constexpr u32 bundle = 100;
        Give(bundle, {.info = {.type = ITEM_TYPE_BUNDLE}});
        Receive(MSG_EQUIPMENT_PIECE, Query(CharCliGetOwnAgentId), 0, bundle);
    };
    // The key after F1 is F2, which selects the second set, number 1.
    const Step selectSecondSet = [&] { PressKey(EvtKeyF1 + 1); };
    // For another set the order of the two requests is essential: if "equip 8" came first, the
    // staff would go into the old set. In the last row the change to the second set is still
    // unanswered, so a drop on the third must send nothing.
    const Row rows[] = {
        {"selected set", {DragItem(STAFF, set(0))}, "", "equip 8"},
        {"another set", {DragItem(STAFF, set(2))}, "", "weapon set 2; equip 8"},
        {"selected set, with full hands", {takeBundle, DragItem(STAFF, set(0))}, "", "equip 8"},
        {"third set, before the second is selected", {selectSecondSet, DragItem(STAFF, set(2))}, "", ""},
    };
    Check(forgetRequests, noDescription, rows);
}

// The request names the tome and the skill, and both must fit what the window shows when the
// player confirms.
TEST_F(ItemRequests, LearnSelectedSkillFromTome) {
    // The message names the tonics as the tome, which is why 10 stands in the requests. The second
    // tome is the gem with number 15.
    const Step openTome = [&] { Receive(MSG_TOME_OPENED, TONICS, 1, 0); };
    // Another skill becomes known while one is selected. The selection has to stay with the skill,
    // not with a position in the list.
    const Step learnGlow = [&] { Receive(MSG_SKILL_LEARNT, SkillPlayer::GLOW, 1); };
    const Step openSecondTome = [&] { Receive(MSG_TOME_OPENED, GEM, 1, 0); };
    const Row rows[] = {
        {"another skill than the first", {"\"Sweeping Cut", "\"Learn\""},
         "Sweeping Cut 4 Blade Attack. + 8  damage. (Blade Work)", "learn from tome 10, 3211"},
        {"second tome", {openSecondTome, "\"Sweeping Cut", "\"Learn\""},
         "Sweeping Cut 4 Blade Attack. + 8  damage. (Blade Work)", "learn from tome 15, 3211"},
        {"after learning another skill", {"\"Sweeping Cut", learnGlow, "\"Learn\""},
         "Sweeping Cut 4 Blade Attack. + 8  damage. (Blade Work)", "learn from tome 10, 3211"},
    };
    // This comes before Check opens the first tome, so the skill is already unlocked in all rows.
    Receive(MSG_SKILL_UNLOCKED, SkillPlayer::CUT, 0);
    Check(openTome, SelectedSkill(GM_WINDOW_SKILL_TOME), rows);
}

// A book has several pages, and each request must belong to the page or title that the player
// clicked.
TEST_F(ItemRequests, UseNamedPageOfOpenBook) {
    constexpr u32 book = 100, stone = 101, stoneKey = 27'976, uncoveredSlot = 14;       // beside the open book
    Give(stone, {.info = {.type = ITEM_TYPE_MATERIAL}, .bag = FIRST_BAG_ID, .slot = uncoveredSlot, .key = stoneKey});
    // The type of book is shifted by 8 in the modifier, like the type of a kit.
    const ServerItem album = ServerGetAlbum(), device = {.info = {.type = ITEM_TYPE_BOOK}, .modifier = BOOK | 12 << 8},
                     missionBook = {.info = {.type = ITEM_TYPE_BOOK}, .modifier = BOOK | 20 << 8};
    // The bits of filledPages stand for pages, the lowest for page 0: 0b1001 fills pages 0 and 3,
    // and 0b10 fills page 1. The item is passed by value, so setting its pages leaves the book of
    // the test unchanged for the next row.
    const auto open = [&](ServerItem item, u32 filledPages) {
        item.pages = filledPages;
        return [=, this] {
            // The book of the row before is removed first. Otherwise the clicks could find its
            // texts instead of those of the new book.
            net.Do([] { GmViewDestroyChildren(GM_CHILD_BOOK); });
            Give(book, item);
            RunOnServer([&](ServerLink& link) { ServerOpenBook(link, book, item); });
            AdvanceTime(1000);
        };
    };
    // Gives the page time to turn, as the next step looks for a text on the new page.
    const Step waitForPage = [&] { AdvanceTime(2000); };
    // The icon has no text of its own, so the click goes 35 units to the left of the title.
    const auto clickIconOf = [&](const char* title) {
        return [=, this] {
            const Vec2 position = FindText(title);
            net.Window().Click(position.x - 35, position.y);
        };
    };
    // The drop target for the stone is nested two levels deep, and it is looked up when the step
    // runs because each row builds a new book.
    const Finder model = [&] {
        return Query([] { return FrameGetChild(FrameGetChild(GmViewChildFrame(GM_CHILD_BOOK), 0), 1); });
    };
    // In "take from book 100, 3, 0, 255" the 3 is the page, which matches the highest bit of
    // 0b1001. The drop of the stone on the device sends nothing final yet: the request follows
    // when the player chooses a page.
    const Row rows[] = {
        {"put in", {open(album, 0b1001), clickIconOf("A Stone")}, "", "add to book 100, 15, 1"},
        {"put in on its page", {open(album, 0b1001), "A Stone", waitForPage, clickIconOf("it in.")},
         "", "add to book 100, 15, 1"},
        {"take out", {open(album, 0b1001), "A Feather", waitForPage, "Take out"}, "", "take from book 100, 0, 0, 255"},
        {"take out the last one", {open(album, 0b1001), "Something Found", waitForPage, "Take out"},
         "", "take from book 100, 3, 0, 255"},
        // The device has several pages for the same item, and the player chooses one of them.
        {"put in on the second page", {open(device, 0), DragItem(stone, model), "The Maps"},
         "", "add to book 100, 101, 1"},
        {"take out of the second page", {open(device, 0b10), "Take out"}, "", "take from book 100, 1, 0, 255"},
        {"mission", {open(missionBook, 0b1), "The Compass", waitForPage, "Begin the mission"},
         "", "begin mission of book 100"},
    };
    Check(forgetRequests, noDescription, rows);
}

// The question about a protected item interrupts the request. After "Continue" it has to go on
// with the item that was dragged, even if that item has changed its slot or an earlier question
// was cancelled.
TEST_F(ItemRequests, QuestionAboutProtectedItemLeadsToItsRequest) {
    for (u32 item : {STAFF, SHIELD, TIMBER})
        Do(Protect(item));
    const Finder hand = Equipment(EQUIP_MAIN_HAND), offHand = Equipment(EQUIP_OFF_HAND);
    const Row rows[] = {
        {"equip", {DragItem(STAFF, hand), "\"Continue\""},
         "Staff of Still Water  is protected. Equip it anyway? Continue Cancel", "equip 8"},
        {"equip after the items were sorted", {DragItem(STAFF, hand), SwapItems(STAFF, TONICS), "\"Continue\""},
         "Staff of Still Water  is protected. Equip it anyway? Continue Cancel", "equip 8"},
        {"another item after cancelling",
         {DragItem(SHIELD, offHand), "\"Cancel\"", DragItem(STAFF, hand), "\"Continue\""},
         "Staff of Still Water  is protected. Equip it anyway? Continue Cancel", "equip 8"},
    };
    Check(forgetRequests, question, rows);
}

// Opens the storage before each test. The closures below are set up before the constructor's body
// runs, which is fine since they look for frames only when a row calls them.
class StorageRequests : public ItemRequests {
protected:
    // Numbers of children in the storage window, and MATERIALS is the number of a tab within TABS.
    enum : u32 { TABS, STORED_GOLD, DEPOSIT_QUESTION = 4, MATERIALS = 14 };

    StorageRequests() { Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1); }
    Finder InStorage(const std::vector<u32>& childIds) { return InWindow(GM_WINDOW_STORAGE, childIds); }

    const Step openMaterials = [this] { Click(InStorage({TABS, MATERIALS})()); };
    // The page is not addressed by a child number. The tabs are asked for the page that belongs to
    // the tab, and the reply is converted to a frame.
    const Finder materialsPage = [this] {
        const HFrame tabs = InStorage({TABS})();
        return Query([=] { return HFrame(FrameSendMessage(tabs, CTL_PAGE_GET, MATERIALS)); });
    };
};

// The player has 1250 gold, and 4000 in the storage. The request contains both new amounts.
TEST_F(StorageRequests, MoveGoldAsShown) {
    // In the field for the amount and in the coins, gold is child 0 and platinum child 1. One
    // platinum is worth 1000 gold.
    enum : u32 { EDIT = 1, GOLD_COIN = 0, PLATINUM = 1 };
    const Finder coin = InWindow(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD, GOLD_COIN});
    const Finder storedCoin = InStorage({STORED_GOLD, GOLD_COIN});
    const Step clickPlatinum = [&] { Click(InStorage({DEPOSIT_QUESTION, EDIT, PLATINUM})()); };
    const Step clickGold = [&] { Click(InStorage({DEPOSIT_QUESTION, EDIT, GOLD_COIN})()); };
    const Step dragToStorage = [&] { Drag(coin(), FindFrame(GM_WINDOW_STORAGE, {TABS})); };
    const Step dragToBags = [&] { Drag(storedCoin(), FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT})); };
    // The loss remains in effect after its row, so that row stands last among the deposits, and
    // the withdrawals start with 1200 gold.
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 50); };
    // With 1 platinum and 15 gold the deposit is 1015, which gives 1250 - 1015 = 235 and 4000 +
    // 1015 = 5015. The rows can all start with the same amounts because the requests are not
    // answered. After the loss of 50 gold, the field that held everything drops to 1200, and the
    // request becomes "store gold 0, 5200".
    const Row deposits[] = {
        {"gold", {"Deposit gold", u"250", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 0 250 Deposit Cancel", "store gold 1000, 4250"},
        {"platinum and gold", {"Deposit gold", u"15", clickPlatinum, u"1", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 1 15 Deposit Cancel", "store gold 235, 5015"},
        {"platinum before gold", {"Deposit gold", clickPlatinum, u"1", clickGold, u"15", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 1 15 Deposit Cancel", "store gold 235, 5015"},
        {"shortened amount", {"Deposit gold", u"215", pressBackspace, pressEnter},
         "How much gold do you want to deposit? All (1p 250g) 0 21 Deposit Cancel", "store gold 1229, 4021"},
        {"all", {"Deposit gold", "All", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 1 250 Deposit Cancel", "store gold 0, 5250"},
        {"dragged coin", {dragToStorage, u"30", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 0 30 Deposit Cancel", "store gold 1220, 4030"},
        {"less gold than before", {"Deposit gold", "All", loseGold, "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 200g) 1 200 Deposit Cancel", "store gold 0, 5200"},
    };
    Check(forgetRequests, question, deposits);
    // The player now has 1200 gold, so withdrawing 250 gives 1450 in the bags and 3750 in the
    // storage.
    const Row withdrawals[] = {
        {"gold", {"Withdraw gold", u"250", "\"Withdraw\""},
         "How much gold do you want to withdraw? All (4 platinum) 0 250 Withdraw Cancel", "store gold 1450, 3750"},
        {"all", {"Withdraw gold", "All", "\"Withdraw\""},
         "How much gold do you want to withdraw? All (4 platinum) 4 0 Withdraw Cancel", "store gold 5200, 0"},
        {"dragged coin", {dragToBags, u"30", "\"Withdraw\""},
         "How much gold do you want to withdraw? All (4 platinum) 0 30 Withdraw Cancel", "store gold 1230, 3970"},
    };
    Check(forgetRequests, question, withdrawals);
    // The storage still holds 4000, as no withdrawal was confirmed. With 50 more it shows 4
    // platinum and 50 gold.
    Receive(MSG_STORED_GOLD_GAINED, OWN, 50);
    EXPECT_EQ(ReadTexts(InStorage({STORED_GOLD})()), "4 50");
}

// A tab of the storage takes an item without a certain slot, while materials have a slot of their
// own.
TEST_F(StorageRequests, StoreItemsUnderPointer) {
    // Tab 1 is bag 9 in the requests, with 255 for the slot. Materials go to bag 6, timber to slot
    // 0 and linen to slot 1, whether they are dropped on the tab or on the open page.
    const Row rows[] = {
        {"item dragged to a tab", {ShowTooltip(SlotOf(STAFF)), DragItem(STAFF, InStorage({TABS, 1}))},
         "Staff of Still Water Damage: 14 to 22 Needs Rain Making 3 for its full effect Energy: 10 more",
         "move item 8, 9, 255"},
        {"materials dragged to their tab",
         {ShowTooltip(SlotOf(TIMBER)), DragItem(TIMBER, InStorage({TABS, MATERIALS}))},
         "125 Timber Crafting material: Timber", "move item 12, 6, 0"},
        {"materials dragged to their page", {openMaterials, ShowTooltip(SlotOf(LINEN)), DragItem(LINEN, materialsPage)},
         "8 Linen Crafting material: Linen", "move item 13, 6, 1"},
    };
    Check(forgetRequests, tooltip, rows);
    const Row stacks[] = {
        {"part of a stack", {SplitStack(TONICS, InStorage({TABS, 1})), u"5", "\"Move\""},
         "How many do you want to move? 5 All (12) Move Cancel", "split stack 10, 5, 9, 255"},
        {"part of the materials", {SplitStack(TIMBER, InStorage({TABS, MATERIALS})), u"30", "\"Move\""},
         "How many do you want to move? 30 All (125) Move Cancel", "split stack 12, 30, 6, 0"},
    };
    Check(forgetRequests, question, stacks);
}

TEST_F(StorageRequests, TakeCountedMaterials) {
    // The number of the material is both its slot in the storage and its child number on the page,
    // so the bars appear where storedIron looks for them.
    constexpr u32 iron = 100, material = 2;
    ServerItem bars = ServerGetIron(40);
    bars.bag = SERVER_MATERIALS;
    bars.slot = material;
    Give(iron, bars);
    // The page is opened once, before the rows look for the iron on it.
    Do(openMaterials);
    // The page is fetched before the outer Query starts, so the two queries are not nested.
    const Finder storedIron = [&] {
        return Query([page = materialsPage()] { return FrameGetChild(page, material); });
    };
    const Step takeIron = [&] { Drag(storedIron(), Slot(10)()); };
    // The number under the icon follows the server's change from 40 to 60. The request has no
    // quantity, as the whole stack is moved.
    const Row rows[] = {
        {"materials", {takeIron}, "40", "move item 100, 1, 10"},
        {"more materials than before", {SetQuantity(iron, 60), takeIron}, "60", "move item 100, 1, 10"},
    };
    Check(forgetRequests, storedIron, rows);
}

// Here the target must outlast the question too: the bag and slot come from the drop, which
// happened before "Continue". In the last row a second question for the quantity follows, and the
// 30 typed there must be joined with the same target.
TEST_F(StorageRequests, QuestionAboutProtectedItemKeepsItsTarget) {
    for (u32 item : {STAFF, SHIELD, TIMBER})
        Do(Protect(item));
    const Row rows[] = {
        {"store", {DragItem(STAFF, InStorage({TABS, 1})), "\"Continue\""},
         "Staff of Still Water  is protected. Store it anyway? Continue Cancel", "move item 8, 9, 255"},
        {"materials", {DragItem(TIMBER, InStorage({TABS, MATERIALS})), "\"Continue\""},
         "125 Timber is protected. Store it anyway? Continue Cancel", "move item 12, 6, 0"},
        {"part of the materials", {SplitStack(TIMBER, InStorage({TABS, MATERIALS})), "\"Continue\"", u"30", "\"Move\""},
         "How many do you want to move? 30 All (125) Move Cancel", "split stack 12, 30, 6, 0"},
    };
    Check(forgetRequests, question, rows);
}

// These tests run on the meadow instead of the fixture's usual place, and their steps drop things
// on the ground.
class DropRequests : public ItemRequests {
protected:
    DropRequests() : ItemRequests(SERVER_MEADOW) {}
    Step DropItem(u32 item) {
        return [=, this] { DropOnGround(SlotOf(item)()); };
    }
};

// Unlike a move, a drop carries the quantity even for a whole stack, so "drop item 12, 125" is
// expected for all of the timber.
TEST_F(DropRequests, DropWhatIsShown) {
    const Step dropGold = [&] { DropOnGround(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD, 0})); };
    // The question for gold is a separate child of the game view, so the field is reached from
    // there and not through a window.
    const Step clickPlatinum = [&] {
        constexpr u32 edit = 1, platinum = 1;
        const HFrame prompt = GetChild(GM_CHILD_DROP_GOLD);
        Click(Query([=] { return FrameGetChild(FrameGetChild(prompt, edit), platinum); }));
    };
    // A protected stack leads to two questions, first about the protection and then about the
    // quantity. When the timber shrinks to 60 after "All", the question and the request must both
    // follow.
    const Row items[] = {
        {"one", {DropItem(TONICS), "\"Drop\""},
         "How many do you want to drop? 1 All (12) Drop Cancel", "drop item 10, 1"},
        {"several", {DropItem(TONICS), u"4", "\"Drop\""},
         "How many do you want to drop? 4 All (12) Drop Cancel", "drop item 10, 4"},
        {"all", {DropItem(TIMBER), "All", "\"Drop\""},
         "How many do you want to drop? 125 All (125) Drop Cancel", "drop item 12, 125"},
        {"after the items were sorted", {DropItem(TIMBER), u"7", SwapItems(TONICS, TIMBER), "\"Drop\""},
         "How many do you want to drop? 7 All (125) Drop Cancel", "drop item 12, 7"},
        {"protected stack", {Protect(LINEN), DropItem(LINEN), "\"Continue\"", u"3", "\"Drop\""},
         "How many do you want to drop? 3 All (8) Drop Cancel", "drop item 13, 3"},
        {"smaller stack than before", {DropItem(TIMBER), "All", SetQuantity(TIMBER, 60), "\"Drop\""},
         "How many do you want to drop? 60 All (60) Drop Cancel", "drop item 12, 60"},
    };
    Check(forgetRequests, question, items);
    // The request holds a single sum: 1 platinum and 30 gold are sent as 1030.
    const Row gold[] = {
        {"gold", {dropGold, u"25", "\"Drop\""},
         "How much gold do you want to drop? All (1p 250g) 0 25 Drop Cancel", "drop gold 25"},
        {"platinum and gold", {dropGold, u"30", clickPlatinum, u"1", "\"Drop\""},
         "How much gold do you want to drop? All (1p 250g) 1 30 Drop Cancel", "drop gold 1030"},
        {"all gold", {dropGold, "All", "\"Drop\""},
         "How much gold do you want to drop? All (1p 250g) 1 250 Drop Cancel", "drop gold 1250"},
    };
    Check(forgetRequests, question, gold);
}

// Introduces Bob as the partner before each test. He has a number as a player, 7, and another as
// an agent, 70, and the trade messages use the first.
class TradeRequests : public ItemRequests {
protected:
    enum : u32 { CART = 8, OWN_GOLD = 10 };
    static constexpr u32 BOB = 7, BOBS_AGENT = 70;

    TradeRequests() {
        Receive(MSG_PLAYER_NAME, BOB, u"Bob Barter");
        Receive(MSG_PLAYER, BOB, BOBS_AGENT, 0, 0, 0, 0, u"Bob Barter");
    }
    Finder InTrade(const std::vector<u32>& childIds) { return InWindow(GM_WINDOW_TRADE, childIds); }

    // Ends the trade of the row before, so that the window starts without its items, gold and
    // pending answers.
    const Step startTrade = [this] {
        Receive(MSG_TRADE_ENDED, 0);
        Receive(MSG_TRADE_STARTED, 0, BOB);
    };
    // Confirms the player's last action in the trade. Some steps, such as taking an item back, are
    // possible only after it.
    const Step answer = [this] { Receive(MSG_TRADE_ANSWER, 0); };
    const Step clickGold = [this] { Click(InTrade({OWN_GOLD, 0})()); };
};

TEST_F(TradeRequests, OfferWhatIsShown) {
    enum : u32 { PLATINUM = 1 };
    const Step clickPlatinum = [&] { Click(InTrade({OWN_GOLD, PLATINUM})()); };
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 1000); };
    const Finder cart = InTrade({CART, 0});
    // A double click on the first item in the cart takes it out of the offer.
    const Step takeBack = [&] { Click(cart(), true); };
    // The staff is no stack, so it is offered without a question, and dragging it to a second
    // place must not offer it twice. Taking the tonics back names the 4 that were offered, not the
    // 12 in the bag.
    const Row stacks[] = {
        {"one", {DragItem(TONICS, cart), "\"Offer\""},
         "How many do you want to offer? 1 All (12) Offer Cancel", "add trade item 10, 1"},
        {"several", {DragItem(TONICS, cart), u"4", "\"Offer\""},
         "How many do you want to offer? 4 All (12) Offer Cancel", "add trade item 10, 4"},
        {"all", {DragItem(TIMBER, cart), "All", "\"Offer\""},
         "How many do you want to offer? 125 All (125) Offer Cancel", "add trade item 12, 125"},
        {"smaller stack than before", {DragItem(TIMBER, cart), "All", SetQuantity(TIMBER, 60), "\"Offer\""},
         "How many do you want to offer? 60 All (60) Offer Cancel", "add trade item 12, 60"},
        {"item that is offered already", {DragItem(STAFF, cart), answer, DragItem(STAFF, InTrade({CART, 1}))}, "", ""},
        {"several that are taken back", {DragItem(TONICS, cart), u"4", "\"Offer\"", answer, takeBack}, "",
         "remove trade item 10, 4"},
    };
    Check(startTrade, question, stacks);
    // An offer can be changed before the server has answered it. The client then holds the
    // retraction back until the answer arrives, so "retract trade offer" belongs to the last step.
    // In the last row 1000 of the 1250 gold are lost, so the platinum typed before becomes 250
    // gold.
    const Row gold[] = {
        {"gold", {clickGold, u"250", "Submit offer"}, "0 250", "submit trade offer 250"},
        {"platinum and gold", {clickGold, u"30", clickPlatinum, u"1", "Submit offer"},
         "1 30", "submit trade offer 1030"},
        {"shortened amount", {clickGold, u"250", pressBackspace, "Submit offer"}, "0 25", "submit trade offer 25"},
        {"second offer",
         {clickGold, u"250", "Submit offer", answer, "Change offer", answer, clickGold, u"30", "Submit offer"},
         "0 30", "submit trade offer 30"},
        {"second offer before the answer to the first",
         {clickGold, u"250", "Submit offer", "Change offer", clickGold, u"30", "Submit offer", answer}, "0 30",
         "retract trade offer"},
        {"less gold than before", {clickPlatinum, u"1", loseGold, "Submit offer"}, "0 250", "submit trade offer 250"},
    };
    Check(startTrade, InTrade({OWN_GOLD}), gold);
}

TEST_F(TradeRequests, TradeWithChosenPlayer) {
    constexpr u32 tam = 8, tamsAgent = 71, isRequest = 1;
    // Both players are announced before their agents appear, because each agent's definition is
    // built from a player number.
    RunOnServer([&](ServerLink& link) {
        link.Send(MSG_PLAYER_NAME, tam, u"Tam Birchley");
        link.Send(MSG_PLAYER, tam, tamsAgent, 0, 0, 0, 0, u"Tam Birchley");
        for (const auto& [agent, player] : {std::pair{BOBS_AGENT, BOB}, {tamsAgent, tam}})
            ServerAddAgent(link, agent, AG_CHARACTER, CHAR_DEFINITION_PLAYER + player, {-200, 0}, SERVER_PLAYER_GROUP);
    });
    // Bob's request is pending, but no trade with him is open yet. The first argument makes the
    // difference to startTrade.
    const Step bobAsks = [&] {
        Receive(MSG_TRADE_ENDED, 0);
        Receive(MSG_TRADE_STARTED, isRequest, BOB);
    };
    // Stands for the player's wish to trade with a character. The message has the agent's number,
    // which the client must turn into the player's number: 70 becomes 7, and 71 becomes 8.
    const auto askToTrade = [&](u32 agent) {
        return [=, this] { net.Do([=] { NotifyWindows(UI_MSG_TRADE_REQUESTED, agent); }); };
    };
    // If the chosen player is the one who asked, the client just starts the trade. For anyone else
    // it has to end Bob's request first.
    const Row rows[] = {
        {"player who has asked, too", {askToTrade(BOBS_AGENT)}, "", "start trade 7"},
        {"another player", {askToTrade(tamsAgent)}, "", "end trade; start trade 8"},
    };
    Check(bobAsks, noDescription, rows);
}

// The player accepts what the window displays, so the whole text is compared, with both offers and
// their quantities.
TEST_F(TradeRequests, AcceptWhatIsShown) {
    constexpr u32 tonics = 100, shield = 101;
    // The partner's items have numbers of their own and no bag, which keeps them apart from the
    // player's tonics with number 10.
    Give(tonics, {.name = 100'947, .info = {.flags = ITEM_STACKS}, .quantity = 12});
    Give(shield, {.name = 100'944});
    // An offer replaces the one before: the retraction clears the old items and gold before the
    // new ones arrive.
    const auto receiveOffer = [&](u32 gold, u32 item, u32 quantity) {
        return [=, this] {
            Receive(MSG_PARTNER_OFFER_RETRACTED);
            Receive(MSG_PARTNER_GOLD, gold);
            Receive(MSG_PARTNER_ITEM, item, quantity);
            AdvanceTime(1200);                      // until the new offer can be accepted
        };
    };
    const Step submit = "Submit offer", accept = "\"Accept\"";
    // The second offer of 3 tonics must have replaced the gold and the shield completely, so the
    // text has 0 gold and no Red Buckler.
    const Row rows[] = {
        {"part of the partner's stack", {clickGold, u"250", submit, answer, receiveOffer(0, tonics, 5), accept},
         "Trade with Bob Barter Bob Barter offers: 0 gold 5 Nettle Tonics The offer was changed. Look at it again. "
         "You offer: 0 250 Accept Change offer Cancel",
         "accept trade"},
        {"part of the player's stack",
         {DragItem(TONICS, InTrade({CART, 0})), u"4", "\"Offer\"", answer, submit, answer,
          receiveOffer(1250, shield, 1), accept},
         "Trade with Bob Barter Bob Barter offers: 1,250 gold 1 Red Buckler The offer was changed. Look at it again. "
         "You offer: 0 0 4 Nettle Tonics Accept Change offer Cancel",
         "accept trade"},
        {"partner's second offer",
         {submit, answer, receiveOffer(1250, shield, 1), receiveOffer(0, tonics, 3), accept},
         "Trade with Bob Barter Bob Barter offers: 0 gold 3 Nettle Tonics The offer was changed. Look at it again. "
         "You offer: 0 0 Accept Change offer Cancel",
         "accept trade"},
    };
    Check(startTrade, InTrade({}), rows);
    enum : u32 { PARTNER_CART = 7 };
    // The partner's stack has 12 tonics, but 5 are offered, and the tooltip must name the 5.
    const Row details[] = {
        {"part of the partner's stack",
         {submit, answer, receiveOffer(0, tonics, 5), ShowTooltip(InTrade({PARTNER_CART, 0})), accept},
         "5 Nettle Tonics Double-click it to regain 120 health.", "accept trade"},
    };
    Check(startTrade, tooltip, details);
}

}  // namespace
