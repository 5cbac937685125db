/*
 * Exercises lists of child frames and the scrolling view around them. ItemProc has a fixed size,
 * reports a press to its list and logs what the list tells it, so a test can compare the selection
 * as the items see it with the notifications that reach the dialog. AddItems ends with a Run so
 * that positions and sizes are up to date, and GetOrder walks the visible items. The view passes
 * list messages on to its content, which is why AddItems takes a view as well.
 */
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Engine/Controls/ControlTest.h"

namespace {

// An item of 50 x 20 that is selected when pressed. It logs "+id" when it is selected and "-id" when it is deselected.
std::string s_selectionLog;
intptr_t ItemProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {50, 20}; return 0;
    // The item doesn't select itself. It tells the list, which answers with CTL_ITEM_SELECTED if
    // the selection changes.
    case FRAME_MSG_MOUSE_DOWN: FrameNotifyParent(msg.frame, CTL_ITEM_NOTIFY_CLICK); break;
    case CTL_ITEM_DESELECTED: s_selectionLog += "-" + std::to_string(FrameGetChildId(msg.frame)); return 0;
    case CTL_ITEM_SELECTED: s_selectionLog += "+" + std::to_string(FrameGetChildId(msg.frame)); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}
std::string TakeSelectionLog() { return std::exchange(s_selectionLog, {}); }

// True means that a belongs after b, which sorts by rising id.
bool ComesAfter(HFrame a, HFrame b) { return FrameGetChildId(a) > FrameGetChildId(b); }

// Notifications: 7 an item was deselected, 8 selected (its id).
struct CtlListTest : ControlTest {
    CtlListTest() { s_selectionLog.clear(); }

    std::string GetOrder(HFrame list) {
        std::string order;
        stage.Do([&] {
            u32 id = 0;
            HFrame item = 0;
            CtlAdjacent mode = CTL_FIRST;
            // The first call asks for the first item, later ones for the next. id is the item to
            // start from and receives the one found.
            while (CtlFrameListGetAdjacentVisible(list, std::exchange(mode, CTL_NEXT), id, &item, &id))
                order += std::to_string(id) + " ";
        });
        return order;
    }
    void AddItems(HFrame list, std::initializer_list<u32> ids) {
        stage.Do([&] {
            for (u32 id : ids)
                CtlFrameListAddItem(list, 0, id, ItemProc);
        });
        stage.Run();
    }
};

} // namespace

TEST_F(CtlListTest, AddsSortsAndMovesItems) {
    const HFrame list = Create(1, CtlFrameListProc, 0, {0, 0}, {100, 100});
    AddItems(list, {5, 3, 4});
    stage.Do([&] { CtlFrameListResortItem(list, 5); });
    EXPECT_EQ(GetOrder(list), "5 3 4 ") << "there is no sort function yet";
    // The numbers are left, bottom, right and top. The second item starts 20 below the upper edge
    // at 100, and it is stretched from its own width of 50 to the 100 of the list.
    stage.Do([&] { EXPECT_EQ(CtlFrameListGetItemRect(list, 3), (FrameRect{0, 60, 100, 80})); });
    stage.Do([&] { CtlFrameListSetSortFunc(list, ComesAfter); });
    AddItems(list, {1, 9, 4});
    EXPECT_EQ(GetOrder(list), "1 3 4 4 5 9 ");
    stage.Do([&] {
        CtlFrameListMoveItem(list, 1, -1);
        CtlFrameListMoveItem(list, 9, 0);
        // Resorting moves this one item: with 9 in front and 1 at the end, 1 goes before the first
        // item that belongs after it, which is 9. The 9 stays where it was put.
        CtlFrameListResortItem(list, 1);
    });
    EXPECT_EQ(GetOrder(list), "1 9 3 4 4 5 ");
    const CtlFrameListShow hide{3, false};
    Send(list, CTL_FRAME_LIST_SHOW, &hide);
    // One of the two items with id 4 goes away; the unknown id 77 is ignored.
    Send(list, CTL_FRAME_LIST_REMOVE, 4);
    Send(list, CTL_FRAME_LIST_REMOVE, 77);
    stage.Run();
    EXPECT_EQ(GetOrder(list), "1 9 4 5 ");
    stage.Do([&] {
        EXPECT_EQ(CtlFrameListGetItemRect(list, 4), (FrameRect{0, 40, 100, 60}));
        EXPECT_EQ(FrameGetDesiredSize(list, {100, 1000}), (FrameSize{50, 80}));
        FrameSendMessage(list, CTL_FRAME_LIST_CLEAR);
        EXPECT_TRUE(CtlFrameListIsEmpty(list));
    });
}

