/*
 * Runs dialogs with scripted input and checks their results and the events they report, and saves
 * images of some. DialogScript::Run sets a timer on the dialog, and each tick runs one step, which
 * sends keys, text or clicks to a window or calls the dialog functions. Other events become lines
 * of text that a test can compare after the run. A tick that finds no step left ends the dialog.
 * Message boxes take no callback, so their test drives them with the timer of a second window.
 * Each test creates its WindowRecorder before it opens a window.
 */
#include "Host/HostDialog.h"
#include "Host/HostIcon.h"
#include "Host/HostInput.h"
#include "Tests/Host/WindowRecorder.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

namespace {

using Kind = HostControlKind;
using Step = std::function<void(HostDialog*)>;

// Returns a step instead of pressing the key at once, because the dialog doesn't exist yet when
// the script is built. The modifier encloses the key: PressKey('V', HostVkCtrl) sends Ctrl down, V
// down, V up, Ctrl up. A modifier of 0 means none.
Step PressKey(u32 key, u32 modifier = 0) {
    return [=](HostDialog* dialog) {
        HostWindow* window = HostTestDialogWindow(dialog);
        if (modifier)
            HostTestKey(window, modifier, true);
        HostTestKey(window, key, true);
        HostTestKey(window, key, false);
        if (modifier)
            HostTestKey(window, modifier, false);
    };
}

// Sends FocusIn before the text, so a script can type without a focus step of its own. The step
// keeps only the pointer, so the text must live until the step has run, as string literals do.
Step TypeText(const char* text) {
    return [=](HostDialog* dialog) {
        HostTestWindow(HostTestDialogWindow(dialog), HostTestEvent::FocusIn);
        HostTestText(HostTestDialogWindow(dialog), text);
    };
}

// The position is in pixels of the window, while controls are laid out in dialog units. That is
// why a button at y 90 to 104 in a dialog 110 units high can be clicked at y 155.
void Click(HostDialog* dialog, s32 x, s32 y) {
    HostTestButton(HostTestDialogWindow(dialog), x, y, 0, true);
    HostTestButton(HostTestDialogWindow(dialog), x, y, 0, false);
}

// Does nothing, so that the dialog draws before the next step.
void WaitForDrawing(HostDialog*) {}

// Saves the last drawn image of the dialog. Dialogs only draw when no messages are waiting, so call this in the
// step after the change.
void SaveDialogImage(const char* name, HostDialog* dialog) {
    HostTestImage image = HostTestPixels(HostTestDialogWindow(dialog));
    SaveImage(name, image.width, image.height, image.pixels.data());
}

// Runs a dialog and carries out the steps. Each begins when all messages of the previous one have been handled.
struct DialogScript {
    // Must differ from the ids of the controls and from -1, which HostDialogRun returns without a
    // display.
    static constexpr s32 ALL_STEPS_DONE = 7;          // the result if no step has closed the dialog

    std::vector<Step>        steps;
    std::vector<std::string> events;                  // without timers
    // Run doesn't reset this, so a script object is good for one run.
    size_t                   nextStep = 0;

    // Returns only after the dialog has closed. The controls are taken by value, so the array that
    // HostDialogRun gets a pointer to lives as long as the dialog.
    s32 Run(std::vector<HostControl> controls, s32 width, s32 height, u32 points = 8,
            const char16_t* title = u"Tolvane") {
        // The timer must be set from this hook, because HostDialogRun blocks and gives the caller
        // no other chance to reach the dialog.
        HostTestOnDialog([](HostDialog* dialog) { HostDialogSetTimer(dialog, 5); });
        s32 result =
            HostDialogRun({title, width, height, points, false, controls.data(), u32(controls.size()), OnEvent, this});
        // The hook isn't tied to one dialog, so it would also set a timer on the next one.
        HostTestOnDialog(nullptr);
        return result;
    }

