/*
 * Makes the client ask its questions one after another and compares what each answer sends to the
 * servers with an expected text. A test describes its questions in a table of rows, and
 * CheckAnswers opens each question anew for each way to answer it. The fixtures bring the client
 * to the place where the questions arise, and some make the practice servers ignore or refuse a
 * request, so that "Yes" changes nothing and the row can ask again. The rows of a table share one
 * client and run in order, so a row has to cope with what the earlier ones left behind. Reading
 * the log also empties it, so `ask` has to take out the requests that it causes itself.
 */
#include "Base/Platform/Pr.h"
#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/CharData.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerAgents.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Ui/Game/Guilds.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Tests/Ui/StoreSteps.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Template/TemplatesHelpers.h"
#include "Ui/UiApi.h"
#include "Ui/UiGame.h"

#include <atomic>
#include <cstdlib>
#include <filesystem>

// The game asks before something is lost, given away, paid, deleted or left. "No" means no, and "Yes" applies once, to
// what the question is about. If that has changed in the meantime, the answer comes too late.
//
// To test another question, add a row to one of the tables. CheckAnswers calls `ask` again for each possible answer, so
// it also has to work after "Yes".

namespace {

// A row of a table: how to make the game ask, and what each answer must cause. The first four
// fields are needed, and the others have defaults. An empty function means that CheckAnswers skips
// that step or, for `takeChanges`, reads the log instead. The rows name their fields, which C++
// accepts only in the order of declaration, so a new field has to be placed where the existing
// rows can still be written in order.
struct Question {
    const char* name;
    std::function<void()> ask;                      // does what makes the game ask
    std::string text;                               // a part of the question
    std::string sentByYes;                          // everything that is requested after "Yes"; "#" is any number
    std::function<void()> change = {};              // changes or removes what the question is about
    bool staysAfterChange = false;                  // the question is still open then, but "Yes" has no effect
    std::string yes = "Yes", no = "No";             // the labels of the buttons
    std::string sentByNo = {};                      // only if the server waits for an answer
    std::function<std::string()> takeChanges = {};  // returns what the answer has changed, if nothing is requested
    std::function<void()> afterYes = {};            // answers the next question, if there is one
    std::function<void()> afterNo = {};             // the server's answer, if the question waits for it
    bool takesEnter = true;                         // as "Yes"; otherwise, only the mouse answers with "Yes"
    bool takesEscape = true;                        // as "No"
    std::function<HFrame()> closable = {};          // the window with the question, if it has a close button
};

// Answers the question in every way that a player might, and checks everything that is sent. `changeOther` changes
// something that the question isn't about. It is called while the question is open, which must make no difference.
void CheckAnswers(Player& player, const Question& question, const std::function<void()>& changeOther = {}) {
    // The answers that must leave everything as it was come first, and "Yes" comes last. The name
    // of the row is added to each failure that is reported from here on, which tells the rows of a
    // table apart.
    SCOPED_TRACE(question.name);
    // The labels are searched with their quotation marks, which ties the search to the whole
    // label: "No" then doesn't match a button with the label "Not now".
    const std::string yes = '"' + question.yes + '"', no = '"' + question.no + '"';
    // Opens the question and leaves it open. The log has to be empty afterwards, so this also
    // fails if `ask` has left one of its own requests there, or if `changeOther` made the client
    // send something. A failed ASSERT_TRUE leaves only this lambda: the steps after it still run
    // and may report more failures.
    const auto ask = [&] {
        question.ask();
        ASSERT_TRUE(player.WaitForText(question.text)) << GetDrawing();
        if (changeOther)
            changeOther();
        EXPECT_EQ(player.TakeAllSent(), "") << "before the player has answered";
    };
    // Checks the result of an answer that has already been given: after half a second the question
    // has to be gone, and the requests must be exactly the expected ones. An empty `expected`
    // means that nothing may have been sent.
    const auto expectAnswer = [&](const char* answer, const std::string& expected) {
        player.net.AdvanceTime(500);
        EXPECT_FALSE(IsDrawn(question.text)) << answer;
        std::string sent = question.takeChanges ? question.takeChanges() : player.TakeAllSent();
        // Replaces the number in `sent` that stands where `expected` has its first "#". For "leave
        // guild #" and "leave guild 42", `start` is 12, and the two digits there become "#". If
        // the number ends the text, the length gets huge, and `replace` cuts it off at the end.
        // Without a "#", `start` is npos, which is larger than any size, and nothing is replaced.
        // A second "#" in the same text would not be handled.
        if (const size_t start = expected.find('#'); start < sent.size())
            sent.replace(start, sent.find_first_not_of("0123456789", start) - start, "#");
        EXPECT_EQ(sent, expected) << answer;
    };
    // `afterNo` has to run before the check, because a question that waits for the server's reply
    // is still drawn until then.
    const auto expectNo = [&](const char* answer) {
        if (question.afterNo)
            question.afterNo();
        expectAnswer(answer, question.sentByNo);
    };
    // `afterYes` runs before the check too. If "Yes" leads to a second question, the request is
    // only sent once that one is answered; an error message that follows is closed, so that it
    // isn't in the way of the next `ask`.
    const auto expectYes = [&](const char* answer) {
        if (question.afterYes)
            question.afterYes();
        expectAnswer(answer, question.sentByYes);
    };
    // Removes what the fixture and the earlier rows have sent. Otherwise, the first `ask` would
    // report it as sent before the answer.
    player.TakeAllSent();
    ask();
    // True if a frame has the focus but hasn't been shown long enough for Enter to count. If the
    // question has been open longer than that, or nothing has the focus, the early Enter below is
    // left out, since it would prove nothing or be a real answer.
    const bool isNew = player.Query([] { return FrameGetFocus() && !FrameWasShownLongEnough(FrameGetFocus()); });
    if (question.takesEnter && isNew)
        player.net.Window().Key(EvtKeyEnter);       // too early: the player can't have read the question yet
    // This also checks the early Enter: if it had been taken as "Yes", the question would be gone
    // and its "No" couldn't be clicked.
    player.Click(no);
    expectNo("No");
    if (question.takesEscape) {
        ask();
        player.PressKey(EvtKeyEscape);
        expectNo("Escape");
    }
    if (question.closable) {
        ask();
        constexpr Vec2 buttonOffset = {-17, -8};    // from the window's upper-right corner
        // Positions are measured from the lower-left corner, so position plus size gives the
        // upper-right one. A window at 60, 150 with a size of 440, 500 has that corner at 500,
        // 650, and the click goes to 483, 642.
        const auto [position, size, screen, edges] = player.GetGeometry(question.closable());
        player.net.AdvanceTime(500);
        player.net.Window().Click(position.x + size.width + buttonOffset.x, position.y + size.height + buttonOffset.y);
        expectNo("Close");
    }
    // The subject of the question changes while it is open. Either the question then closes by
    // itself, or it stays and "Yes" is clicked although it no longer applies. In both cases the
    // requests must be those of a "No": usually none, but for instance "cancel salvage" if the
    // server is waiting for a decision.
    if (question.change) {
        ask();
        question.change();
        player.net.AdvanceTime(500);
        if (question.staysAfterChange)
            player.Click(yes);
        expectAnswer("Yes, but too late", question.sentByNo);
    }
    ask();
    // The second click of the double click must not send the request again, nor hit something that
    // appears where the button was.
    player.Click(yes, 2);
    expectYes("Yes, with a double click");
    if (question.takesEnter) {
        ask();
        player.PressKey(EvtKeyEnter);
        // The second Enter goes straight to the window, without the steps of PressKey, so that it
        // arrives as soon as possible after the first. The request may still be sent only once.
        player.net.Window().Key(EvtKeyEnter);
        player.net.Window().Run();
        expectYes("Enter, pressed twice");
    }
}

// Runs the rows in the order of the table with the same client. `changeOther` is shared by all of
// them, so it has to be harmless for each question in the table.
void CheckAnswers(Player& player, std::span<const Question> questions, const std::function<void()>& changeOther = {}) {
    for (const Question& question : questions)
        CheckAnswers(player, question, changeOther);
}

// Stages questions about items by sending the messages of the game server directly. The helpers
// use the same item ids and slots each time, so `ask` can call them again after an item was
// removed, changed or protected.
class ItemQuestions : public InventoryStage {
protected:
    // The practice server doesn't know these items, so it doesn't take them away after "Yes".
    enum : u32 { BLADE = 100, SCRAP, KIT, PART, OTHER };
    // The expected requests contain these numbers: BLADE is item 100, SCRAP 101, KIT 102 and PART
    // 103, and FREE_SLOT is 14. So "split stack 101, 1, 1, 14" is about the scrap and ends with
    // the free slot. OTHER_SLOT has to stay the lowest, as ChangeOtherItem relies on it being in
    // front of the others.
    enum : u32 { OTHER_SLOT = 9, BLADE_SLOT, SCRAP_SLOT, KIT_SLOT, PART_SLOT, FREE_SLOT };
    static constexpr bool PROTECTED = true;

    using InventoryStage::InventoryStage;

