/*
 * Checks how the edit box turns keys, mouse actions, clipboard contents and completion lists into
 * text, a caret position and drawn labels. CreateFocused gives a one-line box the focus and throws
 * away the notifications this causes, so that later checks see the effects of the input alone.
 * Input goes through the stage and GetText reads the result back, while the clipboard and the
 * keyboard layout belong to the recorder desktop. One test lays out random text and recovers lines
 * and caret from the drawing.
 */
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlEdit.h"
#include "Tests/Engine/Controls/ControlTest.h"
#include "Tests/Seed.h"
#include "Tests/Stage/RecorderDesktop.h"

#include <sstream>

using std::u16string;

// Notifications: 6 the text has changed, 7 focus, 8 focus lost, 9 Enter, 10 Escape, 11 Tab.
struct CtlEditTest : ControlTest {
    // Creates a box for 10 characters at (0, 0), which has the focus.
    HFrame CreateFocused(u32 style = 0, FrameArg param = {}) {
        const HFrame edit = Create(1, CtlEditProc, style, {0, 0}, {70, 14}, param);
        stage.Do([&] { FrameSetFocus(edit); });
        stage.Run();
        TakeNotifications();
        return edit;
    }
    u16string GetText(HFrame edit) {
        u16string text;
        stage.Do([&] { text = CtlEditGetText(edit); });
        return text;
    }
};

TEST_F(CtlEditTest, EditsTextWithKeyboard) {
    const HFrame edit = CreateFocused();
    Type(u"one two");
    EXPECT_EQ(TakeNotifications(), "1:6 1:6 1:6 1:6 1:6 1:6 1:6 ");
    // EvtKeyCount stands for no modifier. The steps act on the text and caret left by the previous
    // one: Left puts the caret at 6 in "one two", x makes "one twxo", and Control+Left goes back
    // to the start of the word at 4, where y is typed. Shift selects, so the next typed character
    // replaces the selection.
    struct { u32 key, modifier; const char16_t* typed; const char16_t* text; } steps[] = {
        {EvtKeyLeft, EvtKeyCount, u"x", u"one twxo"},
        {EvtKeyLeft, EvtKeyControl, u"y", u"one ytwxo"},
        {EvtKeyHome, EvtKeyCount, u"z", u"zone ytwxo"},
        {EvtKeyRight, EvtKeyControl, u"1", u"zone 1ytwxo"},
        {EvtKeyRight, EvtKeyShift, u"2", u"zone 12twxo"},
        {EvtKeyEnd, EvtKeyShift, u"3", u"zone 123"},
        {EvtKeyBackspace, EvtKeyCount, u"", u"zone 12"},
        {EvtKeyBackspace, EvtKeyControl, u"", u"zone "},
        {EvtKeyHome, EvtKeyCount, u"", u"zone "},
        {EvtKeyDelete, EvtKeyCount, u"", u"one "},
        {EvtKeyLeft, EvtKeyShift, u"", u"one "},
        {EvtKeyLeft, EvtKeyControl, u"4", u"4one "},
        {EvtKeyBackspace, EvtKeyCount, u"", u"one "},
        {EvtKeyA, EvtKeyControl, u"", u"one "},
        {EvtKeyDelete, EvtKeyCount, u"", u""},
    };
    for (const auto& step : steps) {
        PressKey(step.key, step.modifier);
        Type(step.typed);
        EXPECT_EQ(GetText(edit), step.text);
    }
    TakeNotifications();
    PressKey(EvtKeyBackspace);
    EXPECT_EQ(TakeNotifications(), "") << "nothing changed";
}

