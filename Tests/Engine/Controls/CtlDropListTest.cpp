/*
 * Opens, searches, sorts and refills drop-down lists, and navigates the plain list control by
 * keyboard, to pin down which item ends up chosen. The tests click or press keys through the
 * stage, then compare notifications, drawn text and the selected index. A notification with the
 * value 0 is printed without parentheses, so "1:6 " means that item 0 was chosen. Steps build on
 * the choices made earlier in a test, so they can't be reordered freely.
 */
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Engine/Controls/ControlTest.h"

// Notifications: 6 an item was chosen (its index), 8 the list is about to open.
struct CtlDropListTest : ControlTest {
    // The index counts disabled items too, and -1 means that nothing is selected.
    s32 GetSelected(HFrame list) { return s32(Send(list, CTL_DROP_LIST_GET_SELECTED)); }
};

// Entries are 16 high. The closed list is from y = 100 to y = 120.
TEST_F(CtlDropListTest, ChoosesItemByClickOrDrag) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 100}, {80, 20});
    stage.Do([&] {
        CtlDropListAddItem(list, TextEncodePlain(u"one"), 10);
        CtlDropListAddDisabledItem(list, TextEncodePlain(u"two"), 20);
        CtlDropListAddItem(list, TextEncodePlain(u"three"), 30);
        // Selecting by value returns the item's index. It is the program's choice, not the
        // player's, so no notification follows.
        EXPECT_EQ(CtlDropListSelectValue(list, 10), 0);
    });
    stage.Run();
    EXPECT_EQ(TakeNotifications(), "");
    EXPECT_TRUE(IsDrawn("0 103 21 117 \"one\"")) << GetDrawing();
    EXPECT_FALSE(IsDrawn("three"));

    stage.Click(10, 110);
    EXPECT_EQ(TakeNotifications(), "1:8 ");
    EXPECT_TRUE(IsDrawn("2 53 37 67 \"three\"")) << GetDrawing();
    // The open list hangs down from y = 100: item 0 covers 84 to 100, item 1 covers 68 to 84 and
    // item 2 covers 52 to 68. So y = 75 is the disabled item, and the list has to stay open for
    // the next click at 60.
    stage.Click(10, 75);
    EXPECT_EQ(TakeNotifications(), "") << "disabled item";
    stage.Click(10, 60);
    EXPECT_EQ(TakeNotifications(), "1:6(2) ");
    EXPECT_FALSE(IsDrawn("\"one\""));
    stage.Do([&] { EXPECT_EQ(CtlDropListGetValue(list), 30); });

    // Press, drag to the first item, and release. Then the same again.
    for (s32 i = 0; i < 2; ++i) {
        stage.Move(10, 110);
        stage.Run(350);
        stage.Press();
        stage.Run();
        stage.Move(10, 90);
        stage.Run();
        stage.Release();
        stage.Run();
        // The second pass chooses the item that is already selected, and that is reported as well.
        EXPECT_EQ(TakeNotifications(), "1:8 1:6 ");
        EXPECT_EQ(GetSelected(list), 0);
    }
    stage.Do([&] { CtlDropListSelectValue(list, 30); });
    stage.Run(500);
    stage.Move(10, 102);
    stage.Press();
    stage.Run();
    // From 102 to 98 the pointer crosses into item 0, but a move this short still counts as a
    // click. The list stays open and item 2 stays selected.
    stage.Move(10, 98);
    stage.Run();
    stage.Release();
    stage.Run();
    EXPECT_EQ(TakeNotifications(), "1:8 ") << "a click that slipped over the edge";
    EXPECT_EQ(GetSelected(list), 2);
    stage.Click(300, 250);
    EXPECT_FALSE(IsDrawn("\"one\"")) << "a click outside closes it";
    TakeNotifications();
}

TEST_F(CtlDropListTest, OpenListOverridesHotkeys) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 100}, {80, 20});
    stage.Do([&] {
        for (const char16_t* text : {u"one", u"two", u"three"})
            CtlDropListAddItem(list, TextEncodePlain(text), 0);
        CtlDropListAddDisabledItem(list, TextEncodePlain(u"four"), 0);
        for (u32 key : {EvtKeyLeft, EvtKeyBackspace, EvtKeyHome})
            FrameRegisterHotkey(dialog, key, FRAME_HOTKEY_ANY);        // commands of the game
    });
    // The cases build on each other: End stops at 2 because item 3 is disabled, and Up goes from
    // there to 1. If the dialog's hotkey took Home away from the list, the third case would stay
    // at 1 instead of reaching 0.
    const struct { u32 key; s32 chosen; } cases[] = {{EvtKeyEnd, 2}, {EvtKeyUp, 1}, {EvtKeyHome, 0}, {EvtKeyLeft, 0}};
    for (const auto& [key, chosen] : cases) {
        stage.Run(500);
        stage.Click(10, 110);
        for (u32 press : {u32(EvtKeyBackspace), key, u32(EvtKeyEnter)})
            PressKey(press);
        EXPECT_EQ(TakeNotifications(), "1:8 1:6" + (chosen ? "(" + std::to_string(chosen) + ") " : std::string(" ")));
        EXPECT_EQ(GetSelected(list), chosen);
    }
}