    // The protection has its own message after the item's. It is sent for false as well, because
    // the same item id may still be protected from an earlier row.
    void GiveBlade(u32 flags = 0, bool isProtected = false) {
        constexpr u32 name = 100'942;               // "Wayfarer's Blade"
        Give(BLADE, {.name = name, .info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 60, flags}, .recipe = 1,
                     .bag = FIRST_BAG_ID, .slot = BLADE_SLOT});
        Receive(MSG_ITEM_PROTECTED, BLADE, isProtected);
    }
    // The stack has 20 pieces, which is the number in the question "Destroy 20". A new quantity
    // here has to be repeated there.
    void GiveScrap(bool isProtected = false) {
        Give(SCRAP, {.info = {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}, .quantity = 20,
                     .bag = FIRST_BAG_ID, .slot = SCRAP_SLOT});
        Receive(MSG_ITEM_PROTECTED, SCRAP, isProtected);
    }
    // Taking away the largest possible amount first leaves nothing of either, whatever an earlier
    // "Yes" has moved. Then exactly 1250 are carried and 4000 stored. The button "All (1p 250g)"
    // and the expected "drop gold 1250" and "store gold 0, 5250" depend on these amounts.
    void ResetGold() {
        for (const auto& [message, amount] : {std::pair{MSG_GOLD_LOST, ~0u}, {MSG_STORED_GOLD_LOST, ~0u},
                                              {MSG_GOLD_GAINED, 1250u}, {MSG_STORED_GOLD_GAINED, 4000u}})
            Receive(message, OWN, amount);
    }
    // Shift is held during the whole drag, which makes it a question of how many pieces to move.
    // It has to be released at the end, or the clicks and drags that follow would count as made
    // with Shift.
    void DragPart(HFrame from, HFrame to) {
        net.Window().KeyDown(EvtKeyShift);
        Drag(from, to);
        net.Window().KeyUp(EvtKeyShift);
    }
    void Remove(u32 item) {
        Receive(MSG_ITEM_REMOVED, item);
        Settle();
    }
    // Uses a kit on the blade. The server then offers to salvage a part.
    void UseKit(u32 kind, u32 itemFlags) {
        // The offer carries a list of parts and so takes a pointer. An enumerator has no address,
        // so its value is copied into a variable.
        const u32 part = PART;
        Receive(MSG_SALVAGE_ENDED);                 // the server's reply to the previous "Yes"
        GiveKit(KIT, kind, KIT_SLOT);
        GiveBlade(itemFlags);
        Give(PART, {.info = {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
        Click(FindSlot(KIT_SLOT), true);
        Click(FindSlot(BLADE_SLOT));
        // Kit 102 is used on blade 100. Reading the log here also empties it, which CheckAnswers
        // requires of every `ask`. The offer is sent only after this, as the server's reply to the
        // request would be.
        EXPECT_EQ(TakeAllSent(), StrFormat("salvage %u, 102, 100", OWN));
        Receive(MSG_SALVAGE_OFFER, OWN, BLADE, 1, &part);
        Settle();
    }
    // Another item appears in front of those that the questions are about, and then disappears again.
    std::function<void()> ChangeOtherItem() {
        // Slot 9 comes before slots 10 to 14, so while OTHER exists, it shifts the places of the
        // other items in any list that is sorted by slot. A question that remembers such a place
        // instead of the item would then send the wrong item.
        return [this] {
            Give(OTHER, {.info = {ITEM_MODEL_SHIELD, ITEM_TYPE_SHIELD, 0, 0, 60, ITEM_CUSTOMIZABLE}, .recipe = 1,
                         .bag = FIRST_BAG_ID, .slot = OTHER_SLOT});
            Remove(OTHER);
        };
    }
    // Returns a function and not the frame itself, because the tables are built before any
    // question is open. CheckAnswers calls it after `ask`, when the window exists.
    std::function<HFrame()> GetWindow(u32 window) {
        return [=, this] { return FindFrame(window); };
    }
    // Does the same for questions that are children of the game view instead of windows of their
    // own.
    std::function<HFrame()> GetViewChild(u32 child) {
        return [=, this] { return GetChild(child); };
    }
};

// Starts in the meadow, a combat instance, where items can be dropped on the ground. The inherited
// constructor takes the map, but TEST_F needs one without arguments.
struct ItemQuestionsOutsideTowns : ItemQuestions {
    ItemQuestionsOutsideTowns() : ItemQuestions(SERVER_MEADOW) {}
};

TEST_F(ItemQuestionsOutsideTowns, Drop) {
    // The rows without `takesEnter = false` also check that Enter confirms with the proposed
    // number: for the stack of 20, that is one piece, hence "drop item 101, 1". The row about gold
    // has no `change`, so the late answer isn't tested there.
    const Question questions[] = {
        {.name = "protected item",
         .ask = [&] { GiveBlade(0, PROTECTED); DropOnGround(FindSlot(BLADE_SLOT)); },
         .text = "is protected",
         .sentByYes = "drop item 100, 1",
         .change = [&] { Remove(BLADE); },
         .yes = "Continue", .no = "Cancel",
         .closable = GetViewChild(GM_CHILD_CONFIRM_DROP)},
        {.name = "part of a stack",
         .ask = [&] { GiveScrap(); DropOnGround(FindSlot(SCRAP_SLOT)); },
         .text = "How many",
         .sentByYes = "drop item 101, 1",
         .change = [&] { Remove(SCRAP); },
         .yes = "Drop", .no = "Cancel"},
        {.name = "gold",
         .ask = [&] {
             // The gold has to be set again for each answer, since the button shows the amount
             // that is carried, and the click on it only works with 1p 250g.
             ResetGold();
             DropOnGround(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD}));
             Click("All (1p 250g)");
         },
         .text = "How much",
         .sentByYes = "drop gold 1250",
         .yes = "Drop", .no = "Cancel"},
        {.name = "item during a trade",
         .ask = [&] {
             // Ends the trade of the previous call before a new one starts. The partner's number
             // is the player's own, which is enough here: the question only depends on a trade
             // being open, and no second player has to be announced.
             Receive(MSG_TRADE_ENDED, 0);
             Receive(MSG_TRADE_STARTED, 0, Query(MsCliGetPlayerNumber));
             Settle();
             GiveBlade();
             DropOnGround(FindSlot(BLADE_SLOT));
         },
         .text = "really want to drop",
         .sentByYes = "drop item 100, 1",
         .change = [&] { Remove(BLADE); },
         .takesEnter = false},
    };
    CheckAnswers(*this, questions, ChangeOtherItem());
}

TEST_F(ItemQuestions, MoveAndDestroy) {
    enum : u32 { TABS = 0 };
    // Opens the storage once for the whole test. The rows that store an item or deposit gold need
    // it, and none of them closes it.
    Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1);
    const auto findStorage = [&] { return FindFrame(GM_WINDOW_STORAGE, {TABS, 0}); };
    // Moves the blade into the storage without removing it: OTHER is put there, the two are
    // swapped, and OTHER is removed. The blade still exists afterwards, but no longer where it was
    // when the question was asked, so "OK" must not destroy it.
    const auto storeByExchange = [&] {
        Give(OTHER, {.bag = Query([] { return ItCliGetBagId(BAG_STORAGE); })});
        Receive(MSG_ITEMS_SWAPPED, OWN, OTHER, BLADE);
        Remove(OTHER);
    };
    // In the first row, the quantity grows from 20 to 200 while the game asks about 20. The
    // question has to close: if it only changed its text, "Destroy 200" would still contain
    // "Destroy 20" and fail the check. In the row about a protected stack, "Continue" leads to the
    // question how many pieces to move, which `afterYes` answers with "Move".
    const Question questions[] = {
        {.name = "destroy a stack",
         .ask = [&] { GiveScrap(); Drag(FindSlot(SCRAP_SLOT), FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH})); },
         .text = "Destroy 20",
         .sentByYes = "destroy item 101",
         .change = [&] { Receive(MSG_ITEM_QUANTITY, SCRAP, 200); },
         .yes = "OK", .no = "Cancel"},
        {.name = "destroy an item",
         .ask = [&] { GiveBlade(); Drag(FindSlot(BLADE_SLOT), FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH})); },
         .text = "Destroy ",
         .sentByYes = "destroy item 100",
         .change = storeByExchange,
         .yes = "OK", .no = "Cancel"},
        {.name = "equip a protected item",
         .ask = [&] { GiveBlade(0, PROTECTED); Click(FindSlot(BLADE_SLOT), true); },
         .text = "is protected",
         .sentByYes = "equip 100",
         .change = [&] { Remove(BLADE); },
         .yes = "Continue", .no = "Cancel",
         .closable = GetViewChild(GM_CHILD_CONFIRM_EQUIP)},
        {.name = "store a protected item",
         .ask = [&] { GiveBlade(0, PROTECTED); Drag(FindSlot(BLADE_SLOT), findStorage()); },
         .text = "is protected",
         .sentByYes = "move item 100, 8, 255",
         .change = [&] { Remove(BLADE); },
         .yes = "Continue", .no = "Cancel",
         .closable = GetViewChild(GM_CHILD_CONFIRM_MOVE)},
        {.name = "move a part of a protected stack",
         .ask = [&] { GiveScrap(PROTECTED); DragPart(FindSlot(SCRAP_SLOT), FindSlot(FREE_SLOT)); },
         .text = "is protected",
         .sentByYes = "split stack 101, 1, 1, 14",
         .change = [&] { Remove(SCRAP); },
         .yes = "Continue", .no = "Cancel",
         .afterYes = [&] { Click("\"Move\""); },
         .closable = GetViewChild(GM_CHILD_CONFIRM_SPLIT)},
        {.name = "deposit gold",
         .ask = [&] {
             // Without the reset, each "Deposit" would leave less to carry and more in the
             // storage. The request names the new total in the storage, 4000 + 1250 = 5250, and
             // not the amount that is added.
             ResetGold();
             Click("Deposit gold");
             Click("All (1p 250g)");
         },
         .text = "How much",
         .sentByYes = "store gold 0, 5250",
         .yes = "Deposit", .no = "Cancel"},
        {.name = "move a part of a stack",
         .ask = [&] { GiveScrap(); DragPart(FindSlot(SCRAP_SLOT), FindSlot(FREE_SLOT)); },
         .text = "How many",
         .sentByYes = "split stack 101, 1, 1, 14",
         .change = [&] { Remove(SCRAP); },
         .yes = "Move", .no = "Cancel"},
    };
    CheckAnswers(*this, questions, ChangeOtherItem());
    // From here on, the same click on the blade equips the hero instead of the player. That is why
    // this question isn't in the table above, whose row expects "equip 100".
    SelectHero();
    const Question questionForHero = {
        .name = "equip a hero with a protected item",
        .ask = [&] { GiveBlade(0, PROTECTED); Click(FindSlot(BLADE_SLOT), true); },
        .text = "is protected",
        .sentByYes = "equip hero 40, 100",
        .change = [&] { Remove(BLADE); },
        .yes = "Continue", .no = "Cancel"};
    CheckAnswers(*this, questionForHero, ChangeOtherItem());
}

