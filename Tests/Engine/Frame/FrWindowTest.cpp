/*
 * Plays through the life of a window with simulated input, and compares both the messages received
 * and what is drawn. WindowProc handles the caption, the close box and the Tab key; the button and
 * the edit box are its children, and the button reports clicks by notifying it. The procedures
 * write to s_log, while GetScene lists rectangles and texts as left, bottom, right, top. Input
 * doesn't update the screen by itself, so stage.Run comes before each look at it. The last test
 * applies a form to one of two windows with the same name.
 */
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Frame/FrTip.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

// A complete window as a player uses it: it is placed by its form, reacts to hovering, clicking and dragging, and gets
// a name from the keyboard.

namespace {

std::string s_log;                          // what has happened since the last call of TakeLog
void Log(const std::string& what) { s_log += (s_log.empty() ? "" : ", ") + what; }
std::string TakeLog() { return std::exchange(s_log, {}); }

// Returns what is on the screen, without viewports and the cursor.
std::vector<std::string> GetScene() {
    std::vector<std::string> lines = GetDrawnLines();
    std::erase_if(lines, [](const std::string& line) { return line[0] == 'v' || line[0] == 'c'; });    // view, cursor
    return lines;
}
using Lines = std::vector<std::string>;

enum : u32 { EDIT_NAME = 1, BUTTON_PLAY = 2 };
constexpr u32 NOTIFY_CLICKED = FRAME_NOTIFY_USER;

intptr_t TipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    // 15 characters of 7 are 105 wide. The tooltip appears with this size, from 300 to 405.
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {105, 14}; break;
    case FRAME_MSG_CONTENT_BUILT:
        FrameAddTextRecord(msg.frame, u"Starts the game", 15, a.Ref<FrameContentMsg>().client, 0, 0);
        break;
    }
    return FrameDefaultProc(msg, a, b);
}

// A button that is darker under the pointer. It is clicked if the mouse button is released inside it.
intptr_t ButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATED: FrameSetTooltip(msg.frame, 0, TipProc, nullptr, 0); break;
    case FRAME_MSG_MOUSE_OVER:
        Log(a ? "button entered" : "button left");
        // Has the content built again, where FrameIsMouseOver then picks the other shade.
        FrameInvalidate(msg.frame);
        break;
    case FRAME_MSG_MOUSE_DOWN: Log("button pressed"); break;
    case FRAME_MSG_MOUSE_UP:
        // The button pressed here also gets the release if the pointer has left it, so only inside
        // tells whether this is a click.
        Log(a.Ref<FrameMouseMsg>().inside ? "button released" : "button released outside");
        if (a.Ref<FrameMouseMsg>().inside)
            FrameNotifyParent(msg.frame, NOTIFY_CLICKED);
        break;
    case FRAME_MSG_FOCUS: Log(a ? "button has the focus" : "button lost the focus"); break;
    case FRAME_MSG_KEY_DOWN:
        if (a.Ref<FrameKeyMsg>().code == EvtKeySpace)
            FrameNotifyParent(msg.frame, NOTIFY_CLICKED);
        break;
    case FRAME_MSG_CONTENT_BUILT: {
        const FrameRect& client = a.Ref<FrameContentMsg>().client;
        FrameDrawPart(msg.frame, 0, 0, client, FrameIsMouseOver(msg.frame) ? 1 : 2, 0);
        FrameAddTextRecord(msg.frame, u"Play", 4, client, FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE, 0);
        break;
    }
    }
    return FrameDrawPartProc(msg, a, b);
}

std::u16string s_name;