TEST_F(CtlDropListTest, SortsItemsInEveryLanguage) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 100}, {80, 20});
    stage.Do([&] {
        CtlDropListAddItem(list, TextEncodePlain(u"Item 10"), 1);
        FrameSendMessage(list, CTL_DROP_LIST_SELECT, 0);
        // True means that a belongs after b. The comparison is by number, so 9 comes before 10,
        // and it ignores case.
        const CtlDropListCompare compare = [](const char16_t* a, intptr_t, const char16_t* b, intptr_t) {
            return CtlTextSelectableCompareNumeric(a, b) > 0;
        };
        FrameSendMessage(list, CTL_DROP_LIST_SET_SORT, CtlFromFunction(compare));
        EXPECT_EQ(CtlDropListAddItem(list, TextEncodePlain(u"item 9"), 2), 0);
        EXPECT_EQ(CtlDropListAddItem(list, TextEncodePlain(u"Item 9b"), 3), 1);
    });
    // The selection follows "Item 10" from index 0 to 2 as two items are inserted before it.
    EXPECT_EQ(GetSelected(list), 2);

    // The order is different in another language.
    std::string german;
    // Counted from 0, text 1 is "b" and text 2 is "a", so German puts the second item first. The
    // selected text 1 then moves from index 0 to 1, which also needs the sort function to outlast
    // the clearing of the list.
    for (const char16_t* text : {u"", u"b", u"a", u"", u"", u"", u"", u"", u"%str1%"})
        german += TextFixture::Entry(text);
    folder.Write("german", german);
    stage.Do([&] {
        FrameSendMessage(list, CTL_DROP_LIST_CLEAR);
        for (u32 text : {1, 2})
            CtlDropListAddItem(list, TextEncodeId(text), 0);
        EXPECT_EQ(FrameSendMessage(list, CTL_DROP_LIST_GET_SELECTED), -1) << "the player hasn't chosen any of these";
        FrameSendMessage(list, CTL_DROP_LIST_SELECT, 0);
        const std::u16string path = folder.Path(u"german");
        const char16_t* name = path.c_str();
        TextSetLanguageFiles(TextGerman, 1, &name);
        TextSetLanguage(TextGerman);
        FrameSetLanguage(TextGerman, FrameLanguageTextOnly);
        TextFixture::Decode(TextEncodeId(1));
    });
    stage.Run();
    EXPECT_EQ(GetSelected(list), 1);
}

TEST_F(CtlDropListTest, ListThatOpensUpwardsStaysOpen) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 0}, {80, 20});
    stage.Do([&] {
        for (intptr_t i = 0; i < 20; ++i)
            CtlDropListAddItem(list, TextEncodePlain(u"item"), i);
    });
    stage.Click(10, 10);
    EXPECT_EQ(TakeNotifications(), "1:8 ");
    // Twenty entries don't fit below a list at the bottom edge, so they open above it. This click
    // chooses item 0; had the first click closed the list again, nothing would be there to choose.
    stage.Click(10, 170);
    EXPECT_EQ(TakeNotifications(), "1:6 ");
}

TEST_F(CtlDropListTest, PopupIsWideEnoughForItsItems) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 200}, {80, 20});
    stage.Do([&] { CtlDropListAddItem(list, TextEncodePlain(u"wider than eighty"), 1); });
    Send(list, CTL_DROP_LIST_OPEN);
    stage.Run();
    // The text has 17 characters of 7, which makes 119, wider than the closed list with its 80.
    stage.Do([&] { EXPECT_GE(FrameGetGeometry(FrameGetRelative(list, FRAME_LAST)).size.width, 17 * 7); });
}

