#include "Engine/Frame/FrEvent.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstItem.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliRequest.h"
#include "Item/ItCliServer.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerQuest.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/Book/BkTurn.h"
#include "Ui/Game/GmView.h"

namespace {

constexpr u32 ITEM = 900;
enum : u32 { BOOK_LETTER = 13, BOOK_GRID = 4, BOOK_DEVICE = 12, BOOK_STORY = 7 };

std::u16string EncodePlain(const std::u16string& text) { return TextEncodePlain(text.c_str()); }

void OpenBook(Player& player, u32 book, u32 filledPages) {
    player.net.Do([=] {
        const u32 modifiers[] = {2, 647u << 20 | book << 8, 648u << 20 | filledPages};
        ItCliOnItemAndDetails(ITEM + book, 0, ITEM_TYPE_BOOK, 0, 0, ITEM_NO_RECIPE, 0, 0, 0, 0, 1,
                              EncodePlain(u"The Carter's Diary").c_str(), MsgRowList<u32>(modifiers));
        for (u32 page = 0; page < ConstItemGetBook(book).pages.size(); ++page)
            ItCliOnBookPage(book, page, EncodePlain(u"Day " + std::u16string(1, u'A' + page)).c_str(), u"",
                            TextEncodeId(100'813), u"");
        ItCliOnBookOpen(ITEM + book, 0);
    });
}

void FinishTurning(BookTurn& turn) {
    for (u32 i = 0; i < 500; ++i)
        turn.Update(0.02f);
}

}  // namespace

TEST(BookTurn, TurnsPageAfterLongDragOrCornerClick) {
    const struct { FramePoint from, to; u32 page; } drags[] = {
        {{500, 200}, {100, 200}, 3}, {{500, 200}, {490, 200}, 2}, {{500, 10}, {500, 10}, 3}, {{10, 10}, {10, 10}, 1},
        {{10, 200}, {400, 200}, 1},
    };
    for (const auto& [from, to, page] : drags) {
        BookTurn turn([](u32) {});
        turn.Open(4);
        turn.TurnTo(2);
        FinishTurning(turn);
        turn.Press(from);
        turn.Drag(to);
        turn.Release(to);
        FinishTurning(turn);
        EXPECT_EQ(turn.Page(), page) << from.x << " to " << to.x;
        EXPECT_FALSE(turn.NextPage());
    }
}

TEST(BookTurn, CoversDoNotTurnAndLongJumpsAnimateOnlyLastPages) {
    BookTurn turn([](u32) {});
    turn.Open(14);
    turn.Press({10, 10});
    EXPECT_FALSE(turn.NextPage());
    turn.TurnTo(13);
    EXPECT_EQ(turn.Page(), 10u);
    FinishTurning(turn);
    EXPECT_EQ(turn.Page(), 13u);
    turn.Press({500, 10});
    EXPECT_FALSE(turn.NextPage());
}

TEST(Book, LinkInContentsOpensPageOrSaysItIsMissing) {
    Player player;
    player.EnterWorld();
    OpenBook(player, BOOK_STORY, 0b101);
    EXPECT_TRUE(player.WaitForText("Day M"));
    player.SaveScreenshot("BookContents");
    player.Click("Day C");
    EXPECT_TRUE(player.WaitForText("Nobody has walked"));
    player.net.Do([] { ItCliOnBookOpen(ITEM + BOOK_STORY, 0); });
    player.net.Do([] { EXPECT_FALSE(FrameGetChild(GmViewGetFrame(), GM_CHILD_BOOK)) << "opening it again closes it"; });

    OpenBook(player, BOOK_STORY, 0b101);
    player.Click("Day B");
    EXPECT_TRUE(player.WaitForText("This page is missing."));
}

TEST(Book, BookWithAnotherLayoutReplacesOpenBook) {
    Player player;
    player.EnterWorld();
    OpenBook(player, BOOK_LETTER, 1);
    EXPECT_TRUE(player.WaitForText("Nobody has walked"));
    player.net.Do([] { ItCliOnBookOpen(ItCliFindItemByModel(ITEM_MODEL_SWORD, 0), 0); });
    player.AdvanceTime(1000);
    EXPECT_TRUE(player.WaitForText("Nobody has walked")) << "a sword isn't a book, so the letter stays open";
    player.SaveScreenshot("BookLetter");
    OpenBook(player, BOOK_DEVICE, 0);
    EXPECT_TRUE(player.WaitForText("Drop something here"));
    EXPECT_FALSE(IsDrawn("Nobody has walked"));
    OpenBook(player, BOOK_GRID, 1);
    EXPECT_TRUE(player.net.WaitUntil([] { return !IsDrawn("Drop something here"); }));
    EXPECT_TRUE(IsDrawn("The Carter's Diary"));
    player.PressKey(EvtKeyEscape);
    player.net.Do([] { EXPECT_FALSE(FrameGetChild(GmViewGetFrame(), GM_CHILD_BOOK)); });
}

TEST(Book, PickingUpItemDoesNotResetOpenPage) {
    Player player;
    player.EnterWorld();
    OpenBook(player, BOOK_DEVICE, 1);
    ASSERT_TRUE(player.WaitForText("Nobody has walked"));
    player.net.Do([] {
        constexpr u32 pageOfDevice = 2;
        const auto getPage = [] {
            return FrameGetChild(FrameGetChild(FrameGetChild(GmViewGetFrame(), GM_CHILD_BOOK), 0), pageOfDevice);
        };
        const HFrame before = getPage();
        ASSERT_TRUE(before);
        const u32 sword = ItCliFindItemByModel(ITEM_MODEL_SWORD, 0);
        NotifyWindows(UI_MSG_ITEM_ADDED, ItemSlotMsg{ItCliGetInventoryAgent(), sword});
        EXPECT_EQ(getPage(), before) << "the page may be scrolled, or its button held down";
    });
}

TEST(Book, NotebookPagesTurnByDragging) {
    Player player;
    player.EnterWorld();
    for (u32 time = 0; time < 2; ++time)            // players click until it opens
        player.net.Do([] { ItCliUseItem(ItCliFindItemByModel(ITEM_MODEL_BOOK, 0)); });
    ASSERT_TRUE(player.WaitForText("The South Road"));
    player.net.Do([] { ItCliMoveItem(ItCliFindItemByModel(ITEM_MODEL_BOOK, 0), 0, 15); });
    EXPECT_TRUE(player.WaitUntil([] { return ItCliGetBagItems(0)[15]; }));
    Stage& stage = player.net.Window();
    stage.Move(558, 300);
    stage.Press();
    stage.Move(238, 300);
    player.SaveScreenshot("BookTurning");
    stage.Release();
    EXPECT_TRUE(player.WaitUntil([] { return IsDrawn("It turns as you turn") && !IsDrawn("The South Road"); }));
}

TEST(Book, DoubleClickAddsItemToAlbumOnce) {
    Player player(0, {.lagMs = 300});
    player.EnterWorld();
    player.RunOnServer([](ServerLink& link) { ServerClerk(link).Carry(ServerGetAlbum()); });
    player.net.Do([] { ItCliUseItem(ItCliFindItemByModel(ITEM_MODEL_ALBUM, 0)); });
    const Vec2 title = player.FindText("A Stone");
    player.net.ClearLog();
    player.net.Window().Click(title.x - 35, title.y, 2);      // the plus in front of the title
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_ADD_TO_BOOK));
    player.net.AdvanceTime(500);
    EXPECT_EQ(player.CountSent(REQUEST_ADD_TO_BOOK), 1u) << player.net.Log();
    player.Click("A Stone");
    EXPECT_TRUE(player.WaitForText("Take out"));
}

TEST(Credits, RollAndCloseAtTheEnd) {
    constexpr u32 chapter = 5;
    Player player;
    player.EnterWorld();
    player.Receive(MSG_CREDITS, chapter);
    bool isRolling = true, wasSeen = false;
    for (u32 i = 0; i < 1000 && isRolling; ++i) {
        player.net.AdvanceTime(200);
        wasSeen |= IsDrawn("One old fox");
        player.net.Do([&] { isRolling = FrameGetChild(GmViewGetFrame(), GM_CHILD_CREDITS_ROLL); });
    }
    EXPECT_TRUE(wasSeen);
    EXPECT_FALSE(isRolling);
}

TEST(Credits, ListEveryNameInChapter) {
    Player player;
    player.EnterWorld();
    player.net.Do([] { NotifyWindows(UI_MSG_OPEN_CREDITS); });
    EXPECT_TRUE(player.WaitForText("\"The carter\""));
    player.SaveScreenshot("Credits");
    player.net.Window().Move(500, 370);
    player.net.Window().Wheel(-120 * 20);
    EXPECT_TRUE(player.WaitForText("\"Hares\""));
}
