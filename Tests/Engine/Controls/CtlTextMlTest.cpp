/*
 * Checks marked-up text, message boxes, tabs and progress bars by what they draw and report. The
 * drawing is recorded as text, with left, bottom, right and top in front of the string or colour,
 * and IsDrawn looks for such a piece in it. Input and time come from the stage, and a Run after a
 * change lets the controls catch up before the result is read. Notifications start with the number
 * given to Create, which tells two controls in one test apart.
 */
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlProgress.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Tests/Engine/Controls/ControlTest.h"

using std::u16string;

struct CtlTextMlTest : ControlTest {
    // The result is built from a pointer, so it ends at the first zero character. It is a copy,
    // because the array goes away on return.
    u16string GetPlainText(HFrame text) {
        TArray<char16_t> shown;
        stage.Do([&] { CtlTextMlGetLiteral(text, shown); });
        return shown.Data();
    }
};

TEST_F(CtlTextMlTest, ParsesMarkup) {
    stage.Do([] {
        TextStyleRegister(0, 0, 0, {255, 255, 255, 255}, u"Body");
        TextStyleRegister(1, 0, 0, {1, 1, 1, 255}, u"Title");
    });
    const HFrame text = Create(1, CtlTextMlProc, 0, {0, 0}, {400, 300});
    // Tags vanish from the plain text, even unknown or unmatched ones, while a bracket followed by
    // a digit or a space, or a tag left open at the end, stays as text. A quote tag with 5 keeps
    // the next five characters, here the opening c tag, after which tags count again. Without a
    // number, or with one beyond the end, it covers the whole rest.
    struct { const char16_t *markup, *plain; } cases[] = {
        {u"a <c=#FF0000>red</c> b", u"a red b"},
        {u"<C=@Warning>x</C><none>y</none>", u"xy"},
        {u"i <3 u < v > w", u"i <3 u < v > w"},
        {u"<quote=5><c=1>z</c>", u"<c=1>z"},
        {u"<quote><c=1>z</c>", u"<c=1>z</c>"},
        {u"<quote=99><c=1>", u"<c=1>"},
        {u"one<p>two", u"one\n\ntwo"},
        {u"<title>Head</title>\nbody", u"Head\nbody"},
        {u"</c></a><c", u"<c"},
    };
    for (const auto& c : cases) {
        stage.Do([&] { CtlTextMlSetText(text, TextEncodePlain(c.markup)); });
        EXPECT_EQ(GetPlainText(text), c.plain);
    }
}