TEST_F(CtlEditTest, NeverSplitsSurrogatePairs) {
    const HFrame edit = CreateFocused();
    Type(u"a\U0001F600b");
    PressKey(EvtKeyLeft);
    PressKey(EvtKeyBackspace);
    EXPECT_EQ(GetText(edit), u"ab");
    // The length includes the terminator, so 3 leaves room for two UTF-16 units. "a" and the pair
    // need three, and the pair is dropped whole rather than cut in half. Typing it fails for the
    // same reason, while b still fits.
    Send(edit, CTL_EDIT_SET_MAX_LENGTH, 3);
    stage.Do([&] { CtlEditSetText(edit, u"a\U0001F600"); });
    EXPECT_EQ(GetText(edit), u"a");
    Type(u"\U0001F600");
    EXPECT_EQ(GetText(edit), u"a");
    Type(u"b");
    EXPECT_EQ(GetText(edit), u"ab");
}

TEST_F(CtlEditTest, InputMethodsAreOnlyEnabledWhileFocused) {
    const HFrame edit = CreateFocused(CTL_EDIT_INPUT_METHODS);
    EXPECT_TRUE(IsInputMethodOn());
    stage.Do([&] { FrameSetFocus(0); });
    EXPECT_FALSE(IsInputMethodOn());
    stage.Do([&] { FrameSetFocus(edit); });
    EXPECT_TRUE(IsInputMethodOn());
    stage.Do([&] { FrameDestroy(edit); });
    EXPECT_FALSE(IsInputMethodOn()) << "the box was destroyed";
    EXPECT_FALSE(IsPlainTextTyped());
    // A masked box keeps input methods off even with the style that asks for them.
    for (const u32 style : {0u, CTL_EDIT_INPUT_METHODS | CTL_EDIT_MASKED}) {
        const HFrame plain = CreateFocused(style);
        EXPECT_TRUE(IsPlainTextTyped()) << "otherwise, newer desktops don't send characters";
        EXPECT_FALSE(IsInputMethodOn());
        stage.Do([&] { FrameDestroy(plain); });
        EXPECT_FALSE(IsPlainTextTyped());
    }
}

TEST_F(CtlEditTest, MouseMovesCaretAndSelects) {
    const HFrame edit = CreateFocused();
    stage.Do([&] { CtlEditSetText(edit, u"one two"); });
    stage.Click(4 * 7 + 1, 7);
    Type(u"x");
    EXPECT_EQ(GetText(edit), u"one xtwo");
    stage.Move(1, 7);
    stage.Press();
    stage.Run();
    stage.Move(21, 7);
    stage.Run();
    stage.Release();
    stage.Run();
    Type(u"1");
    EXPECT_EQ(GetText(edit), u"1 xtwo");
    // The pointer is still at 21, over the word "xtwo", and the second argument makes this press a
    // double click.
    stage.Press(EvtButtonLeft, true);
    stage.Release();
    stage.Run();
    Type(u"2");
    EXPECT_EQ(GetText(edit), u"1 2") << "a double click selects a word";
}

TEST_F(CtlEditTest, ScrollsToCaret) {
    const HFrame edit = CreateFocused();
    Type(u"0123456789abcde");
    // 15 characters are 105 wide. In a box of 70 the text is moved left by 36, so that it ends at
    // 69 and one pixel is left for the caret.
    EXPECT_TRUE(IsDrawn("-36 0 69 14 \"0123456789abcde\"")) << GetDrawing();
    PressKey(EvtKeyHome);
    EXPECT_TRUE(IsDrawn("0 0 105 14 \"0123456789abcde\"")) << GetDrawing();
    Send(edit, CTL_EDIT_SET_MAX_LENGTH, 4);
    EXPECT_EQ(GetText(edit), u"012");
}

TEST_F(CtlEditTest, MasksPasswords) {
    CreateFocused(CTL_EDIT_MASKED);
    Type(u"abc");
    EXPECT_TRUE(IsDrawn("\"***\""));
    EXPECT_FALSE(IsDrawn("abc"));
}