    // Static, because the dialog takes a plain function pointer. The script comes back through the
    // user pointer that Run passed.
    static void OnEvent(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* user) {
        auto* script = static_cast<DialogScript*>(user);
        // One tick runs one step, and nextStep is raised before the step is called, so a tick that
        // arrives during a step would start the next one and not repeat it. Two steps take three
        // ticks: the third ends the dialog, after the effects of the second have been recorded.
        if (event == HostDialogEvent::Timer) {
            if (script->nextStep < script->steps.size())
                script->steps[script->nextStep++](dialog);
            else
                HostDialogEnd(dialog, ALL_STEPS_DONE);
            return;
        }
        // Recorded before the tree is filled, so events caused by the new items would follow the
        // "expand" line.
        script->RecordEvent(event, a, b);
        const u32 tree = a, item = b;
        // Item ids count up from 1 in the order of adding, so item 1 is the first folder that a
        // test adds. With two folders at the top the new items get the ids 3 to 5, with one folder
        // 2 to 4.
        if (event == HostDialogEvent::TreeExpand && item == 1)
            for (const char16_t* name : {u"Documents", u"Games", u"Pictures"})
                HostTreeAdd(dialog, tree, item, name, nullptr, true);
    }

    // Writes the name of the event and its numbers, such as "select 104 1" for item 1 of tree 104.
    // A second number of 0 is left out, so a command of control 13 becomes "command 13".
    void RecordEvent(HostDialogEvent event, u32 a, u32 b) {
        // Indexed by the value of the event, so the order must match HostDialogEvent.
        static constexpr const char* names[] = {"open",   "command", "close",  "timer",
                                                "posted", "expand",  "select", "destroy"};
        std::string line = names[u32(event)];
        if (event != HostDialogEvent::Open && event != HostDialogEvent::Close && event != HostDialogEvent::Destroy)
            line += ' ' + std::to_string(a);
        events.push_back(line + (b ? ' ' + std::to_string(b) : ""));
    }
};

}  // namespace

TEST(HostDialog, ShowsCrashReport) {
    WindowRecorder recorder("dummy");
    const char16_t* report =
        u"*--> Crash <--*\r\nAssertion: index < m_count\r\nFile: Base/rtl/Array.h(112)\r\n"
        u"Program: Tv, build 4711\r\n\r\n*--> Stack <--*\r\n0000000000412a10 ArrayGet\r\n"
        u"0000000000411f02 GcItemFind\r\n00000000004090e4 UiInventoryShow\r\n0000000000401b7c main\r\n";
    // The names after REPORT continue its number: NOTES is 1004, INCLUDE_ADDRESS 1005 and
    // SHOW_DETAILS 1006.
    enum : u32 { SEND = 1, DO_NOT_SEND = 2, REPORT = 1003, NOTES, INCLUDE_ADDRESS, SHOW_DETAILS };
    // Created before the dialog and destroyed after Run has returned, because the report box uses
    // it until the dialog is gone.
    HostFont* monospaced = HostFontCreate("Courier New", 12, false, false);
    // The four numbers are x, y, width and height. An & marks the letter that works with Alt; on a
    // text it leads to the control that follows, so the order of the list matters.
    std::vector<HostControl> controls = {
        {Kind::Text, 1000, 10, 3, 399, 24,
         u"A serious error has occurred that prevents the program from continuing to run; however, your help can help "
         u"prevent this error from occurring in the future by reporting the error. Please press the send button to "
         u"report this error.", false},
        {Kind::Text, 1001, 10, 30, 399, 16,
         u"Your assistance in tracking this error is greatly appreciated, and your email address will not be used for "
         u"any purpose other than in relation to this error report.", false},
        {Kind::Button, SHOW_DETAILS, 10, 49, 66, 14, u"Sho&w details >>", false},
        {Kind::DefaultButton, SEND, 212, 49, 120, 14, u"&Send report", false},
        {Kind::Button, DO_NOT_SEND, 339, 49, 70, 14, u"Don't send", false},
        {Kind::CheckBox, INCLUDE_ADDRESS, 212, 64, 185, 10, u"&Include email reply address", false},
        {Kind::Text, 1002, 10, 73, 399, 8,
         u"&Please enter any notes you think might be helpful to solving this problem.", false},
        {Kind::EditLines, NOTES, 10, 84, 399, 33, u"I opened the inventory and", false},
        {Kind::ReadLines, REPORT, 10, 121, 399, 126, report, true}};
    DialogScript script;
    // Changes and images alternate, since an image taken in the step of a change would still show
    // the old state.
    script.steps = {[](HostDialog* dialog) {
                        HostDialogSetTicked(dialog, INCLUDE_ADDRESS, true);
                        HostDialogSetFocus(dialog, NOTES);
                    },
                    [](HostDialog* dialog) { SaveDialogImage("dialog-crash", dialog); },
                    [monospaced](HostDialog* dialog) {
                        HostDialogSetFont(dialog, REPORT, monospaced);
                        // The report starts at y 121 of a dialog 122 units high, so nearly all of
                        // it lies below the edge until the dialog has grown.
                        HostDialogGrow(dialog, 106);
                        HostDialogSetState(dialog, SHOW_DETAILS, false, false);
                        HostDialogSetState(dialog, REPORT, true, true);
                    },
                    [](HostDialog* dialog) { SaveDialogImage("dialog-crash-details", dialog); }};
    // Any other result would mean that the dialog closed before the last image was saved.
    EXPECT_EQ(script.Run(controls, 420, 122), DialogScript::ALL_STEPS_DONE);
    HostFontDestroy(monospaced);
}

