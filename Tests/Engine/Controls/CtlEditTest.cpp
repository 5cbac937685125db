#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlEdit.h"
#include "Tests/Engine/Controls/ControlTest.h"
#include "Tests/Seed.h"
#include "Tests/Stage/RecorderDesktop.h"

#include <sstream>

using std::u16string;

struct CtlEditTest : ControlTest {
    // A box 10 characters wide at (0, 0) with the focus.
    HFrame Open(u32 style = 0, FrameArg param = {}) {
        const HFrame edit = Create(1, CtlEditProc, style, {0, 0}, {70, 14}, param);
        stage.Do([&] { FrameSetFocus(edit); });
        stage.Run();
        TakeNotifications();
        return edit;
    }
    u16string Text(HFrame edit) {
        u16string text;
        stage.Do([&] { text = CtlEditGetText(edit); });
        return text;
    }
};

TEST_F(CtlEditTest, TypesMovesAndErases) {
    const HFrame edit = Open();
    Type(u"one two");
    EXPECT_EQ(TakeNotifications(), "1:6 1:6 1:6 1:6 1:6 1:6 1:6 ");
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
        Key(step.key, step.modifier);
        Type(step.typed);
        EXPECT_EQ(Text(edit), step.text);
    }
    TakeNotifications();
    Key(EvtKeyBackspace);
    EXPECT_EQ(TakeNotifications(), "") << "nothing changed";
}

TEST_F(CtlEditTest, PairsOfUnitsStayTogether) {
    const HFrame edit = Open();
    Type(u"a\U0001F600b");
    Key(EvtKeyLeft);
    Key(EvtKeyBackspace);
    EXPECT_EQ(Text(edit), u"ab");
    Send(edit, CTL_EDIT_SET_MAX_LENGTH, 3);
    stage.Do([&] { CtlEditSetText(edit, u"a\U0001F600"); });
    EXPECT_EQ(Text(edit), u"a");
    Type(u"\U0001F600");
    EXPECT_EQ(Text(edit), u"a");
    Type(u"b");
    EXPECT_EQ(Text(edit), u"ab");
}

TEST_F(CtlEditTest, InputMethodsWorkOnlyInABoxWithTheFocus) {
    const HFrame edit = Open(CTL_EDIT_INPUT_METHODS);
    EXPECT_TRUE(IsInputMethodOn());
    stage.Do([&] { FrameSetFocus(0); });
    EXPECT_FALSE(IsInputMethodOn());
    stage.Do([&] { FrameSetFocus(edit); });
    EXPECT_TRUE(IsInputMethodOn());
    stage.Do([&] { FrameDestroy(edit); });
    EXPECT_FALSE(IsInputMethodOn()) << "the box is gone";
    EXPECT_FALSE(IsPlainTextTyped());
    for (const u32 style : {0u, CTL_EDIT_INPUT_METHODS | CTL_EDIT_MASKED}) {
        const HFrame plain = Open(style);
        EXPECT_TRUE(IsPlainTextTyped()) << "else newer desktops give it no characters";
        EXPECT_FALSE(IsInputMethodOn());
        stage.Do([&] { FrameDestroy(plain); });
        EXPECT_FALSE(IsPlainTextTyped());
    }
}

TEST_F(CtlEditTest, ThePointerPlacesAndSelects) {
    const HFrame edit = Open();
    stage.Do([&] { CtlEditSetText(edit, u"one two"); });
    stage.Click(4 * 7 + 1, 7);
    Type(u"x");
    EXPECT_EQ(Text(edit), u"one xtwo");
    stage.Move(1, 7);
    stage.Press();
    stage.Run();
    stage.Move(21, 7);
    stage.Run();
    stage.Release();
    stage.Run();
    Type(u"1");
    EXPECT_EQ(Text(edit), u"1 xtwo");
    stage.Press(EvtButtonLeft, true);
    stage.Release();
    stage.Run();
    Type(u"2");
    EXPECT_EQ(Text(edit), u"1 2") << "a double click selects a word";
}