// The owner may fill the list again at any time, even when it is notified that the list is about to open.
TEST_F(CtlDropListTest, OwnerCanReplaceItemsAtAnyTime) {
    // The procedure below can't capture anything, so it reaches its state through statics. They
    // keep their values if the test runs again, which is why the flag is reset here.
    static bool s_isReady;
    s_isReady = false;
    static const auto fill = [](HFrame list, std::initializer_list<const char16_t*> texts) {
        FrameSendMessage(list, CTL_DROP_LIST_CLEAR);
        for (const char16_t* text : texts)
            CtlDropListAddItem(list, TextEncodePlain(text), 0);
    };
    stage.Do([&] {
        FrameAddProc(dialog, [](const FrameMsg& msg, FrameArg a, FrameArg b) {
            if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<FrameNotify>().code == CTL_DROP_LIST_NOTIFY_OPENING) {
                if (!s_isReady)
                    FrameSendMessage(a.Ref<FrameNotify>().frame, CTL_DROP_LIST_CLOSE);
                fill(a.Ref<FrameNotify>().frame, {u"new one", u"new two", u"new three"});
            }
            return FrameDefaultProc(msg, a, b);
        });
    });
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 100}, {80, 20});
    stage.Do([&] { fill(list, {u"old"}); });
    stage.Click(10, 110);
    EXPECT_FALSE(IsDrawn("new one")) << "closed by its owner";
    s_isReady = true;
    stage.Click(10, 110);
    EXPECT_TRUE(IsDrawn("new three")) << "filled by its owner";
    TakeNotifications();
    stage.Do([&] { fill(list, {u"only"}); });
    stage.Run();
    EXPECT_FALSE(IsDrawn("new three")) << "the removed items can't be chosen any more";
    // y = 60 is where "new three" was. With one item left, nothing is there.
    stage.Click(10, 60);
    EXPECT_EQ(TakeNotifications(), "");
}

TEST_F(CtlDropListTest, OpenListCanBeSearchedByTyping) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 100}, {80, 20});
    static std::string s_commands;
    s_commands.clear();
    stage.Do([&] {
        for (const char16_t* text : {u"anna", u"bert", u"carl", u"dora"})
            CtlDropListAddItem(list, TextEncodePlain(text), text[0]);
        FrameAddProc(dialog, [](const FrameMsg& msg, FrameArg a, FrameArg b) {
            if (msg.message == FRAME_MSG_KEY_DOWN)
                s_commands += std::to_string(a.Ref<FrameKeyMsg>().code) + " ";
            return FrameDefaultProc(msg, a, b);
        });
        FrameRegisterHotkey(dialog, EvtKeyA, 0);
    });
    stage.Click(10, 110);
    TakeNotifications();
    Type(u"c");                                 // Type presses the key A for every character
    PressKey(EvtKeyDown);
    EXPECT_EQ(TakeNotifications(), "");
    // Typing and Down have moved within the open list, to "carl" and then "dora", but the choice
    // isn't made until Enter.
    EXPECT_EQ(GetSelected(list), -1);
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeNotifications(), "1:6(3) ");
    EXPECT_EQ(GetSelected(list), 3);
    EXPECT_EQ(s_commands, "");
    Type(u"c");
    EXPECT_EQ(s_commands, "65 ") << "closed again";
}

// Notifications of the list: 17 an entry was selected, 18 it was chosen (its value).
TEST_F(CtlDropListTest, ListIsNavigatedByKeyboard) {
    const HFrame list = Create(1, CtlListProc, 0, {0, 0}, {80, 32});
    stage.Do([&] {
        for (const char16_t* text : {u"anna", u"bert", u"carl", u"dora"}) {
            const u32 flags = text[0] == 'b' ? u32(CTL_LIST_ENTRY_DISABLED) : 0;
            const CtlListEntry entry{flags, text[0], -1, TextEncodePlain(text)};
            FrameSendMessage(list, CTL_LIST_ADD, &entry);
        }
        FrameSetFocus(list);
    });
    stage.Run();
    EXPECT_FALSE(IsDrawn("dora"));
    PressKey(EvtKeyDown);
    PressKey(EvtKeyDown);
    PressKey(EvtKeyEnter);
    // The values are the first letters: 97 is 'a', 99 is 'c' and 100 is 'd'. The first Down
    // selects "anna" and the second skips the disabled "bert".
    EXPECT_EQ(TakeNotifications(), "1:17(97) 1:17(99) 1:18(99) ");
    Type(u"D");
    EXPECT_TRUE(IsDrawn("\"dora\"")) << "scrolled to the selected entry";
    TakeNotifications();
    // Two entries of 16 fit into 32. After scrolling, "carl" covers 16 to 32 and "dora" 0 to 16.
    stage.Click(10, 24);
    stage.Click(10, 8);
    EXPECT_EQ(TakeNotifications(), "1:17(99) 1:18(99) 1:17(100) 1:18(100) ") << "the entries that are visible";
    EXPECT_EQ(Send(list, CTL_LIST_GET_SELECTED), 'd');
    // No neighbor takes over the selection when the selected entry is removed.
    Send(list, CTL_LIST_REMOVE, 'd');
    EXPECT_EQ(Send(list, CTL_LIST_GET_SELECTED), -1);
}