TEST(HostDialog, KeysExpandAndSelectFolders) {
    WindowRecorder recorder("dummy");
    std::vector<HostControl> controls = {
        {Kind::Text, 101, 6, 6, 244, 8, u"Install Tolvane into this folder:", false},
        {Kind::Edit, 103, 6, 17, 244, 14, u"/home/player/.local/opt/Tolvane", false},
        {Kind::Text, 102, 6, 36, 244, 8, u"Or choose another place:", false},
        {Kind::Tree, 104, 6, 47, 244, 127, u"", false},
        {Kind::DefaultButton, 1, 257, 4, 50, 14, u"OK", false},
        {Kind::Button, 2, 257, 22, 50, 14, u"Cancel", false}};
    DialogScript script;
    script.steps = {[](HostDialog* dialog) {
                        // Parent 0 puts an item at the top level. "Home" becomes item 1 and "File
                        // system" item 2.
                        HostTreeAdd(dialog, 104, 0, u"Home", nullptr, true);
                        HostTreeAdd(dialog, 104, 0, u"File system", nullptr, true);
                        HostDialogSetFocus(dialog, 104);
                        HostWindow* window = HostTestDialogWindow(dialog);
                        // Down selects "Home" (1), Right expands it and so adds items 3 to 5, and
                        // the next two Downs select "Documents" (3) and "Games" (4). "File system"
                        // (2) isn't reached, because the content of "Home" is listed before it.
                        for (u32 key : {HostVkDown, HostVkRight, HostVkDown, HostVkDown})
                            HostTestKey(window, key, true);
                    },
                    [](HostDialog* dialog) { SaveDialogImage("dialog-folder", dialog); }};
    script.Run(controls, 313, 178);
    // There is no "close", because HostDialogEnd leads straight to "destroy".
    EXPECT_THAT(script.events, testing::ElementsAre("open", "select 104 1", "expand 104 1", "select 104 3",
                                                    "select 104 4", "destroy"));
}

TEST(HostDialog, ShowsNetworkDiagnostics) {
    WindowRecorder recorder("dummy");
    std::vector<HostControl> controls = {{Kind::DefaultButton, 2, 70, 80, 50, 12, u"&Cancel", false}};
    static constexpr struct { const char16_t *name, *state; } rows[] = {
        {u"Adapters", u"Done"}, {u"Connections", u"Done"}, {u"Address", u"Testing"},
        {u"Game servers", u""}, {u"Route", u""},           {u"Hardware", u""}};
    // Each row has two texts at the same height, 10 units below the row before. The six rows start
    // at y 10 to 60 and so end above the button at y 80.
    for (u32 i = 0; i < std::size(rows); ++i) {
        controls.push_back({Kind::Text, 2000 + i, 10, 10 + 10 * s32(i), 130, 8, rows[i].name, false});
        controls.push_back({Kind::Text, 3000 + i, 140, 10 + 10 * s32(i), 170, 8, rows[i].state, false});
    }
    DialogScript script;
    // The first step only lets the dialog draw, so that there is an image to save in the second.
    script.steps = {WaitForDrawing, [](HostDialog* dialog) { SaveDialogImage("dialog-diagnostic", dialog); }};
    EXPECT_EQ(script.Run(controls, 190, 100, 11), DialogScript::ALL_STEPS_DONE);
    SaveImage("icon", HostIconSize, HostIconSize, HostIconPixels());
}