TEST_F(CtlEditTest, KeepsTheCaretInSight) {
    const HFrame edit = Open();
    Type(u"0123456789abcde");
    EXPECT_TRUE(IsDrawn("-36 0 69 14 \"0123456789abcde\"")) << GetDrawing();
    Key(EvtKeyHome);
    EXPECT_TRUE(IsDrawn("0 0 105 14 \"0123456789abcde\"")) << GetDrawing();
    Send(edit, CTL_EDIT_SET_MAX_LENGTH, 4);
    EXPECT_EQ(Text(edit), u"012");
}

TEST_F(CtlEditTest, MasksPasswords) {
    const HFrame edit = Open(CTL_EDIT_MASKED);
    Type(u"abc");
    EXPECT_TRUE(IsDrawn("\"***\""));
    EXPECT_FALSE(IsDrawn("abc"));
    Key(EvtKeyA, EvtKeyControl);
    Key(EvtKeyA + 'X' - 'A', EvtKeyControl);
    EXPECT_EQ(Text(edit), u"abc");
}

TEST_F(CtlEditTest, WritesSeveralLines) {
    const HFrame edit = Create(1, CtlEditProc, CTL_EDIT_MULTILINE, {0, 0}, {70, 60});
    stage.Do([&] { FrameSetFocus(edit); });
    Type(u"one");
    Key(EvtKeyEnter);
    Type(u"two three four");
    EXPECT_EQ(Text(edit), u"one\ntwo three four");
    EXPECT_TRUE(IsDrawn("0 46 21 60 \"one\""));
    EXPECT_TRUE(IsDrawn("\"two three \"")) << GetDrawing();
    Key(EvtKeyUp);
    Key(EvtKeyEnd);
    Type(u"!");
    EXPECT_EQ(Text(edit), u"one\ntwo three! four");
    Key(EvtKeyUp);
    Key(EvtKeyEnd);
    Type(u"!");
    EXPECT_EQ(Text(edit), u"one!\ntwo three! four");
}

// Wherever a line ends, and why: the caret stays in the line that is pressed or moved to.
TEST_F(CtlEditTest, TheCaretKeepsToItsLine) {
    constexpr f32 width = 70, height = 320, row = 16, letter = 7;
    const HFrame edit = Create(1, CtlEditProc, CTL_EDIT_MULTILINE, {0, 0}, {width, height});
    stage.Do([&] { FrameSetFocus(edit); });
    struct Place { s32 line; f32 x; };
    const auto caret = [&] {
        for (u32 blink = 0; blink < 20; ++blink) {
            for (const std::string& line : GetDrawnLines())
                if (f32 left, bottom, right, top; std::istringstream(line) >> left >> bottom >> right >> top)
                    if (right - left <= 1 && line.find('"') == line.npos)
                        return Place{s32((height - top) / row), left};
            stage.Run(100);
        }
        return Place{-1, 0};
    };
    const auto textOf = [&](s32 wanted) {
        std::string text;
        for (const std::string& line : GetDrawnLines())
            if (f32 left, bottom, right, top; std::istringstream(line) >> left >> bottom >> right >> top)
                if (const size_t quote = line.find('"'); quote != line.npos && s32((height - top) / row) == wanted)
                    text = line.substr(quote + 1, line.rfind('"') - quote - 1);
        return text;
    };
    std::mt19937 random(TestSeed());
    for (u32 round = 0; round < 40; ++round) {
        u16string text;
        for (u32 words = 2 + random() % 6; words; --words) {
            text += u16string(1 + random() % 24, u'a' + char16_t(words));
            text += random() % 5 ? u16string(1 + !(random() % 4), u' ') : u"\n";
        }
        stage.Do([&] { CtlEditSetText(edit, text.c_str()); });
        stage.Run();
        const s32 lines = caret().line + 1;
        for (s32 line = 0; line < lines; ++line) {
            const auto check = [&](const char* how, bool isEnd) {
                const Place at = caret();
                const f32 end = letter * f32(textOf(line).find_last_not_of(' ') + 1);
                EXPECT_EQ(at.line, line) << how << " in " << StrToUtf8(text.c_str());
                EXPECT_TRUE(!isEnd || at.x >= end - 1)
                    << how << " in " << StrToUtf8(text.c_str()) << ": " << at.x << " " << end;
            };
            stage.Click(width - 1, height - row * f32(line) - row / 2);
            check("a press", true);
            if (line + 1 < lines) {
                Key(EvtKeyDown);
                EXPECT_EQ(caret().line, line + 1) << "down in " << StrToUtf8(text.c_str());
                Key(EvtKeyUp);
                check("up", false);
            }
            Key(EvtKeyHome);
            check("home", false);
            Key(EvtKeyEnd);
            check("end", true);
        }
    }
}

