/*
 * Feeds simulated input to a Stage and compares the messages that frames receive with short
 * expected strings. LoggingProc is the procedure of nearly all frames here: it appends an entry
 * for each message of interest to s_log, then passes the message on to the default procedure. The
 * FrInput fixture creates the frames, and its After method performs an action, runs the stage and
 * takes the log. Taking the log also empties it, so an expectation covers what has happened since
 * the last take, and messages that don't matter must be taken and dropped first. A few static
 * switches change how LoggingProc answers, and the fixture resets them for each test.
 */
#include "Base/Platform/OsInput.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrTip.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <algorithm>

// Which frames get mouse and keyboard input.

namespace {

// Shared by all frames, with entries separated by spaces in the order in which the messages came.
// It outlives a test, so the fixture empties it after its setup.
std::string s_log;
std::string TakeLog() { return std::exchange(s_log, {}); }
// The child id is cut to one char, so frames need ids that are single letters. If the log holds
// "a+" and frame a logs "down0", it becomes "a+ adown0".
void Log(const FrameMsg& msg, const std::string& what) {
    s_log += (s_log.empty() ? "" : " ") + std::string(1, char(FrameGetChildId(msg.frame))) + what;
}

// These apply to all frames that use LoggingProc, not to a single one. With s_ignoresHits, for
// example, b behind c can't be hit either, so the pointer leaves c without entering b.
bool s_acceptsDrops, s_ignoresHits, s_beginsDrag, s_capturesMouse;
// Called from inside the drag end message, so that a test can act while the drag is still being
// ended.
std::function<void(const FrameMsg&)> s_onDragEnd;

// Logs messages with the frame's child id, which is a letter. For example, "adown0" means that frame a got a press of
// button 0.
intptr_t LoggingProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // Makes the suffix for presses and releases, and may be called only for messages whose first
    // argument is a FrameMouseMsg. Button 2 that is released outside of the frame gives "2out".
    auto mouse = [&] {
        auto& m = a.Ref<FrameMouseMsg>();
        return std::to_string(m.button) + (m.inside ? "" : "out");
    };
    switch (msg.message) {
    case FRAME_MSG_MOUSE_OVER: Log(msg, a ? "+" : "-"); break;
    case FRAME_MSG_MOUSE_DOWN:
        Log(msg, "down" + mouse() + (a.Ref<FrameMouseMsg>().doubleClick ? "twice" : ""));
        // The captured button is the one just pressed. Later motion then arrives as
        // FRAME_MSG_MOUSE_RELATIVE and is logged as "turn".
        if (s_capturesMouse)
            FrameCaptureMouseButton(a.Ref<FrameMouseMsg>().button);
        break;
    case FRAME_MSG_MOUSE_UP: Log(msg, "up" + mouse()); break;
    case FRAME_MSG_MOUSE_MOVE:
        // The order of the conditions matters: the switch is cleared only if a button is held, so
        // moving the pointer before the press doesn't use it up. Clearing it also keeps later
        // moves from beginning a second drag.
        if (a.Ref<FrameMouseMsg>().held && std::exchange(s_beginsDrag, false))
            FrameDragBegin(msg.frame, EvtButtonLeft, 0, 1, "sword", 6);
        break;
    case FRAME_MSG_MOUSE_WHEEL: Log(msg, "wheel"); break;
    case FRAME_MSG_MOUSE_RELATIVE: {
        const auto& motion = a.Ref<FrameMouseMsg>();
        // Rounded to whole numbers so that the text can be compared exactly: a motion of 30 and 0
        // becomes "turn30,0".
        Log(msg, "turn" + std::to_string(std::lround(motion.x)) + "," + std::to_string(std::lround(motion.y)));
        break;
    }
    case FRAME_MSG_HIT_CLIENT:
        if (s_ignoresHits)
            *a.Ref<FrameHitTestMsg>().result = FRAME_HIT_NOTHING;
        break;
    case FRAME_MSG_DROP_TARGET: Log(msg, a ? "target" : "notarget"); break;
    case FRAME_MSG_DRAG_OVER: *a.Ref<FrameDragMsg>().accept = s_acceptsDrops; break;
    case FRAME_MSG_DROP:
        // Reads the payload as a C string, so drags in these tests must count the terminator in
        // their size, such as 6 for "sword".
        Log(msg, std::string("drop:") + static_cast<const char*>(a.Ref<FrameDragMsg>().payload));
        break;
    case FRAME_MSG_DRAG_END:
        // The answer tells the source how the drag ended: the tests expect 1 after an accepted
        // drop, and 0 if nothing accepted it or it was cancelled.
        Log(msg, "dragged" + std::to_string(a.Ref<FrameDragMsg>().answer));
        if (s_onDragEnd)
            s_onDragEnd(msg);
        break;
    case FRAME_MSG_FOCUS: Log(msg, a ? "focus" : "nofocus"); break;
    case FRAME_MSG_KEY_DOWN: Log(msg, "key" + std::to_string(a.Ref<FrameKeyMsg>().code)); break;
    case FRAME_MSG_KEY_UP: Log(msg, "keyup" + std::to_string(a.Ref<FrameKeyMsg>().code)); break;
    case FRAME_MSG_CHAR: Log(msg, "char" + std::string(1, char(a.Ref<FrameKeyMsg>().code))); break;
    }
    // Logged messages come here too, so the frames still behave normally.
    return FrameDefaultProc(msg, a, b);
}