TEST_F(CtlListTest, SelectsOneItemAtATime) {
    const u32 style = CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT;
    const HFrame list = Create(1, CtlFrameListSelectProc, style, {0, 0}, {100, 100});
    AddItems(list, {5, 6, 99, 7});
    const CtlFrameListShow hide{99, false};
    Send(list, CTL_FRAME_LIST_SHOW, &hide);
    stage.Run();
    EXPECT_EQ(TakeSelectionLog() + " " + TakeNotifications(), "+5 1:8(5) ");
    stage.Click(10, 70);
    EXPECT_EQ(TakeSelectionLog() + " " + TakeNotifications(), "-5+6 1:7(5) 1:8(6) ");
    stage.Click(10, 70);
    EXPECT_EQ(TakeSelectionLog() + TakeNotifications(), "");
    Send(list, CTL_FRAME_LIST_REMOVE, 6);
    // The next visible item is 7, because 99 is hidden. The removed item itself logs nothing, so
    // there is no -6, but the dialog is told that 6 was deselected.
    EXPECT_EQ(TakeSelectionLog() + " " + TakeNotifications(), "+7 1:7(6) 1:8(7) ");
    stage.Do([&] { FrameSetFocus(list); });
    PressKey(EvtKeyUp);
    u32 selected = 0;
    stage.Do([&] { EXPECT_TRUE(CtlFrameListGetSelection(list, &selected)); });
    EXPECT_EQ(selected, 5u);
    TakeNotifications();
    Send(list, CTL_FRAME_LIST_CLEAR);
    EXPECT_EQ(TakeNotifications(), "");
    stage.Do([&] { EXPECT_FALSE(CtlFrameListGetSelection(list, nullptr)); });

    const HFrame plainList = Create(2, CtlFrameListSelectProc, 0, {0, 100}, {100, 100});
    AddItems(plainList, {5, 6});
    stage.Click(10, 190);
    Send(plainList, CTL_FRAME_LIST_REMOVE, 5);
    EXPECT_EQ(TakeNotifications(), "2:8(5) 2:7(5) ") << "the player hasn't selected another item";
}

TEST_F(CtlListTest, ViewShowsNewTextFromBeginning) {
    const char16_t* longText = TextEncodePlain(u"<p>1<p>2<p>3<p>4<p>5<p>6<p>7<p>8");
    const CtlContent content{0, CtlTextMlProc, longText};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 50}, &content);
    const auto getPositionAfter = [&](const char16_t* text) {
        s32 position = 0;
        stage.Do([&] {
            // The view is moved away from 0 first, so that a return to 0 can be told apart.
            CtlViewSetVertScrollPos(view, 30);
            CtlTextMlSetText(view, text);
        });
        stage.Run();
        stage.Do([&] { position = CtlViewGetVertScroll(view).position; });
        return position;
    };
    EXPECT_EQ(getPositionAfter(longText), 30) << "the same text again";
    EXPECT_EQ(getPositionAfter(TextEncodePlain(u"<p>a<p>b<p>c<p>d<p>e<p>f<p>g<p>h")), 0);
}