TEST_F(ItemQuestions, Salvage) {
    // The server has made an offer and waits for a decision, so a "No" that closes the window has
    // to send "cancel salvage". The row about materials expects nothing after "No", since it only
    // returns to the window with the choice. For the component, it is the kit and not the blade
    // that disappears.
    const Question questions[] = {
        {.name = "plain kit on an item with upgrades",
         .ask = [&] { UseKit(KIT_PLAIN_SALVAGE, ITEM_PREFIX | ITEM_RARE); },
         .text = "upgrades",
         .sentByYes = "salvage materials; confirm salvage",
         .change = [&] { Remove(BLADE); },
         .sentByNo = "cancel salvage"},
        {.name = "unidentified item",
         .ask = [&] { UseKit(KIT_SALVAGE, ITEM_PREFIX | ITEM_UNIDENTIFIED); },
         .text = "identified",
         .sentByYes = "salvage materials; confirm salvage",
         .change = [&] { Remove(BLADE); },
         .sentByNo = "cancel salvage"},
        {.name = "materials of an item with upgrades",
         .ask = [&] {
             if (!FindFrame(GM_WINDOW_SALVAGE))     // stays open after "No"
                 UseKit(KIT_SALVAGE, ITEM_PREFIX);
             // Both steps are repeated even if the window is still open, because "No" only takes
             // back the last one.
             Click("Crafting materials");
             Click("\"Salvage\"");
         },
         .text = "upgrades will be lost",
         .sentByYes = "salvage materials; confirm salvage"},
        {.name = "component",
         .ask = [&] { UseKit(KIT_SALVAGE, ITEM_PREFIX); },
         .text = "will break is 50%",
         .sentByYes = "salvage component 0; confirm salvage",
         .change = [&] { Remove(KIT); },
         .yes = "Salvage", .no = "Cancel",
         .sentByNo = "cancel salvage",
         .takesEnter = false,
         .closable = GetWindow(GM_WINDOW_SALVAGE)},
    };
    CheckAnswers(*this, questions, ChangeOtherItem());
}

TEST_F(ItemQuestions, ChangeItemsAndAppearance) {
    enum : u32 { CREATE = 1, APPLY = 0, SEX = 12, DISMISS = 0 };
    // Both features are announced before the table is used: the rows about the appearance click on
    // the button for the sex, and a later one opens the window of the mercenaries.
    enum : u32 { FEATURE_SEX_CHANGES = 102, FEATURE_MERCENARIES = 119 };
    constexpr u32 forAnyWeapon = ItemClient::MODIFIER_UPGRADE_KIND << 20 | 37 << 8;
    Receive(MSG_ACCOUNT_FEATURE, FEATURE_SEX_CHANGES, 1, 0);
    Receive(MSG_ACCOUNT_FEATURE, FEATURE_MERCENARIES, 3, 0);
    // Is read once, before any row can change it. The expected requests flip the sex with XOR, so
    // they are right for either sex of the practice character: the bit is set if it was clear and
    // cleared if it was set, and the rest of the value stays the same.
    const u32 appearance = Query(StylistGetOwnAppearance);
    const Question questions[] = {
        {.name = "upgrade",
         .ask = [&] {
             const ServerItem part = {
                 .info = {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE, 0, 0, 5, ITEM_USABLE | ITEM_SUFFIX},
                 .modifier = forAnyWeapon, .bag = FIRST_BAG_ID, .slot = PART_SLOT};
             Give(PART, part);
             // The server only shows a preview if it knows the part.
             RunOnServer([&](ServerLink& link) { ServerClerk(link).Own().items[PART] = part; });
             Click(FindSlot(PART_SLOT), true);
             Click(FindSlot(0));
             // The preview has to be complete before the log is read. Otherwise, "choose upgrade"
             // could arrive later and be reported as sent before the player has answered. Item 103
             // in that request is PART.
             EXPECT_TRUE(WaitForText("This is what"));
             EXPECT_EQ(TakeAllSent(), StrFormat("start upgrade %u, 8; choose upgrade 1, 103", OWN));
         },
         .text = "This is what",
         .sentByYes = "confirm upgrade",
         .change = [&] { Remove(PART); },
         .yes = "Upgrade", .no = "Cancel",
         .sentByNo = "cancel upgrade",
         .takesEnter = false,
         .closable = GetWindow(GM_WINDOW_UPGRADE)},
        {.name = "dye",
         .ask = [&] {
             // The window gets a pointer to the request, so the variable has to live until
             // OpenWindow returns.
             const DyeRequest request = {DYE, COAT};
             OpenWindow(GM_WINDOW_DYE, &request);
         },
         .text = "\"Dye\"",
         .sentByYes = "dye item 4, [11]",
         .yes = "Dye", .no = "Cancel",
         .takesEnter = false,
         .closable = GetWindow(GM_WINDOW_DYE)},
        {.name = "new appearance",
         .ask = [&] {
             // The window keeps its choice after "No", and APPLY is then still enabled. The sex is
             // only clicked if there is nothing to apply, as another click would act on the choice
             // that is already made.
             OpenWindow(GM_WINDOW_HAIR_STYLE);
             if (!IsEnabled(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY})))
                 Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
             Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
         },
         .text = "full makeover for this",
         .sentByYes = "change hair style " + std::to_string(appearance ^ CharCliPackAppearance(CHAR_SEX, 1))},
        {.name = "preview of a new appearance",
         .ask = [&] {
             // Here the window itself is the question, and its "Apply" only opens the one from the
             // row above. `afterYes` answers that with "Yes", and the request is sent then.
             OpenWindow(GM_WINDOW_HAIR_STYLE);
             Click(FindFrame(GM_WINDOW_HAIR_STYLE, {SEX}));
         },
         .text = "\"Apply\"",
         .sentByYes = "change hair style " + std::to_string(appearance ^ CharCliPackAppearance(CHAR_SEX, 1)),
         .yes = "Apply", .no = "Cancel",
         .afterYes = [&] { Click("\"Yes\""); },
         .takesEnter = false,
         .closable = GetWindow(GM_WINDOW_HAIR_STYLE)},
        {.name = "dismiss a mercenary",
         .ask = [&] {
             // Announces the mercenary again for each answer, because "Delete" removes it. Its
             // name has to be the one that is typed below: "Delete" only works with the right
             // name.
             Receive(MSG_MERCENARY_AVAILABLE, ConstCharGetMercenaryHero(0), 20, 1, 0, 0, 0, 0, 0, appearance, 0, 0, 0,
                     0, 0, 0, 0, 0, 0, 0, u"Ada Practice");
             net.Do([=] { CharCliHeroCopyOwnAppearance(ConstCharGetMercenaryHero(0), appearance); });    // undoes "Yes"
             OpenWindow(GM_WINDOW_MERCENARIES);
             // The Enter that follows comes before the name is typed. If it were accepted, its
             // request would be in the log when CheckAnswers looks there before the answer.
             Click(FindFrame(GM_WINDOW_MERCENARIES, {DISMISS}));
             PressKey(EvtKeyEnter);                 // too early: the name isn't typed yet
             Type(u"Ada Practice");
         },
         .text = "to dismiss",
         .sentByYes = "remove hero 28; set mercenary 28, 0",
         .yes = "Delete", .no = "Cancel"},
        {.name = "replace a found weapon with PvP equipment",
         .ask = [&] {
             // Sends the player's own record again, now marked as a PvP character. Nothing in this
             // test takes that back, which is harmless because the row is the last one.
             Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), Query(CharCliGetOwnAgentId), appearance, 0, CHAR_PVP, 0,
                     u"Ada Practice");
             // The main hand has to be empty before the blade is put there. The blade is then the
             // found weapon that has to make room for the new one, and it is what `change`
             // removes.
             Remove(Query([] { return ItCliGetEquippedItem(OWN, EQUIP_MAIN_HAND); }));
             Give(BLADE, {.info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD}, .bag = SERVER_WORN, .slot = EQUIP_MAIN_HAND});
             OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
             Receive(MSG_PVP_EQUIPMENT, OWN, 1, EQUIP_MAIN_HAND, 2, 1, 2, 0, 0, 0);
             // Opening the window and filling it may send requests, which don't belong to the
             // answer.
             TakeAllSent();
             Click(FindFrame(GM_WINDOW_PVP_EQUIPMENT, {CREATE}));
         },
         .text = "will go into your bags",
         .sentByYes = StrFormat("set pvp equipment %u, 2, [2], 9, 0, 0", OWN),
         .change = [&] { Remove(BLADE); },
         .yes = "Create"},
    };
    CheckAnswers(*this, questions, ChangeOtherItem());
}

