#include "Host/HostDialog.h"
#include "Host/HostIcon.h"
#include "Host/HostInput.h"
#include "Tests/Host/WindowRecorder.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

namespace {

using Kind = HostControlKind;

void Save(const char* name, HostDialog* dialog) {
    // The dialog draws when nothing waits, so the picture is taken by a message that comes after the first ones.
    HostTestImage picture = HostTestPixels(HostTestDialogWindow(dialog));
    SaveImage(name, picture.width, picture.height, picture.pixels.data());
}

// Runs a dialog whose steps are played one after the other, each when all messages before it were dealt with.
struct Play {
    std::vector<std::function<void(HostDialog*)>> steps;
    std::vector<std::string> events;
    size_t next = 0;

    s32 Run(std::vector<HostControl> controls, s32 width, s32 height, u32 points = 8,
            const char16_t* title = u"Tolvane") {
        HostTestOnDialog([](HostDialog* dialog) { HostDialogSetTimer(dialog, 5); });
        s32 result =
            HostDialogRun({title, width, height, points, false, controls.data(), u32(controls.size()), OnEvent, this});
        HostTestOnDialog(nullptr);
        return result;
    }

    static void OnEvent(HostDialog* dialog, HostDialogEvent event, u32 a, u32 b, void* user) {
        auto* play = static_cast<Play*>(user);
        static constexpr const char* names[] = {"open",   "command", "close",  "timer",
                                                "posted", "expand",  "select", "destroy"};
        if (event != HostDialogEvent::Timer) {
            std::string line = names[u32(event)];
            if (event != HostDialogEvent::Open && event != HostDialogEvent::Close && event != HostDialogEvent::Destroy)
                line += ' ' + std::to_string(a);
            play->events.push_back(line + (b ? ' ' + std::to_string(b) : ""));
        } else if (play->next < play->steps.size()) {
            play->steps[play->next++](dialog);
        } else {
            HostDialogEnd(dialog, 7);
        }
        if (event == HostDialogEvent::TreeExpand && b == 1)
            for (const char16_t* name : {u"Documents", u"Games", u"Pictures"})
                HostTreeAdd(dialog, a, b, name, nullptr, true);
    }
};

}  // namespace