intptr_t EditProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_FOCUS: Log(a ? "edit has the focus" : "edit lost the focus"); break;
    case FRAME_MSG_MOUSE_DOWN: FrameSetFocus(msg.frame); break;
    case FRAME_MSG_KEY_DOWN:
        // pop_back on an empty string is undefined, hence the check. Letters are added in
        // FRAME_MSG_CHAR; adding them here too would double them.
        if (a.Ref<FrameKeyMsg>().code == EvtKeyBackspace && !s_name.empty())
            s_name.pop_back();
        FrameInvalidate(msg.frame);
        break;
    case FRAME_MSG_CHAR:
        s_name += char16_t(a.Ref<FrameKeyMsg>().code);
        FrameInvalidate(msg.frame);
        break;
    case FRAME_MSG_CONTENT_BUILT: {
        const FrameRect& client = a.Ref<FrameContentMsg>().client;
        FrameRect text;
        FrameTextOut out{&text};
        // Fills text with the bounds of the name, so it has to come before the caret, which starts
        // at text.right and is 1 wide. "AL" is 14 wide and ends at 184, so the caret covers 184 to
        // 185.
        FrameAddTextRecord(msg.frame, s_name.c_str(), ~0u, client, 0, 0, &out);
        FrameDrawPart(msg.frame, 0, 0, {text.right, text.bottom, text.right + 1, client.top}, FrameCaretLayer, 0);
        return 0;
    }
    }
    return FrameDrawPartProc(msg, a, b);
}

constexpr f32 CAPTION = 20;

// A window with a caption at the top, and a close box at its right end.
intptr_t WindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>().top = CAPTION; return 0;
    case FRAME_MSG_HIT_FRAME: {
        auto& hit = a.Ref<FrameHitTestMsg>();
        // y counts from the bottom, so the caption is the upper 20. In a window of 300 by 200, x
        // 290 and y 190 hit the close box, being at least 280 and 180. A result of 0 stays as it
        // is.
        if (*hit.result && hit.y >= hit.height - CAPTION)
            *hit.result = hit.x >= hit.width - CAPTION ? FRAME_HIT_CLOSE : FRAME_HIT_CAPTION;
        return 0;
    }
    case FRAME_MSG_MOVE_BEGIN: Log("move begins"); break;
    case FRAME_MSG_MOVE_END: Log("move ends"); break;
    case FRAME_MSG_CHILD_NOTIFY:
        if (a.Ref<FrameNotify>().code == NOTIFY_CLICKED)
            Log("window got a click");
        break;
    case FRAME_MSG_CREATED: FrameRegisterHotkey(msg.frame, EvtKeyTab, FRAME_HOTKEY_FIRST); break;
    // The key isn't checked, as Tab is the only hotkey registered here; another one would move the
    // focus too. After the last child, or without a focus, the first child is next.
    case FRAME_MSG_KEY_DOWN: {
        HFrame next = FrameGetFocus() ? FrameGetRelative(msg.frame, FRAME_NEXT, FrameGetFocus()) : 0;
        FrameSetFocus(next ? next : FrameGetRelative(msg.frame, FRAME_FIRST));
        break;
    }
    case FRAME_MSG_DESTROY: Log("window closed"); break;
    }
    return FrameDrawPartProc(msg, a, b);
}

void LoadForms(const std::string& text) {
    // Little-endian UTF-16: the byte order mark, then each character followed by a zero byte. This
    // is right for ASCII only.
    std::string utf16 = "\xFF\xFE";
    for (char c : text)
        utf16 += {c, '\0'};
    const TestFolder folder;
    folder.Write("forms", utf16);
    FrameLoadForms(folder.Path(u"forms").c_str());
}

}  // namespace