TEST_F(ItemQuestions, SellAndCustomise) {
    const Question questions[] = {
        {.name = "sell a rare item",
         .ask = [&] {
             // The rarity is what makes the game ask. The vendor's window is opened again for each
             // answer, so the row doesn't depend on what the previous deal has done to it.
             GiveBlade(ITEM_RARE);
             Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
             Receive(MSG_OFFER_PRICE, VENDOR_SELL, 0);
             Click("Wayfarer's Blade");
             Click("\"Sell\"");
         },
         .text = "really want to sell",
         .sentByYes = "vendor deal 11, 0, [100], 60, []",
         .change = [&] { Remove(BLADE); }},
        {.name = "customise a protected item",
         .ask = [&] {
             GiveBlade(ITEM_CUSTOMIZABLE, PROTECTED);
             Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
             // The price of 10 is the second number of the expected "vendor deal 4, 10, [100], 0,
             // []", and 100 is the blade.
             Receive(MSG_OFFER_PRICE, VENDOR_CUSTOMIZE, 10);
             Click("Wayfarer's Blade");
             Click("\"Customise\"");
         },
         .text = "is protected",
         .sentByYes = "vendor deal 4, 10, [100], 0, []",
         .change = [&] { Remove(BLADE); },
         .yes = "Continue", .no = "Cancel"},
    };
    CheckAnswers(*this, questions, ChangeOtherItem());
}

TEST_F(ItemQuestions, Trade) {
    constexpr u32 bob = 7, bobsAgent = 70, bobsShield = 120;
    // Bob has to be known by name and as a player before a trade names his number, 7. The
    // questions and the customised shield refer to him.
    Receive(MSG_PLAYER_NAME, bob, u"Bob Barter");
    Receive(MSG_PLAYER, bob, bobsAgent, Query(StylistGetOwnAppearance), 0, 0, 0, u"Bob Barter");
    // With `isRequest`, the game first asks whether to view the trade. Without it, the trade
    // window opens at once, which is what askToAccept needs. The previous trade is ended first, so
    // this works after any answer.
    const auto startTrade = [&](bool isRequest) {
        Receive(MSG_TRADE_ENDED, 0);
        Receive(MSG_TRADE_ANSWER, 0);               // to the end of the previous trade
        Receive(MSG_TRADE_STARTED, u32(isRequest), bob);
        Settle();
    };
    // Brings a trade to the point where "Accept" is possible. The player's own offer is submitted
    // and answered first. Then the client learns about the shield and whose name it bears, before
    // the message that puts it into Bob's offer, since that one only contains the item's id.
    // "Submit offer" has sent a request, which is taken from the log before the click that makes
    // the game ask.
    const auto askToAccept = [&] {
        startTrade(false);
        Click("Submit offer");
        Receive(MSG_TRADE_ANSWER, 0);
        Give(bobsShield, {.info = {ITEM_MODEL_SHIELD, ITEM_TYPE_SHIELD}});
        Receive(MSG_ITEM_CUSTOMIZED, bobsShield, u"Bob Barter");
        Receive(MSG_PARTNER_GOLD, 0);
        Receive(MSG_PARTNER_ITEM, bobsShield, 1);
        Settle();
        TakeAllSent();
        Click("\"Accept\"");
    };
    // The last two rows differ only in `change`: Bob either retracts his offer or sends its item
    // once more, so that it isn't complete yet. Both have to close the question, because "Yes"
    // would accept something that is no longer the offer. In the first row, "Decline" sends a
    // request, and `afterNo` is the server's reply to it.
    const Question questions[] = {
        {.name = "request",
         .ask = [&] { startTrade(true); },
         .text = "wants to trade",
         .sentByYes = "start trade 7",
         .yes = "View", .no = "Decline",
         .sentByNo = "end trade",
         .afterNo = [&] { Receive(MSG_TRADE_ANSWER, 0); },
         .takesEnter = false},
        {.name = "items that somebody else has customised",
         .ask = askToAccept,
         .text = "customised for somebody",
         .sentByYes = "accept trade",
         .change = [&] { Receive(MSG_PARTNER_OFFER_RETRACTED); }},
        {.name = "such items when the partner's offer isn't complete",
         .ask = askToAccept,
         .text = "customised for somebody",
         .sentByYes = "accept trade",
         .change = [&] { Receive(MSG_PARTNER_ITEM, bobsShield, 1); }},
    };
    CheckAnswers(*this, questions);
}

class GuildQuestions : public testing::Test, protected Player {
protected:
    // Each test starts in the town with the guild window open. The window gets a fixed rectangle,
    // 440 wide and 500 high, because several steps click at positions that are derived from its
    // drawn texts.
    GuildQuestions() {
        EnterWorld(SERVER_TOWN);
        OpenWindow(GM_WINDOW_GUILD);
        net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {60, 150}, {440, 500}); });
    }
    // Adds the member, or changes the rank of one with this name. The `ask` functions therefore
    // call it each time, whether the member has left in the meantime or not.
    void SendMember(const char16_t* name, GuildRank rank) {
        Receive(MSG_GUILD_MEMBER, name, u"", u"Maud Ferrow", u"", 0, 45'100, u32(FRIEND_OFFLINE), 0, u32(rank));
    }
    // Clicks where the column of the text "@151338" crosses the member's row: with that text at
    // 470, 600 and the name at 120, 380, the click goes to 470, 380. The height of the row is only
    // read after the wait, so a row that moves because of a new member is still hit. Then the
    // command is chosen from the menu.
    void ChooseFromMenu(const std::string& member, const std::string& command) {
        const f32 menu = FindText("@151338").x;
        net.AdvanceTime(500);
        net.Window().Click(menu, FindText('"' + member + '"').y);
        Click(command);
    }
    // Returns a function that closes the error message: the practice server refuses most requests about guilds.
    std::function<void()> CloseRefusal() {
        return [this] { Click("\"OK\""); };
    }
};

TEST_F(GuildQuestions, Members) {
    // The commands in the menu depend on both ranks, so the player is made the leader again and
    // the member gets the rank that the row needs. Both are repeated for each answer, because a
    // later row makes the player an officer and `leave` removes Hob Tanner.
    const auto askAbout = [this](GuildRank rank, const char* command) {
        return [=, this] {
            Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
            SendMember(u"Hob Tanner", rank);
            ChooseFromMenu("Hob Tanner", command);
        };
    };
    const auto leave = [this] { Receive(MSG_GUILD_MEMBER_LEFT, u"Hob Tanner"); };
    // "Leave" and "disband" send the same request, "leave guild #". So if the player becomes the
    // leader while the first question is open, a "Yes" to leaving would end up as a request from
    // the guild's leader, and it must have no effect. In the same way, "disband" no longer applies
    // once there is another member. Both questions stay open, unlike those about a member who has
    // left.
    const Question questions[] = {
        {.name = "expel",
         .ask = askAbout(GUILD_RANK_OFFICER, "Expel Hob Tanner"),
         .text = "Expel Hob Tanner from the guild?",
         .sentByYes = "remove guild member #, \"Hob Tanner\"",
         .change = leave},
        {.name = "promote",
         .ask = askAbout(GUILD_RANK_MEMBER, "Make Hob Tanner an officer"),
         .text = "Make Hob Tanner an officer?",
         .sentByYes = "promote guild member #, \"Hob Tanner\"",
         .change = leave,
         .afterYes = CloseRefusal()},
        {.name = "demote",
         .ask = askAbout(GUILD_RANK_OFFICER, "Demote Hob Tanner"),
         .text = "Demote Hob Tanner to member?",
         .sentByYes = "demote guild member #, \"Hob Tanner\"",
         .change = leave,
         .afterYes = CloseRefusal()},
        {.name = "hand over",
         .ask = askAbout(GUILD_RANK_OFFICER, "Hand the guild over"),
         .text = "You will no longer lead it",
         .sentByYes = "hand over guild #, \"Hob Tanner\"",
         .change = leave,
         .afterYes = CloseRefusal()},
        {.name = "withdraw an invitation",
         .ask = askAbout(GUILD_RANK_INVITED, "Withdraw the invitation"),
         .text = "Withdraw the invitation to Hob Tanner?",
         .sentByYes = "cancel guild invitation #, 2, \"Hob Tanner\"",
         .change = leave,
         .afterYes = CloseRefusal()},
        {.name = "end a visit",
         .ask = askAbout(GUILD_RANK_GUEST, "End Hob Tanner's visit"),
         .text = "End Hob Tanner's visit?",
         .sentByYes = "remove guest #, \"Hob Tanner\"",
         .change = leave,
         .afterYes = CloseRefusal()},
        {.name = "leave",
         .ask = [&] {
             Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_OFFICER);
             ChooseFromMenu("Ada Practice", "Leave the guild");
         },
         .text = "Leave the guild?",
         .sentByYes = "leave guild #",
         .change = [&] { Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER); },
         .staysAfterChange = true,
         .afterYes = CloseRefusal()},
        {.name = "disband",
         .ask = [&] {
             // The command to disband is for a leader without other members, so the three others
             // have to leave first. Hob Tanner is among them because `change` brings him back.
             for (const char16_t* member : {u"Maud Ferrow", u"Pell Harrow", u"Hob Tanner"})
                 Receive(MSG_GUILD_MEMBER_LEFT, member);
             Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
             ChooseFromMenu("Ada Practice", "Disband the guild");
         },
         .text = "Disband",
         .sentByYes = "leave guild #",
         .change = [&] { SendMember(u"Hob Tanner", GUILD_RANK_MEMBER); },
         .staysAfterChange = true,
         .afterYes = CloseRefusal()},
    };
    // A fourth person is invited and leaves again while the question is open. The list of members
    // changes twice, but the question must still be about the same member.
    CheckAnswers(*this, questions, [&] {
        SendMember(u"Abel Reed", GUILD_RANK_INVITED);
        Receive(MSG_GUILD_MEMBER_LEFT, u"Abel Reed");
    });
}