// The recorder's characters are half as wide as their font is high. Lines are 2 apart.
TEST_F(CtlTextMlTest, WordsInOtherStylesStayOnTheirLine) {
    stage.Do([] {
        for (const u32 font : {0, 1})
            FontRegister(0, 0, font, 0, {0, font ? 20u : 14u}, 0, nullptr, nullptr);
        TextStyleRegister(0, 0, 0, {255, 255, 255, 255}, u"Body");
        TextStyleRegister(1, 1, 0, {255, 255, 255, 255}, u"Title");
    });
    constexpr u32 centred = CTL_TEXT_ML_CENTRE;
    // Pieces on a line share its bottom edge, and the highest font sets its height. In the first
    // case six characters of 7 end at 42, the title letter of 10 ends at 52, and the line is 20
    // high. In the second, lines of 20, 20 and 14 with two gaps of 2 make 58.
    const struct {
        const char16_t* markup;
        u32 style;
        f32 width;
        // A change of style is no place to break a line. In the case that is 44 wide, "ab cd"
        // takes 21 + 20 = 41 and the full stop would end at 48, so "cd" moves down together with
        // it.
        std::vector<std::string> drawn;
        f32 height;
    } cases[] = {
        {u"Press <Title>W</Title> to walk",
         0, 400,
         {"0 80 42 94 \"Press \"", "42 80 52 100 \"W\"", "52 80 108 94 \" to walk\""},
         20},
        {u"go <title>up there</title> now",
         0, 60,
         {"0 80 21 94 \"go \"", "21 80 41 100 \"up\"", "0 58 50 78 \"there\"", "0 42 21 56 \"now\""},
         58},
        {u"ab <title>cd</title>. e", 0, 44, {"0 86 14 100 \"ab\"", "0 64 20 84 \"cd\"", "20 64 41 78 \". e\""}, 36},
        {u"a<title>b</title>", CTL_TEXT_RIGHT, 100, {"83 80 90 94 \"a\"", "90 80 100 100 \"b\""}, 20},
        {u"a<title>b</title>a", centred, 100, {"38 80 45 94 \"a\"", "45 80 55 100 \"b\"", "55 80 62 94 \"a\""}, 20},
        {u"<title>a<body>b</body>c</title>\n\nd",
         0, 100,
         {"0 80 10 100 \"a\"", "10 80 17 94 \"b\"", "17 80 27 100 \"c\"", "0 48 7 62 \"d\""},
         52},
    };
    for (const auto& c : cases) {
        const HFrame text = Create(1, CtlTextMlProc, c.style, {0, 0}, {c.width, 100}, TextEncodePlain(c.markup));
        for (const std::string& piece : c.drawn)
            EXPECT_TRUE(IsDrawn(piece)) << piece << "\n" << GetDrawing();
        // The frame is destroyed before the next case, so that its pieces can't be taken for those
        // of the next text.
        stage.Do([&] {
            EXPECT_EQ(FrameGetDesiredSize(text, {c.width, 0}).height, c.height);
            FrameDestroy(text);
        });
    }
}

// The recorder's characters are 7 wide, and its lines are 16 apart. Notifications: 7 a link was clicked (its number),
// 9 the text is displayed.
TEST_F(CtlTextMlTest, LinksAreClickableOnEachLine) {
    const HFrame text =
        Create(1, CtlTextMlProc, 0, {0, 0}, {70, 100}, TextEncodePlain(u"see <a=12>the long way</a> home"));
    EXPECT_EQ(TakeNotifications(), "1:9 ");
    EXPECT_TRUE(IsDrawn("0 86 28 100 \"see \"")) << GetDrawing();
    EXPECT_TRUE(IsDrawn("28 86 49 100 \"the\"")) << GetDrawing();
    EXPECT_TRUE(IsDrawn("0 70 56 84 \"long way\"")) << GetDrawing();
    EXPECT_TRUE(IsDrawn("\"home\"")) << GetDrawing();
    // The link is split, because "long" after "the" would end at 49 + 7 + 28 = 84, beyond the
    // width of 70. The first click hits the plain word before the link; the next two hit one half
    // each, and both report 12.
    stage.Click(10, 95);
    EXPECT_EQ(TakeNotifications(), "");
    stage.Click(30, 95);
    stage.Click(10, 75);
    EXPECT_EQ(TakeNotifications(), "1:7(12) 1:7(12) ");
    stage.Do([&] {
        TArray<char16_t> link;
        // The link's text comes back whole, including the space at which the line was broken. The
        // height of 46 is three lines of 14 and two gaps of 2.
        CtlTextMlGetLinkText(text, 12, link);
        EXPECT_EQ(link.Data(), u16string(u"the long way"));
        EXPECT_EQ(FrameGetDesiredSize(text, {70, 0}), (FrameSize{56, 46}));
    });
}