TEST_F(CtlEditTest, CompletesFromItsList) {
    const HFrame edit = Open();
    const char16_t* const names[] = {u"Anna", u"Andrew", u"Bert"};
    const CtlEditCompletions list{3, names};
    Send(edit, CTL_EDIT_SET_COMPLETIONS, &list);
    Type(u"an");
    EXPECT_EQ(Text(edit), u"anna");
    Key(EvtKeyDown);
    EXPECT_EQ(Text(edit), u"Andrew");
    Key(EvtKeyBackspace);
    EXPECT_EQ(Text(edit), u"An");
}

TEST_F(CtlEditTest, AWholeEntryIsNotCompletedToALongerOne) {
    const HFrame edit = Open();
    const char16_t* const names[] = {u"Ida Leeds", u"Ida Lee"};
    const CtlEditCompletions list{2, names};
    Send(edit, CTL_EDIT_SET_COMPLETIONS, &list);
    Type(u"ida le");
    EXPECT_EQ(Text(edit), u"ida leeds");
    Type(u"e");
    EXPECT_EQ(Text(edit), u"ida lee");
}

TEST_F(CtlEditTest, PastesWordsAsWords) {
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
            Key('V', EvtKeyControl);
            EXPECT_EQ(Text(edit), style ? c.lines : c.line);
            stage.Do([&] { FrameDestroy(edit); });
        }
    }
}

TEST_F(CtlEditTest, ShortcutsAreLettersOfTheUsersLayout) {
    constexpr u32 rightControl = 115;
    struct { bool isFrench; u32 key, control; const char16_t* text; } cases[] = {
        {false, 'A', EvtKeyControl, u"x"}, {false, 'A', rightControl, u"x"}, {true, 'A', EvtKeyControl, u"onex"},
        {true, 'Q', EvtKeyControl, u"x"},
    };
    const HFrame edit = Open();
    for (const auto& c : cases) {
        RecorderGetDesktop().isFrench = c.isFrench;
        stage.Do([&] { CtlEditSetText(edit, u"one"); });
        Key(c.key, c.control);
        Type(u"x");
        EXPECT_EQ(Text(edit), c.text) << char(c.key);
    }
    RecorderGetDesktop().isFrench = false;
}

TEST_F(CtlEditTest, KeysThatTheOwnerLeavesWorkTheDialog) {
    stage.Do([&] { FrameAddProc(dialog, CtlDefProc); });
    const HFrame first = Create(1, CtlEditProc, CTL_EDIT_SELECT_ON_FOCUS, {0, 0}, {70, 14}, ControlTest::Text(u"old"));
    const HFrame second = Create(2, CtlEditProc, 0, {0, 20}, {70, 14});
    Create(3, CtlBtnProc, CTL_BTN_DEFAULT, {0, 40}, {70, 14});
    Create(4, CtlBtnProc, CTL_BTN_CANCEL, {0, 60}, {70, 14});
    stage.Click(30, 25);
    TakeNotifications();
    Key(EvtKeyTab);
    EXPECT_EQ(TakeNotifications(), "2:11 2:8 1:7 ");
    Type(u"n");
    EXPECT_EQ(Text(first), u"n");
    TakeNotifications();
    Key(EvtKeyTab, EvtKeyShift);
    stage.Do([&] { EXPECT_TRUE(FrameHasFocus(second)); });
    TakeNotifications();
    Key(EvtKeyEnter);
    Key(EvtKeyEscape);
    EXPECT_EQ(TakeNotifications(), "2:9 3:6 2:10 4:6 ");
}

static u16string s_labels;                      // each with a star where it is selected
static intptr_t LabelSkin(const FrameMsg& msg, FrameArg a, FrameArg b) {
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

TEST_F(CtlEditTest, SelectedTextHasALookOfItsOwn) {
    const HFrame edit = Create(1, LabelSkin, CTL_EDIT_MULTILINE, {0, 0}, {70, 60});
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
        s_labels.clear();
        stage.Run();
        EXPECT_EQ(s_labels, labels);
    }
}