TEST(HostDialog, MessageBoxesReturnTheAnswer) {
    WindowRecorder recorder("dummy");
    const char16_t* error =
        u"The disk is full. Tolvane needs 3,600 MB of free space to install, and only 1,204 MB are free in\n"
        u"/home/player/.local/opt.\n\nFree some space & try again.";
    // Escape answers 2 if the box has a Cancel button, but 1 if OK is the only one. Enter answers
    // 1.
    struct { const char* name; const char16_t* text; bool isError, hasCancel; u32 key, answer; } cases[] = {
        {"box-plain", u"The game has been installed.", false, false, HostVkEscape, 1},
        {"box-error", error, true, true, HostVkEscape, 2},
        {"box-ok", u"Continue?", false, true, HostVkEnter, 1}};
    for (const auto& c : cases) {
        HostDialog* box = nullptr;
        // The hook only notes which dialog the box is, as HostMessageBox doesn't return it.
        HostTestOnDialog([&](HostDialog* dialog) { box = dialog; });
        // The timer belongs to another window, because the box has its own procedure.
        u32 tickCount = 0;
        // Two ticks pass without action to give the box time to draw, the third saves the image,
        // and each later one presses the key until the box has closed.
        std::function<void()> onTick = [&] {
            ++tickCount;
            if (tickCount == 3)
                SaveDialogImage(c.name, box);
            else if (tickCount > 3)
                HostTestKey(HostTestDialogWindow(box), c.key, true);
        };
        // Captures nothing, so that it converts to a function pointer. It reaches onTick through
        // the user pointer.
        const HostWindowProc proc = [](const HostMessage& message, void* user) {
            if (message.kind == HostMsgTimer)
                (*static_cast<std::function<void()>*>(user))();
            return false;
        };
        // Must exist before the box opens, because HostMessageBox blocks. Its timer messages are
        // handled while the box waits for an answer.
        HostWindow* timerWindow = HostWindowCreate({"Timer", u"", {0, 0, 10, 10}, 0, proc, &onTick});
        HostWindowSetTimer(timerWindow, 5);
        EXPECT_EQ(HostMessageBox(c.text, u"Tolvane", c.isError, c.hasCancel), c.answer);
        // Destroyed inside the loop, because its timer calls onTick, which ends with this pass.
        HostWindowDestroy(timerWindow);
    }
    // The last hook refers to the variable box of a pass that is over, so it must not run again.
    HostTestOnDialog(nullptr);
}

TEST(HostDialog, ClickSetsTheCaretInTextThatIsNotDrawnYet) {
    WindowRecorder recorder("dummy");
    DialogScript script;
    // Outside the steps, because the last step fills it and the test reads it after the run.
    char16_t text[64];
    script.steps = {WaitForDrawing,                         // of the long text
                    [](HostDialog* dialog) {
                        // The change, the click and the typing share one step, so nothing is drawn
                        // between them. The click lies far to the right of "ab", so the caret must
                        // go behind the "b". A position measured in the long text, which is still
                        // on the screen, would be wrong.
                        HostDialogSetText(dialog, 11, u"ab");
                        Click(dialog, 140, 35);
                        HostTestText(HostTestDialogWindow(dialog), "c");
                    },
                    [&](HostDialog* dialog) { HostDialogGetText(dialog, 11, text, 64); }};
    EXPECT_EQ(script.Run({{Kind::Edit, 11, 4, 16, 100, 14, u"a much longer text", false}}, 200, 110),
              DialogScript::ALL_STEPS_DONE);
    EXPECT_EQ(std::u16string(text), u"abc");
}