// Frames a and b are squares next to each other: a from 0 to 100, b from 100 to 200. c covers the right half of b.
struct FrInput : testing::Test {
    FrInput() {
        // The switches are static and would otherwise keep the values that the previous test gave
        // them.
        s_acceptsDrops = s_ignoresHits = s_beginsDrag = s_capturesMouse = false;
        s_onDragEnd = nullptr;
        stage.Do([&] {
            a = CreateFrame('a', 0, 0);
            b = CreateFrame('b', 0, 100);
            c = CreateFrame('c', 0, 150);
            // b and c overlap from 150 on. The higher priority puts c on top, so a pointer at 170
            // hits c and one at 120 hits b.
            FrameSetPriority(c, 1);
        });
        // Lets the stage handle the creation of the frames, then drops what they logged, so that
        // each test begins with an empty log.
        stage.Run();
        TakeLog();
    }
    // The frame is 100 by 100 with its left edge at x, which is relative to the parent if there is
    // one. The id is also the letter that stands for the frame in the log.
    HFrame CreateFrame(char id, u32 style, f32 x, HFrame parent = 0) {
        HFrame frame = FrameCreate(parent, style, u32(id), LoggingProc);
        FrameSetRect(frame, {x, 0}, {100, 100});
        return frame;
    }
    // Returns what the frames have logged after this action.
    std::string After(const std::function<void()>& action) {
        // Entries that were logged earlier and not yet taken come first in the result. Some tests
        // rely on this: after a FrameSetFocus(a) in stage.Do, the next expectation starts with
        // "afocus".
        action();
        stage.Run();
        return TakeLog();
    }

    // Opens a box, presses Enter and closes the box.
    void OpenAndCloseBox() {
        HFrame box = 0;
        stage.Do([&] { FrameSetFocus(box = CreateFrame('x', FRAME_STYLE_WINDOW, 300)); });
        stage.Key(EvtKeyEnter);
        // The box must have handled Enter before it is destroyed, otherwise the key would still be
        // waiting when a has the focus.
        stage.Run();
        // Gives the focus back to a in the same step, so a is where a second Enter would go.
        stage.Do([&] { FrameDestroy(box); FrameSetFocus(a); });
        TakeLog();
    }

    Stage stage;
    HFrame a = 0, b = 0, c = 0;
};

}  // namespace

TEST_F(FrInput, PressedFrameKeepsMouseUntilRelease) {
    EXPECT_EQ(After([&] { stage.Move(50, 50); }), "a+");
    // The pointer is over b at 120, but a still gets the release, marked as outside, and b isn't
    // entered while the button is down.
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(120, 50); stage.Release(); }), "adown0 aup0out");
    EXPECT_EQ(After([&] { stage.Move(170, 50); }), "a- c+");
    s_ignoresHits = true;
    stage.Do([&] { FrameSetMouseFlags(c, FRAME_MOUSE_RIGHT, 0); });
    // Moving by one pixel makes the stage look again for the frame under the pointer.
    EXPECT_EQ(After([&] { stage.Move(171, 50); }), "c-");
    s_ignoresHits = false;
    // The pointer hasn't moved since c became hittable again, so the press itself must find c and
    // enter it before it is reported.
    EXPECT_EQ(After([&] { stage.Press(EvtButtonRight); }), "c+ cdown2");
    EXPECT_EQ(After([&] { stage.Press(EvtButtonLeft); }), "cdown0");       // all buttons go to the first one's frame
    // Disabling a frame ends its presses at once, in the order in which the buttons went down, and
    // marks them as outside so that they don't count as clicks.
    EXPECT_EQ(After([&] { stage.Do([&] { FrameEnable(c, false); }); }), "cup2out cup0out c-");
    // The real releases come after c has been told of them, so they must not be reported again.
    // The click shows that the disabled c still covers b, which gets nothing.
    EXPECT_EQ(After([&] { stage.Release(EvtButtonRight); stage.Release(EvtButtonLeft); stage.Click(170, 50); }), "");
    stage.Do([&] { FrameEnable(c, true); });
    EXPECT_EQ(After([&] { stage.Press(); }), "c+ cdown0");
    // The last argument is the subject, which is what the frame currently stands for. A new one
    // cancels the press, since the player pressed the button for the old one.
    EXPECT_EQ(After([&] { stage.Do([&] { FrameSetDoubleClicks(c, FRAME_DOUBLE_CLICKS_ACCEPT, 1); }); }), "cup0out")
        << "releasing the button must not choose the new subject";
    EXPECT_EQ(After([&] { stage.Release(); }), "");
    stage.Do([&] { FrameSetMouseFlags(c, FRAME_MOUSE_WHEEL, 0); });
    EXPECT_EQ(After([&] { stage.Wheel(120); }), "cwheel");
}

// Many people double-click everything, even if the first press closes, opens, moves or changes something.
TEST_F(FrInput, SecondPressOnAnotherFrameIsNotADoubleClick) {
    // Each case clicks at 160, makes the change, waits and presses again at x; log holds only what
    // follows the wait. The cases build on each other, so their order matters: c stays at 300 once
    // it has moved away, and the frame d that one case opens is closed by the next.
    struct { const char* name; std::function<void()> change; u32 pauseMs; f32 x; const char* log; } cases[] = {
        {"nothing changes", [] {}, 100, 160, "cdown0twice cup0"},
        {"the pointer slips to the next frame", [] {}, 100, 148, "c- b+"},
        {"the frame's subject changes", [&] { FrameSetDoubleClicks(c, FRAME_DOUBLE_CLICKS_ACCEPT, 1); }, 100, 160, ""},
        {"the subject changes long before", [&] { FrameSetDoubleClicks(c, FRAME_DOUBLE_CLICKS_ACCEPT, 2); }, 350, 160,
         "cdown0 cup0"},
        {"the frame moves away", [&] { FrameMoveTo(c, {300, 0}); }, 100, 160, ""},
        {"another frame opens above it", [&] { FrameSetPriority(CreateFrame('d', 0, 100), 2); }, 100, 160, ""},
        {"that frame closes", [&] { FrameDestroy(FrameGetChild(0, 'd')); }, 100, 160, ""},
        {"both frames belong to the world", [&] {
             FrameMoveTo(b, {400, 0});
             FrameMoveTo(a, {100, 0});
         }, 100, 160, "adown0twice aup0"},
    };
    // Needed for the last case, where b is clicked and a takes its place. As both belong to the
    // world, the second press still counts as a double click, although it reaches another frame.
    for (const HFrame frame : {a, b})
        stage.Do([&] { FrameSetMouseFlags(frame, FRAME_MOUSE_WORLD, 0); });
    for (const auto& [name, change, pauseMs, x, log] : cases) {
        stage.Click(160, 50);
        stage.Do(change);
        stage.Run(pauseMs - 40);
        // Drops the first click and the effects of the change. The move below comes after this,
        // which is why "c- b+" is part of the expected log when the pointer slips.
        TakeLog();
        // For the other cases the pointer rests where the first click was. At 148 it is just left
        // of c, whose edge is at 150, and so over b.
        if (x != 160)
            stage.Move(x, 50);
        EXPECT_EQ(After([&] { stage.Press(EvtButtonLeft, true); stage.Release(); }), log) << name;
    }
}