TEST_F(CtlEditTest, CopiesAndCutsEverythingButPasswords) {
    for (const u32 style : {0u, u32(CTL_EDIT_MASKED)}) {
        const HFrame edit = CreateFocused(style);
        Type(u"abc");
        PressKey('A', EvtKeyControl);
        for (const char key : {'C', 'X'}) {
            // Emptied for each key, so that what Control+C copied can't be mistaken for the result
            // of Control+X. The copy leaves the selection in place for the cut.
            RecorderGetDesktop().clipboard = u"";
            PressKey(u32(key), EvtKeyControl);
            EXPECT_EQ(RecorderGetDesktop().clipboard, style ? u"" : u"abc") << key;
            EXPECT_EQ(GetText(edit), style || key == 'C' ? u"abc" : u"") << key;
        }
        stage.Do([&] { FrameDestroy(edit); });
    }
}

TEST_F(CtlEditTest, ReadOnlyTextCannotBeChanged) {
    RecorderGetDesktop().clipboard = u"new";
    const HFrame edit = CreateFocused(0, TextEncodePlain(u"old"));
    Send(edit, CTL_EDIT_SET_READ_ONLY, true);
    Type(u"x");
    PressKey(EvtKeyBackspace);
    // V comes first, while the clipboard still holds "new". After X it holds "old", and a paste
    // would no longer show in the text.
    for (const char key : {'V', 'A', 'X'})
        PressKey(u32(key), EvtKeyControl);
    EXPECT_EQ(GetText(edit), u"old");
    EXPECT_EQ(RecorderGetDesktop().clipboard, u"old") << "it can be copied";
    EXPECT_EQ(TakeNotifications(), "");
}

TEST_F(CtlEditTest, EditsMultipleLines) {
    const HFrame edit = Create(1, CtlEditProc, CTL_EDIT_MULTILINE, {0, 0}, {70, 60});
    stage.Do([&] { FrameSetFocus(edit); });
    Type(u"one");
    PressKey(EvtKeyEnter);
    Type(u"two three four");
    EXPECT_EQ(GetText(edit), u"one\ntwo three four");
    EXPECT_TRUE(IsDrawn("0 46 21 60 \"one\""));
    EXPECT_TRUE(IsDrawn("\"two three \"")) << GetDrawing();
    PressKey(EvtKeyUp);
    // On a wrapped line, End stops before the space at which the line breaks, so the mark goes
    // right after "three".
    PressKey(EvtKeyEnd);
    Type(u"!");
    EXPECT_EQ(GetText(edit), u"one\ntwo three! four");
    PressKey(EvtKeyUp);
    PressKey(EvtKeyEnd);
    Type(u"!");
    EXPECT_EQ(GetText(edit), u"one!\ntwo three! four");
}

// A string that has been drawn, or a rectangle.
struct DrawnPart {
    f32         left, bottom, right, top;
    bool        isText;
    std::string text;
};
static std::vector<DrawnPart> GetDrawnParts() {
    std::vector<DrawnPart> parts;
    for (const std::string& line : GetDrawnLines()) {
        DrawnPart part;
        // Lines that don't start with four numbers are skipped. In 0 46 21 60 "one" the quotes are
        // at 11 and 15, which gives a text of 3 characters. Looking for the closing quote from the
        // end keeps quotes inside the text.
        if (!(std::istringstream(line) >> part.left >> part.bottom >> part.right >> part.top))
            continue;
        const size_t quote = line.find('"');
        part.isText = quote != line.npos;
        if (part.isText)
            part.text = line.substr(quote + 1, line.rfind('"') - quote - 1);
        parts.push_back(part);
    }
    return parts;
}