TEST(HostDialog, HandlesKeysAndClicks) {
    WindowRecorder recorder("dummy");
    enum : u32 { OK = 1, CANCEL = 2, NAME = 11, NOTES = 12, TICK = 13 };
    std::vector<HostControl> controls = {
        {Kind::Text, 10, 4, 4, 100, 8, u"&Name:", false},
        {Kind::Edit, NAME, 4, 16, 100, 14, u"", false},
        {Kind::EditLines, NOTES, 4, 32, 100, 40, u"", false},
        {Kind::CheckBox, TICK, 4, 76, 100, 10, u"&Tick", false},
        {Kind::DefaultButton, OK, 4, 90, 40, 14, u"OK", false},
        {Kind::Button, CANCEL, 50, 90, 40, 14, u"Cancel", false}};
    std::u16string name, notes;
    DialogScript script;
    script.steps = {
        // In the name, cut the last two characters and paste them at the start.
                    PressKey('N', HostVkAlt), TypeText("Anna B\u00e4r"), PressKey(HostVkLeft, HostVkShift),
                    PressKey(HostVkLeft, HostVkShift), PressKey('X', HostVkCtrl), PressKey(HostVkHome),
                    PressKey('V', HostVkCtrl),
        // In the notes, delete a letter and a surrogate pair.
                    PressKey(HostVkTab), TypeText("first"), PressKey(HostVkEnter), TypeText("\U0001F600x"),
                    PressKey(HostVkBackspace), PressKey(HostVkBackspace), TypeText("second"),
        // Tick and untick the box, press the default button, and cancel.
        PressKey('T', HostVkAlt), PressKey(HostVkTab), PressKey(HostVkSpace), PressKey(HostVkTab),
        PressKey(HostVkEnter), PressKey(HostVkEscape),
        [&](HostDialog* dialog) {
            char16_t text[64];
            // The length counts characters without the final zero.
            EXPECT_EQ(HostDialogGetText(dialog, NAME, text, 64), 8u);
            name = text;
            HostDialogGetText(dialog, NOTES, text, 64);
            notes = text;
            EXPECT_FALSE(HostDialogGetTicked(dialog, TICK));
            Click(dialog, 80, 155);                         // "Cancel"
            HostWindow* window = HostTestDialogWindow(dialog);
            HostTestButton(window, 80, 155, 0, true);
            HostTestButton(window, 300, 10, 0, false);      // released next to it: no click
            // Only reported as "close". The callback doesn't end the dialog, so the last step
            // still runs.
            HostTestWindow(window, HostTestEvent::Close);
        },
        [](HostDialog* dialog) { HostDialogPost(dialog, 5, 6); }};
    EXPECT_EQ(script.Run(controls, 200, 110), DialogScript::ALL_STEPS_DONE);
    EXPECT_EQ(name, u"\u00e4rAnna B");
    EXPECT_EQ(notes, u"first\r\nsecond");
    // The two lines "command 13" come from Alt+T and Space, "command 1" from Enter, and the two
    // lines "command 2" from Escape and the one full click on "Cancel".
    EXPECT_THAT(script.events, testing::ElementsAre("open", "command 13", "command 13", "command 1", "command 2",
                                                    "command 2", "close", "posted 5 6", "destroy"));
}

TEST(HostDialog, ReceivesKeysSentToGameWindowAfterFirstFocus) {
    WindowRecorder recorder("dummy");
    HostWindow* game = recorder.Open("Game");
    const auto pressEscape = [game](HostDialog*) { HostTestKey(game, HostVkEscape, true); };
    DialogScript script;
    // The same key is sent to the game twice. Only the second press may reach the dialog, because
    // the dialog has had the focus by then, even though the game has it again.
    script.steps = {pressEscape,                            // meant for the game: the dialog didn't have the focus yet
                    [](HostDialog* dialog) { HostTestWindow(HostTestDialogWindow(dialog), HostTestEvent::FocusIn); },
                    [game](HostDialog*) { HostTestWindow(game, HostTestEvent::FocusIn); }, pressEscape};
    script.Run({{Kind::DefaultButton, 1, 4, 4, 40, 14, u"OK", false}}, 200, 110);
    // One "command 2" for two presses. Escape reports 2 although this dialog has no control with
    // that id.
    EXPECT_THAT(script.events, testing::ElementsAre("open", "command 2", "destroy"));
}