TEST(HostDialog, LooksAsItShould) {
    WindowRecorder recorder("dummy");
    const char16_t* report =
        u"*--> Crash <--*\r\nAssertion: index < m_count\r\nFile: Base/rtl/Array.h(112)\r\n"
        u"Program: Tv, build 4711\r\n\r\n*--> Stack <--*\r\n0000000000412a10 ArrayGet\r\n"
        u"0000000000411f02 GcItemFind\r\n00000000004090e4 UiInventoryShow\r\n0000000000401b7c main\r\n";
    HostFont* fixed = HostFontCreate("Courier New", 12, false, false);
    std::vector<HostControl> crash = {
        {Kind::Text, 1000, 10, 3, 399, 24,
         u"A serious error has occurred that prevents the program from continuing to run; however, your help can help prevent this "
         u"error from occurring in the future by reporting the error. Please press the send button to report this error.", false},
        {Kind::Text, 1001, 10, 30, 399, 16,
         u"Your assistance in tracking this error is greatly appreciated, and your email address will not be used for any purpose "
         u"other than in relation to this error report.", false},
        {Kind::Button, 1006, 10, 49, 66, 14, u"Sho&w details >>", false},
        {Kind::DefaultButton, 1, 212, 49, 120, 14, u"&Send report", false},
        {Kind::Button, 2, 339, 49, 70, 14, u"Don't send", false},
        {Kind::CheckBox, 1005, 212, 64, 185, 10, u"&Include email reply address", false},
        {Kind::Text, 1002, 10, 73, 399, 8, u"&Please enter any notes you think might be helpful to solving this problem.", false},
        {Kind::EditLines, 1004, 10, 84, 399, 33, u"I opened the inventory and", false},
        {Kind::ReadLines, 1003, 10, 121, 399, 126, report, true}};
    Play play;
    play.steps = {[](HostDialog* dialog) {
                      HostDialogSetTicked(dialog, 1005, true);
                      HostDialogSetFocus(dialog, 1004);
                  },
                  [](HostDialog* dialog) { Save("dialog-crash", dialog); },
                  [fixed](HostDialog* dialog) {
                      HostDialogSetFont(dialog, 1003, fixed);
                      HostDialogGrow(dialog, 106);
                      HostDialogSetState(dialog, 1006, false, false);
                      HostDialogSetState(dialog, 1003, true, true);
                  },
                  [](HostDialog* dialog) { Save("dialog-crash-details", dialog); }};
    EXPECT_EQ(play.Run(crash, 420, 122), 7);
    HostFontDestroy(fixed);

    std::vector<HostControl> folder = {
        {Kind::Text, 101, 6, 6, 244, 8, u"Install Tolvane into this folder:", false},
        {Kind::Edit, 103, 6, 17, 244, 14, u"/home/player/.local/opt/Tolvane", false},
        {Kind::Text, 102, 6, 36, 244, 8, u"Or choose another place:", false},
        {Kind::Tree, 104, 6, 47, 244, 127, u"", false},
        {Kind::DefaultButton, 1, 257, 4, 50, 14, u"OK", false},
        {Kind::Button, 2, 257, 22, 50, 14, u"Cancel", false}};
    Play choose;
    choose.steps = {[](HostDialog* dialog) {
                        HostTreeAdd(dialog, 104, 0, u"Home", nullptr, true);
                        HostTreeAdd(dialog, 104, 0, u"File system", nullptr, true);
                        HostDialogSetFocus(dialog, 104);
                        HostWindow* window = HostTestDialogWindow(dialog);
                        for (u32 key : {HostVkDown, HostVkRight, HostVkDown, HostVkDown})
                            HostTestKey(window, key, true);
                    },
                    [](HostDialog* dialog) { Save("dialog-folder", dialog); }};
    choose.Run(folder, 313, 178);
    EXPECT_THAT(choose.events, testing::ElementsAre("open", "select 104 1", "expand 104 1", "select 104 3",
                                                    "select 104 4", "destroy"));

    std::vector<HostControl> tests = {{Kind::DefaultButton, 2, 70, 80, 50, 12, u"&Cancel", false}};
    static const char16_t* const kRows[] = {u"Adapters",     u"Connections", u"Address",
                                            u"Game servers", u"Route",       u"Hardware"};
    static const char16_t* const kStates[] = {u"Done", u"Done", u"Testing", u"", u"", u""};
    for (u32 i = 0; i < 6; ++i) {
        tests.push_back({Kind::Text, 2000 + i, 10, 10 + 10 * s32(i), 130, 8, kRows[i], false});
        tests.push_back({Kind::Text, 3000 + i, 140, 10 + 10 * s32(i), 170, 8, kStates[i], false});
    }
    Play diagnose;
    diagnose.steps = {[](HostDialog*) {}, [](HostDialog* dialog) { Save("dialog-diagnostic", dialog); }};
    diagnose.Run(tests, 190, 100, 11);
    SaveImage("icon", HostIconSize, HostIconSize, HostIconPixels());
}

TEST(HostDialog, MessageBoxes) {
    WindowRecorder recorder("dummy");
    struct { const char* name; const char16_t* text; bool error, cancel; u32 key, answer; } cases[] = {
        {"box-plain", u"The game has been installed.", false, false, HostVkEscape, 1},
        {"box-error", u"The disk is full. Tolvane needs 3,600 MB of free space to install, and only 1,204 MB are free in\n"
                      u"/home/player/.local/opt.\n\nFree some space & try again.", true, true, HostVkEscape, 2},
        {"box-ok", u"Continue?", false, true, HostVkEnter, 1}};
    for (const auto& c : cases) {
        HostDialog* open = nullptr;
        HostTestOnDialog([&](HostDialog* dialog) { open = dialog; });
        u32 step = 0;
        std::function<void()> tick = [&] {
            if (step++ == 2)
                Save(c.name, open);
            else if (step > 3)
                HostTestKey(HostTestDialogWindow(open), c.key, true);
        };
        HostWindow* clock = HostWindowCreate({"Clock", u"", {0, 0, 10, 10}, 0, [](const HostMessage& message, void* user) {
            if (message.kind == HostMsgTimer)
                (*static_cast<std::function<void()>*>(user))();
            return false;
        }, &tick});
        HostWindowSetTimer(clock, 5);
        EXPECT_EQ(HostMessageBox(c.text, u"Tolvane", c.error, c.cancel), c.answer);
        HostWindowDestroy(clock);
    }
    HostTestOnDialog(nullptr);
}