TEST_F(FrInput, TripleClickDoesNotReachFrameUncoveredBySecondPress) {
    // d covers both b and c at 160 and takes the first two clicks. When it is destroyed, c lies
    // under the resting pointer, and the third press must not reach it.
    stage.Do([&] { FrameSetPriority(CreateFrame('d', 0, 100), 2); });
    stage.Click(160, 50);
    stage.Run(100);
    stage.Click(160, 50, 1);
    stage.Do([] { FrameDestroy(FrameGetChild(0, 'd')); });
    stage.Run(100);
    TakeLog();
    EXPECT_EQ(After([&] { stage.Press(EvtButtonLeft, 2); stage.Release(); }), "");
}

TEST_F(FrInput, ButtonsIgnoreRapidRepeatedClicks) {
    // acceptedCount applies to the rule that ignores double clicks; with the other rule, all
    // presses must arrive. Two presses 300 ms apart count as one, while ten presses 350 ms apart
    // all count.
    struct { u32 pauseMs; u32 presses; size_t acceptedCount; } cases[] = {
        {100, 2, 1}, {300, 2, 1}, {150, 3, 1},
        {350, 10, 10},                              // fast, but separate presses
        {200, 10, 3},                               // a long series isn't ignored completely
    };
    for (const FrameDoubleClicks rule : {FRAME_DOUBLE_CLICKS_ACCEPT, FRAME_DOUBLE_CLICKS_IGNORE}) {
        stage.Do([&] { FrameSetDoubleClicks(c, rule); });
        for (const auto& [pauseMs, presses, acceptedCount] : cases) {
            stage.Move(160, 50);
            // A long rest, so that the last presses of the previous case don't affect the first
            // one of this case.
            stage.Run(1000);
            TakeLog();
            for (u32 press = 0; press < presses; ++press) {
                // Alternates between 160 and 168, which are both inside c, so moving the pointer a
                // little must not get a rapid press accepted.
                stage.Move(160 + 8 * f32(press % 2), 50);           // the pointer never rests
                stage.Press();
                stage.Release();
                stage.Run(pauseMs);
            }
            const std::string log = TakeLog();
            // Counts presses by the letter d, which occurs here only in "down". "cdown0twice cup0"
            // therefore counts as one press.
            EXPECT_EQ(size_t(std::ranges::count(log, 'd')),
                      rule == FRAME_DOUBLE_CLICKS_IGNORE ? acceptedCount : presses) << pauseMs;
        }
    }
}

// On a slow machine, the presses of a double click can arrive late and far apart, and separate presses close together.
// The time when the button was pressed counts, not the time when the press arrives.
TEST_F(FrInput, DoubleClicksAreTimedByPressNotByArrival) {
    // The delays say how old each press is when it arrives, and pauseMs is the time between the
    // arrivals. The real distance is pauseMs + firstDelayMs - secondDelayMs: {0, 500, 300} gives
    // 200 ms, so one press is accepted, while {60, 300, 10} gives 350 ms and {900, 0, 500} gives
    // 400 ms, so both are.
    struct { u32 firstDelayMs, pauseMs, secondDelayMs; size_t acceptedCount; } cases[] = {
        {0, 500, 0, 2}, {0, 500, 300, 1}, {0, 3000, 2900, 1}, {0, 3000, 2000, 2},
        {60, 300, 10, 2}, {300, 300, 300, 1}, {900, 0, 500, 2}, {900, 0, 700, 1},
    };
    stage.Do([&] {
        for (const HFrame button : {b, c})
            FrameSetDoubleClicks(button, FRAME_DOUBLE_CLICKS_IGNORE);
    });
    const auto pressLate = [&](u32 delayMs) {
        // The age of the press shares an argument with the double click mark. It is shifted into
        // the upper bits, which leaves the mark at 0.
        stage.Press(EvtButtonLeft, delayMs << HostPressAgeShift);
        stage.Release();
    };
    stage.Move(160, 50);
    for (const auto& [firstDelayMs, pauseMs, secondDelayMs, acceptedCount] : cases) {
        // Longer than the largest delay in the table, so that even a press that arrives very late
        // was made after those of the previous case.
        stage.Run(4000);
        TakeLog();
        pressLate(firstDelayMs);
        // Without a pause, the stage doesn't run between the presses, so both arrive together and
        // only their ages tell them apart.
        if (pauseMs) {
            stage.Run();
            stage.Run(pauseMs - 20);
        }
        // The log hasn't been taken since before the first press, so it contains both.
        const std::string log = After([&] { pressLate(secondDelayMs); });
        EXPECT_EQ(size_t(std::ranges::count(log, 'd')), acceptedCount)
            << firstDelayMs << " " << pauseMs << " " << secondDelayMs;
    }
    stage.Run(4000);
    // The same timing applies to a button that appears. b is uncovered about 500 ms before the
    // press arrives, but the press is 400 ms old, so it was made only about 100 ms after b
    // appeared and is ignored.
    stage.Do([&] { FrameShow(c, false); });
    stage.Run();
    stage.Run(500);
    TakeLog();
    EXPECT_EQ(After([&] { pressLate(400); }), "");
}