TEST_F(GuildQuestions, Invitations) {
    // Returns an `ask` for one of the edit boxes. Gold and faction are added each time, so that
    // there is enough for the price however often "Yes" has spent it.
    const auto invite = [this](const char* page, const char* label) {
        return [=, this] {
            Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
            Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 700);
            Receive(MSG_GOLD_GAINED, SERVER_INVENTORY, 1000);
            Receive(MSG_GUILD_MEMBER_LEFT, u"Ida"); // ends the previous invitation
            Click(page);
            // The edit box is 23 below its label. Heights grow upwards from the lower edge, so the
            // offset is subtracted.
            const Vec2 editBox = FindText(label) - Vec2{0, 23};
            net.Window().Click(editBox.x, editBox.y);
            if (!IsDrawn("\"Ida\""))                // it stays there after "No"
                Type(u"Ida");
            // Enter submits the name and thereby opens the question. It isn't an answer to it yet.
            PressKey(EvtKeyEnter);
        };
    };
    const Question questions[] = {
        {.name = "invite a member",
         .ask = invite("\"Members\"", "Invite a player"),
         .text = "Invite Ida into your guild for 100",
         .sentByYes = "invite to guild #, \"Ida\", 2"},
        {.name = "invite a guest",
         .ask = invite("\"Members\"", "Invite a guest"),
         .text = "Invite Ida as a guest for 100",
         .sentByYes = "invite to guild #, \"Ida\", 1"},
        {.name = "invite a guild",
         .ask = invite("\"Alliance\"", "Invite a guild"),
         .text = "Invite Ida into your alliance for ",
         .sentByYes = "invite to guild #, \"Ida\", 0",
         .afterYes = CloseRefusal()},
    };
    CheckAnswers(*this, questions);
}

TEST_F(GuildQuestions, Allies) {
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    constexpr u32 millWardens = 2, ferryGuard = 3, bellRingers = 4;
    // The names have to be known before the guilds appear in the alliance, since the rows are
    // found by clicking on them.
    for (const auto& [guild, name] :
         {std::pair{millWardens, u"Mill Wardens"}, {ferryGuard, u"Ferry Guard"}, {bellRingers, u"Bell Ringers"}})
        SendGuild(*this, {guild, name});
    const auto join = [&](u32 guild, GuildAllianceKind kind) { SendAlly(*this, guild, kind); };
    const auto leave = [&](u32 guild) { Receive(MSG_ALLIED_GUILD_LEFT, GetGuildKey(guild).data()); };
    // The player's guild is made the leading one first, because "Expel" and "Withdraw" are
    // commands of the leader. This also undoes the last row, which turns the roles around.
    const auto askAboutAlly = [&](u32 guild, GuildAllianceKind kind, const char* name, const char* command) {
        return [=, this] {
            join(SERVER_GUILD, GUILD_ALLY_LEADING);
            join(guild, kind);
            Click("\"Alliance\"");
            Click(name);
            Click(command);
        };
    };
    // Is used after "Accept" and after "Decline". It closes the error message and then ends the
    // invitation, which would otherwise stay on the page with its buttons.
    const auto endInvitation = [&] {
        Click("\"OK\"");                            // the practice server refuses both answers
        Receive(MSG_GUILD_INVITATION_ENDED, GetGuildKey(millWardens).data(), GUILD_INVITE_ALLIANCE);
    };
    // The invitation is a part of the page and not a window in front of it, so neither Enter nor
    // Escape answers it, and "Decline" sends a request of its own. The other questions stay open
    // after their guild has left the alliance, so the late "Yes" is really clicked there and must
    // send nothing.
    const Question questions[] = {
        {.name = "expel an ally",
         .ask = askAboutAlly(millWardens, GUILD_ALLY_MEMBER, "Mill Wardens", "\"Expel\""),
         .text = "Expel Mill Wardens from the alliance?",
         .sentByYes = "remove ally #, 2",
         .change = [&] { leave(millWardens); },
         .staysAfterChange = true,
         .afterYes = CloseRefusal()},
        {.name = "withdraw the invitation of an ally",
         .ask = askAboutAlly(ferryGuard, GUILD_ALLY_INVITED, "Ferry Guard", "\"Withdraw\""),
         .text = "Withdraw the invitation to Ferry Guard?",
         .sentByYes = "cancel guild invitation #, 0, \"Ferry Guard\"",
         .change = [&] { leave(ferryGuard); },
         .staysAfterChange = true,
         .afterYes = CloseRefusal()},
        {.name = "invitation to another alliance",
         .ask = [&] {
             SendGuildInvitation(*this, millWardens, u"Mill Wardens", GUILD_INVITE_ALLIANCE);
             Click("\"Alliance\"");
         },
         .text = "\"Decline\"",
         .sentByYes = "accept guild invitation #, <16 bytes>, 0",
         .yes = "Accept", .no = "Decline",
         .sentByNo = "decline guild invitation #, <16 bytes>, 0",
         .afterYes = endInvitation, .afterNo = endInvitation,
         .takesEnter = false, .takesEscape = false},
        {.name = "leave the alliance",
         .ask = [&] {
             // Only a guild that doesn't lead the alliance can leave it, so the Mill Wardens lead
             // here and the player's guild is a member.
             join(millWardens, GUILD_ALLY_LEADING);
             join(SERVER_GUILD, GUILD_ALLY_MEMBER);
             Click("\"Alliance\"");
             Click("Lantern Keepers");
             Click("\"Leave\"");
         },
         .text = "Take your guild out of the alliance?",
         .sentByYes = "leave alliance #",
         .change = [&] { leave(SERVER_GUILD); },
         .staysAfterChange = true,
         .afterYes = CloseRefusal()},
    };
    // Another guild joins and leaves the alliance during each question. The question, and the row
    // that is selected on the page, must still be about the same guild.
    CheckAnswers(*this, questions, [&] {
        join(bellRingers, GUILD_ALLY_MEMBER);
        leave(bellRingers);
    });
}

TEST_F(GuildQuestions, News) {
    Click("\"News\"");
    const Question questions[] = {
        {.name = "message of the day",
         .ask = [&] {
             // Empties the message first, so that the edit box contains nothing but "Hush!"
             // afterwards. The message "At nine" from the end of this test would otherwise be in
             // it from the second answer on.
             Receive(MSG_GUILD_MESSAGE, u"", u"Ida Corrin");
             Click("\"Edit\"");
             Type(u"Hush!");
         },
         .text = "\"Editing\"",
         .sentByYes = "set guild message #, \"Hush!\"",
         .yes = "OK", .no = "Cancel"},
    };
    // A new message from the server arrives while the player is typing. It must not replace the
    // text in the edit box, or "OK" would send "At nine".
    CheckAnswers(*this, questions, [&] { Receive(MSG_GUILD_MESSAGE, u"At nine", u"Maud Ferrow"); });
}

// The server ignores requests to travel, so the player stays in the town after "Yes".
class TownQuestions : public testing::Test, protected Player {
protected:
    TownQuestions()
        : Player(0, {.answer = [this](ServerLink& link, const u32* record) {
                     // Returning true tells the practice server that the request is dealt with, so
                     // it doesn't start to travel. The request is still in the log and can be
                     // checked.
                     return m_ignoresTravel && link.Kind() == ServerKind::Game && record[0] == REQUEST_TRAVEL;
                 }}) {
        // The requests are only ignored once the player has arrived, since the way into the town
        // can itself need them.
        EnterWorld(SERVER_TOWN);
        m_ignoresTravel = true;
    }
    // Six frames of one second each. Rows that travel call this first, because the client doesn't
    // send another request while it waits for the previous one.
    void WaitForFailure() { AdvanceTime(6000, 1000); }      // until the client gives up the previous request to travel

private:
    // Is written by the test and read by the `answer` function, which the server calls. It is
    // atomic so that this also holds if the two run on different threads.
    std::atomic<bool> m_ignoresTravel = false;
};

