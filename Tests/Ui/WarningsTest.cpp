/*
 * Performs an action that could cost the player something and compares the client's reaction with
 * a table row. The shared `Check` notes what is drawn, runs the action, compares new texts and
 * sent requests with the row's Reaction, and then declines or closes the box. ItemWarnings wraps
 * it for an open inventory and removes the row's item afterwards; WindowWarnings wraps it for
 * other windows. The rows of a test share one client and run in order, so what a row leaves
 * behind, such as gold, a title or a screen mode, has to be reset or is the starting point of the
 * next.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlPage.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerAgents.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerSocial.h"
#include "Practice/World.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Tests/Ui/StoreSteps.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/UiApi.h"

// The game asks, or refuses, before the player loses something. Each condition for that is a row of a table. So is the
// same action without any condition, which is carried out at once. QuestionsTest.cpp tests the answers.
//
// To test another condition, add a row with the game's reaction: it Asks a question, Says why it refuses, REFUSES
// without a reason, or Sends a request.

namespace {

// How the game reacts to an action of the player: it asks a question, says why it refuses, or sends requests. `text` is
// a part of what it says, and `requests` has the format of Player::TakeAllSent.
struct Reaction {
    // The defaults stand for no question, no particular text and no request. Whatever a row
    // doesn't mention is therefore still checked against these.
    bool isQuestion = false;
    std::string text, requests;
};
// Leaves `requests` empty, so a row that asks also demands that nothing has been sent before the
// player answers.
Reaction Asks(const char* question) { return {.isQuestion = true, .text = question}; }
Reaction Says(const char* reason) { return {.text = reason}; }
// The reverse of a question: the request must go out at once, and no new text may contain a
// question mark.
Reaction Sends(const std::string& requests) { return {.requests = requests}; }
const Reaction REFUSES = {};

// Returns the texts that are drawn now, but weren't before. Long texts are drawn in several lines or parts.
std::string GetNewTexts(const std::vector<std::string>& previousLines) {
    std::string texts;
    for (const std::string& line : GetDrawnLines()) {
        // A drawn text stands between quotation marks. The two positions are equal if the line has
        // no such mark, when both are npos, or only one.
        const size_t start = line.find('"'), end = line.rfind('"');
        // Whole lines are compared, including the position that they contain. A text that has only
        // moved therefore counts as new.
        if (start == end || std::ranges::count(previousLines, line))
            continue;
        // Puts a space after each part and reduces several spaces to one. "Drop it" and "anyway?"
        // on two lines become "Drop it anyway? ", so that a row can hold the sentence as it is
        // read.
        for (const char c : line.substr(start + 1, end - start - 1) + ' ')
            if (c != ' ' || !texts.ends_with(' '))
                texts += c;
    }
    return texts;
}

// Checks how the game reacts. Closes the box, if there is one, without agreeing.
void Check(Player& player, const std::string& name, const Reaction& expected, const std::function<void()>& action) {
    // Gives the preparations of the row time to take effect. The requests they have caused are
    // then discarded, so that only those of the action are compared.
    player.AdvanceTime(100);
    player.TakeAllSent();
    const std::vector<std::string> previousLines = GetDrawnLines();
    action();
    player.AdvanceTime(100);
    const std::string texts = GetNewTexts(previousLines);
    EXPECT_EQ(player.TakeAllSent(), expected.requests) << name;
    // An empty expected text is found in any text, so such a row is decided by the requests and by
    // whether there is a question.
    EXPECT_NE(texts.find(expected.text), texts.npos) << name << " shows: " << texts;
    // A question is recognised only by its question mark, so a text for Says must not contain one.
    const bool isQuestion = texts.find('?') != texts.npos;
    EXPECT_EQ(isQuestion, expected.isQuestion) << name << " shows: " << texts;
    // Escape declines, so a question never leads to the action it warns about. Other boxes only
    // have "OK". Either way the next row starts without a box.
    if (isQuestion)
        player.PressKey(EvtKeyEscape);
    else if (IsDrawn("\"OK\""))
        player.Click("\"OK\"");
}

// Questions about items. Each row gets an item of its own, in the first bag.
class ItemWarnings : public InventoryStage {
protected:
    // Ids that the tests give to their items. They reappear in the expected requests: "drop item
    // 100, 1" is about ITEM.
    static constexpr u32 ITEM = 100, OTHER_ITEM = 101, KIT = 102, PART = 103;
    static constexpr u32 ITEM_SLOT = 10, FREE_SLOT = 12;

    using InventoryStage::InventoryStage;

    // Adds the item, which is called "Skill Primer", to the first bag unless it has another place.
    void GiveItem(ServerItem item) {
        item.name = SERVER_PRIMER;
        // Bag 0 means that the row didn't choose a place. A slot given without a bag is
        // overwritten as well.
        if (!item.bag) {
            item.bag = FIRST_BAG_ID;
            item.slot = ITEM_SLOT;
        }
        Give(ITEM, item);
    }
    // Uses a salvage kit on a new item.
    void UseKit(u32 kit, u32 itemFlags, u32 itemType = ITEM_TYPE_SWORD) {
        constexpr u32 upgradeKind = ItemClient::MODIFIER_UPGRADE_KIND << 20;    // only matters for ITEM_TYPE_UPGRADE
        // The kit, the part and the item have to exist before the clicks. PART is there so that a
        // salvage offer can name it.
        GiveKit(KIT, kit, FREE_SLOT);
        Give(PART, ServerGetEdge());
        GiveItem({.info = {ITEM_MODEL_SWORD, u8(itemType), 0, 0, 5, itemFlags}, .modifier = upgradeKind, .recipe = 1});
        // The double click picks up the kit, and the following click applies it to the item.
        Click(FindSlot(FREE_SLOT), true);
        Click(FindSlot(ITEM_SLOT));
    }
    // Hides the function of the same name, which is why that one is called with `::`. Removing the
    // item lets the next row use the same id and slot again.
    void Check(const std::string& name, const Reaction& expected, const std::function<void()>& action) {
        ::Check(*this, name, expected, action);
        Receive(MSG_ITEM_REMOVED, ITEM);
    }
};

// Uses another map than the other item tests, because in a town dropping is refused in any case.
struct DropWarnings : ItemWarnings {
    DropWarnings() : ItemWarnings(SERVER_MEADOW) {}
};

TEST_F(DropWarnings, DependOnTheItem) {
    struct { const char* name; ServerItem item; bool isProtected; Reaction expected; } cases[] = {
        {"plain", {}, false, Sends("drop item 100, 1")},
        {"protected", {}, true, Asks("Skill Primer is protected. Drop it anyway?")},
        {"bound", {.info = {.flags = ITEM_BOUND}}, false, REFUSES},
        {"stack", {.quantity = 2}, false, Asks("How many")},
    };
    for (const auto& c : cases) {
        GiveItem(c.item);
        // Sent for unprotected items as well, so that no row depends on the protection of an
        // earlier one.
        Receive(MSG_ITEM_PROTECTED, ITEM, c.isProtected);
        Check(c.name, c.expected, [&] { DropOnGround(FindSlot(ITEM_SLOT)); });
    }
    GiveItem({});
    Receive(MSG_ITEM_PROTECTED, ITEM, 1);
    // The same item is sent a second time without having been removed. That must not make the
    // client forget the protection.
    GiveItem({});
    Check("protected, then sent again", Asks("is protected."), [&] { DropOnGround(FindSlot(ITEM_SLOT)); });
    GiveItem({});
    // Letting go over a window of the interface isn't the same as dropping on the ground.
    Check("released over a window", REFUSES, [&] { Drag(FindSlot(ITEM_SLOT), GetChild(GM_CHILD_PARTY)); });
}

TEST_F(DropWarnings, DependOnTheAmountAndTheBag) {
    constexpr u32 coin = 0, pouch = 1;
    const auto dropGold = [&] { DropOnGround(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD, coin})); };
    const auto dropPouch = [&] { DropOnGround(FindBag(pouch)); };
    Check("1250 gold", Asks("How much gold"), dropGold);
    // Leaves 1250 - 1248 = 2 gold. Even then there is an amount to choose; only a single coin is
    // dropped without a question.
    Receive(MSG_GOLD_LOST, OWN, 1248);
    Check("2 gold", Asks("How much gold"), dropGold);
    Receive(MSG_GOLD_LOST, OWN, 1);
    Check("1 gold", Sends("drop gold 1"), dropGold);

    Check("full bag", REFUSES, dropPouch);
    // The pouch is a bag and an item at the same time. It can be dropped once nothing is in it,
    // and then follows the same rule about protection as other items.
    Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID + pouch);
    Check("empty bag", Sends("drop item 2, 1"), dropPouch);
    Receive(MSG_ITEM_PROTECTED, POUCH, 1);
    Check("protected bag", Asks("Belt Pouch is protected. Drop it anyway?"), dropPouch);
}

// The player may have been tricked into dropping an item instead of trading it.
TEST_F(DropWarnings, ComeDuringATradeAndForAMinuteAfterIt) {
    enum Trade { REQUESTED, DECLINED, OPEN, CANCELLED, COMPLETED };
    constexpr const char* request = "drop item 100, 1";
    // Two rules are tested: a trade that was only requested or declined doesn't count, and an open
    // one counts however long it lasts. The minute begins when an open trade ends, whether it was
    // cancelled or completed.
    const struct { const char* name; Trade trade; u32 msSinceThen; Reaction expected; } cases[] = {
        {"requested", REQUESTED, 0, Sends(request)},
        {"declined", DECLINED, 0, Sends(request)},
        {"open", OPEN, 0, Asks("You are trading. Do you really want to drop Skill Primer")},
        {"open for long", OPEN, 70'000, Asks("You are trading. Do you really want to drop Skill Primer")},
        {"cancelled", CANCELLED, 0, Asks("You have just traded. Do you really want to drop Skill Primer")},
        {"completed", COMPLETED, 59'000, Asks("You have just traded. Do you really want to drop Skill Primer")},
        {"a minute after", COMPLETED, 60'000, Sends(request)},
    };
    for (const auto& c : cases) {
        constexpr u32 frameMs = 1000;
        AdvanceTime(60'000, frameMs);               // the previous row's trade no longer counts
        // The second value tells a mere request from an open trade. The player trades with their
        // own number, so no second client is needed.
        Receive(MSG_TRADE_STARTED, c.trade == REQUESTED || c.trade == DECLINED, Query(MsCliGetPlayerNumber));
        if (c.trade == DECLINED || c.trade == CANCELLED)
            Receive(MSG_TRADE_ENDED, 0);
        if (c.trade == COMPLETED)
            Receive(MSG_TRADE_COMPLETED);
        // Check lets another 100 ms pass before the action. The drop thus comes 59.1 seconds after
        // the trade in one row, which still asks, and 60.1 seconds after it in the next, which
        // doesn't.
        AdvanceTime(c.msSinceThen, frameMs);
        GiveItem({});
        Check(c.name, c.expected, [&] { DropOnGround(FindSlot(ITEM_SLOT)); });
        // Ends the trades of the rows that left them requested or open, so that they don't last
        // into the next row.
        Receive(MSG_TRADE_ENDED, 0);
    }
    Receive(MSG_TRADE_STARTED, 0, Query(MsCliGetPlayerNumber));
    GiveItem({});
    Receive(MSG_ITEM_PROTECTED, ITEM, 1);
    // This drop opens the question about protection before Check begins, so its text counts as
    // old. Agreeing to it must lead to the second question and not directly to the drop.
    DropOnGround(FindSlot(ITEM_SLOT));
    Check("after the question about protection", Asks("You are trading."), [&] { Click("\"Continue\""); });
}

// Protected items are only moved into the storage, or split, after a question. The same goes for a protected item that
// changes places with the moved one.
TEST_F(ItemWarnings, ComeBeforeProtectedItemsAreStoredOrSplit) {
    enum : u32 { TABS = 0, MATERIALS_TAB = 14 };    // frames in the storage
    // Bags are counted from 0 here, but from 1 in items and requests. Slot 12 of the first bag
    // therefore appears as "1, 12", and the first pane of the storage as bag 8.
    struct Slot { u32 bag, slot; };
    constexpr u32 timber = 0;
    constexpr Slot inBag = {0, ITEM_SLOT}, nextToIt = {0, FREE_SLOT}, inStorage = {BAG_STORAGE, 3};
    enum Occupant { NONE, PLAIN, PROTECTED };       // the item that is already in the target slot
    const struct {
        const char* name;
        Slot from, to;
        u32 quantity;                               // more than 1: splits the stack
        bool isProtected;
        Reaction expected;
        Occupant occupant = NONE;
    } cases[] = {
        {"within a bag", inBag, nextToIt, 1, true, Sends("move item 100, 1, 12")},
        {"to another bag", inBag, {1, BAG_ANY_SLOT}, 1, true, Sends("move item 100, 2, 255")},
        {"to a slot of the storage", inBag, inStorage, 1, true, Asks("is protected. Store it anyway?")},
        {"to a tab of the storage", inBag, {BAG_STORAGE, BAG_ANY_SLOT}, 1, true, Asks("Store it anyway?")},
        {"to the second pane", inBag, {BAG_STORAGE + 1, BAG_ANY_SLOT}, 1, true, Asks("Store it anyway?")},
        {"to the materials", inBag, {BAG_MATERIALS, BAG_ANY_SLOT}, 1, true, Asks("Store it anyway?")},
        {"from the storage", inStorage, nextToIt, 1, true, Sends("move item 100, 1, 12")},
        {"unprotected to the storage", inBag, inStorage, 1, false, Sends("move item 100, 8, 3")},
        {"unprotected to the materials", inBag, {BAG_MATERIALS, timber}, 1, false, Sends("move item 100, 6, 0")},
        {"split", inBag, nextToIt, 2, true, Asks("is protected. Store some of it anyway?")},
        {"split unprotected", inBag, nextToIt, 2, false, Asks("How many")},
        {"exchange with the storage", inStorage, nextToIt, 1, false, Sends("move item 100, 1, 12"), PLAIN},
        {"exchange that stores the other", inStorage, nextToIt, 1, false, Asks("Store it anyway?"), PROTECTED},
        {"exchange within a bag", inBag, nextToIt, 1, false, Sends("move item 100, 1, 12"), PROTECTED},
    };
    // The storage has to be opened first, including its page for materials, because some rows look
    // for their frames there.
    constexpr u32 hasMaterials = 1, materialKind = ItemClient::MODIFIER_MATERIAL << 20;
    Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, hasMaterials);
    // Finds the frame to drag from or to. Without a particular slot it is the bag itself, or the
    // tab in the storage.
    const auto find = [&](const Slot& place) {
        if (place.bag < BAG_CARRIED)
            return place.slot == BAG_ANY_SLOT ? FindBag(place.bag) : FindSlot(place.slot, place.bag);
        // The page for materials has a fixed index. The panes follow from the bag, so BAG_STORAGE
        // + 1 is page 1.
        const u32 page = place.bag == BAG_MATERIALS ? u32(MATERIALS_TAB) : place.bag - BAG_STORAGE;
        const HFrame tabs = FindFrame(GM_WINDOW_STORAGE, {TABS});
        return Query([=] {
            if (place.slot == BAG_ANY_SLOT)
                return FrameGetChild(tabs, page);
            // The page must be selected before its slot can be used. In the rows at most one end
            // is a slot of the storage, so selecting its page can't hide the other end.
            FrameSendMessage(tabs, CTL_PAGE_SELECT, page);
            return FrameGetChild(HFrame(FrameSendMessage(tabs, CTL_PAGE_GET, page)), place.slot);
        });
    };
    for (const auto& c : cases) {
        // Gives the item both properties that some target needs: it can be stacked and it counts
        // as a material.
        GiveItem({.info = {.flags = ITEM_STACKS}, .quantity = c.quantity, .modifier = materialKind,
                  .bag = c.from.bag + 1, .slot = c.from.slot});
        Receive(MSG_ITEM_PROTECTED, ITEM, c.isProtected);
        // The other item lies in the target slot, so the move sends it to where the first one came
        // from. That is why its protection matters only if it would end up in the storage.
        if (c.occupant != NONE)
            Give(OTHER_ITEM, {.bag = c.to.bag + 1, .slot = c.to.slot});
        Receive(MSG_ITEM_PROTECTED, OTHER_ITEM, c.occupant == PROTECTED);
        const HFrame from = find(c.from), to = find(c.to);
        Check(c.name, c.expected, [&] {
            // Shift makes the client split the stack. It is released after the drag in any case,
            // so it can't affect the next row.
            if (c.quantity > 1)
                net.Window().KeyDown(EvtKeyShift);
            Drag(from, to);
            net.Window().KeyUp(EvtKeyShift);
        });
        // Check has removed only the moved item.
        Receive(MSG_ITEM_REMOVED, OTHER_ITEM);
    }
}

TEST_F(ItemWarnings, ComeBeforeProtectedItemsAreEquipped) {
    const auto check = [&](const char* way, const char* request, const std::function<void()>& equip) {
        // Each way to equip is tried with protection and without. The unprotected case proves that
        // the gesture really reaches the equipment, so the question isn't missing for another
        // reason.
        for (const bool isProtected : {true, false}) {
            GiveItem({.info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD}});
            Receive(MSG_ITEM_PROTECTED, ITEM, isProtected);
            Check(way, isProtected ? Asks("is protected. Equip it anyway?") : Sends(request), equip);
        }
    };
    constexpr u32 portrait = 2;
    const auto dragToPortrait = [&] {
        Drag(FindSlot(ITEM_SLOT), FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, portrait}));
    };
    const auto dragToEquipment = [&] { Drag(FindSlot(ITEM_SLOT), FindEquipment(EQUIP_MAIN_HAND)); };
    const auto dragToWeaponSet = [&] {
        Drag(FindSlot(ITEM_SLOT), Query([] { return FrameGetChild(GmViewChildFrame(GM_CHILD_WEAPON_BAR), 0); }));
    };
    check("double click", "equip 100", [&] { Click(FindSlot(ITEM_SLOT), true); });
    check("portrait", "equip 100", dragToPortrait);
    check("equipment", "equip 100", dragToEquipment);
    check("weapon sets", "equip 100", dragToWeaponSet);
    // The hero comes last, because the same gestures are about the hero from here on. The request
    // then names the hero as well.
    SelectHero();
    check("portrait of a hero", "equip hero 40, 100", dragToPortrait);
    check("equipment of a hero", "equip hero 40, 100", dragToEquipment);
}

TEST_F(ItemWarnings, ComeBeforeDestruction) {
    const struct { const char* name; u32 bag; Reaction expected; } bags[] = {
        {"full bag", 1, REFUSES},
        {"empty bag", 1, Asks("Destroy Belt Pouch?")},
        {"empty backpack", 0, REFUSES},
    };
    // The number and the plural in the question have to match the stack.
    GiveItem({.quantity = 3});
    Check("item", Asks("Destroy 3 Skill Primers? This cannot be undone."),
          [&] { Drag(FindSlot(ITEM_SLOT), FindBag(TRASH)); });
    for (const auto& c : bags) {
        // The name of the row decides whether the bag is emptied, so it can't be changed freely.
        // The full bag has to precede the empty one, as both are the same bag. The backpack can't
        // be destroyed even when it is empty.
        if (std::string_view(c.name).starts_with("empty"))
            Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID + c.bag);
        Check(c.name, c.expected, [&] { Drag(FindBag(c.bag), FindBag(TRASH)); });
    }
}

TEST_F(ItemWarnings, ComeBeforeUpgradesAreLostInSalvage) {
    // A question comes only if there is a choice or something could be lost. An uncommon or rare
    // item asks with a plain kit, since that kit yields only materials, but not with the better
    // kit if no parts are offered. Where materials are the only possibility, both requests are
    // sent at once.
    const struct { const char* name; u32 kit, flags; bool hasParts; Reaction expected; } cases[] = {
        {"plain kit, common", KIT_PLAIN_SALVAGE, 0, true, Sends("salvage materials; confirm salvage")},
        {"plain kit, uncommon", KIT_PLAIN_SALVAGE, ITEM_UNCOMMON, false,
         Asks("This kit only salvages materials from Skill Primer")},
        {"plain kit, rare", KIT_PLAIN_SALVAGE, ITEM_RARE, false,
         Asks("This kit only salvages materials from Skill Primer")},
        {"plain kit, unidentified", KIT_PLAIN_SALVAGE, ITEM_UNIDENTIFIED, false,
         Sends("salvage materials; confirm salvage")},
        {"no parts", KIT_SALVAGE, 0, false, Sends("salvage materials; confirm salvage")},
        {"rare without parts", KIT_SALVAGE, ITEM_RARE | ITEM_UNCOMMON, false,
         Sends("salvage materials; confirm salvage")},
        {"unidentified", KIT_SALVAGE, ITEM_UNIDENTIFIED, true,
         Asks("has not been identified; only materials can be salvaged")},
        {"parts", KIT_SALVAGE, ITEM_PREFIX, true, Asks("What do you want to salvage from Skill Primer?")},
        {"parts without materials", KIT_SALVAGE, ITEM_SUFFIX | ITEM_NO_MATERIALS, true,
         Asks("What do you want to salvage from Skill Primer?")},
    };
    for (const auto& c : cases) {
        UseKit(c.kit, c.flags);
        // `hasParts` serves as the length of the list, so the offer has either one part or none.
        // The offer is the action here; the kit has already been used.
        Check(c.name, c.expected, [&] { Receive(MSG_SALVAGE_OFFER, OWN, ITEM, c.hasParts, &PART); });
        Receive(MSG_SALVAGE_CANCELLED);
    }
}

// The server offers a prefix, a suffix and an inscription, in this order, with 0 for those that the item doesn't have.
TEST_F(ItemWarnings, ComeBeforeCraftingMaterialsReplaceParts) {
    enum : u32 { SALVAGE = 2 };
    // Missing entries are 0, so {PART} offers only a prefix. The number in the request is the
    // position in this list, which is why the inscription is component 2 although it is the only
    // one.
    const struct { const char* name; u32 parts[3]; const char* row; Reaction expected; } cases[] = {
        {"prefix", {PART}, "Keen Edge", Sends("salvage component 0; confirm salvage")},
        {"inscription", {0, 0, PART}, "Keen Edge", Sends("salvage component 2; confirm salvage")},
        {"materials, loses prefix", {PART}, "Crafting materials", Asks("The item's upgrades will be lost.")},
        {"materials, loses suffix", {0, PART}, "Crafting materials", Asks("The item's upgrades will be lost.")},
        {"materials, loses inscription", {0, 0, PART}, "Crafting materials", Asks("The item's upgrades will be lost.")},
    };
    for (const auto& c : cases) {
        UseKit(KIT_SALVAGE, ITEM_PREFIX);
        Receive(MSG_SALVAGE_OFFER, OWN, ITEM, std::size(c.parts), std::data(c.parts));
        // The choice of a row is made before Check, so that only the button belongs to the action.
        Click(c.row);
        Check(c.name, c.expected, [&] { Click(FindFrame(GM_WINDOW_SALVAGE, {SALVAGE})); });
    }
}

// The ranks of a title reduce the risk by 3% each.
TEST_F(ItemWarnings, TellTheRiskOfSalvagingParts) {
    constexpr u32 title = 45, track = 9, rank = 4;
    // Four ranks take 4 * 3% from 50% and leave 38%. The row without a title must be first,
    // because the title stays once it has been received. With the safe kit there is no risk left
    // and no choice of materials.
    const struct { const char *name, *chance; u32 kit; bool hasTitle, offersMaterials; } cases[] = {
        {"without a title", "50%", KIT_SALVAGE, false, true},
        {"with a title", "38%", KIT_SALVAGE, true, true},
        {"safe kit", "is 0%", KIT_SAFE_SALVAGE, true, false},
    };
    for (const auto& c : cases) {
        if (c.hasTitle) {
            // The rank is sent before the title that refers to its track.
            Receive(MSG_TITLE_RANK, track, 0, rank, u"");
            Receive(MSG_TITLE, title, 0, 5, track, 0, 2, 9, 0, 0, u"", u"");
        }
        UseKit(c.kit, ITEM_PREFIX);
        Receive(MSG_SALVAGE_OFFER, OWN, ITEM, 1, &PART);
        EXPECT_TRUE(WaitForText(c.chance)) << c.name;
        EXPECT_EQ(IsDrawn("Crafting materials"), c.offersMaterials) << c.name;
        if (c.offersMaterials) {
            Click("Crafting materials");
            // Materials are certain to cost the item, so this choice has a warning of its own
            // instead of a percentage.
            EXPECT_TRUE(WaitForText("will destroy the item")) << c.name;
        }
        Receive(MSG_SALVAGE_CANCELLED);
    }
}

TEST_F(ItemWarnings, ComeBeforeValuableItemsAreSold) {
    enum Condition { NONE, CUSTOMISED, IN_WEAPON_SET, WORN, DOUBLE_CLICKED };
    const struct { const char* name; Condition condition; u32 flags; bool asks; } cases[] = {
        {"plain", NONE, 0, false},
        {"uncommon", NONE, ITEM_UNCOMMON, false},
        {"rare", NONE, ITEM_RARE, true},
        {"unique", NONE, ITEM_UNIQUE, true},
        {"customised", CUSTOMISED, 0, true},
        {"in a weapon set", IN_WEAPON_SET, 0, true},
        {"worn", WORN, 0, true},
        {"double-clicked", DOUBLE_CLICKED, ITEM_RARE, true},
    };
    enum : u32 { OWN_ITEMS = 3, BAG_SELECT = 0, WORN_ITEMS = BAG_INDEX_NONE };      // frames on the merchant's page
    Receive(MSG_BAG_EMPTIED, OWN, FIRST_BAG_ID);    // so that the new item is visible without scrolling
    for (const auto& c : cases) {
        // With bag 0, GiveItem puts the shield into the first bag and ignores this slot. The slot
        // only matters for the worn one.
        const u32 bag = c.condition == WORN ? SERVER_WORN : 0, slot = EQUIP_OFF_HAND;
        GiveItem({.info = {ITEM_MODEL_SHIELD, ITEM_TYPE_SHIELD, 0, 0, 5, c.flags}, .bag = bag, .slot = slot});
        if (c.condition == CUSTOMISED)
            Receive(MSG_ITEM_CUSTOMIZED, ITEM, u"Ada");
        // The item is put into two weapon sets and then taken out of one. It has to count as part
        // of a set until it has left the last one. The other rows take it out of both.
        for (const u32 set : {2, 3})
            Receive(MSG_WEAPON_SET, OWN, set, 0, u32(ITEM));
        Receive(MSG_WEAPON_SET, OWN, 3, 0, 0);      // leaves the item in the other set
        if (c.condition != IN_WEAPON_SET)
            Receive(MSG_WEAPON_SET, OWN, 2, 0, 0);
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
        // The merchant's page lists one bag at a time, so the worn items have to be selected
        // before the shield can be clicked.
        if (c.condition == WORN)
            Click(FindOnVendorPage(0, {OWN_ITEMS, BAG_SELECT, WORN_ITEMS}));
        if (c.condition != DOUBLE_CLICKED)
            Click("Skill Primer");
        // The request is the same for all rows that don't ask. A double click sells without the
        // button and must not avoid the question.
        const Reaction sale = Sends("vendor deal 11, 0, [100], 5, []");
        Check(c.name, c.asks ? Asks("Do you really want to sell Skill Primer") : sale,
              [&] { c.condition == DOUBLE_CLICKED ? Click("Skill Primer", 2) : Click("\"Sell\""); });
    }
}

// A PvP item is created in place of the worn one, which can't always be made again.
TEST_F(ItemWarnings, ComeBeforePvpItemsReplaceOthers) {
    enum : u32 { CREATE = 1, EQUIP = 2 };
    // The last two numbers change if the new item isn't to be equipped: 0, 0 becomes 9, 255, and
    // nothing worn is replaced.
    const std::string request = StrFormat("set pvp equipment %u, 2, [2], 9, 0, 0", OWN);
    const Reaction asks = Asks("What you are wearing there will go into your bags.");
    const struct {
        const char* name;
        u32 wornFlags;
        bool isWorn, isEquipped;
        Reaction expected;
        bool isForHero = false;
    } cases[] = {
        {"found item", 0, true, true, asks},
        {"created item", ITEM_PVP, true, true, Sends(request)},
        {"unique item", ITEM_PVP | ITEM_UNIQUE, true, true, Says("What you are wearing there cannot be made again.")},
        {"nothing", 0, false, true, Sends(request)},
        {"not equipped", 0, true, false, Sends(StrFormat("set pvp equipment %u, 2, [2], 9, 9, 255", OWN))},
        {"hero's found item", 0, true, true, asks, true},
        {"hero's created item", ITEM_PVP, true, true, Sends("set pvp equipment 2, 2, [3], 9, 0, 0"), true},
    };
    // Turns the player's character into a PvP character.
    Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), Query(StylistGetOwnAppearance), 0,
            CHAR_PVP, 0, u"Ada Practice");
    // Frees the main hand, so that a row alone decides what is worn there.
    Receive(MSG_ITEM_REMOVED, SWORD);
    for (const auto& c : cases) {
        const u32 inventory = c.isForHero ? SERVER_HERO_INVENTORY : u32(OWN);
        // The rows for the hero are at the end of the table, because the selection isn't undone.
        if (c.isForHero)
            SelectHero();
        Give(ITEM, {.info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 5, c.wornFlags}});
        // Moves the item from the bag to the hand of the player or the hero. Otherwise it exists
        // but replaces nothing.
        if (c.isWorn)
            Receive(MSG_ITEM_ADDED, inventory, u32(ITEM), c.isForHero ? SERVER_HERO_WORN : SERVER_WORN,
                    EQUIP_MAIN_HAND);
        OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
        const u32 upgrade = c.isForHero ? 3 : 2;
        // The slot, type, number of upgrades, upgrades and colour of two PvP items
        Receive(MSG_PVP_EQUIPMENT, inventory, 2, EQUIP_COSTUME, 0, 0, 0, 0, 0, 0, EQUIP_MAIN_HAND, 2, 1, upgrade, 0,
                0, 0);
        Click("\"One hand\"");
        Click("Wayfarer's Blade");
        // Equipping is switched on when the window opens, so one click switches it off.
        if (!c.isEquipped)
            Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {EQUIP}));
        Check(c.name, c.expected, [&] { Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {CREATE})); });
        net.Do([] { GmViewCloseWindow(GM_WINDOW_PVP_EQUIPMENT); });
        // Check has already removed the row's own item. If the main hand holds another one by now,
        // it has to go too, or the next row would not start with an empty hand.
        Receive(MSG_ITEM_REMOVED, Query([] { return ItCliGetEquippedItem(OWN, EQUIP_MAIN_HAND); }));
    }
}

// The player may not be able to use what the partner offers.
TEST_F(ItemWarnings, ComeBeforeUselessItemsAreAccepted) {
    constexpr u32 bob = 7, bobsAgent = 70;
    const struct { const char* name; u32 flags; bool isCustomised; Reaction expected; } cases[] = {
        {"plain", 0, false, Sends("accept trade")},
        {"customised", 0, true, Asks("only that character can use them: Skill Primer Accept the trade anyway?")},
        {"marked", ITEM_MARKED, false, Asks("cannot be dedicated again: Skill Primer Accept the trade anyway?")},
        {"both", ITEM_MARKED, true, Asks("cannot be dedicated again: Skill Primer Accept the trade anyway?")},
    };
    // The partner needs a name and an appearance of his own, because an item customised for him is
    // useless for the player's character.
    Receive(MSG_PLAYER_NAME, bob, u"Bob Barter");
    Receive(MSG_PLAYER, bob, bobsAgent, Query(StylistGetOwnAppearance), 0, 0, 0, u"Bob Barter");
    // Two harmless items, offered before and after the one in question. The expected texts contain
    // only one name directly before "Accept", so they also show that the harmless ones aren't
    // listed.
    Give(OTHER_ITEM, {});
    Give(KIT, {});
    for (const auto& c : cases) {
        Give(ITEM, {.name = SERVER_PRIMER, .info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 5, c.flags}});
        if (c.isCustomised)
            Receive(MSG_ITEM_CUSTOMIZED, ITEM, u"Bob Barter");
        Receive(MSG_TRADE_STARTED, 0, bob);
        Click("Submit offer");
        // The answer, the partner's gold and his items complete his side of the trade. Only then
        // can the player accept.
        Receive(MSG_TRADE_ANSWER, 0);
        Receive(MSG_PARTNER_GOLD, 0);
        for (const u32 item : {OTHER_ITEM, ITEM, KIT})     // only the second one can cause a question
            Receive(MSG_PARTNER_ITEM, item, 1);
        Check(c.name, c.expected, [&] { Click("\"Accept\""); });
        Receive(MSG_TRADE_ENDED, 0);
    }
}

TEST_F(ItemWarnings, ProtectItemsThatCannotBeReplaced) {
    enum : u32 { CART = 8 };
    // Each row is tried in two ways, by salvaging the item and by offering it in a trade. A PvP
    // item or one without materials can't be salvaged but can be traded, while a bound one allows
    // neither. A suffix makes salvage worthwhile even without materials, as long as the item is
    // identified.
    const struct { const char* name; u32 flags; Reaction salvage, trade; } cases[] = {
        {"plain", 0, Sends(StrFormat("salvage %u, 102, 100", OWN)), Sends("add trade item 100, 1")},
        {"bound", ITEM_BOUND, REFUSES, REFUSES},
        {"PvP", ITEM_PVP, REFUSES, Sends("add trade item 100, 1")},
        {"without materials", ITEM_NO_MATERIALS, REFUSES, Sends("add trade item 100, 1")},
        {"without materials, unidentified", ITEM_NO_MATERIALS | ITEM_PREFIX | ITEM_UNIDENTIFIED, REFUSES,
         Sends("add trade item 100, 1")},
        {"with only a suffix", ITEM_NO_MATERIALS | ITEM_SUFFIX, Sends(StrFormat("salvage %u, 102, 100", OWN)),
         Sends("add trade item 100, 1")},
    };
    for (const auto& c : cases) {
        // Here the use of the kit is the action, because the client may refuse before it asks the
        // server.
        Check(c.name, c.salvage, [&] { UseKit(KIT_SALVAGE, c.flags); });
        Receive(MSG_SALVAGE_CANCELLED);
        Receive(MSG_TRADE_STARTED, 0, Query(MsCliGetPlayerNumber));
        // Check has removed the item after the first half, so the second half needs a new one.
        GiveItem({.info = {.flags = c.flags}});
        Check(c.name, c.trade, [&] { Drag(FindSlot(ITEM_SLOT), FindFrame(GM_WINDOW_TRADE, {CART, 0})); });
        Receive(MSG_TRADE_ENDED, 0);
    }
    // These types can't be salvaged whatever their flags are.
    for (const u32 type :
         {ITEM_TYPE_UPGRADE, ITEM_TYPE_CONTAINER, ITEM_TYPE_USABLE, ITEM_TYPE_KEY, ITEM_TYPE_KIT, ITEM_TYPE_SCROLL})
        Check("salvage type " + std::to_string(type), REFUSES, [&] { UseKit(KIT_SALVAGE, 0, type); });
    GiveItem({});
    // This fixture's map is a town, where even an item without any condition can't be dropped.
    Check("dropped in a town", REFUSES, [&] { DropOnGround(FindSlot(ITEM_SLOT)); });

    Receive(MSG_TRADE_STARTED, 0, Query(MsCliGetPlayerNumber));
    Check("worn item in a trade", REFUSES,
          [&] { Drag(FindEquipment(EQUIP_MAIN_HAND), FindFrame(GM_WINDOW_TRADE, {CART, 0})); });
    // The windows may be closed by mistake, so nothing about the trade may be sent, such as its
    // cancellation.
    Check("closing all windows during a trade", REFUSES, [&] { net.Do(GmViewCloseWindows); });
}

// The player does the same in two situations: one in which it has the effect that the player pays for, and one in which
// it would change nothing.
TEST_F(ItemWarnings, NothingIsSpentWithoutAnEffect) {
    enum : u32 { DYE_SLOT = 3, MERCENARIES = 119 };
    const auto openVendor = [&](u32 service) {
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_OFFER_PRICE, service, 10);
    };
    const struct {
        const char* name;
        // Sets up the situation for both values. A case is first prepared with an effect and then
        // without, in the same client, so the second call has to replace what the first has left.
        std::function<void(bool hasEffect)> prepare;
        std::function<void()> act;
        const char* request;
    } cases[] = {
        {"hero whom the account has",
         [&](bool hasEffect) {
             openVendor(VENDOR_UNLOCK_HERO);
             // The last value tells whether the account already has the hero.
             Receive(MSG_HEROES_TO_UNLOCK, VENDOR_UNLOCK_HERO, 1, 1, 1, 0, 0, u32(!hasEffect));
         },
         [&] { Click("\"Unlock\""); }, "answer 234881025"},     // VENDOR_UNLOCK_HERO << 24, and hero 1
        {"customised item",
         [&](bool hasEffect) {
             GiveItem({.info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 5, ITEM_CUSTOMIZABLE}});
             if (!hasEffect)
                 Receive(MSG_ITEM_CUSTOMIZED, ITEM, u"Ada");
             openVendor(VENDOR_CUSTOMIZE);
             Click("Skill Primer");
         },
         [&] { Click("\"Customise\""); }, "vendor deal 4, 10, [100], 0, []"},
        {"same cape",
         [&](bool hasEffect) {
             enum : u32 { PATTERN_PICKER = 4, NEXT_PATTERN = 2 };
             Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
             openVendor(VENDOR_GUILD_CAPE);
             // One click on the picker makes the chosen cape differ from the present one. Without
             // it, "Accept" would pay for the cape that the guild already has.
             if (hasEffect)
                 Click(FindOnVendorPage(0, {PATTERN_PICKER, NEXT_PATTERN}));
         },
         [&] { Click("\"Accept\""); }, "change cape 10, 135, 132, 63, 1, 7, 12, 0"},
        {"mercenary in a taken slot",
         [&](bool hasEffect) {
             Receive(MSG_ACCOUNT_FEATURE, MERCENARIES, 1, 0);
             // Fills the first slot with another mercenary. In an empty slot the same button sends
             // two requests, which first remove the hero and then set the new mercenary.
             if (!hasEffect)
                 Receive(MSG_MERCENARY_AVAILABLE, Query([] { return ConstCharGetMercenaryHero(0); }), 20, 1, 0, 0, 0, 0,
                         0, Query(StylistGetOwnAppearance), 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, u"Old Friend");
             OpenWindow(GM_WINDOW_MERCENARIES);
         },
         [&] { Click("\"Enlist\""); }, "remove hero 28; set mercenary 28, 1"},
        {"item that takes no dye",
         [&](bool hasEffect) {                      // the server adds ITEM_NO_DYE to items without ITEM_IS_DYED
             GiveItem({.info = {.flags = hasEffect ? u32(ITEM_IS_DYED) : 0}});
         },
         [&] {
             // The double click picks up the dye with id 11, and the next click applies it to the
             // item.
             Click(FindSlot(DYE_SLOT), true);
             Click(FindSlot(ITEM_SLOT));
         },
         "dye item 100, [11]"},
    };
    for (const auto& c : cases) {
        for (const bool hasEffect : {true, false}) {
            c.prepare(hasEffect);
            // The same action is used both times. That it sends a request in one situation shows
            // that it is carried out correctly, so silence in the other is a refusal.
            Check(c.name, hasEffect ? Sends(c.request) : REFUSES, c.act);
        }
    }
}

// The price doesn't depend on what the rune turns out to be.
TEST_F(ItemWarnings, UnidentifiedRunesAreNotOfferedToTraders) {
    constexpr u32 runes = 257, armorUpgrade = ItemClient::MODIFIER_UPGRADE_KIND << 20;
    for (const bool isIdentified : {true, false}) {
        // The two runes differ only in this flag, so nothing else can be the reason why one is
        // missing from the list.
        const u32 flags = isIdentified ? 0 : u32(ITEM_UNIDENTIFIED);
        GiveItem({.info = {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE, 0, 0, 5, flags}, .modifier = armorUpgrade});
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_OFFER_MATERIALS, VENDOR_TRADER_SELL, runes, 1, 0);
        AdvanceTime(500);
        // The closing quotation mark is left out, because the name may be followed by more text on
        // the same line.
        EXPECT_EQ(IsDrawn("\"Skill Primer"), isIdentified) << GetDrawing();
    }
}

TEST_F(ItemWarnings, ComeBeforeAMakeoverIsUsed) {
    enum : u32 { MAKEOVERS = 101, FULL_MAKEOVERS = 102 };           // features of the account
    enum : u32 { APPLY = 0, SEX = 12, SIZE = 18 };                  // frames in the window
    // There are two kinds of makeover. The plain one is used first if it is enough, and a full one
    // can stand in for it. Only a full one covers a change of sex.
    const Reaction refuses = Says("You have no makeover left that covers this.");
    const struct { const char* name; u32 makeovers, fullMakeovers; bool changesSex; Reaction expected; } cases[] = {
        {"makeover", 1, 1, false, Asks("Use one makeover for this?")},
        {"only a full one", 0, 1, false, Asks("Use one full makeover for this?")},
        {"none", 0, 0, false, refuses},
        {"other sex", 1, 1, true, Asks("Use one full makeover for this?")},
        {"other sex with a plain one", 1, 0, true, refuses},
    };
    for (const auto& c : cases) {
        // Both numbers are sent for each row, including 0, so that nothing remains from the row
        // before.
        Receive(MSG_ACCOUNT_FEATURE, MAKEOVERS, c.makeovers, 0);
        Receive(MSG_ACCOUNT_FEATURE, FULL_MAKEOVERS, c.fullMakeovers, 0);
        OpenWindow(GM_WINDOW_HAIR_STYLE);
        if (c.changesSex) {
            Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
        } else {
            const HFrame slider = FindFrame(GM_WINDOW_HAIR_STYLE, {SIZE});
            // Clicks at a tenth of the slider's width, since 0.5 - 0.4 = 0.1. This moves it away
            // from its present value; without a change there would be nothing to apply.
            const f32 width = GetGeometry(slider).size.width;
            const Vec2 centre = GetCentre(slider);
            net.Window().Click(centre.x - 0.4f * width, centre.y);
        }
        Check(c.name, c.expected, [&] { Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})); });
        // Closing the window discards the change, so the next row starts from the character's real
        // appearance.
        net.Do([] { GmViewCloseWindow(GM_WINDOW_HAIR_STYLE); });
    }
}

// These mixes would waste a dye.
TEST_F(ItemWarnings, ComeBeforeDyesAreWasted) {
    // A mixed dye holds two colours of four bits each: RED << 4 | BLUE is 0x52.
    enum : u32 { APPLY = 0, SECOND_SLOT = 3, RED = 5, BLUE = 2, MIXED = RED << 4 | BLUE };
    const struct { const char* name; u32 color, first, second; Reaction expected; } cases[] = {
        {"other colour", BLUE, RED, 0, Sends("dye item 100, [110]")},
        {"two colours", BLUE, RED, BLUE, Sends("dye item 100, [110, 111]")},
        {"same colour", RED, RED, 0, Says("The item has that colour already.")},
        {"mixed dye", BLUE, MIXED, RED, Says("A mixed dye cannot be mixed again.")},
        {"same dye twice", BLUE, RED, RED, Says("More of the same dye changes nothing.")},
    };
    for (const auto& c : cases) {
        constexpr u32 firstDye = 110, secondDye = 111;
        const auto giveDye = [&](u32 id, u32 color, u32 slot) {
            // The colour of a dye is part of its item information, whereas the present colour of
            // the sword is sent separately as its appearance.
            const ItemInfo info = {ITEM_MODEL_DYE, ITEM_TYPE_DYE, 0, u16(color), 0, ITEM_IS_DYED};
            Give(id, {.name = 100'948, .info = info, .bag = FIRST_BAG_ID, .slot = slot});
        };
        GiveItem({.info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 0, ITEM_IS_DYED}});
        Receive(MSG_ITEM_APPEARANCE, ITEM, c.color);
        giveDye(firstDye, c.first, FREE_SLOT);
        // Also given when the row has no second dye, but then it stays in the bag.
        giveDye(secondDye, c.second, FREE_SLOT + 1);
        // Tells the window which dye and which item it is about. It has to exist until the window
        // has been opened in the action below.
        const DyeRequest request = {firstDye, ITEM};
        Check(c.name, c.expected, [&] {
            // The window is opened as part of the action, so that a refusal counts as new text
            // even if it appears before "Apply" is clicked.
            OpenWindow(GM_WINDOW_DYE, &request);
            if (c.second)
                Drag(FindSlot(FREE_SLOT + 1), FindFrame(GM_WINDOW_DYE, {SECOND_SLOT}));
            Click(FindFrame(GM_WINDOW_DYE, {APPLY}));
        });
        net.Do([] { GmViewCloseWindow(GM_WINDOW_DYE); });
    }
}

// For tests that start at the login and choose for themselves how far the player goes. Unlike the
// item tests, they have no shared stage, so each one opens its own windows.
class WindowWarnings : public testing::Test, protected Player {
protected:
    void Check(const std::string& name, const Reaction& expected, const std::function<void()>& action) {
        net.Window().Move(1, 1);                    // closes the tooltip of the previous row
        ::Check(*this, name, expected, action);
    }
    // Clicks on a frame by its position, because a disabled button gives its reason only in a
    // tooltip. The small movement after the click keeps the mouse on the button and lets the
    // tooltip appear.
    void ClickAt(HFrame frame) {
        const Vec2 centre = GetCentre(frame);
        net.AdvanceTime(500);
        net.Window().Click(centre.x, centre.y);
        net.Window().Move(centre.x + 10, centre.y);
        AdvanceTime(1000);                          // until the tooltip of a disabled button appears
    }
};

TEST_F(WindowWarnings, ComeBeforeQuestsAreAbandoned) {
    enum : u32 { MUST_STAY = 0x8, OF_THIS_MAP = 0x10, ABANDON = 0, QUEST = 9 };
    const struct { const char* name; u32 map, flags; Reaction expected; } cases[] = {
        {"in an outpost", SERVER_TOWN, 0, Asks("Abandon this quest? All your progress on it will be lost.")},
        {"must stay", SERVER_TOWN, MUST_STAY, Says("This quest cannot be abandoned.")},
        {"of this map", SERVER_TOWN, OF_THIS_MAP, REFUSES},
        {"in combat", SERVER_MEADOW, 0, Says("Quests can only be abandoned in an outpost.")},
    };
    EnterWorld(SERVER_TOWN);
    for (const auto& c : cases) {
        // Three rows are in the town and the last one is in combat, so the player travels only
        // once.
        if (Query(MsCliGetMapId) != c.map)
            TravelTo(c.map);
        OpenWindow(GM_WINDOW_QUESTS);
        // Sent after the journey and again for each row, so that the quest has the flags of this
        // row on the current map.
        Receive(MSG_UNPLACED_QUEST, QUEST, c.flags, u"", ServerEncoded(100'816).c_str(), u"", 0);
        Check(c.name, c.expected, [&] { ClickAt(FindFrame(GM_WINDOW_QUESTS, {ABANDON})); });
    }
}

TEST_F(WindowWarnings, OnlyUsefulSkillsAreLearnt) {
    constexpr u32 skill = 3211, tome = 15, profession = 1, campaignOfSkill = 0x1, otherCampaign = 0x2;
    // The last two differ in when the windows are open: a skill that is learnt meanwhile is still
    // listed and can be clicked, so the check has to be made at the click.
    enum Learnt { NEVER, BEFORE, MEANWHILE };       // when the character has learnt the skill elsewhere
    const struct { const char* name; u32 campaigns; Learnt learnt; bool isUseful; } cases[] = {
        {"skill of a campaign that the account doesn't own", otherCampaign, NEVER, false},
        {"known skill", campaignOfSkill, BEFORE, false},
        {"skill that was learnt after the window had opened", campaignOfSkill, MEANWHILE, false},
        {"new skill", campaignOfSkill, NEVER, true},
    };
    const auto learn = [&] { Receive(MSG_SKILL_LEARNT, skill, 1); };
    EnterWorld(SERVER_TOWN);
    // Before the table, the tome is opened to show what it lists: only skills that the account has
    // unlocked. One that is unlocked while it is open is added at once, which the rows below rely
    // on.
    Receive(MSG_TOME_OPENED, tome, profession, 0);
    ASSERT_TRUE(WaitForText("Catch Your Breath")) << "the account has unlocked it";
    EXPECT_FALSE(IsDrawn("\"Sweeping Cut")) << "the account hasn't unlocked it";
    Receive(MSG_SKILL_UNLOCKED, skill, 0);
    EXPECT_TRUE(WaitForText("\"Sweeping Cut"));
    net.Do(GmViewCloseWindows);
    for (const auto& c : cases) {
        Receive(MSG_CAMPAIGNS, c.campaigns, c.campaigns, 1, 1);
        // An empty list makes the client forget the skills that the previous row has taught.
        Receive(MSG_LEARNT_SKILLS, 0, nullptr);
        if (c.learnt == BEFORE)
            learn();
        // These three messages open the window for capturing skills, with one skill to choose.
        Receive(MSG_SHORT_FIRST_LIST, 1, &skill);
        Receive(MSG_SECOND_LIST, 1, &SERVER_WARDEN);
        Receive(MSG_SKILLS_TO_CAPTURE);
        if (c.learnt == MEANWHILE)
            learn();
        Check(c.name, c.isUseful ? Sends("capture skill 3211") : REFUSES, [&] { Click("\"Capture\""); });
        net.Do(GmViewCloseWindows);
        if (c.learnt == MEANWHILE)
            Receive(MSG_LEARNT_SKILLS, 0, nullptr); // the character hasn't learnt it yet
        Receive(MSG_TOME_OPENED, tome, profession, 0);
        // A useless skill may not be listed at all. "Learn" is then clicked without a choice,
        // which must not send anything either.
        if (IsDrawn("\"Sweeping Cut"))
            Click("\"Sweeping Cut");
        if (c.learnt == MEANWHILE)
            learn();
        Check(c.name, c.isUseful ? Sends("learn from tome 15, 3211") : REFUSES, [&] { Click("\"Learn\""); });
        net.Do(GmViewCloseWindows);
    }
}

TEST_F(WindowWarnings, ComeBeforeGuildInvitationsArePaid) {
    constexpr f32 boxOffset = -23;                  // from the label
    const struct { const char* page; const char* label; u32 gold; Reaction expected; } cases[] = {
        {"\"Members\"", "Invite a player", 100, Asks("Invite Ida into your guild for 100 gold?")},
        {"\"Members\"", "Invite a player", 99, Says("You need another 1 gold to invite Ida.")},
        {"\"Members\"", "Invite a guest", 100, Asks("Invite Ida as a guest for 100 gold?")},
        {"\"Members\"", "Invite a guest", 99, Says("You need another 1 gold to invite Ida.")},
        {"\"Alliance\"", "Invite a guild", 1000, Asks("Invite Ida into your alliance for 1 platinum?")},
        {"\"Alliance\"", "Invite a guild", 999, Says("You need another 1 gold to invite Ida.")},
    };
    EnterWorld(SERVER_TOWN);
    // The rank allows the player to invite guests and guilds, and the room gained by the missing
    // member keeps the boxes in view.
    Receive(MSG_GUILD_MEMBER_LEFT, u"Pell Harrow"); // so that everything fits into the window
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 70);
    OpenWindow(GM_WINDOW_GUILD);
    for (const auto& c : cases) {
        // Taking away the largest possible amount leaves nothing, whatever the player had. The
        // next message then sets the exact sum: with 99 gold, 1 is missing for a price of 100.
        Receive(MSG_GOLD_LOST, SERVER_INVENTORY, ~0u);
        Receive(MSG_GOLD_GAINED, SERVER_INVENTORY, c.gold);
        Click(c.page);
        const Vec2 label = FindText(c.label);
        net.Window().Click(label.x, label.y + boxOffset);
        Type(u"Ida");
        Check(c.label + std::to_string(c.gold), c.expected, [&] { PressKey(EvtKeyEnter); });
        // Deletes the three letters of "Ida", because the box keeps its text when the invitation
        // isn't sent.
        for (u32 i = 0; i < 3; ++i)
            PressKey(EvtKeyBackspace);
    }
}

// Alliances only take points from players who are on their side.
TEST_F(WindowWarnings, ComeInsteadOfDonationsToTheOtherSide) {
    // The alliance has to be on this side, and the player needs more points here than with the
    // rivals. Of 5,001 points, 5,000 can be given. With 5,000 against 5,001 the player is refused
    // although the amount would be enough.
    const struct { u32 allianceFaction, points, rivalPoints; const char* text; bool canGive; } cases[] = {
        {0, 5001, 5000, "can give 5,000 of them", true},
        {0, 5000, 5001, "You stand closer to our rivals than to us", false},
        {1, 5001, 5000, "Your alliance is not sworn to us", false},
        {GUILD_NO_FACTION, 5001, 5000, "Your alliance is not sworn to us", false},
    };
    EnterWorld(SERVER_TOWN);
    for (const auto& c : cases) {
        // The message carries a change and not a total, so the present value is subtracted. The
        // result is the same whatever the row before has left.
        for (const auto& [counter, points] :
             {std::pair{COUNTER_FACTION_1, c.points}, {COUNTER_FACTION_2, c.rivalPoints}})
            Receive(MSG_COUNTER_CHANGED, counter, points - Query([=] { return CharCliGetCounter(counter); }));
        // Sent before the vendor is opened, because the page shows what applies at that moment.
        Receive(MSG_GUILD_FACTION, SERVER_GUILD, c.allianceFaction, 700);
        Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
        Receive(MSG_OFFER_ONE_VALUE, VENDOR_GUILD_FACTION, 0);
        EXPECT_TRUE(WaitForText(c.text));
        EXPECT_EQ(IsDrawn("\"Give\""), c.canGive) << c.text;
    }
}

TEST_F(WindowWarnings, ComeBeforeASmallPartyEnters) {
    constexpr u32 mission = 807;
    EnterWorld(SERVER_CAMP);
    // Makes the client believe that it is in the outpost of a mission, although the practice
    // server still has the player in the camp.
    Receive(MSG_INSTANCE, SERVER_PLAYER, mission, MS_OUTPOST, 0, 0, 0);
    Receive(MSG_LOAD_MAP, CAMP_MAP, 0.0f, 0.0f, 0, 0, 0);
    ASSERT_TRUE(WaitForWorld());
    net.Do(FrameEndAnimations);
    const auto start = [&] { Click("\"Begin the mission\""); };
    Check("party of 1", Asks("is made for a party of 4, and yours has only 1. Go anyway?"), start);
    // Raises the number of members from 1 to 2 without adding anyone to the list. The question is
    // asked for 1 of 4, but no longer for 2.
    Receive(MSG_EXTRA_MEMBERS, SERVER_PARTY, 1);
    Check("party of 1 and a member who is only counted", Sends("enter mission 877, 0, 1"), start);
    // The count has to return to 1 and the entry that has just begun has to be cancelled.
    // Otherwise the henchman would be the third member, and the button could not be used again.
    Receive(MSG_EXTRA_MEMBERS, SERVER_PARTY, 0);
    Receive(MSG_ENTRY_CANCELLED);
    Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_WARDEN, u"\x101", 1, 20);
    Check("party of 2", Sends("enter mission 877, 0, 1"), start);
}

TEST_F(WindowWarnings, ComeBeforeTheDistrictChanges) {
    EnterWorld(SERVER_TOWN);
    for (const auto& [district, expected] :
         {std::pair{"any district", Asks("Do you want to change to that district?")}, {"district 1", REFUSES}}) {
        // The first click opens the list. It happens before Check, so the list itself doesn't
        // count as new text. Choosing the district where the player already is must do nothing.
        Click("district 1");
        Check(district, expected, [&] { Click(district); });
    }
}

TEST_F(WindowWarnings, ComeBeforeLoggingOut) {
    const auto pressLogOutKey = [&] { PressKey(LOG_OUT_KEY); };
    // The checks follow the way into the game, since the same key has a different meaning on each
    // screen. Declining a question leaves the player where they are, so the next step can continue
    // from there.
    Check("login", REFUSES, pressLogOutKey);
    LogIn();
    Check("characters", Asks("Do you want to log out?"), pressLogOutKey);
    Click("\"Play\"");
    ASSERT_TRUE(WaitForWorld());
    Check("game", Asks("Change character No Do you want to log out?"), pressLogOutKey);
    // Opening the store would take the character out of the world, so it asks in the same way as
    // logging out.
    const auto offerStore = [&] { net.Do([] { NotifyWindows(UI_MSG_ASK_OFFER, true); }); };
    Check("store", Asks("The store is on the character screen. Leave the world for now?"), offerStore);
}

// The screen may stay black, so a new mode is only kept after a question. Other changes only show the new value.
TEST_F(WindowWarnings, ComeAfterTheScreenModeHasChanged) {
    // The first click opens the list at the value that is set now, and the second chooses another.
    // A row therefore works only if its old value is really shown.
    const auto change = [&](const char* oldValue, const char* newValue) {
        Click(oldValue);
        Click(newValue);
    };
    const Reaction asks = Asks("Do you want to keep this mode?");
    // The order of the rows matters. Declining the first question restores the window, which the
    // third row starts from, and that one leaves a borderless window.
    const struct { const char *oldValue, *newValue; Reaction expected; } cases[] = {
        {"\"Window\"", "\"1024x768\"", asks},
        {"\"Off\"", "\"4 samples\"", Says("4 samples")},
        {"\"Window\"", "\"Borderless window\"", Says("Borderless window")},
    }, fullScreenCases[] = {
        {"\"1024x768\"", "\"1280x1024\"", asks},
        {"\"Default\"", "\"75 Hz\"", asks},
        {"\"1024x768\"", "\"Window\"", Says("Window")},
    };
    Click("\"Options\"");
    Click("\"Graphics\"");
    for (const auto& c : cases)
        Check(c.newValue, c.expected, [&] { change(c.oldValue, c.newValue); });
    // Agrees once, so that the remaining rows start in full screen. The first of them is declined
    // and returns to 1024x768, which the last row needs as its old value.
    change("\"Borderless window\"", "\"1024x768\"");
    Click("\"Keep\"");
    for (const auto& c : fullScreenCases)
        Check(c.newValue, c.expected, [&] { change(c.oldValue, c.newValue); });
}

TEST_F(WindowWarnings, ComeBeforeWebPagesUnlessTurnedOff) {
    const Reaction opensPage = {};                  // but no browser starts, because "https://" is missing
    // The two settings are opposite in each row, so a page that followed the setting for the other
    // kind would be noticed.
    const struct { const char* address; bool asks, asksForWiki; Reaction expected; } cases[] = {
        {"practice.localhost", true, false, Asks("Open this page in your browser? practice.localhost")},
        {"practice.localhost", false, true, opensPage},
        {"ftp://wiki.practice.localhost", false, true,
         Asks("ftp://wiki.practice.localhost The wiki is written by players")},
        {"ftp://wiki.practice.localhost", true, false, opensPage},
    };
    for (const auto& c : cases) {
        Check(c.address, c.expected, [&] {
            net.Do([&] {
                // Both settings are made in the same call as the request to open the page, so they
                // are in effect when the page is asked for.
                PrSetFlag(PrFlagWarnOnUrlLaunchGeneric, c.asks);
                PrSetFlag(PrFlagWarnOnUrlLaunchWiki, c.asksForWiki);
                NotifyWindows(UI_MSG_OPEN_URL, c.address);
            });
        });
    }
}

TEST_F(WindowWarnings, ComeBeforeTheCartIsLost) {
    const auto leave = [&] { Click("\"Leave\""); };
    OpenStore(*this);
    ClickWhenStill(*this, "\"Character slot\"");
    ClickWhenStill(*this, "Add to cart");
    // Declining leaves the store open with the cart as it was. Only after the item has been
    // removed can the store be closed without a question.
    Check("full cart", Asks("There is something in your cart. Leave without it?"), leave);
    ClickWhenStill(*this, "\"Remove\"");
    Check("empty cart", Sends("close store"), leave);
}

TEST_F(WindowWarnings, RequireAValidNewAddressTwice) {
    const struct { const char* name; const char16_t *address, *repeated; Reaction expected; } cases[] = {
        {"typing error", u"ann@practice.org", u"ann@practice.og", Says("The two addresses are not the same.")},
        {"no host", u"ann", u"ann", Says("This is not an account name: ann")},
    };
    TypeLogin(u"mail@practice");
    for (const auto& c : cases) {
        Click("\"Change the address");
        ASSERT_TRUE(WaitForText("\"New address again\""));
        // Fills in both boxes. The tab key after each leads to the next one, so the password below
        // ends up in the third.
        for (const char16_t* field : {c.address, c.repeated}) {
            Type(field);
            PressKey(EvtKeyTab);
        }
        Type(u"secret77");
        Check(c.name, c.expected, [&] { PressKey(EvtKeyEnter); });
        Click("\"Cancel\"");                        // returns to the login
        ASSERT_TRUE(WaitForText("\"Forgotten password\""));
        // Enters the password again, because the next row starts from the offer to change the
        // address, which comes after a login.
        Type(u"secret77");
        PressKey(EvtKeyEnter);
    }
}

// Changes that can't be undone have to be confirmed by typing a name.
TEST_F(WindowWarnings, RequireTheExactName) {
    LogIn(u"crowd@practice");
    const auto pressEnter = [&] { PressKey(EvtKeyEnter); };
    // The old name must be complete, and the new one must differ from it. Even then a question
    // follows, because the rename uses up something that the account has.
    const struct { const char* name; const char16_t *oldName, *newName; Reaction expected; } renames[] = {
        {"incomplete old name", u"Ada Practic", u"Aaron Oak", REFUSES},
        {"same name", u"Ada Practice", u"Ada Practice", REFUSES},
        {"other name", u"Ada Practice", u"Aaron Oak", Asks("Use one of the account's renames now?")},
    };
    for (const auto& c : renames) {
        Click("\"Rename\"");
        Type(c.oldName);
        PressKey(EvtKeyTab);
        Type(c.newName);
        Check(c.name, c.expected, pressEnter);
        // Closes the boxes for the names. Check has closed only the question, if there was one.
        Click("\"Cancel\"");
    }
    Click("\"Play\"");
    ASSERT_TRUE(WaitForWorld());
    const u32 noItem = 0;
    // Opens the page on which the account is named after one of its characters.
    Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    Receive(MSG_FIRST_LIST, 1, &noItem);
    Receive(MSG_OFFER_ITEMS, VENDOR_ACCOUNT_NAME, u"");
    Click("Use this name");
    // The name lacks its last letter. After the refusal the text is still in the box, so a single
    // "e" completes it and the same key sends the request.
    Type(u"Ada Practic");
    Check("incomplete account name", REFUSES, pressEnter);
    Type(u"e");
    Check("account name", Sends("name account 0, \"Ada Practice\""), pressEnter);
}

}  // namespace