// If a player double-clicks an object to use a tool on it, the second press doesn't use the object itself.
TEST_F(FrInput, SecondPressIsIgnoredIfFirstOneEndsDrag) {
    stage.Move(160, 50);
    // A sticky drag goes on without a held button until a press ends it. The source a has the
    // pointer meanwhile, although the pointer is over c.
    stage.Do([&] { FrameDragBegin(a, EvtButtonLeft, FRAME_DRAG_STICKY, 1, "kit", 4); });
    TakeLog();
    stage.Click(160, 50, 2);
    // c is entered when the drag is over, but there is no "cdown0".
    EXPECT_EQ(TakeLog(), "adragged0 a- c+");
}

// Players can't have meant a button that has just appeared under the resting pointer, or has just got another subject.
TEST_F(FrInput, NewButtonsIgnorePressesForAShortTime) {
    constexpr u32 pauseMs = 350;                    // between two presses of a quick player
    constexpr u32 heldMs = 100;                     // how long such a player holds the button
    // x is where the pointer rests before the change, and afterMs is how long the stage runs
    // between the press and its release. If the previous press uncovered the button on release,
    // 350 - 100 = 250 ms are left until the next press, which must be enough.
    struct { const char* name; f32 x; std::function<void()> change; u32 afterMs; bool isAccepted; } cases[] = {
        {"the frame above it closes", 160, [&] { FrameShow(c, false); }, 150, false},
        {"the previous press uncovered it", 160, [&] { FrameShow(c, false); }, pauseMs - heldMs, true},
        {"it moves there", 350, [&] { FrameMoveTo(b, {300, 0}); }, 150, false},
        {"its subject changes", 110, [&] { FrameSetDoubleClicks(b, FRAME_DOUBLE_CLICKS_IGNORE, 1); }, 150, false},
        {"its subject stays the same", 110, [&] { FrameSetDoubleClicks(b, FRAME_DOUBLE_CLICKS_IGNORE, 1); }, 150, true},
        {"the pointer moves there", 50,
         [&] {
             FrameShow(c, false);
             stage.Move(160, 50);
         },
         20, true},
        {"it opened just before the pointer moved there", 50,
         [&] {
             FrameShow(b, false);
             FrameShow(b, true);
             stage.Move(110, 50);
         },
         20, false},
    };
    for (const auto& [name, x, change, afterMs, isAccepted] : cases) {
        stage.Do([&] {
            // The subject is 1 from the start only in the case where it stays the same, so setting
            // it to 1 there changes nothing. In the other case at 110 it goes from 0 to 1.
            FrameSetDoubleClicks(b, FRAME_DOUBLE_CLICKS_IGNORE, isAccepted && x == 110);
            // Undoes the moves and hiding of the previous case. The long run below then makes sure
            // that b no longer counts as new because of this reset.
            FrameMoveTo(b, {100, 0});
            FrameShow(c, true);
        });
        stage.Run();
        stage.Move(x, 50);
        stage.Run(1000);
        stage.Do(change);
        stage.Run();
        TakeLog();
        stage.Press();
        stage.Run(afterMs);
        stage.Release();
        // Looks only for the press on b, because hover and release messages differ between the
        // cases.
        EXPECT_EQ(TakeLog().find("bdown0") != std::string::npos, isAccepted) << name;
    }
}

TEST_F(FrInput, SecondEnterDoesNotReachFrameBehindClosedBox) {
    // After 100 ms, the second Enter is taken for part of the first one and dropped, although a
    // has the focus. After 350 ms it is a separate key press and reaches a.
    for (const auto& [pauseMs, log] : {std::pair{100u, ""}, {350u, "akey20 akeyup20"}}) {
        OpenAndCloseBox();
        stage.Run();
        stage.Do([&] { CreateFrame('n', 0, 500); });    // mustn't be confused with the closed box
        stage.Key(EvtKeyEnter);
        stage.Run(pauseMs);
        EXPECT_EQ(TakeLog(), log) << pauseMs;
    }
}

TEST_F(FrInput, FirstEnterKeyWorksInNewEventContext) {
    // Leaves behind the time at which a box was closed. If that survived the end of the stage, the
    // Enter below would be dropped, because 100 ms is too short in the previous test.
    OpenAndCloseBox();
    stage.End();
    Stage next;                                     // its clock starts from the beginning, too
    next.Do([&] { FrameSetFocus(CreateFrame('n', 0, 0)); });
    TakeLog();
    next.Key(EvtKeyEnter);
    next.Run(100);
    EXPECT_EQ(TakeLog(), "nkey20 nkeyup20");
}

// Enter can't confirm a prompt that the player hasn't had time to read.
TEST_F(FrInput, ReportsWhetherPlayerHadTimeToReadFrame) {
    HFrame window = 0, field = 0;
    const auto wasShownLongEnough = [&] {
        bool result = false;
        // Asks about the field inside the window, not the window itself, so the test also covers a
        // frame whose parent is hidden and shown.
        stage.Do([&] { result = FrameWasShownLongEnough(field); });
        return result;
    };
    // The inner call creates the window first, so that it can be the parent of the field.
    stage.Do([&] { field = CreateFrame('f', 0, 0, window = CreateFrame('w', FRAME_STYLE_WINDOW, 300)); });
    EXPECT_FALSE(wasShownLongEnough());
    stage.Run(350);
    EXPECT_TRUE(wasShownLongEnough());
    // Both happen in one step, without the stage running in between, and the time must still start
    // again.
    stage.Do([&] { FrameShow(window, false); FrameShow(window, true); });
    EXPECT_FALSE(wasShownLongEnough());
}