// However a line ends, the caret stays on the line that is clicked or navigated to.
TEST_F(CtlEditTest, CaretStaysOnItsLineWhereTextWraps) {
    constexpr f32 width = 70, height = 320, lineHeight = 16, characterWidth = 7;
    const HFrame edit = Create(1, CtlEditProc, CTL_EDIT_MULTILINE, {0, 0}, {width, height});
    stage.Do([&] { FrameSetFocus(edit); });
    const auto getLine = [&](const DrawnPart& part) { return s32((height - part.top) / lineHeight); };
    struct CaretPosition { s32 line; f32 x; };
    const auto getCaret = [&] {
        // The caret blinks, so it may not be visible immediately.
        for (u32 i = 0; i < 20; ++i) {
            for (const DrawnPart& part : GetDrawnParts()) {
                if (!part.isText && part.right - part.left <= 1)
                    return CaretPosition{getLine(part), part.left};
            }
            stage.Run(100);
        }
        return CaretPosition{-1, 0};
    };
    const auto getLineText = [&](s32 line) {
        std::string text;
        for (const DrawnPart& part : GetDrawnParts()) {
            if (part.isText && getLine(part) == line)
                text = part.text;
        }
        return text;
    };
    std::mt19937 random(TestSeed());
    for (u32 round = 0; round < 40; ++round) {
        u16string text;
        // Makes 2 to 7 words of 1 to 24 letters, so that some are longer than a line of 10 and
        // have to be broken inside. About one in five is followed by a line break, the others by
        // one or two spaces.
        for (u32 words = 2 + random() % 6; words; --words) {
            text += u16string(1 + random() % 24, u'a' + char16_t(words));
            text += random() % 5 ? u16string(1 + !(random() % 4), u' ') : u"\n";
        }
        stage.Do([&] { CtlEditSetText(edit, text.c_str()); });
        stage.Run();
        // Setting the text has put the caret at its end, so the caret's line is the last one.
        const s32 lineCount = getCaret().line + 1;
        for (s32 line = 0; line < lineCount; ++line) {
            const auto checkCaret = [&](const char* action, bool isAtEnd) {
                const CaretPosition caret = getCaret();
                // Spaces at the end don't count: "two three " has its last letter at 8, so end is
                // 9 x 7 = 63. For an empty line find_last_not_of returns npos, and adding 1 wraps
                // around to 0.
                const f32 end = characterWidth * f32(getLineText(line).find_last_not_of(' ') + 1);
                EXPECT_EQ(caret.line, line) << action << " in " << StrToUtf8(text.c_str());
                // One pixel of tolerance: a full line ends at 70, the width of the box, and the
                // caret may be at 69 to stay inside.
                EXPECT_TRUE(!isAtEnd || caret.x >= end - 1)
                    << action << " in " << StrToUtf8(text.c_str()) << ": " << caret.x << " " << end;
            };
            stage.Click(width - 1, height - lineHeight * f32(line) - lineHeight / 2);
            checkCaret("click", true);
            if (line + 1 < lineCount) {
                PressKey(EvtKeyDown);
                EXPECT_EQ(getCaret().line, line + 1) << "down in " << StrToUtf8(text.c_str());
                PressKey(EvtKeyUp);
                checkCaret("up", false);
            }
            PressKey(EvtKeyHome);
            checkCaret("home", false);
            PressKey(EvtKeyEnd);
            checkCaret("end", true);
            PressKey(EvtKeyA, EvtKeyControl);
            EXPECT_EQ(getCaret().line, lineCount - 1) << "select all in " << StrToUtf8(text.c_str());
        }
    }
}

TEST_F(CtlEditTest, CompletesTypedText) {
    const HFrame edit = CreateFocused();
    const char16_t* const names[] = {u"Anna", u"Andrew", u"Bert"};
    const CtlEditCompletions list{3, names};
    Send(edit, CTL_EDIT_SET_COMPLETIONS, &list);
    Type(u"an");
    // The typed letters keep their case and the rest comes from the first match, "Anna". Down
    // takes the next match in its own spelling.
    EXPECT_EQ(GetText(edit), u"anna");
    PressKey(EvtKeyDown);
    EXPECT_EQ(GetText(edit), u"Andrew");
    // Backspace removes the whole completed part, not one character.
    PressKey(EvtKeyBackspace);
    EXPECT_EQ(GetText(edit), u"An");
}