TEST(HostDialog, ANewTextTakesAClickBeforeItIsDrawn) {
    WindowRecorder recorder("dummy");
    Play play;
    char16_t text[64];
    play.steps = {[](HostDialog*) {},                       // the long text is drawn
                  [](HostDialog* dialog) {
                      HostDialogSetText(dialog, 11, u"ab");
                      HostTestButton(HostTestDialogWindow(dialog), 140, 35, 0, true);
                      HostTestButton(HostTestDialogWindow(dialog), 140, 35, 0, false);
                      HostTestText(HostTestDialogWindow(dialog), "c");
                  },
                  [&](HostDialog* dialog) { HostDialogGetText(dialog, 11, text, 64); }};
    EXPECT_EQ(play.Run({{Kind::Edit, 11, 4, 16, 100, 14, u"a much longer text", false}}, 200, 110), 7);
    EXPECT_EQ(std::u16string(text), u"abc");
}

TEST(HostDialog, KeysAndClicks) {
    WindowRecorder recorder("dummy");
    std::vector<HostControl> controls = {
        {Kind::Text, 10, 4, 4, 100, 8, u"&Name:", false},   {Kind::Edit, 11, 4, 16, 100, 14, u"", false},
        {Kind::EditLines, 12, 4, 32, 100, 40, u"", false},  {Kind::CheckBox, 13, 4, 76, 100, 10, u"&Tick", false},
        {Kind::DefaultButton, 1, 4, 90, 40, 14, u"OK", false}, {Kind::Button, 2, 50, 90, 40, 14, u"Cancel", false}};
    auto press = [](u32 key, u32 held = 0) {
        return [=](HostDialog* dialog) {
            HostWindow* window = HostTestDialogWindow(dialog);
            if (held)
                HostTestKey(window, held, true);
            HostTestKey(window, key, true);
            HostTestKey(window, key, false);
            if (held)
                HostTestKey(window, held, false);
        };
    };
    auto type = [](const char* text) {
        return [=](HostDialog* dialog) {
            HostTestWindow(HostTestDialogWindow(dialog), HostTestEvent::FocusIn);
            HostTestText(HostTestDialogWindow(dialog), text);
        };
    };
    std::u16string one, two;
    Play play;
    play.steps = {
        press('N', HostVkAlt), type("Anna B\u00e4r"), press(HostVkLeft, HostVkShift), press(HostVkLeft, HostVkShift),
        press('X', HostVkCtrl), press(HostVkHome), press('V', HostVkCtrl),
        press(HostVkTab), type("first"), press(HostVkEnter), type("\U0001F600x"), press(HostVkBackspace), press(HostVkBackspace),
        type("second"),
        press('T', HostVkAlt), press(HostVkTab), press(HostVkSpace), press(HostVkTab), press(HostVkEnter), press(HostVkEscape),
        [&](HostDialog* dialog) {
            char16_t text[64];
            EXPECT_EQ(HostDialogGetText(dialog, 11, text, 64), 8u);
            one = text;
            HostDialogGetText(dialog, 12, text, 64);
            two = text;
            EXPECT_FALSE(HostDialogGetTicked(dialog, 13)) << "twice";
            HostTestButton(HostTestDialogWindow(dialog), 80, 155, 0, true);       // Cancel
            HostTestButton(HostTestDialogWindow(dialog), 80, 155, 0, false);
            HostTestButton(HostTestDialogWindow(dialog), 80, 155, 0, true);       // moved away before it was let go
            HostTestButton(HostTestDialogWindow(dialog), 300, 10, 0, false);
            HostTestWindow(HostTestDialogWindow(dialog), HostTestEvent::Close);
        },
        [](HostDialog* dialog) { HostDialogPost(dialog, 5, 6); }};
    EXPECT_EQ(play.Run(controls, 200, 110), 7);
    EXPECT_EQ(one, u"\u00e4rAnna B");
    EXPECT_EQ(two, u"first\r\nsecond");
    EXPECT_THAT(play.events, testing::ElementsAre("open", "command 13", "command 13", "command 1", "command 2",
                                                  "command 2", "close", "posted 5 6", "destroy"));
}