TEST_F(FrInput, HoverFollowsFramesThatMoveUnderPointer) {
    EXPECT_EQ(After([&] { stage.Move(170, 50); }), "c+");
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(c, false); }); }), "c- b+");
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(c, true); }); }), "b- c+");
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(171, 50); stage.Release(); }), "cdown0 cup0");
    // c is destroyed, so it logs no "c-", but b is entered without any movement of the pointer.
    EXPECT_EQ(After([&] { stage.Do([&] { FrameDestroy(c); }); }), "b+");
    EXPECT_EQ(After([&] { stage.Input(OsInputMouseLeave); }), "b-");                      // out of the window
    // The pointer is outside of the window, so a change of the frames must not enter or leave
    // anything.
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(a, false); }); }), "");
}

// A press that activates a window can change which frame is under the pointer, but the hover stays until the button is
// released.
TEST_F(FrInput, HoverDoesNotChangeWhileButtonIsHeld) {
    stage.Do([&] {
        FrameSetMouseFlags(CreateFrame('y', FRAME_STYLE_WINDOW, 500), FRAME_MOUSE_LEFT, ~0u);    // no hover
        CreateFrame('z', FRAME_STYLE_WINDOW, 300);
    });
    EXPECT_EQ(After([&] { stage.Move(550, 50); }), "");
    // y isn't entered when the pointer moves over it, but it has the hover for as long as it is
    // pressed and loses it after the release.
    EXPECT_EQ(After([&] { stage.Press(); }), "y+ ydown0");
    EXPECT_EQ(After([&] { stage.Release(); stage.Move(551, 50); }), "yup0 y-");
}

// Many players run or turn with a thumb button, and point and click at the same time.
TEST_F(FrInput, MouseThumbButtonsAreReportedAsKeys) {
    constexpr u32 thumb = 3;
    stage.Do([&] { FrameSetFocus(a); });
    EXPECT_EQ(After([&] { stage.Move(50, 50); stage.Press(thumb); }), "afocus a+ akey110");
    // Unlike the other buttons, a held thumb button doesn't keep the mouse at one frame: b is
    // entered and gets its own click, while a is still waiting for the release of the key.
    EXPECT_EQ(After([&] { stage.Move(120, 50); stage.Press(); stage.Release(); }), "a- b+ bdown0 bup0");
    EXPECT_EQ(After([&] { stage.Release(thumb); }), "akeyup110");
}

TEST_F(FrInput, ModalFramesBlockInputAndPopupsCloseOnClickOutside) {
    HFrame modal = 0;
    stage.Do([&] {
        FrameSetFocus(a);
        modal = CreateFrame('m', FRAME_STYLE_MODAL, 300);
        // Even a hotkey that comes before the focused frame must be blocked, since its owner a is
        // behind the modal frame.
        FrameRegisterHotkey(a, EvtKeyA, FRAME_HOTKEY_FIRST);
    });
    EXPECT_EQ(TakeLog(), "afocus anofocus");
    EXPECT_EQ(After([&] { stage.Click(50, 50); stage.Key(EvtKeyA); }), "");
    EXPECT_EQ(After([&] { stage.Click(350, 50); }), "m+ mdown0 mup0");
    HFrame above = 0;
    stage.Do([&] { above = CreateFrame('n', FRAME_STYLE_MODAL, 400); });
    EXPECT_EQ(After([&] { stage.Do([&] { FrameDestroy(modal); }); }), "") << "the upper modal frame has the keyboard";
    // a gets its focus back only when the last modal frame is gone, not when the lower one is
    // destroyed.
    EXPECT_EQ(After([&] { stage.Do([&] { FrameDestroy(above); }); }), "afocus");
    stage.Do([&] {
        HFrame popup = CreateFrame('p', FRAME_STYLE_POPUP, 300);
        // The position is relative to p, so q covers p completely from 300 to 400. A click at 310
        // or 350 reaches p only after q has closed.
        CreateFrame('q', FRAME_STYLE_POPUP, 0, popup);
    });
    stage.Run();
    EXPECT_EQ(After([&] { stage.Click(310, 50); }), "q+ qdown0 qup0");
    EXPECT_EQ(After([&] { stage.Click(50, 50); }), "q- a+ adown0 aup0");    // closes q, so p becomes the popup
    EXPECT_EQ(After([&] { stage.Click(350, 50); }), "a- p+ pdown0 pup0");
    // Escape closes p without reaching a frame, so the next click at the same place finds nothing.
    EXPECT_EQ(After([&] { stage.Key(EvtKeyEscape); }), "");
    EXPECT_EQ(After([&] { stage.Click(350, 50); }), "");
}