TEST_F(CtlEditTest, ExactMatchIsNotCompleted) {
    const HFrame edit = CreateFocused();
    const char16_t* const names[] = {u"Ida Leeds", u"Ida Lee"};
    const CtlEditCompletions list{2, names};
    Send(edit, CTL_EDIT_SET_COMPLETIONS, &list);
    Type(u"ida le");
    EXPECT_EQ(GetText(edit), u"ida leeds");
    // "ida lee" equals the second name apart from case, so it is left as it is, even though the
    // first name also starts with it.
    Type(u"e");
    EXPECT_EQ(GetText(edit), u"ida lee");
}

TEST_F(CtlEditTest, CompletionsDoNotExceedMaximumLength) {
    const HFrame edit = CreateFocused();
    const char16_t* const names[] = {u"Annabel", u"Anna", u"Andreas", u"Andy"};
    const CtlEditCompletions list{4, names};
    Send(edit, CTL_EDIT_SET_COMPLETIONS, &list);
    Send(edit, CTL_EDIT_SET_MAX_LENGTH, 5);     // 4 characters and the terminator
    // Names that don't fit into 4 characters are passed over: Annabel for "an", and Andreas when
    // Down looks for the next match after Anna.
    Type(u"an");
    EXPECT_EQ(GetText(edit), u"anna");
    PressKey(EvtKeyDown);
    EXPECT_EQ(GetText(edit), u"Andy");
}

TEST_F(CtlEditTest, PasteConvertsLineBreaksAndTabs) {
    // On one line, a break in the middle becomes a space and one at the end disappears; with
    // several lines, \r\n becomes \n. A tab becomes a space in both.
    struct { const char16_t *copied, *line, *lines; } cases[] = {
        {u"to the south\r\nthen left\r\n", u"to the south then left", u"to the south\nthen left\n"},
        {u"\n a\tb", u" a b", u"\n a b"},
        {u"\r\n", u"", u"\n"},
    };
    for (const auto& c : cases) {
        RecorderGetDesktop().clipboard = c.copied;
        for (u32 style : {0u, u32(CTL_EDIT_MULTILINE)}) {
            const HFrame edit = Create(1, CtlEditProc, style, {0, 0}, {300, 60});
            stage.Do([&] { FrameSetFocus(edit); });
            PressKey('V', EvtKeyControl);
            EXPECT_EQ(GetText(edit), style ? c.lines : c.line);
            stage.Do([&] { FrameDestroy(edit); });
        }
    }
}

TEST_F(CtlEditTest, ShortcutsFollowKeyboardLayout) {
    constexpr u32 rightControl = 115;
    // On the French layout the keys A and Q trade places. Control+A there selects nothing and x is
    // added to "one", while Control+Q selects the text and x replaces it.
    struct { bool isFrench; u32 key, control; const char16_t* text; } cases[] = {
        {false, 'A', EvtKeyControl, u"x"}, {false, 'A', rightControl, u"x"}, {true, 'A', EvtKeyControl, u"onex"},
        {true, 'Q', EvtKeyControl, u"x"},
    };
    const HFrame edit = CreateFocused();
    for (const auto& c : cases) {
        RecorderGetDesktop().isFrench = c.isFrench;
        stage.Do([&] { CtlEditSetText(edit, u"one"); });
        PressKey(c.key, c.control);
        Type(u"x");
        EXPECT_EQ(GetText(edit), c.text) << char(c.key);
    }
    RecorderGetDesktop().isFrench = false;
}