TEST(FrWindow, WindowReactsToHoverClickDragAndTyping) {
    Stage stage;
    stage.Do([&] {
        LoadForms("[Story-Form]\r\n"
                  "DefSize = 300, 180\r\n"
                  "EditName = 20, 40, 260, 24, LRT\r\n"
                  "BtnPlay = 100, 130, 100, 30, B\r\n");
        HFrame window = FrameCreate(0, FRAME_STYLE_WINDOW, 0, WindowProc);
        FrameCreate(window, 0, EDIT_NAME, EditProc, {}, u"EditName");
        FrameCreate(window, 0, BUTTON_PLAY, ButtonProc, {}, u"BtnPlay");
        FrameApplyForm(window, u"Story-Form");
        FrameSetRect(window, {100, 100}, {300, 200});
    });
    stage.Run();
    // Forms count y downwards from below the caption, at 300 - 20 = 280, but frames count upwards.
    // The edit box at 40 with height 24 covers 240 down to 216, and the button at 130 with height
    // 30 covers 150 down to 120.
    const std::string windowRect = "100 100 400 300 #FF000000", editRect = "120 216 380 240 #FF000000",
                      buttonRect = "200 120 300 150 #FF000000", buttonLabel = "236 128 264 142 \"Play\"";
    EXPECT_EQ(GetScene(), (Lines{windowRect, editRect, buttonRect, "200 120 300 150 #FF808080", buttonLabel}));

    // Under the pointer, the button becomes darker and shows its tooltip at its upper-right corner.
    stage.Move(250, 135);
    stage.Run();
    EXPECT_EQ(TakeLog(), "button entered");
    EXPECT_EQ(GetScene(), (Lines{windowRect, editRect, buttonRect, "200 120 300 150 #FF202020", buttonLabel,
                                 "300 150 405 164 \"Starts the game\""}));

    // A press that is released elsewhere isn't a click.
    stage.Press();
    stage.Move(500, 500);
    stage.Release();
    stage.Run();
    EXPECT_EQ(TakeLog(), "button pressed, button released outside, button left");
    stage.Run();
    stage.Click(250, 135);
    EXPECT_EQ(TakeLog(), "button entered, button pressed, button released, window got a click");

    // The caption moves the window, but only after the pointer has moved a few pixels.
    stage.Move(150, 290);
    stage.Press();
    stage.Move(153, 290);
    stage.Run();
    EXPECT_EQ(TakeLog(), "button left");
    // The window follows by the whole way since the press, the first 3 pixels included: 50 to the
    // right and 30 down, from 100, 100 to 150, 70.
    stage.Move(200, 260);
    stage.Run();
    EXPECT_EQ(TakeLog(), "move begins");
    stage.Release();
    stage.Run();
    EXPECT_EQ(TakeLog(), "move ends");
    EXPECT_EQ(GetScene()[0], "150 70 450 270 #FF000000");
    EXPECT_EQ(GetScene()[1], "170 186 430 210 #FF000000");

    // A click gives the edit box the focus. It shows the typed text, followed by a blinking caret.
    stage.Click(300, 200);
    EXPECT_EQ(TakeLog(), "edit has the focus");
    for (char16_t key : {u'A', u'L', u'A'}) {
        stage.KeyDown(key);
        stage.Type(key);
        stage.KeyUp(key);
    }
    stage.Key(EvtKeyBackspace);
    stage.Run();
    EXPECT_TRUE(IsDrawn("170 196 184 210 \"AL\""));
    EXPECT_TRUE(IsDrawn("184 196 185 210 #FFFFFFFF"));
    // Long enough for the caret to be off in its blink; the next run shows that.
    stage.Run(510);
    stage.Run();
    EXPECT_FALSE(IsDrawn("184 196 185 210 #FFFFFFFF"));

    // Tab moves the focus to the button, and the space key clicks it.
    stage.Key(EvtKeyTab);
    stage.Key(EvtKeySpace);
    stage.Run();
    EXPECT_EQ(TakeLog(), "edit lost the focus, button has the focus, window got a click");

    // The window's corner is now at 150, 70, so this is x 290, y 190 inside it, on the close box.
    stage.Click(440, 260);
    EXPECT_EQ(TakeLog(), "window closed");
    stage.Run();
    EXPECT_EQ(GetScene(), Lines{});
}

TEST(FrWindow, FormPlacesSecondWindowWithTheSameName) {
    Stage stage;
    HFrame second = 0;
    stage.Do([&] {
        LoadForms("[Twin-Form]\r\n"
                  "DefSize = 1280, 1024\r\n"
                  "Twin = 300, 100, 200, 50, LT\r\n");
        FrameCreate(0, FRAME_STYLE_WINDOW, 1, FrameDrawPartProc, {}, u"Twin");
        second = FrameCreate(0, FRAME_STYLE_WINDOW, 2, FrameDrawPartProc, {}, u"Twin");
        // The name fits both windows, so the last argument says which of them the form places.
        FrameApplyForm(0, u"Twin-Form", second);
    });
    stage.Run();
    // The form gives the distance from the top, the position is the lower edge: 1024 - 100 - 50 =
    // 874.
    stage.Do([&] { EXPECT_EQ(FrameGetGeometry(second).position, (Vec2{300, 874})); });
}