TEST_F(TownQuestions, QuestsAndTravel) {
    constexpr u32 quest = 7, otherQuest = 8;
    enum : u32 { TEXT_WELL = 100'816, TEXT_WISP };          // "The well", "The Restless Wisp"
    const auto sendQuest = [this](u32 id, u32 name) {
        Receive(MSG_UNPLACED_QUEST, id, 0, u"", ServerEncoded(name).c_str(), u"", 0);
    };
    const Question questions[] = {
        {.name = "abandon a quest",
         .ask = [&] {
             // The quest is sent again for each answer, since "OK" and `change` remove it.
             // Selecting it can send a request, which is taken from the log before "Abandon" is
             // clicked.
             OpenWindow(GM_WINDOW_QUESTS);
             sendQuest(quest, TEXT_WELL);
             Click("The well");
             TakeAllSent();
             Click("\"Abandon\"");
         },
         .text = "Abandon this quest?",
         .sentByYes = "abandon quest 7",
         .change = [&] { Receive(MSG_QUEST_REMOVED, quest); },
         .yes = "OK", .no = "Cancel"},
        {.name = "leave the party behind",
         .ask = [&] {
             // The player first asks to travel to the meadow, map 796, and the server replies with
             // a question. The first request is removed, so that only the one that "Yes" repeats
             // is compared.
             net.Do([] { NotifyWindows(UI_MSG_TRAVEL_MAP, UiLocation{SERVER_MEADOW}); });
             TakeAllSent();
             Receive(MSG_ASK_TO_TRAVEL, ServerLiteral(u"Leave them behind?").c_str());
         },
         .text = "Leave them behind?",
         .sentByYes = "travel 796, 253, 0, 255, 0",
         .change = [&] {
             // The player now wants to go to another map. The question was about the meadow, so it
             // has to disappear, and "Yes" can't send the player there any more.
             net.Do([] { NotifyWindows(UI_MSG_TRAVEL_MAP, UiLocation{SERVER_CAMP}); });
             TakeAllSent();
         },
         .takesEnter = false},
        {.name = "travel to a place on the map",
         .ask = [&] {
             constexpr u32 firstTag = 8;
             WaitForFailure();
             // The command toggles the map, so it must not be used while the map is open: it would
             // close it. The wait lets the map finish opening before the position of the tag is
             // read.
             if (!GetChild(GM_CHILD_WORLD_MAP)) {
                 net.Do(GmViewToggleWorldMap);
                 AdvanceTime(1500);
             }
             const HFrame map = GetChild(GM_CHILD_WORLD_MAP);
             // The tags are children of the map with the ids 8 plus the number of the place. For
             // the camp, 798, that is 806.
             const Vec2 tag = GetCentre(Query([=] { return FrameGetChild(map, firstTag + SERVER_CAMP); }));
             net.Window().Click(tag.x, tag.y);
         },
         .text = "\"Travel\"",
         .sentByYes = "travel 798, 0, 0, 0, 1",
         .yes = "Travel", .no = "Cancel"},
        {.name = "change the district",
         .ask = [&] {
             WaitForFailure();
             Click("district 1");
             Click("any district");
             TakeAllSent();
         },
         .text = "change to that district",
         .sentByYes = "travel 799, 254, 0, 0, 1"},
        {.name = "choose among all districts",
         .ask = [&] {
             // Without this wait, the request from the previous "Travel" would still be pending,
             // and the next one wouldn't be sent.
             WaitForFailure();
             Click("district 1");
             Click("Other districts");
             Click("America\"");
             Click("\"Europe\"");
             TakeAllSent();
         },
         .text = "\"Travel\"",
         .sentByYes = "travel 799, 2, 1, 0, 1",
         .yes = "Travel", .no = "Cancel"},
    };
    // Brings a new quest into the log during each question. As the log selects it, a question to
    // abandon the selected quest would now be about quest 8, but the expected request names quest
    // 7. The selection can send a request of its own, which has to be removed for the check before
    // the answer.
    CheckAnswers(*this, questions, [&] {
        Receive(MSG_QUEST_REMOVED, otherQuest);
        sendQuest(otherQuest, TEXT_WISP);           // the quest log selects it, because it is new
        TakeAllSent();
    });
}

TEST_F(TownQuestions, SkillsAndNames) {
    constexpr u32 tome = 100, skill = 3214;
    const Question questions[] = {
        {.name = "learn from a tome",
         .ask = [&] {
             // The tome is created, put into the bags and opened in one visit to the server. The
             // order matters, because the later messages only refer to the tome by its id. The
             // secondary profession is read from the server's world, so this has to happen on its
             // side.
             RunOnServer([&](ServerLink& link) {
                 ServerSendItem(link, tome, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
                 link.Send(MSG_ITEM_ADDED, SERVER_INVENTORY, tome, 1, 10);
                 link.Send(MSG_TOME_OPENED, tome, link.world.Build().secondary, 0);
             });
             net.Window().Move(0, 0);               // away from the skill, which has a tooltip with the same name
             Click("Bone Bargain");
         },
         .text = "It teaches one skill",
         .sentByYes = "learn from tome 100, 3215",
         .change = [&] { Receive(MSG_ITEM_REMOVED, tome); },
         .yes = "Learn", .no = "Cancel",
         .takesEnter = false,
         .closable = [&] { return FindFrame(GM_WINDOW_SKILL_TOME); }},
        {.name = "place a new skill",
         .ask = [&] {
             Receive(MSG_SKILL_OFFERED, SERVER_WARDEN, skill);
             // The slot is found relative to the button: 120 to the right and 76 up. It is the
             // last of the eight, so its index is 7, as in "place skill 7". "Cancel" sends the
             // largest u32, 4294967295, instead of an index.
             const Vec2 lastSlot = FindText("\"Take\"") + Vec2{120, 76};
             net.Window().Click(lastSlot.x, lastSlot.y);
         },
         .text = "\"Take\"",
         .sentByYes = "place skill 7",
         .yes = "Take", .no = "Cancel",
         .sentByNo = "place skill 4294967295",
         .takesEnter = false},
        {.name = "capture a foe's skill",
         .ask = [&] {
             // The two lists have to arrive first: the third message has no fields and uses what
             // they contain, which is one skill and the foe who has it.
             Receive(MSG_SHORT_FIRST_LIST, 1, &skill);
             Receive(MSG_SECOND_LIST, 1, &SERVER_WARDEN);
             Receive(MSG_SKILLS_TO_CAPTURE);
         },
         .text = "\"Capture\"",
         .sentByYes = "capture skill 3214",
         .yes = "Capture", .no = "Not now",
         .sentByNo = "capture no skill",
         .takesEnter = false},
        {.name = "report a player",
         .ask = [&] {
             const ReportPlayerMsg request = {0, u"Bob Barter"};
             net.Do([&] { NotifyWindows(UI_MSG_REPORT_PLAYER, request); });
         },
         .text = "\"Report\"",
         .sentByYes = "report player \"Bob Barter\", 0",
         .yes = "Report", .no = "Cancel",
         .takesEnter = false},
        {.name = "name the account after a character",
         .ask = [&] {
             // The list needs an address, so the single zero that it contains is a variable. The
             // vendor's window is opened again for each answer, and the name is typed into an
             // empty box.
             const u32 nothing = 0;
             Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
             Receive(MSG_FIRST_LIST, 1, &nothing);
             Receive(MSG_OFFER_ITEMS, VENDOR_ACCOUNT_NAME, u"");
             Click("Use this name");
             Type(u"Ada Practice");
         },
         .text = "to make it the name",
         .sentByYes = "name account 0, \"Ada Practice\"",
         .yes = "Use this name", .no = "Cancel"},
    };
    CheckAnswers(*this, questions);
}

TEST_F(TownQuestions, Match) {
    // Moves the player into a match as an observer without the usual way there. What the server
    // had planned for the town is cancelled first, so that it doesn't interfere with the new map.
    // The last field of MSG_INSTANCE is true here and false in the test SmallParty, where the
    // player takes part.
    RunOnServer([](ServerLink& link) {
        link.CancelScheduled();
        link.Send(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 1, 0, true);
        link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    });
    // This text belongs to the view of an observer, so it shows that the new map is open. Without
    // it, none of the rows could ask.
    ASSERT_TRUE(WaitForText("Guided camera"));
    // An earlier "Yes" has sent a request to travel that the server ignores. The client has to
    // give it up before the command can ask again.
    const auto stopObserving = [&] {
        WaitForFailure();
        net.Do([] { GmViewRunMenuCommand(GM_MENU_STOP_OBSERVING); });
    };
    const Question questions[] = {
        {.name = "stop observing",
         .ask = stopObserving,
         .text = "stop observing",
         .sentByYes = "travel 799, 253, 0, 255, 1",
         .takesEnter = false},
        {.name = "stop observing after the server has named another map",
         .ask = [&] {
             // Before this message, the way back leads to the town, 799, and after it to the camp,
             // 798. It stays in effect, so this row has to come after the one that expects the
             // town.
             Receive(MSG_RETURN_MAP, 0, SERVER_CAMP, 0);
             stopObserving();
         },
         .text = "stop observing",
         .sentByYes = "travel 798, 253, 0, 255, 1",
         .takesEnter = false},
    };
    CheckAnswers(*this, questions);
}

// The server ignores requests to enter a mission, so the party stays where it is after "Yes".
class PartyQuestions : public testing::Test, protected Player {
protected:
    PartyQuestions()
        : Player(0, {.answer = [](ServerLink& link, const u32* record) {
                     // Returning true keeps the practice server from acting on the request. The
                     // party stays in the outpost, and the next `ask` finds the same situation.
                     return link.Kind() == ServerKind::Game && record[0] == REQUEST_ENTER_MISSION;
                 }}) {}
};

TEST_F(PartyQuestions, Missions) {
    EnterWorld(SERVER_CAMP);
    const Question questions[] = {
        {.name = "question from the server",
         .ask = [&] {
             // Ends the countdown that `change` has started, or the entry that "Yes" has
             // requested. While one is pending, the game doesn't ask.
             Receive(MSG_ENTRY_CANCELLED);
             Receive(MSG_ENTRY_QUESTION, 1, 1, ServerLiteral(u"Enter alone?").c_str());
         },
         .text = "Enter alone?",
         .sentByYes = "enter mission 877, 0, 0",
         .change = [&] { Receive(MSG_ENTRY_PENDING, 10'000); },
         .takesEnter = false},
        {.name = "choice of a mission",
         .ask = [&] {
             Receive(MSG_ENTRY_CANCELLED);
             // The windows are notified directly, with one map and one option. The expected "enter
             // mission 796, 7, 0" contains the number of the meadow and the 7 from the option. The
             // arrays only have to live until NotifyWindows returns.
             net.Do([] {
                 constexpr u32 maps[] = {SERVER_MEADOW};
                 constexpr PartyEntryOption options[] = {{7, 100'900, 100'902}};
                 NotifyWindows(UI_MSG_PARTY_ENTRY_CHOICES, PartyEntryChoices{maps, options});
             });
         },
         .text = "\"Enter\"",
         .sentByYes = "enter mission 796, 7, 0",
         .yes = "Enter", .no = "Cancel",
         .takesEnter = false},
    };
    CheckAnswers(*this, questions);
    // Opens the choice once more and cancels it. The button in the party window must then still
    // work, which it wouldn't if the client took the cancelled choice for a pending entry.
    questions[1].ask();
    Click("\"Cancel\"");
    Click("\"Begin the mission\"");
    EXPECT_EQ(TakeAllSent(), "enter mission 877, 0, 1") << "the player can still enter";
}

TEST_F(PartyQuestions, SmallParty) {
    constexpr u32 mission = 807;
    EnterWorld(SERVER_TOWN);
    // Places the party in an outpost whose mission is made for four, while the party has fewer
    // members. The scheduled messages of the town are cancelled first, because they would arrive
    // in the new map.
    RunOnServer([&](ServerLink& link) {
        link.CancelScheduled();
        link.Send(MSG_INSTANCE, SERVER_PLAYER, mission, MS_OUTPOST, 1, 0, false);
        link.Send(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    });
    ASSERT_TRUE(WaitForText("Begin the mission")) << GetDrawing();
    net.Do(FrameEndAnimations);                     // of the load screen
    const Question questions[] = {
        {.name = "party too small for the mission",
         .ask = [&] {
             // Ends the entry that the previous "Yes" or `change` has left pending, so that the
             // button can be clicked again.
             Receive(MSG_ENTRY_CANCELLED);
             Click("Begin the mission");
         },
         .text = "is made for a party of 4",
         .sentByYes = "enter mission 877, 0, 1",
         .change = [&] { Receive(MSG_ENTRY_PENDING, 10'000); },
         .takesEnter = false},
    };
    CheckAnswers(*this, questions);
}

TEST_F(PartyQuestions, TournamentMatches) {
    constexpr u32 springCup = 7, autumnCup = 8, springMatch = 2, autumnMatch = 1;
    EnterWorld(SERVER_TOWN);
    // The tournaments are announced first, since a match only contains the number of its
    // tournament. The window and the question get the name from there.
    for (const auto& [tournament, name] : {std::pair{springCup, 2697}, {autumnCup, 2698}})
        Receive(MSG_TOURNAMENT_CHANGED, tournament, 0, name, 88057, 800'000'000, 800'003'600, 800'000'000, 0, 4, 0, 2,
                2, 0, 900, 1400, 0, 0, 0, 5, 0, 0, 0, 2);
    Receive(MSG_PARTY_LEADERSHIP, 1);
    const auto offerMatch = [&](u32 match, u32 tournament) {
        constexpr u32 type = 7;
        Receive(MSG_BATTLE, match, type, u"", 0, 0, tournament);
    };
    const Question questions[] = {
        {.name = "join a match, after declining another",
         .ask = [&] {
             // Both matches are offered again, because `change` removes one and "Yes" enters it.
             // Leaving the entered battle makes "Play" available. Then the question about the
             // autumn match is declined before the one about the spring match is opened: "Yes" has
             // to join match 2, and the declined match 1 must not be remembered.
             offerMatch(springMatch, springCup);
             offerMatch(autumnMatch, autumnCup);
             Receive(MSG_BATTLE_ENTERED, 0);
             OpenWindow(GM_WINDOW_PARTY_BATTLE);
             Click("The Autumn Cup");
             Click("\"Play\"");
             Click("\"No\"");
             Click("The Spring Cup");
             Click("\"Play\"");
         },
         .text = "Is your team ready to play in The Spring Cup",
         .sentByYes = "join battle 2, \"\"",
         .change = [&] { Receive(MSG_BATTLE_REMOVED, springMatch); }},
    };
    // The declined match disappears and is offered again. This changes the list in the window, but
    // the open question is about the other match.
    CheckAnswers(*this, questions, [&] {
        Receive(MSG_BATTLE_REMOVED, autumnMatch);
        offerMatch(autumnMatch, autumnCup);
    });
}

// The auth server refuses to delete or rename characters, so both can be tried again after "Yes".
class AccountQuestions : public testing::Test, protected Player {
protected:
    AccountQuestions()
        : Player(0, {.answer = [](ServerLink& link, const u32* record) {
                     // Only these two requests, and only on the auth server, get a refusal. For
                     // all others, false leaves the answer to the practice server.
                     constexpr u32 refused = 5, codes[] = {AuthDeleteCharacter.MsgCode, AuthPaidRename.MsgCode};
                     if (link.Kind() != ServerKind::Auth || !std::ranges::count(codes, record[0]))
                         return false;
                     // The second value of the request is returned with the result, so that the
                     // client can tell which request has failed.
                     link.Send(AUTH_MSG_RESULT, record[1], refused);
                     return true;
                 }}) {}
    // Logs in until a question appears. If the player is logged in already, logs out first.
    void LogInUntil(const char* question, const char16_t* account) {
        // After "Yes", the player may be logged in, and after "No", the login screen may still be
        // open. Both work, so `ask` can be repeated after any answer.
        if (GetScreen() != UI_SCREEN_LOGIN) {
            PressKey(LOG_OUT_KEY);
            Click("\"Yes\"");
        }
        TypeLogin(account);
        EXPECT_TRUE(WaitForText(question));
        // The login itself sends requests. They are removed here, because only those that the
        // answer causes are compared.
        TakeAllSent();
    }
};

TEST_F(AccountQuestions, Characters) {
    LogIn(u"crowd@practice");
    const auto closeError = [&] { Click("\"OK\""); };
    const Question questions[] = {
        {.name = "delete",
         .ask = [&] {
             // The client asks for the character's name before it deletes anything. The early
             // Enter must have no effect; if it did, the request would show up in the check before
             // the answer.
             Click("\"Delete\"");
             PressKey(EvtKeyEnter);                 // too early: the name isn't typed yet
             Type(u"Ada Practice");
         },
         .text = "Do you really want to delete",
         .sentByYes = "delete character \"Ada Practice\"",
         .yes = "Delete", .no = "Cancel",
         .afterYes = closeError},
        {.name = "rename",
         .ask = [&] {
             // The form stays open after "No" and keeps both names. Typing them again would add to
             // what is there, so they are only entered if the form isn't shown. Tab leads from the
             // old name to the new one.
             if (!IsDrawn("Renames left")) {
                 Click("\"Rename\"");
                 Type(u"Ada Practice");
                 PressKey(EvtKeyTab);
                 Type(u"Aaron Oak");
             }
             // This click submits the form. The label is the same as that of the button which
             // opens it, so the order of the two clicks matters.
             Click("\"Rename\"");
         },
         .text = "renames now?",
         .sentByYes = "paid rename \"Ada Practice\", \"Aaron Oak\"",
         .afterYes = closeError},
    };
    CheckAnswers(*this, questions);
}

TEST_F(AccountQuestions, NewCharacter) {
    constexpr u32 needsConfirmation = 104;
    LogIn();
    Click("\"Create\"");
    ClickThroughCreation();
    Type(u"Ada Practice");                          // is taken, so the server refuses it after "Yes"
    // The server's objection is sent directly, without a request before it, so it can be repeated
    // as often as needed. After "OK", the name is sent and refused because it is taken. Closing
    // that message leads back to the same page, where the next `ask` works.
    const Question questions[] = {
        {.name = "name that the server objects to",
         .ask = [&] { Receive(MSG_CREATION_REFUSED, needsConfirmation); },
         .text = "This name cannot be used",
         .sentByYes = "create character \"Ada Practice\", <8 bytes>",
         .yes = "OK", .no = "Cancel",
         .afterYes = [&] { Click("\"OK\""); }},
    };
    CheckAnswers(*this, questions);
}

TEST_F(AccountQuestions, Store) {
    LogIn();
    const Question questions[] = {
        {.name = "items in the cart",
         .ask = [&] {
             // After "No", the store is still open with the item in the cart, and only "Leave" has
             // to be clicked again. After "Yes", it is gone and has to be opened and filled once
             // more. The decision is only right once the closing has ended, as "Leave" is drawn
             // until then.
             AdvanceTime(2000);                     // until the store has closed after "Yes"
             if (!IsDrawn("\"Leave\"")) {
                 OpenStoreFromCharacters(*this);
                 ClickWhenStill(*this, "\"Extras\"");
                 ClickWhenStill(*this, "Add to cart");
                 TakeAllSent();
             }
             ClickWhenStill(*this, "\"Leave\"");
         },
         .text = "There is something in your cart",
         .sentByYes = "close store"},
    };
    CheckAnswers(*this, questions);
}

TEST_F(AccountQuestions, Accounts) {
    // "log in" has six characters, so `takeChanges` keeps exactly that of what is sent after
    // "Yes". After "No", the log is empty, and its first six characters are an empty text too, as
    // expected.
    const Question questions[] = {
        {.name = "choose one of several accounts",
         .ask = [&] { LogInUntil("\"Practice 2\"", u"many@practice"); },
         .text = "\"Practice 2\"",
         .sentByYes = "log in",
         .yes = "Log in", .no = "Cancel",
         .takeChanges = [&] { return TakeAllSent().substr(0, 6); }},    // the first login also sends other requests
    };
    CheckAnswers(*this, questions);
}

TEST_F(AccountQuestions, Licence) {
    // Declining isn't silent here: the client has already reached the auth server and logs out
    // from it. Afterwards the login screen is open, and LogInUntil can start again.
    const Question questions[] = {
        {.name = "accept the licence",
         .ask = [&] { LogInUntil("\"Accept\"", u"licence@practice"); },
         .text = "\"Accept\"",
         .sentByYes = "licence 17; offer?",
         .yes = "Accept", .no = "Decline",
         .sentByNo = "log out 0"},
    };
    CheckAnswers(*this, questions);
}

TEST_F(AccountQuestions, LogOut) {
    // Both places ask the same, but Enter is only taken as "Yes" in the character selection. In
    // the game, the key may be pressed for other reasons, so a click is needed. The last row may
    // find any of the three screens, since it follows a row that ends with a logout.
    const Question questions[] = {
        {.name = "from the character selection",
         .ask = [&] {
             if (GetScreen() != UI_SCREEN_CHARACTERS)
                 LogIn();
             TakeAllSent();
             PressKey(LOG_OUT_KEY);
         },
         .text = "Do you want to log out?",
         .sentByYes = "log out 0"},
        {.name = "from the game",
         .ask = [&] {
             // "No" leaves the player in the game, and "Yes" leads to the login screen. The way
             // back into the game sends many requests, which are removed before the key is
             // pressed.
             if (GetScreen() != UI_SCREEN_GAME)
                 EnterWorld();
             TakeAllSent();
             PressKey(LOG_OUT_KEY);
         },
         .text = "Do you want to log out?",
         // "create character" also updates the summary of a character that exists.
         .sentByYes = "leave game; create character \"Ada Practice\", <62 bytes>; log out 0",
         .takesEnter = false},
        {.name = "go to the store",
         .ask = [&] {
             if (GetScreen() == UI_SCREEN_CHARACTERS)
                 PlayCharacter("Ada Practice");
             else if (GetScreen() != UI_SCREEN_GAME)
                 EnterWorld();
             TakeAllSent();
             net.Do([] { NotifyWindows(UI_MSG_ASK_OFFER, true); });
         },
         .text = "The store is on the character screen",
         .sentByYes = "leave game; offer?",
         .change = [&] {
             // The player leaves the game in another way while the question is open. It was about
             // leaving the game, so it has to disappear on the character screen.
             PressKey(LOG_OUT_KEY);
             Click("\"Change character\"");
             EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
             TakeAllSent();
         },
         .yes = "OK", .no = "Cancel",
         .takesEnter = false},
    };
    CheckAnswers(*this, questions);
}

// The auth server can refuse the next attempt to enter a map.
class ConnectionQuestions : public testing::Test, protected Relay, protected Player {
protected:
    // The client is connected to the game server through the relay, which the tests can cut and
    // restore. Relay has to stay in front of Player in the list of base classes: bases are
    // constructed in that order, and Player needs the port of the relay. The relay only learns the
    // server's port in the body, when the server exists.
    ConnectionQuestions()
        : Player(Relay::Port(), {.answer = [this](ServerLink& link, const u32* record) {
                     if (link.Kind() != ServerKind::Auth || record[0] != AuthEnterMap.MsgCode || !refusal)
                         return false;
                     // Taking the value and setting it to zero is one step, so exactly one attempt
                     // is refused. The next one gets the normal answer of the practice server.
                     link.Send(AUTH_MSG_RESULT, record[1], refusal.exchange(0));
                     return true;
                 }}) {
        ConnectTo(net.server.Port());
    }
    // Zero means that nothing is refused. Otherwise, it is the result that the next attempt to
    // enter a map gets. The test writes it and the server's function reads it, hence the atomic.
    std::atomic<u32> refusal = 0;
};

TEST_F(ConnectionQuestions, ReturnToGame) {
    enum : u32 { NO_GAME_SERVER = 5, SERVER_FULL = 187 };
    const auto waitForQuestion = [&](const char* text) {
        constexpr u32 countdownMs = 4000;           // before the question can be answered
        EXPECT_TRUE(WaitForText(text));
        AdvanceTime(countdownMs);
    };
    // Cuts the connection and restores it before the question is answered, so that "Yes" can
    // succeed. After "No" the player is logged out, and after "Yes" back in the game, so the way
    // into the world is only needed in the first case.
    const auto loseConnection = [&] {
        if (GetScreen() != UI_SCREEN_GAME)
            EnterWorld();
        Cut(GAME);
        waitForQuestion("was lost");
        Restore();
        TakeAllSent();
    };
    // The refusal has to be set after the connection was lost and before "Yes" is clicked, so that
    // it meets the attempt to return and not the way into the world. The client then asks again
    // with another text, and that second question is the one that CheckAnswers answers.
    const auto fail = [&](u32 result) {
        loseConnection();
        refusal = result;
        Click("\"Yes\"");
        waitForQuestion("could not let you in");
        TakeAllSent();
    };
    const struct { const char* name; std::function<void()> ask; } cases[] = {
        {"connection lost", loseConnection},
        {"game server can't be reached", [&] { fail(NO_GAME_SERVER); }},
        {"game server is full", [&] { fail(SERVER_FULL); }},
    };
    for (const auto& c : cases) {
        // The questions have different texts, so the label "Yes" serves as the sign that one is
        // open. `afterYes` waits for the world, because the next `ask` expects to be in the game.
        const Question question = {.name = c.name,
                                   .ask = c.ask,
                                   .text = "\"Yes\"",
                                   .sentByYes = "map loaded; enter map 1, 796, 0, 0, 0",
                                   .sentByNo = "log out 0",
                                   .afterYes = [&] { EXPECT_TRUE(WaitForWorld()); }};
        CheckAnswers(*this, question);
    }
}

// The login can expire while the player selects a character.
TEST_F(ConnectionQuestions, LogInAgain) {
    constexpr u32 logInAgain = 14;
    const Question questions[] = {
        {.name = "log in again",
         .ask = [&] {
             // After "Yes" the player is in the game and goes back to the character selection
             // without logging out. After "No" the login screen is open.
             if (GetScreen() == UI_SCREEN_GAME) {
                 PressKey(LOG_OUT_KEY);
                 Click("\"Change character\"");
                 EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
             } else {
                 LogIn();
             }
             // Is set after the login, just before "Play", whose request to enter a map it has to
             // meet. The password is typed as part of `ask`, as "Log in" is only useful with it.
             refusal = logInAgain;
             Click("\"Play\"");
             EXPECT_TRUE(WaitForText("Please log in again"));
             Type(u"secret77");
             TakeAllSent();
         },
         .text = "Please log in again",
         .sentByYes =
             "map loaded; log in <16 bytes>, <16 bytes>, \"Ada Practice\", \"Ada Practice\"; enter map 1, 796, 0, 0, 0",
         .yes = "Log in",
         .no = "Cancel",
         .sentByNo = "log out 0",
         .afterYes = [&] { EXPECT_TRUE(WaitForWorld()); }},
    };
    CheckAnswers(*this, questions);
}

std::string s_openedPage;
// Stands in for whatever reacts to an opened page, and records its address. The text is copied
// into a string, so it doesn't matter how long the message's pointer is valid.
intptr_t RecordOpenedPage(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == UI_MSG_URL_OPENED)
        s_openedPage = a.Ptr<const char>();
    return FrameDefaultProc(msg, a, b);
}

// Without this variable, no browser is found.
class WebPageQuestions : public testing::Test {
protected:
    // The members are initialised before this body runs, so m_path already has the original value
    // when the variable is emptied. The destructor restores it for the tests that follow in the
    // same process.
    WebPageQuestions() { setenv("PATH", "", true); }
    ~WebPageQuestions() override { setenv("PATH", m_path.c_str(), true); }

private:
    const std::string m_path = std::getenv("PATH");
};

TEST_F(WebPageQuestions, Open) {
    Player player;
    player.LogIn();
    // Creates a frame only to receive the message about opened pages. It has to exist before the
    // first question is answered.
    player.net.Do([] { FrameRegisterMessage(FrameCreate(0, 0, 99, RecordOpenedPage), UI_MSG_URL_OPENED); });
    const Question questions[] = {
        {.name = "open a web page",
         .ask = [&] {
             // "OK" must open the page of the second question only. The text "example.org" isn't
             // in the first address, so it also shows which of the two is being asked about.
             for (const char* page : {"https://example.com/", "https://example.org/"})
                 player.net.Do([=] { UiApiOpenUrlText(page); });        // the second question replaces the first one
             player.Click("Don't ask again");
         },
         .text = "example.org",
         .sentByYes = "https://example.org/, never asks again",
         .yes = "OK", .no = "Cancel",
         .takeChanges = [&] {
             // The flag is read first and then switched on again, because without it the next
             // `ask` would open the page without a question. The box is ticked before each answer,
             // so "No" also checks that ticking it has no effect unless the page is opened. The
             // exchange empties the recorded address for the next answer.
             const bool asksAgain = player.Query([] { return PrGetFlag(PrFlagWarnOnUrlLaunchGeneric); });
             player.net.Do([] { PrSetFlag(PrFlagWarnOnUrlLaunchGeneric, true); });
             return std::exchange(s_openedPage, "") + (asksAgain ? "" : ", never asks again");
         }},
    };
    CheckAnswers(player, questions);
}

class TemplateQuestions : public testing::Test, protected SkillPlayer {
protected:
    TemplateQuestions() : SkillPlayer(SERVER_TOWN) {}
    ~TemplateQuestions() override {
        // Templates are saved as files, which would otherwise be found by the next test. The
        // environment variable has to be set when these tests run.
        std::filesystem::remove_all(std::getenv("XDG_DATA_HOME") + std::string("/Templates"));
    }
};

TEST_F(TemplateQuestions, Rename) {
    const auto find = [&](const char16_t* name) {
        return Query([=] { return AcctCliTemplateFind(TEMPLATE_SKILLS, name); });
    };
    const Question questions[] = {
        {.name = "rename a template",
         .ask = [&] {
             // Restores the starting point: a template "First" exists and "Second" doesn't. After
             // "Rename", the second one is there and would make the name a duplicate, so it is
             // deleted before the first one is saved again.
             net.Do([&] {
                 if (const u32 renamed = AcctCliTemplateFind(TEMPLATE_SKILLS, u"\\Second"))
                     AcctCliTemplateDelete(renamed);
                 TemplatesSave(u"\\First", TemplatesCapture(PLAYER_AGENT, TEMPLATE_SKILLS));
                 const TemplateManageMsg request = {};
                 NotifyWindows(UI_MSG_TEMPLATE_MANAGE_OPEN, request);
             });
             // The template is selected before "Rename" is clicked, and the new name is then typed
             // into the box of the question.
             Click("\"First\"");
             Click("\"Rename\"");
             Type(u"Second");
             AdvanceTime(500);                      // typing takes a while
         },
         .text = "New name",
         .sentByYes = "Second",
         .yes = "Rename", .no = "Cancel",
         .takeChanges = [&] { return find(u"\\First") ? "" : find(u"\\Second") ? "Second" : "lost"; }},
    };
    // Nothing is requested from a server here, so `takeChanges` looks at the saved templates. As
    // long as "First" exists, nothing has changed. If only "Second" exists, it was renamed. If
    // both are missing, the result is "lost", which matches neither expectation, so a rename that
    // deletes the template fails after any answer.
    CheckAnswers(*this, questions);
}

}  // namespace