TEST_F(CtlEditTest, UnhandledKeysControlDialog) {
    stage.Do([&] { FrameAddProc(dialog, CtlDefProc); });
    const HFrame first = Create(1, CtlEditProc, CTL_EDIT_SELECT_ON_FOCUS, {0, 0}, {70, 14}, TextEncodePlain(u"old"));
    const HFrame second = Create(2, CtlEditProc, 0, {0, 20}, {70, 14});
    Create(3, CtlBtnProc, CTL_BTN_DEFAULT, {0, 40}, {70, 14});
    Create(4, CtlBtnProc, CTL_BTN_CANCEL, {0, 60}, {70, 14});
    stage.Click(30, 25);
    TakeNotifications();
    PressKey(EvtKeyTab);
    EXPECT_EQ(TakeNotifications(), "2:11 2:8 1:7 ");
    // The first box selects its text when it gets the focus, so n replaces "old".
    Type(u"n");
    EXPECT_EQ(GetText(first), u"n");
    TakeNotifications();
    PressKey(EvtKeyTab, EvtKeyShift);
    stage.Do([&] { EXPECT_TRUE(FrameHasFocus(second)); });
    TakeNotifications();
    for (const u32 heldKey : {EvtKeyEnter, EvtKeyEscape})
        stage.KeyDown(heldKey, true);
    stage.Run();
    EXPECT_EQ(TakeNotifications(), "") << "held keys belong to the previous dialog";
    PressKey(EvtKeyEnter);
    PressKey(EvtKeyEscape);
    // The box reports the key first. As the report isn't handled, Enter then clicks the default
    // button and Escape the cancel button.
    EXPECT_EQ(TakeNotifications(), "2:9 3:6 2:10 4:6 ");
    stage.Do([&] {
        FrameShow(FrameGetChild(dialog, 3), false);
        FrameShow(FrameGetChild(dialog, 3), true);
    });
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeNotifications(), "2:9 ") << "the player hasn't seen the button yet";
    stage.Run(700);
    stage.Do([&] {
        // The procedure added last sees messages first. Returning true ends the handling there, so
        // 2:9 isn't recorded and the default button isn't clicked.
        FrameAddProc(dialog, [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
            const bool isEnter =
                msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<FrameNotify>().code == CTL_EDIT_NOTIFY_ENTER;
            return isEnter ? true : FrameDefaultProc(msg, a, b);
        });
    });
    PressKey(EvtKeyEnter);
    EXPECT_EQ(TakeNotifications(), "") << "the owner has handled the key";
}

static u16string s_labels;                      // the drawn labels; selected ones have a star
// Behaves as an edit box by naming CtlEditProc as its base. Labels are written down on the way and
// still passed on, so the box handles them as usual.
static intptr_t LabelRecorderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = CtlEditProc;
        return 0;
    }
    if (msg.message == CTL_EDIT_LABEL) {
        const auto& label = a.Ref<FrameDrawMsg>();
        s_labels += label.text;
        s_labels += label.words[2].U32() & CTL_LABEL_SELECTED ? u"* " : u" ";
    }
    return FrameDefaultProc(msg, a, b);
}

TEST_F(CtlEditTest, SelectionSplitsTextIntoSelectedAndPlainLabels) {
    const HFrame edit = Create(1, LabelRecorderProc, CTL_EDIT_MULTILINE, {0, 0}, {70, 60});
    // The text wraps after "one two ", so there are two labels even without a selection; the
    // second space after "two" is the separator added by the recorder. From 4 to 10, the selection
    // covers "two " on the first line and "th" on the second, which makes four labels.
    struct { s32 start, end; const char16_t* labels; } cases[] = {
        {0, 0, u"one two  three "},
        {2, 5, u"on e t* wo  three "},
        {4, 10, u"one  two * th* ree "},
        {0, CTL_EDIT_END, u"one two * three* "},
    };
    stage.Do([&] {
        FrameSetFocus(edit);
        CtlEditSetText(edit, u"one two three");
    });
    for (const auto& [start, end, labels] : cases) {
        stage.Do([&] { CtlEditSetSelection(edit, start, end); });
        // Cleared after the selection has changed and before Run draws, so that the log holds the
        // labels of this case.
        s_labels.clear();
        stage.Run();
        EXPECT_EQ(s_labels, labels);
    }
}