TEST_F(FrInput, DragsEndOnceAndDropOnAcceptingFrames) {
    auto beginDrag = [&](u32 flags) {
        stage.Do([&, flags] {
            FrameSetMouseFlags(b, FRAME_MOUSE_DROP, 0);
            FrameDragBegin(a, EvtButtonLeft, flags, 1, "sword", 6);
        });
    };
    stage.Move(50, 50);
    stage.Press();
    After([] {});
    beginDrag(0);
    // b refuses the drop, so the source gets the answer 0. The release still goes to a, which got
    // the press, and the hover moves to b only after that.
    EXPECT_EQ(After([&] { stage.Move(120, 50); stage.Release(); }), "btarget adragged0 bnotarget aup0out a- b+");
    s_acceptsDrops = true;
    EXPECT_EQ(After([&] { stage.Move(50, 50); stage.Press(); }), "b- a+ adown0");
    beginDrag(0);
    // The target gets the drop before the source learns of the answer, so the payload is still
    // there when b reads it.
    EXPECT_EQ(After([&] { stage.Move(120, 50); stage.Release(); }),
              "btarget bdrop:sword adragged1 bnotarget aup0out a- b+");
    beginDrag(FRAME_DRAG_STICKY);
    EXPECT_EQ(After([&] { stage.Move(121, 50); }), "b- a+ btarget");
    stage.Do([&] { FrameSetMouseFlags(c, FRAME_MOUSE_RIGHT, 0); });
    stage.Move(170, 50);
    // The right button doesn't end a drag that was begun with the left one, so c gets a normal
    // click in the middle of it.
    EXPECT_EQ(After([&] { stage.Press(EvtButtonRight); stage.Release(EvtButtonRight); stage.Move(121, 50); }),
              "a- c+ cdown2 cup2 c- a+") << "the pointer belongs to the source again";
    // This press ends the sticky drag and is used up by it: b gets the drop but no "bdown0".
    EXPECT_EQ(After([&] { stage.Press(); }), "bdrop:sword adragged1 bnotarget a- b+");
    stage.Release();
    After([] {});

    // A source is notified once of the end of a drag, even if it then begins another one or is destroyed.
    s_onDragEnd = [&](const FrameMsg& msg) {
        s_onDragEnd = nullptr;
        FrameDragBegin(msg.frame, EvtButtonLeft, 0, 1, "shield", 7);
    };
    beginDrag(FRAME_DRAG_STICKY);
    stage.Do([] { FrameDragCancel(); });
    // The handler has begun a second drag by now, but the first one is reported as ended just
    // once.
    EXPECT_EQ(TakeLog(), "b- a+ btarget adragged0");
    stage.Do([&] { FrameDestroy(a); });
    // Destroying the source ends the second drag. The target is still told that it is no longer
    // one, and a destroyed frame gets no message.
    EXPECT_EQ(TakeLog(), "bnotarget");
    EXPECT_EQ(After([&] { stage.Key(EvtKeyEscape); }), "b+");
}

TEST_F(FrInput, DragCanBeginAndEndInOneFrame) {
    // The drag begins inside LoggingProc, at the first move with a held button, so press, move and
    // release can all be handled in a single run of the stage.
    s_acceptsDrops = s_beginsDrag = true;
    stage.Do([&] { FrameSetMouseFlags(b, FRAME_MOUSE_DROP, 0); });
    stage.Move(50, 50);
    After([] {});
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(120, 50); stage.Release(); }),
              "adown0 btarget bdrop:sword adragged1 bnotarget aup0out a- b+");
}

// Another window gets the keyboard, and with it the mouse.
TEST_F(FrInput, LosingKeyboardFocusCancelsPressesAndDrags) {
    // b would accept the drop, so "bdrop" would appear in the log if the drag were completed
    // instead of cancelled.
    s_acceptsDrops = true;
    stage.Do([&] { FrameSetMouseFlags(b, FRAME_MOUSE_DROP, 0); });
    stage.Move(50, 50);
    stage.Press();
    After([] {});
    stage.Do([&] { FrameDragBegin(a, EvtButtonLeft, 0, 1, "sword", 6); });
    EXPECT_EQ(After([&] { stage.Move(120, 50); }), "btarget");
    stage.Input(OsInputFocusOut);
    // The loss of the mouse follows that of the keyboard. Together they must end the drag and the
    // press once, not twice.
    EXPECT_EQ(After([&] { stage.Input(OsInputCaptureLost); }), "a- bnotarget adragged0 aup0out");
    EXPECT_EQ(After([&] { stage.Move(50, 50); }), "a+");
    stage.Press();
    stage.Input(OsInputFocusOut);
    // The press is still waiting when the focus is lost, so a gets it and its cancellation in the
    // same run.
    EXPECT_EQ(After([&] { stage.Input(OsInputCaptureLost); }), "adown0 a- aup0out");
}

// While the button is captured, a gets distances instead of positions: moving from 50 to 70 and
// then to 75, 54 is logged as 20,0 and 5,4.
TEST_F(FrInput, CapturedButtonReportsRelativeMotion) {
    s_capturesMouse = true;
    stage.Move(50, 50);
    After([] {});
    const auto turn = [&] { stage.Input(OsInputMouseMove, 30, 0); };
    EXPECT_EQ(After([&] { stage.Press(); }), "adown0");
    EXPECT_EQ(After([&] { turn(); stage.Release(); }), "aturn30,0 aup0");
    // During a long frame, the pointer moves on before the press is handled.
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(70, 50); stage.Move(75, 54); }), "adown0 aturn20,0 aturn5,4");
    EXPECT_EQ(After([&] { turn(); stage.Release(); stage.Move(50, 50); }), "aturn30,0 aup0") << "the pointer is back";
    // The move to 90 comes after the release, so it must not be reported as relative motion.
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(70, 50); stage.Release(); stage.Move(90, 50); }),
              "adown0 aturn20,0 aup0");
    s_capturesMouse = false;
    EXPECT_EQ(After([&] { stage.Press(); stage.Move(70, 50); stage.Release(); }), "adown0 aup0");
}

// The first button is pressed on a name in the world, then the second one, which only the world accepts.
TEST_F(FrInput, RightClickDuringPressOnNameLabelReachesWorld) {
    stage.Do([&] {
        // Only b accepts the right button, but c covers it at 170. Both belong to the world.
        FrameSetMouseFlags(b, FRAME_MOUSE_RIGHT | FRAME_MOUSE_WORLD, 0);
        FrameSetMouseFlags(c, FRAME_MOUSE_WORLD, 0);
    });
    stage.Move(170, 50);
    EXPECT_EQ(After([&] { stage.Press(); }), "c+ cdown0");
    // Normally all buttons go to the frame that got the first one. Here b takes over the whole
    // press, so below it also gets the release of the left button, whose press went to c.
    EXPECT_EQ(After([&] { stage.Press(EvtButtonRight); }), "c- b+ bdown2");
    EXPECT_EQ(After([&] { stage.Release(); stage.Release(EvtButtonRight); }), "bup0out bup2");
}