// Notifications of message boxes: 7 Cancel, 9 No, 10 OK, 11 Yes.
TEST_F(CtlTextMlTest, MessageBoxReportsChoiceAndCloses) {
    HFrame box =
        Create(1, DlgMsgProc, DLG_MSG_HAS_NO | DLG_MSG_HAS_YES, {0, 0}, {300, 100}, TextEncodePlain(u"Leave?"));
    stage.Do([&] {
        FrameSendMessage(box, DLG_MSG_LABEL_NO, TextEncodePlain(u"No"));
        FrameSendMessage(box, DLG_MSG_LABEL_YES, TextEncodePlain(u"Yes"));
    });
    stage.Run();
    EXPECT_TRUE(IsDrawn("\"Leave?\"") && IsDrawn("\"Yes\"") && IsDrawn("\"No\"")) << GetDrawing();
    stage.Run(700);                             // until the player has had time to read it
    stage.KeyDown(EvtKeyEnter, true);
    stage.Run();
    EXPECT_EQ(TakeNotifications(), "") << "a held key doesn't answer";
    stage.Click(150, 5);
    EXPECT_EQ(TakeNotifications(), "1:11 ");
    stage.Do([&] { EXPECT_FALSE(FrameIsValid(box)); });

    // DLG_MSG_STAYS keeps this box open after its answer, while the first one was destroyed by it.
    // OK is the only button here, so Escape chooses it.
    box = Create(2, DlgMsgProc, DLG_MSG_HAS_OK | DLG_MSG_HAS_CHECK | DLG_MSG_STAYS, {0, 0}, {300, 100});
    Send(box, DLG_MSG_SHOW_CHECK, 1);
    EXPECT_EQ(Send(box, DLG_MSG_IS_CHECKED), 1);
    PressKey(EvtKeyEscape);
    EXPECT_EQ(TakeNotifications(), "") << "the player hasn't had time to read it";
    stage.Run(700);
    PressKey(EvtKeyEscape);
    EXPECT_EQ(TakeNotifications(), "2:10 ");
    stage.Do([&] { EXPECT_TRUE(FrameIsValid(box)); });

    Create(3, DlgMsgProc, DLG_MSG_HAS_CANCEL | DLG_MSG_HAS_NO | DLG_MSG_HAS_YES, {0, 0}, {300, 100});
    stage.Run(700);
    PressKey(EvtKeyEscape);
    EXPECT_EQ(TakeNotifications(), "3:7 ") << "Escape means Cancel rather than No";
}

TEST_F(CtlTextMlTest, NonModalMessageBoxDoesNotStealKeyboardFocus) {
    // Answers two queries and leaves the rest to FrameDefaultProc. Naming DlgMsgProc as the base
    // makes the frame behave as a message box, here with isGameVisible set. The return type is
    // written out because the two return statements could otherwise deduce different types.
    const FrameProc skin = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == FRAME_MSG_QUERY_BASE)
            a.Ref<FrameProcQuery>().baseProc = DlgMsgProc;
        else if (msg.message == DLG_MSG_QUERY_PROCS)
            a.Ref<DlgMsgProcs>().isGameVisible = true;
        else
            return FrameDefaultProc(msg, a, b);
        return 0;
    };
    const HFrame edit = Create(1, CtlEditProc, 0, {0, 200}, {100, 20});
    stage.Do([&] { FrameSetFocus(edit); });
    // Waits until the box accepts keys, so that a missing answer can't be blamed on the reading
    // time, and drops what was reported until then. The number in the result shows who took the
    // key: 1 is the edit box, 2 the message box.
    const auto openBoxAndPressEnter = [&](u32 style) {
        Create(2, skin, DLG_MSG_HAS_NO | DLG_MSG_HAS_YES | style, {0, 0}, {300, 100});
        stage.Run(700);
        TakeNotifications();
        PressKey(EvtKeyEnter);
        return TakeNotifications();
    };
    EXPECT_EQ(openBoxAndPressEnter(0), "1:9 ") << "the edit box gets the key";
    // Even with no frame in focus, the box that isn't modal leaves Enter alone, but it takes
    // Escape as No. That answer also closes it before the modal box is created with the same
    // number.
    stage.Do([&] { FrameSetFocus(0); });
    TakeNotifications();
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeNotifications(), "");
    PressKey(EvtKeyEscape);
    EXPECT_EQ(TakeNotifications(), "2:9 ");
    EXPECT_EQ(openBoxAndPressEnter(FRAME_STYLE_MODAL), "2:11 ") << "a modal box gets the key";
}