TEST_F(CtlListTest, ViewScrollsContentThatDoesNotFit) {
    const CtlContent content{0, CtlFrameListProc};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 50}, &content);
    const auto getScroll = [&] {
        CtlViewScroll scroll;
        stage.Do([&] { scroll = CtlViewGetVertScroll(view); });
        return std::vector<s32>{scroll.position, scroll.minimum, scroll.maximum, scroll.page};
    };
    // Returns y, the width and the height of the content.
    const auto getContentBounds = [&] {
        FrameGeometry content;
        stage.Do([&] { content = FrameGetGeometry(CtlViewGetContent(view)); });
        return std::vector<s32>{s32(content.position.y), s32(content.size.width), s32(content.size.height)};
    };
    AddItems(view, {1, 2});
    EXPECT_EQ(getContentBounds(), (std::vector<s32>{0, 100, 50})) << "no bar";
    AddItems(view, {3, 4, 5});
    // Five items are 100 high: pixels 0 to 99, of which a page shows 50.
    EXPECT_EQ(getScroll(), (std::vector<s32>{0, 0, 99, 50}));
    // y grows upwards, so at position 0 the content starts at 50 - 100 = -50, and scrolling down
    // raises it. The bar takes 16 of the width.
    EXPECT_EQ(getContentBounds(), (std::vector<s32>{-50, 84, 100}));

    Send(view, CTL_VIEW_SET_STEP, 15);
    stage.Move(10, 25);
    stage.Run();
    stage.Wheel(-120);
    stage.Run();
    EXPECT_EQ(getContentBounds()[0], -35);
    stage.Click(92, 5);
    EXPECT_EQ(getContentBounds()[0], -20) << "the lower arrow";
    Send(view, CTL_VIEW_SET_VERT_POS, 5000);
    // 5000 is limited to 50, the last position at which a page still fits: 50 + 50 = 100.
    EXPECT_EQ(getScroll()[0], 50);
    Send(view, CTL_VIEW_SET_ACTIVE, 0);
    stage.Wheel(120);
    stage.Run();
    // Position 50 puts y at 0. The wheel would have moved it to -15.
    EXPECT_EQ(getContentBounds(), (std::vector<s32>{0, 100, 100})) << "passive: no bar and no wheel";
    Send(view, CTL_FRAME_LIST_CLEAR);
    stage.Run();
    EXPECT_EQ(getContentBounds(), (std::vector<s32>{0, 100, 50}));
}

TEST_F(CtlListTest, SelectedItemStaysVisibleUntilPlayerScrolls) {
    const CtlContent content{0, CtlFrameListSelectProc};
    const HFrame view = Create(1, CtlViewProc, CTL_VIEW_VERTICAL, {0, 0}, {100, 50}, &content);
    const auto getPosition = [&] {
        stage.Run();
        s32 position = 0;
        stage.Do([&] { position = CtlViewGetVertScroll(view).position; });
        return position;
    };
    AddItems(view, {1, 2, 3, 4, 5, 6, 7, 8, 9});
    Send(view, CTL_FRAME_LIST_SELECT, 6);
    stage.Run();
    // Item 6 ends 120 below the top, and 120 - 50 = 70 brings it just into view.
    EXPECT_EQ(getPosition(), 70) << "at the lower edge";
    const CtlFrameListMove toFront{9, 0};
    Send(view, CTL_FRAME_LIST_MOVE, &toFront);
    stage.Run();
    // Item 6 now ends at 140, so the position follows to 90.
    EXPECT_EQ(getPosition(), 90) << "there is another item above it";
    Send(view, CTL_FRAME_LIST_SELECT, 2);
    stage.Run();
    // 9 and 1 come first, so item 2 starts at 40.
    EXPECT_EQ(getPosition(), 40) << "at the upper edge";
    Send(view, CTL_FRAME_LIST_REMOVE, 2);
    stage.Run();
    AddItems(view, {20});
    EXPECT_EQ(getPosition(), 40) << "the new item isn't selected";
    stage.Move(10, 25);
    stage.Run();
    // Ten notches go to the end: nine items are 180 high, and 180 - 50 = 130.
    stage.Wheel(-1200);
    EXPECT_EQ(getPosition(), 130);
    // With a tenth item the end is at 150, but the view stays where the player left it.
    AddItems(view, {10});
    EXPECT_EQ(getPosition(), 130);
}