TEST_F(FrInput, WindowsBlockWheelForFramesBehindThem) {
    stage.Do([&] {
        FrameSetMouseFlags(b, FRAME_MOUSE_WHEEL, 0);
        CreateFrame('w', FRAME_STYLE_WINDOW, 150);
    });
    stage.Move(120, 50);
    EXPECT_EQ(After([&] { stage.Wheel(120); }), "b+ bwheel");
    stage.Move(170, 50);
    // The window w doesn't use the wheel, and b, which does, lies behind it and must not get it.
    EXPECT_EQ(After([&] { stage.Wheel(120); }), "b- w+");
}

TEST_F(FrInput, KeysGoToFrameWithHighestPriority) {
    constexpr u32 F5 = EvtKeyF1 + 4, A = EvtKeyA, B = EvtKeyA + 1, command = 200;
    u32 map[EvtKeyCount];
    // Starts with the current map, so that the other keys keep their codes when the changed map is
    // set.
    FrameGetKeyMap(EvtKeyCount, map);
    map[B] = command;
    stage.Do([&] {
        FrameSetKeyMap(EvtKeyCount, map);
        FrameSetFocus(a);
        FrameRegisterHotkey(b, F5, 0);
        FrameRegisterHotkey(b, A, 0);
        FrameRegisterHotkey(b, A + 2, FRAME_HOTKEY_FIRST);
        FrameRegisterHotkey(c, A + 2, FRAME_HOTKEY_FIRST);                  // c is drawn above b
        FrameRegisterHotkey(b, A + 3, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_CONTROL);
        FrameRegisterHotkey(c, command, FRAME_HOTKEY_FIRST);
    });
    TakeLog();
    auto press = [&](u32 key) { return After([&] { stage.Key(key); }); };
    // F5 goes to the hotkey of b although a has the focus. The letter A, which b has registered in
    // the same way, goes to the focused frame.
    EXPECT_EQ(press(F5), "bkey36 bkeyup36");
    EXPECT_EQ(press(A), "akey65 akeyup65");
    // Hotkeys with FRAME_HOTKEY_FIRST come before the focused frame. Both b and c have registered
    // this one, and the upper frame wins.
    EXPECT_EQ(press(A + 2), "ckey67 ckeyup67");
    // b has registered this key together with Control, so without it the key goes to the focused
    // frame.
    EXPECT_EQ(press(A + 3), "akey68 akeyup68");
    stage.KeyDown(EvtKeyControl);
    After([] {});
    EXPECT_EQ(press(A + 3), "bkey68 bkeyup68");
    stage.KeyUp(EvtKeyControl);
    After([] {});
    // Hotkeys are compared after the key map is applied: the key B arrives as 200, which is what c
    // has registered.
    EXPECT_EQ(press(B), "ckey200 ckeyup200");
    stage.Do([&] { FrameSetFocus(0); });
    EXPECT_EQ(TakeLog(), "anofocus");
    // Nothing has the focus now, so the ordinary hotkey of b gets the letter.
    EXPECT_EQ(press(A), "bkey65 bkeyup65");
    EXPECT_EQ(press(A + 9), "");
}

TEST_F(FrInput, KeyUpGoesToFrameThatGotKeyDown) {
    stage.Do([&] { FrameSetFocus(a); });
    // The second key down isn't marked as a repeat, although the key is already held, and must not
    // be reported again.
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA); stage.KeyDown(EvtKeyA); stage.Type(u'x'); }), "afocus akey65 acharx");
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA, true); }), "akey65");     // a repeat
    stage.Do([&] { FrameSetFocus(b); });
    EXPECT_EQ(After([&] { stage.Type(u'x'); }), "anofocus bfocus");        // b didn't get the key
    // The repeat goes neither to b, which has the focus but didn't get the first press, nor to a,
    // which has lost the focus. The release below still goes to a, so that it doesn't think the
    // key is held.
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA, true); }), "");
    EXPECT_EQ(After([&] { stage.KeyUp(EvtKeyA); }), "akeyup65");
    stage.Do([&] { FrameCaptureKeys(c, 0); });
    // c has captured the text but not the key itself, which still goes to the focused b.
    EXPECT_EQ(After([&] { stage.KeyDown(EvtKeyA); stage.Type(u'y'); }), "bkey65 cchary");
    EXPECT_EQ(After([&] { stage.Do([&] { FrameShow(b, false); }); }), "bnofocus");
    stage.Do([&] { EXPECT_FALSE(FrameSetFocus(b)); });                     // a hidden frame can't have the focus
    EXPECT_EQ(TakeLog(), "");
}

TEST_F(FrInput, FocusedFrameGetsComposedText) {
    static FrameImeCompositionMsg s_composition;
    static std::u16string s_text;
    // Records the composition and then logs like the other frames. The lambda captures nothing, so
    // it keeps its results in static variables.
    auto edit = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == FRAME_MSG_IME_COMPOSITION) {
            s_composition = a.Ref<FrameImeCompositionMsg>();
            // The text is copied with its length, because the message holds only a pointer to it.
            s_text.assign(s_composition.text, s_composition.length);
        }
        return LoggingProc(msg, a, b);
    };
    stage.Do([&] {
        HFrame frame = FrameCreate(0, 0, 'e', edit);
        FrameSetRect(frame, {300, 0}, {100, 20});
        FrameSetFocus(frame);
    });
    stage.Compose(u"\u306B\u307B", 1);
    stage.Input(OsInputImeChar, 0, 0, u'x');
    EXPECT_EQ(After([] {}), "efocus echarx");                              // without a key event
    EXPECT_EQ(s_text, u"\u306B\u307B");
    EXPECT_EQ(s_composition.words[0], 1u);
    EXPECT_EQ(s_composition.second, nullptr);
}