TEST(HostDialog, CaretStaysOnItsLineWhereTextWraps) {
    WindowRecorder recorder("dummy");
    DialogScript script;
    char16_t text[64];
    // The place after the space is both the end of the first line and the start of the second. Up
    // from the end of the longer second line must stop before the space, so "!" lands there. Down,
    // Home, Up and End lead back to the end of the first line, and "?" follows the "!".
    script.steps = {TypeText("nnnnnnn nnnnnnnnnnnnnnn"), WaitForDrawing,     // wraps after the space
                    PressKey(HostVkUp), TypeText("!"),
                    PressKey(HostVkDown), PressKey(HostVkHome), PressKey(HostVkUp), PressKey(HostVkEnd), TypeText("?"),
                    [&](HostDialog* dialog) { HostDialogGetText(dialog, 12, text, 64); }};
    EXPECT_EQ(script.Run({{Kind::EditLines, 12, 4, 4, 100, 40, u"", false}}, 200, 110), DialogScript::ALL_STEPS_DONE);
    EXPECT_EQ(std::u16string(text), u"nnnnnnn!? nnnnnnnnnnnnnnn");
}

TEST(HostDialog, CollapsingAFolderSelectsItInsteadOfItsContent) {
    WindowRecorder recorder("dummy");
    DialogScript script;
    script.steps = {[](HostDialog* dialog) {
                        HostTreeAdd(dialog, 104, 0, u"Home", nullptr, true);
                        // The tree is the only control, so the keys reach it without
                        // HostDialogSetFocus. They select "Home" (1), expand it and select
                        // "Documents" (2).
                        for (u32 key : {HostVkDown, HostVkRight, HostVkDown})
                            HostTestKey(HostTestDialogWindow(dialog), key, true);
                    },
                    [](HostDialog* dialog) { Click(dialog, 16, 14); },       // the triangle next to "Home"
                    WaitForDrawing};
    script.Run({{Kind::Tree, 104, 4, 4, 100, 60, u"", false}}, 200, 110);
    // The last "select 104 1" comes from the click: item 2 is hidden by then, so the selection
    // moves to its folder.
    EXPECT_THAT(script.events, testing::ElementsAre("open", "select 104 1", "expand 104 1", "select 104 2",
                                                    "select 104 1", "destroy"));
}

TEST(HostDialog, TouchpadsScrollInFractionsOfANotch) {
    WindowRecorder recorder("dummy");
    DialogScript script;
    script.steps = {[](HostDialog* dialog) {
                        for (u32 i = 0; i < 20; ++i)
                            HostTreeAdd(dialog, 104, 0, u"Folder", nullptr, false);
                        // Ten times a tenth of a notch makes one notch, which is three rows, so
                        // item 4 becomes the first visible row. If each fraction were rounded to
                        // whole rows by itself, the list would stay at item 1.
                        for (u32 i = 0; i < 10; ++i)
                            HostTestWheel(HostTestDialogWindow(dialog), -0.1f);
                    },
                    [](HostDialog* dialog) { Click(dialog, 60, 14); },       // the first visible row
                    WaitForDrawing};
    script.Run({{Kind::Tree, 104, 4, 4, 100, 60, u"", false}}, 200, 110);
    EXPECT_THAT(script.events, testing::Contains("select 104 4")) << "three rows per notch";
}

TEST(HostDialog, PrintsMessagesWithoutADisplay) {
    WindowRecorder recorder("none");
    // An empty description is enough, because the call fails before it needs controls or a
    // callback.
    EXPECT_EQ(HostDialogRun({u"", 10, 10, 8, false, nullptr, 0, nullptr, nullptr}), -1);
    testing::internal::CaptureStderr();
    // Without a display the box prints its text without the title and answers 1, even if it has a
    // Cancel button.
    EXPECT_EQ(HostMessageBox(u"Something happened", u"Tolvane", true, true), 1u);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Something happened\n");
    EXPECT_FALSE(HostDisplayPresent());
}
