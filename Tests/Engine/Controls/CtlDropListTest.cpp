#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Engine/Controls/Desk.h"

struct CtlDropListTest : Desk {
    s32 Selected(HFrame list) { return s32(Send(list, CTL_DROP_LIST_GET_SELECTED)); }
};

// Entries are 16 high; the closed list stands from 100 to 120.
TEST_F(CtlDropListTest, ThePlayerChoosesFromItsPopup) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 100}, {80, 20});
    stage.Do([&] {
        CtlDropListAddItem(list, Text(u"one"), 10);
        CtlDropListAddDisabledItem(list, Text(u"two"), 20);
        CtlDropListAddItem(list, Text(u"three"), 30);
        EXPECT_EQ(CtlDropListSelectValue(list, 10), 0);
    });
    stage.Run();
    EXPECT_EQ(Heard(), "");
    EXPECT_TRUE(Draws("0 103 21 117 \"one\"")) << Drawn();
    EXPECT_FALSE(Draws("three"));

    stage.Click(10, 110);
    EXPECT_EQ(Heard(), "1:8 ");
    EXPECT_TRUE(Draws("2 53 37 67 \"three\"")) << Drawn();
    stage.Click(10, 75);
    EXPECT_EQ(Heard(), "") << "greyed";
    stage.Click(10, 60);
    EXPECT_EQ(Heard(), "1:6(2) ");
    EXPECT_FALSE(Draws("\"one\""));
    stage.Do([&] { EXPECT_EQ(CtlDropListGetValue(list), 30); });

    // In one go: press, drag to the first item, release. Then the same one again.
    for (s32 i = 0; i < 2; ++i) {
        stage.Move(10, 110);
        stage.Press();
        stage.Run();
        stage.Move(10, 90);
        stage.Run();
        stage.Release();
        stage.Run();
        EXPECT_EQ(Heard(), "1:8 1:6 ");
        EXPECT_EQ(Selected(list), 0);
    }
    stage.Click(10, 110);
    stage.Click(300, 250);
    EXPECT_FALSE(Draws("three")) << "a click outside closes it";
    Heard();
}

TEST_F(CtlDropListTest, SortsItsItems) {
    const HFrame list = Create(1, CtlDropListProc, 0, {0, 100}, {80, 20});
    stage.Do([&] {
        CtlDropListAddItem(list, Text(u"Item 10"), 1);
        FrameSendMessage(list, CTL_DROP_LIST_SELECT, 0);
        const CtlDropListCompare compare = [](const char16_t* a, intptr_t, const char16_t* b, intptr_t) {
            return CtlTextSelectableCompareNumeric(a, b) > 0;
        };
        FrameSendMessage(list, CTL_DROP_LIST_SET_SORT, CtlFromFunction(compare));
        EXPECT_EQ(CtlDropListAddItem(list, Text(u"item 9"), 2), 0);
        EXPECT_EQ(CtlDropListAddItem(list, Text(u"Item 9b"), 3), 1);
    });
    EXPECT_EQ(Selected(list), 2);
}

TEST_F(CtlDropListTest, AListFollowsTheKeyboard) {
    const HFrame list = Create(1, CtlListProc, 0, {0, 0}, {80, 32});
    stage.Do([&] {
        for (const char16_t* text : {u"anna", u"bert", u"carl", u"dora"}) {
            const CtlListEntry entry{text[0] == 'b' ? u32(CTL_LIST_ENTRY_GREY) : 0, text[0], -1, Text(text)};
            FrameSendMessage(list, CTL_LIST_ADD, &entry);
        }
        FrameSetFocus(list);
    });
    stage.Run();
    EXPECT_FALSE(Draws("dora"));
    Key(EvtKeyDown);
    Key(EvtKeyDown);
    EXPECT_EQ(Heard(), "1:17(97) 1:18(97) 1:17(99) 1:18(99) ");
    Type(u"D");
    EXPECT_TRUE(Draws("\"dora\"")) << "scrolled into sight";
    EXPECT_EQ(Send(list, CTL_LIST_GET_SELECTED), 'd');
    Send(list, CTL_LIST_REMOVE, 'd');
    EXPECT_EQ(Send(list, CTL_LIST_GET_SELECTED), -1);
}