// A tooltip is placed as its owner specifies, changes with it, and closes when the mouse leaves.
TEST_F(FrInput, TooltipsArePlacedBesideTheirOwners) {
    // All tooltips are 30 by 10. The text that was given for the tooltip is logged when its frame
    // is created, without a letter in front, so the log shows when a new one is made.
    auto tip = [](const FrameMsg& msg, FrameArg a, FrameArg b) -> intptr_t {
        if (msg.message == FRAME_MSG_MEASURE)
            *a.Ref<FrameMeasureMsg>().size = {30, 10};
        if (msg.message == FRAME_MSG_CREATE)
            s_log += static_cast<const char*>(a.Ref<FrameArg>().Ptr());
        return FrameDrawPartProc(msg, a, b);
    };
    // The first flags choose a point on the owner and the second ones the point of the tip that is
    // put there; without flags, it's the middle. In the third case, the owner's point is 250 100,
    // the offset makes it 255 95, and the top middle of the tip goes there: 240 to 270 across and
    // 85 to 95 up.
    struct { u32 owner, tip; Vec2 offset; const char* drawn; } cases[] = {  // the owner is at 200 100 300 200
        {FRAME_TIP_RIGHT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, {0, 0}, "300 200 330 210 "},
        {FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_RIGHT | FRAME_TIP_BOTTOM, {0, 0}, "170 200 200 210 "},
        {FRAME_TIP_BOTTOM, FRAME_TIP_TOP, {5, -5}, "240 85 270 95 "},
        {0, 0, {0, 0}, "235 145 265 155 "},
    };
    stage.Do([&] {
        FrameSetRect(a, {200, 100}, {100, 100});
        EXPECT_FALSE(FrameHasTooltip(a));
        FrameSetTooltip(a, 0, tip, "one", 4);
    });
    stage.Run();
    stage.Move(250, 150);
    stage.Run();
    EXPECT_EQ(TakeLog(), "one a+");
    for (const auto& c : cases) {
        // The tip is already open, so this also checks that it moves when its placement changes.
        stage.Do([&] { FrameSetTooltipPlacement(a, c.owner, c.tip, c.offset); });
        stage.Run();
        EXPECT_TRUE(IsDrawn(c.drawn)) << c.drawn << "in\n" << GetDrawing();
    }
    TakeLog();
    stage.Do([&] { FrameSetTooltip(a, 0, tip, "two", 4); });
    // The new tip is created as soon as the content changes, before the stage runs again.
    EXPECT_EQ(TakeLog(), "two");
    stage.Input(OsInputMouseLeave);                 // leaves the program's window
    stage.Run();
    EXPECT_FALSE(IsDrawn("#FF000000"));
}

// The pointer has the image of the frame under it, or that of slot 0 if the frame has none. Outside of all frames, it
// has the image of the default slot.
TEST_F(FrInput, FramesDetermineCursorImage) {
    // Returns what follows "cursor " in the drawing, or an empty string if there is no such line.
    // The tests expect a line only when the image changes, so an empty result means that the
    // pointer looks as before.
    auto getCursorAfter = [&](const std::function<void()>& action) {
        stage.Do(action);
        stage.Run();
        for (const std::string& line : GetDrawnLines())
            if (line.starts_with("cursor"))
                return line.substr(7);
        return std::string();
    };
    EXPECT_EQ(getCursorAfter([] { FrameSetCursorImage(0, u"arrow", {1, 2}); }), "arrow");
    getCursorAfter([&] { FrameSetCursorImage(1, u"hand", {3, 4}); });
    // The pointer isn't over a yet, so the change isn't visible until it moves there.
    EXPECT_EQ(getCursorAfter([&] { FrameSetCursor(a, 1); }), "");
    stage.Move(50, 50);
    EXPECT_EQ(getCursorAfter([] {}), "hand");
    EXPECT_EQ(getCursorAfter([&] { FrameSetCursorByName(b, u"hammer", {}); }), "");    // b isn't under the pointer
    // An image that is set by name takes the place of the one from slot 1.
    EXPECT_EQ(getCursorAfter([&] { FrameSetCursorName(a, u"sword"); }), "sword");
    // While an image is being downloaded, the normal pointer is shown.
    g_stageMissingTexture = "glove";
    EXPECT_EQ(getCursorAfter([&] { FrameSetCursorName(a, u"glove"); }), "arrow");
    EXPECT_EQ(getCursorAfter([] {}), "");
    EXPECT_EQ(getCursorAfter([] { FrameShowCursor(false); }), "none");
    EXPECT_EQ(getCursorAfter([] { FrameShowCursor(true); }), "arrow");
    g_stageMissingTexture = {};
    // The image appears once it is available, without setting it again.
    EXPECT_EQ(getCursorAfter([] {}), "glove");
    EXPECT_EQ(getCursorAfter([&] { FrameClearCursor(a); }), "arrow");
    // Calls that hide the pointer are counted: after two of them, the first call that shows it has
    // no effect, and the second one brings it back.
    EXPECT_EQ(getCursorAfter([] { FrameShowCursor(false); FrameShowCursor(false); }), "none");
    EXPECT_EQ(getCursorAfter([] { FrameShowCursor(true); }), "");
    EXPECT_EQ(getCursorAfter([] { FrameShowCursor(true); }), "arrow");

    // A frame that is attached to the pointer gets no mouse events.
    stage.Do([] { FrameAttachToCursor(0, FrameDrawPartProc, {}, {20, 20}, {10, 10}); });
    TakeLog();
    stage.Move(120, 50);
    stage.Run();
    EXPECT_EQ(TakeLog(), "a- b+");
    // The frame is 20 wide and is held 10 from its left edge, so with the pointer at 120 it
    // reaches from 110 to 130.
    EXPECT_TRUE(IsDrawn("110 41 130 61 #FF000000"));
}