TEST(HostDialog, KeysOfTheGameAreItsOwnOnceItHasHadTheKeyboard) {
    WindowRecorder recorder("dummy");
    HostWindow* game = recorder.Open("Game");
    const auto press = [game](HostDialog*) { HostTestKey(game, HostVkEscape, true); };
    Play play;
    play.steps = {press,                                    // in haste, for the game
                  [](HostDialog* dialog) { HostTestWindow(HostTestDialogWindow(dialog), HostTestEvent::FocusIn); },
                  [game](HostDialog*) { HostTestWindow(game, HostTestEvent::FocusIn); }, press};
    play.Run({{Kind::DefaultButton, 1, 4, 4, 40, 14, u"OK", false}}, 200, 110);
    EXPECT_THAT(play.events, testing::ElementsAre("open", "command 2", "destroy"));
}

TEST(HostDialog, TheCaretStaysOnTheWrappedLineItWentTo) {
    WindowRecorder recorder("dummy");
    Play play;
    char16_t text[64];
    auto press = [](u32 key) {
        return [=](HostDialog* dialog) { HostTestKey(HostTestDialogWindow(dialog), key, true); };
    };
    auto type = [](const char* typed) {
        return [=](HostDialog* dialog) { HostTestText(HostTestDialogWindow(dialog), typed); };
    };
    play.steps = {type("nnnnnnn nnnnnnnnnnnnnnn"), [](HostDialog*) {}, press(HostVkUp), type("!"), press(HostVkDown), press(HostVkHome),
                  press(HostVkUp), press(HostVkEnd), type("?"), [&](HostDialog* dialog) { HostDialogGetText(dialog, 12, text, 64); }};
    EXPECT_EQ(play.Run({{Kind::EditLines, 12, 4, 4, 100, 40, u"", false}}, 200, 110), 7);
    EXPECT_EQ(std::u16string(text), u"nnnnnnn!? nnnnnnnnnnnnnnn");
}

TEST(HostDialog, AClosedFolderIsChosenInsteadOfOneInside) {
    WindowRecorder recorder("dummy");
    Play play;
    play.steps = {[](HostDialog* dialog) {
                      HostTreeAdd(dialog, 104, 0, u"Home", nullptr, true);
                      for (u32 key : {HostVkDown, HostVkRight, HostVkDown})
                          HostTestKey(HostTestDialogWindow(dialog), key, true);
                  },
                  [](HostDialog* dialog) {                  // the triangle beside "Home"
                      HostTestButton(HostTestDialogWindow(dialog), 16, 14, 0, true);
                      HostTestButton(HostTestDialogWindow(dialog), 16, 14, 0, false);
                  },
                  [](HostDialog*) {}};
    play.Run({{Kind::Tree, 104, 4, 4, 100, 60, u"", false}}, 200, 110);
    EXPECT_THAT(play.events, testing::ElementsAre("open", "select 104 1", "expand 104 1", "select 104 2",
                                                  "select 104 1", "destroy"));
}

TEST(HostDialog, ATouchpadScrolls) {
    WindowRecorder recorder("dummy");
    Play play;
    play.steps = {[](HostDialog* dialog) {
                      for (u32 i = 0; i < 20; ++i)
                          HostTreeAdd(dialog, 104, 0, u"Folder", nullptr, false);
                      for (u32 i = 0; i < 10; ++i)
                          HostTestWheel(HostTestDialogWindow(dialog), -0.1f);
                  },
                  [](HostDialog* dialog) { HostTestButton(HostTestDialogWindow(dialog), 60, 14, 0, true); },
                  [](HostDialog*) {}};
    play.Run({{Kind::Tree, 104, 4, 4, 100, 60, u"", false}}, 200, 110);
    EXPECT_THAT(play.events, testing::Contains("select 104 4")) << "three rows for each notch of a wheel";
}

TEST(HostDialog, NobodyThere) {
    WindowRecorder recorder("none");
    EXPECT_EQ(HostDialogRun({u"", 10, 10, 8, false, nullptr, 0, nullptr, nullptr}), -1);
    testing::internal::CaptureStderr();
    EXPECT_EQ(HostMessageBox(u"Something happened", u"Tolvane", true, true), 1u);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Something happened\n");
    EXPECT_FALSE(HostDisplayPresent());
}