// A question can appear while the player is writing a message, and takes the focus. Enter is then meant to send the
// message, however slowly the player types.
TEST_F(CtlTextMlTest, EnterAfterTypingDoesNotAnswerMessageBox) {
    Create(1, DlgMsgProc, DLG_MSG_HAS_NO | DLG_MSG_HAS_YES | FRAME_STYLE_MODAL, {0, 0}, {300, 100});
    stage.Run(700);
    // There is no edit box here, so only the message box can react to the typing. The 700 ms
    // before it are enough for Enter to answer in the other tests, and 5 seconds after it Enter
    // still must not, so the typing has to be remembered without a time limit.
    stage.KeyDown(EvtKeyA);
    stage.Type('a');
    stage.KeyUp(EvtKeyA);
    stage.Run();
    TakeNotifications();
    stage.Run(5000);
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeNotifications(), "");
}

TEST_F(CtlTextMlTest, TabsShowOnePageAtATime) {
    const HFrame pages = Create(1, CtlPageProc, 0, {0, 0}, {200, 100});
    stage.Do([&] {
        CtlPageAdd(pages, TextEncodePlain(u"One"), 0, 11, CtlTextProc, TextEncodePlain(u"first page"));
        CtlPageAdd(pages, TextEncodePlain(u"Two"), 0, 22, CtlTextProc, TextEncodePlain(u"second page"));
        // A page without a procedure gets a tab but no frame. Its tab ignores clicks until it is
        // enabled, and CTL_PAGE_GET gives 0 for it even while it is the current page. Pages are
        // known by the numbers 11, 22 and 33, not by their position.
        CtlPageAdd(pages, TextEncodePlain(u"Bare"), 0, 33, nullptr);
    });
    stage.Run();
    TakeNotifications();
    EXPECT_TRUE(IsDrawn("first page") && !IsDrawn("second page")) << GetDrawing();
    stage.Click(25, 95);
    EXPECT_EQ(TakeNotifications(), "1:6(22) ");
    EXPECT_TRUE(!IsDrawn("first page") && IsDrawn("second page")) << GetDrawing();
    stage.Click(50, 95);
    EXPECT_EQ(TakeNotifications(), "") << "disabled";
    Send(pages, CTL_PAGE_ENABLE, 33);
    stage.Click(50, 95);
    EXPECT_EQ(TakeNotifications(), "1:6(33) ");
    EXPECT_EQ(Send(pages, CTL_PAGE_GET_CURRENT), 33);
    EXPECT_EQ(Send(pages, CTL_PAGE_GET, 33), 0);
}

TEST_F(CtlTextMlTest, ProgressBarFillsAutomatically) {
    const HFrame bar = Create(1, CtlProgressProc, 0, {0, 0}, {100, 10});
    Send(bar, CTL_PROGRESS_SET_MAXIMUM, 50);
    Send(bar, CTL_PROGRESS_SET_PERCENT, 50);
    // Half of the maximum of 50 is 25, which is drawn as half of the bar's width of 100.
    EXPECT_EQ(Send(bar, CTL_PROGRESS_GET_VALUE), 25);
    stage.Run();
    EXPECT_TRUE(IsDrawn("0 0 50 10 #FF808080")) << GetDrawing();
    const f32 speed = 100;
    Send(bar, CTL_PROGRESS_SET_SPEED, &speed);
    // In these 400 ms a speed of 100 units a second would add 40, but only 25 are left. The value
    // has to stop at the maximum, and reaching it is reported once.
    for (u32 i = 0; i < 20; ++i)
        stage.Run(20);
    EXPECT_EQ(Send(bar, CTL_PROGRESS_GET_VALUE), 50);
    EXPECT_EQ(TakeNotifications(), "1:6 ");
}
